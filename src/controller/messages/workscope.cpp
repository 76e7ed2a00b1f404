#include "controller/messages/workscope.h"

#include "controller/edlerror.h"

#include <utility>

namespace DrunVexa {

static thread_local const platform::work_budget* currentBudget = nullptr;

CWorkScope::CWorkScope(platform::work_budget& budget)
    : m_counting(budget), m_outer(std::exchange(currentBudget, &budget)) {}

CWorkScope::~CWorkScope() { currentBudget = m_outer; }

const platform::work_budget* CWorkScope::getBudget() { return currentBudget; }

void CWorkScope::throwIfSpent() {
    if (currentBudget && currentBudget->is_spent())
        DIZ::throwError(DIZ::errTooMuchWork, "a page repeats without end");
}

} // namespace DrunVexa
