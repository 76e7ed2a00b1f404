// Type 1 charstrings, as they lie in the dictionaries of fonts and CIDFonts that programs define. They are turned into
// Type 2 and drawn as those of font files are.
#include "rip/fonts/cff/type1.h"
#include "rip/fonts/cff/type2.h"
#include "rip/fonts/encodings.h"
#include "rip/fonts/program.h"
#include "rip/kernel/dict.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"

#include <algorithm>

namespace rip {

namespace {

int32_t int_of(const ps_dict* dict, ps_value key, int32_t usual) {
    int32_t v;
    return dict && ps_get_int(ps_dict_get(dict, key), &v) ? v : usual;
}
ps_dict* dict_of(const ps_dict* dict, ps_value key) {
    const ps_value v = ps_dict_get(dict, key);
    return ps_is_dict(v) ? v.as<ps_dict>() : nullptr;
}

byte_buffer decrypted(std::string_view text, int skip) {
    return t1_decrypt({reinterpret_cast<const uint8_t*>(text.data()), text.size()}, skip);
}

// What a Private dictionary says about hints.
cff_private private_values(const ps_dict* priv) {
    cff_private p;
    p.nominal_width = t1_converter::nominal_width;
    const auto number = [&](ps_value key, float usual) {
        float v;
        return priv && ps_get_float(ps_dict_get(priv, key), &v) ? std::clamp(v, -32000.0F, 32000.0F) : usual;
    };
    const auto list = [&](auto& values, ps_value key, float unit) {
        const ps_value v = priv ? ps_dict_get(priv, key) : ps_no_value;
        float one;
        if (ps_is_array(v))
            for (ps_value item : *v.as<ps_array>())
                if (ps_get_float(item, &one))
                    values.push(static_cast<int32_t>(std::clamp(one, -32000.0F, 32000.0F) * unit));
    };
    list(p.blue_values, "BlueValues"_n, 1);
    list(p.other_blues, "OtherBlues"_n, 1);
    list(p.family_blues, "FamilyBlues"_n, 1);
    list(p.family_other_blues, "FamilyOtherBlues"_n, 1);
    list(p.stem_snap_h, "StemSnapH"_n, 65536);
    list(p.stem_snap_v, "StemSnapV"_n, 65536);
    short_list<int32_t, 12> standard;
    list(standard, "StdHW"_n, 65536);
    p.std_hw = standard[0];
    standard = {};
    list(standard, "StdVW"_n, 65536);
    p.std_vw = standard[0];
    p.blue_scale = number("BlueScale"_n, p.blue_scale);
    p.blue_shift = static_cast<int32_t>(number("BlueShift"_n, 7));
    p.blue_fuzz = static_cast<int32_t>(number("BlueFuzz"_n, 1));
    p.language_group = static_cast<uint8_t>(number("LanguageGroup"_n, 255));
    p.expansion_factor = number("ExpansionFactor"_n, p.expansion_factor);
    p.force_bold = priv && ps_dict_get(priv, "ForceBold"_n).is_true();
    return p;
}

// Draws charstrings of one font after the other.
struct charstring_drawer {
    t1_converter converter;
    t2_machine machine;
    glyph_shape shape;

    bool draw(t1_font& font, const cff_private& values, font_bytes charstring, outline_builder& out,
              device_point& advance) {
        font.ideographic = values.language_group == 1;
        shape.clear();
        const bool fine = converter.convert(font, charstring);
        const bool drawn = machine.draw(converter.result(), values, shape);
        shape.replay(out);
        out.close();
        advance = {converter.width_x, converter.width_y};
        return fine && drawn;
    }
};

// ----- Type 1 fonts

class type1_program final : public glyph_program, t1_font {
public:
    type1_program(rip_context* ctx, ps_dict* strings, ps_dict* priv, ps_value blend)
        : context(ctx), glyphs(ctx, strings), hidden(ctx, priv), values(private_values(priv)) {
        ps_ref(strings);
        if (priv)
            ps_ref(priv);
        skip = int_of(priv, "lenIV"_n, 4);
        float weight;
        if (ps_is_array(blend))
            for (ps_value v : *blend.as<ps_array>())
                masters.push_back(ps_get_float(v, &weight) ? weight : 0);
        weights = masters;
    }

    bool draw(rip_context*, uint32_t glyph, outline_builder& out, device_point& advance) override {
        const byte_buffer code = charstring(ps_name_of_index(glyph));
        return !code.empty() && drawer.draw(*this, values, code, out, advance);
    }

private:
    byte_buffer charstring(ps_value name) {
        const ps_value v = ps_dict_get(glyphs.get().as<ps_dict>(), name);
        return ps_is_string(v) ? decrypted(v.as<ps_string>()->text(), skip) : byte_buffer();
    }
    byte_buffer subroutine(int number) override {
        const ps_value all = hidden.get() ? ps_dict_get(hidden.get().as<ps_dict>(), "Subrs"_n) : ps_no_value;
        if (!ps_is_array(all) || number < 0 || static_cast<uint32_t>(number) >= all.as<ps_array>()->length)
            return {};
        const ps_value v = all.as<ps_array>()->items[number];
        return ps_is_string(v) ? decrypted(v.as<ps_string>()->text(), skip) : byte_buffer();
    }
    byte_buffer standard_glyph(int code) override {
        const encoding* standard = encoding_named(context, "StandardEncoding"_n);
        return standard && code >= 0 && code < 256 ? charstring((*standard)[static_cast<size_t>(code)]) : byte_buffer();
    }

    rip_context* context;
    ps_holder glyphs, hidden;
    cff_private values;
    std::vector<float> masters;
    charstring_drawer drawer;
    int skip;
};

// ----- CIDFonts of type 0: glyphs and subroutines lie in one long run of bytes

class cid_program final : public glyph_program {
public:
    explicit cid_program(const ps_dict* font) {
        const ps_value source = ps_dict_get(font, "GlyphData"_n);
        if (ps_is_string(source)) {
            append(source.as<ps_string>());
        } else if (ps_is_array(source)) {
            for (ps_value v : *source.as<ps_array>())
                if (ps_is_string(v))
                    append(v.as<ps_string>());
        }
        map_at = static_cast<uint32_t>(int_of(font, "CIDMapOffset"_n, 0));
        fd_bytes = std::clamp(int_of(font, "FDBytes"_n, 0), 0, 4);
        gd_bytes = std::clamp(int_of(font, "GDBytes"_n, 3), 1, 4);
        count = static_cast<uint32_t>(std::max(int_of(font, "CIDCount"_n, 0), 0));
        if (const ps_value fonts = ps_dict_get(font, "FDArray"_n); ps_is_array(fonts))
            for (ps_value v : *fonts.as<ps_array>()) {
                part p;
                if (ps_is_dict(v)) {
                    float m[6];
                    if (ps_get_float_array(ps_dict_get(v.as<ps_dict>(), "FontMatrix"_n), m, 6))
                        p.matrix = {m[0], m[1], m[2], m[3], m[4], m[5]};
                    const ps_dict* priv = dict_of(v.as<ps_dict>(), "Private"_n);
                    p.values = private_values(priv);
                    p.skip = int_of(priv, "lenIV"_n, 4);
                    p.subrs_at = static_cast<uint32_t>(int_of(priv, "SubrMapOffset"_n, 0));
                    p.subr_bytes = std::clamp(int_of(priv, "SDBytes"_n, 0), 0, 4);
                    p.subrs = int_of(priv, "SubrCount"_n, 0);
                }
                parts.push_back(p);
            }
    }
    bool usable() const { return !data.empty() && !parts.empty() && count; }

    bool draw(rip_context*, uint32_t cid, outline_builder& out, device_point& advance) override {
        const size_t row = static_cast<size_t>(fd_bytes + gd_bytes);
        const size_t at = map_at + cid * row;
        if (cid >= count || at + row + static_cast<size_t>(gd_bytes) + static_cast<size_t>(fd_bytes) > data.size())
            return false;
        const uint8_t* p = data.data() + at;
        const uint32_t which = get_be_n(p, fd_bytes);
        const uint32_t begin = get_be_n(p + fd_bytes, gd_bytes);
        const uint32_t end = get_be_n(p + static_cast<ptrdiff_t>(row) + fd_bytes, gd_bytes);
        if (begin >= end || end > data.size() || which >= parts.size())
            return false;
        const part& own = parts[which];
        reader font(*this, own);
        out.enter(own.matrix);
        const bool fine = drawer.draw(font, own.values, piece(begin, end, own.skip), out, advance);
        return mtx_dtransform(own.matrix, advance.x, advance.y, advance.x, advance.y) && fine;
    }

private:
    struct part {
        rip_matrix matrix{0.001F, 0, 0, 0.001F, 0, 0};
        cff_private values;
        int skip = 4;
        uint32_t subrs_at = 0;
        int subr_bytes = 0, subrs = 0;
    };
    struct reader final : t1_font {
        reader(const cid_program& program, const part& p) : all(program), own(p) {}
        byte_buffer subroutine(int number) override {
            const size_t width = static_cast<size_t>(own.subr_bytes);
            const size_t at = own.subrs_at + static_cast<size_t>(std::max(number, 0)) * width;
            if (number < 0 || number >= own.subrs || !width || at + 2 * width > all.data.size())
                return {};
            const uint8_t* p = all.data.data() + at;
            return all.piece(get_be_n(p, own.subr_bytes), get_be_n(p + width, own.subr_bytes), own.skip);
        }
        byte_buffer standard_glyph(int) override { return {}; }
        const cid_program& all;
        const part& own;
    };

    void append(const ps_string* s) { data.insert(data.end(), s->bytes, s->bytes + s->length); }
    byte_buffer piece(uint32_t begin, uint32_t end, int skip) const {
        if (begin >= end || end > data.size())
            return {};
        return decrypted({reinterpret_cast<const char*>(data.data()) + begin, end - begin}, skip);
    }

    byte_buffer data;
    std::vector<part> parts;
    charstring_drawer drawer;
    uint32_t map_at, count;
    int fd_bytes, gd_bytes;
};

} // namespace

glyph_program* type1_program_new(rip_context* ctx, ps_dict* font) {
    ps_dict* glyphs = dict_of(font, "CharStrings"_n);
    return glyphs ? new type1_program(ctx, glyphs, dict_of(font, "Private"_n), ps_dict_get(font, "WeightVector"_n))
                  : nullptr;
}

glyph_program* cid_program_new(const ps_dict* font) {
    auto program = std::make_unique<cid_program>(font);
    return program->usable() ? program.release() : nullptr;
}

} // namespace rip
