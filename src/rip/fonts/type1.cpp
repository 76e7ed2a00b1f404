// Type 1 and Type 2 fonts whose charstrings lie in CharStrings.
#include "rip/fonts/charstrings.h"
#include "rip/fonts/dictprograms.h"
#include "rip/fonts/entries.h"
#include "rip/fonts/masters.h"

#include <algorithm>
#include <utility>

namespace rip {

// The bits of the two values are the key under which programs are looked up for sharing. Both
// values are held as long as the entry stands, since the bits of an object that has gone could
// come up again for another one.
program_listing::program_listing(rip_context* ctx, glyph_program* program, ps_value first, ps_value second)
    : context(ctx), held_first(ctx, ps_ref(first)), held_second(ctx, ps_ref(second)),
      place(ctx->fonts->programs.emplace(std::pair{first.bits, second.bits}, program)) {}

// Erases by place and not by key, because programs that differ only in what `fits` compares stand
// under the same key.
program_listing::~program_listing() {
    if (context->fonts) // At the context's end the list goes before the last dictionaries.
        context->fonts->programs.erase(place);
}

namespace {

// Draws glyphs from a font's CharStrings dictionary, and hands those below first_named_glyph to
// another program, `base`, if there is one. The number of a named glyph is the index of its name
// plus first_named_glyph, and its charstring is looked up in the dictionary anew each time.
class type1_program final : public glyph_program {
public:
    type1_program(rip_context* ctx, const ps_dict* font, ps_dict* strings, glyph_program* numbered)
        : charstrings(ctx, font), listing(ctx, this, strings, font_entry(font, "Private"_n)), glyphs(strings),
          base(numbered), units(base ? base->units_per_em() : units_of_font_matrix(font)) {
        from_job = !running_own_resource(ctx);
        calls_postscript = charstrings.has_own_procedures();
        charstrings.glyph_named = [this](ps_value name) { return string_bytes(ps_dict_get(glyphs, name)); };
        // With a base, its description and private values stand for both kinds of glyphs, and the
        // dictionary's own entries aren't described. The use counted here is given back by the
        // destructor.
        if (base) {
            ++base->uses;
            description = *base->describe(ctx);
            charstrings.values = description.font.top.priv;
            return;
        }
        describe_dictionary(ctx, font, description.font);
        // The matrix is made from `units` so that it fits the scale that draw() passes on: 1000
        // units give 0.001.
        description.font.top.font_matrix = {1 / units, 0, 0, 1 / units, 0, 0};
        description.font.top.priv = charstrings.values;
        estimate_from_zones(description);
    }
    ~type1_program() override { program_release(base); }

    bool draw(rip_context* ctx, uint32_t glyph, outline_builder& out, device_point& advance) override {
        if (is_numbered(glyph))
            return base && base->draw(ctx, glyph, out, advance);
        return charstrings.draw(work, charstring(glyph), units, out, advance);
    }
    float units_per_em() const override { return units; }

    std::optional<charstring_call> open_call(uint32_t glyph) override {
        // Numbered glyphs never report a call. For the others the charstring is tried with the
        // answers gathered so far, which charstring() hands over first.
        if (is_numbered(glyph))
            return std::nullopt;
        return answers.open_call(glyph, [&] { charstrings.try_out(work, charstring(glyph)); });
    }
    void answer_call(uint32_t glyph, std::vector<double> results) override { answers.add(glyph, std::move(results)); }

    void forget_glyphs() override {
        glyph_program::forget_glyphs();
        // This still refers to the answers of the glyph that ran last, so it is reset before they
        // are cleared.
        charstrings.answers = nullptr;
        answers.clear();
    }

    program_kind kind() const override { return program_kind::charstrings; }

    const program_description* describe(rip_context* ctx) override {
        const auto letter = [&](char c) {
            const ps_value name = ps_name_intern(ctx, std::string_view(&c, 1));
            return name.is_name() && ps_is_string(ps_dict_get(glyphs, name)) ? glyph_of_charstring(name) : 0;
        };
        // std::exchange comes last, so the flag is set only when measuring really starts. It is
        // set before the letters are measured, so a call of describe() from there returns the
        // description as it stands.
        if (!base && !calls_postscript && !std::exchange(letters_measured, true))
            estimate_from_letters(ctx, *this, letter, description);
        return &description;
    }
    bool export_glyph(rip_context* ctx, uint32_t glyph, exported_glyph& out, std::optional<float> width) override {
        if (is_numbered(glyph))
            return base && base->export_glyph(ctx, glyph, out, width);
        return charstrings.flatten(work, charstring(glyph), width, out);
    }

    dict_charstrings charstrings;

private:
    static bool is_numbered(uint32_t glyph) { return glyph < first_named_glyph; }
    // Also hands the glyph's answers to `charstrings`.
    font_bytes charstring(uint32_t glyph) {
        charstrings.answers = answers.of(glyph);
        return string_bytes(ps_dict_get(glyphs, ps_name_of_index(glyph - first_named_glyph)));
    }

    program_listing listing;
    const ps_dict* glyphs; // held by the listing
    glyph_program* base;   // counted, or null
    float units;
    program_description description;
    bool letters_measured = false;
    program_answers answers;
    charstring_workspace work;
};

// A font with $Emu imitates another one, and must say which. False: it doesn't.
bool read_fitting(const ps_dict* font, std::optional<t1_width_fitting>& fitting) {
    const ps_value marks = font_entry(font, "$Emu"_n), widths = font_entry(font, "Widths"_n);
    // Index 7 is the highest one read below, so a shorter array counts as no imitation: `fitting`
    // stays empty and the font is still good.
    if (!ps_is_array(marks) || marks.as<ps_array>()->length < 8)
        return true;
    t1_width_fitting& own = fitting.emplace();
    const ps_value letter_case = font_entry(font, "$Case"_n), figures = font_entry(font, "$Figs"_n);
    float weights[3], place[2];
    if (!ps_get_float(numbered_entry(marks, 0), &weights[0]) || !ps_get_float(numbered_entry(marks, 3), &weights[1]) ||
        !ps_get_float(numbered_entry(marks, 7), &weights[2]) ||
        !ps_get_float_array(font_entry(font, "Weights"_n), place, 2) || !letter_case.is_int() || !figures.is_int() ||
        !ps_is_array(widths) || widths.as<ps_array>()->length > 1024)
        return false;
    own.weights = {weights[0], weights[1], weights[2]};
    own.boldness = place[0];
    own.letter_case = static_cast<int>(letter_case.integer());
    own.figures = static_cast<int>(figures.integer());
    own.widths.resize(widths.as<ps_array>()->length);
    return ps_get_float_array(widths, own.widths.data(), static_cast<int>(own.widths.size()));
}

bool has_strings(const ps_dict* glyphs) {
    return glyphs &&
           std::ranges::any_of(*glyphs, [](const dict_entry& e) { return e.used() && ps_is_string(e.value); });
}

} // namespace

rip_status charstring_program_of(rip_context* ctx, ps_dict* font, glyph_program*& program) {
    if (rip_status status = cff_font_follow_weights(ctx, font); failed(status))
        return status;
    ps_dict* glyphs = font_dict_entry(font, "CharStrings"_n);
    const ps_value holder = font_entry(font, "CFF"_n);
    glyph_program* base = holder.is_object(type_font) ? holder.as<font_record>()->program : nullptr;
    // A CharStrings without a single string adds nothing to the base, which then serves as the
    // font's program itself, with one more use counted for the caller.
    if (base && !has_strings(glyphs)) {
        program = base;
        ++base->uses;
        return rip_status::ok;
    }
    std::optional<t1_width_fitting> fitting;
    if (!glyphs || !read_fitting(font, fitting))
        return rip_status::invalidfont;
    // Fonts that imitate others share their charstrings, but not their outlines.
    const std::vector<float> weights = font_weight_vector(font);
    // The dictionaries are the same by the key already, but the weights can still differ. A
    // fitting on either side rules out sharing.
    const auto fits = [&](type1_program& p) {
        return p.charstrings.weight_vector == weights && !p.charstrings.fitting && !fitting;
    };
    program = program_listing::find<type1_program>(ctx, glyphs, font_entry(font, "Private"_n), fits);
    if (!program) {
        auto* made = new type1_program(ctx, font, glyphs, base);
        made->charstrings.fitting = std::move(fitting);
        program = made;
    }
    return rip_status::ok;
}

} // namespace rip
