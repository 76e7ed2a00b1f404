// Converts PostScript or EPS to PDF with the SDK's distiller: sdkdistil SOURCE OUTPUT [key=value ...]
#include "app/messages.h"

#include "controller/losses.h"
#include "drunvexa/distiller/distiller.h"
#include "drunvexa/drunvexa.h"
#include "drunvexa/outputfile.h"
#include "platform/file.h"
#include "platform/pendingfile.h"
#include "platform/process.h"

#include <stdexcept>

using namespace DrunVexa;

int main(int argc, char** argv) {
    platform::occupy_standard_streams();
    platform::remove_pending_files_on_signals();
    if (argc < 3) {
        printMessage("Usage: sdkdistil SOURCE OUTPUT [key=value ...]");
        return 1;
    }
    try {
        const shared_ptr<CDrunVexa> root = getRoot(IDrunVexa::create());
        const shared_ptr<IDistiller> distiller = IDistiller::create(root);
        for (const std::string& setting : std::vector<std::string>(argv + 3, argv + argc)) {
            const size_t equals = setting.find('=');
            if (equals == std::string::npos)
                throw std::invalid_argument("Expected key=value: " + setting);
            const std::string key = setting.substr(0, equals);
            try {
                distiller->setParameter(key, setting.substr(equals + 1));
            } catch (const DIZ::IEDLError&) {
                // The value may be a password, which no log should keep.
                printMessage("The distiller has no setting " + key + ", or refuses its value");
                throw;
            }
        }
        COutputFile output(root.get(), argv[2]);
        DIZ::CLossReport losses;
        const DIZ::CLossScope scope(&losses);
        try {
            distiller->distill(DIZ::IInputStream::createFromFile(root.get(), argv[1]), output.getStream());
        } catch (const DIZ::IEDLError& error) {
            // The pages that were finished before an error make a complete file, unless the disk is full.
            platform::file_info written;
            if (error.getErrorCode() != DIZ::errWrite && platform::get_file_info(output.getTemporaryPath(), written) &&
                written.size > 0)
                output.commit();
            throw;
        }
        output.commit();
        printLosses("", losses);
        return 0;
    } catch (...) {
        printMessage(describeException());
        return exitCodeOfException();
    }
}
