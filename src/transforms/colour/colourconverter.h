// Converts solid colours, gradients, shadings and images into one colour space.
#pragma once

#include "transforms/framework/transform.h"

#include "dom/paint/domdevicen.h"

namespace DrunVexa {

// At first every kind of space is converted to DeviceRGB. A refused argument is errBadArguments.
class IColorConverterTransform : public ITransform {
public:
    using Colorants = DIZ::CEDLVector<DIZ::IDOMColorSpaceDeviceN::CColorantInfo>;
    using Names = DIZ::CEDLVector<DIZ::CEDLString>;

    static shared_ptr<IColorConverterTransform> create(const shared_ptr<IDrunVexa>& root,
                                                       const shared_ptr<IAbort>& abort = nullptr);

    // Not Indexed, DeviceN or DeviceCMY.
    virtual void setTargetColorSpace(const shared_ptr<DIZ::IDOMColorSpace>& space) = 0;
    virtual shared_ptr<DIZ::IDOMColorSpace> getTargetColorSpace() const = 0;
    virtual void setTargetProfile(const shared_ptr<DIZ::IDOMICCProfile>& profile) = 0;
    virtual void setTargetDefaultCMYK() = 0;

    // Replaces every other intent from now on.
    virtual void setRenderingIntent(uint32_t intent) = 0;
    // On at first. Where it is off, or a node has no intent, that of the colour's space counts.
    virtual void setUseNodeRenderingIntent(bool use) = 0;
    // Pure black stays on the black channel. At first as the colour manager has it.
    virtual void setPreserveBlack(bool text, bool graphics) = 0;

    // DeviceGray, DeviceRGB, DeviceCMYK and DeviceN colours stay.
    virtual void setLeaveDeviceColor(bool leave) = 0;
    // With the above: colours of 1, or of 4 and more components become DeviceCMYK, the others DeviceRGB.
    virtual void setDeviceTargetByComponents(bool byComponents) = 0;
    // A DeviceN space whose kind isn't converted is converted all the same if its alternate would be ...
    virtual void setCheckDeviceNAlternate(bool check) = 0;
    // ... or the own space of one of its colorants. This one is on at first.
    virtual void setCheckDeviceNColorants(bool check) = 0;
    // DeviceN colours keep their colorants, and only their alternate is converted.
    virtual void setPreserveDeviceN(bool preserve) = 0;
    // An image whose colours are the same in the target isn't even relabelled.
    virtual void setKeepEquivalentIndexedBase(bool keep) = 0;
    // Nodes with the property "Rendered", and rendered images, stay.
    virtual void setSkipRenderedNodes(bool skip) = 0;
    // Images, palettes and shadings are converted even where relabelling would do.
    virtual void setForceIndexedConversion(bool force) = 0;

    // By eColorSpaceType. Indexed colours that aren't converted get a converted palette if their base is.
    virtual void setConvertColorSpaceKind(DIZ::eColorSpaceType kind, bool convert) = 0;
    virtual bool getConvertColorSpaceKind(DIZ::eColorSpaceType kind) const = 0;
    // ICC spaces of 1 to 32 components.
    virtual void setConvertICCComponents(uint8_t components, bool convert) = 0;
    // ICC spaces with newer profiles are converted in any case. 0 and 0: no limit.
    virtual void setMaxICCVersion(uint8_t major, uint8_t minor) = 0;

    // These three are on at first. The content of luminosity masks is converted.
    virtual void setConvertSoftMasks(bool convert) = 0;
    // Colours go through the spaces that their groups blend in.
    virtual void setUseGroupColorSpaces(bool use) = 0;
    // Off: a node whose colour was converted loses its overprint mode.
    virtual void setKeepOverprintMode(bool keep) = 0;

    // Spot colours stay inks of their own unless they are dropped or, with useList, merged into the process colours:
    // those of the list, or all if it is empty, but for the ones to retain. Needs a target of four components
    // (errGeneralConfiguration). whiteForRemoved: what has lost all its inks still knocks out, unless it overprints.
    virtual void setSpotColorHandling(bool process, bool useList, const Colorants& colorants, const Names& retain,
                                      const Names& drop, bool whiteForRemoved) = 0;
};

} // namespace DrunVexa
