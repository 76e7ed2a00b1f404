// Annotations in XPS: drawn into their pages, or kept in a part with a vocabulary of our own.
#pragma once

#include "drunvexa/xpsout/pageplacement.h"
#include "drunvexa/xpsout/serializer.h"

namespace DrunVexa {

class CAnnotationPrinter;
class IDocument;
class IPage;
class CDoc;
class CPage;
struct CPageBoxes;
class CPageLevelMetadata;
class CXPSPackage;
class CXPSPart;

inline constexpr char xpsAnnotationsFolder[] = "/TesselPlatformSDKExtensions/Annotations/";

// Appends the normal appearances of the page's annotations to the content, each in its layers. Pop-ups and hidden
// annotations aren't drawn.
void drawAnnotations(CAnnotationPrinter& printer, IDocument& document, IPage& page, DIZ::IDOMFixedPage& content);

// What has to be kept of a page until its document's annotations are written.
struct CAnnotatedPage {
    // The page has been cropped; `source` are the boxes that it had before.
    CAnnotatedPage(DIZ::IEDLClassFactory* factory, CPage& page, const CPageBoxes& source);
    CAnnotatedPage(CAnnotatedPage&&);
    ~CAnnotatedPage();

    shared_ptr<CPageLevelMetadata> metadata;
    CPagePlacement placement;
    // Leads from the user space of the PDF page to the XPS page in points, with y upwards.
    DIZ::Matrix fromSource;
};

// Writes the form and the annotations of the document that has this index in the sequence, and returns the part.
CXPSPart& writeAnnotationsPart(const CXPSDOMNodeSerializer::CContext& context, CXPSPackage& package, uint32_t index,
                               CDoc& document, const std::vector<CAnnotatedPage>& pages);

} // namespace DrunVexa
