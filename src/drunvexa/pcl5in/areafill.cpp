/*
 * Keeps a rectangle's size in the print environment and fills it from the cursor. The setters
 * convert to internal units at once, so a later change of the PCL unit leaves the size alone. The
 * fill clips a copy, so one size can serve several fills.
 */
#include "drunvexa/pcl5in/areafill.h"

#include "drunvexa/pcl5in/context.h"

namespace DrunVexa::pcl5 {

namespace {

// The sign is dropped: -72.5 decipoints become 725 units.
double fromDecipoints(const PCL5ParamValue& value) {
    return pcl5_truncate_to_ndp(std::abs(value.getLimitedReal()), 4) * unitsPerDecipoint;
}

PatternChoice choosePattern(const PrintModel& model, int32_t fillType) {
    constexpr int32_t currentPattern = 5;
    if (fillType == currentPattern)
        return model.currentPattern;
    // Type 5 has already taken the pattern in force. Types 0 to 4 go with the area fill's id, and
    // others get the default choice.
    if (fillType < 0 || fillType > currentPattern)
        return {};
    return {ePatternType(fillType), model.areaFillId};
}

} // namespace

void pcl5_set_fill_width_in_units(PCL5Context& context, const PCL5ParamValue& value) {
    context.mpe().area_fill.width = value.getLimitedMagnitude() * context.page().pclUnitSize;
}

void pcl5_set_fill_height_in_units(PCL5Context& context, const PCL5ParamValue& value) {
    context.mpe().area_fill.height = value.getLimitedMagnitude() * context.page().pclUnitSize;
}

void pcl5_set_fill_width_in_decipoints(PCL5Context& context, const PCL5ParamValue& value) {
    context.mpe().area_fill.width = fromDecipoints(value);
}

void pcl5_set_fill_height_in_decipoints(PCL5Context& context, const PCL5ParamValue& value) {
    context.mpe().area_fill.height = fromDecipoints(value);
}

void pcl5_fill_rectangle(PCL5Context& context, const PCL5ParamValue& value) {
    pcl5_underline_flush(context);
    const AreaFillInfo& size = context.mpe().area_fill;
    // On a page 40000 wide, a width of 9000 at x = 35000 is cut to 5000.
    const Point corner = context.state.cursor.position;
    const Rect area{corner.x, corner.y, std::min(size.width, context.page().getWidth() - corner.x),
                    std::min(size.height, context.page().getTextBottom() - corner.y)};
    // This catches a size that was never set, and a cursor at the right edge.
    if (area.width <= 0 || area.height <= 0)
        return;
    pcl5_prepare_marks(context, choosePattern(context.mpe().print_model, value.integer));
    context.device.fillRectangle(area);
}

} // namespace DrunVexa::pcl5
