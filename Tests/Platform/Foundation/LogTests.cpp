/*
 * Checks that a log line keeps private values apart from public text, both for a sink set by the
 * program and for the log file. A replaced sink stays in force until the old one is put back.
 */
#include "Platform/Foundation/Log.h"

#include "Tests/Support/TestFolder.h"

#include <gmock/gmock.h>

using namespace platform;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

TEST(LogTest, ASinkGetsPublicTextAndPrivateValuesApart)
{
    std::vector<Log::Line> lines;
    const Log::Sink old = Log::replaceSink([&](const Log::Line& line) { lines.push_back(line); });
    Log("store").error("opened ", 3, " files of ", Private{"/home/me"});
    // The old sink has to return before the test ends, because the new one holds a reference to
    // the local vector.
    Log::replaceSink(old);
    Log("store").debug("not for this sink");

    ASSERT_EQ(lines.size(), 1u);
    EXPECT_EQ(lines[0].text(false), "opened 3 files of <private>");
    EXPECT_EQ(lines[0].text(true), "opened 3 files of /home/me");
}

TEST(LogTest, WithoutAJournalLinesGoToAFileThatStaysSmall)
{
    if (files::exists("/run/systemd/journal/socket"))
        GTEST_SKIP() << "this machine keeps the lines in its journal";
    const TestFolder folder;
    const TestVariable caches("XDG_CACHE_HOME", folder.path());
    const std::string path = folder / "Quillmere/Quillmere.log";
    const Log log("store");
    log.notice("removed ", Private{"/home/me"}, " and\nmore");
    EXPECT_THAT(files::read(path), EndsWith(" notice store: removed <private> and more\n"));
    {
        const TestVariable shown("CORVANE_LOG_PRIVATE", "1");
        log.notice("kept ", Private{"/home/me"});
    }
    EXPECT_THAT(files::read(path), HasSubstr("kept /home/me"));

    // Eleven lines of 1 MiB, with their prefixes, come to more than the 5 + 6 MiB allowed below,
    // so keeping all of them would break a limit.
    const std::string much(1 << 20, 'x');
    for (int count = 0; count < 11; ++count)
        log.info(much);
    EXPECT_LE(files::info(path)->size, 5 << 20);
    EXPECT_LE(files::info(path + ".old")->size, 6 << 20);
    EXPECT_EQ(files::contents(folder / "Quillmere").size(), 2u);
}
