// Fits TrueType glyphs to the pixels of one size by running the instructions that fonts bring along.
//
// Everything is done upright, in 1/64 pixels, with a scale for each axis; turned and mirrored text gets its matrix
// afterwards.
//
// Three kinds of program run on one stack machine. The font program defines functions, once. The CVT program runs for
// each size and adjusts the control values. Each glyph's program then starts from a copy of what that has left (the
// members named size_...), and moves points along the freedom vector until their distances, measured along the
// projection vector, fit the grid.
#pragma once

#include "rip/fonts/truetype/font.h"

#include <array>

namespace rip {

// A position, a distance or, in 2.14, a direction.
struct tt_vector {
    int32_t x = 0, y = 0;
};

class tt_hinter {
public:
    // The font must outlive the hinter. Its font program runs at once.
    explicit tt_hinter(const tt_font& font);

    // Sets the pixels for each font unit, by axis. The CVT program runs when they change.
    void set_size(double x, double y);
    // Draws the outline in pixels, with the glyph's origin at 0. Returns false if the glyph or its program is damaged.
    bool draw(uint32_t glyph, glyph_shape& out);
    bool usable() const { return works; } // True while the font program and the CVT program are sound.

private:
    struct point {
        // `design` is in font units; `before` is the unhinted position and `now` the current one.
        tt_vector design, before, now;
        bool on_curve = false, last = false, touched_x = false, touched_y = false, twilight = false, metric = false;
    };
    using zone = std::vector<point>;
    struct place {
        font_bytes program;
        size_t at = 0;
    };
    struct frame {
        place back, start;
        int32_t left; // The function is to run this many more times.
    };
    enum class round_state : uint8_t { half_grid, grid, double_grid, down, up, off, super };
    struct graphics_state {
        tt_vector projection{0x4000, 0}, freedom{0x4000, 0}, dual{0x4000, 0};
        double step[2] = {1, 0}; // This is how far points go for a distance of 1.
        // These are the reference points and the zone pointers. Zone 0 is the twilight zone, and zone 1 is the glyph.
        uint32_t rp[3] = {}, zp[3] = {1, 1, 1};
        int32_t loop = 1, minimum = 64, cut_in = 68, single_cut_in = 0, single_value = 0;
        int32_t delta_base = 9, delta_shift = 3;
        int32_t period = 64, phase = 0, threshold = 0;
        round_state rounding = round_state::grid;
        bool auto_flip = true, still = false; // While `still` is set, points don't move.
    };

    bool run(font_bytes program);
    bool step(uint8_t op);
    bool load(uint32_t glyph, int level);
    bool load_parts(font_bytes data, int level);
    bool instruct(font_bytes program, bool composite);
    tt_vector scaled(tt_vector v) const;

    // These carry out instructions, and return false when the program is broken.
    bool font_instruction(uint8_t op);
    bool vector_instruction(uint8_t op);
    bool state_instruction(uint8_t op);
    bool stack_instruction(uint8_t op);
    bool flow_instruction(uint8_t op);
    bool storage_instruction(uint8_t op);
    bool arithmetic_instruction(uint8_t op);
    bool flip_instruction(uint8_t op);
    bool absolute_move(uint8_t op);
    void count_work(size_t amount);
    bool push_bytes(size_t count, int width);
    bool skip();
    bool skip_branch(bool to_else);
    bool define(bool function);
    bool call(const place& body, int32_t times);
    bool jump(int32_t offset);
    void set_vectors(tt_vector v, bool projection, bool freedom);
    bool line_vector(uint8_t op);
    bool point_instruction(uint8_t op);
    bool measure(uint8_t op);
    bool relative_move(uint8_t op);
    bool cvt_move(uint8_t op);
    bool interpolate_points();
    void interpolate_untouched(bool x);
    bool shift(uint8_t op);
    bool intersect();
    bool deltas(uint8_t op);
    void super_round(uint32_t how, int32_t grid);

    void push(int32_t v);
    int32_t pop();
    bool enough();
    point* at(int zp, int32_t index);
    point* at_or_spare(int zp, int32_t index);
    void displace(point& p, double distance, const double (&along)[2]) const;
    void move(point& p, int32_t distance) const;
    void touch(point& p) const;
    int32_t project(tt_vector v) const { return dot(v, gs.projection); }
    int32_t round(int32_t v, bool position = false) const;
    int32_t single_width() const;
    int32_t at_least_minimum(int32_t d, int32_t designed) const;
    int32_t ppem() const;
    double stretch() const;
    int32_t cvt_value(int32_t index) const;
    int32_t design_distance(const point& a, const point& b, bool from_design) const;
    static int32_t dot(tt_vector a, tt_vector b);

    const tt_font& font;
    double scale_x = 0, scale_y = 0; // One font unit is this many 1/64 pixels.
    graphics_state gs, size_gs;
    zone twilight, size_twilight, glyph, *zones[2];
    point spare;
    size_t room = 0; // This is how many points the font needs at most.
    std::vector<int32_t> stack, storage, size_storage, cvt, size_cvt;
    std::vector<place> functions;
    std::array<place, 256> definitions;
    std::vector<frame> calls;
    place here;
    size_t instruction = 0;        // The running instruction began here.
    int steps = 0, parts_left = 0; // The steps are those of the glyph, or of the program that runs for itself.
    bool works = true, failed = false, sized = false, assembled = false;

    tt_vector phantoms[4];
    std::vector<tt_point> raw;
};

} // namespace rip
