// Walks the resources of a PDF file's pages for fonts and inks. No content is interpreted.
#pragma once

#include "drun/pdfaccessor.h"
#include "drun/pdfinventory.h"

namespace DrunVexa {

class IProgressMonitor;

struct CScannedFont {
    CPdfFontInfo info;
    CDrunPtr value; // the font's dictionary, or the reference to it
};

// The monitor may be null. Fonts come in the order of their objects, then those that are none; damaged ones are left
// out. Inks come in the order of their names, and the end page isn't scanned.
std::vector<CScannedFont> scanFonts(CPdfObjectAccessor& accessor, uint32_t pageCount, IProgressMonitor* monitor);
std::vector<CPdfScannedInk> scanInks(CPdfObjectAccessor& accessor, uint32_t firstPage, uint32_t endPage,
                                     IProgressMonitor* monitor);

} // namespace DrunVexa
