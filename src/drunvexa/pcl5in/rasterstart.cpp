#include "drunvexa/pcl5in/rasterstart.h"

#include "controller/losses.h"
#include "drunvexa/pcl5in/context.h"
#include "drunvexa/pcl5in/hpgl2/painting.h"
#include "drunvexa/pcl5in/units.h"

#include <bit>

namespace DrunVexa::pcl5 {

namespace {

// Turned rows run down the logical page and follow one another to the left.
bool isTurned(const PCL5Context& context) {
    const PageCtrlInfo& page = context.page();
    return context.mpe().rast_info.alongSheetWidth && (page.printDirection + int32_t(page.format.orientation)) % 2 == 1;
}

// Returns the matrix from the area's own space, where x runs along the rows, to cursor positions.
Matrix getAreaToCursor(const PCL5Context& context, const Point& origin) {
    return DIZ::concat(quarterTurns(isTurned(context) ? -1 : 0), translation(origin.x, origin.y));
}

double getLeftMargin(const PCL5Context& context, const RasterStart& start) {
    constexpr double turnedEdge = unitsPerInch / 6;
    const Point& cursor = context.state.cursor.position;
    if (start.atCursor)
        return isTurned(context) ? cursor.y + context.page().topMargin : cursor.x;
    if (const double kept = context.mpe().rast_info.leftMargin; !start.isExplicit && kept != 0)
        return kept;
    return isTurned(context) ? turnedEdge : 0;
}

// Returns how far a rectangle reaches along the area's rows and down them.
Point getRoom(Rect rectangle, const Matrix& areaToRectangle) {
    DIZ::transformRectBounds(inverse(areaToRectangle), rectangle);
    return {std::max(rectangle.x + rectangle.width, 0.0), std::max(rectangle.y + rectangle.height, 0.0)};
}

// A given size that has no room on the logical page is lowered for good.
uint32_t fitSize(std::optional<uint32_t>& given, double logicalRoom, double sheetRoom, uint32_t resolution) {
    constexpr double tolerance = 1e-6;
    const auto toPixels = [&](double room) { return uint32_t(room * resolution / unitsPerInch + tolerance); };
    if (!given)
        return toPixels(std::max(logicalRoom, sheetRoom));
    if (toPixels(logicalRoom) == 0)
        return 0;
    given = std::min(*given, toPixels(logicalRoom));
    return *given;
}

// The size of a pixel in internal units. Where the job leaves it open, pixels and device pixels meet in whole numbers.
Point getScaledPixelSize(const RasterSizes& sizes, const Point& logicalRoom) {
    const auto toWholeRatio = [](double size) {
        const double pixels = size * pixelsPerUnit;
        return (pixels >= 1 ? std::round(pixels) : 1 / std::round(1 / pixels)) / pixelsPerUnit;
    };
    const Point given{sizes.destinationWidth / *sizes.sourceWidth, sizes.destinationHeight / *sizes.sourceHeight};
    if (given.x > 0 || given.y > 0)
        return {given.x > 0 ? given.x : toWholeRatio(given.y), given.y > 0 ? given.y : toWholeRatio(given.x)};
    const double fitting = std::min(logicalRoom.x / *sizes.sourceWidth, logicalRoom.y / *sizes.sourceHeight);
    const double size = fitting > 0 ? toWholeRatio(fitting) : 0;
    return {size, size};
}

CPCL5Image describeRows(const ColorPalette& palette, uint32_t width) {
    switch (palette.encoding) {
    case ePixelEncoding::indexedByPlane:
    case ePixelEncoding::indexedByPixel:
        return {CPCL5Image::eSamples::indexed, std::bit_ceil(palette.bitsPerIndex), width, palette.colors};
    case ePixelEncoding::directByPlane:
        return {CPCL5Image::eSamples::direct, 1, width, {palette.colors.space, {}}};
    case ePixelEncoding::directByPixel:
        return {CPCL5Image::eSamples::direct, 8, width, {palette.colors.space, {}}};
    default:
        return {CPCL5Image::eSamples::ink, 1, width, {}};
    }
}

uint32_t countPlanes(const ColorPalette& palette) {
    if (palette.encoding == ePixelEncoding::indexedByPlane)
        return palette.bitsPerIndex;
    return palette.encoding == ePixelEncoding::directByPlane ? 3 : 1;
}

// Returns what each byte of a white row holds, or 0 if the palette has no white.
uint8_t getWhiteByte(const CPCL5Image& image) {
    if (image.samples != CPCL5Image::eSamples::indexed)
        return image.samples == CPCL5Image::eSamples::ink || image.palette.space == eColorSpace::cmy ? 0 : 0xFF;
    const size_t lastIndex = (1u << image.bitsPerComponent) - 1;
    for (size_t index = 0; index < image.palette.size() && index <= lastIndex; ++index)
        if (image.palette.getColor(index).isWhite())
            return uint8_t(index * (0xFF / lastIndex));
    return 0;
}

bool isZeroWhite(const CPCL5Image& image) {
    if (image.samples == CPCL5Image::eSamples::indexed)
        return image.palette.getColor(0).isWhite();
    return getWhiteByte(image) == 0;
}

// A foreground colour of another kind of palette has no part in an image, unless it comes through a pattern.
void preparePaint(PCL5Context& context, const ColorPalette& palette) {
    const PatternChoice& pattern = context.mpe().print_model.currentPattern;
    pcl5_prepare_marks(context, pattern);
    if (pattern.type == ePatternType::solid && context.graphics().color.space != palette.colors.space)
        context.graphics().color = Pcl5Color::black();
}

void openArea(PCL5Context& context, uint32_t width, uint32_t height, const Matrix& imageToCursor, bool isExplicit) {
    const ColorPalette& palette = context.state.color_state.getActive();
    const CPCL5Image image = describeRows(palette, width);
    context.state.rasterArea = {CRasterRowDecoder(width, countPlanes(palette), image.getBitsPerPixel()),
                                width,
                                height,
                                {imageToCursor.c, imageToCursor.d},
                                !(isZeroWhite(image) && context.device.getRopMode().sourceTransparent),
                                getWhiteByte(image),
                                isExplicit ? std::optional(context.state.cursor.position) : std::nullopt};
    pcl5_set_cursor(context, {imageToCursor.e, imageToCursor.f});
    preparePaint(context, palette);
    context.device.beginImage(image, imageToCursor);
}

// Drivers ask a plotter for the size of a plot that is one raster image. Where that is larger than the sheet, and the
// job has chosen none, the image gets a sheet with room for it.
void findPlaceOnPlotter(PCL5Context& context) {
    const std::optional<Point> plotSize = std::exchange(context.state.hpgl2_state.plotSize, {});
    const PageCtrlInfo& page = context.page();
    const bool isPrintersPage = isLandscape(page.format.orientation);
    if (!plotSize || context.device.pageHasMarks() || isPrintersPage)
        return;
    // A pen that gives the cursor its place is at the foot of a printer's page, but at the head of a plotter's sheet.
    Point cursor = context.state.cursor.position;
    if (cursor.y >= page.textLength)
        cursor.y = page.format.offset - page.topMargin;

    constexpr double slack = 6;
    const auto isLargerThanSheet = [&](const Point& size) {
        const Pcl5Sheet& sheet = context.device.getSheet();
        return size.x > sheet.width + slack || size.y > sheet.height + slack;
    };
    // Some plots are measured without the margins around them.
    const RasterGraphicsInfo& info = context.mpe().rast_info;
    const auto withMargins = [&](double side, double start, std::optional<uint32_t> pixels) {
        constexpr double widestMargins = 72;
        const double end = start / unitsPerPoint + pixels.value_or(0) * 72. / info.resolution;
        return std::clamp(end, side, side + widestMargins);
    };
    const Point size{withMargins(plotSize->x, page.format.offset + cursor.x, info.sizes.sourceWidth),
                     withMargins(plotSize->y, page.topMargin + cursor.y, info.sizes.sourceHeight)};
    constexpr double longestSide = longestCustomSide / 10;
    if (!page.format.isSizeChosen && isLargerThanSheet(size) && std::max(size.x, size.y) <= longestSide) {
        Pcl5PageSetup setup = pcl5_get_page_setup(context);
        setup.pageSize = pageSizeCustom;
        setup.customWidth = int32_t(std::lround(size.x * 10));
        setup.customHeight = int32_t(std::lround(size.y * 10));
        pcl5_set_page_device(context, setup);
    }
    if (isLargerThanSheet(*plotSize))
        DIZ::reportLoss(hpgl2::lossOfPlot);
    pcl5_set_cursor(context, cursor);
}

} // namespace

void pcl5_start_raster_graphics(PCL5Context& context, const RasterStart& start) {
    findPlaceOnPlotter(context);
    RasterGraphicsInfo& info = context.mpe().rast_info;
    RasterSizes& sizes = info.sizes;
    if (sizes.sourceWidth == 0u || sizes.sourceHeight == 0u)
        return;
    const PageCtrlInfo& page = context.page();
    const Point cursor = context.state.cursor.position;
    const double margin = getLeftMargin(context, start);
    const Matrix areaToCursor = getAreaToCursor(context, isTurned(context) ? Point{cursor.x, margin - page.topMargin}
                                                                           : Point{margin, cursor.y});
    const Point logicalRoom =
        getRoom({0, double(-page.topMargin), double(page.getWidth()), double(page.getLength())}, areaToCursor);

    uint32_t width = 0, height = 0;
    Point pixelSize{double(unitsPerInch) / info.resolution, double(unitsPerInch) / info.resolution};
    if (start.scaled && sizes.sourceWidth && sizes.sourceHeight) {
        width = *sizes.sourceWidth;
        height = *sizes.sourceHeight;
        pixelSize = getScaledPixelSize(sizes, logicalRoom);
    } else {
        const Point sheetRoom = getRoom({0, 0, double(page.format.physicalWidth), double(page.format.physicalLength)},
                                        DIZ::concat(areaToCursor, pcl5_cursor_to_sheet(context)));
        width = fitSize(sizes.sourceWidth, logicalRoom.x, sheetRoom.x, info.resolution);
        height = fitSize(sizes.sourceHeight, logicalRoom.y, sheetRoom.y, info.resolution);
    }
    if (width == 0 || height == 0 || pixelSize.x == 0 || pixelSize.y == 0)
        return;
    info.leftMargin = margin;
    openArea(context, width, height, DIZ::concat(Matrix{pixelSize.x, 0, 0, pixelSize.y}, areaToCursor),
             start.isExplicit);
}

Point pcl5_raster_row_step(const PCL5Context& context) {
    return getAreaToCursor(context, {}).map(0, double(unitsPerInch) / context.mpe().rast_info.resolution);
}

} // namespace DrunVexa::pcl5
