// The canvas of XPS: a transparency group that is always isolated, blends normally and has no colour space.
#pragma once

#include "dom/nodes/domgroup.h"

namespace DIZ {

class IDOMCanvas : public IDOMTransparencyGroup {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        float opacity = 1;
        CEDLWString language;
        eEdgeMode edgeMode = eEdgeNormal;
        CEDLWString automationName;
        CEDLWString automationHelpText;
        Matrix renderTransform;
        shared_ptr<IDOMTarget> target;
        shared_ptr<IDOMBrush> opacityMask;
        shared_ptr<IDOMPathGeometry> clip;
        shared_ptr<IRCObject> auxiliaryObject;
    };

    virtual CEDLWString getLanguage() const = 0;
    virtual void setLanguage(const CEDLWString& language) = 0;
    virtual CEDLWString getAutomationName() const = 0;
    virtual void setAutomationName(const CEDLWString& name) = 0;
    virtual CEDLWString getAutomationHelpText() const = 0;
    virtual void setAutomationHelpText(const CEDLWString& text) = 0;
    virtual eEdgeMode getEdgeMode() const = 0;
    virtual void setEdgeMode(eEdgeMode mode) = 0;
    // The target is where a click on the canvas leads.
    virtual shared_ptr<IDOMTarget> getTarget() const = 0;
    virtual void setTarget(const shared_ptr<IDOMTarget>& target) = 0;
    // The SDK stores and copies this object for its callers, and never looks at it.
    virtual shared_ptr<IRCObject> getAuxiliaryObject() const = 0;
    virtual void setAuxiliaryObject(const shared_ptr<IRCObject>& object) = 0;
};

} // namespace DIZ
