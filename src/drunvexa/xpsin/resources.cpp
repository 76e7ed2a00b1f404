/*
 * Turns package parts into fonts, images, profiles, colour spaces and raw data, and caches the
 * results. Requests other than thumbnails go through getCached, which fetches the part from the
 * provider and runs a reader only on a miss. The readers for fonts and colour spaces call
 * getObject in turn, so one part can have several entries under different uses, built on one
 * shared object. Streams that can't seek are first copied to the temp store.
 */
#include "drunvexa/xpsin/resources.h"

#include "drunvexa/xpsin/makeobject.h"

#include "common/libcmm/colormanager.h"
#include "common/libfont/fontlibrary.h"
#include "common/xpspackage/xpsnames.h"
#include "common/zip/zip.h"
#include "controller/attempt.h"
#include "controller/hostservices.h"
#include "controller/losses.h"
#include "controller/streams/tempstore.h"
#include "dom/paint/domcolorspace.h"
#include "dom/resources/domfontopentype.h"
#include "dom/resources/domiccprofile.h"
#include "dom/resources/domimage.h"
#include "dom/resources/domresources.h"

namespace DIZ {

namespace {

// Enough for the fonts and pictures that pages share, and no more however many pages there are.
constexpr uint64_t cacheBytes = 32 << 20, cacheEntries = 512;

constexpr CLossKind lossPart{"font, image or profile is damaged and was used as far as it can be read",
                             "fonts, images or profiles are damaged and were used as far as they can be read"};

} // namespace

// The provider is kept by reference and must outlive this object.
CXPSResources::CXPSResources(const shared_ptr<ISession>& session, IXPSDocProvider& provider)
    : m_session(session), m_factory(session->getFactory()), m_provider(provider), m_cache(cacheBytes, cacheEntries) {}

// The use is part of the key, so a part's plain object, its faces and its colour space don't
// displace one another. A null result of read is cached too, which spares a bad part a second
// attempt while the entry lasts; an absent part isn't cached. An entry is charged at most a
// quarter of cacheBytes: a part of 100 MiB counts as 8 MiB.
shared_ptr<IRCObject> CXPSResources::getCached(std::string_view use, const CEDLString& partName, const Read& read) {
    const CEDLString key = CEDLString(use) + xpsPartKey(partName);
    const uint64_t hash = std::hash<CEDLString>()(key);
    // Different keys can share a hash, so the stored key is compared as well. The callers pass a
    // non-empty use, so a blank Entry can't match.
    if (const Entry entry = m_cache.get(hash); entry.key == key)
        return entry.object;
    const CXPSInputPart part = m_provider.getResourcePart(m_factory, partName);
    if (!part)
        return nullptr;
    // The reader may come back into getCached for the same part, as getFont's does through
    // getObject.
    shared_ptr<IRCObject> object = read(part);
    // Even a huge part is kept for a while: a page may name it many times.
    m_cache.insert(hash, {key, object}, std::min(part.size, cacheBytes / 4));
    return object;
}

// Decoders and the font library move about in their data, and do so again for every band. They also make the best of
// data that end early, so damage in one part doesn't cost the page.
shared_ptr<IInputStream> CXPSResources::withRandomAccess(const CXPSInputPart& part) const {
    // A stream that can already seek is used in place and spares the copy.
    if (dynamicCast<IRAInputStream>(part.stream)) {
        checkZipPart(*part.stream);
        return part.stream;
    }
    const shared_ptr<IEDLTempStoreObject> copy = m_session->getTempStore()->createTempObject();
    const shared_ptr<IRAOutputStream> writer = copy->createWriter();
    writer->open();
    try {
        IInputStream::copyToOpen(part.stream, writer);
    } catch (const IEDLError& error) {
        // Only broken compressed data is tolerated: what was written before the error stays as the
        // content, and the loss is reported. Other errors go up to the caller.
        if (error.getErrorCode() != errDeflate)
            throw;
        part.stream->close();
        reportLoss(lossPart, part.name);
    }
    // The writer is closed before a reader is opened on the same copy.
    writer->close();
    return copy->createReader(true);
}

shared_ptr<IDOMImage> CXPSResources::createImage(const CEDLString& name, std::string_view type,
                                                 const shared_ptr<IInputStream>& stream) const {
    shared_ptr<IDOMImage> image;
    // The type passed in is the one that xpsFindResourceType has found, not the declared one, so a
    // mislabelled picture still gets the right decoder. An unknown type leaves the image null.
    if (type == xpscontenttype::png)
        image = IDOMPNGImage::create(m_factory, stream);
    else if (type == xpscontenttype::jpeg)
        image = IDOMJPEGImage::create(m_factory, stream, true);
    else if (type == xpscontenttype::tiff)
        image = IDOMTIFFImage::create(m_factory, stream);
    else if (type == xpscontenttype::hdPhoto || type == xpscontenttype::jpegXR)
        image = IDOMWMPImage::create(m_factory, stream);
    else
        dizDebugMessage("DIZ::CXPSResources::createImage", "xps_in: unknown image. ingoring ...");
    if (image)
        image->setName(name);
    return image;
}

shared_ptr<IRCObject> CXPSResources::createResourceObject(const CXPSInputPart& part) const {
    if (part.type != ePartImage && part.type != ePartColorProfile && part.type != ePartFont && part.type != ePartOther)
        return nullptr;
    // Fonts and profiles are read as a whole. The largest fonts of all have half as much.
    constexpr uint64_t mostBytesInMemory = uint64_t{1} << 28;
    // The limit is 268435456 bytes, or 256 MiB; a part of exactly that size still passes. Pictures
    // and raw data aren't held to it.
    if ((part.type == ePartFont || part.type == ePartColorProfile) && part.size > mostBytesInMemory)
        return nullptr;
    const shared_ptr<IInputStream> stream = withRandomAccess(part);
    const std::string_view type = xpsFindResourceType(stream, part.contentType);
    // The kind is decided again from the type just found, so a part listed as ePartOther can still
    // become an image or a font.
    switch (xpsPartTypeOf(type)) {
    case ePartImage:
        return createImage(part.name, type, stream);
    case ePartColorProfile:
        return IDOMICCProfile::create(m_factory, stream, 0, part.name);
    case ePartFont: {
        IDOMFontOpenType::Data data;
        data.fontSource = IDOMFontSourceFromStream::create(m_factory, stream, part.name);
        data.embedded = true;
        data.obfuscated = type == xpscontenttype::obfuscatedFont;
        return IDOMFontOpenType::createFromData(m_factory, data);
    }
    default: {
        IDOMRawDataFile::Data data;
        data.name = part.name;
        data.stream = stream;
        data.length = int64_t(part.size);
        data.contentType = part.contentType;
        return makeObject<IDOMRawDataFile>(m_factory, classid::CDOMRawDataFile, &data);
    }
    }
}

shared_ptr<IRCObject> CXPSResources::getObject(const CEDLString& partName) {
    return getCached("object", partName, [this](const CXPSInputPart& part) { return createResourceObject(part); });
}

// A font object alone doesn't show that the face exists, so the font library is asked for its
// units per em. A failure or a zero gives null. Faces 0 and 1 of a collection get the keys "face
// 0" and "face 1" plus the part, but share the font from getObject.
shared_ptr<IDOMFont> CXPSResources::getFont(const CEDLString& partName, uint32_t faceIndex) {
    const auto makeFont = [&](const CXPSInputPart&) -> shared_ptr<IRCObject> {
        const auto font = dynamicCast<IDOMFont>(getObject(partName));
        const auto open = [&] { return IFontLibrary::create(m_factory)->getUnitsPerEm(font, faceIndex) > 0; };
        return font && attempt(open) ? font : nullptr;
    };
    return dynamicCast<IDOMFont>(getCached("face " + std::to_string(faceIndex), partName, makeFont));
}

shared_ptr<IDOMColorSpace> CXPSResources::getColorSpace(const CEDLString& profileName) {
    const auto makeSpace = [&](const CXPSInputPart&) -> shared_ptr<IRCObject> {
        const auto profile = dynamicCast<IDOMICCProfile>(getObject(profileName));
        shared_ptr<IDOMColorSpace> space;
        // The result comes out through the captured variable, since attempt only tells whether the
        // call went through.
        const auto create = [&] { space = IDOMColorSpaceICCBased::create(m_factory, profile); };
        if (!profile || !attempt(create))
            return nullptr;
        // A link between two devices leads to no other space.
        const bool isLink = IColorManager::create(m_factory)->getProfileForSpace(space)->isDeviceLink();
        return isLink ? nullptr : space;
    };
    const auto space = dynamicCast<IDOMColorSpace>(getCached("space", profileName, makeSpace));
    // This stands outside the cached reader, so a profile that can't be used is reported on each
    // request, even when the null came from the cache. A part that is absent or no profile gives
    // null without a report.
    if (!space && dynamicCast<IDOMICCProfile>(getObject(profileName)))
        reportLoss(lossOfProfile, profileName);
    return space;
}

shared_ptr<IDOMImage> CXPSResources::getThumbnail(const CEDLString& partName) {
    const CXPSInputPart part = m_provider.getPart(partName);
    if (!part)
        return nullptr;
    // The check goes by the declared type, while the decoder below is chosen by the type found in
    // the data. Neither the cache nor the temp store is involved.
    if (part.contentType != xpscontenttype::jpeg && part.contentType != xpscontenttype::png)
        throwError(errThumbnailType, part.contentType);
    return createImage(part.name, xpsFindResourceType(part.stream, part.contentType), part.stream);
}

} // namespace DIZ
