// Converts PostScript or EPS to PDF with the SDK's distiller: sdkdistil SOURCE OUTPUT [key=value ...]
#include "app/messages.h"

#include "drunvexa/distiller/distiller.h"
#include "drunvexa/drunvexa.h"

#include <stdexcept>

using namespace DrunVexa;

int main(int argc, char** argv) {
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
            distiller->setParameter(setting.substr(0, equals), setting.substr(equals + 1));
        }
        distiller->distill(DIZ::IInputStream::createFromFile(root.get(), argv[1]),
                           DIZ::IOutputStream::createToFile(root.get(), argv[2], false));
        return 0;
    } catch (...) {
        printMessage(describeException());
        return exitCodeOfException();
    }
}
