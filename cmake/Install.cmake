# Libraries, public headers and a package: find_package(Tessarin), Tessarin::Library.
include(GNUInstallDirs)
include(CMakePackageConfigHelpers)

foreach(layer Platform Library)
  target_include_directories(${layer} INTERFACE
    $<INSTALL_INTERFACE:${CMAKE_INSTALL_INCLUDEDIR}> $<INSTALL_INTERFACE:${CMAKE_INSTALL_INCLUDEDIR}/tessarin>)
endforeach()
target_compile_features(Platform INTERFACE cxx_std_20)
set_target_properties(Platform Library Modules PROPERTIES INSTALL_RPATH "$ORIGIN")  # they find each other there
install(TARGETS Platform Library Modules EXPORT Tessarin LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR})
foreach(folder Platform DataSources/DataSourcesRaster/TessarinLib)
  install(DIRECTORY ${folder}/ DESTINATION ${CMAKE_INSTALL_INCLUDEDIR}/tessarin FILES_MATCHING PATTERN *.h
    PATTERN *Fixture.h EXCLUDE PATTERN *Test*.h EXCLUDE PATTERN SyntheticBlock.h EXCLUDE)  # tests include these, and what is not installed
endforeach()
# A program's own folders are searched first, and one may hold a frame/api.h: installed headers name each other below tessarin/.
install(CODE "set(headers \"\$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/${CMAKE_INSTALL_INCLUDEDIR}/tessarin\")")
install(CODE [[
  file(GLOB_RECURSE files "${headers}/*.h")
  foreach(file ${files})
    file(READ ${file} text)
    string(REGEX REPLACE "#include \"(tessarin/)?" "#include \"tessarin/" text "${text}")
    file(WRITE ${file} "${text}")
  endforeach()
  file(GLOB_RECURSE folders LIST_DIRECTORIES true "${headers}/*")  # those without a header were copied as well
  list(SORT folders ORDER DESCENDING)
  foreach(folder ${folders})
    file(GLOB inside "${folder}/*")
    if(IS_DIRECTORY ${folder} AND NOT inside)
      file(REMOVE_RECURSE ${folder})
    endif()
  endforeach()
]])

set(example ${CMAKE_INSTALL_DATADIR}/tessarin/example)
file(GLOB examples CONFIGURE_DEPENDS examples/*.cpp examples/*.h)
install(FILES ${examples} DESTINATION ${example})
install(FILES examples/project.cmake DESTINATION ${example} RENAME CMakeLists.txt)

set(package ${CMAKE_INSTALL_LIBDIR}/cmake/Tessarin)
install(EXPORT Tessarin NAMESPACE Tessarin:: DESTINATION ${package})
file(CONFIGURE OUTPUT ${PROJECT_BINARY_DIR}/TessarinConfig.cmake CONTENT "include(\${CMAKE_CURRENT_LIST_DIR}/Tessarin.cmake)\n" @ONLY)
write_basic_package_version_file(${PROJECT_BINARY_DIR}/TessarinConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/TessarinConfig.cmake ${PROJECT_BINARY_DIR}/TessarinConfigVersion.cmake DESTINATION ${package})
