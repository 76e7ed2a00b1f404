// The objects of the PDF file that an engine instance has open.
#pragma once

#include "drunvexa/pdfdoc/pdfobjectsource.h"

namespace DrunVexa {

class CPdfObjectAccessor;

// The source may be used only while the engine is locked and the accessor lives.
class CDrunPdfObjectSource : public IPdfObjectSource {
public:
    explicit CDrunPdfObjectSource(CPdfObjectAccessor& accessor) : m_accessor(accessor) {}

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
    CPdfObjectAccessor& m_accessor;
};

} // namespace DrunVexa
