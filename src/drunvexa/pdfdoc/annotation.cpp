/*
 * Turns the root dictionary of an object store into an annotation object whose rectangle is
 * measured in page units from the top left of the page. The create function checks its arguments,
 * reads and converts the Rect entry, and then picks the widget class or the plain one by the
 * Subtype. Both classes come from one template, which adds the rectangle and its lock to a base
 * that works on the dictionary. From then on the rectangle is kept beside the store, and a clone
 * gets a copy of both.
 */
#include "drunvexa/annotation.h"

#include "drunvexa/pagelevelmetadata.h"
#include "drunvexa/pdfdoc/fieldentries.h"

#include "controller/edlerror.h"

#include <algorithm>

using namespace DIZ;

namespace DrunVexa {

namespace {

class CAnnotationReference : public IAnnotationReference {
public:
    explicit CAnnotationReference(const CPDFFarReference& identity) : m_identity(identity) {}
    const CPDFFarReference& getIdentity() const override { return m_identity; }

private:
    const CPDFFarReference m_identity;
};

class CPlainAnnotation : public IAnnotation, public CObjectStoreDictImplementation {};

// Base: the interface over the dictionary.
template<class Base> class CAnnotation : public Base {
public:
    CAnnotation(IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& store, const Rect& rect) : m_rect(rect) {
        this->setFactoryAndStore(factory, store);
    }
    shared_ptr<IAnnotation> clone() override {
        // Held over both copies, so that the store and the rectangle of the clone belong to the
        // same moment.
        CEDLLock lock(this->m_lock);
        return new CRCObjectSingle<CAnnotation>(this->getFactory(), this->copyStore(), m_rect);
    }
    shared_ptr<IAnnotationReference> getReference() override {
        return IAnnotationReference::create(this->getRootReference()->getValue());
    }
    CEDLString getSubtype() override { return this->getNameEntry("Subtype"); }
    Rect getRect() override {
        CEDLLock lock(this->m_lock);
        return m_rect;
    }
    void setRect(const Rect& rect) override {
        // Written as a negated test so that NaN, which fails every comparison, is refused along
        // with negative sizes.
        if (!(rect.width >= 0 && rect.height >= 0))
            throwError(errBadArguments);
        CEDLLock lock(this->m_lock);
        m_rect = rect;
    }

private:
    Rect m_rect;
};

} // namespace

shared_ptr<IAnnotationReference> IAnnotationReference::create(const CPDFFarReference& identity) {
    return new CRCObjectSingle<CAnnotationReference>(identity);
}

shared_ptr<IAnnotation> IAnnotation::create(IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& store,
                                            const Rect& mediaBox, double userUnit) {
    if (!factory || !store)
        throwError(errBadArguments);
    const shared_ptr<IPDFDictionary> dictionary = asDictionary(store->getRoot());
    if (!dictionary)
        throwError(errUndefined);
    const auto corners = dynamicCast<IPDFArray>(resolveIn(*store, dictionary->get("Rect")));
    if (!corners)
        throwError(errInvalidAnnotation, "Annotation has no Rect entry");
    double numbers[4];
    // An array that is too short fails like one with a wrong element; numbers after the fourth are
    // not looked at.
    for (uint32_t i = 0; i < 4; ++i) {
        const shared_ptr<IPDFObject> number =
            i < corners->getLength() ? resolveIn(*store, corners->get(i)) : shared_ptr<IPDFObject>();
        if (!number || !number->getDouble(numbers[i]))
            throwError(errInvalidAnnotation, "Annotation has an invalid Rect entry");
    }
    // Rect may name any two opposite corners, so they are put in order first.
    const auto [left, right] = std::minmax(numbers[0], numbers[2]);
    const auto [bottom, top] = std::minmax(numbers[1], numbers[3]);
    // The media box is in points and the entry in user units, hence the factor on the entry alone.
    // With a box of 612 by 792, unit 1 and Rect [200 700 100 600], the result before scaling is x
    // = 100, y = 792 - 700 = 92, and 100 by 100.
    const Rect rect{(left * userUnit - mediaBox.x) * pointsToPageUnits,
                    (mediaBox.y + mediaBox.height - top * userUnit) * pointsToPageUnits,
                    (right - left) * userUnit * pointsToPageUnits, (top - bottom) * userUnit * pointsToPageUnits};
    // A missing Subtype is no error here and leads to the plain class.
    const auto subtype = dynamicCast<IPDFName>(resolveIn(*store, dictionary->get("Subtype")));
    if (subtype && subtype->getValue() == "Widget")
        return new CRCObjectSingle<CAnnotation<CFieldEntries<IWidgetAnnotation>>>(factory, store, rect);
    return new CRCObjectSingle<CAnnotation<CPlainAnnotation>>(factory, store, rect);
}

} // namespace DrunVexa
