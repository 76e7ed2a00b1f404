// The operators through which the distiller's start-up files reach the SDK while a job runs.
#pragma once

#include "drun/distillersettings.h"

#include "rip/kernel/value.h"

namespace DIZ {

// CDrunStart::job of distiller instances.
struct CDistillerRecord {
    uint64_t firstPage = 0, lastPage = 0; // 0: no limit
    DrunVexa::IDistillerCommentHandler* commentHandler = nullptr;

    bool pageRangeFinished = false; // a page behind the last one has come
    bool failed = false;            // an error has ended the job
};

// Those that the record calls for. They last as long as the job.
rip::rip_status registerDistillerOperators(rip::rip_context* ctx, const CDistillerRecord& record);

} // namespace DIZ
