// Starts an engine instance for a test, with nothing of the SDK around it.
#pragma once

#include "rip/kernel/engine.h"
#include "rip/kernel/filesystem.h"
#include "rip/kernel/romfs.h"

#include <string>

namespace DIZ {

// What the instance prints is added to the messages, which must outlive it. The function adds to the usual settings.
// The result is null when the instance doesn't start.
inline rip::rip_context* startTestEngine(std::string& messages, void (*configure)(rip::rip_config&)) {
    struct CSettings {
        std::string& messages;
        void (*configure)(rip::rip_config&);
    } settings{messages, configure};
    rip::rip_context* engine = rip::rip_instance_new(
        [](rip::rip_config& config, void* data) {
            const auto& wanted = *static_cast<CSettings*>(data);
            config.host = &wanted.messages;
            config.message = [](rip::rip_context* ctx, const char* text, size_t length) {
                static_cast<std::string*>(ctx->config->host)->append(text, length);
            };
            config.error_output = config.message;
            wanted.configure(config);
        },
        &settings);
    static const rip::fs_device devices[] = {rip::rom_device("%lib%"),
                                             rip::rom_device("%resource%"),
                                             rip::rom_device("%font%"),
                                             rip::rom_device("%tounicode%"),
                                             {.name = "%ram%", .mount = rip::ram_mount},
                                             {.name = "%temp%", .mount = rip::ram_mount},
                                             {}};
    if (engine && rip::rip_start(engine, devices) != 0)
        rip::rip_instance_destroy(&engine);
    return engine;
}

} // namespace DIZ
