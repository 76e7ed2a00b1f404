// What a job says about its document with `pdfmark`: named objects, annotations, outlines, labels, marked content.
#pragma once

#include "rip/distiller/areas.h"
#include "rip/graphics/adapterrequests.h"

namespace rip {

extern const dist_area dist_document_area;

// A pdfmark with copies of its operands. In them `{name}` has become a reference, and a file the string of its bytes.
struct dist_mark {
    dist_content& content;
    dist_state& state;
    std::string kind;
    dist_array operands; // The kind is not among them, and the value of _objdef is a name.

    // Reads the operands as keys and values, and leaves _objdef out.
    rip_status pairs(dist_dict& result) const;
    std::string_view object_name() const; // The name is empty when the mark has no _objdef.
    // Makes the mark's object, and binds it to the mark's name if there is one.
    dist_object& define(dist_value value) const;
};

// ----- interactive.cpp

rip_status pdfmark_annotation(dist_mark& mark); // It serves ANN and LNK.
rip_status pdfmark_outline(dist_mark& mark);
rip_status pdfmark_dest(dist_mark& mark);
rip_status pdfmark_article(dist_mark& mark);
rip_status pdfmark_docview(dist_mark& mark);
rip_status pdfmark_embed(dist_mark& mark);
// Destinations can only be placed when the job has ended, since they may lead to later pages.
rip_status dist_note_page_space(dist_content& content, dist_object& page);
rip_status dist_interactive_finish(dist_state& state);

// ----- labels.cpp

rip_status pdfmark_pagelabel(dist_mark& mark);
rip_status dist_pagelabels_finish(dist_state& state);

// ----- contentmarks.cpp

rip_status pdfmark_marked_content(dist_mark& mark); // It serves MP, DP, BMC and BDC.
rip_status pdfmark_struct_mark(dist_mark& mark);    // It serves StBMC and StBDC.
rip_status pdfmark_emc(dist_mark& mark);
rip_status pdfmark_bp(dist_mark& mark);
rip_status pdfmark_ep(dist_mark& mark);
rip_status pdfmark_sp(dist_mark& mark);
rip_status pdfmark_ps(dist_mark& mark);
rip_status pdfmark_ni(dist_mark& mark);
rip_status pdfmark_set_transparency(dist_mark& mark);
// name .setblendmode -
// Plotting programs call it in every figure, without asking whether the printer has it.
rip_status dist_set_blend_mode(dist_content& content);
// Answers control::adapter_marked_content.
rip_status dist_adapter_marks(dist_content& content, const adapter_marks& marks);
// Ends all marked-content sequences that are open in the stream.
void dist_emc_all(dist_content& content);
// Takes back the transparency of graphics states that are gone.
void dist_transparency_restore(dist_content& content);

} // namespace rip
