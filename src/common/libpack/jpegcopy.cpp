// Gives JPEG data a header of our own, so that they needn't be compressed again.
#include "common/libpack/imageframe.h"
#include "common/libpack/jpegmarkers.h"
#include "controller/streams/edlstream.h"
#include "controller/values/edlbuffer.h"

#include <algorithm>
#include <cmath>
#include <string>

namespace DIZ {

namespace {

constexpr uint8_t startOfImage = 0xD8, startOfScan = 0xDA, comment = 0xFE;
constexpr uint8_t jfif = 0xE0, exif = 0xE1, profilePart = 0xE2, adobe = 0xEE, lastApplication = 0xEF;
constexpr uint8_t baselineFrame = 0xC0, extendedFrame = 0xC1, progressiveFrame = 0xC2;

struct CJPEGSegment {
    uint8_t marker = 0;
    CEDLBuffer content; // It starts behind the length.

    // Returns false at the end, and where no segment follows.
    bool read(IInputStream& data) {
        uint8_t bytes[2] = {};
        if (!data.completeRead(bytes, 1) || bytes[0] != 0xFF)
            return false;
        // Extra 0xFF bytes may fill the space before a marker; the first other byte is the marker
        // itself.
        do {
            if (!data.completeRead(&marker, 1))
                return false;
        } while (marker == 0xFF);
        if (!data.completeRead(bytes, 2))
            return false;
        // The length has its high byte first and counts its own two bytes, so 2 means empty
        // content and less is invalid.
        const uint32_t length = uint32_t(bytes[0]) << 8 | bytes[1];
        if (length < 2)
            return false;
        content.resize(length - 2);
        return length == 2 || data.completeRead(content.data(), int32_t(length - 2));
    }
    void write(IOutputStream& file) const {
        // The content may have at most 65533 bytes, or the length wouldn't fit in its two bytes.
        const uint32_t length = content.length() + 2;
        const uint8_t head[] = {0xFF, marker, uint8_t(length >> 8), uint8_t(length)};
        if (!file.completeWrite(head, sizeof head) ||
            (!content.empty() && !file.completeWrite(content.data(), int32_t(content.length()))))
            throwError(errWrite);
    }
};

void writeJPEGHeader(IOutputStream& file, const shared_ptr<IDOMColorSpace>& space, double xResolution,
                     double yResolution) {
    constexpr uint8_t start[] = {0xFF, startOfImage};
    if (!file.completeWrite(start, sizeof start))
        throwError(errWrite);
    // The density fields hold whole numbers of 16 bits, so the resolution is rounded and kept
    // within 1 to 65535.
    const auto x = uint16_t(std::clamp(std::lround(xResolution), 1L, 65535L));
    const auto y = uint16_t(std::clamp(std::lround(yResolution), 1L, 65535L));
    const uint8_t density[] = {'J',        'F', 'I', 'F', 0, 1, 1, 1, uint8_t(x >> 8), uint8_t(x), uint8_t(y >> 8),
                               uint8_t(y), 0,   0};
    CJPEGSegment{jfif, CEDLBuffer(density, sizeof density)}.write(file);
    // What rounding or clamping changed is stated exactly in an Exif segment: 299.5 becomes 300
    // above, so the segment follows.
    if (x != xResolution || y != yResolution)
        CJPEGSegment{exif, writeExifResolution(xResolution, yResolution)}.write(file);

    // A segment's length can't exceed 65535, of which 2 bytes are the length and 14 the signature
    // with the part's number and the count. A profile of 100000 bytes thus gives parts of 65519
    // and 34481, and an empty one gives none.
    constexpr uint32_t mostInPart = 65519;
    const CEDLBuffer profile = profileOfSpace(space);
    const uint32_t parts = (profile.length() + mostInPart - 1) / mostInPart;
    for (uint32_t i = 0; i < parts; ++i) {
        // The explicit count keeps the zero byte that ends the signature.
        std::string part("ICC_PROFILE\0", 12);
        part += char(i + 1);
        part += char(parts);
        const uint32_t offset = i * mostInPart;
        part.append(reinterpret_cast<const char*>(profile.data()) + offset,
                    std::min(profile.length() - offset, mostInPart));
        CJPEGSegment{profilePart, CEDLBuffer(part.data(), uint32_t(part.size()))}.write(file);
    }
}

// Gray is the only colour of one component. Of three, readers of a JFIF file expect YCbCr.
bool fitsJFIF(const CJPEGSegment& frame) {
    constexpr size_t fixedBytes = 6, bytesOfComponent = 3;
    const uint8_t* const bytes = frame.content.data();
    if (frame.content.size() < fixedBytes || bytes[0] != 8)
        return false;
    // The component count must be read before the size of the whole frame header can be checked;
    // three components need 6 + 9 = 15 bytes.
    const size_t components = bytes[5];
    if (frame.content.size() < fixedBytes + components * bytesOfComponent)
        return false;
    // The first byte of a component's entry is its identifier. The letters R, G and B mark data
    // that were stored without conversion to YCbCr.
    const auto name = [bytes](size_t i) { return bytes[fixedBytes + i * bytesOfComponent]; };
    return components == 1 || (components == 3 && !(name(0) == 'R' && name(1) == 'G' && name(2) == 'B'));
}

} // namespace

// Returns false if the data can't be used under the new header. By then the header and some
// segments may already be in the file, so the caller can't keep what was written.
bool copyJPEGData(const shared_ptr<IInputStream>& data, const shared_ptr<IOutputStream>& file,
                  const shared_ptr<IDOMColorSpace>& space, double xResolution, double yResolution) {
    data->open();
    uint8_t start[2] = {};
    if (!data->completeRead(start, 2) || start[0] != 0xFF || start[1] != startOfImage)
        return false;
    writeJPEGHeader(*file, space, xResolution, yResolution);
    bool fits = false;
    CJPEGSegment segment;
    do {
        if (!segment.read(*data))
            return false;
        constexpr size_t transformOffset = 11;
        // The Adobe segment is dropped below, and without it a reader would take the colours for
        // YCbCr. Data with another transform are therefore refused, unless the space has a single
        // component.
        if (segment.marker == adobe && segment.content.size() > transformOffset &&
            segment.content.data()[transformOffset] != 1 && space->getNumComponents() != 1)
            return false;
        // Other kinds of frame leave fits false, and so do data whose scan comes before a frame.
        if (segment.marker == baselineFrame || segment.marker == extendedFrame || segment.marker == progressiveFrame)
            fits = fitsJFIF(segment);
        // Application segments and comments are left out, as an old density or profile would
        // contradict the new header. Tables, frame and scan headers are kept in their order.
        if ((segment.marker < jfif || segment.marker > lastApplication) && segment.marker != comment)
            segment.write(*file);
    } while (segment.marker != startOfScan);
    char buffer[16384];
    // Behind the first scan header come compressed data, which aren't divided into segments with
    // lengths. The rest, later scans included, is therefore copied unchanged up to the end of the
    // stream.
    while (const int32_t count = fits ? data->read(buffer, sizeof buffer) : 0)
        if (count < 0 || !file->completeWrite(buffer, count))
            throwError(count < 0 ? errIO : errWrite);
    return fits;
}

} // namespace DIZ
