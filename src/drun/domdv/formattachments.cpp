/*
 * Copies to a form node what the dictionary of a PDF stream says beyond the drawing: its keys into
 * the structure tree, the identity of its object, and the entries that the page model doesn't
 * cover. Images have no such node, so wrapTaggedImage() builds a form around one, fills it by the
 * same applyStructureProperties(), and keeps it only if that found an owner.
 */
#include "drun/domdv/formattachments.h"

#include "drun/domdv/parenttreereader.h"

#include "common/pdfobjects/xobjectkeys.h"
#include "dom/nodes/contentdetails.h"
#include "dom/nodes/domform.h"
#include "dom/domproperties.h"
#include "rip/kernel/context.h"
#include "rip/pdf/document.h"

#include <algorithm>

namespace DrunVexa {

using namespace DIZ;
using rip::operator""_n;

namespace {

bool hasEntry(const rip::pdf_stream& stream, rip::ps_value key) {
    return rip::ps_dict_get(stream.dictionary, key) != rip::ps_no_value;
}

} // namespace

void applyStructureProperties(CDomDevice& device, IDOMForm& form, const rip::pdf_stream& stream) {
    CParentTreeReader& tree = device.getParentTree();
    // "StructParents" goes first, and "StructParent" is looked at only without it. A form with the
    // former therefore gets no owning element as a whole.
    if (const int32_t contentKey = tree.getKey(stream.dictionary, "StructParents"); contentKey >= 0) {
        form.setProperty("StructParents", PValue(contentKey));
    } else {
        const int32_t key = tree.getKey(stream.dictionary, "StructParent");
        // The owner must be unambiguous: with no element, several, or a null reference, nothing is
        // set. wrapTaggedImage() relies on this when it tests the element reference.
        if (const auto owners = tree.getElements(key); owners.size() == 1 && owners[0] != CPDFReference()) {
            form.setProperty("StructParent", PValue(key));
            form.setStructureElementReference(IStructureElementReference::create(device.getIdentity(owners[0])));
        }
    }
    if (stream.number >= 0) {
        const shared_ptr<IRCObject> reference =
            IPDFFarReference::create(device.getIdentity({uint32_t(stream.number), uint32_t(stream.generation)}));
        form.setProperty(nodekey::objectRef, PValue(reference));
    }
}

void attachToForm(CDomDevice& device, IDOMForm& form, const rip::pdf_stream& stream) {
    // The engine adds two entries of its own.
    static const auto modelled = joinKeys(formDrawingKeys, {"PaintProc", "Implementation"});
    applyStructureProperties(device, form, stream);
    const shared_ptr<IPDFDictionary> extra = device.collectExtraKeys(*stream.dictionary, modelled);
    if (!extra)
        return;
    // What PDF/VT promises of a group doesn't hold for the form that is written around it.
    for (uint32_t i = 0; hasEntry(stream, "Group"_n) && i < extra->getLength(); ++i)
        if (const shared_ptr<IPDFName> key = extra->getKeyAt(i); key && key->getValue().starts_with("GTS_"))
            extra->remove(key->getValue());
    form.setSourceObject(extra);
}

// Only the presence of an entry counts, not its value, and one of them is enough.
bool needsFormNode(rip::rip_context* ctx, const rip::pdf_stream& stream) {
    constexpr std::string_view keys[] = {"StructParent", "StructParents", "OPI", "Ref", "Metadata", "AF"};
    return std::ranges::any_of(keys,
                               [&](std::string_view key) { return hasEntry(stream, rip::ps_name_intern(ctx, key)); });
}

shared_ptr<IDOMNode> wrapTaggedImage(CDomDevice& device, const shared_ptr<IDOMNode>& node,
                                     const rip::pdf_stream& stream) {
    if (device.getParentTree().getKey(stream.dictionary, "StructParent") < 0)
        return node;
    const shared_ptr<IDOMForm> form = IDOMForm::create(device.getClassFactory(), Matrix(), emptyRect);
    applyStructureProperties(device, *form, stream);
    // A key alone isn't enough. If the tree names no single owner, the new form is dropped and the
    // image stays as it was.
    if (!form->getStructureElementReference())
        return node;
    form->appendChild(node);
    // The form was made with an empty box, which would clip the image away. The new box is
    // measured from the content, so the image must be appended first.
    loosenBoundingBox(*form);
    return IDOMFormInstance::create(device.getClassFactory(), form);
}

void loosenBoundingBox(IDOMForm& form) {
    constexpr double leastMargin = 72;
    const Rect bounds = form.getBounds(false, true);
    if (bounds.isEmpty())
        return;
    // The margin is the longer side, but at least 72. Content of 10 by 20 gets 72 on each side and
    // a box of 154 by 164; content of 10 by 200 gets 200 and a box of 410 by 600.
    const double margin = std::max({bounds.width, bounds.height, leastMargin});
    form.setBoundingBox({bounds.x - margin, bounds.y - margin, bounds.width + 2 * margin, bounds.height + 2 * margin});
}

} // namespace DrunVexa
