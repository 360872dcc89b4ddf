/*
 * Finds the executor for a newly started task and ends an owner's tasks with the owner, through
 * weak references that don't prolong a task's life.
 */
#include "Platform/Threads/Task.h"

#include <stdexcept>

namespace platform {

Executor& detail::requireExecutor()
{
    if (Executor* const executor = Executor::current())
        return *executor;
    throw std::logic_error("a task needs an executor, and this thread has none");
}

OwnedTasks::~OwnedTasks()
{
    // A task's locals may start others while they go.
    while (!tasks_.empty()) {
        const std::shared_ptr<TaskState> task = tasks_.back().lock();
        // Removed before the call of abandon, since a local destroyed there may call start, which
        // appends to this vector.
        tasks_.pop_back();
        if (task)
            task->abandon();
    }
}

void OwnedTasks::keep(const std::shared_ptr<TaskState>& task)
{
    // Without this, a long-lived owner would gather one entry per task ever started.
    std::erase_if(tasks_, [](const std::weak_ptr<TaskState>& earlier) {
        const std::shared_ptr<TaskState> state = earlier.lock();
        return !state || state->isFinished();
    });
    tasks_.push_back(task);
}

} // namespace platform
