#pragma once

#include "Tests/Support/TestFolder.h"

/// While this lives, the machine has no programs but those that a test writes as shell scripts.
class FakeTools {
public:
    void write(const std::string& name, const std::string& script) const
    {
        platform::files::writeAtomically(folder_ / name, "#!/bin/sh\n" + script + "\n", 0700);
    }

private:
    TestFolder folder_;
    TestVariable programs_{"CORVANE_PROGRAMS", folder_.path()};
};
