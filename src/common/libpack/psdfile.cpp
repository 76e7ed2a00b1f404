#include "common/libpack/psdfile.h"

#include "controller/byteorder.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <zlib.h>

namespace psd {

namespace {

class SectionReader {
public:
    SectionReader(DIZ::IRAInputStream& file, uint64_t position) : m_file(file), m_position(position) {}

    void read(void* buffer, uint64_t count) {
        auto* bytes = static_cast<uint8_t*>(buffer);
        const uint64_t left = uint64_t(std::max<int64_t>(m_file.getLength(), 0));
        uint64_t there = m_position < left ? std::min(count, left - m_position) : 0;
        if (there && !m_file.seek(int64_t(m_position)))
            there = 0;
        uint64_t done = 0;
        while (done < there) {
            const int32_t got = m_file.read(bytes + done, int32_t(std::min<uint64_t>(there - done, 1 << 30)));
            if (got <= 0)
                break;
            done += uint64_t(got);
        }
        std::memset(bytes + done, 0, count - done);
        m_position += count;
    }
    template<class T> T get() {
        uint8_t bytes[sizeof(T)];
        read(bytes, sizeof bytes);
        std::make_unsigned_t<T> value = 0;
        for (uint8_t byte : bytes)
            value = std::make_unsigned_t<T>(uint64_t(value) << 8 | byte);
        return T(value);
    }
    bool isText(const char* text) {
        char bytes[4];
        read(bytes, 4);
        return !std::memcmp(bytes, text, 4);
    }
    void skip(uint64_t count) { m_position += count; }
    uint64_t position() const { return m_position; }

private:
    DIZ::IRAInputStream& m_file;
    uint64_t m_position;
};

uint64_t fileSize(DIZ::IRAInputStream& file) { return uint64_t(std::max<int64_t>(file.getLength(), 0)); }

// No compression gets more than this out of a byte. Sizes that the file can't hold are lies.
bool fitsFile(DIZ::IRAInputStream& file, uint64_t size) { return size / 1100 <= fileSize(file); }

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
    for (size_t start = 0; rowBytes && start + rowBytes <= bytes.size(); start += rowBytes) {
        uint8_t* data = &bytes[start];
        if (sampleBytes == 2) {
            uint16_t value = 0;
            for (size_t x = 0; x < width; ++x) {
                value = uint16_t(value + (data[2 * x] << 8 | data[2 * x + 1]));
                data[2 * x] = uint8_t(value >> 8);
                data[2 * x + 1] = uint8_t(value);
            }
            continue;
        }
        for (size_t i = 1; i < rowBytes; ++i)
            data[i] = uint8_t(data[i] + data[i - 1]);
        if (sampleBytes == 4) {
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
    Plane plane(samples.size() / sampleBytes);
    for (size_t i = 0; i < plane.size(); ++i) {
        if (sampleBytes == 2) {
            plane[i] = samples[2 * i];
            continue;
        }
        const float value = std::bit_cast<float>(DIZ::dizReadUInt32(&samples[4 * i], DIZ::dizBigEndian));
        plane[i] = value > 0 ? uint8_t(std::min(value, 1.0f) * 255) : 0;
    }
    return plane;
}

std::vector<uint8_t> readBytes(SectionReader& reader, uint64_t count) {
    std::vector<uint8_t> bytes(count);
    reader.read(bytes.data(), count);
    return bytes;
}

unsigned sampleBytesOf(const DocumentInfo& document) {
    return document.depth == 8 || document.depth == 16 || document.depth == 32 ? document.depth / 8 : 0;
}

// Layer records with the places of their channels.
std::vector<LayerRecord> parseLayers(DIZ::IRAInputStream& file, SectionReader& reader) {
    std::vector<LayerRecord> layers;
    const uint32_t count = uint32_t(std::abs(int32_t(reader.get<int16_t>())));
    for (uint32_t i = 0; i < count; ++i) {
        LayerRecord layer;
        layer.top = reader.get<int32_t>();
        layer.left = reader.get<int32_t>();
        layer.bottom = reader.get<int32_t>();
        layer.right = reader.get<int32_t>();
        layer.channels.resize(reader.get<uint16_t>());
        for (auto& channel : layer.channels) {
            channel.id = reader.get<int16_t>();
            channel.length = reader.get<uint32_t>();
        }
        if (!reader.isText("8BIM") || reader.position() > fileSize(file))
            return layers;
        reader.skip(8); // blend mode, opacity, clipping, flags
        reader.skip(reader.get<uint32_t>());
        layers.push_back(std::move(layer));
    }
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
    if (!reader.isText("8BPS") || reader.get<uint16_t>() != 1 || reader.get<uint32_t>() || reader.get<uint16_t>())
        return std::nullopt;
    DocumentInfo document;
    document.channels = reader.get<uint16_t>();
    document.height = reader.get<uint32_t>();
    document.width = reader.get<uint32_t>();
    document.depth = reader.get<uint16_t>();
    document.mode = reader.get<uint16_t>();
    for (Section* section : {&document.colorModeData, &document.resources, &document.layers}) {
        section->length = reader.get<uint32_t>();
        section->offset = reader.position();
        reader.skip(section->length);
    }
    const uint64_t size = fileSize(file), start = reader.position();
    document.imageData = {start, size > start ? size - start : 0};
    return document;
}

std::string readSection(DIZ::IRAInputStream& file, const Section& section, uint64_t limit) {
    const uint64_t size = fileSize(file);
    std::string bytes(section.offset < size ? std::min({section.length, limit, size - section.offset}) : 0, '\0');
    SectionReader(file, section.offset).read(bytes.data(), bytes.size());
    return bytes;
}

std::string readICCProfile(DIZ::IRAInputStream& file, const DocumentInfo& document) {
    constexpr uint16_t iccProfile = 1039;
    SectionReader reader(file, document.resources.offset);
    const uint64_t end = std::min(document.resources.offset + document.resources.length, fileSize(file));
    while (reader.position() < end) {
        char signature[4];
        reader.read(signature, 4);
        if (std::memcmp(signature, "8BIM", 4) && std::memcmp(signature, "psdM", 4))
            break;
        const auto id = reader.get<uint16_t>();
        reader.skip(reader.get<uint8_t>() | 1u); // its name, together with the length an even number of bytes
        const uint64_t length = reader.get<uint32_t>();
        if (id == iccProfile)
            return readSection(file, {reader.position(), length}, UINT64_MAX);
        reader.skip(length + (length & 1));
    }
    return {};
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
            SectionReader block = reader;
            layers = parseLayers(file, block);
        }
        reader.skip(size);
    }
    return layers;
}

Plane loadLayerChannel(DIZ::IRAInputStream& file, const DocumentInfo& document, const LayerRecord& layer,
                       const ChannelRecord& channel) {
    const unsigned sampleBytes = sampleBytesOf(document);
    const uint64_t width = layer.width(), height = layer.height();
    if (!width || !height || width > UINT32_MAX / height)
        return {};
    const uint64_t size = width * height * sampleBytes;
    if (!size || !fitsFile(file, size))
        return {};
    if (channel.length < 2 || !channel.offset)
        return channel.id == -1 ? Plane(width * height) : Plane();

    SectionReader reader(file, channel.offset);
    const auto compression = reader.get<uint16_t>();
    std::vector<uint8_t> samples;
    if (compression == 0) {
        samples = readBytes(reader, size);
    } else if (compression == 1) {
        uint64_t bytes = 0;
        for (uint64_t row = 0; row < height; ++row)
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
        const auto counts = readBytes(reader, 2 * height * document.channels);
        for (uint32_t i = 0; i < count; ++i) {
            packedSizes.push_back(0);
            for (uint64_t row = i * height; row < (i + 1) * height; ++row)
                packedSizes.back() += DIZ::dizReadUInt16(&counts[2 * row], DIZ::dizBigEndian);
        }
        if (std::all_of(packedSizes.begin(), packedSizes.end(), [](uint64_t packed) { return !packed; }))
            return {};
    }
    std::vector<Plane> planes;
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
