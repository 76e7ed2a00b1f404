/*
 * Walks the pages of a document and records links and the places that links may lead to, in page
 * coordinates. transform lets a node's content be visited first and then notes the node as a
 * target if it has user data; canvases, glyphs and paths hand their links to addLink. Links gather
 * in m_currentLinks until the fixed page node is done and then move to m_pages, whose size serves
 * as the index of the page being scanned.
 */
#include "transforms/scanners/linkscanner.h"

#include "transforms/framework/transformcommon.h"

#include "dom/nodes/domcanvas.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/dompath.h"
#include "dom/documents/domtarget.h"

#include <set>

using namespace DIZ;

namespace DrunVexa {

namespace {

class CLinkScannerTransform : public CTransform<ILinkScannerTransform> {
public:
    // Nothing is cached, because a form gives its links in every place where it is shown.
    CLinkScannerTransform(Ref<IDrunVexa> root, Ref<IAbort> abort)
        : CTransform(root, abort,
                     {.tracking = {.linearPart = true, .translation = true}, .caching = false, .readOnly = true}) {}

    // The empty list keeps the size of m_pages in step with the document, so that targets on later
    // pages get the right index.
    void skipPage() override { m_pages.emplace_back(); }
    Targets getTargets() const override { return m_targets; }
    Links getLinks() const override { return m_pages; }

    using CTransform::transform;
    Node transform(Ref<IDOMNode> node, bool& changed, bool descend, const State& state) override {
        CTransform::transform(node, changed, descend, state);
        if (const DOMid id = node->getUserData()) {
            Rect bounds = node->getBounds(true, true);
            transformRectBounds(state.matrix, bounds);
            // The current page has no list in m_pages yet, so the size is its index counted from
            // 0, such as 2 on the third page. This holds for the fixed page node too, because its
            // list is added further down. A key that occurs again replaces the earlier entry.
            m_targets[id] = {int32_t(m_pages.size()), bounds};
            ++m_findings;
        }
        if (node->getNodeType() == eNodeFixedPage) {
            m_pages.push_back(std::exchange(m_currentLinks, {}));
            m_barrenForms.clear();
        }
        return node;
    }

    Brush transformBrush(Ref<IDOMBrush> brush, eBrushUse, const State&) override { return brush; }
    void transformAnnotation(Ref<IAnnotation>) override {}

    Node transformCanvas(Ref<IDOMCanvas> canvas, bool& changed, bool descend, const State& state) override {
        // If the page has 3 links here and the content adds 2, the link of the canvas follows at
        // index 5 with 2 links inside.
        const size_t linksBefore = m_currentLinks.size();
        CTransform::transformCanvas(canvas, changed, descend, state);
        addLink(*canvas, canvas->getTarget(), state, linksBefore);
        return canvas;
    }
    Node transformGlyphs(Ref<IDOMGlyphs> glyphs, bool&, const State& state) override {
        addLink(*glyphs, glyphs->getTarget(), state, m_currentLinks.size());
        return glyphs;
    }
    Node transformPathNode(Ref<IDOMPathNode> path, bool&, const State& state) override {
        addLink(*path, path->getTarget(), state, m_currentLinks.size());
        return path;
    }
    Node transformForm(Ref<IDOMForm> form, bool& changed, bool descend, const State& state) override {
        // Only the content is skipped. User data on the form itself is still recorded by transform
        // after this method has returned.
        if (!descend || m_barrenForms.contains(form->getUniqueID()))
            return form;
        // A counter is needed, since the size of m_targets doesn't grow when a target replaces one
        // with the same key, and the form would be taken for barren.
        const uint64_t findingsBefore = m_findings;
        CTransform::transformForm(form, changed, descend, state);
        // Findings in nested forms raise the count as well, so a form with a fruitful one inside
        // isn't listed here.
        if (m_findings == findingsBefore)
            m_barrenForms.insert(form->getUniqueID());
        return form;
    }

private:
    // `linksBefore` is how many links the page had when the node began.
    void addLink(const IDOMNode& node, Ref<IDOMTarget> target, const State& state, size_t linksBefore) {
        if (!target)
            return;
        CLinkInfo link;
        switch (target->getTargetType()) {
        case eTargetExternal:
            link.uri = static_cast<IDOMExternalTarget&>(*target).getURI();
            link.isMap = static_cast<IDOMExternalTarget&>(*target).getIsMap();
            break;
        case eTargetInternal:
            link.type = CLinkInfo::eInternal;
            link.internalTarget = static_cast<IDOMInternalTarget&>(*target).getTargetID();
            // Without a key an internal link leads nowhere and is dropped. A page link without an
            // identifier is kept, as its page number is enough.
            if (!link.internalTarget)
                return;
            break;
        case eTargetPage:
            link.type = CLinkInfo::ePage;
            link.pageIndex = int32_t(static_cast<IDOMPageTarget&>(*target).getPageIndex());
            link.internalTarget = static_cast<IDOMPageTarget&>(*target).getPageID();
            break;
        default:
            return;
        }
        link.bounds = node.getBounds(false, false);
        transformRectBounds(state.matrix, link.bounds);
        link.linksInside = m_currentLinks.size() - linksBefore;
        m_currentLinks.push_back(link);
        ++m_findings;
    }

    std::vector<CLinkInfo> m_currentLinks;
    Links m_pages;
    Targets m_targets;
    uint64_t m_findings = 0;          // links and targets so far
    std::set<uint64_t> m_barrenForms; // the forms of this page that have neither, which are walked only once
};

} // namespace

shared_ptr<ILinkScannerTransform> ILinkScannerTransform::create(const shared_ptr<IDrunVexa>& root,
                                                                const shared_ptr<IAbort>& abort) {
    return new CRCObjectSingle<CLinkScannerTransform>(root, abort);
}

} // namespace DrunVexa
