// Undoes the quoting of the Tagged Binary Communications Protocol: byte 1 marks a byte that was sent XOR 0x40.
#include "controller/streams/sourcestream.h"

#include <cstring>

namespace DIZ {

namespace {

constexpr uint8_t escape = 0x01;
constexpr uint8_t quoting = 0x40;

class CTbcpInputStream : public CSourceFilterStream {
public:
    explicit CTbcpInputStream(const CTbcpInputStreamParams& params)
        : CSourceFilterStream(params.source, params.openSource) {}

    const CClassID& getClassID() const override { return CTbcpInputStreamParams::classID; }

    void open() override {
        openSource();
        m_open = true;
        m_atEnd = m_escaped = false;
        m_position = 0;
    }
    void close() override { closeSource("Attempting to close TBCP input stream that hasn't been opened"); }
    int64_t tell() override { return m_open ? m_position : -1; }

    int32_t read(void* buffer, int32_t count) override {
        if (!m_open || count < 0 || !buffer)
            return -1;
        auto* out = static_cast<uint8_t*>(buffer);
        int32_t delivered = 0;
        while (delivered < count && !m_atEnd) {
            int32_t n = m_source->read(out + delivered, count - delivered);
            if (n < 0)
                return -1;
            m_atEnd = n == 0;
            delivered += decode(out + delivered, n);
        }
        m_position += delivered;
        if (!m_atEnd)
            m_atEnd = m_source->isAtEnd();
        return delivered;
    }
    bool isAtEnd() override { return m_open && m_atEnd; }

private:
    // Decodes in place, because the result is never longer.
    int32_t decode(uint8_t* bytes, int32_t count) {
        if (!m_escaped && !std::memchr(bytes, escape, size_t(count)))
            return count;
        uint8_t* out = bytes;
        for (int32_t i = 0; i < count; ++i) {
            if (m_escaped) {
                *out++ = bytes[i] ^ quoting;
                m_escaped = false;
            } else if (bytes[i] == escape) {
                m_escaped = true;
            } else {
                *out++ = bytes[i];
            }
        }
        return int32_t(out - bytes);
    }

    bool m_atEnd = false;
    bool m_escaped = false; // The last byte that was read is the escape.
    int64_t m_position = -1;
};

} // namespace

shared_ptr<IEDLObject> CTbcpInputStreamParams::create(CClassParams* params, IEDLClassFactory*) {
    return new CRCObjectSingle<CTbcpInputStream>(paramsAs<CTbcpInputStreamParams>(params));
}

shared_ptr<IInputStream> IInputStream::createTbcpDecoder(IEDLClassFactory* factory,
                                                         const shared_ptr<IInputStream>& source, bool openSource) {
    CTbcpInputStreamParams params;
    params.source = source;
    params.openSource = openSource;
    return makeStreamOrThrow<IInputStream>(factory, params, "Failed to allocate TBCP stream");
}

} // namespace DIZ
