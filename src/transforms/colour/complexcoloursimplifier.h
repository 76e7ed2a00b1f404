// Takes Indexed and DeviceN colours to their base and alternate spaces, for outputs that have neither.
#pragma once

#include "transforms/framework/transform.h"

namespace DrunVexa {

// Marks that are painted only with the colorant "None" are removed.
class IComplexColorSimplifierTransform : public ITransform {
public:
    static shared_ptr<IComplexColorSimplifierTransform> create(const shared_ptr<IDrunVexa>& root,
                                                               const shared_ptr<IAbort>& abort = nullptr);
};

} // namespace DrunVexa
