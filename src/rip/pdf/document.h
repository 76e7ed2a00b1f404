// An open PDF file as the reader sees it: cross-references, security, and caches of objects.
//
// Results that are a ps_value are the caller's reference unless told otherwise: the object, ps_null, ps_no_value for
// what isn't there (or can't be read), or an error.
#pragma once

#include "rip/fonts/program.h"
#include "rip/kernel/dict.h"
#include "rip/kernel/objects.h"
#include "rip/kernel/value.h"

#include <array>
#include <cstdint>
#include <initializer_list>
#include <list>
#include <memory>
#include <span>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

namespace rip {

class code_map;
struct crypt_state; // securityhandler.cpp
struct dev_class;
struct pdf_document;
struct ps_file;

enum class xref_type : int8_t {
    unknown = -1,
    free = 0,
    offset = 1,     // The object lies at `offset`.
    compressed = 2, // It lies in the object stream numbered `offset`, at index `generation`.
    reserved = 3,   // A later version of PDF may define it; it stands for null.
};

struct xref_entry {
    // The offset is -1 until a section lists the object. The entry of the newest section wins.
    int64_t offset = -1;
    // A generation of -1 with a known offset means that a classic entry's text lies there and hasn't been read yet.
    int32_t generation = -1;
    xref_type type = xref_type::unknown;
};

struct pdf_security {
    pdf_document* document;
    // The record holds a reference to the trailer's /Encrypt; it is 0 if the file isn't encrypted.
    ps_value encrypt;
    // The record holds a reference to the first string of /ID.
    ps_value id;
    std::vector<uint8_t> password;
    // The record holds a reference to the certificate that the public-key handler needs.
    ps_value certificate;
    std::shared_ptr<const crypt_state> handler; // Null until the file has been opened with its password or certificate.
};

// The decoded object streams, most recently used first. They lie in plain memory, so `restore` doesn't touch them.
struct pdf_stream_cache {
    struct entry {
        int32_t number;
        std::vector<uint8_t> data;
        std::vector<int64_t> starts; // The objects begin at these offsets in `data`.
        std::vector<int32_t> numbers;

        // Returns what lies between the beginnings of an object and of the next one.
        std::string_view text_of(size_t index) const;
        int64_t memory() const {
            return static_cast<int64_t>(data.size() + starts.size() * (sizeof starts[0] + sizeof numbers[0]));
        }
    };
    std::list<entry> entries;     // The one that was used last comes first.
    std::vector<int32_t> loading; // These streams are being read; asking for one again is a loop.
    int64_t bytes = 0, limit = 0;
};

enum pdf_document_flags : uint32_t {
    pdf_by_pdfwriter = 0x1,
    pdf_transparent = 0x2, // Transparency is active for the current page.
    pdf_repaired = 0x4,    // The cross-references were rebuilt.
    pdf_xref_stream = 0x8, // The newest section is a stream.
};

struct pdf_page_count {
    int64_t pages = 0;
    bool includes_lost = false; // The kids that can't be read are pages, and keep their numbers.
};

// An output that keeps transparency itself, as the DOM device and the PDF writer do, has these devices for the reader
// to put into the chain. For others all three are null.
struct pdf_transparency_devices {
    const dev_class* front;            // "@transparencyfront" comes before all others.
    const dev_class* in_front_of_list; // "@transparencyfront2" comes before the one that records the page, if any does.
    const dev_class* compositor;       // "@transparency" comes behind that one, or else right behind `front`.

    explicit operator bool() const { return compositor != nullptr; }
};

struct pdf_document : ps_object { // type_pdf_file
    uint32_t serial;              // No other document of this process has it.
    float version;
    uint32_t flags;
    ps_value file; // The document holds a reference to it.
    std::vector<xref_entry> xref;
    int64_t xref_start; // The newest section begins at this offset.
    pdf_security security;
    // These lead from the root to the pages that were looked for last, so that a long list of kids isn't walked from
    // its start for each page. There are two, as one thread may look ahead while another draws the pages.
    struct tree_place {
        int32_t node; // The node's object number. A restore may have taken its dictionary away.
        int64_t end;  // the number behind that of the node's last page
        bool includes_lost;
        uint32_t kid;
        int64_t page; // the number of the kid's first page
    };
    std::array<std::vector<tree_place>, 2> ways_to_pages;
    // Where the last walks up the page tree have found inherited entries: a walk that comes to `from` ends in `in`, or
    // nowhere if that is 0. Both are object numbers. In a tree as deep as it has pages, each page saves the whole way.
    struct inherited_place {
        ps_value key;
        int32_t from, in;
    };
    std::vector<inherited_place> inherited_places;
    // How many pages lie below the nodes that have been counted, by object number.
    std::unordered_map<int32_t, pdf_page_count> pages_below;
    uint32_t kids_to_read = 1000;  // The count still reads this many kids before it believes what nodes tell.
    bool nodes_contradict = false; // Nodes have told wrong numbers of pages, so none is believed.
    // This is the catalog's /Pages. The document holds references to it and to all values below.
    ps_value pages;
    int32_t pages_number; // This is its object number. Without one it is -1, also in the cache.
    // The object cache is a table of dictionaries keyed by object number; the number's low bits choose one.
    std::array<ps_value, 1024> objects;
    // This dictionary maps page numbers to their inherited resources.
    ps_value page_resources;
    ps_value spot_functions;
    // Every Lab space begins as a copy of this dictionary.
    ps_value lab_parameters;
    // The loaded fonts (type_pdf_font) are kept by object number.
    std::unordered_map<int32_t, ps_holder> fonts;
    // Fonts whose dictionaries are no objects of their own are kept until the page ends. They hold their dictionaries.
    std::unordered_map<const ps_object*, ps_holder> page_fonts;
    // Thousands of fonts may name one program or ToUnicode map. These belong to the fonts above, and are known by the
    // object numbers of their streams. A program's number is doubled, and odd if its glyphs go by CIDs.
    struct shared_program {
        held_face face;
        bool is_damaged; // Its data are.
    };
    std::unordered_map<int64_t, shared_program> programs;
    std::unordered_map<int32_t, std::shared_ptr<const code_map>> unicode_maps;
    // PostScript was asked for these fonts on this page.
    struct font_answer {
        ps_holder font;   // This is the font's dictionary or an indirect reference to it.
        ps_holder answer; // This is null if PostScript doesn't know the font either.
    };
    std::vector<font_answer> font_answers;
    ps_value trailer;
    ps_value optional_content; // This is /OCProperties, or ps_no_value.
    ps_value oc_configuration;
    pdf_stream_cache streams;
    // True when the file's version and the user parameters allow transparency.
    bool may_be_transparent;
    // True when the engine's own compositor ("@page") gets the current page's marks.
    bool composited;
    pdf_transparency_devices transparency_devices;

    bool encrypted() const { return security.encrypt.is_object(); }
    bool transparent() const { return flags & pdf_transparent; }
};

// Makes an empty document with one reference in the VM that ctx->vm_mode names. Returns null when there is no memory.
pdf_document* pdf_document_new(rip_context* ctx);
bool pdf_document_release(rip_context* ctx, ps_object* document);

// ----- objects

// Follows an indirect reference, and returns any other value as it is. Without a document references lead nowhere.
ps_value pdf_resolve(rip_context* ctx, pdf_document* doc, ps_value value, bool use_cache = true);
ps_value pdf_dict_get_resolved(rip_context* ctx, pdf_document* doc, const ps_dict* dict, ps_value key);
// Puts the object in place of a reference to it. The result is borrowed from the dictionary.
ps_value pdf_dict_resolve_in_place(rip_context* ctx, pdf_document* doc, ps_dict* dict, ps_value key);
// Does the same for an array's item.
ps_value pdf_array_resolve_in_place(rip_context* ctx, pdf_document* doc, ps_array* array, uint32_t index);
// Resolves the entry in place and, if it is an array, its items too. PostScript operators can read the result.
ps_value pdf_dict_resolve_items(rip_context* ctx, pdf_document* doc, ps_dict* dict, ps_value key);
// Does so with each of these entries, and removes those that are null: PostScript operators know only absent ones.
void pdf_dict_complete(rip_context* ctx, pdf_document* doc, ps_dict* dict, std::initializer_list<ps_value> keys);
// Reads an array of exactly that many numbers. The array and each of its items may be an indirect reference.
bool pdf_get_numbers(rip_context* ctx, pdf_document* doc, ps_value array, std::span<float> numbers);
// Reads the object from the file, whatever the cache holds.
ps_value pdf_object_read(rip_context* ctx, pdf_document* doc, int32_t number, int32_t generation);
// Loads an object stream into the cache and returns the numbers of its objects, or null if it can't be read.
const std::vector<int32_t>* pdf_object_stream_numbers(rip_context* ctx, pdf_document* doc, int32_t number);
// Returns the value if it is a dictionary, its dictionary if it is a stream, and null otherwise.
ps_dict* pdf_dict_of(ps_value value);

// Caches an object that was fetched or prepared. A local object doesn't enter a cache in global VM.
rip_status pdf_cache_store(rip_context* ctx, pdf_document* doc, int32_t number, ps_value object);
// Returns the cached object without a new reference, or ps_no_value.
ps_value pdf_cache_find(const pdf_document* doc, int32_t number);
// Counts the objects and fonts that the document keeps in memory.
size_t pdf_count_loaded(const pdf_document* doc);
inline int32_t pdf_ref_number(ps_value reference) { return reference.as<pdf_reference>()->number; }
inline bool pdf_is_ref(ps_value v) { return v.is_object(type_pdf_reference); }
// Says whether the value refers to an object that the file lacks. Such a reference stands for null, so nobody writes
// one where something is to be drawn. `found` is what the value was resolved to.
bool pdf_is_dangling(const pdf_document* doc, ps_value value, ps_value found);
inline bool pdf_is_stream(ps_value v) { return v.is_object(type_pdf_stream); }

// Switches allocation between global and local VM, and returns the mode that was in force.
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

// Notices when a walk from one object to the next has come back to where it was, by Brent's cycle detection: it keeps
// the key of every step whose number is a power of two. Sooner or later the kept key lies in the loop, and the loop is
// shorter than the way to the next one. Keys are object numbers or addresses.
class loop_guard {
public:
    bool came_back(uint64_t key) {
        if (steps && key == kept)
            return true;
        if (++steps == next) {
            kept = key;
            next *= 2;
        }
        return false;
    }
    // An indirect reference counts as its object number, and any other value as its bits.
    bool came_back(ps_value v) {
        return came_back(pdf_is_ref(v) ? uint64_t{static_cast<uint32_t>(pdf_ref_number(v))} << 1 | 1 : v.bits);
    }

private:
    uint64_t kept = 0, steps = 0, next = 1;
};

// ----- pages

// Returns a new reference to the page's dictionary. Pages are numbered from 1.
ps_value pdf_page_lookup(rip_context* ctx, pdf_document* doc, int32_t page);
// Tells whether a resolved kid of a page tree node is neither a page nor, where damage is repaired, a node with kids.
bool pdf_is_lost_kid(const rip_context* ctx, ps_value kid);
// Counts the pages below a node of the page tree, whatever the node says. `number` is its object number, or 0.
pdf_page_count pdf_pages_below(rip_context* ctx, pdf_document* doc, ps_dict* node, int32_t number);
// Returns the entry of the page or, if it has none, that of its nearest ancestor.
ps_value pdf_page_inherited(rip_context* ctx, pdf_document* doc, ps_dict* page, ps_value key);
rip_status pdf_page_box(rip_context* ctx, pdf_document* doc, int32_t page, float (&box)[4], ps_value key);
float pdf_page_user_unit(rip_context* ctx, pdf_document* doc, ps_dict* page);
// Returns by how many degrees the page is to be shown turned clockwise.
int64_t pdf_page_rotation(rip_context* ctx, pdf_document* doc, ps_dict* page);
rip_status pdf_page_clip(rip_context* ctx, pdf_document* doc, int32_t page);

// ----- the data of streams

// Says whether a stream's data may have this length, since their end is marked there. Moves the file.
bool pdf_stream_ends_after(rip_context* ctx, ps_file* file, int64_t start, int64_t length);
ps_value pdf_stream_open_raw(rip_context* ctx, pdf_document* doc, pdf_stream* stream);
ps_value pdf_stream_open_decoded(rip_context* ctx, pdf_document* doc, pdf_stream* stream);
// Opens a stream of the document whose content is running, such as a function.
ps_value pdf_current_stream_open(rip_context* ctx, pdf_stream* stream);
// Says whether the last filter makes the samples of an image. Read as operators, they are millions of unknown names.
bool pdf_filter_makes_image(ps_value filter);
// Opens what holds operators, and refuses images.
ps_value pdf_content_stream_open(rip_context* ctx, pdf_document* doc, pdf_stream* stream);
// Opens the streams of a page's /Contents array as one file, with a line end between each two.
ps_value pdf_contents_open(rip_context* ctx, pdf_document* doc, ps_array* streams);
// To be called when content makes no sense. If it comes from damaged Flate data and is a jumble from here on, the rest
// of its stream is skipped, a loss is told, and the answer is true. The file may be replaced by another one.
bool pdf_leave_jumble(rip_context* ctx, const ps_dict* operators, ps_value& content);
// Stops before the first filter of this name, so that its data is still encoded.
ps_value pdf_stream_open_decoded_until(rip_context* ctx, pdf_document* doc, pdf_stream* stream, ps_value filter);
// Opens an image's decoded data. A JPXDecode filter gets the image's dictionary as its parameters.
ps_value pdf_image_stream_open(rip_context* ctx, pdf_document* doc, pdf_stream* stream, ps_dict* image);
// Takes over the reference to the file, unless it fails.
ps_value pdf_filters_apply(rip_context* ctx, pdf_document* doc, ps_value file, ps_value filter, ps_value params);
// Reads all the decoded data into a string. `expected` is its size in bytes, or 0 if that isn't known.
ps_value pdf_stream_read_all(rip_context* ctx, pdf_document* doc, pdf_stream* stream, int64_t expected,
                             uint32_t global);
ps_value pdf_file_read_all(rip_context* ctx, ps_file* file, int64_t expected, uint32_t global);
// Reads a colour profile. Of one that breaks off, only a part of its header is returned, so that nobody can use it.
ps_value pdf_profile_read(rip_context* ctx, pdf_document* doc, pdf_stream* stream, uint32_t global);
// The keys of inline images: each as it is abbreviated, and in full.
inline constexpr std::pair<ps_value, ps_value> pdf_inline_image_keys[] = {
    {"D"_n, "Decode"_n},      {"F"_n, "Filter"_n},      {"H"_n, "Height"_n},
    {"I"_n, "Interpolate"_n}, {"W"_n, "Width"_n},       {"DP"_n, "DecodeParms"_n},
    {"IM"_n, "ImageMask"_n},  {"CS"_n, "ColorSpace"_n}, {"BPC"_n, "BitsPerComponent"_n},
    {"Intent"_n, "Intent"_n},
};
// These replace the abbreviated names of inline images by the full ones, also within an array.
ps_value pdf_filter_name_expand(rip_context* ctx, ps_value value);
ps_value pdf_colorspace_name_expand(rip_context* ctx, ps_value value);

// ----- cross-references

struct pdf_xref_result {
    std::vector<xref_entry> table;
    ps_holder trailer;
    int64_t start = 0; // The newest section begins at this offset.
    bool from_stream = false, repaired = false;
};
// Reads the cross-references from the file's position on. If `ends` is given, it collects the offsets where the older
// revisions end, oldest first.
rip_status pdf_xref_read(rip_context* ctx, ps_file* file, pdf_xref_result& result, std::vector<int64_t>* ends);
// Returns an array of the offsets at which the file's older revisions end.
ps_value pdf_incremental_offsets(rip_context* ctx, ps_file* file, int64_t start);
// Builds the table from the objects found in the file. The password is a name, the certificate the name of a file or a
// string with its data; or 0.
rip_status pdf_xref_rebuild(rip_context* ctx, ps_file* file, pdf_xref_result& result, ps_value password,
                            ps_value certificate);
// Reads the text of classic entries around `number`.
rip_status pdf_xref_load_block(rip_context* ctx, pdf_document* doc, int32_t number);

bool pdf_is_encryption(const ps_dict* dict);
// Returns a new reference to the encryption dictionary that the trailer refers to, or ps_no_value.
ps_value pdf_encryption_of(rip_context* ctx, pdf_document* doc, const ps_dict* trailer);
// Fills the record and calls the security handler. If `encrypt` is null or missing, it succeeds without a handler.
rip_status pdf_security_setup(rip_context* ctx, pdf_security& security, ps_value encrypt, ps_value id,
                              ps_value password, ps_value certificate);
void pdf_security_end(rip_context* ctx, pdf_security& security);

} // namespace rip
