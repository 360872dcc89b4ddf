#pragma once

#include "Platform/Interface/Geometry.h"
#include "Platform/Interface/Nodes/Node.h"

#include <functional>
#include <memory>
#include <vector>

namespace platform::ui {

/// A member that competes for a length. `length` returns its size along the axis for a given offer.
struct Sharer {
    std::function<double(double offered)> length;
    double priority = 0;
};

/// Divides `available` and returns each sharer's offer, in their order. Higher priorities are served first, with the
/// minimum lengths of lower ones reserved. Within a priority the least flexible go first, and what one doesn't use is
/// divided among the rest.
std::vector<double> shareOut(double available, const std::vector<Sharer>& sharers);

/// What a stack that is offered `proposal` offers its members.
std::vector<Proposal> proposalsInStack(
    const std::vector<std::unique_ptr<Node>>& members, Axis axis, double spacing, const Proposal& proposal);

/// Where something of size `own` begins within `room`.
Point alignedOrigin(Alignment alignment, Size room, Size own);

} // namespace platform::ui
