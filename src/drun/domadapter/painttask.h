// Painting that can wait for the engine: the engine's tasks (rip/kernel/task.h) under the painter's names.
//
//     CPaintTask paintGroup(shared_ptr<IDOMGroup> group) {
//         co_await engine(gs_push(m_ctx));        // throws CEngineFailure for an error
//         co_await paintNodes(group->getFirstChild());
//         co_await engine(gs_pop(m_ctx));
//     }
#pragma once

#include "rip/kernel/task.h"

namespace DIZ::domadapter {

using CEngineFailure = rip::ps_failure;
using CPaintTask = rip::ps_task;
using CPaintLoop = rip::ps_task_loop;
using engine = rip::ps_answer;

inline void check(rip::rip_status status) {
    if (failed(status))
        throw CEngineFailure{status};
}

} // namespace DIZ::domadapter
