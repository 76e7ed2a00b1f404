// CEDLBuffer: a byte array exactly as large as its content.
#pragma once

#include <cstdint>
#include <cstring>
#include <utility>

namespace DIZ {

class CEDLBuffer {
public:
    CEDLBuffer() = default;
    // Without zeroFill the content is undefined.
    explicit CEDLBuffer(uint32_t length, bool zeroFill = false) {
        resize(length);
        if (zeroFill)
            zero();
    }
    CEDLBuffer(const void* bytes, uint32_t length) { assign(bytes, length); }
    CEDLBuffer(const CEDLBuffer& other) { assign(other.m_data, other.m_length); }
    CEDLBuffer(CEDLBuffer&& other) noexcept { swap(other); }
    ~CEDLBuffer() { resize(0); }
    CEDLBuffer& operator=(CEDLBuffer other) noexcept {
        swap(other);
        return *this;
    }

    // Keeps the content up to the smaller length and leaves new bytes undefined. After errOutOfMemory the buffer is
    // unchanged.
    void resize(uint32_t length);
    void assign(const void* bytes, uint32_t length) {
        resize(length);
        if (length)
            std::memcpy(m_data, bytes, length);
    }
    void zero() {
        if (m_length)
            std::memset(m_data, 0, m_length);
    }
    void swap(CEDLBuffer& other) noexcept {
        std::swap(m_data, other.m_data);
        std::swap(m_length, other.m_length);
    }

    // The pointer is null for an empty buffer.
    uint8_t* data() { return m_data; }
    const uint8_t* data() const { return m_data; }
    uint32_t length() const { return m_length; }
    size_t size() const { return m_length; }
    bool empty() const { return m_length == 0; }
    uint8_t* begin() { return m_data; }
    uint8_t* end() { return m_data + m_length; }
    const uint8_t* begin() const { return m_data; }
    const uint8_t* end() const { return m_data + m_length; }

    // Throws when the index is out of range.
    uint8_t* at(uint32_t index) {
        if (index >= m_length)
            throwAccessError();
        return m_data + index;
    }
    const uint8_t* at(uint32_t index) const { return const_cast<CEDLBuffer*>(this)->at(index); }

private:
    [[noreturn, gnu::cold]] static void throwAccessError();

    uint8_t* m_data = nullptr;
    uint32_t m_length = 0;
};

} // namespace DIZ
