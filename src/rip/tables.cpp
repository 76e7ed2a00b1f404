// Joins the tables of all folders. A new folder adds its lines here.
#include "rip/tables.h"

#include "rip/colour/colour.h"
#include "rip/colour/colourmanager.h"
#include "rip/colour/halftone.h"
#include "rip/colour/operators.h"
#include "rip/colour/sampleconverter.h"
#include "rip/colour/screens.h"
#include "rip/displaylist/devices.h"
#include "rip/displaylist/list.h"
#include "rip/distiller/device/device.h"
#include "rip/fonts/basefonts.h"
#include "rip/fonts/font.h"
#include "rip/fonts/operators.h"
#include "rip/functions/function.h"
#include "rip/graphics/control.h"
#include "rip/graphics/device.h"
#include "rip/graphics/operators.h"
#include "rip/images/images.h"
#include "rip/images/merge.h"
#include "rip/images/stages.h"
#include "rip/kernel/exec.h"
#include "rip/kernel/guard.h"
#include "rip/kernel/vm.h"
#include "rip/page/page.h"
#include "rip/patterns/blendops.h"
#include "rip/patterns/patterns.h"
#include "rip/patterns/shading.h"
#include "rip/pdf/document.h"
#include "rip/pdf/exec_state.h"
#include "rip/pdf/operators.h"
#include "rip/raster/maskdevice.h"
#include "rip/translator/translator.h"

namespace rip {

// kernel: more in exec.h and vm.h
extern const operator_row file_operators[], stdio_operators[];
// A const object at namespace scope has internal linkage unless a declaration says extern, so the
// files that define these tables and this module need an extern declaration too, or the program
// won't link.
extern const rip_module files_module;
// images
extern const operator_row filter_operators[];

// One row a line.
// clang-format off
const operator_row* const operator_tables[] = {
    exec_operators,
    control_operators,
    guard_operators,
    stack_operators,
    type_operators,
    math_operators,
    state_operators,
    system_operators,
    scanner_operators,
    binary_operators,
    bind_operators,
    dict_operators,
    vm_operators,
    composite_operators,
    file_operators,
    stdio_operators,
    resource_operators,
    device_operators,
    object_output_operators,
    filter_operators,
    image_operators,
    matrix_operators,
    gstate_operators,
    overprint_operators,
    transfer_operators,
    path_operators,
    paint_operators,
    upath_operators,
    page_operators,
    display_list_operators,
    pattern_operators,
    colour_operators,
    halftone_operators,
    function_operators,
    blend_operators,
    font_operators,
    show_operators,
    cmap_operators,
    cff_set_operators,
    sfnt_set_operators,
    bitmap_font_operators,
    master_operators,
    pdf_job_operators,
    pdf_page_operators,
    pdf_oc_operators,
    nullptr,
};

// Lists end on two levels: each table stops at its own empty row, and this list of tables stops at
// the null. A table added after the null is not reached.
const operator_row* const pdf_operator_tables[] = {
    gstate_pdf_operators,
    path_pdf_operators,
    pdf_state_operators,
    pdf_colour_operators,
    pdf_paint_operators,
    pdf_xobject_operators,
    pdf_marked_operators,
    pdf_image_operators,
    pdf_text_operators,
    pdf_show_operators,
    pdf_small_operators,
    nullptr,
};

// The order counts here. files_module is created first and destroyed last, so the modules beneath
// it can count on its record both ways; pdf_module comes last and goes first.
const rip_module* const rip_modules[] = {
    &files_module,
    &fonts_module, // goes after those that hold fonts
    &display_list_module,
    &colour_module,
    &graphics_module,
    &pdf_module,
    nullptr,
};

// The host's classes are searched before these, so one of them with the same name hides the row
// here.
const dev_class* const device_classes[] = {
    &null_device,
    &nullfilter_device,
    &page_device,
    &dither_device,
    &mask_device,
    &page_list_device,
    &form_list_device,
    &pattern_list_device,
    &pattern_device,
    &pagefront_device,
    &plates_device,
    &pdf_optional_content_device,
    &colour_manager_device,
    &sample_converter_device,
    &sample_reducer_device,
    nullptr,
};

// Rows from special to general do not matter here: names are compared whole.
const output_type* const output_type_tables[] = {
    raster_output_types,
    reduced_output_types,
    dither_output_types,
    plates_output_types,
    distiller_output_types,
    translator_output_types,
    nullptr,
};

// clang-format on

static rip_status undefined_name(rip_context* ctx, ps_value name) {
    // Without a graphics state there is no device chain to ask, and `ok` leaves the name
    // undefined. Otherwise the chain's answer goes back as it is.
    return ctx->gs ? dev_ask<control::operator_override>(ctx, name) : rip_status::ok;
}

// The kernel knows a compiled function only as a ps_object. The cast down isn't checked, so the
// caller must pass the record of a function whose body is set. The result is a view that owns
// nothing and must not be used once the program it shows has gone.
static std::span<const std::byte> program_of_function(const ps_object* record) {
    return static_cast<const function_record*>(record)->body->program();
}

// Only whether there is a current exec is passed on, so the functions folder needs no type from
// the PDF folder.
static bool is_in_pdf_content(const rip_context* ctx) { return pdf_current_exec(ctx); }

// Designated initialisers have to follow the order of the fields in upward_calls. A field that is
// left out can still compile and is then a null pointer, so a new field needs its row here. Three
// rows lead to the small adapters above; the others name a folder's function directly, whose
// signature must match the field's.
const upward_calls upcalls = {
    .undefined_name = undefined_name,
    .program_of_function = program_of_function,
    .base_font_program = base_font_program,
    .set_initial_gray = colour_set_initial_gray,
    .transfer_changed = colour_chain_setup,
    .halftone_changed = halftone_refresh_device,
    .resolution_changed = tile_cache_drop_gstates,
    .leave_page_device = pd_leave,
    .flush_images = imgmrg_flush,
    .insert_image_stages = dev_insert_image_filters,
    .glyph_origin = text_glyph_origin,
    .is_in_pdf_content = is_in_pdf_content,
    .open_pdf_stream = pdf_current_stream_open,
    .mark_recorded_glyphs = dl_mark_glyphs,
    .renew_pattern = pattern_renew,
};

} // namespace rip
