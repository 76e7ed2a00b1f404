// Lines and arcs, for the commands that are built on them.
#pragma once

#include "drunvexa/pcl5in/hpgl2/plotter.h"

namespace DrunVexa::pcl5::hpgl2 {

// One vector of a list, with the pen as it is. In symbol mode its end gets the symbol.
void plotVertex(CPlotter& plotter, const Point& point);

// The optional last parameter of arcs, in degrees.
double readChordAngle(CScanner& scanner);

// Whether chords may be a little longer than the job asks, to save one.
enum class eChordRounding { exact, tolerant };

// Chords from the pen around a user point. The arc is a circle in user units; a positive sweep goes from x to y.
void plotArc(CPlotter& plotter, const Point& userCentre, double sweep, double chordAngle, eChordRounding rounding,
             bool penDown);

} // namespace DrunVexa::pcl5::hpgl2
