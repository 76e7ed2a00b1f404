/*
 * Makes a brush the engine's current colour, and answers questions that decide how a mark is
 * painted. setBrush first moves the opacity into the transparency in force and then passes the
 * brush on by its type to the colours, the tilings or the shadings. A linear gradient is replaced
 * by an equivalent brush, with which setBrush calls itself. singleTileOf offers a simpler brush
 * when a mark shows just one tile. What is found out about a cell is stored in the page's
 * findings, so a cell shared by many marks is searched once.
 */
#include "drun/domadapter/brushes.h"

#include "controller/losses.h"
#include "dom/domclone.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domopacity.h"
#include "dom/nodes/dompath.h"
#include "dom/nodes/domsearch.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domgradient.h"
#include "dom/paint/domimagebrush.h"
#include "dom/paint/domshading.h"
#include "dom/paint/domtilingbrush.h"
#include "dom/paint/domvisualbrush.h"
#include "drun/domadapter/brushmasks.h"
#include "drun/domadapter/transparencycheck.h"
#include "drun/engineterms.h"

namespace DIZ::domadapter {

// This is a coroutine that keeps references, so the brush, `use` and the area must live until the
// task has finished.
CPaintTask CBrushes::setBrush(IDOMBrush& brush, const CColorManagement& management, eBrushUse& use,
                              const std::optional<Rect>& area) {
    use = eBrushUse::paint;
    // When the colour in force is kept, the brush's own colour doesn't count, and neither does its
    // alpha. Otherwise both multiply: an opacity of 0.5 and an alpha of 0.5 give 0.25.
    const float opacity = brush.getOpacity() * (m_around.keepsColor ? 1 : getColorAlpha(brush));
    if ((opacity == 0 && m_around.dropsClearMarks()) || (!m_around.keepsColor && isDegenerate(brush))) {
        use = eBrushUse::nothing;
        co_return;
    }
    // The opacity is multiplied into what is there, so a second call for the same mark would apply
    // it twice. Both values change, since the brush may serve a fill or a stroke.
    m_around.transparency.fill_alpha *= opacity;
    m_around.transparency.stroke_alpha *= opacity;
    if (m_around.keepsColor)
        co_return;
    switch (brush.getBrushType()) {
    case eSolidColorBrush:
        co_await m_colors.setColor(static_cast<IDOMSolidColorBrush&>(brush).getColor(), management);
        break;
    case eNullBrush:
        break;
    case eImageBrush:
    case eMaskedBrush:
    case eVisualBrush:
        // These kinds are painted as tiling patterns. Without a pattern nothing of the brush can
        // be seen, and the caller learns that from `use`.
        if (const shared_ptr<IDOMTilingPatternBrush> tiles = tilesOf(brush))
            co_await setTiling(*tiles, management, use, area);
        else
            use = eBrushUse::nothing;
        break;
    case eTilingPatternBrush:
        co_await setTiling(static_cast<IDOMTilingPatternBrush&>(brush), management, use, area);
        break;
    case eLinearGradientBrush: {
        // What stands for it would bring the opacity in a second time.
        shared_ptr<IDOMLinearGradientBrush> opaque = static_cast<IDOMLinearGradientBrush*>(&brush);
        if (opaque->getOpacity() != 1) {
            // The copy leaves the caller's gradient as it was, as other marks may use it with its
            // opacity.
            opaque = cloneObject(*opaque, m_page.factory);
            opaque->setOpacity(1);
        }
        const device_box& clip = state().clip->box;
        const Matrix toPage = toMatrix(state().ctm);
        // Tiles smaller than a pixel would take minutes.
        shared_ptr<IDOMBrush> equivalent =
            opaque->getMeanOfFineStripes(m_page.factory, toPage, m_page.output != nullptr);
        if (!equivalent && m_page.output) // MuPDF 1.21 and Ghostscript 10.00 leave gaps between turned tiles.
            equivalent = opaque->getUprightPattern(m_page.factory, toPage,
                                                   {clip.x0, clip.y0, clip.x1 - clip.x0, clip.y1 - clip.y0});
        // This comes last, when the stripes aren't too fine and no upright pattern was made.
        if (!equivalent)
            equivalent = opaque->getEquivalentBrush(m_page.factory, m_page.output != nullptr);
        // The call runs through the opacity step above once more, this time with the equivalent's
        // own opacity.
        if (equivalent)
            co_await setBrush(*equivalent, management, use, area);
        break;
    }
    // The shading goes straight to setShading and not back through setBrush, so the opacity step
    // runs once and no opaque copy is made.
    case eRadialGradientBrush: {
        if (const shared_ptr<IDOMShadingPatternType3Brush> shading =
                static_cast<IDOMRadialGradientBrush&>(brush).getAsShadingPatternBrush(
                    m_page.factory, m_space.clipBounds(), m_page.output != nullptr))
            co_await setShading(*shading, management);
        break;
    }
    case eShadingPatternType1Brush:
    case eShadingPatternType2Brush:
    case eShadingPatternType3Brush:
    case eShadingPatternType4567Brush:
        co_await setShading(static_cast<IDOMShadingPatternBrush&>(brush), management);
        break;
    default:
        reportLoss({"Unsupported brush type!", nullptr});
        break;
    }
}

// Word processors place images as tiles of which one alone shows. In a written file, pdftoppm 22.12 and Ghostscript
// 10.00 would draw its neighbours along the edges.
shared_ptr<IDOMBrush> CBrushes::singleTileOf(const rip_path& outline, IDOMBrush& brush) {
    // When rendering, tiling patterns and repeating visual brushes are tried as a single cell. The
    // image case further down is for written PDF alone.
    if (!m_page.output && brush.getBrushType() == eTilingPatternBrush)
        return singleCellOf(outline, static_cast<IDOMTilingPatternBrush&>(brush));
    if (!m_page.output && brush.getBrushType() == eVisualBrush && !isDegenerate(brush))
        if (auto& visual = static_cast<IDOMVisualBrush&>(brush); visual.getTileMode() == eTileTile)
            return singleCellOf(outline, *visual.getEquivalentTilingBrush(m_page.factory));
    // The type has to be tested before the brush is cast below. An image that shows once has no
    // other tiles to remove.
    if (!m_page.writesPDF() || brush.getBrushType() != eImageBrush || showsOnce(brush) || isDegenerate(brush))
        return nullptr;
    const auto& image = static_cast<IDOMImageBrush&>(brush);
    if (!liesInTile(outline, image.getViewport(), image.getTransform()))
        return nullptr;
    // The mode is changed in a copy, so the brush still repeats for other marks that use it.
    const shared_ptr<IDOMImageBrush> single = cloneObject(static_cast<IDOMImageBrush&>(brush), m_page.factory);
    single->setTileMode(eTileNone);
    return single;
}

static bool hasCell(const shared_ptr<IDOMBrush>& brush) {
    return brush && (brush->getBrushType() == eTilingPatternBrush || brush->getBrushType() == eVisualBrush);
}

// Drawing programs put whole sheets into the cell of a pattern. Recorded in it, a hatch would take memory for each of
// its lines on the sheet, in every thread. So the one cell is drawn where the mark shows it.
shared_ptr<IDOMBrush> CBrushes::singleCellOf(const rip_path& outline, IDOMTilingPatternBrush& pattern) {
    const Rect cell = pattern.getBBox().toRect();
    const shared_ptr<IDOMNode> visual = pattern.getVisual();
    float xStep, yStep;
    pattern.getStep(xStep, yStep);
    // A cell larger than its step overlaps its neighbours: with a width of 10 and a step of 8, the
    // next cell reaches 2 units into this one, and drawing one alone would lose that part. Steps
    // may be negative, hence the absolute values.
    if (!visual || pattern.getPaintType() != IDOMTilingPatternBrush::eColored || cell.width > std::abs(xStep) ||
        cell.height > std::abs(yStep) || m_around.knockout || !(state().state_flags & state_default_transfer) ||
        !liesInTile(outline, cell, pattern.getTransform()))
        return nullptr;
    // The search walks through the whole cell, so its answer is stored under the cell and holds
    // for later marks.
    const auto [known, isNew] = m_page.findings.cellsWithPatterns.try_emplace(visual);
    if (isNew)
        known->second = containsNode(*visual, [](IDOMNode& node) {
            auto* path = dynamic_cast<IDOMPathNode*>(&node);
            return path && (hasCell(path->getFill()) || hasCell(path->getStroke()));
        });
    // Only a cell with a pattern inside it is worth drawing directly. For others null tells the
    // caller to keep the pattern.
    if (!known->second)
        return nullptr;
    // The new brush takes over the pattern's transform and opacity, so the cell lands where the
    // pattern would have put it.
    return IDOMVisualBrush::create(m_page.factory, visual, cell, cell, pattern.getTransform(), pattern.getOpacity());
}

// Many small shapes may each show a part of one large picture. Printers draw a pattern once for all of them.
bool CBrushes::liesInTile(const rip_path& outline, const Rect& tile, const Matrix& toUserSpace) const {
    const ps_owner area =
        m_space.makePath(*IDOMPathGeometry::createFromRect(m_page.factory, tile, true, toUserSpace), true);
    const auto sizeOf = [](const device_box& box) { return double{box.x1 - box.x0} * (box.y1 - box.y0); };
    // The sizes are those of the bounding boxes. For a tile of 100 by 100, a mark of 60 by 90 has
    // 5400 and passes the limit of 5000, while one of 50 by 90 has 4500 and fails. The exact test
    // of enclosure comes last.
    return area && sizeOf(outline.box) >= sizeOf(area->box) / 2 && quad_encloses(*area, outline);
}

bool CBrushes::leavesOut(const IDOMBrush& brush) const {
    // This follows the rule for opacity in setBrush but changes nothing, so it can be asked before
    // any state is touched.
    return m_around.dropsClearMarks() &&
           (brush.getOpacity() == 0 || (!m_around.keepsColor && getColorAlpha(brush) == 0));
}

// Pages may paint thousands of marks with one pattern.
bool CBrushes::hasTranslucentCell(const IDOMBrush& brush) const {
    shared_ptr<IDOMNode> cell;
    if (brush.getBrushType() == eVisualBrush)
        cell = static_cast<const IDOMVisualBrush&>(brush).getVisual();
    else if (brush.getBrushType() == eTilingPatternBrush)
        cell = static_cast<const IDOMTilingPatternBrush&>(brush).getVisual();
    // Brushes of other kinds have no cell and end here, before an entry is made for them.
    if (!cell)
        return false;
    const auto [known, isNew] = m_page.findings.translucentCells.try_emplace(cell);
    if (isNew)
        known->second = hasTransparency(m_page.factory, *cell);
    return known->second;
}

bool CBrushes::hasMaskedImage(const shared_ptr<IDOMNode>& cell) const {
    // A null cell gets an entry as well, with the answer false.
    const auto [known, isNew] = m_page.findings.cellsWithMaskedImages.try_emplace(cell);
    if (isNew)
        known->second = cell && containsNode(*cell, [this](IDOMNode& node) {
                            // Fills alone are looked at. An image that paints a stroke isn't
                            // found.
                            const auto* path = dynamic_cast<IDOMPathNode*>(&node);
                            const shared_ptr<IDOMBrush> fill = path ? path->getFill() : nullptr;
                            return fill && isMaskedImage(m_page.factory, *fill);
                        });
    return known->second;
}

bool isSolidOrAbsent(const shared_ptr<IDOMBrush>& brush) {
    // No brush counts like a null brush here, so callers needn't test the pointer first.
    return !brush || brush->getBrushType() == eSolidColorBrush || brush->getBrushType() == eNullBrush;
}

} // namespace DIZ::domadapter
