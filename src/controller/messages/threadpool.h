// The process's worker threads: started as work arrives, at most one for each processor.
#pragma once

#include "controller/ircobject.h"

namespace DIZ {

// A piece of work. Its owner asks it how it went.
class ITPWorkItem : public IRCObject {
public:
    virtual void run() = 0;
    virtual bool isDone() const { return false; }
    virtual bool hasFailed() const { return false; }
};

class IThreadPool : public IRCObject {
public:
    // Urgent items go to the front.
    virtual void addWorkItem(const shared_ptr<ITPWorkItem>& item, bool atFront) = 0;
    virtual int32_t getThreadCount() = 0; // started so far
    virtual int32_t getThreadLimit() = 0;
};

// The one pool, owned by the meta factory. It runs all that is queued before it ends.
class CThreadPool {
public:
    static void initInstance();
    static shared_ptr<IThreadPool> getInstance();
    static void releaseInstance();

    // A pool of one's own; limit 0 takes the processors, or what VEXA_THREADPOOL_NUM_THREADS says.
    static shared_ptr<IThreadPool> create(int32_t limit);
};

} // namespace DIZ
