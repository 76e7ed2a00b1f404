/*
 * Opens a Type 1 font, plain or in PFB segments, and keeps its glyphs, subroutines, encoding and
 * hint values for the converter. `open` leads the way: it joins the segments, splits the text at
 * eexec, gives the front to `read_head` and the decrypted rest to `read_private`, and then makes
 * .notdef glyph 0. Both take tokens from a `reader`, which the helpers move on as they read
 * values. `glyphs` holds the charstrings and `numbers` maps names to places in it, so the two must
 * change together. `convert` passes the font itself to the converter, which asks it for
 * subroutines and the parts of accented letters.
 */
#include "rip/fonts/cff/type1file.h"

#include "rip/kernel/littleendian.h"
#include "rip/kernel/names.h"
#include "rip/kernel/numbers.h"

#include <charconv>
#include <cstring>

namespace rip {

namespace {

bool is_blank(char c) { return c == ' ' || (c >= 9 && c <= 13) || !c; }
// strchr also finds the terminating zero of the list, so a zero byte has to be ruled out
// separately; it counts as a blank.
bool is_special(char c) { return std::strchr("/[]{}()<>%", c) && c; }

// PostScript as font programs have it: names, numbers, and binary strings after their length.
class reader {
public:
    // Only a view is kept, so the text must outlive the reader and the tokens taken from it.
    explicit reader(std::string_view t) : text(t) {}

    // The next token; empty at the end. Names keep their slash.
    std::string_view next() {
        // A comment is skipped up to its line end, which is itself a blank and goes in the next
        // round.
        while (at < text.size() && (is_blank(text[at]) || text[at] == '%'))
            if (text[at++] == '%')
                while (at < text.size() && text[at] != '\r' && text[at] != '\n')
                    ++at;
        if (at == text.size())
            return {};
        // At least one character is taken, so loops over tokens always advance. A special
        // character other than a slash or an opening parenthesis is a token by itself: "<<" comes
        // as two.
        const size_t begin = at++;
        if (text[begin] == '(') {
            // Parentheses nest inside a string, and a backslash hides the character after it. The
            // limit of size - 1 allows for the ++at that follows, so `at` never passes the end,
            // even if the text stops at a backslash.
            for (int depth = 1; at < text.size() && depth; ++at)
                if (text[at] == '\\')
                    at = std::min(at + 1, text.size() - 1);
                else if (text[at] == '(')
                    ++depth;
                else if (text[at] == ')')
                    --depth;
        } else if (text[begin] == '/' || !is_special(text[begin])) {
            // A slash ends the token before it, so "/FontName/Abc" gives two names although no
            // blank divides them.
            while (at < text.size() && !is_blank(text[at]) && !is_special(text[at]))
                ++at;
        }
        return text.substr(begin, at - begin);
    }
    std::string_view peek() {
        const size_t here = at;
        const std::string_view token = next();
        at = here;
        return token;
    }
    // Bytes after one blank.
    font_bytes binary(size_t length) {
        // The reader must stand right behind the RD token, since exactly one byte is dropped; the
        // data may itself begin with a byte that looks blank. A length beyond the end is cut to
        // what is left, and comparing it with the rest avoids an overflow of begin + length.
        const size_t begin = std::min(at + 1, text.size());
        at = std::min(length, text.size() - begin) + begin;
        return {reinterpret_cast<const uint8_t*>(text.data()) + begin, at - begin};
    }
    // Searches the raw bytes regardless of tokens, and goes on behind the match. If nothing is
    // found, the position stays.
    bool seek(std::string_view what) {
        const size_t found = text.find(what, at);
        if (found == std::string_view::npos)
            return false;
        at = found + what.size();
        return true;
    }

private:
    std::string_view text;
    size_t at = 0;
};

bool number(std::string_view token, double& v) {
    // from_chars takes a minus sign but no plus sign.
    if (!token.empty() && token[0] == '+')
        token.remove_prefix(1);
    const auto [end, error] = std::from_chars(token.data(), token.data() + token.size(), v);
    if (error != std::errc())
        return false;
    // For "8#101", the first call stops at '#' with v = 8, and the digits behind it are then read
    // in base 8, which gives 65.
    if (end < token.data() + token.size() && *end == '#') { // radix
        int32_t whole = 0;
        std::from_chars(end + 1, token.data() + token.size(), whole, std::clamp(static_cast<int>(v), 2, 36));
        v = whole;
    }
    // The limit lets callers cast to int without overflow. It also turns away infinity and NaN,
    // which from_chars accepts as words.
    return std::abs(v) < 1e9;
}
// Fractions are cut off. The usual result of -1 lets callers reject a missing count, index or
// length with a test for negative values.
int integer(std::string_view token, int usual = -1) {
    double v;
    return number(token, v) ? static_cast<int>(v) : usual;
}

// The numbers of an array, or a single one.
std::vector<double> numbers_of(reader& from) {
    std::vector<double> all;
    std::string_view token = from.next();
    const bool list = token == "[" || token == "{";
    double v;
    if (!list)
        return number(token, v) ? std::vector{v} : all;
    // Tokens that are not numbers are passed over. The limit of 64 keeps a list without its
    // closing bracket from collecting the whole font.
    for (token = from.next(); !token.empty() && token != "]" && token != "}" && all.size() < 64; token = from.next())
        if (number(token, v))
            all.push_back(v);
    return all;
}

// The parts of a PFB file without their headers.
std::string unpacked(font_bytes data) {
    std::string all;
    // A header has the byte 128, a type and a length of four bytes, lowest first. Any other type
    // ends the loop. Moving on by the size of the part taken, not the length announced, fits a
    // last segment that is cut short.
    while (data.size() >= 6 && data[0] == 128 && (data[1] == 1 || data[1] == 2)) {
        const font_bytes part = part_of(data, 6, static_cast<size_t>(get_le32(data.data() + 2)));
        all.append(reinterpret_cast<const char*>(part.data()), part.size());
        data = part_of(data, 6 + part.size());
    }
    return all;
}

byte_buffer private_part(std::string_view text) {
    while (!text.empty() && is_blank(text[0]))
        text.remove_prefix(1);
    // Encrypted text may be binary or hexadecimal. It is taken as hexadecimal only if its first
    // four characters are all hex digits.
    bool is_hex = text.size() >= 4;
    for (size_t i = 0; i < 4 && is_hex; ++i)
        is_hex = hex_digit(text[i]) >= 0;
    byte_buffer bytes;
    if (!is_hex) {
        bytes.assign(text.begin(), text.end());
    } else {
        // `high` holds the first digit of a pair, or -1 between pairs. "4A" gives 4 << 4 | 10 =
        // 74. Line breaks between digits are skipped, and an odd digit at the end is dropped.
        int high = -1;
        for (char c : text) {
            const int v = hex_digit(c);
            if (v < 0)
                continue;
            if (high >= 0)
                bytes.push_back(static_cast<uint8_t>(high << 4 | v));
            high = high < 0 ? v : -1;
        }
    }
    return t1_decrypt(bytes, 4, 55665);
}

// Takes the first number of an array too, as StdHW and StdVW are written in brackets. The limit of
// 32000 keeps the product with 65536 within 32 bits: 2097152000 is below 2147483647.
double one_number(reader& from, double usual = 0) {
    const std::vector<double> v = numbers_of(from);
    return v.empty() ? usual : std::clamp(v[0], -32000.0, 32000.0);
}

// Reads the value behind a key of the Private dictionary, if it is one that hints depend on.
void read_hint_value(std::string_view key, reader& r, cff_private& priv) {
    // Clears the list first, so a key that comes twice replaces its values instead of adding to
    // them. With a unit of 65536 the values become 16.16 fixed point: 50.5 is stored as 3309568.
    const auto whole = [&](auto& list, double unit = 1) {
        list = {};
        for (double v : numbers_of(r))
            list.push(static_cast<int32_t>(std::clamp(v, -32000.0, 32000.0) * unit));
    };
    if (key == "/BlueValues") {
        whole(priv.blue_values);
    } else if (key == "/OtherBlues") {
        whole(priv.other_blues);
    } else if (key == "/FamilyBlues") {
        whole(priv.family_blues);
    } else if (key == "/FamilyOtherBlues") {
        whole(priv.family_other_blues);
    } else if (key == "/BlueScale") {
        priv.blue_scale = static_cast<float>(one_number(r, 0.039625));
    } else if (key == "/BlueShift") {
        priv.blue_shift = static_cast<int32_t>(one_number(r, 7));
    } else if (key == "/BlueFuzz") {
        priv.blue_fuzz = static_cast<int32_t>(one_number(r, 1));
    } else if (key == "/StdHW") {
        priv.std_hw = static_cast<int32_t>(one_number(r) * 65536);
    } else if (key == "/StdVW") {
        priv.std_vw = static_cast<int32_t>(one_number(r) * 65536);
    } else if (key == "/StemSnapH") {
        whole(priv.stem_snap_h, 65536);
    } else if (key == "/StemSnapV") {
        whole(priv.stem_snap_v, 65536);
    } else if (key == "/ForceBold") {
        priv.force_bold = r.next() == "true";
    } else if (key == "/LanguageGroup") {
        priv.language_group = static_cast<uint8_t>(std::clamp(one_number(r), 0.0, 254.0));
    } else if (key == "/ExpansionFactor") {
        priv.expansion_factor = static_cast<float>(one_number(r, 0.06));
    }
}

// Returns the numbers of the procedures in the array that follows, as far as they have a meaning of their own.
std::set<int> own_procedures_of(reader& r) {
    std::set<int> numbers;
    if (r.peek() != "[")
        return numbers;
    r.next();
    int number = 0, depth = 0, tokens = 0;
    for (std::string_view token = r.next(); !token.empty() && (depth || token != "]"); token = r.next()) {
        // `number` counts the procedures at the outer level, and `tokens` what stands inside the
        // current one. Inner braces fall through to the last branch and count as content. If the
        // fifth procedure is "{1 add}", number 4 has two tokens and is kept; an empty "{}" there
        // has none and is left out.
        if (token == "{" && depth++ == 0) {
            tokens = 0;
        } else if (token == "}" && --depth == 0) {
            if (tokens && !t1_knows_procedure(number))
                numbers.insert(number);
            ++number;
        } else {
            ++tokens;
        }
    }
    return numbers;
}

} // namespace

void t1_file::read_head(std::string_view text) {
    reader r(text);
    for (std::string_view token = r.next(); !token.empty(); token = r.next()) {
        if (token == "/FontName" && r.peek().starts_with('/')) {
            font_name = r.next().substr(1);
        } else if (token == "/FontMatrix") {
            const std::vector<double> m = numbers_of(r);
            const auto v = [&](size_t i) { return static_cast<float>(m[i]); };
            // A matrix that is incomplete or has no vertical scale is ignored, and the one set
            // before stays.
            if (m.size() == 6 && m[3] != 0)
                font_matrix = {v(0), v(1), v(2), v(3), v(4), v(5)};
        } else if (token == "/FontBBox") {
            const std::vector<double> b = numbers_of(r);
            for (size_t i = 0; i < b.size() && i < 4; ++i)
                box[i] = static_cast<float>(b[i]);
        } else if (token == "/WeightVector") {
            for (double v : numbers_of(r))
                own_weights.push_back(static_cast<float>(v));
            // The span is set only after the vector has grown, because push_back may move the
            // storage.
            weights = own_weights;
        } else if (token == "/Encoding") {
            const std::string_view kind = r.next();
            // `own_encoding` stays false here, and `glyph_of_code` then goes by the standard
            // table.
            if (kind == "StandardEncoding")
                continue;
            own_encoding = true;
            if (kind == "[") {
                // In a literal array the names follow each other in the order of their codes,
                // starting from 0.
                for (size_t code = 0; code < 256 && r.peek().starts_with('/'); ++code)
                    encoding[code] = r.next().substr(1);
                continue;
            }
            // Otherwise the entries read "dup 65 /A put". The loop that fills the array with
            // .notdef has no dup before a code, so it is passed over until "def" or "readonly"
            // ends the encoding.
            for (token = r.next(); !token.empty() && token != "def" && token != "readonly"; token = r.next()) {
                if (token != "dup")
                    continue;
                const int code = integer(r.next());
                if (r.peek().starts_with('/') && code >= 0 && code < 256)
                    encoding[static_cast<size_t>(code)] = r.next().substr(1);
            }
        }
    }
}

void t1_file::read_private(std::string_view text) {
    reader r(text);
    // Expects the reader right behind /CharStrings. Each entry is a name, a length, a token such
    // as RD, and that many bytes. The bytes must be taken by `binary`, since as tokens they could
    // look like "end" or open a string.
    const auto read_glyphs = [&](reader& from) {
        const int announced = integer(from.peek());
        std::string_view token = from.next();
        for (; !token.empty() && token != "end"; token = from.next()) {
            if (token[0] != '/')
                continue;
            const int length = integer(from.next());
            from.next(); // RD
            if (length < 0)
                continue;
            // `skip` has to be known by now: a lenIV that comes after the glyphs has no effect on
            // them.
            named_charstring g{std::string(token.substr(1)),
                               t1_decrypt(from.binary(static_cast<size_t>(length)), skip)};
            // The first of two glyphs with the same name is kept. The number given out is the
            // index that push_back is about to fill, so neither step may happen without the other.
            if (glyphs.size() < 0xffff && numbers.try_emplace(g.name, static_cast<uint32_t>(glyphs.size())).second)
                glyphs.push_back(std::move(g));
        }
        // An empty token means that the text ran out before "end".
        cut_off = token.empty();
        // One wrong byte makes nonsense of all encrypted text behind it. Another font is of more use than a few
        // letters.
        if (cut_off && announced > 0 && glyphs.size() < static_cast<size_t>(announced) / 2) {
            glyphs.clear();
            numbers.clear();
        }
    };
    for (std::string_view token = r.next(); !token.empty(); token = r.next()) {
        if (token[0] != '/')
            continue;
        if (token == "/lenIV") {
            skip = static_cast<int>(one_number(r, 4));
        } else if (token == "/Subrs" && integer(r.peek()) >= 0) {
            r.next();
            for (token = r.peek();
                 !token.empty() && token[0] != '/' && token != "ND" && token != "|-" && token != "def";
                 token = r.peek()) {
                r.next();
                if (token != "dup")
                    continue;
                const int index = integer(r.next()), length = integer(r.next());
                r.next(); // RD
                // The entry is damaged and its length unknown, so the outer loop looks for the
                // next key from here.
                if (index < 0 || length < 0)
                    break;
                // The first subroutine with an index stays. The bytes of a repeated one are still
                // consumed, which keeps the reader in step.
                subroutines.try_emplace(index, t1_decrypt(r.binary(static_cast<size_t>(length)), skip));
                if (r.peek() == "NP" || r.peek() == "|" || r.peek() == "put" || r.peek() == "noaccess")
                    r.next();
                // This takes the second word of "noaccess put".
                if (r.peek() == "put")
                    r.next();
            }
        } else if (token == "/OtherSubrs") {
            own_procedures = own_procedures_of(r);
        } else if (token == "/CharStrings" && integer(r.peek()) >= 0) {
            read_glyphs(r);
            // Nothing behind the glyphs is read. If none were found, the search goes on with the
            // next key.
            if (!glyphs.empty())
                return;
        } else {
            read_hint_value(token, r, priv);
        }
    }
    // Damage before the glyphs may have led astray.
    for (reader again(text); glyphs.empty() && again.seek("/CharStrings");)
        read_glyphs(again);
}

std::unique_ptr<t1_file> t1_file::open(font_bytes data) {
    std::string packed;
    if (byte_at(data, 0) == 128)
        packed = unpacked(data);
    // `text` looks into either `packed` or `data`, so `packed` must live as long as the parsing
    // goes on.
    const std::string_view text =
        packed.empty() ? std::string_view(reinterpret_cast<const char*>(data.data()), data.size()) : packed;
    if (!text.starts_with("%!") && text.substr(0, 4096).find("/FontName") == std::string_view::npos)
        return nullptr;
    auto made = std::make_unique<t1_file>();
    const size_t border = text.find("eexec");
    made->read_head(text.substr(0, border));
    // Without eexec nothing is encrypted as a whole, and the same text serves for both passes.
    if (border == std::string_view::npos) {
        made->read_private(text);
    } else {
        // The 5 is the length of "eexec". `plain` lasts only for this block, which is enough
        // because names are copied and charstrings decrypted into buffers of their own.
        const byte_buffer plain = private_part(text.substr(border + 5));
        made->read_private({reinterpret_cast<const char*>(plain.data()), plain.size()});
    }
    t1_file& f = *made;
    if (f.glyphs.empty())
        return nullptr;
    // .notdef is glyph 0.
    if (const auto place = f.numbers.find(".notdef"); place == f.numbers.end()) {
        // The new glyph goes in front and moves all others up by one, so their numbers must
        // follow. Its own entry is added after the loop, which would otherwise raise it to 1.
        f.glyphs.insert(f.glyphs.begin(), {".notdef", {139, 139, 13, 14}});
        for (auto& [name, number] : f.numbers)
            ++number;
        f.numbers[".notdef"] = 0;
    } else if (const uint32_t at = place->second) {
        // If .notdef was glyph 5, the former glyph 0 now stands at 5, and its name is looked up
        // there, after the swap. All other numbers stay as they are.
        std::swap(f.glyphs[0], f.glyphs[at]);
        f.numbers[f.glyphs[at].name] = at;
        place->second = 0;
    }
    // The converter writes widths relative to this value, so whoever draws its results must be
    // given the same one.
    f.priv.nominal_width = t1_converter::nominal_width;
    f.given_group = f.priv.language_group;
    f.take_other_groups(false);
    return made;
}

// An unknown name gives 0, which is .notdef since `open` has put it there. Callers cannot tell the
// two cases apart.
uint32_t t1_file::glyph_named(std::string_view name) const {
    const auto found = numbers.find(std::string(name));
    return found == numbers.end() ? 0 : found->second;
}

uint32_t t1_file::glyph_of_code(uint32_t code) const {
    if (code > 255)
        return 0;
    if (own_encoding)
        return glyph_named(encoding[code]);
    // The standard table leads from the code to a string number and from there to a name. Zero
    // means that the code has no glyph.
    const uint32_t sid = cff_standard_code(code);
    return sid ? glyph_named(system_names[sid]) : 0;
}

byte_buffer t1_file::subroutine(int number) {
    const auto found = subroutines.find(number);
    return found == subroutines.end() ? byte_buffer() : found->second;
}

// Goes by the standard table even if the font has its own encoding. A name that the font lacks
// yields the charstring of glyph 0, while a code without a name yields an empty buffer.
byte_buffer t1_file::standard_glyph(int code) {
    const uint32_t sid = cff_standard_code(static_cast<uint32_t>(code));
    return sid ? glyphs[glyph_named(system_names[sid])].charstring : byte_buffer();
}

// A number out of range returns false before the converter runs, so its result is still that of an
// earlier glyph.
bool t1_file::convert(uint32_t glyph, t1_converter& converter) {
    return glyph < glyphs.size() && converter.convert(*this, glyphs[glyph].charstring);
}

// Finds out by trial: glyphs are converted, and their outlines dropped, until `has_called_own` is
// set. A damaged glyph does not stop the search. A font without procedures of its own costs
// nothing, but one that never calls them has all its glyphs converted.
bool t1_file::calls_own_procedures() {
    t1_converter converter;
    for (uint32_t glyph = 0; glyph < glyph_count() && !own_procedures.empty() && !has_called_own; ++glyph)
        static_cast<void>(convert(glyph, converter));
    return has_called_own;
}

} // namespace rip
