/*
 * Supplies helpers that decoders and encoders share: looking ahead in a stream, opening it for
 * seeking, turning ICC profiles into colour spaces and back, and checking the space that a writer
 * is given. On reading, one spaceOfProfile makes a space from the profile, and the other decides
 * whether it fits the space already known. On writing, setProcessColorSpace stores a checked
 * space, and profileOfSpace yields the bytes to embed.
 */
#include "common/libpack/imageframe.h"

#include "common/libcmm/builtinprofiles.h"
#include "common/libcmm/colormanager.h"
#include "controller/attempt.h"
#include "controller/values/edlbuffer.h"
#include "dom/resources/domiccprofile.h"

namespace DIZ {

bool isLongerThan(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream, uint64_t bytes) {
    const auto copy = cloneInputStream(stream, factory);
    if (!copy || !copy->tryOpen())
        return true;
    // The clone has to skip the full count and still have something left, so the answer is strict:
    // ten bytes are longer than nine, but not longer than ten.
    return copy->skip(int64_t(bytes)) == int64_t(bytes) && !copy->isAtEnd();
}

shared_ptr<IRAInputStream> openRandomAccess(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream) {
    auto file = dynamicCast<IRAInputStream>(stream);
    if (!file)
        file = IInputStream::createRandomAccess(factory, stream);
    // A stream that is ready isn't opened again, because tryOpen is reached only when isReady says
    // no.
    if (!file || (!file->isReady() && !file->tryOpen()))
        throwError(errImageDecode, "The image's stream can't be opened");
    return file;
}

shared_ptr<IDOMColorSpace> spaceOfProfile(IEDLClassFactory* factory, const void* profile, uint32_t length) {
    return attempt([&]() -> shared_ptr<IDOMColorSpace> {
        auto stream = IInputStream::createFromMemory(factory, profile, length, true, false);
        auto space = IDOMColorSpaceICCBased::create(factory, IDOMICCProfile::create(factory, stream, length));
        // A link between two devices leads to no other space.
        const bool isLink = IColorManager::create(factory)->getProfileForSpace(space)->isDeviceLink();
        return isLink ? nullptr : space;
    });
}

shared_ptr<IDOMColorSpace> spaceOfProfile(IEDLClassFactory* factory, const void* profile, uint32_t length,
                                          const shared_ptr<IDOMColorSpace>& space) {
    auto fromFile = spaceOfProfile(factory, profile, length);
    // The file's samples were counted for the given space. A profile with another count, such as 3
    // for gray rows, would change the size of a row.
    return fromFile && fromFile->getNumComponents() == space->getNumComponents() ? fromFile : space;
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
        // An empty buffer stands for a device space, so an empty profile has to be an error here.
        if (!IInputStream::readAllToBuffer(profile->getStream(), bytes) || bytes.empty())
            throwError(errImageEncode, "The colour profile of the image can't be read");
        return bytes;
    }
    default:
        return {};
    }
}

void CImageFrameWriter::setProcessColorSpace(const shared_ptr<IDOMColorSpace>& space, const char* badProfile,
                                             const char* badSpace) {
    if (!space)
        throwError(errBadArguments);
    const int components = space->getNumComponents();
    switch (space->getColorSpaceType()) {
    case eColorSpaceDeviceRGB:
    case eColorSpaceDeviceGray:
    case eColorSpaceDeviceCMYK:
    case eColorSpacesRGB:
    case eColorSpacesGray:
        break;
    case eColorSpaceICCBased:
        if (components != 1 && components != 3 && components != 4)
            throwError(errEncoderRange, badProfile);
        break;
    default:
        throwError(errEncoderRange, badSpace);
    }
    // This comes after the checks, so a refused space leaves the former one in place.
    m_info.space = space;
}

} // namespace DIZ
