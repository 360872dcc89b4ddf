/*
 * Serves a host's requests one JSON line at a time, over the socket that the host has put on
 * standard input, until no further line comes. An entries request runs the widget's own code and
 * keeps the entries it returns. A picture request then draws one of the kept entries by its index,
 * so the entries must have been asked for first. An exception from any request ends the loop and
 * gives exit code 1.
 */
#include "Platform/Widgets/WidgetExtension.h"

#include "Platform/Foundation/Log.h"
#include "Platform/Widgets/WidgetChannel.h"
#include "Platform/Widgets/WidgetMessages.h"

#include <QGuiApplication>
#include <QImage>

#include <algorithm>
#include <map>
#include <unistd.h>

namespace platform::ui {
namespace {

class Extension {
public:
    explicit Extension(const std::vector<WidgetConfiguration>& widgets) : widgets_(widgets) {}

    void answer(const WidgetRequest& request, WidgetChannel& host)
    {
        switch (request.request) {
        case WidgetRequest::Kind::widgets: return host.send(nlohmann::json(descriptions()).dump());
        case WidgetRequest::Kind::entries: return host.send(nlohmann::json(dates(request)).dump());
        case WidgetRequest::Kind::picture: break;
        }
        // `at` throws if the index lies past the kept entries, which is also the case when none
        // were kept for this kind and family.
        const WidgetPicture picture = drawWidget(entriesOf(request).at(request.entry).content, request.look);
        const QImage& image = picture.image.image();
        const WidgetPictureLine line{image.width(), image.height(), picture.url, picture.areas, picture.changesAfter};
        // The pixels go out just as they lie in memory, so the host must read them into an image
        // of the same format. At four bytes a pixel, 100 by 50 pixels make 20,000 bytes.
        host.send(nlohmann::json(line).dump(),
            {reinterpret_cast<const char*>(image.constBits()), static_cast<std::size_t>(image.sizeInBytes())});
    }

private:
    using Entries = std::vector<WidgetConfiguration::Entry>;

    std::vector<WidgetDescription> descriptions() const
    {
        std::vector<WidgetDescription> all;
        for (const WidgetConfiguration& widget : widgets_)
            all.push_back({widget.kind, widget.displayName, widget.description, widget.supportedFamilies});
        return all;
    }

    WidgetDates dates(const WidgetRequest& request)
    {
        const auto widget = std::find_if(
            widgets_.begin(), widgets_.end(), [&](const WidgetConfiguration& one) { return one.kind == request.kind; });
        if (widget == widgets_.end())
            throw std::runtime_error("there is no such kind of widget");
        auto timeline = widget->answer(request.question, {request.look.family, request.isPreview});
        WidgetDates dates{{}, timeline.reloadAfter};
        for (const WidgetConfiguration::Entry& entry : timeline.entries)
            dates.entries.push_back(entry.date);
        // Replaces what an earlier request left, so older indexes now refer to the new list. The
        // dates are copied before the entries are moved away.
        entriesOf(request) = std::move(timeline.entries);
        return dates;
    }

    // Each family has its own list, so the timelines of a small and a large widget of one kind
    // don't replace each other. A preview isn't told apart: its entries take the place of the
    // timeline's.
    Entries& entriesOf(const WidgetRequest& request) { return entries_[{request.kind, request.look.family}]; }

    // Only a reference, so the caller's list must outlive this object.
    const std::vector<WidgetConfiguration>& widgets_;
    std::map<std::pair<std::string, WidgetFamily>, Entries> entries_;
};

} // namespace

int runWidgets(const std::vector<WidgetConfiguration>& widgets)
{
    // Nothing is shown here: the pictures go to the host.
    ::setenv("QT_QPA_PLATFORM", "offscreen", 1);
    // Qt keeps referring to the count and the arguments, so both must live as long as the
    // application object.
    int count = 1;
    char name[] = "widgets";
    char* arguments[] = {name, nullptr};
    const QGuiApplication toolkit(count, arguments);

    try {
        WidgetChannel host(Descriptor(::dup(STDIN_FILENO)), 0);
        Extension extension(widgets);
        while (const auto line = host.receiveLine())
            extension.answer(nlohmann::json::parse(*line).get<WidgetRequest>(), host);
        return 0;
    } catch (const std::exception& error) { // the host starts the program again when it needs it
        Log("widgets").error(error.what());
        return 1;
    }
}

} // namespace platform::ui
