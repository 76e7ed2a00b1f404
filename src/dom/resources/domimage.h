// Images: files, PDF and PCL data, and images made from other images. A frame reads their rows.
#pragma once

#include "dom/resources/domresource.h"

namespace DIZ {

// Named settings that callers and codecs exchange about an image. The object has a lock of its own.
class IDOMImageProperties : public IEDLObject {
public:
    static shared_ptr<IDOMImageProperties> create();

    // The getters return false for an absent key.
    virtual bool getString(const CEDLWString& key, CEDLWString& value) const = 0;
    virtual bool getBool(const CEDLWString& key, bool& value) const = 0;
    virtual bool getInt(const CEDLWString& key, int32_t& value) const = 0;
    virtual void setString(const CEDLWString& key, const CEDLWString& value) = 0;
    virtual void setBool(const CEDLWString& key, bool value) = 0;
    virtual void setInt(const CEDLWString& key, int32_t value) = 0;
    virtual void copyTo(IDOMImageProperties& other) const = 0;
};

// An image holds its data in encoded form. To read its pixels, ask it for a frame.
class IDOMImage : public IDOMResource {
public:
    struct Data : CDOMResourceData {
        eDOMImageType imageType = eImageNone;
    };

    virtual shared_ptr<IImageDecoder> createImageDecoder(IEDLClassFactory* factory,
                                                         const shared_ptr<IDOMImageProperties>& properties) = 0;
    // JPEG, PNG, TIFF and raw images have an encoder. The others throw errUnsupported.
    virtual shared_ptr<IImageEncoder> createImageEncoder(const shared_ptr<ISession>& session,
                                                         const shared_ptr<IOutputStream>& output,
                                                         const shared_ptr<IDOMImageProperties>& properties);
    // The first call makes the properties, and later calls return the same object.
    virtual shared_ptr<IDOMImageProperties> getImageProperties() = 0;
    virtual eDOMImageType getImageType() const = 0;
    // Returns true if our own renderer made the image, or the image that it is derived from.
    virtual bool isRenderedImage() const { return getImageType() == eImageRendered; }
    // Returns an image that has the same samples in another colour space, which must have as many components.
    virtual shared_ptr<IDOMImage> substituteColorSpace(IEDLClassFactory* factory,
                                                       const shared_ptr<IDOMColorSpace>& space);

    // Returns the size of the encoded data, which includes that of all images that this one is made from. What only
    // reading would tell counts as nothing.
    virtual uint64_t countStoredBytes(IEDLClassFactory* factory) { return findLength(getStream(), factory); }

    // Returns the first frame, positioned at its first row. Each call starts a new decoding.
    shared_ptr<IImageFrame> getImageFrame(IEDLClassFactory* factory);
    shared_ptr<IDOMColorSpace> getColorSpace(IEDLClassFactory* factory);
};

// The base class of all images. A clone gets a copy of the properties, without which an XPS JPEG would invert its CMYK.
template<class T> class CDOMImageResourceImpl : public CDOMResourceImpl<T> {
public:
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        CEDLLock lock(this->m_lock);
        if (!CDOMResourceImpl<T>::clone(copy, factory))
            return false;
        if (m_properties)
            m_properties->copyTo(*static_cast<CDOMImageResourceImpl&>(dynamic_cast<T&>(*copy)).getImageProperties());
        return true;
    }
    shared_ptr<IDOMImageProperties> getImageProperties() override {
        CEDLLock lock(this->m_lock);
        if (!m_properties)
            m_properties = IDOMImageProperties::create();
        return m_properties;
    }
    eDOMImageType getImageType() const override { return this->m_data.imageType; }
    bool hash(uint64_t& state) override { return this->hashResource(state); }

protected:
    shared_ptr<IDOMImageProperties> m_properties;
};

class IDOMJPEGImage : public IDOMImage {
public:
    // With `xps`, CMYK data counts as inverted unless the file says otherwise.
    static shared_ptr<IDOMJPEGImage> create(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                            bool xps = false);
    // Like its namesakes below, this makes a writer that encodes rows into `output`, and an image that reads them back
    // from `input`. The quality is from 1 to 5, which is the best.
    static shared_ptr<IDOMJPEGImage>
    createWriterAndImage(IEDLClassFactory* factory, shared_ptr<IImageFrameWriter>& writer,
                         const shared_ptr<IDOMColorSpace>& space, uint32_t width, uint32_t height,
                         uint8_t bitsPerComponent, double xResolution, double yResolution, int32_t quality,
                         const shared_ptr<IInputStream>& input, const shared_ptr<IOutputStream>& output);
};

class IDOMPNGImage : public IDOMImage {
public:
    static shared_ptr<IDOMPNGImage> create(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream);
    static shared_ptr<IDOMPNGImage>
    createWriterAndImage(IEDLClassFactory* factory, shared_ptr<IImageFrameWriter>& writer,
                         const shared_ptr<IDOMColorSpace>& space, uint32_t width, uint32_t height,
                         uint8_t bitsPerComponent, double xResolution, double yResolution, bool alpha,
                         const shared_ptr<IInputStream>& input, const shared_ptr<IOutputStream>& output);
};

class IDOMTIFFImage : public IDOMImage {
public:
    enum eCompression : int32_t {
        eCompressionAutomatic = 0, // This means Group 4 for one bit without alpha, and LZW otherwise.
        eCompressionNone,
        eCompressionRLE, // The three CCITT schemes are for one-bit images only.
        eCompressionGroup3,
        eCompressionGroup4,
        eCompressionPackBits,
        eCompressionLZW,
    };
    struct Data : IDOMImage::Data {
        uint16_t pageIndex = 0;
        bool extraChannelsAllowed = false;
    };
    static shared_ptr<IDOMTIFFImage> create(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                            uint16_t pageIndex = 0, bool extraChannelsAllowed = false);
    // The prediction is 0 for none and 1 for horizontal differencing.
    static shared_ptr<IDOMTIFFImage>
    createWriterAndImage(IEDLClassFactory* factory, shared_ptr<IImageFrameWriter>& writer,
                         const shared_ptr<IDOMColorSpace>& space, uint32_t width, uint32_t height,
                         uint8_t bitsPerComponent, double xResolution, double yResolution, eCompression compression,
                         int32_t prediction, bool alpha, bool bigTiff, const shared_ptr<IInputStream>& input,
                         const shared_ptr<IOutputStream>& output);
    virtual uint16_t getPageIndex() const = 0;
};

// These make the properties that the encoders read. Quality, compression and prediction are as for IDOMJPEGImage and
// IDOMTIFFImage. Other values throw errEncoderRange.
shared_ptr<IDOMImageProperties> createJPEGOptions(int32_t quality);
shared_ptr<IDOMImageProperties> createTIFFOptions(IDOMTIFFImage::eCompression compression, int32_t prediction,
                                                  bool bigTiff, bool oneBit, bool oneChannel);

// An image in the HD Photo format (JPEG XR).
class IDOMWMPImage : public IDOMImage {
public:
    static shared_ptr<IDOMWMPImage> create(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream);
};

class IDOMPSDImage : public IDOMImage {
public:
    struct Data : IDOMImage::Data {
        uint16_t layer = 0; // 0 selects the merged image, and 1 the bottom layer.
    };
    static shared_ptr<IDOMPSDImage> create(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                           uint16_t layer = 0);
};

// A raw image holds uncompressed samples in a format of our own.
class IDOMRawImage : public IDOMImage {
public:
    struct Data : IDOMImage::Data {
        DOM_RECORD(Data);
        bool rendered = false; // This is true exactly if the raw type is eImageRendered.
        shared_ptr<IDOMColorSpace> space;
        eDOMImageType rawType = eImageNone; // getImageType returns this.
    };
    // Makes an image and the writer that takes its rows. If no streams are given, the samples go to the temporary
    // store. The raw type tells outputs how the samples were compressed before.
    static shared_ptr<IDOMRawImage>
    create(IEDLClassFactory* factory, shared_ptr<IImageFrameWriter>& writer, const shared_ptr<IDOMColorSpace>& space,
           uint32_t width, uint32_t height, uint8_t bitsPerComponent, double xResolution, double yResolution,
           eExtraChannelType extraChannelType = eECNone, const shared_ptr<IInputStream>& input = nullptr,
           const shared_ptr<IOutputStream>& output = nullptr, eDOMImageType rawType = eImageNone);
    // Makes an image that reads a finished file.
    static shared_ptr<IDOMRawImage> create(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space,
                                           const shared_ptr<IInputStream>& stream, bool rendered);
};

// A trivial image holds its pixels in memory.
class IDOMTrivialImage : public IDOMImage {
public:
    struct Data : IDOMImage::Data {
        DOM_RECORD(Data);
        shared_ptr<IDOMColorSpace> space;
        uint16_t width = 0;
        uint16_t height = 0;
        uint8_t bitsPerComponent = 0;
        uint32_t rowBytes = 0;
        CEDLVector<uint8_t> samples;
        eExtraChannelType extraChannelType = eECNone;
    };
};

// A cached image decodes its source once and keeps the rows.
class IDOMCachedImage : public IDOMImage {
public:
    struct Data : IDOMImage::Data {
        DOM_RECORD(Data);
        uint32_t width = 0;
        uint32_t height = 0;
        uint8_t bitsPerComponent = 0;
        shared_ptr<IDOMColorSpace> space;
        eExtraChannelType extraChannelType = eECNone;
        double xResolution = 0;
        double yResolution = 0;
        uint32_t rowBytes = 0;
        shared_ptr<IDOMImage> sourceImage;
        uint64_t key = 0;       // The key is derived from the source's hash, or 0 if the rows aren't shared.
        bool immediate = false; // The first reading keeps the rows. Otherwise they are kept once reading repeats.
    };
    // Rows are kept only if the factory is the SDK's root. With hashKey, all images of the same content share them.
    static shared_ptr<IDOMCachedImage> create(IEDLClassFactory* factory, const shared_ptr<IDOMImage>& source,
                                              bool hashKey, bool immediate);
    virtual shared_ptr<IDOMImage> getSourceImage() const = 0;
};

// A filtered image shows its source through filters, which are applied in order.
class IDOMFilteredImage : public IDOMImage {
public:
    using Filters = CEDLVector<shared_ptr<IDOMImageFilter>>;
    struct Data : IDOMImage::Data {
        DOM_RECORD(Data);
        Filters filters;
        shared_ptr<IDOMImage> sourceImage;
    };
    static shared_ptr<IDOMFilteredImage> create(IEDLClassFactory* factory, const shared_ptr<IDOMImage>& source,
                                                const shared_ptr<IDOMImageFilter>& filter);
    static shared_ptr<IDOMFilteredImage> createWithFilters(IEDLClassFactory* factory,
                                                           const shared_ptr<IDOMImage>& source, const Filters& filters);
    virtual void appendFilter(const shared_ptr<IDOMImageFilter>& filter) = 0;
    virtual uint32_t getFilterCount() const = 0;
    virtual shared_ptr<IDOMImageFilter> getFilter(uint32_t index) const = 0;
    virtual shared_ptr<IDOMImage> getSourceImage() const = 0;
};

// A composite image consists of other images, stacked from the top down.
class IDOMCompositeImage : public IDOMImage {
public:
    using Images = CEDLVector<shared_ptr<IDOMImage>>;
    struct Data : IDOMImage::Data {
        DOM_RECORD(Data);
        Images images;
    };
    static shared_ptr<IDOMCompositeImage> create(IEDLClassFactory* factory, const Images& images);
};

// A recombined image is made of planes: one image for each component of its colour space.
class IDOMRecombineImage : public IDOMImage {
public:
    struct Data : IDOMImage::Data {
        DOM_RECORD(Data);
        shared_ptr<IDOMColorSpace> space;
        CEDLVector<shared_ptr<IDOMImage>> planes;
        shared_ptr<IDOMImage> alphaImage;
        bool alphaIsMask = false;
    };
};

// This image has the colours of one image and takes its alpha from another.
class IDOMRecombineAlphaImage : public IDOMImage {
public:
    struct Data : IDOMImage::Data {
        DOM_RECORD(Data);
        shared_ptr<IDOMImage> colorImage;
        shared_ptr<IDOMImage> alphaImage;
        bool alphaIsMask = false;
    };
    static shared_ptr<IDOMRecombineAlphaImage> create(IEDLClassFactory* factory,
                                                      const shared_ptr<IDOMImage>& colorImage,
                                                      const shared_ptr<IDOMImage>& alphaImage, bool alphaIsMask);
};

// A PDF image holds its data as the PDF does, still encoded by its filters.
class IDOMPDFImage : public IDOMImage {
public:
    class IDecodeParams : public IRCObject {};
    struct DCTParams : IDecodeParams {
        explicit DCTParams(uint32_t colorTransform, uint32_t subsample = 1)
            : colorTransform(colorTransform), subsample(subsample) {}
        uint32_t colorTransform;
        // With 2, 4 or 8, so many samples become one across and down while the data are decoded. The image is shown as
        // large as with 1.
        uint32_t subsample;
    };
    struct JBIG2Params : IDecodeParams {
        explicit JBIG2Params(const shared_ptr<IInputStream>& globals) : globals(globals) {}
        shared_ptr<IInputStream> globals; // This is null if there are no global segments.
    };
    struct CCITTFaxParams : IDecodeParams {
        int32_t k = 0;
        bool endOfLine = false;
        bool encodedByteAlign = false;
        int32_t columns = 1728;
        int32_t rows = 0;
        bool endOfBlock = true;
        bool blackIs1 = false;
    };
    struct FlateLZWParams : IDecodeParams {
        int32_t predictor = 1;
        int32_t colors = 1;
        int32_t bitsPerComponent = 8;
        int32_t columns = 1;
        int32_t earlyChange = 1;
    };
    using DecodeParams = CEDLVector<shared_ptr<IDecodeParams>>;
    using FilterKinds = CEDLVector<eDOMImageType>;
    using ColorKeys = CEDLVector<uint16_t>;

    struct Data : IDOMImage::Data {
        DOM_RECORD(Data);
        DecodeParams decodeParams; // There is one entry for each filter, and it may be null.
        FilterKinds filterKinds;
        shared_ptr<IDOMColorSpace> space; // Only a JPEG 2000 image may have no colour space.
        int32_t width = 0;
        int32_t height = 0;
        uint8_t bitsPerComponent = 0;
        // For JPEG 2000 data, 1 means that it contains alpha, and 2 that the alpha is premultiplied.
        int32_t sMaskInData = 0;
        CEDLVector<float> decode;
        ColorKeys colorKeys; // It holds the minimum and maximum of each component.
        bool rendered = false;
        uint64_t imageSerial = 0;  // Each image has a serial number of its own, which is never 0.
        uint64_t sourceSerial = 0; // This identifies the document that the image came from.
        uint64_t streamHash = 0;   // It is 0 until it has been computed.
    };
    // The type tells outputs how to compress the samples if they can't take the data. Unless it is given, it is that of
    // the last filter.
    static shared_ptr<IDOMPDFImage>
    create(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream, const FilterKinds& filterKinds,
           const DecodeParams& decodeParams, const shared_ptr<IDOMColorSpace>& space, int32_t width, int32_t height,
           uint8_t bitsPerComponent, const CEDLVector<float>& decode = {}, const ColorKeys& colorKeys = {},
           int32_t sMaskInData = 0, bool rendered = false, uint64_t sourceSerial = 0, eDOMImageType type = eImageNone);
    virtual DecodeParams getDecodeParams() const = 0;
    // Returns null beyond the last filter.
    virtual shared_ptr<IDecodeParams> getDecodeParam(uint32_t index) const = 0;
    virtual FilterKinds getFilterKinds() const = 0;
    virtual CEDLVector<float> getDecode() const = 0;
    virtual int32_t getSMaskInData() const = 0;
    virtual ColorKeys getColorKeys() const = 0;
    // Returns the space that the record names, without opening the data.
    virtual shared_ptr<IDOMColorSpace> getDataColorSpace() const = 0;
    virtual int32_t getWidth() const = 0;
    virtual int32_t getHeight() const = 0;
    virtual uint8_t getBitsPerComponent() const = 0;
    virtual uint64_t getSourceSerial() const = 0;
};

// A PCL image holds the raster data of a PCL job, still compressed.
class IDOMPCLImage : public IDOMImage {
public:
    enum eCompression : uint32_t { eUncompressed = 0, eRunLength = 1, eDeltaRow = 3 };
    struct Data : IDOMImage::Data {
        DOM_RECORD(Data);
        eCompression compression = eUncompressed;
        shared_ptr<IDOMColorSpace> space;
        uint8_t bitsPerComponent = 8;
        int32_t width = 0;
        int32_t height = 0;
        uint8_t rowAlignment = 1; // Rows are padded to a multiple of this many bytes, at most 4.
    };
    static shared_ptr<IDOMPCLImage> create(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                           const shared_ptr<IDOMColorSpace>& space, uint8_t bitsPerComponent,
                                           int32_t width, int32_t height, uint8_t rowAlignment,
                                           eCompression compression);
};

// An alternate offers another image for the same place, for example for printing. It isn't an image itself.
class IDOMPDFAlternateImage : public IEDLObject {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        shared_ptr<IDOMImageBrush> brush;
        bool defaultForPrinting = false;
        shared_ptr<DrunVexa::IOptionalContentDetails> optionalContent;
    };
    static shared_ptr<IDOMPDFAlternateImage>
    create(IEDLClassFactory* factory, const shared_ptr<IDOMImageBrush>& brush, bool defaultForPrinting,
           const shared_ptr<DrunVexa::IOptionalContentDetails>& optionalContent = nullptr);
    virtual shared_ptr<IDOMImageBrush> getBrush() const = 0;
    virtual bool isDefaultForPrinting() const = 0;
    virtual shared_ptr<DrunVexa::IOptionalContentDetails> getOptionalContent() const = 0;
};

} // namespace DIZ
