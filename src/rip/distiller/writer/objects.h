// The indirect objects of the file. Make one, fill its value and its stream, refer to it from other values, and write
// it as soon as it is complete: what is written needs no more memory.
//
// An object gets its number when it is first referred to in the file, or written. Objects that were referred to and
// never written are written at the end of the job as they are then.
#pragma once

#include "rip/distiller/writer/spool.h"
#include "rip/distiller/writer/value.h"

#include <memory>

namespace rip {

enum class dist_object_kind : uint8_t {
    ordinary,
    page,
    page_tree_node,
    thumbnail,
    catalog,
    thread,
    bead,
    object_stream,
    xref_stream,
    encryption,
};

// An indirect object. It stays at its address until the job ends, unless it turns out to equal another one.
struct dist_object {
    dist_value value;                   // For a stream this is its dictionary, without Length.
    std::unique_ptr<dist_spool> stream; // This is null unless the object is a stream.
    // This is null until dist_obj_resource_name is called: of the objects of a page, few are resources.
    std::unique_ptr<const std::string> resource_name;

    uint32_t serial = 0;
    // The number is 0 until one is given. In an incremental update, set both to replace an object of the old file.
    int32_t number = 0, generation = 0;
    dist_object_kind kind = dist_object_kind::ordinary;
    bool written = false, packed = false;

    // A stream is compressed and made ASCII when it is written, as the job's parameters say. One whose dictionary has a
    // Filter is not compressed again.
    bool always_compress = false, never_compress = false;
    bool always_ascii85 = false, never_ascii85 = false;
    bool never_encrypt = false;

    // Keeps the value in less memory until dict is called. Nothing else may read it meanwhile.
    void pack();

    // These return the value, which first becomes an empty dictionary or array if it is anything else.
    dist_dict& dict();
    dist_array& array();
};

dist_object& dist_obj_new(dist_state& state, dist_value value = {});
dist_object& dist_obj_new_stream(dist_state& state, dist_dict dictionary = {});
// Makes the object a stream, unless it is one.
dist_spool& dist_obj_begin_stream(dist_state& state, dist_object& object);

// Writes the object unless it is written, and releases its value and data. dist_obj_write_keep keeps the value. Until
// the job draws or settles the form of the file, both leave the object to the end of the job.
rip_status dist_obj_write(dist_state& state, dist_object& object);
rip_status dist_obj_write_keep(dist_state& state, dist_object& object);
// When an equal object (value and data) has been offered before, `object` becomes that one, and the offered one may be
// gone. Nothing may refer to the object yet, and a new one has to be written next.
rip_status dist_obj_merge_equal(dist_state& state, dist_object*& object);
// Does the same, and writes a new object.
rip_status dist_obj_write_shared(dist_state& state, dist_object*& object);
// Gives the written object that has this value and no stream. It is made when there is none yet.
rip_status dist_obj_shared(dist_state& state, dist_value value, dist_object*& object);
// Releases the value and data of an object that is not needed after all.
void dist_obj_discard(dist_object& object);

// Returns the name under which content streams know the object. The first call makes it of the prefix and a count
// ("Im0", "Im1").
const std::string& dist_obj_resource_name(dist_state& state, dist_object& object, std::string_view prefix);

// ----- the objects that every job has. Each is made when it is first asked for.

dist_object& dist_catalog_obj(dist_state& state);
dist_object& dist_pages_obj(dist_state& state); // This is the root of the page tree.
dist_object& dist_info_obj(dist_state& state);
dist_object& dist_page_obj(dist_state& state, int32_t page); // Pages are counted from 1.
// Makes an object that others have referred to the page, unless the page has one already. Returns the page's object.
dist_object& dist_page_obj_settle(dist_state& state, int32_t page, dist_object& object);

// Returns the object that a pdfmark can name without defining it: "Catalog", "Pages", "DocInfo", "Page7", "ThisPage",
// "PrevPage" or "NextPage". For any other name it returns null.
dist_object* dist_obj_find(dist_state& state, std::string_view name);

} // namespace rip
