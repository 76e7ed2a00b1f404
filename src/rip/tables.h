// The constant tables that each folder exports; rip/tables.cpp joins them in their order.
#pragma once

#include "rip/kernel/context.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace rip {

// A folder's operators: an array that ends with an empty row.
struct operator_row {
    const char* name;
    operator_fn* run;
    int variant = -1; // read back by functions that serve several operators
};

// What a folder does when a context comes and goes. Started in table order, ended in the reverse.
struct rip_module {
    const char* name;
    rip_status (*create)(rip_context*);   // the folder's own record; systemdict does not exist yet
    rip_status (*toplevel)(rip_context*); // the standard dictionaries and files are there
    void (*destroy)(rip_context*);        // also after a failed create
};

extern const operator_row* const operator_tables[];     // in systemdict; ended by null
extern const operator_row* const pdf_operator_tables[]; // in PDFDict
extern const rip_module* const rip_modules[];
extern const dev_class* const device_classes[]; // found by name, after those of the host; ended by null

// ----- what lower folders ask of higher ones

struct colour_record;
struct dev_node;
struct device_point;
struct gstate;
struct image_record;
struct pdf_stream;
enum dev_reason : int32_t;

// What follows when the page device has been left.
using device_install = rip_status(rip_context*, ps_object* argument);

// Folders call only those beneath them (see README.md). These few calls run the other way, so that each is seen here.
struct upward_calls {
    // ----- by the kernel

    // The devices may know a name that no dictionary has. The answer is `ok` if they don't.
    rip_status (*undefined_name)(rip_context*, ps_value name);
    // The program of a compiled function, which digests take with its dictionary.
    std::span<const std::byte> (*program_of_function)(const ps_object* record);
    // An installed font as a file of PostScript, or null.
    std::shared_ptr<const std::vector<uint8_t>> (*base_font_program)(const std::string& path, std::string_view name);

    // ----- by the graphics state and the device chain

    // Makes a colour the initial one, black in DeviceGray.
    rip_status (*set_initial_gray)(rip_context*, colour_record&, bool overprint, bool overprint_mode);
    // These follow when a saved state comes back. They tell the chain of its screens and functions.
    rip_status (*transfer_changed)(rip_context*);
    rip_status (*halftone_changed)(rip_context*, dev_reason, dev_node*);
    void (*resolution_changed)(rip_context*);
    // The page device goes when a state with another one comes back. See pd_leave in page/page.h.
    rip_status (*leave_page_device)(rip_context*, device_install*, ps_object* argument, const gstate& target);
    // Images that wait to be merged are painted before `restore` takes their colour spaces away.
    rip_status (*flush_images)(rip_context*);
    // An image passes stages of its own before the devices take it.
    rip_status (*insert_image_stages)(rip_context*, image_record*, dev_node*);
    // The origin of the glyph whose procedure runs stands in for a current point. It is null elsewhere.
    const device_point* (*glyph_origin)(const rip_context*);

    // ----- by functions

    bool (*is_in_pdf_content)(const rip_context*);
    // Opens the data of a stream in the document whose content runs.
    ps_value (*open_pdf_stream)(rip_context*, pdf_stream*);

    // ----- by fonts and colours

    // Glyphs that display lists name stay in the cache.
    void (*mark_recorded_glyphs)(rip_context*);
    // `setcolor` replaces the instance of a pattern whose cell has expired. See patterns/patterns.h.
    rip_status (*renew_pattern)(rip_context*, ps_value next);
};
extern const upward_calls upcalls;

} // namespace rip
