// The sheet that a PCL XL page is printed on: its size, its sides, where it comes from and where it goes.
#pragma once

#include "drunvexa/pagelevelmetadata.h"

#include <optional>

namespace DrunVexa {

class CPjlParser;

// Media sizes are in 1/96 inch.
struct CPxlMediaSize {
    bool operator==(const CPxlMediaSize&) const = default;

    double width, height;
};

enum class ePxlOrientation { portrait, landscape, reversePortrait, reverseLandscape };

struct CPxlMediaSettings {
    bool operator==(const CPxlMediaSettings&) const = default;

    CPxlMediaSize size{210 / 25.4 * 96, 297 / 25.4 * 96}; // This is the size of the upright sheet.
    ePxlOrientation orientation = ePxlOrientation::portrait;
    int32_t copies = 1;

    bool duplex = false;
    bool jobBindsShortEdge = false;
    // Says whether the page, as it is read, is bound at its side and not at its top. While it is unset, the job's
    // binding holds.
    std::optional<bool> verticalBinding;
    std::optional<bool> forcedBackSide; // While it is unset, the page takes whichever side comes next.

    uint8_t mediaSource = 0; // 0 stands for the printer's default, as it does for the next field.
    uint8_t mediaDestination = 0;
    CEDLString mediaType;

    bool isLandscape() const {
        return orientation == ePxlOrientation::landscape || orientation == ePxlOrientation::reverseLandscape;
    }
    CPxlMediaSize getPageSize() const { return isLandscape() ? CPxlMediaSize{size.height, size.width} : size; }
};

std::optional<CPxlMediaSize> mediaSizeForCode(int64_t code);
std::optional<CPxlMediaSize> mediaSizeForName(const CEDLString& lowerCaseName);

CPxlMediaSettings readJobMediaSettings(const CPjlParser& pjl);
shared_ptr<CPageLevelMetadata> buildPageMetadata(const shared_ptr<IDrunVexa>& root, const CPxlMediaSettings& media);

} // namespace DrunVexa
