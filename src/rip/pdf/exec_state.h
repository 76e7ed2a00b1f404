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
    exec_question_88 = 0x8,
    exec_page_dictionary = 0x10,
    exec_takes_matrix = 0x20,   // the next PDFexec takes its /Matrix and /BBox
    exec_softmask_setup = 0x40, // also: colorants are judged by the document, not the page
    exec_jpx_mask = 0x80,
    exec_transparency_pushed = 0x200,
    exec_no_image_yet = 0x400,
    exec_question_89 = 0x800,
    exec_skip_content = 0x2000,
    exec_all_annotations = 0x4000,
    exec_appearance_list = 0x8000,
    exec_strict_text = 0x10000, // graphics operators inside a text object are errors
};

// What q and Q keep beside the engine's own graphics state.
struct pdf_text_state {
    float character_spacing = 0, word_spacing = 0, scale = 1, leading = 0, size = 0, rise = 0;
    int32_t render_mode = 0;
    ps_value font{rip_status::ok};
    rip_matrix matrix, line_matrix;
    rip_matrix saved_ctm; // at BT, put back by ET
};

struct pdf_colour {
    colour_record colour{};
    int32_t space_kind = 0;
    uint8_t overprint = 0;
};

struct pdf_gstate {
    pdf_colour fill, stroke;
    tr_params transparency;
    int32_t group_colour_kind = 0;
    pdf_text_state text;
    ps_value rendering_intent{rip_status::ok}, black_point_compensation{rip_status::ok};
};

// The local area of an "@PDFfileexec" frame. The innermost one is in the PDF globals.
struct pdf_exec_state {
    pdf_exec_state* parent;
    uint8_t stage; // where the content runner goes on
    content_kind kind;
    bool started;         // must be undone at the end
    uint8_t pending_clip; // by W and W*: 0 none, 1 nonzero, 2 even-odd
    uint8_t pending_stroke, pending_fill, pending_text_clip;
    uint32_t vm_mode;             // put back at the end
    uint32_t flags;               // exec_flags
    uint8_t compat_depth;         // BX inside BX
    int32_t compat_operand_depth; // -1: none
    int32_t device_value;         // answer to control::page_question_87

    pdf_gstate* gs;                 // owned; copied from the parent
    struct saved_pdf_gstate* saved; // by q, newest first
    tr_params sent;                 // as the device knows it

    pdf_document* document; // this and below counted
    pdf_resources* resources;
    std::array<ps_value, 3> default_spaces; // gray, RGB, CMYK
    ps_value group, contents, annotation_list, content_file, page_group;
    ps_value filter, decode_parms, image_dict, form_matrix, form_bbox, appearance, fdf, replacement_text;
    std::array<ps_value, 8> initial_rendering;

    int32_t page_number;
    float user_unit;
    int32_t content_index;
    int32_t stream_object, stream_generation;
    rip_matrix form_ctm, base_ctm;
    int32_t quadding;
    float quadding_width[2];
    uint32_t device_options, page_requests, notify_mask; // answers to control::content_reports
    int32_t operator_count;
    uint8_t saved_scanner_mode;
    bool saved_ignore_dos_chars;
    int32_t setup_passes;
};

// ctx->pdf; the folder adds to it.
struct pdf_globals {
    pdf_exec_state* current; // the innermost content stream, or null
};
inline pdf_exec_state* pdf_current_exec(const rip_context* ctx) { return ctx->pdf ? ctx->pdf->current : nullptr; }

} // namespace rip
