rip_folder(shading
  SOURCES
    patterndevice.cpp
    shadingrecord.cpp
  TESTS
  LIBS
)
