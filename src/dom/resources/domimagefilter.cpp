/*
 * Makes the image filters and lets each one wrap an image frame in another that shows the filtered
 * rows. A static create method fills a parameter record, and the factory turns that record and a
 * class ID into an object through the table at the end. One class template serves all the filter
 * kinds: it keeps the record, passes it to createFilterFrame when a frame is wanted, and derives a
 * hash from it. A new kind therefore needs a create method, a hash overload for its record and a
 * row in the table.
 */
#include "dom/resources/domimagefilter.h"

#include "common/libpack/imagefilters.h"
#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/values/edlhash.h"
#include "dom/domclassid.h"
#include "dom/domrecord.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domdevicen.h"
#include "dom/paint/domfunction.h"
#include "dom/resources/domimage.h"
#include "dom/domregister.h"

namespace DIZ {

// The records named here refer to other objects, such as colour spaces, colours or images. Records
// of plain numbers, such as the cropper's, have no line here.
DOM_RECORD_BODY(IDOMImageColorSpaceSubstitutionFilter::Data, Data);
DOM_RECORD_BODY(IDOMImageDownsamplerFilter::Data, Data);
DOM_RECORD_BODY(IDOMImageMaskExpanderFilter::Data, Data);
DOM_RECORD_BODY(IDOMImageColorConverterFilter::Data, Data);
DOM_RECORD_BODY(IDOMImageSpotMergerFilter::CProcessConversion, CProcessConversion);
DOM_RECORD_BODY(IDOMImageSpotMergerFilter::Data, Data);
DOM_RECORD_BODY(IDOMImagePermuteFilter::Data, Data);
DOM_RECORD_BODY(IDOMImageMatteRemoverFilter::Data, Data);
DOM_RECORD_BODY(IDOMImageCurveFilter::Data, Data);

namespace {

// What a filter's hash is made of, after its class.
class CRecordHash {
public:
    // The class ID goes in first, so that filters whose records add nothing, such as the inverter
    // and the deindexer, still start from different input.
    explicit CRecordHash(const CClassID& kind) { *this << kind; }
    uint64_t state() const { return m_state; }

    // Takes whatever has no overload of its own: numbers, enums, flags and class IDs. For a
    // record, the non-template overload below wins over this one because it matches as well and is
    // more specific.
    template<class T> CRecordHash& operator<<(const T& value) {
        hashValue(value, m_state);
        return *this;
    }
    // Objects count by their own hash and not by their address, so two filters with equal but
    // separate colour spaces can agree. A null still adds a 0, which keeps neighbouring fields
    // apart: a matte without a mask gives X, 0, and a mask without a matte gives 0, X.
    template<class T> CRecordHash& operator<<(const shared_ptr<T>& object) {
        return *this << (object ? object->hashOrThrow() : uint64_t(0));
    }
    CRecordHash& operator<<(const CEDLString& text) {
        // The length follows the bytes and marks where a name ends. Without it, the lists "ab",
        // "c" and "a", "bc" would feed in the same bytes. With it, the first gives ab, 2, c, 1 and
        // the second a, 1, bc, 2.
        hashBytes(text.data(), uint32_t(text.size()), m_state);
        return *this << uint32_t(text.size());
    }
    // Elements go through the overload for their own type, so lists of names, colorants,
    // conversions or objects all work. Their order counts.
    template<class T> CRecordHash& operator<<(const CEDLVector<T>& values) {
        for (const T& value : values)
            *this << value;
        // The count separates adjacent lists and makes an empty one contribute too. With one name
        // A to keep and none to drop, the input is A, 1, 0. With A to drop instead, it is 0, A, 1.
        return *this << values.size();
    }
    CRecordHash& operator<<(const IDOMColorSpaceDeviceN::CColorantInfo& colorant) {
        return *this << colorant.name << colorant.components << colorant.space;
    }
    CRecordHash& operator<<(const IDOMImageSpotMergerFilter::CProcessConversion& conversion) {
        return *this << conversion.space << conversion.intent << conversion.blackPointCompensation;
    }

    // From here on there is one overload for the record of each filter. A field that changes the
    // result must be added to its overload, or two filters that differ only in that field would
    // get the same hash.
    CRecordHash& operator<<(const IDOMImageChannelSelectorFilter::Data& data) {
        return *this << data.mode << data.channel;
    }
    CRecordHash& operator<<(const IDOMImageColorSpaceSubstitutionFilter::Data& data) { return *this << data.space; }
    CRecordHash& operator<<(const IDOMImageBleederFilter::Data& data) { return *this << data.bleed; }
    CRecordHash& operator<<(const IDOMImageDownsamplerFilter::Data& data) {
        // The mask is an image, so its own hash is taken in here, and the filter's hash depends on
        // the mask's as well.
        return *this << data.xResolution << data.yResolution << data.method << data.mask << data.keepsHardMask
                     << data.isExact;
    }
    CRecordHash& operator<<(const IDOMImageEnlargerFilter::Data& data) { return *this << data.factor; }
    CRecordHash& operator<<(const IDOMImageMaskExpanderFilter::Data& data) { return *this << data.color; }
    // This record adds nothing, so the hash rests on the class ID alone and is the same for all
    // filters of this kind. The same holds for the inverter and the de-premultiplier below.
    CRecordHash& operator<<(const IDOMImageDeindexerFilter::Data&) { return *this; }
    CRecordHash& operator<<(const IDOMImageDeviceNToBaseFilter::Data& data) { return *this << data.directTable; }
    CRecordHash& operator<<(const IDOMImageColorConverterFilter::Data& data) {
        return *this << data.space << data.intent << data.blackPointCompensation << data.naive;
    }
    CRecordHash& operator<<(const IDOMImageSpotMergerFilter::Data& data) {
        // The names to keep and to drop are lists of the same type next to each other. The count
        // that ends each list tells them apart.
        return *this << data.space << data.useColorantList << data.colorants << data.keepNames << data.dropNames
                     << data.conversions;
    }
    CRecordHash& operator<<(const IDOMImageInverterFilter::Data&) { return *this; }
    CRecordHash& operator<<(const IDOMImageCropperFilter::Data& data) {
        return *this << data.left << data.top << data.width << data.height;
    }
    CRecordHash& operator<<(const IDOMImagePermuteFilter::Data& data) { return *this << data.space << data.channels; }
    CRecordHash& operator<<(const IDOMDePremultiplierFilter::Data&) { return *this; }
    CRecordHash& operator<<(const IDOMImageMatteRemoverFilter::Data& data) {
        return *this << data.matte << data.softMask;
    }
    CRecordHash& operator<<(const IDOMImageBitScalerFilter::Data& data) { return *this << data.bitsPerComponent; }
    CRecordHash& operator<<(const IDOMImageColorKeyFilter::Data& data) { return *this << data.ranges; }
    CRecordHash& operator<<(const IDOMImageDecodeFilter::Data& data) { return *this << data.decode; }
    CRecordHash& operator<<(const IDOMImageCurveFilter::Data& data) { return *this << data.functions; }

private:
    uint64_t m_state = 0;
};

// Implements every filter kind. T is the interface, which brings its record type along, and id is
// the class ID under which the factory knows it. What differs between kinds lies in the record
// type, which selects both the hash overload and the createFilterFrame that is called.
template<class T, const CClassID& id> class CDOMImageFilter : public T {
public:
    using Data = typename T::Data;

    const CClassID& getClassID() const override { return id; }
    bool init(CClassParams* params) override { return takeRecord(m_data, params); }
    // Builds a second filter of the same class from this one's record, through the factory.
    // Without a factory, or if the factory makes nothing, the copy is null and the result is
    // false.
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        copy = factory ? factory->createObject(id, &m_data) : nullptr;
        return bool(copy);
    }

    shared_ptr<IImageFrame> createFilteredFrame(IEDLClassFactory* factory,
                                                const shared_ptr<IImageFrame>& frame) override {
        // This check stands outside the try block, so that a missing argument is reported as
        // errBadArguments and not turned into errImageDecode.
        if (!factory || !frame)
            throwError(errBadArguments);
        try {
            return createFilterFrame(factory, frame, m_data);
        } catch (const IEDLError& error) {
            // Fatal errors pass through unchanged, so that callers can still tell them from an
            // image that can't be filtered. Exceptions of other types than IEDLError aren't caught
            // here either.
            if (isFatal(error))
                throw;
            // Any other error becomes errImageDecode, whatever its code was. Callers thus see one
            // code for a filter that doesn't suit the frame.
            throwError(errImageDecode, "The image can't be filtered so");
        }
    }
    // The hash is computed anew on each call. The temporary lives until the end of the full
    // expression, so reading its state after the chain is valid.
    uint64_t getHash() override { return (CRecordHash(id) << m_data).state(); }

private:
    // Filled by init. No method here assigns it afterwards, and without init it keeps the defaults
    // of the record.
    Data m_data;
};

// The table's rows point to this function. Without parameters, it returns a filter with the
// default record. If init refuses the parameters, it returns null, and the shared pointer frees
// the object.
template<class T> shared_ptr<IEDLObject> createFilterObject(CClassParams* params, IEDLClassFactory*) {
    shared_ptr<IEDLObject> filter(new CRCObjectSingle<T>);
    return !params || filter->init(params) ? filter : nullptr;
}

// The last step of all the create methods. The record is a local variable of the caller, so the
// filter must have taken over its values by the time this returns, which init does.
template<class Data>
shared_ptr<IDOMImageFilter> createFilter(IEDLClassFactory* factory, const CClassID& id, Data& data) {
    if (!factory)
        throwError(errBadArguments);
    // The factory finds the class by its ID. If it yields no filter, the caller gets errUndefined,
    // so the create methods never return null.
    auto filter = createInstance<IDOMImageFilter>(factory, id, &data);
    if (!filter)
        throwError(errUndefined);
    return filter;
}

} // namespace

// Like most create methods below, this one stores the values as they are given. Only those that
// throw errBadArguments themselves check anything besides the factory.
shared_ptr<IDOMImageFilter> IDOMImageChannelSelectorFilter::create(IEDLClassFactory* factory, eMode mode,
                                                                   int32_t channel) {
    Data data;
    data.mode = mode;
    data.channel = channel;
    return createFilter(factory, classid::CDOMImageChannelSelectorFilter, data);
}
shared_ptr<IDOMImageFilter> IDOMImageColorSpaceSubstitutionFilter::create(IEDLClassFactory* factory,
                                                                          const shared_ptr<IDOMColorSpace>& space) {
    if (!space)
        throwError(errBadArguments);
    Data data;
    data.space = space;
    return createFilter(factory, classid::CDOMImageColorSpaceSubstitutionFilter, data);
}
shared_ptr<IDOMImageFilter> IDOMImageBleederFilter::create(IEDLClassFactory* factory, uint16_t bleed) {
    Data data;
    data.bleed = bleed;
    return createFilter(factory, classid::CDOMImageBleederFilter, data);
}
shared_ptr<IDOMImageFilter> IDOMImageDownsamplerFilter::create(IEDLClassFactory* factory, double xResolution,
                                                               double yResolution, eMethod method,
                                                               const shared_ptr<IDOMImage>& mask, bool keepsHardMask,
                                                               bool isExact) {
    // The condition is written as a negation so that NaN fails too, since any comparison with NaN
    // is false. The horizontal resolution must be positive, while the vertical one may be 0.
    if (!(xResolution > 0 && yResolution >= 0))
        throwError(errBadArguments);
    Data data;
    data.xResolution = xResolution;
    // A vertical resolution of 0 means the same as the horizontal one: 300 and 0 are stored as 300
    // and 300, while 300 and 150 stay as they are. As the replaced value is what gets hashed, 300
    // and 0 hash like 300 and 300.
    data.yResolution = yResolution > 0 ? yResolution : xResolution;
    data.method = method;
    data.mask = mask;
    data.keepsHardMask = keepsHardMask;
    data.isExact = isExact;
    return createFilter(factory, classid::CDOMImageDownsamplerFilter, data);
}
shared_ptr<IDOMImageFilter> IDOMImageEnlargerFilter::create(IEDLClassFactory* factory, uint16_t factor) {
    Data data;
    data.factor = factor;
    return createFilter(factory, classid::CDOMImageEnlargerFilter, data);
}
shared_ptr<IDOMImageFilter> IDOMImageMaskExpanderFilter::create(IEDLClassFactory* factory,
                                                                const shared_ptr<IDOMColor>& color) {
    if (!color)
        throwError(errBadArguments);
    Data data;
    data.color = color;
    return createFilter(factory, classid::CDOMImageMaskExpanderFilter, data);
}
// There is nothing to set, but the record is still passed, so that the object goes through init
// like the others.
shared_ptr<IDOMImageFilter> IDOMImageDeindexerFilter::create(IEDLClassFactory* factory) {
    Data data;
    return createFilter(factory, classid::CDOMImageDeindexerFilter, data);
}
shared_ptr<IDOMImageFilter> IDOMImageDeviceNToBaseFilter::create(IEDLClassFactory* factory, bool directTable) {
    Data data;
    data.directTable = directTable;
    return createFilter(factory, classid::CDOMImageDeviceNToBaseFilter, data);
}
shared_ptr<IDOMImageFilter> IDOMImageColorConverterFilter::create(IEDLClassFactory* factory,
                                                                  const shared_ptr<IDOMColorSpace>& space,
                                                                  eRenderingIntent intent,
                                                                  eBlackPointCompensation blackPointCompensation,
                                                                  bool naive) {
    // Only values from eBPCDefault to eBPCOff are accepted, as a caller could cast any number to
    // the enum. The space isn't checked, and a null one counts as 0 in the hash.
    if (blackPointCompensation < eBPCDefault || blackPointCompensation > eBPCOff)
        throwError(errBadArguments);
    Data data;
    data.space = space;
    data.intent = intent;
    data.blackPointCompensation = blackPointCompensation;
    data.naive = naive;
    return createFilter(factory, classid::CDOMImageColorConverterFilter, data);
}
shared_ptr<IDOMImageFilter> IDOMImageSpotMergerFilter::create(IEDLClassFactory* factory,
                                                              const shared_ptr<IDOMColorSpace>& space,
                                                              bool useColorantList, const Colorants& colorants,
                                                              const CEDLVector<CEDLString>& keepNames,
                                                              const CEDLVector<CEDLString>& dropNames,
                                                              const Conversions& conversions) {
    Data data;
    data.space = space;
    data.useColorantList = useColorantList;
    data.colorants = colorants;
    data.keepNames = keepNames;
    data.dropNames = dropNames;
    data.conversions = conversions;
    // An empty list is replaced by one default conversion, so a filter made here has at least one.
    // Passing no conversions and passing a single default one therefore give equal records and the
    // same hash.
    if (data.conversions.empty())
        data.conversions.push_back(CProcessConversion());
    return createFilter(factory, classid::CDOMImageSpotMergerFilter, data);
}
shared_ptr<IDOMImageFilter> IDOMImageInverterFilter::create(IEDLClassFactory* factory) {
    Data data;
    return createFilter(factory, classid::CDOMImageInverterFilter, data);
}
shared_ptr<IDOMImageFilter> IDOMImageCropperFilter::create(IEDLClassFactory* factory, int32_t left, int32_t top,
                                                           int32_t width, int32_t height) {
    Data data;
    data.left = left;
    data.top = top;
    data.width = width;
    data.height = height;
    return createFilter(factory, classid::CDOMImageCropperFilter, data);
}
// The order of the channels is part of the hash: 0, 1, 2 and 2, 1, 0 feed in different sequences.
shared_ptr<IDOMImageFilter> IDOMImagePermuteFilter::create(IEDLClassFactory* factory,
                                                           const shared_ptr<IDOMColorSpace>& space,
                                                           const CEDLVector<int8_t>& channels) {
    Data data;
    data.space = space;
    data.channels = channels;
    return createFilter(factory, classid::CDOMImagePermuteFilter, data);
}
shared_ptr<IDOMImageFilter> IDOMDePremultiplierFilter::create(IEDLClassFactory* factory) {
    Data data;
    return createFilter(factory, classid::CDOMDePremultiplierFilter, data);
}
// The record shares the matte and the mask with the caller and doesn't copy them. Either may be
// null as far as this method is concerned.
shared_ptr<IDOMImageFilter> IDOMImageMatteRemoverFilter::create(IEDLClassFactory* factory,
                                                                const shared_ptr<IDOMColor>& matte,
                                                                const shared_ptr<IDOMImage>& softMask) {
    Data data;
    data.matte = matte;
    data.softMask = softMask;
    return createFilter(factory, classid::CDOMImageMatteRemoverFilter, data);
}
shared_ptr<IDOMImageFilter> IDOMImageBitScalerFilter::create(IEDLClassFactory* factory, uint8_t bitsPerComponent) {
    Data data;
    data.bitsPerComponent = bitsPerComponent;
    return createFilter(factory, classid::CDOMImageBitScalerFilter, data);
}
shared_ptr<IDOMImageFilter> IDOMImageColorKeyFilter::create(IEDLClassFactory* factory,
                                                            const CEDLVector<uint16_t>& ranges) {
    Data data;
    data.ranges = ranges;
    return createFilter(factory, classid::CDOMImageColorKeyFilter, data);
}
// The numbers are stored in the given order, which the hash keeps: 0, 1 is hashed as 0, 1 and the
// count 2, but 1, 0 as 1, 0 and the count 2.
shared_ptr<IDOMImageFilter> IDOMImageDecodeFilter::create(IEDLClassFactory* factory, const CEDLVector<float>& decode) {
    Data data;
    data.decode = decode;
    return createFilter(factory, classid::CDOMImageDecodeFilter, data);
}
// The functions are shared and enter the hash by their own hashes, in order, followed by their
// count.
shared_ptr<IDOMImageFilter> IDOMImageCurveFilter::create(IEDLClassFactory* factory, const Functions& functions) {
    Data data;
    data.functions = functions;
    return createFilter(factory, classid::CDOMImageCurveFilter, data);
}

// Lists the filter classes for the factory, which the create methods rely on to turn a class ID
// into an object.
CDOMClasses imageFilterClasses() {
    // The table is static, so it outlives the call and the result may refer to it. The macro uses
    // each ID twice, as the key of the row and as the template argument, so an object's getClassID
    // agrees with the key that it was made under.
    static constexpr CClassRow rows[] = {
#define FILTER(T, id) {classid::id, createFilterObject<CDOMImageFilter<T, classid::id>>}
        FILTER(IDOMImageChannelSelectorFilter, CDOMImageChannelSelectorFilter),
        FILTER(IDOMImageColorSpaceSubstitutionFilter, CDOMImageColorSpaceSubstitutionFilter),
        FILTER(IDOMImageBleederFilter, CDOMImageBleederFilter),
        FILTER(IDOMImageDownsamplerFilter, CDOMImageDownsamplerFilter),
        FILTER(IDOMImageEnlargerFilter, CDOMImageEnlargerFilter),
        FILTER(IDOMImageMaskExpanderFilter, CDOMImageMaskExpanderFilter),
        FILTER(IDOMImageDeindexerFilter, CDOMImageDeindexerFilter),
        FILTER(IDOMImageDeviceNToBaseFilter, CDOMImageDeviceNToBaseFilter),
        FILTER(IDOMImageColorConverterFilter, CDOMImageColorConverterFilter),
        FILTER(IDOMImageSpotMergerFilter, CDOMImageSpotMergerFilter),
        FILTER(IDOMImageInverterFilter, CDOMImageInverterFilter),
        FILTER(IDOMImageCropperFilter, CDOMImageCropperFilter),
        FILTER(IDOMImagePermuteFilter, CDOMImagePermuteFilter),
        FILTER(IDOMDePremultiplierFilter, CDOMDePremultiplierFilter),
        FILTER(IDOMImageMatteRemoverFilter, CDOMImageMatteRemoverFilter),
        FILTER(IDOMImageBitScalerFilter, CDOMImageBitScalerFilter),
        FILTER(IDOMImageColorKeyFilter, CDOMImageColorKeyFilter),
        FILTER(IDOMImageDecodeFilter, CDOMImageDecodeFilter),
        FILTER(IDOMImageCurveFilter, CDOMImageCurveFilter),
#undef FILTER
    };
    return rows;
}

} // namespace DIZ
