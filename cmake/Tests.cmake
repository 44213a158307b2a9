enable_testing()
include(GoogleTest)

add_library(PrecompiledTests STATIC ${empty_source})
target_link_libraries(PrecompiledTests PRIVATE GTest::gmock)
target_precompile_headers(PrecompiledTests PRIVATE
    ${CMAKE_SOURCE_DIR}/cmake/Precompiled.h <gtest/gtest.h> <gmock/gmock.h>)

function(tessel_compile_as_test target)
    target_precompile_headers(${target} REUSE_FROM PrecompiledTests)
    target_link_libraries(${target} PRIVATE GTest::gmock)
    if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
        # Once it optimises, g++ 12 raises these inside the standard library, for code that is correct.
        target_compile_options(${target} PRIVATE -Wno-array-bounds -Wno-stringop-overread -Wno-stringop-overflow
                                                 -Wno-attribute-warning)
    endif()
endfunction()

# All test programs, and what they need.
add_custom_target(tests)

# One program for the sources of a test folder, without its sub-folders. The program of "CallManager/Sessions" is the
# target CallManager.Sessions.Tests. Each case runs in a process of its own, named "<folder>/<suite>.<case>".
#
# LINKS  libraries besides the framework's components; the linker takes only what the tests use.
# NEEDS  programs and modules that the tests start or load. The path of each is a macro: VIRTUAL_HEADSET for the
#        target virtual-headset, TEST_PLUGINS for TestPlugins.
# LOCK   something of the computer that only one case at a time may use.
# ALONE  a suite whose cases run while no other case does. It is for those that start a process under a softphone's
#        name, which every running copy of the product would see.
#
# With the thread sanitizer, only the test files that hold the line "// labels: threads" are built.
function(tessel_tests folder)
    cmake_parse_arguments(PARSE_ARGV 1 the "" "LOCK;ALONE" "LINKS;NEEDS")
    set_property(GLOBAL APPEND PROPERTY TESSEL_TEST_FOLDERS ${folder})
    file(GLOB sources CONFIGURE_DEPENDS ${folder}/*.cpp)
    set(cases ${sources})
    list(FILTER cases INCLUDE REGEX "Test\\.cpp$")
    list(FILTER sources EXCLUDE REGEX "Test\\.cpp$")
    if(TESSEL_SANITIZE STREQUAL "thread")
        foreach(source IN LISTS cases)
            file(STRINGS ${source} label REGEX "^// labels: threads")
            if(NOT label)
                list(REMOVE_ITEM cases ${source})
            endif()
        endforeach()
    endif()
    if(NOT cases)
        return()
    endif()

    string(REPLACE "/" "." name "${folder}.Tests")
    add_executable(${name} ${cases} ${sources})
    # The C++ library comes first. Otherwise the linker takes its inline functions out of whichever component has a
    # copy, and with them all that this component needs.
    target_link_libraries(${name} PRIVATE stdc++ TestSupport ${the_LINKS} Components GTest::gtest_main)
    tessel_compile_as_test(${name})
    if(folder MATCHES "^Plugins/")
        # A loaded plug-in calls the framework that runs in the test program, not the idle one in Tesselkit.
        set_target_properties(${name} PROPERTIES ENABLE_EXPORTS ON)
        target_sources(${name} PRIVATE Plugins/SanitizerOptions.cpp)
    endif()
    add_dependencies(${name} Resources)
    foreach(needed IN LISTS the_NEEDS)
        string(REGEX REPLACE "([a-z])-?([A-Z])" "\\1_\\2" macro ${needed})
        string(MAKE_C_IDENTIFIER ${macro} macro)
        string(TOUPPER ${macro} macro)
        target_compile_definitions(${name} PRIVATE ${macro}="$<TARGET_FILE:${needed}>")
        add_dependencies(${name} ${needed})
    endforeach()
    add_dependencies(tests ${name})

    set(properties TIMEOUT 900 ENVIRONMENT "TSAN_OPTIONS=suppressions=${CMAKE_SOURCE_DIR}/tests/thread-sanitizer.supp")
    if(the_LOCK)
        list(APPEND properties RESOURCE_LOCK ${the_LOCK})
    endif()
    gtest_discover_tests(${name} TEST_PREFIX ${folder}/ NO_PRETTY_VALUES NO_PRETTY_TYPES DISCOVERY_MODE PRE_TEST
                         DISCOVERY_TIMEOUT 120 PROPERTIES ${properties})
    if(the_ALONE)
        # The names of the cases are known only when ctest runs.
        set(script ${CMAKE_CURRENT_BINARY_DIR}/${name}_alone.cmake)
        file(CONFIGURE OUTPUT ${script} @ONLY CONTENT [[
foreach(case IN LISTS @name@_TESTS)
    if(case MATCHES "/@the_ALONE@[.]")
        set_tests_properties(${case} PROPERTIES RUN_SERIAL ON)
    endif()
endforeach()
]])
        set_property(DIRECTORY APPEND PROPERTY TEST_INCLUDE_FILES ${script})
    endif()
endfunction()

# A module that tests load at run time, from one source in "tests/Modules".
function(tessel_test_module name source)
    cmake_parse_arguments(PARSE_ARGV 2 the "" "" "LINKS;DEFINES")
    add_library(${name} MODULE EXCLUDE_FROM_ALL Modules/${source})
    target_link_libraries(${name} PRIVATE ${the_LINKS} Portico)
    target_compile_definitions(${name} PRIVATE ${the_DEFINES})
    target_precompile_headers(${name} REUSE_FROM PrecompiledProduct)
    target_link_options(${name} PRIVATE -Wl,-z,undefs) # The program that loads it has the rest.
    set_target_properties(${name} PROPERTIES PREFIX "")
endfunction()

# Tests in a folder that has no program would never run.
function(tessel_require_all_test_folders)
    get_property(listed GLOBAL PROPERTY TESSEL_TEST_FOLDERS)
    file(GLOB_RECURSE cases CONFIGURE_DEPENDS RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} *Test.cpp)
    foreach(source IN LISTS cases)
        get_filename_component(folder ${source} DIRECTORY)
        if(NOT folder IN_LIST listed)
            message(FATAL_ERROR "tests/CMakeLists.txt has no line tessel_tests(${folder}) for ${source}.")
        endif()
    endforeach()
endfunction()
