// Fonts of PDF content: which glyphs codes stand for, and how far they advance.
#pragma once

#include "rip/fonts/cmap.h"
#include "rip/fonts/font.h"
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

// Lengths are in text space: a font's size is 1.
struct pdf_glyph {
    uint32_t glyph; // of the program; of Type 3 fonts: the code
    float advance;
    float stretch;              // of a substitute, to the width that the document expects
    bool from_fallback = false; // the glyph is one of pdf_font_data::fallback
    bool missing = false;       // a substitute has nothing for a character that isn't blank
};

struct pdf_cid_widths {
    struct range {
        uint32_t first, last;
        float values[3]; // horizontal: the advance; vertical: advance, position x and y
    };
    std::vector<range> ranges; // by `first`

    const range* find(uint32_t cid) const;
    void finish();
};

// By a CIDToGIDMap; an empty one is the identity.
uint32_t pdf_glyph_of_cid(std::span<const uint8_t> cid_to_gid, uint32_t cid);

class pdf_font_data {
public:
    pdf_font_data(rip_context* ctx, font_record* r) : context(ctx), record(r) {}
    ~pdf_font_data();
    pdf_font_data(const pdf_font_data&) = delete;
    pdf_font_data& operator=(const pdf_font_data&) = delete;

    // The next character of a string that isn't empty: its code, glyph and advance; the bytes that it took.
    struct character {
        uint32_t code, cid; // they are equal in a simple font
        pdf_glyph glyph;
        device_point advance, origin; // origin: of vertical writing, from that of horizontal writing
        uint8_t nbytes;
    };
    character next(std::span<const uint8_t> text) const;
    // The embedded program has the glyph, but its outline can't be read.
    bool is_damaged(uint32_t glyph) const;

    rip_context* context;
    font_record* record;             // counted; draws nothing for Type 3 fonts
    ps_value source{rip_status::ok}; // the font's dictionary, or a reference to it; counted
    std::string name;                // BaseFont
    bool embedded = false;
    bool damaged = false; // the program in the file is of no use, so a substitute is shown
    bool guessed = false; // nothing tells which characters the codes of this substitute stand for
    std::array<pdf_glyph, 256> simple{};

    // Type 0
    std::shared_ptr<const code_map> codes; // null: a simple font
    std::string cmap_name;                 // empty if the CMap has none
    std::string registry, ordering;        // of the character collection; empty if the font names none
    int32_t supplement = 0;
    std::vector<uint8_t> cid_to_gid; // 2 bytes for each CID; empty: they are equal
    pdf_cid_widths widths, vertical;
    float default_width = 1, default_vertical[2] = {0.88F, -1};

    // Type 0 without a program in the file
    enum class text_source : uint8_t {
        collection,  // `unicode` maps the CIDs
        to_unicode,  // `unicode` maps the codes
        codes,       // the codes are Unicode
        glyph_order, // the CIDs lead to the glyph numbers of a TrueType font
        own_glyphs,  // likewise, and that font is installed
    } characters = text_source::glyph_order;
    std::shared_ptr<const code_map> unicode;
    face_program* character_glyphs = nullptr; // knows the characters of the substitute's glyphs; borrowed
    // For the characters that the substitute lacks; counted. It is opened when the first of them is met.
    mutable font_record* fallback = nullptr;

    mutable std::optional<std::shared_ptr<const code_map>> to_unicode; // see pdf_text_to_unicode

    // Type 3
    rip_matrix matrix;
    ps_value char_procs{rip_status::ok}, resources{rip_status::ok}; // counted
    std::array<ps_value, 256> names{};
    bool type3 = false;

private:
    uint32_t glyph_of_cid(uint32_t cid) const { return pdf_glyph_of_cid(cid_to_gid, cid); }
    uint32_t character_of(const mapped_code& code) const;
    pdf_glyph substitute(const mapped_code& code, float advance) const;

    mutable std::vector<bool> sound_glyphs;                      // as far as they have been looked at
    mutable std::unordered_map<uint64_t, pdf_glyph> substitutes; // found so far, by code and its length
};

struct pdf_font : ps_object { // type_pdf_font
    pdf_font_data* data;      // owned
};
bool pdf_font_release(rip_context* ctx, ps_object* object);

// A string on its way to the page, as devices with `text` are told of it: text_frame::argument is its address.
// `handled`: the device has shown it.
struct pdf_text_run {
    const pdf_font_data* font;
    std::span<const uint8_t> text;
    rip_matrix matrix;                     // from em space to device space, at the first glyph's origin
    float character_spacing, word_spacing; // in ems; word_spacing for code 32 of one byte
    bool invisible;
    ps_value font_dict;                  // the font's dictionary, as the document has it now
    std::span<const shown_glyph> glyphs; // at their places; empty for Type 3 fonts and outlines
    // Not null: the string isn't shown now. Its outlines are a part of this path, which is stroked next or, with
    // `clips`, becomes the clip when the text object ends.
    rip_path* outlines = nullptr;
    bool clips = false;
    pdf_document* document = nullptr;
};
// The ToUnicode map of the run's font, which is read when it is first asked for; null: there is none.
const code_map* pdf_text_to_unicode(rip_context* ctx, const pdf_text_run& run);

// A glyph of a Type 3 font, as devices that keep glyphs are told of it.
struct pdf_drawn_glyph {
    const pdf_font_data* font;
    uint32_t code;
    ps_value font_dict; // the font's dictionary
};

// The font of a dictionary, or of a reference to it; the caller's reference, or an error.
ps_value pdf_font_load(rip_context* ctx, pdf_document* doc, ps_value font);
// The font of this name, for text whose font is not defined. The same holds for the answer.
ps_value pdf_font_stand_in(rip_context* ctx, pdf_document* doc, ps_value name);

} // namespace rip
