// Geometries as markup: in the abbreviated syntax of an attribute, or as an element.
#pragma once

#include "dom/domtypes.h"

namespace DIZ {
class CXMLWriter;
}

namespace DrunVexa {

// The abbreviated syntax can't say that a figure isn't filled, or that a segment isn't stroked.
bool canAbbreviateGeometry(const DIZ::IDOMPathGeometry& geometry);
void writeGeometryAttribute(DIZ::CXMLWriter& xml, std::string_view name, const DIZ::IDOMPathGeometry& geometry);
// A PathGeometry within a property element such as "Path.Data".
void writeGeometryProperty(DIZ::CXMLWriter& xml, std::string_view name, const DIZ::IDOMPathGeometry& geometry);

// Whether there is a segment to draw, or at least a point that a round pen could show.
bool hasSegments(const DIZ::IDOMPathGeometry& geometry, bool pointsCount);

// Nothing for the identity.
void writeMatrixAttribute(DIZ::CXMLWriter& xml, std::string_view name, const DIZ::Matrix& matrix);
void writeRectAttribute(DIZ::CXMLWriter& xml, std::string_view name, const DIZ::Rect& rect);

} // namespace DrunVexa
