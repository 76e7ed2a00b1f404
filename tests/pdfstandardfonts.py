"""What pdfstandard asks of the fonts of a PDF file, and of the characters that are shown in them."""
import ctypes
import io
import os
import re
from collections import defaultdict

import freetype

GLYPH_LIST = os.path.dirname(__file__) + "/../src/rip/lib/resource/CharSet/AdobeGlyphList"
CODECS = {"/WinAnsiEncoding": "cp1252", "/MacRomanEncoding": "mac_roman"}
SYMBOLIC, NONSYMBOLIC = 4, 32  # flags of a font descriptor


def characters_by_name():
    with open(GLYPH_LIST, encoding="ascii") as file:
        return defaultdict(lambda: None, {name: chr(int(code)) for name, code in re.findall(r"/(\S+?) (\d+)\b", file.read())})


CHARACTERS = characters_by_name()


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
        if self.is_true_type and self.file.get(self.descriptor, "/Flags", 0) & SYMBOLIC:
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

    # ----- the rules

    def check(self, part, needs_characters, require):
        if needs_characters:
            self.check_characters(require)
        if self.dictionary.get("/Subtype") == "/Type3":
            self.check_procedures(require)
            return
        data = [self.file.get(self.descriptor, key) for key in ("/FontFile", "/FontFile2", "/FontFile3")]
        program = next(filter(None, data), None)
        if not program:
            require(False, "a font is not embedded")
            return
        self.is_true_type = bool(data[1])
        try:
            self.face = freetype.Face(io.BytesIO(self.file.data(program)))
        except freetype.FT_Exception:
            require(False, "a font program is damaged")
            return
        require(part > 1 or self.file.get(program, "/Subtype") != "/OpenType", "an OpenType font")
        if self.is_composite:
            self.check_composite(part, require)
        else:
            self.check_simple(part, require)
        if not self.is_composite or str(self.encoding).startswith("/Identity"):
            self.check_glyphs(require)

    def check_procedures(self, require):
        procedures = self.file.get(self.dictionary, "/CharProcs", {})
        for code in self.visible_codes:
            content = self.file.data(self.file.get(procedures, "/" + self.names.get(code, "")))
            told = re.match(rb"\s*([-+.\d]+)[-+.\d\s]*d[01]\b", content)
            require(not told or abs(self.width(code) - float(told[1])) < 1, "widths differ from those of the font program")

    def check_simple(self, part, require):
        get = lambda key: self.file.get(self.dictionary, key)
        widths = self.file.listed(get("/Widths"))
        require(widths and len(widths) == get("/LastChar") - get("/FirstChar") + 1, "a font has a wrong number of widths")
        if not self.is_true_type:
            self.check_subset(part, "/CharSet", self.names.values(), require)
            return
        # FreeType adds a map for Unicode, which has no format.
        encodings = [(one.platform_id, one.encoding_id) for one in self.face.charmaps if one.cmap_format >= 0]
        if self.file.get(self.descriptor, "/Flags", 0) & SYMBOLIC:
            require("/Encoding" not in self.dictionary, "a symbolic TrueType font has an encoding")
            require(len(encodings) == 1 or (part > 1 and (3, 0) in encodings), "a symbolic TrueType font has several maps")
        else:
            require(self.encoding in CODECS, "a TrueType font has no usual encoding")
            is_named = (3, 1) in encodings and all(CHARACTERS[name] for name in self.names.values())
            require(not self.names or (part > 1 and is_named), "a TrueType font has an encoding of its own")

    def check_composite(self, part, require):
        require(not self.is_true_type or "/CIDToGIDMap" in self.details, "a CIDFont doesn't map its characters")
        self.glyphs_by_cid = self.map_cids()
        self.check_subset(part, "/CIDSet", self.codes, require)

    def check_subset(self, part, key, used, require):
        is_subset = re.match(r"/[A-Z]{6}\+", self.dictionary.get("/BaseFont", ""))
        listed = self.file.get(self.descriptor, key)
        require(listed or part > 1 or not is_subset, "a subset doesn't tell what it has")
        if listed and key == "/CharSet":
            require(set(used) <= {*listed[2:].split("/"), ".notdef"}, "a subset tells too little of what it has")
        elif listed:
            bits = self.file.data(listed)
            has = lambda cid: cid // 8 < len(bits) and bits[cid // 8] << cid % 8 & 128
            require(all(map(has, used)), "a subset tells too little of what it has")

    def check_glyphs(self, require):
        for code in self.codes:
            glyph = self.glyph(code)
            require(glyph or self.names.get(code) == "space", "a character draws the .notdef glyph")
            if glyph and code in self.visible_codes:
                require(abs(self.width(code) - self.program_width(glyph)) < 1, "widths differ from those of the font program")

    def check_characters(self, require):
        texts = self.unicode_map()
        collection = self.file.get(self.details, "/CIDSystemInfo", {})
        is_known = self.is_composite and self.file.get(collection, "/Ordering", "")[2:] in ("Japan1", "GB1", "CNS1", "Korea1")
        for code in self.codes:
            text = texts.get(code) or (self.character(code) or "").encode("utf-16-be")
            require(text or is_known, "a character has no Unicode value")
            require(not {text[i:i + 2] for i in range(0, len(text), 2)} & {b"\0\0", b"\xfe\xff", b"\xff\xfe"},
                    "a character has a forbidden Unicode value")
