// Colour spaces and colours of the engine as those of the page model.
#include "drun/domdv/domdvdevice.h"

#include "controller/edlerror.h"
#include "controller/edlhash.h"
#include "dom/domcolor.h"
#include "rip/displaylist/pattern.h"
#include "rip/kernel/digest.h"
#include "rip/kernel/names.h"
#include "rip/kernel/vm.h"

namespace DrunVexa {

using namespace DIZ;
using rip::operator""_n;

namespace {

// The components that a colour has in a DOM space: at most 32 colorants.
struct CValues {
    float values[32];
    uint32_t count;
};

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
        single = float(colour.index);
        source = &single;
        if (n != 1)
            throwError(errUndefined);
        break;
    case eColorSpaceDeviceN:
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

} // namespace

shared_ptr<IDOMColorSpace> CDomDevice::getDeviceColourSpace(rip::ps_value space) const {
    if (!space.is_name())
        return nullptr;
    space = space.literal();
    return space == "DeviceGray"_n   ? m_gray
           : space == "DeviceRGB"_n  ? m_rgb
           : space == "DeviceCMYK"_n ? m_cmyk
                                     : nullptr;
}

shared_ptr<IDOMColorSpace> CDomDevice::getColourSpace(rip::ps_value space) {
    if (shared_ptr<IDOMColorSpace> device = getDeviceColourSpace(space))
        return device;
    if (!rip::ps_is_array(space))
        throwError(errUndefined);
    if (space == m_lastSpace)
        return m_lastDOMSpace;
    const auto* array = space.as<rip::ps_array>();
    if (array->length == 0 || !array->items[0].is_name())
        throwError(errUndefined);

    shared_ptr<IDOMColorSpace> result = getDeviceColourSpace(array->items[0]);
    if (!result)
        throwError(errBadColorSpace, "Unable to create color space from PDF color space");
    rip::ps_ref(space);
    rip::ps_unref(m_context, std::exchange(m_lastSpace, space));
    m_lastDOMSpace = result;
    return result;
}

shared_ptr<IDOMColorSpace> CDomDevice::getColourSpaceForColour(const rip::colour_record& colour) {
    return getColourSpace(colour.space);
}

shared_ptr<IDOMSolidColorBrush> CDomDevice::getBrush(const rip::colour_record& colour) {
    const shared_ptr<IDOMColorSpace> space = getColourSpaceForColour(colour);
    const CValues values = getColourValues(*space, colour);
    uint64_t key = 0;
    if (!space->hash(key))
        throwError(errGeneral, "Could not hash incoming colour space");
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
    const bool painted =
        pattern && !(pattern->pattern_type == 1 && pattern->tiling && pattern->tiling->paint_type != 1);
    uint64_t state = 0;
    if (painted) {
        hashValue(pattern->id, state);
    } else {
        const shared_ptr<IDOMColorSpace> space = getColourSpaceForColour(colour);
        const CValues values = getColourValues(*space, colour);
        if (!space->hash(state))
            throwError(errUndefined);
        hashBytes(values.values, values.count * uint32_t(sizeof(float)), state);
    }
    hashValue(uint8_t(painted), state);
    return state;
}

} // namespace DrunVexa
