// Type 1 charstrings, as they lie in the dictionaries of fonts and CIDFonts that programs define.
#include "rip/fonts/encodings.h"
#include "rip/fonts/program.h"
#include "rip/kernel/dict.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cmath>

namespace rip {

namespace {

using bytes = std::vector<uint8_t>;

// Charstrings and subroutines are encrypted; the first `skip` bytes are random. Negative: plain text.
bytes decrypted(std::string_view text, int skip) {
    bytes plain(text.begin(), text.end());
    if (skip < 0)
        return plain;
    uint16_t key = 4330;
    for (uint8_t& byte : plain) {
        const uint8_t cipher = byte;
        byte = static_cast<uint8_t>(cipher ^ key >> 8);
        key = static_cast<uint16_t>((cipher + key) * 52845 + 22719);
    }
    plain.erase(plain.begin(), plain.begin() + std::min<ptrdiff_t>(skip, std::ssize(plain)));
    return plain;
}

// What a charstring refers to.
class charstring_font {
public:
    virtual bytes subroutine(int number) = 0;
    virtual bytes standard_glyph(int code) { return static_cast<void>(code), bytes(); } // for accented letters

protected:
    ~charstring_font() = default;
};

class charstring_machine {
public:
    charstring_machine(charstring_font& f, outline_builder& o) : font(f), out(o) {}

    // False: damaged.
    bool run(const bytes& code) { return execute(code, 0) && !out.out_of_memory(); }

    device_point advance;

private:
    enum : uint8_t {
        hstem = 1,
        vstem = 3,
        vmoveto,
        rlineto,
        hlineto,
        vlineto,
        rrcurveto,
        closepath,
        callsubr,
        return_,
        escape,
        hsbw,
        endchar,
        rmoveto = 21,
        hmoveto,
        vhcurveto = 30,
        hvcurveto,
        dotsection = 32,
        vstem3,
        hstem3,
        seac = 38,
        sbw,
        div_ = 44,
        callothersubr = 48,
        pop,
        setcurrentpoint = 65,
    }; // from 32 on: after escape

    static constexpr size_t most_operands = 64;

    float arg(size_t i) const { return i < stack.size() ? stack[i] : 0; }
    void moved(float dx, float dy) {
        x += dx;
        y += dy;
        if (flexing)
            flex.push_back({x, y});
        else
            out.move(x, y);
    }
    void lined(float dx, float dy) {
        x += dx;
        y += dy;
        out.line(x, y);
    }
    void curved(float dx1, float dy1, float dx2, float dy2, float dx3, float dy3) {
        const float x1 = x + dx1, y1 = y + dy1, x2 = x1 + dx2, y2 = y1 + dy2;
        x = x2 + dx3;
        y = y2 + dy3;
        out.curve(x1, y1, x2, y2, x, y);
    }

    bool execute(const bytes& code, int depth) {
        if (depth > 12)
            return false;
        for (size_t i = 0; i < code.size();) {
            if (++steps > 1'000'000)
                return false;
            const int b = code[i++];
            if (b >= 32) {
                float v;
                if (b <= 246) {
                    v = static_cast<float>(b - 139);
                } else if (b < 255) {
                    if (i >= code.size())
                        return false;
                    const int low = code[i++];
                    v = static_cast<float>(b <= 250 ? (b - 247) * 256 + low + 108 : -(b - 251) * 256 - low - 108);
                } else {
                    if (code.size() - i < 4)
                        return false;
                    v = static_cast<float>(static_cast<int32_t>(uint32_t{code[i]} << 24 | uint32_t{code[i + 1]} << 16 |
                                                                uint32_t{code[i + 2]} << 8 | code[i + 3]));
                    i += 4;
                }
                if (stack.size() >= most_operands)
                    return false;
                stack.push_back(v);
                continue;
            }
            int op = b;
            if (op == escape) {
                if (i >= code.size())
                    return false;
                op = 32 + code[i++];
            }
            if (op == return_)
                return true;
            if (op == callsubr) {
                if (stack.empty())
                    return false;
                const int number = static_cast<int>(stack.back());
                stack.pop_back();
                if (!execute(font.subroutine(number), depth + 1))
                    return false;
                if (done)
                    return true;
                continue;
            }
            if (!operation(op, depth))
                return false;
            if (done)
                return true;
        }
        return true;
    }

    bool operation(int op, int depth) {
        switch (op) {
        case div_: {
            if (stack.size() < 2)
                return false;
            const float by = stack.back();
            stack.pop_back();
            stack.back() = by != 0 ? stack.back() / by : 0;
            return true; // operands stay
        }
        case callothersubr:
            return other_subroutine();
        case pop:
            if (stack.size() >= most_operands)
                return false;
            stack.push_back(results.empty() ? 0 : results.back());
            if (!results.empty())
                results.pop_back();
            return true;
        case hsbw:
        case sbw: {
            const bool both = op == sbw;
            if (!accent)
                advance = {arg(both ? 2 : 1), both ? arg(3) : 0};
            side = {arg(0), both ? arg(1) : 0};
            x = side.x + origin.x;
            y = side.y + origin.y;
            break;
        }
        case vmoveto:
            moved(0, arg(0));
            break;
        case rmoveto:
            moved(arg(0), arg(1));
            break;
        case hmoveto:
            moved(arg(0), 0);
            break;
        case rlineto:
            lined(arg(0), arg(1));
            break;
        case hlineto:
            lined(arg(0), 0);
            break;
        case vlineto:
            lined(0, arg(0));
            break;
        case rrcurveto:
            curved(arg(0), arg(1), arg(2), arg(3), arg(4), arg(5));
            break;
        case vhcurveto:
            curved(0, arg(0), arg(1), arg(2), arg(3), 0);
            break;
        case hvcurveto:
            curved(arg(0), 0, arg(1), arg(2), 0, arg(3));
            break;
        case closepath:
            out.close();
            break;
        case seac:
            done = true;
            out.close();
            return accented(depth);
        case endchar:
            out.close();
            done = true;
            break;
        default: // hints; setcurrentpoint tells what is known
            break;
        }
        stack.clear();
        return true;
    }

    // Curves of little depth, hint replacement, and blends of which the first design is taken.
    bool other_subroutine() {
        if (stack.size() < 2)
            return false;
        const int number = static_cast<int>(stack.back());
        const int n = static_cast<int>(stack[stack.size() - 2]);
        stack.resize(stack.size() - 2);
        if (n < 0 || static_cast<size_t>(n) > stack.size())
            return false;
        const std::vector<float> args(stack.end() - n, stack.end());
        stack.resize(stack.size() - static_cast<size_t>(n));
        results.clear();
        size_t kept = args.size();
        switch (number) {
        case 0:
            flexing = false;
            if (flex.size() >= 7) {
                out.curve(flex[1].x, flex[1].y, flex[2].x, flex[2].y, flex[3].x, flex[3].y);
                out.curve(flex[4].x, flex[4].y, flex[5].x, flex[5].y, flex[6].x, flex[6].y);
            }
            flex.clear();
            return true;
        case 1:
            flexing = true;
            flex.clear();
            return true;
        case 2:
            return true;
        case 14:
        case 15:
        case 16:
        case 17:
            kept = static_cast<size_t>(number - 13);
            break;
        case 18:
            kept = 6;
            break;
        default:
            break;
        }
        kept = std::min(kept, args.size());
        results.assign(args.rend() - static_cast<ptrdiff_t>(kept), args.rend()); // the first one is popped last
        return true;
    }

    bool accented(int depth) {
        if (accent || stack.size() < 5)
            return false;
        const device_point place{side.x - stack[0] + stack[1], stack[2]};
        const int base = static_cast<int>(stack[3]), mark = static_cast<int>(stack[4]);
        accent = true;
        const auto part = [&](int code, device_point at) {
            stack.clear();
            origin = at;
            done = false;
            const bool fine = execute(font.standard_glyph(code), depth + 1);
            out.close();
            done = true;
            return fine;
        };
        return part(base, {0, 0}) && part(mark, place);
    }

    charstring_font& font;
    outline_builder& out;
    std::vector<float> stack, results;
    std::vector<device_point> flex;
    float x = 0, y = 0;
    device_point side, origin;
    int steps = 0;
    bool flexing = false, accent = false, done = false;
};

int32_t int_of(const ps_dict* dict, ps_value key, int32_t usual) {
    int32_t v;
    return dict && ps_get_int(ps_dict_get(dict, key), &v) ? v : usual;
}
ps_dict* dict_of(const ps_dict* dict, ps_value key) {
    const ps_value v = ps_dict_get(dict, key);
    return ps_is_dict(v) ? v.as<ps_dict>() : nullptr;
}

// ----- Type 1 fonts

class type1_program final : public glyph_program, charstring_font {
public:
    type1_program(rip_context* ctx, ps_dict* strings, ps_dict* priv)
        : context(ctx), glyphs(ctx, strings), hidden(ctx, priv) {
        ps_ref(strings);
        if (priv)
            ps_ref(priv);
        skip = int_of(priv, "lenIV"_n, 4);
    }

    bool draw(rip_context*, uint32_t glyph, outline_builder& out, device_point& advance) override {
        const bytes code = charstring(ps_name_of_index(glyph));
        if (code.empty())
            return false;
        charstring_machine machine(*this, out);
        const bool fine = machine.run(code);
        out.close();
        advance = machine.advance;
        return fine;
    }

private:
    bytes charstring(ps_value name) {
        const ps_value v = ps_dict_get(glyphs.get().as<ps_dict>(), name);
        return ps_is_string(v) ? decrypted(v.as<ps_string>()->text(), skip) : bytes();
    }
    bytes subroutine(int number) override {
        const ps_value all = hidden.get() ? ps_dict_get(hidden.get().as<ps_dict>(), "Subrs"_n) : ps_no_value;
        if (!ps_is_array(all) || number < 0 || static_cast<uint32_t>(number) >= all.as<ps_array>()->length)
            return {};
        const ps_value v = all.as<ps_array>()->items[number];
        return ps_is_string(v) ? decrypted(v.as<ps_string>()->text(), skip) : bytes();
    }
    bytes standard_glyph(int code) override {
        const encoding* standard = encoding_named(context, "StandardEncoding"_n);
        return standard && code >= 0 && code < 256 ? charstring((*standard)[static_cast<size_t>(code)]) : bytes();
    }

    rip_context* context;
    ps_holder glyphs, hidden;
    int skip;
};

// ----- CIDFonts of type 0: glyphs and subroutines lie in one long run of bytes

uint32_t big_endian(const uint8_t* p, int n) {
    uint32_t v = 0;
    while (n-- > 0)
        v = v << 8 | *p++;
    return v;
}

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
        const uint32_t which = big_endian(p, fd_bytes);
        const uint32_t begin = big_endian(p + fd_bytes, gd_bytes);
        const uint32_t end = big_endian(p + static_cast<ptrdiff_t>(row) + fd_bytes, gd_bytes);
        if (begin >= end || end > data.size() || which >= parts.size())
            return false;
        reader font{*this, parts[which]};
        out.enter(parts[which].matrix);
        charstring_machine machine(font, out);
        const bool fine = machine.run(piece(begin, end, parts[which].skip));
        out.close();
        return mtx_dtransform(parts[which].matrix, machine.advance.x, machine.advance.y, advance.x, advance.y) && fine;
    }

private:
    struct part {
        rip_matrix matrix{0.001F, 0, 0, 0.001F, 0, 0};
        int skip = 4;
        uint32_t subrs_at = 0;
        int subr_bytes = 0, subrs = 0;
    };
    struct reader final : charstring_font {
        reader(const cid_program& program, const part& p) : all(program), own(p) {}
        bytes subroutine(int number) override {
            const size_t width = static_cast<size_t>(own.subr_bytes);
            const size_t at = own.subrs_at + static_cast<size_t>(std::max(number, 0)) * width;
            if (number < 0 || number >= own.subrs || !width || at + 2 * width > all.data.size())
                return {};
            const uint8_t* p = all.data.data() + at;
            return all.piece(big_endian(p, own.subr_bytes), big_endian(p + width, own.subr_bytes), own.skip);
        }
        const cid_program& all;
        const part& own;
    };

    void append(const ps_string* s) { data.insert(data.end(), s->bytes, s->bytes + s->length); }
    bytes piece(uint32_t begin, uint32_t end, int skip) const {
        if (begin >= end || end > data.size())
            return {};
        return decrypted({reinterpret_cast<const char*>(data.data()) + begin, end - begin}, skip);
    }

    bytes data;
    std::vector<part> parts;
    uint32_t map_at, count;
    int fd_bytes, gd_bytes;
};

} // namespace

glyph_program* type1_program_new(rip_context* ctx, ps_dict* font) {
    ps_dict* glyphs = dict_of(font, "CharStrings"_n);
    return glyphs ? new type1_program(ctx, glyphs, dict_of(font, "Private"_n)) : nullptr;
}

glyph_program* cid_program_new(const ps_dict* font) {
    auto program = std::make_unique<cid_program>(font);
    return program->usable() ? program.release() : nullptr;
}

} // namespace rip
