// Filters that change an image's pixels as they are read.
#pragma once

#include "dom/paint/domdevicen.h"

namespace DIZ {

class IDOMImageFilter : public IEDLObject {
public:
    // The frame seen through the filter.
    virtual shared_ptr<IImageFrame> createFilteredFrame(IEDLClassFactory* factory,
                                                        const shared_ptr<IImageFrame>& frame) = 0;
    // By the filter's kind and record.
    virtual uint64_t getHash() = 0;
};

class IDOMImageChannelSelectorFilter : public IDOMImageFilter {
public:
    enum eMode : int32_t {
        eExtraChannel = 0,      // as a gray image
        eExtraChannelWithAlpha, // the same, with itself as alpha
        eColorChannels,         // without the extra one
        eInvertedColorant,      // the given colorant as a gray image: no ink is white
    };
    struct Data : CClassParams {
        eMode mode = eExtraChannel;
        int32_t channel = 0; // for eInvertedColorant
    };
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory, eMode mode, int32_t channel);
};

class IDOMImageColorSpaceSubstitutionFilter : public IDOMImageFilter {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        shared_ptr<IDOMColorSpace> space;
    };
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space);
};

// Spreads colours under transparent pixels.
class IDOMImageBleederFilter : public IDOMImageFilter {
public:
    struct Data : CClassParams {
        uint16_t bleed = 0;
    };
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory, uint16_t bleed);
};

class IDOMImageDownsamplerFilter : public IDOMImageFilter {
public:
    enum eMethod : int32_t { eSubsample = 0, eAverage, eBicubic };
    struct Data : CClassParams {
        double xResolution = 0; // 0, here and below: the source's
        double yResolution = 0;
        eMethod method = eSubsample;
    };
    // yResolution 0: as xResolution.
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory, double xResolution, double yResolution,
                                              eMethod method);
};

// Turns a mask into a colour with the mask as alpha.
class IDOMImageMaskExpanderFilter : public IDOMImageFilter {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        shared_ptr<IDOMColor> color;
    };
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory, const shared_ptr<IDOMColor>& color);
};

class IDOMImageDeindexerFilter : public IDOMImageFilter {
public:
    struct Data : CClassParams {};
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory);
};

class IDOMImageDeviceNToBaseFilter : public IDOMImageFilter {
public:
    struct Data : CClassParams {
        bool directTable = false;
    };
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory, bool directTable);
};

class IDOMImageColorConverterFilter : public IDOMImageFilter {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        shared_ptr<IDOMColorSpace> space;
        int32_t intent = eIntentPerceptual;
        int32_t blackPointCompensation = eBPCDefault;
        bool naive = false;
    };
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space,
                                              int32_t intent, int32_t blackPointCompensation, bool naive = false);
};

// Brings spot colours into process colours.
class IDOMImageSpotMergerFilter : public IDOMImageFilter {
public:
    struct CProcessConversion {
        CProcessConversion();
        CProcessConversion(const CProcessConversion&);
        CProcessConversion(CProcessConversion&&) noexcept;
        CProcessConversion& operator=(const CProcessConversion&);
        CProcessConversion& operator=(CProcessConversion&&) noexcept;
        ~CProcessConversion();
        shared_ptr<IDOMColorSpace> space;
        int32_t intent = eIntentPerceptual;
        int32_t blackPointCompensation = eBPCDefault;
    };
    using Conversions = CEDLVector<CProcessConversion>;
    using Colorants = CEDLVector<IDOMColorSpaceDeviceN::CColorantInfo>;
    struct Data : CClassParams {
        DOM_RECORD(Data);
        shared_ptr<IDOMColorSpace> space;
        bool useColorantList = true;
        Colorants colorants;
        CEDLVector<CEDLString> keepNames;
        CEDLVector<CEDLString> dropNames;
        Conversions conversions;
    };
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space,
                                              bool useColorantList, const Colorants& colorants,
                                              const CEDLVector<CEDLString>& keepNames,
                                              const CEDLVector<CEDLString>& dropNames, const Conversions& conversions);
};

class IDOMImageInverterFilter : public IDOMImageFilter {
public:
    struct Data : CClassParams {};
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory);
};

class IDOMImageCropperFilter : public IDOMImageFilter {
public:
    struct Data : CClassParams {
        int32_t left = 0;
        int32_t top = 0;
        int32_t width = 0;
        int32_t height = 0;
    };
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory, int32_t left, int32_t top, int32_t width,
                                              int32_t height);
};

class IDOMImagePermuteFilter : public IDOMImageFilter {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        shared_ptr<IDOMColorSpace> space;
        CEDLVector<int8_t> channels; // the source of each component; negative: 0
    };
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space,
                                              const CEDLVector<int8_t>& channels);
};

class IDOMDePremultiplierFilter : public IDOMImageFilter {
public:
    struct Data : CClassParams {};
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory);
};

// Undoes the blending of an image with its soft mask's matte colour.
class IDOMImageMatteRemoverFilter : public IDOMImageFilter {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        shared_ptr<IDOMColor> matte;
        shared_ptr<IDOMImage> softMask;
    };
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory, const shared_ptr<IDOMColor>& matte,
                                              const shared_ptr<IDOMImage>& softMask);
};

class IDOMImageBitScalerFilter : public IDOMImageFilter {
public:
    struct Data : CClassParams {
        uint8_t bitsPerComponent = 8;
    };
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory, uint8_t bitsPerComponent);
};

// Pixels within the ranges are transparent.
class IDOMImageColorKeyFilter : public IDOMImageFilter {
public:
    struct Data : CClassParams {
        CEDLVector<uint16_t> ranges; // min and max of each component
    };
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory, const CEDLVector<uint16_t>& ranges);
};

class IDOMImageDecodeFilter : public IDOMImageFilter {
public:
    struct Data : CClassParams {
        CEDLVector<float> decode; // for each component the values of the lowest and highest sample
    };
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory, const CEDLVector<float>& decode);
};

} // namespace DIZ
