// What PDF/A and PDF/X ask of a file. The writer shows the rules each of its parts; they mend what can be mended, and
// throw errPDFA or errPDFX for the rest.
#pragma once

#include "drunvexa/pdfout/pdfoutput.h"

#include <memory>

namespace DIZ {
class CPDFDocumentStorage;
class IXmp;
} // namespace DIZ

namespace DrunVexa {

class CMetadataPacker;
class IForm;
class ITransformChain;

// The rules serve one file. The methods are listed in the order in which the writer calls them.
class IStandardRules {
public:
    // The options are the writer's, and must outlive the rules. They get the fonts and the target space that the
    // standard needs.
    static std::unique_ptr<IStandardRules> create(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort,
                                                  CPDFOutputOptions& options);
    virtual ~IStandardRules() = default;

    virtual void writeDocumentInfo(DIZ::IDOMMetadata& information) = 0;
    virtual void writeIdentification(DIZ::IXmp& xmp) = 0;
    virtual void extendChain(ITransformChain& chain) = 0;
    // Returns the space that takes the place of DeviceGray, or null when DeviceGray may be used.
    virtual shared_ptr<DIZ::IDOMColorSpace> getGraySubstitute() const = 0;

    virtual void prepareForDocument(IDocument& document) = 0; // This is called for each document.
    // The metadata is the writer's copy of the first document's. Its store has the catalog as its root.
    virtual void applyDocumentRules(CDocumentLevelMetadata& metadata) = 0;

    virtual void applyFormRules(IForm& form) = 0; // The form is the writer's copy of a document's.

    // Pages are the writer's copies. Several may be scanned before the first of them is written.
    virtual void scanPage(const shared_ptr<IPage>& page) = 0;
    virtual void applyPageRules(const shared_ptr<CPage>& page) = 0;  // It runs before the chain of transforms.
    virtual void applyTransforms(const shared_ptr<IPage>& page) = 0; // It runs after that chain.

    virtual void endPage(IPage& page) = 0; // The page is as it will be drawn, and its marks have their places.

    virtual void endPages(CMetadataPacker& packer) = 0;
    virtual void applyStorageRules(DIZ::CPDFDocumentStorage& storage) = 0;
    // Takes back what the finished file can't claim. Returns true if the packet has changed.
    virtual bool settleClaims(DIZ::CPDFDocumentStorage& storage, DIZ::IXmp& xmp) = 0;
};

} // namespace DrunVexa
