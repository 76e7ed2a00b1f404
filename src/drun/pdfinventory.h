// These records describe the fonts and inks that the pages of a PDF file list in their resources, whether they use them
// or not.
#pragma once

#include "dom/resources/domfont.h"

#include <vector>

namespace DrunVexa {

struct CPdfFontInfo {
    bool embedded = false;
    bool subset = false;
    // For a composite font, the next three are those of its descendant.
    DIZ::CEDLString type;
    DIZ::CEDLString fontName; // It comes from the font descriptor, and is empty without one.
    DIZ::CEDLString name;
    // These are -1 for a direct object.
    int32_t objectNumber = -1, generation = -1;
    int32_t descendantObjectNumber = -1, descendantGeneration = -1;
    std::vector<uint32_t> pages;            // They count from 0 and ascend.
    DIZ::shared_ptr<DIZ::IDOMFont> domFont; // It is null unless it was asked for and could be made.
    DIZ::CEDLString encoding;               // It is the encoding's name, "Built-in" or "Custom".
};

struct CPdfScannedInk {
    DIZ::CEDLString name;
    std::vector<uint32_t> pages; // They count from 0 and ascend.
};

} // namespace DrunVexa
