#pragma once

#include "Platform/Interface/Observed.h"
#include "Platform/Machine/widgethost/WidgetExtensions.h"
#include "Platform/Threads/Task.h"
#include "Platform/Widgets/WidgetPicture.h"

#include <memory>
#include <optional>
#include <string>

namespace widgethost {

/// One widget in one size: it has the picture of the entry that is due, and a new timeline when the last one says so.
class HostedWidget {
public:
    HostedWidget(std::shared_ptr<Extension> extension, std::string kind, platform::ui::WidgetLook look)
        : extension_(std::move(extension)), kind_(std::move(kind)), look_(look)
    {}

    const std::string& kind() const { return kind_; }
    const platform::ui::WidgetLook& look() const { return look_; }

    platform::Observed<platform::ui::WidgetPicture> picture;
    platform::Observed<bool> isPlaceholder{true};

    void draw(platform::ui::ColorScheme scheme, double scale);
    void reload();

private:
    platform::Task<> keepUpToDate();
    platform::Task<> showPlaceholder();
    platform::Task<> showTimeline();
    platform::Task<platform::ui::WidgetDates> entries(platform::ui::WidgetConfiguration::Question question);
    platform::Task<> show(std::size_t entry);

    std::shared_ptr<Extension> extension_;
    std::string kind_;
    platform::ui::WidgetLook look_;
    platform::TaskHandle running_;
    platform::OwnedTasks tasks_;
};

} // namespace widgethost
