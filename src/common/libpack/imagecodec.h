// Images as rows: what every image format reads and writes, and every image filter changes on the way.
// A row holds the pixels from left to right. Each has its colour components in the order of the colour space, and then
// the extra channel, if there is one. Samples of less than 8 bits are packed, the first in the highest bits. Pairs of
// 12-bit samples take three bytes, and 16-bit samples have the high byte first. Each row starts at a new byte.
#pragma once

#include "controller/text/edlstring.h"
#include "dom/domtypes.h"

#include <vector>

namespace DIZ {

// A frame belongs to one thread and is read once, from the top. To read the rows again, open another frame. Missing or
// invalid properties throw errInvalidImage, and damaged data throws errImageDecode.
class IImageFrame : public IRCObject {
public:
    virtual uint32_t getWidth() = 0;
    virtual uint32_t getHeight() = 0;
    virtual uint8_t getBitsPerComponent() = 0;
    virtual shared_ptr<IDOMColorSpace> getColorSpace() = 0;
    virtual eExtraChannelType getExtraChannelType() = 0;
    // Resolutions are pixels per inch. They are 96 where the file gives none.
    virtual double getXResolution() = 0;
    virtual double getYResolution() = 0;
    // Returns the size of the buffer that readScanLine needs, which is a row or a little more.
    virtual uint32_t getRowBytes() = 0;

    virtual void readScanLine(uint8_t* buffer, uint64_t size) = 0;
    virtual void skipScanLines(uint32_t count);
    // Tells whether it is cheap to open the frame again and skip to a row.
    virtual bool isRandomAccess() { return false; }
    // After a row that could not be read, goes on to the next one that can. Returns its number, or the height if there
    // is none.
    virtual uint32_t skipDamagedRows() { return getHeight(); }
    // Returns the work, in units of platform/workbudget.h, that it took to decode the image as a whole before its first
    // row was read. It is 0 where the size of the samples tells the work.
    virtual uint64_t getWork() { return 0; }
    // Returns the size of all samples that are read for those of the frame. A filter may make a small image of a huge
    // one.
    virtual uint64_t getSourceBytes() { return uint64_t{getRowBytes()} * getHeight(); }

    bool hasExtraChannel() { return getExtraChannelType() != eECNone; }
    // Counts the colour components and the extra channel.
    uint8_t getNumChannels();
    bool hasAlpha();
    // Tells whether the alpha is only ever 0 or full. `fragmented` is set when it changes every few pixels.
    bool isMaskChannel(bool& fragmented);
};

// A caller makes the settings, calls begin, writes the rows from the top and calls flush. The queries return what was
// set. What can't be written throws errEncoderParameter, errEncoderRange or errImageEncode.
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
    // Writes one row. The length is ignored.
    virtual void writeScanLine(const uint8_t* buffer, uint64_t length) = 0;
    // Finishes the file.
    virtual void flush() = 0;

    void readScanLine(uint8_t* buffer, uint64_t size) override;
};

class IImageDecoder : public IRCObject {
public:
    virtual uint32_t getNumFrames() { return 1; }
    // The frame starts at its first row and is independent of the frames that were opened before.
    virtual shared_ptr<IImageFrame> openFrame(uint32_t index) = 0;
};

class IImageEncoder : public IRCObject {
public:
    // The writer takes one image.
    virtual shared_ptr<IImageFrameWriter> createFrameWriter() = 0;
};

// These create the decoders and encoders of each format. A stream that holds no image of the format throws
// errImageDecode, or errCorruptPNG for PNG.

shared_ptr<IImageDecoder> createRAWImageDecoder(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                                const shared_ptr<IDOMColorSpace>& space);
shared_ptr<IImageEncoder> createRAWImageEncoder(const shared_ptr<IOutputStream>& stream);

// The decoder finds out once what the alpha channel holds, and notes it in the properties.
shared_ptr<IImageDecoder> createPNGImageDecoder(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                                const shared_ptr<IDOMImageProperties>& properties);
shared_ptr<IImageEncoder> createPNGImageEncoder(const shared_ptr<IOutputStream>& stream);

// The decoder reads the property "XpsJpeg" and notes "ColorTransform" and "HasApp13". The encoder reads "jpegQuality".
// The properties may be null.
shared_ptr<IImageDecoder> createJPEGImageDecoder(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                                 const shared_ptr<IDOMImageProperties>& properties);
shared_ptr<IImageEncoder> createJPEGImageEncoder(const shared_ptr<IOutputStream>& stream,
                                                 const shared_ptr<IDOMImageProperties>& properties);
// Makes a JPEG file of compressed data as they are. The resolution and the profile of the space take the place of what
// the data's own header says. Returns false, and leaves the file unfinished, for data that aren't gray or YCbCr.
bool copyJPEGData(const shared_ptr<IInputStream>& data, const shared_ptr<IOutputStream>& file,
                  const shared_ptr<IDOMColorSpace>& space, double xResolution, double yResolution);
struct CJPEGPart {
    shared_ptr<IInputStream> data; // open
    uint32_t x, y;                 // of its first pixel in the whole image
};
// Makes one JPEG file of the parts that an image was cut into, without compressing anything again. They cover all of
// it, and the first one's profile and resolution hold for it. Returns false, and leaves the file unfinished, when they
// differ in their coding or were cut amidst blocks.
bool joinJPEGData(std::vector<CJPEGPart> parts, uint32_t width, uint32_t height, const shared_ptr<IOutputStream>& file);

// The decoder reads one directory of the file. Without extraChannelsAllowed it may have alpha, but no further channels.
shared_ptr<IImageDecoder> createTIFFImageDecoder(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                                 uint16_t directory, bool extraChannelsAllowed);
// The encoder reads the properties "compressionFormat" ("COMPRESSION_LZW" ...), "prediction" ("PREDICTOR_HORIZONTAL"),
// "bigTiff" and "writeICCProfile". The properties may be null. An output that can't seek goes through the session's
// temporary store.
shared_ptr<IImageEncoder> createTIFFImageEncoder(const shared_ptr<ISession>& session,
                                                 const shared_ptr<IOutputStream>& stream,
                                                 const shared_ptr<IDOMImageProperties>& properties);

// This decoder reads HD Photo (JPEG XR).
shared_ptr<IImageDecoder> createWMPImageDecoder(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream);

// Layer 0 of a PSD file is the merged picture, and 1 is the bottom layer. Samples always come with 8 bits.
shared_ptr<IImageDecoder> createPSDImageDecoder(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                                uint16_t layer);

} // namespace DIZ
