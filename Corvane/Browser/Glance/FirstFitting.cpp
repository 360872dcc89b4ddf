/*
 * Chooses one subview by measured height and hides the others. `sizeThatFits` and `place` each
 * make the choice with the same helper, so they agree when the width placed is the width proposed.
 */
#include "Corvane/Browser/Glance/FirstFitting.h"

#include <algorithm>

using namespace platform::ui;

namespace corvane {

namespace {

constexpr double heightTolerance = 0.5;

/// `subviews` is not empty.
const Subview& firstFitting(const Subviews& subviews, std::optional<double> width, int maxLines)
{
    if (!width)
        return subviews.front();
    return *std::find_if(subviews.begin(), subviews.end() - 1, [&](const Subview& subview) {
        const double oneLine = subview.size({}).height;
        return subview.size({.width = width}).height <= oneLine * maxLines + heightTolerance;
    });
}

} // namespace

Size FirstFitting::sizeThatFits(Proposal proposal, const Subviews& subviews) const
{
    return subviews.empty() ? Size() : firstFitting(subviews, proposal.width, maxLines).size({.width = proposal.width});
}

void FirstFitting::place(Size size, const Subviews& subviews) const
{
    if (subviews.empty())
        return;
    const Subview& chosen = firstFitting(subviews, size.width, maxLines);
    for (const Subview& subview : subviews) {
        if (&subview == &chosen)
            subview.place({}, {.width = size.width});
        else
            subview.hide();
    }
}

} // namespace corvane
