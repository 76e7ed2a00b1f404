// The marking operations, and the requests that concern marks.
#include "rip/translator/device.h"

#include "rip/colour/blend.h"
#include "rip/colour/cms.h"
#include "rip/fonts/entries.h"
#include "rip/graphics/adapterrequests.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/keptpath.h"
#include "rip/graphics/pattern.h"
#include "rip/kernel/names.h"
#include "rip/translator/blends.h"
#include "rip/translator/job.h"
#include "rip/translator/opi.h"
#include "rip/translator/type3.h"

namespace rip {
namespace {

// Marks read the state when they are made.
rip_status ignore_change(rip_context*, dev_reason, dev_node*) { return rip_status::ok; }

// Both the halftone and the transfer operation lead here. Only the reason `reason_setup` has an
// effect. A node without data is let through as a success, because `xlat_node_of` would
// dereference its null pointer.
rip_status screening_changed(rip_context*, dev_reason reason, dev_node* node) {
    return reason == reason_setup && node->data ? xlat_prepare_transfer(*xlat_node_of(node).job) : rip_status::ok;
}

// ----- paths

rip_status fill(rip_context* ctx, dev_node* node) {
    const xlat_node& own = xlat_node_of(node);
    // Every value other than evenodd is painted as nonzero.
    const fill_rule rule = own.rule == fill_rule::evenodd ? own.rule : fill_rule::nonzero;
    // A missing path, or a fill made while the graphics state is erasing, counts as success and
    // adds no mark to the canvas.
    return own.path && !ctx->gs->erasing() ? xlat_fill(xlat_canvas_of(node), own.path, rule) : rip_status::ok;
}

// Unlike `fill`, this has no exception for erasing. Without a path it succeeds and paints nothing.
rip_status stroke(rip_context*, dev_node* node) {
    rip_path* path = xlat_node_of(node).path;
    return path ? xlat_stroke(xlat_canvas_of(node), path) : rip_status::ok;
}

// Here `handled` means that the blend still has to be rendered: the engine's renderer then runs
// with the same node. Every other status, `ok` or an error, is final and goes straight back to the
// caller.
template<bool shaped> rip_status blend(rip_context* ctx, const blend_params& params, dev_node* node) {
    const rip_status status = xlat_blend(xlat_canvas_of(node), params, shaped);
    if (status != rip_status::handled)
        return status;
    return shaped ? blend_render_shaped(ctx, params, 1, node) : blend_render(ctx, params, node);
}

// ----- images

rip_status image_begin(rip_context*, image_record* image, dev_node* node) {
    xlat_canvas& canvas = xlat_canvas_of(node);
    canvas.image.reset(); // An error has cut it short.
    // -1 stands for "no image kept". It is set before the new image begins, so that a number left
    // by an earlier image can't be reported for this one.
    canvas.image_notices.last_kept = -1;
    const rip_status status = xlat_begin_image(canvas, *image);
    // `adapter_reuse` sets this flag for one image only. It is cleared after `xlat_begin_image`,
    // which can still see it, and also when that call fails.
    canvas.image_notices.comes_again = false;
    // This covers every status but `ok`, not just failures. For an image that did begin,
    // `image_end` makes this call.
    if (status != rip_status::ok)
        xlat_opi_end_image(canvas);
    return status;
}

// Rows that arrive when no image is open are accepted and dropped. A failure closes the image, so
// later rows take that path too and `image_end` has nothing to finish.
rip_status image_data(rip_context*, image_record* image, dev_node* node) {
    std::unique_ptr<xlat_image>& open = xlat_canvas_of(node).image;
    const rip_status status = open ? open->add_rows(*image) : rip_status::ok;
    if (failed(status))
        open.reset();
    return status;
}

rip_status image_end(rip_context*, dev_node* node) {
    xlat_canvas& canvas = xlat_canvas_of(node);
    // The image is taken out of the canvas first. The canvas thus has no open image while `finish`
    // runs, and the image is freed on return whatever the result.
    const std::unique_ptr<xlat_image> image = std::move(canvas.image);
    const rip_status status = image ? image->finish() : rip_status::ok;
    // The OPI image is ended even if `finish` failed or there was no image; the status returned is
    // still that of `finish`.
    xlat_opi_end_image(canvas);
    return status;
}

// ----- requests

rip_status begin_opi_form(xlat_canvas& canvas, const ps_dict* form, const ps_dict* opi) {
    // The matrix takes the unit square to the form's box, then through the form's Matrix and the
    // CTM. A BBox of 10 20 110 70 gives {100, 0, 0, 50, 10, 20}, which takes (0, 0) to (10, 20)
    // and (1, 1) to (110, 70). The initial 0 0 1 1 would give the identity.
    float box[4] = {0, 0, 1, 1};
    static_cast<void>(ps_get_float_array(font_entry(form, "BBox"_n), box, 4));
    rip_matrix square{box[2] - box[0], 0, 0, box[3] - box[1], box[0], box[1]};
    mtx_concat(square, square, font_matrix_entry(form, "Matrix"_n).value_or(identity_matrix));
    mtx_concat(square, square, canvas.ctx->gs->ctm);
    return xlat_opi_begin(canvas, opi, square, false);
}

// Returns nothing when the request is not about a canvas.
std::optional<rip_status> canvas_control(const control_request& request, dev_node* node) {
    // The canvas is looked up only in the cases that use it, so a request that ends in `default`
    // never causes a call of `xlat_page_canvas`.
    const auto canvas = [node]() -> xlat_canvas& { return xlat_canvas_of(node); };
    switch (request.code) {
    case control::image_rendered_begin:
    case control::image_rendered_end:
        canvas().image_notices.rendered = request.code == control::image_rendered_begin;
        return rip_status::ok;
    case control::image_fragmented_begin:
    case control::image_fragmented_end:
        canvas().image_notices.fragmented = request.code == control::image_fragmented_begin;
        return rip_status::ok;
    // The answer is given once: the exchange puts -1 back, so a second request gets -1 unless
    // another image has been kept in between.
    case control::adapter_last_image:
        *request.as<control::adapter_last_image>() = std::exchange(canvas().image_notices.last_kept, -1);
        return rip_status::ok;
    // Number 0 announces that the next image will come again, which `image_begin` uses up. Any
    // other number, such as 3, clears that notice and repeats the image kept under it.
    case control::adapter_reuse: {
        const auto* repeat = request.as<control::adapter_reuse>();
        canvas().image_notices.comes_again = repeat->number == 0;
        return repeat->number == 0 ? rip_status::ok : xlat_repeat_image(canvas(), repeat->number, *repeat->image);
    }
    case control::adapter_image_done:
        canvas().image_notices = {};
        return rip_status::ok;
    case control::glyph_begin:
        return xlat_begin_glyph(canvas(), *request.as<control::glyph_begin>());
    case control::glyph_end:
        return xlat_end_glyph(canvas(), *request.as<control::glyph_end>());
    // An image passes the CTM itself as its square, whereas a form's square has to be built from
    // its BBox and Matrix.
    case control::opi_image:
        return xlat_opi_begin(canvas(), font_dict_entry(request.as<control::opi_image>()->as<ps_dict>(), "OPI"_n),
                              canvas().ctx->gs->ctm, true);
    case control::opi_form: {
        const auto& [form, opi] = *request.as<control::opi_form>();
        return begin_opi_form(canvas(), form.as<ps_dict>(), opi.as<ps_dict>());
    }
    case control::opi_end:
        xlat_opi_end(canvas());
        return rip_status::ok;
    // An empty result differs from `ok`: it makes `xlat_dev_control` hand the request to the next
    // device.
    default:
        return std::nullopt;
    }
}

} // namespace

// The node must have its data, since nothing here checks for null. A capturing device draws on its
// own canvas, the page device on the job's current page.
xlat_canvas& xlat_canvas_of(const dev_node* node) {
    const xlat_node& own = xlat_node_of(node);
    return own.canvas ? *own.canvas : xlat_page_canvas(*own.job);
}

// Other devices may keep another type in `data`, so the `set_path` function identifies the
// translator's own before anything casts the pointer. A closed device has null data and is passed
// over.
dev_node* xlat_chain_node(dev_node* node) {
    while (node && !(node->dev.set_path == dev_keep_path<xlat_node> && node->data))
        node = node->next;
    return node;
}

xlat_canvas* xlat_chain_canvas(dev_node* node) {
    node = xlat_chain_node(node);
    return node ? &xlat_canvas_of(node) : nullptr;
}

// The node owns the new data until `xlat_dev_close` deletes it, so it must not hold any data yet.
// The job must already be owned by a `shared_ptr`, or `shared_from_this` throws.
xlat_node& xlat_node_attach(dev_node* node, xlat_job& job, xlat_canvas_kind kind, const rip_matrix& to_device,
                            bool takes_colour) {
    auto* own = new xlat_node;
    node->data = own;
    own->job = job.shared_from_this();
    own->canvas = std::make_unique<xlat_canvas>(job, kind, to_device, takes_colour);
    return *own;
}

// The pointer is cleared before the deletion, so a second close deletes null, which does nothing.
rip_status xlat_dev_close(rip_context*, dev_node* node) {
    delete static_cast<xlat_node*>(std::exchange(node->data, nullptr));
    return rip_status::ok;
}

rip_status xlat_dev_control(rip_context* ctx, const control_request& request, dev_node* node) {
    // After a close the device no longer answers for itself but still passes requests along the
    // chain.
    if (!node->data)
        return send_control(ctx, request, node->next);
    switch (request.code) {
    case control::operator_override:
        return xlat_named_request(node, *request.as<control::operator_override>());
    case control::colour_space_set:
        return xlat_prepare_space(*xlat_node_of(node).job, *request.as<control::colour_space_set>());
    case control::colour_capability: // A PDF registers its profiles only when both are affirmed.
    case control::icc_for_cie:
        *request.as<control::colour_capability, control::icc_for_cie>() = xlat_node_of(node).job->options.icc;
        return rip_status::ok;
    // The result goes back in the caller's own record, through `index`.
    case control::icc_register: {
        auto& profile = *request.as<control::icc_register>();
        profile.index = xlat_register_profile(*xlat_node_of(node).job,
                                              as_text({profile.bytes, static_cast<size_t>(profile.length)}));
        return rip_status::ok;
    }
    default:
        // An error from `canvas_control` is an answer too, and is returned here without asking the
        // next device.
        const std::optional<rip_status> answer = canvas_control(request, node);
        return answer ? *answer : send_control(ctx, request, node->next);
    }
}

// `set_path` is also the mark by which `xlat_chain_node` knows these devices, so a class with
// another function there would not be found.
dev_class xlat_marking_device(const char* name) {
    return {
        .name = name,
        .flags = dev_keeps_geometry | dev_interprets | dev_takes_any_samples,
        .state = 0,
        .colour = ignore_change,
        .overprint = ignore_change,
        .halftone = screening_changed,
        .transfer = screening_changed,
        .set_path = dev_keep_path<xlat_node>,
        .set_region = dev_set_region_as_path,
        .fill = fill,
        .stroke = stroke,
        .clip = ignore_change,
        .glyphs = nullptr, // Text that is not taken as text arrives as outlines.
        .image_begin = image_begin,
        .image_end = image_end,
        .image_data = image_data,
        .close = xlat_dev_close,
        .text = [](rip_context*, const text_frame& text,
                   dev_node* node) { return xlat_show(xlat_canvas_of(node), text); },
        // Marks find the pattern in the graphics state. Without this operation the engine would paint it itself.
        .pattern = [](rip_context*, dev_reason, pattern_record*, dev_node*) { return rip_status::ok; },
        .blend = blend<false>,
        .blend_shaped = blend<true>,
        .control = xlat_dev_control,
    };
}

} // namespace rip
