// An engine instance for the language tests: it runs PostScript texts as jobs and keeps what the engine writes.
#pragma once

#include "rip/kernel/filesystem.h"

#include <cstdint>
#include <string>
#include <vector>

namespace DIZ {
class CEDLFS;
}

class PsInstance {
public:
    // `folder` holds the start file; an empty name stands for the product's own library. Starts the engine with the
    // first instance. What jobs write to %temp% and %diz% lies in the instance's memory, or in `files` if they are
    // given: they must live longer, and an instance with a folder doesn't use them.
    explicit PsInstance(const std::string& folder, const char* startFile = nullptr, const DIZ::CEDLFS* files = nullptr);
    ~PsInstance();
    PsInstance(const PsInstance&) = delete;
    PsInstance& operator=(const PsInstance&) = delete;

    // Called by the constructor, and again after `context` was destroyed.
    bool start();

    // One job, from its first byte to the end of its file. False when the job server is gone.
    bool runJob(const std::string& text);
    void feed(const std::string& text);
    bool isAlive() const;
    // What was written since the last call.
    std::string takeOutput();

    // The bytes of one of the engine's files, such as the distiller's "%diz%out.pdf"; empty when there is none.
    std::string readFile(const char* name);

    const std::string library;
    const char* const startFile; // null: the usual one
    std::string output;
    bool echo = false;             // writes at once to the standard output instead
    std::vector<uint8_t*> buffers; // OutputDevice names them by their place
    rip::rip_context* context = nullptr;

private:
    std::vector<rip::fs_device> m_devices;
};
