// The interpreter's state: print environments, which are saved and restored as a whole, and what stays beside them.
// Each record is declared with the commands that change it.
#pragma once

#include "drunvexa/pcl5in/areafill.h"
#include "drunvexa/pcl5in/cursor.h"
#include "drunvexa/pcl5in/fontstate.h"
#include "drunvexa/pcl5in/hpgl2/state.h"
#include "drunvexa/pcl5in/jobcontrol.h"
#include "drunvexa/pcl5in/macros.h"
#include "drunvexa/pcl5in/pagecontrol.h"
#include "drunvexa/pcl5in/palettes.h"
#include "drunvexa/pcl5in/pictureframe.h"
#include "drunvexa/pcl5in/printmodel.h"
#include "drunvexa/pcl5in/raster.h"
#include "drunvexa/pcl5in/textrun.h"

#include <deque>

namespace DrunVexa::pcl5 {

struct PCL5PrintEnvironment {
    JobCtrlInfo job_info;
    PageCtrlInfo page_info;
    TextInfo text_info;
    FontState font_info;
    FontState label_font_info; // The labels of HP-GL/2 have a font state of their own.
    FontManagement font_management;
    MacroInfo macro_info;
    PrintModel print_model;
    AreaFillInfo area_fill;
    RasterGraphicsInfo rast_info;
    ColorInfo color_info;
    PictureFrameInfo picture_frame_info;
    hpgl2::HPGL2Environment hpgl2_info;
};

struct PCL5PrintState {
    // A reset goes back to this environment, which holds the settings at the job's start.
    PCL5PrintEnvironment defaultEnvironment;
    // The first environment is the job's own, and each running macro call or overlay adds one. The last is in force.
    std::deque<PCL5PrintEnvironment> environments;

    CursorState cursor;
    TextRunState text_run_state;
    ColorState color_state;
    hpgl2::HPGL2PrintState hpgl2_state;
    std::optional<RasterArea> rasterArea;   // It is there from the start of raster graphics to their end.
    std::optional<Bytes> characterDownload; // These are the blocks so far of a character that may be continued.
    bool isBackSide = false;
    bool overlayEnabled = false;
    bool monochrome = false;
};

// Creates the default environment from the job's configuration, and the job's own from that.
void pcl5_print_state_create(PCL5Context& context);

enum class eEnvironment { macroCall, overlay };

// A called macro works on a copy of the environment in force, an overlay on the default one with the page's format.
void pcl5_push_environment(PCL5Context& context, eEnvironment kind);
void pcl5_pop_environment(PCL5Context& context, eEnvironment kind);
// Goes back to the default environment and deletes all temporary resources. The page must be empty.
void pcl5_reset_environment(PCL5Context& context);

} // namespace DrunVexa::pcl5
