/*
 * Turns a spent budget of the current thread's work scope into an exception; without a budget,
 * nothing happens.
 */
#include "controller/messages/workscope.h"

#include "controller/edlerror.h"
#include "platform/workbudget.h"

namespace DrunVexa {

void throwIfWorkIsSpent() {
    const platform::work_budget* const budget = platform::work_scope::budget();
    if (budget && budget->is_spent())
        DIZ::throwError(DIZ::errTooMuchWork, "a page repeats without end");
}

} // namespace DrunVexa
