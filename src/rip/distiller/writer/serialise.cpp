/*
 * Turns values into PDF syntax and appends it to a string. dist_write_value hands each value to
 * value_writer, which writes the simple ones through the formatters for numbers, names and strings
 * and calls itself for the items of arrays. Dictionaries go through dist_write_dict_entries, which
 * comes back to dist_write_value for each entry. The object passed down as within supplies the key
 * for the strings; without it they stay plain. Errors are left in the state, and the text may then
 * lack the value that caused them.
 */
#include "rip/distiller/writer/serialise.h"

#include "rip/distiller/writer/security.h"
#include "rip/distiller/writer/writer.h"
#include "rip/kernel/numbers.h"

#include <charconv>
#include <cmath>

namespace rip {
namespace {

constexpr char hex_digits[] = "0123456789ABCDEF";

void append_hex(std::string& text, uint8_t byte) {
    text += hex_digits[byte >> 4];
    text += hex_digits[byte & 15];
}

// Other files have no such limit here, so a large integer passes without an error.
void check_integer_limit(dist_state& state, double value) {
    if (value >= INT32_MIN && value <= INT32_MAX)
        return;
    if (dist_pdfx_part(state))
        state.fail(rip_status::limitcheck, "PDF/X: Integer limit exceeded");
    else if (dist_pdfa_part(state))
        state.fail(rip_status::limitcheck, "PDF/A: Integer limit exceeded");
}

void append_scaled(std::string& text, int64_t scaled, int digits) {
    char buffer[24];
    text.append(buffer, format_scaled(buffer, scaled, digits));
}

// Returns the length of the valid UTF-8 sequence at the start, or 0.
size_t utf8_length(std::string_view bytes) {
    // Past the end this gives 0, which is no continuation byte, so a sequence that is cut off
    // counts as invalid.
    const auto at = [bytes](size_t i) { return static_cast<uint8_t>(i < bytes.size() ? bytes[i] : 0); };
    const uint8_t first = at(0), second = at(1);
    if (first < 0x80)
        return 1;
    // These bounds shut out overlong forms, surrogates and everything above U+10FFFF.
    if (first < 0xC2 || first > 0xF4 || (first == 0xE0 && second < 0xA0) || (first == 0xED && second > 0x9F) ||
        (first == 0xF0 && second < 0x90) || (first == 0xF4 && second > 0x8F))
        return 0;
    // The leading ones of the first byte give the length: E2 is 11100010 in binary, so three
    // bytes.
    const auto length = static_cast<size_t>(std::countl_one(first));
    for (size_t i = 1; i < length; ++i)
        if ((at(i) & 0xC0) != 0x80)
            return 0;
    return length;
}

bool parentheses_balance(std::string_view bytes) {
    int64_t open = 0;
    for (char c : bytes) {
        open += (c == '(') - (c == ')');
        // A closing parenthesis before its opening one can't be mended by a later one, so ")("
        // doesn't balance.
        if (open < 0)
            return false;
    }
    return open == 0;
}

// Returns what follows the backslash when the byte has an escape of two characters, else 0.
char short_escape(char c, bool balanced) {
    switch (c) {
    case '(':
    case ')':
        // Balanced parentheses may stand in a PDF string without a backslash.
        return balanced ? '\0' : c;
    case '\\':
        return c;
    case '\b':
        return 'b';
    case '\t':
        return 't';
    case '\n':
        return 'n';
    case '\f':
        return 'f';
    case '\r':
        return 'r';
    default:
        return 0;
    }
}

bool is_printable(char c) { return c >= 0x20 && c <= 0x7E; }

// Numbers, keywords and references need a blank before them; everything else begins with a delimiter.
bool needs_separator(const dist_value& value) {
    return !value.as<dist_name>() && !value.as<dist_string>() && !value.as<dist_array>() && !value.as<dist_dict>();
}

struct value_writer {
    dist_state& state;
    std::string& text;
    const dist_object* within;

    void operator()(std::monostate) const { text += "null"; }
    void operator()(bool truth) const { text += truth ? "true" : "false"; }
    void operator()(int64_t integer) const {
        check_integer_limit(state, static_cast<double>(integer));
        append_scaled(text, integer, 0);
    }
    void operator()(double real) const { dist_format_number(state, text, real); }
    void operator()(const dist_name& name) const { dist_format_name(state, text, name.text); }
    void operator()(const dist_string& string) const {
        if (!within || !dist_encryption_on(state))
            return dist_pdf_string(state, text, string.bytes);
        // Encryption comes before escaping, since readers undo the escapes first.
        dist_cipher cipher(state, *within);
        // This must be a statement of its own: the first call on the cipher brings the start
        // value, which belongs in front.
        std::string encrypted = cipher.add(string.bytes);
        dist_pdf_string(state, text, encrypted + cipher.finish());
    }
    void operator()(dist_object* object) const {
        // A linearised file is written when all is defined that ever will be.
        if (object->value.is_null() && dist_linearises(state))
            return (*this)(std::monostate());
        (*this)(dist_old_reference{dist_obj_number(state, *object), object->generation});
    }
    void operator()(dist_old_reference reference) const {
        append_scaled(text, reference.number, 0);
        text += ' ';
        append_scaled(text, reference.generation, 0);
        text += " R";
    }
    void operator()(const dist_array& array) const {
        text += '[';
        for (const dist_value& item : array) {
            // The numbers 1 and 2, the name A and the string b give [1 2/A(b)].
            if (&item != array.data() && needs_separator(item))
                text += ' ';
            std::visit(*this, item.variant());
        }
        text += ']';
    }
    void operator()(const dist_dict& dict) const {
        const bool long_one = dict.size() > 6;
        text += long_one ? "<<\n" : "<<";
        dist_write_dict_entries(state, text, dict, long_one, within);
        text += long_one ? ">>\n" : ">>";
    }
};

} // namespace

void dist_format_number(dist_state& state, std::string& text, double value, int digits) {
    static constexpr double powers[] = {1, 1e1, 1e2, 1e3, 1e4, 1e5, 1e6, 1e7, 1e8, 1e9, 1e10};
    const double size = std::fabs(value);
    // Written this way round, the test also catches NaN, which the next one then refuses together
    // with infinity.
    if (!(size < 1e9)) {
        if (!(size < 1e39))
            return state.fail(rip_status::rangecheck);
        if (dist_pdfa_part(state) == 1) // It allows no real number that large, but integers.
            check_integer_limit(state, value);
        char buffer[48];
        text.append(buffer, std::to_chars(buffer, std::end(buffer), value, std::chars_format::fixed, 0).ptr);
        if (size > INT32_MAX) // Readers would take it for an integer, which can't be that large.
            text += ".0";
        return;
    }
    // At most ten digits can result, which is the last index of powers.
    digits = std::min(digits, 8) + (size < 0.1F ? 2 : 0);
    if (size > 32767 && dist_pdfa_part(state) == 1) // It allows no real number that large.
        digits = 0;
    // The engine's numbers have seven significant digits; what follows them is noise. But where that would be tenths of
    // a point, a picture whose corner lies so far away would move.
    const double noise = size < 1e5 ? 1e7 : 1e8;
    // With five digits asked for, 612.345678 would give about 6.1e7, which is over 1e7. So one
    // digit is dropped, and 612.3457 is written.
    while (digits > 0 && size * powers[digits] >= noise)
        --digits;
    auto scaled = static_cast<int64_t>(size * powers[digits] + 0.5);
    if (digits > 3 && size >= 11) {
        // One unit in the last place is what single precision has lost of a whole number.
        const auto one = static_cast<int64_t>(powers[digits]);
        const int64_t fraction = scaled % one;
        // With four digits, 611.9999 and 612.0001 both become 612.
        scaled += (fraction == one - 1) - (fraction == 1);
    }
    // The sign is put on after rounding, so a tiny negative number becomes 0 without a minus.
    append_scaled(text, value < 0 ? -scaled : scaled, digits);
}

std::string dist_valid_utf8(std::string_view bytes) {
    std::string result;
    while (!bytes.empty()) {
        const size_t length = utf8_length(bytes);
        result += length ? bytes.substr(0, length) : " ";
        // An invalid byte becomes one blank, and the search goes on at the next byte.
        bytes.remove_prefix(std::max<size_t>(length, 1));
    }
    return result;
}

void dist_format_name(dist_state& state, std::string& text, std::string_view name) {
    std::string mended;
    if (state.ctx->dom) {
        if (name.size() > 127 && dist_pdfa_part(state))
            state.fail(rip_status::limitcheck, "PDF/A: A PDF name object would be too long");
        if (dist_pdfx_part(state) == 4) {
            mended = dist_valid_utf8(name);
            // The name now points into mended, which has to live until the loop below is done.
            name = mended;
        }
    }
    // The blank after an empty name keeps what follows from being read as part of it.
    text += name.empty() ? "/ " : "/";
    for (char c : name) {
        if (c > 0x20 && c < 0x7F && std::string_view("#%()/<>[]{}").find(c) == std::string_view::npos) {
            text += c;
        } else if (c != 0) { // No name may hold a zero, escaped or not.
            // The name "A B" is written as /A#20B.
            text += '#';
            append_hex(text, static_cast<uint8_t>(c));
        }
    }
}

void dist_write_hex_string(std::string& text, std::string_view bytes) {
    text += '<';
    for (char c : bytes)
        append_hex(text, static_cast<uint8_t>(c));
    text += '>';
}

void dist_pdf_string(dist_state& state, std::string& text, std::string_view bytes) {
    const int part = dist_pdfa_part(state);
    if (part && bytes.size() > (part == 1 ? 65535 : 32767))
        return state.fail(rip_status::limitcheck, "PDF/A: A PDF string would be too long");
    const bool balanced = parentheses_balance(bytes);
    const size_t start = text.size();
    text += '(';
    for (char c : bytes) {
        if (const char escape = short_escape(c, balanced)) {
            // The backslash and its letter take two bytes, no more than the same byte takes in
            // hexadecimal.
            text += {'\\', escape};
        } else if (is_printable(c)) {
            text += c;
        } else {
            const auto digit = [c](int shift) {
                return static_cast<char>('0' + (static_cast<uint8_t>(c) >> shift & 7));
            };
            // All three digits are written, or a digit that follows in the text would be read as
            // part of the number. E9 becomes \351.
            text += {'\\', digit(6), digit(3), digit(0)};
        }
    }
    text += ')';
    // A hexadecimal string takes two digits a byte and its two brackets. Two bytes of E9 need ten
    // characters with escapes but six as <E9E9>, so the shorter form replaces what was written.
    if (text.size() - start > 2 * bytes.size() + 2) {
        text.resize(start);
        dist_write_hex_string(text, bytes);
    }
}

void dist_write_value(dist_state& state, std::string& text, const dist_value& value, const dist_object* within) {
    std::visit(value_writer{state, text, within}, value.variant());
}

void dist_write_dict_entries(dist_state& state, std::string& text, const dist_dict& dict, bool one_a_line,
                             const dist_object* within) {
    for (const auto& [key, value] : dict) {
        // Names lose their zeros, and then no key may come twice.
        if (key.find('\0') != key.npos) {
            std::string plain = key;
            std::erase(plain, '\0');
            if (dict.has(plain))
                continue;
        }
        dist_format_name(state, text, key);
        if (needs_separator(value))
            text += ' ';
        dist_write_value(state, text, value, within);
        // A long dictionary as the value has already ended its line.
        if (one_a_line && text.back() != '\n')
            text += '\n';
    }
}

} // namespace rip
