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

# The files of Resources/ are copied only when the shipped one is newer, because the program keeps values of its own
# in one of them.
file(GLOB_RECURSE resources CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR}/Resources ${CMAKE_SOURCE_DIR}/Resources/*)
foreach(name IN LISTS resources)
    set(resource "${CMAKE_SOURCE_DIR}/Resources/${name}")
    set(copy "${TESSEL_FRAMEWORK}/Resources/${name}")
    add_custom_command(OUTPUT ${copy} DEPENDS ${resource} COMMAND ${CMAKE_COMMAND} -E copy ${resource} ${copy})
    list(APPEND resource_copies ${copy})
endforeach()
add_custom_target(Resources DEPENDS ${resource_copies})

# The program reads as many entries as a list announces. A wrong number loses the rest, and all firmware modules.
set(devices_file ${CMAKE_SOURCE_DIR}/Resources/CorvexDevices.xml)
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${devices_file})
file(READ ${devices_file} devices)
foreach(list IN ITEMS devices dfu)
    string(REGEX MATCH "<${list}>[^<]*<count>([0-9]+)</count>.*</${list}>" entries "${devices}")
    set(announced "${CMAKE_MATCH_1}")
    string(REGEX MATCHALL "<item>" entries "${entries}")
    list(LENGTH entries found)
    if(NOT announced STREQUAL found)
        message(FATAL_ERROR "${devices_file}: the list \"${list}\" has ${found} entries, but its count is \"${announced}\".")
    endif()
endforeach()

# A class name that is not registered would get a base class without a word.
file(READ ${CMAKE_SOURCE_DIR}/src/DeviceManager/Manager/DeviceBehaviour.cpp registered)
string(REGEX MATCHALL "<(DeviceEvent|HostCommand|DeviceListener)Handler>[^<]+" classes "${devices}")
list(TRANSFORM classes REPLACE ".*>" "")
list(REMOVE_DUPLICATES classes)
list(REMOVE_ITEM classes BaseDeviceEvents BaseHostCommand BaseDeviceListener)
foreach(class IN LISTS classes)
    string(FIND "${registered}" "L\"${class}\"" position)
    if(position EQUAL -1)
        message(FATAL_ERROR "${devices_file}: the class \"${class}\" has no row in DeviceBehaviour.cpp.")
    endif()
endforeach()

# The record of a broken device (`NonOperDevice` in IDeviceManager.h) has room for 65 products. The bootloader of the HID
# CSR devices is shared by 8 products of NonOperationalDevices.cpp and by all that these libraries update.
set(room 57)
string(REGEX MATCHALL "<USBDFUHandler>(Cedar|Linden|Zephra)[.]so" products "${devices}")
list(LENGTH products found)
if(found GREATER room)
    message(FATAL_ERROR "${devices_file}: ${found} products of Cedar, Linden and Zephra, but only ${room} can be recovered.")
endif()
