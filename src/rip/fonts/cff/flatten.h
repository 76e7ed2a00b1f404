// Type 2 charstrings taken apart and put together again: what is left when subroutines are followed, arithmetic and
// blends are worked out and accents are merged with their letters.
#pragma once

#include "rip/fonts/cff/opcodes.h"
#include "rip/fonts/cff/writer.h"

#include <optional>
#include <span>

namespace rip {

// An absolute position in charstring units, as 16.16 numbers.
struct t2_point {
    int32_t x = 0, y = 0;

    bool operator==(const t2_point&) const = default;
};

// A listener is told of a glyph in the charstring's order. All stems come first, the horizontal ones before the
// vertical ones.
class t2_listener {
public:
    // `edge` is absolute. The widths -20 and -21 (as 16.16) mark ghost stems.
    virtual void stem(bool vertical, int32_t edge, int32_t width) = 0;
    // A mask has one bit for each stem, in the order in which they were told. The highest bit comes first.
    virtual void mask(bool counter, font_bytes bits) = 0;
    virtual void move(t2_point to) = 0; // A move is told only when a segment follows it.
    virtual void line(t2_point to) = 0;
    virtual void curve(t2_point first, t2_point second, t2_point to) = 0;
    // A flex is two curves that may be drawn as a line when they are flatter than `depth` hundredths of a pixel
    // (16.16).
    virtual void flex(std::span<const t2_point, 6> points, int32_t /* depth */) {
        curve(points[0], points[1], points[2]);
        curve(points[3], points[4], points[5]);
    }
    virtual void close() = 0; // This ends each subpath. The current point stays.

protected:
    ~t2_listener() = default;
};

// Both run a charstring for the listener. They return the glyph's width, or nothing when the charstring is damaged.
std::optional<float> t2_walk(const cff_font& font, uint32_t glyph, t2_listener& listener);
std::optional<float> t2_walk(font_bytes charstring, const cff_private& values, t2_listener& listener);

// This listener writes what it is told as a self-contained Type 2 charstring.
class t2_writer final : public t2_listener {
public:
    void stem(bool vertical, int32_t edge, int32_t width) override;
    void mask(bool counter, font_bytes bits) override;
    void move(t2_point to) override;
    void line(t2_point to) override;
    void curve(t2_point first, t2_point second, t2_point to) override;
    void flex(std::span<const t2_point, 6> points, int32_t depth) override;
    void close() override {}

    // Returns the charstring, with its width written against the default and nominal widths of `values`.
    byte_buffer finish(float width, const cff_private& values);

    // With this, a counter mask that repeats the one before it is left out.
    bool drops_repeated_counter_masks = false;

private:
    struct hint {
        int32_t edge, width;
    };

    t2_point step_to(t2_point to);
    void add(charstring_op op, charstring_op continued_by, std::initializer_list<int32_t> operands);
    void end_operator();
    void write_stems(byte_buffer& out, bool vertical) const;

    std::vector<hint> stems[2]; // The horizontal stems come first, then the vertical ones.
    byte_buffer body, last_counter_mask;
    t2_point at;
    charstring_op open_op{}; // This operator's operands are being written.
    charstring_op next_op{}; // A segment of this kind can be added to the open operator.
    int operands = 0;        // The open operator has this many operands so far.
    bool masked = false;     // True once a hintmask has been written.
};

} // namespace rip
