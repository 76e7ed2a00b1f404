rip_folder(transparency
  SOURCES
  TESTS
  LIBS
)
