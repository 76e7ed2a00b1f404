// The process's worker threads: started as work arrives, at most one for each processor.
#pragma once

#include "controller/ircobject.h"

namespace DIZ {

class ITPWorkItem : public IRCObject {
public:
    virtual void run() = 0;
    // These are for the item's owner, who may ask them after the run. The pool doesn't.
    virtual bool hasFailed() const { return false; }
    virtual bool wasAborted() const { return false; }
};

class IThreadPool : public IRCObject {
public:
    // With atFront, the item runs before those that are queued already.
    virtual void addWorkItem(const shared_ptr<ITPWorkItem>& item, bool atFront) = 0;
    virtual int32_t getThreadCount() = 0; // Returns how many threads were started so far.
    virtual int32_t getThreadLimit() = 0;
};

// The meta factory owns the process's one pool. The pool runs everything that is queued before it ends.
class CThreadPool {
public:
    static void initInstance();
    static shared_ptr<IThreadPool> getInstance();
    static void releaseInstance();

    // Creates a separate pool. A limit of 0 means VEXA_THREADPOOL_NUM_THREADS, or else the number of processors, or
    // fewer where addresses are short.
    static shared_ptr<IThreadPool> create(int32_t limit);
};

} // namespace DIZ
