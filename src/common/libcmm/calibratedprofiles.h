// ICC profiles for colour spaces that documents describe by numbers. Only this folder's sources include this header.
#pragma once

#include "controller/values/edlvector.h"

#include <cstdint>

namespace DIZ {

// These return whole profile files. The arguments are those of IColorManager's functions, and lists of a wrong length
// throw errBadArguments.
CEDLVector<uint8_t> makeCalGrayProfile(const CEDLVector<double>& whitePoint, double gamma,
                                       const CEDLVector<double>& blackPoint);
CEDLVector<uint8_t> makeGrayProfileFromCurve(const CEDLVector<double>& whitePoint, const CEDLVector<float>& curve,
                                             const CEDLVector<double>& blackPoint);
CEDLVector<uint8_t> makeCalRGBProfile(const CEDLVector<double>& whitePoint, const CEDLVector<double>& gamma,
                                      const CEDLVector<double>& matrix, const CEDLVector<double>& blackPoint);
CEDLVector<uint8_t> makeXYZProfile(const CEDLVector<double>& whitePoint, const CEDLVector<double>& blackPoint);

} // namespace DIZ
