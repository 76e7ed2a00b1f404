// The fonts of the output, and the glyphs that the job has shown of each.
//
// An output font holds glyphs of one of the engine's font programs. A glyph is copied when it is first shown, since
// `restore` may take the program away before the font is written. It keeps the code that the job used if that is free.
#pragma once

#include "rip/fonts/description.h"
#include "rip/fonts/program.h"
#include "rip/fonts/truetype/writer.h"
#include "rip/translator/resources.h"

#include <memory>

namespace rip {

class code_map;
struct font_record;
class pdf_font_data;
struct ps_dict;
struct xlat_job;
struct xlat_options;

enum class xlat_font_kind : uint8_t {
    resident, // The printer has it.
    type1,    // or CIDFontType 0
    type42,   // or CIDFontType 2
    type3,    // or CIDFontType 1
    type0,    // joins a CMap of the job to one of the CID-keyed fonts
};

struct xlat_glyph {
    xlat_font* font = nullptr;
    uint16_t code = 0;    // or CID
    std::string name;     // in fonts that are not CID-keyed
    std::string bytes;    // that select it in a Type 0 font
    uint32_t number = 0;  // in the program
    device_point advance; // in ems; of a Type 3 glyph, in its own space
    std::string unicode;  // UTF-16; empty: it is not known, or not wanted

    byte_buffer charstring; // Type 1, encrypted
    uint8_t dict = 0;       // which of the font's dictionaries draws it
    xlat_text procedure;    // Type 3
    glyph_box box;          // Type 3
};

// What a CID-keyed font's CIDs stand for.
struct xlat_collection {
    std::string registry = "Adobe", ordering = "Identity";
    int32_t supplement = 0;
    bool renumbered = true; // Its CIDs mean nothing outside the font, so they are given anew, from 1.

    // The map from CIDs to glyphs is one string.
    int32_t most_cids() const { return renumbered ? 4096 : 32767; }
};

struct xlat_cmap {
    std::string name; // only of regular characters
    const xlat_cmap* parent;
    size_t fonts;      // that its ranges tell apart
    xlat_text entries; // all but the name
};

struct xlat_font {
    size_t number = 0; // in its key
    xlat_font_kind kind = xlat_font_kind::type1;
    std::string name;                          // only of regular characters
    std::optional<xlat_collection> collection; // of a CID-keyed font
    bool has_serifs = true;                    // of a resident one: its substitute should have them too
    int32_t embedding_rights = 0;              // FSType
    bool vertical = false;                     // A CID-keyed font may be shown in writing mode 1, and then only so.

    // Type 0
    const xlat_font* descendant = nullptr;
    const xlat_cmap* cmap = nullptr;
    std::map<std::string, const xlat_glyph*> by_code;

    cff_build description; // without glyphs; every dictionary has its matrix
    tt_build outlines;     // Type 42
    float unit = 1;        // Type 3: the scale of its FontMatrix
    xlat_uses uses;        // by a Type 3 font's procedures

    std::deque<xlat_glyph> glyphs; // in the order of their first use
    std::set<uint16_t> codes;
    std::set<std::string, std::less<>> names;

    // True if a TrueType font has each glyph's metrics in front of its data (MetricsCount) instead of in `hmtx`.
    bool has_metrics_in_glyphs(const xlat_options& options) const;
};

// A glyph as the job shows it.
struct xlat_glyph_source {
    font_record* record = nullptr;
    uint32_t number = 0;
    const ps_dict* font = nullptr;           // The dictionary of a PostScript font.
    const pdf_font_data* pdf_font = nullptr; // What a PDF's font has in its place.
    ps_value selector = ps_null;             // a name or a CID
    int32_t code = -1;
    std::string_view font_name;
    bool embedded = true;
    uint32_t unicode = 0;                         // of a PDF's glyph: one or two units of UTF-16
    bool keeps_cid = false;                       // A CMap of the job leads to it.
    std::optional<device_point> vertical_advance; // It is set in writing mode 1, in ems.

    // Tells apart the ways of showing one glyph that need different fonts in the output.
    uint64_t variant() const { return (keeps_cid ? 1 : 0) + (vertical_advance ? 2 : 0); }
};

// A part of the job.
struct xlat_fonts {
    // The serial of the engine's font, and what tells its glyphs, or its output fonts, apart.
    using key = std::array<uint64_t, 4>;

    std::deque<xlat_font> all;
    std::map<key, const xlat_glyph*> glyphs; // null: it can't be written in a font
    std::map<key, xlat_font*> open;          // the fonts that take new glyphs
    std::map<std::pair<std::shared_ptr<const code_map>, size_t>, xlat_font*> type0; // with the descendant's number
    std::map<xlat_digest, xlat_cmap> cmaps;
    std::set<std::string> names; // of fonts and CMaps
    int32_t anonymous = 0;

    // The Type 3 glyph whose procedure is running
    struct glyph_capture;
    std::shared_ptr<glyph_capture> capture;
};

// With only regular characters, and short enough for every interpreter.
std::string xlat_plain_font_name(std::string_view given);
// Null: it has to be drawn as a path.
const xlat_glyph* xlat_capture_glyph(xlat_job& job, const xlat_glyph_source& source);
// A place for a glyph that a procedure draws.
xlat_glyph& xlat_add_type3_glyph(xlat_job& job, const xlat_glyph_source& source, float unit);

// What a document has got of the fonts so far.
struct xlat_written_fonts {
    struct font {
        size_t glyphs = 0;
        std::set<uint32_t> outlines; // Type 42
    };
    bool has_dictionary = false;
    std::map<size_t, font> fonts;
    std::set<const xlat_cmap*> cmaps;
};

// Defines these fonts in Transfonts, or adds the glyphs that the document doesn't have yet.
void xlat_write_fonts(xlat_job& job, const std::set<size_t>& numbers, xlat_written_fonts& written, xlat_text& out);

} // namespace rip
