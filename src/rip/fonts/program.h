// Font programs: where outlines come from, be it whole font files or charstrings in font dictionaries.
#pragma once

#include "rip/graphics/matrix.h"
#include "rip/kernel/value.h"

#include <cstdint>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

namespace rip {

struct glyph_shape;
struct ps_array;
struct ps_dict;
struct rip_path;

// Appends a glyph's outline to a path, through a matrix.
class outline_builder {
public:
    outline_builder(rip_context* ctx, rip_path* path, const rip_matrix& m) : context(ctx), target(path), matrix(m) {}

    void move(float x, float y);
    void line(float x, float y);
    void quad(float x1, float y1, float x2, float y2);
    void curve(float x1, float y1, float x2, float y2, float x3, float y3);
    void close();
    void enter(const rip_matrix& inner) { mtx_concat(matrix, inner, matrix); } // coordinates go through it first
    bool out_of_memory() const { return failed; }

    // Programs may fit a glyph that becomes a mask to its pixels; then they draw in device space.
    bool for_pixels = false;
    const rip_matrix& to_device() const { return matrix; }
    void in_device_space() { matrix = identity_matrix; }

private:
    device_point through(float x, float y) const {
        return {matrix.a * x + matrix.c * y + matrix.tx, matrix.b * x + matrix.d * y + matrix.ty};
    }
    void segment(device_point to);

    rip_context* context;
    rip_path* target;
    rip_matrix matrix;
    device_point start, at;
    bool open = false, failed = false;
};

// Counted: all fonts that are made from one file draw from one program.
class glyph_program {
public:
    virtual ~glyph_program() = default;
    // Draws a glyph in the program's units and tells its advance in them (unchanged where it is not known). False:
    // there is no such glyph, or it is damaged; what was drawn so far stays.
    virtual bool draw(rip_context* ctx, uint32_t glyph, outline_builder& out, device_point& advance) = 0;

    int32_t uses = 1;
};
inline void program_release(glyph_program* program) {
    if (program && --program->uses == 0)
        delete program;
}

// A font file: Type 1, CFF, TrueType, OpenType.
class face_program : public glyph_program {
public:
    // `cids`: glyphs are to be numbered by CID, where the font has CIDs. Null: it is no font.
    static face_program* open(std::vector<uint8_t> data, bool cids = false, int index = 0);
    ~face_program() override;

    bool draw(rip_context* ctx, uint32_t glyph, outline_builder& out, device_point& advance) override;

    const glyph_shape* outline(uint32_t glyph); // in units, until the next call; null: no such glyph, or damaged
    std::span<const uint8_t> data() const;      // the font file; of OpenType fonts opened by CID: their CFF table
    float advance(uint32_t glyph);              // in units; -1 when there is no such glyph
    uint32_t glyph_count() const;
    uint32_t glyph_named(std::string_view name); // 0: none
    std::string_view glyph_name(uint32_t glyph); // empty: it has none
    bool has_glyph_names() const;
    bool has_charmap(uint32_t platform, uint32_t encoding) const;
    uint32_t glyph_of_code(uint32_t platform, uint32_t encoding, uint32_t code) const; // 0: none
    uint32_t glyph_of_builtin_code(uint32_t code) const; // by a Type 1 or CFF font's own encoding
    uint32_t glyph_of_unicode(rip_context* ctx, uint32_t character);
    bool is_sfnt() const;
    bool is_cid_keyed() const; // glyphs are numbered by CID
    const char* name() const;  // may be null
    float units_per_em() const;

private:
    face_program() = default;
    struct state;
    std::unique_ptr<state> s;
};

// Charstrings of a FontType 1 dictionary. Glyphs are numbered by their names (ps_name_index). The dictionaries are
// kept. Null: out of memory, or it has no charstrings.
glyph_program* type1_program_new(rip_context* ctx, ps_dict* font);
// Charstrings of a CIDFontType 0 dictionary, by CID.
glyph_program* cid_program_new(const ps_dict* font);

} // namespace rip
