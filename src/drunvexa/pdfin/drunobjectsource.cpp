#include "drunvexa/pdfin/drunobjectsource.h"

#include "controller/attempt.h"
#include "drun/pdfaccessor.h"

using namespace DIZ;

namespace DrunVexa {

shared_ptr<IPDFObject> CDrunPdfObjectSource::getObject(const CPDFReference& reference) {
    const CDrunPtr object = m_accessor.getObject(reference);
    return object ? attempt([&] { return m_accessor.readObject(object.get()); }) : nullptr;
}

bool CDrunPdfObjectSource::isCutShort(const CPDFReference& stream) { return m_accessor.isCutShort(stream); }

shared_ptr<IPDFDictionary> CDrunPdfObjectSource::getDictionary(const CPDFReference& reference) {
    const CDrunPtr object = m_accessor.getObject(reference);
    return object.dictionary() ? m_accessor.readDictionary(object.dictionary()) : nullptr;
}

shared_ptr<IPDFDictionary> CDrunPdfObjectSource::getCachedDictionary(const CPDFReference& reference) {
    return m_accessor.getCachedDictionary(reference);
}

bool CDrunPdfObjectSource::isPage(const CPDFReference& reference) { return m_accessor.isPageObject(reference); }

shared_ptr<IPDFDictionary> CDrunPdfObjectSource::getPageDictionary(const CPDFReference& reference) {
    return m_accessor.getInheritedPageObject(reference);
}

CPDFReference CDrunPdfObjectSource::getPageReference(uint32_t page) { return m_accessor.getPageReference(page); }

shared_ptr<IPDFDictionary> CDrunPdfObjectSource::getCatalogDictionary() {
    const CDrunPtr catalog = m_accessor.getCatalog();
    return catalog ? m_accessor.readDictionary(catalog.dictionary()) : nullptr;
}

shared_ptr<IPDFDictionary> CDrunPdfObjectSource::getTrailer() {
    const CDrunPtr trailer = m_accessor.getTrailer();
    return trailer.dictionary() ? m_accessor.readDictionary(trailer.dictionary()) : nullptr;
}

IPdfObjectSource::CXRefInfo CDrunPdfObjectSource::getXRefInfo() {
    CXRefInfo information;
    information.offset = m_accessor.getXRefOffset(information.isStream);
    information.size = m_accessor.getXRefSize();
    return information;
}

} // namespace DrunVexa
