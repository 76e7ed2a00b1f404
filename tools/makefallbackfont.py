#!/usr/bin/python3
"""Makes data/fonts/fallback.ttf: stands in for CJK fonts that documents name but don't hold.

Han, kana and Hangul come from Debian's fonts-droid-fallback. It lacks Latin and most signs of the national character
sets, from quotation marks to frames; those come from fonts-roboto-unhinted, and from fonts-dejavu-core where that lacks
them, too. Needs python3-fonttools. Run it after changing something here and commit the result; builds don't.
"""
import os

from fontTools import subset
from fontTools.pens.boundsPen import BoundsPen
from fontTools.pens.recordingPen import DecomposingRecordingPen
from fontTools.pens.transformPen import TransformPen
from fontTools.pens.ttGlyphPen import TTGlyphPen
from fontTools.ttLib import TTFont
from fontTools.ttLib.scaleUpem import scale_upem

DROID = '/usr/share/fonts-droid-fallback/truetype/DroidSansFallback.ttf'
ROBOTO = '/usr/share/fonts/truetype/roboto/unhinted/RobotoTTF/Roboto-Regular.ttf'
DEJAVU = '/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf'
TARGET = os.path.join(os.path.dirname(os.path.abspath(__file__)), '../data/fonts/fallback.ttf')
LATIN = [*range(0x20, 0x7f), *range(0xa0, 0x180), 0x192, 0x2c6, 0x2c7, *range(0x2d8, 0x2de), 0x20ac, 0x2122]

MIDDLE = 0.38  # the height of an ideograph's middle, in ems
# Characters that are drawn as others.
ALIKE = {0x2025: ord('.'), 0x2026: ord('.'), 0x3008: 0x27e8, 0x3009: 0x27e9}


def national_characters():
    codes = set()
    for charset in 'gbk', 'cp932', 'shift_jis', 'cp949', 'cp950':
        for code in range(0x8140, 0xff00):
            text = code.to_bytes(2, 'big').decode(charset, 'ignore')
            if len(text) == 1:
                codes.add(ord(text))
    return codes


def places(code, box, advance, em):
    """How to put a glyph into its square, as a list of matrices, and its new width."""
    raised = MIDDLE * em - (box[1] + box[3]) / 2
    if code in (0x2025, 0x2026):  # two or three dots
        dots = code - 0x2023
        return [(1, 0, 0, 1, em * (2 * i + 1) / (2 * dots) - (box[0] + box[2]) / 2, raised) for i in range(dots)], em
    if code in (0x2014, 0x2015):  # dashes join
        stretch = em / (box[2] - box[0])
        return [(stretch, 0, 0, 1, -box[0] * stretch, raised)], em
    if 0x2500 <= code < 0x25a0:  # and so do frames
        return [(em / advance, 0, 0, 1, 0, 0)], em
    if code in (0x3008, 0x3009):  # brackets stand near what they enclose
        return [(1, 0, 0, 1, em - advance if code == 0x3008 else 0, 0)], em
    return [(1, 0, 0, 1, 0, 0)], advance


def main():
    font = TTFont(DROID)
    options = subset.Options(hinting=False, layout_features=['vert', 'vrt2'], notdef_outline=True, name_IDs=['*'])
    options.drop_tables += ['GPOS', 'GDEF', 'gasp']
    cutter = subset.Subsetter(options)
    cutter.populate(unicodes=font.getBestCmap())
    cutter.subset(font)
    order, em = font.getGlyphOrder(), font['head'].unitsPerEm
    wanted = (national_characters() | set(LATIN)) - set(font.getBestCmap())
    added = {0x2212: font.getBestCmap()[0xff0d]}  # The minus has two codes.
    new_names = []
    for path in ROBOTO, DEJAVU:
        other = TTFont(path)
        scale_upem(other, em)
        glyphs = other.getGlyphSet()
        for code in sorted(wanted - set(added)):
            name = other.getBestCmap().get(ALIKE.get(code, code))
            if not name:
                continue
            outline, bounds = DecomposingRecordingPen(glyphs), BoundsPen(glyphs)
            glyphs[name].draw(outline)
            glyphs[name].draw(bounds)
            matrices, width = places(code, bounds.bounds or (0, 0, 0, 0), glyphs[name].width, em)
            pen = TTGlyphPen(None)
            for matrix in matrices:
                outline.replay(TransformPen(pen, matrix))
            new = 'latin%04X' % code
            font['glyf'].glyphs[new] = glyph = pen.glyph()
            glyph.recalcBounds(font['glyf'])
            font['hmtx'].metrics[new] = (round(width), glyph.xMin)
            if 'vmtx' in font:
                font['vmtx'].metrics[new] = (em, 0)
            added[code] = new
            new_names.append(new)
    font.setGlyphOrder(order + new_names)
    font['glyf'].glyphOrder = font.getGlyphOrder()
    for table in font['cmap'].tables:
        if table.isUnicode() and table.format != 14:
            table.cmap.update(added)
    for record in font['name'].names:
        if record.nameID in (1, 4, 6):
            record.string = {1: 'Vexa Fallback', 4: 'Vexa Fallback', 6: 'NimbusSansFallback'}[record.nameID]
    font['post'].formatType = 3.0
    os.makedirs(os.path.dirname(TARGET), exist_ok=True)
    font.save(TARGET)
    print(len(font.getGlyphOrder()), 'glyphs,', os.path.getsize(TARGET), 'bytes')


main()
