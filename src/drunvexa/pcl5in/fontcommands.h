// The commands that choose, download and manage fonts and symbol sets.
#pragma once

#include "drunvexa/pcl5in/fontstate.h"
#include "drunvexa/pcl5in/handler.h"

namespace DrunVexa::pcl5 {

// Gives both fonts of a job's first environment the configured pitch, size and symbol set.
void pcl5_select_initial_fonts(PCL5Context& context);
// A printer reset calls this. It also deletes the temporary symbol sets and all font aliases.
void pcl5_delete_temporary_fonts(PCL5Context& context);
// Hands the registry the character whose blocks have been gathered, if there is one.
void pcl5_finish_character_download(PCL5Context& context);

// The parameter's number and letter name the set.
void pcl5_designate_symbol_set(PCL5Context& context, eFont which, const PCL5Parameter& parameter);

// These exist for the primary and for the secondary font.
template<eFont which> struct PCL5FontCommands {
    static PCL5Handler spacing, pitch, height, style, weight, typeface, byId, byDefault;
};
extern template struct PCL5FontCommands<eFont::primary>;
extern template struct PCL5FontCommands<eFont::secondary>;

PCL5Handler pcl5_set_pitch_mode;
PCL5Handler pcl5_set_font_id;
PCL5Handler pcl5_set_character_code;
PCL5Handler pcl5_font_control;
PCL5Handler pcl5_download_font_header;
PCL5Handler pcl5_download_character;
PCL5Handler pcl5_set_symbol_set_id;
PCL5Handler pcl5_symbol_set_control;
PCL5Handler pcl5_define_symbol_set;

} // namespace DrunVexa::pcl5
