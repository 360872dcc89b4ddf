#pragma once

#include "Platform/Interface/Observed.h"
#include "Platform/Threads/Task.h"
#include "Platform/Widgets/WidgetPicture.h"
#include "Platform/Widgets/WidgetProgram.h"

#include <memory>
#include <optional>
#include <string>

namespace platform::ui {

/// One widget in one size: it has the picture of the entry that is due, and a new timeline when the last one says so.
class HostedWidget {
public:
    HostedWidget(std::shared_ptr<WidgetProgram> program, std::string kind, WidgetLook look)
        : program_(std::move(program)), kind_(std::move(kind)), look_(look)
    {}

    const std::string& kind() const { return kind_; }
    const WidgetLook& look() const { return look_; }

    Observed<WidgetPicture> picture;
    Observed<bool> isPlaceholder{true};

    void draw(ColorScheme scheme, double scale);
    void reload();

private:
    Task<> keepUpToDate();
    Task<> showPlaceholder();
    Task<> showTimeline();
    Task<WidgetDates> entries(WidgetConfiguration::Question question);
    Task<> show(std::size_t entry);

    std::shared_ptr<WidgetProgram> program_;
    std::string kind_;
    WidgetLook look_;
    TaskHandle running_;
    OwnedTasks tasks_;
};

} // namespace platform::ui
