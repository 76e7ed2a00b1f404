// The cursor: where the next character, rectangle or raster area is placed. It never leaves the logical page.
#pragma once

#include "drunvexa/pcl5in/handler.h"

namespace DrunVexa::pcl5 {

struct PageCtrlInfo;

struct CursorState {
    Point position;
    // Until something has placed the cursor, it follows the margins and the line spacing to the first line's start.
    bool isExplicit = false;
    std::vector<Point> stack;
};

// These functions clamp the position to the logical page, and let the underline follow. They don't make the cursor
// explicit.
void pcl5_set_cursor(PCL5Context& context, const Point& position);
void pcl5_set_cursor_x(PCL5Context& context, double x);
void pcl5_set_cursor_y(PCL5Context& context, double y);
void pcl5_cursor_to_first_line(PCL5Context& context);
void pcl5_home_cursor(PCL5Context& context);
void pcl5_carriage_return(PCL5Context& context);

// Goes to the next line if a character of this width would pass the right margin or, from beyond it, the page's edge.
void pcl5_wrap_if_needed(PCL5Context& context, int32_t width);
// Call this after a change of the top margin or the print direction, so that the cursor, its stack and the underline
// keep their places on the page.
void pcl5_transform_positions(PCL5Context& context, const PageCtrlInfo& oldPage);

void pcl5_backspace(PCL5Context& context);
void pcl5_horizontal_tab(PCL5Context& context);
void pcl5_control_cr(PCL5Context& context);
void pcl5_control_lf(PCL5Context& context);
void pcl5_control_ff(PCL5Context& context);

PCL5Handler pcl5_move_to_column;
PCL5Handler pcl5_move_to_row;
PCL5Handler pcl5_move_x_in_decipoints;
PCL5Handler pcl5_move_y_in_decipoints;
PCL5Handler pcl5_move_x_in_units;
PCL5Handler pcl5_move_y_in_units;
PCL5Handler pcl5_half_line_feed;
PCL5Handler pcl5_push_or_pop_cursor;
PCL5Handler pcl5_set_line_termination;

} // namespace DrunVexa::pcl5
