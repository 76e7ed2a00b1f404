find_package(PkgConfig REQUIRED)
pkg_check_modules(LCMS2 REQUIRED IMPORTED_TARGET GLOBAL lcms2)

rip_folder(colour
  SOURCES
    blend.cpp
    cie.cpp
    cms.cpp
    cmssetup.cpp
    colour.cpp
    colourgrid.cpp
    colourmanager.cpp
    colourops.cpp
    halftone.cpp
    imagecolour.cpp
    inkmixture.cpp
    keptprocedures.cpp
    overprint.cpp
    overprintops.cpp
    planes.cpp
    procedures.cpp
    profiles.cpp
    profilespace.cpp
    sampleconverter.cpp
    screens.cpp
    transfer.cpp
    transferops.cpp
    values.cpp
  TESTS
    colourgrid_test.cpp
    planes_test.cpp
    profiles_test.cpp
    screens_test.cpp
  LIBS
    PkgConfig::LCMS2
)
