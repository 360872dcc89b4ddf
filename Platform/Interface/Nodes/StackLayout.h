#pragma once

#include "Platform/Interface/Geometry.h"
#include "Platform/Interface/Nodes/Node.h"

#include <functional>
#include <memory>
#include <vector>

namespace platform::ui {

/// Something that gets a share of a length: its size along the axis when it is offered a length there.
struct Sharer {
    std::function<double(double offered)> length;
    double priority = 0;
};

/// What each is offered of `available`, in their order. The highest priority chooses first, with the least lengths of
/// the others kept free; among equals those choose first that can change least, and what one leaves is shared by the
/// rest.
std::vector<double> shareOut(double available, const std::vector<Sharer>& sharers);

/// What a stack that is offered `proposal` offers its members.
std::vector<Proposal> proposalsInStack(
    const std::vector<std::unique_ptr<Node>>& members, Axis axis, double spacing, const Proposal& proposal);

/// Where something of size `own` begins within `room`.
Point alignedOrigin(Alignment alignment, Size room, Size own);

} // namespace platform::ui
