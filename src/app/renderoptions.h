// The command line, read and checked.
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
    COutputPattern outputPattern; // of the page images; unused for PDF and none
    bool bigtiff = false;

    uint32_t xres = 150, yres = 150; // pixels per inch
    uint32_t aafactor = 1;
    bool alpha = false;
    bool overprintpreview = false; // needs a target of four colorants: one with fewer gives way to plain CMYK
    bool useoutputintent = false;
    TargetSpace targetSpace = TargetSpace::cmyk;
    std::string targetProfile; // path, for TargetSpace::profile
    DrunVexa::eOptionalContentEvent optionalContentEvent = DrunVexa::eOptionalContentView;

    uint32_t bandheight = 512; // pixel rows
    uint32_t threads = 1;

    // False, after telling on the standard error stream what was wrong, when the arguments (without the program's name)
    // can't be accepted. Throws standard exceptions for file types, output patterns and page ranges.
    bool parse(const std::vector<std::string>& arguments);

private:
    bool parseOption(const std::string& argument);
};

void printUsage(const std::string& programName);

// By the extension, whatever its case. They throw std::length_error and std::invalid_argument.
DrunVexa::eFormat inputFormatForPath(const std::string& path);
OutputType outputTypeForPath(const std::string& path);
