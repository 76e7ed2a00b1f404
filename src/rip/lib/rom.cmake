# What stands in the engine's read-only file trees, see tools/mkrom.cpp: our own files, and CMaps of the package
# poppler-data.
set(rom "${CMAKE_CURRENT_BINARY_DIR}/rom.bin")
set(lib "${CMAKE_CURRENT_SOURCE_DIR}/lib")
file(GLOB_RECURSE rom_files CONFIGURE_DEPENDS "${lib}/lib/*" "${lib}/resource/*" "${lib}/font/*")
set(rom_trees "%lib%=${lib}/lib" "%resource%=${lib}/resource" "%font%=${lib}/font" --compress)

set(cmaps "/usr/share/poppler/cMap")
if(EXISTS "${cmaps}/Identity-H")
  list(APPEND rom_trees "%resource%CMap/=${cmaps}/Identity-H" "%resource%CMap/=${cmaps}/Identity-V")
  foreach(collection CNS1 GB1 Japan1 Japan2 Korea1)
    list(APPEND rom_trees "%resource%CMap/=${cmaps}/Adobe-${collection}")
  endforeach()
  foreach(collection CNS1 GB1 Japan1 Korea1)
    list(APPEND rom_trees "%tounicode%=${cmaps}/Adobe-${collection}/Adobe-${collection}-UCS2")
  endforeach()
  set(remaps "${CMAKE_CURRENT_BINARY_DIR}/CIDRemap")
  add_custom_command(
    OUTPUT "${remaps}.stamp"
    COMMAND mkcidremap "${cmaps}" "${remaps}"
    COMMAND "${CMAKE_COMMAND}" -E touch "${remaps}.stamp"
    DEPENDS mkcidremap
    VERBATIM)
  list(APPEND rom_files "${remaps}.stamp")
  list(APPEND rom_trees "%resource%CIDRemap/=${remaps}")
else()
  message(FATAL_ERROR "${cmaps} is missing: run scripts/setup")
endif()

set(fallback "${PROJECT_SOURCE_DIR}/data/fonts/fallback.ttf")
list(APPEND rom_files "${fallback}")
list(APPEND rom_trees "%ttfont%n019002g_V8_1.ttf=${fallback}")

add_custom_command(
  OUTPUT "${rom}"
  COMMAND mkrom "${rom}" ${rom_trees}
  DEPENDS mkrom ${rom_files}
  VERBATIM)
vexa_embed(kernel/romfs.cpp "${rom}")
