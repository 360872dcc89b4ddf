#include "Platform/Events/EventService.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Tests/Platform/Events/Machine.h"

#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace platform::events {
namespace {

TEST(EventStream, TellsWhatHappensToFilesAndFolders)
{
    const Machine machine;
    files::createFolders(machine.path("old"));
    Listener listener({.paths = {machine.path("")}});
    ASSERT_TRUE(listener.isStarted());
    std::ofstream(machine.path("a")) << "text";
    files::createFolders(machine.path("old/new/deeper"));
    std::ofstream(machine.path("old/new/deeper/b")) << "text";
    files::move(machine.path("a"), machine.path("old/c"));
    files::move(machine.path("old/new"), machine.path("moved"));
    std::ofstream(machine.path("moved/deeper/b"), std::ios::app) << "text";
    files::remove(machine.path("moved"));
    for (const Entry& entry : listener.entries())
        std::printf("%lu %x %s %lx\n", entry.id, entry.flags, entry.path.c_str(), entry.fileID.value_or(0));
}

} // namespace
} // namespace platform::events
