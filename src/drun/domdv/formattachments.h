// What a form node carries besides its content: its place in the logical structure, and the entries of its dictionary
// that the page model has no place for.
#pragma once

#include "drun/domdv/domdvdevice.h"

namespace rip {
struct pdf_stream;
}

namespace DrunVexa {

// The properties "StructParents" or "StructParent" and "ObjectRef", and the element that owns the form as a whole.
void applyStructureProperties(CDomDevice& device, DIZ::IDOMForm& form, const rip::pdf_stream& stream);
// Those, and the other entries.
void attachToForm(CDomDevice& device, DIZ::IDOMForm& form, const rip::pdf_stream& stream);

// Whether more than the grouping would be lost if the form's content stood on the page without it.
bool needsFormNode(rip::rip_context* ctx, const rip::pdf_stream& stream);

// An image that is an element's as a whole needs a form to say so: gives an instance of one around its node. Other
// nodes come back as they are.
shared_ptr<DIZ::IDOMNode> wrapTaggedImage(CDomDevice& device, const shared_ptr<DIZ::IDOMNode>& node,
                                          const rip::pdf_stream& stream);

// For a form that only holds content together. Its box clips, so it must stay clear of the pixels at the edges.
void loosenBoundingBox(DIZ::IDOMForm& form);

} // namespace DrunVexa
