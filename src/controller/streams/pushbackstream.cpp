// Streams that take bytes back, so that a parser can look ahead and retreat.
#include "controller/streams/sourcestream.h"

#include <vector>

namespace DIZ {

namespace {

// Opening and closing go to the source and leave pushed-back bytes alone.
class CPushbackInputStream : public CStrictSourceInputStream, public virtual IInputPushbackStream {
public:
    CPushbackInputStream(const CPushbackInputStreamParams& params, IEDLClassFactory* factory) {
        if (!params.source)
            throwError(errBadArguments);
        // Without cloneSource, the caller's own stream is read, so its position moves along, and
        // the destructor closes it.
        m_source = params.cloneSource ? cloneInputStream(params.source, factory) : params.source;
        if (!m_source)
            throwError(errUndefined);
    }
    ~CPushbackInputStream() override { closeQuietly(*m_source); }

    const CClassID& getClassID() const override { return CPushbackInputStreamParams::classID; }
    // The copy asks for a clone of the source and starts without the bytes pushed back here.
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        CPushbackInputStreamParams params;
        params.source = m_source;
        params.cloneSource = true;
        return cloneFromRecord(copy, factory, params);
    }

    void open() override { m_source->open(); }
    void close() override { m_source->close(); }
    // With the source at 10 and three bytes pushed back, this is 7. The floor keeps a source that
    // answers -1 from giving -4.
    int64_t tell() override { return std::max<int64_t>(m_source->tell() - int64_t(m_pushedBack.size()), -1); }

    // Gives the whole count unless the source ends or fails.
    int32_t read(void* buffer, int32_t count) override {
        if (count < 0 || !buffer)
            return -1;
        auto* out = static_cast<uint8_t*>(buffer);
        int32_t delivered = 0;
        for (; delivered < count && !m_pushedBack.empty(); ++delivered) {
            out[delivered] = m_pushedBack.back();
            m_pushedBack.pop_back();
        }
        // A source may give less than was asked for, so only 0 counts as its end.
        while (delivered < count) {
            int32_t n = m_source->read(out + delivered, count - delivered);
            if (n < 0)
                return -1;
            if (n == 0)
                break;
            delivered += n;
        }
        return delivered;
    }
    bool isAtEnd() override { return m_pushedBack.empty() && m_source->isAtEnd(); }
    int64_t skip(int64_t count) override {
        if (count <= 0)
            return 0;
        // Pushed-back bytes come first and are cut from the end, where the next ones lie. With
        // three of them, a skip of 5 drops these and passes 2 on to the source.
        auto dropped = std::min(count, int64_t(m_pushedBack.size()));
        m_pushedBack.resize(m_pushedBack.size() - size_t(dropped));
        if (dropped == count)
            return count;
        int64_t skipped = m_source->skip(count - dropped);
        return skipped < 0 ? -1 : dropped + skipped;
    }

    // Refuses more bytes than there is room for before the position.
    bool pushBack(const void* bytes, int32_t count) override {
        // At position 2, three bytes are refused. A position of -1 refuses even a count of 0. The
        // bytes aren't compared with what was read.
        if (!bytes || count < 0 || count > tell())
            return false;
        const auto* first = static_cast<const uint8_t*>(bytes);
        // The bytes go in reversed: A, B is stored as B, A, and pop_back() gives A first. Bytes
        // pushed back later are thus read before earlier ones.
        m_pushedBack.insert(m_pushedBack.end(), std::reverse_iterator(first + count), std::reverse_iterator(first));
        return true;
    }
    bool pushBackByte(uint8_t byte) override { return pushBack(&byte, 1); }

protected:
    std::vector<uint8_t> m_pushedBack; // The last byte is read first.
};

class CRAPushbackInputStream : public CPushbackInputStream, public virtual IRAInputPushbackStream {
public:
    // The cast takes m_source, which the base has already set, so a clone must offer random access
    // too.
    CRAPushbackInputStream(const CPushbackInputStreamParams& params, IEDLClassFactory* factory)
        : CPushbackInputStream(params, factory), m_raSource(dynamicCast<IRAInputStream>(m_source)) {
        if (!m_raSource)
            throwError(errBadArguments);
    }

    int64_t getLength() override { return m_raSource->getLength(); }
    bool seek(int64_t position) override {
        // These bytes belong to the old position. Left in place, they would be read ahead of the
        // data at the new one and falsify tell().
        m_pushedBack.clear();
        return m_raSource->seek(position);
    }

private:
    shared_ptr<IRAInputStream> m_raSource; // This is m_source once more.
};

} // namespace

shared_ptr<IEDLObject> CPushbackInputStreamParams::create(CClassParams* params, IEDLClassFactory* factory) {
    const auto& given = paramsAs<CPushbackInputStreamParams>(params);
    // The given source decides the class, so only one with random access yields a stream that can
    // seek.
    if (dynamicCast<IRAInputStream>(given.source))
        return new CRCObjectSingle<CRAPushbackInputStream>(given, factory);
    return new CRCObjectSingle<CPushbackInputStream>(given, factory);
}

shared_ptr<IInputPushbackStream>
IInputStream::createPushback(IEDLClassFactory* factory, const shared_ptr<IInputStream>& source, bool cloneSource) {
    CPushbackInputStreamParams params;
    params.source = source;
    params.cloneSource = cloneSource;
    return makeStreamOrThrow<IInputPushbackStream>(factory, params, "Failed to allocate pushback stream");
}

} // namespace DIZ
