/*
 * Implements the image resources of the DOM: JPEG, PNG, TIFF, WMP, PSD and raw samples, with the
 * property bag that carries their options. An image keeps a record with its stream and a few
 * settings, and makes a decoder from them when its pixels or colour space are wanted. The static
 * create functions check their arguments, fill the record and have the class factory build the
 * object. To write an image, the caller gets the object together with a frame writer that has
 * already begun, and then supplies the rows. The hash of an image covers the settings that tell
 * apart images made from the same bytes.
 */
#include "dom/domrecord.h"
#include "dom/resources/domimageimpl.h"

#include "common/libpack/sequentialjpeg.h"
#include "controller/isession.h"
#include "controller/streams/streamclasses.h"
#include "controller/streams/tempstore.h"
#include "dom/paint/domcolorspace.h"
#include "dom/resources/domimagefilter.h"

#include <map>

namespace DIZ {

DOM_RECORD_BODY(IDOMRawImage::Data, Data);

// This is the answer for kinds that can't be written. The JPEG, PNG, TIFF and raw classes override
// it, while the WMP and PSD classes below don't.
shared_ptr<IImageEncoder> IDOMImage::createImageEncoder(const shared_ptr<ISession>&, const shared_ptr<IOutputStream>&,
                                                        const shared_ptr<IDOMImageProperties>&) {
    throwError(errUnsupported);
}

shared_ptr<IImageFrame> IDOMImage::getImageFrame(IEDLClassFactory* factory) {
    if (!factory)
        throwError(errBadArguments);
    // The frame is always the first one. A TIFF image passes its page index, and a PSD image its
    // layer, when it makes the decoder.
    return createImageDecoder(factory, getImageProperties())->openFrame(0);
}

shared_ptr<IDOMColorSpace> IDOMImage::getColorSpace(IEDLClassFactory* factory) {
    // This makes a decoder and opens a frame on each call, so a caller that needs the space
    // repeatedly should keep it. An image that can't be decoded throws here.
    return getImageFrame(factory)->getColorSpace();
}

shared_ptr<IDOMImage> IDOMImage::substituteColorSpace(IEDLClassFactory* factory,
                                                      const shared_ptr<IDOMColorSpace>& space) {
    if (!factory || !space)
        throwError(errBadArguments);
    auto own = getColorSpace(factory);
    // An equal space needs no filter, so the caller may get this very image back rather than a new
    // one.
    if (colorSpacesEqual(own, space))
        return this;
    // The new space has to fit the samples that each pixel has. A three-component RGB image can
    // take another space with three components, but CMYK with its four throws.
    if (own->getNumComponents() != space->getNumComponents())
        throwError(errBadArguments,
                   "Substitution colorspace has different number of components to the existing colorspace");
    return IDOMFilteredImage::create(factory, this, IDOMImageColorSpaceSubstitutionFilter::create(factory, space));
}

namespace {

// Holds each option as text under its key. The typed setters format into that text and the typed
// getters parse it, so a value set as a number can also be read as a string.
class CDOMImageProperties : public IDOMImageProperties {
public:
    const CClassID& getClassID() const override { return classid::CDOMImageProperties; }

    bool getString(const CEDLWString& key, CEDLWString& value) const override {
        std::lock_guard lock(m_lock);
        auto entry = m_values.find(key);
        // A missing key leaves value untouched, and the typed getters keep to this as well. A
        // caller can therefore put its default in the variable before it asks.
        if (entry == m_values.end())
            return false;
        value = entry->second;
        return true;
    }
    bool getBool(const CEDLWString& key, bool& value) const override {
        CEDLWString text;
        if (!getString(key, text))
            return false;
        // Only the exact text "true" counts. For "True" or "1" the value is false, yet the method
        // returns true because the key exists.
        value = text == u"true";
        return true;
    }
    bool getInt(const CEDLWString& key, int32_t& value) const override {
        CEDLWString text;
        if (!getString(key, text))
            return false;
        // Text that doesn't start with a number gives 0, and the method still returns true. The
        // result tells only whether the key exists.
        value = std::atoi(std::string(text.begin(), text.end()).c_str());
        return true;
    }
    void setString(const CEDLWString& key, const CEDLWString& value) override {
        std::lock_guard lock(m_lock);
        m_values[key] = value;
    }
    void setBool(const CEDLWString& key, bool value) override { setString(key, value ? u"true" : u"false"); }
    void setInt(const CEDLWString& key, int32_t value) override {
        std::string text = std::to_string(value);
        // Digits and the minus sign are ASCII, so widening each character keeps the text intact.
        setString(key, CEDLWString(text.begin(), text.end()));
    }
    // Overwrites keys that the other bag has too and leaves its remaining keys alone.
    void copyTo(IDOMImageProperties& other) const override {
        std::map<CEDLWString, CEDLWString> values;
        {
            // The values are copied out first, so that this lock is free while the other bag takes
            // its own. Otherwise two bags copied into each other on two threads could deadlock,
            // and a bag copied into itself would lock its mutex twice.
            std::lock_guard lock(m_lock);
            values = m_values;
        }
        for (const auto& [key, value] : values)
            other.setString(key, value);
    }

private:
    mutable std::mutex m_lock; // guards the values
    std::map<CEDLWString, CEDLWString> m_values;
};

// The base of the images that lie in files. With the type eImageNone, the record says what the image is.
template<class Interface, eDOMImageType type> class CDOMFileImage : public CDOMImageResourceImpl<Interface> {
public:
    // The explicit this is needed because m_data belongs to a base that depends on the template's
    // parameters.
    eDOMImageType getImageType() const override { return type == eImageNone ? this->m_data.imageType : type; }
};

// The base of JPEG and PNG images. Where other resources throw because their stream can't be cloned, these return null,
// and throw only when they are decoded.
template<class Interface, eDOMImageType type> class CDOMSimpleFileImage : public CDOMFileImage<Interface, type> {
public:
    shared_ptr<IInputStream> getStream() override {
        // The lock covers both the test and the cloning. Callers get a clone, so their reading
        // doesn't move the position of the image's own stream.
        CEDLLock lock(this->m_lock);
        return this->m_data.stream ? cloneInputStream(this->m_data.stream, this->m_factory) : nullptr;
    }

protected:
    // The qualified name bypasses the override above and calls the inherited version. The JPEG and
    // PNG decoders take their stream from here, so that a missing one is reported instead of being
    // passed on as null.
    shared_ptr<IInputStream> getStreamOrThrow() { return CDOMFileImage<Interface, type>::getStream(); }
};

class CDOMJPEGImage : public CDOMSimpleFileImage<IDOMJPEGImage, eImageJPEG> {
public:
    const CClassID& getClassID() const override { return classid::CDOMJPEGImage; }
    shared_ptr<IImageDecoder> createImageDecoder(IEDLClassFactory* factory,
                                                 const shared_ptr<IDOMImageProperties>& properties) override {
        // The decoder also gets the image's holder for a sequential copy, which may be null.
        // Decoders made later from the same image get the same holder.
        return createJPEGImageDecoder(factory, getStreamOrThrow(), properties, getSequentialCopy(factory));
    }
    shared_ptr<IImageEncoder> createImageEncoder(const shared_ptr<ISession>&, const shared_ptr<IOutputStream>& output,
                                                 const shared_ptr<IDOMImageProperties>& properties) override {
        // The settings, such as those from createJPEGOptions, come from the argument. The image's
        // own properties aren't consulted.
        return createJPEGImageEncoder(output, properties);
    }

private:
    // Inverted inks make another image of the same bytes.
    bool computeHash(uint64_t& state) override {
        bool xps = false;
        if (!hashStream(state))
            return false;
        // Only a flag that is true enters the hash. An image with the flag set to false hashes
        // like one that never had it, which is why create sets it only for XPS.
        if (getImageProperties()->getBool(u"XpsJpeg", xps) && xps)
            hashValue(xps, state);
        return true;
    }
    // Returns null for a factory without a temporary store.
    shared_ptr<ISequentialJPEG> getSequentialCopy(IEDLClassFactory* factory) {
        CEDLLock lock(m_lock);
        // The holder is made once, in the temporary store of the first session that asks, and
        // later calls return it whatever their factory is. A call whose factory isn't a session
        // makes nothing, but a later one with a session still can.
        if (auto* session = m_copy ? nullptr : dynamic_cast<ISession*>(factory))
            m_copy = createSequentialJPEG(session->getTempStore());
        return m_copy;
    }

    shared_ptr<ISequentialJPEG> m_copy; // of a large progressive file
};

class CDOMPNGImage : public CDOMSimpleFileImage<IDOMPNGImage, eImagePNG> {
public:
    const CClassID& getClassID() const override { return classid::CDOMPNGImage; }
    shared_ptr<IImageDecoder> createImageDecoder(IEDLClassFactory* factory,
                                                 const shared_ptr<IDOMImageProperties>& properties) override {
        return createPNGImageDecoder(factory, getStreamOrThrow(), properties);
    }
    shared_ptr<IImageEncoder> createImageEncoder(const shared_ptr<ISession>&, const shared_ptr<IOutputStream>& output,
                                                 const shared_ptr<IDOMImageProperties>&) override {
        return createPNGImageEncoder(output);
    }
};

class CDOMTIFFImage : public CDOMFileImage<IDOMTIFFImage, eImageNone> {
public:
    const CClassID& getClassID() const override { return classid::CDOMTIFFImage; }
    shared_ptr<IImageDecoder> createImageDecoder(IEDLClassFactory* factory,
                                                 const shared_ptr<IDOMImageProperties>&) override {
        // The page is fixed when the image is created, so two pages of a file are two image
        // objects, each with its own decoder.
        return createTIFFImageDecoder(factory, getStream(), m_data.pageIndex, m_data.extraChannelsAllowed);
    }
    shared_ptr<IImageEncoder> createImageEncoder(const shared_ptr<ISession>& session,
                                                 const shared_ptr<IOutputStream>& output,
                                                 const shared_ptr<IDOMImageProperties>& properties) override {
        return createTIFFImageEncoder(session, output, properties);
    }
    uint16_t getPageIndex() const override { return m_data.pageIndex; }

private:
    bool computeHash(uint64_t& state) override {
        if (!hashStream(state))
            return false;
        // Pages of one file share the same bytes. Without the index, pages 0 and 1 would have the
        // same hash and could be taken for one image.
        hashValue(m_data.pageIndex, state);
        return true;
    }
};

class CDOMWMPImage : public CDOMFileImage<IDOMWMPImage, eImageNone> {
public:
    const CClassID& getClassID() const override { return classid::CDOMWMPImage; }
    shared_ptr<IImageDecoder> createImageDecoder(IEDLClassFactory* factory,
                                                 const shared_ptr<IDOMImageProperties>&) override {
        return createWMPImageDecoder(factory, getStream());
    }
};

class CDOMPSDImage : public CDOMFileImage<IDOMPSDImage, eImageNone> {
public:
    const CClassID& getClassID() const override { return classid::CDOMPSDImage; }
    shared_ptr<IImageDecoder> createImageDecoder(IEDLClassFactory* factory,
                                                 const shared_ptr<IDOMImageProperties>&) override {
        // The layer plays the part that the page index has for TIFF.
        return createPSDImageDecoder(factory, getStream(), m_data.layer);
    }

private:
    bool computeHash(uint64_t& state) override {
        if (!hashStream(state))
            return false;
        // Layers of one file share its bytes, so the layer number has to tell them apart.
        hashValue(m_data.layer, state);
        return true;
    }
};

class CDOMRawImage : public CDOMImageResourceImpl<IDOMRawImage> {
public:
    const CClassID& getClassID() const override { return classid::CDOMRawImage; }
    shared_ptr<IImageDecoder> createImageDecoder(IEDLClassFactory* factory,
                                                 const shared_ptr<IDOMImageProperties>&) override {
        // Raw samples don't say what colours they stand for, so the decoder is given the space
        // from the record.
        return createRAWImageDecoder(factory, getStream(), m_data.space);
    }
    shared_ptr<IImageEncoder> createImageEncoder(const shared_ptr<ISession>&, const shared_ptr<IOutputStream>& output,
                                                 const shared_ptr<IDOMImageProperties>&) override {
        return createRAWImageEncoder(output);
    }
    eDOMImageType getImageType() const override { return m_data.rawType; }

private:
    bool computeHash(uint64_t& state) override {
        // The space is hashed from a fresh state of 0, and the finished value is then mixed in.
        // Without a space, or with one that can't be hashed, the image has no hash, because equal
        // bytes in different spaces are different images.
        uint64_t space = 0;
        if (!hashStream(state) || !m_data.space || !m_data.space->hash(space))
            return false;
        hashValue(space, state);
        // The same samples in the same space still count as two images if only one of them is
        // rendered.
        hashValue(uint8_t(m_data.rendered), state);
        return true;
    }
};

// Callers fill this by position, so the order of the fields matters. Width and height have the
// same type, as have the two resolutions, and the compiler wouldn't notice if they were swapped.
struct FrameSettings {
    shared_ptr<IDOMColorSpace> space;
    uint32_t width, height;
    uint8_t bitsPerComponent;
    double xResolution, yResolution;
    eExtraChannelType extraChannel;
};

// The image's writer, ready for the first row.
shared_ptr<IImageFrameWriter> beginWriter(IEDLClassFactory* factory, IDOMImage& image,
                                          const shared_ptr<IOutputStream>& output,
                                          const shared_ptr<IDOMImageProperties>& properties,
                                          const FrameSettings& settings) {
    // This is null when the factory isn't a session. Of the encoders in these classes only the
    // TIFF one is given it.
    shared_ptr<ISession> session(dynamic_cast<ISession*>(factory));
    auto writer = image.createImageEncoder(session, output, properties)->createFrameWriter();
    writer->setWidth(settings.width);
    writer->setHeight(settings.height);
    writer->setBitsPerComponent(settings.bitsPerComponent);
    writer->setExtraChannelType(settings.extraChannel);
    writer->setXResolution(settings.xResolution);
    writer->setYResolution(settings.yResolution);
    writer->setColorSpace(settings.space);
    // Beginning comes last, when the size, depth, extra channel, resolution and colour space are
    // all set. The caller therefore must not expect to change them on the writer it gets.
    writer->begin();
    return writer;
}

} // namespace

shared_ptr<IDOMImageProperties> IDOMImageProperties::create() { return new CRCObjectSingle<CDOMImageProperties>; }

// Turns the five quality steps into the encoder's number: 1 gives 20, 4 gives 80 and 5 gives 100.
// Anything else, such as 0 or 6, throws.
shared_ptr<IDOMImageProperties> createJPEGOptions(int32_t quality) {
    if (quality < 1 || quality > 5)
        throwError(errEncoderRange, "Quality");
    auto options = IDOMImageProperties::create();
    options->setInt(u"jpegQuality", quality * 20);
    return options;
}

// The last two flags describe the image to be written. They steer the choice of compression and
// aren't stored among the options.
shared_ptr<IDOMImageProperties> createTIFFOptions(IDOMTIFFImage::eCompression compression, int32_t prediction,
                                                  bool bigTiff, bool oneBit, bool oneChannel) {
    // The compression's value is the index, so the order here has to follow the enum. The range
    // check below keeps the index off the null entry and within the table.
    static constexpr const char16_t* names[] = {
        nullptr,
        u"COMPRESSION_NONE",
        u"COMPRESSION_CCITTRLE",
        u"COMPRESSION_CCITTFAX3",
        u"COMPRESSION_CCITTFAX4",
        u"COMPRESSION_PACKBITS",
        u"COMPRESSION_LZW",
    };
    // Automatic is resolved before the checks, so the choice passes through them like any other. A
    // 1-bit image with one channel gets Group 4, and all else gets LZW, for example 8-bit grey or
    // a 1-bit image with alpha.
    if (compression == IDOMTIFFImage::eCompressionAutomatic)
        compression = oneBit && oneChannel ? IDOMTIFFImage::eCompressionGroup4 : IDOMTIFFImage::eCompressionLZW;
    if (compression < IDOMTIFFImage::eCompressionNone || compression > IDOMTIFFImage::eCompressionLZW)
        throwError(errEncoderRange, "TIFF compression scheme");
    // The fax schemes code runs of black and white, so they need 1-bit samples. Asking for one
    // with 8 bits throws instead of falling back to another scheme.
    if (compression >= IDOMTIFFImage::eCompressionRLE && compression <= IDOMTIFFImage::eCompressionGroup4 && !oneBit)
        throwError(errEncoderParameter);
    // The value works as a switch: 1 turns on horizontal prediction and 0 turns it off.
    if (prediction != 0 && prediction != 1)
        throwError(errEncoderRange, "TIFF prediction");
    auto options = IDOMImageProperties::create();
    options->setString(u"compressionFormat", names[compression]);
    options->setString(u"prediction", prediction ? u"PREDICTOR_HORIZONTAL" : u"PREDICTOR_NONE");
    options->setBool(u"bigTiff", bigTiff);
    return options;
}

shared_ptr<IDOMJPEGImage> IDOMJPEGImage::create(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                                bool xps) {
    if (!factory || !stream)
        throwError(errUndefined);
    Data data;
    data.stream = stream;
    auto image = createImage<IDOMJPEGImage>(factory, classid::CDOMJPEGImage, data, errUndefined);
    // The flag goes into the image's own properties, where computeHash looks for it and from where
    // getImageFrame passes it to the decoder. It is set before the caller sees the image, so no
    // hash can be taken without it.
    if (xps)
        image->getImageProperties()->setBool(u"XpsJpeg", true);
    return image;
}
shared_ptr<IDOMJPEGImage>
IDOMJPEGImage::createWriterAndImage(IEDLClassFactory* factory, shared_ptr<IImageFrameWriter>& writer,
                                    const shared_ptr<IDOMColorSpace>& space, uint32_t width, uint32_t height,
                                    uint8_t bitsPerComponent, double xResolution, double yResolution, int32_t quality,
                                    const shared_ptr<IInputStream>& input, const shared_ptr<IOutputStream>& output) {
    // The streams are taken as they are. For the image to show what the writer produces, the
    // caller has to pass an input that reads what goes to the output.
    requireArgument(factory && space && input && output);
    // The image has to exist first, because beginWriter asks it for the encoder. If the quality is
    // out of range, this throws with the caller's writer unchanged.
    auto image = create(factory, input);
    writer = beginWriter(factory, *image, output, createJPEGOptions(quality),
                         {space, width, height, bitsPerComponent, xResolution, yResolution, eECNone});
    return image;
}

shared_ptr<IDOMPNGImage> IDOMPNGImage::create(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream) {
    if (!factory || !stream)
        throwError(errUndefined);
    Data data;
    data.stream = stream;
    return createImage<IDOMPNGImage>(factory, classid::CDOMPNGImage, data, errUndefined);
}
shared_ptr<IDOMPNGImage>
IDOMPNGImage::createWriterAndImage(IEDLClassFactory* factory, shared_ptr<IImageFrameWriter>& writer,
                                   const shared_ptr<IDOMColorSpace>& space, uint32_t width, uint32_t height,
                                   uint8_t bitsPerComponent, double xResolution, double yResolution, bool alpha,
                                   const shared_ptr<IInputStream>& input, const shared_ptr<IOutputStream>& output) {
    requireArgument(factory && space && input && output);
    auto image = create(factory, input);
    // There are no options to pass, since the PNG encoder takes only the output. Alpha becomes an
    // extra channel of the frame and isn't counted among the components of the space.
    writer =
        beginWriter(factory, *image, output, nullptr,
                    {space, width, height, bitsPerComponent, xResolution, yResolution, alpha ? eECAlpha : eECNone});
    return image;
}

shared_ptr<IDOMTIFFImage> IDOMTIFFImage::create(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                                uint16_t pageIndex, bool extraChannelsAllowed) {
    if (!factory || !stream)
        throwError(errUndefined);
    Data data;
    data.stream = stream;
    // The index isn't checked against the file here, as creation doesn't ask for the number of
    // pages.
    data.pageIndex = pageIndex;
    data.extraChannelsAllowed = extraChannelsAllowed;
    return createImage<IDOMTIFFImage>(factory, classid::CDOMTIFFImage, data, errUndefined);
}
shared_ptr<IDOMTIFFImage>
IDOMTIFFImage::createWriterAndImage(IEDLClassFactory* factory, shared_ptr<IImageFrameWriter>& writer,
                                    const shared_ptr<IDOMColorSpace>& space, uint32_t width, uint32_t height,
                                    uint8_t bitsPerComponent, double xResolution, double yResolution,
                                    eCompression compression, int32_t prediction, bool alpha, bool bigTiff,
                                    const shared_ptr<IInputStream>& input, const shared_ptr<IOutputStream>& output) {
    requireArgument(factory && space && input && output);
    auto image = create(factory, input);
    // Alpha adds a channel, so a 1-bit grey image with it no longer counts as having one channel,
    // and automatic compression then picks LZW instead of Group 4.
    auto options = createTIFFOptions(compression, prediction, bigTiff, bitsPerComponent == 1,
                                     space->getNumComponents() == 1 && !alpha);
    writer =
        beginWriter(factory, *image, output, options,
                    {space, width, height, bitsPerComponent, xResolution, yResolution, alpha ? eECAlpha : eECNone});
    return image;
}

shared_ptr<IDOMWMPImage> IDOMWMPImage::create(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream) {
    // WMP, PSD and raw images report a missing argument as errBadArguments, whereas the create
    // functions of JPEG, PNG and TIFF use errUndefined. Callers that test the code have to tell
    // them apart.
    if (!factory || !stream)
        throwError(errBadArguments);
    Data data;
    data.stream = stream;
    return createImage<IDOMWMPImage>(factory, classid::CDOMWMPImage, data);
}

shared_ptr<IDOMPSDImage> IDOMPSDImage::create(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                              uint16_t layer) {
    if (!factory || !stream)
        throwError(errBadArguments);
    Data data;
    data.stream = stream;
    data.layer = layer;
    return createImage<IDOMPSDImage>(factory, classid::CDOMPSDImage, data);
}

shared_ptr<IDOMRawImage> IDOMRawImage::create(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space,
                                              const shared_ptr<IInputStream>& stream, bool rendered) {
    if (!factory || !space || !stream)
        throwError(errBadArguments);
    Data data;
    data.stream = stream;
    data.space = space;
    data.rendered = rendered;
    // Without the rendered flag the image has no particular type, and getImageType returns
    // eImageNone.
    data.rawType = rendered ? eImageRendered : eImageNone;
    return createImage<IDOMRawImage>(factory, classid::CDOMRawImage, data);
}
// Makes a raw image together with its writer. The caller passes both streams or neither, and
// without them the samples go to a temporary store.
shared_ptr<IDOMRawImage> IDOMRawImage::create(IEDLClassFactory* factory, shared_ptr<IImageFrameWriter>& writer,
                                              const shared_ptr<IDOMColorSpace>& space, uint32_t width, uint32_t height,
                                              uint8_t bitsPerComponent, double xResolution, double yResolution,
                                              eExtraChannelType extraChannelType, const shared_ptr<IInputStream>& input,
                                              const shared_ptr<IOutputStream>& output, eDOMImageType rawType) {
    // One stream without the other is refused, as the image and its writer would then use
    // different data. A resolution of 0 is allowed and means unknown, while a negative one throws.
    if (!factory || !space || bool(input) != bool(output) || xResolution < 0 || yResolution < 0 ||
        extraChannelType < eECNone || extraChannelType > eECFragmentedMask)
        throwError(errBadArguments);
    static constexpr uint8_t depths[] = {1, 2, 4, 8, 12, 16};
    // Other depths, such as 3 or 10, are refused before any temporary storage is made.
    requireArgument(std::ranges::count(depths, bitsPerComponent));
    shared_ptr<IInputStream> source = input;
    shared_ptr<IOutputStream> target = output;
    if (!source) {
        // Only a session has a temporary store, so with a plain factory the caller must bring its
        // own streams.
        auto* session = dynamic_cast<ISession*>(factory);
        if (!session)
            throwError(errBadArguments);
        shared_ptr<IRAInputStream> reader;
        shared_ptr<IRAOutputStream> temporary;
        // Both ends belong to the same temporary data: the image keeps the reader, and the frame
        // writer gets the other end. The rows have to be written before the image is decoded.
        session->getTempStore()->createReaderAndWriter(reader, temporary);
        source = reader;
        target = temporary;
    }
    Data data;
    data.stream = source;
    data.space = space;
    // The flag is derived from the type, so the two can't contradict each other as they are
    // stored.
    data.rendered = rawType == eImageRendered;
    data.rawType = rawType;
    auto image = createImage<IDOMRawImage>(factory, classid::CDOMRawImage, data);
    // An unknown resolution becomes 96. Each axis is treated on its own, so 300 by 0 is written as
    // 300 by 96.
    auto known = [](double resolution) { return resolution > 0 ? resolution : 96; };
    writer =
        beginWriter(factory, *image, target, nullptr,
                    {space, width, height, bitsPerComponent, known(xResolution), known(yResolution), extraChannelType});
    return image;
}

// The property bag has no record and so uses createClass, while the images are made from the
// record that their create functions fill in. A new image class needs a row here as well as its
// class ID.
CDOMClasses imageClasses() {
    static constexpr CClassRow rows[] = {
        {classid::CDOMImageProperties, createClass<CDOMImageProperties>},
        {classid::CDOMJPEGImage, createWithRecord<CDOMJPEGImage>},
        {classid::CDOMPNGImage, createWithRecord<CDOMPNGImage>},
        {classid::CDOMTIFFImage, createWithRecord<CDOMTIFFImage>},
        {classid::CDOMRawImage, createWithRecord<CDOMRawImage>},
        {classid::CDOMWMPImage, createWithRecord<CDOMWMPImage>},
        {classid::CDOMPSDImage, createWithRecord<CDOMPSDImage>},
    };
    return rows;
}

} // namespace DIZ
