// The base classes of all groups, with their transform, clip and bounds. Only the groups' source files include this.
#pragma once

#include "dom/domclassid.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/domproperties.h"

#include "controller/edllock.h"

namespace DIZ {

// T is the group's interface, whose record is the node's state.
template<class T, class Lock> class CDOMGroupImpl : public T {
public:
    Matrix getRenderTransform() const override {
        std::lock_guard lock(m_lock);
        return m_data.renderTransform;
    }
    void setRenderTransform(const Matrix& transform) override {
        std::lock_guard lock(m_lock);
        m_data.renderTransform = transform;
    }
    shared_ptr<IDOMPathGeometry> getClip() const override {
        std::lock_guard lock(m_lock);
        return m_data.clip;
    }
    void setClip(const shared_ptr<IDOMPathGeometry>& clip) override {
        std::lock_guard lock(m_lock);
        m_data.clip = clip;
    }

protected:
    void finishBounds(Rect& bounds, bool applyTransform, bool applyClip) const override {
        shared_ptr<IDOMPathGeometry> clip = applyClip ? getClip() : nullptr;
        if (clip)
            intersectRect(bounds, clip->getBounds(true));
        if (applyTransform)
            transformRectBounds(getRenderTransform(), bounds);
    }

    // Implements clone for the class C: it makes a new node with this one's state.
    template<class C> bool copyTo(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) const {
        copy.reset();
        if (!factory)
            return false;
        auto* node = new CRCObjectSingle<CDOMNodeSingle<C>>;
        copy = node;
        std::lock_guard lock(m_lock);
        static_cast<CDOMGroupImpl*>(node)->m_data = m_data;
        return node->copyNodeData(this);
    }

    [[no_unique_address]] mutable Lock m_lock;
    typename T::Data m_data;
};

// The base of the groups that are composited as a unit: the transparency group and the canvas.
template<class T> class CDOMCompositedGroupImpl : public CDOMGroupImpl<T, CEDLCriticalSection> {
public:
    float getOpacity() const override {
        CEDLLock lock(this->m_lock);
        return this->m_data.opacity;
    }
    void setOpacity(float opacity) override {
        if (!(opacity >= 0 && opacity <= 1))
            throwError(errBadArguments);
        CEDLLock lock(this->m_lock);
        this->m_data.opacity = opacity;
    }
    shared_ptr<IDOMBrush> getOpacityMask() const override {
        CEDLLock lock(this->m_lock);
        return this->m_data.opacityMask;
    }
    void setOpacityMask(const shared_ptr<IDOMBrush>& mask) override {
        CEDLLock lock(this->m_lock);
        this->m_data.opacityMask = mask;
    }
    eRenderingIntent getRenderingIntent() const override {
        CEDLLock lock(this->m_lock);
        return DIZ::getRenderingIntent(*this);
    }
    void setRenderingIntent(eRenderingIntent intent) override {
        CEDLLock lock(this->m_lock);
        DIZ::setRenderingIntent(*this, intent);
    }
    eBlackPointCompensation getBlackPointCompensation() const override {
        CEDLLock lock(this->m_lock);
        return DIZ::getBlackPointCompensation(*this);
    }
    void setBlackPointCompensation(eBlackPointCompensation mode) override {
        CEDLLock lock(this->m_lock);
        DIZ::setBlackPointCompensation(*this, mode);
    }
};

} // namespace DIZ
