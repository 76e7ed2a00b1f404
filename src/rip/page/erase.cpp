// Starting and erasing pages: the whole raster, or one cell of a signature, becomes white.
#include "rip/colour/colour.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/pagerecord.h"
#include "rip/page/page.h"

namespace rip {
namespace {

// While it lives the current colour is the eraser's.
class erase_colour {
public:
    // Only the graphics state changes here. The chain learns of the colour when fill_whole sends
    // it, and the destructor sends nothing either, so the user of this class has to send the
    // restored colour afterwards.
    explicit erase_colour(gstate* gs) : state(gs), before(gs->colour.colorant) { gs->colour.colorant = ps_no_value; }
    ~erase_colour() { state->colour.colorant = before; }
    erase_colour(const erase_colour&) = delete;
    erase_colour& operator=(const erase_colour&) = delete;

private:
    gstate* state;
    ps_value before;
};

// The colour goes out before the path, and the fill comes last; the first failure ends the
// sequence. A null area sends no path, so the fill follows the colour at once.
rip_status fill_whole(rip_context* ctx, rip_path* area) {
    rip_status status = send_colour(ctx, reason_setup);
    if (status == rip_status::ok && area)
        status = send_path_or_region(ctx, area, fill_rule::nonzero, ctx->gs->device_chain);
    return status == rip_status::ok ? send_fill(ctx) : status;
}

} // namespace

rip_status dev_open_chain(rip_context* ctx) {
    rip_status status = send_render_page(ctx, ctx->gs->device_chain);
    if (status == rip_status::ok)
        status = send_transfer(ctx, reason_setup);
    if (status == rip_status::ok)
        status = send_halftone(ctx, reason_setup, ctx->gs->device_chain);
    if (status != rip_status::ok)
        return status;
    // Saved only after page, transfer and halftone went out, as just the colour changes below are
    // to be undone.
    gsave_guard saved(ctx);
    if (saved.status() != rip_status::ok)
        return saved.status();
    gstate* gs = ctx->gs;
    status = gs_set_colour_space(ctx, "DeviceGray"_n, cspace_gray);
    if (status == rip_status::ok) {
        gs->colour.colorant = ps_no_value;
        status = fill_whole(ctx, gs->page_device ? gs->page_device->device_rect : nullptr);
    }
    // finish is called even if the fill failed, and its own error counts only when nothing failed
    // before.
    const rip_status restored = saved.finish();
    return status == rip_status::ok ? restored : status;
}

// What has been written down stays, so white goes over it.
static rip_status paint_cell_white(rip_context* ctx) {
    gsave_guard saved(ctx);
    float white = 1;
    rip_status status = saved.status();
    if (status == rip_status::ok)
        status = pd_initclip(ctx);
    if (status == rip_status::ok)
        status = colour_set_device(ctx, {&white, 1});
    // page_device is used without a test for null, so the caller must have checked it, as
    // dev_erase_page does.
    if (status == rip_status::ok)
        status = fill_whole(ctx, ctx->gs->page_device->imaging_clip);
    const rip_status restored = saved.finish();
    return status == rip_status::ok ? restored : status;
}

rip_status dev_erase_page(rip_context* ctx) {
    gstate* gs = ctx->gs;
    if (gs->device_flags & dev_keeps_geometry && gs->page_device)
        return paint_cell_white(ctx);
    rip_status status;
    {
        // The inner braces matter: the destructor has to put the old colorant back before
        // send_colour below passes it to the chain.
        erase_colour eraser(gs);
        status = send_transfer(ctx, reason_setup);
        if (status == rip_status::ok)
            status = send_halftone(ctx, reason_setup, ctx->gs->device_chain);
        if (status == rip_status::ok)
            status = fill_whole(ctx, gs->page_device ? gs->page_device->imaging_clip : nullptr);
    }
    // Sent after a failed erase too, since the chain may already have been given the eraser's
    // colour.
    const rip_status again = send_colour(ctx, reason_setup);
    return status == rip_status::ok ? again : status;
}

} // namespace rip
