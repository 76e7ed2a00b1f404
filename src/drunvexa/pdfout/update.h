// Incremental updates: the output begins with the source's own bytes, and only what has changed is added.
#pragma once

#include "drunvexa/pdfout/pdfoutput.h"

#include <optional>

namespace DrunVexa {

struct CUpdatedFile {
    shared_ptr<ISource> source;
    int64_t length = 0; // The stream has been given this many bytes.
    bool hasCrossReferenceStream = false;
    bool isOlder = false; // True if the source's version is older than the one that is written.

    // An unedited page of the source keeps the content that it has there.
    bool pageNeedsWriting(CPage& page) const {
        return page.isEdited() || page.getSourceSerial() != source->getSerial();
    }
    // Such a page leaves the source's page tree, and with it the resources that it has inherited there.
    void keepInheritedResources(const CPDFReference& page, IPDFDictionary& dictionary) const;
};

// Copies the assembly's source into the stream, if an update can be appended to it. Else the file has to be written
// anew, and nothing has happened.
std::optional<CUpdatedFile> prepareIncrementalOutput(const shared_ptr<IDocumentAssembly>& assembly,
                                                     const CPDFOutputOptions& options,
                                                     const shared_ptr<DIZ::IOutputStream>& stream);

} // namespace DrunVexa
