/*
 * Wraps Little CMS profiles and transforms in shared objects. Profile data are opened, given a
 * perceptual table if they lack one and put through a test conversion before a caller gets the
 * object. A transform is then made from one or two such profiles, and converts pixels or tells
 * whether colours are within a gamut. Making transforms, and anything that touches library-wide
 * state or alters a profile for a moment, runs under the lock of lcmsGlobalLock, while finished
 * transforms convert without it. Memory watches, mostly read by requireMade, keep a lack of memory
 * apart from bad data.
 */
#include "common/libcmm/lcmsprofile.h"

#include "common/support/colorlookup.h"
#include "controller/values/byteorder.h"
#include "controller/edlerror.h"
#include "controller/values/edlhash.h"
#include "controller/text/textencoding.h"
#include "dom/domtypes.h"
#include "platform/lcmsmemory.h"
#include "platform/lcmsspace.h"

#include <lcms2.h>
#include <cstring>
#include <memory>
#include <vector>

namespace DIZ {

CEDLCriticalSection& lcmsGlobalLock() {
    static auto* lock = new CEDLCriticalSection; // It outlives whatever still uses it when the process ends.
    return *lock;
}

namespace {

// Unknown signatures throw, so callers get 1 to 15, which fits arrays of cmsMAXCHANNELS.
uint8_t componentCount(uint32_t colorSpace) {
    switch (colorSpace) {
    case cmsSigGrayData:
        return 1;
    case cmsSig2colorData:
        return 2;
    case cmsSigRgbData:
    case cmsSigCmyData:
    case cmsSigXYZData:
    case cmsSigLabData:
    case cmsSigLuvData:
    case cmsSigYCbCrData:
    case cmsSigYxyData:
    case cmsSigHsvData:
    case cmsSigHlsData:
    case cmsSig3colorData:
        return 3;
    case cmsSigCmykData:
    case cmsSig4colorData:
        return 4;
    }
    // The others are called "5CLR" to "FCLR".
    uint32_t digit = colorSpace >> 24;
    // The lower three bytes must be "CLR", and the top one is a hexadecimal digit: "6CLR" gives 6,
    // "ACLR" gives 10. The switch has dealt with 2 to 4, and "1CLR" throws.
    if ((colorSpace & 0xFFFFFF) == (cmsSig5colorData & 0xFFFFFF)) {
        if (digit >= '5' && digit <= '9')
            return uint8_t(digit - '0');
        if (digit >= 'A' && digit <= 'F')
            return uint8_t(digit - 'A' + 10);
    }
    throwError(errBadColorSpace, "Profile has unexpected ICC color space");
}

} // namespace

// Checks what the library made while the watch lived.
static void requireMade(bool made, const platform::lcms_memory_watch& memory, const char* text = "") {
    // Refused memory is tested first, since it can be the reason why nothing was made, and the
    // data would get the blame. It throws even if there is a result, which may be incomplete.
    if (memory.was_refused())
        throwError(errOutOfMemory);
    if (!made)
        throwError(errBadColorSpace, text);
}

// The library takes the perceptual table for each intent that has none. Some profiles only have another one.
static void supplyPerceptualTable(void* profile, cmsTagSignature perceptual, cmsTagSignature colorimetric,
                                  cmsTagSignature saturation) {
    // Saturation is only a candidate here. The next line tests whether it exists, so a profile
    // with neither table stays as it is.
    const cmsTagSignature other = cmsIsTag(profile, colorimetric) ? colorimetric : saturation;
    // A profile with nothing but AToB2, for example, gets AToB0 as a link to it. An existing
    // perceptual table is kept, and matrix profiles are left alone because they convert without
    // tables.
    if (cmsIsTag(profile, other) && !cmsIsTag(profile, perceptual) && !cmsIsMatrixShaper(profile))
        cmsLinkTag(profile, perceptual, other);
}

// Takes over the handle, which the destructor closes. The header fields are read once, so
// m_version stays right while WithoutForcedCompensation has put another version into the handle.
CLcmsProfile::CLcmsProfile(void* handle, uint64_t hash)
    : m_handle(handle), m_hash(hash), m_colorSpace(cmsGetColorSpace(handle)), m_pcs(cmsGetPCS(handle)),
      m_deviceClass(cmsGetDeviceClass(handle)), m_version(cmsGetEncodedICCversion(handle)) {}

CLcmsProfile::~CLcmsProfile() { cmsCloseProfile(m_handle); }

// Without a destination, the first profile is a device link.
static bool canTransform(void* from, void* to) {
    if (!from) // The library had no memory for it.
        return false;
    // Samples are 32-bit floats and the space gives the number of channels, so RGB has three
    // channels of four bytes.
    const auto formatOf = [](cmsColorSpaceSignature space) {
        return CHANNELS_SH(cmsChannelsOf(space)) | FLOAT_SH(1) | BYTES_SH(4);
    };
    // The transform is deleted at once, so tables to speed it up would be wasted work.
    constexpr uint32_t flags = cmsFLAGS_NOCACHE | cmsFLAGS_NOOPTIMIZE;
    constexpr uint32_t intent = INTENT_RELATIVE_COLORIMETRIC; // The library takes the perceptual tables if it must.
    // A device link names its output space in the PCS field, which gives the second format when
    // there is no destination.
    void* transform = cmsCreateTransform(from, formatOf(cmsGetColorSpace(from)), to,
                                         formatOf(to ? cmsGetColorSpace(to) : cmsGetPCS(from)), intent, flags);
    if (transform)
        cmsDeleteTransform(transform);
    // Only whether the pointer was null matters to the callers.
    return transform;
}

// The library opens profiles with damaged or missing tags too, and then converts nothing with them.
static bool canConvert(void* handle) {
    // A device link holds a whole conversion and is tried alone. Other profiles need Lab as a
    // partner.
    if (cmsGetDeviceClass(handle) == cmsSigLinkClass)
        return canTransform(handle, nullptr);
    const std::unique_ptr<void, int (*)(void*)> lab(cmsCreateLab4Profile(nullptr), cmsCloseProfile);
    const bool isPrinter = cmsGetDeviceClass(handle) == cmsSigOutputClass; // Some of these only lead to the device.
    // A printer's profile also passes if it works in the opposite direction only. Passing doesn't
    // show that colours can be converted to the profile; isDestination answers that.
    return canTransform(handle, lab.get()) || (isPrinter && canTransform(lab.get(), handle));
}

// Empty data throw errBadArguments; data that the library can't open or can't convert with throw
// errBadColorSpace.
shared_ptr<CLcmsProfile> CLcmsProfile::create(std::span<const uint8_t> data) {
    if (data.empty())
        throwError(errBadArguments);
    uint64_t hash = 0;
    hashBytes(data.data(), uint32_t(data.size()), hash);
    const platform::lcms_memory_watch memory;
    void* handle = cmsOpenProfileFromMem(data.data(), cmsUInt32Number(data.size()));
    if (!handle)
        requireMade(false, memory, "Failed to internally load ICC profile");
    // The links must be there before canConvert runs. It asks for the relative colorimetric
    // intent, and in a profile with only a saturation table the library would find neither that
    // table nor the perceptual one.
    supplyPerceptualTable(handle, cmsSigAToB0Tag, cmsSigAToB1Tag, cmsSigAToB2Tag);
    supplyPerceptualTable(handle, cmsSigBToA0Tag, cmsSigBToA1Tag, cmsSigBToA2Tag);
    // From here on the object owns the handle, which is thus closed if the next line throws.
    const shared_ptr<CLcmsProfile> profile = new CRCObjectSingle<CLcmsProfile>(handle, hash);
    requireMade(canConvert(handle), memory, "The ICC profile is damaged");
    return profile;
}

shared_ptr<CLcmsProfile> CLcmsProfile::createXYZ() {
    uint64_t hash = 0;
    // There are no profile bytes to hash, so a fixed text gives all XYZ profiles made here the
    // same hash.
    hashText("lcmsxyzprofile", hash);
    const platform::lcms_memory_watch memory;
    void* handle = cmsCreateXYZProfile();
    if (!handle)
        requireMade(false, memory);
    return new CRCObjectSingle<CLcmsProfile>(handle, hash);
}

// Throws errBadColorSpace if componentCount doesn't know the space, as the next method does.
uint8_t CLcmsProfile::getNumComponents() const { return componentCount(m_colorSpace); }
uint8_t CLcmsProfile::getNumPCSComponents() const { return componentCount(m_pcs); }
bool CLcmsProfile::isDeviceLink() const { return m_deviceClass == cmsSigLinkClass; }
// Tries a conversion from Lab once and keeps the answer for all threads. Don't call this with the
// global lock held: another thread may be inside call_once waiting for that lock, while the holder
// waits for call_once to end.
bool CLcmsProfile::isDestination() const {
    std::call_once(m_isTried, [this] {
        CEDLLock lock(lcmsGlobalLock());
        const platform::lcms_memory_watch memory;
        const std::unique_ptr<void, int (*)(void*)> lab(cmsCreateLab4Profile(nullptr), cmsCloseProfile);
        m_isDestination = !isDeviceLink() && canTransform(lab.get(), m_handle);
        if (memory.was_refused())
            throwError(errOutOfMemory); // The next caller tries again.
    });
    return m_isDestination;
}
bool CLcmsProfile::suitsDocuments() const {
    switch (m_colorSpace) {
    case cmsSigGrayData:
    case cmsSigRgbData:
    case cmsSigCmykData:
    case cmsSigLabData:
    case cmsSigXYZData:
        // A device link that starts from RGB has the same space in its header as a monitor's
        // profile, so the class must be tested too.
        return m_deviceClass != cmsSigLinkClass && m_deviceClass != cmsSigNamedColorClass;
    default:
        return false;
    }
}
bool CLcmsProfile::isLab() const { return m_colorSpace == cmsSigLabData; }
bool CLcmsProfile::isPCSLab() const { return m_pcs == cmsSigLabData; }

eRenderingIntent CLcmsProfile::getRenderingIntent() const {
    // Only the field's lower half has the intent. Profiles that macOS put into its documents have a bit in the upper
    // half.
    const uint32_t intent = cmsGetHeaderRenderingIntent(m_handle) & 0xFFFF;
    // A field of 0x00010001 arrives here as 1. Larger values than the last intent throw, so that
    // the cast can't make an enumerator that doesn't exist.
    if (intent > eIntentAbsoluteColorimetric)
        throwError(errBadColorSpace);
    return eRenderingIntent(intent);
}

bool CLcmsProfile::isIntentSupported(eRenderingIntent intent, bool asInput) const {
    // A device link can only be the source of a transform, as CLcmsTransform::create demands.
    if (isDeviceLink() && !asInput)
        return false;
    return cmsIsIntentSupported(m_handle, uint32_t(intent), asInput ? LCMS_USED_AS_INPUT : LCMS_USED_AS_OUTPUT);
}

// The version has one decimal digit in each four bits, from the top: 0x04200000 gives major 0 * 10
// + 4 = 4 and minor 2. A digit above 9 throws.
void CLcmsProfile::getVersion(uint8_t& major, uint8_t& minor) const {
    auto digit = [this](int shift) {
        uint32_t value = m_version >> shift & 15;
        if (value > 9)
            throwError(errBadColorSpace, "Invalid ICC profile version");
        return value;
    };
    major = uint8_t(digit(28) * 10 + digit(24));
    minor = uint8_t(digit(20));
}

CEDLString CLcmsProfile::getDescription() const {
    auto read = [this](wchar_t* text, uint32_t size) {
        return cmsGetProfileInfo(m_handle, cmsInfoDescription, cmsNoLanguage, cmsNoCountry, text, size);
    };
    // Without a buffer the library returns the size it needs in bytes, hence the division. 0 means
    // that there is no description.
    std::u32string text(read(nullptr, 0) / sizeof(wchar_t), U'\0');
    static_assert(sizeof(wchar_t) == sizeof(char32_t));
    if (text.empty() || !read(reinterpret_cast<wchar_t*>(text.data()), uint32_t(text.size() * sizeof(wchar_t))))
        return {};
    // This drops the terminator. If the text is all zeros, the search returns npos, and npos + 1
    // wraps to 0, which leaves an empty string.
    text.resize(text.find_last_not_of(U'\0') + 1);
    CEDLString utf8;
    if (!dizUtf32ToUtf8(text, utf8))
        throwError(errInvalidUnicode);
    return utf8;
}

// Usual spaces have fixed names. For others the names are read from the raw tag, whose sizes are
// all checked before use, because they come from the profile.
CEDLVector<CEDLString> CLcmsProfile::getColorantNames() const {
    switch (m_colorSpace) {
    case cmsSigGrayData:
        return {"Gray"};
    case cmsSigRgbData:
        return {"Red", "Green", "Blue"};
    case cmsSigCmyData:
        return {"Cyan", "Magenta", "Yellow"};
    case cmsSigCmykData:
        return {"Cyan", "Magenta", "Yellow", "Black"};
    }
    if (!cmsIsTag(m_handle, cmsSigColorantTableTag))
        throwError(errColorantName, "ICC profile has no 'clrt' tag, so no colorant names could be determined");
    // The tag has a head of 12 bytes with the count, and entries of 38 bytes that begin with a name of 32.
    constexpr uint32_t headSize = 12, entrySize = 38, nameSize = 32;
    std::vector<uint8_t> tag(cmsReadRawTag(m_handle, cmsSigColorantTableTag, nullptr, 0));
    uint32_t size = uint32_t(tag.size());
    // The first read, without a buffer, only returned the size. A second one of different length
    // counts as a failure.
    if (!size || cmsReadRawTag(m_handle, cmsSigColorantTableTag, tag.data(), size) != size)
        throwError(errColorantName, "Could not read ICC 'clrt' tag");
    // The size is tested first so that the comparison stays within the tag.
    if (size < headSize || std::memcmp(tag.data(), "clrt\0\0\0\0", 8))
        throwError(errColorantName, "ICC profile 'clrt' tag does not have expected format");
    uint32_t count = dizReadUInt32(&tag[8], dizBigEndian);
    // This also limits the count to 15, so the product below can't overflow. Four inks need 12 + 4
    // * 38 = 164 bytes.
    if (count != getNumComponents())
        throwError(errColorantName, "ICC profile 'clrt' tag has different number of components to profile");
    if (size < headSize + count * entrySize)
        throwError(errIndex);
    CEDLVector<CEDLString> names;
    for (uint32_t i = 0; i < count; ++i) {
        const char* name = reinterpret_cast<const char*>(&tag[headSize + i * entrySize]);
        // The name is read up to its first zero, so without one in its last byte the reading could
        // run on into the next field.
        if (name[nameSize - 1])
            throwError(errColorantName, "ICC profile 'clrt' colorant name not NULL terminated");
        names.push_back(name);
    }
    return names;
}

CEDLVector<uint8_t> CLcmsProfile::getPostScriptCSA(eRenderingIntent intent) const {
    CEDLLock lock(lcmsGlobalLock());
    const platform::lcms_memory_watch memory;
    const std::string text = platform::lcms_postscript_space(m_handle, uint32_t(intent));
    // An empty text is how a failure shows here.
    requireMade(!text.empty(), memory, "Unable to produce PostScript CSA for an ICC based colour space");
    return {reinterpret_cast<const uint8_t*>(text.data()), uint32_t(text.size())};
}

bool CLcmsProfile::getEmbeddedPostScriptCSA(CEDLVector<uint8_t>& text) const {
    CEDLLock lock(lcmsGlobalLock());
    text.clear();
    const platform::lcms_memory_watch memory;
    // The library owns what it returns, so the bytes are copied while the lock is held.
    const auto* tag = static_cast<const cmsICCData*>(cmsReadTag(m_handle, cmsSigPs2CSATag));
    requireMade(true, memory); // Most profiles have no such tag.
    if (tag)
        text.append(tag->data, tag->len);
    return !text.empty();
}

namespace {

// The index is an eCmmPixelType, so both lists must keep the same order. EXTRA_SH(1) makes the
// library step over an alpha sample. The number of channels is added later.
constexpr uint32_t formats[] = {
    BYTES_SH(1),
    BYTES_SH(1) | EXTRA_SH(1),
    BYTES_SH(2),
    BYTES_SH(2) | EXTRA_SH(1),
    FLOAT_SH(1) | BYTES_SH(4),
    FLOAT_SH(1) | BYTES_SH(4) | EXTRA_SH(1),
};

// Returns the flags that make the library's tables fine enough for the number of inks.
uint32_t optimisation(const CLcmsProfile& source, uint32_t outputs) {
    uint32_t inputs = source.getNumComponents();
    // Tables grow with the power of the inputs: six of them at 17 points would need 24137569
    // nodes.
    if (source.getColorSpace() == cmsSigXYZData || inputs >= 6)
        return cmsFLAGS_NOOPTIMIZE;
    // This makes 17^5 = 1419857 nodes.
    if (inputs == 5)
        return cmsFLAGS_GRIDPOINTS(17);
    // Three outputs get 20^4 = 160000 nodes, other numbers 30^4 = 810000.
    if (inputs == 4)
        return cmsFLAGS_GRIDPOINTS(outputs == 3 ? 20 : 30);
    return 0;
}

// Turns the ICC signature into the library's own number for the space, at its place in a pixel
// format.
uint32_t spaceInFormat(const CLcmsProfile& profile) {
    return COLORSPACE_SH(uint32_t(_cmsLCMScolorSpace(cmsColorSpaceSignature(profile.getColorSpace()))));
}

// Tells whether samples stand for amounts of light, of which tables have too few for dark colours. The global lock must
// be held.
bool isLinearRGB(void* profile) {
    // The library returns a negative number if it finds no gamma or the profile isn't RGB. A gamma
    // of 1 counts as linear, one of 2.2 doesn't.
    const double gamma = cmsDetectRGBProfileGamma(profile, 0.1);
    return gamma > 0 && gamma < 1.3;
}

// The library compensates black points of version 4 profiles for some intents whatever it is told. While this lives
// they pass as older ones; the global lock must be held.
class WithoutForcedCompensation {
public:
    // Null handles are skipped. If both handles are the same, the second pass already sees 2.4 and
    // records nothing, so the true version is what gets restored.
    WithoutForcedCompensation(std::initializer_list<void*> profiles, bool on) {
        for (void* profile : profiles) {
            uint32_t version = profile && on ? cmsGetEncodedICCversion(profile) : 0;
            if (version >= 0x4000000) {
                m_changed.push_back({profile, version});
                cmsSetEncodedICCversion(profile, 0x2400000);
            }
        }
    }
    ~WithoutForcedCompensation() {
        for (auto& [profile, version] : m_changed)
            cmsSetEncodedICCversion(profile, version);
    }

private:
    std::vector<std::pair<void*, uint32_t>> m_changed;
};

// Only eBPCOn sets the flag. eBPCDefault leaves the library to its own rules, while eBPCOff needs
// WithoutForcedCompensation as well.
uint32_t compensationFlag(eBlackPointCompensation mode) {
    if (mode < eBPCDefault || mode > eBPCOff)
        throwError(errBadArguments);
    return mode == eBPCOn ? cmsFLAGS_BLACKPOINTCOMPENSATION : 0;
}

} // namespace

CLcmsTransform::~CLcmsTransform() {
    // The handle is null if the library failed and requireMade threw in one of the create methods.
    if (m_handle)
        cmsDeleteTransform(m_handle);
}

shared_ptr<CLcmsTransform> CLcmsTransform::create(const shared_ptr<CLcmsProfile>& source,
                                                  const shared_ptr<CLcmsProfile>& destination, eCmmPixelType pixelType,
                                                  eRenderingIntent intent,
                                                  eBlackPointCompensation blackPointCompensation, bool withTables) {
    // The equality catches two cases: a device link with a destination, and another profile
    // without one.
    if (!source || source->isDeviceLink() == bool(destination) || (destination && destination->isDeviceLink()))
        throwError(errBadArguments);
    // This also keeps the index into formats within its bounds.
    if (pixelType > eCPTFloatAlpha)
        throwError(errBadColorSpace, "Internal error - invalid transform parameters");
    uint32_t inputs = source->getNumComponents();
    uint32_t outputs = destination ? destination->getNumComponents() : source->getNumPCSComponents();
    uint32_t flags = cmsFLAGS_NOCACHE | compensationFlag(blackPointCompensation);
    if (pixelType < eCPTFloat)
        flags |= optimisation(*source, outputs);
    // CMYK in eCPT8Alpha, for example, has four channels and one extra byte, so five bytes a
    // pixel.
    uint32_t sourceFormat = CHANNELS_SH(inputs) | formats[pixelType];
    uint32_t targetFormat = CHANNELS_SH(outputs) | formats[pixelType];
    void* target = destination ? destination->m_handle : nullptr;

    // The lock must be taken before isLinearRGB and before the versions change.
    CEDLLock lock(lcmsGlobalLock());
    // The library makes its tables only between spaces that the formats name. Without them a photograph takes several
    // times as long. Grays get a table of their own, and samples of more bits are there for their accuracy.
    if (withTables && pixelType <= eCPT8Alpha && inputs > 1 && destination && !isLinearRGB(source->m_handle)) {
        sourceFormat |= spaceInFormat(*source);
        targetFormat |= spaceInFormat(*destination);
        flags |= cmsFLAGS_NOWHITEONWHITEFIXUP; // White is what the profiles say, as it is in plain colours.
    }
    // This is declared after the lock, so the versions are restored before another thread can get
    // in.
    WithoutForcedCompensation without({source->m_handle, target}, blackPointCompensation == eBPCOff);
    const platform::lcms_memory_watch memory;
    const shared_ptr<CLcmsTransform> transform = new CRCObjectSingle<CLcmsTransform>(
        cmsCreateTransform(source->m_handle, sourceFormat, target, targetFormat, uint32_t(intent), flags), inputs);
    requireMade(transform->m_handle, memory);
    // This must happen before the transform is returned, because it writes members that other
    // threads then read without a lock.
    if (inputs == 1 && pixelType <= eCPT8Alpha)
        transform->keepGrays(outputs, pixelType == eCPT8Alpha);
    return transform;
}

shared_ptr<CLcmsTransform> CLcmsTransform::createGamutTest(const shared_ptr<CLcmsProfile>& source,
                                                           const shared_ptr<CLcmsProfile>& destination,
                                                           eRenderingIntent intent,
                                                           eBlackPointCompensation blackPointCompensation) {
    if (!source || !destination || source->isDeviceLink() || destination->isDeviceLink())
        throwError(errBadArguments);
    uint32_t inputs = source->getNumComponents();
    uint32_t flags = cmsFLAGS_NOCACHE | cmsFLAGS_GAMUTCHECK | cmsFLAGS_SOFTPROOFING | cmsFLAGS_NOOPTIMIZE |
                     compensationFlag(blackPointCompensation);

    CEDLLock lock(lcmsGlobalLock());
    // The alarm is white; a profile that gives nothing but black shows it alone.
    cmsUInt16Number alarm[cmsMAXCHANNELS];
    // The alarm codes belong to the whole library, not to one transform, and inGamut relies on
    // them being white.
    std::fill(std::begin(alarm), std::end(alarm), 0xFFFF);
    cmsSetAlarmCodes(alarm);
    std::unique_ptr<void, int (*)(void*)> black(cmsCreateNULLProfile(), cmsCloseProfile);
    WithoutForcedCompensation without({source->m_handle, destination->m_handle}, blackPointCompensation == eBPCOff);
    const platform::lcms_memory_watch memory;
    // The destination takes the place of the proofed device, whose gamut is tested. The output
    // goes to the black profile, so one gray byte tells the result.
    const shared_ptr<CLcmsTransform> transform = new CRCObjectSingle<CLcmsTransform>(
        cmsCreateProofingTransform(source->m_handle, CHANNELS_SH(inputs) | BYTES_SH(2), black.get(), TYPE_GRAY_8,
                                   destination->m_handle, uint32_t(intent), uint32_t(intent), flags),
        inputs);
    requireMade(transform->m_handle, memory);
    return transform;
}

void CLcmsTransform::transform(const void* source, void* destination, uint32_t count) const {
    if (!source || !destination)
        throwError(errBadArguments);
    // An empty table means that the library converts the pixels itself.
    if (m_grays.empty()) {
        cmsDoTransform(m_handle, source, destination, count);
        return;
    }
    // The last arguments are strides: gray with alpha to RGB with alpha reads 2 bytes a pixel and
    // writes 4.
    lookUpColors(m_grays.data(), m_outputs, static_cast<const uint8_t*>(source), 1 + m_alphaBytes,
                 static_cast<uint8_t*>(destination), m_outputs + m_alphaBytes, count);
}

// Converts all 256 grays once and keeps the colours without alpha. For RGB the table has 768
// bytes, and gray 200 is at 600 to 602.
void CLcmsTransform::keepGrays(uint32_t outputs, bool hasAlpha) {
    constexpr uint32_t numGrays = 256;
    m_outputs = outputs;
    m_alphaBytes = hasAlpha;
    // The handle was made for pixels with alpha if there is any, so the buffers need room for it.
    const uint32_t inputStride = 1 + m_alphaBytes, outputStride = outputs + m_alphaBytes;
    std::vector<uint8_t> grays(numGrays * inputStride), colors(numGrays * outputStride);
    for (uint32_t i = 0; i < numGrays; ++i)
        grays[i * inputStride] = uint8_t(i);
    cmsDoTransform(m_handle, grays.data(), colors.data(), numGrays);
    m_grays.resize(numGrays * outputs);
    for (uint32_t i = 0; i < numGrays; ++i)
        std::copy_n(&colors[i * outputStride], outputs, &m_grays[i * outputs]);
}

// Stops at the first colour outside the gamut. No colours at all count as inside.
bool CLcmsTransform::inGamut(const float* colors, uint32_t count) const {
    for (uint32_t i = 0; i < count; ++i, colors += m_inputs) {
        uint16_t samples[cmsMAXCHANNELS];
        // Values are clamped and rounded to 16 bits: 0.5 becomes 32768, and 1 or more becomes
        // 65535.
        for (uint32_t k = 0; k < m_inputs; ++k)
            samples[k] = uint16_t(std::clamp(colors[k], 0.0f, 1.0f) * 65535 + 0.5f);
        uint8_t alarm = 0;
        cmsDoTransform(m_handle, samples, &alarm, 1);
        if (alarm == 255)
            return false;
    }
    return true;
}

} // namespace DIZ
