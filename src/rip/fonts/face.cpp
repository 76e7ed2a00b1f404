// Font files: TrueType, OpenType, CFF and Type 1, read by the readers in truetype/ and cff/.
#include "rip/fonts/cff/flatten.h"
#include "rip/fonts/cff/type1file.h"
#include "rip/fonts/charstrings.h"
#include "rip/fonts/description.h"
#include "rip/fonts/encodings.h"
#include "rip/fonts/font.h"
#include "rip/fonts/program.h"
#include "rip/fonts/truetype/hinter.h"
#include "rip/kernel/losses.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <unordered_map>
#include <utility>

namespace rip {

// The opened font together with the workspace its glyphs are drawn in. `shape` holds the glyph
// drawn last, so drawing or measuring another one overwrites it, also when a twin does so.
struct face_program::state : charstring_workspace {
    std::shared_ptr<const std::vector<uint8_t>> storage; // null: `data` is kept alive by a derived class
    font_bytes data;
    int index_in_file = 0;
    // These have to be set before open(), which hands them to the CFF reader.
    std::vector<float> given_weights;
    sfnt_file file;
    sfnt_metrics metrics;
    // With `by_cid` the glyph numbers of callers are CIDs, and charstring_of turns them into
    // places. It is set for CFF data read by itself, not for CFF in an OpenType file.
    bool is_sfnt = false, by_cid = false;
    // One of them draws.
    std::unique_ptr<tt_font> truetype;
    std::unique_ptr<cff_font> cff;
    std::unique_ptr<t1_file> type1;

    // Outlines and advances that are not fitted to pixels are measured in these units.
    float units = 1000;
    float matrix_units = 1000; // The font's matrices make an em of this many units. OpenType fonts may say otherwise.
    std::string name;
    std::vector<std::string_view> post_names;
    std::unordered_map<std::string_view, uint32_t> glyphs_by_name;
    std::unordered_map<uint32_t, uint32_t> glyphs_by_character; // fonts without a Unicode map
    std::unordered_map<uint32_t, float> advances;               // of charstrings

    std::unique_ptr<tt_hinter> hinter;
    std::optional<bool> has_hints_off; // This is the DisableType42Hints of prepare_hints.
    std::unique_ptr<program_description> description;
    bool in_device = false; // the shape is fitted to pixels

    bool open(int index, tt_glyph_source* source);
    // Fits the glyph to pixels where `device` is given and the font tells how.
    bool outline(rip_context* ctx, uint32_t glyph, device_point& advance, outline_builder* device = nullptr);
    // Sets the advance to -1 if there is no such glyph.
    bool draw_unfitted(uint32_t glyph, float& advance);
    // The setting that prepare_hints took wins over the present parameter. Without a context or
    // such a setting, hints count as on. A font that declares no stack is treated as one without
    // instructions. `truetype` must be set.
    bool wants_instructions(const rip_context* ctx) const {
        return truetype->max.stack && !has_hints_off.value_or(ctx && ctx->params.disable_type42_hints);
    }
    bool start_hinter(rip_context* ctx);
    bool fit_truetype(rip_context* ctx, uint32_t glyph, outline_builder& device);
    t2_hints* hints_for(const rip_matrix& own, const outline_builder* device);
    // The place of a glyph among the charstrings; nothing: the font doesn't have it.
    std::optional<uint32_t> charstring_of(uint32_t glyph) const;
    rip_matrix matrix_of(const cff_record* dict) const;
    void describe_charstrings(program_description& to) const;
    bool has_names() const { return type1 || (cff && !cff->top().cid_keyed) || !post_names.empty(); }
    // This counts places in the font, not CIDs. It needs a font that has been opened, since one of
    // the three readers must be there.
    uint32_t count() const {
        if (truetype)
            return truetype->glyph_count();
        return type1 ? type1->glyph_count() : cff->glyph_count();
    }
    std::string_view name_of(uint32_t glyph) const {
        if (cff)
            return cff->glyph_name(glyph);
        if (type1)
            return glyph < type1->glyph_count() ? type1->glyph_name(glyph) : std::string_view();
        return glyph < post_names.size() ? post_names[glyph] : std::string_view();
    }
    void name_characters(rip_context* ctx);
    void through(const rip_matrix& m);
};

namespace {

// A font's matrix: how many units an em has, and what else it does to outlines.
float units_of(const rip_matrix& m) {
    // 0.001 gives 1000, and 1/2048 gives 2048; rounding removes the error of the float division. A
    // matrix of 3 gives a third of a unit, which must not be rounded, as it would become 0. A
    // height near 0 falls back to 1000.
    const float height = std::abs(m.d) > 0 ? std::abs(m.d) : std::abs(m.a);
    if (height > 1) // Less than one unit makes an em.
        return 1 / height;
    return height > 1e-6F ? std::round(1 / height) : 1000;
}
// A matrix of zeros is the mark for one that the font doesn't give.
bool is_given(const rip_matrix& m) { return !(m == rip_matrix{0, 0, 0, 0, 0, 0}); }

// One of the two matrices of a font with CIDs is often 1, and counts on the other to be 0.001. Some writers leave that
// one out, because it is the default.
bool lacks_usual_matrix(const cff_font& font, const cff_record& dict) {
    const rip_matrix &top = font.top().font_matrix, &part = dict.font_matrix;
    return font.top().cid_keyed &&
           (is_given(top) ? top == identity_matrix && !is_given(part) : part == identity_matrix);
}

// Returns the matrix for the glyphs of a Font DICT, or all 0 if it is the usual one.
rip_matrix matrix_of(const cff_font& font, const cff_record& dict) {
    // Glyphs go through the matrix of their Font DICT first and the top one second: 1 and 0.001
    // make 0.001, whichever of them is where. If one is missing, the other is used alone.
    const rip_matrix &top = font.top().font_matrix, &part = dict.font_matrix;
    if (lacks_usual_matrix(font, dict))
        return {0, 0, 0, 0, 0, 0};
    if (!font.top().cid_keyed || !is_given(part))
        return top;
    rip_matrix whole = part;
    if (is_given(top))
        mtx_concat(whole, part, top);
    return whole;
}

float units_of(const cff_font& font) {
    // The first Font DICT sets the em for the whole font. Others may differ, and state::matrix_of
    // evens that out.
    const rip_matrix m = matrix_of(font, font.dict_of(0));
    return is_given(m) ? units_of(m) : 1000;
}

// Tells whether the Font DICTs alone say how large their glyphs are. A font may hold a part of another one, whose
// glyphs keep their size, whatever the em is.
bool is_sized_by_parts(const cff_font& font) {
    const cff_record& first = font.dict_of(0);
    return font.top().cid_keyed && !is_given(font.top().font_matrix) && is_given(first.font_matrix) &&
           !lacks_usual_matrix(font, first);
}

} // namespace

// The container is tried first, then bare CFF, then Type 1. Within a container, a CFF table takes
// precedence over TrueType outlines.
bool face_program::state::open(int index, tt_glyph_source* source) {
    is_sfnt = file.open(data, index);
    if (is_sfnt) {
        metrics.open(file);
        name = sfnt_name(file);
        if (const font_bytes table = file.table(sfnt_tag("CFF ")); !table.empty())
            cff = cff_font::open(table);
        else
            truetype = tt_font::open(data, index, source);
        if (truetype)
            post_names = sfnt_glyph_names(file);
        if (cff)
            matrix_units = units_of(*cff);
        // The em of the container wins over the matrix. With an em of 2048 and a matrix of 0.001,
        // `matrix_units` stays 1000, so matrix_of gives 1 and the outlines count as 2048 to the
        // em.
        units = metrics.units ? static_cast<float>(metrics.units) : matrix_units;
        // Here the Font DICTs are believed instead. With an em of 2048 and a Font DICT of 0.001,
        // matrix_of gives 2.048, so 500 units of the charstring become 1024 of the font.
        if (cff && is_sized_by_parts(*cff))
            matrix_units = units;
        return cff || truetype;
    }
    // A CFF header starts with its major version, 1. If the CFF reader refuses the data, the Type
    // 1 reader still gets its turn.
    if (byte_at(data, 0) == 1)
        cff = cff_font::open(data, index, given_weights);
    if (cff) {
        name = cff->name();
        by_cid = cff->top().cid_keyed;
        units = matrix_units = units_of(*cff);
        return true;
    }
    type1 = t1_file::open(data);
    if (type1) {
        name = type1->name();
        units = matrix_units = units_of(type1->matrix());
    }
    return type1 != nullptr;
}

// Takes the glyphs of a Font DICT (null in Type 1 fonts) to the units that the whole font is measured in.
rip_matrix face_program::state::matrix_of(const cff_record* dict) const {
    // If the first Font DICT sets 1000 units and another has a matrix of 0.0005, the glyphs of the
    // latter are halved here.
    const float u = matrix_units;
    rip_matrix m = type1 ? type1->matrix() : rip::matrix_of(*cff, *dict);
    if (!type1 && !is_given(m)) {
        // An OpenType font tells the em of such glyphs. In others, another Font DICT may have set it.
        const float unit = is_sfnt ? 1 / u : 0.001F;
        m = {unit, 0, 0, unit, 0, 0};
    }
    m = {m.a * u, m.b * u, m.c * u, m.d * u, m.tx * u, m.ty * u};
    // 0.001 times 1000 may miss 1 by a rounding error. Returning the exact identity then spares
    // through() the work on the points.
    const auto near = [](float a, float b) { return std::abs(a - b) < 1e-4F; };
    return near(m.a, 1) && near(m.b, 0) && near(m.c, 0) && near(m.d, 1) && near(m.tx, 0) && near(m.ty, 0)
               ? identity_matrix
               : m;
}

void face_program::state::through(const rip_matrix& m) {
    if (!mtx_is_identity(m))
        for (device_point& p : shape.points)
            p = mtx_point(m, p);
}

namespace {

// Broken instructions cost the hints and a warning, or the glyph where SkipBrokenType42Hints is off.
bool overlook_broken_hints(rip_context* ctx, std::string_view warning) {
    // True lets the caller go on without hints. Without a context no parameter can be asked and no
    // warning given, so the glyph is kept.
    if (!ctx)
        return true;
    if (ctx->params.skip_broken_type42_hints)
        rip_warn(ctx, warning);
    return ctx->params.skip_broken_type42_hints;
}

} // namespace

bool face_program::state::start_hinter(rip_context* ctx) {
    // A hinter that proved unusable is kept as well, so it isn't made again and its warning isn't
    // repeated. True therefore doesn't mean that there is a usable hinter; fit_truetype checks
    // that itself.
    if (hinter || !wants_instructions(ctx))
        return true;
    hinter = std::make_unique<tt_hinter>(*truetype);
    return hinter->usable() ||
           overlook_broken_hints(ctx, "Invalid TrueType Font Program: Hinting disabled for current font");
}

bool face_program::prepare_hints(rip_context* ctx) {
    // This must come before start_hinter, which reads it through wants_instructions. From here on,
    // later changes of the parameter don't affect this face.
    s->has_hints_off = ctx->params.disable_type42_hints;
    return !s->truetype || s->start_hinter(ctx);
}

// On false the shape is left without points of this glyph, and outline() draws it unfitted.
// Whether the glyph is to be given up altogether is told apart from that, in `device.refused`.
bool face_program::state::fit_truetype(rip_context* ctx, uint32_t glyph, outline_builder& device) {
    if (!device.worth_fitting(units) || glyph >= truetype->glyph_count())
        return false;
    device.refused = !start_hinter(ctx);
    if (!hinter || !hinter->usable() || !wants_instructions(ctx))
        return false;
    const rip_matrix& m = device.to_device();
    // The hinter works upright, so it gets the lengths of the two axes as its scales. What is left
    // of the matrix is applied afterwards: {0, 0.02, -0.02, 0} splits into a size of 0.02 both
    // ways and a quarter turn.
    const float x = std::hypot(m.a, m.b), y = std::hypot(m.c, m.d);
    hinter->set_size(x, y);
    // Setting the size can itself make the hinter unusable, so this is asked again.
    if (!hinter->usable()) {
        device.refused = !overlook_broken_hints(ctx, "Invalid TrueType CVT Program: Hinting disabled for current font");
        return false;
    }
    if (!hinter->draw(glyph, shape)) {
        // A glyph that broke off may have left points behind, which would mix with the plain
        // outline drawn next.
        shape.clear();
        device.refused =
            !overlook_broken_hints(ctx, "Invalid TrueType Font Program: Hinting ignored for current glyph");
        return false;
    }
    through({m.a / x, m.b / x, m.c / y, m.d / y, m.tx, m.ty});
    return true;
}

t2_hints* face_program::state::hints_for(const rip_matrix& own, const outline_builder* device) {
    if (!device || !device->worth_fitting(units))
        return nullptr;
    // The hints need the whole way from the charstring to the pixels: the font's own matrix first,
    // then the device's. So a shape drawn with them needs neither matrix afterwards.
    rip_matrix m;
    mtx_concat(m, own, device->to_device());
    return hints.at_size(m);
}

std::optional<uint32_t> face_program::state::charstring_of(uint32_t glyph) const {
    // A CID that the font lacks comes back as place 0. That is taken as a glyph just for CID 0, so
    // a missing one isn't mistaken for .notdef.
    const uint32_t place = by_cid ? cff->glyph_of_cid(glyph) : glyph;
    return place < count() && (place || !glyph) ? std::optional(place) : std::nullopt;
}

bool face_program::state::outline(rip_context* ctx, uint32_t wanted, device_point& advance, outline_builder* device) {
    // The shape is emptied before anything can fail, so a glyph that isn't found leaves no remains
    // of the last one. In that case the charstring branch doesn't set the advance either.
    shape.clear();
    in_device = false;
    if (ctx) {
        follow(ctx->params);
        if (type1)
            type1->take_other_groups(ctx->params.cjk_bad_hints);
    }
    if (truetype) {
        advance = {static_cast<float>(truetype->advance(wanted)), 0};
        in_device = device && fit_truetype(ctx, wanted, *device);
        // When fitting didn't succeed, the same glyph is drawn again in font units.
        return in_device || truetype->draw(wanted, shape);
    }
    const std::optional<uint32_t> place = charstring_of(wanted);
    if (!place)
        return false;
    const uint32_t glyph = *place;
    const rip_matrix own = matrix_of(cff ? &cff->dict_of(glyph) : nullptr);
    if (device)
        device->note_language_group((cff ? cff->dict_of(glyph).priv : type1->values()).language_group);
    t2_hints* const h = hints_for(own, device);
    bool fine;
    if (type1) {
        fine = type1->convert(glyph, converter);
        // The machine stands before `fine` so that it runs even after a failed conversion. What
        // could be converted is then still drawn, though the result is false.
        fine = machine.draw(converter.result(), type1->values(), shape, h) && fine;
    } else {
        fine = machine.draw(*cff, glyph, shape, h);
    }
    // `hmtx` knows the font's own units; charstrings are measured like their outlines.
    const float width = type1 ? converter.width_x : machine.advance;
    if (metrics.count)
        advance = {static_cast<float>(metrics.advance(glyph)), 0};
    else
        advance = {width * own.a, width * own.b};
    // With hints the outline has already gone through `own`, as hints_for put it into the matrix.
    // Applying it again would change the size twice.
    in_device = h != nullptr;
    if (!h)
        through(own);
    return fine;
}

// To know the width of a charstring, the whole glyph has to be drawn. So it is kept whenever a glyph is.
bool face_program::state::draw_unfitted(uint32_t glyph, float& advance) {
    // Without a context and a device the outline stays in font units and doesn't depend on
    // parameters of the job. A failure is stored as -1 as well, so a broken charstring isn't run
    // again for its width.
    device_point width;
    const bool fine = outline(nullptr, glyph, width);
    advance = fine ? width.x : -1;
    if (!truetype) // Its source may still grow.
        advances.emplace(glyph, advance);
    return fine;
}

face_program::face_program() : s(std::make_shared<state>()) {}
face_program::~face_program() = default;

bool face_program::read(font_bytes bytes, int index, tt_glyph_source* source) {
    // The bytes are not copied. `storage`, or a derived class, has to keep them alive as long as
    // the state.
    s->data = bytes;
    s->index_in_file = index;
    if (!s->open(index, source))
        return false;
    calls_postscript = s->type1 && s->type1->calls_own_procedures();
    return true;
}

face_program* face_program::open(std::vector<uint8_t> data, bool cids, int index) {
    return open(std::make_shared<const std::vector<uint8_t>>(std::move(data)), 0, cids, index);
}

face_program* face_program::open(std::shared_ptr<const std::vector<uint8_t>> file, size_t offset, bool cids,
                                 int index) {
    // The holder deletes the program if it can't be read. On success the caller becomes the owner.
    std::unique_ptr<face_program> program(new face_program);
    return program->read(std::move(file), offset, cids, index) ? program.release() : nullptr;
}

bool face_program::read(std::shared_ptr<const std::vector<uint8_t>> file, size_t offset, bool cids, int index) {
    // The view is taken before the pointer is moved from. It stays valid, since the bytes
    // themselves don't move.
    font_bytes bytes = part_of(*file, offset);
    s->storage = std::move(file);
    // CFF outlines lie in the file as a font of their own. Read alone, its glyphs are numbered by CID where it has
    // CIDs.
    if (sfnt_file sfnt; cids && sfnt.open(bytes, index) && sfnt.has(sfnt_tag("CFF "))) {
        bytes = sfnt.table(sfnt_tag("CFF "));
        // The index chose a font within the container. Within the table, the one wanted is the
        // first.
        index = 0;
    }
    return read(bytes, index);
}

bool face_program::draw(rip_context* ctx, uint32_t glyph, outline_builder& out, device_point& advance) {
    const bool fine = s->outline(ctx, glyph, advance, &out);
    // The builder must learn this before the points arrive, or it would take them through the
    // device's matrix a second time.
    if (s->in_device)
        out.in_device_space();
    // What was drawn is passed on even if the glyph failed midway, and the result tells the caller
    // so.
    s->shape.replay(out);
    out.close();
    return fine;
}

const glyph_shape* face_program::outline(uint32_t glyph) {
    float advance;
    // The shape is borrowed, and holds until this face or a twin draws or measures another glyph.
    return s->draw_unfitted(glyph, advance) ? &s->shape : nullptr;
}

std::span<const uint8_t> face_program::data() const { return s->data; }

float face_program::advance(uint32_t glyph) {
    // With `hmtx` nothing has to be drawn. Otherwise the first request for a width draws the
    // glyph, which replaces the current shape.
    if (s->metrics.count)
        return glyph < s->count() ? static_cast<float>(s->metrics.advance(glyph)) : -1;
    if (const auto known = s->advances.find(glyph); known != s->advances.end())
        return known->second;
    float advance;
    s->draw_unfitted(glyph, advance);
    return advance;
}

// With CIDs this is the highest one plus 1, not the number of glyphs: a font with CIDs 0, 5 and 9
// gives 10. Numbers below it may have no glyph.
uint32_t face_program::glyph_count() const { return s->by_cid ? s->cff->last_cid() + 1 : s->count(); }
bool face_program::has_glyph_names() const { return s->has_names(); }

uint32_t face_program::glyph_named(std::string_view name) {
    // The table is made at the first search. If two glyphs share a name, the lower number stays. A
    // result of 0 means that the name is unknown or is that of glyph 0.
    if (s->glyphs_by_name.empty() && s->has_names())
        for (uint32_t glyph = 0; glyph < s->count(); ++glyph)
            s->glyphs_by_name.try_emplace(s->name_of(glyph), glyph);
    const auto found = s->glyphs_by_name.find(name);
    return found == s->glyphs_by_name.end() ? 0 : found->second;
}

std::string_view face_program::glyph_name(uint32_t glyph) { return s->name_of(glyph); }

bool face_program::has_charmap(uint32_t platform, uint32_t encoding) const {
    return s->file.find_cmap(platform, encoding) != nullptr;
}

uint32_t face_program::glyph_of_code(uint32_t platform, uint32_t encoding, uint32_t code) const {
    const cmap_entry* map = s->file.find_cmap(platform, encoding);
    return map ? tt_cmap_lookup(map->table, code) : 0;
}

uint32_t face_program::glyph_of_builtin_code(uint32_t code) const {
    if (s->cff)
        return s->cff->glyph_of_code(code);
    return s->type1 ? s->type1->glyph_of_code(code) : 0;
}

// Characters by the names of their glyphs. Variants, such as small capitals, come last.
void face_program::state::name_characters(rip_context* ctx) {
    // Entries made first are kept, so a plain "a" gets its character even if "a.sc" has a lower
    // glyph number. The variant serves where there is no plain form.
    for (const bool variants : {false, true})
        for (uint32_t glyph = 1; glyph < count(); ++glyph) {
            const std::string_view own = name_of(glyph);
            if (own.empty() || (own.find('.') != std::string_view::npos) != variants)
                continue;
            if (const uint32_t character = unicode_of_glyph(ctx, ps_name_intern(ctx, own)))
                glyphs_by_character.try_emplace(character, glyph);
        }
    // Characters that look alike and have one name.
    constexpr uint32_t twins[][2] = {{0x0394, 0x2206}, {0x03a9, 0x2126}, {0x2215, 0x2044}, {0x00ad, 0x002d},
                                     {0x02c9, 0x00af}, {0x03bc, 0x00b5}, {0x2219, 0x00b7}, {0x00a0, 0x0020},
                                     {0x021a, 0x0162}, {0x021b, 0x0163}};
    // Each of a pair stands in for the other where the font has just one: with a glyph for 0x2126
    // alone, 0x03A9 finds it too.
    for (const auto& [a, b] : twins) {
        if (const auto found = glyphs_by_character.find(b); found != glyphs_by_character.end())
            glyphs_by_character.try_emplace(a, found->second);
        if (const auto found = glyphs_by_character.find(a); found != glyphs_by_character.end())
            glyphs_by_character.try_emplace(b, found->second);
    }
    // This also keeps the table from being empty when no name gave a character, so
    // glyph_of_unicode doesn't go through all the names again.
    glyphs_by_character.try_emplace(0, 0);
}

uint32_t face_program::glyph_of_unicode(rip_context* ctx, uint32_t character) {
    // The order matters, as the first map present decides, even if it lacks the character. Those
    // that reach beyond 0xFFFF, such as 3, 10, stand before 3, 1. Glyph names are used if the font
    // has none of these maps.
    constexpr uint32_t maps[][2] = {{3, 10}, {0, 6}, {0, 4}, {3, 1}, {0, 3}, {0, 2}, {0, 1}, {0, 0}};
    for (const auto& [platform, encoding] : maps)
        if (const cmap_entry* map = s->file.find_cmap(platform, encoding))
            return tt_cmap_lookup(map->table, character);
    if (s->glyphs_by_character.empty() && s->has_names())
        s->name_characters(ctx);
    const auto found = s->glyphs_by_character.find(character);
    return found == s->glyphs_by_character.end() ? 0 : found->second;
}

bool face_program::is_sfnt() const { return s->is_sfnt; }
// This tells how the font is built, and stays true after number_by_index, unlike `by_cid`.
bool face_program::is_cid_keyed() const { return s->cff && s->cff->top().cid_keyed; }
bool face_program::lacks_usual_matrix() const {
    return s->cff && !s->is_sfnt && rip::lacks_usual_matrix(*s->cff, s->cff->dict_of(0));
}
bool face_program::is_cut_off() const {
    return s->type1 ? s->type1->is_cut_off() : s->truetype && s->truetype->is_cut_off();
}
const char* face_program::name() const { return s->name.empty() ? nullptr : s->name.c_str(); }
float face_program::units_per_em() const { return s->units; }

face_program* face_program::blended(std::span<const float> weights) const {
    // The weights must match the font's in number. Without `storage` the new face couldn't keep
    // the bytes alive, so it isn't made.
    if (!s->cff || !s->storage || s->is_sfnt || weights.size() != s->cff->top().weights.size())
        return nullptr;
    std::unique_ptr<face_program> program(new face_program);
    program->s->storage = s->storage;
    // read() opens the font at once, so the weights have to be in place before it.
    program->s->given_weights.assign(weights.begin(), weights.end());
    program->from_job = from_job;
    return program->read(s->data, s->index_in_file) ? program.release() : nullptr;
}

face_program* face_program::twin() const {
    std::unique_ptr<face_program> program(new face_program);
    // The state is shared, not copied: the shape, the kept advances, the hinter and the numbering
    // are common to both. Members outside the state have to be copied by hand, as below.
    program->s = s;
    program->from_job = from_job;
    program->calls_postscript = calls_postscript;
    return program.release();
}

// Glyph numbers are places from now on, also for twins. This has to come before glyphs are
// measured, since kept advances lie under the numbers that were in use at the time.
void face_program::number_by_index() { s->by_cid = false; }
const cff_font* face_program::cff() const { return s->cff.get(); }
tt_font* face_program::truetype() const { return s->truetype.get(); }

uint32_t face_program::glyph_present(uint32_t wanted) { return s->charstring_of(wanted) ? wanted : 0; }
std::optional<uint32_t> face_program::index_of(uint32_t glyph) const { return s->charstring_of(glyph); }

// ----- for devices that write fonts

program_kind face_program::kind() const { return s->truetype ? program_kind::truetype : program_kind::charstrings; }
const sfnt_file* face_program::tables() const { return s->is_sfnt ? &s->file : nullptr; }

void face_program::state::describe_charstrings(program_description& to) const {
    cff_build& font = to.font;
    // The matrices written here lead to an em of 1 and agree with `units`, whatever the font said.
    // An OpenType font with an em of 2048 and a matrix of 0.001 gets 1/2048.
    const auto to_em = [this](const cff_record* dict) {
        rip_matrix m;
        mtx_concat(m, matrix_of(dict), {1 / units, 0, 0, 1 / units, 0, 0});
        return m;
    };
    if (type1) {
        font.top.bbox = type1->bbox();
        font.top.priv = type1->values();
        font.top.font_matrix = to_em(nullptr);
    } else {
        cff_take_top(*cff, font);
        // With CIDs each Font DICT gets the whole matrix below. One at the top would be multiplied
        // with it, so it is marked as not given.
        font.top.font_matrix = font.top.cid_keyed ? rip_matrix{0, 0, 0, 0, 0, 0} : to_em(&font.top);
        font.dicts = cff->font_dicts();
        for (cff_record& dict : font.dicts) {
            dict.font_matrix = to_em(&dict);
            font.dict_names.emplace_back(dict.font_name ? cff->text(dict.font_name) : std::string_view());
        }
    }
    estimate_from_zones(to);
}

const program_description* face_program::describe(rip_context* ctx) {
    if (!s->description) {
        s->description = std::make_unique<program_description>();
        program_description& made = *s->description;
        made.font.name = s->name;
        if (s->truetype)
            describe_tables(s->file, made);
        else
            s->describe_charstrings(made);
        // The name is tried before the character map, and 0 means that the font has no such
        // letter.
        const auto letter = [&](char c) {
            const uint32_t named = glyph_named({&c, 1});
            return named ? named : glyph_of_unicode(ctx, static_cast<uint32_t>(c));
        };
        // Where numbers are CIDs, the face has neither glyph names nor a character map to find
        // letters by.
        if (!s->by_cid)
            estimate_from_letters(ctx, *this, letter, made);
    }
    return s->description.get();
}

bool face_program::export_glyph(rip_context*, uint32_t wanted, exported_glyph& out, std::optional<float> width) {
    out = {};
    const std::optional<uint32_t> glyph = s->charstring_of(wanted);
    if (!glyph)
        return false;
    // TrueType glyphs are exported as they are; the width asked for has no effect on them.
    if (s->truetype)
        return export_truetype(*s->truetype, *glyph, out);
    t2_writer writer;
    // This stays empty if the charstring can't be read, and the glyph is then refused below.
    std::optional<float> own;
    const cff_record* dict = s->cff ? &s->cff->dict_of(*glyph) : nullptr;
    if (dict) {
        own = t2_walk(*s->cff, *glyph, writer);
        // `hmtx` counts in the units of the whole font, and a charstring in those of its own Font DICT.
        if (const float unit = s->matrix_of(dict).a; own && s->metrics.count && unit != 0)
            own = static_cast<float>(s->metrics.advance(*glyph)) / unit;
        // The record lies in the list of Font DICTs, so its distance from the first is its index.
        // A font without such a list uses its top record, and the index stays 0.
        if (!s->cff->font_dicts().empty())
            out.dict = static_cast<uint8_t>(dict - s->cff->font_dicts().data());
    } else if (s->type1->convert(*glyph, s->converter) && t2_walk(s->converter.result(), s->type1->values(), writer)) {
        own = s->converter.width_x;
    }
    if (!own)
        return false;
    // A width asked for replaces the font's own and is counted in units of the charstring.
    // finish() needs the private values because a charstring stores its width relative to the
    // nominal one.
    out.advance = width.value_or(*own);
    out.data = writer.finish(out.advance, dict ? dict->priv : s->type1->values());
    return true;
}

namespace {

// This listener writes a glyph in another size.
class t2_scaler final : public t2_listener {
public:
    explicit t2_scaler(double factor) : scale(factor) {}

    void stem(bool vertical, int32_t edge, int32_t width) override {
        // Widths of -20 and -21, here in 16.16, mark a hint for a single edge and are no lengths.
        // Scaled by 2.048, -20 would become about -41 and lose its meaning.
        const bool is_ghost = width == -20 * 65536 || width == -21 * 65536;
        writer.stem(vertical, scaled(edge), is_ghost ? width : scaled(width));
    }
    void mask(bool counter, font_bytes bits) override { writer.mask(counter, bits); }
    void move(t2_point to) override { writer.move(scaled(to)); }
    void line(t2_point to) override { writer.line(scaled(to)); }
    void curve(t2_point first, t2_point second, t2_point to) override {
        writer.curve(scaled(first), scaled(second), scaled(to));
    }
    void close() override { writer.close(); }

    int32_t scaled(int32_t length) const {
        // Values are clamped before the cast, since converting a double beyond the range of
        // int32_t is undefined. In 16.16, 100 units are 6553600, and a factor of 2.048 makes them
        // 13421773.
        return static_cast<int32_t>(std::clamp(std::round(length * scale), -2147483648.0, 2147483647.0));
    }

    t2_writer writer;

private:
    t2_point scaled(t2_point p) const { return {scaled(p.x), scaled(p.y)}; }

    const double scale;
};

void scale_top(cff_record& top, float factor) {
    const t2_scaler scaler(factor);
    cff_private& values = top.priv;
    const auto scale_list = [&](auto& list) {
        std::ranges::transform(list.values, list.values.begin(), [&](int32_t v) { return scaler.scaled(v); });
    };
    scale_list(values.blue_values);
    scale_list(values.family_blues);
    scale_list(values.other_blues);
    scale_list(values.family_other_blues);
    scale_list(values.stem_snap_h);
    scale_list(values.stem_snap_v);
    values.std_hw = scaler.scaled(values.std_hw);
    values.std_vw = scaler.scaled(values.std_vw);
    values.blue_shift = scaler.scaled(values.blue_shift);
    values.blue_fuzz = scaler.scaled(values.blue_fuzz);
    values.blue_scale /= factor; // This one counts pixels for a unit.
    for (float* length :
         {&values.default_width, &values.nominal_width, &top.underline_position, &top.underline_thickness,
          &top.stroke_width, &top.bbox[0], &top.bbox[1], &top.bbox[2], &top.bbox[3]})
        *length *= factor;
    // Larger outlines need a smaller matrix to keep their size: 0.001 with a factor of 2.048
    // becomes 1/2048. The offsets tx and ty apply after it, in ems, and so stay.
    for (float* entry : {&top.font_matrix.a, &top.font_matrix.b, &top.font_matrix.c, &top.font_matrix.d})
        *entry /= factor;
}

} // namespace

// This needs a face with charstrings, because describe_charstrings can't describe TrueType
// outlines. Glyphs are written by place, and with CIDs each carries its CID.
std::vector<uint8_t> face_program::to_cff(float units_per_em) {
    program_description described;
    s->describe_charstrings(described);
    cff_build& font = described.font;
    // A font with CIDs keeps its units. Its Font DICTs have matrices and private values of their
    // own, and scale_top changes just the top record.
    const float scale = is_cid_keyed() ? 1 : units_per_em / s->units;
    // This copy is made before scaling, because the exported charstrings are still coded against
    // the old default and nominal widths.
    const cff_private own_values = font.top.priv;
    if (scale != 1)
        scale_top(font.top, scale);
    font.name = "Untitled";
    font.glyphs.resize(s->count());
    // The font maps CIDs to places, so the reverse is found by trying each one. Those without a
    // glyph give 0 and are passed over.
    for (uint32_t cid = 1; is_cid_keyed() && cid <= s->cff->last_cid(); ++cid)
        if (const uint32_t index = s->cff->glyph_of_cid(cid); index && index < font.glyphs.size())
            font.glyphs[index].cid = static_cast<uint16_t>(cid);
    // export_glyph would take the places for CIDs otherwise. Twins share this flag, so it is put
    // back after the loop.
    const bool was_by_cid = std::exchange(s->by_cid, false);
    for (uint32_t index = 0; index < font.glyphs.size(); ++index) {
        cff_build::glyph& glyph = font.glyphs[index];
        glyph.name = index ? s->name_of(index) : ".notdef";
        exported_glyph exported;
        // A glyph that can't be exported becomes an empty one of width 0, so those after it keep
        // their numbers.
        if (!export_glyph(nullptr, index, exported))
            exported = {t2_writer().finish(0, own_values), 0, 0, 0, 0, {}};
        // The charstring is read with the old private values and written with the scaled ones.
        // Using one set for both would give wrong widths.
        if (t2_scaler scaler(scale); scale != 1 && t2_walk(exported.data, own_values, scaler))
            exported.data = scaler.writer.finish(exported.advance * scale, font.top.priv);
        glyph.dict = exported.dict;
        glyph.charstring = std::move(exported.data);
    }
    s->by_cid = was_by_cid;
    return cff_assemble(font);
}

} // namespace rip
