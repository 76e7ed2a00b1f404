// The commands that say how areas are filled and lines are screened.
#include "drunvexa/pcl5in/hpgl2/plotter.h"

namespace DrunVexa::pcl5::hpgl2 {

namespace {

// Returns false when the command is to be ignored.
bool readHatch(CPlotter& plotter, Hatch& hatch) {
    const bool scaled = plotter.env.config.scaling.has_value();
    const std::optional<double> spacing = plotter.scanner.readNumber();
    if (spacing.value_or(0) < 0)
        return false;
    // A spacing that was given before now counts in the units that are in force.
    hatch.inUserUnits = scaled;
    if (!spacing)
        return true;
    // With scaling in force the number is kept as given, 0 included. Otherwise it is turned into a
    // length below: 0 stands for a hundredth of the diagonal, and other values are multiplied by
    // the x factor of the plot size.
    hatch.spacing = *spacing;
    if (!scaled)
        hatch.spacing = *spacing == 0 ? plotter.getDiagonal() / 100 : *spacing * plotter.getPlotSizeFactors().x;
    const double angle = plotter.scanner.readNumber().value_or(hatch.angle);
    if (angle < 0)
        return false;
    hatch.angle = std::fmod(angle, 360);
    return true;
}

// Chooses a type that fills and screens have in common, with its options. Other types are ignored.
void choosePattern(CScanner& scanner, eFillType type, FillStyle& style) {
    switch (type) {
    case eFillType::solid:
    case eFillType::solidOneWay:
        break;
    case eFillType::shading:
        style.shadingLevel = scanner.readReal16().value_or(style.shadingLevel);
        break;
    case eFillType::raster:
        if (const int32_t index = scanner.readInt16().value_or(0); index >= 1 && index <= rasterFillCount)
            style.rasterIndex = index;
        // An empty optional equals neither 0 nor 1, so a missing option leaves the former choice
        // alone, just as 2 does.
        if (const std::optional<int32_t> option = scanner.readInt16(); option == 0 || option == 1)
            style.rasterInCurrentPen = option == 1;
        break;
    case eFillType::pclCrossHatch:
        style.pclCrossHatch = scanner.readInt16().value_or(style.pclCrossHatch);
        break;
    case eFillType::pclUserPattern:
        style.pclUserPattern = scanner.readInt16().value_or(style.pclUserPattern);
        break;
    default:
        return;
    }
    style.type = type;
}

// Hatch and cross-hatch each keep a spacing and an angle of their own, so choosing one leaves the
// other's for later. If readHatch refuses the parameters, the former type stays.
void fillType(CPlotter& plotter) {
    FillInfo& fill = plotter.env.fill;
    const auto type = eFillType(plotter.scanner.readInt16().value_or(int32_t(eFillType::solid)));
    if (type != eFillType::hatch && type != eFillType::crossHatch)
        choosePattern(plotter.scanner, type, fill.style);
    else if (readHatch(plotter, type == eFillType::hatch ? fill.hatch : fill.crossHatch))
        fill.style.type = type;
}

// SV has numbers of its own, so the table translates them before choosePattern reads the options.
// No number occurs twice, so at most one row matches; without a match the screen stays as it is.
void screenedVectors(CPlotter& plotter) {
    constexpr std::pair<int32_t, eFillType> screenTypes[] = {
        {0, eFillType::solid},          {1, eFillType::shading},         {2, eFillType::raster},
        {21, eFillType::pclCrossHatch}, {22, eFillType::pclUserPattern},
    };
    const int32_t given = plotter.scanner.readInt16().value_or(0);
    for (const auto& [number, type] : screenTypes) {
        if (number == given)
            choosePattern(plotter.scanner, type, plotter.env.screen);
    }
}

void anchorCorner(CPlotter& plotter) {
    const std::optional<Point> corner = plotter.scanner.atEnd() ? Point{} : plotter.scanner.readPoint();
    if (!corner)
        return;
    // The user coordinates are kept beside the converted point because hpgl2_run converts them
    // anew on each later visit, when the frame may be another.
    plotter.env.fill.userAnchor = corner;
    plotter.env.fill.anchor = plotter.fromUser(*corner);
}

void transparencyMode(CPlotter& plotter) {
    if (const int32_t mode = plotter.scanner.readInt16().value_or(1); mode == 0 || mode == 1)
        plotter.env.fill.transparent = mode == 1;
}

// Its pixels are those of the device. A pattern of only the pens 0 and 1 is one of ink and no ink, which can take
// another pen's colour. A monochrome printer takes every pen but 0 for ink.
PatternBitmap makeRasterFill(uint32_t width, uint32_t height, const Bytes& pens, bool supportsColor) {
    PatternBitmap bitmap;
    bitmap.width = width;
    bitmap.height = height;
    bitmap.xResolution = bitmap.yResolution = deviceResolution;
    // std::ranges::max needs at least one pen, which the caller ensures by refusing sides below 1.
    // The pens 0, 1, 1 make a pattern of ink even on a colour device, while 0, 3 makes one of
    // colours there, with a byte for each pixel.
    bitmap.colour = supportsColor && std::ranges::max(pens) > 1;
    if (bitmap.colour) {
        bitmap.bitsPerPixel = 8;
        bitmap.rows = pens;
        return bitmap;
    }
    bitmap.rows.resize(bitmap.getRowBytes() * height);
    for (uint32_t y = 0; y < height; ++y) {
        // The leftmost pixel takes the highest bit. For x = 10 that is byte 1 and a shift of 7 - 2
        // = 5, thus 0x20. The rows begin as zeros, so only ink has to be set.
        for (uint32_t x = 0; x < width; ++x)
            bitmap.rows[y * bitmap.getRowBytes() + x / 8] |= uint8_t((pens[y * width + x] != 0) << (7 - x % 8));
    }
    return bitmap;
}

// Without parameters all patterns are dropped, and the index then reads as 0, which ends the
// command. An index alone drops just its own pattern, and the missing width ends the command.
void rasterFillDefinition(CPlotter& plotter) {
    constexpr int32_t longestSide = 255;
    CScanner& scanner = plotter.scanner;
    if (scanner.atEnd())
        plotter.state.rasterFills = {};
    const int32_t index = scanner.readInt16().value_or(0);
    if (index < 1 || index > rasterFillCount)
        return;
    PatternBitmapPtr& pattern = plotter.state.rasterFills[size_t(index - 1)];
    if (scanner.atEnd())
        pattern.reset();
    const std::optional<int32_t> width = scanner.readInt16(), height = scanner.readInt16();
    if (!width || !height)
        return;
    if (*width < 1 || *width > longestSide)
        return pcl5_refuse(plotter.context, "RF width out of range. ");
    if (*height < 1 || *height > longestSide)
        return pcl5_refuse(plotter.context, "RF height out of range. ");
    // Cells that aren't given stay 0: RF1,2,2,1 has pen 1 in its first cell and pen 0 in the other
    // three.
    Bytes pens(size_t(*width * *height));
    for (size_t i = 0; i < pens.size() && !scanner.atEnd(); ++i)
        pens[i] = uint8_t(scanner.readInt().value_or(0));
    pattern = std::make_shared<const PatternBitmap>(
        makeRasterFill(uint32_t(*width), uint32_t(*height), pens, plotter.context.config.supportsColor));
}

} // namespace

HPGL2Commands getFillCommands() {
    // The rows have to outlive the call, as the interpreter's command table keeps pointers to
    // them. None is marked inPolygon, so dispatch passes these commands over while a polygon is
    // recorded.
    static constexpr HPGL2OpEntry rows[] = {
        {"AC", whenLost, anchorCorner},         {"FT", whenLost | dropsDot, fillType},
        {"RF", whenLost, rasterFillDefinition}, {"SV", whenLost, screenedVectors},
        {"TR", whenLost, transparencyMode},
    };
    return rows;
}

} // namespace DrunVexa::pcl5::hpgl2
