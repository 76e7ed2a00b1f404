// The graphics state, the stack of saved states, and what all states of a context share.
#pragma once

#include "rip/colour/colour.h"
#include "rip/graphics/device.h"
#include "rip/graphics/matrix.h"
#include "rip/graphics/path.h"
#include "rip/kernel/context.h"
#include "rip/kernel/value.h"
#include "rip/raster/region.h"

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
    paint_black_overprint = 0x2, // by the page device, from OverprintBlack
    paint_stroke_adjust = 0x4,
    paint_ctm_conformal = 0x8, // the CTM scales all directions alike: see mtx_is_conformal
    paint_line_cap = 0x30,     // 0 butt, 1 round, 2 square
    paint_line_join = 0xC0,    // 0 miter, 1 round, 2 bevel
    paint_overprint_mode = 0x100,
    paint_merge = 0x200, // overprint simulation: writers merge instead of storing
    paint_merge_rule = 0xC00,
    paint_page_parameter = 0x1000, // by the page device
};

enum class line_cap : uint8_t { butt, round, square };
enum class line_join : uint8_t { miter, round, bevel };

// The parameters that marks depend on beside the colour. Display lists and pattern cells keep copies of this part of
// the state.
struct line_state {
    uint32_t paint_flags;
    float flatness;             // 0.4
    float smoothness;           // 0.01
    float miter_limit;          // 10
    float half_line_width;      // 0.5
    int32_t dash_serial;        // 0 without a dash
    int32_t params_serial;      // of gstate::params
    float ctm_inv_det;          // 1 / determinant of ctm; 0: can't be inverted
    rip_matrix ctm;             // user space to device pixels
    font_instance* scaled_font; // the current font under ctm, or null until it is needed
    uint64_t merge_lanes;       // of a pixel word, that merging combines; 0: all

    line_cap cap() const { return static_cast<line_cap>(paint_flags >> 4 & 3); }
    line_join join() const { return static_cast<line_join>(paint_flags >> 6 & 3); }
    bool overprint() const { return paint_flags & paint_overprint; }
    bool overprint_mode() const { return paint_flags & paint_overprint_mode; }
    bool stroke_adjust() const { return paint_flags & paint_stroke_adjust; }
};

struct dash_record {
    int32_t refs;
    int32_t count;
    float offset;
    float lengths[1]; // count

    std::span<const float> all() const { return {lengths, static_cast<size_t>(count)}; }
};

// A table made from a procedure or a colour space: shared by the states in which it holds.
struct slot_table : ps_object { // type_slot_table
    uint32_t size;
    uint8_t* bytes() { return reinterpret_cast<uint8_t*>(this + 1); }
    const uint8_t* bytes() const { return reinterpret_cast<const uint8_t*>(this + 1); }
};

// Such tables of one state, by gs_param. Shared with saved states until one of them changes.
struct param_cache {
    int32_t refs;
    int32_t serial;
    uint32_t valid;                         // bit i: entry i holds (it may be null: none needed)
    uint32_t family;                        // components that front converters brought the colour to
    int32_t extra;                          // entries beyond param_fixed_count, for DeviceN colorants
    slot_table* entries[param_fixed_count]; // and `extra` more
};

enum state_flag_bits : uint32_t {
    state_halftone_default = 0x1, // no halftone was set since
    state_clip_evenodd = 0x2,     // rule of the clip path
    state_current_point = 0x4,    // there is one
    state_default_transfer = 0x8, // no transfer, black generation or undercolour removal applies
    state_spots_use_first_transfer = 0x10,
    state_document_content = 0x20, // a PDF or DOM page is drawn
};

enum class saved_kind : int32_t {
    gsave = 0,
    bottom = 1,
    glyph = 2,
    save = 3,      // of a save object: stays until the object goes
    recording = 4, // second level of a form or pattern recording
    replay = 5,
    pattern = 6,
    page_end = 7,
    clipsave = -1, // only the clip was saved
};

// Plain data: gsave copies it whole and adds the references.
struct gstate : line_state {
    int32_t serial;       // identity for caches; fresh whenever the state may look different
    saved_kind kind;      // of saved states
    gstate* saved;        // next older one
    uint32_t save_counts; // high half: gsaves; low half: clipsaves since
    uint32_t state_flags;
    ps_object* owner; // not counted: the gstate object that holds the state, or the save object that pushed it

    rip_matrix user_ctm;                    // as programs see it: without the page's placement
    float stroke_margin_x, stroke_margin_y; // what a stroke adds to a path's box
    device_point current_point, subpath_start;

    // counted
    rip_path* path;
    rip_path* clip;
    rip_path* gsave_clip; // the clip at the last gsave
    dash_record* dash;
    ps_dict* font;
    std::array<ps_value, 4> transfer; // red, green, blue, gray; ps_no_value: none
    ps_value black_generation, undercolor_removal;
    ps_dict* halftone_dict;
    halftone_set* halftone;
    colour_record colour;
    ps_object* transfer_samples; // colorants and their levels for white
    ps_value colour_rendering;   // a dictionary, or 0
    dev_node* device_chain;
    ps_dict* page_dict;
    param_cache* params;

    page_params* page_device;  // page_dict's
    ps_value rendering_intent; // a name, or 0
    uint32_t device_flags;     // dev_flags of the chain's head
    uint8_t process_models;    // process_model bits of the page
    bool page_colorants_decide_transfer;
    bool colour_space_changed; // consumed when the levels are derived
    bool screen_by_operator;   // the halftone came from setscreen or setcolorscreen

    // Of the devices that record and replay lists.
    int32_t mark_context; // 1: colours may be converted; 0 while devices open or take paths and clips
    int32_t list_phase;   // 0, or 1 to 3 while a list is recorded, converted or replayed
    int32_t list_converting;
    uint32_t procedure_use; // 0x1: a form or pattern procedure runs; 0x2: and it set the overprint

    bool has_current_point() const { return state_flags & state_current_point; }
    bool erasing() const { return colour.colorant == ps_no_value; }
};

// The rows and columns that are being rendered: lists cull their records by them.
struct render_extent {
    int32_t y0, y1;                             // the band
    int32_t wide_x0, wide_x1, wide_y0, wide_y1; // with the stroke margin
    bool active;
};

struct dev_registration {
    std::string name;
    dev_class device;
};

struct upath_cache;

// ctx->graphics: what a context's graphics states share.
struct graphics_globals {
    region_scratch_sets regions{};
    std::vector<std::unique_ptr<dev_registration>> devices; // newest last; names outlive the nodes that use them
    std::vector<std::unique_ptr<dev_registration>> retired_devices;
    int32_t last_serial = 0, next_params_serial = 1, next_dash_serial = 1, last_device_serial = 0;
    render_extent extent{};
    rip_matrix pattern_base; // the CTM that patterns are relative to
    int32_t page_width = 0, page_height = 0;
    int32_t pages_output = 0;

    // How rectangles and outlines become pixels
    float fill_adjust = 0; // widens shapes, in fixed-point units
    bool round_to_centres = false;
    bool flat_rects_are_empty = false; // a rectangle without width or height paints nothing

    // Set while marks are collected into one blend. The first takes a paint if it belongs there, the second draws what
    // was collected before the state changes. handled: not so, go on.
    rip_status (*offer_blend)(rip_context*, rip_path*, int kind) = nullptr; // 0 fill, 1 eofill, 2 stroke
    rip_status (*finish_blend)(rip_context*) = nullptr;

    std::unique_ptr<upath_cache> upaths;

    graphics_globals();
    ~graphics_globals();
};

// ----- the current transformation (kept consistent by these alone)

void gs_set_ctm_of(rip_context* ctx, gstate* gs, const rip_matrix& user_ctm);
void gs_set_ctm(rip_context* ctx, const rip_matrix& device_ctm); // of the current state
void gs_ctm_changed(gstate* gs);           // after `ctm` was written: determinant, conformal flag, stroke margin
void gs_user_ctm_edited(rip_context* ctx); // after `user_ctm` was written
void gs_scale_ctm(rip_context* ctx, float sx, float sy);
void gs_translate_device(rip_context* ctx, float dx, float dy); // the current point moves along
void gs_stroke_margin(gstate* gs);

// ----- gsave, grestore and copies

rip_status gs_init(rip_context* ctx); // makes ctx->gs
void gs_destroy(rip_context* ctx);    // releases every state
int32_t gs_new_serial(rip_context* ctx);
rip_status gs_push(rip_context* ctx);
// grestore for everybody; may answer `again` when the page device changes.
rip_status gs_pop(rip_context* ctx);
rip_status gs_grestore(rip_context* ctx, bool all);
// Down to a state of this kind; recording and replay states go too, others stay as an ordinary gsave.
rip_status gs_restore_to(rip_context* ctx, dev_node* node, saved_kind kind);
rip_status gs_restore_to_record(rip_context* ctx, gstate* record);
rip_status gs_restore_core(rip_context* ctx, dev_node* node, bool marked);
rip_status gs_copy(rip_context* ctx, const gstate* source, gstate* target, bool check_access, bool plain,
                   int32_t reason, dev_node* node);
rip_status gs_release_members(rip_context* ctx, gstate* record);
// The last reference to a gstate object has gone.
bool gs_object_release(rip_context* ctx, ps_object* object);
// The source's state into the target, as `copy` does.
rip_status gs_object_copy(rip_context* ctx, ps_gstate* source, ps_gstate* target);
void gs_free_saved(rip_context* ctx, gstate* record);
bool gs_colour_differs(const gstate& a, const gstate& b);

// gsave on entry, grestore on leaving. finish() does it early and answers its result.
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

param_cache* gs_alloc(rip_context* ctx, int32_t extra); // null: out of memory
param_cache* gs_clone(rip_context* ctx, const param_cache* source, int32_t extra);
void gs_free(rip_context* ctx, param_cache* params);
void gs_params_new_serial(rip_context* ctx, param_cache* params);
// A new table of `size` bytes (0: none) in the current state, to be filled; also in the saved states that share what it
// was made from. False: out of memory.
[[nodiscard]] bool gs_params_set(rip_context* ctx, int index, uint32_t size, bool propagate);
rip_status gs_params_invalidate(rip_context* ctx, gstate* gs, uint32_t mask); // bit i: entry i
bool gs_params_identity(rip_context* ctx, gstate* gs, int index, bool keep);
void gs_transfer_default_update(rip_context* ctx, gstate* gs);

// Which of the asked parameters differ: `mask` without the bits of equal ones.
enum line_diff : uint32_t {
    diff_overprint = 0x1,
    diff_stroke_adjust = 0x2,
    diff_cap = 0x4,
    diff_join = 0x8,
    diff_flatness = 0x10,
    diff_miter_limit = 0x20,
    diff_line_width = 0x40,
    diff_dash = 0x100,
    diff_ctm_size = 0x200,  // by more than 1 %
    diff_ctm_shape = 0x400, // for cached shapes
    diff_params = 0x800,
    diff_scaled_font = 0x1000,
    diff_smoothness = 0x2000,
    diff_overprint_mode = 0x4000,
};
uint32_t gs_param_diff(const line_state& a, const line_state& b, uint32_t mask);

// ----- colour and overprint

rip_status gs_set_colour_space(rip_context* ctx, ps_value space, uint32_t code);
void gs_overprint_setup(rip_context* ctx, colour_record& colour, bool overprint, bool mode);
bool gs_colorant_count_matches(rip_context* ctx, int count);

// ----- dashes

rip_status gs_setdash(rip_context* ctx, ps_value lengths, float offset);
void gs_dash_release(rip_context* ctx, dash_record* dash);

// ----- clipping

// `handled`: the clip is as it was.
rip_status gs_clip_with_path(rip_context* ctx, rip_path* path, fill_rule rule);
rip_status gs_clip_set_path(rip_context* ctx, rip_path* path, fill_rule rule);
// Clips with the current path and tells the chain.
rip_status gs_clip(rip_context* ctx, fill_rule rule);
rip_status gs_initclip(rip_context* ctx);
rip_status gs_clippath(rip_context* ctx);
rip_status gs_clipsave_core(rip_context* ctx);
rip_status gs_cliprestore_core(rip_context* ctx);
bool gs_cliprestore_quiet(rip_context* ctx); // without telling the chain; true: the clip changed
bool gs_clip_to_gsave(rip_context* ctx);     // undoes every clipsave; true: the clip changed
rip_status gs_newpath(rip_context* ctx);

} // namespace rip
