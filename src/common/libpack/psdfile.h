// The structure of PSD files: where their sections and layers lie, and their planes of samples. What a truncated file
// lacks reads as zeros. Numbers are big-endian throughout.
#pragma once

#include "controller/streams/edlstream.h"

#include <optional>
#include <string>
#include <vector>

namespace psd {

using Plane = std::vector<uint8_t>; // A plane holds row after row, scaled to 8 bits.

enum ColorMode : uint16_t { bitmap = 0, grayscale = 1, indexed = 2, rgb = 3, cmyk = 4, multichannel = 7, lab = 9 };

inline uint32_t extent(int32_t from, int32_t to) { return to > from ? uint32_t(int64_t(to) - from) : 0; }

struct Section {
    uint64_t offset = 0;
    uint64_t length = 0;
};

struct DocumentInfo {
    uint32_t width = 0, height = 0;
    uint16_t channels = 0; // The merged image has this many channels.
    uint16_t depth = 0;    // Samples have 1, 8, 16 or 32 bits; the last are floats.
    ColorMode mode = bitmap;
    Section colorModeData, resources, layers, imageData;
};

struct ChannelRecord {
    int16_t id = 0; // Colours count from 0, transparency is -1, and masks are below that.
    uint32_t length = 0;
    uint64_t offset = 0; // It is 0 when the file ends before the channel's data.
};

struct AlphaChannelInfo {
    std::string name;
    uint16_t colorSpace = 0, color[4] = {}, opacity = 0; // They tell how the channel is shown.
    uint8_t mode = 0;
};

struct ThumbnailInfo {
    uint32_t width = 0, height = 0;
    std::string jpeg; // It is empty when there is no thumbnail.
};

struct ResourceBlockSet {
    std::vector<AlphaChannelInfo> alphaChannels; // These describe the channels after the third.
    std::string iccProfile, exif, xmp;           // Each is empty when the file has none.
    ThumbnailInfo thumbnail;
    bool containsRealMergedData = true;
};

struct MaskRecord {
    int32_t top = 0, left = 0, bottom = 0, right = 0;
    uint8_t defaultColor = 0; // The mask has this value outside its rectangle.
    uint8_t density = 0;
    double feather = 0;
};

enum SectionDivider : uint32_t { plainLayer = 0, openFolder, closedFolder, endOfFolder };

struct LayerRecord {
    std::string name;
    std::u16string unicodeName;
    std::string blendMode; // It has four letters, such as "norm".
    uint8_t opacity = 0, clipping = 0;
    bool visible = false;
    SectionDivider divider = plainLayer;
    std::optional<size_t> parent; // This is the index of the enclosing folder among the layers.
    std::optional<MaskRecord> layerMask, vectorMask;
    int32_t top = 0, left = 0, bottom = 0, right = 0;
    std::vector<ChannelRecord> channels;

    uint32_t width() const { return extent(left, right); }
    uint32_t height() const { return extent(top, bottom); }
};

// Returns nothing for another kind of file, and for a large document (version 2).
std::optional<DocumentInfo> parseDocumentInfo(DIZ::IRAInputStream& file);

std::string readSection(DIZ::IRAInputStream& file, const Section& section, uint64_t limit);
ResourceBlockSet parseResourceBlocks(DIZ::IRAInputStream& file, const DocumentInfo& document);
// Returns the layers from the bottom up, as far as the file is valid.
std::vector<LayerRecord> parseLayerInfo(DIZ::IRAInputStream& file, const DocumentInfo& document);

// The plane is empty when the channel has no readable data. The plane of a mask has the mask's size.
Plane loadLayerChannel(DIZ::IRAInputStream& file, const DocumentInfo& document, const LayerRecord& layer,
                       const ChannelRecord& channel);
// Returns the first `count` planes of the merged image, or as many as it has.
std::vector<Plane> parseMergedImageData(DIZ::IRAInputStream& file, const DocumentInfo& document, uint32_t count);

} // namespace psd
