// HP-GL/2's pens, line types and fill types as marks of the device.
#pragma once

#include "drunvexa/pcl5in/hpgl2/plotter.h"

#include "controller/losses.h"

namespace DrunVexa::pcl5::hpgl2 {

inline constexpr DIZ::CLossKind lossOfPlot{"The plot is larger than its sheet, and may be cut off", nullptr};

// Returns the palette entry for a pen number. Numbers beyond the palette wrap, but never to pen 0.
size_t wrapPen(const ColorPalette& palette, int32_t pen);
// The width is in plotter units.
double getPenWidth(CPlotter& plotter);
double widthFromMillimetres(const CPlotter& plotter, double millimetres);

// The polygon buffer can be painted time and again with a few bytes, and each time the page keeps another copy.
void spendOnPath(const CPlotter& plotter, const CPcl5Path& path);

// Each of these sets the whole graphics state for the marks that follow.
void selectSolidPaint(CPlotter& plotter, int32_t pen);
void selectPenPaint(CPlotter& plotter); // It takes the current pen with its screen.
void selectFillPaint(CPlotter& plotter);

// These two stroke in the paint that is selected.
void strokeSolid(CPlotter& plotter, const CPcl5Path& path, double width, const LineShape& shape);
void strokeInLineType(CPlotter& plotter, const CPcl5Path& path, double width, const LineShape& shape);

// These two paint with all the attributes that are in force.
void strokeWithPen(CPlotter& plotter, const CPcl5Path& path);
void fillWithFillType(CPlotter& plotter, const CPcl5Path& path, DIZ::eFillRule rule);

} // namespace DrunVexa::pcl5::hpgl2
