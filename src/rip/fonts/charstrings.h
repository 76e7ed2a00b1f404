// The charstrings under one Private dictionary: of a Type 1 or Type 2 font, or of one part of a CIDFont.
#pragma once

#include "rip/fonts/cff/fitting.h"
#include "rip/fonts/cff/hints.h"
#include "rip/fonts/cff/type1.h"
#include "rip/fonts/cff/type2.h"
#include "rip/fonts/description.h"
#include "rip/fonts/program.h"

namespace rip {

struct ps_dict;
struct user_params;

// The scratch space for drawing charstrings. A program keeps one for all its glyphs.
struct charstring_workspace {
    t1_converter converter;
    t2_machine machine;
    t2_hints hints;
    glyph_shape shape;

    // Call this before each glyph: it brings what the job's user parameters say about hints.
    void follow(const user_params& params);
};

// The results of OtherSubrs that a font defines itself, for the calls of one glyph in their order. They are PostScript
// procedures, which a charstring can't wait for. So the glyph stops at the first call that has no results yet, the
// interpreter runs the procedure, and the glyph runs again from its start.
struct charstring_answers {
    std::vector<std::vector<double>> results;
    size_t used = 0;                     // This many results have been handed out in the current run.
    std::optional<charstring_call> open; // The glyph has stopped at this call.
};

// The answers that the glyphs of a program have got so far, by glyph number.
class program_answers {
public:
    // Returns null if the glyph's procedures were not asked yet.
    charstring_answers* of(uint32_t glyph) {
        const auto known = by_glyph.find(glyph);
        return known == by_glyph.end() ? nullptr : &known->second;
    }
    // Returns the next call that the interpreter has to make for a glyph. `try_out` runs the glyph with what there is.
    template<class TryOut> std::optional<charstring_call> open_call(uint32_t glyph, const TryOut& try_out) {
        constexpr size_t most_calls = 256; // Each one runs the glyph again from its start.
        const auto [place, is_new] = by_glyph.try_emplace(glyph);
        if (is_new || place->second.open)
            try_out();
        return place->second.results.size() < most_calls ? place->second.open : std::nullopt;
    }
    void add(uint32_t glyph, std::vector<double> results) { by_glyph[glyph].results.push_back(std::move(results)); }
    void clear() { by_glyph.clear(); }

private:
    std::unordered_map<uint32_t, charstring_answers> by_glyph;
};

class dict_charstrings final : t1_font {
public:
    // `font` has the Private dictionary, and tells the kind of the charstrings by its FontType.
    dict_charstrings(rip_context* ctx, const ps_dict* font);

    // Both take a charstring as it lies in the font. `draw` appends its outline to `out`; `units` is the em in
    // charstring units. `flatten` writes it as a Type 2 charstring that calls no subroutines, with `width`, if given,
    // in place of its own.
    bool draw(charstring_workspace& work, font_bytes charstring, float units, outline_builder& out,
              device_point& advance);
    bool flatten(charstring_workspace& work, font_bytes charstring, std::optional<float> width, exported_glyph& out);
    // Runs a glyph only to find the call that it stops at; see `answers`.
    void try_out(charstring_workspace& work, font_bytes charstring);
    bool has_own_procedures() const;

    cff_private values;
    std::optional<t1_width_fitting> fitting;
    // These are the answers for the glyph that runs next. If it is null, the font's own OtherSubrs don't run.
    charstring_answers* answers = nullptr;
    std::vector<float> weight_vector;
    // A CIDFont finds its subroutines through this. If it is empty, they are in Subrs.
    std::function<font_bytes(int number)> binary_subroutine;
    // This finds the parts of accented letters. It may be empty.
    std::function<font_bytes(ps_value name)> glyph_named;

private:
    byte_buffer subroutine(int number) override;
    byte_buffer standard_glyph(int code) override;
    own_call call_own(int number, std::span<const double> arguments, std::vector<double>& results) override;
    ps_value own_procedure(int number) const;
    void interpret_language_group();
    void index_subroutines(ps_value list, byte_buffer& bytes, cff_index& index) const;
    bool run(charstring_workspace& work, font_bytes charstring, t2_hints* hints, device_point& advance);

    rip_context* context;
    ps_holder private_dict;             // It is 0 if the font has none.
    std::optional<int32_t> given_group; // This is the LanguageGroup. CJKBadHints decides what it means.
    bool type2;
    int skip; // This is lenIV, the number of random bytes that begin each charstring.
    // Type 2 charstrings call their subroutines through an INDEX.
    byte_buffer local_bytes, global_bytes, component;
    cff_index global_subrs;
};

// Copies the names, FontInfo values and box of a font dictionary, which `restore` may take away later.
void describe_dictionary(rip_context* ctx, const ps_dict* font, cff_build& to);
// Returns the units per em that a FontMatrix suggests, or 1000 where the matrix has clearly been scaled.
float units_of_font_matrix(const ps_dict* font);

} // namespace rip
