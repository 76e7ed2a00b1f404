/*
 * Implements colour spaces whose components are tints of named inks, and synthesises the functions
 * that turn such tints into colours. A space and its inks are each filled from a record by init,
 * which checks that the functions match the spaces they lead to; the getters, hash and clone then
 * work from that stored record. The factory functions at the end build the records. When only the
 * colours of the full tints are known, they first convert them to the alternate space and let a
 * builder choose an exponential, sampled or calculator function, depending on the number of inks
 * and the kind of space.
 */
#include "dom/paint/domdevicen.h"

#include "dom/domclassid.h"
#include "dom/domrecord.h"
#include "dom/paint/componentrange.h"
#include "dom/paint/domcolorspaceimpl.h"
#include "dom/paint/domfunction.h"

#include "common/pdfobjects/pdfobject.h"

#include <atomic>

namespace DIZ {

DOM_RECORD_BODY(IDOMDeviceNColorant::Data, Data);
DOM_RECORD_BODY(IDOMColorSpaceDeviceN::CColorantInfo, CColorantInfo);
DOM_RECORD_BODY(IDOMColorSpaceDeviceN::Data, Data);

namespace {

// Returns true if the function maps that many inputs to the components of the space.
bool fits(const shared_ptr<IDOMFunction>& function, uint32_t inputs, const shared_ptr<IDOMColorSpace>& space) {
    // Both pointers are dereferenced, so callers have to rule out null first.
    return function->getNumInputs() == inputs && function->getNumOutputs() == space->getNumComponents();
}

// An ink is either just a name with optional print properties, or also carries a transform from
// its single tint to a space of its own. The hash is computed on first use and kept.
class CDOMDeviceNColorant : public IDOMDeviceNColorant {
public:
    const CClassID& getClassID() const override { return classid::CDOMDeviceNColorant; }
    bool init(CClassParams* params) override {
        const auto* record = dynamic_cast<const Data*>(params);
        // The solidity test is written as a negated range so that NaN fails it too. The test that
        // the space and the transform are both set or both null has to come before fits, which
        // would otherwise dereference a null space.
        if (!record || (record->hasSolidity && !(record->solidity >= 0 && record->solidity <= 1)) ||
            bool(record->alternateSpace) != bool(record->tintTransform) ||
            (record->tintTransform && !fits(record->tintTransform, 1, record->alternateSpace)) ||
            (record->dotGain && (record->dotGain->getNumInputs() != 1 || record->dotGain->getNumOutputs() != 1)))
            return false;
        m_data = *record;
        // Calling init again replaces the record, so a hash kept from the former one must go.
        m_hash = 0;
        return true;
    }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        return cloneFromRecord(getClassID(), m_data, copy, factory);
    }
    bool hash(uint64_t& state) override {
        // Threads may compute the hash at the same time. Each works on a local copy and stores the
        // finished value, so no partial hash is ever seen. If a part can't be hashed, state and
        // m_hash stay as they were and the next call tries again.
        uint64_t hash = m_hash;
        if (!hash) {
            hashText("DeviceNColorant", hash);
            if (!hashOptional(m_data.alternateSpace, hash) || !hashOptional(m_data.tintTransform, hash) ||
                !hashOptional(m_data.dotGain, hash))
                return false;
            // The flag is hashed before the value, so an ink without solidity differs from one
            // whose solidity is 0.
            hashValue(uint8_t(m_data.hasSolidity), hash);
            if (m_data.hasSolidity)
                hashValue(m_data.solidity, hash);
            hashText(m_data.name, hash);
            m_hash = hash;
        }
        state = hash;
        return true;
    }

    CEDLString getName() const override { return m_data.name; }
    // If there is no solidity, the argument keeps the caller's value.
    bool getSolidity(float& solidity) const override {
        if (m_data.hasSolidity)
            solidity = m_data.solidity;
        return m_data.hasSolidity;
    }
    shared_ptr<IDOMFunction> getTintTransform() const override { return m_data.tintTransform; }
    shared_ptr<IDOMFunction> getDotGain() const override { return m_data.dotGain; }
    shared_ptr<IDOMColorSpace> getAlternateSpace() const override { return m_data.alternateSpace; }

private:
    Data m_data;
    std::atomic<uint64_t> m_hash{0}; // It is 0 until it has been computed.
};

// The space holds one transform for all inks together, while each colorant may have another for
// itself alone. Several getters throw if the record is still empty, which is the state before a
// successful init.
class CDOMColorSpaceDeviceN : public CDOMColorSpaceCommon<IDOMColorSpaceDeviceN> {
public:
    const CClassID& getClassID() const override { return classid::CDOMColorSpaceDeviceN; }
    bool init(CClassParams* params) override {
        const auto* record = dynamic_cast<const Data*>(params);
        // The number of colorants is limited here to 32, which lets getNumComponents narrow it to
        // a byte. The alternate space and the transform are tested before fits uses them.
        if (!record || !record->alternateSpace || !record->tintTransform || record->colorants.empty() ||
            record->colorants.size() > maxColorants ||
            !fits(record->tintTransform, record->colorants.size(), record->alternateSpace))
            return false;
        // Later code dereferences the colorants without a test, so a single null one rejects the
        // record.
        for (const auto& colorant : record->colorants)
            if (!colorant)
                return false;
        m_data = *record;
        m_hash = 0;
        return true;
    }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        return cloneWithRecord(copy, factory, m_data);
    }
    bool hash(uint64_t& state) override {
        uint64_t hash = m_hash;
        if (!hash) {
            hashText("DeviceNColorSpace", hash);
            // A null alternate space means that init has not succeeded. The tint transform needs
            // no test of its own, because init stores both or neither.
            if (!m_data.alternateSpace || !hashHashable(*m_data.alternateSpace, hash) ||
                !hashHashable(*m_data.tintTransform, hash) || !hashOptional(m_data.processSpace, hash))
                return false;
            for (const auto& colorant : m_data.colorants)
                if (!hashHashable(*colorant, hash))
                    return false;
            // An empty name is hashed as a marker text, a different one for each of the two lists.
            // The order of the names counts.
            for (const auto& name : m_data.processComponentNames)
                hashText(name.empty() ? "NoName" : name, hash);
            for (const auto& name : m_data.printingOrder)
                hashText(name.empty() ? "NoOrderName" : name, hash);
            hashValue(uint8_t(m_data.nChannel), hash);
            m_hash = hash;
        }
        state = hash;
        return true;
    }

    eColorSpaceType getColorSpaceType() const override { return eColorSpaceDeviceN; }
    uint8_t getNumComponents() const override {
        if (m_data.colorants.empty())
            throwError(errBadColorSpace, "Invalid number of components for a DeviceN color space");
        return uint8_t(m_data.colorants.size());
    }
    // Each component is a tint from 0 to 1, whatever ranges the alternate space has.
    bool hasUniformRanges() const override { return true; }
    bool getComponentRange(uint32_t index, float& min, float& max) const override {
        if (index >= m_data.colorants.size())
            return false;
        min = 0;
        max = 1;
        return true;
    }
    eRenderingIntent getRenderingIntent() const override {
        // The space has no intent of its own and takes that of its alternate space.
        return m_data.alternateSpace ? m_data.alternateSpace->getRenderingIntent() : eIntentRelativeColorimetric;
    }
    // An index past the last colorant throws here, by way of getColorant, whereas
    // getComponentRange returns false for it.
    CEDLString getColorantName(uint8_t index) const override { return getColorant(index)->getName(); }

    bool isNChannel() const override { return m_data.nChannel; }
    shared_ptr<IDOMColorSpace> getAlternateSpace() const override {
        if (!m_data.alternateSpace)
            throwError(errBadColorSpace, "DeviceN color space has no alternate color space");
        return m_data.alternateSpace;
    }
    bool hasColorantOtherThanNone() const override {
        // In PDF, the name None stands for a colorant that leaves no marks. If all are called
        // that, this returns false, and painting in the space shows nothing.
        return std::any_of(m_data.colorants.begin(), m_data.colorants.end(),
                           [](auto& colorant) { return colorant->getName() != "None"; });
    }
    shared_ptr<IDOMFunction> getTintTransform() const override {
        if (!m_data.tintTransform)
            throwError(errBadColorSpace, "DeviceN color space has no tint transform");
        return m_data.tintTransform;
    }
    shared_ptr<IDOMDeviceNColorant> getColorant(uint8_t index) const override {
        if (!m_data.alternateSpace)
            throwError(errBadColorSpace, "DeviceN color space is missing an alternate color space or tint transform");
        if (index >= m_data.colorants.size())
            throwError(errBadArguments);
        return m_data.colorants[index];
    }
    shared_ptr<IDOMColorSpace> getProcessColorSpace() const override { return m_data.processSpace; }
    // This and getPrintingOrder return references into the record, so they are valid only as long
    // as the space lives and isn't initialised again.
    const CEDLVector<CEDLString>& getProcessComponentNames() const override { return m_data.processComponentNames; }
    const CEDLVector<CEDLString>& getPrintingOrder() const override { return m_data.printingOrder; }

    CEDLVector<CColorantInfo> getColorantInfo(IEDLClassFactory* factory,
                                              const shared_ptr<IDOMColorSpace>& target) override {
        if (!factory)
            throwError(errBadArguments);
        // With a null target, getAlternateSpace throws if there is no alternate space, so space is
        // not null from here on.
        auto space = target ? target : getAlternateSpace();
        auto manager = IColorManager::create(factory);
        CEDLVector<CColorantInfo> infos(m_data.colorants.size());
        for (uint32_t i = 0; i < infos.size(); ++i) {
            const auto& colorant = m_data.colorants[i];
            infos[i].name = colorant->getName();
            CEDLVector<float> color;
            auto own = colorant->getTintTransform();
            // The source must be the space that the chosen transform leads to: the colorant's own
            // one, or the one all colorants share.
            auto source = own ? colorant->getAlternateSpace() : m_data.alternateSpace;
            if (own) {
                own->evaluate({1}, color);
            } else {
                // Without a transform of its own, the ink is shown by the shared one with all
                // other tints at 0. For the second of three inks the tints are 0, 1, 0.
                CEDLVector<float> tints(infos.size());
                tints[i] = 1;
                m_data.tintTransform->evaluate(tints, color);
            }
            // The conversion writes through a raw pointer, so the vector needs its full size
            // beforehand.
            infos[i].components.resize(space->getNumComponents());
            manager->convertColors(1, false, source, space, eIntentRelativeColorimetric, eBPCDefault, color.data(),
                                   infos[i].components.data());
        }
        return infos;
    }

private:
    Data m_data;
    std::atomic<uint64_t> m_hash{0}; // It is 0 until it has been computed.
};

// Makes functions from tints to the colour of inks printed over each other.
class CTintTransformBuilder {
public:
    using Infos = CEDLVector<IDOMColorSpaceDeviceN::CColorantInfo>;

    // The components must already be in the given space, one for each of its outputs. The builder
    // only refers to infos, so they have to outlive it.
    CTintTransformBuilder(IEDLClassFactory* factory, const Infos& infos, const shared_ptr<IDOMColorSpace>& space)
        : m_factory(factory), m_infos(infos), m_space(space), m_outputs(space->getNumComponents()) {
        for (const auto& info : infos)
            if (info.components.size() != m_outputs || info.name.empty())
                throwError(errBadArguments);
        for (uint32_t j = 0; j < m_outputs; ++j) {
            const auto [min, max] = componentRangeOf(*space, j);
            m_range.push_back(min);
            m_range.push_back(max);
        }
        // An ICC-based space can be Lab as well. Lab is tested first, because its a* and b* are
        // neither light nor ink amounts and fit neither of the other kinds.
        const auto based = dynamicCast<IDOMColorSpaceICCBased>(space);
        if (space->getColorSpaceType() == eColorSpaceLAB || (based && based->isLab()))
            m_kind = lab;
        else
            m_kind = isAdditive(*space) ? additive : subtractive;
    }

    // A single ink needs just a blend from white to its colour, which works for all kinds of
    // space. It also never divides by a component's range, so that case comes before the range
    // checks.
    shared_ptr<IDOMFunction> build() const {
        if (m_infos.size() == 1)
            return buildSingle();
        if (m_kind == lab) {
            requireRange("Lab color space has invalid range");
            return buildLab();
        }
        if (m_infos.size() <= mostTableInks) {
            requireRange("Invalid function range");
            return buildTable();
        }
        requireRange("Invalid range of alternate color space in a DeviceN color space");
        return buildProgram();
    }

private:
    enum Kind { additive, subtractive, lab };
    static constexpr uint32_t mostTableInks = 16; // The table doubles with every ink.

    // Mixing inks needs room between a component's ends.
    void requireRange(const char* complaint) const {
        // An empty range would make position divide by zero.
        for (uint32_t j = 0; j < m_outputs; ++j)
            if (min(j) == max(j))
                throwError(errBadColorSpace, complaint);
    }

    float min(uint32_t output) const { return m_range[2 * output]; }
    float max(uint32_t output) const { return m_range[2 * output + 1]; }
    // Returns the component's value on unprinted paper.
    float white(uint32_t output) const {
        if (m_kind == lab)
            return output == 0 ? 100 : 0;
        // For example, white is 1 1 1 in an RGB space and 0 0 0 0 in a CMYK one, if their ranges
        // are 0 to 1.
        return m_kind == additive ? max(output) : min(output);
    }
    // Returns where between the component's ends an ink lies. That is what it adds to no ink, or leaves of white light.
    float position(uint32_t ink, uint32_t output) const {
        return (m_infos[ink].components[output] - min(output)) / (max(output) - min(output));
    }

    shared_ptr<IDOMFunction> buildSingle() const {
        IDOMExponentialFunction::Data data;
        data.domain = {0, 1};
        data.numOutputs = m_outputs;
        data.range = m_range;
        // Tint 0 gives c0, the paper, and tint 1 gives c1, the full ink.
        data.c1 = m_infos[0].components;
        for (uint32_t j = 0; j < m_outputs; ++j)
            data.c0.push_back(white(j));
        return IDOMExponentialFunction::create(m_factory, data);
    }

    // The table holds the colours of all combinations of full tints, and the function interpolates between them. Sums
    // of inks may leave the range, so the table has room for them.
    shared_ptr<IDOMFunction> buildTable() const {
        uint32_t n = m_infos.size();
        IDOMSampledFunction::Data data;
        data.numInputs = n;
        data.numOutputs = m_outputs;
        data.range = m_range;
        data.bitsPerSample = 16;
        for (uint32_t i = 0; i < n; ++i) {
            data.domain.push_back(0);
            data.domain.push_back(1);
            data.size.push_back(2);
        }
        // A sum of n inks strays at most n times the component's width beyond either end, as long
        // as the inks themselves lie in range. With two inks and a range of 0 to 1, the samples
        // cover -2 to 3. Clipping is left to the function's range: two inks of 0.8 at half tint
        // should give 0.8, but a corner cut from 1.6 to 1 would interpolate to 0.65.
        for (uint32_t j = 0; j < m_outputs; ++j) {
            float room = float(n) * (max(j) - min(j));
            data.decode.push_back(min(j) - room);
            data.decode.push_back(max(j) + room);
        }
        // There are 2 to the power of n corners with m_outputs samples each, and a sample takes
        // two bytes.
        data.samples.setCapacity((m_outputs << n) * 2);
        // Bit i of corner tells whether ink i is at full tint. The first input thus varies
        // fastest, which is the order a PDF sampled function expects.
        for (uint32_t corner = 0; corner >> n == 0; ++corner) {
            for (uint32_t j = 0; j < m_outputs; ++j) {
                // Light starts at 1 and each ink takes away what it doesn't leave; ink amounts
                // start at 0 and add up. Two inks that leave 0.2 and 0.7 of the red give 1 - 0.8 -
                // 0.3 = -0.1.
                float value = m_kind == additive;
                for (uint32_t ink = 0; ink < n; ++ink)
                    if (corner >> ink & 1)
                        value += position(ink, j) - float(m_kind == additive);
                // This is the inverse of the decode range, in units of the component's width. With
                // two inks a value of 1.4 becomes 3.4 / 5 * 65535, which rounds to 44564 and is
                // stored as the bytes 174 and 20, the high one first.
                float scaled = (value + float(n)) / float(2 * n + 1) * 65535;
                auto sample = uint32_t(std::clamp(scaled, 0.0f, 65535.0f) + 0.5f);
                data.samples.push_back(uint8_t(sample >> 8));
                data.samples.push_back(uint8_t(sample));
            }
        }
        return IDOMSampledFunction::create(m_factory, data);
    }

    // Collects a calculator program token by token. The type of the operand picks the token: an
    // int32_t makes an integer, a double a real and a string an operator. Counts for roll and
    // index therefore have to be int32_t, and sums such as m + 1 bind tighter than the shift.
    struct Program {
        CEDLVector<shared_ptr<DrunVexa::IPDFObject>> objects;
        Program& operator<<(int32_t value) { return add(DrunVexa::IPDFInteger::create(value)); }
        Program& operator<<(double value) { return add(DrunVexa::IPDFReal::create(value)); }
        Program& operator<<(const char* name) { return add(DrunVexa::IPDFOperator::create(CEDLString(name))); }
        Program& add(const shared_ptr<DrunVexa::IPDFObject>& object) {
            objects.push_back(object);
            return *this;
        }
    };
    shared_ptr<IDOMFunction> calculator(const Program& program) const {
        IDOMPostScriptCalculatorFunction::Data data;
        data.numInputs = m_infos.size();
        for (uint32_t i = 0; i < data.numInputs; ++i) {
            data.domain.push_back(0);
            data.domain.push_back(1);
        }
        data.numOutputs = m_outputs;
        // The program itself doesn't clip. Sums that leave the space's limits are cut by this
        // range.
        data.range = m_range;
        data.program = DrunVexa::IPDFArray::create(program.objects, true);
        data.factory = m_factory;
        return IDOMPostScriptCalculatorFunction::create(m_factory, data);
    }

    // This serves for more inks than a table can hold. The program keeps sums below the tints on its stack, and uses up
    // the tints from the top.
    shared_ptr<IDOMFunction> buildProgram() const {
        auto m = int32_t(m_outputs);
        Program program;
        // The stack now holds the tints, the last on top, and above them one sum for each output.
        for (int32_t j = 0; j < m; ++j)
            program << 0.0;
        // The last ink comes first because its tint is the one directly below the sums.
        for (uint32_t ink = m_infos.size(); ink-- > 0;) {
            program << m + 1 << -1 << "roll"; // sums... tint
            for (int32_t j = 0; j < m; ++j) {
                // Adds to the lowest sum, which then goes on top, below the tint.
                float part = position(ink, uint32_t(j));
                // With three outputs the stack goes from s0 s1 s2 t to s1 s2 t s0, and after the
                // addition and exch to s1 s2 s0 t. After m rounds the sums are in their first
                // order again. For light, the sums collect what the inks take away, so the factor
                // is 1 - part.
                program << m + 1 << -1 << "roll" << 1 << "index" << double(m_kind == additive ? 1 - part : part)
                        << "mul"
                        << "add"
                        << "exch";
            }
            // The tint is used up, which brings the next ink's tint directly below the sums.
            program << "pop";
        }
        for (int32_t j = 0; j < m; ++j) {
            auto output = uint32_t(j);
            // Each round takes the lowest sum and leaves the finished output on top, so after m
            // rounds the outputs are in order.
            program << m << -1 << "roll";
            // Two inks that leave 0.2 and 0.7 of the red, both at tint 0.5, have the sum 0.4 +
            // 0.15 = 0.55, so red becomes 0.45.
            if (m_kind == additive)
                program << 1.0 << "exch"
                        << "sub";
            // Sums are fractions of the component's width and need scaling back, except where the
            // range is 0 to 1 and this would change nothing.
            if (min(output) != 0 || max(output) != 1)
                program << double(max(output) - min(output)) << "mul" << double(min(output)) << "add";
        }
        return calculator(program);
    }

    // Each ink moves white, 100 0 0, by its own difference from it.
    shared_ptr<IDOMFunction> buildLab() const {
        Program program;
        program << 100.0 << 0.0 << 0.0;
        for (uint32_t ink = m_infos.size(); ink-- > 0;) {
            program << 4 << -1 << "roll"; // L a b tint
            for (uint32_t j = 0; j < 3; ++j) {
                // The stack moves as in buildProgram, with three sums. An ink of 50 20 -30 at tint
                // 0.5 turns 100 0 0 into 75 10 -15. No scaling follows, since the differences are
                // in Lab units already.
                program << 4 << -1 << "roll" << 1 << "index" << double(m_infos[ink].components[j] - (j ? 0.0f : 100.0f))
                        << "mul"
                        << "add"
                        << "exch";
            }
            program << "pop";
        }
        return calculator(program);
    }

    IEDLClassFactory* m_factory;
    // This is a reference, not a copy. A builder made from a temporary list has to build within
    // the same expression.
    const Infos& m_infos;
    shared_ptr<IDOMColorSpace> m_space;
    uint32_t m_outputs;
    Kind m_kind;
    CEDLVector<float> m_range; // It holds the minimum and maximum of each output.
};

} // namespace

shared_ptr<IDOMColorSpaceDeviceN> IDOMColorSpaceDeviceN::create(
    IEDLClassFactory* factory, const Colorants& colorants, const shared_ptr<IDOMColorSpace>& alternateSpace,
    const shared_ptr<IDOMFunction>& tintTransform, const shared_ptr<IDOMColorSpace>& processSpace,
    const CEDLVector<CEDLString>& processComponentNames, const CEDLVector<CEDLString>& printingOrder, bool nChannel) {
    // Only missing arguments are caught here. Too many colorants, a null one or a transform of the
    // wrong size make init fail, which gives errBadColorSpace below.
    if (!factory || colorants.empty() || !alternateSpace || !tintTransform)
        throwError(errBadArguments);
    Data data;
    data.nChannel = nChannel;
    data.alternateSpace = alternateSpace;
    data.tintTransform = tintTransform;
    data.colorants = colorants;
    data.processSpace = processSpace;
    data.processComponentNames = processComponentNames;
    data.printingOrder = printingOrder;
    auto space = createInstance<IDOMColorSpaceDeviceN>(factory, classid::CDOMColorSpaceDeviceN, &data);
    if (!space)
        throwError(errBadColorSpace, "Unable to initialize DeviceN color space");
    return space;
}

// The colorant is created empty and then initialised, unlike the space, which gets its record on
// creation. The caller chooses the error that a failure throws.
static shared_ptr<IDOMDeviceNColorant> createColorant(IEDLClassFactory* factory, IDOMDeviceNColorant::Data& data,
                                                      const ErrorSite& failure) {
    auto colorant = createInstance<IDOMDeviceNColorant>(factory, classid::CDOMDeviceNColorant);
    if (!colorant || !colorant->init(&data))
        throwError(failure, "Unable to initialize DeviceN color space");
    return colorant;
}

shared_ptr<IDOMColorSpaceDeviceN> IDOMColorSpaceDeviceN::createFromNames(
    IEDLClassFactory* factory, const CEDLVector<CEDLString>& names, const shared_ptr<IDOMColorSpace>& alternateSpace,
    const shared_ptr<IDOMFunction>& tintTransform, const shared_ptr<IDOMColorSpace>& processSpace) {
    if (!factory || names.empty() || !alternateSpace || !tintTransform)
        throwError(errBadArguments);
    Colorants colorants;
    for (const CEDLString& name : names) {
        IDOMDeviceNColorant::Data data;
        // Only the name is set, so such a colorant has no transform and getColorantInfo falls back
        // to the shared one.
        data.name = name;
        colorants.push_back(createColorant(factory, data, errBadColorSpace));
    }
    return create(factory, colorants, alternateSpace, tintTransform, processSpace);
}

shared_ptr<IDOMColorSpaceDeviceN>
IDOMColorSpaceDeviceN::createFromColorantInfo(IEDLClassFactory* factory, const CEDLVector<CColorantInfo>& infos,
                                              const shared_ptr<IDOMColorSpace>& alternateSpace,
                                              const shared_ptr<IDOMColorSpace>& processSpace) {
    if (!factory || !alternateSpace || infos.empty() || infos.size() > maxColorants)
        throwError(errBadArguments);
    CEDLVector<CColorantInfo> converted = infos; // These are in the alternate space.
    Colorants colorants;
    for (uint32_t i = 0; i < infos.size(); ++i) {
        auto space = infos[i].space ? infos[i].space : alternateSpace;
        if (infos[i].components.size() != space->getNumComponents() || infos[i].name.empty())
            throwError(errBadArguments);
        // A single ink already in the alternate space needs no transform of its own, as the shared
        // one would say the same. With several inks, each keeps one that shows it alone.
        bool own = infos.size() > 1;
        if (!space->isEquivalent(alternateSpace, false)) {
            own = true;
            // The result goes to converted, because infos must keep the original components for
            // the ink's own transform, which stays in the ink's own space.
            converted[i].components.resize(alternateSpace->getNumComponents());
            IColorManager::create(factory)->convertColors(1, false, space, alternateSpace, eIntentRelativeColorimetric,
                                                          eBPCDefault, infos[i].components.data(),
                                                          converted[i].components.data());
        }
        IDOMDeviceNColorant::Data data;
        data.name = infos[i].name;
        if (own) {
            data.alternateSpace = space;
            data.tintTransform = CTintTransformBuilder(factory, {infos[i]}, space).build();
        }
        colorants.push_back(createColorant(factory, data, errCreateDOMObject));
    }
    // All entries of converted are in the alternate space by now, as the builder requires.
    return create(factory, colorants, alternateSpace, CTintTransformBuilder(factory, converted, alternateSpace).build(),
                  processSpace);
}

CDOMClasses deviceNClasses() {
    // The two rows differ because createColorant calls init itself, while the space is created
    // together with its record.
    static constexpr CClassRow rows[] = {
        {classid::CDOMDeviceNColorant, createClass<CDOMDeviceNColorant>},
        {classid::CDOMColorSpaceDeviceN, createWithRecord<CDOMColorSpaceDeviceN>},
    };
    return rows;
}

} // namespace DIZ
