rip_folder(fonts
  SOURCES
  TESTS
  LIBS
)
