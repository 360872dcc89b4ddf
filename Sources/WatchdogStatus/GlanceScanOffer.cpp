#include "Sources/WatchdogStatus/GlanceScanOffer.h"

#include "Sources/WatchdogStatus/ScheduleLine.h"
#include "Sources/WatchdogStatus/StatusTexts.h"

namespace corvane {

using platform::concat;
using platform::counted;
using platform::TextKey;

namespace {

using Form = GlanceScanOffer::Form;

std::optional<Form> formOf(const BackupScannerStatus& scan, bool isStarted, bool isHidden)
{
    if (isHidden || !scan.hasWorkLeft() || scan.progress->total <= 0)
        return std::nullopt;
    if (!scan.destination->isNetwork)
        return scan.localScanUnderWay() ? std::optional(Form::line) : std::nullopt;
    if (isStarted || scan.manual.isActive() || scan.offersRetry())
        return Form::line;
    if (scan.progress->scanned != 0 || !scan.networkScanPending())
        return std::nullopt;
    return scan.offersNetworkScan() ? Form::offer : Form::line;
}

void describeOffer(GlanceScanOffer& offer, const BackupScannerStatus& scan)
{
    const ScheduleWording wording{
        // tr: At a Glance, in the panel that offers to scan the older backups: why they stay unscanned.
        TextKey("Time Machine backs up only when you start a backup, so they rarely get scanned on their own."),
        // tr: At a Glance, in the panel that offers to scan the older backups: why they stay unscanned.
        TextKey("Time Machine backs up once a day, so they rarely get scanned on their own."),
        // tr: At a Glance, in the panel that offers to scan the older backups: why they stay unscanned.
        TextKey("Time Machine backs up once a week, so they rarely get scanned on their own."),
        // tr: At a Glance, in the panel that offers to scan the older backups: why they stay unscanned. %lld: 2 or
        // more.
        TextKey("Time Machine backs up every %lld hours, so they rarely get scanned on their own.")};
    // tr: At a Glance, title of the panel that offers to scan the older backups.
    offer.title = engineString({counted("%lld older backup not scanned yet", "%lld older backups not scanned yet"),
        scan.progress->total - scan.progress->scanned});
    // tr: At a Glance, in the panel that offers to scan the older backups. “All Changes” and “Version History” are
    // names of pages.
    offer.body = engineString("Until they are, All Changes and Version History can’t say what changed in them.");
    if (const std::optional<std::string> schedule = scheduleLine(scan.destination->schedule, wording))
        *offer.body += " " + *schedule;
    offer.note = TrackingStatus::connectsUntilDoneLine(scan.destination->name);
    offer.hidable = true;
}

void describeLine(GlanceScanOffer& offer, const BackupScannerStatus& scan, const TrackingStatus::Row& row)
{
    // tr: At a Glance, the line about the scan of older backups. %@ is its state, such as “3 of 31 scanned · connecting
    // to Studio NAS”.
    offer.title = engineString({"Older backups: %@", row.text});
    offer.isLocalDisk = !scan.destination->isNetwork;
    offer.hidable = !scan.manual.isActive();
    if (scan.offersNetworkScan())
        offer.note = TrackingStatus::connectsUntilDoneLine(scan.destination->name);
    else
        offer.detail = row.detail;
    // tr: At a Glance, at the end of a line's tooltip: what a click does.
    const std::string click = engineString("Click for Backup Health.");
    offer.help = offer.detail ? concat(*offer.detail, " ", click) : click;
}

} // namespace

std::optional<GlanceScanOffer> GlanceScanOffer::make(const std::optional<BackupScannerStatus>& scan,
    GlanceScanFlags flags, const std::function<std::string(platform::Time)>& dayAndTime, const platform::Locale& locale)
{
    if (!scan || !scan->destination)
        return std::nullopt;
    flags.forgettingFinished(scan);
    const std::string key = GlanceScanFlags::destinationKey(scan->destination);
    const bool isStarted = flags.started.contains(key);
    const std::optional<Form> form = formOf(*scan, isStarted, flags.hidden.contains(key));
    const std::optional<TrackingStatus::Row> row =
        form ? TrackingStatus::olderBackupsRow(*scan, isStarted, dayAndTime, locale) : std::nullopt;
    if (!row)
        return std::nullopt;
    GlanceScanOffer offer;
    offer.form = *form;
    offer.destinationID = key;
    offer.progress = *scan->progress;
    offer.action = row->action;
    if (*form == Form::offer)
        describeOffer(offer, *scan);
    else
        describeLine(offer, *scan, *row);
    return offer;
}

} // namespace corvane
