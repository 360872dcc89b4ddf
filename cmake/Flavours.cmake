# The ways in which everything here is built:
#   check    address and undefined-behaviour sanitizers, for tests (the default)
#   threads  thread sanitizer, for tests that use threads
#   speed    optimised, for use and for benchmarks
#   quick    neither optimised nor checked: compiles fastest, for trying a change
set(CORVANE_FLAVOUR "check" CACHE STRING "check, threads, speed or quick")
set_property(CACHE CORVANE_FLAVOUR PROPERTY STRINGS check threads speed quick)
option(CORVANE_STRICT "Warnings are errors" OFF)

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_BUILD_TYPE "" CACHE STRING "" FORCE) # the flavour decides

if(CORVANE_FLAVOUR STREQUAL "check")
    # -O1 keeps the instrumented tests fast enough; vptr checks need RTTI of Qt's private classes.
    set(flavour_flags -O1 -g1 -fno-omit-frame-pointer -fsanitize=address,undefined -fno-sanitize=vptr
                      -fno-sanitize-recover=undefined)
    set(flavour_link -fsanitize=address,undefined)
elseif(CORVANE_FLAVOUR STREQUAL "threads")
    set(flavour_flags -O1 -g1 -fno-omit-frame-pointer -fsanitize=thread)
    set(flavour_link -fsanitize=thread)
elseif(CORVANE_FLAVOUR STREQUAL "speed")
    set(flavour_flags -O2 -g0 -DNDEBUG)
    set(flavour_link "")
elseif(CORVANE_FLAVOUR STREQUAL "quick")
    set(flavour_flags -O0 -g1 -D_GLIBCXX_ASSERTIONS)
    set(flavour_link "")
else()
    message(FATAL_ERROR "CORVANE_FLAVOUR is check, threads, speed or quick, not '${CORVANE_FLAVOUR}'")
endif()
add_compile_options(${flavour_flags})
add_link_options(${flavour_link})

# The compiler's guesses about uninitialised and out-of-range values are wrong too often under sanitizers.
# Shadowing is checked within functions only: in a unity batch a file also sees the names of its neighbours.
set(CORVANE_WARNINGS -Wall -Wextra -Wshadow=local -Wnon-virtual-dtor -Woverloaded-virtual -Wno-missing-field-initializers
                     -Wno-maybe-uninitialized -Wno-stringop-overflow -Wno-stringop-overread -Wno-array-bounds
                     -Wno-restrict -Wno-dangling-pointer -Wno-subobject-linkage)
if(CORVANE_STRICT)
    list(APPEND CORVANE_WARNINGS -Werror)
endif()

find_program(CCACHE ccache)
if(CCACHE)
    set(CMAKE_C_COMPILER_LAUNCHER ${CCACHE})
    set(CMAKE_CXX_COMPILER_LAUNCHER ${CCACHE})
endif()
find_program(LLD ld.lld)
if(LLD)
    add_link_options(-fuse-ld=lld)
endif()
