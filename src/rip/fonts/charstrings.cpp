// Type 1 charstrings are turned into Type 2, and then drawn as those of font files are.
#include "rip/fonts/charstrings.h"

#include "rip/fonts/cff/flatten.h"
#include "rip/fonts/encodings.h"
#include "rip/fonts/entries.h"
#include "rip/fonts/masters.h"

#include <algorithm>

namespace rip {

namespace {

// What a Private dictionary says about hints.
cff_private private_values(const ps_dict* priv) {
    // Converted Type 1 charstrings are drawn with these values too, so the nominal width starts as
    // the converter's own constant. The constructor replaces it for Type 2 fonts.
    cff_private p;
    p.nominal_width = t1_converter::nominal_width;
    const auto number = [&](ps_value key, float usual) {
        return std::clamp(font_real_entry(priv, key, usual), -32000.0F, 32000.0F);
    };
    // Adds the numbers of an array to `values` and passes over other items. With a `unit` of 65536
    // the results are 16.16 fixed point: 50.5 becomes 3309568. The limit of 32000 keeps this
    // within an int32_t, as 32000 * 65536 is 2097152000.
    const auto list = [&](auto& values, ps_value key, float unit) {
        const ps_value v = font_entry(priv, key);
        float one;
        if (ps_is_array(v))
            for (ps_value item : *v.as<ps_array>())
                if (ps_get_float(item, &one))
                    values.push(static_cast<int32_t>(std::clamp(one, -32000.0F, 32000.0F) * unit));
    };
    list(p.blue_values, "BlueValues"_n, 1);
    list(p.other_blues, "OtherBlues"_n, 1);
    list(p.family_blues, "FamilyBlues"_n, 1);
    list(p.family_other_blues, "FamilyOtherBlues"_n, 1);
    list(p.stem_snap_h, "StemSnapH"_n, 65536);
    list(p.stem_snap_v, "StemSnapV"_n, 65536);
    short_list<int32_t, 12> standard;
    list(standard, "StdHW"_n, 65536);
    p.std_hw = standard[0];
    // Without this reset, the StdVW value would be appended behind that of StdHW, and element 0
    // would still be the horizontal one.
    standard = {};
    list(standard, "StdVW"_n, 65536);
    p.std_vw = standard[0];
    p.blue_scale = number("BlueScale"_n, p.blue_scale);
    p.blue_shift = static_cast<int32_t>(number("BlueShift"_n, 7));
    p.blue_fuzz = static_cast<int32_t>(number("BlueFuzz"_n, 1));
    p.expansion_factor = number("ExpansionFactor"_n, p.expansion_factor);
    p.force_bold = font_entry(priv, "ForceBold"_n).is_true();
    return p;
}

} // namespace

void charstring_workspace::follow(const user_params& params) {
    converter.finds_counters = !params.disable_counter_hint_generation;
    converter.has_edges_by_width = params.use_positive_t1_ghost_hints;
    hints.rounds_outer_edges = params.cjk_bad_hints;
}

// The order matters: the kind of charstrings decides the default of lenIV, and subroutines can
// only be decrypted once `skip` is known. A Type 1 font stops halfway, because `subroutine`
// fetches its subroutines one at a time during conversion.
dict_charstrings::dict_charstrings(rip_context* ctx, const ps_dict* font)
    : context(ctx), private_dict(ctx, ps_ref(ps_value(font_dict_entry(font, "Private"_n)))) {
    const ps_dict* priv = private_dict.get().as<ps_dict>();
    values = private_values(priv);
    if (int32_t group; ps_get_int(font_entry(priv, "LanguageGroup"_n), &group))
        given_group = group;
    interpret_language_group();
    type2 = font_int_entry(font, "FontType"_n, 1) == 2 || font_int_entry(font, "CharstringType"_n, 1) == 2;
    skip = font_int_entry(priv, "lenIV"_n, type2 ? -1 : 4);
    weight_vector = font_weight_vector(font);
    if (!type2)
        return;
    values.default_width = font_real_entry(priv, "defaultWidthX"_n, 0);
    values.nominal_width = font_real_entry(priv, "nominalWidthX"_n, 0);
    index_subroutines(font_entry(priv, "Subrs"_n), local_bytes, values.subrs);
    index_subroutines(font_entry(priv, "GlobalSubrs"_n), global_bytes, global_subrs);
}

// Runs again before each glyph, because CJKBadHints can change between glyphs while LanguageGroup
// stays as read. A font without LanguageGroup keeps the default group.
void dict_charstrings::interpret_language_group() {
    if (given_group)
        values.language_group = t1_language_group(*given_group, context->params.cjk_bad_hints);
}

// Decrypts all subroutines once and packs them into a CFF INDEX for the Type 2 machine. An INDEX
// counts its items in 16 bits, so a list of more than 65535 leaves `index` as it was.
void dict_charstrings::index_subroutines(ps_value list, byte_buffer& bytes, cff_index& index) const {
    if (!ps_is_array(list) || list.as<ps_array>()->length > 0xffff)
        return;
    std::vector<byte_buffer> items;
    for (ps_value v : *list.as<ps_array>())
        items.push_back(t1_decrypt(string_bytes(v), skip));
    cff_build_index(bytes, items);
    static_cast<void>(cff_index_read(bytes, 0, index));
}

// The check for negative numbers must come before the cast, which would turn -1 into 4294967295.
byte_buffer dict_charstrings::subroutine(int number) {
    if (number < 0)
        return {};
    if (binary_subroutine)
        return t1_decrypt(binary_subroutine(number), skip);
    const ps_value all = font_entry(private_dict.get().as<ps_dict>(), "Subrs"_n);
    return t1_decrypt(string_bytes(numbered_entry(all, static_cast<uint32_t>(number))), skip);
}

// Finds a component of an accented letter by its StandardEncoding code, for both kinds of
// charstrings. A name that the font lacks gives .notdef, while a code outside 0 to 255 gives no
// bytes.
byte_buffer dict_charstrings::standard_glyph(int code) {
    const encoding* standard = glyph_named ? encoding_named(context, "StandardEncoding"_n) : nullptr;
    if (!standard || code < 0 || code > 255)
        return {};
    const font_bytes found = glyph_named((*standard)[static_cast<size_t>(code)]);
    return t1_decrypt(found.empty() ? glyph_named(".notdef"_n) : found, skip);
}

// The converter of Type 1 charstrings knows what the OtherSubrs for flexes, hints, counters and multiple masters do.
// Returns 0 if the number is one of those, or if the font has no procedure for it.
ps_value dict_charstrings::own_procedure(int number) const {
    // In a Type 2 font, a procedure under one of the standard numbers counts as the font's own. An
    // empty procedure counts as none, so the interpreter isn't asked to run it.
    const bool is_standard = !type2 && t1_knows_procedure(number);
    const ps_value procedure =
        numbered_entry(font_entry(private_dict.get().as<ps_dict>(), "OtherSubrs"_n), static_cast<uint32_t>(number));
    const bool is_empty = ps_is_array(procedure) && procedure.as<ps_array>()->length == 0;
    return !is_standard && ps_is_procedure(procedure) && !is_empty ? procedure : rip_status::ok;
}

bool dict_charstrings::has_own_procedures() const {
    const ps_value all = font_entry(private_dict.get().as<ps_dict>(), "OtherSubrs"_n);
    for (uint32_t i = 0; ps_is_array(all) && i < all.as<ps_array>()->length; ++i)
        if (own_procedure(static_cast<int>(i)))
            return true;
    return false;
}

// Width fitting gets the first say. After that, calls are matched to recorded results by order
// alone: with two results, the first two calls are answered, and the third is noted in `open` and
// fails the run. Once its result is added, the rerun answers all three. This relies on a glyph
// making the same calls in each run.
t1_font::own_call dict_charstrings::call_own(int number, std::span<const double> arguments,
                                             std::vector<double>& results) {
    if (fitting && t1_width_fitting::knows(number)) {
        const std::optional<std::vector<double>> answer = fitting->call(number, arguments);
        results = answer.value_or(std::vector<double>());
        return answer ? own_call::answered : own_call::failed;
    }
    if (!answers || !own_procedure(number))
        return own_call::unknown;
    if (answers->used == answers->results.size()) {
        answers->open = {own_procedure(number), {arguments.begin(), arguments.end()}};
        return own_call::failed;
    }
    results = answers->results[answers->used++];
    return own_call::answered;
}

void dict_charstrings::try_out(charstring_workspace& work, font_bytes charstring) {
    device_point advance;
    static_cast<void>(run(work, charstring, nullptr, advance));
}

bool dict_charstrings::run(charstring_workspace& work, font_bytes charstring, t2_hints* hints, device_point& advance) {
    work.shape.clear();
    work.follow(context->params);
    interpret_language_group();
    const byte_buffer plain = t1_decrypt(charstring, skip);
    // Each run starts from the first recorded result. `open` is cleared so that afterwards it
    // names a call only if this run stopped at one.
    if (answers) {
        answers->used = 0;
        answers->open.reset();
    }
    if (type2) {
        // The machine gets a view of the bytes, so they are kept in a member; a local buffer would
        // be gone when the lambda returns. The next component overwrites this one.
        const auto standard = [this](uint32_t code) {
            component = standard_glyph(static_cast<int>(code));
            return font_bytes(component);
        };
        // An unknown call leaves the arguments as they are, and only a failed one returns false.
        const auto call = [this](int number, std::vector<double>& arguments) {
            std::vector<double> results;
            const own_call answer = call_own(number, arguments, results);
            if (answer == own_call::answered)
                arguments = std::move(results);
            return answer != own_call::failed;
        };
        const bool fine =
            work.machine.draw(plain, values, work.shape, hints, {&global_subrs, standard, weight_vector, call});
        advance = {work.machine.advance, 0};
        return fine;
    }
    weights = weight_vector;
    ideographic = values.language_group == 1;
    const bool fine = work.converter.convert(*this, plain);
    advance = {work.converter.width_x, work.converter.width_y};
    // `draw` stands before `fine`, so whatever the converter produced is drawn even when it
    // reported a failure.
    return work.machine.draw(work.converter.result(), values, work.shape, hints) && fine;
}

bool dict_charstrings::draw(charstring_workspace& work, font_bytes charstring, float units, outline_builder& out,
                            device_point& advance) {
    if (charstring.empty())
        return false;
    // With hints the outline comes out in device space already. `out` must be told so before the
    // replay, or it would transform the points a second time.
    t2_hints* hints = out.worth_fitting(units) ? work.hints.at_size(out.to_device()) : nullptr;
    const bool fine = run(work, charstring, hints, advance);
    out.note_language_group(values.language_group);
    if (hints)
        out.in_device_space();
    work.shape.replay(out);
    out.close();
    return fine;
}

bool dict_charstrings::flatten(charstring_workspace& work, font_bytes charstring, std::optional<float> width,
                               exported_glyph& out) {
    // The writer listens to the machine while the glyph runs without hints. It must be detached
    // afterwards, since it is a local object and the workspace's machine goes on to serve other
    // glyphs.
    t2_writer writer;
    device_point advance;
    work.machine.listener = &writer;
    const bool fine = !charstring.empty() && run(work, charstring, nullptr, advance);
    work.machine.listener = nullptr;
    out = {};
    out.advance = width.value_or(advance.x);
    out.data = writer.finish(out.advance, values);
    return fine;
}

void describe_dictionary(rip_context* ctx, const ps_dict* font, cff_build& to) {
    const ps_dict* info = font_dict_entry(font, "FontInfo"_n);
    to.name = font_text_entry(ctx, font, "CIDFontName"_n);
    if (to.name.empty())
        to.name = font_text_entry(ctx, font, "FontName"_n);
    to.version = font_text_entry(ctx, info, "version"_n);
    to.notice = font_text_entry(ctx, info, "Notice"_n);
    to.copyright = font_text_entry(ctx, info, "Copyright"_n);
    to.full_name = font_text_entry(ctx, info, "FullName"_n);
    to.family_name = font_text_entry(ctx, info, "FamilyName"_n);
    to.weight = font_text_entry(ctx, info, "Weight"_n);
    cff_record& top = to.top;
    top.fixed_pitch = font_entry(info, "isFixedPitch"_n).is_true();
    top.italic_angle = font_real_entry(info, "ItalicAngle"_n, 0);
    top.underline_position = font_real_entry(info, "UnderlinePosition"_n, top.underline_position);
    top.underline_thickness = font_real_entry(info, "UnderlineThickness"_n, top.underline_thickness);
    if (!ps_get_float_array(font_entry(font, "FontBBox"_n), top.bbox.data(), 4))
        top.bbox = {};
}

float units_of_font_matrix(const ps_dict* font) {
    const rip_matrix m = font_matrix_entry(font, "FontMatrix"_n).value_or(identity_matrix);
    // A scale of 0.001 gives 1000, and 1/2048 gives 2048. Unequal scales, or an em outside 250 to
    // 16384, give 1000. So does a missing FontMatrix, as the identity's scale of 1 is too large.
    const bool plausible = m.a == m.d && m.d >= 1.0F / 16384 && m.d <= 1.0F / 250;
    return plausible ? std::round(1 / m.d) : 1000;
}

} // namespace rip
