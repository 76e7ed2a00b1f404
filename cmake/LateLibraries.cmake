# vexa_load_late(target names...): the target loads these shared libraries when it first calls them, see
# src/platform/latelibrary.h. The stubs are written for x86-64; other processors load every library at the start. So does
# a program that uses one of a library's variables.
function(vexa_load_late target)
  if(NOT CMAKE_SYSTEM_PROCESSOR STREQUAL "x86_64")
    return()
  endif()
  foreach(name ${ARGN})
    find_library(VEXA_LATE_${name} lib${name}.so REQUIRED)
    execute_process(COMMAND "${CMAKE_OBJDUMP}" -p "${VEXA_LATE_${name}}" OUTPUT_VARIABLE headers COMMAND_ERROR_IS_FATAL ANY)
    string(REGEX MATCH "SONAME +([^\n]+)" headers "${headers}")
    set(soname "${CMAKE_MATCH_1}")

    execute_process(COMMAND "${CMAKE_NM}" -D --defined-only "${VEXA_LATE_${name}}" OUTPUT_VARIABLE symbols
                    COMMAND_ERROR_IS_FATAL ANY)
    string(REGEX MATCHALL " T [A-Za-z0-9_]+" functions "${symbols}")
    list(REMOVE_DUPLICATES functions)
    list(REMOVE_ITEM functions " T _init" " T _fini")
    list(TRANSFORM functions REPLACE " T (.+)" "LATE_FUNCTION(\"${soname}\", \"\\1\")\n")
    list(JOIN functions "" stubs)

    set(source "${PROJECT_BINARY_DIR}/generated/late_${name}.cpp")
    file(CONFIGURE OUTPUT "${source}" CONTENT "#include \"platform/latelibrary.h\"\n${stubs}")
    target_sources(${target} PRIVATE "${source}")
  endforeach()
  target_link_options(${target} PUBLIC LINKER:--as-needed,--gc-sections)
endfunction()
