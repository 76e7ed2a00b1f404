// The attributes of XML elements as typed values: a reader that finds and checks them, and converters of their texts.
#pragma once

#include "common/support/xmlparser.h"
#include "controller/values/edlvector.h"
#include "controller/values/geometry.h"

namespace DIZ {

// These take zero-terminated UTF-8. They skip leading white space, and move the cursor only when they succeed. A number
// must be decimal and finite, and has an exponent only where that is allowed.
void skip_white_space(const char*& cursor);
bool read_number(const char*& cursor, double& value, bool allowExponent = true);
bool read_point(const char*& cursor, Point& point); // Reads "x,y".
// Reads up to `count` numbers that are separated by commas. Returns how many were read, or -1 when a number is missing
// or there are too many.
int read_number_list(const char*& cursor, double* values, int count, bool allowExponent = true);

// These convert an attribute's text. What follows a complete value is ignored.
bool attr_double(const char* text, double& value);
bool attr_double_min_one(const char* text, double& value);
bool attr_double_non_negative(const char* text, double& value);
bool attr_unit_float(const char* text, float& value);
bool attr_point(const char* text, Point& point);
bool attr_size(const char* text, Point& size); // Negative sizes are refused.
bool attr_rect(const char* text, Rect& rect);  // Reads "x,y,width,height" and refuses negative sizes.
bool attr_boolean(const char* text, bool& value);
bool attr_positive_int(const char* text, int32_t& value);
bool attr_language(const char* text, CEDLWString& tag);
bool attr_wide_string(const char* text, CEDLWString& value);

DizName xmlNamespace(); // Returns the namespace of the prefix "xml".

// This class reads an element's attributes strictly: ask for each one that it may have, then call finish().
class CAttributeReader {
public:
    template<class T> using Converter = bool (*)(const char* text, T& value);

    CAttributeReader(DizName element, DizName namespaceUri, const DizXMLAttributes& attributes)
        : m_element(element), m_namespaceUri(namespaceUri), m_attributes(attributes) {}

    DizName getElement() const { return m_element; }
    const DizXMLAttributes& getAll() const { return m_attributes; }

    // Returns null when the attribute is absent. A null namespace means that of the element.
    const char* text(DizName name, DizName namespaceUri = nullptr) {
        for (const DizXMLAttribute& attribute : m_attributes)
            if (attribute.localName == name && take(attribute, namespaceUri))
                return attribute.value;
        return nullptr;
    }
    // Throws errMissingAttribute when the attribute is absent.
    const char* requiredText(DizName name, DizName namespaceUri = nullptr);

    // Returns false when the attribute is absent. A text that the converter refuses throws errInvalidAttribute.
    template<class T> bool optional(DizName name, Converter<T> convert, T& value, DizName namespaceUri = nullptr) {
        const char* found = text(name, namespaceUri);
        if (found && !convert(found, value))
            refuse(name);
        return found;
    }
    template<class T> void required(DizName name, Converter<T> convert, T& value, DizName namespaceUri = nullptr) {
        if (!convert(requiredText(name, namespaceUri), value))
            refuse(name);
    }

    // Throws errInvalidAttribute for an attribute that nobody asked for, unless its document wants it preserved.
    void finish() const;
    [[noreturn]] void refuse(DizName name) const;

private:
    bool take(const DizXMLAttribute& attribute, DizName namespaceUri);

    const DizName m_element, m_namespaceUri;
    const DizXMLAttributes& m_attributes;
    CEDLVector<const DizXMLAttribute*, 16> m_taken;
};

} // namespace DIZ
