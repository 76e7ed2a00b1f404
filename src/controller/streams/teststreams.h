// What the tests of streams share: a factory, data, and a source without random access.
#pragma once

#include "controller/streams/streamclasses.h"
#include "controller/testerrors.h"

#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <random>

namespace DIZ {

// The meta factory is made once before the first test of a suite and dropped after the last.
// Streams made through it should not outlive the suite.
class StreamTest : public testing::Test {
protected:
    static void SetUpTestSuite() { metaFactory = createMetaFactory(); }
    static void TearDownTestSuite() { metaFactory.reset(); }
    static inline std::unique_ptr<IEDLMetaFactory> metaFactory;
    // This runs for each test, when its fixture object is built. That is after SetUpTestSuite, so
    // the meta factory exists by then. The pointer isn't owned here.
    IEDLClassFactory* factory = metaFactory->getClassFactory(1, 0, 0, false);

    shared_ptr<IRAInputStream> memory(std::string_view text) { return createBytesStream(factory, text); }
    // The stream is handed out open and empty.
    shared_ptr<IRAInputOutputStream> growingMemory() {
        CIORAMemoryStreamClassParams params;
        auto stream = makeStream<IRAInputOutputStream>(factory, params);
        stream->open();
        return stream;
    }
};

// This stream gives a few bytes at a time and can't seek.
class SequentialStream : public virtual IInputStream {
public:
    explicit SequentialStream(CEDLString text) : m_text(std::move(text)) {}
    static constexpr CClassID classID{};
    const CClassID& getClassID() const override { return classID; }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory*) override {
        // The copy gets the text but not the state: it is closed and starts at position 0,
        // wherever this stream stands.
        copy = new CRCObjectSingle<SequentialStream>(m_text);
        return true;
    }
    bool isOpen() override { return m_open; }
    // Opening again goes back to the start, so the same text can be read twice.
    void open() override {
        m_open = true;
        m_position = 0;
    }
    void close() override { m_open = false; }
    int64_t tell() override { return m_open ? int64_t(m_position) : -1; }
    // Returns 0 at the end or when closed, which looks the same as a zero byte in the data.
    uint8_t getByte() override {
        uint8_t byte = 0;
        read(&byte, 1);
        return byte;
    }
    int32_t read(void* buffer, int32_t count) override {
        if (!m_open)
            return -1;
        // At most 13 bytes come at a time, so callers must cope with short reads. From 30 bytes,
        // reads of 1000 give 13, 13, 4 and then 0.
        size_t n = std::min({size_t(count), size_t(13), m_text.size() - m_position});
        std::memcpy(buffer, m_text.data() + m_position, n);
        m_position += n;
        return int32_t(n);
    }
    bool isAtEnd() override { return m_position == m_text.size(); }

private:
    CEDLString m_text;
    size_t m_position = 0;
    bool m_open = false;
};

// The text is copied, so the view may end with the call. The stream comes closed, and reading
// fails until it is opened.
inline shared_ptr<IInputStream> sequential(std::string_view text) {
    return new CRCObjectSingle<SequentialStream>(CEDLString(text));
}

// Reads from here to the end in steps of the given size. A failed read appends "<failed>".
inline CEDLString readOn(IInputStream& stream, int32_t step = 1000) {
    CEDLString text, piece(size_t(step), '\0');
    while (true) {
        int32_t n = stream.read(piece.data(), step);
        if (n < 0)
            return text + "<failed>";
        if (n == 0)
            return text;
        // The piece is reused and may still hold bytes of an earlier, longer read, so only the
        // first n count.
        text.append(piece, 0, size_t(n));
    }
}

// The values run from 0 to limit - 1, and the limit must be at least 1. The same seed gives the
// same bytes, and a shorter result is the beginning of a longer one, so texts that must differ
// need different seeds.
inline CEDLString randomBytes(size_t count, unsigned seed = 1, int limit = 256) {
    std::mt19937 random(seed);
    CEDLString bytes(count, '\0');
    for (char& byte : bytes)
        byte = char(random() % unsigned(limit));
    return bytes;
}

} // namespace DIZ
