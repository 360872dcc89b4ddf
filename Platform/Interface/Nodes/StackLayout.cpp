#include "Platform/Interface/Nodes/StackLayout.h"

#include <algorithm>
#include <numeric>

namespace platform::ui {

std::vector<double> shareOut(double available, const std::vector<Sharer>& sharers)
{
    struct Range {
        double least;
        double flexibility; // greatest length minus least; may be infinite
    };
    std::vector<Range> ranges;
    ranges.reserve(sharers.size());
    double leastOfRest = 0; // reserved for the priorities that are still to be served
    for (const Sharer& sharer : sharers) {
        const double least = sharer.length(0);
        ranges.push_back({least, sharer.length(infinity) - least});
        leastOfRest += least;
    }
    // Highest priority first. Within a priority the least flexible go first: they are the likeliest to take more or
    // less than an equal share, and the flexible ones after them absorb the difference.
    std::vector<std::size_t> order(sharers.size());
    std::iota(order.begin(), order.end(), 0);
    std::stable_sort(order.begin(), order.end(), [&](std::size_t a, std::size_t b) {
        if (sharers[a].priority != sharers[b].priority)
            return sharers[a].priority > sharers[b].priority;
        return ranges[a].flexibility < ranges[b].flexibility;
    });

    std::vector<double> offers(sharers.size());
    for (std::size_t next = 0; next < order.size();) {
        // [next, end) is one priority. Its own minimums are no longer reserved.
        std::size_t end = next;
        while (end < order.size() && sharers[order[end]].priority == sharers[order[next]].priority)
            leastOfRest -= ranges[order[end++]].least;
        // Offer each an equal share of what is left, and subtract what it really takes.
        for (; next < end; ++next) {
            const double share = (available - leastOfRest) / static_cast<double>(end - next);
            offers[order[next]] = std::max(0.0, share);
            available -= sharers[order[next]].length(offers[order[next]]);
        }
    }
    return offers;
}

std::vector<Proposal> proposalsInStack(
    const std::vector<std::unique_ptr<Node>>& members, Axis axis, double spacing, const Proposal& proposal)
{
    const bool isRow = axis == Axis::horizontal;
    const std::optional<double> along = isRow ? proposal.width : proposal.height;
    const auto offer = [&](std::optional<double> length) {
        return isRow ? Proposal{length, proposal.height} : Proposal{proposal.width, length};
    };
    if (!along || members.empty())
        return std::vector<Proposal>(members.size(), offer(std::nullopt));

    const double available = *along - spacing * static_cast<double>(members.size() - 1);
    std::vector<Proposal> proposals;
    proposals.reserve(members.size());
    if (members.size() == 1 || *along == infinity || *along == 0) {
        proposals.assign(members.size(), offer(std::max(0.0, available)));
        return proposals;
    }
    std::vector<Sharer> sharers;
    sharers.reserve(members.size());
    for (const auto& member : members)
        sharers.push_back({[&, node = member.get()](double length) {
                               const Size size = node->measure(offer(length)).size;
                               return isRow ? size.width : size.height;
                           },
            member->layoutPriority()});
    for (const double length : shareOut(available, sharers))
        proposals.push_back(offer(length));
    return proposals;
}

Point alignedOrigin(Alignment alignment, Size room, Size own)
{
    Point origin;
    if (alignment.horizontal != Horizontal::leading)
        origin.x = (room.width - own.width) / (alignment.horizontal == Horizontal::center ? 2 : 1);
    if (alignment.vertical != Vertical::top)
        origin.y = (room.height - own.height) / (alignment.vertical == Vertical::center ? 2 : 1);
    return origin;
}

} // namespace platform::ui
