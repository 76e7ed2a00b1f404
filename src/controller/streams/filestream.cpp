// Streams over files.
#include "controller/streams/filestream.h"

#include "controller/hostservices.h"
#include "controller/streams/opensourcefiles.h"
#include "controller/streams/sourcestream.h"
#include "controller/text/textencoding.h"
#include "platform/file.h"

#include <atomic>
#include <cerrno>
#include <cstring>
#include <memory>
#include <mutex>

namespace DIZ {

namespace {

// A stream and its clones share this.
class CFileStreamFileName : public IFileReadState {
public:
    // When dizGetFullPath throws, the assignment doesn't happen: path stays as it was given and
    // absolute stays false. Such a stream can still be opened and has a file name, but
    // getFullFileName() returns false.
    explicit CFileStreamFileName(const CEDLString& given) : path(given) {
        try {
            path = dizGetFullPath(given);
            absolute = !path.empty();
        } catch (const IEDLError&) {
            // Names that aren't UTF-8 are opened as they are.
            dizDebugMessage("DIZ::CFileStream::setFilename", "Could not determine absolute path!");
        }
    }
    // The error stays once it is set, also after later reads succeed, and it stands for the stream
    // and all its clones. The path may not be UTF-8, so the message is repaired.
    void throwIfReadFailed() const override {
        if (const int error = readError)
            throwError(errRead, repairUtf8(path + ": " + platform::system_error_text(error)));
    }
    // Streams that are open at the same time share the file. So a document is read to its end also when meanwhile the
    // name was removed or given to another file.
    std::shared_ptr<const platform::file> openFile() {
        // The lock is held until the file is stored in m_file, so two threads that open clones at
        // once get the same file and not one each.
        const std::scoped_lock lock(m_opening);
        if (std::shared_ptr<const platform::file> file = m_file.lock())
            return file;
        const auto file = std::make_shared<platform::file>();
        if (!file->open(path, platform::open_read)) {
            // errno is turned into text before the message is put together, because the work for
            // that could overwrite it.
            CEDLString reason = platform::system_error_text(errno);
            throwError(errOpenForRead, repairUtf8("open() failed attempting to open \"" + path + "\": " + reason));
        }
        if (!file->seek(0))
            throwError(errOpenForRead,
                       repairUtf8("\"" + path + "\" is a pipe, but only a file can be read in any order"));
        // Only the first opening records size and time; a negative size means that there was none
        // yet. Later openings are compared with these values. If the file had 100 bytes at first
        // and has 120 when it is opened again, m_hasChanged becomes true and stays so, even if the
        // old content returns.
        if (m_sizeAtFirst < 0) {
            m_sizeAtFirst = file->size();
            m_modifiedAtFirst = file->modified();
        }
        m_hasChanged |= isChanged(file->size(), file->modified());
        m_number = file->number();
        m_file = file;
        return file;
    }
    // There are three stages. A change found by openFile() is final, and a file never opened can't
    // have changed. While a stream is open, the open file itself is asked. Otherwise the name is
    // looked up, and a difference counts only if the file number is still the same. A file that
    // was removed or replaced while closed thus gives false here, until a stream is opened on the
    // new content.
    bool hasChanged() const override {
        const std::scoped_lock lock(m_opening);
        if (m_hasChanged || m_sizeAtFirst < 0)
            return m_hasChanged;
        // The name may be another file's now, of which nothing was read.
        if (const std::shared_ptr<const platform::file> file = m_file.lock())
            return isChanged(file->size(), file->modified());
        platform::file_info now;
        return platform::get_file_info(path, now) && now.number == m_number && isChanged(now.size, now.modified);
    }
    CEDLString path;
    bool absolute = false;
    std::atomic<int> readError = 0; // This is the errno of a read that has failed.

private:
    bool isChanged(int64_t size, int64_t modified) const {
        return size != m_sizeAtFirst || modified != m_modifiedAtFirst;
    }

    mutable std::mutex m_opening; // This guards the rest.
    // The weak pointer doesn't keep the file open: it closes with the last stream that uses it,
    // and the next openFile() opens the name anew.
    std::weak_ptr<const platform::file> m_file;
    uint64_t m_number = 0;
    bool m_hasChanged = false; // A stream was opened on other content than the first.
    int64_t m_sizeAtFirst = -1, m_modifiedAtFirst = 0;
};

// Each stream has its own position and buffer, while m_name and the open file are shared with its
// clones. That works because the file is read only through read_at() with an explicit position, so
// no stream moves another.
class CFileStream : public virtual IRAInputStream, public IFileReader {
public:
    explicit CFileStream(const CFileStreamParams& params)
        : m_name(new CRCObjectSingle<CFileStreamFileName>(params.path)) {}
    explicit CFileStream(const shared_ptr<CFileStreamFileName>& name) : m_name(name) {}

    const CClassID& getClassID() const override { return CFileStreamParams::classID; }
    // The copy is closed and starts at 0. It shares m_name, so read errors and changes that either
    // stream meets are seen through both.
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory*) override {
        copy = new CRCObjectSingle<CFileStream>(m_name);
        return true;
    }

    bool isOpen() override { return m_file != nullptr; }
    void open() override {
        if (m_file)
            throwError(errOpenForRead, "Stream is already open");
        m_file = m_name->openFile();
        // The length is taken once per opening. If it is unknown, m_file is released again, so
        // that the stream counts as closed after the throw.
        m_length = m_file->size();
        if (m_length < 0) {
            m_file.reset();
            throwError(errOpenForRead, "The size of the file is unknown");
        }
        // Start and end are equal, which means an empty buffer, so the first small read fills it.
        // The new memory is left uninitialized; only bytes within the range are ever used.
        m_position = m_bufferStart = m_bufferEnd = 0;
        m_buffer = std::make_unique_for_overwrite<uint8_t[]>(bufferSize);
    }
    void close() override {
        m_file.reset();
        m_buffer.reset();
    }
    int64_t tell() override { return m_file ? m_position : -1; }

    uint8_t getByte() override {
        // close() frees the buffer but leaves its range as it was, so m_file has to be checked,
        // too.
        if (m_position >= m_bufferStart && m_position < m_bufferEnd && m_file)
            return m_buffer[m_position++ - m_bufferStart];
        uint8_t byte;
        // The qualified call doesn't go to a derived class's read(). A result of 0xff may be a
        // real byte, the end or a failure; only read() tells them apart.
        return CFileStream::read(&byte, 1) == 1 ? byte : 0xff;
    }

    // Each round takes bytes from the buffer, refills it or reads straight into the caller's
    // memory. With bytes 0 to 4096 buffered, a read of 300 at position 4000 copies 96, refills at
    // 4096 because the remaining 204 are fewer than directRead, and copies those. A read of 1000
    // there copies 96 and fetches the other 904 directly. The result is less than count only where
    // the file ends.
    int32_t read(void* buffer, int32_t count) override {
        if (!m_file || count < 0)
            return -1;
        auto* to = static_cast<uint8_t*>(buffer);
        int32_t done = 0;
        while (done < count) {
            int64_t got;
            if (m_position >= m_bufferStart && m_position < m_bufferEnd) {
                got = std::min<int64_t>(m_bufferEnd - m_position, count - done);
                std::memcpy(to + done, m_buffer.get() + (m_position - m_bufferStart), size_t(got));
            } else if (count - done < directRead) {
                // The range is set even when nothing came: the old content may be overwritten, so
                // it must become empty. After a success the next round does the copying, which is
                // why nothing is counted here.
                got = m_file->read_at(m_position, m_buffer.get(), bufferSize);
                m_bufferStart = m_position;
                m_bufferEnd = m_position + std::max<int64_t>(got, 0);
                if (got > 0)
                    continue;
            } else {
                got = m_file->read_at(m_position, to + done, size_t(count - done));
            }
            if (got < 0) {
                if (m_position <= m_length) // Damaged documents name places that no file can have.
                    m_name->readError = errno;
                return -1;
            }
            if (got == 0)
                break;
            m_position += got;
            done += int32_t(got);
        }
        return done;
    }

    // This goes by the length at opening, whereas read() stops only where the file gives no more
    // bytes.
    bool isAtEnd() override { return m_file && m_position >= m_length; }
    // The first test keeps the sum from overflowing. Skipping past the end succeeds and returns
    // the full count: at position 90 of 100 bytes, skip(50) returns 50 and leaves the position at
    // 140. A negative count moves back, but not before 0.
    int64_t skip(int64_t count) override {
        return count <= INT64_MAX - m_position && seek(m_position + count) ? count : -1;
    }
    bool getFileName(CEDLString& name) override {
        name = m_name->path;
        return !name.empty();
    }
    bool getFullFileName(CEDLString& path) override { return m_name->absolute && getFileName(path); }
    int64_t getLength() override { return m_file ? m_length : -1; }
    // Positions past the end are allowed.
    bool seek(int64_t position) override {
        // The buffer is kept, so going back to a place within its range needs no new read.
        if (!m_file || position < 0)
            return false;
        m_position = position;
        return true;
    }
    // The state can outlive the stream, so a caller may ask for errors after the stream is closed
    // or gone.
    shared_ptr<IFileReadState> getFileReadState() const override { return m_name; }

protected:
    const shared_ptr<CFileStreamFileName> m_name;

private:
    // Reads of at least this size go around the buffer.
    static constexpr int32_t directRead = 512;
    static constexpr size_t bufferSize = 4096;

    std::shared_ptr<const platform::file> m_file; // This is null while the stream is closed.
    int64_t m_length = 0;
    int64_t m_position = 0;
    // The buffer holds the file's bytes from m_bufferStart to m_bufferEnd.
    int64_t m_bufferStart = 0;
    int64_t m_bufferEnd = 0;
    // The buffer exists only while the stream is open, because a document keeps many closed ones.
    std::unique_ptr<uint8_t[]> m_buffer;
};

// Tells the host about each read: where it began and what it returned.
class CFileStreamWithCallback : public CFileStream {
public:
    explicit CFileStreamWithCallback(const CFileStreamWithCallbackParams& params)
        : CFileStream(params), m_params(params) {}
    CFileStreamWithCallback(const CFileStreamWithCallbackParams& params, const shared_ptr<CFileStreamFileName>& name)
        : CFileStream(name), m_params(params) {}

    const CClassID& getClassID() const override { return CFileStreamWithCallbackParams::classID; }
    // The copy reports to the same callback with the same context, so the host can't tell the two
    // streams apart by these.
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory*) override {
        copy = new CRCObjectSingle<CFileStreamWithCallback>(m_params, m_name);
        return true;
    }

    bool isOpen() override { return m_params.callback && CFileStream::isOpen(); }
    // The base class would take buffered bytes without calling read(). Going through read() here
    // reports single bytes, too. At the end the result is 0, not 0xff as in the base class.
    uint8_t getByte() override {
        uint8_t byte;
        return CFileStreamWithCallback::read(&byte, 1) == 1 ? byte : 0;
    }
    int32_t read(void* buffer, int32_t count) override {
        // The position is taken first, because the read moves it. The callback also hears of reads
        // that gave 0 or -1.
        int64_t position = tell();
        int32_t got = CFileStream::read(buffer, count);
        if (m_params.callback)
            m_params.callback(m_params.context, position, got);
        return got;
    }

private:
    const CFileStreamWithCallbackParams m_params;
};

// What is written is gathered in a buffer. Once a write fails, all later ones do until the stream is opened again.
class COutputFileStream : public virtual IRAOutputStream {
public:
    explicit COutputFileStream(const CFileStreamParams& params) : m_params(params) {}
    // close() can throw, and an exception that leaves a destructor would end the program.
    ~COutputFileStream() override { closeQuietly(*this); }

    const CClassID& getClassID() const override { return COutputFileStreamParams::classID; }

    bool isOpen() override { return m_file.is_open(); }
    void open() override {
        const CEDLString& path = m_params.path;
        // This has to come before the file is opened, because open_truncate would already have
        // emptied it.
        if (DrunVexa::isOpenSourceFile(path))
            throwError(errFileInUse, repairUtf8(path));
        if (m_file.is_open())
            throwError(errOpenForWrite, "Stream is already open");
        using namespace platform;
        const unsigned flags = open_write | open_create | (m_params.append ? open_append : open_truncate);
        if (!m_file.open(path, flags)) {
            CEDLString reason = system_error_text(errno);
            throwError(errOpenForWrite, repairUtf8("open() failed on file \"" + path + "\": " + reason));
        }
        // When appending, positions count from the start of the file, so tell() begins at its
        // present size. A negative size, when it is unknown, counts as 0.
        m_position = m_params.append ? std::max<int64_t>(m_file.size(), 0) : 0;
        m_buffered = 0;
        m_failed = false;
    }
    // Throws when what was written is lost, which nobody else would notice.
    void close() override {
        if (!m_file.is_open())
            return;
        // The file is closed also when the flush failed, and only then is the error thrown. An
        // earlier failed write makes flush() return false, so it is reported here again.
        bool written = flush();
        if (!m_file.close() || !written)
            throwError(errWrite);
    }
    int64_t tell() override { return m_file.is_open() && !m_failed ? m_position + m_buffered : -1; }

    int32_t write(const void* buffer, int32_t count) override {
        if (!m_file.is_open() || m_failed || count < 0)
            return -1;
        // With 32000 bytes waiting, 1000 more don't fit into 32768: the old ones are written and
        // the new ones start the buffer. A block of 32768 or more never fits behind waiting bytes,
        // so they are written before it and the order is kept.
        if (count > int32_t(sizeof m_buffer) - m_buffered && !flush())
            return -1;
        if (count >= int32_t(sizeof m_buffer)) {
            if (!writeOut(buffer, count))
                return -1;
        } else if (count > 0) {
            std::memcpy(m_buffer + m_buffered, buffer, size_t(count));
            m_buffered += count;
        }
        return count;
    }
    bool flush() override {
        // m_buffered is set to 0 before writeOut() adds the same count to m_position; otherwise
        // tell() would count these bytes twice.
        if (m_buffered && !m_failed)
            writeOut(m_buffer, std::exchange(m_buffered, 0));
        return !m_failed;
    }

    // Waiting bytes may reach beyond the file's present end: with 100 bytes in the file, position
    // 90 and 30 waiting, the length is 120. After a seek back the file's own size is the larger
    // one. A closed or failed stream gives -1 through tell().
    int64_t getLength() override {
        if (tell() < 0)
            return -1;
        int64_t size = m_file.size();
        return size < 0 ? -1 : std::max(size, m_position + m_buffered);
    }
    // The waiting bytes belong at the old position, so they must be written before the file is
    // moved.
    bool seek(int64_t position) override {
        if (!m_file.is_open() || position < 0 || !flush() || !m_file.seek(position))
            return false;
        m_position = position;
        return true;
    }

private:
    // Writes at the file's own position, because pipes take their data in order.
    bool writeOut(const void* bytes, int32_t count) {
        if (!m_file.write(bytes, size_t(count)))
            m_failed = true;
        // When appending to a file of 100 bytes to which somebody else has added 50, writing 10
        // gives 110 here, and the size then corrects it to 160. An unknown, negative size leaves
        // the position alone.
        m_position += count;
        if (m_params.append) // The data went to the end, where others may have added some, too.
            m_position = std::max(m_position, m_file.size());
        return !m_failed;
    }

    const CFileStreamParams m_params;
    platform::file m_file;
    int64_t m_position = 0; // The buffer begins at this position of the file.
    int32_t m_buffered = 0;
    bool m_failed = false;
    uint8_t m_buffer[32768];
};

} // namespace

// A null stream, or one that isn't an IFileReader, gives null, which throwIfReadFailed() below
// accepts as "nothing to report".
shared_ptr<IFileReadState> getReadState(const shared_ptr<IInputStream>& stream) {
    const auto* reader = dynamic_cast<const IFileReader*>(stream.get());
    return reader ? reader->getFileReadState() : nullptr;
}

void throwIfReadFailed(const shared_ptr<IFileReadState>& state) {
    if (state)
        state->throwIfReadFailed();
}

shared_ptr<IEDLObject> CFileStreamParams::create(CClassParams* params, IEDLClassFactory*) {
    return new CRCObjectSingle<CFileStream>(paramsAs<CFileStreamParams>(params));
}

shared_ptr<IEDLObject> CFileStreamWithCallbackParams::create(CClassParams* params, IEDLClassFactory*) {
    return new CRCObjectSingle<CFileStreamWithCallback>(paramsAs<CFileStreamWithCallbackParams>(params));
}

shared_ptr<IEDLObject> COutputFileStreamParams::create(CClassParams* params, IEDLClassFactory*) {
    return new CRCObjectSingle<COutputFileStream>(paramsAs<CFileStreamParams>(params));
}

// Making the stream doesn't open the file, so a missing one shows only when open() is called.
shared_ptr<IRAInputStream> IInputStream::createFromFile(IEDLClassFactory* factory, const CEDLString& path) {
    CFileStreamParams params;
    params.path = path;
    return makeStreamOrThrow<IRAInputStream>(factory, params, "Failed to allocate input stream");
}

shared_ptr<IRAInputStream> IInputStream::createFromFile(IEDLClassFactory* factory, const CEDLWString& path) {
    return createFromFile(factory, dizWideToUtf8String(path));
}

// An existing file stays untouched until open(); without append it is emptied then.
shared_ptr<IRAOutputStream> IOutputStream::createToFile(IEDLClassFactory* factory, const CEDLString& path,
                                                        bool append) {
    COutputFileStreamParams params;
    params.path = path;
    params.append = append;
    return makeStreamOrThrow<IRAOutputStream>(factory, params, "Failed to allocate output stream");
}

shared_ptr<IRAOutputStream> IOutputStream::createToFile(IEDLClassFactory* factory, const CEDLWString& path,
                                                        bool append) {
    return createToFile(factory, dizWideToUtf8String(path), append);
}

} // namespace DIZ
