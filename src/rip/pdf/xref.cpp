// Cross-reference sections, from the newest one back to the first.
#include "rip/kernel/file.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/scanner.h"
#include "rip/kernel/vm.h"
#include "rip/kernel/filter.h"
#include "rip/pdf/document.h"
#include "rip/pdf/plaintext.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <unordered_set>

namespace rip {
namespace {

// Objects in a file of this many bytes: more can't be meant, and would only take memory.
int64_t object_limit(int64_t file_length) { return (int64_t{1} << 23) + std::max<int64_t>(file_length, 0); }

// A run of consecutive object numbers in a table, from first to first + count - 1. While lines is
// empty, places follow from width: with entries at 1000 and a width of 20, entry 3 lies at 1060.
// Otherwise lines holds count + 1 places, so position(count) works in both cases and gives the end
// of the part.
struct subsection {
    int64_t first, count;
    int64_t entries;              // where their text lies
    int64_t width = 20;           // of each
    std::vector<int64_t> lines{}; // where each entry and the text behind the last one lie, if their lines differ

    int64_t position(int64_t i) const { return lines.empty() ? entries + width * i : lines[static_cast<size_t>(i)]; }
};

// One link of the chain, as parse leaves it. A table has its parts listed here and its entries
// still in the file; a stream leaves parts empty, and its data are decoded only when fill gets to
// it.
struct section {
    int64_t offset = 0;
    int64_t child = -1; // the newer section that referred to it
    bool via_hybrid = false;
    bool is_stream = false;
    ps_holder dict;                // trailer or stream dictionary
    std::vector<subsection> parts; // of a table
    int64_t body = 0;              // after the keyword `trailer`, or the stream's data
};

// Collects the entries by walking the chain: run parses a section, fills the result from it and
// then follows Prev. As newer sections come first, entry lets the first value for an object stand.
// The methods share the position of one file, so each must seek, or go on where the one before it
// stopped. An object serves a single run, since sections, seen and size are not reset.
class xref_reader {
public:
    xref_reader(rip_context* ctx, ps_file* file, pdf_xref_result& result)
        : ctx(ctx), file(file), result(result), length(file_length(ctx, file)) {}

    // The file must stand at the newest section on the call. The loop appends to sections while it
    // goes through them, so a reference to an element must not be kept across add, which can move
    // them all.
    rip_status run(std::vector<int64_t>* ends) {
        if (rip_status status = add(ps_file_tell(file), -1, false); failed(status))
            return status;
        // The Size of the newest section is the limit for all older ones too, so it must be known
        // and within bounds before the first fill.
        if (!ps_get_integer(ps_dict_get(trailer(sections[0]), "Size"_n), &size))
            return rip_status::typecheck;
        if (size < 0 || size > object_limit(length))
            return rip_status::rangecheck;
        for (size_t i = 0; i < sections.size(); ++i) {
            if (rip_status status = fill(sections[i]); failed(status))
                return status;
            const ps_dict* dict = trailer(sections[i]);
            int64_t next;
            bool hybrid = false;
            // The stream of a hybrid file is read after its own table and before Prev. That order
            // gives it precedence over the older sections, but not over the table, except for the
            // free entries that fill_hybrid takes out.
            if (!sections[i].is_stream && ps_get_integer(ps_dict_get(dict, "XRefStm"_n), &next)) {
                if (rip_status status = fill_hybrid(sections[i], next); failed(status))
                    return status;
                hybrid = true;
            }
            const ps_value previous = ps_dict_get(dict, "Prev"_n);
            if (previous == ps_no_value)
                break;
            if (!ps_get_integer(previous, &next))
                return rip_status::ioerror;
            // Ends the walk without an error: what was read up to here stands. Without this test,
            // two sections that name each other as Prev would be read for ever.
            if (seen.contains(next)) // a chain that leads back
                break;
            if (rip_status status = add(next, sections[i].offset, hybrid); failed(status))
                return status;
        }
        result.start = sections[0].offset;
        result.from_stream = sections[0].is_stream;
        result.trailer = ps_share(ctx, ps_value(trailer(sections[0])));
        return ends ? collect_ends(*ends) : rip_status::ok;
    }

private:
    static ps_dict* trailer(const section& s) { return pdf_dict_of(s.dict); }

    rip_status add(int64_t offset, int64_t child, bool via_hybrid) {
        section s;
        s.child = child;
        s.via_hybrid = via_hybrid;
        const rip_status status = parse(offset, s);
        if (!failed(status)) {
            // Both places are noted, the one referred to and the one behind the blanks, as a later
            // Prev may name either of them. If 500 leads to a section at 502, then 500 and 502
            // both count as seen.
            seen.insert(offset);
            seen.insert(s.offset);
            sections.push_back(std::move(s));
        }
        return status;
    }

    // The table may call those objects free that older readers can't find, as the stream tells where they are.
    rip_status fill_hybrid(const section& table, int64_t offset) {
        // A stream that was read before has nothing new to give, so this is no error. The section
        // made here never enters sections, and so has no revision end of its own.
        if (!seen.insert(offset).second)
            return rip_status::ok;
        section s;
        rip_status status = parse(offset, s);
        if (!failed(status)) {
            // Three steps in a fixed order: empty the table's free entries, let the stream fill
            // them, then put back those still empty. If object 7 is free in the table and the
            // stream has it, the stream's entry stays. If the stream doesn't have it, the free
            // entry returns, so that an older section can't bring object 7 back.
            const std::vector<std::pair<int64_t, int64_t>> hidden = take_free_entries(table);
            status = fill(s);
            for (const auto& [number, position] : hidden)
                if (xref_entry* e = entry(number))
                    e->offset = position;
        }
        return status;
    }

    // Removes the entries of free objects that the table has given, and returns their numbers and positions.
    std::vector<std::pair<int64_t, int64_t>> take_free_entries(const section& table) {
        std::vector<std::pair<int64_t, int64_t>> found;
        for (const subsection& part : table.parts) {
            for (int64_t i = 0; i < part.count; ++i) {
                xref_entry& e = result.table[static_cast<size_t>(part.first + i)];
                const int64_t position = part.position(i);
                char text[20];
                // An equal offset shows that the entry came from this table and not from a newer
                // section. The generation is tested as well because an entry from a stream could
                // hold the same number as its offset; its generation is masked to be zero or more,
                // so it is never -1.
                if (e.offset != position || e.generation != -1 ||
                    ps_file_seek_read(ctx, file, position, text, sizeof text) != rip_status::ok || text[17] != 'f')
                    continue;
                found.emplace_back(part.first + i, position);
                e.offset = -1;
            }
        }
        return found;
    }

    // Finds out what stands there.
    rip_status parse(int64_t offset, section& s) {
        // Leaves the section's offset, dictionary and body set, but puts nothing into the result.
        // An x begins a table; anything else must be the header of an object that is a stream.
        if (offset < 0 || failed(ps_file_seek(ctx, file, offset)))
            return rip_status::ioerror;
        skip_blanks(ctx, file);
        s.offset = ps_file_tell(file);
        if (peek(ctx, file) == 'x')
            return parse_table(s);
        int c;
        while ((c = ps_file_getc(ctx, file)) != 'o') // the object's header
            if (c < 0 || !strchr("0123456789 \t\r\n", c) || !c)
                return rip_status::ioerror;
        if (ps_file_getc(ctx, file) != 'b' || ps_file_getc(ctx, file) != 'j')
            return rip_status::ioerror;
        s.is_stream = true;
        s.dict = {ctx, pdf_scan_object(ctx, file, nullptr, -1, 0, true)};
        if (!pdf_is_stream(s.dict))
            return rip_status::ioerror;
        s.body = s.dict.get().as<pdf_stream>()->offset;
        return rip_status::ok;
    }

    rip_status parse_table(section& s) {
        if (!take_word(ctx, file, "xref"))
            return rip_status::ioerror;
        for (;;) {
            skip_blanks_and_comments(ctx, file);
            int c = peek(ctx, file);
            if (c == 't')
                break;
            subsection part{};
            if (!take_number(ctx, file, part.first) || !skip_blanks(ctx, file) || !take_number(ctx, file, part.count))
                return rip_status::ioerror;
            while ((c = peek(ctx, file)) == ' ' || c == '\t')
                static_cast<void>(ps_file_getc(ctx, file));
            if (c != '\r' && c != '\n') // a third word
                return rip_status::ioerror;
            while ((c = peek(ctx, file)) == '\r' || c == '\n')
                static_cast<void>(ps_file_getc(ctx, file));
            part.entries = ps_file_tell(file);
            // Some writers, and people, end the entries with a line feed only.
            if (char text[20]; ps_file_seek_read(ctx, file, part.entries, text, sizeof text) == rip_status::ok &&
                               text[18] == '\n' && !strchr(" \r\n", text[19]))
                part.width = 19;
            // Bounds the count by what the rest of the file can hold, before find_lines loops over
            // it and stores a place for each entry. With 1000 bytes left and a width of 20, a
            // count of 51 passes and 52 doesn't.
            if (part.count > (length - part.entries) / part.width + 1)
                return rip_status::ioerror;
            if (part.count > 0 && !has_even_lines(part))
                find_lines(part);
            // Goes on behind the last entry, where the next part or the trailer begins. The checks
            // above have moved the position, so it must be set even for a part with no entries.
            if (failed(ps_file_seek(ctx, file, part.position(part.count))))
                return rip_status::ioerror;
            s.parts.push_back(std::move(part));
        }
        if (!take_word(ctx, file, "trailer"))
            return rip_status::ioerror;
        s.body = ps_file_tell(file);
        s.dict = {ctx, pdf_scan_dict_until(ctx, file, "startxref")};
        return s.dict.get().is_error() ? s.dict.get().status() : rip_status::ok;
    }

    // An entry has ten digits, a blank, five digits, a blank and a letter, which makes 18 bytes
    // without the line end. Only the blanks and the letter are tested, not the digits.
    bool has_entry(int64_t position) {
        char text[18];
        return ps_file_seek_read(ctx, file, position, text, sizeof text) == rip_status::ok && text[10] == ' ' &&
               text[16] == ' ' && (text[17] == 'n' || text[17] == 'f');
    }

    // Looks at the last entry only: a line of another length further up usually shifts all that
    // follow, so the last one is then not where the width puts it. The caller makes sure that
    // count is above 0.
    bool has_even_lines(const subsection& part) {
        char end = 0;
        return has_entry(part.position(part.count - 1)) &&
               ps_file_seek_read(ctx, file, part.position(part.count) - 1, &end, 1) == rip_status::ok &&
               (end == '\r' || end == '\n');
    }

    // Tables that were edited, or sent as text, have lines of other lengths. The part stays as it is when something
    // else than entries stands there.
    void find_lines(subsection& part) {
        constexpr int64_t entry_length = 18;
        std::vector<int64_t> lines;
        int64_t position = part.entries;
        // Runs once more than there are entries, to store the place behind the last one, where no
        // entry is asked for. The places go into the part only when all were found; an early
        // return leaves lines empty and the fixed width in force.
        for (int64_t i = 0; i <= part.count; ++i) {
            if (failed(ps_file_seek(ctx, file, position)) || !skip_blanks(ctx, file))
                return;
            position = ps_file_tell(file);
            lines.push_back(position);
            if (i < part.count && !has_entry(position))
                return;
            position += entry_length;
        }
        part.lines = std::move(lines);
    }

    // The entry, when no newer section had one.
    xref_entry* entry(int64_t number) {
        // An offset of -1 marks an empty entry. The table grows only as far as the numbers in use,
        // not to Size. The number must have passed fits, as a negative one would become a huge
        // index. The pointer holds only until the next call, which may move the table.
        const auto at = static_cast<size_t>(number);
        if (at >= result.table.size())
            result.table.resize(at + 1);
        return result.table[at].offset == -1 ? &result.table[at] : nullptr;
    }

    // With a Size of 10, a part of 12 objects from 0 is refused; when repair is on, it passes up
    // to object_limit. A part that begins elsewhere gets that wider limit only if knows_numbers is
    // true.
    bool fits(int64_t first, int64_t count, bool knows_numbers = false) const {
        const bool lenient = (first == 0 || knows_numbers) && ctx->params.repair_broken_pdf;
        return first >= 0 && count >= 0 && first + count <= (lenient ? object_limit(length) : size);
    }

    // Some tools that join or update documents tell too small a Size. A table that begins with object 0 is sure of its
    // numbers all the same; one that doesn't may have miscounted them, unless it leads to an object of the right one.
    bool knows_numbers(const subsection& part) {
        constexpr int64_t most_tries = 8;
        // Looks at no more than the first eight entries, free ones included, and one match is
        // enough. For entry 2 of a part that begins at 40, the text at its offset must begin with
        // 42.
        for (int64_t i = 0; i < std::min(part.count, most_tries); ++i) {
            char text[20];
            if (ps_file_seek_read(ctx, file, part.position(i), text, sizeof text) != rip_status::ok || text[17] != 'n')
                continue;
            int64_t offset = 0, number;
            std::from_chars(text, text + 10, offset);
            if (!failed(ps_file_seek(ctx, file, offset)) && skip_blanks(ctx, file) && take_number(ctx, file, number) &&
                number == part.first + i)
                return true;
        }
        return false;
    }

    rip_status fill(section& s) {
        if (s.is_stream)
            return fill_from_stream(s);
        for (const subsection& part : s.parts) {
            // The first test needs no reading. Only when it fails does knows_numbers go to the
            // file to see whether the wider limit may apply.
            if (!fits(part.first, part.count) && !fits(part.first, part.count, knows_numbers(part)))
                return rip_status::rangecheck;
            for (int64_t i = 0; i < part.count; ++i)
                if (xref_entry* e = entry(part.first + i))
                    e->offset = part.position(i);
        }
        return rip_status::ok;
    }

    rip_status fill_from_stream(section& s) {
        const ps_dict* dict = trailer(s);
        int64_t own_size, widths[3];
        const ps_value w = ps_dict_get(dict, "W"_n);
        if (!ps_get_integer(ps_dict_get(dict, "Size"_n), &own_size) || !ps_is_array(w) || w.as<ps_array>()->length != 3)
            return rip_status::typecheck;
        // At most 8 bytes for each field lets a field fit into 64 bits and a whole entry into the
        // 24 bytes of the buffer below. A total of 0 is refused because entries would then take no
        // data, whatever their count.
        for (uint32_t i = 0; i < 3; ++i)
            if (!ps_get_integer(w.as<ps_array>()->items[i], &widths[i]))
                return rip_status::typecheck;
            else if (widths[i] < 0 || widths[i] > 8)
                return rip_status::rangecheck;
        const int64_t width = widths[0] + widths[1] + widths[2];
        if (width == 0)
            return rip_status::rangecheck;
        // Pairs of first number and count. Without Index there is one pair, from 0 to the stream's
        // own Size, which may differ from that of the newest section.
        std::vector<int64_t> ranges{0, own_size};
        if (const ps_value index = ps_dict_get(dict, "Index"_n); index != ps_no_value) {
            if (!ps_is_array(index))
                return rip_status::typecheck;
            ranges.clear();
            for (ps_value v : *index.as<ps_array>())
                if (int64_t number; ps_get_integer(v, &number))
                    ranges.push_back(number);
                else
                    return rip_status::typecheck;
        }

        // Flate data that lack their last block would go on into the line end before the keyword.
        int64_t size = 0;
        const bool is_sized = ps_get_integer(ps_dict_get(dict, "Length"_n), &size) && size > 0 &&
                              pdf_stream_ends_after(ctx, file, s.body, size);
        if (failed(ps_file_seek(ctx, file, s.body)))
            return rip_status::ioerror;
        // The reference is for the subfile, so it must be given back here when none could be made.
        // Later the same goes for data when the filters fail; after that, held is in charge of the
        // decoded file.
        ps_ref(file);
        ps_value data = subfile_decode_new(ctx, file, is_sized ? size : 0, is_sized ? "" : "endstream");
        if (data.is_error()) {
            ps_unref(ctx, file);
            return data.status();
        }
        const ps_value decoded =
            pdf_filters_apply(ctx, nullptr, data, ps_dict_get(dict, "Filter"_n), ps_dict_get(dict, "DecodeParms"_n));
        if (decoded.is_error()) {
            ps_unref(ctx, data);
            return decoded.status();
        }
        const ps_holder held(ctx, decoded);
        // Takes the numbers in pairs; an odd one at the end is ignored. Each range is checked
        // before its entries are read, but earlier ranges are in the table by then, so a failure
        // leaves it half filled until pdf_xref_read clears it.
        for (size_t r = 0; r + 1 < ranges.size(); r += 2) {
            const int64_t first = ranges[r], count = ranges[r + 1];
            if (!fits(first, count))
                return rip_status::rangecheck;
            for (int64_t i = 0; i < count; ++i) {
                uint8_t bytes[24];
                if (failed(ps_file_read(ctx, ps_as_file(decoded), bytes, width)))
                    return rip_status::ioerror;
                const uint8_t* p = bytes;
                // A field of width 0 keeps its default, which is type 1 for the first. With widths
                // 0, 2 and 1, the bytes 01 2C 00 give type 1, then 300 and 0, as the high byte
                // comes first.
                uint64_t fields[3] = {1, 0, 0};
                for (int f = 0; f < 3; ++f) {
                    if (widths[f])
                        fields[f] = 0;
                    for (int64_t k = 0; k < widths[f]; ++k)
                        fields[f] = fields[f] << 8 | *p++;
                }
                if (xref_entry* e = entry(first + i)) {
                    // Without the mask, eight bytes of FF would become -1, the mark of an empty
                    // entry, and an older section could overwrite it.
                    e->offset = static_cast<int64_t>(fields[1] & INT64_MAX);
                    e->generation = static_cast<int32_t>(fields[2] & INT32_MAX);
                    e->type = fields[0] > 2 ? xref_type::reserved : static_cast<xref_type>(fields[0]);
                }
            }
        }
        // One wrong place loses an object, or takes another for it. A repair finds them all.
        constexpr int64_t rest = 4096;
        return ctx->params.repair_broken_pdf && filter_meets_damage_in_rest(ctx, ps_as_file(decoded), rest)
                   ? rip_status::ioerror
                   : rip_status::ok;
    }

    // ----- where revisions end

    rip_status collect_ends(std::vector<int64_t>& ends) {
        // Goes from the oldest section to the newest but one; the newest gets no end. In a
        // linearized file, the end found behind one section belongs to the next newer one, so
        // pending carries it over to the next round, which then uses it and doesn't search for its
        // own.
        int64_t pending = -1;
        for (size_t i = sections.size() - 1; i > 0; --i) {
            const section& s = sections[i];
            int64_t end = pending;
            pending = -1;
            if (end < 0) {
                bool linearized = false;
                if (rip_status status = revision_end(s, end, linearized); failed(status))
                    return status;
                if (linearized) {
                    pending = end;
                    continue;
                }
            }
            // A section reached through the Prev of a hybrid table isn't counted as a revision of
            // its own. This comes after the search, so its end must still be readable.
            if (s.via_hybrid)
                continue;
            if (std::find(ends.begin(), ends.end(), end) != ends.end())
                return rip_status::ioerror;
            ends.push_back(end);
        }
        return rip_status::ok;
    }

    // The file's position is just after `startxref` then.
    rip_status find_startxref(const section& s) {
        if (failed(ps_file_seek(ctx, file, s.body)))
            return rip_status::ioerror;
        if (!s.is_stream)
            return skip_past(ctx, file, "startxref") ? rip_status::ok : rip_status::ioerror;
        // Length is only a shortcut past the data, which might contain the word endstream by
        // chance. If it is missing or reaches beyond the file, the search starts at the body.
        int64_t data = 0;
        if (ps_get_integer(ps_dict_get(trailer(s), "Length"_n), &data) && data > 0 && data < length - s.body)
            static_cast<void>(ps_file_seek(ctx, file, s.body + data));
        const bool fine = skip_past(ctx, file, "endstream") && skip_blanks(ctx, file) &&
                          take_word(ctx, file, "endobj") && skip_blanks(ctx, file) && take_word(ctx, file, "startxref");
        return fine ? rip_status::ok : rip_status::ioerror;
    }

    bool is_linearized() {
        if (failed(ps_file_seek(ctx, file, 0)))
            return false;
        // Only the first object that begins near the start of the file decides. An obj followed by
        // another character is passed over, and the search goes on behind it. The file's position
        // is lost, so the caller has to restore it.
        while (ps_file_tell(file) < 1024) {
            if (!skip_past(ctx, file, " obj"))
                return false;
            const int c = peek(ctx, file);
            if (c < 0 || !c || !strchr(" \r\n<", c))
                continue;
            const ps_holder object(ctx, pdf_scan_object(ctx, file, nullptr, -1, 0, true));
            return ps_is_dict(object.get()) && ps_dict_get(object.get().as<ps_dict>(), "Linearized"_n).is_number();
        }
        return false;
    }

    // Normally the number behind startxref is the section's own offset. In a linearized file it
    // may be that of the newer section which referred to this one, and linearized tells the caller
    // so. The end lies behind the line end: with %%EOF at 5230 and a CR LF, it is 5237.
    rip_status revision_end(const section& s, int64_t& end, bool& linearized) {
        int64_t number = 0;
        if (rip_status status = find_startxref(s); failed(status))
            return status;
        skip_blanks(ctx, file);
        if (!take_number(ctx, file, number))
            return rip_status::ioerror;
        const int64_t position = ps_file_tell(file);
        if (number != s.offset) {
            linearized = number == s.child && is_linearized();
            if (!linearized || failed(ps_file_seek(ctx, file, position)))
                return rip_status::ioerror;
        }
        skip_blanks(ctx, file);
        if (!take_word(ctx, file, "%%EOF"))
            return rip_status::ioerror;
        const int c = ps_file_getc(ctx, file);
        if (c == '\r' && peek(ctx, file) == '\n')
            static_cast<void>(ps_file_getc(ctx, file));
        else if (c != '\r' && c != '\n')
            return rip_status::ioerror;
        end = ps_file_tell(file);
        return rip_status::ok;
    }

    rip_context* ctx;
    ps_file* file;
    pdf_xref_result& result;
    int64_t length, size = 0;
    std::vector<section> sections; // newest first
    // Offsets of all sections read so far, and of the streams of hybrid tables, even those that
    // couldn't be parsed.
    std::unordered_set<int64_t> seen;
};

} // namespace

// The file must stand at the newest section. Pass null for ends when only the table is needed: a
// file whose revision ends can't be found then still reads well. On failure the table and trailer
// are emptied, so nothing half filled gets out, and the same result can be used for another try.
rip_status pdf_xref_read(rip_context* ctx, ps_file* file, pdf_xref_result& result, std::vector<int64_t>* ends) {
    const int operands = ps_operand_count(ctx);
    const rip_status status = xref_reader(ctx, file, result).run(ends);
    ps_pop(ctx, std::max(ps_operand_count(ctx) - operands, 0)); // what the scanner left
    if (failed(status)) {
        result.table.clear();
        result.trailer = {};
    }
    return status;
}

// Gives an array of the ends of all revisions but the newest, oldest first. It is empty when start
// is negative or no table can be read there. If the table reads well but the ends can't be told,
// the status of the first try is returned in place of an array.
ps_value pdf_incremental_offsets(rip_context* ctx, ps_file* file, int64_t start) {
    std::vector<int64_t> ends;
    if (start >= 0 && !failed(ps_file_seek(ctx, file, start))) {
        pdf_xref_result result;
        const rip_status status = pdf_xref_read(ctx, file, result, &ends);
        if (failed(status)) {
            ends.clear();
            // An error only when the file can be read otherwise.
            if (!failed(ps_file_seek(ctx, file, start)) && !failed(pdf_xref_read(ctx, file, result, nullptr)))
                return status;
        }
    }
    ps_array* array = ps_array_new(ctx, ends.size(), ctx->vm_mode);
    if (!array)
        return rip_status::VMerror;
    for (size_t i = 0; i < ends.size(); ++i) // ps_make_int would cut them to 32 bits for old programs.
        array->items[i] = ps_value::of_int(ends[i]);
    return array;
}

} // namespace rip
