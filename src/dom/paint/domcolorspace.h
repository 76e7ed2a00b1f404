// Colour spaces: how a colour's components are to be read.
#pragma once

#include "dom/domtypes.h"

namespace DIZ {

// A colour space is immutable once it is initialised, except for the profile of an ICC-based one. Each factory has a
// single object of each device and standard kind.
class IDOMColorSpace : public IDOMHashable {
public:
    virtual eColorSpaceType getColorSpaceType() const = 0;
    virtual uint8_t getNumComponents() const = 0;
    bool acceptsComponentCount(uint32_t count) const { return count == getNumComponents(); }
    virtual bool hasUniformRanges() const = 0;
    // Returns false if the component has no fixed range. Callers then assume 0 to 1.
    virtual bool getComponentRange(uint32_t index, float& min, float& max) const = 0;
    virtual eRenderingIntent getRenderingIntent() const = 0;
    virtual CEDLString getColorantName(uint8_t index) const = 0;
    // Returns true if the spaces are equal. Unless exactOnly is set, device spaces are also compared by the profiles
    // that are configured for them.
    virtual bool isEquivalent(const shared_ptr<IDOMColorSpace>& other, bool exactOnly) = 0;
    // Returns true for equivalent spaces, and also if converting a grid of samples changes none by more than 1/1024.
    virtual bool isColorimetricallyEquivalent(const shared_ptr<IDOMColorSpace>& other, eRenderingIntent intent,
                                              eBlackPointCompensation blackPointCompensation) = 0;
};

// Compares spaces by their kind and, if they have parameters, by their hash. Throws errBadArguments for null.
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

// Returns the device space of 1, 3 or 4 components, and null for other numbers.
shared_ptr<IDOMColorSpace> createDeviceSpace(IEDLClassFactory* factory, int64_t components);

class IDOMColorSpaceICCBased : public IDOMColorSpace {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        shared_ptr<IDOMICCProfile> profile;
        shared_ptr<IDOMColorSpace> alternateSpace;
    };
    // If no alternate space is given, the device space with the profile's number of components is used.
    static shared_ptr<IDOMColorSpaceICCBased> create(IEDLClassFactory* factory,
                                                     const shared_ptr<IDOMICCProfile>& profile,
                                                     const shared_ptr<IDOMColorSpace>& alternateSpace = nullptr);
    virtual shared_ptr<IDOMICCProfile> getProfile() const = 0;
    virtual void setProfile(const shared_ptr<IDOMICCProfile>& profile) = 0;
    // Returns null if none was given and the profile has neither 1, 3 nor 4 components.
    virtual shared_ptr<IDOMColorSpace> getAlternateSpace() const = 0;
    virtual bool isLab() const = 0;
};

class IDOMColorSpaceIndexed : public IDOMColorSpace {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        shared_ptr<IDOMColorSpace> underlyingSpace;
        shared_ptr<IDOMFunction> mappingFunction; // This maps an index to the underlying space's components.
    };
    static shared_ptr<IDOMColorSpaceIndexed> create(IEDLClassFactory* factory,
                                                    const shared_ptr<IDOMColorSpace>& underlyingSpace,
                                                    const shared_ptr<IDOMFunction>& mappingFunction);
    // The table has one byte for each component of each entry.
    static shared_ptr<IDOMColorSpaceIndexed> createFromTable(IEDLClassFactory* factory,
                                                             const shared_ptr<IDOMColorSpace>& underlyingSpace,
                                                             const CEDLVector<uint8_t>& table);
    virtual shared_ptr<IDOMColorSpace> getUnderlyingSpace() const = 0;
    virtual shared_ptr<IDOMFunction> getMappingFunction() const = 0;
};

class IDOMColorSpaceLAB : public IDOMColorSpace {
public:
    struct Data : CClassParams {
        float range[4] = {-100, 100, -100, 100}; // These are the minimum and maximum of a*, then those of b*.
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
