// Reading PNG files, and the rows of large interlaced ones. Only this folder's sources include this header.
#pragma once

#include "controller/edlerror.h"
#include "controller/streams/edlstream.h"

#include <exception>
#include <memory>
#include <png.h>
#include <vector>

namespace DIZ {

// The exception passes through libpng's own functions, which hold nothing that png_destroy_... doesn't free.
[[noreturn]] inline void pngError(png_structp, png_const_charp text) { throwError(errCorruptPNG, text); }
inline void pngWarning(png_structp, png_const_charp) {}

struct PNGReadState {
    png_structp png = png_create_read_struct(PNG_LIBPNG_VER_STRING, this, pngError, noteChecksum);
    png_infop info = png ? png_create_info_struct(png) : nullptr;
    bool hasWrongChecksum = false; // of what has been read, and nobody has been told yet

    PNGReadState() = default;
    PNGReadState(const PNGReadState&) = delete;
    PNGReadState& operator=(const PNGReadState&) = delete;
    ~PNGReadState() { png_destroy_read_struct(&png, &info, nullptr); }

    // The stream has to live as long as this.
    void readInfo(IInputStream& stream);
    // Has the rows delivered with 8 bits, without a palette.
    void expandToBytes();
    // Whoever delivers rows calls this after each: libpng compares the checksum of a chunk when it leaves it.
    void tellChecksum();

private:
    static void noteChecksum(png_structp png, png_const_charp warning);
};

// Tells of an image of which only the coarse passes could be read.
void reportCoarsePNG();

// Delivers the rows of an interlaced file from the top, expanded to bytes. Each of the seven passes has a reader of its
// own that stands in that pass, so that no more than a row of each is in memory. The data of a pass are decoded again
// by the readers of those behind it, which doubles the work, as each pass is about as large as all before it.
class CInterlacedPNG {
public:
    // Returns null if the stream can't be read several times.
    static std::unique_ptr<CInterlacedPNG> open(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream);

    // What is damaged in a later pass is filled in from those before it, and told as a loss.
    void readRow(uint8_t* row);

private:
    struct CPass {
        shared_ptr<IInputStream> stream;
        PNGReadState state;
        std::vector<uint8_t> row; // the last that was read
        int64_t rowY = -8;        // where that row lies in the image; at first it ends above
        bool isDamaged = false;
    };

    CInterlacedPNG() = default;
    // Skips the passes before it.
    void start(CPass& pass, int number);
    void refuseIf(bool lacksMost) const;
    template<class Read> void attemptRead(CPass& pass, Read&& read);

    std::vector<std::unique_ptr<CPass>> m_passes;
    uint32_t m_width = 0, m_height = 0, m_y = 0;
    size_t m_pixelBytes = 0;
    uint64_t m_fileBytes = 0;    // of the pixels as the file has them, when they are inflated
    std::exception_ptr m_damage; // the first that was met
    bool m_isTold = false;
};

} // namespace DIZ
