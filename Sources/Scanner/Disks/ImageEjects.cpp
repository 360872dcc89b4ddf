/*
 * Ejects disk images that user scans had attached, in at most two tries each. The queue, the
 * retries and the set of images that may be ejected live in the scanner's shared state. They are
 * changed inside its updates, while the ejecting itself works on copies outside. Pending images
 * are tried first; a failed eject of the right kind is noted with a due time and the session
 * count, and the due retries are taken up from there. A running session takes pending images over,
 * and a session begun since cancels a retry.
 */
#include "Sources/Scanner/Disks/ImageEjects.h"

#include "Sources/Backups/Disks/DiskImageEject.h"

#include <algorithm>
#include <utility>

namespace corvane {

using platform::Private;
using Fields = ScannerState::Fields;

namespace {

LogText label(const AttachedImage& image) { return {image.device, " (", Private{image.imagePath}, ")"}; }

} // namespace

void ImageEjects::add(Fields& fields, const std::set<AttachedImage>& images)
{
    std::vector<AttachedImage> byDevice(images.begin(), images.end());
    // Queued in the order of their devices, whatever order the set itself has.
    std::ranges::stable_sort(byDevice, std::less<>(), &AttachedImage::device);
    for (AttachedImage& image : byDevice) {
        if (std::ranges::find(fields.pendingEjects, image) == fields.pendingEjects.end())
            fields.pendingEjects.push_back(std::move(image));
    }
}

// An image counts as gone when its volume's device no longer exists. The queue and the retries
// aren't touched, as eject() tests each image again.
void ImageEjects::forgetGone(Fields& fields, const ScannerServices& services)
{
    const auto isGone = [&](const AttachedImage& image) { return !services.deviceExists(image.volume); };
    std::erase_if(fields.attachedBySessions, isGone);
    if (fields.session)
        std::erase_if(fields.session->ejectable, isGone);
}

void ImageEjects::ejectPending()
{
    // This is only a shortcut; the update below takes whatever is queued by then.
    if (context_.state.read([](const Fields& fields) { return fields.pendingEjects.empty(); }))
        return;
    const std::vector<AttachedImage> images = context_.state.update([&](Fields& fields) {
        // The queue is emptied in the same update that reads it, so an image added later waits for
        // the next call.
        std::vector<AttachedImage> pending = std::exchange(fields.pendingEjects, {});
        if (fields.session) { // it may use them
            fields.session->ejectable.insert(pending.begin(), pending.end());
            return std::vector<AttachedImage>();
        }
        forgetGone(fields, context_.services);
        return pending;
    });
    eject(images, Try::first);
}

void ImageEjects::retryDue()
{
    const platform::Time now = context_.now();
    struct Due {
        std::vector<AttachedImage> ready;
        std::vector<AttachedImage> dropped;
    };
    const Due due = context_.state.update([&](Fields& fields) {
        Due found;
        // The predicate also does the sorting: an entry that is due leaves the list and goes to
        // one of the two others, and the rest stays.
        std::erase_if(fields.ejectRetries, [&](const EjectRetry& retry) {
            if (retry.due > now)
                return false;
            // A retry noted at session count 3 is dropped if the count is 4 when it falls due,
            // even if that session has already ended.
            const bool isReady = !fields.session && retry.sessions == fields.sessionCount;
            (isReady ? found.ready : found.dropped).push_back(retry.image);
            return true;
        });
        if (!found.ready.empty() || !found.dropped.empty())
            forgetGone(fields, context_.services);
        return found;
    });
    for (const AttachedImage& image : due.dropped)
        context_.log(PipelineLogLevel::notice,
            {"backfill: ", label(image),
                " isn't ejected again: a scan the user started began since; Time Machine handles it"});
    eject(due.ready, Try::second);
}

std::optional<double> ImageEjects::untilNextRetry() const
{
    const std::optional<platform::Time> due = context_.state.read([](const Fields& fields) {
        const auto first = std::ranges::min_element(fields.ejectRetries, std::less<>(), &EjectRetry::due);
        return first == fields.ejectRetries.end() ? std::nullopt : std::optional(first->due);
    });
    // A retry that is overdue gives 0, never a negative wait; without retries there is nothing to
    // wait for.
    return due ? std::optional(std::max(0.0, *due - context_.now())) : std::nullopt;
}

void ImageEjects::eject(const std::vector<AttachedImage>& images, Try attempt)
{
    if (images.empty())
        return;
    // The scanner's own backups are closed before the checks, since one that is still mounted from
    // an image would keep it attached below.
    backups_.closeAll();
    // Read once for the whole round, after the callers have dropped the images that are gone.
    const std::set<AttachedImage> ejectable =
        context_.state.read([](const Fields& fields) { return fields.attachedBySessions; });
    for (const AttachedImage& image : images)
        eject(image, ejectable, attempt);
}

void ImageEjects::eject(const AttachedImage& image, const std::set<AttachedImage>& ejectable, Try attempt)
{
    const ScannerServices& services = context_.services;
    const auto notice = [&](const LogText& text) { context_.log(PipelineLogLevel::notice, text); };
    if (!services.deviceExists(image.volume))
        return context_.log(PipelineLogLevel::info,
            {"backfill: ", label(image), ", attached for the scan the user started, is gone already"});
    // An unknown status counts as a running backup. Leaving here or at the next check notes no
    // retry, so the image stays attached for good as far as this class is concerned.
    if (services.conditions->backupActivity().value_or(true))
        return notice({"backfill: ", label(image), " stays attached: a backup runs (or its status isn't known)"});
    if (services.mounter->scannerMounts(image.volume))
        return notice({"backfill: ", label(image), " stays attached: a backup of it is still mounted by the scanner"});
    if (!services.ejector)
        return;
    try {
        services.ejector->eject(image, ejectable);
        notice({"backfill: ejected ", label(image), ", which the scan the user started had attached",
            attempt == Try::second ? " (the second try)" : ""});
    } catch (const std::exception& error) {
        const auto* const refusal = dynamic_cast<const DiskImageEject::Failure*>(&error);
        // Only a failed eject on the first try is worth another. Any other error, for which the
        // cast may give null, is final, and so is every error on the second try.
        if (attempt == Try::second || !refusal || !refusal->isEjectFailed())
            return notice(
                {"backfill: ", label(image), " stays attached (", errorText(error), "); Time Machine handles it"});
        retryLater(image);
        notice({"backfill: ", label(image), " stays attached for now (", errorText(error), "); tried once more in ",
            static_cast<std::int64_t>(context_.configuration.ejectRetryDelay / 60), " min"});
    }
}

void ImageEjects::retryLater(const AttachedImage& image)
{
    const platform::Time due = context_.now() + context_.configuration.ejectRetryDelay;
    context_.state.update([&](Fields& fields) {
        // An image has at most one retry; a new one replaces the old and its due time.
        std::erase_if(fields.ejectRetries, [&](const EjectRetry& retry) { return retry.image == image; });
        // The session count is kept so that retryDue can tell whether a session began in the
        // meantime.
        fields.ejectRetries.push_back({image, due, fields.sessionCount});
    });
}

} // namespace corvane
