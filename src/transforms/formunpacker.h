// Replaces form instances by copies of their forms' content.
#pragma once

#include "transforms/framework/transform.h"

namespace DrunVexa {

class IMarkedContentDetails;

class IFormUnpackerTransform : public ITransform {
public:
    static shared_ptr<IFormUnpackerTransform> create(const shared_ptr<IDrunVexa>& root,
                                                     const shared_ptr<IAbort>& abort = nullptr);
};

// Unpacks one instance; the instances within its form stay instances. The returned group has the instance's transform
// and transparency. Its one child is a group with the form's matrix and bounding box, which holds the copies.
shared_ptr<DIZ::IDOMGroup> unpackFormInstance(DIZ::IEDLClassFactory* factory, const DIZ::IDOMFormInstance& instance);

// Returns what the marks say beside their place in the structure, such as the text that glyphs stand for, or null.
shared_ptr<IMarkedContentDetails> withoutPlaceInStructure(DIZ::IEDLClassFactory* factory,
                                                          const IMarkedContentDetails& details);

// Creates a plain group where that is enough, and otherwise a non-isolated transparency group.
shared_ptr<DIZ::IDOMGroup> createGroupFor(DIZ::IEDLClassFactory* factory, const DIZ::Matrix& transform,
                                          const shared_ptr<DIZ::IDOMPathGeometry>& clip, float opacity,
                                          DIZ::eBlendMode blendMode, const shared_ptr<DIZ::IDOMBrush>& opacityMask);

} // namespace DrunVexa
