// The jobs of the engine's distiller turn PostScript into PDF, and install fonts in the folders that later jobs use.
#pragma once

#include "drun/distillersettings.h"
#include "drun/drunpool.h"

#include <memory>

namespace DIZ {

class CDistillerJob;

// An engine that has converted a document waits here for the next one, since starting an engine takes longer than
// converting a short document. After an error, or when the document has changed more than can be taken back, it isn't
// used again.
class CDistillerJobs {
public:
    explicit CDistillerJobs(const shared_ptr<ISession>& session);
    ~CDistillerJobs();

    // Runs a whole conversion. When the job fails, the pages that it had finished are in the output as a complete file,
    // and the error is thrown. A job without pages fails too. The output is opened only when there is a file, and left
    // open.
    void convert(const shared_ptr<IInputStream>& input, const shared_ptr<IOutputStream>& output,
                 const DrunVexa::DistillerSettings& settings);
    void clear();

private:
    const shared_ptr<ISession> m_session;
    CIdleJobs<std::unique_ptr<CDistillerJob>> m_idle;
};

// The first writes stubs that load the fonts of the map, and the second removes one font's. Either folder may be empty.
void writeDistillerStubs(const shared_ptr<ISession>& session, const DrunVexa::CDistillerFontMap& fonts,
                         const CEDLString& fontDirectory, const CEDLString& resourceDirectory);
void removeDistillerFont(const shared_ptr<ISession>& session, const CEDLString& name, const CEDLString& fontDirectory,
                         const CEDLString& resourceDirectory);

} // namespace DIZ
