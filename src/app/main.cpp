// The command-line front end.
#include "app/renderoptions.h"

#include "controller/edlerror.h"
#include "controller/textencoding.h"

#include <cstdio>

int main(int argc, char** argv) {
    try {
        CRenderOptions options;
        options.programName = argc > 0 ? argv[0] : "vexa";
        if (!options.parse({argv + (argc > 0), argv + argc}))
            return 1;
        std::fprintf(stderr, "%s: this version can't render documents yet\n", options.sourcePath.c_str());
        return 1;
    } catch (const DIZ::IEDLError& error) {
        const DIZ::CEDLWString text = error.getFormattedMessage(DIZ::getDIZErrorMessage(error.getErrorCode()));
        std::fprintf(stderr, "Exception thrown: %s\n", DIZ::dizWideToUtf8String(text).c_str());
        // The system keeps the low 8 bits; none of them set would read as success.
        return error.getErrorCode() & 0xff ? error.getErrorCode() : 1;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "std::exception thrown: %s\n", error.what());
        return 1;
    }
}
