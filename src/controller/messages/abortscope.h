// Lets work that knows no monitor ask whether the caller has aborted.
#pragma once

#include "controller/ircobject.h"

namespace DrunVexa {

using DIZ::shared_ptr;
class IAbort;

// While it lives, long work of this thread that knows no monitor, such as decoding an image, can ask whether the caller
// has aborted. With null, the scope around it stays in force.
class CAbortScope {
public:
    explicit CAbortScope(const shared_ptr<IAbort>& abort);
    ~CAbortScope();
    CAbortScope(const CAbortScope&) = delete;
    CAbortScope& operator=(const CAbortScope&) = delete;

    static bool isAborted();
    static void throwIfAborted();

private:
    const shared_ptr<IAbort> m_abort; // It keeps what the thread refers to.
    IAbort* const m_outer;
};

} // namespace DrunVexa
