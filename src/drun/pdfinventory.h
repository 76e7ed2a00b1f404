// The fonts and inks that the pages of a PDF file list in their resources, whether they use them or not.
#pragma once

#include "dom/resources/domfont.h"

#include <vector>

namespace DrunVexa {

struct CPdfFontInfo {
    bool embedded = false;
    bool subset = false;
    // Of a composite font these three are its descendant's.
    DIZ::CEDLString type;
    DIZ::CEDLString fontName; // its descriptor's; empty without one
    DIZ::CEDLString name;
    // -1 for what is no object of its own.
    int32_t objectNumber = -1, generation = -1;
    int32_t descendantObjectNumber = -1, descendantGeneration = -1;
    std::vector<uint32_t> pages;            // from 0, ascending
    DIZ::shared_ptr<DIZ::IDOMFont> domFont; // null unless it was asked for and can be made
    DIZ::CEDLString encoding;               // a name, "Built-in" or "Custom"
};

struct CPdfScannedInk {
    DIZ::CEDLString name;
    std::vector<uint32_t> pages; // from 0, ascending
};

} // namespace DrunVexa
