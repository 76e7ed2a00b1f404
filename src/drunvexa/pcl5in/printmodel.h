// The print model says how marks are painted: with which pattern, logical operation and transparency.
#pragma once

#include "drunvexa/pcl5in/device/pattern.h"
#include "drunvexa/pcl5in/handler.h"
#include "drunvexa/printjob/ropgroup.h"

namespace DrunVexa::pcl5 {

// The values are those that the commands use.
enum class ePatternType : int32_t { solid = 0, white, shading, crossHatch, userDefined };

struct PatternChoice {
    ePatternType type = ePatternType::solid;
    int32_t id = 0; // This is the shading in per cent, or the number of a cross-hatch or of a job's own pattern.
};

struct PrintModel {
    CRopMode mode{ropSourceOrPaint, true, true};
    PatternChoice currentPattern;
    int32_t areaFillId = 0;      // The next choice, download or fill gets this ID.
    Point patternReferencePoint; // The point is counted like a cursor position.
    bool patternsTurn = true;    // Patterns turn with the print direction.
};

// Gives the device the logical operation and the transparency modes.
void pcl5_apply_print_model(PCL5Context& context);
void pcl5_reset_pattern_reference_point(PCL5Context& context);

// Returns a raster pattern as it lies on the page, with the active palette if it needs one. A null bitmap gives solid
// paint.
PatternDefinition pcl5_place_pattern(PCL5Context& context, const PatternBitmapPtr& bitmap, int32_t quarterTurns,
                                     const Point& deviceOrigin);
// Sets the graphics state for marks at cursor positions, in the foreground colour and this pattern.
void pcl5_prepare_marks(PCL5Context& context, const PatternChoice& choice);

PCL5Handler pcl5_set_area_fill_id;
PCL5Handler pcl5_set_current_pattern;
PCL5Handler pcl5_set_pattern_reference_point;
PCL5Handler pcl5_set_logical_operation;
PCL5Handler pcl5_set_source_transparency;
PCL5Handler pcl5_set_pattern_transparency;

} // namespace DrunVexa::pcl5
