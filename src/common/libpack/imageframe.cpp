#include "common/libpack/imageframe.h"

#include "common/libcmm/builtinprofiles.h"
#include "controller/edlbuffer.h"
#include "dom/domiccprofile.h"

namespace DIZ {

shared_ptr<IDOMColorSpace> spaceOfProfile(IEDLClassFactory* factory, const void* profile, uint32_t length,
                                          const shared_ptr<IDOMColorSpace>& space) {
    try {
        auto stream = IInputStream::createFromMemory(factory, profile, length, true, false);
        auto fromFile = IDOMColorSpaceICCBased::create(factory, IDOMICCProfile::create(factory, stream, length));
        if (fromFile->getNumComponents() == space->getNumComponents())
            return fromFile;
    } catch (const IEDLError& error) {
        if (error.getErrorCode() == errPanic)
            throw;
    }
    return space;
}

CEDLBuffer profileOfSpace(const shared_ptr<IDOMColorSpace>& space) {
    auto builtIn = [](std::span<const uint8_t> bytes) { return CEDLBuffer(bytes.data(), uint32_t(bytes.size())); };
    switch (space->getColorSpaceType()) {
    case eColorSpacesRGB:
        return builtIn(dizGetBuiltInSrgbProfile());
    case eColorSpacesGray:
        return builtIn(dizGetBuiltInGrayProfile());
    case eColorSpaceICCBased: {
        CEDLBuffer bytes;
        auto profile = dynamicCast<IDOMColorSpaceICCBased>(space)->getProfile();
        if (!IInputStream::readAllToBuffer(profile->getStream(), bytes) || bytes.empty())
            throwError(errImageEncode, "The colour profile of the image can't be read");
        return bytes;
    }
    default:
        return {};
    }
}

} // namespace DIZ
