find_package(JPEG REQUIRED)
find_package(ZLIB REQUIRED)

rip_folder(images
  SOURCES
    filters/asciifilters.cpp
    filters/ccitt.cpp
    filters/ccittdecode.cpp
    filters/ccittencode.cpp
    filters/dctdecode.cpp
    filters/dctencode.cpp
    filters/filter.cpp
    filters/flate.cpp
    filters/inflate.cpp
    filters/lzw.cpp
    filters/predictor.cpp
    filters/reusablestream.cpp
    filters/rowdecoder.cpp
    filters/sources.cpp
    filters/subfile.cpp
    imagecolour.cpp
    imagejob.cpp
    imageops.cpp
  TESTS
    filters/ccitt_test.cpp
    filters/dct_test.cpp
    filters/filters_test.cpp
  LIBS
    JPEG::JPEG
    ZLIB::ZLIB
)
