// The device's operations for images. Nothing is written into the content stream before an image has ended.
#include "rip/distiller/images/images.h"

#include "rip/distiller/colour/rendering.h"
#include "rip/distiller/images/samples.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/path.h"
#include "rip/images/maskpairing.h"
#include "rip/pdf/exec_state.h"

#include <array>
#include <map>
#include <utility>

namespace rip {
namespace {

// An image of a PDF document, and all that decides how it is written. Later uses that agree in this show the same
// object, and their data isn't read.
struct document_image {
    // The fields together are the key of document_images. Whatever else changes how an image is
    // written must either become a field or make document_image_of return nothing, or a later use
    // would show the wrong object.
    uint32_t document;
    int32_t object;
    image_kind kind;
    bool is_soft_mask;
    int32_t soft_mask;         // its number, or 0
    bool has_softened_stencil; // The stencil that masks it is written as a soft mask.
    // Spaces are compared by address. The pointer stays null for stencils, which have no colours
    // of their own.
    const dist_space* space = nullptr;
    // The matrix without its translation, and the resolution: together they give the size in
    // pixels. An image that is merely moved therefore still agrees.
    std::array<float, 6> placement{}; // It counts only while images are downsampled.

    auto operator<=>(const document_image&) const = default;
};

// Gives the number of the object that each image was written as. It is filled by
// image_capture::finish and lasts until dist_forget_document_images.
struct document_images {
    std::map<document_image, int32_t> numbers;
};

// Stages in front of the device may have changed the samples.
bool comes_unchanged(const rip_context* ctx, const dev_node* node) {
    // The first enabled stage that takes images gets the samples as the reader delivers them. If
    // that is not this device, equal objects needn't mean equal samples.
    const dev_node* first = ctx->gs->device_chain;
    while (first && !(first->dev.image_begin && first->dev.enabled()))
        first = first->next;
    return first == node;
}

// Returns nothing when the image comes from elsewhere, or is to be written for itself.
std::optional<document_image> document_image_of(dist_content& content, const image_record& image,
                                                const dev_node* node) {
    constexpr int32_t no_image_reuse = 0x1;
    dist_state& state = content.state;
    const dist_params& params = state.params;
    const pdf_exec_state* running = pdf_current_exec(content.ctx);
    const dist_image_requests& requests = content.part<dist_image_requests>();
    // The key has no place for any of this: additional dictionary entries, rendered samples or
    // images that are still pending. An image without an object number can't be recognised again
    // at all.
    if (!running || running->image_object <= 0 || !comes_unchanged(content.ctx, node) || requests.rendered ||
        !requests.entries.empty() || !requests.mask_entries.empty() || !dist_pending_images(state).empty() ||
        content.kind == dist_content_kind::glyph || params.off_optimizations & no_image_reuse)
        return std::nullopt;
    document_image result{.document = running->document->serial,
                          .object = running->image_object,
                          .kind = image.kind,
                          .is_soft_mask = requests.is_soft_mask,
                          .soft_mask = requests.soft_mask.value_or(0),
                          .has_softened_stencil =
                              image.kind == image_kind::masked && dist_image_needs_soft_mask(content)};
    if (image.kind != image_kind::stencil) {
        const dist_applied_transfer* transfer = nullptr;
        // A failure here only rules out reuse and isn't reported. A transfer function that has to
        // be applied changes the samples and isn't part of the key.
        if (failed(dist_image_space(content, image, result.space)) ||
            failed(dist_transfer_to_apply(state, result.space->written(), transfer)) || transfer)
            return std::nullopt;
    }
    // It is enough that one of the three is on, whatever the image's own type. At worst an image
    // is then written twice.
    if (params.colour_images.downsample || params.gray_images.downsample || params.mono_images.downsample) {
        const page_params* page = content.ctx->gs->page_device;
        const rip_matrix& m = image.matrix;
        if (page)
            result.placement = {m.a, m.b, m.c, m.d, page->resolution[0], page->resolution[1]};
    }
    return result;
}

// Collects one image between image_begin and image_end. Plain images have `samples`, stencils have
// `mask`, and masked images have both. The calls must come in the order begin, add_rows, finish,
// because begin creates what the others use.
class image_capture {
public:
    image_capture(dist_content& owner, const image_record& image, const std::optional<document_image>& from_document)
        : content(owner), placed(image), origin(from_document) {}

    rip_status begin() {
        if (placed.kind != image_kind::stencil)
            RETURN_IF_FAILED(samples.emplace(content).begin_samples(placed));
        if (placed.kind != image_kind::image)
            RETURN_IF_FAILED(mask.emplace(content).begin_mask(placed));
        // The function given to the pairing holds `this`, so the capture must stay where it is;
        // open_image keeps it behind a pointer.
        if (placed.has_mask_of_other_size() && samples->downsamples())
            pairing.emplace(
                placed, [this](const uint8_t* row, const uint8_t* painted) { return samples->add_row(row, painted); });
        return rip_status::ok;
    }

    rip_status add_rows(const image_record& image) {
        // When the two have different sizes, the pairing gets the whole record and passes the rows
        // on to `samples` itself, together with what the mask paints there.
        if (pairing)
            RETURN_IF_FAILED(pairing->add(image));
        else if (samples && image.has_row)
            RETURN_IF_FAILED(samples->add_row(image.row_data, image.painted_samples()));
        // Each call for a stencil brings a row of the mask. For a masked image has_mask_row tells,
        // since its mask may have more or fewer rows than its samples.
        return mask && (image.has_mask_row || !samples) ? mask->add_row(image.mask_row_data, nullptr) : rip_status::ok;
    }

    rip_status finish() {
        // The pairing may still hold rows for `samples`, so it ends before they are counted.
        if (pairing)
            RETURN_IF_FAILED(pairing->finish());
        dist_image_samples& main = samples ? *samples : *mask;
        placed.row_count = main.rows();
        // An image that ended without a row leaves nothing in the file and is no error.
        if (placed.row_count == 0)
            return rip_status::ok;
        dist_image_stream main_stream, mask_stream;
        RETURN_IF_FAILED(main.finish(main_stream));
        if (samples && mask)
            RETURN_IF_FAILED(mask->finish(mask_stream));
        // An inline image has no object that a later use could show, so it returns before the
        // number is recorded.
        if (main.is_inline)
            return dist_image_write_inline(content, placed, std::move(main_stream));
        RETURN_IF_FAILED(dist_image_write(content, placed, std::move(main_stream), std::move(mask_stream)));
        // An image whose data stopped early isn't remembered, so that a later, complete use is
        // written in full.
        if (origin && placed.row_count == (samples ? placed.height : placed.mask_height))
            content.state.part<document_images>().numbers[*origin] = dist_last_image(content.state);
        return rip_status::ok;
    }

private:
    dist_content& content;
    image_record placed; // What it points to is valid only at the beginning. The count of rows is set at the end.
    std::optional<document_image> origin;
    std::optional<dist_image_samples> samples, mask;
    std::optional<mask_pairing> pairing; // Downsampling has to know which samples the mask hides.
};

// Each content has one, so there is at most one image open in it at a time.
struct open_image {
    std::unique_ptr<image_capture> capture;
};

// An image that is only referred to, or that others refer to, is needed wherever it lies.
bool is_unseen(dist_content& content, const image_record& image) {
    const bool stencil = image.kind == image_kind::stencil;
    // The box covers the image in its own samples; the matrix then takes it to the device, where
    // it can be compared with the clip.
    device_box box{0, static_cast<float>(stencil ? image.mask_width : image.width), 0,
                   static_cast<float>(stencil ? image.mask_height : image.height)};
    // An image without area is left out even if others refer to it, unlike one that is merely
    // clipped away.
    if (box.x1 <= 0 || box.y1 <= 0 || !mtx_transform_rect(image.matrix, box.x0, box.y0, box.x1, box.y1))
        return true;
    return dist_image_is_painted(content) && dist_pending_images(content.state).empty() &&
           dist_clipped_away(content, box);
}

rip_status image_begin(rip_context*, image_record* image, dev_node* node) {
    dist_content& content = dist_content_of(node);
    std::unique_ptr<image_capture>& open = content.part<open_image>().capture;
    // A second image can't begin before the first has ended, as the rows carry nothing that tells
    // them apart.
    if (open)
        return rip_status::limitcheck;
    // Until an object is written there is no last image, so a caller that asks after an unseen one
    // doesn't get the number of an earlier image.
    dist_last_image(content.state) = -1;
    // This answer stands when the image is unseen or shown again: it is dealt with, and its data
    // needn't be read. Only an opened capture changes it to ok.
    rip_status status = rip_status::handled;
    dist_image_requests& requests = content.part<dist_image_requests>();
    if (!is_unseen(content, *image)) {
        const std::optional<document_image> origin = document_image_of(content, *image, node);
        const auto& known = content.state.part<document_images>().numbers;
        if (const auto written = origin ? known.find(*origin) : known.end(); written != known.end()) {
            RETURN_IF_FAILED(dist_image_paint_again(content, {written->second, image}));
            // The object already shown was written with this soft mask, which is part of the key,
            // so the request is used up.
            requests.soft_mask.reset();
        } else {
            open = std::make_unique<image_capture>(content, *image, origin);
            status = open->begin();
        }
    }
    // These two hold for a single image. They are cleared only now, because document_image_of has
    // looked at `rendered`.
    requests.monochrome = requests.rendered = false;
    if (status != rip_status::ok)
        open.reset();
    return status;
}

rip_status image_data(rip_context*, image_record* image, dev_node* node) {
    std::unique_ptr<image_capture>& open = dist_content_of(node).part<open_image>().capture;
    // Rows without an open capture are accepted and dropped.
    const rip_status status = open ? open->add_rows(*image) : rip_status::ok;
    if (failed(status))
        open.reset();
    return status;
}

rip_status image_end(rip_context*, dev_node* node) {
    // The capture is moved out first. Whatever finish returns, the content is then free for the
    // next image.
    const std::unique_ptr<image_capture> capture = std::move(dist_content_of(node).part<open_image>().capture);
    return capture ? capture->finish() : rip_status::ok;
}

void fill_slots(dev_class& device) {
    device.flags |= dev_takes_any_samples;
    device.image_begin = image_begin;
    device.image_end = image_end;
    device.image_data = image_data;
}

// ----- requests

rip_status write_whole(dist_content& content, const control_request& request) {
    // Neither request may come in the middle of an image that is being captured.
    if (content.part<open_image>().capture)
        return rip_status::limitcheck;
    if (const auto* repeat = request.as<control::adapter_reuse>())
        return dist_image_paint_again(content, *repeat);
    const auto& encoded = *request.as<control::image_encoded>();
    dist_last_image(content.state) = -1;
    // Even an unseen one has reset the last image above, so no earlier number is taken for it.
    return is_unseen(content, encoded.image) ? rip_status::ok : dist_image_write_encoded(content, encoded);
}

rip_status host_value(dist_state& state, sdk_object* object, dist_value& result) {
    // Without a host, as in PostScript jobs, or without an object, `result` stays as it was and
    // the call succeeds.
    return state.host && object ? state.host->object_value(state, *object, result) : rip_status::ok;
}

rip_status merge_host_entries(dist_state& state, sdk_object* dictionary, dist_dict& entries) {
    dist_value given;
    RETURN_IF_FAILED(host_value(state, dictionary, given));
    // A value that is no dictionary is passed over.
    if (given.as<dist_dict>())
        entries.merge(*given.as<dist_dict>());
    return rip_status::ok;
}

rip_status put_layers(dist_state& state, sdk_object* layers, dist_dict& entries) {
    dist_value membership;
    RETURN_IF_FAILED(host_value(state, layers, membership));
    // A null value means that there are no layers, and then no OC entry is made.
    if (!membership.is_null())
        entries["OC"] = std::move(membership);
    return rip_status::ok;
}

rip_status put_alternates(dist_state& state, std::span<const adapter_alternate> alternates, dist_dict& entries) {
    dist_array list;
    for (const adapter_alternate& alternate : alternates) {
        // The alternate has to be an image object that the state knows already; an unknown number
        // is a rangecheck. `entries` is changed only after the whole list is built, so a failure
        // leaves it alone.
        dist_object* image = dist_image_object(state, alternate.image);
        if (!image)
            return rip_status::rangecheck;
        dist_dict entry{{"Image", image}};
        if (alternate.default_for_printing)
            entry["DefaultForPrinting"] = true;
        RETURN_IF_FAILED(put_layers(state, alternate.layers, entry));
        list.push_back(std::move(entry));
    }
    entries["Alternates"] = std::move(list);
    return rip_status::ok;
}

// The PDF reader shows an image's soft mask as an image of its own, and then the image itself.
void take_masked_image(dist_content& content, tr_image_step step) {
    dist_image_requests& requests = content.part<dist_image_requests>();
    // If the mask was written as object 12, the image step takes 12 from here and sets it as the
    // soft mask. If nothing was written the number is -1, and the image goes without one. Taking
    // the number also keeps it from serving twice.
    const int32_t last = std::exchange(dist_last_image(content.state), -1);
    // Each step starts with no requests, so capture_only from the mask can't reach the image
    // itself.
    requests = {};
    if (step == tr_image_step::mask)
        requests.capture_only = requests.is_soft_mask = true;
    else if (step == tr_image_step::image && last > 0)
        requests.soft_mask = last;
}

std::optional<rip_status> image_control(dist_content& content, const control_request& request) {
    // Calling part only where a request needs it avoids making the record for requests of other
    // areas. What is noted there waits for the next image, and adapter_image_done clears it.
    const auto requests = [&content]() -> dist_image_requests& { return content.part<dist_image_requests>(); };
    switch (request.code) {
    case control::image_one_bit_black:
        requests().monochrome = true;
        break;
    case control::image_rendered_begin:
        requests().rendered = true;
        break;
    case control::adapter_nested:
        requests().capture_only = true;
        break;
    case control::adapter_is_mask:
        requests().is_soft_mask = true;
        break;
    case control::adapter_softmask:
        requests().soft_mask = *request.as<control::adapter_softmask>();
        break;
    case control::softmasked_image:
        take_masked_image(content, *request.as<control::softmasked_image>());
        break;
    case control::adapter_image_dictionary:
        return merge_host_entries(content.state, *request.as<control::adapter_image_dictionary>(), requests().entries);
    case control::adapter_mask_dictionary:
        return merge_host_entries(content.state, *request.as<control::adapter_mask_dictionary>(),
                                  requests().mask_entries);
    case control::adapter_optional_content:
        return put_layers(content.state, *request.as<control::adapter_optional_content>(), requests().entries);
    case control::adapter_alternates:
        return put_alternates(content.state, *request.as<control::adapter_alternates>(), requests().entries);
    case control::adapter_image_done:
        requests() = {};
        break;
    case control::adapter_last_image: {
        int32_t &number = *request.as<control::adapter_last_image>(), &last = dist_last_image(content.state);
        // The caller's number is also a question: with -1 it takes the last image and resets it,
        // and with any other value it only reads it.
        number = number == -1 ? std::exchange(last, -1) : last;
        break;
    }
    case control::image_encoded:
    case control::adapter_reuse:
        return write_whole(content, request);
    default:
        return std::nullopt;
    }
    return rip_status::ok;
}

} // namespace

// Images already written stay in the file, but later uses of them are written as new objects.
void dist_forget_document_images(dist_state& state) { state.part<document_images>().numbers.clear(); }

const dist_area dist_images_area = {.fill_slots = fill_slots, .control = image_control};

} // namespace rip
