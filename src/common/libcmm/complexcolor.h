// Indexed and DeviceN colours, which have no profile, brought to spaces that the colour manager knows.
#pragma once

#include "common/libcmm/colormanager.h"
#include "dom/paint/domdevicen.h"
#include "dom/resources/domimagefilter.h"

namespace DIZ {

// Takes DeviceN colours to four process channels and the spot colours that stay. Process colorants may go through a
// chain of conversions on the way; spots whose process colour is known are mixed in; "None" is left out. For several
// threads once it is made.
class CComplexColorConverter {
public:
    // Settings: a null conversion space, allowed for the last, is the DeviceN space's alternate. preserveBlack: the
    // first conversion keeps pure black pure.
    CComplexColorConverter(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpaceDeviceN>& space,
                           const IDOMImageSpotMergerFilter::Data& settings, bool preserveBlack = false);

    // False: every colour would stay as it is; the functions below then throw.
    bool needsProcessing() const { return m_needsProcessing; }
    bool hasTargetSpace() const { return bool(m_targetSpace); } // false: no ink is left
    shared_ptr<IDOMColorSpace> getTargetSpace() const;

    shared_ptr<IDOMColor> convertColor(const shared_ptr<IDOMColor>& color) const;
    // As many values as the spaces have components.
    void convertValues(const float* in, float* out) const;
    // 8-bit pixels; an extra channel is carried over.
    void convertPixels(uint32_t count, const uint8_t* in, uint8_t* out, bool hasExtraChannel) const;

private:
    using Conversion = IDOMImageSpotMergerFilter::CProcessConversion;
    using Names = CEDLVector<CEDLString>;

    Names chooseProcessSpace(const shared_ptr<IDOMColorSpaceDeviceN>& space, const shared_ptr<IDOMColorSpace>& given);
    void setConversions(const shared_ptr<IDOMColorSpaceDeviceN>& space, const CEDLVector<Conversion>& conversions);
    void checkUse() const;
    void convertProcess(uint32_t count, float* values, bool preserveBlack) const;
    void mix(const float* tints, const float* process, float* out) const;

    static constexpr uint32_t processChannels = 4;
    static constexpr uint32_t maxComponents = IDOMColorSpaceDeviceN::maxColorants + processChannels;
    struct Input {
        int32_t output = -1;       // the channel of a spot that stays
        CEDLVector<float> process; // what a full tint of a mixed spot is
    };

    IEDLClassFactory* m_factory;
    shared_ptr<IColorManager> m_manager;
    bool m_needsProcessing = false, m_preserveBlack;
    bool m_hasProcessInput = false;
    shared_ptr<IDOMColorSpace> m_processSpace, m_finalSpace, m_targetSpace;
    CEDLVector<Conversion> m_conversions;
    CEDLVector<int32_t> m_processInputs; // for each process channel that is left; -1: none
    CEDLVector<Input> m_inputs;
};

// The colour in the DeviceN space's alternate, or the Indexed space's base, and on until it is neither. Null when all
// colorants are "None". Other colours stay.
shared_ptr<IDOMColor> simplifyComplexColor(IEDLClassFactory* factory, const shared_ptr<IDOMColor>& color);
// An Indexed colour in its base space; others stay.
shared_ptr<IDOMColor> deindexColor(IEDLClassFactory* factory, const shared_ptr<IDOMColor>& color);

// DeviceN of nothing but "None", or Indexed over such a space.
bool isAllNoneColorSpace(const shared_ptr<IDOMColorSpace>& space);
// Whether a colorant beside "None" leaves no trace.
bool deviceNHasIneffectiveColorant(const shared_ptr<IDOMColorSpaceDeviceN>& space);

// Nothing but black ink, or no light at all.
bool isPureBlack(IEDLClassFactory* factory, const shared_ptr<IDOMColor>& color);
// Takes a pure black colour to the step's space so that it stays on the black channel; false, and nothing changed, for
// other colours and spaces.
bool preserveBlack(IEDLClassFactory* factory, shared_ptr<IDOMColor>& color,
                   const IDOMImageSpotMergerFilter::CProcessConversion& step);

// A colorant at its full tint, by its own definition or else by the space's.
shared_ptr<IDOMColor> getFullTint(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpaceDeviceN>& space,
                                  uint8_t index);
// The DeviceN spaces that a tree paints with, in the order they come.
CEDLVector<shared_ptr<IDOMColorSpaceDeviceN>> findSpotColors(IEDLClassFactory* factory,
                                                             const shared_ptr<IDOMNode>& root);
// The process space's colorants and the named spots, which look as they do in the tree.
shared_ptr<IDOMColorSpaceDeviceN> createProcessAndSpotColorSpace(IEDLClassFactory* factory,
                                                                 const shared_ptr<IDOMColorSpace>& processSpace,
                                                                 const CEDLVector<CEDLString>& spots,
                                                                 const shared_ptr<IDOMNode>& root);

} // namespace DIZ
