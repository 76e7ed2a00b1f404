// The operator `pdfmark`: its operands, its table, and the marks that build named objects.
#include "rip/distiller/document/document.h"

#include "rip/distiller/device/device.h"
#include "rip/distiller/job/job.h"
#include "rip/distiller/writer/security.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/file.h"
#include "rip/kernel/losses.h"
#include "rip/kernel/shortage.h"
#include "rip/kernel/stackops.h"

#include <algorithm>

namespace rip {
namespace {

// This bounds the index at which put_elements starts, not the resulting length: index 1048576 is
// still accepted, and the elements put there come on top of it.
constexpr int64_t longest_array = 1 << 20;

// The part of the job's state that the marks share. It gives dist_value_from and copy_operands the
// objects behind names, holds the bytes of file operands between runs of file_mark_frame, and
// remembers whether a DOCINFO has counted.
struct named_objects final : dist_name_resolver {
    explicit named_objects(dist_state& owner) : state(owner) {}

    dist_state& state;
    // The 1 is a count, so there is one empty map from the start. pdfmark_namespace keeps at least
    // one, which is what lets the other methods call back() without a test.
    std::vector<std::map<std::string, dist_object*, std::less<>>> namespaces{1};
    std::map<int, std::vector<uint8_t>> file_operands; // The keys are their depths on the stack.
    bool has_info = false;

    // A name may be used before it is defined.
    dist_object& find_or_create(std::string_view name) {
        // This is a reference into the map, so a new name gets a null entry that the assignment
        // below fills. Only the innermost namespace is searched; equal names further out stay
        // hidden until it is popped.
        dist_object*& object = namespaces.back()[std::string(name)];
        if (!object)
            object = &dist_obj_new(state);
        return *object;
    }

    rip_status resolve(std::string_view name, dist_value& result) override {
        // Names that dist_obj_find knows win over those in the namespaces. Such an object may have
        // no value yet; it becomes a dictionary here because get_target answers undefined for a
        // null value, and a PUT to it would fail.
        dist_object* own = dist_obj_find(state, name);
        if (own && !own->written && own->value.is_null())
            own->dict();
        result = own ? *own : find_or_create(name);
        return rip_status::ok;
    }
};

// Returns the object that the first of `count` operands names, if it can still be changed.
rip_status get_target(const dist_mark& mark, size_t count, dist_object*& target) {
    // The count must match exactly, so the callers can index their operands without further tests.
    if (mark.operands.size() != count)
        return rip_status::rangecheck;
    target = mark.operands[0].object();
    if (!target)
        return rip_status::typecheck;
    // A null value means that the name has been used but not defined yet, since find_or_create
    // makes the object at the first use.
    return target->written || target->value.is_null() ? rip_status::undefined : rip_status::ok;
}

// With the operands /_objdef {a} /type /array this gives the object called a an empty array.
// References made earlier already lead to that object, so they need no repair. A type other than
// the three handled here is accepted and leaves the object without a value.
rip_status pdfmark_obj(dist_mark& mark) {
    dist_dict pairs;
    if (failed(mark.pairs(pairs)) || mark.object_name().empty() || !pairs.has("type"))
        return rip_status::rangecheck;
    dist_object& object = mark.state.part<named_objects>().find_or_create(mark.object_name());
    const dist_value& type = pairs.get("type");
    const bool fresh = object.value.is_null();
    // What has been written can't change any more, and an array or dictionary can't become a
    // stream. Defining a stream again passes this test.
    if (object.written || (type.is_name("stream") && !fresh && !object.stream))
        return rip_status::rangecheck;
    if (type.is_name("stream")) {
        object.dict();
        dist_obj_begin_stream(mark.state, object);
    } else if (type.is_name("array") || type.is_name("dict")) {
        const bool is_array = type.is_name("array");
        // Only a fresh object gets an empty value. Defining it again with the same type keeps what
        // PUT and APPEND have stored; a different type is a typecheck.
        if (fresh)
            object.value = is_array ? dist_value(dist_array()) : dist_dict();
        else if (is_array != (object.value.as<dist_array>() != nullptr))
            return rip_status::typecheck;
    }
    return rip_status::ok;
}

// The common end of PUT with an index and of PUTINTERVAL. A null `elements` stands for an operand
// that is no array and is reported as typecheck, so callers pass the result of as() unchecked.
rip_status put_elements(dist_object& target, const dist_value& index, const dist_array* elements) {
    dist_array* array = target.value.as<dist_array>();
    const int64_t* at = index.as<int64_t>();
    if (!array || !at || !elements)
        return rip_status::typecheck;
    // Both bounds are tested before the index is cast to size_t, where a negative one would turn
    // into a huge length.
    if (*at < 0 || *at > longest_array)
        return *at < 0 ? rip_status::rangecheck : rip_status::limitcheck;
    // The array grows when needed but never shrinks. With 2 elements, index 5 and 3 new ones it
    // gets max(2, 8) = 8, and places 2 to 4 hold default values. The iterator for the copy is
    // taken afterwards, because growing may move the elements.
    array->resize(std::max(array->size(), static_cast<size_t>(*at) + elements->size()));
    std::ranges::copy(*elements, array->begin() + *at);
    return rip_status::ok;
}

rip_status pdfmark_put(dist_mark& mark) {
    dist_object* target = nullptr;
    // Three operands are an array, an index and a value; two are a dictionary or stream and what
    // to add. For any other count get_target is asked for 2 and answers rangecheck.
    const bool indexed = mark.operands.size() == 3;
    RETURN_IF_FAILED(get_target(mark, indexed ? 3 : 2, target));
    // An array needs the index, and nothing else may have one.
    if (indexed != (target->value.as<dist_array>() != nullptr))
        return rip_status::rangecheck;
    const dist_value& operand = mark.operands[1];
    if (indexed) {
        // The value is wrapped so that it stays one element: an array put here is nested, while
        // PUTINTERVAL would spread it out.
        const dist_array one(1, mark.operands[2]);
        return put_elements(*target, operand, &one);
    }
    // A dictionary is tried first, so for a stream it adds to the stream's dictionary, whereas a
    // string adds to its data. The contents of a file operand arrive here as a string too, made by
    // copy_operands.
    if (const dist_dict* entries = operand.as<dist_dict>())
        target->dict().merge(*entries);
    else if (target->stream && operand.as<dist_string>())
        target->stream->write(operand.text());
    else
        return rip_status::typecheck;
    return rip_status::ok;
}

rip_status pdfmark_putinterval(dist_mark& mark) {
    dist_object* target = nullptr;
    RETURN_IF_FAILED(get_target(mark, 3, target));
    return put_elements(*target, mark.operands[1], mark.operands[2].as<dist_array>());
}

rip_status pdfmark_append(dist_mark& mark) {
    dist_object* target = nullptr;
    RETURN_IF_FAILED(get_target(mark, 2, target));
    if (!target->value.as<dist_array>())
        return rip_status::typecheck;
    // The operand becomes one element even if it is an array itself.
    target->array().push_back(mark.operands[1]);
    return rip_status::ok;
}

// A page that the document includes has metadata of its own. Whoever runs such a page may say so by PageDepth.
bool is_in_included_page(dist_state& state) {
    // A PageDepth that is no integer, or is 0, says nothing, and then the state of the DSC
    // comments alone decides.
    const ps_value depth = dist_ps_get(state.ctx, dist_system_dict(state.ctx, "QuorinDict"), "PageDepth");
    return dist_dsc_in_embedded_document(state) || (depth.is_int() && depth.integer() >= 1);
}

// The dictionary may still be added to, so the stream is written at the end of the job.
rip_status pdfmark_close(dist_mark& mark) {
    dist_object* target = nullptr;
    RETURN_IF_FAILED(get_target(mark, 1, target));
    // Nothing is closed here. PUT doesn't look at the outcome of its writes to the stream, so this
    // is where a job gets to know of a failure.
    return target->stream ? target->stream->status() : rip_status::typecheck;
}

rip_status pdfmark_metadata(dist_mark& mark) {
    dist_object& catalog = dist_catalog_obj(mark.state);
    // A mark that doesn't fit is passed over without an error or a warning. The first operand has
    // to be the catalog object itself, which is compared by address.
    if (mark.operands.size() != 2 || mark.operands[0].object() != &catalog || is_in_included_page(mark.state))
        return rip_status::ok;
    // Unlike DOCINFO, the last mark counts: a later packet replaces the entry. finish_document
    // looks at it when the job ends.
    if (dist_object* packet = mark.operands[1].object(); packet && packet->stream)
        catalog.dict()["Metadata"] = packet;
    return rip_status::ok;
}

// Only the first one that is right counts: later ones come from pictures that the document includes. Where mistakes are
// forgiven, an entry of a wrong type costs no other.
rip_status pdfmark_docinfo(dist_mark& mark) {
    named_objects& names = mark.state.part<named_objects>();
    if (names.has_info)
        return rip_status::ok;
    // `pairs` holds all entries and `info` those with text values, so a difference in size shows
    // that some were left out.
    dist_dict pairs, info;
    RETURN_IF_FAILED(mark.pairs(pairs));
    for (const auto& [key, value] : pairs)
        if (value.as<dist_string>() || value.as<dist_name>())
            info.append(key, value);
    const rip_status status = info.size() == pairs.size() ? rip_status::ok : rip_status::typecheck;
    // With three entries of which one is an integer, a job for reading goes on with the other two
    // and still returns typecheck, which run_mark turns into a warning. In other jobs nothing is
    // stored. If no entry is usable, has_info stays false and a later DOCINFO can still count.
    if (failed(status) && (info.empty() || !dist_is_for_reading(mark.state.ctx)))
        return status;
    names.has_info = true;
    dist_info_obj(mark.state).dict().merge(info);
    return status;
}

// This serves PAGE and PAGES.
rip_status pdfmark_page(dist_mark& mark) {
    // CropBox is the one key that has an effect; other keys are accepted and ignored.
    dist_dict pairs;
    RETURN_IF_FAILED(mark.pairs(pairs));
    if (!pairs.has("CropBox"))
        return rip_status::ok;
    const std::optional<std::array<float, 4>> numbers = dist_four_numbers(pairs.get("CropBox"));
    if (!numbers)
        return rip_status::typecheck;
    const auto [x0, y0, x1, y1] = *numbers;
    const dist_box box{x0, y0, x1, y1};
    dist_state& state = mark.state;
    // PAGES reaches crop_box only while it equals next_crop_box, so it doesn't override a box that
    // PAGE has set: after PAGE with 0 0 80 80, a PAGES with 0 0 50 50 changes next_crop_box alone.
    // The comparison has to come before next_crop_box is assigned.
    if (mark.kind == "PAGE" || state.crop_box == state.next_crop_box)
        state.crop_box = box;
    if (mark.kind == "PAGES")
        state.next_crop_box = box;
    return rip_status::ok;
}

rip_status pdfmark_namespace(dist_mark& mark) {
    // Popping forgets the names, not the objects, so references already made stay valid. A pop
    // without a push does nothing, which keeps the first namespace.
    auto& namespaces = mark.state.part<named_objects>().namespaces;
    if (mark.kind == "NamespacePush")
        namespaces.emplace_back();
    else if (namespaces.size() > 1)
        namespaces.pop_back();
    return rip_status::ok;
}

rip_status pdfmark_not_implemented(dist_mark& mark) {
    rip_warn(mark.state.ctx, "/" + mark.kind + " pdfmark ignored: Not implemented");
    // run_mark comes here without copying the operands, so pdfmark_struct_mark gets a mark whose
    // operand list is empty.
    return mark.kind == "StBMC" || mark.kind == "StBDC" ? pdfmark_struct_mark(mark) : rip_status::ok;
}

// The names are matched with their case. Where several kinds share a function, it tells them apart
// by mark.kind. A kind that is missing here is looked up in structure_marks and otherwise ignored
// with a warning.
const std::map<std::string_view, rip_status (*)(dist_mark&)> pdfmark_table = {
    {"ANN", pdfmark_annotation},
    {"APPEND", pdfmark_append},
    {"ARTICLE", pdfmark_article},
    {"BDC", pdfmark_marked_content},
    {"BMC", pdfmark_marked_content},
    {"BP", pdfmark_bp},
    {"CLOSE", pdfmark_close},
    {"DEST", pdfmark_dest},
    {"DOCINFO", pdfmark_docinfo},
    {"DOCVIEW", pdfmark_docview},
    {"DP", pdfmark_marked_content},
    {"EMBED", pdfmark_embed},
    {"EMC", pdfmark_emc},
    {"EP", pdfmark_ep},
    {"LNK", pdfmark_annotation},
    {"MP", pdfmark_marked_content},
    {"Metadata", pdfmark_metadata},
    {"NI", pdfmark_ni},
    {"NamespacePop", pdfmark_namespace},
    {"NamespacePush", pdfmark_namespace},
    {"OBJ", pdfmark_obj},
    {"OUT", pdfmark_outline},
    {"PAGE", pdfmark_page},
    {"PAGELABEL", pdfmark_pagelabel},
    {"PAGES", pdfmark_page},
    {"PS", pdfmark_ps},
    {"PUT", pdfmark_put},
    {"PUTINTERVAL", pdfmark_putinterval},
    {"SP", pdfmark_sp},
    {"SetTransparency", pdfmark_set_transparency},
};

// For these kinds run_mark neither converts nor checks the operands, but it still takes them off
// the stack.
constexpr std::string_view structure_marks[] = {"StAttr",     "StBDC",     "StBMC",  "StBookmarkRoot", "StClassMap",
                                                "StOBJ",      "StPNE",     "StPop",  "StPopAll",       "StPush",
                                                "StRetrieve", "StRoleMap", "StStore"};

// Finds how far the mark lies below the top of the stack.
rip_status find_mark(rip_context* ctx, int& depth) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ctx->op->is_name())
        return rip_status::typecheck;
    // The depth counts the kind too. For mark /a 1 /ANN it is 3: the operands lie at depths 2 and
    // 1, and run_mark pops 4 objects.
    depth = ps_count_to_mark(ctx);
    return depth < 0 ? rip_status::unmatchedmark : rip_status::ok;
}

// Returns the name in a procedure like {Form1}, or no value. Programs that make up names may leave them literal there.
ps_value name_in(ps_value operand) {
    if (!ps_is_array(operand) || !operand.object()->executable())
        return ps_no_value;
    const ps_array& elements = *operand.as<ps_array>();
    // A procedure with more than one element is no name but an ordinary value.
    return elements.length == 1 && elements.items[0].is_name() ? elements.items[0].literal() : ps_no_value;
}

// Turns the stack's operands into values, from the deepest up, so they keep the order in which the
// job gave them. The stack itself isn't changed, which leaves the operands in place should the
// mark fail.
rip_status copy_operands(dist_mark& mark, int mark_depth) {
    rip_context* ctx = mark.state.ctx;
    named_objects& names = mark.state.part<named_objects>();
    // The bytes are taken out at once, so that none remain for a later mark if a conversion below
    // fails.
    auto files = std::exchange(names.file_operands, {});
    for (int depth = mark_depth - 1; depth > 0; --depth) {
        const ps_value operand = ctx->op[-depth];
        // Keys stand at even places, so an odd count means that the value of the last key comes
        // next. This is worked out before emplace_back changes the count.
        const bool defines = mark.operands.size() % 2 == 1 && mark.operands.back().is_name("_objdef");
        dist_value& value = mark.operands.emplace_back();
        // The first operand is the target of PUT and its kin. Going through name_in, it may be {a}
        // or {/a}, and both lead to the same object. The size is already 1 for it, as its empty
        // value has just been added.
        if (const ps_value name = name_in(operand); mark.operands.size() == 1 && name.is_name())
            RETURN_IF_FAILED(names.resolve(ps_name_chars(ctx, name), value));
        else if (ps_is_file(operand))
            value = dist_string{{files[depth].begin(), files[depth].end()}};
        else
            RETURN_IF_FAILED(dist_value_from(ctx, operand, value, defines ? nullptr : &names));
        // The name after _objdef is converted without a resolver, so it remains a name and doesn't
        // become a reference to the object being defined. Anything but a procedure that yields a
        // name is refused.
        if (defines && !(ps_is_procedure(operand) && value.as<dist_name>()))
            return rip_status::typecheck;
    }
    return rip_status::ok;
}

// Most marks are kept until the job ends. A loop can make any number of them, all with one long text.
uint64_t count_memory(const dist_array& operands) {
    uint64_t bytes = 500; // for the mark's own objects
    for (const dist_value& operand : operands)
        bytes += dist_value_pack(operand).size();
    return bytes;
}

// Other failures, such as limitcheck, VMerror or ioerror, are never forgiven, because they don't
// show that the mark itself was written wrongly.
bool is_mistake(rip_status status) {
    return status == rip_status::typecheck || status == rip_status::rangecheck || status == rip_status::undefined ||
           status == rip_status::unmatchedmark;
}

// Both ways of dist_pdfmark end here, with any files already read. The kind is looked up, the
// operands are converted and counted, and the function from the table does the rest.
rip_status run_mark(dist_content& content, int mark_depth) {
    rip_context* ctx = content.ctx;
    dist_mark mark{content, content.state, std::string(ps_name_chars(ctx, ctx->op->literal())), {}};
    rip_status status = rip_status::ok;
    if (const auto row = pdfmark_table.find(mark.kind); row != pdfmark_table.end()) {
        status = copy_operands(mark, mark_depth);
        // The memory is claimed before the function runs, so a mark that is too large hasn't built
        // anything yet.
        if (!failed(status) && !mem_keep(ctx, count_memory(mark.operands)))
            status = rip_status::VMerror;
        if (!failed(status))
            status = row->second(mark);
    } else if (std::ranges::count(structure_marks, mark.kind)) {
        status = pdfmark_not_implemented(mark);
    } else {
        rip_warn(ctx, "/" + mark.kind + " pdfmark ignored: Unknown");
    }
    // Printers don't look at the marks, so jobs with such mistakes have been printed well.
    if (is_mistake(status) && dist_is_for_reading(ctx)) {
        rip_warn(ctx, "/" + mark.kind + " pdfmark ignored: " + std::string(ps_name_chars(ctx, ps_error_name(status))));
        status = rip_status::ok;
    }
    RETURN_IF_FAILED(status);
    // The stack is cleared only on success, so an error handler still finds the operands. The
    // additional one is the mark itself.
    ps_pop(ctx, mark_depth + 1);
    // An error that the state has recorded comes out here even if this mark went well.
    return mark.state.error;
}

// Reads the files among the operands, which may have to wait for the job's input, and then runs the mark.
struct file_mark_frame {
    int32_t files_done;

    // Each run starts afresh from the stack, since procedures may have been executed while it
    // waited. What lasts is files_done and the bytes in file_operands.
    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        dist_state* state = dist_state_of(ctx);
        int mark_depth = 0;
        if (const rip_status status = state ? find_mark(ctx, mark_depth) : rip_status::undefined; failed(status))
            return status;
        int32_t seen = 0;
        for (int depth = mark_depth - 1; depth > 0; --depth) {
            // Files are counted from the deepest one. If the first of two is complete and the
            // second waits, files_done is 1: the next run skips the first (0 < 1) and goes on with
            // the second.
            if (!ps_is_file(ctx->op[-depth]) || seen++ < files_done)
                continue;
            const file_step step =
                ps_file_gather(ctx, ps_as_file(ctx->op[-depth]), state->part<named_objects>().file_operands[depth]);
            if (step == file_step::wait) // It waits for a procedure that has been called, or for the job's input.
                return ctx->exec_top != &frame ? rip_status::again : rip_status::input_wait;
            if (step != file_step::end)
                return rip_status::ioerror;
            ++files_done;
        }
        // The content is looked up again and not kept from dist_pdfmark, because the device may
        // have changed during the wait.
        dist_content* content = dist_chain_content(ctx->gs->device_chain);
        return content ? run_mark(*content, mark_depth) : rip_status::undefined;
    }
};

// mark ... kind pdfmark -
rip_status dist_pdfmark(dist_content& content) {
    rip_context* ctx = content.ctx;
    int mark_depth = 0;
    RETURN_IF_FAILED(find_mark(ctx, mark_depth));
    // Without files there is nothing to wait for, so the mark runs at once and needs no frame.
    if (std::none_of(ctx->op - mark_depth, ctx->op, ps_is_file))
        return run_mark(content, mark_depth);
    // All files are tested before the first is read, so that none is used up for a mark that fails
    // on another.
    for (int depth = 1; depth < mark_depth; ++depth)
        if (ps_is_file(ctx->op[-depth]) && !ctx->op[-depth].object()->readable())
            return rip_status::invalidaccess;
    // A mark whose reading was broken off may have left bytes, and the keys are mere depths, so
    // they could pass for this mark's.
    content.state.part<named_objects>().file_operands.clear();
    const ps_value name = ps_name_intern(ctx, "pdfmark");
    if (name.is_error())
        return name.status();
    return ps_push_frame<file_mark_frame>(ctx, 0, name) ? rip_status::again : rip_status::execstackoverflow;
}

std::optional<rip_status> watch_control(dist_content& content, const control_request& request) {
    if (const auto* marks = request.as<control::adapter_marked_content>())
        return dist_adapter_marks(content, *marks);
    // The answer is still nullopt after this, as it is for requests that don't concern this area.
    if (request.code == control::grestored)
        dist_transparency_restore(content);
    return std::nullopt;
}

rip_status finish_document(dist_state& state) {
    // The entry in the catalog decides, whichever way it got there.
    if (dist_object* packet = dist_catalog_obj(state).dict().get("Metadata").object(); packet && packet->stream)
        dist_keep_metadata_plain(state, *packet);
    RETURN_IF_FAILED(dist_interactive_finish(state));
    return dist_pagelabels_finish(state);
}

// The empty row ends the table.
const dist_request_row document_requests[] = {{"pdfmark", dist_pdfmark}, {".setblendmode", dist_set_blend_mode}, {}};

} // namespace

const dist_area dist_document_area = {.requests = document_requests,
                                      .control = watch_control,
                                      .content_end = dist_emc_all,
                                      .page_end = dist_note_page_space,
                                      .job_end = finish_document};

// Later entries replace earlier ones with the same key: /Title (a) /Title (b) gives b. The key
// _objdef is left out, since object_name serves it. After a failure `result` may hold the pairs
// before the bad one.
rip_status dist_mark::pairs(dist_dict& result) const {
    if (operands.size() % 2)
        return rip_status::unmatchedmark;
    for (size_t i = 0; i < operands.size(); i += 2) {
        if (!operands[i].as<dist_name>() && !operands[i].as<dist_string>())
            return rip_status::typecheck;
        if (!operands[i].is_name("_objdef"))
            result[operands[i].text()] = operands[i + 1];
    }
    return rip_status::ok;
}

// Only even places are searched, so a value that happens to be _objdef isn't taken for the key.
// The view points into the operands and lasts only as long as they are unchanged. It is empty when
// the mark defines no name.
std::string_view dist_mark::object_name() const {
    for (size_t i = 0; i + 1 < operands.size(); i += 2)
        if (operands[i].is_name("_objdef"))
            return operands[i + 1].text();
    return {};
}

dist_object& dist_mark::define(dist_value value) const {
    if (object_name().empty())
        return dist_obj_new(state, std::move(value));
    // What has referred to the name so far means this object, unless the name had a definition.
    dist_object*& object = state.part<named_objects>().namespaces.back()[std::string(object_name())];
    // An object that was only referred to is filled in. If the name already had a value, a new
    // object takes the name over, and references made before keep the old one.
    if (!object || object->written || !object->value.is_null())
        object = &dist_obj_new(state);
    object->value = std::move(value);
    return *object;
}

} // namespace rip
