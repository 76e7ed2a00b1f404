/*
 * Runs PostScript jobs in an engine instance and collects what they print. The constructor chooses
 * the devices and calls start(), which makes a context that configure() fills in and then starts
 * it with those devices. The engine's callbacks get back to their PsInstance through the `host`
 * pointer of the config. Text goes in through feed() or runJob(), comes back through keepMessage()
 * into `output`, and leaves by takeOutput(). A context that was destroyed can be made anew by
 * start(), since the list of devices stays in the instance.
 */
#include "psinstance.h"

#include "drun/edlfs.h"
#include "rip/kernel/context.h"
#include "rip/kernel/engine.h"
#include "rip/kernel/filesystem.h"
#include "rip/kernel/romfs.h"
#include "rip/pdf/security.h"

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <mutex>
#include <utility>
#include <vector>

namespace {

void keepMessage(rip::rip_context* ctx, const char* text, size_t length) {
    auto* instance = static_cast<PsInstance*>(ctx->config->host);
    if (!length) // the standard output was closed
        return;
    if (instance->echo)
        fwrite(text, 1, length, stdout);
    else
        instance->output.append(text, length);
}

// The callbacks capture nothing: they find the instance through `config.host`, so that has to be
// set before one of them runs.
void configure(rip::rip_config& config, void* instance) {
    config.host = instance;
    // The config gets the address of the vector itself, so buffers that a test adds later are seen
    // too.
    config.buffers = &static_cast<PsInstance*>(instance)->buffers;
    config.message = keepMessage;
    // Messages and errors share one function, so `output` holds both in the order in which they
    // came.
    config.error_output = keepMessage;
    rip::pdf_security_install(config);
    config.reserve_size = [] { return uint64_t{256} << 20; };
    if (!static_cast<PsInstance*>(instance)->library.empty())
        config.start_file = [](rip::rip_context*) { return "%lib%kernel.ps"; };
    else
        config.start_file = [](rip::rip_context* ctx) {
            return static_cast<PsInstance*>(ctx->config->host)->startFile;
        };
}

// The folder of the start file, read only.
class LibraryVolume final : public rip::fs_volume {
public:
    explicit LibraryVolume(std::string folder) : m_folder(std::move(folder)) {}
    rip::ps_value open(rip::rip_context* ctx, std::string_view name, std::string_view, uint32_t mode) override {
        if (mode != rip::mode_read)
            return rip::rip_status::invalidfileaccess;
        std::string path = m_folder + "/" + std::string(name);
        if (!std::filesystem::is_regular_file(path))
            return rip::rip_status::undefinedfilename;
        std::ifstream file(path, std::ios::binary);
        // The whole file is read here, so the stream may close on return.
        return ps_file_of_bytes(ctx, {std::istreambuf_iterator<char>(file), {}});
    }
    rip::rip_status status(rip::rip_context*, std::string_view, rip::fs_status&) override {
        return rip::rip_status::undefinedfilename;
    }

private:
    std::string m_folder;
};

std::unique_ptr<rip::fs_volume> mountLibrary(rip::rip_context* ctx, const rip::fs_device&, rip::rip_status*) {
    // The volume has its own copy of the folder's name.
    return std::make_unique<LibraryVolume>(static_cast<PsInstance*>(ctx->config->host)->library);
}

// An instance keeps what jobs write to the device in its own memory, unless the host has files for it.
rip::fs_device writableDevice(const char* name, const DIZ::CEDLFS* files, bool searchable) {
    if (files)
        return files->getDevice(name);
    return {.name = name, .mount = rip::ram_mount, .searchable = searchable};
}

constexpr rip::fs_device disk = {.name = "%os%", .mount = rip::os_mount, .parameter = "", .searchable = false};

} // namespace

// `library` is a copy, but `startFile` keeps just the pointer: its characters must live as long as
// the instance may be started.
PsInstance::PsInstance(const std::string& folder, const char* start_file, const DIZ::CEDLFS* files)
    : library(folder), startFile(start_file) {
    // Instances may be made in several threads at once, and the engine must be set up by one of
    // them.
    static std::once_flag once;
    std::call_once(once, [] {
        static_cast<void>(rip::rip_init()); // the SDK may have done it; without an engine no instance starts
    });
    if (library.empty()) {
        // The empty entry at the end closes the list, because start() passes no count.
        m_devices = {rip::rom_device("%lib%"),
                     rip::rom_device("%font%"),
                     rip::rom_device("%resource%"),
                     rip::rom_device("%ttfont%"),
                     rip::rom_device("%tounicode%"),
                     disk,
                     {.name = "%ram%", .mount = rip::ram_mount},
                     writableDevice("%temp%", files, true),
                     writableDevice("%diz%", files, false),
                     {}};
    } else {
        m_devices = {{.name = "%lib%", .mount = mountLibrary},
                     {.name = "%ram%", .mount = rip::ram_mount},
                     {.name = "%temp%", .mount = rip::ram_mount},
                     disk,
                     {}};
    }
    start();
}

bool PsInstance::start() {
    context = rip::rip_instance_new(configure, this);
    // Destroying takes the address of `context`, which is then null, so a failed start returns
    // false.
    if (context && rip::rip_start(context, m_devices.data()) != 0)
        rip::rip_instance_destroy(&context);
    return context;
}

// The engine goes first: the members that its callbacks use are destroyed after this body.
PsInstance::~PsInstance() { rip::rip_instance_destroy(&context); }

// The job stays open, so a text may be fed in pieces cut at any byte.
void PsInstance::feed(const std::string& text) { rip::rip_feed(context, text.data(), text.size()); }

bool PsInstance::isAlive() const { return rip::rip_instance_alive(context); }

bool PsInstance::runJob(const std::string& text) {
    feed(text);
    // This ends the job, including what earlier calls of feed() brought.
    rip::rip_end_input(context);
    return isAlive();
}

std::string PsInstance::readFile(const char* name) {
    const rip::ps_holder file(context, rip::ps_file_open(context, name, rip::mode_read));
    std::vector<uint8_t> bytes;
    // A name that can't be opened gives a value that is no file, and the result stays empty, just
    // as for an empty file.
    if (rip::ps_is_file(file.get()))
        static_cast<void>(rip::ps_file_gather(context, rip::ps_as_file(file.get()), bytes));
    return {bytes.begin(), bytes.end()};
}

std::string PsInstance::takeOutput() { return std::exchange(output, {}); }
