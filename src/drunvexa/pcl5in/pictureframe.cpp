/*
 * Keeps the place and size of the picture frame. Commands for the frame itself store the value and
 * then reset HP-GL/2 for the new frame, while those for the plot size only store it. A new page
 * layout or a reset brings back the default frame. Entering HP-GL/2 hands control to its
 * interpreter.
 */
#include "drunvexa/pcl5in/pictureframe.h"

#include "drunvexa/pcl5in/context.h"
#include "drunvexa/pcl5in/hpgl2/interpreter.h"
#include "drunvexa/pcl5in/units.h"

namespace DrunVexa::pcl5 {

namespace {

// Works on a copy of the page that is turned back to direction 0, whatever the current print
// direction is.
PictureFrameInfo getDefaultFrame(const PCL5Context& context) {
    PageCtrlInfo upright = context.page();
    pcl5_rotate_page_info(upright, 0);
    return {{}, double(upright.getWidth()), double(upright.textLength)};
}

void setFrameSide(PCL5Context& context, double PictureFrameInfo::*side, double decipoints) {
    if (decipoints < 0)
        return;
    // Zero brings back the default side, which is the page's width or its text length.
    context.mpe().picture_frame_info.*side =
        decipoints > 0 ? decipoints * unitsPerDecipoint : getDefaultFrame(context).*side;
    hpgl2::hpgl2_reset_for_picture_frame(context);
}

void setPlotSide(PCL5Context& context, double PictureFrameInfo::*side, double inches) {
    if (inches < 0)
        return;
    context.mpe().picture_frame_info.*side = inches * unitsPerInch;
}

} // namespace

// The anchor counts from the top margin. If that grows from 300 to 500 units, y changes by 300 -
// 500 = -200, and the frame stays where it was.
void pcl5_picture_frame_carry_anchor(PCL5Context& context, const PageCtrlInfo& oldPage) {
    context.mpe().picture_frame_info.anchor.y +=
        pcl5_top_margin_for_direction(oldPage) - pcl5_top_margin_for_direction(context.page());
}

void hpgl2_reset_for_environment(PCL5Context& context, eScalingPoints scalingPoints) {
    context.mpe().picture_frame_info = getDefaultFrame(context);
    if (scalingPoints == eScalingPoints::keep)
        context.state.hpgl2_state.polygon = {};
    else
        hpgl2::hpgl2_reset_for_picture_frame(context);
}

void hpgl2_reset_all(PCL5Context& context) {
    context.mpe().picture_frame_info = getDefaultFrame(context);
    hpgl2::hpgl2_initialize(context);
}

void pcl5_set_picture_frame_width(PCL5Context& context, const PCL5ParamValue& value) {
    setFrameSide(context, &PictureFrameInfo::width, value.getLimitedReal());
}

void pcl5_set_picture_frame_height(PCL5Context& context, const PCL5ParamValue& value) {
    setFrameSide(context, &PictureFrameInfo::height, value.getLimitedReal());
}

void pcl5_set_picture_frame_anchor(PCL5Context& context, const PCL5ParamValue& value) {
    if (value.real != 0)
        return;
    // The cursor is counted in the current print direction, so it must be converted first.
    context.mpe().picture_frame_info.anchor = pcl5_transform_point(
        context.state.cursor.position, pcl5_direction_matrix(context), pcl5_orientation_matrix(context));
    hpgl2::hpgl2_reset_for_picture_frame(context);
}

void pcl5_set_plot_width(PCL5Context& context, const PCL5ParamValue& value) {
    setPlotSide(context, &PictureFrameInfo::plotWidth, value.getLimitedReal());
}

void pcl5_set_plot_height(PCL5Context& context, const PCL5ParamValue& value) {
    setPlotSide(context, &PictureFrameInfo::plotHeight, value.getLimitedReal());
}

void pcl5_enter_hpgl2(PCL5Context& context, const PCL5ParamValue& value) {
    // Odd values such as 1 and 3 give the pen the cursor's place. Even ones don't, nor do negative
    // ones, as -1 % 2 is -1.
    const bool penTakesCursor = value.integer % 2 == 1;
    hpgl2::hpgl2_run(context, penTakesCursor);
}

} // namespace DrunVexa::pcl5
