// The text area inside the logical page, and the spacing of its lines and columns.
#pragma once

#include "drunvexa/pcl5in/pagecontrol.h"

namespace DrunVexa::pcl5 {

// The default margins are half an inch at the top and at the bottom, and none at the sides.
void pcl5_set_default_margins(PCL5Context& context);
// Call this after a change of the top margin or the print direction, so that all that was placed keeps its place on the
// page.
void pcl5_text_origin_moved(PCL5Context& context, const PageCtrlInfo& oldPage);

int32_t pcl5_get_hmi(PCL5Context& context);
// Sets the horizontal motion index (HMI) to that of the active font.
void pcl5_set_hmi_from_font(PCL5Context& context);
int32_t pcl5_round_to_pcl_unit(const PageCtrlInfo& page, double length);

PCL5Handler pcl5_set_left_margin;
PCL5Handler pcl5_set_right_margin;
PCL5Handler pcl5_clear_horizontal_margins;
PCL5Handler pcl5_set_top_margin;
PCL5Handler pcl5_set_text_length;
PCL5Handler pcl5_set_perforation_skip;
PCL5Handler pcl5_set_vmi;
PCL5Handler pcl5_set_lines_per_inch;
PCL5Handler pcl5_set_hmi;

} // namespace DrunVexa::pcl5
