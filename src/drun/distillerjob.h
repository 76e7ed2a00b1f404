// The jobs of the engine's distiller turn PostScript into PDF, and install fonts in the folders that later jobs use.
#pragma once

#include "drun/distillersettings.h"

namespace DIZ {

class ISession;

// Runs the whole conversion with an engine instance of its own. When the job fails, the pages that it had finished are
// in the output as a complete file, and the error is thrown. A job without pages fails too. The output is opened only
// when there is a file, and left open.
void beginDistillerJob(const shared_ptr<ISession>& session, const shared_ptr<IInputStream>& input,
                       const shared_ptr<IOutputStream>& output, const DrunVexa::DistillerSettings& settings);

// The first writes stubs that load the fonts of the map, and the second removes one font's. Either folder may be empty.
void writeDistillerStubs(const shared_ptr<ISession>& session, const DrunVexa::CDistillerFontMap& fonts,
                         const CEDLString& fontDirectory, const CEDLString& resourceDirectory);
void removeDistillerFont(const shared_ptr<ISession>& session, const CEDLString& name, const CEDLString& fontDirectory,
                         const CEDLString& resourceDirectory);

} // namespace DIZ
