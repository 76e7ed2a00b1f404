// What the root offers transforms besides its public interface.
#pragma once

namespace DIZ {

class CRenderJob;
template<class Job> class CDrunPool;

class IRenderPoolOwner {
public:
    virtual ~IRenderPoolOwner() = default;
    // Renders borrow decoders, so the two kinds of job have a pool each.
    virtual CDrunPool<CRenderJob>& getRenderPool() = 0;
};

} // namespace DIZ
