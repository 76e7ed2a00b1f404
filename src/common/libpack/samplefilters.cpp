// Filters that choose, move or mark samples.
#include "common/libpack/filterframe.h"

#include "dom/paint/domcolorspace.h"

#include <algorithm>
#include <type_traits>

namespace DIZ {

namespace {

// Cuts a rectangle out of the source. Rows above it are skipped when the first row is wanted, and
// rows below it are never asked for.
class CCropperFrame : public CFilterFrame {
public:
    CCropperFrame(const shared_ptr<IImageFrame>& source, const IDOMImageCropperFilter::Data& data)
        : CFilterFrame(source), m_rows(source), m_left(uint32_t(data.left)), m_top(uint32_t(data.top)) {
        // m_info still has the source's size here. Negative values are caught before the sums, so
        // both terms are at most INT32_MAX and the sum can't wrap.
        if (data.left < 0 || data.top < 0 || data.width <= 0 || data.height <= 0 ||
            m_left + uint32_t(data.width) > m_info.width || m_top + uint32_t(data.height) > m_info.height)
            throwError(errBadArguments);
        m_info.width = uint32_t(data.width);
        m_info.height = uint32_t(data.height);
    }

protected:
    void makeRow(uint8_t* buffer) override {
        skipTop();
        uint32_t channels = m_info.channels();
        uint64_t firstBit = uint64_t(m_left) * channels * m_info.bits;
        // If the first sample starts on a whole byte, bytes can be copied: at 1 bit and one
        // channel, left 16 starts at byte 2. With left 3 the samples have to be unpacked and
        // packed again from bit 0. Samples of 12 bits go through the cells in either case.
        if (firstBit % 8 == 0 && m_info.bits != 12)
            std::copy_n(m_rows.readBytes() + firstBit / 8, getRowBytes(), buffer);
        else
            packCells(m_rows.readCells() + m_left * channels, m_info.width * channels, m_info.bits, buffer);
    }
    void skipRows(uint32_t count) override {
        // The rows above the rectangle come first here too, or a skip before the first read would
        // count from the top of the source.
        skipTop();
        m_source->skipScanLines(count);
    }

private:
    // exchange leaves 0 behind, so the top is skipped once, whether a read or a skip comes first.
    void skipTop() { m_source->skipScanLines(std::exchange(m_top, 0)); }

    CRowReader m_rows;
    uint32_t m_left, m_top;
};

// Builds each pixel from chosen source channels. A negative index gives 0, and an extra channel is
// carried along at the end without being listed.
class CPermuteFrame : public CSampleFilterFrame<CPermuteFrame> {
public:
    // m_sourceChannels is taken before the space is replaced, because convert must step through
    // the source by its old channel count.
    CPermuteFrame(const shared_ptr<IImageFrame>& source, const IDOMImagePermuteFilter::Data& data)
        : CSampleFilterFrame(source), m_sourceChannels(m_info.channels()), m_channels(data.channels) {
        // One index is needed for each component of the new space. An index may be as high as the
        // source's last channel, extra channel included.
        if (!data.space || data.channels.size() != data.space->getNumComponents() ||
            std::ranges::any_of(data.channels, [&](int channel) { return channel >= int(m_sourceChannels); }))
            throwError(errBadArguments);
        m_info.space = data.space;
    }

    // With channels 2, 1, 0 the RGB pixel 10 20 30 with alpha 255 becomes 30 20 10 255.
    template<class T> void convert(const T* in, T* out) const {
        for (uint32_t x = 0; x < m_info.width; ++x, in += m_sourceChannels) {
            for (int8_t channel : m_channels)
                *out++ = channel < 0 ? T(0) : in[channel];
            if (hasExtra())
                *out++ = in[m_sourceChannels - 1];
        }
    }

private:
    const uint32_t m_sourceChannels;
    const CEDLVector<int8_t> m_channels;
};

class CInverterFrame : public CInPlaceFilterFrame {
public:
    using CInPlaceFilterFrame::CInPlaceFilterFrame;

protected:
    void makeRow(uint8_t* buffer) override {
        CInPlaceFilterFrame::makeRow(buffer);
        // Flipping the bits of a sample equals subtracting it from its maximum, so samples smaller
        // than a byte need no unpacking: 0x3A, two samples of 4 bits, becomes 0xC5, or 15 - 3 and
        // 15 - 10. An extra channel is inverted as well.
        std::transform(buffer, buffer + getRowBytes(), buffer, [](uint8_t byte) { return uint8_t(~byte); });
    }
};

// Changes only the space that the frame reports; the samples pass through unchanged. Both spaces
// therefore need the same number of components.
class CSpaceSubstitutionFrame : public CInPlaceFilterFrame {
public:
    CSpaceSubstitutionFrame(const shared_ptr<IImageFrame>& source, const shared_ptr<IDOMColorSpace>& space)
        : CInPlaceFilterFrame(source) {
        if (!space || space->getNumComponents() != m_info.space->getNumComponents())
            throwError(errBadArguments);
        m_info.space = space;
    }
};

class CChannelSelectorFrame : public CSampleFilterFrame<CChannelSelectorFrame> {
public:
    using Filter = IDOMImageChannelSelectorFilter;

    // The source's channel counts are stored before the body changes m_info; convert needs them to
    // find its samples.
    CChannelSelectorFrame(IEDLClassFactory* factory, const shared_ptr<IImageFrame>& source, const Filter::Data& data)
        : CSampleFilterFrame(source), m_mode(data.mode), m_sourceChannels(m_info.channels()),
          m_colorants(m_info.space->getNumComponents()), m_channel(uint8_t(data.channel)) {
        eColorSpaceType type = m_info.space->getColorSpaceType();
        bool device = type == eColorSpaceDeviceRGB || type == eColorSpaceDeviceGray || type == eColorSpaceDeviceCMYK ||
                      type == eColorSpaceDeviceN;
        // An inverted colorant can be had only from a device space, and the other modes need an
        // extra channel to select or to remove.
        if (m_mode < Filter::eExtraChannel || m_mode > Filter::eInvertedColorant ||
            !(m_mode == Filter::eInvertedColorant ? device : hasExtra()))
            throwError(errBadArguments);
        // Except for the colour channels, the result is one gray channel. Only
        // eExtraChannelWithAlpha keeps an extra channel, so the inverted colorant loses the
        // source's.
        if (m_mode != Filter::eColorChannels)
            m_info.space = IDOMColorSpaceDeviceGray::create(factory);
        m_info.extraChannel = m_mode == Filter::eExtraChannelWithAlpha ? eECAlpha : eECNone;
    }

    template<class T> void convert(const T* in, T* out) const {
        const T full = T(maxSample(m_info.bits));
        for (uint32_t x = 0; x < m_info.width; ++x, in += m_sourceChannels) {
            switch (m_mode) {
            // Writes the extra channel twice, here as gray and in the next case as alpha. It lies
            // at m_colorants, right behind the colours.
            case Filter::eExtraChannelWithAlpha:
                *out++ = in[m_colorants];
                [[fallthrough]];
            case Filter::eExtraChannel:
                *out++ = in[m_colorants];
                break;
            case Filter::eColorChannels:
                out = std::copy_n(in, m_colorants, out);
                break;
            // An inverted colorant: at 8 bits, 60 becomes 195. A channel that the source doesn't
            // have counts as 0 and gives full.
            default:
                *out++ = m_channel < m_colorants ? T(full - in[m_channel]) : full;
            }
        }
    }

private:
    const int32_t m_mode;
    const uint32_t m_sourceChannels, m_colorants;
    const uint8_t m_channel;
};

// Puts a border of bleed pixels around the image by repeating its edge pixels. Columns are
// repeated in convert, rows by handing out the last row again.
class CBleederFrame : public CSampleFilterFrame<CBleederFrame> {
public:
    CBleederFrame(const shared_ptr<IImageFrame>& source, uint32_t bleed)
        : CSampleFilterFrame(source), m_bleed(bleed), m_sourceWidth(m_info.width) {
        if (m_info.width > INT32_MAX || m_info.height > INT32_MAX)
            throwError(errInvalidImage, "Image is too large");
        m_info.width += 2 * bleed;
        m_info.height += 2 * bleed;
    }

    // Several rows here can come from one source row, so a count of rows can't be passed on to the
    // source as it is.
    void skipScanLines(uint32_t count) override { IImageFrame::skipScanLines(count); }

    // With a bleed of 2, the pixels a b c become a a a b c c c. The width in m_info includes the
    // border, so the source's width is used to find the last pixel.
    template<class T> void convert(const T* in, T* out) const {
        const uint32_t channels = m_info.channels();
        auto repeat = [&](const T* pixel) {
            for (uint32_t i = 0; i < m_bleed; ++i)
                out = std::copy_n(pixel, channels, out);
        };
        repeat(in);
        out = std::copy_n(in, m_sourceWidth * channels, out);
        repeat(in + (m_sourceWidth - 1) * channels);
    }

protected:
    // With 3 source rows and a bleed of 2 there are 7 rows. Row 0 is read, 1 and 2 repeat it, 3
    // and 4 are read, 5 and 6 repeat row 4. That takes exactly 3 source rows. m_haveRow keeps row
    // 0 from repeating a row that doesn't exist yet.
    bool repeatsRow() const override {
        return m_haveRow && (m_nextRow <= m_bleed || m_nextRow >= m_info.height - m_bleed);
    }
    void makeRow(uint8_t* buffer) override {
        CSampleFilterFrame::makeRow(buffer);
        m_haveRow = true;
    }

private:
    const uint32_t m_bleed, m_sourceWidth;
    bool m_haveRow = false;
};

// Turns each pixel into a square of factor by factor equal pixels. Resolution grows with the size,
// so their ratio stays: 300 pixels at 72 become 600 at 144 with a factor of 2.
class CEnlargerFrame : public CSampleFilterFrame<CEnlargerFrame> {
public:
    CEnlargerFrame(const shared_ptr<IImageFrame>& source, uint32_t factor)
        : CSampleFilterFrame(source), m_factor(factor), m_sourceWidth(m_info.width) {
        // Has to come before the division below.
        if (factor == 0)
            throwError(errBadArguments);
        // Dividing the limit avoids a product that wraps. A factor of 3 allows sides up to
        // 715827882, and the new sides never exceed INT32_MAX.
        if (std::max(m_info.width, m_info.height) > INT32_MAX / factor)
            throwError(errInvalidImage, "Image is too large");
        m_info.width *= factor;
        m_info.height *= factor;
        m_info.xResolution *= factor;
        m_info.yResolution *= factor;
    }

    // As with the bleeder, one source row serves several rows, so the count doesn't fit the
    // source.
    void skipScanLines(uint32_t count) override { IImageFrame::skipScanLines(count); }

    template<class T> void convert(const T* in, T* out) const {
        const uint32_t channels = m_info.channels();
        for (uint32_t x = 0; x < m_sourceWidth; ++x, in += channels)
            for (uint32_t i = 0; i < m_factor; ++i)
                out = std::copy_n(in, channels, out);
    }

protected:
    // With a factor of 3, rows 0, 3 and 6 are read from the source and the rows between them are
    // repeats.
    bool repeatsRow() const override { return m_nextRow % m_factor != 0; }

private:
    const uint32_t m_factor, m_sourceWidth;
};

// Adds a mask channel that hides pixels whose colorants all lie within the given ranges.
class CColorKeyFrame : public CSampleFilterFrame<CColorKeyFrame> {
public:
    CColorKeyFrame(const shared_ptr<IImageFrame>& source, const CEDLVector<uint16_t>& ranges)
        : CSampleFilterFrame(source), m_ranges(ranges) {
        // The source must not have an extra channel, as the mask takes its place. Ranges are pairs
        // of least and greatest value, one per colorant; further pairs are accepted but not used.
        if (hasExtra() || ranges.size() % 2 || ranges.size() < 2u * m_info.space->getNumComponents())
            throwError(errBadArguments);
        m_info.extraChannel = eECMask;
    }

    template<class T> void convert(const T* in, T* out) const {
        const uint32_t colorants = m_info.space->getNumComponents();
        // Steps by colorants, not by m_info.channels(), which now counts the mask too.
        for (uint32_t x = 0; x < m_info.width; ++x, in += colorants) {
            const uint16_t* range = m_ranges.data();
            bool keyed = true;
            for (uint32_t i = 0; i < colorants; ++i, range += 2)
                keyed = keyed && in[i] >= range[0] && in[i] <= range[1];
            out = std::copy_n(in, colorants, out);
            *out++ = keyed ? T(0) : T(maxSample(m_info.bits));
        }
    }

private:
    const CEDLVector<uint16_t> m_ranges;
};

class CDePremultiplierFrame : public CSampleFilterFrame<CDePremultiplierFrame> {
public:
    explicit CDePremultiplierFrame(const shared_ptr<IImageFrame>& source) : CSampleFilterFrame(source) {
        m_info.extraChannel = eECAlpha;
        // divide takes the largest value of its type for full strength, so samples of other depths
        // are stretched to 16 bits first and brought back afterwards.
        if (m_info.bits != 8 && m_info.bits != 16) {
            m_widen = IBitScaler::create(m_info.bits, 16);
            m_narrow = IBitScaler::create(16, m_info.bits);
        }
    }

    template<class T> void convert(const T* in, T* out) const {
        const uint32_t channels = m_info.channels(), count = m_info.width * channels;
        if constexpr (std::is_same_v<T, uint16_t>) {
            if (m_widen) {
                // From here on everything happens within out, which works because divide reads
                // each sample before it overwrites it.
                m_widen->scaleSamples(in, out, count);
                divide(out, out, channels, count);
                m_narrow->scaleSamples(out, out, count);
                return;
            }
        }
        divide(in, out, channels, count);
    }

private:
    // Divides the colours by alpha, the last channel: at 8 bits, 60 with alpha 120 gives 60 * 255
    // / 120 = 127. A colour above its alpha is limited to full, and with alpha 0 the colours stay
    // as they are. The largest product, 65535 * 65535, still fits in 32 bits.
    template<class T> static void divide(const T* in, T* out, uint32_t channels, uint32_t count) {
        constexpr uint32_t full = std::numeric_limits<T>::max();
        for (const T* end = in + count; in != end; in += channels, out += channels) {
            const uint32_t alpha = in[channels - 1];
            for (uint32_t i = 0; i + 1 < channels; ++i)
                out[i] = alpha ? T(std::min(full, in[i] * full / alpha)) : in[i];
            out[channels - 1] = T(alpha);
        }
    }

    shared_ptr<IBitScaler> m_widen, m_narrow; // for odd depths
};

// Gives hidden pixels the colour of a visible neighbour but leaves them hidden. Colours come from
// the source rows and not from the result, so they spread by one pixel only.
class CMaskDilatorFrame : public CNeighbourFrame<CEDLBuffer> {
public:
    // Blank is 255 for up to three colorants and a mask, and 0 for more, as in CMYK, where 0 means
    // no ink.
    explicit CMaskDilatorFrame(const shared_ptr<IImageFrame>& source)
        : CNeighbourFrame(source), m_channels(m_info.channels()), m_blank(m_channels <= 4 ? 255 : 0) {
        bool fragmented;
        if (m_info.bits != 8 || !isMaskChannel(fragmented))
            throwError(errBadArguments);
        // A hidden pixel at either end.
        for (CEDLBuffer& row : m_rows)
            row = CEDLBuffer(source->getRowBytes() + 2 * m_channels, true);
    }

protected:
    void makeRow(uint8_t* buffer) override {
        moveDown();

        const int32_t n = int32_t(m_channels);
        const uint8_t *above = m_rows[0].data(), *here = m_rows[1].data(), *below = m_rows[2].data();
        // The pointers start at the hidden pixel on the left and move before use, so the
        // neighbours of the first and last pixel lie within the buffers.
        for (uint32_t x = 0; x < m_info.width; ++x, buffer += n) {
            above += n;
            here += n;
            below += n;
            if (here[n - 1]) {
                std::copy_n(here, n, buffer);
                continue;
            }
            // The first visible one wins, so the four pixels that share a side come before the
            // four at the corners.
            const uint8_t* neighbours[] = {here - n,  above,     here + n,  below,
                                           above - n, above + n, below + n, below - n};
            auto shown = std::ranges::find_if(neighbours, [n](const uint8_t* pixel) { return pixel[n - 1] != 0; });
            if (shown != std::end(neighbours))
                std::copy_n(*shown, n - 1, buffer);
            else
                std::fill_n(buffer, n - 1, m_blank);
            // The mask stays 0 even where a colour was found.
            buffer[n - 1] = 0;
        }
    }

private:
    // Leaves room for the hidden pixel in front and clears the one behind the row. With mask 0 it
    // is never chosen as a neighbour.
    void readRow(CEDLBuffer& row) override {
        m_source->readScanLine(row.data() + m_channels, row.length() - 2 * m_channels);
        std::fill_n(row.data() + (m_info.width + 1) * m_channels, m_channels, uint8_t(0));
    }

    // A row of zeros has mask 0 everywhere, so makeRow takes no colour from it.
    void hideRow(CEDLBuffer& row) override { row.zero(); }

    const uint32_t m_channels;
    const uint8_t m_blank;
};

} // namespace

// The type of the data selects the overload. Arguments are checked in the frame's constructor, so
// a bad filter fails here and not at the first row.
shared_ptr<IImageFrame> createFilterFrame(IEDLClassFactory*, const shared_ptr<IImageFrame>& source,
                                          const IDOMImageCropperFilter::Data& data) {
    return new CRCObjectSingle<CCropperFrame>(source, data);
}
shared_ptr<IImageFrame> createFilterFrame(IEDLClassFactory*, const shared_ptr<IImageFrame>& source,
                                          const IDOMImagePermuteFilter::Data& data) {
    return new CRCObjectSingle<CPermuteFrame>(source, data);
}
shared_ptr<IImageFrame> createFilterFrame(IEDLClassFactory*, const shared_ptr<IImageFrame>& source,
                                          const IDOMImageInverterFilter::Data&) {
    return new CRCObjectSingle<CInverterFrame>(source);
}
shared_ptr<IImageFrame> createFilterFrame(IEDLClassFactory*, const shared_ptr<IImageFrame>& source,
                                          const IDOMImageColorSpaceSubstitutionFilter::Data& data) {
    return new CRCObjectSingle<CSpaceSubstitutionFrame>(source, data.space);
}
shared_ptr<IImageFrame> createFilterFrame(IEDLClassFactory* factory, const shared_ptr<IImageFrame>& source,
                                          const IDOMImageChannelSelectorFilter::Data& data) {
    return new CRCObjectSingle<CChannelSelectorFrame>(factory, source, data);
}
shared_ptr<IImageFrame> createFilterFrame(IEDLClassFactory*, const shared_ptr<IImageFrame>& source,
                                          const IDOMImageBleederFilter::Data& data) {
    return new CRCObjectSingle<CBleederFrame>(source, data.bleed);
}
shared_ptr<IImageFrame> createFilterFrame(IEDLClassFactory*, const shared_ptr<IImageFrame>& source,
                                          const IDOMImageEnlargerFilter::Data& data) {
    return new CRCObjectSingle<CEnlargerFrame>(source, data.factor);
}
shared_ptr<IImageFrame> createFilterFrame(IEDLClassFactory*, const shared_ptr<IImageFrame>& source,
                                          const IDOMImageColorKeyFilter::Data& data) {
    return new CRCObjectSingle<CColorKeyFrame>(source, data.ranges);
}
shared_ptr<IImageFrame> createFilterFrame(IEDLClassFactory*, const shared_ptr<IImageFrame>& source,
                                          const IDOMDePremultiplierFilter::Data&) {
    // Without premultiplied alpha there is nothing to divide, and the caller gets the source
    // itself instead of a new frame.
    if (source->getExtraChannelType() != eECPremultipliedAlpha)
        return source;
    return new CRCObjectSingle<CDePremultiplierFrame>(source);
}
shared_ptr<IImageFrame> createMaskDilatorFrame(const shared_ptr<IImageFrame>& source) {
    return new CRCObjectSingle<CMaskDilatorFrame>(source);
}

} // namespace DIZ
