/*
 * Text for one PostScript file collects in `out`, and `send` moves it to the file; an error stays
 * in `out`, so the writing functions return nothing and the caller learns of it from the final
 * `send` or `close`. A whole document looks at its pages first, because its header states their
 * boxes and colours, and then writes everything in one call. A streamed document writes its header
 * before any page is known, defines resources in the setup of the page that needs them, and gives
 * the totals in its trailer. Both ways share the record of what the file already holds, which
 * keeps a resource from being defined twice.
 */
#include "rip/translator/document.h"

#include "rip/kernel/file.h"
#include "rip/translator/job.h"

#include <algorithm>
#include <cmath>
#include <ctime>

namespace rip {
namespace {

// `asctime_r` gives 24 characters, a newline and a null. Taking 24 drops the newline, which would
// break the comment line. A failure gives an empty string.
std::string creation_date() {
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    char text[32] = {};
    return localtime_r(&now, &local) && asctime_r(&local, text) ? std::string(text, 24) : std::string();
}

} // namespace

// An empty box adds nothing, and a box that is still empty takes over the other one. Otherwise the
// result encloses both: {0, 0, 10, 10} and {5, -5, 20, 8} give {0, -5, 20, 10}.
void xlat_box::include(const xlat_box& other) {
    if (empty())
        *this = other;
    else if (!other.empty())
        *this = {std::min(x0, other.x0), std::min(y0, other.y0), std::max(x1, other.x1), std::max(y1, other.y1)};
}

// ----- the file

xlat_document::xlat_document(xlat_job& owner, bool encapsulated) : job(owner), eps(encapsulated), out(owner.spool) {}

rip_status xlat_document::open(const std::string& name) {
    const ps_value opened = ps_file_open(job.ctx, name, mode_output);
    if (!ps_is_file(opened))
        return opened.status();
    file = {job.ctx, ps_as_file(opened)};
    return rip_status::ok;
}

// After a failure the text keeps the error, and nothing more reaches the file.
rip_status xlat_document::send() {
    // `fail` has to follow `clear`, so that the status of the write is what the emptied text
    // holds.
    const rip_status status = out.read([this](std::string_view piece) { return ps_file_write(job.ctx, file, piece); });
    out.clear();
    out.fail(status);
    return status;
}

// The waiting text is sent first to keep the order. `text` then goes straight to the file without
// passing through `out`, and is not written at all if that first step failed.
void xlat_document::copy(const xlat_text& text) {
    if (!failed(send()))
        out.fail(text.read([this](std::string_view piece) { return ps_file_write(job.ctx, file, piece); }));
}

// An error that any earlier step left in `out` comes back from `send` here, and the flush and the
// close are then skipped.
rip_status xlat_document::close() {
    RETURN_IF_FAILED(send());
    RETURN_IF_FAILED(ps_file_flush(job.ctx, file));
    return ps_file_close(job.ctx, file, false);
}

void xlat_document::comment(std::string_view line) {
    if (job.options.comments)
        out << line;
}

// The callback gets a page index that starts at 0: `pages` is 0 in the header and 1 on the first
// page, and both give 0; the third page gives 2. It isn't called once the output has failed, and
// its refusal becomes an ioerror.
void xlat_document::inject(xlat_point point) {
    std::string text;
    if (job.injection && !failed(out.status()) && !job.injection(point, std::max(pages - 1, 0), text))
        out.fail(rip_status::ioerror);
    out << text;
}

// ----- comments

// `uses`: null for a streamed document.
void xlat_document::write_identification(const xlat_uses* uses) {
    inject(xlat_point::before_header);
    inject(xlat_point::header);
    out << "%!PS-Adobe-3.0" << (eps ? " EPSF-3.0\n" : "\n");
    if (!job.options.comments)
        return;
    out << "%%CreationDate: (" << creation_date() << ")\n%%Creator: (Vexa V8.0.0)\n";
    out << "%%DocumentData: " << (job.options.binary ? "Binary\n" : "Clean7Bit\n");
    // A streamed header can't know what the pages will use. It states the level from the options
    // and always claims the CMYK extension.
    out << "%%LanguageLevel: " << (uses ? uses->level : job.options.level) << '\n';
    if (!uses || uses->cmyk_extension)
        out << "%%Extensions: CMYK\n";
    if (job.docinfo.title)
        out << "%%Title: " << xlat_comment{*job.docinfo.title} << '\n';
    if (job.docinfo.author)
        out << "%%For: " << xlat_comment{*job.docinfo.author} << '\n';
}

// The box is rounded outwards, but an error below the slack doesn't add a point: 9.9995 becomes
// 10, not 9, and 100.0004 becomes 100, not 101. `ending` must supply the newline and may carry
// further lines.
void xlat_document::write_box(const char* key, const xlat_box& box, const char* ending) {
    constexpr float slack = 0.001F; // The way through device pixels is not exact.
    const auto whole = [](float value) { return xlat_number{value, 0, false}; };
    out << "%%" << key << ": " << whole(std::floor(box.x0 + slack)) << ' ' << whole(std::floor(box.y0 + slack)) << ' '
        << whole(std::ceil(box.x1 - slack)) << ' ' << whole(std::ceil(box.y1 - slack)) << ending;
}

void xlat_document::write_hires_box(const xlat_box& box) {
    out.format("%%%%HiResBoundingBox: %f %f %f %f\n", double{box.x0}, double{box.y0}, double{box.x1}, double{box.y1});
}

// The job's own box comes first, with a high-resolution box only if the job gave one too. Next
// comes the size of the first page, if the options ask for it. The last choice relies on
// `take_note_of` having seen all pages.
void xlat_document::write_header_box(const xlat_page& first) {
    if (job.docinfo.box) {
        write_box("BoundingBox", *job.docinfo.box, "\n");
        if (job.docinfo.hires_box)
            write_hires_box(*job.docinfo.hires_box);
    } else if (job.options.page_bbox) {
        const xlat_box page{0, 0, static_cast<float>(first.width), static_cast<float>(first.height)};
        write_box("BoundingBox", page, "\n");
        write_hires_box(page);
    } else {
        const xlat_box& box = job.from_pdf && job.options.preserve_bbox ? largest_page : all_marks;
        write_box("BoundingBox", box, " \n");
        write_hires_box(box);
    }
}

void xlat_document::write_colour_comments() {
    if (job.options.separations)
        return;
    const bool streamed = job.options.mode == xlat_mode::streamed;
    // The address shows which colour is the first: it gets the keyword, and the others get
    // continuation lines.
    for (const xlat_custom_colour& colour : custom_colours)
        out << (&colour == custom_colours.data() ? "%%DocumentCustomColors: " : "%%+ ") << xlat_string{colour.name}
            << '\n';
    if (streamed && custom_colours.empty()) // The header has promised it.
        out << "%%DocumentCustomColors:\n";
    for (const xlat_custom_colour& colour : custom_colours) {
        if (!colour.equivalent)
            continue;
        out << "%%CMYKCustomColor: ";
        for (const float ink : *colour.equivalent)
            if (streamed)
                out.format("%f ", double{ink});
            else
                out << xlat_number{ink, 4};
        out << xlat_string{colour.name} << '\n';
    }
    // The keyword is written even if no process colour is in use; the line then has no names.
    out << "%%DocumentProcessColors:";
    for (size_t i = 0; i < process_colours.size(); ++i)
        if (process_colours[i])
            out << ' ' << xlat_process_names[i];
    out << '\n';
}

void xlat_document::write_profiles(const xlat_uses& uses) {
    // With "% " in front, 49 bytes make a line of 100 characters. The percent sign keeps the
    // interpreter from running the digits.
    constexpr size_t bytes_per_line = 49;
    for (const xlat_resource* space : uses.resources) {
        if (space->profile.empty())
            continue;
        out << "%%BeginICCProfile: S" << space->number << " -1 Hex";
        for (size_t i = 0; i < space->profile.size(); ++i) {
            // `char` may be signed; without the cast a byte from 80 hex up could give a negative
            // index. A7 hex is written as "A7".
            const auto byte = static_cast<uint8_t>(space->profile[i]);
            out << (i % bytes_per_line ? "" : "\n% ") << "0123456789ABCDEF"[byte >> 4] << "0123456789ABCDEF"[byte & 15];
        }
        out << "\n%%EndICCProfile\n";
    }
}

// An odd orientation swaps width and height. The boxes all start at 0 0, so the largest width and
// height may come from different pages: 612 by 792 and 792 by 612 together give 792 by 792.
void xlat_document::take_note_of(const xlat_page& page) {
    all_marks.include(page.box());
    const bool turned = page.orientation & 1;
    largest_page.include({0, 0, static_cast<float>(turned ? page.height : page.width),
                          static_cast<float>(turned ? page.width : page.height)});
}

// ----- prolog and resources

void xlat_document::write_prolog(const xlat_uses* uses) {
    // Only a whole document gets this procset here, and it comes ahead of the prolog comment.
    if (uses && job.encrypted_source)
        xlat_write_procset(job.ctx, job.options, "Translator_EncryptedPDF", out);
    comment("%%BeginProlog\n");
    xlat_write_procsets(job.ctx, job.options, uses, out);
    comment("%%EndProlog\n%%BeginSetup\n");
    inject(xlat_point::setup_begin);
    // This dictionary stays open for all pages. The "end" after the trailer comment closes it.
    out << "Transdict begin\n";
    if (job.options.binary && job.options.level > 1) // Without an object format, binary tokens are not read.
        out << "currentobjectformat 0 eq{1 setobjectformat}if\n";
    if (job.options.cid_fonts && (!uses || uses->has(xlat_part::cid_fonts)))
        out << "DefineIdentity-H\n";
}

// The dictionary is left open, and `write_resources` writes the "end". The first call for a kind
// creates it, and later calls reopen it.
void xlat_document::open_dictionary(xlat_kind kind) {
    std::vector<bool>& entries = written[static_cast<size_t>(kind)];
    const size_t count = job.resources.count(kind);
    if (entries.empty()) {
        // Every resource may need an entry for each plate; without plates it counts once. Ten
        // colour spaces and four plates give 10 * 4 + 7 = 47.
        const size_t size = count * std::max<size_t>(job.plates.size(), 1) + (kind == xlat_kind::space ? 7 : 4);
        out << '/' << xlat_dictionary_name(kind) << ' ' << size << " ^\n";
        xlat_write_rendering_defaults(job.options, kind, out);
    } else {
        out << xlat_dictionary_name(kind) << " begin\n";
    }
    // The extra element lets a number equal to the count be an index. It also leaves the vector
    // non-empty, which tells the next call that the dictionary exists.
    entries.resize(count + 1);
}

// Those that the file doesn't have yet.
void xlat_document::write_resources(const xlat_uses& uses) {
    if (!uses.fonts.empty())
        xlat_write_fonts(job, uses.fonts, fonts, out);
    // Neighbours of the same kind share one opening of their dictionary. In the order A, A, B, A
    // the dictionary of A is opened twice, the second time with "begin".
    std::optional<xlat_kind> open;
    for (const xlat_resource* resource : uses.resources) {
        std::vector<bool>& entries = written[static_cast<size_t>(resource->kind)];
        const auto number = static_cast<size_t>(resource->number);
        // A number past the end belongs to a resource added since the dictionary was last opened.
        // `open_dictionary` resizes this same vector, so the index below is valid.
        if (number < entries.size() && entries[number])
            continue;
        if (open != resource->kind) {
            out << (open ? "end\n" : "");
            open = resource->kind;
            open_dictionary(*open);
        }
        entries[number] = true;
        copy(resource->definition);
    }
    out << (open ? "end\n" : "");
    write_screens();
}

void xlat_document::write_screens() {
    constexpr int32_t process_angles[] = {15, 75, 90, 45}, spot_angle = 45;
    // The table is written again, with all plates, only when their number has changed. Composite
    // output without plates never gets one, since `screens` starts at 0.
    if (std::exchange(screens, job.plates.size()) == job.plates.size())
        return;
    out << "Transdict begin currentscreen/spot ~ p/frequency ~\n/Transscreens " << screens << " ^\n";
    // An ink with the name of something that these lines call is entered when the dictionary is no longer current.
    constexpr std::string_view called[] = {"[", "]", ";", "end", "frequency", "load", "spot"};
    // These entries run after the first "end" but before the last one, while Transdict is still
    // current, so that `frequency` and `spot` can be found.
    xlat_text later;
    for (const xlat_plate& plate : job.plates) {
        const bool waits = std::ranges::find(called, plate.name) != std::end(called);
        // An angle found for the ink's name wins. Otherwise a process ink takes the one at its
        // index, so index 2 gives 90, and every other ink gets 45.
        const float angle = xlat_screen_angle(job.ctx, plate.name)
                                .value_or(plate.process ? process_angles[*plate.process] : spot_angle);
        (waits ? later << "Transscreens" : out) << xlat_string{plate.name} << "[frequency " << xlat_real{angle}
                                                << (waits ? " /spot load]put\n" : " /spot load];\n");
    }
    out << "end " << later << "end\n";
}

// ----- pages

void xlat_document::write_medium(const xlat_page& page) {
    out << page.width << ' ' << page.height << ' ' << page.orientation << " stpg\n";
    // This is remembered so that later pages can be compared with what the file last set.
    medium = page.medium();
}

void xlat_document::write_overprint_mode(const xlat_page& page) { out << (page.overprint_mode ? "om1\n" : "om0\n"); }

// For copies of 1, 3, 1, 1 the second page sets 3, the third sets 1 again, and the first and last
// write nothing.
void xlat_document::write_body(const xlat_page& page) {
    copy(page.body);
    // The setting outlasts the page. It is repeated so that the page can be taken out of the document.
    if (!eps && (std::exchange(copies, page.copies) != 1 || page.copies != 1))
        out << "/#copies " << page.copies << " def\n";
    inject(xlat_point::page_end);
    out << (eps && !job.options.eps ? "showpage\n" : "shpg\n");
    comment("%%PageTrailer\n");
}

void xlat_document::write_page(const xlat_page& page, bool sets_medium) {
    // The count goes up before the first injection, which derives its page index from it.
    ++pages;
    if (!eps && job.options.comments) {
        out << "%%Page: " << page.label << ' ' << pages << '\n';
        if (page.plate)
            out << "%%PlateColor: " << xlat_comment{page.plate->name} << '\n';
        write_box("PageBoundingBox", page.box(), "\n%%BeginPageSetup\n");
    }
    if (!eps)
        inject(xlat_point::page_setup_begin);
    // `sets_medium` is false when all pages share the medium that the document's setup has already
    // set.
    if (!eps && sets_medium) {
        write_medium(page);
        write_overprint_mode(page);
    }
    out << "ps\n";
    inject(xlat_point::page_setup_end);
    comment(eps ? "" : "%%EndPageSetup\n");
    write_body(page);
}

// ----- whole documents

rip_status xlat_document::write_whole(std::span<const xlat_page> all, const xlat_uses& uses, bool is_whole_job) {
    // The header needs the boxes and colours of all pages, so this comes before any output. There
    // must be at least one page, because `front` is called on the span below.
    for (const xlat_page& page : all)
        take_note_of(page);
    xlat_list_colours(uses, custom_colours, process_colours);

    write_identification(&uses);
    if (job.options.comments) {
        write_header_box(all.front());
        if (!eps)
            out << "%%Pages: " << all.size() << "\n%%PageOrder: Ascend\n";
        write_colour_comments();
        write_profiles(uses);
    }
    // This line is written even when the other comments are turned off, as is the one that starts
    // the file.
    out << "%%EndComments\n";
    write_prolog(&uses);
    write_resources(uses);
    if (!eps) {
        write_medium(all.front());
        write_overprint_mode(all.front());
    }
    if (xlat_guards_jpeg(job.options, &uses))
        out << "setdct\n";
    // When a job makes several files, this point and `document_end` are left out of each; the
    // other points are still injected in every file.
    if (is_whole_job)
        inject(xlat_point::setup_end);
    comment("%%EndSetup\n");

    // `medium` holds the first page's medium by now. In an EPS it is unset and equals none, but
    // `write_page` sets no medium there anyway.
    const bool all_alike = std::ranges::all_of(all, [this](const xlat_page& page) { return page.medium() == medium; });
    for (const xlat_page& page : all)
        write_page(page, !all_alike);
    comment("%%Trailer\n");
    out << "end\n";
    comment("%%EOF\n");
    if (is_whole_job)
        inject(xlat_point::document_end);
    return close();
}

rip_status xlat_document::write_streamed_header() {
    write_identification(nullptr);
    // Each "(atend)" is a promise that `write_streamed_trailer` has to keep.
    comment("%%BoundingBox: (atend)\n%%HiResBoundingBox: (atend)\n%%Pages: (atend)\n%%PageOrder: Ascend\n"
            "%%DocumentCustomColors: (atend)\n%%EndComments\n");
    write_prolog(nullptr);
    xlat_write_fonts(job, {}, fonts, out);
    inject(xlat_point::setup_end);
    comment("%%EndSetup\n");
    return send();
}

rip_status xlat_document::write_streamed_page(const xlat_page& page, const xlat_uses& uses) {
    ++pages;
    take_note_of(page);
    // The lists are members because the trailer prints them after the last page.
    xlat_list_colours(uses, custom_colours, process_colours);
    if (job.options.comments)
        out << "%%Page: " << page.label << ' ' << pages << "\n%%BeginPageSetup\n";
    inject(xlat_point::page_setup_begin);
    if (job.options.comments) {
        write_box("PageBoundingBox", page.box(), " \n");
        write_hires_box(page.box());
        if (page.plate)
            out << "%%PlateColor: " << xlat_comment{page.plate->name} << '\n';
    }
    write_resources(uses);
    // No medium is set before the first page, so that page always writes its own; a later one does
    // so only if it differs from the page before.
    if (page.medium() != medium)
        write_medium(page);
    write_overprint_mode(page);
    inject(xlat_point::page_setup_end);
    comment("%%EndPageSetup\n");
    out << "ps\n";
    write_body(page);
    // The finished page is pushed out to the file before the next one begins, and an error is
    // reported for the page at which it came up.
    RETURN_IF_FAILED(send());
    return ps_file_flush(job.ctx, file);
}

rip_status xlat_document::write_streamed_trailer() {
    comment("%%Trailer\n");
    out << "end\n";
    if (job.options.comments) {
        // A box given by the job replaces the one gathered from the marks. It also serves as the
        // high-resolution box if the job gave none.
        const xlat_box box = job.docinfo.box.value_or(all_marks);
        out << "%%Pages: " << pages << '\n';
        write_box("BoundingBox", box, "\n");
        write_hires_box(job.docinfo.hires_box.value_or(box));
        write_colour_comments();
        out << "%%EOF\n";
    }
    inject(xlat_point::document_end);
    return close();
}

} // namespace rip
