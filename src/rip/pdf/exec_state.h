// A running content stream of a PDF page, form or annotation.
#pragma once

#include "rip/colour/colour.h"
#include "rip/graphics/matrix.h"
#include "rip/kernel/context.h"
#include "rip/kernel/value.h"
#include "rip/pdf/document.h"
#include "rip/raster/region.h"
#include "rip/transparency/marks.h"

#include <array>
#include <cstdint>

namespace rip {

struct pdf_resources; // pdf/resources.h
struct rip_path;

enum class content_kind : uint8_t {
    page = 1,
    group = 2,      // run by PDFexec with a group dictionary
    stream = 4,     // ... without one
    annotation = 8, // the pass over a page's annotations
};

enum exec_flags : uint32_t {
    exec_in_text = 0x1,
    exec_device_takes_icc = 0x2, // answers to control::colour_capability and control::icc_for_cie
    exec_device_takes_cie = 0x4,
    exec_page_dictionary = 0x10, // PDFpage was given a dictionary
    exec_takes_matrix = 0x20,    // the next PDFexec takes its /Matrix and /BBox
    exec_softmask_setup = 0x40,  // also: colorants are judged by the document, not the page
    exec_jpx_mask = 0x80,        // the device composites the soft mask itself
    exec_inline_image = 0x400,
    exec_skip_content = 0x2000,
    exec_all_annotations = 0x4000,
    exec_appearance_list = 0x8000,
    exec_strict_text = 0x10000,    // graphics operators inside a text object are errors
    exec_captures_glyph = 0x20000, // a glyph without colours of its own: operators that set any do nothing
    exec_to_children = exec_device_takes_icc | exec_device_takes_cie | exec_captures_glyph,
};

// What q and Q keep beside the engine's own graphics state.
struct pdf_text_state {
    float character_spacing = 0, word_spacing = 0;
    float scale = 100; // percent
    float leading = 0; // negated
    float size = 0, rise = 0;
    int32_t render_mode = 0;
    ps_value font{rip_status::ok}; // counted
};

// Where the next glyph goes. It is kept apart from the CTM and the path, which graphics between two strings may use.
struct pdf_text_object {
    rip_matrix line_matrix;
    device_point position;    // from the start of the line, in text space
    rip_path* clip = nullptr; // counted: the outlines of the glyphs that ET clips to
};

struct pdf_colour {
    colour_record colour{};
    bool overprint = false;
};

struct pdf_gstate {
    pdf_colour fill, stroke;
    bool overprint_mode = false;
    tr_params transparency;       // mark_flags: transparent_bits
    int32_t group_components = 0; // of the innermost group's blending space
    pdf_text_state text;
    ps_value rendering_intent{rip_status::ok}, black_point_compensation{rip_status::ok}; // names
    double lost_x = 0, lost_y = 0; // Rounding in `cm` has left the origin short by this much, in device space.
    pdf_gstate* saved = nullptr;   // by q: the next older one

    pdf_colour& paint(int stroked) { return stroked ? stroke : fill; }
};

// Copies all but `saved`, with references of its own.
rip_status pdf_gstate_copy(rip_context* ctx, const pdf_gstate& source, pdf_gstate& target);
void pdf_gstate_release(rip_context* ctx, pdf_gstate& gs);
// Black on nothing special, as at the start of a page.
rip_status pdf_gstate_reset(rip_context* ctx, pdf_gstate& gs);

enum class content_stage : uint8_t;

// The answer to control::content_reports: what the chain wants to be told.
struct content_reports {
    bool marked_content = false; // control::content_marked
    bool text_objects = false;   // control::content_operator for BT and ET
    bool xobjects = false;       // control::content_operator for Do
};

// What control::content_operator tells.
struct content_operator {
    ps_value name;
    ps_value operand; // of Do: the stream
};

// Places in pdf_exec_state::initial_rendering, behind the four transfer functions.
enum initial_rendering_place { initial_black_generation = 4, initial_undercolour_removal, initial_halftone };

// The local area of an "@PDFfileexec" frame. The innermost one is in the PDF globals.
struct pdf_exec_state {
    pdf_exec_state* parent = nullptr;
    content_stage stage{}; // where the content runner goes on
    content_kind kind = content_kind::stream;
    bool started = false; // must be undone at the end
    fill_rule pending_clip_rule = fill_rule::nonzero;
    bool pending_clip = false;         // by W and W*
    uint32_t vm_mode = 0;              // put back at the end
    uint32_t flags = 0;                // exec_flags
    uint8_t compat_depth = 0;          // BX inside BX
    int32_t compat_operand_depth = -1; // -1: none

    pdf_gstate* gs = nullptr; // owned; copied from the parent
    tr_params sent;           // as the device knows it
    bool sent_any = false;
    pdf_text_object text_object;

    // As they were when the stream began, and when the operator did whose frames are running.
    struct stack_marks {
        int operands = 0;
        uint32_t save_counts = 0;
    } at_start, at_operator;
    ps_value running_operator{rip_status::ok}; // its name; 0 while no such frames are running
    rip_matrix pattern_ctm;                    // the stream's own space, in which its patterns lie
    ps_value patterns{rip_status::ok};         // counted: those that it has used so far, by name

    pdf_document* document = nullptr; // this and below counted
    pdf_resources* resources = nullptr;
    std::array<ps_value, 3> default_spaces{}; // gray, RGB, CMYK
    ps_value group{}, contents{}, annotation_list{}, content_file{}, page_group{};
    ps_value filter{}, decode_parms{}, image_dict{}, form_matrix{}, form_bbox{}, appearance{}, fdf{},
        replacement_text{};
    // As the page found them, for /Default in ExtGState.
    std::array<ps_value, 7> initial_rendering{};

    int32_t page_number = 0;
    float user_unit = 1;
    int32_t content_index = 0;
    int32_t stream_object = 0;
    rip_matrix base_ctm;
    int32_t quadding = 0;
    content_reports reports;
    uint8_t saved_object_format = 0;
    bool saved_ignore_dos_chars = false;

    bool in_text() const { return flags & exec_in_text; }
    bool transparent() const { return document->transparent(); }
};

struct pdf_operator_index;

// What control::content_marked tells: an operator, or the same for a form that belongs to a layer.
struct marked_content {
    ps_value name; // BMC, BDC, MP, DP or EMC; Do when the content of a form has ended
    ps_value tag, properties;
};

// ctx->pdf
struct pdf_globals {
    pdf_exec_state* current = nullptr; // the innermost content stream, or null
    int32_t soft_masks = 0;            // drawn so far: their numbers
    int32_t cycles = 0;                // how often content of this page has tried to run itself
    pdf_operator_index* operators = nullptr;
};
inline pdf_exec_state* pdf_current_exec(const rip_context* ctx) { return ctx->pdf ? ctx->pdf->current : nullptr; }
// Of the content that runs, or null.
inline pdf_document* pdf_current_document(const rip_context* ctx) {
    const pdf_exec_state* state = pdf_current_exec(ctx);
    return state ? state->document : nullptr;
}

} // namespace rip
