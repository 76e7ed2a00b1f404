// The sheet and how it is handled: what a job's header and its page commands choose, and the size that follows.
#pragma once

#include "drunvexa/pcl5in/basics.h"

namespace DrunVexa {
class CPageLevelMetadata;
class CPjlParser;
class IDrunVexa;
class IMediaSizeResolver;
} // namespace DrunVexa

namespace DrunVexa::pcl5 {

// The numbers count the quarter turns, counterclockwise, of the logical page on the sheet.
enum class eOrientation : int32_t { portrait = 0, landscape, reversePortrait, reverseLandscape };

constexpr bool isLandscape(eOrientation orientation) { return int32_t(orientation) % 2 == 1; }

inline constexpr int32_t pageSizeA4 = 26;
inline constexpr int32_t pageSizeCustom = 101;
// Well logs are plotted on rolls of up to fifty metres.
inline constexpr int32_t longestCustomSide = 2000 * 720; // decipoints

inline constexpr int32_t paperSourceManual = 2;
inline constexpr int32_t paperSourceAuto = 7;

struct Pcl5MediaType {
    static Pcl5MediaType fromNumber(int32_t number); // It is at least 0.
    // A name that is a number stands for that number.
    static Pcl5MediaType fromName(const CEDLString& name);
    bool operator==(const Pcl5MediaType&) const = default;

    int32_t number = 0;
    CEDLString name = "plain";
};

struct Pcl5PageSetup {
    // Returns the setup that a job with this PJL header starts with, but for the copies.
    static Pcl5PageSetup fromPjl(const CPjlParser& pjl);
    // Plotters cut their sheets from a roll, in the size that the header gives.
    void takeSheetOfRoll(const CPjlParser& pjl);
    bool operator==(const Pcl5PageSetup&) const = default;

    int32_t pageSize = pageSizeA4;
    bool isSizeChosen = false;  // Otherwise it is the default, and a plot may ask for another.
    int32_t customWidth = 3500; // decipoints
    int32_t customHeight = 7000;
    eOrientation orientation = eOrientation::portrait;

    int32_t copies = 1;
    bool duplex = false;
    bool tumble = false; // The sheet is bound at its short edge.
    Pcl5MediaType mediaType;
    int32_t paperSource = paperSourceAuto;
    int32_t outputBin = 1;
};

// These are the distances, in points, of the logical page's left and right edges from those of the sheet.
struct Pcl5Offsets {
    bool operator==(const Pcl5Offsets&) const = default;

    double portrait = 0;
    double landscape = 0;
};

// The sheet is measured upright and in points.
struct Pcl5Sheet {
    bool operator==(const Pcl5Sheet&) const = default;

    double width = 0;
    double height = 0;
    Pcl5Offsets offsets;
};

// Returns the code of the shortest sheet that has room for this length in points, or else of the longest.
int32_t findPageSizeByLength(double length, eOrientation orientation);
// A size that neither the table nor the resolver knows leaves the sheet as it is. The resolver may be null.
Pcl5Sheet selectSheet(const Pcl5PageSetup& setup, const Pcl5Sheet& current, IMediaSizeResolver* resolver);

shared_ptr<CPageLevelMetadata> buildPageMetadata(const shared_ptr<IDrunVexa>& root, const Pcl5PageSetup& setup,
                                                 const Pcl5Sheet& sheet);

} // namespace DrunVexa::pcl5
