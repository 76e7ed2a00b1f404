// Writes a glyph as a Type 1 charstring.
#pragma once

#include "rip/fonts/cff/flatten.h"

namespace rip {

// Flex becomes two curves. A change of hints calls the standard subroutines 4 and 3, which drop the old ones, and the
// new ones follow in the charstring itself: so a font needs no more subroutines when it gets more glyphs.
class t1_writer final : public t2_listener {
public:
    void stem(bool vertical, int32_t edge, int32_t width) override;
    void mask(bool counter, font_bytes bits) override;
    void move(t2_point to) override;
    void line(t2_point to) override;
    void curve(t2_point first, t2_point second, t2_point to) override;
    void close() override;

    // Returns the charstring, not yet encrypted.
    byte_buffer finish(float width);

private:
    // Coordinates are in hundredths of a unit. Points are rounded before their offsets are taken, so outlines don't
    // drift.
    struct point {
        int64_t x = 0, y = 0;
    };
    struct hint {
        bool vertical;
        int64_t edge, width;
    };

    point step_to(t2_point to);
    void write_hint(const hint& stem);

    std::vector<hint> stems;
    byte_buffer body;
    point at;
    bool has_hints = false; // True once a set of hints has been written.
};

// Returns the five subroutines that every Type 1 font begins with, not yet encrypted.
std::span<const byte_buffer> t1_standard_subroutines();

} // namespace rip
