find_package(ICU REQUIRED COMPONENTS uc)
find_package(OpenSSL REQUIRED COMPONENTS Crypto)

rip_folder(pdf
  SOURCES
    annotations.cpp
    colours.cpp
    colourspaces.cpp
    content.cpp
    document.cpp
    fonts.cpp
    gstateops.cpp
    images.cpp
    jobs.cpp
    marked.cpp
    markup.cpp
    objects.cpp
    pages.cpp
    paint.cpp
    plaintext.cpp
    prepare.cpp
    repair.cpp
    resources.cpp
    security.cpp
    securityhandler.cpp
    show.cpp
    streams.cpp
    textops.cpp
    transparency.cpp
    xobjects.cpp
    xref.cpp
  TESTS
  LIBS
    ICU::uc
    OpenSSL::Crypto
)
