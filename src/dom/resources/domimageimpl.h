// The base classes of the images that aren't image files. Only this folder's source files include this.
#pragma once

#include "common/libpack/imagecodec.h"
#include "dom/domclassid.h"
#include "dom/resources/domimage.h"
#include "dom/domregister.h"

namespace DIZ {

// This decoder hands the image's record to the matching overload of openImageFrame in common/libpack.
template<class Data> class CRecordDecoder : public IImageDecoder {
public:
    CRecordDecoder(IEDLClassFactory* factory, const Data& image) : m_factory(factory), m_image(image) {}
    shared_ptr<IImageFrame> openFrame(uint32_t index) override {
        if (index)
            throwError(errBadArguments);
        return openImageFrame(m_factory, m_image);
    }

private:
    IEDLClassFactory* m_factory;
    const Data m_image;
};

// Folds the content hashes of several objects into one state. A null object counts as 0.
class CHashes {
public:
    explicit CHashes(uint64_t& state) : m_state(state) {}
    bool complete() const { return m_complete; }

    template<class T> CHashes& add(const shared_ptr<T>& object) {
        uint64_t hash = 0;
        m_complete = m_complete && (!object || object->hash(hash));
        hashValue(hash, m_state);
        return *this;
    }
    template<class T> CHashes& add(const CEDLVector<shared_ptr<T>>& objects) {
        for (const auto& object : objects)
            add(object);
        return *this;
    }
    template<class T> CHashes& addValue(const T& value) {
        hashValue(value, m_state);
        return *this;
    }

private:
    uint64_t& m_state;
    bool m_complete = true;
};

// The base of an image that its record, T::Data, describes completely.
template<class T, const CClassID& id> class CDOMRecordImage : public CDOMImageResourceImpl<T> {
public:
    using Data = typename T::Data;

    const CClassID& getClassID() const override { return id; }
    bool init(CClassParams* params) override {
        auto* record = dynamic_cast<Data*>(params);
        return record && isComplete(*record) && CDOMImageResourceImpl<T>::init(params);
    }
    shared_ptr<IImageDecoder> createImageDecoder(IEDLClassFactory* factory,
                                                 const shared_ptr<IDOMImageProperties>&) override {
        if (!factory)
            throwError(errBadArguments);
        CEDLLock lock(this->m_lock);
        return new CRCObjectSingle<CRecordDecoder<Data>>(factory, this->m_data);
    }

protected:
    // Tells init whether a record has all that the image needs.
    virtual bool isComplete(const Data& data) const = 0;
};

// Throws the error `refused` if the image can't be made from the record.
template<class T>
shared_ptr<T> createImage(IEDLClassFactory* factory, const CClassID& id, typename T::Data& data,
                          ErrorSite refused = errCreateDOMObject) {
    requireArgument(factory);
    return createFromRecord<T>(factory, id, data, refused);
}

} // namespace DIZ
