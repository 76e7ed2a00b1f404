// The loop over a page's annotations, their appearances, and the links among them.
#include "drunvexa/pdfmeta/annotationimport.h"

#include "drunvexa/pdfdoc/targets.h"
#include "drunvexa/pdfmeta/annotationkeys.h"

#include "controller/attempt.h"
#include "controller/edlclassfactory.h"
#include "dom/annotations/domannotation.h"
#include "dom/documents/domcatalog.h"
#include "dom/domclassid.h"
#include "dom/domclone.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/domroots.h"
#include "dom/documents/domtarget.h"

using namespace DrunVexa;

namespace DIZ {

namespace {

// Keyed by object number and generation, which is how annotations in a file name each other.
template<class T> using ByReference = std::map<CPDFReference, shared_ptr<T>>;

// A thread of replies that is longer than this is taken for a ring.
constexpr int longestThread = 1000;

template<class T>
shared_ptr<T> findByReference(const ByReference<T>& objects, const shared_ptr<IPDFReference>& reference) {
    // Both a null reference and an unknown one give null.
    const auto found = reference ? objects.find(reference->getValue()) : objects.end();
    return found == objects.end() ? nullptr : found->second;
}

void readMarkupLinks(const CPDFDocumentStorage& storage, const IPDFDictionary& dictionary, CDOMAnnotationVault& vault) {
    // The links are kept as bare references, because the annotation they name may come later in
    // the list. linkAnnotations turns them into pointers once all are read.
    vault.popupReference = dynamicCast<IPDFReference>(dictionary.get("Popup"));
    vault.inReplyToReference = dynamicCast<IPDFReference>(dictionary.get("IRT"));
    CEDLString type;
    if (const shared_ptr<IPDFObject> value = storage.get(dictionary, "RT");
        value && value->getString(type) && type == "Group")
        vault.replyType = CDOMAnnotationVault::eGroup;
}

bool wouldCloseRing(const IDOMAnnotationMarkup& reply, IDOMAnnotationMarkup* above) {
    // Climbs from the annotation replied to. The pointer is null at the end if the thread has a
    // top, and not null if the climb met the reply itself or gave up after longestThread steps. If
    // A and B reply to each other, A is linked first, as B has no link yet. For B the climb starts
    // at A and reaches B, so B stays without one.
    for (int i = 0; above && above != &reply && i < longestThread; ++i)
        above = above->getVault().inReplyTo.get();
    return above;
}

// Of a popup that several annotations claim, each gets its own copy. One that nobody claims is dropped.
void linkAnnotations(IDOMPageAnnotationManager& manager, const std::vector<shared_ptr<IDOMAnnotationMarkup>>& added,
                     const ByReference<IDOMAnnotationPopup>& popups) {
    ByReference<IDOMAnnotationMarkup> markups;
    shared_ptr<IDOMAnnotation> annotation;
    // Goes through the whole manager and not just the added annotations, so that in an append a
    // reply can find one that was read earlier. If two share a reference, the first is kept.
    for (const auto annotations = manager.getAnnotations(); annotations->getNext(&annotation);) {
        if (const shared_ptr<IPDFReference>& reference = annotation->getVault().pdfReference;
            reference && annotation->isMarkup())
            markups.try_emplace(reference->getValue(), dynamicCast<IDOMAnnotationMarkup>(annotation));
    }
    for (const shared_ptr<IDOMAnnotationMarkup>& markup : added) {
        CDOMAnnotationVault& vault = markup->getVault();
        if (auto popup = findByReference(popups, vault.popupReference)) {
            // A parent means that another annotation has taken this popup already, so this one
            // gets a clone.
            if (popup->getParent())
                popup = cloneObject(*popup, markup->getClassFactory());
            vault.popup = popup;
            // The parent is a plain pointer, as the markup annotation holds the popup by a shared
            // one. Two shared pointers would keep both alive for ever.
            popup->setParent(markup.get());
            popup->getVault().pdfReference = vault.popupReference;
            // Popups are never appended to the manager, so the pointer to it has to be set by
            // hand.
            popup->getVault().pageAnnotationManager = &manager;
        }
        if (const auto other = findByReference(markups, vault.inReplyToReference);
            !wouldCloseRing(*markup, other.get()))
            vault.inReplyTo = other;
    }
}

} // namespace

bool CDOMMetadataHelper::init(IEDLClassFactory* factory, const shared_ptr<CPDFDocumentStorage>& storage,
                              const shared_ptr<IDOMCatalog>& catalog) {
    if (!factory || !catalog) {
        dizDebugMessage("DIZ::CDOMMetadataHelper::init", "No Factory || Catalog?");
        return false;
    }
    m_factory = factory;
    m_catalog = catalog;
    m_storage = storage ? storage : CPDFDocumentStorage::create(factory, catalog);
    // The lambda holds a plain pointer, kept valid by m_storage. A copy of the resolver must not
    // outlive the storage.
    m_resolve = [objects = m_storage.get()](const Object& object) { return objects->resolve(object); };
    createTargetReader();
    return true;
}

void CDOMMetadataHelper::readAppearances(IDOMAnnotation& annotation, const IPDFDictionary& dictionary) const {
    const auto add = [&](eDOMAppearanceKind kind, const Object& stream, const CEDLString& state) {
        // A stream is found in the catalogue by its reference only, so anything else is skipped,
        // including a missing entry.
        const auto reference = dynamicCast<IPDFReference>(stream);
        if (!reference)
            return;
        const auto [number, generation] = reference->getValue();
        IDOMAnnotationAppearance::Data data;
        data.objectNumber = int32_t(number);
        data.generation = int32_t(generation);
        data.domID = m_catalog->lookupReference(number, generation, false);
        shared_ptr<IEDLObject> form;
        m_catalog->getObject(data.domID, form);
        // The form may be null if the catalogue has none. The object number is still kept, and
        // writeAppearances needs no more than that to write the entry again.
        data.form = dynamicCast<IDOMForm>(form);
        const auto appearance = createInstance<IDOMAnnotationAppearance>(m_factory, classid::CDOMAnnotationAppearance);
        if (appearance->init(&data))
            annotation.getAppearanceManager()->addAppearance(kind, {appearance, state});
    };
    const auto kinds = m_storage->get<IPDFDictionary>(dictionary, "AP");
    if (!kinds)
        return;
    for (const eDOMAppearanceKind kind : appearanceKinds) {
        // The entry is kept unresolved beside its resolved form, because add needs the reference.
        const Object entry = kinds->get(CEDLString(appearanceKeys[kind]));
        const auto states = dynamicCast<IPDFDictionary>(m_storage->resolve(entry));
        // A stream also passes the cast to a dictionary, so the type must be asked. Otherwise the
        // keys of a single appearance stream would be taken for states.
        if (!states || states->getType() == ePDFStream) {
            add(kind, entry, {});
            continue;
        }
        for (uint32_t i = 0; i < states->getLength(); ++i) {
            if (const shared_ptr<IPDFName> state = states->getKeyAt(i))
                add(kind, states->getValueAt(i), state->getValue());
        }
    }
}

bool CDOMMetadataHelper::addDOMPageAnnotations(const shared_ptr<IDOMFixedPage>& page, bool append,
                                               uint32_t startIndex) {
    const shared_ptr<IPDFReference> pageReference = page && m_storage ? page->getPDFReference() : nullptr;
    if (!pageReference)
        return false;
    shared_ptr<IDOMPageAnnotationManager> manager = page->getAnnotationManager();
    if (manager && !append)
        return true;
    if (!manager) {
        manager = createInstance<IDOMPageAnnotationManager>(m_factory, classid::CDOMPageAnnotationManager);
        manager->setPageObject(pageReference);
    }
    if (!m_storage->setPageAnnotationManager(pageReference, manager))
        return false;
    // Detached while the loop appends, and attached again at the end, so that only later changes
    // go to the storage.
    manager->setObjectStore(nullptr); // they are in the page's list already

    const CPDFPageSpace space = m_storage->findPage(pageReference->getValue())->getSpace();
    const shared_ptr<IPDFArray> list = m_storage->getPageAnnots(pageReference->getValue());
    std::vector<shared_ptr<IDOMAnnotationMarkup>> markups;
    ByReference<IDOMAnnotationPopup> popups;
    for (uint32_t i = startIndex; list && i < list->getLength(); ++i) {
        // Each annotation has its own attempt, so one that throws is lost alone and the loop goes
        // on.
        attempt([&] {
            const auto dictionary = dynamicCast<IPDFDictionary>(m_storage->resolve(list->get(i)));
            const shared_ptr<IDOMAnnotation> annotation = dictionary ? createAnnotation(*dictionary, space) : nullptr;
            if (!annotation)
                return;
            // An annotation that stands directly in the list has no reference. It is still added,
            // but no description is remembered for it and no other annotation can link to it.
            const auto reference = dynamicCast<IPDFReference>(list->get(i));
            annotation->getVault().pdfReference = reference;
            readAppearances(*annotation, *dictionary);
            // This has to follow readAppearances. A description without the appearances would make
            // AP look new at the first update.
            m_storage->noteAnnotationInStep(*annotation, reference, space);
            // Popups are held back from the manager and reach the page model only through the
            // annotation that claims them, which takes a reference.
            if (annotation->getType() == eAnnotationPopup) {
                if (reference)
                    popups[reference->getValue()] = dynamicCast<IDOMAnnotationPopup>(annotation);
            } else if (!manager->appendAnnotation(annotation)) {
                dizDebugMessage("DIZ::CDOMMetadataHelper::addDOMPageAnnotations", "Cannot add annotation to manager");
            } else if (annotation->isMarkup()) {
                readMarkupLinks(*m_storage, *dictionary, annotation->getVault());
                markups.push_back(dynamicCast<IDOMAnnotationMarkup>(annotation));
            }
        });
    }
    // Links wait until the loop is done, since a reply or a popup may stand before or after its
    // partner.
    linkAnnotations(*manager, markups, popups);
    manager->setObjectStore(m_storage.get());
    page->setAnnotationManager(manager);
    return true;
}

} // namespace DIZ
