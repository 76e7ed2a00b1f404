// The namespaces of XMP: their URIs, the prefixes they are written with, and the properties they define.
#pragma once

#include "dom/xmp/xmptree.h"

namespace DIZ {

namespace xmpns {
constexpr std::string_view wrapper = "adobe:ns:meta/";
constexpr std::string_view rdf = "http://www.w3.org/1999/02/22-rdf-syntax-ns#";
constexpr std::string_view xml = "http://www.w3.org/XML/1998/namespace";
constexpr std::string_view dc = "http://purl.org/dc/elements/1.1/";
constexpr std::string_view xmp = "http://ns.adobe.com/xap/1.0/";
constexpr std::string_view xmpMM = "http://ns.adobe.com/xap/1.0/mm/";
constexpr std::string_view pdf = "http://ns.adobe.com/pdf/1.3/";
constexpr std::string_view pdfx = "http://ns.adobe.com/pdfx/1.3/";
constexpr std::string_view pdfxid = "http://www.npes.org/pdfx/ns/id/";
constexpr std::string_view pdfaid = "http://www.aiim.org/pdfa/ns/id/";
constexpr std::string_view pdfuaid = "http://www.aiim.org/pdfua/ns/id/";
constexpr std::string_view pdfe = "http://www.aiim.org/pdfe/ns/id/";
constexpr std::string_view pdfaExtension = "http://www.aiim.org/pdfa/ns/extension/";
constexpr std::string_view pdfaSchema = "http://www.aiim.org/pdfa/ns/schema#";
constexpr std::string_view pdfaProperty = "http://www.aiim.org/pdfa/ns/property#";
constexpr std::string_view pdfaType = "http://www.aiim.org/pdfa/ns/type#";
} // namespace xmpns

// Returns an empty string for a namespace that is written with the packet's own prefix, or with an invented one.
std::string_view getFixedXMPPrefix(std::string_view namespaceUri);
bool isFixedXMPPrefix(std::string_view prefix);

// Returns true if the property belongs to one of the usual schemas.
bool isKnownXMPProperty(const CXMPName& name);
// Returns true if files of this part of PDF/A may have the property without an extension schema that describes it.
bool isPredefinedXMPProperty(const CXMPName& name, int32_t pdfAPart);
// Takes a word of a value type, such as "Seq Text". PDF/A wants types with other words described, too.
bool isPredefinedXMPType(std::string_view word);

} // namespace DIZ
