// Conversions of Indexed and DeviceN colours, which have no profile, to spaces that the colour manager knows.
#pragma once

#include "common/libcmm/colormanager.h"
#include "dom/paint/domdevicen.h"
#include "dom/resources/domimagefilter.h"

namespace DIZ {

// This class takes DeviceN colours to four process channels and the spot colours that stay. Process colorants may go
// through a chain of conversions on the way, spots whose process colour is known are mixed in, and "None" is left out.
// Once it is constructed, several threads may use it.
class CComplexColorConverter {
public:
    // The last conversion in the settings may have a null space, which means the DeviceN space's alternate. With
    // preserveBlack, the first conversion keeps pure black pure.
    CComplexColorConverter(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpaceDeviceN>& space,
                           const IDOMImageSpotMergerFilter::Data& settings, bool preserveBlack = false);

    // Returns false when every colour would stay as it is. The functions below then throw.
    bool needsProcessing() const { return m_needsProcessing; }
    bool hasTargetSpace() const { return bool(m_targetSpace); } // It is false when no ink is left.
    shared_ptr<IDOMColorSpace> getTargetSpace() const;

    shared_ptr<IDOMColor> convertColor(const shared_ptr<IDOMColor>& color) const;
    // Each array has as many values as its space has components.
    void convertValues(const float* in, float* out) const;
    // Converts 8-bit pixels. An extra channel is carried over.
    void convertPixels8(uint32_t count, const uint8_t* in, uint8_t* out, bool hasExtraChannel) const;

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
        int32_t output = -1;       // This is the channel of a spot that stays.
        CEDLVector<float> process; // This is the process colour of a full tint, for a spot that is mixed in.
    };

    IEDLClassFactory* m_factory;
    shared_ptr<IColorManager> m_manager;
    bool m_needsProcessing = false, m_preserveBlack;
    bool m_hasProcessInput = false;
    shared_ptr<IDOMColorSpace> m_processSpace, m_finalSpace, m_targetSpace;
    CEDLVector<Conversion> m_conversions;
    CEDLVector<int32_t> m_processInputs; // It has the input of each remaining process channel, or -1 for none.
    CEDLVector<Input> m_inputs;
};

// Converts a DeviceN colour to its alternate space and an Indexed colour to its base, until it is neither. Returns null
// when all colorants are "None". Other colours are returned as they are.
shared_ptr<IDOMColor> simplifyComplexColor(IEDLClassFactory* factory, const shared_ptr<IDOMColor>& color);
// Converts an Indexed colour to its base space. Other colours are returned as they are.
shared_ptr<IDOMColor> deindexColor(IEDLClassFactory* factory, const shared_ptr<IDOMColor>& color);

// Tells whether the space is DeviceN with nothing but "None", or Indexed over such a space.
bool isAllNoneColorSpace(const shared_ptr<IDOMColorSpace>& space);
// Returns the space that shows what a device of the target's colours makes of tints in its own inks, or of registration
// colours, which are printed with the colorant "All". A device paints such tints in its own channels and takes no
// notice of the tint transform. In gray or RGB, registration colours are neutral grays, and inks are like any other
// colorants. So they are in a group that only blends in inks and isn't printed in them: there, `isPrinted` is false.
// Other spaces are returned as they are.
shared_ptr<IDOMColorSpace> retargetDeviceColorants(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space,
                                                   const shared_ptr<IDOMColorSpace>& target, bool isPrinted = true);
// Tells whether a colorant other than "None" has no effect on the colour.
bool deviceNHasIneffectiveColorant(const shared_ptr<IDOMColorSpaceDeviceN>& space);

// Tells whether the colour is nothing but black ink, or no light at all.
bool isPureBlack(IEDLClassFactory* factory, const shared_ptr<IDOMColor>& color);
// Converts a pure black colour to the step's space so that it stays on the black channel. For other colours and spaces
// it changes nothing and returns false.
bool preserveBlack(IEDLClassFactory* factory, shared_ptr<IDOMColor>& color,
                   const IDOMImageSpotMergerFilter::CProcessConversion& step);

// Returns a colorant at its full tint, by its own definition or else by that of the space.
shared_ptr<IDOMColor> getFullTint(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpaceDeviceN>& space,
                                  uint8_t index);
// Returns the DeviceN spaces that a tree paints with, in the order of their first use.
CEDLVector<shared_ptr<IDOMColorSpaceDeviceN>> findSpotColours(IEDLClassFactory* factory,
                                                              const shared_ptr<IDOMNode>& root);
// Makes a space of the process space's colorants and the named spots, which look as they do in the tree.
shared_ptr<IDOMColorSpaceDeviceN> createProcessAndSpotColorSpace(IEDLClassFactory* factory,
                                                                 const shared_ptr<IDOMColorSpace>& processSpace,
                                                                 const CEDLVector<CEDLString>& spots,
                                                                 const shared_ptr<IDOMNode>& root);

} // namespace DIZ
