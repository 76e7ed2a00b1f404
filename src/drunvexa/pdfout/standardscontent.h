// What the later standards ask of a page's content, beside its colours.
#pragma once

#include "drunvexa/pdfout/pdfoutput.h"

#include "transforms/framework/customtransform.h"

#include <vector>

namespace DrunVexa {

class IPDFObjectStore;
class IPDFStream;

// The objects that marked content may refer to. What a page and one of its annotations share lies with either of them.
struct CContentStores {
    std::vector<shared_ptr<IPDFObjectStore>> page; // the page's own, and those of its annotations
    shared_ptr<IPDFObjectStore> document;          // It may be null.
};

// Bits of CPDFOutputOptions::alternateImageErrorHandling.
enum eAlternateImageRule : uint32_t { eAlternateRuleAny = 1, eAlternateRuleForPrinting = 2 };

// Returns an XMP packet written anew, without what the standard forbids.
shared_ptr<IPDFStream> writeCleanXmp(const shared_ptr<IDrunVexa>& root, const CPDFOutputOptions& options,
                                     const shared_ptr<IPDFStream>& packet);

using CContentRules = std::shared_ptr<ICustomTransform::IImplementation>;

// The options and the stores must outlive the rules, which clean the XMP packets of marked content and forms.
CContentRules createMarkedContentXmpRules(const shared_ptr<IDrunVexa>& root, const CPDFOutputOptions& options,
                                          const CContentStores& stores);
// These rules do the same for the XMP packets of images. Of an image and its alternates, PDF/A keeps the one that the
// chooser takes; PDF/X has no chooser, and takes the one for printing.
CContentRules createAlternateImageRules(const shared_ptr<IDrunVexa>& root, const CPDFOutputOptions& options,
                                        const shared_ptr<ITransform>& chooser);
// A Type 3 font with a glyph name that isn't UTF-8 gets new names for all glyphs whose names tell no character.
CContentRules createType3GlyphNameRules(DIZ::IEDLClassFactory* factory);

} // namespace DrunVexa
