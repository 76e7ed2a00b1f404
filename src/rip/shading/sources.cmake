rip_folder(shading
  SOURCES
    calculator.cpp
    function.cpp
  TESTS
  LIBS
)
