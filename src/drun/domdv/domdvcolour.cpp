// Colour spaces and colours of the engine as those of the page model.
//
// A space comes as the PDF has it, or as the engine's own PostScript space made from that: CIE-based dictionaries of
// known shapes are taken back to what they were made from.
#include "drun/domdv/domdvdevice.h"

#include "common/libcmm/colormanager.h"
#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/losses.h"
#include "controller/text/numbertext.h"
#include "controller/values/edlhash.h"
#include "controller/streams/edlstream.h"
#include "dom/domclassid.h"
#include "dom/domhashing.h"
#include "dom/paint/componentrange.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domdevicen.h"
#include "dom/paint/domfunction.h"
#include "dom/resources/domiccprofile.h"
#include "rip/colour/ciespace.h"
#include "rip/graphics/pattern.h"
#include "rip/kernel/digest.h"
#include "rip/kernel/names.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/shortage.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/document.h"
#include "rip/pdf/exec_state.h"

#include <algorithm>
#include <cmath>

namespace DrunVexa {

using namespace DIZ;
using rip::ps_holder;
using rip::ps_value;
using rip::operator""_n;

namespace {

// The limit serves two recursions: the nesting of arrays that describe() follows, and the nested
// reads that getColourSpace() counts in m_spaceDepth. Both could otherwise run without end on an
// array that contains itself.
constexpr int deepestSpace = 16; // spaces within spaces

// The components that a colour has in a DOM space.
struct CValues {
    // Sized for the largest DeviceN space, so that one record fits whatever kind of space comes.
    // Entries beyond count stay 0.
    float values[IDOMColorSpaceDeviceN::maxColorants];
    uint32_t count;
};

// The type of the finished space, not the family named in the PDF, decides where the components
// are taken from: the palette index, the tints of a DeviceN colour, or the plain values of the
// record. A record that doesn't fit its space ends in errUndefined, before anything is copied.
CValues getColourValues(IDOMColorSpace& space, const rip::colour_record& colour) {
    CValues result{{}, space.getNumComponents()};
    const uint32_t n = result.count;
    const float* source = colour.values;
    float single;
    switch (space.getColorSpaceType()) {
    case eColorSpaceDeviceRGB:
    case eColorSpaceDeviceGray:
    case eColorSpaceDeviceCMYK:
    case eColorSpaceLAB:
    case eColorSpaceICCBased:
        if (n > 4)
            throwError(errUndefined);
        break;
    case eColorSpaceIndexed:
        // An Indexed colour has one component, the palette index. It needs a float of its own to
        // point at, as the record keeps it as another type.
        single = float(colour.index);
        source = &single;
        if (n != 1)
            throwError(errUndefined);
        break;
    case eColorSpaceDeviceN:
        // Separation and DeviceN both arrive as a DeviceN space. A Separation has its single tint
        // among the plain values. Other colours need the separate tint list, with as many entries
        // as the space has colorants: a space of six inks takes a record whose dn_count is 6 and
        // no other.
        if (!(colour.flags & rip::cspace_separation && n == 1)) {
            if (!(colour.flags & rip::cspace_devicen) || !colour.dn_tints || n != colour.dn_count ||
                n > std::size(result.values))
                throwError(errUndefined);
            source = colour.dn_tints;
        }
        break;
    default:
        throwError(errUndefined);
    }
    std::copy_n(source, n, result.values);
    return result;
}

// A procedure in one canonical line, to be compared.
void describe(const rip::rip_context* ctx, ps_value value, std::string& text, int depth = 0) {
    float number;
    // An array below the depth limit is written with its items. A deeper one falls through to the
    // tests for single values, which ends the recursion.
    if (rip::ps_is_array(value) && depth < deepestSpace) {
        text += '{';
        for (ps_value item : *value.as<rip::ps_array>()) {
            // Blanks go between items but not after an opening brace, so nested procedures come
            // out as in {{500 div} {200 div}}. The texts that readCIELab() compares with are
            // written in just this form.
            if (text.back() != '{')
                text += ' ';
            describe(ctx, item, text, depth + 1);
        }
        text += '}';
    } else if (rip::ps_is_operator(value)) {
        // An operator is written by its name, so a bound procedure and an unbound one give the
        // same text.
        text += rip::ps_name_chars(ctx, value.as<rip::ps_operator>()->name);
    } else if (value.is_name()) {
        text += rip::ps_name_chars(ctx, value);
    } else if (rip::ps_get_float(value, &number)) {
        char digits[32];
        // Seven digits hide the difference between an integer and a real, as 116 and 116.0 both
        // become 116. readCIELab() prints white point factors with the same format, and the two
        // must stay alike for its comparison to work.
        dizSnprintf(digits, sizeof digits, "%.7g", double(number));
        text += digits;
    }
}

// The bytes of a palette span the ranges of its base, and those of a Lab profile are not 0 to 1.
shared_ptr<IDOMColorSpace> replaceBase(IEDLClassFactory* factory, const IDOMColorSpaceIndexed& space,
                                       const shared_ptr<IDOMColorSpace>& base) {
    // The first component tells whether the new base goes beyond 1, as the lightness of Lab does
    // with its 100. Then the palette is built anew from its raw samples; otherwise the old mapping
    // function is carried over as it is.
    const auto table = dynamicCast<IDOMSampledFunction>(space.getMappingFunction());
    if (float min, max; table && base->getComponentRange(0, min, max) && max > 1)
        return IDOMColorSpaceIndexed::createFromTable(factory, base, table->getSamples());
    return IDOMColorSpaceIndexed::create(factory, base, space.getMappingFunction());
}

} // namespace

// Converts one array. Its parts go through the device again, which knows spaces it has met.
class CDomDevice::CColourSpaceReader {
public:
    // The reader keeps a reference to the array and does not own it. The caller has to hold the
    // array until read() returns, as getColourSpace() does with its resolved space.
    CColourSpaceReader(CDomDevice& device, const rip::ps_array& array)
        : m_device(device), m_context(device.m_context), m_factory(device.m_factory), m_array(array) {}

    // Returns null when there is no such space.
    shared_ptr<IDOMColorSpace> read(ps_value family) {
        if (family == "Indexed"_n || family == "I"_n)
            return readIndexed();
        if (family == "ICCBased"_n)
            return readICCBased();
        if (family == "Separation"_n)
            return readSeparation(m_array);
        if (family == "DeviceN"_n)
            return readDeviceN();
        if (family == "CalGray"_n)
            return readCalGray();
        if (family == "CalRGB"_n)
            return readCalRGB();
        if (family == "Lab"_n)
            return readLab();
        if (family == "CIEBasedA"_n)
            return readCIEBasedA();
        if (family == "CIEBasedABC"_n)
            return readCIEBasedABC();
        // A pattern space stands for the space behind it, in which uncoloured patterns get their
        // colour. Without one the result is null, which getColourSpace() turns into an error.
        if (family == "Pattern"_n)
            return m_array.length > 1 ? m_device.getColourSpace(m_array.items[1]) : nullptr;
        // This takes device spaces that are written as arrays, such as [/DeviceRGB]. CalCMYK is
        // treated as plain DeviceCMYK, and an unknown family gives null.
        return m_device.getDeviceColourSpace(family == "CalCMYK"_n ? "DeviceCMYK"_n : family);
    }

private:
    using Numbers = CEDLVector<double>;

    // The caller owns the resolved value and puts it into a ps_holder, which releases it on errors
    // too.
    ps_value getItem(uint32_t index) const { return m_device.resolve(m_array.items[index]); }
    void requireLength(uint32_t length) const {
        if (m_array.length < length)
            throwError(errUndefined);
    }

    // ----- special spaces

    // Reads the space that stands behind the array's own colours. It must not have such a space itself, but for the
    // inks behind an Indexed one.
    shared_ptr<IDOMColorSpace> readBase(ps_value given, bool mayBeInks) {
        // getColourSpace() throws rather than return null, so the base can be used without a test.
        const shared_ptr<IDOMColorSpace> base = m_device.getColourSpace(given);
        const eColorSpaceType type = base->getColorSpaceType();
        if (type == eColorSpaceIndexed || (type == eColorSpaceDeviceN && !mayBeInks))
            throwError(errBadColorSpace, "Special color space within another one");
        return base;
    }

    // The palette becomes a sampled function from the index to the components of the base, with
    // one 8-bit sample for each component. For an RGB base and a highest index of 255, the domain
    // is 0 to 255, the size 256, and there are 768 samples.
    shared_ptr<IDOMColorSpace> readIndexed() {
        requireLength(4);
        const shared_ptr<IDOMColorSpace> base = readBase(m_array.items[1], true);
        const uint32_t n = base->getNumComponents();
        const ps_holder highest(m_context, getItem(2));
        int32_t last = 0;
        if (!n || !rip::ps_get_int(highest.get(), &last))
            throwError(errUndefined);
        // The clamp also bounds the memory for the samples: at most 4096 entries are made, and a
        // negative number gives a palette with a single entry.
        last = std::clamp(last, 0, 4095); // Damaged files name impossible numbers.
        ps_holder lookup(m_context, getItem(3));
        if (lookup.get().is_null())
            throwError(errBadColorSpace, "Unable to obtain Indexed color space Table");
        // The table may be a stream or a string. For a string, release() hands the value over from
        // one holder to the other, so that it isn't released twice.
        const ps_holder table(m_context, lookup.get().is_object(rip::type_pdf_stream)
                                             ? m_device.readStream(lookup.get())
                                             : lookup.release());
        if (!rip::ps_is_string(table.get()))
            throwError(errBadColorSpace, "Invalid Indexed Table type");

        IDOMSampledFunction::Data data;
        data.numInputs = 1;
        data.domain = {0, float(last)};
        data.numOutputs = n;
        data.size = {uint32_t(last) + 1};
        data.bitsPerSample = 8;
        // Decode equals the range of the base, so byte 0 means the least value of a component and
        // byte 255 the greatest. With a component from -100 to 100, byte 255 stands for 100.
        for (uint32_t i = 0; i < n; ++i) {
            const auto [min, max] = componentRangeOf(*base, i);
            data.range.push_back(min);
            data.range.push_back(max);
        }
        data.decode = data.range;
        // Entries that a short table doesn't have are 0.
        const std::string_view bytes = table.get().as<rip::ps_string>()->text();
        // The resize fills with zeros and the copy below stops at the shorter of the two lengths.
        // With an RGB base and a highest index of 3, 12 bytes are needed; a table of 10 leaves
        // green and blue of the last entry at 0. Surplus bytes are ignored.
        data.samples.resize(n * (uint32_t(last) + 1));
        if (bytes.size() < data.samples.size())
            reportLoss({"palette is cut short; some of its colours are wrong",
                        "palettes are cut short; some of their colours are wrong"});
        std::copy_n(bytes.begin(), std::min<size_t>(bytes.size(), data.samples.size()), data.samples.begin());
        return IDOMColorSpaceIndexed::create(m_factory, base, IDOMSampledFunction::create(m_factory, data));
    }

    CEDLString getName(ps_value name) const {
        if (!name.is_name())
            throwError(errUndefined);
        return CEDLString(rip::ps_name_chars(m_context, name));
    }

    // Each item is resolved on its own, as it may be a reference. One item that isn't a name makes
    // the whole list fail with errUndefined.
    CEDLVector<CEDLString> getNames(ps_value array) const {
        if (!rip::ps_is_array(array))
            throwError(errUndefined);
        CEDLVector<CEDLString> names;
        for (ps_value item : *array.as<rip::ps_array>()) {
            const ps_holder name(m_context, m_device.resolve(item));
            names.push_back(getName(name.get()));
        }
        return names;
    }

    // The array is a parameter because readColorant() also comes here, with the Separation arrays
    // of a Colorants dictionary. For the same reason the length is tested here and not by
    // requireLength(), which looks at the reader's own array.
    shared_ptr<IDOMColorSpaceDeviceN> readSeparation(const rip::ps_array& array) {
        if (array.length < 4)
            throwError(errUndefined);
        const shared_ptr<IDOMColorSpace> alternate = readBase(array.items[2], false);
        const ps_holder name(m_context, m_device.resolve(array.items[1]));
        return IDOMColorSpaceDeviceN::createFromNames(m_factory, {getName(name.get())}, alternate,
                                                      m_device.getDomFunction(array.items[3]));
    }

    // Returns null when there is no dictionary, too.
    ps_value getEntryOf(ps_value dictionary, ps_value key) const {
        // Null for a missing dictionary lets lookups be chained: without attributes there are no
        // hints, without hints no Solidities, and none of these steps needs a test. The caller
        // owns the result.
        return rip::ps_is_dict(dictionary) ? m_device.getEntry(dictionary.as<rip::ps_dict>(), key) : rip::ps_null;
    }

    // The table's default holds for colorants without an entry of their own.
    bool getSolidity(ps_value hints, ps_value colorant, float& solidity) const {
        // An entry for the colorant that isn't a number falls back to the default as well. When
        // neither is a number, the result is false and the colorant counts as having no solidity.
        const ps_holder entries(m_context, getEntryOf(hints, "Solidities"_n));
        const ps_holder own(m_context, getEntryOf(entries.get(), colorant));
        const ps_holder common(m_context, getEntryOf(entries.get(), "Default"_n));
        return rip::ps_get_float(own.get(), &solidity) || rip::ps_get_float(common.get(), &solidity);
    }
    // Here the default is used just when the colorant has no entry at all. An entry of the wrong
    // kind is returned and left to fail in readColorant(), where it costs no more than the dot
    // gain. The caller owns the result.
    ps_value getDotGain(ps_value hints, ps_value colorant) const {
        const ps_holder entries(m_context, getEntryOf(hints, "DotGain"_n));
        const ps_value own = getEntryOf(entries.get(), colorant);
        return own.is_null() ? getEntryOf(entries.get(), "Default"_n) : own;
    }

    shared_ptr<IDOMDeviceNColorant> readColorant(ps_value name, ps_value colorants, ps_value hints) {
        IDOMDeviceNColorant::Data data;
        data.name = getName(name);
        // The colorant None keeps nothing but its name, whatever the dictionaries say about it.
        if (data.name != "None") {
            // The colorant's own Separation space is read in full, but just its alternate space
            // and tint transform are kept. Unlike a bad dot gain, an error in it makes the whole
            // DeviceN space fail.
            if (const ps_holder own(m_context, getEntryOf(colorants, name)); rip::ps_is_array(own.get())) {
                const shared_ptr<IDOMColorSpaceDeviceN> space = readSeparation(*own.get().as<rip::ps_array>());
                data.alternateSpace = space->getAlternateSpace();
                data.tintTransform = space->getTintTransform();
            }
            data.hasSolidity = getSolidity(hints, name, data.solidity);
            if (const ps_holder gain(m_context, getDotGain(hints, name)); !gain.get().is_null())
                data.dotGain = attempt([&] { return m_device.getDomFunction(gain.get()); }); // This is only a hint.
        }
        return createFromRecord<IDOMDeviceNColorant>(m_factory, classid::CDOMDeviceNColorant, data);
    }

    shared_ptr<IDOMColorSpace> readDeviceN() {
        requireLength(4);
        const shared_ptr<IDOMColorSpace> alternate = readBase(m_array.items[2], false);
        const ps_holder names(m_context, getItem(1));
        if (!rip::ps_is_array(names.get()))
            throwError(errUndefined);
        // The fifth item is optional. Without it the holders below are null, which leads to no
        // process space, empty name lists and a space that isn't NChannel.
        const ps_holder attributes(m_context, m_array.length > 4 ? getItem(4) : rip::ps_null);
        const ps_holder hints(m_context, getEntryOf(attributes.get(), "MixingHints"_n));
        const ps_holder colorants(m_context, getEntryOf(attributes.get(), "Colorants"_n));
        IDOMColorSpaceDeviceN::Colorants list;
        // The temporary holder lives until the end of the full expression, so the name stays valid
        // while readColorant() works with it.
        for (ps_value item : *names.get().as<rip::ps_array>())
            list.push_back(
                readColorant(ps_holder(m_context, m_device.resolve(item)).get(), colorants.get(), hints.get()));

        // An absent entry gives an empty list, while one that is there but isn't an array makes
        // getNames() throw.
        const auto namesIn = [this](ps_value dictionary, ps_value key) {
            const ps_holder given(m_context, getEntryOf(dictionary, key));
            return given.get().is_null() ? CEDLVector<CEDLString>() : getNames(given.get());
        };
        const ps_holder subtype(m_context, getEntryOf(attributes.get(), "Subtype"_n));
        const ps_holder process(m_context, getEntryOf(attributes.get(), "Process"_n));
        const ps_holder processSpace(m_context, getEntryOf(process.get(), "ColorSpace"_n));
        return IDOMColorSpaceDeviceN::create(m_factory, list, alternate, m_device.getDomFunction(m_array.items[3]),
                                             processSpace.get().is_null() ? nullptr
                                                                          : m_device.getColourSpace(processSpace.get()),
                                             namesIn(process.get(), "Components"_n),
                                             namesIn(hints.get(), "PrintingOrder"_n), subtype.get() == "NChannel"_n);
    }

    // ----- profiles

    shared_ptr<IDOMColorSpace> readICCBased() {
        requireLength(2);
        // [/ICCBased index alternate], for a profile that the engine has registered
        if (m_array.length == 3 && m_array.items[1].is_int())
            return m_device.applyICCProfile(m_device.getColourSpace(m_array.items[2]),
                                            int32_t(m_array.items[1].integer()));
        const ps_holder stream(m_context, getItem(1));
        if (!stream.get().is_object(rip::type_pdf_stream))
            throwError(errUndefined);
        const rip::ps_dict* dictionary = stream.get().as<rip::pdf_stream>()->dictionary;
        // The alternate and the number of components are read before the profile, since the space
        // falls back on them when the profile turns out to be unusable.
        const ps_holder given(m_context, m_device.getEntry(dictionary, "Alternate"_n));
        const shared_ptr<IDOMColorSpace> alternate =
            given.get().is_null() ? nullptr : m_device.getColourSpace(given.get());
        const ps_holder count(m_context, m_device.getEntry(dictionary, "N"_n));
        int32_t components = 0;
        const bool isCounted = rip::ps_get_int(count.get(), &components);
        // The key remains 0 when the stream can't be read, and the loss is then reported under
        // that number.
        uint64_t key = 0;
        try {
            const ps_holder data(m_context, m_device.readStream(stream.get(), true));
            const auto* bytes = data.get().as<rip::ps_string>();
            hashBytes(bytes->bytes, bytes->length, key);
            const shared_ptr<IDOMColorSpaceICCBased> profiled =
                m_device.makeICCBasedSpace(key, bytes->bytes, bytes->length);
            // A profile for other components belongs to another document.
            const auto profiledComponents = profiled->getNumComponents();
            // With an alternate, the profile must have as many components as it, and N isn't
            // consulted. Without one, the profile must agree with N if N is given. A CMYK profile
            // in a space with N 3 and no alternate is thus dropped, and the space becomes the one
            // for three components.
            if (alternate && alternate->getNumComponents() == profiledComponents)
                return IDOMColorSpaceICCBased::create(m_factory, profiled->getProfile(), alternate);
            if (!alternate && (!isCounted || components == profiledComponents))
                return profiled;
        } catch (const IEDLError& error) {
            // These two codes mean that the profile is no use, and the fallback follows. Others go
            // on to the caller, among them errTooMuchWork from makeICCBasedSpace().
            if (error.getErrorCode() != errBadColorSpace && error.getErrorCode() != errGeneral)
                throw;
        }
        // Without a profile that fits, the space is what it stands in for.
        reportProfile(key);
        if (alternate)
            return alternate;
        // With neither an alternate nor N there is nothing to stand in, and the null becomes an
        // errBadColorSpace in getColourSpace().
        return isCounted ? m_device.getSpaceOfComponents(components) : nullptr;
    }

    // ----- calibrated spaces

    const rip::ps_dict& getDictionary() {
        // The dictionary is resolved at the first request and then held by the reader. The
        // returned reference, and entries looked up through it, therefore outlast the single call.
        if (!m_parameters) {
            requireLength(2);
            m_parameters = std::make_unique<ps_holder>(m_context, getItem(1));
            if (!rip::ps_is_dict(m_parameters->get()))
                throwError(errBadArguments);
        }
        return *m_parameters->get().as<rip::ps_dict>();
    }

    ps_value getEntry(ps_value key) { return m_device.getEntry(&getDictionary(), key); }
    bool has(ps_value key) {
        const ps_holder value(m_context, getEntry(key));
        return !value.get().is_null();
    }

    // Documents that are repaired do without the damaged entries of a calibrated space.
    bool doesWithoutEntries() const {
        // Leniency is limited to the families that a PDF file itself can name. CIE-based spaces
        // stay strict even under repair, since there a mismatch means that the space isn't of a
        // known shape.
        const ps_holder family(m_context, getItem(0));
        return m_context->params.repair_broken_pdf &&
               (family.get() == "CalGray"_n || family.get() == "CalRGB"_n || family.get() == "Lab"_n);
    }

    // `count` numbers, or none when the entry is absent. A complaint makes another count an errBadColorSpace.
    Numbers getNumbers(ps_value key, uint32_t count, const char* complaint = nullptr) {
        const ps_holder value(m_context, getEntry(key));
        Numbers numbers;
        if (value.get().is_null())
            return numbers;
        const bool repairs = doesWithoutEntries();
        try {
            for (float number : m_device.getFloatArray(value.get()))
                numbers.push_back(number);
        } catch (const IEDLError& error) {
            // Under repair an entry that isn't an array of numbers leaves the list empty, and the
            // tests below then treat it as absent. Other errors are not forgiven.
            if (!repairs || error.getErrorCode() != errBadArguments)
                throw;
        }
        // A WhitePoint of two numbers shows the outcomes: a repaired CalRGB space counts it as
        // absent, a strict one throws errUndefined, and a caller with a complaint gets
        // errBadColorSpace with that text.
        if (numbers.size() == count)
            return numbers;
        if (repairs) // It counts as absent.
            return {};
        throwError(complaint ? errBadColorSpace : errUndefined, complaint ? complaint : "");
    }
    // The white point is required, so an empty list is an error here. Callers that can do without
    // one ask getNumbers() directly.
    Numbers getWhitePoint(const char* complaint = nullptr) {
        Numbers white = getNumbers("WhitePoint"_n, 3, complaint);
        if (white.empty())
            throwError(errBadArguments);
        return white;
    }
    // Some files count full light as 100, where all readers expect 1.
    static Numbers scaleWhite(Numbers white) {
        // The divisor is copied first, because the loop changes white[1] itself before it reaches
        // the third value. A white of 95.05 100 108.9 becomes 0.9505 1 1.089; one whose middle
        // value isn't positive stays as it is. The list must not be empty.
        const double light = white[1];
        for (double& value : white)
            value /= light > 0 ? light : 1;
        return white;
    }
    Numbers getBlackPoint() { return getNumbers("BlackPoint"_n, 3); }

    // Damaged files have white points that can't be, or none.
    static bool isSoundWhite(const Numbers& white) {
        // The test of the size also turns down the empty list that getNumbers() gives for an
        // absent or discarded entry.
        return white.size() == 3 && std::ranges::all_of(white, [](double value) { return value > 0; });
    }
    // Without a white point, colours still are amounts of gray or of red, green and blue.
    bool isUncalibrated() {
        // Outside of repair the answer is false, so that a missing white point goes on to
        // getWhitePoint() and is reported as an error there.
        return m_context->params.repair_broken_pdf && !isSoundWhite(getNumbers("WhitePoint"_n, 3));
    }

    // Both the PDF's CalGray and its CIEBasedA form end here, as an ICC-based space with a
    // generated profile. An absent black point is passed on as an empty list.
    shared_ptr<IDOMColorSpace> makeCalGray(double gamma) {
        return IDOMColorSpaceICCBased::create(m_factory, IColorManager::create(m_factory)->createCalGrayProfile(
                                                             scaleWhite(getWhitePoint()), gamma, getBlackPoint()));
    }

    shared_ptr<IDOMColorSpace> readCalGray() {
        if (isUncalibrated())
            return m_device.getSpaceOfComponents(1);
        const ps_holder given(m_context, getEntry("Gamma"_n));
        // An absent Gamma means 1. One that isn't a number is an error unless the document is
        // being repaired.
        float gamma = 1;
        if (!given.get().is_null() && !rip::ps_get_float(given.get(), &gamma) && !m_context->params.repair_broken_pdf)
            throwError(errBadArguments);
        return makeCalGray(gamma);
    }

    shared_ptr<IDOMColorSpace> readCalRGB() {
        if (isUncalibrated())
            return m_device.getSpaceOfComponents(3);
        // Entries that are absent, or discarded under repair, reach the colour manager as empty
        // lists.
        const Numbers gammas = getNumbers("Gamma"_n, 3), numbers = getNumbers("Matrix"_n, 9);
        return IDOMColorSpaceICCBased::create(
            m_factory, IColorManager::create(m_factory)->createCalRGBProfile(scaleWhite(getWhitePoint()), gammas,
                                                                             numbers, getBlackPoint()));
    }

    // The range must have four numbers, as both readLab() and readCIELab() provide: the least and
    // greatest a, then the least and greatest b.
    shared_ptr<IDOMColorSpace> makeLab(Numbers range) {
        Numbers white = getNumbers("WhitePoint"_n, 3, "Invalid size of Lab WhitePoint array");
        // The white has to be tested before scaleWhite(), which reads the second value of a list
        // that may be empty here. Under repair D50 takes the place of a missing or impossible
        // white.
        if (!isSoundWhite(white)) {
            if (!m_context->params.repair_broken_pdf)
                throwError(errBadArguments);
            white = {rip::cie_d50[0], rip::cie_d50[1], rip::cie_d50[2]};
        }
        white = scaleWhite(white);
        Numbers black = getNumbers("BlackPoint"_n, 3, "Invalid size of Lab BlackPoint array");
        if (black.empty())
            black = {0, 0, 0};
        // Colours can't be converted to or from a space without any width. Nobody sees this much.
        constexpr double least = 0.001;
        constexpr double furthest = 1000; // The engine's reader of PDF files limits the ranges of colours so, too.
        // The order of the steps matters. Limits of 2000 and 3000 both clamp to 1000, and just the
        // widening that comes last gives them a width again. A range of 20 -20 5 5 becomes -20 20
        // 5 5.001.
        for (double& limit : range)
            limit = std::clamp(limit, -furthest, furthest);
        for (size_t i = 0; i < 4; i += 2) {
            if (range[i] > range[i + 1]) // in damaged files
                std::swap(range[i], range[i + 1]);
            range[i + 1] += range[i + 1] == range[i] ? least : 0;
        }
        return IDOMColorSpaceLAB::create(m_factory, float(white[0]), float(white[1]), float(white[2]), float(black[0]),
                                         float(black[1]), float(black[2]), float(range[0]), float(range[1]),
                                         float(range[2]), float(range[3]));
    }

    shared_ptr<IDOMColorSpace> readLab() {
        requireLength(2);
        // This is tested ahead of getNumbers(), because getDictionary() would complain with
        // errBadArguments and no text instead of errBadColorSpace.
        if (!rip::ps_is_dict(ps_holder(m_context, getItem(1)).get()))
            throwError(errBadColorSpace, "Unable to retrieve Lab color space dictionary");
        Numbers range = getNumbers("Range"_n, 4, "Invalid size of Lab range array");
        return makeLab(range.empty() ? Numbers{-100, 100, -100, 100} : range);
    }

    // Takes over the given value and releases it, so the result of getEntry() can be passed in
    // directly.
    CEDLString getText(ps_value given) const {
        const ps_holder value(m_context, given);
        std::string text;
        describe(m_context, value.get(), text);
        return text;
    }

    // {gamma exp}
    bool getGamma(ps_value procedure, double& gamma) const {
        // Matches a procedure of exactly two items, so {2.2 exp} gives 2.2. The number is stored
        // even if the second item isn't exp, so gamma counts only when the result is true.
        float number;
        if (!rip::ps_is_array(procedure) || procedure.as<rip::ps_array>()->length != 2 ||
            !rip::ps_get_float(procedure.as<rip::ps_array>()->items[0], &number))
            return false;
        std::string text;
        describe(m_context, procedure.as<rip::ps_array>()->items[1], text);
        gamma = number;
        return text == "exp";
    }

    shared_ptr<IDOMColorSpace> readCIEBasedA() {
        // The space is a CalGray one if full A lands on the white point, which is so when MatrixA
        // equals WhitePoint number for number. Any range, or any step in the LMN stage, would be
        // lost in a gray profile, so such spaces give null.
        if (getNumbers("MatrixA"_n, 3) != getWhitePoint() || has("RangeA"_n) || has("RangeLMN"_n) ||
            has("DecodeLMN"_n) || has("MatrixLMN"_n))
            return nullptr;
        const ps_holder decode(m_context, getEntry("DecodeA"_n));
        double gamma = 1;
        return decode.get().is_null() || getGamma(decode.get(), gamma) ? makeCalGray(gamma) : nullptr;
    }

    shared_ptr<IDOMColorSpace> readCIEBasedABC() {
        // MatrixABC tells the two known shapes apart: Lab needs it, while a space made from CalRGB
        // has its gammas in DecodeLMN and its matrix in MatrixLMN.
        if (has("MatrixABC"_n))
            return readCIELab();
        if (has("RangeABC"_n) || has("RangeLMN"_n) || has("DecodeABC"_n))
            return nullptr;
        Numbers gammas = {1, 1, 1};
        const ps_holder decode(m_context, getEntry("DecodeLMN"_n));
        if (!decode.get().is_null()) {
            if (!rip::ps_is_array(decode.get()) || decode.get().as<rip::ps_array>()->length != 3)
                return nullptr;
            // All three procedures must be plain gammas. One that isn't makes the whole space
            // unknown, as a profile with a wrong curve would change colours unnoticed.
            for (uint32_t i = 0; i < 3; ++i)
                if (!getGamma(decode.get().as<rip::ps_array>()->items[i], gammas[i]))
                    return nullptr;
        }
        return IDOMColorSpaceICCBased::create(
            m_factory, IColorManager::create(m_factory)->createCalRGBProfile(
                           scaleWhite(getWhitePoint()), gammas, getNumbers("MatrixLMN"_n, 9), getBlackPoint()));
    }

    // The usual way to write Lab as a CIE-based space.
    shared_ptr<IDOMColorSpace> readCIELab() {
        // The space counts as Lab if each of its parts matches what the Lab formulas give for its
        // range and white point. A part that differs yields null, while one of the wrong size is
        // an error with its own text.
        const Numbers limits = getNumbers("RangeABC"_n, 6);
        Numbers range = {-100, 100, -100, 100};
        if (!limits.empty()) {
            // The first component is the lightness and must run from 0 to 100. The other four
            // limits become the range of a and b.
            if (limits[0] != 0 || limits[1] != 100)
                return nullptr;
            range = {limits[2], limits[3], limits[4], limits[5]};
        }
        const Numbers white = getWhitePoint("Invalid WhitePoint in Lab dictionary");
        // The numbers aren't needed here. The call is made for its complaint about a wrong size,
        // ahead of the one in makeLab().
        getNumbers("BlackPoint"_n, 3, "Invalid BlackPoint in Lab dictionary");
        const ps_holder encode(m_context, getEntry("DecodeABC"_n));
        if (!encode.get().is_null() &&
            (!rip::ps_is_array(encode.get()) || encode.get().as<rip::ps_array>()->length != 3))
            throwError(errBadColorSpace, "Invalid CIE Encode");
        // The procedures turn L, a and b into (L + 16) / 116, a / 500 and b / 200. The matrix then
        // adds the second to the first for L of LMN, passes the first on as M, and subtracts the
        // third from it for N.
        if (getText(getEntry("DecodeABC"_n)) != "{{16 add 116 div} {500 div} {200 div}}" ||
            getNumbers("MatrixABC"_n, 9, "Invalid CIE Matrix") != Numbers{1, 1, 1, 1, 0, 0, 0, 0, -1})
            return nullptr;
        // This is 16 / 116, the value at lightness 0; at 100 it is 1. For a and b from -100 to
        // 100, the expected limits are about -0.0621 to 1.2, 0.1379 to 1, and -0.3621 to 1.5. The
        // b limits change places, since b is subtracted.
        constexpr double base = 4.0 / 29;
        const double expected[] = {range[0] / 500 + base, range[1] / 500 + 1, base, 1,
                                   base - range[3] / 200, 1 - range[2] / 200};
        const Numbers outer = getNumbers("RangeLMN"_n, 6, "Invalid RangeLMN array");
        // The tolerance allows for limits that were rounded when they were written. RangeLMN must
        // be there, as an absent one gives null too.
        for (uint32_t i = 0; i < 6; ++i)
            if (outer.empty() || std::abs(outer[i] - expected[i]) > 0.0001)
                return nullptr;
        // The expected DecodeLMN is built as text, one procedure per white value. Each undoes the
        // Lab curve, with a cube from 6/29 up and a straight line below, and multiplies by the
        // white value. For a white of 0.9642 the factor is written as exec 0.9642 mul; for exactly
        // 1 the bare core is expected.
        std::string decode = "{";
        for (double w : white) {
            const std::string core = "{dup 6 29 div ge {dup dup mul mul} {4 29 div sub 108 841 div mul} ifelse}";
            char factor[32];
            dizSnprintf(factor, sizeof factor, "%.7g", w);
            if (decode.size() > 1)
                decode += ' ';
            decode += w == 1 ? core : "{" + core + " exec " + factor + " mul}";
        }
        return getText(getEntry("DecodeLMN"_n)) == decode + "}" ? makeLab(range) : nullptr;
    }

    CDomDevice& m_device;
    rip::rip_context* const m_context;
    IEDLClassFactory* const m_factory;
    const rip::ps_array& m_array;
    std::unique_ptr<ps_holder> m_parameters;
};

// ----- spaces

shared_ptr<IDOMColorSpace> CDomDevice::getDeviceColourSpace(ps_value space) const {
    // The members are returned and not copies of them, so applyDefaultColourSpaces() can recognise
    // a device space by its pointer. A result of null just means that the value isn't the name of
    // a device space.
    switch (space.is_name() ? space.literal() : space) {
    case "DeviceGray"_n:
    case "G"_n:
        return m_gray;
    case "DeviceRGB"_n:
    case "RGB"_n:
        return m_rgb;
    case "DeviceCMYK"_n:
    case "CMYK"_n:
        return m_cmyk;
    default:
        return nullptr;
    }
}

shared_ptr<IDOMColorSpace> CDomDevice::getSpaceOfComponents(int32_t count) const {
    return createDeviceSpace(m_factory, count);
}

shared_ptr<IDOMColorSpace> CDomDevice::getColourSpace(ps_value given) {
    if (shared_ptr<IDOMColorSpace> device = getDeviceColourSpace(given))
        return device;
    // Repeated use of the same array skips both the resolving and the digest. handOut() is still
    // needed, so that the losses of the space reach the current report.
    if (given == m_lastSpace && rip::ps_is_array(given))
        return handOut(m_lastKnownSpace);
    const ps_holder space(m_context, resolve(given));
    // A reference may lead to a plain name, which the first test above couldn't see.
    if (space.get().is_name())
        if (shared_ptr<IDOMColorSpace> device = getDeviceColourSpace(space.get()))
            return device;
    if (!rip::ps_is_array(space.get()))
        throwError(errUndefined);
    const auto& array = *space.get().as<rip::ps_array>();
    if (array.length == 0)
        throwError(errUndefined);
    const ps_holder family(m_context, resolve(array.items[0]));
    if (!family.get().is_name())
        throwError(errUndefined);

    // The digest is taken of the contents, so equal arrays in different places share one space.
    // Without a digest the key is empty; such a space is read anew and not stored, so an empty key
    // finds nothing.
    const ps_holder digest(m_context, rip::ps_object_digest(m_context, space.get()));
    const std::string key(rip::ps_is_string(digest.get()) ? digest.get().as<rip::ps_string>()->text() : "");
    CKnownSpace result;
    if (const auto known = m_colourSpaces.find(key); known != m_colourSpaces.end()) {
        result = known->second;
    } else {
        // The reader comes back here for bases, alternates and process spaces. A space is stored
        // only after it has been read, so one that contains itself isn't found among the known
        // ones and has to be stopped by this count.
        if (m_spaceDepth > deepestSpace)
            throwError(errUndefined);
        ++m_spaceDepth;
        // Losses are collected apart from the caller's report, because they are kept with the
        // space and have to be told again whenever it is handed out from the store.
        const auto losses = std::make_shared<CLossReport>();
        try {
            const CLossScope scope(losses.get());
            result.space = CColourSpaceReader(*this, array).read(family.get().literal());
        } catch (...) {
            --m_spaceDepth;
            // The scope has ended by the time the handler runs, so the losses are repeated to
            // whatever was in force outside of it. No space is stored that could hand them out
            // later.
            losses->repeat();
            throw;
        }
        --m_spaceDepth;
        if (!result.space)
            throwError(errBadColorSpace, "Unable to create color space from PDF color space");
        if (!losses->isEmpty())
            result.losses = losses;
        if (!key.empty())
            m_colourSpaces[key] = result;
    }
    // The last array is kept referenced, so that its storage can't be reused for a different array
    // that would then seem to be the same. The new reference is taken before the old one is
    // dropped, in case a nested read has left this very array there.
    if (rip::ps_is_array(given)) {
        rip::ps_ref(given);
        rip::ps_unref(m_context, std::exchange(m_lastSpace, given));
        m_lastKnownSpace = result;
    }
    return handOut(result);
}

const shared_ptr<IDOMColorSpace>& CDomDevice::handOut(const CKnownSpace& known) {
    // For a space within another one, the current report is the one being collected for the outer
    // space. The losses of a base are thereby stored with the spaces built on it.
    if (CLossReport* const report = known.losses ? CLossScope::getCurrent() : nullptr)
        known.losses->addTo(*report);
    return known.space;
}

shared_ptr<IDOMColorSpace> CDomDevice::getColourSpaceForColour(const rip::colour_record& colour) {
    const shared_ptr<IDOMColorSpace> space = getColourSpace(colour.space);
    // Profile numbers start at 1, so 0 means that the colour has no registered profile.
    return colour.icc_index > 0 ? applyICCProfile(space, colour.icc_index) : space;
}

// ----- profiles that the engine registers

shared_ptr<IDOMColorSpaceICCBased> CDomDevice::makeICCBasedSpace(uint64_t key, const uint8_t* bytes, size_t length) {
    if (length == 0)
        throwError(errBadColorSpace, "The ICC profile is empty");
    constexpr uint64_t copies = 4; // The space has one, and the colour manager reads it anew.
    // The work is counted at each call and before any copying, as the profile is parsed each time.
    // A profile of 500,000 bytes counts as 2,000,000.
    rip::mem_count_work(m_context, copies * length);
    const auto stream = IInputStream::createFromMemory(m_factory, bytes, int64_t(length), true, false);
    const shared_ptr<IDOMColorSpaceICCBased> space =
        IDOMColorSpaceICCBased::create(m_factory, IDOMICCProfile::create(m_factory, stream, int64_t(length)));
    if (!IColorManager::create(m_factory)->getProfileForSpace(space)->suitsDocuments())
        throwError(errBadColorSpace, "The ICC profile is of a kind that documents may not use");
    // The insertion succeeds just for a key that is new, so the memory for a profile is counted
    // once however often it is used.
    if (m_countedProfiles.insert(key).second && !rip::mem_keep(m_context, copies * length))
        throwError(errTooMuchWork, "large colour profiles would fill the memory");
    return space;
}

bool CDomDevice::canBlendIn(const shared_ptr<IDOMColorSpace>& space) const {
    // A profile has to be usable as a destination, since blending converts colours into the space.
    // Among the spaces without a profile, Lab alone is refused.
    if (space->getColorSpaceType() == eColorSpaceICCBased)
        return IColorManager::create(m_factory)->getProfileForSpace(space)->isDestination();
    return space->getColorSpaceType() != eColorSpaceLAB;
}

int32_t CDomDevice::registerICCProfile(const uint8_t* bytes, int32_t length) {
    if (length < 0 || (length > 0 && !bytes))
        throwError(errUndefined);
    // Documents name the same profile for every page and image.
    uint64_t key = 0;
    hashBytes(bytes, uint32_t(length), key);
    // The number is the place that the profile will take in m_profiles, counted from 1. If the key
    // is known, the computed number is ignored and the old one returned.
    const auto [known, isNew] = m_profileNumbers.try_emplace(key, int32_t(m_profiles.size()) + 1);
    if (isNew) {
        shared_ptr<IDOMColorSpace> space;
        try {
            space = makeICCBasedSpace(key, bytes, size_t(length));
        } catch (const IEDLError& error) {
            if (error.getErrorCode() != errBadColorSpace)
                throw;
            // Colours that name it keep the space that they have.
        }
        // An unusable profile gets an entry as well, with a null space. This keeps the numbers in
        // step with the list, and saves trying the same bytes again.
        m_profiles.push_back({key, space});
    }
    return known->second;
}

// Forms that are painted in such colours are still shared.
void CDomDevice::reportProfile(uint64_t key) {
    if (CLossReport* const report = CLossScope::getCurrent())
        report->add(lossOfProfile, {}, key);
}

shared_ptr<IDOMColorSpace> CDomDevice::getICCBasedSpaceForProfile(int32_t index) const {
    // The result can be null for a valid number, namely for a profile that was registered but
    // couldn't be used. Callers have to test for it.
    if (index < 1 || size_t(index) > m_profiles.size())
        throwError(errBadArguments);
    return m_profiles[size_t(index) - 1].space;
}

shared_ptr<IDOMColorSpace> CDomDevice::applyICCProfile(const shared_ptr<IDOMColorSpace>& space, int32_t index) {
    const shared_ptr<IDOMColorSpace> profiled = getICCBasedSpaceForProfile(index);
    // The report comes before the lookup below, so that a stored result tells of the unusable
    // profile too.
    if (!profiled)
        reportProfile(m_profiles[size_t(index) - 1].key);
    uint64_t key = 0;
    if (!space->hash(key))
        throwError(errUndefined);
    // The number goes into the key with the space, since one space can be met with several
    // profiles.
    hashValue(index, key);
    if (const auto known = m_profiledSpaces.find(key); known != m_profiledSpaces.end())
        return known->second;
    shared_ptr<IDOMColorSpace> result = space;
    // The profile belongs to the innermost device colours, so it is passed down through a palette
    // to its base and through inks to their alternate. For a palette over CMYK, a CMYK profile
    // changes the base, while an RGB profile leaves the base as it is.
    if (const auto indexed = dynamicCast<IDOMColorSpaceIndexed>(space))
        result = replaceBase(m_factory, *indexed, applyICCProfile(indexed->getUnderlyingSpace(), index));
    else if (const auto deviceN = dynamicCast<IDOMColorSpaceDeviceN>(space))
        result = replaceAlternate(*deviceN, applyICCProfile(deviceN->getAlternateSpace(), index));
    else if (profiled && profiled->getNumComponents() == space->getNumComponents()) // Others don't describe it.
        result = IDOMColorSpaceICCBased::create(m_factory, dynamicCast<IDOMColorSpaceICCBased>(profiled)->getProfile(),
                                                space);
    m_profiledSpaces[key] = result;
    return result;
}

shared_ptr<IDOMColorSpace> CDomDevice::replaceAlternate(IDOMColorSpaceDeviceN& space,
                                                        const shared_ptr<IDOMColorSpace>& alternate) const {
    // Everything but the alternate space is carried over. As the tint transform stays the same,
    // the new alternate needs as many components as the old one.
    IDOMColorSpaceDeviceN::Colorants colorants;
    for (uint32_t i = 0; i < space.getNumComponents(); ++i)
        colorants.push_back(space.getColorant(uint8_t(i)));
    return IDOMColorSpaceDeviceN::create(m_factory, colorants, alternate, space.getTintTransform(),
                                         space.getProcessColorSpace(), space.getProcessComponentNames(),
                                         space.getPrintingOrder(), space.isNChannel());
}

shared_ptr<IDOMColorSpace> CDomDevice::applyDefaultColourSpaces(const shared_ptr<IDOMColorSpace>& space) {
    // Default spaces belong to the PDF content that is being executed. Without any, the space is
    // returned unchanged.
    const rip::pdf_exec_state* content = rip::pdf_current_exec(m_context);
    if (!content)
        return space;
    if (space == m_gray || space == m_rgb || space == m_cmyk) {
        // Half the number of components, rounded down, is the index: gray with 1 gives 0, RGB with
        // 3 gives 1, and CMYK with 4 gives 2. An entry that isn't an array means that no default
        // is set.
        const ps_value given = content->default_spaces[space->getNumComponents() / 2];
        return rip::ps_is_array(given) ? getColourSpace(given) : space;
    }
    if (const auto indexed = dynamicCast<IDOMColorSpaceIndexed>(space)) {
        const shared_ptr<IDOMColorSpace> base = applyDefaultColourSpaces(indexed->getUnderlyingSpace());
        // Pointers are compared, so a palette is rebuilt just when its base was really replaced.
        // In other cases the caller gets the same object back.
        if (base != indexed->getUnderlyingSpace())
            return replaceBase(m_factory, *indexed, base);
    } else if (const auto deviceN = dynamicCast<IDOMColorSpaceDeviceN>(space)) {
        const shared_ptr<IDOMColorSpace> alternate = applyDefaultColourSpaces(deviceN->getAlternateSpace());
        if (alternate != deviceN->getAlternateSpace())
            return replaceAlternate(*deviceN, alternate);
    }
    return space;
}

// ----- colours

shared_ptr<IDOMSolidColorBrush> CDomDevice::getBrush(const rip::colour_record& colour) {
    const shared_ptr<IDOMColorSpace> space = getColourSpaceForColour(colour);
    const CValues values = getColourValues(*space, colour);
    uint64_t key = 0;
    if (!space->hash(key))
        throwError(errGeneral, "Could not hash incoming colour space");
    // The hash covers the space and just the components in use, 12 bytes for an RGB colour. Equal
    // colours thus share one brush.
    hashBytes(values.values, values.count * uint32_t(sizeof(float)), key);
    shared_ptr<IDOMSolidColorBrush> brush = m_brushes.get(key);
    if (!brush) {
        brush = IDOMSolidColorBrush::createFromValues(m_factory, space, 1, values.values);
        m_brushes.insert(key, brush);
    }
    return brush;
}

uint64_t CDomDevice::hashColour(const rip::colour_record& colour) {
    const rip::pattern_record* pattern = colour.is_pattern() ? colour.pattern : nullptr;
    // A coloured pattern is known by its id alone. A tiling pattern of another paint type takes
    // its colour from outside, so that colour has to be part of the hash. Patterns without a
    // tiling count as coloured.
    const bool uncoloured = pattern && pattern->tiling && pattern->tiling->paint_type != 1;
    uint64_t state = pattern ? pattern->id : 0;
    if (!colour.is_pattern() || uncoloured) {
        try {
            const shared_ptr<IDOMColorSpace> space = getColourSpaceForColour(colour);
            const CValues values = getColourValues(*space, colour);
            if (!hashHashable(*space, state))
                throwError(errUndefined);
            hashBytes(values.values, values.count * uint32_t(sizeof(float)), state);
        } catch (const IEDLError& error) { // A colour that can't be converted paints nothing, whatever it is.
            if (isFatal(error) || error.getErrorCode() == errIO)
                throw;
        }
    }
    // This keeps a plain colour and a pattern apart even if the state reached so far happens to be
    // the same.
    hashValue(colour.is_pattern(), state);
    return state;
}

} // namespace DrunVexa
