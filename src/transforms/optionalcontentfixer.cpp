/*
 * Decides for groups, image brushes and annotations whether their layers are seen, removes what is
 * hidden and cuts the tie to the layer from what stays. The outermost transform call first
 * searches for work, then settles nested groups in a loop without recursion, and leaves only the
 * rest, such as forms, patterns and images, to the recursive base class. The base class comes back
 * through transformGroup and transformImageBrush. All paths share two questions: getUnsettled
 * tells whether layers are to be settled at all, and isVisible whether they show.
 */
#include "transforms/optionalcontentfixer.h"

#include "transforms/pageedit.h"
#include "transforms/framework/transformcommon.h"

#include "common/pdfobjects/pdfobjectstore.h"
#include "controller/edlerror.h"
#include "controller/losses.h"
#include "dom/nodes/domcharpathgroup.h"
#include "dom/nodes/domglyphs.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/nodes/dompath.h"
#include "dom/nodes/domsearch.h"
#include "dom/nodes/treewalk.h"
#include "drunvexa/layerorigin.h"
#include "drunvexa/page.h"

#include <map>
#include <set>

using namespace DIZ;

namespace DrunVexa {

namespace {

class COptionalContentFixerTransform : public CTransform<IOptionalContentFixerTransform> {
public:
    COptionalContentFixerTransform(Ref<IDrunVexa> root, Ref<IAbort> abort)
        : CTransform(root, abort, {.images = true, .type3Fonts = true}) {}

    void setEvent(eEvent event) override {
        if (event < eView || event > eExport)
            throwError(errBadArguments);
        // Relies on both enumerations listing view, print and export in the same order, so that
        // ePrint, which is 1, lands one past eOptionalContentView. The range check above keeps
        // other values out.
        m_event = eOptionalContentEvent(eOptionalContentView + int32_t{event});
        settingsChanged();
    }
    void setOptionalContent(Ref<IOptionalContent> content) override {
        m_content = content;
        settingsChanged();
    }
    void setResolveAlternateImages(bool resolve) override {
        m_resolveAlternates = resolve;
        settingsChanged();
    }

    void setOnlyForeign(bool only) override {
        m_onlyForeign = only;
        settingsChanged();
    }
    void setTellsLosses(bool tells) override {
        m_tellsLosses = tells;
        settingsChanged();
    }

    // The search has to find whatever the transform would change, because transform returns early
    // when this is false. A new kind of fix therefore needs its counterpart in needsFixing.
    bool hasWork(IDOMNode& content) override {
        return containsNode(content, [this](IDOMNode& node) { return needsFixing(node); });
    }

    void applyToPage(CPageEdit& edit, bool content, bool annotations) override {
        // Hidden annotations go first, so the base class doesn't work on any that are about to be
        // removed.
        if (annotations)
            fixAnnotations(edit.getPage());
        CTransform::applyToPage(edit, content, annotations);
    }

    Node transform(Ref<IDOMNode> node, bool& changed, bool descend, const State& state) override {
        // Deeper calls come from the base class, after the outermost one has already searched the
        // tree and settled its groups.
        if (!node || state.depth > 0)
            return CTransform::transform(node, changed, descend, state);
        checkAbort();
        changed = false;
        // Most pages have no layers, and their forms and patterns needn't be copied to find that out.
        if (!hasWork(*node))
            return node;
        const bool settled = descend && settleGroupsInside(node);
        // Often the groups were all there was to do, and the second search spares the recursive
        // pass. Work that remains lies in the root group itself, in brushes, or in contents the
        // loop doesn't enter.
        if (settled && !hasWork(*node)) {
            changed = true;
            tick(node->getNodeType());
            return node;
        }
        Node result = CTransform::transform(node, changed, descend, state);
        // The call above sets the flag for its own work only, so the groups settled before it have
        // to be added.
        changed |= settled;
        return result;
    }

    shared_ptr<IDOMImage> transform(Ref<IDOMImage> image, const State&) override {
        checkAbort();
        if (!image)
            throwError(errBadArguments);
        // Layers and alternates belong to the brush and not to its image, so the pixels pass
        // through as they are.
        return image;
    }

    Node transformGroup(Ref<IDOMGroup> group, bool& changed, bool descend, const State& state) override {
        if (const shared_ptr<IOptionalContentDetails> layers = getUnsettled(group->getOptionalContentDetails())) {
            // Null takes the group out together with its contents. This also serves the root
            // group, which settleGroupsInside leaves alone because only the caller can drop it.
            if (!isVisible(layers)) {
                tellOfHidden(*layers);
                return nullptr;
            }
            group->setOptionalContentDetails(nullptr);
            changed = true;
        }
        return CTransform::transformGroup(group, changed, descend, state);
    }

    Brush transformImageBrush(Ref<IDOMImageBrush> brush, const State&) override {
        if (!hasChoices(*brush))
            return brush;
        // The choice is made on a copy, as other nodes may paint with the same brush. A brush
        // without layers counts as visible and gets here only because of its alternates.
        shared_ptr<IDOMImageBrush> result;
        if (isVisible(brush->getOptionalContent()))
            result = cloneObject(*brush, getFactory());
        else if (m_resolveAlternates)
            result = placeVisibleAlternate(*brush);
        if (!result) {
            if (const shared_ptr<IOptionalContentDetails> layers = brush->getOptionalContent())
                tellOfHidden(*layers);
            return nullptr;
        }
        result->setOptionalContent(nullptr);
        if (m_resolveAlternates)
            result->setAlternateImages({});
        return result;
    }

private:
    // Documents may nest layers deeper than transforms, which recurse, can go. Most pages have no others than these.
    bool settleGroupsInside(const Node& root) const {
        bool changed = false;
        // Thousands of groups may share a few memberships of thousands of layers.
        std::map<shared_ptr<IOptionalContentDetails>, bool> visible;
        CTreeWalk walk(false, false);
        for (Node node = root; node; node = walk.next()) {
            // The root is passed over, so each group that is taken out below has a parent to be
            // taken from.
            const eDOMNodeType type = node->getNodeType();
            const shared_ptr<IOptionalContentDetails> layers =
                type == eNodeGroup && node != root
                    ? getUnsettled(static_cast<IDOMGroup&>(*node).getOptionalContentDetails())
                    : nullptr;
            changed |= bool(layers);
            // Nodes without layers share the null key, which is always visible. If 1000 groups
            // share one details object, visibility is worked out once and a loss is told of once.
            const auto [known, isNew] = visible.try_emplace(layers, true);
            if (isNew && !isVisible(layers)) {
                known->second = false;
                tellOfHidden(*layers);
            }
            if (!known->second) {
                // The contents are not added to the walk, so nothing within a hidden group is
                // examined or reported.
                node->getParentNode()->extractChild(node);
                continue;
            }
            if (layers)
                static_cast<IDOMGroup&>(*node).setOptionalContentDetails(nullptr);
            if (type != eNodeCharPathGroup) // Copies of the page share what the letters clip.
                walk.addContents(node);
        }
        return changed;
    }

    // Null for the layers that are none of this transform's business.
    shared_ptr<IOptionalContentDetails> getUnsettled(Ref<IOptionalContentDetails> layers) const {
        // Null gives null, so callers can pass on what a getter returned without a check.
        return layers && m_onlyForeign && getOriginOf(*layers, m_content) != eLayerOrigin::foreign ? nullptr : layers;
    }
    bool isVisible(Ref<IOptionalContentDetails> layers) const {
        return !layers || isShownIn(m_content, *layers, m_event);
    }

    // Nobody misses them on paper, but a document could have shown them later.
    void tellOfHidden(const IOptionalContentDetails& layers) const {
        constexpr CLossKind loss{"hidden layer was left out", "hidden layers were left out"};
        if (!m_tellsLosses)
            return;
        // Each group that is itself hidden is reported by name: of a visible one and two hidden
        // ones, two are named. A membership can also hide content while its groups are visible, or
        // name groups the configuration lacks; then one report without a name stands in.
        bool isNamed = false;
        for (const shared_ptr<IOptionalContentGroupReference>& layer : layers.getGroups()) {
            if (!m_content || !m_content->hasGroup(layer) || m_content->isVisible(layer, m_event))
                continue;
            reportLoss(loss, m_content->getGroup(layer)->getName());
            isNamed = true;
        }
        if (!isNamed)
            reportLossOf(loss, this);
    }

    void fixAnnotations(IPage& page) const {
        // Removal waits for a second pass, because a popup may stand before the markup annotation
        // that takes it along.
        std::set<CPDFFarReference> hidden;
        for (const shared_ptr<IAnnotation>& annotation : page.getAnnotations()) {
            if (!getUnsettled(annotation->getOptionalContentDetails(nullptr)))
                continue;
            const shared_ptr<IOptionalContentDetails> layers = getLayersOf(*annotation, page, m_content);
            if (isVisible(layers)) {
                const shared_ptr<IPDFObjectStore> store = annotation->getObjectStore();
                // OC is the entry that ties an annotation to its layers. The dictionary is edited
                // directly, so the store has to be told.
                static_cast<IPDFDictionary&>(*store->getRoot()).remove("OC");
                store->markRootDirty();
                continue;
            }
            tellOfHidden(*layers);
            hidden.insert(annotation->getReference()->getIdentity());
            // The popup is an annotation of its own and would otherwise stay behind without its
            // parent.
            if (const auto markup = dynamicCast<IMarkupAnnotation>(annotation); markup && markup->getPopup())
                hidden.insert(markup->getPopup()->getIdentity());
        }
        for (const shared_ptr<IAnnotation>& annotation : page.getAnnotations())
            if (hidden.contains(annotation->getReference()->getIdentity()))
                page.removeAnnotation(annotation);
    }

    bool hasChoices(const IDOMImageBrush& brush) const {
        return getUnsettled(brush.getOptionalContent()) || (m_resolveAlternates && !brush.getAlternateImages().empty());
    }

    bool needsFixing(Ref<IDOMBrush> brush) const {
        // A missing brush is treated like a null brush and needs nothing. A masked brush is asked
        // twice, for the brush beneath its mask and for itself.
        const eBrushType type = brush ? brush->getBrushType() : eNullBrush;
        if (type == eMaskedBrush && needsFixing(static_cast<IDOMMaskedBrush&>(*brush).getSubBrush()))
            return true;
        return (type == eImageBrush || type == eMaskedBrush) && hasChoices(static_cast<IDOMImageBrush&>(*brush));
    }

    bool needsFixing(IDOMNode& node) const {
        switch (node.getNodeType()) {
        case eNodeGroup:
            return bool(getUnsettled(static_cast<IDOMGroup&>(node).getOptionalContentDetails()));
        case eNodePath: {
            const auto& path = static_cast<IDOMPathNode&>(node);
            return needsFixing(path.getFill()) || needsFixing(path.getStroke()) || needsFixing(path.getOpacityMask());
        }
        case eNodeGlyphs:
            return needsFixing(static_cast<IDOMGlyphs&>(node).getFill());
        default:
            return false;
        }
    }

    // A copy of the first alternate that is seen, drawn where the base image would be; or null. Without a layer of its
    // own, an alternate is hidden with the base.
    shared_ptr<IDOMImageBrush> placeVisibleAlternate(const IDOMImageBrush& base) const {
        // The order of the list decides: with one hidden, one without a layer and one visible, the
        // third is taken.
        for (const shared_ptr<IDOMPDFAlternateImage>& alternate : base.getAlternateImages()) {
            if (!alternate->getOptionalContent() || !isVisible(alternate->getOptionalContent()))
                continue;
            shared_ptr<IDOMImageBrush> brush = cloneObject(*alternate->getBrush(), getFactory());
            brush->setOpacity(base.getOpacity());
            // The alternate keeps its own transform, and the base's is combined with it, so that
            // it lands in the base's place.
            brush->setTransform(concat(brush->getTransform(), base.getTransform()));
            if (const auto masked = dynamicCast<IDOMMaskedBrush>(brush)) {
                // The brush under the mask has a transform of its own and must move along, or mask
                // and paint would come apart. It is copied first to leave the alternate's own
                // brush unmoved.
                const Brush subBrush = cloneObject(*masked->getSubBrush(), getFactory());
                if (const auto placed = dynamicCast<IDOMTransformableBrush>(subBrush))
                    placed->setTransform(concat(placed->getTransform(), base.getTransform()));
                masked->setSubBrush(subBrush);
            }
            return brush;
        }
        return nullptr;
    }

    eOptionalContentEvent m_event = eOptionalContentView;
    shared_ptr<IOptionalContent> m_content;
    bool m_resolveAlternates = false;
    bool m_onlyForeign = false;
    bool m_tellsLosses = false;
};

} // namespace

shared_ptr<IOptionalContentFixerTransform> IOptionalContentFixerTransform::create(const shared_ptr<IDrunVexa>& root,
                                                                                  const shared_ptr<IAbort>& abort) {
    return new CRCObjectSingle<COptionalContentFixerTransform>(root, abort);
}

} // namespace DrunVexa
