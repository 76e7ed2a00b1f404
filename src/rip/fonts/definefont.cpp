// definefont: from a font dictionary to the record that the engine draws from.
#include "rip/fonts/cmap.h"
#include "rip/fonts/operators.h"
#include "rip/fonts/program.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"

#include <algorithm>

namespace rip {

namespace {

class font_definer {
public:
    font_definer(rip_context* c, ps_dict* d) : ctx(c), dict(d) {}

    // The record, with one reference; null and `error` otherwise.
    font_record* make(font_type& type, rip_matrix& matrix) {
        if (!read_type(type) || !read_matrix(type, matrix))
            return nullptr;
        font_record* record = font_record_new(ctx, type);
        if (!record) {
            error = rip_status::VMerror;
            return nullptr;
        }
        read_common(record);
        error = rip_status::ok;
        switch (type) {
        case font_type::composite:
            error = read_composite(record);
            break;
        case font_type::type3:
        case font_type::cid_type3:
            if (!record->build_char && !record->build_glyph)
                error = rip_status::invalidfont;
            break;
        default:
            error = read_program(record);
            break;
        }
        if (error == rip_status::ok && !record->by_cid() && type != font_type::composite &&
            !ps_is_array(record->encoding))
            error = rip_status::typecheck;
        if (failed(error)) {
            ps_unref(ctx, record);
            return nullptr;
        }
        return record;
    }

    rip_status error = rip_status::invalidfont;

private:
    ps_value get(ps_value key) const { return ps_dict_get(dict, key); }
    bool fail(rip_status status) {
        error = status;
        return false;
    }

    bool read_type(font_type& type) {
        int32_t number;
        if (const ps_value cid = get("CIDFontType"_n); cid != ps_no_value) {
            if (!ps_get_int(cid, &number) || number < 0 || number > 2)
                return fail(rip_status::invalidfont);
            type = static_cast<font_type>(9 + number);
            return true;
        }
        if (!ps_get_int(get("FontType"_n), &number))
            return fail(rip_status::invalidfont);
        switch (number) {
        case 1:
        case 2:
        case 111:
            type = font_type::type1;
            return true;
        case 0:
        case 3:
        case 9:
        case 10:
        case 11:
        case 42:
            type = static_cast<font_type>(number);
            return true;
        default:
            return fail(rip_status::invalidfont);
        }
    }

    bool read_matrix(font_type type, rip_matrix& matrix) {
        const ps_value given = get("FontMatrix"_n);
        float m[6];
        if (given == ps_no_value)
            return type == font_type::cid_type1 || type == font_type::cid_truetype || fail(rip_status::invalidfont);
        if (!ps_get_float_array(given, m, 6))
            return fail(rip_status::typecheck);
        matrix = {m[0], m[1], m[2], m[3], m[4], m[5]};
        return true;
    }

    void read_common(font_record* record) {
        const auto take = [&](ps_value& slot, ps_value key, uint8_t type) {
            if (const ps_value v = get(key); v.is_object(type))
                slot = ps_ref(v);
        };
        take(record->encoding, "Encoding"_n, type_array);
        take(record->char_strings, "CharStrings"_n, type_dict);
        take(record->metrics, "Metrics"_n, type_dict);
        if (!record->metrics)
            take(record->metrics, "VexaMetrics"_n, type_dict);
        take(record->metrics2, "Metrics2"_n, type_dict);
        const auto procedure = [&](ps_value& slot, ps_value key) {
            if (const ps_value v = get(key); ps_is_procedure(v))
                slot = ps_ref(v);
        };
        procedure(record->cdevproc, "CDevProc"_n);
        procedure(record->build_char, "BuildChar"_n);
        procedure(record->build_glyph, "BuildGlyph"_n);
        int32_t v;
        if (ps_get_int(get("WMode"_n), &v)) {
            record->has_wmode = true;
            record->vertical = v == 1;
        }
        if (ps_get_int(get("PaintType"_n), &v) && v == 2)
            record->paint_type = 2;
        static_cast<void>(ps_get_float(get("StrokeWidth"_n), &record->stroke_width));
    }

    // ----- fonts with outlines

    rip_status read_program(font_record* record) {
        // Fonts of font sets hold their program's record under /CFF; copies with another encoding do, too.
        if (const ps_value set = get("CFF"_n); set.is_object(type_font)) {
            const auto* source = set.as<font_record>();
            record->program = source->program;
            ++record->program->uses;
            record->unit = source->unit;
            return rip_status::ok;
        }
        switch (record->type) {
        case font_type::type1:
            record->program = type1_program_new(ctx, dict);
            break;
        case font_type::cid_type1:
            record->program = cid_program_new(dict);
            break;
        default: {
            auto* face = face_program::open(strings_of(get("sfnts"_n)));
            if (face)
                record->unit = 1 / face->units_per_em();
            record->program = face;
            if (record->type == font_type::cid_truetype)
                read_cid_map(record);
            break;
        }
        }
        return record->program ? rip_status::ok : rip_status::invalidfont;
    }

    // Strings of odd length end with a byte that doesn't count.
    static std::vector<uint8_t> strings_of(ps_value source) {
        std::vector<uint8_t> data;
        const auto add = [&](ps_value v) {
            if (ps_is_string(v)) {
                const auto* s = v.as<ps_string>();
                data.insert(data.end(), s->bytes, s->bytes + (s->length & ~1U));
            }
        };
        if (ps_is_array(source))
            for (ps_value v : *source.as<ps_array>())
                add(v);
        else
            add(source);
        return data;
    }

    void read_cid_map(font_record* record) {
        const ps_value map = get("CIDMap"_n);
        if (!ps_is_string(map) && !ps_is_array(map))
            return;
        const std::vector<uint8_t> bytes = strings_of(map);
        if (ps_string* copy =
                ps_string_from(ctx, {reinterpret_cast<const char*>(bytes.data()), bytes.size()}, ctx->vm_mode))
            record->cid_to_gid = copy;
    }

    // ----- fonts made of others

    rip_status read_composite(font_record* record) {
        const ps_value fonts = get("FDepVector"_n), choice = get("Encoding"_n);
        int32_t map_type;
        if (!ps_get_int(get("FMapType"_n), &map_type) || map_type < 2 || map_type > 9 || !ps_is_array(fonts) ||
            !ps_is_array(choice))
            return rip_status::invalidfont;
        auto* composite = record->composite = new composite_record{};
        composite->map_type = map_type;
        composite->descendants = fonts.as<ps_array>();
        ps_ref(composite->descendants);
        for (ps_value v : *composite->descendants)
            if (!ps_is_dict(v) || !font_of_dict(v.as<ps_dict>()))
                return rip_status::invalidfont;
        for (ps_value v : *choice.as<ps_array>()) {
            int32_t number;
            if (!ps_get_int(v, &number) || number < 0 ||
                static_cast<uint32_t>(number) >= composite->descendants->length)
                return rip_status::invalidfont;
            composite->fonts.push_back(number);
        }
        if (map_type == 9) {
            const ps_value map = get("CMap"_n);
            const ps_object* known = ps_is_dict(map) ? map.as<ps_dict>()->represents : nullptr;
            if (!known || known->type != type_cmap)
                return rip_status::invalidfont;
            composite->codes = *static_cast<const cmap_record*>(known)->map;
            if (!record->has_wmode && composite->codes) {
                record->has_wmode = composite->codes->has_wmode;
                record->vertical = composite->codes->vertical;
            }
            return rip_status::ok;
        }
        const auto byte = [&](ps_value key, uint8_t& slot) {
            int32_t v;
            if (ps_get_int(get(key), &v))
                slot = static_cast<uint8_t>(v);
        };
        byte("EscChar"_n, composite->escape);
        byte("ShiftOut"_n, composite->shift_out);
        byte("ShiftIn"_n, composite->shift_in);
        if (const ps_value parts = get("SubsVector"_n); ps_is_string(parts))
            composite->parts.assign(parts.as<ps_string>()->bytes,
                                    parts.as<ps_string>()->bytes + parts.as<ps_string>()->length);
        else if (map_type == 6)
            return rip_status::invalidfont;
        return rip_status::ok;
    }

    rip_context* ctx;
    ps_dict* dict;
};

rip_status enter(rip_context* ctx, ps_value key, ps_dict* dict) {
    const auto put = [&](ps_dict* directory) {
        if (ps_dict_get(directory, key) == ps_value(dict))
            return rip_status::ok;
        const uint32_t before = directory->attributes;
        directory->attributes |= attr_write;
        ps_ref(dict);
        const rip_status status = ps_dict_put(ctx, directory, key, dict);
        directory->attributes = before;
        if (failed(status))
            ps_unref(ctx, dict);
        return status;
    };
    if (rip_status status = put(ctx->font_directory); failed(status))
        return status;
    const ps_value all = ps_dict_get(ctx->systemdict, "GlobalFontDirectory"_n);
    return ctx->vm_mode && ps_is_dict(all) ? put(all.as<ps_dict>()) : rip_status::ok;
}

// Makes the dictionary stand for the font.
rip_status attach(rip_context* ctx, ps_dict* dict, font_record* record, const rip_matrix& matrix) {
    auto* font = vm_new<font_instance>(ctx, type_font_id, dict->attributes & attr_global);
    if (!font)
        return rip_status::VMerror;
    ps_ref(record);
    font->record = record;
    font->matrix = matrix;
    ps_ref(font);
    if (rip_status status = put_new(ctx, dict, "FID"_n, font); failed(status)) {
        ps_unref(ctx, font);
        return status;
    }
    ps_unref(ctx, dict->represents);
    dict->represents = font;
    dict->attributes &= ~uint32_t{attr_write};
    return rip_status::ok;
}

} // namespace

rip_status font_define(rip_context* ctx, ps_value key, ps_dict* dict) {
    if (!dict->readable() || (ctx->vm_mode && !dict->global()))
        return rip_status::invalidaccess;
    if (font_of_dict(dict))
        return enter(ctx, key, dict);
    font_definer definer(ctx, dict);
    font_type type;
    rip_matrix matrix;
    font_record* record = definer.make(type, matrix);
    if (!record)
        return definer.error;
    const ps_holder held(ctx, record);
    const uint32_t before = dict->attributes;
    dict->attributes |= attr_write;
    rip_status status = rip_status::ok;
    const auto usual = [&](ps_value name, ps_value value) {
        if (status == rip_status::ok && ps_dict_get(dict, name) == ps_no_value)
            status = put_new(ctx, dict, name, value);
    };
    if (record->by_cid())
        status = put_new(ctx, dict, "FontType"_n, ps_value::of_int(static_cast<int>(type)));
    if (ps_dict_get(dict, "FontMatrix"_n) == ps_no_value) {
        ps_array* plain = ps_array_new(ctx, 6, dict->attributes & attr_global);
        if (plain)
            for (uint32_t i = 0; i < 6; ++i)
                plain->items[i] = ps_value::of_int(i == 0 || i == 3);
        usual("FontMatrix"_n, plain);
    }
    usual("FontName"_n, key);
    if (status == rip_status::ok)
        status = attach(ctx, dict, record, matrix);
    if (failed(status)) {
        dict->attributes = before;
        return status;
    }
    return enter(ctx, key, dict);
}

ps_value font_transformed(rip_context* ctx, ps_dict* dict, const rip_matrix& m) {
    font_instance* font = font_of_dict(dict);
    if (!font)
        return rip_status::invalidfont;
    const uint32_t global = dict->attributes & attr_global;
    ps_dict* copy = ps_dict_new(ctx, dict->count + 2, global);
    ps_array* numbers = ps_array_new(ctx, 6, global);
    if (!copy || !numbers) {
        ps_unref(ctx, copy);
        ps_unref(ctx, numbers);
        return rip_status::VMerror;
    }
    rip_matrix product;
    mtx_concat(product, font->matrix, m);
    const float values[] = {product.a, product.b, product.c, product.d, product.tx, product.ty};
    for (uint32_t i = 0; i < 6; ++i)
        numbers->items[i] = ps_value::of_real(values[i]);
    rip_status status = ps_dict_copy_into(ctx, dict, copy);
    if (failed(status))
        ps_unref(ctx, numbers);
    else
        status = put_new(ctx, copy, "FontMatrix"_n, numbers);
    if (!failed(status))
        status = attach(ctx, copy, font->record, product);
    if (failed(status)) {
        ps_unref(ctx, copy);
        return status;
    }
    return copy;
}

rip_status font_set_current(rip_context* ctx, ps_dict* dict) {
    if (!font_of_dict(dict))
        return rip_status::invalidfont;
    gstate* gs = ctx->gs;
    if (gs->font == dict)
        return rip_status::ok;
    ps_ref(dict);
    ps_unref(ctx, std::exchange(gs->font, dict));
    ps_unref(ctx, std::exchange(gs->scaled_font, nullptr));
    const rip_status status = dev_fwd_slot16_current(ctx, reason_setup);
    return status == rip_status::handled ? rip_status::ok : status;
}

} // namespace rip
