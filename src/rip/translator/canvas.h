// What marks are drawn on: a page, a form, a pattern's cell or a glyph. It has one writer, or one for each plate.
#pragma once

#include "rip/translator/document.h"
#include "rip/translator/images.h"
#include "rip/translator/writer.h"

namespace rip {

enum class xlat_canvas_kind : uint8_t { page, included_file, form, cell, glyph };

enum class xlat_opi_version : uint8_t { none, v1_3, v2_0 };
// An OPI comment block that has been begun and still needs its end.
struct xlat_opi_level {
    xlat_opi_version version;
    bool ends_with_image;
};

class xlat_canvas {
public:
    // `own_to_device` leads from the space that the canvas's coordinates are written in to device space.
    xlat_canvas(xlat_job& owner, xlat_canvas_kind what, const rip_matrix& own_to_device, bool has_own_colours);
    ~xlat_canvas();

    // True if the canvas's text becomes a procedure or a resource, which can't read data from the file that it stands
    // in.
    bool is_captured() const { return kind != xlat_canvas_kind::page && kind != xlat_canvas_kind::included_file; }
    // Turns a matrix that leads to device space into one that leads to the canvas's own space.
    rip_matrix from_engine(const rip_matrix& m) const;
    // Returns what the clip leaves of a mark's box. A glyph will be shown in other places too, where no clip is known.
    device_box seen_part(const device_box& box) const;
    // Adds a mark's box to `marked`. Returns false if the clip hides the whole mark, which then need not be written.
    bool mark(device_box box);
    // Clips all later marks to the box.
    void limit_to(const xlat_box& box);
    // Returns the first error of the canvas's writers.
    rip_status status() const;

    xlat_job& job;
    rip_context* const ctx;
    const xlat_canvas_kind kind;
    const bool takes_colour; // If false, marks have the colour of whoever calls the canvas's procedure.
    const rip_matrix to_device;
    rip_matrix from_device;
    int digits; // With this many decimals a coordinate is exact to about a thousandth of a point.

    std::vector<const xlat_plate*> plates;
    std::deque<xlat_writer> writers;
    std::optional<device_box> marked; // This box holds all marks so far, in device space.
    // The transfer functions of a cell's first mark are those of the whole cell.
    std::optional<const xlat_resource*> cell_transfer;

    xlat_image_notices image_notices;
    std::unique_ptr<xlat_image> image; // This is the image whose rows are arriving, if there is one.
    std::vector<xlat_opi_level> opi_levels;

private:
    std::optional<device_box> limit;
};

// These paint in the current colour. Both return `again` when the engine has to paint a shading first.
rip_status xlat_fill(xlat_canvas& canvas, rip_path* path, fill_rule rule);
rip_status xlat_stroke(xlat_canvas& canvas, rip_path* path);

} // namespace rip
