// The coordinate systems of a page.
//
// The logical page lies on the sheet, turned by the orientation. Cursor positions count from its left edge and from
// the top margin, both as seen in the print direction. The matrices follow from the environment whenever they are
// needed, so nothing has to be kept up to date.
#pragma once

#include "drunvexa/pcl5in/pagecontrol.h"

namespace DrunVexa::pcl5 {

// Maps cursor positions to the logical page in print direction 0, counted from its top left corner.
Matrix pcl5_cursor_to_logical_page(const PageCtrlInfo& page);
// Maps cursor positions to internal units on the upright sheet.
Matrix pcl5_cursor_to_sheet(const PCL5Context& context);

// Maps cursor positions to device space.
Matrix pcl5_direction_matrix(const PCL5Context& context);
// Does the same for print direction 0, in which the picture frame lies.
Matrix pcl5_orientation_matrix(const PCL5Context& context);
// Returns the top margin as seen in print direction 0.
int32_t pcl5_top_margin_for_direction(const PageCtrlInfo& page);

// Makes a matrix to device space the CTM of the graphics state.
void pcl5_apply_ctm_to_device(PCL5Context& context, const Matrix& matrix);
// Returns the corner of a device pixel that is nearest to a cursor position.
Point pcl5_to_device_point(const PCL5Context& context, const Point& position);
// Returns the same place in another coordinate system. Both matrices must lead to the same space.
inline Point pcl5_transform_point(const Point& point, const Matrix& from, const Matrix& to) {
    return inverse(to).map(from.map(point));
}

} // namespace DrunVexa::pcl5
