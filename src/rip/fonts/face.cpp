// Font files: TrueType, OpenType, CFF and Type 1, read by the readers in truetype/ and cff/.
#include "rip/fonts/cff/type1file.h"
#include "rip/fonts/cff/type2.h"
#include "rip/fonts/encodings.h"
#include "rip/fonts/program.h"
#include "rip/fonts/truetype/font.h"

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

    bool open(int index);
    bool outline(uint32_t glyph, float& advance);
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

// Takes the outline to the units that the whole font is measured in.
void face_program::state::through(const rip_matrix& m) {
    const rip_matrix own{m.a * units, m.b * units, m.c * units, m.d * units, m.tx * units, m.ty * units};
    const auto near = [](float a, float b) { return std::abs(a - b) < 1e-4F; };
    if (near(own.a, 1) && near(own.b, 0) && near(own.c, 0) && near(own.d, 1) && near(own.tx, 0) && near(own.ty, 0))
        return;
    for (device_point& p : shape.points)
        p = {own.a * p.x + own.c * p.y + own.tx, own.b * p.x + own.d * p.y + own.ty};
}

bool face_program::state::outline(uint32_t glyph, float& advance) {
    shape.clear();
    if (truetype) {
        advance = static_cast<float>(truetype->advance(glyph));
        return truetype->draw(glyph, shape);
    }
    if (type1) {
        const bool fine = type1->convert(glyph, converter);
        const bool drawn = glyph < type1->glyph_count() && machine.draw(converter.result(), type1->values(), shape);
        advance = converter.width_x;
        through(type1->matrix());
        return fine && drawn;
    }
    if (by_cid && glyph && !(glyph = cff->glyph_of_cid(glyph)))
        return false;
    const bool fine = glyph < cff->glyph_count() && machine.draw(*cff, glyph, shape);
    advance = is_sfnt && metrics.count ? static_cast<float>(metrics.advance(glyph)) : machine.advance;
    const rip_matrix &top = cff->top().font_matrix, &part = cff->dict_of(glyph).font_matrix;
    if (!cff->top().cid_keyed || !is_given(part)) {
        if (is_given(top))
            through(top);
    } else if (is_given(top)) {
        rip_matrix both;
        mtx_concat(both, part, top);
        through(both);
    } else {
        through(part);
    }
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
    const bool fine = s->outline(glyph, advance.x);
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
