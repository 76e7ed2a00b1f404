// What the distiller needs of the program that runs it, when pages come from the SDK's page model. The engine knows the
// SDK's objects only as pointers that it hands back.
#pragma once

#include "rip/distiller/writer/value.h"

namespace rip {

struct dist_state;
struct sdk_object; // adapterrequests.h

// An indirect object of one of the SDK's documents.
struct dist_host_reference {
    uint64_t document, allocator;
    int32_t number, generation;
};

// A marked-content sequence or point.
struct dist_marked_content {
    std::string tag; // With an empty tag nothing is written.
    dist_value properties;
    bool is_point = false;
};

// The bridge sets dist_state::host; it is null in PostScript jobs.
struct dist_host {
    // Gives the PDF value of an SDK object, which is a PDF object or the layers that something belongs to. Indirect
    // objects that it refers to are copied into the file.
    virtual rip_status object_value(dist_state& state, sdk_object& object, dist_value& result) = 0;
    // Does the same for an SDK object that has come as a value of the interpreter.
    virtual rip_status operand_value(dist_state& state, ps_value operand, dist_value& result) = 0;
    // A form stands for this object of the SDK, so references to that object are to lead to the form.
    virtual void object_replaced(const dist_host_reference& reference, dist_object& form) = 0;
    // Gives the tag and the properties that the details of a group's layers, or of its marked content, stand for.
    virtual rip_status marked_content(sdk_object& details, dist_marked_content& result) = 0;
    // In an update the SDK and the distiller draw their numbers from one supply.
    virtual int32_t new_object_number() = 0;

protected:
    ~dist_host() = default;
};

// The file that an incremental update is appended to.
struct dist_update {
    int64_t length = 0;        // The output holds this many bytes already.
    int32_t first_number = 0;  // The file has no objects from this number on.
    int32_t size = 0;          // The new trailer's Size must be at least this.
    int64_t previous_xref = 0; // The file's last cross-reference section begins at this offset.
    dist_value root, info;     // Both are references; `info` may be null.
    std::string identifiers[2];
};

} // namespace rip
