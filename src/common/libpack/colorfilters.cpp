// Filters that bring images to other colour spaces.
#include "common/libpack/filterframe.h"

#include "common/libcmm/complexcolor.h"
#include "common/support/colorlookup.h"
#include "common/support/simplecolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domdevicen.h"
#include "dom/paint/domfunction.h"

#include <cstring>
#include <numeric>
#include <optional>

namespace DIZ {

namespace {

// Frames of 8 bits with the colours of Indexed and DeviceN images in the base space.
class CBaseSpaceFrame : public CFilterFrame {
public:
    // The initializers take the source's depth and channel count out of m_info before the body
    // overwrites it with the new depth and space. From then on m_info.channels() means the base
    // space's components plus the extra channel, if there is one.
    CBaseSpaceFrame(const shared_ptr<IImageFrame>& source, const shared_ptr<IDOMColorSpace>& base)
        : CFilterFrame(source), m_rows(source), m_sourceBits(m_info.bits), m_sourceChannels(m_info.channels()),
          m_components(base->getNumComponents()) {
        m_info.bits = 8;
        m_info.space = base;
        // Without a scaler extraByte passes samples through unchanged, which fits sources that
        // already have 8 bits.
        if (hasExtra() && m_sourceBits != 8)
            m_extraScaler = IBitScaler::create(m_sourceBits, 8);
        for (uint32_t i = 0; i < m_components; ++i) {
            m_ranges.push_back(ComponentRange::of(*base, i));
            // The negated comparison refuses a NaN bound too, besides ranges that are empty or
            // reversed.
            if (!(m_ranges.back().min < m_ranges.back().max))
                throwError(errBadColorSpace, "Bad range for colorspace!");
        }
    }

protected:
    uint8_t extraByte(uint16_t sample) const {
        return uint8_t(m_extraScaler ? m_extraScaler->scaleSample(sample) : sample);
    }

    CRowReader m_rows;
    const uint8_t m_sourceBits;
    const uint32_t m_sourceChannels, m_components; // components: of the base space
    CEDLVector<ComponentRange> m_ranges;

private:
    shared_ptr<IBitScaler> m_extraScaler;
};

// Converts rows as a colour converter's settings ask for.
class CRowConverter {
public:
    // The settings are copied, so the converter doesn't depend on the filter's data afterwards.
    // Callers that convert just a palette give 0 pixels, which marks the job as a small one for
    // the colour manager.
    CRowConverter(IEDLClassFactory* factory, const IDOMImageColorConverterFilter::Data& data, uint64_t pixels)
        : m_manager(IColorManager::create(factory)), m_data(data), m_fewPixels(pixels < fewestPixelsForTables) {}

    const shared_ptr<IDOMColorSpace>& getTargetSpace() const { return m_data.space; }
    // `width` counts pixels, not samples. The naive way doesn't use the intent or the black point
    // compensation.
    void convert(uint32_t width, bool hasExtra, const shared_ptr<IDOMColorSpace>& sourceSpace, uint8_t sourceBits,
                 const uint8_t* row, uint8_t targetBits, uint8_t* buffer) const {
        if (m_data.naive)
            naiveColourConvert(width, hasExtra, sourceSpace, m_data.space, row, buffer, sourceBits, targetBits);
        else
            m_manager->convertSamples(int32_t(width), hasExtra, sourceSpace, m_data.space, m_data.intent,
                                      m_data.blackPointCompensation, row, buffer, sourceBits, targetBits, m_fewPixels);
    }

private:
    const shared_ptr<IColorManager> m_manager;
    const IDOMImageColorConverterFilter::Data m_data;
    const bool m_fewPixels;
};

// Builds a table of colours at the first row, then turns each pixel into a copy of one entry. A
// conversion is applied to the table, so its cost depends on the sample depth and not on the size
// of the image.
class CDeindexerFrame : public CBaseSpaceFrame {
public:
    // With a converter the frame has the colours that it makes of the base space's.
    CDeindexerFrame(const shared_ptr<IImageFrame>& source, const shared_ptr<IDOMColorSpaceIndexed>& space,
                    std::optional<CRowConverter> converter = {})
        : CBaseSpaceFrame(source, space->getUnderlyingSpace()), m_lookup(space->getMappingFunction()),
          m_baseSpace(m_info.space), m_converter(std::move(converter)) {
        // m_baseSpace was set from m_info before this, so makeTable still knows which space it
        // converts from.
        if (m_converter)
            m_info.space = m_converter->getTargetSpace();
    }

protected:
    void makeRow(uint8_t* buffer) override {
        if (m_table.empty())
            makeTable();
        if (m_sourceBits == 8)
            lookUp(m_rows.readBytes(), buffer);
        else
            lookUp(m_rows.readCells(), buffer);
    }

private:
    // The index is the first channel of a source pixel and the extra channel, if present, the
    // second. For RGB with alpha, pixel x reads pixels[2x] and pixels[2x + 1] and fills 4 bytes
    // from buffer[4x] on, with the alpha at buffer[4x + 3].
    template<class Sample> void lookUp(const Sample* pixels, uint8_t* buffer) const {
        const uint32_t channels = m_info.channels(), colorants = channels - hasExtra();
        lookUpColors(m_table.data(), colorants, pixels, m_sourceChannels, buffer, channels, m_info.width);
        if (!hasExtra())
            return;
        for (uint32_t x = 0; x < m_info.width; ++x)
            buffer[x * channels + colorants] = extraByte(pixels[x * m_sourceChannels + 1]);
    }

    // An entry for each index that a sample can be.
    void makeTable() {
        // At 4 bits this gives 16 entries, at 8 bits 256. As every sample value has an entry,
        // lookUp needs no range check; an index beyond the palette's end gets what the mapping
        // function returns for it.
        const uint32_t size = maxSample(m_sourceBits) + 1;
        CEDLVector<float> values(m_components);
        CEDLVector<uint8_t> table(size * m_components);
        uint8_t* entry = table.data();
        for (uint32_t index = 0; index < size; ++index) {
            const float position = float(index);
            m_lookup->evaluate(&position, values.data());
            for (uint32_t i = 0; i < m_components; ++i)
                *entry++ = m_ranges[i].toByte(values[i]);
        }
        if (m_converter) {
            // The whole table is converted as a single row of `size` pixels without an extra
            // channel. The size of an entry can change here, for example from 3 bytes for RGB to 4
            // for CMYK.
            CEDLVector<uint8_t> converted(size * m_info.space->getNumComponents());
            m_converter->convert(size, false, m_baseSpace, 8, table.data(), 8, converted.data());
            table = std::move(converted);
        }
        // The member is set last: if the function or the conversion throws, it stays empty and the
        // next call builds the table again.
        m_table = std::move(table);
    }

    const shared_ptr<IDOMFunction> m_lookup;
    const shared_ptr<IDOMColorSpace> m_baseSpace;
    const std::optional<CRowConverter> m_converter;
    CEDLVector<uint8_t> m_table;
};

// Finds each pixel's colour in one of three ways: by calling the tint transform, by calling a
// sampled table that has replaced it, or by interpolating in that table's bytes. The first row
// settles which one is used.
class CDeviceNToBaseFrame : public CBaseSpaceFrame {
public:
    // The tint transform is replaced by a table if it is a PostScript calculator function with at
    // most 16 colorants and the image has over 2000 pixels. An image of 50 by 40 keeps the
    // program, one of 50 by 41 gets the table.
    CDeviceNToBaseFrame(IEDLClassFactory* factory, const shared_ptr<IImageFrame>& source,
                        const shared_ptr<IDOMColorSpaceDeviceN>& space, bool directTable)
        : CBaseSpaceFrame(source, space->getAlternateSpace()), m_factory(factory),
          m_tintTransform(space->getTintTransform()), m_colorants(space->getNumComponents()),
          m_directTable(directTable), m_inputs(m_colorants), m_outputs(m_components) {
        // A table is quicker than a program, but for small images.
        m_sampleFirst = m_colorants <= 16 && uint64_t(m_info.width) * m_info.height > 2000 &&
                        m_tintTransform->getFunctionType() == eFunctionPostScriptCalculator;
    }

protected:
    void makeRow(uint8_t* buffer) override {
        if (m_sampleFirst) {
            auto table = sampleFunction(m_factory, m_tintTransform, m_info.space);
            // evaluate() calls this member, so the program no longer runs for pixels even if
            // m_directTable is off.
            m_tintTransform = table;
            if (m_directTable)
                m_samples = table;
            m_sampleFirst = false;
        }
        // Cells hold one sample each at the source's depth. Both `previous` pointers start as null
        // in each row, so no colour is carried over from the row before, whose buffer may be gone.
        const uint16_t *cell = m_rows.readCells(), *previous = nullptr;
        const uint8_t* previousColor = nullptr;
        for (uint32_t x = 0; x < m_info.width; ++x, cell += m_sourceChannels) {
            // Neighbours are often alike.
            if (previous && std::memcmp(cell, previous, m_colorants * sizeof *cell) == 0)
                std::copy_n(previousColor, m_components, buffer);
            else if (m_samples)
                interpolate(cell, buffer);
            else
                evaluate(cell, buffer);
            // These are taken before `buffer` moves on, so in a run of equal pixels each one
            // copies from its direct neighbour in the output.
            previous = cell;
            previousColor = buffer;
            buffer += m_components;
            // The comparison above leaves the extra channel out, so it has to be written for each
            // pixel, also where the colour was copied.
            if (hasExtra())
                *buffer++ = extraByte(cell[m_colorants]);
        }
    }

private:
    // Samples are scaled to 0 to 1 first: at 8 bits, 255 becomes 1. The results are floats in the
    // base space's own ranges, which toByte brings to bytes.
    void evaluate(const uint16_t* cell, uint8_t* color) {
        const float scale = 1 / float(maxSample(m_sourceBits));
        for (uint32_t i = 0; i < m_colorants; ++i)
            m_inputs[i] = cell[i] * scale;
        m_tintTransform->evaluate(m_inputs.data(), m_outputs.data());
        for (uint32_t i = 0; i < m_components; ++i)
            color[i] = m_ranges[i].toByte(m_outputs[i]);
    }

    // Straight in the bytes of the table that sampleFunction made.
    void interpolate(const uint16_t* cell, uint8_t* color) {
        // addCorners adds to the outputs, so they must start at zero for each pixel.
        std::fill(m_outputs.begin(), m_outputs.end(), 0.0f);
        // The size of the first input is used for all of them, so the table must have equally many
        // points in each direction.
        const uint32_t size = m_samples->getSize(0);
        addCorners(cell, float(size - 1) / float(maxSample(m_sourceBits)), size, 0, m_components, 0, 1);
        // The outputs are weighted means of bytes and can't be negative, so rounding needs just
        // the upper limit.
        for (uint32_t i = 0; i < m_components; ++i)
            color[i] = uint8_t(std::min(m_outputs[i] + 0.5f, 255.0f));
    }
    // Multilinear interpolation, with one level of recursion for each input. Each level picks the
    // two grid points around the sample and splits the weight between them; `stride` is the
    // distance in bytes between neighbours along this input, and the first input varies fastest.
    void addCorners(const uint16_t* cell, float scale, uint32_t size, uint32_t input, uint32_t stride, uint32_t offset,
                    float weight) {
        // All inputs are settled, so `offset` is that of one corner's first component and `weight`
        // its share.
        if (input == m_colorants) {
            const uint8_t* sample = m_samples->getSamples().data() + offset;
            for (uint32_t i = 0; i < m_components; ++i)
                m_outputs[i] += sample[i] * weight;
            return;
        }
        // With 17 points and 8 bits, a sample of 51 lies at 51 * 16 / 255 = 3.2. Point 3 gets 0.8
        // of the weight and point 4 gets 0.2; for the first input of a CMYK table they are at
        // offsets 12 and 16.
        const float position = cell[input] * scale;
        // The limit keeps a position that was rounded up from passing the last point. There `part`
        // is 0, so that no neighbour beyond the end is read.
        const uint32_t lower = std::min(uint32_t(position), size - 1);
        const float part = lower + 1 < size ? position - float(lower) : 0;
        offset += lower * stride;
        addCorners(cell, scale, size, input + 1, stride * size, offset, weight * (1 - part));
        // Leaving out corners without weight also saves their whole subtree of calls.
        if (part > 0)
            addCorners(cell, scale, size, input + 1, stride * size, offset + stride, weight * part);
    }

    // This is a plain pointer that the first row may still use, so the factory has to live at
    // least until then.
    IEDLClassFactory* m_factory;
    shared_ptr<IDOMFunction> m_tintTransform;
    shared_ptr<IDOMSampledFunction> m_samples; // null: the tint transform is called
    // This must stay declared before m_inputs, which gets its size from it.
    const uint32_t m_colorants;
    const bool m_directTable;
    bool m_sampleFirst = false;
    CEDLVector<float> m_inputs, m_outputs;
};

// Converts whole rows, or looks colours up if the image has a single channel of at most 8 bits and
// more than one row. A gray image with alpha has two channels and takes the first way.
class CColorConverterFrame : public CFilterFrame {
public:
    // source: in a space that the colour manager can convert.
    CColorConverterFrame(const shared_ptr<IImageFrame>& source, const CRowConverter& converter)
        : CFilterFrame(source), m_rows(source), m_converter(converter), m_sourceSpace(m_info.space),
          m_sourceBits(m_info.bits), m_looksUp(m_info.channels() == 1 && m_info.bits <= 8 && m_info.height > 1) {
        // m_sourceSpace, m_sourceBits and m_looksUp were set from the source's values before these
        // lines replace them. lookUp writes bytes, so it relies on byteOrWord giving 8 for depths
        // up to 8.
        m_info.space = converter.getTargetSpace();
        m_info.bits = byteOrWord(m_info.bits);
    }

protected:
    void makeRow(uint8_t* buffer) override {
        if (m_looksUp)
            lookUp(buffer);
        else
            m_converter.convert(m_info.width, hasExtra(), m_sourceSpace, m_sourceBits, m_rows.readBytes(), m_info.bits,
                                buffer);
    }

private:
    // Scans have far more pixels than grays.
    void lookUp(uint8_t* buffer) {
        const uint32_t channels = m_info.channels();
        if (m_table.empty()) {
            // A ramp of all possible grays is packed like a row of the source and converted in one
            // go. At 4 bits these are 16 grays; `row` has a byte for each, which is more than the
            // packed form needs.
            CEDLVector<uint16_t> grays(maxSample(m_sourceBits) + 1);
            std::iota(grays.begin(), grays.end(), uint16_t(0));
            CEDLVector<uint8_t> row(grays.size());
            packCells(grays.data(), uint32_t(grays.size()), m_sourceBits, row.data());
            m_table.resize(grays.size() * channels);
            m_converter.convert(uint32_t(grays.size()), false, m_sourceSpace, m_sourceBits, row.data(), 8,
                                m_table.data());
        }
        // Samples of 8 bits can serve as indexes where they lie, while smaller ones must be
        // unpacked to cells first.
        if (m_sourceBits == 8)
            lookUpColors(m_table.data(), channels, m_rows.readBytes(), 1, buffer, channels, m_info.width);
        else
            lookUpColors(m_table.data(), channels, m_rows.readCells(), 1, buffer, channels, m_info.width);
    }

    CRowReader m_rows;
    const CRowConverter m_converter;
    const shared_ptr<IDOMColorSpace> m_sourceSpace;
    const uint8_t m_sourceBits;
    const bool m_looksUp;
    CEDLVector<uint8_t> m_table; // the colours of all grays, once one is needed
};

class CSpotMergerFrame : public CFilterFrame {
public:
    // source: 8 bits.
    CSpotMergerFrame(const shared_ptr<IImageFrame>& source, CComplexColorConverter converter)
        : CFilterFrame(source), m_rows(source), m_converter(std::move(converter)) {
        m_info.space = m_converter.getTargetSpace();
    }

protected:
    void makeRow(uint8_t* buffer) override {
        m_converter.convertPixels8(m_info.width, m_rows.readBytes(), buffer, hasExtra());
    }

private:
    CRowReader m_rows;
    const CComplexColorConverter m_converter;
};

// Two components are refused even if the space counts as simple.
bool canConvertNaively(const IDOMColorSpace& space) {
    const uint8_t components = space.getNumComponents();
    return isSimpleColorSpace(space) && (components == 1 || components == 3 || components == 4);
}

} // namespace

shared_ptr<IImageFrame> createFilterFrame(IEDLClassFactory*, const shared_ptr<IImageFrame>& source,
                                          const IDOMImageDeindexerFilter::Data&) {
    auto indexed = dynamicCast<IDOMColorSpaceIndexed>(source->getColorSpace());
    // A frame that isn't indexed is handed back as it is, so other filters can call this without
    // checking first.
    if (!indexed)
        return source;
    return new CRCObjectSingle<CDeindexerFrame>(source, indexed);
}

shared_ptr<IImageFrame> createFilterFrame(IEDLClassFactory* factory, const shared_ptr<IImageFrame>& source,
                                          const IDOMImageDeviceNToBaseFilter::Data& data) {
    // The space must be DeviceN here, unlike in the deindexer, which lets other spaces through.
    auto deviceN = dynamicCast<IDOMColorSpaceDeviceN>(source->getColorSpace());
    if (!deviceN)
        throwError(errBadArguments);
    return new CRCObjectSingle<CDeviceNToBaseFrame>(factory, source, deviceN, data.directTable);
}

shared_ptr<IImageFrame> createFilterFrame(IEDLClassFactory* factory, const shared_ptr<IImageFrame>& source,
                                          const IDOMImageColorConverterFilter::Data& data) {
    if (!data.space || data.blackPointCompensation < eBPCDefault || data.blackPointCompensation > eBPCOff)
        throwError(errBadArguments);
    // The order matters: a palette may have DeviceN as its base space, which shows only after
    // deindexing. Premultiplied colours are divided by their alpha before the conversion, as a
    // conversion isn't linear in general.
    auto plain = createFilterFrame(factory, source, IDOMImageDeindexerFilter::Data());
    const auto deindexed = plain;
    if (plain->getColorSpace()->getColorSpaceType() == eColorSpaceDeviceN)
        plain = createFilterFrame(factory, plain, IDOMImageDeviceNToBaseFilter::Data());
    plain = createFilterFrame(factory, plain, IDOMDePremultiplierFilter::Data());
    // The test comes after the steps above because they decide which space the conversion starts
    // from.
    if (data.naive && !(canConvertNaively(*plain->getColorSpace()) && canConvertNaively(*data.space)))
        throwError(errBadArguments);
    // A palette is converted once, unless the pixels need more than that.
    const auto indexed = dynamicCast<IDOMColorSpaceIndexed>(source->getColorSpace());
    // Equal pointers mean that neither the DeviceN step nor the depremultiplier put a frame on
    // top. The new frame then reads `source` itself, and the frames made for this test are
    // dropped.
    if (indexed && plain == deindexed)
        return new CRCObjectSingle<CDeindexerFrame>(source, indexed, CRowConverter(factory, data, 0));
    const uint64_t pixels = uint64_t(plain->getWidth()) * plain->getHeight();
    return new CRCObjectSingle<CColorConverterFrame>(plain, CRowConverter(factory, data, pixels));
}

shared_ptr<IImageFrame> createFilterFrame(IEDLClassFactory* factory, const shared_ptr<IImageFrame>& source,
                                          const IDOMImageSpotMergerFilter::Data& data) {
    auto plain = createFilterFrame(factory, source, IDOMImageDeindexerFilter::Data());
    // This cast gives null if the space isn't DeviceN, and the converter is still asked whether it
    // has work to do.
    CComplexColorConverter converter(factory, dynamicCast<IDOMColorSpaceDeviceN>(plain->getColorSpace()), data);
    // The caller gets the original frame back and not the deindexed one, so an indexed image stays
    // indexed.
    if (!converter.needsProcessing())
        return source;
    const IDOMImageBitScalerFilter::Data bytes; // 8 bits
    // CSpotMergerFrame reads its rows as bytes, so other depths are scaled to 8 bits beneath it.
    return new CRCObjectSingle<CSpotMergerFrame>(createFilterFrame(factory, plain, bytes), std::move(converter));
}

} // namespace DIZ
