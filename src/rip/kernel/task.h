// Work that can wait for the interpreter.
//
// Where a PostScript procedure has to run, a call of the engine answers `again`: the interpreter must have its turn
// before the work goes on. Tasks are coroutines, so that they read as if nothing ever waited:
//
//     ps_task paint_group(rip_context* ctx, const group& g) {
//         co_await gs_push(ctx); // throws ps_failure for an error
//         co_await paint_marks(ctx, g);
//         co_await gs_pop(ctx);
//     }
//
// An error of a procedure that the task waits for, or a `stop`, never comes back to it: the task is destroyed where it
// waits, and the destructors of its variables end what it has begun.
//
// GCC 12 destroys the temporaries of a conditional expression twice when it stands within `co_await`: name such a value
// first.
//
// Nested tasks lie in a list, not on the machine's stack: pages may nest as deep as they like.
#pragma once

#include "rip/kernel/frame.h"

#include <coroutine>
#include <exception>
#include <memory>
#include <utility>

namespace rip {

struct ps_failure {
    rip_status status;
};

class ps_task_loop;
struct ps_answer;

class [[nodiscard]] ps_task {
public:
    struct promise_type;
    using handle = std::coroutine_handle<promise_type>;
    struct promise_type {
        ps_task_loop* loop = nullptr;
        handle waiting; // This task goes on when the promise's own has ended.
        ps_task* owner = nullptr;
        std::exception_ptr error;

        ps_task get_return_object() { return ps_task(handle::from_promise(*this)); }
        std::suspend_always initial_suspend() noexcept { return {}; }
        std::suspend_always final_suspend() noexcept { return {}; }
        void return_void() {}
        static inline ps_answer await_transform(rip_status answer);
        template<class Task> static Task&& await_transform(Task&& task) { return std::forward<Task>(task); }
        void unhandled_exception() { error = std::current_exception(); }
    };

    ps_task(ps_task&& other) noexcept : coroutine(std::exchange(other.coroutine, {})) { adopt(); }
    ps_task& operator=(ps_task&&) = delete;
    ~ps_task() {
        if (coroutine)
            coroutine.destroy();
    }

    // A task that is awaited by another one runs to its end first.
    bool await_ready() const noexcept { return false; }
    inline void await_suspend(handle parent);
    void await_resume() const {
        if (coroutine.promise().error)
            std::rethrow_exception(coroutine.promise().error);
    }

private:
    friend class ps_task_loop;
    explicit ps_task(handle own) : coroutine(own) { adopt(); }
    void adopt() {
        if (coroutine)
            coroutine.promise().owner = this;
    }

    handle coroutine;
};

// The loop runs a task, and those that it awaits. It lies in a continuation frame.
class ps_task_loop {
public:
    explicit ps_task_loop(ps_task&& task) : first(std::move(task)) { push(first.coroutine); }
    // Ends waiting tasks from the innermost outwards, so that none holds another's place on the machine's stack.
    ~ps_task_loop() {
        while (const ps_task::handle task = innermost) {
            innermost = task.promise().waiting;
            if (task.promise().owner)
                task.promise().owner->coroutine = {};
            task.destroy();
        }
    }
    ps_task_loop(const ps_task_loop&) = delete;
    ps_task_loop& operator=(const ps_task_loop&) = delete;

    // Returns what the frame has to answer: `ok` at the end, and before that whatever a task waits for. Throws the
    // error of the first task; nothing is left to do then, should the error's handler come back.
    ps_value run() {
        answer = rip_status::ok;
        while (const ps_task::handle task = innermost) {
            task.resume();
            if (answer)
                return answer;
            if (task.done())
                innermost = task.promise().waiting;
        }
        if (const std::exception_ptr error = std::exchange(first.coroutine.promise().error, nullptr))
            std::rethrow_exception(error);
        return rip_status::ok;
    }

    void push(ps_task::handle task) {
        task.promise().loop = this;
        task.promise().waiting = std::exchange(innermost, task);
    }
    void wait(ps_value reason) { answer = reason; }

private:
    ps_task first;
    ps_task::handle innermost;
    ps_value answer = rip_status::ok;
};

inline void ps_task::await_suspend(handle parent) { parent.promise().loop->push(coroutine); }

// Awaits the answer of an engine call, and gives it back unless it is an error.
struct ps_answer {
    rip_status status;

    explicit ps_answer(rip_status answer) : status(answer) {}
    bool await_ready() const noexcept { return status != rip_status::again; }
    void await_suspend(ps_task::handle task) const { task.promise().loop->wait(status); }
    rip_status await_resume() const {
        if (failed(status))
            throw ps_failure{status};
        return status;
    }
};

// Awaits the answer of a call whose error doesn't end the task: should the error's handler come back, the task goes on
// with what follows. The answer may also be an object, such as a procedure, which is executed first.
struct ps_step {
    ps_value answer;

    explicit ps_step(ps_value given) : answer(given) {}
    bool await_ready() const noexcept { return answer == rip_status::ok || answer == rip_status::handled; }
    void await_suspend(ps_task::handle task) const { task.promise().loop->wait(answer); }
    rip_status await_resume() const { return answer.is_status() ? answer.status() : rip_status::ok; }
};
inline ps_answer ps_task::promise_type::await_transform(rip_status answer) { return ps_answer(answer); }

// Runs one of the job's tasks in a frame that owns the job. Returns `again`, as an operator does that has pushed a
// frame. The job may have the functions `leave` and `survives_restore`, which mean what they do in a typed frame's
// record.
template<class Job>
rip_status ps_push_task(rip_context* ctx, ps_value marker, std::unique_ptr<Job> job, ps_task (Job::*task)()) {
    struct task_frame {
        std::unique_ptr<Job> job;
        ps_task_loop loop; // It ends before the job does.

        ps_value run(cont_frame&) {
            try {
                return loop.run();
            } catch (const ps_failure& failure) {
                return failure.status;
            }
        }
        void leave(rip_context*) {
            if constexpr (requires { job->leave(); })
                job->leave();
        }
        bool survives_restore(rip_context*) const {
            if constexpr (requires { job->survives_restore(); })
                return job->survives_restore();
            return true;
        }
    };
    static_assert(alignof(task_frame) <= 8);
    ps_task begun = ((*job).*task)();
    cont_frame* frame = ps_push_continuation(ctx, frame_run_of<task_frame>, frame_cleanup_of<task_frame>, 0, marker,
                                             sizeof(task_frame));
    if (!frame)
        return rip_status::execstackoverflow;
    new (frame->local()) task_frame{std::move(job), ps_task_loop(std::move(begun))};
    return rip_status::again;
}

} // namespace rip
