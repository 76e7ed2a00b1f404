// PNG files through libpng. They are delivered as 8-bit gray or RGB, or as 1-bit gray where the file is that plain.
#include "common/libpack/imageframe.h"
#include "common/libpack/interlacedpng.h"
#include "common/libpack/packedrows.h"
#include "controller/losses.h"
#include "controller/values/edlbuffer.h"
#include "dom/paint/domfunction.h"
#include "dom/resources/domimage.h"
#include "platform/memory.h"

#include <cstring>
#include <cmath>
#include <cstdlib>
#include <exception>
#include <optional>
#include <span>
#include <utility>

namespace DIZ {

namespace {

// PNG counts pixels per metre where m_info has dots per inch, so reading multiplies by this and
// writing divides. Both round to the nearest whole number, so 300 dpi is written as 11811 and read
// again as 300.
constexpr double metresPerInch = 0.0254;
// Looking at the alpha means decoding the whole image into memory. From this many pixels on, alpha
// is taken as the file declares it, unless an earlier frame has left its findings in the
// properties.
constexpr uint64_t largestExamined = 7'000'000; // pixels

// A failed write leaves libpng as a C++ exception, thrown through its C frames, instead of by
// png_error.
void pngWrite(png_structp png, png_bytep data, size_t length) {
    if (!static_cast<IOutputStream*>(png_get_io_ptr(png))->completeWrite(data, int32_t(length)))
        throwError(errWrite);
}
// It has nothing to do, but it must be there: given null, libpng may fall back on its own flush,
// which takes the I/O pointer for a FILE.
void pngFlush(png_structp) {}

// The order of the members matters, since info is made from png. If either can't be made, info is
// null, so begin needs to test only that one. The destructor copes with null in both.
struct PNGWriteState {
    png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, pngError, pngWarning);
    png_infop info = png ? png_create_info_struct(png) : nullptr;
    ~PNGWriteState() { png_destroy_write_struct(&png, &info); }
};

// The image comes from calloc, so it has to go back through free and not through delete.
struct FreeBytes {
    void operator()(uint8_t* bytes) const { std::free(bytes); }
};

// Chooses a row's filter as libpng does, by the smallest sum of differences, but many bytes at a time and without
// trying what can't win: the files come out the same, in less time.
class CPNGFilterChooser {
public:
    // Takes an unfiltered row and returns what png_set_filter needs. Rows must come in order and
    // with the same length, as each one is compared with the copy kept of the one before. The
    // length must be at least one pixel, or length - pixel would wrap around.
    int choose(const uint8_t* row, size_t length, size_t pixel) {
        // Asking for all filters here has a second use: libpng makes room for the previous row
        // when writing starts, and only if the filters chosen by then need it. Later rows could
        // not turn to Up, Average or Paeth without it.
        if (m_above.empty()) {
            m_above.assign(row, row + length);
            return PNG_ALL_FILTERS; // the first row is libpng's own
        }
        const uint8_t* above = m_above.data();
        int best = PNG_FILTER_NONE;
        uint64_t least = sum(length, [row](size_t i) { return row[i]; });
        const auto attempt = [&](int filter, auto&& first, auto&& rest) {
            // A sum of 0 can't be beaten, so a row of zeros ends the search at once. Because a
            // filter must be strictly better to win, a tie goes to the one tried earlier.
            if (!least)
                return;
            // The first pixel has no left neighbour, and PNG counts the missing bytes as 0. It
            // gets a formula of its own, so the long loop over the rest needs no test for it.
            const uint64_t all = sum(pixel, first) + sum(length - pixel, rest);
            if (all < least) {
                least = all;
                best = filter;
            }
        };
        // Both pointers are one pixel ahead. With one index i, next[i] is the byte to be coded,
        // row[i] the one to its left, up[i] the one above and above[i] the one above left. In RGB,
        // next[0] is row[3].
        const uint8_t *next = row + pixel, *up = above + pixel;
        attempt(
            PNG_FILTER_SUB, [=](size_t i) { return row[i]; }, [=](size_t i) { return uint8_t(next[i] - row[i]); });
        attempt(
            PNG_FILTER_UP, [=](size_t i) { return uint8_t(row[i] - above[i]); },
            [=](size_t i) { return uint8_t(next[i] - up[i]); });
        // The shared bits plus half of the differing bits make the average, rounded down, without
        // a ninth bit: for 255 and 254 that is 254 + (1 >> 1) = 254.
        attempt(
            PNG_FILTER_AVG, [=](size_t i) { return uint8_t(row[i] - above[i] / 2); },
            [=](size_t i) { return uint8_t(next[i] - ((row[i] & up[i]) + ((row[i] ^ up[i]) >> 1))); });
        // In the first pixel the left and the upper left count as 0, so Paeth predicts the byte
        // above, just as Up does.
        attempt(
            PNG_FILTER_PAETH, [=](size_t i) { return uint8_t(row[i] - above[i]); },
            [=](size_t i) {
                // Paeth takes whichever of a, b and c is nearest to a + b - c; the distances
                // reduce to |b - c|, |a - c| and |a + b - 2c|. With a = 10, b = 20, c = 12 they
                // are 8, 2 and 6, so b is taken. Ties go to a, then to b, as the PNG standard
                // demands; another order would choose by sums that the real filter doesn't give.
                const int16_t a = row[i], b = up[i], c = above[i];
                const int16_t toB = int16_t(b - c), toA = int16_t(a - c), both = int16_t(toA + toB);
                const int16_t pa = toB < 0 ? int16_t(-toB) : toB, pb = toA < 0 ? int16_t(-toA) : toA,
                              pc = both < 0 ? int16_t(-both) : both;
                const int16_t bc = pb <= pc ? b : c, nearest = pb <= pc ? pb : pc;
                return uint8_t(next[i] - (pa <= nearest ? a : bc));
            });
        // This has to wait until all filters are tried, since they read the row above from here.
        // What is kept is the unfiltered row.
        std::memcpy(m_above.data(), row, length);
        return best;
    }

private:
    // Adds up the bytes as signed numbers, without their signs.
    template<class Byte> static uint64_t sum(size_t length, Byte&& byte) {
        uint64_t total = 0;
        for (size_t from = 0; from < length; from += 256) {
            const size_t to = std::min(length, from + 256);
            uint16_t part = 0; // 256 times 128 fits
            for (size_t i = from; i < to; ++i) {
                // A difference of 200 is the same byte as -56 and counts as 56. The largest value
                // a byte can add is 128.
                const uint8_t value = byte(i), negative = uint8_t(-value);
                part = uint16_t(part + (value < negative ? value : negative));
            }
            total += part;
        }
        return total;
    }

    std::vector<uint8_t> m_above;
};

// The constructor settles format and size from the header; rows are decoded on demand. They come
// straight from libpng, from m_image when the whole picture had to be decoded first, or from
// m_interlaced. Looking at the alpha is put off until somebody asks for its kind or for the first
// row, because it costs a full decoding.
class CPNGImageFrameReader : public CImageFrameReader {
public:
    CPNGImageFrameReader(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                         const shared_ptr<IDOMImageProperties>& properties)
        : m_factory(factory), m_stream(stream), m_properties(properties) {
        m_state.readInfo(*stream);
        png_structp png = m_state.png;
        png_infop info = m_state.info;

        // These describe the file as it is stored. They must be read before expandToBytes and
        // png_read_update_info, after which libpng may report the expanded format.
        int depth = png_get_bit_depth(png, info), colorType = png_get_color_type(png, info);
        bool interlaced = png_get_interlace_type(png, info) != PNG_INTERLACE_NONE;
        m_info.width = png_get_image_width(png, info);
        m_info.height = png_get_image_height(png, info);
        int transparentCount = 0;
        // Transparency may also lie in a tRNS chunk, for palette entries or for a single colour.
        // An image with one gets an alpha channel though its colour type has none.
        if (png_get_tRNS(png, info, nullptr, &transparentCount, nullptr) && transparentCount)
            m_info.extraChannel = eECAlpha;
        if (colorType & PNG_COLOR_MASK_ALPHA)
            m_info.extraChannel = eECAlpha;

        // Such rows can be passed on as they are, eight pixels to a byte. A palette qualifies only
        // if its indices equal the gray values.
        bool plainBits =
            depth == 1 && !interlaced && !hasExtra() &&
            (colorType == PNG_COLOR_TYPE_GRAY || (colorType == PNG_COLOR_TYPE_PALETTE && isBlackAndWhite()));
        m_info.bits = plainBits ? 1 : 8;
        if (!plainBits)
            m_state.expandToBytes();
        if (plainBits || !(colorType & PNG_COLOR_MASK_COLOR))
            m_info.space = IDOMColorSpaceDeviceGray::create(factory);
        else
            m_info.space = IDOMColorSpaceDeviceRGB::create(factory);
        m_colors = m_info.space->getNumComponents();
        readResolution();
        readProfile(factory);

        m_passes = png_set_interlace_handling(png);
        // libpng applies the requested changes to its info only here, so they must all be asked
        // for before, and the row length can be trusted only after.
        png_read_update_info(png, info);
        m_fileRowBytes = m_info.rowBytes(m_info.channels());
        // m_info sizes the buffers and libpng fills them, so a disagreement would write past their
        // end.
        if (png_get_rowbytes(png, info) != m_fileRowBytes)
            throwError(errImageDecode);
        // This follows the computation of m_fileRowBytes because it may remove the alpha from
        // m_info. For 100 RGB pixels with an alpha known to be full, libpng still gives 400 bytes
        // while the caller gets 300.
        if (hasExtra())
            recallAlpha();
        m_rowBytes = m_info.rowBytes(m_info.channels());
    }

    // The first call may decode the whole image. The rows decoded for it stay in m_image, and
    // readScanLine serves them from there.
    eExtraChannelType getExtraChannelType() override {
        if (m_alphaUnknown)
            examineAlpha();
        return m_info.extraChannel;
    }
    // Settled before the alpha was looked at: a row may turn out shorter.
    uint32_t getRowBytes() override { return m_rowBytes; }

    void readScanLine(uint8_t* buffer, uint64_t size) override {
        checkBuffer(buffer, size);
        checkRow(m_row);
        // This must come before a source of rows is chosen, as it fills m_image and may set
        // m_dropAlpha. With m_image filled, an interlaced file isn't opened a second time below.
        if (m_alphaUnknown)
            examineAlpha();
        if (m_passes > 1 && !m_image && !m_interlaced)
            openInterlaced();
        // Sound rows are delivered first, and the error is raised only when the caller gets to the
        // first missing one.
        if (m_image && m_row >= m_rowsRead)
            std::rethrow_exception(m_damage);
        // The flag is cleared as it is read, so the loss is told once and not for each row.
        if (std::exchange(m_coarse, false))
            reportCoarsePNG();
        if (!m_image && !m_dropAlpha) {
            readFileRow(buffer);
        } else {
            const uint8_t* row = m_scratch.data();
            if (m_image)
                row = m_image.get() + size_t(m_row) * m_fileRowBytes;
            else
                readFileRow(m_scratch.data());
            if (!m_dropAlpha) {
                std::memcpy(buffer, row, m_fileRowBytes);
            } else {
                // Copies the colour samples and steps over the alpha byte behind them. One byte
                // per sample is right here, since images with alpha are always expanded to 8 bits.
                for (uint32_t x = 0; x < m_info.width; ++x, row += m_colors + 1)
                    for (uint32_t i = 0; i < m_colors; ++i)
                        *buffer++ = row[i];
            }
        }
        m_state.tellChecksum();
        ++m_row;
    }

private:
    bool isBlackAndWhite() {
        png_colorp palette = nullptr;
        int count = 0;
        auto is = [](const png_color& color, int value) {
            return color.red == value && color.green == value && color.blue == value;
        };
        // Index 0 must be black and index 1 white, or the bits would show wrong as gray. With a
        // profile, the entries are no longer plain device black and white.
        return !png_get_valid(m_state.png, m_state.info, PNG_INFO_iCCP) &&
               png_get_PLTE(m_state.png, m_state.info, &palette, &count) && count == 2 && is(palette[0], 0) &&
               is(palette[1], 255);
    }
    // Without a usable pHYs chunk the resolution in m_info stays as it was. A unit other than the
    // metre gives only the shape of a pixel, not its size. Tiny values are raised to 1, so the
    // resolution never becomes 0.
    void readResolution() {
        png_uint_32 x = 0, y = 0;
        int unit = 0;
        if (!png_get_pHYs(m_state.png, m_state.info, &x, &y, &unit) || unit != PNG_RESOLUTION_METER || !x || !y)
            return;
        m_info.xResolution = std::max(std::floor(x * metresPerInch + 0.5), 1.0);
        m_info.yResolution = std::max(std::floor(y * metresPerInch + 0.5), 1.0);
    }
    void readProfile(IEDLClassFactory* factory) {
        png_charp name = nullptr;
        png_bytep profile = nullptr;
        png_uint_32 length = 0;
        int compression = 0;
        if (png_get_iCCP(m_state.png, m_state.info, &name, &compression, &profile, &length))
            m_info.space = spaceOfProfile(factory, profile, length, m_info.space);
    }

    void readFileRow(uint8_t* row) {
        if (m_interlaced)
            m_interlaced->readRow(row);
        else
            png_read_row(m_state.png, row, nullptr);
    }

    // To have the whole image in memory is the faster way.
    void openInterlaced() {
        constexpr uint64_t affordable = 64 << 20; // bytes for each frame
        // 4000 by 4000 RGB pixels make 48 million bytes and are read into memory; 6000 by 4000
        // make 72 million and go to CInterlacedPNG. If that gives nothing, the image is read into
        // memory whatever its size.
        if (uint64_t(m_info.height) * m_fileRowBytes > affordable)
            m_interlaced = CInterlacedPNG::open(m_factory, m_stream);
        if (!m_interlaced)
            readImage();
    }

    // The image is read as far as it is sound. readScanLine complains of the rows behind the damage.
    void readImage() {
        // calloc gives null when the product of its arguments overflows, so no check is needed
        // before it.
        m_image.reset(static_cast<uint8_t*>(std::calloc(m_info.height, m_fileRowBytes)));
        if (!m_image && platform::refused_for_shortage())
            throwError(errOutOfMemory);
        if (!m_image) // A small file can claim any size. That costs the picture and not the page.
            throwError(errImageDecode, "The image is too large");
        std::vector<png_bytep> rows(m_info.height);
        for (uint32_t y = 0; y < m_info.height; ++y)
            rows[y] = m_image.get() + size_t(y) * m_fileRowBytes;
        int pass = 0;
        try {
            // libpng wants all rows of one pass before the next. The count starts anew with each
            // pass, so after an error in the first pass it tells how many rows are sound.
            for (; pass < m_passes; ++pass)
                for (m_rowsRead = 0; m_rowsRead < m_info.height; ++m_rowsRead)
                    png_read_row(m_state.png, nullptr, rows[m_rowsRead]); // fills what later passes refine
        } catch (const IEDLError& error) {
            // Kept even for errors that are thrown on at once: m_image is already set by now, so a
            // later readScanLine would look here for the reason.
            m_damage = std::current_exception();
            if (error.getErrorCode() != errCorruptPNG)
                throw;
            m_coarse = pass > 0;
            if (m_coarse)
                m_rowsRead = m_info.height; // Each pass has something of all rows.
        }
    }

    // What an earlier frame of the image found out.
    void recallAlpha() {
        // Uses the findings examineAlpha left in the properties. Without them, alpha is marked for
        // examination if the image is small enough; otherwise it stays ordinary alpha.
        bool known = false;
        int32_t type = eECAlpha;
        if (m_properties && m_properties->getBool(u"image.m_bHasAlphaProperties", known) && known) {
            m_properties->getBool(u"image.m_reallyStupidAlpha", m_dropAlpha);
            m_properties->getInt(u"image.m_extraChannelType", type);
            m_info.extraChannel = m_dropAlpha ? eECNone : eExtraChannelType(type);
            // Rows that come from libpng with their alpha need a place to be stripped. After an
            // examination in this frame none is needed, as m_image holds the rows.
            if (m_dropAlpha)
                m_scratch.resize(m_fileRowBytes);
        } else {
            m_alphaUnknown = uint64_t(m_info.width) * m_info.height < largestExamined;
        }
    }
    // Alpha is often full everywhere, or nothing but a mask: both are much cheaper to draw.
    void examineAlpha() {
        m_alphaUnknown = false;
        readImage();
        // Nothing was decoded, so nothing is recorded, and the alpha stays as the header declares
        // it.
        if (m_rowsRead == 0)
            return;
        eExtraChannelType type = eECMask;
        bool opaque = true;
        uint64_t changes = 0;
        for (uint32_t y = 0; y < m_rowsRead && type == eECMask; ++y) {
            const uint8_t* alpha = m_image.get() + size_t(y) * m_fileRowBytes + m_colors;
            uint8_t previous = 0;
            for (uint32_t x = 0; x < m_info.width; ++x, alpha += m_colors + 1) {
                // Counts where the alpha switches along a row, with transparency assumed before
                // its start. A row with one opaque block in its middle has two changes.
                changes += *alpha != previous;
                previous = *alpha;
                opaque = opaque && *alpha == 255;
                // One partly transparent pixel settles that this is real alpha, and both loops
                // end. By then opaque is already false, so the result below stays eECAlpha.
                if (*alpha != 0 && *alpha != 255) {
                    type = eECAlpha;
                    break;
                }
            }
        }
        // The mask counts as fragmented when its runs are short on average. 10000 pixels with 1500
        // changes give 6 and are fragmented; with 1400 they give 7 and are not. A fully
        // transparent image has no changes, which must be tested before dividing.
        if (type == eECMask && changes && uint64_t(m_info.width) * m_info.height / changes <= 6)
            type = eECFragmentedMask;
        // This comes after the test for fragments, because an opaque image has one change in each
        // row and would pass for fragmented if it were six pixels wide or less.
        if (opaque)
            type = eECNone;
        m_dropAlpha = opaque;
        m_info.extraChannel = type;
        if (m_properties) {
            m_properties->setBool(u"image.m_reallyStupidAlpha", opaque);
            m_properties->setInt(u"image.m_extraChannelType", type);
            // recallAlpha believes the other two values only if this one is set, so it is set
            // last.
            m_properties->setBool(u"image.m_bHasAlphaProperties", true);
        }
    }

    IEDLClassFactory* m_factory;
    PNGReadState m_state;
    shared_ptr<IInputStream> m_stream;
    shared_ptr<IDOMImageProperties> m_properties;
    uint32_t m_colors;       // samples of a pixel without alpha
    uint32_t m_fileRowBytes; // as libpng gives it
    uint32_t m_rowBytes;     // as getRowBytes answers
    uint32_t m_row = 0;      // the next
    int m_passes = 1;        // more when interlaced
    bool m_alphaUnknown = false;
    bool m_dropAlpha = false;                     // it is full everywhere
    std::unique_ptr<CInterlacedPNG> m_interlaced; // if it delivers the rows
    std::unique_ptr<uint8_t, FreeBytes> m_image;
    uint32_t m_rowsRead = 0;     // of m_image
    std::exception_ptr m_damage; // why the rest of m_image is missing
    bool m_coarse = false;       // m_image lacks later passes, which nobody has been told yet
    CEDLBuffer m_scratch;
};

// Many files have profiles with a wrong length, as a line end follows them, or with another illuminant than D50. Colour
// managers don't mind, but libpng refuses them.
void mendProfileHeader(CEDLBuffer& profile) {
    constexpr uint32_t least = 132, illuminant = 68;
    constexpr uint8_t d50[] = {0, 0, 0xF6, 0xD6, 0, 1, 0, 0, 0, 0, 0xD3, 0x2D};
    const uint32_t given = profile.length();
    if (given < least)
        return;
    const uint32_t stated = png_get_uint_32(profile.data());
    // A stated length is believed only if it covers the header and is shorter than the data. With
    // 3145 bytes given and 3144 stated, the last byte is dropped; with 3145 stated as well, three
    // zeros bring it to 3148, a multiple of four.
    const uint32_t used = stated >= least && stated < given ? stated : given, padded = (used + 3) / 4 * 4;
    profile.resize(padded);
    std::fill(profile.data() + used, profile.data() + padded, uint8_t(0));
    png_save_uint_32(profile.data(), padded);
    std::ranges::copy(d50, profile.data() + illuminant);
}

// Rows come in one of two ways, which must not be mixed within an image: plain through
// writeScanLine, where libpng filters and compresses them, or already compressed through
// writePackedRows, where libpng only wraps them in chunks. begin writes the same header for both,
// and flush ends the file to suit the way taken.
class CPNGImageFrameWriter : public CImageFrameWriter, public IPackedRowsWriter {
public:
    using CImageFrameWriter::CImageFrameWriter;

    void begin() override {
        checkBegin();
        auto indexed = dynamicCast<IDOMColorSpaceIndexed>(m_info.space);
        std::vector<png_color> palette;
        if (indexed)
            palette = makePalette(*indexed);
        // makePalette and directColorType throw for what PNG can't hold. Both run before the
        // output is opened, so a refused image leaves it untouched.
        int colorType = indexed ? PNG_COLOR_TYPE_PALETTE : directColorType();
        auto space = indexed ? indexed->getUnderlyingSpace() : m_info.space;

        if (!m_state.info)
            throwError(errImageEncode, "Out of memory");
        png_structp png = m_state.png;
        png_infop info = m_state.info;
        m_output->open();
        png_set_write_fn(png, m_output.get(), pngWrite, pngFlush);
        png_set_compression_level(png, 6);
        png_set_user_limits(png, PNG_UINT_31_MAX, PNG_UINT_31_MAX); // The default is a million pixels each way.
        png_set_IHDR(png, info, m_info.width, m_info.height, m_info.bits, colorType, PNG_INTERLACE_NONE,
                     PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
        if (m_info.xResolution != 96 || m_info.yResolution != 96) {
            auto perMetre = [](double resolution) { return png_uint_32(resolution / metresPerInch + 0.5); };
            png_set_pHYs(png, info, perMetre(m_info.xResolution), perMetre(m_info.yResolution), PNG_RESOLUTION_METER);
        }
        if (indexed)
            png_set_PLTE(png, info, palette.data(), int(palette.size()));
        if (space->getColorSpaceType() == eColorSpacesRGB) {
            png_set_sRGB(png, info, PNG_sRGB_INTENT_PERCEPTUAL);
        } else if (CEDLBuffer profile = profileOfSpace(space); !profile.empty()) {
            mendProfileHeader(profile);
            // png_set_iCCP examines the profile as it is called, so the option and the mended
            // header must both come before it.
            png_set_option(png, PNG_SKIP_sRGB_CHECK_PROFILE, PNG_OPTION_ON);
            png_set_iCCP(png, info, "ICC Profile", PNG_COMPRESSION_TYPE_BASE, profile.data(), profile.length());
        }
        png_write_info(png, info);
        // libpng leaves some filters out for single rows and columns.
        m_choosesFilters = !indexed && m_info.bits == 8 && m_info.width > 1 && m_info.height > 1;
    }
    void writeScanLine(const uint8_t* buffer, uint64_t) override {
        checkWrite(buffer);
        if (m_choosesFilters)
            png_set_filter(m_state.png, PNG_FILTER_TYPE_BASE,
                           m_filters.choose(buffer, png_get_rowbytes(m_state.png, m_state.info),
                                            png_get_channels(m_state.png, m_state.info)));
        png_write_row(m_state.png, buffer);
        ++m_row;
    }
    void writePackedRows(const CPackedRows& piece) override {
        checkWrite(piece.bytes.data());
        // The zlib header goes into an IDAT chunk of its own. Readers join the contents of
        // successive IDAT chunks into one stream, so it doesn't matter where the pieces are
        // divided.
        if (m_row == 0) {
            m_joiner.emplace();
            writeChunk("IDAT", CZlibJoiner::head);
        }
        // There is no joiner if the image was begun with writeScanLine. Comparing with the rows
        // still left avoids a sum that could overflow.
        if (!m_joiner || piece.rows > m_info.height - m_row)
            throwError(errBadArguments);
        m_joiner->add(piece);
        writeChunk("IDAT", piece.bytes);
        m_row += piece.rows;
    }
    void flush() override {
        checkFlush();
        if (m_joiner) {
            // libpng hasn't seen packed rows as image data, so png_write_end would complain that
            // there are none. The end of the zlib stream and the IEND chunk are therefore written
            // by hand.
            writeChunk("IDAT", m_joiner->getTail());
            writeChunk("IEND", {});
        } else {
            png_write_end(m_state.png, m_state.info);
        }
        if (!m_output->flush())
            throwError(errWrite);
    }

private:
    void writeChunk(const char* type, std::span<const uint8_t> data) {
        png_write_chunk(m_state.png, reinterpret_cast<png_const_bytep>(type), data.data(), data.size());
    }

    int directColorType() const {
        int components = m_info.space->getNumComponents();
        switch (m_info.space->getColorSpaceType()) {
        case eColorSpaceDeviceRGB:
        case eColorSpacesRGB:
        case eColorSpaceDeviceGray:
        case eColorSpacesGray:
            break;
        case eColorSpaceICCBased:
            if (components != 1 && components != 3)
                throwError(errEncoderRange, "Only one or three component ICC colour spaces are supported for PNG");
            break;
        default:
            throwError(errEncoderRange, "Unsupported colour space for PNG output");
        }
        if (hasExtra() && m_info.bits != 8 && m_info.bits != 16)
            throwError(errEncoderRange, "Only 8 or 16 bpc supported for PNG if a mask or alpha is present");
        if (m_info.bits < 8 && components != 1)
            throwError(errEncoderRange, "< 8 bits per component invalid for PNG unless gray or paletted!");
        if (m_info.bits == 12)
            throwError(errEncoderRange, "Unsupported bit depth specified for PNG");
        // PNG's colour types are sums of flags: gray is 0, RGB 2, gray with alpha 4 and RGB with
        // alpha 6.
        return (components == 3 ? PNG_COLOR_MASK_COLOR : 0) | (hasExtra() ? PNG_COLOR_MASK_ALPHA : 0);
    }

    std::vector<png_color> makePalette(IDOMColorSpaceIndexed& space) const {
        if (hasExtra())
            throwError(errEncoderParameter);
        if (m_info.bits > 8)
            throwError(errEncoderRange, "Unsupported bit depth provided for a paletted PNG image");
        auto base = space.getUnderlyingSpace();
        eColorSpaceType type = base->getColorSpaceType();
        if (type != eColorSpaceDeviceRGB && type != eColorSpacesRGB && type != eColorSpaceICCBased)
            throwError(errEncoderRange, "Unsupported indexed space for a paletted PNG image");
        if (base->getNumComponents() != 3)
            throwError(errEncoderRange, "Only 3 component ICC spaces are supported for paletted PNG");
        auto lookup = space.getMappingFunction();
        if (lookup->getNumInputs() != 1 || lookup->getNumOutputs() != 3)
            throwError(errEncoderRange, "Indexed color space not compatible with PNG palette - unexpected number of "
                                        "inputs/outputs for indexed lookup function");
        float low = 0, high = 0;
        lookup->getDomain(0, low, high);
        if (low != 0 || high != std::floor(high))
            throwError(errBadColorSpace, "Non-integral high and low values for an indexed colour space");
        // There is an entry for each value a sample can have, so no index points outside the
        // palette. With 4 bits that makes 16 entries, and a highest index of 15 is accepted while
        // 16 is refused.
        std::vector<png_color> palette(size_t(1) << m_info.bits);
        if (high < 0 || high >= float(palette.size()))
            throwError(errBadColorSpace, "Out of range high value for indexed space");
        // Samples above the highest value have its colour, to which the function clips them.
        for (size_t i = 0; i < palette.size(); ++i) {
            float index = float(i), color[3];
            lookup->evaluate(&index, color);
            // Values are rounded down, but one that was a byte before stays that byte.
            auto byte = [](float value) { return png_byte(std::clamp(value * 255 + 0.001f, 0.0f, 255.0f)); };
            palette[i] = {byte(color[0]), byte(color[1]), byte(color[2])};
        }
        return palette;
    }

    PNGWriteState m_state;
    CPNGFilterChooser m_filters;
    bool m_choosesFilters = false;
    std::optional<CZlibJoiner> m_joiner; // when the rows come packed
};

} // namespace

shared_ptr<IImageDecoder> createPNGImageDecoder(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                                const shared_ptr<IDOMImageProperties>& properties) {
    // Each frame gets its own reader, but all share the properties, through which the first tells
    // the later ones about the alpha. The factory is held as a bare pointer and must outlive the
    // decoder.
    return new CRCObjectSingle<CStreamImageDecoder>(
        factory, stream, [factory, properties](const shared_ptr<IInputStream>& source) {
            return shared_ptr<IImageFrame>(new CRCObjectSingle<CPNGImageFrameReader>(factory, source, properties));
        });
}

shared_ptr<IImageEncoder> createPNGImageEncoder(const shared_ptr<IOutputStream>& stream) {
    return new CRCObjectSingle<CStreamImageEncoder>(
        [stream] { return shared_ptr<IImageFrameWriter>(new CRCObjectSingle<CPNGImageFrameWriter>(stream)); });
}

} // namespace DIZ
