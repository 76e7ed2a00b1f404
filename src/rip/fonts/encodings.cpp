/*
 * Turns glyph names into characters and character codes into glyph names, from PostScript resource
 * files that are split into tokens and not executed. read_encoding fills a table of 256 names, and
 * encoding_named keeps the outcome, even a failed one, with the fonts of the instance.
 * unicode_of_glyph fetches the glyph list on first use; that list is shared between instances
 * behind a lock. text_of_glyph_name splits a compound name and passes its parts through
 * unicode_of_glyph. The tables at the end work on character numbers alone and need no instance.
 */
#include "rip/fonts/encodings.h"
#include "rip/fonts/font.h"
#include "rip/fonts/program.h"
#include "rip/kernel/file.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <charconv>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>

namespace rip {

namespace {

// The tokens of such a file, without comments. Names begin with '/'.
std::vector<std::string_view> tokens_of(std::string_view text) {
    // The tokens are views into the text, so the text must outlive them.
    std::vector<std::string_view> tokens;
    constexpr std::string_view blanks = " \t\r\n\f", ends = " \t\r\n\f/[]{}<>%";
    for (size_t at = text.find_first_not_of(blanks); at != std::string_view::npos;
         at = text.find_first_not_of(blanks, at)) {
        if (text[at] == '%') {
            // A comment at the end of the text may have no line end. Clamped to the size, the next
            // search finds nothing and the loop ends.
            at = std::min(text.find_first_of("\r\n", at), text.size());
            continue;
        }
        // The search starts after the first character, so the slash stays with its name: "/A/B"
        // gives "/A" and "/B".
        const size_t end = std::min(text.find_first_of(ends, at + 1), text.size());
        tokens.push_back(text.substr(at, end - at));
        at = end;
    }
    return tokens;
}

std::string read_text(rip_context* ctx, std::string_view name) {
    std::vector<uint8_t> data;
    // A failed read is not reported here, so callers judge by the text. Without a "["
    // read_encoding returns false, and an empty text adds nothing to the glyph list.
    static_cast<void>(read_font_resource(ctx, name, data));
    return {data.begin(), data.end()};
}

int number_of(std::string_view token) {
    // from_chars leaves the value alone when the token doesn't start with a number, so -1 means
    // none. Whatever follows the digits is ignored.
    int v = -1;
    std::from_chars(token.data(), token.data() + token.size(), v);
    return v;
}

bool read_encoding(rip_context* ctx, std::string_view name, encoding& names) {
    const std::string text = read_text(ctx, "%resource%Encoding/" + std::string(name));
    // Codes that the file skips or doesn't reach keep this name, and the handling of "repeat"
    // relies on that.
    names.fill(".notdef"_n);
    size_t code = 0;
    bool inside = false;
    std::string_view before, count;
    // In "3 {/.notdef} repeat" the count is the token before the brace. The name takes one code,
    // and "repeat" moves on by 3 - 1 = 2 more without writing to them, so the repeated name has to
    // be .notdef. A count that is no number moves on by 0, and names beyond code 255 are dropped.
    for (std::string_view token : tokens_of(text)) {
        if (token == "[")
            inside = true;
        else if (token == "]")
            break;
        else if (inside && token == "{")
            count = before;
        else if (inside && token == "repeat")
            code += static_cast<size_t>(std::max(number_of(count), 1)) - 1; // the name within was one
        else if (inside && token[0] == '/' && code < names.size())
            names[code++] = ps_name_intern(ctx, token.substr(1));
        before = token;
    }
    return inside;
}

} // namespace

const encoding* encoding_named(rip_context* ctx, ps_value name) {
    auto& known = ctx->fonts->encodings;
    if (const auto found = known.find(name.literal().bits); found != known.end())
        return found->second.get();
    auto names = std::make_unique<encoding>();
    if (!name.is_name() || !read_encoding(ctx, ps_name_chars(ctx, name), *names))
        names = nullptr;
    // A null is stored too, so the file of an unknown encoding is looked for once. The cache owns
    // the table and the caller borrows it.
    return (known[name.literal().bits] = std::move(names)).get();
}

bool is_symbol_face(const face_program& face) {
    return face.name() && std::string_view(face.name()).starts_with("StandardSymbols");
}

encoding encoding_of_face(rip_context* ctx, face_program& face) {
    // If SymbolEncoding can't be read, the codes of the face itself are used below.
    if (is_symbol_face(face))
        if (const encoding* symbols = encoding_named(ctx, ps_name_intern(ctx, "SymbolEncoding")))
            return *symbols;
    encoding names;
    names.fill(".notdef"_n);
    // Glyph 0 counts as no glyph. Codes without a glyph, or whose glyph has no name, keep .notdef.
    for (uint32_t code = 0; code < names.size() && !face.is_sfnt(); ++code)
        if (const uint32_t glyph = face.glyph_of_builtin_code(code))
            if (const std::string_view chars = face.glyph_name(glyph); !chars.empty())
                names[code] = ps_name_intern(ctx, chars);
    return names;
}

static bool is_character(uint32_t code) { return code < 0xD800 || (code > 0xDFFF && code <= 0x10FFFF); }

// The characters of glyph names, as the resource files list them. The names lie in the files' texts.
struct glyph_list {
    // The keys of the map point into these strings. They must not change or move, because a short
    // string may hold its characters within itself.
    const std::array<std::string, 2> texts;
    std::unordered_map<std::string_view, uint32_t> characters;

    explicit glyph_list(std::array<std::string, 2> files) : texts(std::move(files)) {
        for (const std::string& text : texts) {
            std::string_view before;
            for (std::string_view token : tokens_of(text)) {
                // "/A 65" gives A the character 65. emplace keeps an earlier entry, so the first
                // text wins where both list a name.
                if (before.size() > 1 && before[0] == '/' && token[0] >= '0' && token[0] <= '9')
                    characters.emplace(before.substr(1), number_of(token));
                before = token;
            }
        }
    }
};

// Nearly every job needs the list, and making it would take a good part of a short one's time. So the last one is kept
// for the other instances, unless their hosts have laid other files over these.
static std::shared_ptr<const glyph_list> read_glyph_list(rip_context* ctx) {
    std::array<std::string, 2> texts{read_text(ctx, "%resource%CharSet/AdobeGlyphList"),
                                     read_text(ctx, "%resource%CharSet/TeXGlyphList")};
    static std::mutex lock;
    static std::shared_ptr<const glyph_list> last;
    // The lock is held while a new list is made, so two instances don't make it at once. An
    // instance that still uses the older list keeps it alive by its own pointer.
    const std::lock_guard guard(lock);
    if (!last || last->texts != texts)
        last = std::make_shared<const glyph_list>(std::move(texts));
    return last;
}

uint32_t unicode_of_glyph(rip_context* ctx, ps_value name) {
    if (!ctx->fonts->characters)
        ctx->fonts->characters = read_glyph_list(ctx);
    const auto& list = ctx->fonts->characters->characters;
    std::string_view chars = ps_name_chars(ctx, name);
    if (const auto found = list.find(chars); found != list.end())
        return found->second;
    if (const size_t dot = chars.find('.'); dot != std::string_view::npos && dot > 0) { // a variant
        // "a.sc" is looked up as "a", while ".notdef" stays whole because its dot comes first. The
        // digits below are taken from the shortened name too, so "uni0041.alt" gives 0x41.
        chars = chars.substr(0, dot);
        if (const auto found = list.find(chars); found != list.end())
            return found->second;
    }
    // Ordinary words can start like this, so each digit taken must be hexadecimal: "unicorn" gives
    // "corn", where reading stops after the c, and the result is 0.
    std::string_view digits;
    if (chars.starts_with("uni") && chars.size() >= 7)
        digits = chars.substr(3, 4);
    else if (chars.starts_with("u") && chars.size() >= 5)
        digits = chars.substr(1, 6);
    else
        return 0;
    uint32_t code = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), code, 16);
    // Some names have half a surrogate pair, which no text can hold.
    return error == std::errc() && end == digits.data() + digits.size() && is_character(code) ? code : 0;
}

void append_character(std::u16string& text, uint32_t c) {
    if (c > 0xFFFF) {
        // For 0x1F600 the upper half is 0xD800 + (0xF600 >> 10) = 0xD83D and the lower is 0xDC00 +
        // 0x200 = 0xDE00. Taking off 0x10000 wouldn't change the low ten bits.
        text += static_cast<char16_t>(0xD800 + ((c - 0x10000) >> 10));
        text += static_cast<char16_t>(0xDC00 + (c & 0x3FF));
    } else if (c != 0) {
        text += static_cast<char16_t>(c);
    }
}

std::u16string text_of_glyph_name(rip_context* ctx, std::string_view name) {
    std::u16string text;
    const auto add = [&](const std::string& part) {
        if (const ps_value known = ps_name_intern(ctx, part); known.is_name())
            append_character(text, unicode_of_glyph(ctx, known));
    };
    // "f_f_i.alt" loses its suffix and then gives the parts f, f and i. ".notdef" is cut to
    // nothing and gives no text.
    for (name = name.substr(0, name.find('.')); !name.empty();) {
        const std::string part(name.substr(0, name.find('_')));
        name.remove_prefix(std::min(part.size() + 1, name.size()));
        // "uni00410042" has 11 characters, and 11 % 4 is 3, so it is split into uni0041 and
        // uni0042. A single group of four digits is left to unicode_of_glyph.
        if (part.starts_with("uni") && part.size() > 7 && part.size() % 4 == 3 &&
            part.find_first_not_of("0123456789ABCDEF", 3) == part.npos)
            for (size_t at = 3; at < part.size(); at += 4)
                add("uni" + part.substr(at, 4));
        else
            add(part);
    }
    return text;
}

uint32_t plain_form(uint32_t character) {
    // The low byte is the plain character: 0xF761 gives 0x61, the small a, and 0xF730 gives 0x30,
    // the figure 0.
    constexpr uint32_t first = 0xF721, last = 0xF7FF, first_latin = 0xF700;
    if (character >= first && character <= last)
        return character - first_latin;
    switch (character) {
    case 0xF6F9:
        return 0x142; // the l with a stroke
    case 0xF6FA:
        return 0x153; // the ligature oe
    case 0xF6FD:
        return 0x161; // the s with a caron
    case 0xF6FF:
        return 0x17E; // the z with a caron
    default:
        return 0;
    }
}

uint32_t letter_without_accents(uint32_t character) {
    // A letter's place in its string is its character less the first one: 0x10D - 0x100 = 13 finds
    // the c. Adding or removing a blank would shift the letters after it.
    constexpr uint32_t first_extended = 0x100, first_additional = 0x1E00;
    // A blank stands for a character that is no such letter.
    constexpr std::string_view extended =
        "AaAaAaCcCcCcCcDd  EeEeEeEeEeGgGgGgGgHh  IiIiIiIiI   JjKk LlLlLl    NnNnNn   OoOoOo  RrRrRrSsSsSs"
        "SsTtTt  UuUuUuUuUuUuWwYyYZzZzZz                                 Oo             Uu               "
        "             AaIiOoUuUuUuUuUu AaAa    GgKkOoOo  j   Gg  NnAa    AaAaEeEeIiIiOoOoRrRrUuUuSsTt  Hh"
        "      AaEeOoOoOoOoYy";
    constexpr std::string_view additional =
        "AaBbBbBbCcDdDdDdDdDdEeEeEeEeEeFfGgHhHhHhHhHhIiIiKkKkKkLlLlLlLlMmMmMmNnNnNnNnOoOoOoOoPpPpRrRrRrRr"
        "SsSsSsSsSsTtTtTtTtUuUuUuUuUuVvVvWwWwWwWwWwXxXxYyZzZzZzhtwy      AaAaAaAaAaAaAaAaAaAaAaAaEeEeEeEe"
        "EeEeEeEeIiIiOoOoOoOoOoOoOoOoOoOoOoOoUuUuUuUuUuUuUuYyYyYyYy";
    for (const auto& [first, letters] : {std::pair{first_extended, extended}, {first_additional, additional}})
        if (character >= first && character - first < letters.size() && letters[character - first] != ' ')
            return static_cast<uint32_t>(letters[character - first]);
    return 0;
}

uint32_t vertical_form(uint32_t character) {
    // The rows must stay sorted by their first number, as the binary search needs it.
    static constexpr uint16_t forms[][2] = {
        {0x2013, 0xFE32}, {0x2014, 0xFE31}, {0x2025, 0xFE30}, {0x2026, 0xFE19}, {0x3001, 0xFE11}, {0x3002, 0xFE12},
        {0x3008, 0xFE3F}, {0x3009, 0xFE40}, {0x300A, 0xFE3D}, {0x300B, 0xFE3E}, {0x300C, 0xFE41}, {0x300D, 0xFE42},
        {0x300E, 0xFE43}, {0x300F, 0xFE44}, {0x3010, 0xFE3B}, {0x3011, 0xFE3C}, {0x3014, 0xFE39}, {0x3015, 0xFE3A},
        {0x3016, 0xFE17}, {0x3017, 0xFE18}, {0x30FC, 0xFE31}, {0xFF01, 0xFE15}, {0xFF08, 0xFE35}, {0xFF09, 0xFE36},
        {0xFF0C, 0xFE10}, {0xFF1A, 0xFE13}, {0xFF1B, 0xFE14}, {0xFF1F, 0xFE16}, {0xFF3B, 0xFE47}, {0xFF3D, 0xFE48},
        {0xFF3F, 0xFE33}, {0xFF5B, 0xFE37}, {0xFF5D, 0xFE38},
    };
    const auto* found = std::lower_bound(std::begin(forms), std::end(forms), character,
                                         [](const auto& row, uint32_t wanted) { return row[0] < wanted; });
    // The search stops at the first row that isn't smaller, which may be another mark: 0x2015
    // stops at 0x2025 and so gives 0.
    return found != std::end(forms) && (*found)[0] == character ? (*found)[1] : 0;
}

} // namespace rip
