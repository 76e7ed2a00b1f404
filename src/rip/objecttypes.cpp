// What becomes of objects when nobody refers to them any more, by type, and who is told about saves and restores.
#include "rip/colour/cie.h"
#include "rip/colour/screens.h"
#include "rip/displaylist/list.h"
#include "rip/fonts/cmap.h"
#include "rip/fonts/font.h"
#include "rip/functions/function.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/operators.h"
#include "rip/images/filters/codecs.h"
#include "rip/kernel/vm.h"
#include "rip/page/page.h"
#include "rip/patterns/patterns.h"
#include "rip/pdf/document.h"
#include "rip/pdf/fonts.h"

namespace rip {

// In the order of ps_type. Null: nothing to release but the object's own memory.
object_release* const object_releases[type_count] = {
    ps_operator_release,    // 0 operator
    nullptr,                // 1 never an object
    nullptr,                // 2 dict: see ps_object_free
    font_instance_release,  // 3 font_id
    font_record_release,    // 4 font
    nullptr,                // 5 never an object
    nullptr,                // 6 never an object
    nullptr,                // 7 never an object
    nullptr,                // 8 never an object
    nullptr,                // 9 number
    ps_save_release,        // 10 save
    gs_object_release,      // 11 gstate
    nullptr,                // 12 context
    path_release,           // 13 path
    region_release,         // 14 region
    nullptr,                // 15 lock
    nullptr,                // 16 condition
    halftone_release,       // 17 halftone
    pattern_record_release, // 18 pattern
    form_record_release,    // 19 form
    nullptr,                // 20 transfer
    display_list_release,   // 21 display_list
    nullptr,                // 22 glyph_names
    cie_rendering_release,  // 23 crd
    cie_space_release,      // 24 cie_space
    cmap_record_release,    // 25 cmap
    function_release,       // 26 function
    pdf_document_release,   // 27 pdf_file
    nullptr,                // 28 pdf_reference
    pdf_stream_release,     // 29 pdf_stream
    pdf_font_release,       // 30 pdf_font
    nullptr,                // 31 slot_table
    user_object_release,    // 32 user1
    user_object_release,    // 33 user2
    nullptr,                // 34 string: see ps_object_free
    ps_file_release,        // 35 file
    nullptr,                // 36 array: see ps_object_free
    page_params_release,    // 37 page_params
};

ps_value (*const file_copier)(rip_context*, ps_object* file, uint32_t global) = reusable_stream_copy;

rip_status (*const gstate_copier)(rip_context*, ps_gstate* source, ps_gstate* target) = gs_object_copy;

const save_graphics* const save_graphics_hooks = &graphics_save_hooks;

restore_notice* const restore_notices[] = {
    font_restore_notice,
    nullptr,
};

} // namespace rip
