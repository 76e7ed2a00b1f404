// Font files: TrueType, OpenType, CFF and Type 1, read by the readers in truetype/ and cff/.
#include "rip/fonts/cff/hints.h"
#include "rip/fonts/cff/type1file.h"
#include "rip/fonts/cff/type2.h"
#include "rip/fonts/encodings.h"
#include "rip/fonts/program.h"
#include "rip/fonts/truetype/hinter.h"

#include <cmath>
#include <string>
#include <unordered_map>

namespace rip {

struct face_program::state {
    std::vector<uint8_t> data;
    sfnt_file file;
    sfnt_metrics metrics;
    bool is_sfnt = false, by_cid = false;
    // One of them draws.
    std::unique_ptr<tt_font> truetype;
    std::unique_ptr<cff_font> cff;
    std::unique_ptr<t1_file> type1;

    float units = 1000;
    std::string name;
    std::vector<std::string_view> post_names;
    std::unordered_map<std::string_view, uint32_t> glyphs_by_name;
    std::unordered_map<uint32_t, uint32_t> glyphs_by_character; // fonts without a Unicode map

    t2_machine machine;
    t1_converter converter;
    glyph_shape shape;
    t2_hints hints;
    rip_matrix hinted_for{0, 0, 0, 0, 0, 0};
    std::unique_ptr<tt_hinter> hinter;
    bool in_device = false; // the shape is fitted to pixels

    bool open(int index);
    // Fits the glyph to pixels where `device` is given and the font tells how.
    bool outline(uint32_t glyph, float& advance, const rip_matrix* device = nullptr);
    bool fit_truetype(uint32_t glyph, const rip_matrix& device);
    t2_hints* hints_for(const rip_matrix& own, const rip_matrix* device);
    rip_matrix matrix_of(uint32_t glyph) const;
    bool has_names() const { return type1 || (cff && !cff->top().cid_keyed) || !post_names.empty(); }
    uint32_t count() const {
        return truetype ? truetype->glyph_count() : type1 ? type1->glyph_count() : cff->glyph_count();
    }
    std::string_view name_of(uint32_t glyph) const {
        return cff     ? cff->glyph_name(glyph)
               : type1 ? glyph < type1->glyph_count() ? type1->glyph_name(glyph) : std::string_view()
               : glyph < post_names.size() ? post_names[glyph]
                                           : std::string_view();
    }
    void name_characters(rip_context* ctx);
    void through(const rip_matrix& m);
};

namespace {

// A font's matrix: how many units an em has, and what else it does to outlines.
float units_of(const rip_matrix& m) {
    const float height = std::abs(m.d) > 0 ? std::abs(m.d) : std::abs(m.a);
    return height > 1e-6F ? std::round(1 / height) : 1000;
}
bool is_given(const rip_matrix& m) { return !(m == rip_matrix{0, 0, 0, 0, 0, 0}); }

} // namespace

bool face_program::state::open(int index) {
    is_sfnt = file.open(data, index);
    if (is_sfnt) {
        metrics.open(file);
        name = sfnt_name(file);
        if (const font_bytes table = file.table(sfnt_tag("CFF ")); !table.empty())
            cff = cff_font::open(table);
        else if ((truetype = tt_font::open(data, index)))
            post_names = sfnt_glyph_names(file);
        if (metrics.units)
            units = static_cast<float>(metrics.units);
        return cff || truetype;
    }
    if (byte_at(data, 0) == 1 && (cff = cff_font::open(data, index))) {
        name = cff->name();
        by_cid = cff->top().cid_keyed;
        const rip_matrix &top = cff->top().font_matrix, &part = cff->dict_of(0).font_matrix;
        if (is_given(top) || is_given(part))
            units = units_of(is_given(top) ? top : part);
        return true;
    }
    if ((type1 = t1_file::open(data))) {
        name = type1->name();
        units = units_of(type1->matrix());
    }
    return type1 != nullptr;
}

// Takes a glyph to the units that the whole font is measured in.
rip_matrix face_program::state::matrix_of(uint32_t glyph) const {
    rip_matrix m{1 / units, 0, 0, 1 / units, 0, 0};
    if (type1) {
        m = type1->matrix();
    } else {
        const rip_matrix &top = cff->top().font_matrix, &part = cff->dict_of(glyph).font_matrix;
        const bool parts = cff->top().cid_keyed && is_given(part);
        if (parts && is_given(top))
            mtx_concat(m, part, top);
        else if (parts || is_given(top))
            m = parts ? part : top;
    }
    m = {m.a * units, m.b * units, m.c * units, m.d * units, m.tx * units, m.ty * units};
    const auto near = [](float a, float b) { return std::abs(a - b) < 1e-4F; };
    return near(m.a, 1) && near(m.b, 0) && near(m.c, 0) && near(m.d, 1) && near(m.tx, 0) && near(m.ty, 0)
               ? identity_matrix
               : m;
}

void face_program::state::through(const rip_matrix& m) {
    if (!mtx_is_identity(m))
        for (device_point& p : shape.points)
            p = {m.a * p.x + m.c * p.y + m.tx, m.b * p.x + m.d * p.y + m.ty};
}

namespace {

// Larger letters have no need of hints, and in smaller ones nothing is to be seen.
bool worth_fitting(const rip_matrix& m, float units) {
    const float height = std::hypot(m.c, m.d) * units;
    const float tiny = 1e-4F * (std::abs(m.a) + std::abs(m.b));
    const bool upright = std::abs(m.b) <= tiny && std::abs(m.c) <= tiny,
               sideways = std::abs(m.a) <= tiny && std::abs(m.d) <= tiny;
    return height >= 5 && height <= 200 && (upright || sideways);
}

} // namespace

bool face_program::state::fit_truetype(uint32_t glyph, const rip_matrix& m) {
    if (!worth_fitting(m, units))
        return false;
    if (!hinter)
        hinter = std::make_unique<tt_hinter>(*truetype);
    const float x = std::hypot(m.a, m.b), y = std::hypot(m.c, m.d);
    hinter->set_size(x, y);
    if (!hinter->usable() || !hinter->draw(glyph, shape)) {
        shape.clear();
        return false;
    }
    through({m.a / x, m.b / x, m.c / y, m.d / y, m.tx, m.ty});
    return true;
}

t2_hints* face_program::state::hints_for(const rip_matrix& own, const rip_matrix* device) {
    if (!device || !worth_fitting(*device, units))
        return nullptr;
    rip_matrix m;
    mtx_concat(m, own, *device);
    if (!(m == hinted_for))
        hints.set_size(hinted_for = m);
    return &hints;
}

bool face_program::state::outline(uint32_t glyph, float& advance, const rip_matrix* device) {
    shape.clear();
    in_device = false;
    if (truetype) {
        advance = static_cast<float>(truetype->advance(glyph));
        return (device && (in_device = fit_truetype(glyph, *device))) || truetype->draw(glyph, shape);
    }
    if (by_cid && glyph && !(glyph = cff->glyph_of_cid(glyph)))
        return false;
    if (glyph >= count())
        return false;
    const rip_matrix own = matrix_of(glyph);
    t2_hints* const h = hints_for(own, device);
    bool fine;
    if (type1) {
        fine = type1->convert(glyph, converter);
        fine = machine.draw(converter.result(), type1->values(), shape, h) && fine;
        advance = converter.width_x;
    } else {
        fine = machine.draw(*cff, glyph, shape, h);
        advance = metrics.count ? static_cast<float>(metrics.advance(glyph)) : machine.advance;
    }
    in_device = h != nullptr;
    if (!h)
        through(own);
    return fine;
}

face_program::~face_program() = default;

face_program* face_program::open(std::vector<uint8_t> data, bool cids, int index) {
    std::unique_ptr<face_program> program(new face_program);
    program->s = std::make_unique<state>();
    state& s = *program->s;
    s.data = std::move(data);
    // CFF outlines lie in the file as a font of their own. Read alone, its glyphs are numbered by CID where it has
    // CIDs.
    if (sfnt_file file; cids && file.open(s.data, index))
        if (const font_bytes table = file.table(sfnt_tag("CFF ")); !table.empty()) {
            s.data = std::vector<uint8_t>(table.begin(), table.end());
            index = 0;
        }
    return s.open(index) ? program.release() : nullptr;
}

bool face_program::draw(rip_context*, uint32_t glyph, outline_builder& out, device_point& advance) {
    advance.y = 0;
    const bool fine = s->outline(glyph, advance.x, out.for_pixels ? &out.to_device() : nullptr);
    if (s->in_device)
        out.in_device_space();
    s->shape.replay(out);
    out.close();
    return fine;
}

const glyph_shape* face_program::outline(uint32_t glyph) {
    float advance;
    return s->outline(glyph, advance) ? &s->shape : nullptr;
}

std::span<const uint8_t> face_program::data() const { return s->data; }

float face_program::advance(uint32_t glyph) {
    if (s->metrics.count)
        return glyph < s->count() ? static_cast<float>(s->metrics.advance(glyph)) : -1;
    float width = 0;
    return s->outline(glyph, width) ? width : -1;
}

uint32_t face_program::glyph_count() const { return s->by_cid ? s->cff->last_cid() + 1 : s->count(); }
bool face_program::has_glyph_names() const { return s->has_names(); }

uint32_t face_program::glyph_named(std::string_view name) {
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
    return s->cff ? s->cff->glyph_of_code(code) : s->type1 ? s->type1->glyph_of_code(code) : 0;
}

// Characters by the names of their glyphs. Variants, such as small capitals, come last.
void face_program::state::name_characters(rip_context* ctx) {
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
    for (const auto& [a, b] : twins) {
        if (const auto found = glyphs_by_character.find(b); found != glyphs_by_character.end())
            glyphs_by_character.try_emplace(a, found->second);
        if (const auto found = glyphs_by_character.find(a); found != glyphs_by_character.end())
            glyphs_by_character.try_emplace(b, found->second);
    }
    glyphs_by_character.try_emplace(0, 0);
}

uint32_t face_program::glyph_of_unicode(rip_context* ctx, uint32_t character) {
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
bool face_program::is_cid_keyed() const { return s->cff && s->cff->top().cid_keyed; }
const char* face_program::name() const { return s->name.empty() ? nullptr : s->name.c_str(); }
float face_program::units_per_em() const { return s->units; }

} // namespace rip
