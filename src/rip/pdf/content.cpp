// The content runner: sets a page or form up, reads its streams token by token, and takes everything down again.
//
// It lives in an "@PDFfileexec" frame. Every step may push further frames and wait for them, so forms in forms need no
// machine stack.
#include "rip/colour/cms.h"
#include "rip/colour/colour.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/file.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/scanner.h"
#include "rip/kernel/shortage.h"
#include "rip/kernel/task.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/operators.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <utility>

namespace rip {

// ----- what q and Q keep

rip_status pdf_gstate_copy(rip_context* ctx, const pdf_gstate& source, pdf_gstate& target) {
    pdf_gstate* const saved = target.saved;
    pdf_gstate copy = source;
    copy.saved = saved;
    // The struct copy has taken source's colours without references of their own. They are blanked
    // first, so that a failing colour_copy can't lead to the release of something source still
    // owns.
    copy.fill.colour = copy.stroke.colour = {};
    RETURN_IF_FAILED(colour_copy(ctx, copy.fill.colour, false, source.fill.colour));
    if (rip_status status = colour_copy(ctx, copy.stroke.colour, false, source.stroke.colour); failed(status)) {
        colour_release(ctx, copy.fill.colour);
        return status;
    }
    ps_ref(copy.text.font);
    for (const ps_value v : copy.waiting_transfer)
        ps_ref(v);
    target = copy;
    return rip_status::ok;
}

// Gives back what this level refers to and no more. The block itself and the levels behind saved
// stay, so callers read saved first and delete the block themselves.
void pdf_gstate_release(rip_context* ctx, pdf_gstate& gs) {
    colour_release(ctx, gs.fill.colour);
    colour_release(ctx, gs.stroke.colour);
    gs.fill.colour = gs.stroke.colour = {};
    ps_unref(ctx, std::exchange(gs.text.font, rip_status::ok));
    pdf_drop_waiting_transfer(ctx, gs);
}

// Puts back the defaults, except for what is carried over here: the chain of saved levels, what
// the devices were told about rendering, and the surroundings (group, knockout, cell). The values
// are read before the release, and the two colours are set only once gs holds the fresh state.
rip_status pdf_gstate_reset(rip_context* ctx, pdf_gstate& gs) {
    pdf_gstate fresh;
    fresh.saved = gs.saved;
    fresh.rendering_intent = gs.rendering_intent;
    fresh.black_point_compensation = gs.black_point_compensation;
    fresh.group_components = gs.group_components;
    fresh.in_translucent_group = gs.in_translucent_group;
    fresh.in_knockout_group = gs.in_knockout_group;
    fresh.in_cell = gs.in_cell;
    pdf_gstate_release(ctx, gs);
    gs = fresh;
    RETURN_IF_FAILED(colour_set_initial_gray(ctx, gs.fill.colour, false, false));
    return colour_set_initial_gray(ctx, gs.stroke.colour, false, false);
}

// ----- execution states

static void exec_state_release(rip_context* ctx, pdf_exec_state& state) {
    // Walks from the current level down through those that q has left open. The link is taken
    // before its block is deleted.
    while (pdf_gstate* gs = state.gs) {
        state.gs = gs->saved;
        pdf_gstate_release(ctx, *gs);
        mem_delete(ctx, gs);
    }
    for (ps_value v : state.default_spaces)
        ps_unref(ctx, v);
    for (ps_value v : state.initial_rendering)
        ps_unref(ctx, v);
    for (ps_value v : state.pattern_transfer)
        ps_unref(ctx, v);
    ps_unref(ctx, state.content_file);
    state.text_object.clip = {};
    pdf_resources_release(ctx, std::exchange(state.resources, nullptr));
    // The devices have heard what this state sent, so the parent must go on from there, or it
    // would leave out changes it believes already made.
    if (state.parent) {
        state.parent->sent = state.sent;
        state.parent->sent_any = state.sent_any && !ctx->distiller; // which keeps what it was told with each stream
    }
    ctx->vm_mode = state.vm_mode;
    // A state that is no longer the current one leaves the pointer alone. The job flag below
    // follows from the pointer, so it stays set while an outer page or form is still running.
    if (ctx->pdf->current == &state)
        ctx->pdf->current = state.parent;
    ctx->in_pdf_job = ctx->pdf->current != nullptr;
    if (state.kind == content_kind::page)
        mem_end_source(ctx);
    // The same two kinds for which pdf_exec_push saved these settings and changed them. For other
    // kinds the settings were never touched.
    if (state.kind == content_kind::page || state.kind == content_kind::annotation)
        pdf_set_syntax(ctx, state.saved_ignore_dos_chars, state.saved_object_format);
}

// For a state fresh from pdf_exec_push: the references in initial_rendering are overwritten
// without a release, and pdf_gstate_copy expects an empty target. Only the flags in
// exec_to_children pass on, and they are added to those already set.
rip_status pdf_exec_inherit(rip_context* ctx, pdf_exec_state& state, const pdf_exec_state& parent) {
    state.flags |= parent.flags & exec_to_children;
    state.reports = parent.reports;
    state.sent = parent.sent;
    state.sent_any = parent.sent_any && !ctx->distiller;
    state.page_number = parent.page_number;
    for (size_t i = 0; i < state.initial_rendering.size(); ++i)
        state.initial_rendering[i] = ps_ref(parent.initial_rendering[i]);
    return pdf_gstate_copy(ctx, *parent.gs, *state.gs);
}

// ----- asking and telling the chain

static rip_status pdf_ask_reports(rip_context* ctx, pdf_exec_state& state) {
    // Cleared first, so that a chain in which no device fills in the answer gets no reports.
    state.reports = {};
    return accepted(dev_ask<control::content_reports>(ctx, state.reports));
}

rip_status pdf_optional_content_begin(rip_context* ctx, pdf_exec_state& state) {
    const pdf_document& doc = *state.document;
    // The bound lies just under 1.5, so that a version read as a float slightly below 1.5 still
    // counts. Older files need the parameter.
    if (ps_is_dict(doc.optional_content) && ctx->params.optional_content &&
        (doc.version >= 1.499F || ctx->params.optional_content_in_old_pdf)) {
        const dev_class& device = dev_find_class(ctx, "@pdf_optional_content");
        if (!device.is("@null")) {
            RETURN_IF_FAILED(dev_push(ctx, device));
            // The devices behind it stay, and must hear of what grestore puts back when it takes this one away.
            ctx->gs->device_flags |= dev_compares_all;
        }
    }
    // Asked again even if nothing was pushed, because the answers belong to the device chain as it
    // now stands.
    return pdf_ask_reports(ctx, state);
}

static bool is_reported(const content_reports& reports, ps_value name) {
    switch (name) {
    case "BT"_n:
    case "ET"_n:
        return reports.text_objects;
    case "Do"_n:
        return reports.xobjects;
    case "ID"_n:
    case "EI"_n:
        return reports.inline_images;
    case "sh"_n:
        return reports.shadings;
    default:
        // Each name without a case of its own counts as a path operator, so a new kind of report
        // needs its case above.
        return reports.paths;
    }
}

rip_status pdf_op_notify(rip_context* ctx, pdf_exec_state& state, ps_value name, ps_value operand) {
    if (!is_reported(state.reports, name))
        return rip_status::ok;
    // The number goes up only for operators that are reported. As begin_tokens sets it to 0, the
    // first report of a stream has number 1 and there are no gaps.
    content_operator report{name, operand, state.stream_object, ++state.reported_operators};
    return dev_ask<control::content_operator>(ctx, report);
}

rip_status pdf_tell_marked(rip_context* ctx, const pdf_exec_state& state, marked_content event) {
    return state.reports.marked_content ? accepted(dev_ask<control::content_marked>(ctx, event)) : rip_status::ok;
}

rip_status pdf_black_point_set(rip_context* ctx, pdf_gstate& gs, ps_value mode) {
    // The devices are asked only when the mode changes. The field already holds the new mode if
    // that fails.
    if (std::exchange(gs.black_point_compensation, mode) == mode)
        return rip_status::ok;
    return accepted(dev_ask<control::black_point_mode>(ctx, mode));
}

// ----- tokens

// The names of PDFDict by their characters, so that operators are found without making names of them.
struct pdf_operator_index {
    // This is tied to the shift in place: 32 - 22 = 10 bits give the slots 0 to 1023. Change both
    // together.
    static constexpr uint32_t slots = 1024;
    uint32_t count = 0; // PDFDict had this many entries when this was made.
    struct {
        uint32_t text; // It packs up to 3 characters and their number.
        ps_value name;
    } entries[slots]{};

    // A multiplicative hash. The product wraps at 32 bits, and its top 10 bits, which depend on
    // all characters, choose the slot.
    static uint32_t place(uint32_t text) { return (text * 2654435761U) >> 22; }
    ps_value find(uint32_t text) const {
        // A text of 0 marks a free slot and ends the search. There is always one, since
        // operator_index fills no more than half of the slots. No packed operator is 0, as its
        // length is in the top byte.
        for (uint32_t i = place(text); entries[i].text; i = (i + 1) % slots)
            if (entries[i].text == text)
                return entries[i].name;
        return ps_no_value;
    }
};

// The length goes into the top byte and the characters below it, the first one lowest: "re" gives
// 0x02006572. More than 3 characters would run into the length, so callers check that before.
static uint32_t pack(const uint8_t* text, size_t length) {
    uint32_t packed = static_cast<uint32_t>(length) << 24;
    for (size_t i = 0; i < length; ++i)
        packed |= uint32_t{text[i]} << (8 * i);
    return packed;
}

// Makes the index at first use and again when the number of entries in PDFDict has changed. An
// operator that was redefined under the same name needs no new index, since only names are kept
// here and run_tokens looks up the value itself. Null means that there was no memory.
static pdf_operator_index* operator_index(rip_context* ctx, const ps_dict* operators) {
    pdf_operator_index*& index = ctx->pdf->operators;
    if (index && index->count == operators->count)
        return index;
    if (!index)
        index = mem_new<pdf_operator_index>(ctx);
    if (!index)
        return nullptr;
    *index = pdf_operator_index{};
    index->count = operators->count;
    uint32_t stored = 0;
    for (const dict_entry& entry : *operators) {
        // Names beyond half of the slots are left out. They still work, because quick_token then
        // finds nothing and the scanner reads them.
        if (!entry.used() || !entry.key.is_name() || stored == pdf_operator_index::slots / 2)
            continue;
        const std::string_view text = ps_name_chars(ctx, entry.key);
        if (text.empty() || text.size() > 3 || text == "ID") // the scanner knows where the data after ID begins
            continue;
        const uint32_t packed = pack(reinterpret_cast<const uint8_t*>(text.data()), text.size());
        uint32_t i = pdf_operator_index::place(packed);
        // Linear probing: on a collision the name goes into the next free slot, wrapping at the
        // end, just as find searches for it.
        while (index->entries[i].text)
            i = (i + 1) % pdf_operator_index::slots;
        index->entries[i] = {packed, entry.key};
        ++stored;
    }
    return index;
}

// The next token when it is a number or a known operator that lies in the buffer as a whole, with what ends it. Nearly
// all are. ps_no_value: ask the scanner.
static inline ps_value quick_token(file_body* f, const char_class* classes, const pdf_operator_index& index) {
    const uint8_t* p = f->ptr;
    const uint8_t* const end = p + f->avail;
    // Steps over white space only in the local pointer. The file moves on at take, once a token is
    // certain, so the scanner otherwise starts where this function did.
    while (p < end && classes[*p] >= char_class::space)
        ++p;
    // With 24 bytes at hand, nothing below needs to check for the end of the buffer: a number is
    // followed for at most 18 bytes and an operator for 4.
    if (end - p < 24)
        return ps_no_value;
    const uint8_t* const start = p;
    const bool negative = *p == '-';
    if (negative || *p == '+')
        ++p;
    if ((*p >= '0' && *p <= '9') || *p == '.') {
        uint64_t digits = 0;
        const uint8_t* const first = p;
        // The sign, digits and point together must end before 17 characters. That keeps digits
        // within 64 bits and the index into powers within its table.
        const uint8_t* const last = start + 17;
        while (*p >= '0' && *p <= '9' && p < last)
            digits = digits * 10 + (*p++ - '0');
        ps_value number;
        if (*p != '.') {
            // Up to 9 digits, so at most 999999999, surely fit a 32-bit integer. What longer ones
            // become is left to the scanner.
            if (p - first > 9)
                return ps_no_value;
            number = ps_value::of_int(negative ? -static_cast<int64_t>(digits) : static_cast<int64_t>(digits));
        } else {
            static constexpr double powers[] = {1,   1e1,  1e2,  1e3,  1e4,  1e5,  1e6,  1e7,  1e8,
                                                1e9, 1e10, 1e11, 1e12, 1e13, 1e14, 1e15, 1e16, 1e17};
            const uint8_t* const fraction = ++p;
            while (*p >= '0' && *p <= '9' && p < last)
                digits = digits * 10 + (*p++ - '0');
            // The digits are collected as one whole number and divided once: "-12.50" gives 1250 /
            // 100 = 12.5, then the sign. A single division loses less than adding up the decimals
            // one by one.
            const double value = static_cast<double>(digits) / powers[p - fraction];
            number = ps_value::of_real(static_cast<float>(negative ? -value : value));
        }
        // A number that reached the limit, or has a second point, an inner minus or an exponent in
        // either case, is for the scanner to judge. Other characters just end it: "1g" gives 1 and
        // leaves g for the next call.
        if (p >= last || *p == '.' || *p == '-' || (*p | 32) == 'e')
            return ps_no_value;
        f->take(p - f->ptr);
        return number;
    }
    // A sign without a digit or point behind it isn't a number this function knows.
    if (p != start)
        return ps_no_value;
    size_t length = 0;
    // Looks at one character more than the index can hold. A length of 4 means that the name is
    // too long for it, and 0 that a delimiter comes first, as with a string, an array or a literal
    // name.
    while (length < 4 && classes[p[length]] == char_class::regular)
        ++length;
    if (length == 0 || length == 4)
        return ps_no_value;
    const ps_value name = index.find(pack(p, length));
    if (name != ps_no_value)
        f->take(p + length - f->ptr);
    return name == ps_no_value ? name : name.executable();
}

static rip_status skip_damage(rip_context* ctx, const pdf_exec_state& state, rip_status error, bool goes_on) {
    // pdf_tolerate decides whether the damage may be passed over; if not, its error ends the run.
    // When the stream is given up, the loss counts as content rather than as one command.
    RETURN_IF_FAILED(pdf_tolerate(ctx, error, goes_on ? loss_command : loss_content));
    rip_warn(ctx, goes_on ? "damaged PDF content left out" : "PDF content ends in damaged data");
    // Drops only what has been pushed since the last operator, as these operands would otherwise
    // reach the next one. The count may have fallen below that mark, hence the lower bound of 0.
    ps_pop(ctx, std::max(ps_operand_count(ctx) - state.at_operator.operands, 0));
    return rip_status::ok;
}

// The number of q that are still open: 0 when gs has no saved level.
static int32_t count_levels(const pdf_gstate* gs) {
    int32_t levels = 0;
    for (; gs->saved; gs = gs->saved)
        ++levels;
    return levels;
}

void pdf_note_part(const rip_context* ctx, pdf_exec_state& state) {
    // end_lost_part goes back to these three marks, so this must be called where a part begins,
    // before any of its operators run.
    state.at_part = {ctx->gs->save_counts, count_levels(state.gs), state.in_text()};
}

// What a stream has left open because damage has taken its end isn't for the next one.
static rip_status end_lost_part(rip_context* ctx, pdf_exec_state& state) {
    RETURN_IF_FAILED(gs_newpath(ctx));
    // A text object that was already open when the part began isn't the part's own and stays open.
    if (!state.at_part.in_text)
        RETURN_IF_FAILED(pdf_text_end(ctx, state));
    // Takes operands and graphics states back to the marks. If frames are needed for it, this
    // returns before the flag is cleared.
    if (rip_status status = pdf_unwind_to(ctx, {state.at_operator.operands, state.at_part.save_counts});
        status != rip_status::ok)
        return status;
    // Undoes each q beyond the level at which the part began. With 3 levels open now and 1 at the
    // start, it runs twice.
    for (int32_t levels = count_levels(state.gs); levels > state.at_part.levels; --levels) {
        pdf_gstate* saved = state.gs->saved;
        RETURN_IF_FAILED(pdf_black_point_set(ctx, *state.gs, saved->black_point_compensation));
        pdf_gstate_release(ctx, *state.gs);
        *state.gs = *saved;
        mem_delete(ctx, saved);
    }
    state.lost_part_end = false;
    return rip_status::ok;
}

// Runs the stream to its end (ok), until an operator has pushed a frame (again), or to an error.
static rip_status run_tokens(rip_context* ctx, pdf_exec_state& state) {
    // All that must outlast a return is in state. The locals, such as the two limits for damage,
    // start afresh each time an operator's frames are done and the loop is entered again.
    auto* file = ps_as_file(state.content_file);
    const ps_value dict = ps_dict_get(ctx->systemdict, "PDFDict"_n);
    if (!ps_is_dict(dict))
        return rip_status::undefined;
    const auto* operators = dict.as<ps_dict>();
    const pdf_operator_index* index = operator_index(ctx, operators);
    if (!index)
        return rip_status::VMerror;
    const char_class* classes = ctx->scanner->classes;
    state.at_operator.operands = ps_operand_count(ctx); // These aren't the next operator's.
    int damaged_tokens = 100;                           // This many are left out before the stream is given up.
    int looks_ahead = 1000;                             // So often nonsense is worth a look at what follows.
    const auto leaves_jumble = [&] {
        const bool leaves = looks_ahead-- > 0 && pdf_leave_jumble(ctx, operators, state.content_file);
        // The file is read from the state again, in case the look ahead has put another one there.
        file = ps_as_file(state.content_file);
        state.lost_part_end |= leaves;
        return leaves;
    };
    for (int until_poll = 1000;;) {
        ps_value token = quick_token(file->body, classes, *index);
        if (token == ps_no_value) {
            token = ps_scan_token(ctx, file, scan_mode::pdf_content);
            if (!token) {
                // A stream that was cut short still ends as a success. What it has drawn stays,
                // and only the loss is reported.
                if (file->body->cut_short)
                    rip_report_loss(ctx, loss_content);
                return rip_status::ok;
            }
            if (state.lost_part_end && !token.is_error())
                if (rip_status status = end_lost_part(ctx, state); status != rip_status::ok) {
                    ps_unref(ctx, token);
                    return status;
                }
            if (token.is_error()) {
                if (token != rip_status::ioerror && leaves_jumble())
                    continue;
                // An I/O error ends the stream at once, as further reading would meet it again.
                // Other damage is skipped 100 times; the next one makes goes_on false, and the
                // stream then ends with the status of skip_damage, which is ok if the loss was
                // tolerated.
                const bool goes_on = token != rip_status::ioerror && damaged_tokens-- > 0;
                if (rip_status status = skip_damage(ctx, state, token.status(), goes_on); failed(status) || !goes_on)
                    return status;
                continue;
            }
        }
        if (!token.is_exec_name()) {
            // Anything but an executable name is an operand. A token that couldn't be pushed has
            // no other owner, so it is released here.
            if (rip_status status = ps_push(ctx, token); failed(status)) {
                ps_unref(ctx, token);
                return status;
            }
            continue;
        }
        const ps_value* found = ps_dict_find(operators, token.literal());
        // Inside a compatibility section an unknown operator is passed over without an error, and
        // before anything takes it for a sign of damage.
        if (!found && state.compat_depth)
            continue;
        if (!found && leaves_jumble())
            continue;
        // Together with the operand count noted after the previous operator, this tells where
        // things stood before this one, should it fail.
        state.at_operator.save_counts = ctx->gs->save_counts;
        // Forms, masks, patterns and glyphs may each show the next one twice, so a few kilobytes can stand for billions
        // of marks. Devices keep most of these contents, but not those that depend on their place.
        rip_status status = rip_spend(ctx, platform::work_budget::per_mark);
        if (status == rip_status::ok && !found)
            status = rip_status::undefined;
        // Built-in operators are called directly. Any other value in PDFDict is handed to the
        // interpreter, which may need frames for it.
        if (status == rip_status::ok)
            status =
                ps_is_operator(*found) ? found->as<ps_operator>()->run(ctx, found->object()) : ps_exec(ctx, *found);
        if (status != rip_status::ok) {
            // Neither ok nor an error: the operator has pushed frames that must run first. Its
            // name is kept, so that run_operators can put an error from those frames down to it.
            if (!failed(status)) {
                state.running_operator = token;
                return status;
            }
            // Where the failure is tolerated this comes back without an error and the loop goes
            // on. Otherwise the stream stops with it.
            if (status = pdf_operator_failed(ctx, state, token, status); failed(status))
                return status;
            if (leaves_jumble())
                continue;
        }
        // Operands that this operator has left over are counted out here, so that they aren't
        // taken for the next one's.
        state.at_operator.operands = ps_operand_count(ctx);
        // Counts operators, not operands, so the host is polled once in 1000 of them. The
        // interrupt runs in frames of its own; as running_operator is empty then, its errors
        // aren't blamed on an operator.
        if (--until_poll == 0) {
            until_poll = 1000;
            rip_host_poll(ctx);
            if (ctx->pending_interrupt.load(std::memory_order_relaxed) != rip_status::ok) {
                ps_deliver_interrupt(ctx);
                return rip_status::again;
            }
        }
    }
}

// ----- from the first step to the last

namespace {

constexpr rip_loss loss_annotation{"annotation is damaged and was left out",
                                   "annotations are damaged and were left out"};

// Gives the first device from the front of the chain that has the flag, or null.
dev_node* find_device(rip_context* ctx, uint32_t flag) {
    dev_node* node = ctx->gs->device_chain;
    while (node && !(node->flags & flag))
        node = node->next;
    return node;
}

// Each step may push frames, and hear of their errors in place of its own: a page goes on behind a step that has failed
// when the error's handler comes back.
class content_runner {
public:
    // The runner keeps references to the frame and the state and owns neither, so both must stay
    // where they are as long as it is in use.
    content_runner(cont_frame& own, pdf_exec_state& run_state)
        : frame(own), ctx(own.ctx), state(run_state), doc(*state.document) {}

    // This is a plain function that picks the task at once, so state.kind must be set before it is
    // called. Groups and plain streams share run_form.
    ps_task run() {
        switch (state.kind) {
        case content_kind::page:
            return run_page();
        case content_kind::annotation:
            return run_annotations();
        case content_kind::group:
        case content_kind::stream:
            break;
        }
        return run_form();
    }

private:
    using step = ps_step;

    ps_task run_page() {
        // The order matters: the answers about transparency decide whether ask_colour still has to
        // ask, and set_up_chain comes before save_page so that the compositor outlasts the state
        // each pass throws away.
        co_await step(ask_transparency());
        co_await step(ask_colour());
        co_await step(set_up_chain());
        co_await step(prepare_resources());
        co_await step(save_page());
        // The body runs at least once. ask_another_pass clears the flag and sets it only if a
        // device wants the page again.
        for (bool is_wanted = true; is_wanted;) {
            // The group of a page that is composited holds its annotations, too.
            if (doc.composited)
                co_await step(pdf_group_begin_push(ctx, state, state.page_group));
            co_await step(set_up_page());
            if (!doc.composited)
                co_await step(pdf_group_begin_push(ctx, state, state.page_group));
            co_await run_stream(&content_runner::open_stream);
            if (!doc.composited)
                co_await step(pdf_group_end_push(ctx, state));
            if (state.flags & exec_page_dictionary) {
                // Ends the gs_push of set_up_page, so that annotations don't see the scale and
                // clip made for the page's contents.
                co_await step(gs_pop(ctx));
                co_await step(pdf_annotations_push(ctx, state));
            }
            if (doc.composited)
                co_await step(pdf_group_end_push(ctx, state));
            // Goes back to the graphics state from before the pass. The devices of
            // push_page_devices go with it, so another pass must push them anew.
            co_await step(gs_pop(ctx));
            co_await step(ask_another_pass(is_wanted));
        }
        co_await step(finish_page());
    }

    ps_task run_form() {
        co_await step(set_up_chain());
        co_await step(prepare_resources());
        if (state.kind == content_kind::group) {
            // With a backdrop there are two groups: the outer one takes the painted backdrop, and
            // paint_backdrop opens an inner one for the contents. Below, the inner one must end
            // first.
            co_await step(pdf_group_begin_push(ctx, state, state.group));
            if (state.has_backdrop)
                co_await step(paint_backdrop());
            co_await step(tell_group_object());
        }
        // The matrix, the clip and the optional content device of the form all come after this, so
        // the one gs_pop behind the stream removes them together.
        co_await step(gs_push(ctx));
        co_await step(pdf_optional_content_begin(ctx, state));
        co_await step(clip_form());
        co_await run_stream(&content_runner::filter_form);
        co_await step(gs_pop(ctx));
        if (state.has_backdrop)
            co_await step(accepted(dev_ask<control::group_end>(ctx, no_mask)));
        if (state.kind == content_kind::group)
            co_await step(pdf_group_end_push(ctx, state));
    }

    ps_task run_annotations() {
        co_await step(ask_colour());
        const auto* list = state.annotation_list.get().as<ps_array>();
        // The index is kept in the state because that is all pdf_annotation_setup gets to tell
        // which entry is meant.
        for (; static_cast<uint32_t>(state.content_index) < list->length; ++state.content_index) {
            const rip_status found = pdf_annotation_setup(ctx, state);
            if (failed(found))
                co_await step(pdf_tolerate(ctx, found, loss_annotation));
            // A tolerated failure, or an entry without an appearance stream, costs only this
            // annotation. The loop goes on with the next.
            if (failed(found) || !pdf_is_stream(state.appearance))
                continue;
            co_await step(prepare_resources());
            pdf_plain_lines(ctx);
            // Each appearance starts from the defaults, so nothing that the previous one has set
            // shows up in it.
            co_await step(pdf_gstate_reset(ctx, *state.gs));
            co_await run_stream(&content_runner::open_stream);
            // Released here and not only at the end, as the next annotation brings its own. The
            // null keeps exec_state_release from giving them back a second time.
            pdf_resources_release(ctx, std::exchange(state.resources, nullptr));
            co_await step(gs_restore_to(ctx, nullptr, saved_kind::replay));
            if (state.flags & exec_appearance_list)
                co_await step(dev_ask<control::annotation_end>(ctx));
        }
    }

    // Runs the stream that `open` opens. If it can't be read, all that was set up for it is taken down as usual.
    ps_task run_stream(rip_status (content_runner::*open)()) {
        // Marked before anything is opened, so that the clean-up finds the right depth even if
        // opening fails. On a page the save object already lies below this mark and survives.
        state.at_start = {ps_operand_count(ctx), ctx->gs->save_counts};
        const rip_status opened = co_await step((this->*open)());
        // Only ok means that there is a file to read. Any other status that gets here, such as the
        // handled of without_stream, skips the tokens but not the clean-up.
        if (opened == rip_status::ok) {
            begin_tokens();
            // A status other than ok here means that an operator has pushed frames. Once they are
            // done, the stream is read on from where it stopped.
            while (co_await step(run_operators()) != rip_status::ok)
                ;
        }
        co_await step(pdf_text_end(ctx, state));
        while (co_await step(pdf_unwind_to(ctx, state.at_start)) == rip_status::again)
            ;
        co_await step(end_stream());
    }

    bool is_page() const { return state.kind == content_kind::page; }
    bool is_annotation() const { return state.kind == content_kind::annotation; }

    // ----- setting up

    rip_status tell_group_object() {
        // Numbers below 1 don't belong to an object of the file, so there is nothing to tell.
        if (state.stream_object <= 0)
            return rip_status::ok;
        int32_t object[] = {state.stream_object, state.stream_generation};
        return accepted(dev_ask<control::group_object>(ctx, object));
    }

    rip_status ask_transparency() {
        doc.flags &= ~uint32_t{pdf_transparent};
        int32_t answer = 0;
        RETURN_IF_FAILED(ask<control::raster_page>(answer));
        // Composited needs both: a document that may use transparency and a chain that renders the
        // page as a raster. Devices kept for transparency are enough for the flag below, but not
        // for this.
        doc.composited = doc.may_be_transparent && answer;
        if (!doc.composited && !doc.transparency_devices)
            return rip_status::ok;
        doc.flags |= pdf_transparent;
        answer = 0;
        if (rip_status status = ask<control::colour_capability>(answer); failed(status) || !answer)
            return status;
        // Set to 0 before each question, so that a chain that writes no answer counts as a no.
        // Both flags are set only if both answers are yes.
        answer = 0;
        if (rip_status status = ask<control::icc_for_cie>(answer); failed(status) || !answer)
            return status;
        state.flags |= exec_device_takes_icc | exec_device_takes_cie;
        return rip_status::ok;
    }

    rip_status ask_colour() {
        // For a transparent page ask_transparency has settled the flags. In the other cases each
        // flag follows its own answer, so one may be set without the other.
        if (!doc.transparent() || is_annotation()) {
            int32_t icc = 0, cie = 0;
            RETURN_IF_FAILED(ask<control::colour_capability>(icc));
            RETURN_IF_FAILED(ask<control::icc_for_cie>(cie));
            state.flags &= ~(exec_device_takes_icc | exec_device_takes_cie);
            if (icc)
                state.flags |= exec_device_takes_icc;
            if (cie)
                state.flags |= exec_device_takes_cie;
        }
        return is_page() && ctx->params.install_pdfx_dest_output_profile && state.flags & exec_device_takes_icc
                   ? install_output_intent()
                   : rip_status::ok;
    }

    template<control question> rip_status ask(int32_t& answer) { return accepted(dev_ask<question>(ctx, answer)); }

    // The profile that a PDF/X file was made for.
    rip_status install_output_intent() {
        const auto* trailer = doc.trailer.as<ps_dict>();
        const ps_holder info(ctx, pdf_dict_get_resolved(ctx, &doc, trailer, "Info"_n));
        const ps_holder root(ctx, pdf_dict_get_resolved(ctx, &doc, trailer, "Root"_n));
        // Without both dictionaries and a GTS_PDFXVersion entry in Info the file doesn't claim to
        // be PDF/X, and the device keeps its default profile.
        if (!ps_is_dict(info.get()) || !ps_is_dict(root.get()))
            return rip_status::ok;
        const ps_value version = ps_dict_get(info.get().as<ps_dict>(), "GTS_PDFXVersion"_n);
        if (version == ps_no_value || version.is_null())
            return rip_status::ok;
        const ps_holder intents(ctx, pdf_dict_get_resolved(ctx, &doc, root.get().as<ps_dict>(), "OutputIntents"_n));
        if (!ps_is_array(intents.get()))
            return rip_status::ok;
        for (ps_value item : *intents.get().as<ps_array>()) {
            const ps_holder intent(ctx, pdf_resolve(ctx, &doc, item));
            if (!ps_is_dict(intent.get()))
                continue;
            const auto* dict = intent.get().as<ps_dict>();
            const ps_holder kind(ctx, pdf_dict_get_resolved(ctx, &doc, dict, "S"_n));
            const ps_holder profile(ctx, pdf_dict_get_resolved(ctx, &doc, dict, "DestOutputProfile"_n));
            int64_t components;
            // The first intent of the right kind that has a profile stream and an integer N
            // decides. Those that fail these tests are passed over, without an error.
            if (!(kind.get() == "GTS_PDFX"_n) || !pdf_is_stream(profile.get()))
                continue;
            auto* stream = profile.get().as<pdf_stream>();
            const ps_holder n(ctx, pdf_dict_get_resolved(ctx, &doc, stream->dictionary, "N"_n));
            if (!ps_get_integer(n.get(), &components))
                continue;
            const ps_holder data(ctx, pdf_stream_read_all(ctx, &doc, stream, 0, 0));
            if (!ps_is_string(data.get()))
                return data.get().status();
            const auto* bytes = data.get().as<ps_string>();
            // The request points into the bytes that data holds, so data must outlive both
            // questions below. The index starts at -1, and only a device that accepts the profile
            // sets it to 1 or more.
            icc_registration request{bytes->bytes, static_cast<int32_t>(bytes->length),
                                     static_cast<int32_t>(components), -1};
            if (rip_status status = accepted(dev_ask<control::icc_register>(ctx, request));
                failed(status) || request.index < 1)
                return status;
            return accepted(dev_ask<control::icc_make_default>(ctx, request));
        }
        return rip_status::ok;
    }

    rip_status prepare_resources() {
        // Without a resource dictionary there may still be default colour spaces, so these are
        // loaded on either path.
        return state.resources && ps_is_dict(state.resources->dictionary) ? pdf_resources_prepare_push(ctx, state)
                                                                          : pdf_default_spaces_load(ctx, state);
    }

    rip_status set_up_chain() {
        RETURN_IF_FAILED(pdf_ask_reports(ctx, state));
        if (!is_page() || !doc.transparency_devices)
            return rip_status::ok;
        const dev_class& transparency = *doc.transparency_devices.compositor;
        // If the chain has a list boundary, the compositor goes behind it. Otherwise it goes to
        // the front and the flag is set, without which ask_another_pass never asks for a second
        // pass.
        if (dev_node* boundary = find_device(ctx, dev_list_boundary))
            return dev_push_before(ctx, transparency, boundary->next);
        RETURN_IF_FAILED(dev_push(ctx, transparency));
        state.flags |= exec_compositor_in_front;
        return rip_status::ok;
    }

    rip_status save_page() {
        const ps_value save = vm_save(ctx);
        if (save.is_error())
            return save.status();
        // The save waits on the operand stack until finish_page looks for it there. If it can't be
        // pushed, nothing else owns it.
        if (rip_status status = ps_push(ctx, save); failed(status)) {
            ps_unref(ctx, save);
            return status;
        }
        // Set only once the save is on the stack, as finish_page takes this flag to mean that
        // there is a page to take down.
        state.started = true;
        RETURN_IF_FAILED(push_page_devices());
        return state.reports.page_begin ? accepted(dev_ask<control::content_page_begin>(ctx)) : rip_status::ok;
    }

    rip_status push_page_devices() {
        if (doc.transparency_devices) {
            RETURN_IF_FAILED(dev_push(ctx, *doc.transparency_devices.front));
            // One device goes to the front of the whole chain, the other directly in front of the
            // boundary, if there is one.
            if (dev_node* boundary = find_device(ctx, dev_list_boundary))
                RETURN_IF_FAILED(dev_push_before(ctx, *doc.transparency_devices.in_front_of_list, boundary));
        }
        return pdf_optional_content_begin(ctx, state);
    }

    rip_status set_up_page() {
        // The extra level is needed only when annotations follow. run_page pops it under the same
        // flag, so the two tests must agree.
        if (state.flags & exec_page_dictionary)
            RETURN_IF_FAILED(gs_push(ctx));
        pdf_plain_lines(ctx);
        // Scaled before the clip is set, so that the page's box is measured in the page's own
        // units: with a user unit of 2 a box 100 wide covers 200 default units.
        gs_scale_ctm(ctx, state.user_unit, state.user_unit);
        return accepted(pdf_page_clip(ctx, &doc, state.page_number));
    }

    // ----- forms

    // What the mask shows goes into a group of its own, as blend modes don't see the backdrop.
    rip_status paint_backdrop() {
        RETURN_IF_FAILED(pdf_transparency_state_flush(ctx, state, pdf_paints::fill));
        // Fills the whole clip area with the current fill colour, which the flush has just made
        // known to the devices. Without a clip nothing is painted, but the inner group is opened
        // all the same.
        if (ctx->gs->clip)
            RETURN_IF_FAILED(send_filled_path(ctx, ctx->gs->clip, fill_rule::nonzero));
        // A new group begins, so what was sent before no longer counts as known.
        state.sent_any = false;
        tr_group_params group{.flags = tr_group_isolated};
        return accepted(dev_ask<control::group_begin>(ctx, group));
    }

    rip_status clip_form() {
        float matrix[6], box[4];
        // A missing matrix, or one that isn't six numbers, leaves the coordinate system as it is.
        // The product puts the form's matrix in front of the current one, so it must come before
        // the box, which is given in form space.
        if (ps_get_float_array(state.form_matrix, matrix, 6)) {
            rip_matrix product;
            mtx_concat(product, {matrix[0], matrix[1], matrix[2], matrix[3], matrix[4], matrix[5]}, ctx->gs->ctm);
            gs_set_ctm(ctx, product);
        }
        if (ps_is_array(state.form_bbox))
            RETURN_IF_FAILED(ps_get_float_array(state.form_bbox, box, 4)
                                 ? pdf_clip_to_box(ctx, box)
                                 : pdf_tolerate(ctx, rip_status::typecheck, loss_setting));
        return rip_status::ok;
    }

    rip_status filter_form() {
        // A filter that yields an image can't yield operators, so the form is treated as
        // unreadable.
        if (pdf_filter_makes_image(state.filter))
            return without_stream(rip_status::typecheck);
        const ps_value decoded = pdf_filters_apply(ctx, &doc, state.content_file, state.filter, state.decode_parms);
        if (decoded.is_error())
            return without_stream(decoded.status());
        // Replaced only on success. After an error the state still has the undecoded file, which
        // is released with it.
        state.content_file = decoded;
        return rip_status::ok;
    }

    // ----- the stream

    rip_status without_stream(rip_status reason) {
        const rip_status status = pdf_tolerate(ctx, reason, loss_content);
        // The status handled tells run_stream that there is nothing to read while its clean-up
        // still has to run. An error that isn't tolerated goes through unchanged.
        return failed(status) ? status : rip_status::handled;
    }

    rip_status open_stream() {
        // Not an error: a page whose content isn't wanted takes the same way round the tokens, so
        // its annotations and its end still follow.
        if (is_page() && state.flags & exec_skip_content)
            return without_stream(rip_status::ok);
        const ps_value content = is_annotation() ? state.appearance.get() : state.contents.get();
        // This stays the result if the content is neither an array, a string nor a stream.
        ps_value file = rip_status::typecheck;
        if (ps_is_array(content)) {
            file = pdf_contents_open(ctx, &doc, content.as<ps_array>());
        } else if (ps_is_string(content)) {
            file = file_from_data_source(ctx, ps_ref(content), false);
        } else if (pdf_is_stream(content)) {
            auto* stream = content.as<pdf_stream>();
            state.stream_object = stream->number;
            file = pdf_content_stream_open(ctx, &doc, stream);
        }
        if (!ps_is_file(file))
            return without_stream(file.is_error() ? file.status() : rip_status::ioerror);
        ps_replace(ctx, state.content_file, file);
        return rip_status::ok;
    }

    void begin_tokens() {
        state.reported_operators = 0;
        state.lost_part_end = false;
        pdf_note_part(ctx, state);
        // Patterns are placed relative to the coordinate system at the start of the stream, so it
        // is kept before any cm can change it.
        state.pattern_ctm = ctx->gs->ctm;
        for (size_t i = 0; i < state.pattern_transfer.size(); ++i)
            ps_replace(ctx, state.pattern_transfer[i],
                       ps_ref(state.gs->transfer_waits ? state.gs->waiting_transfer[i] : ctx->gs->transfer[i]));
    }

    // While the frames of an operator run, this one catches their errors.
    rip_status run_operators() {
        const ps_value last = std::exchange(state.running_operator, rip_status::ok);
        // If this frame was set to catch errors and the flag is gone on return, an error has come
        // up in the operator's frames and was delivered here. If the flag is still there, they
        // ended normally. Without repair it is never set, hence the last test.
        const bool caught = last && !(frame.flags & frame_catches) && ctx->params.repair_broken_pdf;
        frame.flags &= ~uint32_t{frame_catches};
        if (caught)
            RETURN_IF_FAILED(pdf_operator_failed(ctx, state, last, std::exchange(ctx->last_error, rip_status::ok)));
        const rip_status status = run_tokens(ctx, state);
        // Only an operator that has left frames behind needs this. Its name is in running_operator
        // until the next call takes it.
        if (status != rip_status::ok && state.running_operator && ctx->params.repair_broken_pdf)
            frame.flags |= frame_catches;
        return status;
    }

    // What the stream has left open ends with it.
    rip_status end_stream() {
        // Each marked content sequence that was never closed gets its EMC, so that begin and end
        // reports balance for the devices.
        for (; state.open_marks > 0; --state.open_marks)
            RETURN_IF_FAILED(pdf_tell_marked(ctx, state, {"EMC"_n, ps_no_value, ps_no_value}));
        // The stream that called this one goes on with its own mode, and a stream without a parent
        // goes back to the default.
        const ps_value black_point = state.parent ? state.parent->gs->black_point_compensation : "Default"_n;
        RETURN_IF_FAILED(pdf_black_point_set(ctx, *state.gs, black_point));
        // Back to the lowest level, whatever number of q were left without a Q. Contents move as
        // in end_lost_part.
        while (pdf_gstate* saved = state.gs->saved) {
            pdf_gstate_release(ctx, *state.gs);
            *state.gs = *saved;
            mem_delete(ctx, saved);
        }
        // Written again because the restored levels have brought their own value, while the
        // devices were already told the new one above.
        state.gs->black_point_compensation = black_point;
        state.text_object = {};
        ps_replace(ctx, state.content_file, rip_status::ok);
        state.patterns = {};
        return rip_status::ok;
    }

    // ----- the end of a page

    rip_status ask_another_pass(bool& is_wanted) {
        is_wanted = false;
        // Where the compositor sits behind a boundary, or there is none, one pass is all.
        if (!(state.flags & exec_compositor_in_front))
            return rip_status::ok;
        int32_t answer = 0;
        if (const rip_status status = ask<control::another_page_pass>(answer); status != rip_status::ok) {
            // The answer to this is dropped on purpose, so that the caller gets the first error.
            static_cast<void>(dev_ask<control::page_start>(ctx, 0));
            return status;
        }
        if (!answer)
            return rip_status::ok;
        is_wanted = true;
        ctx->pdf->cycles = 0; // Each pass leaves out the same as the one before.
        RETURN_IF_FAILED(pdf_gstate_reset(ctx, *state.gs));
        return push_page_devices(); // They went with the state that the last pass has left.
    }

    rip_status finish_page() {
        // Nothing to take down if save_page didn't get as far as the save. Clearing the flag keeps
        // this from happening twice.
        if (!std::exchange(state.started, false))
            return rip_status::ok;
        if (state.reports.page_end)
            RETURN_IF_FAILED(accepted(dev_ask<control::content_page_end>(ctx)));
        // The state and the font cache may refer to objects made since the save, so they let go of
        // them before memory is restored.
        RETURN_IF_FAILED(pdf_gstate_reset(ctx, *state.gs));
        pdf_font_cache_purge(state);
        // Operands the page has left lie above the save and are thrown away to reach it. If the
        // stack runs empty first, there is nothing to restore.
        while (ps_has_operands(ctx, 1) && !ctx->op->is_object(type_save))
            ps_pop(ctx);
        if (!ps_has_operands(ctx, 1))
            return rip_status::ok;
        // The value is taken off the stack together with its reference, which the holder gives
        // back at the end.
        const ps_holder save(ctx, *ctx->op--);
        return vm_restore_push(ctx, save.get().as<ps_save>());
    }

    cont_frame& frame;
    rip_context* ctx;
    pdf_exec_state& state;
    pdf_document& doc;
};

// The local area of an "@PDFfileexec" frame.
struct content_frame {
    // The order of the members matters: the runner refers to the state and the loop runs the
    // runner's task, so each must be made after the one it needs. For the same reason the frame
    // must not be moved once it is built.
    rip_context* ctx;
    pdf_exec_state state;
    content_runner runner;
    ps_task_loop loop;

    content_frame(cont_frame& frame, const pdf_exec_state& begun)
        : ctx(frame.ctx), state(begun), runner(frame, state), loop(runner.run()) {}
    // Runs when the frame goes, whether its task has ended or was broken off, so this is the one
    // place that surely gives back what the state holds.
    ~content_frame() { exec_state_release(ctx, state); }

    ps_value run(cont_frame&) { return loop.run(); }
};

} // namespace

// Returns the state inside the new frame, for the caller to fill in, or null if there is no
// memory. The pointer is good only as long as the frame is on the stack.
pdf_exec_state* pdf_exec_push(rip_context* ctx, content_kind kind, pdf_document* doc) {
    // Allocated before the frame, as that leaves only one thing to undo if the frame fails. After
    // both exist, the frame's destructor owns gs.
    auto* gs = mem_new<pdf_gstate>(ctx);
    if (!gs)
        return nullptr;
    cont_frame* frame = ps_push_continuation(ctx, frame_run_of<content_frame>, frame_cleanup_of<content_frame>, 0,
                                             "@PDFfileexec"_n, sizeof(content_frame));
    if (!frame) {
        mem_delete(ctx, gs);
        return nullptr;
    }
    pdf_exec_state state;
    state.kind = kind;
    state.gs = gs;
    state.parent = ctx->pdf->current;
    state.vm_mode = ctx->vm_mode;
    state.document = ps_share(ctx, doc);
    const bool lenient = ctx->params.repair_broken_pdf || std::getenv("D_ALLOWGRAPHICSINTEXTOBJECTS");
    state.flags = lenient ? 0U : uint32_t{exec_strict_text};
    // Read before pdf_set_syntax below changes them, and put back by exec_state_release.
    state.saved_ignore_dos_chars = ctx->params.ignore_dos_chars;
    state.saved_object_format = ctx->object_format;
    if (kind == content_kind::page || kind == content_kind::annotation)
        pdf_set_syntax(ctx, false, 0);
    // The kind must be in state by now, because the constructor already chooses the task by it.
    // The frame has its own copy, and from here on only that one counts.
    ctx->pdf->current = &(new (frame->local()) content_frame(*frame, state))->state;
    ctx->in_pdf_job = true;
    return ctx->pdf->current;
}

// ----- the folder's record

static rip_status pdf_create(rip_context* ctx) {
    ctx->pdf = mem_new<pdf_globals>(ctx);
    return ctx->pdf ? rip_status::ok : rip_status::VMerror;
}

static void pdf_destroy(rip_context* ctx) {
    // There is nothing to give back if pdf_create failed. The operator index hangs on the globals,
    // so it goes before them.
    if (!ctx->pdf)
        return;
    mem_delete(ctx, ctx->pdf->operators);
    mem_delete(ctx, std::exchange(ctx->pdf, nullptr));
}

const rip_module pdf_module = {"pdf", pdf_create, nullptr, pdf_destroy};

} // namespace rip
