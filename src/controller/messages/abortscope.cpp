/*
 * Keeps one current abort object for each thread; a scope installs its own, or keeps the outer one
 * when given null, and restores the outer one at its end, so scopes must nest.
 */
#include "controller/messages/abortscope.h"

#include "controller/edlerror.h"
#include "controller/messages/progressmonitor.h"

#include <utility>

namespace DrunVexa {

namespace {
thread_local IAbort* currentAbort = nullptr;
}

CAbortScope::CAbortScope(const shared_ptr<IAbort>& abort)
    : m_abort(abort), m_outer(std::exchange(currentAbort, abort ? abort.get() : currentAbort)) {}

CAbortScope::~CAbortScope() { currentAbort = m_outer; }

bool CAbortScope::isAborted() { return currentAbort && currentAbort->isAborted(); }

void CAbortScope::throwIfAborted() {
    if (isAborted())
        DIZ::throwError(DIZ::errAborted);
}

} // namespace DrunVexa
