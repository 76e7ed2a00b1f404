// What the files of the PDF reader offer each other, and the reader's rows for rip/tables.cpp.
#pragma once

#include "rip/graphics/gstate.h"
#include "rip/kernel/config.h"
#include "rip/kernel/frame.h"
#include "rip/kernel/losses.h"
#include "rip/pdf/exec_state.h"
#include "rip/pdf/resources.h"
#include "rip/tables.h"

#include <optional>

namespace rip {

// These are the operators that PostScript programs call.
extern const operator_row pdf_job_operators[], pdf_page_operators[], pdf_oc_operators[];
// These are the operators of content streams.
extern const operator_row pdf_state_operators[], pdf_colour_operators[], pdf_paint_operators[], pdf_xobject_operators[],
    pdf_marked_operators[], pdf_image_operators[], pdf_text_operators[], pdf_show_operators[], pdf_small_operators[];
extern const dev_class pdf_optional_content_device;
extern const rip_module pdf_module;

// ----- content.cpp: running streams

// Pushes the frame of a new state, which becomes the current one. The caller fills in its resources. Returns null when
// the exec stack has no room.
pdf_exec_state* pdf_exec_push(rip_context* ctx, content_kind kind, pdf_document* doc);
// Copies the graphics state and the device's answers from the enclosing state.
rip_status pdf_exec_inherit(rip_context* ctx, pdf_exec_state& state, const pdf_exec_state& parent);
// Tells the device chain of an operator if it wants to know. Returns `handled` when the operator is to be skipped.
rip_status pdf_op_notify(rip_context* ctx, pdf_exec_state& state, ps_value name, ps_value operand = ps_no_value);
rip_status pdf_tell_marked(rip_context* ctx, const pdf_exec_state& state, marked_content event);
// Notes in the state that a stream of the page's contents begins here.
void pdf_note_part(const rip_context* ctx, pdf_exec_state& state);
// Tells the chain when the mode changes.
rip_status pdf_black_point_set(rip_context* ctx, pdf_gstate& gs, ps_value mode);
// Puts the "@pdf_optional_content" device in front of the chain if the document has layers.
rip_status pdf_optional_content_begin(rip_context* ctx, pdf_exec_state& state);

// ----- recovery.cpp: going on after damage

inline constexpr rip_loss loss_content{"stream of drawing commands is damaged and was read in part",
                                       "streams of drawing commands are damaged and were read in part"};
inline constexpr rip_loss loss_command{"drawing command is damaged and was ignored",
                                       "drawing commands are damaged and were ignored"};
inline constexpr rip_loss loss_setting{"graphics setting is damaged and was ignored",
                                       "graphics settings are damaged and were ignored"};

// True for damage that is passed over, as RepairBrokenPDF asks.
bool pdf_is_tolerated(const rip_context* ctx, rip_status status);
// Tells such damage as a loss, and returns ok. Any other status comes back as it is.
rip_status pdf_tolerate(rip_context* ctx, rip_status status, const rip_loss& loss);
// Does the same for a content operator that has failed: what it has begun is undone, and its operands are dropped.
rip_status pdf_operator_failed(rip_context* ctx, pdf_exec_state& state, ps_value name, rip_status status);
// Cuts the operand stack and the graphics state stack back to the marks.
rip_status pdf_unwind_to(rip_context* ctx, const pdf_exec_state::stack_marks& marks);
// Returns true, and reports a loss, if the stream is running already: a form, pattern, mask or glyph draws itself.
bool pdf_runs_itself(rip_context* ctx, const pdf_exec_state& state, const pdf_stream& stream);
// True when an XObject is drawn by a PostScript program. Forms may have one besides their own content.
bool pdf_is_program(const rip_context* ctx, const ps_dict* xobject);

// ----- patterns.cpp

// Replaces the name on top of the stack by the pattern that the resources have for it. Returns `again` if the pattern
// must be made first.
rip_status pdf_pattern_find(rip_context* ctx, pdf_exec_state& state);

// ----- prepare.cpp, annotations.cpp

// Pushes a frame that makes the state's resources ready for use, and returns `again`.
rip_status pdf_resources_prepare_push(rip_context* ctx, pdf_exec_state& state);
// Makes a shading ready for use by all contents.
ps_value pdf_shading_prepare(rip_context* ctx, pdf_exec_state& state, ps_value value);
// Returns a new reference to the prepared shading, or to a copy in the content's default space, or an error.
ps_value pdf_shading_in_content(rip_context* ctx, pdf_exec_state& state, ps_dict* shading);
ps_value pdf_function_resolve(rip_context* ctx, pdf_document* doc, ps_value value);
// Makes the procedure { function execfunction }.
ps_value pdf_function_procedure(rip_context* ctx, pdf_document* doc, ps_value value);
ps_value pdf_object_deep_resolve(rip_context* ctx, pdf_document* doc, ps_value value);
rip_status pdf_annotations_push(rip_context* ctx, pdf_exec_state& page);
rip_status pdf_annotation_setup(rip_context* ctx, pdf_exec_state& state);

// ----- xobjects.cpp

// Makes the procedure { group resources stream filter params matrix bbox PDFexec }, with a `pop` at its end if asked.
ps_value pdf_form_paintproc_new(rip_context* ctx, pdf_document* doc, pdf_stream* stream, ps_value resources,
                                ps_value group, bool pops);

// ----- colours.cpp

// Makes the state's colour for this side the current one. Returns `again` if a frame has to run for that.
rip_status pdf_colour_install(rip_context* ctx, pdf_exec_state& state, pdf_side side);
// Works out anew what a colour is under other transfer functions or halftones.
rip_status pdf_colour_derive_again(rip_context* ctx, const pdf_gstate& gs, pdf_colour& paint);
bool pdf_colours_differ(const colour_record& a, const colour_record& b);
// Makes a program that takes an intent's name from the stack and sets it. Returns a new reference or an error.
ps_value pdf_intent_program_new(rip_context* ctx);
// Looks a colour space up in the resources and applies the default spaces. Returns a new reference or an error.
ps_value pdf_colour_space_resolve(rip_context* ctx, pdf_exec_state& state, ps_value operand);
// Says whether a default space stands for the device space that this space is, or is built on.
bool pdf_takes_default_space(rip_context* ctx, pdf_exec_state& state, ps_value space);
// Resolves the space of a shading or an image, and translates it into one of the engine's.
ps_value pdf_colour_space_for(rip_context* ctx, pdf_exec_state& state, ps_value space);
// Returns the device's space with this many components, or ps_no_value if there is none.
ps_value pdf_device_space_of(int64_t components);
// Gives an image a space of the device if the file lacks its profile, and is repaired.
rip_status pdf_replace_lost_profile(rip_context* ctx, pdf_document* doc, pdf_stream* image);
ps_value pdf_colour_space_translate_icc(rip_context* ctx, pdf_exec_state& state, ps_value array);
rip_status pdf_colour_space_install(rip_context* ctx, ps_value space, colour_record& colour);
rip_status pdf_default_spaces_load(rip_context* ctx, pdf_exec_state& state);
// If the space carries a registered ICC profile, returns the profile's number and leaves the plain space. Otherwise
// returns -1.
int32_t pdf_icc_unwrap(ps_value& space);

// ----- transparency.cpp

// These are the bits of tr_params::mark_flags.
enum transparent_bits : uint8_t {
    transparent_fill = 0x1,
    transparent_stroke = 0x2,
    transparent_nonseparable = 0x4,
    transparent_in_group = 0x8,
    transparent_in_softmask = 0x10,
};
void pdf_transparency_flags_update(rip_context* ctx, pdf_exec_state& state);
// What the next mark is painted with. Pages are composited only for the sake of marks that need it, so only the
// opacities that the mark uses are sent to them, and nothing is sent before there is a mark.
enum class pdf_paints : uint8_t { nothing, fill, stroke, both };
inline pdf_paints pdf_paints_of(bool fills, bool strokes) {
    if (fills && strokes)
        return pdf_paints::both;
    if (strokes)
        return pdf_paints::stroke;
    return fills ? pdf_paints::fill : pdf_paints::nothing;
}
tr_params pdf_params_of_mark(const pdf_exec_state& state, pdf_paints paints);
rip_status pdf_transparency_state_flush(rip_context* ctx, pdf_exec_state& state, pdf_paints paints, bool force = false);
// True if a fill or stroke is wholly transparent, and erases nothing either. It is left out.
bool pdf_is_clear(const pdf_exec_state& state, pdf_paints paints);
bool pdf_is_translucent(const pdf_gstate& gs, pdf_side side);
// Puts the transfer functions into force that the next mark is printed with. It returns `again` if frames have to run
// for that, and they install a colour, too, if asked.
rip_status pdf_mark_transfer(rip_context* ctx, pdf_exec_state& state, bool translucent,
                             std::optional<pdf_side> colour_to_install = {});
// Forgets the content's own functions, which wait while those of the page are in force.
void pdf_drop_waiting_transfer(rip_context* ctx, pdf_gstate& gs);
// What is filled and stroked between the two is one object: its fill must not show through a transparent stroke.
// If the group doesn't knock out, its marks are composited with each other first.
rip_status pdf_begin_mark_group(rip_context* ctx, pdf_exec_state& state, bool& in_group, pdf_paints paints,
                                bool knocks_out = true);
rip_status pdf_end_mark_group(rip_context* ctx, pdf_exec_state& state, bool& in_group);
rip_status pdf_blend_mode_from_object(rip_context* ctx, pdf_exec_state& state, ps_value value);
rip_status pdf_group_begin_push(rip_context* ctx, pdf_exec_state& state, ps_value group);
rip_status pdf_group_end_push(rip_context* ctx, pdf_exec_state& state);

// ----- gstateops.cpp

rip_status pdf_gsave_ext(rip_context* ctx, pdf_exec_state& state);
rip_status pdf_grestore_ext(rip_context* ctx, pdf_exec_state& state);

// ----- marked.cpp

rip_status pdf_oc_visible(rip_context* ctx, pdf_document* doc, ps_value value, bool& visible);

// ----- images.cpp

// Begins to paint state.image_dict, the dictionary of the image XObject with this object number or of an inline image.
rip_status pdf_image_paint_push(rip_context* ctx, pdf_exec_state& state, bool soft_mask_first, int32_t object = 0);
// Tells a device that composites an image's soft mask itself which part comes next.
rip_status pdf_tell_masked_image(rip_context* ctx, tr_image_step step);
// Reads on to the EI that ends an inline image.
rip_status pdf_inline_image_skip(rip_context* ctx, pdf_exec_state& state);
rip_status pdf_image_paints_nothing(rip_context* ctx, pdf_exec_state& state, ps_dict* image, bool& nothing);

// ----- inlinedata.cpp

// Takes over the caller's reference to the content, and reads it up to the EI of the image that begins there.
ps_value pdf_inline_data_new(rip_context* ctx, ps_value content);

// ----- matte.cpp

// An image that was blended with a matte colour, by the shares that its soft mask has. Both are of the same size.
struct pdf_matte {
    int32_t width, bits, mask_bits;
    std::vector<float> colour; // Each component is given as a part of its samples' range.
    float mask_decode[2] = {0, 1};
};
// Makes a file of the image's samples as they were before. It takes over the references to both files.
ps_value pdf_matte_remover_new(rip_context* ctx, const pdf_matte& matte, ps_value samples, ps_value mask);

// ----- paint.cpp

// Installs the colour before a mark. Devices that can't take one (glyph masks, uncoloured cells) only hear that it is
// used.
rip_status pdf_mark_colour(rip_context* ctx, pdf_exec_state& state, pdf_side side);

// ----- textpainter.cpp

// Shows a string, or an array of strings and displacements. Returns `again`, as it pushes a frame.
rip_status pdf_text_show(rip_context* ctx, pdf_exec_state& state, ps_value text);

// ----- fonts.cpp, textops.cpp

// Loads the font and makes it the current one of the text state.
rip_status pdf_font_choose(rip_context* ctx, pdf_exec_state& state, ps_value font, float size);
void pdf_font_cache_purge(pdf_exec_state& state);
void pdf_text_next_line(pdf_exec_state& state);                   // This is the work of T*.
rip_status pdf_text_end(rip_context* ctx, pdf_exec_state& state); // This is the work of ET.

// ----- small things

// Sets solid lines of width 1 with butt caps and mitred joins, as content expects them at its start.
void pdf_plain_lines(rip_context* ctx);

// Returns invalidcontext, and tells the host what was painted, if that happens in a text object and is not tolerated.
rip_status pdf_refuse_in_text(rip_context* ctx, const pdf_exec_state& state, std::string_view what);
// Finds the resource whose name is the operand, which stays on the stack. Returns stackunderflow, typecheck or
// undefined if there is no operand, no name or no such resource.
rip_status pdf_named_resource(const rip_context* ctx, const pdf_exec_state& state, resource_category category,
                              ps_value& found);
// Sets the scanner's two user parameters that PDF must be read without.
void pdf_set_syntax(rip_context* ctx, bool ignore_dos_chars, uint8_t object_format);
// Clips to a box in user space, which any two opposite corners may give.
rip_status pdf_clip_to_box(rip_context* ctx, const float (&box)[4]);

// Runs a frame from step to step until it is `done`, or until a step returns anything but ok.
template<class Frame> ps_value pdf_run_steps(rip_context* ctx, Frame& frame) {
    for (;;)
        if (const ps_value result = frame.advance(ctx); result != rip_status::ok || frame.next == Frame::done)
            return result;
}

} // namespace rip
