"""What pdfstandard asks of content streams: of their operators, their colours and their tags. It gathers the text, too."""
import functools
import re
from typing import NamedTuple

from pdfstandardfonts import Font

NESTED = functools.reduce(lambda inside, _: rb"(?:\\.|[^\\()]++|\(" + inside + rb"\))*+", range(9), rb"(?:\\.|[^\\()]++)*+")
TOKEN = re.compile(rb"\(" + NESTED + rb"\)|<[0-9a-fA-F\s]*>|\bID\s.*?\sEI\b|/?[^\s()<>\[\]/]+", re.S)
ESCAPE = re.compile(rb"\\([0-7]{1,3}|\r\n|.)", re.S)
ESCAPED = {b"n": b"\n", b"r": b"\r", b"t": b"\t", b"b": b"\b", b"f": b"\f", b"\n": b"", b"\r": b"", b"\r\n": b""}
FILLING, STROKING = {b"f", b"F", b"f*", b"B", b"B*", b"b", b"b*"}, {b"S", b"s", b"B", b"B*", b"b", b"b*"}
SHOWING = {b"Tj", b"TJ", b"'", b'"'}
OPERATORS = FILLING | STROKING | SHOWING | set(b"""
    w J j M d ri i gs q Q cm m l c v y h re n W W* BT ET Tc Tw Tz TL Tf Tr Ts Td TD Tm T* d0 d1 CS cs SC SCN sc scn G g RG rg
    K k sh BI ID EI Do MP DP BMC BDC EMC BX EX""".split())
WITH_RESOURCES = {b"Tf", b"Do", b"gs", b"sh"}
INTENTS = {"/RelativeColorimetric", "/AbsoluteColorimetric", "/Perceptual", "/Saturation"}
INVISIBLE = 3  # the text rendering mode
DEEPEST = 28  # levels of saved graphics states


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
        if (token[:1].isalpha() or token in (b"'", b'"')) and token not in (b"true", b"false", b"null"):
            yield token[:2] if token[:2] == b"ID" else token, operands
            operands = []
        else:
            operands.append(token)


class State(NamedTuple):
    font: Font = None
    text_mode: int = 0
    fill: str = None  # the names of the colour spaces
    stroke: str = None
    overprints_fill: bool = False
    overprints_stroke: bool = False
    overprint_mode: int = 0


class ContentRules:
    def __init__(self, checker):
        self.file, self.require = checker, checker.require
        self.fonts = {}
        self.walked = set()
        self.is_tagged = checker.letter == "A"
        self.is_later = checker.part > 1

    def font(self, resources, name):
        value = self.file.get(resources, "/Font", {}).get(name.decode("latin-1"))
        dictionary = self.file.resolve(value)
        if not isinstance(dictionary, dict):
            return None
        key = value if isinstance(value, str) else id(value)
        if key not in self.fonts:
            self.fonts[key] = Font(self.file, dictionary)
        return self.fonts[key]

    def set_state(self, state, name, resources):
        settings = self.file.get(self.file.get(resources, "/ExtGState", {}), name, {})
        get = lambda key, default: self.file.get(settings, key, default)
        self.require(get("/RI", "/Perceptual") in INTENTS, "an unknown rendering intent")
        stroke = get("/OP", state.overprints_stroke)
        return state._replace(overprint_mode=get("/OPM", state.overprint_mode), overprints_stroke=stroke,
                              overprints_fill=get("/op", stroke if "/OP" in settings else state.overprints_fill))

    def is_press_profile(self, name, resources):
        space = self.file.get(self.file.get(resources, "/ColorSpace", {}), name)
        return isinstance(space, list) and space[0] == "/ICCBased" and self.file.get(self.file.resolve(space[1]), "/N") == 4

    def walk(self, content, resources, state=State(), is_marked=False):
        """Goes through a content stream and the forms in it. Resources are null where the stream has none."""
        saved, marks = [], [is_marked]
        name_of = lambda operands: operands[-1].decode("latin-1") if operands else None
        for operator, operands in operations(content):
            self.require(operator in OPERATORS, "an unknown operator")
            self.require(resources is not None or operator not in WITH_RESOURCES, "a content stream without its resources")
            if operator == b"q":
                saved.append(state)
                self.require(len(saved) <= DEEPEST, "graphics states are saved too deeply")
            elif operator == b"Q" and saved:
                state = saved.pop()
            elif operator == b"gs":
                state = self.set_state(state, name_of(operands), resources)
            elif operator == b"ri":
                self.require(name_of(operands) in INTENTS, "an unknown rendering intent")
            elif operator in (b"cs", b"g", b"rg", b"k"):
                state = state._replace(fill=name_of(operands) if operator == b"cs" else None)
            elif operator in (b"CS", b"G", b"RG", b"K"):
                state = state._replace(stroke=name_of(operands) if operator == b"CS" else None)
            elif operator == b"Tf":
                state = state._replace(font=self.font(resources, operands[0]))
            elif operator == b"Tr":
                state = state._replace(text_mode=int(operands[0]))
            elif operator in SHOWING and state.font:
                for token in operands:
                    if token[:1] in b"(<":
                        state.font.show(string_bytes(token), state.text_mode != INVISIBLE)
            elif operator in (b"BDC", b"BMC"):
                marks.append(marks[-1] or operands[0] == b"/Artifact" or self.has_identifier(operands, resources))
            elif operator == b"EMC" and len(marks) > 1:
                marks.pop()
            elif operator == b"Do":
                self.place(name_of(operands), resources, state, marks[-1])
            if operator in FILLING | STROKING | SHOWING | {b"sh", b"BI"}:
                self.require(marks[-1] or not self.is_tagged, "content is neither tagged nor an artifact")
            if self.is_later and state.overprint_mode == 1:
                fills = operator in FILLING | SHOWING and state.overprints_fill and self.is_press_profile(state.fill, resources)
                strokes = operator in STROKING and state.overprints_stroke and self.is_press_profile(state.stroke, resources)
                self.require(not fills and not strokes, "inks with a profile are overprinted in mode 1")

    def place(self, name, resources, state, is_marked):
        value = self.file.get(resources, "/XObject", {}).get(name)
        form = self.file.resolve(value)
        if not form or form.get("/Subtype") != "/Form":
            self.require(is_marked or not self.is_tagged, "content is neither tagged nor an artifact")
        elif (value, state, is_marked) not in self.walked:
            self.walked.add((value, state, is_marked))
            own = self.file.get(form, "/Resources", None if self.is_later else resources)
            self.walk(self.file.data(form), own, state, is_marked)

    def has_identifier(self, operands, resources):
        if len(operands) == 2:  # The second is a name of the resources.
            return "/MCID" in self.file.get(self.file.get(resources, "/Properties"), operands[1].decode("latin-1"), {})
        return b"/MCID" in operands
