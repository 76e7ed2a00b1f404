// What a document takes over when a page of another one is inserted.
#include "drunvexa/document.h"

#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/pagelevelmetadata.h"
#include "drunvexa/pdfdoc/forms/formdefaults.h"
#include "common/pdfobjects/pdfobjectstore.h"

#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/hostservices.h"
#include "dom/domclassid.h"
#include "dom/jobs/domjobtk.h"
#include "dom/documents/domoutline.h"
#include "dom/documents/domtarget.h"
#include "platform/random.h"

#include <algorithm>
#include <map>
#include <set>
#include <unordered_map>

using namespace DIZ;

namespace DrunVexa {

namespace {

using Node = IEDLTreeNode<shared_ptr<IDOMOutlineEntry>>;

constexpr uint32_t noPage = UINT32_MAX; // behind all others

// Each bookmark is looked at for each page, and a dynamic cast to the wrong class takes longer than all the rest.
template<class T, eTargetType type> const T* castTarget(const IDOMTarget* target) {
    return target && target->getTargetType() == type ? static_cast<const T*>(target) : nullptr;
}
constexpr auto asInternal = castTarget<IDOMInternalTarget, eTargetInternal>;
constexpr auto asPage = castTarget<IDOMPageTarget, eTargetPage>;
constexpr auto asPageRect = castTarget<IDOMPageRectTarget, eTargetPageRect>;

// The page that the target names, or 0.
DOMid getPageID(const IDOMTarget* target) {
    if (const auto* rect = asPageRect(target))
        return rect->getPageID();
    const auto* page = asPage(target);
    return page ? page->getPageID() : 0;
}

// Of several actions, the first that leads into the document tells where the bookmark leads.
shared_ptr<IDOMTarget> getPlace(shared_ptr<IDOMTarget> target) {
    if (!target || target->getTargetType() != eTargetActionArray)
        return target;
    const auto targets = static_cast<IDOMActionArray&>(*target).getTargets();
    for (shared_ptr<IDOMTarget> next; targets->getNext(&next);)
        if (asInternal(next.get()) || getPageID(next.get()))
            return next;
    return nullptr;
}

bool areEqual(const IDOMTarget& a, const IDOMTarget& b) {
    if (const auto* internal = asInternal(&a)) {
        const auto* other = asInternal(&b);
        return other && internal->getTargetID() == other->getTargetID();
    }
    if (const auto* page = asPage(&a)) {
        const auto* other = asPage(&b);
        return other && page->getPageID() == other->getPageID();
    }
    const auto* rect = asPageRect(&a);
    const auto* other = asPageRect(&b);
    return rect && other && rect->getPageID() == other->getPageID() && rect->getFitType() == other->getFitType() &&
           rect->getZoom() == other->getZoom() && rect->getLeft() == other->getLeft() &&
           rect->getTop() == other->getTop() && rect->getRight() == other->getRight() &&
           rect->getBottom() == other->getBottom();
}

} // namespace

// Puts bookmarks of another document into this one's tree, each below copies of its ancestors and in the order of the
// pages. Documents are merged page by page, perhaps several in turn, and may have thousands of bookmarks. So the merger
// is kept from page to page, with what it has found out about all their outlines, until somebody else changes one.
class CDoc::COutlineMerger {
public:
    COutlineMerger(CDoc& document, const shared_ptr<Node>& root)
        : m_document(document), m_factory(document.m_root.get()), m_root(root) {}

    bool isUpToDate(const shared_ptr<Node>& root) const { return m_root == root && m_revision == getOutlineRevision(); }

    void merge(uint32_t pageIndex, const shared_ptr<Node>& theirs) {
        const auto page = dynamicCast<CPage>(m_document.getPage(pageIndex));
        if (!page)
            throwError(errUndefined);
        m_pageIndex = pageIndex;
        if (std::exchange(m_pageMoves, m_document.m_pageMoves) != m_document.m_pageMoves)
            for (auto& [parent, children] : m_children)
                children.placed = 0;
        const CSource& source = m_sources.try_emplace(theirs.get(), theirs).first->second;
        std::set<size_t> here; // in the order of the outline
        const auto add = [&here](const std::unordered_map<DOMid, std::vector<size_t>>& bookmarks, DOMid id) {
            if (const auto found = bookmarks.find(id); found != bookmarks.end())
                here.insert(found->second.begin(), found->second.end());
        };
        for (const DOMid id : page->getDOMids())
            add(source.toElements, id);
        add(source.toPages, page->getDOMid());
        for (const size_t bookmark : here)
            insert(source.bookmarks, bookmark);
        m_revision = getOutlineRevision();
    }

private:
    static constexpr size_t none = SIZE_MAX;

    struct CBookmark {
        shared_ptr<IDOMOutlineEntry> entry;
        size_t parent; // the bookmark above it, or none
    };
    struct CSource {
        explicit CSource(const shared_ptr<Node>& root);

        const shared_ptr<Node> root;      // While it lives, no other outline can have its address.
        std::vector<CBookmark> bookmarks; // parents first
        // The bookmarks that lead to an element of a page, or to a page.
        std::unordered_map<DOMid, std::vector<size_t>> toElements, toPages;
    };
    struct CChildren {
        std::unordered_map<CEDLWString, std::vector<shared_ptr<Node>>> byTitle; // in their order
        // So many at the front lead to no page behind the one that is merged.
        uint32_t placed = 0;
    };

    void insert(const std::vector<CBookmark>& bookmarks, size_t bookmark) {
        std::vector<size_t> path;
        for (size_t i = bookmark; i != none; i = bookmarks[i].parent)
            path.push_back(i);
        shared_ptr<Node> parent = m_root;
        for (; !path.empty(); path.pop_back()) {
            const shared_ptr<IDOMOutlineEntry>& entry = bookmarks[path.back()].entry;
            const bool isLast = path.size() == 1;
            const shared_ptr<IDOMTarget> place = isLast ? getPlace(entry->getTarget()) : nullptr;
            shared_ptr<Node> node = findNode(*parent, entry, place.get());
            if (!node)
                node = addNode(*parent, entry);
            else if (isLast)
                node->setValue(entry);
            parent = node;
        }
    }

    CChildren& getChildren(const Node& parent) {
        const auto [known, isNew] = m_children.try_emplace(&parent);
        for (uint32_t i = 0; isNew && i < parent.getChildCount(); ++i) {
            const shared_ptr<Node> child = parent.getChild(i);
            if (const shared_ptr<IDOMOutlineEntry> entry = child->getValue())
                known->second.byTitle[entry->getTitle()].push_back(child);
        }
        return known->second;
    }

    // Returns the child that an earlier page has brought along for this very bookmark, or else the first that is the
    // same; or null. Several documents may have a chapter of this title, and each keeps its own sections.
    shared_ptr<Node> findNode(const Node& parent, const shared_ptr<IDOMOutlineEntry>& entry, const IDOMTarget* place) {
        const std::vector<shared_ptr<Node>>& namesakes = getChildren(parent).byTitle[entry->getTitle()];
        const auto own = std::find_if(namesakes.rbegin(), namesakes.rend(),
                                      [&entry](const auto& node) { return node->getValue() == entry; });
        if (own != namesakes.rend())
            return *own;
        const auto same =
            std::ranges::find_if(namesakes, [place](const auto& node) { return leadsTo(*node->getValue(), place); });
        return same != namesakes.end() ? *same : nullptr;
    }
    // Otherwise ancestors are told by their titles alone, and have no place here.
    static bool leadsTo(const IDOMOutlineEntry& own, const IDOMTarget* place) {
        const shared_ptr<IDOMTarget> target = place ? own.getTarget() : nullptr;
        if (!target)
            return true;
        const shared_ptr<IDOMTarget> ownPlace = getPlace(target);
        return ownPlace && areEqual(*ownPlace, *place);
    }

    shared_ptr<Node> addNode(Node& parent, const shared_ptr<IDOMOutlineEntry>& entry) {
        CChildren& children = getChildren(parent);
        const uint32_t count = parent.getChildCount();
        uint32_t& index = children.placed;
        while (index < count && getPageIndex(*parent.getChild(index)) <= m_pageIndex)
            ++index;
        const auto node = createInstance<Node>(m_factory, classid::CDOMOutlineTreeNode);
        node->setValue(entry);
        if (!parent.insertChild(index, node))
            throwError(errUndefined);
        std::vector<shared_ptr<Node>>& namesakes = children.byTitle[entry->getTitle()];
        if (index == count || namesakes.empty())
            namesakes.push_back(node);
        else // It may belong between them.
            m_children.erase(&parent);
        return node;
    }

    // Where a bookmark leads, or else the first below it that leads somewhere.
    uint32_t getPageIndex(const Node& node) {
        const shared_ptr<IDOMOutlineEntry> entry = node.getValue();
        const shared_ptr<IDOMTarget> target = entry ? getPlace(entry->getTarget()) : nullptr;
        if (const auto* internal = asInternal(target.get())) {
            try {
                return m_document.getPageIndexForDOMid(internal->getTargetID());
            } catch (const IEDLError& error) { // Its page may have been removed.
                if (error.getErrorCode() != errTargetNotFound)
                    throw;
            }
        }
        if (const DOMid id = getPageID(target.get()))
            if (const std::optional<uint32_t> index = m_document.findPage(id))
                return *index;
        for (uint32_t i = 0; i < node.getChildCount(); ++i) {
            if (const uint32_t index = getPageIndex(*node.getChild(i)); index != noPage)
                return index;
        }
        return noPage;
    }

    CDoc& m_document;
    IEDLClassFactory* const m_factory;
    const shared_ptr<Node> m_root;
    uint64_t m_revision = 0;  // of all outlines, after the last page
    uint32_t m_pageMoves = 0; // of the document, up to the last page
    uint32_t m_pageIndex = 0;
    std::unordered_map<const Node*, CSource> m_sources;    // by the roots of their outlines
    std::unordered_map<const Node*, CChildren> m_children; // of nodes in our own tree
};

// A node without an entry stands for a level that the outline skips.
CDoc::COutlineMerger::CSource::CSource(const shared_ptr<Node>& root) : root(root) {
    struct CLevel {
        shared_ptr<Node> node;
        size_t bookmark;
        uint32_t next = 0;
    };
    std::vector<CLevel> levels{{root, none}};
    while (!levels.empty()) {
        CLevel& level = levels.back();
        const shared_ptr<Node> child = level.node->getChild(level.next++);
        if (!child) {
            levels.pop_back();
            continue;
        }
        size_t bookmark = level.bookmark;
        if (const shared_ptr<IDOMOutlineEntry> entry = child->getValue()) {
            bookmarks.push_back({entry, bookmark});
            bookmark = bookmarks.size() - 1;
            const shared_ptr<IDOMTarget> place = getPlace(entry->getTarget());
            if (const auto* internal = asInternal(place.get()))
                toElements[internal->getTargetID()].push_back(bookmark);
            else if (const DOMid page = getPageID(place.get()))
                toPages[page].push_back(bookmark);
        }
        levels.push_back({child, bookmark});
    }
}

void CDoc::mergeOutlineLocked(uint32_t pageIndex, const shared_ptr<IDocument>& source) {
    const shared_ptr<IDOMOutline> theirs = source->getOutline();
    if (!theirs)
        return;
    shared_ptr<IDOMOutline>& outline = getEditableDocumentLevelMetadata()->outline;
    if (!outline) {
        outline = createInstance<IDOMOutline>(m_root.get(), classid::CDOMOutline);
        if (!outline)
            throwError(errCreateDOMObject);
        outline->setLanguage(u"und");
    }
    const shared_ptr<Node> from = theirs->getTree()->getRoot(), to = outline->getTree()->getRoot();
    if (!m_outlineMerger || !m_outlineMerger->isUpToDate(to))
        m_outlineMerger = std::make_shared<COutlineMerger>(*this, to);
    m_outlineMerger->merge(pageIndex, from);
}

void CDoc::mergeOptionalContentLocked(const shared_ptr<IDocument>& source) {
    const shared_ptr<IOptionalContent> theirs = source->getOptionalContent();
    if (!theirs)
        return;
    const shared_ptr<IOptionalContent> own = getOptionalContent();
    if (!own)
        return setOptionalContent(theirs->clone());
    for (const shared_ptr<IOptionalContentGroup>& group : theirs->getGroups())
        if (!own->hasGroup(group->getReference()))
            own->addGroupFrom(group, theirs);
}

// ----- form fields

namespace {

// Returns each widget once.
IForm::Widgets getWidgets(const shared_ptr<IPage>& page) {
    const auto own = dynamicCast<CPage>(page);
    if (!own)
        throwError(errUndefined);
    IForm::Widgets widgets;
    if (isUnreadable(*page))
        return widgets;
    std::set<CPDFFarReference> seen;
    own->readMetadata([&](const CPageLevelMetadata& metadata) {
        for (const shared_ptr<IAnnotation>& annotation : metadata.annotations) {
            if (!dynamicCast<IWidgetAnnotation>(annotation))
                continue;
            const shared_ptr<IAnnotationReference> widget = annotation->getReference();
            if (seen.insert(widget->getIdentity()).second)
                widgets.push_back(widget);
        }
    });
    return widgets;
}

// Returns the copy of another document's field. It is told by its id, as names may be those of other fields.
shared_ptr<IFormField> findOrAddField(IForm& form, IFieldHolder& holder, const shared_ptr<IFormField>& field) {
    if (const shared_ptr<IFormField> known = form.findField(field->getUniqueId()))
        return known;
    const shared_ptr<IFormField> copy = field->clone();
    copy->clearFields();
    copy->clearWidgets();
    // Below the top, names meet only where the source has them twice, as fields without names do.
    if (holder.hasFieldNamed(copy->getPartialName())) {
        dizDebugMessage("CDoc::attachWidgetsLocked", "Duplicate partial name found; replacing.");
        copy->setPartialName(platform::make_uuid_text());
    }
    holder.addField(copy);
    return copy;
}

} // namespace

struct CDoc::CRemovedWidgets {
    std::map<CPDFFarReference, IForm::Fields> fields;
};

std::vector<shared_ptr<IFormField>> CDoc::getFieldsOfRemoved(const IAnnotationReference& widget) {
    CEDLLock lock(m_lock);
    if (!m_removedWidgets)
        return {};
    const auto found = m_removedWidgets->fields.find(widget.getIdentity());
    return found != m_removedWidgets->fields.end() ? found->second : IForm::Fields();
}

void CDoc::attachWidgetsLocked(uint32_t pageIndex, const shared_ptr<IDocument>& source) {
    const IForm::Widgets widgets = getWidgets(m_pages[pageIndex]);
    if (widgets.empty())
        return;
    shared_ptr<IForm>& form = getEditableDocumentLevelMetadata()->form;
    if (!form)
        form = IForm::create(m_root.get());
    if (std::ranges::any_of(widgets, [&](const auto& widget) { return form->hasWidget(widget); }))
        throwError(errDuplicateWidget);
    const auto other = dynamicCast<CDoc>(source);
    const shared_ptr<IForm> theirs = other ? other->getForm() : shared_ptr<IForm>();
    for (const shared_ptr<IAnnotationReference>& widget : widgets) {
        // Files may have widgets that their forms don't know: they belong to no field.
        IForm::Fields above;
        if (!theirs || !theirs->hasWidget(widget, &above))
            above = (other ? *other : *this).getFieldsOfRemoved(*widget);
        IFieldHolder* holder = form.get();
        for (auto field = above.rbegin(); field != above.rend(); ++field)
            holder = findOrAddField(*form, *holder, *field).get();
        holder->addWidget(widget);
    }
    if (theirs)
        takeFormDefaults(m_root.get(), *form, *theirs, *m_pages[pageIndex]);
}

void CDoc::detachWidgetsLocked(const shared_ptr<IPage>& page) {
    if (!completeMetadataLocked().form)
        return;
    const IForm::Widgets widgets = getWidgets(page);
    if (widgets.empty())
        return;
    // A file may list one page twice, and its fields stay with the other.
    const uint64_t id = page->getDOMid();
    const auto isSame = [id](const auto& other) { return attempt([&] { return other->getDOMid(); }) == id; };
    if (id && std::ranges::any_of(m_pages, isSame))
        return;
    const shared_ptr<IForm> form = getEditableDocumentLevelMetadata()->form;
    for (const shared_ptr<IAnnotationReference>& widget : widgets) {
        IForm::Fields above;
        if (!form->hasWidget(widget, &above))
            continue;
        if (above.empty()) {
            form->removeWidget(widget);
            continue;
        }
        above.front()->removeWidget(widget);
        if (!m_removedWidgets)
            m_removedWidgets = std::make_shared<CRemovedWidgets>();
        m_removedWidgets->fields[widget->getIdentity()] = above;
    }
}

} // namespace DrunVexa
