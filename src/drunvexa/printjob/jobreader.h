// The bytes of a print stream, and the buffered readers that the parsers take them from.
#pragma once

#include "drunvexa/idrunvexa.h"

#include "controller/losses.h"
#include "controller/streams/edlstream.h"

#include <mutex>
#include <span>
#include <vector>

namespace DrunVexa {

// A page reports this if the job's data end on it amidst something. The error behind the last page is met only by those
// who want all pages.
inline constexpr DIZ::CLossKind lossOfPageEnd{"The file ends within a page, which was drawn in part", nullptr};

// The bytes of a print stream from one position up to another.
struct CJobPart {
    int64_t from, to;
    int64_t length() const { return to - from; }
};

// Any thread can read this print stream at any position. A stream that can't seek is copied to the temporary store as
// far as somebody has read it. Positions are those of the caller's stream.
class CJobData : public DIZ::IRCObject {
public:
    // Opens the whole stream, and closes it in the end. The caller's stream stays untouched if it can be cloned.
    static shared_ptr<CJobData> open(const shared_ptr<IDrunVexa>& root, const shared_ptr<DIZ::IInputStream>& stream);
    // Borrows the rest of an open stream, in which the caller reads on after leaveStreamAt.
    static shared_ptr<CJobData> borrow(const shared_ptr<IDrunVexa>& root, const shared_ptr<DIZ::IInputStream>& stream);

    int64_t getStart() const { return m_start; }
    uint64_t countKnownBytes();
    // Returns false where the data are copied as they come.
    bool canSeek() const { return m_view != nullptr; }
    // Reads fewer bytes only where the data ends. Throws errIO if the stream fails.
    size_t readAt(int64_t position, std::span<uint8_t> bytes);
    // Returns the position, or the data's end if that comes first.
    int64_t clampToEnd(int64_t position);
    // Returns an open stream of these bytes, with a position of its own that is 0 at `from`.
    shared_ptr<DIZ::IRAInputStream> createStream(int64_t from, int64_t to) { return createStream({{from, to}}); }
    // Returns such a stream of several parts, one after another.
    shared_ptr<DIZ::IRAInputStream> createStream(std::vector<CJobPart> parts);
    // Ends the loan of a borrowed stream: its next byte is the one at the position. Only the first call acts, and none
    // on a stream that was opened here. The bytes before the position can still be read.
    void leaveStreamAt(int64_t position);

private:
    CJobData(const shared_ptr<IDrunVexa>& root, const shared_ptr<DIZ::IInputStream>& stream, bool borrowed);
    ~CJobData() override;
    void spoolLocked(int64_t end);

    std::mutex m_lock;
    shared_ptr<DIZ::IInputStream> m_stream;
    bool m_borrowed;
    bool m_opened = false; // The reader has opened m_stream itself.
    int64_t m_start = 0;
    int64_t m_end = 0; // What is known so far ends here.

    // Exactly one of these two is set.
    shared_ptr<DIZ::IRAInputStream> m_view;
    shared_ptr<DIZ::IRAInputOutputStream> m_spool; // It holds the bytes from m_start to m_end.
    bool m_spoolComplete = false;
};

// A reader is a position in a print stream or in a block of memory (a macro, a user stream). Any number of readers may
// read the same data.
class CJobReader {
public:
    static constexpr int endOfData = -1;

    explicit CJobReader(const shared_ptr<CJobData>& data) : CJobReader(data, data->getStart()) {}
    CJobReader(const shared_ptr<CJobData>& data, int64_t position) : m_data(data), m_endPosition(position) {}
    // The bytes must outlive the reader.
    explicit CJobReader(std::span<const uint8_t> bytes);
    CJobReader(CJobReader&&) = default;
    CJobReader& operator=(CJobReader&&) = default;

    // These two return a byte, or endOfData.
    int get() { return m_next != m_end || refill() ? *m_next++ : endOfData; }
    int peek() { return m_next != m_end || refill() ? *m_next : endOfData; }
    bool atEnd() { return peek() == endOfData; }
    // Takes back the byte that the last call, a get, has delivered.
    void unget() { --m_next; }

    // Each of these returns the number of bytes that were there.
    size_t read(std::span<uint8_t> bytes);
    int64_t skip(int64_t count);
    // The vector grows with the bytes that come, never by a count that the job merely states.
    size_t append(std::vector<uint8_t>& bytes, size_t count);

    // Returns the next bytes without consuming them, fewer only at the data's end. They are valid until the next call.
    std::string_view lookAhead(size_t count);
    // These two tell whether the text comes next. skipText also consumes it if it does.
    bool startsWith(std::string_view text);
    bool skipText(std::string_view text);

    // Goes to the next occurrence of the text. If there is none, it goes to the end and returns false.
    bool findText(std::string_view text);

    int64_t tell() const { return m_endPosition - (m_end - m_next); }
    void seek(int64_t position);
    // The text is read next, as if it stood before the position. A seek forgets it.
    void insert(std::string_view text);

    // Returns null for a reader of a block of memory.
    const shared_ptr<CJobData>& getData() const { return m_data; }

private:
    // Gets more bytes behind those that are unread. Returns false when there are none.
    bool refill();

    shared_ptr<CJobData> m_data;
    std::span<const uint8_t> m_memory;
    std::vector<uint8_t> m_buffer;
    const uint8_t* m_next = nullptr;
    const uint8_t* m_end = nullptr;
    int64_t m_endPosition = 0; // This is the position of m_end in the stream.
};

} // namespace DrunVexa
