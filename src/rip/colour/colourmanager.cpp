/*
 * Stands in the device chain and turns the colours, image samples and blend ramps that pass
 * through into those of the output, or of the group that is being blended. Control requests change
 * the profiles and the output in a colour_manager kept at the node, and mark its converted colour
 * as stale. A later painting call converts anew: find_map decides which way a colour goes, and
 * convert_current fills in the record that later devices see. Samples are decided on in
 * begin_samples, which must come before convert_samples.
 */
#include "rip/colour/colourmanager.h"

#include "rip/colour/blend.h"
#include "rip/colour/colourinternal.h"
#include "rip/colour/overprint.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/image.h"
#include "rip/graphics/pagerecord.h"

#include <algorithm>
#include <cstring>
#include <ranges>
#include <utility>

namespace rip {

// ----- the output

namespace {

constexpr ps_value space_of(int32_t family) {
    if (family == cspace_gray)
        return "DeviceGray"_n;
    return family == cspace_rgb ? "DeviceRGB"_n : "DeviceCMYK"_n;
}
constexpr int model_of(int32_t family) {
    if (family == cspace_gray)
        return model_gray;
    return family == cspace_rgb ? model_rgb : model_cmyk;
}
bool contains(std::span<const ps_value> names, ps_value name) {
    return std::find(names.begin(), names.end(), name) != names.end();
}

} // namespace

// Answers 0 outside a group, where blend.family is 0. Within one, its own profile counts only if
// it has the family that the group blends in. Otherwise the table's blending profile for that
// family is taken, or the input profile if there is none.
int32_t colour_manager::output_profile() const {
    if (!blend.family)
        return 0;
    if (const cms_profile* own = table.profile(blend.profile); own && own->family == blend.family)
        return blend.profile;
    const int32_t usual = table.blend.get(blend.family);
    return usual > 0 ? usual : table.input.get(blend.family);
}

// The family doubles as the number of channels, so callers size their samples with it. A group
// decides first, then the final profile of separations, then the page. The page's model must be
// exactly RGB or gray: with several models, or without a page, the answer is CMYK.
int32_t colour_manager::output_family(const rip_context* ctx) const {
    if (blend.family)
        return blend.family;
    if (separates)
        return table.final_components();
    const page_params* page = ctx->gs->page_device;
    const uint32_t model = page ? page->process_models & 0x1FU : 0;
    if (model == model_rgb)
        return cspace_rgb;
    return model == model_gray ? cspace_gray : cspace_cmyk;
}

// The span owns nothing, so find_map and map_colorants copy the names into their plates. For
// separations outside a group it reads the page device, which must have at least as many names as
// the final profile has components; check_output refuses a shorter list.
std::span<const ps_value> colour_manager::output_colorants(const rip_context* ctx) const {
    const auto family = static_cast<size_t>(output_family(ctx));
    if (!separates || blend.family)
        return {process_colorant_names + first_colorant_of(output_family(ctx)), family};
    return {ctx->gs->page_device->separation_names.data(), family};
}

rip_status colour_manager::check_output(rip_context* ctx) {
    // This must be set before the checks, because output_family reads it and would otherwise judge
    // by the page's process model.
    separates = table.output_final > 0;
    up_to_date = false;
    const page_params* page = ctx->gs->page_device;
    if (!page || !table.valid)
        return rip_status::ok;
    if (separates && page->separation_names.size() < static_cast<size_t>(table.final_components()))
        return rip_status::configurationerror;
    // A gray page needs a gray output profile unless PD_SEPARATIONS is set, and the error info
    // names the key that lacks one. Zero and negative indices both count as no profile.
    if (!(page->pd_flags & PD_SEPARATIONS) && output_family(ctx) == cspace_gray && table.output.grey <= 0) {
        ps_set_errorinfo(ctx, "OutputGrey"_n, "Missing profile specification");
        return rip_status::configurationerror;
    }
    return rip_status::ok;
}

// ----- colorants

// Where several colorants go when at least one of them is the output's own and is to be managed. The names tell the
// process model that they belong to.
void colour_manager::map_colorants(rip_context* ctx, std::span<const ps_value> names, colorant_map& found) const {
    const auto count = [names](int first, int last) {
        return std::count_if(names.begin(), names.end(), [=](ps_value name) {
            const int i = colorant_process_index(name);
            return i >= first && i <= last;
        });
    };
    const auto rgb = count(colorant_red, colorant_blue), cmyk = count(colorant_cyan, colorant_black);
    const auto gray = count(colorant_gray, colorant_gray);
    // The family with the most names wins, and three lights win outright. In a tie CMYK comes
    // before RGB, and gray before both: Cyan with Red counts 1 and 1 and gives CMYK, while Cyan
    // with Gray gives gray.
    if (rgb == 3)
        found.family = cspace_rgb;
    else if (cmyk > 0 && cmyk >= rgb && gray < cmyk)
        found.family = cspace_cmyk;
    else if (gray > 0 && gray >= rgb)
        found.family = cspace_gray;
    else if (rgb > gray)
        found.family = cspace_rgb;
    found.way = colorant_map::to_plates;
    const std::span<const ps_value> own = output_colorants(ctx);
    // The output's own plates come first and in their order, because the converted channels are
    // later copied to the front of the plates as one block.
    if (found.family)
        found.plates.assign(own.begin(), own.end());
    // Gives each name its place: a channel of the family, `nowhere`, or the complement of a
    // plate's number when it bypasses the conversion. With Cyan, Gold and None on a CMYK output,
    // the plates are the four process inks and Gold, and the places are 0, ~4 = -5 and `nowhere`.
    for (const ps_value name : names) {
        const int index = colorant_process_index(name), channel = index - first_colorant_of(found.family);
        if (found.family && index >= 0 && channel >= 0 && channel < found.family) {
            found.place.push_back(channel);
        } else if (name == "None"_n) {
            found.place.push_back(colorant_map::nowhere);
        } else {
            auto plate = std::find(found.plates.begin(), found.plates.end(), name);
            if (plate == found.plates.end())
                plate = found.plates.insert(plate, name);
            // The complement keeps plate 0 apart from channel 0, since ~0 is -1. Readers take a
            // negative place for a plate, so `nowhere` must not be negative.
            found.place.push_back(~static_cast<int>(plate - found.plates.begin()));
        }
    }
}

// Without a profile, a job's colour rendering dictionary has turned a CIE-based colour into one of the output's own.
bool colour_manager::is_rendered(const colour_record& c) const {
    return (c.flags | c.handled) & cspace_cie && c.icc_index <= 0 && table.valid;
}

int32_t colour_manager::source_profile(const colour_record& c, int32_t family) const {
    return is_rendered(c) ? table.output.get(family) : c.icc_index;
}

void colour_manager::find_map(rip_context* ctx, const colour_record& c, colorant_map& found) const {
    found = {};
    // Where this function returns without setting a way, `found` stays `as_is`, which tells
    // callers to pass the colour on untouched. Otherwise `to_plates` leads to a DeviceN colour,
    // and `to_process` to a plain one of the output's family.
    if (!table.valid || !(c.flags & cspace_code) || c.flags & cspace_pattern)
        return;
    const cms_profile* const own = table.profile(c.icc_index);
    // In a group that blends by formula, device colours stay as they are. Those that are
    // CIE-based, or have a profile that isn't a device's, are still converted.
    if (blend.by_formula && !(c.flags & cspace_cie) && (!own || own->is_device()))
        return;
    // Process colorants by name are what the device's inks are called, unless the user wants them managed, too. But a
    // group that blends in another space than the device's doesn't have these inks.
    const auto is_managed_colorant = [&](ps_value name) {
        // Spot inks have no process index and don't cause a conversion by themselves. They get a
        // plate when another name of the set is managed.
        if (colorant_process_index(name) < 0)
            return false;
        return contains(output_colorants(ctx), name) ? ctx->params.color_correct_process_separations
                                                     : blend.family != 0;
    };
    if (c.flags & cspace_devicen) {
        const std::span<const ps_value> names(c.dn_names, c.dn_count);
        // A DeviceN colour that isn't painted as itself goes on below, as a colour of its
        // alternate space. One that is needs a map as soon as one of its names is managed; the
        // spot inks among them then go past the profiles.
        if (!c.dn_not_rendered) {
            if (std::any_of(names.begin(), names.end(), is_managed_colorant))
                map_colorants(ctx, names, found);
            return;
        }
    } else if (c.flags & cspace_separation && colour_colorant_renderable(ctx, c.colorant)) {
        // Unless the page has a plate of that name, a tint of Red is red ink, which takes away the other light. No
        // profile knows such inks.
        const int index = colorant_process_index(c.colorant);
        const bool is_mixed =
            index >= colorant_red && index <= colorant_blue && !colour_colorant_is_listed(ctx, c.colorant);
        if (!is_mixed && is_managed_colorant(c.colorant))
            map_colorants(ctx, {&c.colorant, 1}, found);
        return;
    }
    if (is_rendered(c) && !separates && !blend.family)
        return;
    // CIE-based colours have come as XYZ or sRGB.
    const cms_profile* profile = c.flags & cspace_cie ? table.profile(c.icc_index) : nullptr;
    found.family = profile ? profile->family : static_cast<int32_t>(c.flags & cspace_ncomps);
    // In a group, a colour that isn't painted by the names of its inks gets the group's own
    // channels, even on a separating device. `place` stays empty on both ways, which means that
    // the whole colour is converted.
    found.way = separates && !blend.family ? colorant_map::to_plates : colorant_map::to_process;
    if (found.way == colorant_map::to_plates) {
        const std::span<const ps_value> own = output_colorants(ctx);
        found.plates.assign(own.begin(), own.end());
    }
}

// ----- the current colour

colour_record colour_plain(int32_t family, int32_t profile) {
    colour_record c{};
    c.flags = static_cast<uint32_t>(family);
    c.icc_index = profile;
    c.space = space_of(family);
    c.colorant = ps_null;
    return c;
}

namespace {

// The record borrows the names, so `plates` has to live on and keep its storage while the record
// is in use.
colour_record record_of(std::vector<ps_value>& plates) {
    colour_record c = colour_plain(cspace_cmyk, -1);
    c.flags |= cspace_devicen;
    c.dn_count = static_cast<uint16_t>(plates.size());
    c.dn_names = plates.data();
    c.dn_borrowed = 1;
    return c;
}

// Planes of 8 bits keep a level's upper byte: this one is the nearest byte, as image samples have it.
uint16_t rounded_to_byte(uint16_t level) {
    const int byte = byte_of_level(level);
    // 255 becomes 65534, the top of the scale that values and tints are reckoned by. Taking 1 away
    // leaves the upper byte alone: 128 gives 32895, or 0x807F.
    return static_cast<uint16_t>(byte * 257 - (byte >= 128));
}

bool has_transfer_tables(const gstate& gs) {
    for (int table = param_transfer_red; gs.params && table <= param_transfer_black; ++table)
        if (gs.params->valid & 1U << table && gs.params->entries[table])
            return true;
    return false;
}

// Needs gs.params, so has_transfer_tables must have been true. The upper byte of the level picks
// the entry, which is stretched to the range of levels: 255 gives level_full_light. An unpainted
// level passes unchanged, or overprinting would start to paint it.
uint16_t transferred(const gstate& gs, int colorant, uint16_t level) {
    const slot_table* table = gs.params->entries[param_transfer_red + colorant];
    if (!table || level == level_unpainted)
        return level;
    return static_cast<uint16_t>(table->bytes()[level >> 8] * level_full_light / 255);
}

// The converted record starts with little more than its family, so these are carried over from the
// colour that it stands for.
constexpr uint32_t kept_flags = colour_composited | colour_overprint_mask | colour_cyan_untouched |
                                colour_magenta_untouched | colour_yellow_untouched | colour_black_untouched |
                                colour_has_spots | colour_marked;

} // namespace

rip_status colour_manager::convert_current(rip_context* ctx) {
    const gstate* gs = ctx->gs;
    const colour_record& c = gs->colour;
    // `converted` stays false when the colour is to go on as it is, and in_converted_colour then
    // lets the state's own through. A colour made of plates points into `map`, `levels` and
    // `tints`, and is good until the next conversion.
    up_to_date = true;
    intent = gs->rendering_intent;
    converted = false;
    if (gs->erasing())
        return rip_status::ok;
    find_map(ctx, c, map);
    if (map.way == colorant_map::as_is)
        return rip_status::ok;

    const int32_t output = output_family(ctx);
    // Plates that the colour doesn't name are left alone under overprint, and get full light
    // without it.
    const uint16_t absent = gs->overprint() ? level_unpainted : level_full_light;
    uint16_t in[4], out[32];
    std::fill(std::begin(out), std::end(out), absent);
    int32_t profile = -1;
    if (map.family) {
        std::fill(std::begin(in), std::end(in), level_full_light);
        // Transfer functions are meant for the output's colorants, so they follow the conversion.
        const bool transfers = map.place.empty() && has_transfer_tables(*gs);
        // If transfer functions have to follow, the colour's own levels go in, and `transferred`
        // works on the result. Otherwise the derived levels of the map's family are taken.
        if (map.place.empty())
            std::copy_n(transfers ? c.levels : c.derived + first_colorant_of(map.family), map.family, in);
        // A group may have an ink that the page lacks. The page's functions follow when the group is converted.
        const bool has_ink = !blend.family || gs->process_models & model_of(map.family);
        const uint16_t tint = has_ink ? c.sep_level : c.tint_level;
        // Only named colorants that have a channel are filled in; the other channels stay at full
        // light, which is no ink. Of Cyan and Gold, Cyan's level goes to in[0], and Gold waits for
        // the plates below.
        for (size_t i = 0; i < map.place.size(); ++i)
            if (const int at = map.place[i]; at >= 0 && at != colorant_map::nowhere)
                in[at] = c.flags & cspace_devicen ? c.dn_levels_out[i] : tint;
        cms_convert_request request{};
        request.source_family = map.family;
        request.source_profile = source_profile(c, map.family);
        request.intent = gs->rendering_intent;
        request.source = in;
        request.source_bits = request.output_bits = 16;
        request.output_family = output;
        request.output_profile = output_profile();
        request.output = out;
        request.count = 1;
        cms_route route;
        if (const rip_status status = cms_find_route(ctx, table, request, route); failed(status))
            return status;
        if (map.way == colorant_map::to_process && route.kind != cms_route::through_profiles)
            return rip_status::ok; // the derived levels are right
        // Three components are kept as they were given. Those of a colour with a profile of its own may be inks.
        if (c.icc_index > 0 && map.place.empty() && map.family == cspace_rgb)
            route.inks_in = false;
        cms_run(ctx, route, request);
        profile = route.output_profile;
        for (int i = 0; i < output; ++i) {
            if (transfers && i < 4)
                out[i] = transferred(*gs, first_colorant_of(output) + i, out[i]);
            if (is8 && route.kind == cms_route::through_profiles)
                out[i] = rounded_to_byte(out[i]);
            // What overprinting leaves alone stays so, unless the other inks need it now.
            if (map.family == output && i < 4 && in[i] == level_unpainted && out[i] >= level_full_light)
                out[i] = level_unpainted;
        }
    }
    converted = true;
    if (map.way == colorant_map::to_process) {
        colour = colour_plain(output, profile);
        std::copy_n(out, std::min(output, 4), colour.levels);
        // CMYK values count ink and levels count light, so they are turned round: level 16384 is
        // about 0.25 as an RGB value, but 0.75 of an ink. A level above 65534 is held there, so
        // that no ink becomes negative.
        for (int i = 0; i < std::min(output, 4); ++i)
            colour.values[i] =
                static_cast<float>(output == cspace_cmyk ? 65534 - std::min<int>(out[i], 65534) : out[i]) / 65534;
        static_cast<void>(
            colour_derive_levels(ctx, colour, static_cast<uint32_t>(output) | colour_derive_only, false, false));
        colour.flags |= c.flags & kept_flags;
        sep_keep_spots(ctx, c, colour);
        return rip_status::ok;
    }
    colour = record_of(map.plates);
    colour.icc_index = profile;
    levels.assign(map.plates.size(), absent);
    if (map.family)
        std::copy_n(out, output, levels.begin());
    for (size_t i = 0; i < map.place.size(); ++i)
        if (map.place[i] < 0)
            levels[static_cast<size_t>(~map.place[i])] = c.flags & cspace_devicen ? c.dn_levels_out[i] : c.sep_level;
    tints.clear();
    for (const uint16_t level : levels)
        tints.push_back(level >= level_full_light ? 0 : 1 - static_cast<float>(level) / 65534);
    // The pointers are taken last, because filling the vectors may move their storage.
    colour.dn_levels = colour.dn_levels_out = levels.data();
    colour.dn_tints = tints.data();
    colour.flags |= c.flags & kept_flags;
    return rip_status::ok;
}

// ----- samples

rip_status colour_manager::begin_samples(rip_context* ctx, const colour_record& c, ps_value intent, int bits,
                                         int64_t pixels) {
    // `open` becomes true only once a conversion is found necessary, so after an early return
    // without an error the callers pass the samples on as they are.
    image.open = false;
    image.grays = {};
    image.keeps_samples = false;
    // The current colour of an Indexed space has been looked up, but samples are still indices.
    if (c.flags & cspace_indexed)
        image.map = {};
    else
        find_map(ctx, c, image.map);
    if (image.map.way == colorant_map::as_is)
        return rip_status::ok;
    const int32_t output = output_family(ctx);
    // 16 bits survive only if both the samples and the device have them. A 16-bit image on an
    // 8-bit device is reduced in the conversion.
    image.bits = bits == 16 && takes16 ? 16 : 8;
    image.route = {};
    // The route is found once, from the layout of the samples without their data; convert_samples
    // then runs it for each row.
    if (image.map.family) {
        cms_convert_request request{};
        request.source_family = image.map.family;
        request.source_profile = source_profile(c, image.map.family);
        request.intent = intent ? intent : ctx->gs->rendering_intent;
        request.source_bits = bits;
        request.output_bits = image.bits;
        request.output_family = output;
        request.output_profile = output_profile();
        request.flags = cms_image_samples;
        request.count = pixels;
        if (const rip_status status = cms_find_route(ctx, table, request, image.route); failed(status))
            return status;
        if (image.map.way == colorant_map::to_process && image.route.kind != cms_route::through_profiles)
            return rip_status::ok;
    }
    image.open = true;
    if (image.map.way == colorant_map::to_process) {
        image.colour = colour_plain(output, image.route.output_profile);
        image.colour.handled |= cspace_cie; // The page's default spaces stand for colours of the document.
        sep_keep_spots(ctx, c, image.colour);
        image.ncomps = output;
        return rip_status::ok;
    }
    image.colour = record_of(image.map.plates);
    image.ncomps = static_cast<int>(image.map.plates.size());
    return rip_status::ok;
}

void colour_manager::keep_gray(const rip_context* ctx) {
    // Must follow begin_samples, whose three-channel record is replaced by a gray one if the
    // transform offers a table of bytes for neutral colours. Rows then need one lookup for a
    // pixel. If the table gives each byte back, they can even go on untouched.
    const bool is_rgb = image.map.way == colorant_map::to_process && !blend.family && output_family(ctx) == cspace_rgb;
    if (!is_rgb || !image.route.transform || ctx->params.simulate_overprint)
        return;
    image.grays = image.route.transform->neutral_bytes();
    if (image.grays.empty())
        return;
    image.keeps_samples = std::ranges::equal(image.grays, std::views::iota(0, 256));
    image.colour = colour_plain(cspace_gray, -1);
    image.colour.handled |= cspace_cie;
    image.ncomps = 1;
}

namespace {

// The transfer functions of an image's named colorants are numbered as the image has them. The plates that it is
// converted to have other numbers, so spot inks go through theirs here, and the devices after this one see none.
const slot_table* transfer_of_colorant(const gstate& gs, size_t i) {
    const bool has_table = gs.params && static_cast<int64_t>(i) < gs.params->extra;
    return has_table ? gs.params->entries[param_first_devicen + i] : nullptr;
}
// While one of these lives, `extra` is 0 and transfer_of_colorant finds nothing. It must therefore
// be made after convert_samples, which applies those functions itself.
class without_named_transfers {
public:
    explicit without_named_transfers(const gstate& gs)
        : params(gs.params), extra(params ? std::exchange(params->extra, 0) : 0) {}
    ~without_named_transfers() {
        if (params)
            params->extra = extra;
    }
    without_named_transfers(const without_named_transfers&) = delete;
    without_named_transfers& operator=(const without_named_transfers&) = delete;

private:
    // `params` has to be declared before `extra`, whose initializer reads it.
    param_cache* const params;
    const int32_t extra;
};

// Samples of inks as light and the other way round.
void complement(std::vector<uint8_t>& samples) {
    // Working by bytes is right for 16-bit samples, too, since 65535 - v is v with its bits
    // flipped.
    for (uint8_t& byte : samples)
        byte = static_cast<uint8_t>(~byte);
}

} // namespace

// `samples` begins at the first pixel to convert, while `first` says where that pixel lies in the
// output row. The pixels before it keep whatever the row held. Route, map and sizes come from the
// last begin_samples.
void colour_manager::convert_samples(rip_context* ctx, const uint8_t* samples, int bits, int64_t count, size_t first) {
    const auto n = static_cast<size_t>(count), in_bytes = static_cast<size_t>(bits / 8);
    const auto out_bytes = static_cast<size_t>(image.bits / 8), ncomps = static_cast<size_t>(image.ncomps);
    const colorant_map& to = image.map;
    const auto output = static_cast<size_t>(output_family(ctx)), family = static_cast<size_t>(to.family);
    cms_convert_request request{};
    request.source = samples;
    request.source_bits = bits;
    request.output_bits = image.bits;
    request.flags = cms_image_samples;
    request.count = count;
    // The buffer only grows, and must have its size before `row` points into it.
    image.row.resize(std::max(image.row.size(), (first + n) * ncomps * out_bytes));
    uint8_t* const row = image.row.data() + first * ncomps * out_bytes;
    if (!image.grays.empty()) {
        for (size_t i = 0; i < n; ++i)
            row[i] = image.grays[samples[i]];
        return;
    }
    if (to.way == colorant_map::to_process) {
        request.output = row;
        cms_run(ctx, image.route, request);
        return;
    }
    const size_t sources = to.place.size(); // These are the named colorants, if the samples have any.
    if (family) {
        // Named inks are spread out into whole pixels of the family. With four channels of one
        // byte, channel 1 of pixel 2 lands at byte 2 * 4 + 1 = 9. Gray and RGB sources are light,
        // hence the complement afterwards.
        if (!to.place.empty()) {
            // Inks by name: a family's channels, the others without ink.
            image.gathered.assign(n * family * in_bytes, 0);
            for (size_t i = 0; i < sources; ++i)
                if (const int at = to.place[i]; at >= 0 && at != colorant_map::nowhere)
                    for (size_t x = 0; x < n; ++x)
                        std::memcpy(&image.gathered[(x * family + static_cast<size_t>(at)) * in_bytes],
                                    samples + (x * sources + i) * in_bytes, in_bytes);
            if (to.family != cspace_cmyk)
                complement(image.gathered);
            request.source = image.gathered.data();
        }
        image.process.resize(n * output * out_bytes);
        request.output = image.process.data();
        cms_run(ctx, image.route, request);
        if (output < 4)
            complement(image.process); // DeviceN samples are inks
    }
    // Zero is no ink, so plates that nothing below writes to stay empty.
    std::fill_n(row, n * ncomps * out_bytes, uint8_t{0});
    if (family)
        for (size_t x = 0; x < n; ++x)
            std::memcpy(&row[x * ncomps * out_bytes], &image.process[x * output * out_bytes], output * out_bytes);
    for (size_t i = 0; i < to.place.size(); ++i)
        if (to.place[i] < 0) {
            const slot_table* const transfer = transfer_of_colorant(*ctx->gs, i);
            for (size_t x = 0; x < n; ++x) {
                uint8_t* const target = &row[(x * ncomps + static_cast<size_t>(~to.place[i])) * out_bytes];
                const uint8_t* const source = samples + (x * sources + i) * in_bytes;
                // Equal depths are copied. A 16-bit sample gives up its lower byte, and a byte is
                // doubled to widen it: 0xAB becomes 0xABAB, the same share of the range.
                if (in_bytes == out_bytes)
                    std::memcpy(target, source, in_bytes);
                else if (in_bytes == 2)
                    *target = source[1]; // little-endian: the upper byte
                else
                    target[0] = target[1] = *source;
                // The table works on light and the samples are ink, so they are turned round
                // before and after: ink 64 reads entry 191, and an entry of 200 gives ink 55.
                for (size_t lane = 0; transfer && lane < out_bytes; ++lane)
                    target[lane] = static_cast<uint8_t>(255 - transfer->bytes()[255 - target[lane]]);
            }
        }
}

// ----- the device

namespace {

colour_manager& manager_of(const dev_node* node) { return *static_cast<colour_manager*>(node->data); }

template<class Forward> rip_status in_converted_colour(rip_context* ctx, dev_node* node, Forward&& forward) {
    // Runs `forward` with the converted colour in place of the state's, and converts first if it
    // is stale. A new rendering intent doesn't clear `up_to_date`, so it is compared here. While
    // erasing, and for patterns, the state's own colour stays.
    colour_manager& manager = manager_of(node);
    const bool is_known = manager.up_to_date && manager.intent == ctx->gs->rendering_intent;
    if (!is_known && !ctx->gs->erasing())
        RETURN_IF_FAILED(manager.convert_current(ctx));
    const bool converts = manager.converted && !ctx->gs->erasing() && !ctx->gs->colour.is_pattern();
    const colour_guard guard(ctx->gs, converts ? &manager.colour : nullptr);
    return forward();
}

rip_status set_colour(rip_context* ctx, dev_reason reason, dev_node* node) {
    manager_of(node).up_to_date = false;
    return in_converted_colour(ctx, node, [&] { return send_colour(ctx, reason, node->next); });
}

rip_status set_overprint(rip_context* ctx, dev_reason reason, dev_node* node) {
    // Only marks the converted colour as stale: what absent plates get depends on overprint, and
    // the next painting call works it out.
    manager_of(node).up_to_date = false;
    return send_overprint(ctx, reason, node->next);
}

rip_status fill(rip_context* ctx, dev_node* node) {
    return in_converted_colour(ctx, node, [&] { return send_fill(ctx, node->next); });
}
rip_status stroke(rip_context* ctx, dev_node* node) {
    return in_converted_colour(ctx, node, [&] { return send_stroke(ctx, node->next); });
}
rip_status glyphs(rip_context* ctx, glyph_run run, dev_node* node) {
    return in_converted_colour(ctx, node, [&] { return send_glyphs(ctx, run, node->next); });
}

void convert_record(image_record& image, colour_manager& manager) {
    // Both callers hold an image_record_guard, because convert_row reads the source's `bits` and
    // `ncomps` from this record at each row and must find the original ones. For the same reason
    // this comes after convert_row.
    image.colour = &manager.image.colour;
    image.bits = manager.image.bits;
    image.ncomps = manager.image.ncomps;
}

rip_status manager_image_begin(rip_context* ctx, image_record* image, dev_node* node) {
    colour_manager& manager = manager_of(node);
    // Cleared first, because an image without a colour goes past begin_samples, and a flag left
    // from an earlier image would have its rows converted.
    manager.image.open = false;
    if (image->kind == image_kind::stencil || !image->colour)
        return in_converted_colour(ctx, node, [&] { return send_image_begin(ctx, image, node->next); });
    RETURN_IF_FAILED(manager.begin_samples(ctx, *image->colour, image->intent, image->bits, image->pixel_count));
    if (!manager.image.open)
        return send_image_begin(ctx, image, node->next);
    manager.keep_gray(ctx);
    path_stroke_outline(ctx, ctx->gs->clip);
    manager.image.seen = ctx->gs->clip->box;
    const image_record_guard guard(*image);
    convert_record(*image, manager);
    return send_image_begin(ctx, image, node->next);
}

// Leaves out the samples beside those that are seen: they may be anything.
rip_status convert_row(rip_context* ctx, image_record& image, colour_manager& manager) {
    const image_row_place place = image.row_place();
    auto [from, end] = image_seen_columns(manager.image.seen, place, image.width);
    // Of a mask's image and of one that is smoothed, later devices use the rows beside, too.
    if (image.kind == image_kind::image && !image.interpolate && place.lies_along_axes() &&
        !image_row_is_seen(manager.image.seen, place))
        end = from;
    const auto width = static_cast<size_t>(image.width), first = static_cast<size_t>(from);
    // The pixels of gradients have wide samples, and converting those takes longer than painting them.
    constexpr uint64_t per_wide_pixel = 20 * platform::work_budget::per_pixel;
    if (image.bits > 8 && from < end)
        RETURN_IF_FAILED(rip_spend(ctx, static_cast<uint64_t>(end - from) * per_wide_pixel));
    const size_t in_bytes = static_cast<size_t>(image.ncomps) * static_cast<size_t>(image.bits / 8);
    const size_t out_bytes = static_cast<size_t>(manager.image.ncomps) * static_cast<size_t>(manager.image.bits / 8);
    manager.image.row.resize(std::max(manager.image.row.size(), width * out_bytes));
    // Both sides skip the same columns, so pixel x stays pixel x. If columns 10 to 49 are seen, 40
    // pixels are read from 10 * in_bytes on and written from pixel 10 of the row on.
    manager.convert_samples(ctx, image.row_data + first * in_bytes, image.bits, end - from, first);
    image.row_data = manager.image.row.data();
    return rip_status::ok;
}

rip_status manager_image_data(rip_context* ctx, image_record* image, dev_node* node) {
    colour_manager& manager = manager_of(node);
    if (image->kind == image_kind::stencil)
        return in_converted_colour(ctx, node, [&] { return send_image_data(ctx, image, node->next); });
    if (!manager.image.open || !image->has_row)
        return send_image_data(ctx, image, node->next);
    const image_record_guard guard(*image);
    // Grays that map to themselves need no new row, and only the record is changed below.
    if (!manager.image.keeps_samples)
        RETURN_IF_FAILED(convert_row(ctx, *image, manager));
    convert_record(*image, manager);
    const without_named_transfers applied(*ctx->gs);
    return send_image_data(ctx, image, node->next);
}

rip_status manager_image_end(rip_context* ctx, dev_node* node) {
    if (!std::exchange(manager_of(node).image.open, false))
        return send_image_end(ctx, node->next);
    const without_named_transfers applied(*ctx->gs); // The last rows may only be painted now.
    return send_image_end(ctx, node->next);
}

rip_status convert_blend(rip_context* ctx, const blend_params& params, dev_node* node, bool shaped) {
    colour_manager& manager = manager_of(node);
    const auto forward = [&](const blend_params& blend) {
        return shaped ? send_blend_shaped(ctx, blend, node->next) : send_blend(ctx, blend, node->next);
    };
    if (const rip_status status = manager.begin_samples(ctx, *params.colour, {}, params.bits, 0); failed(status))
        return status;
    // `open` is only an answer here. It is cleared at once, because no call ends a blend as
    // manager_image_end ends an image.
    if (!std::exchange(manager.image.open, false))
        return forward(params);
    // The colours along the blend are converted like one row of samples, and the blend goes on as
    // a sampled one with that row as its data. The ramp is still in the source's colours, so it is
    // built from the original `params`.
    const blend_ramp ramp = blend_build_ramp(params);
    manager.convert_samples(ctx, ramp.samples.data(), params.bits, ramp.steps);
    blend_params converted = params;
    converted.data = manager.image.row.data();
    converted.steps = ramp.steps;
    converted.kind = blend_sampled;
    converted.colour = &manager.image.colour;
    converted.bits = manager.image.bits;
    const without_named_transfers applied(*ctx->gs);
    return forward(converted); // who needs the samples later copies them
}

rip_status manager_open(rip_context*, dev_node* node) {
    node->data = new colour_manager;
    return rip_status::ok;
}

// ----- control requests

// What a later device and the parts of the engine in front of this one ask about the profiles; `handled`: it is another
// request.
rip_status answer_query(const colour_manager& manager, const control_request& request) {
    profile_query* const query =
        request.as<control::final_profile, control::blend_profile_grey, control::blend_profile_rgb,
                   control::blend_profile_cmyk, control::output_profile_cmyk, control::xyz_profile>();
    if (!query)
        return rip_status::handled;
    const cms_profile_table& t = manager.table;
    // An index of 0 or less is no profile, so a missing blending profile gives way to the input
    // profile: -1 and 3 give 3.
    const auto either = [](int32_t first, int32_t second) { return first > 0 ? first : second; };
    const auto answer = [query](int32_t family, int32_t index) {
        *query = {0, family, index};
        return rip_status::ok;
    };
    switch (request.code) {
    case control::blend_profile_grey:
        return answer(cspace_gray, either(t.blend.grey, t.input.grey));
    case control::blend_profile_rgb:
        return answer(cspace_rgb, either(t.blend.rgb, t.input.rgb));
    case control::blend_profile_cmyk:
        return answer(cspace_cmyk, either(t.blend.cmyk, t.input.cmyk));
    case control::output_profile_cmyk:
        return answer(cspace_cmyk, t.output.cmyk);
    case control::xyz_profile:
        return answer(cspace_rgb, t.xyz);
    // Only final_profile is left here, since requests of other codes gave no query.
    default:
        return answer(t.final_components(), t.output_final);
    }
}

void make_default(colour_manager& manager, const icc_registration& profile) {
    cms_profile_table& t = manager.table;
    // Saved only the first time, so that a second default doesn't overwrite the profiles that were
    // there at first.
    if (!t.replaced)
        t.replaced = std::make_unique<std::pair<cms_family_profiles, cms_family_profiles>>(t.input, t.image);
    if (int32_t* input = t.input.of(profile.family)) {
        *input = profile.index;
        *t.image.of(profile.family) = -1;
    }
    manager.up_to_date = false;
}

rip_status set_black_point(colour_manager& manager, ps_value mode) {
    cms_black_point& current = manager.table.black_point;
    if (!mode || mode == "Default"_n)
        current = cms_black_point::by_profile;
    else if (mode == "ON"_n)
        current = cms_black_point::on;
    else if (mode == "OFF"_n)
        current = cms_black_point::off;
    else
        return rip_status::rangecheck;
    manager.up_to_date = false;
    return rip_status::ok;
}

// Requests that make sense only with profiles; `handled`: it is another one.
rip_status answer_with_profiles(rip_context* ctx, colour_manager& manager, const control_request& request) {
    cms_profile_table& table = manager.table;
    switch (request.code) {
    case control::icc_register: {
        auto* profile = request.as<control::icc_register>();
        return cms_add_profile_data(ctx, table, {profile->bytes, static_cast<size_t>(profile->length)}, profile->index);
    }
    case control::colour_convert: {
        auto* conversion = request.as<control::colour_convert>();
        if (conversion->output_family < 1)
            conversion->output_family = manager.output_family(ctx);
        return cms_convert(ctx, table, *conversion);
    }
    default:
        return answer_query(manager, request);
    }
}

void take_formats(colour_manager& manager, const plane_format& plane) {
    // Other sizes set neither flag: samples are then converted to 8 bits, but single colours
    // aren't rounded to bytes.
    const int bits = bw_format_bits(plane.format);
    manager.takes16 = bits == 16 || bits == 48 || bits == 64;
    manager.is8 = bits == 8 || bits == 24 || bits == 32;
}

rip_status take_request(rip_context* ctx, const control_request& request, dev_node* node) {
    colour_manager& manager = manager_of(node);
    const bool managed = manager.table.valid;
    // Any status but `handled` settles the request here, errors included, and later devices don't
    // see it.
    if (managed)
        if (const rip_status status = answer_with_profiles(ctx, manager, request); status != rip_status::handled)
            return status;
    switch (request.code) {
    case control::device_keys: {
        // The output is checked only after the later devices have answered with ok; another status
        // goes straight back.
        const rip_status status = send_control(ctx, request, node->next);
        return status == rip_status::ok ? manager.check_output(ctx) : status;
    }
    case control::forget_page:
        cms_end_page(manager.table);
        manager.up_to_date = false;
        break;
    case control::set_planes:
        if (const auto& planes = *request.as<control::set_planes>(); !planes.empty())
            take_formats(manager, planes[0]);
        break;
    case control::icc_make_default:
        if (managed)
            make_default(manager, *request.as<control::icc_make_default>());
        break;
    case control::black_point_mode:
        if (managed)
            if (const rip_status status = set_black_point(manager, *request.as<control::black_point_mode>());
                failed(status))
                return status;
        break;
    case control::front_converter_on:
        manager.blend = *request.as<control::front_converter_on>();
        manager.up_to_date = false;
        break;
    case control::front_converter_off:
        // Family 0 means no group, so colours go to the device's own output again.
        manager.blend = {0, -1};
        manager.up_to_date = false;
        break;
    case control::colour_capability: // A PDF registers its profiles only when this is affirmed.
    case control::icc_for_cie:
        if (managed)
            *request.as<control::colour_capability, control::icc_for_cie>() = 1;
        break;
    case control::colour_managed:
        *request.as<control::colour_managed>() = managed;
        break;
    default:
        break;
    }
    // Requests that changed something above go on as well, so that later devices hear of them.
    return send_control(ctx, request, node->next);
}

} // namespace

// Images must come as begin, data and end, because the layout found at the beginning serves each
// row. Both blend entries share convert_blend, and differ only in the call that they forward to.
const dev_class colour_manager_device = {
    .name = "@colourc",
    .flags = dev_has_page | dev_culls | dev_skips_rows | dev_filter | dev_knows_plates,
    .state = 0, // dev_converts_colour once there are profiles
    .colour = set_colour,
    .overprint = set_overprint,
    .fill = fill,
    .stroke = stroke,
    .glyphs = glyphs,
    .image_begin = manager_image_begin,
    .image_end = manager_image_end,
    .image_data = manager_image_data,
    .open = manager_open,
    .close = dev_delete_state<colour_manager>,
    .blend = [](rip_context* ctx, const blend_params& params,
                dev_node* node) { return convert_blend(ctx, params, node, false); },
    .blend_shaped = [](rip_context* ctx, const blend_params& params,
                       dev_node* node) { return convert_blend(ctx, params, node, true); },
    .control = take_request,
};

} // namespace rip
