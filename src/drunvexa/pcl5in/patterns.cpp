/*
 * Supplies the bitmaps that fill areas and keeps those that a job downloads. The shadings and
 * cross-hatches are built once, on the first request, and shared by all callers. A download is
 * parsed from the data of its command and stored under the current area fill ID. Pattern control
 * deletes or marks single entries by that same ID, so a job has to set it before either command.
 * In the store a null bitmap means solid ink, not a missing pattern.
 */
#include "drunvexa/pcl5in/patterns.h"

#include "drunvexa/pcl5in/context.h"
#include "drunvexa/pcl5in/dispatch.h"

#include "controller/values/byteorder.h"
#include "controller/losses.h"

namespace DrunVexa::pcl5 {

namespace {

// The leftmost pixel of a row is its highest bit.
PatternBitmapPtr createBuiltIn(uint32_t width, std::initializer_list<uint16_t> rows) {
    // A row of 16 pixels is stored high byte first, so 0x0180 becomes 0x01, 0x80. For a width of 8
    // only the low byte of each value is used.
    PatternBitmap bitmap{.width = width, .height = uint32_t(rows.size()), .rows = {}};
    for (const uint16_t row : rows) {
        if (width == 16)
            bitmap.rows.push_back(uint8_t(row >> 8));
        bitmap.rows.push_back(uint8_t(row));
    }
    return std::make_shared<const PatternBitmap>(std::move(bitmap));
}

bool isAllInk(const PatternBitmap& bitmap) {
    for (uint32_t y = 0; y < bitmap.height; ++y)
        for (uint32_t x = 0; x < bitmap.width; ++x)
            if (!bitmap.getPixel(x, y))
                return false;
    // The pixels of a colour pattern are palette indexes, so one without any zero still isn't
    // plain ink and has to keep its bitmap.
    return !bitmap.colour;
}

// Returns nothing if the header describes no pattern.
std::optional<PatternBitmap> parsePattern(ByteSpan data) {
    constexpr size_t headerSize = 8, resolutionsSize = 4;
    constexpr uint8_t colourFormat = 1;
    // Rows that the data lacks are clear, so a few bytes could ask for gigabytes. This is twice what a command can
    // hold.
    constexpr size_t maxBitmapSize = 65536;
    // This reads through data, so offsets count from where data starts at the time: after the
    // first subspan, word(0) is the pair of bytes behind the header. It checks no bounds, so the
    // size has to be known before each use.
    const auto word = [&](size_t offset) -> uint32_t { return DIZ::dizReadUInt16(&data[offset], DIZ::dizBigEndian); };
    if (data.size() < headerSize)
        return std::nullopt;
    PatternBitmap bitmap;
    bitmap.colour = data[0] == colourFormat;
    bitmap.bitsPerPixel = bitmap.colour ? data[2] : 1;
    bitmap.height = word(4);
    bitmap.width = word(6);
    // The header can give up to 65535 for the height, so the product is taken in size_t. A height
    // of zero makes it zero, which is refused below.
    const size_t size = size_t{bitmap.getRowBytes()} * bitmap.height;
    if (size == 0 || size > maxBitmapSize || (bitmap.bitsPerPixel != 1 && bitmap.bitsPerPixel != 8))
        return std::nullopt;
    data = data.subspan(headerSize);
    // Only the length tells whether resolutions follow the header. The rows of 8 by 8 pixels with
    // one bit each take 8 bytes, so 20 bytes in all have resolutions and 16 have none. A
    // resolution of zero keeps the default.
    if (data.size() == resolutionsSize + size) {
        bitmap.yResolution = word(0) ? word(0) : bitmap.yResolution;
        bitmap.xResolution = word(2) ? word(2) : bitmap.xResolution;
        data = data.subspan(resolutionsSize);
    }
    bitmap.rows.assign(data.begin(), data.end());
    // Bytes behind the last row are cut off here, so the rows have exactly the computed size.
    bitmap.rows.resize(size);
    return bitmap;
}

} // namespace

PatternBitmapPtr pcl5_get_shading(int32_t percent) {
    struct Shading {
        int32_t upToPercent;
        PatternBitmapPtr bitmap;
    };
    static const Shading shadings[] = {
        {2, createBuiltIn(8, {0, 0, 0, 0x04, 0, 0, 0, 0, 0, 0, 0, 0x40, 0, 0, 0, 0})},
        {10, createBuiltIn(8, {0x00, 0x00, 0x04, 0x00, 0x00, 0x00, 0x40, 0x00})},
        {20, createBuiltIn(8, {0x00, 0x00, 0x06, 0x06, 0x00, 0x00, 0x60, 0x60})},
        {35, createBuiltIn(8, {0x40, 0x04, 0x0E, 0x0E, 0x04, 0x40, 0xE0, 0xE0})},
        {55, createBuiltIn(8, {0x44, 0x0E, 0x5F, 0x0E, 0x44, 0xE0, 0xF5, 0xE0})},
        {80, createBuiltIn(8, {0xEE, 0x1F, 0x1F, 0x1F, 0xEE, 0xF1, 0xF1, 0xF1})},
        {99, createBuiltIn(8, {0xFF, 0xBF, 0x1F, 0xBF, 0xFF, 0xFB, 0xF1, 0xFB})},
    };
    // The limits rise and include their own value, so the first that fits is taken: 0 gives the
    // first bitmap, 10 the second, 11 the third, and 100 passes them all.
    for (const Shading& shading : shadings)
        if (percent <= shading.upToPercent)
            return shading.bitmap;
    return nullptr;
}

PatternBitmapPtr pcl5_get_cross_hatch(int32_t number) {
    // The bar is the two middle pixels of 16. The diagonals wrap at the edges, as in row 0x8001,
    // so that their lines go on from tile to tile.
    constexpr uint16_t bar = 0x0180, full = 0xFFFF;
    static const PatternBitmapPtr hatches[] = {
        createBuiltIn(16, {0, 0, 0, 0, 0, 0, 0, full, full, 0, 0, 0, 0, 0, 0, 0}),
        createBuiltIn(16, {bar, bar, bar, bar, bar, bar, bar, bar, bar, bar, bar, bar, bar, bar, bar, bar}),
        createBuiltIn(16, {0x8001, 0x0003, 0x0006, 0x000C, 0x0018, 0x0030, 0x0060, 0x00C0, 0x0180, 0x0300, 0x0600,
                           0x0C00, 0x1800, 0x3000, 0x6000, 0xC000}),
        createBuiltIn(16, {0x8001, 0xC000, 0x6000, 0x3000, 0x1800, 0x0C00, 0x0600, 0x0300, 0x0180, 0x00C0, 0x0060,
                           0x0030, 0x0018, 0x000C, 0x0006, 0x0003}),
        createBuiltIn(16, {bar, bar, bar, bar, bar, bar, bar, full, full, bar, bar, bar, bar, bar, bar, bar}),
        createBuiltIn(16, {0x8001, 0xC003, 0x6006, 0x300C, 0x1818, 0x0C30, 0x0660, 0x03C0, 0x0180, 0x03C0, 0x0660,
                           0x0C30, 0x1818, 0x300C, 0x6006, 0xC003}),
    };
    return number >= 1 && number <= std::ssize(hatches) ? hatches[number - 1] : nullptr;
}

void pcl5_download_pattern(PCL5Context& context, const PCL5ParamValue& value) {
    constexpr DIZ::CLossKind lostPattern{"pattern is damaged and was left out",
                                         "patterns are damaged and were left out"};
    if (value.integer == 0)
        return;
    // The data is read before the check for colour, so its bytes are taken even if the pattern is
    // then left out without a message.
    std::optional<PatternBitmap> bitmap = parsePattern(pcl5_read_data(context, value.getLimitedMagnitude()));
    if (!bitmap) {
        DIZ::reportLoss(lostPattern);
        return;
    }
    if (bitmap->colour && !context.config.supportsColor)
        return;
    // The new entry is temporary, even where it replaces a permanent one.
    context.patterns.entries[context.mpe().print_model.areaFillId] = {
        isAllInk(*bitmap) ? nullptr : std::make_shared<const PatternBitmap>(std::move(*bitmap))};
}

void pcl5_pattern_control(PCL5Context& context, const PCL5ParamValue& value) {
    enum : int32_t { deleteAll = 0, deleteTemporary = 1, deleteOne = 2, makeTemporary = 4, makePermanent = 5 };
    std::map<int32_t, PatternStore::Entry>& entries = context.patterns.entries;
    const int32_t id = context.mpe().print_model.areaFillId;
    // The last branch looks for the ID first, because entries[id] would otherwise add an entry
    // with a null bitmap, which stands for solid ink. Unknown values change nothing.
    if (value.integer == deleteAll)
        entries.clear();
    else if (value.integer == deleteTemporary)
        context.patterns.deleteTemporary();
    else if (value.integer == deleteOne)
        entries.erase(id);
    else if ((value.integer == makeTemporary || value.integer == makePermanent) && entries.contains(id))
        entries[id].permanent = value.integer == makePermanent;
}

} // namespace DrunVexa::pcl5
