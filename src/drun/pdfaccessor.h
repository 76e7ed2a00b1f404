// The accessor reads the objects of the PDF file that an engine instance has open, as the engine's values or as the
// SDK's.
#pragma once

#include "common/pdfobjects/pdfobject.h"

#include "controller/values/edlcache.h"
#include "dom/documents/dommetadata.h"
#include "platform/workbudget.h"
#include "rip/kernel/value.h"

#include <map>
#include <optional>
#include <set>
#include <span>
#include <unordered_map>
#include <vector>

namespace DIZ {
class IRAInputStream;
} // namespace DIZ

namespace rip {
struct pdf_document;
struct pdf_stream;
struct ps_dict;
struct ps_file;
} // namespace rip

namespace DrunVexa {

// This holds a counted reference to an engine value, or is empty. Only the thread that runs the instance may use it.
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
    // Returns the dictionary that the value is, or that of a stream. For any other value it returns null.
    rip::ps_dict* dictionary() const;
    // Returns the values of an array. Any other value has none.
    std::span<const rip::ps_value> items() const;

private:
    rip::rip_context* m_context = nullptr;
    rip::ps_value m_value{rip::rip_status::ok};
};

// Returns the number and generation of an indirect reference, and those of an empty one for any other value.
CPDFReference toPDFReference(rip::ps_value value);

// The accessor only reads, and may be used while the engine is in the middle of a page. It takes objects fresh from the
// file, because the engine changes those that it keeps. An object that is missing, unreadable or null is returned
// empty. The accessor must be destroyed before the job ends.
class CPdfObjectAccessor : public DIZ::IRCObject {
public:
    // The factory must be the root, which is a session too. The input holds the file's bytes as the engine sees them.
    // Without a document and its input, the accessor reads PostScript values, and references lead nowhere.
    CPdfObjectAccessor(DIZ::IEDLClassFactory* factory, rip::rip_context* context, rip::pdf_document* document,
                       const shared_ptr<DIZ::IRAInputStream>& input);
    ~CPdfObjectAccessor() override;

    // ----- engine values
    // References stay unresolved.
    CDrunPtr hold(rip::ps_value value) const { return {m_context, rip::ps_ref(value)}; }
    CDrunPtr resolve(rip::ps_value value) const;
    // Use this for objects that are asked for again and again. The result is shared and must not be changed.
    CDrunPtr resolveCached(rip::ps_value value);
    CDrunPtr getObject(const CPDFReference& reference) const;
    CDrunPtr getEntry(const rip::ps_dict* dictionary, rip::ps_value key) const;
    CDrunPtr getEntry(const CDrunPtr& dictionary, const char* key) const;
    // These throw errBadArguments for values of another type.
    double getNumber(rip::ps_value value) const;
    CEDLString getText(rip::ps_value value) const; // It takes names and strings.

    // ----- as SDK objects
    // When farReferenceSource is given, references become far references into the stores of that source. A stream's
    // data are decoded or as they are in the file; its dictionary is unchanged in both cases.
    shared_ptr<IPDFObject> readObject(rip::ps_value value, int64_t farReferenceSource = 0, bool decode = true);
    shared_ptr<IPDFDictionary> readDictionary(const rip::ps_dict* dictionary, int64_t farReferenceSource = 0);
    // Counts the bytes of all strings that were read as SDK objects. Each time an object is read, it has new ones.
    uint64_t countStringBytes() const { return m_stringBytes; }
    // Use this for dictionaries that are asked for again and again. Of a stream it gives only the dictionary. The
    // result is shared and must not be changed.
    shared_ptr<IPDFDictionary> getCachedDictionary(const CPDFReference& reference);
    // Follows the keys from dictionary to dictionary, and converts only the object that they lead to.
    shared_ptr<IPDFObject> getObjectByPath(const CPDFReference& reference, std::initializer_list<const char*> keys);

    // ----- the data of streams
    // Each call returns a new reader, but the data behind it are made only once. Decoding stops before the first filter
    // that has the name stopFilter; by default all filters are applied.
    shared_ptr<DIZ::IInputStream> getDecodedStream(rip::pdf_stream* stream,
                                                   rip::ps_value stopFilter = rip::rip_status::ok);
    shared_ptr<DIZ::IInputStream> getRawStream(rip::pdf_stream* stream);  // The data are only decrypted.
    std::vector<rip::ps_value> getFilters(rip::pdf_stream* stream) const; // It returns the filters' names.
    size_t countKeptStreams() const { return m_streams.size(); }
    // Returns whether the data that were decoded for the stream end before their time, where they are damaged.
    bool isCutShort(const CPDFReference& stream) const;

    // ----- the document
    CDrunPtr getCatalog() const; // It is empty when the file has no catalogue.
    CDrunPtr getTrailer() const;
    int64_t getXRefOffset(bool& isStream) const; // It is 0 when the table had to be rebuilt.
    int32_t getXRefSize() const;
    float getVersion() const;
    shared_ptr<DIZ::IInputStream> getMetadataStream(); // It returns the XMP packet, or null.
    shared_ptr<DIZ::IDOMMetadata> getDocumentMetadata();

    // ----- pages, counted from 0
    // The reference has all bits set for a page that is a direct object. A missing page throws errPageNotFound.
    CPDFReference getPageReference(uint32_t page);
    bool isPageObject(const CPDFReference& reference);
    uint32_t countPages(); // It goes into each node of the page tree only once.
    // Returns the page's dictionary with the resources, boxes and rotation that it inherits, and without /Parent. The
    // result is null when the object is not a dictionary.
    shared_ptr<IPDFDictionary> getInheritedPageObject(const CPDFReference& reference);
    // Returns the unresolved /Resources entry of the page or of its nearest ancestor that has one, or else nothing.
    CDrunPtr findPageResources(CDrunPtr page);

private:
    // A walk over the kids of a node of the page tree.
    struct CKidWalk {
        CDrunPtr kids;
        int32_t node = 0;        // its object number, or 0
        bool countsLost = false; // Kids that can't be read keep their numbers.
        uint64_t next = 0;       // the next kid
        uint64_t page = 0;       // the number of its first page
        uint64_t end = 0;        // the number behind that of the node's last page
    };
    using StreamMap = std::map<std::pair<uint64_t, rip::ps_word>, shared_ptr<DIZ::IInputStream>>;

    shared_ptr<IPDFObject> readObject(rip::ps_value value, int64_t farReferenceSource, bool decode, int depth);
    void fillDictionary(IPDFDictionary& target, const rip::ps_dict* source, int64_t farReferenceSource, bool decode,
                        int depth);
    rip::pdf_document& document() const; // It throws errUndefined when there is none.
    shared_ptr<IPDFName> readName(rip::ps_value name);
    shared_ptr<DIZ::IInputStream> openInFile(rip::pdf_stream* stream) const; // Null if the engine has to read it.
    // It takes over the reference to the file, which has the data of the stream.
    shared_ptr<DIZ::IInputStream> copyFile(rip::ps_value file, const rip::pdf_stream& stream);
    bool isTreeNode(const rip::ps_dict* dictionary) const;
    void enterNode(const CDrunPtr& node, int32_t number, uint64_t firstPage);
    void findPage(uint32_t page);
    void addMetadata(DIZ::IDOMMetadata& metadata, DIZ::IDOMMetadata::eCategory category, const CEDLString& key,
                     rip::ps_value value) const;
    void addMetadata(DIZ::IDOMMetadata& metadata, DIZ::IDOMMetadata::eCategory category,
                     const CDrunPtr& dictionary) const;
    void addCatalogMetadata(DIZ::IDOMMetadata& metadata) const;
    void addInformation(DIZ::IDOMMetadata& metadata) const;
    void addFileIdentifiers(DIZ::IDOMMetadata& metadata) const;
    bool isLinearized() const;

    DIZ::IEDLClassFactory* const m_factory;
    rip::rip_context* const m_context;
    rip::pdf_document* const m_document; // This reference is counted, and may be null.
    const shared_ptr<DIZ::IRAInputStream> m_input;

    std::unordered_map<uint64_t, shared_ptr<IPDFName>> m_names; // The key is the engine's index of the name.
    StreamMap m_streams; // The key is the object and the filter before which decoding stopped.
    std::set<uint64_t> m_cutShort;
    std::optional<platform::work_budget> m_copying; // It serves the data that are copied for m_streams.
    uint64_t m_stringBytes = 0;
    DIZ::CEDLCache<CDrunPtr> m_objects;
    DIZ::CEDLCache<shared_ptr<IPDFDictionary>> m_dictionaries;
    std::unordered_map<uint64_t, bool> m_isPage;
    std::unordered_map<uint64_t, CPDFReference> m_pages; // the pages that were passed, by number
    std::vector<CKidWalk> m_walks; // These lead from the root of the page tree to the last page that was looked for.
};

} // namespace DrunVexa
