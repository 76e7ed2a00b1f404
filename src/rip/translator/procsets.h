// The prolog: which procedure sets a document gets. Their text lies in rip/lib/lib/translator.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace rip {

struct rip_context;
struct xlat_options;
struct xlat_uses;
class xlat_text;

// The parts of the prolog that marks may need beside Translator_basic.
enum class xlat_part : uint8_t {
    text,
    images,
    blends,
    forms,
    patterns,
    type3_fonts,
    custom_colours,
    custom_colour_images,
    hifi_colours,
    hifi_colour_images,
    masked_images,
    execfunction,
    cid_fonts,
    type42_fonts,
};
inline constexpr size_t xlat_part_count = 14;

// `uses` is what the whole document needs. It is null when that is not known yet; then every procedure set is written.
void xlat_write_procsets(rip_context* ctx, const xlat_options& options, const xlat_uses* uses, xlat_text& out);
void xlat_write_procset(rip_context* ctx, const xlat_options& options, std::string_view name, xlat_text& out);

// True if procedures hold JPEG data, which a distiller must be told not to pass through.
bool xlat_guards_jpeg(const xlat_options& options, const xlat_uses* uses);

} // namespace rip
