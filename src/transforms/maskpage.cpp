#include "transforms/maskpage.h"

#include "transforms/framework/transformcommon.h"

#include "controller/attempt.h"
#include "controller/values/edlhash.h"
#include "dom/nodes/domcharpathgroup.h"
#include "dom/domcollection.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domglyphs.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/nodes/domsearch.h"
#include "dom/paint/domtilingbrush.h"
#include "drunvexa/idrunvexa.h"
#include "drunvexa/renderparameters.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// What a mark does to the mask.
enum class eRole {
    hides,       // if its paint is opaque, it takes its place out of the mask
    seesThrough, // what lies beneath still shows: it does nothing
    masks,
};

bool isFlagged(const IDOMNode& node) { return node.getFlags()->getFlag(nodeFlagMasked); }

// Returns true if the mark was composited.
template<class Node> bool makeOpaque(Node& node) {
    const bool composited = node.getOpacity() != 1 || node.getBlendMode() != eBlendNormal || node.getOpacityMask();
    node.setOpacity(1);
    node.setBlendMode(eBlendNormal);
    node.setOpacityMask(nullptr);
    return composited;
}

// Transfer functions and the like would change black and white.
void removeProperties(IDOMNode& node) {
    std::vector<CEDLString> keys;
    CEDLString key;
    for (const auto all = node.getPropertyEnumerator(); all && all->getNext(&key);)
        keys.push_back(key);
    for (const CEDLString& each : keys)
        node.removeProperty(each);
}

// Lets the node simply cover what lies beneath it. True: it didn't before.
bool makePlain(IDOMNode& node) {
    removeProperties(node);
    switch (node.getNodeType()) {
    case eNodePath: {
        auto& path = static_cast<IDOMPathNode&>(node);
        const bool overprints = path.getFillOverprint() || path.getStrokeOverprint();
        path.setFillOverprint(false);
        path.setStrokeOverprint(false);
        return makeOpaque(path) || overprints;
    }
    case eNodeGlyphs: {
        auto& run = static_cast<IDOMGlyphs&>(node);
        const bool overprints = run.getOverprint();
        run.setOverprint(false);
        return makeOpaque(run) || overprints;
    }
    case eNodeTransparencyGroup:
    case eNodeCanvas:
        return makeOpaque(static_cast<IDOMTransparencyGroup&>(node));
    case eNodeFormInstance:
        return makeOpaque(static_cast<IDOMFormInstance&>(node));
    default:
        return false;
    }
}

class CMaskMaker : public CTransform<ITransform> {
public:
    explicit CMaskMaker(Ref<IDrunVexa> root)
        : CTransform(root, nullptr, {.type3Fonts = true, .stateInCacheKey = true}),
          m_black(IDOMSolidColorBrush::create(root.get(), createDeviceGrayColor(root.get(), 0))),
          m_white(IDOMSolidColorBrush::create(root.get(), createDeviceGrayColor(root.get(), 1))) {}

    Node transform(Ref<IDOMNode> node, bool& changed, bool descend, const State& state) override {
        eRole role = isFlagged(*node) ? eRole::masks : getRole(state);
        if (makePlain(*node) && role == eRole::hides)
            role = eRole::seesThrough;
        State inside = state;
        inside.extra = &role;
        Node result = CTransform::transform(node, changed, descend, inside);
        changed = true;
        return result;
    }

    Brush transformBrush(Ref<IDOMBrush> brush, eBrushUse use, const State& state) override {
        const eBrushType type = brush->getBrushType();
        if (getRole(state) != eRole::masks)
            return getRole(state) == eRole::hides && isOpaqueColor(*brush) ? m_white : nullptr;
        if (type == eNullBrush)
            return brush;
        if (type == eMaskedBrush &&
            !attempt([&] { return static_cast<IDOMMaskedBrush&>(*brush).isSoftMask(getFactory()); }))
            return transformSubBrush(staticCast<IDOMMaskedBrush>(brush), state);
        if (type != eTilingPatternBrush && type != eVisualBrush)
            return m_black;
        const Brush result = CTransform::transformBrush(brush, use, state);
        const Brush copy = result ? cloneObject(*result, getFactory()) : nullptr;
        if (copy)
            copy->setOpacity(1);
        if (const auto pattern = dynamicCast<IDOMTilingPatternBrush>(copy); pattern && pattern->getPatternColor())
            pattern->setPatternColor(m_black->getColor());
        return copy;
    }

    void hashState(uint64_t& key, const State& state) override { hashValue(getRole(state), key); }

private:
    static eRole getRole(const State& state) { return state.extra ? *static_cast<eRole*>(state.extra) : eRole::hides; }

    static bool isOpaqueColor(const IDOMBrush& brush) {
        if (brush.getBrushType() != eSolidColorBrush || brush.getOpacity() != 1)
            return false;
        const shared_ptr<IDOMColor> color = static_cast<const IDOMSolidColorBrush&>(brush).getColor();
        // Spot colours may be dropped, or paint nothing.
        return color->getAlpha() == 1 && color->getColorSpace()->getColorSpaceType() != eColorSpaceDeviceN;
    }

    const shared_ptr<IDOMSolidColorBrush> m_black, m_white;
};

} // namespace

shared_ptr<IDOMFixedPage> makeMaskPage(const shared_ptr<IDrunVexa>& root, IDOMFixedPage& page) {
    const auto mask = staticCast<IDOMFixedPage>(page.cloneTree(root.get()));
    mask->setPageGroup(nullptr);
    if (!containsNode(*mask, isFlagged))
        mask->getFlags()->setFlag(nodeFlagMasked, true);
    const shared_ptr<ITransform> maker = new CRCObjectSingle<CMaskMaker>(root);
    bool changed = false;
    maker->transform(mask, changed);
    return mask;
}

} // namespace DrunVexa
