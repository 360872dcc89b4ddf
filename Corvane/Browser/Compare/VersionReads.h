#pragma once

#include "Corvane/Browser/Compare/VersionState.h"
#include "CorvaneAppModel/VersionKey.h"
#include "Platform/Interface/Observed.h"
#include "Platform/Threads/OwnedActions.h"
#include "Platform/Threads/Task.h"
#include "Sources/Base/CancelFlag.h"

#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace corvane {

struct AutomaticPreview;
struct BrowserText;
class QuickLookController;
class VersionProviding;

/// The versions that the views of one browser window have asked for. It decides which are read at once and which wait
/// for a click, runs the reads, and tells the version cache which copies are in use. Main thread only.
class VersionReads {
public:
    /// What it needs of its owner. Called on the main thread, and only while this object lives.
    struct Context {
        std::function<std::shared_ptr<VersionProviding>()> versions; // null for sample data and after closing
        std::function<BrowserText()> text;
    };
    /// How a view wants a version to be read.
    struct Request {
        bool readsBackupDiskAtOnce = false;
        std::optional<std::int64_t> size = std::nullopt; // of the version, where the view knows it
    };

    /// The versions checked longest ago are forgotten beyond this number, unless they are being read.
    static constexpr std::size_t versionsRemembered = 300;

    /// `quickLook` outlives this object, which takes over its `itemsChanged`: its items count as copies in use.
    VersionReads(Context context, QuickLookController& quickLook);
    ~VersionReads();

    /// These are observed. The pointers are null where nothing is known, and valid until the next change.
    const VersionState* state(const VersionKey& key) const;
    const VersionInfo* info(const VersionKey& key) const;
    bool wasClicked(const VersionKey& key) const { return clicked_->contains(key); }
    /// The state, where it is of this kind: `stateAs<VersionReady>(key)`.
    template <class Kind>
    const Kind* stateAs(const VersionKey& key) const
    {
        return std::get_if<Kind>(state(key));
    }

    /// Asks for a version. One that has a state keeps it, unless its copy has left the cache or the request now allows
    /// the read that was waiting for a click.
    void checkVersion(const VersionKey& key, const Request& request);
    /// Reads from the backup disk too, whatever the size. This read goes on when its view goes away.
    void readOnClick(const VersionKey& key);
    /// Checks a failed version anew.
    void retryRead(const VersionKey& key, const Request& request);

    /// Counts the views that show each key. When the last one goes, the key's automatic read is cancelled.
    void setOnScreen(const std::vector<VersionKey>& keys, bool isOnScreen);

    /// For the closing window, while it still has its provider: cancels the automatic reads, detaches the Quick Look
    /// controller and releases every copy.
    void close();

private:
    struct Run {
        std::uint64_t number;
        CancelFlag flag;
    };
    struct Check {
        VersionKey key;
        Request request;
    };

    void remember(const VersionKey& key, const Request& request);
    Request lastRequest(const VersionKey& key) const;
    void forget(const VersionKey& key);
    void setState(const VersionKey& key, std::optional<VersionState> state);
    void reportCopiesInUse();

    platform::Task<> verifyCopy(VersionKey key, std::string url);
    platform::Task<> lookUp(std::shared_ptr<VersionProviding> versions, VersionKey key);
    void readOrWaitForClick(const VersionKey& key, const VersionSource& source);
    /// `automatic`: the decision that starts the read; null after a click.
    void startRead(const VersionKey& key, const VersionSource& source, const AutomaticPreview* automatic);
    platform::Task<> read(
        std::shared_ptr<VersionProviding> versions, VersionKey key, VersionReader::Request request, Run run);
    void applyFailure(const VersionKey& key, const ReadError& error, bool wasCancelled);

    const Context context_;
    QuickLookController& quickLook_;
    platform::Observed<std::unordered_map<VersionKey, VersionState>> states_;
    platform::Observed<std::unordered_map<VersionKey, VersionInfo>> info_;
    platform::Observed<std::unordered_set<VersionKey>> clicked_;
    std::deque<Check> checks_;                    // the last check of each key, oldest first
    std::unordered_set<VersionKey> snapshotGone_; // checked again once already, after losing their snapshot
    std::unordered_map<VersionKey, Run> automaticReads_;
    std::uint64_t readsStarted_ = 0;
    std::unordered_map<VersionKey, int> onScreen_;
    std::set<std::string> copiesReported_;
    platform::OwnedActions reports_;
    platform::OwnedTasks tasks_;
};

} // namespace corvane
