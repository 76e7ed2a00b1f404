// Brushes that the engine knows as patterns: tiles and shadings; and visual brushes that show their content once.
#include "drun/domadapter/brushes.h"

#include "common/pdfobjects/pdfobject.h"
#include "dom/domclone.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompath.h"
#include "dom/nodes/domsearch.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domfunction.h"
#include "dom/paint/domimagebrush.h"
#include "dom/paint/dommeshshading.h"
#include "dom/paint/domshading.h"
#include "dom/paint/domtilingbrush.h"
#include "dom/paint/domvisualbrush.h"
#include "drun/domadapter/cachekey.h"
#include "drun/domadapter/enginevalues.h"
#include "drun/domadapter/functions.h"
#include "drun/domadapter/sdkobject.h"
#include "drun/domadapter/transparencycheck.h"
#include "drun/engineterms.h"
#include "rip/colour/colour.h"
#include "rip/displaylist/list.h"
#include "rip/graphics/pagerecord.h"
#include "rip/kernel/fileglobals.h"
#include "rip/kernel/numbers.h"
#include "rip/patterns/patterns.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

namespace DIZ::domadapter {
namespace {

ps_value box(rip_context* ctx, const CDOMBox& b) {
    const float numbers[] = {static_cast<float>(std::min(b.llx, b.urx)), static_cast<float>(std::min(b.lly, b.ury)),
                             static_cast<float>(std::max(b.llx, b.urx)), static_cast<float>(std::max(b.lly, b.ury))};
    return numberArray(ctx, numbers);
}

ps_value matrixArray(rip_context* ctx, const Matrix& matrix) {
    const rip_matrix m = engineMatrix(matrix);
    return numberArray(ctx, std::array{m.a, m.b, m.c, m.d, m.tx, m.ty});
}

// ----- the entries that each type of shading has of its own

void describePlane(CDictBuilder& shading, const IDOMShadingPatternType1Brush& plane) {
    float domain[4];
    plane.getDomain(domain);
    shading.put("Domain"_n, numberArray(shading.ctx, domain));
    shading.put("Matrix"_n, matrixArray(shading.ctx, plane.getShadingMatrix()));
}

template<class Brush> void describeSweep(CDictBuilder& shading, const Brush& brush, std::span<const float> coords) {
    float domain[2];
    brush.getDomain(domain[0], domain[1]);
    bool beforeStart, afterEnd;
    brush.getExtend(beforeStart, afterEnd);
    CArrayBuilder extend(shading.ctx, 2);
    extend.set(0, ps_value::of_bool(beforeStart));
    extend.set(1, ps_value::of_bool(afterEnd));
    shading.put("Coords"_n, numberArray(shading.ctx, coords));
    shading.put("Domain"_n, numberArray(shading.ctx, domain));
    shading.put("Extend"_n, extend.release());
}

void describeAxis(CDictBuilder& shading, const IDOMShadingPatternType2Brush& axis) {
    const Point from = axis.getStartPoint(), to = axis.getEndPoint();
    describeSweep(shading, axis, std::array{float(from.x), float(from.y), float(to.x), float(to.y)});
}

void describeCircles(CDictBuilder& shading, const IDOMShadingPatternType3Brush& circles) {
    const Point from = circles.getStartCenter(), to = circles.getEndCenter();
    describeSweep(shading, circles,
                  std::array{float(from.x), float(from.y), circles.getStartRadius(), float(to.x), float(to.y),
                             circles.getEndRadius()});
}

// The data of a plot may have hundreds of megabytes, so the engines of all threads read the same ones.
ps_value meshData(rip_context* ctx, const shared_ptr<DrunVexa::IPDFString>& data) {
    const CEDLString& bytes = data->getValue();
    const auto owner = std::make_shared<shared_ptr<DrunVexa::IPDFString>>(data);
    const uint32_t mode = std::exchange(ctx->vm_mode, attr_global);
    const ps_value file = ps_file_of_memory(ctx, reinterpret_cast<const uint8_t*>(bytes.data()),
                                            static_cast<int64_t>(bytes.size()), owner, "");
    ctx->vm_mode = mode;
    if (file.is_error())
        throw CEngineFailure{file.status()};
    return file;
}

// The colours of the vertices are scaled from the ranges of `scaled`, unless it is null.
void describeMesh(CDictBuilder& shading, const IDOMShadingPatternType4567Brush& mesh, const IDOMColorSpace* scaled) {
    CEDLVector<float> decode = mesh.getDecode();
    if (float low[3], high[3]; scaled && decode.size() == 10 && hasOwnRanges(*scaled, low, high))
        for (size_t i = 0; i < 6; ++i)
            decode[4 + i] = (decode[4 + i] - low[i / 2]) / (high[i / 2] - low[i / 2]);
    shading.put("DataSource"_n, meshData(shading.ctx, mesh.getDataSource()));
    shading.put("Decode"_n, numberArray(shading.ctx, {decode.data(), decode.size()}));
    shading.put("BitsPerCoordinate"_n, ps_value::of_int(mesh.getBitsPerCoordinate()));
    shading.put("BitsPerComponent"_n, ps_value::of_int(mesh.getBitsPerComponent()));
    if (mesh.getShadingType() == 5)
        shading.put("VerticesPerRow"_n, ps_value::of_int(mesh.getVerticesPerRow()));
    else
        shading.put("BitsPerFlag"_n, ps_value::of_int(mesh.getBitsPerFlag()));
}

// Radial gradients paint a background in their outermost colour. Where the circles lie within each other, the shading
// itself can go on outwards instead. In pdftoppm 22.12 a background shows through a translucent shading. Returns null
// when the background is needed, or there is none.
shared_ptr<IDOMShadingPatternBrush> replaceBackground(IEDLClassFactory* factory, IDOMShadingPatternBrush& brush) {
    const shared_ptr<IDOMColor> background = brush.getBackground();
    CDOMBox box;
    if (!background || brush.getBrushType() != eShadingPatternType3Brush || brush.getBBox(box))
        return nullptr;
    auto& circles = static_cast<IDOMShadingPatternType3Brush&>(brush);
    const Point from = circles.getStartCenter(), to = circles.getEndCenter();
    const double distance = std::hypot(to.x - from.x, to.y - from.y);
    const shared_ptr<IDOMColorSpace> space = brush.getColorSpace();
    bool beforeStart, afterEnd;
    circles.getExtend(beforeStart, afterEnd);
    // A background also shows in the inner circle, unless the shading goes on there.
    if (!(distance + circles.getEndRadius() < 0.999 * circles.getStartRadius()) ||
        (!afterEnd && circles.getEndRadius() > 0) || !colorSpacesEqual(background->getColorSpace(), space))
        return nullptr;
    float start, end;
    circles.getDomain(start, end);
    CEDLVector<float> outermost;
    brush.getFunction()->evaluate({start}, outermost);
    for (uint32_t i = 0; i < outermost.size(); ++i)
        if (std::abs(outermost[i] - background->getComponentValue(i)) > 1e-4F)
            return nullptr;
    const shared_ptr<IDOMShadingPatternType3Brush> extended = cloneObject(circles, factory);
    extended->setExtend(true, afterEnd);
    extended->setBackground(nullptr);
    // pdftocairo 22.12 gets the colour around the circles right only where the shading ends with it.
    if (const auto backwards = dynamicCast<IDOMStitchingFunction>(brush.getFunction());
        backwards && backwards->getNumFunctions() == 1 && backwards->getEncode() == CEDLVector<float>{end, start}) {
        extended->setFunction(backwards->getFunction(0));
        extended->setStartCenter(to);
        extended->setStartRadius(circles.getEndRadius());
        extended->setEndCenter(from);
        extended->setEndRadius(circles.getStartRadius());
        extended->setExtend(afterEnd, true);
    }
    return extended;
}

// ----- tiles

// The engine's coordinates have limits: tiles that begin far away begin by whole steps nearer.
Matrix nearby(const Matrix& pattern, const Matrix& ctm, const CDOMBox& b, float xStep, float yStep) {
    constexpr double limit = 499990;
    Rect area{std::min(b.llx, b.urx), std::min(b.lly, b.ury), std::abs(b.urx - b.llx), std::abs(b.ury - b.lly)};
    transformRectBounds(concat(pattern, ctm), area);
    const double det = pattern.determinant();
    if ((area.x >= -limit && area.y >= -limit && area.x + area.width <= limit && area.y + area.height <= limit) ||
        det == 0 || xStep == 0 || yStep == 0)
        return pattern;
    const double x = std::fmod((pattern.d * pattern.e - pattern.c * pattern.f) / det, xStep);
    const double y = std::fmod((pattern.a * pattern.f - pattern.b * pattern.e) / det, yStep);
    Matrix moved = pattern;
    moved.e = x * pattern.a + y * pattern.c;
    moved.f = x * pattern.b + y * pattern.d;
    return moved;
}

// An image in a cell far smaller than a pixel would vanish. A larger cell looks as it should. But where only a few
// cells lie in each pixel, the engine shows the tone of all.
Matrix atLeastOnePixel(const Matrix& pattern, const Matrix& ctm, float xStep, float yStep) {
    const Matrix m = concat(pattern, ctm);
    constexpr double smallest = 1.0 / 16;
    const auto growth = [](double pixels) { return pixels > 0 && pixels < smallest ? 1 / pixels : 1; };
    const double x = growth(std::hypot(m.a, m.b) * std::abs(xStep)), y = growth(std::hypot(m.c, m.d) * std::abs(yStep));
    return concat(Matrix{x, 0, 0, y, 0, 0}, pattern);
}

// The engine fits the steps and the place of most upright patterns to whole pixels. Then a pattern looks the same from
// each of its cells, and this matrix begins with the one nearest to the device's origin: so the marks of a symbol that
// stands in thousands of places share a few patterns. It returns none where cells may be placed otherwise.
std::optional<rip_matrix> firstCell(const gstate& gs, const Matrix& pattern, float xStep, float yStep) {
    rip_matrix m;
    mtx_concat(m, engineMatrix(pattern), gs.ctm);
    const bool isUpright = m.b == 0 && m.c == 0, liesOnSide = m.a == 0 && m.d == 0;
    constexpr uint32_t byPixels = dev_takes_regions | dev_keeps_geometry;
    if (isUpright == liesOnSide || !gs.page_device || (gs.device_flags & byPixels) != dev_takes_regions)
        return std::nullopt;
    const auto wholeStep = [](float scale, float step) { return std::abs(std::floor(scale * std::abs(step) + 0.5F)); };
    const float width = isUpright ? wholeStep(m.a, xStep) : wholeStep(m.c, yStep);
    const float height = isUpright ? wholeStep(m.d, yStep) : wholeStep(m.b, xStep);
    const float least = 2.0F * static_cast<float>(gs.page_device->samples_per_pixel); // Smaller cells are enlarged.
    constexpr float most = 1 << 20; // Up to here, the numbers of pixels are exact.
    if (!(width >= least && height >= least && std::abs(m.tx) < most && std::abs(m.ty) < most))
        return std::nullopt;
    m.tx = std::round(m.tx) - width * std::floor(std::round(m.tx) / width);
    m.ty = std::round(m.ty) - height * std::floor(std::round(m.ty) / height);
    return m;
}

struct CSpan {
    double from, to;
};

// Returns the parts of a cell's side that can be seen, in ascending order. `seen` is what the page shows of the
// pattern. Each part gets a margin, as the engine rounds steps to pixels.
std::vector<CSpan> findVisibleSpans(CSpan side, CSpan seen, double margin, double step) {
    constexpr double farthest = 4; // Behind this many steps the rounding may be more than the margin.
    const double tolerance = std::min(margin / 8, (seen.to - seen.from) / 2); // A cell around it may be tiny.
    const double first = std::ceil((seen.from + tolerance - side.to) / step);
    const double last = std::floor((seen.to - tolerance - side.from) / step);
    if (!(first >= -farthest && last <= farthest))
        return {side};
    std::vector<CSpan> spans;
    for (double number = last; number >= first; --number) {
        const double from = std::max(side.from, seen.from - number * step - margin);
        const double to = std::min(side.to, seen.to - number * step + margin);
        if (!spans.empty() && from <= spans.back().to)
            spans.back().to = to;
        else
            spans.push_back({from, to});
    }
    return spans;
}

// Makes { /DOMNode get gsave dup VexaDOMPaintCell grestore pop }. If there are several parts, the cell is drawn for
// each of them, clipped to it.
ps_value cellProcedure(rip_context* ctx, const std::vector<Rect>& parts) {
    std::vector<ps_value> steps{"DOMNode"_n, "get"_xn};
    for (const Rect& part : parts) {
        steps.push_back("gsave"_xn);
        if (parts.size() > 1) {
            for (const double number : {part.x, part.y, part.width, part.height})
                steps.push_back(ps_value::of_real(static_cast<float>(number)));
            steps.push_back("rectclip"_xn);
        }
        for (const ps_value step : {"dup"_xn, engineName(ctx, "VexaDOMPaintCell").executable(), "grestore"_xn})
            steps.push_back(step);
    }
    steps.push_back("pop"_xn);
    CArrayBuilder procedure(ctx, steps.size());
    for (size_t i = 0; i < steps.size(); ++i)
        procedure.set(i, steps[i]);
    procedure.array->attributes |= attr_exec | attr_procedure;
    return procedure.release();
}

// Limits the memory of the display lists that are recorded while it lives. A page may have hundreds of patterns with
// large images, and each thread has its own lists. So when all of them take as much as four full ones, new ones go to
// their files.
class CListLimit {
public:
    CListLimit(rip_context* ctx, int32_t bytes) : m_ctx(ctx), m_outer(ctx->params.disp_list_spill_bytes) {
        if (bytes <= 0)
            return;
        const int64_t left = 4 * int64_t(bytes) - dl_total_bytes(ctx);
        ctx->params.disp_list_spill_bytes = int32_t(std::clamp<int64_t>(left, 1, bytes));
    }
    ~CListLimit() { m_ctx->params.disp_list_spill_bytes = m_outer; }
    CListLimit(const CListLimit&) = delete;
    CListLimit& operator=(const CListLimit&) = delete;

private:
    rip_context* const m_ctx;
    const int32_t m_outer;
};

// A shading in a cell takes time and memory for each of its pixels.
bool isMuchLarger(const Rect& cell, const Rect& seen) {
    constexpr double muchLarger = 4, littleWork = 32 * 32; // pixels
    return cell.width * cell.height >= std::max(muchLarger * seen.width * seen.height, littleWork);
}

struct CTilePlacement {
    int32_t mode;
    Rect viewbox, viewport;
};

// Returns nothing for a brush that is no picture.
std::optional<CTilePlacement> placementOf(const IDOMBrush& brush) {
    const auto of = [](const auto& tile) {
        return CTilePlacement{tile.getTileMode(), tile.getViewbox(), tile.getViewport()};
    };
    if (brush.getBrushType() == eVisualBrush)
        return of(static_cast<const IDOMVisualBrush&>(brush));
    if (brush.getBrushType() == eImageBrush || brush.getBrushType() == eMaskedBrush)
        return of(static_cast<const IDOMImageBrush&>(brush));
    return std::nullopt;
}

// Makes a pattern with one cell, whose step is so long that no other cell falls into the area.
shared_ptr<IDOMTilingPatternBrush> makeSingleCell(IEDLClassFactory* factory, IDOMTransformableBrush& brush, Rect cell,
                                                  Rect area) {
    transformRectBounds(brush.getTransform(), cell);
    intersectRect(cell, area);
    if (!(cell.width > 0 && cell.height > 0))
        return nullptr;
    const shared_ptr<IDOMTransformableBrush> opaque = cloneObject(brush, factory);
    opaque->setOpacity(1);
    const auto content = IDOMPathNode::create(factory, IDOMPathGeometry::createFromRect(factory, cell), opaque);
    const auto step = static_cast<float>(2 * std::max(area.width, area.height));
    return IDOMTilingPatternBrush::create(factory, content, cell, IDOMTilingPatternBrush::eColored, nullptr, step, step,
                                          IDOMTilingPatternBrush::eNoDistortion, Matrix());
}

// Gives each mirror image in a cell its own pixels. Where two of them touch the same ones, translucent content would
// show a line.
shared_ptr<IDOMTilingPatternBrush> separateMirrors(IEDLClassFactory* factory, IDOMTilingPatternBrush& tiles) {
    const auto makeGroup = [factory](bool knockout) {
        return IDOMTransparencyGroup::create(factory, Matrix(), nullptr, 1, nullptr, eBlendNormal, nullptr, false,
                                             knockout);
    };
    const shared_ptr<IDOMTransparencyGroup> cell = makeGroup(true);
    for (IDOMNode* image = tiles.getVisual()->firstChild(); image; image = image->nextSibling()) {
        const shared_ptr<IDOMTransparencyGroup> group = makeGroup(false);
        image->cloneTreeInto(factory, group);
        cell->appendChild(group);
    }
    const shared_ptr<IDOMTilingPatternBrush> separated = cloneObject(tiles, factory);
    separated->setVisual(cell);
    return separated;
}

} // namespace

void releasePatterns(rip_context* ctx) {
    for (const auto& [key, pattern] : std::exchange(getPageContext(ctx)->patterns, {}))
        ps_unref(ctx, pattern);
}

bool showsOnce(IDOMBrush& brush) {
    const std::optional<CTilePlacement> placement = placementOf(brush);
    return placement && placement->mode == eTileNone;
}

bool isDegenerate(IDOMBrush& brush) {
    const std::optional<CTilePlacement> tile = placementOf(brush);
    if (!tile && brush.getBrushType() != eLinearGradientBrush && brush.getBrushType() != eRadialGradientBrush)
        return false;
    if (static_cast<IDOMTransformableBrush&>(brush).getTransform().determinant() == 0)
        return true;
    return tile && (tile->viewbox.width == 0 || tile->viewbox.height == 0 || tile->viewport.width == 0 ||
                    tile->viewport.height == 0);
}

shared_ptr<IDOMTilingPatternBrush> CBrushes::tilesOf(IDOMBrush& brush) const {
    if (showsOnce(brush))
        return makeSingleCell(m_page.factory, static_cast<IDOMTransformableBrush&>(brush), placementOf(brush)->viewport,
                              m_space.clipBounds());
    if (brush.getBrushType() == eVisualBrush)
        return tilesOfVisual(static_cast<IDOMVisualBrush&>(brush));
    return static_cast<IDOMImageBrush&>(brush).getEquivalentTilingBrush(m_page.factory);
}

shared_ptr<IDOMTilingPatternBrush> CBrushes::tilesOfVisual(IDOMVisualBrush& brush) const {
    if (!m_page.targetSpace || brush.getTileMode() == eTileTile)
        return brush.getEquivalentTilingBrush(m_page.factory);
    // Nobody sees which way round a tile lies that is no larger than two pixels.
    const Matrix m = concat(brush.getTransform(), toMatrix(state().ctm));
    const Rect port = brush.getViewport();
    const bool isTiny = std::max(std::hypot(m.a, m.b) * port.width, std::hypot(m.c, m.d) * port.height) <= 2;
    CPageContext::CMirroredTiles& known = m_page.findings.mirroredTiles[{&brush, isTiny}];
    if (known.tiles)
        return known.tiles;
    known.brush = &brush;
    if (isTiny) {
        const shared_ptr<IDOMVisualBrush> plain = cloneObject(brush, m_page.factory);
        plain->setTileMode(eTileTile);
        known.tiles = plain->getEquivalentTilingBrush(m_page.factory);
    } else {
        known.tiles = brush.getEquivalentTilingBrush(m_page.factory);
        const auto isVisible = [this](const auto& layers) { return !m_page.hides(layers); };
        if (m_page.pageHasTransparency && DIZ::hasTransparency(m_page.factory, *brush.getVisual(), isVisible))
            known.tiles = separateMirrors(m_page.factory, *known.tiles);
    }
    return known.tiles;
}

// A cell that is cut to the clip, as tilesOf does it, differs from band to band, and so do the pixels in it.
shared_ptr<IDOMBrush> CBrushes::fitToMark(shared_ptr<IDOMBrush> brush, Rect bounds) const {
    if (m_page.output || !showsOnce(*brush) || isDegenerate(*brush) || bounds.isEmpty() || state().ctm_inv_det == 0)
        return brush;
    constexpr double margin = 3, largest = 100000; // pixels; the engine's coordinates have limits
    transformRectBounds(toMatrix(state().ctm), bounds);
    if (std::max(bounds.width, bounds.height) > largest)
        return brush;
    const Rect area = m_space.boundsInUserSpace(
        {bounds.x - margin, bounds.y - margin, bounds.width + 2 * margin, bounds.height + 2 * margin});
    const shared_ptr<IDOMTilingPatternBrush> cell = makeSingleCell(
        m_page.factory, static_cast<IDOMTransformableBrush&>(*brush), placementOf(*brush)->viewport, area);
    if (!cell)
        return brush;
    cell->setOpacity(brush->getOpacity());
    return cell;
}

// Patterns that are meant to show once often have a cell far larger than the page. The parts of such a cell that the
// page shows are returned, and all of any other cell.
std::vector<Rect> CBrushes::findVisibleParts(const CDOMBox& cell, const Matrix& toDevice, float xStep,
                                             float yStep) const {
    constexpr double margin = 4, littleWork = 128 * 128; // pixels; such a cell may be drawn faster if it is whole
    const device_box& clip = state().clip->box;
    const Rect page = m_space.paper().value_or(Rect{clip.x0, clip.y0, clip.x1 - clip.x0, clip.y1 - clip.y0});
    const Rect whole = cell.toRect();
    Rect covered = whole;
    transformRectBounds(toDevice, covered);
    Matrix toPattern;
    if (covered.width * covered.height < littleWork || !isMuchLarger(covered, page) ||
        !invertMatrix(toDevice, toPattern))
        return {whole};
    Rect seen = page, around{page.x - margin, page.y - margin, page.width + 2 * margin, page.height + 2 * margin};
    transformRectBounds(toPattern, seen);
    transformRectBounds(toPattern, around);
    std::vector<Rect> parts;
    for (const CSpan& y : findVisibleSpans({whole.y, whole.y + whole.height}, {seen.y, seen.y + seen.height},
                                           seen.y - around.y, std::abs(yStep)))
        for (const CSpan& x : findVisibleSpans({whole.x, whole.x + whole.width}, {seen.x, seen.x + seen.width},
                                               seen.x - around.x, std::abs(xStep)))
            parts.push_back({x.from, y.from, x.to - x.from, y.to - y.from});
    return parts;
}

// Makes it the current colour's pattern; `cached` keeps it for the page.
CPaintTask CBrushes::setPattern(ps_dict* dictionary, const Matrix& m, ps_value* cached,
                                const std::optional<Rect>& seen) {
    const ps_holder matrix(m_ctx, matrixArray(m_ctx, m));
    ps_holder instance;
    std::optional<device_box> box;
    if (seen)
        box = {static_cast<float>(seen->x), static_cast<float>(seen->x + seen->width), static_cast<float>(seen->y),
               static_cast<float>(seen->y + seen->height)};
    co_await engine(pattern_make(m_ctx, dictionary, matrix.get(), instance, box));
    if (cached)
        *cached = ps_ref(instance);
    check(ps_ostack_reserve(m_ctx, 1));
    *++m_ctx->op = instance.release();
}

CPageContext::CUncoloredCell& CBrushes::examineUncoloredCell(const shared_ptr<IDOMNode>& cell) {
    const auto [known, isNew] = m_page.findings.uncoloredCells.try_emplace(cell);
    if (isNew) {
        known->second.hasMasks = containsNode(*cell, [](IDOMNode& node) { return bool(getOpacityMaskOf(node)); });
        known->second.hasColors = showsPictures(*cell);
    }
    return known->second;
}

// A tiling pattern, as the engine is to have it.
struct CBrushes::CTiling {
    shared_ptr<IDOMNode> visual;
    int type;
    CDOMBox area;
    std::vector<Rect> parts;  // Only these parts of the cell are seen.
    std::optional<Rect> seen; // The pattern is seen nowhere else in device space, or may be anywhere.
    float xStep, yStep;
    Matrix matrix;
    std::optional<rip_matrix> place; // See firstCell.
    bool takesColor;                 // The marks of the cell have the colour of the painted mark, which is `color`.
    bool uncolored; // The engine gives them that colour. Otherwise it is in force while the cell is drawn.
    CEngineColorSpace space;
    std::vector<float> color;
    bool keepsOverprint; // The marks of the cell overprint as the painted mark does, because they take its colour.
    bool dropsFunctions; // The transfer functions of the painted mark don't hold in the cell.
};

CPaintTask CBrushes::makeTiling(const CTiling& tiling, ps_value& made) {
    CDictBuilder pattern(m_ctx, 0);
    pattern.put("PatternType"_n, ps_value::of_int(1));
    pattern.put("PaintType"_n, ps_value::of_int(tiling.uncolored ? 2 : 1));
    pattern.put("TilingType"_n, ps_value::of_int(std::clamp(tiling.type, 1, 3)));
    pattern.put("BBox"_n, box(m_ctx, tiling.area));
    pattern.put("XStep"_n, ps_value::of_real(tiling.xStep));
    pattern.put("YStep"_n, ps_value::of_real(tiling.yStep));
    if (tiling.uncolored && tiling.space.profile >= 0)
        pattern.put("ICCBased"_n, ps_value::of_int(tiling.space.profile));
    check(pushSDKObject(m_ctx, tiling.visual.get()));
    pattern.put("DOMNode"_n, *m_ctx->op--);
    pattern.put("PaintProc"_n, cellProcedure(m_ctx, tiling.parts));
    // The cell is recorded by itself: how the mark is composited applies to all its tiles together.
    const CSurroundingsGuard around(m_around);
    m_around.transparency = {};
    m_around.knockout = false;
    m_around.isInCell = !m_page.output;
    const auto sent = std::exchange(m_page.sentTransparency, tr_params{});
    const bool isolates = tiling.dropsFunctions || (state().overprint() && !tiling.keepsOverprint);
    if (isolates)
        check(gs_push(m_ctx));
    m_around.keepsOverprint = tiling.keepsOverprint;
    if (!tiling.keepsOverprint)
        co_await m_colors.setOverprint(false, false);
    if (tiling.dropsFunctions)
        co_await m_colors.dropDeviceFunctions();
    {
        const CListLimit limit(m_ctx, m_page.patternListLimit);
        co_await setPattern(pattern.dict, tiling.matrix, &made, tiling.seen);
    }
    if (isolates)
        co_await engine(gs_pop(m_ctx));
    if (m_page.output) // each stream has its own
        m_page.blackPointCompensation = eBPCNone;
    m_page.sentTransparency = sent;
}

// Returns false if the clip shows nothing of the tiles.
bool CBrushes::placeTiling(const IDOMTilingPatternBrush& brush, CTiling& tiling) const {
    const Matrix toDevice = toMatrix(state().ctm);
    tiling.matrix = nearby(brush.getTransform(), toDevice, tiling.area, tiling.xStep, tiling.yStep);
    if (m_page.targetSpace)
        tiling.matrix = atLeastOnePixel(tiling.matrix, toDevice, tiling.xStep, tiling.yStep);
    tiling.parts = {tiling.area.toRect()};
    if (m_page.output)
        return true;
    if (tiling.type != IDOMTilingPatternBrush::eNoDistortion)
        tiling.place = firstCell(state(), tiling.matrix, tiling.xStep, tiling.yStep);
    if (Matrix toPattern; tiling.place && invertMatrix(toDevice, toPattern))
        tiling.matrix = concat(toMatrix(*tiling.place), toPattern);
    else
        tiling.place.reset();
    tiling.parts = findVisibleParts(tiling.area, concat(tiling.matrix, toDevice), tiling.xStep, tiling.yStep);
    if (tiling.parts.size() == 1) {
        const Rect& part = tiling.parts[0];
        tiling.area = {part.x, part.y, part.x + part.width, part.y + part.height};
    }
    return !tiling.parts.empty(); // Only the gap between two cells may be seen.
}

// A page is drawn in many bands, and the shapes of a map may be far smaller than the cells that fill them. Where many
// marks share a pattern, one cell for all takes less time than a part of it for each.
std::optional<Rect> CBrushes::findSeenArea(const CTiling& tiling, const std::optional<Rect>& area) {
    constexpr int mostParts = 4;
    Rect cell = tiling.area.toRect(), seen = m_space.window();
    transformRectBounds(concat(tiling.matrix, toMatrix(state().ctm)), cell);
    // Lines without any width show, too.
    const device_box& clip = state().clip->box;
    intersectRect(seen, withMargin({clip.x0, clip.y0, clip.x1 - clip.x0, clip.y1 - clip.y0}));
    if (area)
        intersectRect(seen, withMargin(*area));
    if (seen.isEmpty()) // The mark lies in a part of a cell that nobody sees.
        seen = {0, 0, 0, 0};
    if (!isMuchLarger(cell, seen))
        return {};
    const CCacheKey whole = keyOfTiling(tiling);
    if (m_page.patterns.contains(whole.bytes))
        return {};
    if (++m_page.findings.partsOfPatterns[whole.bytes] <= mostParts)
        return seen;
    return isMuchLarger(cell, m_space.window()) ? std::optional(m_space.window()) : std::nullopt;
}

// The caller owns the reference to the space.
CPaintTask CBrushes::takeCurrentColor(CTiling& tiling) {
    co_await engine(ps_exec(m_ctx, "currentcolor"_xn));
    const int n = colour_ncomps(state().colour);
    tiling.color.resize(static_cast<size_t>(n));
    check(ps_pop_floats(m_ctx, m_ctx->op - n + 1, tiling.color.data(), n));
    ps_pop(m_ctx, n);
    tiling.space = {ps_ref(state().colour.space), state().colour.icc_index};
}

// Marks share a pattern where nothing of this differs.
CCacheKey CBrushes::keyOfTiling(const CTiling& tiling) const {
    CCacheKey key;
    key.add(tiling.visual.get());
    key.add(tiling.area);
    for (const Rect& part : tiling.parts)
        key.add(part);
    key.add(tiling.xStep);
    key.add(tiling.yStep);
    key.add(tiling.uncolored);
    if (tiling.takesColor && !tiling.uncolored) {
        key.add(tiling.space.space);
        key.add(tiling.space.profile);
        for (const float component : tiling.color)
            key.add(component);
    }
    if (m_page.output) {
        key.addPlace(concat(tiling.matrix, toMatrix(state().ctm)));
    } else {
        if (tiling.place) {
            key.add(*tiling.place);
        } else {
            key.add(tiling.matrix);
            key.add(state().ctm);
        }
        key.add(m_page.blackPointCompensation);
    }
    if (tiling.seen)
        key.add(*tiling.seen);
    if (tiling.keepsOverprint)
        key.add(std::array{state().overprint(), state().overprint_mode()});
    if (tiling.uncolored) {
        key.add(state().transfer);
        key.add(tiling.space.profile); // The pattern's dictionary has it.
    }
    return key;
}

CPaintTask CBrushes::setTiling(IDOMTilingPatternBrush& brush, const CColorManagement& management, eBrushUse& use,
                               const std::optional<Rect>& area) {
    co_await engine(rip_spend(m_ctx, 20 * platform::work_budget::per_mark));
    CTiling tiling{};
    tiling.visual = brush.getVisual();
    tiling.area = brush.getBBox();
    brush.getStep(tiling.xStep, tiling.yStep);
    tiling.type = m_page.exactPatternSteps ? int(IDOMTilingPatternBrush::eNoDistortion) : int(brush.getTilingType());
    if (!tiling.visual || tiling.area.llx == tiling.area.urx || tiling.area.lly == tiling.area.ury) {
        use = eBrushUse::nothing;
        co_return;
    }
    const shared_ptr<IDOMColor> given = brush.getPatternColor();
    if (given && examineUncoloredCell(tiling.visual).hasColors) {
        // Marks that share a cell and a colour share the pattern, too.
        shared_ptr<IDOMNode>& content = examineUncoloredCell(tiling.visual).colored[given->hashOrThrow()];
        if (!content)
            content = brush.getColoredTilingBrush(m_page.factory)->getVisual();
        const shared_ptr<IDOMTilingPatternBrush> colored = cloneObject(brush, m_page.factory);
        colored->setPaintType(IDOMTilingPatternBrush::eColored);
        colored->setVisual(content);
        co_await setTiling(*colored, management, use, area);
        co_return;
    }
    tiling.takesColor = brush.getPaintType() == IDOMTilingPatternBrush::eUncolored;
    // The engine's uncoloured cells have no colours at all, but masks need theirs.
    tiling.uncolored = tiling.takesColor && !examineUncoloredCell(tiling.visual).hasMasks;
    if (tiling.takesColor) {
        if (given)
            co_await m_colors.setColor(given, management);
        co_await takeCurrentColor(tiling);
    }
    const ps_holder space(m_ctx, tiling.space.space);
    if (!placeTiling(brush, tiling)) {
        use = eBrushUse::nothing;
        co_return;
    }
    if (!m_page.output)
        tiling.seen = findSeenArea(tiling, area);
    // The cell counts on the black point compensation that it finds. A request to the devices within the cell would
    // make the engine draw the tiles one by one.
    if (!m_page.output && !(tiling.takesColor && given))
        m_colors.setRenderingIntent(management, nullptr);
    // The functions of the mark go with the mark's colour, which a coloured cell doesn't take.
    tiling.dropsFunctions = !tiling.uncolored && !(state().state_flags & state_default_transfer);
    tiling.keepsOverprint = tiling.takesColor && !m_page.output;

    const CCacheKey key = keyOfTiling(tiling);
    if (const auto known = m_page.patterns.find(key.bytes); known != m_page.patterns.end()) {
        check(ps_push_ref(m_ctx, known->second));
    } else {
        ps_value made{rip_status::ok};
        co_await makeTiling(tiling, made);
        // There is no limit as for shadings: the page's display list keeps these patterns anyway, and they would only
        // be made again.
        m_page.patterns.emplace(key.bytes, made);
    }
    if (tiling.uncolored)
        co_await setUncoloredPattern(tiling);
    else
        co_await engine(ps_exec(m_ctx, "setpattern"_xn));
}

// Takes the pattern from the operand stack.
CPaintTask CBrushes::setUncoloredPattern(const CTiling& tiling) {
    const ps_value pattern = *m_ctx->op--;
    const ps_holder held(m_ctx, pattern);
    CArrayBuilder array(m_ctx, 2);
    array.set(0, "Pattern"_n);
    array.set(1, ps_ref(tiling.space.space));
    co_await engine(colour_set_space(m_ctx, array.array));
    state().colour.icc_index = tiling.space.profile;
    const bool indexed = state().colour.flags & cspace_indexed;
    check(ps_ostack_reserve(m_ctx, static_cast<int>(tiling.color.size()) + 1));
    for (const float v : tiling.color)
        *++m_ctx->op = indexed ? ps_value::of_int(std::lround(v)) : ps_value::of_real(v);
    *++m_ctx->op = ps_ref(pattern);
    co_await engine(ps_exec(m_ctx, "setcolor"_xn));
}

CPaintTask CBrushes::setShading(IDOMShadingPatternBrush& brush, const CColorManagement& management) {
    // What has shrunk to a line, such as an ellipse without a width, leaves only the background to see. Of such a
    // pattern in a written file, pdftoppm 22.12 would draw nothing at all.
    if (const shared_ptr<IDOMColor> background = brush.getBackground();
        background && brush.getTransform().determinant() == 0) {
        co_await m_colors.setColor(background, management);
        co_return;
    }
    if (m_page.output) {
        if (const shared_ptr<IDOMShadingPatternBrush> extended = replaceBackground(m_page.factory, brush)) {
            co_await setShading(*extended, management);
            co_return;
        }
    }
    const shared_ptr<IDOMColorSpace> space = brush.getColorSpace();
    const shared_ptr<IDOMFunction> function = brush.getFunction();
    m_colors.setRenderingIntent(management, space.get());
    if (!m_colors.findColorSpace(space))
        co_await m_colors.makeColorSpace(space);
    const CEngineColorSpace engineSpace = *m_colors.findColorSpace(space);

    const IDOMColorSpace* const scaled = m_colors.scaledSpace(space.get());

    // Meshes are large, and a writer has to tell each new shading from those that it has written.
    CCacheKey key;
    if (uint64_t hash = 0; brush.hash(hash)) {
        key.add(hash);
        key.add(state().ctm);
        if (!m_page.output) { // The engine keeps the background as the device has it.
            key.add(state().transfer);
            key.add(std::array{state().black_generation, state().undercolor_removal, state().rendering_intent});
            key.add(std::array{state().overprint(), state().overprint_mode()});
        }
        if (const auto known = m_page.patterns.find(key.bytes); known != m_page.patterns.end()) {
            check(ps_push_ref(m_ctx, known->second));
            co_await engine(ps_exec(m_ctx, "setpattern"_xn));
            co_return;
        }
    }

    const int32_t type = brush.getShadingType();
    CDictBuilder shading(m_ctx);
    shading.put("ShadingType"_n, ps_value::of_int(type));
    shading.put("ColorSpace"_n, ps_ref(engineSpace.space));
    if (engineSpace.profile >= 0)
        shading.put("ICCBased"_n, ps_value::of_int(engineSpace.profile));
    if (CDOMBox area; brush.getBBox(area))
        shading.put("BBox"_n, box(m_ctx, area));
    if (const shared_ptr<IDOMColor> background = brush.getBackground())
        shading.put("Background"_n, numberArray(m_ctx, m_colors.componentsOf(*background, *space)));
    if (function)
        shading.put("Function"_n, shadingFunction(m_ctx, function, scaled));
    if (m_page.output && brush.getAntiAlias())
        shading.put("AntiAlias"_n, ps_true);

    if (type == 1)
        describePlane(shading, static_cast<const IDOMShadingPatternType1Brush&>(brush));
    else if (type == 2)
        describeAxis(shading, static_cast<const IDOMShadingPatternType2Brush&>(brush));
    else if (type == 3)
        describeCircles(shading, static_cast<const IDOMShadingPatternType3Brush&>(brush));
    else
        describeMesh(shading, static_cast<const IDOMShadingPatternType4567Brush&>(brush), function ? nullptr : scaled);

    CDictBuilder pattern(m_ctx);
    pattern.put("PatternType"_n, ps_value::of_int(2));
    pattern.put("Shading"_n, shading.release());
    ps_value made{rip_status::ok};
    co_await setPattern(pattern.dict, brush.getTransform(), key.bytes.empty() ? nullptr : &made);
    if (!m_page.output) // The engine has read it, and thousands of marks may have a gradient each.
        ps_dict_remove(m_ctx, pattern.dict, "Shading"_n);
    if (made) {
        // A page may have a gradient of its own for each mark. One that is written comes out twice if it is forgotten
        // too early.
        const size_t mostPatterns = m_page.output ? 10'000 : 1000;
        if (m_page.patterns.size() >= mostPatterns)
            releasePatterns(m_ctx);
        m_page.patterns.emplace(key.bytes, made);
    }
    co_await engine(ps_exec(m_ctx, "setpattern"_xn));
}

} // namespace DIZ::domadapter
