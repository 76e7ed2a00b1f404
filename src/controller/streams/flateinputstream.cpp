// Decodes deflate data straight into the caller's memory.
#include "controller/streams/flateinputstream.h"

#include "controller/hostservices.h"
#include "controller/losses.h"
#include "controller/values/edlbuffer.h"
#include "controller/streams/sourcestream.h"
#include "platform/inflate.h"

#include <cstring>
#include <exception>
#include <isa-l/igzip_lib.h>
#include <memory>
#include <zlib.h>

namespace DIZ {

namespace {

// Some writers state wrong checksums, so the data are delivered all the same.
constexpr CLossKind lossChecksum{"Compressed data has a wrong checksum; parts of it may be damaged", nullptr};

// Decodes zlib data ahead, piece by piece. It is several times as quick as zlib, above all where colours repeat.
class CQuickInflater {
public:
    explicit CQuickInflater(IInputStream& source) : m_source(source) { std::memset(m_window, 0, historySize); }

    // Returns how many bytes there were, which is less than asked for only at the end. Afterwards hasEnded is exact.
    int32_t read(uint8_t* buffer, int32_t count) {
        int32_t delivered = 0;
        while (decodeAhead() && delivered < count) {
            const auto size = std::min<ptrdiff_t>(count - delivered, m_end - m_next);
            std::memcpy(buffer + delivered, m_next, size_t(size));
            m_next += size;
            delivered += int32_t(size);
        }
        return delivered;
    }
    bool hasEnded() const { return m_next == m_end && m_ended; }
    bool isComplete() const { return m_inflater.has_all_data(); }
    [[noreturn]] void throwError() const {
        if (m_sourceError)
            std::rethrow_exception(m_sourceError);
        DIZ::throwError(errDeflate);
    }

private:
    static constexpr size_t historySize = platform::inflater::history, pieceSize = 32768;

    // Returns false when no bytes are left.
    bool decodeAhead() {
        while (m_next == m_end && !m_ended) {
            if (m_end == m_limit) {
                std::memmove(m_window, m_end - historySize, historySize);
                m_next = m_end = m_window + historySize;
            }
            if (m_in == m_inEnd && !m_sourceEnded)
                m_sourceEnded = !fetchInput();
            const uint8_t* const decoded = m_end;
            const auto result = m_inflater.run(m_in, m_inEnd, m_end, m_limit);
            m_checksum = isal_adler32(m_checksum, decoded, uint64_t(m_end - decoded));
            m_ended = result == platform::inflater::result::done || result == platform::inflater::result::bad ||
                      (result == platform::inflater::result::needs_input && m_sourceEnded);
            if (m_ended && !m_inflater.has_checksum(m_checksum))
                reportLoss(lossChecksum);
        }
        return m_next != m_end;
    }
    // What was decoded before an error of the source is delivered first.
    bool fetchInput() {
        try {
            const int32_t arrived = m_source.isAtEnd() ? 0 : m_source.read(m_input, sizeof m_input);
            if (arrived < 0)
                DIZ::throwError(errRead);
            m_in = m_input;
            m_inEnd = m_input + arrived;
            return arrived > 0;
        } catch (...) {
            m_sourceError = std::current_exception();
            return false;
        }
    }

    IInputStream& m_source;
    platform::inflater m_inflater{true};
    uint32_t m_checksum = 1;
    std::exception_ptr m_sourceError;
    bool m_sourceEnded = false, m_ended = false;
    uint8_t m_input[4096];
    const uint8_t *m_in = m_input, *m_inEnd = m_input;
    uint8_t m_window[historySize + pieceSize + 16]; // The decoder may write up to 16 bytes too many.
    uint8_t* const m_limit = m_window + historySize + pieceSize;
    uint8_t *m_next = m_window + historySize, *m_end = m_next; // These bytes are decoded, but not read yet.
};

class CFlateInputStream : public CSourceInputStream {
public:
    CFlateInputStream(const CFlateInputStreamParams& params, IEDLClassFactory* factory) : m_params(params) {
        m_params.source.reset(); // A clone is read, so that the caller's stream stays where it is.
        m_source = cloneInputStream(params.source, factory);
    }
    ~CFlateInputStream() override { endInflater(); }

    const CClassID& getClassID() const override { return CFlateInputStreamParams::classID; }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        CFlateInputStreamParams params = m_params;
        params.source = m_source;
        return cloneFromRecord(copy, factory, params);
    }

    shared_ptr<IInputStream> getZlibSource(IEDLClassFactory* factory) const {
        return m_params.raw || m_params.startOffset > 0 ? nullptr : cloneInputStream(m_source, factory);
    }

    void open() override {
        if (!m_source)
            throwError(errOpenForRead, "Flate input stream has no source stream");
        if (m_inflating)
            throwError(errOpenForRead, "Internal Error: Stream already open");
        m_source->open();
        if (m_params.startOffset > 0 && m_source->skip(m_params.startOffset) != m_params.startOffset) {
            m_source->close();
            throwError(errOpenForRead, "Failed to seek to start of flate input stream");
        }
        m_atEnd = m_failed = false;
        m_next = m_last = 0;
        m_position = 0;
        // The debug callback hears what zlib says.
        if (m_params.ignoreChecksum && !m_params.raw && !hasDebugCallback()) {
            m_quick = std::make_unique<CQuickInflater>(*m_source);
            m_inflating = true;
            return;
        }
        m_inflater = {};
        if (inflateInit2(&m_inflater, m_params.raw ? -MAX_WBITS : MAX_WBITS) != Z_OK) {
            m_source->close();
            throwError(errOutOfMemory, "Failed to create flate context");
        }
        m_inflating = true;
        m_input.resize(4096);
    }
    void close() override {
        if (!m_inflating)
            return;
        endInflater();
        m_atEnd = false;
        m_next = m_last = 0;
        m_position = -1;
        m_source->close();
    }
    int64_t tell() override { return m_position; }

    // Single bytes come from a piece that was decoded ahead.
    uint8_t getByte() override {
        if (m_next == m_last) {
            m_next = m_last = 0; // Decoding may throw, and then nothing is left.
            m_last = std::max(inflateTo(m_ahead, sizeof m_ahead), 0);
            if (!m_last)
                return 0;
        }
        ++m_position;
        return m_ahead[m_next++];
    }
    int32_t read(void* buffer, int32_t count) override {
        if (!m_inflating || count < 0)
            return -1;
        if (count == 0)
            return 0;
        int32_t ahead = std::min(count, m_last - m_next);
        std::memcpy(buffer, m_ahead + m_next, size_t(ahead));
        m_next += ahead;
        m_position += ahead;
        if (ahead == count)
            return count;
        int32_t inflated = ahead && m_failed ? 0 : inflateTo(static_cast<uint8_t*>(buffer) + ahead, count - ahead);
        if (inflated < 0)
            return -1;
        m_position += inflated;
        return ahead + inflated;
    }
    bool isAtEnd() override { return m_atEnd && m_next == m_last; }

private:
    // What can be decoded of damaged data is delivered; the next call throws.
    int32_t inflateTo(uint8_t* buffer, int32_t count) {
        if (m_atEnd || !m_inflating)
            return 0;
        if (m_quick)
            return inflateQuicklyTo(buffer, count);
        if (m_failed)
            throwError(errDeflate);
        m_inflater.next_out = buffer;
        m_inflater.avail_out = uInt(count);
        int status;
        do {
            if (m_inflater.avail_in == 0 && !m_source->isAtEnd()) {
                int32_t arrived = m_source->read(m_input.data(), int32_t(m_input.length()));
                if (arrived < 0)
                    return -1;
                m_inflater.next_in = m_input.data();
                m_inflater.avail_in = uInt(arrived);
            }
            status = inflate(&m_inflater, Z_SYNC_FLUSH);
            if (status == Z_DATA_ERROR && m_params.ignoreChecksum && isChecksumMismatch()) {
                dizDebugMessage("DIZ::CFlateInputStream::read", "Ignoring checksum mismatch in flate data!");
                reportLoss(lossChecksum);
                status = Z_STREAM_END;
            }
            if (status == Z_BUF_ERROR && m_params.ignoreChecksum && lacksOnlyChecksum())
                status = Z_STREAM_END;
        } while (status == Z_OK && m_inflater.avail_out);
        if (status == Z_MEM_ERROR)
            throwError(errOutOfMemory);
        m_atEnd = status == Z_STREAM_END;
        m_failed = status != Z_OK && !m_atEnd; // Z_BUF_ERROR means that the source ended before the data did.
        int32_t delivered = count - int32_t(m_inflater.avail_out);
        if (m_failed && !delivered)
            throwError(errDeflate);
        return delivered;
    }
    int32_t inflateQuicklyTo(uint8_t* buffer, int32_t count) {
        const int32_t delivered = m_quick->read(buffer, count);
        m_atEnd = m_quick->hasEnded() && m_quick->isComplete();
        m_failed = m_quick->hasEnded() && !m_atEnd;
        if (m_failed && !delivered)
            m_quick->throwError();
        return delivered;
    }
    // All data has been delivered when zlib compares the sums, and nothing but its message tells this error from
    // others.
    bool isChecksumMismatch() const {
        return m_inflater.msg && std::string_view(m_inflater.msg) == "incorrect data check";
    }
    // Some files lose the last bytes of a stream. Zlib is offered four more: it takes them for the checksum only when
    // all data is there, and without room for output it can't take them for anything else.
    bool lacksOnlyChecksum() {
        Bytef checksum[4] = {};
        const uInt room = std::exchange(m_inflater.avail_out, 0);
        m_inflater.next_in = checksum;
        m_inflater.avail_in = sizeof checksum;
        const int status = m_params.raw ? Z_BUF_ERROR : inflate(&m_inflater, Z_SYNC_FLUSH);
        m_inflater.avail_in = 0;
        m_inflater.avail_out = room;
        return status == Z_STREAM_END || (status == Z_DATA_ERROR && isChecksumMismatch());
    }
    void endInflater() {
        if (m_inflating && !m_quick)
            inflateEnd(&m_inflater);
        m_quick.reset();
        m_inflating = false;
        m_input.resize(0);
    }

    CFlateInputStreamParams m_params;
    z_stream m_inflater = {};
    std::unique_ptr<CQuickInflater> m_quick; // null: zlib decodes
    bool m_inflating = false;                // The stream is open.
    bool m_atEnd = false;                    // The data has ended, but some may wait in m_ahead.
    bool m_failed = false;                   // What follows is damaged.
    CEDLBuffer m_input;
    uint8_t m_ahead[512];
    int32_t m_next = 0, m_last = 0; // These bytes of m_ahead are left.
    int64_t m_position = -1;        // -1 while closed
};

} // namespace

shared_ptr<IEDLObject> CFlateInputStreamParams::create(CClassParams* params, IEDLClassFactory* factory) {
    return new CRCObjectSingle<CFlateInputStream>(paramsAs<CFlateInputStreamParams>(params), factory);
}

shared_ptr<IInputStream> IInputStream::createFlateDecoder(IEDLClassFactory* factory,
                                                          const shared_ptr<IInputStream>& source, bool raw) {
    CFlateInputStreamParams params;
    params.source = source;
    params.raw = raw;
    params.ignoreChecksum = true;
    return makeStreamOrThrow<IInputStream>(factory, params, "Failed to allocate input stream");
}

shared_ptr<IInputStream> getZlibSource(const shared_ptr<IInputStream>& stream, IEDLClassFactory* factory) {
    const auto* decoder = dynamic_cast<const CFlateInputStream*>(stream.get());
    return decoder ? decoder->getZlibSource(factory) : nullptr;
}

} // namespace DIZ
