// PDFfile, PDFpage and PDFexec: how PostScript opens a PDF file and runs what is in it. And the small operators of
// content streams.
#include "rip/graphics/gstate.h"
#include "rip/kernel/file.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/scanner.h"
#include "rip/kernel/shortage.h"
#include "rip/kernel/vm.h"
#include "rip/page/page.h"
#include "rip/pdf/operators.h"
#include "rip/pdf/plaintext.h"

#include <algorithm>
#include <string>
#include <utility>

namespace rip {
namespace {

// ----- opening

constexpr rip_loss loss_repaired{"The file is damaged; it was repaired, but parts of it may be missing", nullptr};

// The scanner has its settings for PDF while this guard lives, as it must when a file is opened.
class pdf_syntax_guard {
public:
    // The old settings are copied in the initialiser list, before the body changes them. The
    // destructor brings them back on each way out of an operator, errors included.
    explicit pdf_syntax_guard(rip_context* ctx)
        : context(ctx), ignore_dos_chars(ctx->params.ignore_dos_chars), object_format(ctx->object_format) {
        pdf_set_syntax(ctx, false, 0);
    }
    ~pdf_syntax_guard() { pdf_set_syntax(context, ignore_dos_chars, object_format); }
    // A copy would restore the settings a second time, perhaps after somebody else had changed
    // them.
    pdf_syntax_guard(const pdf_syntax_guard&) = delete;
    pdf_syntax_guard& operator=(const pdf_syntax_guard&) = delete;

private:
    rip_context* context;
    bool ignore_dos_chars;
    uint8_t object_format;
};

// Returns up to 4096 bytes from this position.
std::string read_part(rip_context* ctx, ps_file* file, int64_t position) {
    // A seek or read that fails gives an empty string, so callers see it as text in which nothing
    // is found. The file's position is moved and not brought back.
    std::string text(4096, '\0');
    const int64_t n =
        failed(ps_file_seek(ctx, file, position)) ? 0 : ps_file_read_some(ctx, file, text.data(), std::ssize(text));
    text.resize(static_cast<size_t>(std::max<int64_t>(n, 0)));
    return text;
}

// What the last "startxref" says; 0 when the file doesn't end as it should.
int64_t find_startxref(rip_context* ctx, ps_file* file) {
    // A file of 10000 bytes is read from 5904, and one shorter than 4096 from its beginning.
    const std::string tail = read_part(ctx, file, std::max<int64_t>(file_length(ctx, file) - 4096, 0));
    // Comments may follow, such as the instructions in the banner pages of print servers. Objects belong to an update
    // that has lost its end, and the file would look as it did before that.
    const size_t end = tail.rfind("%%EOF");
    if (end == std::string::npos || tail.find(" obj", end) != std::string::npos)
        return 0;
    size_t at = tail.rfind("startxref", end);
    if (at == std::string::npos)
        return 0;
    // The search goes from the keyword to white space and from there to the first digit. If either
    // is missing the result is npos, which isn't below end, so the loop doesn't run and the offset
    // stays 0.
    at = tail.find_first_of("0123456789", tail.find_first_of("\n\r ", at));
    int64_t offset = 0;
    // The limit is tested before each step, so the multiplication by ten can't overflow; a number
    // that is too long is cut short. "173" gives 1, 17 and 173.
    for (; at < end && tail[at] >= '0' && tail[at] <= '9' && offset < INT64_MAX / 100; ++at)
        offset = offset * 10 + tail[at] - '0';
    return offset;
}

float parse_version(rip_context* ctx, std::string_view text) {
    // The length of 4 is given because the first of these characters is a NUL, at which a plain
    // literal would end. "1.4" and a line feed become "1.4"; text that is no number counts as
    // version 1.
    const std::string number(text.substr(0, text.find_first_of(std::string_view("\0\n\r ", 4))));
    double value;
    return ps_parse_option_number(ctx, number.c_str(), &value) ? static_cast<float>(value) : 1;
}

// Returns a new reference to the file that a string or file operand names, or an error.
ps_value open_source(rip_context* ctx, ps_value source) {
    // The caller gets a reference of its own in both cases, so it can release the result without
    // asking whether the file was opened here or given.
    if (!ps_is_file(source) && !ps_is_string(source))
        return rip_status::typecheck;
    if (!source.object()->readable())
        return rip_status::invalidaccess;
    if (ps_is_file(source))
        return ps_ref(source);
    const auto* name = source.as<ps_string>();
    return name->length > 1023 ? ps_value(rip_status::undefinedfilename) : ps_file_open(ctx, name->text(), mode_read);
}

// Opening has two chances: the cross-reference table that startxref points to, and, if repair is
// allowed, one rebuilt from the file. Both end in build, which makes a new document each time, so
// a failed first try leaves nothing behind for the second. The operands are borrowed, and the
// caller must keep them alive during run.
class opener {
public:
    opener(rip_context* ctx, ps_value source, ps_value password, ps_value certificate)
        : ctx(ctx), source(source), password(password), certificate(certificate) {}

    // Returns a new reference to the document, or an error.
    ps_value run() {
        const ps_holder file_held(ctx, open_source(ctx, source));
        if (!ps_is_file(file_held.get()))
            return file_held.get();
        file = ps_as_file(file_held.get());
        const std::string head = read_part(ctx, file, 0);
        // The header may stand anywhere in the first 4096 bytes, but only with repair allowed may
        // it be missing. Such a file is then treated as version 1.7.
        const size_t header = head.find("%PDF-");
        const bool headless = header == std::string::npos;
        if (headless && !ctx->params.repair_broken_pdf) {
            ps_set_errorinfo(ctx, source, "Not a PDF file");
            return rip_status::ioerror;
        }
        version = headless ? 1.7F : parse_version(ctx, std::string_view(head).substr(header + 5));

        // This is the answer if neither way is tried, as for a file without a usable startxref
        // when repair is off.
        rip_status status = rip_status::ioerror;
        // Bytes before the header would move all offsets. Some old files have a header of PostScript's, and are sound.
        if (const int64_t start = header == 0 || headless ? find_startxref(ctx, file) : 0; start > 0) {
            pdf_xref_result xref;
            status = ps_file_seek(ctx, file, start);
            if (!failed(status))
                status = pdf_xref_read(ctx, file, xref, nullptr);
            if (!failed(status)) {
                const ps_value doc = build(std::move(xref));
                // A refused access is final, here and after the repair, since rebuilding the table
                // wouldn't change it. Other errors are kept in status and lead on to the repair.
                if (!doc.is_error() || doc == rip_status::invalidaccess)
                    return doc;
                status = doc.status();
            }
        }
        if (ctx->params.repair_broken_pdf) {
            rip_tell(ctx, "Damaged/invalid PDF file detected");
            rip_tell(ctx, "Attempting repair...");
            // The repair starts with an empty result, because the first one may be half filled or
            // already moved into a document.
            pdf_xref_result xref;
            status = pdf_xref_rebuild(ctx, file, xref, password, certificate);
            if (!failed(status)) {
                const ps_value doc = build(std::move(xref));
                if (!doc.is_error())
                    rip_report_loss(ctx, loss_repaired);
                if (!doc.is_error() || doc == rip_status::invalidaccess)
                    return doc;
                status = doc.status();
            }
            rip_tell(ctx, "Repair failed, aborting file.");
        }
        ps_set_errorinfo(ctx, source, headless ? "Not a PDF file" : "Bad PDF file trailer");
        return status;
    }

private:
    ps_value build(pdf_xref_result xref) {
        pdf_document* doc = pdf_document_new(ctx);
        if (!doc)
            return rip_status::VMerror;
        // From here on each failure releases the document together with what has been stored in
        // it. Only success takes it out of the holder and passes the reference to the caller.
        ps_holder held(ctx, doc);
        // The document outlives run, whose holder gives up its own reference to the file at the
        // end.
        ps_ref(file);
        doc->file = file;
        doc->version = version;
        if (xref.from_stream)
            doc->flags |= pdf_xref_stream;
        if (xref.repaired)
            doc->flags |= pdf_repaired;
        doc->xref = std::move(xref.table);
        doc->xref_start = xref.start;
        doc->trailer = xref.trailer.release();
        const rip_status status = fill(*doc);
        return failed(status) ? ps_value(status) : held.release();
    }

    ps_value get(pdf_document& doc, ps_value dict, ps_value key) {
        // A value that is no dictionary gives ps_no_value, so lookups can follow one another
        // without a test between them. The result is a new reference, which the callers put in a
        // holder or in the document.
        return ps_is_dict(dict) ? pdf_dict_get_resolved(ctx, &doc, dict.as<ps_dict>(), key) : ps_no_value;
    }

    rip_status fill(pdf_document& doc) {
        rip_status status = rip_status::ok;
        // The order of this method matters: the caches must exist before an object is fetched, and
        // security must be set up before strings and streams of an encrypted file can be read.
        // Only then come Info, Root and the pages.
        for (ps_value& bucket : doc.objects)
            if (!make_dict(bucket))
                return rip_status::VMerror;
        if (!make_dict(doc.page_resources))
            return rip_status::VMerror;
        {
            // In the first try, ioerror sends run on to the repair. The rebuilt document has
            // pdf_repaired set and skips this test, so a dictionary that is still missing is then
            // left to pdf_security_setup.
            const ps_holder encrypt(ctx, pdf_encryption_of(ctx, &doc, doc.trailer.as<ps_dict>()));
            // Repair may find the dictionary. Without it an encrypted file would be read as garbage.
            if (ctx->params.repair_broken_pdf && !(doc.flags & pdf_repaired) &&
                pdf_is_dangling(&doc, ps_dict_get(doc.trailer, "Encrypt"_n), encrypt.get()))
                return rip_status::ioerror;
            const ps_holder id(ctx, get(doc, doc.trailer, "ID"_n));
            status = pdf_security_setup(ctx, doc.security, encrypt.get(), id.get(), password, certificate);
            if (failed(status))
                return status;
        }
        if (status = read_info(doc); failed(status))
            return status;

        const ps_holder root(ctx, get(doc, doc.trailer, "Root"_n));
        if (!ps_is_dict(root.get()))
            return rip_status::ioerror;
        // The catalog can raise the version but not lower it: a header of 1.4 with /Version /1.6
        // gives 1.6, and with /1.3 it stays 1.4. A number is accepted in place of a name. Anything
        // else but null is an error unless repair is allowed.
        const ps_holder newer(ctx, get(doc, root.get(), "Version"_n));
        if (newer.get().is_name())
            doc.version = std::max(doc.version, parse_version(ctx, ps_name_chars(ctx, newer.get())));
        else if (float number; ps_get_float(newer.get(), &number))
            doc.version = std::max(doc.version, number);
        else if (newer.get() != ps_no_value && !newer.get().is_null() && !ctx->params.repair_broken_pdf)
            return rip_status::ioerror;
        // The limit lies slightly below 1.4 so that rounding in the float can't shut out a file of
        // that version, while 1.3 is still excluded.
        doc.may_be_transparent =
            ctx->params.transparency && (doc.version >= 1.399F || ctx->params.transparency_in_old_pdf);
        if (doc.may_be_transparent)
            find_transparency(doc);

        doc.pages = get(doc, root.get(), "Pages"_n);
        if (!ps_is_dict(doc.pages))
            return rip_status::ioerror;
        const ps_value given = ps_dict_get(root.get().as<ps_dict>(), "Pages"_n);
        // A Pages dictionary that stands directly in the catalog has no object number, and -1 says
        // so.
        doc.pages_number = pdf_is_ref(given) ? pdf_ref_number(given) : -1;
        if (status = pdf_cache_store(ctx, &doc, doc.pages_number, doc.pages); failed(status))
            return status;
        return read_optional_content(doc, root.get());
    }

    bool make_dict(ps_value& slot) {
        ps_dict* dict = ps_dict_new(ctx, 4, ctx->vm_mode);
        if (dict)
            slot = dict;
        // The slot is written only on success, and the document then owns the new dictionary.
        return dict;
    }

    rip_status read_info(pdf_document& doc) {
        const ps_holder info(ctx, get(doc, doc.trailer, "Info"_n));
        // Info is optional, so a missing one is no error. A wrong type or a failed lookup is
        // reported as an error only if repair is off; otherwise the document is opened without it.
        if (info.get() == ps_no_value || info.get().is_null())
            return rip_status::ok;
        if (!ps_is_dict(info.get())) {
            if (!ctx->params.repair_broken_pdf)
                return info.get().is_error() ? info.get().status() : rip_status::ioerror;
            rip_warn(ctx, "Invalid PDF /Info dictionary, ignoring.");
            return rip_status::ok;
        }
        const ps_holder producer(ctx, get(doc, info.get(), "Producer"_n));
        if (ps_is_string(producer.get()) &&
            producer.get().as<ps_string>()->text().find("PDFWriter") != std::string_view::npos)
            doc.flags |= pdf_by_pdfwriter;
        return rip_status::ok;
    }

    void find_transparency(pdf_document& doc) {
        const pdf_transparency_devices found{&dev_find_class(ctx, "@transparencyfront"),
                                             &dev_find_class(ctx, "@transparencyfront2"),
                                             &dev_find_class(ctx, "@transparency")};
        // The three devices are used together, so one that is missing leaves the document without
        // any of them. A class that isn't there is recognised by the name @null.
        if (!found.front->is("@null") && !found.in_front_of_list->is("@null") && !found.compositor->is("@null"))
            doc.transparency_devices = found;
    }

    rip_status read_optional_content(pdf_document& doc, ps_value root) {
        ps_holder properties(ctx, get(doc, root, "OCProperties"_n));
        if (properties.get() == ps_no_value || properties.get().is_null())
            return rip_status::ok;
        const bool repairs = ctx->params.repair_broken_pdf; // The pages can be shown without their layers.
        if (!ps_is_dict(properties.get()))
            return repairs ? rip_status::ok : rip_status::ioerror;
        // This is a new reference. It goes to the document together with the properties if it is a
        // dictionary, and otherwise to the holder below, which releases it.
        const ps_value configuration = get(doc, properties.get(), "D"_n);
        if (ps_is_dict(configuration)) {
            doc.optional_content = properties.release();
            doc.oc_configuration = configuration;
            return rip_status::ok;
        }
        const ps_holder held(ctx, configuration);
        // Even with repair off, a missing D is no error and just switches the layers off; a D of
        // another type is one.
        if (configuration != ps_no_value && !repairs)
            return rip_status::typecheck;
        rip_tell(ctx, "Missing required Optional Content key (/D)");
        rip_tell(ctx, "Optional Content processing will be disabled.");
        return rip_status::ok;
    }

    rip_context* ctx;
    ps_value source, password, certificate;
    // run's holder owns this reference, so the pointer is good only while run is working.
    ps_file* file = nullptr;
    float version = 1;
};

rip_status op_pdf_file(rip_context* ctx, ps_object*) {
    const pdf_syntax_guard syntax(ctx);
    int names = 0;
    // Up to two names on top are optional: the password is the topmost and the certificate lies
    // below it. With (a.pdf) /C /P on the stack, names becomes 2 and the source is op[-2]. The
    // source can't be mistaken for one, as it has to be a file or a string.
    while (names < 2 && ps_has_operands(ctx, names + 1) && ctx->op[-names].is_name())
        ++names;
    if (!ps_has_operands(ctx, names + 1))
        return rip_status::stackunderflow;
    // Fetching objects uses the stack: it may move, but comes back to the same height.
    const ps_holder source(ctx, ps_ref(ctx->op[-names]));
    const ps_value password = names > 0 ? ctx->op[0] : ps_value(rip_status::ok);
    const ps_value certificate = names > 1 ? ctx->op[-1] : ps_value(rip_status::ok);
    const int before = ps_operand_count(ctx);
    const ps_value doc = opener(ctx, source.get(), password, certificate).run();
    // Whatever the fetching of objects has left behind is removed, so the operands are on top
    // again. After an error they stay there, as no operand has been taken yet.
    ps_pop(ctx, ps_operand_count(ctx) - before);
    if (doc.is_error())
        return doc.status();
    ps_pop(ctx, names);
    // The document takes the place of the source, which the holder still keeps until the operator
    // returns.
    ps_replace(ctx, *ctx->op, doc);
    return rip_status::ok;
}

rip_status op_incremental_offsets(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    // A file operand is refused here, although open_source would take one.
    if (!ps_is_string(*ctx->op))
        return rip_status::typecheck;
    const pdf_syntax_guard syntax(ctx);
    const ps_holder held(ctx, open_source(ctx, *ctx->op));
    if (!ps_is_file(held.get()))
        return held.get().status();
    ps_file* file = ps_as_file(held.get());
    const size_t header = read_part(ctx, file, 0).find("%PDF-");
    if (header == std::string::npos)
        return rip_status::ioerror;
    const int64_t start = header == 0 ? find_startxref(ctx, file) : 0;
    // Without a usable startxref, or with bytes before the header that would shift the offsets, -1
    // is passed instead of a position.
    const ps_value offsets = pdf_incremental_offsets(ctx, file, start > 0 ? start : -1);
    if (offsets.is_error())
        return offsets.status();
    ps_replace(ctx, *ctx->op, offsets);
    return rip_status::ok;
}

// ----- running

constexpr rip_loss loss_missing_content{"The content of the page is missing from the file", nullptr};

// The values are borrowed from the operand, so it has to stay on the stack until the frame has
// references of its own.
struct page_request {
    int32_t number = 0;
    uint32_t flags = 0;
    ps_value fdf{rip_status::ok};
    ps_value contents{rip_status::ok},
        resources{rip_status::ok}; // a string and a dictionary in place of the page's own
};

// A plain number asks for the page's content alone, as it sets no flags. A dictionary with no
// string under Contents also brings in what belongs to the page, such as its annotations.
rip_status read_request(ps_value operand, page_request& request) {
    if (!ps_is_dict(operand))
        return ps_get_int(operand, &request.number) ? rip_status::ok : rip_status::typecheck;
    const auto* dict = operand.as<ps_dict>();
    const ps_value number = ps_dict_get(dict, "PageNumber"_n);
    if (!number.is_int() || !ps_get_int(number, &request.number))
        return rip_status::typecheck;
    request.contents = ps_dict_get(dict, "Contents"_n);
    request.resources = ps_dict_get(dict, "Resources"_n);
    if (!ps_is_string(request.contents)) // The annotations belong to the page's own content.
        request.flags = exec_page_dictionary;
    if (ps_dict_get(dict, "WantAllAnnotations"_n).is_true())
        request.flags |= exec_all_annotations;
    if (ps_dict_get(dict, "SkipPageContent"_n).is_true())
        request.flags |= exec_skip_content;
    const ps_value fdf = ps_dict_get(dict, "FDF"_n);
    if (fdf != ps_no_value && !fdf.is_null()) {
        if (!ps_is_array(fdf))
            return rip_status::typecheck;
        request.fdf = fdf;
    }
    return rip_status::ok;
}

// Keeps what /Default stands for in the page's ExtGStates, and gives it the state that PDF begins with.
rip_status start_page_state(rip_context* ctx, pdf_exec_state& state) {
    gstate* gs = ctx->gs;
    // These have to be saved before pdf_gstate_reset below may replace them. Each gets its own
    // reference, and the transfer functions keep their index. The halftone can be missing, and its
    // slot is then left as it was.
    for (size_t i = 0; i < gs->transfer.size(); ++i)
        state.initial_rendering[i] = ps_ref(gs->transfer[i]);
    state.initial_rendering[initial_black_generation] = ps_ref(gs->black_generation);
    state.initial_rendering[initial_undercolour_removal] = ps_ref(gs->undercolor_removal);
    if (gs->halftone_dict)
        state.initial_rendering[initial_halftone] = ps_ref(ps_value(gs->halftone_dict));
    gs->rendering_intent = state.gs->rendering_intent = ctx->params.default_rendering_intent;
    RETURN_IF_FAILED(pdf_black_point_set(ctx, *state.gs, "Default"_n));
    RETURN_IF_FAILED(pdf_gstate_reset(ctx, *state.gs));
    gs->state_flags |= state_document_content;
    return rip_status::ok;
}

rip_status op_pdf_page(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    page_request request;
    RETURN_IF_FAILED(read_request(*ctx->op, request));
    if (!ctx->op[-1].is_object(type_pdf_file))
        return rip_status::typecheck;
    auto* doc = static_cast<pdf_document*>(ctx->op[-1].object());
    const ps_holder page(ctx, pdf_page_lookup(ctx, doc, request.number));
    if (!ps_is_dict(page.get()))
        return page.get().status();
    auto* dict = page.get().as<ps_dict>();
    ps_holder contents(ctx, ps_is_string(request.contents) ? ps_ref(request.contents)
                                                           : pdf_dict_get_resolved(ctx, doc, dict, "Contents"_n));
    if (pdf_is_dangling(doc, ps_dict_get(dict, "Contents"_n), contents.get()))
        rip_report_loss(ctx, loss_missing_content);
    // An empty array is treated like missing content. If there are no annotations to draw either,
    // the operator is finished without a frame, and the page stays as it is.
    if (contents.get() == ps_no_value || contents.get().is_null() ||
        (ps_is_array(contents.get()) && contents.get().as<ps_array>()->length == 0)) {
        if (!(request.flags & exec_page_dictionary) || ps_dict_get(dict, "Annots"_n) == ps_no_value) {
            ps_pop(ctx, 2);
            return rip_status::ok;
        }
        request.flags |= exec_skip_content; // Only the annotations are drawn.
    }
    ps_holder group(ctx, pdf_dict_get_resolved(ctx, doc, dict, "Group"_n));
    // A group of the wrong type is tolerated only when repair is allowed. It is still handed to
    // the state further down.
    if (!ps_is_dict(group.get()) && !group.get().is_null() && group.get() != ps_no_value &&
        !ctx->params.repair_broken_pdf)
        return rip_status::typecheck;
    rip_status status;
    pdf_resources* resources = ps_is_dict(request.resources)
                                   ? pdf_resources_new(ctx, doc, request.resources, status)
                                   : pdf_page_resources(ctx, doc, dict, request.number, status);
    if (!resources)
        return status;
    const float unit = pdf_page_user_unit(ctx, doc, dict);

    // Until the push succeeds the resources belong to this function and are released by hand.
    // Afterwards the state has them, and a later failure just pops the frame.
    pdf_exec_state* state = pdf_exec_push(ctx, content_kind::page, doc);
    if (!state) {
        pdf_resources_release(ctx, resources);
        return rip_status::execstackoverflow;
    }
    state->resources = resources;
    state->parent = nullptr;
    ctx->pdf->cycles = 0;
    const int64_t source_size = ctx->original_size ? ctx->original_size : file_length(ctx, ps_as_file(doc->file));
    pd_begin_work(ctx, source_size);
    state->flags |= request.flags;
    // The request's values must be shared before the operands are popped at the end, because the
    // dictionary they came from may vanish with them.
    state->fdf = ps_share(ctx, request.fdf);
    state->user_unit = unit;
    state->page_number = request.number;
    state->contents = std::move(contents);
    state->page_group = std::move(group);
    // The operands are still on the stack when this fails, so an error leaves them as they were.
    if (status = start_page_state(ctx, *state); failed(status)) {
        ps_pop_frame(ctx);
        return status;
    }
    (ctx->original_size ? mem_begin_painted_pages : mem_begin_source)(ctx, source_size);
    ps_pop(ctx, 2);
    return rip_status::again;
}

rip_status op_pdf_exec(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 7))
        return rip_status::stackunderflow;
    // From the bottom these are group, resources, stream, filter, decode parameters, matrix and
    // bounding box. The first two may be null.
    const ps_value* operands = ctx->op - 6;
    const ps_value group = operands[0], resources = operands[1], stream = operands[2];
    if ((!ps_is_dict(group) && !group.is_null()) || (!ps_is_dict(resources) && !resources.is_null()) ||
        !pdf_is_stream(stream))
        return rip_status::typecheck;
    pdf_exec_state* parent = pdf_current_exec(ctx);
    if (!parent)
        return rip_status::invalidcontext;
    pdf_document* doc = parent->document;
    ps_holder file(ctx, pdf_stream_open_raw(ctx, doc, stream.as<pdf_stream>()));
    if (!ps_is_file(file.get()))
        return file.get().is_error() ? file.get().status() : rip_status::ioerror;
    rip_status status;
    pdf_resources* record = pdf_resources_new(ctx, doc, resources, status);
    if (!record)
        return status;
    // The link leads to the resources of the content from which this stream was called, so they
    // can be reached from the new record.
    record->next = parent->resources;

    const bool grouped = ps_is_dict(group);
    pdf_exec_state* state = pdf_exec_push(ctx, grouped ? content_kind::group : content_kind::stream, doc);
    if (!state) {
        pdf_resources_release(ctx, record);
        return rip_status::execstackoverflow;
    }
    // The stack may have moved while objects were fetched, so the pointer is taken anew. The
    // values copied from it earlier are still good, since the operands haven't been popped.
    operands = ctx->op - 6;
    state->resources = record;
    state->content_file = file.release();
    state->stream_object = stream.as<pdf_stream>()->number;
    state->stream_generation = stream.as<pdf_stream>()->generation;
    state->filter = ps_share(ctx, operands[3]);
    state->decode_parms = ps_share(ctx, operands[4]);
    // The matrix and the box count only if the parent asked for it, and clearing the flag makes
    // that hold for one stream. Otherwise both operands are dropped at the end without being used.
    if (parent->flags & exec_takes_matrix) {
        parent->flags &= ~exec_takes_matrix;
        state->form_matrix = ps_share(ctx, operands[5]);
        state->form_bbox = ps_share(ctx, operands[6]);
    }
    if (grouped)
        state->group = ps_share(ctx, group);
    // Inheriting comes first, because the reset for patterns has to replace what was taken over
    // from the parent.
    status = pdf_exec_inherit(ctx, *state, *parent);
    // A pattern's cell doesn't depend on what was painted before it was made, perhaps with another pattern.
    if (!failed(status) && ps_dict_get(stream.as<pdf_stream>()->dictionary, "PatternType"_n) != ps_no_value)
        status = pdf_gstate_reset(ctx, *state->gs);
    if (failed(status)) {
        ps_pop_frame(ctx);
        return status;
    }
    ps_pop(ctx, 7);
    return rip_status::again;
}

// ----- small operators of content streams

rip_status op_begin_compatibility(rip_context* ctx, ps_object*) {
    pdf_exec_state* state = pdf_current_exec(ctx);
    if (!state)
        return rip_status::invalidcontext;
    // Sections can be nested, and the outermost one fixes the height to which the operands return.
    // If BX finds 3 operands and unknown operators leave 5 more, the last EX pops 8 - 3 = 5.
    if (state->compat_depth == 0)
        state->compat_operand_depth = ps_operand_count(ctx);
    // The depth stops at 255 instead of growing further, so deeper sections aren't counted.
    if (state->compat_depth < 255)
        ++state->compat_depth;
    return rip_status::ok;
}

rip_status op_end_compatibility(rip_context* ctx, ps_object*) {
    pdf_exec_state* state = pdf_current_exec(ctx);
    // An EX without its BX is ignored, even outside of any content.
    if (!state || !state->compat_depth)
        return rip_status::ok;
    if (--state->compat_depth == 0) {
        // Operators within the section may have taken more than they left, and a negative count
        // must not reach ps_pop.
        ps_pop(ctx, std::max(ps_operand_count(ctx) - state->compat_operand_depth, 0));
        state->compat_operand_depth = -1;
    }
    return rip_status::ok;
}

rip_status op_postscript(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ps_is_string(*ctx->op))
        return rip_status::typecheck;
    // The reference moves from the stack to the holder, so the string isn't released at the stack
    // as well. It is consumed even when such programs are disabled, and then simply has no effect.
    const ps_holder program(ctx, *ctx->op--);
    if (ctx->params.disable_ps_xobjects)
        return rip_status::ok;
    // Without this attribute the string would be plain data and be pushed instead of run.
    program.get().object()->attributes |= attr_exec;
    return ps_exec(ctx, program.get());
}

rip_status op_reference(rip_context* ctx, ps_object*) {
    // A single operand is reported as an underflow only if there is none at all; one alone, or two
    // that aren't integers, are a syntax error.
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ps_has_operands(ctx, 2) || !ctx->op->is_int() || !ctx->op[-1].is_int())
        return rip_status::syntaxerror;
    pdf_document* doc = pdf_current_document(ctx);
    if (!doc)
        return rip_status::invalidcontext;
    const auto number = static_cast<int32_t>(ctx->op[-1].integer());
    rip_tell(ctx, "Indirect reference " + std::to_string(number) + " found in stream, attempting repair...");
    const ps_holder reference(ctx, pdf_ref_new(ctx, ctx->op[-1], ctx->op[0]));
    if (!reference.get())
        return rip_status::VMerror;
    const ps_value object = pdf_resolve(ctx, doc, reference.get());
    if (object == ps_no_value)
        return rip_status::undefined;
    if (object.is_error())
        return object.status();
    // "12 0 R" leaves one object where two integers were. Integers hold no references, so both
    // slots can be given up or overwritten without a release.
    --ctx->op;
    *ctx->op = object;
    return rip_status::ok;
}

} // namespace

const operator_row pdf_job_operators[] = {
    {"PDFfile", op_pdf_file},
    {"PDFincrementaloffsets", op_incremental_offsets},
    {"PDFpage", op_pdf_page},
    {"PDFexec", op_pdf_exec},
    {},
};

const operator_row pdf_small_operators[] = {
    {"BX", op_begin_compatibility},
    {"EX", op_end_compatibility},
    {"PS", op_postscript},
    {"QQ", [](rip_context*, ps_object*) { return rip_status::ok; }}, // Some producers write it, and it means nothing.
    {"R", op_reference},
    {},
};

} // namespace rip
