// An object source hands out the objects of an open PDF document.
#pragma once

#include "common/pdfobjects/pdfobject.h"
#include "controller/edlerror.h"
#include "platform/workbudget.h"

namespace DrunVexa {

// A source is used by one thread at a time.
class IPdfObjectSource : public DIZ::IRCObject {
public:
    // Returns null for an object that doesn't exist or can't be read.
    virtual shared_ptr<IPDFObject> getObject(const CPDFReference& reference) = 0;
    // Returns whether the data of a stream that was read are damaged, and end where the damage begins.
    virtual bool isCutShort(const CPDFReference& /*stream*/) { return false; }

    // Returns a dictionary, or just the dictionary of a stream, whose data may take long to read.
    virtual shared_ptr<IPDFDictionary> getDictionary(const CPDFReference& reference) = 0;
    // Does the same for a dictionary that is asked for repeatedly. The caller must not change the result.
    virtual shared_ptr<IPDFDictionary> getCachedDictionary(const CPDFReference& reference) {
        return getDictionary(reference);
    }

    virtual bool isPage(const CPDFReference& reference) = 0;
    // Returns the page's dictionary with the entries that it inherits from the page tree, or null if the object is no
    // page.
    virtual shared_ptr<IPDFDictionary> getPageDictionary(const CPDFReference& reference) = 0;
    // Pages count from 0. An index beyond the last page throws errPageNotFound.
    virtual CPDFReference getPageReference(uint32_t page) = 0;

    // These return null if the document has no such dictionary.
    virtual shared_ptr<IPDFDictionary> getCatalogDictionary() = 0;
    virtual shared_ptr<IPDFDictionary> getTrailer() = 0;

    struct CXRefInfo {
        // This is the offset of the newest cross-reference section, or 0 if the table had to be rebuilt.
        int64_t offset = 0;
        bool isStream = false;
        int32_t size = 0; // Object numbers from this one on are free.
    };
    virtual CXRefInfo getXRefInfo() = 0;

    // Counts bytes that the page model takes for what was read. Thousands of objects may share a long text or list, and
    // each has its own there. Throws errTooMuchWork when the file doesn't explain so much.
    static constexpr uint64_t bytesPerCharacter = 12; // It is there in several encodings and copies.
    void keep(uint64_t bytes) {
        if (!m_budget.spend(bytes * platform::work_budget::per_kept_byte))
            DIZ::throwError(DIZ::errTooMuchWork, "long texts or lists repeat without end");
    }

    // An object that is no reference is returned as it is.
    shared_ptr<IPDFObject> resolve(const shared_ptr<IPDFObject>& object) {
        const auto* reference = dynamic_cast<const IPDFReference*>(object.get());
        return reference ? getObject(reference->getValue()) : object;
    }
    // These return null if the object is neither a dictionary nor a stream.
    shared_ptr<IPDFDictionary> resolveDictionary(const shared_ptr<IPDFObject>& object) {
        const auto* reference = dynamic_cast<const IPDFReference*>(object.get());
        return reference ? getDictionary(reference->getValue()) : DIZ::dynamicCast<IPDFDictionary>(object);
    }
    shared_ptr<IPDFDictionary> resolveCachedDictionary(const shared_ptr<IPDFObject>& object) {
        const auto* reference = dynamic_cast<const IPDFReference*>(object.get());
        return reference ? getCachedDictionary(reference->getValue()) : DIZ::dynamicCast<IPDFDictionary>(object);
    }
    // Returns the resolved entry as a T, or null if it is absent or of another type.
    template<class T = IPDFObject> shared_ptr<T> get(const IPDFDictionary& dictionary, const CEDLString& key) {
        if constexpr (std::is_same_v<T, IPDFDictionary>)
            return resolveDictionary(dictionary.get(key));
        else
            return DIZ::dynamicCast<T>(resolve(dictionary.get(key)));
    }

protected:
    explicit IPdfObjectSource(uint64_t fileLength = 0) : m_budget(fileLength) {}

private:
    platform::work_budget m_budget;
};

} // namespace DrunVexa
