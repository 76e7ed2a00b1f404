// These are PDF's names for the enumerations of the page model's annotations. Each list is in the order of its
// enumeration.
#pragma once

#include "drunvexa/pdfpagespace.h"

#include <string_view>

namespace DIZ {

constexpr std::string_view appearanceKeys[] = {"N", "R", "D"};
constexpr std::string_view highlightModeNames[] = {"N", "I", "O", "P"};
constexpr std::string_view triggerKeys[] = {"E", "X", "D", "U", "Fo", "Bl", "PO", "PC", "PV", "PI"};
constexpr std::string_view soundEncodingNames[] = {"", "Raw", "Signed", "muLaw", "ALaw"};
constexpr std::string_view iconScalingNames[] = {"A", "B", "S", "N"};

// These matrices lead from a PDF page's user space to the page model's, and back.
inline Matrix getMatrixFromPdf(const DrunVexa::CPDFPageSpace& space) {
    const Point origin = space.fromPdfPoint({0, 0});
    return {space.fromPdfLength(1), 0, 0, -space.fromPdfLength(1), origin.x, origin.y};
}
inline Matrix getMatrixToPdf(const DrunVexa::CPDFPageSpace& space) {
    const Point origin = space.toPdfPoint({0, 0});
    return {space.toPdfLength(1), 0, 0, -space.toPdfLength(1), origin.x, origin.y};
}

} // namespace DIZ
