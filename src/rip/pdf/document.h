// An open PDF file as the reader sees it: cross-references, security, and caches of objects.
#pragma once

#include "rip/pdf/objects.h"
#include "rip/kernel/dict.h"
#include "rip/kernel/value.h"

#include <array>
#include <cstdint>
#include <list>
#include <vector>

namespace rip {

struct dev_class;
struct pdf_document;

enum class xref_type : int8_t {
    unknown = -1,
    free = 0,
    offset = 1,     // the object lies at `offset`
    compressed = 2, // in the object stream numbered `offset`, at index `generation`
};

struct xref_entry {
    int64_t offset = -1;     // -1: not seen in any section; the newest section's entry stays
    int32_t generation = -1; // -1 with a known offset: a classic entry's text lies there, not yet read
    xref_type type = xref_type::unknown;
};

struct pdf_security {
    pdf_document* document;
    ps_value encrypt; // the trailer's /Encrypt; counted, or 0
    ps_value id;      // the first string of /ID; counted
    std::vector<uint8_t> password;
    ps_value certificate; // for the public-key handler; counted
    void* handler;        // the security handler's own
};

// Decoded object streams, most recently used first.
struct pdf_stream_cache {
    struct entry {
        int32_t number;
        ps_value stream, data; // counted
    };
    std::list<entry> entries;
    int64_t bytes = 0, limit = 0;
};

enum pdf_document_flags : uint32_t {
    pdf_by_pdfwriter = 0x1,
    pdf_transparent = 0x2, // transparency is active for the current page
    pdf_repaired = 0x4,    // the cross-references were rebuilt
    pdf_xref_stream = 0x8, // the newest section is a stream
};

struct pdf_document : ps_object { // type_pdf_file
    float version;
    uint32_t flags;
    ps_value file; // counted
    std::vector<xref_entry> xref;
    int64_t xref_start; // of the newest section
    pdf_security security;
    ps_value pages;                     // the catalog's /Pages; this and all below counted
    std::array<ps_value, 1024> objects; // dictionaries by object number, bucketed by its low bits; 0: not made yet
    ps_value page_resources;            // page number to inherited resources
    ps_value spot_functions;
    std::array<ps_value, 2> font_slots; // the font loader's
    ps_value trailer;
    ps_value optional_content; // /OCProperties, or ps_no_value
    ps_value oc_configuration;
    pdf_stream_cache streams;
    std::array<const dev_class*, 3> transparency_devices; // null: not needed
};

} // namespace rip
