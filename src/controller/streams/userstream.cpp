// Streams over functions of the host. They are usable from the start; opening only checks.
#include "controller/streams/sourcestream.h"

namespace DIZ {

namespace {

// Every read becomes one call of the host, with nothing buffered in between. The stream itself
// only counts the delivered bytes and remembers that the host has announced the end.
class CInputUserStream : public virtual IInputStream {
public:
    explicit CInputUserStream(const CUserStreamReadParams& params)
        : m_callback(params.callback), m_context(params.context) {}

    const CClassID& getClassID() const override { return CUserStreamReadParams::classID; }
    // The host delivers its data only once, so a clone is the same stream.
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory*) override {
        // Both holders share one position: what one of them reads is gone for the other.
        copy = this;
        return true;
    }

    // Only the callback decides this, so reading works before open and after close as well.
    bool isOpen() override { return m_callback; }
    void open() override {
        if (!isOpen())
            throwError(errOpenForRead, "Input User Stream is not valid");
    }
    void close() override {}
    int64_t tell() override { return m_delivered; }

    // Once the end was announced, the host isn't called again. If it delivers 10 of 100 bytes and
    // sets the end flag, this read returns 10 and the next one returns 0 at once.
    int32_t read(void* buffer, int32_t count) override {
        if (m_atEnd)
            return 0;
        if (!m_callback || count < 0)
            return -1;
        // These start at zero, so a host that leaves them alone has delivered nothing and
        // announced no end.
        uint32_t bytesRead = 0;
        int32_t atEnd = 0;
        // Any result but zero means failure. A count above what was asked for is also treated as
        // failure, because the caller's buffer can't hold so much. In both cases the position and
        // the end flag stay unchanged.
        if (m_callback(m_context, buffer, uint32_t(count), &bytesRead, &atEnd) || bytesRead > uint32_t(count))
            return -1;
        m_delivered += bytesRead;
        m_atEnd = atEnd;
        return int32_t(bytesRead);
    }
    // The end is known only after a read has announced it. An empty source isn't at its end until
    // it was read once.
    bool isAtEnd() override { return m_atEnd; }

private:
    ReadCallback m_callback;
    void* m_context;
    int64_t m_delivered = 0;
    bool m_atEnd = false;
};

// The host gets the position with every call, so it need not remember where this stream stands.
// The stream keeps the position itself, and seeking doesn't involve the host.
class CRAInputUserStream : public virtual IRAInputStream {
public:
    explicit CRAInputUserStream(const CRAUserStreamReadParams& params) : m_params(params) {}

    const CClassID& getClassID() const override { return CRAUserStreamReadParams::classID; }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        // The clone is made from the record alone; the current position is not passed on.
        return cloneFromRecord(copy, factory, m_params);
    }

    // A negative length makes the stream invalid. A length of zero is fine, and such a stream is
    // at its end from the start.
    bool isOpen() override { return m_params.callback && m_params.length >= 0; }
    void open() override {
        m_position = 0;
        if (!isOpen())
            throwError(errOpenForRead, "Input User Stream is not valid");
    }
    void close() override {}
    int64_t tell() override { return isOpen() ? m_position : -1; }

    int32_t read(void* buffer, int32_t count) override {
        if (!isOpen() || count < 0)
            return -1;
        // The position is never above the length, so the rest can't be negative. With length 100,
        // position 90 and count 30, ten bytes are asked for.
        count = int32_t(std::min<int64_t>(count, m_params.length - m_position));
        if (count == 0)
            return 0;
        // The callback reports no count, so success means that it has filled the whole range.
        // After a failure the position stays, and the same place can be read again.
        if (m_params.callback(m_params.context, buffer, m_position, uint32_t(count)))
            return -1;
        m_position += count;
        return count;
    }
    bool isAtEnd() override { return m_position == m_params.length; }
    int64_t skip(int64_t count) override {
        if (!isOpen())
            return -1;
        // A negative count skips nothing, and a large one stops at the end. The result tells how
        // far the position really moved.
        count = std::clamp<int64_t>(count, 0, m_params.length - m_position);
        m_position += count;
        return count;
    }
    int64_t getLength() override { return isOpen() ? m_params.length : -1; }
    bool seek(int64_t position) override {
        // The length itself is a valid position, the end. Refusing everything beyond it keeps the
        // range that read and skip rely on for their subtraction.
        if (!isOpen() || position < 0 || position > m_params.length)
            return false;
        m_position = position;
        return true;
    }

private:
    CRAUserStreamReadParams m_params;
    int64_t m_position = 0; // It runs from 0 to the length.
};

// Each write goes to the host at once and as a whole. The host can't report a partial write, so
// the count grows by the full amount or, on failure, not at all.
class COutputUserStream : public virtual IOutputStream {
public:
    explicit COutputUserStream(const CUserStreamWriteParams& params)
        : m_callback(params.callback), m_context(params.context) {}

    const CClassID& getClassID() const override { return CUserStreamWriteParams::classID; }

    bool isOpen() override { return m_callback; }
    void open() override {
        if (!isOpen())
            throwError(errOpenForWrite, "Output User Stream is not valid");
    }
    void close() override {}
    int64_t tell() override { return m_written; }

    int32_t write(const void* buffer, int32_t count) override {
        if (!m_callback || count < 0 || m_callback(m_context, buffer, uint32_t(count)))
            return -1;
        m_written += count;
        return count;
    }
    // Nothing is held back here, so there is nothing to pass on.
    bool flush() override { return true; }

private:
    WriteCallback m_callback;
    void* m_context;
    int64_t m_written = 0;
};

} // namespace

// A missing callback isn't refused here. The stream is made, but it counts as closed, and open
// throws.
shared_ptr<IEDLObject> CUserStreamReadParams::create(CClassParams* params, IEDLClassFactory*) {
    return new CRCObjectSingle<CInputUserStream>(paramsAs<CUserStreamReadParams>(params));
}

shared_ptr<IEDLObject> CRAUserStreamReadParams::create(CClassParams* params, IEDLClassFactory*) {
    return new CRCObjectSingle<CRAInputUserStream>(paramsAs<CRAUserStreamReadParams>(params));
}

shared_ptr<IEDLObject> CUserStreamWriteParams::create(CClassParams* params, IEDLClassFactory*) {
    return new CRCObjectSingle<COutputUserStream>(paramsAs<CUserStreamWriteParams>(params));
}

// The context may be null and reaches the callback unchanged. Only the pointer is kept, so what it
// points to must live as long as the callback uses it through this stream.
shared_ptr<IInputStream> IInputStream::createFromCallback(IEDLClassFactory* factory, ReadCallback read, void* context) {
    if (!factory || !read)
        throwError(errBadArguments);
    CUserStreamReadParams params;
    params.callback = read;
    params.context = context;
    return makeStreamOrThrow<IInputStream>(factory, params, "Failed to allocate input stream");
}

shared_ptr<IOutputStream> IOutputStream::createFromCallback(IEDLClassFactory* factory, WriteCallback write,
                                                            void* context) {
    // The callback is checked here, so the caller hears of a missing one now and not when the
    // stream is opened.
    if (!factory || !write)
        throwError(errBadArguments);
    CUserStreamWriteParams params;
    params.callback = write;
    params.context = context;
    return makeStreamOrThrow<IOutputStream>(factory, params, "Failed to allocate output stream");
}

} // namespace DIZ
