// What the image formats have in common: a frame's properties, a writer's settings, and decoders and encoders of one
// image. Only this folder's sources include this header.
#pragma once

#include "common/libpack/imagecodec.h"
#include "controller/edlclassfactory.h"
#include "controller/edlerror.h"
#include "controller/streams/edlstream.h"
#include "dom/paint/domcolorspace.h"

#include <functional>

namespace DIZ {

struct CImageInfo {
    uint32_t width = 0;
    uint32_t height = 0;
    uint8_t bits = 0;
    eExtraChannelType extraChannel = eECNone;
    double xResolution = 96;
    double yResolution = 96;
    shared_ptr<IDOMColorSpace> space;

    uint32_t channels() const { return space->getNumComponents() + uint32_t(extraChannel != eECNone); }
    // Returns the size of a row with this many samples in each pixel. It is checked, because files may claim any width.
    uint32_t rowBytes(uint64_t samples) const {
        uint64_t bytes = (samples * bits * width + 7) / 8;
        if (bytes > INT32_MAX / 2)
            throwError(errInvalidImage, "Image is too wide");
        return uint32_t(bytes);
    }
};

template<class Base> class CImageFrameBase : public Base {
public:
    uint32_t getWidth() override { return required(m_info.width, "Image has zero width"); }
    uint32_t getHeight() override { return required(m_info.height, "Image has zero height"); }
    uint8_t getBitsPerComponent() override { return required(m_info.bits, "Image has zero bits per component"); }
    shared_ptr<IDOMColorSpace> getColorSpace() override { return required(m_info.space, "Missing image color space"); }
    eExtraChannelType getExtraChannelType() override { return m_info.extraChannel; }
    double getXResolution() override { return positive(m_info.xResolution, "Zero or negative X resolution"); }
    double getYResolution() override { return positive(m_info.yResolution, "Zero or negative Y resolution"); }
    uint32_t getRowBytes() override { return m_info.rowBytes(getColorSpace()->getNumComponents() + hasExtra()); }

protected:
    bool hasExtra() const { return m_info.extraChannel != eECNone; }
    void checkBuffer(const uint8_t* buffer, uint64_t size) {
        if (!buffer)
            throwError(errBadArguments);
        if (size < getRowBytes())
            throwError(errGeneral, "Buffer passed to readScanLine is not large enough for the image data");
    }
    void checkRow(uint32_t row) const {
        if (row >= m_info.height)
            throwError(errImageDecode, "Attempted to read a scanline beyond the end of an image");
    }

    CImageInfo m_info;

private:
    template<class T> static T required(const T& value, const char* text) {
        if (!value)
            throwError(errInvalidImage, text);
        return value;
    }
    static double positive(double value, const char* text) {
        if (!(value > 0))
            throwError(errInvalidImage, text);
        return value;
    }
};

using CImageFrameReader = CImageFrameBase<IImageFrame>;

class CImageFrameWriter : public CImageFrameBase<IImageFrameWriter> {
public:
    explicit CImageFrameWriter(const shared_ptr<IOutputStream>& output) : m_output(output) {}
    ~CImageFrameWriter() override {
        try {
            if (m_begun && m_output)
                m_output->close();
        } catch (const std::exception&) {
            // flush has reported any failure that matters.
        }
    }

    void setWidth(uint32_t width) override { set(m_info.width, width, width > 0); }
    void setHeight(uint32_t height) override { set(m_info.height, height, height > 0); }
    void setBitsPerComponent(uint8_t bits) override {
        set(m_info.bits, bits, bits == 1 || bits == 2 || bits == 4 || bits == 8 || bits == 12 || bits == 16);
    }
    void setExtraChannelType(eExtraChannelType type) override { m_info.extraChannel = type; }
    void setXResolution(double resolution) override { set(m_info.xResolution, resolution, resolution > 0); }
    void setYResolution(double resolution) override { set(m_info.yResolution, resolution, resolution > 0); }
    void setColorSpace(const shared_ptr<IDOMColorSpace>& space) override { set(m_info.space, space, bool(space)); }

protected:
    template<class T> static void set(T& setting, const T& value, bool valid) {
        if (!valid)
            throwError(errBadArguments);
        setting = value;
    }
    // Sets a gray, RGB or CMYK space. The error texts are for a profile with other components and for other spaces.
    void setProcessColorSpace(const shared_ptr<IDOMColorSpace>& space, const char* badProfile, const char* badSpace);
    // Checks that this is the first call and that the settings which every format needs were made.
    void checkBegin() {
        if (m_begun)
            throwError(errImageEncode, "The image has been begun already");
        if (!m_output)
            throwError(errImageEncode, "No stream to write the image to");
        getWidth();
        getHeight();
        getBitsPerComponent();
        getColorSpace();
        m_begun = true;
    }
    void checkWrite(const uint8_t* buffer) const {
        if (!buffer)
            throwError(errBadArguments);
        if (!m_begun || m_row >= m_info.height)
            throwError(errImageEncode, "More rows were written than the image has");
    }
    void checkFlush() const {
        if (!m_begun || m_row < m_info.height)
            throwError(errImageEncode, "Not all rows of the image were written");
    }

    shared_ptr<IOutputStream> m_output;
    uint32_t m_row = 0; // This many rows have been written.
    bool m_begun = false;
};

// This decoder opens the image at once, so that a stream that holds none fails here, and keeps that frame for the first
// caller of openFrame.
class CStreamImageDecoder : public IImageDecoder {
public:
    using Open = std::function<shared_ptr<IImageFrame>(const shared_ptr<IInputStream>& stream)>;

    CStreamImageDecoder(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream, Open open)
        : m_factory(factory), m_stream(stream), m_open(std::move(open)), m_first(openFrom(stream)) {}

    shared_ptr<IImageFrame> openFrame(uint32_t index) override {
        if (index)
            throwError(errBadArguments);
        if (m_first)
            return std::move(m_first);
        const auto copy = cloneInputStream(m_stream, m_factory);
        if (!copy)
            throwError(errImageDecode, "The image can be read only once");
        return openFrom(copy);
    }

private:
    shared_ptr<IImageFrame> openFrom(const shared_ptr<IInputStream>& stream) const {
        if (!m_factory || !stream)
            throwError(errBadArguments);
        if (!stream->tryOpen() && !stream->isOpen())
            throwError(errImageDecode, "The image's stream can't be opened");
        return m_open(stream);
    }

    IEDLClassFactory* m_factory;
    shared_ptr<IInputStream> m_stream;
    Open m_open;
    shared_ptr<IImageFrame> m_first;
};

class CStreamImageEncoder : public IImageEncoder {
public:
    using Create = std::function<shared_ptr<IImageFrameWriter>()>;
    explicit CStreamImageEncoder(Create create) : m_create(std::move(create)) {}
    shared_ptr<IImageFrameWriter> createFrameWriter() override { return m_create(); }

private:
    Create m_create;
};

// Tells whether an image file may hold what it claims, without decoding it. The stream stays as it is. If it can't be
// read twice, the answer is true.
bool isLongerThan(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream, uint64_t bytes);

// Returns the stream opened for random access. A stream that can't seek is copied to the temporary store first.
shared_ptr<IRAInputStream> openRandomAccess(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream);

// Returns null when the profile is damaged, or a link between two devices.
shared_ptr<IDOMColorSpace> spaceOfProfile(IEDLClassFactory* factory, const void* profile, uint32_t length);
// Returns the space of a file's profile, or the given space when the profile is damaged or has another number of
// components.
shared_ptr<IDOMColorSpace> spaceOfProfile(IEDLClassFactory* factory, const void* profile, uint32_t length,
                                          const shared_ptr<IDOMColorSpace>& space);

// Returns the profile that a file with samples of this space carries. It is empty for device spaces.
CEDLBuffer profileOfSpace(const shared_ptr<IDOMColorSpace>& space);

} // namespace DIZ
