// The device chain. Every mark, every change that devices care about and every control request starts at the head of
// the current graphics state's chain; a device handles a call or passes it on to the next one.
//
// A new device fills a dev_class by name and either goes into its folder's rows in rip/tables.cpp or is registered by
// the host. The operations are called through the functions below whose names begin with `send_`, which find the
// device that takes the call.
#pragma once

#include "rip/graphics/control.h"
#include "rip/graphics/glyph.h"
#include "rip/graphics/matrix.h"
#include "rip/graphics/region.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/value.h"

#include <cstdint>
#include <type_traits>
#include <utility>

namespace rip {

struct colour_record;
struct dev_node;
struct display_list;
struct gstate;
struct image_record;
struct line_state;
struct pattern_record;
struct pdf_text_run;
struct rip_path;
struct text_run;

// The reason says why a device is told of a change. Devices may use it to skip work.
enum dev_reason : int32_t {
    reason_setup = 0,
    reason_grestore = 1,
    reason_setgstate = 2,
    reason_before_fill = 3,
    reason_initclip = 4,
};

// These bits describe a device in dev_class::flags, and a chain in dev_node::flags and gstate::device_flags.
enum dev_flags : uint32_t {
    dev_takes_regions = 0x1,            // paths without segments arrive as regions
    dev_has_page = 0x2,                 // a page device is in the chain
    dev_base = 0x10,                    // it may be the only device, and inherits no flags
    dev_pattern = 0x20,                 // it paints pattern colours
    dev_no_transfer = 0x40,             // transfer operators are undefined, as in glyphs and uncoloured cells
    dev_glyph_outlines = 0x80,          // it collects the outlines of glyphs
    dev_glyph_cache = 0x100,            // it paints a glyph for the cache
    dev_takes_any_samples = 0x200,      // images come in their own colour space and depth, without converters
    dev_data_object = 0x1000,           // the private data is a counted object
    dev_culls = 0x2000,                 // marks outside the clip's box may be dropped
    dev_skips_rows = 0x4000,            // image rows outside the band may be skipped
    dev_list_boundary = 0x8000,         // the devices behind this one render the stored page
    dev_interprets = 0x10000,           // marks come from the interpreter, not from a replayed page list
    dev_null = 0x20000,                 // marks are discarded
    dev_neutralised = 0x40000,          // grestore and gstate copies compare everything
    dev_overrides = 0x100000,           // the head redefines operators
    dev_compares_all = 0x200000,        // grestore to another chain compares everything
    dev_wants_interpolation = 0x400000, // "@interp" smooths the images that ask for it
    dev_wants_masks = 0x800000,         // "@interp" or "@mask" takes the masks off its images
    dev_recorder = 0x1000000,           // a display list is being recorded
    dev_transparency_front = 0x4000000,
    dev_filter = 0x10000000,         // it is a filter; this bit is never inherited
    dev_gstate_events = 0x20000000,  // it gets gstate_event around gsave, grestore and setgstate
    dev_knows_plates = 0x40000000,   // it is asked which colorants have plates; even base devices inherit this
    dev_keeps_geometry = 0x80000000, // shapes are written down, not painted: nothing moves to pixels, and clips keep
                                     // their history (rip_path::clip_shape)
    dev_inherited = 0xF91A2FCF,      // a filter inherits these bits from the chain that it is pushed on
};

// These are the bits of dev_class::state, which devices may change while they are in a chain.
enum dev_state_bits : uint32_t {
    dev_converts_colour = 0x1,
    dev_disabled = 0x2,       // marks and control requests pass it by
    dev_skips_colour = 0x4,   // calls of `colour` pass it by
    dev_skips_objects = 0x8,  // calls of `paint_object` and `pattern` pass it by
    dev_hands_text_on = 0x10, // its `text` leaves the text to the devices behind it
};

// A text frame offers text to devices that keep it as text, before it is turned into glyph masks or outlines. One of
// the two pointers is set.
struct text_frame {
    const pdf_text_run* pdf_run; // a string of a PDF page (pdf/fonts.h)
    const text_run* run;         // PostScript's text (fonts/textrun.h)
};

// A blend is a run of colours along a shape.
enum blend_kind : int32_t;
enum class blend_shape : int32_t { radial, square, diamond };
struct blend_params {
    const void* data; // kinds 0 to 7: start components, then increments (floats); 8: the samples
    int32_t steps;
    blend_kind kind;       // see colour/blend.h
    colour_record* colour; // the components belong to this colour's space
    int32_t pad;           // how often the colour at each end is repeated
    rip_matrix matrix;     // unit square to device space
    int32_t bits;          // 8 or 16
    blend_shape shape;     // blend_shaped only
    int64_t first_step;    // blend_shaped only
};

// A device class is a table of operations. A device doesn't take the calls whose operation is null; they go to the next
// device. An operation returns ok, an error, `again` when it has pushed a frame, or `handled` for "not done" or "skip
// it".
struct dev_class {
    const char* name; // static text
    uint32_t flags;
    uint32_t state;

    rip_status (*colour)(rip_context*, dev_reason reason, dev_node*) = nullptr; // read the colour from the gstate
    rip_status (*overprint)(rip_context*, dev_reason reason, dev_node*) = nullptr;
    rip_status (*halftone)(rip_context*, dev_reason reason, dev_node*) = nullptr;
    rip_status (*transfer)(rip_context*, dev_reason reason, dev_node*) = nullptr;
    // These two give the shape that the next fill, stroke or clip applies to.
    rip_status (*set_path)(rip_context*, rip_path*, fill_rule, dev_node*) = nullptr;
    rip_status (*set_region)(rip_context*, region*, dev_node*) = nullptr;
    rip_status (*fill)(rip_context*, dev_node*) = nullptr;
    rip_status (*stroke)(rip_context*, dev_node*) = nullptr;
    rip_status (*clip)(rip_context*, dev_reason reason, dev_node*) = nullptr; // read the clip from the gstate
    rip_status (*glyphs)(rip_context*, glyph_run, dev_node*) = nullptr;
    rip_status (*image_begin)(rip_context*, image_record*, dev_node*) = nullptr; // handled: drop the image
    rip_status (*image_end)(rip_context*, dev_node*) = nullptr;
    rip_status (*image_data)(rip_context*, image_record*, dev_node*) = nullptr; // one row
    rip_status (*open)(rip_context*, dev_node*) = nullptr;
    rip_status (*close)(rip_context*, dev_node*) = nullptr;
    rip_status (*render_page)(rip_context*, dev_node*) = nullptr;
    rip_status (*font)(rip_context*, dev_reason reason, dev_node*) = nullptr;
    rip_status (*text)(rip_context*, const text_frame&, dev_node*) = nullptr;
    rip_status (*paint_object)(rip_context*, display_list*, const line_state* recorded, line_state* current,
                               dev_node*) = nullptr;
    rip_status (*pattern)(rip_context*, dev_reason reason, pattern_record*, dev_node*) = nullptr; // null: no longer one
    rip_status (*blend)(rip_context*, const blend_params&, dev_node*) = nullptr;
    rip_status (*blend_shaped)(rip_context*, const blend_params&, dev_node*) = nullptr;
    rip_status (*control)(rip_context*, const control_request&, dev_node*) = nullptr;
    rip_status (*gstate_event)(rip_context*, int32_t event, dev_node*) = nullptr; // a state_event of kernel/vm.h

    bool enabled() const { return !(state & dev_disabled); }
    // Compares the device's name.
    bool is(const char* other) const;
};

struct dev_override;

// A node is a device in a chain. It has its own copy of the class, because devices patch that in place.
struct dev_node {
    int32_t refs;   // held by graphics states and by the node in front
    uint32_t flags; // the class's, with what was inherited
    dev_class dev;
    // `open` makes the private data. After `close` it is freed with mem_free, or released under dev_data_object.
    void* data;
    dev_override* overrides;
    dev_node* next;

    template<class T> T& state() { return *static_cast<T*>(data); }
};

// The `close` of devices whose private data is a T that was made with new.
template<class T> rip_status dev_delete_state(rip_context*, dev_node* node) {
    delete static_cast<T*>(std::exchange(node->data, nullptr));
    return rip_status::ok;
}

// ----- classes

// The class is copied. It hides any earlier class of the same name until it is unregistered.
rip_status dev_register(rip_context* ctx, const char* name, const dev_class& device);
void dev_unregister(rip_context* ctx, const char* name);
// Searches the registered classes, then the host's, then the engine's. An unknown name gives "@null".
const dev_class& dev_find_class(rip_context* ctx, const char* name);
inline bool dev_name_equals(const dev_class& device, const char* name) { return device.is(name); }

// ----- building chains

rip_status dev_push(rip_context* ctx, const dev_class& device);
// Replaces the whole chain by one device. Returns rangecheck unless that is a base device.
rip_status dev_set_base(rip_context* ctx, const dev_class& device);
rip_status dev_pop(rip_context* ctx);
rip_status dev_release(rip_context* ctx, dev_node* node);
// Puts a device in front of `node`, in place: all who point to `node` see it.
rip_status dev_push_before(rip_context* ctx, const dev_class& device, dev_node* node);
// Removes the node's device in place; the follower moves up.
rip_status dev_node_free(rip_context* ctx, dev_node* node);
// Makes the head of the chain pass every call on. The device isn't closed: the caller takes over its data.
void dev_neutralise_head(rip_context* ctx);
// The head redefines these operators: control::operator_override tells of each call.
rip_status dev_override_operators(rip_context* ctx, const ps_value* names, int count);
// Returns 16 when a filter from this node on converts colours with 16 bits, and 8 otherwise.
int dev_chain_precision(const rip_context* ctx, const dev_node* node);
// The image_end of devices that stand in the chain for one image: they are removed with it.
rip_status dev_end_image_stage(rip_context* ctx, dev_node* node);
// The set_region of devices that keep only paths: gives the region's outline to the device's own set_path.
rip_status dev_set_region_as_path(rip_context* ctx, region* shape, dev_node* node);

// ----- calling
//
// Each of these sends a call of dev_class to the first device from `node` on that has the operation, so a device hands
// a call on by passing `node->next`. Without a node it starts at the head of the current chain. Those for blends are in
// colour/blend.h.

rip_status send_colour(rip_context* ctx, dev_reason reason, dev_node* node);
rip_status send_colour(rip_context* ctx, dev_reason reason);
rip_status send_overprint(rip_context* ctx, dev_reason reason, dev_node* node);
rip_status send_overprint(rip_context* ctx, dev_reason reason);
rip_status send_halftone(rip_context* ctx, dev_reason reason, dev_node* node);
rip_status send_transfer(rip_context* ctx, dev_reason reason, dev_node* node);
rip_status send_transfer(rip_context* ctx, dev_reason reason);
rip_status send_path(rip_context* ctx, rip_path* path, fill_rule rule, dev_node* node); // set_path
rip_status send_region(rip_context* ctx, region* shape, dev_node* node);                // set_region
rip_status send_fill(rip_context* ctx, dev_node* node);
rip_status send_fill(rip_context* ctx);
rip_status send_stroke(rip_context* ctx, dev_node* node);
rip_status send_stroke(rip_context* ctx);
rip_status send_clip(rip_context* ctx, dev_reason reason, dev_node* node);
rip_status send_clip(rip_context* ctx, dev_reason reason);
rip_status send_glyphs(rip_context* ctx, glyph_run run, dev_node* node);
rip_status send_glyphs(rip_context* ctx, glyph_run run);
rip_status send_image_begin(rip_context* ctx, image_record* image, dev_node* node);
rip_status send_image_begin(rip_context* ctx, image_record* image);
rip_status send_image_end(rip_context* ctx, dev_node* node);
rip_status send_image_end(rip_context* ctx);
rip_status send_image_data(rip_context* ctx, image_record* image, dev_node* node);
rip_status send_image_data(rip_context* ctx, image_record* image);
rip_status send_render_page(rip_context* ctx, dev_node* node);
rip_status send_font(rip_context* ctx, dev_reason reason, dev_node* node);
rip_status send_font(rip_context* ctx, dev_reason reason);
rip_status send_text(rip_context* ctx, const text_frame& text, dev_node* node);
rip_status send_text(rip_context* ctx, const text_frame& text);
bool dev_text_possible(const rip_context* ctx);
rip_status send_paint_object(rip_context* ctx, display_list* object, const line_state* recorded, line_state* current,
                             dev_node* node);
rip_status send_paint_object(rip_context* ctx, display_list* object);
rip_status send_pattern(rip_context* ctx, dev_reason reason, pattern_record* pattern, dev_node* node);
rip_status send_pattern(rip_context* ctx, dev_reason reason, pattern_record* pattern);
rip_status send_gstate_event(rip_context* ctx, int32_t event, dev_node* node);
rip_status send_gstate_event(rip_context* ctx, int32_t event);

// Each of these makes two calls: it sends the shape, and then what to do with it. Marks outside the clip are dropped
// first.
rip_status send_filled_path(rip_context* ctx, rip_path* path, fill_rule rule, dev_node* node);
rip_status send_filled_path(rip_context* ctx, rip_path* path, fill_rule rule);
rip_status send_stroked_path(rip_context* ctx, rip_path* path, fill_rule rule, dev_node* node);
rip_status send_stroked_path(rip_context* ctx, rip_path* path, fill_rule rule);
rip_status send_clip_path(rip_context* ctx, rip_path* path, fill_rule rule, dev_node* node);
rip_status send_clip_path(rip_context* ctx, rip_path* path, fill_rule rule);
rip_status send_filled_region(rip_context* ctx, region* shape, dev_node* node);
// Sends only the path. It goes as a region when it has no segments and the device takes regions.
rip_status send_path_or_region(rip_context* ctx, rip_path* path, fill_rule rule, dev_node* node);

// ----- control requests

// Sends the request to the first device from `node` on, or from the head of the current chain. Devices pass a request
// on with `node->next`.
rip_status send_control(rip_context* ctx, const control_request& request, dev_node* node);
rip_status send_control(rip_context* ctx, const control_request& request);

template<class Record> constexpr int64_t control_record_size() {
    if constexpr (std::is_base_of_v<ps_object, Record>)
        return 0;
    else
        return sizeof(Record);
}

// These make a request of its record, which control.inc names, and send it.
template<control code> rip_status dev_ask(rip_context* ctx, control_record<code>& record, dev_node* node) {
    using type = std::remove_const_t<control_record<code>>;
    return send_control(ctx, {code, const_cast<type*>(&record), control_record_size<type>()}, node);
}
template<control code> rip_status dev_ask(rip_context* ctx, control_record<code>& record) {
    using type = std::remove_const_t<control_record<code>>;
    return send_control(ctx, {code, const_cast<type*>(&record), control_record_size<type>()});
}
// Some requests have no record. For others this means that there is no such object, such as a pattern.
template<control code>
concept control_without_record =
    std::is_void_v<control_record<code>> || std::is_base_of_v<ps_object, control_record<code>>;
template<control code>
requires control_without_record<code> rip_status dev_ask(rip_context* ctx, dev_node* node) {
    return send_control(ctx, {code, nullptr, 0}, node);
}
template<control code>
requires control_without_record<code> rip_status dev_ask(rip_context* ctx) {
    return send_control(ctx, {code, nullptr, 0});
}

// Returns the first device from `node` on that has the operation and isn't disabled, or null.
template<class Operation> dev_node* dev_find_taker(dev_node* node, Operation dev_class::*operation) {
    while (node && !(node->dev.*operation && node->dev.enabled()))
        node = node->next;
    return node;
}

// ----- devices put in front of a node when a mark needs them

// Puts the device of this name there, if there is one.
rip_status dev_insert(rip_context* ctx, const char* name, dev_node* node);
rip_status dev_push_pattern(rip_context* ctx, pattern_record* pattern, bool remove, dev_node* node);

} // namespace rip
