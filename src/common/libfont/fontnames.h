// The names that a font is asked for by, read without loading the font.
#pragma once

#include "controller/text/edlstring.h"

#include <vector>

struct FT_FaceRec_;

namespace DIZ {

struct CFontNames {
    CEDLString postScriptName, fullName;
};

// Throws errFontProcessing if the face has no names.
CFontNames readFontNames(FT_FaceRec_* face);

// Returns an entry for each font of the file, up to the first that can't be read or has no names. Only the tables that
// hold the names are touched, so this is fit for looking through all fonts of a machine.
std::vector<CFontNames> readFontNames(const CEDLString& path);

} // namespace DIZ
