// This stream shows a part of another stream, which it reads through a clone.
#include "controller/streams/sourcestream.h"

namespace DIZ {

namespace {

class CSubfileInputStream : public CStrictSourceInputStream {
public:
    CSubfileInputStream(const CSubfileInputStreamParams& params, IEDLClassFactory* factory)
        : m_start(params.offset), m_length(std::min(params.length, INT64_MAX - std::max<int64_t>(params.offset, 0))) {
        if (!params.source || params.offset < 0 || params.length < 0)
            throwError(errBadArguments);
        m_source = cloneInputStreamOrThrow(params.source, factory);
    }
    ~CSubfileInputStream() override { closeQuietly(*m_source); }

    const CClassID& getClassID() const override { return CSubfileInputStreamParams::classID; }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        CSubfileInputStreamParams params;
        params.source = m_source;
        params.offset = m_start;
        params.length = m_length;
        return cloneFromRecord(copy, factory, params);
    }

    void open() override {
        m_source->open();
        if (m_start && !goToStart()) {
            m_source->close();
            throwError(errOpenForRead, "Could not seek to start of subfile");
        }
        m_open = true;
        m_position = 0;
    }
    void close() override {
        m_open = false;
        m_source->close();
    }
    int64_t tell() override { return m_open ? m_position : -1; }

    int32_t read(void* buffer, int32_t count) override {
        if (!m_open || count < 0)
            return -1;
        count = int32_t(std::min<int64_t>(count, m_length - m_position));
        if (count == 0)
            return 0;
        int32_t n = m_source->read(buffer, count);
        if (n > 0)
            m_position += n;
        return n;
    }
    bool isAtEnd() override { return m_position == m_length; }

protected:
    virtual bool goToStart() { return m_source->skip(m_start) == m_start; }

    int64_t m_start;
    int64_t m_length;
    int64_t m_position = 0; // The position counts from the start of the part.
    bool m_open = false;
};

class CRASubfileInputStream : public CSubfileInputStream, public virtual IRAInputStream {
public:
    CRASubfileInputStream(const CSubfileInputStreamParams& params, IEDLClassFactory* factory)
        : CSubfileInputStream(params, factory), m_raSource(dynamicCast<IRAInputStream>(m_source)) {
        if (!m_raSource)
            throwError(errBadArguments);
    }

    int64_t skip(int64_t count) override {
        count = std::clamp<int64_t>(count, 0, m_length - m_position);
        return seek(m_position + count) ? count : -1;
    }
    int64_t getLength() override { return m_length; }
    // After a failure of the source the stream must be opened again.
    bool seek(int64_t position) override {
        if (!m_open || position < 0 || position > m_length)
            return false;
        m_open = m_raSource->seek(m_start + position);
        if (m_open)
            m_position = position;
        return m_open;
    }

private:
    bool goToStart() override { return m_raSource->seek(m_start); }

    shared_ptr<IRAInputStream> m_raSource; // This is m_source once more.
};

} // namespace

shared_ptr<IEDLObject> CSubfileInputStreamParams::create(CClassParams* params, IEDLClassFactory* factory) {
    const auto& given = paramsAs<CSubfileInputStreamParams>(params);
    if (dynamicCast<IRAInputStream>(given.source))
        return new CRCObjectSingle<CRASubfileInputStream>(given, factory);
    if (given.length == 0)
        throwError(errBadArguments);
    return new CRCObjectSingle<CSubfileInputStream>(given, factory);
}

shared_ptr<IInputStream> IInputStream::createSubfile(IEDLClassFactory* factory, const shared_ptr<IInputStream>& source,
                                                     int64_t offset, int64_t length) {
    if (!factory || !source || offset < 0 || length < 0)
        throwError(errBadArguments);
    CSubfileInputStreamParams params;
    params.source = source;
    params.offset = offset;
    params.length = length;
    return makeStreamOrThrow<IInputStream>(factory, params, "Failed to allocate Subfile stream");
}

} // namespace DIZ
