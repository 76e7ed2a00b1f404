#include "drunvexa/pdfout/update.h"

#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/stringconversion.h"

#include "controller/values/pvalue.h"
#include "dom/documents/dommetadata.h"
#include "dom/documents/domsecurity.h"

#include <cstdio>

using namespace DIZ;

namespace DrunVexa {

namespace {

// Returns a code like those of ePDFVersion, or 0 when the version isn't known.
uint32_t getSourceVersion(IDocumentAssembly& assembly) {
    const shared_ptr<IDOMMetadata> information = assembly.getCoreProperties();
    PValue text;
    unsigned major = 0, minor = 0;
    if (!information || !information->getValue(IDOMMetadata::ePDFVersion, "Version", text) ||
        std::sscanf(U16StringToU8String(text.getWideString()).c_str(), "%1u.%1u", &major, &minor) != 2)
        return 0;
    return major << 4 | minor;
}

// If something stands before the header, qpdf 11.3 counts a file's offsets from there, and MuPDF 1.21 has to repair it.
bool beginsWithHeader(const shared_ptr<IInputStream>& file) {
    constexpr std::string_view header = "%PDF-";
    char start[header.size()] = {};
    file->open();
    const bool isRead = file->completeRead(start, sizeof start);
    file->close();
    return isRead && header == std::string_view(start, sizeof start);
}

} // namespace

void CUpdatedFile::keepInheritedResources(const CPDFReference& page, IPDFDictionary& dictionary) const {
    constexpr int deepestTree = 1000; // A damaged node may lie above itself.
    shared_ptr<IPDFReference> node = IPDFReference::create(page);
    for (int depth = 0; node && !dictionary.get("Resources") && depth < deepestTree; ++depth) {
        const auto entries = dynamicCast<IPDFDictionary>(source->getPDFObject(node));
        if (!entries)
            return;
        if (const shared_ptr<IPDFObject> resources = entries->get("Resources"))
            dictionary.put("Resources", resources);
        node = dynamicCast<IPDFReference>(entries->get("Parent"));
    }
}

std::optional<CUpdatedFile> prepareIncrementalOutput(const shared_ptr<IDocumentAssembly>& assembly,
                                                     const CPDFOutputOptions& options,
                                                     const shared_ptr<IOutputStream>& stream) {
    if (options.keyLength != 0 || !options.recipients.empty() || options.linearize || isStandard(options.version))
        return std::nullopt;
    const uint32_t version = getSourceVersion(*assembly);
    if (version == 0 || version > options.version || assembly->getNumDocuments() != 1 || assembly->getSequenceObject())
        return std::nullopt;
    const auto whole = dynamicCast<CDocAssembly>(assembly);
    const auto document = dynamicCast<CDoc>(assembly->getDocument(0));
    if (!whole || !document || !whole->getSource() || whole->getSource() != document->getSource())
        return std::nullopt;

    const shared_ptr<CDocumentLevelMetadata> metadata = document->getDocumentLevelMetadata();
    metadata->complete();
    const shared_ptr<IInputStream> file = whole->getSource()->getInputStream();
    if (!file || !metadata->fileInformation || !beginsWithHeader(file))
        return std::nullopt;
    // A file that had to be repaired has no cross-references to lead back to.
    const CPDFFileInformation::Fields& fields = metadata->fileInformation->fields;
    if (fields.crossReferenceOffset == 0 || fields.pages == CPDFReference())
        return std::nullopt;
    if (fields.crossReferenceIsStream && options.version < ePDF15)
        return std::nullopt;
    // Some files have a single page where the page tree should begin. It can't be both.
    const auto pages =
        dynamicCast<IPDFDictionary>(whole->getSource()->getPDFObject(IPDFReference::create(fields.pages)));
    if (!pages || !pages->get("Kids"))
        return std::nullopt;

    stream->openUnlessReady();
    const int64_t length = IInputStream::copyToOpen(file, stream);
    return CUpdatedFile{whole->getSource(), length, fields.crossReferenceIsStream, version < options.version};
}

} // namespace DrunVexa
