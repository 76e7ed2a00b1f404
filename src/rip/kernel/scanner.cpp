/*
 * Turns the bytes of a file or string into PostScript tokens or PDF values, and can stop within a
 * token when data runs out and go on later. What has been read so far stays in a scan_state:
 * scan() calls the collector that its step names, refills the file on scan_more and goes round
 * again on scan_go_on. Finished tokens go through scan_deliver, which returns them at the
 * outermost level but pushes them on the operand stack within an open bracket, whose end gathers
 * them down to its mark. The drivers above scan() are frames that run files and strings, the
 * `token` operator and the readers of PDF objects. They share the character classes, idle states
 * and zero counts in ctx->scanner, so scanner_init comes first.
 */
#include "rip/kernel/scanner.h"

#include "rip/kernel/exec.h"
#include "rip/kernel/filter.h"
#include "rip/kernel/losses.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/objects.h"
#include "rip/kernel/shortage.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>
#include <utility>

namespace rip {

// Holds for PostScript names. PDF names are measured only by more_text, when they reach the end of
// the data at hand.
static constexpr size_t longest_name = 1024;
static constexpr size_t longest_number = size_t{64} * 1024; // a procedure may repeat the same digits for ever
// A string that never ends must not take all memory.
static constexpr size_t longest_token = size_t{1} << 28, longest_in_content = size_t{1} << 26;

// ----- characters

void scanner_set_mode(rip_context* ctx, bool ignore_dos_chars, int object_format) {
    // Changes the table that the collectors look at for each byte, so it takes effect from the
    // next byte scanned, even in the middle of a file.
    char_class* classes = ctx->scanner->classes;
    // As white space, the codes 4 and 26 separate tokens and vanish. As regular characters they
    // become part of names.
    classes[4] = classes[26] = ignore_dos_chars ? char_class::space : char_class::regular;
    // As delimiters, the codes 128 to 159 end a name, and next_token hands 128 to 149 to
    // scan_binary_token. As regular characters they may begin and continue names, so no binary
    // token is recognized.
    std::fill_n(classes + 128, 32, object_format ? char_class::delimiter : char_class::regular);
}

rip_status scanner_init(rip_context* ctx) {
    ctx->scanner = mem_new<ps_scanner>(ctx);
    if (!ctx->scanner)
        return rip_status::VMerror;
    // It is made before the first save, so that the end of a job takes back just the names of that job.
    ctx->scanner->user_names = ps_dict_new(ctx, 0, attr_global);
    if (!ctx->scanner->user_names)
        return rip_status::VMerror;
    char_class* classes = ctx->scanner->classes; // all regular
    // The length is given because the first character is a zero, at which a plain literal would
    // end.
    for (char c : std::string_view("\0\t ", 3))
        classes[static_cast<uint8_t>(c)] = char_class::space;
    // White space of both kinds is tested elsewhere with `>= char_class::space`, so line_end has
    // to stay above space, and regular and delimiter below it.
    for (char c : std::string_view("\n\f\r"))
        classes[static_cast<uint8_t>(c)] = char_class::line_end;
    for (char c : std::string_view("%()/<>[]{}"))
        classes[static_cast<uint8_t>(c)] = char_class::delimiter;
    return rip_status::ok;
}

// Takes a state from the idle list before it allocates one. state_free has reset those on the
// list, so a reused state differs from a new one just in its link and perhaps some spare room in
// its text.
static scan_state* state_new(rip_context* ctx) {
    scan_state* state = ctx->scanner->idle;
    if (!state)
        return mem_new<scan_state>(ctx);
    ctx->scanner->idle = state->next_idle;
    return state;
}

// Keeps the text's memory for the next use, unless it is large.
static void state_free(rip_context* ctx, scan_state* state) {
    if (!state)
        return;
    // This is a dictionary that waits for `stream`, or an ASCII85 decoder, if the scan stopped
    // before it was handed on.
    ps_unref(ctx, state->pending);
    // The text is moved out first, since the assignment below would give up its buffer. clear()
    // empties it but keeps the capacity.
    std::string text = std::move(state->text);
    text.clear();
    *state = scan_state();
    if (text.capacity() < 4096)
        state->text = std::move(text);
    state->next_idle = ctx->scanner->idle;
    ctx->scanner->idle = state;
}

// A second call finds the pointer null and returns. States that frames still use are not on the
// idle list, and state_free needs ctx->scanner, so those frames have to be released before this.
void scanner_free(rip_context* ctx) {
    if (!ctx->scanner)
        return;
    while (scan_state* state = ctx->scanner->idle) {
        ctx->scanner->idle = state->next_idle;
        mem_delete(ctx, state);
    }
    ps_unref(ctx, ctx->scanner->user_names);
    mem_delete(ctx, std::exchange(ctx->scanner, nullptr));
}

// Asks for the rest of a token, unless it is too long already.
static ps_value more_text(rip_context* ctx, const scan_state& state) {
    // In a content stream the limit is lower, and passing it counts as lack of memory, which is
    // noted. Elsewhere it is a limitcheck. A text of just the limit's size may still go on.
    if (state.content && state.text.size() > longest_in_content) {
        mem_note_excess(ctx);
        return rip_status::VMerror;
    }
    return state.text.size() > longest_token ? rip_status::limitcheck : scan_more;
}

// ----- numbers

static ps_value number_limit(rip_context* ctx, std::string_view text) {
    // The text of the number goes on the operand stack for the error handler. Callers that don't
    // report the error have to take it off again, as option_number does. If there is no memory or
    // room for it, the error is the same without the text.
    if (ps_string* copy = ps_string_from(ctx, text, ctx->vm_mode); copy && failed(ps_push(ctx, copy)))
        ps_unref(ctx, copy);
    return rip_status::limitcheck;
}

// An error from interning goes back unchanged, so that callers can tell it from a name.
static ps_value exec_name(rip_context* ctx, std::string_view text) {
    ps_value name = ps_name_intern(ctx, text);
    return name.is_error() ? name : name.executable();
}

static bool is_digit(char c) { return c >= '0' && c <= '9'; }

// The answer is larger than every base for a character that is no digit.
static unsigned radix_digit(char c) {
    if (is_digit(c))
        return c - '0';
    // Setting bit 32 turns capitals into small letters: `F` (70) becomes `f` (102), whose digit is
    // 102 - 97 + 10 = 15.
    const int letter = c | 32;
    return letter >= 'a' && letter <= 'z' ? letter - 'a' + 10 : 99;
}

static ps_value radix_number(rip_context* ctx, std::string_view text, bool negative, unsigned base,
                             std::string_view digits) {
    // For 16#FF the value goes 15, then 15 * 16 + 15 = 255. A digit that the base doesn't have
    // makes the whole text a name, as in 8#19.
    uint64_t value = 0;
    for (char c : digits) {
        unsigned digit = radix_digit(c);
        if (digit >= base)
            return exec_name(ctx, text);
        value = value * base + digit;
    }
    if (ctx->params.psll3_integer_compatibility) {
        // Keeps the low 32 bits and reads them as a signed number, so that 16#FFFFFFFF is -1. The
        // negation is done unsigned, where it can't overflow.
        auto narrow = static_cast<uint32_t>(value);
        return ps_value::of_int(static_cast<int32_t>(negative ? 0U - narrow : narrow));
    }
    return ps_make_int(ctx, static_cast<int64_t>(negative ? uint64_t{0} - value : value));
}

// The powers up to 1e15 are exact as doubles, so a division by one of them rounds once. Both users
// check that their count of digits is within the table.
static constexpr double powers_of_ten[] = {1,   1e1, 1e2,  1e3,  1e4,  1e5,  1e6,  1e7,
                                           1e8, 1e9, 1e10, 1e11, 1e12, 1e13, 1e14, 1e15};

// Tells whether a decimal number that no double can hold is too small, and not too large.
static bool is_tiny(std::string_view number) {
    // Estimates the decimal exponent from the places of the point and of the first digit that
    // isn't zero. For 0.001e-400 these are 1 and 4, which gives -400 + 1 - 4 = -403, so it is
    // tiny. For 1e400 they are 1 and 0, which gives 401, so it is too large.
    const size_t e = std::min(number.find_first_of("eE"), number.size());
    const std::string_view digits = number.substr(0, e);
    const size_t point = std::min(digits.find('.'), digits.size());
    const size_t first = digits.find_first_of("123456789");
    if (first == std::string_view::npos)
        return true;
    // A double, because the exponent may have more digits than an integer type can hold.
    double exponent = 0;
    for (char c : number.substr(e))
        if (is_digit(c))
            exponent = exponent * 10 + (c - '0');
    if (number.substr(e).starts_with("e-") || number.substr(e).starts_with("E-"))
        exponent = -exponent;
    return exponent + static_cast<double>(point) - static_cast<double>(first) < 0;
}

// `at` should be the place of the opening parenthesis. Returns the place behind the matching one:
// for `(a\)b)c` from 0 that is 6, as the escaped parenthesis doesn't count. If none matches, the
// answer is the size of the text, also when a last backslash has carried `at` beyond it.
size_t ps_skip_string(std::string_view text, size_t at) {
    for (int depth = 0; at < text.size(); ++at) {
        if (text[at] == '\\')
            ++at;
        else if (text[at] == '(')
            ++depth;
        else if (text[at] == ')' && --depth == 0)
            return at + 1;
    }
    return text.size();
}

// Returns an integer, a real, or an executable name if the text is no number. A number too large
// for a real gives limitcheck and leaves its text on the operand stack, see number_limit. The
// quick paths come first; what they don't settle falls through to the full check of the syntax.
ps_value ps_parse_number(rip_context* ctx, std::string_view text) {
    const char* p = text.data();
    const char* end = p + text.size();
    bool negative = p != end && *p == '-';
    if (p != end && (*p == '-' || *p == '+'))
        ++p;
    const char* start = p;
    uint64_t whole = 0;
    // Eighteen digits stay below 10^18, so `whole` can't overflow. In a longer number the loop
    // stops at a digit, which neither the point nor the `#` below matches.
    while (p != end && is_digit(*p) && p - start < 18)
        whole = whole * 10 + static_cast<unsigned>(*p++ - '0');
    // The sign isn't regarded in the comparison, so -2147483648 isn't settled here but by the
    // integer path further down.
    if (p == end && p != start && whole <= INT32_MAX) // nearly all
        return ps_value::of_int(negative ? -static_cast<int64_t>(whole) : static_cast<int64_t>(whole));
    // Sixteen characters with a point among them leave at most 15 digits. Such a count is below
    // 2^53 and so exact in a double: 3.25 becomes 325 / 100.
    if (p != end && *p == '.' && end - start <= 16) { // few digits: the quotient is exact enough
        const char* fraction = p + 1;
        const char* q = fraction;
        uint64_t digits = whole;
        while (q != end && is_digit(*q))
            digits = digits * 10 + static_cast<unsigned>(*q++ - '0');
        // The length keeps a lone point from becoming 0; it ends as a name below. `5.` and `.5`
        // are numbers.
        if (q == end && end - start > 1) {
            double value = static_cast<double>(digits) / powers_of_ten[q - fraction];
            return ps_value::of_real(static_cast<float>(negative ? -value : value));
        }
    }
    if (p != end && *p == '#') {
        // The base must have digits and be 2 to 36, and something must follow the `#`. Otherwise
        // the text is a name, as with `#ff`, `16#` and `1#0`. A sign before the base counts: -8#17
        // is -15.
        if (p == start || p + 1 == end || whole < 2 || whole > 36)
            return exec_name(ctx, text);
        return radix_number(ctx, text, negative, static_cast<unsigned>(whole), {p + 1, end});
    }

    // digits [. digits] [e [sign] digits], with a digit somewhere before the exponent
    while (p != end && is_digit(*p))
        ++p;
    // Neither a point nor an exponent: only such a text may become an integer.
    bool integral = p == end;
    bool any = p != start;
    if (p != end && *p == '.') {
        const char* fraction = ++p;
        while (p != end && is_digit(*p))
            ++p;
        // One digit on either side of the point is enough, so `4.` passes and `.e5` becomes a
        // name.
        any |= p != fraction;
    }
    if (!any)
        return exec_name(ctx, text);
    if (p != end) {
        if ((*p | 32) != 'e')
            return exec_name(ctx, text);
        ++p;
        if (p != end && (*p == '+' || *p == '-'))
            ++p;
        const char* exponent = p;
        while (p != end && is_digit(*p))
            ++p;
        // An exponent without digits, or with something behind them, makes a name: `1e`, `1e+`,
        // `1e5x`.
        if (p != end || p == exponent)
            return exec_name(ctx, text);
    }
    if (integral) {
        uint64_t value = 0;
        // `limit + negative` allows one more below zero, for -2147483648 or -2^63. What lies
        // beyond isn't an error but becomes a real: 2147483648 does so under the 32-bit setting,
        // and is an integer without it.
        uint64_t limit = ctx->params.psll3_integer_compatibility ? INT32_MAX : INT64_MAX;
        auto [last, error] = std::from_chars(start, end, value);
        if (error == std::errc() && value <= limit + negative)
            return ps_make_int(ctx, static_cast<int64_t>(negative ? uint64_t{0} - value : value));
    }
    double value = 0;
    auto [last, error] = std::from_chars(start, end, value);
    // from_chars reports too large and too small alike and leaves the value unset, so is_tiny has
    // to tell which one it is.
    if (error == std::errc::result_out_of_range)
        value = is_tiny({start, end}) ? 0 : HUGE_VAL;
    auto real = static_cast<float>(negative ? -value : value);
    // A double may be finite and still too large for a float, as 1e39 is. That ends in
    // number_limit like the infinity from above.
    return std::isfinite(real) ? ps_value::of_real(real) : number_limit(ctx, text);
}

static bool option_number(rip_context* ctx, std::string_view text, double* value) {
    ps_value number = ps_parse_number(ctx, text);
    float real = 0;
    bool is_number = ps_get_float(number, &real);
    // number_limit has left the text on the operand stack, where a caller that just reads an
    // option doesn't expect it.
    if (number == rip_status::limitcheck)
        ps_pop(ctx);
    *value = real;
    return is_number;
}

// An option ends at a semicolon or at the end of the text.
static std::string_view option_text(const char* text) { return {text, strcspn(text, ";")}; }

bool ps_parse_option_number(rip_context* ctx, const char* text, double* value) {
    return option_number(ctx, option_text(text), value);
}

bool ps_parse_option_length(rip_context* ctx, const char* text, double* value) {
    // A last letter of i, m, p or u is a unit. `25.4m` gives 1 and `36u` gives 0.5, both as
    // inches; `i` or no unit leaves the number as it is, and `p` returns it negated, so that
    // `300p` is -300.
    std::string_view number = option_text(text);
    // The text may be empty, where back() isn't allowed. The unit put in its place is the one that
    // changes nothing.
    char unit = number.empty() ? 'i' : number.back();
    if (strchr("impu", unit))
        number.remove_suffix(number.empty() ? 0 : 1);
    if (!option_number(ctx, number, value))
        return false;
    if (unit == 'm')
        *value /= 25.4;
    else if (unit == 'u')
        *value /= 72;
    else if (unit == 'p')
        *value = -*value;
    return true;
}

// ----- delivering

ps_value scan_deliver(rip_context* ctx, scan_state& state, ps_value token) {
    // Collectors end here, so the step goes back to the start of a token. Takes over the reference
    // to the token: at depth 0, or with an error, it goes back to the caller of scan(); deeper,
    // the operand stack gets it and the answer is scan_go_on, which makes scan() read the next
    // one.
    state.step = scan_step::between;
    if (state.depth == 0 || token.is_error())
        return token;
    if (rip_status error = ps_push(ctx, token); failed(error)) {
        ps_unref(ctx, token);
        return error;
    }
    return scan_go_on;
}

// Leaves the offending text on the operand stack beside the error. Callers that want the stack as
// it was go through scan_cleanly. If the text can't be made or pushed, that failure is returned in
// place of the syntaxerror.
rip_status scan_syntax_error(rip_context* ctx, std::string_view text) {
    ps_string* string = ps_string_from(ctx, text, ctx->vm_mode);
    if (!string)
        return rip_status::VMerror;
    if (rip_status error = ps_push(ctx, string); failed(error)) {
        ps_unref(ctx, string);
        return error;
    }
    return rip_status::syntaxerror;
}

// Returns the error for what can't stand here. In a damaged array or dictionary it is passed over.
static ps_value refuse(rip_context* ctx, scan_state& state, std::string_view text) {
    // Even with repair on, an error at the outermost level is reported, as nothing is open that
    // reading could go on with.
    if (!state.pdf || state.depth == 0 || !ctx->params.repair_broken_pdf)
        return scan_syntax_error(ctx, text);
    state.step = scan_step::between;
    return scan_go_on;
}

// Data that can't be decrypted stays as it is.
static rip_status string_decrypt(rip_context* ctx, const scan_state& state, std::string_view text, std::string& plain) {
    // The output gets as much room as the input has bytes and is cut to the real count afterwards.
    plain.resize(text.size());
    crypt_request request{};
    request.security = state.security;
    request.number = state.number;
    request.generation = state.generation;
    request.is_string = true;
    request.input = reinterpret_cast<const uint8_t*>(text.data());
    request.input_count = static_cast<int32_t>(text.size());
    request.output = reinterpret_cast<uint8_t*>(plain.data());
    request.output_room = static_cast<int32_t>(plain.size());
    const rip_status status = rip_pdf_security_decrypt(ctx, request);
    // invalidaccess is the one failure that becomes ok, with the text copied unchanged. Others go
    // back to the caller, and the string isn't delivered.
    if (status == rip_status::invalidaccess)
        plain = text;
    else
        plain.resize(static_cast<size_t>(request.output_count));
    return status == rip_status::invalidaccess ? rip_status::ok : status;
}

static ps_value string_deliver(rip_context* ctx, scan_state& state, std::string_view text) {
    // `text` may be a view of state.text, or of this buffer once it is decrypted, so the ps_string
    // has to be made before either is cleared. That is why the collectors clear their text after
    // this call.
    std::string plain;
    // An empty string skips the decryption.
    if (state.security && !text.empty()) {
        if (rip_status status = string_decrypt(ctx, state, text, plain); failed(status))
            return status;
        text = plain;
    }
    ps_string* string = ps_string_from(ctx, text, ctx->vm_mode);
    return string ? scan_deliver(ctx, state, string) : ps_value(rip_status::VMerror);
}

void scan_make_procedure(const rip_context* ctx, ps_array* array) {
    // With packing on, the procedure also loses its write permission and is marked as packed.
    array->attributes |= attr_exec | attr_procedure;
    if (ctx->packing)
        array->attributes = (array->attributes & ~attr_write) | attr_packed;
}

// The operands above the nearest mark, as an array in place of them and the mark.
static ps_value array_close(rip_context* ctx, scan_state& state, bool procedure) {
    // Searches from the top of the operand stack downwards. For `mark 1 2 3` the length is 3, the
    // items are copied from above the mark, and the stack then ends below it.
    ps_value* mark = ctx->op;
    // Below the mark of a PDF dictionary that is still open lie the caller's operands.
    while (mark >= ctx->ostack && *mark != ps_mark && !(state.pdf && *mark == ps_dict_mark))
        --mark;
    // Nothing has been changed yet, neither stack nor depth, so next_token can still pass over the
    // bracket.
    if (mark < ctx->ostack || *mark != ps_mark)
        return rip_status::unmatchedmark;
    auto length = static_cast<size_t>(ctx->op - mark);
    ps_array* array = ps_array_new(ctx, length, ctx->vm_mode);
    if (!array)
        return rip_status::VMerror;
    // The references move with the values: the stack gives them up by the lower ctx->op, and none
    // is counted up or down.
    std::copy_n(mark + 1, length, array->items);
    ctx->op = mark - 1;
    // This comes before the delivery, so that the outermost array is returned and an inner one
    // pushed into what surrounds it.
    --state.depth;
    if (procedure)
        scan_make_procedure(ctx, array);
    return scan_deliver(ctx, state, array);
}

static ps_value open_construct(rip_context* ctx, scan_state& state, ps_value mark) {
    // A depth above 0 makes scan_deliver push what follows on top of the mark, where array_close
    // or dict_close finds it.
    ++state.depth;
    if (rip_status error = ps_push(ctx, mark); failed(error))
        return error;
    state.step = scan_step::between;
    return scan_go_on;
}

// ----- names and numbers. Their kinds:
static constexpr char kind_executable = 'x';
static constexpr char kind_number = '0'; // or an executable name
static constexpr char kind_literal = '/';
static constexpr char kind_immediate = '!'; // //name

// A minus that the text has too many is passed over.
static ps_value pdf_number(rip_context* ctx, std::string_view text) {
    // Gives a number for whatever name_collect lets through, and no name as PostScript would. A
    // sign without digits is 0.
    bool negative = text[0] == '-';
    size_t i = text[0] == '-' || text[0] == '+';
    while (i < text.size() && text[i] == '-')
        ++i;
    constexpr size_t most_digits = 18; // Any integer of so many fits. Longer ones, as damage makes them, become reals.
    // Values beyond the largest float are cut to it, so that damage gives a large number and not
    // an error.
    const auto real = [negative](double value) {
        const auto size = static_cast<float>(std::min(value, double{std::numeric_limits<float>::max()}));
        return ps_value::of_real(negative ? -size : size);
    };
    // Leading zeros don't use up the eighteen digits: in 0012, `first` is 2 and the number is 12.
    const size_t first = std::min(text.find_first_not_of('0', i), text.size());
    int64_t whole = 0;
    double value = 0;
    for (; i < text.size() && is_digit(text[i]); ++i) {
        if (i < first + most_digits)
            whole = whole * 10 + (text[i] - '0');
        value = value * 10 + (text[i] - '0');
    }
    // Up to eighteen digits that count give an exact integer from `whole`. With more, `whole` has
    // stopped growing, and the double in `value` is used.
    if (i == text.size())
        return i <= first + most_digits ? ps_make_exact_int(ctx, negative ? -whole : whole) : real(value);
    // The other parser knows exponents, so it gets the whole text, sign included.
    if (text.find_first_of("eE") != text.npos) {
        double number;
        static_cast<void>(option_number(ctx, text, &number));
        return ps_value::of_real(static_cast<float>(number));
    }
    size_t digits = 0;
    // Steps over the point first. In 0.00-35 the minus is left out, so the digits are 0035 and the
    // result is 35 / 10^4 = 0.0035.
    for (++i; i < text.size(); ++i) {
        if (text[i] == '-' || digits == most_digits) // More make no difference.
            continue;
        value = value * 10 + (text[i] - '0');
        ++digits;
    }
    // The table ends at 1e15, while up to eighteen digits are counted, so 16 to 18 need pow.
    value /= digits < std::size(powers_of_ten) ? powers_of_ten[digits] : std::pow(10.0, static_cast<double>(digits));
    return real(value);
}

// Words are values, the end of an object, a reference or an operator. Unknown words become
// executable names, also within arrays and dictionaries.
static ps_value pdf_keyword(rip_context* ctx, scan_state& state, std::string_view text) {
    if (text == "true" || text == "false")
        return scan_deliver(ctx, state, ps_value::of_bool(text == "true"));
    if (text == "null")
        return scan_deliver(ctx, state, ps_null);
    // Something is still open, so its end is missing. In a content stream the word has no such
    // meaning and becomes a name.
    if (text == "endobj" && state.depth && !state.content)
        return scan_syntax_error(ctx, text);
    // In `5 0 R` the two integers are already on the stack, because something is open; they are
    // replaced by one reference. At depth 0 they would have been returned one by one, so the word
    // is then just a name.
    if (text == "R" && state.depth) {
        if (!ps_has_operands(ctx, 2) || !ctx->op->is_int() || !ctx->op[-1].is_int())
            return refuse(ctx, state, "Indirect reference");
        ps_object* reference = pdf_ref_new(ctx, ctx->op[-1], ctx->op[0]);
        if (!reference)
            return rip_status::VMerror;
        // The integers stay until the reference has been made, so a failure leaves the stack as it
        // was.
        ctx->op -= 2;
        return scan_deliver(ctx, state, reference);
    }
    return scan_deliver(ctx, state, exec_name(ctx, text));
}

// Makes the token from its full text, according to the kind that name_begin has set.
static ps_value name_finish(rip_context* ctx, scan_state& state, std::string_view text) {
    if (state.pdf) {
        if (state.kind == kind_number)
            return scan_deliver(ctx, state, pdf_number(ctx, text));
        if (state.kind == kind_literal)
            return scan_deliver(ctx, state, ps_name_intern_hex_escapes(ctx, text));
        return pdf_keyword(ctx, state, text);
    }
    // A text that begins with a digit may be a long number, for which name_collect has a larger
    // limit. Any other is held to the limit for names, also if it came in one piece and wasn't
    // measured there.
    if (text.size() > longest_name && !is_digit(text[0]))
        return rip_status::limitcheck;
    switch (state.kind) {
    case kind_executable:
        return scan_deliver(ctx, state, exec_name(ctx, text));
    case kind_number:
        return scan_deliver(ctx, state, ps_parse_number(ctx, text));
    case kind_literal:
        return scan_deliver(ctx, state, ps_name_intern(ctx, text));
    default:
        break;
    }
    // An immediate name stands for its value at the time of scanning, so it has to be defined now.
    // The name is kept as the error's object if it isn't.
    ps_value name = ps_name_intern(ctx, text);
    if (name.is_error())
        return name;
    const ps_value* value = ps_dstack_lookup(ctx->dstack, name);
    if (!value) {
        ctx->error_object = name;
        return rip_status::undefined;
    }
    // While global memory is in use, a local value can't be put into what is being read.
    if (ctx->vm_mode && !ps_is_global(*value))
        return rip_status::invalidaccess;
    // The dictionary keeps its own reference, so the token needs another.
    return scan_deliver(ctx, state, ps_ref(*value));
}

// The white space that ends a token belongs to it.
// The end of a job stays for the start of the next token.
static void take_terminator(file_body* f, const char_class* classes, bool keep_lf) {
    if (f->avail <= 0)
        return;
    uint8_t c = *f->ptr;
    // A delimiter isn't taken, since it begins the next token.
    if (classes[c] < char_class::space || (c == end_of_transmission && f->standard_input))
        return;
    f->take(1);
    if (c != '\r' || keep_lf)
        return;
    // The LF of a CR LF may come with the next piece of data. The flag tells the file to drop it
    // then, as no token is there to do it.
    if (f->avail <= 0)
        f->skip_lf = true;
    else if (*f->ptr == '\n')
        f->take(1);
}

// Does the escape sequence that ends a print job begin with the last character of the text? `next` is what follows it.
static bool ends_in_job_end(std::string_view text, const uint8_t* next, const uint8_t* end) {
    // A sequence that the data cuts short counts as well if it agrees so far. The text needs a
    // character before the escape, so an escape on its own stays a token.
    constexpr std::string_view rest = "%-12345X";
    const std::string_view ahead(reinterpret_cast<const char*>(next), static_cast<size_t>(end - next));
    return text.size() > 1 && text.back() == '\033' && !ahead.empty() &&
           ahead.substr(0, rest.size()) == rest.substr(0, ahead.size());
}

static ps_value name_collect(rip_context* ctx, scan_state& state) {
    // Reads on from f->ptr until a byte that can't belong to the token. If the data ends first,
    // the part is saved in state.text and scan() calls again. A token that arrives in one piece is
    // used straight from the buffer without a copy.
    file_body* f = state.file->body;
    const char_class* classes = ctx->scanner->classes;
    const uint8_t* start = f->ptr;
    const uint8_t* end = start + f->avail;
    const uint8_t* p = start;
    if (state.pdf && state.kind == kind_number) { // ends at the first byte that is no digit
        // A point may stand in the part saved earlier. A second one ends the number, so 1.2.3 is
        // read as 1.2 and .3.
        bool fraction = state.text.find('.') != std::string::npos;
        const auto goes_on = [&](const uint8_t* at) {
            if (is_digit(static_cast<char>(*at)) || *at == '.')
                return *at != '.' || !fraction;
            // At the start of a new piece of data, the character before is the last one saved.
            const char before =
                at == start ? (state.text.empty() ? '\0' : state.text.back()) : static_cast<char>(at[-1]);
            // Nothing came before, so this is the first character, where either sign may stand.
            if (!before)
                return *at == '+' || *at == '-';
            // Some producers write a minus too many, as in --5 and 0.00-35.
            return *at == '-' && (fraction || before == '-') && ctx->params.repair_broken_pdf;
        };
        for (; p != end && goes_on(p); ++p)
            fraction |= *p == '.';
        // Others write exponents, as in 6.1e-05. An operator may follow a number without a blank, too.
        if (p != end && (*p | 32) == 'e' && ctx->params.repair_broken_pdf) {
            // An `e`, a sign and a digit are three bytes. With fewer at hand it can't be told
            // whether an exponent or an operator begins, so the number is saved up to the `e` and
            // looked at again with more data.
            if (end - p < 3 && !state.ended) {
                state.text.append(start, p);
                f->take(p - start);
                return scan_more;
            }
            const uint8_t* digits = p + 1;
            digits += digits != end && (*digits == '-' || *digits == '+');
            // Without a digit, the `E` isn't part of the number: `5ET` gives 5 and then the
            // operator ET, while 6.1e-05 is taken whole.
            if (digits != end && is_digit(static_cast<char>(*digits)))
                for (p = digits; p != end && is_digit(static_cast<char>(*p)); ++p)
                    ;
        }
    } else
        while (p != end && classes[*p] == char_class::regular)
            ++p;
    std::string_view text(reinterpret_cast<const char*>(start), static_cast<size_t>(p - start));
    if (p == end && !state.ended) { // it may go on in the next piece of data
        state.text += text;
        f->take(p - start);
        size_t longest = longest_token;
        // Numbers may be 64 times as long as names. The first character decides, as in
        // name_finish, so the two have to agree.
        if (!state.pdf)
            longest = is_digit(state.text[0]) ? longest_number : longest_name;
        return state.text.size() > longest ? rip_status::limitcheck : more_text(ctx, state);
    }
    // text, p and end are still read after this, so taking bytes must just move the file's pointer
    // and leave the buffer alone.
    f->take(p - start);
    if (!state.text.empty()) {
        // The whole token has to be in one place, so the last part is joined to those saved
        // before.
        state.text += text;
        text = state.text;
    }
    if (!state.pdf && ends_in_job_end(text, p, end)) // Behind the escape, the sequence is a comment.
        text.remove_suffix(1);
    bool data_follows = state.pdf && text == "ID"; // of an inline image: only CR belongs to the keyword
    take_terminator(f, classes, data_follows);
    // `text` may be a view of state.text, so that is cleared after the token has been made.
    ps_value token = name_finish(ctx, state, text);
    state.text.clear();
    return token;
}

static ps_value name_begin(rip_context* ctx, scan_state& state, char kind) {
    state.kind = kind;
    // The step is set before collecting, so that scan() comes back to name_collect if the data
    // ends within the name.
    state.step = scan_step::name;
    state.text.clear();
    return name_collect(ctx, state);
}

// Scans what follows a `/`.
static ps_value slash(rip_context* ctx, scan_state& state) {
    file_body* f = state.file->body;
    // The slash has been taken already. The step remembers it while the next byte is missing,
    // which decides between `/name`, `//name` and an empty name.
    if (f->avail <= 0 && !state.ended) {
        state.step = scan_step::slash;
        return scan_more;
    }
    char kind = kind_literal;
    // In PDF syntax two slashes are an empty name followed by another name, so the second one is
    // left in place.
    if (!state.pdf && f->avail > 0 && *f->ptr == '/') {
        f->take(1);
        kind = kind_immediate;
    }
    // A delimiter, white space or the end of the data right after the slash makes an empty literal
    // name. If no byte is there and the data hasn't ended, nothing is settled yet.
    if (f->avail <= 0 ? state.ended : ctx->scanner->classes[*f->ptr] != char_class::regular) {
        if (kind == kind_literal)
            return scan_deliver(ctx, state, ps_name_intern(ctx, ""));
    }
    return name_begin(ctx, state, kind);
}

// ----- lost blocks

// Blocks that a disk has lost read as zeros, which are white space. The zeros that stand between two tokens are
// counted, and those within a string.
constexpr size_t smallest_block = 512;

static void count_zeros(rip_context* ctx, const file_body* f, const uint8_t* to) {
    // Counts from f->ptr, so it has to be called before the bytes are taken. Just standard input
    // is watched.
    if (f->standard_input)
        ctx->scanner->zeros += static_cast<size_t>(std::count(const_cast<const uint8_t*>(f->ptr), to, 0));
}

// Says whether a string's zeros broke off a line of text, so that different letters stand next to them. Pictures and
// other data have zeros of their own, also at their beginning and end, and bytes that could be letters.
static bool has_text_around(std::string_view string, size_t start, size_t end) {
    constexpr size_t most = 8, longest_line = 255; // The latter is what structured documents may have.
    // Text that runs on for more than a line before the zeros is no broken line, so nothing
    // further is compared.
    if (start > longest_line)
        return false;
    const size_t before = std::min(start, most);
    const std::string around = std::string(string.substr(start - before, before)).append(string.substr(end, most));
    const auto is_text = [](char c) { return (c >= ' ' && c <= '~') || c == '\n' || c == '\r' || c == '\t'; };
    // One repeated character, such as a row of blanks, doesn't count as text. front() needs at
    // least one character, which the caller ensures by calling only if the zeros don't begin the
    // string.
    return std::ranges::all_of(around, is_text) && around.find_first_not_of(around.front()) != around.npos;
}

static void count_zeros_within(rip_context* ctx, const file_body* f, std::string_view text) {
    if (!f->standard_input || text.size() <= smallest_block)
        return;
    // Finds the first run of at least 512 zeros and the byte that follows it. A run that begins or
    // ends the string isn't counted, since it has text on one side at most.
    const size_t start = text.find(std::string(smallest_block, '\0'));
    const size_t end = start == text.npos ? start : text.find_first_not_of('\0', start);
    if (start > 0 && end != text.npos && has_text_around(text, start, end))
        ctx->scanner->zeros += end - start;
}

// Zeros that fill up pages and files have any number, or stand between the comments that documents end and begin with.
static void tell_of_lost_block(rip_context* ctx, uint8_t next) {
    // Both values are exchanged for each token, so that zeros are counted afresh from here. 1024
    // zeros pass because 1025 % 512 is 1, and 1023 because 1024 % 512 is 0; 600 don't, because 601
    // % 512 is 89.
    const size_t zeros = std::exchange(ctx->scanner->zeros, 0);
    const bool was_comment = std::exchange(ctx->scanner->was_comment, next == '%');
    // The token before them may have taken the first one.
    const bool are_blocks = zeros + 1 >= smallest_block && (zeros + 1) % smallest_block <= 1;
    // Zeros next to a comment or before an escape are taken for padding between documents, so they
    // aren't reported.
    if (are_blocks && !was_comment && next != '%' && next != '\x1b')
        rip_report_loss(ctx, {"The file has a gap of zeros; parts of its pages may be wrong or missing", nullptr});
}

// ----- strings

enum : uint8_t { escape_none, escape_backslash, escape_octal1, escape_octal2, escape_cr, escape_cr_skipped };

// Works byte by byte with state.escape telling what came before. The escape, its octal value, the
// open parentheses and the text are kept in the state, so the data may break off at any byte, even
// between a backslash and its letter.
static ps_value string_collect(rip_context* ctx, scan_state& state) {
    file_body* f = state.file->body;
    const uint8_t* start = f->ptr;
    const uint8_t* end = start + f->avail;
    const uint8_t* p = start;
    std::string& text = state.text;
    // In files, CR and CR LF become LF within a string. If the source is itself a string, its CRs
    // stay as they are.
    bool keep_cr = f->kind == file_kind::string_source;
    if (f->ends_strings)
        return scan_syntax_error(ctx, "(" + text);
    while (p != end) {
        if (state.escape == escape_none) {
            const uint8_t* plain = p;
            // Runs of plain characters are copied in one go. The four that stop it need a closer
            // look.
            while (p != end && *p != '\\' && *p != '(' && *p != ')' && *p != '\r')
                ++p;
            text.append(reinterpret_cast<const char*>(plain), static_cast<size_t>(p - plain));
            if (p == end)
                break;
        }
        uint8_t c = *p++;
        switch (state.escape) {
        case escape_none:
            if (c == '\\') {
                state.escape = escape_backslash;
                continue;
            }
            if (c == '\r') {
                if (keep_cr)
                    text += '\r';
                else {
                    // The LF is written at once, and the next step then leaves out a LF that
                    // belongs to the CR, even if it comes with later data.
                    text += '\n';
                    state.escape = escape_cr;
                }
                continue;
            }
            // state.parentheses counts the inner ones that are open, without the string's own. So
            // `(a(b)c)` ends at the second closing one, where the count is 0, and the inner pair
            // stays in the text.
            if (c == '(')
                ++state.parentheses;
            else if (state.parentheses-- == 0) {
                f->take(p - start);
                count_zeros_within(ctx, f, text);
                ps_value token = string_deliver(ctx, state, text);
                text.clear();
                return token;
            }
            text += static_cast<char>(c);
            continue;
        case escape_backslash:
            state.escape = escape_none;
            if (c >= '0' && c <= '7') {
                state.value = c - '0';
                state.escape = escape_octal1;
            } else if (c == '\r')
                state.escape = escape_cr_skipped;
            else if (c != '\n') {
                static constexpr char from[] = "nrtbf", to[] = "\n\r\t\b\f";
                // strchr would find the zero at the end of `from` as well, so a zero byte is kept
                // from it. A character without a meaning of its own stands for itself, as in `\(`.
                const char* which = c ? strchr(from, c) : nullptr;
                text += which ? to[which - from] : static_cast<char>(c);
            }
            continue;
        case escape_octal1:
        case escape_octal2:
            if (c >= '0' && c <= '7') {
                // `\101` gives 1, 8, then 65, which is `A`. Three digits can exceed a byte, of
                // which the cast keeps the low eight bits: `\777` is 511 and becomes 255.
                state.value = state.value * 8 + c - '0';
                // Relies on escape_octal2 coming directly after escape_octal1. After the third
                // digit the sum is over, whatever follows.
                if (state.escape++ == escape_octal1)
                    continue;
                text += static_cast<char>(state.value);
            } else {
                text += static_cast<char>(state.value);
                // The character ended a short octal number, as the x in `\5x` does, and isn't part
                // of it. It is read again as an ordinary one.
                --p;
            }
            state.escape = escape_none;
            continue;
        // Both CR cases end here. After a plain CR the LF is in the text already; after a
        // backslash nothing has been written, so the line goes on without a break.
        default: // after CR: a LF belongs to it
            state.escape = escape_none;
            if (c != '\n')
                --p;
        }
    }
    // What has been read is in the text and the state now, so the buffer may be filled anew.
    f->take(p - start);
    // At the end of the data the open string counts as closed. `cut` tells value_before_endobj
    // that the value may not be whole.
    if (state.ended && state.closes) {
        state.cut = true;
        ps_value token = string_deliver(ctx, state, text);
        text.clear();
        return token;
    }
    if (state.ended)
        return scan_syntax_error(ctx, "(" + text);
    return more_text(ctx, state);
}

// A string with anything but digits in it is read to its end before it fails, unless damage is passed over.
constexpr int bad_digit = -2;

// state.value is -1 between bytes, 0 to 15 while the first half of a byte waits for the second,
// and bad_digit once the string is spoiled. It is kept over pieces of data, so a byte may be split
// between them.
static ps_value hex_collect(rip_context* ctx, scan_state& state) {
    file_body* f = state.file->body;
    const uint8_t* start = f->ptr;
    const uint8_t* end = start + f->avail;
    const uint8_t* p = start;
    if (f->ends_strings)
        return scan_syntax_error(ctx, "<");
    while (p != end) {
        uint8_t c = *p++;
        int digit = bad_digit;
        if (c >= '0' && c <= '9')
            digit = c - '0';
        else if ((c | 32) >= 'a' && (c | 32) <= 'f')
            digit = (c | 32) - 'a' + 10;
        else if (ctx->scanner->classes[c] >= char_class::space)
            continue;
        else if (c == '>') {
            // A lost block within a hex string reads as white space, so its zeros are added to
            // those found between tokens.
            count_zeros(ctx, f, p);
            f->take(p - start);
            if (state.value == bad_digit)
                return scan_syntax_error(ctx, "<");
            // With an odd count, the last digit is followed by a 0 in thought: <48656> gives the
            // bytes 0x48, 0x65 and 0x60.
            if (state.value >= 0)
                state.text += static_cast<char>(state.value << 4);
            ps_value token = string_deliver(ctx, state, state.text);
            state.text.clear();
            return token;
        }
        if (digit == bad_digit && state.pdf && ctx->params.repair_broken_pdf)
            continue;
        // Once bad, the value stays bad to the end of the string, where it is reported. So the
        // rest isn't scanned as tokens.
        if (state.value == bad_digit || digit == bad_digit)
            state.value = bad_digit;
        else if (state.value < 0)
            state.value = digit;
        else {
            state.text += static_cast<char>(state.value << 4 | digit);
            state.value = -1;
        }
    }
    count_zeros(ctx, f, p);
    f->take(p - start);
    if (state.ended)
        return scan_syntax_error(ctx, "<");
    return more_text(ctx, state);
}

// <~ ... ~>: a decoder reads it out of the file.
static ps_value ascii85_collect(rip_context* ctx, scan_state& state) {
    if (!state.pending) {
        // This reference is for the decoder, which reads the same file. If it can't be made, the
        // reference is taken back.
        ps_ref(state.file);
        ps_value decoder = filter_create_by_name(ctx, state.file, "ASCII85Decode"_n, rip_status::ok);
        if (decoder.is_error()) {
            ps_unref(ctx, state.file);
            return decoder;
        }
        // Kept in the state, so that waiting for data goes on with the same decoder. scan() finds
        // it there too and fills it in place of the file.
        state.pending = decoder;
    }
    ps_file* decoder = ps_as_file(state.pending);
    for (;;) {
        file_body* f = decoder->body;
        // The count of bytes may be negative, which max() turns into nothing to take.
        state.text.append(reinterpret_cast<const char*>(f->ptr), static_cast<size_t>(std::max<int64_t>(f->avail, 0)));
        f->take(std::max<int64_t>(f->avail, 0));
        file_step step = ps_file_fill(ctx, decoder);
        if (step == file_step::ready)
            continue;
        if (step == file_step::wait)
            return scan_more;
        // Cleared before the result is looked at, so that on each way out the decoder is released
        // just once.
        ps_unref(ctx, std::exchange(state.pending, rip_status::ok));
        if (step == file_step::failed)
            return scan_syntax_error(ctx, state.text);
        ps_value token = string_deliver(ctx, state, state.text);
        state.text.clear();
        return token;
    }
}

// ----- dictionaries in PDF syntax

// A faulty number, such as 1.2.3, is more than one value. Only names can be keys, so what stands where a key should be
// is left out, and so is a last key without a value.
static void drop_stray_values(rip_context* ctx, ps_value* first) {
    // Moves the good pairs down over the dropped values in place. For `/A 1.2 .3 /B 4` it keeps /A
    // 1.2, drops .3 and keeps /B 4. What is left has an even count. `kept` can't overtake `at`, as
    // no more is written than has been read.
    ps_value* kept = first;
    for (ps_value* at = first; at <= ctx->op; ++at) {
        if (at->is_name() && !at->is_exec_name() && at < ctx->op) {
            *kept++ = *at++;
            *kept++ = *at;
        } else {
            ps_unref(ctx, *at);
        }
    }
    ctx->op = kept - 1;
}

// Adds the entries whose keys the target doesn't have. A damaged file may repeat a key a million times, so what has
// been joined already isn't copied again.
static void add_missing(rip_context* ctx, const ps_dict* source, ps_dict* target) {
    for (const dict_entry& entry : *source)
        if (entry.used() && !ps_dict_find(target, entry.key))
            static_cast<void>(ps_dict_give(ctx, target, entry.key, ps_ref(entry.value)));
}

// The key for a second value of the same name: `Font` becomes `Font+`.
ps_value pdf_repeated_key(rip_context* ctx, ps_value key) {
    return ps_name_intern(ctx, std::string(ps_name_chars(ctx, key)) + "+");
}

static ps_value dict_close(rip_context* ctx, scan_state& state) {
    // Finds the nearest mark of either kind, and so tells whether a dictionary or an array within
    // it is the innermost one open.
    const auto find_mark = [ctx] {
        ps_value* mark = ctx->op;
        while (mark >= ctx->ostack && *mark != ps_dict_mark && *mark != ps_mark)
            --mark;
        return mark;
    };
    ps_value* mark = find_mark();
    // For `<< /A [1 2 >>` the array is closed first and becomes the value of A. With a depth above
    // 1, array_close pushes its array and answers scan_go_on; anything else is an error.
    while (ctx->params.repair_broken_pdf && state.depth > 1 && mark >= ctx->ostack && *mark == ps_mark) {
        const ps_value array = array_close(ctx, state, false); // its own bracket is missing
        if (array != scan_go_on)
            return array;
        mark = find_mark();
    }
    if (state.depth == 0 || mark < ctx->ostack || *mark == ps_mark)
        return scan_syntax_error(ctx, ">>");
    if (ctx->params.repair_broken_pdf)
        drop_stray_values(ctx, mark + 1);
    const auto count = ctx->op - mark;
    // A key lacks its value, or the other way round. After the repair above the count is even.
    if (count % 2)
        return scan_syntax_error(ctx, ">>");
    ps_dict* dict = ps_dict_new(ctx, static_cast<uint32_t>(count / 2), ctx->vm_mode);
    if (!dict)
        return rip_status::VMerror;
    // From the top down, so that the first of equal keys stays.
    for (; ctx->op > mark; ctx->op -= 2) {
        // Some writers give a page two dictionaries of colour spaces, say, each with a part of them. Others repeat
        // those of earlier pages before its own, so what the last one says of a name counts.
        const auto may_join = [](ps_value v) { return ps_is_dict(v) || v.is_object(type_pdf_reference); };
        // What the dictionary holds already comes from further right in the text, as the pairs are
        // added from the top of the stack down.
        const ps_value later =
            ctx->params.repair_broken_pdf && may_join(ctx->op[0]) ? ps_dict_get(dict, ctx->op[-1]) : ps_no_value;
        // If both values are dictionaries, the later one stays and gets the entries that it lacks
        // from the earlier. If one is a reference and the key is a resource category, the two
        // can't be joined yet: the later is kept under the key from pdf_repeated_key, and the
        // earlier goes under the plain key.
        const bool joins = ps_is_dict(later) && ps_is_dict(ctx->op[0]);
        if (joins)
            add_missing(ctx, ctx->op[0].as<ps_dict>(), later.as<ps_dict>());
        else if (may_join(later) && std::ranges::count(pdf_resource_categories, ctx->op[-1]) != 0)
            // One is an object of its own, which can't be read here.
            static_cast<void>(ps_dict_give(ctx, dict, pdf_repeated_key(ctx, ctx->op[-1]), ps_ref(later)));
        // The value's reference passes to the dictionary if it is put there. It is released here
        // if it was joined or couldn't be put.
        if (joins || failed(ps_dict_put(ctx, dict, ctx->op[-1], ctx->op[0])))
            ps_unref(ctx, ctx->op[0]);
        ps_unref(ctx, ctx->op[-1]);
    }
    // Takes off the mark, which is all that is left of the dictionary on the stack.
    --ctx->op;
    if (--state.depth)
        return scan_deliver(ctx, state, dict);
    // At the outermost level it isn't delivered yet, since the word `stream` may follow. It waits
    // in the state, and stream_look decides.
    state.pending = dict;
    state.step = scan_step::stream;
    return scan_go_on;
}

// A dictionary has been read; the data of a stream may follow it.
static ps_value stream_look(rip_context* ctx, scan_state& state) {
    file_body* f = state.file->body;
    const char_class* classes = ctx->scanner->classes;
    // Hands the waiting dictionary on together with its reference, so that state_free doesn't
    // release it a second time.
    auto deliver = [&] { return scan_deliver(ctx, state, std::exchange(state.pending, rip_status::ok)); };
    for (;;) {
        while (f->avail > 0 && classes[*f->ptr] >= char_class::space)
            f->take(1);
        if (f->avail <= 0 || *f->ptr != '%')
            break;
        const uint8_t* p = f->ptr;
        const uint8_t* end = p + f->avail;
        while (p != end && *p != '\r' && *p != '\n')
            ++p;
        // The comment isn't taken yet, so it is looked at from its `%` again when there is more.
        if (p == end && !state.ended)
            return scan_more;
        // The data ended within the comment. In a reader that stops at `endobj`, that word may
        // have stood in the comment itself, so value_before_endobj reads the object again.
        state.in_comment = p == end;
        f->take(p - f->ptr);
    }
    // Eight bytes hold the word and a CR LF. With fewer at the end of the data, seven are enough
    // for the word and one more.
    if (f->avail < 8 && !state.ended)
        return scan_more;
    if (f->avail < 7 || memcmp(f->ptr, "stream", 6) != 0)
        return deliver();
    const uint8_t* p = f->ptr + 6;
    const uint8_t* end = f->ptr + f->avail;
    while (p != end && *p != '\r' && *p != '\n')
        ++p;
    // Other characters may stand between the word and the end of its line, but not without limit:
    // beyond 4096 bytes it is an error.
    if (p == end)
        return state.ended || p - f->ptr > 4096 ? ps_value(rip_status::ioerror) : scan_more;
    // Whether a LF follows the CR has to be known, or the data would begin one byte too early.
    if (*p == '\r' && p + 1 == end && !state.ended)
        return scan_more;
    p += *p == '\r' && p + 1 != end && p[1] == '\n' ? 2 : 1;
    f->take(p - f->ptr);
    auto* dict = state.pending.as<ps_dict>();
    ps_value length = ps_dict_get(dict, "Length"_n);
    // Made after the line end has been taken, so that f->position() is the first byte of the data.
    // A length that isn't a direct integer, such as a reference, is passed as -1.
    ps_object* stream = pdf_stream_new(ctx, dict, f->position(), length.is_int() ? length.integer() : -1, state.number,
                                       state.generation);
    if (!stream)
        return rip_status::VMerror;
    ps_unref(ctx, std::exchange(state.pending, rip_status::ok));
    return scan_deliver(ctx, state, stream);
}

// ----- comments

// Looks for the end of the job between its unread bytes and `to`. Returns `to` if there is none, or nothing while
// more of the file has to be read first.
static std::optional<const uint8_t*> find_job_end(const rip_context* ctx, const scan_state& state, const uint8_t* to) {
    const file_body* f = state.file->body;
    // Only a program that runs from standard input can have its job end here. `token`, PDF data
    // and the inside of a picture pass the character over.
    if (!f->standard_input || !state.executes || ctx->scanner->in_picture)
        return to;
    const uint8_t* found = std::find(const_cast<const uint8_t*>(f->ptr), to, end_of_transmission);
    if (found == to)
        return to;
    const std::string_view text(reinterpret_cast<const char*>(found), static_cast<size_t>(f->ptr + f->avail - found));
    // What follows the character decides. If that can't be told from the bytes at hand, the answer
    // is empty and the callers ask for more; if no program follows, the character is passed over.
    const std::optional<bool> follows = ps_program_follows(text, state.ended);
    if (!follows)
        return std::nullopt;
    return *follows ? found : to;
}

static bool is_letter(char c) { return (c | 32) >= 'a' && (c | 32) <= 'z'; }
static bool is_capital(char c) { return c >= 'A' && c <= 'Z'; }

// Hands a comment to the procedure that CommentDict has for it.
static ps_value comment_dispatch(rip_context* ctx, scan_state& state, std::string_view text) {
    // Set before the procedure starts, so that scanning goes on behind the comment afterwards.
    state.step = scan_step::between;
    auto* dict = ctx->params.comment_dict.as<ps_dict>();
    if (text.size() < 2)
        return scan_go_on;
    bool strict = ctx->params.strict_comment_parsing;
    bool structured = text[1] == '%' && text.size() > 2 && is_capital(text[2]);
    // `%%Page: 1 1` gives the key `Page` and hands `Page: 1 1` to the procedure. With strict
    // parsing just the first `%` goes, so both begin with the second one.
    size_t key_start = structured && !strict ? 2 : 1;
    ps_value procedure = ps_no_value;
    if (text[1] == '!')
        procedure = ps_dict_get(dict, "Magic"_n);
    else if (structured || is_letter(text[1])) {
        std::string_view key = text.substr(key_start);
        key = key.substr(0, key.find_first_of(": "));
        if (ps_value name = ps_name_find(ctx, key); name != ps_no_value)
            procedure = ps_dict_get(dict, name);
        // A plain comment without an entry is passed over, unless parsing is strict.
        if (procedure == ps_no_value && (structured || strict))
            procedure = ps_dict_get(dict, "CommentNotFound"_n);
    }
    if (!ps_is_array(procedure))
        return scan_go_on;
    ps_string* string = ps_string_from(ctx, text.substr(key_start), ctx->vm_mode);
    if (!string)
        return scan_go_on;
    if (rip_status error = ps_push(ctx, string); failed(error)) {
        ps_unref(ctx, string);
        return error;
    }
    // A procedure that was only started gives a status other than ok. That goes up through scan()
    // to the driver, which has to let it run before the next token is read.
    rip_status status = ps_exec(ctx, procedure);
    return status == rip_status::ok ? scan_go_on : ps_value(status);
}

static ps_value comment_collect(rip_context* ctx, scan_state& state) {
    file_body* f = state.file->body;
    const char_class* classes = ctx->scanner->classes;
    // If nobody wants the comments, they are taken from the file without being collected, whatever
    // their length.
    bool skip = state.skip_comments || ctx->params.comment_dict.is_null() || !ctx->params.comment_dict;
    for (;;) {
        // state.value is 0 within a line and 1 behind its end, where a continuation is looked for.
        // It is kept in the state because either place may have to wait for data.
        if (state.value == 0) { // in the line
            const uint8_t* start = f->ptr;
            const uint8_t* end = start + std::max<int64_t>(f->avail, 0);
            const uint8_t* p = start;
            // A form feed ends the comments of PostScript only.
            while (p != end && (classes[*p] != char_class::line_end || (state.pdf && *p == '\f')))
                ++p;
            const std::optional<const uint8_t*> job_end = find_job_end(ctx, state, p);
            if (!job_end)
                return scan_more;
            p = *job_end;
            if (!skip)
                state.text.append(reinterpret_cast<const char*>(start), static_cast<size_t>(p - start));
            f->take(p - start);
            if (p == end && !state.ended)
                return more_text(ctx, state);
            take_terminator(f, classes, false);
            if (skip) {
                state.step = scan_step::between;
                return scan_go_on;
            }
            state.value = 1;
        }
        // A line that begins with %%+ continues the comment.
        if (f->avail < 3 && !state.ended &&
            (f->avail <= 0 || memcmp(f->ptr, "%%+", static_cast<size_t>(f->avail)) == 0))
            return scan_more;
        if (f->avail < 3 || memcmp(f->ptr, "%%+", 3) != 0)
            break;
        f->take(3);
        // The blank takes the place of the line end and the `%%+`, so that words on either side
        // stay apart.
        state.text += ' ';
        state.value = 0;
    }
    std::string text = std::exchange(state.text, {}); // the procedure may need the scanner
    return comment_dispatch(ctx, state, text);
}

// ----- the start of a token

// Scans what follows a `<`.
static ps_value scan_less(rip_context* ctx, scan_state& state) {
    file_body* f = state.file->body;
    if (f->avail <= 0) {
        state.step = scan_step::less;
        // The `<` has been taken. The step lets scan() come back here when the next byte is there,
        // which tells the four forms apart.
        return state.ended ? ps_value(scan_syntax_error(ctx, "<")) : scan_more;
    }
    if (*f->ptr == '<') {
        f->take(1);
        // In PDF syntax the dictionary is built here, so its mark goes on the stack and the depth
        // rises. In PostScript the mark is a token like others, and the program builds the
        // dictionary with `>>`.
        return state.pdf ? open_construct(ctx, state, ps_dict_mark) : scan_deliver(ctx, state, ps_dict_mark);
    }
    state.text.clear();
    if (*f->ptr == '~' && !state.pdf) {
        f->take(1);
        state.step = scan_step::ascii85;
        return ascii85_collect(ctx, state);
    }
    state.step = scan_step::hex;
    // No half of a byte waits yet, see hex_collect.
    state.value = -1;
    return hex_collect(ctx, state);
}

static ps_value scan_greater(rip_context* ctx, scan_state& state) {
    file_body* f = state.file->body;
    if (f->avail <= 0 && !state.ended) {
        state.step = scan_step::greater;
        return scan_more;
    }
    if (f->avail <= 0 || *f->ptr != '>')
        return refuse(ctx, state, ">");
    f->take(1);
    // In PostScript `>>` is an executable name for the program to run.
    return state.pdf ? dict_close(ctx, state) : scan_deliver(ctx, state, ">>"_xn);
}

// Closes the innermost array or dictionary, whose own end is missing.
static ps_value close_unfinished(rip_context* ctx, scan_state& state) {
    // The nearest mark tells which of the two it is. Both ways lower the depth by one or more, so
    // repeated calls come to an end.
    const ps_value* mark = ctx->op;
    while (mark >= ctx->ostack && *mark != ps_mark && *mark != ps_dict_mark)
        --mark;
    if (mark < ctx->ostack)
        return rip_status::syntaxerror;
    return *mark == ps_mark ? array_close(ctx, state, false) : dict_close(ctx, state);
}

// Returns the next bracket outside strings, or the end.
static const uint8_t* next_bracket(const uint8_t* p, const uint8_t* end) {
    int parentheses = 0;
    // The comparison is `<` since the step over an escaped character may pass the end.
    for (; p < end; ++p) {
        if (*p == '\\')
            ++p;
        else if (*p == '(')
            ++parentheses;
        else if (*p == ')')
            --parentheses;
        else if (parentheses <= 0 && (*p == '[' || *p == ']'))
            return p;
    }
    return end;
}

// Does an operator of a content stream begin here?
static bool operator_follows(rip_context* ctx, const uint8_t* p, const uint8_t* end) {
    const uint8_t* const start = p;
    while (p != end && ctx->scanner->classes[*p] == char_class::regular)
        ++p;
    const std::string_view word(reinterpret_cast<const char*>(start), static_cast<size_t>(p - start));
    // `true`, `false` and `null` are longer than three letters and so aren't taken for operators.
    // `R` belongs to a reference within an array.
    if (word.size() > 3 || word == "R")
        return false;
    const ps_value operators = ps_dict_get(ctx->systemdict, "PDFDict"_n), name = ps_name_intern(ctx, word);
    return ps_is_dict(operators) && name.is_name() && ps_dict_find(operators.as<ps_dict>(), name);
}

// An operator within an array or dictionary of a content stream tells that this one lacks its end, and closes it. But
// in an array that has its end further on, the operator stands by mistake. Returns ps_no_value if nothing is to be
// closed before the word at `p`.
static ps_value close_before_operator(rip_context* ctx, scan_state& state, const uint8_t* p, const uint8_t* end) {
    const int64_t position = state.file->body->position();
    // An earlier word has shown that the array's `]` stands further on. Up to there the search
    // isn't repeated.
    if (position < state.closed_at)
        return ps_no_value;
    // Four bytes show a word of three letters and that it ends there.
    if (end - p < 4 && !state.ended)
        return scan_more;
    if (!operator_follows(ctx, p, end))
        return ps_no_value;
    constexpr ptrdiff_t farthest = 1024; // less than any buffer holds
    const uint8_t* bracket = next_bracket(p, end);
    // No bracket yet, but more data may show one. Beyond 1024 bytes the search is given up, and
    // the array counts as unclosed.
    if (bracket == end && end - p < farthest && !state.ended)
        return scan_more;
    // In `[1 2 3 TJ [4] TJ` the next bracket opens another array, so the first one is closed
    // before TJ. The word isn't taken, so it is read next as an operator.
    if (bracket == end || *bracket != ']')
        return close_unfinished(ctx, state);
    // The position is counted in the file and not in the buffer, so it still holds after a refill.
    state.closed_at = position + (bracket - p);
    return ps_no_value;
}

// What is open at the end of the data is closed, or stays on the stack.
static ps_value end_of_data(rip_context* ctx, scan_state& state) {
    if (state.depth == 0)
        return rip_status::ok;
    if (state.closes) {
        state.cut = true;
        // Closes one level. If more are open, scan_go_on brings scan() back here until none is
        // left; an outermost dictionary then still goes through stream_look.
        return close_unfinished(ctx, state);
    }
    while (state.depth > 0) {
        // The inner ones are pushed by scan_deliver. Just the outermost comes back as an object
        // and is pushed below, so what was read lies on the stack when the syntaxerror is
        // reported.
        const ps_value array = array_close(ctx, state, !state.pdf);
        if (array.is_error())
            return array;
        if (array.is_object() && failed(ps_push(ctx, array)))
            ps_unref(ctx, array);
    }
    return rip_status::syntaxerror;
}

static ps_value next_token(rip_context* ctx, scan_state& state) {
    file_body* f = state.file->body;
    const char_class* classes = ctx->scanner->classes;
    const uint8_t* p = f->ptr;
    const uint8_t* end = p + std::max<int64_t>(f->avail, 0);
    // The code 127 is passed over in PostScript. In PDF it falls to the end of this function and
    // is refused.
    while (p != end && (classes[*p] >= char_class::space || (*p == 127 && !state.pdf)))
        ++p;
    const std::optional<const uint8_t*> job_end = find_job_end(ctx, state, p);
    if (!job_end)
        return scan_more;
    // If the file stands elsewhere than the last scan left it, the program has read from it
    // itself, and zeros here may belong to that data.
    if (f->position() == ctx->scanner->position) // Zeros behind data that the program has read may fill these up.
        count_zeros(ctx, f, *job_end);
    f->take(*job_end - f->ptr);
    // The job ends before `p`, or the data does. The character that ends the job isn't taken, so
    // the next scan finds it again.
    if (*job_end != p || (p == end && state.ended)) {
        ctx->scanner->zeros = 0;
        return end_of_data(ctx, state);
    }
    if (p == end)
        return scan_more;
    if (f->standard_input)
        tell_of_lost_block(ctx, *p);
    uint8_t c = *p;
    switch (c) {
    case '+':
    case '-':
    case '.':
    case '0':
    case '1':
    case '2':
    case '3':
    case '4':
    case '5':
    case '6':
    case '7':
    case '8':
    case '9':
        // The first character is left for name_collect, as it belongs to the text. The cases below
        // take theirs before they go on.
        return name_begin(ctx, state, kind_number);
    case '/':
        f->take(1);
        return slash(ctx, state);
    case '%':
        state.text.clear();
        state.step = scan_step::comment;
        state.value = 0;
        return comment_collect(ctx, state);
    case '(':
        f->take(1);
        state.text.clear();
        state.step = scan_step::string;
        state.escape = escape_none;
        state.parentheses = 0;
        return string_collect(ctx, state);
    case '<':
        f->take(1);
        return scan_less(ctx, state);
    case '>':
        f->take(1);
        return scan_greater(ctx, state);
    case '[':
        f->take(1);
        // PostScript runs `[` and `]` as operators, so they are delivered as names. PDF arrays are
        // built here.
        return state.pdf ? open_construct(ctx, state, ps_mark) : scan_deliver(ctx, state, "["_xn);
    case ']':
        f->take(1);
        if (!state.pdf)
            return scan_deliver(ctx, state, "]"_xn);
        if (state.depth) {
            const ps_value array = array_close(ctx, state, false);
            // If the innermost thing open is a dictionary, the bracket is a stray one. With repair
            // on it is passed over, and the dictionary stays open.
            if (array != rip_status::unmatchedmark || !ctx->params.repair_broken_pdf)
                return array;
        }
        return refuse(ctx, state, "]");
    case '{':
        f->take(1);
        if (state.pdf && (state.depth || ctx->params.repair_broken_pdf)) // PDF has no procedures there.
            return refuse(ctx, state, "{");
        return open_construct(ctx, state, ps_mark);
    case '}':
        f->take(1);
        // Only PostScript builds procedures here. A brace without an open one is refused.
        return state.depth && !state.pdf ? array_close(ctx, state, true) : refuse(ctx, state, "}");
    default:
        break;
    }
    // A word within an open array or dictionary may be an operator that shows its end is missing.
    // If something is closed or more data is needed, the word stays in the file.
    if (state.content && state.depth && ctx->params.repair_broken_pdf && classes[c] == char_class::regular)
        if (const ps_value closed = close_before_operator(ctx, state, p, end); closed != ps_no_value)
            return closed;
    if (classes[c] == char_class::regular && !(state.pdf && c == 127))
        return name_begin(ctx, state, kind_executable);
    // Reached only while these codes are delimiters, see scanner_set_mode. As regular characters
    // they have begun a name above.
    if (c >= 128 && c < 150) {
        state.text.clear();
        state.wanted = 0;
        state.step = scan_step::binary;
        return scan_binary_token(ctx, state);
    }
    f->take(1);
    return refuse(ctx, state, {reinterpret_cast<const char*>(&c), 1});
}

// The next token (the caller's reference), 0 at the end of the data, an error, input_wait when there is no data yet, or
// again when a procedure was started that comes first.
static ps_value scan(rip_context* ctx, scan_state& state) {
    // A collector answers with a token, an error, scan_go_on or scan_more. Only the last one leads
    // to a refill, after which the same step runs again on the new bytes.
    for (;;) {
        ps_value token = rip_status::ok;
        switch (state.step) {
        case scan_step::between:
            token = next_token(ctx, state);
            break;
        case scan_step::name:
            token = name_collect(ctx, state);
            break;
        case scan_step::string:
            token = string_collect(ctx, state);
            break;
        case scan_step::hex:
            token = hex_collect(ctx, state);
            break;
        case scan_step::less:
            token = scan_less(ctx, state);
            break;
        case scan_step::slash:
            token = slash(ctx, state);
            break;
        case scan_step::greater:
            token = scan_greater(ctx, state);
            break;
        case scan_step::ascii85:
            token = ascii85_collect(ctx, state);
            break;
        case scan_step::comment:
            token = comment_collect(ctx, state);
            break;
        case scan_step::binary:
            token = scan_binary_token(ctx, state);
            break;
        case scan_step::stream:
            token = stream_look(ctx, state);
            break;
        }
        // Notes where the scanner stopped, for the comparison in next_token.
        if (state.file->body->standard_input)
            ctx->scanner->position = state.file->body->position();
        if (token == scan_go_on)
            continue;
        if (token != scan_more)
            return token;
        // Filling a file whose data come from a procedure may start that procedure. A changed top
        // of the execution stack shows it, and the caller has to let it run before it scans again.
        cont_frame* top = ctx->exec_top;
        ps_file* source = state.step == scan_step::ascii85 && state.pending ? ps_as_file(state.pending) : state.file;
        switch (ps_file_fill(ctx, source)) {
        case file_step::ready:
            break;
        case file_step::end:
            // The end isn't returned at once. The step runs once more with this set, so that a
            // name at the very end is finished and an open string is reported or closed.
            state.ended = true;
            break;
        case file_step::failed:
            return rip_status::ioerror;
        case file_step::wait:
            return ctx->exec_top != top ? rip_status::again : rip_status::input_wait;
        }
    }
}

// ----- executing files

static void frame_release(cont_frame* frame) {
    rip_context* ctx = frame->ctx;
    auto& local = frame->as<token_frame>();
    // The fields are emptied as they are released, so that nothing is released twice if this runs
    // again.
    ps_unref(ctx, std::exchange(local.last, rip_status::ok));
    state_free(ctx, std::exchange(local.state, nullptr));
    if (local.file) {
        ps_file* file = ps_as_file(local.file);
        // An encrypted part of a program leaves systemdict on the dictionary stack for the time it runs.
        if (!local.string && file->body->name == "eexec"_n && ctx->dstack.count > 3 &&
            ctx->dstack.top() == ctx->systemdict && failed(ps_dstack_pop(ctx)))
            return;
        // Standard input and files that have a filter don't carry the flag, see scan_push_file.
        if (frame->flags & frame_closes_file && !file->body->closed)
            (void)ps_file_close(ctx, file, true);
        ps_unref(ctx, std::exchange(local.file, rip_status::ok));
    }
    ps_unref(ctx, std::exchange(local.string, rip_status::ok));
}

static bool token_frame_cleanup(cont_frame* frame, cleanup_reason reason) {
    auto& local = frame->as<token_frame>();
    // A restore releases nothing here but asks whether the frame may stay: both its file and its
    // string have to survive.
    if (reason != cleanup_reason::restore) {
        frame_release(frame);
        return true;
    }
    return vm_object_survives_restore(frame->ctx, local.file) && vm_object_survives_restore(frame->ctx, local.string);
}

static ps_value token_frame_run(cont_frame* frame) {
    rip_context* ctx = frame->ctx;
    auto& local = frame->as<token_frame>();
    // The object returned last time has been executed by now, so the reference that kept it alive
    // can go.
    if (local.last)
        ps_unref(ctx, std::exchange(local.last, rip_status::ok));
    scan_state& state = *local.state;
    file_body* f = ps_as_file(local.file)->body;
    for (;;) {
        // Looked at before each token, as the file may have been closed since the last one. That
        // ends the program without an error.
        if (f->closed)
            return rip_status::ok;
        if (f->error)
            return rip_status::ioerror;
        ps_value token = scan(ctx, state);
        // Names go to the caller to be executed, and the frame runs again afterwards. Most other
        // tokens are operands and are pushed in this loop without leaving it.
        if (token.is_exec_name())
            return token;
        if (token.is_status()) {
            if (!token)
                filter_report_lost_end(ctx, ps_as_file(local.file));
            // The wait for input is left out, because the half-read token in the state has to go
            // on when the frame runs again.
            if (token.is_error() && token != rip_status::input_wait) { // a handler may let the program go on
                state.step = scan_step::between;
                state.depth = 0;
                state.text.clear();
                ps_unref(ctx, std::exchange(state.pending, rip_status::ok));
            }
            return token;
        }
        // Executable objects and operators are executed by the caller, with the reference kept in
        // local.last meanwhile. A procedure read from a file is an array, so it is pushed and not
        // run.
        if (token.is_object() && token.object()->type != type_array && token.object()->type != type_number &&
            token.object()->attributes & (attr_exec | attr_operator)) {
            local.last = token;
            return token;
        }
        if (token == ps_null.executable())
            continue;
        if (rip_status error = ps_push(ctx, token); failed(error)) {
            local.last = token;
            return error;
        }
    }
}

// Success is `again`, as the frame has yet to run. The frame then owns the references to file and
// string; on failure they stay with the caller. The state just points to the file and doesn't
// count a reference.
static rip_status token_frame_push(rip_context* ctx, ps_value file, ps_value string, uint32_t flags, ps_value marker) {
    scan_state* state = state_new(ctx);
    if (!state)
        return rip_status::VMerror;
    cont_frame* frame =
        ps_push_continuation(ctx, token_frame_run, token_frame_cleanup, flags, marker, sizeof(token_frame));
    if (!frame) {
        state_free(ctx, state);
        return rip_status::execstackoverflow;
    }
    state->file = ps_as_file(file);
    state->executes = true;
    state->skip_comments = frame->flags & frame_string;
    frame->as<token_frame>() = {file, string, rip_status::ok, state};
    return rip_status::again;
}

rip_status scan_push_file(rip_context* ctx, ps_object* file, ps_value marker) {
    if (!file->readable())
        return rip_status::invalidaccess;
    uint32_t flags = frame_tokens;
    file_body* body = static_cast<ps_file*>(file)->body;
    // Such a file is closed when its program ends or is left.
    if (body->kind == file_kind::plain && !body->standard_input)
        flags |= frame_closes_file;
    rip_status status = token_frame_push(ctx, file, rip_status::ok, flags, marker);
    // Counted after success, because a failed push leaves no frame that would release it.
    if (!failed(status))
        ps_ref(file);
    return status;
}

rip_status scan_push_string(rip_context* ctx, ps_string* string) {
    RETURN_IF_FAILED(ps_spend_on_items(ctx, uint64_t{2} * string->length)); // Its tokens are found anew each time.
    // Two references are needed: this one for the file made from the string, and the one below for
    // the frame.
    ps_ref(string);
    // A program may be closed to reading and still run (`executeonly`).
    const uint32_t attributes = std::exchange(string->attributes, string->attributes | attr_read);
    ps_value file = file_from_data_source(ctx, string, false);
    // Put back before the result is looked at, so that a failure doesn't leave the string
    // readable.
    string->attributes = attributes;
    if (file.is_error()) {
        ps_unref(ctx, string);
        return file.status();
    }
    ps_ref(string);
    rip_status status = token_frame_push(ctx, file, string, frame_tokens | frame_string, "@stringexec"_n);
    if (failed(status)) {
        ps_unref(ctx, file);
        ps_unref(ctx, string);
    }
    return status;
}

ps_value ps_current_file(rip_context* ctx) {
    // Frames that run strings are passed over, so a string executed from a file still gets that
    // file. The file is returned without a new reference.
    for (cont_frame* frame = ctx->exec_top; frame; frame = frame->next)
        if (frame->flags & frame_tokens && !(frame->flags & frame_string))
            return frame->as<token_frame>().file;
    return ps_null;
}

// ----- token

// The operand has been scanned: replaces it by [rest] token true, or by false.
static rip_status token_finish(rip_context* ctx, ps_file* file, ps_value token) {
    // Takes over the reference to the token. The operand still lies on the stack, and its own
    // reference is kept until the end.
    ps_value operand = *ctx->op;
    if (!token) {
        if (ps_is_file(operand)) {
            filter_report_lost_end(ctx, file);
            (void)ps_file_close(ctx, file, false);
        }
        *ctx->op = ps_false;
        ps_unref(ctx, operand);
        return rip_status::ok;
    }
    // Room for both further results is made first, so that the stack isn't left half changed.
    if (rip_status error = ps_ostack_reserve(ctx, 2); failed(error)) {
        ps_unref(ctx, token);
        return error;
    }
    if (ps_is_string(operand)) {
        auto* string = operand.as<ps_string>();
        // For `(abc def)` the scan takes `abc` and the blank. 3 of 7 bytes are left, so the rest
        // begins at 4 and the stack gets (def), abc and true. The clamp keeps a negative count
        // from becoming a huge size.
        auto rest = static_cast<size_t>(std::clamp<int64_t>(file->body->avail, 0, string->length));
        ps_string* tail = ps_string_subrange(ctx, string, string->length - rest, rest);
        if (!tail) {
            ps_unref(ctx, token);
            return rip_status::VMerror;
        }
        *ctx->op++ = tail;
    }
    *ctx->op = token;
    *++ctx->op = ps_true;
    ps_unref(ctx, operand);
    return rip_status::ok;
}

// A `token` whose file has to wait goes on in a frame.
static ps_value token_wait_run(cont_frame* frame) {
    rip_context* ctx = frame->ctx;
    auto& local = frame->as<token_frame>();
    // The state still holds what was read before the wait. The operand lies on the stack all the
    // while, so a procedure that ran in between may have removed it, which is checked below.
    ps_value token = scan(ctx, *local.state);
    if (token == rip_status::input_wait || token == rip_status::again)
        return token;
    if (token.is_error() || !ps_has_operands(ctx, 1)) {
        ctx->error_object = "token"_n;
        return token.is_error() ? token : ps_value(rip_status::stackunderflow);
    }
    return token_finish(ctx, ps_as_file(local.file), token);
}

static rip_status op_token(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    ps_value operand = *ctx->op;
    bool string = ps_is_string(operand);
    if (!string && !ps_is_file(operand))
        return rip_status::typecheck;
    if (!operand.object()->readable())
        return rip_status::invalidaccess;
    // This reference goes to the file made from a string, or is the one to the operand itself.
    // `held` releases the file on each way out, unless a frame takes it over.
    ps_value file = ps_ref(operand);
    if (string) {
        file = file_from_data_source(ctx, operand, false);
        if (file.is_error()) {
            ps_unref(ctx, operand);
            return file.status();
        }
    }
    ps_holder held(ctx, file);
    file_body* body = ps_as_file(file)->body;
    if (body->error)
        return rip_status::ioerror;
    // A closed file gives false like one at its end.
    if (body->closed)
        return token_finish(ctx, ps_as_file(file), rip_status::ok);
    scan_state* state = state_new(ctx);
    if (!state)
        return rip_status::VMerror;
    state->file = ps_as_file(file);
    state->skip_comments = true;
    const int64_t start = body->position();
    ps_value token = scan(ctx, *state);
    // The work is charged by the bytes read, so that taking a string apart token by token isn't
    // free.
    if (string)
        static_cast<void>(ps_spend_on_items(ctx, static_cast<uint64_t>(body->position() - start)));
    if (token == rip_status::input_wait || token == rip_status::again) {
        bool beneath = token == rip_status::again; // the source's own procedure runs first
        // For `again` the procedure's frame is already on the execution stack, so this one is put
        // under it. For a wait it goes on top.
        auto* push = beneath ? ps_insert_continuation : ps_push_continuation;
        cont_frame* frame = push(ctx, token_wait_run, token_frame_cleanup, 0, "token"_n, sizeof(token_frame));
        if (!frame) {
            state_free(ctx, state);
            return rip_status::execstackoverflow;
        }
        // The frame now owns the file and the state, so the state isn't freed here.
        frame->as<token_frame>() = {held.release(), rip_status::ok, rip_status::ok, state};
        return rip_status::again;
    }
    rip_status status = token.is_error() ? token.status() : token_finish(ctx, ps_as_file(file), token);
    state_free(ctx, state);
    return status;
}

// ----- other drivers

static ps_value scan_at_once(rip_context* ctx, scan_state& state) {
    ps_value token;
    // Goes on asking until the data is there, since these callers have no frame that could wait.
    do
        token = scan(ctx, state);
    while (token == rip_status::input_wait);
    return token;
}

// A wrong token leaves its text and what it has begun on the operand stack. This takes them off.
static ps_value scan_cleanly(rip_context* ctx, scan_state& state) {
    const int operands = ps_operand_count(ctx);
    const ps_value token = scan_at_once(ctx, state);
    if (token.is_error() && ps_operand_count(ctx) > operands)
        ps_pop(ctx, ps_operand_count(ctx) - operands);
    return token;
}

ps_value ps_scan_token(rip_context* ctx, ps_file* file, scan_mode mode) {
    scan_state* state = state_new(ctx);
    if (!state)
        return rip_status::VMerror;
    // The file is borrowed: neither this function nor state_free releases it.
    state->file = file;
    state->pdf = mode != scan_mode::postscript;
    state->content = mode == scan_mode::pdf_content;
    state->skip_comments = true;
    // In a content stream, what a failed token leaves on the operand stack stays there for the
    // caller.
    const ps_value token = mode == scan_mode::pdf_content ? scan_at_once(ctx, *state) : scan_cleanly(ctx, *state);
    state_free(ctx, state);
    return token;
}

ps_value pdf_scan_dict_until(rip_context* ctx, ps_file* file, std::string_view keyword) {
    // For the reader, which ends the data at the keyword, so that a dictionary that isn't closed
    // can't run on into what follows.
    ps_ref(file);
    ps_value reader = subfile_decode_new(ctx, file, 0, keyword);
    if (reader.is_error()) {
        ps_unref(ctx, file);
        return reader;
    }
    ps_holder held(ctx, reader);
    ps_value token = ps_scan_token(ctx, ps_as_file(reader), scan_mode::pdf);
    if (ps_is_dict(token))
        return token;
    // Another kind of value is released. Whatever the scan's own error was, the answer is
    // syntaxerror.
    ps_unref(ctx, token);
    return rip_status::syntaxerror;
}

// Says which object a string belongs to, as its decryption needs the numbers. A number of -1 turns
// the decryption off, see value_scan.
struct object_key {
    pdf_security* security;
    int32_t number, generation;
};

// Where the data of an object end.
struct value_end {
    bool within_value = false;   // The value was closed there.
    bool within_comment = false; // A stream's data may follow that comment.
};

// Reads the value of an object from the file, or from a reader of it (the caller's reference). With `closes`, a value
// within which the data ends is closed there.
static ps_value value_scan(rip_context* ctx, ps_value reader, const object_key& key, bool closes = false,
                           value_end* end = nullptr) {
    const ps_holder held(ctx, reader);
    scan_state* state = state_new(ctx);
    if (!state)
        return rip_status::VMerror;
    state->file = ps_as_file(reader);
    state->pdf = true;
    state->skip_comments = true;
    state->security = key.number == -1 ? nullptr : key.security;
    state->number = key.number;
    state->generation = key.generation;
    state->closes = closes;
    const ps_value token = scan_cleanly(ctx, *state);
    // Read before the state is freed, which resets it.
    if (end)
        *end = {state->cut, state->in_comment};
    state_free(ctx, state);
    return token;
}

// Does the file go on with what may follow an object: another one, or the cross-references?
static bool is_after_object(rip_context* ctx, ps_file* file) {
    int c;
    // Skips white space and numbers, so that for `12 0 obj` the word `obj` is compared.
    do
        c = ps_file_getc(ctx, file);
    while (c >= 0 && (is_digit(static_cast<char>(c)) || ctx->scanner->classes[c] >= char_class::space));
    std::string word;
    // The longest of the words has nine letters. Ten are read at most, which is enough to tell a
    // longer word from it.
    for (; c >= 'a' && c <= 'z' && word.size() < 10; c = ps_file_getc(ctx, file))
        word += static_cast<char>(c);
    // Without a word, just the end of the file counts as the end of the object.
    return word.empty() ? c < 0 : word == "obj" || word == "xref" || word == "trailer" || word == "startxref";
}

// Reads an object again from its start, which has the word `endobj` within a string, a name or a comment. Returns 0 if
// it isn't one, and leaves the file behind that word.
static ps_value value_around_endobj(rip_context* ctx, ps_file* file, int64_t start, const object_key& key) {
    constexpr int64_t farthest = 1 << 16; // A string without an end would reach to the end of the file.
    const int64_t end = ps_file_tell(file);
    // If what follows looks like the next object, the word did end this one, and a second reading
    // would find nothing better.
    if (!is_after_object(ctx, file) && !failed(ps_file_seek(ctx, file, start))) {
        ps_ref(file);
        // With an empty keyword the reader doesn't stop at `endobj`, just after 65536 bytes.
        const ps_value reader = subfile_decode_new(ctx, file, farthest, {});
        if (reader.is_error())
            ps_unref(ctx, file);
        else if (const ps_value token = value_scan(ctx, reader, key); token && !token.is_error())
            return token;
    }
    // The second reading has moved the file, so it goes back behind the word.
    const rip_status status = ps_file_seek(ctx, file, end);
    return failed(status) ? status : rip_status::ok;
}

// Reads the value from the data up to the first `endobj`. If that gives an error or nothing, or
// was cut within the value or a comment, the word may have stood within the object, and it is read
// again without that bound.
static ps_value value_before_endobj(rip_context* ctx, ps_file* file, const object_key& key) {
    const int64_t start = ps_file_tell(file);
    ps_ref(file);
    const ps_value reader = subfile_decode_new(ctx, file, 0, "endobj");
    if (reader.is_error()) {
        ps_unref(ctx, file);
        return reader;
    }
    value_end cut;
    // Only with repair on is a value closed where its data ends. Otherwise a cut one gives an
    // error, which leads to the second reading as well.
    const ps_value token = value_scan(ctx, reader, key, ctx->params.repair_broken_pdf, &cut);
    if (token && !token.is_error() && !cut.within_value && !cut.within_comment)
        return token;
    if (cut.within_value && ps_file_length(ctx, file) == 0) {
        // An object that the file's end cuts off is no use: an older one of its number may be whole.
        ps_unref(ctx, token);
        return rip_status::syntaxerror;
    }
    const ps_value whole = value_around_endobj(ctx, file, start, key);
    // The second reading found nothing, so the first result stands, be it a closed value or an
    // error.
    if (!whole)
        return token;
    ps_unref(ctx, token);
    return whole;
}

ps_value pdf_scan_object(rip_context* ctx, ps_file* file, pdf_security* security, int32_t number, int32_t generation,
                         bool bounded) {
    const object_key key{security, number, generation};
    // Unbounded, the value is read straight from the file, and the search for `endobj` is spared.
    // value_scan releases the reference that is added here.
    const ps_value object =
        bounded ? value_before_endobj(ctx, file, key) : value_scan(ctx, ps_ref(ps_value(file)), key);
    if (object == rip_status::VMerror)
        mem_note_refusal(ctx);
    return object;
}

const operator_row scanner_operators[] = {{"token", op_token}, {}};

} // namespace rip
