/*
 * Works out what the current colour paints and writes it as PostScript operators.
 * xlat_current_paint reads the colour or pattern, converts the components and, for composite
 * output, chooses a notation. xlat_colour_on reduces that paint to what one plate shows, or to
 * nothing where the plate is spared, and xlat_put_colour writes a colour and notes the resources
 * it needs. For separations no notation is chosen, because each plate gets a gray made from its
 * ink.
 */
#include "rip/translator/colour.h"

#include "rip/graphics/gstate.h"
#include "rip/graphics/pattern.h"
#include "rip/translator/canvas.h"
#include "rip/translator/captures.h"
#include "rip/translator/job.h"
#include "rip/translator/shadings.h"

#include <algorithm>

namespace rip {
namespace {

using notation = xlat_colour::notation;

std::span<const float> values_of(const xlat_colour& colour) { return std::span(colour.values).first(colour.count); }

// For CIE-based colours that the engine has converted.
void bring_to_preferred_space(const xlat_options& options, xlat_paint& paint) {
    // The colour passes through inks, and black darkens each light: cyan 0.2 with black 0.5 leaves
    // (1 - 0.2) * (1 - 0.5) = 0.4. The inks are a separate copy, so values can be overwritten. The
    // weights for gray add up to 1, which keeps white at 1.
    xlat_components& values = paint.colour.values;
    const auto wanted = static_cast<size_t>(options.preferred_components);
    if (paint.space->components() == wanted)
        return;
    const xlat_inks inks = xlat_inks_that_look_like(std::span(values).first(paint.space->components()));
    const auto light = [&inks](size_t i) { return (1 - inks[i]) * (1 - inks[xlat_black]); };
    if (wanted == 4)
        values = {inks[0], inks[1], inks[2], inks[3]};
    else if (wanted == 3)
        values = {light(0), light(1), light(2)};
    else
        values = {0.3F * light(0) + 0.59F * light(1) + 0.11F * light(2)};
    paint.space = &xlat_device_space(wanted);
}

rip_status choose_notation(xlat_job& job, const xlat_space& space, xlat_colour& colour) {
    // The order matters: "All" is a separation too, so it is caught before the searches for hifi
    // and spot resources. A general colour space is the last resort.
    if (space.family == xlat_family::device) {
        colour.form = notation::device;
        // An RGB colour of 0.5 0.5 0.5 becomes the gray 0.5, with a single operand. Only exactly
        // equal values qualify, and paint.space goes on naming the space with three components.
        if (colour.count == 3 && colour.values[0] == colour.values[1] && colour.values[1] == colour.values[2]) {
            colour.count = 1;
            colour.values = {colour.values[0]};
        }
    } else if (space.is_separation("All")) {
        colour.form = notation::registration;
    } else if (const xlat_resource* hifi = xlat_hifi_resource(job, space)) {
        colour.form = notation::hifi;
        colour.resource = hifi;
        colour.values = {job.spaces.hifi_tint.value_or(colour.values[0])};
    } else if (const xlat_resource* spot = xlat_spot_resource(job, space)) {
        colour.form = notation::spot;
        colour.resource = spot;
    } else {
        colour.form = notation::space;
        return xlat_space_resource(job, space, colour.resource);
    }
    return rip_status::ok;
}

rip_status read_components(xlat_canvas& canvas, const colour_record& current, xlat_paint& paint) {
    xlat_job& job = canvas.job;
    xlat_colour& colour = paint.colour;
    RETURN_IF_FAILED(xlat_space_of(job, current, paint.given));
    // An indexed colour has one component, its index, whatever its base space. DeviceN tints lie
    // in an array of their own.
    if (current.flags & cspace_indexed)
        colour.values[0] = current.index;
    else
        std::copy_n(current.flags & cspace_devicen ? current.dn_tints : current.values, paint.given->components(),
                    colour.values.begin());

    xlat_conversion conversion;
    RETURN_IF_FAILED(conversion.prepare(job, *paint.given, canvas.plates));
    // Converts in place: from here on the components belong to paint.space, while paint.given
    // still tells how the colour was set.
    conversion(colour.values);
    paint.space = conversion.to;
    if (conversion.passes_cie && !job.options.separations)
        bring_to_preferred_space(job.options, paint);
    colour.count = paint.space->components();
    // Going from four components to one leaves three old values behind. They are cleared so that
    // equal colours don't differ when play_form compares the inherited state.
    std::fill(colour.values.begin() + static_cast<ptrdiff_t>(colour.count), colour.values.end(), 0.0F);
    paint.paints = !paint.space->is_separation("None");
    // Zeros are spared only for a colour that was set in DeviceCMYK itself. One that the
    // conversion has turned into CMYK doesn't qualify, hence the test of given.
    paint.overprint.spares_zeros &= paint.given.get() == &xlat_device_space(4);
    return job.options.separations || !paint.paints ? rip_status::ok : choose_notation(job, *paint.space, colour);
}

rip_status read_pattern(xlat_canvas& canvas, pattern_record& pattern, const device_box& mark, xlat_paint& paint) {
    xlat_colour& colour = paint.colour;
    if (pattern.tiling) {
        RETURN_IF_FAILED(xlat_cell_resource(canvas.job, pattern, colour.pattern));
        colour.pattern_matrix = canvas.from_engine(pattern.tiling->cell_state.ctm);
        paint.only_fills = canvas.job.options.level == 1;
    } else {
        RETURN_IF_FAILED(xlat_shading_resource(canvas.job, pattern, mark, colour.pattern));
        colour.pattern_matrix = canvas.from_engine(pattern.shading->matrix);
        // Without a resource the pattern itself is handed on for drawing. The pointer is borrowed,
        // so the paint must not outlive the record.
        paint.drawn_shading = colour.pattern ? nullptr : &pattern;
        paint.only_fills = !colour.pattern;
    }
    const rip_matrix& m = colour.pattern_matrix;
    // A singular matrix paints nothing. The products are taken in double because small scales
    // vanish in float, where 1e-25 * 1e-25 underflows to 0.
    paint.paints = double{m.a} * m.d != double{m.b} * m.c;
    return rip_status::ok;
}

void put_values(const xlat_colour& colour, xlat_text& out) {
    for (const float value : values_of(colour))
        out << xlat_number{value};
}

void put_device_colour(const xlat_colour& colour, std::string_view prefix, xlat_text& out, xlat_uses& uses) {
    static constexpr std::string_view operators[] = {"", "g", "", "r", "k"}; // by the number of components
    put_values(colour, out);
    out << prefix << operators[colour.count];
    if (colour.count < 4)
        xlat_note_process_colours(colour.count, uses);
    // Only inks above zero count as used: 0 0.5 0 1 sets bits 1 and 3.
    for (size_t i = 0; i < 4 && colour.count == 4; ++i)
        if (colour.values[i] > 0)
            uses.process_colours.set(i);
    uses.cmyk_extension |= colour.count == 4;
}

} // namespace

rip_status xlat_current_paint(xlat_canvas& canvas, xlat_paint& paint, const device_box& mark) {
    const gstate& gs = *canvas.ctx->gs;
    const colour_record& current = gs.colour;
    // Where colour isn't taken, the paint is returned as it came in.
    if (!canvas.takes_colour)
        return rip_status::ok;
    paint.overprint = {gs.overprint(), gs.overprint_mode()};
    if (current.is_pattern()) {
        paint.paints = current.pattern != nullptr; // The first colour of a Pattern space paints nothing.
        if (current.pattern)
            RETURN_IF_FAILED(read_pattern(canvas, *current.pattern, canvas.seen_part(mark), paint));
        // Testing paints first covers a null pattern, which must not be dereferenced, and a
        // singular matrix, whose result read_components would overwrite. Shadings and coloured
        // cells are complete here; an uncoloured cell goes on to read the colour beneath it.
        if (!paint.paints || !current.pattern->tiling || current.pattern->tiling->paint_type == 1)
            return rip_status::ok;
    }
    return read_components(canvas, current, paint);
}

// ----- plates

bool xlat_space_has_plate(const xlat_space& space, const xlat_plate& plate) {
    if (space.is_named())
        return space.is_separation("All") || std::ranges::find(space.colorants, plate.name) != space.colorants.end();
    // A gray belongs to the black plate alone, any other device colour to all the process plates.
    return space.components() == 1 ? plate.process == xlat_black : plate.process.has_value();
}

float xlat_ink_on(const xlat_plate& plate, const xlat_space& space, const xlat_components& values) {
    if (!space.is_named())
        return plate.process ? xlat_inks_of_device_colour(std::span(values).first(space.components()))[*plate.process]
                             : 0;
    // "All" puts its first value on every plate. A plate that is not among the colorants gets no
    // ink.
    for (size_t i = 0; i < space.components(); ++i)
        if (space.colorants[i] == plate.name || space.is_separation("All"))
            return values[i];
    return 0;
}

// A device colour covers all four process plates, even when it is a gray.
bool xlat_spares_plate(const xlat_space& space, const xlat_plate& plate, bool overprint) {
    // Without overprint only "None" spares a plate. Any other named colour knocks out the plates
    // it doesn't print on, as xlat_colour_on then finds no ink there and gives white.
    return space.is_separation("None") ||
           (overprint && (space.is_named() ? !xlat_space_has_plate(space, plate) : !plate.process));
}

std::optional<xlat_colour> xlat_colour_on(const xlat_paint& paint, const xlat_plate* plate) {
    if (!plate)
        return paint.colour;
    if (!paint.space) { // A coloured pattern has a cell for each plate that there was when it was made.
        const std::vector<int32_t>& cells = paint.colour.pattern->plates;
        if (std::ranges::find(cells, plate->number) != cells.end())
            return paint.colour;
        // Gray 1 is white and erases what lies beneath, while an empty result leaves the plate
        // untouched.
        return paint.overprint.on ? std::nullopt : std::optional(xlat_colour::gray(1));
    }
    const float ink = xlat_ink_on(*plate, *paint.space, paint.colour.values);
    if (xlat_spares_plate(*paint.space, *plate, paint.overprint.on) ||
        (paint.overprint.on && paint.overprint.spares_zeros && ink == 0))
        return std::nullopt;
    // Ink and gray run in opposite directions: ink 0.3 is gray 0.7. The pattern goes along for
    // uncoloured cells, which are painted in this gray.
    xlat_colour colour = xlat_colour::gray(1 - ink);
    colour.pattern = paint.colour.pattern;
    colour.pattern_matrix = paint.colour.pattern_matrix;
    return colour;
}

// ----- operators

void xlat_put_colour(const xlat_job& job, const xlat_colour* from, const xlat_colour& to, const xlat_plate* plate,
                     xlat_text& out, xlat_uses& uses) {
    // A null from means that nothing is known of the colour in force. A pattern replaces the
    // colour space, so after one the space has to be selected again.
    const bool space_in_force = from && !from->pattern && from->resource == to.resource;
    if (to.resource && !space_in_force)
        uses.need(*to.resource);
    // Level 1 has no patterns: the prolog keeps the colour beneath one as operands and the name of their operator.
    const bool is_emulated = to.pattern && job.options.level == 1;
    // The slash leaves the operator's name on the stack unexecuted, for msp2 to take up: a gray of
    // 0.5 leaves 0.5 and /g.
    const std::string_view prefix = is_emulated ? "/" : "";
    switch (to.form) {
    case notation::none:
        break;
    case notation::device:
        put_device_colour(to, prefix, out, uses);
        break;
    case notation::registration:
        uses.need(xlat_part::custom_colours);
        // The tint is turned into a gray level, so full ink, 1, is written as 0.
        out << xlat_number{1 - to.values[0]} << ' ' << prefix << "sg";
        break;
    case notation::spot:
        out << xlat_number{to.values[0], 3, false} << xlat_string{to.resource->colour_key} << prefix << "cc";
        break;
    case notation::hifi:
        out << xlat_string{to.resource->colour_key} << xlat_number{to.values[0]} << prefix << "hfc";
        break;
    case notation::space:
        if (!space_in_force)
            xlat_select_space(job, *to.resource, out);
        put_values(to, out);
        out << "setcolor";
        break;
    }
    if (to.pattern) {
        uses.need(*to.pattern);
        // An uncoloured pattern needs the colour beneath it as operands. In the emulation they are
        // still on the stack; otherwise the colour has just been set, and currentcolor fetches its
        // components back for msp3. A coloured pattern takes only its matrix and key.
        const bool uncoloured = to.form != notation::none;
        out << (uncoloured && !is_emulated ? " currentcolor " : "") << to.pattern_matrix
            << xlat_key{*to.pattern, plate ? plate->number : 0};
        if (uncoloured)
            out << (is_emulated ? " msp2" : " msp3");
        else
            out << " msp1";
    }
}

} // namespace rip
