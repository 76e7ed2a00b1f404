// What the start-up files ask of the translator, by executing names that no dictionary defines.
#include "rip/colour/colour.h"
#include "rip/fonts/entries.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/names.h"
#include "rip/kernel/stackops.h"
#include "rip/translator/device.h"
#include "rip/translator/job.h"
#include "rip/translator/opi.h"

#include <algorithm>

namespace rip {
namespace {

// Bundles what a handler works on: the interpreter with its operand stack, the job and the device
// node at which the name came in. `job` is a plain reference, so it is good only while
// xlat_named_request holds its shared pointer.
struct request {
    rip_context* ctx;
    xlat_job& job;
    dev_node* node;

    // Checks that the operands are there.
    rip_status need(int count) const {
        return ps_has_operands(ctx, count) ? rip_status::ok : rip_status::stackunderflow;
    }
    rip_status answer(bool value) const { return ps_push(ctx, ps_value::of_bool(value)); }
    rip_status clear_to_mark() const { return psop_cleartomark(ctx, nullptr); }
    // Comments inside an embedded document, at depth 1 or more, describe that document and not the
    // whole job, so they don't count.
    bool reads_comments() const { return job.options.process_dsc && job.docinfo.depth == 0; }
};

// ----- the input's structuring comments

void take_comment(xlat_job& job, std::string_view text) {
    // For "%%Title: Map" the key becomes "Title" and the value "Map". A text without a colon or
    // space is all key, and its value is empty.
    xlat_docinfo& info = job.docinfo;
    // A text of nothing but per cent signs makes the search return npos. The minimum turns that
    // into the text's length, which remove_prefix can take.
    text.remove_prefix(std::min(text.find_first_not_of('%'), text.size()));
    const std::string_view key = text.substr(0, text.find_first_of(": "));
    // The same guard serves a key with nothing behind it: substr would throw at npos, but gives an
    // empty value at the text's end.
    const std::string_view value = text.substr(std::min(text.find_first_not_of(": \t", key.size()), text.size()));
    // Author and For share one field, so whichever comes first fills it. Other keys get this
    // reference too, but nothing is assigned through it for them.
    std::optional<std::string>& field = key == "Title" ? info.title : info.author;
    // Title and author are taken only at depth 0. A stray EndDocument leaves the depth at 0, since
    // a negative one would shut out the comments that follow.
    if (key == "BeginDocument")
        ++info.depth;
    else if (key == "EndDocument")
        info.depth = std::max(info.depth - 1, 0);
    else if ((key == "Title" || key == "Author" || key == "For") && info.depth == 0 && !field)
        field = value;
}

// mark text /DSC drundscmark -
rip_status dsc_mark(const request& r) {
    // The key lies on top and the text beneath it. Only /DSC needs the text, so the second operand
    // is asked for later.
    RETURN_IF_FAILED(r.need(1));
    if (!r.ctx->op->is_name())
        return rip_status::typecheck;
    if (r.job.options.process_dsc && ps_name_chars(r.ctx, *r.ctx->op) == "DSC") {
        RETURN_IF_FAILED(r.need(2));
        if (!ps_is_string(r.ctx->op[-1]))
            return rip_status::typecheck;
        take_comment(r.job, r.ctx->op[-1].as<ps_string>()->text());
    }
    return r.clear_to_mark();
}

// mark [x0 y0 x1 y1] request -. The first one holds. Programs that don't know the box declare an empty one, which must
// not hide the page.
template<std::optional<xlat_box> xlat_docinfo::*field> rip_status bounding_box(const request& r) {
    // When comments aren't read, the operands go unchecked: whatever lies above the mark is thrown
    // away with it.
    if (r.reads_comments() && r.job.options.preserve_bbox) {
        float box[4];
        RETURN_IF_FAILED(r.need(1));
        if (!ps_is_array(*r.ctx->op))
            return rip_status::typecheck;
        if (!ps_get_float_array(*r.ctx->op, box, 4))
            return rip_status::rangecheck;
        const xlat_box given{box[0], box[1], box[2], box[3]};
        // [0 0 612 792] is kept. [0 0 0 0] fails the comparison and leaves the field unset, so a
        // later box with an area can still fill it.
        if (!(r.job.docinfo.*field) && given.x0 < given.x1 && given.y0 < given.y1)
            r.job.docinfo.*field = given;
    }
    return r.clear_to_mark();
}

// name [c m y k] drundefinecustomcolor -. The first definition holds.
rip_status define_custom_colour(const request& r) {
    RETURN_IF_FAILED(r.need(2));
    // Declarators are evaluated from left to right, so `values` takes the array from the top and
    // `given` the name beneath it. Both are off the stack from here on, also when a check below
    // fails.
    const ps_holder values(r.ctx, *r.ctx->op--), given(r.ctx, *r.ctx->op--);
    const ps_value name = ps_to_name(r.ctx, given.get());
    xlat_inks inks;
    if (!name.is_name() || !ps_is_array(values.get()))
        return rip_status::typecheck;
    // A colour with another number of components than four is passed over without an error.
    if (values.get().as<ps_array>()->length != inks.size())
        return rip_status::ok;
    if (!ps_get_float_array(values.get(), inks.data(), 4))
        return rip_status::typecheck;
    // emplace leaves an existing entry alone, and that is what makes the first definition hold.
    r.job.spaces.declared_inks.emplace(ps_name_chars(r.ctx, name), inks);
    return rip_status::ok;
}

// ----- OPI

// dictionary xlat_opi_begin -. The picture's place is the unit square.
rip_status opi_begin(const request& r) {
    RETURN_IF_FAILED(r.need(1));
    if (!ps_is_dict(*r.ctx->op))
        return rip_status::typecheck;
    // The current matrix maps the unit square to the picture's place on the device. The dictionary
    // is popped only after success, so it is still the operand when an error is reported.
    RETURN_IF_FAILED(xlat_opi_begin(xlat_canvas_of(r.node), r.ctx->op->as<ps_dict>(), r.ctx->gs->ctm, false));
    ps_pop(r.ctx);
    return rip_status::ok;
}

// Serves two names, drunrestoreopi2ctm and xlat_opi_end. It takes no operands, so there is no mark
// to clear.
rip_status opi_end(const request& r) {
    xlat_opi_end(xlat_canvas_of(r.node));
    return rip_status::ok;
}

// mark value /Key request -
template<size_t per_cent_signs> rip_status key_comment(const request& r) {
    // The key lies on top and its value beneath it. The template's argument gives the prefix: one
    // per cent sign for drunemitopicomment, two for drunemitopi2comment.
    RETURN_IF_FAILED(r.need(2));
    if (!r.ctx->op->is_name())
        return rip_status::typecheck;
    xlat_opi_comment(xlat_canvas_of(r.node), std::string(per_cent_signs, '%'), ps_name_chars(r.ctx, *r.ctx->op),
                     r.ctx->op[-1]);
    return r.clear_to_mark();
}

// mark text drunemitascomment -
rip_status plain_comment(const request& r) {
    RETURN_IF_FAILED(r.need(1));
    if (!ps_is_string(*r.ctx->op))
        return rip_status::typecheck;
    // Here the whole text stands where key_comment passes its key, and ps_no_value fills the place
    // of the value.
    xlat_opi_comment(xlat_canvas_of(r.node), "%%", r.ctx->op->as<ps_string>()->text(), ps_no_value);
    return r.clear_to_mark();
}

// Goes through each writer of the canvas. The request itself reports success in every case.
rip_status flush_output(const request& r) {
    for (xlat_writer& writer : xlat_canvas_of(r.node).writers)
        writer.flush();
    return rip_status::ok;
}

// mark inks corners drunsetupopi2ctm -. The corners are those of the picture's unit square, in device space.
rip_status place_opi_picture(const request& r) {
    RETURN_IF_FAILED(r.need(2));
    float corners[8];
    if (!ps_is_array(*r.ctx->op))
        return rip_status::typecheck;
    if (!ps_get_float_array(*r.ctx->op, corners, 8))
        return rip_status::rangecheck;
    const auto& [x, y, up_x, up_y, far_x, far_y, right_x, right_y] = corners;
    // The corners go round the square: origin, (0,1), (1,1), (1,0). Three of them fix the matrix,
    // so the far one isn't used. Corners 100 200 100 260 180 260 180 200 give [80 0 0 60 100 200].
    const rip_matrix square{right_x - x, right_y - y, up_x - x, up_y - y, x, y};
    RETURN_IF_FAILED(xlat_opi_place(xlat_canvas_of(r.node), r.ctx->op[-1], square));
    return r.clear_to_mark();
}

// ----- images and their colour spaces

// The image's values are on the stack: the dictionary that tells of its samples, or an error. Type 2 has no samples.
ps_value samples_of_image(const request& r, int32_t& type) {
    // A failure is returned as an error value, which callers tell apart with is_error(). The
    // operand stays on the stack in either case, and callers pop it once their own checks are
    // done.
    RETURN_IF_FAILED(r.need(1));
    if (!ps_is_dict(*r.ctx->op))
        return rip_status::typecheck;
    const auto* image = r.ctx->op->as<ps_dict>();
    type = font_int_entry(image, "ImageType"_n, 0);
    if (type == 2)
        return rip_status::limitcheck;
    // An image of type 3 is a picture with a mask, and the entries for the picture's samples lie
    // in its inner DataDict.
    const ps_value samples = type == 3 ? font_entry(image, "DataDict"_n) : *r.ctx->op;
    return ps_is_dict(samples) ? samples : rip_status::typecheck;
}

// image xlat_is_12bit_image bool
rip_status is_12bit_image(const request& r) {
    // Types other than 1, 3 and 4 skip the lookup and keep this 1, so the answer for them is
    // false.
    int32_t type = 0, bits = 1;
    const ps_value samples = samples_of_image(r, type);
    if (samples.is_error())
        return samples.status();
    if ((type == 1 || type == 3 || type == 4) &&
        !ps_get_int(font_entry(samples.as<ps_dict>(), "BitsPerComponent"_n), &bits))
        return rip_status::typecheck;
    ps_pop(r.ctx);
    return r.answer(bits == 12);
}

// image xlat_get_image_decode_bpc -. Every image brings these values itself, so they are only checked.
rip_status check_image_samples(const request& r) {
    int32_t type = 0, bits = 0;
    const ps_value samples = samples_of_image(r, type);
    if (samples.is_error())
        return samples.status();
    if (type != 1 && type != 3 && type != 4)
        return rip_status::rangecheck;
    const ps_value decode = font_entry(samples.as<ps_dict>(), "Decode"_n);
    if (!ps_get_int(font_entry(samples.as<ps_dict>(), "BitsPerComponent"_n), &bits) || !ps_is_array(decode))
        return rip_status::typecheck;
    const size_t length = decode.as<ps_array>()->length;
    // Decode holds a low and a high value for each component, six numbers for RGB for instance, so
    // an empty array or an odd length can't be right.
    if (length == 0 || length % 2 != 0)
        return rip_status::rangecheck;
    ps_pop(r.ctx);
    return rip_status::ok;
}

// space xlat_patterncolorspace -. The colours beneath a pattern can be written from now on.
rip_status prepare_pattern_space(const request& r) {
    RETURN_IF_FAILED(r.need(1));
    if (cspace_classify(r.ctx, *r.ctx->op) < 0)
        return rip_status::typecheck;
    // The space leaves the stack here, and the holder keeps it for the call below. If that call
    // fails, the operand is gone already.
    const ps_holder space(r.ctx, *r.ctx->op--);
    return xlat_prepare_space(r.job, space.get());
}

// tint xlathifitint -. The marks that follow have this tint of the high-fidelity colour that the program has selected.
rip_status set_hifi_tint(const request& r) {
    RETURN_IF_FAILED(r.need(1));
    float tint = 0;
    if (!ps_get_float(*r.ctx->op, &tint))
        return rip_status::typecheck;
    // A tint outside the range is no error: 1.2 counts as 1, and -0.5 as 0.
    r.job.spaces.hifi_tint = std::clamp(tint, 0.0F, 1.0F);
    ps_pop(r.ctx);
    return rip_status::ok;
}

// - xlathifiimage -. The next image is in a high-fidelity colour, which its space tells as well.
rip_status check_hifi_space(const request& r) {
    std::shared_ptr<const xlat_space> space;
    // Nothing is recorded here. The space is derived from the current colour, and limitcheck tells
    // the caller that it isn't a high-fidelity one.
    RETURN_IF_FAILED(xlat_space_of(r.job, r.ctx->gs->colour, space));
    return space->hifi ? rip_status::ok : rip_status::limitcheck;
}

// ----- the job

// path xlatepsfile -
rip_status begin_eps_file(const request& r) {
    RETURN_IF_FAILED(r.need(1));
    if (!ps_is_string(*r.ctx->op))
        return rip_status::typecheck;
    // xlat_named_request lets this run only if the job has a directory for such files. The path
    // stays on the stack until the file has been begun.
    RETURN_IF_FAILED(xlat_begin_eps_file(r.job, r.ctx->op->as<ps_string>()->text()));
    ps_pop(r.ctx);
    return rip_status::ok;
}

// The request may come in at a node in front of the page device. The loop follows `next` until
// xlat_chain_node gives null, and the last node it accepted is the one at which the job ends.
rip_status end_job(const request& r) {
    dev_node* page_device = r.node;
    while (dev_node* next = xlat_chain_node(page_device->next))
        page_device = next;
    return xlat_end_job(page_device);
}

// No other request in the table takes this back.
rip_status note_pdf(const request& r) {
    r.job.from_pdf = true;
    return rip_status::ok;
}

// - xlat_preferred_components number
rip_status preferred_components(const request& r) {
    // Separations call for four components whatever the option says.
    return ps_push(r.ctx, ps_value::of_int(r.job.options.separations ? 4 : r.job.options.preferred_components));
}

// bool xlat_rendered_images -. True: the images that follow stand for flattened marks.
rip_status note_rendered_images(const request& r) {
    RETURN_IF_FAILED(r.need(1));
    xlat_canvas_of(r.node).image_notices.rendered = r.ctx->op->is_true();
    ps_pop(r.ctx);
    return rip_status::ok;
}

// The search compares whole names from the top, so the order of the rows doesn't matter. A new
// handler has to be a plain function or a lambda without captures. At level 3 both xlat_islevel2
// and xlat_islevel3 answer true, but xlat_islevel1 answers true only at level 1.
constexpr struct {
    std::string_view name;
    rip_status (*run)(const request&);
} requests[] = {
    {"drunboundingbox", bounding_box<&xlat_docinfo::box>},
    {"drundefinecustomcolor", define_custom_colour},
    {"drundscmark", dsc_mark},
    {"drunemitascomment", plain_comment},
    {"drunemitopi2comment", key_comment<2>},
    {"drunemitopicomment", key_comment<1>},
    {"drunflushoutput", flush_output},
    {"drunhiresboundingbox", bounding_box<&xlat_docinfo::hires_box>},
    {"drunpageboundingbox", bounding_box<&xlat_docinfo::page_box>},
    {"drunrestoreopi2ctm", opi_end},
    {"drunsetupopi2ctm", place_opi_picture},
    {"xlat_get_image_decode_bpc", check_image_samples},
    {"xlat_holds_pages", [](const request& r) { return r.answer(r.job.holds_pages); }},
    {"xlat_is_12bit_image", is_12bit_image},
    {"xlat_iscie", [](const request& r) { return r.answer(r.job.options.cie); }},
    {"xlat_islevel1", [](const request& r) { return r.answer(r.job.options.level == 1); }},
    {"xlat_islevel2", [](const request& r) { return r.answer(r.job.options.level >= 2); }},
    {"xlat_islevel3", [](const request& r) { return r.answer(r.job.options.level == 3); }},
    {"xlat_opi_begin", opi_begin},
    {"xlat_opi_end", opi_end},
    {"xlat_patterncolorspace", prepare_pattern_space},
    {"xlat_page_is_transparent", [](const request& r) { return r.answer(r.job.page_is_transparent); }},
    {"xlat_preferred_components", preferred_components},
    {"xlat_rendered_images", note_rendered_images},
    {"xlatendepsfile", [](const request& r) { return xlat_end_eps_file(r.job); }},
    {"xlatendjob", end_job},
    {"xlatepsfile", begin_eps_file},
    {"xlathifiimage", check_hifi_space},
    {"xlathifitint", set_hifi_tint},
    {"xlatsetpdf", note_pdf},
};

} // namespace

// Looks the name up and runs its handler. `ok` means that the name is none of the translator's and
// the caller should go on with it; `handled` means that the request was carried out; anything else
// is the handler's error. A handler's own `ok` must therefore be turned into `handled`.
rip_status xlat_named_request(dev_node* node, ps_value name) {
    const std::shared_ptr<xlat_job> job = xlat_node_of(node).job; // A request may end it.
    const std::string_view text = ps_name_chars(job->ctx, name);
    const auto row = std::ranges::find_if(requests, [text](const auto& known) { return known.name == text; });
    // Both xlatepsfile and xlatendepsfile end this way. Without a directory for the files they are
    // treated like unknown names.
    if (row == std::end(requests) || (text.ends_with("epsfile") && !job->options.eps_directory))
        return rip_status::ok;
    const rip_status status = row->run({job->ctx, *job, node});
    return status == rip_status::ok ? rip_status::handled : status;
}

} // namespace rip
