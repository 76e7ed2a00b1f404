// Writes a linearised file:
//
//     front    header, linearisation dictionary, cross-references of the first page; padded to a size fixed beforehand
//     opening  the catalog, and what else opens the document
//     hints    where each page lies, as if the hints themselves took no room
//     body     the first page, the later ones, what they share, and all other objects
//     back     the cross-references of the body but for the first page
//
// The front's size is found with the largest offsets. Then the opening and the body give the hints, and all three give
// the front's numbers.
#include "rip/distiller/writer/writer.h"

#include "rip/distiller/writer/bitwriter.h"
#include "rip/distiller/writer/linearorder.h"
#include "rip/distiller/writer/serialise.h"

#include <algorithm>
#include <unordered_map>

namespace rip {
namespace {

using entry_type = dist_xref_entry::type;

// Stream data wait here from dist_lin_stage until write_run serialises their object. A staged
// object's place gives the spool, the offset and the length.
struct staging {
    explicit staging(dist_state& state) : data(state) {}
    dist_spool data;
    std::unordered_map<const dist_object*, dist_stream_data> places;
};

// Some values that are written with equally many bits each, after the least of them is taken away.
struct column {
    std::vector<int64_t> values;

    int64_t least() const { return values.empty() ? 0 : std::ranges::min(values); }
    // Gives the bits that the largest difference from the base needs. The values 4, 6 and 9 with
    // base 4 need 3 bits, for 5; equal values with themselves as the base need none.
    int width(int64_t base) const {
        return values.empty()
                   ? 0
                   : static_cast<int>(std::bit_width(static_cast<uint64_t>(std::ranges::max(values) - base)));
    }
    // The base must be the one that the table's header implies, and no greater than the least
    // value. For 4, 6 and 9 with base 4 the bits are 000 010 101, which align pads to two bytes.
    void write(dist_bit_writer& out, int64_t base) const {
        const int bits = width(base);
        for (int64_t value : values)
            out.put(static_cast<uint32_t>(value - base), bits);
        out.align();
    }
};

// The callers here pass widths of 16 and 32 only, so headers keep to whole bytes, and strings may
// be appended to out.bytes directly after a header or a column.
void put_fields(dist_bit_writer& out, std::initializer_list<std::pair<int64_t, int>> fields) {
    for (const auto& [value, bits] : fields)
        out.put(static_cast<uint32_t>(value), bits);
}

// Numbers come first, since serialised objects refer to each other by them. write_run then fills
// the spools and notes extents, the hints are made from these, and assemble turns them into final
// offsets. A lineariser serves for one write.
class lineariser {
public:
    lineariser(dist_state& job, const dist_dict& trailer_entries)
        : state(job), trailer(trailer_entries), order(dist_lin_classify(job, trailer)), opening(job), hints(job),
          body(job) {}

    rip_status write() {
        number_objects();
        // PDF/A and PDF/X allow no larger integers.
        const int64_t largest = dist_pdfa_part(state) || dist_pdfx_part(state) ? INT32_MAX : 9'999'999'999;
        for (dist_xref_entry& entry : entries)
            if (entry.kind == entry_type::in_file)
                entry.place = largest;
        // Built here only for its length, which fixes the offsets behind it. assemble builds it
        // again with the real figures, pads it to this size and gives up if it is longer.
        front_size = std::ssize(front({largest, largest, largest, largest, largest, largest}));

        RETURN_IF_FAILED(write_run(order.document, opening, front_size));
        const int64_t hints_at = front_size + opening.size();
        // The hints come before the body in the file but need its extents, so the body is written
        // first, as if it began where the hints do.
        for (const dist_lin_run* run : body_runs())
            RETURN_IF_FAILED(write_run(*run, body, hints_at));
        make_hint_stream();
        RETURN_IF_FAILED(write_run({hint_stream}, hints, hints_at));
        return assemble(hints_at);
    }

private:
    struct extent {
        int64_t start = 0, end = 0;
        int64_t length() const { return end - start; }
    };
    struct figures {
        int64_t file_length, hints_at, hints_length, first_page_end, main_xref, main_first_entry;
    };

    std::vector<const dist_lin_run*> body_runs() const {
        std::vector<const dist_lin_run*> runs;
        for (const dist_lin_run& page : order.pages)
            runs.push_back(&page);
        runs.insert(runs.end(), {&order.shared, &order.others});
        return runs;
    }

    dist_xref_entry& entry_of(const dist_object* object) { return entries[static_cast<size_t>(object->number)]; }

    // ----- numbers

    // Each of the two cross-reference sections has one range of numbers, with the members of object streams last.
    void number_section(const dist_lin_run& objects) {
        const auto add = [this](dist_object* object, entry_type kind, int64_t place, int32_t detail) {
            // An object's number is its index in entries, which entry_of relies on.
            object->number = static_cast<int32_t>(entries.size());
            entries.push_back({object->number, kind, place, detail});
        };
        for (dist_object* object : objects)
            if (object)
                add(object, entry_type::in_file, 0, 0);
        // Members come after the section's other objects, so the stream that holds them has its
        // number already. Three objects, one of them a stream with two members, take five numbers
        // in a row.
        for (const dist_object* object : objects)
            if (const auto found = order.members.find(object); found != order.members.end())
                for (int32_t index = 0; dist_object * member : found->second)
                    add(member, entry_type::in_object_stream, object->number, index++);
    }

    void number_objects() {
        parameters = &dist_obj_new(state);
        hint_stream = &dist_obj_new_stream(state);
        if (dist_uses_object_streams(state)) {
            first_xref_stream = &dist_obj_new(state);
            first_xref_stream->never_compress = true; // Its size must be known beforehand.
            main_xref_stream = &dist_obj_new(state);
        }
        // The parameters must be the first object of this section: their number is then the border
        // between the two sections, by which front and assemble split the entries.
        dist_lin_run later, first{parameters, first_xref_stream};
        first.insert(first.end(), order.document.begin(), order.document.end());
        for (const dist_lin_run* run : body_runs()) {
            dist_lin_run& section = run == order.pages.data() ? first : later;
            section.insert(section.end(), run->begin(), run->end());
        }
        later.push_back(main_xref_stream);
        first.push_back(hint_stream);

        // Entry 0 heads the free list and belongs to the main section. That section is numbered
        // first: if it has 7 objects, members included, they get 1 to 7 and the parameters get 8.
        entries = {{0, entry_type::free, 0, 65535}};
        number_section(later);
        number_section(first);
    }

    // ----- objects

    rip_status write_run(const dist_lin_run& run, dist_spool& part, int64_t part_start) {
        staging& staged = state.part<staging>();
        for (dist_object* object : run) {
            if (const auto found = order.members.find(object); found != order.members.end()) {
                dist_object_stream stream{.object = object, .index = {}, .body = {}};
                for (dist_object* member : found->second)
                    stream.add(state, *member);
                stream.finish(state);
            }
            // This stages an object that was only referred to, or is new.
            RETURN_IF_FAILED(dist_obj_write_keep(state, *object));
            const int64_t start = part_start + part.size();
            RETURN_IF_FAILED(dist_obj_serialise(state, *object, staged.places[object], [&part](std::string_view bytes) {
                part.write(bytes);
                return part.status();
            }));
            extents[object] = {start, part_start + part.size()};
        }
        return rip_status::ok;
    }

    // Right only for objects that were written one after another into the same part, since just
    // the first one's start and the last one's end are looked at. An empty run gives 0 and 0.
    extent extent_of(const dist_lin_run& run) {
        return run.empty() ? extent() : extent{extents[run.front()].start, extents[run.back()].end};
    }

    // ----- hints

    void put_page_hints(dist_bit_writer& out) {
        column objects, lengths, shared_counts{order.shared_counts};
        for (const dist_lin_run& page : order.pages) {
            objects.values.push_back(std::ssize(page));
            lengths.values.push_back(extent_of(page).length());
        }
        // Readers expect a page's contents to be given as the whole page, and no fractions.
        const int64_t fewest = objects.least(), shortest = lengths.least();
        // The lengths go out twice, as those of the pages and, at the end, as those of the
        // contents, so their header fields are repeated too. The offset of the contents is 0 in 0
        // bits, and so has no column.
        put_fields(out, {{fewest, 32}, {extent_of(order.pages[0]).start, 32}, {objects.width(fewest), 16}});
        put_fields(out, {{shortest, 32}, {lengths.width(shortest), 16}, {0, 32}, {0, 16}});
        put_fields(out, {{shortest, 32}, {lengths.width(shortest), 16}});
        put_fields(out, {{shared_counts.width(0), 16}, {order.shared_name_bits, 16}, {0, 16}, {1, 16}});
        objects.write(out, fewest);
        lengths.write(out, shortest);
        shared_counts.write(out, 0);
        out.bytes += order.shared_names; // The table of shared objects is in the same order.
        lengths.write(out, shortest);
    }

    // Each object is a group of its own, without a signature.
    void put_shared_hints(dist_bit_writer& out) {
        column lengths;
        for (const dist_lin_run* run : {&order.pages[0], &order.shared})
            for (const dist_object* object : *run)
                lengths.values.push_back(extents[object].length());
        const int64_t shortest = lengths.least();
        put_fields(out,
                   {{order.shared.empty() ? 0 : order.shared[0]->number, 32}, {extent_of(order.shared).start, 32}});
        put_fields(out, {{std::ssize(order.pages[0]), 32}, {std::ssize(lengths.values), 32}, {0, 16}});
        put_fields(out, {{shortest, 32}, {lengths.width(shortest), 16}});
        lengths.write(out, shortest);
        // One zero bit for each object says that it has no signature; 9 objects take 2 bytes.
        out.bytes.append((lengths.values.size() + 7) / 8, '\0');
    }

    void make_hint_stream() {
        dist_bit_writer out;
        put_page_hints(out);
        // The offset of the shared table is the size so far, so it must be taken between the two
        // calls. Like those of the groups below, it counts bytes before compression.
        hint_stream->dict()["S"] = out.bytes.size();
        put_shared_hints(out);
        for (const auto& [key, run] : order.groups) {
            hint_stream->dict()[key] = out.bytes.size();
            const extent place = extent_of(run);
            put_fields(out, {{run[0]->number, 32}, {place.start, 32}, {std::ssize(run), 32}, {place.length(), 32}});
        }
        hint_stream->always_compress = true;
        hint_stream->stream->write(out.bytes);
    }

    // ----- the front and the back

    std::string text_of(dist_object& object) {
        std::string text;
        const dist_stream_data data{object.stream.get(), 0, object.stream ? object.stream->size() : 0};
        const auto append = [&text](std::string_view bytes) {
            text += bytes;
            return rip_status::ok;
        };
        // An error is only noted in the state here, and the text may be incomplete; assemble looks
        // at state.error before it opens the output.
        if (const rip_status status = dist_obj_serialise(state, object, data, append); failed(status))
            state.fail(status);
        return text;
    }

    std::string xref_section(dist_object* stream, std::span<const dist_xref_entry> section, const dist_dict& keys) {
        if (!stream)
            return dist_xref_table(state, section, keys);
        if (const rip_status status = dist_xref_stream_fill(state, *stream, section, keys); failed(status))
            state.fail(status);
        return text_of(*stream);
    }

    // The first cross-reference section follows the header and the room for the dictionary.
    int64_t first_xref_position() { return std::ssize(dist_header_text(state)) + 200; }

    std::string front(const figures& f) {
        parameters->never_encrypt = true;
        parameters->value = dist_dict{{"Linearized", 1},
                                      {"L", f.file_length},
                                      {"H", dist_array{f.hints_at, f.hints_length}},
                                      {"O", order.pages[0][0]->number},
                                      {"E", f.first_page_end},
                                      {"N", order.pages.size()},
                                      {"T", f.main_first_entry}};
        std::string text = dist_header_text(state) + text_of(*parameters);
        // The padding puts the cross-references at the same place whatever the dictionary's
        // length, as long as it fits. With a header of 15 bytes that place is 215, so a text of
        // 150 gets 64 spaces and a line end.
        pad(text, first_xref_position());
        dist_dict keys = trailer;
        keys.merge({{"Size", entries.size()}, {"Prev", f.main_xref}});
        text +=
            xref_section(first_xref_stream, std::span(entries).subspan(static_cast<size_t>(parameters->number)), keys);
        return first_xref_stream ? text : text + dist_file_end(0);
    }

    static void pad(std::string& text, int64_t size) {
        if (std::ssize(text) < size) {
            text.resize(static_cast<size_t>(size), ' ');
            text.back() = '\n';
        }
    }

    rip_status assemble(int64_t hints_at) {
        // What lies behind the hints moves on by their size. With hints of 200 bytes at 1300, a
        // body object at 1300 goes to 1500, while one of the opening at 1200 stays. The hint
        // stream starts at 1300 too, but must not move.
        for (const auto& [object, place] : extents)
            entry_of(object).place =
                place.start + (place.start >= hints_at && object != hint_stream ? hints.size() : 0);
        const int64_t main_xref = hints_at + hints.size() + body.size();
        // The parameters and the cross-reference streams never pass through write_run, so they
        // have no extents, and their places are set here.
        entry_of(parameters).place = std::ssize(dist_header_text(state));
        if (main_xref_stream) {
            entry_of(first_xref_stream).place = first_xref_position();
            entry_of(main_xref_stream).place = main_xref;
        }
        const auto main_entries = std::span(entries).first(static_cast<size_t>(parameters->number));
        // This section stands last in the file, but the file's end names the first section's
        // position. Readers begin there, and Prev leads them back to this one.
        const std::string back =
            xref_section(main_xref_stream, main_entries, {{"Size", parameters->number}, {"ID", trailer.get("ID")}}) +
            dist_file_end(first_xref_position());
        // In a table, this is the line end before the first entry.
        const auto first_entry = main_xref_stream ? 0 : static_cast<int64_t>(back.find('\n', std::size("xref")));
        // The first page lies behind the hints, so its end moves too. If a table's first lines are
        // "xref" and "0 8", the search for first_entry begins at 5, behind the first line end,
        // since std::size counts the closing null, and finds 8.
        std::string start = front({main_xref + std::ssize(back), hints_at, hints.size(),
                                   extent_of(order.pages[0]).end + hints.size(), main_xref, main_xref + first_entry});
        pad(start, front_size);
        // pad leaves a text that is too long as it is, which shows here. Both this and the errors
        // noted in the state are checked before the output is opened.
        RETURN_IF_FAILED(std::ssize(start) == front_size ? state.error : rip_status::limitcheck);

        RETURN_IF_FAILED(dist_output_open(state));
        const auto out = [this](std::string_view bytes) { return dist_output_write(state, bytes); };
        // The header counts in the offsets but is left out here, so the output must have it
        // already.
        RETURN_IF_FAILED(out(std::string_view(start).substr(dist_header_text(state).size())));
        for (dist_spool* part : {&opening, &hints, &body})
            RETURN_IF_FAILED(part->read(out));
        return out(back);
    }

    dist_state& state;
    const dist_dict& trailer;
    const dist_lin_order order;
    dist_object *parameters = nullptr, *hint_stream = nullptr;
    // These are null when the file has tables instead.
    dist_object *first_xref_stream = nullptr, *main_xref_stream = nullptr;
    std::vector<dist_xref_entry> entries;                   // The index is the object's number.
    std::unordered_map<const dist_object*, extent> extents; // They count as if there were no hints.
    int64_t front_size = 0;
    dist_spool opening, hints, body;
};

} // namespace

rip_status dist_lin_stage(dist_state& state, dist_object& object) {
    if (!object.stream)
        return rip_status::ok;
    staging& staged = state.part<staging>();
    // The offset must be taken before the append. If an object is staged again, the later place
    // replaces the earlier one.
    staged.places[&object] = {&staged.data, staged.data.size(), object.stream->size()};
    staged.data.append(*object.stream);
    return staged.data.status();
}

bool dist_lin_has_data(dist_state& state, const dist_object& object) {
    return object.stream || state.part<staging>().places.contains(&object);
}

rip_status dist_lin_write(dist_state& state, const dist_dict& trailer) { return lineariser(state, trailer).write(); }

} // namespace rip
