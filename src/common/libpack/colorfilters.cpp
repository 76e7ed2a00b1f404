// Filters that bring images to other colour spaces.
#include "common/libpack/filterframe.h"

#include "common/libcmm/complexcolor.h"
#include "common/support/simplecolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domdevicen.h"
#include "dom/paint/domfunction.h"

#include <cstring>

namespace DIZ {

namespace {

// Frames of 8 bits with the colours of Indexed and DeviceN images in the base space.
class CBaseSpaceFrame : public CFilterFrame {
public:
    CBaseSpaceFrame(const shared_ptr<IImageFrame>& source, const shared_ptr<IDOMColorSpace>& base)
        : CFilterFrame(source), m_rows(source), m_sourceBits(m_info.bits), m_sourceChannels(m_info.channels()),
          m_components(base->getNumComponents()) {
        m_info.bits = 8;
        m_info.space = base;
        if (hasExtra() && m_sourceBits != 8)
            m_extraScaler = IBitScaler::create(m_sourceBits, 8);
        for (uint32_t i = 0; i < m_components; ++i) {
            m_ranges.push_back(ComponentRange::of(*base, i));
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

class CDeindexerFrame : public CBaseSpaceFrame {
public:
    CDeindexerFrame(const shared_ptr<IImageFrame>& source, const shared_ptr<IDOMColorSpaceIndexed>& space)
        : CBaseSpaceFrame(source, space->getUnderlyingSpace()), m_lookup(space->getMappingFunction()) {}

protected:
    void makeRow(uint8_t* buffer) override {
        if (m_table.empty())
            makeTable();
        const uint16_t* cell = m_rows.readCells();
        for (uint32_t x = 0; x < m_info.width; ++x) {
            buffer = std::copy_n(m_table.data() + *cell++ * m_components, m_components, buffer);
            if (hasExtra())
                *buffer++ = extraByte(*cell++);
        }
    }

private:
    // An entry for each index that a sample can be.
    void makeTable() {
        CEDLVector<float> values(m_components);
        m_table.resize((maxSample(m_sourceBits) + 1) * m_components);
        uint8_t* entry = m_table.data();
        for (uint32_t index = 0; index <= maxSample(m_sourceBits); ++index) {
            const float position = float(index);
            m_lookup->evaluate(&position, values.data());
            for (uint32_t i = 0; i < m_components; ++i)
                *entry++ = m_ranges[i].toByte(values[i]);
        }
    }

    const shared_ptr<IDOMFunction> m_lookup;
    CEDLVector<uint8_t> m_table;
};

class CDeviceNToBaseFrame : public CBaseSpaceFrame {
public:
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
            m_tintTransform = table;
            if (m_directTable)
                m_samples = table;
            m_sampleFirst = false;
        }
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
            previous = cell;
            previousColor = buffer;
            buffer += m_components;
            if (hasExtra())
                *buffer++ = extraByte(cell[m_colorants]);
        }
    }

private:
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
        std::fill(m_outputs.begin(), m_outputs.end(), 0.0f);
        const uint32_t size = m_samples->getSize(0);
        addCorners(cell, float(size - 1) / float(maxSample(m_sourceBits)), size, 0, m_components, 0, 1);
        for (uint32_t i = 0; i < m_components; ++i)
            color[i] = uint8_t(std::min(m_outputs[i] + 0.5f, 255.0f));
    }
    void addCorners(const uint16_t* cell, float scale, uint32_t size, uint32_t input, uint32_t stride, uint32_t offset,
                    float weight) {
        if (input == m_colorants) {
            const uint8_t* sample = m_samples->getSamples().data() + offset;
            for (uint32_t i = 0; i < m_components; ++i)
                m_outputs[i] += sample[i] * weight;
            return;
        }
        const float position = cell[input] * scale;
        const uint32_t lower = std::min(uint32_t(position), size - 1);
        const float part = lower + 1 < size ? position - float(lower) : 0;
        offset += lower * stride;
        addCorners(cell, scale, size, input + 1, stride * size, offset, weight * (1 - part));
        if (part > 0)
            addCorners(cell, scale, size, input + 1, stride * size, offset + stride, weight * part);
    }

    IEDLClassFactory* m_factory;
    shared_ptr<IDOMFunction> m_tintTransform;
    shared_ptr<IDOMSampledFunction> m_samples; // null: the tint transform is called
    const uint32_t m_colorants;
    const bool m_directTable;
    bool m_sampleFirst = false;
    CEDLVector<float> m_inputs, m_outputs;
};

class CColorConverterFrame : public CFilterFrame {
public:
    // source: in a space that the colour manager can convert.
    CColorConverterFrame(IEDLClassFactory* factory, const shared_ptr<IImageFrame>& source,
                         const IDOMImageColorConverterFilter::Data& data)
        : CFilterFrame(source), m_rows(source), m_manager(IColorManager::create(factory)), m_sourceSpace(m_info.space),
          m_sourceBits(m_info.bits), m_intent(data.intent), m_blackPointCompensation(data.blackPointCompensation),
          m_naive(data.naive) {
        m_info.space = data.space;
        m_info.bits = byteOrWord(m_info.bits);
    }

protected:
    void makeRow(uint8_t* buffer) override {
        const uint8_t* row = m_rows.readBytes();
        if (m_naive)
            naiveColourConvert(m_info.width, hasExtra(), m_sourceSpace, m_info.space, row, buffer, m_sourceBits,
                               m_info.bits);
        else
            m_manager->convertSamples(int32_t(m_info.width), hasExtra(), m_sourceSpace, m_info.space, m_intent,
                                      m_blackPointCompensation, row, buffer, m_sourceBits, m_info.bits);
    }

private:
    CRowReader m_rows;
    const shared_ptr<IColorManager> m_manager;
    const shared_ptr<IDOMColorSpace> m_sourceSpace;
    const uint8_t m_sourceBits;
    const eRenderingIntent m_intent;
    const eBlackPointCompensation m_blackPointCompensation;
    const bool m_naive;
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

bool canConvertNaively(const IDOMColorSpace& space) {
    const eColorSpaceType type = space.getColorSpaceType();
    const uint8_t components = space.getNumComponents();
    return type != eColorSpaceIndexed && type != eColorSpaceDeviceN && type != eColorSpaceLAB &&
           (components == 1 || components == 3 || components == 4);
}

} // namespace

shared_ptr<IImageFrame> createFilterFrame(IEDLClassFactory*, const shared_ptr<IImageFrame>& source,
                                          const IDOMImageDeindexerFilter::Data&) {
    auto indexed = dynamicCast<IDOMColorSpaceIndexed>(source->getColorSpace());
    if (!indexed)
        return source;
    return new CRCObjectSingle<CDeindexerFrame>(source, indexed);
}

shared_ptr<IImageFrame> createFilterFrame(IEDLClassFactory* factory, const shared_ptr<IImageFrame>& source,
                                          const IDOMImageDeviceNToBaseFilter::Data& data) {
    auto deviceN = dynamicCast<IDOMColorSpaceDeviceN>(source->getColorSpace());
    if (!deviceN)
        throwError(errBadArguments);
    return new CRCObjectSingle<CDeviceNToBaseFrame>(factory, source, deviceN, data.directTable);
}

shared_ptr<IImageFrame> createFilterFrame(IEDLClassFactory* factory, const shared_ptr<IImageFrame>& source,
                                          const IDOMImageColorConverterFilter::Data& data) {
    if (!data.space || data.blackPointCompensation < eBPCDefault || data.blackPointCompensation > eBPCOff)
        throwError(errBadArguments);
    auto plain = createFilterFrame(factory, source, IDOMImageDeindexerFilter::Data());
    if (plain->getColorSpace()->getColorSpaceType() == eColorSpaceDeviceN)
        plain = createFilterFrame(factory, plain, IDOMImageDeviceNToBaseFilter::Data());
    plain = createFilterFrame(factory, plain, IDOMDePremultiplierFilter::Data());
    if (data.naive && !(canConvertNaively(*plain->getColorSpace()) && canConvertNaively(*data.space)))
        throwError(errBadArguments);
    return new CRCObjectSingle<CColorConverterFrame>(factory, plain, data);
}

shared_ptr<IImageFrame> createFilterFrame(IEDLClassFactory* factory, const shared_ptr<IImageFrame>& source,
                                          const IDOMImageSpotMergerFilter::Data& data) {
    auto plain = createFilterFrame(factory, source, IDOMImageDeindexerFilter::Data());
    CComplexColorConverter converter(factory, dynamicCast<IDOMColorSpaceDeviceN>(plain->getColorSpace()), data);
    if (!converter.needsProcessing())
        return source;
    const IDOMImageBitScalerFilter::Data bytes; // 8 bits
    return new CRCObjectSingle<CSpotMergerFrame>(createFilterFrame(factory, plain, bytes), std::move(converter));
}

} // namespace DIZ
