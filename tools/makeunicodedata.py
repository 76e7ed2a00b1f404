#!/usr/bin/python3
"""Makes src/common/support/unicodedata.inc: scripts, line-break classes and simplified Han characters.

Needs Debian's package unicode-data. Run it after changing something here and commit the result; builds don't.
"""
import bz2
import os

SOURCE = '/usr/share/unicode/'
TARGET = os.path.join(os.path.dirname(__file__), '../src/common/support/unicodedata.inc')

# Texts keep the scripts and breaks they had when the system's font choice and line filling were settled.
SCRIPTS_AGE = (4, 0)
LINE_BREAK_AGE = (6, 0)
SIMPLIFIED_HAN = range(0x343d, 0x9fa0)

# The numbers that font choosers know: places in the alphabetical list of the ISO 15924 codes.
SCRIPTS = {
    'Arabic': 2, 'Armenian': 3, 'Bengali': 5, 'Bopomofo': 6, 'Braille': 7, 'Buhid': 9, 'Canadian_Aboriginal': 10,
    'Cherokee': 13, 'Cypriot': 15, 'Cyrillic': 16, 'Devanagari': 17, 'Deseret': 18, 'Ethiopic': 19, 'Georgian': 20,
    'Gothic': 22, 'Greek': 23, 'Gujarati': 24, 'Gurmukhi': 25, 'Hangul': 26, 'Han': 27, 'Hanunoo': 28, 'Hebrew': 29,
    'Hiragana': 30, 'Old_Italic': 32, 'Katakana': 34, 'Khmer': 36, 'Kannada': 37, 'Lao': 38, 'Latin': 39, 'Limbu': 41,
    'Linear_B': 42, 'Malayalam': 45, 'Mongolian': 46, 'Myanmar': 47, 'Ogham': 49, 'Oriya': 51, 'Osmanya': 52,
    'Inherited': 55, 'Runic': 57, 'Shavian': 59, 'Sinhala': 60, 'Syriac': 63, 'Tagbanwa': 64, 'Tai_Le': 65, 'Tamil': 67,
    'Telugu': 68, 'Tagalog': 70, 'Thaana': 71, 'Thai': 72, 'Tibetan': 73, 'Ugaritic': 74, 'Yi': 78,
}

# Characters whose script changed later, or that have to stay as they are for other reasons.
SINGLES = {
    39: "170, 186, 7531, 8305, 8319, 8490, 8491",
    23: "181, 890, 902, 904–906, 908, 8025, 8027, 8029, 8126, 8130–8132, 8178–8180, 8486",
    55: "1160, 1161, 1467–1469, 1471, 1473, 1474, 1476, 1648, 1767, 1768, 6155–6157, 12441, 12442, 64286, 119143–119145",
    16: "1272, 1273, 7467",
    3: "1369",
    29: "1520–1522, 64285, 64318, 64320, 64321, 64323, 64324",
    2: "1646, 1647, 1749, 1765, 1766, 1774, 1775, 1786–1788, 1791",
    5: "2433–2435, 2447, 2448, 2482, 2503, 2504, 2507–2509, 2519, 2524, 2525",
    25: "2562, 2563, 2575, 2576, 2610, 2611, 2613, 2614, 2616, 2617, 2620, 2631, 2632, 2635–2637, 2654",
    24: "2689–2691, 2703–2705, 2738, 2739, 2759–2761, 2768",
    51: "2817–2819, 2831, 2832, 2866, 2867, 2887, 2888, 2891–2893, 2902, 2903, 2908, 2909, 2911–2913, 2929",
    67: "2946, 2947, 2958–2960, 2969, 2970, 2972, 2974, 2975, 2979, 2980, 2984–2986, 2999–3001, 3014–3016, 3031",
    68: "3073–3075, 3086–3088, 3142–3144, 3157, 3158, 3168, 3169",
    37: "3202, 3203, 3214–3216, 3270–3272, 3285, 3286, 3294, 3296, 3297",
    45: "3330, 3331, 3342–3344, 3398–3400, 3415, 3424, 3425",
    60: "3458, 3459, 3517, 3530, 3542, 3570, 3571",
    38: "3713, 3714, 3716, 3719, 3720, 3722, 3725, 3745–3747, 3749, 3751, 3754, 3755, 3771–3773, 3782, 3804, 3805",
    73: "3840, 3864, 3865, 3893, 3895, 3897, 4038",
    19: "4680, 4696, 4744, 4784, 4800, 4880",
    27: "12293, 12295",
    15: "67592, 67639, 67640, 67644, 67647",
}

LINE_BREAKS = ('OP CL CP QU GL NS EX SY IS PR PO NU AL ID IN HY BA BB B2 ZW CM WJ H2 H3 JL JV JT BK CR LF NL SG SP CB AI '
               'SA XX').split()
# Classes that came later, by what their characters were before.
LATER_LINE_BREAKS = {'CJ': 'NS', 'HL': 'AL', 'RI': 'AL', 'EB': 'ID', 'EM': 'ID', 'ZWJ': 'CM'}

# These go before the property, the later ones first.
FIXED_LINE_BREAKS = [
    (0x0000, 0x0008, 'CM'), (0x000e, 0x001f, 'CM'), (0x007f, 0x009f, 'CM'), (0x0009, 0x0009, 'BA'),
    (0x000a, 0x000a, 'LF'), (0x000b, 0x000c, 'BK'), (0x2028, 0x2029, 'BK'), (0x000d, 0x000d, 'CR'),
    (0x0085, 0x0085, 'NL'), (0xac00, 0xac00, 'H2'), (0xac01, 0xd7af, 'H3'), (0xd800, 0xdfff, 'SG'),
    (0xe000, 0xf8ff, 'XX'), (0xfb00, 0x1f0ff, 'AL'), (0x1f100, 0x1f1ff, 'AI'), (0x1f200, 0xe0000, 'ID'),
    (0xe0001, 0xeffff, 'CM'), (0xf0000, 0x10ffff, 'XX'),
]


def properties(name):
    """Yields (first, last, value) of a property file."""
    for line in open(SOURCE + name, encoding='utf-8'):
        fields = line.split('#')[0].split(';')
        if len(fields) >= 2:
            first, _, last = fields[0].strip().partition('..')
            yield int(first, 16), int(last or first, 16), fields[1].strip()


def assigned_until(version):
    code_points = set()
    for first, last, age in properties('DerivedAge.txt'):
        if tuple(map(int, age.split('.'))) <= version:
            code_points.update(range(first, last + 1))
    return code_points


def ranges(values):
    """Joins {code point: value} to [first, last, value]."""
    result = []
    for c in sorted(values):
        if result and result[-1][1] == c - 1 and result[-1][2] == values[c]:
            result[-1][1] = c
        else:
            result.append([c, c, values[c]])
    return result


def scripts():
    known = assigned_until(SCRIPTS_AGE)
    values = {}
    for first, last, script in properties('Scripts.txt'):
        if script in SCRIPTS:
            values.update((c, SCRIPTS[script]) for c in range(first, last + 1) if c in known)
    for script, text in SINGLES.items():
        for item in text.split(', '):
            first, _, last = item.partition('–')
            values.update((c, script) for c in range(int(first), int(last or first) + 1))
    return ranges(values)


def line_breaks():
    known = assigned_until(LINE_BREAK_AGE)
    values = dict.fromkeys(range(0x110000), 'XX')
    for first, last, value in properties('LineBreak.txt'):
        values.update((c, LATER_LINE_BREAKS.get(value, value)) for c in range(first, last + 1) if c in known)
    for first, last, value in FIXED_LINE_BREAKS:
        values.update(dict.fromkeys(range(first, last + 1), value))
    return ranges(values)


def simplified_han():
    """Characters that have another one as their traditional form."""
    result = set()
    for line in bz2.open(SOURCE + 'Unihan_Variants.txt.bz2', 'rt', encoding='utf-8'):
        fields = line.split('\t')
        if len(fields) == 3 and fields[1] == 'kTraditionalVariant':
            c = int(fields[0][2:], 16)
            if c in SIMPLIFIED_HAN and any(int(other[2:], 16) != c for other in fields[2].split()):
                result.add(c)
    return sorted(result)


def write_rows(out, name, kind, rows):
    out.write('constexpr %s %s[] = {\n' % (kind, name))
    line = '   '
    for row in rows:
        if len(line) + len(row) + 2 > 120:
            out.write(line + '\n')
            line = '   '
        line += ' ' + row + ','
    out.write(line + '\n};\n')


with open(TARGET, 'w', encoding='utf-8') as out:
    out.write('// Made by tools/makeunicodedata.py from the data files of Unicode, Inc., which it changes:\n'
              '// see data/licenses/unicode.txt.\n\n')
    write_rows(out, 'scriptRanges', 'ScriptRange', ['{0x%x, 0x%x, %d}' % tuple(row) for row in scripts()])
    out.write('\n// Each class reaches to the next row.\n')
    write_rows(out, 'lineBreakRanges', 'LineBreakRange', ['{0x%x, %s}' % (row[0], row[2]) for row in line_breaks()])
    out.write('\n')
    write_rows(out, 'simplifiedHan', 'uint16_t', ['0x%x' % c for c in simplified_han()])
