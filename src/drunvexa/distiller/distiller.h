// The distiller: converts PostScript and EPS to PDF.
#pragma once

#include "drun/distillersettings.h"

namespace DrunVexa {

class IDrunVexa;

// Any thread may set options; they count for the jobs that begin afterwards. The fields of DistillerSettings tell what
// they mean and what they start with. A value out of range throws errBadArguments and changes nothing.
class IDistiller : public DIZ::IRCObject {
public:
    static shared_ptr<IDistiller> create(const shared_ptr<IDrunVexa>& root);

    // Closes the output. When the job fails, the pages that it had finished are in the output as a complete file, and
    // the error is thrown. A job without pages fails too, and leaves the output untouched.
    virtual void distill(const shared_ptr<DIZ::IInputStream>& input, const shared_ptr<DIZ::IOutputStream>& output,
                         const shared_ptr<IProgressMonitor>& monitor = nullptr) = 0;
    // Forgets the fonts that were added, and how the input is wrapped.
    virtual void init(const shared_ptr<IDrunVexa>& root) = 0;

    // Sets any option from text; README.md lists the keys. Throws errGeneralConfiguration for other keys and bad
    // values.
    virtual void setParameter(const CEDLString& key, const CEDLString& value) = 0;

    // The input is taken as it is, although it may begin with the binary header of an EPS file with a preview.
    virtual void setSkipEpsPreview(bool on) = 0;
    // The job ends at the Universal Exit Language sequence. The caller has opened the input, and may read on from
    // there.
    virtual void setStopAtUEL(bool on) = 0;
    void setPageFilter(uint64_t low, uint64_t high) {
        setPageFilterLow(low);
        setPageFilterHigh(high);
    }

    // the file
    virtual void setDocumentInfo(eDocumentInfo which, const CEDLString& text) = 0;
    virtual void setSecurity(const CEDLString& ownerPassword, const CEDLString& userPassword, int32_t permissions) = 0;
    virtual void setPDFVersion(int32_t version) = 0;
    virtual void setCompressPages(bool on) = 0;
    virtual void setCompressObjects(bool on) = 0;
    virtual void setASCII85EncodePages(bool on) = 0;
    virtual void setOptimize(bool on) = 0;
    virtual void setCreateJobTicket(bool on) = 0;
    virtual void setEmitViewerPreferences(bool on) = 0;
    // Translucent marks and pages of PDF files that a job runs stay so. It takes a PDF version of 1.4 or later.
    virtual void setKeepPDFTransparency(bool on) = 0;
    // Says that the file is only an intermediate one, which is read back for its pages. The job's own distiller
    // parameters then can't make its images coarser, and a faulty pdfmark is passed over instead of failing the job.
    // JPEG images keep their data, unless images are to be compressed quickly.
    virtual void setForReading(bool on) = 0;
    // Images that Flate compresses take an eighth of the time, and up to a quarter more space.
    virtual void setCompressesQuickly(bool on) = 0;
    virtual void setThumbnails(eThumbnails thumbnails) = 0;

    // pages
    virtual void setTrimToBBox(bool on) = 0;
    virtual void setCropToBBox(bool on) = 0;
    virtual void setHiResBBox(bool on) = 0;
    virtual void setAutoRotatePages(bool on) = 0;
    virtual void setPageFilterLow(uint64_t page) = 0;
    virtual void setPageFilterHigh(uint64_t page) = 0;
    virtual void setResolution(float resolution) = 0;

    // colour
    virtual void setPreserveOverprintSettings(bool on) = 0;
    virtual void setOverprintMode(bool on) = 0;
    virtual void setPreserveHalftoneInfo(bool on) = 0;
    virtual void setPreserveUCRandBGInfo(bool on) = 0;
    virtual void setUseDeviceDependentColor(bool on) = 0;
    virtual void setTransferFunctionInfo(eTransferFunctionInfo transfers) = 0;

    // images
    virtual void setConvertCMYKImagesToRGB(bool on) = 0;
    virtual void setColorImageCompression(eImageCompression compression) = 0;
    virtual void setColorImageDownsampling(eDownsampling method) = 0;
    virtual void setColorImageResolution(float resolution) = 0;
    virtual void setColorJPEGQuality(eJPEGQuality quality) = 0;
    virtual void setColorQFactor(float factor) = 0;
    virtual void setGrayImageCompression(eImageCompression compression) = 0;
    virtual void setGrayImageDownsampling(eDownsampling method) = 0;
    virtual void setGrayImageResolution(float resolution) = 0;
    virtual void setGrayJPEGQuality(eJPEGQuality quality) = 0;
    virtual void setGrayQFactor(float factor) = 0;
    virtual void setMonoImageCompression(eImageCompression compression) = 0;
    virtual void setMonoImageDownsampling(eDownsampling method) = 0;
    virtual void setMonoImageResolution(float resolution) = 0;

    // the job
    virtual void setPrologue(const shared_ptr<DIZ::IInputStream>& stream) = 0;
    virtual void setEpilogue(const shared_ptr<DIZ::IInputStream>& stream) = 0;
    virtual void setOPI(bool on) = 0;
    virtual void setEngineOptimizations(bool on) = 0;
    virtual void setRunPJLProcset(bool on) = 0;
    virtual void setRunPrologueProcset(bool on) = 0;
    virtual void setCommentHandler(IDistillerCommentHandler* handler) = 0;

    // fonts
    virtual void setSubsetFonts(bool on) = 0;
    virtual void setEmbedFonts(bool on) = 0;
    virtual void setEmbedBase14Fonts(bool on) = 0;
    virtual void setEmbedDiskBasedCIDFonts(bool on) = 0;
    virtual void setFontDevice(const CEDLString& folder) = 0;
    virtual void setResourceDevice(const CEDLString& folder) = 0;
    virtual void setDefaultPanoseStyle(const CEDLString& digits) = 0;
    // Each line of the stream has a font's name, a tab and 24 hexadecimal digits. Empty lines and those that begin with
    // '#' are passed over.
    virtual void setPanoseStream(const shared_ptr<DIZ::IInputStream>& stream) = 0;

    // Appends the names of the fonts in a file; with an empty path, of those that were added.
    virtual void getFontNames(const CEDLString& path, std::vector<CEDLString>& names) = 0;
    // Takes TrueType and OpenType files, collections and PFB files. If a font or resource folder is set, they are
    // installed there for good.
    virtual void addFonts(const std::vector<CEDLString>& paths) = 0;
    void addFont(const CEDLString& path) { addFonts({path}); }
    virtual void removeFont(const CEDLString& name) = 0;
};

} // namespace DrunVexa
