/*
 * Collects the typed values that precede an operator and hands them out by identifier. The stream
 * gives a value first and its identifier after it, so readValue parks the value in m_value until
 * nameValue moves it to m_items. Single numbers are decoded at once, while arrays stay as raw
 * bytes in m_arrayBytes and are decoded by CPxlArray on access. An operator then takes what it
 * needs, checkConsumed complains about the rest, and clear empties the store for the next
 * operator. The code counts on the stream's fail not returning.
 */
#include "drunvexa/pclxlin/pxlattributes.h"

#include "drunvexa/pclxlin/pxlinput.h"

#include "controller/values/byteorder.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// These are the tags of the shapes, without the bits of the number type.
constexpr uint8_t numberTag = 0xC0, arrayTag = 0xC8, xyTag = 0xD0, boxTag = 0xE0;
// These bits of a tag give the number type and the others give the shape: 0xD1 is 0xD0 and 1, an
// xy of two uint16.
constexpr uint8_t numberTypeBits = 7;
constexpr uint8_t byteIdentifierTag = 0xF8, wordIdentifierTag = 0xF9;

// No operator has a tenth as many, and each new one is compared with all others.
constexpr size_t mostAttributes = 256;

// A row for each number type, in the order of the enumeration.
constexpr struct {
    // The size is in bytes; `largest` is what getNormalized and takeNormalized divide by, and the
    // 1 of real32 leaves reals unchanged.
    size_t size;
    double largest;
} numberTypes[] = {{1, UINT8_MAX}, {2, UINT16_MAX}, {4, UINT32_MAX}, {2, INT16_MAX}, {4, INT32_MAX}, {4, 1}};

size_t sizeOf(ePxlNumberType type) { return numberTypes[size_t(type)].size; }

// The bits arrive unsigned, so the signed types need their casts: 0xFFFF is -1 as sint16 but 65535
// as uint16. A double holds each of these integers exactly.
double toNumber(ePxlNumberType type, uint32_t bits) {
    switch (type) {
    case ePxlNumberType::sint16:
        return int16_t(bits);
    case ePxlNumberType::sint32:
        return int32_t(bits);
    case ePxlNumberType::real32:
        return std::bit_cast<float>(bits);
    default:
        return bits;
    }
}

// A real may be far too large for an integer, and converting it would be undefined, so it is
// clamped first. The cast to the character type then keeps only the bits that fit.
template<class String> String toText(const CPxlArray& array) {
    String text;
    for (size_t i = 0; i < array.size(); ++i)
        text += typename String::value_type(int64_t(std::clamp<double>(array[i], INT32_MIN, UINT32_MAX)));
    return text;
}

} // namespace

// The index isn't checked and must be less than size(). The bytes 01 02 of a uint16 give 513 if
// the array is little-endian and 258 if not.
double CPxlArray::operator[](size_t index) const {
    if (m_type == ePxlNumberType::ubyte)
        return m_bytes[index];
    const uint8_t* bytes = m_bytes + index * sizeOf(m_type);
    const DizByteOrder order = m_littleEndian ? dizLittleEndian : dizBigEndian;
    return toNumber(m_type, sizeOf(m_type) == 2 ? dizReadUInt16(bytes, order) : dizReadUInt32(bytes, order));
}

// A ubyte of 51 gives 51 / 255 = 0.2. The lowest sint16, -32768, comes out slightly below -1.
float CPxlArray::getNormalized(size_t index) const {
    return float((*this)[index] / numberTypes[size_t(m_type)].largest);
}

void CPxlAttributes::read(uint8_t tag) {
    if (tag == byteIdentifierTag)
        nameValue(ePxlAttribute(m_stream->readByte()));
    else if (tag == wordIdentifierTag)
        nameValue(ePxlAttribute(m_stream->readUInt16()));
    else if (CPxlStream::isEmbeddedDataTag(tag))
        m_stream->fail("IllegalTag: Non-consumed embedded data");
    else
        readValue(tag);
}

void CPxlAttributes::readValue(uint8_t tag) {
    // A value that still waits is about to be overwritten and can't get an identifier any more.
    // This only notes it; checkConsumed reports it. The line must come before m_hasValue is set.
    m_strayValue = m_strayValue || m_hasValue;
    m_hasValue = true;
    m_value.type = ePxlNumberType(tag & numberTypeBits);
    // The three bits can also hold 6 and 7, which would index past the end of numberTypes.
    if (m_value.type > ePxlNumberType::real32)
        m_stream->fail("IllegalTag");
    const auto readNumbers = [this](eShape shape, int count) {
        m_value.shape = shape;
        for (int i = 0; i < count; ++i)
            m_value.numbers[i] = readNumber(m_value.type);
    };
    switch (tag & ~numberTypeBits) {
    case numberTag:
        return readNumbers(eShape::number, 1);
    case xyTag:
        return readNumbers(eShape::xy, 2);
    case boxTag:
        return readNumbers(eShape::box, 4);
    case arrayTag:
        return readArray();
    default:
        m_stream->fail("IllegalTag");
    }
}

void CPxlAttributes::readArray() {
    const uint8_t countTag = m_stream->readByte();
    // The count is a tagged number of its own and must be unsigned, so only 0xC0 to 0xC2 pass.
    if (countTag < numberTag || countTag > numberTag + uint8_t(ePxlNumberType::uint32))
        m_stream->fail("IllegalTag");
    m_value.shape = eShape::array;
    m_value.littleEndian = m_stream->isLittleEndian();
    // An offset stays right when a later array makes the vector grow and move; a pointer would
    // not.
    m_value.offset = m_arrayBytes.size();
    m_value.count = size_t(readNumber(ePxlNumberType(countTag - numberTag)));
    m_stream->append(m_arrayBytes, m_value.count * sizeOf(m_value.type));
    // The view must be made after the append, which may move the bytes.
    const CPxlArray array = viewOf(m_value);
    for (size_t i = 0; m_value.type == ePxlNumberType::real32 && i < array.size(); ++i) {
        if (!std::isfinite(array[i]))
            m_stream->fail("IllegalAttributeValue");
    }
}

double CPxlAttributes::readNumber(ePxlNumberType type) {
    if (type == ePxlNumberType::ubyte)
        return m_stream->readByte();
    const double number = toNumber(type, sizeOf(type) == 2 ? m_stream->readUInt16() : m_stream->readUInt32());
    if (!std::isfinite(number))
        m_stream->fail("IllegalAttributeValue");
    return number;
}

void CPxlAttributes::nameValue(ePxlAttribute id) {
    // A repeated identifier replaces an earlier value, but not an earlier identifier that came
    // without one.
    if (const CItem* earlier = find(id); earlier && earlier->shape == eShape::none)
        m_stream->fail("Out of range duplicate attribute found");
    // Dropping comes before the check of the limit, so a full list can still have an attribute
    // replaced.
    drop(id);
    if (m_items.size() == mostAttributes)
        m_stream->fail("IllegalAttribute");
    // An identifier without a value is kept with the shape `none`: `has` finds it, but `take`
    // reports it as missing.
    m_items.push_back(std::exchange(m_hasValue, false) ? m_value : CItem{});
    m_items.back().id = id;
}

void CPxlAttributes::clear() {
    m_items.clear();
    m_arrayBytes.clear();
    m_hasValue = m_strayValue = false;
}

void CPxlAttributes::drop(ePxlAttribute id) {
    // Only the item goes. Its bytes stay in m_arrayBytes until clear, which keeps the view from
    // takeArray and the offsets of other items valid.
    if (const CItem* item = find(id))
        m_items.erase(m_items.begin() + (item - m_items.data()));
}

CPxlAttributes::CItem CPxlAttributes::take(ePxlAttribute id, eShape shape) {
    const CItem* found = find(id);
    if (!found || found->shape == eShape::none)
        m_stream->fail("MissingAttribute");
    if (found->shape != shape)
        m_stream->fail("IllegalAttributeDataType");
    // The copy is needed because drop erases the element that `found` points to.
    const CItem item = *found;
    drop(id);
    return item;
}

CPxlArray CPxlAttributes::viewOf(const CItem& item) const {
    return {item.type, item.littleEndian, m_arrayBytes.data() + item.offset, item.count};
}

bool CPxlAttributes::isByteArray(ePxlAttribute id) const {
    const CItem* item = find(id);
    return item && item->shape == eShape::array && item->type == ePxlNumberType::ubyte;
}

int64_t CPxlAttributes::takeInt(ePxlAttribute id) {
    const CItem item = take(id, eShape::number);
    // Reals are refused even when whole, such as 2.0. An int64_t holds the full range of both
    // uint32 and sint32.
    if (item.type == ePxlNumberType::real32)
        m_stream->fail("IllegalAttributeDataType");
    return int64_t(item.numbers[0]);
}

uint32_t CPxlAttributes::takeUInt(ePxlAttribute id) {
    const int64_t value = takeInt(id);
    if (value < 0)
        m_stream->fail("IllegalAttributeDataType");
    return uint32_t(value);
}

double CPxlAttributes::takeReal(ePxlAttribute id) { return take(id, eShape::number).numbers[0]; }

float CPxlAttributes::takeNormalized(ePxlAttribute id) {
    const CItem item = take(id, eShape::number);
    return float(item.numbers[0] / numberTypes[size_t(item.type)].largest);
}

Point CPxlAttributes::takeXY(ePxlAttribute id) {
    const CItem item = take(id, eShape::xy);
    return {item.numbers[0], item.numbers[1]};
}

CPxlBox CPxlAttributes::takeBox(ePxlAttribute id) {
    const CItem item = take(id, eShape::box);
    return {{item.numbers[0], item.numbers[1]}, {item.numbers[2], item.numbers[3]}};
}

CPxlArray CPxlAttributes::takeArray(ePxlAttribute id) { return viewOf(take(id, eShape::array)); }

CPxlArray CPxlAttributes::takeUIntArray(ePxlAttribute id) {
    const CPxlArray array = takeArray(id);
    bool acceptable = array.getType() != ePxlNumberType::real32;
    // Only signed types need this look at each element. Reals are refused by type, even in an
    // empty array.
    for (size_t i = 0; acceptable && array.getType() > ePxlNumberType::uint32 && i < array.size(); ++i)
        acceptable = array[i] >= 0;
    if (!acceptable)
        m_stream->fail("IllegalAttributeDataType");
    return array;
}

CEDLString CPxlAttributes::takeString(ePxlAttribute id) { return toText<CEDLString>(takeArray(id)); }
CEDLWString CPxlAttributes::takeWideString(ePxlAttribute id) { return toText<CEDLWString>(takeArray(id)); }

void CPxlAttributes::checkConsumed(const char* operatorName, IPxlAttributeFilter* filter) {
    if (filter) {
        const auto hasNoValue = [](const CItem& item) { return item.shape == eShape::none; };
        if (m_hasValue || m_strayValue || std::ranges::any_of(m_items, hasNoValue))
            m_stream->fail("MissingAttribute");
        // The filter is asked from the last attribute to the first. The first one it refuses ends
        // the loop and, being left over, makes the operator fail below.
        while (!m_items.empty() && filter->tolerate(operatorName, uint16_t(m_items.back().id)))
            m_items.pop_back();
    }
    if (!isEmpty())
        m_stream->fail(CEDLString(operatorName) + ": IllegalAttribute");
}

} // namespace DrunVexa
