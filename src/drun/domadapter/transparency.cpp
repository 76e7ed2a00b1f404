// Opacity, blend modes and groups, as requests to the device chain.
#include "dom/paint/dombrush.h"
#include "dom/nodes/domnode.h"
#include "dom/nodes/domopacity.h"
#include "dom/nodes/dompath.h"
#include "dom/nodes/domsearch.h"
#include "dom/paint/domgradient.h"
#include "dom/paint/domshading.h"
#include "dom/paint/domtilingbrush.h"
#include "dom/paint/domvisualbrush.h"
#include "dom/domproperties.h"
#include "drun/domadapter/painter.h"
#include "drun/domadapter/transparencycheck.h"
#include "rip/displaylist/pattern.h"
#include "rip/displaylist/store.h"
#include "rip/graphics/page.h"
#include "rip/graphics/path.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

namespace DIZ::domadapter {

blend_mode engineBlendMode(eBlendMode mode) {
    static constexpr blend_mode modes[] = {
        blend_mode::normal,     blend_mode::normal,     blend_mode::multiply,   blend_mode::screen,
        blend_mode::overlay,    blend_mode::soft_light, blend_mode::hard_light, blend_mode::color_dodge,
        blend_mode::color_burn, blend_mode::darken,     blend_mode::lighten,    blend_mode::difference,
        blend_mode::exclusion,  blend_mode::hue,        blend_mode::saturation, blend_mode::color,
        blend_mode::luminosity,
    };
    return mode >= 0 && mode <= eBlendLuminosity ? modes[mode] : blend_mode::normal;
}

bool CPainter::leavesOut(const IDOMBrush& brush) const {
    return m_around.dropsClearMarks() &&
           (brush.getOpacity() == 0 || (!m_around.keepsColor && getColorAlpha(brush) == 0));
}

CPaintTask CPainter::setNodeTransparency(float opacity, eBlendMode blendMode, shared_ptr<IDOMBrush> mask, Rect area,
                                         const IDOMNode* node) {
    m_around.transparency = {};
    m_around.transparency.fill_alpha = m_around.transparency.stroke_alpha = opacity;
    if (mask && m_page.pageHasTransparency)
        co_await setOpacityMask(std::move(mask), area);
    m_around.transparency.mode = engineBlendMode(blendMode);
    m_around.transparency.alpha_is_shape = node && isPropertySet(*node, "AlphaIsShape", false);
    m_around.transparency.text_knockout = !node || isPropertySet(*node, "TextKnockout", true);
    if (!node || node->getNodeType() != eNodePath) // Paths are counted by their outlines.
        countPixels(area, isComposited());
    sendTransparency();
}

// Large marks that show once make no room for others: they take long enough. Those of a cell may show again.
static bool countsPixels(const CPageContext& page) { return !page.output && (page.repeats || page.around.isInCell); }

void CPainter::countPixels(const Rect& bounds, bool areComposited) {
    if (!countsPixels(m_page))
        return;
    const Rect area = m_space.visibleArea(bounds);
    countPixels(std::max(0.0, area.width) * std::max(0.0, area.height), areComposited);
}

void CPainter::countPixels(double pixels, bool areComposited) {
    const page_params* device = state().page_device;
    if (!device)
        return;
    constexpr double opaque = 1.0 / 2000, composited = 1.0 / 200; // the work for a pixel
    // Sheets of labels show each of them many times, and must be whole in the finest pixels, too. So a mark over the
    // whole page is never more than a fortieth of what may repeat.
    constexpr double wholePage = 75'000;
    // The cells of patterns may be far larger than the page. In this order the result is a number, even if the pixels
    // are not.
    const pixel_box& paper = device->device_box;
    const double most = static_cast<double>(paper.x1 - paper.x0) * (paper.y1 - paper.y0);
    const double work = std::min(most, pixels) * std::min(areComposited || m_around.softMaskDepth ? composited : opaque,
                                                          wholePage / std::max(most, 1.0));
    if (m_around.isInCell)
        m_ctx->lists->cell_work += work;
    if (m_page.repeats)
        countWork(work);
}

// Drawings have thousands of lines that go far across the page, and yet cover little of it.
void CPainter::countOutline(const rip_path& outline, double penWidth, const IDOMBrush& brush) {
    if (!countsPixels(m_page))
        return;
    double length = 0, area = 0;
    double doubleArea = 0; // That of the current subpath, negative if it runs clockwise.
    device_point start;
    const auto addLine = [&](float x0, float y0, float x1, float y1) {
        length += std::abs(x1 - x0) + std::abs(y1 - y0);
        doubleArea += double{x0 - start.x} * (y1 - start.y) - double{x1 - start.x} * (y0 - start.y);
    };
    bool begins = true;
    for (uint32_t i = 0; i < outline.count; ++i) {
        const path_op op = outline.ops[i];
        const path_slot& line = outline.slots[i];
        if (std::exchange(begins, false))
            start = {line.x0, line.y0};
        if (op == path_op::line || op == path_op::close) {
            addLine(line.x0, line.y0, line.x1, line.y1);
        } else if (op == path_op::curve) {
            const path_slot& rest = outline.slots[++i];
            addLine(line.x0, line.y0, line.x1, line.y1);
            addLine(line.x1, line.y1, rest.x0, rest.y0);
            addLine(rest.x0, rest.y0, rest.x1, rest.y1);
        }
        if (op == path_op::move || op == path_op::close || i + 1 == outline.count) {
            area += std::abs(std::exchange(doubleArea, 0)) / 2;
            begins = true;
        }
    }
    const device_box &box = outline.box, &clip = state().clip->box;
    const auto extent = [](double from, double to) { return std::max(to - from, 0.0) + 1; };
    const double all = extent(box.x0, box.x1) * extent(box.y0, box.y1);
    const double seen = extent(std::max(box.x0, clip.x0), std::min(box.x1, clip.x1)) *
                        extent(std::max(box.y0, clip.y0), std::min(box.y1, clip.y1));
    const double covered = penWidth > 0 ? length * penWidth : length + area;
    // A pixel of a gradient or an image takes about as long as one that is composited.
    countPixels(std::min(seen, covered * seen / all),
                isComposited() || brush.getBrushType() != eSolidColorBrush || brush.getOpacity() < 1);
}

CPaintTask CPainter::splitBrush(shared_ptr<IDOMBrush>& brush, Rect area, bool paintsTwice) {
    if (m_page.pageHasTransparency && !(m_page.output && !paintsTwice && keepsItsAlpha(m_page.factory, *brush)) &&
        brushNeedsMask(m_page.factory, *brush)) {
        co_await setOpacityMask(brush, area);
        brush = makeOpaque(m_page.factory, brush);
    }
    // Seams show between the tiles of a pattern. Yet readers of what we write lose stripes of a shading that has many.
    if (!m_page.output && brush->getBrushType() == eLinearGradientBrush)
        if (const shared_ptr<IDOMBrush> stripes =
                static_cast<IDOMLinearGradientBrush&>(*brush).getRepeatedShadingBrush(m_page.factory, area))
            brush = stripes;
    // The rings are counted for the whole mark: counted for the clip, they would differ from band to band.
    if (brush->getBrushType() == eRadialGradientBrush && !area.isEmpty() && !isDegenerate(*brush))
        if (const shared_ptr<IDOMBrush> rings = static_cast<IDOMRadialGradientBrush&>(*brush).getAsShadingPatternBrush(
                m_page.factory, area, m_page.output != nullptr))
            brush = rings;
}

bool CPainter::isComposited() const {
    const tr_params& now = m_around.transparency;
    return m_page.pageHasTransparency && (now.fill_alpha < 1 || now.soft_mask || now.mode != blend_mode::normal);
}

// Pages may paint thousands of marks with one pattern.
bool CPainter::hasTranslucentCell(const IDOMBrush& brush) const {
    shared_ptr<IDOMNode> cell;
    if (brush.getBrushType() == eVisualBrush)
        cell = static_cast<const IDOMVisualBrush&>(brush).getVisual();
    else if (brush.getBrushType() == eTilingPatternBrush)
        cell = static_cast<const IDOMTilingPatternBrush&>(brush).getVisual();
    if (!cell)
        return false;
    const auto [known, isNew] = m_page.translucentCells.try_emplace(cell);
    if (isNew)
        known->second = hasTransparency(m_page.factory, *cell);
    return known->second;
}

bool CPainter::hasMaskedImage(const shared_ptr<IDOMNode>& cell) const {
    const auto [known, isNew] = m_page.cellsWithMaskedImages.try_emplace(cell);
    if (isNew)
        known->second = cell && containsNode(*cell, [this](IDOMNode& node) {
                            const auto* path = dynamic_cast<IDOMPathNode*>(&node);
                            const shared_ptr<IDOMBrush> fill = path ? path->getFill() : nullptr;
                            return fill && isMaskedImage(m_page.factory, *fill);
                        });
    return known->second;
}

bool CPainter::isWrittenAsGroup(IDOMBrush& brush, bool fillsPath) const {
    if (!m_page.writesPDF() || !state().colour.is_pattern() || !isComposited())
        return false;
    // In a knockout group, a group for the line would hide the fill in some readers.
    if (const pattern_record* pattern = state().colour.pattern;
        pattern && pattern->shading && pattern->shading->has_background)
        return fillsPath || !m_around.knockout;
    switch (brush.getBrushType()) {
    case eImageBrush:
    case eMaskedBrush:
        return !fillsPath || isMaskedImage(m_page.factory, brush);
    case eLinearGradientBrush: { // Repeated ones are tiles, whose stripes overlap.
        const auto spread = static_cast<IDOMLinearGradientBrush&>(brush).getSpreadMethod();
        return spread == IDOMGradientBrush::eReflect || spread == IDOMGradientBrush::eRepeat;
    }
    case eVisualBrush:
        // Its marks may overlap, and would show through each other. But some readers lose soft masks that contain
        // groups, and with them all that they mask.
        return !m_around.softMaskDepth || hasTranslucentCell(brush);
    case eTilingPatternBrush: // Some readers paint the masked images of a cell without the opacity of the pattern.
        return !fillsPath || hasTranslucentCell(brush) ||
               (!m_around.softMaskDepth && hasMaskedImage(static_cast<IDOMTilingPatternBrush&>(brush).getVisual()));
    default:
        return false;
    }
}

bool CPainter::masksGroup(const shared_ptr<IDOMBrush>& mask, const shared_ptr<IDOMBrush>& onlyFill) const {
    if (!m_page.writesPDF() || !mask || mask->getBrushType() == eSoftMaskBrush)
        return false;
    const eBrushType type = onlyFill ? onlyFill->getBrushType() : eNullBrush;
    const bool isPlain = type == eSolidColorBrush || type == eLinearGradientBrush || type == eRadialGradientBrush;
    return !isPlain || onlyFill->getOpacity() * getColorAlpha(*onlyFill) < 1;
}

void CPainter::restoreTransparency(const tr_params& before) {
    m_around.transparency = before;
    sendTransparency();
}

void CPainter::sendTransparency(bool force) {
    if (m_page.writesPostScript())
        return;
    const tr_params& now = m_around.transparency;
    if (!force && std::memcmp(&now, &m_page.sentTransparency, sizeof now) == 0)
        return;
    m_page.sentTransparency = now;
    if (dev_control(m_ctx, control::transparency_params, &m_page.sentTransparency, sizeof(tr_params)) ==
        rip_status::again)
        throw CEngineFailure{rip_status::undefinedresult};
}

void CPainter::resetTransparency() {
    m_around.transparency = {};
    sendTransparency();
}

void CPainter::beginGroup(const tr_group_params& params, const Rect& bounds) {
    if (m_page.output) {
        beginWrittenGroup(params, bounds);
        return;
    }
    tr_group_params sent = params;
    check(dev_control(m_ctx, control::group_begin, &sent, sizeof sent));
    m_openGroups.push_back({state().saved, (params.flags & tr_group_softmask) != 0});

    m_around.transparency = {};
    sendTransparency(true);
}

CPaintTask CPainter::endGroup(bool softMask) { return m_page.output ? endCapture(true) : endDrawnGroup(softMask); }

CPaintTask CPainter::endDrawnGroup(bool softMask) {
    int32_t mask = softMask ? m_page.lastSoftMask + 1 : 0;
    m_openGroups.pop_back();
    co_await engine(dev_control(m_ctx, control::group_end, &mask, sizeof mask));

    m_page.sentTransparency.reserved = 0xFF; // the engine has gone back to what was in force before the group
}

} // namespace DIZ::domadapter
