/*
 * Implements colour spaces as factory-made objects and decides when two of them are
 * interchangeable. The kinds without parameters share one template and come out of the factory as
 * singletons, while ICC-based, indexed and LAB spaces are built from a Data record that init
 * checks and copies. The static create functions fill that record, and the class table at the end
 * ties class IDs to the implementations. Comparison goes from cheap to costly: same object, type
 * and hash, then the colour manager's effective spaces, and finally a trial conversion of sample
 * colours.
 */
#include "dom/paint/domcolorspace.h"

#include "dom/domclassid.h"
#include "dom/paint/componentrange.h"
#include "dom/paint/domcolorspaceimpl.h"
#include "dom/paint/domfunction.h"
#include "dom/resources/domiccprofile.h"

#include "controller/attempt.h"

#include <cstring>
#include <cmath>
#include <vector>

namespace DIZ {

DOM_RECORD_BODY(IDOMColorSpaceICCBased::Data, Data);
DOM_RECORD_BODY(IDOMColorSpaceIndexed::Data, Data);

// Compares by definition, not by colour result: two spaces of different types are unequal here
// even if they would render alike. A null on either side throws instead of counting as unequal.
bool colorSpacesEqual(const shared_ptr<IDOMColorSpace>& a, const shared_ptr<IDOMColorSpace>& b) {
    if (!a || !b)
        throwError(errBadArguments);
    if (a == b)
        return true;
    if (a->getColorSpaceType() != b->getColorSpaceType())
        return false;
    // The four types listed carry parameters, so a matching type is not enough and their content
    // hashes decide.
    switch (a->getColorSpaceType()) {
    case eColorSpaceICCBased:
    case eColorSpaceIndexed:
    case eColorSpaceDeviceN:
    case eColorSpaceLAB: {
        // A space that can't be hashed counts as unequal, even to another that fails in the same
        // way. The identity test above has already accepted a space compared with itself.
        uint64_t hashA = 0, hashB = 0;
        return a->hash(hashA) && b->hash(hashB) && hashA == hashB;
    }
    // For the remaining types a matching type is the whole test. A new type with parameters must
    // join the cases above, or all its instances will compare equal.
    default:
        return true;
    }
}

// Adds a second chance to colorSpacesEqual: spaces that differ as written may still resolve to the
// same effective space, for example a device space and the ICC-based space that the manager uses
// for it.
bool areEquivalent(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& a, const shared_ptr<IDOMColorSpace>& b,
                   bool exactOnly) {
    if (!b)
        throwError(errBadArguments);
    if (a->getNumComponents() != b->getNumComponents())
        return false;
    if (colorSpacesEqual(a, b))
        return true;
    // Callers that want equality by definition stop here, so the manager's settings can't
    // influence their answer.
    if (exactOnly)
        return false;
    auto manager = IColorManager::create(factory);
    auto effectiveA = manager->getEffectiveColorSpace(a), effectiveB = manager->getEffectiveColorSpace(b);
    // If the manager replaced neither space, the comparison would repeat the one that has just
    // failed, so it is skipped.
    return (effectiveA != a || effectiveB != b) && colorSpacesEqual(effectiveA, effectiveB);
}

// Asks whether colour values can pass from a to b unchanged. It converts a grid of colours with
// the given intent and black point setting and accepts the pair if the numbers come back nearly
// the same. The result therefore depends on both settings and on the direction of conversion.
bool areColorimetricallyEquivalent(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& a,
                                   const shared_ptr<IDOMColorSpace>& b, eRenderingIntent intent,
                                   eBlackPointCompensation blackPointCompensation) {
    if (areEquivalent(factory, a, b, false))
        return true;
    auto manager = IColorManager::create(factory);
    auto from = manager->getEffectiveColorSpace(a), to = manager->getEffectiveColorSpace(b);
    uint32_t n = from->getNumComponents();
    // Equal component counts are needed beyond this point because both colour buffers are laid out
    // with n floats per colour. DeviceN spaces are refused outright and never reach the trial
    // conversion.
    if (n != to->getNumComponents() || from->getColorSpaceType() == eColorSpaceDeviceN ||
        to->getColorSpaceType() == eColorSpaceDeviceN)
        return false;
    auto indexedFrom = dynamicCast<IDOMColorSpaceIndexed>(from), indexedTo = dynamicCast<IDOMColorSpaceIndexed>(to);
    // An index is a position in a palette, so converting it as a colour amount would say nothing.
    // Two indexed spaces match if their underlying spaces do, checked by recursion, and their
    // mapping functions sample equal. An indexed space never matches one that isn't indexed.
    if (indexedFrom || indexedTo)
        return indexedFrom && indexedTo &&
               areColorimetricallyEquivalent(factory, indexedFrom->getUnderlyingSpace(),
                                             indexedTo->getUnderlyingSpace(), intent, blackPointCompensation) &&
               functionsSampleEqual(indexedFrom->getMappingFunction(), indexedTo->getMappingFunction());

    // Profiles have up to 15 inks: the more there are, the wider the grid.
    const uint32_t steps = n <= 6 ? 5 : n <= 8 ? 3 : 2;
    // The count is steps to the power n: 125 points for 3 components, 15625 for 6, 6561 for 8 and
    // 32768 for 15. The falling step count keeps the buffers and the conversion affordable.
    uint32_t points = 1;
    for (uint32_t c = 0; c < n; ++c)
        points *= steps;
    std::vector<float> colors(points * n), converted(points * n);
    // Point numbers are read as n-digit numbers in base steps, with component c as digit c. With 5
    // steps and 3 components, point 37 is 2 + 5 * 2 + 25 * 1, so its digits are 2, 2 and 1. That
    // visits each combination once without nested loops.
    for (uint32_t c = 0, period = 1; c < n; ++c, period *= steps) {
        const auto [min, max] = componentRangeOf(*from, c);
        for (uint32_t i = 0; i < points; ++i)
            colors[i * n + c] = min + float(i / period % steps) * (max - min) / steps;
    }
    manager->convertColors(int32_t(points), false, from, to, intent, blackPointCompensation, colors.data(),
                           converted.data());
    // The tolerance is absolute and isn't scaled to the component's range. A difference of 0.0005
    // passes and one of 0.002 ends the test.
    for (size_t i = 0; i < colors.size(); ++i)
        if (std::abs(colors[i] - converted[i]) > 1.0f / 1024)
            return false;
    return true;
}

// A device space has no intent of its own, so it takes that of the ICC-based space the manager
// puts in its place. Without a manager the space stands for itself, isn't ICC-based, and so gets
// relative colorimetric.
static eRenderingIntent intentOfDeviceSpace(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space) {
    auto manager = dynamicCast<IColorManager>(factory->getSingleton(IColorManager::classID));
    auto effective = manager ? manager->getEffectiveColorSpace(space) : space;
    return effective->getColorSpaceType() == eColorSpaceICCBased ? effective->getRenderingIntent()
                                                                 : eIntentRelativeColorimetric;
}

namespace {

// Describes a kind of space that has no parameters.
struct SpaceKind {
    CClassID id;
    eColorSpaceType type;
    uint8_t components;
    // Kinds with fewer than four components leave null pointers at the end, so an index must be
    // checked against components before use.
    const char* names[4];
    // This text is all that goes into the hash of such a space, so it has to differ from kind to
    // kind.
    const char* hashText;
    bool isDevice = false; // If true, the space's profile is a setting of the colour manager.
    // If false, getComponentRange reports that there is no range instead of giving 0 to 1.
    bool hasRange = true;
};
constexpr SpaceKind deviceRGB{classid::CDOMColorSpaceDeviceRGB, eColorSpaceDeviceRGB,  3,
                              {"Red", "Green", "Blue"},         "DeviceRGBColorSpace", true};
constexpr SpaceKind deviceGray{
    classid::CDOMColorSpaceDeviceGray, eColorSpaceDeviceGray, 1, {"Gray"}, "DeviceGrayColorSpace", true};
constexpr SpaceKind deviceCMYK{classid::CDOMColorSpaceDeviceCMYK,      eColorSpaceDeviceCMYK,  4,
                               {"Cyan", "Magenta", "Yellow", "Black"}, "DeviceCMYKColorSpace", true};
constexpr SpaceKind deviceCMY{classid::CDOMColorSpaceDeviceCMY, eColorSpaceDeviceCMY,  3,
                              {"Cyan", "Magenta", "Yellow"},    "DeviceCMYColorSpace", true};
constexpr SpaceKind sRGB{classid::CDOMColorSpacesRGB, eColorSpacesRGB, 3, {"Red", "Green", "Blue"}, "sRGBColorSpace"};
constexpr SpaceKind sGray{classid::CDOMColorSpacesGray, eColorSpacesGray, 1, {"Gray"}, "GrayColorSpace"};
// The two trailing values are isDevice and hasRange. This is the one kind here that declares no
// component range.
constexpr SpaceKind scRGB{
    classid::CDOMColorSpacescRGB, eColorSpacescRGB, 3, {"Red", "Green", "Blue"}, "scRGBColorSpace", false, false};

// Serves all the parameterless kinds. The kind is a reference template argument, so each constant
// yields its own class, and the class adds no data members: its answers come from the constant or,
// for device intents, from the colour manager.
template<class Interface, const SpaceKind& kind> class CDOMPlainColorSpace : public CDOMColorSpaceCommon<Interface> {
public:
    const CClassID& getClassID() const override { return kind.id; }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        // With no state to copy, the factory's shared instance serves as the clone. A null
        // factory, or one that has no such singleton, gives a null copy and false.
        copy = factory ? factory->getSingleton(kind.id) : nullptr;
        return bool(copy);
    }
    bool hash(uint64_t& state) override {
        // The incoming value is discarded, so a caller can't chain hashes by passing a running
        // state. It has to take the result and mix it in itself.
        state = 0;
        hashText(kind.hashText, state);
        return true;
    }

    eColorSpaceType getColorSpaceType() const override { return kind.type; }
    uint8_t getNumComponents() const override { return kind.components; }
    bool hasUniformRanges() const override { return true; }
    // On false, min and max are left as they were, so callers must test the result before reading
    // them.
    bool getComponentRange(uint32_t index, float& min, float& max) const override {
        if (!kind.hasRange || index >= kind.components)
            return false;
        min = 0;
        max = 1;
        return true;
    }
    eRenderingIntent getRenderingIntent() const override {
        return kind.isDevice ? intentOfDeviceSpace(this->m_factory, this->self()) : eIntentRelativeColorimetric;
    }
    CEDLString getColorantName(uint8_t index) const override {
        // The check keeps the null entries of names from being turned into a string, as index 1 of
        // a gray space would be.
        if (index >= kind.components)
            throwError(errBadArguments);
        return kind.names[index];
    }
};

// A space defined by an ICC profile. Component count, intent and the Lab flag are read from the
// opened profile once and cached, so they must be refreshed whenever the profile changes. The
// alternate space is stored and hashed, but doesn't influence the other answers given here.
class CDOMColorSpaceICCBased : public CDOMColorSpaceCommon<IDOMColorSpaceICCBased> {
public:
    const CClassID& getClassID() const override { return classid::CDOMColorSpaceICCBased; }
    bool init(CClassParams* params) override {
        const auto* record = dynamic_cast<const Data*>(params);
        if (!record || !record->profile)
            return false;
        m_data.alternateSpace = record->alternateSpace;
        // setProfile reports trouble by throwing whereas init answers with a bool, hence the
        // detour through attempt.
        return attempt([&] { setProfile(record->profile); });
    }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        return cloneWithRecord(copy, factory, m_data);
    }
    // Works on a local value and writes state only on success. A missing alternate contributes 0.
    // Since the alternate takes part, two spaces with the same profile but different alternates
    // are not equal by definition.
    bool hash(uint64_t& state) override {
        uint64_t hash = 0, alternate = 0;
        hashBytes("ICCBasedColorSpace", 18, hash);
        if (!m_data.profile || !hashHashable(*m_data.profile, hash) ||
            (m_data.alternateSpace && !m_data.alternateSpace->hash(alternate)))
            return false;
        hashValue(alternate, hash);
        state = hash;
        return true;
    }

    eColorSpaceType getColorSpaceType() const override { return eColorSpaceICCBased; }
    // Throws while no profile is set, so that the initial 0 in m_components isn't taken for a real
    // count.
    uint8_t getNumComponents() const override {
        if (!m_data.profile)
            throwError(errBadColorSpace, "ICCBased color space has no profile");
        return m_components;
    }
    bool hasUniformRanges() const override { return false; }
    // Only Lab profiles have ranges of their own here: 0 to 100 for component 0 and -128 to 127
    // for components 1 and 2. In other cases the result is false and the outputs stay untouched.
    bool getComponentRange(uint32_t index, float& min, float& max) const override {
        if (!m_isLab || index > 2)
            return false;
        min = index ? -128 : 0;
        max = index ? 127 : 100;
        return true;
    }
    eRenderingIntent getRenderingIntent() const override { return m_intent; }
    CEDLString getColorantName(uint8_t index) const override {
        // The names are fetched from the manager on each call, not cached, and the length of that
        // list, not m_components, limits the index.
        auto names = IColorManager::create(m_factory)->getProfileColorantNames(self());
        if (index >= names.size())
            throwError(errBadArguments);
        return names[index];
    }

    shared_ptr<IDOMICCProfile> getProfile() const override {
        if (!m_data.profile)
            throwError(errBadColorSpace, "ICCBased color space has no profile");
        return m_data.profile;
    }
    void setProfile(const shared_ptr<IDOMICCProfile>& profile) override {
        if (!profile)
            throwError(errBadArguments);
        // The profile has to be stored first, because the manager is handed this space itself and
        // looks up the profile through it. The cached values are then taken from the opened
        // result.
        m_data.profile = profile;
        auto opened = IColorManager::create(m_factory)->getProfileForSpace(self());
        m_components = opened->getNumComponents();
        m_intent = opened->getRenderingIntent();
        m_isLab = opened->isLab();
    }
    shared_ptr<IDOMColorSpace> getAlternateSpace() const override { return m_data.alternateSpace; }
    bool isLab() const override { return m_isLab; }

private:
    Data m_data;
    uint8_t m_components = 0; // This and the next two come from the profile.
    eRenderingIntent m_intent = eIntentRelativeColorimetric;
    bool m_isLab = false;
};

// A palette space: its single component is an index, which the mapping function turns into a
// colour of the underlying space.
class CDOMColorSpaceIndexed : public CDOMColorSpaceCommon<IDOMColorSpaceIndexed> {
public:
    const CClassID& getClassID() const override { return classid::CDOMColorSpaceIndexed; }
    bool init(CClassParams* params) override {
        const auto* record = dynamic_cast<const Data*>(params);
        // The function must take one index and return one value for each underlying component, so
        // a palette over an RGB space needs 1 input and 3 outputs. A record that fails leaves the
        // object unchanged.
        if (!record || !record->underlyingSpace || !record->mappingFunction ||
            record->mappingFunction->getNumInputs() != 1 ||
            record->mappingFunction->getNumOutputs() != record->underlyingSpace->getNumComponents())
            return false;
        m_data = *record;
        float min;
        // The upper end of the function's domain becomes the highest index. The lower end is
        // fetched only because the call returns both.
        m_data.mappingFunction->getDomain(0, min, m_last);
        // A fractional bound is rounded up to a whole index, so 254.5 gives 255.
        m_last = std::ceil(m_last);
        return true;
    }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        return cloneWithRecord(copy, factory, m_data);
    }
    bool hash(uint64_t& state) override {
        uint64_t hash = 0;
        hashBytes("IndexedColorSpace", 17, hash);
        // Testing the underlying space is enough to know that the function is there too, since
        // init stores both together or neither.
        if (!m_data.underlyingSpace || !hashHashable(*m_data.underlyingSpace, hash) ||
            !hashHashable(*m_data.mappingFunction, hash))
            return false;
        state = hash;
        return true;
    }

    eColorSpaceType getColorSpaceType() const override { return eColorSpaceIndexed; }
    uint8_t getNumComponents() const override { return 1; }
    bool hasUniformRanges() const override { return true; }
    // The range counts palette entries and isn't 0 to 1: a palette with 256 entries reports 0 to
    // 255. The component index is ignored because there is just one component.
    bool getComponentRange(uint32_t, float& min, float& max) const override {
        if (!m_data.underlyingSpace)
            throwError(errBadColorSpace, "Indexed color space is missing an underlying space or mapping function");
        min = 0;
        max = m_last;
        return true;
    }
    // Looking up an index doesn't change how colours are rendered, so the intent is that of the
    // underlying space.
    eRenderingIntent getRenderingIntent() const override {
        if (!m_data.underlyingSpace)
            throwError(errBadColorSpace, "Indexed color space has no underlying space");
        return m_data.underlyingSpace->getRenderingIntent();
    }
    CEDLString getColorantName(uint8_t) const override {
        throwError(errColorantName, "No colorant name for Indexed color space");
    }

    shared_ptr<IDOMColorSpace> getUnderlyingSpace() const override {
        if (!m_data.underlyingSpace)
            throwError(errBadColorSpace, "Indexed color space has no underlying color space");
        return m_data.underlyingSpace;
    }
    shared_ptr<IDOMFunction> getMappingFunction() const override {
        if (!m_data.mappingFunction)
            throwError(errBadColorSpace, "Indexed color space has no mapping function");
        return m_data.mappingFunction;
    }

private:
    Data m_data;
    float m_last = 0; // This is the highest index.
};

// A LAB space given by its white point, black point and the limits of a and b. The range array
// holds a's minimum and maximum, then b's; L has no entry because it is fixed at 0 to 100.
class CDOMColorSpaceLAB : public CDOMColorSpaceCommon<IDOMColorSpaceLAB> {
public:
    const CClassID& getClassID() const override { return classid::CDOMColorSpaceLAB; }
    bool init(CClassParams* params) override {
        const auto* record = dynamic_cast<const Data*>(params);
        // The comparisons are negated so that a NaN limit is refused as well, which a plain
        // "greater than" test would let through. Equal limits are accepted.
        if (!record || !(record->range[0] <= record->range[1]) || !(record->range[2] <= record->range[3]))
            return false;
        m_data = *record;
        return true;
    }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        return cloneWithRecord(copy, factory, m_data);
    }
    bool hash(uint64_t& state) override {
        state = 0;
        hashBytes("LABColorSpace", 13, state);
        // The three arrays are hashed as raw bytes in a fixed order, so two spaces are equal only
        // if their numbers match exactly, without a tolerance.
        hashBytes(m_data.range, sizeof m_data.range, state);
        hashBytes(m_data.whitePoint, sizeof m_data.whitePoint, state);
        hashBytes(m_data.blackPoint, sizeof m_data.blackPoint, state);
        return true;
    }

    eColorSpaceType getColorSpaceType() const override { return eColorSpaceLAB; }
    uint8_t getNumComponents() const override { return 3; }
    // L always runs from 0 to 100, so the ranges are uniform only if a and b do the same. The
    // common limits of -128 to 127 give false.
    bool hasUniformRanges() const override {
        const float* r = m_data.range;
        return r[0] == 0 && r[1] == 100 && r[2] == 0 && r[3] == 100;
    }
    bool getComponentRange(uint32_t index, float& min, float& max) const override {
        if (index > 2)
            return false;
        // Component 1 reads entries 0 and 1, component 2 reads entries 2 and 3, and component 0
        // bypasses the array.
        min = index ? m_data.range[2 * index - 2] : 0;
        max = index ? m_data.range[2 * index - 1] : 100;
        return true;
    }
    eRenderingIntent getRenderingIntent() const override { return eIntentRelativeColorimetric; }
    CEDLString getColorantName(uint8_t) const override {
        throwError(errColorantName, "No colorant name for LAB color space");
    }

    void getRange(float& aMin, float& aMax, float& bMin, float& bMax) const override {
        aMin = m_data.range[0];
        aMax = m_data.range[1];
        bMin = m_data.range[2];
        bMax = m_data.range[3];
    }
    void getWhitePoint(float& x, float& y, float& z) const override { get(m_data.whitePoint, x, y, z); }
    void getBlackPoint(float& x, float& y, float& z) const override { get(m_data.blackPoint, x, y, z); }

private:
    static void get(const float (&point)[3], float& x, float& y, float& z) {
        x = point[0];
        y = point[1];
        z = point[2];
    }

    Data m_data;
};

// Returns the factory's one instance for the ID, so spaces of the same kind from the same factory
// usually pass colorSpacesEqual by identity. A missing singleton and one of the wrong type both
// end in the same error.
template<class T> shared_ptr<T> getShared(IEDLClassFactory* factory, const CClassID& id) {
    if (!factory)
        throwError(errBadArguments);
    auto space = dynamicCast<T>(factory->getSingleton(id));
    if (!space)
        throwError(errCreateDOMObject);
    return space;
}

// Turns a failed creation, such as a record refused by init, into a colour space error with the
// caller's text. The record stays the caller's local variable, which works because init copies
// what it keeps.
template<class T>
shared_ptr<T> createSpace(IEDLClassFactory* factory, const CClassID& id, typename T::Data& data, const char* failure) {
    auto space = createInstance<T>(factory, id, &data);
    if (!space)
        throwError(errBadColorSpace, failure);
    return space;
}

} // namespace

shared_ptr<IDOMColorSpaceDeviceRGB> IDOMColorSpaceDeviceRGB::create(IEDLClassFactory* factory) {
    return getShared<IDOMColorSpaceDeviceRGB>(factory, deviceRGB.id);
}
shared_ptr<IDOMColorSpaceDeviceGray> IDOMColorSpaceDeviceGray::create(IEDLClassFactory* factory) {
    return getShared<IDOMColorSpaceDeviceGray>(factory, deviceGray.id);
}
shared_ptr<IDOMColorSpaceDeviceCMYK> IDOMColorSpaceDeviceCMYK::create(IEDLClassFactory* factory) {
    return getShared<IDOMColorSpaceDeviceCMYK>(factory, deviceCMYK.id);
}
shared_ptr<IDOMColorSpaceDeviceCMY> IDOMColorSpaceDeviceCMY::create(IEDLClassFactory* factory) {
    return getShared<IDOMColorSpaceDeviceCMY>(factory, deviceCMY.id);
}
shared_ptr<IDOMColorSpacesRGB> IDOMColorSpacesRGB::create(IEDLClassFactory* factory) {
    return getShared<IDOMColorSpacesRGB>(factory, sRGB.id);
}
shared_ptr<IDOMColorSpacesGray> IDOMColorSpacesGray::create(IEDLClassFactory* factory) {
    return getShared<IDOMColorSpacesGray>(factory, sGray.id);
}
shared_ptr<IDOMColorSpacescRGB> IDOMColorSpacescRGB::create(IEDLClassFactory* factory) {
    return getShared<IDOMColorSpacescRGB>(factory, scRGB.id);
}

// Picks a default device space by component count alone. Three components mean RGB, never CMY, and
// a count without a device space, such as 2, gives null, not an error.
shared_ptr<IDOMColorSpace> createDeviceSpace(IEDLClassFactory* factory, int64_t components) {
    switch (components) {
    case 1:
        return IDOMColorSpaceDeviceGray::create(factory);
    case 3:
        return IDOMColorSpaceDeviceRGB::create(factory);
    case 4:
        return IDOMColorSpaceDeviceCMYK::create(factory);
    default:
        return nullptr;
    }
}

// Creates the space before looking at the alternate, because the component count is known only
// once the profile has been opened.
shared_ptr<IDOMColorSpaceICCBased> IDOMColorSpaceICCBased::create(IEDLClassFactory* factory,
                                                                  const shared_ptr<IDOMICCProfile>& profile,
                                                                  const shared_ptr<IDOMColorSpace>& alternateSpace) {
    constexpr const char* failure = "Unable to initialize ICCBased color space";
    if (!factory || !profile)
        throwError(errBadArguments);
    Data data;
    data.profile = profile;
    data.alternateSpace = alternateSpace;
    auto space = createSpace<IDOMColorSpaceICCBased>(factory, classid::CDOMColorSpaceICCBased, data, failure);
    uint8_t components = space->getNumComponents();
    // A supplied alternate is used as it is, provided that the counts agree; a four-component
    // alternate for a three-component profile is an error.
    if (alternateSpace) {
        if (alternateSpace->getNumComponents() != components)
            throwError(errBadColorSpace, "Alternate color space for ICCBased colour space has a different number of "
                                         "components to the ICC profile");
        return space;
    }
    // Without an alternate, one is chosen by the profile's count, and init runs again on the same
    // object to store it. That also opens the profile a second time. For counts other than 1, 3
    // and 4 the alternate stays null.
    data.alternateSpace = createDeviceSpace(factory, components);
    if (!space->init(&data))
        throwError(errBadColorSpace, failure);
    return space;
}

shared_ptr<IDOMColorSpaceIndexed> IDOMColorSpaceIndexed::create(IEDLClassFactory* factory,
                                                                const shared_ptr<IDOMColorSpace>& underlyingSpace,
                                                                const shared_ptr<IDOMFunction>& mappingFunction) {
    if (!factory || !underlyingSpace || !mappingFunction)
        throwError(errBadArguments);
    Data data;
    data.underlyingSpace = underlyingSpace;
    data.mappingFunction = mappingFunction;
    return createSpace<IDOMColorSpaceIndexed>(factory, classid::CDOMColorSpaceIndexed, data,
                                              "Unable to initialize Indexed color space");
}

// Builds the mapping function from a packed palette with one byte per component, entry after
// entry. For an RGB space, 768 bytes make 256 entries, so the function has a domain of 0 to 255,
// 256 samples and 3 outputs.
shared_ptr<IDOMColorSpaceIndexed>
IDOMColorSpaceIndexed::createFromTable(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& underlyingSpace,
                                       const CEDLVector<uint8_t>& table) {
    if (!factory || table.empty() || !underlyingSpace)
        throwError(errBadArguments);
    uint32_t components = underlyingSpace->getNumComponents();
    if (!components)
        throwError(errBadColorSpace, "Unable to determine number of components of Indexed underlying color space");
    // An incomplete last entry is refused. As the table isn't empty either, there is at least one
    // whole entry, and the subtraction in the domain below can't go under zero.
    if (table.size() % components)
        throwError(errBadColorSpace, "Indexed table is not a multiple of the number components in size");
    IDOMSampledFunction::Data data;
    data.numInputs = 1;
    data.domain = {0, float(table.size() / components - 1)};
    data.numOutputs = components;
    for (uint32_t i = 0; i < components; ++i) {
        // Outputs are given the underlying space's own limits, so that the sample bytes map to its
        // component values and not simply to 0 to 1.
        const auto [min, max] = componentRangeOf(*underlyingSpace, i);
        data.range.push_back(min);
        data.range.push_back(max);
    }
    data.size = {table.size() / components};
    data.bitsPerSample = 8;
    data.samples = table;
    return create(factory, underlyingSpace, IDOMSampledFunction::create(factory, data));
}

shared_ptr<IDOMColorSpaceLAB> IDOMColorSpaceLAB::create(IEDLClassFactory* factory, float whiteX, float whiteY,
                                                        float whiteZ, float blackX, float blackY, float blackZ,
                                                        float aMin, float aMax, float bMin, float bMax) {
    if (!factory)
        throwError(errBadArguments);
    Data data;
    // The order of the limits must match what init, getComponentRange and getRange expect of the
    // record: a's pair, then b's.
    float range[4] = {aMin, aMax, bMin, bMax}, white[3] = {whiteX, whiteY, whiteZ}, black[3] = {blackX, blackY, blackZ};
    std::copy_n(range, 4, data.range);
    std::copy_n(white, 3, data.whitePoint);
    std::copy_n(black, 3, data.blackPoint);
    return createSpace<IDOMColorSpaceLAB>(factory, classid::CDOMColorSpaceLAB, data,
                                          "Unable to initialize LAB color space");
}

CDOMClasses colorSpaceClasses() {
    // Links each class ID to the function that makes its object. A new space class needs a row
    // here for its ID to be covered, and the array is static so that it outlives the call.
    static constexpr CClassRow rows[] = {
        {deviceRGB.id, createWithRecord<CDOMPlainColorSpace<IDOMColorSpaceDeviceRGB, deviceRGB>>},
        {deviceGray.id, createWithRecord<CDOMPlainColorSpace<IDOMColorSpaceDeviceGray, deviceGray>>},
        {deviceCMYK.id, createWithRecord<CDOMPlainColorSpace<IDOMColorSpaceDeviceCMYK, deviceCMYK>>},
        {deviceCMY.id, createWithRecord<CDOMPlainColorSpace<IDOMColorSpaceDeviceCMY, deviceCMY>>},
        {sRGB.id, createWithRecord<CDOMPlainColorSpace<IDOMColorSpacesRGB, sRGB>>},
        {sGray.id, createWithRecord<CDOMPlainColorSpace<IDOMColorSpacesGray, sGray>>},
        {scRGB.id, createWithRecord<CDOMPlainColorSpace<IDOMColorSpacescRGB, scRGB>>},
        {classid::CDOMColorSpaceICCBased, createWithRecord<CDOMColorSpaceICCBased>},
        {classid::CDOMColorSpaceIndexed, createWithRecord<CDOMColorSpaceIndexed>},
        {classid::CDOMColorSpaceLAB, createWithRecord<CDOMColorSpaceLAB>},
    };
    return rows;
}

} // namespace DIZ
