/*
 * Works out a shortest edit script between two lists of numbers. `editScript` sets aside what both
 * lists share at the start and the end, has `shortestScript` solve the middle, then shifts the
 * indexes back and adds the shared items again. Where both middles have items, `Search` tries 0,
 * 1, 2 and more edits, keeps a copy of its diagonals before each pass, and follows those copies
 * backwards once the end of both lists is reached.
 */
#include "Sources/Versions/EditScript.h"

#include <algorithm>
#include <span>

namespace corvane {
namespace {

using Items = std::span<const std::uint32_t>;
using Edits = std::vector<Edit>;

/// Myers' greedy search: after D steps, how far along the old list each diagonal (old index minus new index) reaches.
class Search {
public:
    // Removing all old items and inserting all new ones always works, so the bound never needs to
    // exceed the sum of both sizes. The spare cell on each side of the diagonals matters for a
    // bound of 0: the first pass then reads diagonal 1, which is index 2 of three cells, and finds
    // the 0 to start from.
    Search(Items oldItems, Items newItems, std::size_t maxEdits)
        : old_(oldItems),
          new_(newItems),
          bound_(static_cast<int>(std::min(maxEdits, oldItems.size() + newItems.size()))),
          reached_(2 * static_cast<std::size_t>(bound_) + 3)
    {}

    std::optional<Edits> run()
    {
        for (int steps = 0; steps <= bound_; ++steps) {
            // Only the diagonals that the pass before has touched are needed to walk back.
            const auto middle = reached_.begin() + bound_ + 1;
            // Must be copied before the pass overwrites its neighbours. Pass D stores 2D + 1
            // cells, so diagonal d is found at index d + D.
            earlier_.emplace_back(middle - steps, middle + steps + 1);
            // Each edit moves to a neighbouring diagonal, so after an even number of steps only
            // even ones can be reached. The odd ones still hold the values of the pass before.
            for (int diagonal = -steps; diagonal <= steps; diagonal += 2) {
                if (advance(steps, diagonal))
                    return walkBack(steps);
            }
        }
        return std::nullopt;
    }

private:
    int& reached(int diagonal) { return reached_[static_cast<std::size_t>(diagonal + bound_ + 1)]; }

    /// Whether a diagonal is reached from the one above, by an insertion.
    template <class Reached>
    static bool isInsertion(int steps, int diagonal, const Reached& reached)
    {
        // The lowest diagonal can only come from above and the highest only from below. In
        // between, the one that is further along wins, and a tie goes to the removal, which gets
        // one old item further. `advance` and `walkBack` share this choice, or the way back would
        // leave the path that was found.
        return diagonal == -steps || (diagonal != steps && reached(diagonal - 1) < reached(diagonal + 1));
    }

    bool advance(int steps, int diagonal)
    {
        const auto now = [&](int other) { return reached(other); };
        int x = isInsertion(steps, diagonal, now) ? reached(diagonal + 1) : reached(diagonal - 1) + 1;
        const int oldCount = static_cast<int>(old_.size());
        const int newCount = static_cast<int>(new_.size());
        // A removal or an insertion may have gone past the end of a list, so both bounds are
        // checked before the items are compared.
        while (x < oldCount && x - diagonal < newCount && isEqual(x, x - diagonal))
            ++x;
        reached(diagonal) = x;
        return x >= oldCount && x - diagonal >= newCount;
    }

    bool isEqual(int x, int y) const { return old_[static_cast<std::size_t>(x)] == new_[static_cast<std::size_t>(y)]; }

    Edits walkBack(int steps) const
    {
        Edits edits;
        int x = static_cast<int>(old_.size());
        int y = static_cast<int>(new_.size());
        const auto add = [&](Edit::Kind kind) {
            edits.push_back({kind, static_cast<std::size_t>(x), static_cast<std::size_t>(y)});
        };
        for (; steps > 0; --steps) {
            const auto before = [&](int diagonal) {
                return earlier_[static_cast<std::size_t>(steps)][static_cast<std::size_t>(diagonal + steps)];
            };
            const int diagonal = x - y;
            const bool inserts = isInsertion(steps, diagonal, before);
            const int previous = inserts ? diagonal + 1 : diagonal - 1;
            const int previousX = before(previous);
            // Undoes the equal items that followed the edit. The loop stops where one index is
            // back at its value before the edit; the other is then one too high, and the line
            // below takes that back.
            while (x > previousX && y > previousX - previous) {
                --x;
                --y;
                add(Edit::Kind::equal);
            }
            (inserts ? y : x) -= 1;
            add(inserts ? Edit::Kind::insert : Edit::Kind::remove);
        }
        // Without edits left, both indexes are the same, so testing one is enough.
        while (x > 0) {
            --x;
            --y;
            add(Edit::Kind::equal);
        }
        std::reverse(edits.begin(), edits.end());
        return edits;
    }

    const Items old_;
    const Items new_;
    const int bound_;
    std::vector<int> reached_;
    std::vector<std::vector<int>> earlier_; // before each pass, the diagonals from -D to D
};

// With one side empty, at most one of the loops runs, and `maxEdits` isn't asked. Two empty sides
// give an empty script, not a missing one.
std::optional<Edits> shortestScript(Items oldItems, Items newItems, std::size_t maxEdits)
{
    Edits edits;
    if (oldItems.empty() || newItems.empty()) {
        for (std::size_t index = 0; index < oldItems.size(); ++index)
            edits.push_back({Edit::Kind::remove, index, 0});
        for (std::size_t index = 0; index < newItems.size(); ++index)
            edits.push_back({Edit::Kind::insert, 0, index});
        return edits;
    }
    return Search(oldItems, newItems, maxEdits).run();
}

// Turns remove 0, insert 0, remove 1 into remove 0, remove 1, insert 0. The partition must be
// stable to keep the indexes of each kind ascending.
void putRemovalsFirst(Edits& edits)
{
    for (auto begin = edits.begin(); begin != edits.end();) {
        const auto end =
            std::find_if(begin, edits.end(), [](const Edit& edit) { return edit.kind == Edit::Kind::equal; });
        std::stable_partition(begin, end, [](const Edit& edit) { return edit.kind == Edit::Kind::remove; });
        // Steps over the equal item; the search would otherwise find the same one again and never
        // end.
        begin = end == edits.end() ? end : end + 1;
    }
}

} // namespace

std::optional<Edits> editScript(
    const std::vector<std::uint32_t>& oldItems, const std::vector<std::uint32_t>& newItems, std::size_t maxEdits)
{
    const std::size_t shorter = std::min(oldItems.size(), newItems.size());
    std::size_t prefix = 0;
    while (prefix < shorter && oldItems[prefix] == newItems[prefix])
        ++prefix;
    std::size_t suffix = 0;
    // The limit keeps the suffix from taking items of the prefix. For 1 1 and 1 1 1 the prefix is
    // 2 and the suffix 0, which leaves one insertion at new index 2.
    while (suffix < shorter - prefix && oldItems.end()[-1 - static_cast<std::ptrdiff_t>(suffix)] ==
                                            newItems.end()[-1 - static_cast<std::ptrdiff_t>(suffix)])
        ++suffix;

    const auto middle = [&](const std::vector<std::uint32_t>& items) {
        return Items(items).subspan(prefix, items.size() - prefix - suffix);
    };
    std::optional<Edits> changes = shortestScript(middle(oldItems), middle(newItems), maxEdits);
    if (!changes)
        return std::nullopt;
    putRemovalsFirst(*changes);

    Edits edits;
    edits.reserve(prefix + changes->size() + suffix);
    for (std::size_t index = 0; index < prefix; ++index)
        edits.push_back({Edit::Kind::equal, index, index});
    for (const Edit& edit : *changes)
        edits.push_back({edit.kind, edit.oldIndex + prefix, edit.newIndex + prefix});
    for (std::size_t index = suffix; index > 0; --index)
        edits.push_back({Edit::Kind::equal, oldItems.size() - index, newItems.size() - index});
    return edits;
}

} // namespace corvane
