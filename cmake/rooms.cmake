# A room is a folder of sources that compiles to one object library. New files and new rooms are found by
# themselves; what a room may include follows from the floor it stands on.

find_package(Threads REQUIRED)
find_library(LIBDEFLATE deflate REQUIRED)
find_package(JPEG REQUIRED)
find_package(PNG REQUIRED)
find_package(TIFF REQUIRED)
find_package(Eigen3 REQUIRED)
find_package(fmt REQUIRED)
find_library(OPENSUBDIV osdCPU REQUIRED)  # without its drawing part
set(VOREL_THIRD_PARTY Threads::Threads ${LIBDEFLATE} JPEG::JPEG PNG::PNG TIFF::TIFF fmt::fmt ${OPENSUBDIV} ${CMAKE_DL_LIBS})

set(VOREL_ROOMS "" CACHE INTERNAL "")

function(add_room floor name)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/${floor}/${name}/*.cpp)
  if(NOT sources)
    return()
  endif()
  set(target ${floor}_${name})
  add_library(${target} OBJECT ${sources})
  if(VOREL_FUZZ AND name MATCHES "^(packets|images|modelling|files|scene|universe|display|commands|construction|animation|bodies|clouds|bridge)$")  # what a file passes through
    target_compile_options(${target} PRIVATE -fsanitize=address -fsanitize-coverage=trace-pc,trace-cmp -UNDEBUG -O1
                                             -fno-omit-frame-pointer -Wno-maybe-uninitialized)  # which it guesses wrong then
  endif()
  target_include_directories(${target} PRIVATE ${ARGN})
  target_include_directories(${target} SYSTEM PRIVATE ${EIGEN3_INCLUDE_DIR})
  set(VOREL_ROOMS ${VOREL_ROOMS} ${target} CACHE INTERNAL "")
endfunction()

function(add_rooms floor)
  file(GLOB rooms CONFIGURE_DEPENDS RELATIVE ${CMAKE_CURRENT_SOURCE_DIR}/${floor} ${CMAKE_CURRENT_SOURCE_DIR}/${floor}/*)
  foreach(room ${rooms})
    if(IS_DIRECTORY ${CMAKE_CURRENT_SOURCE_DIR}/${floor}/${room})
      add_room(${floor} ${room} ${ARGN})
    endif()
  endforeach()
endfunction()

# The platform layers see each other and nothing above them.
function(add_platform_rooms)
  add_rooms(platform ${CMAKE_CURRENT_SOURCE_DIR}/platform)
endfunction()

function(add_library_rooms)
  add_class_list()
  add_rooms(src ${CMAKE_CURRENT_SOURCE_DIR}/src ${CMAKE_CURRENT_SOURCE_DIR}/platform ${CMAKE_CURRENT_SOURCE_DIR}/include
                ${CMAKE_CURRENT_BINARY_DIR}/generated)
endfunction()

# "vorel_classes.h" includes every class of the interface, for the tables that deal with all of them.
function(add_class_list)
  file(GLOB headers CONFIGURE_DEPENDS RELATIVE ${CMAKE_CURRENT_SOURCE_DIR}/include ${CMAKE_CURRENT_SOURCE_DIR}/include/vorel/Vo*.h)
  list(TRANSFORM headers REPLACE "(.+)" "#include \"\\1\"\n")
  list(JOIN headers "" includes)
  file(CONFIGURE OUTPUT generated/vorel_classes.h CONTENT "#pragma once\n${includes}")
endfunction()

# `vorel_api` is what programs link. `vorel_inside` gives the tests and benchmarks every room, hidden names too.
function(add_vorel_library)
  set(objects "")
  foreach(room ${VOREL_ROOMS})
    list(APPEND objects $<TARGET_OBJECTS:${room}>)
  endforeach()

  add_library(vorel_api SHARED ${objects})
  set_target_properties(vorel_api PROPERTIES VERSION ${PROJECT_VERSION} SOVERSION ${PROJECT_VERSION_MAJOR} LINKER_LANGUAGE CXX)
  target_link_libraries(vorel_api PRIVATE ${VOREL_THIRD_PARTY})
  set(exports ${CMAKE_CURRENT_SOURCE_DIR}/cmake/exports.map)
  target_link_options(vorel_api PRIVATE -Wl,--version-script=${exports})
  set_target_properties(vorel_api PROPERTIES LINK_DEPENDS ${exports})
  # It stays when a program closes it: threads may still run in it, or have something of it to destroy at their end.
  target_link_options(vorel_api PRIVATE -Wl,-z,nodelete)
  target_include_directories(vorel_api INTERFACE $<BUILD_INTERFACE:${CMAKE_CURRENT_SOURCE_DIR}/include>
                                                 $<INSTALL_INTERFACE:${CMAKE_INSTALL_INCLUDEDIR}>)
  target_compile_features(vorel_api INTERFACE cxx_std_17)

  add_library(vorel_inside INTERFACE)
  target_sources(vorel_inside INTERFACE ${objects})
  target_link_libraries(vorel_inside INTERFACE ${VOREL_THIRD_PARTY})
  target_include_directories(vorel_inside INTERFACE ${CMAKE_CURRENT_SOURCE_DIR}/src ${CMAKE_CURRENT_SOURCE_DIR}/platform
                                                    ${CMAKE_CURRENT_SOURCE_DIR}/include
                                                    ${CMAKE_CURRENT_BINARY_DIR}/generated)
endfunction()
