rip_folder(pdf
  SOURCES
    objects.cpp
  TESTS
  LIBS
)
