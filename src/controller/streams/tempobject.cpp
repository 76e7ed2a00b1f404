// Temporary objects and the streams over them.
#include "controller/values/edlbuffer.h"
#include "controller/edlerror.h"
#include "controller/hostservices.h"
#include "controller/streams/tempstoreblocks.h"

#include <cstring>

namespace DIZ {

CTempStoreObject::~CTempStoreObject() {
    for (TempBlocks::Block* block : m_list)
        m_blocks.release(block);
}

void CTempStoreObject::moveToDisk() {
    std::lock_guard lock(m_lock);
    m_growsOnDisk = true;
    for (TempBlocks::Block* block : m_list)
        if (!m_blocks.moveToDisk(*block))
            return;
}

// Calls move(block, offset in the block, offset from the start of the range, count) for each block of the range. Blocks
// that follow each other on the disk are moved as one.
template<class Move> bool CTempStoreObject::forEachBlock(int64_t offset, int64_t count, Move move) {
    for (int64_t done = 0; done < count;) {
        const auto inBlock = uint32_t((offset + done) % blockSize());
        const auto first = size_t((offset + done) / blockSize());
        int64_t n = blockSize() - inBlock;
        for (size_t last = first; n < count - done && TempBlocks::areNeighbours(*m_list[last], *m_list[last + 1]);
             ++last)
            n += blockSize();
        n = std::min(n, count - done);
        if (!move(*m_list[first], inBlock, done, uint32_t(n)))
            return false;
        done += n;
    }
    return true;
}

bool CTempStoreObject::read(int64_t offset, void* buffer, uint32_t count) {
    std::lock_guard lock(m_lock);
    if (offset < 0 || offset > size() || count > size() - offset) {
        dizDebugMessage("DIZ::CTempStoreObject::read", "Read out of bounds!");
        return false;
    }
    return forEachBlock(offset, count, [&](TempBlocks::Block& block, uint32_t inBlock, int64_t done, uint32_t n) {
        return m_blocks.read(block, inBlock, static_cast<uint8_t*>(buffer) + done, n);
    });
}

bool CTempStoreObject::write(int64_t offset, const void* buffer, uint32_t count) {
    std::lock_guard lock(m_lock);
    if (offset < 0 || offset > INT64_MAX - count - blockSize())
        return false;
    int64_t oldSize = size(), newSize = std::max(oldSize, offset + count);
    size_t oldBlocks = m_list.size(), newBlocks = size_t((newSize + blockSize() - 1) / blockSize());
    auto shrink = [&](const char* reason) {
        dizDebugMessage("DIZ::CTempStoreObject::write", reason);
        for (; m_list.size() > oldBlocks; m_list.pop_back())
            m_blocks.release(m_list.back());
        return false;
    };
    if (newBlocks > m_blocks.limit()) { // There is no need to fill the store in order to find out.
        ++m_blocks.m_refusedWrites;
        return shrink("Could not grow file!");
    }
    while (m_list.size() < newBlocks) {
        TempBlocks::Block* block = m_growsOnDisk ? m_blocks.allocateOnDisk() : m_blocks.allocate();
        if (!block)
            return shrink("Could not grow file!");
        m_list.push_back(block);
    }
    if (offset > oldSize) {
        const std::vector<uint8_t> zeros(blockSize());
        auto clear = [&](TempBlocks::Block& block, uint32_t inBlock, int64_t, uint32_t n) {
            return m_blocks.write(block, inBlock, zeros.data(), n);
        };
        for (int64_t at = oldSize; at < offset; at += blockSize())
            if (!forEachBlock(at, std::min<int64_t>(offset - at, blockSize()), clear))
                return shrink("Could not write empty bytes for file growth");
    }
    auto copy = [&](TempBlocks::Block& block, uint32_t inBlock, int64_t done, uint32_t n) {
        return m_blocks.write(block, inBlock, static_cast<const uint8_t*>(buffer) + done, n);
    };
    if (!forEachBlock(offset, count, copy))
        return shrink("Temp store write failed!");
    m_size.store(newSize, std::memory_order_release);
    return true;
}

namespace {

// Streams over an object are open from the start; opening and closing go back to position 0.
class CTempObjectStream : public virtual IEDLStream, public virtual IRAStream {
public:
    bool isOpen() override { return true; }
    void open() override { m_position = 0; }
    void close() override { m_position = 0; }
    int64_t tell() override { return m_position; }
    int64_t getLength() override { return m_object->size(); }
    bool seek(int64_t position) override {
        if (position < 0 || position > m_object->size())
            return false;
        m_position = position;
        return true;
    }

protected:
    CTempObjectStream() = default; // As this is a virtual base, the classes below set the object.

    // Cuts the count to what the object still has.
    int32_t available(int32_t count) const {
        return int32_t(std::clamp<int64_t>(m_object->size() - m_position, 0, count));
    }

    shared_ptr<CTempStoreObject> m_object;
    int64_t m_position = 0;
};

class CTempObjectUnbufferedReader : public virtual CTempObjectStream, public virtual IRAInputStream {
public:
    static constexpr CClassID classID{"8643b9bb-544c-8a8e-096a-2fbd4aa12c52"};

    explicit CTempObjectUnbufferedReader(const shared_ptr<CTempStoreObject>& object) { m_object = object; }

    const CClassID& getClassID() const override { return classID; }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory*) override {
        copy = m_object->createReader(false);
        return true;
    }

    uint8_t getByte() override {
        uint8_t byte = 255;
        return read(&byte, 1) == 1 ? byte : 255;
    }
    int32_t read(void* buffer, int32_t count) override {
        if (count < 0)
            return -1;
        count = available(count);
        if (count == 0)
            return 0;
        if (!m_object->read(m_position, buffer, uint32_t(count)))
            return -1;
        m_position += count;
        return count;
    }
    bool isAtEnd() override { return m_position >= m_object->size(); }
    int64_t skip(int64_t count) override {
        if (count < 0)
            return -1;
        count = std::clamp<int64_t>(m_object->size() - m_position, 0, count);
        m_position += count;
        return count;
    }
};

// This reader keeps a copy of the block that it is in. Long reads go around it.
class CTempObjectReader : public CTempObjectUnbufferedReader {
public:
    using CTempObjectUnbufferedReader::CTempObjectUnbufferedReader;

    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory*) override {
        copy = m_object->createReader(true);
        return true;
    }

    void open() override {
        m_position = 0;
        m_buffered = 0;
    }
    void close() override {
        open();
        m_buffer.resize(0);
    }

    uint8_t getByte() override {
        int64_t offset = m_position - m_bufferStart;
        if (offset < 0 || offset >= m_buffered)
            return CTempObjectUnbufferedReader::getByte();
        ++m_position;
        return m_buffer.data()[offset];
    }
    int32_t read(void* buffer, int32_t count) override {
        if (count < 0)
            return -1;
        count = available(count);
        auto* out = static_cast<uint8_t*>(buffer);
        for (int32_t left = count; left;) {
            int64_t offset = m_position - m_bufferStart;
            if (offset >= 0 && offset < m_buffered) {
                auto n = int32_t(std::min<int64_t>(left, m_buffered - offset));
                std::memcpy(out, m_buffer.data() + offset, size_t(n));
                m_position += n;
                out += n;
                left -= n;
            } else if (uint32_t(left) >= m_object->blockSize()) {
                if (!m_object->read(m_position, out, uint32_t(left)))
                    return -1;
                m_position += left;
                break;
            } else if (!fill()) {
                return -1;
            }
        }
        return count;
    }

private:
    bool fill() {
        int64_t blockSize = m_object->blockSize();
        m_bufferStart = m_position - m_position % blockSize;
        m_buffered = std::min(blockSize, m_object->size() - m_bufferStart);
        m_buffer.resize(uint32_t(m_buffered)); // Thousands of small fonts may each keep a reader.
        if (m_object->read(m_bufferStart, m_buffer.data(), uint32_t(m_buffered)))
            return true;
        m_buffered = 0;
        return false;
    }

    CEDLBuffer m_buffer;
    int64_t m_bufferStart = 0;
    int64_t m_buffered = 0; // The buffer holds this many bytes.
};

class CTempObjectWriter : public virtual CTempObjectStream, public virtual IRAOutputStream {
public:
    static constexpr CClassID classID{"13a69723-494c-16bc-16d9-088d06378052"};

    explicit CTempObjectWriter(const shared_ptr<CTempStoreObject>& object) { m_object = object; }

    const CClassID& getClassID() const override { return classID; }

    int32_t write(const void* buffer, int32_t count) override {
        if (count < 0 || (count && (!buffer || !m_object->write(m_position, buffer, uint32_t(count)))))
            return -1;
        m_position += count;
        return count;
    }
    bool flush() override { return true; }
    // The object grows with zeros to reach the position.
    bool seek(int64_t position) override {
        if (position < 0 || (position > m_object->size() && !m_object->write(position, nullptr, 0)))
            return false;
        m_position = position;
        return true;
    }
};

class CTempObjectReaderWriter : public CTempObjectUnbufferedReader,
                                public CTempObjectWriter,
                                public virtual IRAInputOutputStream {
public:
    static constexpr CClassID classID{"2cb2b656-8649-d6c8-4371-4191df5f019c"};

    CTempObjectReaderWriter(const shared_ptr<CTempStoreObject>& object, bool readOnly)
        : CTempObjectUnbufferedReader(object), CTempObjectWriter(object), m_readOnly(readOnly) {}

    const CClassID& getClassID() const override { return classID; }
    // Clones can only read.
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory*) override {
        copy = new CRCObjectSingle<CTempObjectReaderWriter>(m_object, true);
        return true;
    }

    int32_t write(const void* buffer, int32_t count) override {
        return m_readOnly ? -1 : CTempObjectWriter::write(buffer, count);
    }
    bool flush() override { return !m_readOnly; }
    bool seek(int64_t position) override {
        return m_readOnly ? CTempObjectStream::seek(position) : CTempObjectWriter::seek(position);
    }

private:
    bool m_readOnly;
};

} // namespace

shared_ptr<IRAOutputStream> CTempStoreObject::createWriter() {
    return new CRCObjectSingle<CTempObjectWriter>(shared_ptr<CTempStoreObject>(this));
}

shared_ptr<IRAInputStream> CTempStoreObject::createReader(bool buffered) {
    shared_ptr<CTempStoreObject> self(this);
    if (buffered)
        return new CRCObjectSingle<CTempObjectReader>(self);
    return new CRCObjectSingle<CTempObjectUnbufferedReader>(self);
}

shared_ptr<IRAInputOutputStream> CTempStoreObject::createReaderWriter() {
    return new CRCObjectSingle<CTempObjectReaderWriter>(shared_ptr<CTempStoreObject>(this), false);
}

} // namespace DIZ
