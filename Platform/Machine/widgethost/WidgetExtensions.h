#pragma once

#include "Platform/Threads/Callback.h"
#include "Platform/Threads/SerialQueue.h"
#include "Platform/Widgets/WidgetProcess.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace widgethost {

/// A program with widgets. Its answers are waited for on a queue of its own.
class Extension {
public:
    explicit Extension(std::string program) : process_(std::move(program)) {}

    template <class Answer>
    platform::Task<Answer> ask(std::function<Answer(platform::ui::WidgetProcess&)> question);

    /// For programs that have nothing else to do meanwhile.
    platform::ui::WidgetProcess& process() { return process_; }

private:
    platform::ui::WidgetProcess process_;
    platform::SerialQueue queue_{"widget extension", platform::Quality::utility};
};

/// The programs of all installed widget extensions.
std::vector<std::string> installedExtensions();

template <class Answer>
platform::Task<Answer> Extension::ask(std::function<Answer(platform::ui::WidgetProcess&)> question)
{
    const auto begin = [&](platform::Callback<Answer> done) {
        queue_.post([this, question, done] {
            try {
                done(question(process_));
            } catch (...) {
                done.fail(std::current_exception());
            }
        });
    };
    co_return co_await platform::callback<Answer>(begin);
}

} // namespace widgethost
