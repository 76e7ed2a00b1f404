// A file that gets its name only when it is whole.
#pragma once

#include "controller/streams/edlstream.h"

namespace DrunVexa {

// It is written under another name in the same folder, and removed unless it is committed. A file that had the name
// stays as it is until then. Devices and pipes are written directly.
class COutputFile {
public:
    // Throws errOpenForWrite, or errFileInUse for a file that an input is reading.
    COutputFile(DIZ::IEDLClassFactory* factory, const DIZ::CEDLString& path);
    ~COutputFile();
    COutputFile(const COutputFile&) = delete;
    COutputFile& operator=(const COutputFile&) = delete;

    const DIZ::shared_ptr<DIZ::IOutputStream>& getStream() const { return m_stream; } // not open yet
    const DIZ::CEDLString& getTemporaryPath() const { return m_temporary.empty() ? m_path : m_temporary; }
    // Closes the stream and gives the file its name.
    void commit();

private:
    const DIZ::CEDLString m_path;
    DIZ::CEDLString m_temporary; // empty: there is nothing to rename or to remove
    DIZ::shared_ptr<DIZ::IOutputStream> m_stream;
};

} // namespace DrunVexa
