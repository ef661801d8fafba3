# What a program outside the tree needs: the library, its headers, a CMake package and a pkg-config file.
# Both files find the library from where they lie, so that an installed folder can be moved.
include(CMakePackageConfigHelpers)

set(package_dir ${CMAKE_INSTALL_LIBDIR}/cmake/vorel)
set_target_properties(vorel_api PROPERTIES EXPORT_NAME api)
add_library(vorel::api ALIAS vorel_api)

install(TARGETS vorel_api EXPORT vorel_targets LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR})
install(DIRECTORY include/vorel DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})

install(EXPORT vorel_targets NAMESPACE vorel:: FILE vorelConfig.cmake DESTINATION ${package_dir})
write_basic_package_version_file(vorelConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${CMAKE_CURRENT_BINARY_DIR}/vorelConfigVersion.cmake DESTINATION ${package_dir})

file(RELATIVE_PATH prefix_from_package /${CMAKE_INSTALL_LIBDIR}/pkgconfig /)
string(REGEX REPLACE "/$" "" prefix_from_package ${prefix_from_package})
configure_file(cmake/vorel.pc.in vorel.pc @ONLY)
install(FILES ${CMAKE_CURRENT_BINARY_DIR}/vorel.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
