// Filters that compute sample values: other depths, decode arrays, curves, soft masks.
#include "common/libpack/filterframe.h"

#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domfunction.h"
#include "dom/resources/domimage.h"
#include "platform/vectorclones.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

namespace DIZ {

namespace {

// Brings samples to another depth. The row reader already hands out cells at the wanted depth, so
// the row only needs packing; going from 1 bit to 8 bits skips the cells and expands the packed
// bytes directly.
class CBitScalerFrame : public CFilterFrame {
public:
    // The initialisers read m_info while it still describes the source, so m_fromOneBit must be
    // settled before the body stores the new depth.
    CBitScalerFrame(const shared_ptr<IImageFrame>& source, uint8_t bits)
        : CFilterFrame(source), m_rows(source, bits), m_fromOneBit(m_info.bits == 1 && bits == 8),
          m_sourceBytes(source->getRowBytes()) {
        if (bits != 1 && bits != 2 && bits != 4 && bits != 8 && bits != 12 && bits != 16)
            throwError(errBadArguments);
        // makeRow packs to this depth, so it has to agree with the one given to m_rows.
        m_info.bits = bits;
    }

protected:
    void makeRow(uint8_t* buffer) override {
        uint32_t count = samplesPerRow(m_info.width, m_info.channels());
        if (m_fromOneBit)
            expandBitsToBytes(m_rows.readBytes(), m_sourceBytes, buffer, count);
        else
            packCells(m_rows.readCells(), count, m_info.bits, buffer);
    }

private:
    CRowReader m_rows;
    const bool m_fromOneBit;
    const uint32_t m_sourceBytes;
};

// Applies a decode array in one of three ways: rows pass through untouched when the array says
// nothing new, are inverted when it swaps the usual ends, and are otherwise mapped linearly
// through m_components. The constructor picks the way, and makeRow and getRowBytes follow it.
class CDecodeFrame : public CFilterFrame {
public:
    CDecodeFrame(const shared_ptr<IImageFrame>& source, const CEDLVector<float>& decode)
        : CFilterFrame(source), m_rows(source), m_indexed(m_info.space->getColorSpaceType() == eColorSpaceIndexed),
          m_sourceBits(m_info.bits) {
        // The array holds a first and a last value for each colour component; an extra channel has
        // no pair.
        if (decode.size() != 2u * m_info.space->getNumComponents())
            throwError(errBadArguments);
        // With a single index there is no span to map. Leaving m_changes false makes the rows pass
        // through.
        if (m_indexed && ComponentRange::of(*m_info.space, 0).max == 0)
            return; // A palette of one entry.
        // The array inverts only if all components are swapped. For gray with a range of 0 to 1,
        // [0 1] changes nothing, [1 0] inverts, and [0 0.5] needs the linear mapping.
        bool inverts = true;
        for (uint32_t i = 0; i < decode.size() / 2; ++i) {
            const ComponentRange range = usualRange(i);
            // Written as a negation so that NaN is refused too; an empty range would make the
            // division for the scale below fail.
            if (!(range.min < range.max))
                throwError(errBadArguments);
            float first = decode[2 * i], last = decode[2 * i + 1];
            m_changes = m_changes || first != range.min || last != range.max;
            inverts = inverts && first == range.max && last == range.min;
        }
        if (!m_changes)
            return;
        m_inverts = inverts;
        // A general mapping yields values between the coarse steps of shallow samples, so these
        // widen to 8 bits. Inverting maps the steps onto themselves and keeps the depth.
        if (!inverts && m_info.bits < 8)
            m_info.bits = 8;
        // The input side uses m_sourceBits because m_info.bits may just have been widened.
        const float in = float(maxSample(m_sourceBits)), out = float(maxSample(m_info.bits));
        for (uint32_t i = 0; i < decode.size() / 2; ++i) {
            const ComponentRange range = usualRange(i);
            // For 8-bit gray and [0 0.5], step is 0.5 / 255 and scale is 255: sample 200 becomes
            // about 0.392 and then 100.
            m_components.push_back(
                {decode[2 * i], (decode[2 * i + 1] - decode[2 * i]) / in, range.min, out / (range.max - range.min)});
        }
        // The extra channel isn't decoded but must follow a change of depth: from 4 to 8 bits the
        // factor is 255 / 15 = 17, so 15 becomes 255.
        m_extraScale = out / in;
    }
    // Unchanged rows are read straight into the caller's buffer, so their size must be the
    // source's own.
    uint32_t getRowBytes() override { return m_changes ? CFilterFrame::getRowBytes() : m_source->getRowBytes(); }

protected:
    void makeRow(uint8_t* buffer) override {
        if (!m_changes)
            return m_source->readScanLine(buffer, getRowBytes());
        // The highest sample minus a sample equals its bits flipped, so packed bytes can be
        // inverted at any depth: 3 in 4 bits becomes 12. An extra channel would be flipped along
        // with the colours, so such images take the longer way below.
        if (m_inverts && !hasExtra()) {
            const uint8_t* row = m_rows.readBytes();
            std::transform(row, row + getRowBytes(), buffer, [](uint8_t byte) { return uint8_t(~byte); });
            return;
        }
        uint16_t* cells = m_rows.readCells();
        const uint32_t channels = m_info.channels(), count = m_info.width * channels;
        const uint32_t full = maxSample(m_info.bits);
        // The cells are changed in place. Each pass handles one pixel, the colours and then the
        // extra sample, so count must be a multiple of the channels or the pointer would miss end.
        for (uint16_t *cell = cells, *end = cells + count; cell != end;) {
            for (const Component& component : m_components) {
                *cell = m_inverts ? uint16_t(full - *cell) : decoded(*cell, component);
                ++cell;
            }
            if (hasExtra()) {
                *cell = uint16_t(double(float(*cell) * m_extraScale) + 0.5);
                ++cell;
            }
        }
        packCells(cells, count, m_info.bits, buffer);
    }

private:
    struct Component {
        float first, step;   // from the sample to the space's value
        float lowest, scale; // and to the new sample
    };
    // What the lowest and the highest sample stand for without a decode array. Those of Indexed images are indices,
    // however many the palette has.
    ComponentRange usualRange(uint32_t component) const {
        return m_indexed ? ComponentRange{0, float(maxSample(m_sourceBits))}
                         : ComponentRange::of(*m_info.space, component);
    }
    // Values of Indexed images are indices already and skip the second mapping: with 4 bits and
    // [10 25] the step is 1, so sample 3 gives 13. Clamping comes before the conversion, since
    // converting a float that the integer type can't hold is undefined.
    uint16_t decoded(uint16_t sample, const Component& component) const {
        float value = float(sample) * component.step + component.first;
        if (!m_indexed)
            value = (value - component.lowest) * component.scale;
        return uint16_t(std::clamp(value, 0.0f, m_sourceBits <= 8 ? 255.0f : 65535.0f) + 0.5f);
    }

    CRowReader m_rows;
    const bool m_indexed;
    // Kept apart because m_info.bits may be widened, while the samples read still have this depth.
    const uint8_t m_sourceBits;
    bool m_changes = false, m_inverts = false;
    CEDLVector<Component> m_components;
    float m_extraScale = 1;
};

// Sends each colour component through its own function. Results are remembered for each sample
// value, so a function runs at most once for a value while rows are converted. The extra channel
// is copied.
class CCurveFrame : public CSampleFilterFrame<CCurveFrame> {
public:
    CCurveFrame(const shared_ptr<IImageFrame>& source, const IDOMImageCurveFilter::Data& data)
        : CSampleFilterFrame(source), m_highest(float(maxSample(m_info.bits))) {
        // A curve over palette indices would have no meaning, so Indexed images are refused.
        if (m_info.space->getColorSpaceType() == eColorSpaceIndexed ||
            data.functions.size() != m_info.space->getNumComponents())
            throwError(errBadArguments);
        for (const auto& function : data.functions) {
            if (!function || function->getNumInputs() != 1 || function->getNumOutputs() != 1)
                throwError(errBadArguments);
            // The table has a place for each possible sample, 256 at 8 bits, which lets convert
            // use a sample as the index.
            m_curves.push_back({function, std::vector<int32_t>(maxSample(m_info.bits) + 1, unknown)});
        }
    }
    // Tells whether the results need no finer samples.
    bool isExact() const {
        // This tries the whole range of samples, which is cheap at low depths. Squaring at 2 bits
        // isn't exact: sample 1 gives 1/9 of 3, about 0.33. The results aren't stored in the
        // table.
        for (const CCurve& curve : m_curves)
            for (uint32_t sample = 0; sample < curve.results.size(); ++sample)
                if (const float result = evaluate(curve, sample); std::abs(result - std::round(result)) >= 0.01F)
                    return false;
        return true;
    }

    template<class T> void convert(const T* in, T* out) {
        for (uint32_t x = 0; x < m_info.width; ++x) {
            for (CCurve& curve : m_curves) {
                const T sample = *in++;
                // A reference, so that a result found here stays for later pixels and rows.
                // Results lie between 0 and the highest sample and can't be mistaken for unknown.
                int32_t& result = curve.results[sample];
                if (result == unknown)
                    result = int32_t(std::lround(evaluate(curve, sample)));
                *out++ = T(result);
            }
            if (hasExtra())
                *out++ = *in++;
        }
    }

private:
    // Small images have few of the 65536 samples of 16 bits, so each result is found when it is first needed.
    static constexpr int32_t unknown = -1;
    struct CCurve {
        shared_ptr<IDOMFunction> function;
        std::vector<int32_t> results; // They lie in the order of the samples.
    };

    // The function sees 0 to 1, and its result is clamped to that before scaling back. At 8 bits
    // sample 51 goes in as 0.2; an answer of 0.5 gives 127.5, which convert rounds to 128.
    float evaluate(const CCurve& curve, uint32_t sample) const {
        const float value = float(sample) / m_highest;
        float result = 0;
        curve.function->evaluate(&value, &result);
        return std::clamp(result, 0.0F, 1.0F) * m_highest;
    }

    const float m_highest;
    std::vector<CCurve> m_curves;
};

// Undoes c' = m + alpha (c - m). Each sample of the row has its own alpha and matte.
VEXA_VECTOR_CLONES void removeMatte(const uint16_t* __restrict alphas, const float* __restrict mattes,
                                    uint16_t* __restrict cells, size_t count) {
    for (size_t i = 0; i < count; ++i) {
        // An alpha of 0 can't be divided by, so the factor becomes 1 and the sample stays about as
        // it is. With a matte of 0, sample 16384 under alpha 32768 is doubled to 32767.
        const float factor = 65535.0f / (alphas[i] ? alphas[i] : 65535.0f);
        const float value = (cells[i] / 65535.0f - mattes[i]) * factor + mattes[i];
        cells[i] = uint16_t(int32_t(std::clamp(value, 0.0f, 1.0f) * 65535));
    }
}

// Reads image and mask in step at 16 bits, takes the matte out of the colours and narrows the
// result to the output depth. Mattes and alphas are laid out for a whole row, one for each sample,
// so that removeMatte can run over plain arrays.
class CMatteRemoverFrame : public CFilterFrame {
public:
    CMatteRemoverFrame(IEDLClassFactory* factory, const shared_ptr<IImageFrame>& source,
                       const IDOMImageMatteRemoverFilter::Data& data)
        : CFilterFrame(source), m_rows(source, 16),
          m_mask(data.softMask ? data.softMask->getImageFrame(factory) : nullptr) {
        // The mask must match the image pixel for pixel. The null checks come first because the
        // later conditions use the mask and the matte.
        if (!m_mask || !data.matte || hasExtra() || m_mask->getWidth() != m_info.width ||
            m_mask->getHeight() != m_info.height || m_mask->getNumChannels() != 1 ||
            !data.matte->getColorSpace()->isEquivalent(m_info.space, false))
            throwError(errBadArguments);
        // Built only now because a reader needs a mask that was found to be there.
        m_maskRows.emplace(m_mask, 16);
        m_info.bits = byteOrWord(m_info.bits);
        m_narrow = IBitScaler::create(16, m_info.bits);
        // Mattes are brought to the scale of the cells: in a range of -100 to 100 a matte of 50
        // becomes 150 / 200 = 0.75. A range without extent is not divided by.
        for (uint32_t i = 0; i < m_info.channels(); ++i) {
            ComponentRange range = ComponentRange::of(*m_info.space, i);
            float value = data.matte->getComponentValue(i) - range.min;
            m_mattes.push_back(range.max == range.min ? value : value / (range.max - range.min));
        }
        m_alphas.resize(samplesPerRow(m_info.width, m_info.channels()));
        // Repeats the first pixel's mattes along the row: with three channels, place 3 copies
        // place 0, place 4 copies place 1, and so on.
        for (size_t i = 0; m_mattes.size() < m_alphas.size(); ++i)
            m_mattes.push_back(m_mattes[i]);
    }
    void skipScanLines(uint32_t count) override {
        CFilterFrame::skipScanLines(count);
        // The mask has to skip the same rows, or later rows would meet the wrong alphas.
        m_mask->skipScanLines(count);
    }
    bool isRandomAccess() override { return m_source->isRandomAccess() && m_mask->isRandomAccess(); }

protected:
    void makeRow(uint8_t* buffer) override {
        uint16_t* cells = m_rows.readCells();
        const uint16_t* mask = m_maskRows->readCells();
        const uint32_t channels = m_info.channels(), count = uint32_t(m_alphas.size());
        // With one channel the mask row already has one alpha for each sample. Otherwise each
        // alpha is repeated for all channels of its pixel.
        if (channels > 1) {
            uint16_t* alpha = m_alphas.data();
            for (uint32_t x = 0; x < m_info.width; ++x)
                alpha = std::fill_n(alpha, channels, mask[x]);
            mask = m_alphas.data();
        }
        // removeMatte takes its arrays as __restrict, so they must not overlap. Here they are
        // separate buffers, and the cells are changed in place.
        removeMatte(mask, m_mattes.data(), cells, count);
        m_narrow->scaleSamples(cells, cells, count);
        packCells(cells, count, m_info.bits, buffer);
    }

private:
    CRowReader m_rows;
    shared_ptr<IImageFrame> m_mask;
    std::optional<CRowReader> m_maskRows;
    shared_ptr<IBitScaler> m_narrow;
    std::vector<float> m_mattes;    // of a row's samples, 0 to 1 within each component's range
    std::vector<uint16_t> m_alphas; // of a row's samples
};

// One colour, with the mask as its alpha.
class CMaskExpanderFrame : public CFilterFrame {
public:
    // The channel count of the mask is taken before m_info.space is replaced by the colour's
    // space.
    CMaskExpanderFrame(const shared_ptr<IImageFrame>& mask, const shared_ptr<IDOMColor>& color)
        : CFilterFrame(mask), m_rows(mask, 8), m_maskChannels(m_info.channels()) {
        if (!color || !color->getColorSpace())
            throwError(errBadArguments);
        // Saved before the depth is overwritten, for the choice of the extra channel below.
        const uint8_t maskBits = m_info.bits;
        m_info.bits = 8;
        m_info.space = color->getColorSpace();
        for (uint32_t i = 0; i < m_info.space->getNumComponents(); ++i) {
            ComponentRange range = ComponentRange::of(*m_info.space, i);
            float value = color->getComponentValue(i);
            // Ordinary components are scaled to bytes and rounded. An index must stay as it is, so
            // it is accepted only where the range fits a byte.
            if (m_info.space->getColorSpaceType() != eColorSpaceIndexed)
                value = (value - range.min) / (range.max - range.min) * 255 + 0.5f;
            else if (range.min != 0 || range.max > 255)
                throwError(errBadArguments);
            m_color.push_back(uint8_t(std::clamp(value, 0.0f, 255.0f)));
        }
        m_alpha = uint8_t(color->getAlpha() * 255);
        // Under an opaque colour a mask of one bit gives alphas of 0 or 255 alone, so the channel
        // can count as a mask.
        m_info.extraChannel = m_alpha == 255 && maskBits == 1 ? eECMask : eECAlpha;
    }

protected:
    void makeRow(uint8_t* buffer) override {
        // The last channel of a mask pixel supplies the alpha: with two channels the pointer
        // starts at cell 1 and moves by 2. A colour alpha of 127 and a mask value of 128 give 127
        // * 128 / 255 = 63.
        const uint16_t* mask = m_rows.readCells() + m_maskChannels - 1;
        for (uint32_t x = 0; x < m_info.width; ++x, mask += m_maskChannels) {
            buffer = std::copy(m_color.begin(), m_color.end(), buffer);
            *buffer++ = uint8_t(m_alpha * *mask / 255);
        }
    }

private:
    CRowReader m_rows;
    const uint32_t m_maskChannels;
    CEDLVector<uint8_t> m_color;
    uint8_t m_alpha = 0;
};

} // namespace

shared_ptr<IImageFrame> createFilterFrame(IEDLClassFactory*, const shared_ptr<IImageFrame>& source,
                                          const IDOMImageBitScalerFilter::Data& data) {
    // Nothing to convert, so the caller gets the source itself instead of a new frame.
    if (source->getBitsPerComponent() == data.bitsPerComponent)
        return source;
    return new CRCObjectSingle<CBitScalerFrame>(source, data.bitsPerComponent);
}
shared_ptr<IImageFrame> createFilterFrame(IEDLClassFactory*, const shared_ptr<IImageFrame>& source,
                                          const IDOMImageDecodeFilter::Data& data) {
    return new CRCObjectSingle<CDecodeFrame>(source, data.decode);
}
shared_ptr<IImageFrame> createFilterFrame(IEDLClassFactory* factory, const shared_ptr<IImageFrame>& source,
                                          const IDOMImageCurveFilter::Data& data) {
    const shared_ptr<CCurveFrame> frame(new CRCObjectSingle<CCurveFrame>(source, data));
    // The depth is tested first, so that isExact needn't run through the many samples of deep
    // images.
    if (source->getBitsPerComponent() >= 8 || frame->isExact())
        return frame;
    const IDOMImageBitScalerFilter::Data bytes; // 8 bits
    // Shallow samples can't hold these results, so the source is widened to bytes and the curves
    // start afresh with tables for 8 bits. isExact reads no rows, so the same source can serve
    // here.
    return new CRCObjectSingle<CCurveFrame>(createFilterFrame(factory, source, bytes), data);
}
shared_ptr<IImageFrame> createFilterFrame(IEDLClassFactory* factory, const shared_ptr<IImageFrame>& source,
                                          const IDOMImageMatteRemoverFilter::Data& data) {
    return new CRCObjectSingle<CMatteRemoverFrame>(factory, source, data);
}
shared_ptr<IImageFrame> createFilterFrame(IEDLClassFactory*, const shared_ptr<IImageFrame>& source,
                                          const IDOMImageMaskExpanderFilter::Data& data) {
    return new CRCObjectSingle<CMaskExpanderFrame>(source, data.color);
}

} // namespace DIZ
