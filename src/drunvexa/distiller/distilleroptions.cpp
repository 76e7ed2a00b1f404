#include "drunvexa/distiller/distilleroptions.h"

#include "drunvexa/configutils.h"

#include "controller/edlerror.h"

#include <functional>

using namespace DIZ;

namespace DrunVexa {

namespace {

template<class Value> using Setters = std::initializer_list<std::pair<std::string_view, void (IDistiller::*)(Value)>>;

// One option on its way to its setter.
struct COption {
    IDistiller& distiller;
    const CEDLString& key;
    const CEDLString& value;

    // Answers false when the key is none of these.
    template<class Value, class Parse> bool offer(Parse parse, Setters<Value> setters) const {
        for (const auto& [name, setter] : setters) {
            if (name == key) {
                (distiller.*setter)(static_cast<Value>(parse(value)));
                return true;
            }
        }
        return false;
    }
    template<class Value> bool offerWords(std::initializer_list<std::string_view> words, Setters<Value> setters) const {
        return offer<Value>([words](const CEDLString& text) { return configStringToChoice(text, words); }, setters);
    }
};

using D = IDistiller;

bool setFlag(const COption& option) {
    return option.offer<bool>(configStringToBool, {{"ascii85encode", &D::setASCII85EncodePages},
                                                   {"autorotatepages", &D::setAutoRotatePages},
                                                   {"compressobjects", &D::setCompressObjects},
                                                   {"compresspages", &D::setCompressPages},
                                                   {"convertcmykimagestorgb", &D::setConvertCMYKImagesToRGB},
                                                   {"croptobbox", &D::setCropToBBox},
                                                   {"embedbase14fonts", &D::setEmbedBase14Fonts},
                                                   {"embeddiskbasedcidfonts", &D::setEmbedDiskBasedCIDFonts},
                                                   {"embedfonts", &D::setEmbedFonts},
                                                   {"halftone", &D::setPreserveHalftoneInfo},
                                                   {"hiresbbox", &D::setHiResBBox},
                                                   {"jobticket", &D::setCreateJobTicket},
                                                   {"linearize", &D::setOptimize},
                                                   {"opi", &D::setOPI},
                                                   {"overprint", &D::setPreserveOverprintSettings},
                                                   {"overprintmode", &D::setOverprintMode},
                                                   {"subsetfonts", &D::setSubsetFonts},
                                                   {"trimtobbox", &D::setTrimToBBox},
                                                   {"usedevicedependentcolor", &D::setUseDeviceDependentColor}});
}

bool setNumber(const COption& option) {
    return option.offer<float>(configStringToFloat, {{"colorimageresolution", &D::setColorImageResolution},
                                                     {"colorqfactor", &D::setColorQFactor},
                                                     {"grayimageresolution", &D::setGrayImageResolution},
                                                     {"grayqfactor", &D::setGrayQFactor},
                                                     {"monoimageresolution", &D::setMonoImageResolution},
                                                     {"resolution", &D::setResolution}}) ||
           option.offer<uint64_t>(configStringToUInt64,
                                  {{"pagefilterhigh", &D::setPageFilterHigh}, {"pagefilterlow", &D::setPageFilterLow}});
}

// The words stand in the order of their enumerations.
bool setWord(const COption& option) {
    const auto parseVersion = [](const CEDLString& text) {
        return 0x13 + configStringToChoice(text, {"1.3", "1.4", "1.5", "1.6", "1.7"});
    };
    return option.offer<int32_t>(parseVersion, {{"pdfversion", &D::setPDFVersion}}) ||
           option.offerWords<eTransferFunctionInfo>({"apply", "remove", "preserve"},
                                                    {{"transfers", &D::setTransferFunctionInfo}}) ||
           option.offerWords<eThumbnails>({"none", "color", "mono"}, {{"thumbnails", &D::setThumbnails}}) ||
           option.offerWords<eImageCompression>({"none", "auto", "flate", "flatepredict", "dct", "lzw", "ccitt"},
                                                {{"colorimagecompression", &D::setColorImageCompression},
                                                 {"grayimagecompression", &D::setGrayImageCompression},
                                                 {"monoimagecompression", &D::setMonoImageCompression}}) ||
           option.offerWords<eJPEGQuality>(
               {"low", "medium", "high", "user"},
               {{"colorjpegquality", &D::setColorJPEGQuality}, {"grayjpegquality", &D::setGrayJPEGQuality}}) ||
           option.offerWords<eDownsampling>({"none", "subsample", "average", "bicubic"},
                                            {{"colorimagedownsampling", &D::setColorImageDownsampling},
                                             {"grayimagedownsampling", &D::setGrayImageDownsampling},
                                             {"monoimagedownsampling", &D::setMonoImageDownsampling}});
}

bool setText(const COption& option) {
    const std::string_view infoKeys[] = {"author", "subject", "title", "creator"};
    for (eDocumentInfo which : {eInfoAuthor, eInfoSubject, eInfoTitle, eInfoCreator}) {
        if (option.key == infoKeys[which]) {
            option.distiller.setDocumentInfo(which, option.value);
            return true;
        }
    }
    return option.offer<const CEDLString&>(std::identity(), {{"addfont", &D::addFont},
                                                             {"defaultpanosestyle", &D::setDefaultPanoseStyle},
                                                             {"fontdevice", &D::setFontDevice},
                                                             {"removefont", &D::removeFont},
                                                             {"resourcedevice", &D::setResourceDevice}});
}

// An empty value stands for no stream.
bool setStream(const COption& option, IEDLClassFactory* factory) {
    using Stream = shared_ptr<IInputStream>;
    const auto ofFile = [factory](const CEDLString& path) {
        return path.empty() ? Stream() : Stream(IInputStream::createFromFile(factory, path));
    };
    const auto ofText = [factory](const CEDLString& text) {
        return text.empty()
                   ? Stream()
                   : Stream(IInputStream::createFromMemory(factory, text.data(), std::ssize(text), true, false));
    };
    return option.offer<const Stream&>(
               ofFile,
               {{"epilogfile", &D::setEpilogue}, {"panose", &D::setPanoseStream}, {"prologfile", &D::setPrologue}}) ||
           option.offer<const Stream&>(ofText,
                                       {{"epilogcommand", &D::setEpilogue}, {"prologcommand", &D::setPrologue}});
}

} // namespace

void setDistillerOption(IDistiller& distiller, IEDLClassFactory* factory, const CEDLString& key,
                        const CEDLString& value) {
    const COption option{distiller, key, value};
    if (!setFlag(option) && !setNumber(option) && !setWord(option) && !setText(option) && !setStream(option, factory))
        throwError(errGeneralConfiguration);
}

} // namespace DrunVexa
