// HD Photo (JPEG XR) images, through jxrlib: whole in memory, then turned upright and brought to our samples row by
// row. Damaged data can crash the library, so it decodes them in a copy of the process.
#include "common/libpack/imageframe.h"

#include "controller/hostservices.h"
#include "controller/losses.h"
#include "controller/messages/abortscope.h"
#include "controller/values/byteorder.h"
#include "controller/values/edlbuffer.h"
#include "dom/resources/domiccprofile.h"
#include "platform/process.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <exception>

#include <JXRGlue.h>
#undef min // macros of its own
#undef max

namespace DIZ {

namespace {

// The file as the library wants it. What a cut file lacks reads as zeros: the library reads ahead. Only a piece of it
// is in memory until the pixels are wanted, for most frames are opened just to learn what the image is.
class CWMPStream : public WMPStream {
public:
    // The length is set before the directory is reduced because read depends on it. The callbacks
    // come last: reduceDirectory calls read directly, so its errors leave the constructor as
    // ordinary exceptions.
    explicit CWMPStream(const shared_ptr<IRAInputStream>& source) : WMPStream(), m_source(source) {
        const int64_t length = source->getLength();
        if (length < 0 || length > INT32_MAX)
            throwError(errImageDecode, "The image's stream can't be read");
        m_length = uint32_t(length);
        reduceDirectory();
        // The stream is a member of the frame reader, so the library must not free it.
        Close = [](WMPStream**) -> ERR { return WMP_errSuccess; };
        EOS = [](WMPStream* me) -> Bool { return self(me).m_position >= self(me).m_length; };
        Read = [](WMPStream* me, void* buffer, size_t count) -> ERR {
            try {
                self(me).read(static_cast<uint8_t*>(buffer), count);
                return WMP_errSuccess;
            } catch (...) { // The library is written in C.
                // An exception must not pass through C code, so it is kept here, and throwFailure
                // throws it once the library has returned.
                self(me).m_failure = std::current_exception();
                return WMP_errFileIO;
            }
        };
        Write = [](WMPStream*, const void*, size_t) -> ERR { return WMP_errNotYetImplemented; };
        SetPos = [](WMPStream* me, size_t position) -> ERR {
            // Any position is accepted, even one past the end; reading there gives zeros.
            self(me).m_position = position;
            return WMP_errSuccess;
        };
        GetPos = [](WMPStream* me, size_t* position) -> ERR {
            *position = self(me).m_position;
            return WMP_errSuccess;
        };
    }

    // Less than the file claims, once it was loaded and turned out to be cut.
    uint32_t length() const { return m_length; }
    // The library only knows that reading failed.
    void throwFailure() {
        // The exchange clears the failure, so it is thrown once.
        if (m_failure)
            std::rethrow_exception(std::exchange(m_failure, nullptr));
    }

    // Until unload, reading needs no more than memory, so that another process can do it.
    void loadWhole() {
        // With the piece starting at 0 and m_length cut to what was really there, each position
        // below m_length lies in memory and read has no cause to call load.
        load(0, m_length);
        m_length = m_piece.length();
    }
    // An empty piece contains no position, so the next read loads one again.
    void unload() { m_piece.resize(0); }

private:
    static CWMPStream& self(WMPStream* me) { return *static_cast<CWMPStream*>(me); }

    // Copies what the current piece holds, loads the next one when needed, and fills the rest with
    // zeros. With a length of 100, reading 16 bytes at 90 gives 10 bytes and 6 zeros.
    void read(uint8_t* buffer, size_t count) {
        constexpr uint32_t pieceLength = 1 << 14;
        while (count && m_position < m_length) {
            if (m_position < m_start || m_position - m_start >= m_piece.length())
                load(uint32_t(m_position), std::min(pieceLength, m_length - uint32_t(m_position)));
            // The source ended before its stated length. Without this the loop would load forever.
            if (m_piece.empty())
                break;
            const size_t from = m_position - m_start, there = std::min(count, m_piece.length() - from);
            std::copy_n(m_piece.data() + from, there, buffer);
            buffer += there;
            count -= there;
            m_position += there;
        }
        std::fill_n(buffer, count, uint8_t(0));
        // The position moves past the end as if the zeros had been in the file, which makes EOS
        // answer true.
        m_position += count;
    }

    void load(uint32_t start, uint32_t length) {
        m_piece.resize(length);
        m_start = start;
        if (!m_source->seek(start))
            throwError(errImageDecode, "The image's stream can't be read");
        // The piece shrinks to the bytes that arrived, so its length tells how much of it is real.
        m_piece.resize(IInputStream::readFully(m_source, m_piece.data(), length));
        // Lays the reduced directory over the part of the piece it shares. If a directory of 158
        // bytes starts at 16300 and the piece covers 0 to 16383, 84 bytes go in now and the others
        // with the next piece. While m_directory is still empty, nothing overlaps.
        const uint64_t first = std::max<uint64_t>(m_start, m_directoryStart),
                       end = std::min(uint64_t{m_start} + m_piece.length(),
                                      uint64_t{m_directoryStart} + m_directory.length());
        if (first < end)
            std::copy_n(m_directory.data() + (first - m_directoryStart), end - first,
                        m_piece.data() + (first - m_start));
    }

    // Keeps those entries of the file's directory that tell how to decode the image. The library ends the process when
    // it finds others damaged.
    void reduceDirectory() {
        constexpr uint32_t countSize = 2, entrySize = 12;
        constexpr uint16_t needed[] = {WMP_tagPixelFormat,    WMP_tagTransformation,   WMP_tagImageWidth,
                                       WMP_tagImageHeight,    WMP_tagWidthResolution,  WMP_tagHeightResolution,
                                       WMP_tagImageOffset,    WMP_tagImageByteCount,   WMP_tagAlphaOffset,
                                       WMP_tagAlphaByteCount, WMP_tagImageDataDiscard, WMP_tagAlphaDataDiscard,
                                       WMP_tagIccProfile};
        uint8_t header[8];
        read(header, sizeof header);
        const uint32_t start = dizReadUInt32(header + 4, dizLittleEndian);
        // The sum is made in 64 bits because a start near the top of 32 bits would wrap around and
        // pass.
        if (start < sizeof header || uint64_t{start} + countSize > m_length)
            throwError(errImageDecode, "The image is no HD Photo image");
        m_position = start;
        uint8_t countBytes[countSize];
        read(countBytes, countSize);
        // The count in the file is limited to the entries that fit: with a length of 1000 and a
        // start of 900, (1000 - 900 - 2) / 12 allows 8.
        const uint32_t count =
            std::min<uint32_t>(dizReadUInt16(countBytes, dizLittleEndian), (m_length - start - countSize) / entrySize);
        CEDLBuffer directory(countSize + count * entrySize);
        uint8_t* const entries = directory.data() + countSize;
        read(entries, size_t{count} * entrySize);
        uint16_t kept = 0;
        // Packs the kept entries towards the front. Writing never gets ahead of reading, so no
        // entry is overwritten before it was looked at, and their order stays.
        for (const uint8_t* entry = entries; entry != entries + size_t{count} * entrySize; entry += entrySize) {
            const uint16_t tag = dizReadUInt16(entry, dizLittleEndian);
            // The value of an entry lies at its offset 8. An orientation outside the library's
            // enumeration makes the entry disappear, as if the file had none.
            const bool isSound = tag != WMP_tagTransformation || dizReadUInt32(entry + 8, dizLittleEndian) < O_MAX;
            if (isSound && std::ranges::count(needed, tag))
                std::memmove(entries + entrySize * kept++, entry, entrySize);
        }
        // Only the count and the entries change. The directory keeps its place and size, so the
        // file offsets in the kept entries still hold.
        dizWriteUInt16(directory.data(), kept, dizLittleEndian);
        m_directory.swap(directory);
        m_directoryStart = start;
        m_position = 0;
        // The piece in memory was loaded before there was a reduced directory, so it must go, or
        // the library would still read the old entries.
        unload();
    }

    const shared_ptr<IRAInputStream> m_source;
    uint32_t m_length = 0;
    size_t m_position = 0;
    CEDLBuffer m_piece; // of the file, with the reduced directory in its place
    uint32_t m_start = 0;
    CEDLBuffer m_directory;
    uint32_t m_directoryStart = 0;
    std::exception_ptr m_failure;
};

struct DecoderRelease {
    // The library wants the address of the pointer, and that of the parameter will do.
    void operator()(PKImageDecode* decoder) const { decoder->Release(&decoder); }
};

// A half has a sign, 5 bits of exponent and 10 of fraction: 0x3C00 has exponent 15 and fraction 0,
// so it gives 1024 * 2^-10 = 1. Exponent 0 lacks the implied leading bit, and NaN becomes 0.
float halfToFloat(uint16_t half) {
    const int exponent = half >> 10 & 31, fraction = half & 1023;
    float value;
    if (exponent == 0)
        value = std::ldexp(float(fraction), -24);
    else if (exponent == 31)
        value = fraction ? 0 : INFINITY;
    else
        value = std::ldexp(float(fraction | 1024), exponent - 25);
    return half & 0x8000 ? -value : value;
}

// The comparison also sends NaN to 0, and infinity ends at 65535. A value of 0.5 gives 32768.
uint16_t fromFloat(float value) { return value > 0 ? uint16_t(std::min(value * 65535, 65535.0f) + 0.5f) : 0; }

uint16_t fromFixed(int32_t value, int fractionBits) {
    // The product needs 64 bits. With 13 fraction bits 8192 is white, so 4096 gives 32767;
    // negative values end at 0.
    return uint16_t(std::clamp<int64_t>(int64_t(value) * 65535 >> fractionBits, 0, 65535));
}

// Samples that go beyond black and white are linear, but the gray space isn't.
uint16_t toGraySample(uint16_t linear) {
    // This is the sRGB curve: straight near black, a power above. A linear value of 0.5 comes out
    // as about 0.735.
    const double value = linear / 65535.0;
    const double encoded = value <= 0.0031308 ? value * 12.92 : 1.055 * std::pow(value, 1 / 2.4) - 0.055;
    return uint16_t(std::lround(encoded * 65535));
}

template<class T> T load(const uint8_t* bytes) {
    T value;
    // A copy works at any address, whereas reading through a cast pointer would need aligned
    // samples.
    std::memcpy(&value, bytes, sizeof value);
    return value;
}

// Opening reads just enough to describe the image. The first readScanLine decodes all pixels into
// shared memory, and each call then gathers one upright row from them.
class CWMPImageFrameReader : public CImageFrameReader {
public:
    CWMPImageFrameReader(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream)
        : m_stream(openRandomAccess(factory, stream)) {
        PKImageDecode* decoder = nullptr;
        if (Failed(PKImageDecode_Create_WMP(&decoder)) || !decoder)
            throwError(errImageDecode);
        // Taken over at once, so that the errors thrown below still release the decoder.
        m_decoder.reset(decoder);
        PKPixelInfo format{};
        // Points into the decoder, whose format is known after Initialize; the lookup therefore
        // has to come second in the condition below.
        format.pGUIDPixFmt = &decoder->guidPixFormat;
        if (Failed(decoder->Initialize(decoder, &m_stream)) || Failed(PixelFormatLookup(&format, LOOKUP_FORWARD))) {
            // A failure of our own stream explains more than the library's error code, so it goes
            // first.
            m_stream.throwFailure();
            throwError(errImageDecode, "The image is no HD Photo image");
        }
        m_format = format.cfColorFormat;
        m_depth = format.bdBitDepth;
        m_unitBits = format.cbitUnit;
        m_isBGR = format.grBit & PK_pixfmtBGR;
        m_blackIs1 = decoder->WMP.wmiSCP.bBlackWhite;
        if (decoder->WMP.bHasAlpha || (format.grBit & PK_pixfmtHasAlpha)) {
            // Mode 2 asks the library for the colours together with the alpha, mode 0 for the
            // colours alone.
            decoder->WMP.wmiSCP.uAlphaMode = 2;
            m_info.extraChannel = format.grBit & PK_pixfmtPreMul ? eECPremultipliedAlpha : eECAlpha;
        } else {
            decoder->WMP.wmiSCP.uAlphaMode = 0;
        }
        // Turning is ours: the library can't turn what it decodes piecewise.
        m_orientation = decoder->WMP.fOrientationFromContainer ? decoder->WMP.oOrientationFromContainer
                                                               : decoder->WMP.wmiI.oOrientation;
        m_storedWidth = decoder->uWidth;
        m_storedHeight = decoder->uHeight;
        // From O_RCW on, the orientations include a quarter turn, so an image stored as 4000 by
        // 3000 is shown as 3000 by 4000.
        const bool turned = m_orientation >= O_RCW;
        m_info.width = turned ? m_storedHeight : m_storedWidth;
        m_info.height = turned ? m_storedWidth : m_storedHeight;
        m_info.xResolution = double(decoder->fResX);
        m_info.yResolution = double(decoder->fResY);
        // findSpace and unitHolds rely on the format and depth set above, and unitHolds on these
        // bits and the space's channels as well.
        m_info.bits = bitsOfDepth();
        m_info.space = findSpace(factory, uint32_t(format.cChannel));
        m_colors = m_info.space->getNumComponents();
        if (!m_colors)
            throwError(errBadColorSpace, "Invalid number of components in HDPhoto color space");
        // convert reads all channels of a pixel without checking, so they must fit into the
        // pixel's unit.
        if (!unitHolds(m_info.channels()))
            throwError(errImageDecode, "The image's pixels are too small for its colours");
    }

    void readScanLine(uint8_t* buffer, uint64_t size) override {
        checkBuffer(buffer, size);
        checkRow(m_nextRow);
        // If decoding throws, m_pixels stays null and the row isn't counted, so another call would
        // decode again.
        if (!m_pixels.get()) {
            decode();
            const auto& place = m_decoder->WMP.wmiDEMisc;
            // After decode the stream's length is the real one, so this notices a cut file. Its
            // missing data were read as zeros, hence a loss is reported instead of an error. It
            // happens once, with the first row.
            if (uint64_t{place.uImageOffset} + place.uImageByteCount > m_stream.length())
                reportLoss({"An HD Photo image is damaged; parts of it are wrong", nullptr});
        }
        if (m_unitBits == 1)
            copyBits(buffer);
        else
            for (uint32_t x = 0; x < m_info.width; ++x)
                buffer = convert(m_pixels.get() + storedPlace(x, m_unitBits / 8), buffer);
        if (++m_nextRow == m_info.height) // Frames may be kept long after that.
            m_pixels = platform::shared_memory();
    }

private:
    // The depth of the rows handed out: packed samples of 5 or 6 bits widen to 8, those of 10 bits
    // to 16, and samples of 32 bits narrow to 16.
    uint8_t bitsOfDepth() const {
        switch (m_depth) {
        case BD_1:
        case BD_1alt:
            return 1;
        case BD_8:
        case BD_5:
        case BD_565:
            return 8;
        case BD_16:
        case BD_16S:
        case BD_16F:
        case BD_32:
        case BD_32S:
        case BD_32F:
        case BD_10:
            return 16;
        default:
            unsupported("Unsupported depth for HDPhoto!");
        }
    }
    [[noreturn]] static void unsupported(const char* text) {
        throwExplained(errImageDecode, "DIZ::CWMPImageFrameReader::init", text, text);
    }
    // Values that go beyond black and white.
    bool isExtended() const { return m_depth == BD_16S || m_depth == BD_16F || m_depth == BD_32S || m_depth == BD_32F; }

    // Prefers the embedded profile where it suits the samples and otherwise takes a standard space
    // for the format. Extended samples and RGBE get no profile at all.
    shared_ptr<IDOMColorSpace> findSpace(IEDLClassFactory* factory, uint32_t channels) {
        shared_ptr<IDOMColorSpace> profiled;
        uint32_t length = 0;
        auto* decoder = m_decoder.get();
        // The first call passes no buffer and learns the length. It comes from the file, so it is
        // compared with the stream's length before memory is taken for it.
        if (!isExtended() && m_format != CF_RGBE && !Failed(decoder->GetColorContext(decoder, nullptr, &length)) &&
            length && length <= m_stream.length()) {
            CEDLBuffer profile(length);
            if (!Failed(decoder->GetColorContext(decoder, profile.data(), &length)))
                profiled = spaceOfProfile(factory, profile.data(), length);
        }
        // A failed read must not pass for a missing profile, which would silently choose a
        // standard space.
        m_stream.throwFailure();
        shared_ptr<IDOMColorSpace> space;
        switch (m_format) {
        case Y_ONLY:
            space = IDOMColorSpacesGray::create(factory);
            break;
        case CMYK:
            space = IDOMColorSpaceDeviceCMYK::create(factory);
            break;
        case NCOMPONENT:
            if (profiled && profiled->getNumComponents() <= channels)
                return profiled;
            if (channels < 3)
                unsupported("Profile-less NChannel scenario not supported!");
            if (channels == 3)
                space = IDOMColorSpacesRGB::create(factory);
            else
                space = IDOMColorSpaceDeviceCMYK::create(factory);
            break;
        case CF_RGB:
            if (isExtended())
                space = IDOMColorSpacescRGB::create(factory);
            else
                space = IDOMColorSpacesRGB::create(factory);
            break;
        case CF_RGBE:
            space = IDOMColorSpacescRGB::create(factory);
            break;
        default:
            unsupported("Unknown HD Photo colorspace");
        }
        // A profile with another number of components doesn't describe these samples, so the
        // standard space is used.
        return profiled && profiled->getNumComponents() == space->getNumComponents() ? profiled : space;
    }

    uint32_t sampleBytes() const {
        if (m_depth == BD_8)
            return 1;
        return m_depth == BD_32 || m_depth == BD_32S || m_depth == BD_32F ? 4 : 2;
    }
    // Guards the reads of convert and copyBits. Packed formats need exactly their unit; others may
    // have padding, so three channels and an alpha of 16 bits need at least 8 bytes.
    bool unitHolds(uint32_t samples) const {
        if (m_info.bits == 1)
            return m_unitBits == 1 && samples == 1;
        if (m_unitBits % 8)
            return false;
        // The three colours share an exponent in the fourth byte, which leaves no room for an
        // alpha.
        if (m_format == CF_RGBE)
            return samples == 3 && m_depth == BD_8 && m_unitBits == 32;
        if (m_depth == BD_5 || m_depth == BD_565)
            return samples == 3 && m_unitBits == 16;
        if (m_depth == BD_10)
            return samples == 3 && m_unitBits == 32;
        return m_unitBits / 8 >= samples * sampleBytes();
    }

    void decode() {
        constexpr size_t slack = FRAMEBUFFER_ALIGNMENT;
        // Rounded up to whole bytes: 10 pixels of one bit take 2.
        m_stride = (size_t(m_storedWidth) * m_unitBits + 7) / 8;
        const uint64_t bytes = uint64_t(m_stride) * m_storedHeight;
        // This comes before the size check, which needs the real length of a cut file, and before
        // the process is copied, so that the copy needs no access to the source.
        m_stream.loadWhole();
        // Each block of 16 by 16 pixels takes a bit at least, so a small file that claims a huge image has none.
        const uint64_t blocks = uint64_t{m_storedWidth / 16} * (m_storedHeight / 16);
        // An image of 16000 by 16000 has a million blocks and so needs at least 125000 bytes. The
        // stride must also fit the 32 bits that Copy takes.
        if (m_stride > INT32_MAX || bytes > uint64_t{1} << 34 || blocks / 8 > m_stream.length())
            throwError(errImageDecode, "Image is too large");
        // The memory is shared because what the copied process writes to its own memory would not
        // be seen here.
        platform::shared_memory pixels(bytes + slack);
        if (!pixels.get())
            throwError(platform::refused_for_shortage() ? errOutOfMemory : errImageDecode, "Image is too large");
        // Runs in the copied process, so the orientation is cleared in its decoder and not in
        // ours. The pixels are wanted as stored, since storedRow and storedColumn do the turning.
        const auto copyPixels = [&] {
            auto* decoder = m_decoder.get();
            decoder->WMP.wmiI.oOrientation = O_NONE;
            decoder->WMP.fOrientationFromContainer = false;
            const PKRect all{0, 0, I32(m_storedWidth), I32(m_storedHeight)};
            return !Failed(decoder->Copy(decoder, &all, pixels.get(), U32(m_stride)));
        };
        const bool succeeded = platform::run_apart(copyPixels, DrunVexa::CAbortScope::isAborted);
        m_stream.unload();
        // An abort also ends the decoding without success, so it is asked for before the data are
        // called damaged.
        DrunVexa::CAbortScope::throwIfAborted();
        if (!succeeded)
            throwError(errImageDecode, "The image's data are damaged");
        m_pixels = std::move(pixels);
    }

    // Where pixel x of the next row lies: bytes, or bits when unit is 1 and the stride is taken so.
    size_t storedPlace(uint32_t x, size_t unit) const { return storedRow(x) * m_stride + storedColumn(x) * unit; }
    // Turned first (clockwise), then mirrored.
    uint32_t storedRow(uint32_t x) const {
        // The orientations combine bits, so a flip can be tested apart from the turn.
        if (m_orientation < O_RCW)
            return m_orientation & O_FLIPV ? m_storedHeight - 1 - m_nextRow : m_nextRow;
        return m_orientation & O_FLIPH ? x : m_storedHeight - 1 - x;
    }
    uint32_t storedColumn(uint32_t x) const {
        if (m_orientation < O_RCW)
            return m_orientation & O_FLIPH ? m_storedWidth - 1 - x : x;
        // The output's vertical flip reverses the stored columns here, because a quarter turn
        // makes columns into rows.
        return m_orientation & O_FLIPV ? m_storedWidth - 1 - m_nextRow : m_nextRow;
    }

    void copyBits(uint8_t* row) const {
        // The bits are joined with or below, so the row must start as zeros; this clears the
        // unused bits at its end too.
        std::memset(row, 0, (m_info.width + 7) / 8);
        for (uint32_t x = 0; x < m_info.width; ++x) {
            const uint32_t column = storedColumn(x);
            const uint8_t byte = m_pixels.get()[storedRow(x) * m_stride + column / 8];
            // The leftmost pixel is the highest bit: column 10 is bit 5 of byte 1. The exclusive
            // or turns samples where 1 is black into ones where 1 is white.
            row[x / 8] |= uint8_t(((byte >> (7 - column % 8) & 1) ^ m_blackIs1) << (7 - x % 8));
        }
    }

    // One pixel; answers where the next one goes.
    uint8_t* convert(const uint8_t* from, uint8_t* to) const {
        // Samples of 16 bits leave with the high byte first, whatever the machine's order.
        auto put = [&to](uint16_t value) {
            *to++ = uint8_t(value >> 8);
            *to++ = uint8_t(value);
        };
        auto putExtended = [&put, isGray = m_format == Y_ONLY](uint16_t value) {
            put(isGray ? toGraySample(value) : value);
        };
        // Cuts a field out of a packed pixel and stretches it to the full range: 16 of 31 becomes
        // 16 * 255 / 31, rounded to 132.
        auto part = [](uint32_t value, int shift, uint32_t most, float white) {
            return uint16_t(std::lround(float(value >> shift & most) * white / float(most)));
        };
        if (m_format == CF_RGBE) {
            // The exponent is biased by 128, and another 8 make the byte a fraction. Byte 128 with
            // exponent 128 means 0.5 and gives 128; brighter values than white are cut to 255.
            const float scale = std::ldexp(255.0f, from[3] - 136);
            for (int i = 0; i < 3; ++i)
                *to++ = uint8_t(std::min(float(from[i]) * scale, 255.0f) + 0.5f);
            return to;
        }
        if (m_depth == BD_5 || m_depth == BD_565) {
            const uint32_t value = load<uint16_t>(from);
            // In 565 green has 6 bits, which moves red up to bit 11. Otherwise the three fields
            // have 5 bits each.
            const bool wide = m_depth == BD_565;
            *to++ = uint8_t(part(value, wide ? 11 : 10, 31, 255));
            *to++ = uint8_t(part(value, 5, wide ? 63 : 31, 255));
            *to++ = uint8_t(part(value, 0, 31, 255));
            return to;
        }
        if (m_depth == BD_10) {
            const auto value = load<uint32_t>(from);
            for (int shift : {20, 10, 0})
                put(part(value, shift, 1023, 65535));
            return to;
        }
        const uint32_t channels = m_colors + hasExtra(), size = sampleBytes();
        for (uint32_t i = 0; i < channels; ++i) {
            // Blue and red change places, 0 with 2. An alpha stays behind the colours.
            const uint32_t place = m_isBGR && m_colors == 3 && i < 3 ? 2 - i : i;
            const uint8_t* sample = from + place * size;
            switch (m_depth) {
            case BD_8:
                *to++ = *sample;
                break;
            case BD_16:
                put(load<uint16_t>(sample));
                break;
            case BD_16S:
                // Signed samples of 16 bits have 13 fraction bits, so 8192 is white.
                putExtended(fromFixed(load<int16_t>(sample), 13));
                break;
            case BD_16F:
                putExtended(fromFloat(halfToFloat(load<uint16_t>(sample))));
                break;
            case BD_32:
                // The highest value of 32 bits is 65535 * 65537, so this division maps it to 65535
                // exactly.
                put(uint16_t(load<uint32_t>(sample) / 65537));
                break;
            case BD_32S:
                putExtended(fromFixed(load<int32_t>(sample), 24));
                break;
            default:
                putExtended(fromFloat(load<float>(sample)));
            }
        }
        return to;
    }

    // Declared before the decoder, which holds its address: members are destroyed in reverse
    // order, so the decoder is released while the stream still exists.
    CWMPStream m_stream;
    std::unique_ptr<PKImageDecode, DecoderRelease> m_decoder;
    COLORFORMAT m_format = Y_ONLY;
    BITDEPTH_BITS m_depth = BD_8;
    uint32_t m_unitBits = 0; // of a pixel as the library stores it
    bool m_isBGR = false;
    bool m_blackIs1 = false; // of images of single bits
    ORIENTATION m_orientation = O_NONE;
    uint32_t m_storedWidth = 0, m_storedHeight = 0;
    uint32_t m_colors = 0;
    // Set by decode, together with the pixels it describes.
    size_t m_stride = 0;
    platform::shared_memory m_pixels; // null until the first row is read
    uint32_t m_nextRow = 0;
};

} // namespace

shared_ptr<IImageDecoder> createWMPImageDecoder(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream) {
    // The function keeps a plain pointer to the factory, which therefore has to live as long as
    // frames may be opened.
    return new CRCObjectSingle<CStreamImageDecoder>(factory, stream, [factory](const shared_ptr<IInputStream>& source) {
        return shared_ptr<IImageFrame>(new CRCObjectSingle<CWMPImageFrameReader>(factory, source));
    });
}

} // namespace DIZ
