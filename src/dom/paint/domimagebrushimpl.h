// The base class of image brushes and masked brushes. Besides their source files, only those that measure images
// include this.
#pragma once

#include "dom/domrecord.h"
#include "dom/paint/dombrushimpl.h"
#include "dom/paint/domimagebrush.h"

#include "common/libpack/imagecodec.h"
#include "dom/resources/domimage.h"
#include "dom/nodes/contentdetails.h"
#include "common/pdfobjects/pdfobject.h"

namespace DIZ {

// T is the brush's interface.
template<class T> class CDOMImageBrushImpl : public CDOMHashedBrushImpl<T> {
public:
    using Data = typename T::Data;
    using Alternates = typename T::Alternates;

    // A clone has a PDF image dictionary of its own.
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        // Copying the record copies its pointers, so the clone shares the image, colour profile
        // and alternates with this brush. The base class depends on T, so its members are found
        // only through this->.
        Data data = this->getData();
        if (data.pdfImageDictionary) {
            // The dictionary can be changed through its pointer, so sharing it would let an edit
            // to one brush show up in the other.
            data.pdfImageDictionary = data.pdfImageDictionary->clone();
            DrunVexa::ePDFObjectType type = data.pdfImageDictionary->getType();
            // Only a dictionary or a stream can hold dictionary entries. With an object of another
            // type, the clone gets no dictionary, and this brush keeps its own.
            if (type != DrunVexa::ePDFDictionary && type != DrunVexa::ePDFStream)
                data.pdfImageDictionary.reset();
        }
        // The class ID comes from the derived class, so the clone has the type of the actual brush
        // and not of this base.
        return cloneFromRecord(this->getClassID(), data, copy, factory);
    }

    int32_t getViewboxUnits() const override { return this->get(&Data::viewboxUnits); }
    void setViewboxUnits(int32_t units) override { this->set(&Data::viewboxUnits, units); }
    int32_t getViewportUnits() const override { return this->get(&Data::viewportUnits); }
    void setViewportUnits(int32_t units) override { this->set(&Data::viewportUnits, units); }
    Rect getViewbox() const override { return this->get(&Data::viewbox); }
    void setViewbox(const Rect& viewbox) override { this->set(&Data::viewbox, viewbox); }
    Rect getViewport() const override { return this->get(&Data::viewport); }
    void setViewport(const Rect& viewport) override { this->set(&Data::viewport, viewport); }

    Alternates getAlternateImages() const override { return this->get(&Data::alternates); }
    void setAlternateImages(const Alternates& alternates) override {
        // The alternates are compared with the viewport the brush has now, so a new viewport must
        // be set before the alternates that go with it. If one differs, this throws and the old
        // list stays.
        if (!alternatesMatchBrush(alternates, getViewport()))
            throwError(errBadArguments);
        this->set(&Data::alternates, alternates);
    }
    shared_ptr<DrunVexa::IOptionalContentDetails> getOptionalContent() const override {
        return this->get(&Data::optionalContent);
    }
    void setOptionalContent(const shared_ptr<DrunVexa::IOptionalContentDetails>& details) override {
        this->set(&Data::optionalContent, details);
    }
    shared_ptr<DrunVexa::IPDFObject> getPDFImageDictionary() const override {
        return this->get(&Data::pdfImageDictionary);
    }
    void setPDFImageDictionary(const shared_ptr<DrunVexa::IPDFObject>& dictionary) override {
        this->set(&Data::pdfImageDictionary, dictionary);
    }
    bool getInterpolate() const override { return this->get(&Data::interpolate); }
    void setInterpolate(bool interpolate) override { this->set(&Data::interpolate, interpolate); }

protected:
    // A whole record is judged by its own viewport, not by the one the brush has at the moment.
    bool accepts(const Data& data) const override { return alternatesMatchBrush(data.alternates, data.viewport); }

    // Hashes the fields that are common to the derived brushes; the derived class adds its own, as
    // CDOMImageBrush::hashContent() does with the tile mode, image and profile. On false the state
    // is only partly updated and is no usable hash.
    bool hashPlacement(uint64_t& state) {
        const Data& data = this->m_data;
        // The number of alternates goes in ahead of their contents, so that lists of different
        // lengths differ from the start.
        hashFields(state, data.opacity, data.viewboxUnits, data.viewportUnits, data.alternates.size(),
                   data.interpolate);
        hashRect(data.viewbox, state);
        hashRect(data.viewport, state);
        hashMatrix(data.transform, state);
        for (const shared_ptr<IDOMPDFAlternateImage>& alternate : data.alternates) {
            hashFields(state, alternate->isDefaultForPrinting());
            // An alternate counts by the content of its brush, not by its address, so a failure to
            // hash that brush fails the whole hash.
            if (!hashHashable(*alternate->getBrush(), state) || !hashDetails(alternate->getOptionalContent(), state))
                return false;
        }
        // A null dictionary adds nothing to the state, whereas null optional content adds a 0.
        if (data.pdfImageDictionary)
            hashValue(data.pdfImageDictionary->hash(), state);
        return hashDetails(data.optionalContent, state);
    }

private:
    static bool hashDetails(const shared_ptr<DrunVexa::IOptionalContentDetails>& details, uint64_t& state) {
        // This cannot fail; it returns true so that callers can chain it with the hashes that can.
        hashValue(details ? details->hash() : 0, state);
        return true;
    }
};

// Returns an image's natural size in page units, which is what an empty viewbox stands for.
inline Rect getImageViewbox(IEDLClassFactory* factory, IDOMImage& image) {
    shared_ptr<IImageFrame> frame = image.getImageFrame(factory);
    // Pixels divided by pixels per inch give inches, and 96 units make an inch: 600 pixels at 300
    // per inch become 192 units. Each axis uses its own resolution, so an image with non-square
    // pixels keeps its proportions. Multiplying first avoids losing the fraction of an inch if the
    // values are integers.
    return {0, 0, frame->getWidth() * 96 / frame->getXResolution(), frame->getHeight() * 96 / frame->getYResolution()};
}

} // namespace DIZ
