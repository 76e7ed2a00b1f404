// A running content stream of a PDF page, form or annotation.
#pragma once

#include "rip/graphics/colour.h"
#include "rip/graphics/control.h"
#include "rip/graphics/matrix.h"
#include "rip/graphics/region.h"
#include "rip/graphics/transparency.h"
#include "rip/kernel/context.h"
#include "rip/kernel/losses.h"
#include "rip/kernel/value.h"
#include "rip/pdf/document.h"

#include <array>
#include <cstdint>

namespace rip {

class pdf_kept_glyph;
struct pdf_resources; // pdf/resources.h
struct pdf_stream;
struct ps_dict;
struct rip_path;

enum class content_kind : uint8_t {
    page = 1,
    group = 2,      // PDFexec runs it with a group dictionary.
    stream = 4,     // PDFexec runs it without one.
    annotation = 8, // This is the pass over a page's annotations.
};

enum exec_flags : uint32_t {
    exec_in_text = 0x1,
    // These two are the answers to control::colour_capability and control::icc_for_cie.
    exec_device_takes_icc = 0x2,
    exec_device_takes_cie = 0x4,
    exec_page_dictionary = 0x10,      // PDFpage was given a dictionary.
    exec_takes_matrix = 0x20,         // The next PDFexec applies its /Matrix and /BBox.
    exec_softmask_setup = 0x40,       // The stream draws a soft mask.
    exec_jpx_mask = 0x80,             // The device composites the image's soft mask itself.
    exec_compositor_in_front = 0x200, // The transparency device heads the chain, and may want the page several times.
    exec_inline_image = 0x400,
    exec_skip_content = 0x2000,
    exec_all_annotations = 0x4000,
    exec_appearance_list = 0x8000,
    exec_strict_text = 0x10000,    // Graphics operators inside a text object are errors.
    exec_captures_glyph = 0x20000, // The stream is a d1 glyph, so colour operators do nothing.
    exec_text_group = 0x40000,     // The text object's glyphs are in a knockout group of their own.
    exec_group_untold = 0x80000,   // The device isn't told of the group, which changes nothing.
    exec_bitmap_letter = 0x100000, // The d1 glyph that is being drawn is a bitmap.
    exec_to_children = exec_device_takes_icc | exec_device_takes_cie | exec_captures_glyph,
};

// The text state parameters, which q and Q keep beside the engine's own graphics state.
struct pdf_text_state {
    float character_spacing = 0, word_spacing = 0;
    float scale = 100; // The horizontal scaling is in percent.
    float leading = 0; // The leading is kept negated.
    float size = 0, rise = 0;
    int32_t render_mode = 0;
    ps_value font{rip_status::ok}; // The state holds a reference to it.
};

// Where the next glyph goes. It is kept apart from the CTM and the path, which graphics between two strings may use.
struct pdf_text_object {
    rip_matrix line_matrix;
    // The position is measured from the start of the line, in text space.
    device_point position;
    ps_owner<rip_path*> clip; // This path collects the outlines of the glyphs that ET will clip to.
};

struct pdf_colour {
    colour_record colour{};
    bool overprint = false;
    bool lacks_profile = false; // The space that the content has chosen is damaged, and the last one is still set.
};

// Content has one current colour for fills, text and masks, and one for strokes.
enum class pdf_side : uint8_t { fill, stroke };

struct pdf_gstate {
    pdf_colour fill, stroke;
    bool overprint_mode = false;
    tr_params transparency;       // Its mark_flags are transparent_bits.
    int32_t group_components = 0; // This counts the components of the innermost blending space.
    pdf_text_state text;
    ps_value rendering_intent{rip_status::ok}, black_point_compensation{rip_status::ok}; // Both are names.
    // Translucent marks are printed with the page's transfer functions. While these are in force for such marks, the
    // content's own ones wait here for the next opaque mark. The state holds references.
    std::array<ps_value, 4> waiting_transfer{};
    bool transfer_waits = false;
    bool in_translucent_group = false; // Also true within a group that has a mask or a blend mode.
    bool in_knockout_group = false;    // Also true within groups that one knocks out as a whole.
    bool in_cell = false;              // A pattern's cell may serve knockout groups, wherever it is made.
    double lost_x = 0, lost_y = 0;     // Rounding in `cm` has left the origin short by this much, in device space.
    // This is the state that the last q has saved, or null.
    pdf_gstate* saved = nullptr;

    pdf_colour& paint(pdf_side side) { return side == pdf_side::stroke ? stroke : fill; }
};

// Copies everything but `saved`; the target gets references of its own.
rip_status pdf_gstate_copy(rip_context* ctx, const pdf_gstate& source, pdf_gstate& target);
void pdf_gstate_release(rip_context* ctx, pdf_gstate& gs);
// Resets the state to that at the start of a page, but keeps the intent and the black point compensation.
rip_status pdf_gstate_reset(rip_context* ctx, pdf_gstate& gs);

// The chain answers control::content_reports with this record, to say what it wants to be told.
struct content_reports {
    bool marked_content = false; // control::content_marked
    bool page_begin = false;     // control::content_page_begin
    bool page_end = false;       // control::content_page_end
    bool settings = false;       // control::content_setting, for gs
    // These ask for control::content_operator.
    bool text_objects = false;  // BT and ET
    bool xobjects = false;      // Do
    bool inline_images = false; // ID and EI
    bool shadings = false;      // sh
    bool paths = false;         // the operators that end a path: f, S, B, n and their kin

    bool any_operator() const { return text_objects || xobjects || inline_images || shadings || paths; }
};

// This is the data of control::content_operator.
struct content_operator {
    ps_value name;
    ps_value operand;     // Do has the XObject's stream, ID the image's and sh the shading's dictionary.
    int32_t stream;       // This is the object number of the content stream.
    int32_t place_in_row; // It counts the operators of the stream that were reported, from 1.
};

// This is the data of control::content_setting.
struct content_setting {
    ps_value name, dictionary;
};

// This is the data of control::soft_mask_drawn, which comes before a soft mask is drawn.
struct drawn_soft_mask {
    const ps_dict* dictionary;
    const pdf_stream* group;
    int32_t id; // A device that has the same mask already answers with its id.
};

// These are the places in pdf_exec_state::initial_rendering after the four transfer functions.
enum initial_rendering_place { initial_black_generation = 4, initial_undercolour_removal, initial_halftone };

// The state of one running content stream. It is the local area of an "@PDFfileexec" frame, and pdf_globals points to
// the innermost one.
struct pdf_exec_state {
    pdf_exec_state* parent = nullptr;
    content_kind kind = content_kind::stream;
    bool started = false;      // The page has done a `save`, which its end must restore.
    bool has_backdrop = false; // The group is a soft mask on a backdrop, whose colour is the current one.
    fill_rule pending_clip_rule = fill_rule::nonzero;
    bool pending_clip = false;         // W or W* waits for the end of the path.
    uint32_t vm_mode = 0;              // This VM mode is put back at the end.
    uint32_t flags = 0;                // exec_flags
    uint8_t compat_depth = 0;          // It counts the BX operators that are open.
    int32_t compat_operand_depth = -1; // It is the operand count at the outermost BX, or -1.

    pdf_gstate* gs = nullptr; // The state owns it; it begins as a copy of the parent's.
    tr_params sent;           // This is the transparency that the device was last told of.
    bool sent_any = false;
    pdf_text_object text_object;
    pdf_kept_glyph* kept_glyph = nullptr; // The text shows this glyph, whose procedure runs now.
    bool* glyph_group = nullptr;          // That glyph's d0 or d1 notes here that it has begun a group.

    // The depths of the operand and graphics state stacks when the stream began, and when the running operator did.
    // After an error both stacks are cut back to them.
    struct stack_marks {
        int operands = 0;
        uint32_t save_counts = 0;
    } at_start, at_operator;
    // The state in which the page's current content stream began. Most streams leave it as they have found it, so the
    // next one begins there, too, when damage has taken the end of this one.
    struct {
        uint32_t save_counts = 0;
        int32_t levels = 0; // of `gs`
        bool in_text = false;
    } at_part;
    bool lost_part_end = false;
    // This is the name of the operator whose frames are running, or 0.
    ps_value running_operator{rip_status::ok};
    // This is the stream's own coordinate system, to which its patterns are relative.
    rip_matrix pattern_ctm;
    // The stream began with these transfer functions, and so do the cells of its patterns. The state holds references.
    std::array<ps_value, 4> pattern_transfer{};
    // This dictionary holds the patterns that the stream has used so far, by name.
    ps_holder patterns;

    ps_owner<pdf_document*> document;
    pdf_resources* resources = nullptr; // The state owns these.
    ps_holder group, contents, annotation_list, page_group;
    ps_holder filter, decode_parms, image_dict, form_matrix, form_bbox, appearance, fdf, replacement_text;
    // The state holds references to these.
    ps_value content_file{};
    std::array<ps_value, 3> default_spaces{}; // They stand for gray, RGB and CMYK.
    // The transfer functions, black generation, undercolour removal and halftone as the page found them. /Default in an
    // ExtGState goes back to these.
    std::array<ps_value, 7> initial_rendering{};

    int32_t page_number = 0;
    float user_unit = 1;
    int32_t content_index = 0;
    int32_t stream_object = 0, stream_generation = 0;
    // The image XObject or soft mask with this object number is being painted. 0 for none, and for inline images.
    int32_t image_object = 0;
    int32_t reported_operators = 0; // It counts those of the current stream.
    int32_t open_marks = 0;         // The stream has begun this much marked content and not ended it yet.
    rip_matrix base_ctm;
    int32_t quadding = 0;
    content_reports reports;
    uint8_t saved_object_format = 0;
    bool saved_ignore_dos_chars = false;

    bool in_text() const { return flags & exec_in_text; }
    bool transparent() const { return document->transparent(); }
};

struct pdf_operator_index;

// This is the data of control::content_marked. A form that belongs to a layer is reported as if it stood between BDC
// and EMC.
struct marked_content {
    ps_value name; // It is BMC, BDC, MP, DP or EMC, or Do when a form's content has ended.
    ps_value tag, properties;
};

// The reader's state in an engine instance, found at ctx->pdf.
struct pdf_globals {
    pdf_exec_state* current = nullptr; // This is the innermost content stream, or null.
    int32_t soft_masks = 0;            // Soft masks are numbered by this count.
    int32_t cycles = 0;                // It counts the attempts of content to run itself.
    pdf_operator_index* operators = nullptr;
};

inline pdf_exec_state* pdf_current_exec(const rip_context* ctx) { return ctx->pdf ? ctx->pdf->current : nullptr; }
// Returns the document whose content is running, or null.
inline pdf_document* pdf_current_document(const rip_context* ctx) {
    const pdf_exec_state* state = pdf_current_exec(ctx);
    return state ? state->document.get() : nullptr;
}

} // namespace rip
