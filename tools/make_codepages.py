#!/usr/bin/env python3
"""Writes src/drunvexa/root/codepages.inc: the legacy encodings as text, from Python's codecs."""
import os

HOLE = '\ufffd'


def char(codec, data):
    try:
        text = data.decode(codec)
    except UnicodeDecodeError:
        return HOLE
    return text if len(text) == 1 and ord(text) < 0x10000 else HOLE


def literal(text):
    return 'u"' + ''.join(c if c.isprintable() and ord(c) >= 0xa0 else '\\u%04x' % ord(c) for c in text) + '"'


def row(codec, codes):
    return literal(''.join(char(codec, c) for c in codes))


# Python's Mac OS Roman is the newer one, with the euro sign and the maker's mark.
mac = [char('mac_roman', bytes([b])) for b in range(0x80, 0x100)]
mac[0xdb - 0x80], mac[0xbd - 0x80], mac[0xf0 - 0x80] = '\u00a4', '\u2126', HOLE
trails = [t for t in range(0x40, 0xfd) if t != 0x7f]
with open(os.path.join(os.path.dirname(__file__), '../src/drunvexa/root/codepages.inc'), 'w', encoding='utf-8') as out:
    print('// Made by tools/make_codepages.py.\n', file=out)
    print('constexpr char16_t macRoman[] = %s;' % literal(''.join(mac)), file=out)
    print('constexpr char16_t windows1252[] = %s;' % row('cp1252', [bytes([b]) for b in range(0x80, 0x100)]), file=out)
    print('constexpr char16_t shiftJIS[][%d] = {' % (len(trails) + 1), file=out)
    for lead in list(range(0x81, 0xa0)) + list(range(0xe0, 0xfd)):
        print('    %s, // %02x' % (row('cp932', [bytes([lead, t]) for t in trails]), lead), file=out)
    print('};', file=out)
