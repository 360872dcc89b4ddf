#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Widgets/Widget.h"

#include <concepts>
#include <functional>
#include <optional>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

namespace platform::ui {

/// What a widget is asked for.
struct WidgetContext {
    WidgetFamily family = WidgetFamily::systemSmall;
    bool isPreview = false; // for the gallery in which users choose widgets
};

/// What a widget shows one after the other, each entry from its `date` on.
template <class Entry>
struct WidgetTimeline {
    std::vector<Entry> entries;
    std::optional<Time> reloadAfter; // when the next timeline is wanted; nothing: only when the program says so
};

/// Where a widget's entries come from. Providers are stateless.
template <class Type>
concept WidgetProvider = requires(const Type& provider, const WidgetContext& context)
{
    {
        provider.placeholder(context).date
        } -> std::convertible_to<Time>; // while nothing is known yet
    {
        provider.getSnapshot(context).date
        } -> std::convertible_to<Time>; // the widget at this moment
    provider.getTimeline(context).entries;
};

/// One kind of widget: where its entries come from and the view that shows an entry.
struct WidgetConfiguration {
    enum class Question { placeholder, snapshot, timeline };
    struct Entry {
        Time date;
        Element content;
    };
    using Answer = std::function<WidgetTimeline<Entry>(Question, const WidgetContext&)>;

    std::string kind; // the name under which its timelines are reloaded
    std::string displayName;
    std::string description;
    std::vector<WidgetFamily> supportedFamilies;
    Answer answer;

    /// `answer` from a provider and a function that makes an entry's view.
    template <WidgetProvider Provider, class Content>
    static Answer from(Provider provider, Content content)
    {
        return [=](Question question, const WidgetContext& context) {
            const auto shown = [&](const auto& entry) { return Entry{entry.date, Element(content(entry))}; };
            if (question == Question::placeholder)
                return WidgetTimeline<Entry>{{shown(provider.placeholder(context))}, {}};
            if (question == Question::snapshot)
                return WidgetTimeline<Entry>{{shown(provider.getSnapshot(context))}, {}};
            const auto timeline = provider.getTimeline(context);
            WidgetTimeline<Entry> answer{{}, timeline.reloadAfter};
            for (const auto& entry : timeline.entries)
                answer.entries.push_back(shown(entry));
            return answer;
        };
    }
};

} // namespace platform::ui
