// These streams compress our own intermediate data quickly. The data consists of LZ4 blocks of up to 64 KiB of input,
// each behind its compressed length (four bytes, most significant first), and of nothing else.
#include "controller/values/byteorder.h"
#include "controller/values/edlbuffer.h"
#include "controller/streams/sourcestream.h"

#include <lz4.h>

namespace DIZ {

namespace {

constexpr int32_t blockSize = 65536;
// For blocks of 65536 bytes the macro gives 65536 + 257 + 16 = 65809, the most that LZ4 can make
// of input it can't compress. The encoder sizes its output by it, and the decoder refuses longer
// lengths, so both sides must keep the same value.
constexpr int32_t compressedLimit = LZ4_COMPRESSBOUND(blockSize);

class CLz4InputStream : public CSourceInputStream {
public:
    explicit CLz4InputStream(const CLz4InputStreamParams& params) { m_source = params.source; }

    const CClassID& getClassID() const override { return CLz4InputStreamParams::classID; }
    // Only a clone of the source goes into the params. The position and the decoded bytes that are
    // left aren't carried over.
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        if (!factory)
            return false;
        CLz4InputStreamParams params;
        params.source = cloneInputStreamOrThrow(m_source, factory);
        copy = makeStream<IEDLObject>(factory, params);
        return bool(copy);
    }

    bool isOpen() override { return m_position >= 0; }
    void open() override {
        if (!m_source)
            throwError(errOpenForRead, "No source stream present");
        // An open stream is closed first, so opening it again starts over at the first block.
        // m_position is set last: if the source fails to open, this stream stays closed.
        if (isOpen())
            close();
        m_source->open();
        m_offset = m_remaining = 0;
        m_position = 0;
    }
    void close() override {
        m_position = -1;
        m_block.resize(0);
        m_compressed.resize(0);
        if (m_source)
            m_source->close();
    }
    int64_t tell() override { return m_position; }

    // Returns less than count only at the end of the data, and -1 on damage, even if some bytes
    // were delivered before. For example, a read of 70000 bytes with nothing left over decodes a
    // full block of 65536 straight into the buffer. The other 4464 come through m_block, where
    // 61072 wait for the next read if that block is full, too.
    int32_t read(void* buffer, int32_t count) override {
        if (!isOpen() || count < 0)
            return -1;
        auto* out = static_cast<uint8_t*>(buffer);
        int32_t delivered = 0;
        while (delivered < count) {
            int32_t n;
            if (m_remaining) {
                n = std::min(count - delivered, m_remaining);
                std::memcpy(out + delivered, m_block.data() + m_offset, size_t(n));
                m_offset += n;
                m_remaining -= n;
            } else if (count - delivered >= blockSize) {
                // Decoding in place saves a copy, but needs room for a whole block, since
                // readBlock may fill blockSize bytes. A shorter block is fine, because the loop
                // goes on with what it got.
                n = readBlock(out + delivered);
                if (n <= 0)
                    return n ? -1 : delivered;
            } else {
                m_block.resize(blockSize);
                m_offset = 0;
                m_remaining = readBlock(m_block.data());
                if (m_remaining <= 0) {
                    bool failed = m_remaining < 0;
                    // A -1 left here would count as remaining bytes in the next read and give
                    // memcpy a negative size.
                    m_remaining = 0;
                    return failed ? -1 : delivered;
                }
                continue;
            }
            delivered += n;
            m_position += n;
        }
        return delivered;
    }
    // The source can be at its end while decoded bytes are still waiting, so both are checked. A
    // closed stream counts as ended.
    bool isAtEnd() override { return !isOpen() || (m_remaining == 0 && m_source->isAtEnd()); }

private:
    // Decodes the next block into blockSize bytes. Returns 0 at the end, and -1 for damaged data.
    int32_t readBlock(uint8_t* block) {
        uint8_t word[4];
        int32_t got = 0;
        // The source may deliver the length in pieces. An end before its first byte is the proper
        // end of the data, but an end after one to three bytes means that the data was cut off.
        while (got < 4) {
            int32_t n = m_source->read(word + got, 4 - got);
            if (n < 0)
                return -1;
            if (n == 0)
                return got ? -1 : 0;
            got += n;
        }
        uint32_t length = dizReadUInt32(word, dizBigEndian);
        m_compressed.resize(compressedLimit);
        // The length is compared unsigned, before the cast, so a huge value can't turn into a
        // negative count.
        if (length > uint32_t(compressedLimit) || !m_source->completeRead(m_compressed.data(), int32_t(length)))
            return -1;
        int n = LZ4_decompress_safe(reinterpret_cast<const char*>(m_compressed.data()), reinterpret_cast<char*>(block),
                                    int(length), blockSize);
        // A block that decodes to nothing counts as damage, for read would take 0 for the end of
        // the data.
        return n > 0 ? n : -1;
    }

    int64_t m_position = -1; // -1 while closed
    // Images are often opened only to ask for their properties, so the first read makes the buffers.
    CEDLBuffer m_block; // Of this decoded block, m_remaining bytes from m_offset on are left.
    CEDLBuffer m_compressed;
    int32_t m_offset = 0;
    int32_t m_remaining = 0;
};

// What isn't flushed when the stream dies is lost.
class CLz4OutputStream : public virtual IOutputStream {
public:
    explicit CLz4OutputStream(const CLz4OutputStreamParams& params)
        : m_target(params.target), m_ownsTarget(params.ownsTarget) {}

    const CClassID& getClassID() const override { return CLz4OutputStreamParams::classID; }

    bool isOpen() override { return m_position >= 0; }
    void open() override {
        if (!m_target)
            throwError(errOpenForWrite, "No destination stream present");
        if (isOpen())
            close();
        // A target that isn't owned must be opened and closed by the caller. Flushing reaches it
        // in both cases.
        if (m_ownsTarget)
            m_target->open();
        m_position = 0;
        m_fill = 0;
    }
    void close() override {
        if (!isOpen())
            return;
        // The result is kept until the target is closed, so a failed flush doesn't leave an owned
        // target open. If nothing was written, there is no block to write, and the decoder takes
        // the empty data for a proper end.
        bool flushed = m_position == 0 || flush();
        m_position = -1;
        if (m_ownsTarget)
            m_target->close();
        if (!flushed)
            throwError(errWrite);
    }
    int64_t tell() override { return m_position; }

    // A full block stays in m_block until more input or a flush comes. Writing 65536 bytes to an
    // empty block therefore only gathers them, while 70000 bytes send one block directly and
    // gather 4464.
    int32_t write(const void* buffer, int32_t count) override {
        if (!isOpen())
            return -1;
        const auto* in = static_cast<const uint8_t*>(buffer);
        int32_t taken = 0;
        while (taken < count) {
            int32_t n = std::min(count - taken, blockSize - m_fill);
            // No room is left, so the block goes out before more is taken. The position doesn't
            // change, as these bytes were counted when they were gathered.
            if (n == 0) {
                if (!emit(m_block, blockSize))
                    return -1;
                m_fill = 0;
                continue;
            }
            if (m_fill == 0 && count - taken > blockSize) { // The block needn't be gathered first.
                if (!emit(in + taken, blockSize))
                    return -1;
            } else {
                std::memcpy(m_block + m_fill, in + taken, size_t(n));
                m_fill += n;
            }
            taken += n;
            m_position += n;
        }
        return taken;
    }
    // Ends the current block early, so frequent flushes make small blocks that compress worse. If
    // writing fails, m_fill keeps its value.
    bool flush() override {
        if (!isOpen())
            return false;
        if (m_fill) {
            if (!emit(m_block, m_fill))
                return false;
            m_fill = 0;
        }
        return m_target->flush();
    }

private:
    // Length and data go out in one write. The data is compressed behind the four bytes that its
    // length fills afterwards.
    bool emit(const uint8_t* block, int32_t size) {
        uint8_t output[4 + compressedLimit];
        int length = LZ4_compress_default(reinterpret_cast<const char*>(block), reinterpret_cast<char*>(output + 4),
                                          size, compressedLimit);
        if (length <= 0)
            return false;
        dizWriteUInt32(output, uint32_t(length), dizBigEndian);
        return m_target->completeWrite(output, 4 + length);
    }

    shared_ptr<IOutputStream> m_target;
    bool m_ownsTarget;
    // This counts the bytes before compression, including those still waiting in m_block.
    int64_t m_position = -1; // -1 while closed
    int32_t m_fill = 0;
    uint8_t m_block[blockSize];
};

} // namespace

shared_ptr<IEDLObject> CLz4InputStreamParams::create(CClassParams* params, IEDLClassFactory*) {
    return new CRCObjectSingle<CLz4InputStream>(paramsAs<CLz4InputStreamParams>(params));
}

shared_ptr<IEDLObject> CLz4OutputStreamParams::create(CClassParams* params, IEDLClassFactory*) {
    return new CRCObjectSingle<CLz4OutputStream>(paramsAs<CLz4OutputStreamParams>(params));
}

// A missing source isn't refused here, but when the stream is opened. The encoder checks its
// target at once.
shared_ptr<IInputStream> IInputStream::createLz4Decoder(IEDLClassFactory* factory,
                                                        const shared_ptr<IInputStream>& source) {
    CLz4InputStreamParams params;
    params.source = source;
    return makeStreamOrThrow<IInputStream>(factory, params, "Failed to allocate input stream");
}

shared_ptr<IOutputStream> IOutputStream::createLz4Encoder(IEDLClassFactory* factory,
                                                          const shared_ptr<IOutputStream>& target, bool ownsTarget) {
    if (!factory || !target)
        throwError(errBadArguments);
    CLz4OutputStreamParams params;
    params.target = target;
    params.ownsTarget = ownsTarget;
    return makeStream<IOutputStream>(factory, params);
}

} // namespace DIZ
