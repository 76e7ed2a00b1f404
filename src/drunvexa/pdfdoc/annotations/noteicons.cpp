// The icons of notes, drawn on an artboard of 500 by 500 points whose y grows upwards.
#include "drunvexa/pdfdoc/annotations/annotationvalues.h"
#include "drunvexa/pdfdoc/annotations/markupappearances.h"

#include "dom/paint/dombrush.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompath.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// The values that carry an outline are drawn as two nodes, a fill and then a stroke over it. The
// other two give a single node.
enum class Paint {
    outlinedAccent, // filled with the annotation's colour, then stroked in black
    outlinedWhite,
    blackFill,
    blackStroke,
};

struct CIconPart {
    std::string_view icon;
    Paint paint;
    const char* path;
};

constexpr double strokeThickness = 20;

// In the order in which they are drawn.
constexpr CIconPart iconParts[] = {
    {"Comment", Paint::outlinedAccent,
     "M 110,420 H 390 Q 440,420 440,370 V 220 Q 440,170 390,170 H 240 L 130,70 150,170 H 110 Q 60,170 60,220 V 370 "
     "Q 60,420 110,420 Z"},
    {"Comment", Paint::blackFill,
     "M 140,275 h 40 v 40 h -40 Z M 230,275 h 40 v 40 h -40 Z M 320,275 h 40 v 40 h -40 Z"},

    {"Help", Paint::outlinedAccent, "M 50,250 A 200,200 0 1 0 450,250 A 200,200 0 1 0 50,250 Z"},
    {"Help", Paint::blackFill,
     "M 165,310 C 165,420 335,420 335,315 C 335,245 272,250 272,180 H 228 C 228,270 290,265 290,315 "
     "C 290,365 210,365 210,310 Z M 226,100 h 48 v 48 h -48 Z"},

    {"Insert", Paint::outlinedAccent, "M 60,80 L 250,420 440,80 H 340 L 250,250 160,80 Z"},

    {"Key", Paint::outlinedAccent,
     "M 250,215 H 300 V 150 H 345 V 215 H 385 V 130 H 440 V 285 H 250 A 100,100 0 1 1 250,215 Z"},
    {"Key", Paint::outlinedWhite, "M 100,250 A 30,30 0 1 0 160,250 A 30,30 0 1 0 100,250 Z"},

    {"NewParagraph", Paint::outlinedAccent, "M 60,210 V 410 L 210,310 Z"},
    {"NewParagraph", Paint::blackStroke,
     "M 260,390 H 450 M 260,310 H 450 M 260,230 H 450 M 50,150 H 450 M 50,70 H 340"},

    {"Note", Paint::outlinedAccent, "M 90,440 H 410 V 170 L 300,60 H 90 Z"},
    {"Note", Paint::outlinedWhite, "M 410,170 H 300 V 60 Z"},
    {"Note", Paint::blackStroke, "M 150,365 H 350 M 150,300 H 350 M 150,235 H 280"},

    {"Paragraph", Paint::outlinedAccent,
     "M 210,440 H 410 V 390 H 375 V 60 H 320 V 390 H 270 V 60 H 215 V 220 C 50,220 50,440 210,440 Z"},
};

} // namespace

shared_ptr<IDOMGroup> createAnnotationIcon(IEDLClassFactory* factory, const CEDLString& name,
                                           const shared_ptr<IDOMColor>& color) {
    // Without a colour this brush is null. The accent parts still get their black outline, so the
    // icon keeps its shape.
    const shared_ptr<IDOMBrush> accent = createAppearanceBrush(factory, color);
    const shared_ptr<IDOMBrush> black = createAppearanceBrush(factory, createDeviceColor(factory, std::array{0.0}));
    const shared_ptr<IDOMBrush> white = createAppearanceBrush(factory, createDeviceColor(factory, std::array{1.0}));
    // The matrix scales by 4/3 and turns y over, since the paths grow upwards. The corner (0, 500)
    // goes to (0, 0), and the point (60, 420) to (80, 106.67).
    const shared_ptr<IDOMGroup> artboard = IDOMGroup::create(factory, {1.333333, 0, 0, -1.333333, 0, 666.666667});
    for (const CIconPart& part : iconParts) {
        // An icon may have several rows, so the loop goes on after a match. A name that matches no
        // row leaves the artboard empty, which is how an unknown name is told below.
        if (part.icon != name)
            continue;
        // "F 1" chooses the nonzero winding rule for the fill. The prefix has to come before the
        // first figure of the path.
        const auto geometry = IDOMPathGeometry::createFromAbbreviatedString(factory, CEDLString("F 1 ") + part.path);
        if (part.paint == Paint::blackFill) {
            artboard->appendChild(createAppearanceFill(factory, geometry, black));
            continue;
        }
        // The fill goes in before the outline. The other way round it would cover the inner half
        // of the stroke.
        if (part.paint != Paint::blackStroke)
            artboard->appendChild(
                createAppearanceFill(factory, geometry, part.paint == Paint::outlinedAccent ? accent : white));
        const shared_ptr<IDOMPathNode> outline = createAppearanceStroke(factory, geometry, black, strokeThickness);
        // Mitred joins would stick out far beyond the sharp corners of shapes such as "Insert" and
        // eat into the margin.
        outline->setStrokeLineJoin(eJoinRound);
        outline->setThinStroke(true);
        outline->setStrokeAdjust(true);
        artboard->appendChild(outline);
    }
    if (!artboard->hasChildren())
        return nullptr;
    // The icon keeps a margin in the unit square.
    const shared_ptr<IDOMGroup> icon = IDOMGroup::create(factory, {0.001262, 0, 0, 0.001262, 0.082314, 0.068091});
    // The artboard is 666.67 units wide after its own matrix, so here it becomes 666.67 * 0.001262
    // = 0.841. Horizontally it runs from 0.082 to 0.924, and vertically from 0.068 to 0.909.
    icon->appendChild(artboard);
    return icon;
}

} // namespace DrunVexa
