// This file system shows SDK streams to an engine instance as files. Files that the engine makes lie in the session's
// temporary store.
#pragma once

#include "controller/streams/edlstream.h"
#include "controller/isession.h"
#include "controller/streams/tempstore.h"
#include "rip/kernel/filesystem.h"

#include <exception>
#include <map>

namespace DIZ {

// What first kept a stream of the host's from being opened or read, and from being written.
struct CStreamFailures {
    std::exception_ptr reading, writing;
};

// It holds the names that an instance finds on a device such as %diz%. Only the thread that runs the instance uses it.
class CEDLFS {
public:
    explicit CEDLFS(const shared_ptr<ISession>& session) : m_session(session) {}

    // Replaces whatever had the name. Where the stream can be cloned, each open file reads with a position of its own.
    void setStreamForFile(const shared_ptr<IEDLStream>& stream, const CEDLString& name);
    bool hasStreamForFile(const CEDLString& name) const;
    bool removeFile(const CEDLString& name) { return m_files.erase(name) != 0; }
    void removeAllFiles() { m_files.clear(); }
    // These throw what first kept one of the host's streams from being read or written, if anything did, and forget it.
    void rethrowReadFailure();
    void rethrowWriteFailure();
    void forgetFailures() { m_failures = {}; }

    // Returns a row for the engine's device table. This object must live as long as the instance.
    rip::fs_device getDevice(const char* name) const;

private:
    friend class CEDLVolume;
    shared_ptr<IEDLTempStoreObject> createTempFile(const CEDLString& name);

    shared_ptr<ISession> m_session;
    // Each file is a stream or an object of the temporary store.
    std::map<CEDLString, shared_ptr<IRCObject>, std::less<>> m_files;
    CStreamFailures m_failures;
};

// Copies the rest of an engine file into an object of the temporary store, but stops soon after `enough` bytes. What
// comes before an error in the data is kept, since it can still be shown; errIO is thrown when that is nothing.
shared_ptr<IEDLTempStoreObject> copyFileToStream(ISession& session, rip::rip_context* ctx, rip::ps_value file,
                                                 uint64_t enough = UINT64_MAX);

} // namespace DIZ
