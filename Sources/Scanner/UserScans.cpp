/*
 * Takes a user-started scan from its start through waiting and connecting to its end, in fields
 * shared with the scanner under the mutex of `ScannerState`. `connect` hands the slow attaching to
 * another thread, which starts from a weak reference, and `finish` applies the outcome if the
 * attempt is still the current one. Decisions are made inside an `update`; logging, waking and
 * calls to `end` come after it, because the mutex is not recursive. When the scan ends, the images
 * attached for it are passed on for ejection.
 */
#include "Sources/Scanner/UserScans.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Scanner/Disks/ImageEjects.h"

#include <algorithm>
#include <utility>

namespace corvane {

using platform::concat;
using platform::Private;
using Fields = ScannerState::Fields;
using Phase = BackupScannerStatus::Phase;
using State = ManualScanStatus::State;

namespace {

bool canStart(const Fields& fields)
{
    const BackupScannerStatus& status = fields.status;
    const Phase phase = status.phase();
    // Waiting for a neighbour counts only together with a failure, that is, after an earlier user
    // scan ended badly.
    const bool isWaiting = phase == Phase::pausedOnBattery || phase == Phase::waitingForDisk ||
                           (phase == Phase::waitingForNeighbour && status.manual.failure);
    return !fields.isStopped && !fields.session && !status.manual.stopping && status.hasWorkLeft() &&
           status.destination && status.destination->isNetwork && isWaiting && !status.timeMachineMountsBackups;
}

/// What was attached for the scan is ejected as soon as nothing needs it.
void endSession(Fields& fields)
{
    // This must precede the reset, which destroys the set of images. The caller holds the mutex
    // and has checked that there is a session.
    ImageEjects::add(fields, fields.session->ejectable);
    fields.session.reset();
    // Work begun for this scan compares the count and stops once it differs.
    ++fields.sessionsEnded;
    fields.status.manual.state.reset();
    fields.status.manual.reconnecting = false;
}

std::string joined(const std::vector<std::string>& devices) { return platform::join(devices, ", "); }

LogText described(const std::set<AttachedImage>& images)
{
    LogText text;
    const char* separator = "";
    for (const AttachedImage& image : images) {
        text = {text, separator, image.device, " ", Private{image.imagePath}};
        separator = ", ";
    }
    return text;
}

} // namespace

// MARK: Beginning and end

bool UserScans::start()
{
    // Asked before the update, whose callback must not call the scanner. If the index becomes
    // ready in between, the scan starts in `waitingForIndex` and `checkFirstIndexRun` moves it on.
    const bool isIndexReady = context_->isIndexReady();
    const bool hasBegun = context_->state.update([&](Fields& fields) {
        if (!canStart(fields))
            return false;
        // Numbers start at 1 and are not reused, so a late attempt of scan 1 can't pass for one of
        // scan 2.
        fields.session = UserScan{.id = ++fields.sessionCount,
            .destinationID = fields.listDestinationID,
            .devices = {},
            .ejectable = {},
            .activeAtStart = {}};
        // Clears the failure and the durations that the previous scan left for display.
        fields.status.manual = {};
        fields.status.manual.state = isIndexReady ? State::waitingForPower : State::waitingForIndex;
        return true;
    });
    if (!hasBegun) {
        context_->log(PipelineLogLevel::notice,
            {"backfill: “Scan Older Backups Now” ignored (not offered now: no backups left, not a network destination, "
             "the scan doesn't wait for the disk, Time Machine has it, or a scan runs or stops)"});
        return false;
    }
    context_->log(PipelineLogLevel::notice,
        {"backfill: the user started a scan of the older backups",
            isIndexReady ? "" : "; it connects once this launch's first index run has ended"});
    // On battery the scan stays in `waitingForPower` until `connect` is called later.
    if (isIndexReady && context_->services.conditions->isOnACPower())
        connect(false);
    context_->state.wake();
    return true;
}

void UserScans::end(const LogText& reason, const std::optional<Failure>& failure, bool letsGo)
{
    struct Ended {
        bool hadSession = false;
        bool isStopping = false;
    };
    // The update decides which caller ends the scan: a second one finds no session, so it neither
    // logs nor replaces the failure.
    const Ended ended = context_->state.update([&](Fields& fields) {
        if (!fields.session)
            return Ended();
        endSession(fields);
        ManualScanStatus& manual = fields.status.manual;
        if (failure)
            manual.failure = failure;
        const Phase phase = fields.status.phase();
        // Only in these phases is there running work to let go of. Until `follow` clears the flag,
        // `canStart` refuses another scan.
        if (letsGo && (phase == Phase::scanning || phase == Phase::checking))
            manual.stopping = true;
        return Ended{true, manual.stopping};
    });
    if (!ended.hadSession)
        return;
    context_->log(
        PipelineLogLevel::notice, {"backfill: the scan the user started ended (", reason, ")",
                                      ended.isStopping ? "; the scanner lets go of the backup it reads first" : ""});
    context_->state.wake();
}

void UserScans::checkFirstIndexRun()
{
    if (context_->state.status().manual.state != State::waitingForIndex || !context_->isIndexReady())
        return;
    const bool goesOn = context_->state.update([](Fields& fields) {
        // Checked again under the mutex, since the scan may have ended after the first look. This
        // step only moves the state on; it doesn't connect.
        if (fields.status.manual.state != State::waitingForIndex)
            return false;
        fields.status.manual.state = State::waitingForPower;
        return true;
    });
    if (goesOn)
        context_->log(
            PipelineLogLevel::notice, {"backfill: the first index run has ended; the scan the user started goes on"});
}

// MARK: Connecting

void UserScans::connect(bool isAgain)
{
    if (!context_->services.attacher)
        return end({"nothing to attach with"}, Failure{Failure::Kind::couldNotConnect, "no attacher"});

    const std::int64_t limit = context_->configuration.maxReconnectsWithoutProgress;
    bool isTooMany = false;
    const std::optional<Connecting> connecting = context_->state.update([&](Fields& fields) {
        std::optional<Connecting> begun;
        // A call during a running attempt returns empty here, so one scan doesn't get two attempts
        // at the same time.
        if (!fields.session || fields.status.manual.state == State::connecting)
            return begun;
        UserScan& session = *fields.session;
        // With a limit of 3, reconnects pass at counts 0, 1 and 2, and the one that finds 3 gives
        // up. A first connection isn't counted, but failures to open a backup are, as
        // `noteOpenFailure` raises the same counter.
        isTooMany = isAgain && session.reconnects >= limit;
        if (isTooMany)
            return begun;
        // The old devices are dropped at once; until `finish` sets new ones, the scan has none.
        session.devices.clear();
        session.reconnects += isAgain ? 1 : 0;
        ImageEjects::forgetGone(fields, context_->services);
        fields.status.manual.state = State::connecting;
        fields.status.manual.reconnecting = isAgain;
        // The attempt takes the scan's number along, by which `finish` recognises an outcome that
        // comes too late.
        begun = Connecting{session.id, isAgain, fields.wokeAt};
        return begun;
    });
    if (isTooMany) {
        const std::string reason = concat("connected again ", limit, " times without a backup scanned");
        return end({reason}, Failure{Failure::Kind::connectionLost, reason});
    }
    if (!connecting)
        return;
    context_->log(PipelineLogLevel::notice,
        {"backfill: connecting to the backup disk", isAgain ? " again" : "", " for the scan the user started"});
    context_->services.spawn([scans = weak_from_this(), connecting = *connecting] { attach(scans, connecting); });
}

/// It may take minutes, in which the scanner may go.
void UserScans::attach(const std::weak_ptr<UserScans>& scans, const Connecting& connecting)
{
    // Only a reconnect after a wake from sleep waits, as the network may not be back yet. A first
    // connection goes ahead at once.
    if (connecting.isAgain && connecting.wokeAt && !waitForNetwork(scans, connecting))
        return;
    std::shared_ptr<UserScans> self = scans.lock();
    if (!self)
        return;
    const double timeout = self->context_->configuration.attachTimeout;
    // A copy, so that the attaching can go on with these services after `self` is released and the
    // object is possibly destroyed.
    const ScannerServices services = self->context_->services;
    self.reset();

    // Must be taken before attaching: what is missing from this set and shows up afterwards counts
    // as new.
    const std::set<std::string> before = services.attacher->presentDiskNodes();
    Connected connected;
    try {
        connected.devices = services.attacher->attach(timeout);
    } catch (const std::exception& error) {
        // The error travels on as data. With no devices in the result, `finish` turns it into a
        // failure of the scan.
        connected.error = error.what();
    }
    // A device may have vanished again by now. If none is left, the attempt counts as failed even
    // though attaching raised no error.
    std::erase_if(connected.devices, [&](const std::string& device) { return !services.deviceExists(device); });
    for (const std::string& device : connected.devices) {
        // A device that was there before is used for the scan but not noted for ejection. The same
        // goes for every device when there is no ejector.
        if (before.count(device) > 0 || !services.ejector)
            continue;
        const std::optional<AttachedImage> image = services.ejector->image(device);
        if (image && before.count(image->device) == 0) // an image that was there before is somebody else's
            connected.newImages.insert(*image);
    }
    if ((self = scans.lock()))
        self->finish(connecting, std::move(connected));
}

bool UserScans::waitForNetwork(const std::weak_ptr<UserScans>& scans, const Connecting& connecting)
{
    // Locked anew in each round, so this thread keeps the object alive for no more than one poll
    // after its owners let go.
    while (const std::shared_ptr<UserScans> self = scans.lock()) {
        const ScannerContext& context = *self->context_;
        if (!self->isConnecting(connecting)) {
            context.log(PipelineLogLevel::notice,
                {"backfill: the scan the user started ended while waiting for the network; not connecting"});
            return false;
        }
        // The time runs from the wake, not from this call: with a `networkWait` of 60 and a wake
        // 45 ago, about 15 remain, plus up to one poll.
        if (context.now() - *connecting.wokeAt >= context.configuration.networkWait ||
            context.services.networkAvailable())
            return true; // also without a network: connecting tells what is wrong
        context.services.sleepFor(context.configuration.networkPoll);
    }
    return false;
}

bool UserScans::isConnecting(const Connecting& connecting) const
{
    // The number alone wouldn't do: the same scan may have left the connecting state.
    return context_->state.read([&](const Fields& fields) {
        return fields.session && fields.session->id == connecting.id && fields.status.manual.state == State::connecting;
    });
}

void UserScans::finish(const Connecting& connecting, Connected connected)
{
    const std::string problem = connected.error.value_or("no backup disk was found after attaching it");
    enum class End { success, failure, ignored };
    const End end = context_->state.update([&](Fields& fields) {
        // Recorded before anything is decided, so that images of an outdated attempt are known as
        // well.
        fields.attachedBySessions.insert(connected.newImages.begin(), connected.newImages.end());
        // No scan is left to own the images, so they go straight to ejection. If a newer scan
        // runs, they join its set below and are ejected when it ends.
        if (!fields.session) {
            ImageEjects::add(fields, connected.newImages);
            return End::ignored;
        }
        ImageEjects::forgetGone(fields, context_->services);
        fields.session->ejectable.insert(connected.newImages.begin(), connected.newImages.end());
        ManualScanStatus& manual = fields.status.manual;
        // An outdated attempt must not touch the devices or the state of the current scan.
        if (fields.session->id != connecting.id || manual.state != State::connecting)
            return End::ignored;
        if (!connected.devices.empty()) {
            fields.session->devices = connected.devices;
            manual.state = State::connected;
            manual.reconnecting = false;
            return End::success;
        }
        // Also hands over images from earlier connections of this scan, which a lost connection
        // may leave behind.
        endSession(fields);
        manual.failure =
            Failure{connecting.isAgain ? Failure::Kind::connectionLost : Failure::Kind::couldNotConnect, problem};
        return End::failure;
    });

    const bool isNew = !connected.newImages.empty();
    switch (end) {
    case End::success:
        context_->log(
            PipelineLogLevel::notice, {"backfill: connected to the backup disk (", joined(connected.devices),
                                          isNew ? ", attached by this session: " : ", not attached by this connect",
                                          described(connected.newImages), ")"});
        break;
    case End::failure:
        context_->log(PipelineLogLevel::notice, {"backfill: ",
                                                    connecting.isAgain ? "the connection to the backup disk was lost"
                                                                       : "couldn't connect to the backup disk",
                                                    ": ", problem, "; the scan the user started ended"});
        break;
    case End::ignored:
        context_->log(PipelineLogLevel::notice, {"backfill: a connect finished after its session ended; ignored",
                                                    isNew ? " (what it attached is ejected by the usual rule)" : ""});
        break;
    }
    // Needed for an ignored outcome too, since it may have added images to eject.
    context_->state.wake();
}

// MARK: While it is connected

bool UserScans::noteOpenFailure(const LogText& error)
{
    const std::optional<std::int64_t> failures = context_->state.update([](Fields& fields) {
        // Outside the connected state the failure isn't blamed on the connection; the caller gets
        // false and nothing is counted.
        const bool isConnected = fields.session && fields.status.manual.state == State::connected;
        return isConnected ? std::optional(++fields.session->reconnects) : std::nullopt;
    });
    // With a limit of 3, three failures are tolerated and the fourth ends the scan. The result is
    // true in both cases.
    if (failures && *failures > context_->configuration.maxReconnectsWithoutProgress)
        end({"backups kept failing to open (", error, ")"}, Failure{Failure::Kind::connectionLost, error.text()});
    return failures.has_value();
}

void UserScans::notePairBegun(BackfillPlan::PairKeys keys, double activeSeconds)
{
    context_->state.update([&](Fields& fields) {
        if (fields.session && fields.status.manual.state == State::connected)
            fields.session->activeAtStart.emplace(keys, activeSeconds);
    });
}

void UserScans::notePairSaved(BackfillPlan::PairKeys keys, double activeSeconds)
{
    context_->state.update([&](Fields& fields) {
        // Unlike at the beginning of a pair, any state of the scan will do, so a pair saved while
        // reconnecting still counts.
        if (!fields.session || !fields.status.manual.state)
            return;
        const auto begun = fields.session->activeAtStart.find(keys);
        if (begun != fields.session->activeAtStart.end())
            fields.status.manual.scanSeconds.push_back(std::max(0.0, activeSeconds - begun->second));
        // Progress restores the full allowance, even for a pair whose beginning wasn't noted and
        // which therefore adds no duration.
        fields.session->reconnects = 0;
    });
}

} // namespace corvane
