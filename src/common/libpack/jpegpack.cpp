// JPEG files through libjpeg-turbo: 8-bit gray, RGB or CMYK, without alpha.
#include "common/libpack/imageframe.h"
#include "common/libpack/jpegmarkers.h"
#include "common/libpack/sequentialjpeg.h"
#include "controller/attempt.h"
#include "controller/losses.h"
#include "controller/values/edlbuffer.h"
#include "dom/resources/domimage.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <jpeglib.h>
#include <optional>

#include <jerror.h>

namespace DIZ {

namespace {

// Both errors and warnings come here; an exception passes through the library's own functions, which hold nothing that
// jpeg_destroy doesn't free.
template<int32_t code> [[noreturn]] void jpegError(j_common_ptr jpeg) {
    char text[JMSG_LENGTH_MAX];
    jpeg->err->format_message(jpeg, text);
    throwError(code, text);
}
void jpegMessage(j_common_ptr) {}

bool isRestartMarker(int marker) { return marker >= JPEG_RST0 && marker < JPEG_RST0 + 8; }

bool isFillerBehind(const jpeg_decompress_struct& decoder, int count);

// Most damage is a mere warning to the library, which goes on with wrong pixels; the frame is told by a flag. A file
// that ends in the middle of its data would go on in gray. The last rows may lack a few bits: some encoders write it
// so. A progressive file has all rows by then, if less sharp ones.
void jpegWarning(j_common_ptr jpeg, int level) {
    if (level >= 0)
        return;
    const auto& decoder = *reinterpret_cast<j_decompress_ptr>(jpeg);
    bool& isDamaged = *static_cast<bool*>(jpeg->client_data);
    switch (jpeg->err->msg_code) {
    case JWRN_HIT_MARKER:
        if (decoder.unread_marker == JPEG_EOI) {
            if (decoder.input_iMCU_row + 1 >= decoder.total_iMCU_rows)
                return;
            if (!decoder.progressive_mode)
                throwError(errImageDecode, "The image ends too early");
        }
        isDamaged = true;
        break;
    case JWRN_HUFF_BAD_CODE:
    case JWRN_ARITH_BAD_CODE:
    case JWRN_MUST_RESYNC:
        isDamaged = true;
        break;
    case JWRN_EXTRANEOUS_DATA: // Some encoders fill up the end of a file, but not what precedes a restart.
        isDamaged |= isRestartMarker(jpeg->err->msg_parm.i[1]) || !isFillerBehind(decoder, jpeg->err->msg_parm.i[0]);
        break;
    default:
        break;
    }
}

struct JPEGSource : jpeg_source_mgr {
    explicit JPEGSource(IInputStream& stream) : jpeg_source_mgr(), stream(stream) {
        init_source = [](j_decompress_ptr) {};
        fill_input_buffer = [](j_decompress_ptr jpeg) {
            auto& source = static_cast<JPEGSource&>(*jpeg->src);
            int32_t count = source.stream.read(source.buffer, sizeof source.buffer);
            if (count <= 0) {
                // An end marker in place of a missing one.
                source.buffer[0] = 0xFF;
                source.buffer[1] = JPEG_EOI;
                count = 2;
            }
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
    JOCTET buffer[4096];
};

// Tells whether the bytes that the library has just passed over, as far as they are still here, are all the same. Data
// that is damaged often ends too early or too late, as its codes have lost their step.
bool isFillerBehind(const jpeg_decompress_struct& decoder, int count) {
    const auto& source = static_cast<const JPEGSource&>(*decoder.src);
    const JOCTET* const end = source.next_input_byte;
    const JOCTET* const first = end - std::min<ptrdiff_t>(count, end - source.buffer);
    return std::all_of(first, end, [first](JOCTET byte) { return byte == *first; });
}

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
// of its own.
struct JPEGScanLimit : jpeg_progress_mgr {
    JPEGScanLimit() : jpeg_progress_mgr() {
        progress_monitor = [](j_common_ptr jpeg) {
            constexpr int mostScans = 1000;
            if (reinterpret_cast<j_decompress_ptr>(jpeg)->input_scan_number > mostScans)
                throwError(errImageDecode, "The image has too many scans");
        };
    }
};

constexpr int exifMarker = JPEG_APP0 + 1;
constexpr int profileMarker = JPEG_APP0 + 2;
constexpr int photoshopMarker = JPEG_APP0 + 13;

void keepMarkers(jpeg_decompress_struct& jpeg) {
    for (const int marker : {exifMarker, profileMarker, photoshopMarker})
        jpeg_save_markers(&jpeg, marker, 0xFFFF);
}

// Writes the same coefficients and markers as one scan. Returns false when the file is damaged, or lacks the last scans
// of some coefficients: the library smooths such images, which it can't tell from the copy.
bool copySequentially(IInputStream& file, IOutputStream& copy) {
    bool isDamaged = false;
    jpeg_error_mgr errors;
    jpeg_decompress_struct in = {};
    jpeg_compress_struct out = {};
    in.err = out.err = jpeg_std_error(&errors);
    errors.error_exit = jpegError<errImageDecode>;
    errors.output_message = jpegMessage;
    errors.emit_message = jpegWarning;
    const struct Guard {
        jpeg_decompress_struct& in;
        jpeg_compress_struct& out;
        ~Guard() {
            jpeg_destroy_compress(&out);
            jpeg_destroy_decompress(&in);
        }
    } guard{in, out};
    jpeg_create_decompress(&in);
    jpeg_create_compress(&out);
    in.client_data = &isDamaged;
    JPEGSource source(file);
    in.src = &source;
    JPEGScanLimit limit;
    in.progress = &limit;
    keepMarkers(in);
    jpeg_read_header(&in, TRUE);
    jvirt_barray_ptr* const coefficients = jpeg_read_coefficients(&in);
    const auto isIncomplete = [](const int(&bits)[DCTSIZE2]) {
        return std::any_of(std::begin(bits), std::end(bits), [](int missing) { return missing != 0; });
    };
    if (isDamaged || (in.progressive_mode && std::any_of(in.coef_bits, in.coef_bits + in.num_components, isIncomplete)))
        return false;

    JPEGTarget target(copy);
    out.dest = &target;
    jpeg_copy_critical_parameters(&in, &out);
    out.write_JFIF_header = in.saw_JFIF_marker;
    out.write_Adobe_marker = in.saw_Adobe_marker;
    jpeg_write_coefficients(&out, coefficients);
    for (jpeg_saved_marker_ptr marker = in.marker_list; marker; marker = marker->next)
        jpeg_write_marker(&out, marker->marker, marker->data, marker->data_length);
    jpeg_finish_compress(&out);
    return true;
}

class CSequentialJPEG : public ISequentialJPEG {
public:
    explicit CSequentialJPEG(const shared_ptr<IEDLTempStore>& store) : m_store(store) {}

    shared_ptr<IInputStream> createReader(const shared_ptr<IInputStream>& file) override {
        CEDLLock lock(m_lock);
        if (!std::exchange(m_tried, true)) {
            const auto copy = m_store->createTempObject();
            const auto writer = copy->createWriter();
            writer->open();
            bool isWhole = false;
            attempt([&] { isWhole = copySequentially(*file, *writer) && writer->flush(); });
            if (isWhole)
                m_copy = copy;
        }
        return m_copy ? m_copy->createReader(true) : nullptr;
    }

private:
    const shared_ptr<IEDLTempStore> m_store;
    CEDLCriticalSection m_lock; // guards what follows
    bool m_tried = false;
    shared_ptr<IEDLTempStoreObject> m_copy; // null: not made, or the file is damaged
};

class CJPEGImageFrameReader : public CImageFrameReader {
public:
    CJPEGImageFrameReader(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                          const shared_ptr<IDOMImageProperties>& properties, const shared_ptr<ISequentialJPEG>& copy)
        : m_factory(factory), m_properties(properties), m_copy(copy), m_stream(stream), m_source(*stream) {
        m_jpeg.err = jpeg_std_error(&m_errors);
        m_errors.error_exit = jpegError<errImageDecode>;
        m_errors.output_message = jpegMessage;
        m_errors.emit_message = jpegWarning;
        jpeg_create_decompress(&m_jpeg);
        m_jpeg.client_data = &m_isDamaged;
        try {
            m_jpeg.src = &m_source;
            m_jpeg.progress = &m_scanLimit;
            start(factory, properties);
        } catch (...) {
            jpeg_destroy_decompress(&m_jpeg);
            throw;
        }
    }
    ~CJPEGImageFrameReader() override { jpeg_destroy_decompress(&m_jpeg); }

    // Room for one more pixel, so that rows can be worked on in words of 32 bits.
    uint32_t getRowBytes() override { return m_info.width * uint32_t(m_jpeg.output_components) + 3; }
    void readScanLine(uint8_t* buffer, uint64_t size) override {
        checkBuffer(buffer, size);
        checkRow(m_jpeg.output_scanline);
        // Starting reads all of a progressive file, and many who open a frame only ask for its description.
        if (!std::exchange(m_started, true)) {
            const bool needsCopy = jpeg_has_multiple_scans(&m_jpeg) && !areCoefficientsAffordable();
            if (!needsCopy || !openCopy())
                startRows();
        }
        if (m_copyFrame)
            return m_copyFrame->readScanLine(buffer, size);
        if (jpeg_read_scanlines(&m_jpeg, &buffer, 1) != 1)
            throwError(errImageDecode);
        if (m_jpeg.output_scanline == m_jpeg.output_height) // The library looks behind the data only now.
            attempt([this] { jpeg_finish_decompress(&m_jpeg); });
        if (std::exchange(m_isDamaged, false))
            reportLoss({"A JPEG image is damaged; parts of it are wrong", nullptr});
        if (m_inverted)
            for (uint32_t i = 0; i < m_info.width * 4; ++i)
                buffer[i] = uint8_t(~buffer[i]);
    }

private:
    // The library holds those of all scans in memory. A small file that claims a huge image is refused.
    bool areCoefficientsAffordable() {
        constexpr uint64_t affordable = 64 << 20; // bytes for each frame
        uint64_t blocks = 0;
        for (int i = 0; i < m_jpeg.num_components; ++i)
            blocks += uint64_t(m_jpeg.comp_info[i].width_in_blocks) * m_jpeg.comp_info[i].height_in_blocks;
        if (blocks * DCTSIZE2 * sizeof(JCOEF) <= affordable)
            return true;
        // With Huffman codes, each block takes a bit at least.
        if (!m_jpeg.arith_code && !isLongerThan(m_factory, m_stream, blocks / 8))
            throwError(errImageDecode, "The image is too large");
        return false;
    }
    // Returns false when the file itself is to be read.
    bool openCopy() {
        if (!m_copy)
            return false;
        const auto file = cloneInputStream(m_stream, m_factory);
        if (!file || !file->tryOpen())
            return false;
        const shared_ptr<IInputStream> copy = m_copy->createReader(file);
        if (!copy)
            return false;
        copy->open();
        m_copyFrame = new CRCObjectSingle<CJPEGImageFrameReader>(m_factory, copy, m_properties, nullptr);
        return true;
    }
    // A progressive file may be damaged between its scans. The library keeps those that it has read, and shows them
    // once it is told that the file ends there.
    void startRows() {
        try {
            jpeg_start_decompress(&m_jpeg);
        } catch (const IEDLError& error) {
            if (error.getErrorCode() != errImageDecode || !m_jpeg.progressive_mode)
                throw;
            m_jpeg.unread_marker = JPEG_EOI;
            m_jpeg.progress = nullptr;
            m_isDamaged = true;
            jpeg_start_decompress(&m_jpeg);
        }
    }
    void start(IEDLClassFactory* factory, const shared_ptr<IDOMImageProperties>& properties) {
        keepMarkers(m_jpeg);
        jpeg_read_header(&m_jpeg, TRUE);
        JOCTET* profile = nullptr;
        unsigned int profileLength = 0;
        jpeg_read_icc_profile(&m_jpeg, &profile, &profileLength);
        std::unique_ptr<JOCTET, void (*)(void*)> profileOwner(profile, std::free);
        jpeg_calc_output_dimensions(&m_jpeg);

        m_info.width = m_jpeg.output_width;
        m_info.height = m_jpeg.output_height;
        m_info.bits = 8;
        switch (m_jpeg.out_color_space) {
        case JCS_GRAYSCALE:
            m_info.space = IDOMColorSpaceDeviceGray::create(factory);
            break;
        case JCS_RGB:
            m_info.space = IDOMColorSpaceDeviceRGB::create(factory);
            break;
        case JCS_CMYK:
            m_info.space = IDOMColorSpaceDeviceCMYK::create(factory);
            break;
        default:
            throwError(errImageDecode, "Unknown JPEG image colorspace");
        }
        if (profile)
            m_info.space = spaceOfProfile(factory, profile, profileLength, m_info.space);

        bool photoshop = readResolution();
        bool xps = false;
        if (properties) {
            if (m_jpeg.saw_Adobe_marker)
                properties->setInt(u"ColorTransform", m_jpeg.Adobe_transform);
            properties->setBool(u"HasApp13", photoshop);
            properties->getBool(u"XpsJpeg", xps);
        }
        // Both kinds of writers store ink as light.
        bool adobeYCCK = m_jpeg.saw_Adobe_marker && m_jpeg.Adobe_transform == 2;
        m_inverted = m_jpeg.output_components == 4 && (xps || (photoshop && adobeYCCK));
    }

    // An EXIF marker goes before a Photoshop one, and that before the JFIF header. True when a Photoshop marker was
    // met.
    bool readResolution() {
        if (m_jpeg.saw_JFIF_marker && (m_jpeg.density_unit == 1 || m_jpeg.density_unit == 2)) {
            double unit = m_jpeg.density_unit == 2 ? 2.54 : 1;
            m_info.xResolution = m_jpeg.X_density * unit;
            m_info.yResolution = m_jpeg.Y_density * unit;
        }
        bool exif = false, photoshop = false;
        for (jpeg_saved_marker_ptr marker = m_jpeg.marker_list; marker; marker = marker->next) {
            std::span<const uint8_t> data(marker->data, marker->data_length);
            photoshop |= marker->marker == photoshopMarker;
            if (exif)
                continue;
            if (marker->marker == exifMarker)
                exif = parseExifResolution(data, m_info.xResolution, m_info.yResolution);
            else if (marker->marker == photoshopMarker)
                parsePhotoshopResolution(data, m_info.xResolution, m_info.yResolution);
        }
        if (m_info.xResolution == 0)
            m_info.xResolution = 96;
        if (m_info.yResolution == 0)
            m_info.yResolution = 96;
        return photoshop;
    }

    IEDLClassFactory* m_factory;
    const shared_ptr<IDOMImageProperties> m_properties;
    const shared_ptr<ISequentialJPEG> m_copy; // null: the file is always read as it is
    shared_ptr<IImageFrame> m_copyFrame;      // Once there is one, it delivers the rows.
    shared_ptr<IInputStream> m_stream;
    JPEGSource m_source;
    JPEGScanLimit m_scanLimit;
    jpeg_error_mgr m_errors;
    jpeg_decompress_struct m_jpeg = {};
    bool m_inverted = false;
    bool m_started = false;
    bool m_isDamaged = false; // Some pixels are wrong or lack sharpness, and nobody has been told.
};

class CJPEGImageFrameWriter : public CImageFrameWriter {
public:
    CJPEGImageFrameWriter(const shared_ptr<IOutputStream>& output, const shared_ptr<IDOMImageProperties>& properties)
        : CImageFrameWriter(output), m_properties(properties) {
        m_info.bits = 8;
        m_jpeg.err = jpeg_std_error(&m_errors);
        m_errors.error_exit = jpegError<errImageEncode>;
        m_errors.output_message = jpegMessage;
        jpeg_create_compress(&m_jpeg);
    }
    ~CJPEGImageFrameWriter() override { jpeg_destroy_compress(&m_jpeg); }

    void setBitsPerComponent(uint8_t bits) override { set(m_info.bits, bits, bits == 8); }
    void setExtraChannelType(eExtraChannelType type) override {
        if (type != eECNone)
            throwError(errEncoderParameter, "No extra channels allowed for JPEG");
    }
    void setColorSpace(const shared_ptr<IDOMColorSpace>& space) override {
        setProcessColorSpace(space, "Unsupported number of components for a JPEG image!",
                             "Unsupported colour space for JPEG");
    }

    void begin() override {
        checkBegin();
        m_output->open();
        m_target.emplace(*m_output);
        m_jpeg.dest = &*m_target;
        m_jpeg.image_width = m_info.width;
        m_jpeg.image_height = m_info.height;
        m_jpeg.input_components = m_info.space->getNumComponents();
        if (m_jpeg.input_components == 1)
            m_jpeg.in_color_space = JCS_GRAYSCALE;
        else
            m_jpeg.in_color_space = m_jpeg.input_components == 3 ? JCS_RGB : JCS_CMYK;
        jpeg_set_defaults(&m_jpeg);
        auto density = [](double resolution) { return UINT16(std::min(resolution + 0.5, 65535.0)); };
        m_jpeg.density_unit = 1;
        m_jpeg.X_density = density(m_info.xResolution);
        m_jpeg.Y_density = density(m_info.yResolution);
        int32_t quality = 75;
        if (m_properties)
            m_properties->getInt(u"jpegQuality", quality);
        jpeg_set_quality(&m_jpeg, std::clamp(quality, 0, 100), TRUE);
        jpeg_start_compress(&m_jpeg, TRUE);
        // The header's densities are whole numbers, and a CMYK file has no such header.
        if (m_info.xResolution != std::floor(m_info.xResolution) ||
            m_info.yResolution != std::floor(m_info.yResolution) || !m_jpeg.write_JFIF_header) {
            CEDLBuffer exif = writeExifResolution(m_info.xResolution, m_info.yResolution);
            jpeg_write_marker(&m_jpeg, JPEG_APP0 + 1, exif.data(), exif.length());
        }
        CEDLBuffer profile = profileOfSpace(m_info.space);
        if (!profile.empty())
            jpeg_write_icc_profile(&m_jpeg, profile.data(), profile.length());
    }
    void writeScanLine(const uint8_t* buffer, uint64_t) override {
        checkWrite(buffer);
        auto* row = const_cast<JSAMPROW>(buffer);
        jpeg_write_scanlines(&m_jpeg, &row, 1);
        ++m_row;
    }
    void flush() override {
        checkFlush();
        jpeg_finish_compress(&m_jpeg);
        if (!m_output->flush())
            throwError(errWrite);
        m_output->close();
    }

private:
    shared_ptr<IDOMImageProperties> m_properties;
    jpeg_error_mgr m_errors;
    jpeg_compress_struct m_jpeg = {};
    std::optional<JPEGTarget> m_target;
};

} // namespace

shared_ptr<IImageDecoder> createJPEGImageDecoder(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                                 const shared_ptr<IDOMImageProperties>& properties) {
    return createJPEGImageDecoder(factory, stream, properties, nullptr);
}
shared_ptr<IImageDecoder> createJPEGImageDecoder(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                                 const shared_ptr<IDOMImageProperties>& properties,
                                                 const shared_ptr<ISequentialJPEG>& copy) {
    return new CRCObjectSingle<CStreamImageDecoder>(
        factory, stream, [factory, properties, copy](const shared_ptr<IInputStream>& source) {
            return shared_ptr<IImageFrame>(
                new CRCObjectSingle<CJPEGImageFrameReader>(factory, source, properties, copy));
        });
}

shared_ptr<ISequentialJPEG> createSequentialJPEG(const shared_ptr<IEDLTempStore>& store) {
    return new CRCObjectSingle<CSequentialJPEG>(store);
}

shared_ptr<IImageEncoder> createJPEGImageEncoder(const shared_ptr<IOutputStream>& stream,
                                                 const shared_ptr<IDOMImageProperties>& properties) {
    return new CRCObjectSingle<CStreamImageEncoder>([stream, properties] {
        return shared_ptr<IImageFrameWriter>(new CRCObjectSingle<CJPEGImageFrameWriter>(stream, properties));
    });
}

} // namespace DIZ
