// Streams over memory: one that reads a block of bytes, and one that grows as it is written.
#include "controller/hostservices.h"
#include "controller/streams/sourcestream.h"

#include <cstdlib>
#include <cstring>
#include <vector>

namespace DIZ {

namespace {

// A stream and its clones share this.
class CMemoryBuffer : public IRCObject {
public:
    // Memory that is owned must come from malloc, because the destructor calls free. Other memory
    // must outlive the stream and its clones.
    CMemoryBuffer(const void* data, bool owned) : m_data(static_cast<const uint8_t*>(data)), m_owned(owned) {}
    ~CMemoryBuffer() override {
        if (m_owned)
            std::free(const_cast<uint8_t*>(m_data));
    }
    const uint8_t* data() const { return m_data; }

private:
    const uint8_t* m_data;
    bool m_owned;
};

// This stream is usable from the start. Opening it only goes back to the first byte.
class CInputMemoryStream : public virtual IRAInputStream {
public:
    explicit CInputMemoryStream(const CInputMemoryParams& params) {
        const char* function = "DIZ::CInputMemoryStream::CInputMemoryStream";
        // After this return m_buffer is null and m_length is -1, and open throws. Null data is
        // accepted if the size is 0.
        if (params.size < 0 || (!params.data && params.size > 0)) {
            dizDebugMessage(function, "Invalid params");
            return;
        }
        // An empty block isn't copied, since malloc may return null for 0 bytes, which would look
        // like a lack of memory. When bytes are copied, takeOwnership has no effect and the
        // original stays with the caller.
        if (params.copy && params.size) {
            void* bytes = std::malloc(size_t(params.size));
            if (!bytes) {
                dizDebugMessage(function, "Couldn't allocate memory for stream.");
                throwError(errOutOfMemory); // As a stream that can't be opened it would pass for damage.
            }
            std::memcpy(bytes, params.data, size_t(params.size));
            m_buffer = new CRCObjectSingle<CMemoryBuffer>(bytes, true);
        } else {
            m_buffer = new CRCObjectSingle<CMemoryBuffer>(params.data, params.takeOwnership);
        }
        m_length = params.size;
    }

    const CClassID& getClassID() const override { return CInputMemoryParams::classID; }
    // The clone is made from default params and then given the shared buffer, so no bytes are
    // copied and they live until the last stream lets go. It starts at the first byte, wherever
    // this stream stands.
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        CInputMemoryParams params;
        copy = factory ? makeStream<IEDLObject>(factory, params) : nullptr;
        if (auto stream = dynamicCast<CInputMemoryStream>(copy)) {
            stream->m_buffer = m_buffer;
            stream->m_length = m_length;
        }
        return bool(copy);
    }

    bool isOpen() override { return bool(m_buffer); }
    void open() override {
        if (m_length < 0)
            throwError(errOpenForRead, "Internal Error: Input memory stream in bad state");
        m_position = 0;
    }
    // The bytes stay readable and the position stays where it is. Only open or seek goes back.
    void close() override {}
    int64_t tell() override { return m_position; }

    // The 0 at the end can't be told from a zero byte, so callers need isAtEnd. With a length of
    // -1 the comparison fails before the null buffer is touched.
    uint8_t getByte() override { return m_position < m_length ? m_buffer->data()[m_position++] : 0; }
    int32_t read(void* buffer, int32_t count) override {
        if (m_length < 0 || count < 0)
            return -1;
        // The rest is computed in 64 bits, as it may exceed an int32_t. With length 10 and
        // position 7, a read of 5 gives 3 and the next one 0. It can't be negative, because the
        // position never passes the length.
        count = int32_t(std::min<int64_t>(count, m_length - m_position));
        if (count > 0)
            std::memcpy(buffer, m_buffer->data() + m_position, size_t(count));
        m_position += count;
        return count;
    }
    bool isAtEnd() override { return m_position >= m_length; }
    int64_t skip(int64_t count) override {
        // The inner max matters when the length is -1: clamp is undefined if its upper bound is
        // below its lower one. Negative counts skip nothing.
        count = std::clamp<int64_t>(count, 0, std::max<int64_t>(m_length - m_position, 0));
        m_position += count;
        return count;
    }
    int64_t getLength() override { return m_length; }
    bool seek(int64_t position) override {
        // The end itself is a valid position. With a length of -1 every position is refused.
        if (position < 0 || position > m_length)
            return false;
        m_position = position;
        return true;
    }

private:
    shared_ptr<CMemoryBuffer> m_buffer;
    int64_t m_position = 0;
    int64_t m_length = -1; // It is -1 when the stream couldn't be made.
};

} // namespace

class CMemoryStreamData : public IRCObject {
public:
    std::vector<uint8_t> bytes;
};

namespace {

// Clones share the bytes, so what one writes the others read. Only one thread at a time may use them.
class CIORAMemoryStream : public virtual IRAInputOutputStream {
public:
    explicit CIORAMemoryStream(const CIORAMemoryStreamClassParams& params) : m_data(params.data) {
        // Without given data the stream starts empty. With it, it joins the streams that already
        // use those bytes.
        if (!m_data)
            m_data = new CRCObjectSingle<CMemoryStreamData>;
    }

    const CClassID& getClassID() const override { return CIORAMemoryStreamClassParams::classID; }
    // Only the bytes are passed on. The position isn't, and the clone must be opened or positioned
    // with seek before it can read or write.
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        CIORAMemoryStreamClassParams params;
        params.data = m_data;
        return cloneFromRecord(copy, factory, params);
    }

    bool isOpen() override { return true; }
    bool isReady() override { return m_wasOpened; }
    // Opening keeps the contents. Writing afterwards replaces bytes from the start, and what lies
    // behind the new ones remains.
    void open() override { seek(0); }
    void close() override {}
    int64_t tell() override { return int64_t(m_position); }

    // Returns 255 at the end and before opening, where CInputMemoryStream gives 0.
    uint8_t getByte() override {
        uint8_t byte = 255;
        return read(&byte, 1) == 1 ? byte : 255;
    }
    int32_t read(void* buffer, int32_t count) override {
        if (!m_wasOpened || count < 0)
            return -1;
        // The subtraction is unsigned and relies on the position never exceeding the size. That
        // holds because seek grows the data first.
        size_t n = std::min(size_t(count), m_data->bytes.size() - m_position);
        if (n)
            std::memcpy(buffer, m_data->bytes.data() + m_position, n);
        m_position += n;
        return int32_t(n);
    }
    bool isAtEnd() override { return m_position >= m_data->bytes.size(); }
    int64_t skip(int64_t count) override {
        // Unlike seek, this stops at the end and never grows the data.
        count = std::clamp<int64_t>(count, 0, getLength() - tell());
        m_position += size_t(count);
        return count;
    }

    int32_t write(const void* buffer, int32_t count) override {
        if (!m_wasOpened || count < 0)
            return -1;
        if (count == 0)
            return 0;
        auto& bytes = m_data->bytes;
        const auto* in = static_cast<const uint8_t*>(buffer);
        // The part over existing bytes replaces them and the rest is appended. With 10 bytes,
        // position 8 and a count of 5, two are replaced and three added, so size and position
        // become 13. The input must not lie in this same vector, which insert forbids.
        size_t over = std::min(size_t(count), bytes.size() - m_position);
        std::copy_n(in, over, bytes.begin() + ptrdiff_t(m_position));
        try {
            bytes.insert(bytes.end(), in + over, in + count);
        } catch (const std::bad_alloc&) {
            throwError(errOutOfMemory);
        }
        // The position moves only once the insert has succeeded, though the replaced bytes have
        // changed by then.
        m_position += size_t(count);
        return count;
    }
    bool flush() override { return true; }

    int64_t getLength() override { return int64_t(m_data->bytes.size()); }
    // Beyond the end the stream grows, with zeros.
    bool seek(int64_t position) override {
        if (position < 0 || uint64_t(position) > m_data->bytes.max_size())
            return false;
        // With 10 bytes, seeking to 15 adds five zeros at once, even if nothing is written there,
        // and clones see the new length.
        if (size_t(position) > m_data->bytes.size()) {
            try {
                m_data->bytes.resize(size_t(position));
            } catch (const std::bad_alloc&) {
                throwError(errOutOfMemory);
            }
        }
        m_position = size_t(position);
        // Any successful seek makes the stream ready, and open relies on this.
        m_wasOpened = true;
        return true;
    }

private:
    shared_ptr<CMemoryStreamData> m_data; // The data never shrinks.
    size_t m_position = 0;
    bool m_wasOpened = false;
};

} // namespace

// Both are defined here, where CMemoryStreamData is complete, as releasing the data may need its
// destructor.
CIORAMemoryStreamClassParams::CIORAMemoryStreamClassParams() = default;
CIORAMemoryStreamClassParams::~CIORAMemoryStreamClassParams() = default;

shared_ptr<IEDLObject> CInputMemoryParams::create(CClassParams* params, IEDLClassFactory*) {
    // Params that are null or of another class lead to a size of -1, and so to a stream that
    // throws when it is opened.
    CInputMemoryParams missing;
    missing.size = -1;
    const auto* given = dynamic_cast<const CInputMemoryParams*>(params);
    return new CRCObjectSingle<CInputMemoryStream>(given ? *given : missing);
}

shared_ptr<IEDLObject> CIORAMemoryStreamClassParams::create(CClassParams* params, IEDLClassFactory*) {
    return new CRCObjectSingle<CIORAMemoryStream>(paramsAs<CIORAMemoryStreamClassParams>(params));
}

// The bytes are copied, so the view may die before the stream. An empty view is allowed, while
// createFromMemory throws for a size of 0.
shared_ptr<IRAInputStream> createBytesStream(IEDLClassFactory* factory, std::string_view bytes) {
    CInputMemoryParams params;
    params.data = bytes.data();
    params.size = int64_t(bytes.size());
    params.copy = true;
    return makeStreamOrThrow<IRAInputStream>(factory, params, "Failed to allocate input stream");
}

// With neither copy nor takeOwnership, the caller must keep the memory alive and unchanged while
// the stream or a clone reads it.
shared_ptr<IRAInputStream> IInputStream::createFromMemory(IEDLClassFactory* factory, const void* data, int64_t size,
                                                          bool copy, bool takeOwnership) {
    if (!factory || !data || size == 0)
        throwError(errBadArguments);
    CInputMemoryParams params;
    params.data = data;
    params.size = size;
    params.copy = copy;
    params.takeOwnership = takeOwnership;
    return makeStreamOrThrow<IRAInputStream>(factory, params, "Failed to allocate input stream");
}

} // namespace DIZ
