/*
 * Draws pen strokes, lines and polygons into a form as large as the annotation's rectangle, and
 * turns free text into a text field and back into a picture. For strokes, a helper class reads
 * colours and border once, collects one path after another in its form and wraps the form as an
 * appearance at the end. Free text takes two steps: first a widget is built that carries the
 * comment's text and look, then its finished appearance is put beside the callout line. The caller
 * has to give the field an appearance between the two, or the text is left out.
 */
#include "drunvexa/rendering/markupdrawing.h"

#include "drunvexa/pdfdoc/annotations/annotationappearance.h"
#include "drunvexa/pdfdoc/annotations/annotationvalues.h"
#include "drunvexa/pdfdoc/annotations/markupappearances.h"
#include "drunvexa/pdfdoc/forms/fieldtext.h"
#include "drunvexa/pdfdoc/objectstoredict.h"

#include "controller/edlclassfactory.h"
#include "dom/annotations/appearanceshapes.h"
#include "dom/documents/domcatalog.h"
#include "dom/domclassid.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolor.h"

#include <cmath>
#include <numbers>

using namespace DIZ;

namespace DrunVexa {

namespace {

using Points = std::vector<Point>;

// Reads an entry straight from the annotation's own dictionary. A value may be a reference, which
// has a meaning only in the store that it comes from, so it is resolved there.
shared_ptr<IPDFObject> entryOf(IAnnotation& annotation, const char* key) {
    const shared_ptr<IPDFObjectStore> store = annotation.getObjectStore();
    return resolveIn(*store, asDictionary(store->getRoot())->get(key));
}

// The methods are const and yet add to the picture: they change the form that m_form points to,
// not the pointer. Paths are painted in the order of the calls, later ones on top.
class CStrokeDrawing {
public:
    // A negative border width counts as 0, and with 0 there is no stroke brush. Without a colour
    // of its own, the annotation is stroked with the single component 0, which is black.
    CStrokeDrawing(IEDLClassFactory* factory, IMarkupAnnotation& markup)
        : m_factory(factory), m_markup(markup), m_thickness(std::max(markup.getBorderStyle().width, 0.0F)) {
        const Rect rect = markup.getRect();
        m_form = IDOMForm::create(factory, Matrix(), {0, 0, rect.width, rect.height});
        shared_ptr<IDOMColor> color = markup.getColor();
        if (!color)
            color = createDeviceColor(factory, std::array{0.0});
        m_stroke = m_thickness > 0 ? createAppearanceBrush(factory, color) : nullptr;
        const shared_ptr<IPDFObjectStore> store = markup.getObjectStore();
        const PDFResolver resolve = [&](const shared_ptr<IPDFObject>& value) { return resolveIn(*store, value); };
        // The number of components tells the colour model: 1, 3 or 4 for gray, RGB or CMYK. With
        // any other number, as in an empty array, or without the entry, m_fill stays null and
        // shapes aren't filled.
        const std::vector<double> inside = readNumbers(entryOf(markup, "IC"), resolve).value_or(std::vector<double>());
        if (inside.size() == 1 || inside.size() == 3 || inside.size() == 4)
            m_fill = createAppearanceBrush(factory, createDeviceColor(factory, inside));
    }

    shared_ptr<IAnnotationAppearance> finish() const { return IAnnotationAppearance::create(m_factory, m_form); }

    // Opacity is kept within 0 and 1 and applies to the path as a whole. Without a stroke brush,
    // thickness, joins and dashes are left alone.
    void drawPath(const shared_ptr<IDOMPathGeometry>& geometry, bool isFilled, bool isDashed = false) const {
        const shared_ptr<IDOMPathNode> path = createAppearanceFill(m_factory, geometry, isFilled ? m_fill : nullptr);
        path->setOpacity(std::clamp(m_markup.getOpacity(), 0.0F, 1.0F));
        if (m_stroke) {
            path->setStroke(m_stroke);
            path->setStrokeThickness(m_thickness);
            path->setStrokeLineJoin(eJoinRound);
            if (isDashed)
                addBorderDashes(*path, m_markup.getBorderStyle(), 1);
        }
        m_form->appendChild(path);
    }
    // A closed outline is also a filled one, so isClosed serves for both. Fewer than two points
    // draw nothing, which leaves the form as it is.
    void drawLines(const Points& points, bool isClosed, bool isDashed = false) const {
        if (points.size() > 1)
            drawPath(createPolylines(m_factory, {&points, 1}, isClosed), isClosed, isDashed);
    }

    // A line may have a shape at each of its ends.
    void drawEndings(const Points& line) const {
        // Both names have to be there, the first for the start and the second for the end.
        // Something else than a name in the array gives an empty name, which draws no shape.
        const auto names = dynamicCast<IPDFArray>(entryOf(m_markup, "LE"));
        if (!names || names->getLength() < 2 || line.size() < 2)
            return;
        const auto nameAt = [&](uint32_t index) {
            const auto name = dynamicCast<IPDFName>(names->get(index));
            return name ? name->getValue() : CEDLString();
        };
        // Each shape needs its tip and the neighbouring point, which gives the direction. With
        // exactly two points, each is the other's neighbour; on a longer polyline, the first and
        // the last segment count.
        drawEnding(nameAt(0), line.front(), line[1]);
        drawEnding(nameAt(1), line.back(), line[line.size() - 2]);
    }

    // A dimension stands beside what it measures, and is joined to it by two lines.
    Points drawLeaders(ILineAnnotation& line) const {
        Point start, end;
        line.getLine(start, end);
        const double length = std::hypot(end.x - start.x, end.y - start.y);
        const double leader = line.getLeaderLineLength();
        // A length of 0 would be a divisor below, and the negated comparison catches NaN as well.
        // Without leaders the line stays where it is.
        if (!(length > 0) || leader == 0)
            return {start, end};
        // Positive lengths lead to the left of who goes from the start to the end.
        const Point aside{(end.y - start.y) / length, -(end.x - start.x) / length};
        // Offset and extension are added in the direction of the leader, so they take its sign. A
        // leader of -20 with an offset of 5 puts the line at -25, on the other side.
        const double sign = leader < 0 ? -1 : 1;
        const auto shift = [&](const Point& point, double distance) {
            return Point{point.x + aside.x * distance, point.y + aside.y * distance};
        };
        // The leader lines leave a gap of the offset at the measured point and go beyond the line
        // by the extension. From (0, 0) to (100, 0), aside is (0, -1); with leader 20, offset 5
        // and extension 3 they go from y = -5 to y = -28.
        for (const Point& point : {start, end})
            drawLines({shift(point, sign * line.getLeaderLineOffset()),
                       shift(point, leader + sign * (line.getLeaderLineOffset() + line.getLeaderLineExtension()))},
                      false);
        // In the same example the line itself lies at y = -25. The caller has to draw the line and
        // its endings at the returned points, not at those of the annotation.
        const double distance = leader + sign * line.getLeaderLineOffset();
        return {shift(start, distance), shift(end, distance)};
    }

private:
    void drawEnding(const CEDLString& name, const Point& tip, const Point& from) const {
        const double angle = std::atan2(from.y - tip.y, from.x - tip.x); // from the tip back along the line
        // The shapes grow with the border: a thickness of 1 gives a size of 8, and a thickness of
        // 0 still gives 4.
        const double size = 4 * (m_thickness + 1);
        // Points are given by a turn from the line's direction and a distance from the tip, so the
        // shapes turn with the line. With the tip at (0, 0) and the line leading to (100, 0), a
        // quarter turn and distance 4 give (0, 4).
        const auto at = [&](double turn, double distance) {
            return Point{tip.x + distance * std::cos(angle + turn), tip.y + distance * std::sin(angle + turn)};
        };
        constexpr double quarter = std::numbers::pi / 2, barb = std::numbers::pi / 6;
        // Only the two arrow branches use this half turn. The barbs lie 30 degrees to either side
        // of the line, and names that match no branch draw nothing.
        const double way = name.starts_with('R') ? 2 * quarter : 0; // Some arrows point back.
        if (name.ends_with("OpenArrow"))
            drawLines({at(way - barb, size), tip, at(way + barb, size)}, false);
        else if (name.ends_with("ClosedArrow"))
            drawLines({at(way - barb, size), tip, at(way + barb, size)}, true);
        else if (name == "Butt")
            drawLines({at(quarter, size / 2), at(-quarter, size / 2)}, false);
        else if (name == "Slash")
            drawLines({at(quarter + barb, size / 2), at(barb - quarter, size / 2)}, false);
        else if (name == "Diamond")
            drawLines({at(0, size / 2), at(quarter, size / 2), at(2 * quarter, size / 2), at(-quarter, size / 2)},
                      true);
        else if (name == "Square")
            drawLines({at(quarter / 2, size * 0.7), at(3 * quarter / 2, size * 0.7), at(-3 * quarter / 2, size * 0.7),
                       at(-quarter / 2, size * 0.7)},
                      true);
        else if (name == "Circle")
            drawPath(IDOMPathGeometry::createEllipse(m_factory, {tip.x - size / 2, tip.y - size / 2, size, size}),
                     true);
    }

    IEDLClassFactory* const m_factory;
    // The annotation is held by reference and asked again for its opacity, dashes and endings, so
    // it has to outlive the drawing.
    IMarkupAnnotation& m_markup;
    const double m_thickness;
    shared_ptr<IDOMForm> m_form;
    shared_ptr<IDOMBrush> m_stroke, m_fill; // They are null where nothing is painted.
};

} // namespace

shared_ptr<IAnnotationAppearance> drawStrokesOfMarkup(IEDLClassFactory* factory, IMarkupAnnotation& markup) {
    if (auto* ink = dynamic_cast<IInkAnnotation*>(&markup)) {
        const CStrokeDrawing drawing(factory, markup);
        for (const Points& stroke : ink->getInkList())
            drawing.drawLines(stroke, false, true);
        return drawing.finish();
    }
    if (auto* line = dynamic_cast<ILineAnnotation*>(&markup)) {
        const CStrokeDrawing drawing(factory, markup);
        // The leaders come first because they decide where the line lies. The endings follow the
        // line, so that a filled shape covers the line's end, and they aren't dashed.
        const Points points = drawing.drawLeaders(*line);
        drawing.drawLines(points, false, true);
        drawing.drawEndings(points);
        return drawing.finish();
    }
    if (auto* poly = dynamic_cast<IPolyAnnotation*>(&markup)) {
        const CStrokeDrawing drawing(factory, markup);
        // Polygons and polylines share one interface. Only the polygon is closed and filled, and
        // only the open polyline has ends that can carry shapes.
        const bool isPolygon = markup.getType() == IAnnotation::ePolygon;
        drawing.drawLines(poly->getVertices(), isPolygon, true);
        if (!isPolygon)
            drawing.drawEndings(poly->getVertices());
        return drawing.finish();
    }
    return nullptr;
}

shared_ptr<IWidgetAnnotation> makeFieldOfFreeText(IEDLClassFactory* factory, IFreeTextAnnotation& comment,
                                                  double userUnit) {
    // The field lives in a store of its own, so nothing is changed in the comment's document. The
    // entries that tell its kind have to be there before IAnnotation::create reads them; the
    // rectangle of zeros is replaced below.
    const shared_ptr<IPDFObjectStore> store = IPDFObjectStore::createWithRoot(factory);
    const shared_ptr<IPDFDictionary> entries = asDictionary(store->getRoot());
    const shared_ptr<IPDFObject> zero = IPDFInteger::create(0);
    entries->put("Subtype", IPDFName::create(factory, "Widget"));
    entries->put("FT", IPDFName::create(factory, "Tx"));
    entries->put("Rect", IPDFArray::create({zero, zero, zero, zero}));
    const auto catalog = createInstance<IDOMCatalog>(factory, classid::CDOMCatalog);
    const auto field = dynamicCast<IWidgetAnnotation>(IAnnotation::create(factory, catalog, store, {}, userUnit));

    const Rect rect = comment.getRect();
    const CRectDifferences insets = comment.getRectDifferences();
    // The field begins at 0, 0 and covers what the insets leave of the rectangle: 200 by 50 with
    // 10 at the left and right and 5 at the top and bottom gives 180 by 40. Insets larger than the
    // rectangle give 0, not a negative size.
    field->setRect({0, 0, std::max(rect.width - insets.left - insets.right, 0.0),
                    std::max(rect.height - insets.top - insets.bottom, 0.0)});
    field->setFieldFlags(IFieldEntries::eFieldMultiline);
    field->setValue(comment.getContents());
    const CEDLString appearance = readText(entryOf(comment, "DA"));
    field->setDefaultAppearance(appearance);
    // Only values from 0 to eRight have a meaning in the enumeration. Others are skipped before
    // the cast, and the field keeps its default.
    if (const auto quadding = dynamicCast<IPDFInteger>(entryOf(comment, "Q"));
        quadding && quadding->getValue() >= 0 && quadding->getValue() <= IFieldEntries::eRight)
        field->setQuadding(IFieldEntries::eQuadding(quadding->getValue()));

    // The frame has the colour of the text, and the comment's own colour lies beneath it.
    const shared_ptr<IWidgetAppearanceCharacteristics> look = IWidgetAppearanceCharacteristics::create(factory);
    look->setBackgroundColor(comment.getColor());
    field->setBorderStyle(comment.getBorderStyle());
    std::vector<double> color = parseDefaultAppearanceColor(appearance);
    if (color.empty())
        color = {0};
    // Without a border width there is no border colour, and drawFreeText then leaves out the
    // callout line, too.
    if (comment.getBorderStyle().width > 0)
        look->setBorderColor(createDeviceColor(factory, color));
    // Quarter turns are taken over, negative ones such as -90 included. A value such as 45 is
    // ignored.
    if (const auto turn = dynamicCast<IPDFInteger>(entryOf(comment, "Rotate")); turn && turn->getValue() % 90 == 0)
        look->setRotation(turn->getValue());
    field->setAppearanceCharacteristics(look);
    return field;
}

shared_ptr<IAnnotationAppearance> drawFreeText(IEDLClassFactory* factory, IFreeTextAnnotation& comment,
                                               IWidgetAnnotation& field) {
    const Rect rect = comment.getRect();
    const CRectDifferences insets = comment.getRectDifferences();
    const shared_ptr<IDOMForm> form = IDOMForm::create(factory, Matrix(), {0, 0, rect.width, rect.height});
    const shared_ptr<IWidgetAppearanceCharacteristics> look = field.getAppearanceCharacteristics();
    // The callout takes the border colour that makeFieldOfFreeText gave the field. It is added
    // before the text, which therefore lies on top where they meet.
    if (const Points callout = comment.getCalloutLine(); callout.size() > 1 && look->getBorderColor())
        form->appendChild(createAppearanceStroke(factory, createPolyline(factory, callout),
                                                 createAppearanceBrush(factory, look->getBorderColor()),
                                                 comment.getBorderStyle().width));
    if (const shared_ptr<IAnnotationAppearance> text = findNormalAppearance(field)) {
        const Rect box = field.getRect();
        // The field's own rectangle begins at 0, 0, so the insets move its picture to its place
        // within the comment.
        form->appendChild(text->createPlacedGroup({insets.left, insets.top, box.width, box.height}));
    }
    return IAnnotationAppearance::create(factory, form);
}

} // namespace DrunVexa
