/*
 * Rewrites content that needs no compositing as plain groups and marks. One recursive check
 * decides whether there is anything to do, and a transform then does it. Both go by the same
 * conditions, so what makes a node count in the check has to be matched by a step in the transform
 * that removes it. Overprinting in isolated groups is handed to a confiner, which lives as long as
 * the transform and is told about pages and cache flushes along with it.
 */
#include "transforms/renderer/opaquecleaner.h"

#include "drun/domadapter/transparencycheck.h"
#include "transforms/framework/transformcommon.h"
#include "transforms/renderer/overprintconfiner.h"

#include "dom/nodes/domcanvas.h"
#include "dom/nodes/domform.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domglyphs.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/nodes/domopacity.h"
#include "dom/nodes/dompath.h"
#include "dom/nodes/domsearch.h"
#include "dom/documents/domtarget.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

bool isLink(const IDOMNode& node) {
    return node.getNodeType() == eNodeCanvas && static_cast<const IDOMCanvas&>(node).getTarget();
}

bool hasTransparentGlyphs(IEDLClassFactory* factory, IDOMGlyphs& invisibleRun) {
    return invisibleRun.getFont()->getFontType() == eFontType3 && checkNodeForTransparency(factory, invisibleRun);
}

// Looks at this node alone; the search in needsOpaqueCleaning brings the descendants here one by
// one.
bool isDirty(IEDLClassFactory* factory, IDOMNode& node) {
    switch (node.getNodeType()) {
    case eNodeTransparencyGroup:
    case eNodeCanvas:
        // A canvas without a link counts at any opacity, as it is to become a plain group. One
        // with a link stays, so it counts only at opacity 0, where it is removed.
        return !isLink(node) || static_cast<IDOMTransparencyGroup&>(node).getOpacity() == 0;
    case eNodeFormInstance:
        return static_cast<IDOMFormInstance&>(node).getOpacity() == 0;
    case eNodePath: {
        const auto& path = static_cast<IDOMPathNode&>(node);
        // One clear brush is enough: a path with a clear fill and a black stroke counts, and
        // transformBrush then takes away just the fill.
        return path.getOpacity() == 0 || isClear(path.getFill()) || isClear(path.getStroke());
    }
    case eNodeGlyphs: {
        auto& run = static_cast<IDOMGlyphs&>(node);
        if (run.isInvisible())
            return run.getBlendMode() != eBlendNormal || run.getOpacityMask() || hasTransparentGlyphs(factory, run);
        return isClear(run);
    }
    default:
        return false;
    }
}

// For invisible text, which isn't rendered: its Type 3 glyphs never show, but an output writes them.
class CTransparentGlyphEmptier : public CTransform<ITransform> {
public:
    explicit CTransparentGlyphEmptier(Ref<IDrunVexa> root) : CTransform(root, nullptr, {.type3Fonts = true}) {}

    // Null takes the whole glyph out, even if only part of what it draws is transparent.
    Node transformGlyph(Ref<IDOMGlyph> glyph, bool&, bool, const State&) override {
        return checkNodeForTransparency(getFactory(), *glyph) ? nullptr : Node(glyph);
    }
};

class COpaqueCleaner : public CTransform<ITransform> {
public:
    COpaqueCleaner(Ref<IDrunVexa> root, Ref<IAbort> abort)
        : CTransform(root, abort, {.type3Fonts = true}), m_confiner(IOverprintConfiner::create(root, abort)) {}

    Node transformFixedPage(Ref<IDOMFixedPage> page, bool& changed, bool descend, const State& state) override {
        m_confiner->pageDone();
        return CTransform::transformFixedPage(page, changed, descend, state);
    }

    Node transformTransparencyGroup(Ref<IDOMTransparencyGroup> group, bool& changed, bool,
                                    const State& state) override {
        if (group->getOpacity() == 0)
            return nullptr;
        // The children are cleaned while they still belong to the group, so that a link keeps them
        // in place and a plain group gets them finished.
        transformChildren(*group, changed, state);
        if (isLink(*group))
            return group;
        const Node plain = IDOMGroup::create(getFactory(), group->getRenderTransform(), group->getClip());
        plain->copyNodeData(group.get());
        while (group->hasChildren())
            plain->appendChild(group->extractChild(nullptr));
        // An isolated group keeps its marks from overprinting what lies beneath it. A plain group
        // doesn't, so this has to be settled before the group is gone.
        if (group->getIsolated())
            m_confiner->confine(*plain, group->getKnockout());
        return plain;
    }

    Node transformFormInstance(Ref<IDOMFormInstance> instance, bool& changed, const State& state) override {
        return instance->getOpacity() == 0 ? nullptr : CTransform::transformFormInstance(instance, changed, state);
    }

    Node transformPathNode(Ref<IDOMPathNode> path, bool& changed, const State& state) override {
        return path->getOpacity() == 0 ? nullptr : CTransform::transformPathNode(path, changed, state);
    }

    Node transformGlyphs(Ref<IDOMGlyphs> run, bool& changed, const State& state) override {
        if (!run->isInvisible() && !isClear(*run))
            return CTransform::transformGlyphs(run, changed, state);
        // This must come before the setters below, which reset the blend mode and mask that it
        // looks at. A visible run gets here only if it is clear, and so always counts as changed.
        changed = isDirty(getFactory(), *run);
        run->setInvisible(true); // its text stays
        if (bool emptied = false; changed)
            m_emptier->transform(run, emptied);
        run->setBlendMode(eBlendNormal);
        run->setOpacityMask(nullptr);
        return run;
    }

    Brush transformBrush(Ref<IDOMBrush> brush, eBrushUse use, const State& state) override {
        return isClear(brush) ? nullptr : CTransform::transformBrush(brush, use, state);
    }

    // The confiner keeps a cache of its own, which the base class doesn't know.
    void flushCache() override {
        CTransform::flushCache();
        m_confiner->flushCache();
    }

private:
    const shared_ptr<IOverprintConfiner> m_confiner;
    const shared_ptr<ITransform> m_emptier = new CRCObjectSingle<CTransparentGlyphEmptier>(getRoot());
};

} // namespace

shared_ptr<ITransform> createOpaqueCleaner(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort) {
    return new CRCObjectSingle<COpaqueCleaner>(root, abort);
}

bool needsOpaqueCleaning(IEDLClassFactory* factory, IDOMNode& content) {
    return containsNode(content, [factory](IDOMNode& node) { return isDirty(factory, node); });
}

} // namespace DrunVexa
