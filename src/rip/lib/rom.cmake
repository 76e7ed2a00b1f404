# What stands in the engine's read-only file trees, see tools/mkrom.cpp.
set(rom "${CMAKE_CURRENT_BINARY_DIR}/rom.bin")
set(lib "${CMAKE_CURRENT_SOURCE_DIR}/lib")
file(MAKE_DIRECTORY "${lib}/lib" "${lib}/resource" "${lib}/font") # git keeps no empty folders
file(GLOB_RECURSE rom_files CONFIGURE_DEPENDS "${lib}/lib/*" "${lib}/resource/*" "${lib}/font/*")

add_custom_command(
  OUTPUT "${rom}"
  COMMAND mkrom "${rom}" "%lib%=${lib}/lib" "%resource%=${lib}/resource" "%font%=${lib}/font"
  DEPENDS mkrom ${rom_files}
  VERBATIM)
vexa_embed(kernel/romfs.cpp "${rom}")
