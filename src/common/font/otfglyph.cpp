#include "common/font/otfglyph.h"

#include "controller/values/byteorder.h"
#include "controller/edlerror.h"
#include "controller/values/edlhash.h"

namespace DIZ {

namespace {

uint16_t read(const CEDLString& data, size_t at) { return dizReadUInt16(data.data() + at, dizBigEndian); }
void write(CEDLString& data, size_t at, uint16_t value) { dizWriteInteger(data.data() + at, value, dizBigEndian); }

bool isComposite(const CEDLString& data) { return data.size() > 2 && data[0] & 0x80; }

// Calls visit(place, flags) for each component and returns where the last one ends.
template<class F> size_t visitComponents(const CEDLString& data, F&& visit) {
    enum : uint16_t { words = 1, scale = 8, more = 0x20, twoScales = 0x40, matrix = 0x80 };
    for (size_t at = 10;;) {
        if (at + 4 >= data.size())
            throwError(errFontProcessing);
        uint16_t flags = read(data, at);
        visit(at, flags);
        at += 6 + (flags & words ? 2 : 0) + (flags & scale ? 2 : flags & twoScales ? 4 : flags & matrix ? 8 : 0);
        if (!(flags & more))
            return at;
    }
}

constexpr uint16_t haveInstructions = 0x100;

// Whether the charstring ends in a way that can draw an accented character: with numbers before its end, or in a
// subroutine.
bool findSeac(const CEDLString& charString) {
    enum { operation, number, call, end } last = operation, previous = operation;
    size_t count = 0;
    for (size_t i = 0; i < charString.size(); ++count) {
        auto b = uint8_t(charString[i]);
        previous = last;
        last = b == 10 ? call : b == 14 ? end : b == 28 || b >= 32 ? number : operation;
        i += b == 28 ? 3 : b == 12 || (b >= 247 && b < 255) ? 2 : b == 255 ? 5 : 1;
    }
    return count && (last != end || (count > 1 && (previous == call || (previous == number && count > 2))));
}

bool sameMetric(const Font::TTMetric& a, const Font::TTMetric& b) {
    return a.advance == b.advance && a.sideBearing == b.sideBearing;
}

} // namespace

void COTFGlyph::setData(const CEDLString& bytes) {
    data = bytes;
    components.clear();
    if (type == eTrueType) {
        // Some fonts write glyphs without contours out.
        if (data.size() > 2 && data.size() <= 10 && read(data, 0) == 0)
            data.clear();
        if (isComposite(data))
            visitComponents(data, [&](size_t at, uint16_t) {
                components.push_back(read(data, at + 2));
                write(data, at + 2, 0);
            });
    } else if (type == eCFF) {
        mayUseSeac = findSeac(data);
    }
    calcHash();
}

void COTFGlyph::setVerticalMetrics(const Font::TTMetric& metric, int16_t originY) {
    hasVerticalMetrics = true;
    vertical = metric;
    verticalOriginY = originY;
}

uint32_t COTFGlyph::calcHash() {
    hash = 0;
    auto add = [&](const void* bytes, size_t length) {
        if (length)
            hash = hashlittle(bytes, length, hash);
    };
    add(data.data(), data.size());
    add(&horizontal, sizeof horizontal);
    if (hasVerticalMetrics)
        add(&vertical, sizeof vertical);
    add(name.data(), name.size());
    if (type != eTrueType)
        add(&verticalOriginY, sizeof verticalOriginY);
    if (type == eCFFCID)
        add(&fdIndex, sizeof fdIndex);
    if (type != eCFF && cidHasMeaning)
        add(&cid, sizeof cid);
    return hash;
}

CEDLString COTFGlyph::getGlyphData() const {
    CEDLString bytes = data;
    if (!components.empty()) {
        size_t next = 0;
        visitComponents(data, [&](size_t at, uint16_t) { write(bytes, at + 2, components.at(next++)); });
    }
    return bytes;
}

bool COTFGlyph::isEqualTo(const COTFGlyph& other) const {
    return type == other.type && hash == other.hash && hasSameMetrics(other) && data == other.data &&
           name == other.name && verticalOriginY == other.verticalOriginY && fdIndex == other.fdIndex &&
           (!cidHasMeaning || cid == other.cid);
}

bool COTFGlyph::hasSameMetrics(const COTFGlyph& other) const {
    return sameMetric(horizontal, other.horizontal) && hasVerticalMetrics == other.hasVerticalMetrics &&
           (!hasVerticalMetrics || sameMetric(vertical, other.vertical));
}

void COTFGlyph::setGlyphName(const CEDLString& newName) {
    if (type == eCFFCID)
        throwError(errUndefined);
    name = newName;
}

void COTFGlyph::setCID(int32_t newCID) {
    if (type == eCFF)
        throwError(errGeneral, "Internal Error: Attempted to set a CID on a non-CID font type");
    if (!name.empty())
        throwError(errGeneral, "Internal Error: Attempted to set a CID on a TrueType glyph that has a glyph name");
    cid = newCID;
}

void COTFGlyph::removeInstructions() {
    if (type != eTrueType || data.size() < 3)
        return;
    if (isComposite(data)) {
        bool had = false;
        size_t end = visitComponents(data, [&](size_t at, uint16_t flags) {
            had = flags & haveInstructions;
            write(data, at, uint16_t(flags & ~haveInstructions));
        });
        if (had && end < data.size())
            data.resize(end);
        return;
    }
    size_t at = 10 + 2 * size_t(read(data, 0));
    if (at + 2 > data.size())
        return;
    size_t length = read(data, at);
    write(data, at, 0);
    if (at + 2 + length < data.size())
        data.erase(at + 2, length);
}

} // namespace DIZ
