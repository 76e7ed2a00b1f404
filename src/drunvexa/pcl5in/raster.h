// Raster graphics. An area is open from its start, or from the first row that comes without one, to the next command
// that has nothing to do with its rows. Each transfer pushes its rows through the decoder to the device.
#pragma once

#include "drunvexa/pcl5in/handler.h"
#include "drunvexa/pcl5in/rasterrows.h"

namespace DrunVexa::pcl5 {

// Holds what a job has said about the size of its next raster areas.
struct RasterSizes {
    std::optional<uint32_t> sourceWidth; // pixels; without one an area reaches the sheet's edge
    std::optional<uint32_t> sourceHeight;
    double destinationWidth = 0; // Scaled areas have this width in internal units. 0 means that none was given.
    double destinationHeight = 0;
};

struct RasterGraphicsInfo {
    uint32_t resolution = 75;
    bool alongSheetWidth = true; // Rows run across the upright sheet, whatever way the text runs.
    eCompression compression = eCompression::unencoded;
    // Rows begin here. It is a cursor x or, for rows that run down the logical page, the distance from its top.
    double leftMargin = 0;
    RasterSizes sizes;
};

struct RasterArea {
    CRasterRowDecoder decoder;
    uint32_t width;
    uint32_t height; // Further rows are dropped.
    Point rowStep;   // This leads from the start of a row to that of the next.
    // This is false if the blank rows that fill up a given height would be transparent anyway.
    bool blankRowsShow;
    // Rows of this byte are white, or black if the palette has no white.
    uint8_t whiteByte;
    // The cursor returns here if no data comes.
    std::optional<Point> cursorAtStart;
    uint32_t rows = 0;
    Bytes transfer = {};    // This is the data of the command at hand.
    bool isDamaged = false; // Some of its data make no sense, which has been told.
};

// Completes the open area, if there is one, and moves the cursor behind it.
void pcl5_end_raster_graphics(PCL5Context& context);

PCL5Handler pcl5_start_raster;
PCL5Handler pcl5_end_raster;
PCL5Handler pcl5_end_and_reset_raster;
PCL5Handler pcl5_transfer_plane;
PCL5Handler pcl5_transfer_row;
PCL5Handler pcl5_raster_y_offset;
PCL5Handler pcl5_set_compression;
PCL5Handler pcl5_set_raster_resolution;
PCL5Handler pcl5_set_presentation_mode;
PCL5Handler pcl5_set_source_width;
PCL5Handler pcl5_set_source_height;
PCL5Handler pcl5_set_destination_width;
PCL5Handler pcl5_set_destination_height;

} // namespace DrunVexa::pcl5
