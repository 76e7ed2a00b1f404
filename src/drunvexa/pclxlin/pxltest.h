// For tests: writes PCL XL. Values are little-endian, and each is followed by the attribute that it is for.
#pragma once

#include "drunvexa/pclxlin/pxltags.h"

#include <string>

namespace DrunVexa::pxl {

using enum ePxlAttribute;

inline std::string word(int value) { return {char(value), char(value >> 8)}; }
inline std::string named(ePxlAttribute id) { return {'\xF8', char(id)}; }

inline std::string u8(ePxlAttribute id, int value) { return std::string{'\xC0', char(value)} + named(id); }
inline std::string s16(ePxlAttribute id, int value) { return '\xC3' + word(value) + named(id); }
inline std::string xy(ePxlAttribute id, int x, int y) { return '\xD3' + word(x) + word(y) + named(id); }
inline std::string box(int left, int top, int right, int bottom) {
    return '\xE3' + word(left) + word(top) + word(right) + word(bottom) + named(BoundingBox);
}
inline std::string array(ePxlAttribute id, const std::string& bytes) {
    return "\xC8\xC1" + word(int(bytes.size())) + bytes + named(id);
}

inline std::string op(ePxlOperator tag, const std::string& attributes = "") { return attributes + char(tag); }
inline std::string op(ePxlOperator tag, const std::string& attributes, const std::string& data) {
    return op(tag, attributes) + '\xFA' + word(int(data.size())) + word(int(data.size() >> 16)) + data;
}

inline const std::string streamHeader = ") HP-PCL XL;3;0\n";

// The session has 96 units an inch, so that a unit is one of the page model.
inline std::string session(const std::string& pages) {
    return streamHeader + op(ePOBeginSession, u8(Measure, 0) + xy(UnitsPerMeasure, 96, 96)) +
           op(ePOOpenDataSource, u8(SourceType, 0) + u8(DataOrg, 1)) + pages + op(ePOEndSession);
}

// The page measures one inch by one inch unless the attributes say otherwise.
inline std::string page(const std::string& marks,
                        const std::string& attributes = xy(CustomMediaSize, 1, 1) + u8(CustomMediaSizeUnits, 0)) {
    return op(ePOBeginPage, attributes) + marks + op(ePOEndPage);
}

} // namespace DrunVexa::pxl
