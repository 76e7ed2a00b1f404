// Line Printer, the bitmap font that a printer has without any download.
#pragma once

#include "drunvexa/pclfonts/type3builder.h"

namespace DrunVexa {

// The font is upright, of medium weight, and has the typeface number 0.
inline constexpr int32_t linePrinterResolution = 300;
inline constexpr int32_t linePrinterCellWidth = 18; // dots: 16.67 characters an inch
inline constexpr double linePrinterPointSize = 8.5;

// Gives the builder all characters, each with its Unicode value as its index. A dot measures dotSize ems.
void addLinePrinterGlyphs(DIZ::IEDLClassFactory* factory, CType3Builder& builder, double dotSize);

} // namespace DrunVexa
