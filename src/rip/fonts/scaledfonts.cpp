// The dictionaries that scalefont and makefont return. Jobs ask for the same few again and again, so they are kept.
#include "rip/fonts/scaledfonts.h"

#include "rip/fonts/operators.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace rip {

namespace {

constexpr size_t most_scaled_fonts = 1024;
constexpr int most_levels = 5; // of composite fonts within each other

ps_value transformed(rip_context* ctx, ps_dict* dict, const rip_matrix& m, int level);

// Composite descendants take part in the scaling; base fonts stay as they are.
rip_status scale_descendants(rip_context* ctx, const ps_dict* source, entry_writer& font, const rip_matrix& m,
                             int level) {
    const ps_value list = font_entry(source, "FDepVector"_n);
    const auto is_composite = [](ps_value v) {
        return ps_is_dict(v) && font_of_dict(v.as<ps_dict>()) && font_of_dict(v.as<ps_dict>())->record->composite;
    };
    if (!ps_is_array(list) || level >= most_levels || std::ranges::none_of(*list.as<ps_array>(), is_composite))
        return rip_status::ok;
    ps_array* scaled = font.array("FDepVector"_n, list.as<ps_array>()->length);
    for (uint32_t i = 0; scaled && i < scaled->length; ++i) {
        const ps_value old = list.as<ps_array>()->items[i];
        const ps_value made = is_composite(old) ? transformed(ctx, old.as<ps_dict>(), m, level + 1) : ps_ref(old);
        if (made.is_error())
            return made.status();
        scaled->items[i] = made;
    }
    return rip_status::ok;
}

ps_value derive(rip_context* ctx, ps_dict* dict, const rip_matrix& m, const rip_matrix& product, int level) {
    font_record* record = font_of_dict(dict)->record;
    ps_dict* copy = ps_dict_new(ctx, dict->count + 2, dict->attributes & attr_global);
    ps_holder held(ctx, copy);
    rip_status status = copy ? ps_dict_copy_into(ctx, dict, copy) : rip_status::VMerror;
    entry_writer font(ctx, copy, status);
    const rip_matrix before = font_matrix_entry(dict, "ScaleMatrix"_n).value_or(identity_matrix);
    rip_matrix scale;
    mtx_concat(scale, before, m);
    font.matrix("FontMatrix"_n, product);
    font.matrix("ScaleMatrix"_n, scale);
    // Only scaled fonts name their original: a font that held itself would never be freed.
    if (mtx_is_identity(before) || !font_dict_entry(dict, "OrigFont"_n))
        font.put("OrigFont"_n, ps_ref(ps_value(dict)));
    if (!failed(status) && record->composite)
        if (const rip_status scaled = scale_descendants(ctx, dict, font, m, level); failed(scaled))
            return scaled;
    if (!failed(status))
        status = font_attach(ctx, copy, record, product);
    return failed(status) ? ps_value(status) : held.release();
}

ps_value transformed(rip_context* ctx, ps_dict* dict, const rip_matrix& m, int level) {
    const font_instance* font = font_of_dict(dict);
    if (!font)
        return rip_status::invalidfont;
    rip_matrix product;
    mtx_concat(product, font->matrix, m);
    auto& known = ctx->fonts->scaled;
    const std::pair key{font->record, std::bit_cast<std::array<uint32_t, 6>>(product)};
    // A job can write into the matrix of the font that it has got. The others still want the one that they ask for.
    if (const auto found = known.find(key);
        found != known.end() && font_matrix_entry(found->second, "FontMatrix"_n) == product)
        return ps_ref(ps_value(found->second.get()));
    const ps_value made = derive(ctx, dict, m, product, level);
    if (made.is_error())
        return made;
    if (known.size() >= most_scaled_fonts)
        known.clear();
    known.try_emplace(key, ps_share(ctx, made.as<ps_dict>()));
    return made;
}

} // namespace

const rip_matrix& font_defined_matrix(const ps_dict* font) {
    const font_instance* original = font_of_dict(font_dict_entry(font, "OrigFont"_n));
    return (original ? original : font_of_dict(font))->matrix;
}

double font_unit_for_type3(const ps_dict* font) {
    const rip_matrix& m = font_defined_matrix(font);
    const double scale = std::sqrt(std::fabs(double{m.a} * m.d - double{m.b} * m.c));
    return scale > 0 ? std::pow(10.0, std::clamp(std::round(std::log10(scale)), -4.0, 0.0)) : 1;
}

ps_value font_transformed(rip_context* ctx, ps_dict* dict, const rip_matrix& m) {
    constexpr uint64_t per_font = 50; // Looking for a known one takes several steps of a program.
    static_cast<void>(rip_spend(ctx, per_font));
    return transformed(ctx, dict, m, 0);
}

void font_restore_notice(rip_context* ctx, bool global) {
    if (!ctx->fonts)
        return;
    std::erase_if(ctx->fonts->scaled,
                  [ctx](const auto& item) { return !vm_object_survives_restore(ctx, item.second.get()); });
    // The outermost restore also takes names away.
    const auto survives = [ctx](ps_value name) { return vm_object_survives_restore(ctx, name); };
    if (!global) {
        font_forget_restored_glyphs(ctx);
        return;
    }
    std::erase_if(ctx->fonts->encodings, [&](const auto& item) {
        return !survives(ps_value::from_bits(item.first)) ||
               (item.second && !std::ranges::all_of(*item.second, survives));
    });
    font_forget_job_glyphs(ctx);
}

} // namespace rip
