/*
 * Drives a chain of coroutines on one executor, in runs that each go on until the chain waits or
 * ends. begin posts the first run; a coroutine that waits gets a Turn from waitAt, and using it
 * posts the next run, while dropping it unused abandons the task. The mutex decides between a run,
 * a cancel and an abandon that meet on different threads. Coroutines are destroyed and handlers
 * called outside it, since both may come back for it.
 */
#include "Platform/Threads/TaskState.h"

#include <algorithm>
#include <utility>

namespace platform {

namespace {

thread_local TaskState* runningTask = nullptr;
thread_local LocalValues threadValues;
thread_local LocalValues* runningValues = nullptr;

} // namespace

LocalValues& LocalValues::current() { return runningValues ? *runningValues : threadValues; }

struct TaskState::Handler {
    std::recursive_mutex mutex; // an action may end the scope of its own handler
    Action action;

    void call()
    {
        const std::lock_guard lock(mutex);
        if (const Action once = std::exchange(action, nullptr))
            once();
    }
};

// The values are a copy: bindings made later by the caller or by the task don't reach the other.
TaskState::TaskState(Executor& executor) : poster_(executor.poster()), locals_(LocalValues::current()) {}

TaskState::~TaskState() { destroy(outermost_); }

TaskState* TaskState::current() { return runningTask; }

void TaskState::cancel()
{
    std::vector<std::shared_ptr<Handler>> handlers;
    {
        const std::lock_guard lock(mutex_);
        // Set under the lock that CancelHandler holds while it checks: a handler either is in the
        // list taken here or finds the flag set and calls itself.
        if (isCancelled_.exchange(true))
            return;
        handlers.swap(handlers_);
    }
    for (const std::shared_ptr<Handler>& handler : handlers)
        handler->call();
}

void TaskState::begin(std::coroutine_handle<> outermost)
{
    outermost_ = outermost;
    waitAt(outermost).use();
}

void TaskState::abandon()
{
    cancel();
    std::coroutine_handle<> ended;
    {
        const std::lock_guard lock(mutex_);
        isAbandoned_ = true;
        // A running task keeps its coroutine for now; its loop stops at the next suspension, and
        // endRun hands the coroutine over for destruction.
        if (!isRunning_)
            ended = std::exchange(outermost_, nullptr);
    }
    destroy(ended);
}

void TaskState::finish(std::exception_ptr error)
{
    error_ = std::move(error);
    isFinished_ = true;
}

TaskState::Turn TaskState::waitAt(std::coroutine_handle<> coroutine)
{
    waiting_ = coroutine;
    return Turn(shared_from_this());
}

void TaskState::run()
{
    if (!beginRun())
        return;
    const std::shared_ptr<TaskState> self = shared_from_this();
    TaskState* const outerTask = std::exchange(runningTask, this);
    LocalValues* const outerValues = std::exchange(runningValues, &locals_);
    std::coroutine_handle<> ended;
    do {
        next_ = std::exchange(waiting_, nullptr);
        // A loop, not one coroutine that resumes the other: the stack stays flat however many end without waiting.
        while (next_ && !isAbandoned_)
            std::exchange(next_, nullptr).resume();
    } while (!endRun(ended));
    // Done while this is still the running task, so that destructors of its locals find it through
    // current.
    destroy(ended);
    runningValues = outerValues;
    runningTask = outerTask;

    if (error_)
        std::rethrow_exception(std::exchange(error_, nullptr));
}

bool TaskState::beginRun()
{
    const std::lock_guard lock(mutex_);
    // The nested run only leaves a mark: endRun of the outer one then returns false, and its loop
    // takes the coroutine from waiting_.
    if (isRunning_) // a loop inside the call that awaits the answer
        isDue_ = true;
    if (isRunning_ || !outermost_)
        return false;
    isRunning_ = true;
    return true;
}

bool TaskState::endRun(std::coroutine_handle<>& ended)
{
    const std::lock_guard lock(mutex_);
    if (std::exchange(isDue_, false) && !isAbandoned_)
        return false;
    isRunning_ = false;
    if (isFinished_ || isAbandoned_)
        ended = std::exchange(outermost_, nullptr);
    return true;
}

void TaskState::post()
{
    if (!poster_([self = shared_from_this()] { self->run(); }))
        abandon();
}

void TaskState::destroy(std::coroutine_handle<> ended)
{
    if (ended) {
        ended.destroy();
        isFinished_ = true;
    }
}

TaskState::Turn::~Turn()
{
    if (!task_)
        return;
    // Goes through the executor, where the locals are used; directly only when that takes no more
    // actions.
    const std::shared_ptr<TaskState> task = std::move(task_);
    if (!task->poster_([task] { task->abandon(); }))
        task->abandon();
}

void TaskState::Turn::use()
{
    if (const std::shared_ptr<TaskState> task = std::exchange(task_, nullptr))
        task->post();
}

CancelHandler::CancelHandler(Action action) : task_(TaskState::current())
{
    if (!task_)
        return;
    handler_ = std::make_shared<TaskState::Handler>();
    handler_->action = std::move(action);
    {
        const std::lock_guard lock(task_->mutex_);
        if (!task_->isCancelled_) {
            task_->handlers_.push_back(handler_);
            return;
        }
    }
    handler_->call();
}

CancelHandler::~CancelHandler()
{
    if (!task_)
        return;
    {
        const std::lock_guard lock(task_->mutex_);
        std::erase(task_->handlers_, handler_);
    }
    const std::lock_guard lock(handler_->mutex);
    // A cancel that took the list before the erase still holds this handler and now finds nothing
    // to call.
    handler_->action = nullptr;
}

} // namespace platform
