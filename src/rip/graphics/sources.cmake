rip_folder(graphics
  SOURCES
  TESTS
  LIBS
)
