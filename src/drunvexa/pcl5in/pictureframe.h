// The picture frame, the rectangle of the logical page into which HP-GL/2 plots, and the switch to that language.
#pragma once

#include "drunvexa/pcl5in/handler.h"

namespace DrunVexa::pcl5 {

struct PageCtrlInfo;

// The frame is measured in internal units and in print direction 0.
struct PictureFrameInfo {
    Point anchor; // This is the top left corner, counted like a cursor position.
    double width = 0;
    double height = 0;
    double plotWidth = 0; // The drawing that is to fill the frame has this size. 0 stands for the frame's own.
    double plotHeight = 0;
};

// Call this after a change of the margins, so that the frame keeps its place on the page.
void pcl5_picture_frame_carry_anchor(PCL5Context& context, const PageCtrlInfo& oldPage);

enum class eScalingPoints { reset, keep };

// Makes the text area the picture frame, for a new page layout or an overlay.
void hpgl2_reset_for_environment(PCL5Context& context, eScalingPoints scalingPoints);
// Resets HP-GL/2 at the job's start and after a printer reset.
void hpgl2_reset_all(PCL5Context& context);

PCL5Handler pcl5_set_picture_frame_width;
PCL5Handler pcl5_set_picture_frame_height;
PCL5Handler pcl5_set_picture_frame_anchor;
PCL5Handler pcl5_set_plot_width;
PCL5Handler pcl5_set_plot_height;
PCL5Handler pcl5_enter_hpgl2;

} // namespace DrunVexa::pcl5
