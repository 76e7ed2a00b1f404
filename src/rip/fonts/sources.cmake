find_package(Freetype REQUIRED)

rip_folder(fonts
  SOURCES
    cmap.cpp
    decode.cpp
    definefont.cpp
    encodings.cpp
    face.cpp
    fontops.cpp
    fontsets.cpp
    glyphs.cpp
    installed.cpp
    outline.cpp
    showops.cpp
    type1.cpp
  TESTS
  LIBS
    Freetype::Freetype
)
