// The PDF output: its options, and the ways to set them.
#pragma once

#include "drunvexa/output.h"
#include "drunvexa/pdfoutputsettings.h"

#include <mutex>

namespace DrunVexa {

// Tells what becomes of TrueType fonts whose hinting instructions are invalid.
enum class eTTFInvalidHints : int32_t { allow, error, strip, stripAll };
// Tells how the names of inks are read that are not UTF-8.
enum class eInkNameEncoding : int32_t { automatic, macRoman, windows1252, pdfText, shiftJIS };
// Form fields get a font for this language when their Chinese, Japanese or Korean text doesn't tell which it is.
enum class eFormLanguage : int32_t { japanese, korean, simplifiedChinese, traditionalChinese };

// The start values are those of the preset "Preserve". The masks for error handling have a bit for each rule of the
// standards that is to refuse a document instead of mending it.
struct CPDFOutputOptions : CPDFOutputSettings {
    uint32_t allowedPermissions = 0;
    CEDLString producer; // If this is empty, the SDK's name is written.
    bool incrementalOutput = false;
    uint32_t maxAccumulatedPages = 30; // The fonts of this many pages are merged; with 0 none are.

    std::vector<shared_ptr<IOutputIntent>> outputIntents;
    bool outputIntentsCleared = false; // If true, none is wanted, which PDF/A allows from part 2 on.
    shared_ptr<DIZ::IDOMColorSpace> targetColorSpace;
    bool convertAllColors = false, convertGray = true;
    uint32_t overrideMaximumICCVersionMajor = 0, overrideMaximumICCVersionMinor = 0;

    int32_t renderResolution = 300;
    CDownsampling colorImages, grayImages, monoImages;
    bool downsampleMaskedImages = true, useMaskResolutionForMaskedImages = true;

    eTTFInvalidHints ttfInvalidHints = eTTFInvalidHints::allow;
    eFormLanguage preferredFormLanguage = eFormLanguage::japanese;
    eInkNameEncoding nonUTF8InkNameFallbackEncoding = eInkNameEncoding::automatic;

    uint32_t deviceNErrorHandling = 0, optionalContentErrorHandling = 0;
    uint32_t extendedGraphicsStateErrorHandling = 0, alternateImageErrorHandling = 0;

    bool retainEmbeddedFiles = true, allowOptionalContentUpdateDuringWrite = false, forceMediaBoxOriginZero = false;
    bool validateXMP = true, ignoreXMP = false;
};

// Any thread may call the output. A writer works with the options as they were when it was opened. A refused value
// changes nothing and throws errGeneralConfiguration, unless something else is said.
class IPDFOutput : public IOutput {
public:
    using Options = CPDFOutputOptions;
    using eVersion = ePDFVersion;
    using CPDFRecipientsInfo = DrunVexa::CPDFRecipientsInfo;

    static shared_ptr<IPDFOutput> create(const shared_ptr<IDrunVexa>& root,
                                         const shared_ptr<IProgressMonitor>& monitor = nullptr);

    Options getOptions() const;
    void setPreset(const CEDLString& name) override;
    void setParameter(const CEDLString& key, const CEDLString& value) override;
    void setAllowedPermissions(uint32_t permissions) override { set(&Options::allowedPermissions, permissions); }

    // ----- The file

    void setVersion(eVersion version); // An unknown version throws errUnsupported.
    void setProducer(const CEDLString& producer) { set(&Options::producer, producer); }
    // writeAssembly appends the changes to a copy of the source, where that can be done. Pages that weren't edited then
    // stay as they are, whatever the options for colours, images and fonts say.
    void setIncrementalOutput(bool on) { set(&Options::incrementalOutput, on); }
    void setLinearize(bool on) { set(&Options::linearize, on); }
    void setCompressPages(bool on) { set(&Options::compressPages, on); }
    void setCompressObjects(bool on) { set(&Options::compressObjects, on); }
    // Keys have 40, 128 or 256 bits, but those for recipients not 40. A length of 0 switches encryption off; a file
    // that has recipients all the same, as after a change of the preset, is refused when it is to be written.
    void setEncryption(int32_t keyLength, int32_t permissions, bool encryptMetadata, const CEDLString& ownerPassword,
                       const CEDLString& userPassword);
    void setRecipientsEncryption(int32_t keyLength, const std::vector<CPDFRecipientsInfo>& recipients,
                                 bool encryptMetadata);
    // Only PDF/A and PDF/X leave the attached files out.
    void setRetainEmbeddedFiles(bool on) { set(&Options::retainEmbeddedFiles, on); }
    // Layers that are added to the document while its pages are written reach the file.
    void setAllowOptionalContentUpdateDuringWrite(bool on) { set(&Options::allowOptionalContentUpdateDuringWrite, on); }
    void setIgnoreXMP(bool on) { set(&Options::ignoreXMP, on); }
    // While this is on, as it is at first, the XMP packet keeps only the properties of the usual schemas.
    void setValidateXMP(bool on) { set(&Options::validateXMP, on); }

    // ----- Pages

    void setAutoRotatePages(bool on) { set(&Options::autoRotatePages, on); }
    void setForceEmitPageGroup(bool on) { set(&Options::forceEmitPageGroup, on); }
    void setForceMediaBoxOriginZero(bool on) { set(&Options::forceMediaBoxOriginZero, on); }
    void setRetainClippedContent(bool on) { set(&Options::retainClippedContent, on); }
    // What the chosen version can't express is rasterised at this resolution.
    void setRenderResolution(int32_t resolution) { set(&Options::renderResolution, resolution); }

    // ----- Colour

    // Both forget the output intents that were set. For null the first throws errUndefined, the second errBadArguments.
    void setTargetColorSpace(const shared_ptr<DIZ::IDOMColorSpace>& space);
    void setTargetProfile(const shared_ptr<DIZ::IDOMICCProfile>& profile);
    // Null or an empty list says that no output intent is wanted, which PDF/A allows from part 2 on. Null within a list
    // throws errBadArguments.
    void setOutputIntent(const shared_ptr<IOutputIntent>& intent);
    void setOutputIntents(const std::vector<shared_ptr<IOutputIntent>>& intents);
    void setConvertAllColors(bool on) { set(&Options::convertAllColors, on); }
    void setConvertGray(bool on) { set(&Options::convertGray, on); }
    // Sets the newest version that an ICC profile may have in place of the limit of the PDF version. Version 0.0 brings
    // that limit back.
    void setOverrideMaximumICCVersion(uint32_t major, uint32_t minor);

    // ----- Images

    void setColorImageDownsampling(float resolution, float threshold, eDownsampleMethod method);
    void setGrayImageDownsampling(float resolution, float threshold, eDownsampleMethod method);
    void setMonoImageDownsampling(float resolution, float threshold, eDownsampleMethod method);
    void setDownsampleMaskedImages(bool on) { set(&Options::downsampleMaskedImages, on); }
    void setUseMaskResolutionForMaskedImages(bool on) { set(&Options::useMaskResolutionForMaskedImages, on); }
    void setDilateMaskedImages(bool on) { set(&Options::dilateMaskedImages, on); }
    void setColorImageCompression(ePDFCompression compression);
    void setGrayImageCompression(ePDFCompression compression);
    void setMonoImageCompression(ePDFCompression compression);
    void setRenderedImageCompression(ePDFCompression compression);
    // The quality goes up to 5. This also sets chroma subsampling: on below 4, and off from 4 on.
    void setJPEGQuality(uint8_t quality);
    void setJPEGChromaSubsampling(bool on) { set(&Options::jpegChromaSubsampling, on); }
    void setReencodeImages(bool on) { set(&Options::reencodeImages, on); }

    // ----- Fonts

    void setSubsetFonts(bool on) { set(&Options::subsetFonts, on); }
    // If this is on, fonts that the source hadn't embedded are embedded too.
    void setEmbedFonts(bool on) { set(&Options::embedFonts, on); }
    void setEmbedBase14Fonts(bool on) { set(&Options::embedBase14Fonts, on); }
    void setEmbedIdentityCIDFonts(bool on) { set(&Options::embedIdentityCIDFonts, on); }
    void setAlwaysEmbed(const std::vector<CEDLString>& names) { set(&Options::alwaysEmbed, names); }
    void setNeverEmbed(const std::vector<CEDLString>& names) { set(&Options::neverEmbed, names); }
    void setAllowRestrictedFonts(bool on) { set(&Options::allowRestrictedFonts, on); }
    void setEnableTrueTypeNotdef(bool on) { set(&Options::enableTrueTypeNotdef, on); }
    void setBlockNotdefGlyphs(bool on) { set(&Options::blockNotdefGlyphs, on); }
    void setEmit30CmapSubtableForSymbolicTrueTypeFonts(bool on) {
        set(&Options::emit30CmapSubtableForSymbolicTrueTypeFonts, on);
    }
    void setPreferredFormLanguage(eFormLanguage language);

    // ----- Standards

    void setDeviceNErrorHandling(uint32_t mask) { set(&Options::deviceNErrorHandling, mask); }
    void setOptionalContentErrorHandling(uint32_t mask) { set(&Options::optionalContentErrorHandling, mask); }
    void setExtendedGraphicsStateErrorHandling(uint32_t mask) {
        set(&Options::extendedGraphicsStateErrorHandling, mask);
    }
    void setAlternateImageErrorHandling(uint32_t mask) { set(&Options::alternateImageErrorHandling, mask); }
    void setNonUTF8InkNameFallbackEncoding(eInkNameEncoding encoding) {
        set(&Options::nonUTF8InkNameFallbackEncoding, encoding);
    }

protected:
    explicit IPDFOutput(const shared_ptr<IDrunVexa>& root);

    const shared_ptr<IDrunVexa> m_root;

private:
    template<class T, class Record> void set(T Record::*option, const std::type_identity_t<T>& value) {
        const std::lock_guard lock(m_lock);
        m_options.*option = value;
    }
    void setDownsampling(CDownsampling Options::*kind, const CDownsampling& downsampling);
    void preserveLocked();
    // Both return whether the key is theirs.
    bool setPlainParameterLocked(const CEDLString& key, const CEDLString& value);
    bool setImageParameterLocked(const CEDLString& key, const CEDLString& value);

    // This guards the options. It is recursive because presets and parameters call the setters.
    mutable std::recursive_mutex m_lock;
    Options m_options;
};

} // namespace DrunVexa
