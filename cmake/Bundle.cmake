# The program as it is installed, laid out in the build folder too: every path of the program resolves from
# where the program itself lies.
set(TESSEL_BUNDLE "${CMAKE_BINARY_DIR}/Corvex Atrium/Contents")
set(TESSEL_FRAMEWORK "${TESSEL_BUNDLE}/Frameworks/Tesselkit.framework")
# Programs, plug-ins and the framework find each other by their places in it.
set(CMAKE_BUILD_RPATH "$ORIGIN" "$ORIGIN/.." "$ORIGIN/../Frameworks" "$ORIGIN/../Frameworks/Tesselkit.framework")
# Else an installed copy would take libraries, the system's too, from the folder where it was built.
set(CMAKE_BUILD_RPATH_USE_ORIGIN ON)

set(TESSEL_FILE_VERSION ${PROJECT_VERSION})
set(module_version "${CMAKE_BINARY_DIR}/ModuleVersion.cpp")
configure_file(${CMAKE_SOURCE_DIR}/cmake/ModuleVersion.cpp.in ${module_version})
file(CONFIGURE OUTPUT "${TESSEL_BUNDLE}/Info.txt" CONTENT
"CFBundleName=Corvex Atrium
CFBundleVersion=${TESSEL_FILE_VERSION}
CVXDisplayVersion=${PROJECT_VERSION_MAJOR}.${PROJECT_VERSION_MINOR}
")

# tessel_framework(components…): Tesselkit, the shared library that holds them whole.
function(tessel_framework)
    set(objects ${ARGN})
    list(TRANSFORM objects REPLACE "(.+)" "$<TARGET_OBJECTS:\\1>")
    add_library(Tesselkit SHARED ${module_version} ${objects})
    # The components bring their own libraries along; of their objects nothing is missing any more.
    target_link_libraries(Tesselkit PRIVATE ${ARGN} Portico)
    set_target_properties(Tesselkit PROPERTIES PREFIX "" SUFFIX "" LIBRARY_OUTPUT_DIRECTORY "${TESSEL_FRAMEWORK}")
    target_include_directories(Tesselkit INTERFACE ${CMAKE_SOURCE_DIR})
    if(NOT TESSEL_SANITIZE)
        target_link_options(Tesselkit PRIVATE -Wl,--no-undefined)
    endif()

    # Copied only when the shipped file is newer: the program keeps values of its own in one of them.
    file(GLOB resources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/Resources/*)
    foreach(resource IN LISTS resources)
        get_filename_component(name ${resource} NAME)
        set(copy "${TESSEL_FRAMEWORK}/Resources/${name}")
        add_custom_command(OUTPUT ${copy} DEPENDS ${resource} COMMAND ${CMAKE_COMMAND} -E copy ${resource} ${copy})
        list(APPEND copies ${copy})
    endforeach()
    add_custom_target(Resources DEPENDS ${copies})
    add_dependencies(Tesselkit Resources)
endfunction()

# tessel_plugin(NAME libraries…): a module that the framework loads. `sources` of the caller are its own. Tesselkit
# comes first, so that the module uses the framework's exported functions and not copies of its own.
function(tessel_plugin name)
    add_library(${name} MODULE ${sources})
    target_include_directories(${name} PRIVATE ${CMAKE_SOURCE_DIR})
    target_link_libraries(${name} PRIVATE Tesselkit ${ARGN} Portico)
    target_link_options(${name} PRIVATE -Wl,--as-needed) # most reach the framework through its interfaces only
    set_target_properties(${name} PROPERTIES PREFIX "" LIBRARY_OUTPUT_DIRECTORY "${TESSEL_BUNDLE}/SoftphonePlugins")
    set_property(GLOBAL APPEND PROPERTY TESSEL_PRODUCT ${name})
endfunction()

# tessel_program(NAME libraries…): a program of the bundle, from the `sources` of the caller.
function(tessel_program name)
    add_executable(${name} ${sources} ${module_version})
    target_include_directories(${name} PRIVATE ${CMAKE_SOURCE_DIR})
    target_link_libraries(${name} PRIVATE ${ARGN} Portico)
    set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY "${TESSEL_BUNDLE}/MacOS")
    set_property(GLOBAL APPEND PROPERTY TESSEL_PRODUCT ${name})
endfunction()
