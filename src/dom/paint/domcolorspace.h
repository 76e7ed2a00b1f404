// Colour spaces: how a colour's components are to be read.
#pragma once

#include "dom/domtypes.h"

namespace DIZ {

// Read-only once initialised (but for an ICC space's profile). Each factory has one object of each device and
// standard kind.
class IDOMColorSpace : public IEDLObject, public IDOMHashable {
public:
    virtual eColorSpaceType getColorSpaceType() const = 0;
    virtual uint8_t getNumComponents() const = 0;
    bool acceptsComponentCount(uint32_t count) const { return count == getNumComponents(); }
    virtual bool hasUniformRanges() const = 0;
    // False: no fixed range, to be read as 0 to 1.
    virtual bool getComponentRange(uint32_t index, float& min, float& max) const = 0;
    virtual int32_t getRenderingIntent() const = 0;
    virtual CEDLString getColorantName(uint8_t index) const = 0;
    // Equal, or, unless exactOnly, the same after device spaces took the profiles that are configured for them.
    virtual bool isEquivalent(const shared_ptr<IDOMColorSpace>& other, bool exactOnly) = 0;
    // Or the same colours within 1/1024 over a grid of samples.
    virtual bool isColorimetricallyEquivalent(const shared_ptr<IDOMColorSpace>& other, int32_t intent,
                                              int32_t blackPointCompensation) = 0;
};

// By kind, and for the kinds with parameters by hash. Null is errBadArguments.
bool colorSpacesEqual(const shared_ptr<IDOMColorSpace>& a, const shared_ptr<IDOMColorSpace>& b);

class IDOMColorSpaceDeviceRGB : public IDOMColorSpace {
public:
    static shared_ptr<IDOMColorSpaceDeviceRGB> create(IEDLClassFactory* factory);
};
class IDOMColorSpaceDeviceGray : public IDOMColorSpace {
public:
    static shared_ptr<IDOMColorSpaceDeviceGray> create(IEDLClassFactory* factory);
};
class IDOMColorSpaceDeviceCMYK : public IDOMColorSpace {
public:
    static shared_ptr<IDOMColorSpaceDeviceCMYK> create(IEDLClassFactory* factory);
};
class IDOMColorSpaceDeviceCMY : public IDOMColorSpace {
public:
    static shared_ptr<IDOMColorSpaceDeviceCMY> create(IEDLClassFactory* factory);
};
class IDOMColorSpacesRGB : public IDOMColorSpace {
public:
    static shared_ptr<IDOMColorSpacesRGB> create(IEDLClassFactory* factory);
};
class IDOMColorSpacesGray : public IDOMColorSpace {
public:
    static shared_ptr<IDOMColorSpacesGray> create(IEDLClassFactory* factory);
};
class IDOMColorSpacescRGB : public IDOMColorSpace {
public:
    static shared_ptr<IDOMColorSpacescRGB> create(IEDLClassFactory* factory);
};

class IDOMColorSpaceICCBased : public IDOMColorSpace {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        shared_ptr<IDOMICCProfile> profile;
        shared_ptr<IDOMColorSpace> alternateSpace;
    };
    // Without an alternate it gets the device space of its component count.
    static shared_ptr<IDOMColorSpaceICCBased> create(IEDLClassFactory* factory,
                                                     const shared_ptr<IDOMICCProfile>& profile,
                                                     const shared_ptr<IDOMColorSpace>& alternateSpace = nullptr);
    virtual shared_ptr<IDOMICCProfile> getProfile() const = 0;
    virtual void setProfile(const shared_ptr<IDOMICCProfile>& profile) = 0;
    virtual shared_ptr<IDOMColorSpace> getAlternateSpace() const = 0; // null for unusual component counts
    virtual bool isLab() const = 0;
};

class IDOMColorSpaceIndexed : public IDOMColorSpace {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        shared_ptr<IDOMColorSpace> baseSpace;
        shared_ptr<IDOMFunction> lookupFunction; // from the index to the base space's components
    };
    static shared_ptr<IDOMColorSpaceIndexed> create(IEDLClassFactory* factory,
                                                    const shared_ptr<IDOMColorSpace>& baseSpace,
                                                    const shared_ptr<IDOMFunction>& lookupFunction);
    // 8 bits for each component of each entry.
    static shared_ptr<IDOMColorSpaceIndexed> createFromTable(IEDLClassFactory* factory,
                                                             const shared_ptr<IDOMColorSpace>& baseSpace,
                                                             const CEDLVector<uint8_t>& table);
    virtual shared_ptr<IDOMColorSpace> getBaseSpace() const = 0;
    virtual shared_ptr<IDOMFunction> getLookupFunction() const = 0;
};

class IDOMColorSpaceLAB : public IDOMColorSpace {
public:
    struct Data : CClassParams {
        float range[4] = {-100, 100, -100, 100}; // a min, a max, b min, b max
        float whitePoint[3] = {1, 1, 1};
        float blackPoint[3] = {0, 0, 0};
    };
    static shared_ptr<IDOMColorSpaceLAB> create(IEDLClassFactory* factory, float whiteX, float whiteY, float whiteZ,
                                                float blackX, float blackY, float blackZ, float aMin, float aMax,
                                                float bMin, float bMax);
    virtual void getRange(float& aMin, float& aMax, float& bMin, float& bMax) const = 0;
    virtual void getWhitePoint(float& x, float& y, float& z) const = 0;
    virtual void getBlackPoint(float& x, float& y, float& z) const = 0;
};

} // namespace DIZ
