// Indirect objects: where the cross-references say they lie, read from there, and kept where that pays.
#include "rip/pdf/document.h"

#include "rip/kernel/file.h"
#include "rip/kernel/filter.h"
#include "rip/kernel/losses.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/scanner.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/fonts.h"
#include "rip/pdf/plaintext.h"

#include <algorithm>
#include <atomic>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <new>
#include <string>
#include <unordered_set>
#include <utility>

namespace rip {

// ----- the document

static int64_t stream_cache_limit() {
    // The usual limit is 50 << 20 = 52,428,800 bytes. The variable replaces it only when its whole
    // text is one positive decimal number: "1000000" counts, while "50M", "0", "-5", an empty text
    // or a number too large for 64 bits leave the usual limit.
    constexpr int64_t usual = int64_t{50} << 20;
    const char* text = std::getenv("D3_CSTREAMCACHE_B");
    if (!text)
        return usual;
    int64_t limit = 0;
    const char* end = text + strlen(text);
    auto [last, error] = std::from_chars(text, end, limit);
    return error == std::errc() && last == end && limit > 0 ? limit : usual;
}

// Makes an empty document in the current VM mode, or returns null when memory is short. The block
// belongs to the VM, so C++ never destroys the document by itself; pdf_document_release has to
// undo what is built here.
pdf_document* pdf_document_new(rip_context* ctx) {
    ps_object* block = vm_alloc(ctx, type_pdf_file, sizeof(pdf_document), ctx->vm_mode);
    if (!block)
        return nullptr;
    // Constructing the document writes over the whole block, including the object header that
    // vm_alloc has filled in. So the header is saved first and put back afterwards.
    const ps_object header = *block;
    auto* doc = new (block) pdf_document{};
    static_cast<ps_object&>(*doc) = header;
    // The counter is shared by all contexts of the process, hence atomic. Serials begin at 1.
    static std::atomic<uint32_t> made = 0;
    doc->serial = ++made;
    doc->version = 1;
    doc->optional_content = ps_no_value;
    doc->security.document = doc;
    doc->streams.limit = stream_cache_limit();
    return doc;
}

// Drops what the document holds, but does not free its block. The references go first, then the
// C++ members.
bool pdf_document_release(rip_context* ctx, ps_object* object) {
    auto* doc = static_cast<pdf_document*>(object);
    pdf_security_end(ctx, doc->security);
    for (ps_value v : doc->objects)
        ps_unref(ctx, v);
    for (ps_value v : {doc->pages, doc->page_resources, doc->spot_functions, doc->trailer, doc->optional_content,
                       doc->oc_configuration, doc->lab_parameters, doc->file})
        ps_unref(ctx, v);
    // The document was built by placement new, so the members with heap memory of their own are
    // destroyed by hand. A new member of that kind needs its line here, or its memory leaks.
    doc->ways_to_pages.~array();
    doc->pages_below.~unordered_map();
    doc->inherited_places.~vector();
    doc->fonts.~unordered_map();
    doc->page_fonts.~unordered_map();
    doc->programs.~unordered_map();
    doc->unicode_maps.~unordered_map();
    doc->font_answers.~vector();
    doc->xref.~vector();
    doc->security.password.~vector();
    doc->streams.~pdf_stream_cache();
    return true;
}

// ----- small things

uint32_t pdf_vm_mode_set(rip_context* ctx, uint32_t mode) {
    // Any mode other than 0 becomes attr_global. The result is the mode before, so that a caller
    // can restore it by a second call.
    return std::exchange(ctx->vm_mode, mode ? uint32_t{attr_global} : 0);
}

// The dictionary is borrowed from the value, and lives no longer than that does. Values that are
// neither dictionary nor stream give null.
ps_dict* pdf_dict_of(ps_value value) {
    if (ps_is_dict(value))
        return value.as<ps_dict>();
    return pdf_is_stream(value) ? value.as<pdf_stream>()->dictionary : nullptr;
}

// ----- cross-references of classic tables

// The text of an entry: offset (10 digits), generation (5 digits), a letter. False when it isn't one.
static bool parse_entry(const char* text, xref_entry& entry) {
    // The text must have at least 18 characters, as the letter is at index 17. "0000000017 00000
    // n" gives offset 17, generation 0 and type offset. The separators at 10 and 16 are not looked
    // at, and `entry` stays untouched when a digit is missing.
    const char* end = text + 10;
    if (!std::all_of(text, end, [](char c) { return c >= '0' && c <= '9'; }) ||
        !std::all_of(text + 11, text + 16, [](char c) { return c >= '0' && c <= '9'; }))
        return false;
    int64_t offset = 0;
    int32_t generation = 0;
    // The results need no check: ten digits fit into 64 bits and five into 32, and the test above
    // has let only digits through.
    std::from_chars(text, end, offset);
    std::from_chars(text + 11, text + 16, generation);
    // With a letter other than n and f, the entry keeps the type it had.
    entry = {offset, generation, text[17] == 'n' ? xref_type::offset : text[17] == 'f' ? xref_type::free : entry.type};
    return true;
}

// Until an entry is read, its generation is -1 and its offset tells where its own text lies in the
// file. Reading replaces both by those of the object. So code that uses an offset from the table
// must first make sure that the generation is no longer -1.
rip_status pdf_xref_load_block(rip_context* ctx, pdf_document* doc, int32_t number) {
    std::vector<xref_entry>& table = doc->xref;
    if (number < 0 || static_cast<size_t>(number) >= table.size())
        return rip_status::rangecheck;
    const auto wanted = static_cast<size_t>(number);
    if (table[wanted].generation != -1)
        return rip_status::ok;
    if (table[wanted].offset < 0)
        return rip_status::rangecheck;
    // Entries are read in blocks of 32 that begin at multiples of 32. Number 70 in a table of 80
    // loads 64 to 79.
    const size_t first = wanted & ~size_t{31}, last = std::min(first + 32, table.size());
    for (size_t i = first; i < last; ++i) {
        xref_entry& entry = table[i];
        char text[20];
        // `shift` starts at 1 only to enter the loop. Each round that finds no entry counts the
        // blanks in front, up to 10, and tries again behind them. A round without blanks, or a
        // failed read, leaves 0 and ends the loop.
        for (int shift = 1; entry.offset >= 0 && entry.generation == -1 && shift;) {
            shift = 0;
            if (ps_file_seek_read(ctx, ps_as_file(doc->file), entry.offset, text, sizeof text) == rip_status::ok) {
                if (parse_entry(text, entry))
                    break;
                // strchr also finds the zero that ends its string, so a zero byte in the text has
                // to be excluded separately.
                while (shift < 10 && strchr(" \r\n", text[shift]) && text[shift])
                    ++shift;
            }
            entry.offset += shift; // The entry is indented.
        }
        // Either the table has no such entry, or it has been read now or earlier.
        if (entry.offset < 0 || entry.generation != -1)
            continue;
        // The wanted entry has to be readable in either mode. A neighbour may fail only when
        // repairs are allowed; it keeps its generation of -1, so a later request tries it again.
        if (!ctx->params.repair_broken_pdf || i == wanted)
            return rip_status::syntaxerror;
        // Its neighbours can be read. Whoever asks for this one has the table rebuilt.
        rip_warn(ctx, "Could not load xref object " + std::to_string(i));
        rip_tell(ctx, "Attempting recovery...");
    }
    return rip_status::ok;
}

// ----- object streams

// "number offset" pairs at the start of the data tell where its objects lie. With `repairs`, the pairs in front of a
// damaged one count, also when there are fewer than told.
static rip_status index_read(pdf_stream_cache::entry& entry, int64_t first, int64_t count, bool repairs) {
    // `first` is where the objects begin, and the offsets count from there. With first = 11, the
    // pairs "11 0 12 25 " put object 11 at 11 and object 12 at 36. The clamp keeps the scan inside
    // the data even if `first` is negative or too large.
    const auto size = static_cast<int64_t>(entry.data.size());
    const auto* p = entry.data.data();
    const auto* end = p + std::clamp<int64_t>(first, 0, size);
    // No object can do with less than two pairs of a digit and a blank.
    if (repairs)
        count = std::min(count, size / 2);
    // The count comes from the file, and is checked before it decides how much memory to reserve.
    if (count < 0 || count > size / 2)
        return rip_status::ioerror;
    entry.starts.reserve(static_cast<size_t>(count));
    for (int64_t i = 0; i < 2 * count; ++i) {
        while (p != end && (*p == ' ' || *p == '\n' || *p == '\r' || *p == '\t' || *p == '\f' || *p == 0))
            ++p;
        int64_t value = 0;
        const auto* digits = p;
        // Stopping at 2^40 keeps the next multiplication by ten far from overflow.
        for (; p != end && *p >= '0' && *p <= '9' && value < int64_t{1} << 40; ++p)
            value = value * 10 + *p - '0';
        if (p == digits) {
            // A number may have been read without its offset. It is dropped, so that both lists
            // stay equally long: "12 0 13" keeps only object 12.
            entry.numbers.resize(entry.starts.size());
            return repairs && !entry.starts.empty() ? rip_status::ok : rip_status::ioerror;
        }
        // Even turns read an object's number, odd ones its offset. An offset behind the data is
        // set to the end of it, which gives that object an empty text.
        if (i & 1)
            entry.starts.push_back(std::min(first + value, size));
        else
            entry.numbers.push_back(static_cast<int32_t>(std::min<int64_t>(value, INT32_MAX)));
    }
    return rip_status::ok;
}

constexpr rip_loss loss_objects{"Some objects of the file are damaged; what they hold may be missing", nullptr};

// Reads and decodes an object stream, reads its index and puts it at the front of the cache.
// Nothing enters the cache unless every step has succeeded.
static rip_status stream_load(rip_context* ctx, pdf_document* doc, int32_t number) {
    pdf_stream_cache& cache = doc->streams;
    const auto info = static_cast<size_t>(number) < doc->xref.size() && number >= 0
                          ? doc->xref[static_cast<size_t>(number)]
                          : xref_entry{};
    // An object stream lies in the file itself, and its Length elsewhere than in itself.
    if (info.type == xref_type::compressed ||
        std::find(cache.loading.begin(), cache.loading.end(), number) != cache.loading.end())
        return rip_status::ioerror;
    // Reading the stream may need other objects, such as its Length, and these may lead back to
    // the same stream. The list of streams being loaded ends such a circle with an error. The
    // guard takes the number off again on every way out.
    cache.loading.push_back(number);
    struct leaving {
        std::vector<int32_t>& list;
        ~leaving() { list.pop_back(); }
    } guard{cache.loading};

    ps_holder stream(ctx, pdf_object_read(ctx, doc, number, 0));
    if (!pdf_is_stream(stream.get()))
        return rip_status::typecheck;
    const ps_dict* dict = stream.get().as<pdf_stream>()->dictionary;
    int64_t first = 0, count = 0;
    // Both values may be references, so they are resolved, and the holders release what that
    // gives.
    ps_holder first_value(ctx, pdf_dict_get_resolved(ctx, doc, dict, "First"_n));
    ps_holder count_value(ctx, pdf_dict_get_resolved(ctx, doc, dict, "N"_n));
    if (!ps_get_integer(first_value.get(), &first) || !ps_get_integer(count_value.get(), &count))
        return rip_status::typecheck;
    ps_holder file(ctx, pdf_stream_open_decoded(ctx, doc, stream.get().as<pdf_stream>()));
    if (!ps_is_file(file.get()))
        return file.get().status();
    pdf_stream_cache::entry entry{number, {}, {}, {}};
    file_step step;
    // `wait` only means that the data are not there yet, so the call is repeated. The data
    // gathered so far stay in the entry.
    do
        step = ps_file_gather(ctx, ps_as_file(file.get()), entry.data);
    while (step == file_step::wait);
    // What a damaged stream gives before it breaks off may be all that is needed.
    if (step == file_step::failed || ps_as_file(file.get())->body->cut_short)
        rip_report_loss(ctx, loss_objects);
    // With repairs allowed, a failed stream is still used if it gave any data. index_read then
    // decides whether at least one pair can be had from them.
    if (step == file_step::failed && (entry.data.empty() || !ctx->params.repair_broken_pdf))
        return rip_status::ioerror;
    if (rip_status status = index_read(entry, first, count, ctx->params.repair_broken_pdf); failed(status))
        return status;
    // Streams unused for longest are at the back and go first. With a limit of 50, entries of 20
    // and 25 and a new one of 10, the one at the back with 25 goes, and 30 remain. A stream larger
    // than the limit empties the cache but is still stored, because callers take the front entry
    // after success.
    const int64_t size = entry.memory();
    while (cache.bytes + size > cache.limit && !cache.entries.empty()) {
        cache.bytes -= cache.entries.back().memory();
        cache.entries.pop_back();
    }
    cache.bytes += size;
    cache.entries.push_front(std::move(entry));
    return rip_status::ok;
}

// Makes the stream the first one in the cache.
static rip_status stream_find(rip_context* ctx, pdf_document* doc, int32_t number) {
    // The order of the list is the order of use. Splicing moves the node without copying it, so
    // pointers into the entry stay valid.
    auto& entries = doc->streams.entries;
    auto found = std::find_if(entries.begin(), entries.end(), [number](const auto& e) { return e.number == number; });
    if (found == entries.end())
        return stream_load(ctx, doc, number);
    entries.splice(entries.begin(), entries, found);
    return rip_status::ok;
}

// The numbers are borrowed from the cache, and last only until a later load drops the entry. Null
// means that the stream could not be loaded.
const std::vector<int32_t>* pdf_object_stream_numbers(rip_context* ctx, pdf_document* doc, int32_t number) {
    return failed(stream_find(ctx, doc, number)) ? nullptr : &doc->streams.entries.front().numbers;
}

std::string_view pdf_stream_cache::entry::text_of(size_t index) const {
    // `index` must be below the size of `starts`. An object ends where the next one in the index
    // starts, the last one at the end of the data.
    const auto start = static_cast<size_t>(starts[index]);
    size_t end = index + 1 < starts.size() ? static_cast<size_t>(starts[index + 1]) : data.size();
    // With starts of 100 and 40, the first object would end before it begins. It gets all the rest
    // of the data, of which the scanner reads one object.
    if (end < start) // The objects lie in another order.
        end = data.size();
    return {reinterpret_cast<const char*>(data.data()) + start, end - start};
}

// `number` is that of the object stream and `index` the place in it, not the number of the object
// that is wanted.
static ps_value compressed_read(rip_context* ctx, pdf_document* doc, int32_t number, int32_t index) {
    if (rip_status status = stream_find(ctx, doc, number); failed(status))
        return status;
    const pdf_stream_cache::entry& entry = doc->streams.entries.front();
    if (index < 0 || static_cast<size_t>(index) >= entry.starts.size())
        return rip_status::ioerror;
    // The text is copied into VM, so the scan does not depend on the entry, which may leave the
    // cache.
    ps_string* text = ps_string_from(ctx, entry.text_of(static_cast<size_t>(index)), ctx->vm_mode);
    if (!text)
        return rip_status::VMerror;
    ps_value file = file_from_data_source(ctx, text, false);
    // Only after a failure is the string released here. Otherwise the file has it, and the holder
    // below releases the file.
    if (file.is_error()) {
        ps_unref(ctx, text);
        return file;
    }
    ps_holder held(ctx, file);
    // No security is passed: encryption covers the object stream as a whole, and its strings are
    // not encrypted once more.
    return pdf_scan_object(ctx, ps_as_file(file), nullptr, -1, 0, false);
}

// ----- fetching

// Leaves the file after "number generation obj", and gives the generation. False when something else stands there.
static bool find_object(rip_context* ctx, ps_file* file, int64_t offset, int32_t number, int64_t& generation) {
    int64_t found;
    // The steps consume the file from left to right, and the first that fails ends the test. For
    // object 12, "12 0 obj" fits, while "13 0 obj" fails at the number. `generation` is set only
    // once the number has matched.
    return !failed(ps_file_seek(ctx, file, offset)) && skip_blanks(ctx, file) && take_number(ctx, file, found) &&
           found == number && skip_blanks(ctx, file) && take_number(ctx, file, generation) && skip_blanks(ctx, file) &&
           take_word(ctx, file, "obj");
}

// Both the bytes that skip_damaged_header looks at and the distance at which correct_found_table
// still takes two offsets for the same object.
constexpr int longest_header = 64;

// Leaves the file where an object begins whose header is damaged: behind the word `obj` or, without it, at the first
// bracket.
static bool skip_damaged_header(rip_context* ctx, ps_file* file, int64_t offset) {
    if (failed(ps_file_seek(ctx, file, offset)))
        return false;
    std::string header;
    // For "12 0 0bj <<" this stops in front of the first "<", and for "12 0obj<<" behind "obj".
    // The test for 0 is needed because strchr would take a zero byte for the end of its string,
    // and so for a bracket.
    for (int c; header.size() < longest_header && (c = peek(ctx, file)) >= 0 && (c == 0 || !strchr("<[(/", c));) {
        header += static_cast<char>(ps_file_getc(ctx, file));
        if (header.ends_with("obj"))
            return true;
    }
    // False when 64 bytes have brought neither. The end of the file counts as success, and leaves
    // the scanner to find nothing.
    return header.size() < longest_header;
}

// A table that is right about most of the objects that a repair has found knows the others, too: their headers are
// damaged.
static void correct_found_table(rip_context* ctx, const pdf_document* doc, std::vector<xref_entry>& found) {
    ps_file* file = ps_as_file(doc->file);
    // Works on a copy, since entries not read yet are loaded here, and unreadable ones cleared,
    // without changing the document's table.
    std::vector<xref_entry> old = doc->xref;
    found.resize(std::max(found.size(), old.size()));
    std::unordered_set<int64_t> places;
    size_t objects = 0, agreed = 0;
    const auto has_header = [ctx, file](int64_t offset, size_t number) {
        int64_t generation;
        return find_object(ctx, file, offset, static_cast<int32_t>(number), generation);
    };
    for (size_t i = 0; i < old.size(); ++i) {
        char text[20];
        if (old[i].offset >= 0 && old[i].generation == -1 &&
            (ps_file_seek_read(ctx, file, old[i].offset, text, sizeof text) != rip_status::ok ||
             !parse_entry(text, old[i])))
            old[i] = {};
        // Counts the objects that the repair found within the old table's range. `agreed` counts
        // those of them that the old table has with the same type and in a matching place.
        objects += found[i].offset >= 0;
        if (found[i].offset < 0 || found[i].type != old[i].type)
            continue;
        // Many tables lead to the line end before the object, and the repair to what follows a damaged header.
        const bool is_offset = old[i].type == xref_type::offset;
        const int64_t distance = found[i].offset - old[i].offset;
        // Different offsets still agree in two cases: the old one leads to a proper header with
        // this number, or the found one lies less than 64 bytes behind it and has no header
        // itself. Entries in object streams have to match exactly.
        if (distance != 0 && !(is_offset && has_header(old[i].offset, i)) &&
            !(is_offset && distance > 0 && distance < longest_header && !has_header(found[i].offset, i)))
            continue;
        ++agreed;
        if (is_offset)
            places.insert(old[i].offset);
    }
    // Half is enough: of 10 objects, 5 must agree. With fewer, the old table is not believed in
    // anything.
    if (agreed * 2 < objects)
        return;
    for (size_t i = 0; i < old.size(); ++i) {
        const bool is_offset = old[i].type == xref_type::offset && old[i].offset > 0;
        // An object that the repair missed comes from the old table, unless its offset already
        // belongs to an object that agreed. One found elsewhere is replaced only if the old offset
        // has its header, or the found one has none.
        if (found[i].offset < 0 ? old[i].type == xref_type::compressed || (is_offset && !places.contains(old[i].offset))
                                : is_offset && old[i].offset != found[i].offset &&
                                      (has_header(old[i].offset, i) ||
                                       (found[i].type == xref_type::offset && !has_header(found[i].offset, i))))
            found[i] = old[i];
    }
}

// The cross-references lead to the wrong places. Only once for a document.
static bool rebuild_table(rip_context* ctx, pdf_document* doc) {
    if (!ctx->params.repair_broken_pdf || doc->flags & pdf_repaired)
        return false;
    // Set before the work starts, so that reads during the rebuild cannot start another, and a
    // failed attempt is not repeated. It also bounds the recursion in pdf_object_read.
    doc->flags |= pdf_repaired;
    const std::vector<uint8_t>& password = doc->security.password;
    const ps_value name = password.empty()
                              ? ps_value(rip_status::ok)
                              : ps_name_intern(ctx, {reinterpret_cast<const char*>(password.data()), password.size()});
    pdf_xref_result result;
    if (failed(pdf_xref_rebuild(ctx, ps_as_file(doc->file), result, name, doc->security.certificate)))
        return false;
    correct_found_table(ctx, doc, result.table);
    // This invalidates references to entries of the old table. After a rebuild, callers must look
    // their entry up again.
    doc->xref = std::move(result.table);
    return true;
}

// Some writers use the short keys of inline images for streams, too. `F` usually names a file that has the data.
static void complete_keys(rip_context* ctx, ps_dict* dict) {
    const bool image = ps_dict_get(dict, "Subtype"_n) == "Image"_n;
    for (const auto& [short_key, key] : pdf_inline_image_keys) {
        const ps_value value = ps_dict_get(dict, short_key);
        if (value == ps_no_value || ps_dict_get(dict, key) != ps_no_value)
            continue;
        // So `/F /FlateDecode` becomes a Filter, while `/F (data.bin)` remains the name of a file.
        const bool names_filters = value.is_name() || (ps_is_array(value) && value.as<ps_array>()->length > 0 &&
                                                       value.as<ps_array>()->items[0].is_name());
        // Outside images, the other short keys may have meanings of their own, so only the filter
        // and its parameters are completed there. If adding a key fails, the stream just stays
        // without it.
        if (key == "Filter"_n ? names_filters : image || key == "DecodeParms"_n)
            static_cast<void>(ps_dict_give(ctx, dict, key, ps_ref(value)));
    }
}

// The caller owns the result. Null stands for objects that the table lacks, reserves or calls
// free, ps_no_value for those that cannot be found where they should be; errors may come back,
// too. Each rebuild is followed by a fresh call, because `entry` then refers to a table that is
// gone.
ps_value pdf_object_read(rip_context* ctx, pdf_document* doc, int32_t number, int32_t generation) {
    if (number <= 0 || static_cast<size_t>(number) >= doc->xref.size()) // No object has the number 0.
        return ps_null;
    xref_entry& entry = doc->xref[static_cast<size_t>(number)];
    if (entry.offset >= 0 && entry.generation == -1 && failed(pdf_xref_load_block(ctx, doc, number)))
        return rebuild_table(ctx, doc) ? pdf_object_read(ctx, doc, number, generation) : ps_no_value;
    if (entry.type == xref_type::reserved)
        return ps_null;
    if (entry.type == xref_type::compressed) {
        // For compressed entries, `offset` holds the number of the object stream and `generation`
        // the index in it. `entry` is not used after this call, which may itself have the table
        // rebuilt.
        const ps_value value = compressed_read(ctx, doc, static_cast<int32_t>(entry.offset), entry.generation);
        return value == rip_status::ok ? ps_no_value : value;
    }
    ps_file* file = ps_as_file(doc->file);
    int64_t found;
    // Offset 0 is where the file's own header belongs, so it hints at a wrong table.
    if (entry.type == xref_type::offset && entry.offset == 0 && rebuild_table(ctx, doc))
        return pdf_object_read(ctx, doc, number, generation);
    if (generation != entry.generation || entry.type == xref_type::free) {
        // Some writers give a wrong generation, in the table or in references, or call an object free that they use.
        if (ctx->params.repair_broken_pdf && entry.offset > 0 && find_object(ctx, file, entry.offset, number, found))
            entry = {entry.offset, static_cast<int32_t>(found), xref_type::offset};
        else if (generation != entry.generation)
            return ps_no_value;
        generation = entry.generation; // The object is encrypted with its own.
    }
    // Without a header, the first object that a repair finds may begin the file.
    if (entry.type == xref_type::free || entry.offset < (doc->flags & pdf_repaired ? 0 : 1))
        return ps_null;
    if (!find_object(ctx, file, entry.offset, number, found)) {
        // A rebuild comes first, as a wrong offset is likelier to be cured by it. Only when none
        // is possible any more are the bytes at this place taken for the object, whatever their
        // header says.
        if (rebuild_table(ctx, doc))
            return pdf_object_read(ctx, doc, number, generation);
        if (!skip_damaged_header(ctx, file, entry.offset))
            return ps_no_value;
    }
    const ps_value value =
        pdf_scan_object(ctx, file, doc->encrypted() ? &doc->security : nullptr, number, generation, true);
    if (pdf_is_stream(value) && ctx->params.repair_broken_pdf)
        complete_keys(ctx, value.as<pdf_stream>()->dictionary);
    return value == rip_status::ok ? ps_no_value : value;
}

ps_value pdf_cache_find(const pdf_document* doc, int32_t number) {
    // The low ten bits choose one of 1024 buckets: objects 6, 1030 and 2054 share bucket 6, and
    // the full number is the key there. The result is borrowed.
    const ps_value bucket = doc->objects[static_cast<uint32_t>(number) & 1023];
    return ps_dict_get(bucket, ps_value::of_int(number));
}

size_t pdf_count_loaded(const pdf_document* doc) {
    size_t count = doc->fonts.size();
    for (const ps_value bucket : doc->objects)
        if (ps_is_dict(bucket))
            count += bucket.as<ps_dict>()->count;
    return count;
}

rip_status pdf_cache_store(rip_context* ctx, pdf_document* doc, int32_t number, ps_value object) {
    const ps_value bucket = doc->objects[static_cast<uint32_t>(number) & 1023];
    // A global dictionary must not refer to local memory, so such an object is left out. That is
    // no error: success does not promise that the object is in the cache.
    if (!ps_is_dict(bucket) || (bucket.object()->global() && !ps_is_global(object)))
        return rip_status::ok;
    return ps_dict_give(ctx, bucket.as<ps_dict>(), ps_value::of_int(number), ps_ref(object));
}

// The caller must release the result in each case: a direct value and a cached one get another
// reference, and one read from the file is new. Reading does not put the object into the cache;
// that takes pdf_cache_store.
ps_value pdf_resolve(rip_context* ctx, pdf_document* doc, ps_value value, bool use_cache) {
    if (!pdf_is_ref(value))
        return ps_ref(value);
    if (!doc)
        return ps_no_value;
    const auto* reference = value.as<pdf_reference>();
    if (use_cache)
        if (const ps_value cached = pdf_cache_find(doc, reference->number); cached != ps_no_value)
            return ps_ref(cached);
    return pdf_object_read(ctx, doc, reference->number, reference->generation);
}

// `found` is what resolving `value` gave. A missing object and one that really is null both read
// as null, so the table has to tell them apart. Direct values never dangle.
bool pdf_is_dangling(const pdf_document* doc, ps_value value, ps_value found) {
    if (!doc || !pdf_is_ref(value))
        return false;
    if (found == ps_no_value)
        return true;
    const auto* reference = value.as<pdf_reference>();
    if (reference->number < 0 || static_cast<size_t>(reference->number) >= doc->xref.size())
        return true;
    const xref_entry& entry = doc->xref[static_cast<size_t>(reference->number)];
    return entry.type == xref_type::free || entry.offset < 0;
}

ps_value pdf_dict_get_resolved(rip_context* ctx, pdf_document* doc, const ps_dict* dict, ps_value key) {
    const ps_value value = ps_dict_get(dict, key);
    return value == ps_no_value ? value : pdf_resolve(ctx, doc, value);
}

// Replaces a reference in the dictionary by its object, so that later lookups need no reading. The
// result is borrowed from the dictionary, unlike that of pdf_dict_get_resolved. After a failure
// the reference stays where it was.
ps_value pdf_dict_resolve_in_place(rip_context* ctx, pdf_document* doc, ps_dict* dict, ps_value key) {
    const ps_value value = ps_dict_get(dict, key);
    if (!pdf_is_ref(value))
        return value;
    // Kept in the dictionary's own memory, so that a global one can hold it.
    const vm_mode_guard mode(ctx, dict->attributes & attr_global);
    ps_holder object(ctx, pdf_resolve(ctx, doc, value));
    if (object.get() == ps_no_value || object.get().is_error())
        return object.get();
    // The guard only governs new objects. One from the cache may still be local, and a global
    // dictionary cannot take it.
    if (dict->global() && !ps_is_global(object.get()))
        return rip_status::invalidaccess;
    RETURN_IF_FAILED(ps_dict_give(ctx, dict, key, ps_ref(object.get())));
    return object.get();
}

// The same for an item of an array, with a borrowed result. `index` must be below the array's
// length, as it is not checked.
ps_value pdf_array_resolve_in_place(rip_context* ctx, pdf_document* doc, ps_array* array, uint32_t index) {
    const ps_value value = array->items[index];
    if (!pdf_is_ref(value))
        return value;
    const vm_mode_guard mode(ctx, array->attributes & attr_global);
    ps_holder object(ctx, pdf_resolve(ctx, doc, value));
    if (object.get() == ps_no_value || object.get().is_error())
        return object.get();
    if (array->global() && !ps_is_global(object.get()))
        return rip_status::invalidaccess;
    if (rip_status status = vm_array_prepare_write(ctx, array); failed(status))
        return status;
    // The new object is in its place before the old reference is released, so the array never
    // holds a freed value.
    array->items[index] = ps_ref(object.get());
    ps_unref(ctx, value);
    return object.get();
}

ps_value pdf_dict_resolve_items(rip_context* ctx, pdf_document* doc, ps_dict* dict, ps_value key) {
    const ps_value value = pdf_dict_resolve_in_place(ctx, doc, dict, key);
    // Goes one level deep; arrays within the array keep their references. An item that cannot be
    // resolved stays a reference, and the others are still tried.
    if (ps_is_array(value))
        for (uint32_t i = 0; i < value.as<ps_array>()->length; ++i)
            static_cast<void>(pdf_array_resolve_in_place(ctx, doc, value.as<ps_array>(), i));
    return value;
}

void pdf_dict_complete(rip_context* ctx, pdf_document* doc, ps_dict* dict, std::initializer_list<ps_value> keys) {
    // In PDF, an entry that is null equals one that is absent. Removing it lets later code test
    // only for presence. If the dictionary cannot be prepared for writing, the null stays.
    for (const ps_value key : keys)
        if (pdf_dict_resolve_items(ctx, doc, dict, key).is_null() && !failed(vm_dict_prepare_write(ctx, dict)))
            ps_dict_remove(ctx, dict, key);
}

bool pdf_get_numbers(rip_context* ctx, pdf_document* doc, ps_value array, std::span<float> numbers) {
    const ps_holder list(ctx, pdf_resolve(ctx, doc, array));
    // The length must match exactly: four numbers want an array like [0 0 612 792], and one with
    // five items fails.
    if (!ps_is_array(list.get()) || list.get().as<ps_array>()->length != numbers.size())
        return false;
    for (size_t i = 0; i < numbers.size(); ++i) {
        const ps_holder item(ctx, pdf_resolve(ctx, doc, list.get().as<ps_array>()->items[i]));
        // The items before a bad one have been written by then, so after false the contents of
        // `numbers` must not be used.
        if (!ps_get_float(item.get(), &numbers[i]))
            return false;
    }
    return true;
}

} // namespace rip
