/*
 * Gives PostScript code operators to find a glyph of the page model and to read its metrics and
 * its coloured flag, and one to load CMaps. VexaDOMLookupGlyph comes first: it searches the fonts
 * that the output keeps and pushes the glyph as an object, which the next two take from the stack.
 * Operands are popped only after they have been accepted, so an error for wrong ones leaves the
 * stack as it was.
 */
#include "drun/domadapter/glyphoperators.h"

#include "drun/domadapter/outputfonts.h"
#include "drun/domadapter/outputstate.h"
#include "drun/domadapter/sdkobject.h"
#include "rip/fonts/cmap.h"
#include "rip/kernel/vm.h"

#include <charconv>

namespace DIZ::domadapter {

using namespace rip;

namespace {

// name identity VexaDOMLookupGlyph glyph. The identity is a font dictionary's InternalFont.
rip_status lookUpGlyph(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 2) || !ps_is_string(*ctx->op) || !ctx->op[-1].is_name())
        return rip_status::typecheck;
    const std::string_view digits = ctx->op->as<ps_string>()->text();
    uint64_t identity = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), identity);
    const CPageContext* page = getPageContext(ctx);
    // Pages without output have no such fonts, so there the operator ends in a typecheck.
    const COutputFont* font = page && page->output ? getOutputFonts(ctx).findByIdentity(identity) : nullptr;
    if (!font)
        return rip_status::typecheck;
    const shared_ptr<IDOMGlyph> glyph = font->findDrawnGlyph(ctx->op[-1]);
    if (!glyph)
        return rip_status::undefined;
    ps_pop(ctx, 2);
    return pushSDKObject(ctx, glyph.get());
}

// The pointer is taken before the pop and keeps the glyph alive after it.
shared_ptr<IDOMGlyph> takeGlyph(rip_context* ctx) {
    const shared_ptr<IDOMGlyph> glyph =
        ps_has_operands(ctx, 1) ? dynamic_cast<IDOMGlyph*>(getSDKObject(*ctx->op)) : nullptr;
    if (glyph)
        ps_pop(ctx);
    return glyph;
}

// glyph VexaDOMGetGlyphMetrics wx wy llx lly urx ury
rip_status getGlyphMetrics(rip_context* ctx, ps_object*) {
    const shared_ptr<IDOMGlyph> glyph = takeGlyph(ctx);
    if (!glyph)
        return rip_status::typecheck;
    // An empty box, as of a space, gives four zeros whatever numbers its Rect holds.
    const Rect box = glyph->getGlyphBounds().isEmpty() ? Rect{0, 0, 0, 0} : glyph->getGlyphBounds();
    // The box goes out as two corners: x 0.1 and width 0.3 give llx 0.1 and urx 0.4.
    for (const double number :
         {glyph->getAdvance(), glyph->getYAdvance(), box.x, box.y, box.x + box.width, box.y + box.height})
        RETURN_IF_FAILED(ps_push(ctx, ps_value::of_real(float(number))));
    return rip_status::ok;
}

// glyph VexaDOMGetGlyphColoredFlag boolean
rip_status getGlyphColoredFlag(rip_context* ctx, ps_object*) {
    const shared_ptr<IDOMGlyph> glyph = takeGlyph(ctx);
    return glyph ? ps_push(ctx, ps_value::of_bool(glyph->isColored())) : rip_status::typecheck;
}

// names VexaEnsureUnicodeCIDMapsLoaded -. The engine keeps the CMaps that it has read; missing ones are skipped.
rip_status ensureUnicodeCIDMapsLoaded(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ps_is_array(*ctx->op))
        return rip_status::typecheck;
    // An element that isn't a name ends the loop with the array still on the stack and the CMaps
    // before it already asked for.
    for (const ps_value name : *ctx->op->as<ps_array>()) {
        if (!name.is_name())
            return rip_status::typecheck;
        code_map_named(ctx, ps_name_chars(ctx, name.literal()));
    }
    ps_pop(ctx);
    return rip_status::ok;
}

} // namespace

rip_status registerGlyphOperators(rip_context* ctx) {
    RETURN_IF_FAILED(ps_def_internal_op(ctx, "VexaDOMLookupGlyph", lookUpGlyph, -1));
    RETURN_IF_FAILED(ps_def_internal_op(ctx, "VexaDOMGetGlyphMetrics", getGlyphMetrics, -1));
    RETURN_IF_FAILED(ps_def_internal_op(ctx, "VexaDOMGetGlyphColoredFlag", getGlyphColoredFlag, -1));
    return ps_def_internal_op(ctx, "VexaEnsureUnicodeCIDMapsLoaded", ensureUnicodeCIDMapsLoaded, -1);
}

} // namespace DIZ::domadapter
