rip_folder(raster
  SOURCES
  TESTS
  LIBS
)
