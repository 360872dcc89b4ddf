#pragma once

#include <string>

namespace platform::files {

/// Placeholders (items with `datalessFlag`) have no content on disk, and reading one fetches it. While this lives,
/// reads on this thread refuse them: they fail with EDEADLK.
class RefusingPlaceholders {
public:
    RefusingPlaceholders();
    ~RefusingPlaceholders();
    RefusingPlaceholders(const RefusingPlaceholders&) = delete;
    RefusingPlaceholders& operator=(const RefusingPlaceholders&) = delete;

private:
    bool previous_;
};

/// Throws `SystemError` with EDEADLK if this thread refuses placeholders and the item is one. `read` asks it; whoever
/// opens an item's content otherwise asks it first.
void checkPlaceholder(const std::string& path);

} // namespace platform::files
