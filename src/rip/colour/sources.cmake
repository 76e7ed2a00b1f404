rip_folder(colour
  SOURCES
  TESTS
  LIBS
)
