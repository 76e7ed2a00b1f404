// The PDF input: opens PDF files with an engine instance of their own.
#pragma once

#include "drunvexa/input.h"

#include "dom/domtypes.h"
#include "drunvexa/stringconversion.h"

#include "drun/base35fonts.h"
#include "drun/pdfinventory.h"

#include <exception>

namespace DrunVexa {

struct CPDFInputSettings {
    CEDLString password;                           // UTF-8
    shared_ptr<DIZ::IInputStream> certificate;     // PKCS#12 with its key, for files encrypted to recipients; or null
    shared_ptr<DIZ::CDrunBase35Fonts> base35Fonts; // or null
    bool blockFontFallback = false;
    bool remapIdentityFonts = true;
    bool keepTags = true;
    DIZ::eRenderingIntent renderingIntent = DIZ::eIntentRelativeColorimetric; // It holds for objects that name none.
    std::exception_ptr inputError;
};

template<class T>
concept FilePath = std::convertible_to<T, CEDLString> || std::convertible_to<T, CEDLWString>;

// Settings count for files that are opened later.
class IPDFInput : public IInput {
public:
    static shared_ptr<IPDFInput> create(const shared_ptr<CDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor);
    virtual void setPassword(const CEDLString& password) = 0;
    virtual void setCertificateStream(const shared_ptr<DIZ::IInputStream>& stream) = 0;
    virtual void setBlockFontFallback(bool block) = 0;
    // An installed font for text in one of the 35 standard fonts that has other than the standard Latin glyphs. An
    // empty font name takes the replacement back. Throws errBadFont or errFontNotFound.
    virtual void setBase35FontReplacement(const CEDLString& baseName, const CEDLString& fontName) = 0;
    virtual void setRemapIdentityFonts(bool remap) = 0;
    virtual void setRenderingIntent(DIZ::eRenderingIntent intent) = 0;
    // For a file made of a job that failed: its assembly's throwInputError throws this.
    virtual void setInputError(const std::exception_ptr& error) = 0;

    // What was saved behind the older content of a file, is a revision of its own. Each stream holds the file as it was
    // after one, oldest first. None for what is no PDF file.
    virtual std::vector<shared_ptr<DIZ::IRAInputStream>>
    getRevisionStreams(const shared_ptr<DIZ::IInputStream>& stream) = 0;
    uint32_t getNumRevisions(const shared_ptr<DIZ::IInputStream>& stream) {
        return uint32_t(getRevisionStreams(stream).size());
    }
    virtual shared_ptr<IDocumentAssembly> openRevision(const shared_ptr<DIZ::IInputStream>& stream,
                                                       uint32_t revision) = 0;

    // What the pages list in their resources. The monitor may be null. An end page of 0, or beyond the last one, stands
    // for the end of the document; the end page itself isn't scanned.
    using CPdfFontInfo = DrunVexa::CPdfFontInfo;
    using CPdfScannedInk = DrunVexa::CPdfScannedInk;
    virtual std::vector<CPdfFontInfo> scanFonts(const shared_ptr<DIZ::IInputStream>& stream,
                                                const shared_ptr<IProgressMonitor>& monitor, bool makeDOMFonts) = 0;
    virtual std::vector<CPdfScannedInk> scanInks(const shared_ptr<DIZ::IInputStream>& stream,
                                                 const shared_ptr<IProgressMonitor>& monitor, uint32_t firstPage,
                                                 uint32_t endPage) = 0;

    // The same for a file, by its path in UTF-8 or UTF-16.
    template<FilePath P> std::vector<shared_ptr<DIZ::IRAInputStream>> getRevisionStreams(const P& path) {
        return getRevisionStreams(openFile(path));
    }
    template<FilePath P> uint32_t getNumRevisions(const P& path) { return getNumRevisions(openFile(path)); }
    template<FilePath P> shared_ptr<IDocumentAssembly> openRevision(const P& path, uint32_t revision) {
        return openRevision(openFile(path), revision);
    }
    template<FilePath P>
    std::vector<CPdfFontInfo> scanFonts(const P& path, const shared_ptr<IProgressMonitor>& monitor, bool makeDOMFonts) {
        return scanFonts(openFile(path), monitor, makeDOMFonts);
    }
    template<FilePath P>
    std::vector<CPdfScannedInk> scanInks(const P& path, const shared_ptr<IProgressMonitor>& monitor, uint32_t firstPage,
                                         uint32_t endPage) {
        return scanInks(openFile(path), monitor, firstPage, endPage);
    }

private:
    virtual shared_ptr<DIZ::IInputStream> openFile(const CEDLString& path) = 0;
    shared_ptr<DIZ::IInputStream> openFile(const CEDLWString& path) { return openFile(U16StringToU8String(path)); }
};

} // namespace DrunVexa
