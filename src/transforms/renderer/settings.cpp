/*
 * Validates renderer options and stores them in one shared settings object that getSettings hands
 * out by value. Setters check their arguments first, then store through set, and those that touch
 * several fields or depend on a current value hold m_lock across the whole sequence. Some options
 * affect others: the main resolution overwrites the second one, and grayscale output resets ink
 * options and may replace the target color space. The cache setters also call cacheSizesChanged
 * once the new limit is stored.
 */
#include "transforms/renderer/settings.h"

#include "common/libcmm/colormanager.h"
#include "common/support/simplecolor.h"
#include "controller/edlerror.h"
#include "dom/domrecord.h"
#include "dom/resources/domiccprofile.h"

using namespace DIZ;

namespace DrunVexa {

CRenderSettings CRendererConfiguration::getSettings() const {
    const std::lock_guard lock(m_lock);
    return m_settings;
}

// The member pointer picks the always or never table, so both share this code; setting a bit in
// one leaves the other untouched.
void CRendererConfiguration::setBrushType(std::bitset<eNullBrush + 1> CRenderSettings::*table, eBrushType type,
                                          bool on) {
    // The bound is inclusive because the bitset has eNullBrush + 1 bits.
    requireArgument(size_t(type) <= eNullBrush);
    // Covers reading the table, changing the copy and storing it; otherwise two threads switching
    // different brush types could lose one change.
    const std::lock_guard lock(m_lock);
    set(table, std::bitset(m_settings.*table).set(size_t(type), on));
}

void CRendererConfiguration::setAlwaysRenderBrushType(eBrushType type, bool on) {
    setBrushType(&CRenderSettings::alwaysRenderBrushType, type, on);
}

void CRendererConfiguration::setNeverRenderBrushType(eBrushType type, bool on) {
    setBrushType(&CRenderSettings::neverRenderBrushType, type, on);
}

void CRendererConfiguration::setMaxVisualBrushSize(double size) {
    // Written as a negation so that NaN, which fails every comparison, is rejected too; zero is
    // accepted.
    if (!(size >= 0))
        throwError(errUndefined);
    set(&CRenderSettings::maxVisualBrushSize, size);
}

void CRendererConfiguration::setRenderNodeCallback(RenderNodeCallback callback, void* context) {
    // Keeps callback and context paired: getSettings takes the same lock and can't copy a new
    // callback with an old context.
    const std::lock_guard lock(m_lock);
    set(&CRenderSettings::renderNodeCallback, callback);
    set(&CRenderSettings::renderNodeCallbackData, context);
}

// Call this before setSecondResolution: setting second to 150 and then this to 300 leaves both at
// 300.
void CRendererConfiguration::setResolution(uint32_t resolution) {
    requireArgument(resolution > 0);
    const std::lock_guard lock(m_lock);
    set(&CRenderSettings::resolution, resolution);
    set(&CRenderSettings::secondResolution, resolution);
}

void CRendererConfiguration::setSecondResolution(uint32_t resolution) {
    requireArgument(resolution > 0);
    set(&CRenderSettings::secondResolution, resolution);
}

void CRendererConfiguration::setFragmentResolution(uint32_t resolution) {
    requireArgument(resolution > 0);
    set(&CRenderSettings::fragmentResolution, resolution);
}

void CRendererConfiguration::setTargetColorSpace(const shared_ptr<IDOMColorSpace>& space) {
    // The null test must come first, since the later tests dereference the space.
    requireArgument(space && isSimpleColorSpace(*space) && space->getColorSpaceType() != eColorSpacescRGB);
    set(&CRenderSettings::targetColorSpace, space);
}

void CRendererConfiguration::setTargetICCProfile(const shared_ptr<IDOMICCProfile>& profile) {
    requireArgument(bool(profile));
    setTargetColorSpace(IDOMColorSpaceICCBased::create(getClassFactory(), profile));
}

void CRendererConfiguration::setTargetToDefaultCMYK() {
    setTargetICCProfile(IColorManager::create(getClassFactory())->getDefaultCMYKProfile());
}

void CRendererConfiguration::setGrayscaleOutput(bool on) {
    const std::lock_guard lock(m_lock);
    set(&CRenderSettings::grayscaleOutput, on);
    // Switching off restores nothing: cleared spot inks, ink handling and a replaced color space
    // stay as they are.
    if (!on)
        return;
    m_settings.spotInksToKeep.clear();
    m_settings.inkHandling = false;
    const eColorSpaceType kind = m_settings.targetColorSpace->getColorSpaceType();
    // A target that is already gray is kept, including its own parameters.
    if (kind != eColorSpacesGray && kind != eColorSpaceDeviceGray)
        setTargetColorSpace(IDOMColorSpacesGray::create(getClassFactory()));
}

void CRendererConfiguration::setSpotHalftone(float frequency, bool fullResolutionForImageFlattening) {
    requireArgument(frequency > 0);
    const auto halftone = std::make_shared<CSpotHalftone>();
    halftone->frequency = frequency;
    halftone->fullResolutionForImageFlattening = fullResolutionForImageFlattening;
    set(&CRenderSettings::halftone, halftone);
}

void CRendererConfiguration::setThresholdHalftone(int32_t width, int32_t height,
                                                  const std::vector<uint8_t>& thresholds) {
    // The product is taken in 64 bits: 65536 x 65536 would wrap to 0 in 32 bits and match an empty
    // table.
    requireArgument(width > 0 && height > 0 && thresholds.size() == uint64_t(width) * uint64_t(height) &&
                    thresholds.size() <= 65535);
    const auto halftone = std::make_shared<CThresholdArrayHalftone>();
    halftone->width = uint32_t(width);
    halftone->height = uint32_t(height);
    halftone->thresholds = thresholds;
    set(&CRenderSettings::halftone, halftone);
}

// Reads m_settings without locking, so the caller must hold m_lock.
void CRendererConfiguration::refuseUnderGrayscale() const {
    if (m_settings.grayscaleOutput)
        throwError(errUndefined);
}

void CRendererConfiguration::setInkHandling(bool on) {
    const std::lock_guard lock(m_lock);
    // Only enabling conflicts with grayscale; disabling is accepted in either mode.
    if (on)
        refuseUnderGrayscale();
    set(&CRenderSettings::inkHandling, on);
}

// Widening before the shift matters: 4096 megabytes becomes 4294967296 bytes, which 32 bits can't
// hold.
void CRendererConfiguration::setImageCacheSize(uint32_t megabytes) {
    set(&CRenderSettings::imageCacheBytes, uint64_t(megabytes) << 20);
    cacheSizesChanged();
}

void CRendererConfiguration::setNodeCacheCount(uint32_t count) {
    set(&CRenderSettings::nodeCacheCount, count);
    cacheSizesChanged();
}

void CRendererConfiguration::setImageBrushCacheSize(uint32_t megabytes) {
    set(&CRenderSettings::imageBrushCacheBytes, uint64_t(megabytes) << 20);
    cacheSizesChanged();
}

void CRendererConfiguration::setFormCacheCount(uint32_t count) {
    set(&CRenderSettings::formCacheCount, count);
    cacheSizesChanged();
}

} // namespace DrunVexa
