// PostScript text in the making: a page's body, a resource's definition, or the frame of the document.
#pragma once

#include "rip/graphics/matrix.h"
#include "rip/kernel/value.h"

#include <concepts>
#include <functional>
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace rip {

struct md5_ctx;
struct ps_file;

// The job's one temporary file, which takes what texts don't keep in memory. It is opened when it is first needed.
class xlat_spool {
public:
    struct extent {
        int64_t at, length;
    };

    xlat_spool(rip_context* context, std::string file_prefix, int64_t text_memory)
        : ctx(context), memory_limit(static_cast<size_t>(text_memory)), prefix(std::move(file_prefix)) {}
    xlat_spool(const xlat_spool&) = delete;
    xlat_spool& operator=(const xlat_spool&) = delete;

    rip_status store(std::string_view bytes, extent& place);
    rip_status read(extent place, std::string& bytes);
    void release(extent place);

    rip_context* const ctx;
    const size_t memory_limit; // One text keeps at most about this many bytes in memory.

private:
    std::string prefix;
    ps_owner<ps_file*> file;
    int64_t end = 0, in_use = 0;
    std::multimap<int64_t, int64_t> holes; // Released extents are found here by their length.
};

// ----- what `<<` writes beside plain text and integers

// Writes a number with at most this many decimals, and with two more if it is below 0.1.
struct xlat_number {
    double value;
    int decimals = 3;
    bool blank = true; // A blank follows the number.
};
// Writes a number with six significant digits, and no blank after it.
struct xlat_real {
    double value;
};
// Writes an array of such numbers.
struct xlat_reals {
    std::span<const float> values;
};
// These three write literals. They take any bytes: nothing in them can end the token.
struct xlat_name {
    std::string_view text;
};
struct xlat_string {
    std::string_view bytes;
    bool raw = false; // Bytes outside ASCII are not escaped.
};
struct xlat_hex {
    std::string_view bytes;
};
// Writes text within a comment, where it has to stay on its line.
struct xlat_comment {
    std::string_view text;
};

// Returns the number that an interpreter reads when the value is written as an element of a matrix.
double xlat_matrix_element(double value);
int xlat_matrix_decimals(double value);

// A text that grows at its end, and moves to the spool when it gets long. Writing reports no errors: the first one is
// kept for `status`.
class xlat_text {
public:
    xlat_text() = default; // Such a text stays in memory.
    explicit xlat_text(xlat_spool& overflow) : spool(&overflow) {}
    xlat_text(xlat_text&& other) noexcept { *this = std::move(other); }
    xlat_text& operator=(xlat_text&& other) noexcept;
    ~xlat_text() { clear(); }

    xlat_text& operator<<(std::string_view text) {
        tail.append(text);
        if (spool && tail.size() > spool->memory_limit)
            park();
        return *this;
    }
    xlat_text& operator<<(char c) {
        tail.push_back(c);
        return *this;
    }
    template<std::integral Integer> xlat_text& operator<<(Integer value) {
        return scaled(static_cast<int64_t>(value), 0);
    }
    xlat_text& operator<<(xlat_number number);
    xlat_text& operator<<(xlat_real real);
    xlat_text& operator<<(xlat_reals reals);
    xlat_text& operator<<(const rip_matrix& m);
    xlat_text& operator<<(xlat_name name);
    xlat_text& operator<<(xlat_string string);
    xlat_text& operator<<(xlat_hex hex);
    xlat_text& operator<<(xlat_comment comment);
    xlat_text& operator<<(const xlat_text& other);
    xlat_text& scaled(int64_t value, int digits); // This writes value / 10^digits.
    [[gnu::format(printf, 2, 3)]] xlat_text& format(const char* pattern, ...);
    // Appends the other text, which is left empty. What it has in the spool is not copied.
    void splice(xlat_text& other);

    size_t column() const;
    // Begins a new line when this one has grown beyond the column.
    void wrap(size_t longest) {
        if (column() > longest)
            *this << '\n';
    }
    int64_t size() const { return parked + std::ssize(tail); }
    std::string_view view() const { return tail; } // Only a text that stays in memory has it all here.
    void clear();
    // Moves what is in memory to the spool.
    void park();

    rip_status status() const { return error; }
    void fail(rip_status status);

    // Hands the bytes over in pieces, until `take` fails.
    rip_status read(const std::function<rip_status(std::string_view)>& take) const;
    void add_to_digest(md5_ctx& md5);

private:
    xlat_spool* spool = nullptr;
    std::vector<xlat_spool::extent> extents;
    int64_t parked = 0;
    std::string tail; // These bytes follow the extents.
    rip_status error = rip_status::ok;
};

} // namespace rip
