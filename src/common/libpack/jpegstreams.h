// How libjpeg reads from our streams, writes to them, and tells of damage. Only this folder's sources include this
// header.
#pragma once

#include "controller/edlerror.h"
#include "controller/streams/edlstream.h"

#include <algorithm>
#include <cstdio>
#include <jpeglib.h>

namespace DIZ {

// Both errors and warnings come here; an exception passes through the library's own functions, which hold nothing that
// jpeg_destroy doesn't free.
template<int32_t code> [[noreturn]] void jpegError(j_common_ptr jpeg) {
    char text[JMSG_LENGTH_MAX];
    jpeg->err->format_message(jpeg, text);
    throwError(code, text);
}
inline void jpegMessage(j_common_ptr) {}

// Most damage is a mere warning to the library, which goes on with wrong pixels; the frame is told by a flag. A file
// that ends in the middle of its data would go on in gray. The last rows may lack a few bits in front of the end
// marker: some encoders write it so. A progressive file has all rows by then, if less sharp ones.
void jpegWarning(j_common_ptr jpeg, int level);

// The library makes samples of whatever the codes say. Call this once it has started, and blocks that no encoder could
// have written are told by the same flag.
void checkBlocks(jpeg_decompress_struct& jpeg);

struct JPEGSource : jpeg_source_mgr {
    explicit JPEGSource(IInputStream& stream) : jpeg_source_mgr(), stream(stream) {
        init_source = [](j_decompress_ptr) {};
        fill_input_buffer = [](j_decompress_ptr jpeg) {
            auto& source = static_cast<JPEGSource&>(*jpeg->src);
            int32_t count = source.stream.read(source.buffer, sizeof source.buffer);
            if (count <= 0) {
                // An end marker in place of a missing one.
                source.isCutShort = true;
                source.buffer[0] = 0xFF;
                source.buffer[1] = JPEG_EOI;
                count = 2;
            }
            source.readBytes += uint32_t(count);
            source.next_input_byte = source.buffer;
            source.bytes_in_buffer = size_t(count);
            return boolean(TRUE);
        };
        skip_input_data = [](j_decompress_ptr jpeg, long count) {
            auto& source = static_cast<JPEGSource&>(*jpeg->src);
            if (count <= 0)
                return;
            size_t buffered = std::min(size_t(count), source.bytes_in_buffer);
            source.next_input_byte += buffered;
            source.bytes_in_buffer -= buffered;
            if (size_t(count) > buffered)
                source.stream.skip(count - long(buffered));
        };
        resync_to_restart = jpeg_resync_to_restart;
        term_source = [](j_decompress_ptr) {};
    }
    IInputStream& stream;
    uint64_t readBytes = 0;
    bool isCutShort = false;
    JOCTET buffer[4096];
};

struct JPEGTarget : jpeg_destination_mgr {
    explicit JPEGTarget(IOutputStream& stream) : jpeg_destination_mgr(), stream(stream) {
        init_destination = [](j_compress_ptr jpeg) { static_cast<JPEGTarget&>(*jpeg->dest).empty(); };
        empty_output_buffer = [](j_compress_ptr jpeg) {
            auto& target = static_cast<JPEGTarget&>(*jpeg->dest);
            target.write(sizeof target.buffer);
            target.empty();
            return boolean(TRUE);
        };
        term_destination = [](j_compress_ptr jpeg) {
            auto& target = static_cast<JPEGTarget&>(*jpeg->dest);
            target.write(sizeof target.buffer - target.free_in_buffer);
        };
    }
    void empty() {
        next_output_byte = buffer;
        free_in_buffer = sizeof buffer;
    }
    void write(size_t count) {
        if (!stream.completeWrite(buffer, int32_t(count)))
            throwError(errWrite);
    }
    IOutputStream& stream;
    JOCTET buffer[16384];
};

// Each scan goes over the whole image, however few bytes it has, and encoders write some ten. The library has no limit
// of its own. The first scan of a sound file has at least a bit for each block, so a few bytes can't bring many blocks.
struct JPEGScanLimit : jpeg_progress_mgr {
    JPEGScanLimit() : jpeg_progress_mgr() {
        progress_monitor = [](j_common_ptr common) {
            constexpr int mostScans = 1000;
            constexpr uint64_t alwaysAffordable = 1 << 22, mostPerByte = 256;
            const jpeg_decompress_struct& jpeg = *reinterpret_cast<j_decompress_ptr>(common);
            const uint64_t rows =
                uint64_t(jpeg.input_scan_number) * jpeg.total_iMCU_rows + jpeg.input_iMCU_row - jpeg.total_iMCU_rows;
            const uint64_t blocks = rows * (jpeg.image_width / DCTSIZE);
            if (jpeg.input_scan_number > mostScans ||
                blocks > alwaysAffordable + mostPerByte * static_cast<const JPEGSource*>(jpeg.src)->readBytes)
                throwError(errImageDecode, "The image has too many scans");
        };
    }
};

inline constexpr int exifMarker = JPEG_APP0 + 1;
inline constexpr int profileMarker = JPEG_APP0 + 2;
inline constexpr int photoshopMarker = JPEG_APP0 + 13;

inline void keepMarkers(jpeg_decompress_struct& jpeg) {
    for (const int marker : {exifMarker, profileMarker, photoshopMarker})
        jpeg_save_markers(&jpeg, marker, 0xFFFF);
}

} // namespace DIZ
