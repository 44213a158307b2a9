# What the product is built from. Each function takes the target's name, then its folder, and compiles every source
# below that folder. LINKS names the libraries that it uses; they lie below it, so that none depends on another in a
# circle.

include_directories(${CMAKE_SOURCE_DIR}/src ${CMAKE_SOURCE_DIR})
include_directories(SYSTEM ${JSONCPP_INCLUDE_DIRS})

set(empty_source ${CMAKE_BINARY_DIR}/Empty.cpp)
file(CONFIGURE OUTPUT ${empty_source} CONTENT "// A library needs at least one source.\n")

add_library(PrecompiledProduct STATIC ${empty_source})
target_precompile_headers(PrecompiledProduct PRIVATE ${CMAKE_SOURCE_DIR}/cmake/Precompiled.h)

# A static library. It leaves out "main.cpp" and the folder "Module", the entry points of a program or a plug-in, and
# the folder "Qt", so that tests can link all the rest.
function(tessel_library name folder)
    cmake_parse_arguments(PARSE_ARGV 2 the "" "" LINKS)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${folder}/*.cpp)
    list(FILTER sources EXCLUDE REGEX "/((Module|Qt)/[^/]*|main\\.cpp)$")
    add_library(${name} STATIC ${sources})
    if(NOT sources)
        target_sources(${name} PRIVATE ${empty_source})
    endif()
    target_precompile_headers(${name} REUSE_FROM PrecompiledProduct)
    # Private, so that a new dependency changes the compiler flags of this library alone.
    target_link_libraries(${name} PRIVATE ${the_LINKS})
endfunction()

# A static library that is also part of Tesselkit.
function(tessel_component name folder)
    tessel_library(${ARGV})
    set_property(GLOBAL APPEND PROPERTY TESSEL_COMPONENTS ${name})
endfunction()

# A shared library in the bundle's "Frameworks".
function(tessel_shared_library name folder)
    cmake_parse_arguments(PARSE_ARGV 2 the "" "" LINKS)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${folder}/*.cpp)
    add_library(${name} SHARED ${sources})
    target_link_libraries(${name} PRIVATE ${the_LINKS})
    set_target_properties(${name} PROPERTIES LIBRARY_OUTPUT_DIRECTORY "${TESSEL_BUNDLE}/Frameworks")
    set_property(GLOBAL APPEND PROPERTY TESSEL_MODULES ${name})
    add_dependencies(product ${name})
endfunction()

# Tesselkit, the shared library that holds all components whole, and `Components`, the same as static libraries for
# tests and benchmarks.
function(tessel_framework)
    get_property(components GLOBAL PROPERTY TESSEL_COMPONENTS)
    list(REVERSE components)
    add_library(Components INTERFACE)
    target_link_libraries(Components INTERFACE ${components})

    list(TRANSFORM components REPLACE "(.+)" "$<TARGET_OBJECTS:\\1>" OUTPUT_VARIABLE objects)
    add_library(Tesselkit SHARED ${module_version} ${objects})
    target_link_libraries(Tesselkit PRIVATE Components)
    set_target_properties(Tesselkit PROPERTIES PREFIX "" SUFFIX "" LIBRARY_OUTPUT_DIRECTORY "${TESSEL_FRAMEWORK}")
    # It holds objects that live as long as the process, so it stays when the last module that needs it is unloaded.
    target_link_options(Tesselkit PRIVATE -Wl,-z,nodelete)
    # It keeps to its own copies of the standard library's templates. Using a plug-in's would keep that loaded.
    target_link_options(Tesselkit PRIVATE -Wl,-Bsymbolic)
    add_dependencies(Tesselkit Resources)
    add_dependencies(product Tesselkit)
endfunction()

# A loadable module in the bundle's folder INTO: "SoftphonePlugins" or "DevicePlugins". Its exports lie in "Module/";
# the rest is the library <name>Logic. Tesselkit is linked first, so that the module calls the framework's exported
# functions and not copies of its own. A module that runs in another program says WITHOUT_FRAMEWORK. One that
# counts the objects it hands out apart from the framework's (Base/DLLwrap.h) says OWN_COUNTER.
function(tessel_plugin name folder)
    cmake_parse_arguments(PARSE_ARGV 2 the "WITHOUT_FRAMEWORK;OWN_COUNTER" INTO LINKS)
    tessel_library(${name}Logic ${folder} LINKS ${the_LINKS})
    file(GLOB exports CONFIGURE_DEPENDS ${folder}/Module/*.cpp)
    add_library(${name} MODULE ${exports})
    target_compile_definitions(${name} PRIVATE TESSEL_MODULE_VERSION="${PROJECT_VERSION}")
    if(the_OWN_COUNTER)
        target_sources(${name} PRIVATE ${CMAKE_SOURCE_DIR}/src/Base/DLLwrap.cpp)
    endif()
    if(the_WITHOUT_FRAMEWORK)
        # It shows only its exports. Else the libraries that it brings along use its templates, and it never unloads.
        target_link_options(${name} PRIVATE -Wl,--exclude-libs,ALL)
    else()
        target_link_libraries(${name} PRIVATE Tesselkit)
    endif()
    target_link_libraries(${name} PRIVATE ${name}Logic Portico)
    target_link_options(${name} PRIVATE -Wl,--as-needed)
    set_target_properties(${name} PROPERTIES PREFIX "" LIBRARY_OUTPUT_DIRECTORY "${TESSEL_BUNDLE}/${the_INTO}")
    set_property(GLOBAL APPEND PROPERTY TESSEL_MODULES ${name})
    add_dependencies(product ${name})
endfunction()

# A program in the build folder's "tools", made of "main.cpp" and the library <name>Logic. A program that uses the
# framework names Tesselkit first in LINKS; its library does not bring Tesselkit into the tests that link it.
function(tessel_tool name folder)
    cmake_parse_arguments(PARSE_ARGV 2 the "" "" LINKS)
    add_executable(${name} ${folder}/main.cpp)
    if(Tesselkit IN_LIST the_LINKS)
        list(REMOVE_ITEM the_LINKS Tesselkit)
        target_link_libraries(${name} PRIVATE Tesselkit)
    endif()
    tessel_library(${name}Logic ${folder} LINKS ${the_LINKS})
    target_link_libraries(${name} PRIVATE ${name}Logic)
    set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tools/${name})
    add_dependencies(product ${name})
endfunction()

# The same in the bundle's "MacOS", with the product's version.
function(tessel_program name folder)
    tessel_tool(${ARGV})
    target_sources(${name} PRIVATE ${module_version})
    set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY "${TESSEL_BUNDLE}/MacOS")
endfunction()
