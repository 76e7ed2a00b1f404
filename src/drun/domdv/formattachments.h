// What a form node carries besides its content: its place in the logical structure, and the entries of its dictionary
// that the page model has no place for.
#pragma once

#include "drun/domdv/domdvdevice.h"

namespace rip {
struct pdf_stream;
}

namespace DrunVexa {

// Sets the properties "StructParents", or "StructParent" and "ObjectRef", and the element that owns the form as a
// whole.
void applyStructureProperties(CDomDevice& device, DIZ::IDOMForm& form, const rip::pdf_stream& stream);
// Sets those properties, and attaches the other entries of the form's dictionary.
void attachToForm(CDomDevice& device, DIZ::IDOMForm& form, const rip::pdf_stream& stream);

// Tells whether more than the grouping would be lost if the form's content stood on the page without a form node.
bool needsFormNode(rip::rip_context* ctx, const rip::pdf_stream& stream);

// An image that belongs to a structure element as a whole needs a form to say so. This wraps the node of such an image
// in an instance of one, and returns other nodes as they are.
shared_ptr<DIZ::IDOMNode> wrapTaggedImage(CDomDevice& device, const shared_ptr<DIZ::IDOMNode>& node,
                                          const rip::pdf_stream& stream);

// Widens the box of a form that only holds content together. The box clips, so it must stay clear of the pixels at the
// content's edges.
void loosenBoundingBox(DIZ::IDOMForm& form);

} // namespace DrunVexa
