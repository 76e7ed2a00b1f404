#!/usr/bin/python3
"""Makes src/drunvexa/pdfmeta/cjkwidths.inc: the CIDs that aren't a full em wide in the fonts for Japanese and Korean field values.

Half-width are the CIDs that the single bytes of the half-width CMaps reach (Debian's poppler-data). Korean fonts have
proportional Latin, too, which takes the advances of data/fonts/fallback.ttf. Needs python3-fonttools. Run it after changing
something here and commit the result; builds don't.
"""
import os
import re

from fontTools.ttLib import TTFont

ROOT = os.path.join(os.path.dirname(os.path.abspath(__file__)), '..')
CMAPS = '/usr/share/poppler/cMap'
HALF = 500

# Widths that documents with these fonts are known to have; they hold over what is derived.
JAPAN1_KNOWN = [(1, 95, HALF), (97, 97, HALF), (99, 105, HALF), (107, 107, HALF), (13285, 13296, HALF), (13318, 13319, HALF)]
KOREA1_KNOWN = [(1, 1, 332.031), (2, 2, 312.5), (3, 3, 417.969), (4, 4, 625), (5, 5, 562.5), (18347, 18347, 582.031),
                (18348, 18349, HALF), (18350, 18350, 750)]


def read_cmap(name, code_bytes):
    """The CID of each code of that length."""
    text = open(os.path.join(CMAPS, name), encoding='latin-1').read()
    cids = {}
    for block in re.findall(r'begincid(?:range|char)(.*?)endcid', text, re.S):
        for low, high, cid in re.findall(r'<(\w+)>\s*(?:<(\w+)>)?\s*(\d+)', block):
            if len(low) == 2 * code_bytes:
                for offset, code in enumerate(range(int(low, 16), int(high or low, 16) + 1)):
                    cids[code] = int(cid) + offset
    return cids


def korean_latin():
    font = TTFont(os.path.join(ROOT, 'data/fonts/fallback.ttf'))
    glyphs, scale = font.getBestCmap(), 1000 / font['head'].unitsPerEm
    cids = read_cmap('Adobe-Korea1/UniKS-UTF16-H', 2)
    return {cids[code]: round(font['hmtx'][glyphs[code]][0] * scale) for code in range(0x20, 0x7f) if code in cids}


def table(name, widths, known):
    for first, last, width in known:
        widths.update(dict.fromkeys(range(first, last + 1), width))
    runs = []
    for cid, width in sorted(widths.items()):
        if runs and runs[-1][1:] == [cid - 1, width]:
            runs[-1][1] = cid
        else:
            runs.append([cid, cid, width])
    cells = ['{%d, %d, %s},' % (first, last, width if width == int(width) else '%sF' % width) for first, last, width in runs]
    lines = ['    ' + ' '.join(cells[i:i + 6]) for i in range(0, len(cells), 6)]
    return '\nconstexpr CJKWidthRun %s[] = {\n%s\n};\n' % (name, '\n'.join(lines))


def main():
    japanese = dict.fromkeys(read_cmap('Adobe-Japan1/90ms-RKSJ-H', 1).values(), HALF)
    korean = korean_latin() | dict.fromkeys(read_cmap('Adobe-Korea1/KSCms-UHC-HW-H', 1).values(), HALF)
    with open(os.path.join(ROOT, 'src/drunvexa/pdfmeta/cjkwidths.inc'), 'w') as target:
        target.write('// Made by tools/makecjkwidths.py.\n')
        target.write(table('japan1Widths', japanese, JAPAN1_KNOWN) + table('korea1Widths', korean, KOREA1_KNOWN))


if __name__ == '__main__':
    main()
