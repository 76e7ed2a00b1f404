/*
 * Converts pixel samples and colour values between the colour spaces of documents through ICC
 * profiles, and hands out profiles and default spaces. A conversion first replaces device spaces
 * by the configured defaults, then finds the profiles of both ends, then takes a transform made
 * for that pair, and last repairs what the transform doesn't handle, such as alpha, Lab encoding
 * and rounding. Profiles, Lab converters, transforms and PostScript texts are cached under hashes,
 * so equal inputs share work even when their objects differ. Registered device links replace the
 * pair of profiles they were registered for. One manager serves a whole class factory, so its
 * caches, defaults and links are shared by everyone who uses that factory.
 */
#include "common/libcmm/colormanager.h"

#include "common/libcmm/builtinprofiles.h"
#include "common/libcmm/calibratedprofiles.h"
#include "common/libcmm/labconverter.h"
#include "common/support/bitscaler.h"
#include "controller/values/edlbuffer.h"
#include "controller/values/edlcache.h"
#include "controller/edlclassfactory.h"
#include "controller/edlerror.h"
#include "controller/values/edlhash.h"
#include "controller/streams/edlstream.h"
#include "dom/paint/componentrange.h"
#include "dom/resources/domiccprofile.h"

#include <cmath>
#include <cstring>
#include <atomic>
#include <vector>

namespace DIZ {

namespace {

// Besides sizing the array inside WorkBuffer, this is the largest number of output components that
// convertColors accepts.
constexpr uint32_t maxComponents = 32;

// Gives the value that the caches use as a key. A null space and a space that can't be hashed both
// throw, so a returned hash always stands for a real space.
uint64_t hashOf(const shared_ptr<IDOMColorSpace>& space) {
    uint64_t hash = 0;
    if (!space)
        throwError(errBadArguments);
    if (!space->hash(hash))
        throwError(errUndefined);
    return hash;
}

// One pixel fits without memory from the heap.
template<class T> class WorkBuffer {
public:
    explicit WorkBuffer(size_t count) {
        // The array holds 33 values, which is one pixel of 32 components with alpha. The vector
        // stays empty up to that count, and data() takes its emptiness as the sign to use the
        // array. Values in the array start out unset.
        if (count > std::size(m_few))
            m_many.resize(count);
    }
    // The pointer may lead into the object itself, so it must not be used after the buffer is gone
    // or has been copied elsewhere.
    T* data() { return m_many.empty() ? m_few : m_many.data(); }

private:
    T m_few[maxComponents + 1];
    std::vector<T> m_many;
};

// Copies the last value of each pixel, which is its alpha. Counting starts at 1 because i * stride
// - 1 is the end of pixel i - 1: from RGB with alpha to CMYK with alpha, the first step copies
// index 3 to index 4. The products are taken as size_t so that they don't wrap at 32 bits.
template<class T>
void copyExtra(const T* source, uint32_t sourceStride, T* destination, uint32_t stride, uint32_t count) {
    for (uint32_t i = 1; i <= count; ++i)
        destination[size_t(i) * stride - 1] = source[size_t(i) * sourceStride - 1];
}

// Turns gray pixels into CMYK pixels that use black ink alone. White is the largest value of a sample.
template<class T> void convertGrayToBlack(const T* gray, T* cmyk, uint32_t pixels, bool hasAlpha, T white) {
    for (uint32_t i = 0; i < pixels; ++i) {
        // fill_n returns the position after the three zeros, which is where black goes. With
        // bytes, gray 255 becomes 0 0 0 0 and gray 0 becomes 0 0 0 255.
        cmyk = std::fill_n(cmyk, 3, T(0));
        *cmyk++ = T(white - *gray++);
        if (hasAlpha)
            *cmyk++ = *gray++;
    }
}

class CColorManager : public IColorManager {
public:
    explicit CColorManager(IEDLClassFactory* factory) : m_factory(factory) {}
    const CClassID& getClassID() const override { return classID; }

    void convertSamples(int32_t count, bool hasAlpha, const shared_ptr<IDOMColorSpace>& source,
                        const shared_ptr<IDOMColorSpace>& destination, eRenderingIntent intent,
                        eBlackPointCompensation blackPointCompensation, const uint8_t* sourceData,
                        uint8_t* destinationData, uint8_t sourceBits, uint8_t destinationBits, bool fewPixels) override;
    void convertColors(int32_t count, bool hasAlpha, const shared_ptr<IDOMColorSpace>& source,
                       const shared_ptr<IDOMColorSpace>& destination, eRenderingIntent intent,
                       eBlackPointCompensation blackPointCompensation, const float* sourceValues,
                       float* destinationValues) override;
    bool isInGamut(int32_t count, const shared_ptr<IDOMColorSpace>& source,
                   const shared_ptr<IDOMColorSpace>& destination, eRenderingIntent intent,
                   eBlackPointCompensation blackPointCompensation, const float* values) override;

    // Device spaces must go through getEffectiveColorSpace first, as openProfile refuses them. A
    // null space throws in hashOf. No lock spans the lookup and the insertion, so two threads that
    // miss together may both open the profile.
    shared_ptr<CLcmsProfile> getProfileForSpace(const shared_ptr<IDOMColorSpace>& space) override {
        uint64_t key = 0;
        auto based = dynamicCast<IDOMColorSpaceICCBased>(space);
        if (!based) // Spaces over one profile share it, whatever their alternate spaces are.
            key = hashOf(space);
        else if (!based->getProfile()->hash(key))
            throwError(errUndefined);
        if (auto profile = m_profiles.get(key))
            return profile;
        auto profile = openProfile(space);
        m_profiles.insert(key, profile);
        return profile;
    }
    // This goes around the cache: each call reads the stream and opens the profile again.
    uint8_t getProfileNumComponents(const shared_ptr<IDOMICCProfile>& profile) override {
        return loadProfile(profile)->getNumComponents();
    }

    shared_ptr<IDOMICCProfile> getDefaultCMYKProfile() override {
        return builtIn(m_cmykProfile, dizGetBuiltInCmykProfile());
    }
    shared_ptr<IDOMICCProfile> getSGrayProfile() override {
        return builtIn(m_sGrayProfile, dizGetBuiltInGrayProfile());
    }
    shared_ptr<IDOMICCProfile> getSRGBProfile() override { return builtIn(m_sRGBProfile, dizGetBuiltInSrgbProfile()); }
    shared_ptr<IDOMICCProfile> getScRGBProfile() override {
        return builtIn(m_scRGBProfile, dizGetBuiltInScRgbProfile());
    }

    void setConvertGrayToBlack(bool on) override { m_convertGrayToBlack = on; }
    bool getConvertGrayToBlack() const override { return m_convertGrayToBlack; }
    void setDefaultBlackPointCompensation(eBlackPointCompensation mode) override { m_blackPointCompensation = mode; }
    eBlackPointCompensation getDefaultBlackPointCompensation() const override { return m_blackPointCompensation; }
    // The manager just keeps these two flags for those who ask. Its own conversions don't consult
    // them.
    void setPreserveBlack(bool forText, bool forGraphics) override {
        m_preserveBlackForText = forText;
        m_preserveBlackForGraphics = forGraphics;
    }
    bool getPreserveBlackForText() const override { return m_preserveBlackForText; }
    bool getPreserveBlackForGraphics() const override { return m_preserveBlackForGraphics; }

    void setDefaultGraySpace(const shared_ptr<IDOMColorSpace>& space) override {
        setDefaultSpace(m_graySpace, space, 1, eColorSpaceDeviceGray);
    }
    void setDefaultRGBSpace(const shared_ptr<IDOMColorSpace>& space) override {
        setDefaultSpace(m_rgbSpace, space, 3, eColorSpaceDeviceRGB);
    }
    void setDefaultCMYKSpace(const shared_ptr<IDOMColorSpace>& space) override {
        setDefaultSpace(m_cmykSpace, space, 4, eColorSpaceDeviceCMYK);
    }
    shared_ptr<IDOMColorSpace> getDefaultGraySpace() override {
        CEDLLock lock(m_lock);
        if (!m_graySpace)
            m_graySpace = IDOMColorSpacesGray::create(m_factory);
        return m_graySpace;
    }
    shared_ptr<IDOMColorSpace> getDefaultRGBSpace() override {
        CEDLLock lock(m_lock);
        if (!m_rgbSpace)
            m_rgbSpace = IDOMColorSpacesRGB::create(m_factory);
        return m_rgbSpace;
    }
    // Creating the space calls getDefaultCMYKProfile, which takes m_lock again in builtIn. The
    // lock must therefore be one that the same thread can enter twice. getICCProfile relies on
    // this too.
    shared_ptr<IDOMColorSpace> getDefaultCMYKSpace() override {
        CEDLLock lock(m_lock);
        if (!m_cmykSpace)
            m_cmykSpace = IDOMColorSpaceICCBased::create(m_factory, getDefaultCMYKProfile());
        return m_cmykSpace;
    }
    shared_ptr<IDOMColorSpace> getEffectiveColorSpace(const shared_ptr<IDOMColorSpace>& space) override {
        // A null space is given the type Indexed merely to reach the default branch, which returns
        // it unchanged. Callers thus get null back for null.
        switch (space ? space->getColorSpaceType() : eColorSpaceIndexed) {
        case eColorSpaceDeviceGray:
            return getDefaultGraySpace();
        case eColorSpaceDeviceRGB:
            return getDefaultRGBSpace();
        case eColorSpaceDeviceCMYK:
            return getDefaultCMYKSpace();
        default:
            return space;
        }
    }
    // Returns the profile as a document resource, unlike getProfileForSpace, which returns an
    // opened one. The lock taken for device CMYK ends with its block, before the general path
    // runs.
    shared_ptr<IDOMICCProfile> getICCProfile(const shared_ptr<IDOMColorSpace>& space) override {
        if (space && space->getColorSpaceType() == eColorSpaceDeviceCMYK) {
            CEDLLock lock(m_lock);
            if (!m_cmykSpace) // Its making would open the profile, which takes a while.
                return getDefaultCMYKProfile();
        }
        auto effective = getEffectiveColorSpace(space);
        if (!effective)
            throwError(errBadArguments);
        switch (effective->getColorSpaceType()) {
        case eColorSpacesRGB:
            return getSRGBProfile();
        case eColorSpacesGray:
            return getSGrayProfile();
        case eColorSpacescRGB:
            return getScRGBProfile();
        case eColorSpaceICCBased:
            return dynamicCast<IDOMColorSpaceICCBased>(effective)->getProfile();
        // Spaces such as Lab have no profile to hand out. That is reported as null and not as an
        // error, so callers must test the result.
        default:
            return nullptr;
        }
    }

    shared_ptr<IDOMICCProfile> createCalGrayProfile(const Numbers& whitePoint, double gamma,
                                                    const Numbers& blackPoint) override {
        return resource(makeCalGrayProfile(whitePoint, gamma, blackPoint));
    }
    shared_ptr<IDOMICCProfile> createGrayProfileFromCurve(const Numbers& whitePoint, const CEDLVector<float>& curve,
                                                          const Numbers& blackPoint) override {
        return resource(makeGrayProfileFromCurve(whitePoint, curve, blackPoint));
    }
    shared_ptr<IDOMICCProfile> createCalRGBProfile(const Numbers& whitePoint, const Numbers& gamma,
                                                   const Numbers& matrix, const Numbers& blackPoint) override {
        return resource(makeCalRGBProfile(whitePoint, gamma, matrix, blackPoint));
    }
    shared_ptr<IDOMICCProfile> createXYZProfile(const Numbers& whitePoint, const Numbers& blackPoint) override {
        return resource(makeXYZProfile(whitePoint, blackPoint));
    }

    // The text depends on the intent as well as on the space, so both go into the key. Each entry
    // is charged with the length of its text, which is what makes the limit of m_csas a number of
    // bytes. An intent outside the four standard ones throws before anything is looked up.
    CEDLVector<uint8_t> getPostScriptCSA(const shared_ptr<IDOMColorSpace>& space, eRenderingIntent intent) override {
        if (intent < eIntentPerceptual || intent > eIntentAbsoluteColorimetric)
            throwError(errBadArguments);
        uint64_t key = hashOf(space);
        hashValue(intent, key);
        CEDLVector<uint8_t> text;
        if (!m_csas.contains(key, text)) {
            text = getProfileForSpace(space)->getPostScriptCSA(intent);
            m_csas.insert(key, text, text.size());
        }
        return text;
    }
    bool getEmbeddedPostScriptCSA(CEDLVector<uint8_t>& text, const shared_ptr<IDOMColorSpace>& space) override {
        return getProfileForSpace(space)->getEmbeddedPostScriptCSA(text);
    }

    void addDeviceLink(const shared_ptr<IDOMColorSpace>& source, const shared_ptr<IDOMColorSpace>& destination,
                       const shared_ptr<IDOMICCProfile>& link) override;
    // The profiles are wrapped in new spaces. These still match other spaces over equal profiles,
    // because links are compared by profile hashes and not by objects.
    void addDeviceLink(const shared_ptr<IDOMICCProfile>& source, const shared_ptr<IDOMICCProfile>& destination,
                       const shared_ptr<IDOMICCProfile>& link) override {
        addDeviceLink(spaceOf(source), spaceOf(destination), link);
    }
    uint32_t getNumDeviceLinks() override {
        CEDLLock lock(m_deviceLinkLock);
        return uint32_t(m_deviceLinks.size());
    }
    // The list can change between getNumDeviceLinks and this call. An index that has become too
    // large throws and leaves the three results untouched.
    void getDeviceLink(uint32_t index, shared_ptr<IDOMColorSpace>& source, shared_ptr<IDOMColorSpace>& destination,
                       shared_ptr<IDOMICCProfile>& link) override {
        CEDLLock lock(m_deviceLinkLock);
        if (index >= m_deviceLinks.size())
            throwError(errBadArguments);
        const DeviceLink& entry = m_deviceLinks[index];
        source = entry.source;
        destination = entry.destination;
        link = entry.link;
    }
    // The hashes are found before the lock is taken, as that may mean opening profiles. Removing a
    // pair that isn't registered does nothing. Cached transforms can stay: a transform of a link
    // has the link's hash in its key, and findEnds no longer chooses that link.
    void removeDeviceLink(const shared_ptr<IDOMColorSpace>& source,
                          const shared_ptr<IDOMColorSpace>& destination) override {
        uint64_t sourceKey = getProfileForSpace(source)->getHash();
        uint64_t destinationKey = getProfileForSpace(destination)->getHash();
        CEDLLock lock(m_deviceLinkLock);
        std::erase_if(m_deviceLinks, [&](auto& entry) { return entry.matches(sourceKey, destinationKey); });
        m_hasDeviceLinks = !m_deviceLinks.empty();
    }
    void removeDeviceLink(const shared_ptr<IDOMICCProfile>& source,
                          const shared_ptr<IDOMICCProfile>& destination) override {
        removeDeviceLink(spaceOf(source), spaceOf(destination));
    }

private:
    // One registered link. The link resource is kept for getDeviceLink to return, while the opened
    // profile is what conversions use, so that they needn't read the stream again.
    struct DeviceLink {
        uint64_t sourceKey, destinationKey; // These are hashes of the profiles.
        shared_ptr<IDOMColorSpace> source, destination;
        shared_ptr<IDOMICCProfile> link;
        shared_ptr<CLcmsProfile> profile; // This is the opened link.
        bool matches(uint64_t from, uint64_t to) const { return sourceKey == from && destinationKey == to; }
    };

    // This is what a conversion needs to know about its source and its destination.
    struct Ends {
        shared_ptr<IDOMColorSpace> source, destination; // These are effective spaces. The destination may be null.
        // When a device link does the work, it stands in sourceProfile and destinationProfile is
        // null. The spaces above keep describing the real ends even then.
        shared_ptr<CLcmsProfile> sourceProfile, destinationProfile;
        // Alpha isn't counted here. Strides are made by adding one to these numbers where pixels
        // have alpha.
        uint32_t inputs, outputs; // These are numbers of components.
        bool same;                // The values can be copied.
    };
    Ends findEnds(const shared_ptr<IDOMColorSpace>& source, const shared_ptr<IDOMColorSpace>& destination);
    void convertRangedSamples(const shared_ptr<IDOMColorSpace>& source, const shared_ptr<IDOMColorSpace>& destination,
                              const Ends& ends, uint32_t pixels, bool hasAlpha, eRenderingIntent intent,
                              eBlackPointCompensation blackPointCompensation, const uint16_t* in, uint16_t* out);
    // The kind is part of the key in getTransform, so one pair of profiles can have a separate
    // cached transform for each of these.
    enum eTransformKind : uint32_t { eUsual, eGamutTest, eWithoutTables };
    shared_ptr<CLcmsTransform> getTransform(const Ends& ends, eCmmPixelType pixelType, eRenderingIntent intent,
                                            eBlackPointCompensation blackPointCompensation,
                                            eTransformKind kind = eUsual);
    shared_ptr<CLabXyzConverter> getLabConverter(const shared_ptr<IDOMColorSpace>& space);
    // This looks at the spaces as the caller gave them, before defaults replace them. An ICC based
    // gray space therefore doesn't count, even if it is the default for device gray. A null
    // destination gives false.
    bool isGrayToBlack(const shared_ptr<IDOMColorSpace>& source, const shared_ptr<IDOMColorSpace>& destination) const {
        return m_convertGrayToBlack && source && destination && source->getColorSpaceType() == eColorSpaceDeviceGray &&
               destination->getColorSpaceType() == eColorSpaceDeviceCMYK;
    }
    // Returns the colours as a float transform from the source expects them.
    const float* encodeColors(const Ends& ends, const float* values, float* work, uint32_t count, uint32_t stride,
                              eRenderingIntent intent);

    shared_ptr<CLcmsProfile> openProfile(const shared_ptr<IDOMColorSpace>& space) const {
        switch (space->getColorSpaceType()) {
        case eColorSpacesRGB:
            return CLcmsProfile::create(dizGetBuiltInSrgbProfile());
        case eColorSpacesGray:
            return CLcmsProfile::create(dizGetBuiltInGrayProfile());
        case eColorSpacescRGB:
            return CLcmsProfile::create(dizGetBuiltInScRgbProfile());
        case eColorSpaceICCBased:
            return loadProfile(dynamicCast<IDOMColorSpaceICCBased>(space)->getProfile());
        case eColorSpaceLAB:
            return CLcmsProfile::createXYZ(); // A CLabXyzConverter stands before or behind it.
        // Device, Indexed and DeviceN spaces have no profile of their own and end here.
        default:
            throwError(errColorConversion);
        }
    }
    // Reads the whole stream into memory, and treats an empty one as a failed read. The buffer
    // ends with this function, so the opened profile must not depend on it afterwards.
    static shared_ptr<CLcmsProfile> loadProfile(const shared_ptr<IDOMICCProfile>& profile) {
        if (!profile)
            throwError(errBadArguments);
        CEDLBuffer bytes;
        if (!IInputStream::readAllToBuffer(profile->getStream(), bytes) || bytes.empty())
            throwError(errIO);
        return CLcmsProfile::create({bytes.data(), bytes.length()});
    }

    void setDefaultSpace(shared_ptr<IDOMColorSpace>& field, const shared_ptr<IDOMColorSpace>& space,
                         uint32_t components, eColorSpaceType device) {
        if (!space || space->getNumComponents() != components)
            throwError(errBadArguments);
        eColorSpaceType type = space->getColorSpaceType();
        // A device space as its own default would come back unchanged from getEffectiveColorSpace,
        // and openProfile would then throw at every conversion. Indexed and DeviceN are refused
        // because they can't be opened either. The other device spaces already fail the test of
        // components, which are 1, 3 and 4.
        if (type == device || type == eColorSpaceIndexed || type == eColorSpaceDeviceN)
            throwError(errBadArguments);
        CEDLLock lock(m_lock);
        field = space;
    }
    // The callers pass a temporary vector while the returned resource lives on, so the stream has
    // to hold bytes of its own. This call passes true where builtIn passes false.
    shared_ptr<IDOMICCProfile> resource(const CEDLVector<uint8_t>& bytes) const {
        auto stream = IInputStream::createFromMemory(m_factory, bytes.data(), bytes.size(), true, false);
        return IDOMICCProfile::create(m_factory, stream, bytes.size());
    }
    // Makes the resource at the first request and returns the same object afterwards. The field
    // must be one of those that m_lock guards.
    shared_ptr<IDOMICCProfile> builtIn(shared_ptr<IDOMICCProfile>& field, std::span<const uint8_t> bytes) {
        CEDLLock lock(m_lock);
        if (!field) {
            auto stream = IInputStream::createFromMemory(m_factory, bytes.data(), int64_t(bytes.size()), false, false);
            field = IDOMICCProfile::create(m_factory, stream, int64_t(bytes.size()));
        }
        return field;
    }
    shared_ptr<IDOMColorSpace> spaceOf(const shared_ptr<IDOMICCProfile>& profile) const {
        return IDOMColorSpaceICCBased::create(m_factory, profile);
    }

    // The manager doesn't own the factory, which must stay alive as long as the manager may create
    // spaces, profiles or streams with it.
    IEDLClassFactory* const m_factory;

    // These are set before other threads use the manager.
    bool m_convertGrayToBlack = false;
    eBlackPointCompensation m_blackPointCompensation = eBPCDefault;
    bool m_preserveBlackForText = false;
    bool m_preserveBlackForGraphics = false;

    CEDLCriticalSection m_lock; // It guards the next seven, which are made on demand.
    shared_ptr<IDOMICCProfile> m_cmykProfile, m_sGrayProfile, m_sRGBProfile, m_scRGBProfile;
    shared_ptr<IDOMColorSpace> m_graySpace, m_rgbSpace, m_cmykSpace;

    // The keys of these caches are hashes of what the entries were made from.
    CEDLCache<shared_ptr<CLcmsProfile>> m_profiles{60};
    CEDLCache<shared_ptr<CLabXyzConverter>> m_labConverters{20};
    CEDLCache<shared_ptr<CLcmsTransform>> m_transforms{30};
    CEDLCriticalSection m_transformLock;             // It is held while a transform is made, so that each is made once.
    CEDLCache<CEDLVector<uint8_t>> m_csas{10 << 20}; // The limit is in bytes.

    CEDLCriticalSection m_deviceLinkLock; // It guards the list.
    std::vector<DeviceLink> m_deviceLinks;
    // Lets findEnds skip the lock and the search while no link is registered. It is changed with
    // m_deviceLinkLock held, together with the list.
    std::atomic<bool> m_hasDeviceLinks{false};
};

// Resolves both spaces and fills every field of Ends. The destination may be null only if the
// source's profile is itself a device link, which then determines the number of outputs.
CColorManager::Ends CColorManager::findEnds(const shared_ptr<IDOMColorSpace>& source,
                                            const shared_ptr<IDOMColorSpace>& destination) {
    Ends ends;
    ends.source = getEffectiveColorSpace(source);
    ends.destination = getEffectiveColorSpace(destination);
    ends.sourceProfile = getProfileForSpace(ends.source);
    ends.inputs = ends.source->getNumComponents();
    ends.same = false;
    if (destination) {
        ends.destinationProfile = getProfileForSpace(ends.destination);
        ends.outputs = ends.destination->getNumComponents();
        // Equal profiles alone don't make values interchangeable, since the type of a space also
        // decides how its values are encoded. Lab spaces need a third test: createXYZ takes
        // nothing from the space, so the profile can't tell apart two Lab spaces with different
        // parameters, whereas their own hashes can.
        ends.same =
            ends.sourceProfile->getHash() == ends.destinationProfile->getHash() &&
            ends.source->getColorSpaceType() == ends.destination->getColorSpaceType() &&
            (ends.source->getColorSpaceType() != eColorSpaceLAB || hashOf(ends.source) == hashOf(ends.destination));
    } else {
        if (!ends.sourceProfile->isDeviceLink())
            throwError(errBadArguments);
        ends.outputs = ends.sourceProfile->getNumPCSComponents();
    }
    if (!ends.inputs || !ends.outputs)
        throwError(errBadColorSpace, "Invalid number of components in input or output color space");
    // A link registered for the two profiles does their work.
    if (!ends.same && destination && m_hasDeviceLinks) {
        CEDLLock lock(m_deviceLinkLock);
        for (const DeviceLink& link : m_deviceLinks) {
            if (link.matches(ends.sourceProfile->getHash(), ends.destinationProfile->getHash())) {
                // The numbers of components stay valid because addDeviceLink has compared the
                // link's colour spaces with those of both profiles. The empty destinationProfile
                // tells getTransform to build from the link alone.
                ends.sourceProfile = link.profile;
                ends.destinationProfile.reset();
                // The search must stop here, since another round would call getHash through the
                // pointer that was just reset.
                break;
            }
        }
    }
    return ends;
}

// Returns a cached transform or makes one. The key covers everything that shapes a transform, so a
// new parameter of the creation below must be added to the key too, or callers would receive
// transforms made for other settings.
shared_ptr<CLcmsTransform> CColorManager::getTransform(const Ends& ends, eCmmPixelType pixelType,
                                                       eRenderingIntent intent,
                                                       eBlackPointCompensation blackPointCompensation,
                                                       eTransformKind kind) {
    // The default is put in before the key is formed. A request for the default and one that names
    // the same mode then share an entry, and a changed default can't return an old transform.
    if (blackPointCompensation == eBPCDefault)
        blackPointCompensation = m_blackPointCompensation;
    uint64_t key = ends.sourceProfile->getHash();
    if (ends.destinationProfile)
        hashValue(ends.destinationProfile->getHash(), key);
    for (uint32_t part : {uint32_t(pixelType), uint32_t(intent), uint32_t(blackPointCompensation), uint32_t(kind)})
        hashValue(part, key);
    if (auto transform = m_transforms.get(key))
        return transform;
    CEDLLock lock(m_transformLock);
    // Another thread may have made this transform while this one waited for the lock. The lookup
    // above it takes no m_transformLock, so transforms already cached are available while a new
    // one is being built.
    if (auto transform = m_transforms.get(key))
        return transform;
    // A gamut test needs both profiles and takes no pixel type. isInGamut makes sure that the
    // destination profile is there.
    auto transform = kind == eGamutTest
                         ? CLcmsTransform::createGamutTest(ends.sourceProfile, ends.destinationProfile, intent,
                                                           blackPointCompensation)
                         : CLcmsTransform::create(ends.sourceProfile, ends.destinationProfile, pixelType, intent,
                                                  blackPointCompensation, kind != eWithoutTables);
    m_transforms.insert(key, transform);
    return transform;
}

// Null means that the space isn't Lab or is itself null, and callers use it as that test. The
// converter is built from the space's own parameters, hence the key is the hash of the space and
// not that of a profile.
shared_ptr<CLabXyzConverter> CColorManager::getLabConverter(const shared_ptr<IDOMColorSpace>& space) {
    if (!space || space->getColorSpaceType() != eColorSpaceLAB)
        return nullptr;
    uint64_t key = hashOf(space);
    auto converter = m_labConverters.get(key);
    if (!converter) {
        converter = new CRCObjectSingle<CLabXyzConverter>(dynamic_cast<const IDOMColorSpaceLAB&>(*space));
        m_labConverters.insert(key, converter);
    }
    return converter;
}

// Converts 16-bit samples by way of colour values, as Lab needs: samples span the ranges of their components.
void CColorManager::convertRangedSamples(const shared_ptr<IDOMColorSpace>& source,
                                         const shared_ptr<IDOMColorSpace>& destination, const Ends& ends,
                                         uint32_t pixels, bool hasAlpha, eRenderingIntent intent,
                                         eBlackPointCompensation blackPointCompensation, const uint16_t* in,
                                         uint16_t* out) {
    // A null space stands for the alpha component, which spans 0 to 1.
    auto rangeOf = [](const shared_ptr<IDOMColorSpace>& space, uint32_t component) {
        return space ? componentRangeOf(*space, component) : std::pair(0.0f, 1.0f);
    };
    const uint32_t inStride = ends.inputs + hasAlpha, outStride = ends.outputs + hasAlpha;
    const uint32_t inCount = pixels * inStride, outCount = pixels * outStride;
    WorkBuffer<float> values(inCount), results(outCount);
    for (uint32_t c = 0; c < inStride; ++c) {
        const auto [low, high] = rangeOf(c < ends.inputs ? ends.source : nullptr, c);
        // Sample 0 becomes the low end and 65535 the high end. In a range of -128 to 127, sample
        // 32896 is 128/255 of the way, so it gives -128 + 128 = 0.
        for (uint32_t i = c; i < inCount; i += inStride)
            values.data()[i] = low + in[i] / 65535.0f * (high - low);
    }
    convertColors(int32_t(pixels), hasAlpha, source, destination, intent, blackPointCompensation, values.data(),
                  results.data());
    for (uint32_t c = 0; c < outStride; ++c) {
        const auto [low, high] = rangeOf(c < ends.outputs ? ends.destination : nullptr, c);
        // This reverses the mapping above. Results outside the range are clamped first, as a
        // conversion to an integer type would not cope with them. Adding 0.5 rounds to the nearest
        // sample, and the top value 65535.5 is cut to 65535.
        for (uint32_t i = c; i < outCount; i += outStride)
            out[i] = uint16_t(std::clamp((results.data()[i] - low) / (high - low), 0.0f, 1.0f) * 65535 + 0.5f);
    }
}

// Takes one of two ways. Bytes on both sides go straight through an 8-bit transform unless an end
// is Lab; everything else is unpacked to 16 bits, converted and packed again. The destination may
// be null if the source is a device link.
void CColorManager::convertSamples(int32_t count, bool hasAlpha, const shared_ptr<IDOMColorSpace>& source,
                                   const shared_ptr<IDOMColorSpace>& destination, eRenderingIntent intent,
                                   eBlackPointCompensation blackPointCompensation, const uint8_t* sourceData,
                                   uint8_t* destinationData, uint8_t sourceBits, uint8_t destinationBits,
                                   bool fewPixels) {
    if (count < 1 || !source || !sourceData || !destinationData)
        throwError(errUndefined);
    auto pixels = uint32_t(count);
    uint32_t extra = hasAlpha;
    bool bytes = sourceBits == 8 && destinationBits == 8, grayToBlack = isGrayToBlack(source, destination);
    // This comes before findEnds, so turning device gray into black opens no profile at all.
    if (bytes && grayToBlack)
        return convertGrayToBlack<uint8_t>(sourceData, destinationData, pixels, hasAlpha, 255);
    Ends ends;
    bool lab = false;
    // findEnds is skipped here, so the fields that the rest of the function reads are filled by
    // hand. The profiles stay null, and the branches below must not use them.
    if (grayToBlack) {
        ends.inputs = 1;
        ends.outputs = 4;
        ends.same = false;
    } else {
        ends = findEnds(source, destination);
        // Lab components can have ranges of their own, which an integer transform knows nothing
        // of. Such samples have to pass through convertRangedSamples.
        lab = ends.source->getColorSpaceType() == eColorSpaceLAB ||
              (ends.destination && ends.destination->getColorSpaceType() == eColorSpaceLAB);
    }
    uint32_t sourceStride = ends.inputs + extra, stride = ends.outputs + extra;
    if (bytes && !lab) {
        // Equal ends have equal strides, so one copy covers all components and alpha.
        if (ends.same) {
            std::memcpy(destinationData, sourceData, size_t(pixels) * stride);
            return;
        }
        // For a few pixels a transform without tables is chosen, which has its own cache entry.
        // The 16-bit way below doesn't look at fewPixels.
        getTransform(ends, hasAlpha ? eCPT8Alpha : eCPT8, intent, blackPointCompensation,
                     fewPixels ? eWithoutTables : eUsual)
            ->transform(sourceData, destinationData, pixels);
        if (hasAlpha)
            copyExtra(sourceData, sourceStride, destinationData, stride, pixels);
        return;
    }

    // All other depths are converted with 16 bits.
    auto reader = IBitScaler::createSampleReader(sourceBits);
    auto writer = IBitScaler::createSampleWriter(destinationBits);
    if (!reader || !writer)
        throwError(errUndefined);
    uint32_t inCount = pixels * sourceStride, outCount = pixels * stride;
    WorkBuffer<uint16_t> in(inCount), out(outCount);
    reader->setBuffer(sourceData);
    reader->readSamples(in.data(), inCount);
    // The steps below take 65535 as the full value, so samples of other depths are scaled up in
    // place, alpha included.
    if (sourceBits != 16)
        IBitScaler::create(sourceBits, 16)->scaleSamples(in.data(), in.data(), inCount);

    // The order of these branches matters: the profiles are null for gray to black, so that case
    // must be caught before the transform is requested.
    if (ends.same) {
        std::copy_n(in.data(), inCount, out.data());
    } else if (grayToBlack) {
        convertGrayToBlack<uint16_t>(in.data(), out.data(), pixels, hasAlpha, 65535);
    } else if (lab) {
        convertRangedSamples(source, destination, ends, pixels, hasAlpha, intent, blackPointCompensation, in.data(),
                             out.data());
    } else {
        getTransform(ends, hasAlpha ? eCPT16Alpha : eCPT16, intent, blackPointCompensation)
            ->transform(in.data(), out.data(), pixels);
    }
    // Transforms leave alpha to the caller. The other branches have carried it over already, and
    // copying it again gives them the exact source value. This must happen before the depth is
    // reduced, while both buffers still hold 16 bits.
    if (hasAlpha)
        copyExtra(in.data(), sourceStride, out.data(), stride, pixels);

    // The high byte is kept without rounding: 0xFFFF gives 255 and 0x80FF gives 128.
    if (destinationBits == 8) {
        for (uint32_t i = 0; i < outCount; ++i)
            destinationData[i] = uint8_t(out.data()[i] >> 8);
        return;
    }
    if (destinationBits != 16)
        IBitScaler::create(16, destinationBits)->scaleSamples(out.data(), out.data(), outCount);
    writer->setBuffer(destinationData);
    writer->writeSamples(out.data(), outCount);
}

// The result is either values itself or work, which must have room for count * stride floats.
// Callers must use the returned pointer and not assume that work was filled.
const float* CColorManager::encodeColors(const Ends& ends, const float* values, float* work, uint32_t count,
                                         uint32_t stride, eRenderingIntent intent) {
    if (auto converter = getLabConverter(ends.source)) {
        // openProfile gives a Lab space an XYZ profile, so its colours must be turned into XYZ
        // before the transform sees them.
        converter->labToXyz(values, work, count, stride, intent);
        return work;
    }
    if (!ends.sourceProfile->isLab())
        return values;
    // An ICC profile whose data is Lab expects all three values between 0 and 1. The colour 50, 0,
    // 0 becomes 0.5, 128/255, 128/255. Alpha isn't written to work, so convertColors copies it
    // from the original values.
    for (uint32_t i = 0; i < count * stride; i += stride) {
        work[i] = values[i] / 100;
        work[i + 1] = (values[i + 1] + 128) / 255;
        work[i + 2] = (values[i + 2] + 128) / 255;
    }
    return work;
}

// Works on colours in the natural ranges of their spaces. The order is fixed: encode, transform,
// copy alpha, decode Lab, then clip to the destination's ranges and neutralise grays. Equal ends
// skip the conversion but are still clipped.
void CColorManager::convertColors(int32_t count, bool hasAlpha, const shared_ptr<IDOMColorSpace>& source,
                                  const shared_ptr<IDOMColorSpace>& destination, eRenderingIntent intent,
                                  eBlackPointCompensation blackPointCompensation, const float* sourceValues,
                                  float* destinationValues) {
    if (count < 1 || !source || !sourceValues || !destinationValues)
        throwError(errBadArguments);
    auto pixels = uint32_t(count);
    if (isGrayToBlack(source, destination))
        return convertGrayToBlack(sourceValues, destinationValues, pixels, hasAlpha, 1.0f);
    Ends ends = findEnds(source, destination);
    if (ends.outputs > maxComponents)
        throwError(errBadColorSpace, "Invalid number of components in output color space");
    uint32_t sourceStride = ends.inputs + hasAlpha, stride = ends.outputs + hasAlpha;
    if (ends.same) {
        std::copy_n(sourceValues, size_t(pixels) * stride, destinationValues);
    } else {
        WorkBuffer<float> work(size_t(pixels) * sourceStride);
        const float* encoded = encodeColors(ends, sourceValues, work.data(), pixels, sourceStride, intent);
        getTransform(ends, hasAlpha ? eCPTFloatAlpha : eCPTFloat, intent, blackPointCompensation)
            ->transform(encoded, destinationValues, pixels);
        if (hasAlpha)
            copyExtra(sourceValues, sourceStride, destinationValues, stride, pixels);
        // With a device link the output is what the link calls its PCS, so the question goes to
        // the link when there is no destination profile.
        bool lab = ends.destinationProfile ? ends.destinationProfile->isLab() : ends.sourceProfile->isPCSLab();
        // A Lab space receives XYZ from the transform, which the converter changes in place. The
        // branch after it serves profiles whose own data is Lab.
        if (auto converter = getLabConverter(ends.destination)) {
            converter->xyzToLab(destinationValues, destinationValues, pixels, stride, intent);
        } else if (lab) {
            for (uint32_t i = 0; i < pixels * stride; i += stride) {
                // This undoes the encoding of encodeColors: 0.5 becomes 50, and 128/255 becomes 0.
                destinationValues[i] *= 100;
                destinationValues[i + 1] = destinationValues[i + 1] * 255 - 128;
                destinationValues[i + 2] = destinationValues[i + 2] * 255 - 128;
            }
        }
    }
    // Values of scRGB may lie outside 0 to 1 by design and must not be clipped. Without a
    // destination space no ranges are known.
    if (!ends.destination || ends.destination->getColorSpaceType() == eColorSpacescRGB)
        return;
    // Profiles hold tables of 16 bits, whose rounding leaves a trace of ink in white. As it isn't zero, it would knock
    // out what black text overprints.
    const float rounding = ends.same ? 0 : 1.5f / 65535;
    for (uint32_t c = 0; c < ends.outputs; ++c) {
        const auto [low, high] = componentRangeOf(*ends.destination, c);
        // For a range of 0 to 1 the limit is 1.5/65535, so a leftover of one 16-bit step becomes 0
        // and one of two steps stays. Copied values have no such rounding: their limit is the low
        // end itself, which leaves plain clipping. Alpha lies beyond ends.outputs and isn't
        // touched.
        const float trace = low + rounding * (high - low);
        for (uint32_t i = c; i < pixels * stride; i += stride)
            destinationValues[i] = destinationValues[i] < trace ? low : std::min(destinationValues[i], high);
    }
    // The same rounding tints grays. Printers use black ink alone only for those that are exactly neutral.
    const float tint = ends.same ? 0 : 4.5f / 65535;
    // Equal components mean gray in spaces like RGB but not in Lab, where neutral colours have a
    // and b of zero.
    if (ends.outputs != 3 || ends.destination->getColorSpaceType() == eColorSpaceLAB)
        return;
    // The middle component is the reference. One that is four 16-bit steps away is pulled to it,
    // and one that is five steps away keeps the colour as it is. The outer two may thus be eight
    // steps apart and still be joined. For copied values tint is 0 and the comparison never holds.
    for (float* color = destinationValues; color != destinationValues + size_t(pixels) * stride; color += stride)
        if (std::abs(color[0] - color[1]) < tint && std::abs(color[2] - color[1]) < tint)
            color[0] = color[2] = color[1];
}

// The values carry no alpha, so the stride is the number of inputs. Ends that need no real
// conversion, including gray turned into black ink, count as in gamut without a test.
bool CColorManager::isInGamut(int32_t count, const shared_ptr<IDOMColorSpace>& source,
                              const shared_ptr<IDOMColorSpace>& destination, eRenderingIntent intent,
                              eBlackPointCompensation blackPointCompensation, const float* values) {
    if (count < 1 || !source || !destination || !values)
        throwError(errBadArguments);
    if (isGrayToBlack(source, destination))
        return true;
    Ends ends = findEnds(source, destination);
    if (ends.same)
        return true;
    // The destination was checked for null, so a missing profile means that findEnds put in a
    // link. The profiles of the spaces themselves are taken instead.
    if (!ends.destinationProfile) { // A device link says nothing about gamuts.
        ends.sourceProfile = getProfileForSpace(ends.source);
        ends.destinationProfile = getProfileForSpace(ends.destination);
    }
    WorkBuffer<float> work(size_t(count) * ends.inputs);
    const float* encoded = encodeColors(ends, values, work.data(), uint32_t(count), ends.inputs, intent);
    return getTransform(ends, eCPTFloat, intent, blackPointCompensation, eGamutTest)->inGamut(encoded, uint32_t(count));
}

// Registers a link for the profiles of two spaces. Everything that may be slow or may throw for a
// bad link is done before the lock, so conversions don't wait for it and a refused link leaves the
// list as it was.
void CColorManager::addDeviceLink(const shared_ptr<IDOMColorSpace>& source,
                                  const shared_ptr<IDOMColorSpace>& destination,
                                  const shared_ptr<IDOMICCProfile>& link) {
    if (!source || !destination || !link)
        throwError(errBadArguments);
    auto profile = loadProfile(link), sourceProfile = getProfileForSpace(source);
    auto destinationProfile = getProfileForSpace(destination);
    if (!profile->isDeviceLink())
        throwError(errBadColorSpace, "The specified ICC profile is not DeviceLink");
    // In a device link the colour space names the input and the PCS names the output, so each is
    // compared with the matching end. findEnds relies on this when it keeps the component counts
    // of the spaces.
    if (profile->getColorSpace() != sourceProfile->getColorSpace())
        throwError(errBadColorSpace, "The specified source space and the DeviceLink color space are mismatched");
    if (profile->getPCS() != destinationProfile->getColorSpace())
        throwError(errBadColorSpace, "The specified destination space and the DeviceLink PCS are mismatched");
    DeviceLink entry{sourceProfile->getHash(), destinationProfile->getHash(), source, destination, link, profile};
    CEDLLock lock(m_deviceLinkLock);
    m_hasDeviceLinks = true;
    // A pair has at most one entry, since findEnds takes the first match. A second registration
    // replaces the link and its opened profile together, while getDeviceLink keeps returning the
    // spaces given at first.
    for (DeviceLink& other : m_deviceLinks) {
        if (other.matches(entry.sourceKey, entry.destinationKey)) {
            other.link = link;
            other.profile = profile;
            return;
        }
    }
    m_deviceLinks.push_back(entry);
}

} // namespace

// Returns the factory's single manager and doesn't make a separate one for each call, so settings
// changed through the result affect all other users of that factory. registerColorManager must
// have been called for the factory before.
shared_ptr<IColorManager> IColorManager::create(IEDLClassFactory* factory) {
    if (!factory)
        throwError(errBadArguments);
    auto manager = dynamicCast<IColorManager>(factory->getSingleton(classID));
    if (!manager)
        throwError(errUndefined);
    return manager;
}

// Registers how the manager is made and that the factory keeps one of it. The factory that runs
// the function becomes the manager's m_factory, and the class parameters are ignored.
void registerColorManager(IEDLClassFactory& factory) {
    factory.registerCreateFunction(IColorManager::classID, [](CClassParams*, IEDLClassFactory* owner) {
        return shared_ptr<IEDLObject>(new CRCObjectSingle<CColorManager>(owner));
    });
    factory.registerSingleton(IColorManager::classID);
}

} // namespace DIZ
