#!/usr/bin/python3
"""Makes the engine's encodings, character sets and glyph tables in src/rip/lib.

Needs Debian's python3-fonttools and python3-reportlab. Run it after changing something here and commit the result; builds
don't.
"""
import importlib
import os

from fontTools import agl, cffLib

LIB = os.path.join(os.path.dirname(os.path.abspath(__file__)), '../src/rip/lib')
NOTDEF = '.notdef'


def known_encoding(name):
    module = importlib.import_module('reportlab.pdfbase._fontdata_enc_' + name)
    return [glyph or NOTDEF for glyph in next(v for k, v in vars(module).items() if not k.startswith('_'))]


# Code ranges and the numbers of their standard strings, as published with the Compact Font Format.
EXPERT = [
    (32, 1), (33, 229, 230), (36, 231, 238), (44, 13, 15), (47, 99), (48, 239, 248), (58, 27, 28), (60, 249, 252),
    (65, 253, 257), (73, 258), (76, 259, 262), (82, 263, 265), (86, 266), (87, 109, 110), (89, 267, 269), (93, 270, 303),
    (161, 304, 306), (166, 307, 311), (172, 312), (175, 313), (178, 314, 315), (182, 316, 318), (188, 158), (189, 155),
    (190, 163), (191, 319, 325), (200, 326), (201, 150), (202, 164), (203, 169), (204, 327, 378),
]


def expert_encoding():
    names = [NOTDEF] * 256
    for first, string, *last in EXPERT:
        for i in range((last[0] if last else string) - string + 1):
            names[first + i] = cffLib.cffStandardStrings[string + i]
    assert set(names) == set(cffLib.cffIExpertStrings)
    return names


def latin1_encoding():
    win = known_encoding('winansi')
    names = [NOTDEF] * 256
    names[32:127] = win[32:127]
    names[160:256] = win[160:256]
    names[39], names[96], names[45], names[173] = 'quoteright', 'quoteleft', 'minus', 'hyphen'
    names[144:160] = ['dotlessi', 'grave', 'acute', 'circumflex', 'tilde', 'macron', 'breve', 'dotaccent', 'dieresis',
                      NOTDEF, 'ring', 'cedilla', NOTDEF, 'hungarumlaut', 'ogonek', 'caron']
    return names


def write(path, lines):
    with open(os.path.join(LIB, path), 'w') as out:
        out.write('\n'.join(lines) + '\n')


def fill(words):
    lines, line = [], ''
    for word in words:
        if len(line) + len(word) > 118:
            lines.append(line)
            line = ''
        line += word
    return lines + [line] if line else lines


def runs(names):
    """Long runs of .notdef are written as a loop."""
    out, i = [], 0
    while i < 256:
        n = i
        while n < 256 and names[n] == NOTDEF:
            n += 1
        if n - i > 4:
            out.append(f' {n - i} {{ /.notdef }} repeat ')
            i = n
        else:
            out.append('/' + names[i])
            i += 1
    return out


def main():
    encodings = {
        'StandardEncoding': known_encoding('standard'),
        'ISOLatin1Encoding': latin1_encoding(),
        'WinAnsiEncoding': known_encoding('winansi'),
        'MacRomanEncoding': known_encoding('macroman'),
        'MacExpertEncoding': known_encoding('macexpert'),
        'ExpertEncoding': expert_encoding(),
        'NotDefEncoding': [NOTDEF] * 256,
    }
    subset = set(cffLib.cffExpertSubsetStrings)
    encodings['ExpertSubsetEncoding'] = [n if n in subset else NOTDEF for n in encodings['ExpertEncoding']]
    for name, names in encodings.items():
        assert len(names) == 256
        write('resource/Encoding/' + name,
              ['%!', f'/{name} ['] + fill(runs(names)) + ['] /Encoding defineresource pop'])

    for name, names in (('ISOAdobe', cffLib.cffISOAdobeStrings), ('Expert', cffLib.cffIExpertStrings),
                        ('ExpertSubset', cffLib.cffExpertSubsetStrings)):
        write('resource/CharSet/' + name, ['%!', f'/{name} {len(names)} dict dup begin'] +
              fill(f'/{glyph} {i} def ' for i, glyph in enumerate(names)) + ['end /CharSet defineresource pop'])
    write('resource/CharSet/AdobeGlyphList', ['%!', '/AdobeGlyphList <<'] + fill(
        f'/{glyph} {v[0]}' if len(v) == 1 else f'/{glyph}[{" ".join(map(str, v))}]'
        for glyph, v in sorted(agl.LEGACY_AGL2UV.items())) + ['>> /CharSet defineresource pop'])

    # Where glyphs of fonts without an encoding are put first.
    codes = {}
    dingbats = known_encoding('zapfdingbats')
    dingbats[128:142] = [NOTDEF] * 14
    for names in (encodings['WinAnsiEncoding'], encodings['StandardEncoding'], encodings['ISOLatin1Encoding'],
                  encodings['MacRomanEncoding'], known_encoding('symbol'), dingbats, encodings['MacExpertEncoding']):
        for code, glyph in enumerate(names):
            if glyph != NOTDEF:
                codes.setdefault(glyph, code)
    print(len(codes), 'glyphs have a preferred code')
    write('lib/glyphencoding.ps', ['%!', '% The code that a glyph gets in an encoding made on demand, when it is still free.',
                                   'systemdict begin', '/VexaGlyphEncoding <<'] +
          fill(f'/{glyph} {code}' for glyph, code in sorted(codes.items())) + ['>> def', 'end'])


main()
