// Font programs: where outlines come from, be it whole font files or charstrings in font dictionaries.
#pragma once

#include "rip/graphics/matrix.h"
#include "rip/kernel/value.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace rip {

class cff_font;
class sfnt_file;
class tt_font;
class tt_glyph_source;
struct exported_glyph;
struct glyph_shape;
struct program_description;
struct rip_path;

struct glyph_box {
    float x0 = 0, y0 = 0, x1 = 0, y1 = 0;

    bool operator==(const glyph_box&) const = default;
    bool empty() const { return *this == glyph_box{}; }
};

// Appends a glyph's outline to a path, through a matrix. Without a path it only finds the outline's box.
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
    glyph_box box() const { return bounds.value_or(glyph_box{}); } // only when there is no path

    // Programs may fit a glyph that becomes a mask to its pixels; then they draw in device space.
    bool for_pixels = false;
    bool refused = false; // the glyph's hints are broken, and the job doesn't want that overlooked
    // Whether hints are of use at this size; `units` is the em in the coordinates that are drawn.
    bool worth_fitting(float units) const;
    const rip_matrix& to_device() const { return matrix; }
    void note_language_group(uint8_t group);
    void in_device_space() { matrix = identity_matrix; }

private:
    device_point through(float x, float y) const {
        return {matrix.a * x + matrix.c * y + matrix.tx, matrix.b * x + matrix.d * y + matrix.ty};
    }
    void segment(device_point to);
    void bend(device_point c1, device_point c2, device_point to);
    void include(device_point p);

    rip_context* context;
    rip_path* target;
    rip_matrix matrix;
    device_point start, at;
    std::optional<glyph_box> bounds;
    bool open = false, failed = false;
};

// In the program's units.
struct glyph_metrics {
    device_point advance;
    glyph_box box; // of the outline's points; all 0 for a blank glyph
};

// A procedure of the font that a charstring calls.
struct charstring_call {
    ps_value procedure;            // borrowed
    std::vector<double> arguments; // the first one goes on top of the stack
};

// What a program's glyphs can be written as. FontType doesn't tell: a Type 42 font may hold charstrings.
enum class program_kind : uint8_t {
    outlines, // it can only draw
    charstrings,
    truetype,
};

// Counted: all fonts that are made from one file, or from the same charstrings, draw from one program. So the program
// is a font's identity, whatever its name and encoding are.
class glyph_program {
public:
    virtual ~glyph_program() = default;
    // Draws a glyph in the program's units and tells its advance in them (unchanged where it is not known). False:
    // there is no such glyph, or it is damaged; what was drawn so far stays.
    virtual bool draw(rip_context* ctx, uint32_t glyph, outline_builder& out, device_point& advance) = 0;
    virtual float units_per_em() const { return 1; }
    // A glyph's advance and box, without any pixels; they are worked out once.
    glyph_metrics metrics(rip_context* ctx, uint32_t glyph);
    // Forgets what was worked out about single glyphs: `restore` may have changed them.
    virtual void forget_glyphs() { measured.clear(); }
    // The glyph that stands for a CID or glyph index now; 0 when the program doesn't have it, or not yet.
    virtual uint32_t glyph_present(uint32_t wanted) { return wanted; }
    // Where `calls_postscript`: the next call that the interpreter has to make before the glyph can be drawn. Its
    // results, the top of the stack first, are kept for the glyph.
    virtual std::optional<charstring_call> open_call(uint32_t /* glyph */) { return std::nullopt; }
    virtual void answer_call(uint32_t /* glyph */, std::vector<double> /* results */) {}

    // ----- for devices that write fonts (description.h)
    virtual program_kind kind() const { return program_kind::outlines; }
    // Lives as long as the program, also when `restore` has taken the font away. Null for program_kind::outlines.
    virtual const program_description* describe(rip_context*) { return nullptr; }
    // Copy a glyph when it is first shown: `restore` may take it away. A charstring gets `width` (in its own units) in
    // place of its own. False: the glyph is missing or damaged.
    virtual bool export_glyph(rip_context*, uint32_t /* glyph */, exported_glyph&,
                              std::optional<float> /* width */ = {}) {
        return false;
    }
    // The tables of a TrueType or OpenType font, or null. Take `glyf` data and metrics from export_glyph instead: fonts
    // that grow don't have them here.
    virtual const sfnt_file* tables() const { return nullptr; }

    int32_t uses = 1;
    bool from_job = true; // false: its bytes came from the engine's own fonts and resources
    bool grows = false;   // a blank glyph may get its outline later
    bool calls_postscript = false;
    uint64_t serial = 0; // of the fonts that share its cached glyphs; 0: there are none yet

private:
    std::unordered_map<uint32_t, glyph_metrics> measured;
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
    // The same for one of several fonts that share the bytes of their file; it begins at `offset`.
    static face_program* open(std::shared_ptr<const std::vector<uint8_t>> file, size_t offset, bool cids, int index);
    ~face_program() override;

    bool draw(rip_context* ctx, uint32_t glyph, outline_builder& out, device_point& advance) override;
    float units_per_em() const override;
    uint32_t glyph_present(uint32_t wanted) override;
    program_kind kind() const override;
    const program_description* describe(rip_context* ctx) override;
    bool export_glyph(rip_context* ctx, uint32_t glyph, exported_glyph& out, std::optional<float> width = {}) override;
    const sfnt_file* tables() const override;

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
    // Another instance of a multiple-master CFF font over the same bytes; null: it is none.
    face_program* blended(std::span<const float> weights) const;
    // A glyph's place in the font, which differs from its number where that is a CID. Nothing: the font lacks it.
    std::optional<uint32_t> index_of(uint32_t glyph) const;
    // The charstrings as a CFF font without subroutines, in their order. Damaged glyphs become blank.
    std::vector<uint8_t> to_cff();
    void number_by_index();      // from now on also where the font has CIDs
    const cff_font* cff() const; // null: its outlines are of another kind
    // Reads DisableType42Hints, for good, and runs a TrueType font's own program. False: that is broken, and
    // SkipBrokenType42Hints is off.
    bool prepare_hints(rip_context* ctx);
    tt_font* truetype() const; // null: its outlines are of another kind

protected:
    face_program();
    // Reads a font that stays where it is for the program's life. False: it is none.
    bool read(std::span<const uint8_t> bytes, int index, tt_glyph_source* source = nullptr);

private:
    struct state;
    std::unique_ptr<state> s;
};

struct program_releaser {
    void operator()(glyph_program* program) const { program_release(program); }
};
using held_face = std::unique_ptr<face_program, program_releaser>;

} // namespace rip
