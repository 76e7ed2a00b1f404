rip_folder(shading
  SOURCES
    shadingrecord.cpp
  TESTS
  LIBS
)
