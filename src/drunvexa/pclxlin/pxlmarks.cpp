/*
 * Turns paths, glyph runs and images into nodes of a page, inside nested groups for the clip and,
 * where the raster operation needs one, a group for that. addPath, addGlyphs and addImage first
 * close a pending mosaic and raise the mark count. addToMosaic declines tiny rectangles, so that
 * the caller adds them as paths, until 4096 have come in a row; then it takes those paths off the
 * page and gathers the tiles into one picture. A page must end with getPage, which adds the last
 * picture.
 */
#include "drunvexa/pclxlin/pxlmarks.h"

#include "common/roprender/rop.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompath.h"
#include "dom/domproperties.h"
#include "dom/paint/domcolor.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

eRenderingIntent getIntentOfTreatment(int32_t colorTreatment) {
    constexpr int32_t screenMatch = 1, vivid = 2;
    if (colorTreatment == screenMatch)
        return eIntentPerceptual;
    return colorTreatment == vivid ? eIntentSaturation : eIntentNone;
}

template<class Mark> void applyRenderSettings(Mark& mark, const CPxlRenderSettings& settings, ePxlObjectType type) {
    mark.setProperty(nodekey::xlHalftoneMethod, PValue(settings.halftoneMethod[type]));
    mark.setProperty(nodekey::xlAdaptiveHalftoning, PValue(settings.adaptiveHalftoning[type]));
    mark.setRenderingIntent(getIntentOfTreatment(settings.colorTreatment[type]));
    mark.setProperty(nodekey::xlColorTrapping, PValue(settings.colorTrapping[type]));
    mark.setProperty(nodekey::xlNeutralAxis, PValue(settings.neutralAxis[type]));
}

// The source of a path or of text is all black, so only an image can have a transparent one.
CRopMode getRopMode(const CPxlGraphicsState& state, ePxlObjectType type) {
    return {state.rop.code, state.rop.sourceTransparent && type == ePxlRaster,
            state.rop.paintTransparent && !isSolidBlack(state.brush)};
}

// Black is zero bits, so with an all-black source, source OR paint gives the paint itself, and
// both codes amount to an ordinary fill.
bool paintsShapesPlainly(const CRopMode& mode) {
    return !mode.paintTransparent && (mode.code == ropCopyPaint || mode.code == ropSourceOrPaint);
}

constexpr int32_t longestSideAlone = 64; // in user units

// Returns nothing if the rectangle is large, has sides between whole units, or is filled with more than a plain colour,
// and where the units would make coarse pixels.
std::optional<CPxlMosaic::CTile> makeTile(const CPxlGraphicsState& state, const Rect& rectangle) {
    constexpr double farthestUnit = 1 << 20;
    constexpr double largestUnit = 0.33; // of 1/96 inch, which is a dot at 300 per inch
    const Matrix& ctm = state.ctm;
    // These are the lengths of one user unit along each axis. At 300 units per inch a unit is 96 /
    // 300 = 0.32 and passes; at 200 it is 0.48 and doesn't.
    if (std::max(std::hypot(ctm.a, ctm.b), std::hypot(ctm.c, ctm.d)) > largestUnit)
        return std::nullopt;
    if (state.pen || !paintsShapesPlainly(getRopMode(state, ePxlVector)) ||
        state.brush->getBrushType() != eSolidColorBrush)
        return std::nullopt;
    const double sides[] = {rectangle.x, rectangle.y, rectangle.x + rectangle.width, rectangle.y + rectangle.height};
    // Whole numbers in this range convert to int32_t exactly. NaN and infinity fail the test too.
    const bool isWhole = std::ranges::all_of(
        sides, [](double side) { return std::abs(side) < farthestUnit && side == std::trunc(side); });
    if (!isWhole || std::min(rectangle.width, rectangle.height) > longestSideAlone || rectangle.isEmpty())
        return std::nullopt;
    const shared_ptr<IDOMColor> color = static_cast<IDOMSolidColorBrush&>(*state.brush).getColor();
    const eColorSpaceType space = color->getColorSpace()->getColorSpaceType();
    if (space != eColorSpaceDeviceGray && space != eColorSpaceDeviceRGB)
        return std::nullopt;
    CPxlMosaic::CTile tile{int32_t(sides[0]), int32_t(sides[1]), int32_t(sides[2]), int32_t(sides[3]), {}};
    // Gray has one component, which serves for all three bytes. A component of 0.5 gives 127.5,
    // which rounds to 128.
    for (uint32_t i = 0; i < tile.rgb.size(); ++i)
        tile.rgb[i] =
            uint8_t(std::lround(color->getComponentValue(space == eColorSpaceDeviceGray ? 0 : i) * UINT8_MAX));
    return tile;
}

bool isLong(const CPxlMosaic::CTile& tile) {
    return std::max(tile.right - tile.left, tile.bottom - tile.top) > longestSideAlone;
}

// True if the tile begins where the last one ended, beside it or in the next row, as the runs of one colour in a
// picture do.
bool goesOnFrom(const CPxlMosaic::CTile& last, const CPxlMosaic::CTile& tile) {
    // One matching edge is enough, so the tiles needn't touch: after a run from 300 to 400 in row
    // 0 to 1, a run from 0 to 90 in row 1 to 2 goes on.
    return tile.left == last.right || tile.right == last.left || tile.top == last.bottom || tile.bottom == last.top;
}

bool appliesToStrokes(uint8_t code) {
    constexpr uint8_t codes[] = {0x00, 0xA0, 0xAA, 0xF0, 0xFA, 0xFF};
    return std::ranges::find(codes, code) != std::end(codes);
}

} // namespace

// The open clips point to groups that the old page owns, so they go before the page does.
void CPxlPaintTarget::beginPage(double width, double height) {
    m_openClips.clear();
    m_page = IDOMFixedPage::create(m_factory, width, height);
}

// A clip's depth is its index in m_openClips. With A, B and C open and a mark clipped by D inside
// A, the walk finds A still open, closes B and C, and makes a group for D inside A's. A later
// return to B makes a new group, so that its marks paint over those in D.
IDOMNode& CPxlPaintTarget::getPaintTarget(const CPxlGraphicsState& state) {
    std::vector<std::shared_ptr<const CPxlClipItem>> unopened; // the newest first
    const std::shared_ptr<const CPxlClipItem>* item = &state.clip;
    while (*item && ((*item)->depth >= m_openClips.size() || m_openClips[(*item)->depth].item != *item)) {
        unopened.push_back(*item);
        item = &(*item)->outer;
    }
    m_openClips.resize(*item ? (*item)->depth + 1 : 0);
    IDOMNode* target = m_openClips.empty() ? m_page.get() : m_openClips.back().group;
    for (auto next = unopened.rbegin(); next != unopened.rend(); ++next) {
        const CPxlClipItem& clip = **next;
        const auto group = IDOMGroup::create(m_factory, Matrix(), clip.path.makeGeometry(m_factory, clip.fillRule));
        target->appendChild(group);
        target = group.get();
        m_openClips.push_back({*next, target});
    }
    return *target;
}

const shared_ptr<IDOMFixedPage>& CPxlPaintTarget::getPage() {
    finishMosaic();
    return m_page;
}

// The mosaic must reach the page before the new mark, which may overlap it. This also holds for a
// mark that then paints nothing.
void CPxlPaintTarget::beginMark() {
    finishMosaic();
    ++m_markCount;
}

bool CPxlPaintTarget::addToMosaic(const CPxlGraphicsState& state, const Rect& rectangle) {
    // A drawing of fewer tiny rectangles stays a drawing.
    constexpr size_t longRow = 4096;
    const std::optional<CPxlMosaic::CTile> tile = makeTile(state, rectangle);
    if (!tile)
        return false;
    // The count matches only if no mark but a declined tile was added since the last call. Brushes
    // aren't compared, because each tile keeps its own colour.
    const bool rowGoesOn = m_markCount == m_markCountOfRow && state.ctm == m_rowState.ctm &&
                           state.clip == m_rowState.clip && state.render == m_rowState.render;
    if (isLong(*tile) && !(rowGoesOn && goesOnFrom(m_lastTile, *tile)))
        return false;
    m_lastTile = *tile;
    if (rowGoesOn && !m_mosaic.isEmpty() && m_mosaic.add(*tile))
        return true;
    // A new row starts if the old one was broken or its mosaic refused the tile. finishMosaic
    // reads m_rowState, so it must run before the new state is stored.
    if (!rowGoesOn || !m_mosaic.isEmpty()) {
        finishMosaic();
        m_rowState = state;
        m_row.clear();
    }
    m_row.push_back(*tile);
    if (m_row.size() == longRow && moveRowToMosaic()) {
        m_markCountOfRow = m_markCount;
        return true;
    }
    // The caller now adds this tile by addPath, which raises the count by one, so the next call
    // expects that value.
    m_markCountOfRow = m_markCount + 1;
    return false;
}

// The last tile of the row isn't on the page yet.
bool CPxlPaintTarget::moveRowToMosaic() {
    const std::vector<CPxlMosaic::CTile> row = std::exchange(m_row, {});
    // All tiles must fit before a path leaves the page. On failure the paths stay, and collecting
    // starts again from an empty row.
    if (!std::ranges::all_of(row, [this](const CPxlMosaic::CTile& tile) { return m_mosaic.add(tile); })) {
        m_mosaic = {};
        return false;
    }
    IDOMNode& target = getPaintTarget(m_rowState);
    // A tile paints plainly, so its path is a single child with no rop group around it.
    for (size_t i = 1; i < row.size(); ++i)
        target.extractChild(target.getLastChild());
    return true;
}

void CPxlPaintTarget::finishMosaic() {
    if (m_mosaic.isEmpty())
        return;
    // The state saved with the row puts the picture inside the clip of its tiles, even if the next
    // mark has another.
    const shared_ptr<IDOMPathNode> picture = m_mosaic.finish(m_root, m_rowState.ctm);
    applyRenderSettings(*picture, m_rowState.render, ePxlVector);
    getPaintTarget(m_rowState).appendChild(picture);
}

shared_ptr<IDOMNode> CPxlPaintTarget::applyRopToPath(const CRopMode& mode, const shared_ptr<IDOMPathNode>& path) {
    if (paintsShapesPlainly(mode))
        return path;
    // Fill and stroke each get their own rop group, the fill first so that the stroke lies over
    // it. The clone is taken while the path still has both, and each half has just one, so the
    // recursion stops there.
    if (path->getFill() && path->getStroke()) {
        const auto stroked = dynamicCast<IDOMPathNode>(path->cloneNode(m_factory));
        stroked->setFill(nullptr);
        path->setStroke(nullptr);
        const shared_ptr<IDOMGroup> both = IDOMGroup::create(m_factory);
        both->appendChild(applyRopToPath(mode, path));
        both->appendChild(applyRopToPath(mode, stroked));
        return both;
    }
    if (path->getStroke() && !appliesToStrokes(mode.code))
        return path;
    return createRopGroupForShape(m_factory, mode, path);
}

void CPxlPaintTarget::addPath(const CPxlGraphicsState& state, const shared_ptr<IDOMPathNode>& path) {
    beginMark();
    applyRenderSettings(*path, state.render, ePxlVector);
    getPaintTarget(state).appendChild(applyRopToPath(getRopMode(state, ePxlVector), path));
}

void CPxlPaintTarget::addGlyphs(const CPxlGraphicsState& state, const shared_ptr<IDOMGlyphs>& run) {
    beginMark();
    applyRenderSettings(*run, state.render, ePxlText);
    const CRopMode mode = getRopMode(state, ePxlText);
    shared_ptr<IDOMNode> mark = run;
    if (!state.brush && getRop(mode.code)->usesPattern()) {
        // The text can't be seen, but stays for those who search it.
        run->setFill(createBlackBrush(m_factory));
        run->setOpacity(0);
    } else if (!paintsShapesPlainly(mode)) {
        mark = createRopGroupForShape(m_factory, mode, run);
    }
    getPaintTarget(state).appendChild(mark);
}

void CPxlPaintTarget::addImage(const CPxlGraphicsState& state, const shared_ptr<IDOMPathNode>& image) {
    beginMark();
    applyRenderSettings(*image, state.render, ePxlRaster);
    const CRopMode mode = getRopMode(state, ePxlRaster);
    // With black paint, source OR paint leaves the source unchanged, so the image can go on the
    // page as it is.
    const bool copies = mode.code == ropCopySource || (mode.code == ropSourceOrPaint && isSolidBlack(state.brush));
    if (copies && !mode.sourceTransparent && !mode.paintTransparent) {
        getPaintTarget(state).appendChild(image);
    } else if (state.brush || !getRop(mode.code)->usesPattern()) {
        // The state lacks a brush here only if the operation ignores the pattern. An image that
        // needs a pattern and has none is left out.
        const auto paint = state.brush ? state.brush->getInverseTransformedBrush(m_factory, state.ctm) : nullptr;
        getPaintTarget(state).appendChild(createRopGroupForImage(m_factory, mode, image, paint));
    }
}

} // namespace DrunVexa
