// Operators that find, change and choose fonts, and those of the glyph cache.
#include "rip/fonts/installed.h"
#include "rip/fonts/masters.h"
#include "rip/fonts/operators.h"
#include "rip/fonts/program.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/guard.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/stackops.h"
#include "rip/kernel/vm.h"

#include <algorithm>

namespace rip {

namespace {

// Looks the font up in the directories, and gives ps_no_value if it is in none. A CIDFont, which can't show text by
// itself, doesn't count: the font of that name may still have to be loaded.
ps_value find_font(const rip_context* ctx, ps_value key) {
    const ps_value global = ps_dict_get(ctx->systemdict, "GlobalFontDirectory"_n);
    // In global mode both rounds of the loop read the global directory, so a font in local memory
    // isn't found. In local mode font_directory comes first, so a local font hides a global one of
    // the same name.
    for (const ps_value directory : {ctx->vm_mode ? global : ps_value(ctx->font_directory), global}) {
        const ps_value font = ps_dict_get(directory, key);
        if (ps_is_dict(font) && ps_dict_get(font.as<ps_dict>(), "CIDFontType"_n) == ps_no_value)
            return font;
    }
    return ps_no_value;
}

// Stores the font under the key and leaves the font as the result. Until font_define has succeeded
// both operands stay on the stack, so a failing call returns with the stack as it was.
rip_status op_definefont(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    if (!ps_is_dict(*ctx->op))
        return rip_status::typecheck;
    const ps_value key = ps_to_name(ctx, ctx->op[-1]);
    if (key.is_error())
        return key.status();
    if (rip_status status = font_define(ctx, key, ctx->op->as<ps_dict>()); failed(status))
        return status;
    // The font's reference moves from the top slot down to the key's slot. That is why it goes to
    // ps_replace without the ps_ref that op_findfont needs for a font borrowed from a directory.
    const ps_value font = *ctx->op--;
    ps_replace(ctx, *ctx->op, font);
    // The distiller's start-up files look the fonts of drivers up among those of the host.
    const ps_value hook = ctx->distiller ? ps_name_intern(ctx, ".definedfont") : ps_no_value;
    // The hook runs with the font already on the stack as definefont's result. The is_name test
    // covers two cases at once: no distiller, and a name that couldn't be made. In both,
    // definefont ends normally.
    return hook.is_name() && ps_dict_find(ctx->systemdict, hook) ? ps_exec(ctx, hook.executable()) : rip_status::ok;
}

// Runs a procedure of these borrowed elements.
rip_status run_procedure(rip_context* ctx, std::initializer_list<ps_value> elements) {
    ps_array* procedure = ps_array_new(ctx, elements.size(), 0);
    if (!procedure)
        return rip_status::VMerror;
    procedure->attributes |= attr_exec | attr_procedure;
    // The holder drops this function's reference to the array on return, whether or not the
    // procedure succeeds.
    const ps_holder held(ctx, procedure);
    // The array owns what it contains, while the callers pass values that belong to systemdict or
    // are plain names. Each element therefore gets a reference of its own.
    std::ranges::transform(elements, procedure->items, [](ps_value element) { return ps_ref(element); });
    return ps_exec_guarded(ctx, ps_value(procedure));
}

rip_status op_findfont(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    const ps_value key = ps_to_name(ctx, *ctx->op);
    if (key.is_error())
        return key.status();
    // A font from a directory is only borrowed, hence the ps_ref. If there is none, the key stays
    // on the stack as the first operand of findresource, below the category Font that the
    // procedure pushes.
    if (const ps_value font = find_font(ctx, key); font != ps_no_value) {
        ps_replace(ctx, *ctx->op, ps_ref(font));
        return rip_status::ok;
    }
    // The built-in findresource: a job's own may come back to findfont.
    return run_procedure(ctx, {"Font"_n, ps_dict_get(ctx->systemdict, "findresource"_n)});
}

// A scale, or a matrix.
rip_status read_transform(ps_value v, rip_matrix& m) {
    // A number s becomes the matrix s 0 0 s 0 0, so 12 scales both axes by 12. Anything else must
    // be an array of six numbers.
    float scale, numbers[6];
    if (ps_get_float(v, &scale)) {
        m = {scale, 0, 0, scale, 0, 0};
        return rip_status::ok;
    }
    if (!ps_get_float_array(v, numbers, 6))
        return rip_status::typecheck;
    m = {numbers[0], numbers[1], numbers[2], numbers[3], numbers[4], numbers[5]};
    // Access is checked last, since v is known to be an array only here. By then m is filled even
    // if the answer is invalidaccess, so callers must look at the status before they use m.
    return v.object()->readable() ? rip_status::ok : rip_status::invalidaccess;
}

// scalefont 0, makefont 1
rip_status op_transform_font(rip_context* ctx, ps_object* self) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    rip_matrix m;
    // read_transform takes a number as well as a matrix, which selectfont needs. The two operators
    // here are stricter: makefont, variant 1, insists on an array and scalefont refuses one.
    if (!ps_is_dict(ctx->op[-1]) || (operator_variant(self) == 1) != ps_is_array(*ctx->op))
        return rip_status::typecheck;
    if (rip_status status = read_transform(*ctx->op, m); failed(status))
        return status;
    const ps_value font = font_transformed(ctx, ctx->op[-1].as<ps_dict>(), m);
    if (font.is_error())
        return font.status();
    // The matrix or scale goes first, which brings the old font to the top, where the new one
    // replaces it.
    ps_pop(ctx);
    ps_replace(ctx, *ctx->op, font);
    return rip_status::ok;
}

rip_status op_setfont(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ps_is_dict(*ctx->op))
        return rip_status::typecheck;
    const rip_status status = font_set_current(ctx, ctx->op->as<ps_dict>());
    // After a failure the font stays on the stack for the error handler.
    if (!failed(status))
        ps_pop(ctx);
    return status;
}

// Takes the two operands when all went well.
rip_status select_font(rip_context* ctx, ps_value found) {
    rip_matrix m;
    if (!ps_is_dict(found))
        return rip_status::typecheck;
    if (rip_status status = read_transform(*ctx->op, m); failed(status))
        return status;
    // The new font belongs to this function until the holder releases it, on the error paths as
    // well as after font_set_current.
    const ps_holder font(ctx, font_transformed(ctx, found.as<ps_dict>(), m));
    if (font.get().is_error())
        return font.get().status();
    const rip_status status = font_set_current(ctx, font.get().as<ps_dict>());
    // The operands go last, because found may be borrowed from the operand stack itself:
    // op_select_found passes the slot below the top.
    if (!failed(status))
        ps_pop(ctx, 2);
    return status;
}

rip_status op_selectfont(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    const ps_value key = ps_to_name(ctx, ctx->op[-1]);
    if (key.is_error())
        return key.status();
    // A font that is already defined is chosen directly, without running any PostScript code.
    if (const ps_value found = find_font(ctx, key); found != ps_no_value)
        return select_font(ctx, found);
    // The program finds one in its own way.
    const ps_value exch = ps_dict_get(ctx->systemdict, "exch"_n);
    // With name and scale on the stack, the steps give: scale name, scale font, font scale, and
    // then the second half takes both. findfont goes in as an executable name, so it is looked up
    // when the procedure runs and a job's redefinition counts, while exch and selectfoundfont are
    // taken from systemdict.
    return run_procedure(
        ctx, {exch, "findfont"_xn, exch, ps_dict_get(ctx->systemdict, ps_name_find(ctx, "selectfoundfont"))});
}

// font scale-or-matrix selectfoundfont -: the second half of selectfont
rip_status op_select_found(rip_context* ctx, ps_object*) {
    return ps_has_operands(ctx, 2) ? select_font(ctx, ctx->op[-1]) : rip_status::stackunderflow;
}

rip_status op_currentfont(rip_context* ctx, ps_object*) {
    const ps_dict* font = ctx->gs->font;
    // Before any font is set the result is null, not an error.
    return ps_push_ref(ctx, font ? ps_value(font) : ps_null);
}

rip_status op_undefinefont(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    const ps_value key = ps_to_name(ctx, *ctx->op);
    if (key.is_error())
        return key.status();
    const ps_value all = ps_dict_get(ctx->systemdict, "GlobalFontDirectory"_n);
    // In local mode just font_directory is changed, and a global font of that name stays. In
    // global mode the font leaves both directories. A key that is in neither is no error.
    for (ps_dict* directory : {ctx->font_directory, ctx->vm_mode && ps_is_dict(all) ? all.as<ps_dict>() : nullptr}) {
        if (!directory || !ps_dict_find(directory, key))
            continue;
        // This must come before the removal. If it fails, the key is still on the stack.
        if (rip_status status = vm_dict_prepare_write(ctx, directory); failed(status))
            return status;
        ps_dict_remove(ctx, directory, key);
    }
    ps_pop(ctx);
    return rip_status::ok;
}

// ----- what Type 1 font programs look for

rip_status op_refuse(rip_context*, ps_object*) { return rip_status::invalidaccess; }

rip_status op_internaldict(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ctx->op->is_int() || ctx->op->integer() != 1183615869)
        return rip_status::invalidaccess;
    // The dictionary is made at the first call and kept in systemdict under this name, so later
    // calls return the same one with whatever programs have stored in it.
    ps_value known = ps_dict_get(ctx->systemdict, "##internaldict"_n);
    if (!ps_is_dict(known)) {
        ps_dict* dict = ps_dict_new(ctx, 32, attr_global);
        if (!dict)
            return rip_status::VMerror;
        // If one of the entries can't be made, the holder frees the half-filled dictionary.
        // Nothing has been stored by then, so the next call starts again.
        const ps_holder held(ctx, dict);
        for (const char* name : {"startlock", "FlxProc"})
            if (rip_status status = ps_def_op_in(ctx, name, op_refuse, -1, dict); failed(status))
                return status;
        if (rip_status status = ps_def_op_in(ctx, "setweightvector", op_setweightvector, -1, dict); failed(status))
            return status;
        if (rip_status status = ps_dict_put_raw(ctx, dict, "StemSnapLength"_n, ps_value::of_int(12)); failed(status))
            return status;
        // systemdict gets a reference of its own. It keeps the dictionary alive when the holder
        // gives up its reference at the end of this block, while known still points there.
        RETURN_IF_FAILED(ps_dict_give(ctx, ctx->systemdict, "##internaldict"_n, ps_ref(ps_value(dict))));
        known = dict;
    }
    *ctx->op = ps_ref(known);
    return rip_status::ok;
}

// ----- the glyph cache

rip_status push_ints(rip_context* ctx, std::initializer_list<int64_t> values) {
    // Room for all the values is made beforehand, so either all of them are pushed or none.
    if (rip_status status = ps_ostack_reserve(ctx, static_cast<int>(values.size())); failed(status))
        return status;
    for (int64_t v : values)
        *++ctx->op = ps_value::of_int(v);
    return rip_status::ok;
}

rip_status op_cachestatus(rip_context* ctx, ps_object*) {
    const font_globals& f = *ctx->fonts;
    return push_ints(ctx, {f.bytes, ctx->system->max_font_cache, static_cast<int64_t>(f.sizes.size()), 128,
                           f.glyph_count, 0, ctx->params.max_font_item});
}

rip_status op_setcachelimit(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    int32_t limit;
    if (!ps_get_int(*ctx->op, &limit))
        return rip_status::typecheck;
    // The limit for one glyph is kept between 0 and the size of the whole cache. A negative
    // operand therefore becomes 0 and not a rangecheck.
    ctx->params.max_font_item = std::clamp(limit, 0, ctx->system->max_font_cache);
    ps_pop(ctx);
    return rip_status::ok;
}

rip_status op_setcacheparams(rip_context* ctx, ps_object*) {
    const int n = ps_count_to_mark(ctx);
    if (n < 0)
        return rip_status::unmatchedmark;
    int32_t &largest = ctx->params.max_font_item, &smallest_packed = ctx->params.min_font_compress,
            &cache_size = ctx->system->max_font_cache;
    // The current settings serve as defaults, so with fewer than three operands the missing ones
    // keep their values. With a mark and one number, for example, just the largest item size
    // changes.
    int32_t values[] = {largest, smallest_packed, cache_size}; // from the top down
    // All operands are read before any setting changes, so a typecheck leaves the settings and the
    // stack alone. Operands beyond the third are not looked at, but they are popped.
    for (int i = 0; i < std::min(n, 3); ++i)
        if (!ps_get_int(ctx->op[-i], &values[i]))
            return rip_status::typecheck;
    constexpr int32_t piece = 65536;
    largest = std::clamp(values[0], 0, cache_size);
    smallest_packed = std::max(values[1], 0);
    // The cache size is rounded up to whole pieces: 100000 becomes 131072, which is two of them.
    // The upper bound of 1 << 30 keeps the sum within 32 bits.
    cache_size = (std::clamp(values[2], piece, 1 << 30) + piece - 1) / piece * piece;
    // One more than n, for the mark.
    ps_pop(ctx, n + 1);
    return rip_status::ok;
}

rip_status op_currentcacheparams(rip_context* ctx, ps_object*) {
    if (rip_status status = ps_push(ctx, ps_mark); failed(status))
        return status;
    // The order is that of the operands of setcacheparams, with the largest item size on top, so
    // that a program can save the settings and give them back.
    return push_ints(ctx, {ctx->system->max_font_cache, ctx->params.min_font_compress, ctx->params.max_font_item});
}

// Returns what the FontDescriptor of a font dictionary tells.
font_description described_font(rip_context* ctx, const ps_dict* font) {
    const ps_dict* descriptor = font_dict_entry(font, "FontDescriptor"_n);
    // An entry that is missing counts as 0.
    const auto number = [&](ps_value key) { return font_real_entry(descriptor, key, 0); };
    font_description wanted{font_text_entry(ctx, descriptor, "FontName"_n), font_int_entry(descriptor, "Flags"_n, 0)};
    if (wanted.name.empty())
        wanted.name = font_text_entry(ctx, font, "BaseFont"_n);
    wanted.stem_v = number("StemV"_n);
    wanted.stem_h = number("StemH"_n);
    wanted.weight = number("FontWeight"_n);
    wanted.italic_angle = number("ItalicAngle"_n);
    // Both heights below are judged against the ascent, so it is read first.
    const float ascent = number("Ascent"_n);
    // When the font dictionary has a true PDFWriter entry, its cap height is not used and counts
    // as unknown. The x-height still is.
    const bool distrusts = font_entry(font, "PDFWriter"_n).is_true();
    wanted.cap_height = distrusts ? 0 : wanted.believed_height(number("CapHeight"_n), ascent);
    wanted.x_height = wanted.believed_height(number("XHeight"_n), ascent);
    return wanted;
}

// name .emulation name, or string: the font that looks like the missing one, or the CFF data of a new one. A font
// dictionary may describe the missing font instead.
rip_status op_emulation(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ctx->op->is_name() && !ps_is_dict(*ctx->op))
        return rip_status::typecheck;
    const substitute_faces found = substitute_font(ctx,
                                                   ctx->op->is_name() ? font_description{ps_name_chars(ctx, *ctx->op)}
                                                                      : described_font(ctx, ctx->op->as<ps_dict>()),
                                                   true);
    if (!found)
        return rip_status::invalidfont;
    const ps_value name = ps_name_intern(ctx, found.drawn->name());
    if (name.is_error())
        return name.status();
    // The answer is a name if the drawn face is the known one itself or the program already has a
    // font of that name. Only otherwise are the font's data copied into a new string.
    if (found.drawn == found.known || find_font(ctx, name) != ps_no_value) {
        ps_replace(ctx, *ctx->op, name);
        return rip_status::ok;
    }
    ps_string* data = ps_string_new(ctx, found.drawn->data().size(), attr_global);
    if (!data)
        return rip_status::VMerror;
    std::ranges::copy(found.drawn->data(), data->bytes);
    ps_replace(ctx, *ctx->op, data);
    return rip_status::ok;
}

} // namespace

// The third field is what operator_variant returns, by which op_transform_font tells its two
// operators apart. selectfoundfont has to stay in this table, since op_selectfont fetches it from
// systemdict by name. The empty row marks the end.
const operator_row font_operators[] = {
    {"definefont", op_definefont},
    {"findfont", op_findfont},
    {"scalefont", op_transform_font, 0},
    {"makefont", op_transform_font, 1},
    {"setfont", op_setfont},
    {"selectfont", op_selectfont},
    {"selectfoundfont", op_select_found},
    {"currentfont", op_currentfont},
    {"undefinefont", op_undefinefont},
    {".emulation", op_emulation},
    {"internaldict", op_internaldict},
    {"cachestatus", op_cachestatus},
    {"setcachelimit", op_setcachelimit},
    {"setcacheparams", op_setcacheparams},
    {"currentcacheparams", op_currentcacheparams},
    {},
};

} // namespace rip
