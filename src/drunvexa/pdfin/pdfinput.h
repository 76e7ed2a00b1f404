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
    CEDLString password; // The password is in UTF-8.
    // This PKCS#12 file, with its private key, opens files that were encrypted to recipients. It may be null.
    shared_ptr<DIZ::IInputStream> certificate;
    shared_ptr<DIZ::CDrunBase35Fonts> base35Fonts; // It is null while no standard font is replaced.
    bool blockFontFallback = false;
    bool remapIdentityFonts = true;
    bool onlyDraws = false;
    bool isDistilled = false;
    int64_t originalSize = 0;
    // Objects that name no intent get this one.
    DIZ::eRenderingIntent renderingIntent = DIZ::eIntentRelativeColorimetric;
    std::exception_ptr inputError;
};

template<class T>
concept FilePath = std::convertible_to<T, CEDLString> || std::convertible_to<T, CEDLWString>;

// The settings apply to the files that are opened afterwards.
class IPDFInput : public IInput {
public:
    static shared_ptr<IPDFInput> create(const shared_ptr<CDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor);
    virtual void setPassword(const CEDLString& password) = 0;
    virtual void setCertificateStream(const shared_ptr<DIZ::IInputStream>& stream) = 0;
    virtual void setBlockFontFallback(bool block) = 0;
    // Names an installed font for text in one of the 35 standard fonts that needs more than the standard Latin glyphs.
    // An empty font name takes the replacement back. Throws errBadFont or errFontNotFound.
    virtual void setBase35FontReplacement(const CEDLString& baseName, const CEDLString& fontName) = 0;
    virtual void setRemapIdentityFonts(bool remap) = 0;
    virtual void setRenderingIntent(DIZ::eRenderingIntent intent) = 0;
    // Says that the file was made from a PostScript job of so many bytes, or 0 if that isn't known. Its JPEG images
    // then look as the job drew them, and its pages may ask for no more than such a job.
    virtual void setDistilledFrom(int64_t jobSize) = 0;
    // If the file was made from a job that failed, the throwInputError of its assembly throws this error.
    virtual void setInputError(const std::exception_ptr& error) = 0;

    // Each incremental update of a file is a revision. The streams hold the file as it was after each one, oldest
    // first. There are none if the stream is no PDF file.
    virtual std::vector<shared_ptr<DIZ::IRAInputStream>>
    getRevisionStreams(const shared_ptr<DIZ::IInputStream>& stream) = 0;
    uint32_t getNumRevisions(const shared_ptr<DIZ::IInputStream>& stream) {
        return uint32_t(getRevisionStreams(stream).size());
    }
    virtual shared_ptr<IDocumentAssembly> openRevision(const shared_ptr<DIZ::IInputStream>& stream,
                                                       uint32_t revision) = 0;

    // These scans report what the pages list in their resources. The monitor may be null. An end page of 0, or one
    // beyond the last, stands for the end of the document; the end page itself isn't scanned.
    using CPdfFontInfo = DrunVexa::CPdfFontInfo;
    using CPdfScannedInk = DrunVexa::CPdfScannedInk;
    virtual std::vector<CPdfFontInfo> scanFonts(const shared_ptr<DIZ::IInputStream>& stream,
                                                const shared_ptr<IProgressMonitor>& monitor, bool makeDOMFonts) = 0;
    virtual std::vector<CPdfScannedInk> scanInks(const shared_ptr<DIZ::IInputStream>& stream,
                                                 const shared_ptr<IProgressMonitor>& monitor, uint32_t firstPage,
                                                 uint32_t endPage) = 0;

    // These overloads take a file's path in UTF-8 or UTF-16.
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
