// From strings to glyphs: encodings, and the codes of composite fonts.
#include "rip/fonts/cmap.h"
#include "rip/fonts/operators.h"
#include "rip/fonts/program.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/numbers.h"

namespace rip {

namespace {

// Which glyph a name or CID selects.
void choose(rip_context* ctx, text_code& c, const font_record* record) {
    c.glyph = 0;
    if (record->by_cid()) {
        c.glyph = c.selector.is_int() ? static_cast<uint32_t>(c.selector.integer()) : 0;
        if (record->to_unicode) {
            const uint8_t cid[]{static_cast<uint8_t>(c.glyph >> 8), static_cast<uint8_t>(c.glyph)};
            c.glyph = static_cast<face_program*>(record->program)
                          ->glyph_of_unicode(ctx, (*record->to_unicode->map)->next(cid).cid);
        } else if (record->cid_to_gid) {
            const auto* map = record->cid_to_gid.as<ps_string>();
            const size_t at = size_t{c.glyph} * 2;
            c.glyph = at + 1 < map->length ? static_cast<uint32_t>(map->bytes[at] << 8 | map->bytes[at + 1]) : 0;
        }
        return;
    }
    const auto* glyphs = record->char_strings ? record->char_strings.as<ps_dict>() : nullptr;
    const ps_value* found = glyphs && c.selector.is_name() ? ps_dict_find(glyphs, c.selector.literal()) : nullptr;
    ps_value name = c.selector.literal();
    if (!found && glyphs) {
        name = ".notdef"_n;
        found = ps_dict_find(glyphs, name);
    }
    if (!found)
        return;
    if (ps_is_procedure(*found))
        c.procedure = *found;
    else if (int32_t number; ps_get_int(*found, &number))
        c.glyph = static_cast<uint32_t>(number);
    else
        c.glyph = ps_name_index(name);
}

ps_value encoded(const font_record* record, int32_t code) {
    const auto* names = ps_is_array(record->encoding) ? record->encoding.as<ps_array>() : nullptr;
    const ps_value name =
        names && code >= 0 && static_cast<uint32_t>(code) < names->length ? names->items[code] : ps_null;
    return name.is_name() ? name : ".notdef"_n;
}

class decoder {
public:
    decoder(rip_context* c, std::vector<text_code>& o) : ctx(c), out(o) {}

    // A character of a font that isn't composite.
    rip_status add(ps_dict* dict, const rip_matrix& outer, int32_t code, ps_value selector, const font_record* root) {
        const font_instance* font = font_of_dict(dict);
        const font_record* record = font->record;
        text_code c{dict,
                    {},
                    selector,
                    rip_status::ok,
                    0,
                    code,
                    record->has_wmode && !(root && root->has_wmode) ? record->vertical : root && root->vertical};
        mtx_concat_linear(c.matrix, font->matrix, outer);
        if (record->by_procedure()) {
            c.procedure = record->build_glyph ? record->build_glyph : record->build_char;
            if (!record->by_cid())
                c.selector = record->build_glyph ? (selector.is_int() ? encoded(record, code) : selector)
                                                 : ps_value::of_int(code);
        } else {
            if (!record->by_cid() && selector.is_int())
                c.selector = encoded(record, code);
            choose(ctx, c, record);
        }
        out.push_back(c);
        return rip_status::ok;
    }

    rip_status decode(ps_dict* dict, const rip_matrix& outer, std::span<const uint8_t> text) {
        const font_record* record = font_of_dict(dict)->record;
        if (record->type != font_type::composite) {
            if (record->by_cid())
                return rip_status::invalidfont;
            for (uint8_t byte : text)
                if (rip_status status = add(dict, outer, byte, ps_value::of_int(byte), nullptr); failed(status))
                    return status;
            return rip_status::ok;
        }
        root = record;
        escaped = 0;
        while (!text.empty())
            if (rip_status status = composite(dict, outer, text, 0); failed(status))
                return status;
        return rip_status::ok;
    }

private:
    static uint32_t take(std::span<const uint8_t>& text, size_t n) {
        uint32_t v = 0;
        for (size_t i = 0; i < n && !text.empty(); ++i, text = text.subspan(1))
            v = v << 8 | text[0];
        return v;
    }

    // The next character, or an escape.
    rip_status composite(ps_dict* dict, const rip_matrix& outer, std::span<const uint8_t>& text, int depth) {
        const font_instance* font = font_of_dict(dict);
        const composite_record& parts = *font->record->composite;
        if (depth > 5)
            return rip_status::limitcheck;
        rip_matrix m;
        mtx_concat_linear(m, font->matrix, outer);
        uint32_t chosen = 0, code = 0;
        ps_value selector{rip_status::ok};
        bool known = true; // the character's own code
        switch (parts.map_type) {
        case 2:
            if (text.size() < 2)
                return rip_status::rangecheck;
            chosen = take(text, 1);
            known = false;
            break;
        case 3:
        case 7:
            if (text[0] == parts.escape) {
                if (text.size() < 2)
                    return rip_status::rangecheck;
                text = text.subspan(1);
                escaped = take(text, 1);
                if (parts.map_type == 7 && escaped == parts.escape)
                    escaped = 256 + take(text, 1);
                return rip_status::ok;
            }
            chosen = escaped;
            known = false;
            break;
        case 4:
            code = take(text, 1);
            chosen = code >> 7;
            code &= 127;
            break;
        case 5:
            if (text.size() < 2)
                return rip_status::rangecheck;
            code = take(text, 2);
            chosen = code >> 7;
            code &= 127;
            break;
        case 6: {
            const size_t width = parts.parts.empty() ? 1 : parts.parts[0] + size_t{1};
            if (width > 4 || text.size() < width)
                return rip_status::rangecheck;
            code = take(text, width);
            for (size_t at = 1; at + width <= parts.parts.size(); at += width, ++chosen) {
                std::span<const uint8_t> rest(parts.parts.data() + at, width);
                const uint32_t size = take(rest, width);
                if (code < size)
                    break;
                code -= size;
            }
            break;
        }
        case 8:
            if (text[0] == parts.shift_out || text[0] == parts.shift_in) {
                escaped = text[0] == parts.shift_out;
                text = text.subspan(1);
                return rip_status::ok;
            }
            chosen = escaped;
            known = false;
            break;
        default: {
            if (!parts.codes)
                return rip_status::invalidfont;
            const mapped_code found = parts.codes->next(text);
            text = text.subspan(found.nbytes);
            chosen = found.font;
            code = found.code;
            selector = found.name ? found.name : ps_value::of_int(found.cid);
            break;
        }
        }
        if (chosen >= parts.fonts.size())
            return rip_status::rangecheck;
        auto* descendant = parts.descendants->items[parts.fonts[chosen]].as<ps_dict>();
        const font_instance* next = font_of_dict(descendant);
        if (!next)
            return rip_status::invalidfont;
        if (next->record->type == font_type::composite) {
            if (known)
                return rip_status::invalidfont;
            return text.empty() ? rip_status::rangecheck : composite(descendant, m, text, depth + 1);
        }
        if (!known) {
            if (text.empty())
                return rip_status::rangecheck;
            code = take(text, 1);
        }
        if (!selector)
            selector = ps_value::of_int(code);
        const auto shown = selector.is_int() && !next->record->by_cid() ? static_cast<int32_t>(selector.integer())
                                                                        : static_cast<int32_t>(code);
        return add(descendant, m, shown, selector, root);
    }

    rip_context* ctx;
    std::vector<text_code>& out;
    const font_record* root = nullptr;
    uint32_t escaped = 0;
};

} // namespace

rip_status text_decode(rip_context* ctx, ps_dict* font, std::span<const uint8_t> text, std::vector<text_code>& codes) {
    return decoder(ctx, codes).decode(font, ctx->gs->ctm, text);
}

rip_status text_select(rip_context* ctx, ps_dict* font, ps_value selector, std::vector<text_code>& codes) {
    const font_record* record = font_of_dict(font)->record;
    if (record->type == font_type::composite)
        return rip_status::invalidfont;
    if (!(record->by_cid() ? selector.is_int() : selector.is_name()))
        return rip_status::typecheck;
    int32_t code = 0;
    if (record->type == font_type::type3 && !record->build_glyph) { // such fonts know codes only
        const auto* names = record->encoding.as<ps_array>();
        for (ps_value wanted : {selector.literal(), ".notdef"_n}) {
            for (code = 0; static_cast<uint32_t>(code) < names->length && !(names->items[code].literal() == wanted);)
                ++code;
            if (static_cast<uint32_t>(code) < names->length)
                break;
        }
        if (static_cast<uint32_t>(code) == names->length)
            return rip_status::invalidfont;
    }
    return decoder(ctx, codes).add(font, ctx->gs->ctm, code, selector, nullptr);
}

} // namespace rip
