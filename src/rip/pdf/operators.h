// Between the files of this folder, and its rows for rip/tables.cpp.
#pragma once

#include "rip/graphics/gstate.h"
#include "rip/graphics/pagedevice.h"
#include "rip/kernel/frame.h"
#include "rip/pdf/exec_state.h"
#include "rip/pdf/resources.h"
#include "rip/tables.h"
#include "rip/kernel/losses.h"
#include "rip/kernel/config.h"

namespace rip {

extern const operator_row pdf_job_operators[], pdf_page_operators[], pdf_oc_operators[]; // of PostScript
// Of content streams.
extern const operator_row pdf_state_operators[], pdf_colour_operators[], pdf_paint_operators[], pdf_xobject_operators[],
    pdf_marked_operators[], pdf_image_operators[], pdf_text_operators[], pdf_show_operators[], pdf_small_operators[];
extern const dev_class pdf_optional_content_device;
extern const rip_module pdf_module;

// ----- content.cpp: running streams

enum class content_stage : uint8_t {
    ask_transparency, // pages: does the document need it?
    ask_colour,       // what the device does with colour itself
    set_up_chain,
    save_page,
    set_up_page,
    begin_group,
    group_pattern, // of a form's group, before its marks
    group_fill,
    save_form,
    form_optional_content,
    clip_form,
    filter_form,
    open_stream,
    begin_tokens,
    tokens,
    end_stream,
    next_annotation,
    begin_annotation,
    restore_form,
    end_group,
    annotations,
    pop_page,
    finish,
    finished,
};

// Pushes the frame of a new state, which becomes the current one. Its parent, document and resources are to be filled
// in (with references). Null: no room.
pdf_exec_state* pdf_exec_push(rip_context* ctx, content_kind kind, content_stage first, pdf_document* doc);
// Takes over settings of the state around it.
rip_status pdf_exec_inherit(rip_context* ctx, pdf_exec_state& state, const pdf_exec_state& parent);
// Tells the chain of BT, ET or Do. handled: it is to be skipped.
rip_status pdf_op_notify(rip_context* ctx, const pdf_exec_state& state, ps_value name, ps_value operand = ps_no_value);
rip_status pdf_tell_marked(rip_context* ctx, const pdf_exec_state& state, marked_content event);
// Tells the chain when the mode changes.
rip_status pdf_black_point_set(rip_context* ctx, pdf_gstate& gs, ps_value mode);
// "@pdf_optional_content" in front, when the document needs it.
rip_status pdf_optional_content_begin(rip_context* ctx, pdf_exec_state& state);
rip_status pdf_ask_reports(rip_context* ctx, pdf_exec_state& state);

// ----- recovery.cpp: going on after damage

inline constexpr rip_loss loss_content{"stream of drawing commands is damaged and was read in part",
                                       "streams of drawing commands are damaged and were read in part"};
inline constexpr rip_loss loss_command{"drawing command is damaged and was ignored",
                                       "drawing commands are damaged and were ignored"};
inline constexpr rip_loss loss_setting{"graphics setting is damaged and was ignored",
                                       "graphics settings are damaged and were ignored"};

// Under RepairBrokenPDF damage is told as a loss and becomes ok. Any other status comes back as it is.
rip_status pdf_tolerate(rip_context* ctx, rip_status status, const rip_loss& loss);
// The same for an operator of the content: what it has begun is undone, and its operands are dropped.
rip_status pdf_operator_failed(rip_context* ctx, pdf_exec_state& state, ps_value name, rip_status status);
// Goes back to the operands and the graphics state of that time.
rip_status pdf_unwind_to(rip_context* ctx, const pdf_exec_state::stack_marks& marks);
// True, and told as a loss, when the stream is running already: a form, pattern, mask or glyph that draws itself.
bool pdf_runs_itself(rip_context* ctx, const pdf_exec_state& state, const pdf_stream& stream);

// ----- patterns.cpp

// Leaves the pattern of the resources that is named on top of the stack in the name's place. ok or again.
rip_status pdf_pattern_find(rip_context* ctx, pdf_exec_state& state);

// ----- prepare.cpp, annotations.cpp

// Makes what the state's resources name ready for use. again.
rip_status pdf_resources_prepare_push(rip_context* ctx, pdf_exec_state& state);
ps_value pdf_shading_prepare(rip_context* ctx, pdf_exec_state& state, ps_value value);
ps_value pdf_function_resolve(rip_context* ctx, pdf_document* doc, ps_value value);
// { function execfunction }
ps_value pdf_function_procedure(rip_context* ctx, pdf_document* doc, ps_value value);
ps_value pdf_object_deep_resolve(rip_context* ctx, pdf_document* doc, ps_value value);
rip_status pdf_annotations_push(rip_context* ctx, pdf_exec_state& page);
rip_status pdf_annotation_setup(rip_context* ctx, pdf_exec_state& state);

// ----- xobjects.cpp

// { group resources stream filter params matrix bbox PDFexec [pop] }
ps_value pdf_form_paintproc_new(rip_context* ctx, pdf_document* doc, pdf_stream* stream, ps_value resources,
                                ps_value group, bool pops);

// ----- colours.cpp

// Copies the state's fill (0) or stroke (1) colour into the graphics state. ok when nothing had to run, else again.
rip_status pdf_colour_install(rip_context* ctx, pdf_exec_state& state, int stroke);
bool pdf_colours_differ(const colour_record& a, const colour_record& b);
// Takes the name of an intent from the stack when it runs. The caller's reference, or an error.
ps_value pdf_intent_program_new(rip_context* ctx);
// The engine's colour space for one of PDF; the caller's reference, or an error.
ps_value pdf_colour_space_resolve(rip_context* ctx, pdf_exec_state& state, ps_value operand);
// Both in turn: for spaces that shadings and images name.
ps_value pdf_colour_space_for(rip_context* ctx, pdf_exec_state& state, ps_value space);
ps_value pdf_colour_space_translate_icc(rip_context* ctx, pdf_exec_state& state, ps_value array);
rip_status pdf_colour_space_install(rip_context* ctx, pdf_exec_state& state, ps_value space, colour_record& colour);
rip_status pdf_default_spaces_load(rip_context* ctx, pdf_exec_state& state);
// May the space stand for DeviceGray (0), DeviceRGB (1) or DeviceCMYK (2)?
bool pdf_default_space_check(int kind, ps_value space);
// The profile and the space of a space that carries a registered profile; -1 and the space itself for others.
int32_t pdf_icc_unwrap(ps_value& space);

// ----- transparency.cpp

enum transparent_bits : uint8_t { // tr_params::mark_flags
    transparent_fill = 0x1,
    transparent_stroke = 0x2,
    transparent_nonseparable = 0x4,
    transparent_in_group = 0x8,
    transparent_in_softmask = 0x10,
};
void pdf_transparency_flags_update(rip_context* ctx, pdf_exec_state& state);
rip_status pdf_transparency_state_flush(rip_context* ctx, pdf_exec_state& state, bool force = false);
void pdf_make_opaque(tr_params& params);
rip_status pdf_blend_mode_from_object(rip_context* ctx, pdf_exec_state& state, ps_value value);
rip_status pdf_group_begin_push(rip_context* ctx, pdf_exec_state& state, ps_value group);
rip_status pdf_group_end_push(rip_context* ctx, pdf_exec_state& state);

// ----- gstateops.cpp

rip_status pdf_gsave_ext(rip_context* ctx, pdf_exec_state& state);
rip_status pdf_grestore_ext(rip_context* ctx, pdf_exec_state& state);

// ----- marked.cpp

rip_status pdf_oc_visible(rip_context* ctx, pdf_document* doc, ps_value value, bool& visible);

// ----- images.cpp

rip_status pdf_image_paint_push(rip_context* ctx, pdf_exec_state& state, bool soft_mask_first);
// For devices that composite an image's soft mask themselves.
rip_status pdf_tell_masked_image(rip_context* ctx, tr_image_step step);
// Reads on to the EI that ends an inline image.
rip_status pdf_inline_image_skip(rip_context* ctx, pdf_exec_state& state);
rip_status pdf_image_paints_nothing(rip_context* ctx, pdf_exec_state& state, ps_dict* image, bool& nothing);

// ----- paint.cpp

// Before a mark: installs the colour; devices that can't take one (glyph masks, uncoloured cells) only hear of its use.
rip_status pdf_mark_colour(rip_context* ctx, pdf_exec_state& state, int stroke);

// ----- fonts.cpp, textops.cpp

// Makes it the current font of the text state.
rip_status pdf_font_choose(rip_context* ctx, pdf_exec_state& state, ps_value font, float size);
void pdf_font_cache_purge(rip_context* ctx, pdf_exec_state& state);
void pdf_text_next_line(pdf_exec_state& state);                   // T*
rip_status pdf_text_end(rip_context* ctx, pdf_exec_state& state); // ET

// ----- small things

// Thin solid lines with butt caps and mitred joins, as content expects them at its start.
void pdf_plain_lines(rip_context* ctx);

// Tells the host.
void pdf_say(rip_context* ctx, std::string_view text);
// invalidcontext, with a message that names the thing, when it is painted inside a text object and must not be.
rip_status pdf_refuse_in_text(rip_context* ctx, const pdf_exec_state& state, std::string_view what);
// Sets the scanner's two user parameters that PDF must be read without.
void pdf_set_syntax(rip_context* ctx, bool ignore_dos_chars, uint8_t object_format);
// The box lies in user space, and any two opposite corners will do.
rip_status pdf_clip_to_box(rip_context* ctx, const float (&box)[4]);

// The body of a frame that goes from step to step until it is `done`, or one of them has more to say than ok.
template<class Frame> ps_value pdf_run_steps(rip_context* ctx, Frame& frame) {
    for (;;)
        if (const ps_value result = frame.advance(ctx); result != rip_status::ok || frame.next == Frame::done)
            return result;
}

// Replaces a counted slot; takes over the new reference.
inline void pdf_set(rip_context* ctx, ps_value& slot, ps_value value) {
    const ps_value old = slot;
    slot = value;
    ps_unref(ctx, old);
}

inline void pdf_set_overprint(gstate& gs, bool overprint, bool mode) {
    gs.paint_flags &= ~uint32_t{paint_overprint | paint_overprint_mode};
    if (overprint)
        gs.paint_flags |= paint_overprint;
    if (mode)
        gs.paint_flags |= paint_overprint_mode;
}

// Answers of devices: `handled` is as good as ok.
inline rip_status accepted(rip_status status) { return status == rip_status::handled ? rip_status::ok : status; }

} // namespace rip
