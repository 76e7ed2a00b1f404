"""What pdfstandard asks of the text that a PDF file shows: of its glyphs, their widths and characters, and its tags."""
import ctypes
import io
import os
import re
from collections import defaultdict

import freetype

TOKEN = re.compile(rb"\((?:\\.|[^\\()]|\((?:\\.|[^\\()])*\))*\)|<[0-9a-fA-F\s]*>|\bID\s.*?\sEI\b|/?[^\s()<>\[\]/]+", re.S)
ESCAPE = re.compile(rb"\\([0-7]{1,3}|\r\n|.)", re.S)
ESCAPED = {b"n": b"\n", b"r": b"\r", b"t": b"\t", b"b": b"\b", b"f": b"\f", b"\n": b"", b"\r": b"", b"\r\n": b""}
PAINTING = {b"f", b"F", b"f*", b"B", b"B*", b"b", b"b*", b"S", b"s", b"sh", b"Tj", b"TJ", b"'", b'"'}
INVISIBLE = 3  # the text rendering mode
GLYPH_LIST = os.path.dirname(__file__) + "/../src/rip/lib/resource/CharSet/AdobeGlyphList"
CODECS = {"/WinAnsiEncoding": "cp1252", "/MacRomanEncoding": "mac_roman"}


def characters_by_name():
    with open(GLYPH_LIST, encoding="ascii") as file:
        return {name: chr(int(code)) for name, code in re.findall(r"/(\S+?) (\d+)\b", file.read())}


def string_bytes(token):
    if token[:1] == b"<":
        digits = re.sub(rb"\s", b"", token[1:-1])
        return bytes.fromhex((digits + b"0" * (len(digits) % 2)).decode())
    unescape = lambda one: bytes([int(one[1], 8) & 255]) if one[1][:1] in b"01234567" else ESCAPED.get(one[1], one[1])
    return ESCAPE.sub(unescape, token[1:-1])


def operations(content):
    """Yields each operator of a content stream with its operands."""
    operands = []
    for token in TOKEN.findall(content):
        if token[:1].isalpha() or token in (b"'", b'"'):
            if token not in (b"true", b"false", b"null"):
                yield token, operands
                operands = []
                continue
        operands.append(token)


class Font:
    """A font dictionary together with the codes that are shown in it."""

    def __init__(self, file, dictionary):
        self.file, self.dictionary = file, dictionary
        self.is_composite = dictionary.get("/Subtype") == "/Type0"
        self.details = file.listed(dictionary["/DescendantFonts"])[0] if self.is_composite else dictionary
        self.descriptor = file.get(self.details, "/FontDescriptor", {})
        self.codes, self.visible_codes = set(), set()
        self.encoding = file.get(dictionary, "/Encoding")
        self.names = {}
        if isinstance(self.encoding, dict):
            code = 0
            for entry in file.listed(self.encoding.get("/Differences")):
                if isinstance(entry, int):
                    code = entry
                else:
                    self.names[code] = entry[1:]
                    code += 1
            self.encoding = file.get(self.encoding, "/BaseEncoding")

    def show(self, text, is_visible):
        codes = [text[i] << 8 | text[i + 1] for i in range(0, len(text) - 1, 2)] if self.is_composite else list(text)
        self.codes.update(codes)
        if is_visible:
            self.visible_codes.update(codes)

    def width(self, code):
        if not self.is_composite:
            widths, first = self.file.listed(self.dictionary.get("/Widths")), self.file.get(self.dictionary, "/FirstChar", 0)
            return widths[code - first] if 0 <= code - first < len(widths) else self.file.get(self.descriptor, "/MissingWidth", 0)
        entries = self.file.listed(self.details.get("/W"))
        while entries:
            if isinstance(entries[1], list):
                first, widths, *entries = entries
                if 0 <= code - first < len(widths):
                    return widths[code - first]
            else:
                first, last, width, *entries = entries
                if first <= code <= last:
                    return width
        return self.file.get(self.details, "/DW", 1000)

    def character(self, code):
        """Returns what the font's encoding tells, not its map to Unicode."""
        if code in self.names:
            return CHARACTERS.get(self.names[code])
        codec = CODECS.get(self.encoding)
        return bytes([code]).decode(codec, "replace") if codec else None

    # ----- the embedded program

    def load(self):
        data = [self.file.get(self.descriptor, key) for key in ("/FontFile", "/FontFile2", "/FontFile3")]
        self.is_true_type = bool(data[1])
        self.face = freetype.Face(io.BytesIO(self.file.data(next(filter(None, data)))))
        self.glyphs_by_cid = self.map_cids() if self.is_composite else {}

    def map_cids(self):
        if self.is_true_type:
            stream = self.file.get(self.details, "/CIDToGIDMap")
            data = self.file.data(stream) if isinstance(stream, dict) else None
            return {cid: data[2 * cid] << 8 | data[2 * cid + 1] for cid in range(len(data) // 2)} if data else None
        cid, glyphs = ctypes.c_uint(), {}
        for glyph in range(self.face.num_glyphs):
            if freetype.raw._lib.FT_Get_CID_From_Glyph_Index(self.face._FT_Face, glyph, ctypes.byref(cid)):
                return None
            glyphs[cid.value] = glyph
        return glyphs

    def look_up(self, code, wanted):
        for charmap in self.face.charmaps:
            if (charmap.platform_id, charmap.encoding_id) in wanted:
                self.face.set_charmap(charmap)
                if glyph := self.face.get_char_index(code):
                    return glyph
        return 0

    def glyph(self, code):
        """Returns 0 for .notdef."""
        if self.is_composite:
            return code if self.glyphs_by_cid is None else self.glyphs_by_cid.get(code, 0)
        character = self.character(code)
        if self.is_true_type and self.file.get(self.descriptor, "/Flags", 0) & 4:
            return self.look_up(code, [(1, 0), (3, 0)]) or self.look_up(0xF000 + code, [(3, 0)])
        if not self.is_true_type and code in self.names:
            return self.face.get_name_index(self.names[code].encode())
        if character is None:
            return self.look_up(code, [(7, 0), (7, 1), (7, 2)])
        return (self.look_up(ord(character), [(3, 1), (3, 10), (0, 3)]) or
                self.look_up((character.encode("mac_roman", "ignore") or b"\0")[0], [(1, 0)]) or
                (self.names.get(code) and self.face.get_name_index(self.names[code].encode())) or 0)

    def program_width(self, glyph):
        return self.face.get_advance(glyph, freetype.FT_LOAD_NO_SCALE) * 1000 / self.face.units_per_EM

    # ----- characters

    def unicode_map(self):
        """Returns the map to Unicode, with texts as UTF-16 in big-endian order."""
        texts = {}
        content = self.file.data(self.file.get(self.dictionary, "/ToUnicode"))
        for section in re.findall(rb"beginbfchar(.*?)endbfchar", content, re.S):
            codes = [bytes.fromhex(one.decode()) for one in re.findall(rb"<([0-9a-fA-F]*)>", section)]
            texts.update((int.from_bytes(code, "big"), text) for code, text in zip(codes[::2], codes[1::2]))
        for section in re.findall(rb"beginbfrange(.*?)endbfrange", content, re.S):
            for first, last, single, several in re.findall(rb"<(\w+)>\s*<(\w+)>\s*(?:<(\w+)>|\[(.*?)\])", section, re.S):
                first, last = int(first, 16), int(last, 16)
                targets = [bytes.fromhex(one.decode()) for one in re.findall(rb"<(\w+)>", several)]
                if single:
                    start = bytes.fromhex(single.decode())
                    targets = [(int.from_bytes(start, "big") + i).to_bytes(len(start), "big") for i in range(last - first + 1)]
                texts.update(zip(range(first, last + 1), targets))
        return texts


class TextRules:
    def __init__(self, checker):
        self.file, self.require = checker, checker.require
        self.fonts = {}
        self.walked = set()
        self.is_tagged = checker.letter == "A"

    def font(self, resources, name):
        value = self.file.get(resources, "/Font", {}).get(name.decode("latin-1"))
        dictionary = self.file.resolve(value)
        if not isinstance(dictionary, dict) or dictionary.get("/Subtype") == "/Type3":
            return None
        return self.fonts.setdefault(value if isinstance(value, str) else id(value), Font(self.file, dictionary))

    def walk(self, content, resources, state=(None, 0), is_marked=False):
        """Gathers the text that a content stream shows with the forms in it."""
        saved, marks = [], [is_marked]
        for operator, operands in operations(content):
            font, mode = state
            if operator == b"q":
                saved.append(state)
            elif operator == b"Q" and saved:
                state = saved.pop()
            elif operator == b"Tf":
                state = self.font(resources, operands[0]), mode
            elif operator == b"Tr":
                state = font, int(operands[0])
            elif operator in (b"Tj", b"TJ", b"'", b'"') and font:
                for token in operands:
                    if token[:1] in b"(<":
                        font.show(string_bytes(token), mode != INVISIBLE)
            elif operator in (b"BDC", b"BMC"):
                marks.append(marks[-1] or operands[0] == b"/Artifact" or self.has_identifier(operands, resources))
            elif operator == b"EMC" and len(marks) > 1:
                marks.pop()
            elif operator == b"Do":
                value = self.file.get(resources, "/XObject", {}).get(operands[0].decode("latin-1"))
                form = self.file.resolve(value)
                if form and form.get("/Subtype") == "/Form":
                    key = value, state, marks[-1]
                    if key not in self.walked:
                        self.walked.add(key)
                        self.walk(self.file.data(form), self.file.get(form, "/Resources", resources), state, marks[-1])
                else:
                    self.require(marks[-1] or not self.is_tagged, "content is neither tagged nor an artifact")
            if operator in PAINTING:
                self.require(marks[-1] or not self.is_tagged, "content is neither tagged nor an artifact")

    def has_identifier(self, operands, resources):
        if len(operands) == 2:  # The second is a name of the resources.
            return "/MCID" in self.file.get(self.file.get(resources, "/Properties"), operands[1].decode("latin-1"), {})
        return b"/MCID" in operands

    def check(self):
        for font in self.fonts.values():
            self.check_glyphs(font)
            if self.file.letter in ("U", "A"):
                self.check_characters(font)

    def check_glyphs(self, font):
        if font.is_composite and not str(font.encoding).startswith("/Identity"):
            return
        try:
            font.load()
        except (freetype.FT_Exception, StopIteration):
            self.require(False, "a font is not embedded or damaged")
            return
        for code in font.codes:
            glyph = font.glyph(code)
            self.require(glyph or font.names.get(code) == "space", "a character draws the .notdef glyph")
            if glyph and code in font.visible_codes:
                difference = abs(font.width(code) - font.program_width(glyph))
                self.require(difference < 1, "widths differ from those of the font program")

    def check_characters(self, font):
        texts = font.unicode_map()
        for code in font.codes:
            text = texts.get(code) or (font.character(code) or "").encode("utf-16-be")
            collection = self.file.get(font.details, "/CIDSystemInfo", {})
            is_known = font.is_composite and self.file.get(collection, "/Ordering", "")[2:] in ("Japan1", "GB1", "CNS1", "Korea1")
            self.require(text or is_known, "a character has no Unicode value")
            self.require(not {text[i:i + 2] for i in range(0, len(text), 2)} & {b"\0\0", b"\xfe\xff", b"\xff\xfe"},
                         "a character has a forbidden Unicode value")


CHARACTERS = defaultdict(lambda: None, characters_by_name())
