// Devices hear of a change of the graphics state when it has happened. So the stage keeps what its images were drawn
// under, and puts that back for as long as it hands them on; only then does it pass on the news.
#include "rip/images/merge.h"

#include "rip/colour/blend.h"
#include "rip/graphics/displaylist.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/image.h"
#include "rip/graphics/pattern.h"
#include "rip/images/mergespool.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <deque>
#include <utility>

namespace rip {
namespace {

constexpr const char* stage_name = "@imgmrg";
// Each new piece is compared with all that wait.
constexpr size_t most_pieces = 8192;

sample_grid grid_of(const image_record& image) {
    if (image.kind == image_kind::stencil)
        return {image.mask_width, image.mask_height, 1, 1};
    return {image.width, image.height, image.ncomps, image.bits};
}

// Counts the full height that the record announces, although fewer rows may come.
int64_t bytes_of(const image_record& image) {
    const sample_grid grid = grid_of(image);
    return static_cast<int64_t>(grid.row_bytes()) * grid.height;
}

// The most bytes that may wait. Without a file to spool them in, they must fit into memory.
int64_t pending_limit(const user_params& params) {
    // The cast makes a negative parameter a very high limit: -1 becomes 4294967295.
    const int64_t cache = static_cast<uint32_t>(params.max_image_merge_cache);
    const bool has_file =
        ps_is_string(params.image_merge_filename) && params.image_merge_filename.as<ps_string>()->length;
    return has_file ? cache : std::min<int64_t>(cache, static_cast<uint32_t>(params.image_merge_disk_threshold));
}

// The stage takes only images with a plain grid of samples: no mask, no colour key, no pattern as
// colour and not zero bytes. `merged` is set in what emit() sends, so a merged image is never held
// back a second time. An image that passes also fits into an empty spool, which begin() relies on
// after a flush.
bool is_candidate(const rip_context* ctx, const image_record& image) {
    const int64_t bytes = bytes_of(image);
    return image.kind != image_kind::masked && !image.key_low && !image.merged && bytes > 0 &&
           bytes <= static_cast<uint32_t>(ctx->params.max_image_merge_item) && bytes <= pending_limit(ctx->params) &&
           !ctx->gs->colour.is_pattern();
}

// What pieces have in common: an image record with a colour and a Decode array of its own.
class merge_format {
public:
    // The copied record must not keep the caller's pointers, since it outlives the call. It points
    // to `colour` and `decode` of this same object instead, so the object can't be copied and must
    // not move; a deque leaves its elements in place when it grows at the end. The colour itself
    // is filled in by begin().
    merge_format(rip_context* context, const image_record& image) : record(image), ctx(context) {
        record.colour = &colour;
        record.outline = nullptr;
        record.merged = true;
        if (image.decode) {
            decode.assign(image.decode, image.decode + 2 * image.ncomps);
            record.decode = decode.data();
        }
    }
    ~merge_format() { colour_release(ctx, colour); }
    merge_format(const merge_format&) = delete;
    merge_format& operator=(const merge_format&) = delete;

    // The order of the tests matters for Decode. Equal `ncomps` comes first, so both arrays have
    // the same length, and then both must be there or both be missing; with an empty `decode`,
    // std::equal never reads the null pointer.
    bool fits(const image_record& image) const {
        return image.kind == record.kind && image.bits == record.bits && image.source_bits == record.source_bits &&
               image.ncomps == record.ncomps && image.interpolate == record.interpolate &&
               image.mask_interpolate == record.mask_interpolate && image.intent == record.intent &&
               !image.decode == decode.empty() && std::equal(decode.begin(), decode.end(), image.decode) &&
               image.colour->flags == colour.flags && image.colour->icc_index == colour.icc_index &&
               image.colour->space == colour.space;
    }

    image_record record;
    colour_record colour{};

private:
    rip_context* ctx;
    std::vector<float> decode;
};

// The parts of the graphics state that decide how an image looks.
class paint_state {
public:
    explicit paint_state(rip_context* context) : ctx(context) {}
    ~paint_state() { release(); }
    paint_state(const paint_state&) = delete;
    paint_state& operator=(const paint_state&) = delete;

    // Holds references of its own to the state, so that the images can still be drawn after the
    // program has changed it. `is_kept` is set before the two members are given up, so that
    // release() frees the others even if dev_release fails.
    rip_status keep_current() {
        release();
        RETURN_IF_FAILED(gs_copy(ctx, ctx->gs, &kept, false, true, reason_setup, nullptr));
        is_kept = true;
        // These hold the stage in turn, and the current state holds them anyway.
        ps_unref(ctx, std::exchange(kept.page_dict, nullptr));
        return dev_release(ctx, std::exchange(kept.device_chain, nullptr));
    }
    void release() {
        if (std::exchange(is_kept, false))
            static_cast<void>(gs_release_members(ctx, &kept));
    }
    bool colour_differs() const { return is_kept && gs_colour_differs(kept, *ctx->gs); }
    // Swaps instead of copying: no reference changes hands for good, and a second call undoes the
    // first. Calls must therefore come in pairs. The device chain and page dictionary stay out of
    // it, as the kept ones are null.
    void exchange() {
        gstate& gs = *ctx->gs;
        std::swap(gs.paint_flags, kept.paint_flags);
        std::swap(gs.state_flags, kept.state_flags);
        std::swap(gs.clip, kept.clip);
        std::swap(gs.colour, kept.colour);
        std::swap(gs.transfer, kept.transfer);
        std::swap(gs.black_generation, kept.black_generation);
        std::swap(gs.undercolor_removal, kept.undercolor_removal);
        std::swap(gs.halftone, kept.halftone);
        std::swap(gs.halftone_dict, kept.halftone_dict);
        std::swap(gs.params, kept.params);
        std::swap(gs.params_serial, kept.params_serial);
        std::swap(gs.rendering_intent, kept.rendering_intent);
    }

private:
    rip_context* ctx;
    gstate kept{};
    bool is_kept = false;
};

// An image comes through begin(), row() and end(). If it can be merged, its samples go to the
// spool, its geometry to the table and its other properties to `formats`; the three refer to each
// other by spool offset and format number, so they are only cleared together. Any other image
// makes the waiting ones go first and is then passed through.
class merge_stage {
public:
    explicit merge_stage(rip_context* context)
        : ctx(context), table(context->params.image_merge_adjacency_tolerance), spool(context), drawn_under(context) {}

    rip_status begin(image_record* image, dev_node* next);
    rip_status row(image_record* image, dev_node* next);
    rip_status end(dev_node* next);
    rip_status flush(dev_node* next);
    void clear();

    // True from the beginning of an image to its end, and while images are handed on: the stage must stay then.
    bool is_working() const { return open || passes_image || flushing; }
    bool is_empty() const { return table.groups.empty(); }
    bool colour_differs() const { return drawn_under.colour_differs(); }

    bool one_bit_notice = false; // control::image_one_bit_black, held back until its image goes on

private:
    struct open_piece {
        merge_piece piece; // Its height counts the rows that have come.
        size_t format;
    };

    rip_context* ctx;
    merge_table table;
    merge_spool spool;
    paint_state drawn_under;
    std::deque<merge_format> formats;
    std::optional<open_piece> open;
    size_t pieces = 0;
    // Both keep the stage in the chain: `passes_image` while an image that was sent on has not
    // ended, `flushing` while calls made by flush() may come back to it.
    bool passes_image = false, flushing = false;

    rip_status announce(image_record* image, bool one_bit, dev_node* next) const;
    rip_status emit(const merge_group& group, dev_node* next);
};

// The notice was answered by merge_control without being passed on, so it is repeated here, right
// before the image that it belongs to.
rip_status merge_stage::announce(image_record* image, bool one_bit, dev_node* next) const {
    int32_t bits = 1;
    if (one_bit)
        RETURN_IF_FAILED(dev_ask<control::image_one_bit_black>(ctx, bits, next));
    return send_image_begin(ctx, image, next);
}

rip_status merge_stage::begin(image_record* image, dev_node* next) {
    if (open)
        return rip_status::undefined;
    // Taken out at once, so that it can't stick to a later image. For an image that will be merged
    // it is dropped, and emit() works it out anew.
    const bool one_bit = std::exchange(one_bit_notice, false);
    // What waits was drawn earlier and must reach the page before this image does.
    if (!is_candidate(ctx, *image)) {
        RETURN_IF_FAILED(flush(next));
        const rip_status status = announce(image, one_bit, next);
        passes_image = !failed(status) && status != rip_status::handled;
        return status;
    }
    const sample_grid grid = grid_of(*image);
    const merge_piece piece{image->matrix, grid.width, grid.height, 0};
    // The announced size is counted before a row has come: with a limit of 1000 bytes and 900
    // waiting, an image of 200 makes the others go first. An overlap does so too, because groups
    // are drawn one after another and not in the order of the pieces.
    if (pieces == most_pieces || spool.size() + bytes_of(*image) > pending_limit(ctx->params) || table.overlaps(piece))
        RETURN_IF_FAILED(flush(next));
    // One kept state serves all waiting images, since a change that matters makes them go before
    // the next image comes.
    if (is_empty())
        RETURN_IF_FAILED(drawn_under.keep_current());

    // Without a match, `format` equals the old size of the deque, which is just the index that
    // emplace_back gives the new entry.
    const auto known = std::ranges::find_if(formats, [image](const merge_format& f) { return f.fits(*image); });
    const auto format = static_cast<size_t>(known - formats.begin());
    if (format == formats.size())
        RETURN_IF_FAILED(colour_copy(ctx, formats.emplace_back(ctx, *image).colour, false, *image->colour));
    // The height starts at 0 and grows with each row. The offset is read after the possible flush,
    // which empties the spool.
    open = {{image->matrix, grid.width, 0, spool.size()}, format};
    return rip_status::ok;
}

rip_status merge_stage::row(image_record* image, dev_node* next) {
    if (!open)
        return send_image_data(ctx, image, next);
    // A stencil has its only samples in the mask's row.
    const uint8_t* data = image->kind == image_kind::stencil ? image->mask_row_data : image->row_data;
    RETURN_IF_FAILED(spool.write({data, grid_of(*image).row_bytes()}));
    ++open->piece.height;
    return rip_status::ok;
}

rip_status merge_stage::end(dev_node* next) {
    passes_image = false;
    if (!open)
        return send_image_end(ctx, next);
    // The piece has the rows that came, not those announced: if 40 of 100 arrive, it is 40 high.
    // Without any row there is nothing to draw, and it never enters the table.
    if (open->piece.height > 0) {
        table.add(open->piece, open->format);
        ++pieces;
    }
    open.reset();
    return rip_status::ok;
}

// Draws one group as a single image. The copied record still points to the colour and Decode array
// in `formats`, so these must stay until all groups are drawn.
rip_status merge_stage::emit(const merge_group& group, dev_node* next) {
    image_record image = formats[group.format].record;
    const sample_grid grid =
        grid_of(image).resized(static_cast<int32_t>(group.bounds.width()), static_cast<int32_t>(group.bounds.height()));
    const bool stencil = image.kind == image_kind::stencil;
    // Pixels that no piece covers must not be painted. Two pieces of 100 x 50, one below the other
    // and shifted by 10 columns, have bounds of 110 x 100 = 11000 pixels but an area of 10000, so
    // the image gets a mask. It has the size of the samples' grid, one bit for each pixel.
    if (!stencil && group.has_holes())
        image.kind = image_kind::masked;
    image.has_row = !stencil;
    image.has_mask_row = image.kind != image_kind::image;
    image.width = image.width0 = image.has_row ? grid.width : 0;
    image.height = image.height0 = image.has_row ? grid.height : 0;
    image.pixel_count = int64_t{image.width} * image.height;
    image.mask_width = image.mask_width0 = image.has_mask_row ? grid.width : 0;
    image.mask_height = image.mask_height0 = image.has_mask_row ? grid.height : 0;
    image.matrix = group.matrix();
    image_place(ctx, image, grid.width, grid.height);
    if (!image.outline)
        return rip_status::VMerror;
    const ps_holder outline(ctx, image.outline);

    rip_status status = announce(&image, image.source_bits == 1 && image.ncomps == 1, next);
    // This includes `handled`, which is no failure: no rows and no end are sent, and flush() goes
    // on with the next group.
    if (status != rip_status::ok)
        return status;
    merge_assembler rows(group, grid, spool);
    image.row_data = rows.samples.data();
    image.mask_row_data = stencil ? rows.samples.data() : rows.covered.data();
    // The device gets the record by pointer and may set `skip_data` to be spared the remaining
    // rows.
    for (int32_t y = 0; y < grid.height && !image.skip_data && !failed(status); ++y) {
        image.row = image.row_count = image.mask_row = image.mask_row_count = y;
        status = rows.next_row();
        if (image.kind == image_kind::masked)
            rows.spread_edges();
        if (!failed(status))
            status = send_image_data(ctx, &image, next);
    }
    // The end is sent even if a row failed, because the device has begun the image. The earlier
    // failure is the one reported.
    const rip_status ended = send_image_end(ctx, next);
    return failed(status) ? status : ended;
}

rip_status merge_stage::flush(dev_node* next) {
    // An open image can't be drawn yet, and a call that arrives during a flush must not start
    // another on the same groups.
    if (is_empty() || is_working())
        return rip_status::ok;
    flushing = true;
    drawn_under.exchange();
    rip_status status = rip_status::ok;
    // Groups go in the order of their first pieces. A failure ends the loop, but the state is
    // swapped back all the same, and clear() drops the groups that are left, so they aren't tried
    // again.
    for (size_t i = 0; i < table.groups.size() && !failed(status); ++i)
        status = emit(table.groups[i], next);
    drawn_under.exchange();
    flushing = false;
    clear();
    return failed(status) ? status : rip_status::ok;
}

// Also forgets the kept state, so the next image that waits keeps a new one.
void merge_stage::clear() {
    table.groups.clear();
    formats.clear();
    spool.clear();
    drawn_under.release();
    pieces = 0;
}

// ----- the device

merge_stage& stage_of(dev_node* node) { return node->state<merge_stage>(); }

// Hands the images on, and takes the stage out of the chain. `node` is where a call goes on afterwards.
rip_status step_aside(rip_context* ctx, dev_node*& node) {
    // In the midst of its work the stage can't be freed; the call just passes it by.
    if (stage_of(node).is_working()) {
        node = node->next;
        return rip_status::ok;
    }
    // The initialisers run from left to right: the images are drawn while the node still exists.
    // It is removed even if drawing failed, and that failure takes precedence.
    const rip_status status = stage_of(node).flush(node->next), removed = dev_node_free(ctx, node);
    return failed(status) ? status : removed;
}

// Operations of the device that draw the images first, and then send the call on.
template<class... Arguments> struct after_images {
    template<rip_status (*send)(rip_context*, Arguments..., dev_node*)>
    static rip_status then(rip_context* ctx, Arguments... arguments, dev_node* node) {
        // step_aside changes `node`, so the call goes to the device after the stage, once the
        // images have been drawn under the old state.
        RETURN_IF_FAILED(step_aside(ctx, node));
        return send(ctx, arguments..., node);
    }
};

// A program may set the same colour again before each strip. Only a colour that differs from the
// kept one ends the waiting; otherwise the news passes and the images stay.
rip_status merge_colour(rip_context* ctx, dev_reason reason, dev_node* node) {
    return stage_of(node).colour_differs() ? after_images<dev_reason>::then<send_colour>(ctx, reason, node)
                                           : send_colour(ctx, reason, node->next);
}

rip_status merge_end(rip_context* ctx, dev_node* node) {
    RETURN_IF_FAILED(stage_of(node).end(node->next));
    // The table is empty after an image that was passed through or had no rows. The stage then
    // leaves the chain, and imgmrg_insert can put in a new one for a later image.
    return stage_of(node).is_empty() ? step_aside(ctx, node) : rip_status::ok;
}

rip_status merge_control(rip_context* ctx, const control_request& request, dev_node* node) {
    merge_stage& stage = stage_of(node);
    switch (request.code) {
    case control::image_one_bit_black:
        stage.one_bit_notice = true;
        return rip_status::ok;
    case control::page_start: // the page is erased
        // Images that wait would be erased with the page, so they are dropped undrawn. step_aside
        // then finds nothing to flush and only removes the stage.
        if (!stage.is_working())
            stage.clear();
        [[fallthrough]];
    case control::marks_end:
    case control::page_output:
    case control::deactivate:
    case control::operator_override:
    case control::replay_grestore_begin:
    case control::glyph_begin:
    case control::transparency_params:
    case control::group_begin:
    case control::group_end:
    case control::softmasked_image:
        RETURN_IF_FAILED(step_aside(ctx, node));
        return send_control(ctx, request, node);
    // Other requests don't disturb the images, which go on waiting.
    default:
        return send_control(ctx, request, node->next);
    }
}

// Fills and strokes need no operation of their own: their paths come first.
const dev_class merge_device = {
    .name = stage_name,
    .flags = dev_filter,
    .state = dev_hands_text_on,
    .colour = merge_colour,
    .overprint = after_images<dev_reason>::then<send_overprint>,
    .halftone = after_images<dev_reason>::then<send_halftone>,
    .transfer = after_images<dev_reason>::then<send_transfer>,
    .set_path = after_images<rip_path*, fill_rule>::then<send_path>,
    .set_region = after_images<region*>::then<send_region>,
    .clip = after_images<dev_reason>::then<send_clip>,
    .glyphs = after_images<glyph_run>::then<send_glyphs>,
    .image_begin = [](rip_context*, image_record* image,
                      dev_node* node) { return stage_of(node).begin(image, node->next); },
    .image_end = merge_end,
    .image_data = [](rip_context*, image_record* image,
                     dev_node* node) { return stage_of(node).row(image, node->next); },
    .open =
        [](rip_context* ctx, dev_node* node) {
            // The tolerance for touching edges is read here, once for the life of the stage, while
            // the size limits are read anew for each image.
            node->data = new merge_stage(ctx);
            return rip_status::ok;
        },
    .close = dev_delete_state<merge_stage>,
    .text = after_images<const text_frame&>::then<send_text>,
    .paint_object = after_images<display_list*, const line_state*, line_state*>::then<send_paint_object>,
    .pattern = after_images<dev_reason, pattern_record*>::then<send_pattern>,
    .blend = after_images<const blend_params&>::then<send_blend>,
    .blend_shaped = after_images<const blend_params&>::then<send_blend_shaped>,
    .control = merge_control,
};

} // namespace

rip_status imgmrg_insert(rip_context* ctx, const image_record& image, dev_node* node) {
    // Only what a program draws straight onto the page is merged: no glyphs, cells or forms.
    if (ctx->params.max_image_merge_item == 0 || !is_candidate(ctx, image) || ctx->gs->runs_procedure ||
        ctx->gs->sets_overprint || ctx->gs->state_flags & state_document_content ||
        !(ctx->gs->device_flags & dev_has_page) || ctx->gs->device_flags & (dev_no_transfer | dev_null))
        return rip_status::ok;
    // One stage is enough: a second would hold back images on their way to the first. Finding one
    // is no error, nor is an image that can't be merged; the chain just stays as it is.
    for (const dev_node* other = node; other; other = other->next)
        if (other->dev.is(stage_name))
            return rip_status::ok;
    return dev_push_before(ctx, merge_device, node);
}

rip_status imgmrg_flush(rip_context* ctx) {
    // The loop must end at the stage, since step_aside moves `node` on and may free the one it
    // pointed to. If the stage is at work, nothing is drawn and it stays.
    for (dev_node* node = ctx->gs->device_chain; node; node = node->next)
        if (node->dev.is(stage_name))
            return step_aside(ctx, node);
    return rip_status::ok;
}

} // namespace rip
