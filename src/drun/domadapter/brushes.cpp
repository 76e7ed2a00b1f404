// What marks are painted with: brushes, colours, and colour spaces as the engine has them.
#include "dom/dombrush.h"

#include "common/libcmm/colormanager.h"
#include "controller/edlbuffer.h"
#include "controller/edlstream.h"
#include "dom/domcanvas.h"
#include "dom/domcolor.h"
#include "dom/domcolorspace.h"
#include "dom/domiccprofile.h"
#include "dom/dommaskedbrush.h"
#include "dom/dompath.h"
#include "drun/domadapter/painter.h"
#include "rip/colour/cms.h"

#include <cmath>
#include <vector>

namespace DIZ::domadapter {
namespace {

constexpr int maxComponents = 32;

// Three-component ICC spaces with ranges of their own, such as Lab, reach the engine as 0 to 1.
std::vector<float> componentsOf(const IDOMColor& color, const IDOMColorSpace& space) {
    const int n = space.getNumComponents();
    if (n > maxComponents)
        throw CEngineFailure{rip_status::rangecheck};
    std::vector<float> values;
    for (int i = 0; i < n; ++i)
        values.push_back(color.getComponentValue(static_cast<uint32_t>(i)));
    if (space.getColorSpaceType() == eColorSpaceICCBased && n == 3)
        for (uint32_t i = 0; i < 3; ++i)
            if (float low, high; space.getComponentRange(i, low, high) && low != high && (low != 0 || high != 1))
                values[i] = (values[i] - low) / (high - low);
    return values;
}

} // namespace

CPaintTask CPainter::setBrush(IDOMBrush& brush, bool asText, eBrushUse& use) {
    use = eBrushUse::paint;
    if (brush.getOpacity() == 0 && !m_page.knockout)
        use = eBrushUse::nothing;
    else
        switch (brush.getBrushType()) {
        case eSolidColorBrush: {
            const shared_ptr<IDOMColor> color = static_cast<IDOMSolidColorBrush&>(brush).getColor();
            if (!color || (color->getAlpha() == 0 && !m_page.knockout)) {
                use = eBrushUse::nothing;
                break;
            }
            const float alpha = brush.getOpacity() * color->getAlpha();
            m_page.transparency.fill_alpha *= alpha;
            m_page.transparency.stroke_alpha *= alpha;
            co_await setColor(color, asText);
            break;
        }
        case eNullBrush:
            break;
        case eImageBrush:
        case eMaskedBrush:
            reportMissing("images");
            use = eBrushUse::nothing;
            break;
        case eVisualBrush:
        case eTilingPatternBrush:
            reportMissing("patterns");
            use = eBrushUse::nothing;
            break;
        default:
            reportMissing("shadings");
            use = eBrushUse::nothing;
            break;
        }
}

CPaintTask CPainter::setColor(const shared_ptr<IDOMColor>& given, bool asText) {
    shared_ptr<IDOMColor> color = given;
    shared_ptr<IDOMColorSpace> space = color->getColorSpace();
    if (state().device_flags & dev_no_transfer || !space)
        co_return;
    const uint8_t n = space->getNumComponents();
    if (space->getColorSpaceType() == eColorSpaceICCBased && n != 1 && n != 3 && n != 4) {
        // The engine's colour devices take no more channels.
        shared_ptr<IEDLObject> copy;
        if (!color->clone(copy, m_page.factory))
            throw CEngineFailure{rip_status::VMerror};
        color = dynamicCast<IDOMColor>(copy);
        space = IDOMColorSpaceDeviceRGB::create(m_page.factory);
        color->convertToColorSpace(space, eIntentRelativeColorimetric, eBPCDefault, m_page.factory);
    }
    static_cast<void>(asText);

    std::vector<float> values = componentsOf(*color, *space);
    int32_t profile;
    const ps_value engineSpace = getColorSpace(space, profile);
    if (engineSpace.is_name()) {
        co_await engine(colour_set_device(m_ctx, values));
        co_return;
    }
    if (!(state().colour.space == engineSpace))
        co_await engine(colour_set_space(m_ctx, engineSpace));
    state().colour.icc_index = profile;
    co_await engine(colour_set_components(m_ctx, values));
}

void CPainter::setOverprint(bool on, bool mode) {
    gstate& gs = state();
    if (gs.overprint() == on && (!on || gs.overprint_mode() == mode))
        return;
    gs.paint_flags &= ~uint32_t{paint_overprint | paint_overprint_mode};
    gs.paint_flags |= (on ? uint32_t{paint_overprint} : 0) | (mode ? uint32_t{paint_overprint_mode} : 0);
    gs_overprint_setup(m_ctx, gs.colour, on, mode);
    check(dev_fwd_slot1_current(m_ctx, reason_setup));
}

ps_value CPainter::getColorSpace(const shared_ptr<IDOMColorSpace>& space, int32_t& profile) {
    profile = -1;
    switch (space->getColorSpaceType()) {
    case eColorSpaceDeviceRGB:
        return "DeviceRGB"_n;
    case eColorSpaceDeviceGray:
        return "DeviceGray"_n;
    case eColorSpaceDeviceCMYK:
        return "DeviceCMYK"_n;
    default:
        break;
    }
    static constexpr ps_value deviceNames[] = {{}, "DeviceGray"_n, {}, "DeviceRGB"_n, "DeviceCMYK"_n};
    const uint8_t n = space->getNumComponents();
    const uint64_t hash = space->hashOrThrow();
    if (const auto known = m_page.colorSpaces.find(hash); known != m_page.colorSpaces.end()) {
        if (const ps_value made = known->second; made.is_object())
            if (const ps_value entry = made.as<ps_array>()->items[1]; ps_is_dict(entry))
                if (const ps_value index = ps_dict_get(entry.as<ps_dict>(), "ICCIndex"_n); index.is_int())
                    profile = static_cast<int32_t>(index.integer());
        return known->second;
    }

    // What the device spaces stand for anyway is drawn as them.
    const shared_ptr<IColorManager> manager = IColorManager::create(m_page.factory);
    ps_value made{rip_status::ok};
    if (!(m_page.job_flags & (dom_pdf_x | dom_pdf_a)) &&
        !(m_page.keepICCSpaces && m_page.targetSpace && m_page.targetSpace->getNumComponents() == n)) {
        const shared_ptr<IDOMColorSpace> standard = n == 1   ? manager->getDefaultGraySpace()
                                                    : n == 3 ? manager->getDefaultRGBSpace()
                                                    : n == 4 ? manager->getDefaultCMYKSpace()
                                                             : nullptr;
        if (standard && standard->hashOrThrow() == hash)
            made = deviceNames[n];
    }
    if (!made) {
        const shared_ptr<IDOMICCProfile> icc = manager->getICCProfile(space);
        const eColorSpaceType type = space->getColorSpaceType();
        if (!icc || type == eColorSpaceIndexed || type == eColorSpaceDeviceN || (n != 1 && n != 3 && n != 4)) {
            reportMissing("Indexed, DeviceN and Lab colours");
            made = n == 1 || n == 3 || n == 4 ? deviceNames[n] : "DeviceGray"_n;
        } else {
            // [ /DeviceRGB << /ICCIndex i >> ]: the colour device converts by the profile that it was introduced to.
            CEDLBuffer bytes;
            if (!IInputStream::readAllToBuffer(icc->getStream(), bytes))
                throw CEngineFailure{rip_status::ioerror};
            icc_registration request{bytes.data(), static_cast<int32_t>(bytes.size()), n, -1};
            check(dev_control(m_ctx, control::icc_register, &request));
            ps_array* array = ps_array_new(m_ctx, 2, attr_global);
            ps_dict* entry = ps_dict_new(m_ctx, 2, attr_global);
            if (!array || !entry)
                throw CEngineFailure{rip_status::VMerror};
            array->items[0] = deviceNames[n];
            array->items[1] = entry;
            if (request.index >= 0)
                check(ps_dict_put(m_ctx, entry, "ICCIndex"_n, ps_value::of_int(request.index)));
            profile = request.index;
            made = array;
        }
    }
    m_page.colorSpaces.emplace(hash, made);
    return made;
}

} // namespace DIZ::domadapter
