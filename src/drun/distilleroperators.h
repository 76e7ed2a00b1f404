// Through these operators the distiller's start-up files reach the SDK while a job runs.
#pragma once

#include "drun/distillersettings.h"

#include "rip/kernel/value.h"

#include <exception>

namespace DIZ {

// This is what CDrunStart::job points to in a distiller's instance.
struct CDistillerRecord {
    uint64_t firstPage = 0, lastPage = 0; // They limit the pages that are written; 0 means no limit.
    DrunVexa::IDistillerCommentHandler* commentHandler = nullptr;

    bool pageRangeFinished = false;       // It is set when the program has ended after it has shown the last page.
    std::exception_ptr failure = nullptr; // It tells of the error that has ended the job, or the first of several jobs.
};

// Registers the operators, once for an instance. They go by the record of the job that runs.
rip::rip_status registerDistillerOperators(rip::rip_context* ctx);

} // namespace DIZ
