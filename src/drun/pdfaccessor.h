// Reads the objects of the PDF file that an engine instance has open, as the engine's values and as the SDK's.
#pragma once

#include "common/pdfobjects/pdfobject.h"

#include "controller/values/edlcache.h"
#include "rip/kernel/value.h"

#include <map>
#include <unordered_map>
#include <vector>

namespace DIZ {
class IDOMMetadata;
class IRAInputStream;
} // namespace DIZ

namespace rip {
struct pdf_document;
struct pdf_stream;
struct ps_dict;
struct ps_file;
} // namespace rip

namespace DrunVexa {

// Holds a reference to an engine value, or none. For the thread that owns the instance.
class CDrunPtr {
public:
    CDrunPtr() = default;
    // Takes over the caller's reference.
    CDrunPtr(rip::rip_context* context, rip::ps_value value) : m_context(context), m_value(value) {}
    CDrunPtr(const CDrunPtr& other) : m_context(other.m_context), m_value(rip::ps_ref(other.m_value)) {}
    CDrunPtr(CDrunPtr&& other) noexcept
        : m_context(other.m_context), m_value(std::exchange(other.m_value, rip::rip_status::ok)) {}
    CDrunPtr& operator=(CDrunPtr other) noexcept {
        std::swap(m_context, other.m_context);
        std::swap(m_value, other.m_value);
        return *this;
    }
    ~CDrunPtr() {
        if (m_context)
            rip::ps_unref(m_context, m_value);
    }

    explicit operator bool() const { return bool(m_value); }
    rip::ps_value get() const { return m_value; }
    // Null unless it is a dictionary, or a stream with one.
    rip::ps_dict* dictionary() const;

private:
    rip::rip_context* m_context = nullptr;
    rip::ps_value m_value{rip::rip_status::ok};
};

// Only reads; the engine may be in the middle of a page. Objects come fresh from the file: the engine changes those
// that it keeps. What isn't there, can't be read or is null is empty here. Must die before the job ends.
class CPdfObjectAccessor : public DIZ::IRCObject {
public:
    // Factory: the root, which is a session, too. Input: the file's bytes as the engine sees them. Without a
    // document and its input it reads the values of PostScript, and references lead nowhere.
    CPdfObjectAccessor(DIZ::IEDLClassFactory* factory, rip::rip_context* context, rip::pdf_document* document,
                       const shared_ptr<DIZ::IRAInputStream>& input);
    ~CPdfObjectAccessor() override;

    // ----- engine values
    CDrunPtr hold(rip::ps_value value) const { return {m_context, rip::ps_ref(value)}; } // as it is
    CDrunPtr resolve(rip::ps_value value) const;
    // For objects that are asked for again and again. Don't change them.
    CDrunPtr resolveCached(rip::ps_value value);
    CDrunPtr getObject(const CPDFReference& reference) const;
    CDrunPtr getEntry(const rip::ps_dict* dictionary, rip::ps_value key) const;
    CDrunPtr getEntry(const CDrunPtr& dictionary, const char* key) const;
    // These throw errBadArguments for values of another type.
    double getNumber(rip::ps_value value) const;
    CEDLString getText(rip::ps_value value) const; // of names and strings
    std::vector<double> getNumberArray(rip::ps_value value) const;

    // ----- as SDK objects
    // References become far references into the document's stores when their id is given. Streams come decoded, or as
    // they are in the file; with their dictionary unchanged in both cases.
    shared_ptr<IPDFObject> readObject(rip::ps_value value, int64_t farReferenceSource = 0, bool decode = true);
    shared_ptr<IPDFDictionary> readDictionary(const rip::ps_dict* dictionary, int64_t farReferenceSource = 0);
    // For dictionaries that are asked for again and again; of a stream only its dictionary. Don't change them.
    shared_ptr<IPDFDictionary> getCachedDictionary(const CPDFReference& reference);
    // What the keys lead to, from dictionary to dictionary. Nothing else is converted.
    shared_ptr<IPDFObject> getObjectByPath(const CPDFReference& reference, std::initializer_list<const char*> keys);

    // ----- the data of streams. Readers of their own; the data behind them is made once.
    // Stops before the first filter of this name; 0: applies them all.
    shared_ptr<DIZ::IInputStream> getDecodedStream(rip::pdf_stream* stream,
                                                   rip::ps_value stopFilter = rip::rip_status::ok);
    shared_ptr<DIZ::IInputStream> getRawStream(rip::pdf_stream* stream);  // decrypted
    std::vector<rip::ps_value> getFilters(rip::pdf_stream* stream) const; // names
    size_t countKeptStreams() const { return m_streams.size(); }

    // ----- the document
    CDrunPtr getCatalog() const; // empty when it has none
    CDrunPtr getTrailer() const;
    int64_t getXRefOffset(bool& isStream) const; // 0: the cross-references were rebuilt
    int32_t getXRefSize() const;
    float getVersion() const;
    shared_ptr<DIZ::IInputStream> getMetadataStream(); // XMP; or null
    shared_ptr<DIZ::IDOMMetadata> getDocumentMetadata();

    // ----- pages, counted from 0
    // All bits set for a page that is no object of its own. Throws errPageNotFound.
    CPDFReference getPageReference(uint32_t page);
    bool isPageObject(const CPDFReference& reference);
    uint32_t countPages(); // one by one, whatever the tree says of itself
    // With resources, boxes and rotation from above, and without its parent. Empty when it is no dictionary.
    shared_ptr<IPDFDictionary> getInheritedPageObject(const CPDFReference& reference);
    // The entry of the page or of the nearest node above it, as it stands there. Empty when there is none.
    CDrunPtr findPageResources(CDrunPtr page);

private:
    using StreamMap = std::map<std::pair<uint64_t, rip::ps_word>, shared_ptr<DIZ::IInputStream>>;

    shared_ptr<IPDFObject> readObject(rip::ps_value value, int64_t farReferenceSource, bool decode, int depth);
    void fillDictionary(IPDFDictionary& target, const rip::ps_dict* source, int64_t farReferenceSource, bool decode,
                        int depth);
    rip::pdf_document& document() const; // throws errUndefined without one
    shared_ptr<IPDFName> readName(rip::ps_value name);
    shared_ptr<DIZ::IInputStream> openInFile(rip::pdf_stream* stream) const; // null when it is encrypted
    shared_ptr<DIZ::IInputStream> copyFile(rip::ps_value file) const;        // takes over the reference
    bool isTreeNode(const rip::ps_dict* dictionary) const;
    CPDFReference findPage(uint32_t page);
    void addMetadata(DIZ::IDOMMetadata& metadata, uint32_t category, const CEDLString& key, rip::ps_value value) const;
    void addMetadata(DIZ::IDOMMetadata& metadata, uint32_t category, const CDrunPtr& dictionary) const;
    void addCatalogMetadata(DIZ::IDOMMetadata& metadata) const;
    void addInformation(DIZ::IDOMMetadata& metadata) const;
    void addFileIdentifiers(DIZ::IDOMMetadata& metadata) const;
    bool isLinearized() const;

    DIZ::IEDLClassFactory* const m_factory;
    rip::rip_context* const m_context;
    rip::pdf_document* const m_document; // counted; or null
    const shared_ptr<DIZ::IRAInputStream> m_input;

    std::unordered_map<uint64_t, shared_ptr<IPDFName>> m_names; // by the engine's
    StreamMap m_streams;                                        // by object, with the filter that they stop before
    DIZ::CEDLCache<CDrunPtr> m_objects;
    DIZ::CEDLCache<shared_ptr<IPDFDictionary>> m_dictionaries;
    std::unordered_map<uint64_t, bool> m_isPage;
    std::vector<CPDFReference> m_pages; // as far as they were met, see findPage
};

} // namespace DrunVexa
