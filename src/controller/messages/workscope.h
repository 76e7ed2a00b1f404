// Lets work that has no budget of its own ask whether the caller's suffices.
#pragma once

#include "platform/workbudget.h"

namespace DrunVexa {

// While it lives, what this thread does counts in one budget. An output has a scope for each page that it writes: all
// that transforms, pictures and the writing itself take counts together there, and the page ends when that is too much.
class CWorkScope {
public:
    explicit CWorkScope(platform::work_budget& budget);
    ~CWorkScope();
    CWorkScope(const CWorkScope&) = delete;
    CWorkScope& operator=(const CWorkScope&) = delete;

    // Returns the budget of the innermost scope, or null.
    static const platform::work_budget* getBudget();
    // Throws errTooMuchWork once that budget is spent.
    static void throwIfSpent();

private:
    const platform::work_scope m_counting;
    const platform::work_budget* const m_outer;
};

} // namespace DrunVexa
