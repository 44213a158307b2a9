# The two precompiled headers: one for the product, one that adds GoogleTest.
file(WRITE ${CMAKE_BINARY_DIR}/pch/empty.cpp.in "// Carries a precompiled header.\n")
configure_file(${CMAKE_BINARY_DIR}/pch/empty.cpp.in ${CMAKE_BINARY_DIR}/pch/empty.cpp COPYONLY)

add_library(PrecompiledProduct STATIC ${CMAKE_BINARY_DIR}/pch/empty.cpp)
target_include_directories(PrecompiledProduct PRIVATE ${CMAKE_SOURCE_DIR})
target_precompile_headers(PrecompiledProduct PRIVATE ${CMAKE_SOURCE_DIR}/cmake/Precompiled.h)

add_library(PrecompiledTests STATIC ${CMAKE_BINARY_DIR}/pch/empty.cpp)
target_include_directories(PrecompiledTests PRIVATE ${CMAKE_SOURCE_DIR})
target_link_libraries(PrecompiledTests PRIVATE GTest::gmock)
target_precompile_headers(PrecompiledTests PRIVATE
    ${CMAKE_SOURCE_DIR}/cmake/Precompiled.h <gtest/gtest.h> <gmock/gmock.h>)

# tessel_component(NAME [libraries…]): all sources below the current folder as one static library. Those in a
# folder "Module" are a plug-in's exports: only the module itself has them.
# Components may depend on each other in a circle: static libraries allow it.
function(tessel_component name)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cpp)
    list(FILTER sources EXCLUDE REGEX "/Module/[^/]*$")
    if(NOT sources)
        set(sources ${CMAKE_BINARY_DIR}/pch/empty.cpp)
    endif()
    add_library(${name} STATIC ${sources})
    target_include_directories(${name} PUBLIC ${CMAKE_SOURCE_DIR})
    target_precompile_headers(${name} REUSE_FROM PrecompiledProduct)
    target_link_libraries(${name} PUBLIC ${ARGN})
endfunction()

# tessel_tests(PLUGINS libraries… COMPONENTS libraries…): every *Test.cpp below the current folder becomes a program
# and a test of that name, so that each has its own process, home folder and singletons. Only those in the folder
# Plugins wait for the plug-ins' libraries.
# A file whose first lines hold "// labels: threads slow" gets those labels.
function(tessel_tests)
    cmake_parse_arguments(PARSE_ARGV 0 link "" "" "PLUGINS;COMPONENTS")
    file(GLOB_RECURSE tests CONFIGURE_DEPENDS *Test.cpp)
    foreach(source IN LISTS tests)
        get_filename_component(name ${source} NAME_WE)
        add_executable(${name} ${source})
        target_include_directories(${name} PRIVATE ${CMAKE_SOURCE_DIR})
        target_precompile_headers(${name} REUSE_FROM PrecompiledTests)
        # The C++ library first: otherwise the linker takes its inline functions out of whichever component has a
        # copy, and all that this component needs with it.
        set(libraries stdc++ ${link_COMPONENTS})
        if(source MATCHES "/tests/Plugins/")
            list(INSERT libraries 1 ${link_PLUGINS})
        endif()
        target_link_libraries(${name} PRIVATE ${libraries} GTest::gmock GTest::gtest_main)
        add_test(NAME ${name} COMMAND ${name})
        # A program that ends with its list of skipped tests has no failed ones; ctest then names it at the end.
        set_tests_properties(${name} PROPERTIES TIMEOUT 300 SKIP_REGULAR_EXPRESSION "\n\\[  SKIPPED \\][^\n]*\n$"
            ENVIRONMENT "TSAN_OPTIONS=suppressions=${CMAKE_SOURCE_DIR}/tests/thread-sanitizer.supp")
        file(STRINGS ${source} labels REGEX "^// labels: " LIMIT_COUNT 1)
        if(labels)
            string(REGEX REPLACE "^// labels: " "" labels "${labels}")
            string(REPLACE " " ";" labels "${labels}")
            set_tests_properties(${name} PROPERTIES LABELS "${labels}")
            if("threads" IN_LIST labels)
                set_property(GLOBAL APPEND PROPERTY THREAD_TESTS ${name})
            endif()
        endif()
    endforeach()
endfunction()
