include_directories(${CMAKE_SOURCE_DIR})

# add_subdirectories(FOLDER...): every folder at or below these that has a CMakeLists.txt.
function(add_subdirectories)
    foreach(top ${ARGN})
        file(GLOB_RECURSE lists CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR} ${top}/CMakeLists.txt)
        foreach(list ${lists})
            get_filename_component(folder ${list} DIRECTORY)
            add_subdirectory(${CMAKE_SOURCE_DIR}/${folder} ${CMAKE_BINARY_DIR}/${folder})
        endforeach()
    endforeach()
endfunction()

# corvane_library(NAME LIBRARY...): the folder's sources as a static library, with what it needs.
function(corvane_library name)
    file(GLOB sources CONFIGURE_DEPENDS *.cpp)
    if(NOT sources) # headers only: no library, so that folders may need each other's values in circles
        add_library(${name} INTERFACE)
        return()
    endif()
    add_library(${name} STATIC ${sources})
    target_compile_options(${name} PRIVATE ${CORVANE_WARNINGS})
    target_link_libraries(${name} PUBLIC ${ARGN} Threads::Threads)
endfunction()

# corvane_program(NAME LIBRARY...): the folder's sources as a program in the build folder's "bin".
function(corvane_program name)
    file(GLOB sources CONFIGURE_DEPENDS *.cpp)
    add_executable(${name} ${sources})
    target_compile_options(${name} PRIVATE ${CORVANE_WARNINGS})
    target_link_libraries(${name} PRIVATE ${ARGN} Threads::Threads)
    set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
endfunction()

# corvane_test(NAME [THREADS] [SERIAL] [TIMEOUT seconds] [NEEDS PROGRAM...] LIBRARIES LIBRARY...): the folder's sources
# as one test program. THREADS: it also runs under the thread sanitizer. SERIAL: nothing else runs beside it.
# NEEDS: programs of this project that it starts.
function(corvane_test name)
    cmake_parse_arguments(test "THREADS;SERIAL" "TIMEOUT" "NEEDS;LIBRARIES" ${ARGN})
    if(CORVANE_FLAVOUR STREQUAL "threads" AND NOT test_THREADS)
        return()
    endif()
    file(GLOB sources CONFIGURE_DEPENDS *.cpp)
    add_executable(${name} ${sources})
    target_compile_options(${name} PRIVATE ${CORVANE_WARNINGS})
    if(CORVANE_FLAVOUR STREQUAL "speed")
        set_target_properties(${name} PROPERTIES EXCLUDE_FROM_ALL ON)
    else()
        target_compile_options(${name} PRIVATE -O0) # halves the time to build; what is tested stays optimised
    endif()
    target_link_libraries(${name} PRIVATE ${test_LIBRARIES} GTest::gmock GTest::gtest_main Threads::Threads)
    set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tests)
    if(test_NEEDS)
        add_dependencies(${name} ${test_NEEDS})
    endif()
    if(NOT test_TIMEOUT)
        set(test_TIMEOUT 120)
    endif()
    add_test(NAME ${name} COMMAND ${name} WORKING_DIRECTORY ${CMAKE_SOURCE_DIR})
    set_tests_properties(${name} PROPERTIES
        TIMEOUT ${test_TIMEOUT}
        ENVIRONMENT "CORVANE_PROGRAMS=${CMAKE_BINARY_DIR}/bin;QT_QPA_PLATFORM=offscreen;TSAN_OPTIONS=halt_on_error=1"
        RUN_SERIAL $<BOOL:${test_SERIAL}>)
endfunction()

# corvane_benchmark(NAME LIBRARY...): the folder's sources as the program that "./bench NAME" runs.
function(corvane_benchmark name)
    corvane_program(bench-${name} ${ARGN} benchmark::benchmark)
    set_target_properties(bench-${name} PROPERTIES EXCLUDE_FROM_ALL ON)
endfunction()
