// This stream delivers the PostScript of an EPS file. A binary header at its start tells where the PostScript lies
// beside the previews; without that header the whole file is PostScript.
#include "controller/values/byteorder.h"
#include "controller/streams/sourcestream.h"

#include <cstring>

namespace DIZ {

namespace {

constexpr uint8_t magic[4] = {0xC5, 0xD0, 0xD3, 0xC6};
constexpr int64_t unknownLength = INT64_MAX;

class CEpsPreviewInputStream : public CSourceFilterStream {
public:
    explicit CEpsPreviewInputStream(const CEpsPreviewInputStreamParams& params)
        : CSourceFilterStream(params.source, params.openSource) {}

    const CClassID& getClassID() const override { return CEpsPreviewInputStreamParams::classID; }

    void open() override {
        openSource();
        try {
            findPostScript();
        } catch (...) {
            if (m_openSource)
                closeQuietly(*m_source);
            throw;
        }
        m_open = true;
    }
    void close() override { closeSource("Attempting to close EPS input stream that hasn't been opened"); }
    int64_t tell() override { return m_open ? m_position : -1; }

    int32_t read(void* buffer, int32_t count) override {
        if (!m_open || count < 0)
            return -1;
        count = int32_t(std::min<int64_t>(count, m_length - m_position));
        if (count <= 0)
            return 0;
        // Somebody else may have moved the source.
        if (!buffer || m_source->tell() != sourcePosition())
            return -1;
        int32_t ahead = std::min(count, m_lookaheadCount);
        if (ahead) {
            std::memcpy(buffer, m_lookahead + m_position, size_t(ahead));
            m_lookaheadCount -= ahead;
            m_position += ahead;
        }
        int32_t n = 0;
        if (ahead < count) {
            n = m_source->read(static_cast<uint8_t*>(buffer) + ahead, count - ahead);
            if (n < 0)
                return -1;
            m_position += n;
        }
        if (m_lookaheadCount == 0 && ((n == 0 && ahead < count) || m_source->isAtEnd()))
            m_length = m_position;
        else if (m_position == m_length && !finishSource())
            return -1;
        return ahead + n;
    }
    bool isAtEnd() override { return m_open && m_position == m_length; }

protected:
    void findPostScript() {
        m_base = m_openSource ? 0 : m_source->tell();
        m_lookaheadCount = 0;
        while (m_lookaheadCount < int32_t(sizeof magic)) {
            int32_t n = m_source->read(m_lookahead + m_lookaheadCount, int32_t(sizeof magic) - m_lookaheadCount);
            if (n < 0)
                throwError(errOpenForRead, "Error looking for EPS preview header");
            if (n == 0)
                break;
            m_lookaheadCount += n;
        }
        m_position = m_offset = 0;
        if (m_lookaheadCount < int32_t(sizeof magic)) {
            m_length = m_lookaheadCount;
        } else if (std::memcmp(m_lookahead, magic, sizeof magic)) {
            m_length = remainingLength();
        } else {
            uint8_t place[8];
            m_source->completeReadOrThrow(place, sizeof place);
            m_offset = dizReadUInt32(place, dizLittleEndian);
            m_length = dizReadUInt32(place + 4, dizLittleEndian);
            m_lookaheadCount = 0;
            int64_t headerRead = int64_t(sizeof magic + sizeof place);
            if (m_offset < headerRead || !skipSource(m_offset - headerRead))
                throwError(errIO, "Could not seek to start of PostScript data");
        }
    }

    // Returns the position at which the source must stand for the next read.
    int64_t sourcePosition() const { return m_base + m_offset + m_position + m_lookaheadCount; }

    virtual bool skipSource(int64_t count) { return m_source->skip(count) == count; }
    // Takes the source to its end, past the previews: it may be a connection whose sender waits for that.
    virtual bool finishSource() {
        uint8_t rest[4096];
        int32_t n;
        do
            n = m_source->read(rest, sizeof rest);
        while (n > 0);
        return n == 0; // Some sources end without ever saying that they are at their end.
    }
    // Returns the length of a file without a header.
    virtual int64_t remainingLength() { return unknownLength; }

    int64_t m_position = 0; // The position counts from the start of the PostScript.
    int64_t m_length = 0;   // The PostScript is this long; unknownLength until the source ends.
    int64_t m_offset = 0;   // The PostScript lies this far behind the base.
    int64_t m_base = 0;     // The file begins at this position of the source.
    // The bytes that were no header. They are delivered first.
    uint8_t m_lookahead[sizeof magic];
    int32_t m_lookaheadCount = 0;
};

class CRAEpsPreviewInputStream : public CEpsPreviewInputStream, public virtual IRAInputStream {
public:
    explicit CRAEpsPreviewInputStream(const CEpsPreviewInputStreamParams& params)
        : CEpsPreviewInputStream(params), m_raSource(dynamicCast<IRAInputStream>(m_source)) {
        if (!m_raSource)
            throwError(errIO, "EPS input stream isn't random access");
    }

    int64_t getLength() override { return m_open ? m_length : -1; }
    bool seek(int64_t position) override {
        if (!m_open || position < 0 || position > m_length || m_base + m_offset + position > m_raSource->getLength())
            return false;
        if (position != m_position) {
            m_lookaheadCount = 0;
            m_position = position;
        }
        return m_position == m_length ? finishSource() : m_raSource->seek(sourcePosition());
    }

private:
    bool skipSource(int64_t count) override { return m_raSource->seek(m_raSource->tell() + count); }
    bool finishSource() override { return m_raSource->seek(m_raSource->getLength()); }
    int64_t remainingLength() override { return m_raSource->getLength() - m_base; }

    shared_ptr<IRAInputStream> m_raSource; // This is m_source once more.
};

} // namespace

shared_ptr<IEDLObject> CEpsPreviewInputStreamParams::create(CClassParams* params, IEDLClassFactory*) {
    const auto& given = paramsAs<CEpsPreviewInputStreamParams>(params);
    if (dynamicCast<IRAInputStream>(given.source))
        return new CRCObjectSingle<CRAEpsPreviewInputStream>(given);
    return new CRCObjectSingle<CEpsPreviewInputStream>(given);
}

shared_ptr<IInputStream> IInputStream::createEpsPreviewStream(IEDLClassFactory* factory,
                                                              const shared_ptr<IInputStream>& source, bool openSource) {
    CEpsPreviewInputStreamParams params;
    params.source = source;
    params.openSource = openSource;
    return makeStreamOrThrow<IInputStream>(factory, params, "Failed to allocate EPS preview stream");
}

} // namespace DIZ
