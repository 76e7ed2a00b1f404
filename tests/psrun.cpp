// psrun [-l FOLDER | -r | -d OUT.pdf | -x OUT.ps] FILE...: runs PostScript files as jobs of one engine instance and
// prints what it writes. The folder holds the start file, kernel.ps; with -r the instance starts as those that render
// do, with -d as a distiller, with -x as a translator. A job may choose other options for that one with an OutputDevice
// that writes %diz%out.ps too. Ends with 1 when a job ends the job server, or nothing was written for OUT.
//
// Jobs read and write files in the current folder and below it, also by absolute names: /tmp/a.tif is ./tmp/a.tif,
// unless the current folder is /tmp or lies above it. Folders are made as needed.
#include "psinstance.h"

#include "app/messages.h"
#include "controller/streams/edlstream.h"
#include "controller/streams/tempstore.h"
#include "drun/edlfs.h"
#include "drunvexa/idrunvexa.h"
#include "platform/file.h"
#include "platform/pendingfile.h"
#include "rip/kernel/filesystem.h"

#include <cstdint>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>

namespace {

// The file gets its name when it is whole. A device such as /dev/null must not be replaced.
bool writeFile(const char* name, const std::string& bytes) {
    platform::pending_file pending;
    platform::file file;
    const bool isDevice = platform::is_special_file(name);
    return (isDevice || pending.create(name)) && file.open(isDevice ? name : pending.path(), platform::open_write) &&
           file.write(bytes.data(), bytes.size()) && file.close() && (isDevice || pending.publish());
}

int32_t readOn(void* file, void* buffer, uint32_t count, uint32_t* bytesRead, int32_t* atEnd) {
    auto& input = *static_cast<std::ifstream*>(file);
    input.read(static_cast<char*>(buffer), count);
    *bytesRead = uint32_t(input.gcount());
    *atEnd = input.eof();
    return input.bad();
}

// Reads a program from a file or a pipe. An EPS file may hold previews as well, which are left out.
bool readJob(const DrunVexa::shared_ptr<DrunVexa::IDrunVexa>& root, const char* name, std::string& text) {
    std::ifstream file(name, std::ios::binary);
    if (!file || std::filesystem::is_directory(name))
        return false;
    const auto source = DIZ::IInputStream::createFromCallback(root.get(), readOn, &file);
    return DIZ::IInputStream::readAllToString(DIZ::IInputStream::createEpsPreviewStream(root.get(), source, true),
                                              text);
}

int run(int argc, char** argv) {
    std::string library = PS_LIBRARY;
    const char *startFile = nullptr, *written = nullptr, *outputName = nullptr;
    int i = 1;
    if (i + 1 < argc && strcmp(argv[i], "-l") == 0) {
        library = argv[i + 1];
        i += 2;
    } else if (i < argc && strcmp(argv[i], "-r") == 0) {
        library.clear();
        ++i;
    } else if (i + 1 < argc && (strcmp(argv[i], "-d") == 0 || strcmp(argv[i], "-x") == 0)) {
        library.clear();
        startFile = argv[i][1] == 'd' ? "%lib%distinit.ps" : "%lib%xlatinit.ps";
        written = argv[i][1] == 'd' ? "%diz%out.pdf" : "%diz%out.ps";
        outputName = argv[i + 1];
        i += 2;
    }
    if (i >= argc) {
        fputs("usage: psrun [-l FOLDER | -r | -d OUT.pdf | -x OUT.ps] FILE...\n", stderr);
        return 2;
    }
    // Large images and meshes are written to files first, which needn't fit into memory. Nothing stays of them, however
    // the process ends.
    const DrunVexa::shared_ptr<DrunVexa::IDrunVexa> root = DrunVexa::IDrunVexa::create();
    const DIZ::CEDLFS files(root);
    PsInstance instance(library, startFile, &files);
    instance.echo = true;
    if (!instance.context) {
        fputs("psrun: the instance doesn't start\n", stderr);
        return 2;
    }
    // A name without a device means a file on the disk, not in the instance's memory.
    if (rip::fs_volume* disk = rip::fs_device_find(instance.context, "%os%")) {
        disk->params.searchable = true;
        disk->params.search_order = 0;
    }
    // A job that uses `startjob` goes on with the server's own device, so that is the one to set. The new device would
    // have a sheet of its largest size.
    if (startFile && std::string(startFile) == "%lib%xlatinit.ps" &&
        !instance.runJob("true 0 startjob pop << /OutputDevice (xlat;filename=%diz%out.ps) /PageSize "
                         "serverdict /initialdevicedict get /PageSize get >> setpagedevice"))
        return 1;
    for (; i < argc; ++i) {
        std::string text;
        if (!readJob(root, argv[i], text)) {
            fprintf(stderr, "psrun: cannot read %s\n", argv[i]);
            return 2;
        }
        if (!instance.runJob(text))
            return 1;
    }
    root->getTempStore()->requireNoRefusalsSince(0); // What was written may lack something.
    if (outputName) {
        const std::string bytes = instance.readFile(written);
        if (bytes.empty()) {
            fputs("psrun: the jobs have no pages\n", stderr);
            return 1;
        }
        if (!writeFile(outputName, bytes)) {
            fprintf(stderr, "psrun: cannot write %s\n", outputName);
            return 2;
        }
    }
    return 0;
}

} // namespace

int main(int argc, char** argv) {
    platform::remove_pending_files_on_signals();
    try {
        return run(argc, argv);
    } catch (...) {
        printMessage("psrun: " + describeException());
        return 2;
    }
}
