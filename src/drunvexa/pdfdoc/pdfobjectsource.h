// Where the objects of an open PDF document are read from.
#pragma once

#include "common/pdfobjects/pdfobject.h"

namespace DrunVexa {

// Used by one thread at a time.
class IPdfObjectSource : public DIZ::IRCObject {
public:
    // Null for an object that isn't there or can't be read.
    virtual shared_ptr<IPDFObject> getObject(const CPDFReference& reference) = 0;

    // The same, but of a stream only its dictionary: its data may be long in the reading.
    virtual shared_ptr<IPDFDictionary> getDictionary(const CPDFReference& reference) = 0;
    // The same, for one that is asked for again and again. Don't change it.
    virtual shared_ptr<IPDFDictionary> getCachedDictionary(const CPDFReference& reference) {
        return getDictionary(reference);
    }

    virtual bool isPage(const CPDFReference& reference) = 0;
    // With what it inherits from the page tree. Null when it is none.
    virtual shared_ptr<IPDFDictionary> getPageDictionary(const CPDFReference& reference) = 0;
    // Throws errPageNotFound.
    virtual CPDFReference getPageReference(uint32_t page) = 0;

    // Null when there is none.
    virtual shared_ptr<IPDFDictionary> getCatalogDictionary() = 0;
    virtual shared_ptr<IPDFDictionary> getTrailer() = 0;

    struct CXRefInfo {
        int64_t offset = 0; // of the newest section; 0 when it was rebuilt
        bool isStream = false;
        int32_t size = 0; // objects from this number on are free
    };
    virtual CXRefInfo getXRefInfo() = 0;

    // What is no reference comes back as it is.
    shared_ptr<IPDFObject> resolve(const shared_ptr<IPDFObject>& object) {
        const auto* reference = dynamic_cast<const IPDFReference*>(object.get());
        return reference ? getObject(reference->getValue()) : object;
    }
    // Null for what is neither dictionary nor stream.
    shared_ptr<IPDFDictionary> resolveDictionary(const shared_ptr<IPDFObject>& object) {
        const auto* reference = dynamic_cast<const IPDFReference*>(object.get());
        return reference ? getDictionary(reference->getValue()) : DIZ::dynamicCast<IPDFDictionary>(object);
    }
    shared_ptr<IPDFDictionary> resolveCachedDictionary(const shared_ptr<IPDFObject>& object) {
        const auto* reference = dynamic_cast<const IPDFReference*>(object.get());
        return reference ? getCachedDictionary(reference->getValue()) : DIZ::dynamicCast<IPDFDictionary>(object);
    }
    // The entry of a dictionary as a T, or null.
    template<class T = IPDFObject> shared_ptr<T> get(const IPDFDictionary& dictionary, const CEDLString& key) {
        if constexpr (std::is_same_v<T, IPDFDictionary>)
            return resolveDictionary(dictionary.get(key));
        else
            return DIZ::dynamicCast<T>(resolve(dictionary.get(key)));
    }
};

} // namespace DrunVexa
