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
// The bit of a node's flags by which callers ask for it to be rendered.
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
    bool probingMode = false;

    uint32_t resolution = 300;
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

    uint64_t imageCacheBytes = 0;
    uint32_t nodeCacheCount = 0;
    uint64_t fingerprint = 0; // another after every change
};

// Callable from any thread, also while the transform runs: each of its calls works on a copy. A refused argument is
// errBadArguments and changes nothing.
class CRendererConfiguration {
public:
    using Names = std::vector<DIZ::CEDLString>;

    CRenderSettings getSettings() const;
    uint32_t getResolution() const { return getSettings().resolution; }

    // ----- What is rendered: at first nothing.

    void setRenderFlaggedNodes(bool on) { set(&CRenderSettings::renderFlaggedNodes, on); }
    // Afterwards the content has no opacity, blend mode, mask or transparency group.
    void setFlattenTransparency(bool on) { set(&CRenderSettings::flattenTransparency, on); }
    // The same, but only for pages that blend in another space than the target.
    void setFlattenOnBlendSpaceMismatch(bool on) { set(&CRenderSettings::flattenOnBlendSpaceMismatch, on); }
    void setFlattenBlendModes(bool on) { set(&CRenderSettings::flattenBlendModes, on); }
    // Groups that knock out, are isolated and transparent, or blend in another space than sRGB.
    void setFlattenTransparencyGroups(bool on) { set(&CRenderSettings::flattenTransparencyGroups, on); }
    void setFlattenOpacityMasks(bool on) { set(&CRenderSettings::flattenOpacityMasks, on); }
    // Images with a mask channel.
    void setRenderMaskedImages(bool on) { set(&CRenderSettings::renderMaskedImages, on); }
    // By eBrushType. A brush that is never rendered isn't examined.
    void setAlwaysRenderBrushType(DIZ::eBrushType type, bool on);
    void setNeverRenderBrushType(DIZ::eBrushType type, bool on);
    // Radial gradients whose origin lies outside their ellipse.
    void setRenderRadialFocusOutside(bool on) { set(&CRenderSettings::renderRadialFocusOutside, on); }
    // Those for which there is no radial gradient, or no visual brush.
    void setRenderUnconvertibleRadialShadings(bool on) { set(&CRenderSettings::renderUnconvertibleRadialShadings, on); }
    void setRenderUnconvertibleTilingPatterns(bool on) { set(&CRenderSettings::renderUnconvertibleTilingPatterns, on); }
    // Visual brushes with a wider or taller viewport. 0: no limit; negative is errUndefined.
    void setMaxVisualBrushSize(double size);
    void setRenderSimulatedStyles(bool on) { set(&CRenderSettings::renderSimulatedStyles, on); }
    void setRenderType3Text(bool on) { set(&CRenderSettings::renderType3Text, on); }
    // Text in fonts that may not be embedded, not be subset, or not be embedded for editing.
    void setRenderRestrictedFonts(bool on) { set(&CRenderSettings::renderRestrictedFonts, on); }
    void setRenderNoSubsetFonts(bool on) { set(&CRenderSettings::renderNoSubsetFonts, on); }
    void setRenderNonEditableFonts(bool on) { set(&CRenderSettings::renderNonEditableFonts, on); }
    // Is asked about every node that isn't rendered anyway. Null: none.
    void setRenderNodeCallback(RenderNodeCallback callback, void* context);
    // Nothing is rendered; the transform only notes "HadTransparency".
    void setProbingMode(bool on) { set(&CRenderSettings::probingMode, on); }

    // ----- How

    // 300 dots per inch at first.
    void setResolution(uint32_t resolution);
    // DeviceRGB at first. Not scRGB, Indexed, DeviceN or Lab.
    void setTargetColorSpace(const shared_ptr<DIZ::IDOMColorSpace>& space);
    void setTargetICCProfile(const shared_ptr<DIZ::IDOMICCProfile>& profile);
    void setTargetToDefaultCMYK();
    // Pictures are halftoned, in a gray space and without spots; the setters for spots are errUndefined then.
    void setGrayscaleOutput(bool on);
    void setSpotHalftone(float frequency, bool fullResolutionForImageFlattening);
    void setThresholdHalftone(int32_t width, int32_t height, const std::vector<uint8_t>& thresholds);
    // Inks that are kept get a channel of their own in the pictures. Those that are merged are drawn as inks, too, and
    // then mixed into a target of four components. The others are drawn in their alternate colours.
    void setSpotInksToKeep(const Names& names) { setForSpots(&CRenderSettings::spotInksToKeep, names); }
    void setKeepAllSpotInks(bool on) { setForSpots(&CRenderSettings::keepAllSpotInks, on); }
    void setSpotInksToMerge(const Names& names) { setForSpots(&CRenderSettings::spotInksToMerge, names); }
    void setMergeAllSpotInks(bool on) { setForSpots(&CRenderSettings::mergeAllSpotInks, on); }
    // Off: no ink is kept or merged.
    void setInkHandling(bool on);
    void setTrueTypeNotDef(bool show) { set(&CRenderSettings::trueTypeNotDef, show); }
    // Pictures are masked to the shapes of the chosen nodes.
    void setRestrictToAffectedAreas(bool on) { set(&CRenderSettings::restrictToAffectedAreas, on); }
    // When the pictures cover more than this share of the page, they become one. 0: never.
    void setWorkAreaRatio(float ratio) { set(&CRenderSettings::workAreaRatio, ratio); }
    // Larger pictures come in strips. 0: no limit.
    void setMaxBandPixels(uint64_t pixels) { set(&CRenderSettings::maxBandPixels, pixels); }
    void setUseThreadPool(bool on) { set(&CRenderSettings::useThreadPool, on); }

    // Areas of plain colour become filled outlines instead of pixels ...
    void setVectorFragments(bool on) { set(&CRenderSettings::vectorFragments, on); }
    // ... that are this exact ...
    void setFragmentResolution(uint32_t resolution);
    // ... unless there are more of them than this. 0: no limit.
    void setMaxFragmentsPerSquareInch(uint32_t count) { set(&CRenderSettings::maxFragmentsPerSquareInch, count); }

    // Results that are kept for content that comes again: pictures, and whole areas of fragments.
    // None at first.
    void setImageCacheSize(uint32_t megabytes);
    void setNodeCacheCount(uint32_t count);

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
