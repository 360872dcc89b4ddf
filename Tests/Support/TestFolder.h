#pragma once

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <string>

/// An empty folder of a test's own, its links resolved; removed with all it holds at the end.
class TestFolder {
public:
    TestFolder()
    {
        std::string name = platform::paths::append(platform::folders::temporary(), "quillmere-test-XXXXXX");
        if (!::mkdtemp(name.data()))
            throw platform::SystemError(errno, "cannot make " + name);
        path_ = platform::paths::real(name).value();
    }
    ~TestFolder()
    {
        makeRemovable();
        try {
            platform::files::remove(path_);
        } catch (const platform::SystemError&) {
            // A test that leaves something behind has not failed for that.
        }
    }
    TestFolder(const TestFolder&) = delete;
    TestFolder& operator=(const TestFolder&) = delete;

    const std::string& path() const { return path_; }
    std::string operator/(const std::string& name) const { return platform::paths::append(path_, name); }

private:
    /// A machine root, for one, can't be listed.
    void makeRemovable() const
    {
        namespace fs = std::filesystem;
        std::error_code error;
        for (fs::recursive_directory_iterator item(path_, fs::directory_options::skip_permission_denied, error), end;
             !error && item != end; item.increment(error)) {
            if (fs::is_directory(item->symlink_status(error)))
                fs::permissions(item->path(), fs::perms::owner_all, fs::perm_options::add, error);
        }
    }

    std::string path_;
};

/// An environment variable that has another value, or none, for as long as this lives.
class TestVariable {
public:
    TestVariable(std::string name, const std::string& value) : TestVariable(std::move(name))
    {
        ::setenv(name_.c_str(), value.c_str(), 1);
    }
    explicit TestVariable(std::string name) : name_(std::move(name))
    {
        if (const char* old = std::getenv(name_.c_str())) {
            old_ = old;
            ::unsetenv(name_.c_str());
        }
    }
    ~TestVariable()
    {
        if (old_)
            ::setenv(name_.c_str(), old_->c_str(), 1);
        else
            ::unsetenv(name_.c_str());
    }
    TestVariable(const TestVariable&) = delete;
    TestVariable& operator=(const TestVariable&) = delete;

private:
    std::string name_;
    std::optional<std::string> old_;
};
