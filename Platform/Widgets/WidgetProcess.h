#pragma once

#include "Platform/Widgets/WidgetChannel.h"
#include "Platform/Widgets/WidgetMessages.h"

#include <memory>
#include <string>
#include <sys/types.h>
#include <vector>

namespace platform::ui {

/// The host's handle on a widget program: a child process, started on demand and restarted if it has ended. Every
/// request blocks, and throws `std::runtime_error` after an invalid reply or ten seconds without one. Not thread-safe.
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
