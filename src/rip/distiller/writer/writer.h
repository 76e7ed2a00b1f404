// What the files of the writer share, and how the job's end finishes the file.
#pragma once

#include "rip/distiller/state.h"
#include "rip/distiller/writer/objects.h"

#include <deque>
#include <map>

namespace rip {

struct ps_file;

struct dist_xref_entry {
    enum class type : uint8_t { free, in_file, in_object_stream };

    int32_t number = 0;
    type kind = type::free;
    int64_t place = 0;  // By kind, this is the next free number, the offset, or the number of the object stream.
    int32_t detail = 0; // This is the generation, or the index within the object stream.
};

// Objects without streams, collected to be compressed together.
struct dist_object_stream {
    dist_object* object = nullptr;
    std::string index, body;
    int32_t count = 0;

    void add(dist_state& state, dist_object& member);
    // Gives the object its dictionary and data.
    void finish(dist_state& state);
};

struct dist_writer {
    std::deque<dist_object> objects;
    dist_object *catalog = nullptr, *page_tree = nullptr, *info = nullptr;
    std::map<int32_t, dist_object*> pages;
    // These number the names in content streams, by their prefix. PostScript XObjects count from 1.
    std::map<std::string, int32_t, std::less<>> resource_counts{{"PS", 1}};
    std::map<dist_digest, dist_object*> shared;

    int32_t last_number = 0;
    std::vector<dist_object*> numbered; // These are in the order in which dist_obj_number gave the numbers.
    std::vector<dist_xref_entry> xref;  // The entries are in the order of writing.
    dist_object_stream object_stream;

    ps_owner<ps_file*> file; // It is null until the first byte is written.
    int64_t position = 0;
    std::string identifier;
};

// ----- objects.cpp

// Gives the object a number, unless it has one.
int32_t dist_obj_number(dist_state& state, dist_object& object);
bool dist_uses_object_streams(dist_state& state);
// Compresses the stream and makes it ASCII, as the job and the object ask.
rip_status dist_stream_default_filters(dist_state& state, dist_object& object);
// The data of a stream are `length` bytes of the spool. An object that is no stream has no spool.
struct dist_stream_data {
    dist_spool* spool = nullptr;
    int64_t from = 0, length = 0;
};
// Writes the whole object, from its number to `endobj`.
rip_status dist_obj_serialise(dist_state& state, dist_object& object, const dist_stream_data& data,
                              const dist_spool::reader& out);
// Writes the object stream that is being filled, if there is one.
rip_status dist_objstm_flush(dist_state& state);

// ----- output.cpp

// Opens the file and writes its header, unless it is open.
rip_status dist_output_open(dist_state& state);
rip_status dist_output_write(dist_state& state, std::string_view bytes);
// Closes the file, and deletes it unless it is to be kept.
rip_status dist_output_close(dist_state& state, bool keep);
std::string dist_header_text(dist_state& state);
// Returns 16 bytes that tell this file from others.
const std::string& dist_document_id_seed(dist_state& state);
std::string dist_temp_name(const dist_state& state, std::string_view name);
// The file is deleted when its last reference goes.
rip_status dist_temp_open(dist_state& state, ps_owner<ps_file*>& file);

// ----- xref.cpp

// Returns the text of a cross-reference table and its trailer. The entries must ascend by number.
std::string dist_xref_table(dist_state& state, std::span<const dist_xref_entry> entries, const dist_dict& trailer);
std::string dist_file_end(int64_t xref_position);
// Makes the object the cross-reference stream of these entries; `trailer` are the other keys of its dictionary.
rip_status dist_xref_stream_fill(dist_state& state, dist_object& object, std::span<const dist_xref_entry> entries,
                                 const dist_dict& trailer);
// Writes all that is still missing: objects that were referred to, the cross-references and the trailer.
rip_status dist_file_finish(dist_state& state);

// ----- linearise.cpp

// A linearised file is written only at the end. Until then objects keep their values, and their data wait in a spool.
inline bool dist_linearises(dist_state& state) { return state.latched().optimize && !state.update; }
rip_status dist_lin_stage(dist_state& state, dist_object& object);
// Tells whether the object is a stream, whose data may be waiting in that spool.
bool dist_lin_has_data(dist_state& state, const dist_object& object);
rip_status dist_lin_write(dist_state& state, const dist_dict& trailer);

// ----- pagetree.cpp

// Writes the pages and the tree over them, with dist_pages_obj as its root.
rip_status dist_pagetree_write(dist_state& state, const dist_array& pages);

} // namespace rip
