// The fonts of a job: the glyphs that were shown, and the codes that they got.
#pragma once

#include "rip/distiller/areas.h"
#include "rip/fonts/textrun.h"
#include "rip/fonts/truetype/writer.h"

#include <deque>
#include <set>

namespace rip {

// Bits of OffDrunOptimizations.
enum dist_font_option : int32_t {
    font_keeps_copyright = 1 << 3,
    font_keeps_driver_name = 1 << 8,
    font_no_truetype_unicode = 1 << 10, // GlyphNames2Unicode is not read
    font_keeps_unique_id = 1 << 12,
    font_no_symbol_cmap = 1 << 16, // PDF/A-1 allows a symbolic TrueType font only one subtable
    font_keeps_mac_style = 1 << 18,
    font_keeps_inverted_zones = 1 << 20,
    font_no_unicode_from_names = 1 << 23,
    font_no_charstring_unicode = 1 << 24,
    font_type0_name_keeps_tag = 1 << 27,
};

enum dist_descriptor_flag : int {
    flag_fixed_pitch = 0x1,
    flag_serif = 0x2,
    flag_symbolic = 0x4,
    flag_nonsymbolic = 0x20,
    flag_italic = 0x40,
    flag_force_bold = 0x40000,
    flags_of_style = 0x7004B, // that a font's own Flags may set
};

enum class dist_face_kind : uint8_t { charstrings, truetype, procedures };

struct dist_face;
struct dist_font;

// A glyph as a PDF font has it. Lengths are in thousandths of text space, but for a procedure's `advance`.
struct dist_glyph {
    dist_font* font = nullptr; // of a CID: null, since the fonts of both writing modes have it
    uint16_t code = 0;
    uint32_t number = 0; // in the font program
    std::string name;    // no other glyph of the face has it; empty for a CID
    std::u16string unicode;
    double width = 0;

    // Vertical writing, once the glyph was shown in it.
    bool has_vertical = false;
    device_point vertical_origin;
    float vertical_advance = 0;

    // A glyph that a procedure has drawn.
    dist_object* procedure = nullptr;
    device_point advance; // in glyph space
    glyph_box box;
    bool strokes = false;
};

// A PDF font: up to 256 glyphs of a face, or all its CIDs in one writing mode.
struct dist_font {
    dist_face& face;
    dist_object& object;
    bool vertical = false;
    std::array<const dist_glyph*, 256> codes{};
    bool used = false;
};

struct dist_collection {
    std::string registry = "Adobe", ordering = "Identity";
    int32_t supplement = 0;

    auto operator<=>(const dist_collection&) const = default;
};

// The font of the host that a driver has made a downloaded font from.
struct dist_host_font {
    std::string name;
    std::string characters; // two bytes for each glyph
    std::string panose;     // twelve bytes, or none
    uint32_t first_glyph = 0;
    bool bold = false, italic = false;
    std::optional<dist_collection> collection; // of a font for East Asia
    bool by_collection = false;                // readers are to have the host's font, so the piece is not embedded

    char16_t character_of(const text_code& shown) const;             // 0: unknown
    uint32_t cid_of(rip_context* ctx, const text_code& shown) const; // in `collection`; 0: it has none
    std::string styled_name() const;                                 // with ",Bold" and the like
    int style_flags() const;                                         // of a descriptor, as Panose tells them
};

// What is kept of one font program, or of one font whose glyphs are procedures.
struct dist_face {
    dist_face_kind kind = dist_face_kind::procedures;
    std::string name; // without a subset tag
    bool embedded = true, subset = true, by_cid = false;
    dist_collection collection;
    const dist_host_font* host = nullptr;

    // The program is held so that no other one comes to lie at its address, and is null once the job has dropped it:
    // everything that is written is a copy.
    std::unique_ptr<glyph_program, void (*)(glyph_program*)> program{nullptr, program_release};
    program_description description;
    float units_per_em = 1;
    tt_build outlines;        // of charstrings only `glyphs` is filled
    dist_dict descriptor;     // entries that the font's dictionary has given
    std::optional<int> flags; // and its Flags

    std::map<std::pair<uint64_t, uint32_t>, dist_glyph> glyphs; // by selector and number, or by CID and 0
    std::map<std::string, uint32_t> numbers;                    // by name; of a whole font also the glyphs not shown
    std::deque<dist_font> fonts;

    // Procedures
    double unit = 1; // text space for one unit of glyph space
    glyph_box box;
    std::array<std::map<std::string, dist_value>, dist_resource_kinds> resources;
};

// A part of the job's state.
struct dist_font_table {
    std::deque<dist_face> faces;
    std::multimap<const glyph_program*, dist_face*> by_program;
    std::map<uint64_t, dist_face*> by_serial;       // of the fonts whose glyphs are procedures
    std::map<std::string, dist_face*> by_host_name; // of the host's fonts that are shown by their collections
    std::map<uint64_t, dist_host_font> hosts;       // by the serial of the downloaded font
    std::set<std::string, std::less<>> latin_names;
    std::set<std::string> base_names; // that were written with a subset tag
    int32_t anonymous = 0;
};

// ----- fonts.cpp

struct dist_coded_glyph {
    dist_font* font = nullptr; // null: no PDF font can show the glyph
    const dist_glyph* glyph = nullptr;
};
// Finds the code of a font program's glyph; when it is first shown, the glyph is copied.
dist_coded_glyph dist_glyph_capture(dist_state& state, const text_glyph& shown);
// Gives a new glyph of a simple font its name, its Unicode value and a code: its own, if that is free.
void dist_code_for_glyph(dist_state& state, dist_face& face, const text_code& shown, dist_glyph& glyph);

// ----- embedding.cpp

bool dist_is_base14_name(std::string_view name);
// Whether every reader has a glyph of this name in its Latin fonts.
bool dist_is_latin_name(dist_state& state, std::string_view name);
// The name of the font that really draws; it may be empty.
std::string_view dist_font_name(rip_context* ctx, const ps_dict* font);
bool dist_font_is_restricted(const dist_state& state, const ps_dict* font);
bool dist_glyph_is_embedded(dist_state& state, const text_code& shown);
// The name as a PDF font may have it.
std::string dist_font_base_name(dist_state& state, std::string_view name, const dist_face& face);

// ----- hostfonts.cpp

extern const dist_request_row dist_font_requests[];
// Null: the font is none of the host's.
const dist_host_font* dist_host_font_of(dist_state& state, const text_code& shown);

// ----- type3.cpp

// Null: the glyph's procedure has not been kept.
const dist_glyph* dist_type3_glyph(dist_state& state, const text_code& shown);
rip_status dist_type3_glyph_begin(dist_content& content, const glyph_bracket& bracket);
// handled: the marks of this glyph were captured, and are kept.
rip_status dist_type3_glyph_end(dist_content& content, const glyph_bracket& bracket);

// ----- at the end of the job

rip_status dist_fonts_emit(dist_state& state);
// Writes the face's program under this name, and adds what refers to it to the descriptor and the font's dictionary.
// `font` is null for a CIDFont.
rip_status dist_font_file_write(dist_state& state, dist_face& face, const dist_font* font, const std::string& name,
                                dist_dict& descriptor, dist_dict& dictionary);
// Adds ToUnicode to the font's dictionary, unless no glyph has a Unicode value.
rip_status dist_tounicode_write(dist_state& state, dist_font& font);

// The glyphs of a font in the order of their codes.
std::vector<const dist_glyph*> dist_glyphs_of(const dist_font& font);

} // namespace rip
