#pragma once

#include "Platform/Threads/Callback.h"
#include "Platform/Threads/SerialQueue.h"
#include "Platform/Widgets/WidgetProcess.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace platform::ui {

/// A widget program whose blocking requests run on a private queue.
class WidgetProgram {
public:
    explicit WidgetProgram(std::string program) : process_(std::move(program)) {}

    template <class Answer>
    Task<Answer> ask(std::function<Answer(WidgetProcess&)> question);

    /// For callers that may block.
    WidgetProcess& process() { return process_; }

private:
    WidgetProcess process_;
    SerialQueue queue_{"widget extension", Quality::utility};
};

/// The programs of all installed widget extensions.
std::vector<std::string> installedWidgetPrograms();

template <class Answer>
Task<Answer> WidgetProgram::ask(std::function<Answer(WidgetProcess&)> question)
{
    const auto begin = [&](Callback<Answer> done) {
        queue_.post([this, question, done] {
            try {
                done(question(process_));
            } catch (...) {
                done.fail(std::current_exception());
            }
        });
    };
    co_return co_await callback<Answer>(begin);
}

} // namespace platform::ui
