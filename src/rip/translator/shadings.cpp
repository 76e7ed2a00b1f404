/*
 * Writes shading patterns as pattern resources of the output, or has the engine paint them.
 * xlat_shading_resource tests whether the output can express the shading, looks among the job's
 * remembered ones, and otherwise lets shading_writer build the dictionary from the geometry or
 * mesh, the colour space and the function resources. Type 1 is cut to the area that marks show, so
 * one pattern may be written again when its area grows. xlat_draw_shading is the other way: it
 * puts a frame on the execution stack that fills the path through the pattern device.
 */
#include "rip/translator/shadings.h"

#include "rip/fonts/entries.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/pattern.h"
#include "rip/kernel/frame.h"
#include "rip/kernel/names.h"
#include "rip/patterns/shading.h"
#include "rip/translator/colour.h"
#include "rip/translator/encoding.h"
#include "rip/translator/functions.h"
#include "rip/translator/job.h"

#include <algorithm>
#include <cmath>

namespace rip {
namespace {

// ----- what a mark shows

float_range ends_of(float from, float width) { return {std::min(from, from + width), std::max(from, from + width)}; }

// Returns the range as it was if the other lies beside it.
float_range narrowed(const float_range& range, const float_range& other) {
    // [0, 1] and [0.25, 2] give [0.25, 1]. [0, 1] and [2, 3] don't meet, so [0, 1] comes back, and
    // the result is never turned round or made empty here.
    const float_range both{std::max(range.lo, other.lo), std::min(range.hi, other.hi)};
    return both.lo < both.hi ? both : range;
}

// The part of a plane that lies in the box, with a pixel around it. A gradient of a web page is defined for all of the
// page, and shows a few millimetres.
xlat_shown_inputs find_shown_part(const shading_record& shading, const device_box& box) {
    // The domain holds a start and a width for each input. A width may be negative, so ends_of
    // sorts the ends.
    const float(&d)[4] = shading.data->domain;
    xlat_shown_inputs shown{{ends_of(d[0], d[1]), ends_of(d[2], d[3])}, {}};
    rip_matrix to_device, from_device;
    mtx_concat(to_device, shading.data->matrix, shading.matrix);
    // Without a usable inverse the box can't be carried back to the shading's plane, so the whole
    // domain counts as shown and `points` stays empty.
    if (!mtx_is_usable(to_device))
        return shown;
    mtx_invert(from_device, to_device);
    device_box part{box.x0 - 1, box.x1 + 1, box.y0 - 1, box.y1 + 1};
    if (!mtx_transform_rect(from_device, part.x0, part.y0, part.x1, part.y1))
        return shown;
    const float_range seen[] = {{part.x0, part.x1}, {part.y0, part.y1}};
    // These are the lengths on the device of one unit of each input.
    const float pixels[] = {std::hypot(to_device.a, to_device.b), std::hypot(to_device.c, to_device.d)};
    for (size_t i = 0; i < 2; ++i) {
        constexpr float most = 1 << 20;
        float_range& range = shown.ranges[i];
        range = narrowed(range, seen[i]);
        // One point for each pixel and one more: half a unit at 400 pixels a unit gives 201. The
        // clamp comes before the cast, so that a huge product stays within what size_t can hold.
        shown.points.push_back(1 + static_cast<size_t>(std::clamp((range.hi - range.lo) * pixels[i], 1.0F, most)));
    }
    return shown;
}

device_box union_of(const device_box& a, const device_box& b) {
    return {std::min(a.x0, b.x0), std::max(a.x1, b.x1), std::min(a.y0, b.y0), std::max(a.y1, b.y1)};
}

// ----- dictionaries

class shading_writer {
public:
    shading_writer(xlat_job& owner, const pattern_record& written, const xlat_shown_inputs& shown_part)
        : job(owner), pattern(written), shading(*written.shading), data(*shading.data), shown(shown_part),
          given(font_dict_entry(written.dictionary, "Shading"_n)), out(owner.spool) {}

    // Puts the dictionary together in `out` and registers it. An equal dictionary gives the
    // resource that exists already. The writer serves for one call, since `out` and `uses` gather
    // as it goes.
    rip_status define(const xlat_space& space, const xlat_resource*& resource) {
        uses.need(xlat_part::patterns);
        uses.need_level(3);
        out << "<</PatternType 2/Shading<</ShadingType " << shading.type
            << (shading.anti_alias ? "/AntiAlias true" : "");
        xlat_put_space(job, space, out << "\n/ColorSpace ", uses);
        out << '\n';
        if (xlat_components values{}; shading.has_background && ps_get_float_array(font_entry(given, "Background"_n),
                                                                                   values.data(), shading.ncomps))
            out << "/Background" << xlat_reals{std::span(values).first(space.components())} << '\n';
        // A box whose right edge lies left of its left edge isn't written.
        if (pattern.bbox[2] >= pattern.bbox[0])
            out << "/BBox" << xlat_reals{pattern.bbox} << '\n';
        write_functions();
        if (shading.type < 4)
            write_geometry();
        else
            write_mesh();
        // Failures on the way are kept in `out`, so this one check stands for all the parts and
        // nothing incomplete is registered.
        RETURN_IF_FAILED((out << ">> >>").status());
        resource = &job.resources.define(xlat_kind::pattern, out, uses);
        return rip_status::ok;
    }

private:
    void write_functions() {
        const ps_value functions = font_entry(given, "Function"_n);
        const size_t count = shading.functions.size();
        if (count == 0)
            return;
        // Only type 1 has shown ranges. For the other types the loop doesn't run and the functions
        // keep their full inputs.
        xlat_shown_inputs inputs{shading_inputs(shading), shown.points};
        for (size_t i = 0; i < shown.ranges.size(); ++i)
            inputs.ranges[i] = narrowed(inputs.ranges[i], shown.ranges[i]);
        out << (count > 1 ? "/Function[" : "/Function ");
        for (size_t i = 0; i < count; ++i) {
            // The entry may be one function for all components or an array of them, so a single
            // function is taken as it stands.
            const ps_value dictionary =
                ps_is_array(functions) ? numbered_entry(functions, static_cast<uint32_t>(i)) : functions;
            const xlat_resource* function = nullptr;
            out.fail(xlat_function_resource(job, dictionary, *shading.functions[i], inputs, function));
            if (!function)
                return;
            // Recording the function makes the document hold its definition, which the line below
            // fetches by key.
            uses.need(*function);
            out << "Transfunctions " << xlat_key{*function} << " get\n";
        }
        out << (count > 1 ? "]\n" : "");
    }

    void write_geometry() {
        const float(&d)[4] = data.domain;
        // The other types keep the order of their ends, because the first belongs to the start of
        // the gradient. Sorting them would turn the colours round.
        const std::vector<float_range> domain =
            shading.type == 1 ? shown.ranges : std::vector<float_range>{{d[0], d[0] + d[1]}};
        constexpr float_range unit{0, 1};
        if (shading.type != 1) {
            // Ghostscript 10.00 draws nothing of a shading whose ends lie too far away for its numbers.
            const auto near = [](float v) { return std::clamp(v, -1e9F, 1e9F); };
            float coords[6];
            std::ranges::transform(data.coords, coords, near);
            // An axial shading has two points, and a radial one has a radius behind each of them.
            out << "/Coords" << xlat_reals{std::span(coords).first(shading.type == 2 ? 4 : 6)};
        }
        // Zero to one is the default for each input, so the entry is needed only if some range
        // differs.
        if (std::ranges::any_of(domain, [&](const float_range& range) { return range != unit; }))
            xlat_put_ranges(out << "/Domain", domain);
        if (shading.type == 1 && !mtx_is_identity(data.matrix))
            out << "/Matrix" << data.matrix;
        if (data.extend[0] || data.extend[1])
            out << "/Extend[" << (data.extend[0] ? "true " : "false ") << (data.extend[1] ? "true]" : "false]");
    }

    void write_mesh() {
        if (shading.type == 5)
            out << "/VerticesPerRow " << data.vertices_per_row << '\n';
        // Data given as plain numbers go out as an array, which needs neither bit sizes nor
        // Decode.
        if (data.bytes.empty()) {
            out << "/DataSource[\n";
            for (const float number : data.numbers)
                (out << xlat_number{number, 4}).wrap(72);
            out << "]\n";
            return;
        }
        std::vector<float_range> decode;
        // The scale maps 0 and 1 to the ends of its range, which are the pair that Decode wants.
        for (const float_scale range : data.decode)
            decode.push_back({range(0), range(1)});
        // A lattice has no edge flags, as its rows tell how the vertices join.
        if (shading.type != 5)
            out << "/BitsPerFlag " << data.bits_per_flag;
        out << "/BitsPerCoordinate " << data.bits_per_coordinate << "/BitsPerComponent " << data.bits_per_component;
        xlat_put_ranges(out << "\n/Decode", decode);
        xlat_put_data_source(job.ctx, job.options, out << "\n/DataSource\n", as_text(data.bytes));
    }

    // The order of these members matters: `data` is initialised through `shading`, so it has to
    // stand behind it. The references must outlive the writer.
    xlat_job& job;
    const pattern_record& pattern;
    const shading_record& shading;
    const shading_data& data;
    const xlat_shown_inputs& shown;
    const ps_dict* given;
    xlat_text out;
    xlat_uses uses;
};

// ----- by the engine

// "@pattern" stands in front of the translator for this one mark.
struct drawing_frame {
    // The frame waits on the execution stack after xlat_draw_shading has returned, so it holds
    // shares of its own in what it draws with.
    ps_owner<ps_dict*> dictionary;
    ps_owner<pattern_record*> pattern;
    ps_owner<rip_path*> path;
    fill_rule rule;
    bool saved;

    // Runs twice. The first call saves the graphics state, puts the pattern device in front and
    // sends the path; `again` brings the second call, which restores the state. The flag is
    // cleared before gs_pop, so that leave() can't pop a second time.
    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        if (std::exchange(saved, false))
            return gs_pop(ctx);
        RETURN_IF_FAILED(gs_push(ctx));
        // Set directly after the push, so that leave() undoes it if a later step fails.
        saved = true;
        RETURN_IF_FAILED(dev_push(ctx, pattern_device));
        RETURN_IF_FAILED(send_control(ctx, {control::pattern_colour, pattern, 0}));
        RETURN_IF_FAILED(send_filled_path(ctx, path, rule));
        return rip_status::again;
    }

    // Restores the state when the frame is left between its two calls or after a failed step.
    void leave(rip_context* ctx) const {
        if (saved)
            static_cast<void>(gs_pop(ctx));
    }
};

// Tells whether the data of a lattice end within a row.
bool ends_within_row(const shading_record& shading) {
    const shading_data& data = *shading.data;
    if (shading.type != 5)
        return false;
    // Two coordinates of 16 bits and three values of 8 make 56 bits, or 7 bytes. With five
    // vertices a row has 35 bytes, so 100 bytes end within one. Each vertex is padded to whole
    // bytes; plain numbers are counted singly, five for such a vertex.
    const int vertex_bits = 2 * data.bits_per_coordinate + data.values * data.bits_per_component;
    const int vertex_size = data.bytes.empty() ? 2 + data.values : (vertex_bits + 7) / 8;
    const size_t row_size = static_cast<size_t>(data.vertices_per_row) * static_cast<size_t>(vertex_size);
    return (data.bytes.empty() ? data.numbers.size() : data.bytes.size()) % row_size != 0;
}

} // namespace

// `ok` with `resource` untouched means that the shading can't be written as a pattern. The caller
// has to set the pointer beforehand to tell the cases apart.
rip_status xlat_shading_resource(xlat_job& job, const pattern_record& pattern, const device_box& mark,
                                 const xlat_resource*& resource) {
    constexpr size_t most_remembered = 256; // Forgetting costs only time: equal shadings are written once in any case.
    const shading_record& shading = *pattern.shading;
    // Ghostscript 10.00 ends the job at a matrix that can't be inverted, and at an incomplete row.
    const bool is_flat = shading.type == 1 && !mtx_is_usable(shading.data->matrix);
    if (job.options.level < 3 || job.options.separations || is_empty_mesh(shading) || is_flat ||
        ends_within_row(shading))
        return rip_status::ok;
    // Only type 1 is cut to the mark. The others count as shown everywhere, so a remembered one
    // serves every later mark.
    device_box area = shading.type == 1 ? mark : xlat_everywhere;
    if (const auto known = job.shadings.find(pattern.id); known != job.shadings.end()) {
        const device_box& before = known->second.area;
        const device_box both = union_of(before, area);
        if (both == before) {
            resource = known->second.resource;
            return rip_status::ok;
        }
        // More marks may follow, so that the area grows in few steps.
        const float width = both.x1 - both.x0, height = both.y1 - both.y0;
        // A union from 0 to 100 becomes -100 to 200, three times as wide. The pattern is then
        // defined anew for that area, and marks written before keep their older resource.
        area = {both.x0 - width, both.x1 + width, both.y0 - height, both.y1 + height};
    }

    std::shared_ptr<const xlat_space> space;
    xlat_conversion conversion;
    RETURN_IF_FAILED(xlat_space_of(job, shading.start_colour, space));
    RETURN_IF_FAILED(conversion.prepare(job, *space, {}));
    const bool is_palette = space->family == xlat_family::indexed && conversion.to->has_unit_ranges();
    // A shading blends in its own colour space, so one whose colours would have to be converted is
    // left out. An indexed space passes if its target has unit ranges.
    if (conversion.changes() && !is_palette)
        return rip_status::ok;
    const xlat_shown_inputs shown = shading.type == 1 ? find_shown_part(shading, area) : xlat_shown_inputs{};
    RETURN_IF_FAILED(shading_writer(job, pattern, shown).define(*space, resource));
    if (job.shadings.size() >= most_remembered)
        job.shadings.clear();
    job.shadings[pattern.id] = {resource, area};
    return rip_status::ok;
}

// Nothing is drawn yet on return: `again` hands control to the interpreter, which runs the frame.
// The shares are taken only once the frame is there, so a full stack leaves nothing to release.
rip_status xlat_draw_shading(rip_context* ctx, pattern_record* pattern, rip_path* path, fill_rule rule) {
    auto* frame = ps_push_frame<drawing_frame>(ctx, 0, "@paintpattern"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    *frame = {ps_share(ctx, pattern->dictionary), ps_share(ctx, pattern), ps_share(ctx, path), rule, false};
    return rip_status::again;
}

} // namespace rip
