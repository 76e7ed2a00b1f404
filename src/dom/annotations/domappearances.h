// Small pieces of the pictures that annotations get when they come without an appearance.
#pragma once

#include "dom/domtypes.h"

#include <span>

namespace DIZ {

// The figure is open and filled. Fewer than two points give null.
shared_ptr<IDOMPathFigure> createPolyLineFigure(IEDLClassFactory* factory, std::span<const Point> points);

// These work in DeviceGray and DeviceRGB. Components are clamped, but an alpha outside 0 to 1 throws errBadArguments.
shared_ptr<IDOMBrush> createGraySolidBrush(IEDLClassFactory* factory, float gray);
shared_ptr<IDOMColor> createRGBColor(IEDLClassFactory* factory, float red, float green, float blue, float alpha);
shared_ptr<IDOMBrush> createRGBSolidBrush(IEDLClassFactory* factory, float red, float green, float blue, float alpha);

} // namespace DIZ
