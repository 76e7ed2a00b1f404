// Colour spaces as the engine has them. Each is made once for a page.
#include "drun/domadapter/colors.h"

#include "common/libcmm/colormanager.h"
#include "controller/attempt.h"
#include "controller/streams/edlstream.h"
#include "controller/values/edlbuffer.h"
#include "controller/values/edlhash.h"
#include "dom/nodes/domgroup.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domdevicen.h"
#include "dom/paint/domfunction.h"
#include "dom/resources/domiccprofile.h"
#include "drun/domadapter/enginevalues.h"
#include "drun/domadapter/functions.h"
#include "rip/colour/cms.h"
#include "rip/colour/colour.h"

#include <algorithm>
#include <cmath>

namespace DIZ::domadapter {
namespace {

// The index is the number of components, so places 0 and 2 are empty. makeColorSpace() refuses
// other counts than 1, 3 and 4 before it looks a name up here, and makeICCSpace() is called after
// that test.
constexpr ps_value deviceNames[] = {{}, "DeviceGray"_n, {}, "DeviceRGB"_n, "DeviceCMYK"_n}; // by components

ps_value nameArray(rip_context* ctx, const CEDLVector<CEDLString>& names) {
    CArrayBuilder array(ctx, names.size());
    for (size_t i = 0; i < names.size(); ++i)
        array.set(i, engineName(ctx, names[i]));
    return array.release();
}

// Counts other than 1 and 3 all end up with the CMYK space, so the caller has to know that the
// count is one of 1, 3 and 4 if that matters.
shared_ptr<IDOMColorSpace> defaultSpaceWith(IColorManager& manager, uint8_t components) {
    if (components == 1)
        return manager.getDefaultGraySpace();
    return components == 3 ? manager.getDefaultRGBSpace() : manager.getDefaultCMYKSpace();
}

// Paper has a colour of its own, which marks with the absolute intent show. The white of a display has none.
bool showsWhite(IColorManager& manager, const shared_ptr<IDOMColorSpace>& space) {
    return attempt([&] {
        return manager.getPostScriptCSA(space, eIntentAbsoluteColorimetric) !=
               manager.getPostScriptCSA(space, eIntentRelativeColorimetric);
    });
}

} // namespace

// Returns null for a space that makeColorSpace() has yet to make. Otherwise the result points to a
// constant or into the page's lastSpace, which the next lookup of another space overwrites. So
// callers copy it or use it up at once, and don't hold it across a co_await.
const CEngineColorSpace* CColors::findColorSpace(const shared_ptr<IDOMColorSpace>& space) {
    static constexpr CEngineColorSpace gray{"DeviceGray"_n}, rgb{"DeviceRGB"_n}, cmyk{"DeviceCMYK"_n};
    switch (space->getColorSpaceType()) {
    case eColorSpaceDeviceGray:
        return &gray;
    case eColorSpaceDeviceRGB:
        return &rgb;
    case eColorSpaceDeviceCMYK:
        return &cmyk;
    default:
        break;
    }
    // Marks in a row often share a space, and comparing pointers spares them the hash. The intent
    // is compared too, since the same object can stand for two entries of the map.
    CPageContext::CLastSpace& last = m_page.findings.lastSpace;
    if (space != last.space || last.isAbsolute != wantsAbsoluteColors()) {
        const auto known = m_page.colorSpaces.find(keyOfSpace(*space));
        // A miss is not remembered, so the lookup right after makeColorSpace() finds the new
        // entry.
        if (known == m_page.colorSpaces.end())
            return nullptr;
        last = {space, wantsAbsoluteColors(), known->second};
    }
    return &last.known;
}

// The map owns one reference to each space, and this gives them back.
void releaseColorSpaces(rip_context* ctx) {
    CPageContext& page = *getPageContext(ctx);
    // lastSpace holds a copy of an entry without a reference of its own, so it has to be forgotten
    // before the spaces go.
    page.findings.lastSpace = {};
    for (const auto& [hash, space] : std::exchange(page.colorSpaces, {}))
        ps_unref(ctx, space.space);
}

// A CIE-based space of PostScript has the white of the medium in its numbers or not, so a written job gets two spaces
// where its marks differ in that.
bool CColors::wantsAbsoluteColors() const {
    // For other output than PostScript this is false whatever the intent, and each space then has
    // a single key.
    return m_page.writesPostScript() && state().rendering_intent == "AbsoluteColorimetric"_n;
}

// The key depends on the rendering intent in force. A space made under one intent is looked up
// under another key once wantsAbsoluteColors() changes, and is then made a second time.
uint64_t CColors::keyOfSpace(IDOMColorSpace& space) const {
    uint64_t key = space.hashOrThrow();
    if (wantsAbsoluteColors())
        hashValue(true, key);
    return key;
}

// The space is taken by value, so that the coroutine keeps it alive while it is suspended. Callers
// first make sure that findColorSpace() doesn't know it. Indexed and DeviceN spaces come back here
// for the spaces they are built on.
CPaintTask CColors::makeColorSpace(shared_ptr<IDOMColorSpace> space) {
    CEngineColorSpace made;
    const uint8_t n = space->getNumComponents();
    switch (space->getColorSpaceType()) {
    case eColorSpaceIndexed:
        co_await makeIndexedSpace(static_cast<const IDOMColorSpaceIndexed&>(*space), made);
        break;
    case eColorSpaceDeviceN:
        co_await makeDeviceNSpace(static_cast<const IDOMColorSpaceDeviceN&>(*space), made);
        break;
    case eColorSpaceLAB:
        co_await makeLabSpace(static_cast<const IDOMColorSpaceLAB&>(*space), made);
        break;
    case eColorSpaceDeviceCMY: // The engine has no such space, and must not take the inks for light.
        throw CEngineFailure{rip_status::typecheck};
    default:
        if (n != 1 && n != 3 && n != 4)
            throw CEngineFailure{rip_status::rangecheck};
        made.space = deviceNames[n]; // It stays where a profile is of no use.
        // A space without a profile leaves here with its device name, so makeICCSpace() can count
        // on getting one.
        if (isDeviceSpaceInDisguise(space))
            break;
        // Written output has to describe the colours in the file itself, whereas a drawn page
        // hands the profile to the device.
        if (m_page.output)
            co_await makeCIEBasedSpace(space, made);
        else
            makeICCSpace(space, made);
        break;
    }
    // From here on the map owns the reference in made, until releaseColorSpaces().
    m_page.colorSpaces.emplace(keyOfSpace(*space), made);
}

shared_ptr<IDOMColorSpace> CColors::getBlendingSpace(const IDOMTransparencyGroup& group) const {
    const shared_ptr<IDOMColorSpace> space = group.getColorSpace();
    // A group without a space yields null, and spaces that aren't ICC-based are passed on as they
    // are.
    if (!space || space->getColorSpaceType() != eColorSpaceICCBased)
        return space;
    const shared_ptr<IColorManager> manager = IColorManager::create(m_page.factory);
    // A group's colours are converted into its space, which takes a profile that works as a
    // destination. One with three components that doesn't is replaced by the default RGB space.
    return manager->getProfileForSpace(space)->isDestination() ? space
                                                               : defaultSpaceWith(*manager, space->getNumComponents());
}

CPaintTask CColors::setColorSpace(const shared_ptr<IDOMColorSpace>& space) {
    if (!findColorSpace(space))
        co_await makeColorSpace(space);
    // This is a copy because the engine call below may suspend, and the entry behind the pointer
    // may change meanwhile.
    const CEngineColorSpace known = *findColorSpace(space);
    co_await engine(colour_set_space(m_ctx, known.space));
    // blendIn() reads this index back as the profile of a transparency group.
    state().colour.icc_index = known.profile;
}

// A space that a device space stands for anyway is drawn as that device space.
bool CColors::isDeviceSpaceInDisguise(const shared_ptr<IDOMColorSpace>& space) const {
    const uint8_t n = space->getNumComponents();
    const shared_ptr<IColorManager> manager = IColorManager::create(m_page.factory);
    // PDF/A and PDF/X jobs keep their profiles, and so do spaces with as many components as the
    // target if keepICCSpaces is set. With a CMYK target, a space of four components is kept then,
    // but one of three may still become DeviceRGB.
    const bool keepsProfiles =
        m_page.job_flags & (dom_pdf_a | dom_pdf_x) ||
        (m_page.keepICCSpaces && m_page.targetSpace && m_page.targetSpace->getNumComponents() == n);
    if (!keepsProfiles) {
        // The readers of a PDF don't know what the host takes DeviceCMYK for.
        const shared_ptr<IDOMColorSpace> standard =
            n == 4 && m_page.writesPDF()
                ? IDOMColorSpaceICCBased::create(m_page.factory, manager->getDefaultCMYKProfile())
                : defaultSpaceWith(*manager, n);
        // Hashes are compared, so that an equal space counts even if it is another object. Under
        // the absolute intent, a space whose white shows is no match, as the device space would
        // lose that white.
        if (standard && standard->hashOrThrow() == space->hashOrThrow() &&
            !(wantsAbsoluteColors() && showsWhite(*manager, space)))
            return true;
    }
    return !manager->getICCProfile(space);
}

// [ /DeviceRGB << /ICCIndex i >> ]: the colour device converts by the profile that it was introduced to.
void CColors::makeICCSpace(const shared_ptr<IDOMColorSpace>& space, CEngineColorSpace& made) {
    const uint8_t n = space->getNumComponents();
    const shared_ptr<IDOMICCProfile> profile = IColorManager::create(m_page.factory)->getICCProfile(space);
    CEDLBuffer bytes;
    if (!IInputStream::readAllToBuffer(profile->getStream(), bytes))
        throw CEngineFailure{rip_status::ioerror};
    CArrayBuilder array(m_ctx, 2);
    CDictBuilder entry(m_ctx);
    // This fills the entry as well, so it has to come before entry.release().
    const int32_t index = registerProfile(bytes, n, entry);
    array.set(0, deviceNames[n]);
    array.set(1, entry.release());
    made = {array.release(), index};
}

int32_t CColors::registerProfile(CEDLBuffer& profile, uint8_t components, CDictBuilder& entries) {
    // The index starts at -1, which stands for no registration. If the device leaves it so, the
    // dictionary gets no ICCIndex and the caller gets -1.
    icc_registration request{profile.data(), static_cast<int32_t>(profile.size()), components, -1};
    check(dev_ask<control::icc_register>(m_ctx, request));
    if (request.index >= 0)
        entries.put("ICCIndex"_n, ps_value::of_int(request.index));
    return request.index;
}

// [ /Indexed base hival lookup ]
CPaintTask CColors::makeIndexedSpace(const IDOMColorSpaceIndexed& space, CEngineColorSpace& made) {
    const shared_ptr<IDOMColorSpace> base = space.getUnderlyingSpace();
    const shared_ptr<IDOMFunction> lookup = space.getMappingFunction();
    // The base has to exist first, since the array refers to it and takes over its profile.
    if (!findColorSpace(base))
        co_await makeColorSpace(base);
    const CEngineColorSpace engineBase = *findColorSpace(base);

    // The palette maps one index to one colour of the base, so any other shape of function is
    // refused.
    if (lookup->getNumInputs() != 1 || lookup->getNumOutputs() != base->getNumComponents())
        throw CEngineFailure{rip_status::typecheck};
    constexpr float highestIndex = 4095; // The engine takes no larger palettes, and hardly any image uses more of one.
    float low, high;
    lookup->getDomain(0, low, high);
    // The upper end of the domain becomes the last index: 254.2 gives 255, 10000 gives 4095, and a
    // negative one gives 0, which is a palette of one colour.
    const auto last = static_cast<int32_t>(std::ceil(std::min(std::max(0.0f, high), highestIndex)));
    CArrayBuilder array(m_ctx, 4);
    array.set(0, "Indexed"_n);
    // The map keeps its own reference to the base, so the array needs another.
    array.set(1, ps_ref(engineBase.space));
    array.set(2, ps_value::of_int(last));
    // The components of Lab go beyond the range from 0 to 1 that the bytes of the table below can
    // hold, so the lookup stays a procedure.
    if (base->getColorSpaceType() == eColorSpaceLAB) {
        array.set(3, functionProcedure(m_ctx, lookup));
    } else {
        const auto function = engineFunction(lookup, base.get());
        const size_t n = base->getNumComponents();
        // The last index counts too: with 255 and an RGB base the table has 256 * 3 = 768 bytes.
        ps_string* table = ps_string_new(m_ctx, (static_cast<size_t>(last) + 1) * n, attr_global);
        if (!table)
            throw CEngineFailure{rip_status::VMerror};
        array.set(3, table);
        std::vector<float> entry(n);
        uint8_t* to = table->bytes;
        for (int32_t i = 0; i <= last; ++i) {
            const auto index = static_cast<float>(i);
            check((*function)(&index, entry.data()));
            // The components of one index lie next to each other. Adding a half rounds to the
            // nearest byte: 0.5 becomes 128, and 1.2 is clamped and becomes 255.
            for (const float v : entry)
                *to++ = static_cast<uint8_t>(std::clamp(v, 0.0f, 1.0f) * 255 + 0.5f);
        }
    }
    made = {array.release(), engineBase.profile};
}

// [ /Separation name alternate tint ] or [ /DeviceN names alternate tint attributes ]
CPaintTask CColors::makeDeviceNSpace(const IDOMColorSpaceDeviceN& space, CEngineColorSpace& made) {
    const shared_ptr<IDOMColorSpace> alternate = space.getAlternateSpace();
    const uint8_t n = space.getNumComponents();

    // What else is known about the colorants.
    CDictBuilder attributes(m_ctx), colorants(m_ctx), hints(m_ctx), solidities(m_ctx), gains(m_ctx);
    CArrayBuilder names(m_ctx, n);
    for (uint8_t i = 0; i < n; ++i) {
        const shared_ptr<IDOMDeviceNColorant> colorant = space.getColorant(i);
        const CEDLString text = colorant->getName();
        const ps_value name = engineName(m_ctx, text);
        names.set(i, engineName(m_ctx, m_page.getPlateName(text)));
        // A colorant with a tint transform of its own is described as a complete Separation space,
        // which needs an alternate space as well.
        if (const shared_ptr<IDOMFunction> tint = colorant->getTintTransform()) {
            const shared_ptr<IDOMColorSpace> own = colorant->getAlternateSpace();
            if (!own)
                throw CEngineFailure{rip_status::typecheck};
            if (!findColorSpace(own))
                co_await makeColorSpace(own);
            CArrayBuilder separation(m_ctx, 4);
            separation.set(0, "Separation"_n);
            separation.set(1, name);
            separation.set(2, ps_ref(findColorSpace(own)->space));
            separation.set(3, functionProcedure(m_ctx, tint, scaledSpace(own.get())));
            colorants.put(name, separation.release());
        }
        if (float solidity; colorant->getSolidity(solidity))
            solidities.put(name, ps_value::of_real(solidity));
        if (const shared_ptr<IDOMFunction> gain = colorant->getDotGain())
            gains.put(name, functionProcedure(m_ctx, gain));
    }
    if (space.isNChannel())
        attributes.put("Subtype"_n, "NChannel"_n);
    if (const shared_ptr<IDOMColorSpace> process = space.getProcessColorSpace()) {
        if (!findColorSpace(process))
            co_await makeColorSpace(process);
        CDictBuilder entry(m_ctx);
        entry.put("ColorSpace"_n, ps_ref(findColorSpace(process)->space));
        entry.put("Components"_n, nameArray(m_ctx, space.getProcessComponentNames()));
        attributes.put("Process"_n, entry.release());
    }
    if (!colorants.isEmpty())
        attributes.put("Colorants"_n, colorants.release());
    // Hints are written if at least one of the three is known. The printing order goes in with
    // them even if it is empty, for instance when there is just a solidity.
    const bool mixes = !space.getPrintingOrder().empty() || !solidities.isEmpty() || !gains.isEmpty();
    if (mixes) {
        hints.put("PrintingOrder"_n, nameArray(m_ctx, space.getPrintingOrder()));
        if (!solidities.isEmpty())
            hints.put("Solidities"_n, solidities.release());
        if (!gains.isEmpty())
            hints.put("DotGain"_n, gains.release());
        attributes.put("MixingHints"_n, hints.release());
    }

    if (!findColorSpace(alternate))
        co_await makeColorSpace(alternate);
    const CEngineColorSpace engineAlternate = *findColorSpace(alternate);
    // A Separation space has no room for attributes. A single colorant with a known solidity
    // therefore becomes a DeviceN space of five elements, and one without any attributes a
    // Separation space of four.
    const bool plain = attributes.isEmpty(), single = plain && n == 1;
    CArrayBuilder array(m_ctx, plain ? 4 : 5);
    array.set(0, single ? "Separation"_n : "DeviceN"_n);
    // Separation takes the bare name, DeviceN the array of names.
    array.set(1, single ? names.array->items[0] : names.release());
    array.set(2, ps_ref(engineAlternate.space));
    array.set(3, functionProcedure(m_ctx, space.getTintTransform(), scaledSpace(alternate.get())));
    if (!plain)
        array.set(4, attributes.release());
    made = {array.release(), engineAlternate.profile};
}

CPaintTask CColors::makeLabSpace(const IDOMColorSpaceLAB& space, CEngineColorSpace& made) {
    // The order is that of the operands: four numbers of the range, three of the white point, then
    // three of the black point, whose last ends up on top of the stack.
    float v[10];
    space.getRange(v[0], v[1], v[2], v[3]);
    space.getWhitePoint(v[4], v[5], v[6]);
    space.getBlackPoint(v[7], v[8], v[9]);
    // The loop below pushes without looking at the limit, so room for all ten numbers is made
    // beforehand.
    check(ps_ostack_reserve(m_ctx, static_cast<int>(std::size(v))));
    for (const float number : v)
        *++m_ctx->op = ps_value::of_real(number);
    co_await engine(ps_exec(m_ctx, "dommakelabcsa"_xn));
    // The procedure has to leave an array on top of the stack, which is checked before it is taken
    // off.
    if (!ps_has_operands(m_ctx, 1) || !ps_is_array(*m_ctx->op))
        throw CEngineFailure{rip_status::typecheck};
    made.space = *m_ctx->op--;
}

} // namespace DIZ::domadapter
