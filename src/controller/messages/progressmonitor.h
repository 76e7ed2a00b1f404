// The interfaces through which callers watch a job and abort it.
#pragma once

#include "controller/ircobject.h"

#include <cstdint>

namespace DrunVexa {

using DIZ::shared_ptr;

// Callers implement this. Any thread may call it.
class IProgressTick : public DIZ::IRCObject {
public:
    virtual void tick() = 0; // A page was made or inserted.
    virtual void setPageCount(uint32_t count) = 0;
    // These are called when a transform has finished a page, or any other node.
    virtual void pageTransformed() {}
    virtual void nodeTransformed() {}
};

class IAbort : public DIZ::IRCObject {
public:
    virtual bool isAborted() = 0;
};

// A monitor holds a tick and an abort object, either of which may be null.
class IProgressMonitor : public DIZ::IRCObject {
public:
    static shared_ptr<IProgressMonitor> create(const shared_ptr<IProgressTick>& tick, const shared_ptr<IAbort>& abort) {
        shared_ptr<IProgressMonitor> monitor(new DIZ::CRCObjectSingle<IProgressMonitor>);
        monitor->m_tick = tick;
        monitor->m_abort = abort;
        return monitor;
    }
    static shared_ptr<IProgressMonitor> create(const shared_ptr<IAbort>& abort) { return create(nullptr, abort); }

    const shared_ptr<IProgressTick>& getProgressTick() const { return m_tick; }
    const shared_ptr<IAbort>& getAbort() const { return m_abort; }

private:
    shared_ptr<IProgressTick> m_tick;
    shared_ptr<IAbort> m_abort;
};

} // namespace DrunVexa
