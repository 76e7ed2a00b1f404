// What the distiller needs of the program that runs it, when pages come from the SDK's page model. The engine knows the
// SDK's objects only as pointers that it hands back.
#pragma once

#include "rip/distiller/writer/value.h"

namespace rip {

struct dist_state;

// The bridge sets dist_state::host; it is null in PostScript jobs.
struct dist_host {
    // The PDF value of an SDK object. Indirect objects that it refers to are copied into the file.
    virtual rip_status object_value(dist_state& state, const void* object, dist_value& result) = 0;

protected:
    ~dist_host() = default;
};

// The file that an incremental update is appended to.
struct dist_update {
    int32_t size = 0;          // its trailer's Size: new objects are numbered from here
    int64_t previous_xref = 0; // where its last cross-reference section begins
    dist_value root, info;     // references; info may be null
    dist_value encrypt;        // a reference to its encryption dictionary, or null
    std::string identifiers[2];
    std::vector<dist_old_reference> freed; // objects that the update deletes
};

} // namespace rip
