// The Path and Glyphs elements.
#include "drunvexa/xpsout/serializer.h"

#include "drunvexa/xpsout/geometry.h"
#include "drunvexa/xpsout/resources.h"
#include "drunvexa/xpsout/wordgaps.h"

#include "common/libfont/fontlibrary.h"
#include "common/libstroker/stroker.h"
#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/losses.h"
#include "common/support/glyphsclusters.h"
#include "controller/text/textencoding.h"
#include "dom/paint/dombrush.h"
#include "dom/domclone.h"
#include "dom/resources/domfontopentype.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/dompath.h"
#include "dom/documents/domtarget.h"

#include <algorithm>
#include <cmath>

using namespace DIZ;

namespace DrunVexa {

namespace {

// Writes nothing for the first, which is the default, and for a value beyond the last.
void writeChoice(CXMLWriter& xml, std::string_view name, uint32_t value, std::initializer_list<const char*> words) {
    if (value > 0 && value < words.size())
        xml.attribute(name, words.begin()[value]);
}

// A negative cap turns into a huge number through the cast, so writeChoice finds it beyond the
// last word and leaves the attribute out.
void writeCap(CXMLWriter& xml, std::string_view name, int32_t cap) {
    writeChoice(xml, name, uint32_t(cap), {"Flat", "Square", "Round", "Triangle"});
}

// Each character that XML can't hold becomes one space instead of being removed, so the characters
// after it keep the places by which Indices refers to them. A text such as "{0}" comes out as
// "{}{0}". Text that can't be decoded throws.
CEDLString getUnicodeStringText(const CEDLWString& text) {
    CEDLU32String characters;
    if (!dizWideToUtf32(text, characters))
        throwError(errInvalidUnicode, "Failed to decode DIZ unicodeString!");
    std::ranges::replace_if(characters, std::not_fn(isXmlChar), U' ');
    CEDLString utf8;
    dizUtf32ToUtf8(characters, utf8);
    // A brace would start a markup extension.
    return utf8.starts_with('{') ? "{}" + utf8 : utf8;
}

} // namespace

// The matrix in state must already include the path's own render transform, because the width of a
// hairline is worked out from it. serializePath sees to that before it calls this.
void CXPSDOMNodeSerializer::writePen(const IDOMPathNode& path, const CState& state) {
    const bool isHairline = path.getStrokeThickness() == 0 && path.getThinStroke();
    m_hasHairlines |= isHairline;
    const double thickness =
        isHairline ? getSolidHairlineThickness(state.matrix) * state.hairline : path.getStrokeThickness();
    if (path.isDashed()) {
        // Dashes count in thicknesses, but those of a hairline have none to count in.
        const double scale = isHairline ? 1 / thickness : 1;
        // XPS wants pairs of dash and gap, so an odd list is taken twice: 3 1 2 becomes 3 1 2 3 1
        // 2. An even list passes once. For a hairline of thickness 0.25, scale is 4, and a dash of
        // 3 is written as 12, which the reader multiplies by 0.25 to get 3 again.
        std::vector<double> dashes;
        do {
            for (double length : path.getStrokeDashArray())
                dashes.push_back(length * scale);
        } while (dashes.size() % 2);
        m_xml.numbersAttribute("StrokeDashArray", dashes, ' ');
        writeCap(m_xml, "StrokeDashCap", path.getStrokeDashCap());
        // The offset counts in the same unit as the dashes and so needs the same scale, or the
        // pattern would start at the wrong place.
        m_xml.attribute("StrokeDashOffset", path.getStrokeDashOffset() * scale);
    }
    writeCap(m_xml, "StrokeEndLineCap", path.getStrokeEndLineCap());
    writeCap(m_xml, "StrokeStartLineCap", path.getStrokeStartLineCap());
    eLineJoin join = path.getStrokeLineJoin();
    // XPS doesn't bevel a corner beyond the limit but cuts off its tip, which leaves more than a bevel does.
    if (join == eJoinMiter && path.getStrokeMiterStyle() == eMiterBeveled && path.getStrokeMiterLimit() <= 1)
        join = eJoinBevel;
    writeChoice(m_xml, "StrokeLineJoin", uint32_t(join), {"Miter", "Bevel", "Round"});
    // XPS allows no limit below 1, so 0.5 is written as 1. Beveled miters with such a limit have
    // become bevels above and don't get here.
    if (join == eJoinMiter)
        m_xml.attribute("StrokeMiterLimit", std::max(path.getStrokeMiterLimit(), 1.0));
    m_xml.attribute("StrokeThickness", std::abs(thickness));
}

// serializePath uses the geometry without a check, so a path for which this returns false must not
// be passed to it.
bool CXPSDOMNodeSerializer::isWritten(const IDOMPathNode& path) {
    const shared_ptr<IDOMPathGeometry> geometry = path.getGeometry();
    const bool isStroked = bool(path.getStroke());
    // A path that paints nothing may still be the place of a link.
    const bool hasPurpose = isStroked || path.getFill() || path.getTarget() || path.getUserData();
    return hasPurpose && geometry && hasSegments(*geometry, isStroked);
}

// A path may be replaced twice before anything is written: first by an evened-out hairline, then
// by a rounded gradient. Both replacements get the state as it came in, without this path's render
// transform, since they are serialized from the start and apply their own.
void CXPSDOMNodeSerializer::serializePath(const IDOMPathNode& path, CState state) {
    const shared_ptr<IDOMBrush> fill = path.getFill(), stroke = path.getStroke(), mask = path.getOpacityMask();
    const shared_ptr<IDOMPathGeometry> geometry = path.getGeometry(), clip = path.getClip();
    if (const shared_ptr<IDOMNode> even =
            evenOutHairline(m_context.factory, const_cast<IDOMPathNode&>(path), state.matrix,
                            m_visualDepth == 0 && !m_pageArea.isEmpty() ? &m_pageArea : nullptr)) {
        // writePen sets this flag only for a thickness of 0, which the replacement needn't have
        // any more.
        m_hasHairlines = true;
        return serializeNodes({even.get(), state});
    }
    // The result goes through this method again from the top, so makeGradientRound must at some
    // point return null for a path that it has made itself.
    if (const shared_ptr<IDOMPathNode> round = makeGradientRound(const_cast<IDOMPathNode&>(path)))
        return serializePath(*round, state);

    const Matrix transform = path.getRenderTransform();
    // From here on the state belongs to the inside of the path. The pen and the brush properties
    // below rely on that.
    state.matrix = concat(transform, state.matrix);

    m_xml.startElement("Path");
    if (path.getSnapsToDevicePixels())
        m_xml.attribute("SnapsToDevicePixels", "true");
    writeIdentity(path);
    writeLinkAndLanguage(path.getTarget(), path.getLanguage());
    writeAlternativeText(path.getAutomationName(), path.getAutomationHelpText());
    writeMatrixAttribute(m_xml, "RenderTransform", transform);
    writeOpacity(path.getOpacity());
    // These calls write as well as test. A brush that fits into an attribute is written at once,
    // and only a false result leaves it for a property element below. The shared fill is tried
    // first, and its success keeps a second Fill attribute from being written.
    const bool needsFill = fill && !writeSharedFill(*fill, state) && !writeBrushAttribute("Fill", *fill);
    const bool needsStroke = stroke && !writeBrushAttribute("Stroke", *stroke);
    const bool needsClip = clip && !canAbbreviateGeometry(*clip), needsData = !canAbbreviateGeometry(*geometry);
    if (clip && !needsClip)
        writeGeometryAttribute(m_xml, "Clip", *clip);
    if (!needsData)
        writeGeometryAttribute(m_xml, "Data", *geometry);
    if (stroke)
        writePen(path, state);

    // Child elements start here, after which no attribute can be added to Path. They keep the
    // order of the XPS schema: clip, mask, fill, stroke, data.
    if (needsClip)
        writeGeometryProperty(m_xml, "Path.Clip", *clip);
    if (mask)
        writeBrushProperty("Path.OpacityMask", mask, path, state);
    if (needsFill)
        writeBrushProperty("Path.Fill", fill, path, state);
    if (needsStroke)
        writeBrushProperty("Path.Stroke", stroke, path, state);
    if (needsData)
        writeGeometryProperty(m_xml, "Path.Data", *geometry);
    m_xml.endElement();
}

// XPS has no place for Type 1 fonts, in which callers may set text of their own.
void CXPSDOMNodeSerializer::serializeOutlines(IDOMGlyphs& glyphs, CState state) {
    const shared_ptr<IDOMPathNode> letters = attempt([&] { return glyphs.toPathNode(); });
    if (!letters)
        return reportLoss(lossOfLook, "text without a usable font");
    if (const shared_ptr<IDOMNode> text = m_hiddenText.copyFrom(glyphs))
        serializeNodes({text.get(), state});
    // The letters take the place of the glyphs and must carry their link too.
    letters->setTarget(glyphs.getTarget());
    if (!glyphs.isInvisible())
        serializeNodes({letters.get(), state});
}

void CXPSDOMNodeSerializer::serializeGlyphs(const IDOMGlyphs& glyphs, CState state) {
    const shared_ptr<IDOMBrush> fill = glyphs.getFill(), mask = glyphs.getOpacityMask();
    const shared_ptr<IDOMPathGeometry> clip = glyphs.getClip();
    const shared_ptr<IDOMFont> font = glyphs.getFont();
    CEDLWString text = glyphs.getUnicodeString();
    CEDLString indices = glyphs.getIndices();
    if (!fill || (text.empty() && indices.empty()) || (font->getFontType() != eFontOpenType && glyphs.isInvisible()))
        return;
    if (font->getFontType() != eFontOpenType)
        throwError(errFontProcessing);
    // This is kept apart from the state, which stays without the glyphs' transform until the font
    // is settled. The nodes passed on before then bring their own transforms.
    const Matrix toPage = concat(glyphs.getRenderTransform(), state.matrix);
    // Hidden text over the same text already placed there would only double it. Visible text is
    // written regardless.
    if (glyphs.isInvisible() && m_placedTexts.contains(glyphs, toPage))
        return;
    if (glyphs.hasVisibleOverlaps()) {
        const shared_ptr<IDOMGlyphs> copy = cloneObject(const_cast<IDOMGlyphs&>(glyphs), m_context.factory);
        // Getting the copy itself back means that there was nothing to split. Without this
        // comparison such glyphs would be passed to serializeNodes again and again.
        if (const shared_ptr<IDOMNode> parts = copy->splitGlyphs(); parts != copy)
            return serializeNodes({parts.get(), state});
    }
    // The font comes before the element is started, so a failure here leaves no half-written
    // Glyphs behind and another form can still be chosen.
    CEDLString fontURI;
    try {
        fontURI = m_context.resources.addFont(staticCast<IDOMFontOpenType>(font), glyphs.getFontFaceIndex());
    } catch (const IEDLError& error) {
        if (error.getErrorCode() == errRestrictedFont && glyphs.isInvisible()) { // Nobody misses the font.
            if (const shared_ptr<IDOMNode> text = m_hiddenText.copyFrom(const_cast<IDOMGlyphs&>(glyphs)))
                serializeNodes({text.get(), state});
            return;
        }
        // Only a font that can't be processed leads to outlines. Other errors go on to the caller,
        // among them a restricted font of visible text.
        if (error.getErrorCode() != errFontProcessing && error.getErrorCode() != errBadFont)
            throw;
        return serializeOutlines(const_cast<IDOMGlyphs&>(glyphs), state);
    }
    // Text is recorded only once its font has been accepted, so text that left through a branch
    // above isn't noted here.
    m_placedTexts.add(glyphs, toPage);
    // Text and indices are replaced together, because the indices refer to the characters of the
    // text. If filling gives nothing, both stay as they were.
    if (const shared_ptr<IGlyphsClusters> filled =
            attempt([&] { return fillWordGaps(*IFontLibrary::create(m_context.factory), glyphs); }))
        filled->getStrings(text, indices);
    state.matrix = toPage;

    m_xml.startElement("Glyphs");
    m_xml.attribute("FontUri", fontURI);
    m_xml.attribute("OriginX", glyphs.getOriginX());
    m_xml.attribute("OriginY", glyphs.getOriginY());
    m_xml.attribute("FontRenderingEmSize", glyphs.getFontRenderingEmSize());
    writeIdentity(glyphs);
    writeLinkAndLanguage(glyphs.getTarget(), glyphs.getLanguage());
    const bool needsFill = !writeBrushAttribute("Fill", *fill);
    writeMatrixAttribute(m_xml, "RenderTransform", glyphs.getRenderTransform());
    writeOpacity(glyphs.getOpacity());
    const bool needsClip = clip && !canAbbreviateGeometry(*clip);
    if (clip && !needsClip)
        writeGeometryAttribute(m_xml, "Clip", *clip);
    writeChoice(m_xml, "StyleSimulations", glyphs.getStyleSimulations(),
                {"None", "ItalicSimulation", "BoldSimulation", "BoldItalicSimulation"});
    if (glyphs.getBidiLevel() != 0)
        m_xml.attribute("BidiLevel", glyphs.getBidiLevel());
    if (glyphs.isSideways())
        m_xml.attribute("IsSideways", "true");
    if (!text.empty())
        m_xml.attribute("UnicodeString", getUnicodeStringText(text));
    if (!indices.empty())
        m_xml.attribute("Indices", indices);

    // As with Path, the attributes must be complete by now, and the schema wants clip, mask and
    // fill in this order.
    if (needsClip)
        writeGeometryProperty(m_xml, "Glyphs.Clip", *clip);
    if (mask)
        writeBrushProperty("Glyphs.OpacityMask", mask, glyphs, state);
    if (needsFill)
        writeBrushProperty("Glyphs.Fill", fill, glyphs, state);
    m_xml.endElement();
}

} // namespace DrunVexa
