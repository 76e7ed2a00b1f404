// The scans walk the resources of a PDF file's pages for fonts and inks. They interpret no content.
#pragma once

#include "drun/pdfaccessor.h"
#include "drun/pdfinventory.h"

namespace DrunVexa {

class IProgressMonitor;

struct CScannedFont {
    CPdfFontInfo info;
    CDrunPtr value; // This is the font's dictionary, or the reference to it.
};

// Fonts come in the order of their object numbers, followed by those that are direct objects; damaged fonts are left
// out. Inks come in the order of their names, and the end page isn't scanned. The monitor may be null.
std::vector<CScannedFont> scanFonts(CPdfObjectAccessor& accessor, uint32_t pageCount, IProgressMonitor* monitor);
std::vector<CPdfScannedInk> scanInks(CPdfObjectAccessor& accessor, uint32_t firstPage, uint32_t endPage,
                                     IProgressMonitor* monitor);

} // namespace DrunVexa
