# What `cmake --install` copies, and the Debian package that tools/make-package makes of it. The launcher and the
# desktop entries name their places, so these are fixed; DESTDIR moves the whole tree.

set(bundle "/opt/Corvex Atrium/Contents")
set(packaging ${CMAKE_SOURCE_DIR}/packaging)

# The bundle of the build folder also holds tools, and what trying the product has left there. So only the files that
# are named here are taken from it.
install(FILES "${TESSEL_BUNDLE}/Info.txt" DESTINATION ${bundle})
install(PROGRAMS $<TARGET_FILE:TesselClientHost> $<TARGET_FILE:Vigilo> DESTINATION ${bundle}/MacOS)
install(FILES $<TARGET_FILE:Tesselkit> DESTINATION ${bundle}/Frameworks/Tesselkit.framework)
install(DIRECTORY ${CMAKE_SOURCE_DIR}/Resources DESTINATION ${bundle}/Frameworks/Tesselkit.framework
        PATTERN *.rules EXCLUDE)
install(DIRECTORY ${CMAKE_SOURCE_DIR}/src/Programs/TesselClientHost/res DESTINATION ${bundle}/Resources)
get_property(modules GLOBAL PROPERTY TESSEL_MODULES)
foreach(module IN LISTS modules)
    get_target_property(folder ${module} LIBRARY_OUTPUT_DIRECTORY)
    get_filename_component(folder ${folder} NAME)
    install(FILES $<TARGET_FILE:${module}> DESTINATION ${bundle}/${folder})
endforeach()

install(CODE "
    set(installed \"\$ENV{DESTDIR}${bundle}\")
    file(GLOB_RECURSE binaries \"\${installed}/*.so\" \"\${installed}/MacOS/*\")
    execute_process(COMMAND ${CMAKE_STRIP} --strip-unneeded \${binaries}
                            \"\${installed}/Frameworks/Tesselkit.framework/Tesselkit\" COMMAND_ERROR_IS_FATAL ANY)")

install(PROGRAMS ${packaging}/corvex-atrium DESTINATION /usr/bin)
install(FILES ${packaging}/corvex-atrium.desktop DESTINATION /usr/share/applications)
install(FILES ${packaging}/corvex-atrium-vigilo.desktop DESTINATION /etc/xdg/autostart)
install(FILES ${CMAKE_SOURCE_DIR}/src/Programs/TesselClientHost/res/images/icon-launcher.svg
        DESTINATION /usr/share/icons/hicolor/scalable/apps RENAME corvex-atrium.svg)
install(FILES ${packaging}/copyright DESTINATION /usr/share/doc/corvex-atrium)
install(FILES ${CMAKE_SOURCE_DIR}/docs/administration.md DESTINATION /usr/share/doc/corvex-atrium RENAME README.Debian)
add_custom_command(OUTPUT changelog.gz DEPENDS ${packaging}/changelog
                   COMMAND gzip --best --no-name --stdout ${packaging}/changelog > changelog.gz)
add_custom_target(changelog DEPENDS changelog.gz)
add_dependencies(product changelog)
install(FILES ${CMAKE_BINARY_DIR}/changelog.gz DESTINATION /usr/share/doc/corvex-atrium)
install(FILES ${CMAKE_SOURCE_DIR}/Resources/70-corvex-atrium.rules DESTINATION /lib/udev/rules.d)

set(CPACK_GENERATOR DEB)
set(CPACK_SET_DESTDIR ON)
set(CPACK_INSTALL_PREFIX /usr) # the package would bring an empty /usr/local otherwise
set(CPACK_PACKAGE_NAME corvex-atrium)
set(CPACK_PACKAGE_VERSION ${PROJECT_VERSION})
set(CPACK_PACKAGE_CONTACT "The Corvex Atrium developers")
set(CPACK_PACKAGE_DESCRIPTION_SUMMARY "desktop companion for Corvex headsets, speakerphones and adapters")
set(CPACK_PACKAGE_DESCRIPTION "It ties a headset's buttons to the softphone in use, changes the settings of
devices and keeps their firmware current.")
set(CPACK_INSTALL_DEFAULT_DIRECTORY_PERMISSIONS
    OWNER_READ OWNER_WRITE OWNER_EXECUTE GROUP_READ GROUP_EXECUTE WORLD_READ WORLD_EXECUTE)
set(CPACK_DEBIAN_FILE_NAME DEB-DEFAULT)
set(CPACK_DEBIAN_PACKAGE_SECTION sound)
set(CPACK_DEBIAN_PACKAGE_SHLIBDEPS ON)
# These are started or loaded at run time, so dpkg-shlibdeps cannot see them.
set(CPACK_DEBIAN_PACKAGE_DEPENDS
    "libqt6webenginecore6-bin, qt6-qpa-plugins, glib-networking, xdg-utils, udev, ca-certificates, fontconfig")
set(CPACK_DEBIAN_PACKAGE_CONTROL_EXTRA ${packaging}/postinst ${packaging}/conffiles)
include(CPack)
