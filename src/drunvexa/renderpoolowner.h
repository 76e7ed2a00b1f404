// The root lends transforms its pool of render jobs through this interface.
#pragma once

namespace DIZ {

class CRenderJob;
template<class Job> class CDrunPool;

class IRenderPoolOwner {
public:
    virtual ~IRenderPoolOwner() = default;
    // A render may borrow a decompression job, so the two kinds have separate pools and can't wait for each other.
    virtual CDrunPool<CRenderJob>& getRenderPool() = 0;
};

} // namespace DIZ
