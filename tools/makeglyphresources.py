#!/usr/bin/python3
"""Makes the engine's encodings, character sets and glyph tables in src/rip/lib.

Needs Debian's python3-fonttools and python3-reportlab. Run it after changing something here and commit the result; builds
don't.
"""
import importlib
import os
import unicodedata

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


# Names in the Type 1 fonts of TeX that the published list lacks. Half of all TeX documents use the angle brackets.
TEX = """
Ifractur 2111 Rfractur 211C angbracketleft 27E8 angbracketright 27E9 arrowbothv 2195 arrowdblbothv 21D5
arrowleftbothalf 21BD arrowlefttophalf 21BC arrownortheast 2197 arrownorthwest 2196 arrowrightbothalf 21C1
arrowrighttophalf 21C0 arrowsoutheast 2198 arrowsouthwest 2199 arrowtailleft 21A2 arrowtailright 21A3 bardbl 2016
bigcircle 25EF ceilingleft 2308 ceilingright 2309 check 2713 circlecopyrt 25EF circledivide 2298 circledot 2299
circledotdisplay 2A00 circledottext 2A00 circleminus 2296 circlemultiplydisplay 2A02 circlemultiplytext 2A02
circleplusdisplay 2A01 circleplustext 2A01 contintegraldisplay 222E contintegraltext 222E coproduct 2210
coproductdisplay 2210 coproducttext 2210 dblarrowheadleft 219E dblarrowheadright 21A0 diamondmath 22C4 diamondsolid 25C6
epsilon1 03F5 equivasymptotic 224D flat 266D floorleft 230A floorright 230B follows 227B followsequal 2AB0
followsorcurly 227D followsorequal 227F frown 2322 greatermuch 226B greaterorequalslant 2A7E greaterorsimilar 2273
hatwide 0302 hatwider 0302 hatwidest 0302 integraldisplay 222B integraltext 222B intersectiondisplay 22C2
intersectionsq 2293 intersectiontext 22C2 latticetop 22A4 lessmuch 226A lessorequalslant 2A7D lessorsimilar 2272
logicalanddisplay 22C0 logicalandtext 22C0 logicalordisplay 22C1 logicalortext 22C1 lscript 2113 maltesecross 2720
mapsto 21A6 multimap 22B8 natural 266E negationslash 0338 owner 220B oxia 1FFD pi1 03D6 planckover2pi 210F
planckover2pi1 210F precedesequal 2AAF precedesorcurly 227C precedesorequal 227E prime 2032 productdisplay 220F
producttext 220F rho1 03F1 sharp 266F similarequal 2243 slurabove 2322 slurbelow 2323 smile 2323 sphericalangle 2222
square 25A1 squaresolid 25A0 squiggleright 21DD star 22C6 subsetsqequal 2291 summationdisplay 2211 summationtext 2211
supersetsqequal 2292 tie 2040 tildewide 0303 tildewider 0303 tildewidest 0303 triangle 25B3 triangleinv 25BD
triangleleft 25C1 triangleleftsld 25C0 triangleright 25B7 trianglerightsld 25B6 trianglesolid 25B2 turnstileleft 22A2
turnstileright 22A3 uniondisplay 22C3 unionmulti 228E unionmultidisplay 2A04 unionmultitext 2A04 unionsq 2294
unionsqdisplay 2A06 unionsqtext 2A06 uniontext 22C3 upslope 29F8 vector 20D7 visiblespace 2423 wreathproduct 2240
"""
# Those of its fonts with more mathematical signs, and of its fonts for European languages.
TEX_EXTENDED = """
anticlockwise 27F2 approxorequal 224A archleftdown 21B6 archrightdown 21B7 arrowparrleftright 21C6
arrowparrrightleft 21C4 arrowtripleleft 21DA arrowtripleright 21DB asteriskcentered 2217 beth 2136 between 226C
circleasterisk 229B circleequal 229C circleR 00AE circlering 229A circleS 24C8 clockwise 27F3 complement 2201
compwordmark 200C curlyleft 21AB curlyright 21AC cwm 200C daleth 2138 Dbar 0110 dbar 0111 dblarrowdwn 21CA
dblarrowup 21C8 dblbracketleft 27E6 dblbracketright 27E7 defines 225C difference 224F Digamma 03DC dividemultiply 22C7
dotplus 2214 downfall 22CE downslope 29F9 epsiloninv 03F6 equaldotleftright 2252 equaldotrightleft 2253
equalorfollows 22DF equalorgreater 2A96 equalorless 2A95 equalorprecedes 22DE equalorsimilar 2242 equalsdots 2251
Finv 2132 follownotdbleqv 2ABA follownotslnteql 2AB6 followornoteqvlnt 22E9 forces 22A9 forcesbar 22AA fork 22D4
geomequivalent 224E Germandbls 1E9E Germandblssmall 00DF Gmir 2141 greaterdbleqlless 2A8C greaterdblequal 2267
greaterdot 22D7 greaterlessequal 22DB greaternotdblequal 2A8A greaternotequal 2A88 greaterorapproxeql 2A86
greaterornotdbleql 2269 greaterornotequal 2269 harpoondownleft 21C3 harpoondownright 21C2 harpoonleftright 21CC
harpoonrightleft 21CB harpoonupleft 21BF harpoonupright 21BE hyphenchar 002D hyphenminus 002D integerdivide 2216 intercal 22BA
interrobang 203D interrobangdown 2E18 intersectiondbl 22D2 lessdbleqlgreater 2A8B lessdblequal 2266 lessdot 22D6
lessequalgreater 22DA lessnotdblequal 2A89 lessnotequal 2A87 lessorapproxeql 2A85 lessornotdbleql 2268
lessornotequal 2268 measuredangle 2221 multicloseleft 22C9 multicloseright 22CA multiopenleft 22CB multiopenright 22CC
nand 22BC Ng 014A ng 014B notapproxequal 2247 notarrowboth 21AE notarrowleft 219A notarrowright 219B notbar 2224
notdblarrowboth 21CE notdblarrowleft 21CD notdblarrowright 21CF notexistential 2204 notfollows 2281 notfollowsoreql 22E1
notforces 22AE notforcesextra 22AF notgreaterdblequal 2271 notgreaterequal 2271 notgreaterorslnteql 2271
notlessdblequal 2270 notlessequal 2270 notlessorslnteql 2270 notprecedesoreql 22E0 notsatisfies 22AD notsimilar 2241
notsubseteql 2288 notsubsetordbleql 2288 notsubsetoreql 228A notsuperseteql 2289 notsupersetordbleql 2289
notsupersetoreql 228B nottriangeqlleft 22EC nottriangeqlright 22ED nottriangleleft 22EA nottriangleright 22EB
notturnstile 22AC Omegainv 2127 orunderscore 22BB perpcorrespond 2A5E pertenthousand 2031 precedenotdbleqv 2AB9
precedenotslnteql 2AB5 precedeornoteqvlnt 22E8 primereverse 2035 punctdash 2014 rangedash 2013 revasymptequal 22CD
revsimilar 223D rightanglene 231D rightanglenw 231C rightanglese 231F rightanglesw 231E ringinequal 2256 satisfies 22A8
shiftleft 21B0 shiftright 21B1 squaredot 22A1 squareimage 228F squareminus 229F squaremultiply 22A0 squareoriginal 2290
squareplus 229E squiggleleftright 21AD st FB06 SS 1E9E subsetdbl 22D0 subsetdblequal 2AC5 subsetnoteql 228A
subsetornotdbleql 2ACB supersetdbl 22D1 supersetdblequal 2AC6 supersetnoteql 228B supersetornotdbleql 2ACC
triangledownsld 25BC triangleleftequal 22B4 trianglerightequal 22B5 uniondbl 22D3 uprise 22CF visualspace 2423 Yen 00A5
"""
# Delimiters grow with what they enclose.
TEX_SIZES = ('big', 'Big', 'bigg', 'Bigg')
TEX_DELIMITERS = """
angbracketleft 27E8 angbracketright 27E9 backslash 005C braceleft 007B braceright 007D bracketleft 005B bracketright 005D
ceilingleft 2308 ceilingright 2309 floorleft 230A floorright 230B parenleft 0028 parenright 0029 radical 221A slash 002F
"""


def pairs(text):
    words = text.split()
    return {name: int(value, 16) for name, value in zip(words[::2], words[1::2])}


def thai_names():
    """Thai fonts call their glyphs as Unicode calls the characters, but for two letters. Marks have several places."""
    names = {'ThaiCharacterPhoPla': 0x0E1B, 'ThaiCharacterPoPhung': 0x0E1C}
    names['ThaiCharacterMaiHan'] = 0x0E31  # In full it has an underscore, at which ligatures are taken apart.
    for value in range(0x0E01, 0x0E5C):
        words = unicodedata.name(chr(value), '').replace('CURRENCY SYMBOL', 'CHARACTER').replace('-', '_').split()
        name = ''.join(word.capitalize() for word in words)
        variants = ['', 'Left', 'Low', 'LowLeft'] if unicodedata.category(chr(value)) == 'Mn' else ['']
        if value in (0x0E0D, 0x0E10):
            variants.append('Descless')
        if name:
            names.update({name + variant: value for variant in variants})
    return names


def arabic_names():
    """Arabic fonts call their glyphs as Unicode calls the letters and their forms. Text has the letter for all forms."""
    names = {'fathah': 0x064E, 'dammah': 0x064F, 'kasrah': 0x0650, 'shaddah': 0x0651}
    for value in [0x060C, 0x061B, 0x061F, *range(0x0621, 0x0653), *range(0x0660, 0x066E), *range(0xFE80, 0xFEFD)]:
        words = unicodedata.name(chr(value), '').lower().replace('-', ' ').split()
        is_sign = unicodedata.category(chr(value)) in ('Nd', 'Po')
        name = ''.join(words if is_sign else words[1:]).removeprefix('letter').removeprefix('ligature').removesuffix('form')
        text = unicodedata.normalize('NFKC', chr(value))
        for variant in (name, name.replace('lamwithalefwith', 'lamwithalef')):
            names.setdefault(variant, ord(text) if len(text) == 1 else value)
    return {name: value for name, value in names.items() if name and name not in agl.LEGACY_AGL2UV}


def tex_names():
    names = pairs(TEX) | pairs(TEX_EXTENDED) | thai_names() | arabic_names()
    for name, value in pairs(TEX_DELIMITERS).items():
        names.update({name + size: value for size in TEX_SIZES})
    assert not names.keys() & agl.LEGACY_AGL2UV.keys()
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
    write('resource/CharSet/TeXGlyphList', ['%!', '/TeXGlyphList <<'] + fill(
        f'/{glyph} {value}' for glyph, value in sorted(tex_names().items())) + ['>> /CharSet defineresource pop'])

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
