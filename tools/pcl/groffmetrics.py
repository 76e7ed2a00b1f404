"""Reads numbers from groff's descriptions of a printer's resident fonts (Debian package groff)."""
import collections
import glob
import re

FOLDER = '/usr/share/groff/current/font/devlj4/'
UNITS_PER_EM = 26458

# In the units above. The set is named as in a job ("19U"); the code is the character's place in it.
Character = collections.namedtuple('Character', 'unicode width height depth set code')


def msl_to_unicode():
    """The characters of the master symbol list."""
    characters = {0: 0x20}
    for name in ('text.map', 'special.map'):
        for line in open(FOLDER + 'generate/' + name):
            words = line.split()
            if len(words) > 1 and words[0].isdigit():
                characters.setdefault(int(words[0]), int(words[1], 16))
    return characters


def characters(font):
    by_msl = msl_to_unicode()
    pattern = re.compile(r'\t([-\d,]+)\t.*(?:MSL +(\d+)|U\+(\w{4})) \( *(\w+) +(\d+)\)')
    for line in open(FOLDER + font, encoding='latin-1'):
        match = pattern.search(line)
        if match:
            width, height, depth = ([int(number) for number in match[1].split(',')] + [0, 0])[:3]
            unicode = by_msl[int(match[2])] if match[2] else int(match[3], 16)
            yield Character(unicode, width, height, depth, match[4], int(match[5]))


def space_width(font):
    return int(re.search(r'spacewidth (\d+)', open(FOLDER + font, encoding='latin-1').read())[1])


def positions(symbol_set):
    """The codes of a symbol set that groff uses, with their characters."""
    fonts = [path[len(FOLDER):] for path in sorted(glob.glob(FOLDER + '[A-Z]*'))]
    return {each.code: each.unicode for font in fonts for each in characters(font) if each.set == symbol_set}
