// Reads and writes the fields of fixed records. One list of fields serves both ways, through visitFields.
#pragma once

#include "controller/values/byteorder.h"

#include <type_traits>

namespace DIZ::Font {

class FieldReader {
public:
    FieldReader(const uint8_t* bytes, DizByteOrder order) : m_next(bytes), m_order(order) {}
    template<class T> FieldReader& operator&(T& value) {
        if constexpr (sizeof(T) == 1)
            value = T(*m_next);
        else
            value = T(dizReadInteger<std::make_unsigned_t<T>>(m_next, m_order));
        m_next += sizeof value;
        return *this;
    }

private:
    const uint8_t* m_next;
    DizByteOrder m_order;
};

class FieldWriter {
public:
    FieldWriter(uint8_t* bytes, DizByteOrder order) : m_next(bytes), m_order(order) {}
    template<class T> FieldWriter& operator&(const T& value) {
        if constexpr (sizeof(T) == 1)
            *m_next = uint8_t(value);
        else
            dizWriteInteger(m_next, std::make_unsigned_t<T>(value), m_order);
        m_next += sizeof value;
        return *this;
    }

private:
    uint8_t* m_next;
    DizByteOrder m_order;
};

// Reads or writes the fields one after another.
template<class Stream, class... Fields> void visitFields(Stream& stream, Fields&&... fields) {
    (stream & ... & fields);
}

constexpr uint32_t tagOf(const char (&text)[5]) {
    return uint32_t(text[0]) << 24 | uint32_t(text[1]) << 16 | uint32_t(text[2]) << 8 | uint32_t(text[3]);
}

} // namespace DIZ::Font
