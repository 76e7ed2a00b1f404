// The command-line front end.
#include "app/messages.h"
#include "app/renderdocument.h"

#include "platform/memory.h"

int main(int argc, char** argv) {
    platform::keep_heap_memory();
    try {
        CRenderOptions options;
        options.programName = argc > 0 ? argv[0] : "vexa";
        if (!options.parse({argv + (argc > 0), argv + argc}))
            return 1;
        return renderDocument(options);
    } catch (...) {
        printMessage(describeException());
        return exitCodeOfException();
    }
}
