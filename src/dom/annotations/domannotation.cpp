/*
 * Implements the annotation objects of a page: one class template joins a kind's interface, its
 * record of values and the vault with its links to other objects, and a table of rows lets a
 * factory make each kind by its class ID. Values enter through init, which checks the record
 * before it is stored, or through clone, which copies the record and then treats the border,
 * appearances and popup one by one. Changes travel through notifyChanged to the page's annotation
 * manager, which may pass them on to a PDF document. Appearance managers and popups are made on
 * demand and point back to their annotation without owning it, so the destructor has to cut those
 * links.
 */
#include "dom/annotations/domannotation.h"

#include "dom/domclassid.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/geometry/domgeometry.h"
#include "dom/domrecord.h"
#include "dom/domregister.h"
#include "dom/resources/domresources.h"
#include "dom/nodes/domroots.h"
#include "dom/documents/domtarget.h"
#include "dom/documents/pdfmetadatastorage.h"

#include "controller/values/filespec.h"
#include "common/pdfobjects/pdfobject.h"

namespace DIZ {

// Each record that the header marks with DOM_RECORD has its counterpart in this list, so a new one
// needs both.
DOM_RECORD_BODY(IDOMAnnotation::Data, Data);
DOM_RECORD_BODY(IDOMAnnotationShape::Data, Data);
DOM_RECORD_BODY(IDOMAnnotationPoly::Data, Data);
DOM_RECORD_BODY(IDOMAnnotationLine::Data, Data);
DOM_RECORD_BODY(IDOMAnnotationInk::Data, Data);
DOM_RECORD_BODY(IDOMAnnotationRedaction::Data, Data);
DOM_RECORD_BODY(IDOMAnnotationLink::Data, Data);
DOM_RECORD_BODY(IDOMAnnotationWidgetAppearanceCharacteristics::Data, Data);
DOM_RECORD_BODY(IDOMAnnotationWidget::Data, Data);
DOM_RECORD_BODY(IDOMAnnotationFileAttachment::Data, Data);
DOM_RECORD_BODY(IDOMAnnotationSound::Data, Data);
DOM_RECORD_BODY(IDOMAnnotationMovie::Data, Data);
DOM_RECORD_BODY(IDOMAnnotationRichMedia::Data, Data);

// This is defined here because the header declares the vault while the markup and popup types are
// still incomplete.
CDOMAnnotationVault::CDOMAnnotationVault() = default;

// A long chain of replies dies link by link, not by recursion.
CDOMAnnotationVault::~CDOMAnnotationVault() {
    // A count of 1 means that this vault holds the last reference. The link further up is taken
    // out before the assignment releases the old object, whose own destructor then finds nothing
    // to follow. If A replies to B and B to C, A's vault takes C out of B, B dies, and then C's
    // turn comes. The loop ends at an annotation that somebody else still holds.
    while (inReplyTo && inReplyTo->getRefCount() == 1)
        inReplyTo = std::exchange(inReplyTo->getVault().inReplyTo, nullptr);
}

// The type is the index into the table, so the names must stand in the order of the enum.
bool getAnnotationSubtypeName(eDOMAnnotationType type, CEDLString& name) {
    static constexpr const char* names[] = {
        "Text",     "Link",        "FreeText",       "Line",      "Square",    "Circle", "Polygon",
        "PolyLine", "Highlight",   "Underline",      "Squiggly",  "StrikeOut", "Stamp",  "Caret",
        "Ink",      "Popup",       "FileAttachment", "RichMedia", "Sound",     "Movie",  "Widget",
        "Screen",   "PrinterMark", "TrapNet",        "Watermark", "3D",        "Redact",
    };
    // This catches a missing or surplus name, 27 being needed for the types 0 to 26, but not two
    // names in the wrong order.
    static_assert(std::size(names) == eAnnotationRedaction + 1);
    // The two unsupported kinds lie above eAnnotationRedaction and end here, with the caller's
    // string unchanged.
    if (type < 0 || type > eAnnotationRedaction)
        return false;
    name = names[type];
    return true;
}

bool getAppearanceStateName(eDOMAppearanceKind kind, CEDLString& name) {
    // The enum fixes the size of the array, so a new kind without a name would compile and leave a
    // null pointer here.
    static constexpr const char* names[eAppearanceKindCount] = {"Normal", "Rollover", "Down"};
    if (kind < 0 || kind >= eAppearanceKindCount)
        return false;
    name = names[kind];
    return true;
}

// ----- the page, popups and replies

shared_ptr<IDOMPageAnnotationManager> IDOMAnnotation::getPageAnnotationManager() {
    return getVault().pageAnnotationManager;
}

// The setters come here through change(). An annotation that is on no page has nobody to tell.
void IDOMAnnotation::notifyChanged() {
    if (IDOMPageAnnotationManager* manager = getVault().pageAnnotationManager)
        manager->annotationChanged(this);
}

// The manager comes from the parent's vault, but the popup itself is what gets reported. Without a
// parent, or with one that is on no page, nothing happens.
void IDOMAnnotationPopup::notifyChanged() {
    if (IDOMPageAnnotationManager* manager = m_parent ? m_parent->getVault().pageAnnotationManager : nullptr)
        manager->annotationChanged(this);
}

shared_ptr<IDOMAnnotationPopup> IDOMAnnotationMarkup::getPopup() {
    CDOMAnnotationVault& vault = getVault();
    // This comes first, so a popup that was made earlier stays hidden while hasPopup is false.
    if (!hasPopup())
        return nullptr;
    if (vault.popup)
        return vault.popup;
    vault.popup = createInstance<IDOMAnnotationPopup>(getClassFactory(), classid::CDOMAnnotationPopup);
    if (!vault.popup)
        return nullptr;
    // The popup has no parent yet, so its notifyChanged finds no manager and this change isn't
    // reported.
    vault.popup->setRect({0, 0, 120, 80});
    vault.popup->setParent(this);

    // The PDF document can take the popup only if there is one and the annotation already has a
    // reference in it. Otherwise the popup is still kept in the vault, and later calls return it.
    IDOMPageAnnotationManager* const manager = vault.pageAnnotationManager;
    CPDFMetadataStorage* const storage = manager && vault.pdfReference ? manager->getObjectStore() : nullptr;
    if (storage && storage->insertPageAnnotation(manager->getPageObject(), nullptr, this, vault.pdfReference,
                                                 vault.popup, vault.popupReference, nullptr)) {
        // The popup is tied to the document and the page only after the insertion has succeeded.
        vault.popup->getVault().pdfReference = vault.popupReference;
        vault.popup->getVault().pageAnnotationManager = manager;
    }
    return vault.popup;
}

CDOMAnnotationVault::eReplyType IDOMAnnotationMarkup::getReplyType() { return getVault().replyType; }
shared_ptr<IDOMAnnotationMarkup> IDOMAnnotationMarkup::getInReplyTo() { return getVault().inReplyTo; }

// Null for the other annotation removes the link.
bool IDOMAnnotationMarkup::setInReplyTo(const shared_ptr<IDOMAnnotationMarkup>& other,
                                        CDOMAnnotationVault::eReplyType replyType) {
    if (replyType != CDOMAnnotationVault::eReply && replyType != CDOMAnnotationVault::eGroup)
        throwError(errBadArguments);
    // This walks up from the new parent. If B already replies to A, then making A a reply to B
    // meets A on the way and is refused before anything has changed; so is a reply to itself. The
    // walk ends because the existing chains have no cycles, which also lets the vaults be
    // released.
    for (IDOMAnnotationMarkup* above = other.get(); above; above = above->getVault().inReplyTo.get()) {
        if (above == this)
            return false;
    }
    CDOMAnnotationVault& vault = getVault();
    // The link is stored before the page is looked at, so it holds even where false is returned
    // below.
    vault.inReplyTo = other;
    vault.inReplyToReference = other ? other->getVault().pdfReference : nullptr;
    vault.replyType = replyType;
    if (!vault.pageAnnotationManager)
        return false;
    return other ? vault.pageAnnotationManager->addInReplyTo(this, other, replyType)
                 : vault.pageAnnotationManager->removeInReplyTo(this);
}

// ----- the classes

namespace {

// These tell whether a record of the right kind can be taken.
bool isValid(const IDOMAnnotation::Data&) { return true; }
// Squares and circles share this overload, while kinds without one of their own fall back to the
// base's. Bad insets throw here instead of returning false: with a width of 100, a left inset of
// 30 and a right one of 80 make 110 and are refused, but 30 and 70 just fit.
bool isValid(const IDOMAnnotationShape::Data& data) {
    if (!data.rectDifferences.fitInto(data.rect))
        throwError(errBadArguments);
    return true;
}
// A negative value makes init return false without throwing. The leader line's length isn't
// limited, so it may be negative.
bool isValid(const IDOMAnnotationLine::Data& data) {
    return data.leaderLineExtension >= 0 && data.leaderLineOffset >= 0;
}
// A redaction without an interior colour is valid.
bool isValid(const IDOMAnnotationRedaction::Data& data) {
    return !data.interiorColor || data.interiorColor->getColorSpace()->getColorSpaceType() == eColorSpaceDeviceRGB;
}

shared_ptr<IDOMAnnotationAppearance> findAppearance(IDOMAnnotationAppearanceManager& manager, eDOMAppearanceKind kind,
                                                    const CEDLString& state) {
    const auto appearances = manager.getAppearances(kind);
    // A null enumerator counts as an empty list. The state must match exactly, and the first match
    // wins.
    for (DOMAnnotationStateAppearance element; appearances && appearances->getNext(&element);) {
        if (element.state == state)
            return element.appearance;
    }
    return nullptr;
}

// The copy gets lists of its own, but their elements refer to the same appearance objects as the
// original's.
bool shareAppearances(IDOMAnnotationAppearanceManager& manager, IDOMAnnotation& copy) {
    const shared_ptr<IDOMAnnotationAppearanceManager> target = copy.getAppearanceManager();
    if (!target)
        return false;
    for (const eDOMAppearanceKind kind : appearanceKinds) {
        DOMAnnotationStateAppearance element;
        for (const auto appearances = manager.getAppearances(kind); appearances->getNext(&element);)
            target->addAppearance(kind, element);
    }
    return true;
}

// A popup that was never asked for isn't made for the sake of the copy, which would add it to the original's page.
bool copyPopup(IDOMAnnotationMarkup& markup, IDOMAnnotationMarkup& copy) {
    const shared_ptr<IDOMAnnotationPopup> popup = markup.getVault().popup;
    // The copy already has the original's record here, so its getPopup follows the same hasPopup
    // value and may return null, which isn't a failure.
    const shared_ptr<IDOMAnnotationPopup> target = popup ? copy.getPopup() : nullptr;
    if (!target)
        return true;
    // init takes a pointer to a record that may be changed, so it gets a local copy. The parent
    // isn't part of the record, and the new popup keeps the copy as its parent.
    IDOMAnnotationPopup::Data data = popup->getData();
    return target->init(&data);
}

} // namespace

// T is the kind's interface.
template<class T, eDOMAnnotationType type, const CClassID& classID>
class CDOMAnnotation : public CDOMRecordObject<T>, public CDOMAnnotationVault {
public:
    using Data = typename T::Data;

    // Others may still hold the appearance manager or the popup, and both have plain pointers back
    // to this object, which would dangle. The vault's destructor runs after this and deals with
    // the replies.
    ~CDOMAnnotation() override {
        if (m_appearances)
            m_appearances->setOwner(nullptr);
        if (popup) {
            popup->setParent(nullptr);
            popup->getVault().pageAnnotationManager = nullptr;
        }
    }

    const CClassID& getClassID() const override { return classID; }
    eDOMAnnotationType getType() const override { return type; }
    const Data& getData() const override { return this->m_data; }
    CDOMAnnotationVault& getVault() override { return *this; }
    IEDLClassFactory* getClassFactory() const override { return m_factory; }
    void setFactory(IEDLClassFactory* factory) { m_factory = factory; }

    bool init(CClassParams* params) override {
        // The cast gives null for a null pointer or a record of another kind. Kinds that share a
        // record type accept each other's: a circle's record suits a square, but a polyline's
        // doesn't suit a polygon.
        const auto* record = dynamic_cast<Data*>(params);
        return record && isValid(*record) && CDOMRecordObject<T>::init(params);
    }
    // If this returns false, the copy may be set but incomplete, so callers must go by the result.
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        copy = factory ? factory->createObject(classID) : nullptr;
        auto* const annotation = dynamic_cast<CDOMAnnotation*>(copy.get());
        if (!annotation)
            return false;
        // The record must come first, as copyPopup relies on it. Objects that it points to, such
        // as colours, are shared from here on.
        annotation->m_data = this->m_data;
        // The shared border is replaced by a clone, since a change through its setters would
        // otherwise show in both annotations.
        if (this->m_data.border) {
            shared_ptr<IEDLObject> border;
            if (!this->m_data.border->clone(border, factory))
                return false;
            annotation->m_data.border = dynamicCast<IDOMAnnotationBorder>(border);
        }
        // The member is tested directly, because getAppearanceManager would make an empty manager
        // for each annotation that is cloned.
        if (m_appearances && !shareAppearances(*m_appearances, *annotation))
            return false;
        // This has to be decided at compile time, as copyPopup doesn't accept the kinds that
        // aren't markup.
        if constexpr (std::is_base_of_v<IDOMAnnotationMarkup, T>)
            return copyPopup(*this, *annotation);
        return true;
    }

    shared_ptr<IDOMAnnotationAppearanceManager> getAppearanceManager() override {
        if (!m_appearances) {
            m_appearances =
                createInstance<IDOMAnnotationAppearanceManager>(m_factory, classid::CDOMAnnotationAppearanceManager);
            // The manager learns its owner at once. If it couldn't be made, null is returned and
            // the next call tries again.
            if (m_appearances)
                m_appearances->setOwner(this);
        }
        return m_appearances;
    }
    shared_ptr<IDOMAnnotationAppearance> getAppearance(eDOMAppearanceKind kind, const CEDLString& state) override {
        // Without a manager there are no appearances, and a mere query doesn't make one.
        if (!m_appearances)
            return nullptr;
        // For an empty state and a current state of "Off", this tries "Off", "0" and the empty
        // name, in that order. For "Yes" it tries "Yes", "0" and the empty name, and ignores the
        // current state.
        for (const CEDLString& name : {state.empty() ? this->m_data.appearanceState : state, CEDLString("0"), {}}) {
            if (const shared_ptr<IDOMAnnotationAppearance> appearance = findAppearance(*m_appearances, kind, name))
                return appearance;
        }
        return nullptr;
    }

private:
    Data& getRecord() override { return this->m_data; }

    // This pointer doesn't keep the factory alive, yet the first calls of getAppearanceManager and
    // getPopup still need it.
    IEDLClassFactory* m_factory = nullptr;
    shared_ptr<IDOMAnnotationAppearanceManager> m_appearances; // It is null until somebody asks for it.
};

// Borders and widget characteristics are parts of an annotation's record. They have no vault and
// no page, and so nothing here reports their changes.
template<class T, const CClassID& classID> class CDOMAnnotationPart : public CDOMRecordObject<T> {
public:
    const CClassID& getClassID() const override { return classID; }
    const typename T::Data& getData() const override { return this->m_data; }

private:
    typename T::Data& getRecord() override { return this->m_data; }
};

// The same ID goes into the row and the class. clone depends on that: it asks the factory for this
// ID and fails unless the object is of the same class.
template<class T, eDOMAnnotationType type, const CClassID& classID> static constexpr CClassRow annotationRow() {
    return {classID, createWithRecord<CDOMAnnotation<T, type, classID>>};
}
template<class T, const CClassID& classID> static constexpr CClassRow partRow() {
    return {classID, createClass<CDOMAnnotationPart<T, classID>>};
}

// Screen and 3D annotations have no row, as they are read as unsupported ones. In each row the
// interface, type and ID must belong together, and the compiler wouldn't notice a mix-up of two
// kinds.
CDOMClasses annotationClasses() {
    using namespace classid;
    static constexpr CClassRow rows[] = {
        partRow<IDOMAnnotationBorder, CDOMAnnotationBorder>(),
        partRow<IDOMAnnotationWidgetAppearanceCharacteristics, CDOMAnnotationWidgetAppearanceCharacteristics>(),
        annotationRow<IDOMAnnotationText, eAnnotationText, CDOMAnnotationText>(),
        annotationRow<IDOMAnnotationLink, eAnnotationLink, CDOMAnnotationLink>(),
        annotationRow<IDOMAnnotationFreeText, eAnnotationFreeText, CDOMAnnotationFreeText>(),
        annotationRow<IDOMAnnotationLine, eAnnotationLine, CDOMAnnotationLine>(),
        annotationRow<IDOMAnnotationSquare, eAnnotationSquare, CDOMAnnotationSquare>(),
        annotationRow<IDOMAnnotationCircle, eAnnotationCircle, CDOMAnnotationCircle>(),
        annotationRow<IDOMAnnotationPolygon, eAnnotationPolygon, CDOMAnnotationPolygon>(),
        annotationRow<IDOMAnnotationPolyLine, eAnnotationPolyLine, CDOMAnnotationPolyLine>(),
        annotationRow<IDOMAnnotationHighlight, eAnnotationHighlight, CDOMAnnotationHighlight>(),
        annotationRow<IDOMAnnotationUnderline, eAnnotationUnderline, CDOMAnnotationUnderline>(),
        annotationRow<IDOMAnnotationSquiggly, eAnnotationSquiggly, CDOMAnnotationSquiggly>(),
        annotationRow<IDOMAnnotationStrikeOut, eAnnotationStrikeOut, CDOMAnnotationStrikeOut>(),
        annotationRow<IDOMAnnotationStamp, eAnnotationStamp, CDOMAnnotationStamp>(),
        annotationRow<IDOMAnnotationCaret, eAnnotationCaret, CDOMAnnotationCaret>(),
        annotationRow<IDOMAnnotationInk, eAnnotationInk, CDOMAnnotationInk>(),
        annotationRow<IDOMAnnotationPopup, eAnnotationPopup, CDOMAnnotationPopup>(),
        annotationRow<IDOMAnnotationFileAttachment, eAnnotationFileAttachment, CDOMAnnotationFileAttachment>(),
        annotationRow<IDOMAnnotationRichMedia, eAnnotationRichMedia, CDOMAnnotationRichMedia>(),
        annotationRow<IDOMAnnotationSound, eAnnotationSound, CDOMAnnotationSound>(),
        annotationRow<IDOMAnnotationMovie, eAnnotationMovie, CDOMAnnotationMovie>(),
        annotationRow<IDOMAnnotationWidget, eAnnotationWidget, CDOMAnnotationWidget>(),
        annotationRow<IDOMAnnotationPrinterMark, eAnnotationPrinterMark, CDOMAnnotationPrinterMark>(),
        annotationRow<IDOMAnnotationTrapNet, eAnnotationTrapNet, CDOMAnnotationTrapNet>(),
        annotationRow<IDOMAnnotationWatermark, eAnnotationWatermark, CDOMAnnotationWatermark>(),
        annotationRow<IDOMAnnotationRedaction, eAnnotationRedaction, CDOMAnnotationRedaction>(),
        annotationRow<IDOMAnnotationMarkupUnsupported, eAnnotationMarkupUnsupported, CDOMAnnotationMarkupUnsupported>(),
        annotationRow<IDOMAnnotationUnsupported, eAnnotationUnsupported, CDOMAnnotationUnsupported>(),
    };
    return rows;
}

} // namespace DIZ
