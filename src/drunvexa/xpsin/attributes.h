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

// The key of "{StaticResource key}"; nothing for any other text. Without its closing brace the key is empty, which no
// resource has.
std::optional<CEDLString> parse_static_resource_str(const char* text);

// Six numbers or a resource. False leaves the matrix as it was.
bool convert_matrix_str(const char* text, Matrix& matrix, CXPSProcessor& processor, CXPSProcContext& user);
// The same for an attribute that may be absent; a faulty one is told as a loss. Whether it was there.
bool convertTransformAttribute(const char* text, Matrix& matrix, CXPSProcessor& processor, CXPSProcContext& user);

// "#RRGGBB", "#AARRGGBB", "sc#..." or "ContextColor profile ...". Null for a faulty one; any other text is black.
shared_ptr<IDOMSolidColorBrush> convert_color_str(const char* text, CXPSProcessor& processor);
// A colour or a resource. Throws errColorSpecification with the element's name.
shared_ptr<IDOMBrush> convert_brush_str(const char* text, DizName element, CXPSProcessor& processor,
                                        CXPSProcContext& user);
// Abbreviated syntax or a resource; null for a faulty one.
shared_ptr<IDOMPathGeometry> convert_geometry_str(const char* text, CXPSProcessor& processor, CXPSProcContext& user);

// The font, image, profile or data file that a reference in the current part names, or null.
shared_ptr<IRCObject> load_part_object(std::string_view reference, CXPSProcessor& processor);

// Keeps the attributes of foreign namespaces that the document wants preserved, as the property "ExtAttributes".
void convert_ext_attributes(CXPSProcessor& processor, IDOMNode& node, const DizXMLAttributes& attributes);

} // namespace DIZ
