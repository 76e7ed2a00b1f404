// What all streams share, shown on small streams that give and take a few bytes at a time.
#include "controller/values/edlbuffer.h"
#include "controller/testerrors.h"
#include "controller/streams/edlstream.h"

#include <gtest/gtest.h>

#include <cstring>

using namespace DIZ;

namespace {

// Gives at most 7 bytes per read, so code that expects one read to fill its buffer fails here. It
// can also refuse to open with a chosen error, or fail from a chosen position on.
class CTextStream : public virtual IInputStream {
public:
    explicit CTextStream(CEDLString text, int openError = 0) : m_text(std::move(text)), m_openError(openError) {}
    static constexpr CClassID classID{};
    const CClassID& getClassID() const override { return classID; }
    bool isOpen() override { return m_open; }
    void open() override {
        if (m_openError)
            throwError(m_openError);
        m_open = true;
        m_position = 0;
    }
    void close() override { m_open = false; }
    int64_t tell() override { return m_open ? m_position : -1; }
    uint8_t getByte() override { return 0; }
    bool isAtEnd() override { return m_position == int64_t(m_text.size()); }
    int32_t read(void* buffer, int32_t count) override {
        // Checked only where a read starts, so the position can pass failAt first: with 20, the
        // reads at 0, 7 and 14 succeed and the one at 21 fails.
        if (m_position >= failAt)
            return -1;
        int32_t some = int32_t(std::min<int64_t>({count, 7, int64_t(m_text.size()) - m_position}));
        std::memcpy(buffer, m_text.data() + m_position, size_t(some));
        m_position += some;
        return some;
    }
    int64_t failAt = INT64_MAX;

protected:
    CEDLString m_text;
    int m_openError;
    bool m_open = false;
    int64_t m_position = 0;
};

class CRATextStream : public CTextStream, public IRAInputStream {
public:
    using CTextStream::CTextStream;
    int64_t getLength() override { return int64_t(m_text.size()); }
    bool seek(int64_t position) override { return m_position = position, true; }
};

// Takes at most 100 bytes per write and no more than room in total. Once full it takes 0, which
// completeWrite reports as a failure.
class CTextOutput : public IOutputStream {
public:
    static constexpr CClassID classID{};
    const CClassID& getClassID() const override { return classID; }
    bool isOpen() override { return true; }
    // Starting empty gives each copy the whole room again.
    void open() override { text.clear(); }
    void close() override {}
    int64_t tell() override { return int64_t(text.size()); }
    int32_t write(const void* buffer, int32_t count) override {
        int32_t some = std::min(count, room - int32_t(text.size()));
        some = std::min(some, 100);
        text.append(static_cast<const char*>(buffer), size_t(some));
        return some;
    }
    bool flush() override { return true; }
    CEDLString text;
    int32_t room = INT32_MAX;
};

// The numbers from 0 to 59999 in a row make 288890 characters, enough for readAll to need three
// steps and for a misplaced piece to show.
CEDLString longText() {
    CEDLString text;
    for (int i = 0; i < 60000; ++i)
        text += std::to_string(i);
    return text;
}

} // namespace

TEST(Stream, opensWithFailuresAsResults) {
    shared_ptr<IInputStream> refusing = new CRCObjectSingle<CTextStream>("", errOpenForRead);
    EXPECT_FALSE(refusing->tryOpen());
    // errPanic is fatal, so tryOpen passes it on instead of returning false.
    shared_ptr<IInputStream> broken = new CRCObjectSingle<CTextStream>("", errPanic);
    EXPECT_EQ(errorOf([&] { broken->tryOpen(); }), errPanic);
}

TEST(Stream, transfersCompletely) {
    shared_ptr<IInputStream> stream = new CRCObjectSingle<CTextStream>("0123456789abcdefghij");
    stream->open();
    char buffer[32];
    EXPECT_TRUE(stream->completeRead(buffer, 0));
    EXPECT_FALSE(stream->completeRead(buffer, -1));
    EXPECT_FALSE(stream->completeRead(nullptr, 1));
    EXPECT_TRUE(stream->completeRead(buffer, 10));
    EXPECT_EQ(CEDLString(buffer, 10), "0123456789");
    EXPECT_EQ(stream->skip(-5), 0);
    EXPECT_EQ(stream->skip(8), 8);
    // 10 bytes were read and 8 skipped, so 2 of the 20 are left: the read gets those, then 0, and
    // throws. That leaves the stream at its end, where the next skip finds nothing.
    EXPECT_EQ(errorOf([&] { stream->completeReadOrThrow(buffer, 3); }), errRead);
    EXPECT_EQ(stream->skip(4000), 0);
}

TEST(Stream, hashesItsWholeContentFromAnywhere) {
    shared_ptr<IInputStream> stream = new CRCObjectSingle<CTextStream>(longText());
    uint64_t hash = stream->hashOrThrow();
    EXPECT_FALSE(stream->isOpen());
    stream->open();
    stream->skip(12345);
    // A start value other than 0 shows that hash doesn't build on what it is given.
    uint64_t state = 99;
    EXPECT_TRUE(stream->hash(state));
    EXPECT_EQ(state, hash);
    EXPECT_EQ(stream->tell(), 12345);

    shared_ptr<CTextStream> failing = new CRCObjectSingle<CTextStream>(longText());
    // Ten reads of 7 bytes succeed and the eleventh fails, inside the first buffer of 4096. The
    // stream was closed before, so it must be closed again after the failure.
    failing->failAt = 70;
    EXPECT_EQ(errorOf([&] { failing->hashOrThrow(); }), errGeneral);
    EXPECT_FALSE(failing->isOpen());
}

TEST(Stream, readsAll) {
    CEDLString text = longText(), got;
    CEDLBuffer bytes;
    // Runs both ways of readAll: growing in steps, and sizing once from the length.
    for (bool random : {false, true}) {
        shared_ptr<IInputStream> stream;
        if (random)
            stream = new CRCObjectSingle<CRATextStream>(text);
        else
            stream = new CRCObjectSingle<CTextStream>(text);
        ASSERT_TRUE(IInputStream::readAllToString(stream, got, 5));
        EXPECT_EQ(got, text.substr(5));
        ASSERT_TRUE(IInputStream::readAllToBuffer(stream, bytes));
        EXPECT_TRUE(std::equal(bytes.begin(), bytes.end(), text.begin(), text.end()));
        // One byte more than there is can't be skipped, which is a failure and not an empty
        // result.
        EXPECT_FALSE(IInputStream::readAllToString(stream, got, int64_t(text.size()) + 1));
    }
    EXPECT_FALSE(IInputStream::readAllToString(nullptr, got));

    // What came before a failure is kept, in steps of the reading.
    shared_ptr<CTextStream> failing = new CRCObjectSingle<CTextStream>(text);
    // The first step ends at 102400. The second reaches 150000 and fails there, so its 47600 bytes
    // are dropped.
    failing->failAt = 150000;
    ASSERT_TRUE(IInputStream::readAllToString(failing, got));
    EXPECT_EQ(got, text.substr(0, 102400));
}

TEST(Stream, copies) {
    CEDLString text = longText();
    shared_ptr<CTextStream> input = new CRCObjectSingle<CTextStream>(text);
    shared_ptr<CTextOutput> output = new CRCObjectSingle<CTextOutput>;
    EXPECT_EQ(IInputStream::copyTo(input, output), int64_t(text.size()));
    EXPECT_EQ(output->text, text);
    EXPECT_FALSE(input->isOpen());

    // The output takes 5000 bytes and then 0. This room stays for the cases below, which fail
    // before it is used up.
    output->room = 5000;
    EXPECT_EQ(errorOf([&] { IInputStream::copyTo(input, output); }), errWrite);
    EXPECT_EQ(errorOf([&] { IInputStream::copyTo(input, nullptr); }), errBadArguments);
    input->failAt = 20;
    EXPECT_EQ(errorOf([&] { IInputStream::copyTo(input, output); }), errIO);
    shared_ptr<IInputStream> refusing = new CRCObjectSingle<CTextStream>("", errOpenForRead);
    EXPECT_EQ(errorOf([&] { IInputStream::copyTo(refusing, output); }), errIO);
}

TEST(Stream, writesFormattedTextOfAnyLength) {
    shared_ptr<CTextOutput> output = new CRCObjectSingle<CTextOutput>;
    // 511 is the longest text that fits the stack buffer, and 512 the shortest that needs the
    // heap.
    for (int length : {0, 1, 511, 512, 5000}) {
        output->text.clear();
        EXPECT_EQ(output->writeFormatted("%*s", length, ""), length);
        EXPECT_EQ(output->text, CEDLString(size_t(length), ' '));
    }
    // The loop left 5000 characters, so there is room for 5 more. Of the 7 digits 5 are taken, and
    // the next write takes none. After that even a single digit fails.
    output->room = 5005;
    EXPECT_EQ(output->writeFormatted("%d", 1234567), -1);
    EXPECT_EQ(errorOf([&] { output->writeFormattedOrThrow("%d", 1); }), errIO);
}
