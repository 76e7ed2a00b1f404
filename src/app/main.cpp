// The command-line front end.
#include "app/messages.h"
#include "app/renderdocument.h"

#include "platform/memory.h"
#include "platform/pendingfile.h"
#include "platform/process.h"

#include <cstdio>

int main(int argc, char** argv) {
    platform::occupy_standard_streams();
    // Progress and warnings often go into one log, where a full buffer would end in the middle of a line.
    std::setvbuf(stdout, nullptr, _IOLBF, BUFSIZ);
    platform::keep_heap_memory();
    platform::remove_pending_files_on_signals();
    CRenderOptions options;
    try {
        options.programName = argc > 0 ? argv[0] : "vexa";
        if (!options.parse({argv + (argc > 0), argv + argc}))
            return 1;
        return renderDocument(options);
    } catch (...) {
        return reportFailure(options.sourcePath);
    }
}
