/*
 * Keeps the settings for painting and turns them into what the device needs. Commands for the
 * logical operation and the transparency reach the device at once through pcl5_apply_print_model.
 * A pattern is only recorded as a type and an ID, and pcl5_prepare_marks looks up its bitmap
 * later. A pattern that was redefined after it was chosen therefore appears in its new form, and
 * one that is gone by then paints white.
 */
#include "drunvexa/pcl5in/printmodel.h"

#include "drunvexa/pcl5in/context.h"
#include "drunvexa/pcl5in/units.h"

namespace DrunVexa::pcl5 {

namespace {

void setTransparency(PCL5Context& context, bool CRopMode::*isTransparent, int32_t value) {
    constexpr int32_t transparent = 0, opaque = 1;
    if (value != transparent && value != opaque)
        return;
    // The command's 0 means transparent, so the flag is the reverse of the number.
    context.mpe().print_model.mode.*isTransparent = value == transparent;
    pcl5_apply_print_model(context);
}

// Returns nothing for a pattern that doesn't exist, and null for one that is solid.
std::optional<PatternBitmapPtr> findBitmap(const PCL5Context& context, const PatternChoice& choice) {
    switch (choice.type) {
    case ePatternType::solid:
        return nullptr;
    case ePatternType::shading:
        // A shading of 0 % has no bitmap and ends as white, like a pattern that doesn't exist.
        if (choice.id > 0)
            return pcl5_get_shading(choice.id);
        break;
    case ePatternType::crossHatch:
        if (const PatternBitmapPtr hatch = pcl5_get_cross_hatch(choice.id))
            return hatch;
        break;
    case ePatternType::userDefined:
        if (const auto found = context.patterns.entries.find(choice.id); found != context.patterns.entries.end())
            return found->second.bitmap;
        break;
    case ePatternType::white:
        break;
    }
    return std::nullopt;
}

} // namespace

void pcl5_apply_print_model(PCL5Context& context) { context.device.getRopMode() = context.mpe().print_model.mode; }

void pcl5_reset_pattern_reference_point(PCL5Context& context) {
    // Cursor positions count from the top margin, so minus that margin is the top edge of the
    // logical page.
    context.mpe().print_model.patternReferencePoint = {0, double(-context.page().topMargin)};
}

PatternDefinition pcl5_place_pattern(PCL5Context& context, const PatternBitmapPtr& bitmap, int32_t quarterTurns,
                                     const Point& deviceOrigin) {
    if (!bitmap)
        return {};
    return {PatternDefinition::eKind::raster, bitmap,
            bitmap->colour ? context.state.color_state.getActive().colors : Pcl5ColorTable(), quarterTurns,
            deviceOrigin};
}

// A pattern that doesn't exist is white.
static PatternDefinition pcl5_find_pattern(PCL5Context& context, const PatternChoice& choice) {
    const std::optional<PatternBitmapPtr> bitmap = findBitmap(context, choice);
    if (!bitmap)
        return PatternDefinition::white();
    if (!*bitmap)
        return {};
    const PrintModel& model = context.mpe().print_model;
    const PageCtrlInfo& page = context.page();
    // Both are counts of quarter turns: orientation 1 with print direction 1 gives 2. The sum may
    // pass 3, as it isn't reduced here.
    const int32_t turns = int32_t(page.format.orientation) + (model.patternsTurn ? page.printDirection : 0);
    // Shadings stay unturned whatever the orientation and the print direction are.
    return pcl5_place_pattern(context, *bitmap, choice.type == ePatternType::shading ? 0 : turns,
                              pcl5_to_device_point(context, model.patternReferencePoint));
}

void pcl5_prepare_marks(PCL5Context& context, const PatternChoice& choice) {
    pcl5_apply_ctm_to_device(context, pcl5_direction_matrix(context));
    context.graphics().color = context.mpe().color_info.foreground;
    context.graphics().pattern = pcl5_find_pattern(context, choice);
}

void pcl5_set_area_fill_id(PCL5Context& context, const PCL5ParamValue& value) {
    context.mpe().print_model.areaFillId = value.getLimitedMagnitude();
}

void pcl5_set_current_pattern(PCL5Context& context, const PCL5ParamValue& value) {
    PrintModel& model = context.mpe().print_model;
    const PatternChoice choice{ePatternType(value.getMagnitude()), model.areaFillId};
    // Types up to shading are taken with any ID and need no look-up. A cross-hatch or a pattern of
    // the job's own must exist now, or the previous choice stays. Other numbers, such as 5, are
    // ignored too.
    if (choice.type <= ePatternType::shading ||
        (choice.type <= ePatternType::userDefined && findBitmap(context, choice)))
        model.currentPattern = choice;
}

void pcl5_set_pattern_reference_point(PCL5Context& context, const PCL5ParamValue& value) {
    constexpr int32_t turning = 0, fixed = 1;
    PrintModel& model = context.mpe().print_model;
    // The point moves to the cursor for any value, while only 0 and 1 also decide whether patterns
    // turn.
    model.patternReferencePoint = context.state.cursor.position;
    if (value.integer == turning || value.integer == fixed)
        model.patternsTurn = value.integer == turning;
}

void pcl5_set_logical_operation(PCL5Context& context, const PCL5ParamValue& value) {
    if (value.integer < 0 || value.integer > UINT8_MAX)
        return;
    // The range check above keeps this cast from wrapping: 256 would become 0.
    context.mpe().print_model.mode.code = uint8_t(value.integer);
    pcl5_apply_print_model(context);
}

void pcl5_set_source_transparency(PCL5Context& context, const PCL5ParamValue& value) {
    setTransparency(context, &CRopMode::sourceTransparent, value.integer);
}

void pcl5_set_pattern_transparency(PCL5Context& context, const PCL5ParamValue& value) {
    setTransparency(context, &CRopMode::paintTransparent, value.integer);
}

} // namespace DrunVexa::pcl5
