// The page's format and its end: size, orientation, print direction and media, and the eject.
#pragma once

#include "drunvexa/pcl5in/device/pagesetup.h"
#include "drunvexa/pcl5in/handler.h"

namespace DrunVexa::pcl5 {

// Describes the device's page, as an environment remembers it. Lengths are in internal units.
struct PageFormat {
    // These two measure the logical page in print direction 0.
    int32_t getLogicalWidth() const { return (isLandscape(orientation) ? physicalLength : physicalWidth) - 2 * offset; }
    int32_t getLogicalLength() const { return isLandscape(orientation) ? physicalWidth : physicalLength; }
    bool hasLayoutOf(const PageFormat& other) const {
        return orientation == other.orientation && physicalWidth == other.physicalWidth &&
               physicalLength == other.physicalLength && offset == other.offset;
    }

    int32_t pageSize = pageSizeA4;
    bool isSizeChosen = false;
    eOrientation orientation = eOrientation::portrait;
    int32_t paperSource = paperSourceAuto;
    Pcl5MediaType mediaType;
    int32_t physicalWidth = 0; // The upright sheet has this size.
    int32_t physicalLength = 0;
    int32_t offset = 0; // The logical page's left and right edges lie so far inside the sheet's.
};

struct LineTermination {
    static constexpr int32_t lastMode = 3;
    static LineTermination fromMode(int32_t mode) { return {(mode & 1) != 0, (mode & 2) != 0}; }

    bool returnFeedsLine = false; // CR is CR LF
    bool feedsReturn = false;     // LF is CR LF, and FF is CR FF
};

// Lengths are internal units, measured in the print direction.
struct PageCtrlInfo {
    // These two measure the logical page.
    int32_t getWidth() const { return printDirection % 2 ? format.getLogicalLength() : format.getLogicalWidth(); }
    int32_t getLength() const { return printDirection % 2 ? format.getLogicalWidth() : format.getLogicalLength(); }
    // Returns the cursor's y at the logical page's bottom edge.
    int32_t getTextBottom() const { return getLength() - topMargin; }

    PageFormat format;
    int32_t printDirection = 0; // quarter turns, counterclockwise

    int32_t topMargin = 0;
    int32_t textLength = 0; // The text area reaches so far down from the top margin.
    int32_t leftMargin = 0;
    int32_t rightMargin = 0; // This counts from the left edge, too.

    int32_t vmi = unitsPerInch / 6; // line spacing
    std::optional<int32_t> hmi;     // column width; taken from the font by pcl5_get_hmi when there is none
    int32_t pclUnitSize = unitsPerInch / 300;
    bool perforationSkip = true;
    LineTermination lineTermination;
};

enum class eEject {
    ifMarked,
    always,
    formFeed, // The page is always ejected, and the cursor goes to the first line in its column.
};

// Runs the overlay and ends the page.
void pcl5_page_eject(PCL5Context& context, eEject kind);

// Returns the device's page setup, updated from the environment in force.
Pcl5PageSetup pcl5_get_page_setup(const PCL5Context& context);
// Gives an empty page this setup, and the environment what follows from it. A page with marks stays as it is.
void pcl5_set_page_device(PCL5Context& context, const Pcl5PageSetup& setup);
// Reads the device's setup back into the environment. A new size or orientation brings the default margins and picture
// frame.
void set_MPE_from_device(PCL5Context& context);
void pcl5_set_media_type(PCL5Context& context, const CEDLString& name);

// Measures the same text area in another print direction.
void pcl5_rotate_page_info(PageCtrlInfo& page, int32_t printDirection);

PCL5Handler pcl5_set_page_size;
PCL5Handler pcl5_set_page_length;
PCL5Handler pcl5_set_custom_page_width;
PCL5Handler pcl5_set_custom_page_length;
PCL5Handler pcl5_set_orientation;
PCL5Handler pcl5_select_print_direction;
PCL5Handler pcl5_set_paper_source;
PCL5Handler pcl5_set_monochrome_mode;
PCL5Handler pcl5_flush_pages;

} // namespace DrunVexa::pcl5
