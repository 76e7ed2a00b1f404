/*
 * Keeps a glyph in a form in which glyphs of different fonts can be compared. setData splits a
 * composite TrueType glyph in two: the numbers of its components go to a list, and zeros take
 * their places in the data; getGlyphData walks the same components again to put the numbers back.
 * For a CFF glyph it scans the charstring instead. The hash is computed from the stored fields,
 * and isEqualTo tests it before anything else. In this file only setData refreshes it, so the
 * other changes count only after a call of calcHash.
 */
#include "common/font/otfglyph.h"

#include "controller/values/byteorder.h"
#include "controller/edlerror.h"
#include "controller/values/edlhash.h"

#include <utility>

namespace DIZ {

namespace {

uint16_t read(const CEDLString& data, size_t at) { return dizReadUInt16(data.data() + at, dizBigEndian); }
void write(CEDLString& data, size_t at, uint16_t value) { dizWriteInteger(data.data() + at, value, dizBigEndian); }

// A glyph starts with its number of contours as a signed big-endian integer, and a negative number
// marks a composite, so the top bit of the first byte decides.
bool isComposite(const CEDLString& data) { return data.size() > 2 && data[0] & 0x80; }

// Calls visit(place, flags) for each component and returns where the last one ends.
template<class F> size_t visitComponents(const CEDLString& data, F&& visit) {
    enum : uint16_t { words = 1, scale = 8, more = 0x20, twoScales = 0x40, matrix = 0x80 };
    // The components start after the ten bytes of the contour count and the bounding box.
    for (size_t at = 10;;) {
        // The flags and the glyph number must lie within the data, because visitors read and write
        // both. The arguments after them are not checked, so the returned end can lie past the
        // data.
        if (at + 4 >= data.size())
            throwError(errFontProcessing);
        uint16_t flags = read(data, at);
        visit(at, flags);
        // Flags and glyph number take four bytes, and the two arguments four more as words or two
        // as bytes. With flags 0x29 (words, scale, more) a component at 10 takes 8 + 2 bytes, and
        // the next one starts at 20.
        at += flags & words ? 8 : 6;
        if (flags & scale)
            at += 2;
        else if (flags & twoScales)
            at += 4;
        else if (flags & matrix)
            at += 8;
        if (!(flags & more))
            return at;
    }
}

constexpr uint16_t haveInstructions = 0x100;

// Whether the charstring ends in a way that can draw an accented character: with numbers before its end, or in a
// subroutine.
bool findSeac(const CEDLString& charString) {
    enum : uint8_t {
        callsubr = 10,
        escape = 12,
        endchar = 14,
        shortInteger = 28,
        callgsubr,
        firstNumber = 32,
        firstTwoByteNumber = 247,
        fixedPoint = 255
    };
    uint8_t last = 0, previous = 0; // the first bytes of the last two tokens
    size_t count = 0;
    for (size_t i = 0; i < charString.size(); ++count) {
        // Only the first byte of each token is kept. The operand bytes are skipped below, so that
        // a 14 within a number is not taken for endchar.
        previous = std::exchange(last, uint8_t(charString[i++]));
        if (last == fixedPoint)
            i += 4;
        else if (last == shortInteger)
            i += 2;
        else if (last == escape || last >= firstTwoByteNumber)
            i += 1;
    }
    const bool afterNumber = previous == shortInteger || previous >= firstNumber;
    // One number before endchar is just the glyph's width: the bytes 139 14 make two tokens and
    // give false. Four numbers and endchar make five tokens and give true. A charstring that ends
    // with anything but endchar may go on in a subroutine, so it counts as well, while an empty
    // one doesn't.
    return count && (last != endchar || previous == callsubr || previous == callgsubr || (afterNumber && count > 2));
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
                // The walk has read the flags already and this changes only the number, so it is
                // harmless to write during the visit.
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
        // Each part is hashed with the result so far as its seed, so the order of the parts
        // matters, and an empty part leaves the hash as it is. The component numbers are not among
        // the parts, because isEqualTo ignores them too.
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
        // The list has one number for each component in the order of the visit, which is the order
        // in which setData filled it.
        visitComponents(data, [&](size_t at, uint16_t) { write(bytes, at + 2, components.at(next++)); });
    }
    return bytes;
}

bool COTFGlyph::isEqualTo(const COTFGlyph& other) const {
    // The hash rules out most different glyphs cheaply, but equal hashes prove nothing, so the
    // fields are compared too. A stale hash on either side can make equal glyphs differ.
    return hash == other.hash && looksLike(other) && name == other.name && (!cidHasMeaning || cid == other.cid);
}

bool COTFGlyph::looksLike(const COTFGlyph& other) const {
    return type == other.type && hasSameMetrics(other) && data == other.data &&
           verticalOriginY == other.verticalOriginY && fdIndex == other.fdIndex;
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
            // The instructions follow the last component, so after the walk this holds that
            // component's flag, which decides whether the rest is cut off.
            had = flags & haveInstructions;
            write(data, at, uint16_t(flags & ~haveInstructions));
        });
        if (had && end < data.size())
            data.resize(end);
        return;
    }
    // In a simple glyph the last point of each contour follows the header, two bytes each, and
    // then comes the length of the instructions. With two contours the length is at 14 and the
    // instructions start at 16.
    size_t at = 10 + 2 * size_t(read(data, 0));
    if (at + 2 > data.size())
        return;
    size_t length = read(data, at);
    write(data, at, 0);
    if (at + 2 + length < data.size())
        data.erase(at + 2, length);
}

} // namespace DIZ
