/*
 * Shows a long column of rows whose heights are known beforehand, and makes only those in or near
 * sight. The tops of the rows, summed up once, give the full height without making a row and let
 * the rows at a position be found by binary search. When the place in the scene changes,
 * followPlace compares the rows in sight with those made, and asks the scene for a rebuild if some
 * are lacking.
 */
#include "Platform/Interface/Nodes/Scene.h"
#include "Platform/Interface/Nodes/ViewNode.h"
#include "Platform/Interface/Scrolling.h"
#include "Platform/Interface/Sizing.h"
#include "Platform/Interface/Stacks.h"

#include <algorithm>
#include <numeric>

namespace platform::ui {
namespace {

struct LazyValues {
    // Must not decrease, as it is searched by halves, and has at least one entry, even without
    // rows.
    std::vector<double> tops; // of each row, and the bottom of the last
    Handler<Element(std::size_t)> row;
};

class LazyNode final : public NodeWith<LazyNode, BuildingNode, LazyValues> {
public:
    void followPlace() override
    {
        constexpr double ahead = 120; // points made beyond those in sight, so that not every step makes rows
        const Rect sight = areaInSight();
        if (sight.height <= 0)
            return;
        const Range needed = rowsBetween(sight.y, sight.maxY());
        if (needed.first >= made_.first && needed.end <= made_.end)
            return;
        made_ = rowsBetween(sight.y - ahead, sight.maxY() + ahead);
        scene().needsBody(*this, [this] { rebuild(); });
    }

protected:
    void update(const Recipe* previous) override
    {
        // Once for each node, at its first update. No rows are made yet then, as the range starts
        // out empty.
        if (!previous)
            scene().followPlaceOf(*this);
        invalidateLayout();
        rebuild();
    }

    void rebuild() override
    {
        const std::vector<double>& tops = values().tops;
        // The new values may have fewer rows. A range of 40 to 60 becomes 40 to 50 with 50 rows,
        // and an empty 30 to 30 with 30.
        made_.end = std::min(made_.end, tops.size() - 1);
        made_.first = std::min(made_.first, made_.end);
        build(recipe(), [&] {
            Elements rows;
            for (std::size_t index = made_.first; index < made_.end; ++index)
                rows.push_back(values().row(index) |
                               ui::frame({.height = tops[index + 1] - tops[index], .alignment = Alignment::leading}) |
                               identity(index));
            // The padding stands in for the rows left out above: if the first row made is the
            // tenth of those 40 high, it is 360. The fixed heights of the rows keep them in line
            // with the tops.
            return VStack({.alignment = Horizontal::leading, .spacing = 0}, std::move(rows)) |
                   padding({.top = tops[made_.first]});
        });
    }

    Measured measureFor(const Proposal& proposal) override
    {
        return {{proposal.width.value_or(10), values().tops.back()}};
    }

    void arrange(Size size, const Proposal&) override
    {
        if (child())
            child()->placeFromLeading({}, {size.width, std::nullopt});
    }

private:
    struct Range {
        std::size_t first = 0;
        std::size_t end = 0;
    };

    /// In this node's coordinates.
    Rect areaInSight() const
    {
        const Rect place = frameInScene();
        Rect sight = place;
        // Each ancestor that clips narrows the area, up to the presentation this node is in. A
        // column that starts 500 above a clipping area of height 300 has 500 to 800 in sight.
        for (const Node* node = this; node && !node->isPresentation(); node = node->parent()) {
            if (node->clipsChildren())
                sight = sight.intersected(node->frameInScene());
        }
        return sight.moved(Point() - place.origin());
    }

    Range rowsBetween(double top, double bottom) const
    {
        const std::vector<double>& tops = values().tops;
        // The first row whose bottom lies below `top`, and then the first whose top is not above
        // `bottom`. For tops of 0, 20, 50 and 90, the stretch from 25 to 60 gives 1 and 3, so rows
        // 1 and 2.
        const auto first = std::upper_bound(tops.begin() + 1, tops.end(), top) - (tops.begin() + 1);
        const auto end = std::lower_bound(tops.begin(), tops.end() - 1, bottom) - tops.begin();
        return {static_cast<std::size_t>(first), static_cast<std::size_t>(end)};
    }

    Range made_;
};

std::vector<double> rowTops(const std::vector<double>& heights)
{
    // One entry more than there are rows, the first being 0: heights of 20, 30 and 40 give 0, 20,
    // 50 and 90.
    std::vector<double> tops(heights.size() + 1);
    std::partial_sum(heights.begin(), heights.end(), tops.begin() + 1);
    return tops;
}

} // namespace

LazyColumn::LazyColumn(const std::vector<double>& heights, Handler<Element(std::size_t)> row)
    : Element(makeElement<LazyNode>({rowTops(heights), std::move(row)}))
{}

} // namespace platform::ui
