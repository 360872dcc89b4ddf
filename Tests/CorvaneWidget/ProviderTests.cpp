/*
 * Checks the widget's timeline from the snapshot file up to the running program. The fixture
 * points XDG_DATA_HOME at a fresh folder, so a test decides what the provider finds by saving a
 * snapshot, writing damaged bytes or leaving the folder empty. Two tests call SnapshotProvider
 * directly, one checks the preview content, and the last starts the widget program and questions
 * it as a host would. That program reads the same file, as it inherits the environment, so
 * variables must be set before it starts.
 */
#include "CorvaneWidget/Timeline/OwnContents.h"
#include "CorvaneWidget/Timeline/SnapshotProvider.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Language/Calendar.h"
#include "Platform/Widgets/WidgetProcess.h"
#include "Tests/CorvaneWidget/Samples.h"
#include "Tests/Support/TestFolder.h"
#include "WidgetModel/WidgetShared.h"
#include "WidgetModel/WidgetSnapshot.h"

#include <gmock/gmock.h>

#include <cstdlib>

using namespace corvane;
using namespace platform;
using namespace platform::ui;
using testing::Contains;
using testing::ElementsAre;
using testing::Field;
using testing::SizeIs;

namespace {

/// A user's folders, without a snapshot at first.
struct WidgetProviderTest : testing::Test {
    // The folder must be declared before the variable, which takes its path while the members are
    // initialised in order.
    TestFolder folder;
    TestVariable support{"XDG_DATA_HOME", folder.path()};

    static std::string snapshotFile() { return WidgetShared::snapshotFile(WidgetShared::groupFolder()); }

    static WidgetSnapshot snapshot()
    {
        const Time now = Time::now();
        const auto contents = samples::contents();
        WidgetSnapshot snapshot;
        snapshot.writtenAt = now;
        snapshot.clock = WidgetClock::current();
        // The first entry began a minute ago, so it is the current one when a test asks; the
        // others follow in 10 and 20 minutes. The contents are picked by their position in
        // samples::contents().
        snapshot.entries = {
            {now - 60, contents[0].content}, {now + 600, contents[2].content}, {now + 1200, contents[1].content}};
        // Position 5 is the "not-running" sample. Its content must differ from that of the
        // entries, or the test of quit would prove nothing.
        snapshot.notRunning = contents[5].content;
        return snapshot;
    }
};

std::string widgetProgram()
{
    // The fallback is a relative path, so without CORVANE_PROGRAMS the tests must be started from
    // the folder that holds build.
    const char* const programs = std::getenv("CORVANE_PROGRAMS");
    return paths::append(programs ? programs : "build/check/bin", "CorvaneWidget");
}

} // namespace

TEST_F(WidgetProviderTest, ShowsThatTheApplicationDoesNotRunWhereThereIsNoSoundSnapshot)
{
    const std::string sound = snapshot().toJSON();
    std::string older = sound;
    // The 11 characters are the whole of "version":6 with its quotes. If the snapshot's version
    // changes, find gives npos and replace throws, so the test can't go on with an unaltered
    // snapshot.
    older.replace(older.find("\"version\":6"), 11, "\"version\":5");
    // In turn: no file, an empty file, another version, half a snapshot and bytes that are not
    // JSON. The case without a file must come first, as later rounds overwrite the file but don't
    // remove it.
    for (const auto& bytes : {std::optional<std::string>(), std::optional(std::string()), std::optional(older),
             std::optional(sound.substr(0, sound.size() / 2)), std::optional(std::string("\xff\xfe nonsense"))}) {
        if (bytes) {
            files::createFolders(WidgetShared::groupFolder());
            files::writeAtomically(snapshotFile(), *bytes);
        }
        const auto timeline = SnapshotProvider().getTimeline({});
        ASSERT_THAT(timeline.entries, SizeIs(1));
        EXPECT_EQ(timeline.entries[0].content, notRunningContent());
        EXPECT_EQ(timeline.reloadAfter, std::nullopt);
        EXPECT_EQ(SnapshotProvider().getSnapshot({}).content, notRunningContent());
        // A preview shows sample content even where the real snapshot can't be used.
        EXPECT_EQ(SnapshotProvider().getSnapshot({.isPreview = true}).content.headline, "Backed up");
    }
    EXPECT_EQ(notRunningContent().headline, "Quillmere isn’t running");
    EXPECT_EQ(notRunningContent().accessibilityLabel, "Quillmere isn’t running, Open it to keep watching your backups");
}

TEST_F(WidgetProviderTest, PlansWhatTheSnapshotSays)
{
    WidgetSnapshot written = snapshot();
    written.save(WidgetShared::groupFolder());
    const Time before = Time::now();
    const auto timeline = SnapshotProvider().getTimeline({});
    ASSERT_THAT(timeline.entries, SizeIs(3));
    // The entry was saved with a date 60 seconds back, so the provider must have moved it up to
    // the time of asking. Later entries keep their dates.
    EXPECT_GE(timeline.entries[0].date, before);
    EXPECT_EQ(timeline.entries[1].date, written.entries[1].date);
    EXPECT_EQ(timeline.entries[2].content, written.entries[2].content);
    // The 30 seconds leave room for the time that passes between taking before and planning the
    // timeline.
    EXPECT_NEAR(*timeline.reloadAfter - before, WidgetSnapshot::staleAfter, 30);
    EXPECT_EQ(SnapshotProvider().getSnapshot({}).content, written.entries[0].content);

    // The entries are still current here, so only the quit flag can bring up the notRunning
    // content.
    written.quit = true;
    written.save(WidgetShared::groupFolder());
    EXPECT_EQ(SnapshotProvider().getTimeline({}).entries[0].content, written.notRunning);
}

TEST(WidgetPreview, IsANormalDayWithTwoWeeksOfBackups)
{
    // The zone decides on which day a moment falls, so it is fixed before the days are compared.
    const TestVariable zone{"TZ", "UTC"};
    const WidgetContent content = previewContent(samples::now);
    ASSERT_THAT(content.strip->days, SizeIs(14));
    // Fourteen days that end on the 18th begin on the 5th, as 18 - 13 = 5.
    EXPECT_EQ(content.strip->days.front(), (WidgetDay{"Wed", "5", true, 12, 0, 0, false, false}));
    EXPECT_EQ(content.strip->days.back(), (WidgetDay{"Tue", "18", true, 9, 0, 0, false, true}));
    EXPECT_EQ(content.strip->months, "Nov");
    // Ten days earlier the strip ends on 8 November and begins on 26 October, so it has to name
    // both months.
    EXPECT_EQ(previewContent(samples::now - 10 * 86400.0).strip->months, "Oct · Nov");
}

TEST_F(WidgetProviderTest, TheProgramAnswersItsHost)
{
    snapshot().save(WidgetShared::groupFolder());
    // LANGUAGE can take precedence over LC_ALL when texts are looked up, so it must not keep a
    // value from the caller's environment.
    const TestVariable language("LANGUAGE");
    const TestVariable all("LC_ALL", "de_DE.UTF-8");
    WidgetProcess program(widgetProgram());
    const auto widgets = program.widgets();
    ASSERT_THAT(widgets, SizeIs(1));
    EXPECT_EQ(widgets[0].kind, "app.quillmere.Quillmere.status");
    EXPECT_THAT(widgets[0].supportedFamilies,
        ElementsAre(WidgetFamily::systemSmall, WidgetFamily::systemMedium, WidgetFamily::systemLarge));

    const WidgetContext context{WidgetFamily::systemMedium};
    // Pictures are asked for by the position of an entry, so the entries are fetched first.
    const auto dates = program.entries(widgets[0].kind, WidgetConfiguration::Question::timeline, context);
    EXPECT_THAT(dates.entries, SizeIs(3));
    EXPECT_TRUE(dates.reloadAfter);
    const WidgetLook look{.family = context.family, .scale = 2, .now = samples::now};
    const WidgetPicture picture = program.picture(widgets[0].kind, 0, look);
    // The look asks for a scale of 2, yet the size must equal widgetSize, which is told only the
    // family.
    EXPECT_EQ(picture.image.size(), widgetSize(context.family));
    EXPECT_EQ(picture.url, "quillmere://open/glance");
    EXPECT_THAT(picture.areas, Contains(Field(&WidgetPicture::Area::url, "quillmere://open/not-backed-up-yet")));
    EXPECT_EQ(picture.changesAfter, 60) << "it says how long ago the last backup was";

    // The timeline has positions 0 to 2. After both refusals the same WidgetProcess must still
    // answer the requests below.
    EXPECT_ANY_THROW(program.picture(widgets[0].kind, 7, look)) << "there is no such entry";
    EXPECT_ANY_THROW(program.entries("other", WidgetConfiguration::Question::timeline, context));
    files::remove(snapshotFile());
    EXPECT_THAT(program.entries(widgets[0].kind, WidgetConfiguration::Question::timeline, context).entries, SizeIs(1))
        << "it is started again";
    EXPECT_THAT(program.picture(widgets[0].kind, 0, look).areas[0].label, testing::StartsWith("Quillmere läuft nicht"));

    // A running process keeps the environment it started with, so the unknown locale needs a new
    // one. Its texts must fall back to English.
    const TestVariable nowhere("LC_ALL", "xx_XX.UTF-8");
    WidgetProcess english(widgetProgram());
    english.entries(widgets[0].kind, WidgetConfiguration::Question::timeline, context);
    EXPECT_THAT(
        english.picture(widgets[0].kind, 0, look).areas[0].label, testing::StartsWith("Quillmere isn’t running"));
    EXPECT_THROW(WidgetProcess("/no/such/program").widgets(), SystemError);
}
