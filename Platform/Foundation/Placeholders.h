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

/// Throws `SystemError` with EDEADLK if this thread refuses placeholders and the item is one. `read` calls it; other
/// code must call it before opening an item's content.
void checkPlaceholder(const std::string& path);

} // namespace platform::files
