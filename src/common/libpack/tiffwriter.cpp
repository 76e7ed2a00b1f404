// Writes one image as a TIFF file through libtiff.
#include "common/libpack/imageframe.h"
#include "common/libpack/packedrows.h"
#include "common/libpack/tifffile.h"
#include "controller/values/byteorder.h"
#include "controller/values/edlbuffer.h"
#include "controller/isession.h"
#include "controller/streams/tempstore.h"
#include "dom/resources/domimage.h"

#include <cstring>
#include <optional>
#include <string_view>

namespace DIZ {

namespace {

// Encodes one image as a TIFF file of strips, with options taken from the image's properties. The
// setters describe the format, begin checks it and writes the tags, and flush finishes the file.
// In between, rows come one at a time or as strips already packed with LZW, and m_row names the
// next row for both ways. For an output that can't seek, the file grows in a temporary stream,
// which flush copies to the output.
struct CTIFFOptions {
    bool writeICCProfile = true;
    uint16_t compression = COMPRESSION_LZW;
    uint16_t predictor = PREDICTOR_NONE;
    bool bigTiff = false;

    // Null properties leave the defaults. A compression name that isn't in the table changes
    // nothing either, so the file gets LZW.
    explicit CTIFFOptions(const shared_ptr<IDOMImageProperties>& properties) {
        if (!properties)
            return;
        properties->getBool(u"writeICCProfile", writeICCProfile);
        properties->getBool(u"bigTiff", bigTiff);
        CEDLWString text;
        if (properties->getString(u"prediction", text) && text == u"PREDICTOR_HORIZONTAL")
            predictor = PREDICTOR_HORIZONTAL;
        static constexpr struct {
            std::u16string_view name;
            uint16_t code;
        } compressions[] = {
            {u"COMPRESSION_NONE", COMPRESSION_NONE},
            {u"COMPRESSION_CCITTRLE", COMPRESSION_CCITTRLE},
            {u"COMPRESSION_CCITTFAX3", COMPRESSION_CCITTFAX3},
            {u"COMPRESSION_CCITT_T4", COMPRESSION_CCITT_T4},
            {u"COMPRESSION_CCITTFAX4", COMPRESSION_CCITTFAX4},
            {u"COMPRESSION_CCITT_T6", COMPRESSION_CCITT_T6},
            {u"COMPRESSION_OJPEG", COMPRESSION_OJPEG},
            {u"COMPRESSION_JPEG", COMPRESSION_JPEG},
            {u"COMPRESSION_NEXT", COMPRESSION_NEXT},
            {u"COMPRESSION_CCITTRLEW", COMPRESSION_CCITTRLEW},
            {u"COMPRESSION_PACKBITS", COMPRESSION_PACKBITS},
            {u"COMPRESSION_THUNDERSCAN", COMPRESSION_THUNDERSCAN},
            {u"COMPRESSION_IT8CTPAD", COMPRESSION_IT8CTPAD},
            {u"COMPRESSION_IT8LW", COMPRESSION_IT8LW},
            {u"COMPRESSION_IT8MP", COMPRESSION_IT8MP},
            {u"COMPRESSION_IT8BL", COMPRESSION_IT8BL},
            {u"COMPRESSION_PIXARFILM", COMPRESSION_PIXARFILM},
            {u"COMPRESSION_PIXARLOG", COMPRESSION_PIXARLOG},
            {u"COMPRESSION_DEFLATE", COMPRESSION_DEFLATE},
            {u"COMPRESSION_ADOBE_DEFLATE", COMPRESSION_ADOBE_DEFLATE},
            {u"COMPRESSION_DCS", COMPRESSION_DCS},
            {u"COMPRESSION_JBIG", COMPRESSION_JBIG},
            {u"COMPRESSION_SGILOG", COMPRESSION_SGILOG},
            {u"COMPRESSION_SGILOG24", COMPRESSION_SGILOG24},
            {u"COMPRESSION_JP2000", COMPRESSION_JP2000},
        };
        properties->getString(u"compressionFormat", text);
        for (const auto& entry : compressions)
            if (entry.name == text)
                compression = entry.code;
    }
    // libtiff gives T4 the same code as FAX3, and T6 the same as FAX4, so these four cover the six
    // fax names in the table.
    bool isFax() const {
        return compression == COMPRESSION_CCITTRLE || compression == COMPRESSION_CCITTRLEW ||
               compression == COMPRESSION_CCITTFAX3 || compression == COMPRESSION_CCITTFAX4;
    }
    // In libtiff the predictor tag belongs to the codec, so begin sets it just for these, after
    // the compression tag. With other compressions the predictor option has no effect.
    bool predicts() const {
        return compression == COMPRESSION_LZW || compression == COMPRESSION_ADOBE_DEFLATE ||
               compression == COMPRESSION_DEFLATE || compression == COMPRESSION_PIXARLOG;
    }
};

class CTIFFImageFrameWriter : public CImageFrameWriter, public IPackedRowsWriter {
public:
    // libtiff goes back to what it wrote: where the output can't, the file is made in the temporary store.
    CTIFFImageFrameWriter(const shared_ptr<ISession>& session, const shared_ptr<IOutputStream>& output,
                          const CTIFFOptions& options)
        : CImageFrameWriter(output), m_options(options), m_target(dynamicCast<IRAOutputStream>(output)) {
        // Without a session there is no store to turn to, and an output that can't seek is refused
        // below.
        if (!m_target && session)
            m_target = m_temporary = session->getTempStore()->createReaderWriter();
        if (!m_target)
            throwError(errImageEncode, "Failed to create TIFF encoder");
        // Unset until somebody sets them.
        m_info.xResolution = m_info.yResolution = -1;
    }

    void setBitsPerComponent(uint8_t bits) override { set(m_info.bits, bits, bits == 1 || bits == 8 || bits == 16); }
    void setColorSpace(const shared_ptr<IDOMColorSpace>& space) override {
        setProcessColorSpace(space, "Unsuported number of components in ICC based space for TIFF image",
                             "Unsupported colour space for TIFF image output");
    }

    void begin() override {
        if (!m_info.bits)
            throwError(errEncoderRange, "Invalid bits per component for a TIFF image");
        // The constructor's -1 is still there if nobody has set a resolution, so begin refuses
        // that case, too.
        if (m_info.xResolution < 0 || m_info.yResolution < 0)
            throwError(errEncoderRange, "Negative resolution encountered while producing TIFF output");
        checkBegin();
        m_rowBytes = getRowBytes();
        uint32_t components = m_info.space->getNumComponents();
        // Of several channels, libtiff would write the first part of each row, and say nothing.
        if (m_options.isFax() && (m_info.bits != 1 || components != 1))
            throwError(errEncoderRange, "CCITT is supported only for 1 bit images");
        if (m_options.isFax() && hasExtra())
            throwError(errEncoderParameter, "No extra channels allowed for CCITT compression");
        // This compression comes from fax machines, which count from white.
        m_invert = m_options.compression == COMPRESSION_CCITTRLE;

        // libtiff uses the stream as soon as its handle is made, so the stream must be open by
        // then. The CTIFFFile is built in place, because libtiff keeps its address.
        m_target->open();
        m_file.emplace(m_target, m_options.bigTiff);
        TIFF* tiff = m_file->get();
        if (!tiff)
            throwError(errImageEncode, "Failed to create TIFF encoder");
        // TIFFSetField has variable arguments, which the compiler doesn't convert to what a tag
        // expects. A value given here must already have the type that libtiff reads for its tag,
        // such as a 32-bit length for the profile.
        auto set = [&](const char* failure, uint32_t tag, auto... values) {
            if (!TIFFSetField(tiff, tag, values...))
                throwError(errImageEncode, failure);
        };
        set("Failed to write TIFF dimensions", TIFFTAG_IMAGEWIDTH, m_info.width);
        set("Failed to write TIFF dimensions", TIFFTAG_IMAGELENGTH, m_info.height);
        set("Failed to write TIFF resolution", TIFFTAG_XRESOLUTION, m_info.xResolution);
        set("Failed to write TIFF resolution", TIFFTAG_YRESOLUTION, m_info.yResolution);
        set("Failed to write TIFF resolution", TIFFTAG_RESOLUTIONUNIT, RESUNIT_INCH);
        set("Failed to write TIFF planar configuration", TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
        const char* basic = "Failed to write basic TIFF format tags";
        set(basic, TIFFTAG_SAMPLESPERPIXEL, m_info.channels());
        if (hasExtra()) {
            bool premultiplied = m_info.extraChannel == eECPremultipliedAlpha;
            uint16_t kind = premultiplied ? EXTRASAMPLE_ASSOCALPHA : EXTRASAMPLE_UNASSALPHA;
            set(basic, TIFFTAG_EXTRASAMPLES, 1, &kind);
        }
        set(basic, TIFFTAG_BITSPERSAMPLE, m_info.bits);
        // This has to agree with writeScanLine, which flips the bits when m_invert is set. Without
        // both, the image would come out as a negative.
        int photometric = m_invert ? PHOTOMETRIC_MINISWHITE : PHOTOMETRIC_MINISBLACK;
        if (components > 1)
            photometric = components == 3 ? PHOTOMETRIC_RGB : PHOTOMETRIC_SEPARATED;
        set("Failed to write TIFF photometric interpretation tag", TIFFTAG_PHOTOMETRIC, photometric);
        set("Failed to write TIFF compression tag", TIFFTAG_COMPRESSION, m_options.compression);
        // Bits have no differences that could be stored: libtiff refuses the rows then.
        if (m_options.predicts() && m_info.bits >= 8)
            set("Failed to write TIFF prediction tag", TIFFTAG_PREDICTOR, m_options.predictor);
        if (m_options.writeICCProfile) {
            // A space that yields no profile gives an empty buffer, and the tag is left out.
            // libtiff copies the bytes, so the buffer can go at the end of this block.
            CEDLBuffer profile = profileOfSpace(m_info.space);
            if (!profile.empty())
                set("Failed to write TIFF ICC profile", TIFFTAG_ICCPROFILE, profile.length(), profile.data());
        }
        // libtiff loses its place behind the first row of a strip if the rows are aligned to words.
        const bool isAligned = m_options.compression == COMPRESSION_CCITTRLEW;
        // libtiff works out its default from the size of a row, so the width, the bits and the
        // number of samples have to be set before.
        const uint32_t rowsPerStrip = isAligned ? 1 : TIFFDefaultStripSize(tiff, 0);
        set("Failed to write TIFF rows per strip", TIFFTAG_ROWSPERSTRIP, rowsPerStrip);
        m_rowBuffer.resize(m_rowBytes);
    }

    // libtiff may change what it is given.
    void writeScanLine(const uint8_t* buffer, uint64_t) override {
        checkWrite(buffer);
        uint8_t* row = m_rowBuffer.data();
        if (m_info.bits == 16) {
            // Rows come in as big endian, but libtiff expects samples in the machine's order. On a
            // little-endian machine, the hexadecimal bytes 12 34 are turned into 34 12.
            for (uint32_t i = 0; i + 1 < m_rowBytes; i += 2) {
                uint16_t value = dizReadUInt16(buffer + i, dizBigEndian);
                std::memcpy(row + i, &value, 2);
            }
        } else if (m_invert) {
            // Whole bytes can be flipped, because begin allows this compression only one channel
            // of 1 bit and no alpha.
            for (uint32_t i = 0; i < m_rowBytes; ++i)
                row[i] = buffer[i] ^ 0xFF;
        } else {
            std::memcpy(row, buffer, m_rowBytes);
        }
        if (TIFFWriteScanline(m_file->get(), row, m_row, 0) != 1)
            throwWriteFailure();
        ++m_row;
    }

    // Writes strips that are compressed already, without encoding them again. They have to match
    // the tags, so LZW without prediction is required, and a piece must begin where a strip does
    // and end within the image. With 16 rows to a strip, it may start at row 32, but not at row
    // 40.
    void writePackedRows(const CPackedRows& piece) override {
        checkWrite(piece.bytes.data());
        if (m_options.compression != COMPRESSION_LZW || m_options.predictor != PREDICTOR_NONE || !piece.rowsPerStrip ||
            m_row % piece.rowsPerStrip || piece.rows > m_info.height - m_row)
            throwError(errBadArguments);
        // The strip height that begin chose needn't be that of the piece. libtiff lets it change
        // only until data is written, so later pieces must have the same rowsPerStrip as the
        // first.
        if (m_row == 0)
            TIFFSetField(m_file->get(), TIFFTAG_ROWSPERSTRIP, piece.rowsPerStrip);
        uint32_t strip = m_row / piece.rowsPerStrip;
        size_t start = 0;
        // Each entry is the offset just behind a strip, and the next strip starts there: 100 and
        // 250 stand for the bytes 0 to 99 and 100 to 249.
        for (const size_t end : piece.stripEnds) {
            if (TIFFWriteRawStrip(m_file->get(), strip++, const_cast<uint8_t*>(&piece.bytes[start]),
                                  tmsize_t(end - start)) < 0)
                throwWriteFailure();
            start = end;
        }
        m_row += piece.rows;
    }

    // Does nothing before begin or after an earlier flush. The handle is closed first, since
    // libtiff writes the directory only then, and a copy made sooner would lack it. m_file is
    // emptied even if closing fails, so another call doesn't try again.
    void flush() override {
        if (!m_file)
            return;
        checkFlush();
        bool written = m_file->close();
        m_file.reset();
        if (!written || !m_target->flush())
            throwError(errWrite);
        m_target->close();
        if (m_temporary)
            IInputStream::copyTo(m_temporary, m_output);
    }

private:
    // The offsets in a file have 32 bits, unless it is a BigTIFF file.
    [[noreturn]] void throwWriteFailure() const {
        // libtiff refuses a strip that would end beyond 4 GB, so the file is still a little
        // shorter when the write fails. Above 4294967295 - 67108864 = 4227858431 bytes, the limit
        // is named as the cause.
        constexpr int64_t largestStrip = 64 << 20;
        if (!m_options.bigTiff && m_target->getLength() > UINT32_MAX - largestStrip)
            throwError(errImageEncode, "Only BigTIFF files can be larger than 4 GB");
        throwError(errImageEncode, "Error writing TIFF scanline");
    }

    const CTIFFOptions m_options;
    shared_ptr<IRAOutputStream> m_target;
    shared_ptr<IRAInputOutputStream> m_temporary; // the same, unless it is the output
    std::optional<CTIFFFile> m_file;              // from begin to flush
    bool m_invert = false;
    uint32_t m_rowBytes = 0;
    CEDLBuffer m_rowBuffer;
};

} // namespace

// The properties are read once, here, so later changes to them don't reach the encoder. The lambda
// shares ownership of the session and the stream and keeps both alive.
shared_ptr<IImageEncoder> createTIFFImageEncoder(const shared_ptr<ISession>& session,
                                                 const shared_ptr<IOutputStream>& stream,
                                                 const shared_ptr<IDOMImageProperties>& properties) {
    return new CRCObjectSingle<CStreamImageEncoder>([session, stream, options = CTIFFOptions(properties)] {
        return shared_ptr<IImageFrameWriter>(new CRCObjectSingle<CTIFFImageFrameWriter>(session, stream, options));
    });
}

} // namespace DIZ
