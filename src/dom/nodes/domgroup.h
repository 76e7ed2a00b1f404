// Groups: nodes drawn together under a common transform and clip; transparency groups are composited as one.
#pragma once

#include "dom/nodes/domnode.h"

namespace DIZ {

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
    // In the group's own space, before its transform. Null: not clipped.
    virtual shared_ptr<IDOMPathGeometry> getClip() const = 0;
    virtual void setClip(const shared_ptr<IDOMPathGeometry>& clip) = 0;

    // A plain group carries one of the two (errUndefined for both); the other kinds neither (errUnsupported).
    virtual shared_ptr<DrunVexa::IOptionalContentDetails> getOptionalContentDetails() const;
    virtual void setOptionalContentDetails(const shared_ptr<DrunVexa::IOptionalContentDetails>& details);
    virtual shared_ptr<DrunVexa::IMarkedContentDetails> getMarkedContentDetails() const;
    virtual void setMarkedContentDetails(const shared_ptr<DrunVexa::IMarkedContentDetails>& details);
};

// Has a lock for its attributes, as the canvas does.
class IDOMTransparencyGroup : public IDOMGroup {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        float opacity = 1;
        eBlendMode blendMode = eBlendNormal;
        shared_ptr<IDOMColorSpace> colorSpace; // in which the group blends; null: its parent's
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
    virtual void setOpacity(float opacity) = 0; // 0 to 1
    virtual eBlendMode getBlendMode() const = 0;
    virtual void setBlendMode(eBlendMode mode) = 0;
    virtual shared_ptr<IDOMColorSpace> getColorSpace() const = 0;
    virtual void setColorSpace(const shared_ptr<IDOMColorSpace>& space) = 0; // not Indexed, DeviceN or Lab
    virtual bool getIsolated() const = 0;
    virtual void setIsolated(bool isolated) = 0;
    virtual bool getKnockout() const = 0;
    virtual void setKnockout(bool knockout) = 0;
    virtual shared_ptr<IDOMBrush> getOpacityMask() const = 0;
    virtual void setOpacityMask(const shared_ptr<IDOMBrush>& mask) = 0;
    virtual eRenderingIntent getRenderingIntent() const = 0; // eIntentNone when not set
    virtual void setRenderingIntent(eRenderingIntent intent) = 0;
    virtual eBlackPointCompensation getBlackPointCompensation() const = 0; // eBPCNone when not set
    virtual void setBlackPointCompensation(eBlackPointCompensation mode) = 0;
};

} // namespace DIZ
