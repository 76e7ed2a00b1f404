// Photoshop documents as images: the merged picture, or one layer. 8 bits, whatever the file has.
#include "common/libpack/imageframe.h"
#include "common/libpack/psdfile.h"

namespace DIZ {

namespace {

shared_ptr<IDOMColorSpace> spaceOfMode(IEDLClassFactory* factory, IRAInputStream& file,
                                       const psd::DocumentInfo& document) {
    const std::string profile = psd::parseResourceBlocks(file, document).iccProfile;
    // The device space goes along with the profile, and is the result itself when the document has
    // none.
    auto profiled = [&](const shared_ptr<IDOMColorSpace>& space) {
        return profile.empty() ? space : spaceOfProfile(factory, profile.data(), uint32_t(profile.size()), space);
    };
    switch (document.mode) {
    case psd::grayscale:
        return profiled(IDOMColorSpaceDeviceGray::create(factory));
    case psd::rgb:
        return profiled(IDOMColorSpaceDeviceRGB::create(factory));
    case psd::cmyk:
        return profiled(IDOMColorSpaceDeviceCMYK::create(factory));
    case psd::lab: // a byte of 128 is neutral
        return profiled(IDOMColorSpaceLAB::create(factory, 0.9642f, 1, 0.8249f, 0, 0, 0, -128, 127, -128, 127));
    case psd::indexed: {
        constexpr uint32_t entries = 256;
        // The palette holds 256 values of the first component, then 256 of the second and of the
        // third. readSection cuts the string at the end of the file, so the size tells whether all
        // 768 bytes are there.
        const std::string planes = psd::readSection(file, document.colorModeData, 3 * entries);
        if (planes.size() < 3 * entries)
            throwError(errImageDecode, "The image's palette is cut");
        CEDLVector<uint8_t> table;
        // The table wants the three components of an entry side by side: entry 5 comes from bytes
        // 5, 261 and 517.
        for (uint32_t i = 0; i < entries; ++i)
            for (uint32_t component = 0; component < 3; ++component)
                table.push_back(uint8_t(planes[component * entries + i]));
        return IDOMColorSpaceIndexed::createFromTable(factory, profiled(IDOMColorSpaceDeviceRGB::create(factory)),
                                                      table);
    }
    default:
        throwError(errImageDecode, "Photoshop documents of this colour mode can't be read");
    }
}

class CPSDImageFrameReader : public CImageFrameReader {
public:
    // Everything is decoded here, and the scan lines are later served from memory. Layer 0 is the
    // merged picture; 1 is the lowest layer. The space has to be known first, as its number of
    // components decides how many planes are colours.
    CPSDImageFrameReader(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream, uint16_t layer) {
        const auto file = openRandomAccess(factory, stream);
        const auto document = psd::parseDocumentInfo(*file);
        if (!document)
            throwError(errImageDecode, "The image is no Photoshop document");
        m_info.space = spaceOfMode(factory, *file, *document);
        m_info.bits = 8;
        const uint32_t colors = m_info.space->getNumComponents();
        if (layer == 0) {
            m_info.width = document->width;
            m_info.height = document->height;
            m_planes = psd::parseMergedImageData(*file, *document, colors);
        } else {
            openLayer(*file, *document, layer, colors);
        }
        // This also catches a layer number that is too high and colour planes that couldn't be
        // read, since both leave too few planes.
        if (m_planes.size() != m_info.channels())
            throwError(errImageDecode, "The document has no such picture");
        // Only the colours are inverted. Alpha comes after them, at the index `colors`, and stays
        // as it is.
        m_inverted = document->mode == psd::cmyk ? colors : 0;
    }

    void readScanLine(uint8_t* buffer, uint64_t size) override {
        checkBuffer(buffer, size);
        checkRow(m_nextRow);
        // Each plane holds width times height bytes, so a row starts at the row number times the
        // width. The samples of a pixel are put side by side: with 4 channels, channel 1 of pixel
        // 2 goes to byte 9.
        const size_t width = m_info.width, channels = m_planes.size();
        for (size_t channel = 0; channel < channels; ++channel) {
            const uint8_t* from = m_planes[channel].data() + m_nextRow * width;
            // The exclusive or with 0xFF turns a value into 255 minus it, so 0 becomes 255.
            const uint8_t flip = channel < m_inverted ? 0xFF : 0; // files hold the paper that shows, not the ink
            for (size_t x = 0; x < width; ++x)
                buffer[x * channels + channel] = from[x] ^ flip;
        }
        ++m_nextRow;
    }
    void skipScanLines(uint32_t count) override {
        // The sum is made in 64 bits and stops at the height, so skipping too far leaves the
        // reader behind the last row.
        m_nextRow = std::min<uint64_t>(uint64_t(m_nextRow) + count, m_info.height);
    }

private:
    // The number counts from 1, as 0 is handled by the constructor. If it is too high, there are
    // no planes, and the constructor reports that.
    void openLayer(IRAInputStream& file, const psd::DocumentInfo& document, uint16_t number, uint32_t colors) {
        const auto layers = psd::parseLayerInfo(file, document);
        if (number > layers.size())
            return;
        const auto& layer = layers[number - 1];
        m_info.width = layer.width();
        m_info.height = layer.height();
        psd::Plane alpha;
        for (const auto& channel : layer.channels) {
            // One plane more than there are colours is let through, and is taken for alpha below.
            // Once it is there, the remaining channels are ignored.
            if (channel.id < -1 || channel.id > 3 || m_planes.size() > colors)
                continue; // masks
            psd::Plane plane = psd::loadLayerChannel(file, document, layer, channel);
            if (plane.empty())
                continue;
            // Transparency may come before the colours in the file, so it is set aside and added
            // last. The colours keep the order of the channel records.
            if (channel.id == -1)
                alpha = std::move(plane);
            else
                m_planes.push_back(std::move(plane));
        }
        // The surplus plane takes the place of the layer's transparency if there was any.
        if (m_planes.size() > colors) {
            alpha = std::move(m_planes.back());
            m_planes.pop_back();
        }
        if (!alpha.empty()) {
            m_planes.push_back(std::move(alpha));
            // The extra channel is announced only together with its plane, so that the number of
            // channels and of planes agree.
            m_info.extraChannel = eECAlpha;
        }
    }

    std::vector<psd::Plane> m_planes; // colours, then alpha
    size_t m_inverted = 0;            // planes
    uint64_t m_nextRow = 0;
};

} // namespace

shared_ptr<IImageDecoder> createPSDImageDecoder(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                                uint16_t layer) {
    // The lambda makes a new reader, and so decodes the document again, each time it is called. It
    // holds the factory as a plain pointer, which must stay valid as long as the lambda can be
    // called.
    return new CRCObjectSingle<CStreamImageDecoder>(
        factory, stream, [factory, layer](const shared_ptr<IInputStream>& source) -> shared_ptr<IImageFrame> {
            return new CRCObjectSingle<CPSDImageFrameReader>(factory, source, layer);
        });
}

} // namespace DIZ
