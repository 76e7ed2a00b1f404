// Fonts of PDF content: which glyphs codes stand for, and how far they advance.
#pragma once

#include "rip/fonts/cmap.h"
#include "rip/fonts/font.h"
#include "rip/graphics/colour.h"
#include "rip/pdf/document.h"

#include <array>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>
#include <unordered_map>

namespace rip {

struct pdf_exec_state;

// Tells whether a Unicode character shows nothing, so that a font can do without its glyph.
bool pdf_is_blank(uint32_t character);

// The glyph that a character code selects. Lengths are in text space for a font size of 1.
struct pdf_glyph {
    // This is the glyph's index in the font program, or the character code in a Type 3 font.
    uint32_t glyph;
    float advance;
    // A substitute's glyph is scaled horizontally by this factor to the width that the document expects.
    float stretch;
    // True when the glyph belongs to pdf_font_data::fallback.
    bool from_fallback = false;
    // True when the substitute has no glyph for a character that isn't blank.
    bool missing = false;
    // False when a simple font's /Widths leaves the code out, so that it is hardly used.
    bool has_width = true;
};

struct pdf_cid_widths {
    struct range {
        uint32_t first, last;
        // Horizontal writing uses only the advance; vertical writing has the position vector's x and y after it.
        float values[3];
    };
    std::vector<range> ranges; // They are sorted by `first`.

    const range* find(uint32_t cid) const;
    void finish();
};

// Looks a CID up in a CIDToGIDMap. An empty map is the identity.
uint32_t pdf_glyph_of_cid(std::span<const uint8_t> cid_to_gid, uint32_t cid);

class pdf_font_data {
public:
    pdf_font_data(rip_context* ctx, font_record* r) : context(ctx), record(ctx, r) {}
    ~pdf_font_data();
    pdf_font_data(const pdf_font_data&) = delete;
    pdf_font_data& operator=(const pdf_font_data&) = delete;

    // One character of a string, as `next` decodes it from the start of a string that isn't empty.
    struct character {
        uint32_t code, cid; // They are equal in a simple font.
        pdf_glyph glyph;
        // `origin` leads from the glyph's origin for horizontal writing to that for vertical writing.
        device_point advance, origin;
        uint8_t nbytes;
    };
    character next(std::span<const uint8_t> text) const;
    // True when the embedded program has the glyph, but its outline can't be read.
    bool is_damaged(uint32_t glyph) const;

    rip_context* context;
    ps_owner<font_record*> record; // That of a Type 3 font draws nothing.
    ps_holder source;              // This is the font's dictionary or an indirect reference to it.
    std::string name;              // This is the /BaseFont entry.
    std::string_view shown_name() const { return name.empty() ? "unnamed" : std::string_view(name); } // for messages
    bool embedded = false;
    // True when the embedded program is unusable or missing, so that a substitute is shown, or when the file lacks what
    // leads from the codes to the program's glyphs.
    bool damaged = false;
    // True when nothing in the file tells the substitute which characters the codes stand for.
    bool guessed = false;
    // True when the substitute has small capitals in the place of small letters, as the font that it stands for does.
    bool small_capitals = false;
    // True when the host has chosen the font that is shown in the place of a standard one.
    bool chosen = false;
    // True when the font is neither embedded nor installed, and the substitute's letters look different.
    bool replaced = false;
    // Only PostScript can draw this font: a font dictionary, which is shown by character code or CID. It is 0 for all
    // others.
    ps_holder shown_by;
    std::array<pdf_glyph, 256> simple{};

    // ----- composite (Type 0) fonts
    std::shared_ptr<const code_map> codes; // The CMap is null for a simple font.
    std::string cmap_name;                 // It is empty if the CMap has none.
    std::string registry, ordering; // These name the character collection. They are empty if the font names none.
    int32_t supplement = 0;
    std::vector<uint8_t> cid_to_gid; // Each CID has 2 bytes; an empty map is the identity.
    pdf_cid_widths widths, vertical;
    bool has_own_widths = false; // The embedded program's widths stand in for those that the file has lost.
    float default_width = 1, default_vertical[2] = {0.88F, -1};

    // ----- composite fonts without an embedded program
    enum class text_source : uint8_t {
        collection,  // `unicode` maps the CIDs.
        to_unicode,  // `unicode` maps the codes.
        codes,       // The codes are Unicode themselves.
        glyph_order, // The CIDs lead to the glyph numbers of a TrueType font.
        own_glyphs,  // They do, and that very font is installed.
    } characters = text_source::glyph_order;
    std::shared_ptr<const code_map> unicode;
    // This borrowed program knows which characters the substitute's glyphs show.
    face_program* character_glyphs = nullptr;
    // The fallback shows the characters that the substitute lacks. It is opened when the first of them is met.
    mutable ps_owner<font_record*> fallback;

    // The names that the document gives the codes of a simple font. Those that it leaves to the program are
    // ps_no_value.
    std::array<ps_value, 256> names{};
    // These stand for the font and for its fallback where text is told to devices (pdf/devicetext.h).
    mutable std::vector<ps_owner<ps_dict*>> dictionaries;
    // The names that devices know the glyphs of characters by. The key is a code with its length above it.
    mutable std::unordered_map<uint64_t, ps_value> told_names;
    // This maps the codes to Unicode, and may be null. It is read when a device first asks for text.
    mutable std::optional<std::shared_ptr<const code_map>> to_unicode;

    // ----- Type 3 fonts
    rip_matrix matrix;
    ps_holder char_procs, resources;
    bool type3 = false;
    // pdf_kept_glyph notes which codes have glyphs with colours of their own, which ones use the resources of the
    // content around the text, and the text that has shown either. The font holds references to the colours.
    mutable std::array<bool, 256> has_colours{}, borrows{};
    struct text_surroundings {
        colour_record fill, stroke;
        uint64_t resources; // This is a hash, or 0 for glyphs that use none of them.
    };
    mutable std::vector<text_surroundings> surroundings;
    // This font has the glyphs that are bitmaps; its program is a pdf_bitmap_glyphs. It is made when a device of pixels
    // first shows the font.
    mutable ps_owner<font_record*> bitmaps;

private:
    uint32_t glyph_of_cid(uint32_t cid) const { return pdf_glyph_of_cid(cid_to_gid, cid); }
    uint32_t character_of(const mapped_code& code) const;
    pdf_glyph substitute(const mapped_code& code, float advance) const;

    mutable std::vector<bool> sound_glyphs;                      // It grows as glyphs are looked at.
    mutable std::unordered_map<uint64_t, pdf_glyph> substitutes; // The key is the code and its length.
};

struct pdf_font : ps_object { // type_pdf_font
    pdf_font_data* data;      // The object owns it.
};
bool pdf_font_release(rip_context* ctx, ps_object* object);

// A string that is being shown, as devices with a `text` method see it: text_frame::pdf_run points to it. A device
// returns `handled` when it has shown the string itself.
struct pdf_text_run {
    const pdf_font_data* font;
    std::span<const uint8_t> text;
    // This matrix maps em space to device space, with its origin at the first glyph's.
    rip_matrix matrix;
    // Both are in ems. Word spacing applies only to the one-byte code 32.
    float character_spacing, word_spacing;
    bool invisible;
    // The glyphs are positioned already. There are none for Type 3 fonts and for outlines.
    std::span<const shown_glyph> glyphs;
    // When this is set, the string isn't filled now. Its outlines are a part of this path, which is stroked next or,
    // with `clips`, becomes the clip when the text object ends.
    rip_path* outlines = nullptr;
    bool clips = false;
    bool also_painted = false; // The string clips, and has been painted before.
    pdf_document* document = nullptr;
};
// Returns the text that a character of the font stands for, as UTF-16 with the high bytes first. It is empty when the
// file doesn't tell.
std::string pdf_text_of(rip_context* ctx, pdf_document* doc, const pdf_font_data& font, std::span<const uint8_t> code);

// A glyph of a Type 3 font, as devices that keep glyphs are told of it.
struct pdf_drawn_glyph {
    const pdf_font_data* font;
    uint32_t code;
    bool is_drawn_in_place = false; // The device sets it for a glyph that it can't show as text.
};

// Loads the font of a font dictionary, or of an indirect reference to one. Returns a new reference or an error.
ps_value pdf_font_load(rip_context* ctx, pdf_document* doc, ps_value font);

// ----- fonts that only PostScript knows (fontquestions.cpp)

// Before a font is loaded for the first time: asks PostScript for it, if neither the file nor the engine has it.
// Returns `again` after pushing a frame, which runs `then` once the answer is there, and otherwise ok.
rip_status pdf_font_ask(rip_context* ctx, pdf_document* doc, ps_value font, rip_status (*then)(rip_context*));
// Returns the dictionary with which PostScript has answered, borrowed, or null.
const ps_dict* pdf_font_answer(const pdf_document& doc, ps_value font);
// Returns what PostScript is asked, as a new reference, ps_no_value if there is no need to ask, or an error.
ps_value pdf_font_question(rip_context* ctx, pdf_document* doc, ps_value font);

// Loads a stand-in of this name for text whose font is not defined. Returns a new reference or an error.
ps_value pdf_font_stand_in(rip_context* ctx, pdf_document* doc, ps_value name);

} // namespace rip
