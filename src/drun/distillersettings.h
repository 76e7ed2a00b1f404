// What a distiller job is told.
#pragma once

#include "controller/streams/edlstream.h"
#include "controller/messages/progressmonitor.h"

#include <functional>
#include <array>
#include <map>
#include <vector>

namespace DrunVexa {

using DIZ::CEDLString;

// Monochrome images take neither auto nor DCT, the others no CCITT.
enum eImageCompression : int32_t {
    eCompressionNone,
    eCompressionAuto,
    eCompressionFlate,
    eCompressionFlatePredict,
    eCompressionDCT,
    eCompressionLZW,
    eCompressionCCITT,
};
// With eJPEGUser the QFactor decides.
enum eJPEGQuality : int32_t { eJPEGLow, eJPEGMedium, eJPEGHigh, eJPEGUser };
enum eDownsampling : int32_t { eDownsampleNone, eDownsampleSubsample, eDownsampleAverage, eDownsampleBicubic };
enum eTransferFunctionInfo : int32_t { eTransfersApply, eTransfersRemove, eTransfersPreserve };
enum eThumbnails : int32_t { eThumbnailsNone, eThumbnailsColor, eThumbnailsMono };
// Draws a page as 8-bit gray or RGB rows from the top; gives nothing when it can't. It must not throw.
using ThumbnailSource =
    std::function<std::vector<uint8_t>(int32_t page, int32_t width, int32_t height, int32_t components)>;
enum eDocumentInfo : int32_t { eInfoAuthor, eInfoSubject, eInfoTitle, eInfoCreator };

inline constexpr const char* producerName = "Vexa V8.0.0";

// Implemented by callers who want to see a job's comments. Called on the thread that distils.
class IDistillerCommentHandler {
public:
    virtual ~IDistillerCommentHandler() = default;
    // Such as "%Title": the first character is dropped, the rest is the comment's keyword.
    virtual std::vector<CEDLString> getCommentKeys() = 0;
    virtual void handleComment(const CEDLString& comment) = 0;
};

// Font files that jobs may use by name.
class CDistillerFontMap {
public:
    enum eFontKind : int32_t { eUnsupported, eOpenType, eType1 }; // Type 1 as PFB only
    struct CEntry {
        CEDLString path;
        int32_t faceIndex = 0;
        eFontKind fontKind = eOpenType;
    };

    // The first font to claim a name keeps it.
    void addEntry(const CEDLString& name, const CEntry& entry) { m_entries.emplace(name, entry); }
    void removeEntry(const CEDLString& name) { m_entries.erase(name); }
    const std::map<CEDLString, CEntry>& entries() const { return m_entries; }

    // By the first four bytes of a file.
    static eFontKind getKind(std::string_view start);

private:
    std::map<CEDLString, CEntry> m_entries;
};

struct CImageSettings {
    eImageCompression compression = eCompressionFlate;
    eJPEGQuality jpegQuality = eJPEGLow;
    float qFactor = 0;
    eDownsampling downsampling = eDownsampleNone;
    float resolution = 72; // to which they are downsampled; 0: not at all
};

struct DistillerSettings {
    shared_ptr<IProgressMonitor> progressMonitor;
    shared_ptr<DIZ::IInputStream> prologue, epilogue;

    // the file
    int32_t pdfVersion = 0x13; // a nibble for each digit
    bool compressPages = true, compressObjects = false, ascii85EncodePages = false, optimize = false;
    bool createJobTicket = false, emitViewerPreferences = false;
    eThumbnails thumbnails = eThumbnailsNone;
    ThumbnailSource thumbnailSource;                                  // without it there are none
    std::array<CEDLString, 4> documentInfo{"", "", "", producerName}; // by eDocumentInfo
    CEDLString userPassword, ownerPassword;
    int32_t permissions = 0; // the bits of PDF's P; they count only with a password

    // pages
    float resolution = 288; // 0: the device's own
    bool trimToBBox = false, cropToBBox = false, hiResBBox = false, autoRotatePages = false;
    uint64_t pageFilterLow = 0, pageFilterHigh = 0; // from 1; 0: no limit

    // fonts
    bool subsetFonts = true, embedFonts = true, embedBase14Fonts = false, embedDiskBasedCIDFonts = false;
    CEDLString defaultPanoseStyle; // empty, or 24 hexadecimal digits
    shared_ptr<DIZ::IInputStream> panoseStream;
    CDistillerFontMap fontMap;             // counts only without the two folders
    CEDLString fontDevice, resourceDevice; // folders that lie over the built-in fonts and resources

    // colour and images
    bool preserveOverprintSettings = false, overprintMode = true;
    bool preserveHalftoneInfo = false, preserveUCRandBGInfo = false;
    bool convertCMYKImagesToRGB = false, useDeviceDependentColor = false;
    eTransferFunctionInfo transferFunctionInfo = eTransfersApply;
    CImageSettings colorImages, grayImages, monoImages{.compression = eCompressionCCITT};

    // the job
    bool opi = false, engineOptimizations = true, runPJLProcset = true, runPrologueProcset = true;
    IDistillerCommentHandler* commentHandler = nullptr; // the caller's
};

} // namespace DrunVexa
