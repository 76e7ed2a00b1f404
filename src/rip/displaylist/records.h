// These are the records of a list's stream.
//
// A record is either a mark, or an item of the state that marks are drawn in. An item is written when a mark needs it
// and it differs from the one before. A reader remembers where the latest item of each kind lies, and looks at it only
// when a mark is drawn. Each block of the stream begins with the places of all items in force, so that a reader can
// skip the blocks whose marks it doesn't need.
#pragma once

#include "rip/displaylist/stream.h"
#include "rip/graphics/colour.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/image.h"
#include "rip/graphics/transparency.h"

#include <array>
#include <cstdint>

namespace rip {

// Items are put into force in this order.
enum dl_item : uint8_t {
    item_line, // This is the line_state with the dash pattern.
    item_halftone,
    item_transfer,
    item_params,
    item_clip,
    item_transparency, // Only the list of a page has it. Others have control requests.
    item_colour,
    item_count,
};

enum class dl_record : uint8_t {
    items = 0, // Each block begins with this record.
    item = 1,  // The code is a dl_item, whose value follows.
    use_item,  // The code is a dl_item, of which an earlier record counts again.

    // The other kinds are marks.
    path, // The code is a dl_paint, and the bits are the fill rule.
    same_path,
    region,
    glyphs,
    image,
    list,  // Another list is drawn.
    cells, // The cells of a pattern are painted within the clip.
    blend,
    blend_shaped,
    control,
    marker,
};

enum dl_paint : uint8_t { paint_fill, paint_stroke };

struct dl_head {
    dl_record kind;
    uint8_t code;
    uint16_t bits;
    uint32_t size; // The size is that of the whole record, and a multiple of 8.
};

struct dl_items : dl_head {
    dl_position at[item_count];
};
struct dl_use_item : dl_head {
    dl_position at;
};

struct dl_line : dl_head {
    line_state state; // Its font is left out.
    float dash_offset;
    int32_t dash_count; // This many floats follow.
};
// The store keeps the object alive.
template<class Object> struct dl_object : dl_head { Object* object; };
using dl_halftone = dl_object<halftone_set>;
using dl_transfer = dl_object<ps_object>; // the colorant_levels
using dl_params = dl_object<param_cache>; // tables sampled from functions
// Its bits are the fill rule.
struct dl_clip : dl_head {
    bool is_region; // True if a region follows, false if a path does.
};
struct dl_transparency : dl_head {
    tr_params params;
};
// A page may have a million colours, and about half of the words of each are 0. So the words of a colour that is
// neither DeviceN nor a pattern follow without these: bit i of `bits` is set if word i is there. Any other colour is a
// dl_colour, whose bits are 0.
struct dl_colour_item : dl_head {
    ps_value intent;
};
using colour_words = std::array<uint64_t, sizeof(colour_record) / sizeof(uint64_t)>;
struct dl_colour : dl_colour_item {
    // The DeviceN arrays follow the record. For a pattern, the matrix that it is relative to comes after them.
    colour_record colour;
};

// A mark reaches the rows from y0 up to y1.
struct dl_mark : dl_head {
    int32_t y0, y1;
};
struct dl_same_path : dl_mark {
    dl_position at;
};
struct dl_list_mark : dl_mark {
    struct display_list* list; // The store keeps it alive.
    line_state placement;
};
struct dl_cells_mark : dl_mark {
    struct pattern_record* pattern; // The store keeps it alive.
    bool is_stroke;                 // The cells fill a stroke.
    device_point moved;             // They lie so far from where the pattern has them.
};
struct dl_blend : dl_mark {
    blend_params params; // The blend's colour follows as a dl_colour, and then its data.
    uint64_t data_size;
};
struct dl_control : dl_mark {
    control_request request; // Its record follows, if it has a size.
    uint32_t group;          // For group_begin and group_end, this is the group's number in dl_store::groups.

    control_request with_record() const {
        return {request.code, request.size ? const_cast<dl_control*>(this) + 1 : request.data, request.size};
    }
};
struct dl_marker : dl_mark {
    int64_t value;
};
struct dl_image : dl_mark {
    image_record image; // Its pointers are null.
    uint32_t group_rows, mask_group_rows;
    // The rows lie in this many groups, each of `group_rows` or `mask_group_rows` rows.
    uint32_t groups, mask_groups;
    uint32_t decode_count, key_count;
    bool has_colour;
    bool tiled;
    // The record is followed by the groups' positions, the decode values, the colour keys, the colour as a dl_colour
    // and the outline as a path.
};

// ----- shapes

// How a path is written.
struct path_layout {
    int width;            // the bytes of each step
    size_t glyphs, bytes; // where the glyphs lie, and how many bytes there are
};
path_layout layout_of(const rip_path* path);
void put_path(uint8_t* to, const rip_path* path, const path_layout& layout);
// Reads a path into `path`, which is replaced when it is null, shared or too small.
rip_status get_path(rip_context* ctx, const uint8_t* from, float dx, float dy, rip_path*& path);
size_t region_bytes(const region* r);
void put_region(uint8_t* to, const region* r);
// Returns null when memory runs out.
region* get_region(rip_context* ctx, const uint8_t* from, int32_t dx, int32_t dy);

} // namespace rip
