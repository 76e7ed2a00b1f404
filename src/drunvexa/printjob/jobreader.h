// The bytes of a print stream, and the buffered readers that the parsers take them from.
#pragma once

#include "drunvexa/idrunvexa.h"

#include "controller/streams/edlstream.h"

#include <mutex>
#include <span>
#include <vector>

namespace DrunVexa {

// A print stream that can be read at any position, by any thread. One that can't seek is copied to the temporary store
// as far as somebody has read it. Positions are those of the caller's stream.
class CJobData : public DIZ::IRCObject {
public:
    // The whole stream, opened and closed here. The caller's stream stays as it is where it can be cloned.
    static shared_ptr<CJobData> open(const shared_ptr<IDrunVexa>& root, const shared_ptr<DIZ::IInputStream>& stream);
    // The rest of a stream that is open, and in which the caller reads on after leaveStreamAt.
    static shared_ptr<CJobData> borrow(const shared_ptr<IDrunVexa>& root, const shared_ptr<DIZ::IInputStream>& stream);

    int64_t getStart() const { return m_start; }
    // Fewer bytes only where the data ends. Throws errIO.
    size_t readAt(int64_t position, std::span<uint8_t> bytes);
    // The position, or the data's end if that comes first.
    int64_t clampToEnd(int64_t position);
    // An open stream of these bytes, with a position of its own that is 0 at `from`.
    shared_ptr<DIZ::IRAInputStream> createStream(int64_t from, int64_t to);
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
    bool m_opened = false; // m_stream, by us
    int64_t m_start = 0;
    int64_t m_end = 0; // of what is known so far

    // One of the two is set.
    shared_ptr<DIZ::IRAInputStream> m_view;
    shared_ptr<DIZ::IRAInputOutputStream> m_spool; // holds the bytes from m_start to m_end
    bool m_spoolComplete = false;
};

// A position in a print stream or in a block of memory (a macro, a user stream). Any number may read the same data.
class CJobReader {
public:
    static constexpr int endOfData = -1;

    explicit CJobReader(const shared_ptr<CJobData>& data) : CJobReader(data, data->getStart()) {}
    CJobReader(const shared_ptr<CJobData>& data, int64_t position) : m_data(data), m_endPosition(position) {}
    // The bytes must outlive the reader.
    explicit CJobReader(std::span<const uint8_t> bytes);
    CJobReader(CJobReader&&) = default;
    CJobReader& operator=(CJobReader&&) = default;

    // A byte, or endOfData.
    int get() { return m_next != m_end || refill() ? *m_next++ : endOfData; }
    int peek() { return m_next != m_end || refill() ? *m_next : endOfData; }
    bool atEnd() { return peek() == endOfData; }
    // Takes back the byte that the last call, a get, has delivered.
    void unget() { --m_next; }

    // Each gives the number of bytes that were there.
    size_t read(std::span<uint8_t> bytes);
    int64_t skip(int64_t count);
    // The vector grows with the bytes that come, never by a count that the job merely states.
    size_t append(std::vector<uint8_t>& bytes, size_t count);

    // Whether the text comes next. skipText also takes it, if it does.
    bool startsWith(std::string_view text);
    bool skipText(std::string_view text);

    // Goes to where the text comes next; false, and at the end, when it doesn't.
    bool findText(std::string_view text);

    int64_t tell() const { return m_endPosition - (m_end - m_next); }
    void seek(int64_t position);
    // The text is read next, as if it stood before the position. A seek forgets it.
    void insert(std::string_view text);

    // Null for a block of memory.
    const shared_ptr<CJobData>& getData() const { return m_data; }

private:
    // Gets more bytes behind those that are unread; false when there are none.
    bool refill();

    shared_ptr<CJobData> m_data;
    std::span<const uint8_t> m_memory;
    std::vector<uint8_t> m_buffer;
    const uint8_t* m_next = nullptr;
    const uint8_t* m_end = nullptr;
    int64_t m_endPosition = 0; // of m_end
};

} // namespace DrunVexa
