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
// Writes a PathGeometry within a property element such as "Path.Data".
void writeGeometryProperty(DIZ::CXMLWriter& xml, std::string_view name, const DIZ::IDOMPathGeometry& geometry);

// True if the geometry has a segment to draw or, with `pointsCount`, at least a point that a round pen could show.
bool hasSegments(const DIZ::IDOMPathGeometry& geometry, bool pointsCount);

// Writes nothing for the identity matrix.
void writeMatrixAttribute(DIZ::CXMLWriter& xml, std::string_view name, const DIZ::Matrix& matrix);
void writeRectAttribute(DIZ::CXMLWriter& xml, std::string_view name, const DIZ::Rect& rect);

} // namespace DrunVexa
