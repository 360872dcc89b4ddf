/*
 * Drives the recording from one loop: `apply` hands each batch of reports to the recorder, sets
 * the time for the commit, and answers the questions whose mark has come back. A failed commit
 * leaves changes and questions waiting, and is tried again after `retryTime`. During long listings
 * the recorder calls back into this code, so commits and answers can also happen in the middle of
 * its work.
 */
#include "Platform/Machine/fseventsd/Service.h"

#include "Platform/Foundation/Text.h"
#include "Platform/Machine/fseventsd/ServiceLog.h"

#include <algorithm>
#include <fcntl.h>
#include <sys/fanotify.h>
#include <utility>

namespace platform::fseventsd {
namespace {

using events::Question;
using events::Reply;

constexpr auto gatherTime = std::chrono::milliseconds(100); // in which changes of one item join
constexpr auto retryTime = std::chrono::seconds(1);
constexpr std::size_t fullBatch = 10'000;
constexpr std::size_t mostWaiting = 1'000'000; // while the disk is full

} // namespace

Service::Service(
    const std::string& folder, const std::string& volume, const std::string& machineRoot, Descriptor signals)
    : folder_(files::identity(folder).value_or(0)),
      server_(folder, volume, watch_, std::move(signals)),
      history_(folder, volume),
      recorder_(watch_, history_, volume, machineRoot,
          {.whileScanning = [this] { whileScanning(); }, .commit = [this] { return commit(); }})
{
    // Done after `server_` has made its socket, because `apply` ends the service on any report
    // about that name in this folder.
    const Descriptor own(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    watch_.addRemoval(own.get());
}

void Service::whileScanning()
{
    if (!server_.isImpatient())
        return;
    // Outside a listing of the whole volume, all queued questions are answered now, whatever their
    // marks, before their clients give up.
    if (recorder_.isCatchingUp())
        server_.askToWait();
    else
        answerUpTo(UINT64_MAX);
}

void Service::run()
{
    recorder_.start();
    commit();
    while (!ends_) {
        if (const auto batch = watch_.next(secondsToCommit()))
            apply(*batch);
        // While commits fail, a full batch doesn't count, or every new batch of reports would set
        // off another attempt; only the retry time does.
        const bool isDue = (history_.waiting() >= fullBatch && !isFailing_) || secondsToCommit() == 0;
        if (isDue && commit())
            answerUpTo(reachedMark_);
    }
    commit();
}

void Service::apply(const FolderWatch::Batch& batch)
{
    const bool hadNone = !recorder_.hasWork();
    FolderWatch::forEach(batch, [this](const Report& report) {
        // The history lies in this folder too, so reports from here are kept out of the record.
        const bool isOwn = report.place.folder == folder_;
        if (isOwn && (report.changes & (FAN_DELETE_SELF | FAN_MOVE_SELF) || report.place.name == events::socketName))
            ends_ = true;
        else if (!isOwn)
            recorder_.apply(report);
    });
    // Only the first change sets the time: with changes at 0 and 60 ms, both are due at 100 ms.
    // Later reports don't shorten the retry time after a failed commit either, as its changes are
    // still waiting.
    if (hadNone)
        commitTime_ = Clock::now() + gatherTime;
    if (batch.mark) {
        if (recorder_.reached(batch.mark) || server_.isImpatient()) {
            reachedMark_ = batch.mark;
            answerUpTo(batch.mark);
        } else {
            // The questions stay queued, and a later mark covers them as well, since `take`
            // returns everything up to its number.
            watch_.mark();
        }
    }
    ends_ = ends_ || recorder_.hasEnded();
}

/// Seconds until the waiting changes are due; below 0 where there are none.
double Service::secondsToCommit() const
{
    if (!recorder_.hasWork())
        return -1;
    return std::max(0.0, std::chrono::duration<double>(commitTime_ - Clock::now()).count());
}

bool Service::commit()
{
    const std::uint64_t before = history_.lastID();
    recorder_.complete();
    try {
        history_.commit();
    } catch (const DatabaseError& error) {
        if (!isFailing_)
            log.error("changes can't be written, and wait: ", error.what());
        isFailing_ = true;
        commitTime_ = Clock::now() + retryTime;
        if (history_.waiting() + history_.inventory().waiting() > mostWaiting)
            recorder_.discard();
        return false;
    }
    isFailing_ = false;
    if (history_.lastID() != before) {
        // The flag is used up only when there is news to send, so a requested drop waits for the
        // next new event ID.
        const bool drops = std::exchange(dropsForStreams_, false);
        server_.tellStreams({.kind = drops ? Reply::Kind::dropped : Reply::Kind::changed, .id = history_.lastID()});
    }
    return true;
}

void Service::answerUpTo(std::uint64_t mark)
{
    if (!server_.hasQuestions(mark))
        return;
    // A drop recorded here has to be in the commit that follows, ahead of the ID that the answers
    // carry. Questions are taken only after that commit, so a failure leaves them queued.
    recorder_.willTellPosition();
    if (!commit())
        return; // they are answered as soon as it works again
    for (const Server::Asked& asked : server_.take(mark))
        answer(asked);
    recorder_.didTellPosition();
}

void Service::answer(const Server::Asked& asked)
{
    switch (asked.question) {
    case Question::stop: ends_ = true; return; // the end of the connection is the answer
    case Question::dropForStreams: dropsForStreams_ = true; break;
    case Question::dropForGood: recorder_.addDrop(); break;
    case Question::renewStore: history_.renew(); break;
    case Question::record: record(asked.payload); break;
    case Question::announce:
        server_.tellStreams({.kind = Reply::Kind::announced,
            .flags = static_cast<std::uint32_t>(asked.argument),
            .id = history_.lastID()});
        break;
    default: break;
    }
    // Only `record` is refused when the commit fails; the other questions get the position anyway.
    if (commit() || asked.question != Question::record)
        server_.answer(asked, position());
    else
        server_.answer(asked, {.kind = Reply::Kind::refused});
}

void Service::record(const std::string& payload)
{
    // Each entry is a number, a blank and a path: "5 /a b" gives 5 and "/a b", as only the first
    // blank counts. Entries without a blank or a number are skipped.
    for (const std::string& line : split(payload, '\0')) {
        const std::size_t blank = line.find(' ');
        std::int64_t flags = 0;
        if (blank != std::string::npos && parseNumber(std::string_view(line).substr(0, blank), flags))
            recorder_.addReported(line.substr(blank + 1), static_cast<std::uint32_t>(flags));
    }
}

Reply Service::position() const
{
    Reply reply{.id = history_.lastID(), .device = recorder_.device()};
    history_.storeUUID().copy(reply.storeUUID, sizeof reply.storeUUID);
    return reply;
}

} // namespace platform::fseventsd
