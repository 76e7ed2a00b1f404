/*
 * Gathers what a device needs in order to write a font into its output. One path reads names and
 * measures from the tables of an sfnt file. The other estimates them from the zones of a Private
 * DICT and then from drawn letters, in that order, because the letters fill only the heights that
 * are still 0. Glyphs are copied separately, together with the components that composite ones
 * refer to.
 */
#include "rip/fonts/description.h"

#include "rip/fonts/entries.h"
#include "rip/fonts/font.h"
#include "rip/fonts/program.h"
#include "rip/fonts/truetype/font.h"
#include "rip/graphics/path.h"

#include <algorithm>
#include <cmath>

namespace rip {

bool font_name_has_subset_tag(std::string_view name) {
    // At least one character must follow the plus sign, so a bare tag doesn't count.
    return name.size() > 7 && name[6] == '+' &&
           std::ranges::all_of(name.substr(0, 6), [](char c) { return c >= 'A' && c <= 'Z'; });
}

void describe_tables(const sfnt_file& file, program_description& to) {
    cff_build& font = to.font;
    font.notice = sfnt_text(file, sfnt_text_id::notice, false);
    font.family_name = sfnt_text(file, sfnt_text_id::family);
    font.full_name = sfnt_text(file, sfnt_text_id::full_name);
    font.version = sfnt_text(file, sfnt_text_id::version);

    const font_bytes head = file.table(sfnt_tag("head")), hhea = file.table(sfnt_tag("hhea")),
                     post = file.table(sfnt_tag("post"));
    const auto number = [](font_bytes table, size_t at) { return static_cast<float>(sbe16_at(table, at)); };
    // The divisions below rely on this being at least 1. With 2048 units, an ascender of 1900
    // becomes 1900 * 1000 / 2048, about 928.
    const auto units = static_cast<float>(std::max(be16_at(head, 18), 1U));
    font.top.font_matrix = {1 / units, 0, 0, 1 / units, 0, 0};
    font.top.bbox = {number(head, 36), number(head, 38), number(head, 40), number(head, 42)};
    // The angle is a signed 16.16 number. Without the cast to int32_t, the negative angle of a
    // face that leans right would become a huge positive one.
    font.top.italic_angle = static_cast<float>(static_cast<int32_t>(be32_at(post, 4))) / 65536;
    font.top.underline_position = number(post, 8);
    font.top.underline_thickness = number(post, 10);
    font.top.fixed_pitch = be32_at(post, 12) != 0;
    to.bold = be16_at(head, 44) & 1;
    to.ascent = number(hhea, 4) * 1000 / units;
    to.descent = number(hhea, 6) * 1000 / units;
}

// The flat edges of the top zones are, from above, the ascenders, the capitals and the small letters.
void estimate_from_zones(program_description& to) {
    const cff_record& dict = to.font.dicts.empty() ? to.font.top : to.font.dicts[0];
    const cff_private& values = dict.priv;
    const float scale = std::abs(dict.font_matrix.d) * 1000;
    std::vector<float> tops;
    // The first pair is the baseline zone, so the top zones start at index 2, with their lower
    // edges at even indices.
    for (int i = 2; i < values.blue_values.count; i += 2)
        tops.push_back(static_cast<float>(values.blue_values[i]) * scale);
    // With tops of 750, 700 and 500 the ascent is 750, the capitals 700 and the small letters 500.
    // With only 750 and 500 the capitals get 750 too.
    std::sort(tops.rbegin(), tops.rend());
    if (!tops.empty()) {
        to.ascent = tops[0];
        to.cap_height = tops.size() > 1 && tops[1] > 600 ? tops[1] : tops[0];
        to.x_height = tops.back() <= 600 ? tops.back() : 0;
    }
    // Zones in other_blues lie below the baseline, so their flat edge is the upper one, at odd
    // indices.
    int32_t lowest = values.blue_values[0];
    for (int i = 1; i < values.other_blues.count; i += 2)
        lowest = std::min(lowest, values.other_blues[i]);
    to.descent = static_cast<float>(lowest) * scale;
    to.stem_h = static_cast<float>(values.std_hw) / 65536 * scale;
    to.stem_v = static_cast<float>(values.std_vw) / 65536 * scale;
    to.bold = values.force_bold;
}

void estimate_from_letters(rip_context* ctx, glyph_program& program, const std::function<uint32_t(char)>& glyph_of,
                           program_description& to) {
    const auto height = [&](char letter) {
        const uint32_t glyph = glyph_of(letter);
        return glyph ? program.metrics(ctx, glyph).box.y1 * 1000 / program.units_per_em() : 0;
    };
    if (to.x_height == 0)
        to.x_height = height('x');
    if (to.cap_height == 0)
        to.cap_height = height('l');
    const uint32_t glyph = glyph_of('l');
    if (!glyph)
        return;
    const ps_owner path = path_new(ctx, 32);
    if (!path)
        return;
    outline_builder out(ctx, path, identity_matrix);
    device_point advance;
    // An empty path has no curves either, but says nothing about the face.
    to.straight_letters = program.draw(ctx, glyph, out, advance) && !path->empty() &&
                          std::count(path->ops, path->ops + path->count, path_op::curve) == 0;
}

bool export_truetype(const tt_font& font, uint32_t glyph, exported_glyph& out) {
    const font_bytes data = font.glyph_data(glyph);
    out.data.assign(data.begin(), data.end());
    out.advance = static_cast<float>(font.advance(glyph));
    out.left_bearing = font.left_bearing(glyph);
    out.origin = font.origin(glyph);
    // A glyf header takes ten bytes. No data at all means a blank glyph, which is fine unless the
    // font has lost it.
    if (data.size() < 10)
        return data.empty() && !font.has_lost(glyph);
    // A negative contour count marks a composite glyph. The points of a simple one are read only
    // to check the data.
    if (sbe16_at(data, 0) >= 0) {
        std::vector<tt_point> points;
        return tt_read_points(data, points);
    }
    std::vector<tt_component> parts;
    const bool fine = tt_read_components(data, parts);
    for (const tt_component& part : parts)
        out.components.push_back(part.glyph);
    return fine;
}

void copy_encoding(rip_context* ctx, const font_record& font, cff_build& to) {
    to.own_encoding = true;
    for (uint32_t code = 0; code < 256; ++code)
        if (const ps_value name = numbered_entry(font.encoding, code); name.is_name())
            to.encoding[code] = ps_name_chars(ctx, name);
}

bool export_with_components(rip_context* ctx, glyph_program& program, uint32_t number,
                            std::map<uint32_t, exported_glyph>& kept) {
    std::vector<uint32_t> wanted{number};
    while (!wanted.empty()) {
        const uint32_t next = wanted.back();
        wanted.pop_back();
        // A glyph that was blank may have been downloaded since.
        if (const auto found = kept.find(next); found != kept.end() && !found->second.data.empty())
            continue;
        exported_glyph glyph;
        if (!program.export_glyph(ctx, next, glyph)) {
            // A damaged component is kept as a blank, so that the rest of the composite survives.
            // Only the requested glyph can fail the call.
            if (next == number)
                return false;
            glyph = {};
        }
        wanted.insert(wanted.end(), glyph.components.begin(), glyph.components.end());
        // Keeping the glyph also ends cycles, since a composite that leads back to itself is then
        // found above.
        kept[next] = std::move(glyph);
    }
    return true;
}

} // namespace rip
