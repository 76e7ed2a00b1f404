/*
 * Hands out the objects of the engine's open file: the methods find a native object through the
 * accessor and have it converted, or pass on what the accessor itself answers. Reading raises a
 * running count of string bytes in the accessor, and getObject and getDictionary charge the
 * increase to this source's budget through keep. The count is first taken in the constructor, so
 * strings that were read before then aren't charged here.
 */
#include "drunvexa/pdfin/drunobjectsource.h"

#include "controller/attempt.h"
#include "drun/pdfaccessor.h"

#include <utility>

using namespace DIZ;

namespace DrunVexa {

CDrunPdfObjectSource::CDrunPdfObjectSource(CPdfObjectAccessor& accessor, uint64_t fileLength)
    : IPdfObjectSource(fileLength), m_accessor(accessor), m_stringBytes(accessor.countStringBytes()) {}

shared_ptr<IPDFObject> CDrunPdfObjectSource::getObject(const CPDFReference& reference) {
    const CDrunPtr object = m_accessor.getObject(reference);
    return object ? keepStrings(attempt([&] { return m_accessor.readObject(object.get()); })) : nullptr;
}

template<class T> shared_ptr<T> CDrunPdfObjectSource::keepStrings(const shared_ptr<T>& object) {
    // The exchange stores the new count and gives the old one: after counts of 500 and 620, 120
    // bytes are kept and the next call starts at 620.
    const uint64_t before = std::exchange(m_stringBytes, m_accessor.countStringBytes());
    keep(m_stringBytes - before);
    return object;
}

bool CDrunPdfObjectSource::isCutShort(const CPDFReference& stream) { return m_accessor.isCutShort(stream); }

shared_ptr<IPDFDictionary> CDrunPdfObjectSource::getDictionary(const CPDFReference& reference) {
    const CDrunPtr object = m_accessor.getObject(reference);
    return object.dictionary() ? keepStrings(m_accessor.readDictionary(object.dictionary())) : nullptr;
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
    // This read isn't charged by itself. What it adds to the accessor's count is part of the next
    // increase that keepStrings finds.
    return catalog ? m_accessor.readDictionary(catalog.dictionary()) : nullptr;
}

shared_ptr<IPDFDictionary> CDrunPdfObjectSource::getTrailer() {
    const CDrunPtr trailer = m_accessor.getTrailer();
    return trailer.dictionary() ? m_accessor.readDictionary(trailer.dictionary()) : nullptr;
}

IPdfObjectSource::CXRefInfo CDrunPdfObjectSource::getXRefInfo() {
    CXRefInfo information;
    // The call also sets isStream, through its argument.
    information.offset = m_accessor.getXRefOffset(information.isStream);
    information.size = m_accessor.getXRefSize();
    return information;
}

} // namespace DrunVexa
