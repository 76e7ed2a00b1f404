// Painting that can wait for the engine.
//
// Where a PostScript procedure has to run, an engine call answers `again`: the interpreter must have its turn before
// painting goes on. Painters are coroutines, so that they read as if nothing ever waited:
//
//     CPaintTask paintGroup(shared_ptr<IDOMGroup> group) {
//         co_await engine(gs_push(m_ctx));        // throws CEngineFailure for an error
//         co_await paintNodes(group->getFirstChild());
//         co_await engine(gs_pop(m_ctx));
//     }
//
// GCC 12 destroys the temporaries of a conditional expression twice when it stands within `co_await`: name such a value
// first.
//
// Nested tasks lie in a list, not on the machine's stack: pages may nest as deep as they like.
#pragma once

#include "rip/kernel/value.h"

#include <coroutine>
#include <exception>
#include <utility>
#include <vector>

namespace DIZ::domadapter {

struct CEngineFailure {
    rip::rip_status status;
};

inline void check(rip::rip_status status) {
    if (failed(status))
        throw CEngineFailure{status};
}

class CPaintLoop;

class [[nodiscard]] CPaintTask {
public:
    struct promise_type {
        CPaintLoop* loop = nullptr;
        CPaintTask* owner = nullptr;
        std::exception_ptr error;

        CPaintTask get_return_object() { return CPaintTask(std::coroutine_handle<promise_type>::from_promise(*this)); }
        std::suspend_always initial_suspend() noexcept { return {}; }
        std::suspend_always final_suspend() noexcept { return {}; }
        void return_void() {}
        void unhandled_exception() { error = std::current_exception(); }
    };
    using Handle = std::coroutine_handle<promise_type>;

    CPaintTask(CPaintTask&& other) noexcept : m_handle(std::exchange(other.m_handle, {})) { adopt(); }
    CPaintTask& operator=(CPaintTask&&) = delete;
    ~CPaintTask() {
        if (m_handle)
            m_handle.destroy();
    }

    // A task that is awaited by another one runs to its end first.
    bool await_ready() const noexcept { return false; }
    inline void await_suspend(Handle parent);
    void await_resume() const {
        if (m_handle.promise().error)
            std::rethrow_exception(m_handle.promise().error);
    }

private:
    friend class CPaintLoop;
    explicit CPaintTask(Handle handle) : m_handle(handle) { adopt(); }
    void adopt() {
        if (m_handle)
            m_handle.promise().owner = this;
    }

    Handle m_handle;
};

// The loop runs tasks. It lies in a continuation frame.
class CPaintLoop {
public:
    explicit CPaintLoop(CPaintTask&& first) : m_first(std::move(first)) { push(m_first.m_handle); }
    // Ends waiting tasks from the innermost outwards, so that none holds another's place on the machine's stack.
    ~CPaintLoop() {
        while (!m_tasks.empty()) {
            CPaintTask::Handle task = m_tasks.back();
            m_tasks.pop_back();
            if (task.promise().owner)
                task.promise().owner->m_handle = {};
            task.destroy();
        }
    }
    CPaintLoop(const CPaintLoop&) = delete;
    CPaintLoop& operator=(const CPaintLoop&) = delete;

    // Returns false when the interpreter has to run first. It throws the error of the first task.
    bool run() {
        m_waits = false;
        while (!m_tasks.empty()) {
            CPaintTask::Handle task = m_tasks.back();
            task.resume();
            if (m_waits)
                return false;
            if (task.done())
                m_tasks.pop_back();
        }
        m_first.await_resume();
        return true;
    }

    void push(CPaintTask::Handle task) {
        task.promise().loop = this;
        m_tasks.push_back(task);
    }
    void wait() { m_waits = true; }

private:
    CPaintTask m_first;
    std::vector<CPaintTask::Handle> m_tasks; // The innermost task is the last.
    bool m_waits = false;
};

inline void CPaintTask::await_suspend(Handle parent) { parent.promise().loop->push(m_handle); }

// Awaits the answer of an engine call.
struct engine {
    rip::rip_status status;

    explicit engine(rip::rip_status answer) : status(answer) {}
    bool await_ready() const noexcept { return status != rip::rip_status::again; }
    void await_suspend(CPaintTask::Handle task) const { task.promise().loop->wait(); }
    rip::rip_status await_resume() const {
        check(status);
        return status;
    }
};

} // namespace DIZ::domadapter
