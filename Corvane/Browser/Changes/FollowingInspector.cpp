/*
 * Attaches an inspector column to a page and remembers for which selection the user closed it.
 */
#include "Corvane/Browser/Changes/FollowingInspector.h"

#include "Platform/Interface/Views.h"

using namespace platform::ui;

namespace corvane {
namespace {

struct FollowedContent {
    Element content;
    FollowingInspector following;

    Element body() const
    {
        using Selection = std::optional<std::string>;
        // Holds the closed id rather than a flag: closed for "a", the column stays away while "a"
        // is selected and shows for "b" at once.
        const auto closedFor = state(Selection());
        const Binding<bool> isShown(
            [this, closedFor] { return following.selected && following.selected != *closedFor; },
            [this, closedFor](bool shown) { closedFor = shown ? Selection() : following.selected; });
        // Forgetting the closed id on each change lets the column open again when the selection
        // goes from "a" to "b" and back.
        return content |
               inspector(isShown, {.least = 260, .ideal = 300, .greatest = 760, .leastBeside = 298}, following.panel) |
               onChange(following.selected, [closedFor](const Selection&) { closedFor = Selection(); });
    }
};

} // namespace

Element FollowingInspector::operator()(Element content) const { return FollowedContent{std::move(content), *this}; }

} // namespace corvane
