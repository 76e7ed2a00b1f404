// The two lists around annotations: those of a page, and the appearances of one.
#include "dom/annotations/domannotation.h"

#include "dom/domclassid.h"
#include "dom/nodes/domform.h"
#include "dom/domregister.h"
#include "dom/nodes/domroots.h"
#include "dom/documents/pdfmetadatastorage.h"

#include "common/pdfobjects/pdfobject.h"

#include <optional>

namespace DIZ {

DOMAnnotationStateAppearance::DOMAnnotationStateAppearance() = default;
DOMAnnotationStateAppearance::DOMAnnotationStateAppearance(const shared_ptr<IDOMAnnotationAppearance>& appearance,
                                                           const CEDLString& state)
    : appearance(appearance), state(state) {}
DOMAnnotationStateAppearance::DOMAnnotationStateAppearance(const DOMAnnotationStateAppearance&) = default;
DOMAnnotationStateAppearance& DOMAnnotationStateAppearance::operator=(const DOMAnnotationStateAppearance&) = default;
DOMAnnotationStateAppearance::~DOMAnnotationStateAppearance() = default;

// Holds one list per appearance kind for a single annotation. The owner is a plain pointer that
// doesn't keep the annotation alive, so it must be reset through setOwner before the annotation
// goes away. Without an owner nothing can be added, but reading and removing still work.
class CDOMAnnotationAppearanceManager : public IDOMAnnotationAppearanceManager {
public:
    using Element = DOMAnnotationStateAppearance;

    // Every slot gets a list up front, so the methods below need to check the kind but not the
    // list.
    CDOMAnnotationAppearanceManager() {
        for (auto& list : m_appearances)
            list = CEDLCollectionSinge<Element>::create();
    }
    const CClassID& getClassID() const override { return classid::CDOMAnnotationAppearanceManager; }
    void setOwner(IDOMAnnotation* owner) override { m_owner = owner; }

    shared_ptr<IInputEnumRC<Element>> getAppearances(eDOMAppearanceKind kind) override {
        return isKind(kind) ? m_appearances[kind]->createEnumerator() : nullptr;
    }
    uint32_t getAppearanceCount(eDOMAppearanceKind kind) const override {
        return isKind(kind) ? m_appearances[kind]->getCount() : 0;
    }
    void clearAppearances(eDOMAppearanceKind kind) override {
        if (isKind(kind))
            m_appearances[kind]->clear();
    }

    bool addAppearance(eDOMAppearanceKind kind, const Element& element) override {
        if (!isKind(kind) || !m_owner || !element.appearance || !element.appearance->getForm())
            return false;
        // A negative object number means that none has been given yet. Zero or more is kept as it
        // is, so an appearance numbered 7 needs neither a page nor a storage.
        if (element.appearance->getObjectNumber() < 0 && !giveObjectNumber(*element.appearance))
            return false;
        return m_appearances[kind]->append(element);
    }
    bool removeAppearance(eDOMAppearanceKind kind, const Element& element) override {
        const shared_ptr<IInputEnumRC<Element>> position = getAppearances(kind);
        for (Element listed; position && position->getNext(&listed);) {
            // The same object may be listed under several states, so both parts must match. The
            // enumerator has just moved past the match, which is where removeAt expects it; one
            // call removes one entry.
            if (listed.appearance == element.appearance && listed.state == element.state)
                return m_appearances[kind]->removeAt(position);
        }
        return false;
    }

private:
    // The kind is used directly as an array index, so eAppearanceKindCount itself must be refused
    // too.
    static bool isKind(eDOMAppearanceKind kind) { return kind >= 0 && kind < eAppearanceKindCount; }

    // Goes from the owner to its page and on to the page's storage, and fails if a link is absent,
    // for instance while the annotation is on no page. It relies on addAppearance having checked
    // the owner and the form. The form is what gets registered under the new number.
    bool giveObjectNumber(IDOMAnnotationAppearance& appearance) {
        const shared_ptr<IDOMPageAnnotationManager> page = m_owner->getPageAnnotationManager();
        CPDFMetadataStorage* const storage = page ? page->getObjectStore() : nullptr;
        const shared_ptr<DrunVexa::IPDFReference> reference = storage ? storage->allocateReference() : nullptr;
        if (!reference)
            return false;
        const auto number = int32_t(reference->getValue().objectNumber);
        const auto generation = int32_t(reference->getValue().generation);
        appearance.setObjectReference(number, generation);
        return storage->registerObject(appearance.getForm(), number, generation);
    }

    shared_ptr<IEDLCollection<Element>> m_appearances[eAppearanceKindCount];
    IDOMAnnotation* m_owner = nullptr;
};

// Keeps a page's annotations in m_annotations and, if a storage is set, writes insertions and
// removals there as well. The storage goes first in both, so when it refuses the annotation, list
// and links stay as they were. Without a storage the page works in memory alone. The storage is a
// plain pointer that isn't owned here.
class CDOMPageAnnotationManager : public IDOMPageAnnotationManager {
public:
    // Annotations can outlive the page, so their links back to it have to be cut. The qualified
    // name makes plain that no override of a derived class runs here.
    ~CDOMPageAnnotationManager() override { CDOMPageAnnotationManager::clearAnnotations(); }
    const CClassID& getClassID() const override { return classid::CDOMPageAnnotationManager; }

    CPDFMetadataStorage* getObjectStore() const override { return m_storage; }
    void setObjectStore(CPDFMetadataStorage* storage) override { m_storage = storage; }
    shared_ptr<DrunVexa::IPDFReference> getPageObject() const override { return m_page; }
    void setPageObject(const shared_ptr<DrunVexa::IPDFReference>& page) override { m_page = page; }

    shared_ptr<IInputEnumRC<Annotation>> getAnnotations() override { return m_annotations->createEnumerator(); }
    uint32_t getAnnotationCount() const override { return m_annotations->getCount(); }
    void clearAnnotations() override {
        setManagerOfAll(nullptr);
        m_annotations->clear();
    }
    // Adopts the given collection itself, not a copy, and doesn't touch the storage. All entries
    // are checked before anything changes, so a throw leaves the old list in place.
    void setAnnotationList(const shared_ptr<IEDLCollection<Annotation>>& annotations) override {
        if (!annotations)
            throwError(errBadArguments);
        Annotation annotation;
        for (const auto position = annotations->createEnumerator(); position->getNext(&annotation);) {
            if (!annotation)
                throwError(errBadArguments);
        }
        // The old links go before the new ones are set. With [A, B] replaced by [B, C], B is
        // cleared and then linked again; the other way round it would end up without a manager.
        setManagerOfAll(nullptr);
        m_annotations = annotations;
        setManagerOfAll(this);
    }

    bool insertAnnotation(const Annotation& before, const Annotation& annotation) override {
        // An annotation belongs to one page at a time and must be removed from it before it can be
        // inserted again, even on the same page.
        if (!annotation || annotation->getRect().isEmpty() || annotation->getVault().pageAnnotationManager)
            return false;
        shared_ptr<IInputEnumRC<Annotation>> position;
        if (before) {
            const std::optional<uint32_t> index = indexOf(before);
            if (!index)
                return false;
            position = getAnnotations();
            // Skipping index entries leaves the position right in front of before: for index 2,
            // two entries are passed and the third comes next.
            position->skip(*index);
        }
        // Has to run before setManagerOf, because placeInStorage counts on the annotation not
        // being linked to the page yet.
        if (m_storage && !placeInStorage(before ? before->getVault().pdfReference : nullptr, annotation))
            return false;
        setManagerOf(*annotation, this);
        return m_annotations->insertAt(position, annotation);
    }

    bool removeAnnotation(const Annotation& annotation) override {
        const std::optional<uint32_t> index = indexOf(annotation);
        if (!index)
            return false;
        const CDOMAnnotationVault& vault = annotation->getVault();
        // An annotation without a reference was not written, so it just leaves the list. The
        // references stay in the vault, which lets placeInStorage bring the annotation back under
        // the same ones.
        if (m_storage && vault.pdfReference) {
            if (!m_storage->removePageAnnotation(m_page, vault.pdfReference))
                return false;
            if (vault.popupReference)
                m_storage->removePageAnnotation(m_page, vault.popupReference);
        }
        detachReplies(annotation);
        setManagerOf(*annotation, nullptr);
        const auto position = getAnnotations();
        // Unlike insertAt, removeAt takes the entry just passed, hence one step more: index 0
        // needs a skip of 1.
        position->skip(*index + 1);
        return m_annotations->removeAt(position);
    }

    bool detachReplies(const Annotation& target) override {
        bool found = false;
        Annotation annotation;
        // A null target must not enter the loop, since it would equal the empty inReplyTo of
        // annotations that reply to nothing. The scan doesn't stop at a match because several
        // replies may share a target.
        for (const auto position = getAnnotations(); target && position->getNext(&annotation);) {
            if (annotation->getVault().inReplyTo.get() == target.get()) {
                removeInReplyTo(dynamicCast<IDOMAnnotationMarkup>(annotation));
                found = true;
            }
        }
        return found;
    }

    bool annotationChanged(const Annotation& annotation) override {
        if (!annotation)
            return false;
        return !m_storage || m_storage->updatePageAnnotation(m_page, annotation, annotation->getVault().pdfReference);
    }
    // Passes the link to the storage alone and leaves the vault's inReplyTo as it is, whereas
    // removeInReplyTo clears the vault too.
    bool addInReplyTo(const Annotation& annotation, const Markup& other,
                      CDOMAnnotationVault::eReplyType replyType) override {
        if (!annotation || !other)
            return false;
        return !m_storage ||
               m_storage->setInReplyTo(annotation->getVault().pdfReference, replyType, other->getVault().pdfReference);
    }
    bool removeInReplyTo(const Markup& annotation) override {
        if (!annotation)
            return false;
        CDOMAnnotationVault& vault = annotation->getVault();
        vault.inReplyTo.reset();
        vault.inReplyToReference.reset();
        return !m_storage || m_storage->clearInReplyTo(vault.pdfReference);
    }

private:
    // The popup is reached through its annotation, so it has to follow it on and off the page.
    static void setManagerOf(IDOMAnnotation& annotation, IDOMPageAnnotationManager* manager) {
        CDOMAnnotationVault& vault = annotation.getVault();
        vault.pageAnnotationManager = manager;
        if (vault.popup)
            vault.popup->getVault().pageAnnotationManager = manager;
    }

    void setManagerOfAll(IDOMPageAnnotationManager* manager) {
        Annotation annotation;
        for (const auto position = getAnnotations(); position->getNext(&annotation);)
            setManagerOf(*annotation, manager);
    }

    std::optional<uint32_t> indexOf(const Annotation& annotation) {
        Annotation listed;
        uint32_t index = 0;
        for (const auto position = getAnnotations(); position->getNext(&listed); ++index) {
            if (listed == annotation)
                return index;
        }
        return std::nullopt;
    }

    // The annotation isn't on the page yet, so asking for its popup doesn't write one.
    bool placeInStorage(const shared_ptr<DrunVexa::IPDFReference>& before, const Annotation& annotation) {
        CDOMAnnotationVault& vault = annotation->getVault();
        const Markup markup = dynamicCast<IDOMAnnotationMarkup>(annotation);
        const shared_ptr<IDOMAnnotationPopup> popup = markup ? markup->getPopup() : nullptr;
        const shared_ptr<DrunVexa::IPDFReference> inReplyTo =
            vault.inReplyTo ? vault.inReplyTo->getVault().pdfReference : nullptr;
        shared_ptr<DrunVexa::IPDFReference> reference = vault.pdfReference, popupReference;
        // The known references are used again. The popup has its own, so it is left out of the
        // first call and inserted by a second one.
        if (reference) { // it comes back, or from another page
            if (!m_storage->insertPageAnnotation(m_page, before, annotation, reference, nullptr, popupReference,
                                                 inReplyTo))
                return false;
            if (popup && vault.popupReference)
                m_storage->insertPageAnnotation(m_page, before, popup, vault.popupReference, nullptr, popupReference,
                                                nullptr);
            return true;
        }
        if (!m_storage->insertPageAnnotation(m_page, before, annotation, reference, popup, popupReference, inReplyTo))
            return false;
        // Stored once the insertion has succeeded, so a failed one leaves the vault without
        // references and a later try takes this path again. The popup needs its own copy for
        // annotationChanged to find it.
        vault.pdfReference = reference;
        vault.popupReference = popupReference;
        if (popup)
            popup->getVault().pdfReference = popupReference;
        return true;
    }

    shared_ptr<IEDLCollection<Annotation>> m_annotations = CEDLCollectionSinge<Annotation>::create();
    CPDFMetadataStorage* m_storage = nullptr;
    shared_ptr<DrunVexa::IPDFReference> m_page;
};

CDOMClasses annotationManagerClasses() {
    static constexpr CClassRow rows[] = {
        {classid::CDOMAnnotationAppearanceManager, createClass<CDOMAnnotationAppearanceManager>},
        {classid::CDOMPageAnnotationManager, createClass<CDOMPageAnnotationManager>},
    };
    return rows;
}

} // namespace DIZ
