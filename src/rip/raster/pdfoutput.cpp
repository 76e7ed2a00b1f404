// Planes as PDF files of one page, which the image fills as far as its shape allows.
#include "rip/kernel/context.h"
#include "rip/kernel/numbers.h"
#include "rip/raster/backendfiles.h"

#include <cstring>
#include <string_view>

namespace rip {
namespace {

// Writes one plane as a complete one-page PDF, with the image as object 1 and what describes it
// behind the samples. pdf_output_open picks the encoding by name, start writes the header and
// opens the image stream, finish_row puts rows into PDF's sample form, and finish closes the
// stream and adds its length, the page, the catalog and the cross-reference table. The objects
// refer to each other by fixed numbers, so the order of the object() calls is part of the format.
constexpr double page_width = 595.6, page_height = 842;

// `encode` is applied to the samples and `decode` is the filter named in the image dictionary, so
// the two must match. With neither, the samples are stored as they are.
struct pdf_encoding {
    std::string_view format;
    ps_value encode; // 0: none
    const char* decode;
};
constexpr pdf_encoding encodings[] = {
    {"pdfraster", "FlateEncode"_n, "FlateDecode"},
    {"pdfrasterflate", "FlateEncode"_n, "FlateDecode"},
    {"pdfrasterlzw", "LZWEncode"_n, "LZWDecode"},
    {"pdfrasterascii85", "ASCII85Encode"_n, "ASCII85Decode"},
    {"pdfrasterasciihex", "ASCIIHexEncode"_n, "ASCIIHexDecode"},
    {"pdfrasteruncompressed", rip_status::ok, nullptr},
};

class pdf_plane final : public file_plane {
public:
    pdf_plane(rip_context* context, const plane_info& info, const pdf_encoding& chosen)
        : file_plane(context, info), encoding(chosen) {}

    rip_status start(const plane_info& info) {
        // Indexed by the number of channels: 1 is gray, 3 is RGB and 4 is CMYK.
        static constexpr const char* spaces[] = {nullptr, "DeviceGray", nullptr, "DeviceRGB", "DeviceCMYK"};
        const auto [channels, depth] = channels_of(bits);
        // Tested before create_file, so that an unsupported depth leaves no file behind.
        if (depth != 1 && depth != 8 && depth != 16)
            return rip_status::configurationerror;
        if (rip_status status = create_file(info); status != rip_status::ok)
            return status;
        text("%%PDF-1.3\n%%\xE3\xE2\xCF\xD3\n");
        object();
        text("<<\n  /Type /XObject\n  /Subtype /Image\n  /Width %d\n  /Height %d\n  /BitsPerComponent %d\n  /Length 2 "
             "0 R\n"
             "  /ColorSpace [\n    /%s\n  ]\n",
             width, height, depth, spaces[channels]);
        if (encoding.decode)
            text("  /Filter /%s\n", encoding.decode);
        text(">> stream\n");
        // Taken directly behind the stream keyword and before the filter is added, so that finish
        // can measure the encoded bytes.
        data_start = ps_file_tell(ps_as_file(target));
        if (failed(error) || !encoding.encode)
            return error;
        return add_filter(encoding.encode, nullptr);
    }

    rip_status finish(rip_context* context) override {
        error = end_filter();
        // The filter has to end first, since it may still hold encoded data. The length is known
        // only now, which is why the image dictionary refers to object 2 for it. The line break
        // before endstream is not counted.
        const int64_t length = ps_file_tell(ps_as_file(target)) - data_start;
        text("\nendstream\n");
        object();
        text("%lld\n", static_cast<long long>(length));
        object();
        text("<<\n  /XObject << /Im1 1 0 R >>\n  /ProcSet [/PDF /ImageB /ImageC]\n>>\n");

        // The image keeps its shape and fills the page in the tighter direction. 2000 by 1000
        // pixels is wide and is drawn 595.6 by 297.8 points; 1000 by 2000 is drawn 421 by 842.
        const bool wide = width / page_width > height / page_height;
        const double ratio = static_cast<double>(width) / height;
        char content[200];
        const rip_status formatted =
            rip_snprintf(content, sizeof content, "%f 0 0 %f 0 0 cm /Im1 Do\n", wide ? page_width : ratio * page_height,
                         wide ? page_width / ratio : page_height);
        if (failed(formatted))
            error = formatted;
        object();
        text("<< /Length 5 0 R >>\nstream\n%sendstream\n", content);
        object();
        text("%zu\n", std::strlen(content));
        object();
        text("<<\n /Type /Page\n  /Resources 3 0 R\n  /Contents 4 0 R\n  /Parent 7 0 R\n  /MediaBox [0 0 %.1f "
             "%.1f]\n\n>>\n",
             page_width, page_height);
        object();
        text("<<\n  /Type /Pages\n  /Kids [ 6 0 R ]\n  /Count 1\n>>\n");
        object();
        text("<<\n  /Type /Catalog\n  /Pages 7 0 R\n>>\nendobj\n");

        const int64_t table = ps_file_tell(ps_as_file(target));
        // Readers find entries by position, so each must take exactly 20 bytes, including the
        // two-byte line end. Entry 0 is the head of the free list, hence one entry more than there
        // are objects.
        text("xref\n0 %d\n%010d %05d %c\r\n", object_count + 1, 0, 65535, 'f');
        for (int i = 0; i < object_count; ++i)
            text("%010lld %05d %c\r\n", static_cast<long long>(offsets[i]), 0, 'n');
        text("trailer\n<<\n  /Size %d\n  /Root 8 0 R\n>>\nstartxref\n%lld\n%%%%EOF\n", object_count + 1,
             static_cast<long long>(table));
        // The base class finishes even after an error, but the earlier error is the one reported.
        const rip_status closed = file_plane::finish(context);
        return failed(error) ? error : closed;
    }

private:
    // Plain text to the file itself. The first error is kept, and nothing is written after it.
    [[gnu::format(printf, 2, 3)]] void text(const char* format, ...) {
        char buffer[1024];
        va_list args;
        va_start(args, format);
        if (!failed(error))
            error = rip_vsnprintf(buffer, sizeof buffer, format, args);
        va_end(args);
        if (!failed(error))
            error = write(buffer, std::strlen(buffer));
    }
    // Ends the object before, if there is one, and starts the next. The offset is read between the
    // two, because the table must point at the object's number. The last object has no successor
    // and writes its own endobj.
    void object() {
        if (object_count)
            text("endobj\n");
        offsets[object_count++] = ps_file_tell(ps_as_file(target));
        text("%d 0 obj\n", object_count);
    }

    // In DeviceGray a 1 bit is white, so bitmaps are inverted. PDF wants 16-bit samples with the
    // high byte first, so the bytes 34 12 become 12 34. Rows of 8-bit channels stay as they are.
    void finish_row(uint8_t* row, int64_t bytes) override {
        if (bits == 1)
            for (int64_t i = 0; i < bytes; ++i)
                row[i] ^= 0xFF; // set bits are black
        else if (channels_of(bits).bits == 16)
            for (int64_t i = 0; i + 1 < bytes; i += 2)
                std::swap(row[i], row[i + 1]);
    }

    const pdf_encoding encoding;
    rip_status error = rip_status::ok;
    int object_count = 0;
    // offsets[i] belongs to object i + 1. The size equals the number of object() calls in start
    // and finish, so another object needs a larger array.
    int64_t offsets[8] = {}, data_start = 0;
};

using pdf_output = file_output<pdf_plane, pdf_encoding>;

} // namespace

// Only the part before a semicolon is compared, and as a whole: "pdfrasterlzw;x" selects LZW and
// is not mistaken for "pdfraster". For an unknown name `output` is left alone.
rip_status pdf_output_open(rip_context*, const char* format, const char*, std::unique_ptr<raster_output>& output) {
    const std::string_view text(format, std::strcspn(format, ";"));
    for (const pdf_encoding& encoding : encodings)
        if (encoding.format == text) {
            output = std::make_unique<pdf_output>(encoding);
            return rip_status::ok;
        }
    return rip_status::configurationerror;
}

} // namespace rip
