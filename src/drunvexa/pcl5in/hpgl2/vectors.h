// Lines and arcs, for the commands that are built on them.
#pragma once

#include "drunvexa/pcl5in/hpgl2/plotter.h"

namespace DrunVexa::pcl5::hpgl2 {

// Plots one vector of a list, with the pen up or down as it is. In symbol mode its end gets the symbol.
void plotVertex(CPlotter& plotter, const Point& point);

// Reads the optional last parameter of arcs, in degrees.
double readChordAngle(CScanner& scanner);

// Says whether chords may be a little longer than the job asks, in order to save one.
enum class eChordRounding { exact, tolerant };

// Plots chords from the pen around a user point. The arc is a circle in user units; a positive sweep turns from the x
// axis to the y axis.
void plotArc(CPlotter& plotter, const Point& userCentre, double sweep, double chordAngle, eChordRounding rounding,
             bool penDown);

} // namespace DrunVexa::pcl5::hpgl2
