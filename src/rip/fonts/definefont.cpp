// definefont: from a font dictionary to the record that the engine draws from.
#include "rip/fonts/bitmapfonts.h"
#include "rip/fonts/cmap.h"
#include "rip/fonts/dictprograms.h"
#include "rip/fonts/masters.h"
#include "rip/fonts/operators.h"
#include "rip/fonts/program.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cmath>

namespace rip {

namespace {

// Reads and checks a font dictionary in steps and gathers the result in a new record. A step that
// fails leaves its status in `error`. Some steps also write to the dictionary, so it must be
// writable meanwhile.
class font_definer {
public:
    font_definer(rip_context* c, ps_dict* d) : ctx(c), dict(d) {}

    // The record, with one reference; null and `error` otherwise.
    font_record* make(font_type& type, rip_matrix& matrix) {
        // Both of these set `error` themselves. The type comes first, as it decides what a missing
        // matrix means.
        if (!read_type(type) || !read_matrix(type, matrix))
            return nullptr;
        if (error = check_entries(type); failed(error))
            return nullptr;
        // This goes before the record is made, since read_common() and read_program() take their
        // values from the same dictionary.
        if (type == font_type::type1)
            if (error = mm_follow_weights(ctx, dict); failed(error))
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
            // A Type 3 font can do with either procedure, but a CIDFont of this kind needs
            // BuildGlyph, because BuildChar knows no CIDs.
            if (!record->build_glyph && (!record->build_char || type == font_type::cid_type3))
                error = rip_status::invalidfont;
            break;
        case font_type::bitmap:
            record->program = bitmap_program_new();
            break;
        default:
            error = read_program(record);
            if (!failed(error))
                share_cached_glyphs(record);
            break;
        }
        // read_common() takes Encoding only if it is an array, so a missing one and one of a wrong
        // type both end here. An error found earlier is kept.
        if (error == rip_status::ok && !record->by_cid() && type != font_type::composite &&
            !ps_is_array(record->encoding))
            error = rip_status::typecheck;
        if (failed(error)) {
            // This drops the only reference, and with it what the record has gathered so far.
            ps_unref(ctx, record);
            return nullptr;
        }
        return record;
    }

    // The caller reads this only after make() has returned null.
    rip_status error = rip_status::invalidfont;

private:
    ps_value get(ps_value key) const { return ps_dict_get(dict, key); }
    bool fail(rip_status status) {
        error = status;
        return false;
    }

    bool read_type(font_type& type) {
        int32_t number;
        // CIDFontType goes before FontType if a dictionary has both. Its values 0, 1 and 2 become
        // the types 9, 10 and 11, and 4 becomes the bitmap type.
        if (const ps_value cid = get("CIDFontType"_n); cid != ps_no_value) {
            if (!ps_get_int(cid, &number) || number < 0 || number > 4 || number == 3)
                return fail(rip_status::invalidfont);
            type = number == 4 ? font_type::bitmap : static_cast<font_type>(9 + number);
            return true;
        }
        if (!ps_get_int(get("FontType"_n), &number))
            return fail(rip_status::invalidfont);
        switch (number) {
        // These three are all handled as Type 1 from here on, while the dictionary keeps its own
        // FontType.
        case 1:
        case 2:
        case 111:
            type = font_type::type1;
            return true;
        case 4:
            type = font_type::type3;
            return true;
        // The enumerators have the numbers of FontType, so these need no table. A change to their
        // values would break this cast and the FontType that complete_entries() writes.
        case 0:
        case 3:
        case 9:
        case 10:
        case 11:
        case 32:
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
        // TrueType CIDFonts and bitmap fonts may lack a matrix and keep the one that the caller
        // passed in. The other types, apart from CIDFonts with Type 1 outlines, are refused.
        if (given == ps_no_value) {
            if (type == font_type::cid_type1)
                matrix = {0.001F, 0, 0, 0.001F, 0, 0};
            else if (type != font_type::cid_truetype && type != font_type::bitmap)
                return fail(rip_status::invalidfont);
            // The font gets 0.001, so a part with 0.001 is enlarged to 1 and the product stays as
            // it was. A part without a matrix gets 1.
            rip_status status = type == font_type::cid_type1 ? complete_font_dicts(1000, 1) : rip_status::ok;
            entry_writer(ctx, dict, status).matrix("FontMatrix"_n, matrix);
            return !failed(status) || fail(status);
        }
        if (!ps_get_float_array(given, m, 6))
            return fail(rip_status::typecheck);
        matrix = {m[0], m[1], m[2], m[3], m[4], m[5]};
        const ps_value parts = get("FDArray"_n);
        const auto lacks_matrix = [](ps_value v) {
            return ps_is_dict(v) && !font_matrix_entry(v.as<ps_dict>(), "FontMatrix"_n);
        };
        // The parts are copied only if at least one of them has no matrix; otherwise the
        // dictionary is left as it is.
        if (type != font_type::cid_type1 || !ps_is_array(parts) ||
            std::ranges::none_of(*parts.as<ps_array>(), lacks_matrix))
            return true;
        constexpr float largest_unit = 0.05F; // Either this matrix leads to the em, or those of the parts do.
        // With 0.001 in the font, a part without a matrix gets 1; with 1 in the font, it gets
        // 0.001. Either way the product is 0.001. The factor 1 leaves the matrices that are there
        // unchanged.
        const rip_status status = complete_font_dicts(1, std::hypot(m[0], m[1]) < largest_unit ? 1 : 0.001F);
        return !failed(status) || fail(status);
    }

    // Entries that are missing are overlooked, as other interpreters do; those of a wrong type are not.
    rip_status check_entries(font_type type) const {
        const auto absent_or_number = [this](ps_value key) { return get(key) == ps_no_value || get(key).is_number(); };
        // In a composite font the type of FontBBox doesn't matter.
        if (type != font_type::composite && get("FontBBox"_n) != ps_no_value && !ps_is_array(get("FontBBox"_n)))
            return rip_status::typecheck;
        if (type != font_type::type1 && type != font_type::truetype)
            return rip_status::ok;
        const ps_value names = get("Encoding"_n);
        const auto is_name_or_null = [](ps_value v) { return v.is_name() || v.is_null(); };
        int32_t paint = 0;
        // A missing PaintType counts as 0, while one that isn't an integer fails.
        const bool paints = get("PaintType"_n) == ps_no_value || ps_get_int(get("PaintType"_n), &paint);
        // A Type 1 font needs its Private dictionary unless its program comes from a CFF record.
        // An Encoding that isn't an array passes here, and make() reports it later as a typecheck.
        const bool fine =
            paints && paint >= 0 && paint <= 3 && absent_or_number("StrokeWidth"_n) &&
            (type != font_type::type1 || ps_is_dict(get("Private"_n)) || get("CFF"_n).is_object(type_font)) &&
            (!ps_is_array(names) || std::ranges::all_of(*names.as<ps_array>(), is_name_or_null));
        return fine ? rip_status::ok : rip_status::invalidfont;
    }

    // A CIDFont without a matrix gets the usual one, and the matrices of its parts are enlarged to make up for that.
    // Parts without one get a scaling. Other CIDFonts may share the parts, so they are copied.
    rip_status complete_font_dicts(float enlarged, float missing) {
        // The new array below takes the place of this one in the dictionary. Without a reference
        // of its own, the old array could be freed while its parts are still being copied.
        const ps_holder held(ctx, ps_ref(get("FDArray"_n)));
        if (!ps_is_array(held.get()))
            return rip_status::invalidfont;
        const auto* parts = held.get().as<ps_array>();
        rip_status status = rip_status::ok;
        entry_writer font(ctx, dict, status);
        ps_array* copies = font.array("FDArray"_n, parts->length);
        // The status is tested before each round, so `copies` isn't touched if the array couldn't
        // be made.
        for (uint32_t i = 0; i < parts->length && !failed(status); ++i) {
            if (!ps_is_dict(parts->items[i]))
                return rip_status::invalidfont;
            const auto* part = parts->items[i].as<ps_dict>();
            // One entry more than the original leaves room for a FontMatrix that it lacks. The
            // copy lives in the same kind of memory as the font.
            ps_dict* copy = ps_dict_new(ctx, part->count + 1, font.global());
            if (!copy)
                return rip_status::VMerror;
            // The array holds the copy from here on, so a failure in the steps below doesn't leave
            // it without an owner.
            copies->items[i] = copy;
            status = ps_dict_copy_into(ctx, part, copy);
            rip_matrix m{missing, 0, 0, missing, 0, 0};
            if (const auto given = font_matrix_entry(part, "FontMatrix"_n))
                mtx_concat(m, *given, {enlarged, 0, 0, enlarged, 0, 0});
            entry_writer(ctx, copy, status).matrix("FontMatrix"_n, m);
        }
        return status;
    }

    // {pop pop pop pop pop 0 advance 7 index 2 div origin} needs no interpreter.
    static void recognise_cdevproc(font_record* record) {
        if (!ps_is_array(record->cdevproc) || record->cdevproc.as<ps_array>()->length != 12)
            return;
        // The five pops drop the CID and the vertical metrics. After 0 and the advance, 7 index
        // reaches the horizontal width, so the position vector starts at half of it: a width of
        // 600 gives 300. With the two numbers kept here, the result can be worked out without
        // running the procedure.
        const ps_value* items = record->cdevproc.as<ps_array>()->items;
        const auto calls = [items](int i, ps_value name) {
            // After bind the elements are operators, before it they are executable names. Both
            // forms are recognised.
            return ps_is_operator(items[i]) ? items[i].as<ps_operator>()->name.literal() == name
                                            : items[i] == name.executable();
        };
        record->usual_cdevproc = calls(0, "pop"_n) && calls(1, "pop"_n) && calls(2, "pop"_n) && calls(3, "pop"_n) &&
                                 calls(4, "pop"_n) && items[5] == ps_value::of_int(0) &&
                                 ps_get_float(items[6], &record->vertical_advance) && items[7] == ps_value::of_int(7) &&
                                 calls(8, "index"_n) && items[9] == ps_value::of_int(2) && calls(10, "div"_n) &&
                                 ps_get_float(items[11], &record->vertical_origin);
        // metrics_unit has to be set before this runs, so read_common() calls part_unit() first.
        record->vertical_advance *= record->metrics_unit;
        record->vertical_origin *= record->metrics_unit;
    }

    // Programs measure the glyphs of a CIDFont with Type 1 outlines in the coordinates of its parts.
    float part_unit() const {
        // The first part speaks for the whole CIDFont. read_matrix() has run by now, so this may
        // be the enlarged copy: a part that had 0.001 in a font without a matrix then gives the
        // unit 1.
        const ps_value part = numbered_entry(get("FDArray"_n), 0);
        const rip_matrix m = font_matrix_entry(ps_is_dict(part) ? part.as<ps_dict>() : nullptr, "FontMatrix"_n)
                                 .value_or(identity_matrix);
        // This is the length of the part's horizontal unit, which holds for rotated matrices too.
        // A length of 0 is replaced by 1, as metrics are multiplied by it.
        const float unit = std::hypot(m.a, m.b);
        return unit > 0 ? unit : 1;
    }

    // The parts of a CIDFont with Type 1 outlines say how its glyphs are painted, in the units of the part.
    void read_paint(font_record* record) const {
        const ps_value part = record->type == font_type::cid_type1 ? numbered_entry(get("FDArray"_n), 0) : ps_no_value;
        // PaintType alone decides where both entries are read. If the first part lacks it,
        // StrokeWidth comes from the font dictionary too, and needs no scaling.
        const bool tells = ps_is_dict(part) && ps_dict_find(part.as<ps_dict>(), "PaintType"_n);
        const ps_dict* source = tells ? part.as<ps_dict>() : dict;
        // Only 2, the stroked outline, is passed on; for other values the record keeps what it
        // began with.
        if (font_int_entry(source, "PaintType"_n, 0) == 2)
            record->paint_type = 2;
        record->stroke_width = font_real_entry(source, "StrokeWidth"_n, 0) * (tells ? record->metrics_unit : 1);
    }

    void read_common(font_record* record) {
        // An entry of another type leaves the slot empty, so later code needs to test only whether
        // there is a value. The record holds a reference of its own to what it takes.
        const auto take = [&](ps_value& slot, ps_value key, ps_type type) {
            if (const ps_value v = get(key); v.is_object(type))
                slot = ps_ref(v);
        };
        take(record->encoding, "Encoding"_n, type_array);
        take(record->char_strings, "CharStrings"_n, type_dict);
        const auto procedure = [&](ps_value& slot, ps_value key) {
            if (const ps_value v = get(key); ps_is_procedure(v))
                slot = ps_ref(v);
        };
        const bool is_truetype = record->type == font_type::truetype || record->type == font_type::cid_truetype;
        // The metrics entries of TrueType fonts count only if a parameter of the interpreter asks
        // for them.
        if (record->type == font_type::type1 || record->type == font_type::cid_type1 ||
            (is_truetype && ctx->params.truetype_metrics)) {
            take(record->metrics, "Metrics"_n, type_dict);
            // VexaMetrics is a substitute and is looked at only if there is no Metrics dictionary.
            if (!record->metrics)
                take(record->metrics, "VexaMetrics"_n, type_dict);
            take(record->metrics2, "Metrics2"_n, type_dict);
            procedure(record->cdevproc, "CDevProc"_n);
            // recognise_cdevproc() and read_paint() both scale by this unit, so it is set before
            // either runs.
            if (record->type == font_type::cid_type1)
                record->metrics_unit = part_unit();
            recognise_cdevproc(record);
        }
        procedure(record->build_char, "BuildChar"_n);
        procedure(record->build_glyph, "BuildGlyph"_n);
        if (record->by_procedure())
            take(record->char_procs, "CharProcs"_n, type_dict);
        if (record->char_procs)
            ctx->fonts->with_char_procs.insert(record);
        int32_t v;
        if (ps_get_int(get("WMode"_n), &v)) {
            // A WMode of 0 is remembered as given. As root it overrules the base fonts in
            // next_character(), and in read_composite() it keeps the CMap from deciding.
            record->has_wmode = true;
            record->vertical = v == 1;
        }
        // This needs metrics_unit, so it can't move above the block for metrics.
        read_paint(record);
        // The page model tells of the fonts that its documents lack.
        record->untold_stand_in = !ctx->dom && get(ps_name_intern(ctx, "Substituted")).is_true();
    }

    // ----- fonts with outlines

    rip_status read_program(font_record* record) {
        if (get("CIDMap"_n) != ps_no_value && record->by_cid())
            if (rip_status status = read_cid_map(record); failed(status))
                return status;
        // Fonts of CFF font sets hold their program's record under /CFF, and so do their copies.
        const ps_value set = get("CFF"_n);
        if (set.is_object(type_font))
            record->unit = set.as<font_record>()->unit;
        // A CFF record is enough to choose this way, whatever the FontType is, so CIDFonts from
        // CFF sets come here too.
        if (set.is_object(type_font) || record->type == font_type::type1)
            return charstring_program_of(ctx, dict, record->program);
        if (record->type == font_type::cid_type1)
            return cid_program_of(ctx, dict, record->program);
        const rip_status status = type42_program_of(ctx, dict, record->program);
        // One em is 1 in text space: with 2048 units per em this is 1/2048. The program exists
        // only after a success, hence the test.
        if (!failed(status))
            record->unit = 1 / record->program->units_per_em();
        return status;
    }

    rip_status read_cid_map(font_record* record) {
        const ps_value map = get("CIDMap"_n);
        const int32_t width = font_int_entry(dict, "GDBytes"_n, 2);
        const bool has_bytes = ps_is_string(map) || ps_is_array(map);
        // GDBytes matters only for maps made of strings, where an entry has 1 to 4 bytes. An
        // integer or a dictionary needs no width.
        if (has_bytes ? width < 1 || width > 4 : !map.is_int() && !ps_is_dict(map))
            return record->type == font_type::cid_truetype ? rip_status::invalidfont : rip_status::ok;
        record->cid_map = ps_ref(map);
        record->cid_map_width = static_cast<uint8_t>(width);
        return rip_status::ok;
    }

    // Fonts that fill the outlines of one program have the same masks, whatever their encodings and metrics are.
    static void share_cached_glyphs(font_record* record) {
        // Stroked glyphs also depend on StrokeWidth, so fonts of this kind keep a serial of their
        // own.
        if (record->paint_type == 2)
            return;
        // The first font gives its serial to the program and later ones take it over: if the first
        // has 12, one made with 15 on the same program becomes 12. A serial of 0 means that the
        // program has none yet.
        if (!record->program->serial)
            record->program->serial = record->serial;
        record->serial = record->program->serial;
    }

    // ----- fonts made of others

    // Only the root has a state of shifts or double escapes, and only fonts with escapes pass escapes on.
    static bool may_nest(int32_t map_type, const composite_record* inner) {
        // Types 7 and 8 can't be descendants at all, and type 3 only below type 3 or 7. Base fonts
        // count as 0 and fit everywhere.
        const int32_t own = inner ? inner->map_type : 0;
        return own != 7 && own != 8 && (own != 3 || map_type == 3 || map_type == 7);
    }

    // A copy of a scaled font has scaled composite descendants, but its own matrix already accounts for that.
    rip_status unscale_descendants() {
        const ps_dict* original = font_dict_entry(dict, "OrigFont"_n);
        const ps_value own = get("FDepVector"_n), first = font_entry(original, "FDepVector"_n);
        // Only a second array of the same length can be a scaled copy. If the two are one and the
        // same, there is nothing to undo.
        if (!ps_is_array(own) || !ps_is_array(first) || own == first ||
            own.as<ps_array>()->length != first.as<ps_array>()->length)
            return rip_status::ok;
        const auto same_font = [](ps_value a, ps_value b) {
            const auto record = [](ps_value v) {
                return ps_is_dict(v) && font_of_dict(v.as<ps_dict>()) ? font_of_dict(v.as<ps_dict>())->record : nullptr;
            };
            // Composite descendants match if they share a record, since scaling changes the matrix
            // and not the record. Base fonts must be the very same dictionary.
            return a == b || (record(a) && record(a)->composite && record(a) == record(b));
        };
        // A single descendant that differs means that the program has chosen fonts of its own, and
        // its vector then stays.
        if (!std::ranges::equal(*own.as<ps_array>(), *first.as<ps_array>(), same_font))
            return rip_status::ok;
        return ps_dict_give(ctx, dict, "FDepVector"_n, ps_ref(first));
    }

    rip_status read_composite(font_record* record) {
        // This may replace FDepVector, so it has to run before the entry is read below.
        if (rip_status status = unscale_descendants(); failed(status))
            return status;
        const ps_value fonts = get("FDepVector"_n), choice = get("Encoding"_n);
        int32_t map_type;
        if (!ps_get_int(get("FMapType"_n), &map_type) || map_type < 2 || map_type > 9 || !ps_is_array(fonts) ||
            !ps_is_array(choice))
            return rip_status::invalidfont;
        // The record owns this at once, so the early returns below need no cleanup: make() drops
        // the record.
        auto* composite = record->composite = new composite_record{};
        composite->map_type = map_type;
        composite->descendants = fonts.as<ps_array>();
        ps_ref(composite->descendants);
        // Descendants must already be defined as fonts, which is why a composite font is defined
        // last.
        for (ps_value v : *composite->descendants)
            if (!ps_is_dict(v) || !font_of_dict(v.as<ps_dict>()) ||
                !may_nest(map_type, font_of_dict(v.as<ps_dict>())->record->composite))
                return rip_status::invalidfont;
        // Several numbers may lead to one font: with Encoding [0 0 1], number 2 picks entry 1 of
        // FDepVector. Because the range is checked here, descendant() can use the result as an
        // index directly.
        for (ps_value v : *choice.as<ps_array>()) {
            int32_t number;
            if (!ps_get_int(v, &number) || number < 0 ||
                static_cast<uint32_t>(number) >= composite->descendants->length)
                return rip_status::invalidfont;
            composite->fonts.push_back(number);
        }
        if (map_type == 9) {
            const ps_value map = get("CMap"_n);
            // The dictionary must stand for a CMap that has been defined; one that merely looks
            // like it is refused.
            const ps_object* known = ps_is_dict(map) ? map.as<ps_dict>()->represents : nullptr;
            if (!known || known->type != type_cmap)
                return rip_status::invalidfont;
            composite->codes = *static_cast<const cmap_record*>(known)->map;
            // The CMap's writing mode applies only if the font dictionary has no WMode of its own.
            if (!record->has_wmode && composite->codes) {
                record->has_wmode = composite->codes->has_wmode;
                record->vertical = composite->codes->vertical;
            }
            return rip_status::ok;
        }
        // A missing entry keeps the default that the slot holds, while one that isn't an integer
        // makes the font invalid.
        const auto byte = [&](ps_value key, uint8_t& slot) {
            slot = static_cast<uint8_t>(font_int_entry(dict, key, slot));
            return get(key) == ps_no_value || get(key).is_int();
        };
        if (!byte("EscChar"_n, composite->escape) || !byte("ShiftOut"_n, composite->shift_out) ||
            !byte("ShiftIn"_n, composite->shift_in))
            return rip_status::invalidfont;
        // The bytes are copied, so later changes to the string don't reach the font. Only type 6
        // can't do without them.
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
        // The directory may be closed to writing for programs, so it is opened for this one entry.
        // The old attributes come back whether or not the entry could be stored.
        const uint32_t before = directory->attributes;
        directory->attributes |= attr_write;
        const rip_status status = ps_dict_give(ctx, directory, key, ps_ref(ps_value(dict)));
        directory->attributes = before;
        return status;
    };
    if (rip_status status = put(ctx->font_directory); failed(status))
        return status;
    // In global mode the font goes into both directories, so that it is also found after a return
    // to local mode.
    const ps_value all = ps_dict_get(ctx->systemdict, "GlobalFontDirectory"_n);
    return ctx->vm_mode && ps_is_dict(all) ? put(all.as<ps_dict>()) : rip_status::ok;
}

// OrigFont leads from a scaled font to the one that it was made from, and from that one to itself. A dictionary that
// held itself would stay until the next restore, so a twin takes its place.
rip_status name_original(rip_context* ctx, ps_dict* dict, font_record* record, const rip_matrix& matrix) {
    // A ScaleMatrix other than the identity together with an OrigFont marks a scaled font, whose
    // link already leads to the right place.
    const rip_matrix scale = font_matrix_entry(dict, "ScaleMatrix"_n).value_or(identity_matrix);
    if (!mtx_is_identity(scale) && font_dict_entry(dict, "OrigFont"_n))
        return rip_status::ok;
    ps_dict* twin = ps_dict_new(ctx, dict->count + 1, dict->attributes & attr_global);
    const ps_holder held(ctx, twin);
    if (!twin)
        return rip_status::VMerror;
    // An inherited link has to go before the copy is made, or the twin would carry it on to
    // another font.
    ps_dict_remove(ctx, dict, "OrigFont"_n);
    if (rip_status status = ps_dict_copy_into(ctx, dict, twin); failed(status))
        return status;
    // The twin shares the record and gets an instance of its own. It becomes a font before it is
    // linked, so OrigFont leads to something that can be used.
    if (rip_status status = font_attach(ctx, twin, record, matrix); failed(status))
        return status;
    return ps_dict_give(ctx, dict, "OrigFont"_n, ps_ref(ps_value(twin)));
}

// What every font has, whether its program says so or not.
rip_status complete_entries(rip_context* ctx, ps_value key, ps_dict* dict, const font_record* record) {
    rip_status status = rip_status::ok;
    entry_writer font(ctx, dict, status);
    // CIDFonts are chosen by CIDFontType, so their FontType is written to agree with the type that
    // was read.
    if (record->by_cid())
        font.integer("FontType"_n, static_cast<int>(record->type));
    ps_value name = ps_dict_get(dict, "FontName"_n);
    const bool is_named = name != ps_no_value;
    if (!is_named)
        name = ps_dict_get(dict, "CIDFontName"_n);
    // A name given as a string is converted and written back. If there is no usable name, the key
    // of definefont serves instead.
    const bool is_text = ps_is_string(name);
    if (is_text)
        name = ps_to_name(ctx, name);
    else if (!name.is_name())
        name = key;
    if (is_text || !is_named)
        font.put("FontName"_n, ps_ref(name));
    // With a WeightVector the name depends on the weights, so it is made anew even if a copied
    // dictionary brings an old one.
    if (record->type == font_type::type1 && ps_dict_find(dict, "WeightVector"_n))
        font.put("SubstFontName"_n, font_weight_name(ctx, name, dict));
    else if (!ps_dict_find(dict, "SubstFontName"_n))
        font.put("SubstFontName"_n, ps_ref(name));
    if (!font_matrix_entry(dict, "ScaleMatrix"_n))
        if (ps_array* plain = font.array("ScaleMatrix"_n, 6))
            for (uint32_t i = 0; i < 6; ++i)
                plain->items[i] = ps_value::of_int(i == 0 || i == 3);
    return status;
}

} // namespace

// Turns a dictionary into a font: afterwards it has an FID, stands for a font_instance and is
// closed to writing. Entries that are still to be added must therefore go in before this call.
rip_status font_attach(rip_context* ctx, ps_dict* dict, font_record* record, const rip_matrix& matrix) {
    ps_owner font(ctx, vm_new<font_instance>(ctx, type_font_id, dict->attributes & attr_global));
    if (!font)
        return rip_status::VMerror;
    // The instance gets its own reference to the record, and the caller keeps the one it had.
    ps_ref(record);
    font->record = record;
    font->matrix = matrix;
    RETURN_IF_FAILED(ps_dict_give(ctx, dict, "FID"_n, ps_ref(ps_value(font.get()))));
    // Two references to the instance exist, one in FID and one here. Until release() the owner
    // frees its share if storing the FID fails.
    ps_unref(ctx, std::exchange(dict->represents, font.release()));
    dict->attributes &= ~uint32_t{attr_write};
    return rip_status::ok;
}

rip_status font_define(rip_context* ctx, ps_value key, ps_dict* dict) {
    // A global directory must not lead to a local dictionary, which could vanish at a restore.
    if (!dict->readable() || (ctx->vm_mode && !dict->global()))
        return rip_status::invalidaccess;
    // A dictionary that is already a font is only entered under the new key; its record stays as
    // it is.
    if (font_of_dict(dict))
        return enter(ctx, key, dict);
    const uint32_t before = dict->attributes;
    // complete_entries() and name_original() write to the dictionary as well, so it is opened for
    // the whole definition. Success ends with font_attach() closing it, failure with the old
    // attributes.
    dict->attributes |= attr_write;
    font_definer definer(ctx, dict);
    font_type type;
    rip_matrix matrix;
    font_record* record = definer.make(type, matrix);
    // make() hands over one reference, which ends with this function. The instances made below
    // hold their own.
    const ps_holder held(ctx, record);
    rip_status status = record ? complete_entries(ctx, key, dict, record) : definer.error;
    // The order matters: the twin copies the entries completed before it, and font_attach() comes
    // last because it takes away the right to write.
    if (!failed(status))
        status = name_original(ctx, dict, record, matrix);
    if (!failed(status))
        status = font_attach(ctx, dict, record, matrix);
    if (failed(status)) {
        dict->attributes = before;
        return status;
    }
    return enter(ctx, key, dict);
}

bool font_is_embedded(const ps_dict* font) {
    if (const ps_value said = ps_dict_get(font, "Embedded"_n); said.is_bool())
        return said.is_true();
    const font_instance* defined = font_of_dict(font);
    // Fonts without a program, such as those drawn by procedures, count as embedded: their
    // description is in the dictionary itself.
    return !defined || !defined->record->program || defined->record->program->from_job;
}

bool font_glyph_is_renamed(rip_context* ctx, const font_record& record, ps_value name, uint32_t glyph) {
    // Programs of another kind know no names here, and a null program gives a null face too. Both
    // count as not renamed.
    auto* face = dynamic_cast<face_program*>(record.program);
    const uint32_t own = face && name.is_name() ? face->glyph_named(ps_name_chars(ctx, name)) : 0;
    // 0 means that the face has no glyph of this name, so there is nothing to compare with.
    return own != 0 && own != glyph;
}

bool font_is_base35(std::string_view name) {
    constexpr std::string_view names[] = {"AvantGarde-Book",
                                          "AvantGarde-BookOblique",
                                          "AvantGarde-Demi",
                                          "AvantGarde-DemiOblique",
                                          "Bookman-Demi",
                                          "Bookman-DemiItalic",
                                          "Bookman-Light",
                                          "Bookman-LightItalic",
                                          "Courier",
                                          "Courier-Bold",
                                          "Courier-BoldOblique",
                                          "Courier-Oblique",
                                          "Helvetica",
                                          "Helvetica-Bold",
                                          "Helvetica-BoldOblique",
                                          "Helvetica-Narrow",
                                          "Helvetica-Narrow-Bold",
                                          "Helvetica-Narrow-BoldOblique",
                                          "Helvetica-Narrow-Oblique",
                                          "Helvetica-Oblique",
                                          "NewCenturySchlbk-Bold",
                                          "NewCenturySchlbk-BoldItalic",
                                          "NewCenturySchlbk-Italic",
                                          "NewCenturySchlbk-Roman",
                                          "Palatino-Bold",
                                          "Palatino-BoldItalic",
                                          "Palatino-Italic",
                                          "Palatino-Roman",
                                          "Symbol",
                                          "Times-Bold",
                                          "Times-BoldItalic",
                                          "Times-Italic",
                                          "Times-Roman",
                                          "ZapfChancery-MediumItalic",
                                          "ZapfDingbats"};
    // The binary search needs the list in byte order, where a hyphen comes before letters and a
    // prefix before longer names. A name added out of order could hide itself or others.
    return std::ranges::binary_search(names, name);
}

rip_status font_set_current(rip_context* ctx, ps_dict* dict) {
    if (!font_of_dict(dict))
        return rip_status::invalidfont;
    gstate* gs = ctx->gs;
    if (gs->font == dict)
        return rip_status::ok;
    // The new font is referenced before the old one is released, since the old one may hold the
    // only other reference to it, for example as a descendant.
    ps_ref(dict);
    ps_unref(ctx, std::exchange(gs->font, dict));
    // The scaled font was made for the previous font, so it is dropped along with it.
    ps_unref(ctx, std::exchange(gs->scaled_font, nullptr));
    const rip_status status = send_font(ctx, reason_setup);
    return accepted(status);
}

} // namespace rip
