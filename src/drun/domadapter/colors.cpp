#include "drun/domadapter/colors.h"

#include "common/libcmm/colormanager.h"
#include "common/libcmm/complexcolor.h"
#include "dom/domclone.h"
#include "dom/domproperties.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/domcolor.h"
#include "drun/domadapter/enginevalues.h"
#include "drun/domadapter/functions.h"
#include "drun/engineterms.h"
#include "rip/colour/colour.h"
#include "rip/colour/overprint.h"

#include <utility>

namespace DIZ::domadapter {
namespace {

constexpr int maxComponents = 32;

// Returns true for a DeviceN space, or a palette over one, whose colorants the device renders as they are.
bool hasPlatesFor(rip_context* ctx, const CPageContext& page, const IDOMColorSpace& space) {
    if (space.getColorSpaceType() == eColorSpaceIndexed)
        return hasPlatesFor(ctx, page, *static_cast<const IDOMColorSpaceIndexed&>(space).getUnderlyingSpace());
    if (space.getColorSpaceType() != eColorSpaceDeviceN)
        return false;
    for (uint8_t i = 0; i < space.getNumComponents(); ++i) {
        const CEDLString name = page.getPlateName(space.getColorantName(i));
        if (name != "All" && name != "None" && !colour_colorant_renderable(ctx, engineName(ctx, name)))
            return false;
    }
    return true;
}

// The intent of a node, or else of the space that it paints with.
eRenderingIntent intentOf(const CColorManagement& management, const IDOMColorSpace* space) {
    eRenderingIntent intent = management.intent;
    if (intent == eIntentNone)
        intent = space ? space->getRenderingIntent() : eIntentRelativeColorimetric;
    return intent < 0 || intent > eIntentAbsoluteColorimetric ? eIntentRelativeColorimetric : intent;
}

} // namespace

CColors::CColors(rip_context* ctx, CPageContext& page)
    : CPainterPart(ctx, page),
      m_defaultCompensation(page.output ? eBPCDefault
                                        : IColorManager::create(page.factory)->getDefaultBlackPointCompensation()) {}

// Three-component ICC spaces with ranges of their own, such as Lab, reach the engine as 0 to 1.
std::vector<float> CColors::componentsOf(const IDOMColor& color, const IDOMColorSpace& space) const {
    const int n = space.getNumComponents();
    if (n > maxComponents)
        throw CEngineFailure{rip_status::rangecheck};
    std::vector<float> values(static_cast<size_t>(n));
    for (size_t i = 0; i < values.size(); ++i)
        values[i] = color.getComponentValue(static_cast<uint32_t>(i));
    if (float low[3], high[3]; scaledSpace(&space) && hasOwnRanges(space, low, high))
        for (size_t i = 0; i < 3; ++i)
            values[i] = (values[i] - low[i]) / (high[i] - low[i]);
    return values;
}

CColorManagement colorManagementOf(const IDOMPathNode& path) {
    PValue asText;
    path.getProperty(nodekey::rendererColourManageAsText, asText);
    return {path.getRenderingIntent(), path.getBlackPointCompensation(), asText.getBool()};
}

void CColors::setRenderingIntent(const CColorManagement& management, const IDOMColorSpace* space) {
    static constexpr ps_value modes[] = {"Default"_n, "ON"_n, "OFF"_n};
    eBlackPointCompensation compensation = management.blackPointCompensation;
    if (compensation <= eBPCDefault || compensation > eBPCOff)
        compensation = m_defaultCompensation;
    state().rendering_intent = engineIntents[size_t(intentOf(management, space))];
    if (std::exchange(m_page.blackPointCompensation, compensation) != compensation) {
        ps_value mode = modes[compensation];
        check(dev_ask<control::black_point_mode>(m_ctx, mode));
    }
}

// Pure black stays on the black channel, however its space would be converted. Returns null for all other colours.
shared_ptr<IDOMColor> CColors::keepBlack(const shared_ptr<IDOMColor>& color, const CColorManagement& management) const {
    const shared_ptr<IDOMColorSpace>& space = color->getColorSpace();
    if (!m_page.targetSpace || m_page.targetSpace->isEquivalent(space, false) || !isPureBlack(m_page.factory, color))
        return nullptr;
    // On the device's own plates the black is pure already, and it overprints only as long as it keeps its space.
    if (hasPlatesFor(m_ctx, m_page, *space))
        return nullptr;
    shared_ptr<IDOMColor> black = cloneObject(*color, m_page.factory);
    IDOMImageSpotMergerFilter::CProcessConversion conversion;
    conversion.space = m_page.targetSpace;
    conversion.intent = intentOf(management, space.get());
    conversion.blackPointCompensation = m_page.blackPointCompensation;
    return preserveBlack(m_page.factory, black, conversion) ? black : nullptr;
}

// Most marks are painted in the given colour. References to that and to its space aren't counted: threads that draw
// marks of one colour would hold each other up.
CPaintTask CColors::setColor(const shared_ptr<IDOMColor>& given, const CColorManagement& management) {
    if (state().device_flags & dev_no_transfer)
        co_return;
    shared_ptr<IDOMColor> changed;
    const auto current = [&]() -> const shared_ptr<IDOMColor>& { return changed ? changed : given; };
    const uint8_t n = given->getColorSpace()->getNumComponents();
    if (given->getColorSpace()->getColorSpaceType() == eColorSpaceICCBased && n != 1 && n != 3 && n != 4) {
        // The engine's colour devices take no more channels.
        changed = cloneObject(*given, m_page.factory);
        changed->convertToColorSpace(IDOMColorSpaceDeviceRGB::create(m_page.factory), eIntentRelativeColorimetric,
                                     eBPCDefault, m_page.factory);
    }

    setRenderingIntent(management, current()->getColorSpace().get());
    // In a soft mask, black stands for what is hidden.
    if (!m_page.output && !m_around.softMaskDepth &&
        (management.asText ? m_page.preserveBlackText : m_page.preserveBlackGraphics))
        if (shared_ptr<IDOMColor> black = keepBlack(current(), management))
            changed = std::move(black);

    const IDOMColor& color = *current();
    const shared_ptr<IDOMColorSpace>& space = color.getColorSpace();
    std::vector<float> values = componentsOf(color, *space);
    const CEngineColorSpace* known = findColorSpace(space);
    if (!known) {
        co_await makeColorSpace(space);
        known = findColorSpace(space);
    }
    const CEngineColorSpace engineSpace = *known;
    if (engineSpace.space.is_name()) {
        if (state().colour.icc_index > 0) // a colour with as many components would keep that profile
            co_await setColorSpace(space);
        co_await engine(colour_set_device(m_ctx, values));
        co_return;
    }
    if (!(state().colour.space == engineSpace.space))
        co_await engine(colour_set_space(m_ctx, engineSpace.space));
    if (colour_record& current = state().colour; current.icc_index != engineSpace.profile) {
        // The space's first colour has levels of another profile, or of XYZ. They don't hold for the same index here.
        current.icc_index = engineSpace.profile;
        current.flags |= colour_force_update;
    }
    co_await engine(colour_set_components(m_ctx, values));
}

CPaintTask CColors::setOverprint(bool on, bool mode) {
    // The marks of a shared glyph tell how the text overprinted that used it first.
    if (m_around.keepsColor || m_around.keepsOverprint)
        co_return;
    const gstate& gs = state();
    if (gs.overprint() != on || (on && gs.overprint_mode() != mode))
        co_await engine(gs_set_overprint(m_ctx, on, mode));
}

} // namespace DIZ::domadapter
