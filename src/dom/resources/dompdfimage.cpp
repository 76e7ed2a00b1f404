// Images as PDF and PCL files have them.
#include "common/libpack/pdfimage.h"

#include "common/libpack/derivedimages.h"
#include "dom/domrecord.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domimagebrush.h"
#include "dom/resources/domimageimpl.h"

#include "dom/nodes/contentdetails.h"

#include <atomic>

namespace DIZ {

DOM_RECORD_BODY(IDOMPDFImage::Data, Data);
DOM_RECORD_BODY(IDOMPCLImage::Data, Data);
DOM_RECORD_BODY(IDOMPDFAlternateImage::Data, Data);

namespace {

// Folds one filter's parameters into state, which the caller's CHashes refers to as well, so the
// values continue its sequence. A null entry, or JBIG2 parameters without globals, add nothing and
// still count as success. Only globals that can't be cloned or hashed give false.
bool hashParameters(const shared_ptr<IDOMPDFImage::IDecodeParams>& parameters, IEDLClassFactory* factory,
                    uint64_t& state) {
    CHashes hashes(state);
    if (auto flate = dynamicCast<IDOMPDFImage::FlateLZWParams>(parameters)) {
        hashes.addValue(flate->predictor)
            .addValue(flate->colors)
            .addValue(flate->bitsPerComponent)
            .addValue(flate->columns)
            .addValue(flate->earlyChange);
    } else if (auto fax = dynamicCast<IDOMPDFImage::CCITTFaxParams>(parameters)) {
        hashes.addValue(fax->k)
            .addValue(fax->endOfLine)
            .addValue(fax->encodedByteAlign)
            .addValue(fax->columns)
            .addValue(fax->rows)
            .addValue(fax->endOfBlock)
            .addValue(fax->blackIs1);
    } else if (auto dct = dynamicCast<IDOMPDFImage::DCTParams>(parameters)) {
        hashes.addValue(dct->colorTransform).addValue(dct->subsample);
    } else if (auto jbig2 = dynamicCast<IDOMPDFImage::JBIG2Params>(parameters); jbig2 && jbig2->globals) {
        // The globals count by their content. The hash is asked of a clone, not of the record's
        // own object, and a failed clone ends the test before the copy is used.
        shared_ptr<IEDLObject> copy;
        return jbig2->globals->clone(copy, factory) && hashes.add(dynamicCast<IInputStream>(copy)).complete();
    }
    return true;
}

class CDOMPDFImage : public CDOMRecordImage<IDOMPDFImage, classid::CDOMPDFImage> {
public:
    void setStream(const shared_ptr<IInputStream>& stream) override {
        CEDLLock lock(m_lock);
        // computeHash takes any value but 0 for the hash of the present stream. Without this reset
        // the image would keep the hash of its old content.
        m_data.streamHash = 0;
        CDOMRecordImage::setStream(stream);
    }

    bool isRenderedImage() const override { return m_data.rendered; }
    DecodeParams getDecodeParams() const override {
        CEDLLock lock(m_lock);
        // The result is built before the lock is released. Its entries are still the record's own
        // parameter objects.
        return m_data.decodeParams;
    }
    shared_ptr<IDecodeParams> getDecodeParam(uint32_t index) const override {
        CEDLLock lock(m_lock);
        return index < m_data.decodeParams.size() ? m_data.decodeParams[index] : nullptr;
    }
    FilterKinds getFilterKinds() const override { return m_data.filterKinds; }
    CEDLVector<float> getDecode() const override { return m_data.decode; }
    int32_t getSMaskInData() const override { return m_data.sMaskInData; }
    ColorKeys getColorKeys() const override { return m_data.colorKeys; }
    shared_ptr<IDOMColorSpace> getDataColorSpace() const override { return m_data.space; }
    int32_t getWidth() const override { return m_data.width; }
    int32_t getHeight() const override { return m_data.height; }
    uint8_t getBitsPerComponent() const override { return m_data.bitsPerComponent; }
    uint64_t getSourceSerial() const override { return m_data.sourceSerial; }

private:
    // create numbers its images from 1, so init refuses a record that has no serial from there.
    bool isComplete(const Data& data) const override { return data.imageSerial != 0; }

    // Serials have no part in it: the same image in two documents is decoded once.
    bool computeHash(uint64_t& state) override {
        // The hash stays in the record until setStream clears it, so later calls needn't read the
        // stream again. A failed attempt may leave a partial value, which the next call would take
        // for a valid hash; 0 makes that call try again.
        if (!m_data.streamHash && !hashStream(m_data.streamHash)) {
            m_data.streamHash = 0;
            return false;
        }
        // A JPX image may lack a colour space, since JPEG 2000 data can state its own; the null
        // then counts as 0. For any other type a missing space means that there is no hash.
        if (!m_data.space && m_data.imageType != eImageJPX)
            return false;
        CHashes hashes(state);
        // Outputs treat the same data in another way if the type differs.
        hashes.addValue(m_data.streamHash).add(m_data.space).addValue(m_data.imageType);
        for (eDOMImageType kind : m_data.filterKinds)
            hashes.addValue(kind);
        // The number of decode values goes in ahead of them, which settles where they end and the
        // colour keys begin.
        hashes.addValue(m_data.width)
            .addValue(m_data.height)
            .addValue(m_data.bitsPerComponent)
            .addValue(m_data.sMaskInData)
            .addValue(m_data.rendered)
            .addValue(m_data.decode.size());
        for (float value : m_data.decode)
            hashes.addValue(value);
        for (uint16_t key : m_data.colorKeys)
            hashes.addValue(key);
        // This writes straight to the variable that hashes refers to, so the order of the calls
        // matters. When it fails, state has already taken in the values above.
        for (const auto& parameters : m_data.decodeParams)
            if (!hashParameters(parameters, m_factory, state))
                return false;
        return hashes.complete();
    }
};

// Unlike the PDF image, this one keeps no stream hash in its record: each computeHash calls
// hashStream, and does so first, so that a failure there ends it before the other values are
// added.
class CDOMPCLImage : public CDOMRecordImage<IDOMPCLImage, classid::CDOMPCLImage> {
    bool isComplete(const Data&) const override { return true; }
    bool computeHash(uint64_t& state) override {
        return hashStream(state) && CHashes(state)
                                        .add(m_data.space)
                                        .addValue(m_data.bitsPerComponent)
                                        .addValue(m_data.width)
                                        .addValue(m_data.height)
                                        .addValue(m_data.rowAlignment)
                                        .addValue(m_data.compression)
                                        .complete();
    }
};

// Never changes.
class CDOMPDFAlternateImage : public IDOMPDFAlternateImage {
public:
    const CClassID& getClassID() const override { return classid::CDOMPDFAlternateImage; }
    bool init(CClassParams* params) override {
        // The cast gives null both for null params and for a record of another type. An alternate
        // must have a brush, while its optionalContent may be null.
        const auto* record = dynamic_cast<const Data*>(params);
        if (!record || !record->brush)
            return false;
        m_data = *record;
        return true;
    }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        return cloneFromRecord(getClassID(), m_data, copy, factory);
    }
    shared_ptr<IDOMImageBrush> getBrush() const override { return m_data.brush; }
    bool isDefaultForPrinting() const override { return m_data.defaultForPrinting; }
    shared_ptr<DrunVexa::IOptionalContentDetails> getOptionalContent() const override { return m_data.optionalContent; }

private:
    Data m_data;
};

} // namespace

shared_ptr<IDOMPDFImage> IDOMPDFImage::create(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                              const FilterKinds& filterKinds, const DecodeParams& decodeParams,
                                              const shared_ptr<IDOMColorSpace>& space, int32_t width, int32_t height,
                                              uint8_t bitsPerComponent, const CEDLVector<float>& decode,
                                              const ColorKeys& colorKeys, int32_t sMaskInData, bool rendered,
                                              uint64_t sourceSerial, eDOMImageType type) {
    // All threads share this counter. It is raised before use, so the first image gets 1, and 0
    // stays free as the mark of an incomplete record.
    static std::atomic<uint64_t> serials{0};
    if (!stream)
        throwError(errBadArguments);
    Data data;
    data.stream = stream;
    // A type given by the caller wins. Otherwise the last filter decides, as PDF lists filters in
    // decoding order and the last one yields the image data: with eImageNone and two filters, the
    // second being eImageJPX, the type is eImageJPX. Without filters it stays eImageNone.
    data.imageType = type == eImageNone && !filterKinds.empty() ? filterKinds.back() : type;
    data.filterKinds = filterKinds;
    data.decodeParams = decodeParams;
    data.space = space;
    data.width = width;
    data.height = height;
    data.bitsPerComponent = bitsPerComponent;
    data.decode = decode;
    data.colorKeys = colorKeys;
    data.sMaskInData = sMaskInData;
    data.rendered = rendered;
    data.imageSerial = ++serials;
    data.sourceSerial = sourceSerial;
    // A null factory is caught only here, after a serial has been used up, so serials can have
    // gaps. A refused record throws errUndefined instead of createImage's default.
    return createImage<IDOMPDFImage>(factory, classid::CDOMPDFImage, data, errUndefined);
}

shared_ptr<IDOMPCLImage> IDOMPCLImage::create(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                              const shared_ptr<IDOMColorSpace>& space, uint8_t bitsPerComponent,
                                              int32_t width, int32_t height, uint8_t rowAlignment,
                                              eCompression compression) {
    // The limits on the values are set here, since isComplete accepts any PCL record. A
    // rowAlignment of 0 passes, one of 5 doesn't.
    requireArgument(stream && space && width > 0 && height > 0 && rowAlignment <= 4);
    requireArgument(bitsPerComponent == 1 || bitsPerComponent == 2 || bitsPerComponent == 4 || bitsPerComponent == 8);
    requireArgument(compression == eUncompressed || compression == eRunLength || compression == eDeltaRow);
    Data data;
    data.stream = stream;
    data.space = space;
    data.bitsPerComponent = bitsPerComponent;
    data.width = width;
    data.height = height;
    data.rowAlignment = rowAlignment;
    data.compression = compression;
    return createImage<IDOMPCLImage>(factory, classid::CDOMPCLImage, data);
}

shared_ptr<IDOMPDFAlternateImage>
IDOMPDFAlternateImage::create(IEDLClassFactory* factory, const shared_ptr<IDOMImageBrush>& brush,
                              bool defaultForPrinting,
                              const shared_ptr<DrunVexa::IOptionalContentDetails>& optionalContent) {
    Data data;
    data.brush = brush;
    data.defaultForPrinting = defaultForPrinting;
    data.optionalContent = optionalContent;
    // The object is made directly; the factory is only tested for null. init copies the record, so
    // the local one may go, and refuses a null brush. If either test fails, the shared pointer
    // frees the object as the error is thrown.
    shared_ptr<IEDLObject> alternate(new CRCObjectSingle<CDOMPDFAlternateImage>);
    if (!factory || !alternate->init(&data))
        throwError(errBadArguments);
    return dynamicCast<IDOMPDFAlternateImage>(alternate);
}

CDOMClasses pdfImageClasses() {
    // Each row pairs a class ID with the function that makes its object. Being static, the table
    // outlives the call.
    static constexpr CClassRow rows[] = {
        {classid::CDOMPDFImage, createWithRecord<CDOMPDFImage>},
        {classid::CDOMPCLImage, createWithRecord<CDOMPCLImage>},
        {classid::CDOMPDFAlternateImage, createClass<CDOMPDFAlternateImage>},
    };
    return rows;
}

} // namespace DIZ
