/*
 * Makes, finds, numbers and writes the indirect objects of a job, which all lie in the writer's
 * list. An object is made with a serial number but no object number; it gets the latter when
 * something first asks for it. Writing applies the stream filters, then hands the object to the
 * linearising stage, adds it to the object stream being filled, or puts it straight into the file,
 * noting an xref entry in the last two cases. Equal objects are found through a table of digests
 * kept in the writer. An object stream is itself written as an ordinary stream object once it is
 * full or flushed.
 */
#include "rip/distiller/writer/objects.h"

#include "rip/distiller/writer/encoder.h"
#include "rip/distiller/writer/security.h"
#include "rip/distiller/writer/serialise.h"
#include "rip/distiller/writer/writer.h"
#include "rip/kernel/digest.h"

#include <charconv>

namespace rip {

// ----- making and finding

void dist_object::pack() {
    // The flag makes a second call do nothing; otherwise the packed string would be packed again.
    if (!std::exchange(packed, true))
        value = dist_string{dist_value_pack(value)};
}

dist_dict& dist_object::dict() {
    if (std::exchange(packed, false))
        value = dist_value_unpack(value.text());
    // A new or discarded object has a null value, so this also gives it its first dictionary.
    if (!value.as<dist_dict>())
        value = dist_dict();
    return *value.as<dist_dict>();
}

dist_array& dist_object::array() {
    if (!value.as<dist_array>())
        value = dist_array();
    return *value.as<dist_array>();
}

dist_object& dist_obj_new(dist_state& state, dist_value value) {
    dist_object& object = state.writer->objects.emplace_back();
    // Serials count from 1 and equal the object's place in the list. The classifier for linearised
    // files uses them as indices into a table with one entry more than there are objects.
    object.serial = static_cast<uint32_t>(state.writer->objects.size());
    object.value = std::move(value);
    return object;
}

dist_object& dist_obj_new_stream(dist_state& state, dist_dict dictionary) {
    dist_object& object = dist_obj_new(state, std::move(dictionary));
    dist_obj_begin_stream(state, object);
    return object;
}

dist_spool& dist_obj_begin_stream(dist_state& state, dist_object& object) {
    // The value has to be a dictionary before there is a stream, as Length and Filter go into it.
    // A stream that exists already keeps its data.
    object.dict();
    if (!object.stream)
        object.stream = std::make_unique<dist_spool>(state);
    return *object.stream;
}

void dist_obj_discard(dist_object& object) {
    object.value = dist_value();
    // Without this, the next call of dict would try to unpack a null value.
    object.packed = false;
    object.stream.reset();
}

const std::string& dist_obj_resource_name(dist_state& state, dist_object& object, std::string_view prefix) {
    // The name stays once it is made: a later call with another prefix returns the first name and
    // uses up no count.
    if (!object.resource_name) {
        const std::string start(prefix);
        object.resource_name =
            std::make_unique<const std::string>(start + std::to_string(state.writer->resource_counts[start]++));
    }
    return *object.resource_name;
}

namespace {

// The place is a reference to the writer's own pointer, so filling it makes later calls return the
// same object. The kind is set only here, when the object is made.
dist_object& made_once(dist_state& state, dist_object*& place, dist_object_kind kind) {
    if (!place) {
        place = &dist_obj_new(state, dist_dict());
        place->kind = kind;
    }
    return *place;
}

std::optional<int32_t> page_named(const dist_state& state, std::string_view name) {
    if (name == "ThisPage")
        return state.current_page();
    if (name == "PrevPage")
        return state.current_page() - 1;
    if (name == "NextPage")
        return state.current_page() + 1;
    // The sign is refused here because from_chars would accept "Page-3" as a negative number.
    if (!name.starts_with("Page") || name.size() < 5 || name[4] == '-')
        return std::nullopt;
    int32_t page = 0;
    const auto [end, error] = std::from_chars(name.data() + 4, name.data() + name.size(), page);
    // The number must reach the end of the name and fit the type, so "Page7x" is no page. Numbers
    // count from the start of the current program: after 10 earlier pages, "Page7" is page 17.
    return error == std::errc() && end == name.data() + name.size() ? std::optional(state.pages_before_program + page)
                                                                    : std::nullopt;
}

} // namespace

dist_object& dist_catalog_obj(dist_state& state) {
    return made_once(state, state.writer->catalog, dist_object_kind::catalog);
}
dist_object& dist_pages_obj(dist_state& state) {
    return made_once(state, state.writer->page_tree, dist_object_kind::page_tree_node);
}
dist_object& dist_info_obj(dist_state& state) {
    return made_once(state, state.writer->info, dist_object_kind::ordinary);
}
dist_object& dist_page_obj(dist_state& state, int32_t page) {
    return made_once(state, state.writer->pages[page], dist_object_kind::page);
}

// If the page has an object already, the offered one is left as it is and the other is returned,
// so callers must go on with the result.
dist_object& dist_page_obj_settle(dist_state& state, int32_t page, dist_object& object) {
    dist_object*& place = state.writer->pages[page];
    if (!place) {
        place = &object;
        object.dict();
        object.kind = dist_object_kind::page;
    }
    return *place;
}

dist_object* dist_obj_find(dist_state& state, std::string_view name) {
    if (name == "Catalog")
        return &dist_catalog_obj(state);
    if (name == "Pages")
        return &dist_pages_obj(state);
    if (name == "DocInfo")
        return &dist_info_obj(state);
    if (const std::optional<int32_t> page = page_named(state, name))
        return &dist_page_obj(state, *page);
    return nullptr;
}

// ----- writing

int32_t dist_obj_number(dist_state& state, dist_object& object) {
    // An object whose number was set beforehand, to replace one of the old file, keeps it and does
    // not enter the list of numbered objects.
    if (object.number == 0) {
        int32_t& last = state.writer->last_number;
        last = state.update ? state.host->new_object_number() : last + 1;
        object.number = last;
        state.writer->numbered.push_back(&object);
    }
    return object.number;
}

bool dist_uses_object_streams(dist_state& state) {
    return state.latched().level >= 15 && state.latched().compress_objects == dist_object_compression::all;
}

namespace {

constexpr int32_t object_stream_capacity = 200;
constexpr size_t object_stream_size = size_t{1} << 20;    // More bytes fill the memory, and pack no better.
constexpr int32_t off_newline_before_endstream = 0x20000; // This is a bit of OffDrunOptimizations.

// Finds the place where the shared object of this value and data is noted. It holds null while there is none.
rip_status find_shared(dist_state& state, const dist_value& value, dist_spool* data, dist_object**& place) {
    md5_ctx md5;
    md5_init(&md5);
    dist_digest_add(md5, value);
    // This tells a value without a stream from one with an empty stream, which adds no data to the
    // digest.
    dist_digest_add(md5, data != nullptr);
    if (data)
        RETURN_IF_FAILED(data->add_to_digest(md5));
    dist_digest digest;
    md5_final(&md5, digest.data());
    // The caller gets the address of the table's entry, so that it can fill in the object without
    // a second search.
    place = &state.writer->shared[digest];
    return rip_status::ok;
}

bool goes_into_object_stream(dist_state& state, const dist_object& object) {
    // A stream can't be a member of an object stream, which also means that a full object stream
    // goes into the file and not into the next one.
    return dist_uses_object_streams(state) && !state.update && !object.stream &&
           object.kind != dist_object_kind::catalog && object.kind != dist_object_kind::encryption;
}

rip_status write_into_object_stream(dist_state& state, dist_object& object) {
    dist_object_stream& current = state.writer->object_stream;
    // The size is checked before the member is added, so the last one may go beyond the limit. The
    // flush swaps an empty stream into the place that this reference names, so it stays usable.
    if (current.count == object_stream_capacity || current.body.size() > object_stream_size)
        RETURN_IF_FAILED(dist_objstm_flush(state));
    if (!current.object)
        current.object = &dist_obj_new(state);
    // The count is the member's index in the stream, and must be read before add raises it. The
    // first member has index 0.
    state.writer->xref.push_back({dist_obj_number(state, object), dist_xref_entry::type::in_object_stream,
                                  dist_obj_number(state, *current.object), current.count});
    current.add(state, object);
    return state.error;
}

rip_status write_into_file(dist_state& state, dist_object& object) {
    RETURN_IF_FAILED(dist_output_open(state));
    // The position is noted before any byte of the object goes out, so the entry points to its
    // first line.
    state.writer->xref.push_back(
        {dist_obj_number(state, object), dist_xref_entry::type::in_file, state.writer->position, object.generation});
    const dist_stream_data data{object.stream.get(), 0, object.stream ? object.stream->size() : 0};
    return dist_obj_serialise(state, object, data,
                              [&state](std::string_view bytes) { return dist_output_write(state, bytes); });
}

} // namespace

void dist_object_stream::add(dist_state& state, dist_object& member) {
    // The offset is the body's size before the member is added. If member 12 takes 30 bytes and a
    // newline, and 15 follows, the index is "12 0" and "15 31", each ending its line.
    index += std::to_string(dist_obj_number(state, member)) + ' ' + std::to_string(body.size()) + '\n';
    dist_write_value(state, body, member.value);
    // Without a separator, two numbers in a row would read as one.
    if (body.empty() || body.back() != '\n')
        body += '\n';
    ++count;
}

void dist_object_stream::finish(dist_state& state) {
    object->kind = dist_object_kind::object_stream;
    object->always_compress = true;
    // Offsets count from First, which is the length of the index. With the 11 bytes of "12 0" and
    // "15 31" and their newlines, the second member starts at byte 42 of the data.
    object->value = dist_dict{{"Type", dist_name{"ObjStm"}}, {"N", count}, {"First", index.size()}};
    dist_spool& data = dist_obj_begin_stream(state, *object);
    data.write(index);
    data.write(body);
}

rip_status dist_objstm_flush(dist_state& state) {
    // The stream is taken out of the state first, so whatever is written from now on starts a new
    // one.
    dist_object_stream full = std::exchange(state.writer->object_stream, {});
    if (!full.object)
        return rip_status::ok;
    full.finish(state);
    return dist_obj_write(state, *full.object);
}

rip_status dist_stream_default_filters(dist_state& state, dist_object& object) {
    const dist_file_params& file = state.latched();
    if (!object.stream || object.stream->size() == 0)
        return rip_status::ok;
    // Flate comes before ASCII85, so that the final data is ASCII. For both filters, a "never"
    // flag outweighs the job's parameter and the "always" flag.
    if ((file.compress_pages || object.always_compress) && !object.never_compress && !object.dict().has("Filter"))
        RETURN_IF_FAILED(dist_filter_apply(state, object.dict(), object.stream, {"Flate"}));
    if ((file.ascii85_encode_pages || object.always_ascii85) && !object.never_ascii85)
        RETURN_IF_FAILED(dist_filter_apply(state, object.dict(), object.stream, {"ASCII85"}));
    return rip_status::ok;
}

rip_status dist_obj_serialise(dist_state& state, dist_object& object, const dist_stream_data& data,
                              const dist_spool::reader& out) {
    std::string text =
        std::to_string(dist_obj_number(state, object)) + ' ' + std::to_string(object.generation) + " obj\n";
    const dist_object* within = object.never_encrypt ? nullptr : &object;
    std::optional<dist_cipher> cipher;
    if (data.spool && within && dist_encryption_on(state))
        cipher.emplace(state, object);
    // Length goes out before the data, so the cipher has to tell the encrypted size in advance.
    if (data.spool)
        object.dict()["Length"] = cipher ? cipher->encrypted_length(data.length) : data.length;
    dist_write_value(state, text, object.value, within);
    if (text.back() != '\n')
        text += '\n';
    // An error met while the value was turned into text stops here, before any of the object has
    // gone out.
    RETURN_IF_FAILED(state.error);
    text += data.spool ? "stream\n" : "endobj\n"; // It may be long, and isn't copied.
    RETURN_IF_FAILED(out(text));
    if (!data.spool)
        return rip_status::ok;
    RETURN_IF_FAILED(data.spool->read(
        data.from, data.length, [&](std::string_view piece) { return cipher ? out(cipher->add(piece)) : out(piece); }));
    if (cipher)
        RETURN_IF_FAILED(out(cipher->finish()));
    RETURN_IF_FAILED(state.error);
    // The newline before "endstream" is not part of the data and not counted in Length.
    return out(state.params.off_drun_optimizations & off_newline_before_endstream ? "endstream\nendobj\n"
                                                                                  : "\nendstream\nendobj\n");
}

rip_status dist_obj_write_keep(dist_state& state, dist_object& object) {
    // What a job sets before it draws may need objects, but must not fix the form of the file: its parameters may
    // follow.
    const bool waits = !state.ctx->dom && !state.latched_params && !state.has_content && !state.writer->file;
    // An object that has to wait is not marked as written, so a later call can still write it.
    if (object.written || waits || failed(state.error))
        return state.error;
    rip_status status = dist_stream_default_filters(state, object);
    if (!failed(status) && dist_linearises(state))
        status = dist_lin_stage(state, object);
    else if (!failed(status))
        status = goes_into_object_stream(state, object) ? write_into_object_stream(state, object)
                                                        : write_into_file(state, object);
    // Half an object has gone out: the file can't be mended, even if the job catches the error.
    if (failed(status))
        state.fail(status);
    // This is set after a failure too, so that no object is tried twice.
    object.written = true;
    object.stream.reset();
    return status;
}

rip_status dist_obj_write(dist_state& state, dist_object& object) {
    const rip_status status = dist_obj_write_keep(state, object);
    // An object that still waits must keep its value. So must every object of a linearised file,
    // since the classifier later follows the references in the values and skips objects whose
    // value is null.
    if (object.written && !dist_linearises(state))
        dist_obj_discard(object);
    return status;
}

rip_status dist_obj_merge_equal(dist_state& state, dist_object*& object) {
    dist_object** known = nullptr;
    RETURN_IF_FAILED(find_shared(state, object->value, object->stream.get(), known));
    // The first of its kind stays in the table by its digest, and is found even after its value
    // has been released. An object may be offered only once, or it would find itself here and be
    // dropped.
    if (!*known) {
        *known = object;
        return rip_status::ok;
    }
    // Only the last object can leave the list without upsetting the serials of others. It must not
    // have a number yet, as the list of numbered objects would keep its address.
    if (object == &state.writer->objects.back())
        state.writer->objects.pop_back(); // A page may offer millions that are equal.
    else
        dist_obj_discard(*object);
    object = *known;
    return rip_status::ok;
}

rip_status dist_obj_write_shared(dist_state& state, dist_object*& object) {
    RETURN_IF_FAILED(dist_obj_merge_equal(state, object));
    // For an object that was known and is written, this does nothing.
    return dist_obj_write(state, *object);
}

rip_status dist_obj_shared(dist_state& state, dist_value value, dist_object*& object) {
    dist_object** known = nullptr;
    RETURN_IF_FAILED(find_shared(state, value, nullptr, known));
    // An object is made only when the search fails, so a known value costs no entry in the list.
    // The table is the one that dist_obj_merge_equal fills, so either function can find what the
    // other has noted.
    if (!*known)
        *known = &dist_obj_new(state, std::move(value));
    object = *known;
    return dist_obj_write(state, *object);
}

} // namespace rip
