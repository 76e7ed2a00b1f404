// Images: files, PDF and PCL data, and images made from other images. A frame reads their rows.
#pragma once

#include "dom/resources/domresource.h"

namespace DIZ {

// What callers and decoders tell each other about an image, by name. Has a lock of its own.
class IDOMImageProperties : public IEDLObject {
public:
    static shared_ptr<IDOMImageProperties> create();

    // False for an absent key.
    virtual bool getString(const CEDLWString& key, CEDLWString& value) const = 0;
    virtual bool getBool(const CEDLWString& key, bool& value) const = 0;
    virtual bool getInt(const CEDLWString& key, int32_t& value) const = 0;
    virtual void setString(const CEDLWString& key, const CEDLWString& value) = 0;
    virtual void setBool(const CEDLWString& key, bool value) = 0;
    virtual void setInt(const CEDLWString& key, int32_t value) = 0;
    virtual void copyTo(IDOMImageProperties& other) const = 0;
};

class IDOMImage : public IDOMResource, public IDOMHashable {
public:
    struct Data : CDOMResourceData {
        eDOMImageType imageType = eImageNone;
    };

    virtual shared_ptr<IImageDecoder> createImageDecoder(IEDLClassFactory* factory,
                                                         const shared_ptr<IDOMImageProperties>& properties) = 0;
    // JPEG, PNG, TIFF and raw images have one; the others throw errUnsupported.
    virtual shared_ptr<IImageEncoder> createImageEncoder(const shared_ptr<ISession>& session,
                                                         const shared_ptr<IOutputStream>& output,
                                                         const shared_ptr<IDOMImageProperties>& properties);
    // Always the same object, made on the first call.
    virtual shared_ptr<IDOMImageProperties> getImageProperties() = 0;
    virtual eDOMImageType getImageType() const = 0;
    virtual bool isRenderedImage() const { return getImageType() == eImageRendered; }
    // The same samples read in another space with as many components.
    virtual shared_ptr<IDOMImage> substituteColorSpace(IEDLClassFactory* factory,
                                                       const shared_ptr<IDOMColorSpace>& space);

    // The first frame, from its first row; each call decodes anew.
    shared_ptr<IImageFrame> getImageFrame(IEDLClassFactory* factory);
    shared_ptr<IDOMColorSpace> getColorSpace(IEDLClassFactory* factory);
};

// For images, over CDOMResourceImpl. A copied image has a copy of the properties: without them an XPS JPEG would
// invert its CMYK.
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
    // xps: CMYK data is inverted unless the file says otherwise.
    static shared_ptr<IDOMJPEGImage> create(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                            bool xps = false);
    // Here and below: the writer takes the rows; the image reads what it wrote. Quality: 1 to 5.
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
        eCompressionAutomatic = 0, // Group 4 for one bit without alpha, else LZW
        eCompressionNone,
        eCompressionRLE, // this and the next two: one bit only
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
    // Prediction: 0 none, 1 horizontal.
    static shared_ptr<IDOMTIFFImage>
    createWriterAndImage(IEDLClassFactory* factory, shared_ptr<IImageFrameWriter>& writer,
                         const shared_ptr<IDOMColorSpace>& space, uint32_t width, uint32_t height,
                         uint8_t bitsPerComponent, double xResolution, double yResolution, int32_t compression,
                         int32_t prediction, bool alpha, bool bigTiff, const shared_ptr<IInputStream>& input,
                         const shared_ptr<IOutputStream>& output);
    virtual uint16_t getPageIndex() const = 0;
};

// What the encoders read: quality 1 to 5, compression and prediction as for IDOMTIFFImage. Others throw
// errEncoderRange.
shared_ptr<IDOMImageProperties> createJPEGOptions(int32_t quality);
shared_ptr<IDOMImageProperties> createTIFFOptions(int32_t compression, int32_t prediction, bool bigTiff, bool oneBit,
                                                  bool oneChannel);

// HD Photo.
class IDOMWMPImage : public IDOMImage {
public:
    static shared_ptr<IDOMWMPImage> create(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream);
};

class IDOMPSDImage : public IDOMImage {
public:
    struct Data : IDOMImage::Data {
        uint16_t layer = 0; // 0: the merged image; 1: the bottom layer
    };
    static shared_ptr<IDOMPSDImage> create(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                           uint16_t layer = 0);
};

// Samples in our own format.
class IDOMRawImage : public IDOMImage {
public:
    struct Data : IDOMImage::Data {
        DOM_RECORD(Data);
        bool rendered = false; // exactly when the raw type is eImageRendered
        shared_ptr<IDOMColorSpace> space;
        eDOMImageType rawType = eImageNone; // what getImageType answers
    };
    // Without streams the samples go to the temporary store.
    static shared_ptr<IDOMRawImage> create(IEDLClassFactory* factory, shared_ptr<IImageFrameWriter>& writer,
                                           const shared_ptr<IDOMColorSpace>& space, uint32_t width, uint32_t height,
                                           uint8_t bitsPerComponent, double xResolution, double yResolution,
                                           eExtraChannelType extraChannelType = eECNone,
                                           const shared_ptr<IInputStream>& input = nullptr,
                                           const shared_ptr<IOutputStream>& output = nullptr);
    // Over a finished file.
    static shared_ptr<IDOMRawImage> create(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space,
                                           const shared_ptr<IInputStream>& stream, bool rendered);
};

// Holds its pixels in memory.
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

// Decodes its source once and keeps the rows.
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
        uint64_t key = 0; // from the source's hash; 0: not shared
        bool immediate = false;
    };
    // The rows are kept where the factory is the SDK's root. hashKey: for all images with the same content.
    static shared_ptr<IDOMCachedImage> create(IEDLClassFactory* factory, const shared_ptr<IDOMImage>& source,
                                              bool hashKey, bool immediate);
    virtual shared_ptr<IDOMImage> getSourceImage() const = 0;
};

// Shows its source through filters, the first one first.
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

// Images stacked from the top down.
class IDOMCompositeImage : public IDOMImage {
public:
    using Images = CEDLVector<shared_ptr<IDOMImage>>;
    struct Data : IDOMImage::Data {
        DOM_RECORD(Data);
        Images images;
    };
    static shared_ptr<IDOMCompositeImage> create(IEDLClassFactory* factory, const Images& images);
};

// One image for each component of its space.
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

// The colours of one image with another as alpha.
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

// The data of a PDF image, still behind its filters.
class IDOMPDFImage : public IDOMImage {
public:
    class IDecodeParams : public IRCObject {};
    struct DCTParams : IDecodeParams {
        explicit DCTParams(uint32_t colorTransform) : colorTransform(colorTransform) {}
        uint32_t colorTransform;
    };
    struct JBIG2Params : IDecodeParams {
        explicit JBIG2Params(const shared_ptr<IInputStream>& globals) : globals(globals) {}
        shared_ptr<IInputStream> globals; // may be null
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
        DecodeParams decodeParams; // one for each filter, or null
        FilterKinds filterKinds;
        shared_ptr<IDOMColorSpace> space; // null only for JPX
        int32_t width = 0;
        int32_t height = 0;
        uint8_t bitsPerComponent = 0;
        int32_t sMaskInData = 0; // JPX: 1 alpha, 2 premultiplied alpha
        CEDLVector<float> decode;
        ColorKeys colorKeys; // min and max of each component
        bool rendered = false;
        uint64_t imageSerial = 0;  // never 0 in an image
        uint64_t sourceSerial = 0; // of the document it came from
        uint64_t streamHash = 0;   // 0: not computed
    };
    static shared_ptr<IDOMPDFImage> create(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                           const FilterKinds& filterKinds, const DecodeParams& decodeParams,
                                           const shared_ptr<IDOMColorSpace>& space, int32_t width, int32_t height,
                                           uint8_t bitsPerComponent, const CEDLVector<float>& decode = {},
                                           const ColorKeys& colorKeys = {}, int32_t sMaskInData = 0,
                                           bool rendered = false, uint64_t sourceSerial = 0);
    virtual DecodeParams getDecodeParams() const = 0;
    virtual shared_ptr<IDecodeParams> getDecodeParam(uint32_t index) const = 0; // null beyond the last
    virtual FilterKinds getFilterKinds() const = 0;
    virtual CEDLVector<float> getDecode() const = 0;
    virtual int32_t getSMaskInData() const = 0;
    virtual ColorKeys getColorKeys() const = 0;
    virtual shared_ptr<IDOMColorSpace> getDataColorSpace() const = 0; // as given, without opening the data
    virtual int32_t getWidth() const = 0;
    virtual int32_t getHeight() const = 0;
    virtual uint8_t getBitsPerComponent() const = 0;
    virtual uint64_t getImageSerial() const = 0;
    virtual uint64_t getSourceSerial() const = 0;
};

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
        uint8_t rowAlignment = 1; // bytes, up to 4
    };
    static shared_ptr<IDOMPCLImage> create(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                           const shared_ptr<IDOMColorSpace>& space, uint8_t bitsPerComponent,
                                           int32_t width, int32_t height, uint8_t rowAlignment,
                                           eCompression compression);
};

// Another image for the same place, say for printing. No image itself.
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
