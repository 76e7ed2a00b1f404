/*
 * Serves the bytes of a print job at any position, whether its source can seek or not. CJobData
 * answers each request under one lock, from a cloned view or from a spool that is first filled up
 * to the end of the request. CJobReader buffers these bytes for parsing, or walks a block of
 * memory in place, while CJobDataStream joins ranges of the job into one stream that starts at 0.
 * Both keep a position and buffer of their own over the shared data. A borrowed source goes back
 * to its caller through leaveStreamAt.
 */
#include "drunvexa/printjob/jobreader.h"

#include "controller/edlerror.h"
#include "controller/streams/sourcestream.h"
#include "controller/streams/tempstore.h"
#include "dom/domclassid.h"

#include <algorithm>
#include <cstring>

using namespace DIZ;

namespace DrunVexa {

namespace {

constexpr size_t readerBlockSize = 16 * 1024;
constexpr size_t largestTransfer = 1024 * 1024;

// Returns an open reader of the same data with a position of its own, or null.
shared_ptr<IRAInputStream> openView(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream) {
    // The clone must offer random access as well, open, and know its length, since CJobData takes
    // that length as the end of the data. Otherwise the caller falls back to spooling.
    if (!dynamicCast<IRAInputStream>(stream))
        return nullptr;
    const auto view = dynamicCast<IRAInputStream>(cloneInputStream(stream, factory));
    return view && view->tryOpen() && view->getLength() >= 0 ? view : nullptr;
}

// Maps a position in the joined parts to one in the job. The position and the block have no lock,
// so one thread at a time may use a stream; others take a clone, which starts at 0 again.
class CJobDataStream : public virtual IRAInputStream {
public:
    CJobDataStream(const shared_ptr<CJobData>& data, std::vector<CJobPart> parts)
        : m_data(data), m_parts(std::move(parts)) {
        for (const CJobPart& part : m_parts) {
            // Parts 100 to 150 and 300 to 330 get the starts 0 and 50, and the length becomes 80.
            m_starts.push_back(m_length);
            m_length += part.length();
        }
    }

    const CClassID& getClassID() const override {
        static constexpr CClassID id = classid::ownID("CJobDataStream");
        return id;
    }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory*) override {
        copy = m_data->createStream(m_parts);
        return true;
    }

    bool isOpen() override { return true; }
    void open() override { m_position = 0; }
    void close() override {}
    int64_t tell() override { return m_position; }
    int64_t getLength() override { return m_length; }
    bool isAtEnd() override { return m_position == m_length; }
    bool seek(int64_t position) override {
        if (position < 0 || position > m_length)
            return false;
        // The block stays, as it is tied to m_blockStart: a seek back into it costs no further
        // read.
        m_position = position;
        return true;
    }
    int64_t skip(int64_t count) override {
        count = std::clamp<int64_t>(count, 0, m_length - m_position);
        m_position += count;
        return count;
    }
    int32_t read(void* buffer, int32_t count) override {
        if (count < 0)
            return -1;
        const size_t wanted = size_t(std::min<int64_t>(count, m_length - m_position));
        size_t got = wanted;
        // A large request goes straight to the caller's buffer. A smaller one always fits into a
        // fresh block.
        if (wanted >= readerBlockSize) {
            got = readParts({static_cast<uint8_t*>(buffer), wanted});
        } else if (wanted > 0) {
            if (m_position < m_blockStart || m_position + int64_t(wanted) > m_blockStart + int64_t(m_block.size()))
                readBlock();
            const size_t offset = size_t(m_position - m_blockStart);
            // The block is shorter than the request if the job ends before its parts do.
            got = std::min(wanted, m_block.size() - offset);
            std::memcpy(buffer, m_block.data() + offset, got);
        }
        m_position += int64_t(got);
        return int32_t(got);
    }

private:
    // Reads from the position, which stays.
    size_t readParts(std::span<uint8_t> bytes) {
        // Finds the last part that starts at or before the position. With starts 0 and 50,
        // position 60 gives part 1 and offset 10, so a part from 300 is read at 310.
        size_t part = size_t(std::ranges::upper_bound(m_starts, m_position) - m_starts.begin()) - 1, done = 0;
        for (int64_t offset = m_position - m_starts[part]; done < bytes.size() && part < m_parts.size(); offset = 0) {
            const CJobPart& from = m_parts[part++];
            const size_t count = size_t(std::min<int64_t>(from.length() - offset, int64_t(bytes.size() - done)));
            const size_t got = m_data->readAt(from.from + offset, bytes.subspan(done, count));
            done += got;
            // The job has ended within this part. Going on would put the bytes of a later part
            // where the missing ones belong.
            if (got < count)
                break;
        }
        return done;
    }
    void readBlock() {
        std::vector<uint8_t> block(size_t(std::min<int64_t>(readerBlockSize, m_length - m_position)));
        block.resize(readParts(block));
        m_block = std::move(block);
        m_blockStart = m_position;
    }

    const shared_ptr<CJobData> m_data;
    const std::vector<CJobPart> m_parts;
    std::vector<int64_t> m_starts; // The parts begin here in this stream.
    int64_t m_length = 0;
    int64_t m_position = 0;
    // Decoders ask for a few bytes at a time, which come from this block.
    std::vector<uint8_t> m_block;
    int64_t m_blockStart = 0;
};

} // namespace

shared_ptr<CJobData> CJobData::open(const shared_ptr<IDrunVexa>& root, const shared_ptr<IInputStream>& stream) {
    return new CJobData(root, stream, false);
}

shared_ptr<CJobData> CJobData::borrow(const shared_ptr<IDrunVexa>& root, const shared_ptr<IInputStream>& stream) {
    return new CJobData(root, stream, true);
}

CJobData::CJobData(const shared_ptr<IDrunVexa>& root, const shared_ptr<IInputStream>& stream, bool borrowed)
    : m_stream(stream), m_borrowed(borrowed) {
    if (!root || !stream)
        throwError(errBadArguments);
    // A borrowed stream begins where the caller stands. This must be known before any byte is read
    // from it.
    if (borrowed)
        m_start = stream->tell();
    if (m_start < 0)
        throwError(errIO);
    m_view = openView(root.get(), stream);
    if (m_view) {
        m_end = m_view->getLength();
        return;
    }
    // Nothing is spooled yet, so the known data end where they start, and spoolLocked moves the
    // end on.
    m_end = m_start;
    m_spool = root->getTempStore()->createReaderWriter();
    if (!m_spool->isOpen())
        m_spool->open();
    if (!borrowed && !stream->tryOpen()) {
        CEDLString name;
        stream->getFileName(name);
        throwError(errIO, name);
    }
    // Only a stream opened here is closed by the destructor; a borrowed one stays open for its
    // caller.
    m_opened = !borrowed;
}

CJobData::~CJobData() {
    if (m_view)
        closeQuietly(*m_view);
    if (m_opened)
        closeQuietly(*m_stream);
}

// Copies from the source until the spool reaches the end asked for, or the source runs dry. The
// caller must hold m_lock. With a view there is nothing to do, since m_end is the whole length
// from the beginning.
void CJobData::spoolLocked(int64_t end) {
    if (!m_spool || m_spoolComplete || m_end >= end)
        return;
    std::vector<uint8_t> block(size_t(std::min<int64_t>(end - m_end, largestTransfer)));
    // Reads from the spool have moved its position, so writing must go back to the end of what it
    // holds.
    m_spool->seekOrThrow(m_end - m_start);
    while (m_end < end && !m_spoolComplete) {
        const int32_t count = m_stream->read(block.data(), int32_t(std::min<int64_t>(end - m_end, block.size())));
        if (count < 0)
            throwError(errIO);
        m_spool->completeWriteOrThrow(block.data(), count);
        // The end moves only after the write has succeeded, so that m_end never covers bytes the
        // spool lacks.
        m_end += count;
        m_spoolComplete = count == 0;
    }
}

size_t CJobData::readAt(int64_t position, std::span<uint8_t> bytes) {
    const std::lock_guard lock(m_lock);
    if (position < m_start)
        throwError(errIO);
    spoolLocked(position + int64_t(bytes.size()));
    // With the end at 2000, a request for 300 bytes at 1900 gets 100, and one at or behind 2000
    // gets none.
    const size_t count = size_t(std::clamp<int64_t>(m_end - position, 0, int64_t(bytes.size())));
    if (count == 0)
        return 0;
    IRAInputStream& source = m_view ? *m_view : *m_spool;
    // The view counts positions as the source does, but the spool has the byte of m_start at its
    // position 0.
    if (!source.seek(m_view ? position : position - m_start))
        throwError(errIO);
    // The stream takes a 32-bit count, so a long request goes in pieces of at most
    // largestTransfer.
    for (size_t done = 0; done < count; done += largestTransfer) {
        if (!source.completeRead(bytes.data() + done, int32_t(std::min(count - done, largestTransfer))))
            throwError(errIO);
    }
    return count;
}

uint64_t CJobData::countKnownBytes() {
    const std::lock_guard lock(m_lock);
    // A view may be shorter than the position at which the loan began, hence the lower bound of 0.
    return uint64_t(std::max<int64_t>(m_end - m_start, 0));
}

int64_t CJobData::clampToEnd(int64_t position) {
    const std::lock_guard lock(m_lock);
    // Without a view, the end can only be found by copying everything up to the position.
    spoolLocked(position);
    return std::min(position, m_end);
}

shared_ptr<IRAInputStream> CJobData::createStream(std::vector<CJobPart> parts) {
    // The stream holds a reference to this object, so the data live as long as any stream on them.
    return new CRCObjectSingle<CJobDataStream>(this, std::move(parts));
}

// A source that can seek is simply set to the position. Otherwise the bytes spooled too far are
// pushed back: with the spool filled up to 16384 and the position at 10000, these are 6384 bytes.
void CJobData::leaveStreamAt(int64_t position) {
    std::vector<uint8_t> unread;
    {
        const std::lock_guard lock(m_lock);
        if (!std::exchange(m_borrowed, false))
            return;
        position = std::max(position, m_start);
        // From here on the source belongs to the caller again, so spoolLocked must not take any
        // more from it. What is in the spool remains readable.
        m_spoolComplete = true;
        if (const auto seekable = dynamicCast<IRAInputStream>(m_stream)) {
            seekable->seekOrThrow(position);
            return;
        }
        // The lock is released after this, because readAt takes the same mutex, which isn't
        // recursive.
        unread.resize(size_t(std::max<int64_t>(m_end - position, 0)));
    }
    const auto pushback = dynamicCast<IInputPushbackStream>(m_stream);
    if (!pushback || unread.empty())
        return;
    readAt(position, unread);
    if (!pushback->pushBack(unread.data(), int32_t(unread.size())))
        throwError(errIO);
}

CJobReader::CJobReader(std::span<const uint8_t> bytes) : m_memory(bytes) {}

bool CJobReader::refill() {
    const size_t unread = size_t(m_end - m_next);
    // A seek may have gone beyond the block of memory; the minimum keeps the difference from
    // wrapping around.
    const size_t memoryLeft = m_memory.size() - std::min(size_t(m_endPosition), m_memory.size());
    if (!m_data && unread == 0) {
        // Memory is read in place.
        if (memoryLeft == 0)
            return false;
        m_end = m_memory.data() + m_memory.size();
        m_next = m_end - memoryLeft;
        m_endPosition = int64_t(m_memory.size());
        return true;
    }
    if (!m_data && memoryLeft == 0)
        return false;
    // The unread bytes may lie in m_buffer itself, which the resize can move, so they are copied
    // out first. For memory, this happens only when inserted text is still unread.
    const std::vector<uint8_t> kept(m_next, m_end);
    m_buffer.resize(unread + (m_data ? readerBlockSize : memoryLeft));
    std::copy(kept.begin(), kept.end(), m_buffer.begin());
    m_next = m_buffer.data();
    m_end = m_next + unread;
    const std::span<uint8_t> room = std::span(m_buffer).subspan(unread);
    size_t count = memoryLeft;
    if (m_data)
        count = m_data->readAt(m_endPosition, room);
    else
        std::copy_n(m_memory.end() - ptrdiff_t(count), count, room.begin());
    m_end += count;
    m_endPosition += int64_t(count);
    return count != 0;
}

size_t CJobReader::read(std::span<uint8_t> bytes) {
    size_t done = 0;
    while (done < bytes.size()) {
        // With nothing buffered, a large request skips the buffer. It can return at once, since
        // readAt falls short only at the end of the data.
        if (m_next == m_end && m_data && bytes.size() - done >= readerBlockSize) {
            const size_t count = m_data->readAt(m_endPosition, bytes.subspan(done));
            m_endPosition += int64_t(count);
            return done + count;
        }
        if (atEnd())
            break;
        const size_t count = std::min(bytes.size() - done, size_t(m_end - m_next));
        std::memcpy(bytes.data() + done, m_next, count);
        m_next += count;
        done += count;
    }
    return done;
}

int64_t CJobReader::skip(int64_t count) {
    count = std::max<int64_t>(count, 0);
    if (count <= m_end - m_next) {
        m_next += count;
        return count;
    }
    const int64_t from = tell();
    // Dropping the buffer and seeking avoids reading the skipped bytes here. The clamp makes the
    // result count only bytes that exist.
    seek(m_data ? m_data->clampToEnd(from + count) : std::min(from + count, int64_t(m_memory.size())));
    return tell() - from;
}

size_t CJobReader::append(std::vector<uint8_t>& bytes, size_t count) {
    const size_t start = bytes.size();
    for (size_t left = count; left;) {
        const size_t wanted = std::min(left, largestTransfer);
        bytes.resize(bytes.size() + wanted);
        const size_t got = read(std::span(bytes).last(wanted));
        // Cuts off the room that wasn't filled. If 3 MB are asked for and 1.5 MB are there, the
        // second step gets half of its 1 MB and ends the loop.
        bytes.resize(bytes.size() - (wanted - got));
        left = got == wanted ? left - got : 0;
    }
    return bytes.size() - start;
}

std::string_view CJobReader::lookAhead(size_t count) {
    // Each refill of job data adds up to 16 KB behind the unread bytes, so a long look ahead may
    // need several.
    while (size_t(m_end - m_next) < count && refill()) {
    }
    return {reinterpret_cast<const char*>(m_next), std::min(count, size_t(m_end - m_next))};
}

bool CJobReader::startsWith(std::string_view text) { return lookAhead(text.size()) == text; }

bool CJobReader::skipText(std::string_view text) {
    if (!startsWith(text))
        return false;
    m_next += text.size();
    return true;
}

bool CJobReader::findText(std::string_view text) {
    while (!startsWith(text)) {
        // Steps over just one byte of a failed match, so overlapping beginnings aren't missed:
        // "aab" is found in "aaab" at 1.
        if (get() == endOfData)
            return false;
        // Jumps to the next possible first byte within the buffer. If there is none, startsWith
        // refills and the search goes on.
        m_next = std::find(m_next, m_end, uint8_t(text[0]));
    }
    return true;
}

void CJobReader::seek(int64_t position) {
    // The empty buffer makes the next access refill from the new position. An unget right after a
    // seek would have no byte to go back to.
    m_next = m_end = nullptr;
    m_endPosition = position;
}

void CJobReader::insert(std::string_view text) {
    std::vector<uint8_t> joined(text.begin(), text.end());
    // The unread bytes must be copied before m_buffer is replaced, as they may lie in it.
    // m_endPosition stays, so tell() drops by the length of the text and is right again once the
    // text is consumed.
    joined.insert(joined.end(), m_next, m_end);
    m_buffer = std::move(joined);
    m_next = m_buffer.data();
    m_end = m_next + m_buffer.size();
}

} // namespace DrunVexa
