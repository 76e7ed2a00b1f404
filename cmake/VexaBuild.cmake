# How folders, their tests and the program are built.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY "${PROJECT_BINARY_DIR}/bin")
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY "${PROJECT_BINARY_DIR}/lib")
set(CMAKE_FIND_PACKAGE_TARGETS_GLOBAL ON) # the engine links what its folders asked for
find_package(Threads REQUIRED)

# Checkouts share compiled objects: paths are relative to the checkout, and ccache is told to look past them.
find_program(VEXA_CCACHE ccache)
if(VEXA_CCACHE AND NOT CMAKE_CXX_COMPILER_LAUNCHER)
  get_filename_component(parent "${PROJECT_SOURCE_DIR}" DIRECTORY)
  get_filename_component(grandparent "${parent}" DIRECTORY)
  if(grandparent STREQUAL "/")
    set(grandparent "${parent}")
  endif()
  set(CMAKE_CXX_COMPILER_LAUNCHER env "CCACHE_BASEDIR=${grandparent}" CCACHE_NOHASHDIR=1
      CCACHE_SLOPPINESS=pch_defines,time_macros CCACHE_PCH_EXTSUM=1 "${VEXA_CCACHE}")
endif()

if(PROJECT_IS_TOP_LEVEL)
  add_compile_options(-Wall -Wextra)
else()
  add_compile_options(-w) # Projects that use the SDK don't change its sources.
endif()
add_compile_options("-ffile-prefix-map=${PROJECT_SOURCE_DIR}=." -fno-math-errno -ffp-contract=off)
if(VEXA_SHARED)
  add_compile_options(-fPIC)
endif()
if(VEXA_WERROR)
  add_compile_options(-Werror)
endif()
find_program(VEXA_LLD ld.lld)
if(VEXA_LLD)
  add_link_options(-fuse-ld=lld)
endif()
include_directories("${PROJECT_SOURCE_DIR}/src" "${PROJECT_BINARY_DIR}/generated")

if(VEXA_TESTS)
  enable_testing()
  find_package(GTest REQUIRED)
  include(GoogleTest)
endif()
if(VEXA_BENCH)
  find_package(benchmark REQUIRED)
endif()

# One precompiled header for the sources and one for the tests. ccache would find every checkout's own copy different:
# the text beside it stands for its content.
function(vexa_pch_target target)
  file(WRITE "${PROJECT_BINARY_DIR}/pch.cpp" "")
  add_library(${target} OBJECT "${PROJECT_BINARY_DIR}/pch.cpp")
  target_precompile_headers(${target} PRIVATE ${ARGN})
  # After a change of comments alone, ccache would give the old one, in which `#pragma once` knows the headers no more.
  set_property(TARGET ${target} PROPERTY CXX_COMPILER_LAUNCHER "")
  target_compile_options(${target} PRIVATE -fpch-preprocess)
  file(WRITE "${PROJECT_BINARY_DIR}/CMakeFiles/${target}.dir/cmake_pch.hxx.gch.sum"
    "${CMAKE_CXX_COMPILER_VERSION} ${CMAKE_BUILD_TYPE} ${ARGN}")
endfunction()

function(vexa_use_pch target pch)
  if(VEXA_PCH)
    target_precompile_headers(${target} REUSE_FROM ${pch})
    target_compile_options(${target} PRIVATE -fpch-preprocess)
  endif()
endfunction()

if(VEXA_PCH)
  set(CMAKE_PCH_WARN_INVALID OFF)
  set(standard_headers <algorithm> <atomic> <cmath> <cstdint> <cstring> <functional> <map> <memory> <mutex> <string>
    <unordered_map> <vector>)
  vexa_pch_target(vexa_pch ${standard_headers})
  if(VEXA_TESTS)
    vexa_pch_target(vexa_test_pch <gtest/gtest.h> ${standard_headers})
    target_link_libraries(vexa_test_pch PRIVATE GTest::gtest)
  endif()
endif()

# The engine's kernel headers take much of the time of compiling a source that includes them. For ccache their
# preprocessed text stands for their precompiled header.
if(VEXA_PCH)
  vexa_pch_target(vexa_rip_pch ${standard_headers} <optional> <span> <rip/kernel/context.h> <rip/kernel/memory.h>)
  set(header "${PROJECT_BINARY_DIR}/CMakeFiles/vexa_rip_pch.dir/cmake_pch.hxx")
  file(REMOVE "${header}.gch.sum")
  add_custom_command(
    OUTPUT "${header}.gch.sum"
    COMMAND "${CMAKE_CXX_COMPILER}" -std=c++20 -w -E -P "-I${PROJECT_SOURCE_DIR}/src"
      "-fmacro-prefix-map=${PROJECT_SOURCE_DIR}=." -MD -MF "${header}.gch.sum.d" -MT "${header}.gch.sum"
      -x c++ "${header}" -o "${header}.gch.sum"
    DEPFILE "${header}.gch.sum.d"
    VERBATIM)
  target_sources(vexa_rip_pch PRIVATE "${header}.gch.sum")
endif()

function(vexa_folders)
  foreach(folder ${ARGN})
    if(EXISTS "${PROJECT_SOURCE_DIR}/${folder}/CMakeLists.txt")
      add_subdirectory(${folder})
    endif()
  endforeach()
endfunction()

# A unity build compiles sources in batches, which spares parsing the same headers again and again. A batch never
# leaves its folder, so file-local names need only be unique there.
function(vexa_batch_sources target)
  set_target_properties(${target} PROPERTIES UNITY_BUILD ON UNITY_BUILD_MODE GROUP)
  target_compile_options(${target} PRIVATE -Wno-subobject-linkage) # GCC takes the included sources for headers.
  foreach(source ${ARGN})
    get_filename_component(folder "${source}" DIRECTORY)
    string(MAKE_C_IDENTIFIER "in_${folder}" folder)
    if(NOT DEFINED count_${folder})
      set(count_${folder} 0)
    endif()
    math(EXPR batch "${count_${folder}} / ${VEXA_UNITY}")
    math(EXPR count_${folder} "${count_${folder}} + 1")
    set_source_files_properties(${source} PROPERTIES UNITY_GROUP "${folder}_${batch}")
  endforeach()
endfunction()

# vexa_module(name SOURCES ... TESTS ... LIBS ...): the sources of one folder, the one test program of its tests,
# and the outside libraries that they call.
function(vexa_module name)
  cmake_parse_arguments(ARG "" "" "SOURCES;TESTS;LIBS" ${ARGN})
  if(ARG_SOURCES)
    add_library(vexa_${name} OBJECT ${ARG_SOURCES})
    if(name MATCHES "^(rip|drun|domadapter|domdv)$")
      vexa_use_pch(vexa_${name} vexa_rip_pch)
    else()
      vexa_use_pch(vexa_${name} vexa_pch)
    endif()
    if(VEXA_UNITY)
      vexa_batch_sources(vexa_${name} ${ARG_SOURCES})
    endif()
    set_property(GLOBAL APPEND PROPERTY VEXA_MODULES vexa_${name})
    if(ARG_LIBS)
      target_link_libraries(vexa_${name} PRIVATE ${ARG_LIBS})
      set_property(GLOBAL APPEND PROPERTY VEXA_LIBS ${ARG_LIBS})
    endif()
  endif()
  if(ARG_TESTS)
    vexa_test(${name}_test ${ARG_TESTS})
  endif()
endfunction()

# vexa_test(name sources...): a GoogleTest program over the whole engine.
function(vexa_test name)
  if(VEXA_TESTS)
    add_executable(${name} ${ARGN})
    vexa_use_pch(${name} vexa_test_pch)
    target_compile_options(${name} PRIVATE -Wno-dangling-else) # EXPECT_... after an if
    target_link_libraries(${name} PRIVATE vexa_engine GTest::gtest_main)
    add_test(NAME ${name} COMMAND ${name} WORKING_DIRECTORY "${PROJECT_SOURCE_DIR}")
  endif()
endfunction()

# vexa_bench(name sources...): a Google Benchmark program over the whole engine.
function(vexa_bench name)
  if(VEXA_BENCH)
    add_executable(${name} ${ARGN})
    target_link_libraries(${name} PRIVATE vexa_engine benchmark::benchmark_main)
  endif()
endfunction()

# vexa_embed(source files...): the files that the source puts into the program, see src/platform/embed.h. They may be made
# by the build.
function(vexa_embed source)
  foreach(file ${ARGN})
    get_filename_component(folder "${file}" DIRECTORY)
    list(APPEND options "-Wa,-I${folder}")
  endforeach()
  list(REMOVE_DUPLICATES options)
  set_source_files_properties(${source} PROPERTIES COMPILE_OPTIONS "${options}" OBJECT_DEPENDS "${ARGN}")
endfunction()

# The engine's objects register their destructors for the end of the process with a function of its own, see
# src/platform/statics.cpp. Programs that link the engine keep theirs.
if(VEXA_SHARED)
  add_library(vexa_engine SHARED)
  target_link_options(vexa_engine PRIVATE LINKER:--wrap=__cxa_atexit)
else()
  add_library(vexa_engine STATIC)
  add_custom_command(TARGET vexa_engine POST_BUILD VERBATIM
    COMMAND "${CMAKE_OBJCOPY}" --redefine-sym __cxa_atexit=__wrap___cxa_atexit "$<TARGET_FILE:vexa_engine>")
endif()

# Called last: gathers every folder's objects into the one library that programs link.
function(vexa_link_all)
  get_property(modules GLOBAL PROPERTY VEXA_MODULES)
  get_property(libs GLOBAL PROPERTY VEXA_LIBS)
  list(REMOVE_DUPLICATES libs)
  foreach(module ${modules})
    target_sources(vexa_engine PRIVATE $<TARGET_OBJECTS:${module}>)
  endforeach()
  set_target_properties(vexa_engine PROPERTIES LINKER_LANGUAGE CXX)
  # Projects that take this one in by add_subdirectory have settings of their own.
  target_include_directories(vexa_engine INTERFACE "${PROJECT_SOURCE_DIR}/src")
  target_compile_features(vexa_engine INTERFACE cxx_std_20)
  target_link_libraries(vexa_engine PUBLIC ${libs} Threads::Threads ${CMAKE_DL_LIBS})
endfunction()
