// A source is what an input module tells the document model about its file. Documents and pages are named by their
// indices.
#pragma once

#include "drunvexa/format.h"
#include "drunvexa/pagelevelmetadata.h"

#include "controller/streams/edlstream.h"
#include "controller/streams/filestream.h"
#include "dom/resources/domfont.h"

#include <optional>

namespace DIZ {
class IDOMCatalog;
class IDOMDocumentSequence;
class IDOMFixedPage;
class ISession;
} // namespace DIZ

namespace DrunVexa {

class CDocumentLevelMetadata;

// This is a page that comes as pixels.
class IPageRaster : public DIZ::IRCObject {
public:
    virtual void releasePixels() = 0;
};

// Whoever reads a page's annotations in portions begins with an empty cursor, and is done when it is empty again.
struct CAnnotationCursor {
    shared_ptr<IPDFArray> list; // It is the page's, as the file has it.
    uint32_t next = 0;          // The next portion begins at this index.
};

// A source reads only as far as a question needs, takes its own lock for each, and never calls back into its callers.
// The assembly, its documents and their pages share it.
class ISource : public DIZ::IRCObject {
public:
    // isComplete tells whether every document and page is known, and complete reads on until they are.
    virtual bool isComplete() = 0;
    virtual void complete() = 0;
    virtual bool documentExists(uint32_t document) = 0;
    virtual bool pageExists(uint32_t document, uint32_t page) = 0;
    // A source that knows the number of pages without reading them tells it, and its pages may be asked for in any
    // order.
    virtual std::optional<uint32_t> getKnownPageCount(uint32_t /*document*/) { return std::nullopt; }

    // Throws the first error that the source has kept, if there was one. A job that fails in the middle keeps the pages
    // that it had finished: to all other questions it simply ends there.
    virtual void throwInputError() {}
    // Returns null where the input isn't read from a file. It takes no lock.
    virtual shared_ptr<DIZ::IFileReadState> getReadState() { return nullptr; }
    // Returns the size of the input, as far as that is known: a large one may have pages of many marks.
    virtual uint64_t getInputBytes() { return 0; }

    // Each call builds a new tree.
    virtual shared_ptr<DIZ::IDOMFixedPage> getFixedPage(uint32_t document, uint32_t page) = 0;
    virtual shared_ptr<IPageRaster> getPageRaster(uint32_t /*document*/, uint32_t /*page*/) { return nullptr; }
    virtual uint64_t getPageId(uint32_t document, uint32_t page) = 0;
    virtual CPageBoxes getPageBoxes(uint32_t document, uint32_t page) = 0;

    // These records may be shared, so they must not be changed.
    virtual shared_ptr<CPageLevelMetadata> getPageLevelMetadata(uint32_t document, uint32_t page) = 0;
    virtual shared_ptr<CDocumentLevelMetadata> getDocumentLevelMetadata(uint32_t document) = 0;
    // Returns false where the source can tell that there are none without making the page's metadata.
    virtual bool mayHaveAnnotations(uint32_t /*document*/, uint32_t /*page*/) { return true; }
    // This serves IPage::getPrintingAnnotations. A source that gives all at once leaves the cursor alone.
    virtual std::vector<shared_ptr<IAnnotation>> getPrintingAnnotations(uint32_t document, uint32_t page,
                                                                        CAnnotationCursor& /*cursor*/) {
        return getPageLevelMetadata(document, page)->clonePrintingAnnotations();
    }

    virtual shared_ptr<DIZ::ISession> getSession() = 0;
    virtual shared_ptr<DIZ::IDOMDocumentSequence> getDocumentSequence() = 0;
    virtual shared_ptr<DIZ::IInputStream> getMetadataStream() { return nullptr; } // It is an XMP packet.
    virtual shared_ptr<DIZ::IDOMCatalog> getCatalog() = 0;
    virtual uint64_t getSerial() = 0; // It is unique in the process, and never 0.
    // Frees the engine that the source keeps for further questions. The next one that needs an engine starts another.
    virtual void releaseEngine() {}
    // Returns the input with a position of its own, or null where it can't be read again.
    virtual shared_ptr<DIZ::IInputStream> getInputStream() { return nullptr; }
    virtual eFormat getFormat() = 0;

    // Only a PDF source answers these. A null reference gives the document's catalogue.
    virtual shared_ptr<IPDFObject> getPDFObject(const shared_ptr<IPDFReference>& /*reference*/) { return nullptr; }
    virtual shared_ptr<IPDFDictionary> getTrailer() { return nullptr; }
    // The result is also null for a damaged font.
    virtual shared_ptr<DIZ::IDOMFont> loadFont(const CPDFReference& /*font*/) { return nullptr; }
};

} // namespace DrunVexa
