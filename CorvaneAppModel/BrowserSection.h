/*
 * Describes the sidebar's selection as a kind plus the one value that this kind may need, a filter
 * or a path. The static functions build the valid combinations and leave the unused fields at
 * their defaults, on which both `isRisk` and the memberwise comparison depend. `of` translates a
 * request from elsewhere in the application into such a section.
 */
#pragma once

#include "CorvaneAppModel/BrowserDestination.h"
#include "Sources/Browse/ChangeListing.h"

#include <string>

namespace corvane {

/// What the sidebar has selected.
struct BrowserSection {
    enum class Kind { glance, filter, location, health };

    Kind kind = Kind::glance;
    ChangeFilter changeFilter = ChangeFilter::all; // of `filter`
    std::string path = {};                         // of `location`: one of the index's, or a pinned folder

    static BrowserSection glance() { return {Kind::glance}; }
    static BrowserSection filter(ChangeFilter which) { return {Kind::filter, which}; }
    static BrowserSection location(std::string folder)
    {
        return {Kind::location, ChangeFilter::all, std::move(folder)};
    }
    static BrowserSection health() { return {Kind::health}; }

    static BrowserSection of(BrowserDestination destination)
    {
        switch (destination) {
        case BrowserDestination::health: return health();
        case BrowserDestination::notBackedUpYet: return filter(ChangeFilter::all);
        case BrowserDestination::lastCopyAtRisk: return filter(ChangeFilter::lastCopyAtRisk);
        // Leaves the switch for the return below, which also gives any value outside the
        // enumeration a section.
        case BrowserDestination::glance: break;
        }
        return glance();
    }

    bool isGlance() const { return kind == Kind::glance; }
    // Needs no test of `kind`: sections other than filters are built with `ChangeFilter::all`.
    bool isRisk() const { return changeFilter == ChangeFilter::lastCopyAtRisk; }
    bool isLocation() const { return kind == Kind::location; }
    bool isHealth() const { return kind == Kind::health; }

    friend bool operator==(const BrowserSection&, const BrowserSection&) = default;
};

} // namespace corvane
