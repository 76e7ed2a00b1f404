#!/usr/bin/python3
"""Makes data/fonts/fallback.ttf: stands in for CJK fonts that documents name but don't hold.

Han, kana and Hangul come from Debian's fonts-droid-fallback, which has no Latin; that comes from fonts-roboto-unhinted. Needs
python3-fonttools, too. Run it after changing something here and commit the result; builds don't.
"""
import os

from fontTools import subset
from fontTools.pens.recordingPen import DecomposingRecordingPen
from fontTools.pens.ttGlyphPen import TTGlyphPen
from fontTools.ttLib import TTFont
from fontTools.ttLib.scaleUpem import scale_upem

DROID = '/usr/share/fonts-droid-fallback/truetype/DroidSansFallback.ttf'
ROBOTO = '/usr/share/fonts/truetype/roboto/unhinted/RobotoTTF/Roboto-Regular.ttf'
TARGET = os.path.join(os.path.dirname(os.path.abspath(__file__)), '../data/fonts/fallback.ttf')
LATIN = [*range(0x20, 0x7f), *range(0xa0, 0x180), 0x192, 0x2c6, 0x2c7, *range(0x2d8, 0x2de), 0x20ac, 0x2122]


def main():
    font = TTFont(DROID)
    options = subset.Options(hinting=False, layout_features=['vert', 'vrt2'], notdef_outline=True, name_IDs=['*'])
    options.drop_tables += ['GPOS', 'GDEF', 'gasp']
    cutter = subset.Subsetter(options)
    cutter.populate(unicodes=font.getBestCmap())
    cutter.subset(font)
    latin = TTFont(ROBOTO)
    scale_upem(latin, font['head'].unitsPerEm)

    glyphs, order = latin.getGlyphSet(), font.getGlyphOrder()
    added = {}
    for code, name in latin.getBestCmap().items():
        if code not in LATIN or code in font.getBestCmap():
            continue
        new = 'latin%04X' % code
        outline = DecomposingRecordingPen(glyphs)
        glyphs[name].draw(outline)
        pen = TTGlyphPen(None)
        outline.replay(pen)
        font['glyf'].glyphs[new] = pen.glyph()
        font['hmtx'].metrics[new] = latin['hmtx'].metrics[name]
        if 'vmtx' in font:
            font['vmtx'].metrics[new] = (font['head'].unitsPerEm, 0)
        added[code] = new
    font.setGlyphOrder(order + list(added.values()))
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
