/*
 * Fills the gaps in a file's history with as few reads at the backup disk as it can. `read` turns
 * down histories that can't be compared and gives the others to a `Run`, which holds the state of
 * one read. It takes the free slots first, then goes through the groups from last to first and
 * splits each range until its ends agree. Errors that concern the whole read travel as a thrown
 * `Stop` up to `run`, which returns their outcome; others only mark a slot as skipped.
 */
#include "Sources/Versions/FullHistoryReader.h"

#include "Sources/Backups/ReadError.h"
#include "Sources/Versions/HistorySlots.h"

#include <algorithm>
#include <map>

namespace corvane {

using HistoryOutcome = FullHistoryReader::Outcome::Kind;
using Slot = HistorySlot;
using State = BackupObservation::State;

/// One read of one history.
class FullHistoryReader::Run {
public:
    // Members are set up in the order of their declaration: `groups_` needs `services_`, and
    // `total_` counts over `groups_`. Keep that order when fields are moved.
    Run(const FullHistoryReader& reader, const FileHistory& history, const Callbacks& callbacks)
        : reader_(reader),
          services_(reader.services_),
          history_(history),
          callbacks_(callbacks),
          groups_(historySlots(history, services_.now())),
          total_(countSlots([](const Slot&) { return true; }))
    {}

    Outcome run(Mode mode)
    {
        if (total_ == 0)
            return {HistoryOutcome::finished};
        try {
            readFreeSlots(mode);
            // Slots that were not free stay unread here, and the outcome is still `finished`.
            if (mode == Mode::freeOnly)
                return {HistoryOutcome::finished};
            for (auto group = groups_.rbegin(); group != groups_.rend(); ++group) {
                // `readRange` returns at once for a range of one slot, so a single slot has to be
                // read directly.
                if (group->size() == 1)
                    readSlot(group->front(), Mode::full);
                else
                    readRange(*group, 0, group->size() - 1);
            }
        } catch (const Stop& stop) {
            return stop.outcome;
        } catch (const std::exception& error) {
            return {.kind = HistoryOutcome::failed, .text = error.what()};
        }
        // Reported only now, after all groups had their turn, and in place of the count of
        // unreadable slots.
        if (otherDisk_)
            return *otherDisk_;
        const std::int64_t unreadable = countSlots([](const Slot& slot) { return slot.isSkipped && !slot.value; });
        return unreadable > 0 ? Outcome{HistoryOutcome::unreadable, unreadable} : Outcome{HistoryOutcome::finished};
    }

private:
    /// Ends the whole read.
    struct Stop {
        // `Stop` doesn't derive from `std::exception`, so the handler for `ReadError` in
        // `readSlot` lets it through.
        Outcome outcome;
    };

    // Anchors are left out: they belong to the neighbourhood of a gap, not to the work that was
    // asked for.
    template <class Test>
    std::int64_t countSlots(const Test& test) const
    {
        std::int64_t count = 0;
        for (const std::vector<Slot>& group : groups_)
            count += std::count_if(
                group.begin(), group.end(), [&](const Slot& slot) { return !slot.isAnchor && test(slot); });
        return count;
    }

    bool isFree(const BrowseBackup& backup)
    {
        const auto known = free_.find(backup.id);
        if (known != free_.end())
            return known->second;
        return free_[backup.id] = services_.reader->isFreeToRead(backup);
    }

    // Anchors without a value are read as well. The pointers stay valid because no group grows or
    // shrinks during the read. Sorting by id mixes the groups, so the newest free backup comes
    // first wherever it is.
    void readFreeSlots(Mode mode)
    {
        std::vector<Slot*> slots;
        for (std::vector<Slot>& group : groups_) {
            for (Slot& slot : group) {
                if (!slot.value && isFree(slot.backup))
                    slots.push_back(&slot);
            }
        }
        std::stable_sort(
            slots.begin(), slots.end(), [](const Slot* a, const Slot* b) { return a->backup.id > b->backup.id; });
        for (Slot* slot : slots)
            readSlot(*slot, mode);
    }

    // May return with the slot still empty, after an error that holds for one backup only. Callers
    // have to check `value`.
    void readSlot(Slot& slot, Mode mode)
    {
        if (!slot.isOpen())
            return;
        if (callbacks_.isCancelled())
            throw Stop{{HistoryOutcome::cancelled}};
        const bool isQuick = isFree(slot.backup);
        if (!isQuick) {
            if (mode == Mode::freeOnly) {
                slot.isSkipped = true;
                return;
            }
            // Checked before a read, never during one: with a limit of 120 seconds and 119 used,
            // one more read starts and may run over. The count also includes slots that were
            // skipped.
            if (elapsed_ > reader_.timeLimit)
                throw Stop{{HistoryOutcome::paused, countSlots([](const Slot& other) { return !other.value; })}};
            // Comes before the clock is read below, so waiting doesn't use up the time limit.
            waitForRunningBackup();
        }

        callbacks_.progress({settled_, total_, slot.backup});
        const platform::Time start = services_.now();
        const Timing timing(*this, start, !isQuick);
        try {
            settle(slot, services_.reader->statItem(
                             slot.readPath, slot.backup, isQuick || mode == Mode::freeOnly, callbacks_.isCancelled));
        } catch (const ReadError& error) {
            // The second try finds the backup not free, so it passes the time limit and the wait,
            // and can't get into this branch again. The outer `Timing` doesn't count, so no second
            // is added twice.
            if (error.kind() == ReadError::Kind::needsClick && isQuick && mode == Mode::full) {
                free_[slot.backup.id] = false; // its mount went away
                return readSlot(slot, mode);
            }
            skip(slot, error);
        }
        // The observation has been recorded by then and is kept, although the read ends here.
        if (slot.value && slot.value->state == State::notComparable)
            throw Stop{{HistoryOutcome::notComparable}};
    }

    /// Adds what a read has taken to the time that the disk was used, whatever came of it.
    class Timing {
    public:
        Timing(Run& run, platform::Time start, bool counts) : run_(run), start_(start), counts_(counts) {}
        ~Timing()
        {
            // The maximum keeps a clock that was set back from giving time back.
            if (counts_)
                run_.elapsed_ += std::max(run_.services_.now() - start_, 0.0);
        }
        Timing(const Timing&) = delete;
        Timing& operator=(const Timing&) = delete;

    private:
        Run& run_;
        const platform::Time start_;
        const bool counts_;
    };

    // Cancelling is noticed only after a sleep, so it can take up to one poll interval.
    void waitForRunningBackup()
    {
        while (services_.isBackupRunning()) {
            callbacks_.progress({settled_, total_, std::nullopt});
            services_.sleep(reader_.backupPollInterval);
            if (callbacks_.isCancelled())
                throw Stop{{HistoryOutcome::cancelled}};
        }
    }

    void settle(Slot& slot, const BackupStat& stat)
    {
        slot.value = BackupObservation(history_.path, slot.backup.id, slot.readPath, stat.state, stat.signature,
            stat.inode, stat.source, services_.now());
        // `total_` has no anchors, so counting them here would let the progress run past its
        // total.
        settled_ += !slot.isAnchor;
        callbacks_.record({*slot.value});
    }

    /// Some errors hold for one backup, others for all that is still to be read.
    void skip(Slot& slot, const ReadError& error)
    {
        switch (error.kind()) {
        case ReadError::Kind::destinationNotConnected: throw Stop{{HistoryOutcome::diskNotConnected}};
        case ReadError::Kind::notPermitted: throw Stop{{HistoryOutcome::noFullDiskAccess}};
        case ReadError::Kind::cancelled: throw Stop{{HistoryOutcome::cancelled}};
        case ReadError::Kind::tooLarge:
        case ReadError::Kind::isFolder:
        case ReadError::Kind::failed: throw Stop{{.kind = HistoryOutcome::failed, .text = error.what()}};
        case ReadError::Kind::otherDiskNotConnected:
            // The first error that names its disk is kept; one without a name is replaced by the
            // next.
            if (!otherDisk_ || otherDisk_->text.value_or("").empty())
                otherDisk_ = {HistoryOutcome::otherDiskNotConnected, 0, error.text(), error.isNetwork()};
            break;
        case ReadError::Kind::needsClick:
        case ReadError::Kind::backupNotOnDestination:
        case ReadError::Kind::snapshotGone:
        case ReadError::Kind::fileNotInBackup:
        case ReadError::Kind::onlyInCloud: break;
        }
        slot.isSkipped = true;
    }

    // Settles the slots from `low` to `high`, both included. An end that can't be read is dropped
    // and the range shrinks by one. With slots 0 to 8 and a new version from slot 6 on, it reads
    // 8, 0, 4, 6 and 5, and assumes 7 and 1 to 3.
    void readRange(std::vector<Slot>& group, std::size_t low, std::size_t high)
    {
        if (low >= high)
            return;
        readSlot(group[high], Mode::full);
        readSlot(group[low], Mode::full);
        if (!group[high].value)
            return readRange(group, low, high - 1);
        if (!group[low].value)
            return readRange(group, low + 1, high);
        if (high - low < 2)
            return;
        if (agree(group, low, high))
            return assumeBetween(group, low, high);
        // At least one slot lies between the ends, so both halves are smaller than the range. They
        // share the middle, which the first call has already dealt with when the second one
        // starts.
        const std::size_t middle = (low + high) / 2;
        readRange(group, middle, high);
        readRange(group, low, middle);
    }

    // Both ends must have a value. Equal ends are not enough: a slot in between that is already
    // known, such as one from a free backup, must match too, or the range is split further.
    static bool agree(const std::vector<Slot>& group, std::size_t low, std::size_t high)
    {
        const BackupObservation& value = *group[low].value;
        if (value.readPath != group[high].value->readPath)
            return false;
        for (std::size_t index = low + 1; index <= high; ++index) {
            if (group[index].value && !group[index].value->matches(value))
                return false;
        }
        return true;
    }

    void assumeBetween(std::vector<Slot>& group, std::size_t low, std::size_t high)
    {
        const BackupObservation& value = *group[low].value;
        std::vector<BackupObservation> assumed;
        for (std::size_t index = low + 1; index < high; ++index) {
            Slot& slot = group[index];
            if (!slot.isOpen() || slot.isAnchor)
                continue;
            // There is no inode, since nobody has looked into this backup, and the source marks
            // the value as assumed.
            slot.value = BackupObservation(history_.path, slot.backup.id, slot.readPath, value.state, value.signature,
                std::nullopt, BackupObservation::Source::assumed, services_.now());
            assumed.push_back(*slot.value);
            ++settled_;
        }
        if (!assumed.empty())
            callbacks_.record(assumed);
    }

    // The references are only good while `read` runs, which is as long as the `Run` lives.
    const FullHistoryReader& reader_;
    const Services& services_;
    const FileHistory& history_;
    const Callbacks& callbacks_;
    HistorySlots groups_;
    const std::int64_t total_;
    std::map<std::int64_t, bool> free_; // by backup, asked once
    double elapsed_ = 0;                // seconds of reading that were not free
    std::int64_t settled_ = 0;
    std::optional<Outcome> otherDisk_;
};

FullHistoryReader::Outcome FullHistoryReader::read(
    const FileHistory& history, Mode mode, const Callbacks& callbacks) const
{
    // Decided before the slots are built, so no callback is made.
    if (history.hasUncomparableRead())
        return {HistoryOutcome::notComparable};
    return Run(*this, history, callbacks).run(mode);
}

} // namespace corvane
