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

// An outline builder appends a glyph's outline to a path, through a matrix. Without a path it only finds the outline's
// box.
class outline_builder {
public:
    outline_builder(rip_context* ctx, rip_path* path, const rip_matrix& m) : context(ctx), target(path), matrix(m) {}

    void move(float x, float y);
    void line(float x, float y);
    void quad(float x1, float y1, float x2, float y2);
    void curve(float x1, float y1, float x2, float y2, float x3, float y3);
    void close();
    // Makes coordinates go through `inner` before the builder's matrix.
    void enter(const rip_matrix& inner) { mtx_concat(matrix, inner, matrix); }
    bool out_of_memory() const { return failed; }
    glyph_box box() const { return bounds.value_or(glyph_box{}); } // The box is known only when there is no path.

    // True when the glyph becomes a mask. A program may then fit it to the pixels, and draw it in device space.
    bool for_pixels = false;
    // The program sets this when the glyph's hints are broken and the job wants an error for that.
    bool refused = false;
    // True when hints are of use at this size; `units` is the em in the coordinates that are drawn.
    bool worth_fitting(float units) const;
    const rip_matrix& to_device() const { return matrix; }
    void note_language_group(uint8_t group); // The thinnest strokes of ideographs (1) stay in masks.
    void in_device_space() { matrix = identity_matrix; }

private:
    device_point through(float x, float y) const { return mtx_point(matrix, {x, y}); }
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

// A glyph's own metrics, in the program's units.
struct glyph_metrics {
    device_point advance;
    glyph_box box;           // The box holds the outline's points. It is all 0 for a blank glyph.
    bool is_damaged = false; // True for a glyph that can't be drawn, or only in part.
};

// A procedure of the font that a charstring calls.
struct charstring_call {
    ps_value procedure;            // The procedure is borrowed.
    std::vector<double> arguments; // The first argument goes on top of the stack.
};

// What a program's glyphs can be written as. FontType doesn't tell: a Type 42 font may hold charstrings.
enum class program_kind : uint8_t {
    outlines, // The program can only draw.
    charstrings,
    truetype,
};

// A program is reference-counted: all fonts that are made from one file, or from the same charstrings, draw from one
// program. So the program is a font's identity, whatever its name and encoding are.
class glyph_program {
public:
    virtual ~glyph_program() = default;
    // Draws a glyph in the program's units and sets its advance, if that is known. Returns false if the glyph is
    // missing or damaged; what was drawn so far stays.
    virtual bool draw(rip_context* ctx, uint32_t glyph, outline_builder& out, device_point& advance) = 0;
    virtual float units_per_em() const { return 1; }
    // Returns a glyph's unhinted advance and box, which are worked out once.
    glyph_metrics metrics(rip_context* ctx, uint32_t glyph);
    // Forgets what was worked out about single glyphs: `restore` may have changed them.
    virtual void forget_glyphs() {
        measured.clear();
        ++edition;
    }
    // Returns the glyph for a CID or glyph index, or 0 if the program doesn't have it, or not yet.
    virtual uint32_t glyph_present(uint32_t wanted) { return wanted; }
    // A program that `calls_postscript` returns the next call that the interpreter has to make before the glyph can be
    // drawn. answer_call keeps the call's results for the glyph; the top of the stack comes first.
    virtual std::optional<charstring_call> open_call(uint32_t /* glyph */) { return std::nullopt; }
    virtual void answer_call(uint32_t /* glyph */, std::vector<double> /* results */) {}

    // ----- for devices that write fonts (description.h)
    virtual program_kind kind() const { return program_kind::outlines; }
    // The description lives as long as the program, also when `restore` has taken the font away. It is null for
    // program_kind::outlines.
    virtual const program_description* describe(rip_context*) { return nullptr; }
    // Copies a glyph. Call it when the glyph is first shown, because `restore` may take it away. A charstring gets
    // `width`, in its own units, in place of its own. Returns false if the glyph is missing or damaged.
    virtual bool export_glyph(rip_context*, uint32_t /* glyph */, exported_glyph&,
                              std::optional<float> /* width */ = {}) {
        return false;
    }
    // Returns the tables of a TrueType or OpenType font, or null. Take `glyf` data and metrics from export_glyph
    // instead: fonts that grow don't have them here.
    virtual const sfnt_file* tables() const { return nullptr; }

    int32_t uses = 1;
    bool from_job = true; // False when the bytes came from the engine's own fonts and resources.
    bool grows = false;   // True when a blank glyph may get its outline later.
    bool calls_postscript = false;
    uint32_t edition = 0; // While it stays the same, so do the glyphs that there were.
    uint64_t serial = 0;  // The fonts that share cached glyphs have this serial number; it is 0 until there is one.

private:
    std::unordered_map<uint32_t, glyph_metrics> measured;
};
inline void program_release(glyph_program* program) {
    if (program && --program->uses == 0)
        delete program;
}

// The program of a whole font file: Type 1, CFF, TrueType or OpenType.
class face_program : public glyph_program {
public:
    // Returns null if the data is no font. With `cids`, glyphs are numbered by CID where the font has CIDs.
    static face_program* open(std::vector<uint8_t> data, bool cids = false, int index = 0);
    // Does the same for one of several fonts that share the bytes of their file; this one begins at `offset`.
    static face_program* open(std::shared_ptr<const std::vector<uint8_t>> file, size_t offset, bool cids, int index);
    ~face_program() override;

    bool draw(rip_context* ctx, uint32_t glyph, outline_builder& out, device_point& advance) override;
    float units_per_em() const override;
    uint32_t glyph_present(uint32_t wanted) override;
    program_kind kind() const override;
    const program_description* describe(rip_context* ctx) override;
    bool export_glyph(rip_context* ctx, uint32_t glyph, exported_glyph& out, std::optional<float> width = {}) override;
    const sfnt_file* tables() const override;

    // Returns the outline in font units, good until the next call, or null if the glyph is missing or damaged.
    const glyph_shape* outline(uint32_t glyph);
    // Returns the font file, or only the CFF table of an OpenType font that was opened by CID.
    std::span<const uint8_t> data() const;
    float advance(uint32_t glyph); // Returns the advance in font units, or -1 if there is no such glyph.
    uint32_t glyph_count() const;
    uint32_t glyph_named(std::string_view name); // Returns 0 if no glyph has the name.
    std::string_view glyph_name(uint32_t glyph); // The name is empty if the glyph has none.
    bool has_glyph_names() const;
    bool has_charmap(uint32_t platform, uint32_t encoding) const;
    // These three return 0 if the code has no glyph. The built-in code is that of a Type 1 or CFF font's own encoding.
    uint32_t glyph_of_code(uint32_t platform, uint32_t encoding, uint32_t code) const;
    uint32_t glyph_of_builtin_code(uint32_t code) const;
    uint32_t glyph_of_unicode(rip_context* ctx, uint32_t character);
    bool is_sfnt() const;
    bool is_cid_keyed() const; // True when the font has CIDs.
    bool is_cut_off() const;   // True when a Type 1 or TrueType font has lost its last glyphs.
    // True when a bare CFF font with CIDs leaves out the matrix that brings its glyphs to the size of an em. Other
    // readers draw them a thousand times too large, but to_cff adds it.
    bool lacks_usual_matrix() const;
    const char* name() const; // The name is null if the font has none.
    // Returns another instance of a multiple-master CFF font over the same bytes, or null for any other font.
    face_program* blended(std::span<const float> weights) const;
    // Returns a glyph's index in the font, which differs from its number where that is a CID; nothing if the font lacks
    // it.
    std::optional<uint32_t> index_of(uint32_t glyph) const;
    // Returns the charstrings, in their order, as a CFF font without subroutines. Damaged glyphs become blank. A font
    // with CIDs keeps the size of its em.
    std::vector<uint8_t> to_cff(float units_per_em);
    // Returns another program over what was read of this one's file. So thousands of fonts can be told apart without
    // reading their file for each. The programs draw in the same place: use them in one thread.
    face_program* twin() const;
    void number_by_index();      // From now on glyphs are numbered by index, also where the font has CIDs.
    const cff_font* cff() const; // This is null if the outlines are of another kind.
    // Reads DisableType42Hints once and for all, and runs a TrueType font's font program. Returns false if that is
    // broken and SkipBrokenType42Hints is off. Fonts that outlive jobs, as installed ones do, don't call this: they
    // follow the parameter with each glyph.
    bool prepare_hints(rip_context* ctx);
    tt_font* truetype() const; // This is null if the outlines are of another kind.

protected:
    face_program();
    // Reads a font whose bytes stay where they are for the program's life. Returns false if they are no font.
    bool read(std::span<const uint8_t> bytes, int index, tt_glyph_source* source = nullptr);
    // Does the same for one of several fonts that share the bytes of their file, as `open` does.
    bool read(std::shared_ptr<const std::vector<uint8_t>> file, size_t offset, bool cids, int index);

private:
    struct state;
    std::shared_ptr<state> s;
};

struct program_releaser {
    void operator()(glyph_program* program) const { program_release(program); }
};
using held_face = std::unique_ptr<face_program, program_releaser>;

} // namespace rip
