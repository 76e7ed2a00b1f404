// The settings of the renderer transform, and their setters.
#pragma once

#include "controller/text/edlstring.h"
#include "dom/paint/domcolorspace.h"
#include "drunvexa/halftones.h"

#include <bitset>
#include <memory>
#include <mutex>

namespace DrunVexa {

using DIZ::shared_ptr;

using RenderNodeCallback = bool (*)(void* context, const shared_ptr<DIZ::IDOMNode>& node);
// Callers set the flag of this number to ask for a node to be rendered.
constexpr uint32_t nodeFlagRender = 8;

// Each field is explained at its setter.
struct CRenderSettings {
    bool renderFlaggedNodes = false, flattenTransparency = false, flattenBlendModes = false;
    bool flattenTransparencyGroups = false, flattenOpacityMasks = false, flattenOnBlendSpaceMismatch = false;
    bool renderMaskedImages = false;
    std::bitset<DIZ::eNullBrush + 1> alwaysRenderBrushType, neverRenderBrushType;
    bool renderRadialFocusOutside = false, renderUnconvertibleRadialShadings = false;
    bool renderUnconvertibleTilingPatterns = false;
    double maxVisualBrushSize = 0;
    bool renderSimulatedStyles = false, renderType3Text = false;
    bool renderRestrictedFonts = false, renderNoSubsetFonts = false, renderNonEditableFonts = false;
    RenderNodeCallback renderNodeCallback = nullptr;
    void* renderNodeCallbackData = nullptr;
    bool keepsText = false, probingMode = false;

    uint32_t resolution = 300, secondResolution = 300;
    bool smoothEdges = false, solidHairlines = false;
    shared_ptr<DIZ::IDOMColorSpace> targetColorSpace;
    bool grayscaleOutput = false;
    std::shared_ptr<const IHalftone> halftone = std::make_shared<CSpotHalftone>();
    bool inkHandling = true, keepAllSpotInks = false, mergeAllSpotInks = false;
    std::vector<DIZ::CEDLString> spotInksToKeep, spotInksToMerge;
    bool trueTypeNotDef = true;
    bool restrictToAffectedAreas = false;
    float workAreaRatio = 0;
    uint64_t maxBandPixels = 125'000'000;
    bool useThreadPool = true;

    bool vectorFragments = false;
    uint32_t fragmentResolution = 1200, maxFragmentsPerSquareInch = 100;
    bool keepFragmentBrushMatrix = true;

    uint64_t imageCacheBytes = 0, imageBrushCacheBytes = 0;
    uint32_t nodeCacheCount = 0, formCacheCount = 0;
    uint64_t fingerprint = 0; // another after every change
};

// Any thread may call the setters, even while the transform runs: each call of the transform works on a copy of the
// settings. A refused argument throws errBadArguments and changes nothing.
class CRendererConfiguration {
public:
    using Names = std::vector<DIZ::CEDLString>;

    CRenderSettings getSettings() const;
    uint32_t getResolution() const { return getSettings().resolution; }

    // ----- What is rendered. By default nothing is.

    void setRenderFlaggedNodes(bool on) { set(&CRenderSettings::renderFlaggedNodes, on); }
    // Afterwards the content has no opacity, blend mode, mask or transparency group.
    void setFlattenTransparency(bool on) { set(&CRenderSettings::flattenTransparency, on); }
    // Flattens transparency only on pages that blend in another colour space than the target.
    void setFlattenOnBlendSpaceMismatch(bool on) { set(&CRenderSettings::flattenOnBlendSpaceMismatch, on); }
    void setFlattenBlendModes(bool on) { set(&CRenderSettings::flattenBlendModes, on); }
    // Renders groups that knock out, that are isolated and transparent, or that blend in another space than sRGB.
    void setFlattenTransparencyGroups(bool on) { set(&CRenderSettings::flattenTransparencyGroups, on); }
    void setFlattenOpacityMasks(bool on) { set(&CRenderSettings::flattenOpacityMasks, on); }
    // Renders images that have a mask channel.
    void setRenderMaskedImages(bool on) { set(&CRenderSettings::renderMaskedImages, on); }
    // These choose by the type of a brush. The content of a brush that is never rendered isn't examined.
    void setAlwaysRenderBrushType(DIZ::eBrushType type, bool on);
    void setNeverRenderBrushType(DIZ::eBrushType type, bool on);
    // Renders radial gradients whose origin lies outside their ellipse.
    void setRenderRadialFocusOutside(bool on) { set(&CRenderSettings::renderRadialFocusOutside, on); }
    // These render the radial shadings that no radial gradient can express, and the tiling patterns that no visual
    // brush can.
    void setRenderUnconvertibleRadialShadings(bool on) { set(&CRenderSettings::renderUnconvertibleRadialShadings, on); }
    void setRenderUnconvertibleTilingPatterns(bool on) { set(&CRenderSettings::renderUnconvertibleTilingPatterns, on); }
    // Renders tiled visual brushes whose viewport is wider or taller than this. 0 means no limit, and a negative size
    // throws errUndefined.
    void setMaxVisualBrushSize(double size);
    void setRenderSimulatedStyles(bool on) { set(&CRenderSettings::renderSimulatedStyles, on); }
    void setRenderType3Text(bool on) { set(&CRenderSettings::renderType3Text, on); }
    // These render text in fonts whose licence forbids embedding, subsetting, or embedding for editing.
    void setRenderRestrictedFonts(bool on) { set(&CRenderSettings::renderRestrictedFonts, on); }
    void setRenderNoSubsetFonts(bool on) { set(&CRenderSettings::renderNoSubsetFonts, on); }
    void setRenderNonEditableFonts(bool on) { set(&CRenderSettings::renderNonEditableFonts, on); }
    // The callback is asked about every node that isn't rendered anyway. It may be null.
    void setRenderNodeCallback(RenderNodeCallback callback, void* context);
    // Leaves the text of what is rendered behind as invisible runs, so that it can be found. By default it is lost.
    void setKeepsText(bool on) { set(&CRenderSettings::keepsText, on); }
    // In probing mode nothing is rendered; the transform only sets "HadTransparency".
    void setProbingMode(bool on) { set(&CRenderSettings::probingMode, on); }

    // ----- How it is rendered

    // The default is 300 dots per inch, across the page and down.
    void setResolution(uint32_t resolution);
    // Sets the resolution down the page alone. Call it after setResolution.
    void setSecondResolution(uint32_t resolution);
    // Makes the pictures anti-aliased, for documents that are read on screens. Otherwise a pixel that a mark touches is
    // painted whole, which makes fine lines several times as heavy as those that stay beside the picture.
    void setSmoothEdges(bool on) { set(&CRenderSettings::smoothEdges, on); }
    // Gives hairlines the thickness that they have in outputs without hairlines.
    void setSolidHairlines(bool on) { set(&CRenderSettings::solidHairlines, on); }
    // The default is DeviceRGB. The space must not be scRGB, Indexed, DeviceN or Lab.
    void setTargetColorSpace(const shared_ptr<DIZ::IDOMColorSpace>& space);
    void setTargetICCProfile(const shared_ptr<DIZ::IDOMICCProfile>& profile);
    void setTargetToDefaultCMYK();
    // Makes the pictures halftoned, in a gray space and without spot inks. The setters for spot inks then throw
    // errUndefined.
    void setGrayscaleOutput(bool on);
    void setSpotHalftone(float frequency, bool fullResolutionForImageFlattening);
    void setThresholdHalftone(int32_t width, int32_t height, const std::vector<uint8_t>& thresholds);
    // Inks that are kept get a channel of their own in the pictures. Those that are merged are drawn as inks, too, and
    // then mixed into a target of four components. The others are drawn in their alternate colours.
    void setSpotInksToKeep(const Names& names) { setForSpots(&CRenderSettings::spotInksToKeep, names); }
    void setKeepAllSpotInks(bool on) { setForSpots(&CRenderSettings::keepAllSpotInks, on); }
    void setSpotInksToMerge(const Names& names) { setForSpots(&CRenderSettings::spotInksToMerge, names); }
    void setMergeAllSpotInks(bool on) { setForSpots(&CRenderSettings::mergeAllSpotInks, on); }
    // When ink handling is off, no ink is kept or merged.
    void setInkHandling(bool on);
    void setTrueTypeNotDef(bool show) { set(&CRenderSettings::trueTypeNotDef, show); }
    // Pictures are masked to the shapes of the chosen nodes.
    void setRestrictToAffectedAreas(bool on) { set(&CRenderSettings::restrictToAffectedAreas, on); }
    // When the pictures cover more than this share of the page, they become one. With 0 they never do.
    void setWorkAreaRatio(float ratio) { set(&CRenderSettings::workAreaRatio, ratio); }
    // Larger pictures are made in strips. 0 means no limit.
    void setMaxBandPixels(uint64_t pixels) { set(&CRenderSettings::maxBandPixels, pixels); }
    void setUseThreadPool(bool on) { set(&CRenderSettings::useThreadPool, on); }

    // Turns areas of plain colour into filled outlines (fragments) instead of pixels.
    void setVectorFragments(bool on) { set(&CRenderSettings::vectorFragments, on); }
    // Sets how exact the outlines of fragments are, in dots per inch.
    void setFragmentResolution(uint32_t resolution);
    // Where there would be more fragments than this, a picture is made after all. 0 means no limit.
    void setMaxFragmentsPerSquareInch(uint32_t count) { set(&CRenderSettings::maxFragmentsPerSquareInch, count); }
    // A fragment over an image gets a picture with the image's own samples, placed by the image's matrix. This is the
    // default; otherwise its picture has the pixels of the page.
    void setKeepFragmentBrushMatrix(bool on) { set(&CRenderSettings::keepFragmentBrushMatrix, on); }

    // These size the caches for content that comes again, which are off by default: pictures of areas, whole areas of
    // fragments, the pictures of fragments over images, and the colours of all other fragments.
    void setImageCacheSize(uint32_t megabytes);
    void setNodeCacheCount(uint32_t count);
    void setImageBrushCacheSize(uint32_t megabytes);
    void setFormCacheCount(uint32_t count);

protected:
    CRendererConfiguration() = default;
    ~CRendererConfiguration() = default;
    virtual DIZ::IEDLClassFactory* getClassFactory() const = 0;
    virtual void cacheSizesChanged() = 0;

private:
    template<class T> void set(T CRenderSettings::*setting, const std::type_identity_t<T>& value) {
        const std::lock_guard lock(m_lock);
        m_settings.*setting = value;
        ++m_settings.fingerprint;
    }
    template<class T> void setForSpots(T CRenderSettings::*setting, const T& value) {
        const std::lock_guard lock(m_lock);
        refuseUnderGrayscale();
        set(setting, value);
    }
    void refuseUnderGrayscale() const;
    void setBrushType(std::bitset<DIZ::eNullBrush + 1> CRenderSettings::*table, DIZ::eBrushType type, bool on);

    mutable std::recursive_mutex m_lock; // guards the settings
    CRenderSettings m_settings;
};

} // namespace DrunVexa
