// The end of the file: cross-references as a table or a stream, and the trailer.
#include "rip/distiller/writer/writer.h"

#include "rip/distiller/writer/encoder.h"
#include "rip/distiller/writer/security.h"
#include "rip/distiller/writer/serialise.h"

#include <algorithm>
#include <set>

namespace rip {
namespace {

using entry_type = dist_xref_entry::type;
// A table has ten digits for an offset, so this is the last one that fits. dist_xref_table fails
// with limitcheck beyond it.
constexpr int64_t largest_table_offset = 9'999'999'999;
// Number 0 heads the list of free numbers and carries this generation, as the format wants.
constexpr int32_t last_generation = 65535;

// Calls `take` for each run of consecutive numbers.
template<class F> void for_each_run(std::span<const dist_xref_entry> entries, F take) {
    // Numbers 0, 1, 2, 7, 8 give a run of three and one of two. A repeated or smaller number ends
    // a run as well, so callers pass entries that ascend without duplicates.
    while (!entries.empty()) {
        size_t n = 1;
        while (n < entries.size() && entries[n].number == entries[n - 1].number + 1)
            ++n;
        take(entries.first(n));
        entries = entries.subspan(n);
    }
}

// `min` keeps the count of zeros from wrapping below 0: a value longer than the width is written
// in full. padded(17, 5) gives 00017.
std::string padded(int64_t value, size_t width) {
    const std::string digits = std::to_string(value);
    return std::string(width - std::min(width, digits.size()), '0') + digits;
}

// 0 needs no byte, 255 needs one and 256 has nine bits and needs two. So a column that holds
// nothing but zeros can vanish from a cross-reference stream.
int bytes_for(int64_t value) { return (static_cast<int>(std::bit_width(static_cast<uint64_t>(value))) + 7) / 8; }

// Returns an entry for each number from 0. Those that were never written are chained as free.
std::vector<dist_xref_entry> entries_of_whole_file(const dist_writer& writer) {
    // The extra place is for number 0. Entries start out as free, which is how the numbers that
    // writer.xref lacks are recognised below.
    std::vector<dist_xref_entry> entries(static_cast<size_t>(writer.last_number) + 1);
    for (const dist_xref_entry& entry : writer.xref)
        entries[static_cast<size_t>(entry.number)] = entry;
    int32_t next_free = 0;
    // Going down lets each free entry name the next higher one, and the highest names 0. If 2 and
    // 4 of 5 numbers were not written, 4 gets 0, 2 gets 4 and number 0 gets 2.
    for (int32_t number = writer.last_number; number >= 0; --number)
        if (dist_xref_entry& entry = entries[static_cast<size_t>(number)]; entry.kind == entry_type::free)
            entry = {number, entry_type::free, std::exchange(next_free, number), number == 0 ? last_generation : 0};
    return entries;
}

std::vector<dist_xref_entry> entries_of_update(const dist_state& state) {
    // The map sorts the entries, as writer.xref has them in the order of writing. If a number
    // occurs twice, the later entry stays.
    std::map<int32_t, dist_xref_entry> by_number;
    for (const dist_xref_entry& entry : state.writer->xref)
        by_number[entry.number] = entry;
    std::vector<dist_xref_entry> entries;
    for (const auto& [number, entry] : by_number)
        entries.push_back(entry);
    return entries;
}

// Writing an object may refer to further ones. Those that lie before it in the store come from the list of numbers, so
// that a long chain of objects takes no longer in one direction than in the other.
rip_status write_referred_objects(dist_state& state) {
    dist_writer& writer = *state.writer;
    const auto write = [&state](dist_object& object) {
        // Objects with a null value are left out. Their numbers become free entries in a whole
        // file, and write_unused_numbers deals with them in an update.
        const bool is_missing = object.number && !object.written && !object.value.is_null();
        return is_missing ? dist_obj_write(state, object) : rip_status::ok;
    };
    // Both loops use an index and ask for the size each time, because writing an object can
    // lengthen either list and would invalidate iterators.
    for (size_t i = 0; i < writer.objects.size(); ++i)
        RETURN_IF_FAILED(write(writer.objects[i]));
    for (size_t i = 0; i < writer.numbered.size(); ++i)
        RETURN_IF_FAILED(write(*writer.numbered[i]));
    // Objects collected in the last object stream reach the file with this call.
    return dist_objstm_flush(state);
}

// pdftoppm 22.12 takes an updated file for damaged when it names an object that it doesn't have, such as the pop-up of
// a note that was copied without it. So all new numbers that stayed unused are nulls.
rip_status write_unused_numbers(dist_state& state) {
    // This has to follow write_referred_objects: before that, numbers whose objects still wait to
    // be written would look unused.
    std::set<int32_t> used;
    for (const dist_xref_entry& entry : state.writer->xref)
        used.insert(entry.number);
    for (int32_t number = state.update->first_number; number < state.update->size; ++number) {
        if (used.contains(number))
            continue;
        dist_object& object = dist_obj_new(state);
        // The number is set directly because the object has to fill this gap. dist_obj_number
        // would choose the number itself.
        object.number = number;
        RETURN_IF_FAILED(dist_obj_write(state, object));
    }
    return dist_objstm_flush(state);
}

} // namespace

std::string dist_file_end(int64_t xref_position) { return "startxref\n" + std::to_string(xref_position) + "\n%%EOF\n"; }

std::string dist_xref_table(dist_state& state, std::span<const dist_xref_entry> entries, const dist_dict& trailer) {
    // Failure can't be returned along with the text, so dist_file_finish looks at state.error
    // before it writes the table.
    if (std::ranges::any_of(entries, [](const dist_xref_entry& entry) { return entry.place > largest_table_offset; }))
        state.fail(rip_status::limitcheck);
    std::string text = "xref\n";
    for_each_run(entries, [&text](std::span<const dist_xref_entry> run) {
        text += std::to_string(run[0].number) + ' ' + std::to_string(run.size()) + '\n';
        // Each entry takes exactly 20 bytes, 10 + 1 + 5 and the last four, so that readers can
        // compute where an entry lies. The table has no form for objects within object streams;
        // dist_file_finish chooses it when those aren't in use.
        for (const dist_xref_entry& entry : run)
            text += padded(entry.place, 10) + ' ' + padded(entry.detail, 5) +
                    (entry.kind == entry_type::free ? " f \n" : " n \n");
    });
    text += "trailer\n<<\n";
    dist_write_dict_entries(state, text, trailer, true);
    return text + ">>\n";
}

rip_status dist_xref_stream_fill(dist_state& state, dist_object& object, std::span<const dist_xref_entry> entries,
                                 const dist_dict& trailer) {
    // The generation 65535 of number 0 is written as 0 here. It would otherwise widen the last
    // column to two bytes in every row.
    const auto detail = [](const dist_xref_entry& e) { return e.kind == entry_type::free ? 0 : e.detail; };
    int widths[3] = {0, 1, 0};
    for (const dist_xref_entry& entry : entries) {
        // A column of width 0 stands for type 1, an object at an offset, so the type is left out
        // when all entries are of that kind. Otherwise one byte holds it.
        widths[0] |= entry.kind != entry_type::in_file;
        widths[1] = std::max(widths[1], bytes_for(entry.place));
        widths[2] = std::max(widths[2], bytes_for(detail(entry)));
    }
    std::string rows;
    for (const dist_xref_entry& entry : entries) {
        // The order of the enumerators matters: their values 0, 1 and 2 are the type numbers of
        // the format.
        const int64_t fields[] = {static_cast<int64_t>(entry.kind), entry.place, detail(entry)};
        // Fields are big-endian, and one of width 0 adds nothing. With a width of 3, the offset
        // 70000 becomes the bytes 01 11 70 in hexadecimal.
        for (int i = 0; i < 3; ++i)
            for (int byte = widths[i]; byte-- > 0;)
                rows += static_cast<char>(fields[i] >> 8 * byte);
    }

    dist_dict dict{{"Type", dist_name{"XRef"}}, {"W", dist_array{widths[0], widths[1], widths[2]}}};
    dict.merge(trailer);
    dist_array index;
    for_each_run(entries, [&index](std::span<const dist_xref_entry> run) {
        index.insert(index.end(), {run[0].number, run.size()});
    });
    // The format assumes one run from 0 to Size when Index is missing. The trailer must therefore
    // have its Size before this function is called.
    if (index != dist_array{0, trailer.get("Size")})
        dict["Index"] = index;
    object.value = std::move(dict);
    object.kind = dist_object_kind::xref_stream;
    // A reader needs the cross-references before it can find the encryption dictionary, so the
    // format leaves them unencrypted.
    object.never_encrypt = object.never_ascii85 = true;
    object.stream = std::make_unique<dist_spool>(state);

    dist_encoder encoder(state, *object.stream);
    if (!object.never_compress) {
        // Predictor 12 stores each byte as its difference from the one above. Columns must equal
        // the length of a row for that, such as 4 for widths of 1, 3 and 0.
        const dist_dict predictor{{"Predictor", 12}, {"Columns", widths[0] + widths[1] + widths[2]}};
        const dist_filter flate{"Flate", predictor, predictor};
        RETURN_IF_FAILED(encoder.open(flate));
        dist_filter_declare(object.dict(), flate);
    }
    RETURN_IF_FAILED(encoder.write(rows.data(), rows.size()));
    return encoder.close();
}

// Returns the trailer's entries Root, Info, Encrypt and ID.
static dist_dict dist_trailer_entries(dist_state& state) {
    dist_dict trailer;
    // Null values leave no key behind, so a file without an Info object, for instance, has no Info
    // entry.
    const auto put = [&trailer](const char* key, const dist_value& value) {
        if (!value.is_null())
            trailer[key] = value;
    };
    if (const std::optional<dist_update>& update = state.update) {
        // An update lists just its own entries and leads to the older ones by Prev.
        put("Root", update->root);
        put("Info", update->info);
        put("Prev", update->previous_xref);
        if (!update->identifiers[0].empty())
            put("ID", dist_array{dist_string{update->identifiers[0]}, dist_string{update->identifiers[1]}});
    } else {
        const dist_string identifier{dist_document_id_seed(state)};
        put("Root", dist_catalog_obj(state));
        put("Info", state.writer->info);
        put("Encrypt", dist_encrypt_obj(state));
        put("ID", dist_array{identifier, identifier});
    }
    return trailer;
}

rip_status dist_file_finish(dist_state& state) {
    dist_writer& writer = *state.writer;
    dist_dict trailer = dist_trailer_entries(state);
    if (dist_linearises(state))
        return dist_lin_write(state, trailer);
    // write_referred_objects passes over objects without a number, so the ones named by the
    // trailer get theirs first.
    for (const auto& [key, value] : trailer)
        if (value.object())
            dist_obj_number(state, *value.object());
    RETURN_IF_FAILED(write_referred_objects(state));
    if (state.update)
        RETURN_IF_FAILED(write_unused_numbers(state));
    RETURN_IF_FAILED(dist_output_open(state));

    // The header must be out before the position is taken, even if no object was written. From
    // here to the cross-references nothing else may be written, since startxref names this place.
    const int64_t start = writer.position;
    dist_object* stream = dist_uses_object_streams(state) ? &dist_obj_new(state) : nullptr;
    // A cross-reference stream lists itself too, so its entry is added before the entries are
    // gathered.
    if (stream)
        writer.xref.push_back({dist_obj_number(state, *stream), entry_type::in_file, start, 0});
    const std::vector<dist_xref_entry> entries =
        state.update ? entries_of_update(state) : entries_of_whole_file(writer);
    // Size is one more than the highest number, and an update never lowers it: with entries up to
    // 12 and an update size of 20 it stays 20.
    trailer["Size"] = std::max(entries.back().number + 1, state.update ? state.update->size : 0);

    std::string text;
    if (stream) {
        RETURN_IF_FAILED(dist_xref_stream_fill(state, *stream, entries, trailer));
        RETURN_IF_FAILED(dist_obj_write(state, *stream));
    } else {
        text = dist_xref_table(state, entries, trailer);
    }
    RETURN_IF_FAILED(state.error);
    return dist_output_write(state, text + dist_file_end(start));
}

} // namespace rip
