// DeviceN spaces: colours as tints of named colorants.
#pragma once

#include "dom/paint/domcolorspace.h"

namespace DIZ {

// One ink of a DeviceN space. It may have a tint transform of its own, which shows it when it is printed alone.
class IDOMDeviceNColorant : public IDOMHashable {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        CEDLString name;
        bool hasSolidity = false;
        float solidity = 0; // The solidity is between 0 and 1.
        shared_ptr<IDOMFunction> dotGain;
        shared_ptr<IDOMColorSpace> alternateSpace; // This and tintTransform are either both set or both null.
        shared_ptr<IDOMFunction> tintTransform;
    };
    virtual CEDLString getName() const = 0;
    virtual bool getSolidity(float& solidity) const = 0;
    virtual shared_ptr<IDOMFunction> getTintTransform() const = 0;
    virtual shared_ptr<IDOMFunction> getDotGain() const = 0;
    virtual shared_ptr<IDOMColorSpace> getAlternateSpace() const = 0;
};

// A DeviceN space has up to 32 colorants. With a single one it is what PDF calls a Separation space.
class IDOMColorSpaceDeviceN : public IDOMColorSpace {
public:
    static constexpr uint32_t maxColorants = 32;
    using Colorants = CEDLVector<shared_ptr<IDOMDeviceNColorant>>;

    // Describes a colorant by the colour of its full tint.
    struct CColorantInfo {
        CColorantInfo();
        CColorantInfo(const CColorantInfo&);
        CColorantInfo(CColorantInfo&&) noexcept;
        CColorantInfo& operator=(const CColorantInfo&);
        CColorantInfo& operator=(CColorantInfo&&) noexcept;
        ~CColorantInfo();
        CEDLString name;
        CEDLVector<float> components;
        shared_ptr<IDOMColorSpace> space; // Null stands for the DeviceN space's alternate space.
    };

    struct Data : CClassParams {
        DOM_RECORD(Data);
        bool nChannel = false;
        shared_ptr<IDOMColorSpace> alternateSpace;
        shared_ptr<IDOMFunction> tintTransform; // This maps the tints to the alternate space.
        Colorants colorants;
        shared_ptr<IDOMColorSpace> processSpace;
        CEDLVector<CEDLString> processComponentNames;
        CEDLVector<CEDLString> printingOrder;
    };

    static shared_ptr<IDOMColorSpaceDeviceN>
    create(IEDLClassFactory* factory, const Colorants& colorants, const shared_ptr<IDOMColorSpace>& alternateSpace,
           const shared_ptr<IDOMFunction>& tintTransform, const shared_ptr<IDOMColorSpace>& processSpace = nullptr,
           const CEDLVector<CEDLString>& processComponentNames = {}, const CEDLVector<CEDLString>& printingOrder = {},
           bool nChannel = false);
    static shared_ptr<IDOMColorSpaceDeviceN> createFromNames(IEDLClassFactory* factory,
                                                             const CEDLVector<CEDLString>& names,
                                                             const shared_ptr<IDOMColorSpace>& alternateSpace,
                                                             const shared_ptr<IDOMFunction>& tintTransform,
                                                             const shared_ptr<IDOMColorSpace>& processSpace = nullptr);
    // Synthesises the tint transform from the colorants' colours.
    static shared_ptr<IDOMColorSpaceDeviceN>
    createFromColorantInfo(IEDLClassFactory* factory, const CEDLVector<CColorantInfo>& colorants,
                           const shared_ptr<IDOMColorSpace>& alternateSpace,
                           const shared_ptr<IDOMColorSpace>& processSpace = nullptr);

    virtual bool isNChannel() const = 0;
    virtual shared_ptr<IDOMColorSpace> getAlternateSpace() const = 0;
    virtual bool hasColorantOtherThanNone() const = 0;
    virtual shared_ptr<IDOMFunction> getTintTransform() const = 0;
    virtual shared_ptr<IDOMDeviceNColorant> getColorant(uint8_t index) const = 0;
    virtual shared_ptr<IDOMColorSpace> getProcessColorSpace() const = 0;
    virtual const CEDLVector<CEDLString>& getProcessComponentNames() const = 0;
    virtual const CEDLVector<CEDLString>& getPrintingOrder() const = 0;
    // Returns each colorant's full tint in the target space, or in the alternate space if the target is null.
    virtual CEDLVector<CColorantInfo> getColorantInfo(IEDLClassFactory* factory,
                                                      const shared_ptr<IDOMColorSpace>& target) = 0;
};

} // namespace DIZ
