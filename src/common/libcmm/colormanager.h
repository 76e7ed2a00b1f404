// Colour management: colours and images from one space to another, and what the profiles behind spaces say.
#pragma once

#include "common/libcmm/lcmsprofile.h"
#include "dom/domtypes.h"

namespace DIZ {

// One for each factory, shared by all threads. Device spaces stand for the default spaces set here; Indexed, DeviceN
// and DeviceCMY colours must be reduced to another space first (errColorConversion).
class IColorManager : public IEDLObject {
public:
    static constexpr CClassID classID{0x573CC514, 0x821611DC, 0x83140800, 0x200C9A66};
    // The factory's own. Throws when there is none.
    static shared_ptr<IColorManager> create(IEDLClassFactory* factory);

    // Pixels are packed one after another; with hasAlpha a further sample of each is carried over unchanged.
    // The destination may be null for a device link as source.
    // Samples of 1 to 8, 12 and 16 bits, as images have them; the whole buffer is one row.
    virtual void convertSamples(int32_t count, bool hasAlpha, const shared_ptr<IDOMColorSpace>& source,
                                const shared_ptr<IDOMColorSpace>& destination, int32_t intent,
                                int32_t blackPointCompensation, const uint8_t* sourceData, uint8_t* destinationData,
                                uint8_t sourceBits, uint8_t destinationBits) = 0;
    // Values as colours have them: 0 to 1, Lab in its own ranges.
    virtual void convertColors(int32_t count, bool hasAlpha, const shared_ptr<IDOMColorSpace>& source,
                               const shared_ptr<IDOMColorSpace>& destination, int32_t intent,
                               int32_t blackPointCompensation, const float* sourceValues, float* destinationValues) = 0;
    // Whether the destination can show all of the source's colours.
    virtual bool isInGamut(int32_t count, const shared_ptr<IDOMColorSpace>& source,
                           const shared_ptr<IDOMColorSpace>& destination, int32_t intent,
                           int32_t blackPointCompensation, const float* values) = 0;

    // The profile that stands for the space; a device space has none.
    virtual shared_ptr<CLcmsProfile> getProfileForSpace(const shared_ptr<IDOMColorSpace>& space) = 0;
    uint8_t getProfileNumComponents(const shared_ptr<IDOMColorSpace>& space) {
        return getProfileForSpace(space)->getNumComponents();
    }
    virtual uint8_t getProfileNumComponents(const shared_ptr<IDOMICCProfile>& profile) = 0;
    int32_t getProfileRenderingIntent(const shared_ptr<IDOMColorSpace>& space) {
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
    bool isProfileIntentSupported(const shared_ptr<IDOMColorSpace>& space, int32_t intent, bool asInput) {
        return getProfileForSpace(space)->isIntentSupported(intent, asInput);
    }
    CEDLString getProfileDescription(const shared_ptr<IDOMColorSpace>& space) {
        return getProfileForSpace(space)->getDescription();
    }
    CEDLVector<CEDLString> getProfileColorantNames(const shared_ptr<IDOMColorSpace>& space) {
        return getProfileForSpace(space)->getColorantNames();
    }

    // The profiles inside the program, as resources.
    virtual shared_ptr<IDOMICCProfile> getDefaultCMYKProfile() = 0;
    virtual shared_ptr<IDOMICCProfile> getSGrayProfile() = 0;
    virtual shared_ptr<IDOMICCProfile> getSRGBProfile() = 0;
    virtual shared_ptr<IDOMICCProfile> getScRGBProfile() = 0;

    // Settings for all conversions: made at the start, before other threads use the manager.
    // DeviceGray to DeviceCMYK gives black ink alone.
    virtual void setConvertGrayToBlack(bool on) = 0;
    virtual bool getConvertGrayToBlack() const = 0;
    // In place of eBPCDefault.
    virtual void setDefaultBlackPointCompensation(int32_t mode) = 0;
    virtual int32_t getDefaultBlackPointCompensation() const = 0;
    // Renderers take these over as their own defaults.
    virtual void setPreserveBlack(bool forText, bool forGraphics) = 0;
    virtual bool getPreserveBlackForText() const = 0;
    virtual bool getPreserveBlackForGraphics() const = 0;

    // What device spaces stand for: sGray, sRGB and the built-in CMYK profile unless set.
    virtual void setDefaultGraySpace(const shared_ptr<IDOMColorSpace>& space) = 0;
    virtual shared_ptr<IDOMColorSpace> getDefaultGraySpace() = 0;
    virtual void setDefaultRGBSpace(const shared_ptr<IDOMColorSpace>& space) = 0;
    virtual shared_ptr<IDOMColorSpace> getDefaultRGBSpace() = 0;
    virtual void setDefaultCMYKSpace(const shared_ptr<IDOMColorSpace>& space) = 0;
    virtual shared_ptr<IDOMColorSpace> getDefaultCMYKSpace() = 0;
    // The default space of a device space; every other space itself.
    virtual shared_ptr<IDOMColorSpace> getEffectiveColorSpace(const shared_ptr<IDOMColorSpace>& space) = 0;
    // The profile resource behind the effective space, or null.
    virtual shared_ptr<IDOMICCProfile> getICCProfile(const shared_ptr<IDOMColorSpace>& space) = 0;

    // Profiles for the calibrated spaces of PDF and PostScript. XYZ values; an empty black point is none.
    using Numbers = CEDLVector<double>;
    virtual shared_ptr<IDOMICCProfile> createCalGrayProfile(const Numbers& whitePoint, double gamma,
                                                            const Numbers& blackPoint) = 0;
    virtual shared_ptr<IDOMICCProfile> createGrayProfileFromCurve(const Numbers& whitePoint,
                                                                  const CEDLVector<float>& curve,
                                                                  const Numbers& blackPoint) = 0;
    // gamma: 3 or none; matrix: the three primaries or none.
    virtual shared_ptr<IDOMICCProfile> createCalRGBProfile(const Numbers& whitePoint, const Numbers& gamma,
                                                           const Numbers& matrix, const Numbers& blackPoint) = 0;
    virtual shared_ptr<IDOMICCProfile> createXYZProfile(const Numbers& whitePoint, const Numbers& blackPoint) = 0;

    // The space as a PostScript colour space array.
    virtual CEDLVector<uint8_t> getPostScriptCSA(const shared_ptr<IDOMColorSpace>& space, int32_t intent) = 0;
    // The one that the profile brings; false without one.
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
