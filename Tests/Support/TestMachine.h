#pragma once

#include "Platform/Events/EventService.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Text.h"
#include "Tests/Support/TestFolder.h"

#include <cstdlib>
#include <gtest/gtest.h>
#include <string>

/// A machine of a test's own: a fresh root and a fresh data volume, on which the process works from now on. Its event
/// service ends with it.
class TestMachine {
public:
    TestMachine()
    {
        platform::files::createFolders(folder_ / "machine");
        platform::files::createFolders(folder_ / "data");
        use();
    }
    ~TestMachine()
    {
        use();
        platform::events::service::stop();
        const std::string errors = serviceFolder() + "/errors";
        EXPECT_EQ(platform::files::exists(errors) ? platform::files::read(errors) : "", "");
    }
    TestMachine(const TestMachine&) = delete;
    TestMachine& operator=(const TestMachine&) = delete;

    /// After another machine was made: back to this one.
    void use() const
    {
        ::setenv("CORVANE_SYSTEM_ROOT", root().c_str(), 1);
        ::setenv("CORVANE_DATA_VOLUME", data().c_str(), 1);
    }

    std::string root() const { return folder_ / "machine"; }
    std::string data() const { return folder_ / "data"; }
    /// A path in the data volume.
    std::string operator/(const std::string& name) const { return platform::concat(data(), "/", name); }
    std::string serviceFolder() const { return folder_ / "machine/.fseventsd"; }

private:
    TestFolder folder_;
};
