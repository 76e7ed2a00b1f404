#include "drunvexa/pclxlin/pxlmarks.h"

#include "common/roprender/rop.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompath.h"
#include "dom/domproperties.h"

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

bool paintsShapesPlainly(const CRopMode& mode) {
    return !mode.paintTransparent && (mode.code == ropCopyPaint || mode.code == ropSourceOrPaint);
}

bool appliesToStrokes(uint8_t code) {
    constexpr uint8_t codes[] = {0x00, 0xA0, 0xAA, 0xF0, 0xFA, 0xFF};
    return std::ranges::find(codes, code) != std::end(codes);
}

} // namespace

void CPxlPaintTarget::beginPage(double width, double height) {
    m_openClips.clear();
    m_page = IDOMFixedPage::create(m_factory, width, height);
}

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
        // A path that never had a point clips nothing.
        if (clip.path.hasCurrentPoint()) {
            const auto group = IDOMGroup::create(m_factory, Matrix(), clip.path.makeGeometry(m_factory, clip.fillRule));
            target->appendChild(group);
            target = group.get();
        }
        m_openClips.push_back({*next, target});
    }
    return *target;
}

shared_ptr<IDOMNode> CPxlPaintTarget::applyRopToPath(const CRopMode& mode, const shared_ptr<IDOMPathNode>& path) {
    if (paintsShapesPlainly(mode))
        return path;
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
    applyRenderSettings(*path, state.render, ePxlVector);
    getPaintTarget(state).appendChild(applyRopToPath(getRopMode(state, ePxlVector), path));
}

void CPxlPaintTarget::addGlyphs(const CPxlGraphicsState& state, const shared_ptr<IDOMGlyphs>& run) {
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
    applyRenderSettings(*image, state.render, ePxlRaster);
    const CRopMode mode = getRopMode(state, ePxlRaster);
    const bool copies = mode.code == ropCopySource || (mode.code == ropSourceOrPaint && isSolidBlack(state.brush));
    if (copies && !mode.sourceTransparent && !mode.paintTransparent) {
        getPaintTarget(state).appendChild(image);
    } else if (state.brush || !getRop(mode.code)->usesPattern()) {
        const auto paint = state.brush ? state.brush->getInverseTransformedBrush(m_factory, state.ctm) : nullptr;
        getPaintTarget(state).appendChild(createRopGroupForImage(m_factory, mode, image, paint));
    }
}

} // namespace DrunVexa
