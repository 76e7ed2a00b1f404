// Images made from other images, and images in memory.
#include "dom/resources/domimageimpl.h"

#include "controller/attempt.h"
#include "common/libpack/derivedimages.h"
#include "dom/paint/domcolorspace.h"
#include "dom/resources/domimagefilter.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMTrivialImage::Data, Data);
DOM_RECORD_BODY(IDOMCachedImage::Data, Data);
DOM_RECORD_BODY(IDOMFilteredImage::Data, Data);
DOM_RECORD_BODY(IDOMCompositeImage::Data, Data);
DOM_RECORD_BODY(IDOMRecombineImage::Data, Data);
DOM_RECORD_BODY(IDOMRecombineAlphaImage::Data, Data);

namespace {

uint64_t sumOfStoredBytes(IEDLClassFactory* factory, const IDOMCompositeImage::Images& images) {
    uint64_t sum = 0;
    for (const shared_ptr<IDOMImage>& image : images)
        sum += image ? image->countStoredBytes(factory) : 0;
    return sum;
}

class CDOMTrivialImage : public CDOMRecordImage<IDOMTrivialImage, classid::CDOMTrivialImage> {
public:
    uint64_t countStoredBytes(IEDLClassFactory*) override { return m_data.samples.size(); }

private:
    bool isComplete(const Data& data) const override { return bool(data.space); }
    bool computeHash(uint64_t& state) override {
        hashBytes(m_data.samples.data(), m_data.samples.size(), state);
        return CHashes(state)
            .add(m_data.space)
            .addValue(m_data.width)
            .addValue(m_data.height)
            .addValue(m_data.bitsPerComponent)
            .addValue(m_data.extraChannelType)
            .complete();
    }
};

class CDOMCachedImage : public CDOMRecordImage<IDOMCachedImage, classid::CDOMCachedImage> {
public:
    shared_ptr<IDOMImageProperties> getImageProperties() override { return getSourceImage()->getImageProperties(); }
    uint64_t countStoredBytes(IEDLClassFactory* factory) override {
        return getSourceImage()->countStoredBytes(factory);
    }
    bool isRenderedImage() const override {
        return getImageType() == eImageRendered || getSourceImage()->isRenderedImage();
    }
    shared_ptr<IDOMImage> getSourceImage() const override {
        if (!m_data.sourceImage)
            throwError(errGeneral, "Source image not present - IDOMCachedImage not correctly initialised");
        return m_data.sourceImage;
    }
    shared_ptr<IDOMImage> substituteColorSpace(IEDLClassFactory* factory,
                                               const shared_ptr<IDOMColorSpace>& space) override {
        auto source = getSourceImage();
        auto substitute = source->substituteColorSpace(factory, space);
        if (substitute == source)
            return this;
        return IDOMCachedImage::create(factory, substitute, m_data.key != 0, m_data.immediate);
    }

private:
    bool isComplete(const Data& data) const override {
        return data.width && data.height && data.bitsPerComponent && data.rowBytes && data.space &&
               data.xResolution > 0 && data.yResolution > 0 && data.sourceImage;
    }
    bool computeHash(uint64_t& state) override {
        return CHashes(state).add(m_data.sourceImage).addValue(m_data.key).addValue(m_data.immediate).complete();
    }
};

class CDOMCompositeImage : public CDOMRecordImage<IDOMCompositeImage, classid::CDOMCompositeImage> {
public:
    uint64_t countStoredBytes(IEDLClassFactory* factory) override { return sumOfStoredBytes(factory, m_data.images); }

private:
    bool isComplete(const Data& data) const override { return !data.images.empty(); }
    bool computeHash(uint64_t& state) override { return CHashes(state).add(m_data.images).complete(); }
};

class CDOMRecombineImage : public CDOMRecordImage<IDOMRecombineImage, classid::CDOMRecombineImage> {
public:
    uint64_t countStoredBytes(IEDLClassFactory* factory) override {
        return sumOfStoredBytes(factory, m_data.planes) + sumOfStoredBytes(factory, {m_data.alphaImage});
    }

private:
    bool isComplete(const Data& data) const override {
        return data.space && data.planes.size() == data.space->getNumComponents();
    }
    bool computeHash(uint64_t& state) override {
        return CHashes(state)
            .add(m_data.planes)
            .add(m_data.alphaImage)
            .add(m_data.space)
            .addValue(m_data.alphaIsMask)
            .complete();
    }
};

class CDOMRecombineAlphaImage : public CDOMRecordImage<IDOMRecombineAlphaImage, classid::CDOMRecombineAlphaImage> {
public:
    uint64_t countStoredBytes(IEDLClassFactory* factory) override {
        return sumOfStoredBytes(factory, {m_data.colorImage, m_data.alphaImage});
    }

private:
    bool isComplete(const Data& data) const override { return data.colorImage && data.alphaImage; }
    bool computeHash(uint64_t& state) override {
        return CHashes(state).add(m_data.colorImage).add(m_data.alphaImage).addValue(m_data.alphaIsMask).complete();
    }
};

class CDOMFilteredImage : public CDOMRecordImage<IDOMFilteredImage, classid::CDOMFilteredImage> {
public:
    // The image has properties of its own, but tells like its source how an XPS file stores the inks.
    shared_ptr<IDOMImageProperties> getImageProperties() override {
        CEDLLock lock(m_lock);
        bool xps = false;
        if (!m_properties && getImageType() == eImageJPEG && m_data.sourceImage &&
            m_data.sourceImage->getImageProperties()->getBool(u"XpsJpeg", xps) && xps)
            CDOMRecordImage::getImageProperties()->setBool(u"XpsJpeg", true);
        return CDOMRecordImage::getImageProperties();
    }
    uint64_t countStoredBytes(IEDLClassFactory* factory) override {
        return getSourceImage()->countStoredBytes(factory);
    }
    bool isRenderedImage() const override {
        return getImageType() == eImageRendered || getSourceImage()->isRenderedImage();
    }

    void appendFilter(const shared_ptr<IDOMImageFilter>& filter) override {
        if (!filter)
            throwError(errBadArguments);
        CEDLLock lock(m_lock);
        m_data.filters.push_back(filter);
        m_hash = 0;
    }
    uint32_t getFilterCount() const override {
        CEDLLock lock(m_lock);
        return m_data.filters.size();
    }
    shared_ptr<IDOMImageFilter> getFilter(uint32_t index) const override {
        CEDLLock lock(m_lock);
        return m_data.filters[index];
    }
    shared_ptr<IDOMImage> getSourceImage() const override {
        CEDLLock lock(m_lock);
        if (!m_data.sourceImage)
            throwError(errInvalidImage, "Source image not present in a filtered image");
        return m_data.sourceImage;
    }

private:
    bool isComplete(const Data& data) const override {
        for (const auto& filter : data.filters)
            if (!filter)
                return false;
        return bool(data.sourceImage);
    }
    bool computeHash(uint64_t& state) override {
        CHashes hashes(state);
        hashes.add(m_data.sourceImage);
        const bool hashed = attempt([&] {
            for (const auto& filter : m_data.filters)
                hashes.addValue(filter->getHash());
        });
        return hashed && hashes.complete();
    }
};

} // namespace

shared_ptr<IDOMCachedImage> IDOMCachedImage::create(IEDLClassFactory* factory, const shared_ptr<IDOMImage>& source,
                                                    bool hashKey, bool immediate) {
    if (!factory || !source)
        throwError(errBadArguments);
    auto frame = source->getImageFrame(factory);
    Data data;
    data.imageType = source->getImageType();
    data.width = frame->getWidth();
    data.height = frame->getHeight();
    data.bitsPerComponent = frame->getBitsPerComponent();
    data.space = frame->getColorSpace();
    data.extraChannelType = frame->getExtraChannelType();
    data.xResolution = frame->getXResolution();
    data.yResolution = frame->getYResolution();
    data.rowBytes = frame->getRowBytes();
    data.sourceImage = source;
    data.immediate = immediate;
    if (hashKey) {
        if (!source->hash(data.key))
            throwError(errGeneral, "Unable to hash source image to create a cached image");
        hashBytes("CachedData", 10, data.key);
    }
    return createImage<IDOMCachedImage>(factory, classid::CDOMCachedImage, data);
}

shared_ptr<IDOMFilteredImage> IDOMFilteredImage::create(IEDLClassFactory* factory, const shared_ptr<IDOMImage>& source,
                                                        const shared_ptr<IDOMImageFilter>& filter) {
    return createWithFilters(factory, source, {filter});
}
shared_ptr<IDOMFilteredImage> IDOMFilteredImage::createWithFilters(IEDLClassFactory* factory,
                                                                   const shared_ptr<IDOMImage>& source,
                                                                   const Filters& filters) {
    if (!source)
        throwError(errBadArguments);
    Data data;
    data.imageType = source->getImageType();
    data.sourceImage = source;
    data.filters = filters;
    return createImage<IDOMFilteredImage>(factory, classid::CDOMFilteredImage, data);
}

shared_ptr<IDOMCompositeImage> IDOMCompositeImage::create(IEDLClassFactory* factory, const Images& images) {
    requireArgument(!images.empty());
    Data data;
    data.images = images;
    return createImage<IDOMCompositeImage>(factory, classid::CDOMCompositeImage, data);
}

shared_ptr<IDOMRecombineAlphaImage> IDOMRecombineAlphaImage::create(IEDLClassFactory* factory,
                                                                    const shared_ptr<IDOMImage>& colorImage,
                                                                    const shared_ptr<IDOMImage>& alphaImage,
                                                                    bool alphaIsMask) {
    Data data;
    data.colorImage = colorImage;
    data.alphaImage = alphaImage;
    data.alphaIsMask = alphaIsMask;
    return createImage<IDOMRecombineAlphaImage>(factory, classid::CDOMRecombineAlphaImage, data);
}

CDOMClasses derivedImageClasses() {
    static constexpr CClassRow rows[] = {
        {classid::CDOMTrivialImage, createWithRecord<CDOMTrivialImage>},
        {classid::CDOMCachedImage, createWithRecord<CDOMCachedImage>},
        {classid::CDOMFilteredImage, createWithRecord<CDOMFilteredImage>},
        {classid::CDOMCompositeImage, createWithRecord<CDOMCompositeImage>},
        {classid::CDOMRecombineImage, createWithRecord<CDOMRecombineImage>},
        {classid::CDOMRecombineAlphaImage, createWithRecord<CDOMRecombineAlphaImage>},
    };
    return rows;
}

} // namespace DIZ
