// Form XObjects: those that `execform` and the page model draw, and those that pdfmarks bracket.
#pragma once

#include "rip/distiller/areas.h"

namespace rip {

// A form that has been captured. It lives until the job ends or its last placement. control::adapter_form tells the
// address of the one that is being captured.
struct dist_form;

// This is the argument of control::adapter_form_place.
struct dist_form_placement {
    dist_form* form;
    rip_matrix to_device; // It maps from the form's own space, as the form's Matrix and the CTM give it.
    bool is_last = false; // If true, the form is not placed again, and is released.
};

// The marks that follow go into the object, in the present user space and clip, until dist_form_end. The caller has put
// BBox and the like into its dictionary.
void dist_form_begin(dist_content& content, dist_object& object);
// Ends the innermost form that is nested in `outer`, or returns `undefined` when none was begun. A form inside another
// one is painted into that at once.
rip_status dist_form_end(dist_content& outer);
// Paints a form that was ended, in the present user space. This replaces the painting by dist_form_end just before.
rip_status dist_named_xobject_do(dist_content& content, dist_object& object);

// Writes a form whose content is complete. When the file has an equal one, `form` becomes that.
rip_status dist_form_write(dist_state& state, dist_object*& form);
// Paints a form that was written. The caller has called dist_mark_begin.
rip_status dist_form_show(dist_content& content, dist_object& form, const rip_matrix& placement);

// Returns the form that was captured for this appearance stream of the SDK's document, or null.
dist_object* dist_form_find_appearance(dist_state& state, int32_t number, int32_t generation);

extern const dist_area dist_forms_area;

} // namespace rip
