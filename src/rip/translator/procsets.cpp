/*
 * Chooses the procedure sets that a document needs and copies their files into the output. The
 * choice follows the options and a record of what the pages used; a null record means that
 * everything may be used. copy_file strips each file as it goes and follows its include lines.
 */
#include "rip/translator/procsets.h"

#include "rip/fonts/entries.h"
#include "rip/fonts/font.h"
#include "rip/translator/options.h"
#include "rip/translator/resources.h"

namespace rip {
namespace {

bool has_captures(const xlat_uses* uses) {
    return !uses || uses->has(xlat_part::forms) || uses->has(xlat_part::patterns) || uses->has(xlat_part::type3_fonts);
}

// The files are indented and explained for those who maintain them; the output has neither. A line "%include NAME"
// stands for another file.
void copy_file(rip_context* ctx, const xlat_options& options, std::string_view name, xlat_text& out) {
    // Each nested call has a buffer of its own, and the views into this one stay good while an
    // included file is copied. A file must not include itself, even through others, as nothing
    // else would end the recursion.
    constexpr std::string_view include = "%include ";
    std::vector<uint8_t> file;
    out.fail(read_font_resource(ctx, "%lib%translator/" + std::string(name) + ".ps", file));
    for (std::string_view rest = as_text(file); !rest.empty();) {
        std::string_view line = rest.substr(0, rest.find('\n'));
        // The last line may lack its line feed. The minimum keeps the step over it from going past
        // the end.
        rest.remove_prefix(std::min(line.size() + 1, rest.size()));
        // For a line of nothing but spaces the search returns npos. The minimum then removes the
        // whole line, and it is dropped as empty.
        line.remove_prefix(std::min(line.find_first_not_of(' '), line.size()));
        // Asked before the comment test, which would drop the include line because of its percent
        // sign.
        if (line.starts_with(include))
            copy_file(ctx, options, line.substr(include.size()), out);
        else if (!line.empty() && (line[0] != '%' || (options.comments && line.starts_with("%%"))))
            out << line << '\n';
    }
}

} // namespace

bool xlat_guards_jpeg(const xlat_options& options, const xlat_uses* uses) {
    // Only colour and gray are looked at, since the option string can't give monochrome images
    // dct.
    return has_captures(uses) &&
           (options.colour.compression == xlat_compression::dct || options.gray.compression == xlat_compression::dct);
}

void xlat_write_procset(rip_context* ctx, const xlat_options& options, std::string_view name, xlat_text& out) {
    // The same option decides on the "%%" lines of the file and on the closing comment below, so
    // both are there or neither is.
    copy_file(ctx, options, name, out);
    if (options.comments)
        out << "%%EndResource\n";
}

void xlat_write_procsets(rip_context* ctx, const xlat_options& options, const xlat_uses* uses, xlat_text& out) {
    using enum xlat_part;
    const auto used = [uses](xlat_part part) { return !uses || uses->has(part); };
    const bool level1 = options.level == 1, level3 = options.level == 3;
    const bool custom = !options.separations && used(custom_colours);
    // The checks follow the level that the pages really used. With the option at level 3 and pages
    // that need level 2, the check for level 2 is written. Level 1 needs none.
    const int32_t needed_level = uses ? uses->level : options.level;

    // The sets are written in the order of this table. Rows for different levels exclude each
    // other, so one variant at most is chosen. This holds for the three image sets as well, since
    // reconcile allows reusable_images at level 3 only. Separated output has no custom colour
    // sets.
    const struct {
        std::string_view name;
        bool wanted;
    } procsets[] = {
        {"Translator_basic", true},
        {"Translator_room_level1", level1},
        {"Translator_level2_check", needed_level == 2},
        {"Translator_level3_check", needed_level == 3},
        {"Translator_type42_check", options.type42 && used(type42_fonts)},
        {"Translator_text", used(text)},
        {"Translator_type3", used(type3_fonts)},
        {"Translator_image_level1", used(images) && level1},
        {"Translator_image_level2", used(images) && !level1 && !options.reusable_images},
        {"Translator_image_level3", used(images) && options.reusable_images},
        {"Translator_masked_image_level2", used(masked_images) && !level3},
        {"Translator_masked_image_level3", used(masked_images) && level3},
        {"Drun_blend_emulation", used(blends) && !level3},
        {"Drun_blend_level3_emulation", used(blends) && level3},
        {"Translator_form_level1", used(forms) && level1},
        {"Translator_form_level2", used(forms) && !level1},
        {"Translator_execfunction", used(execfunction)},
        {"Translator_pattern_level1", used(patterns) && level1},
        {"Translator_pattern_level2", used(patterns) && !level1},
        {"Translator_inline_images", has_captures(uses)},
        {"Translator_JPEG_passthrough", xlat_guards_jpeg(options, uses)},
        {"Translator_separations", options.separations},
        {"Translator_separations_type3", options.separations && !uses},
        {"Translator_custom_colour", custom},
        {"Drun_custom_colour_blend_emulation", custom && used(blends) && !level3},
        {"Drun_custom_colour_blend_level3_emulation", custom && used(blends) && level3},
        {"Translator_custom_colour_image_level1", custom && used(custom_colour_images) && level1},
        {"Translator_custom_colour_image_level2", custom && used(custom_colour_images) && !level1},
        {"Translator_hifi_colour", custom && used(hifi_colours)},
        {"Translator_hifi_colour_image_level2", custom && used(hifi_colour_images)},
        {"Translator_type1_flex", !uses}, // No glyph calls it, so only a prolog that has everything has it.
        {"Translator_CIDFont", options.cid_fonts && used(cid_fonts)},
    };
    for (const auto& [name, wanted] : procsets)
        if (wanted)
            xlat_write_procset(ctx, options, name, out);
}

} // namespace rip
