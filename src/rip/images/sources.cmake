rip_folder(images
  SOURCES
  TESTS
  LIBS
)
