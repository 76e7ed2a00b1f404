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

using namespace DIZ;

namespace DrunVexa {

namespace {

using Node = IEDLTreeNode<shared_ptr<IDOMOutlineEntry>>;
using EntryPath = std::vector<shared_ptr<IDOMOutlineEntry>>;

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

// Puts bookmarks of another document into this one's tree, each below copies of its ancestors and in the order of the
// pages.
class COutlineMerger {
public:
    COutlineMerger(CDoc& document, IEDLClassFactory* factory, const shared_ptr<Node>& root, uint32_t pageIndex)
        : m_document(document), m_factory(factory), m_root(root), m_pageIndex(pageIndex),
          m_pageId(document.getPage(pageIndex)->getDOMid()) {
        if (auto* page = dynamic_cast<CPage*>(document.getPage(pageIndex).get()))
            m_ids = page->getDOMids();
        else
            throwError(errUndefined);
    }

    // Parents first; the path leads to a node's parent. A node without an entry stands for a level that the outline
    // skips, and adds nothing to the path.
    void merge(const shared_ptr<Node>& top) {
        struct Level {
            shared_ptr<Node> node;
            uint32_t next;
        };
        std::vector<Level> levels{{top, 0}};
        EntryPath path;
        while (!levels.empty()) {
            Level& level = levels.back();
            const shared_ptr<Node> child = level.node->getChild(level.next++);
            if (!child) {
                if (levels.size() > 1 && level.node->getValue())
                    path.pop_back();
                levels.pop_back();
                continue;
            }
            const shared_ptr<IDOMOutlineEntry> entry = child->getValue();
            const bool leadsHere = entry && leadsToPage(getPlace(entry->getTarget()).get());
            if (!leadsHere && !child->getChildCount())
                continue;
            if (entry)
                path.push_back(entry);
            if (leadsHere)
                insert(path);
            levels.push_back({child, 0});
        }
    }

private:
    bool leadsToPage(const IDOMTarget* target) const {
        if (const auto* internal = asInternal(target))
            return std::find(m_ids.begin(), m_ids.end(), internal->getTargetID()) != m_ids.end();
        return m_pageId && getPageID(target) == m_pageId;
    }

    void insert(const EntryPath& path) {
        shared_ptr<Node> parent = m_root;
        for (const shared_ptr<IDOMOutlineEntry>& entry : path) {
            const bool isLast = entry == path.back();
            const shared_ptr<IDOMTarget> place = isLast ? getPlace(entry->getTarget()) : nullptr;
            const CEDLWString title = entry->getTitle();
            // Several documents may have a chapter of this title, and each keeps its own sections.
            shared_ptr<Node> node = findNodeOf(*parent, entry);
            uint32_t index = parent->getChildCount();
            for (uint32_t i = 0; i < parent->getChildCount() && !node; ++i) {
                const shared_ptr<Node> child = parent->getChild(i);
                const shared_ptr<IDOMOutlineEntry> own = child->getValue();
                if (own && matches(*own, title, place.get()))
                    node = child;
                else if (index == parent->getChildCount() && getPageIndex(*child) > m_pageIndex)
                    index = i;
            }
            if (!node) {
                node = createInstance<Node>(m_factory, classid::CDOMOutlineTreeNode);
                node->setValue(entry);
                if (!parent->insertChild(index, node))
                    throwError(errUndefined);
            } else if (isLast) {
                node->setValue(entry);
            }
            parent = node;
        }
    }
    // Returns the child that an earlier page has brought along for this very bookmark, or null. Mostly that was the
    // last page, and the child is the last one.
    static shared_ptr<Node> findNodeOf(const Node& parent, const shared_ptr<IDOMOutlineEntry>& entry) {
        for (uint32_t i = parent.getChildCount(); i-- > 0;)
            if (const shared_ptr<Node> child = parent.getChild(i); child->getValue() == entry)
                return child;
        return nullptr;
    }
    // Otherwise ancestors are told by their titles alone, and have no place here.
    static bool matches(const IDOMOutlineEntry& own, const CEDLWString& title, const IDOMTarget* place) {
        const shared_ptr<IDOMTarget> target = place ? own.getTarget() : nullptr;
        if (target) {
            const shared_ptr<IDOMTarget> ownPlace = getPlace(target);
            if (!ownPlace || !areEqual(*ownPlace, *place))
                return false;
        }
        return own.getTitle() == title;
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
    const uint32_t m_pageIndex;
    const uint64_t m_pageId;
    std::vector<uint64_t> m_ids; // that links on the page lead to
};

} // namespace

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
    COutlineMerger(*this, m_root.get(), outline->getTree()->getRoot(), pageIndex).merge(theirs->getTree()->getRoot());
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
