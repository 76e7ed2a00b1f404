// This file holds what all streams share: complete transfers, hashing, and reading and copying whole streams.
#include "controller/streams/edlstream.h"

#include "controller/values/edlbuffer.h"
#include "controller/attempt.h"
#include "controller/edlclassfactory.h"
#include "controller/edlerror.h"
#include "controller/values/edlhash.h"
#include "controller/isession.h"
#include "controller/text/numbertext.h"
#include "controller/streams/sourcestream.h"
#include "controller/streams/tempstore.h"

#include <cstdarg>
#include <memory>

namespace DIZ {

// Turns an ordinary failure to open into false. Fatal errors, and exceptions that aren't an
// IEDLError, still reach the caller.
bool IEDLStream::tryOpen() {
    try {
        open();
        return true;
    } catch (const IEDLError& error) {
        if (isFatal(error))
            throw;
        return false;
    }
}

void IRAStream::seekOrThrow(int64_t position) {
    if (!seek(position))
        throwError(errIO);
}

// IInputStream

uint8_t IInputStream::getByte() {
    uint8_t byte = 0;
    // A 0 can be a byte of the data, the end or a failure; the result alone doesn't tell which.
    return read(&byte, 1) == 1 ? byte : 0;
}

// Skips by reading and dropping up to 1024 bytes at a time, so it needs no seek. The result is
// smaller than count when the stream ends or fails on the way, and 0 for a negative count.
int64_t IInputStream::skip(int64_t count) {
    char buffer[1024];
    int64_t skipped = 0;
    while (skipped < count) {
        int32_t got = read(buffer, int32_t(std::min<int64_t>(count - skipped, sizeof buffer)));
        if (got <= 0)
            break;
        skipped += got;
    }
    return skipped;
}

bool IInputStream::getFileName(CEDLString&) { return false; }
bool IInputStream::getFullFileName(CEDLString&) { return false; }

// Repeats read until count bytes have arrived, since one read may give fewer. On false the stream
// may have moved and the buffer may hold a part. A count of 0 succeeds without reading, but still
// needs a buffer.
bool IInputStream::completeRead(void* buffer, int32_t count) {
    if (count < 0 || !buffer)
        return false;
    auto* to = static_cast<uint8_t*>(buffer);
    while (count > 0) {
        int32_t got = read(to, count);
        if (got <= 0)
            return false;
        to += got;
        count -= got;
    }
    return true;
}

void IInputStream::completeReadOrThrow(void* buffer, int32_t count) {
    if (!completeRead(buffer, count))
        throwError(errRead, "Short or failed read");
}

namespace {

// Reads until the buffer is full or the stream ends. Returns the number of bytes, or -1 for a failure.
int64_t fill(IInputStream& stream, void* buffer, uint32_t count) {
    auto* to = static_cast<uint8_t*>(buffer);
    uint32_t filled = 0;
    while (filled < count) {
        // The count is unsigned and read takes a signed one, so a larger request is split.
        int32_t got = stream.read(to + filled, int32_t(std::min<uint32_t>(count - filled, INT32_MAX)));
        // The bytes that arrived before the failure stay in the buffer, but their number is lost
        // to the caller.
        if (got < 0)
            return -1;
        if (got == 0)
            break;
        filled += uint32_t(got);
    }
    return filled;
}

} // namespace

// Hashes the content from its start, wherever the stream stands, and then restores the state it
// found: closed, or open at the same position. The incoming state is overwritten, not continued.
bool IInputStream::hash(uint64_t& state) {
    int64_t position = tell();
    bool wasOpen = position >= 0 && isOpen();
    // Closing and opening again is the way back to the start that works without random access.
    if (wasOpen)
        close();
    if (!tryOpen())
        return false;
    state = 0;
    hashText("edlstream", state);
    uint8_t buffer[4096];
    // Declared outside the lambda so that its last value can be checked afterwards: 0 is the end,
    // -1 a failed read.
    int64_t count = 1;
    const auto hashAll = [&] {
        // Filling the buffer each time makes the pieces 4096 bytes long except for the last, so
        // the same content is hashed in the same pieces however little a single read gives.
        while ((count = fill(*this, buffer, sizeof buffer)) > 0)
            hashBytes(buffer, uint32_t(count), state);
    };
    if (!attempt(hashAll) || count < 0) { // Decoders throw where the data is damaged.
        if (!wasOpen)
            closeQuietly(*this); // Most streams refuse to be opened twice, and the sound part may still be wanted.
        return false;
    }
    close();
    // A stream that was open at 12345 is opened again and skips 12345 bytes; the hash counts as
    // failed if it can't get back there.
    return !wasOpen || (tryOpen() && skip(position) == position);
}

// The stream must be open already. A failure gives 0, even when some bytes arrived before it.
uint32_t IInputStream::readFully(const shared_ptr<IInputStream>& stream, void* buffer, uint32_t count) {
    return uint32_t(std::max<int64_t>(fill(*stream, buffer, count), 0));
}

namespace {

// The bytes asked for in one step when the length isn't known, and the least by which the
// container grows.
constexpr uint32_t growth = 102400;

void setSize(CEDLString& text, uint32_t size) { text.resize(size); }
void setSize(CEDLBuffer& buffer, uint32_t size) { buffer.resize(size); }

// Opens the stream, skips, reads the rest into the container and closes it. A stream with random
// access tells its length, so the container is sized once and a short read is a failure. Other
// streams are read in steps until nothing more comes.
template<class Container> bool readAll(const shared_ptr<IInputStream>& stream, Container& out, int64_t skipCount) {
    if (!stream || !stream->tryOpen() || (skipCount > 0 && stream->skip(skipCount) != skipCount))
        return false;
    if (auto random = dynamicCast<IRAInputStream>(stream)) {
        int64_t size = random->getLength() - skipCount;
        if (size < 0 || size > INT32_MAX)
            return false;
        setSize(out, uint32_t(size));
        if (IInputStream::readFully(stream, out.data(), uint32_t(size)) != size)
            return false;
    } else {
        // A failed read ends the data quietly: damaged streams still give what came before.
        setSize(out, 0);
        uint32_t size = 0, capacity = 0;
        int64_t got;
        do {
            // Keeps the size within INT32_MAX after another full step; it also means that the sums
            // below fit into 32 unsigned bits.
            if (size > INT32_MAX - growth)
                return false;
            if (capacity - size < growth) {
                // Makes room for at least one full step. The capacity goes 102400, 204800, 307200,
                // and then by half the size: at 307200 it becomes 460800. Growing in proportion
                // keeps the copying of long data down.
                capacity = size + std::max(growth, size / 2);
                setSize(out, capacity);
            }
            // A step that fails gives -1, which adds nothing to the size, so only the complete
            // steps before it are kept.
            got = fill(*stream, out.data() + size, growth);
            size += uint32_t(std::max<int64_t>(got, 0));
        } while (got > 0);
        // Cuts off the room that was reserved but not filled.
        setSize(out, size);
    }
    stream->close();
    return true;
}

} // namespace

bool IInputStream::readAllToString(const shared_ptr<IInputStream>& stream, CEDLString& text, int64_t skipCount) {
    return readAll(stream, text, skipCount);
}

bool IInputStream::readAllToBuffer(const shared_ptr<IInputStream>& stream, CEDLBuffer& buffer, int64_t skipCount) {
    return readAll(stream, buffer, skipCount);
}

// The output must be open and stays open, while the input is opened and closed here. Returns the
// number of bytes copied.
int64_t IInputStream::copyToOpen(const shared_ptr<IInputStream>& input, const shared_ptr<IOutputStream>& output) {
    if (!input || !output)
        throwError(errBadArguments);
    if (!input->tryOpen())
        throwError(errIO);
    char buffer[4096];
    int64_t total = 0;
    // Only 0 ends the loop; a negative count enters it and is thrown as an error there.
    while (int32_t count = input->read(buffer, sizeof buffer)) {
        if (count < 0)
            throwError(errIO);
        if (!output->completeWrite(buffer, count))
            throwError(errWrite);
        total += count;
    }
    input->close();
    // Output that holds data back may fail only now, so the copy doesn't count as done before the
    // flush.
    if (!output->flush())
        throwError(errWrite);
    return total;
}

int64_t IInputStream::copyTo(const shared_ptr<IInputStream>& input, const shared_ptr<IOutputStream>& output) {
    // Checked here as well, because the output is opened before copyToOpen makes its own check.
    if (!input || !output)
        throwError(errBadArguments);
    output->open();
    int64_t total = copyToOpen(input, output);
    output->close();
    return total;
}

// IOutputStream

int32_t IOutputStream::writeString(const char* text) { return write(text, int32_t(std::string_view(text).size())); }

bool IOutputStream::completeWrite(const void* buffer, int32_t count) {
    if (count < 0 || !buffer)
        return false;
    auto* from = static_cast<const uint8_t*>(buffer);
    while (count > 0) {
        int32_t taken = write(from, count);
        // A write that takes nothing counts as a failure, or a full output would keep this loop
        // running forever.
        if (taken <= 0)
            return false;
        from += taken;
        count -= taken;
    }
    return true;
}

void IOutputStream::completeWriteOrThrow(const void* buffer, int32_t count) {
    if (!completeWrite(buffer, count))
        throwError(errIO, "Error writing to output stream");
}

bool IOutputStream::completeWriteString(std::string_view text) {
    return completeWrite(text.data(), int32_t(text.size()));
}

void IOutputStream::completeWriteStringOrThrow(std::string_view text) {
    completeWriteOrThrow(text.data(), int32_t(text.size()));
}

namespace {

// Formats into the stack buffer first and takes memory from the heap only for longer text. Returns
// the length, or a negative number when formatting or writing fails; empty text succeeds without a
// write.
int32_t writeFormattedList(IOutputStream& stream, const char* format, va_list arguments) {
    char buffer[512];
    va_list again;
    // The first formatting uses up the argument list, so a second pass needs its own copy, made
    // beforehand.
    va_copy(again, arguments);
    std::unique_ptr<char[]> heap;
    char* text = buffer;
    int32_t length = dizVsnprintf(buffer, sizeof buffer, format, arguments);
    // The terminating zero needs a place too: 511 characters fit, while 512 need a heap buffer of
    // 513.
    if (length >= int32_t(sizeof buffer)) {
        heap = std::make_unique_for_overwrite<char[]>(size_t(length) + 1);
        text = heap.get();
        dizVsnprintf(text, size_t(length) + 1, format, again);
    }
    va_end(again);
    return length <= 0 || stream.completeWrite(text, length) ? length : -1;
}

} // namespace

int32_t IOutputStream::writeFormatted(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    int32_t length = writeFormattedList(*this, format, arguments);
    va_end(arguments);
    return length;
}

void IOutputStream::writeFormattedOrThrow(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    int32_t length = writeFormattedList(*this, format, arguments);
    va_end(arguments);
    if (length < 0)
        throwError(errIO, "Error writing to output stream");
}

// Streams from streams

shared_ptr<IRAInputStream> IInputStream::createRandomAccess(IEDLClassFactory* factory,
                                                            const shared_ptr<IInputStream>& source) {
    // The factory must be a session as well, since the temp store comes from there. A null factory
    // fails the same check.
    auto* session = dynamic_cast<ISession*>(factory);
    if (!session || !source)
        throwError(errBadArguments);
    // Such a source is returned itself, not a clone, so the caller shares its position with
    // everyone else who reads it.
    if (auto random = dynamicCast<IRAInputStream>(source))
        return random;
    return session->getTempStore()->createReaderFromStream(source);
}

// Null stands for every failure: a missing argument, a source that refuses to be cloned, or a copy
// that isn't an input stream.
shared_ptr<IInputStream> cloneInputStream(const shared_ptr<IInputStream>& source, IEDLClassFactory* factory) {
    shared_ptr<IEDLObject> copy;
    if (!source || !factory || !source->clone(copy, factory))
        return nullptr;
    return dynamicCast<IInputStream>(copy);
}

shared_ptr<IInputStream> cloneInputStreamOrThrow(const shared_ptr<IInputStream>& source, IEDLClassFactory* factory) {
    auto stream = cloneInputStream(source, factory);
    if (!stream)
        throwError(errUndefined);
    return stream;
}

shared_ptr<IRAInputStream> cloneRAInputStream(const shared_ptr<IRAInputStream>& source, IEDLClassFactory* factory) {
    auto stream = dynamicCast<IRAInputStream>(cloneInputStream(source, factory));
    if (!stream)
        throwError(errUndefined);
    return stream;
}

// Opens a clone, so that a source in use needn't be opened again. A 0 means an empty stream as
// well as one whose length can't be found.
uint64_t findLength(const shared_ptr<IInputStream>& source, IEDLClassFactory* factory) {
    const auto stream = dynamicCast<IRAInputStream>(cloneInputStream(source, factory));
    return stream && stream->tryOpen() ? uint64_t(std::max<int64_t>(stream->getLength(), 0)) : 0;
}

} // namespace DIZ
