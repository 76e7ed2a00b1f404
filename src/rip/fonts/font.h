// Fonts inside the engine: one record for each defined font, one instance of it for each size in use, which keeps the
// glyphs drawn at that size.
#pragma once

#include "rip/fonts/encodings.h"
#include "rip/fonts/glyph.h"
#include "rip/graphics/matrix.h"
#include "rip/kernel/context.h"

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace rip {

class code_map;
class face_program;
class glyph_program;
struct cmap_record;
struct composite_record;
struct font_instance;
struct glyph_layouts;
struct ps_file;
struct rip_module;
struct rip_path;
struct told_glyph;
class show_job;

// Types of fonts inside the engine; most are the FontType.
enum class font_type : uint8_t {
    composite = 0,
    type1 = 2, // FontType 1, 2 and 111
    type3 = 3, // FontType 3 and 4
    cid_type1 = 9,
    cid_type3 = 10,
    cid_truetype = 11,
    bitmap = 32,
    truetype = 42,
};

// Never changes once the font is defined, but for `layouts`. Values are counted, or 0.
struct font_record : ps_object { // type_font
    rip::font_type type;
    uint8_t paint_type; // 2: glyphs are stroked
    bool has_wmode, vertical;
    float stroke_width;
    float unit;             // glyph space per unit of the program
    glyph_program* program; // counted; null: procedures draw the glyphs, or descendants
    ps_value encoding, char_strings, metrics, metrics2, cdevproc, build_char, build_glyph;
    ps_value cid_map;      // CIDMap of cid_truetype, or 0
    uint8_t cid_map_width; // GDBytes
    bool usual_cdevproc;   // CDevProc only sets `vertical_advance` and an origin above the glyph's middle
    float vertical_advance, vertical_origin;
    glyph_layouts* layouts;      // what any other CDevProc has answered so far; owned, or null
    composite_record* composite; // owned
    uint64_t serial;             // tells sizes of different fonts apart

    bool by_cid() const { return type >= rip::font_type::cid_type1 && type <= rip::font_type::bitmap; }
    bool by_procedure() const { return type == rip::font_type::type3 || type == rip::font_type::cid_type3; }
};

// A font at one matrix: what FID holds, with the font's own matrix; and the fonts in use, with that from glyph space to
// device space, without translation.
struct font_instance : ps_object { // type_font_id
    font_record* record;           // counted
    rip_matrix matrix;
    std::unordered_map<uint32_t, glyph_entry*>* glyphs; // of fonts in use, by number
};

// Of fonts made of others: how the bytes of a string choose one.
struct composite_record {
    int32_t map_type;                      // FMapType
    ps_array* descendants;                 // font dictionaries; counted
    std::vector<int32_t> fonts;            // Encoding: numbers in `descendants`
    std::vector<uint8_t> parts;            // SubsVector
    std::shared_ptr<const code_map> codes; // of FMapType 9
    uint8_t escape = 255, shift_out = 14, shift_in = 15;
};
void composite_release(rip_context* ctx, composite_record* composite);

struct font_size_key {
    uint64_t serial;
    float a, b, c, d;
    bool operator==(const font_size_key&) const = default;
};
struct font_size_hash {
    size_t operator()(const font_size_key& key) const {
        uint64_t h = key.serial;
        for (float v : {key.a, key.b, key.c, key.d})
            h = (h ^ std::bit_cast<uint32_t>(v)) * 0x9E3779B97F4A7C15ULL, h ^= h >> 29;
        return h;
    }
};
struct text_hash {
    using is_transparent = void;
    size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
};

// ctx->fonts
struct font_globals {
    std::unordered_map<font_size_key, font_instance*, font_size_hash> sizes; // counted
    uint64_t last_serial = 0;
    int64_t bytes = 0; // of cached glyphs
    int32_t glyph_count = 0;

    // The programs of font dictionaries, by the objects that hold their glyphs; not counted (dictprograms.h).
    std::multimap<std::pair<uint64_t, uint64_t>, glyph_program*> programs;
    // What scalefont and makefont have answered, by record and by the bits of the new matrix; counted.
    std::map<std::pair<const font_record*, std::array<uint32_t, 6>>, ps_dict*> scaled;

    // The fonts whose CDevProc has been asked about a glyph; not counted.
    std::unordered_set<font_record*> with_layouts;

    const told_glyph* telling = nullptr; // of the innermost cshow whose procedure runs
    show_job* showing = nullptr;         // the innermost text operator that runs procedures

    // What was read of the resource files
    std::unordered_map<uint64_t, std::unique_ptr<encoding>> encodings;
    std::unordered_map<std::string, uint32_t, text_hash, std::equal_to<>> characters;
    std::map<std::string, std::shared_ptr<const code_map>, std::less<>> code_maps;
    std::map<std::string, face_program*, std::less<>> installed; // counted, or null

    font_globals() = default;
    font_globals(const font_globals&) = delete;
    font_globals& operator=(const font_globals&) = delete;
    ~font_globals();
};

font_record* font_record_new(rip_context* ctx, font_type type); // with one reference; null: out of memory
bool font_record_release(rip_context* ctx, ps_object* object);
bool font_instance_release(rip_context* ctx, ps_object* object);

// The record that a defined font's dictionary stands for, or null.
inline font_instance* font_of_dict(const ps_dict* dict) {
    return dict && dict->represents && dict->represents->type == type_font_id
               ? static_cast<font_instance*>(dict->represents)
               : nullptr;
}

// Whether the job has brought the font along: the dictionary's Embedded, or else where its program came from.
bool font_is_embedded(const ps_dict* font);
bool font_is_base35(std::string_view name); // one of the 35 standard fonts

// Drops the scaled dictionaries that a restore takes away (a restore_notice).
void font_restore_notice(rip_context* ctx, bool global);

// The font in use at this size; borrowed until font_make_room or the page's end. Null: out of memory.
font_instance* font_scaled(rip_context* ctx, font_record* record, const rip_matrix& glyph_to_device);
// Before text is shown: forgets glyphs when there are too many.
void font_make_room(rip_context* ctx);
// At a job's end, forgets the glyphs of the fonts that a job can change and that may outlive it.
void font_forget_job_glyphs(rip_context* ctx);
void font_page_end(rip_context* ctx); // cached glyphs grow older

// For glyphs that procedures draw: a blank mask over the pixels from (x0, y0) to before (x1, y1), counted from the
// glyph's origin; the caller's to mem_free, until font_keep_glyph takes it. Null: the cache has no room for it.
glyph_entry* glyph_entry_new(rip_context* ctx, int32_t x0, int32_t y0, int32_t x1, int32_t y1);
// Sets the pixels of a row that lie within the mask; coordinates count from the glyph's origin.
void glyph_entry_set_span(glyph_entry* entry, int32_t y, int32_t from, int32_t to);
void glyph_entry_add_region(glyph_entry* entry, const region* shape, int32_t origin_x, int32_t origin_y);
void font_keep_glyph(rip_context* ctx, font_instance* font, uint32_t glyph, glyph_entry* entry);

// Whether a file's name is that of one of the engine's own fonts or resources, and whether such a file is being run.
bool is_own_resource(std::string_view file_name);
bool running_own_resource(rip_context* ctx);
// Sends "%%[ Warning: text ]%%" to the host.
void font_warning(rip_context* ctx, std::string_view text);

// What is left of a file.
rip_status read_rest(rip_context* ctx, ps_file* file, std::vector<uint8_t>& data);
// A whole file of the engine's, such as "%font%Courier".
rip_status read_font_resource(rip_context* ctx, std::string_view name, std::vector<uint8_t>& data);

extern const rip_module fonts_module;

// ----- drawing glyphs of font programs

struct shown_glyph {
    font_instance* font;
    uint32_t glyph;
    device_point at; // the origin
};

// In the current colour, without touching the current path.
rip_status text_fill(rip_context* ctx, std::span<const shown_glyph> glyphs);
// Appends the outline to a path.
rip_status text_outline(rip_context* ctx, const shown_glyph& glyph, rip_path* path);
// What stroking the glyph of a font with PaintType 2 would paint, as a new path; null: out of memory.
rip_path* text_stroked_outline(rip_context* ctx, const shown_glyph& glyph);
// False: the current device gets outlines instead of masks.
bool text_takes_masks(const rip_context* ctx);

// After setcachedevice the colour is that of the text, whatever the glyph's procedure sets. Null when no such procedure
// runs; else the number of operands that a setcolor has to drop, which setcolorspace keeps up to date.
int* text_fixed_colour(rip_context* ctx);

} // namespace rip
