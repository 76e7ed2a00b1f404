#!/usr/bin/python3
"""Makes data/pcl/faces.bin and faces.inc: likenesses of 40 resident printer faces, with the printer's own widths.

The outlines come from fonts under the Open Font Licence, each stretched to the width that groff knows for it. Needs
what makesymbolsets.py needs, and fonts-dancingscript, fonts-ebgaramond, fonts-liberation2, fonts-linuxlibertine and
fonts-noto-core. Run it by hand and commit the results.
"""
import functools
import io
import multiprocessing
import statistics
import zlib

from fontTools.fontBuilder import FontBuilder
from fontTools.pens.boundsPen import BoundsPen
from fontTools.pens.cu2quPen import Cu2QuPen
from fontTools.pens.recordingPen import DecomposingRecordingPen
from fontTools.pens.transformPen import TransformPen
from fontTools.pens.ttGlyphPen import TTGlyphPen
from fontTools.ttLib import TTFont

import groffmetrics
from makesymbolsets import DATA, symbol_sets

FONTS = '/usr/share/fonts/'
SERIF, SANS, MONO = (FONTS + 'truetype/liberation2/Liberation%s-%%s.ttf' % name for name in ('Serif', 'Sans', 'Mono'))
LIBERTINE = FONTS + 'opentype/linux-libertine/Lin%s.otf'
GARAMOND = FONTS + 'opentype/ebgaramond/EBGaramond12-%s.otf'
SCRIPT = FONTS + 'opentype/dancingscript/DancingScript-Regular.otf'
MATH, SYMBOLS, SYMBOLS2 = (FONTS + 'truetype/noto/NotoSans%s-Regular.ttf' % name
                           for name in ('Math', 'Symbols', 'Symbols2'))
LAST_RESORT = FONTS + 'truetype/noto/NotoSerif-Regular.ttf'
STYLES = {'R': 'Regular', 'B': 'Bold', 'I': 'Italic', 'BI': 'BoldItalic'}
SLANT = 0.21

# Most resident faces are drawn on a grid of this many units, of which groff's widths are three times as many.
PRINTER_GRID = 8782
TRUETYPE_GRID = 2048


def family(name, groff_prefix, source, styles='R B I BI', grid=PRINTER_GRID):
    return [dict(name=name + '-' + STYLES[style], groff=groff_prefix + style, source=source % STYLES[style],
                 filler=source % STYLES[style], grid=grid) for style in styles.split()]


def single(name, groff, source, filler, slant=0):
    return [dict(name=name, groff=groff, source=source, filler=filler, grid=PRINTER_GRID, slant=slant)]


FACES = (
    family('PrintRoman', 'T', SERIF) + family('PrintTypewriter', 'LG', MONO, 'R B I') +
    single('PrintFlare-Regular', 'OR', LIBERTINE % 'Biolinum_R', SANS % 'Regular') +
    single('PrintFlare-Bold', 'OB', LIBERTINE % 'Biolinum_RB', SANS % 'Bold') +
    single('PrintFlare-Italic', 'OI', LIBERTINE % 'Biolinum_RI', SANS % 'Italic') +
    single('PrintFlare-BoldItalic', 'OBI', LIBERTINE % 'Biolinum_RB', SANS % 'Bold', SLANT) +
    single('PrintScript-Regular', 'CORONET', SCRIPT, SERIF % 'Italic') +
    single('PrintSlab-Bold', 'CLARENDON', SERIF % 'Bold', SERIF % 'Bold') +
    family('PrintGrotesque', 'U', SANS) + family('PrintGrotesqueNarrow', 'UC', SANS) +
    family('PrintHumanist', 'AO', SANS, 'R B I') +
    single('PrintOldStyle-Regular', 'GR', GARAMOND % 'Regular', SERIF % 'Regular') +
    single('PrintOldStyle-Bold', 'GB', LIBERTINE % 'Libertine_RB', SERIF % 'Bold') +
    single('PrintOldStyle-Italic', 'GI', GARAMOND % 'Italic', SERIF % 'Italic') +
    single('PrintOldStyle-BoldItalic', 'GBI', LIBERTINE % 'Libertine_RBI', SERIF % 'BoldItalic') +
    single('PrintCalligraphy-Regular', 'MARIGOLD', SCRIPT, SERIF % 'Italic') +
    single('PrintGlyphic-Regular', 'ALBR', LIBERTINE % 'Biolinum_R', SANS % 'Regular') +
    single('PrintGlyphic-Bold', 'ALBB', LIBERTINE % 'Biolinum_RB', SANS % 'Bold') +
    family('OfficeSans', 'A', SANS, grid=TRUETYPE_GRID) + family('OfficeSerif', 'TNR', SERIF, grid=TRUETYPE_GRID) +
    [dict(name='PrintSigns-Regular', groff='WINGDINGS', grid=TRUETYPE_GRID)])

# The printer's private characters, mostly pieces of large brackets, and the standard ones that look like them.
LOOKALIKES = dict(zip((0xEFBF, 0xEFEC, 0xEFE9, 0xEFEA, 0xEFE7, 0xEFE6, 0xEFE3, 0xEFE2, 0xEFE1, 0xEFD4, 0xEFE5, 0xEFE4,
                       0xEFE0, 0xEFDF, 0xEFDE, 0xEFDD, 0xEFCA, 0xEFD5, 0xEFE8, 0x2329, 0x232A, 0x301A, 0x301B),
                      map(ord, '√ε⇀‾⎡⎣⎧⎨⎩⎮⎤⎦⎫⎬⎭⎪≜ϝ⎯⟨⟩⟦⟧')))
# The sources have this circle only as one that encloses a letter and has no width.
LOOKALIKES[0x20DD] = ord('◯')
# No source has round corners.
LOOKALIKES |= dict(zip(map(ord, '╭╮╯╰'), map(ord, '┌┐┘└')))
# These must meet their neighbours above and below, so they get the printer's height and depth.
PIECES = {0xEFBF, 0x2223, 0x2225, 0xEFD4, *range(0xEFDC, 0xEFE8)}
# The corners of brackets stand on a bar that is in the middle of its cell.
LEFT_CORNERS, RIGHT_CORNERS, BAR = {0xEFE6, 0xEFE7}, {0xEFE4, 0xEFE5}, 0xEFDD
# The foot of a tall radical sign, which no source has, stands on such a bar, too.
RADICAL_FOOT = 0xEFDC
# The radical sign ends where its cell ends. The lines that continue it, or an arrow, fill theirs, and so do underscores,
# which forms are drawn with.
RADICAL, LINES = 0xEFBF, {0xEFEA, 0xEFE8, 0x5F, 0x2017}
# The printer's circles around C and R are half as wide as the sources' and stand high, so these shrink as a whole.
RAISED = {0xA9, 0xAE}
# Where a face's own source lacks these, they are set from its letters.
LIGATURES = {0xFB00: 'ff', 0xFB01: 'fi', 0xFB02: 'fl', 0xFB03: 'ffi', 0xFB04: 'ffl'}
BOX_DRAWING = range(0x2500, 0x25A0)

# What the codes from 0x21 on show in the font of signs.
SIGNS = ('🖉✂✁👓🕭🕮🕯🕿✆🖂🖃📪📫📬📭🗀🗁🗎🗏🗐🗄⌛🖮🖰🖲🖳🖴🖫🖬✇✍🖎✌🖏👍👎☜☞☝☟🖐☺😐☹💣☠🏳🏱✈☼🌢❄🕆✞🕈✠✡☪☯🕉☸♈♉'
         '♊♋♌♍♎♏♐♑♒♓🙰🙵●❍■□🞐❑❒⬧⧫◆❖⬥⌧⮹⌘🏵🏶🙶🙷 ⓪①②③④⑤⑥⑦⑧⑨⑩⓿❶❷❸❹❺❻❼❽❾❿🙢🙠🙡🙣🙞🙜🙝🙟·•'
         '▪○🞆🞈◉◎🔿▪◻🟂✦★✶✴✹✵⯐⌖⟡⌑⯑✪✰🕐🕑🕒🕓🕔🕕🕖🕗🕘🕙🕚🕛⮰⮱⮲⮳⮴⮵⮶⮷🙪🙫🙕🙔🙗🙖🙐🙑🙒🙓⌫⌦⮘⮚⮙⮛⮈⮊⮉⮋🡨'
         '🡪🡩🡫🡬🡭🡯🡮🡸🡺🡹🡻🡼🡽🡿🡾⇦⇨⇧⇩⬄⇳⬀⬁⬃⬂▭▫🗶✓🗷🗹')
assert len(SIGNS) == 0xFF - 0x21


@functools.cache
def open_font(path):
    font = TTFont(path)
    return font, font.getBestCmap(), font.getGlyphSet()


class Outline:
    """A glyph of a source font, or several side by side; its lengths are in ems."""

    def __init__(self, path, *names):
        font, _, glyphs = open_font(path)
        self.unit = 1 / font['head'].unitsPerEm
        self.cubic = 'CFF ' in font
        self.width = 0
        self.drawing = DecomposingRecordingPen(glyphs)
        for name in names:
            glyphs[name].draw(TransformPen(self.drawing, (1, 0, 0, 1, round(self.width / self.unit), 0)))
            self.width += glyphs[name].width * self.unit
        bounds = BoundsPen(None)
        self.drawing.replay(bounds)
        self.left, self.bottom, self.right, self.top = (side * self.unit for side in bounds.bounds or (0, 0, 0, 0))

    def glyph(self, grid, x_scale, y_scale, x_shift=0, y_shift=0, slant=0):
        pen = TTGlyphPen(None)
        target = Cu2QuPen(pen, grid / 1500, reverse_direction=True) if self.cubic else pen
        size = self.unit * grid
        self.drawing.replay(TransformPen(
            target, (x_scale * size, 0, slant * y_scale * size, y_scale * size, x_shift * grid, y_shift * grid)))
        glyph = pen.glyph()
        # A thousandth of an em is fine enough for an outline, and packs better.
        step = grid // 1024
        for i, (x, y) in enumerate(glyph.coordinates if glyph.numberOfContours else ()):
            glyph.coordinates[i] = (round(x / step) * step, round(y / step) * step)
        return glyph


def find_outline(unicode, paths):
    for path in paths:
        names = open_font(path)[1]
        name = names.get(LOOKALIKES.get(unicode, unicode))
        if name:
            return Outline(path, name)
        if unicode in LIGATURES:
            return Outline(path, *(names[ord(letter)] for letter in LIGATURES[unicode]))
    return None


def place_piece(unicode, outline, width, stretch, sources):
    bar = find_outline(BAR, sources)
    half_bar = (bar.right - bar.left) / 2
    if unicode == RADICAL:
        return width - outline.right * stretch
    if unicode in LEFT_CORNERS:
        return width / 2 - half_bar - outline.left * stretch
    if unicode in RIGHT_CORNERS:
        return width / 2 + half_bar - outline.right * stretch
    return (width - outline.width * stretch) / 2


def draw_radical_foot(width, top, bottom, grid, sources):
    bar = find_outline(BAR, sources)
    left, right = ((width + side * (bar.right - bar.left)) / 2 for side in (-1, 1))
    pen = TTGlyphPen(None)
    corners = ((right, top), (right, bottom), (left - 0.03, bottom), (left - 0.17, 0.4), (left - 0.26, 0.4),
               (left - 0.26, 0.45), (left - 0.12, 0.45), (left, 0.05), (left, top))
    for i, (x, y) in enumerate(corners):
        (pen.lineTo if i else pen.moveTo)((round(x * grid), round(y * grid)))
    pen.closePath()
    return pen.glyph()


def text_glyphs(face):
    """Yields the codes, width and glyph of each character."""
    grid, slant = face['grid'], face.get('slant', 0)
    space = groffmetrics.space_width(face['groff'])
    # From groff's units to ems, such that the space is a whole number of grid units.
    em = round(space * grid / groffmetrics.UNITS_PER_EM if grid == TRUETYPE_GRID else space / 3) / grid / space
    own = {each.unicode: each for each in groffmetrics.characters(face['groff'])}
    shared = {each.unicode: each for each in groffmetrics.characters('S')}
    fixed_pitch = own[ord('i')].width == own[ord('W')].width
    sources = (face['source'], face['filler'], SERIF % 'Regular', MONO % 'Regular', MATH, SYMBOLS, SYMBOLS2,
               LIBERTINE % 'Libertine_R', LAST_RESORT)

    letters = {code: find_outline(code, sources) for code in map(ord, 'abcdehnopuxHNOTE')}
    usual_stretch = statistics.median(own[code].width * em / each.width for code, each in letters.items())
    y_scale = statistics.mean(own[code].height * em / letters[code].top for code in map(ord, 'Hx'))
    wanted = {unicode for name, table in symbol_sets().items() if name not in ('14L', '579L')
              for unicode in table.values() if unicode}
    for unicode in sorted(wanted | set(own) | set(shared)):
        known = own.get(unicode) or shared.get(unicode)
        if unicode == RADICAL_FOOT:
            width = (space if fixed_pitch else known.width) * em
            yield [unicode], round(width * grid), draw_radical_foot(width, known.height * em, -known.depth * em, grid,
                                                                    sources)
            continue
        outline = find_outline(unicode, sources)
        if not outline or not outline.width:
            continue
        if fixed_pitch or unicode in (0x20, 0xA0):
            width = space * em
        else:
            width = known.width * em if known else outline.width * usual_stretch
        stretch = width / outline.width
        if unicode in BOX_DRAWING:
            glyph = outline.glyph(grid, stretch, 1)
        elif unicode in PIECES and known and outline.top > outline.bottom:
            stretch = min(stretch, 1)
            tall = (known.height + known.depth) * em / (outline.top - outline.bottom)
            glyph = outline.glyph(grid, stretch, tall, place_piece(unicode, outline, width, stretch, sources),
                                  known.height * em - outline.top * tall)
        elif unicode in LINES and known:
            stretch = width / (outline.right - outline.left)
            rise = -known.depth * em - outline.bottom if known.depth else known.height * em - outline.top
            glyph = outline.glyph(grid, stretch, 1, -outline.left * stretch, rise)
        elif unicode in RAISED and known and stretch < 1:
            glyph = outline.glyph(grid, stretch, stretch, 0, known.height * em - outline.top * stretch, slant)
        else:
            # A much wider cell gets space around the glyph, not a fat glyph.
            stretch = min(stretch, max(usual_stretch, 1) * 1.15)
            glyph = outline.glyph(grid, stretch, y_scale, (width - outline.width * stretch) / 2, 0, slant)
        yield [unicode], round(width * grid), glyph


def sign_glyphs(face):
    grid, em = face['grid'], 1 / groffmetrics.UNITS_PER_EM
    yield [0x20, 0xF020], grid, TTGlyphPen(None).glyph()
    for known in groffmetrics.characters(face['groff']):
        sign = SIGNS[known.code - 0x21:known.code - 0x20].strip()
        outline = sign and find_outline(ord(sign), (SYMBOLS2, SYMBOLS, MATH, SANS % 'Regular'))
        glyph = TTGlyphPen(None).glyph()
        if outline:
            width, top = known.width * em, known.height * em
            # Signs that don't reach down to the baseline are centred at about half the height of a capital.
            bottom = -known.depth * em if known.depth else min(max(0.72 - top, 0), top / 1.5)
            scale = min((top - bottom) / (outline.top - outline.bottom), 0.9 * width / (outline.right - outline.left))
            glyph = outline.glyph(grid, scale, scale, (width - (outline.left + outline.right) * scale) / 2,
                                  (top + bottom - (outline.top + outline.bottom) * scale) / 2)
        yield [known.code, known.unicode], round(known.width * em * grid), glyph


def build(face):
    grid = face['grid']
    glyphs, widths, codes = {'.notdef': TTGlyphPen(None).glyph()}, {'.notdef': 0}, {}
    for characters, width, glyph in (text_glyphs if 'source' in face else sign_glyphs)(face):
        name = 'uni%04X' % characters[-1]
        glyphs[name], widths[name] = glyph, width
        codes |= dict.fromkeys(characters, name)
    builder = FontBuilder(grid, isTTF=True)
    builder.updateHead(created=0x7C25B080, modified=0x7C25B080)
    builder.font.recalcTimestamp = False
    builder.setupGlyphOrder(list(glyphs))
    builder.setupCharacterMap(codes)
    builder.setupGlyf(glyphs)
    builder.setupHorizontalMetrics({name: (widths[name], getattr(glyph, 'xMin', 0)) for name, glyph in glyphs.items()})
    ascent, descent = round(grid * 0.9), round(grid * 0.22)
    builder.setupHorizontalHeader(ascent=ascent, descent=-descent)
    family_name, style = face['name'].split('-')
    builder.setupNameTable(dict(familyName=family_name, styleName=style, fullName=face['name'], psName=face['name'],
                                licenseDescription='SIL Open Font License, Version 1.1'))
    builder.setupOS2(sTypoAscender=ascent, sTypoDescender=-descent, usWinAscent=ascent, usWinDescent=descent, fsType=0)
    builder.setupPost(keepGlyphNames=False)
    file = io.BytesIO()
    builder.save(file)
    return zlib.compress(file.getvalue(), 9)


def main():
    with multiprocessing.Pool(3) as pool:
        files = pool.map(build, FACES)
    with open(DATA + 'faces.bin', 'wb') as pack, open(DATA + 'faces.inc', 'w') as index:
        index.write('// Made by tools/pcl/makefaces.py: the name, offset and length of each face in faces.bin.\n')
        for face, file in zip(FACES, files):
            index.write('{"%s", %d, %d},\n' % (face['name'], pack.tell(), len(file)))
            pack.write(file)


if __name__ == '__main__':
    main()
