rip_folder(shading
  SOURCES
  TESTS
  LIBS
)
