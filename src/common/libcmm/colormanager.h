// Colour management: colours and images from one space to another, and what the profiles behind spaces say.
#pragma once

#include "common/libcmm/lcmsprofile.h"
#include "dom/domtypes.h"

namespace DIZ {

// Each factory has one colour manager, which all threads share. Device spaces stand for the default spaces that are set
// here. Indexed, DeviceN and DeviceCMY colours must be reduced to another space first, or they throw
// errColorConversion.
class IColorManager : public IEDLObject {
public:
    static constexpr CClassID classID{0x573CC514, 0x821611DC, 0x83140800, 0x200C9A66};
    // Returns the factory's colour manager, and throws when it has none.
    static shared_ptr<IColorManager> create(IEDLClassFactory* factory);

    // Converts `count` pixels, which are packed like one row of an image, with samples of 1 to 8, 12 or 16 bits. With
    // hasAlpha, each pixel has a further sample that is carried over. The destination may be null when the source is a
    // device link. Pixels of 8 bits go through tables, which can take half a second to make. With fewPixels each is
    // worked out by itself.
    virtual void convertSamples(int32_t count, bool hasAlpha, const shared_ptr<IDOMColorSpace>& source,
                                const shared_ptr<IDOMColorSpace>& destination, eRenderingIntent intent,
                                eBlackPointCompensation blackPointCompensation, const uint8_t* sourceData,
                                uint8_t* destinationData, uint8_t sourceBits, uint8_t destinationBits,
                                bool fewPixels = false) = 0;
    // Converts colour values, which run from 0 to 1, or in Lab over the ranges of the space.
    virtual void convertColors(int32_t count, bool hasAlpha, const shared_ptr<IDOMColorSpace>& source,
                               const shared_ptr<IDOMColorSpace>& destination, eRenderingIntent intent,
                               eBlackPointCompensation blackPointCompensation, const float* sourceValues,
                               float* destinationValues) = 0;
    // Tells whether the destination can show all of the `count` colours, whose values are in the source space.
    virtual bool isInGamut(int32_t count, const shared_ptr<IDOMColorSpace>& source,
                           const shared_ptr<IDOMColorSpace>& destination, eRenderingIntent intent,
                           eBlackPointCompensation blackPointCompensation, const float* values) = 0;

    // Returns the profile that stands for the space. A device space has none.
    virtual shared_ptr<CLcmsProfile> getProfileForSpace(const shared_ptr<IDOMColorSpace>& space) = 0;
    uint8_t getProfileNumComponents(const shared_ptr<IDOMColorSpace>& space) {
        return getProfileForSpace(space)->getNumComponents();
    }
    virtual uint8_t getProfileNumComponents(const shared_ptr<IDOMICCProfile>& profile) = 0;
    eRenderingIntent getProfileRenderingIntent(const shared_ptr<IDOMColorSpace>& space) {
        return getProfileForSpace(space)->getRenderingIntent();
    }
    uint32_t getProfileColorSpace(const shared_ptr<IDOMColorSpace>& space) {
        return getProfileForSpace(space)->getColorSpace();
    }
    void getProfileVersion(const shared_ptr<IDOMColorSpace>& space, uint8_t& major, uint8_t& minor) {
        getProfileForSpace(space)->getVersion(major, minor);
    }
    uint32_t getProfileDeviceClass(const shared_ptr<IDOMColorSpace>& space) {
        return getProfileForSpace(space)->getDeviceClass();
    }
    uint32_t getProfilePCS(const shared_ptr<IDOMColorSpace>& space) { return getProfileForSpace(space)->getPCS(); }
    bool isProfileIntentSupported(const shared_ptr<IDOMColorSpace>& space, eRenderingIntent intent, bool asInput) {
        return getProfileForSpace(space)->isIntentSupported(intent, asInput);
    }
    CEDLString getProfileDescription(const shared_ptr<IDOMColorSpace>& space) {
        return getProfileForSpace(space)->getDescription();
    }
    CEDLVector<CEDLString> getProfileColorantNames(const shared_ptr<IDOMColorSpace>& space) {
        return getProfileForSpace(space)->getColorantNames();
    }

    // These return the built-in profiles as resources of the page model.
    virtual shared_ptr<IDOMICCProfile> getDefaultCMYKProfile() = 0;
    virtual shared_ptr<IDOMICCProfile> getSGrayProfile() = 0;
    virtual shared_ptr<IDOMICCProfile> getSRGBProfile() = 0;
    virtual shared_ptr<IDOMICCProfile> getScRGBProfile() = 0;

    // The settings below apply to all conversions, and must be made before other threads use the manager.
    // With this one, DeviceGray converts to DeviceCMYK as black ink alone. What is rendered or converted for a
    // printer's profile keeps it so.
    virtual void setConvertGrayToBlack(bool on) = 0;
    virtual bool getConvertGrayToBlack() const = 0;
    // This mode is used where a caller asks for eBPCDefault.
    virtual void setDefaultBlackPointCompensation(eBlackPointCompensation mode) = 0;
    virtual eBlackPointCompensation getDefaultBlackPointCompensation() const = 0;
    // Renderers take these over as their own defaults.
    virtual void setPreserveBlack(bool forText, bool forGraphics) = 0;
    virtual bool getPreserveBlackForText() const = 0;
    virtual bool getPreserveBlackForGraphics() const = 0;

    // Device spaces stand for these spaces. The defaults are sGray, sRGB and the built-in CMYK profile.
    virtual void setDefaultGraySpace(const shared_ptr<IDOMColorSpace>& space) = 0;
    virtual shared_ptr<IDOMColorSpace> getDefaultGraySpace() = 0;
    virtual void setDefaultRGBSpace(const shared_ptr<IDOMColorSpace>& space) = 0;
    virtual shared_ptr<IDOMColorSpace> getDefaultRGBSpace() = 0;
    virtual void setDefaultCMYKSpace(const shared_ptr<IDOMColorSpace>& space) = 0;
    virtual shared_ptr<IDOMColorSpace> getDefaultCMYKSpace() = 0;
    // Returns the default space for a device space, and any other space itself.
    virtual shared_ptr<IDOMColorSpace> getEffectiveColorSpace(const shared_ptr<IDOMColorSpace>& space) = 0;
    // Returns the profile resource behind the effective space, or null.
    virtual shared_ptr<IDOMICCProfile> getICCProfile(const shared_ptr<IDOMColorSpace>& space) = 0;

    // These make profiles for the calibrated spaces of PDF and PostScript. Points are XYZ values, and the black point
    // may be empty.
    using Numbers = CEDLVector<double>;
    virtual shared_ptr<IDOMICCProfile> createCalGrayProfile(const Numbers& whitePoint, double gamma,
                                                            const Numbers& blackPoint) = 0;
    virtual shared_ptr<IDOMICCProfile> createGrayProfileFromCurve(const Numbers& whitePoint,
                                                                  const CEDLVector<float>& curve,
                                                                  const Numbers& blackPoint) = 0;
    // gamma has three values and matrix the three primaries. Either may be empty.
    virtual shared_ptr<IDOMICCProfile> createCalRGBProfile(const Numbers& whitePoint, const Numbers& gamma,
                                                           const Numbers& matrix, const Numbers& blackPoint) = 0;
    virtual shared_ptr<IDOMICCProfile> createXYZProfile(const Numbers& whitePoint, const Numbers& blackPoint) = 0;

    // Returns the space as a PostScript colour space array.
    virtual CEDLVector<uint8_t> getPostScriptCSA(const shared_ptr<IDOMColorSpace>& space, eRenderingIntent intent) = 0;
    // Gives the colour space array that is embedded in the profile. Returns false when there is none.
    virtual bool getEmbeddedPostScriptCSA(CEDLVector<uint8_t>& text, const shared_ptr<IDOMColorSpace>& space) = 0;

    // Device links take the place of the two profiles they were registered for.
    virtual void addDeviceLink(const shared_ptr<IDOMColorSpace>& source, const shared_ptr<IDOMColorSpace>& destination,
                               const shared_ptr<IDOMICCProfile>& link) = 0;
    virtual void addDeviceLink(const shared_ptr<IDOMICCProfile>& source, const shared_ptr<IDOMICCProfile>& destination,
                               const shared_ptr<IDOMICCProfile>& link) = 0;
    virtual uint32_t getNumDeviceLinks() = 0;
    virtual void getDeviceLink(uint32_t index, shared_ptr<IDOMColorSpace>& source,
                               shared_ptr<IDOMColorSpace>& destination, shared_ptr<IDOMICCProfile>& link) = 0;
    virtual void removeDeviceLink(const shared_ptr<IDOMColorSpace>& source,
                                  const shared_ptr<IDOMColorSpace>& destination) = 0;
    virtual void removeDeviceLink(const shared_ptr<IDOMICCProfile>& source,
                                  const shared_ptr<IDOMICCProfile>& destination) = 0;
};

// Makes the colour manager known to the factory, which keeps one.
void registerColorManager(IEDLClassFactory& factory);

} // namespace DIZ
