/*
 * Opens the store read-only for each query and returns its checked records, so two calls may see
 * different states of the file.
 */
#include "Sources/Scanner/StoreIndexSource.h"

#include "Sources/Index/Store/ChangeIndexStore.h"

namespace corvane {

std::vector<ChangeSetRecord> StoreIndexSource::changeSets(const std::string& scope)
{
    return ChangeIndexStore::openReadOnly(path_)->checkedChangeSets(scope);
}

std::vector<ChangeEntry> StoreIndexSource::entries(std::int64_t setID)
{
    return ChangeIndexStore::openReadOnly(path_)->checkedEntries(setID);
}

} // namespace corvane
