// The fonts of the output, and the glyphs that the job has shown of each.
//
// An output font holds glyphs of one of the engine's font programs. A glyph is copied when it is first shown, since
// `restore` may take the program away before the font is written. It keeps the code that the job used if that is free.
#pragma once

#include "rip/fonts/description.h"
#include "rip/fonts/glyphsinplace.h"
#include "rip/fonts/program.h"
#include "rip/fonts/truetype/writer.h"
#include "rip/translator/resources.h"

#include <memory>
#include <span>

namespace rip {

class code_map;
struct font_record;
class pdf_font_data;
struct pdf_document;
struct ps_dict;
struct xlat_job;
struct xlat_options;

// A font that has a character collection is the CID-keyed form of its kind.
enum class xlat_font_kind : uint8_t {
    resident, // The printer has the font.
    type1,    // This is Type 1 or CIDFontType 0.
    type42,   // This is Type 42 or CIDFontType 2.
    type3,    // This is Type 3 or CIDFontType 1.
    type0,    // This joins a CMap of the job to one of the CID-keyed fonts.
};

struct xlat_glyph {
    xlat_font* font = nullptr;
    uint16_t code = 0;    // This is the character code, or the CID in a CID-keyed font.
    std::string name;     // Only the glyphs of base fonts have names.
    std::string bytes;    // These bytes select the glyph in a Type 0 font.
    uint32_t number = 0;  // This is the glyph's index in the engine's font program.
    device_point advance; // It is in ems, but for a Type 3 glyph in glyph space.
    std::string unicode;  // The text is UTF-16. It is empty if it is not known or not wanted.

    byte_buffer charstring; // A Type 1 glyph has this charstring, which is encrypted.
    uint8_t dict = 0;       // This index in FDArray tells which font dictionary draws it.
    xlat_text procedure;    // A Type 3 glyph has this procedure,
    glyph_box box;          // whose marks lie within this box.
};

// The character collection that a CID-keyed font's CIDs belong to.
struct xlat_collection {
    std::string registry = "Adobe", ordering = "Identity";
    int32_t supplement = 0;
    bool renumbered = true; // The CIDs mean nothing outside the font, so they are given anew, from 1.

    // The number of CIDs is limited because the CIDMap has to fit into one string.
    int32_t most_cids() const { return renumbered ? 4096 : 32767; }
};

struct xlat_cmap {
    std::string name; // It has only regular characters.
    const xlat_cmap* parent;
    size_t fonts;      // The ranges tell this many descendant fonts apart.
    xlat_text entries; // This is the resource's whole text but for its name.
};

struct xlat_font {
    size_t number = 0; // The font's key in Transfonts is F and this number.
    xlat_font_kind kind = xlat_font_kind::type1;
    std::string name;                          // It has only regular characters.
    std::optional<xlat_collection> collection; // Only a CID-keyed font has one.
    bool has_serifs = true;                    // This chooses the substitute for a resident font.
    int32_t embedding_rights = 0;              // This is the font's FSType.
    bool vertical = false;                     // A CID-keyed font is shown in one writing mode only.

    // Only a Type 0 font has these three.
    const xlat_font* descendant = nullptr;
    const xlat_cmap* cmap = nullptr;
    std::map<std::string, const xlat_glyph*> by_code;

    cff_build description;             // It holds no glyphs, and each of its dictionaries has a matrix.
    tt_build outlines;                 // A Type 42 font keeps its tables and glyph data here.
    float unit = 1;                    // This is the scale of a Type 3 font's FontMatrix.
    std::optional<float> stroke_width; // A font whose glyphs are stroked (PaintType 2) has this width, in ems.
    xlat_uses uses;                    // This is what a Type 3 font's procedures need.

    std::deque<xlat_glyph> glyphs; // They stand in the order of their first use.
    std::set<uint16_t> codes;
    std::set<std::string, std::less<>> names;

    // True if a TrueType font has each glyph's metrics in front of its data (MetricsCount) instead of in `hmtx`.
    bool has_metrics_in_glyphs(const xlat_options& options) const;
};

// A glyph as the job shows it.
struct xlat_glyph_source {
    font_record* record = nullptr;
    uint32_t number = 0;
    const ps_dict* font = nullptr;           // A PostScript font has this dictionary,
    const pdf_font_data* pdf_font = nullptr; // and a PDF's font has this record in its place.
    ps_value selector = ps_null;             // This is the glyph's name or CID.
    int32_t code = -1;
    std::string_view font_name;
    bool embedded = true;
    pdf_document* document = nullptr;             // A PDF's font belongs to this document,
    std::span<const uint8_t> pdf_code;            // and has read this code.
    bool keeps_cid = false;                       // A CMap of the job leads to the glyph.
    std::optional<device_point> vertical_advance; // It is set in writing mode 1, and is in ems.
    std::optional<float> width;                   // The document gives the glyph this width, in ems.

    // Tells apart the ways of showing one glyph that need different fonts in the output.
    uint64_t variant() const { return (keeps_cid ? 1 : 0) + (vertical_advance ? 2 : 0); }
};

// All fonts and CMaps of a job.
struct xlat_fonts {
    // A key begins with the serial number of the engine's font. The rest tells its glyphs, or its output fonts, apart.
    using key = std::array<uint64_t, 4>;

    std::deque<xlat_font> all;
    std::map<key, const xlat_glyph*> glyphs; // A null entry marks a glyph that no font can hold.
    std::map<key, xlat_font*> open;          // These fonts take new glyphs.
    // The Type 0 fonts are found by their CMap and the number of their descendant.
    std::map<std::pair<std::shared_ptr<const code_map>, size_t>, xlat_font*> type0;
    std::map<xlat_digest, xlat_cmap> cmaps;
    std::set<std::string> names; // Fonts and CMaps have taken these names.
    // One font of the engine may stand in for several that only the printer has. These are numbered from 1.
    std::map<std::string, uint64_t, std::less<>> residents;
    int32_t anonymous = 0;

    // This is the Type 3 glyph whose procedure is running, if there is one.
    struct glyph_capture;
    std::shared_ptr<glyph_capture> capture;
    glyphs_in_place in_place;
};

// Returns the name with only regular characters, and short enough for every interpreter.
std::string xlat_plain_font_name(std::string_view given);
// Finds the glyph in the output's fonts, or copies it there. Returns null if it has to be drawn as a path.
const xlat_glyph* xlat_capture_glyph(xlat_job& job, const xlat_glyph_source& source);
// Makes a place for a glyph that a procedure draws. The caller fills in its procedure and metrics.
xlat_glyph& xlat_add_type3_glyph(xlat_job& job, const xlat_glyph_source& source);

// Tells how much of the fonts a document has received so far.
struct xlat_written_fonts {
    struct font {
        size_t glyphs = 0;           // This many of the font's glyphs have been written, from the first on.
        std::set<uint32_t> outlines; // These glyphs of a Type 42 font, components included, have been written.
    };
    bool has_dictionary = false;
    std::map<size_t, font> fonts;
    std::set<const xlat_cmap*> cmaps;
};

// Defines these fonts in Transfonts, or adds the glyphs that the document doesn't have yet.
void xlat_write_fonts(xlat_job& job, const std::set<size_t>& numbers, xlat_written_fonts& written, xlat_text& out);

} // namespace rip
