rip_folder(displaylist
  SOURCES
  TESTS
  LIBS
)
