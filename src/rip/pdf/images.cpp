// Images: those within the content (BI ... ID ... EI), and the painting that image XObjects share with them.

#include "rip/colour/cie.h"
#include "rip/graphics/gstate.h"
#include "rip/images/images.h"
#include "rip/kernel/file.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/stackops.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/operators.h"

#include <algorithm>
#include <span>
#include <utility>
#include <vector>

namespace rip {
namespace {

// Returns a new reference to the image's colour space or to the one that came with its data, or ps_no_value.
ps_value image_space(rip_context* ctx, pdf_exec_state& state, ps_dict* image) {
    // A null entry counts as absent, so the space that JPXVals carries gets its turn. If that is
    // missing too the result is ps_no_value, which set_space turns into undefined.
    const ps_value own = pdf_dict_resolve_in_place(ctx, state.document, image, "ColorSpace"_n);
    if (own != ps_no_value && !own.is_null())
        return ps_ref(own);
    return ps_ref(ps_dict_get(ps_dict_get(image, "JPXVals"_n), "ColorSpace"_n));
}

// One pass from begin to end paints one thing. With soft_mask set there are two passes, first the
// mask and then the image, because finish sends next back to begin. The working steps other than
// announce_space set next before they do anything, so when a step leaves something to be run, the
// following call of advance goes on behind it instead of repeating it.
struct image_frame {
    enum step : uint8_t {
        begin,
        announce_space,
        choose_intent,
        run_intent,
        keep_intent,
        mask_colour,
        paint,
        painted,
        end,
        done
    };
    pdf_exec_state* state;
    // The frame owns references to what is painted in this round, and to the program that selects an intent.
    ps_dict* image;
    ps_value program;
    ps_value opacity;     // These are the mask's samples that came in the image's data, if they have to be undone.
    colour_record colour; // It has the image's space.
    step next;
    int32_t object;     // The image XObject's number, or 0.
    int32_t outer_mask; // The soft mask of the graphics state, while the image has a mask in its place; or 0.
    bool soft_mask, has_matte, stencil, gsaved;
    bool is_clear; // An image within the content is wholly transparent, and only its data is read.

    ps_value run(cont_frame& frame) { return pdf_run_steps(frame.ctx, *this); }
    // finish doesn't put the outer soft mask back, so this is the one place where it returns to
    // the graphics state; zero means that none was taken away. A restore changes nothing here, and
    // the frame keeps what it holds.
    bool cleanup(cont_frame& frame, cleanup_reason reason) {
        if (reason == cleanup_reason::restore)
            return true;
        state->image_object = 0;
        if (outer_mask)
            state->gs->transparency.soft_mask = outer_mask;
        ps_unref(frame.ctx, std::exchange(image, nullptr));
        ps_unref(frame.ctx, std::exchange(program, rip_status::ok));
        ps_unref(frame.ctx, std::exchange(opacity, rip_status::ok));
        colour_release(frame.ctx, colour);
        return true;
    }

    ps_value advance(rip_context* ctx) {
        switch (next) {
        case begin:
            next = announce_space;
            RETURN_IF_FAILED(choose(ctx));
            // The device gets the result of a deep resolve, not the image's own dictionary, and
            // copy gives it up again at the end of this block.
            if (ps_dict_get(image, "OPI"_n) != ps_no_value) {
                const ps_holder copy(ctx, pdf_object_deep_resolve(ctx, state->document, image));
                ps_value whole = copy.get();
                if (whole.is_error())
                    return whole;
                RETURN_IF_FAILED(accepted(dev_ask<control::opi_image>(ctx, whole)));
            }
            stencil = pdf_dict_resolve_in_place(ctx, state->document, image, "ImageMask"_n).is_true();
            // A mask dictionary of the image takes the place of the soft mask in force. The
            // exchange has to come before the clear test and the flush below, so that both work on
            // a state without the outer mask. In the pass for a soft mask it is left alone.
            if (!soft_mask && ps_is_dict(ps_dict_get(image, "Mask"_n)))
                outer_mask = std::exchange(state->gs->transparency.soft_mask, 0);
            // A clear image within the content can't just be dropped, since its data stand in the
            // content stream and the next operator comes after them. So the steps go on, but
            // without the flush and the fill colour, and data_use asks for the data to be read
            // unseen.
            is_clear = is_inline() && pdf_is_clear(*state, pdf_paints::fill);
            if (!is_clear)
                RETURN_IF_FAILED(pdf_transparency_state_flush(ctx, *state, pdf_paints::fill));
            // A stencil is painted in the fill colour and has no space of its own, so colour stays
            // unset. The later steps test stencil before they use colour.
            if (stencil)
                return rip_status::ok;
            RETURN_IF_FAILED(set_space(ctx));
            // has_matte was found in the pass for the mask and is kept for this one, as choose
            // sets it only while soft_mask is true. The matte can't be removed before set_space,
            // because the number of components and their ranges come from the installed space.
            return has_matte && !soft_mask ? remove_matte(ctx) : rip_status::ok;
        case announce_space: // Devices that write documents may have to run its procedures.
            // Here next stays as it is until the transfer answers with a plain ok. Any other
            // answer is returned with announce_space still to be done, so the transfer is asked
            // for again when the steps go on.
            if (const rip_status status = pdf_mark_transfer(
                    ctx, *state, state->flags & exec_jpx_mask || pdf_is_translucent(*state->gs, pdf_side::fill));
                status != rip_status::ok)
                return status;
            next = choose_intent;
            return stencil || (colour.flags & cspace_code) <= cspace_cmyk
                       ? rip_status::ok
                       : accepted(dev_ask<control::colour_space_set>(ctx, colour.space));
        case choose_intent:
            next = run_intent;
            return start_intent(ctx);
        case run_intent:
            next = keep_intent;
            // The program finds the intent's name on the operand stack, where start_intent left
            // it. The value returned is borrowed: the frame keeps its reference until finish
            // replaces it.
            return program ? program : ps_value(rip_status::ok);
        case keep_intent: // Devices that write documents look for it in the graphics state.
            next = stencil ? mask_colour : paint;
            // gsaved also tells that start_intent found a name that differs from the one in force,
            // so the entry can be stored unchecked. The change lasts until painted pops the
            // graphics state.
            if (gsaved)
                ctx->gs->rendering_intent = pdf_dict_resolve_in_place(ctx, state->document, image, "Intent"_n);
            return rip_status::ok;
        case mask_colour:
            next = paint;
            return is_clear ? rip_status::ok : pdf_mark_colour(ctx, *state, pdf_side::fill);
        case paint:
            next = painted;
            return accepted(image_setup(ctx, stencil ? image_operator::imagemask : image_operator::image, image,
                                        stencil ? nullptr : &colour, state->flags & exec_jpx_mask, is_composited(),
                                        data_use()));
        case painted:
            next = end;
            return std::exchange(gsaved, false) ? gs_pop(ctx) : rip_status::ok;
        case end:
            return finish(ctx);
        case done:
            break;
        }
        return rip_status::ok;
    }

    bool is_inline() const { return state->flags & exec_inline_image; }
    // Data within the content have to be read to their end even if the device needs fewer rows, or
    // the rest would be taken for operators. An image XObject has a stream of its own and can stop
    // early.
    image_data_use data_use() const {
        if (is_clear)
            return image_data_use::whole_unseen;
        return is_inline() ? image_data_use::whole : image_data_use::as_needed;
    }

    bool is_composited() const {
        return !stencil && state->document->composited &&
               (state->flags & exec_jpx_mask || !tr_is_plain(pdf_params_of_mark(*state, pdf_paints::fill)));
    }

    // The soft mask comes first, then the image.
    rip_status choose(rip_context* ctx) {
        ps_dict* main = state->image_dict.get().as<ps_dict>();
        ps_dict* chosen = main;
        state->image_object = object;
        // The mask is either a stream of its own or a dictionary that came with the image's JPEG
        // 2000 data. With neither, there is nothing to paint in the first pass, and the answer is
        // typecheck.
        if (soft_mask) {
            constexpr ps_value multiplied = ps_value::of_int(2);
            const ps_value mask = ps_dict_get(main, "SMask"_n);
            if (pdf_is_stream(mask)) {
                chosen = mask.as<pdf_stream>()->dictionary;
                state->image_object = mask.as<pdf_stream>()->number;
            } else {
                const ps_value inner = ps_dict_get(ps_dict_get(main, "JPXVals"_n), "SMask"_n);
                if (!ps_is_dict(inner))
                    return rip_status::typecheck;
                chosen = inner.as<ps_dict>();
            }
            // Colours that were multiplied by their opacity have been blended with black, or with no ink.
            has_matte = pdf_is_stream(mask)
                            ? ps_dict_get(chosen, "Matte"_n) != ps_no_value
                            : pdf_dict_resolve_in_place(ctx, state->document, main, "SMaskInData"_n) == multiplied;
            // finish sets the DataSource of what was painted to null, so the mask's samples would
            // be gone when the image's pass needs them in remove_matte. This extra reference keeps
            // them until cleanup.
            if (has_matte && !pdf_is_stream(mask))
                ps_replace(ctx, opacity, ps_ref(ps_dict_get(chosen, "DataSource"_n)));
        }
        // The new reference is taken before the old one is released, so that the order is right
        // even if both are the same dictionary.
        ps_ref(chosen);
        ps_unref(ctx, std::exchange(image, chosen));
        return rip_status::ok;
    }

    rip_status set_space(rip_context* ctx) {
        const ps_value decoded = ps_dict_get(image, "JPXVals"_n);
        // What the decoded data say about size and depth overrides the image's own entries,
        // because the samples are laid out that way. Their Decode array is taken only along with a
        // space given as an array; otherwise an image loses its own Decode, while a soft mask
        // keeps it.
        if (ps_is_dict(decoded)) {
            const auto* values = decoded.as<ps_dict>();
            for (const ps_value key : {"Width"_n, "Height"_n, "BitsPerComponent"_n})
                RETURN_IF_FAILED(ps_dict_give(ctx, image, key, ps_ref(ps_dict_get(values, key))));
            if (const ps_value decode = ps_dict_get(values, "Decode"_n);
                decode != ps_no_value && ps_is_array(ps_dict_get(values, "ColorSpace"_n)))
                RETURN_IF_FAILED(ps_dict_give(ctx, image, "Decode"_n, ps_ref(decode)));
            else if (!soft_mask) // Only masks of JPEG 2000 data heed the image's own array.
                ps_dict_remove(ctx, image, "Decode"_n);
        }
        const ps_holder given(ctx, image_space(ctx, *state, image));
        if (given.get() == ps_no_value)
            return rip_status::undefined;
        RETURN_IF_FAILED(install_space(ctx, given.get()));
        // JPEG 2000 samples can't be read in a space with another number of components.
        const ps_value in_data = ps_dict_get(decoded, "ColorSpace"_n);
        // The data's space is installed on trial, and the image's comes back if that fails or the
        // count is the same. If the image says DeviceRGB and the data have a space with 4
        // components, 4 differs from 3 and the data's space stays. With 3 in both, the image's own
        // space is installed again. Counts other than 1, 3 and 4 aren't tried at all.
        const int components = colour_ncomps(colour);
        if (in_data != ps_no_value && !(in_data == given.get()) &&
            (components == 1 || components == 3 || components == 4) &&
            (failed(install_space(ctx, in_data)) || colour_ncomps(colour) == components))
            RETURN_IF_FAILED(install_space(ctx, given.get()));
        // Images are painted with the overprint settings for fills, but the current state may
        // still have those of a stroke. The device hears of it only when something changes.
        gstate* gs = ctx->gs;
        if (gs->overprint() == state->gs->fill.overprint && gs->overprint_mode() == state->gs->overprint_mode)
            return rip_status::ok;
        gs->set_overprint(state->gs->fill.overprint, state->gs->overprint_mode);
        return accepted(send_overprint(ctx, reason_setup));
    }

    rip_status install_space(rip_context* ctx, ps_value given) {
        // A mask has shares, not colours, so a default space for gray is none of its business.
        const bool is_share = soft_mask && given.is_name() && given.literal() == "DeviceGray"_n;
        const ps_holder space(ctx, is_share ? "DeviceGray"_n : pdf_colour_space_for(ctx, *state, given));
        return space.get().is_error() ? space.get().status() : pdf_colour_space_install(ctx, space.get(), colour);
    }

    rip_status start_intent(rip_context* ctx) {
        const ps_value intent = pdf_dict_resolve_in_place(ctx, state->document, image, "Intent"_n);
        // Without an intent, or with the one already in force, nothing is saved and program stays
        // empty, so run_intent and painted have nothing to do.
        if (intent == ps_no_value || intent.is_null() || intent == state->gs->rendering_intent)
            return rip_status::ok;
        if (!intent.is_name())
            return rip_status::typecheck;
        // gsaved is set only after the push has succeeded, so that painted pops exactly what was
        // pushed here.
        RETURN_IF_FAILED(gs_push(ctx));
        gsaved = true;
        const ps_value text = pdf_intent_program_new(ctx);
        if (text.is_error())
            return text.status();
        ps_replace(ctx, program, text);
        return ps_push(ctx, intent);
    }

    // The samples of a palette say nothing of their colours, and a mask of another size has no pixel for each of them.
    rip_status remove_matte(rip_context* ctx) const {
        // The image's DataSource is replaced by a file that is made from the samples and the
        // mask's shares. Where the two don't fit together the answer is ok, not an error, and the
        // image is painted with its samples as they are.
        pdf_document* doc = state->document;
        const ps_value own_mask = ps_dict_get(image, "SMask"_n);
        auto* stream = pdf_is_stream(own_mask) ? own_mask.as<pdf_stream>() : nullptr;
        auto* mask =
            stream ? stream->dictionary : ps_dict_get(ps_dict_get(image, "JPXVals"_n), "SMask"_n).as<ps_dict>();
        // An entry that is missing or no integer becomes 0, which the checks below refuse for the
        // width and both depths.
        const auto number = [&](ps_dict* of, ps_value key) {
            int32_t value = 0;
            return ps_get_int(pdf_dict_resolve_in_place(ctx, doc, of, key), &value) ? value : 0;
        };
        const int32_t width = number(image, "Width"_n), bits = number(image, "BitsPerComponent"_n),
                      mask_bits = number(mask, "BitsPerComponent"_n);
        const auto components = static_cast<size_t>(colour_ncomps(colour));
        constexpr size_t most_row_samples = size_t{1} << 27; // Longer rows are refused with the image.
        const ps_value samples = ps_dict_get(image, "DataSource"_n);
        // The product is formed in size_t, since a large width times the components can exceed an
        // int. With 3 components, a width of 44739242 gives 134217726 samples and passes, and one
        // more gives 134217729, above the limit of 134217728.
        if (colour.flags & cspace_indexed || !ps_is_file(samples) || bits < 1 || bits > 16 || mask_bits < 1 ||
            mask_bits > 16 || width < 1 || static_cast<size_t>(width) * components > most_row_samples ||
            width != number(mask, "Width"_n) || number(image, "Height"_n) != number(mask, "Height"_n))
            return rip_status::ok;

        pdf_matte matte{.width = width, .bits = bits, .mask_bits = mask_bits, .colour = std::vector<float>(components)};
        // Opacity that came in the image's data has no Matte entry, and the matte's colour stays
        // at the zeros it was made with. The file made here gets a new reference, as the frame
        // still releases its own in cleanup.
        if (!stream) {
            const ps_value shares = file_from_data_source(ctx, ps_ref(opacity), false);
            return ps_is_file(shares) ? undo_matte(ctx, matte, samples, shares) : shares.status();
        }
        if (!pdf_get_numbers(ctx, doc, pdf_dict_resolve_in_place(ctx, doc, mask, "Matte"_n), matte.colour))
            return rip_status::ok; // It is no colour of the image.
        std::vector<float> given(2 * components);
        colour_component_ranges(ctx, colour, given);
        static_cast<void>(pdf_get_numbers(ctx, doc, pdf_dict_resolve_in_place(ctx, doc, image, "Decode"_n), given));
        // The matte is given as a colour, but has to be compared with samples, so it is turned
        // into a fraction of the range that the samples span. With a range of -100 to 100, a matte
        // of 0 becomes 100 / 200 = 0.5. With Decode [1 0], 0.25 becomes -0.75 / -1 = 0.75. An
        // empty range gives 0 instead of a division by zero.
        for (size_t i = 0; i < components; ++i) {
            const float extent = given[2 * i + 1] - given[2 * i];
            matte.colour[i] = extent != 0 ? (matte.colour[i] - given[2 * i]) / extent : 0;
        }
        static_cast<void>(
            pdf_get_numbers(ctx, doc, pdf_dict_resolve_in_place(ctx, doc, mask, "Decode"_n), matte.mask_decode));

        const ps_value shares = pdf_image_stream_open(ctx, doc, stream, mask);
        return ps_is_file(shares) ? undo_matte(ctx, matte, samples, shares) : shares.status();
    }
    // Takes over the reference to the shares.
    rip_status undo_matte(rip_context* ctx, const pdf_matte& matte, ps_value samples, ps_value shares) const {
        // The new file needs its own reference to the samples, because storing it under DataSource
        // displaces the entry through which the dictionary held them.
        const ps_value file = pdf_matte_remover_new(ctx, matte, ps_ref(samples), shares);
        return ps_is_file(file) ? ps_dict_give(ctx, image, "DataSource"_n, file) : file.status();
    }

    rip_status finish(rip_context* ctx) {
        // After the mask this stands, and the second pass begins with soft_mask false, so choose
        // takes the image itself. After the image it is overwritten with done.
        next = begin;
        state->image_object = 0;
        ps_replace(ctx, program, rip_status::ok);
        RETURN_IF_FAILED(ps_dict_give(ctx, image, "DataSource"_n, ps_null));
        if (std::exchange(soft_mask, false))
            return pdf_tell_masked_image(ctx, tr_image_step::image);
        next = done;
        if (state->flags & exec_jpx_mask) {
            state->flags &= ~exec_jpx_mask;
            RETURN_IF_FAILED(pdf_tell_masked_image(ctx, tr_image_step::end));
        }
        state->image_dict = {};
        return is_inline() ? pdf_inline_image_skip(ctx, *state) : rip_status::ok;
    }
};

// ----- ID

// The scanner leaves a line feed behind ID and its carriage return, because samples may begin with one. The data of
// these filters can't, and the others for which that holds pass over it.
void skip_line_feed(rip_context* ctx, ps_file* file, ps_value filter) {
    // The first filter of an array is the one that reads the raw bytes, so it alone decides. Short
    // names needn't be tested, because op_image_data has expanded them.
    if (ps_is_array(filter) && filter.as<ps_array>()->length)
        filter = filter.as<ps_array>()->items[0];
    if (!(filter == "FlateDecode"_n || filter == "LZWDecode"_n))
        return;
    if (const int c = ps_file_getc(ctx, file); c >= 0 && c != '\n')
        file->body->take(-1);
}

rip_status op_begin_image(rip_context* ctx, ps_object*) { return ps_push(ctx, ps_mark); }

rip_status op_image_data(rip_context* ctx, ps_object*) {
    pdf_exec_state* state = pdf_current_exec(ctx);
    if (!state)
        return rip_status::invalidcontext;
    RETURN_IF_FAILED(pdf_refuse_in_text(ctx, *state, "inline image"));
    const int count = ps_count_to_mark(ctx);
    // The keys and values lie above the mark, so with 4 operands the mark is op[-4] and the pairs
    // begin at op[-3] and op[-1]. A mark below the height at which this content started belongs to
    // somebody else and doesn't count.
    const ps_value* const mark = ctx->op - count;
    if (count < 0 || mark < ctx->ostack + state->at_start.operands)
        return rip_status::unmatchedmark;
    if (count % 2)
        return rip_status::rangecheck;
    ps_dict* image = ps_dict_new(ctx, static_cast<uint32_t>(count / 2 + 4), ctx->vm_mode);
    if (!image)
        return rip_status::VMerror;
    ps_holder held(ctx, image);
    // Keys that aren't in the table are dropped without an error. A short key replaces whatever is
    // stored, while a long one is taken only if the entry is still free; so of two equal short
    // keys the last counts, and of two equal long ones the first.
    for (const ps_value* p = mark + 1; p < ctx->op; p += 2)
        for (const auto& [short_name, name] : pdf_inline_image_keys) {
            // When a key is given in both forms, the short one counts.
            if (!(p[0] == short_name) && !(p[0] == name && !ps_dict_find(image, name)))
                continue;
            ps_value value = p[1];
            if (name == "Filter"_n)
                value = pdf_filter_name_expand(ctx, value);
            else if (name == "ColorSpace"_n)
                value = pdf_colorspace_name_expand(ctx, value);
            RETURN_IF_FAILED(ps_dict_give(ctx, image, name, ps_ref(value)));
        }
    ps_pop(ctx, count + 1);
    state->flags |= exec_inline_image;
    state->image_dict = std::move(held);
    // An answer that is neither ok nor a failure means that the image isn't to be painted here.
    // Its data must still be passed over, so that the content goes on behind EI.
    if (const rip_status answer = pdf_op_notify(ctx, *state, "ID"_n, image); answer != rip_status::ok) {
        RETURN_IF_FAILED(answer);
        state->image_dict = {};
        return pdf_inline_image_skip(ctx, *state);
    }
    const ps_value filter = ps_dict_get(image, "Filter"_n);
    ps_value source = ps_ref(state->content_file);
    if (filter != ps_no_value && !filter.is_null()) { // Otherwise the image's size tells how long its data are.
        skip_line_feed(ctx, ps_as_file(source), filter);
        source = pdf_inline_data_new(ctx, source);
    }
    if (source.is_error()) {
        // source holds the error by now, so the reference taken above is given back through
        // content_file, which is the same object.
        ps_unref(ctx, state->content_file);
        return source.status();
    }
    const ps_value data = pdf_filters_apply(ctx, state->document, source, filter, ps_dict_get(image, "DecodeParms"_n));
    if (data.is_error()) {
        ps_unref(ctx, source);
        return data.status();
    }
    RETURN_IF_FAILED(ps_dict_give(ctx, image, "DataSource"_n, data));
    return pdf_image_paint_push(ctx, *state, false);
}

// The one that ends an image is read with its data.
rip_status op_end_image(rip_context*, ps_object*) { return rip_status::ok; }

} // namespace

rip_status pdf_image_paint_push(rip_context* ctx, pdf_exec_state& state, bool soft_mask_first, int32_t object) {
    auto* frame = ps_push_frame<image_frame>(ctx, 0, "@PDFopexec"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->state = &state;
    frame->soft_mask = soft_mask_first;
    frame->object = object;
    // Nothing has been painted yet at this point; the frame does that when it runs.
    return rip_status::again;
}

rip_status pdf_tell_masked_image(rip_context* ctx, tr_image_step step) {
    return accepted(dev_ask<control::softmasked_image>(ctx, step));
}

rip_status pdf_inline_image_skip(rip_context* ctx, pdf_exec_state& state) {
    state.flags &= ~exec_inline_image;
    ps_file* file = ps_as_file(state.content_file);
    // Hexadecimal data that lack their end mark, and white space behind them, have taken the E as a digit.
    int last = file->body->ptr > file->body->base ? file->body->ptr[-1] : ' ';
    bool lost = false; // what stands between the data and the end of the content
    for (int c; (c = ps_file_getc(ctx, file)) >= 0; last = c) {
        lost |= c > ' ';
        if (last != 'E' || c != 'I')
            continue;
        if (ps_file_getc(ctx, file) <= ' ') {
            lost = false;
            break;
        }
        file->body->take(-1);
    }
    if (lost)
        rip_report_loss(ctx, loss_content);
    return accepted(pdf_op_notify(ctx, state, "EI"_n));
}

// nothing is written only for Separation and DeviceN spaces and keeps its value otherwise, so the
// caller has to set it beforehand. For DeviceN each colorant must be None; an empty array of names
// passes that test too.
rip_status pdf_image_paints_nothing(rip_context* ctx, pdf_exec_state& state, ps_dict* image, bool& nothing) {
    const ps_value given = ps_dict_get(image, "ColorSpace"_n);
    if (given == ps_no_value || given.is_null())
        return rip_status::ok;
    const ps_holder space(ctx, pdf_colour_space_for(ctx, state, given));
    ps_value plain = space.get();
    if (plain.is_error())
        return plain.status();
    static_cast<void>(pdf_icc_unwrap(plain));
    if (!ps_is_array(plain) || plain.as<ps_array>()->length < 4)
        return rip_status::ok;
    const auto* array = plain.as<ps_array>();
    const ps_value names = array->items[1];
    if (array->items[0] == "Separation"_n)
        nothing = names == "None"_n;
    else if (array->items[0] == "DeviceN"_n && ps_is_array(names))
        nothing = std::all_of(names.as<ps_array>()->begin(), names.as<ps_array>()->end(),
                              [](ps_value name) { return name == "None"_n; });
    return rip_status::ok;
}

const operator_row pdf_image_operators[] = {{"BI", op_begin_image}, {"ID", op_image_data}, {"EI", op_end_image}, {}};

} // namespace rip
