// The Glyphs element. The node itself interprets the indices.
#include "drunvexa/xpsin/nodecontext.h"
#include "drunvexa/xpsin/resources.h"

#include "common/support/glyphsclusters.h"
#include "controller/attempt.h"
#include "controller/hostservices.h"
#include "dom/resources/domfont.h"
#include "dom/nodes/domglyphs.h"

#include <algorithm>
#include <cstring>

namespace DIZ {

namespace {

// The level is written before it is checked, so it counts only if the result is true: 300 would be
// stored as 44, but is refused.
bool attr_bidi_level(const char* text, uint8_t& level) {
    constexpr long deepest = 61;
    const long number = std::strtol(text, nullptr, 10);
    level = uint8_t(number);
    return number >= 0 && number <= deepest;
}

// The names must stand in the order of eStyleSimulation, because their place gives the value.
bool attr_style_simulations(const char* text, IDOMGlyphs::eStyleSimulation& style) {
    return attr_one_of(text, {"None", "ItalicSimulation", "BoldSimulation", "BoldItalicSimulation"}, style);
}

// "{}" escapes a text that begins with a brace.
bool attr_unicode_string(const char* text, CEDLWString& value) {
    return attr_wide_string(std::string_view(text).starts_with("{}") ? text + 2 : text, value);
}

// Takes the text as it is. Indices are checked later, by hasSoundIndices, when the characters are
// known as well.
bool attr_string(const char* text, CEDLString& value) {
    value = text;
    return true;
}

// Every entry must name its glyph or stand for one character.
bool hasSoundIndices(const IDOMGlyphs::Data& data) {
    // Nearly all runs have at most one entry for each character, which needs no closer look.
    const auto characters =
        std::ranges::count_if(data.unicodeString, [](char16_t unit) { return (unit & 0xfc00) != 0xdc00; });
    // The second half of a surrogate pair is not counted, so a pair is one character. Separators
    // number one less than entries: "1;2;3" for "abc" has 2, fewer than 3 characters, and passes
    // at once, while "1;2;3;" has 3 and is looked at closely. A parenthesis opens a cluster and
    // calls for the closer look too.
    if (data.indices.find('(') == data.indices.npos && std::ranges::count(data.indices, ';') < characters)
        return true;
    try {
        const shared_ptr<IGlyphsClusters> clusters = IGlyphsClusters::create(data.unicodeString, data.indices, true);
        for (uint32_t i = 0; i < clusters->getCount(); ++i) {
            const CGlyphsCluster& cluster = clusters->getCluster(i);
            // An entry without an index takes its glyph from its character. That works only where
            // one character stands against one glyph; in a cluster of two characters the glyph
            // would be undefined.
            const bool isOneCharacter = cluster.codePoints.size() == 1 && cluster.glyphs.size() == 1;
            if (!isOneCharacter &&
                std::ranges::any_of(cluster.glyphs, [](const CIndicesGlyph& glyph) { return !glyph.index; }))
                return false;
        }
        return true;
    } catch (const IEDLError& error) {
        // Only an error about the indices makes them unsound. A fatal one has to reach the caller.
        if (isFatal(error))
            throw;
        return false;
    }
}

// A damaged font leaves `data.font` null, and the text is left out.
class CGlyphsContext : public CNodeContext<IDOMGlyphs> {
public:
    using CNodeContext::CNodeContext;
    shared_ptr<IEDLObject> finish(CXPSProcessor& processor) override {
        return data.font ? CNodeContext::finish(processor) : nullptr;
    }
};

// The fragment chooses a face of a font collection.
void loadFont(const char* uri, CXPSProcessor& processor, IDOMGlyphs::Data& data) {
    // "font.ttc#1" chooses face 1. Without a fragment, or with one that is no such number, the
    // face index stays as it was.
    const char* fragment = std::strchr(uri, '#');
    if (int32_t face = 0; fragment && attr_positive_int(fragment + 1, face))
        data.fontFaceIndex = uint32_t(face);
    data.font = processor.job.resources.getFont(xpsResolvePartName(processor.getPartName(), uri), data.fontFaceIndex);
    if (data.font)
        return;
    // There is no usable font, so this finds out why. If the part loads as a font object, it
    // exists but can't be used, and the text is left out with a loss reported. Otherwise the
    // resource is missing, which is an error.
    if (!dynamicCast<IDOMFont>(load_part_object(uri, processor))) {
        dizDebugMessagef("DIZ::xps_Glyphs_Start", "xps_in: unknown font %s encountered", uri);
        throwError(errMissingResource, uri);
    }
    reportLoss(lossOfLook, "text without a usable font");
}

XPSContext startGlyphs(CXPSProcessor& processor, CAttributeReader& attributes) {
    const XPSNames& names = xpsNames();
    static const DizChildRules rules{
        .sequence = {names.Glyphs_RenderTransform, names.Glyphs_Clip, names.Glyphs_OpacityMask, names.Glyphs_Fill}};
    auto run = std::make_unique<CGlyphsContext>(rules, processor.make<IDOMGlyphs>(classid::CDOMGlyphs));
    IDOMGlyphs::Data& data = run->data;
    attributes.optional(names.BidiLevel, attr_bidi_level, data.bidiLevel);
    attributes.optional(names.IsSideways, attr_boolean, data.sideways);
    attributes.optional(names.StyleSimulations, attr_style_simulations, data.styleSimulations);
    attributes.required(names.FontRenderingEmSize, attr_double_non_negative, data.fontRenderingEmSize);
    attributes.required(names.OriginX, attr_double, data.originX);
    attributes.required(names.OriginY, attr_double, data.originY);
    attributes.optional(names.UnicodeString, attr_unicode_string, data.unicodeString);
    attributes.optional(names.Indices, attr_string, data.indices);
    attributes.optional(names.CaretStops, attr_string, data.caretStops);
    attributes.optional(names.DeviceFontName, attr_wide_string, data.deviceFontName);
    const char* font = attributes.requiredText(names.FontUri);
    const char* fill = attributes.text(names.Fill);
    if (!run->finishAttributes(processor, attributes))
        return nullptr;
    // The check needs the characters and the indices together, so it waits until both attributes
    // are read.
    if (!hasSoundIndices(data)) {
        // Some writers end the list with empty entries that stand for no character.
        data.indices.resize(data.indices.find_last_not_of("; \t\n\r") + 1);
        // The trimmed list gets a second look: "12;15;;" has become "12;15". If nothing but
        // separators was there, npos + 1 is 0 and the list is now empty. A list that is still
        // unsound costs the whole run.
        if (!hasSoundIndices(data))
            return nullptr;
    }

    // The brush and the font come last, so a run that was refused above loads neither.
    if (fill)
        data.fill = convert_brush_str(fill, names.Glyphs, processor, *run);
    loadFont(font, processor, data);
    return run;
}

} // namespace

// Each property element names the field of the run's data that receives its value.
XPSElements glyphsElements() {
    using Data = IDOMGlyphs::Data;
    const XPSNames& names = xpsNames();
    return {
        CXPSProcessor::element<startGlyphs>(names.Glyphs),
        propertyElement<IDOMGlyphs, &Data::renderTransform>(names.Glyphs_RenderTransform),
        propertyElement<IDOMGlyphs, &Data::clip>(names.Glyphs_Clip),
        propertyElement<IDOMGlyphs, &Data::opacityMask>(names.Glyphs_OpacityMask),
        propertyElement<IDOMGlyphs, &Data::fill>(names.Glyphs_Fill),
    };
}

} // namespace DIZ
