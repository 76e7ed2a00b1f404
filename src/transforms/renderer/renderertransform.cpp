#include "transforms/renderer/renderertransform.h"

#include "platform/workbudget.h"
#include "transforms/fonts/hiddentext.h"
#include "transforms/framework/parallel.h"
#include "transforms/renderer/appearances.h"
#include "transforms/renderer/longpaths.h"
#include "transforms/renderer/opaquecleaner.h"
#include "transforms/renderer/fragments.h"
#include "transforms/framework/transformcommon.h"

#include "controller/values/pvalue.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompath.h"
#include "drun/domadapter/transparencycheck.h"
#include "drunvexa/idrunvexa.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

using Paths = std::vector<shared_ptr<IDOMPathNode>>;

// Marked content stays with the first part of a group that is cut.
shared_ptr<IDOMNode> copyWithoutContent(IEDLClassFactory* factory, IDOMNode& group) {
    const shared_ptr<IDOMNode> copy = group.cloneNode(factory);
    if (copy->getNodeType() == eNodeGroup && static_cast<IDOMGroup&>(*copy).getMarkedContentDetails())
        static_cast<IDOMGroup&>(*copy).setMarkedContentDetails(nullptr);
    return copy;
}

// Cuts the groups between the stage and the node in two behind the node. Gives the stage's child that ends with it.
IDOMNode* cutBehind(IEDLClassFactory* factory, const IDOMNode& stage, IDOMNode* node) {
    for (; node->parentNode() != &stage; node = node->parentNode()) {
        if (!node->nextSibling())
            continue;
        IDOMNode& group = *node->parentNode();
        const shared_ptr<IDOMNode> rest = copyWithoutContent(factory, group);
        while (node->nextSibling())
            rest->appendChild(group.extractChild(node->getNextSibling()));
        group.parentNode()->insertChild(&group, rest, false);
    }
    return node;
}

// Moves the raised units behind this child of the stage, in copies of the groups that they lie in. Neighbours share
// these copies: a group may have thousands of marks and a clip that takes long to draw.
void placeRaisedUnits(IEDLClassFactory* factory, const CRenderPlan& plan, IDOMNode* previous) {
    struct CCopiedGroup {
        const IDOMNode* group;
        IDOMNode* copy;
    };
    std::vector<CCopiedGroup> copies; // These lie around the last node, the outermost first.
    const auto place = [&](const shared_ptr<IDOMNode>& node) {
        if (!copies.empty())
            return copies.back().copy->appendChild(node);
        plan.stage->insertChild(previous, node, false);
        previous = node.get();
    };
    for (const CRenderUnit& unit : plan.units) {
        if (!unit.raised)
            continue;
        std::vector<IDOMNode*> groups;
        for (IDOMNode* group = unit.node->parentNode(); group != plan.stage.get(); group = group->parentNode())
            groups.push_back(group);
        std::ranges::reverse(groups);
        const auto [firstLeft, firstEntered] = std::ranges::mismatch(copies, groups, {}, &CCopiedGroup::group);
        copies.erase(firstLeft, copies.end());
        for (IDOMNode* const group : std::span(firstEntered, groups.end())) {
            const shared_ptr<IDOMNode> copy = copyWithoutContent(factory, *group);
            place(copy);
            copies.push_back({group, copy.get()});
        }
        place(unit.node->parentNode()->extractChild(unit.node));
    }
}

// With `hiddenText`, the chosen nodes leave their text behind.
void rebuild(IEDLClassFactory* factory, const CRenderPlan& plan, const std::vector<Paths>& results,
             CHiddenText* hiddenText) {
    Matrix fromPage;
    const bool hasArea = invertMatrix(plan.stageMatrix, fromPage);
    // From the back, so that each cut moves only the nodes up to the one before it.
    for (size_t i = plan.items.size(); hasArea && i-- > 0;) {
        IDOMNode* previous = cutBehind(factory, *plan.stage, plan.units[plan.items[i].units.back()].node.get());
        for (const shared_ptr<IDOMPathNode>& path : results[i]) {
            path->setRenderTransform(concat(path->getRenderTransform(), fromPage));
            path->setProperty("Rendered", PValue(true));
            // The profile of a picture may ask for another intent than the marks beside it, which have this one.
            path->setRenderingIntent(eIntentRelativeColorimetric);
            plan.stage->insertChild(previous, path, false);
            previous = path.get();
        }
        if (i + 1 == plan.items.size())
            placeRaisedUnits(factory, plan, previous);
    }
    for (const CRenderUnit& unit : plan.units) {
        if (!unit.chosen)
            continue;
        if (const shared_ptr<IDOMNode> text = hiddenText ? hiddenText->copyFrom(*unit.node) : nullptr)
            unit.node->parentNode()->replaceChild(unit.node, text);
        else
            unit.node->parentNode()->extractChild(unit.node);
    }
}

uint64_t wholeBudget() { return platform::work_budget().left(); }

// The pictures spend what the budget of their page has left.
std::shared_ptr<CPageWork> makeWorkOfPictures() {
    const auto work = std::make_shared<CPageWork>();
    const platform::work_budget* const page = platform::work_scope::budget();
    const uint64_t whole = wholeBudget(), left = page ? page->left() : whole;
    work->done = whole - std::min(left, whole);
    work->inputBytes = (left - std::min(left, whole)) / platform::work_budget::room_per_byte;
    return work;
}

class CRendererTransform : public CTransform<IRendererTransform> {
public:
    CRendererTransform(Ref<IDrunVexa> root, Ref<IAbort> abort)
        : CTransform(root, abort), m_cleaner(createOpaqueCleaner(root, abort)) {
        setTargetColorSpace(IDOMColorSpaceDeviceRGB::create(getFactory()));
    }

    bool checkForTransparency(Ref<IDOMNode> content) override {
        if (!content)
            throwError(errBadArguments);
        return checkNodeForTransparency(getFactory(), *content, isKnockoutWithin(*content, false));
    }

    bool needsRendering(Ref<IDOMNode> content) override {
        if (!content)
            throwError(errBadArguments);
        const CRenderSettings settings = getSettingsFor(*content);
        return !settings.probingMode &&
               (CRenderDecisions(getFactory(), settings, getAbort().get()).shouldRenderTree(*content, false) ||
                (settings.flattenTransparency && needsOpaqueCleaning(getFactory(), *content)));
    }

    bool hasWork(IDOMNode& content) override { return needsRendering(&content); }

    void applyToPage(CPageEdit& edit, bool content, bool annotations) override {
        // Appearances blend with the page as it was: the pictures of the rendered content are opaque, also where the
        // page is empty.
        if (annotations)
            renderAnnotationAppearances(getFactory(), *this, edit);
        CTransform::applyToPage(edit, content, false);
    }

    Node transform(Ref<IDOMNode> node, bool& changed, bool, const State& state) override {
        checkAbort();
        changed = false;
        const bool hadTransparency = checkForTransparency(node);
        const CRenderSettings settings = getSettingsFor(*node);
        Node result = node;
        if (!settings.probingMode)
            result = renderWhereNeeded(settings, node, changed, state, hadTransparency);
        if (!settings.probingMode && settings.flattenTransparency && needsOpaqueCleaning(getFactory(), *result)) {
            bool cleaned = false;
            result = m_cleaner->transform(result, cleaned);
            changed = changed || cleaned;
        }
        if (result && hadTransparency)
            result->setProperty("HadTransparency", PValue(true));
        tick(eNodeGroup);
        return result;
    }

    Brush transformBrush(Ref<IDOMBrush> brush, eBrushUse, const State&) override {
        checkAbort();
        return brush;
    }

    void flushCache() override {
        m_cleaner->flushCache();
        m_caches.images.clear();
        m_caches.areas.clear();
        m_caches.fragmentImages.clear();
        m_caches.fragmentColors.clear();
    }

private:
    IEDLClassFactory* getClassFactory() const override { return getFactory(); }
    const shared_ptr<IAbort>& getAbort() const { return getProgressMonitor()->getAbort(); }

    // A limit of 0 would be none.
    void cacheSizesChanged() override {
        const CRenderSettings settings = getSettings();
        m_caches.images.prune(std::max<uint64_t>(settings.imageCacheBytes, 1));
        m_caches.areas.prune(std::max(settings.nodeCacheCount, 1u));
        m_caches.fragmentImages.prune(std::max<uint64_t>(settings.imageBrushCacheBytes, 1));
        m_caches.fragmentColors.prune(std::max(settings.formCacheCount, 1u));
    }

    CRenderSettings getSettingsFor(const IDOMNode& node) const {
        CRenderSettings settings = getSettings();
        settings.vectorFragments = settings.vectorFragments && !settings.grayscaleOutput;
        settings.restrictToAffectedAreas = settings.restrictToAffectedAreas && !settings.vectorFragments;
        if (settings.flattenOnBlendSpaceMismatch && node.getNodeType() == eNodeFixedPage) {
            const shared_ptr<IDOMTransparencyGroup> group = static_cast<const IDOMFixedPage&>(node).getPageGroup();
            if (group && group->getColorSpace() &&
                !settings.targetColorSpace->isEquivalent(group->getColorSpace(), true))
                settings.flattenTransparency = true;
        }
        return settings;
    }

    Node renderWhereNeeded(const CRenderSettings& settings, Ref<IDOMNode> node, bool& changed, const State& outer,
                           bool hadTransparency) {
        CRenderDecisions decisions(getFactory(), settings, getAbort().get());
        if (!decisions.shouldRenderTree(*node, false))
            return node;
        // Pictures need a parent.
        Node root = node;
        const eDOMNodeType type = node->getNodeType();
        if (type != eNodeFixedPage && type != eNodeForm && type != eNodeVisualRoot && type != eNodeGroup) {
            root = IDOMGroup::create(getFactory());
            node->cloneTreeInto(getFactory(), root);
        }
        State state = outer;
        if (!state.hasBounds && type != eNodeFixedPage)
            state.limitBounds(root->getBounds(true, true));
        const CRenderPlan plan =
            planRenderWork(getFactory(), settings, decisions, root, state.forNode(*root, {.clipBounds = true}));
        const auto* sharedWork = outer.note.get<std::shared_ptr<CPageWork>>();
        const auto work = sharedWork ? *sharedWork : makeWorkOfPictures();
        rebuild(getFactory(), plan, executeRenderWork(settings, plan, hadTransparency, work),
                settings.keepsText ? &m_hiddenText : nullptr);
        changed = true;
        return root;
    }

    std::vector<Paths> executeRenderWork(const CRenderSettings& settings, const CRenderPlan& plan, bool hadTransparency,
                                         const std::shared_ptr<CPageWork>& work) {
        const shared_ptr<IProgressMonitor> monitor = IProgressMonitor::create(getAbort());
        const CSampling sampling = chooseSampling(settings, plan);
        const CRenderContext context{getRoot(),       settings,        monitor, m_caches,
                                     hadTransparency, plan.fullPixels, work,    sampling.across};
        // These samples are finer than the pixels of most drawn pages, and need less room: they have it for some fifty
        // translucent layers, and on pages larger than two sheets of A0 for fewer, or a small file would take hours.
        // What takes more is work of the page that the pictures are made for. The appearances of annotations are
        // rendered one after the other, and thousands of them may lie in one place.
        constexpr uint64_t samplesPerPixel = 3, mostPixels = 400'000'000;
        work->pixels = std::max(work->pixels.load(), std::min(sampling.samples / samplesPerPixel, mostPixels));
        // Even plain pictures are stored and encoded pixel by pixel, and those of a page that is miles wide are large.
        constexpr uint64_t perStoredPixel = 3;
        platform::work_scope::count(sampling.samples / (sampling.across * sampling.across) * perStoredPixel);
        checkAbort();
        const uint64_t before = work->done, room = platform::work_budget(0, work->pixels).left() - wholeBudget();
        const CInks pageInks = settings.keepAllSpotInks ? findInks(getFactory(), plan.root) : CInks();
        std::vector<Paths> results(plan.items.size());
        const auto renderWorkItem = [&](size_t i) {
            checkAbort();
            const shared_ptr<IDOMFixedPage> content =
                copyWorkItemContent(getFactory(), plan, plan.items[i], context.settings.resolution);
            shortenLongPaths(getFactory(), *content, toPageUnits(plan.items[i].area, settings.resolution));
            addInksOfRegistrationMarks(getFactory(), content, pageInks);
            const auto render = settings.vectorFragments ? renderWorkItemAsFragments : renderWorkItemAsImage;
            results[i] = render(context, content, plan.items[i].area);
        };
        runInParallel(results.size(), renderWorkItem, settings.useThreadPool);
        const uint64_t done = work->done - before;
        platform::work_scope::count(done - std::min(done, room));
        return results;
    }

    const shared_ptr<ITransform> m_cleaner;
    CRenderCaches m_caches;
    CHiddenText m_hiddenText{getFactory()};
};

} // namespace

shared_ptr<IRendererTransform> IRendererTransform::create(const shared_ptr<IDrunVexa>& root,
                                                          const shared_ptr<IAbort>& abort) {
    return new CRCObjectSingle<CRendererTransform>(root, abort);
}

} // namespace DrunVexa
