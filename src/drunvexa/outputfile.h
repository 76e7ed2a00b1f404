// An output file gets its name only when it is complete.
#pragma once

#include "controller/streams/edlstream.h"
#include "platform/pendingfile.h"

namespace DrunVexa {

// Nothing is left of the file unless it is committed, and an older file of that name stays as it is until then. Devices
// and pipes are written directly.
class COutputFile {
public:
    // Throws errOpenForWrite, or errFileInUse for a file that an input is reading.
    COutputFile(DIZ::IEDLClassFactory* factory, const DIZ::CEDLString& path);

    const DIZ::shared_ptr<DIZ::IOutputStream>& getStream() const { return m_stream; } // The caller opens it.
    const DIZ::CEDLString& getTemporaryPath() const { return m_pending.path().empty() ? m_path : m_pending.path(); }
    // Closes the stream and gives the file its name.
    void commit();

private:
    const DIZ::CEDLString m_path;
    platform::pending_file m_pending; // Devices and pipes don't use it.
    DIZ::shared_ptr<DIZ::IOutputStream> m_stream;
};

} // namespace DrunVexa
