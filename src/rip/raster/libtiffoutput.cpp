// Planes as TIFF files by way of libtiff: with its compressions, predictors and large files.
#include "rip/kernel/context.h"
#include "rip/raster/backendfiles.h"

#include <cstdlib>
#include <cstring>
#include <string_view>
#include <tiffio.h>
#include <utility>

namespace rip {
namespace {

struct libtiff_options {
    // A predictor of 0 means that none was asked for, and the tag is then not set.
    uint16_t compression = COMPRESSION_NONE, predictor = 0;
    bool big = false;
};

// "libtiff=8cz:2": large files, deflate, predictor 2.
libtiff_options read_options(std::string_view text) {
    libtiff_options options;
    // Without '=' the search gives npos and the loop doesn't run, which leaves the defaults. In
    // "libtiff=8cz:2" the 8 sets `big`, the c takes the z after it as deflate, and the number
    // after the colon gives predictor 2.
    for (size_t i = text.find('='); i < text.size(); ++i) {
        if (text[i] == '8')
            options.big = true;
        // A 'c' at the very end has no letter to read and is skipped.
        if (text[i] != 'c' || i + 1 == text.size())
            continue;
        ++i;
        if (text[i] == '0')
            options.compression = COMPRESSION_NONE;
        else if (text[i] == 'p')
            options.compression = COMPRESSION_PACKBITS;
        else if (text[i] == 'l' || text[i] == 'z') {
            options.compression = text[i] == 'l' ? COMPRESSION_LZW : COMPRESSION_DEFLATE;
            // The copy into a string gives atoi its terminating zero. The number ends at the first
            // character that isn't a digit.
            if (const size_t colon = text.find(':', i); colon != std::string_view::npos)
                options.predictor = static_cast<uint16_t>(std::atoi(std::string(text.substr(colon + 1)).c_str()));
        }
    }
    return options;
}

// libtiff does the encoding and calls back into this object for its file access, so the object
// must stay at its address while `tiff` is open. The calls go start, write_rows for each band,
// then finish.
class libtiff_plane final : public file_plane {
public:
    libtiff_plane(rip_context* context, const plane_info& info, const libtiff_options& chosen)
        : file_plane(context, info), options(chosen) {}
    ~libtiff_plane() override {
        if (tiff)
            TIFFClose(tiff); // what was written gets its directory
    }

    rip_status start(const plane_info& info) {
        // The file must exist before libtiff opens it, because opening for writing already sends
        // the header through write_bytes.
        if (rip_status status = create_file(info); status != rip_status::ok)
            return status;
        TIFFOpenOptions* quiet = TIFFOpenOptionsAlloc();
        if (!quiet)
            return rip_status::VMerror;
        // A result other than 0 tells libtiff that the message is dealt with, so its global
        // handlers stay silent.
        const auto ignore = [](TIFF*, void*, const char*, const char*, va_list) { return 1; };
        TIFFOpenOptionsSetErrorHandlerExtR(quiet, ignore, nullptr);
        TIFFOpenOptionsSetWarningHandlerExtR(quiet, ignore, nullptr);
        // The name serves only for messages, since access goes through the callbacks. "w8" asks
        // for BigTIFF, whose 64-bit offsets reach beyond the 4 GB of the classic format.
        tiff = TIFFClientOpenExt(info.file_pattern.c_str(), options.big ? "w8" : "w", this, read_bytes, write_bytes,
                                 seek, close, size, nullptr, nullptr, quiet);
        // libtiff has copied the handlers by now, so the options can go whether or not the opening
        // succeeded.
        TIFFOpenOptionsFree(quiet);
        if (!tiff)
            return rip_status::ioerror;
        const int samples = channels_of(bits).channels;
        TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, width);
        TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, height);
        TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, samples);
        // `bits` is the size of a whole pixel: 32 bits in 4 channels make 8 for each sample.
        TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, bits / samples);
        TIFFSetField(tiff, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
        TIFFSetField(tiff, TIFFTAG_XRESOLUTION, static_cast<double>(info.x_resolution));
        TIFFSetField(tiff, TIFFTAG_YRESOLUTION, static_cast<double>(info.y_resolution));
        TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, tiff_photometric(info));
        if (const uint16_t opacity = EXTRASAMPLE_ASSOCALPHA; info.has_opacity)
            TIFFSetField(tiff, TIFFTAG_EXTRASAMPLES, 1, &opacity);
        // The compression must be set before the predictor, a tag that libtiff knows only once the
        // LZW or deflate codec is in place.
        TIFFSetField(tiff, TIFFTAG_COMPRESSION, options.compression);
        if (options.predictor && (options.compression == COMPRESSION_LZW || options.compression == COMPRESSION_DEFLATE))
            TIFFSetField(tiff, TIFFTAG_PREDICTOR, options.predictor);
        // The default strip size is worked out from the length of a row, so width, samples and
        // bits must be set before this.
        TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP,
                     std::min(static_cast<uint32_t>(height), TIFFDefaultStripSize(tiff, 0)));
        return rip_status::ok;
    }

    rip_status write_rows(rip_context*, const band_writer& band, int32_t y0, int32_t y1) override {
        // Rows are padded to whole bytes: 10 pixels of 1 bit take 2. The 64-bit product keeps wide
        // rows from overflowing.
        rows.resize(static_cast<size_t>((int64_t{bits} * width + 7) / 8));
        // The top row has the highest y and comes first in the file. As next_row runs on from call
        // to call, the bands must arrive from the top of the page down.
        for (int32_t y = y1 - 1; y >= y0; --y) {
            rows_to_file_order(band.row(y), band.stride, rows.data(), bits, width, 1);
            samples_to_file_order(band, rows);
            if (TIFFWriteScanline(tiff, rows.data(), next_row++, 0) < 0)
                return rip_status::ioerror;
        }
        return rip_status::ok;
    }

    rip_status finish(rip_context* context) override {
        // TIFFClose returns nothing, so the flush is what reports whether the last strip and the
        // directory were written.
        const bool written = TIFFFlush(tiff);
        // The null pointer keeps the destructor from closing the file a second time. `error` is
        // read after this, as closing may still write.
        TIFFClose(std::exchange(tiff, nullptr));
        const rip_status closed = file_plane::finish(context);
        return written && !failed(error) ? closed : rip_status::ioerror;
    }

private:
    static libtiff_plane& self(thandle_t handle) { return *static_cast<libtiff_plane*>(handle); }
    ps_file* file() const { return ps_as_file(target); }

    static tmsize_t read_bytes(thandle_t, void*, tmsize_t) { return 0; }
    static tmsize_t write_bytes(thandle_t handle, void* data, tmsize_t n) {
        libtiff_plane& plane = self(handle);
        plane.error = plane.write(data, static_cast<size_t>(n));
        // libtiff goes back to fill in offsets, and such a write must not shorten the file: after
        // 4 bytes at place 4 of 5000, the length stays 5000.
        plane.length = std::max(plane.length, ps_file_tell(plane.file()));
        // Fewer bytes than asked for is how libtiff learns of a failure.
        return failed(plane.error) ? 0 : n;
    }
    static toff_t seek(thandle_t handle, toff_t offset, int whence) {
        libtiff_plane& plane = self(handle);
        // The offset arrives unsigned. As a signed number it can also step backwards from the end
        // or from the current place.
        auto place = static_cast<int64_t>(offset);
        if (whence == SEEK_END)
            place += plane.length;
        else if (whence == SEEK_CUR)
            place += ps_file_tell(plane.file());
        return failed(ps_file_seek(plane.ctx, plane.file(), place)) ? static_cast<toff_t>(-1)
                                                                    : static_cast<toff_t>(place);
    }
    // The file itself isn't closed here; finish leaves that to file_plane::finish.
    static int close(thandle_t) { return 0; }
    static toff_t size(thandle_t handle) { return static_cast<toff_t>(self(handle).length); }

    const libtiff_options options;
    TIFF* tiff = nullptr;
    uint32_t next_row = 0; // The area that is written may begin anywhere on the page.
    int64_t length = 0;    // of the file so far
    // This is the status of the latest write, kept for finish because the callback can only hand
    // libtiff a byte count.
    rip_status error = rip_status::ok;
};

using libtiff_output = file_output<libtiff_plane, libtiff_options>;

} // namespace

rip_status libtiff_output_open(rip_context*, const char* format, const char*, std::unique_ptr<raster_output>& output) {
    // Only the text before the first ';' is read for options, or all of it if there is none.
    output = std::make_unique<libtiff_output>(read_options({format, std::strcspn(format, ";")}));
    return rip_status::ok;
}

} // namespace rip
