// TIFF files through libtiff: one directory as a frame.
#include "common/libpack/imageframe.h"
#include "common/libpack/tifffile.h"
#include "controller/attempt.h"
#include "controller/losses.h"
#include "controller/values/byteorder.h"
#include "controller/values/edlbuffer.h"
#include "dom/paint/domdevicen.h"

#include <algorithm>
#include <cstring>
#include <cstdio>
#include <vector>

namespace DIZ {

namespace {

// Decodes one directory of a TIFF file row by row and delivers interleaved samples of 1, 8 or 16
// bits. The constructor reads the tags, refuses layouts it can't deliver and settles how rows are
// read. readScanLine has readFile decode the row m_row from a strip or from tiles. Then deliver
// unpacks, inverts, looks up palette colours or joins planes, unless the file's rows have the
// wanted form already. Skipping and recovery move m_row by whole strips, and a row of tiles counts
// as a strip there.
class CTIFFImageFrameReader : public CImageFrameReader {
public:
    // The order matters: setUpSpace needs the counts that setUpSamples finds, and setUpTiles needs
    // m_planar to know how many rows of tiles to keep.
    CTIFFImageFrameReader(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream, uint16_t directory,
                          bool extraChannelsAllowed)
        : m_factory(factory), m_stream(stream), m_extraChannelsAllowed(extraChannelsAllowed) {
        openFile(stream, directory);
        TIFF* tiff = m_files[0]->get();
        uint16_t planarConfiguration = 0, photometric = 0;
        if (!TIFFGetFieldDefaulted(tiff, TIFFTAG_IMAGEWIDTH, &m_info.width) ||
            !TIFFGetFieldDefaulted(tiff, TIFFTAG_IMAGELENGTH, &m_info.height) || !m_info.width || !m_info.height)
            throwError(errImageDecode, "Failed to get TIFF width and height!");
        // Zero turns off skipping by strips and recovery. Without the tag, libtiff gives the
        // largest 32-bit number, which makes the image a single strip.
        if (!TIFFGetFieldDefaulted(tiff, TIFFTAG_ROWSPERSTRIP, &m_rowsPerStrip))
            m_rowsPerStrip = 0;
        if (!TIFFGetFieldDefaulted(tiff, TIFFTAG_PLANARCONFIG, &planarConfiguration) ||
            !TIFFGetFieldDefaulted(tiff, TIFFTAG_SAMPLESPERPIXEL, &m_samples) ||
            !TIFFGetFieldDefaulted(tiff, TIFFTAG_BITSPERSAMPLE, &m_fileBits) ||
            !TIFFGetFieldDefaulted(tiff, TIFFTAG_PHOTOMETRIC, &photometric))
            throwError(errImageDecode, "Could not get basic Tiff parameter tags!");
        if (planarConfiguration != PLANARCONFIG_CONTIG && planarConfiguration != PLANARCONFIG_SEPARATE)
            throwError(errImageDecode, "Invalid planar configuration!");
        readResolution(tiff);
        setUpSamples(tiff, photometric);
        setUpSpace(tiff, photometric);

        m_planar = planarConfiguration == PLANARCONFIG_SEPARATE && m_samples > 1;
        m_rowBytes = m_info.rowBytes(m_palette ? 3 : m_samples);
        int64_t fileRow = TIFFScanlineSize64(tiff);
        // Rows are rounded up to whole bytes: 11 gray pixels of 4 bits give (44 + 7) / 8 = 6.
        // Where libtiff counts otherwise, deliver wouldn't know the layout, and the rows might not
        // fit the buffers.
        int64_t expected = (int64_t(m_planar ? 1 : m_samples) * m_fileBits * m_info.width + 7) / 8;
        if (fileRow != expected)
            throwError(errImageDecode, "Unsupported TIFF image format.");
        if (TIFFIsTiled(tiff))
            setUpTiles(tiff, uint64_t(fileRow));
        // Such rows go straight to the caller's buffer. Those of 16 bits can't, because libtiff
        // gives them in the machine's byte order, and big endian is delivered.
        m_direct = !m_invert && !m_palette && !m_planar && m_fileBits == m_info.bits && m_fileBits != 16;
        if (!m_direct)
            m_fileRow.resize(uint32_t(fileRow));
        // Each plane is decoded from its own start to its own end.
        for (uint16_t plane = 1; m_planar && plane < m_samples; ++plane) {
            // A single handle that changed planes at each row would have to begin a strip again
            // each time. A clone gives each further plane its own reading position.
            const auto input = cloneInputStream(stream, factory);
            if (!input)
                throwError(errImageDecode, "The planes of the image can't be read side by side");
            input->open();
            openFile(input, directory);
        }
    }

    uint32_t getRowBytes() override { return m_rowBytes; }
    // m_row moves on only at the end. After an exception it still names the row that failed, and
    // skipDamagedRows counts from there.
    void readScanLine(uint8_t* buffer, uint64_t size) override {
        checkBuffer(buffer, size);
        checkRow(m_row);
        if (m_direct) {
            readFile(0, buffer);
        } else {
            for (uint16_t plane = 0; plane < (m_planar ? m_samples : 1); ++plane) {
                readFile(plane, m_fileRow.data());
                deliver(plane, buffer);
            }
        }
        // The file's a and b are signed. -128 lies below the space's range, and mustn't come round as 127.
        if (m_info.space->getColorSpaceType() == eColorSpaceLAB) {
            // This comes after deliver, so a and b are the second and third byte of a pixel in
            // planar files, too. 0 becomes 127, 127 becomes 254, and both -127 and -128 become 0.
            for (uint32_t i = 0; i < m_info.width * m_samples; i += m_samples) {
                for (uint8_t* value : {buffer + i + 1, buffer + i + 2})
                    *value = uint8_t(std::max<int>(int8_t(*value), -127) + 127);
            }
        }
        ++m_row;
    }
    // Strips that are skipped as a whole aren't decoded.
    void skipScanLines(uint32_t count) override {
        if (count > m_info.height - m_row)
            throwError(errImageDecode, "Attempted to skip beyond the end of an image");
        // With strips of 16 rows, a skip of 40 from row 5 aims at row 45. m_row jumps to 45 - 13 =
        // 32, where a strip begins, and the other 13 rows are left to the base class. If the
        // target is in the current strip, max keeps m_row from going back.
        uint32_t target = m_row + count;
        if (m_rowsPerStrip)
            m_row = std::max(m_row, target - target % m_rowsPerStrip);
        IImageFrame::skipScanLines(target - m_row);
    }
    bool isRandomAccess() override { return m_rowsPerStrip && m_rowsPerStrip < m_info.height; }
    // Each strip is compressed by itself.
    uint32_t skipDamagedRows() override {
        constexpr int mostLostStrips = 1000; // Where so many are missing, the file has ended.
        std::vector<uint8_t> row(m_rowBytes);
        for (int lost = 0; lost < mostLostStrips && isRandomAccess(); ++lost) {
            // From row 20 with strips of 16 rows, rest is 16 - 4 = 12, and row 32 is tried next.
            // If that fails, m_row stays at the start of the strip, and rest is a whole strip.
            const uint32_t rest = m_rowsPerStrip - m_row % m_rowsPerStrip;
            if (m_info.height - m_row <= rest)
                break;
            const uint32_t first = m_row += rest;
            // The trial read has moved m_row on, so it is set back, and the caller gets this row,
            // too.
            if (attempt([&] { readScanLine(row.data(), row.size()); }))
                return m_row = first;
        }
        return m_row = m_info.height;
    }

private:
    // libtiff keeps the address of the CTIFFFile, so each one sits behind a pointer and stays in
    // place when the vector grows. A stream that holds no TIFF has a null handle and ends in an
    // exception, as a missing directory does.
    void openFile(const shared_ptr<IInputStream>& stream, uint16_t directory) {
        m_files.push_back(std::make_unique<CTIFFFile>(stream));
        const CTIFFFile& file = *m_files.back();
        file.check(file.get() && TIFFSetDirectory(file.get(), directory));
    }
    void setUpTiles(TIFF* tiff, uint64_t fileRow) {
        const int64_t tile = TIFFTileSize64(tiff);
        if (!TIFFGetField(tiff, TIFFTAG_TILEWIDTH, &m_tileWidth) ||
            !TIFFGetField(tiff, TIFFTAG_TILELENGTH, &m_tileHeight) || !m_tileWidth || !m_tileHeight || tile <= 0)
            throwError(errImageDecode, "Could not get the size of the TIFF tiles!");
        const uint64_t planes = m_planar ? m_samples : 1;
        // Tiles have some hundred thousand pixels, and a row of them is as wide as the image.
        constexpr uint64_t mostBytes = uint64_t(1) << 29;
        // This bounds the rows of tiles that readTiles keeps, one for each plane. Dividing avoids
        // a product that could overflow. With 3 planes and tiles 256 rows high, a file row may
        // have 536870912 / 3 / 256 = 699050 bytes.
        if (uint64_t(tile) > mostBytes || fileRow > mostBytes / planes / std::min(m_tileHeight, m_info.height))
            throwError(errImageDecode, "TIFF tiles are too large");
        m_rowsPerStrip = m_tileHeight;
        m_tile.resize(uint32_t(tile));
        m_tileRows.resize(planes);
    }
    // Decodes the row m_row of one plane. Damage that libtiff merely warns of doesn't stop the
    // reading: the row is kept, and the loss is reported.
    void readFile(uint16_t plane, uint8_t* row) {
        if (m_tileWidth)
            readTiles(plane, row);
        else
            m_files[plane]->check(TIFFReadScanline(m_files[plane]->get(), row, m_row, plane) >= 0);
        if (const char* damage = m_files[plane]->takeDamage())
            reportLoss({damage, nullptr});
    }

    // Decodes all tiles that the row crosses, unless the row before it has done so.
    void readTiles(uint16_t plane, uint8_t* row) {
        TIFF* tiff = m_files[plane]->get();
        CTileRow& tiles = m_tileRows[plane];
        const auto rowBytes = size_t(TIFFScanlineSize64(tiff)), tileRowBytes = size_t(TIFFTileRowSize64(tiff));
        // In an image of 100 rows with tiles 64 high, row 70 gives top 64 and 36 rows to keep.
        // What the last tiles hold below the image is dropped.
        const uint32_t top = m_row - m_row % m_tileHeight;
        if (tiles.bytes.size() == 0 || tiles.top != top) {
            const uint32_t rows = std::min(m_tileHeight, m_info.height - top);
            tiles.bytes.resize(uint32_t(rowBytes * rows));
            uint64_t x = 0;
            // Here at is the tile's left edge in bytes and x the same edge in pixels. An 8-bit
            // gray row of 300 pixels with tiles of 128 takes those at 0, 128 and 256, and the last
            // copy is cut to 44 bytes.
            for (size_t at = 0; at < rowBytes; at += tileRowBytes, x += m_tileWidth) {
                m_files[plane]->check(TIFFReadTile(tiff, m_tile.data(), uint32_t(x), top, 0, plane) >= 0);
                for (size_t y = 0; y < rows; ++y)
                    std::memcpy(tiles.bytes.data() + y * rowBytes + at, m_tile.data() + y * tileRowBytes,
                                std::min(tileRowBytes, rowBytes - at));
            }
            tiles.top = top;
        }
        std::memcpy(row, tiles.bytes.data() + (m_row - top) * rowBytes, rowBytes);
    }

    // Leaves m_info as it was when a value is missing, zero, negative or not a number. The form
    // !(x > 0) is there for the last case, which x <= 0 would let through.
    void readResolution(TIFF* tiff) {
        float x = 0, y = 0;
        uint16_t unit = RESUNIT_INCH;
        if (!TIFFGetFieldDefaulted(tiff, TIFFTAG_XRESOLUTION, &x) ||
            !TIFFGetFieldDefaulted(tiff, TIFFTAG_YRESOLUTION, &y) || !(x > 0) || !(y > 0))
            return;
        TIFFGetFieldDefaulted(tiff, TIFFTAG_RESOLUTIONUNIT, &unit);
        // 100 dots per centimetre become 254 per inch. Files that name no unit are treated as if
        // they counted in inches.
        double inch = unit == RESUNIT_CENTIMETER ? 2.54 : 1;
        m_info.xResolution = x * inch;
        m_info.yResolution = y * inch;
    }

    // What each pixel consists of: m_colors samples and perhaps alpha.
    void setUpSamples(TIFF* tiff, uint16_t photometric) {
        switch (photometric) {
        case PHOTOMETRIC_MINISWHITE:
        case PHOTOMETRIC_MINISBLACK:
        case PHOTOMETRIC_PALETTE:
            m_baseColors = 1;
            break;
        case PHOTOMETRIC_RGB:
        case PHOTOMETRIC_CIELAB:
            m_baseColors = 3;
            break;
        case PHOTOMETRIC_SEPARATED:
            m_baseColors = 4;
            break;
        default:
            throwError(errImageDecode, "Unsupported TIFF image format.");
        }
        uint16_t extraCount = 0;
        const uint16_t* extras = nullptr;
        TIFFGetFieldDefaulted(tiff, TIFFTAG_EXTRASAMPLES, &extraCount, &extras);
        m_colors = m_baseColors;
        // Unspecified extras count as further colours, and alpha may only come last. RGB with one
        // unspecified extra and associated alpha gives 4 colours and premultiplied alpha, so the
        // check below wants 5 samples.
        for (uint16_t i = 0; i < extraCount; ++i) {
            if (extras[i] == EXTRASAMPLE_UNSPECIFIED)
                ++m_colors;
            else if (i + 1 < extraCount)
                throwError(errImageDecode, "Alpha channel is not the last sample in a separated TIFF");
            else
                m_info.extraChannel = extras[i] == EXTRASAMPLE_ASSOCALPHA ? eECPremultipliedAlpha : eECAlpha;
        }
        if (photometric == PHOTOMETRIC_PALETTE && extraCount)
            throwError(errImageDecode, "Extra samples on a paletted image? Invalid!");
        if (!m_extraChannelsAllowed && m_colors != m_baseColors)
            throwError(errImageDecode, "Multi-channel TIFF found when blocked");
        if (m_samples != m_colors + uint32_t(hasExtra()))
            throwError(errImageDecode, "Tiff with bad number of samples per pixel");

        bool gray = m_baseColors == 1, lab = photometric == PHOTOMETRIC_CIELAB;
        m_palette = photometric == PHOTOMETRIC_PALETTE;
        m_invert = photometric == PHOTOMETRIC_MINISWHITE;
        // A palette has one base colour and so counts as gray here: its indexes may have 1, 4 or 8
        // bits.
        bool known = m_fileBits == 8 || (m_fileBits == 16 && !m_palette && !lab) ||
                     ((m_fileBits == 1 || m_fileBits == 4) && gray);
        if (!known)
            throwError(errImageDecode, "Invalid bits per component for a TIFF image");
        m_info.bits = uint8_t(m_fileBits == 4 || m_palette ? 8 : m_fileBits);
        if (m_palette) {
            if (!TIFFGetField(tiff, TIFFTAG_COLORMAP, &m_maps[0], &m_maps[1], &m_maps[2]))
                throwError(errImageDecode, "Could not get the TIFF color map!");
            // Some old writers fill the map with values of 8 bits.
            const auto is8Bit = [this](const uint16_t* map) {
                return std::all_of(map, map + (size_t(1) << m_fileBits), [](uint16_t value) { return value < 256; });
            };
            // Maps with 16-bit values are divided by 257, since 65535 / 257 = 255. One value above
            // 255 in any of the three maps is enough to decide for that.
            m_mapUnit = std::ranges::all_of(m_maps, is8Bit) ? 1 : 257;
        }
    }

    // Starts with a default space for the number of colours and then prefers an embedded profile.
    // Lab files keep the default, whose range goes with the shift in readScanLine.
    void setUpSpace(TIFF* tiff, uint16_t photometric) {
        if (photometric == PHOTOMETRIC_CIELAB)
            m_info.space = IDOMColorSpaceLAB::create(m_factory, 0.950489f, 1, 1.08884f, 0, 0, 0, -127, 127, -127, 127);
        else
            m_info.space = createDeviceSpace(m_factory, m_palette ? 3 : m_baseColors);

        auto base = m_info.space;
        if (m_colors > m_baseColors)
            m_info.space = spaceWithExtraColors(base);
        uint32_t profileLength = 0;
        void* profile = nullptr;
        if (photometric == PHOTOMETRIC_CIELAB || !TIFFGetField(tiff, TIFFTAG_ICCPROFILE, &profileLength, &profile))
            return;
        // The profile describes all colours, or only those that the format knows.
        auto fromProfile = spaceOfProfile(m_factory, profile, profileLength, m_info.space);
        // Getting the same space back means that the profile wasn't used for all the channels. It
        // is tried again for the base colours alone, and the further channels are added to the
        // result.
        if (fromProfile == m_info.space && m_colors > m_baseColors) {
            base = spaceOfProfile(m_factory, profile, profileLength, base);
            fromProfile = spaceWithExtraColors(base);
        }
        m_info.space = fromProfile;
    }

    // The file doesn't say what the further channels look like: each gets one of three colours.
    shared_ptr<IDOMColorSpace> spaceWithExtraColors(const shared_ptr<IDOMColorSpace>& base) const {
        static constexpr struct {
            const char* names[4];
            float extraColors[3][4];
        } looks[] = {
            {{"Gray"}, {{0.5588f}, {0.59f}, {0.21f}}},
            {{"Red", "Green", "Blue"}, {{1, 0.42f, 0.1f}, {0, 1, 0}, {0.16f, 0.09f, 0.99f}}},
            {{"Cyan", "Magenta", "Yellow", "Black"}, {{0, 0.58f, 0.9f, 0}, {1, 0, 1, 0}, {0.84f, 0.91f, 0.01f, 0}}},
        };
        const auto& look = looks[m_baseColors / 2]; // There are 1, 3 or 4 base colours.
        if (m_colors > IDOMColorSpaceDeviceN::maxColorants)
            throwError(errImageDecode, "Too many channels in a TIFF image");
        CEDLVector<IDOMColorSpaceDeviceN::CColorantInfo> colorants(m_colors);
        // A base colour is 1 in its own component. The others take the three looks in turn and are
        // named by number: in an RGB file with 7 colours, "4", "5" and "6" get one each, and "7"
        // gets the first again.
        for (uint32_t i = 0; i < m_colors; ++i) {
            colorants[i].components.resize(m_baseColors);
            if (i < m_baseColors) {
                colorants[i].name = look.names[i];
                colorants[i].components[i] = 1;
            } else {
                colorants[i].name = std::to_string(i + 1);
                std::copy_n(look.extraColors[(i - m_baseColors) % 3], m_baseColors, colorants[i].components.begin());
            }
        }
        return IDOMColorSpaceDeviceN::createFromColorantInfo(m_factory, colorants, base);
    }

    // The row in m_fileRow: all samples, or those of one plane.
    void deliver(uint16_t plane, uint8_t* out) const {
        const uint8_t* in = m_fileRow.data();
        if (m_palette) {
            // Indexes are packed from the high bits down. With 4 bits, pixel 3 starts at bit 12,
            // so it is in byte 1, and the shift is 8 - 4 - 4 = 0.
            uint32_t mask = (1u << m_fileBits) - 1;
            for (uint32_t i = 0; i < m_info.width; ++i) {
                uint32_t bit = i * m_fileBits;
                uint32_t index = in[bit / 8] >> (8 - m_fileBits - bit % 8) & mask;
                for (const uint16_t* map : m_maps)
                    *out++ = uint8_t(map[index] / m_mapUnit);
            }
        } else if (m_info.bits == 1) {
            if (m_planar)
                throwError(errImageDecode, "Internal Error: Unexpected bit depth for planar image");
            // Alpha isn't inverted.
            const uint8_t colorBits = hasExtra() ? 0xAA : 0xFF;
            // 0xAA is 10101010 in binary. Where a colour bit and an alpha bit alternate, it flips
            // just the colours: 11000110 becomes 01101100.
            const uint8_t mask = m_invert ? colorBits : 0;
            for (uint32_t i = 0; i < m_rowBytes; ++i)
                out[i] = in[i] ^ mask;
        } else {
            // The samples of a plane are spread over the pixels: with 8 bits, plane 1 of an RGB
            // file goes to the bytes 1, 4, 7 and so on. Interleaved rows are passed as plane 0 and
            // go out without gaps.
            uint32_t step = m_planar ? m_samples : 1, count = m_info.width * (m_planar ? 1 : m_samples);
            // For a planar row this is above 0 only if the plane holds a colour. With gray and
            // alpha, plane 0 gives 1 and can be flipped, while plane 1 gives 0 and can't. Without
            // min, the unsigned difference could wrap.
            uint32_t colors = m_planar ? m_colors - std::min<uint32_t>(plane, m_colors) : m_colors;
            uint32_t period = m_planar ? 1 : m_samples; // samples to the next pixel
            uint32_t inPixel = 0;
            for (uint32_t i = 0, to = plane; i < count; ++i, to += step) {
                uint32_t flip = m_invert && inPixel < colors ? 0xFFFF : 0;
                if (++inPixel == period)
                    inPixel = 0;
                if (m_fileBits == 16) {
                    uint16_t value;
                    std::memcpy(&value, in + 2 * size_t(i), 2);
                    dizWriteUInt16(out + 2 * size_t(to), uint16_t(value ^ flip), dizBigEndian);
                } else {
                    // The first of two samples is in the high half of the byte. Multiplying by 17
                    // stretches 0 to 15 over 0 to 255, so 10 becomes 170.
                    uint32_t value = m_fileBits == 8 ? in[i] : (in[i / 2] >> (4 - i % 2 * 4) & 15) * 17;
                    out[to] = uint8_t(value ^ flip);
                }
            }
        }
    }

    IEDLClassFactory* m_factory;
    shared_ptr<IInputStream> m_stream;
    const bool m_extraChannelsAllowed;
    std::vector<std::unique_ptr<CTIFFFile>> m_files; // one, or one for each plane
    uint32_t m_rowsPerStrip = 0;
    uint32_t m_rowBytes;
    uint32_t m_row = 0; // the next
    uint16_t m_fileBits = 0;
    uint16_t m_samples = 0;    // of each pixel
    uint32_t m_colors = 0;     // without alpha
    uint32_t m_baseColors = 0; // without the further channels
    bool m_planar = false;
    bool m_invert = false;
    bool m_palette = false;
    bool m_direct = false; // the file's rows are what is delivered
    // These point into memory of the handle in m_files[0], so that handle must stay open and keep
    // its directory while rows are read.
    const uint16_t* m_maps[3] = {};
    uint16_t m_mapUnit = 257; // in m_maps, for a step of 8-bit colour
    CEDLBuffer m_fileRow;

    // The rest is for files that have tiles in place of strips. In others the width is 0.
    struct CTileRow {
        uint32_t top = 0; // the first row of pixels
        CEDLBuffer bytes;
    };
    uint32_t m_tileWidth = 0, m_tileHeight = 0;
    CEDLBuffer m_tile;
    std::vector<CTileRow> m_tileRows; // one, or one for each plane
};

} // namespace

shared_ptr<IImageDecoder> createTIFFImageDecoder(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                                 uint16_t directory, bool extraChannelsAllowed) {
    // The lambda copies what it uses, so it can run after this function has returned. The factory
    // is held as a bare pointer and has to live that long.
    return new CRCObjectSingle<CStreamImageDecoder>(factory, stream, [=](const shared_ptr<IInputStream>& source) {
        return shared_ptr<IImageFrame>(
            new CRCObjectSingle<CTIFFImageFrameReader>(factory, source, directory, extraChannelsAllowed));
    });
}

} // namespace DIZ
