// The device chain. Every mark, every change that devices care about and every control request starts at the head of
// the current graphics state's chain; a device handles a call or passes it on to the next one.
//
// A new device fills a dev_class by name and either goes into its folder's rows in rip/tables.cpp or is registered by
// the host. The operations are called through the forwarders below, which find the device that takes the call.
#pragma once

#include "rip/fonts/glyph.h"
#include "rip/graphics/control.h"
#include "rip/graphics/matrix.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/value.h"
#include "rip/raster/region.h"

#include <cstdint>

namespace rip {

struct colour_record;
struct dev_node;
struct display_list;
struct gstate;
struct image_record;
struct line_state;
struct path_glyph;
struct pattern_record;
struct rip_path;
struct text_run;

// Why a device is told of a change. Devices may use it to skip work.
enum dev_reason : int32_t {
    reason_setup = 0,
    reason_grestore = 1,
    reason_setgstate = 2,
    reason_before_fill = 3,
};

// Of dev_class::flags, dev_node::flags and gstate::device_flags.
enum dev_flags : uint32_t {
    dev_takes_regions = 0x1,   // paths without segments arrive as regions
    dev_has_page = 0x2,        // a page device is in the chain
    dev_base = 0x10,           // may be the only device; takes no flags over from the chain
    dev_pattern = 0x20,        // paints pattern colours
    dev_no_transfer = 0x40,    // glyphs or uncoloured cells: transfer operators are undefined
    dev_glyph_outlines = 0x80, // collects outlines of glyphs
    dev_glyph_cache = 0x100,
    dev_takes_any_samples = 0x200, // images come in their own colour space and depth, without converters
    dev_wants_text_notice = 0x800,
    dev_inherits_text = 0xC00,   // taken over by base devices that capture glyphs, or discard marks
    dev_data_object = 0x1000,    // the private data is a counted object
    dev_culls = 0x2000,          // marks outside the clip's box may be dropped
    dev_skips_rows = 0x4000,     // image rows outside the band may be skipped
    dev_list_boundary = 0x8000,  // the devices behind this one render the stored page
    dev_interprets = 0x10000,    // cleared while a page list is replayed
    dev_null = 0x20000,          // marks are discarded
    dev_neutralised = 0x40000,   // grestore and gstate copies compare everything
    dev_overrides = 0x100000,    // the head redefines operators
    dev_compares_all = 0x200000, // grestore to another chain compares everything
    dev_wants_interpolation = 0x400000,
    dev_wants_masks = 0x800000, // "@interp" or "@mask" in front of masked images
    dev_recorder = 0x1000000,   // a display list is being recorded
    dev_primary = 0x2000000,
    dev_transparency_front = 0x4000000,
    dev_filter = 0x10000000,        // never inherited
    dev_gstate_events = 0x20000000, // wants gstate_event around gsave, grestore and setgstate
    dev_flag_passed_on = 0x40000000,
    dev_keeps_geometry = 0x80000000, // shapes are written down, not painted: nothing moves to pixels, and clips keep
                                     // their history (rip_path::clip_shape)
    dev_inherited = 0xF91A2FCF,      // what a filter takes over from the chain that it is pushed on
};

// Of dev_class::state.
enum dev_state_bits : uint32_t {
    dev_converts_colour = 0x1,
    dev_disabled = 0x2,      // passed over by the forwarders
    dev_skips_colour = 0x4,  // ... by `colour`
    dev_skips_objects = 0x8, // ... by `paint_object` and `pattern`
};

// Text offered as text.
struct text_frame {
    ps_value text; // a string; 0 when `marker` is set
    const path_glyph* marker;
    struct {
        float x, y;
        int32_t code; // -1
        float extra_x, extra_y;
    } position;
    ps_value operand;
    int64_t argument;    // the address of a pdf_text_run, or 0
    const text_run* run; // PostScript's text (fonts/textrun.h), or null
};

// A run of colours along a shape.
struct blend_params {
    const void* data; // kinds 0 to 7: start components, then increments (floats); 8: the samples
    int32_t steps;
    int32_t kind;          // of the ramp, see colour/blend
    colour_record* colour; // whose space the components belong to
    int32_t pad;           // copies of the end colours
    rip_matrix matrix;     // unit square to device space
    int32_t bits;          // 8 or 16
    int32_t shape;         // blend_shaped only: 0 radial, 1 square, 2 diamond
    int64_t first_step;    // blend_shaped only
};

// An empty operation: the device does not take the call. Results: ok, an error, `again` when a frame was pushed,
// `handled` for "not done" or "skip it".
struct dev_class {
    const char* name; // static text
    uint32_t flags;
    uint32_t state;

    rip_status (*colour)(rip_context*, int32_t reason, dev_node*) = nullptr; // read the colour from the gstate
    rip_status (*overprint)(rip_context*, int32_t reason, dev_node*) = nullptr;
    rip_status (*halftone)(rip_context*, int32_t reason, dev_node*) = nullptr;
    rip_status (*transfer)(rip_context*, int32_t reason, dev_node*) = nullptr;
    // What the next fill, stroke or clip applies to.
    rip_status (*set_path)(rip_context*, rip_path*, fill_rule, dev_node*) = nullptr;
    rip_status (*set_region)(rip_context*, region*, dev_node*) = nullptr;
    rip_status (*fill)(rip_context*, dev_node*) = nullptr;
    rip_status (*stroke)(rip_context*, dev_node*) = nullptr;
    rip_status (*clip)(rip_context*, int32_t reason, dev_node*) = nullptr; // read the clip from the gstate
    rip_status (*glyphs)(rip_context*, glyph_run, dev_node*) = nullptr;
    rip_status (*image_begin)(rip_context*, image_record*, dev_node*) = nullptr; // handled: drop the image
    rip_status (*image_end)(rip_context*, dev_node*) = nullptr;
    rip_status (*image_data)(rip_context*, image_record*, dev_node*) = nullptr; // one row
    rip_status (*open)(rip_context*, dev_node*) = nullptr;
    rip_status (*close)(rip_context*, dev_node*) = nullptr;
    rip_status (*render_page)(rip_context*, dev_node*) = nullptr;
    rip_status (*font)(rip_context*, int32_t reason, dev_node*) = nullptr;
    rip_status (*text)(rip_context*, const text_frame&, dev_node*) = nullptr;
    rip_status (*paint_object)(rip_context*, display_list*, const line_state* recorded, line_state* current,
                               dev_node*) = nullptr;
    rip_status (*pattern)(rip_context*, int32_t reason, pattern_record*, dev_node*) = nullptr; // null: no longer one
    rip_status (*blend)(rip_context*, const blend_params&, dev_node*) = nullptr;
    rip_status (*blend_shaped)(rip_context*, const blend_params&, dev_node*) = nullptr;
    rip_status (*control)(rip_context*, rip::control, void* data, int64_t argument, dev_node*) = nullptr;
    rip_status (*gstate_event)(rip_context*, int32_t event, dev_node*) = nullptr;
    rip_status (*flush)(rip_context*, int32_t, dev_node*) = nullptr; // before render threads start
    rip_status (*copy_state)(rip_context*, dev_node* from, dev_node* to) = nullptr;

    bool enabled() const { return !(state & dev_disabled); }
    bool is(const char* other) const; // by name
};

struct dev_override;

// A device in a chain. Its class is a copy of its own: devices patch it in place.
struct dev_node {
    int32_t refs;   // gstates and the node in front
    uint32_t flags; // the class's, with what was inherited
    dev_class dev;
    void* data; // private: made by `open`. Freed with mem_free after `close`, or released (dev_data_object)
    dev_override* overrides;
    dev_node* next;
    bool is_colour_converter;

    template<class T> T& state() { return *static_cast<T*>(data); }
};

// ----- classes

// Copied; a later one hides an earlier one of the same name.
rip_status dev_register(rip_context* ctx, const char* name, const dev_class& device);
void dev_unregister(rip_context* ctx, const char* name);
// Registered ones, the host's, the engine's; "@null" for unknown names.
const dev_class& dev_find_class(rip_context* ctx, const char* name);
inline bool dev_name_equals(const dev_class& device, const char* name) { return device.is(name); }

// ----- building chains

rip_status dev_push(rip_context* ctx, const dev_class& device);
// One device in place of the whole chain; rangecheck unless it is a base device.
rip_status dev_set_base(rip_context* ctx, const dev_class& device);
rip_status dev_pop(rip_context* ctx);
rip_status dev_release(rip_context* ctx, dev_node* node);
// Puts a device in front of `node`, in place: all who point to `node` see it.
rip_status dev_push_colour_chain(rip_context* ctx, const dev_class& device, dev_node* node);
// Removes the node's device in place; the follower moves up.
rip_status dev_node_free(rip_context* ctx, dev_node* node);
// The head becomes a pass-through; its class copy and data are the caller's.
void dev_neutralise_head(rip_context* ctx);
// The head redefines these operators: control::operator_override tells of each call.
rip_status dev_override_operators(rip_context* ctx, const ps_value* names, int count);
int dev_chain_precision(const rip_context* ctx, const dev_node* node); // 8 or 16 bits
bool dev_needs_no_reduction(const rip_context* ctx, const dev_node* node);

// ----- calling. From a node: pass `node->next` to hand a call on. `_current`: from the head of the current chain.

rip_status dev_fwd_slot0(rip_context* ctx, int32_t reason, dev_node* node); // colour
rip_status dev_fwd_slot1(rip_context* ctx, int32_t reason, dev_node* node); // overprint
rip_status dev_fwd_slot2(rip_context* ctx, int32_t reason, dev_node* node); // halftone
rip_status dev_fwd_slot3(rip_context* ctx, int32_t reason, dev_node* node); // transfer
rip_status dev_fwd_slot4(rip_context* ctx, rip_path* path, fill_rule rule, dev_node* node);
rip_status dev_fwd_slot5(rip_context* ctx, region* shape, dev_node* node);
rip_status dev_fwd_slot6(rip_context* ctx, dev_node* node);                 // fill
rip_status dev_fwd_slot7(rip_context* ctx, dev_node* node);                 // stroke
rip_status dev_fwd_slot8(rip_context* ctx, int32_t reason, dev_node* node); // clip
rip_status dev_fwd_slot9(rip_context* ctx, glyph_run run, dev_node* node);
rip_status dev_fwd_slot10(rip_context* ctx, image_record* image, dev_node* node);
rip_status dev_fwd_slot11(rip_context* ctx, dev_node* node);
rip_status dev_fwd_slot12(rip_context* ctx, image_record* image, dev_node* node);
rip_status dev_fwd_slot15(rip_context* ctx, dev_node* node);                 // render_page
rip_status dev_fwd_slot16(rip_context* ctx, int32_t reason, dev_node* node); // font
rip_status dev_fwd_slot17(rip_context* ctx, const text_frame& text, dev_node* node);
rip_status dev_fwd_slot18(rip_context* ctx, display_list* object, const line_state* recorded, line_state* current,
                          dev_node* node);
rip_status dev_fwd_slot19(rip_context* ctx, int32_t reason, pattern_record* pattern, dev_node* node);
rip_status dev_fwd_slot20(rip_context* ctx, const blend_params& blend, dev_node* node);
rip_status dev_fwd_slot21(rip_context* ctx, const blend_params& blend, dev_node* node);
rip_status dev_fwd_slot23(rip_context* ctx, int32_t event, dev_node* node);

rip_status dev_pagedevice_chain(rip_context* ctx, int32_t reason); // slot 0
rip_status dev_fwd_slot1_current(rip_context* ctx, int32_t reason);
rip_status dev_fwd_slot3_current(rip_context* ctx, int32_t reason);
rip_status dev_fwd_slot6_current(rip_context* ctx);
rip_status dev_fwd_slot7_current(rip_context* ctx);
rip_status dev_fwd_slot8_current(rip_context* ctx, int32_t reason);
rip_status dev_fwd_slot9_current(rip_context* ctx, glyph_run run);
rip_status dev_fwd_slot10_current(rip_context* ctx, image_record* image);
rip_status dev_fwd_slot11_current(rip_context* ctx);
rip_status dev_fwd_slot12_current(rip_context* ctx, image_record* image);
rip_status dev_fwd_slot16_current(rip_context* ctx, int32_t reason);
rip_status dev_fwd_slot19_current(rip_context* ctx, int32_t reason, pattern_record* pattern);
rip_status dev_paint_object_current(rip_context* ctx, display_list* object);
rip_status dev_blend_current(rip_context* ctx, const blend_params& blend);
rip_status dev_blend_shaped_current(rip_context* ctx, const blend_params& blend);
rip_status dev_gstate_event_current(rip_context* ctx, int32_t event);
rip_status dev_text_frame(rip_context* ctx, const text_frame& text);
bool dev_text_possible(const rip_context* ctx);

// Two calls in one: the path, then what to do with it. Marks outside the clip are dropped first.
rip_status dev_fwd_fill(rip_context* ctx, rip_path* path, fill_rule rule, dev_node* node);
rip_status dev_fwd_stroke(rip_context* ctx, rip_path* path, fill_rule rule, dev_node* node);
rip_status dev_fwd_shape(rip_context* ctx, rip_path* path, fill_rule rule, dev_node* node); // clip
rip_status dev_fwd_content(rip_context* ctx, region* shape, dev_node* node);                // fill a region
rip_status dev_fill_current(rip_context* ctx, rip_path* path, fill_rule rule);
rip_status dev_stroke_current(rip_context* ctx, rip_path* path, fill_rule rule);
rip_status dev_fwd_shape_current(rip_context* ctx, rip_path* path, fill_rule rule);
// The path alone: as a region when it has no segments and the device takes regions.
rip_status dev_path_pass(rip_context* ctx, rip_path* path, fill_rule rule, dev_node* node);

// What the blend forwarders do when no device takes the blend: draw it as an image through `node` (colour/blend).
rip_status blend_render(rip_context* ctx, const blend_params& blend, dev_node* node);
rip_status blend_render_shaped(rip_context* ctx, const blend_params& blend, float resolution_factor, dev_node* node);

// ----- control requests. `data` is what control.h gives in braces for the code.

rip_status dev_control(rip_context* ctx, control code, void* data = nullptr, int64_t argument = 0);
// To the first device from `node` on: devices pass `node->next`.
rip_status dev_control_next(rip_context* ctx, control code, void* data, int64_t argument, dev_node* node);

// ----- the chain as a whole

rip_status dev_open_chain(rip_context* ctx); // starts a page
rip_status dev_erase_page(rip_context* ctx);
rip_status dev_halftone_changed(rip_context* ctx, int32_t reason, dev_node* node);
void dev_halftone_scale(rip_context* ctx);

// ----- devices put in front of a node when an image, blend or pattern needs them

rip_status dev_insert_image_filters(rip_context* ctx, image_record* image, dev_node* node);
rip_status dev_colour_converters(rip_context* ctx, const image_record* operation, dev_node* node);
rip_status dev_push_pattern(rip_context* ctx, pattern_record* pattern, bool remove, int32_t reason, dev_node* node);
// Starts recording a form or pattern cell: a gsave of its own, with the device pushed and `clip` (taken over) in force.
rip_status dev_push_display_list(rip_context* ctx, const char* device, rip_path* clip, bool uncoloured,
                                 const rip_matrix& m);

} // namespace rip
