find_package(ZLIB REQUIRED)

rip_folder(images
  SOURCES
    filters/asciifilters.cpp
    filters/filter.cpp
    filters/flate.cpp
    filters/inflate.cpp
    filters/lzw.cpp
    filters/predictor.cpp
    filters/reusablestream.cpp
    filters/sources.cpp
    filters/subfile.cpp
    imagecolour.cpp
    imagejob.cpp
    imageops.cpp
  TESTS
    filters/filters_test.cpp
  LIBS
    ZLIB::ZLIB
)
