#pragma once

#include "Platform/Widgets/WidgetChannel.h"
#include "Platform/Widgets/WidgetMessages.h"

#include <memory>
#include <string>
#include <sys/types.h>
#include <vector>

namespace platform::ui {

/// A program with widgets, as its host sees it: a process of its own, started when something is asked of it and started
/// again where it has ended. Every question blocks until it is answered, and throws `std::runtime_error` where there is
/// no sound answer or the program is silent for ten seconds. For one thread at a time.
class WidgetProcess {
public:
    explicit WidgetProcess(std::string program) : program_(std::move(program)) {}
    ~WidgetProcess() { end(); }
    WidgetProcess(const WidgetProcess&) = delete;
    WidgetProcess& operator=(const WidgetProcess&) = delete;

    std::vector<WidgetDescription> widgets();
    WidgetDates entries(const std::string& kind, WidgetConfiguration::Question question, const WidgetContext& context);
    /// Of an entry that this process gave last for this kind and family.
    WidgetPicture picture(const std::string& kind, std::size_t entry, const WidgetLook& look);

private:
    template <class Read>
    auto ask(const WidgetRequest& request, const Read& read);
    void start();
    void end();

    std::string program_;
    pid_t process_ = 0;
    std::unique_ptr<WidgetChannel> channel_;
};

} // namespace platform::ui
