// The attribute values of page markup that need more than their text: resources, colours, matrices and geometries.
// The user is the context of the element that has the attribute.
#pragma once

#include "drunvexa/xpsin/xpsprocessor.h"

#include <optional>

namespace DIZ {

// Sets the value to the position of the text among the names, which stand in the order of its enumeration.
template<class T> bool attr_one_of(const char* text, std::initializer_list<std::string_view> names, T& value) {
    const auto found = std::ranges::find(names, std::string_view(text));
    value = T(found - names.begin());
    return found != names.end();
}

// Returns the key of "{StaticResource key}", and nothing for any other text. If the closing brace is missing, the key
// is empty, which no resource's key is.
std::optional<CEDLString> parse_static_resource_str(const char* text);

// Reads six numbers or a reference to a resource. On failure it returns false and leaves the matrix as it was.
bool convert_matrix_str(const char* text, Matrix& matrix, CXPSProcessor& processor, CXPSProcContext& user);
// Does the same for an attribute that may be absent, and tells a faulty one as a loss. Returns true if the attribute
// was there.
bool convertTransformAttribute(const char* text, Matrix& matrix, CXPSProcessor& processor, CXPSProcContext& user);

// Reads "#RRGGBB", "#AARRGGBB", "sc#..." or "ContextColor profile ...". Returns null if one of these is faulty; any
// other text stands for black.
shared_ptr<IDOMSolidColorBrush> convert_color_str(const char* text, CXPSProcessor& processor, float opacity = 1);
// Reads a colour or a reference to a brush. On failure it throws errColorSpecification with the element's name.
shared_ptr<IDOMBrush> convert_brush_str(const char* text, DizName element, CXPSProcessor& processor,
                                        CXPSProcContext& user);
// Reads the abbreviated syntax or a reference to a geometry. Returns null if either is faulty.
shared_ptr<IDOMPathGeometry> convert_geometry_str(const char* text, CXPSProcessor& processor, CXPSProcContext& user);

// Returns the font, image, profile or data file that a reference in the current part names, or null.
shared_ptr<IRCObject> load_part_object(std::string_view reference, CXPSProcessor& processor);

// Keeps the attributes of foreign namespaces that the document wants preserved, as the property "ExtAttributes".
void convert_ext_attributes(CXPSProcessor& processor, IDOMNode& node, const DizXMLAttributes& attributes);

} // namespace DIZ
