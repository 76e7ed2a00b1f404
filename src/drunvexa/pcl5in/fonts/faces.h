// The kinds of face.
#pragma once

#include "drunvexa/pcl5in/fonts/download.h"
#include "drunvexa/pcl5in/fonts/font.h"

#include <functional>

namespace DrunVexa {
class IDrunVexa;
}

namespace DrunVexa::pcl5 {

// Returns the scalable faces in the order in which selection prefers them, then Line Printer. Each is opened at its
// first use.
std::vector<FacePtr> createInternalFaces(const shared_ptr<IDrunVexa>& root, eCourier courier);

// These create a face from a downloaded font header. They throw if the header is malformed or of an unknown format.
FacePtr createSoftFace(const shared_ptr<IDrunVexa>& root, const CDownload& header);
FacePtr createBitmapFace(const shared_ptr<IDrunVexa>& root, const CDownload& header);
FacePtr createIntellifontFace(const shared_ptr<IDrunVexa>& root, const CDownload& header);
FacePtr createTrueTypeFace(const shared_ptr<IDrunVexa>& root, const CDownload& header);

// Holds the fields that all font headers have.
struct SoftFontHeader {
    enum eFormat : uint8_t {
        bitmap = 0,
        intellifontBound = 10,
        intellifontUnbound = 11,
        trueType = 15,
        universal = 16,
        bitmapWithResolution = 20,
    };
    static constexpr uint8_t trueTypeScaling = 1, bitmapScaling = 254;

    explicit SoftFontHeader(const CDownload& header);
    // Only the formats with segments, TrueType and universal, have a scaling technology. Their variety must be 0.
    uint8_t getScalingTechnology() const;
    void forEachSegment(const std::function<void(uint16_t id, const CDownload& data)>& visit) const;

    CDownload bytes;
    eFormat format;
    uint8_t fontType;
    uint16_t pitch;    // The pitch is in quarter dots or design units.
    Pcl5FaceInfo info; // It holds what these fields tell.
};

// Returns the character that a code of a bound face stands for. Without a built-in symbol set of that value it is the
// code itself.
char32_t getTextOfCode(int32_t symbolSet, uint16_t code);

} // namespace DrunVexa::pcl5
