/*
 * Runs the procedure of a form or tiling cell once, on a canvas of its own, and turns the
 * PostScript that results into a resource of the job. The device node carries a capture meanwhile:
 * the begin request fills in its head, marks go to the canvas's writers, and the end request
 * defines the resource and moves the capture into a display list as its host. Playing a form's
 * list writes a call of the resource, or sends the engine back to the procedure if the state has
 * changed. A cell's list draws nothing; its resource is fetched through the functions at the end.
 */
#include "rip/translator/captures.h"

#include "rip/displaylist/store.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/pattern.h"
#include "rip/kernel/config.h"
#include "rip/kernel/digest.h"
#include "rip/translator/canvas.h"
#include "rip/translator/device.h"
#include "rip/translator/job.h"
#include "rip/translator/opi.h"

namespace rip {
namespace {

// What a form's procedure finds in force, and may paint with. The form has these values written into it, so it serves
// again only where they are the same.
struct inherited_state {
    bool takes_colour = true;
    std::vector<const xlat_plate*> plates;
    xlat_colour colour;
    std::vector<std::string> colorants;
    xlat_screening screening;
    uint32_t paint_flags = 0;
    float half_line_width = 0, miter_limit = 0;
    int32_t dash_serial = 0;
    const ps_dict* font = nullptr;

    // Equality is exact, floats included, so the slightest change of line width sends play_form
    // back to the procedure. A new member is compared automatically, but read_inherited lists its
    // values by position and must follow the order above.
    bool operator==(const inherited_state&) const = default;
};

rip_status read_inherited(xlat_canvas& canvas, inherited_state& found) {
    const gstate& gs = *canvas.ctx->gs;
    xlat_paint paint;
    RETURN_IF_FAILED(xlat_current_paint(canvas, paint));
    // The empty braces hold the place of screening, which the last statement fills in. The
    // conformal flag is masked out because it depends on the matrix, and a form may be called
    // again under another one.
    found = {canvas.takes_colour,
             canvas.plates,
             paint.colour,
             paint.space ? paint.space->colorants : std::vector<std::string>(),
             {},
             gs.paint_flags & ~uint32_t{paint_ctm_conformal},
             gs.half_line_width,
             gs.miter_limit,
             gs.dash_serial,
             gs.font};
    return xlat_current_screening(canvas.job, found.screening);
}

// Kept by the device while the procedure runs, and afterwards as the host of the display list.
struct capture {
    // Weak, because a display list can outlive the job. Once the job is gone, lock gives null,
    // which matches no canvas, even if a later job gets the same address.
    std::weak_ptr<xlat_job> job;
    const xlat_resource* resource = nullptr;
    xlat_text head;                          // the entries of the dictionary that are known before the procedure runs
    const xlat_resource* transfer = nullptr; // of a cell

    // These are set for forms only.
    rip_matrix matrix;
    std::optional<device_box> marked; // in the form's own space
    inherited_state inherited;
    bool inherits_pattern = false; // which lies on the page, wherever the form does
    ps_holder font;                // keeps the address in `inherited` from becoming another font's
    bool painted = false;
};

// Needs a node with a capture attached, which open_form does for forms and begin_cell for cells.
// The temporary shared pointer goes at once, but the node's own keeps the object alive.
capture& capture_of(const dev_node* node) { return *std::static_pointer_cast<capture>(xlat_node_of(node).capture); }

// Equal captures become one resource. `write_entry` writes the entry of one plate, from behind its key.
template<class Write>
rip_status define(xlat_canvas& canvas, xlat_kind kind, capture& captured, const xlat_uses& needs, Write write_entry) {
    // The digest covers the head, then each writer's text and the address of its plate, so bodies
    // with the same marks but another BBox or plate stay apart. Addresses are enough, as the
    // search covers a single job's resources.
    md5_ctx md5;
    md5_init(&md5);
    captured.head.add_to_digest(md5);
    // Whatever this and close_levels still write belongs to the body, so both must run before the
    // text is digested.
    xlat_opi_end_all(canvas);
    for (xlat_writer& writer : canvas.writers) {
        writer.close_levels();
        writer.out.add_to_digest(md5);
        md5_update(&md5, &writer.plate, sizeof writer.plate);
    }
    // Checked before the search, so that a body that failed halfway is not entered as a resource
    // that later captures could match.
    RETURN_IF_FAILED(canvas.status());
    xlat_digest digest;
    md5_final(&md5, digest.data());

    // On a match the text just captured goes unused and the capture points to the earlier
    // resource. Either way captured.resource is set, which call_form and xlat_cell_resource rely
    // on.
    const auto [resource, is_new] = canvas.job.resources.find_or_add(kind, digest);
    captured.resource = resource;
    if (!is_new)
        return rip_status::ok;
    resource->uses = needs;
    // xlat_colour_on searches these numbers to learn whether a coloured cell has a definition for
    // a plate.
    for (const xlat_plate* plate : canvas.plates)
        resource->plates.push_back(plate->number);
    for (xlat_writer& writer : canvas.writers) {
        // Number 0 stands for a writer without a plate. call_form and xlat_put_colour build their
        // keys by the same rule, and must go on matching.
        const xlat_key key{*resource, writer.plate ? writer.plate->number : 0};
        resource->uses.add(writer.uses);
        write_entry(resource->definition << key, writer, key);
    }
    resource->definition.park();
    return resource->definition.status();
}

// The address of this function doubles as a mark: captured_cell takes a list's host for a capture
// only if host_release points here.
void release_capture(void* host) { delete static_cast<capture*>(host); }

// Moves the capture into an object that the list owns, so everything the list needs must be set
// before: marked for forms, transfer for cells. On failure the list is null and the capture stays
// where it was.
rip_status make_list(rip_context* ctx, capture& captured, display_list*& list) {
    rip_status status = rip_status::ok;
    list = dl_form_list_new(ctx, &status);
    if (!list)
        return status;
    list->host = new capture(std::move(captured));
    list->host_release = release_capture;
    return rip_status::ok;
}

// ----- forms

rip_status call_form(xlat_canvas& canvas, const capture& form, const rip_matrix& to_device) {
    // A form that marked nothing, whose Matrix has no inverse or whose box the canvas doesn't take
    // needs no call, and that counts as success. A Matrix of [2 0 0 0 0 0] is such a case, as 2 *
    // 0 equals 0 * 0.
    const rip_matrix& m = form.matrix;
    device_box box = form.marked.value_or(device_box{});
    if (!form.marked || m.a * m.d == m.b * m.c || !mtx_transform_rect(to_device, box.x0, box.y0, box.x1, box.y1) ||
        !canvas.mark(box))
        return rip_status::ok;
    rip_matrix user_space; // execform applies the form's Matrix itself.
    // to_device already contains the Matrix, so it is taken out here. If the Matrix scales by 2
    // and the current matrix by 6, the scale written is 3, leaving the change of units aside, and
    // execform makes it 6 again.
    mtx_concat_inverse_left(user_space, form.matrix, canvas.from_engine(to_device));
    for (xlat_writer& writer : canvas.writers) {
        RETURN_IF_FAILED(writer.begin_mark());
        writer.uses.need(*form.resource);
        writer.out << user_space << xlat_key{*form.resource, writer.plate ? writer.plate->number : 0} << " ef\n";
    }
    return canvas.status();
}

// After `ok` the engine runs the procedure again.
rip_status play_form(rip_context*, display_list* list, const line_state*, line_state* current,
                     decltype(dev_class::paint_object), dev_node* node) {
    // The result "handled" tells the engine that the call is written. A list from another job, or
    // one played where there is no canvas, goes back to the procedure, since its resource means
    // nothing there.
    capture& form = *static_cast<capture*>(list->host);
    xlat_canvas* canvas = xlat_chain_canvas(node);
    if (!canvas || form.job.lock().get() != &canvas->job)
        return rip_status::ok;
    // The first play is written without a comparison; from the second on, the state must equal
    // what open_form read. If half_line_width was 0.5 and is now 1, the procedure runs again with
    // the new width. An inherited pattern rules out reuse altogether.
    if (std::exchange(form.painted, true)) {
        inherited_state now;
        RETURN_IF_FAILED(read_inherited(*canvas, now));
        if (now != form.inherited || form.inherits_pattern)
            return rip_status::ok;
    }
    RETURN_IF_FAILED(call_form(*canvas, form, current->ctm));
    return rip_status::handled;
}

// This node has no canvas until it is attached below, so the enclosing one is looked up from the
// next node. Its state is read now, before the procedure can alter it.
rip_status open_form(rip_context* ctx, dev_node* node) {
    xlat_canvas* outer = xlat_chain_canvas(node->next);
    if (!outer)
        return rip_status::undefined;
    auto form = std::make_shared<capture>();
    form->job = outer->job.weak_from_this();
    RETURN_IF_FAILED(read_inherited(*outer, form->inherited));
    form->inherits_pattern = ctx->gs->colour.is_pattern();
    form->font = ps_share(ctx, ps_value(ctx->gs->font));
    xlat_node_attach(node, outer->job, xlat_canvas_kind::form, ctx->gs->ctm, outer->takes_colour).capture = form;
    return rip_status::ok;
}

// At level 3 the body is a file, which has no limit to its length.
void write_form(const capture& form, xlat_text& out, xlat_writer& writer, xlat_key key) {
    constexpr std::string_view begin = "\np ms\n", end = "mr\n";
    out << " 8 ^" << form.head;
    if (writer.canvas.job.options.level == 3) {
        // EODCount must be the exact number of bytes from begin to the last of end: a body of 100
        // bytes gives 6 + 100 + 3 = 109. The size is taken before move_into, while the text is
        // still in the writer.
        out << "/fm-d currentfile <</EODString()/EODCount " << std::ssize(begin) + writer.out.size() + std::ssize(end)
            << ">> /SubFileDecode filter <</Intent 2 >> /ReusableStreamDecode filter\n";
        writer.move_into(out << begin);
        // Running the stream leaves it at its end, so PaintProc first sets it back to 0; otherwise
        // a second execform would find nothing to read.
        out << end << "cvx def\n/PaintProc { Transforms " << key << " get /fm-d get dup 0 setfileposition cvx exec ";
    } else {
        writer.move_into(out << "/PaintProc { " << begin);
        out << end;
    }
    out << "} bind def\nend\n";
}

rip_status end_form(dev_node* node, display_list*& list) {
    xlat_canvas& canvas = xlat_canvas_of(node);
    capture& form = capture_of(node);
    xlat_uses needs;
    needs.need(xlat_part::forms);
    needs.need_level(canvas.job.options.level);
    RETURN_IF_FAILED(
        define(canvas, xlat_kind::form, form, needs,
               [&form](xlat_text& out, xlat_writer& writer, xlat_key key) { write_form(form, out, writer, key); }));
    // The canvas has its box in device space. It is brought back to the form's space, from where
    // call_form can carry it to each place of use. If that fails, the form counts as unmarked and
    // gets no calls.
    form.marked = canvas.marked;
    if (device_box* box = form.marked ? &*form.marked : nullptr;
        box && !mtx_transform_rect(canvas.from_device, box->x0, box->y0, box->x1, box->y1))
        form.marked.reset();
    RETURN_IF_FAILED(make_list(canvas.ctx, form, list));
    list->play = play_form;
    return rip_status::ok;
}

rip_status form_control(rip_context* ctx, const control_request& request, dev_node* node) {
    switch (request.code) {
    case control::form_list_begin: {
        const auto& description = *request.as<control::form_list_begin>();
        capture& form = capture_of(node);
        // The Matrix goes into the head for execform, and is kept as numbers for call_form, which
        // has to take it out of the current matrix.
        form.matrix = description.matrix;
        form.head << "/FormType 1 ;/Matrix" << form.matrix << ";/BBox" << xlat_reals{description.bbox} << ";\n";
        return form.head.status();
    }
    case control::form_list_end:
        return end_form(node, *request.as<control::form_list_end>());
    default:
        return xlat_dev_control(ctx, request, node);
    }
}

// ----- cells

rip_status begin_cell(rip_context* ctx, const pattern_record& pattern, dev_node* node) {
    const xlat_canvas* outer = xlat_chain_canvas(node->next);
    if (!outer)
        return rip_status::undefined;
    const tiling_data& tiling = *pattern.tiling;
    auto cell = std::make_shared<capture>();
    cell->job = outer->job.weak_from_this();
    xlat_text& head = cell->head;
    // Both heads stop inside the paint procedure, which end_cell closes after the body, so the two
    // functions must change together.
    if (outer->job.options.level == 1) {
        head << " 8 ^\n/PaintType " << tiling.paint_type << " ;/XStep " << xlat_real{tiling.x_step} << " ;/YStep "
             << xlat_real{tiling.y_step} << " ;\n/BBox" << xlat_reals{pattern.bbox} << ";\n/Paint{ms\n";
    } else {
        head << "<</PatternType 1/PaintType " << tiling.paint_type << "/TilingType " << tiling.tiling_type
             << "\n/XStep " << xlat_real{tiling.x_step} << "/YStep " << xlat_real{tiling.y_step} << "/BBox"
             << xlat_reals{pattern.bbox} << "\n/Transdict Transdict/PaintProc{/Transdict get begin ms\n";
    }
    // A cell of PaintType 2 doesn't take colour: xlat_current_paint leaves its paint unset, and
    // the colour is supplied where the pattern is used.
    xlat_node_attach(node, outer->job, xlat_canvas_kind::cell, ctx->gs->ctm, tiling.paint_type == 1).capture = cell;
    return head.status();
}

rip_status end_cell(dev_node* node, display_list*& list) {
    xlat_canvas& canvas = xlat_canvas_of(node);
    capture& cell = capture_of(node);
    const bool level1 = canvas.job.options.level == 1;
    xlat_uses needs;
    needs.need(xlat_part::patterns);
    // A level 3 job still asks for 2 only, as pattern dictionaries of this type came with Level 2.
    needs.need_level(level1 ? 1 : 2);
    RETURN_IF_FAILED(
        define(canvas, xlat_kind::pattern, cell, needs, [&](xlat_text& out, xlat_writer& writer, xlat_key) {
            writer.move_into(out << cell.head);
            out << (level1 ? "mr}; end\n" : "mr end\n}>>;\n");
        }));
    // An unset value and a null one both give null. This must precede make_list, which moves the
    // cell away.
    cell.transfer = canvas.cell_transfer.value_or(nullptr);
    RETURN_IF_FAILED(make_list(canvas.ctx, cell, list));
    // Other devices can't draw what has become PostScript.
    list->play = [](rip_context*, display_list*, const line_state*, line_state*, decltype(dev_class::paint_object),
                    dev_node*) { return rip_status::handled; };
    return rip_status::ok;
}

rip_status cell_control(rip_context* ctx, const control_request& request, dev_node* node) {
    switch (request.code) {
    case control::pattern_list_begin:
        return begin_cell(ctx, *request.as<control::pattern_list_begin>(), node);
    case control::pattern_list_end:
        return end_cell(node, *request.as<control::pattern_list_end>());
    default:
        return xlat_dev_control(ctx, request, node);
    }
}

} // namespace

dev_class xlat_form_device() {
    dev_class device = xlat_marking_device("@xlatform");
    device.open = open_form;
    device.control = form_control;
    return device;
}

// Unlike the form device, this one keeps the open of the marking device: the tiling's data arrive
// only with pattern_list_begin, so begin_cell attaches the canvas.
dev_class xlat_pattern_device() {
    dev_class device = xlat_marking_device("@xlatpattern");
    device.control = cell_control;
    return device;
}

namespace {

// Returns null for a cell that wasn't captured for this job.
const capture* captured_cell(const xlat_job& job, const pattern_record& pattern) {
    const display_list* list = pattern.tiling->cell;
    // The host is an untyped pointer, so it is cast only after host_release has identified it. The
    // job is compared next, as a resource belongs to one job.
    const bool is_ours = list && list->host && list->host_release == release_capture;
    const auto* cell = is_ours ? static_cast<const capture*>(list->host) : nullptr;
    return cell && cell->job.lock().get() == &job ? cell : nullptr;
}

} // namespace

rip_status xlat_cell_resource(xlat_job& job, const pattern_record& pattern, const xlat_resource*& resource) {
    const capture* cell = captured_cell(job, pattern);
    if (!cell)
        return rip_status::undefinedresource;
    resource = cell->resource;
    return rip_status::ok;
}

const xlat_resource* xlat_cell_transfer(xlat_job& job, const pattern_record& pattern) {
    const capture* cell = captured_cell(job, pattern);
    return cell ? cell->transfer : nullptr;
}

} // namespace rip
