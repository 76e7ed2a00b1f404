// The player reads a list and sends its marks to a device, each in the state in which it was recorded.
#pragma once

#include "rip/displaylist/store.h"
#include "rip/displaylist/tiles.h"
#include "rip/graphics/displaylist.h"

#include <memory>
#include <vector>

namespace rip {

class image_player;

class dl_player {
public:
    dl_player(rip_context* context, display_list* played, dev_node* target);
    ~dl_player();
    dl_player(const dl_player&) = delete;
    dl_player& operator=(const dl_player&) = delete;

    // Returns `again` when a device has pushed a frame: call it once more after that frame. Any other answer means that
    // all is drawn, or that an error ended the replay.
    rip_status run();
    rip_status finish(); // Tells the devices that a pattern colour has ended.

    rip_context* ctx;
    const ps_owner<display_list*> list;
    dev_node* node; // This device takes the marks.

    // When `culls` is set, only marks that reach the rows from y0 up to y1 are drawn.
    bool culls = false;
    int32_t y0 = INT32_MIN, y1 = INT32_MAX;
    // The clips of a page become regions within this one. Those of other lists are paths that narrow the clip in force.
    ps_owner<region*> page_region;
    int32_t dx = 0, dy = 0;  // The list is moved by this many pixels.
    device_point fraction{}; // See display_list::fraction.
    // With tiles, each mark is drawn in all cells at once. The list may then hold only fills, strokes, text, images
    // that fill the cell and control requests, which are sent once. Images are drawn in all cells, however small these
    // are, and other marks in no more than can be told apart.
    const dl_tiles *tiles = nullptr, *image_tiles = nullptr;

    // The marks of a cell are painted into this view instead of being drawn, or the layers that it has shown are drawn
    // in their place.
    dl_layer_view* found_layers = nullptr;
    dl_layer_painter* shown_layers = nullptr;

    device_point exact_move() const {
        return {static_cast<float>(dx) + fraction.x, static_cast<float>(dy) + fraction.y};
    }

private:
    friend class image_player;

    template<class Record> const Record* here(rip_status* error) {
        return reinterpret_cast<const Record*>(store.records.at(ctx, {block, offset}, error));
    }
    bool reached(const dl_mark* mark) const {
        return !culls || (int64_t{mark->y1} + dy > y0 && int64_t{mark->y0} + dy < y1);
    }
    rip_status apply_items();
    rip_status apply(dl_item item, dl_position at);
    rip_status apply_line(const dl_line* record);
    rip_status apply_clip(dl_position at);
    rip_status apply_page_clip(dl_position at);
    rip_status apply_tile_clip(dl_position at);
    rip_status find_pixels(rip_path* path, fill_rule rule, region* limit, region*& result) const;
    rip_status find_pixels_in_small_cell(rip_path* path, fill_rule rule, region*& result) const;
    rip_status clip_region(dl_position at, region* within, ps_owner<region*>& result);
    rip_status read_path_of(const dl_mark* mark, rip_path*& path);
    rip_status apply_colour(const dl_colour_item* item);
    rip_status play_mark(const dl_mark* mark);
    rip_status play_in_tiles(const dl_mark* mark);
    rip_status fill_in_tiles(const dl_mark* mark);
    rip_status fill_tiles(region* pixels);
    bool begins_layer();
    rip_status play_shape(const dl_mark* mark);
    rip_status play_path(rip_path* path, const dl_mark* mark);
    rip_status play_list(const dl_mark* mark);
    rip_status play_blend(const dl_mark* mark);
    rip_status play_control(const dl_mark* mark);
    void follow_groups(control request);
    rip_status follow_masks(const dl_control& record, const control_request& request);
    rip_status limit_mask(uint32_t group);
    bool is_hidden(const dl_mark* mark);
    bool leaves_out(const dl_control& group) const;

    dl_store& store;
    uint32_t block = 0, offset = 0;
    uint32_t changed = 0; // Bit i is set while item i still has to be put into force.
    dl_position wanted[item_count];
    uint32_t until_poll = 64;

    // Two paths are used in turn, because devices hold on to the last one until they get the next.
    struct read_path {
        rip_path* path = nullptr;
        dl_position at;
    };
    read_path paths[2];
    int last_path = 0;

    struct page_clip {
        dl_position at;
        uint32_t limit; // the number of the mask whose limits it lies within, see limited_masks
        ps_owner<rip_path*> clip;
    };
    page_clip page_clips[16];
    uint32_t next_page_clip = 0;
    ps_owner<rip_path*> start_clip; // This clip was in force when the replay began.
    uint32_t start_clip_rule = 0;
    bool clip_saved = false;
    ps_owner<region*> tile_clip; // This is the clip within a cell. Null stands for the whole cell.
    dl_turned_clip turned_clip; // This is the same clip as a path, which it has none of if it was recorded as a region.

    // In a cell that lies between whole pixels, a clip that was recorded as a region doesn't move as exactly as a path,
    // and one that was recorded as a path may get fewer pixels (display_list::thins_strokes). So the marks of a group
    // are held within the group's own clip, for each open group that the list has begun. Otherwise the group's box,
    // which ends with the band, would cut them.
    struct group_clip {
        ps_owner<rip_path*> clip;
        fill_rule rule;
    };
    std::vector<group_clip> group_clips;

    // These soft masks have been drawn, and marks may still be seen through them.
    struct drawn_mask {
        int32_t id;
        uint32_t group;
    };
    std::vector<drawn_mask> masks;
    size_t most_masks = 8; // When there are more, those that are over are looked for.

    // These soft masks are being drawn, and page_region has only those of their pixels through which marks are seen.
    struct limited_mask {
        uint32_t group;
        ps_owner<region*> outside; // what page_region was before
    };
    std::vector<limited_mask> limited_masks;

    bool skips_masks;           // Nothing on a page that isn't composited uses a soft mask.
    int32_t skipped_groups = 0; // This many open groups aren't drawn.

    int32_t layer = -1;       // The last mark belongs to this layer,
    dl_position layer_colour; // which has this colour,
    bool layer_paints = true; // and may leave no marks.

    rip_matrix pattern_base;
    std::vector<uint64_t> scratch; // It holds the operands of the last mark, which a device may look at later.
    std::unique_ptr<image_player> image;
};

// Has the view told which pixels the layers of a single cell paint. Its neighbours lie `step` pixels apart. Null pixels
// stand for all.
rip_status dl_view_cell(rip_context* ctx, display_list* cell, float step, region* pixels, dev_node* node,
                        dl_layer_view& view);
// Puts another clip into force and tells the devices. `evenodd` is state_clip_evenodd or 0.
rip_status dl_use_clip(rip_context* ctx, rip_path* clip, uint32_t evenodd, dev_node* node);
// Puts a recorded line state into force, moved by whole pixels. The font and the sampled functions stay as they are.
void dl_set_line_state(gstate* gs, const line_state& recorded, int32_t dx, int32_t dy);
// Returns the colour of a record. Its DeviceN arrays point into the record.
colour_record dl_colour_of(const dl_colour_item* item);

} // namespace rip
