// The host configures an engine instance with settings, and with the functions through which the engine reaches it.
#pragma once

#include "rip/kernel/value.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

namespace rip {

struct rip_context;
struct crypt_request; // rip/kernel/filter.h
struct dev_class;     // rip/graphics/device.h
struct output_type;   // rip/graphics/pagerecord.h
struct param_device;  // rip/kernel/filesystem.h
struct pdf_document;  // rip/pdf/document.h
struct pdf_security;  // rip/pdf/document.h
struct ps_dict;       // rip/kernel/dict.h

enum class job_state : uint8_t {
    started,      // Nothing has run yet.
    input_closed, // The job's data has ended.
    waiting,      // The job waits for input.
    running,
    page_output,  // A page is being written.
    flushing,     // The rest of a failed job is skipped. Only input_closed may follow.
    input_queued, // This state is never reported to the host.
    finished,
    expired, // `quit` or an error that nothing handled has ended the instance.
};

// The record starts with the defaults below, and the host's configure function then edits it. The engine does without
// each function that stays null.
struct rip_config {
    void* host = nullptr; // The host keeps a pointer here for its functions below.

    bool restricted_paths = false; // File names that climb with "../" are refused.
    int32_t revision = 1;
    int32_t serial_number = -1;
    std::string instance_name = "Drun"; // This is `product`, and the default PrinterName.
    std::string arguments;              // Unless it is empty, this becomes `argv` in systemdict.
    std::string error_file;             // Unless it is empty, this file is opened as %stderr%.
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

    const dev_class* const* device_classes = nullptr; // The host may add devices. Null ends the list.
    const output_type* output_types = nullptr;        // The host may add output types. An empty row ends the list.
    const param_device* param_devices = nullptr;      // Without a table there is only %stdio%.

    // OutputDevice names these buffers by their place, from 0. The host may exchange them between pages. Each points to
    // the first pixel of the top row.
    const std::vector<uint8_t*>* buffers = nullptr;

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

    // This function gets every message and warning, and the text of the standard output.
    void (*message)(rip_context*, const char* text, size_t length);
    void (*error_output)(rip_context*, const char* bytes, size_t length);
    // A page has lost something; see losses.h.
    void (*loss)(rip_context*, const struct rip_loss& kind, const char* name, size_t length) = nullptr;
    void (*fatal)(rip_context*, const char* text); // It must not return.
    void (*panic)(rip_context*) = nullptr;         // The default `fatal` calls it before the process ends.
    void (*long_poll)(rip_context*) = nullptr;     // It is called inside long painting loops.
    void (*poll)(rip_context*) = nullptr;          // It is called while procedures run, and may call rip_interrupt.
    void (*job_state_changed)(rip_context*, job_state) = nullptr;
    void (*job_name_changed)(rip_context*, ps_value name) = nullptr;
    int64_t (*ram_size)(rip_context*) = nullptr;
    ps_value (*page_output_step)(rip_context*) = nullptr; // It returns an object to execute, or ok.
    // The policy 2 of a page-device key leaves it to the host what becomes of a value that can't be met. The function
    // returns the policy to apply instead: 0 refuses the request, 1 ignores the key, and PageSize has further ones.
    // Without it the request is refused.
    int32_t (*page_device_policy)(rip_context*, const ps_dict* page_device, ps_value key, ps_value value) = nullptr;
    // It decides whether a PDF file's layer is visible: it sets *visible and returns handled, or leaves the decision to
    // the file with ok. The group is an indirect reference.
    rip_status (*layer_visible)(rip_context*, pdf_document*, ps_value group, bool* visible) = nullptr;
    // When it returns null, the engine's own start file runs.
    const char* (*start_file)(rip_context*) = nullptr;
    // An object of type_user1 or type_user2 has lost its last reference. The function returns true when the host keeps
    // it.
    bool (*release_user_object[2])(rip_context*, ps_object*) = {nullptr, nullptr};
    void (*activated)(rip_context*) = nullptr;
    void (*destroyed)(rip_context*) = nullptr;
    uint64_t (*reserve_size)() = nullptr; // It returns the bytes of address space for the instance's memory.
    uint64_t (*raster_memory)(rip_context*, uint64_t reserved) = nullptr;
    rip_status (*pdf_security_open)(rip_context*, pdf_security&) = nullptr;
    rip_status (*pdf_security_decrypt)(rip_context*, crypt_request&) = nullptr;

    rip_config(); // It sets the default functions.
};

using configure_fn = void(rip_config&, void* user_data);

// The engine calls the host through these. Each does nothing when the host's function is missing, and those with a
// result then return invalidaccess.
void rip_host_message(rip_context* ctx, const char* text, size_t length);
void rip_host_error_output(rip_context* ctx, const char* bytes, size_t length);
void rip_host_long_poll(rip_context* ctx);
void rip_host_poll(rip_context* ctx);
void rip_host_job_state(rip_context* ctx, job_state state);
rip_status rip_pdf_security_open(rip_context* ctx, pdf_security& security);
rip_status rip_pdf_security_decrypt(rip_context* ctx, crypt_request& request);
// The last reference to one of the host's objects has gone; see object_release in vm.h.
bool user_object_release(rip_context* ctx, ps_object* object);

[[noreturn]] void rip_fatal(rip_context* ctx, const char* text);
// Sends up to 511 characters to the message function, and returns their number or -1.
[[gnu::format(printf, 2, 3)]] int rip_printf(rip_context* ctx, const char* format, ...);

} // namespace rip
