// Type 1 charstrings: turned into Type 2, so that one machine draws all.
#pragma once

#include "rip/fonts/cff/opcodes.h"
#include "rip/fonts/cff/writer.h"

#include <span>
#include <string_view>

namespace rip {

// Decrypts a charstring or subroutine (key 4330) or the private part of a file (55665), and drops the `skip` random
// bytes that it begins with. A negative `skip` means that the text is not encrypted.
byte_buffer t1_decrypt(font_bytes text, int skip, uint16_t key = 4330);
// Encrypts a text. The caller puts the random bytes in front of it.
byte_buffer t1_encrypt(font_bytes plain, uint16_t key = 4330);

// True for the OtherSubrs that mean the same in all fonts: those for flexes, hints, counters and multiple masters. The
// converter needs no procedure for them.
constexpr bool t1_knows_procedure(int number) { return number < 4 || (number >= 12 && number <= 28 && number != 26); }

// Returns the LanguageGroup that a font is hinted by: 1 for ideographs, and 0 for all other scripts. `other` tells
// whether a number beyond these two counts as 1.
constexpr uint8_t t1_language_group(int number, bool other) { return number == 1 || (number && other) ? 1 : 0; }

// A font gives the converter what a charstring refers to, decrypted. The result is empty if the font lacks it.
class t1_font {
public:
    virtual byte_buffer subroutine(int number) = 0;
    // Accented letters name their parts by StandardEncoding. A part that a subset lacks is .notdef.
    virtual byte_buffer standard_glyph(int code) = 0;
    // Calls an OtherSubr that the font has written for itself. The results come in the order in which `pop` takes them.
    enum class own_call : uint8_t { unknown, answered, failed };
    virtual own_call call_own(int /* number */, std::span<const double> /* arguments */,
                              std::vector<double>& /* results */) {
        return own_call::unknown;
    }

    std::span<const float> weights; // These weigh the masters of a multiple-master font.
    bool ideographic = false;       // With LanguageGroup 1, counter groups are found in the outline.

protected:
    ~t1_font() = default;
};

// The converter runs a charstring and writes its path to `body`, joining like segments into runs. Type 1 declares stems
// anywhere, but Type 2 wants them all at the start. So stems are collected, and each change of the set in force leaves
// a snapshot with its place in `body`. At the end the stems are written first, and a hintmask goes in at each snapshot.
class t1_converter {
public:
    static constexpr float nominal_width = 650; // The results are to be drawn with this nominalWidthX.

    // Converts a glyph. Returns false if it is damaged; the result then has what was drawn so far.
    bool convert(t1_font& font, font_bytes charstring);
    const byte_buffer& result() const { return out; }

    // A job may forbid to find counter groups in the outlines of ideographs. It may also say that horizontal stems with
    // a width of 20 or 21 units stand for a single edge, which they otherwise do only with a negative width.
    bool finds_counters = true, has_edges_by_width = false;

    float default_width = 0;
    float width_x = 0, width_y = 0; // This is the advance of the last glyph.

private:
    static constexpr int most_operands = 48, most_stems = 32;
    struct point {
        double x = 0, y = 0;
    };
    struct stem {
        double low, high;
        bool active = false;
        bool guessed_high = false; // The outline has shown only the lower edge so far.
        int order = 0;             // The stem has this place among those that are written.
    };
    struct snapshot {
        size_t at; // The hints change at this offset in `body`.
        uint32_t masks[2];
    };

    bool execute(font_bytes code, int depth);
    void count_work(size_t amount);
    void plain_operator(charstring_op op);
    bool escape(escaped_op op, int depth);
    bool other_subroutine(int number, int arguments);
    bool blend(size_t count, std::span<const double> arguments);
    bool calculate(int number, std::span<const double> arguments);
    bool accents(int depth);
    double top(int i = 0) const { return stack[stack.size() - 1 - static_cast<size_t>(i)]; }

    void add_stem(int axis, double low, double width);
    void three_stems(int axis);
    void take_snapshot();
    void begin_segment();
    void line(double dx, double dy);
    void curve(const double (&d)[6]);
    void flex(double height);
    void element(bool vertical, double at, double length);
    void end_subpath();
    void put(double v);
    void run(charstring_op op, std::initializer_list<double> operands, charstring_op state = charstring_op::none);
    void end_run();
    void finish();
    void read_listed_counters();
    void write_stems(bool with_masks);
    void write_counter_masks();
    void write_mask(charstring_op op, const uint32_t (&masks)[2]);

    t1_font* font = nullptr;
    byte_buffer body, out;
    std::vector<double> stack, results, transient;
    point at, written, origin, side, subpath, flex_start; // The Type 2 output stands at `written`.
    std::vector<point> flexed;
    std::vector<stem> stems[2]; // The horizontal stems come first, then the vertical ones.
    std::vector<snapshot> snapshots;
    std::vector<double> counter_data;
    std::vector<std::array<uint32_t, 2>> counter_groups;
    // In ideographs, this matches the edges of the current subpath with the stems of each axis.
    struct edge_search {
        uint32_t used = 0;
        int matched = -1;
        double matched_length = 0, free_at = 0, free_length = 0;
    } search[2];
    charstring_op open_op = charstring_op::none, run_state = charstring_op::none;
    int operands = 0, steps = 0;
    bool moving = false, flexing = false, after_flex = false, hints_changed = false, done = false, accent = false,
         own_counters = false; // Counter groups are not to be found in the outline.
};

} // namespace rip
