// What marks are drawn on: a page, a form, a pattern's cell or a glyph. It has one writer, or one for each plate.
#pragma once

#include "rip/translator/document.h"
#include "rip/translator/images.h"
#include "rip/translator/writer.h"

namespace rip {

enum class xlat_canvas_kind : uint8_t { page, included_file, form, cell, glyph };

enum class xlat_opi_version : uint8_t { none, v1_3, v2_0 };
struct xlat_opi_level {
    xlat_opi_version version;
    bool ends_with_image;
};

class xlat_canvas {
public:
    // `own_to_device`: from the space that its coordinates are written in.
    xlat_canvas(xlat_job& owner, xlat_canvas_kind what, const rip_matrix& own_to_device, bool has_own_colours);
    ~xlat_canvas();

    // Its text becomes a procedure or a resource, so it can't read data from the file that it stands in.
    bool is_captured() const { return kind != xlat_canvas_kind::page && kind != xlat_canvas_kind::included_file; }
    // A matrix that leads to device space, as one that leads to the canvas's own.
    rip_matrix from_engine(const rip_matrix& m) const;
    // Adds a mark's box to `marked`. False: the clip hides it all, and it need not be written.
    bool mark(device_box box);
    // Clips everything that is to come.
    void limit_to(const xlat_box& box);
    // The first error of its writers.
    rip_status status() const;

    xlat_job& job;
    rip_context* const ctx;
    const xlat_canvas_kind kind;
    const bool takes_colour; // false: its marks have the colour of whoever calls it
    const rip_matrix to_device;
    rip_matrix from_device;
    int digits; // the decimals that make about a thousandth of a point

    std::vector<const xlat_plate*> plates;
    std::deque<xlat_writer> writers;
    std::optional<device_box> marked;

    xlat_image_notices image_notices;
    std::unique_ptr<xlat_image> image; // whose rows are coming
    std::vector<xlat_opi_level> opi_levels;
    bool invisible_text = false;

private:
    std::optional<device_box> limit;
};

// In the current colour. Both may answer `again`, when the engine has to paint a shading.
rip_status xlat_fill(xlat_canvas& canvas, rip_path* path, fill_rule rule);
rip_status xlat_stroke(xlat_canvas& canvas, rip_path* path);

} // namespace rip
