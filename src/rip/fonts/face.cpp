// Font files by way of FreeType: outlines as they are designed, without hints.
#include "rip/fonts/program.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_OUTLINE_H
#include FT_TRUETYPE_TABLES_H

#include <cstring>
#include <mutex>
#include <string>

namespace rip {

namespace {

// FreeType's rule: faces are opened and closed one at a time; each is used by one thread at a time.
struct freetype_library {
    std::mutex lock;
    FT_Library handle = nullptr;
    freetype_library() {
        if (FT_Init_FreeType(&handle))
            handle = nullptr;
    }
    ~freetype_library() {
        if (handle)
            FT_Done_FreeType(handle);
    }
};
std::shared_ptr<freetype_library> library() {
    static const auto one = std::make_shared<freetype_library>();
    return one;
}

constexpr FT_Int32 as_designed = FT_LOAD_NO_SCALE | FT_LOAD_NO_HINTING | FT_LOAD_NO_BITMAP | FT_LOAD_IGNORE_TRANSFORM |
                                 FT_LOAD_IGNORE_GLOBAL_ADVANCE_WIDTH;

uint32_t number(const uint8_t* p) { return uint32_t{p[0]} << 24 | uint32_t{p[1]} << 16 | uint32_t{p[2]} << 8 | p[3]; }

// CFF outlines lie in the file as a font of their own. Read alone, its glyphs are numbered by CID where it has CIDs.
void unwrap_cff(std::vector<uint8_t>& data) {
    if (data.size() < 12 || std::memcmp(data.data(), "OTTO", 4) != 0)
        return;
    const size_t tables = static_cast<size_t>(data[4] << 8 | data[5]);
    for (size_t i = 0; i < tables && 28 + i * 16 <= data.size(); ++i) {
        const uint8_t* row = data.data() + 12 + i * 16;
        if (std::memcmp(row, "CFF ", 4) != 0)
            continue;
        const size_t at = number(row + 8), length = number(row + 12);
        if (at < data.size() && length <= data.size() - at)
            data = std::vector<uint8_t>(data.begin() + static_cast<ptrdiff_t>(at),
                                        data.begin() + static_cast<ptrdiff_t>(at + length));
        return;
    }
}

} // namespace

struct face_program::state {
    std::shared_ptr<freetype_library> owner = library();
    std::vector<uint8_t> data;
    FT_Face face = nullptr;
    char name[128];

    ~state() {
        if (face) {
            const std::lock_guard guard(owner->lock);
            FT_Done_Face(face);
        }
    }
    bool load(uint32_t glyph) { return FT_Load_Glyph(face, glyph, as_designed) == 0; }
    FT_CharMap find(int platform, int encoding) const {
        for (int i = 0; i < face->num_charmaps; ++i)
            if (face->charmaps[i]->platform_id == platform &&
                (encoding < 0 || face->charmaps[i]->encoding_id == encoding))
                return face->charmaps[i];
        return nullptr;
    }
    uint32_t lookup(FT_CharMap map, uint32_t code) {
        if (!map || (face->charmap != map && FT_Set_Charmap(face, map)))
            return 0;
        return FT_Get_Char_Index(face, code);
    }
};

face_program::~face_program() = default;

face_program* face_program::open(std::vector<uint8_t> data, bool cids, int index) {
    if (cids)
        unwrap_cff(data);
    std::unique_ptr<face_program> program(new face_program);
    program->s = std::make_unique<state>();
    state& s = *program->s;
    s.data = std::move(data);
    if (!s.owner->handle || s.data.empty())
        return nullptr;
    {
        const std::lock_guard guard(s.owner->lock);
        if (FT_New_Memory_Face(s.owner->handle, s.data.data(), static_cast<FT_Long>(s.data.size()), index, &s.face))
            s.face = nullptr;
    }
    return s.face && FT_IS_SCALABLE(s.face) ? program.release() : nullptr;
}

bool face_program::draw(rip_context*, uint32_t glyph, outline_builder& out, device_point& advance) {
    if (!s->load(glyph))
        return false;
    const FT_GlyphSlot slot = s->face->glyph;
    advance = {static_cast<float>(slot->metrics.horiAdvance), 0};
    if (slot->format != FT_GLYPH_FORMAT_OUTLINE)
        return false;
    static constexpr auto x = [](const FT_Vector* v) { return static_cast<float>(v->x); };
    static constexpr auto y = [](const FT_Vector* v) { return static_cast<float>(v->y); };
    static constexpr auto to = [](void* user) { return static_cast<outline_builder*>(user); };
    static constexpr FT_Outline_Funcs functions{
        [](const FT_Vector* p, void* user) { return to(user)->move(x(p), y(p)), 0; },
        [](const FT_Vector* p, void* user) { return to(user)->line(x(p), y(p)), 0; },
        [](const FT_Vector* c, const FT_Vector* p, void* user) { return to(user)->quad(x(c), y(c), x(p), y(p)), 0; },
        [](const FT_Vector* c, const FT_Vector* d, const FT_Vector* p, void* user) {
            return to(user)->curve(x(c), y(c), x(d), y(d), x(p), y(p)), 0;
        },
        0,
        0,
    };
    const bool drawn = FT_Outline_Decompose(&slot->outline, &functions, &out) == 0;
    out.close();
    return drawn;
}

std::span<const uint8_t> face_program::data() const { return s->data; }
float face_program::advance(uint32_t glyph) {
    return s->load(glyph) ? static_cast<float>(s->face->glyph->metrics.horiAdvance) : -1;
}
uint32_t face_program::glyph_count() const { return static_cast<uint32_t>(s->face->num_glyphs); }
bool face_program::has_glyph_names() const { return FT_HAS_GLYPH_NAMES(s->face); }
uint32_t face_program::glyph_named(std::string_view name) {
    return has_glyph_names() ? FT_Get_Name_Index(s->face, std::string(name).c_str()) : 0;
}
std::string_view face_program::glyph_name(uint32_t glyph) {
    return has_glyph_names() && !FT_Get_Glyph_Name(s->face, glyph, s->name, sizeof s->name) ? s->name : "";
}
bool face_program::has_charmap(int platform, int encoding) const { return s->find(platform, encoding) != nullptr; }
uint32_t face_program::glyph_of_code(int platform, int encoding, uint32_t code) {
    return s->lookup(s->find(platform, encoding), code);
}
uint32_t face_program::glyph_of_builtin_code(uint32_t code) { return s->lookup(s->find(7, -1), code); }
uint32_t face_program::glyph_of_unicode(uint32_t character) {
    if (FT_Select_Charmap(s->face, FT_ENCODING_UNICODE))
        return 0;
    return FT_Get_Char_Index(s->face, character);
}
bool face_program::is_sfnt() const { return FT_IS_SFNT(s->face); }
bool face_program::is_cid_keyed() const { return FT_IS_CID_KEYED(s->face); }
const char* face_program::name() const { return FT_Get_Postscript_Name(s->face); }
float face_program::units_per_em() const {
    return s->face->units_per_EM ? static_cast<float>(s->face->units_per_EM) : 1000.0F;
}
float face_program::ascender() const { return s->face->ascender; }

} // namespace rip
