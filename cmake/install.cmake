# `cmake --install`: the library, beside it the formatter that it loads, the headers, and the files by
# which pkg-config and CMake's find_package find them.
include(GNUInstallDirs)
include(CMakePackageConfigHelpers)

set_target_properties(zop PROPERTIES VERSION ${PROJECT_VERSION} SOVERSION ${PROJECT_VERSION_MAJOR})
install(TARGETS zop EXPORT zop INCLUDES DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
install(TARGETS zop_formatter DESTINATION ${CMAKE_INSTALL_LIBDIR})
install(DIRECTORY include/zop DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})

set(package_folder ${CMAKE_INSTALL_LIBDIR}/cmake/zop)
install(EXPORT zop FILE zop-config.cmake DESTINATION ${package_folder})
write_basic_package_version_file(zop-config-version.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${CMAKE_CURRENT_BINARY_DIR}/zop-config-version.cmake DESTINATION ${package_folder})

# The prefix is found from where the file stands, since it is known only when installing.
file(RELATIVE_PATH to_prefix /${CMAKE_INSTALL_LIBDIR}/pkgconfig /)
configure_file(cmake/zop.pc.in zop.pc @ONLY)
install(FILES ${CMAKE_CURRENT_BINARY_DIR}/zop.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
