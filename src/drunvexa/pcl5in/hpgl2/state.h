// What HP-GL/2 commands set. Most of it belongs to the print environment, and is saved and restored with that.
#pragma once

#include "drunvexa/pcl5in/device/path.h"
#include "drunvexa/pcl5in/device/pattern.h"

#include <array>

namespace DrunVexa::pcl5::hpgl2 {

inline constexpr double plotterUnitsPerInch = 1016;
inline constexpr double plotterUnitsPerMillimetre = 40;
inline constexpr double plotterUnitsPerPoint = plotterUnitsPerInch / 72;
inline constexpr double tolerance = 1e-5;

// The enumerations below have the numbers that the commands give them.

struct Scaling {
    enum class eType { anisotropic, isotropic, pointFactor };
    eType type = eType::anisotropic;
    Point minimum;         // This point in user units lies on P1.
    Point maximumOrFactor; // This one lies on P2, or it holds the plotter units for each user unit.
    Point slack{50, 50};   // per cent of an isotropic area's spare room that lies on its left and below it
};

struct SoftClipWindow {
    Point corner, opposite;
    bool inUserUnits = false;
};

struct HPGL2ConfigInfo {
    Point p1, p2; // These are the scaling points.
    std::optional<Scaling> scaling;
    int32_t quarterTurns = 0; // The turns are counterclockwise.
    std::optional<SoftClipWindow> window;
};

struct LineType {
    std::optional<int32_t> pattern; // none: solid; 0: dots at the vertices; negative: adaptive
    double length = 4;              // per cent of the distance from P1 to P2, or millimetres
    bool inMillimetres = false;
};

enum class eLineEnd { butt = 1, square, triangular, round };
enum class eLineJoin { mitered = 1, miteredOrBeveled, triangular, round, beveled, none };

struct LineShape {
    eLineEnd end = eLineEnd::butt;
    eLineJoin join = eLineJoin::mitered;
    double miterLimit = 5;
};

inline constexpr int32_t linePatternCount = 8;

struct LineInfo {
    LineType type;
    std::optional<LineType> previousType;
    // Each value is a share of its pattern's length. An empty pattern stands for the built-in one.
    std::array<std::vector<double>, linePatternCount> userPatterns;
    LineShape shape;
    uint16_t symbol = 0; // This symbol is drawn at each vertex, unless it is 0.
};

struct Hatch {
    double spacing = 0; // 0: one per cent of the distance from P1 to P2
    bool inUserUnits = false;
    double angle = 0; // degrees
};

enum class eFillType {
    solid = 1,
    solidOneWay = 2,
    hatch = 3,
    crossHatch = 4,
    shading = 10,
    raster = 11,
    pclCrossHatch = 21,
    pclUserPattern = 22
};

// Says how areas are filled, or how lines are screened. Each type remembers its options while another is in use.
struct FillStyle {
    bool isHatched() const { return type == eFillType::hatch || type == eFillType::crossHatch; }

    eFillType type = eFillType::solid;
    double shadingLevel = 50;
    int32_t rasterIndex = 1;
    bool rasterInCurrentPen = false; // Otherwise the raster is in pen 1.
    int32_t pclCrossHatch = 1;
    int32_t pclUserPattern = 0;
};

struct FillInfo {
    FillStyle style;
    Hatch hatch, crossHatch;
    Point anchor; // patterns and hatch lines pass through it
    // The anchor as a command gave it. The next visit finds its place anew, as the frame may have changed by then.
    std::optional<Point> userAnchor;
    bool transparent = true;
};

// Holds the two numbers of a label's size (in centimetres) or direction. Relative numbers are per cent of the distances
// from P1 to P2.
struct LabelMeasure {
    Point value;
    bool relative = false;
};

enum class eLabelPath { right, down, left, up };
enum class eCharacterFill { solid, edgeOnly, filled, filledAndEdged };

inline constexpr uint8_t endOfText = 3;

// The fonts are in the environment's label_font_info.
struct HPGL2CharInfo {
    uint8_t terminator = endOfText;
    bool printsTerminator = false;
    bool transparentData = false;
    bool twoByteCodes = false;
    bool turnsCharacters = false; // Characters are turned as in vertical text.
    uint16_t row = 0;             // One-byte codes have this upper byte.

    int32_t origin = 1;
    eLabelPath path = eLabelPath::right;
    bool lineFeedsUp = false;
    Point extraSpace; // These are parts of a character's advance and of a line's.
    std::optional<LabelMeasure> direction, size;
    double slant = 0;

    bool allowsBitmapFonts = false;
    eCharacterFill fill = eCharacterFill::solid;
    std::optional<int32_t> edgePen = 0; // Without a number, the current pen draws the edges.
};

// Holds the values of red, green and blue that mean black and white.
struct HPGL2ColorRange {
    std::array<double, 3> black{0, 0, 0};
    std::array<double, 3> white{255, 255, 255};
};

struct HPGL2Environment {
    HPGL2ConfigInfo config;
    LineInfo line;
    FillInfo fill;
    FillStyle screen{.pclCrossHatch = 6};
    HPGL2CharInfo characters;
    HPGL2ColorRange colorRange;
    int32_t pen = 1;             // The pen is an entry of the active palette, which also has the pens' widths.
    bool relativeWidths = false; // Widths are per cent of the distance from P1 to P2, not millimetres.
    bool penDown = false;
    bool relativePlotting = false;
};

struct HPGL2PolygonBuffer {
    enum class eSubpolygon { none, started, hasEdges };

    CPcl5Path path;
    bool isRecording = false; // Polygon mode is on. The rest counts only then.
    eSubpolygon subpolygon = eSubpolygon::none;
    Point pen;
    bool penWasDown = false;
};

inline constexpr int32_t rasterFillCount = 8;

// Macros share this state with the job around them.
struct HPGL2PrintState {
    Point pen;
    Point carriageReturnPoint;
    bool isLost = false;     // The pen is out of all range, until an absolute move.
    bool dotPending = false; // The pen was lowered and hasn't moved since.
    bool asksForLargerSheet = false;
    std::optional<Point> plotSize; // In points, with the length as y, until the next raster image has its place.
    HPGL2PolygonBuffer polygon;
    std::array<PatternBitmapPtr, rasterFillCount> rasterFills;
};

} // namespace DrunVexa::pcl5::hpgl2
