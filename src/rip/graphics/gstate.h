// The graphics state, the stack of saved states, and what all states of a context share.
#pragma once

#include "rip/graphics/colour.h"
#include "rip/graphics/device.h"
#include "rip/graphics/matrix.h"
#include "rip/graphics/path.h"
#include "rip/graphics/region.h"
#include "rip/kernel/context.h"
#include "rip/kernel/value.h"

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace rip {

struct font_instance;
struct halftone_set;
struct page_params;
struct ps_gstate;

enum paint_flag_bits : uint32_t {
    paint_overprint = 0x1,
    paint_black_overprint = 0x2, // "@page" sets it for one mark, from OverprintBlack
    paint_stroke_adjust = 0x4,
    paint_ctm_conformal = 0x8, // the CTM scales all directions alike: see mtx_is_conformal
    paint_line_cap = 0x30,     // 0 butt, 1 round, 2 square
    paint_line_join = 0xC0,    // 0 miter, 1 round, 2 bevel
    paint_overprint_mode = 0x100,
    paint_merge = 0x200,      // overprint simulation: writers merge instead of storing
    paint_merge_rule = 0xC00, // a merge_rule
};

enum class line_cap : uint8_t { butt, round, square };
enum class line_join : uint8_t { miter, round, bevel };

// The rule says how overprinted channels are combined with what the plane holds.
enum class merge_rule : uint8_t {
    add_ink = 0,  // more of the channel's value is more ink
    multiply = 1, // more of the channel's value is more light
    join_bits = 2,
    replace = 3,
};

constexpr float default_flatness = 0.4F; // pixels

// These are the parameters that marks depend on, beside the colour. Display lists and pattern cells keep copies of this
// part of the state.
struct line_state {
    uint32_t paint_flags;
    float flatness;             // default_flatness at the start
    float smoothness;           // 0.01 at the start
    float miter_limit;          // 10 at the start
    float half_line_width;      // 0.5 at the start
    int32_t dash_serial;        // 0 without a dash
    int32_t params_serial;      // identifies gstate::params
    float ctm_inv_det;          // 1 / determinant of ctm, or 0 when it can't be inverted
    rip_matrix ctm;             // user space to device pixels
    font_instance* scaled_font; // the current font under ctm, or null until it is needed
    uint64_t merge_lanes;       // the bits of a pixel word that merging combines, or 0 for all

    line_cap cap() const { return static_cast<line_cap>(paint_flags >> 4 & 3); }
    merge_rule merging_rule() const { return static_cast<merge_rule>(paint_flags >> 10 & 3); }
    line_join join() const { return static_cast<line_join>(paint_flags >> 6 & 3); }
    bool overprint() const { return paint_flags & paint_overprint; }
    bool overprint_mode() const { return paint_flags & paint_overprint_mode; }
    bool stroke_adjust() const { return paint_flags & paint_stroke_adjust; }
    void set_merge_rule(merge_rule rule) {
        paint_flags = (paint_flags & ~uint32_t{paint_merge_rule}) | static_cast<uint32_t>(rule) << 10;
    }
    void set_overprint(bool on, bool mode) { // gs_set_overprint tells the devices, too.
        paint_flags &= ~uint32_t{paint_overprint | paint_overprint_mode};
        paint_flags |= (on ? uint32_t{paint_overprint} : 0) | (mode ? uint32_t{paint_overprint_mode} : 0);
    }
};

struct dash_record {
    int32_t refs;
    int32_t count;
    float offset;
    float lengths[1]; // the allocation has room for `count` of them

    std::span<const float> all() const { return {lengths, static_cast<size_t>(count)}; }
};

// A slot table is made from a procedure or a colour space. All states in which it holds share it.
struct slot_table : ps_object { // type_slot_table
    uint32_t size;
    uint8_t* bytes() { return reinterpret_cast<uint8_t*>(this + 1); }
    const uint8_t* bytes() const { return reinterpret_cast<const uint8_t*>(this + 1); }
};

// gstate::transfer_samples points to this table. It has the level that each colorant gets where a colour says nothing
// about it.
struct colorant_levels : ps_object { // type_transfer
    struct row {
        ps_value name;
        uint16_t level;
    };
    int32_t count;
    row rows[1]; // the allocation has room for `count` of them
};

// The cache holds the slot tables of one state, indexed by gs_param. Saved states share it until one of them changes.
struct param_cache {
    int32_t refs;
    int32_t serial;
    uint32_t valid;                         // bit i says that entry i is up to date; it is null if no table is needed
    uint32_t family;                        // components that front converters brought the colour to
    int32_t extra;                          // entries beyond param_fixed_count, for DeviceN colorants
    slot_table* entries[param_fixed_count]; // and `extra` more
};

enum state_flag_bits : uint32_t {
    state_halftone_default = 0x1, // the program has set no halftone of its own
    state_clip_evenodd = 0x2,     // the clip path is filled by the even-odd rule
    state_current_point = 0x4,    // there is a current point
    state_default_transfer = 0x8, // no transfer, black generation or undercolour removal applies
    state_spots_use_first_transfer = 0x10,
    state_document_content = 0x20, // a PDF or DOM page is drawn
    state_keeps_area = 0x40,       // a small pattern cell is recorded, where new paths get path_keeps_area
};

enum class saved_kind : int32_t {
    gsave = 0,
    bottom = 1,
    glyph = 2,
    save = 3,      // pushed by `save`; it stays until the save object goes
    recording = 4, // second level of a form or pattern recording
    replay = 5,
    pattern = 6,
    page_end = 7,
    clipsave = -1, // only the clip was saved
};

// A graphics state is plain data: gsave copies it whole and then adds the references.
struct gstate : line_state {
    int32_t serial;       // identity for caches; fresh whenever the state may look different
    saved_kind kind;      // says who pushed a saved state
    gstate* saved;        // the next older saved state
    uint32_t save_counts; // high half: gsaves; low half: clipsaves since
    uint32_t state_flags;
    // This is the gstate object that holds the state, or the save object that pushed it. It is not counted.
    ps_object* owner;

    rip_matrix user_ctm;                    // the CTM as programs see it, without the page's placement
    float stroke_margin_x, stroke_margin_y; // what a stroke adds to a path's box
    device_point current_point, subpath_start;

    // The state holds a reference to each object of this group.
    rip_path* path;
    rip_path* clip;
    rip_path* gsave_clip; // the clip at the last gsave
    dash_record* dash;
    ps_dict* font;
    std::array<ps_value, 4> transfer; // for red, green, blue and gray; ps_no_value where there is none
    ps_value black_generation, undercolor_removal;
    ps_dict* halftone_dict;
    halftone_set* halftone;
    colour_record colour;
    ps_object* transfer_samples; // the colorant_levels
    ps_value colour_rendering;   // a dictionary, or 0
    dev_node* device_chain;
    ps_dict* page_dict;
    param_cache* params;

    page_params* page_device;  // belongs to page_dict
    ps_value rendering_intent; // a name, or 0
    uint32_t device_flags;     // dev_flags of the chain's head
    uint8_t process_models;    // process_model bits of the page
    bool screen_by_operator;   // the halftone came from setscreen or setcolorscreen

    // The devices that record and replay lists use these.
    // This is 1 while colours may be converted, and 0 while devices open or take paths and clips.
    int32_t mark_context;
    bool runs_procedure; // that of a form or a pattern
    bool sets_overprint; // that procedure has done it

    bool has_current_point() const { return state_flags & state_current_point; }
    bool erasing() const { return colour.colorant == ps_no_value; }
    fill_rule clip_rule() const { return state_flags & state_clip_evenodd ? fill_rule::evenodd : fill_rule::nonzero; }
};

// These are the rows that are being rendered. Paths are cut to them before they are scanned.
struct render_extent {
    int32_t y0, y1; // the band
    bool active;
};

struct dev_registration {
    std::string name;
    dev_class device;
};

struct upath_cache;

// ctx->graphics holds what the graphics states of a context share.
struct graphics_globals {
    region_scratch_sets regions{};
    std::vector<std::unique_ptr<dev_registration>> devices; // newest last; names outlive the nodes that use them
    std::vector<std::unique_ptr<dev_registration>> retired_devices;
    int32_t last_serial = 0, next_params_serial = 1, next_dash_serial = 1, last_device_serial = 0;
    render_extent extent{};
    rip_matrix pattern_base; // the CTM that patterns are relative to
    // The lowest id of the patterns that were set since the form that is being recorded began. A pattern that was made
    // before the form stays where it is when the form moves.
    uint32_t oldest_pattern_set = 0;
    int32_t page_width = 0, page_height = 0;
    int32_t pages_output = 0;

    std::unique_ptr<upath_cache> upaths;

    // A document's functions of large tables, the newest last. function_create keeps few that the page doesn't use.
    struct large_function {
        ps_value dictionary;
        uint64_t samples;
    };
    std::vector<large_function> large_functions;

    graphics_globals();
    ~graphics_globals();
};

// ----- the current transformation (kept consistent by these alone)

// Returns the matrix of the page's own units, which are points.
rip_matrix gs_default_matrix(const gstate* gs);
// Returns how many units of user space a point has. Where the axes differ, it is their geometric mean; where the CTM
// can't be inverted, it is 1.
float gs_units_in_point(const gstate* gs);
void gs_set_ctm_of(rip_context* ctx, gstate* gs, const rip_matrix& user_ctm);
// Sets the current state's CTM from a matrix that includes the page's placement.
void gs_set_ctm(rip_context* ctx, const rip_matrix& device_ctm);
// Call this after writing `ctm`. It updates the determinant, the conformal flag and the stroke margin.
void gs_ctm_changed(gstate* gs);
// Call this after writing `user_ctm`.
void gs_user_ctm_edited(rip_context* ctx);
void gs_scale_ctm(rip_context* ctx, float sx, float sy);
// Moves the CTM and the current point by this many pixels.
void gs_translate_device(rip_context* ctx, float dx, float dy);
void gs_stroke_margin(gstate* gs);

// ----- gsave, grestore and copies

rip_status gs_init(rip_context* ctx); // makes ctx->gs
void gs_destroy(rip_context* ctx);    // releases every state
int32_t gs_new_serial(rip_context* ctx);
rip_status gs_push(rip_context* ctx);
// This is grestore as other code calls it. It returns `again` when the page device changes.
rip_status gs_pop(rip_context* ctx);
rip_status gs_grestore(rip_context* ctx, bool all);
// Drops the saved states above the newest one of this kind and restores that. A recording state is dropped too, and the
// one below it is restored.
rip_status gs_restore_to(rip_context* ctx, dev_node* node, saved_kind kind);
rip_status gs_restore_to_record(rip_context* ctx, gstate* record);
// Restores the newest saved state and tells the chain, from `node` on if one is given, what has changed. `marked` goes
// with control::grestored: the state was looked for by its kind, and was not just the last one.
rip_status gs_restore_core(rip_context* ctx, dev_node* node, bool marked);
// A plain copy goes into fresh memory. Any other replaces the target's state and tells the chain what has changed.
// With `check_access` the result is invalidaccess when the source holds anything in local VM.
rip_status gs_copy(rip_context* ctx, const gstate* source, gstate* target, bool check_access, bool plain,
                   dev_reason reason, dev_node* node);
rip_status gs_release_members(rip_context* ctx, gstate* record);
// Frees what a gstate object holds when its last reference has gone.
bool gs_object_release(rip_context* ctx, ps_object* object);
// Copies the source's state into the target, as the operator `copy` does.
rip_status gs_object_copy(rip_context* ctx, ps_gstate* source, ps_gstate* target);
void gs_free_saved(rip_context* ctx, gstate* record);
bool gs_colour_differs(const gstate& a, const gstate& b);

// The guard does a gsave on entry and a grestore on leaving. finish() does the grestore early and returns its result.
class gsave_guard {
public:
    explicit gsave_guard(rip_context* ctx) : context(ctx), opened(gs_push(ctx)) {}
    ~gsave_guard() {
        if (opened == rip_status::ok)
            static_cast<void>(gs_pop(context));
    }
    gsave_guard(const gsave_guard&) = delete;
    gsave_guard& operator=(const gsave_guard&) = delete;
    rip_status status() const { return opened; }
    rip_status finish() {
        if (opened != rip_status::ok)
            return opened;
        opened = rip_status::handled;
        return gs_pop(context);
    }

private:
    rip_context* context;
    rip_status opened;
};

// Gives the graphics state another current colour while it lives. With null the state keeps its own.
class colour_guard {
public:
    colour_guard(gstate* gs, const colour_record* colour) : state(colour ? gs : nullptr) {
        if (state)
            before = std::exchange(state->colour, *colour);
    }
    ~colour_guard() {
        if (state)
            state->colour = before;
    }
    colour_guard(const colour_guard&) = delete;
    colour_guard& operator=(const colour_guard&) = delete;

private:
    gstate* state;
    colour_record before{};
};

// Holds mark_context at 0 while a device opens or takes a path or clip.
class mark_context_guard {
public:
    explicit mark_context_guard(gstate* gs) : state(gs), before(gs->mark_context) { gs->mark_context = 0; }
    ~mark_context_guard() { state->mark_context = before; }
    mark_context_guard(const mark_context_guard&) = delete;
    mark_context_guard& operator=(const mark_context_guard&) = delete;

private:
    gstate* state;
    int32_t before;
};

// ----- the parameter tables

// These make, copy and release a param_cache, with room for `extra` tables of DeviceN colorants. The first two return
// null when memory is short.
param_cache* gs_alloc(rip_context* ctx, int32_t extra);
param_cache* gs_clone(rip_context* ctx, const param_cache* source, int32_t extra);
void gs_free(rip_context* ctx, param_cache* params);
void gs_params_new_serial(rip_context* ctx, param_cache* params);
// Puts a new table of `size` bytes, or none for 0, into the current state for the caller to fill. With `propagate` the
// saved states that would make the same table get it too. Returns false when memory is short.
[[nodiscard]] bool gs_params_set(rip_context* ctx, int index, uint32_t size, bool propagate);
// Drops the tables whose bits are set in the mask.
rip_status gs_params_invalidate(rip_context* ctx, gstate* gs, uint32_t mask);
// Tells whether a table changes nothing. Such a table is dropped unless `keep` is set.
bool gs_params_identity(rip_context* ctx, gstate* gs, int index, bool keep);
void gs_transfer_default_update(rip_context* ctx, gstate* gs);
// Each bit stands for one parameter of a line_state.
enum line_diff : uint32_t {
    diff_overprint = 0x1,
    diff_stroke_adjust = 0x2,
    diff_cap = 0x4,
    diff_join = 0x8,
    diff_flatness = 0x10,
    diff_miter_limit = 0x20,
    diff_line_width = 0x40,
    diff_dash = 0x100,
    diff_ctm_size = 0x200,  // the scale differs by 1 % or more
    diff_ctm_shape = 0x400, // it differs so much that a cached shape can't be reused
    diff_params = 0x800,
    diff_scaled_font = 0x1000,
    diff_smoothness = 0x2000,
    diff_overprint_mode = 0x4000,
};
// Returns `mask` without the bits of the parameters that are equal in both states.
uint32_t gs_param_diff(const line_state& a, const line_state& b, uint32_t mask);

// ----- dashes

rip_status gs_setdash(rip_context* ctx, ps_value lengths, float offset);
void gs_dash_release(rip_context* ctx, dash_record* dash);

// ----- clipping

// Narrows the clip without telling the chain. Returns `handled` when the clip stays as it was.
rip_status gs_clip_with_path(rip_context* ctx, rip_path* path, fill_rule rule);
// Makes the path itself the clip.
rip_status gs_clip_set_path(rip_context* ctx, rip_path* path, fill_rule rule);
// Clips with the current path and tells the chain.
rip_status gs_clip(rip_context* ctx, fill_rule rule);
rip_status gs_initclip(rip_context* ctx);
rip_status gs_clippath(rip_context* ctx);
rip_status gs_clipsave_core(rip_context* ctx);
rip_status gs_cliprestore_core(rip_context* ctx);
// Does a cliprestore without telling the chain, and returns whether the clip has changed.
bool gs_cliprestore_quiet(rip_context* ctx);
// Undoes every clipsave since the last gsave, and returns whether the clip has changed.
bool gs_clip_to_gsave(rip_context* ctx);
rip_status gs_newpath(rip_context* ctx);

} // namespace rip
