# The program as it is installed, laid out in the build folder too: every path of the program resolves from
# where the program itself lies.
set(TESSEL_BUNDLE "${CMAKE_BINARY_DIR}/Corvex Atrium/Contents")
set(TESSEL_FRAMEWORK "${TESSEL_BUNDLE}/Frameworks/Tesselkit.framework")

file(WRITE "${TESSEL_BUNDLE}/Info.txt"
     "CFBundleName=Corvex Atrium\nCFBundleVersion=${PROJECT_VERSION}.0\nCVXDisplayVersion=${PROJECT_VERSION_MAJOR}.${PROJECT_VERSION_MINOR}\n")

# tessel_framework(components…): Tesselkit, the shared library that holds them whole.
function(tessel_framework)
    add_library(Tesselkit SHARED ${CMAKE_BINARY_DIR}/pch/empty.cpp)
    target_link_libraries(Tesselkit PRIVATE ${ARGN} Portico)
    set_target_properties(Tesselkit PROPERTIES
        PREFIX "" SUFFIX "" LIBRARY_OUTPUT_DIRECTORY "${TESSEL_FRAMEWORK}"
        LINK_LIBRARY_OVERRIDE "WHOLE_ARCHIVE,${ARGN}")
    target_include_directories(Tesselkit INTERFACE ${CMAKE_SOURCE_DIR})

    file(GLOB resources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/Resources/*)
    add_custom_command(TARGET Tesselkit POST_BUILD
        COMMAND ${CMAKE_COMMAND} -E make_directory "${TESSEL_FRAMEWORK}/Resources"
        COMMAND ${CMAKE_COMMAND} -E copy_if_different ${resources} "${TESSEL_FRAMEWORK}/Resources")
endfunction()

# tessel_plugin(NAME libraries…): a module that the framework loads. `sources` of the caller are its own. Tesselkit
# comes first, so that the module uses the framework's exported functions and not copies of its own.
function(tessel_plugin name)
    add_library(${name} MODULE ${sources})
    target_include_directories(${name} PRIVATE ${CMAKE_SOURCE_DIR})
    target_link_libraries(${name} PRIVATE Tesselkit ${ARGN} Portico)
    set_target_properties(${name} PROPERTIES PREFIX "" LIBRARY_OUTPUT_DIRECTORY "${TESSEL_BUNDLE}/SoftphonePlugins")
endfunction()

# tessel_program(NAME libraries…): a program of the bundle, from the `sources` of the caller.
function(tessel_program name)
    add_executable(${name} ${sources})
    target_include_directories(${name} PRIVATE ${CMAKE_SOURCE_DIR})
    target_link_libraries(${name} PRIVATE ${ARGN} Portico)
    set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY "${TESSEL_BUNDLE}/MacOS")
endfunction()
