rip_folder(colour
  SOURCES planes.cpp
  TESTS planes_test.cpp
  LIBS
)
