// The fonts of a job: the glyphs that were shown, and the codes that they got.
#pragma once

#include "rip/distiller/areas.h"
#include "rip/distiller/device/content.h"
#include "rip/fonts/textrun.h"
#include "rip/fonts/truetype/writer.h"

#include <deque>
#include <list>
#include <set>
#include <unordered_map>
#include <unordered_set>

namespace rip {

// Bits of OffDrunOptimizations.
enum dist_font_option : int32_t {
    font_keeps_copyright = 1 << 3,
    font_keeps_driver_name = 1 << 8,
    font_no_truetype_unicode = 1 << 10, // GlyphNames2Unicode is not read.
    font_keeps_unique_id = 1 << 12,
    font_no_symbol_cmap = 1 << 16, // PDF/A-1 allows a symbolic TrueType font only one subtable.
    font_keeps_mac_style = 1 << 18,
    font_keeps_inverted_zones = 1 << 20,
    font_no_unicode_from_names = 1 << 23,
    font_no_charstring_unicode = 1 << 24,
    font_embeds_equals_of_base14 = 1 << 26,
    font_type0_name_keeps_tag = 1 << 27,
    font_keeps_blank_text = 1 << 28,
    font_keeps_type3_box = 1 << 29,
};

enum dist_descriptor_flag : int {
    flag_fixed_pitch = 0x1,
    flag_serif = 0x2,
    flag_symbolic = 0x4,
    flag_nonsymbolic = 0x20,
    flag_italic = 0x40,
    flag_force_bold = 0x40000,
    flags_of_style = 0x7004B, // A font's own Flags entry may set these bits.
};

enum class dist_face_kind : uint8_t { charstrings, truetype, procedures };

struct dist_face;
struct dist_font;

// A glyph as a PDF font has it. Lengths are in thousandths of text space, but for a procedure's `advance`.
struct dist_glyph {
    dist_font* font = nullptr; // This is null for a CID, since the fonts of both writing modes have it.
    uint16_t code = 0;
    uint32_t number = 0; // This is the glyph's index in the font program.
    std::string name;    // No other glyph of the face has this name. It is empty for a CID.
    std::u16string unicode;
    double width = 0;

    // The metrics for vertical writing are known once the glyph has been shown that way.
    bool has_vertical = false;
    device_point vertical_origin;
    float vertical_advance = 0;

    // The rest is set only for a glyph that a procedure has drawn.
    dist_object* procedure = nullptr;
    device_point advance; // It is measured in glyph space.
    glyph_box box;
    bool strokes = false;
    dist_seen seen{};
};

// A PDF font: up to 256 glyphs of a face, or its CIDs as one CMap reads them.
struct dist_font {
    dist_face& face;
    dist_object& object;
    bool vertical = false;
    std::array<const dist_glyph*, 256> codes{};
    bool used = false;
    // PDF's name for the encoding that has all these codes, if there is one. It is found when the font is written.
    std::string_view encoding{};

    // A font that isn't embedded is shown through a CMap that readers know, and keeps the codes of the CIDs that were
    // shown. The name is empty for the Identity CMap, which reads a CID from two bytes.
    std::string cmap{};
    std::map<uint16_t, std::string> cid_codes{};

    void append_code(std::string& text, uint16_t code) const;
    // Tells whether readers add the word spacing to this code.
    bool is_space(uint16_t code) const;
};

struct dist_collection {
    std::string registry = "Adobe", ordering = "Identity";
    int32_t supplement = 0;

    auto operator<=>(const dist_collection&) const = default;
};

// The font of the host that a driver has made a downloaded font from.
struct dist_host_font {
    std::string name;
    std::string characters; // This holds the UTF-16 character of each glyph, in two bytes.
    std::string panose;     // The Panose classification has twelve bytes, or is empty.
    uint32_t first_glyph = 0;
    bool bold = false, italic = false;
    std::optional<dist_collection> collection; // Only a font for East Asia has a character collection.
    // If true, readers are expected to have the host's font, so the downloaded piece is not embedded.
    bool by_collection = false;

    // Returns the character that the glyph stands for, or 0 when that is unknown.
    char16_t character_of(const text_code& shown) const;
    // Returns the glyph's CID in `collection`, or 0 when it has none.
    uint32_t cid_of(rip_context* ctx, const text_code& shown) const;
    // Returns the CMap that the system of the host reads the font's text with.
    std::string cmap_name(bool vertical) const;
    // Returns the name with a suffix for its style, such as ",Bold".
    std::string styled_name() const;
    bool is_monospaced() const;
    // Returns the flags of a font descriptor that follow from the Panose bytes.
    int style_flags() const;
};

// What is kept of one font program, or of one font whose glyphs are procedures.
struct dist_face {
    dist_face_kind kind = dist_face_kind::procedures;
    std::string name;   // The name has no subset tag.
    std::string tag;    // This is the tag that the job's own name has, with its plus sign, or nothing.
    std::string wanted; // Readers look for a font that isn't embedded under this name. Embedded ones have none here.
    bool embedded = true, subset = true, by_cid = false;
    dist_collection collection;
    const dist_host_font* host = nullptr;

    // The program is held so that no other one comes to lie at its address, and is null once the job has dropped it:
    // everything that is written is a copy.
    std::unique_ptr<glyph_program, void (*)(glyph_program*)> program{nullptr, program_release};
    program_description description;
    float units_per_em = 1;
    uint32_t edition = 0;          // The edition of the program when its glyphs were last looked at.
    std::set<uint32_t> outdated{}; // These glyphs have been copied from an older edition.
    tt_build outlines;             // For a face of charstrings only `glyphs` is filled.
    dist_dict descriptor;          // These are the descriptor's entries that the font's dictionary has given.
    std::optional<int> flags;      // These are the Flags that it has given.
    // The widths of the usual characters of a font that isn't embedded, by glyph names, in thousandths of text space.
    std::map<std::string, double, std::less<>> usual_widths;

    // The key of a glyph is its selector and its number, or its CID and 0.
    std::map<std::pair<uint64_t, uint32_t>, dist_glyph> glyphs;
    // This gives the number of each glyph name. A font that is embedded whole also has those that were never shown.
    std::map<std::string, uint32_t> numbers;
    // The characters of a TrueType program's glyphs are found once a CIDFont that doesn't tell its text needs them.
    std::unordered_map<uint32_t, uint32_t> characters;
    std::list<dist_font> fonts;

    // The rest serves faces whose glyphs are procedures.
    double unit = 1; // One unit of glyph space is this long in text space.
    glyph_box box;   // This has room for all glyphs.
    std::array<std::map<std::string, dist_value>, dist_resource_kinds> resources;
};

struct dist_coded_glyph {
    dist_font* font = nullptr; // This is null when no PDF font can show the glyph.
    const dist_glyph* glyph = nullptr;
};

// A glyph of a simple font as text asks for it.
struct dist_glyph_request {
    const font_record* font;
    uint64_t serial, selector; // The first is the font's serial number, which changes with its program.
    uint32_t glyph;
    uint32_t edition; // This is the program's edition. With another one, the glyph may be another, too.
    bool notdef;

    bool operator==(const dist_glyph_request&) const = default;
    struct hash {
        size_t operator()(const dist_glyph_request& r) const {
            constexpr uint64_t odd = 0x9E3779B97F4A7C15;
            // Copies of a font with other encodings have its serial number, but records of their own.
            const uint64_t font = r.serial ^ reinterpret_cast<uintptr_t>(r.font);
            return static_cast<size_t>((((font * odd) ^ r.selector) * odd + r.glyph) * odd >> 16);
        }
    };
};

// All faces of the job, and the ways to find them. It is a part of the job's state.
struct dist_font_table {
    std::deque<dist_face> faces;
    std::multimap<const glyph_program*, dist_face*> by_program;
    // Fonts whose glyphs are procedures are found by their serial number.
    std::map<uint64_t, dist_face*> by_serial;
    // Fonts of the host that are shown by their collections are found by their name.
    std::map<std::string, dist_face*> by_host_name;
    // The key is the serial number of the downloaded font.
    std::map<uint64_t, dist_host_font> hosts;
    // These are the glyphs that this page has shown. PostScript programs may change what their fonts tell of the text
    // of a glyph. Once such a font has been shown, only the glyphs of one run are kept.
    std::unordered_map<dist_glyph_request, dist_coded_glyph, dist_glyph_request::hash> shown;
    bool shown_may_change = false;
    int32_t pages_before = 0; // `shown` belongs to the page after these.
    std::unordered_set<std::string, text_hash, std::equal_to<>> latin_names;
    struct {
        std::vector<ps_value> names;
        bool is_symbolic = false;
    } last_encoding;                  // Most glyphs have the same encoding as the one before them.
    std::set<std::string> base_names; // These names have been written with a subset tag.
    int32_t anonymous = 0;
};

// ----- fonts.cpp

// Call this before the glyphs of a run of text are captured.
void dist_glyph_run_begin(dist_state& state);
// Finds the code of a font program's glyph; when it is first shown, the glyph is copied.
dist_coded_glyph dist_glyph_capture(dist_state& state, const text_glyph& shown);
// Gives a new glyph of a simple font its name, its Unicode value and a code: its own, if that is free.
void dist_code_for_glyph(dist_state& state, dist_face& face, const text_code& shown, dist_glyph& glyph);

dist_font& dist_font_add(dist_state& state, dist_face& face, bool vertical);

// ----- cidcodes.cpp

// Returns the composite font of the face that has a code for this CID of the shown glyph.
dist_font& dist_cid_font_of(dist_state& state, dist_face& face, const text_code& shown, uint16_t cid);

// ----- embedding.cpp

bool dist_is_base14_name(std::string_view name);
// Tells whether every reader has a glyph of this name in its Latin fonts.
bool dist_is_latin_name(dist_state& state, std::string_view name);
// Returns the name of the font that really draws, which for a missing font is its substitute's. It may be empty.
std::string_view dist_font_name(rip_context* ctx, const ps_dict* font);
bool dist_font_is_restricted(const dist_state& state, const ps_dict* font);
bool dist_glyph_is_embedded(dist_state& state, const text_code& shown);
// Makes the name one that a PDF font may have.
std::string dist_font_base_name(dist_state& state, std::string_view name, const dist_face& face);

// ----- aliases.cpp

// Returns the code that the character had before its font's ReverseCMap was made, or else its code.
int32_t dist_original_code(rip_context* ctx, const text_code& shown);
// If the character's font stands for another one, gives that font's glyph, placed by the matrix of its em square.
bool dist_alias_glyph(rip_context* ctx, const text_code& shown, const rip_matrix& em_to_device, text_glyph& glyph);
// Does the same for a run. The result is empty unless all glyphs stand for others.
std::vector<text_glyph> dist_alias_run(rip_context* ctx, std::span<const text_glyph> run);

// ----- hostfonts.cpp

extern const dist_request_row dist_font_requests[];
// Returns the host's font that the shown glyph comes from, or null when it comes from none.
const dist_host_font* dist_host_font_of(dist_state& state, const text_code& shown);

// ----- show.cpp

// Tells whether the path is the outline of one glyph, which its font has at this code.
bool dist_outlines_character(const dist_content& content, const rip_path* path, int32_t code);

// ----- type3.cpp

// Returns the glyph if its procedure has been captured before, and null otherwise.
const dist_glyph* dist_type3_glyph(dist_state& state, const text_code& shown);
// Returns a glyph of the same width that leaves no mark. Under a glyph that is drawn where it stands, it lets a search
// find the text.
const dist_glyph& dist_type3_blank(dist_state& state, const glyph_bracket& bracket);
rip_status dist_type3_glyph_begin(dist_content& content, const glyph_bracket& bracket);
// Returns the matrix that leads from the em square of the glyph's font to its place.
rip_matrix dist_type3_em_to_device(const glyph_bracket& bracket);
// Returns `handled` when the marks of this glyph were captured and are kept.
rip_status dist_type3_glyph_end(dist_content& content, const glyph_bracket& bracket);

// ----- at the end of the job

rip_status dist_fonts_emit(dist_state& state);
// Writes the face's program under this name, and adds what refers to it to the descriptor and the font's dictionary.
// `font` is null for a CIDFont.
rip_status dist_font_file_write(dist_state& state, dist_face& face, const dist_font* font, const std::string& name,
                                dist_dict& descriptor, dist_dict& dictionary);
// Adds ToUnicode to the font's dictionary, unless no glyph has a Unicode value.
rip_status dist_tounicode_write(dist_state& state, dist_font& font);

// Returns the glyphs of a font in the order of their codes.
std::vector<const dist_glyph*> dist_glyphs_of(const dist_font& font);

} // namespace rip
