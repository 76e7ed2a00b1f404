#include "transforms/framework/pooledrender.h"

#include "controller/edlerror.h"
#include "drun/drunpool.h"
#include "drunvexa/idrunvexa.h"
#include "drunvexa/renderpoolowner.h"

using namespace DIZ;

namespace DrunVexa {

void withRenderJob(IDrunVexa& root, const std::function<void(CRenderJob&)>& function, bool trueTypeNotDef) {
    auto* owner = dynamic_cast<IRenderPoolOwner*>(&root);
    if (!owner)
        throwError(errBadArguments);
    owner->getRenderPool().use([&](CRenderJob& job) {
        // The job may have been started for an earlier document, under other settings.
        job.takeColorDefaults();
        job.setTrueTypeNotDef(trueTypeNotDef);
        function(job);
    });
}

} // namespace DrunVexa
