#include "rip/translator/text_out.h"

#include "rip/kernel/digest.h"
#include "rip/kernel/file.h"
#include "rip/kernel/numbers.h"

#include <algorithm>
#include <atomic>
#include <charconv>
#include <cmath>
#include <cstdarg>
#include <limits>
#include <utility>

namespace rip {
namespace {

constexpr size_t longest_string = 65535;
constexpr int most_decimals = 12;

bool is_printable(char c) { return c >= ' ' && c <= '~'; }

bool is_balanced(std::string_view text) {
    int depth = 0;
    for (const char c : text) {
        depth += (c == '(') - (c == ')');
        if (depth < 0)
            return false;
    }
    return depth == 0;
}

void append_octal(std::string& text, char c) {
    const auto byte = static_cast<uint8_t>(c);
    text += {'\\', static_cast<char>('0' + (byte >> 6)), static_cast<char>('0' + (byte >> 3 & 7)),
             static_cast<char>('0' + (byte & 7))};
}

double power_of_ten(int exponent) {
    static constexpr double powers[] = {1, 1e1, 1e2, 1e3, 1e4, 1e5, 1e6, 1e7, 1e8, 1e9, 1e10, 1e11, 1e12};
    return powers[exponent];
}

int decimals_of(xlat_number number) {
    return std::min(number.decimals + (std::fabs(number.value) < 0.1 ? 2 : 0), most_decimals);
}

} // namespace

// ----- the spool

rip_status xlat_spool::store(std::string_view bytes, extent& place) {
    // A few forms that repeat each other could fill the disk.
    RETURN_IF_FAILED(rip_spend(ctx, bytes.size() * platform::work_budget::per_byte));
    if (!file) {
        static std::atomic<uint64_t> count; // Instances may share the temporary device.
        const ps_value opened = ps_file_open_temp(ctx, prefix + "jx-" + std::to_string(++count));
        if (!ps_is_file(opened))
            return opened.status();
        file = {ctx, ps_as_file(opened)};
    }
    place = {end, std::ssize(bytes)};
    if (const auto hole = holes.lower_bound(place.length); hole == holes.end()) {
        end += place.length;
    } else {
        place.at = hole->second;
        if (hole->first > place.length)
            holes.emplace(hole->first - place.length, place.at + place.length);
        holes.erase(hole);
    }
    in_use += place.length;
    RETURN_IF_FAILED(ps_file_seek(ctx, file, place.at));
    RETURN_IF_FAILED(ps_file_write(ctx, file, bytes));
    return ps_file_flush(ctx, file);
}

rip_status xlat_spool::read(extent place, std::string& bytes) {
    bytes.resize(static_cast<size_t>(place.length));
    return ps_file_seek_read(ctx, file, place.at, bytes.data(), place.length);
}

void xlat_spool::release(extent place) {
    holes.emplace(place.length, place.at);
    in_use -= place.length;
    if (in_use == 0) {
        holes.clear();
        end = 0;
    }
}

// ----- numbers

int xlat_matrix_decimals(double value) {
    int decimals = 4;
    for (double size = std::fabs(value); size > 0 && size < 1 && decimals < most_decimals; size *= 10)
        ++decimals;
    return decimals;
}

double xlat_matrix_element(double value) {
    const double scale = power_of_ten(decimals_of({value, xlat_matrix_decimals(value)}));
    return std::round(value * scale) / scale;
}

xlat_text& xlat_text::scaled(int64_t value, int digits) {
    char text[24];
    tail.append(text, format_scaled(text, value, digits));
    return *this;
}

xlat_text& xlat_text::operator<<(xlat_number number) {
    constexpr double largest = INT32_MAX;
    if (std::isnan(number.value)) {
        fail(rip_status::rangecheck);
        number.value = 0;
    }
    const int decimals = std::fabs(number.value) > 1e6 ? 0 : decimals_of(number);
    scaled(std::llround(std::clamp(number.value, -largest, largest) * power_of_ten(decimals)), decimals);
    return number.blank ? *this << ' ' : *this;
}

xlat_text& xlat_text::operator<<(xlat_real real) {
    constexpr double largest = std::numeric_limits<float>::max();
    const double value = std::clamp(real.value, -largest, largest);
    if (std::isnan(value) || value == 0)
        return *this << xlat_number{value, 0, false};
    char text[32];
    tail.append(text, std::to_chars(text, std::end(text), value, std::chars_format::general, 6).ptr);
    return *this;
}

xlat_text& xlat_text::operator<<(xlat_reals reals) {
    *this << '[';
    for (size_t i = 0; i < reals.values.size(); ++i) {
        if (i > 0)
            *this << (i % 12 == 0 ? '\n' : ' ');
        *this << xlat_real{reals.values[i]};
    }
    return *this << ']';
}

xlat_text& xlat_text::operator<<(const rip_matrix& m) {
    *this << '[';
    for (const float element : {m.a, m.b, m.c, m.d, m.tx, m.ty})
        *this << xlat_number{element, xlat_matrix_decimals(element)};
    return *this << ']';
}

xlat_text& xlat_text::format(const char* pattern, ...) {
    char text[512];
    va_list arguments;
    va_start(arguments, pattern);
    fail(rip_vsnprintf(text, sizeof text, pattern, arguments));
    va_end(arguments);
    return *this << std::string_view(text);
}

// ----- literals

xlat_text& xlat_text::operator<<(xlat_name name) {
    const auto is_regular = [](char c) {
        return is_printable(c) && std::string_view(" ()<>[]{}/%").find(c) == std::string_view::npos;
    };
    if (!name.text.empty() && std::ranges::all_of(name.text, is_regular))
        return *this << '/' << name.text;
    *this << '(';
    for (const char c : name.text)
        if (is_printable(c) && c != '(' && c != ')' && c != '\\')
            tail += c;
        else
            append_octal(tail, c);
    return *this << ")cvn";
}

xlat_text& xlat_text::operator<<(xlat_string string) {
    if (string.bytes.size() > longest_string)
        fail(rip_status::limitcheck);
    const bool balanced = is_balanced(string.bytes);
    tail += '(';
    for (const char c : string.bytes) {
        if (c == '\r' || c == '\n') {
            tail += c == '\r' ? "\\r" : "\\n";
        } else if (c == '\\' || (!balanced && (c == '(' || c == ')'))) {
            tail += {'\\', c};
        } else if (is_printable(c) || string.raw) {
            tail += c;
        } else {
            append_octal(tail, c);
        }
    }
    return *this << ")";
}

xlat_text& xlat_text::operator<<(xlat_hex hex) {
    constexpr size_t bytes_per_line = 39;
    for (size_t i = 0; i < hex.bytes.size(); ++i) {
        const auto byte = static_cast<uint8_t>(hex.bytes[i]);
        if (i > 0 && i % bytes_per_line == 0)
            *this << "\n";
        tail += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
    }
    return *this;
}

xlat_text& xlat_text::operator<<(xlat_comment comment) {
    for (const char c : comment.text) {
        if (is_printable(c))
            tail += c;
        else if (static_cast<uint8_t>(c) < ' ')
            tail += ' ';
        else
            append_octal(tail, c);
    }
    return *this;
}

// ----- whole texts

xlat_text& xlat_text::operator=(xlat_text&& other) noexcept {
    clear();
    spool = other.spool;
    extents = std::exchange(other.extents, {});
    parked = std::exchange(other.parked, 0);
    tail = std::exchange(other.tail, {});
    error = std::exchange(other.error, rip_status::ok);
    return *this;
}

xlat_text& xlat_text::operator<<(const xlat_text& other) {
    fail(other.read([this](std::string_view piece) {
        *this << piece;
        return error;
    }));
    return *this;
}

void xlat_text::splice(xlat_text& other) {
    if (other.extents.empty() || spool != other.spool) {
        *this << other;
    } else {
        park();
        extents.insert(extents.end(), other.extents.begin(), other.extents.end());
        other.extents.clear();
        parked += other.parked;
        tail = other.tail;
        fail(other.error);
    }
    other.clear();
}

size_t xlat_text::column() const { return tail.size() - (tail.rfind('\n') + 1); }

void xlat_text::clear() {
    for (const xlat_spool::extent& place : extents)
        spool->release(place);
    extents.clear();
    parked = 0;
    tail.clear();
    error = rip_status::ok;
}

void xlat_text::park() {
    if (!spool || tail.empty())
        return;
    xlat_spool::extent place{};
    fail(spool->store(tail, place));
    if (place.length > 0)
        extents.push_back(place);
    parked += std::ssize(tail);
    std::string().swap(tail);
}

void xlat_text::fail(rip_status status) {
    if (failed(status) && !failed(error))
        error = status;
}

rip_status xlat_text::read(const std::function<rip_status(std::string_view)>& take) const {
    RETURN_IF_FAILED(error);
    std::string piece;
    for (const xlat_spool::extent& place : extents) {
        RETURN_IF_FAILED(spool->read(place, piece));
        RETURN_IF_FAILED(take(piece));
    }
    return tail.empty() ? rip_status::ok : take(tail);
}

void xlat_text::add_to_digest(md5_ctx& md5) {
    fail(read([&md5](std::string_view piece) {
        md5_update(&md5, piece.data(), piece.size());
        return rip_status::ok;
    }));
}

} // namespace rip
