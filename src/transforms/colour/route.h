// The colour converter's decisions: which way the colours of a space take to the target.
#pragma once

#include "transforms/colour/colourconverter.h"

#include "common/libcmm/complexcolor.h"
#include "controller/values/edlcache.h"

#include <bitset>
#include <optional>

namespace DrunVexa {

// The setters of IColorConverterTransform explain these fields.
struct CColorConversionSettings {
    shared_ptr<DIZ::IDOMColorSpace> targetColorSpace;
    std::optional<DIZ::eRenderingIntent> renderingIntent;
    bool useNodeRenderingIntent = true;
    bool preserveBlackText = false, preserveBlackGraphics = false;
    std::bitset<DIZ::eColorSpaceDeviceCMY + 1> convertKind{~0ull};
    std::bitset<32> convertICCComponents{~0ull}; // bit 0: one component
    uint16_t maxICCVersion = 0;
    bool useGroupColorSpaces = true;
    bool leaveDeviceColor = false, deviceTargetByComponents = false;
    bool keepEquivalentIndexedBase = false, forceIndexedConversion = false;
    bool checkDeviceNAlternate = false, checkDeviceNColorants = true, preserveDeviceN = false;
    bool convertSoftMasks = true;
    bool processSpotColors = false, useSpotColorantList = false, whiteForRemovedSpots = false;
    IColorConverterTransform::Colorants spotColorants;
    IColorConverterTransform::Names retainSpotNames, dropSpotNames;
    bool skipRenderedNodes = false;
    bool keepOverprintMode = true;
    bool cacheConvertedImages = true;

    bool changesSpots() const { return processSpotColors || useSpotColorantList || !dropSpotNames.empty(); }
    bool handlesSpots() const { return changesSpots() || !retainSpotNames.empty(); }
};

// A step is a space that colours go through, with the settings for the conversion out of it. The steps of nested groups
// form a chain that ends with the target.
struct CConversionStep {
    CConversionStep(const shared_ptr<DIZ::IDOMColorSpace>& space, DIZ::eRenderingIntent intent,
                    DIZ::eBlackPointCompensation compensation, const CConversionStep* next);

    shared_ptr<DIZ::IDOMColorSpace> colorSpace;
    DIZ::eRenderingIntent renderingIntent;
    DIZ::eBlackPointCompensation blackPointCompensation;
    const CConversionStep* next; // The target has none, so this is null there.
    uint64_t hash;               // This is the hash of the step and all that follow.
};

// Holds the spot inks of a page, with their colours in the target space.
struct CPageColorants {
    IColorConverterTransform::Colorants list;
    uint64_t hash = 0;
};

// Holds what the walk knows about the node whose colours are converted. All that it points to lives further up the
// walk.
struct CConversionContext {
    enum eKind : int32_t { eOther, eText, eGraphics };

    const CConversionStep* steps = nullptr;
    const CPageColorants* pageColorants = nullptr; // With null, each space tells of its own inks.
    eKind kind = eOther;
    bool strokesText = false; // The path that comes is the pen of a char path group.
    bool fillOverprint = false, strokeOverprint = false;
    bool staysGray = false;  // DeviceGray isn't converted.
    bool modified = false;   // One of the node's inks has changed.
    uint32_t keptPlates = 0; // This many were named and are now given as an amount of the same ink.
};

class CColorRouter {
public:
    using Space = shared_ptr<DIZ::IDOMColorSpace>;
    // A hop is one conversion into a colour space.
    struct CHop : DIZ::IDOMImageSpotMergerFilter::CProcessConversion {
        bool isFirstStep = false;
        bool keepsValues = false; // The colours are relabelled, not converted.
    };
    // Describes what the spot handling makes of a DeviceN space.
    struct CSpotRoute {
        DIZ::IDOMImageSpotMergerFilter::Data settings;
        DIZ::CComplexColorConverter converter;
    };

    CColorRouter(DIZ::IEDLClassFactory* factory, const CColorConversionSettings& settings)
        : m_factory(factory), m_settings(settings) {}

    DIZ::IEDLClassFactory* getFactory() const { return m_factory; }
    const CColorConversionSettings& getSettings() const { return m_settings; }
    // Every state that is passed to the router must carry a context as its note.
    static CConversionContext& getContext(const CTransformState& state) {
        return *state.note.get<CConversionContext>();
    }

    bool needsConversion(const Space& space) const;
    // Returns no hops when the colours stay as they are.
    std::vector<CHop> findHops(const Space& source, const CTransformState& state) const;
    // Tells whether relabelling gives the same colours as converting.
    bool isEquivalent(const Space& source, const CHop& hop) const;
    // Tells whether samples of 8 bits change by one level at most. The usual profiles of sRGB differ by less, and a
    // photograph would lose more if it were compressed again.
    bool keepsLevels(const Space& source, const CHop& hop) const;
    // Tells whether the hop only turns each gray into three equal levels of red, green and blue.
    bool repeatsGrays(const Space& source, const CHop& hop) const;
    bool paintsNothing(const Space& space) const {
        return !m_settings.preserveDeviceN && DIZ::isAllNoneColorSpace(space);
    }

    // Returns null unless the space is DeviceN, or Indexed over DeviceN, and its inks are known well enough to be
    // handled.
    std::unique_ptr<CSpotRoute> findSpotRoute(const Space& space, const CTransformState& state,
                                              bool preserveBlack = false) const;
    // Tells whether a mark that has lost all its inks is painted white. Otherwise it paints nothing.
    bool knocksOut(const CTransformState& state) const;
    CPageColorants findPageColorants(const shared_ptr<DIZ::IDOMNode>& node) const;

private:
    enum eQuestion : uint8_t { eIsEquivalent, eKeepsLevels };
    template<class F> bool remember(const Space& source, const CHop& hop, eQuestion question, F&& find) const;
    DIZ::eRenderingIntent getIntent(const DIZ::IDOMColorSpace& space, const CTransformState& state) const;
    Space resolveStepTarget(const Space& source, const CConversionStep& step, const CHop& hop) const;
    Space retargetDeviceN(const shared_ptr<DIZ::IDOMColorSpaceDeviceN>& space, const Space& target,
                          const CHop& hop) const;

    DIZ::IEDLClassFactory* const m_factory;
    const CColorConversionSettings& m_settings;
    // Equivalences are cached because finding one means converting a grid of samples.
    mutable DIZ::CEDLCache<bool> m_equivalences{0, 1000};
    // Pages paint thousands of tints in one space.
    mutable DIZ::CEDLCache<Space> m_retargeted{0, 100};
};

// Returns the base of an Indexed space, and any other space itself.
shared_ptr<DIZ::IDOMColorSpace> getBaseOf(const shared_ptr<DIZ::IDOMColorSpace>& space);
inline bool isDeviceN(const shared_ptr<DIZ::IDOMColorSpace>& space) {
    return space->getColorSpaceType() == DIZ::eColorSpaceDeviceN;
}

// Each of these returns its argument when nothing has to change, and null when nothing is to be painted.
shared_ptr<DIZ::IDOMColor> convertColor(const CColorRouter& router, const shared_ptr<DIZ::IDOMColor>& color,
                                        const CTransformState& state);
shared_ptr<DIZ::IDOMImage> convertImage(const CColorRouter& router, DIZ::ISession& session,
                                        const shared_ptr<DIZ::IDOMImage>& image,
                                        const shared_ptr<DIZ::IDOMColorSpace>& space, const CTransformState& state);
// Tells whether the converter has made this image by merging spot inks into others.
bool hasMergedSpots(const shared_ptr<DIZ::IDOMImage>& image);
shared_ptr<DIZ::IDOMBrush> convertShadingBrush(const CColorRouter& router,
                                               const shared_ptr<DIZ::IDOMShadingPatternBrush>& brush,
                                               const CTransformState& state);

} // namespace DrunVexa
