/*
 * Draws pictures for text markup and notes, and makes them the annotations' normal appearances.
 * generateAppearanceStreams chooses a drawing function, which returns a group of nodes with its
 * size, or nothing. The group is wrapped in a form and the form in an appearance, and only then
 * are the old appearances cleared and the new one added. Nodes are marked complete from the inside
 * out, each before it joins its parent.
 */
#include "dom/annotations/domappearances.h"

#include "dom/annotations/appearanceshapes.h"
#include "dom/annotations/domannotation.h"
#include "dom/paint/dombrush.h"
#include "dom/domclassid.h"
#include "dom/domclone.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompath.h"
#include "dom/nodes/domroots.h"

#include "common/pdfobjects/pdfobject.h"
#include "controller/edlclassfactory.h"

namespace DIZ {

shared_ptr<IDOMPathFigure> createPolyLineFigure(IEDLClassFactory* factory, std::span<const Point> points) {
    // The test also protects the subtraction below: with no points, size() - 1 would wrap round to
    // a huge count.
    if (points.size() < 2)
        return nullptr;
    // The first point is the figure's start, so the segment gets only the others. Of three points,
    // the segment holds the second and third.
    const IDOMPolyLineSegment::Points rest(points.data() + 1, uint32_t(points.size() - 1));
    return IDOMPathFigure::create(factory, points.front(), false, true,
                                  {IDOMPolyLineSegment::create(factory, true, rest)});
}

shared_ptr<IDOMBrush> createGraySolidBrush(IEDLClassFactory* factory, float gray) {
    return IDOMSolidColorBrush::create(factory, createDeviceGrayColor(factory, gray));
}

shared_ptr<IDOMColor> createRGBColor(IEDLClassFactory* factory, float red, float green, float blue, float alpha) {
    const float values[] = {red, green, blue};
    const shared_ptr<IDOMColor> color =
        IDOMColor::createFromArray(factory, IDOMColorSpaceDeviceRGB::create(factory), 1, values);
    // The array holds only the three colour components, so alpha has to be set separately.
    color->setAlpha(alpha);
    return color;
}

shared_ptr<IDOMBrush> createRGBSolidBrush(IEDLClassFactory* factory, float red, float green, float blue, float alpha) {
    return IDOMSolidColorBrush::create(factory, createRGBColor(factory, red, green, blue, alpha));
}

namespace {

// The content's space begins at the annotation's top left corner.
struct CPicture {
    shared_ptr<IDOMGroup> content; // It is null if there is nothing to draw.
    double width = 0, height = 0;
};

void appendComplete(IDOMNode& parent, const shared_ptr<IDOMNode>& child) {
    child->markComplete();
    parent.appendChild(child);
}

// The three components are only a fallback for an annotation without a colour. Its own colour goes
// into the brush uncloned, so nothing may alter it through the brush.
shared_ptr<IDOMBrush> brushOf(const IDOMAnnotation& annotation, float red, float green, float blue) {
    IEDLClassFactory* const factory = annotation.getClassFactory();
    if (annotation.getColor())
        return IDOMSolidColorBrush::create(factory, annotation.getColor());
    return createRGBSolidBrush(factory, red, green, blue, 1);
}

// Works on a copy, so the markup keeps its corners. With the rectangle at (100, 200), a corner at
// (130, 210) becomes (30, 10).
std::vector<CAnnotationQuad> getOwnQuads(const IDOMAnnotationTextMarkup& markup) {
    std::vector<CAnnotationQuad> quads(markup.getQuads().begin(), markup.getQuads().end());
    for (CAnnotationQuad& quad : quads) {
        for (Point& corner : quad)
            corner = {corner.x - markup.getRect().x, corner.y - markup.getRect().y};
    }
    return quads;
}

// The colour's alpha becomes the group's opacity, so that quadrilaterals which overlap aren't darker there.
shared_ptr<IDOMNode> drawHighlight(const IDOMAnnotationTextMarkup& markup) {
    IEDLClassFactory* const factory = markup.getClassFactory();
    std::vector<std::vector<Point>> outlines;
    for (const CAnnotationQuad& quad : getOwnQuads(markup))
        outlines.push_back(CTextQuad(quad).getOutline());

    // The alpha is overwritten below, so the markup's own colour is cloned first. Otherwise
    // drawing would change the annotation.
    const shared_ptr<IDOMColor> color =
        markup.getColor() ? cloneObject(*markup.getColor(), factory) : createRGBColor(factory, 1, 1, 0, 1);
    // Must be read before the next line resets it. Two overlapping areas, each with alpha 0.5,
    // would cover 0.75 together. Drawn opaque in a group of opacity 0.5, they stay at 0.5.
    const float opacity = color->getAlpha();
    color->setAlpha(1);

    const shared_ptr<IDOMGroup> group = IDOMTransparencyGroup::create(factory, Matrix(), nullptr, opacity, nullptr,
                                                                      eBlendMultiply, nullptr, false, false);
    appendComplete(*group, IDOMPathNode::create(factory, createPolylines(factory, outlines, true),
                                                IDOMSolidColorBrush::create(factory, color)));
    return group;
}

CPicture drawTextMarkup(const IDOMAnnotationTextMarkup& markup) {
    IEDLClassFactory* const factory = markup.getClassFactory();
    // An empty picture makes generateAppearanceStreams return early, so the existing appearances
    // survive.
    if (markup.getRect().isEmpty() || markup.getQuads().empty() || markup.getType() == eAnnotationSquiggly)
        return {};
    const CPicture picture{IDOMGroup::create(factory), markup.getRect().width, markup.getRect().height};
    if (markup.getType() == eAnnotationHighlight) {
        appendComplete(*picture.content, drawHighlight(markup));
        return picture;
    }
    // Both are fractions of the text's height.
    constexpr double thickness = 1.0 / 16;
    // That is 0.4375 for strike-out and 0.0625 otherwise. For text 16 high, the line is at 7 or 1
    // and is 1 thick.
    const double level = markup.getType() == eAnnotationStrikeOut ? 0.5 - thickness : thickness;
    for (const CAnnotationQuad& quad : getOwnQuads(markup)) {
        const CTextQuad text(quad);
        appendComplete(*picture.content,
                       IDOMPathNode::createStroked(factory, createPolyline(factory, text.getLineAcross(level)),
                                                   brushOf(markup, 1, 0, 0), Matrix(), nullptr,
                                                   text.getHeight() * thickness));
    }
    return picture;
}

// Draws a sheet with a folded corner and three lines, over its shadow. The figures are in points, with y upwards.
CPicture drawNote(const IDOMAnnotation& note) {
    IEDLClassFactory* const factory = note.getClassFactory();
    using Figures = std::vector<std::vector<Point>>;
    const Figures shadow{{{2.0938, 18.2158}, {2.0938, 0.5}, {12.0962, 0.5}, {17.1577, 5.5615}, {17.1577, 18.2158}}};
    const Figures sheet{{{0.5, 19.8096}, {0.5, 2.0938}, {10.5024, 2.0938}, {15.564, 7.1553}, {15.564, 19.8096}}};
    const Figures lines{{{10.46, 2.1338}, {10.46, 7.167}, {15.5225, 7.208}},
                        {{4.0537, 15.9824}, {12.0537, 15.9824}},
                        {{4.0537, 12.9824}, {12.0537, 12.9824}},
                        {{4.0537, 9.9824}, {8.9912, 9.9824}}};
    // The scale is 4/3, so the picture measures 24 by about 29.33, whatever the size of the
    // annotation's rectangle.
    constexpr double scale = 96.0 / 72, width = 18 * scale, height = 22 * scale;

    // The negative scale turns y downwards and the offset brings it back into view: y = 22 lands
    // at 0, and y = 0 at the full height.
    const shared_ptr<IDOMGroup> group = IDOMGroup::create(factory, {scale, 0, 0, -scale, 0, height});
    const auto draw = [&](const Figures& figures, const shared_ptr<IDOMBrush>& fill,
                          const shared_ptr<IDOMBrush>& stroke) {
        // The flag is true for the shadow and the sheet, and false for the lines, whose fill is
        // null.
        const auto path = IDOMPathNode::createStroked(factory, createPolylines(factory, figures, bool(fill)), stroke);
        path->setFill(fill);
        appendComplete(*group, path);
    };
    const shared_ptr<IDOMBrush> black = createRGBSolidBrush(factory, 0, 0, 0, 1);
    // Later figures cover earlier ones, so the order must stay shadow, sheet, lines.
    draw(shadow, createGraySolidBrush(factory, 0.5F), createGraySolidBrush(factory, 0.75F));
    draw(sheet, brushOf(note, 1, 1, 0), black);
    draw(lines, nullptr, black);
    return {group, width, height};
}

} // namespace

void IDOMAnnotation::generateAppearanceStreams() {
    const IDOMPageAnnotationManager* const page = getVault().pageAnnotationManager;
    if (!page || !page->getObjectStore())
        return;
    CPicture picture;
    if (const auto* markup = dynamic_cast<const IDOMAnnotationTextMarkup*>(this))
        picture = drawTextMarkup(*markup);
    else if (getType() == eAnnotationText)
        picture = drawNote(*this);
    // The manager is requested only if there is something to draw.
    const shared_ptr<IDOMAnnotationAppearanceManager> appearances = picture.content ? getAppearanceManager() : nullptr;
    if (!appearances)
        return;

    IDOMAnnotationAppearance::Data data;
    data.form = IDOMForm::create(getClassFactory(), Matrix(), {0, 0, picture.width, picture.height});
    appendComplete(*data.form, picture.content);
    data.form->markComplete();
    const auto appearance =
        createInstance<IDOMAnnotationAppearance>(getClassFactory(), classid::CDOMAnnotationAppearance);
    appearance->init(&data);
    // Clearing waits until the new appearance is ready, so the returns above lose nothing. Each
    // listed kind is cleared, lest an old picture remain beside the new one.
    for (const eDOMAppearanceKind kind : appearanceKinds)
        appearances->clearAppearances(kind);
    if (appearances->addAppearance(eAppearanceNormal, {appearance, {}}))
        notifyChanged();
}

} // namespace DIZ
