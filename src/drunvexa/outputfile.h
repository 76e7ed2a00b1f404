// An output file gets its name only when it is complete.
#pragma once

#include "controller/streams/edlstream.h"
#include "controller/streams/tempstore.h"
#include "drunvexa/idrunvexa.h"
#include "platform/pendingfile.h"

namespace DrunVexa {

// Nothing is left of the file unless it is committed, and an older file of that name stays as it is until then. Devices
// and pipes are written directly.
class COutputFile {
public:
    // Throws errOpenForWrite, or errFileInUse for a file that an input is reading.
    COutputFile(const shared_ptr<IDrunVexa>& root, const DIZ::CEDLString& path);

    const DIZ::shared_ptr<DIZ::IOutputStream>& getStream() const { return m_stream; } // The caller opens it.
    const DIZ::CEDLString& getTemporaryPath() const { return m_pending.path().empty() ? m_path : m_pending.path(); }
    // Closes the stream and gives the file its name. A file for which temporary data was lost is refused: it may lack
    // something, although nobody has complained.
    void commit();

private:
    const shared_ptr<DIZ::IEDLTempStore> m_tempStore;
    const uint64_t m_refusedWrites; // as counted at the beginning
    const DIZ::CEDLString m_path;
    platform::pending_file m_pending; // Devices and pipes don't use it.
    DIZ::shared_ptr<DIZ::IOutputStream> m_stream;
};

} // namespace DrunVexa
