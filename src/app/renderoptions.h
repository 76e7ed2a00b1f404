// The command line is read and checked here.
#pragma once

#include "app/outputpattern.h"
#include "app/pageranges.h"

#include "dom/nodes/contentdetails.h"
#include "drunvexa/format.h"

#include <cstdint>
#include <string>
#include <vector>

enum class OutputType { pdf, tiff, png, jpeg, none };
enum class TargetSpace { gray, rgb, cmyk, profile };

struct CRenderOptions {
    std::string programName;

    std::string sourcePath;
    DrunVexa::eFormat inputFormat = DrunVexa::eFormatPDF;
    std::vector<CPageRange> pageRanges;

    std::string outputPath;
    OutputType outputType = OutputType::none;
    COutputPattern outputPattern; // It names the page images, so PDF and "none" don't use it.
    bool bigtiff = false;

    uint32_t xres = 150, yres = 150; // They are in pixels per inch.
    uint32_t aafactor = 1;
    bool alpha = false;
    // The preview needs a target of four colorants; any other target is replaced by DeviceCMYK.
    bool overprintpreview = false;
    bool useoutputintent = false;
    TargetSpace targetSpace = TargetSpace::cmyk;
    std::string targetProfile; // This is the path of the profile, for TargetSpace::profile.
    DrunVexa::eOptionalContentEvent optionalContentEvent = DrunVexa::eOptionalContentView;

    uint32_t bandheight = 512; // It counts rows of pixels.
    uint32_t threads = 1;

    // Takes the arguments without the program's name. When they can't be accepted, it says why on the standard error
    // stream and returns false. Bad file types, output patterns and page ranges throw standard exceptions.
    bool parse(const std::vector<std::string>& arguments);

private:
    // Returns why the option is refused, or an empty string.
    std::string readOption(const std::string& argument);
};

void printUsage(const std::string& programName);

// These go by the path's extension, whatever its case. They throw std::length_error or std::invalid_argument.
DrunVexa::eFormat inputFormatForPath(const std::string& path);
OutputType outputTypeForPath(const std::string& path);
