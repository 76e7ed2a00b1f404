// SDK streams as files of an engine instance. Its temporary files lie in the session's temporary store.
#pragma once

#include "controller/streams/edlstream.h"
#include "controller/isession.h"
#include "controller/streams/tempstore.h"
#include "rip/kernel/filesystem.h"

#include <map>

namespace DIZ {

// The names that an instance finds on %diz% and %temp%. Used by the thread that runs the instance.
class CEDLFS {
public:
    explicit CEDLFS(const shared_ptr<ISession>& session) : m_session(session) {}

    // Replaces what had the name. Each open file reads with a position of its own where the stream can be copied.
    void setStreamForFile(const shared_ptr<IEDLStream>& stream, const CEDLString& name);
    bool hasStreamForFile(const CEDLString& name) const;
    bool removeFile(const CEDLString& name) { return m_files.erase(name) != 0; }
    void removeAllFiles() { m_files.clear(); }

    // A row of the device table; this object must live as long as the instance.
    rip::fs_device getDevice(const char* name) const;

private:
    friend class CEDLVolume;
    shared_ptr<IEDLTempStoreObject> createTempFile(const CEDLString& name);

    shared_ptr<ISession> m_session;
    std::map<CEDLString, shared_ptr<IRCObject>, std::less<>> m_files; // streams, and objects of the temporary store
};

// Copies the rest of an engine file into an object of the temporary store. What comes before an error in the data is
// kept, since it can still be shown; errIO is thrown when that is nothing.
shared_ptr<IEDLTempStoreObject> copyFileToStream(ISession& session, rip::rip_context* ctx, rip::ps_value file);

} // namespace DIZ
