// What the host decides for an engine instance: settings, and the functions through which the engine reaches it.
#pragma once

#include "rip/kernel/value.h"

#include <cstddef>
#include <cstdint>
#include <string>

namespace rip {

struct rip_context;
struct dev_class;    // rip/graphics/device.h
struct output_type;  // rip/graphics/page.h
struct param_device; // rip/kernel/filesystem.h
struct pdf_document; // rip/pdf/document.h

enum class job_state : uint8_t {
    started,      // nothing has run yet
    input_closed, // the job's data has ended
    waiting,      // for input
    running,
    page_output,  // a page is being written
    flushing,     // the rest of a failed job is skipped; only input_closed may follow
    input_queued, // never reported
    finished,
    expired, // ended by `quit` or an error that nothing handled
};

// Filled with the defaults below, then edited by the host's configure function. An empty function means that the engine
// does without it.
struct rip_config {
    void* host = nullptr; // the host's own, for its functions below

    bool restricted_paths = false; // refuse file names that climb with "../"
    int32_t revision = 1;
    int32_t serial_number = -1;
    std::string instance_name = "Drun"; // `product`, and the default PrinterName
    std::string arguments;              // `argv` in systemdict, unless it is empty
    std::string error_file;             // opened as %stderr%
    std::string printer_name;
    std::string start_job_password;
    std::string system_params_password;
    std::string path_mapping =
        "encodings=%resource%Encoding,fonts=%font%,charstrings=%resource%CharStrings,temp=%temp%";
    std::string stream_file_prefixes[2] = {"%temp%PSStream/", "%ram%PSStream/"};
    std::string display_list_spill_file = "%temp%dlisttmp";
    std::string image_merge_file = "%temp%jimerge";
    std::string font_resource_dir = "%font%";
    std::string generic_resource_dir = "%resource%";
    std::string resource_path_separator = "/";
    std::string default_rendering_intent = "RelativeColorimetric";

    const dev_class* const* device_classes = nullptr; // the host's own, ended by null
    const output_type* output_types = nullptr;        // the host's own, ended by an empty row
    const param_device* param_devices = nullptr;      // null: %stdio% alone

    int32_t disp_list_spill_bytes = 0;
    int32_t max_image_merge_item = 0, max_image_merge_cache = 0;
    int32_t image_merge_disk_threshold = 32768;
    float image_merge_adjacency_tolerance = 1.0F;
    int32_t job_timeout = 0, wait_timeout = 0;
    int32_t max_exec_stack = 1024;
    int32_t min_font_compress = 1250, max_font_item = 262144;
    int32_t max_form_cache = 1048576, max_form_item = 262144;
    int32_t max_pattern_cache = 1048576, max_pattern_item = 262144;
    int32_t max_screen_storage = 1048576, max_screen_item = 262144, max_super_screen = 0;
    int32_t max_upath_cache = 262144, max_upath_item = 65536;

    // Every message, warning and standard-output text.
    void (*message)(rip_context*, const char* text, size_t length);
    void (*error_output)(rip_context*, const char* bytes, size_t length);
    // A page has lost something; see losses.h.
    void (*loss)(rip_context*, const struct rip_loss& kind, const char* name, size_t length) = nullptr;
    void (*fatal)(rip_context*, const char* text); // must not return
    void (*panic)(rip_context*) = nullptr;         // the default `fatal` calls it before the process ends
    void (*long_poll)(rip_context*) = nullptr;     // inside long painting loops
    void (*poll)(rip_context*) = nullptr;          // whenever procedures run; may call rip_interrupt
    void (*job_state_changed)(rip_context*, job_state) = nullptr;
    void (*job_name_changed)(rip_context*, ps_value name) = nullptr;
    int64_t (*ram_size)(rip_context*) = nullptr;
    ps_value (*page_output_step)(rip_context*) = nullptr; // an object to execute, or ok
    const char* (*start_file)(rip_context*) = nullptr;    // null answer: the engine's own start file
    // A host's object (types 32 and 33) has lost its last reference; true: the host keeps it.
    bool (*release_user_object[2])(rip_context*, ps_object*) = {nullptr, nullptr};
    void (*activated)(rip_context*) = nullptr;
    void (*destroyed)(rip_context*) = nullptr;
    uint64_t (*reserve_size)() = nullptr; // bytes of address space for the instance's memory
    uint64_t (*raster_memory)(rip_context*, uint64_t reserved) = nullptr;
    rip_status (*pdf_security_open)(rip_context*, void* record) = nullptr;
    rip_status (*pdf_security_decrypt)(rip_context*, void* request) = nullptr;
    void (*pdf_security_close)(rip_context*, void* record) = nullptr;

    rip_config(); // the default functions
};

using configure_fn = void(rip_config&, void* user_data);

// The engine's way to the host. Each does nothing when the function is missing; those with a result give invalidaccess.
void rip_host_message(rip_context* ctx, const char* text, size_t length);
void rip_host_error_output(rip_context* ctx, const char* bytes, size_t length);
void rip_host_long_poll(rip_context* ctx);
void rip_host_poll(rip_context* ctx);
void rip_host_job_state(rip_context* ctx, job_state state);
rip_status rip_pdf_security_open(rip_context* ctx, void* record);
rip_status rip_pdf_security_decrypt(rip_context* ctx, void* request);
void rip_pdf_security_close(rip_context* ctx, void* record);
// The last reference to one of the host's objects has gone; see object_release in vm.h.
bool user_object_release(rip_context* ctx, ps_object* object);

[[noreturn]] void rip_fatal(rip_context* ctx, const char* text);
// Up to 511 characters through the message function; their number, or -1.
[[gnu::format(printf, 2, 3)]] int rip_printf(rip_context* ctx, const char* format, ...);

} // namespace rip
