/*
 * Holds what the parts of a package have in common, and the parts that make their own XML from
 * lists of pages or documents. Content goes through getOutputStream into a temporary object of the
 * part, and releaseOutputStream moves the encoded bytes to the package's shared store and notes
 * offset, sizes and checksum. writeToZip copies these bytes into the archive as they are, after
 * the part's relationships. A part's content can be set once. Documents and the sequence set
 * theirs only in writeToZip, so pages and documents can be added until then.
 */
#include "common/xpspackage/xpspart.h"

#include "common/xpspackage/packageparts.h"
#include "common/xpspackage/xpsnames.h"
#include "common/xpspackage/xpspackage.h"

#include "common/support/xmlwriter.h"
#include "common/zip/zip.h"
#include "controller/edlerror.h"
#include "controller/isession.h"
#include "controller/text/numbertext.h"
#include "controller/streams/tempstore.h"
#include "controller/streams/zipoutputstream.h"
#include "dom/resources/domfontsource.h"

#include <algorithm>

using namespace DIZ;

namespace DrunVexa {

// Gives 32 hexadecimal digits, or 36 characters with the hyphens if grouped, which fit into the
// buffer with the final zero.
CEDLString makeGuidText(bool grouped) {
    uint8_t uuid[16];
    dizCreateUuid(uuid);
    char text[40];
    dizFormatGuid(uuid, text, sizeof text, "%02x%02x%02x%02x-%02x%02x-%02x%02x-%02x%02x-%02x%02x%02x%02x%02x%02x");
    CEDLString result = text;
    if (!grouped)
        std::erase(result, '-');
    return result;
}

// ----- relationships

void CXPSRelationships::removeOfType(std::string_view type) {
    // A target that loses its last relationship here can't be reached any more, and finish then
    // leaves it out.
    std::erase_if(m_list, [type](const CRelationship& relationship) { return relationship.type->text == type; });
}

bool CXPSRelationships::hasType(std::string_view type) const {
    return std::ranges::any_of(m_list, [type](const CRelationship& known) { return known.type->text == type; });
}

void CXPSRelationships::write(CXMLWriter& xml) const {
    xml.startElement("Relationships");
    xml.attribute("xmlns", xpsnamespace::relationships);
    for (const CRelationship& relationship : m_list) {
        xml.startElement("Relationship");
        // An Id is an XML identifier and can't begin with a digit, as a GUID may, hence the "r".
        // Such an Id is made anew each time the list is written.
        xml.attribute("Id", relationship.id.empty() ? "r" + makeGuidText() : relationship.id);
        xml.attribute("Type", relationship.type->text);
        // Parts are given by their absolute names, in both flavours.
        xml.attribute("Target", relationship.target ? relationship.target->getName() : relationship.externalTarget);
        if (!relationship.target)
            xml.attribute("TargetMode", "External");
        xml.endElement();
    }
    xml.endElement();
}

// ----- any part

CXPSPart::CXPSPart(CXPSPackage& package, const CEDLString& name, const CEDLString& contentType, bool compress)
    : m_package(package), m_name(name), m_contentType(package.keepContentType(contentType)), m_compress(compress) {}

CXPSPart::~CXPSPart() = default;

// Climbs from the base's folder to the deepest common one and then descends. From a page in
// "/Documents/1/Pages/" to "/Resources/a.png", three folders remain, which gives
// "../../../Resources/a.png". Both names must begin with "/", or there might be no common folder.
CEDLString CXPSPart::getRelativeReference(const CXPSPart& base) const {
    const CEDLString folder = base.getFolder();
    const auto different = size_t(std::ranges::mismatch(folder, m_name).in1 - folder.begin());
    // Goes back to a whole folder: "/Documents/1/" and "/Documents/12/FixedDocument.fdoc" agree in
    // 12 characters, but only the 11 of "/Documents/" count.
    const size_t common = folder.rfind('/', different - 1) + 1;
    CEDLString reference;
    for (char character : folder.substr(common))
        reference += character == '/' ? "../" : "";
    return reference + m_name.substr(common);
}

// OpenXPS packages get relative references, and XPS packages absolute names.
CEDLString CXPSPart::getReferenceFrom(const CXPSPart& base) const {
    return m_package.isOpenXPS() ? getRelativeReference(base) : m_name;
}

// Until it is released, the same stream is returned, so content can be written in several steps.
// Afterwards this throws, as the bytes are already in the shared store.
shared_ptr<IOutputStream> CXPSPart::getOutputStream() {
    if (m_encoder)
        return m_encoder;
    if (!m_pieces.empty() || m_content.storedSize >= 0)
        throwError(errUndefined);
    // Each open part has its own object, so several can be written in turns without mixing their
    // bytes in the shared store.
    m_storedBytes = m_package.getSession().getTempStore()->createTempObject();
    CZipOutputStreamParams params;
    params.target = m_storedBytes->createWriter();
    params.compress = m_compress;
    m_encoder = makeStream<CZipOutputStream>(m_package.getSession().getFactory(), params);
    if (!m_encoder)
        throwError(errUndefined);
    m_encoder->open();
    return m_encoder;
}

// Does nothing if no stream is open, so writeToZip can call it in any case.
void CXPSPart::releaseOutputStream() {
    if (!m_encoder)
        return;
    if (!m_encoder->flush())
        throwError(errWrite);
    // The encoder is kept in a local variable, because its sizes and checksum are read after it is
    // closed. m_encoder is empty by then, and a second call returns at once.
    const auto encoder = std::exchange(m_encoder, nullptr);
    encoder->close();
    // The shared store takes a copy, and the part's own temporary object is let go when this
    // statement ends.
    m_content = {m_package.putAside(*std::exchange(m_storedBytes, nullptr)), int64_t(encoder->getCompressedSize()),
                 int64_t(encoder->getUncompressedSize()), encoder->getCRC()};
}

void CXPSPart::setContent(const shared_ptr<IInputStream>& content) {
    const shared_ptr<IOutputStream> output = getOutputStream();
    if (m_contentType == xpscontenttype::obfuscatedFont) {
        // The font's header is changed in place, so the font is read into memory as a whole and
        // must have at least these 32 bytes. The change depends on the part's name, so the name
        // must stay the same afterwards.
        constexpr size_t headerSize = 32;
        CEDLString font;
        if (!IInputStream::readAllToString(content, font) || font.size() < headerSize)
            throwError(errRead);
        obfuscateXPSFontHeader(reinterpret_cast<uint8_t*>(font.data()), m_name);
        output->completeWriteStringOrThrow(font);
    } else {
        // Other content is copied as a stream, without holding it as a whole.
        IInputStream::copyToOpen(content, output);
    }
    releaseOutputStream();
}

void CXPSPart::writeToZip(IZip& zip) {
    releaseOutputStream();
    // A negative storedSize means that no content was set. Empty content has been set and passes.
    if (m_pieces.empty() && m_content.storedSize < 0)
        throwError(errUndefined);
    if (!relationships.getAll().empty()) {
        // This part has no relationships itself, so the call of writeToZip below goes no deeper.
        CXPSPart part(m_package, xpsRelsPartName(m_name), xpscontenttype::relationships, m_compress);
        writeXMLPart(part, [&](CXMLWriter& xml) { relationships.write(xml); });
        part.writeToZip(zip);
    }
    // Taking the list out of m_pieces lets go of the source streams after the loop.
    for (const CRawPiece& piece : std::exchange(m_pieces, {})) // The archive has them now.
        zip.addRawEntry(piece.name, piece.rawStream, false, piece.compressed, piece.uncompressedSize, piece.crc);
    // The bytes were encoded with m_compress when they were put aside, so the same flag must
    // describe them here.
    if (m_content.storedSize >= 0)
        zip.addRawEntry(m_name, m_package.openPutAside(m_content.start, m_content.storedSize), false, m_compress,
                        m_content.uncompressedSize, m_content.crc);
}

// ----- pages, documents and their sequence

CXPSFixedPagePart::CXPSFixedPagePart(CXPSPackage& package, const CEDLString& name)
    : CXPSPart(package, name, xpscontenttype::fixedPage, true) {}

CXPSFixedDocumentPart::CXPSFixedDocumentPart(CXPSPackage& package, const CEDLString& name)
    : CXPSPart(package, name, xpscontenttype::fixedDocument, false) {}

// Wishes for the number of the page: the first in "/Documents/1/" is "/Documents/1/Pages/1.fpage".
// If a part has that name, the package's running number is used. The package owns the page, and
// pages just refers to it.
CXPSFixedPagePart& CXPSFixedDocumentPart::addPage() {
    const CEDLString name = m_package.findFreeName(getFolder() + "Pages/", ".fpage", pages.size() + 1);
    return *pages.emplace_back(&m_package.adopt(std::make_unique<CXPSFixedPagePart>(m_package, name)));
}

void CXPSFixedDocumentPart::writeToZip(IZip& zip) {
    // The XML is made now because the list of pages is complete only when the package is being
    // finished. It sets the content, so a second call would throw.
    writeXMLPart(*this, [&](CXMLWriter& xml) {
        xml.startElement("FixedDocument");
        xml.attribute("xmlns", m_package.getFlavour().documentNamespace->text);
        for (const CXPSFixedPagePart* page : pages) {
            xml.startElement("PageContent");
            xml.attribute("Source", page->getReferenceFrom(*this));
            // An empty LinkTargets element is avoided.
            if (!page->linkTargets.empty()) {
                xml.startElement("PageContent.LinkTargets");
                for (const CEDLString& name : page->linkTargets) {
                    xml.startElement("LinkTarget");
                    xml.attribute("Name", name);
                    xml.endElement();
                }
                xml.endElement();
            }
            xml.endElement();
        }
        xml.endElement();
    });
    CXPSPart::writeToZip(zip);
}

CXPSDocumentSequencePart::CXPSDocumentSequencePart(CXPSPackage& package, const CEDLString& name)
    : CXPSPart(package, name, xpscontenttype::fixedDocumentSequence, false) {}

// Works as addPage does, but the number is in the folder, so the pages of each document get a
// folder of their own.
CXPSFixedDocumentPart& CXPSDocumentSequencePart::addDocument() {
    const CEDLString name = m_package.findFreeName("/Documents/", "/FixedDocument.fdoc", documents.size() + 1);
    return *documents.emplace_back(&m_package.adopt(std::make_unique<CXPSFixedDocumentPart>(m_package, name)));
}

void CXPSDocumentSequencePart::writeToZip(IZip& zip) {
    // The references follow the order of the documents list, which is the reading order, whereas
    // the archive has its parts in the order of their names.
    writeXMLPart(*this, [&](CXMLWriter& xml) {
        xml.startElement("FixedDocumentSequence");
        xml.attribute("xmlns", m_package.getFlavour().documentNamespace->text);
        for (const CXPSFixedDocumentPart* document : documents) {
            xml.startElement("DocumentReference");
            xml.attribute("Source", document->getReferenceFrom(*this));
            xml.endElement();
        }
        xml.endElement();
    });
    CXPSPart::writeToZip(zip);
}

} // namespace DrunVexa
