// Runs Type 2 charstrings: the one way in which CFF, CID-keyed and (converted) Type 1 glyphs become outlines.
#pragma once

#include "rip/fonts/cff/opcodes.h"
#include "rip/fonts/cff/reader.h"
#include "rip/fonts/shape.h"

#include <functional>
#include <span>
#include <vector>

namespace rip {

class t2_hints;
class t2_listener;
struct design_vectors;

// What a charstring may refer to beside its Private DICT.
struct t2_surroundings {
    const cff_index* global_subrs = nullptr;
    // This finds the parts of accented letters by their codes in StandardEncoding. It may be empty.
    std::function<font_bytes(uint32_t code)> standard_glyph;
    std::span<const float> weights; // These weigh the masters of a multiple-master font.
    // This runs one of the font's OtherSubrs. The procedure's results replace its arguments, in the order in which
    // `pop` takes them. Returns false if the glyph can't go on. Without a function the arguments are handed back.
    std::function<bool(int number, std::vector<double>& arguments)> call_procedure = {};
};

class t2_machine {
public:
    // Draws a glyph in the font's units or, with hints, in device pixels. Returns false if it is damaged; what was
    // drawn so far stays.
    bool draw(const cff_font& font, uint32_t glyph, glyph_shape& out, t2_hints* hints = nullptr);
    // Draws a charstring that is no part of a CFF font.
    bool draw(font_bytes charstring, const cff_private& values, glyph_shape& out, t2_hints* hints = nullptr,
              const t2_surroundings& around = {});
    // Runs a charstring that stands in a DICT on the DICT's operands, and returns how many bytes it took.
    size_t blend(font_bytes program, const cff_record& record, double* operands, int& count, int most);
    // Runs a subroutine that works out design vectors. Returns false if it is damaged.
    bool run_design_program(font_bytes code, const cff_private& values, const cff_index& global_subrs,
                            design_vectors& vectors);

    float advance = 0;               // This is the last glyph's advance, in the font's units.
    t2_listener* listener = nullptr; // A listener is told of the glyph in place of the shape (flatten.h).
    bool measures_only = false;      // A glyph ends as soon as its advance is known.

private:
    static constexpr int stack_size = 192; // The format's limit is 48, which some fonts exceed.

    bool execute(font_bytes code, int depth);
    bool read_number(int first, font_bytes& code);
    bool hint_operator(charstring_op op, font_bytes& code);
    bool path_operator(charstring_op op);
    bool call(const cff_index& subroutines, int depth);
    bool escape(escaped_op op);
    bool accents();
    bool component(uint32_t code, int32_t from_x, int32_t from_y);
    void take_width(bool given);
    bool stems(bool vertical);
    bool arithmetic(escaped_op op);
    bool stack_operator(escaped_op op);
    void move_vector(bool stores);
    bool blend_top(int results);
    bool call_procedure();
    void flex(const int32_t (&d)[12], int32_t depth);

    void move(int32_t dx, int32_t dy);
    void line(int32_t dx, int32_t dy);
    void curve(int32_t dx1, int32_t dy1, int32_t dx2, int32_t dy2, int32_t dx3, int32_t dy3);
    void begin_segment();
    void close();
    device_point place(int32_t px, int32_t py) const;
    void push(int32_t v) {
        if (count < stack_size)
            stack[count++] = v;
        else
            overflow = true;
    }
    int32_t pop() { return count ? stack[--count] : 0; }

    // These hold while one glyph is drawn.
    const t2_surroundings* font = nullptr;
    const cff_private* priv = nullptr;
    const cff_index* global = nullptr;
    std::span<const float> weights;
    design_vectors* design = nullptr; // This is set while a program works the vectors out.
    glyph_shape* shape = nullptr;
    t2_hints* hints = nullptr;
    int32_t x = 0, y = 0; // The current point is in 16.16, as all numbers here are.
    device_point at;
    int steps = 0, stem_count = 0;
    uint32_t seed = 0;
    bool width_known = false, moving = false, open = false, done = false, in_accent = false, program = false,
         overflow = false, hints_muted = false;

    int count = 0;
    int32_t stack[stack_size];
    std::vector<int32_t> transient, returned; // `pop` takes the results of OtherSubrs from the end of `returned`.
};

// Runs a charstring that stands in a DICT, as t2_machine::blend does.
size_t t2_run_dict(font_bytes program, const cff_record& record, double* operands, int& count, int most);

} // namespace rip
