# One SQLite serves the whole process: the machine's own where it is new enough for the name index (3.43), else the
# source that scripts/install has put into CORVANE_SQLITE_SOURCE.
set(CORVANE_SQLITE_SOURCE "$ENV{HOME}/.cache/quillmere/sqlite3" CACHE PATH "Folder with sqlite3.c and sqlite3.h")

find_package(SQLite3 3.43 QUIET)
if(SQLite3_FOUND)
    add_library(CorvaneSQLite INTERFACE)
    target_link_libraries(CorvaneSQLite INTERFACE SQLite::SQLite3)
elseif(EXISTS ${CORVANE_SQLITE_SOURCE}/sqlite3.c)
    add_library(CorvaneSQLite STATIC ${CORVANE_SQLITE_SOURCE}/sqlite3.c)
    target_include_directories(CorvaneSQLite SYSTEM PUBLIC ${CORVANE_SQLITE_SOURCE})
    target_compile_definitions(CorvaneSQLite PRIVATE
        SQLITE_THREADSAFE=1 SQLITE_ENABLE_FTS5 SQLITE_ENABLE_DBSTAT_VTAB SQLITE_OMIT_LOAD_EXTENSION SQLITE_DQS=0
        SQLITE_ENABLE_MATH_FUNCTIONS SQLITE_DEFAULT_MEMSTATUS=0 SQLITE_LIKE_DOESNT_MATCH_BLOBS HAVE_USLEEP=1)
    # Its own tests cover it; the sanitizers would only slow every test of ours.
    target_compile_options(CorvaneSQLite PRIVATE -O2 -g0 -w -fno-sanitize=all)
    target_link_libraries(CorvaneSQLite PRIVATE ${CMAKE_DL_LIBS} m)
else()
    message(FATAL_ERROR "SQLite 3.43 or later is missing: run scripts/install, which fetches its source.")
endif()
