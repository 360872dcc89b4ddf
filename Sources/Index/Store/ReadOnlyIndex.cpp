#include "Sources/Index/Store/ReadOnlyIndex.h"

#include "Sources/Index/Store/ChangeIndexStore.h"

namespace corvane {

std::shared_ptr<ChangeIndexStore> ReadOnlyIndex::store()
{
    const std::lock_guard guard(lock_);
    if (!opened_) {
        try {
            opened_ = ChangeIndexStore::openReadOnly(path_);
        } catch (const std::runtime_error&) {
            // A missing or foreign file may be replaced by a good one.
        }
    }
    return opened_;
}

} // namespace corvane
