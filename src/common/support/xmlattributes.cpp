/*
 * Turns the texts of XML attributes into typed values, and refuses attributes that nobody asked
 * for. The cursor functions build on each other, from read_number over read_point to attr_size and
 * attr_rect. Each works on a copy of the cursor and stores it back only on success. The output has
 * no such guarantee: read_point may have set x when y fails. CAttributeReader notes each attribute
 * that it hands out, and finish() compares these notes with the whole list, so it must come last.
 */
#include "common/support/xmlattributes.h"

#include "controller/edlerror.h"
#include "controller/text/textencoding.h"
#include "controller/text/ascii.h"

#include <algorithm>
#include <charconv>

namespace DIZ {

namespace {

constexpr ptrdiff_t longestNumber = 99; // in characters
// Files are written with the range of a float. What lies beyond it is off every page, wherever exactly.
constexpr double largestNumber = 1e38;

// Returns whether there were any digits.
bool skipDigits(const char*& cursor) {
    const char* const start = cursor;
    while (isDigit(*cursor))
        ++cursor;
    return cursor != start;
}

bool skipComma(const char*& cursor) {
    skip_white_space(cursor);
    if (*cursor != ',')
        return false;
    ++cursor;
    return true;
}

} // namespace

void skip_white_space(const char*& cursor) {
    while (*cursor == ' ' || *cursor == '\t' || *cursor == '\n' || *cursor == '\r')
        ++cursor;
}

bool read_number(const char*& cursor, double& value, bool allowExponent) {
    const char* next = cursor;
    skip_white_space(next);
    const char* const start = next;
    bool negative = false;
    // Several signs may follow each other, and the last one counts. They are skipped here because
    // from_chars takes no plus sign.
    for (; *next == '+' || *next == '-'; ++next)
        negative = *next == '-';

    const char* const magnitude = next;
    bool hasDigits = skipDigits(next);
    if (*next == '.')
        hasDigits |= skipDigits(++next);
    bool negativeExponent = false;
    if (*next == 'e' || *next == 'E') {
        // The number is refused as a whole, not cut off before the exponent.
        if (!allowExponent)
            return false;
        ++next;
        negativeExponent = *next == '-';
        if (*next == '+' || *next == '-')
            ++next;
        skipDigits(next);
    }
    if (!hasDigits || next - start > longestNumber)
        return false;

    double number = 0; // It stays 0 when the text is too small for a double.
    // from_chars leaves the number alone when it is out of range. "1e-999" therefore passes as 0,
    // while "1e999" is refused.
    if (std::from_chars(magnitude, next, number).ec != std::errc() && !negativeExponent)
        return false;
    // A number that fits a double but not a float is clamped: "-1e39" becomes -1e38.
    number = std::min(number, largestNumber);
    value = negative ? -number : number;
    cursor = next;
    return true;
}

bool read_point(const char*& cursor, Point& point) {
    const char* next = cursor;
    if (!read_number(next, point.x) || !skipComma(next) || !read_number(next, point.y))
        return false;
    cursor = next;
    return true;
}

int read_number_list(const char*& cursor, double* values, int count, bool allowExponent) {
    const char* next = cursor;
    int read = 0;
    do {
        // The count is tested before values[read] is written, so the array is never overrun. With
        // a count of 2, "1,2,3" stores two values and then returns -1.
        if (read == count || !read_number(next, values[read++], allowExponent))
            return -1;
    } while (skipComma(next) && *next); // Some writers end the list with a comma, too.
    cursor = next;
    return read;
}

bool attr_double(const char* text, double& value) { return read_number(text, value); }
bool attr_double_min_one(const char* text, double& value) { return read_number(text, value) && value >= 1; }
bool attr_double_non_negative(const char* text, double& value) { return read_number(text, value) && value >= 0; }

bool attr_unit_float(const char* text, float& value) {
    double number = 0;
    if (!read_number(text, number) || number < 0 || number > 1)
        return false;
    // The value is set only here, so a refused text leaves it as it was.
    value = float(number);
    return true;
}

bool attr_point(const char* text, Point& point) { return read_point(text, point); }
bool attr_size(const char* text, Point& size) { return read_point(text, size) && size.x >= 0 && size.y >= 0; }

bool attr_rect(const char* text, Rect& rect) {
    Point corner, size;
    if (!read_point(text, corner) || !skipComma(text) || !attr_size(text, size))
        return false;
    rect = {corner.x, corner.y, size.x, size.y};
    return true;
}

bool attr_boolean(const char* text, bool& value) {
    // Only the beginning of the text is compared, and no white space is skipped. A text that is
    // neither word leaves false in the value.
    value = std::string_view(text).starts_with("true");
    return value || std::string_view(text).starts_with("false");
}

bool attr_positive_int(const char* text, int32_t& value) {
    // Without digits strtol returns 0, which is refused below. Too large a number ends as
    // INT32_MAX, and "12.7" as 12.
    value = int32_t(std::clamp<long>(std::strtol(text, nullptr, 10), 0, INT32_MAX));
    return value >= 1;
}

bool attr_language(const char* text, CEDLWString& tag) {
    constexpr int longestSubtag = 8;
    bool primary = true;
    int length = 0;
    for (const char c : std::string_view(text)) {
        if (c == '-') {
            // Digits are allowed from the second subtag on: "es-419" passes and "4s" doesn't.
            primary = false;
            length = 0;
        } else if (!(isLetter(c) || (isDigit(c) && !primary)) || ++length > longestSubtag) {
            return false;
        }
    }
    return attr_wide_string(text, tag);
}

bool attr_wide_string(const char* text, CEDLWString& value) { return dizWideFromUtf8CString(text, value); }

DizName xmlNamespace() {
    static const DizName name = dizInternName("http://www.w3.org/XML/1998/namespace");
    return name;
}

bool CAttributeReader::take(const DizXMLAttribute& attribute, DizName namespaceUri) {
    if (attribute.namespaceUri != (namespaceUri ? namespaceUri : m_namespaceUri))
        return false;
    // The address identifies the attribute for finish(), so the list must not change while the
    // reader is in use.
    m_taken.push_back(&attribute);
    return true;
}

const char* CAttributeReader::requiredText(DizName name, DizName namespaceUri) {
    const char* found = text(name, namespaceUri);
    if (!found)
        throwError(errMissingAttribute, name->text, m_element->text);
    return found;
}

void CAttributeReader::refuse(DizName name) const { throwError(errInvalidAttribute, name->text, m_element->text); }

void CAttributeReader::finish() const {
    for (const DizXMLAttribute& attribute : m_attributes) {
        if (attribute.preserved || std::ranges::count(m_taken, &attribute))
            continue;
        const CEDLString namespaceUri = attribute.namespaceUri ? attribute.namespaceUri->text : CEDLString();
        throwError(errInvalidAttribute, attribute.localName->text + ":" + namespaceUri, m_element->text);
    }
}

} // namespace DIZ
