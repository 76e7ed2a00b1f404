rip_folder(transparency
  SOURCES
    blend.cpp
    compositor.cpp
  TESTS
    blend_test.cpp
  LIBS
)
