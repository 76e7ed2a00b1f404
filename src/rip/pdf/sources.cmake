rip_folder(pdf
  SOURCES
  TESTS
  LIBS
)
