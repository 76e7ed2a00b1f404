rip_folder(kernel
  SOURCES
    numbers.cpp
  TESTS
    numbers_test.cpp
  LIBS
)
