#include "Sources/Index/Store/PathNames.h"

#include <sqlite3.h>

namespace corvane {

bool PathNames::isAvailable()
{
    // Rows of an index without content can be deleted from 3.43 on.
    return sqlite3_compileoption_used("ENABLE_FTS5") == 1 && sqlite3_libversion_number() >= 3'043'000;
}

bool PathNames::exist(platform::Database& database) { return isAvailable() && database.hasTable("path_names"); }

void PathNames::create(platform::Database& database)
{
    // An index is written anew when half of its names are deleted. By default a tenth is enough, and then a transaction
    // that deletes many names keeps all other writers waiting for seconds.
    database.execute("CREATE VIRTUAL TABLE IF NOT EXISTS path_names USING fts5("
                     "name, content='', contentless_delete=1, tokenize='trigram', detail='none');"
                     "INSERT INTO path_names(path_names, rank) VALUES ('deletemerge', 50)");
}

void PathNames::fill(platform::Database& database, PathTree::ID last)
{
    if (exist(database))
        database.query("INSERT INTO path_names(rowid, name) SELECT id, name FROM paths WHERE id > ?1").with(last).run();
}

} // namespace corvane
