#!/usr/bin/python3
"""Makes data/pcl/symbolsets.inc: the Unicode values of the built-in symbol sets, and the master symbol list.

Needs the Debian packages groff, locales, python3-fonttools and xfonts-encodings. Run it by hand and commit the result.
"""
import gzip
import os
import re

from fontTools.agl import toUnicode
from fontTools.encodings.StandardEncoding import StandardEncoding

import groffmetrics

DATA = os.path.join(os.path.dirname(os.path.abspath(__file__)), '../../data/pcl/')
UNDEFINED = 0xFFFF
SHADE = {127: 0x2592}
CURLY_QUOTES = {0x27: 0x2019, 0x60: 0x2018}
MINUS = {0xF6: 0x2212}  # the character maps have an em dash, but plots use it in their numbers


def run(first, text):
    """Characters on consecutive codes; a blank leaves its code out."""
    return {first + i: ord(character) for i, character in enumerate(text) if character != ' '}


def printable(table):
    return {code: value for code, value in table.items() if value >= 32 and not 127 <= value < 160}


def codec(name):
    decoded = {code: bytes([code]).decode(name, 'ignore') for code in range(256)}
    return printable({code: ord(text) for code, text in decoded.items() if text})


def charmap(name):
    text = gzip.open('/usr/share/i18n/charmaps/%s.gz' % name, 'rt').read()
    return printable({int(code, 16): int(value, 16) for value, code in re.findall(r'^<U(\w+)>\s+/x(\w\w)\s', text, re.M)})


def x_encoding(name):
    text = gzip.open('/usr/share/fonts/X11/encodings/%s.enc.gz' % name, 'rt').read()
    mapping = text.split('STARTMAPPING unicode')[1].split('ENDMAPPING')[0]
    return {int(code, 16): int(value, 16) for code, value in re.findall(r'^0x(\w+)\s+0x(\w+)\s*(?:#|$)', mapping, re.M)}


def pc(table):
    return table | run(1, '☺☻♥♦♣♠•◘○◙♂♀♪♫☼►◄↕‼¶§▬↨↑↓→←∟↔▲▼') | {127: 0x2302}


def symbol_sets():
    """Each set by its name in a job, as a dictionary from code to Unicode value."""
    ascii_set = codec('ascii') | SHADE
    space = {32: 32}
    sets = {name: charmap(file) | SHADE for name, file in (
        ('0D', 'NS_4551-1'), ('0I', 'IT'), ('0S', 'SEN_850200_C'), ('1E', 'BS_4730'), ('1F', 'NF_Z_62-010'),
        ('1G', 'DIN_66003'), ('2S', 'ES'))}
    sets |= {name: codec(encoding) | SHADE for name, encoding in (
        ('0N', 'iso8859-1'), ('2N', 'iso8859-2'), ('5N', 'iso8859-9'), ('6N', 'iso8859-10'), ('9N', 'iso8859-15'),
        ('5T', 'cp1254'), ('9E', 'cp1250'), ('19L', 'cp1257'), ('19U', 'cp1252'), ('12J', 'mac-roman'))}
    sets |= {name: pc(codec(encoding)) for name, encoding in (
        ('10U', 'cp437'), ('12U', 'cp850'), ('13U', 'cp858'), ('17U', 'cp852'), ('26U', 'cp775'))}
    sets['0U'] = ascii_set | CURLY_QUOTES
    sets['8U'] = charmap('HP-ROMAN8') | SHADE | CURLY_QUOTES | MINUS
    sets['4U'] = charmap('HP-ROMAN9') | SHADE | CURLY_QUOTES | MINUS | {0xBA: 0x20AC}  # the map has no euro
    sets['9J'] = charmap('IBM1004') | SHADE | run(4, 'ˉ˘˙ ˚ ˝˛ˇ')
    sets['10J'] = {code: ord(toUnicode(name)) for code, name in enumerate(StandardEncoding) if name != '.notdef'}
    sets['12N'] = codec('iso8859-7')
    sets['15H'] = codec('cp862') | {code: 0 for code in range(32)} | {
        94: 0x2C6, 126: 0x2DC, 127: 0x2302, 250: 0x2219, 254: 0x25AA}
    sets['14L'] = x_encoding('adobe-dingbats')
    sets['19M'] = x_encoding('adobe-symbol') | run(0xBD, '⏐⎯') | run(0xE6, '⎛⎜⎝⎡⎢⎣⎧⎨⎩⎪    ⎮ ⎞⎟⎠⎤⎥⎦⎫⎬⎭')
    sets['579L'] = {code: 0xF000 + code for code in range(33, 256) if code != 127} | space

    # No published table is at hand for the rest.
    sets['1U'] = ascii_set | {ord(code): ord(character) for code, character in zip('"\'<>\\^`{|}~', '″′‗¢®©°§¶†™')}
    sets['9U'] = sets['0N'] | run(145, '‘’')
    sets['9T'] = sets['10U'] | run(0x8D, 'ı') | run(0x98, 'İ     Şş') | run(0xA6, 'Ğğ')
    sets['11U'] = sets['10U'] | run(0x9B, 'ø ØĿŀ') | run(0xA6, 'õÕ ãÃℓŉ ³¤')
    sets['5M'] = sets['19M']
    sets['6J'] = space | run(33, '¹²³   ’') | run(0x4D, '—–    Š™     Ž    ‗‘  ℅        ℓ      š      ž') | run(
        0xA9, 'ﬁﬂ') | run(0xB0, '•●○ ▪■ ▫□ ‰') | run(0xE6, 'Ĳ Ł') | run(0xF6, 'ĳ ł')
    sets['7J'] = ascii_set | CURLY_QUOTES | run(161, '¶§†‡©®™℅¢–—…ﬁﬂ “”µ‰•●◦○▪■▫□ \'¬‗−±×÷°′″¼½¾¹²³∕  ‹›«»‚„·¡¿₧ℓ£¥¤ƒß'
                                                     'ªºæÆðÐĳĲłŁœŒøØþÞ´`ˆ¨˜ˇ˘˝˚˙ˉ¸˛·ı')
    sets['8M'] = space | run(34, "″°   ′()  , ./0123456789  < >") | run(203, '•  †‡')
    sets['15U'] = space | SHADE | run(0x24, '“”‘’\u2329\u232A™ ®©®') | run(0x4D, 'ℓ   ℘℞∑') | run(0x5E, '<>') | run(
        0x67, '║∪∩╓╙□◇') | run(0x78, '⊃⊂╖╜■')
    for name in ('5M', '6J', '7J', '8M', '15U'):
        sets[name] = sets[name] | groffmetrics.positions(name)
    return sets


def value_of(name):
    return int(name[:-1]) * 32 + ord(name[-1]) - 64


def lines_of(items, count):
    return ''.join('     %s,\n' % ', '.join(items[i:i + count]) for i in range(0, len(items), count))


def main():
    with open(DATA + 'symbolsets.inc', 'w') as out:
        out.write('// Made by tools/pcl/makesymbolsets.py.\n\nconstexpr CCodeTable codeTables[] = {\n')
        for name, table in sorted(symbol_sets().items(), key=lambda item: value_of(item[0])):
            values = ['0x%04X' % table.get(code, UNDEFINED) for code in range(256)]
            out.write('    {%d, { // %s\n%s    }},\n' % (value_of(name), name, lines_of(values, 16)))
        pairs = ['{%d, 0x%04X}' % pair for pair in sorted(groffmetrics.msl_to_unicode().items())]
        out.write('};\n\nconstexpr CMasterSymbol masterSymbols[] = {\n%s};\n' % lines_of(pairs, 7))


if __name__ == '__main__':
    main()
