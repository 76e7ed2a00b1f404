// An open PDF file as the reader sees it: cross-references, security, and caches of objects.
//
// Results that are a ps_value are the caller's reference unless told otherwise: the object, ps_null, ps_no_value for
// what isn't there (or can't be read), or an error.
#pragma once

#include "rip/kernel/dict.h"
#include "rip/kernel/value.h"
#include "rip/pdf/objects.h"

#include <array>
#include <cstdint>
#include <list>
#include <string_view>
#include <unordered_map>
#include <vector>
#include <span>

namespace rip {

struct dev_class;
struct pdf_document;
struct ps_file;

enum class xref_type : int8_t {
    unknown = -1,
    free = 0,
    offset = 1,     // the object lies at `offset`
    compressed = 2, // in the object stream numbered `offset`, at index `generation`
    reserved = 3,   // of a later version: stands for null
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

// Decoded object streams, most recently used first. They are plain memory: `restore` doesn't touch them.
struct pdf_stream_cache {
    struct entry {
        int32_t number;
        std::vector<uint8_t> data;
        std::vector<int64_t> starts; // of the objects in `data`
        std::vector<int32_t> numbers;
    };
    std::list<entry> entries;
    std::vector<int32_t> loading; // streams that are being read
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
    // Where the last page was found, so that a long list of kids isn't walked from its start for each page.
    struct {
        const ps_dict* node = nullptr; // held by the tree
        int64_t node_first = 0, page = 0;
        uint32_t kid = 0;
    } last_found;
    ps_value pages;                     // the catalog's /Pages; this and all below counted
    std::array<ps_value, 1024> objects; // dictionaries by object number, bucketed by its low bits
    ps_value page_resources;            // page number to inherited resources
    ps_value spot_functions;
    ps_value lab_parameters;                     // what every Lab space begins with
    std::unordered_map<int32_t, ps_value> fonts; // of type_pdf_font, by object number
    ps_value trailer;
    ps_value optional_content; // /OCProperties, or ps_no_value
    ps_value oc_configuration;
    pdf_stream_cache streams;
    bool may_be_transparent;                              // by its version and the user parameters
    bool composited;                                      // the current page's marks go to "@page"
    std::array<const dev_class*, 3> transparency_devices; // null: not needed

    bool encrypted() const { return security.encrypt.is_object(); }
    bool transparent() const { return flags & pdf_transparent; }
};

// Empty, in ctx->vm_mode, with one reference; null: no memory.
pdf_document* pdf_document_new(rip_context* ctx);
bool pdf_document_release(rip_context* ctx, ps_object* document);

// ----- objects

// What a reference leads to; anything else as it is. Without a document references lead nowhere.
ps_value pdf_resolve(rip_context* ctx, pdf_document* doc, ps_value value, bool use_cache = true);
ps_value pdf_dict_get_resolved(rip_context* ctx, pdf_document* doc, const ps_dict* dict, ps_value key);
// Puts the object in place of a reference to it. The answer is borrowed from the dictionary.
ps_value pdf_dict_resolve_in_place(rip_context* ctx, pdf_document* doc, ps_dict* dict, ps_value key);
// The same for an array's item.
ps_value pdf_array_resolve_in_place(rip_context* ctx, pdf_document* doc, ps_array* array, uint32_t index);
// Both: when the entry is an array, its items are resolved, too. For dictionaries that PostScript operators read.
ps_value pdf_dict_resolve_items(rip_context* ctx, pdf_document* doc, ps_dict* dict, ps_value key);
// An array of exactly that many numbers. The array and each of them may be a reference.
bool pdf_get_numbers(rip_context* ctx, pdf_document* doc, ps_value array, std::span<float> numbers);
// Reads it from the file, whatever the cache holds.
ps_value pdf_object_read(rip_context* ctx, pdf_document* doc, int32_t number, int32_t generation);
// The numbers of the objects in an object stream, which is in the cache then; null when it can't be read.
const std::vector<int32_t>* pdf_object_stream_numbers(rip_context* ctx, pdf_document* doc, int32_t number);
// A stream's dictionary, a dictionary, or null.
ps_dict* pdf_dict_of(ps_value value);

// The cache of objects that were fetched or prepared. Local objects don't enter a global cache.
rip_status pdf_cache_store(rip_context* ctx, pdf_document* doc, int32_t number, ps_value object);
// Borrowed; ps_no_value when it isn't there.
ps_value pdf_cache_find(const pdf_document* doc, int32_t number);
// How many objects and fonts the document keeps.
size_t pdf_count_loaded(const pdf_document* doc);
inline int32_t pdf_ref_number(ps_value reference) { return reference.as<pdf_reference>()->number; }
inline bool pdf_is_ref(ps_value v) { return v.is_object(type_pdf_reference); }
inline bool pdf_is_stream(ps_value v) { return v.is_object(type_pdf_stream); }

bool pdf_get_int(ps_value v, int64_t* out); // integers only
// Switches allocation between global and local VM; the answer puts it back.
uint32_t pdf_vm_mode_set(rip_context* ctx, uint32_t mode);

class vm_mode_guard {
public:
    vm_mode_guard(rip_context* ctx, uint32_t mode) : context(ctx), before(pdf_vm_mode_set(ctx, mode)) {}
    ~vm_mode_guard() { pdf_vm_mode_set(context, before); }
    vm_mode_guard(const vm_mode_guard&) = delete;
    vm_mode_guard& operator=(const vm_mode_guard&) = delete;

private:
    rip_context* context;
    uint32_t before;
};

// Notices when a walk from one object to the next has come back to where it was. Keys: object numbers or addresses.
class loop_guard {
public:
    bool came_back(uint64_t key) {
        if (steps && key == kept)
            return true;
        if (++steps == next) { // keep a later and later one: it will lie in the loop, and the loop fits before the next
            kept = key;
            next *= 2;
        }
        return false;
    }
    // Of a value on the way: a reference counts as the object's number.
    bool came_back(ps_value v) {
        return came_back(pdf_is_ref(v) ? uint64_t{static_cast<uint32_t>(pdf_ref_number(v))} << 1 | 1 : v.bits);
    }

private:
    uint64_t kept = 0, steps = 0, next = 1;
};

// ----- pages

// Numbers count from 1. The page's dictionary is the caller's reference.
ps_value pdf_page_lookup(rip_context* ctx, pdf_document* doc, int32_t page);
// From the page or, while it has none, its ancestors.
ps_value pdf_page_inherited(rip_context* ctx, pdf_document* doc, ps_dict* page, ps_value key);
rip_status pdf_page_box(rip_context* ctx, pdf_document* doc, int32_t page, float (&box)[4], ps_value key);
float pdf_page_user_unit(rip_context* ctx, pdf_document* doc, ps_dict* page);
rip_status pdf_page_clip(rip_context* ctx, pdf_document* doc, int32_t page);

// ----- the data of streams

ps_value pdf_stream_open_raw(rip_context* ctx, pdf_document* doc, pdf_stream* stream);
ps_value pdf_stream_open_decoded(rip_context* ctx, pdf_document* doc, pdf_stream* stream);
// The streams of a page's /Contents array as the one stream that they are, with a line end between each two.
ps_value pdf_contents_open(rip_context* ctx, pdf_document* doc, ps_array* streams);
// Stops before the first filter of this name, so that its data is still encoded.
ps_value pdf_stream_open_decoded_until(rip_context* ctx, pdf_document* doc, pdf_stream* stream, ps_value filter);
// JPXDecode is given the image's dictionary.
ps_value pdf_image_stream_open(rip_context* ctx, pdf_document* doc, pdf_stream* stream, ps_dict* image);
// Takes over the reference to the file, unless it fails.
ps_value pdf_filters_apply(rip_context* ctx, pdf_document* doc, ps_value file, ps_value filter, ps_value params);
// The decoded data as a string. `expected`: bytes, 0 when not known.
ps_value pdf_stream_read_all(rip_context* ctx, pdf_document* doc, pdf_stream* stream, int64_t expected,
                             uint32_t global);
ps_value pdf_file_read_all(rip_context* ctx, ps_file* file, int64_t expected, uint32_t global);
// Full names for those of inline images, also within an array.
ps_value pdf_filter_name_expand(rip_context* ctx, ps_value value);
ps_value pdf_colorspace_name_expand(rip_context* ctx, ps_value value);

// ----- cross-references

struct pdf_xref_result {
    std::vector<xref_entry> table;
    ps_value trailer{rip_status::ok}; // the caller's reference
    int64_t start = 0;                // of the newest section
    bool from_stream = false, repaired = false;
};
// From the file's position on. With `ends`, collects where the older revisions end, oldest first.
rip_status pdf_xref_read(rip_context* ctx, ps_file* file, pdf_xref_result& result, std::vector<int64_t>* ends);
// An array of integers.
ps_value pdf_incremental_offsets(rip_context* ctx, ps_file* file, int64_t start);
// Builds the table from the objects found in the file. The password is a name, the certificate the name of a file or a
// string with its data; or 0.
rip_status pdf_xref_rebuild(rip_context* ctx, ps_file* file, pdf_xref_result& result, ps_value password,
                            ps_value certificate);
// Reads the text of classic entries around `number`.
rip_status pdf_xref_load_block(rip_context* ctx, pdf_document* doc, int32_t number);

// Fills a record for the security handler; ok with no handler when `encrypt` is null or missing.
rip_status pdf_security_setup(rip_context* ctx, pdf_security& security, ps_value encrypt, ps_value id,
                              ps_value password, ps_value certificate);
void pdf_security_end(rip_context* ctx, pdf_security& security);

} // namespace rip
