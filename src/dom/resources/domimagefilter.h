// Filters that change an image's pixels as they are read.
#pragma once

#include "dom/paint/domdevicen.h"
#include "dom/resources/domimage.h"

namespace DIZ {

class IDOMImageFilter : public IEDLObject {
public:
    // Returns a frame that delivers the rows of the given one through the filter.
    virtual shared_ptr<IImageFrame> createFilteredFrame(IEDLClassFactory* factory,
                                                        const shared_ptr<IImageFrame>& frame) = 0;
    // The hash covers the filter's kind and its record.
    virtual uint64_t getHash() = 0;
};

// Selects some of an image's channels.
class IDOMImageChannelSelectorFilter : public IDOMImageFilter {
public:
    enum eMode : int32_t {
        eExtraChannel = 0,      // The extra channel becomes a gray image.
        eExtraChannelWithAlpha, // It becomes a gray image that is also its own alpha.
        eColorChannels,         // The extra channel is dropped.
        eInvertedColorant,      // One colorant becomes a gray image, which is white where there is no ink.
    };
    struct Data : CClassParams {
        eMode mode = eExtraChannel;
        int32_t channel = 0; // Only eInvertedColorant uses this.
    };
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory, eMode mode, int32_t channel);
};

// Gives the samples another colour space without changing them.
class IDOMImageColorSpaceSubstitutionFilter : public IDOMImageFilter {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        shared_ptr<IDOMColorSpace> space;
    };
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space);
};

// Adds a border on all four sides that repeats the pixels at the image's edges.
class IDOMImageBleederFilter : public IDOMImageFilter {
public:
    struct Data : CClassParams {
        uint16_t bleed = 0; // The border is this many pixels wide.
    };
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory, uint16_t bleed);
};

// Reduces an image's resolution.
class IDOMImageDownsamplerFilter : public IDOMImageFilter {
public:
    enum eMethod : int32_t { eSubsample = 0, eAverage, eBicubic };
    struct Data : CClassParams {
        DOM_RECORD(Data);
        double xResolution = 0; // A resolution of 0 keeps that of the source.
        double yResolution = 0;
        eMethod method = eSubsample;
        // The image is painted through this mask, which covers the same area in any number of pixels. What it hides
        // lends no colour to what shows. It may be null, and images with an alpha of their own ignore it.
        shared_ptr<IDOMImage> mask;
        // Where pixels are mixed, the edges of an image's own mask become soft, unless it is to stay a mask.
        bool keepsHardMask = false;
        bool isExact = false; // Otherwise the new resolutions are the next whole numbers above those given.
    };
    // A yResolution of 0 stands for xResolution.
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory, double xResolution, double yResolution,
                                              eMethod method, const shared_ptr<IDOMImage>& mask = nullptr,
                                              bool keepsHardMask = false, bool isExact = false);
};

// Repeats each pixel in both directions, and raises the resolution as much.
class IDOMImageEnlargerFilter : public IDOMImageFilter {
public:
    struct Data : CClassParams {
        uint16_t factor = 1; // at least 1
    };
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory, uint16_t factor);
};

// Turns a mask into an image of one colour, with the mask as its alpha.
class IDOMImageMaskExpanderFilter : public IDOMImageFilter {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        shared_ptr<IDOMColor> color;
    };
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory, const shared_ptr<IDOMColor>& color);
};

// Replaces the indices of an Indexed image by colours of its base space.
class IDOMImageDeindexerFilter : public IDOMImageFilter {
public:
    struct Data : CClassParams {};
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory);
};

// Replaces the tints of a DeviceN image by colours of its alternate space.
class IDOMImageDeviceNToBaseFilter : public IDOMImageFilter {
public:
    struct Data : CClassParams {
        // A tint transform that is slow to compute is replaced by a table of samples, if the image is large. With this
        // flag the filter interpolates in the table itself, which is faster than evaluating it as a function.
        bool directTable = false;
    };
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory, bool directTable);
};

// Converts the samples to another colour space.
class IDOMImageColorConverterFilter : public IDOMImageFilter {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        shared_ptr<IDOMColorSpace> space;
        eRenderingIntent intent = eIntentPerceptual;
        eBlackPointCompensation blackPointCompensation = eBPCDefault;
        // The simple formulas between the device spaces are used in place of profiles. Both spaces must allow that.
        bool naive = false;
    };
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space,
                                              eRenderingIntent intent, eBlackPointCompensation blackPointCompensation,
                                              bool naive = false);
};

// Converts the process colorants of a DeviceN image, and merges spot colours into them. Every colorant that is neither
// merged nor dropped stays a spot colour of the result.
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
        eRenderingIntent intent = eIntentPerceptual;
        eBlackPointCompensation blackPointCompensation = eBPCDefault;
    };
    using Conversions = CEDLVector<CProcessConversion>;
    using Colorants = CEDLVector<IDOMColorSpaceDeviceN::CColorantInfo>;
    struct Data : CClassParams {
        DOM_RECORD(Data);
        shared_ptr<IDOMColorSpace> space; // The image's process space. If it is null, the DeviceN space tells it.
        // If true, the spots whose colours are known are merged, but for those in keepNames.
        bool useColorantList = true;
        // It has the colours of the spots in the last conversion's space. If it is empty, the image's own definitions
        // apply.
        Colorants colorants;
        CEDLVector<CEDLString> keepNames;
        CEDLVector<CEDLString> dropNames; // These spots leave no mark.
        // The process colours go through these conversions in turn. There must be one at least; the space of a single
        // one may be null, which stands for the DeviceN space's alternate.
        Conversions conversions;
    };
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space,
                                              bool useColorantList, const Colorants& colorants,
                                              const CEDLVector<CEDLString>& keepNames,
                                              const CEDLVector<CEDLString>& dropNames, const Conversions& conversions);
};

// Inverts every sample.
class IDOMImageInverterFilter : public IDOMImageFilter {
public:
    struct Data : CClassParams {};
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory);
};

// Cuts out a rectangle, which is given in pixels.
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

// Rearranges the channels as the components of another colour space.
class IDOMImagePermuteFilter : public IDOMImageFilter {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        shared_ptr<IDOMColorSpace> space;
        // It names the source channel of each component; a negative entry gives a constant 0.
        CEDLVector<int8_t> channels;
    };
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space,
                                              const CEDLVector<int8_t>& channels);
};

// Divides premultiplied colours by their alpha.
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

// Scales the samples to another bit depth.
class IDOMImageBitScalerFilter : public IDOMImageFilter {
public:
    struct Data : CClassParams {
        uint8_t bitsPerComponent = 8;
    };
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory, uint8_t bitsPerComponent);
};

// Makes the pixels transparent whose samples all lie within the ranges.
class IDOMImageColorKeyFilter : public IDOMImageFilter {
public:
    struct Data : CClassParams {
        CEDLVector<uint16_t> ranges; // It holds the minimum and maximum of each component.
    };
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory, const CEDLVector<uint16_t>& ranges);
};

// Applies the Decode array of a PDF image.
class IDOMImageDecodeFilter : public IDOMImageFilter {
public:
    struct Data : CClassParams {
        // It holds, for each component, the values of the lowest and of the highest sample.
        CEDLVector<float> decode;
    };
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory, const CEDLVector<float>& decode);
};

// Takes each component through a function of its own, in which 1 stands for the highest sample.
class IDOMImageCurveFilter : public IDOMImageFilter {
public:
    using Functions = CEDLVector<shared_ptr<IDOMFunction>>;
    struct Data : CClassParams {
        DOM_RECORD(Data);
        Functions functions; // They have one input and one output.
    };
    static shared_ptr<IDOMImageFilter> create(IEDLClassFactory* factory, const Functions& functions);
};

} // namespace DIZ
