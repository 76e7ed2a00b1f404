// Groups: nodes drawn together under a common transform and clip; transparency groups are composited as one.
#pragma once

#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domnode.h"

namespace DIZ {

// A plain group has no lock.
class IDOMGroup : public IDOMNode {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        Matrix renderTransform;
        shared_ptr<IDOMPathGeometry> clip;
    };

    static shared_ptr<IDOMGroup> create(IEDLClassFactory* factory, const Matrix& renderTransform = Matrix(),
                                        const shared_ptr<IDOMPathGeometry>& clip = nullptr);

    virtual Matrix getRenderTransform() const = 0;
    virtual void setRenderTransform(const Matrix& transform) = 0;
    // The clip lies in the group's own space, before its transform is applied. Null means unclipped.
    virtual shared_ptr<IDOMPathGeometry> getClip() const = 0;
    virtual void setClip(const shared_ptr<IDOMPathGeometry>& clip) = 0;

    // A plain group can carry either kind of details; setting both throws errUndefined. The other kinds of group carry
    // neither, and their setters throw errUnsupported.
    virtual shared_ptr<DrunVexa::IOptionalContentDetails> getOptionalContentDetails() const;
    virtual void setOptionalContentDetails(const shared_ptr<DrunVexa::IOptionalContentDetails>& details);
    virtual shared_ptr<DrunVexa::IMarkedContentDetails> getMarkedContentDetails() const;
    virtual void setMarkedContentDetails(const shared_ptr<DrunVexa::IMarkedContentDetails>& details);
};

// A transparency group is composited as a unit. A lock guards its attributes.
class IDOMTransparencyGroup : public IDOMGroup {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        float opacity = 1;
        eBlendMode blendMode = eBlendNormal;
        // The group blends in this space, or in its parent's if it is null.
        shared_ptr<IDOMColorSpace> colorSpace;
        bool isolated = false;
        bool knockout = false;
        Matrix renderTransform;
        shared_ptr<IDOMBrush> opacityMask;
        shared_ptr<IDOMPathGeometry> clip;
    };

    static shared_ptr<IDOMTransparencyGroup> create(IEDLClassFactory* factory, const Matrix& renderTransform,
                                                    const shared_ptr<IDOMPathGeometry>& clip, float opacity,
                                                    const shared_ptr<IDOMBrush>& opacityMask, eBlendMode blendMode,
                                                    const shared_ptr<IDOMColorSpace>& colorSpace, bool isolated,
                                                    bool knockout);

    virtual float getOpacity() const = 0;
    virtual void setOpacity(float opacity) = 0; // The opacity must be between 0 and 1.
    virtual eBlendMode getBlendMode() const = 0;
    virtual void setBlendMode(eBlendMode mode) = 0;
    virtual shared_ptr<IDOMColorSpace> getColorSpace() const = 0;
    // Indexed, DeviceN and Lab spaces can't be blended in, and are refused.
    virtual void setColorSpace(const shared_ptr<IDOMColorSpace>& space) = 0;
    virtual bool getIsolated() const = 0;
    virtual void setIsolated(bool isolated) = 0;
    virtual bool getKnockout() const = 0;
    virtual void setKnockout(bool knockout) = 0;
    virtual shared_ptr<IDOMBrush> getOpacityMask() const = 0;
    virtual void setOpacityMask(const shared_ptr<IDOMBrush>& mask) = 0;
    // Returns eIntentNone if the group has no intent of its own.
    virtual eRenderingIntent getRenderingIntent() const = 0;
    virtual void setRenderingIntent(eRenderingIntent intent) = 0;
    // Returns eBPCNone if the group has no setting of its own.
    virtual eBlackPointCompensation getBlackPointCompensation() const = 0;
    virtual void setBlackPointCompensation(eBlackPointCompensation mode) = 0;
};

} // namespace DIZ
