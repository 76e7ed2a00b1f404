/*
 * Draws appearances for text markup, shapes and notes from the annotations' own properties. Each
 * generator starts with a form as large as the annotation's rectangle, appends its drawing and
 * wraps the form in an IAnnotationAppearance. Everything is placed relative to the rectangle's
 * corner, not the page. Paths come from createAppearanceFill, on which createAppearanceStroke
 * builds. A missing colour gives a null brush, which means that nothing is painted with it, so a
 * text markup without a colour gets an empty form.
 */
#include "drunvexa/pdfdoc/annotations/markupappearances.h"

#include "drunvexa/pagelevelmetadata.h"
#include "drunvexa/pdfdoc/annotations/annotationvalues.h"

#include "dom/annotations/appearanceshapes.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompath.h"

#include <array>
#include <utility>

using namespace DIZ;

namespace DrunVexa {

namespace {

// These are shares of the height of the text.
constexpr double lineThickness = 0.05, squiggleThickness = 0.025, squiggleAmplitude = 0.05, gapBelowLine = 0.1;
// Unlike the shares above, this is a length. Text higher than 60 reaches it, as 0.05 * 60 = 3.
constexpr double largestSquiggleAmplitude = 3;

shared_ptr<IDOMForm> createFormOfRect(IEDLClassFactory* factory, IAnnotation& annotation) {
    const Rect rect = annotation.getRect();
    return IDOMForm::create(factory, Matrix(), {0, 0, rect.width, rect.height});
}

float opacityOf(IMarkupAnnotation& markup) { return std::clamp(markup.getOpacity(), 0.0F, 1.0F); }

shared_ptr<IDOMPathNode> createMarkupLine(IEDLClassFactory* factory, IAnnotation::eAnnotationType type,
                                          const CTextQuad& quad, const shared_ptr<IDOMBrush>& brush) {
    const double height = quad.getHeight();
    const double thickness = height * (type == IAnnotation::eSquiggly ? squiggleThickness : lineThickness);
    // The distance leads to the middle of the stroke, so half the thickness is added to keep the
    // gap free. For an underline at a height of 20, the thickness is 1 and the distance 2 + 0.5 =
    // 2.5, so the stroke lies between 2 and 3.
    const double distance = gapBelowLine * height + thickness / 2;
    std::vector<Point> points;
    if (type == IAnnotation::eStrikeOut)
        points = quad.getLineAcross(0.5);
    else if (type == IAnnotation::eUnderline)
        points = quad.getLineAbove(distance);
    else
        points = quad.getZigzagAbove(distance, std::min(squiggleAmplitude * height, largestSquiggleAmplitude));
    const shared_ptr<IDOMPathNode> line =
        createAppearanceStroke(factory, createPolyline(factory, points), brush, thickness);
    line->setStrokeMiterStyle(eMiterBeveled);
    return line;
}

} // namespace

shared_ptr<IDOMBrush> createAppearanceBrush(IEDLClassFactory* factory, const shared_ptr<IDOMColor>& color,
                                            float opacity) {
    return color ? IDOMSolidColorBrush::create(factory, color, opacity) : nullptr;
}

// The brush may be null, as it is for createAppearanceStroke, which gets its rendering intent from
// here.
shared_ptr<IDOMPathNode> createAppearanceFill(IEDLClassFactory* factory, const shared_ptr<IDOMPathGeometry>& geometry,
                                              const shared_ptr<IDOMBrush>& brush) {
    IDOMPathNode::Data data;
    data.geometry = geometry;
    data.fill = brush;
    const shared_ptr<IDOMPathNode> path = IDOMPathNode::createFromData(factory, data);
    path->setRenderingIntent(eIntentRelativeColorimetric);
    return path;
}

shared_ptr<IDOMPathNode> createAppearanceStroke(IEDLClassFactory* factory, const shared_ptr<IDOMPathGeometry>& geometry,
                                                const shared_ptr<IDOMBrush>& brush, double thickness) {
    const shared_ptr<IDOMPathNode> path = createAppearanceFill(factory, geometry, nullptr);
    path->setStroke(brush);
    path->setStrokeThickness(thickness);
    return path;
}

// The border's width must be above 0, since it is a divisor. generateShapeAppearance calls this
// only when it has a stroke, and so a width.
void addBorderDashes(IDOMPathNode& stroke, const CBorderStyle& border, double userUnit) {
    if (border.style != CBorderStyle::eDashed)
        return;
    // Dashes and gaps are 3 units of the page long unless the border says otherwise.
    const std::vector<float> usualDashes{float(3 * pointsToPageUnits * userUnit)};
    // Dashes are stored as multiples of the thickness: a dash of 6 on a border of width 2 becomes
    // 3. Negative dashes become 0.
    for (const float dash : border.dashes.empty() ? usualDashes : border.dashes)
        stroke.addStrokeDash(std::max(dash, 0.0F) / border.width);
}

shared_ptr<IAnnotationAppearance> generateTextMarkupAppearance(IEDLClassFactory* factory,
                                                               ITextMarkupAnnotation& markup) {
    const shared_ptr<IDOMForm> form = createFormOfRect(factory, markup);
    const shared_ptr<IDOMBrush> brush = createAppearanceBrush(factory, markup.getColor(), opacityOf(markup));
    const IAnnotation::eAnnotationType type = markup.getType();
    // All outlines go into one path, which is blended once. Multiplying keeps dark text dark under
    // the colour, where a normal fill would cover it.
    if (brush && type == IAnnotation::eHighlight) {
        std::vector<std::vector<Point>> outlines;
        for (const CQuadPoint& quad : markup.getQuadPoints())
            outlines.push_back(CTextQuad(quad).getOutline());
        const auto path = createAppearanceFill(factory, createPolylines(factory, outlines, true), brush);
        path->setBlendMode(eBlendMultiply);
        form->appendChild(path);
    } else if (brush) {
        for (const CQuadPoint& quad : markup.getQuadPoints())
            form->appendChild(createMarkupLine(factory, type, CTextQuad(quad), brush));
    }
    return IAnnotationAppearance::create(factory, form);
}

shared_ptr<IAnnotationAppearance> generateShapeAppearance(IEDLClassFactory* factory, IShapeAnnotation& shape,
                                                          double userUnit) {
    const shared_ptr<IDOMForm> form = createFormOfRect(factory, shape);
    const Rect rect = shape.getRect();
    const CRectDifferences insets = shape.getRectDifferences();
    const CBorderStyle border = shape.getBorderStyle();
    const double width = std::max(border.width, 0.0F);
    // The stroke's outer edge touches the rectangle that the differences leave.
    const Rect outer{insets.left, insets.top, rect.width - insets.left - insets.right,
                     rect.height - insets.top - insets.bottom};
    // A stroke lies half on each side of its outline, so the box shrinks by half the width at each
    // edge. A shape of 100 by 50 with a width of 4 gets the box {2, 2, 96, 46}, and the stroke
    // reaches out to 0 and 100 again.
    const Rect box{outer.x + width / 2, outer.y + width / 2, outer.width - width, outer.height - width};
    // The width of the border is a float, and may be a trace less than the shape that it covers.
    constexpr double leastInside = 0.001;
    const bool hasInside = std::min(box.width, box.height) > leastInside;
    const auto outline = createShapeInBox(factory, hasInside ? box : outer, shape.getType() != IAnnotation::eSquare);
    shared_ptr<IDOMBrush> fill = createAppearanceBrush(factory, shape.getInteriorColor());
    shared_ptr<IDOMColor> borderColor = shape.getColor();
    if (!borderColor && !fill) // Without any colour it is black in pdftoppm, too.
        borderColor = createDeviceColor(factory, std::array{0.0});
    // With a width of 0 there is no stroke, so a shape that also lacks an interior colour paints
    // nothing, in spite of the black chosen above.
    shared_ptr<IDOMBrush> stroke = width > 0 ? createAppearanceBrush(factory, borderColor) : nullptr;
    // The outline is the outer box in this case. The border's brush replaces the interior's, and
    // stroke becomes null so that nothing is drawn beyond the box.
    if (stroke && !hasInside) // A border as thick as the whole shape is all that is seen of it.
        fill = std::exchange(stroke, nullptr);
    if (!outline)
        return IAnnotationAppearance::create(factory, form);

    const auto path = createAppearanceFill(factory, outline, fill);
    // The brushes are made without the annotation's opacity, which is set once on the path for
    // both fill and stroke.
    path->setOpacity(opacityOf(shape));
    if (stroke) {
        path->setStroke(stroke);
        path->setThinStroke(true);
        path->setStrokeThickness(width);
        addBorderDashes(*path, border, userUnit);
    }
    form->appendChild(path);
    return IAnnotationAppearance::create(factory, form);
}

shared_ptr<IAnnotationAppearance> generateNoteAppearance(IEDLClassFactory* factory, ITextAnnotation& note) {
    const shared_ptr<IDOMForm> form = createFormOfRect(factory, note);
    shared_ptr<IDOMGroup> icon = createAnnotationIcon(factory, note.getIconName(), note.getColor());
    // An icon name that yields no drawing falls back to the usual note.
    if (!icon)
        icon = createAnnotationIcon(factory, "Note", note.getColor());
    // The group fades the icon as a whole. If its parts were faded one by one, they would show
    // through each other where they overlap. Full opacity needs no group.
    if (const float opacity = opacityOf(note); opacity != 1) {
        const shared_ptr<IDOMGroup> faded = IDOMTransparencyGroup::create(factory, Matrix(), nullptr, opacity, nullptr,
                                                                          eBlendNormal, nullptr, false, false);
        faded->appendChild(icon);
        icon = faded;
    }
    const Rect rect = note.getRect();
    const double side = std::min(rect.width, rect.height);
    // The icon is scaled by the shorter side, to keep its proportions, and centred along the
    // longer one. In a rectangle of 30 by 20, the scale is 20 and the offset (5, 0).
    const shared_ptr<IDOMGroup> centred =
        IDOMGroup::create(factory, {side, 0, 0, side, (rect.width - side) / 2, (rect.height - side) / 2});
    centred->appendChild(icon);
    form->appendChild(centred);
    return IAnnotationAppearance::create(factory, form);
}

} // namespace DrunVexa
