// What lies in a list's stream of records.
//
// A record is a mark, or an item of the state that marks are drawn in. Items are written when a mark needs them and
// differ from the ones before; a reader remembers where the latest of each kind lies and looks at it only when a mark
// is drawn. Each block of the stream begins with the places of all items in force, so that a reader can skip blocks
// whose marks it doesn't need.
#pragma once

#include "rip/colour/colour.h"
#include "rip/displaylist/stream.h"
#include "rip/graphics/gstate.h"
#include "rip/images/image.h"

#include <cstdint>

namespace rip {

// In the order in which they are put into force.
enum dl_item : uint8_t {
    item_line, // line_state and dash
    item_halftone,
    item_transfer,
    item_params,
    item_clip,
    item_colour,
    item_second_colour, // see control::colour_in_use
    item_count,
};

enum class dl_record : uint8_t {
    items = 0, // the first of a block
    item = 1,  // code: a dl_item; its value follows
    use_item,  // code: a dl_item; an earlier record of it counts again

    // marks
    path, // code: a dl_paint, bits: the rule
    same_path,
    region,
    glyphs,
    image,
    list, // another list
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
    uint32_t size; // of the record, a multiple of 8
};

struct dl_items : dl_head {
    dl_position at[item_count];
};
struct dl_use_item : dl_head {
    dl_position at;
};

struct dl_line : dl_head {
    line_state state; // without the font
    float dash_offset;
    int32_t dash_count; // floats follow
};
struct dl_object : dl_head { // halftone, transfer, params: kept by the store
    void* object;
};
struct dl_clip : dl_head { // code: the rule
    bool is_region;        // else a path follows
};
struct dl_colour : dl_head {
    ps_value intent;
    colour_record colour; // the DeviceN block follows; then, for patterns, the matrix that they are relative to
    uint64_t extra;       // second colour: the byte that came with it
};

// A mark reaches the rows from y0 up to y1.
struct dl_mark : dl_head {
    int32_t y0, y1;
};
struct dl_same_path : dl_mark {
    dl_position at;
};
struct dl_list_mark : dl_mark {
    struct display_list* list; // kept by the store
    line_state placement;
};
struct dl_blend : dl_mark {
    blend_params params; // its colour as dl_colour follows, then the data
    uint64_t data_size;
};
struct dl_control : dl_mark {
    control request;
    bool has_data; // `argument` bytes follow
    int64_t argument;
    void* value;
};
struct dl_marker : dl_mark {
    int64_t value;
};
struct dl_image : dl_mark {
    image_record image; // without pointers
    uint32_t group_rows, mask_group_rows;
    uint32_t groups, mask_groups; // positions of the rows, in groups of so many
    uint32_t decode_count, key_count;
    bool has_colour, all_rows;
    bool tiled;
    // follow: the positions, decode values, colour keys, the colour as dl_colour, the outline as a path
};

// ----- shapes

size_t path_bytes(const rip_path* path);
size_t put_path(uint8_t* to, const rip_path* path); // answers path_bytes
// Into `path`, which must be ours alone and is replaced when it is too small or null.
rip_status get_path(rip_context* ctx, const uint8_t* from, float dx, float dy, rip_path*& path);
size_t region_bytes(const region* r);
void put_region(uint8_t* to, const region* r);
region* get_region(rip_context* ctx, const uint8_t* from, int32_t dx, int32_t dy); // null: no memory

} // namespace rip
