// Replaces form instances by copies of their forms' content.
#pragma once

#include "transforms/framework/transform.h"

namespace DrunVexa {

class IFormUnpackerTransform : public ITransform {
public:
    static shared_ptr<IFormUnpackerTransform> create(const shared_ptr<IDrunVexa>& root,
                                                     const shared_ptr<IAbort>& abort = nullptr);
};

// One instance; those within its form stay instances. The group has the instance's transform and transparency; its one
// child is a group with the form's matrix and box, which holds the copies.
shared_ptr<DIZ::IDOMGroup> unpackFormInstance(DIZ::IEDLClassFactory* factory, const DIZ::IDOMFormInstance& instance);

// A plain group where that is enough, else a transparency group that isn't isolated.
shared_ptr<DIZ::IDOMGroup> createGroupFor(DIZ::IEDLClassFactory* factory, const DIZ::Matrix& transform,
                                          const shared_ptr<DIZ::IDOMPathGeometry>& clip, float opacity,
                                          DIZ::eBlendMode blendMode, const shared_ptr<DIZ::IDOMBrush>& opacityMask);

} // namespace DrunVexa
