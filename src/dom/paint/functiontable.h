// Puts the colours of a shading into a table: those after a conversion that no formula describes, and very many.
#pragma once

#include "dom/domtypes.h"

#include <functional>
#include <vector>

namespace DIZ {

class IDOMColorSpace;
class IDOMFunction;
class IDOMShadingPatternBrush;

// Converts `count` colours, which follow one another in both arrays.
using ConvertColorValues = std::function<void(uint32_t count, const float* colors, float* converted)>;

// Returns a function that gives the converted colours of the shading's function, which has one or two inputs. It is
// sampled where the shading shows it, and has more samples where the colours change suddenly. A function that is joined
// from few different parts, and would need more samples than usual, is joined from samples of these.
shared_ptr<IDOMFunction> tabulateFunction(IEDLClassFactory* factory, const IDOMShadingPatternBrush& shading,
                                          const IDOMColorSpace& target, const ConvertColorValues& convert);

// Returns a function that goes from the first of these colours at 0 to the last at 1. They lie at equal distances, and
// each has a value for each component of the space.
shared_ptr<IDOMFunction> tabulateColors(IEDLClassFactory* factory, const IDOMColorSpace& space,
                                        std::vector<float> colors);

// Takes all colours of a shading, whose space isn't Indexed, to the target: those of its function or of its vertices,
// and its background.
void convertShading(IEDLClassFactory* factory, IDOMShadingPatternBrush& shading,
                    const shared_ptr<IDOMColorSpace>& target, const ConvertColorValues& convert);

} // namespace DIZ
