rip_folder(functions
  SOURCES
    calculator.cpp
    function.cpp
  TESTS
    function_test.cpp
)
