/*
 * The matrices are chained with concat, whose first argument acts first: from the cursor to the
 * logical page, from there to the sheet, and through baseMatrix to device space. Only the CTM is
 * stored, so any other result holds just until the page, the job settings or the side of the sheet
 * change.
 */
#include "drunvexa/pcl5in/units.h"

#include "drunvexa/pcl5in/context.h"

using DIZ::concat;

namespace DrunVexa::pcl5 {

namespace {

// Turns a rectangle of this size counterclockwise and moves it back to the origin.
Matrix turnInPlace(int32_t turns, double width, double height) {
    Rect turned{0, 0, width, height};
    DIZ::transformRectBounds(quarterTurns(turns), turned);
    return concat(quarterTurns(turns), translation(-turned.x, -turned.y));
}

// The registration moves the logical page towards or away from the binding, which changes sides on a sheet's back.
Matrix getRegistration(const PCL5Context& context) {
    const JobCtrlInfo& job = context.mpe().job_info;
    Point offset = job.registration;
    if (job.duplex && context.state.isBackSide) {
        // With a registration of 30, 10 the back gets -30, 10, or 30, -10 when the job tumbles.
        double& acrossBinding = job.tumble ? offset.y : offset.x;
        acrossBinding = -acrossBinding;
    }
    return translation(offset.x, offset.y);
}

Matrix logicalPageToSheet(const PCL5Context& context) {
    // The turned area is the logical page with the offset on both sides. The registration comes
    // last, so it follows the sheet whatever the orientation.
    const PageFormat& format = context.page().format;
    const Matrix turn = turnInPlace(int32_t(format.orientation), format.getLogicalWidth() + 2 * format.offset,
                                    format.getLogicalLength());
    return concat(concat(translation(format.offset, 0), turn), getRegistration(context));
}

} // namespace

Matrix pcl5_cursor_to_logical_page(const PageCtrlInfo& page) {
    return concat(translation(0, page.topMargin), turnInPlace(page.printDirection, page.getWidth(), page.getLength()));
}

Matrix pcl5_cursor_to_sheet(const PCL5Context& context) {
    return concat(pcl5_cursor_to_logical_page(context.page()), logicalPageToSheet(context));
}

Matrix pcl5_direction_matrix(const PCL5Context& context) { return concat(pcl5_cursor_to_sheet(context), baseMatrix); }

Matrix pcl5_orientation_matrix(const PCL5Context& context) {
    const Matrix topMargin = translation(0, pcl5_top_margin_for_direction(context.page()));
    return concat(concat(topMargin, logicalPageToSheet(context)), baseMatrix);
}

int32_t pcl5_top_margin_for_direction(const PageCtrlInfo& page) {
    // A copy is turned, so the page itself keeps its print direction.
    PageCtrlInfo upright = page;
    pcl5_rotate_page_info(upright, 0);
    return upright.topMargin;
}

void pcl5_apply_ctm_to_device(PCL5Context& context, const Matrix& matrix) {
    context.graphics().ctm = concat(matrix, translation(halfPixel, halfPixel));
}

Point pcl5_to_device_point(const PCL5Context& context, const Point& position) {
    // This is about 0.00006 and lifts values that rounding errors left just under a half: 10.49997
    // gives 11 and not 10.
    constexpr double tolerance = 1.0 / 16384;
    const Point exact = pcl5_direction_matrix(context).map(position);
    return {std::floor(exact.x + halfPixel + tolerance), std::floor(exact.y + halfPixel + tolerance)};
}

} // namespace DrunVexa::pcl5
