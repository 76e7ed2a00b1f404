// The output type "newfiledn" and its device "@newfdn", which brings every colour to the page's plates. The first six
// names of SeparationColorNames are black, cyan, magenta, yellow, light cyan and light magenta, whatever they are
// called; process colours go there. The others are spots and take the colorants of their names.
#include "rip/colour/cms.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/image.h"
#include "rip/graphics/device.h"
#include "rip/page/page.h"
#include "rip/graphics/pagerecord.h"
#include "rip/page/rasterjob.h"
#include "rip/transparency/compositor.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>
#include <vector>

namespace rip {
namespace {

constexpr int process_plates = 6;

// Amounts of ink, 0 to 65535, of the six process plates.
using inks = std::array<uint16_t, process_plates>;

// How one colour space reaches the plates.
struct plate_route {
    // For a process colour the first six are the page's process plates in page order, and spots
    // follow without repeats. Otherwise the list holds spots alone.
    std::vector<ps_value> plates; // that are painted
    bool process = false;         // the first six among them, from these components:
    int family = 0;               // 1 gray, 3, 4
    // Empty when the colour is converted from its own components or its alternative colour.
    // Otherwise entry i belongs to component i of the colour: 0 and up index the family's
    // components, -1 is plate 0, and -7 is plate 6, the first spot behind the process plates.
    std::vector<int> place;       // of each component: its process component, or a plate of `plates` (below: ~plate)
};
// Marks a component with neither a process component nor a plate, which is dropped. Being positive
// it fails the `< 0` test for plates, so code that reads process components must rule it out
// explicitly.
constexpr int nowhere = INT32_MAX;

// The state of one "@newfdn" node. Marks and images keep separate routes, so that starting an
// image leaves the converted current colour intact.
class plate_converter {
public:
    std::vector<ps_value> names; // of the page's plates; fewer than six: none are known yet
    // Cyan and magenta below these amounts of ink go to the light plates.
    uint32_t light_images_below = 16384, light_colours_below = 16385;
    // While this holds, take_request neither reads plate names nor describes the light inks.
    bool bypass = false;
    bool in_foreign_group = false; // A group is composited in a space of its own, and comes to the plates afterwards.

    // The colour of marks
    bool colour_ready = false;
    // Its names, levels and tints point into `route`, `levels` and `tints`, so it holds until the
    // next convert_colour. A copied converter would still point at the old one's vectors.
    colour_record colour{};
    // The image that is passing
    bool image_ready = false;
    // Points into image_route.plates, so a new image_route needs a new record from over().
    colour_record image_colour{};
    plate_route image_route;
    int image_bits = 8;
    // One converted row with its plates interleaved. The image record points here while the row is
    // sent on, and the next convert_row overwrites it.
    std::vector<uint8_t> row;

    // Returns false when the next device is to paint this colour as it is.
    bool find_route(const colour_record& c, plate_route& route) const;
    // As a DeviceN colour over the route's plates, in memory of `block`.
    void convert_colour(const rip_context* ctx, const colour_record& c);
    void convert_row(const colour_record& c, const uint8_t* samples, int bits, int32_t count);
    static colour_record over(std::vector<ps_value>& plates);

private:
    plate_route route;
    std::vector<uint16_t> levels;
    std::vector<float> tints;
};

int count_in(const colour_record& c, int first, int last) {
    return static_cast<int>(std::count_if(c.dn_names, c.dn_names + c.dn_count, [=](ps_value name) {
        const int i = colorant_process_index(name);
        return i >= first && i <= last;
    }));
}

// Returns the place of a colorant among the components of a family, or -1 when it is none of them.
int process_component(int family, ps_value name) {
    const int i = colorant_process_index(name);
    if (family == 3)
        return i >= colorant_red && i <= colorant_blue ? i : -1;
    if (family == 4)
        return i >= colorant_cyan ? i - colorant_cyan : -1;
    // Gray and Black both serve as the single component of this family. Should a colour name both,
    // the later one in its list sets the value.
    return i == colorant_gray || i == colorant_black ? 0 : -1;
}

// Both callers ask passes() first, because this reads the first six of `names` without checking
// that they are there. `to` is reset even when the answer is false.
bool plate_converter::find_route(const colour_record& c, plate_route& to) const {
    to = {};
    const auto plate_of = [this](ps_value name) { return std::find(names.begin(), names.end(), name) != names.end(); };
    std::vector<ps_value> components;
    if (c.flags & cspace_devicen) {
        components.assign(c.dn_names, c.dn_names + c.dn_count);
        const int rgb = count_in(c, colorant_red, colorant_blue), cmyk = count_in(c, colorant_cyan, colorant_black);
        const int gray = count_in(c, colorant_gray, colorant_gray);
        const auto in_colour = [&components](ps_value name) {
            return std::find(components.begin(), components.end(), name) != components.end();
        };
        // Cyan with one spot, for instance, is no process colour: both names are then looked up
        // among the plates like spots.
        to.process = rgb == 3 || cmyk == 4 || std::all_of(names.begin(), names.begin() + process_plates, in_colour);
        // Gray wins a tie against CMYK names, and CMYK is the fallback when no process name
        // occurs. A full set of red, green and blue wins even over a full CMYK set, whose names
        // are then matched to plates instead.
        to.family = cmyk > gray || !gray ? 4 : 1;
        if (rgb == 3 || (rgb > cmyk && rgb > gray))
            to.family = 3;
        // Clearing the components leaves `place` empty, which is how convert_colour knows to read
        // the derived colour instead of the DeviceN levels.
        if (c.dn_not_rendered && !to.process) {
            components.clear();
            to.process = true;
            to.family = 4; // by its alternative colour
        }
    } else if (c.flags & cspace_separation) {
        if (plate_of(c.colorant) || c.colorant == "All"_n || c.colorant == "None"_n)
            return false;
        to.process = true;
        to.family = 4; // by its alternative colour
    } else {
        to.process = true;
        to.family = static_cast<int>(c.flags & cspace_ncomps);
    }
    std::vector<ps_value> spots;
    const auto is_process = [&to](ps_value name) { return to.process && process_component(to.family, name) >= 0; };
    for (ps_value name : components)
        if (!is_process(name) && plate_of(name))
            spots.push_back(name);
    // Without process colour at least two components must match plates. With one or none the
    // colour goes on unchanged.
    if (!to.process && spots.size() < 2)
        return false;
    if (to.process)
        to.plates.assign(names.begin(), names.begin() + process_plates);
    // A component outside the family may still name one of the six process plates, such as a light
    // ink. That plate is in the list already and must not appear twice.
    for (ps_value name : spots)
        if (std::find(to.plates.begin(), to.plates.end(), name) == to.plates.end())
            to.plates.push_back(name);
    // Cyan, Magenta, Yellow, Black, a spot on plate 6 and an unknown name give 0, 1, 2, 3, -7 and
    // `nowhere`.
    for (ps_value name : components) {
        const auto plate = std::find(to.plates.begin(), to.plates.end(), name);
        if (is_process(name))
            to.place.push_back(process_component(to.family, name));
        else
            to.place.push_back(plate != to.plates.end() ? ~static_cast<int>(plate - to.plates.begin()) : nowhere);
    }
    return true;
}

// Gray and RGB components are amounts of light, CMYK ones amounts of ink.
inks process_inks(int family, const std::array<uint32_t, 4>& v, uint32_t light_below) {
    std::array<uint32_t, 4> ink = v; // c m y k
    if (family == 1) {
        ink = {0, 0, 0, 65535 - v[0]};
    } else if (family == 3) {
        for (size_t i = 0; i < 3; ++i)
            ink[i] = 65535 - v[i];
        // The ink common to all three is moved to black entirely. Light of 50000, 30000 and 10000
        // gives inks 15535, 35535 and 55535, which become black 15535, cyan 0, magenta 20000 and
        // yellow 40000.
        ink[3] = std::min({ink[0], ink[1], ink[2]});
        for (size_t i = 0; i < 3; ++i)
            ink[i] -= ink[3];
    }
    // A little ink prints finer as more of a light one.
    std::array<uint32_t, 2> light{};
    // This comes after black is taken out, so it judges what is left of cyan and magenta. The
    // limit itself stays on the full plate: with 16384, an ink of 16383 moves to the light plate
    // and 16384 doesn't. A limit of 0 leaves the light plates empty.
    for (size_t i = 0; i < 2; ++i)
        if (ink[i] < light_below) {
            light[i] = std::min(tr_light_inks::strength * ink[i], 65535U);
            ink[i] = 0;
        }
    const auto narrow = [](uint32_t value) { return static_cast<uint16_t>(value); };
    return {narrow(ink[3]), narrow(ink[0]), narrow(ink[1]), narrow(ink[2]), narrow(light[0]), narrow(light[1])};
}

// The record borrows the names from `plates`, which must outlive it and not be resized. Levels and
// tints stay null; convert_colour sets them for marks, while an image brings its values in its
// rows.
colour_record plate_converter::over(std::vector<ps_value>& plates) {
    colour_record c{};
    c.flags = cspace_devicen | cspace_cmyk;
    c.icc_index = -1;
    c.dn_count = static_cast<uint16_t>(plates.size());
    c.dn_names = plates.data();
    c.dn_borrowed = 1;
    return c;
}

// Every plate starts as absent, the process inks fill the first six, and the spots come last, so a
// component that names a process plate directly replaces the converted ink there.
void plate_converter::convert_colour(const rip_context* ctx, const colour_record& c) {
    colour_ready = find_route(c, route);
    if (!colour_ready)
        return;
    const gstate* gs = ctx->gs;
    // With overprint and its mode on, a plate that gets no process ink is left as it is on the
    // page; otherwise it is cleared to full light.
    const uint16_t absent = gs->overprint() && gs->overprint_mode() ? level_unpainted : level_full_light;
    levels.assign(route.plates.size(), absent);
    const auto light = [](uint16_t level) { return level >= level_full_light ? 65535U : uint32_t{level}; };
    if (route.process) {
        std::array<uint32_t, 4> v{};
        if (!route.place.empty()) {
            if (route.family != 4)
                v.fill(65535);
            for (size_t i = 0; i < route.place.size(); ++i)
                if (const int at = route.place[i]; at >= 0 && at != nowhere) {
                    // DeviceN levels are light, and their tints count as ink even for red, green
                    // and blue. A level of 45535 is 20000 of ink, which leaves a red component
                    // 45535 of light.
                    const uint32_t ink = 65535 - light(c.dn_levels[i]);
                    v[static_cast<size_t>(at)] = route.family == 4 ? ink : 65535 - ink;
                }
        } else {
            // The alternative colour is read as four CMYK levels; find_route sets family 4 for
            // these spaces.
            const bool alternative = c.flags & (cspace_separation | cspace_devicen);
            const uint16_t* from = alternative ? c.derived + colorant_cyan : c.levels;
            for (int i = 0; i < route.family; ++i)
                v[static_cast<size_t>(i)] = route.family == 4 ? 65535 - light(from[i]) : light(from[i]);
        }
        const inks ink = process_inks(route.family, v, light_colours_below);
        // Zero ink must not be written here, or it would replace `absent` and clear plates that
        // overprint mode is to spare.
        for (size_t i = 0; i < ink.size(); ++i)
            if (ink[i])
                levels[i] = static_cast<uint16_t>(std::min(65535 - ink[i], int{level_full_light}));
    }
    // Spot levels are copied unchanged, so a spot without ink still replaces `absent` on its
    // plate.
    for (size_t i = 0; i < route.place.size(); ++i)
        if (route.place[i] < 0)
            levels[static_cast<size_t>(~route.place[i])] = c.dn_levels[i];
    tints.clear();
    // Tints run against levels: level 0 becomes 1, and full light or above becomes 0.
    for (uint16_t level : levels)
        tints.push_back(level >= level_full_light ? 0 : 1 - static_cast<float>(level) / 65534);
    colour = over(route.plates);
    colour.dn_levels = colour.dn_levels_out = levels.data();
    colour.dn_tints = tints.data();
}

void plate_converter::convert_row(const colour_record& c, const uint8_t* samples, int bits, int32_t count) {
    const size_t plates = image_route.plates.size(), bytes = image_bits == 16 ? 2 : 1;
    size_t components = c.flags & cspace_separation ? 1 : static_cast<size_t>(image_route.family);
    if (c.flags & cspace_devicen)
        components = c.dn_count;
    row.resize(static_cast<size_t>(count) * plates * bytes);
    const auto sample = [&](size_t i) -> uint32_t {
        uint16_t value;
        // A factor of 257 spreads a byte over the whole range, 255 becoming 65535. The high byte
        // that `put` keeps gives the same number back: 200 becomes 51400 and then 200 again.
        if (bits != 16)
            return samples[i] * 257U;
        std::memcpy(&value, samples + 2 * i, 2);
        return value;
    };
    const auto put = [&](size_t at, uint16_t ink) {
        if (bytes == 2)
            std::memcpy(&row[2 * at], &ink, 2);
        else
            row[at] = static_cast<uint8_t>(ink >> 8);
    };
    std::vector<uint16_t> out(plates);
    for (size_t x = 0; x < static_cast<size_t>(count); ++x) {
        std::fill(out.begin(), out.end(), 0);
        if (image_route.process) {
            std::array<uint32_t, 4> v{};
            if (image_route.place.empty()) {
                if (c.flags & cspace_separation)
                    v[3] = sample(x); // its alternative colours aren't at hand
                else
                    for (size_t i = 0; i < components; ++i)
                        v[i] = sample(x * components + i);
            } else {
                // Components that the colour doesn't name count as full light, so they add no ink.
                if (image_route.family != 4)
                    v.fill(65535);
                for (size_t i = 0; i < components; ++i)
                    if (const int at = image_route.place[i]; at >= 0 && at != nowhere) {
                        const uint32_t ink = sample(x * components + i);
                        v[static_cast<size_t>(at)] = image_route.family == 4 ? ink : 65535 - ink;
                    }
            }
            const inks ink = process_inks(image_route.family, v, light_images_below);
            std::copy(ink.begin(), ink.end(), out.begin());
        }
        for (size_t i = 0; i < image_route.place.size(); ++i)
            if (image_route.place[i] < 0)
                out[static_cast<size_t>(~image_route.place[i])] = static_cast<uint16_t>(sample(x * components + i));
        for (size_t i = 0; i < plates; ++i)
            put(x * plates + i, out[i]);
    }
}

// ----- the device

plate_converter& converter_of(const dev_node* node) { return *static_cast<plate_converter*>(node->data); }

bool passes(const plate_converter& converter) {
    return converter.bypass || converter.in_foreign_group || converter.names.size() < process_plates;
}

// While the guard lives the current colour is the converted one.
colour_guard use_converted_colour(rip_context* ctx, const plate_converter& converter) {
    // A null colour leaves the current one in force, which covers erasing and the colours that
    // find_route declines.
    return {ctx->gs, converter.colour_ready && !ctx->gs->erasing() ? &converter.colour : nullptr};
}

void follow_colour(const rip_context* ctx, plate_converter& converter) {
    converter.colour_ready = false;
    const colour_record& c = ctx->gs->colour;
    if (!ctx->gs->erasing() && c.flags & cspace_code && !c.is_pattern() && !passes(converter))
        converter.convert_colour(ctx, c);
}

rip_status set_colour(rip_context* ctx, dev_reason reason, dev_node* node) {
    plate_converter& converter = converter_of(node);
    follow_colour(ctx, converter);
    const colour_guard guard = use_converted_colour(ctx, converter);
    return send_colour(ctx, reason, node->next);
}

// convert_colour picks the level of unpainted plates by the overprint state, so the colour is
// converted and sent again before the change itself goes on.
rip_status overprint(rip_context* ctx, dev_reason reason, dev_node* node) {
    RETURN_IF_FAILED(set_colour(ctx, reason_setup, node));
    return send_overprint(ctx, reason, node->next);
}

rip_status plates_fill(rip_context* ctx, dev_node* node) {
    const colour_guard guard = use_converted_colour(ctx, converter_of(node));
    return send_fill(ctx, node->next);
}

rip_status plates_stroke(rip_context* ctx, dev_node* node) {
    const colour_guard guard = use_converted_colour(ctx, converter_of(node));
    return send_stroke(ctx, node->next);
}

rip_status plates_glyphs(rip_context* ctx, glyph_run run, dev_node* node) {
    const colour_guard guard = use_converted_colour(ctx, converter_of(node));
    return send_glyphs(ctx, run, node->next);
}

void convert_record(image_record& image, plate_converter& converter) {
    image.colour = &converter.image_colour;
    image.bits = converter.image_bits;
    image.ncomps = converter.image_colour.dn_count;
}

rip_status plates_image_begin(rip_context* ctx, image_record* image, dev_node* node) {
    plate_converter& converter = converter_of(node);
    converter.image_ready = false;
    if (image->kind == image_kind::stencil) {
        const colour_guard guard = use_converted_colour(ctx, converter);
        return send_image_begin(ctx, image, node->next);
    }
    // find_route comes last because it needs the six names that passes() makes sure of.
    if (!image->colour || passes(converter) || !converter.find_route(*image->colour, converter.image_route))
        return send_image_begin(ctx, image, node->next);
    converter.image_ready = true;
    converter.image_colour = plate_converter::over(converter.image_route.plates);
    // 16 bits are kept when both the image and the devices below have them; in other cases rows go
    // out with 8.
    converter.image_bits = image->bits == 16 && dev_chain_precision(ctx, node->next) == 16 ? 16 : 8;
    // The caller's record is put back on return, so plates_image_data finds the source's colour
    // and depth in it again.
    const image_record_guard guard(*image);
    convert_record(*image, converter);
    return send_image_begin(ctx, image, node->next);
}

rip_status plates_image_data(rip_context* ctx, image_record* image, dev_node* node) {
    plate_converter& converter = converter_of(node);
    if (!converter.image_ready) {
        const colour_guard guard = use_converted_colour(ctx, converter);
        return send_image_data(ctx, image, node->next);
    }
    if (!image->has_row)
        return send_image_data(ctx, image, node->next);
    // The row must be converted before convert_record replaces the colour, depth and component
    // count that describe the samples.
    converter.convert_row(*image->colour, image->row_data, image->bits, image->width);
    const image_record_guard guard(*image);
    convert_record(*image, converter);
    image->row_data = converter.row.data();
    return send_image_data(ctx, image, node->next);
}

rip_status plates_image_end(rip_context* ctx, dev_node* node) {
    converter_of(node).image_ready = false;
    return send_image_end(ctx, node->next);
}

rip_status plates_open(rip_context*, dev_node* node) {
    node->data = new plate_converter;
    return rip_status::ok;
}

rip_status take_request(rip_context* ctx, const control_request& request, dev_node* node) {
    plate_converter& converter = converter_of(node);
    const auto is_plate = [&converter](ps_value name) {
        return std::find(converter.names.begin(), converter.names.end(), name) != converter.names.end();
    };
    switch (request.code) {
    case control::device_keys: {
        // The devices below go first; `bypass` and the page's names are read after they have
        // returned.
        RETURN_IF_FAILED(send_control(ctx, request, node->next));
        if (converter.bypass)
            return rip_status::ok;
        const page_params* page = ctx->gs->page_device;
        if (!page || page->separation_names.size() < process_plates)
            return rip_status::configurationerror;
        converter.names = page->separation_names;
        return rip_status::ok;
    }
    case control::colorant_painted:
        if (is_plate(request.as<control::colorant_painted>()->name))
            return rip_status::handled;
        break;
    case control::front_converter_on:
    case control::front_converter_off:
        converter.in_foreign_group = request.code == control::front_converter_on;
        // passes() may now answer differently, so the current colour is converted afresh, or its
        // conversion dropped.
        follow_colour(ctx, converter);
        break;
    case control::light_inks:
        // The pairs are cyan with light cyan and magenta with light magenta. Without a conversion
        // the request is answered with its contents untouched.
        if (!converter.bypass && converter.names.size() >= process_plates) {
            const std::vector<ps_value>& plates = converter.names;
            *request.as<control::light_inks>() = {{{plates[1], plates[4]}, {plates[2], plates[5]}},
                                                  converter.light_colours_below};
        }
        return rip_status::ok;
    default:
        break;
    }
    return send_control(ctx, request, node->next);
}

// ----- the output type

class plates_job final : public plane_job {
public:
    using plane_job::plane_job;

    rip_status device_keys(rip_context* ctx, page_output&, page_params& page, ps_dict* keys) override {
        if (!keys)
            return rip_status::ok;
        if (const rip_status status = take_resolution(ctx, page, keys); status != rip_status::ok)
            return accepted(status);
        const dev_node* node = ctx->gs->device_chain;
        while (node && !node->dev.is("@newfdn"))
            node = node->next;
        if (!node)
            return rip_status::configurationerror;
        plate_converter& converter = converter_of(node);
        converter.light_images_below = static_cast<uint32_t>(std::clamp(options.threshold_low, 0.0, 65535.0));
        // The high threshold is an amount of light, the low one above an amount of ink. A high
        // threshold of 49150 gives 16385.
        converter.light_colours_below = 65535 - static_cast<uint32_t>(std::clamp(options.threshold_high, 0.0, 65535.0));
        // Reset before the early return, so that an earlier request's bypass doesn't outlast its
        // colour management.
        converter.bypass = false;
        if (!options.manages_colour)
            return rip_status::ok;
        int32_t converts = -1;
        RETURN_IF_FAILED(cms_setup_from_request(ctx, keys, converts));
        converter.bypass = converts > 0; // the profiles lead to the plates already
        return rip_status::ok;
    }
};

rip_status open_plates(rip_context* ctx, const char* text) {
    job_options o;
    if (!job_options_parse(ctx, text,
                           "roll ignorebbox autobbox width= height= dpi= bits= granularity= bandsize= bufsize= "
                           "totalsize= filename= format= temp= parallel cc mask color_thresh_lo= color_thresh_hi= ",
                           true, o))
        return rip_status::configurationerror;
    auto job = std::make_unique<plates_job>(o, "%%os%%drun%03d.%s");
    job->sep_models = job->process_model = model_devicen;
    job->page_flags = PD_HONOUR_ORDER | PD_ANY_SEPARATION_NAMES;
    RETURN_IF_FAILED(job->open(ctx, text));
    // Parallel output adds the flag for fixed planes to the format that the bit depth selects.
    const uint32_t format = plates_format(o.bits) | (o.parallel ? uint32_t{bw_fixed_planes} : 0);
    return raster_job_install(ctx, std::move(job), {{format, {}, nullptr, 0, 0}}, false, "@newfdn");
}

} // namespace

// plates_open allocates the converter, and the close entry disposes of it.
const dev_class plates_device = {
    .name = "@newfdn",
    .flags = dev_knows_plates | dev_filter,
    .state = dev_converts_colour,
    .colour = set_colour,
    .overprint = overprint,
    .fill = plates_fill,
    .stroke = plates_stroke,
    .glyphs = plates_glyphs,
    .image_begin = plates_image_begin,
    .image_end = plates_image_end,
    .image_data = plates_image_data,
    .open = plates_open,
    .close = dev_delete_state<plate_converter>,
    .control = take_request,
};

const output_type plates_output_types[] = {
    {"newfiledn", open_plates},
    {},
};

} // namespace rip
