// A display list keeps marks so that they can be drawn again. A recorded page is one, and so are the cached marks of a
// form or a pattern cell.
#pragma once

#include "rip/graphics/device.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/pagerecord.h"
#include "rip/graphics/path.h"
#include "rip/kernel/value.h"

#include <cstdint>

namespace rip {

struct dl_store; // It is defined in displaylist/store.h.

enum dl_flags : uint32_t {
    dl_has_glyphs = 0x1,
    dl_has_stroke = 0x2,
    dl_has_image = 0x4,
    dl_has_overprint = 0x40,
    dl_font_changed = 0x80,
    dl_has_transparency = 0x200, // A mark within the clip is composited.
    dl_has_controls = 0x400,
    dl_has_blending = 0x1000, // A mark has another blend mode than Normal.
    dl_has_stencil = 0x2000,  // An image is a stencil, and may be dithered where it lies on the page.
    dl_has_cells = 0x4000,    // Marks were recorded for each cell of a pattern.
    dl_has_fill = 0x8000,
    dl_has_patterns = 0x10000, // A mark stands for all cells of a pattern.
};

// Its object type is type_display_list.
struct display_list : ps_object {
    display_list *newer, *older; // All lists of a context are linked.
    int32_t id;                  // A form's list has the form's id.
    bool is_pattern_cell;
    bool takes_overprint; // The marks of an uncoloured cell in a document overprint as the mark does that it fills.
    // True if all marks of a form or cell lie inside its box, so that no clip is needed.
    bool marks_inside_clip;
    // The pixels of a cell that has few, so that thin shapes on its edge are kept. Otherwise it is empty.
    pixel_box small_cell;
    bool thins_strokes;  // Strokes and clips of a small turned cell get about as many pixels as their area has.
    bool is_fine;        // The cell was recorded as dl_fine_cells paints it.
    int64_t bytes;       // The list keeps this many bytes, samples included.
    device_box box;      // The box holds all marks. While there are none, its minimum lies above its maximum.
    rip_path* clip;      // A form or cell is clipped to this counted path, which is its box.
    uint32_t flags;      // These are dl_flags.
    line_state recorded; // This state was in force when the recording began.
    line_state replayed; // Whoever draws a form or cell sets the state under which it is to appear.
    // A list moves by whole pixels. The cells of a turned pattern lie between those, and have to meet, so their paths
    // and images are moved by this much more.
    device_point fraction;
    // Later cells of a pattern cover all other pixels of the one that is drawn next. If the box is empty, nobody knows.
    pixel_box seen;

    // Draws the list. It returns `again` when a frame was pushed, and `handled` when there is nothing to draw. `ok`
    // means that the list doesn't fit the state `current`: the caller must draw the content in another way.
    rip_status (*play)(rip_context*, display_list*, const line_state* recorded, line_state* current,
                       decltype(dev_class::paint_object) fallback, dev_node* node);

    dl_store* store; // The list owns its store.

    // A host's device may make a list in place of a recorder. This is the host's object that such a list stands for.
    void* host;
    void (*host_release)(void* host);
};

// True if the marks of a page are composited.
inline bool dl_is_composited(const display_list& page) { return page.flags & dl_has_transparency; }

} // namespace rip
