#include "drunvexa/pcl5in/pictureframe.h"

#include "drunvexa/pcl5in/context.h"
#include "drunvexa/pcl5in/units.h"
#include "drunvexa/printjob/pjlparser.h"

#include "controller/losses.h"

namespace DrunVexa::pcl5 {

namespace {

PictureFrameInfo getDefaultFrame(const PCL5Context& context) {
    PageCtrlInfo upright = context.page();
    pcl5_rotate_page_info(upright, 0);
    return {{}, double(upright.getWidth()), double(upright.textLength)};
}

void setFrameSide(PCL5Context& context, double PictureFrameInfo::*side, double decipoints) {
    if (decipoints < 0)
        return;
    context.mpe().picture_frame_info.*side =
        decipoints > 0 ? decipoints * unitsPerDecipoint : getDefaultFrame(context).*side;
    context.state.pictureFrameChanged = true;
}

void setPlotSide(PCL5Context& context, double PictureFrameInfo::*side, double inches) {
    if (inches < 0)
        return;
    context.mpe().picture_frame_info.*side = inches * unitsPerInch;
    context.state.pictureFrameChanged = true;
}

} // namespace

void pcl5_picture_frame_carry_anchor(PCL5Context& context, const PageCtrlInfo& oldPage) {
    context.mpe().picture_frame_info.anchor.y +=
        pcl5_top_margin_for_direction(oldPage) - pcl5_top_margin_for_direction(context.page());
    context.state.pictureFrameChanged = true;
}

void hpgl2_reset_for_environment(PCL5Context& context, eScalingPoints) {
    context.mpe().picture_frame_info = getDefaultFrame(context);
    context.state.pictureFrameChanged = true;
}

void hpgl2_reset_all(PCL5Context& context) { hpgl2_reset_for_environment(context, eScalingPoints::reset); }

void pcl5_set_picture_frame_width(PCL5Context& context, const PCL5ParamValue& value) {
    setFrameSide(context, &PictureFrameInfo::width, value.getLimitedReal());
}

void pcl5_set_picture_frame_height(PCL5Context& context, const PCL5ParamValue& value) {
    setFrameSide(context, &PictureFrameInfo::height, value.getLimitedReal());
}

void pcl5_set_picture_frame_anchor(PCL5Context& context, const PCL5ParamValue& value) {
    if (value.real != 0)
        return;
    context.mpe().picture_frame_info.anchor = pcl5_transform_point(
        context.state.cursor.position, pcl5_direction_matrix(context), pcl5_orientation_matrix(context));
    context.state.pictureFrameChanged = true;
}

void pcl5_set_plot_width(PCL5Context& context, const PCL5ParamValue& value) {
    setPlotSide(context, &PictureFrameInfo::plotWidth, value.getLimitedReal());
}

void pcl5_set_plot_height(PCL5Context& context, const PCL5ParamValue& value) {
    setPlotSide(context, &PictureFrameInfo::plotHeight, value.getLimitedReal());
}

// Plots aren't drawn yet: their text is passed over, up to the sequence that leads back to PCL.
void pcl5_enter_hpgl2(PCL5Context& context, const PCL5ParamValue&) {
    constexpr DIZ::CLossKind lostPlot{"HP-GL/2 plot was left out", "HP-GL/2 plots were left out"};
    DIZ::reportLoss(lostPlot);
    CJobReader& input = *context.input;
    while (!input.atEnd() && !input.startsWith("\x1b%") &&
           !input.startsWith("\x1b"
                             "E"))
        input.get();
}

} // namespace DrunVexa::pcl5
