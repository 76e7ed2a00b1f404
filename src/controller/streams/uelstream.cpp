// This stream delivers one job of a print stream: the source up to the Universal Exit Language sequence. The sequence
// is taken from the source but not delivered. No byte behind it is taken, so whoever reads on starts there.
#include "controller/streams/sourcestream.h"

#include <cstring>

namespace DIZ {

namespace {

constexpr char sequence[] = "\x1b%-12345X";
constexpr int sequenceLength = sizeof sequence - 1;

class CUelInputStream : public CStrictSourceInputStream {
public:
    explicit CUelInputStream(const CUelInputStreamParams& params) {
        if (!params.source)
            throwError(errBadArguments);
        m_source = params.source;
        m_seekable = dynamic_cast<IRAStream*>(m_source.get());
    }

    const CClassID& getClassID() const override { return CUelInputStreamParams::classID; }

    // The source is open already and stays so. Once the sequence was found, this stream is at its end for good.
    void open() override { m_open = true; }
    void close() override { m_open = false; }
    int64_t tell() override { return m_open ? m_position : -1; }

    int32_t read(void* buffer, int32_t count) override {
        if (!m_open || count < 0 || !buffer)
            return -1;
        auto* out = static_cast<uint8_t*>(buffer);
        int32_t delivered = 0;
        while (delivered < count) {
            int32_t n = readChunk(out + delivered, count - delivered);
            if (n < 0)
                return -1;
            if (n == 0)
                break;
            delivered += n;
        }
        m_position += delivered;
        return delivered;
    }
    bool isAtEnd() override {
        if (!m_open || m_heldCount)
            return false;
        return m_matched ? m_matched == sequenceLength : m_source->isAtEnd();
    }

private:
    // Delivers some bytes, at least one unless the data ends.
    int32_t readChunk(uint8_t* out, int32_t count) {
        while (true) {
            if (m_heldCount)
                return takeHeld(out, count);
            if (m_matched == sequenceLength)
                return 0;
            if (m_matched) {
                if (!continueMatch())
                    return -1;
                continue;
            }
            int32_t n = readAndScan(out, count);
            if (n || !m_matched)
                return n;
        }
    }

    int32_t takeHeld(uint8_t* out, int32_t count) {
        int32_t n = std::min(count, m_heldCount);
        std::memcpy(out, m_held, size_t(n));
        m_heldCount -= n;
        std::memmove(m_held, m_held + n, size_t(m_heldCount));
        return n;
    }

    // Reads one more byte of what may be the sequence. If it isn't, its bytes are data, and are held for delivery.
    bool continueMatch() {
        uint8_t byte;
        int32_t n = m_source->read(&byte, 1);
        if (n < 0)
            return false;
        if (n == 1 && byte == uint8_t(sequence[m_matched])) {
            ++m_matched;
            return true;
        }
        std::memcpy(m_held, sequence, size_t(m_matched));
        m_heldCount = m_matched;
        m_matched = 0;
        if (n == 1 && byte == uint8_t(sequence[0]))
            m_matched = 1;
        else if (n == 1)
            m_held[m_heldCount++] = byte;
        return true;
    }

    // Reads data from the source up to what may be the sequence. A source that can't go back is asked for no more than
    // the sequence's length, so that nothing behind it is taken.
    int32_t readAndScan(uint8_t* out, int32_t count) {
        int32_t n = m_source->read(out, m_seekable ? count : std::min(count, sequenceLength));
        for (int32_t i = 0; i < n; ++i) {
            const void* escape = std::memchr(out + i, sequence[0], size_t(n - i));
            if (!escape)
                break;
            i = int32_t(static_cast<const uint8_t*>(escape) - out);
            int32_t length = std::min(n - i, sequenceLength);
            if (std::memcmp(escape, sequence, size_t(length)))
                continue;
            m_matched = length;
            int32_t tooMany = n - i - length;
            if (tooMany && !dynamic_cast<IRAStream&>(*m_source).seek(m_source->tell() - tooMany))
                return -1;
            return i;
        }
        return n;
    }

    bool m_open = false;
    bool m_seekable;
    // This many bytes of the sequence were taken and not delivered. Once all of them were, the job has ended.
    int32_t m_matched = 0;
    int32_t m_heldCount = 0;
    uint8_t m_held[sequenceLength]; // These bytes are delivered before the source is read again.
    int64_t m_position = 0;
};

} // namespace

shared_ptr<IEDLObject> CUelInputStreamParams::create(CClassParams* params, IEDLClassFactory*) {
    return new CRCObjectSingle<CUelInputStream>(paramsAs<CUelInputStreamParams>(params));
}

shared_ptr<IInputStream> IInputStream::createUelFilter(IEDLClassFactory* factory,
                                                       const shared_ptr<IInputStream>& source) {
    CUelInputStreamParams params;
    params.source = source;
    return makeStreamOrThrow<IInputStream>(factory, params, "Failed to allocate UEL stream");
}

} // namespace DIZ
