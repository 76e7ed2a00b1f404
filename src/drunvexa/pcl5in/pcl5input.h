// The PCL5 input: opens streams of PCL5 and HP-GL/2 jobs, with or without PJL headers. Each job is a document.
#pragma once

#include "drunvexa/printjob/jobsettings.h"

namespace DrunVexa {

// After setMode(true) the content of each page can be fetched only once.
class IPCL5Input : public IPrintJobInput {
public:
    static shared_ptr<IPCL5Input> create(const shared_ptr<CDrunVexa>& root,
                                         const shared_ptr<IProgressMonitor>& monitor);

    // Says whether blocks of PRESCRIBE commands, "!R! ... EXIT;", are left out of the text.
    virtual void setSkipPrescribe(bool skip) = 0;
    // Permanent fonts, symbol sets and macros reach the later jobs of a stream. With a store they reach those of every
    // stream that is opened with it, by any input. For null a new store is made and handed back.
    virtual void setPermanentResourceStore(shared_ptr<DIZ::IRCObject>& store) = 0;
};

} // namespace DrunVexa
