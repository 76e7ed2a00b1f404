// Converts solid colours, gradients, shadings and images into one colour space.
#pragma once

#include "transforms/framework/transform.h"

#include "dom/paint/domdevicen.h"

namespace DrunVexa {

// By default every kind of colour space is converted to DeviceRGB. A setter that refuses its argument throws
// errBadArguments.
class IColorConverterTransform : public ITransform {
public:
    using Colorants = DIZ::CEDLVector<DIZ::IDOMColorSpaceDeviceN::CColorantInfo>;
    using Names = DIZ::CEDLVector<DIZ::CEDLString>;

    static shared_ptr<IColorConverterTransform> create(const shared_ptr<IDrunVexa>& root,
                                                       const shared_ptr<IAbort>& abort = nullptr);

    // The target must not be an Indexed, DeviceN or DeviceCMY space.
    virtual void setTargetColorSpace(const shared_ptr<DIZ::IDOMColorSpace>& space) = 0;
    virtual shared_ptr<DIZ::IDOMColorSpace> getTargetColorSpace() const = 0;
    virtual void setTargetProfile(const shared_ptr<DIZ::IDOMICCProfile>& profile) = 0;
    virtual void setTargetDefaultCMYK() = 0;

    // From now on this rendering intent overrides those of nodes and colour spaces.
    virtual void setRenderingIntent(DIZ::eRenderingIntent intent) = 0;
    // This is on by default. Where it is off, or a node has no intent, the intent of the colour's space is used.
    virtual void setUseNodeRenderingIntent(bool use) = 0;
    // Keeps pure black on the black channel alone. The defaults come from the colour manager.
    virtual void setPreserveBlack(bool text, bool graphics) = 0;

    // Leaves DeviceGray, DeviceRGB, DeviceCMYK and DeviceN colours unconverted.
    virtual void setLeaveDeviceColor(bool leave) = 0;
    // While device colours are left alone, this sends other colours of 1, or of 4 and more components to DeviceCMYK,
    // and the rest to DeviceRGB.
    virtual void setDeviceTargetByComponents(bool byComponents) = 0;
    // Converts a DeviceN space whose kind is switched off if its alternate space would be converted.
    virtual void setCheckDeviceNAlternate(bool check) = 0;
    // Does the same if the space of one of its colorants would be converted. This is on by default.
    virtual void setCheckDeviceNColorants(bool check) = 0;
    // DeviceN colours keep their colorants, and only their alternate is converted.
    virtual void setPreserveDeviceN(bool preserve) = 0;
    // Leaves an image untouched, and doesn't even relabel it, if its colours are the same in the target. So does a gray
    // image whose grays only become equal levels of red, green and blue.
    virtual void setKeepEquivalentIndexedBase(bool keep) = 0;
    // Leaves rendered images, and nodes with the property "Rendered", unconverted.
    virtual void setSkipRenderedNodes(bool skip) = 0;
    // Images, palettes and shadings are converted even where relabelling would do.
    virtual void setForceIndexedConversion(bool force) = 0;

    // Switches conversion on or off for one kind of space. Indexed colours that aren't converted get a converted
    // palette if their base space is converted.
    virtual void setConvertColorSpaceKind(DIZ::eColorSpaceType kind, bool convert) = 0;
    virtual bool getConvertColorSpaceKind(DIZ::eColorSpaceType kind) const = 0;
    // Switches conversion on or off for the ICC spaces with this number of components, from 1 to 32.
    virtual void setConvertICCComponents(uint8_t components, bool convert) = 0;
    // ICC spaces with newer profiles are always converted. Version 0.0 means that there is no limit.
    virtual void setMaxICCVersion(uint8_t major, uint8_t minor) = 0;

    // The next three settings are on by default. This one converts the content of luminosity masks.
    virtual void setConvertSoftMasks(bool convert) = 0;
    // Converts colours by way of the spaces that their transparency groups blend in.
    virtual void setUseGroupColorSpaces(bool use) = 0;
    // When this is off, a node whose colour was converted loses its overprint mode.
    virtual void setKeepOverprintMode(bool keep) = 0;

    // Says what becomes of the inks of DeviceN colours, which are converted like all others until this is called with
    // process, useList or any name. Then only process colorants are converted. Spot colours stay inks of their own
    // unless they are dropped or, with useList, merged into the process colours. The colorants of the list are merged,
    // or all if it is empty, except those to retain. The target must have four components, or errGeneralConfiguration
    // is thrown. With whiteForRemoved, a mark that has lost all its inks still knocks out what lies beneath, unless it
    // overprints.
    virtual void setSpotColorHandling(bool process, bool useList, const Colorants& colorants, const Names& retain,
                                      const Names& drop, bool whiteForRemoved) = 0;
};

} // namespace DrunVexa
