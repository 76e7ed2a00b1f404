/*
 * Finds the parts of a Photoshop file through a stream and decodes its channels into planes of
 * bytes. parseDocumentInfo comes first, because the sections it fills in tell the other functions
 * where to look. parseLayerInfo then gives the layer and channel records that loadLayerChannel
 * takes, while parseMergedImageData needs only the document. The parsers read through
 * SectionReader, which gives zeros past the end of the file, so a truncated file shows by position
 * and not by a failed read. Samples are unpacked at the depth of the file and narrowed to 8 bits
 * last.
 */
#include "common/libpack/psdfile.h"

#include "controller/values/byteorder.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <zlib.h>

namespace psd {

namespace {

// Copies share the stream, but each has its own position. A function that takes a reader by value
// can therefore read into a block without moving the caller's reader, which then skips the block
// by its stated length.
class SectionReader {
public:
    SectionReader(DIZ::IRAInputStream& file, uint64_t position) : m_file(file), m_position(position) {}

    // Fills the whole buffer whatever happens. With 100 bytes in the file, a read of 4 at position
    // 98 gives two bytes from the file and two zeros, and the position becomes 102.
    void read(void* buffer, uint64_t count) {
        auto* bytes = static_cast<uint8_t*>(buffer);
        const uint64_t left = uint64_t(std::max<int64_t>(m_file.getLength(), 0));
        uint64_t there = m_position < left ? std::min(count, left - m_position) : 0;
        if (there && !m_file.seek(int64_t(m_position)))
            there = 0;
        uint64_t done = 0;
        while (done < there) {
            // The stream counts in 32 bits, so a request is cut to 1 << 30 bytes; the loop also
            // carries on after a short read.
            const int32_t got = m_file.read(bytes + done, int32_t(std::min<uint64_t>(there - done, 1 << 30)));
            if (got <= 0)
                break;
            done += uint64_t(got);
        }
        std::fill_n(bytes + done, count - done, uint8_t(0));
        m_position += count;
    }
    template<class T> T get() {
        uint8_t bytes[sizeof(T)];
        read(bytes, sizeof bytes);
        // The value is built up unsigned and cast at the end: the bytes FF FE give 65534, which as
        // int16_t is -2.
        std::make_unsigned_t<T> value = 0;
        for (uint8_t byte : bytes)
            value = std::make_unsigned_t<T>(uint64_t(value) << 8 | byte);
        return T(value);
    }
    // The four bytes are used up whether they match or not, so callers stop at a mismatch instead
    // of trying another text.
    bool isText(const char* text) {
        char bytes[4];
        read(bytes, 4);
        return !std::memcmp(bytes, text, 4);
    }
    // Nothing is checked here. A position beyond the file is allowed, and reads from there give
    // zeros.
    void skip(uint64_t count) { m_position += count; }
    uint64_t position() const { return m_position; }

private:
    DIZ::IRAInputStream& m_file;
    uint64_t m_position;
};

// A negative length counts as an empty file; cast directly it would become a huge size.
uint64_t fileSize(DIZ::IRAInputStream& file) { return uint64_t(std::max<int64_t>(file.getLength(), 0)); }

// No compression gets more than this out of a byte. Sizes that the file can't hold are lies.
bool fitsFile(DIZ::IRAInputStream& file, uint64_t size) { return size / 1100 <= fileSize(file); }

// A control byte below 128 is followed by that many bytes plus one to copy, and one above 128 by a
// byte to repeat 257 - control times. So 02 10 20 30 gives 10 20 30, and FE 41 gives 41 41 41. 128
// itself does nothing. Counts are cut to what is left on both sides, and output that isn't reached
// keeps the zeros it was resized with.
void decodePackBits(const std::vector<uint8_t>& source, std::vector<uint8_t>& out) {
    size_t from = 0, to = 0;
    while (to < out.size() && from < source.size()) {
        const uint8_t control = source[from++];
        if (control < 128) {
            const size_t count = std::min({size_t(control) + 1, source.size() - from, out.size() - to});
            std::copy_n(source.begin() + long(from), count, out.begin() + long(to));
            from += count;
            to += count;
        } else if (control > 128 && from < source.size()) {
            const size_t count = std::min(size_t(257 - control), out.size() - to);
            std::fill_n(out.begin() + long(to), count, source[from++]);
            to += count;
        }
    }
}

// Damaged data give what came before the damage.
void inflateAll(std::vector<uint8_t>& source, std::vector<uint8_t>& out) {
    z_stream stream{};
    if (inflateInit(&stream) != Z_OK)
        return;
    stream.next_in = source.data();
    stream.avail_in = uInt(source.size());
    stream.next_out = out.data();
    // zlib counts its output space in uInt, so a large plane is offered in parts. When the input
    // runs out early, the next call can make no progress, returns something other than Z_OK and so
    // ends the loop.
    for (size_t left = out.size(); left;) {
        const uInt part = uInt(std::min<size_t>(left, 1 << 30));
        stream.avail_out = part;
        const int result = inflate(&stream, Z_NO_FLUSH);
        left -= part - stream.avail_out;
        if (result != Z_OK)
            break;
    }
    inflateEnd(&stream);
}

// Each value is stored as its difference from the one before it. Floats are split into planes of their bytes first.
void undoPrediction(std::vector<uint8_t>& bytes, size_t width, unsigned sampleBytes) {
    const size_t rowBytes = width * sampleBytes;
    std::vector<uint8_t> row(rowBytes);
    // The sums start afresh in each row. The test of rowBytes keeps a width of 0 from looping
    // forever.
    for (size_t start = 0; rowBytes && start + rowBytes <= bytes.size(); start += rowBytes) {
        uint8_t* data = &bytes[start];
        if (sampleBytes == 2) {
            uint16_t value = 0;
            for (size_t x = 0; x < width; ++x) {
                // 16-bit samples are added as whole big-endian numbers, so that a carry reaches
                // the high byte; the sum wraps at 65536.
                value = uint16_t(value + (data[2 * x] << 8 | data[2 * x + 1]));
                data[2 * x] = uint8_t(value >> 8);
                data[2 * x + 1] = uint8_t(value);
            }
            continue;
        }
        for (size_t i = 1; i < rowBytes; ++i)
            data[i] = uint8_t(data[i] + data[i - 1]);
        if (sampleBytes == 4) {
            // The row holds the first bytes of all samples, then all second bytes and so on. With
            // a width of 2, sample 0 is made of the row's bytes 0, 2, 4 and 6. The copy is needed
            // because the samples are written over the planes they come from.
            std::copy_n(data, rowBytes, row.begin());
            for (size_t x = 0; x < width; ++x)
                for (size_t part = 0; part < 4; ++part)
                    data[4 * x + part] = row[part * width + x];
        }
    }
}

// To 8 bits: the high byte of integers, floats from 0 to 1.
Plane toBytes(std::vector<uint8_t> samples, unsigned sampleBytes) {
    if (sampleBytes == 1)
        return samples;
    // sampleBytes must be 1, 2 or 4 here. Callers return before this when sampleBytesOf gives 0,
    // which would otherwise divide by zero.
    Plane plane(samples.size() / sampleBytes);
    for (size_t i = 0; i < plane.size(); ++i) {
        if (sampleBytes == 2) {
            plane[i] = samples[2 * i];
            continue;
        }
        const float value = std::bit_cast<float>(DIZ::dizReadUInt32(&samples[4 * i], DIZ::dizBigEndian));
        // The comparison is false for NaN as well as for negative values, so both become 0. 0.5
        // gives 127, and anything above 1 gives 255.
        plane[i] = value > 0 ? uint8_t(std::min(value, 1.0f) * 255) : 0;
    }
    return plane;
}

// The memory is taken before anything is read, so callers limit the count by the size of the file
// first.
std::vector<uint8_t> readBytes(SectionReader& reader, uint64_t count) {
    std::vector<uint8_t> bytes(count);
    reader.read(bytes.data(), count);
    return bytes;
}

// 0 stands for a depth that can't be decoded, among them 1 bit. It makes the computed size of a
// plane 0, and the loaders return nothing for that.
unsigned sampleBytesOf(const DocumentInfo& document) {
    return document.depth == 8 || document.depth == 16 || document.depth == 32 ? document.depth / 8 : 0;
}

std::string readText(SectionReader& reader, size_t length) {
    std::string text(length, '\0');
    reader.read(text.data(), length);
    return text;
}

// The order of the edges is that of the file. The template serves layers and masks, which name
// their edges alike.
template<class Record> void readRectangle(SectionReader& reader, Record& record) {
    for (int32_t* edge : {&record.top, &record.left, &record.bottom, &record.right})
        *edge = reader.get<int32_t>();
}

// A layer has one mask or two; densities and feathers follow the last one.
void parseMasks(SectionReader reader, uint64_t end, LayerRecord& layer) {
    constexpr uint8_t isVectorMask = 8, hasParameters = 16;
    // The second mask takes 1 byte of flags, 1 of colour and 16 of rectangle, which is 18. A
    // single mask takes the same 18, and at most 1 byte that tells which parameters follow, 1 of
    // density and 8 of feather, which is 28.
    constexpr uint64_t secondMaskSize = 18, longestSingleMask = 28;
    const bool isSingle = end - reader.position() <= longestSingleMask;
    MaskRecord mask;
    readRectangle(reader, mask);
    mask.defaultColor = reader.get<uint8_t>();
    uint8_t flags = reader.get<uint8_t>();
    (flags & isVectorMask ? layer.vectorMask : layer.layerMask) = mask;
    // The second mask has its flags and colour before the rectangle, the first one after it. The
    // scratch mask is used again, as all its fields read so far are overwritten.
    if (!isSingle && reader.position() + secondMaskSize <= end) {
        const uint8_t realFlags = reader.get<uint8_t>();
        mask.defaultColor = reader.get<uint8_t>();
        readRectangle(reader, mask);
        (realFlags & isVectorMask ? layer.vectorMask : layer.layerMask) = mask;
        flags |= realFlags;
    }
    // The flag for parameters may have come with either mask, which is why the flags were joined
    // above.
    uint8_t given = flags & hasParameters ? reader.get<uint8_t>() : 0;
    for (std::optional<MaskRecord>* kind : {&layer.layerMask, &layer.vectorMask}) {
        // Parameters for a mask that the layer lacks still take up bytes. They are read into the
        // scratch mask so that the next ones are found at the right place.
        MaskRecord& target = *kind ? **kind : mask;
        if (given & 1)
            target.density = reader.get<uint8_t>();
        if (given & 2)
            target.feather = std::bit_cast<double>(reader.get<uint64_t>());
        // Two bits belong to each mask, the layer mask first. A value of 9 means a density for the
        // layer mask and, after the shift leaves 2, a feather for the vector mask.
        given >>= 2;
    }
}

// Masks, names and the layer's place among the folders.
void parseExtraData(SectionReader reader, uint64_t end, LayerRecord& layer) {
    const uint64_t maskLength = reader.get<uint32_t>();
    if (maskLength)
        parseMasks(reader, reader.position() + maskLength, layer);
    reader.skip(maskLength);
    reader.skip(reader.get<uint32_t>()); // blending ranges
    layer.name = readText(reader, reader.get<uint8_t>());
    // The length byte, the name and the padding together fill a multiple of 4 bytes. A name of 5
    // letters takes 1 + 5 and 2 more, which is 8.
    reader.skip(3 - layer.name.size() % 4);
    // 12 bytes are the smallest block: signature, key and length.
    while (reader.position() + 12 <= end && reader.isText("8BIM")) {
        const std::string key = readText(reader, 4);
        // Lengths are rounded up to a multiple of 4, so 5 becomes 8.
        const uint64_t length = (uint64_t(reader.get<uint32_t>()) + 3) & ~uint64_t(3);
        SectionReader block = reader;
        if (key == "lsct")
            layer.divider = SectionDivider(block.get<uint32_t>());
        if (key == "luni") {
            // The count comes from the file and may be far too large, so the position is compared
            // with the end before each character.
            for (uint32_t left = block.get<uint32_t>(); left && block.position() < end; --left)
                layer.unicodeName += char16_t(block.get<uint16_t>());
        }
        reader.skip(length);
    }
}

// A folder lies above its layers, and below them is a record that ends it.
void findParents(std::vector<LayerRecord>& layers) {
    // The stack holds the folders around the current record, walking from the top layer down. For
    // the records end, plain, folder, plain at 0 to 3, the folder at 2 is pushed, 1 and 0 get it
    // as their parent, and 0 then closes it. An end without a folder is ignored.
    std::vector<size_t> open;
    for (size_t i = layers.size(); i-- > 0;) {
        // The parent is set before the push, so a folder gets the one around it and not itself.
        if (!open.empty())
            layers[i].parent = open.back();
        if (layers[i].divider == openFolder || layers[i].divider == closedFolder)
            open.push_back(i);
        else if (layers[i].divider == endOfFolder && !open.empty())
            open.pop_back();
    }
}

enum ResourceID : uint16_t {
    alphaNames = 1006,
    thumbnail = 1036,
    iccProfile = 1039,
    versionInfo = 1057,
    exifData = 1058,
    xmpData = 1060,
    displayInfo = 1077,
};

// Only the channels that parseResourceBlocks has made room for are filled in. If a list is shorter
// than that, the rest keep their defaults. Other ids are passed over, as the caller skips the
// block by its length anyway.
void parseResource(DIZ::IRAInputStream& file, uint16_t id, const Section& block, ResourceBlockSet& resources) {
    SectionReader reader(file, block.offset);
    const uint64_t end = std::min(block.offset + block.length, fileSize(file));
    switch (id) {
    case alphaNames:
        for (AlphaChannelInfo& channel : resources.alphaChannels) {
            if (reader.position() >= end)
                break;
            channel.name = readText(reader, reader.get<uint8_t>());
        }
        break;
    case displayInfo:
        reader.skip(4); // version
        for (AlphaChannelInfo& channel : resources.alphaChannels) {
            if (reader.position() >= end)
                break;
            channel.colorSpace = reader.get<uint16_t>();
            for (uint16_t& component : channel.color)
                component = reader.get<uint16_t>();
            channel.opacity = reader.get<uint16_t>();
            channel.mode = reader.get<uint8_t>();
        }
        break;
    case thumbnail: {
        reader.skip(4); // format
        resources.thumbnail.width = reader.get<uint32_t>();
        resources.thumbnail.height = reader.get<uint32_t>();
        reader.skip(8); // sizes when it is decoded
        const uint32_t size = reader.get<uint32_t>();
        // The picture starts 4 bytes after its size, and no more of it is read than the whole
        // block is long.
        resources.thumbnail.jpeg = readSection(file, {reader.position() + 4, size}, block.length);
        break;
    }
    case versionInfo:
        reader.skip(4);
        resources.containsRealMergedData = reader.get<uint8_t>();
        break;
    case iccProfile:
        resources.iccProfile = readSection(file, block, UINT64_MAX);
        break;
    case exifData:
        resources.exif = readSection(file, block, UINT64_MAX);
        break;
    case xmpData:
        resources.xmp = readSection(file, block, UINT64_MAX);
        break;
    }
}

// Layer records with the places of their channels.
std::vector<LayerRecord> parseLayers(DIZ::IRAInputStream& file, SectionReader& reader) {
    std::vector<LayerRecord> layers;
    // The count can be negative, and only its magnitude matters here. It is widened first, since
    // 32768 doesn't fit into int16_t.
    const uint32_t count = uint32_t(std::abs(int32_t(reader.get<int16_t>())));
    for (uint32_t i = 0; i < count; ++i) {
        LayerRecord layer;
        readRectangle(reader, layer);
        layer.channels.resize(reader.get<uint16_t>());
        for (auto& channel : layer.channels) {
            channel.id = reader.get<int16_t>();
            channel.length = reader.get<uint32_t>();
        }
        // Returning here leaves the offsets of the earlier layers at 0, since they are set only
        // after the last record. loadLayerChannel takes that as a channel without data.
        if (!reader.isText("8BIM") || reader.position() > fileSize(file))
            return layers;
        layer.blendMode = readText(reader, 4);
        layer.opacity = reader.get<uint8_t>();
        layer.clipping = reader.get<uint8_t>();
        layer.visible = !(reader.get<uint8_t>() & 2);
        reader.skip(1);
        const uint64_t extraLength = reader.get<uint32_t>();
        parseExtraData(reader, std::min(reader.position() + extraLength, fileSize(file)), layer);
        reader.skip(extraLength);
        layers.push_back(std::move(layer));
    }
    // The channel data follow all the records in the same order, without offsets of their own.
    // Each place is thus the sum of the lengths before it, and the records can't be reordered
    // before this loop.
    for (auto& layer : layers) {
        for (auto& channel : layer.channels) {
            channel.offset = reader.position();
            reader.skip(channel.length);
        }
    }
    return layers;
}

} // namespace

std::optional<DocumentInfo> parseDocumentInfo(DIZ::IRAInputStream& file) {
    SectionReader reader(file, 0);
    // The tests also move the reader: signature, version and six bytes that must be zero. They
    // have to stay in this order, as the fields below follow directly.
    if (!reader.isText("8BPS") || reader.get<uint16_t>() != 1 || reader.get<uint32_t>() || reader.get<uint16_t>())
        return std::nullopt;
    DocumentInfo document;
    document.channels = reader.get<uint16_t>();
    document.height = reader.get<uint32_t>();
    document.width = reader.get<uint32_t>();
    document.depth = reader.get<uint16_t>();
    document.mode = ColorMode(reader.get<uint16_t>());
    // Each section starts with its length and lies right behind the one before it. The lengths are
    // kept as the file states them, so users of a section limit them by the file's size.
    for (Section* section : {&document.colorModeData, &document.resources, &document.layers}) {
        section->length = reader.get<uint32_t>();
        section->offset = reader.position();
        reader.skip(section->length);
    }
    const uint64_t size = fileSize(file), start = reader.position();
    // The image data have no length of their own and reach to the end of the file.
    document.imageData = {start, size > start ? size - start : 0};
    return document;
}

std::string readSection(DIZ::IRAInputStream& file, const Section& section, uint64_t limit) {
    const uint64_t size = fileSize(file);
    // Unlike a SectionReader, this doesn't fill up with zeros: the string is cut at the end of the
    // file, so callers can tell from its size that something is missing.
    std::string bytes(section.offset < size ? std::min({section.length, limit, size - section.offset}) : 0, '\0');
    SectionReader(file, section.offset).read(bytes.data(), bytes.size());
    return bytes;
}

ResourceBlockSet parseResourceBlocks(DIZ::IRAInputStream& file, const DocumentInfo& document) {
    ResourceBlockSet resources;
    // The channels must exist before the blocks are read, as parseResource only walks over them. A
    // document with 5 channels gets 2, one with 3 or fewer gets none.
    resources.alphaChannels.resize(size_t(std::max(document.channels - 3, 0)));
    SectionReader reader(file, document.resources.offset);
    const uint64_t end = std::min(document.resources.offset + document.resources.length, fileSize(file));
    while (reader.position() < end) {
        char signature[4];
        reader.read(signature, 4);
        if (std::memcmp(signature, "8BIM", 4) && std::memcmp(signature, "psdM", 4))
            break;
        const auto id = reader.get<uint16_t>();
        // With the length byte, a name of 4 letters takes 1 + 5 bytes and one of 3 takes 1 + 3. An
        // empty name still has one byte of padding.
        reader.skip(reader.get<uint8_t>() | 1u); // its name, together with the length an even number of bytes
        const uint64_t length = reader.get<uint32_t>();
        parseResource(file, id, {reader.position(), length}, resources);
        // The data are padded to an even size too, but the length doesn't include that byte.
        reader.skip(length + (length & 1));
    }
    return resources;
}

std::vector<LayerRecord> parseLayerInfo(DIZ::IRAInputStream& file, const DocumentInfo& document) {
    if (!document.layers.length)
        return {};
    SectionReader first(file, document.layers.offset);
    const uint64_t end = std::min(document.layers.offset + document.layers.length, fileSize(file));
    const uint64_t length = first.get<uint32_t>();
    std::vector<LayerRecord> layers;
    if (length)
        layers = parseLayers(file, first);

    // Documents of 16 and 32 bits keep theirs in a block behind the masks that hold for all layers.
    SectionReader reader(file, document.layers.offset + 4 + length);
    if (reader.position() < end)
        reader.skip(reader.get<uint32_t>());
    while (reader.position() + 12 <= end && reader.isText("8BIM")) {
        char key[4];
        reader.read(key, 4);
        const uint64_t size = (uint64_t(reader.get<uint32_t>()) + 3) & ~uint64_t(3);
        if (!std::memcmp(key, "Lr16", 4) || !std::memcmp(key, "Lr32", 4)) {
            // A copy parses the layers, so that the skip below still starts at the beginning of
            // the block. Layers found here replace the ones from above.
            SectionReader block = reader;
            layers = parseLayers(file, block);
        }
        reader.skip(size);
    }
    // Parents are indices into the list, so they are set once it is final.
    findParents(layers);
    return layers;
}

Plane loadLayerChannel(DIZ::IRAInputStream& file, const DocumentInfo& document, const LayerRecord& layer,
                       const ChannelRecord& channel) {
    const unsigned sampleBytes = sampleBytesOf(document);
    // The channel -2 belongs to the vector mask where there is one, -3 always to the layer mask.
    const std::optional<MaskRecord>& mask = channel.id == -2 && layer.vectorMask ? layer.vectorMask : layer.layerMask;
    const bool isMask = channel.id < -1;
    if (isMask && !mask)
        return {};
    const uint64_t width = isMask ? extent(mask->left, mask->right) : layer.width();
    const uint64_t height = isMask ? extent(mask->top, mask->bottom) : layer.height();
    // Dividing avoids an overflow in the test. The product then fits into 32 bits, and four times
    // that into the 64 bits of size.
    if (!width || !height || width > UINT32_MAX / height)
        return {};
    const uint64_t size = width * height * sampleBytes;
    if (!size || !fitsFile(file, size))
        return {};
    // Without data a mask is filled with its default colour and transparency with 0, while a
    // colour channel counts as missing.
    if (channel.length < 2 || !channel.offset) {
        const uint8_t fill = isMask ? mask->defaultColor : 0;
        return channel.id < 0 ? Plane(width * height, fill) : Plane();
    }

    SectionReader reader(file, channel.offset);
    const auto compression = reader.get<uint16_t>();
    std::vector<uint8_t> samples;
    if (compression == 0) {
        samples = readBytes(reader, size);
    } else if (compression == 1) {
        uint64_t bytes = 0;
        // A table with the packed size of each row comes first. Only the sum is needed, as the
        // rows are decoded in one go.
        for (uint64_t row = 0; row < height && reader.position() < fileSize(file); ++row)
            bytes += reader.get<uint16_t>();
        if (!bytes)
            return {};
        samples.resize(size);
        decodePackBits(readBytes(reader, std::min(bytes, fileSize(file))), samples);
    } else if (compression == 2 || compression == 3) {
        if (channel.length == 2)
            return {};
        samples.resize(size);
        auto packed = readBytes(reader, std::min<uint64_t>(channel.length - 2, fileSize(file)));
        inflateAll(packed, samples);
        if (compression == 3)
            undoPrediction(samples, width, sampleBytes);
    }
    // Any other compression leaves the samples empty, and so the plane.
    return toBytes(std::move(samples), sampleBytes);
}

std::vector<Plane> parseMergedImageData(DIZ::IRAInputStream& file, const DocumentInfo& document, uint32_t count) {
    const unsigned sampleBytes = sampleBytesOf(document);
    const uint64_t height = document.height, samples = uint64_t(document.width) * height;
    const uint64_t size = samples * sampleBytes;
    if (!document.imageData.length || !samples || samples > UINT32_MAX || !size || !fitsFile(file, size))
        return {};
    SectionReader reader(file, document.imageData.offset);
    const auto compression = reader.get<uint16_t>();
    if (compression > 1)
        return {};
    count = std::min<uint32_t>(count, document.channels);
    std::vector<uint64_t> packedSizes;
    if (compression == 1) {
        // The table covers all channels of the document, even when fewer are wanted: 3 channels of
        // 100 rows take 600 bytes. It must be read whole for the reader to arrive at the first
        // plane.
        const uint64_t countsSize = 2 * height * document.channels;
        if (countsSize > fileSize(file))
            return {};
        const auto counts = readBytes(reader, countsSize);
        for (uint32_t i = 0; i < count; ++i) {
            packedSizes.push_back(0);
            // The sizes for channel i start at row i * height of the table.
            for (uint64_t row = i * height; row < (i + 1) * height; ++row)
                packedSizes.back() += DIZ::dizReadUInt16(&counts[2 * row], DIZ::dizBigEndian);
        }
        // Sizes that are all 0 mean that there is no picture; without this test it would come out
        // as planes of zeros.
        if (std::all_of(packedSizes.begin(), packedSizes.end(), [](uint64_t packed) { return !packed; }))
            return {};
    }
    std::vector<Plane> planes;
    // The planes lie one after another, so each read leaves the reader at the start of the next
    // one.
    for (uint32_t i = 0; i < count; ++i) {
        std::vector<uint8_t> plane;
        if (compression == 0) {
            plane = readBytes(reader, size);
        } else {
            plane.resize(size);
            decodePackBits(readBytes(reader, std::min(packedSizes[i], fileSize(file))), plane);
        }
        planes.push_back(toBytes(std::move(plane), sampleBytes));
    }
    return planes;
}

} // namespace psd
