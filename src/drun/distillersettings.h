// These are the settings of a distiller job.
#pragma once

#include "controller/streams/edlstream.h"
#include "controller/messages/progressmonitor.h"

#include <functional>
#include <array>
#include <map>
#include <vector>

namespace DrunVexa {

using DIZ::CEDLString;

// Monochrome images can't use eCompressionAuto or DCT, and the others can't use CCITT.
enum eImageCompression : int32_t {
    eCompressionNone,
    eCompressionAuto,
    eCompressionFlate,
    eCompressionFlatePredict,
    eCompressionDCT,
    eCompressionLZW,
    eCompressionCCITT,
};
// These tell how strongly images are compressed, so eJPEGLow looks best. With eJPEGUser the QFactor decides.
enum eJPEGQuality : int32_t { eJPEGLow, eJPEGMedium, eJPEGHigh, eJPEGUser };
enum eDownsampling : int32_t { eDownsampleNone, eDownsampleSubsample, eDownsampleAverage, eDownsampleBicubic };
enum eTransferFunctionInfo : int32_t { eTransfersApply, eTransfersRemove, eTransfersPreserve };
enum eThumbnails : int32_t { eThumbnailsNone, eThumbnailsColor, eThumbnailsMono };
// The function draws a page as 8-bit gray or RGB rows from the top, or returns nothing when it can't. It must not
// throw.
using ThumbnailSource =
    std::function<std::vector<uint8_t>(int32_t page, int32_t width, int32_t height, int32_t components)>;
enum eDocumentInfo : int32_t { eInfoAuthor, eInfoSubject, eInfoTitle, eInfoCreator };

inline constexpr const char* producerName = "Vexa V8.0.0";

// Callers implement this to see a job's DSC comments. It is called on the thread that distils.
class IDistillerCommentHandler {
public:
    virtual ~IDistillerCommentHandler() = default;
    // A key looks like "%Title": the first character is dropped, and the rest is the comment's keyword.
    virtual std::vector<CEDLString> getCommentKeys() = 0;
    virtual void handleComment(const CEDLString& comment) = 0;
};

// The map lists font files that jobs may use by name.
class CDistillerFontMap {
public:
    enum eFontKind : int32_t { eUnsupported, eOpenType, eType1 }; // Type 1 fonts must be PFB files.
    struct CEntry {
        CEDLString path;
        int32_t faceIndex = 0;
        eFontKind fontKind = eOpenType;
    };

    // The first font to claim a name keeps it.
    void addEntry(const CEDLString& name, const CEntry& entry) { m_entries.emplace(name, entry); }
    void removeEntry(const CEDLString& name) { m_entries.erase(name); }
    const std::map<CEDLString, CEntry>& entries() const { return m_entries; }

    // Tells the kind of a font file from its first four bytes.
    static eFontKind getKind(std::string_view start);

private:
    std::map<CEDLString, CEntry> m_entries;
};

struct CImageSettings {
    eImageCompression compression = eCompressionFlate;
    eJPEGQuality jpegQuality = eJPEGLow;
    float qFactor = 0;
    eDownsampling downsampling = eDownsampleNone;
    float resolution = 72; // Images are downsampled to this many pixels per inch; 0 leaves them alone.
};

struct DistillerSettings {
    shared_ptr<IProgressMonitor> progressMonitor;
    shared_ptr<DIZ::IInputStream> prologue, epilogue;

    // the file
    int32_t pdfVersion = 0x13; // Each digit of the version has a nibble.
    bool compressPages = true, compressObjects = false, ascii85EncodePages = false, optimize = false;
    bool createJobTicket = false, emitViewerPreferences = false;
    // The pages of PDF files that the job runs stay transparent. Otherwise they are drawn, and become images.
    bool keepPDFTransparency = false;
    // The file is only read back: see IDistiller::setForReading.
    bool forReading = false;
    bool compressesQuickly = false; // Flate saves time rather than space in images.
    eThumbnails thumbnails = eThumbnailsNone;
    ThumbnailSource thumbnailSource;          // Without a source there are no thumbnails.
    shared_ptr<DIZ::IOutputStream> inputCopy; // If it is set, it gets what is read of the input.
    std::array<CEDLString, 4> documentInfo{"", "", "", producerName}; // It is indexed by eDocumentInfo.
    CEDLString userPassword, ownerPassword;
    int32_t permissions = 0; // These are the bits of PDF's /P entry. They count only with a password.

    // pages
    float resolution = 288; // With 0 the device keeps its own.
    bool trimToBBox = false, cropToBBox = false, hiResBBox = false, autoRotatePages = false;
    uint64_t pageFilterLow = 0, pageFilterHigh = 0; // Pages count from 1, and 0 means no limit.

    // fonts
    bool subsetFonts = true, embedFonts = true, embedBase14Fonts = false, embedDiskBasedCIDFonts = false;
    CEDLString defaultPanoseStyle; // It is empty or has 24 hexadecimal digits.
    shared_ptr<DIZ::IInputStream> panoseStream;
    CDistillerFontMap fontMap;             // It is used only when the two folders are empty.
    CEDLString fontDevice, resourceDevice; // These folders lie over the built-in fonts and resources.

    // colour and images
    bool preserveOverprintSettings = false, overprintMode = true;
    bool preserveHalftoneInfo = false, preserveUCRandBGInfo = false;
    bool convertCMYKImagesToRGB = false, useDeviceDependentColor = false;
    eTransferFunctionInfo transferFunctionInfo = eTransfersApply;
    CImageSettings colorImages, grayImages, monoImages{.compression = eCompressionCCITT};

    // the job
    bool opi = false, engineOptimizations = true, runPJLProcset = true, runPrologueProcset = true;
    IDistillerCommentHandler* commentHandler = nullptr; // The caller keeps it alive.
};

} // namespace DrunVexa
