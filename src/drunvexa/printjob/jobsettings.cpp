/*
 * Makes the settings, the file stream and the assembly that CPrintJobInput needs, as plain
 * functions that don't depend on the template's Interface.
 */
#include "drunvexa/printjob/jobsettings.h"

#include "drunvexa/assembly.h"

using namespace DIZ;

namespace DrunVexa {

shared_ptr<IDocumentAssembly> makeJobAssembly(const shared_ptr<CDrunVexa>& root, const shared_ptr<ISource>& source,
                                              const shared_ptr<IProgressMonitor>& monitor) {
    const shared_ptr<CDocAssembly> assembly(new CRCObjectSingle<CDocAssembly>);
    assembly->init(root, source, monitor);
    return assembly;
}

shared_ptr<IInputStream> makeJobFileStream(const shared_ptr<CDrunVexa>& root, const CEDLString& path) {
    return IInputStream::createFromFile(root.get(), path);
}

CPrintJobSettings makeDefaultJobSettings(const shared_ptr<CDrunVexa>& root) {
    CPrintJobSettings settings;
    // CPrintJobInput's PJL setters use this parser without a check for null, so the settings need
    // one from the start.
    settings.pjlParser = CPjlParser::createWithDefaults(root);
    return settings;
}

} // namespace DrunVexa
