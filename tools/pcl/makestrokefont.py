#!/usr/bin/python3
"""Makes data/pcl/strokefont.inc: the two fonts that a plotter's pen writes, in the order of the symbol set Roman-8.

ASCII is the Hershey simplex face of the Debian package hershey-fonts-data; the rest is composed from it. Capitals are 21
units high there, y runs up from the baseline and x from the glyph's left edge. The stick font takes the shapes with as few
straight strokes as will do, all in cells of one width; the arc font rounds them with Bezier curves and gives each its own
width. Also needs what makesymbolsets.py needs.
"""
import collections
import math
import unicodedata

from makesymbolsets import DATA, lines_of, symbol_sets

SOURCE = '/usr/share/hershey-fonts/rowmans.jhf'
BASELINE = 9
CAP_HEIGHT, X_HEIGHT = 21, 14

Glyph = collections.namedtuple('Glyph', 'advance strokes')

# Centred on x = 0. Those above a letter count from its top, the cedilla from the baseline.
ACCENTS = {
    '\u0300': '-2,7 2,3', '\u0301': '2,7 -2,3', '\u0302': '-4,3 0,7 4,3', '\u030c': '-4,7 0,3 4,7',
    '\u0303': '-5,4 -3,6 -1,6 1,4 3,4 5,6', '\u0308': '-3,4 -3,6;3,4 3,6',
    '\u030a': '-1,2 -2,3 -2,5 -1,6 1,6 2,5 2,3 1,2 -1,2', '\u0327': '0,0 0,-2 2,-3 2,-5 0,-6 -2,-6'}
LONE_ACCENTS = {'´': '\u0301', 'ˋ': '\u0300', 'ˆ': '\u0302', '¨': '\u0308', '˜': '\u0303', '°': '\u030a'}
# The Hershey face has an arrow in place of '^'.
DRAWN = {
    '^': (18, '3,12 9,21 15,12'),
    'ı': (8, '4,14 4,0'), '¯': (18, '0,24 18,24'), '−': (24, '0,9 24,9'), '·': (10, '5,9 4,10 5,11 6,10 5,9'),
    'ß': (19, '4,0 4,17 5,20 8,21 11,21 13,19 13,16 12,14 9,13 12,12 15,10 16,7 16,4 14,1 11,0 8,1'),
    '£': (18, '15,18 13,21 10,21 8,19 7,16 7,6 6,2 3,0 16,0;3,11 12,11'),
    '₤': (18, '15,18 13,21 10,21 8,19 7,16 7,6 6,2 3,0 16,0;3,12 12,12;3,9 12,9'),
    '▒': (20, ';'.join('%d,0 %d,21' % (x, x) for x in range(2, 19, 4))),
    '¤': (20, '8,6 6,8 6,12 8,14 12,14 14,12 14,8 12,6 8,6;4,4 7,7;16,4 13,7;4,16 7,13;16,16 13,13'),
    '§': (16, '12,19 10,21 6,21 4,19 5,16 11,11 12,8 10,5;6,15 4,12 5,9 11,4 12,1 10,-1 6,-1 4,1'),
    '¶': (18, '14,-2 14,21 7,21 4,19 3,16 4,13 7,11 10,11;10,21 10,-2'),
    'ƒ': (16, '15,21 12,21 10,18 7,-4 5,-7 2,-7;5,12 14,12'),
    '«': (18, '9,13 4,8 9,3;14,13 9,8 14,3'), '»': (18, '4,13 9,8 4,3;9,13 14,8 9,3'),
    '■': (18, '3,3 3,15 15,15 15,3 3,3;5,3 5,15 7,15 7,3 9,3 9,15 11,15 11,3 13,3 13,15'),
    '±': (22, '11,19 11,5;4,12 18,12;4,1 18,1'),
    'Æ': (24, '1,0 12,21 22,21;12,21 12,0 22,0;12,11 19,11;5,7 12,7'),
    'Þ': (20, '4,21 4,0;4,17 12,17 15,16 17,13 17,9 15,6 12,5 4,5')}
OVERSTRUCK = {'Ø': ('O', '3,-1 19,22'), 'ø': ('o', '3,-1 16,15'), 'Ð': ('D', '1,11 9,11'), '¢': ('c', '10,18 10,-4'),
              '¥': ('Y', '4,9 14,9;4,5 14,5'), 'µ': ('u', '4,4 4,-7'), 'þ': ('p', '4,21 4,14'),
              'ð': ('o', '16,8 15,14 12,18 7,21;8,17 15,21')}
ALIASES = {'’': "'", '‘': '`', '\xa0': ' '}


def parse(text):
    return [[tuple(map(int, point.split(','))) for point in stroke.split()] for stroke in text.split(';')]


def read_ascii():
    glyphs = {}
    for code, line in zip(range(32, 127), open(SOURCE)):
        left, right = (ord(letter) - ord('R') for letter in line[8:10])
        strokes = [[(ord(text[i]) - ord('R') - left, BASELINE - (ord(text[i + 1]) - ord('R')))
                    for i in range(0, len(text), 2)] for text in line[10:].rstrip('\n').split(' R') if text]
        glyphs[chr(code)] = Glyph(right - left, strokes)
    return glyphs


def placed(strokes, x=0, y=0, scale=1):
    return [[(round(px * scale + x), round(py * scale + y)) for px, py in stroke] for stroke in strokes]


def compose(character, glyphs):
    """None for a character that the font is to lack."""
    if ALIASES.get(character, character) in glyphs:
        return glyphs[ALIASES.get(character, character)]
    if character in LONE_ACCENTS:
        return Glyph(14, placed(parse(ACCENTS[LONE_ACCENTS[character]]), 7, X_HEIGHT + 1))
    if character in OVERSTRUCK:
        base, more = OVERSTRUCK[character]
        return Glyph(glyphs[base].advance, glyphs[base].strokes + parse(more))
    if character in '¡¿':
        upright = glyphs['!' if character == '¡' else '?']
        return Glyph(upright.advance, placed(upright.strokes, upright.advance, X_HEIGHT, -1))
    if character in 'ªº':
        return Glyph(14, placed(glyphs['a' if character == 'ª' else 'o'].strokes, 0, 11, 0.7) + parse('2,8 12,8'))
    if character in '¼½¾':
        top, _, bottom = unicodedata.normalize('NFKD', character)
        return Glyph(24, placed(glyphs[top].strokes, 0, 11, 0.5) + parse('5,0 19,21') +
                     placed(glyphs[bottom].strokes, 13, 0, 0.5))
    if character == 'æ':
        return Glyph(30, glyphs['a'].strokes + placed(glyphs['e'].strokes, 12))
    base, *marks = unicodedata.normalize('NFD', character)
    if not marks:
        return None
    letter = glyphs['ı' if base == 'i' else base]
    height = 0 if marks[0] == '\u0327' else CAP_HEIGHT - 1 if base.isupper() else X_HEIGHT
    return Glyph(letter.advance, letter.strokes + placed(parse(ACCENTS[marks[0]]), letter.advance / 2, height))


def left_and_width(strokes):
    xs = [x for stroke in strokes for x, _ in stroke] or [0]
    return min(xs), max(xs) - min(xs)


# Coordinates are in parts of a font's grid unit, advances in whole ones.
PARTS_OF_UNIT = 8


def in_parts(x, y, kind):
    return "{%d, %d, '%s'}" % (round(x * PARTS_OF_UNIT), round(y * PARTS_OF_UNIT), kind)


# ----- the stick font

STICK_CAP_HEIGHT, STICK_LETTER_WIDTH, STICK_ADVANCE = 32, 32, 48
WIDEST_UNSQUEEZED = 16  # Hershey units
STICK_TOLERANCE = 1.5


def distance(point, start, end):
    along = end[0] - start[0], end[1] - start[1]
    to_point = point[0] - start[0], point[1] - start[1]
    length = math.hypot(*along)
    return abs(along[0] * to_point[1] - along[1] * to_point[0]) / length if length else math.hypot(*to_point)


def simplify(stroke):
    """Leaves out the points that lie close to the line between those that stay. Level and upright lines stay whole, so
    that round letters become regular."""
    if len(stroke) < 3:
        return stroke
    for i in range(1, len(stroke) - 1):
        if any(stroke[i][axis] == neighbour[axis] for axis in (0, 1) for neighbour in (stroke[i - 1], stroke[i + 1])):
            return simplify(stroke[:i + 1])[:-1] + simplify(stroke[i:])
    offsets = [distance(point, stroke[0], stroke[-1]) for point in stroke[1:-1]]
    farthest = offsets.index(max(offsets)) + 1
    if offsets[farthest - 1] <= STICK_TOLERANCE:
        return [stroke[0], stroke[-1]]
    return simplify(stroke[:farthest + 1])[:-1] + simplify(stroke[farthest:])


def make_stick(glyph):
    left, width = left_and_width(glyph.strokes)
    x_unit = STICK_LETTER_WIDTH / max(width, WIDEST_UNSQUEEZED)
    y_unit = STICK_CAP_HEIGHT / CAP_HEIGHT
    margin = (STICK_LETTER_WIDTH - width * x_unit) / 2
    points = [in_parts((x - left) * x_unit + margin, y * y_unit, 'l' if i else 'm')
              for stroke in glyph.strokes for i, (x, y) in enumerate(simplify(stroke))]
    return STICK_ADVANCE, points


# ----- the arc font

ARC_X_UNIT, ARC_Y_UNIT = 30 / 16, 36 / CAP_HEIGHT
ARC_SPACING = 10
LONGEST_CHORD = 6.5  # a longer line of the Hershey letters is meant to be straight
SHARPEST_TURN = math.radians(65)
HANDLE = 0.35  # parts of a chord: about right for an eighth of a circle


def angle_of(start, end):
    return math.atan2(end[1] - start[1], end[0] - start[0])


def turn(first, second):
    return (second - first + math.pi) % (2 * math.pi) - math.pi


def round_off(stroke):
    """The stroke as lines and curves: lists of one or three points."""
    lines = [(start, end) for start, end in zip(stroke, stroke[1:]) if start != end]
    angles = [angle_of(*line) for line in lines]
    straight = [math.dist(*line) > LONGEST_CHORD for line in lines]
    closed = len(lines) > 2 and stroke[0] == stroke[-1]

    def tangent(i):
        """Where line i begins; none at a corner."""
        if not closed and i in (0, len(lines)):
            return None
        before, after = (i - 1) % len(lines), i % len(lines)
        bend = turn(angles[before], angles[after])
        if abs(bend) > SHARPEST_TURN or (straight[before] and straight[after]):
            return None
        return angles[before] if straight[before] else angles[after] if straight[after] else angles[before] + bend / 2

    parts = []
    for i, (start, end) in enumerate(lines):
        first, last = tangent(i), tangent(i + 1)
        if straight[i] or (first is None and last is None):
            parts.append([end])
            continue
        # A curve that is free at one end is a piece of a circle.
        first = 2 * angles[i] - last if first is None else first
        last = 2 * angles[i] - first if last is None else last
        reach = HANDLE * math.dist(start, end)
        parts.append([(start[0] + reach * math.cos(first), start[1] + reach * math.sin(first)),
                      (end[0] - reach * math.cos(last), end[1] - reach * math.sin(last)), end])
    return parts


def make_arc(glyph):
    left, width = left_and_width(glyph.strokes)
    points = []
    for stroke in glyph.strokes:
        parts = [('m', stroke[:1])] + [('c' if len(part) == 3 else 'l', part) for part in round_off(stroke)]
        points += [in_parts((x - left) * ARC_X_UNIT, y * ARC_Y_UNIT, kind) for kind, part in parts for x, y in part]
    return round(width * ARC_X_UNIT) + ARC_SPACING if points else round(glyph.advance * ARC_X_UNIT), points


def main():
    glyphs = read_ascii() | {character: Glyph(advance, parse(text)) for character, (advance, text) in DRAWN.items()}
    characters = {code: compose(chr(unicode), glyphs) for code, unicode in sorted(symbol_sets()['8U'].items())}
    points = []
    with open(DATA + 'strokefont.inc', 'w') as out:
        out.write('// Made by tools/pcl/makestrokefont.py from the Hershey fonts; see ../licenses/stroke-font.txt.\n\n')
        for name, make in ('stick', make_stick), ('arc', make_arc):
            rows = []
            for code, glyph in characters.items():
                if glyph:
                    advance, own = make(glyph)
                    rows.append('{%d, %d, %d, %d}' % (code, advance, len(points), len(own)))
                    points += own
            out.write('constexpr StrokeGlyph %sGlyphs[] = {\n%s};\n\n' % (name, lines_of(rows, 5)))
        out.write('constexpr StrokePoint strokePoints[] = {\n%s};\n' % lines_of(points, 8))


if __name__ == '__main__':
    main()
