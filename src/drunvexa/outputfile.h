// A file that gets its name only when it is whole.
#pragma once

#include "controller/streams/edlstream.h"
#include "platform/pendingfile.h"

namespace DrunVexa {

// Nothing is left of it unless it is committed, and a file that had the name stays as it is until then. Devices and
// pipes are written directly.
class COutputFile {
public:
    // Throws errOpenForWrite, or errFileInUse for a file that an input is reading.
    COutputFile(DIZ::IEDLClassFactory* factory, const DIZ::CEDLString& path);

    const DIZ::shared_ptr<DIZ::IOutputStream>& getStream() const { return m_stream; } // not open yet
    const DIZ::CEDLString& getTemporaryPath() const { return m_pending.path().empty() ? m_path : m_pending.path(); }
    // Closes the stream and gives the file its name.
    void commit();

private:
    const DIZ::CEDLString m_path;
    platform::pending_file m_pending; // Unused for devices and pipes.
    DIZ::shared_ptr<DIZ::IOutputStream> m_stream;
};

} // namespace DrunVexa
