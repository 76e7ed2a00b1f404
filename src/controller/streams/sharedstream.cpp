// Several readers share one source here, and each may run on a thread of its own. Each has its own position. The
// arbitrator opens the source for the first of them, closes it after the last, and lets one read at a time.
#include "controller/values/edlbuffer.h"
#include "controller/attempt.h"
#include "controller/edllock.h"
#include "controller/streams/sourcestream.h"

#include <set>

namespace DIZ {

class CSharedStream;

// Readers are held as plain pointers that serve only as keys. Each CSharedStream must therefore
// sign off before it dies, which its destructor does through close().
class CSharedStreamArbitrator : public IRCObject {
public:
    explicit CSharedStreamArbitrator(const shared_ptr<IRAInputStream>& source) : m_source(source) {
        if (!source)
            throwError(errBadArguments);
    }

    // Returns the length of the source.
    int64_t addReader(const CSharedStream* reader) {
        // The lock spans the test and the opening, so two first readers on different threads can't
        // both open the source.
        CEDLLock lock(m_lock);
        if (m_readers.empty())
            m_source->open();
        if (m_length < 0)
            m_length = m_source->getLength();
        if (m_length < 0) {
            // No reader is registered yet that would close the source later, so this call undoes
            // its own open().
            if (m_readers.empty())
                m_source->close();
            throwError(errIO);
        }
        m_readers.insert(reader);
        return m_length;
    }
    void removeReader(const CSharedStream* reader) {
        CEDLLock lock(m_lock);
        // Only a reader that was really removed can be the last one, so a repeated call doesn't
        // close the source again.
        if (m_readers.erase(reader) && m_readers.empty())
            m_source->close();
    }
    bool read(int64_t position, void* buffer, int32_t count) {
        CEDLLock lock(m_lock);
        try {
            // The source has one position for all readers, so moving it and reading must share one
            // lock. Otherwise another thread could move it in between.
            return m_source->seek(position) && m_source->completeRead(buffer, count);
        } catch (const IEDLError& error) {
            if (isFatal(error))
                throw;
            return false;
        }
    }
    bool getFileName(CEDLString& name) {
        CEDLLock lock(m_lock);
        return m_source->getFileName(name);
    }
    bool getFullFileName(CEDLString& path) {
        CEDLLock lock(m_lock);
        return m_source->getFullFileName(path);
    }
    shared_ptr<IFileReadState> getFileReadState() const { return getReadState(m_source); }

private:
    CEDLCriticalSection m_lock;
    const shared_ptr<IRAInputStream> m_source; // It is open while there are readers.
    int64_t m_length = -1;                     // The source is asked once.
    std::set<const CSharedStream*> m_readers;
};

// Position, length and read-ahead buffer belong to one stream and have no lock, so a stream must
// be used by one thread at a time. Another thread takes a clone, which shares only the arbitrator.
class CSharedStream : public virtual IRAInputStream, public IFileReader {
public:
    explicit CSharedStream(const CSharedStreamClassParams& params) : m_arbitrator(params.arbitrator) {}
    ~CSharedStream() override { closeQuietly(*this); }

    const CClassID& getClassID() const override { return CSharedStreamClassParams::classID; }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        if (!m_arbitrator || !factory)
            return false;
        CSharedStreamClassParams params;
        params.arbitrator = m_arbitrator;
        copy = makeStream<IEDLObject>(factory, params);
        return bool(copy);
    }

    bool isOpen() override { return m_open; }
    void open() override {
        if (!m_arbitrator)
            throwError(errOpenForRead, "Internal Error: Shared stream arbitrator object missing");
        // This may throw, so the stream is marked open only afterwards. A second open() merely
        // returns to the start, since the set keeps each reader once.
        m_length = m_arbitrator->addReader(this);
        m_position = 0;
        m_open = true;
    }
    void close() override {
        if (m_open)
            m_arbitrator->removeReader(this);
        m_open = false;
        m_position = -1;
        m_ahead.resize(0);
    }
    int64_t tell() override { return m_open ? m_position : -1; }

    int32_t read(void* buffer, int32_t count) override {
        if (!m_open || count < 0 || !buffer)
            return -1;
        // While the stream is open, m_position never passes m_length, so the rest isn't negative:
        // at 90 of 100, a read of 20 becomes 10.
        count = int32_t(std::min<int64_t>(count, m_length - m_position));
        if (count == 0)
            return 0;
        // If filling the buffer fails, exactly the requested bytes are still tried directly.
        if (const uint8_t* bytes = readAhead(count))
            std::memcpy(buffer, bytes, size_t(count));
        else if (!m_arbitrator->read(m_position, buffer, count))
            return -1;
        m_position += count;
        return count;
    }
    bool isAtEnd() override { return m_position == m_length; }
    int64_t skip(int64_t count) override {
        if (!m_open)
            return -1;
        count = std::clamp<int64_t>(count, 0, m_length - m_position);
        // Skipping and seeking only change this number. The source is moved at the next read that
        // misses the buffer.
        m_position += count;
        return count;
    }
    bool getFileName(CEDLString& name) override { return m_arbitrator && m_arbitrator->getFileName(name); }
    bool getFullFileName(CEDLString& path) override { return m_arbitrator && m_arbitrator->getFullFileName(path); }
    shared_ptr<IFileReadState> getFileReadState() const override {
        return m_arbitrator ? m_arbitrator->getFileReadState() : nullptr;
    }
    int64_t getLength() override { return m_length; }
    bool seek(int64_t position) override {
        if (!m_open || position < 0 || position > m_length)
            return false;
        m_position = position;
        return true;
    }

private:
    static constexpr int32_t aheadSize = 4096;

    // Serves small reads without the lock and the source. Returns null when the bytes must be read directly.
    const uint8_t* readAhead(int32_t count) {
        // With 4096 bytes buffered from 1000 on, a read of 50 at 1100 has offset 100 and is a hit,
        // as 150 <= 4096.
        int64_t offset = m_position - m_aheadStart;
        if (offset >= 0 && offset + count <= int64_t(m_ahead.length()))
            return m_ahead.data() + offset;
        // A miss of 512 bytes or more goes straight to the caller's memory and leaves the buffer's
        // content for later reads.
        if (count >= aheadSize / 8)
            return nullptr;
        // read() has cut count to the rest of the source, so this covers it even near the end: at
        // 4000 of 5000, 1000 bytes are fetched.
        m_ahead.resize(uint32_t(std::min<int64_t>(aheadSize, m_length - m_position)));
        m_aheadStart = m_position;
        if (m_arbitrator->read(m_position, m_ahead.data(), int32_t(m_ahead.length())))
            return m_ahead.data();
        // A failed read may have left anything here, so the buffer is emptied and can't produce a
        // hit.
        m_ahead.resize(0);
        return nullptr;
    }

    shared_ptr<CSharedStreamArbitrator> m_arbitrator;
    bool m_open = false;
    int64_t m_position = 0;
    int64_t m_length = -1; // It is known from the first open.
    CEDLBuffer m_ahead;
    int64_t m_aheadStart = 0;
};

CSharedStreamClassParams::CSharedStreamClassParams() = default;
CSharedStreamClassParams::~CSharedStreamClassParams() = default;

shared_ptr<IEDLObject> CSharedStreamClassParams::create(CClassParams* params, IEDLClassFactory*) {
    return new CRCObjectSingle<CSharedStream>(paramsAs<CSharedStreamClassParams>(params));
}

static shared_ptr<IRAInputStream> shareSource(IEDLClassFactory* factory, const shared_ptr<IRAInputStream>& source) {
    CSharedStreamClassParams params;
    params.arbitrator = new CRCObjectSingle<CSharedStreamArbitrator>(source);
    return makeStreamOrThrow<IRAInputStream>(factory, params, "Failed to allocate input stream");
}

shared_ptr<IRAInputStream> IInputStream::createShared(IEDLClassFactory* factory,
                                                      const shared_ptr<IRAInputStream>& source) {
    if (!factory || !source)
        throwError(errBadArguments);
    // A shared stream comes back as the same object with the same position, not as a new reader.
    // Callers who need a position of their own clone it.
    if (dynamicCast<CSharedStream>(source))
        return source;
    return shareSource(factory, cloneRAInputStream(source, factory));
}

shared_ptr<IRAInputStream> IInputStream::createSharedFromFile(IEDLClassFactory* factory, const CEDLString& path) {
    if (!factory || path.empty())
        throwError(errBadArguments);
    // The file stream is new and has no other user, so it isn't cloned as in createShared().
    return shareSource(factory, createFromFile(factory, path));
}

} // namespace DIZ
