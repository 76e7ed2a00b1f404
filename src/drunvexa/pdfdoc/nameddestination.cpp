/*
 * Keeps one named destination as an object whose fields never change after construction: the raw
 * key, a readable name made from it, the store with its PDF objects, and a target that may be
 * null. Two factory functions create it, one for keys that are text strings and one for keys that
 * are names, and each checks its arguments before the constructor decodes the key. Callers get the
 * store only as a copy, and clone builds a new object from the raw key, so that decoding runs
 * again with the same flags.
 */
#include "drunvexa/documentobjects.h"
#include "common/pdfobjects/pdfobjectstore.h"

#include "controller/edlerror.h"
#include "controller/text/textencoding.h"
#include "dom/documents/domtarget.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// A name that is valid UTF-8 is returned unchanged; the converted text is dropped, as only the
// success of the conversion matters. For example, the bytes C3 A9 in a name stay as they are,
// while a lone E9 is not UTF-8 and is decoded as a PDF text string. Text keys skip the test, and
// only they may honour a UTF-8 mark.
CEDLString decodeName(const CEDLString& rawName, bool isText, bool allowUtf8Mark) {
    CEDLU32String ignored;
    if (!isText && dizUtf8ToUtf32(rawName, ignored))
        return rawName;
    return dizWideToUtf8String(repairPDFTextString(rawName, isText && allowUtf8Mark));
}

class CNamedDestination : public INamedDestination {
public:
    CNamedDestination(IEDLClassFactory* factory, const CEDLString& rawName, const shared_ptr<IPDFObjectStore>& store,
                      const shared_ptr<IDOMPageRectTarget>& target, bool isText, bool allowUtf8Mark)
        : m_factory(factory), m_rawName(rawName), m_name(decodeName(rawName, isText, allowUtf8Mark)), m_store(store),
          m_target(target), m_isText(isText), m_allowUtf8Mark(allowUtf8Mark) {}

    // The copy shares neither store nor target with this object, only the factory.
    shared_ptr<INamedDestination> clone() override {
        shared_ptr<IDOMPageRectTarget> target;
        if (m_target) {
            shared_ptr<IEDLObject> copy;
            if (m_target->clone(copy, m_factory))
                target = dynamicCast<IDOMPageRectTarget>(copy);
            // A target that fails to copy, or whose copy has another type, must not turn silently
            // into a destination without one.
            if (!target)
                throwError(errUndefined);
        }
        return new CRCObjectSingle<CNamedDestination>(m_factory, m_rawName, getObjectStoreCopy(), target, m_isText,
                                                      m_allowUtf8Mark);
    }
    const CEDLString& getName() const override { return m_name; }
    shared_ptr<IDOMPageRectTarget> getTarget() const override { return m_target; }
    bool isNameText() const override { return m_isText; }
    const CEDLString& getRawName() const override { return m_rawName; }
    shared_ptr<IPDFObjectStore> getObjectStoreCopy() const override { return m_store->clone(); }

private:
    // Not owned, so the factory has to outlive this object and its clones.
    IEDLClassFactory* const m_factory;
    const CEDLString m_rawName, m_name;
    const shared_ptr<IPDFObjectStore> m_store;
    const shared_ptr<IDOMPageRectTarget> m_target;
    const bool m_isText, m_allowUtf8Mark;
};

} // namespace

// Either the store or the target may be missing, but not both. With a target alone, the new object
// gets a store of its own.
shared_ptr<INamedDestination> INamedDestination::createFromText(IEDLClassFactory* factory, const CEDLString& rawName,
                                                                const shared_ptr<IPDFObjectStore>& givenStore,
                                                                const shared_ptr<IDOMPageRectTarget>& target,
                                                                bool allowUtf8Mark) {
    if (!factory || (!givenStore && !target))
        throwError(errBadArguments);
    shared_ptr<IPDFObjectStore> store = givenStore;
    if (!store) {
        store = IPDFObjectStore::createWithRoot(factory);
        auto& objects = static_cast<CObjectStore&>(*store);
        // The new root is an empty array. It takes over the reference number of the root that
        // createWithRoot made, so the root reference stays the same.
        objects.setRoot(IPDFArray::create(0), IPDFReference::create(objects.getRootReference()->getValue().reference));
    }
    return new CRCObjectSingle<CNamedDestination>(factory, rawName, store, target, true, allowUtf8Mark);
}

// Here the store is required even if there is a target. The final true has no effect, because
// decodeName looks at that flag only for text keys.
shared_ptr<INamedDestination> INamedDestination::createFromName(IEDLClassFactory* factory, const CEDLString& rawName,
                                                                const shared_ptr<IPDFObjectStore>& store,
                                                                const shared_ptr<IDOMPageRectTarget>& target) {
    if (!factory || !store)
        throwError(errBadArguments);
    return new CRCObjectSingle<CNamedDestination>(factory, rawName, store, target, false, true);
}

} // namespace DrunVexa
