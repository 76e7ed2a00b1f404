// Runs one job and hands out its pages in order.
#pragma once

#include "drunvexa/pcl5in/context.h"

namespace DrunVexa::pcl5 {

// Holds all that an interpreter needs to run a job from its start.
struct CPcl5Job {
    shared_ptr<CDrunVexa> root;
    shared_ptr<CJobData> data;
    int64_t start; // The job starts here, behind the PJL header.
    PCL5Config config;
    PermanentResources resources;
};

class CPcl5Interpreter {
public:
    static constexpr uint32_t noPage = UINT32_MAX;

    explicit CPcl5Interpreter(const CPcl5Job& job);

    // The pages before this one come without content, and much faster. The number must not fall.
    void setFirstDrawnPage(uint32_t page) { m_context.device.setFirstDrawnPage(page); }
    uint32_t getNextPageIndex() const { return m_nextPageIndex; }
    // Returns nothing at the job's end. An error that the job can't go on behind is thrown, with its position, after
    // the pages before it were returned.
    std::optional<CParsedPage> parseNextPage();

    // Call these three only after the job has ended.
    int64_t getEndPosition() const { return m_context.jobReader.tell(); }
    PermanentResources getPermanentResources() const { return m_context.getPermanentResources(); }
    // Throws the first error that the job went on behind, if there was one.
    void throwRefusal() const {
        if (m_context.refusal)
            std::rethrow_exception(m_context.refusal);
    }

private:
    void run();

    PCL5Context m_context;
    uint32_t m_nextPageIndex = 0;
    bool m_ended = false;
    std::exception_ptr m_error;
};

} // namespace DrunVexa::pcl5
