// Fonts inside the engine: one record for each defined font, one instance of it for each size in use, which keeps the
// glyphs drawn at that size.
#pragma once

#include "rip/fonts/encodings.h"
#include "rip/graphics/glyph.h"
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

enum class fill_rule : uint8_t;

class code_map;
class face_program;
class glyph_program;
struct cmap_record;
struct composite_record;
struct font_instance;
struct glyph_layouts;
struct glyph_list;
struct ps_file;
struct rip_module;
struct rip_path;
struct told_glyph;
class show_job;

// The types of fonts inside the engine. Most have the number of their FontType.
enum class font_type : uint8_t {
    composite = 0,
    type1 = 2, // This covers FontType 1, 2 and 111.
    type3 = 3, // This covers FontType 3 and 4.
    cid_type1 = 9,
    cid_type3 = 10,
    cid_truetype = 11,
    bitmap = 32,
    truetype = 42,
};

// definefont makes a record (type_font) of a font dictionary. Only `layouts`, `untold_stand_in` and `damage_told`
// change afterwards. Each ps_value is a counted reference, or 0 where the font lacks the entry.
struct font_record : ps_object {
    rip::font_type type;
    uint8_t paint_type; // With 2, glyphs are stroked.
    bool has_wmode, vertical;
    bool untold_stand_in; // The font stands for a missing one, and the user hasn't been told yet.
    bool damage_told;     // The user knows that the font is damaged.
    float stroke_width;
    float unit;             // One unit of the program is this long in glyph space.
    float metrics_unit;     // One unit of Metrics, Metrics2 and CDevProc is this long in glyph space.
    glyph_program* program; // The reference is counted. It is null when procedures or descendants draw the glyphs.
    ps_value encoding, char_strings, metrics, metrics2, cdevproc, build_char, build_glyph;
    ps_value char_procs;   // This is where glyph procedures usually look for what they draw.
    ps_value cid_map;      // This is the CIDMap of a TrueType CIDFont, or 0.
    uint8_t cid_map_width; // Each entry of the CIDMap has this many bytes (GDBytes).
    bool usual_cdevproc;   // True when CDevProc only sets `vertical_advance` and an origin above the glyph's middle.
    float vertical_advance, vertical_origin;
    glyph_layouts* layouts;      // The record owns what any other CDevProc has answered so far; it may be null.
    composite_record* composite; // The record owns this, if the font is composite.
    uint64_t serial;             // Fonts with the same serial number share their cached glyphs.

    bool by_cid() const { return type >= rip::font_type::cid_type1 && type <= rip::font_type::bitmap; }
    bool by_procedure() const { return type == rip::font_type::type3 || type == rip::font_type::cid_type3; }
};

// An instance (type_font_id) is a font at one matrix. The FID of a dictionary is an instance with the font's own
// matrix. A font in use is one whose matrix leads from glyph space to device space, without translation.
struct font_instance : ps_object {
    font_record* record; // The reference is counted.
    rip_matrix matrix;
    std::unordered_map<uint32_t, glyph_entry*>* glyphs; // A font in use keeps its masks here, by glyph number.
};

// How the bytes of a string choose a descendant of a composite font.
struct composite_record {
    int32_t map_type;                      // This is the FMapType.
    ps_array* descendants;                 // This is FDepVector, as a counted reference.
    std::vector<int32_t> fonts;            // This is the Encoding, whose numbers index `descendants`.
    std::vector<uint8_t> parts;            // This is the SubsVector of FMapType 6.
    std::shared_ptr<const code_map> codes; // This is the CMap of FMapType 9.
    uint8_t escape = 255, shift_out = 14, shift_in = 15;
};
void composite_release(rip_context* ctx, composite_record* composite);

struct font_size_key {
    uint64_t serial;
    float a, b, c, d;
    uint8_t hint_settings; // Each bit is a user parameter that changes the glyphs' pixels.
    bool operator==(const font_size_key&) const = default;
};
struct font_size_hash {
    size_t operator()(const font_size_key& key) const {
        uint64_t h = key.serial;
        for (float v : {key.a, key.b, key.c, key.d}) {
            h = (h ^ std::bit_cast<uint32_t>(v)) * 0x9E3779B97F4A7C15ULL;
            h ^= h >> 29;
        }
        return h;
    }
};
struct text_hash {
    using is_transparent = void;
    size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
};

// What an engine instance keeps about fonts, as ctx->fonts.
struct font_globals {
    std::unordered_map<font_size_key, ps_owner<font_instance*>, font_size_hash> sizes;
    uint64_t last_serial = 0;
    int64_t bytes = 0; // The cached glyphs take this many bytes.
    // These were left when the page last made room.
    int64_t kept_bytes = 0;
    size_t kept_sizes = 0;
    int32_t glyph_count = 0;

    // The programs of font dictionaries are listed by the objects that hold their glyphs, without references
    // (dictprograms.h).
    std::multimap<std::pair<uint64_t, uint64_t>, glyph_program*> programs;
    // The results of scalefont and makefont are kept by record and by the bits of the new matrix, as counted
    // references.
    std::map<std::pair<const font_record*, std::array<uint32_t, 6>>, ps_owner<ps_dict*>> scaled;

    // These fonts' CDevProc has been asked about a glyph. The pointers are not counted.
    std::unordered_set<font_record*> with_layouts;
    std::unordered_set<font_record*> with_char_procs; // These aren't counted either.

    const told_glyph* telling = nullptr; // The innermost cshow whose procedure runs has told it of this glyph.
    show_job* showing = nullptr;         // This is the innermost text operator whose glyph procedure runs.

    // These keep what has been read from the resource files.
    std::unordered_map<uint64_t, std::unique_ptr<encoding>> encodings;
    std::shared_ptr<const glyph_list> characters;
    std::map<std::string, std::shared_ptr<const code_map>, std::less<>> code_maps;
    std::map<std::string, face_program*, std::less<>> installed; // Each is counted, or null if it is missing.

    font_globals() = default;
    font_globals(const font_globals&) = delete;
    font_globals& operator=(const font_globals&) = delete;
    ~font_globals();
};

// Returns a record with one reference, or null when memory is short.
font_record* font_record_new(rip_context* ctx, font_type type);
bool font_record_release(rip_context* ctx, ps_object* object);
bool font_instance_release(rip_context* ctx, ps_object* object);

// Returns the FID of a defined font's dictionary, or null for any other dictionary.
inline font_instance* font_of_dict(const ps_dict* dict) {
    return dict && dict->represents && dict->represents->type == type_font_id
               ? static_cast<font_instance*>(dict->represents)
               : nullptr;
}

// True when the job has brought the font along. The dictionary's Embedded entry decides, or else the origin of its
// program.
bool font_is_embedded(const ps_dict* font);
// True when a job has given the name another glyph of the font than its own, so that only this copy shows it.
bool font_glyph_is_renamed(rip_context* ctx, const font_record& record, ps_value name, uint32_t glyph);
bool font_is_base35(std::string_view name); // True for the names of the 35 standard fonts.

// This restore_notice drops what the caches of this folder hold of objects that a restore takes away.
void font_restore_notice(rip_context* ctx, bool global);

// Returns the font in use at this size, borrowed until font_make_room or the page's end, or null when memory is short.
font_instance* font_scaled(rip_context* ctx, font_record* record, const rip_matrix& glyph_to_device);
// Forgets glyphs when there are too many. Call it before text is shown.
void font_make_room(rip_context* ctx);
// At a job's end, forgets the glyphs of the fonts that a job can change and that may outlive it.
void font_forget_job_glyphs(rip_context* ctx);
// Forgets those of the fonts from which a restore has taken glyphs away. The job may add others under their names.
void font_forget_restored_glyphs(rip_context* ctx);
void font_page_end(rip_context* ctx); // Unpins the page's glyphs, and drops those of fonts that have gone.

// Returns a blank mask over the pixels from (x0, y0) to before (x1, y1), counted from the glyph's origin, or null if
// the cache has no room for it. The caller frees it with mem_free, unless font_keep_glyph takes it.
glyph_entry* glyph_entry_new(rip_context* ctx, int32_t x0, int32_t y0, int32_t x1, int32_t y1);
// Sets the pixels of a row that lie within the mask; coordinates count from the glyph's origin.
void glyph_entry_set_span(glyph_entry* entry, int32_t y, int32_t from, int32_t to);
void glyph_entry_add_region(glyph_entry* entry, const region* shape, int32_t origin_x, int32_t origin_y);
// Glyphs don't depend on the job's flatness, which may have changed when they are shown again from the cache.
constexpr float glyph_flatness = 0.3F;
// Finds the pixels of a path that belongs to a cached glyph.
rip_status glyph_path_to_region(rip_context* ctx, rip_path* path, fill_rule rule, region* window,
                                ps_owner<region*>& result);
void font_keep_glyph(rip_context* ctx, font_instance* font, uint32_t glyph, glyph_entry* entry);

// These tell whether a file is one of the engine's own fonts or resources, and whether such a file is being run.
bool is_own_resource(std::string_view file_name);
bool running_own_resource(rip_context* ctx);

// Reads a file to its end.
rip_status read_rest(rip_context* ctx, ps_file* file, std::vector<uint8_t>& data);
// Reads a whole file of the engine's, such as "%font%Courier".
rip_status read_font_resource(rip_context* ctx, std::string_view name, std::vector<uint8_t>& data);

extern const rip_module fonts_module;

// ----- drawing glyphs of font programs

struct shown_glyph {
    font_instance* font;
    uint32_t glyph;
    device_point at; // The glyph's origin lies here.
};

// Returns the whole pixel at which a glyph with this origin is painted. Text of printers often lies halfway between two
// pixels. Rounding errors move it a little to either side, and still each such glyph has to go the same way.
device_point text_pixel(device_point origin);

// Paints glyphs in the current colour, without touching the current path. Where translucent glyphs overlap, they count
// as one mark, or with `apart` are composited with each other.
rip_status text_fill(rip_context* ctx, std::span<const shown_glyph> glyphs, bool apart = false);
// Appends the outline to a path.
rip_status text_outline(rip_context* ctx, const shown_glyph& glyph, rip_path* path);
// Returns a new path around what stroking the glyph of a font with PaintType 2 would paint, or null when memory is
// short.
ps_owner<rip_path*> text_stroked_outline(rip_context* ctx, const shown_glyph& glyph);
// False when the current device wants outlines instead of masks.
bool text_takes_masks(const rip_context* ctx);

// After setcachedevice the colour is that of the text, whatever the glyph's procedure sets. While such a procedure
// runs, this points to the number of operands that a setcolor has to drop, which setcolorspace keeps up to date.
// Otherwise it returns null.
int* text_fixed_colour(rip_context* ctx);
// True while such a procedure draws: its marks have no colour, so it may paint stencils but no images.
bool text_refuses_images(rip_context* ctx);
// The origin of the glyph whose procedure runs. It stands in for a current point that the procedure has not set. Null
// outside such procedures.
const device_point* text_glyph_origin(const rip_context* ctx);

} // namespace rip
