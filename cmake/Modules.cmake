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

# add_folder_sources(TARGET): the sources of the current folder, and of its subfolders without a CMakeLists.txt.
#
# They are compiled in unity batches, since most of a file's compile time goes into headers and templates that its
# neighbours use too. A batch holds files of one subfolder, about CORVANE_BATCH_BYTES of source: larger batches save
# little more, leave cores idle and make a small change slow. Names in anonymous namespaces must therefore be unique in
# their folder. -DCORVANE_UNITY=OFF compiles each file alone, which finds missing includes.
option(CORVANE_UNITY "Compile the files of a folder together" ON)
set(CORVANE_BATCH_BYTES 100000)
function(add_folder_sources target)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} *.cpp)
    file(GLOB_RECURSE lists RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} CMakeLists.txt)
    list(REMOVE_ITEM lists CMakeLists.txt)
    foreach(list ${lists})
        get_filename_component(folder ${list} DIRECTORY)
        list(FILTER sources EXCLUDE REGEX "^${folder}/")
    endforeach()

    foreach(source ${sources})
        get_filename_component(folder ${source} DIRECTORY)
        string(MAKE_C_IDENTIFIER "${target}${folder}" group)
        if(NOT DEFINED bytes_${group})
            set(bytes_${group} 0)
        endif()
        math(EXPR batch "${bytes_${group}} / ${CORVANE_BATCH_BYTES}")
        set_source_files_properties(${source} PROPERTIES UNITY_GROUP ${group}_${batch})
        file(SIZE ${CMAKE_CURRENT_SOURCE_DIR}/${source} size)
        math(EXPR bytes_${group} "${bytes_${group}} + ${size}")
    endforeach()

    target_sources(${target} PRIVATE ${sources})
    target_compile_options(${target} PRIVATE ${CORVANE_WARNINGS})
    set_target_properties(${target} PROPERTIES UNITY_BUILD ${CORVANE_UNITY} UNITY_BUILD_MODE GROUP)
endfunction()

# corvane_library(NAME LIBRARY...): the folder's sources as a static library, with what it needs.
function(corvane_library name)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cpp)
    if(NOT sources)
        add_library(${name} INTERFACE)
        target_link_libraries(${name} INTERFACE ${ARGN})
        return()
    endif()
    add_library(${name} STATIC)
    add_folder_sources(${name})
    target_link_libraries(${name} PUBLIC ${ARGN} Threads::Threads)
endfunction()

# corvane_program(NAME LIBRARY...): the folder's sources as a program in the build folder's "bin".
function(corvane_program name)
    add_executable(${name})
    add_folder_sources(${name})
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
    add_executable(${name})
    add_folder_sources(${name})
    set_target_properties(${name} PROPERTIES UNITY_BUILD OFF) # each file has fixtures of its own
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
        set(test_TIMEOUT 300)
    endif()
    set(tsan_options "halt_on_error=1:suppressions='${CMAKE_SOURCE_DIR}/Tests/Support/uninstrumented-libraries.txt'")
    add_test(NAME ${name} COMMAND ${name} WORKING_DIRECTORY ${CMAKE_SOURCE_DIR})
    set_tests_properties(${name} PROPERTIES
        TIMEOUT ${test_TIMEOUT}
        ENVIRONMENT "CORVANE_PROGRAMS=${CMAKE_BINARY_DIR}/bin;QT_QPA_PLATFORM=offscreen;TSAN_OPTIONS=${tsan_options}"
        RUN_SERIAL $<BOOL:${test_SERIAL}>)
    if(test_NEEDS MATCHES "Quillmere|CorvaneWidget")
        # One at a time: a new user's first start of the application ends the widget's processes, also another test's.
        set_tests_properties(${name} PROPERTIES RESOURCE_LOCK widget)
    endif()
endfunction()

# corvane_benchmark(NAME LIBRARY...): the folder's sources as the program that "./bench NAME" runs.
function(corvane_benchmark name)
    corvane_program(bench-${name} ${ARGN})
    set_target_properties(bench-${name} PROPERTIES EXCLUDE_FROM_ALL ON)
endfunction()
