rip_folder(raster
  SOURCES
    curve.cpp
    plainscan.cpp
    region.cpp
  TESTS
  LIBS
)
