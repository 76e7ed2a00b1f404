/*
 * Gives an engine instance named files that are really host streams or objects of the temporary
 * store. A volume made at mount time looks up names in the map of its CEDLFS, opens what it finds
 * and wraps it in a handle for the engine. Reading and writing then go through that handle, while
 * exceptions are turned into plain failure results. The first exception of each direction stays in
 * a record shared by the handles and the CEDLFS, until it is rethrown or cleared. A separate
 * function copies an engine file the other way, into a temporary object.
 */
#include "drun/edlfs.h"

#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/hostservices.h"
#include "controller/messages/abortscope.h"
#include "drun/druninstance.h"
#include "platform/memory.h"
#include "rip/kernel/context.h"
#include "rip/kernel/file.h"
#include "rip/kernel/shortage.h"

#include <algorithm>

namespace DIZ {

namespace {

using rip::fs_handle;
using rip::rip_context;
using rip::rip_status;

// Both are negative, so neither can be taken for a byte count.
constexpr int64_t readAtEnd = -1, readFailed = -2;

// SDK errors end here: the engine gets a failure, and its job the text. The job's first failure is kept for its host.
template<class R, class F> R guarded(CEDLString& failure, std::exception_ptr& firstFailure, R failed, F&& call) {
    try {
        return call();
    } catch (const std::exception& error) {
        // For SDK errors isFatal decides; of other exceptions only bad_alloc goes on. A rethrown
        // error leaves both the text and the record untouched.
        const auto* const own = dynamic_cast<const IEDLError*>(&error);
        if (own ? isFatal(*own) : dynamic_cast<const std::bad_alloc*>(&error) != nullptr)
            throw;
        // The text is replaced by each new failure but the exception is not, so the two may come
        // from different errors.
        failure = error.what();
        if (!firstFailure)
            firstFailure = std::current_exception();
        return failed;
    }
}

// A stream of the host's: read, written, or both.
class CStreamHandle : public fs_handle {
public:
    // The first failures are left in `failures`. The store is that of a temporary file, or null.
    CStreamHandle(const shared_ptr<IInputStream>& input, const shared_ptr<IOutputStream>& output,
                  CStreamFailures& failures, const shared_ptr<IEDLTempStore>& store = nullptr)
        : m_input(input), m_output(output), m_random(dynamic_cast<IRAStream*>(input.get())), m_failures(failures),
          m_store(store) {
        // The input's face comes first. The raw pointer stays valid because the two shared
        // pointers keep its object alive.
        if (!m_random)
            m_random = dynamic_cast<IRAStream*>(output.get());
    }

    int64_t read(rip_context*, uint8_t* to, int64_t n) override {
        if (!m_input) {
            dizDebugMessage("DIZ::CEDLStreamFSFile::read", "Stream not readable!");
            return readFailed;
        }
        return guarded(m_failure, m_failures.reading, readFailed, [&] {
            if (!settle(false))
                return readAtEnd;
            // One call delivers at most INT32_MAX bytes, so a larger request gets a short count
            // and the caller has to ask again.
            const int32_t got = m_input->read(to, int32_t(std::min<int64_t>(n, INT32_MAX)));
            if (got < 0)
                return readFailed;
            return got == 0 ? readAtEnd : int64_t(got);
        });
    }
    bool write(rip_context* ctx, const uint8_t* from, int64_t n) override {
        return m_output && guardedWrite(ctx, [&] {
                   if (!settle(true))
                       return false;
                   // The stream takes 32-bit counts, so large data go in pieces: 5,000,000,000
                   // bytes become two of 2,147,483,647 and one of 705,032,706. The last step makes
                   // n negative, which ends the loop.
                   for (; n > 0; from += INT32_MAX, n -= INT32_MAX) {
                       if (!m_output->completeWrite(from, int32_t(std::min<int64_t>(n, INT32_MAX))))
                           return false;
                   }
                   return true;
               });
    }
    bool flush(rip_context* ctx) override {
        return !m_output || guardedWrite(ctx, [&] { return m_output->flush(); });
    }
    // seek uses m_random without a test, so it may only be called where this is true.
    bool can_seek() const override { return m_random; }
    bool seek(rip_context*, int64_t position) override {
        return guarded(m_failure, m_failures.reading, false, [&] {
            const int64_t length = m_random->getLength();
            // With a length of 100, position 250 is only noted and the seek succeeds; position 100
            // goes to the stream and drops any position still waiting. A negative length tells
            // nothing, so the stream itself decides.
            m_beyondEnd = length >= 0 && position > length ? position : 0;
            return m_beyondEnd || m_random->seek(position);
        });
    }
    int64_t size(rip_context*) override {
        return m_random ? guarded(m_failure, m_failures.reading, int64_t(-1), [&] { return m_random->getLength(); })
                        : -1;
    }
    // The pointer leads into m_failure, so it holds only until the next failure changes the text.
    const char* failure_text() const override { return m_failure.empty() ? nullptr : m_failure.c_str(); }

private:
    // Goes to a position that lay behind the end, if the file has grown that far or is about to be written.
    bool settle(bool writes) {
        if (!m_beyondEnd)
            return true;
        // If 250 waits, a read goes on once the length is at least 250; before that the caller
        // reports the end of the file. A write seeks there at once. When this fails the position
        // keeps waiting, so a later call tries again.
        if ((!writes && m_beyondEnd > m_random->getLength()) || !m_random->seek(m_beyondEnd))
            return false;
        m_beyondEnd = 0;
        return true;
    }

    // This never throws: the engine also writes when it closes the files of a job that is given up.
    template<class F> bool guardedWrite(rip_context* ctx, F&& call) {
        try {
            // A false result and an exception end in the same handler, because false is turned
            // into an exception below.
            if (call())
                return true;
            // The store is asked first: if it throws an error of its own, that one is recorded
            // instead of the general errWrite.
            if (m_store)
                m_store->requireNoRefusalsSince(0);
            throwError(errWrite, "The data could not be written");
        } catch (const std::exception& error) {
            const auto* own = dynamic_cast<const IEDLError*>(&error);
            // Since nothing is rethrown here, a lack of memory has to be noted in the engine's
            // context, or it would look like any other failed write.
            if (own ? own->getErrorCode() == errOutOfMemory : dynamic_cast<const std::bad_alloc*>(&error) != nullptr)
                rip::mem_note_shortage(ctx);
            if (!m_failures.writing)
                m_failures.writing = std::current_exception();
            m_failure = error.what();
            return false;
        }
    }

    shared_ptr<IInputStream> m_input;
    shared_ptr<IOutputStream> m_output;
    IRAStream* m_random; // a face of one of the two, or null
    // Many streams refuse positions behind their end, or grow at once. In a file such a place has nothing to read, and
    // only writing there makes the file longer. The position waits here meanwhile; 0 means that none does.
    int64_t m_beyondEnd = 0;
    // The record belongs to the CEDLFS, which must therefore outlive the handle.
    CStreamFailures& m_failures;
    const shared_ptr<IEDLTempStore> m_store;
    CEDLString m_failure;
};

} // namespace

// The volume holds no files itself, so all volumes mounted from one CEDLFS see the same names and
// changes.
class CEDLVolume : public rip::fs_volume {
public:
    explicit CEDLVolume(CEDLFS& files) : m_files(files) {
        params.block_size = 1;
        params.searchable = false;
    }

    std::unique_ptr<fs_handle> open_handle(rip_context*, std::string_view name, uint32_t mode,
                                           rip_status* error) override {
        *error = rip_status::undefinedfilename;
        CEDLString failure;
        // A mode that both reads and writes counts as writing, so a failure to open it is found by
        // rethrowWriteFailure.
        const bool writes = mode & (rip::mode_write | rip::mode_append);
        std::unique_ptr<fs_handle> handle =
            guarded(failure, writes ? m_files.m_failures.writing : m_files.m_failures.reading,
                    std::unique_ptr<fs_handle>(), [&] { return open(CEDLString(name), mode); });
        if (!failure.empty()) // The engine only hears that there is no such file.
            dizDebugMessage("DIZ::CEDLStreamFSFile::init", "Could not open stream!");
        return handle;
    }
    rip_status status(rip_context* ctx, std::string_view name, rip::fs_status& status) override {
        rip_status error;
        // The file is really opened to learn its size, and closed again on return. An unknown size
        // of -1 is reported as 0.
        const std::unique_ptr<fs_handle> handle = open_handle(ctx, name, rip::mode_read, &error);
        if (!handle)
            return error;
        status.is_directory = false;
        status.bytes = std::max<int64_t>(handle->size(ctx), 0);
        return rip_status::ok;
    }
    rip_status remove(rip_context*, std::string_view name) override {
        return m_files.removeFile(CEDLString(name)) ? rip_status::ok : rip_status::undefinedfilename;
    }
    rip_status rename(rip_context*, std::string_view from, std::string_view to) override {
        const auto found = m_files.m_files.find(from);
        if (found == m_files.m_files.end())
            return rip_status::undefinedfilename;
        // The file is taken out and its old entry erased before the new one is set. In the other
        // order, renaming a file to its own name would lose it. A file that already has the new
        // name is replaced.
        shared_ptr<IRCObject> file = std::move(found->second);
        m_files.m_files.erase(found);
        m_files.m_files[CEDLString(to)] = std::move(file);
        return rip_status::ok;
    }
    rip_status list(rip_context*, std::string_view directory, std::vector<rip::fs_entry>& entries) override {
        // Names aren't split into folders: any other directory lists nothing, yet that is no
        // error.
        if (directory.empty()) {
            for (const auto& [name, file] : m_files.m_files)
                entries.push_back({name, false});
        }
        return rip_status::ok;
    }

private:
    std::unique_ptr<fs_handle> open(const CEDLString& name, uint32_t mode) {
        const auto found = m_files.m_files.find(name);
        const shared_ptr<IRCObject> file = found == m_files.m_files.end() ? nullptr : found->second;
        const bool writes = mode & (rip::mode_write | rip::mode_append);
        // A host stream gets its output face only when the mode writes. If it has none,
        // mode_create lets control go on below, where a new temporary file takes over the name.
        if (const shared_ptr<IEDLStream> stream = dynamicCast<IEDLStream>(file)) {
            shared_ptr<IOutputStream> output = dynamicCast<IOutputStream>(stream);
            if (!writes || output)
                return openStream(stream, writes ? output : nullptr, mode);
            if (!(mode & rip::mode_create))
                return nullptr; // the host's file can only be read
        }
        shared_ptr<IEDLTempStoreObject> object = dynamicCast<IEDLTempStoreObject>(file);
        // An existing temporary object is reused with its data. To truncate doesn't empty it: a
        // new object takes its place in the map.
        if (!object || mode & rip::mode_truncate) {
            if (!(mode & (rip::mode_create | rip::mode_truncate)))
                return nullptr;
            constexpr uint64_t leastRoomOnDisk = 1 << 30; // The marks of a million paths take some hundred megabytes.
            // This comes before createTempFile, so a refusal leaves the name as it was. Reused
            // objects skip the test.
            if (mode & rip::mode_on_disk && m_files.m_session->getTempStore()->getDiskRoom() < leastRoomOnDisk)
                return nullptr;
            object = m_files.createTempFile(name);
            if (mode & rip::mode_on_disk)
                object->moveToDisk();
        }
        if (!writes) {
            const shared_ptr<IRAInputStream> reader = object->createReader(false);
            reader->open();
            return std::make_unique<CStreamHandle>(reader, nullptr, m_files.m_failures);
        }
        const shared_ptr<IRAInputOutputStream> both = object->createReaderWriter();
        both->open();
        // One object serves as input and output. The store goes along so that a failed write can
        // ask it for the cause.
        return std::make_unique<CStreamHandle>(both, both, m_files.m_failures, m_files.m_session->getTempStore());
    }

    std::unique_ptr<fs_handle> openStream(const shared_ptr<IEDLStream>& stream, const shared_ptr<IOutputStream>& output,
                                          uint32_t mode) {
        shared_ptr<IInputStream> input = mode & rip::mode_read ? dynamicCast<IInputStream>(stream) : nullptr;
        if (!input && !output)
            return nullptr;
        // Only pure readers get a clone. A stream that is also written is used itself, so that
        // reading and writing concern the same stream.
        const shared_ptr<IInputStream> copy =
            input && !output ? cloneInputStream(input, m_files.m_session->getFactory()) : nullptr;
        // Without a clone the original is used, and files opened on it at the same time share its
        // position.
        if (copy)
            input = copy;
        // When both faces are present they belong to the same stream, so opening it through one is
        // enough.
        IEDLStream& opened = input ? static_cast<IEDLStream&>(*input) : *output;
        if (copy || !opened.isReady()) // some streams say that they are open before they are
            opened.open();
        return std::make_unique<CStreamHandle>(input, output, m_files.m_failures);
    }

    CEDLFS& m_files;
};

void CEDLFS::setStreamForFile(const shared_ptr<IEDLStream>& stream, const CEDLString& name) {
    if (!stream)
        throwExplained(errBadArguments, "DIZ::CEDLFS::setStreamForFile", "No stream!");
    m_files[name] = stream;
    // Streams must therefore be set before the job starts, as setting one later would drop
    // failures not yet rethrown.
    m_failures = {}; // They were an earlier job's.
}

void CEDLFS::rethrowReadFailure() {
    // The exchange empties the record before the throw, so a second call does nothing until
    // another failure occurs.
    if (m_failures.reading)
        std::rethrow_exception(std::exchange(m_failures.reading, nullptr));
}
void CEDLFS::rethrowWriteFailure() {
    if (m_failures.writing)
        std::rethrow_exception(std::exchange(m_failures.writing, nullptr));
}

bool CEDLFS::hasStreamForFile(const CEDLString& name) const {
    const auto found = m_files.find(name);
    // Temporary files don't count: for a name that the engine made itself the result is false.
    return found != m_files.end() && dynamic_cast<IEDLStream*>(found->second.get());
}

shared_ptr<IEDLTempStoreObject> CEDLFS::createTempFile(const CEDLString& name) {
    shared_ptr<IEDLTempStoreObject> object = m_session->getTempStore()->createTempObject();
    m_files[name] = object;
    return object;
}

rip::fs_device CEDLFS::getDevice(const char* name) const {
    return {.name = name,
            .mount = [](rip_context*, const rip::fs_device& device, rip_status*) -> std::unique_ptr<rip::fs_volume> {
                // The table's pointer is const, but the volume changes the map, so the CEDLFS
                // itself must not be a const object.
                return std::make_unique<CEDLVolume>(*static_cast<CEDLFS*>(const_cast<void*>(device.data)));
            },
            .data = this,
            .searchable = false};
}

shared_ptr<IEDLTempStoreObject> copyFileToStream(ISession& session, rip_context* ctx, rip::ps_value file,
                                                 uint64_t enough) {
    if (!rip::ps_is_file(file))
        throwError(errIO);
    const shared_ptr<IEDLTempStoreObject> object = session.getTempStore()->createTempObject();
    const shared_ptr<IRAOutputStream> writer = object->createWriter();
    writer->open();
    rip::file_body& data = *rip::ps_as_file(file)->body;
    uint64_t copied = 0;
    for (bool isFirst = true; copied < enough; isFirst = false) {
        // This runs once for each filling of the buffer, so a long copy can be given up in
        // between.
        DrunVexa::CAbortScope::throwIfAborted();
        platform::follow_heap_growth();
        // The buffer is emptied completely before the limit is tested again. If `enough` is 1000
        // and 4096 bytes are waiting, all 4096 are copied; if it is 0, the object stays empty.
        while (data.avail > 0) {
            // Pieces of at most 2^30 bytes keep the count within the writer's 32 bits.
            const int64_t count = std::min<int64_t>(data.avail, 1 << 30);
            writer->completeWriteOrThrow(data.ptr, int32_t(count));
            data.take(count);
            copied += uint64_t(count);
        }
        const rip::file_step step = rip::ps_file_fill(ctx, rip::ps_as_file(file));
        // An interrupt also makes the filling fail, so it is tested first; otherwise an aborted
        // job would pass for damaged data.
        if (step == rip::file_step::failed && ctx->pending_interrupt.load() != rip::rip_status::ok)
            throwError(errAborted);
        if (step == rip::file_step::ready)
            continue;
        if (step == rip::file_step::failed && isFirst)
            throwError(rip::mem_was_short(ctx) ? errOutOfMemory : errIO);
        break; // Data that are damaged later count up to there.
    }
    // A shortage may have ended the data early, so even a copy that seems complete is refused.
    if (rip::mem_was_short(ctx))
        throwError(errOutOfMemory);
    writer->close();
    return object;
}

} // namespace DIZ
