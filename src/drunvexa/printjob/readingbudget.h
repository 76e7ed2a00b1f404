// Macros and user streams can run each other: a few kilobytes of them keep a printer busy for days, or fill the memory
// with marks. This is the budget of reading a job up to its next page. Each interpreter has its own.
#pragma once

#include "controller/edlerror.h"
#include "platform/workbudget.h"

#include <utility>

namespace DrunVexa {

// These bytes and marks were run as a part of a macro.
struct CMacroWork {
    uint64_t bytes = 0;
    uint64_t marks = 0;
    bool isPicture = false; // Otherwise a byte may be a character or half a point, which stay in memory.
};

class CReadingBudget {
public:
    // The budget grows with what has been read of the job itself, which is told by the position there.
    void spend(const CMacroWork& work, int64_t jobPosition) {
        using platform::work_budget;
        const uint64_t perByte = work.isPicture ? work_budget::per_byte : 10 * work_budget::per_byte;
        spend(work_budget::per_mark + work.bytes * perByte + work.marks * work_budget::per_kept_mark, jobPosition,
              "macros run each other too often");
    }

    // Counts the elements of a path that can be painted time and again. The page keeps a copy for each time.
    void spendOnPath(uint32_t elements, int64_t jobPosition) {
        constexpr uint64_t perElement = 75 * platform::work_budget::per_kept_byte; // in all copies up to its pixels
        spend(elements * perElement, jobPosition, "a large path is painted too often");
    }

    // Counts the samples of a picture's rows. A command of three bytes can repeat them over a whole page.
    void spendOnSamples(uint64_t bytes, int64_t jobPosition) {
        constexpr uint64_t perByte = 2;
        spend(bytes * perByte, jobPosition, "large pictures are repeated too often");
    }

    // Counts pages that end within macros. Each is drawn and written, however little it holds.
    void spendOnPages(uint32_t pages, int64_t jobPosition) {
        constexpr uint64_t perPage = 3'000 * platform::work_budget::per_mark;
        spend(pages * perPage, jobPosition, "macros print too many pages");
    }

private:
    void spend(uint64_t units, int64_t jobPosition, const char* reason) {
        if (jobPosition > m_jobPosition)
            m_budget.add_input(uint64_t(jobPosition - std::exchange(m_jobPosition, jobPosition)));
        if (!m_budget.spend(units))
            DIZ::throwError(DIZ::errTooMuchWork, reason);
    }

    platform::work_budget m_budget;
    int64_t m_jobPosition = 0;
};

} // namespace DrunVexa
