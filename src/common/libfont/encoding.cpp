#include "common/libfont/encoding.h"

#include "controller/hostservices.h"

#include FT_TRUETYPE_TABLES_H
#include <unicode/ucnv.h>

namespace DIZ {

namespace {

class CIdentityEncoding : public CEncoding {
public:
    uint32_t mapCode(uint32_t codePoint) override { return codePoint; }
};

// Maps to the codes of a code page. The first byte of a code is its highest.
class CCodePageEncoding : public CEncoding {
public:
    explicit CCodePageEncoding(const char* name) {
        UErrorCode error = U_ZERO_ERROR;
        m_converter = ucnv_open(name, &error);
        // A character that the code page lacks has no code, rather than that of a question mark.
        if (m_converter)
            ucnv_setFromUCallBack(m_converter, UCNV_FROM_U_CALLBACK_STOP, nullptr, nullptr, nullptr, &error);
        else
            dizDebugMessage("CCodePageEncoding", name);
    }
    ~CCodePageEncoding() override {
        if (m_converter)
            ucnv_close(m_converter);
    }
    uint32_t mapCode(uint32_t codePoint) override {
        if (!m_converter || codePoint > 0xffff || (codePoint & 0xf800) == 0xd800)
            return 0;
        UChar unit = UChar(codePoint);
        char bytes[8];
        UErrorCode error = U_ZERO_ERROR;
        ucnv_reset(m_converter);
        int32_t length = ucnv_fromUChars(m_converter, bytes, sizeof bytes, &unit, 1, &error);
        uint32_t code = 0;
        for (int32_t i = 0; i < length && length <= 4 && U_SUCCESS(error); ++i)
            code = code << 8 | uint8_t(bytes[i]);
        return code;
    }

private:
    UConverter* m_converter = nullptr;
};

// Symbol fonts often have their characters from 0xF000 on.
class CSymbolEncoding : public CEncoding {
public:
    explicit CSymbolEncoding(FT_Face face) : m_face(face) {}
    uint32_t mapCode(uint32_t codePoint) override {
        return codePoint >= 0xe000 || FT_Get_Char_Index(m_face, codePoint) ? codePoint : codePoint | 0xf000;
    }

private:
    FT_Face m_face;
};

} // namespace

std::unique_ptr<CEncoding> chooseEncoding(FT_Face face) {
    static constexpr int any = -1;
    static constexpr struct {
        int platform, encoding;
        const char* codePage; // This is null for maps that go by Unicode.
    } wanted[] = {
        {3, 10, nullptr},      {3, 1, nullptr}, {3, 5, "windows-949"}, {3, 4, "windows-950"}, {3, 3, "gb18030"},
        {3, 2, "windows-932"}, {3, 0, nullptr}, {0, any, nullptr},     {1, 0, "macintosh"},
    };
    for (const auto& row : wanted) {
        for (int i = 0; i < face->num_charmaps; ++i) {
            FT_CharMap map = face->charmaps[i];
            if (map->platform_id != row.platform || (row.encoding != any && map->encoding_id != row.encoding))
                continue;
            // FreeType makes up a Unicode map from the glyph names of a font that has none. The font's own maps know
            // more.
            if (FT_IS_SFNT(face) && FT_Get_CMap_Format(map) < 0)
                continue;
            if (FT_Set_Charmap(face, map))
                dizDebugMessage("CFreeTypeFace::getEncodingMap",
                                "Failed to set char map - incorrect output may result...");
            if (row.codePage)
                return std::make_unique<CCodePageEncoding>(row.codePage);
            if (row.platform == 3 && row.encoding == 0)
                return std::make_unique<CSymbolEncoding>(face);
            return std::make_unique<CIdentityEncoding>();
        }
    }
    return std::make_unique<CIdentityEncoding>();
}

} // namespace DIZ
