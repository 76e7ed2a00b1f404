// Joins the tables of all folders. A new folder adds its lines here.
#include "rip/tables.h"

#include "rip/displaylist/devices.h"
#include "rip/colour/colourmanager.h"
#include "rip/colour/operators.h"
#include "rip/colour/sampleconverter.h"
#include "rip/colour/screens.h"
#include "rip/distiller/device/device.h"
#include "rip/fonts/operators.h"
#include "rip/functions/function.h"
#include "rip/graphics/image.h"
#include "rip/graphics/operators.h"
#include "rip/graphics/pagerecord.h"
#include "rip/kernel/exec.h"
#include "rip/kernel/guard.h"
#include "rip/kernel/vm.h"
#include "rip/patterns/blendops.h"
#include "rip/patterns/shading.h"
#include "rip/pdf/operators.h"
#include "rip/raster/backend.h"
#include "rip/translator/translator.h"

namespace rip {

// kernel: more in exec.h and vm.h
extern const operator_row file_operators[], stdio_operators[];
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
    path_operators,
    paint_operators,
    upath_operators,
    page_operators,
    display_list_operators,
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

const rip_module* const rip_modules[] = {
    &files_module,
    &fonts_module, // goes after those that hold fonts
    &display_list_module,
    &colour_module,
    &graphics_module,
    &pdf_module,
    nullptr,
};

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

} // namespace rip
