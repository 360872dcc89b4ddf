/*
 * Builds the public list element from a selection binding, and row sources from fixed elements;
 * the node gets plain values and handlers and knows nothing of bindings.
 */
#include "Platform/Interface/Lists.h"

#include "Platform/Interface/Nodes/ListNode.h"

namespace platform::ui {
namespace {

/// Reads the selection where a change of it is noticed.
struct ListView {
    Binding<std::optional<std::string>> selection;
    List::Style style;
    std::vector<ListSection> sections;

    Element body() const
    {
        // The node gets the current id and a setter with its own copy of the binding, so a click
        // changes the binding first and the list through it.
        return makeElement<ListNode>({selection.get(),
            [selection = selection](std::optional<std::string> id) { selection.set(std::move(id)); }, style, sections});
    }
};

} // namespace

ListRows fixedRows(std::vector<std::pair<std::string, Element>> rows)
{
    // Both handlers share this one constant vector, which lives as long as either of them. They
    // don't check the index, which must be below the count.
    const auto kept = std::make_shared<const std::vector<std::pair<std::string, Element>>>(std::move(rows));
    return {kept->size(), [kept](std::size_t index) { return ListRow{(*kept)[index].first}; },
        [kept](std::size_t index) { return (*kept)[index].second; }};
}

List::List(Binding<std::optional<std::string>> selection, Style style, std::vector<ListSection> sections)
    : Element(ListView{std::move(selection), std::move(style), std::move(sections)})
{}

} // namespace platform::ui
