// Images as rows: what every image format reads and writes, and every image filter changes on the way.
//
// A row holds the pixels from left to right, of each its colour components in the order of the colour space and then
// the extra channel, if there is one. Samples of less than 8 bits are packed, the first on top; 12-bit samples lie in
// pairs in three bytes, 16-bit ones with the high byte first. Each row begins with a byte of its own.
#pragma once

#include "controller/text/edlstring.h"
#include "dom/domtypes.h"

namespace DIZ {

// For one thread. Rows are read from the top, once; who wants them again opens another frame. Missing or senseless
// properties throw errInvalidImage, damaged data errImageDecode.
class IImageFrame : public IRCObject {
public:
    virtual uint32_t getWidth() = 0;
    virtual uint32_t getHeight() = 0;
    virtual uint8_t getBitsPerComponent() = 0;
    virtual shared_ptr<IDOMColorSpace> getColorSpace() = 0;
    virtual eExtraChannelType getExtraChannelType() = 0;
    // Pixels per inch; 96 where the file says nothing.
    virtual double getXResolution() = 0;
    virtual double getYResolution() = 0;
    // The size of the buffer that readScanLine needs: a row, or a little more.
    virtual uint32_t getRowBytes() = 0;

    virtual void readScanLine(uint8_t* buffer, uint64_t size) = 0;
    virtual void skipScanLines(uint32_t count);
    // Whether opening it again costs little.
    virtual bool isRandomAccess() { return false; }

    bool hasExtraChannel() { return getExtraChannelType() != eECNone; }
    // Colour components and extra channel.
    uint8_t getNumChannels();
    bool hasAlpha();
    // Alpha that is nowhere between nothing and full; fragmented: it changes every few pixels.
    bool isMaskChannel(bool& fragmented);
};

// Takes settings, begin, the rows from the top, flush. The queries answer what was set. What can't be written throws
// errEncoderParameter, errEncoderRange or errImageEncode.
class IImageFrameWriter : public IImageFrame {
public:
    virtual void setWidth(uint32_t width) = 0;
    virtual void setHeight(uint32_t height) = 0;
    virtual void setBitsPerComponent(uint8_t bits) = 0;
    virtual void setExtraChannelType(eExtraChannelType type) = 0;
    virtual void setXResolution(double resolution) = 0;
    virtual void setYResolution(double resolution) = 0;
    virtual void setColorSpace(const shared_ptr<IDOMColorSpace>& space) = 0;

    virtual void begin() = 0;
    // One row; length isn't looked at.
    virtual void writeScanLine(const uint8_t* buffer, uint64_t length) = 0;
    // Finishes the file.
    virtual void flush() = 0;

    void readScanLine(uint8_t* buffer, uint64_t size) override;
};

class IImageDecoder : public IRCObject {
public:
    virtual uint32_t getNumFrames() { return 1; }
    // From its first row; independent of the frames opened before.
    virtual shared_ptr<IImageFrame> openFrame(uint32_t index) = 0;
};

class IImageEncoder : public IRCObject {
public:
    // For one image.
    virtual shared_ptr<IImageFrameWriter> createFrameWriter() = 0;
};

// The packs. A stream that holds no such image throws errImageDecode, for PNG errCorruptPNG.

shared_ptr<IImageDecoder> createRAWImageDecoder(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                                const shared_ptr<IDOMColorSpace>& space);
shared_ptr<IImageEncoder> createRAWImageEncoder(const shared_ptr<IOutputStream>& stream);

// Finds out once what the alpha channel holds and notes it in the properties.
shared_ptr<IImageDecoder> createPNGImageDecoder(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                                const shared_ptr<IDOMImageProperties>& properties);
shared_ptr<IImageEncoder> createPNGImageEncoder(const shared_ptr<IOutputStream>& stream);

// Reads "XpsJpeg" and notes "ColorTransform" and "HasApp13"; properties may be null. The encoder reads "jpegQuality".
shared_ptr<IImageDecoder> createJPEGImageDecoder(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                                 const shared_ptr<IDOMImageProperties>& properties);
shared_ptr<IImageEncoder> createJPEGImageEncoder(const shared_ptr<IOutputStream>& stream,
                                                 const shared_ptr<IDOMImageProperties>& properties);

// One directory of the file. Without extraChannelsAllowed it may have alpha, but no further channels.
shared_ptr<IImageDecoder> createTIFFImageDecoder(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                                 uint16_t directory, bool extraChannelsAllowed);
// Reads "compressionFormat" ("COMPRESSION_LZW" ...), "prediction" ("PREDICTOR_HORIZONTAL"), "bigTiff" and
// "writeICCProfile"; properties may be null. The session's temporary store helps where the output can't seek.
shared_ptr<IImageEncoder> createTIFFImageEncoder(const shared_ptr<ISession>& session,
                                                 const shared_ptr<IOutputStream>& stream,
                                                 const shared_ptr<IDOMImageProperties>& properties);

// HD Photo (JPEG XR).
shared_ptr<IImageDecoder> createWMPImageDecoder(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream);

// Photoshop. Layer 0 is the merged picture, 1 the bottom layer; always 8 bits.
shared_ptr<IImageDecoder> createPSDImageDecoder(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                                uint16_t layer);

} // namespace DIZ
