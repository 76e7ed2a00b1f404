// Do: forms, images and PostScript from the resources.
#include "rip/graphics/gstate.h"
#include "rip/kernel/file.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/operators.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <utility>

namespace rip {

// ----- procedures that paint forms

// Numbers as references would be of no use to those who read the box later.
static ps_value resolved_numbers(rip_context* ctx, pdf_document* doc, ps_dict* dict, ps_value key) {
    // The items are resolved inside the dictionary's own array, so callers may also use this for
    // that effect alone and give the result up, as `form` does.
    const ps_value given = pdf_dict_resolve_items(ctx, doc, dict, key);
    return ps_is_array(given) ? ps_ref(given) : ps_null;
}

// Builds the procedure that paints a form: it pushes the group, resources, stream, filters, matrix
// and box in this order and then runs `PDFexec`. With `pops` it ends by removing what lies
// beneath, which is the form's dictionary if `form_frame` or `execform` runs it.
ps_value pdf_form_paintproc_new(rip_context* ctx, pdf_document* doc, pdf_stream* stream, ps_value resources,
                                ps_value group, bool pops) {
    ps_dict* dict = stream->dictionary;
    // The array goes to the same kind of memory as the stream's dictionary. In PostScript a global
    // object must not refer to a local one.
    ps_array* procedure = ps_array_new(ctx, pops ? 9 : 8, dict->attributes & attr_global);
    if (!procedure)
        return rip_status::VMerror;
    procedure->attributes |= attr_exec | attr_procedure;
    // The array owns what it holds, so every entry found is given a reference. Missing ones become
    // null, which keeps the later operands in their places.
    const auto given = [dict](ps_value key) {
        const ps_value v = ps_dict_get(dict, key);
        return v == ps_no_value ? ps_null : ps_ref(v);
    };
    ps_value* items = procedure->items;
    items[0] = ps_is_dict(group) ? ps_ref(group) : ps_null;
    items[1] = ps_is_dict(resources) ? ps_ref(resources) : ps_null;
    items[2] = stream;
    ps_ref(stream);
    items[3] = given("Filter"_n);
    items[4] = given("DecodeParms"_n);
    // Patterns get null for both, so their matrix and box are not applied by this procedure.
    const bool pattern = ps_dict_get(dict, "PatternType"_n) != ps_no_value;
    items[5] = pattern ? ps_null : resolved_numbers(ctx, doc, dict, "Matrix"_n);
    items[6] = pattern ? ps_null : resolved_numbers(ctx, doc, dict, "BBox"_n);
    items[7] = "PDFexec"_xn;
    if (pops)
        items[8] = "pop"_xn;
    return procedure;
}

namespace {

// ----- forms without a group

struct form_frame {
    // Three paths share this frame, and `push_form` chooses one by the first step. `save` to
    // `tell` paints a form directly, `run_program` and `end_program` run PostScript, and
    // `run_cached` goes through `execform` and joins the first path at `tell`.
    enum step : uint8_t { save, clip, paint, restore, tell, run_program, end_program, run_cached, end_cached, done };
    pdf_exec_state* state;
    ps_owner<ps_dict*> form;
    step next;
    // `ignore_dos_chars` and `object_format` hold the settings of the PDF content while a
    // PostScript program runs.
    bool ignore_dos_chars, is_proxy;
    uint8_t object_format;

    ps_value run(cont_frame& frame) { return pdf_run_steps(frame.ctx, *this); }

    ps_value advance(rip_context* ctx) {
        switch (next) {
        case save:
            next = clip;
            RETURN_IF_FAILED(begin_proxy(ctx));
            RETURN_IF_FAILED(gs_push(ctx));
            // The kind marks the state to which `restore` goes back, whatever the form's content
            // left saved above it.
            ctx->gs->saved->kind = saved_kind::replay;
            return rip_status::ok;
        case clip:
            next = paint;
            return set_clip(ctx);
        case paint:
            next = restore;
            return ps_dict_get(form, "PaintProc"_n); // its last `pop` removes the form
        case restore:
            next = tell;
            return gs_restore_to(ctx, nullptr, saved_kind::replay);
        case tell:
            next = done;
            // The end is announced just for forms whose beginning `begin_proxy` announced, so that
            // the two stay paired.
            return is_proxy ? accepted(dev_ask<control::opi_end>(ctx)) : rip_status::ok;
        case run_program: {
            next = end_program;
            ignore_dos_chars = ctx->params.ignore_dos_chars;
            object_format = ctx->object_format;
            // The settings that were in force before any PDF content are kept by the outermost
            // execution. Those saved by an inner one would be the settings of the PDF content
            // around it.
            const pdf_exec_state* outermost = state;
            while (outermost->parent)
                outermost = outermost->parent;
            pdf_set_syntax(ctx, outermost->saved_ignore_dos_chars, outermost->saved_object_format);
            // The program leaves the operand stack before it runs, so that it doesn't find itself
            // there. The holder gives up the reference when this step returns.
            const ps_holder program(ctx, *ctx->op--);
            const rip_status status = ps_exec(ctx, program.get());
            // `again` keeps this frame waiting beneath the program, so that `end_program` can put
            // the settings back afterwards.
            return status == rip_status::ok ? rip_status::again : status;
        }
        case end_program:
            next = done;
            pdf_set_syntax(ctx, ignore_dos_chars, object_format);
            return rip_status::ok;
        case run_cached:
            next = end_cached;
            RETURN_IF_FAILED(begin_proxy(ctx));
            // While the colours are marked, the `colour` step of `do_frame` doesn't install the
            // fill colour for XObjects placed by the form, except for stencils.
            state->gs->fill.colour.flags |= colour_marked;
            state->gs->stroke.colour.flags |= colour_marked;
            return "execform"_xn;
        case end_cached:
            next = tell;
            state->gs->fill.colour.flags &= ~uint32_t{colour_marked};
            state->gs->stroke.colour.flags &= ~uint32_t{colour_marked};
            // The form may have left the device with other parameters. The next flush sends them
            // again even if they look unchanged.
            state->sent_any = false;
            return rip_status::ok;
        case done:
            break;
        }
        return rip_status::ok;
    }

    // Devices are told which picture a form with an OPI dictionary stands for.
    rip_status begin_proxy(rip_context* ctx) {
        const ps_value given = ps_dict_get(form, "OPI"_n);
        is_proxy = false;
        if (given == ps_no_value)
            return rip_status::ok;
        // All references inside the dictionary are resolved first, so that devices needn't look
        // anything up in the PDF. An OPI entry that isn't a dictionary is passed over.
        const ps_holder opi(ctx, pdf_object_deep_resolve(ctx, state->document, given));
        is_proxy = ps_is_dict(opi.get());
        ps_value dicts[] = {form.get(), opi.get()};
        return is_proxy ? accepted(dev_ask<control::opi_form>(ctx, dicts)) : rip_status::ok;
    }

    // Both arrays must be there with 4 and 6 numbers, as no defaults are filled in here. `form`
    // has resolved any references among the numbers.
    rip_status set_clip(rip_context* ctx) {
        RETURN_IF_FAILED(gs_newpath(ctx));
        float box[4], m[6];
        if (!ps_get_float_array(ps_dict_get(form, "BBox"_n), box, 4) ||
            !ps_get_float_array(ps_dict_get(form, "Matrix"_n), m, 6))
            return rip_status::typecheck;
        rip_matrix ctm;
        // The form's matrix applies first and the current one after it. The box is given in the
        // form's own space, so the clip has to follow the new matrix: a box of 10 by 10 under a
        // matrix that doubles clips to 20 by 20 units of the surrounding space.
        mtx_concat(ctm, {m[0], m[1], m[2], m[3], m[4], m[5]}, ctx->gs->ctm);
        gs_set_ctm(ctx, ctm);
        return pdf_clip_to_box(ctx, box);
    }
};

// Runs the XObject whose name is the top operand.
class xobject {
public:
    // Nothing is owned here. The caller must hold the stream for as long as the object lives, as
    // `do_frame` does.
    xobject(rip_context* ctx, pdf_exec_state& state, pdf_stream* stream)
        : ctx(ctx), state(state), doc(state.document), stream(stream), dict(stream->dictionary) {}

    // With VexaOCMode devices are told of the optional content, and decide.
    bool hidden() {
        if (ctx->params.vexa_oc_mode)
            return false;
        const ps_value content = ps_dict_get(dict, "OC"_n);
        bool visible = true;
        // Without an OC entry, or if its visibility can't be determined, the XObject counts as
        // visible.
        return content != ps_no_value && !failed(pdf_oc_visible(ctx, doc, content, visible)) && !visible;
    }

    // Chooses by Subtype what is to be done with the operand. An XObject without a Subtype is
    // taken for a form.
    ps_value exec() {
        const ps_value subtype = pdf_dict_resolve_in_place(ctx, doc, dict, "Subtype"_n);
        if (subtype == "PS"_n)
            return ctx->params.disable_ps_xobjects || hidden() ? drop() : postscript(stream);
        // Images are not tested with `hidden` here, since a hidden one may still be replaced by an
        // alternate.
        if (subtype == "Image"_n)
            return image();
        if (!(subtype == "Form"_n) && subtype != ps_no_value)
            return rip_status::rangecheck;
        // A form that is already being run by an enclosing execution is dropped, or it would place
        // itself without end.
        if (!pdf_is_program(ctx, dict))
            return hidden() || pdf_runs_itself(ctx, state, *stream) ? drop() : form();
        // A form that counts as a program has its PostScript in the PS entry, and its own content
        // isn't run.
        const ps_value source = pdf_dict_resolve_in_place(ctx, doc, dict, "PS"_n);
        if (source == ps_no_value)
            return rip_status::undefined;
        return pdf_is_stream(source) ? postscript(source.as<pdf_stream>()) : ps_value(rip_status::typecheck);
    }

private:
    // Leaves the XObject out without an error. The operand has to go nevertheless, as it does when
    // something is painted.
    ps_value drop() {
        ps_pop(ctx);
        return rip_status::ok;
    }

    ps_value push_form(form_frame::step first) {
        auto* frame = ps_push_frame<form_frame>(ctx, 0, "@PDFopexec"_n);
        if (!frame)
            return rip_status::execstackoverflow;
        frame->state = &state;
        // The frame shares the dictionary, because the `xobject` that pushes it is gone before the
        // steps run.
        frame->form = ps_share(ctx, dict);
        frame->next = first;
        return rip_status::again;
    }

    ps_value postscript(pdf_stream* source) {
        const ps_value file = pdf_stream_open_decoded(ctx, doc, source);
        if (!ps_is_file(file))
            return file;
        // Without this attribute the file would be pushed as an operand instead of being run.
        file.object()->attributes |= attr_exec;
        // The file takes the place of the name, and `run_program` takes it from there.
        ps_replace(ctx, *ctx->op, file);
        return push_form(form_frame::run_program);
    }

    ps_value form() {
        const ps_value group = pdf_dict_resolve_in_place(ctx, doc, dict, "Group"_n);
        // A Group of a wrong type is an error, unless broken files are to be repaired. Then the
        // form is painted as one without a group.
        if (!ps_is_dict(group) && !group.is_null() && group != ps_no_value && !ctx->params.repair_broken_pdf)
            return rip_status::typecheck;
        const ps_value procedure = ps_dict_get(dict, "PaintProc"_n);
        if (!ps_is_array(procedure))
            return rip_status::typecheck;
        // Groups that each place the next one twice would fill the memory if all their copies were kept.
        constexpr uint32_t most_copies = 1000;
        // Forms with a group are counted at each use: the first 1000 are run directly and the
        // 1001st goes the way of forms without a group. The environment variable has to be set for
        // encapsulated groups to go that way at once, and its value doesn't matter.
        const bool reusable =
            (ps_is_dict(group) && ++stream->times_run > most_copies) ||
            (ps_dict_get(dict, "GTS_Encapsulated"_n) != ps_no_value && std::getenv("DV_REUSE_ENCAPSULATED_GROUPS"));
        if (ps_is_dict(group) && !reusable) {
            // Nothing of the group would show at this opacity, so its content isn't even read.
            if (pdf_is_clear(state, pdf_paints::fill))
                return drop();
            // The name is removed first, since the content mustn't find an operand that isn't its
            // own.
            ps_pop(ctx);
            state.flags |= exec_takes_matrix;
            return ps_exec(ctx, procedure);
        }
        // These calls are made for their effect on the dictionary: `set_clip` and `execform` need
        // numbers and not references. The returned references are of no use and are given up.
        ps_unref(ctx, resolved_numbers(ctx, doc, dict, "BBox"_n));
        ps_unref(ctx, resolved_numbers(ctx, doc, dict, "Matrix"_n));
        // A recorded form would keep the opacity and the mask of its first use.
        const bool inherits =
            doc->composited && (state.gs->in_translucent_group || !tr_is_plain(state.gs->transparency));
        // An operator of the form that has no operand must not find the name.
        ps_ref(dict);
        ps_replace(ctx, *ctx->op, dict);
        // A form drawn at an opacity of 0.5, for example, isn't plain and is painted directly. One
        // under plain parameters goes through `execform`, unless the cache is disabled.
        return push_form(ctx->params.disable_pdf_form_cache || inherits ? form_frame::save : form_frame::run_cached);
    }

    // ----- images

    // The alternate that is to be drawn in place of the image, borrowed; or null. An error in `status`.
    pdf_stream* alternate(bool image_hidden, rip_status& status) {
        status = rip_status::ok;
        const ps_value given = pdf_dict_resolve_in_place(ctx, doc, dict, "Alternates"_n);
        if (given == ps_no_value || given.is_null())
            return nullptr;
        // From here on each early return means a malformed entry, so the error is set in advance
        // and cleared on the two ways that succeed.
        status = rip_status::typecheck;
        if (!ps_is_array(given))
            return nullptr;
        pdf_stream* first = nullptr;
        auto* list = given.as<ps_array>();
        for (uint32_t i = 0; i < list->length; ++i) {
            const ps_value item = pdf_array_resolve_in_place(ctx, doc, list, i);
            if (!ps_is_dict(item))
                return nullptr;
            auto* entry = item.as<ps_dict>();
            const ps_value content = ps_dict_get(entry, "OC"_n);
            // If the image itself has optional content, an alternate must say for itself when it
            // shows. One without OC is passed over.
            if (content == ps_no_value && ps_dict_get(dict, "OC"_n) != ps_no_value)
                continue;
            bool visible = true;
            if (content != ps_no_value && failed(pdf_oc_visible(ctx, doc, content, visible)))
                visible = true;
            if (!visible)
                continue;
            const ps_value image = pdf_dict_resolve_in_place(ctx, doc, entry, "Image"_n);
            const bool prints = ps_dict_get(entry, "DefaultForPrinting"_n).is_true();
            // An alternate meant for printing has to name an image. For others a missing image
            // just means that they can't be chosen.
            if (prints && !pdf_is_stream(image))
                return nullptr;
            // A visible alternate for printing wins at once, even over an image that is visible
            // itself.
            if (prints) {
                status = rip_status::ok;
                return image.as<pdf_stream>();
            }
            if (!first && pdf_is_stream(image))
                first = image.as<pdf_stream>();
        }
        status = rip_status::ok;
        // The first visible alternate merely stands in for a hidden image. With a hidden image and
        // two visible alternates, the second one meant for printing, the second is drawn; if
        // neither is for printing, the first is.
        return image_hidden ? first : nullptr;
    }

    // Prepares the image's dictionary, with its data and masks, and hands it over to be painted.
    // The name stays on the operand stack until that has succeeded, so an error leaves the operand
    // where it was.
    ps_value image() {
        const ps_value content = ps_dict_get(dict, "OC"_n);
        bool visible = true;
        if (content != ps_no_value && failed(pdf_oc_visible(ctx, doc, content, visible)))
            visible = true;
        rip_status status;
        // From here on `stream` and `dict` are those of the alternate, so its own masks and data
        // are used and not those of the image that was named.
        if (pdf_stream* other = alternate(!visible, status)) {
            stream = other;
            dict = other->dictionary;
        } else if (failed(status)) {
            return status;
        } else if (!visible && !ctx->params.vexa_oc_mode) {
            return drop();
        }
        if (pdf_is_clear(state, pdf_paints::fill))
            return drop();
        // `do_frame` leaves this to us for images with optional content. For the others the
        // parameters were sent already, and the comparison in the flush keeps them from being sent
        // twice.
        RETURN_IF_FAILED(pdf_transparency_state_flush(ctx, state, pdf_paints::fill));

        const ps_value file = pdf_image_stream_open(ctx, doc, stream, dict);
        if (!ps_is_file(file))
            return file;
        if (status = ps_dict_give(ctx, dict, "DataSource"_n, file); failed(status))
            return status;
        bool nothing = false;
        if (status = pdf_image_paints_nothing(ctx, state, dict, nothing); failed(status))
            return status;
        if (nothing)
            return drop();
        bool soft_mask = false;
        if (state.transparent())
            if (status = take_soft_mask(soft_mask); failed(status))
                return status;
        // A soft mask takes precedence over Mask. After `take_hard_mask` the flag is still false,
        // but Mask is then a dictionary and no stream, so `read_stencil` leaves it alone.
        if (!soft_mask)
            if (status = read_stencil(); failed(status))
                return status;
        // The execution shares the dictionary, as painting goes on after this object is gone.
        state.image_dict = ps_share(ctx, ps_value(dict));
        state.flags &= ~exec_inline_image;
        if (status = pdf_image_paint_push(ctx, state, soft_mask, stream->number); failed(status))
            return status;
        ps_pop(ctx);
        return rip_status::again;
    }

    // A grey image in the place of a stencil lets the picture through where it is white, as a soft mask does.
    ps_value grey_mask() {
        // Mask may also be an array of colours to leave out, which is no stream and so isn't meant
        // here.
        const ps_value mask = pdf_dict_resolve_in_place(ctx, doc, dict, "Mask"_n);
        if (!pdf_is_stream(mask))
            return ps_no_value;
        ps_dict* own = mask.as<pdf_stream>()->dictionary;
        if (pdf_dict_resolve_in_place(ctx, doc, own, "ImageMask"_n).is_true() ||
            pdf_dict_resolve_in_place(ctx, doc, own, "ColorSpace"_n) == ps_no_value)
            return ps_no_value;
        // The mask is entered as SMask too, so that whoever reads the image's dictionary later
        // finds it as a soft mask.
        RETURN_IF_FAILED(ps_dict_give(ctx, dict, "SMask"_n, ps_ref(mask)));
        return mask;
    }

    // Returns what the samples 0 and 1 of a mask of single bits stand for.
    std::array<float, 2> shares_of_bits(ps_dict* mask) const {
        // Without a Decode array a sample of 0 hides and one of 1 shows.
        std::array<float, 2> shares{0, 1};
        static_cast<void>(pdf_get_numbers(ctx, doc, pdf_dict_resolve_in_place(ctx, doc, mask, "Decode"_n), shares));
        return shares;
    }

    // Nothing shines through a soft mask whose samples hide or show, so the page needn't be composited for it. But it
    // takes the place of the graphics state's soft mask, which a stencil wouldn't do.
    bool is_hard(ps_dict* mask) const {
        int32_t bits = 0;
        const auto [of_zero, of_one] = shares_of_bits(mask);
        // Both extremes must occur: a Decode of 0 and 1 passes in either order, while 0 and 0.5
        // would let half of the picture through. The mask must also have single bits in
        // DeviceGray, no Matte, and no other soft mask in force.
        return std::min(of_zero, of_one) == 0 && std::max(of_zero, of_one) == 1 && doc->composited &&
               state.gs->transparency.soft_mask == 0 &&
               ps_get_int(pdf_dict_resolve_in_place(ctx, doc, mask, "BitsPerComponent"_n), &bits) && bits == 1 &&
               pdf_dict_resolve_in_place(ctx, doc, mask, "ColorSpace"_n) == "DeviceGray"_n &&
               ps_dict_get(mask, "Matte"_n) == ps_no_value &&
               !pdf_dict_resolve_in_place(ctx, doc, mask, "ImageMask"_n).is_true();
    }

    // A stencil hides the image where its samples are 1, and a soft mask shows it there.
    rip_status take_hard_mask(pdf_stream* mask) {
        ps_dict* const own = mask->dictionary;
        // The stencil is a copy, so the mask's own dictionary stays a soft mask for other uses.
        // The two extra places are for ImageMask and Decode.
        ps_dict* stencil = ps_dict_new(ctx, own->capacity + 2, ctx->vm_mode);
        if (!stencil)
            return rip_status::VMerror;
        const ps_holder held(ctx, stencil);
        RETURN_IF_FAILED(ps_dict_copy_into(ctx, own, stencil));
        ps_dict_remove(ctx, stencil, "ColorSpace"_n);
        RETURN_IF_FAILED(ps_dict_give(ctx, stencil, "ImageMask"_n, ps_value::of_bool(true)));
        ps_array* flipped = ps_array_new(ctx, 2, ctx->vm_mode);
        if (!flipped)
            return rip_status::VMerror;
        const auto [of_zero, of_one] = shares_of_bits(own);
        // The meaning is turned round: shares of 0 and 1 give a Decode of 1 and 0, and shares of 1
        // and 0 give 0 and 1.
        flipped->items[0] = ps_value::of_int(of_one == 1);
        flipped->items[1] = ps_value::of_int(of_zero == 1);
        RETURN_IF_FAILED(ps_dict_give(ctx, stencil, "Decode"_n, flipped));
        return give_stencil(mask, stencil);
    }

    // Some writers mark their soft masks as stencils. The image gets one that is a plain grey image.
    pdf_stream* take_as_grey(pdf_stream* mask) {
        // Returns null for any failure, which the caller reports as lack of memory. The new stream
        // is entered as the image's SMask, which keeps it alive.
        const ps_dict* own = mask->dictionary;
        ps_dict* grey = ps_dict_new(ctx, own->capacity + 2, ctx->vm_mode);
        if (!grey)
            return nullptr;
        const ps_holder held(ctx, grey);
        if (failed(ps_dict_copy_into(ctx, own, grey)))
            return nullptr;
        ps_dict_remove(ctx, grey, "ImageMask"_n);
        // A stencil needn't state its bits, but a grey image must, so 1 is added if the entry is
        // missing.
        if (failed(ps_dict_give(ctx, grey, "ColorSpace"_n, "DeviceGray"_n)) ||
            (ps_dict_get(own, "BitsPerComponent"_n) == ps_no_value &&
             failed(ps_dict_give(ctx, grey, "BitsPerComponent"_n, ps_value::of_int(1)))))
            return nullptr;
        // The new stream has the offset, length and numbers of the old one, so it reads the same
        // data under another dictionary.
        pdf_stream* made = pdf_stream_new(ctx, grey, mask->offset, mask->length, mask->number, mask->generation);
        return made && !failed(ps_dict_give(ctx, dict, "SMask"_n, made)) ? made : nullptr;
    }

    // Finds the soft mask and opens its data. `taken` stays false if there is none, if a stencil
    // can do its work, or if the device doesn't take soft masks.
    rip_status take_soft_mask(bool& taken) {
        ps_value mask = pdf_dict_resolve_in_place(ctx, doc, dict, "SMask"_n);
        if (mask == ps_no_value)
            mask = grey_mask();
        if (pdf_is_stream(mask) && is_hard(mask.as<pdf_stream>()->dictionary))
            return take_hard_mask(mask.as<pdf_stream>());
        // Images in JPEG 2000 may carry the mask among their own samples. Then there is a
        // dictionary that describes it, but no stream.
        const bool in_data = !pdf_is_stream(mask) && ps_is_dict(ps_dict_get(ps_dict_get(dict, "JPXVals"_n), "SMask"_n));
        if (!pdf_is_stream(mask) && !in_data)
            return rip_status::ok;
        const rip_status answer = dev_ask<control::softmask_handled>(ctx);
        // An answer of `ok` ends here as well: the image is then painted without its soft mask,
        // and a Mask is still read.
        if (answer != rip_status::handled)
            return answer;
        RETURN_IF_FAILED(pdf_tell_masked_image(ctx, tr_image_step::mask));
        // The flag is set for a mask in a stream too, not just for one in the image's data.
        state.flags |= exec_jpx_mask;
        taken = true;
        if (in_data)
            return rip_status::ok;
        auto* mask_stream = mask.as<pdf_stream>();
        if (pdf_dict_resolve_in_place(ctx, doc, mask_stream->dictionary, "ImageMask"_n).is_true()) {
            if (!ctx->params.repair_broken_pdf)
                return rip_status::rangecheck;
            mask_stream = take_as_grey(mask_stream);
            if (!mask_stream)
                return rip_status::VMerror;
        }
        const ps_value file = pdf_image_stream_open(ctx, doc, mask_stream, mask_stream->dictionary);
        return ps_is_file(file) ? ps_dict_give(ctx, mask_stream->dictionary, "DataSource"_n, file) : file.status();
    }

    // A mask with samples of its own becomes a dictionary with all its data.
    rip_status read_stencil() {
        // Masks that are arrays of colours stay as they are.
        const ps_value mask = pdf_dict_resolve_in_place(ctx, doc, dict, "Mask"_n);
        if (!pdf_is_stream(mask))
            return rip_status::ok;
        return give_stencil(mask.as<pdf_stream>(), mask.as<pdf_stream>()->dictionary);
    }

    // Reads the whole data of the mask into a string and puts `own` in the place of the stream.
    // `own` is the mask's dictionary or the changed copy of `take_hard_mask`.
    rip_status give_stencil(pdf_stream* mask_stream, ps_dict* own) {
        int64_t width = 0, height = 0;
        // The limits keep the product below within 64 bits. A mask 10 wide and 4 high has rows of
        // 2 bytes, so 8 bytes are asked for. With a size that is missing or out of range, 0 is
        // passed.
        const bool known = ps_get_integer(pdf_dict_resolve_in_place(ctx, doc, own, "Width"_n), &width) &&
                           ps_get_integer(pdf_dict_resolve_in_place(ctx, doc, own, "Height"_n), &height) && width > 0 &&
                           height > 0 && width < INT32_MAX && height < INT32_MAX;
        const ps_holder file(ctx, pdf_image_stream_open(ctx, doc, mask_stream, own));
        if (!ps_is_file(file.get()))
            return file.get().status();
        const ps_value data =
            pdf_file_read_all(ctx, ps_as_file(file.get()), known ? height * ((width + 7) / 8) : 0, ctx->vm_mode);
        if (!ps_is_string(data))
            return data.status();
        RETURN_IF_FAILED(ps_dict_give(ctx, own, "DataSource"_n, data));
        // `ps_dict_give` takes over a reference, and `own` is still held elsewhere, so it gets one
        // more.
        ps_ref(own);
        return ps_dict_give(ctx, dict, "Mask"_n, own);
    }

    rip_context* ctx;
    pdf_exec_state& state;
    pdf_document* doc;
    pdf_stream* stream;
    ps_dict* dict;
};

// ----- Do

struct do_frame {
    // Carries out one `Do`: the colour, the start of optional content, the transparency and
    // overprint, the XObject itself, and the end of the content. The frame holds the stream
    // throughout, since the content may change what the resources hold.
    enum step : uint8_t { colour, begin_content, flush, overprint, paint, end_content, done };
    pdf_exec_state* state;
    ps_owner<pdf_stream*> stream;
    step next;

    ps_value run(cont_frame& frame) { return pdf_run_steps(frame.ctx, *this); }
    void leave(rip_context* ctx) const {
        // The range means that the beginning was announced and the end wasn't. `end_content` moves
        // `next` to `done` before it speaks, so the end isn't told twice. A failure here is
        // ignored.
        if (next > begin_content && next < done) // its layer ends with it
            static_cast<void>(tell_end(ctx, is_image()));
    }

    bool is_image() const { return ps_dict_get(stream->dictionary, "Subtype"_n) == "Image"_n; }

    ps_value advance(rip_context* ctx) {
        const ps_dict* dict = stream->dictionary;
        const bool image = is_image();
        switch (next) {
        case colour:
            next = begin_content;
            // Marked colours belong to a form run by `execform`. An image with colours of its own
            // doesn't need the fill colour, but a stencil is painted with it and has it installed
            // in any case.
            if (state->gs->fill.colour.flags & colour_marked && !(image && ps_dict_get(dict, "ImageMask"_n).is_true()))
                return rip_status::ok;
            return pdf_colour_install(ctx, *state, pdf_side::fill);
        case begin_content:
            next = flush;
            return tell(ctx, "BDC"_n, "OC"_n, ps_dict_get(dict, "OC"_n), image);
        case flush: {
            next = overprint;
            // An image that is hidden may have an alternate, which is chosen first. Devices that decide themselves take
            // the image as it is.
            if (image ? !ctx->params.vexa_oc_mode && ps_dict_get(dict, "OC"_n) != ps_no_value
                      : xobject(ctx, *state, stream).hidden())
                return rip_status::ok;
            // Programs are run even if nothing of them shows, and may both fill and stroke.
            const pdf_paints paints = pdf_is_program(ctx, dict) ? pdf_paints::both : pdf_paints::fill;
            // For a mark that won't show, `nothing` keeps the flush from sending parameters. A
            // program is asked about with `both`, for which `pdf_is_clear` is false.
            return pdf_transparency_state_flush(ctx, *state,
                                                pdf_is_clear(*state, paints) ? pdf_paints::nothing : paints);
        }
        case overprint: {
            next = paint;
            gstate* gs = ctx->gs;
            if (gs->overprint() == state->gs->fill.overprint)
                return rip_status::ok;
            // The two settings differ at this point, so flipping the bit makes them equal.
            gs->paint_flags ^= paint_overprint;
            return accepted(send_overprint(ctx, reason_setup));
        }
        case paint: {
            next = end_content;
            if (is_image())
                RETURN_IF_FAILED(pdf_replace_lost_profile(ctx, state->document, stream));
            // The device is offered the XObject first. If it answers `handled`, the name is
            // removed and nothing is run here; on `ok` the XObject is run, and any other answer is
            // passed on.
            const rip_status answer = pdf_op_notify(ctx, *state, "Do"_n, stream.get());
            if (answer == rip_status::handled) {
                ps_pop(ctx);
                return rip_status::ok;
            }
            return answer == rip_status::ok ? xobject(ctx, *state, stream).exec() : answer;
        }
        case end_content:
            next = done;
            return tell_end(ctx, image);
        case done:
            break;
        }
        return rip_status::ok;
    }

    // A device that keeps marked content must know where a form's ends.
    rip_status tell_end(rip_context* ctx, bool image) const {
        // A form's end is told before the end of its optional content, and also if it has no OC
        // entry.
        if (ctx->params.vexa_oc_mode && !image)
            RETURN_IF_FAILED(pdf_tell_marked(ctx, *state, {"Do"_n, ps_no_value, stream.get()}));
        return tell(ctx, "EMC"_n, ps_no_value, ps_no_value, image);
    }

    rip_status tell(rip_context* ctx, ps_value name, ps_value tag, ps_value properties, bool image) const {
        // Images are left out, as their optional content isn't told as marked content here.
        if (!ctx->params.vexa_oc_mode || image || ps_dict_get(stream->dictionary, "OC"_n) == ps_no_value)
            return rip_status::ok;
        return pdf_tell_marked(ctx, *state, {name, tag, properties});
    }
};

rip_status op_do(rip_context* ctx, ps_object*) {
    pdf_exec_state* state = pdf_current_exec(ctx);
    if (!state)
        return rip_status::invalidcontext;
    // PDF doesn't allow `Do` between BT and ET.
    RETURN_IF_FAILED(pdf_refuse_in_text(ctx, *state, "Do"));
    ps_value found;
    // The name stays on the operand stack. Each way through `xobject` removes or replaces it when
    // the XObject is run or dropped.
    RETURN_IF_FAILED(pdf_named_resource(ctx, *state, resource_category::xobject, found));
    if (!pdf_is_stream(found))
        return rip_status::typecheck;
    auto* frame = ps_push_frame<do_frame>(ctx, 0, "@PDFopexec"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->state = state;
    // The frame takes its own share of the stream, which it needs until the last step.
    frame->stream = ps_share(ctx, found.as<pdf_stream>());
    return rip_status::again;
}

} // namespace

// The PS subtype counts even if such XObjects are disabled, and `exec` then drops it. A form with
// a Subtype2 of PS falls back to its ordinary content in that case.
bool pdf_is_program(const rip_context* ctx, const ps_dict* xobject) {
    return ps_dict_get(xobject, "Subtype"_n) == "PS"_n ||
           (ps_dict_get(xobject, "Subtype2"_n) == "PS"_n && !ctx->params.disable_ps_xobjects);
}

// The empty row marks the end of the table.
const operator_row pdf_xobject_operators[] = {{"Do", op_do}, {}};

} // namespace rip
