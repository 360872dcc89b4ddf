/*
 * Implements the browse source without a store: the home directory comes from the platform, and
 * all other overrides here end in one function that throws the stored reason.
 */
#pragma once

#include "Platform/Foundation/Files.h"
#include "Sources/Browse/BrowseReadiness.h"
#include "Sources/Browse/ChangeBrowsing.h"

#include <string>

namespace corvane {

/// The browse source where the store's location was refused. Every request that needs the store throws
/// `BrowseReadiness::Unavailable` with the reason, which the window then shows.
class UnavailableBrowser final : public ChangeBrowsing {
public:
    explicit UnavailableBrowser(std::string reason) : reason_(std::move(reason)) {}

    // Must not throw, since the model also asks for it outside a load, as in setTreatment.
    std::string homeDirectory() const override { return platform::folders::home(); }
    std::vector<BrowseLocation> locations() override { fail(); }
    std::vector<BrowseBackup> backups(const std::optional<std::string>&) override { fail(); }
    ChangeListing changes(const ChangeQuery&) override { fail(); }
    ChangeLevel hiddenLevel(
        const ChangeGroup::Header&, const ChangeQuery&, const std::optional<std::string>&, std::int64_t) override
    {
        fail();
    }
    ChangeLevel level(const ChangeGroup::Header&, const ChangeQuery&, const std::string&, std::int64_t) override
    {
        fail();
    }
    SearchListing search(const std::string&, std::int64_t, const FolderOverrides&, std::optional<std::int64_t>) override
    {
        fail();
    }
    FileHistory history(const std::string&, const std::vector<BackupObservation>&) override { fail(); }
    Glance glance(const GlanceQuery&) override { fail(); }

private:
    // Declared noreturn so that the overrides above need no return statement after the call,
    // although they promise a value.
    [[noreturn]] void fail() const { throw BrowseReadiness::Unavailable(reason_); }

    // Fixed at construction, so loads on background threads can read it without a lock.
    const std::string reason_;
};

} // namespace corvane
