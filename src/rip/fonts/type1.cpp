// Type 1 and Type 2 fonts whose charstrings lie in CharStrings.
#include "rip/fonts/charstrings.h"
#include "rip/fonts/dictprograms.h"
#include "rip/fonts/entries.h"

namespace rip {

program_listing::program_listing(rip_context* ctx, glyph_program* program, ps_value first, ps_value second)
    : context(ctx), held_first(ctx, ps_ref(first)), held_second(ctx, ps_ref(second)),
      place(ctx->fonts->programs.emplace(std::pair{first.bits, second.bits}, program)) {}

program_listing::~program_listing() {
    if (context->fonts) // At the context's end the list goes before the last dictionaries.
        context->fonts->programs.erase(place);
}

namespace {

class type1_program final : public glyph_program {
public:
    type1_program(rip_context* ctx, const ps_dict* font, ps_dict* strings, glyph_program* numbered)
        : charstrings(ctx, font), listing(ctx, this, strings, font_entry(font, "Private"_n)), glyphs(strings),
          base(numbered), units(base ? base->units_per_em() : units_of_font_matrix(font)) {
        from_job = !running_own_resource(ctx);
        charstrings.glyph_named = [this](ps_value name) { return string_bytes(ps_dict_get(glyphs, name)); };
        if (base) {
            ++base->uses;
            description = *base->describe(ctx);
            charstrings.values = description.font.top.priv;
            return;
        }
        describe_dictionary(ctx, font, description.font);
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
    program_kind kind() const override { return program_kind::charstrings; }

    const program_description* describe(rip_context* ctx) override {
        const auto letter = [&](char c) {
            const ps_value name = ps_name_intern(ctx, std::string_view(&c, 1));
            return name.is_name() && ps_is_string(ps_dict_get(glyphs, name)) ? glyph_of_charstring(name) : 0;
        };
        if (!base && !std::exchange(letters_measured, true))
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
    font_bytes charstring(uint32_t glyph) const {
        return string_bytes(ps_dict_get(glyphs, ps_name_of_index(glyph - first_named_glyph)));
    }

    program_listing listing;
    const ps_dict* glyphs; // held by the listing
    glyph_program* base;   // counted, or null
    float units;
    program_description description;
    bool letters_measured = false;
    charstring_workspace work;
};

} // namespace

rip_status type1_program_of(rip_context* ctx, ps_dict* font, glyph_program* base, glyph_program*& program) {
    ps_dict* glyphs = font_dict_entry(font, "CharStrings"_n);
    if (!glyphs)
        return rip_status::invalidfont;
    const std::vector<float> weights = font_weight_vector(font);
    program = program_listing::find<type1_program>(ctx, glyphs, font_entry(font, "Private"_n),
                                                   [&](type1_program& p) { return p.charstrings.masters == weights; });
    if (!program)
        program = new type1_program(ctx, font, glyphs, base);
    return rip_status::ok;
}

} // namespace rip
