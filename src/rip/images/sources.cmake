find_package(JPEG REQUIRED)
find_package(ZLIB REQUIRED)
find_package(PkgConfig REQUIRED)
pkg_check_modules(ISAL REQUIRED IMPORTED_TARGET GLOBAL libisal)

rip_folder(images
  SOURCES
    downsample.cpp
    filters/asciifilters.cpp
    filters/ccitt.cpp
    filters/ccittdecode.cpp
    filters/ccittencode.cpp
    filters/dctdecode.cpp
    filters/dctencode.cpp
    filters/flate.cpp
    filters/jbig2.cpp
    filters/jbig2decode.cpp
    filters/jbig2regions.cpp
    filters/jpeghuffman.cpp
    filters/jpegidct.cpp
    filters/jpx.cpp
    filters/jpxblocks.cpp
    filters/jpxboxes.cpp
    filters/jpxdecode.cpp
    filters/jpxpackets.cpp
    filters/jpxtile.cpp
    filters/lzw.cpp
    filters/predictor.cpp
    filters/registry.cpp
    filters/reusablestream.cpp
    filters/rowdecoder.cpp
    filters/tiffdecode.cpp
    imagejob.cpp
    imageops.cpp
    interpolate.cpp
    maskpairing.cpp
    merge.cpp
    mergegroups.cpp
    mergespool.cpp
    resamplestage.cpp
    stages.cpp
  TESTS
    downsample_test.cpp
    filters/ccitt_test.cpp
    filters/dct_test.cpp
    filters/filters_test.cpp
    filters/jbig2_test.cpp
    filters/jpx_test.cpp
  LIBS
    JPEG::JPEG
    PkgConfig::ISAL
    ZLIB::ZLIB
)
