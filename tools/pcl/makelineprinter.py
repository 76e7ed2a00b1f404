#!/usr/bin/python3
"""Makes data/pcl/lineprinter.bin: the bitmaps of the Line Printer font, 16.67 characters an inch at 300 dots an inch.

Each character is its Unicode value (16 bits, big-endian), its left and top offsets (signed bytes), its width and height
(bytes) and its rows. Needs what makesymbolsets.py needs, fonts-liberation2 and python3-freetype.
"""
import struct

import freetype

from makesymbolsets import DATA, symbol_sets

SOURCE = '/usr/share/fonts/truetype/liberation2/LiberationMono-Regular.ttf'
EM_WIDTH = 30  # dots; the source's characters are 0.6 em wide, which makes a cell of 18
EM_HEIGHT = 35  # 8.5 points
BOX_EM_HEIGHT = 45  # rules and blocks then meet at six lines an inch
BOX_DRAWING = range(0x2500, 0x25A0)


def main():
    face = freetype.Face(SOURCE)
    wanted = {unicode for table in symbol_sets().values() for unicode in table.values()}
    with open(DATA + 'lineprinter.bin', 'wb') as out:
        for unicode in sorted(wanted):
            if not unicode or not face.get_char_index(unicode):
                continue
            face.set_pixel_sizes(EM_WIDTH, BOX_EM_HEIGHT if unicode in BOX_DRAWING else EM_HEIGHT)
            face.load_char(chr(unicode), freetype.FT_LOAD_RENDER | freetype.FT_LOAD_TARGET_MONO)
            glyph, bitmap = face.glyph, face.glyph.bitmap
            out.write(struct.pack('>HbbBB', unicode, glyph.bitmap_left, glyph.bitmap_top, bitmap.width, bitmap.rows))
            bits = bytes(bitmap.buffer)
            for row in range(bitmap.rows):
                out.write(bits[row * bitmap.pitch:][:(bitmap.width + 7) // 8])


if __name__ == '__main__':
    main()
