# What `cmake --install` puts under a prefix: the library, its headers and a file for pkg-config.
include(GNUInstallDirs)
install(TARGETS kcl LIBRARY)
install(DIRECTORY include/ TYPE INCLUDE)

# The file finds the prefix from its own place, so that `--prefix` needs no new configuration.
file(RELATIVE_PATH headers ${CMAKE_INSTALL_FULL_LIBDIR} ${CMAKE_INSTALL_FULL_INCLUDEDIR})
file(CONFIGURE OUTPUT kcl.pc @ONLY CONTENT [[
libdir=${pcfiledir}/..
includedir=${libdir}/@headers@

Name: kcl
Description: A compiler library for GPU compute programs
Version: @PROJECT_VERSION@
Cflags: -I${includedir}
Libs: -L${libdir} -lkcl
]])
install(FILES ${CMAKE_BINARY_DIR}/kcl.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
