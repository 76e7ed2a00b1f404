/*
 * Turns the viewer preferences in a document's metadata into a print ticket at document level,
 * with a setting for copies and an option for duplex.
 */
#include "drunvexa/pdfin/printticket.h"

#include "dom/documents/dommetadata.h"

using namespace DIZ;

namespace DrunVexa {

shared_ptr<IDOMJobTk> createPrintTicket(IEDLClassFactory* factory, const IDOMMetadata& metadata) {
    const shared_ptr<IDOMJobTk> ticket = createJobTicket(factory, IDOMJobTkContent::eLevelDocument);
    const shared_ptr<IDOMJobTkContent> content = ticket->getContent();
    const shared_ptr<IEDLNamespace> keywords = content->findNamespaceByUri(printSchemaKeywords);

    PValue copies, duplex;
    if (metadata.getValue(IDOMMetadata::eViewerPreferences, "NumCopies", copies))
        content->setParameterInit(keywords, "JobCopiesAllDocuments", copies);
    // The result isn't needed: a value that was never set matches neither name below.
    metadata.getValue(IDOMMetadata::eViewerPreferences, "Duplex", duplex);
    if (duplex.getWideString() == u"DuplexFlipLongEdge")
        content->selectFeatureOption(keywords, "DocumentDuplex", {keywords, u"TwoSidedLongEdge"});
    else if (duplex.getWideString() == u"DuplexFlipShortEdge")
        content->selectFeatureOption(keywords, "DocumentDuplex", {keywords, u"TwoSidedShortEdge"});
    // A preference such as Simplex adds nothing, and so gives null too.
    return content->hasChildren() ? ticket : nullptr;
}

} // namespace DrunVexa
