find_package(Freetype REQUIRED)

rip_folder(fonts
  SOURCES
    cmap.cpp
    encodings.cpp
    face.cpp
    glyphs.cpp
    installed.cpp
    outline.cpp
    type1.cpp
  TESTS
  LIBS
    Freetype::Freetype
)
