// The beginning and the end of a page.
#include "rip/distiller/device/device.h"

#include "rip/colour/procedures.h"
#include "rip/distiller/areas.h"
#include "rip/distiller/device/groups.h"
#include "rip/distiller/job/job.h"
#include "rip/distiller/writer/serialise.h"
#include "rip/distiller/writer/writer.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/halftone.h"
#include "rip/kernel/file.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/shortage.h"
#include "rip/kernel/vm.h"
#include "rip/page/page.h"

#include <algorithm>
#include <cmath>

namespace rip {
namespace {

// Anything under the key that isn't a procedure counts as absent, so `ask` then fills the page
// without asking.
ps_value end_page_procedure(rip_context* ctx) {
    const ps_value found = dist_ps_get(ctx, ctx->gs->page_dict, "DistEndPage");
    return ps_is_procedure(found) ? found : ps_no_value;
}

// Returns by how many degrees a viewer turns the page clockwise.
int32_t dist_page_rotation(dist_state& state, const page_params& page) {
    const dist_page_hints& hints = state.part<dist_page_hints>();
    // The answers are tried in order: what the job told, then the direction of most of the text,
    // then the hint and the orientation. A negative `told` means that nothing was told.
    if (state.params.auto_rotate_pages) {
        const int32_t told =
            state.ctx->dom ? hints.quarter_turns * 90 : dist_dsc_rotation(state, page.page_size[0], page.page_size[1]);
        if (told >= 0)
            return told;
        // The index counts quarter turns, so index 1 gives 90 degrees. Of equal counts the first
        // wins, which is the smallest turn. A page without counted text falls through to the
        // orientation.
        const auto most = std::ranges::max_element(state.text_directions);
        if (*most > 0)
            return static_cast<int32_t>(most - state.text_directions.begin()) * 90;
    }
    // The device has turned the marks by `Orientation` counterclockwise. The viewer turns them back.
    return (std::max(hints.rotation, 0) / 90 + page.orientation) % 4 * 90;
}

rip_status dist_page_group(dist_content& content, dist_dict& page) {
    // The page's own group goes in first. A dictionary `PageGroupDict` in userdict then replaces
    // it as a whole, because dist_group_value assigns a new value.
    dist_page_group_put(content, page);
    const ps_value group = dist_ps_get(content.ctx, content.ctx->userdict, "PageGroupDict");
    return ps_is_dict(group) ? dist_group_value(content, *group.as<ps_dict>(), page["Group"]) : rip_status::ok;
}

// The box on the sheet, in points. The job gives it in its default user space, which the page device may have turned or
// moved.
dist_box crop_on_sheet(dist_state& state) {
    const page_params& device = *state.ctx->gs->page_device;
    dist_box crop = state.crop_box;
    rip_matrix space = device.default_matrix;
    if (!(device.pd_flags & PD_SIGNATURE)) // its cells have boxes of their own
        mtx_concat(space, space, device.placement_matrix);
    // This turns pixels into points. At 288 pixels per inch the factor is 72 / 288 = 0.25.
    mtx_concat(space, space, {72 / device.resolution[0], 0, 0, 72 / device.resolution[1], 0, 0});
    if (crop.empty() || dist_is_identity(space))
        return crop;
    // A box that can't be transformed comes back empty, and an empty box gets no CropBox.
    return mtx_transform_rect(space, crop.x0, crop.y0, crop.x1, crop.y1) ? crop : dist_box();
}

rip_status dist_page_dict_fill(dist_state& state) {
    dist_content& content = *state.page;
    const page_params& device = *state.ctx->gs->page_device;
    // The content is ended before its resources and its transparency flag are read below.
    RETURN_IF_FAILED(dist_content_end(content));
    dist_dict page{{"Type", dist_name{"Page"}}};

    // The boxes are compared in points of the sheet. `placed` then adds the page's offset and
    // divides by the user unit: a sheet 20000 points wide has the unit 2, so its MediaBox is 10000
    // wide.
    const device_point origin = state.part<dist_page_hints>().origin;
    const auto unit = static_cast<float>(state.user_unit);
    const auto placed = [&](const dist_box& box) {
        return dist_array{(box.x0 + origin.x) / unit, (box.y0 + origin.y) / unit, (box.x1 + origin.x) / unit,
                          (box.y1 + origin.y) / unit};
    };
    const dist_box media{0, 0, device.page_size[0], device.page_size[1]};
    page["MediaBox"] = placed(media);
    // The job may have changed the sheet since, so that nothing of the box is left on it.
    const dist_box crop = crop_on_sheet(state);
    // The comparisons are strict, so a box that merely touches an edge doesn't count. On a sheet
    // 612 wide, a crop box that begins at x = 612 is left out.
    const bool meets_sheet = crop.x0 < media.x1 && crop.y0 < media.y1 && crop.x1 > 0 && crop.y1 > 0;
    if (!crop.empty() && crop != media && meets_sheet)
        page["CropBox"] = placed(crop);
    if (state.user_unit > 1)
        page["UserUnit"] = state.user_unit;
    if (const int32_t rotation = dist_page_rotation(state, device))
        page["Rotate"] = rotation;
    if (content.seen.transparency || state.params.force_emit_page_group)
        RETURN_IF_FAILED(dist_page_group(content, page));
    page["Resources"] = dist_resources_build(content);
    // Merging leaves in place what the page object has besides these entries.
    dist_page_obj(state, state.current_page()).dict().merge(page);
    return rip_status::ok;
}

// Returns the operands of `re` for a rectangle of the page, or nothing if it can't be placed.
std::string rectangle_operands(dist_content& content, device_box box) {
    // `box` is a copy, so it can be transformed in place from pixels to the units of the stream.
    if (!mtx_transform_rect(content.from_device, box.x0, box.y0, box.x1, box.y1))
        return {};
    std::string text;
    // `re` takes a corner, a width and a height. The corners 10 20 and 110 220 become 10 20 100
    // 200. The space after the last number lets the operator follow directly.
    for (const float number : {box.x0, box.y0, box.x1 - box.x0, box.y1 - box.y0}) {
        dist_format_number(content.state, text, number);
        text += ' ';
    }
    return text;
}

// What lies outside the ImagingBBox of a page is not part of it. Returns the operators that make this a clip.
std::string imaging_clip(dist_content& content) {
    device_box box;
    const std::string rectangle = pd_imaging_box(*content.ctx, box) ? rectangle_operands(content, box) : "";
    // There is no `q` before this clip, so it holds for the rest of the stream, background and
    // marks included.
    return rectangle.empty() ? "" : rectangle + "re W n\n";
}

// This is a part of the state and not of the content, so it outlasts dist_page_reset.
// dist_page_erased sets it, and `background` reads it when the page ends.
struct page_background {
    float gray = 1;
};

// Returns the operators that paint the page as it was before the first mark, if that wasn't white.
std::string background(dist_content& content) {
    const float gray = content.state.part<page_background>().gray;
    // The exact comparison works because dist_page_erased rounds to steps of which the last is
    // exactly 1.
    if (gray == 1)
        return {};
    const page_params& page = *content.ctx->gs->page_device;
    // `q` and `Q` keep this gray from the marks that follow.
    std::string text = "q ";
    dist_format_number(content.state, text, gray);
    // The box is in pixels, in the order x0, x1, y0, y1. At 288 pixels per inch, 612 points are
    // 2448 pixels, which rectangle_operands brings back to stream units.
    return text + " g " +
           rectangle_operands(content, {0, page.page_size[0] * page.resolution[0] / 72, 0,
                                        page.page_size[1] * page.resolution[1] / 72}) +
           "re f Q\n";
}

void begin_next_page(dist_state& state) {
    ++state.pages_shown;
    // The next box is copied and not cleared, so it holds for later pages until it is changed.
    state.crop_box = state.next_crop_box;
}

rip_status dist_page_finish(dist_state& state) {
    constexpr uint64_t memory_per_page = 2000; // A loop can show pages without end.
    if (!mem_keep(state.ctx, memory_per_page))
        return rip_status::VMerror;
    // After `copypage` the marks stay for the next page.
    const bool marks_stay = state.ctx->gs->page_device->pd_flags & PD_COPYPAGE_OUTPUT;
    dist_object& stream = dist_obj_new_stream(state);
    // The clip must come before the background, or the background would cover the sheet outside
    // the ImagingBBox.
    const std::string beginning = imaging_clip(*state.page) + background(*state.page);
    stream.stream->write(beginning);
    // The marks are appended when something stands before them or when the next page needs them,
    // too. Otherwise the two buffers change places, which spares a copy.
    if (marks_stay || !beginning.empty())
        stream.stream->append(*state.page->data);
    else
        std::swap(stream.stream, state.page->data);
    state.has_content = true;
    RETURN_IF_FAILED(dist_obj_write(state, stream));
    dist_object& page = dist_page_obj(state, state.current_page());
    page.dict()["Contents"] = stream;
    // The areas see the page after it has its Contents, and before it is packed and its content is
    // reset. A failure here keeps the page out of the list of pages.
    for (const dist_area* area : dist_areas())
        if (area->page_end)
            RETURN_IF_FAILED(area->page_end(*state.page, page));
    page.pack(); // The page tree is written at the end, and a job can have hundreds of thousands of pages.

    state.pages.push_back(state.current_page());
    begin_next_page(state);
    if (marks_stay)
        state.page->marked = state.page->holds_pages = false;
    else
        dist_page_reset(state);
    return state.writer->file ? ps_file_flush(state.ctx, state.writer->file) : rip_status::ok;
}

// Ending a page can run two PostScript procedures, so it is split into steps between which the
// interpreter has control. `run` goes on at `at`, which each step sets before it gives control
// back. The order is ask, answer, fill, finish; without a DistEndPage procedure, ask leads
// straight to fill.
struct showpage_frame {
    enum class step : uint8_t { ask, answer, fill, finish };
    step at;
    int32_t count;
    dist_page_reason reason;
    ps_holder page_copy; // dist_end_page may add to this dictionary.

    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        // The state is looked up anew each time, because PostScript code may have run since the
        // last step.
        dist_state* state = dist_state_of(ctx);
        if (!state)
            return rip_status::configurationerror;
        switch (at) {
        case step::ask:
            return ask(ctx);
        case step::answer:
            return take_answer(*state);
        case step::fill:
            return fill(*state);
        case step::finish:
            RETURN_IF_FAILED(take_additions(*state));
            return dist_page_finish(*state);
        }
        return rip_status::ok;
    }

    ps_value ask(rip_context* ctx) {
        const ps_value procedure = end_page_procedure(ctx);
        at = procedure == ps_no_value ? step::fill : step::answer;
        if (at == step::fill)
            return rip_status::again;
        // The procedure finds the reason on top of the stack and the count below it. It must leave
        // a boolean, which take_answer pops.
        RETURN_IF_FAILED(ps_push(ctx, ps_value::of_int(count)));
        RETURN_IF_FAILED(ps_push(ctx, ps_value::of_int(static_cast<int32_t>(reason))));
        return procedure;
    }

    rip_status take_answer(dist_state& state) {
        rip_context* ctx = state.ctx;
        bool wanted;
        RETURN_IF_FAILED(ps_pop_bool(ctx, wanted));
        at = step::fill;
        // A page that was shown but is not wanted still counts as shown, and the next crop box
        // takes effect. For another reason the count and the box stay, and just the marks are
        // dropped.
        if (!wanted && reason == dist_page_reason::shown)
            begin_next_page(state);
        if (!wanted)
            dist_page_reset(state);
        return wanted ? rip_status::again : rip_status::ok;
    }

    ps_value fill(dist_state& state) {
        rip_context* ctx = state.ctx;
        at = step::finish;
        // The dictionary must be complete before it is copied for dist_end_page.
        RETURN_IF_FAILED(dist_page_dict_fill(state));
        const ps_value procedure = dist_ps_get(ctx, dist_system_dict(ctx, "distillerstuff"), "dist_end_page");
        if (!ps_is_procedure(procedure))
            return rip_status::again;
        page_copy = {ctx, dist_value_to_ps(ctx, dist_page_obj(state, state.current_page()).value)};
        if (page_copy.get().is_error())
            return page_copy.release();
        // The frame keeps its own hold on the copy, because take_additions reads the changes from
        // it after the procedure has run.
        RETURN_IF_FAILED(ps_push_ref(ctx, page_copy));
        return procedure;
    }

    rip_status take_additions(dist_state& state) const {
        // Without a dist_end_page procedure no copy was made, and there is nothing to take over.
        if (!page_copy.get())
            return rip_status::ok;
        dist_value changed;
        RETURN_IF_FAILED(dist_value_from(state.ctx, page_copy, changed));
        // A changed MediaBox or Rotate is taken over, but a changed Resources is not. Removing a
        // key from the copy has no effect on the page.
        dist_dict& page = dist_page_obj(state, state.current_page()).dict();
        // The copy has lost the references, so only what is new, and the boxes, are taken from it.
        for (const auto& [key, value] : *changed.as<dist_dict>())
            if (!page.has(key) || key.ends_with("Box") || key == "Rotate")
                page[key] = value;
        return rip_status::ok;
    }

    bool survives_restore(rip_context* ctx) const { return vm_object_survives_restore(ctx, page_copy); }
};

} // namespace

void dist_page_erased(dist_state& state) {
    float& gray = state.part<page_background>().gray;
    // White is set first, so that each way out below without a usable transfer function leaves the
    // page white.
    gray = 1;
    if (state.ctx->dom || state.params.transfer_function_info == dist_transfer_info::remove)
        return;
    const ps_value transfer = halftone_transfers_in_force(*state.ctx->gs)[3];
    const std::shared_ptr<const function> f =
        ps_is_procedure(transfer) ? procedure_function(state.ctx, {transfer, {{0, 1}}}) : nullptr;
    // The function reads its input from this variable and writes its result back to it. If it
    // inverts, 1 becomes 0 and the page starts black.
    float white = 1;
    // Rounding makes nearly white values exactly white: 0.999 * 255 is 254.7, which rounds to 255
    // and gives 1, so no background is painted.
    constexpr float steps = 255;
    if (f && (*f)(&white, &white) == rip_status::ok)
        gray = std::round(std::clamp(white, 0.0F, 1.0F) * steps) / steps;
}

void dist_page_reset(dist_state& state) {
    rip_matrix to_device;
    if (const page_params* page = state.ctx->gs->page_device) {
        const auto unit = static_cast<float>(state.user_unit);
        // One unit of the stream is this many pixels: with the user unit 2 at 288 pixels per inch,
        // 2 * 288 / 72 = 8.
        to_device = {unit * page->resolution[0] / 72, 0, 0, unit * page->resolution[1] / 72, 0, 0};
    }
    state.page = std::make_unique<dist_content>(state, dist_content_kind::page, to_device);
    // The text directions and the offset belong to one page. Left over, they would turn or shift
    // the next one.
    state.text_directions = {};
    state.part<dist_page_hints>().origin = {};
}

rip_status dist_page_offset(dist_state& state, device_point offset) {
    dist_content& page = *state.page;
    // Marks that are already in the stream were written with the old matrix and can't be moved any
    // more.
    if (page.marked)
        return rip_status::configurationerror;
    // Marks are made for a page that begins at 0 0, and written for one that begins at the offset.
    device_point& origin = state.part<dist_page_hints>().origin;
    // The shift is the difference from the offset in force, so a new offset replaces the old one.
    // The first offset of 10 20 shifts by -10 -20, and the same offset again shifts by nothing.
    mtx_concat(page.to_device, {1, 0, 0, 1, origin.x - offset.x, origin.y - offset.y}, rip_matrix(page.to_device));
    // The two matrices must stay inverses of each other, since rectangle_operands goes back
    // through this one.
    mtx_invert(page.from_device, page.to_device);
    origin = offset;
    return rip_status::ok;
}

rip_status dist_group_value(dist_content& content, const ps_dict& group, dist_value& result) {
    dist_dict dict;
    for (const dict_entry& entry : group) {
        if (!entry.used() || !entry.key.is_name())
            continue;
        dist_value& value = dict[ps_name_chars(content.ctx, entry.key)];
        // A colour space needs a conversion of its own, while other values are taken over as they
        // are.
        RETURN_IF_FAILED(entry.key == "CS"_n ? dist_colour_space_value(content, entry.value, value)
                                             : dist_value_from(content.ctx, entry.value, value));
    }
    // This comes after the loop, so it overrides an `S` that the job gave.
    dict["S"] = dist_name{"Transparency"};
    result = std::move(dict);
    return rip_status::ok;
}

bool dist_has_end_page_procedure(rip_context* ctx) { return !(end_page_procedure(ctx) == ps_no_value); }

rip_status dist_showpage(dist_state& state, int32_t count, dist_page_reason reason) {
    // Nothing of the page is ended here yet. The frame does the work once `again` has given
    // control back to the interpreter.
    auto* frame = ps_push_frame<showpage_frame>(state.ctx, 0, "showpage"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->count = count;
    frame->reason = reason;
    return rip_status::again;
}

} // namespace rip
