// Type 1 font files: PFA, PFB, and the streams of PDF files.
#pragma once

#include "rip/fonts/cff/type1.h"

#include <set>
#include <string>
#include <unordered_map>

namespace rip {

class t1_file final : public t1_font {
public:
    // Returns null if the data is no Type 1 font, or has no glyphs.
    static std::unique_ptr<t1_file> open(font_bytes data);

    const std::string& name() const { return font_name; }
    const rip_matrix& matrix() const { return font_matrix; }
    const std::array<float, 4>& bbox() const { return box; }
    uint32_t glyph_count() const { return static_cast<uint32_t>(glyphs.size()); } // Glyph 0 is .notdef.
    const std::string& glyph_name(uint32_t glyph) const { return glyphs[glyph].name; }
    uint32_t glyph_named(std::string_view name) const; // Returns 0 if no glyph has the name.
    uint32_t glyph_of_code(uint32_t code) const;
    const cff_private& values() const { return priv; }
    // Chooses whether a LanguageGroup other than 0 and 1 counts as that of ideographs.
    void take_other_groups(bool as_ideographs) {
        if (given_group != no_group)
            priv.language_group = t1_language_group(given_group, as_ideographs);
        ideographic = priv.language_group == 1;
    }

    bool is_cut_off() const { return cut_off; } // True when the last glyphs are missing or unreadable.

    // Converts a glyph to a Type 2 charstring, to be drawn with values(). Returns false if it is damaged.
    bool convert(uint32_t glyph, t1_converter& converter);
    // True when some glyph calls an OtherSubr that the font has written for itself. Only the interpreter can run those.
    bool calls_own_procedures();

private:
    struct named_charstring {
        std::string name;
        byte_buffer charstring;
    };
    byte_buffer subroutine(int number) override;
    byte_buffer standard_glyph(int code) override;
    own_call call_own(int number, std::span<const double>, std::vector<double>&) override {
        has_called_own = has_called_own || own_procedures.contains(number);
        return own_call::unknown;
    }

    void read_head(std::string_view text);
    void read_private(std::string_view text);

    std::string font_name;
    rip_matrix font_matrix{0.001F, 0, 0, 0.001F, 0, 0};
    std::array<float, 4> box{};
    std::vector<float> own_weights;
    std::array<std::string, 256> encoding;
    bool own_encoding = false, has_called_own = false, cut_off = false;
    std::set<int> own_procedures; // These OtherSubrs are neither empty nor of the usual ones.
    int skip = 4;
    static constexpr uint8_t no_group = 255;
    uint8_t given_group = no_group;
    cff_private priv;
    std::vector<named_charstring> glyphs;
    std::unordered_map<int, byte_buffer> subroutines;
    std::unordered_map<std::string, uint32_t> numbers;
};

} // namespace rip
