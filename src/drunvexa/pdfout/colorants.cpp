/*
 * Gives colorants unique UTF-8 names and gathers one description for each colorant name. The
 * renaming half rebuilds a DeviceN space, or the one beneath an Indexed space, with names drawn
 * from a table that it shares among the spaces it meets. The scanning half leaves spaces as they
 * are: it grades what each tells about its colorants, keeps the best grade by name, and freezes an
 * entry once useColorant has handed it out. A space must therefore be scanned before its colorants
 * are asked for. Rule bits in the options decide which irregularities end in an error.
 */
#include "drunvexa/pdfout/colorants.h"

#include "drunvexa/pdfout/standardscommon.h"

#include "drunvexa/stringconversion.h"

#include "controller/edlerror.h"
#include "controller/values/pvalue.h"
#include "controller/text/textencoding.h"
#include "dom/nodes/devicefunctions.h"
#include "dom/domclassid.h"
#include "dom/paint/componentrange.h"
#include "dom/paint/domfunction.h"
#include "dom/nodes/domnode.h"

#include <algorithm>

using namespace DIZ;

namespace DrunVexa {

namespace {

using Scanner = CPdfStandardScannerTransformImplementation;

// The colours of one colorant's tints, with all others at nothing.
shared_ptr<IDOMFunction> sampleTints(IEDLClassFactory* factory, IDOMColorSpaceDeviceN& space, uint8_t index) {
    // The 256 samples stand for the tints 0, 1/255, 2/255 and so on up to 1, so both ends of the
    // domain are met exactly.
    constexpr uint32_t last = 255;
    IDOMSampledFunction::Data data;
    data.numInputs = 1;
    data.numOutputs = space.getAlternateSpace()->getNumComponents();
    data.bitsPerSample = 8;
    data.domain.push_back(0);
    data.domain.push_back(1);
    data.size.push_back(last + 1);
    for (uint32_t k = 0; k < data.numOutputs; ++k) {
        // A sample holds only a fraction of this range. The range must be the alternate space's
        // own, or the function would not give back real component values.
        const auto [min, max] = componentRangeOf(*space.getAlternateSpace(), k);
        if (min > max)
            throwError(errBadColorSpace, "Invalid color space range for a DeviceN alternate color space");
        data.range.push_back(min);
        data.range.push_back(max);
    }
    // Starts at zero, and only the entry at index is ever set, which keeps the other inks out of
    // the samples.
    std::vector<float> tints(space.getNumComponents());
    // Sized for the larger count: the tint transform writes all its outputs here, while the loop
    // below reads one value for each alternate component.
    std::vector<float> color(std::max(data.numOutputs, space.getTintTransform()->getNumOutputs()));
    for (uint32_t sample = 0; sample <= last; ++sample) {
        tints[index] = float(sample) / last;
        space.getTintTransform()->evaluate(tints.data(), color.data());
        for (uint32_t k = 0; k < data.numOutputs; ++k) {
            const float min = data.range[2 * k], length = data.range[2 * k + 1] - min;
            // Maps the range to 0 to 255 and rounds: with a range of 0 to 100, a value of 50 gives
            // 0.5 * 255 + 0.5 = 128. Clamping comes first because the cast can't hold anything
            // outside a byte. A range without length gives 0, as it would divide by zero.
            data.samples.push_back(length > 0 ? uint8_t(std::clamp((color[k] - min) / length, 0.F, 1.F) * last + .5F)
                                              : 0);
        }
    }
    return IDOMSampledFunction::create(factory, data);
}

// The name table lives as long as the object, so one object has to serve all spaces whose names
// must stay distinct; a second one would start with no names taken.
class CPdfStandardColourantNameTransformImplementation : public ICustomTransform::IImplementation {
public:
    CPdfStandardColourantNameTransformImplementation(IEDLClassFactory* factory, const CPDFOutputOptions& options)
        : m_factory(factory), m_options(options) {}

    // An Indexed space is handled by a call of this method on its base. A space in which no name
    // changes comes back as the same object, so a change shows in a comparison of pointers.
    shared_ptr<IDOMColorSpace> transformColorSpace(IImplementation* generic, Ref<IDOMColorSpace> space,
                                                   const State& state) override {
        const eColorSpaceType type = space->getColorSpaceType();
        if (type != eColorSpaceIndexed && type != eColorSpaceDeviceN)
            return space;
        // Equal spaces share a hash, so they get the same renamed object and are rebuilt once.
        const uint64_t key = space->hashOrThrow();
        if (const auto known = m_results.find(key); known != m_results.end())
            return known->second ? known->second : space;
        shared_ptr<IDOMColorSpace> result;
        if (type == eColorSpaceDeviceN) {
            result = rename(static_cast<IDOMColorSpaceDeviceN&>(*space));
        } else {
            const auto& indexed = static_cast<IDOMColorSpaceIndexed&>(*space);
            const shared_ptr<IDOMColorSpace> base = transformColorSpace(generic, indexed.getUnderlyingSpace(), state);
            if (base != indexed.getUnderlyingSpace())
                result = IDOMColorSpaceIndexed::create(m_factory, base, indexed.getMappingFunction());
        }
        // A refused space isn't kept, so that it is refused again when its page is written once more.
        m_results[key] = result;
        return result ? result : space;
    }

private:
    CEDLString toUTF8(const CEDLString& name) const {
        CEDLWString text;
        if (!dizUtf8ToWide(name, text)) {
            if (m_options.deviceNErrorHandling & eDeviceNRuleNames)
                throwIncompatible(m_options.version, "Colorant names must be UTF8");
            // The option's value is the index, so the entries must follow the order of its values,
            // and it must lie between 0 and 4.
            constexpr eEncoding encodings[] = {eEncodingWindows1252, eEncodingMacRoman, eEncodingWindows1252,
                                               eEncodingPDFText, eEncodingShiftJIS};
            text = EncodedStringToU16String(name, encodings[int32_t(m_options.nonUTF8InkNameFallbackEncoding)]);
        }
        // Valid UTF-8 passes through here as well: a name made of A, a null character and B
        // becomes A_B, and so counts as changed.
        std::ranges::replace(text, u'\0', u'_');
        return U16StringToU8String(text);
    }

    // Tries the converted name, then the same with 1, 2 and so on appended, until one is free or
    // already belongs to this old name. If "Gold" is taken by another colorant, the result is
    // "Gold1". Entries are never removed, so the same old name gets the same answer in later
    // spaces.
    CEDLString getNewName(const CEDLString& name) {
        constexpr size_t longestName = 127;
        const CEDLString stem = toUTF8(name);
        for (uint32_t clashes = 0;; ++clashes) {
            const CEDLString candidate = clashes ? stem + std::to_string(clashes) : stem;
            // The limit counts the bytes of the UTF-8 form, suffix included, and holds for names
            // that need no change too: 127 pass, 128 don't.
            if (candidate.size() > longestName)
                throwIncompatible(m_options.version, "Adjusted colorant name would be too long for PDF/A/X");
            // try_emplace leaves an existing entry alone, so the comparison tells whether this
            // name owns the candidate, be it from now or from before.
            if (m_oldNames.try_emplace(candidate, name).first->second == name)
                return candidate;
        }
    }

    // Returns null when no name changes.
    shared_ptr<IDOMColorSpace> rename(IDOMColorSpaceDeviceN& space) {
        IDOMColorSpaceDeviceN::Colorants colorants;
        CEDLVector<CEDLString> processNames = space.getProcessComponentNames(), order = space.getPrintingOrder();
        bool changed = false;
        // Names that are legal as they are come first: a converted one must not take theirs.
        for (uint8_t i = 0; i < space.getNumComponents(); ++i) {
            // This reserves names within one space only. If a converted name from an earlier space
            // has already taken a legal one, the entry stays and the legal name gets a number.
            if (const CEDLString name = space.getColorantName(i); toUTF8(name) == name)
                m_oldNames.try_emplace(name, name);
        }
        for (uint8_t i = 0; i < space.getNumComponents(); ++i) {
            IDOMDeviceNColorant::Data data = getColorantData(*space.getColorant(i));
            // The argument is evaluated before the exchange, so getNewName still sees the old
            // name.
            const CEDLString old = std::exchange(data.name, getNewName(data.name));
            changed = changed || data.name != old;
            // Process names and printing order refer to colorants by name; left alone, they would
            // point to names the new space doesn't have.
            std::replace(processNames.begin(), processNames.end(), old, data.name);
            std::replace(order.begin(), order.end(), old, data.name);
            colorants.push_back(createColorant(m_factory, data));
        }
        if (!changed)
            return nullptr;
        return IDOMColorSpaceDeviceN::create(m_factory, colorants, space.getAlternateSpace(), space.getTintTransform(),
                                             space.getProcessColorSpace(), processNames, order, space.isNChannel());
    }

    IEDLClassFactory* const m_factory;
    const CPDFOutputOptions& m_options;
    std::map<uint64_t, shared_ptr<IDOMColorSpace>> m_results; // null: the space stays as it is
    std::map<CEDLString, CEDLString> m_oldNames;              // by the new ones
};

} // namespace

// The solidity means something only where hasSolidity is true.
IDOMDeviceNColorant::Data getColorantData(const IDOMDeviceNColorant& colorant) {
    IDOMDeviceNColorant::Data data;
    data.name = colorant.getName();
    data.hasSolidity = colorant.getSolidity(data.solidity);
    data.dotGain = colorant.getDotGain();
    data.alternateSpace = colorant.getAlternateSpace();
    data.tintTransform = colorant.getTintTransform();
    return data;
}

shared_ptr<IDOMDeviceNColorant> createColorant(IEDLClassFactory* factory, IDOMDeviceNColorant::Data data) {
    return createFromRecord<IDOMDeviceNColorant>(factory, classid::CDOMDeviceNColorant, data);
}

// Four components start at 7 - 4 = 3 and give Cyan to Black, one starts at 6 and gives Black
// alone, and three start at 0 for Red, Green and Blue. With 0 the list is empty.
CEDLVector<CEDLString> getProcessNames(uint8_t components) {
    constexpr const char* all[] = {"Red", "Green", "Blue", "Cyan", "Magenta", "Yellow", "Black"};
    const size_t first = components == 3 ? 0 : std::size(all) - std::min<size_t>(components, 4);
    CEDLVector<CEDLString> names;
    for (size_t i = first; i < first + components && i < std::size(all); ++i)
        names.push_back(all[i]);
    return names;
}

std::shared_ptr<ICustomTransform::IImplementation> createColourantNameRules(IEDLClassFactory* factory,
                                                                            const CPDFOutputOptions& options) {
    return std::make_shared<CPdfStandardColourantNameTransformImplementation>(factory, options);
}

// ----- the scanner

shared_ptr<IDOMFunction> Scanner::makeProcessTint(const CEDLString& name) const {
    // The names come from the output intent's side, not from the space being scanned: "Cyan"
    // yields a function for a target with four components and null for one with three.
    const CEDLVector<CEDLString> names = getProcessNames(m_options.targetColorSpace->getNumComponents());
    if (std::find(names.begin(), names.end(), name) == names.end())
        return nullptr;
    IDOMExponentialFunction::Data data;
    data.domain.push_back(0);
    data.domain.push_back(1);
    data.numOutputs = uint32_t(names.size());
    for (const CEDLString& component : names) {
        data.range.push_back(0);
        data.range.push_back(1);
        // Tint 0 must leave the paper white: that is all zeros with four components, but all ones
        // in grey or RGB.
        data.c0.push_back(names.size() == 4 ? 0 : 1); // white
        // Full tint sets the named component alone, so Red runs from 1 1 1 to 1 0 0 and Cyan from
        // 0 0 0 0 to 1 0 0 0. Grey is the exception: full Black must end at 0, hence the test of
        // the size.
        data.c1.push_back(names.size() > 1 && component == name ? 1 : 0);
    }
    return IDOMExponentialFunction::create(m_factory, data);
}

// Tries the sources from best to worst: the colorant's own description, the tint transform of a
// space with a single colorant, and then, depending on the kind of space, samples or a made-up
// process tint.
Scanner::CStandardColorantInfo Scanner::describe(IDOMColorSpaceDeviceN& space, uint8_t index) const {
    IDOMDeviceNColorant::Data data = getColorantData(*space.getColorant(index));
    // Gathered descriptions never carry a dot gain; scan looks for it in the space's own colorant
    // instead.
    data.dotGain = nullptr;
    if (data.alternateSpace && data.tintTransform)
        return {eKind::own, createColorant(m_factory, data)};

    // Half a description doesn't count: if either part is missing, both are replaced from here on.
    data.alternateSpace = space.getAlternateSpace();
    const bool isNative = colorSpacesEqual(data.alternateSpace, m_options.targetColorSpace);
    // With one colorant the space's tint transform is that colorant's own, so it can be taken over
    // exactly, without sampling.
    if (space.getNumComponents() == 1) {
        data.tintTransform = space.getTintTransform();
        return {isNative ? eKind::separationNative : eKind::separation, createColorant(m_factory, data)};
    }
    const auto sample = [&]() -> CStandardColorantInfo {
        data.tintTransform = sampleTints(m_factory, space, index);
        return {isNative ? eKind::sampledNative : eKind::sampled, createColorant(m_factory, data)};
    };
    // Nobody describes None, which is no ink.
    if (!space.isNChannel() || data.name == "None")
        return sample();
    if (!refuses(eDeviceNRuleUndescribed)) {
        if (const shared_ptr<IDOMFunction> tint = makeProcessTint(data.name)) {
            data.alternateSpace = m_options.targetColorSpace;
            data.tintTransform = tint;
            return {eKind::process, createColorant(m_factory, data)};
        }
        // A process colour of the space that is none of the output intent's.
        const CEDLVector<CEDLString>& processNames = space.getProcessComponentNames();
        if (std::find(processNames.begin(), processNames.end(), data.name) != processNames.end())
            return sample();
    }
    // With the rule on, any NChannel component that gets this far ends here. With it off, only one
    // that is neither a process colour of the target nor listed among the space's process names
    // does.
    throwIncompatible(m_options.version,
                      "Required colorant information for NChannel component " + data.name + " not found");
}

void Scanner::checkConsistency(const CStandardColorantInfo& known, const CStandardColorantInfo& found) const {
    const auto eitherIs = [&](eKind one, eKind other) {
        return known.kind == one || known.kind == other || found.kind == one || found.kind == other;
    };
    // The solidity and the tints are compared under separate conditions, so a sampled description
    // still has its solidity checked, and one from a Separation space still has its tint checked.
    const IDOMDeviceNColorant::Data a = getColorantData(*known.colorant), b = getColorantData(*found.colorant);
    const auto require = [&](bool agree, const CEDLString& what) {
        if (!agree)
            throwIncompatible(m_options.version, "Inconsistent " + what + " found for colorant " + a.name);
    };
    // A Separation space can't tell a solidity, and sampled tints are not exact.
    if (!eitherIs(eKind::separation, eKind::separationNative))
        require(a.hasSolidity == b.hasSolidity && (!a.hasSolidity || a.solidity == b.solidity), "solidity");
    if (!eitherIs(eKind::sampled, eKind::sampledNative)) {
        require(colorSpacesEqual(a.alternateSpace, b.alternateSpace), "alternate colorspace");
        require(a.tintTransform->hashOrThrow() == b.tintTransform->hashOrThrow(), "tint transform");
    }
}

void Scanner::scan(IDOMColorSpaceDeviceN& space) {
    const uint64_t key = space.hashOrThrow();
    if (m_scannedSpaces.contains(key))
        return;
    for (uint8_t i = 0; i < space.getNumComponents(); ++i) {
        const CEDLString name = space.getColorantName(i);
        const CStandardColorantInfo found = describe(space, i);
        // The first description of a name is stored whatever its kind. For a known name nothing is
        // stored yet, and place leads to the older entry.
        const auto [place, isNew] = m_colorants.try_emplace(name, found);
        CStandardColorantInfo& known = place->second;
        if (!isNew && refuses(eDeviceNRuleInconsistent))
            checkConsistency(known, found);
        if (space.getColorant(i)->getDotGain() && refuses(eDeviceNRuleDotGain))
            throwIncompatible(m_options.version, "Dot Gain function found for colorant " + name);
        // Relies on the order of eKind. On a tie the earlier description stays.
        if (found.kind <= known.kind)
            continue;
        // A sampled entry gives way to the colorant's own description as long as nobody has
        // fetched it. After that the old one stays, even where the rule lets the better one pass
        // without an error.
        if (!known.used)
            known = found;
        else if (refuses(eDeviceNRuleTooLate))
            throwIncompatible(m_options.version,
                              "Better colourant information found for colorant " + name + " after first use");
    }
    m_scannedSpaces.insert(key); // A refused space is refused again when its page is written once more.
}

shared_ptr<IDOMDeviceNColorant> Scanner::useColorant(const CEDLString& name) {
    // Throws if no scan has met the name.
    CStandardColorantInfo& info = m_colorants.at(name);
    info.used = true;
    return info.colorant;
}

shared_ptr<IDOMColorSpace> Scanner::transformColorSpace(IImplementation*, Ref<IDOMColorSpace> space, const State&) {
    shared_ptr<IDOMColorSpace> inks = space;
    // An Indexed space holds no inks itself, so its base is looked at.
    if (inks->getColorSpaceType() == eColorSpaceIndexed)
        inks = static_cast<IDOMColorSpaceIndexed&>(*inks).getUnderlyingSpace();
    if (inks->getColorSpaceType() == eColorSpaceDeviceN)
        scan(static_cast<IDOMColorSpaceDeviceN&>(*inks));
    return space;
}

Scanner::Node Scanner::transform(IImplementation* generic, Ref<IDOMNode> node, bool& changed, bool descend,
                                 const State& state) {
    if (m_options.extendedGraphicsStateErrorHandling & transferFunctionRule) {
        for (size_t i = 0; i < nodekey::transferFunctionCount; ++i) {
            // Presence alone is enough to refuse the node; the value isn't examined.
            if (PValue function; node->getProperty(nodekey::deviceFunctions[i], function))
                throwIncompatible(m_options.version, "Transfer function found");
        }
    }
    return generic->transform(nullptr, node, changed, descend, state);
}

} // namespace DrunVexa
