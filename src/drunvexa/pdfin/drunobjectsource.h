// The objects of the PDF file that an engine instance has open.
#pragma once

#include "drunvexa/pdfdoc/pdfobjectsource.h"

namespace DrunVexa {

class CPdfObjectAccessor;

// The source may be used only while the engine is locked and the accessor lives. Each has a budget of its own for what
// is kept of a page, or of the document.
class CDrunPdfObjectSource : public IPdfObjectSource {
public:
    CDrunPdfObjectSource(CPdfObjectAccessor& accessor, uint64_t fileLength);

    shared_ptr<IPDFObject> getObject(const CPDFReference& reference) override;
    bool isCutShort(const CPDFReference& stream) override;
    shared_ptr<IPDFDictionary> getDictionary(const CPDFReference& reference) override;
    shared_ptr<IPDFDictionary> getCachedDictionary(const CPDFReference& reference) override;
    bool isPage(const CPDFReference& reference) override;
    shared_ptr<IPDFDictionary> getPageDictionary(const CPDFReference& reference) override;
    CPDFReference getPageReference(uint32_t page) override;
    shared_ptr<IPDFDictionary> getCatalogDictionary() override;
    shared_ptr<IPDFDictionary> getTrailer() override;
    CXRefInfo getXRefInfo() override;

private:
    // Counts the strings that were read since the last call as kept, since the object may well be. Returns it.
    template<class T> shared_ptr<T> keepStrings(const shared_ptr<T>& object);

    CPdfObjectAccessor& m_accessor;
    uint64_t m_stringBytes; // This is the accessor's count at the last call.
};

} // namespace DrunVexa
