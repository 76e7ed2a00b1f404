// The attributes in front of a PCL XL operator: typed values, each followed by its identifier.
#pragma once

#include "drunvexa/pclxlin/pxlstream.h"
#include "drunvexa/pclxlin/pxltags.h"

#include "controller/values/geometry.h"

namespace DrunVexa {

class IPxlAttributeFilter;

// The number type is given by the low three bits of a value's tag.
enum class ePxlNumberType : uint8_t { ubyte, uint16, uint32, sint16, sint32, real32 };

// The corners are kept in the order of the stream.
struct CPxlBox {
    DIZ::Point first, second;
};

// This is a view of an array in the bytes that it came in. It is valid until the next operator is read.
class CPxlArray {
public:
    CPxlArray() = default;
    CPxlArray(ePxlNumberType type, bool littleEndian, const uint8_t* bytes, size_t count)
        : m_type(type), m_littleEndian(littleEndian), m_bytes(bytes), m_count(count) {}

    ePxlNumberType getType() const { return m_type; }
    size_t size() const { return m_count; }
    double operator[](size_t index) const;
    // Returns an element as a fraction of the largest value of its type. Reals stay as they are.
    float getNormalized(size_t index) const;

private:
    ePxlNumberType m_type = ePxlNumberType::ubyte;
    bool m_littleEndian = false;
    const uint8_t* m_bytes = nullptr;
    size_t m_count = 0;
};

// Each `take` removes its attribute. It fails with "MissingAttribute" or "IllegalAttributeDataType". All numbers are
// finite.
class CPxlAttributes {
public:
    // Sets the stream that attributes are read from, and whose position is reported in errors.
    void setStream(CPxlStream& stream) { m_stream = &stream; }
    // Reads the value or identifier that begins with the tag. A later attribute replaces one with the same identifier.
    void read(uint8_t tag);
    void clear();

    bool has(ePxlAttribute id) const { return find(id) != nullptr; }
    bool isByteArray(ePxlAttribute id) const;

    int64_t takeInt(ePxlAttribute id);
    uint32_t takeUInt(ePxlAttribute id);
    uint32_t takeUInt(ePxlAttribute id, uint32_t absent) { return has(id) ? takeUInt(id) : absent; }
    double takeReal(ePxlAttribute id);
    float takeNormalized(ePxlAttribute id);
    DIZ::Point takeXY(ePxlAttribute id);
    CPxlBox takeBox(ePxlAttribute id);
    CPxlArray takeArray(ePxlAttribute id);
    CPxlArray takeUIntArray(ePxlAttribute id);
    CEDLString takeString(ePxlAttribute id);
    CEDLWString takeWideString(ePxlAttribute id);
    // Removes an attribute that has no effect. An absent one is no error.
    void drop(ePxlAttribute id);

    bool isEmpty() const { return m_items.empty() && !m_hasValue && !m_strayValue; }
    // Fails if the operator has left an attribute, unless the filter, which may be null, tolerates it.
    void checkConsumed(const char* operatorName, IPxlAttributeFilter* filter);

private:
    enum class eShape : uint8_t { none, number, array, xy, box };
    struct CItem {
        ePxlAttribute id{};
        eShape shape = eShape::none;
        ePxlNumberType type{};
        bool littleEndian = false; // This and the next two describe an array.
        size_t offset = 0;         // The array begins here in m_arrayBytes.
        size_t count = 0;
        double numbers[4] = {};
    };

    void readValue(uint8_t tag);
    void readArray();
    double readNumber(ePxlNumberType type);
    void nameValue(ePxlAttribute id);
    const CItem* find(ePxlAttribute id) const {
        for (const CItem& item : m_items) {
            if (item.id == id)
                return &item;
        }
        return nullptr;
    }
    CItem take(ePxlAttribute id, eShape shape);
    CPxlArray viewOf(const CItem& item) const;

    CPxlStream* m_stream = nullptr;
    std::vector<CItem> m_items;
    std::vector<uint8_t> m_arrayBytes;
    CItem m_value; // This value waits for its identifier.
    bool m_hasValue = false;
    bool m_strayValue = false; // A value has never got an identifier.
};

} // namespace DrunVexa
