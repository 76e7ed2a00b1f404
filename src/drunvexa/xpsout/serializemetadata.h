// PDF dictionaries as Field elements: how annotations and forms are kept in XPS.
#pragma once

#include "common/support/xmlwriter.h"
#include "drunvexa/pdfdocumentstorage.h"

#include <span>

namespace DrunVexa {

class CXPSResources;

// Older writers don't make the names of PDF in UTF-8, but in the encoding of texts.
CEDLString getPDFNameText(const CEDLString& name);

// What would lead in circles isn't written out: a page becomes its number, and another annotation its name. Fonts lose
// their programs. Embedded files and sounds become parts of their own.
class CMetadataSerializer {
public:
    // Names an entry that is left out.
    struct CSkipRow {
        static constexpr int32_t everyLevel = -1;

        std::string_view key;
        int32_t level = 0; // This is the depth of nesting; the dictionary's own entries have 0.
        bool keepAnnotations = false;
    };
    using SkipRows = std::span<const CSkipRow>;

    // Both lead to the XPS page in points, with y upwards: fromSource from the user space of the PDF page, in which
    // explicit destinations are, and fromStorage from the user space that the page has in the storage, to which named
    // destinations have been fitted.
    struct CPageMatrices {
        DIZ::Matrix fromSource, fromStorage;
    };

    // There must be matrices for each page of the storage.
    CMetadataSerializer(DIZ::CXMLWriter& xml, const shared_ptr<DIZ::CPDFDocumentStorage>& storage,
                        std::vector<CPageMatrices> pageMatrices, CXPSResources& resources);

    // Writes the entries into the element that is open.
    void serializeDictionary(const shared_ptr<IPDFObject>& dictionary, SkipRows skipRows);
    void startField(std::string_view name, const char* type);
    void writeField(std::string_view name, std::span<const double> numbers);
    void writeField(std::string_view name, const shared_ptr<IPDFObject>& value) { serializeField(name, value, 0); }

    // Returns the annotation's /NM. A name is made up if it has none or another annotation has the same.
    const CEDLString& getAnnotationName(const CPDFReference& annotation);
    // Returns the annotations that have been given a name, in that order.
    const std::vector<CPDFReference>& getNamedAnnotations() const { return m_namedAnnotations; }

private:
    using Object = shared_ptr<IPDFObject>;

    bool isAnnotation(const Object& value) const;
    bool isSkipped(std::string_view key, const Object& value, int32_t level) const;
    CEDLString getName(const IPDFDictionary& dictionary, const char* key) const;
    void serializeEntries(const IPDFDictionary& dictionary, int32_t level);
    void serializeField(std::string_view name, const Object& value, int32_t level);
    void serializeValue(std::string_view name, const Object& value, int32_t level);
    void serializeText(std::string_view name, const CEDLString& text, const CEDLString& type);
    void serializeArray(std::string_view name, const IPDFArray& array, int32_t level);
    void serializeStream(std::string_view name, IPDFStream& stream, int32_t level);
    void serializePartUri(std::string_view name, const CEDLString& uri, const IPDFDictionary& specification,
                          int32_t level);
    CEDLString getFileName(const IPDFDictionary& specification) const;
    CEDLString writeAsPart(std::string_view key, const shared_ptr<IPDFDictionary>& value);
    Object resolveDestination(std::string_view key, const Object& value) const;
    Object namePage(const Object& value) const;
    Object placeDestination(const Object& value, DIZ::Matrix CPageMatrices::*from) const;

    DIZ::CXMLWriter& m_xml;
    const shared_ptr<DIZ::CPDFDocumentStorage> m_storage;
    const std::vector<CPageMatrices> m_pageMatrices;
    CXPSResources& m_resources;
    std::map<CPDFReference, int32_t> m_pageNumbers;
    std::map<CPDFReference, CEDLString> m_annotationNames;
    std::set<CEDLString> m_usedNames;
    std::vector<CPDFReference> m_namedAnnotations;
    std::map<CPDFReference, CEDLString> m_embeddedPartUris;

    // These belong to the dictionary that is being written.
    SkipRows m_skipRows;
    std::set<CPDFReference> m_path; // The current field lies within these objects.
    uint32_t m_fieldCount = 0;
};

} // namespace DrunVexa
