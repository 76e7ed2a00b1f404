/*
 * Replaces form instances with groups that hold a copy of the form's content. An instance is
 * cloned, what lies within it is transformed first, and the result is unpacked into two nested
 * groups: the outer one stands for the instance, the inner one for the form. Finally, marked
 * content in the copy is tied to its form or loses its number.
 */
#include "transforms/formunpacker.h"

#include "transforms/framework/transformcommon.h"

#include "controller/edlerror.h"
#include "controller/values/pvalue.h"
#include "dom/domproperties.h"
#include "dom/nodes/contentdetails.h"
#include "dom/nodes/domform.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

class CFormUnpackerTransform : public CTransform<IFormUnpackerTransform> {
public:
    CFormUnpackerTransform(Ref<IDrunVexa> root, Ref<IAbort> abort) : CTransform(root, abort, {.type3Fonts = true}) {}

    Node transformFormInstance(Ref<IDOMFormInstance> instance, bool& changed, const State& state) override {
        // The instances within the form and the mask are unpacked first, once for all who use them.
        const auto copy = staticCast<IDOMFormInstance>(instance->cloneNode(getFactory()));
        if (!CTransform::transformFormInstance(copy, changed, state))
            return nullptr;
        changed = true;
        return unpackFormInstance(getFactory(), *copy);
    }
};

// A form numbers its marked content for itself: on the page, its MCIDs would claim the page's own. So each group tells
// which form its number is from. Whoever writes the page finds a new one.
void noteFormOfMarks(IEDLClassFactory* factory, IDOMNode& content, const PValue& formReference) {
    CEDLVector<shared_ptr<IDOMNode>> groups;
    content.findNodesOfType(eNodeGroup, groups, false);
    for (const shared_ptr<IDOMNode>& node : groups) {
        auto& group = static_cast<IDOMGroup&>(*node);
        const auto owned = dynamicCast<IMarkedContentStructureDetails>(group.getMarkedContentDetails());
        // Inner forms are unpacked before outer ones. If form A contains form B, the groups from B
        // already name B when A is unpacked, and must not be claimed for A.
        if (PValue known; !owned || group.getProperty(nodekey::markedInForm, known))
            continue;
        // Without a reference, nothing could tell the form's numbers from the page's, so they are
        // dropped.
        if (formReference.kind() == PValue::counted)
            group.setProperty(nodekey::markedInForm, formReference);
        else
            group.setMarkedContentDetails(withoutPlaceInStructure(factory, *owned));
    }
}

} // namespace

shared_ptr<IMarkedContentDetails> withoutPlaceInStructure(IEDLClassFactory* factory,
                                                          const IMarkedContentDetails& details) {
    const auto given = dynamicCast<IPDFDictionary>(details.getProperties());
    // The dictionary may be shared with the form, which other instances still use, so the number
    // is removed from a copy.
    const auto properties = given ? dynamicCast<IPDFDictionary>(given->deepCopy()) : nullptr;
    if (!properties)
        return nullptr;
    properties->remove("MCID");
    // Properties that held nothing but an MCID leave nothing to mark, and the result is null. If
    // they held a language as well, the mark stays with the language alone.
    return properties->getLength()
               ? IMarkedContentDetails::create(factory, details.getTag(), properties, details.isPoint())
               : nullptr;
}

shared_ptr<IDOMGroup> createGroupFor(IEDLClassFactory* factory, const Matrix& transform,
                                     const shared_ptr<IDOMPathGeometry>& clip, float opacity, eBlendMode blendMode,
                                     const shared_ptr<IDOMBrush>& opacityMask) {
    // A plain group can't carry opacity, blending or a mask. It is used only when all three are
    // without effect.
    if (opacity == 1 && blendMode == eBlendNormal && !opacityMask)
        return IDOMGroup::create(factory, transform, clip);
    return IDOMTransparencyGroup::create(factory, transform, clip, opacity, opacityMask, blendMode, nullptr, false,
                                         false);
}

// The form's matrix acts on the content first, then the instance's transform. Opacity and mask sit
// on the outer group, so they apply to the content as a whole and not to each child.
shared_ptr<IDOMGroup> unpackFormInstance(IEDLClassFactory* factory, const IDOMFormInstance& instance) {
    const shared_ptr<IDOMGroup> outer =
        createGroupFor(factory, instance.getRenderTransform(), nullptr, instance.getOpacity(), instance.getBlendMode(),
                       instance.getOpacityMask());
    outer->copyNodeData(&instance);
    const shared_ptr<IDOMForm> form = instance.getForm();
    const Rect box = form ? form->getBounds(false, true) : emptyRect;
    // An instance without a form, or with an empty box, shows nothing, but still leaves a group
    // with its node data.
    if (box.isEmpty())
        return outer;
    const shared_ptr<IDOMGroup> inner =
        IDOMGroup::create(factory, form->getMatrix(), IDOMPathGeometry::createFromRect(factory, box));
    // The children are cloned because the form may be used by other instances.
    for (IDOMNode* child = form->firstChild(); child; child = child->nextSibling())
        child->cloneTreeInto(factory, inner);
    // Only a form with this key has marked content that the structure refers to by number. If the
    // form has no reference of its own, `reference` stays as it was made, and the numbers are
    // dropped.
    if (PValue key, reference; form->getProperty("StructParents", key)) {
        form->getProperty(nodekey::objectRef, reference);
        noteFormOfMarks(factory, *inner, reference);
    }
    outer->appendChild(inner);
    return outer;
}

shared_ptr<IFormUnpackerTransform> IFormUnpackerTransform::create(const shared_ptr<IDrunVexa>& root,
                                                                  const shared_ptr<IAbort>& abort) {
    return new CRCObjectSingle<CFormUnpackerTransform>(root, abort);
}

} // namespace DrunVexa
