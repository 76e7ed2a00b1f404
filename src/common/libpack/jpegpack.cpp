// JPEG files through libjpeg-turbo: 8-bit gray, RGB or CMYK, without alpha.
#include "common/libpack/imageframe.h"
#include "common/libpack/jpegmarkers.h"
#include "common/libpack/jpegstreams.h"
#include "common/libpack/sequentialjpeg.h"
#include "controller/attempt.h"
#include "controller/losses.h"
#include "controller/values/edlbuffer.h"
#include "dom/resources/domimage.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace DIZ {

namespace {

// Reports a loss instead of throwing, so the callers go on and still deliver the rows.
void reportDamagedJPEG() { reportLoss({"A JPEG image is damaged; parts of it are wrong", nullptr}); }

// Decodes one JPEG image row by row. The constructor reads just the header and fills m_info; the
// first readScanLine either starts the library or switches to a reader of a sequential copy, which
// then delivers the rows. Library errors arrive as exceptions, while damage that can be decoded
// sets m_isDamaged through client_data and is reported with the next row.
class CJPEGImageFrameReader : public CImageFrameReader {
public:
    CJPEGImageFrameReader(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                          const shared_ptr<IDOMImageProperties>& properties, const shared_ptr<ISequentialJPEG>& copy)
        : m_factory(factory), m_properties(properties), m_copy(copy), m_stream(stream), m_source(*stream) {
        // The error handlers have to be in place first, as creating the decoder can already fail.
        // Creation clears the structure except for err and client_data, so src and progress are
        // set after it.
        m_jpeg.err = jpeg_std_error(&m_errors);
        m_errors.error_exit = jpegError<errImageDecode>;
        m_errors.output_message = jpegMessage;
        m_errors.emit_message = jpegWarning;
        jpeg_create_decompress(&m_jpeg);
        // jpegWarning and the block check write through this pointer, so it must be set before the
        // header is read.
        m_jpeg.client_data = &m_isDamaged;
        try {
            m_jpeg.src = &m_source;
            m_jpeg.progress = &m_scanLimit;
            start(factory, properties);
        } catch (...) {
            // The destructor doesn't run for an object whose constructor throws, so the library's
            // memory is freed here.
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
        if (!std::exchange(m_started, true))
            openRows();
        // The copy's reader counts its rows, reports its damage and inverts its ink itself. Going
        // on below would invert CMYK rows a second time, and m_jpeg has not been started in this
        // case.
        if (m_copyFrame)
            return m_copyFrame->readScanLine(buffer, size);
        // Past the last row, the library returns 0 with a mere warning.
        if (jpeg_read_scanlines(&m_jpeg, &buffer, 1) != 1)
            throwError(errImageDecode);
        if (m_jpeg.output_scanline == m_jpeg.output_height) // The library looks behind the data only now.
            attempt([this] { jpeg_finish_decompress(&m_jpeg); });
        // Tested after finishing, so that damage found behind the last row is reported as well.
        // The exchange clears the flag, and later damage brings a new report.
        if (std::exchange(m_isDamaged, false))
            reportDamagedJPEG();
        // Rows are inverted in place. Only four-component images get here, so the factor 4 matches
        // the pixel size, and the spare bytes at the end stay untouched.
        if (m_inverted)
            for (uint32_t i = 0; i < m_info.width * 4; ++i)
                buffer[i] = uint8_t(~buffer[i]);
    }

private:
    // The library holds the coefficients of all scans in memory. Large files are read through a copy that needs none of
    // that, but a damaged one has no copy.
    void openRows() {
        constexpr uint64_t affordable = 64 << 20, most = 1 << 30; // bytes for each frame
        uint64_t blocks = 0;
        // For a file with a single scan the sum stays 0, and the file is read directly whatever
        // its size.
        for (int i = 0; i < m_jpeg.num_components && jpeg_has_multiple_scans(&m_jpeg); ++i)
            blocks += uint64_t(m_jpeg.comp_info[i].width_in_blocks) * m_jpeg.comp_info[i].height_in_blocks;
        // A block takes 128 bytes. Three full-size components of 8000 x 6000 pixels have 2,250,000
        // blocks, or 288 million bytes: too much to be affordable, but below the upper limit, so
        // the file is read directly if there is no copy.
        const uint64_t bytes = blocks * sizeof(JBLOCK);
        if (bytes > affordable) {
            // With Huffman codes, each block takes a bit at least.
            const bool isHopeless = !m_jpeg.arith_code && !isLongerThan(m_factory, m_stream, blocks / 8);
            if (!isHopeless && openCopy())
                return;
            if (isHopeless || bytes > most)
                throwError(errImageDecode, "The image is too large");
        }
        startRows();
    }
    // Returns false when the file itself is to be read.
    bool openCopy() {
        if (!m_copy)
            return false;
        // Works on a clone, because m_jpeg has already taken the header from m_stream and goes on
        // reading there if no copy comes about.
        const auto file = cloneInputStream(m_stream, m_factory);
        if (!file || !file->tryOpen())
            return false;
        const shared_ptr<IInputStream> copy = m_copy->createReader(file);
        if (!copy)
            return false;
        copy->open();
        // Damage in the original has to be reported here: the new reader has a flag of its own,
        // set only by what it meets in the copy.
        if (m_copy->isDamaged())
            reportDamagedJPEG();
        // Passing no further copier keeps the new reader from making a copy of the copy. Its rows
        // go into buffers sized by this frame's m_info, so the copy must keep the width and the
        // number of components.
        m_copyFrame = new CRCObjectSingle<CJPEGImageFrameReader>(m_factory, copy, m_properties, nullptr);
        return true;
    }
    // A progressive file may be damaged between its scans. The library keeps those that it has read, and shows them
    // once it is told that the file ends there.
    void startRows() {
        try {
            jpeg_start_decompress(&m_jpeg);
        } catch (const IEDLError& error) {
            // Sequential files and errors of other kinds go to the caller, as there are no earlier
            // scans to fall back on.
            if (error.getErrorCode() != errImageDecode || !m_jpeg.progressive_mode)
                throw;
            m_jpeg.unread_marker = JPEG_EOI;
            // The scan limit may be what has just thrown, and it would throw again in the second
            // start.
            m_jpeg.progress = nullptr;
            m_isDamaged = true;
            // This call carries on from the state that the first one left. If it throws too, the
            // error reaches the caller.
            jpeg_start_decompress(&m_jpeg);
        }
        // The library sets up its module for making samples during the start, so the check can't
        // be put in front of it earlier.
        checkBlocks(m_jpeg);
    }
    void start(IEDLClassFactory* factory, const shared_ptr<IDOMImageProperties>& properties) {
        // The library drops application markers unless told to save them before it reads the
        // header. The profile and the resolution both come from the saved ones.
        keepMarkers(m_jpeg);
        jpeg_read_header(&m_jpeg, TRUE);
        JOCTET* profile = nullptr;
        unsigned int profileLength = 0;
        jpeg_read_icc_profile(&m_jpeg, &profile, &profileLength);
        // The library allocates the profile with malloc and leaves it to the caller. The owner
        // also frees it when an exception leaves this function.
        std::unique_ptr<JOCTET, void (*)(void*)> profileOwner(profile, std::free);
        // Sets the output size and component count without starting to decode, so that getRowBytes
        // is right before the first row.
        jpeg_calc_output_dimensions(&m_jpeg);

        m_info.width = m_jpeg.output_width;
        m_info.height = m_jpeg.output_height;
        m_info.bits = 8;
        // By default the library turns YCbCr into RGB and YCCK into CMYK, so the cases cover the
        // spaces after that conversion.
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
        // A Photoshop marker alone doesn't invert: the Adobe transform must also be 2, which
        // stands for YCCK. With the XPS property set, four components are enough. An inverted
        // sample of 255 becomes 0, no ink.
        m_inverted = m_jpeg.output_components == 4 && (xps || (photoshop && adobeYCCK));
    }

    // An EXIF marker goes before a Photoshop one, and that before the JFIF header. True when a Photoshop marker was
    // met.
    bool readResolution() {
        // Density unit 0 gives just the pixels' aspect ratio, so it is passed over. Unit 2 counts
        // per centimetre: 118 becomes 299.72 per inch.
        if (m_jpeg.saw_JFIF_marker && (m_jpeg.density_unit == 1 || m_jpeg.density_unit == 2)) {
            double unit = m_jpeg.density_unit == 2 ? 2.54 : 1;
            m_info.xResolution = m_jpeg.X_density * unit;
            m_info.yResolution = m_jpeg.Y_density * unit;
        }
        bool exif = false, photoshop = false;
        for (jpeg_saved_marker_ptr marker = m_jpeg.marker_list; marker; marker = marker->next) {
            std::span<const uint8_t> data(marker->data, marker->data_length);
            photoshop |= marker->marker == photoshopMarker;
            // The loop doesn't end at a usable EXIF marker, because a Photoshop marker behind it
            // must still be noticed. An unusable EXIF marker leaves exif false, so later markers
            // get their chance.
            if (exif)
                continue;
            if (marker->marker == exifMarker)
                exif = parseExifResolution(data, m_info.xResolution, m_info.yResolution);
            else if (marker->marker == photoshopMarker)
                parsePhotoshopResolution(data, m_info.xResolution, m_info.yResolution);
        }
        // A header may state a density of 0, so each direction is checked by itself.
        if (m_info.xResolution == 0)
            m_info.xResolution = 96;
        if (m_info.yResolution == 0)
            m_info.yResolution = 96;
        return photoshop;
    }

    // Held without a reference but used again at the first row, so the factory must outlive the
    // frame.
    IEDLClassFactory* m_factory;
    const shared_ptr<IDOMImageProperties> m_properties;
    const shared_ptr<ISequentialJPEG> m_copy; // null: the file is always read as it is
    shared_ptr<IImageFrame> m_copyFrame;      // Once there is one, it delivers the rows.
    // Keeps alive the stream that m_source refers to, and is declared before it so that it is
    // destroyed later.
    shared_ptr<IInputStream> m_stream;
    JPEGSource m_source;
    JPEGScanLimit m_scanLimit;
    jpeg_error_mgr m_errors;
    // Points to m_source, m_scanLimit, m_errors and m_isDamaged in this same object, which
    // therefore must not be copied or moved.
    jpeg_decompress_struct m_jpeg = {};
    bool m_inverted = false;
    // Set before openRows runs, so a start that threw isn't tried again.
    bool m_started = false;
    bool m_isDamaged = false; // Some pixels are wrong or lack sharpness, and nobody has been told.
};

// Encodes one image. The setters fill m_info, begin fixes the parameters and writes what precedes
// the pixels, writeScanLine passes on one row at a time, and flush completes the file.
class CJPEGImageFrameWriter : public CImageFrameWriter {
public:
    CJPEGImageFrameWriter(const shared_ptr<IOutputStream>& output, const shared_ptr<IDOMImageProperties>& properties)
        : CImageFrameWriter(output), m_properties(properties) {
        m_info.bits = 8;
        m_jpeg.err = jpeg_std_error(&m_errors);
        m_errors.error_exit = jpegError<errImageEncode>;
        // The library's own emit_message stays in place, since jpegWarning takes its argument for
        // a decoder.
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
        // Needs the input colour space and component count, and resets density and quality, so it
        // stands between the two groups of settings.
        jpeg_set_defaults(&m_jpeg);
        // Rounds to the nearest whole number, 72.5 to 73, and keeps the result within the header's
        // 16 bits.
        auto density = [](double resolution) { return UINT16(std::min(resolution + 0.5, 65535.0)); };
        m_jpeg.density_unit = 1;
        m_jpeg.X_density = density(m_info.xResolution);
        m_jpeg.Y_density = density(m_info.yResolution);
        int32_t quality = 75;
        if (m_properties)
            m_properties->getInt(u"jpegQuality", quality);
        // TRUE keeps the quantization steps within the 8 bits of baseline JPEG, even at the lowest
        // qualities.
        jpeg_set_quality(&m_jpeg, std::clamp(quality, 0, 100), TRUE);
        // Further markers are accepted only between this call and the first row, so the EXIF
        // marker and the profile follow at once.
        jpeg_start_compress(&m_jpeg, TRUE);
        // The header's densities are whole numbers, and a CMYK file has no such header.
        if (m_info.xResolution != std::floor(m_info.xResolution) ||
            m_info.yResolution != std::floor(m_info.yResolution) || !m_jpeg.write_JFIF_header) {
            // Keeps the 72.5 that the header has as 73; the reader above prefers EXIF to the
            // header.
            CEDLBuffer exif = writeExifResolution(m_info.xResolution, m_info.yResolution);
            jpeg_write_marker(&m_jpeg, JPEG_APP0 + 1, exif.data(), exif.length());
        }
        CEDLBuffer profile = profileOfSpace(m_info.space);
        if (!profile.empty())
            jpeg_write_icc_profile(&m_jpeg, profile.data(), profile.length());
    }
    void writeScanLine(const uint8_t* buffer, uint64_t) override {
        checkWrite(buffer);
        // The library's interface asks for a pointer to mutable samples, though it only reads
        // them.
        auto* row = const_cast<JSAMPROW>(buffer);
        jpeg_write_scanlines(&m_jpeg, &row, 1);
        ++m_row;
    }
    void flush() override {
        checkFlush();
        // Brings out the last codes and the rest of m_target's buffer, so the stream can't be
        // flushed or closed before it.
        jpeg_finish_compress(&m_jpeg);
        if (!m_output->flush())
            throwError(errWrite);
        m_output->close();
    }

private:
    shared_ptr<IDOMImageProperties> m_properties;
    jpeg_error_mgr m_errors;
    // Holds pointers to m_errors and, from begin on, into m_target, so both must stay where they
    // are.
    jpeg_compress_struct m_jpeg = {};
    std::optional<JPEGTarget> m_target;
};

} // namespace

shared_ptr<IImageDecoder> createJPEGImageDecoder(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                                 const shared_ptr<IDOMImageProperties>& properties) {
    // Without a copier, files with several scans are decoded directly up to the upper limit in
    // openRows and refused beyond it.
    return createJPEGImageDecoder(factory, stream, properties, nullptr);
}
shared_ptr<IImageDecoder> createJPEGImageDecoder(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                                 const shared_ptr<IDOMImageProperties>& properties,
                                                 const shared_ptr<ISequentialJPEG>& copy) {
    // Each call of the lambda makes a new reader, which parses the header at once. The lambda
    // shares ownership of properties and copy but holds the factory as a plain pointer.
    return new CRCObjectSingle<CStreamImageDecoder>(
        factory, stream, [factory, properties, copy](const shared_ptr<IInputStream>& source) {
            return shared_ptr<IImageFrame>(
                new CRCObjectSingle<CJPEGImageFrameReader>(factory, source, properties, copy));
        });
}

shared_ptr<IImageEncoder> createJPEGImageEncoder(const shared_ptr<IOutputStream>& stream,
                                                 const shared_ptr<IDOMImageProperties>& properties) {
    // The properties are shared, not read here: begin asks for jpegQuality, so a change made
    // before then still counts.
    return new CRCObjectSingle<CStreamImageEncoder>([stream, properties] {
        return shared_ptr<IImageFrameWriter>(new CRCObjectSingle<CJPEGImageFrameWriter>(stream, properties));
    });
}

} // namespace DIZ
