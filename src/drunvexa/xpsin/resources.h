// CXPSResources: the fonts, images, profiles, dictionaries and print tickets of a package. Each is made when markup
// first names it, and kept for later pages while there is room.
#pragma once

#include "drunvexa/xpsin/xpsprovider.h"

#include "controller/values/edlcache.h"
#include "dom/domtypes.h"

#include <functional>

namespace DIZ {

class CXPSResources {
public:
    CXPSResources(const shared_ptr<ISession>& session, IXPSDocProvider& provider);

    // Returns an IDOMFont, IDOMImage, IDOMICCProfile or IDOMRawDataFile, as the part's first bytes or its content type
    // say. Returns null if the part is absent or of another kind.
    shared_ptr<IRCObject> getObject(const CEDLString& partName);
    // Returns null unless the part is a font that has the face and can be read.
    shared_ptr<IDOMFont> getFont(const CEDLString& partName, uint32_t faceIndex);
    // Returns null unless the part is a profile that can be used.
    shared_ptr<IDOMColorSpace> getColorSpace(const CEDLString& profileName);
    // Returns null if the part is absent. Throws errThumbnailType unless it is JPEG or PNG.
    shared_ptr<IDOMImage> getThumbnail(const CEDLString& partName);

    // getParsed returns what `read` has made of the part, now or in an earlier call. It returns null if the part is
    // absent.
    using Read = std::function<shared_ptr<IRCObject>(const CXPSInputPart& part)>;
    shared_ptr<IRCObject> getParsed(const CEDLString& partName, const Read& read) {
        return getCached("parsed", partName, read);
    }

private:
    struct Entry {
        CEDLString key;
        shared_ptr<IRCObject> object;
    };

    shared_ptr<IRCObject> getCached(std::string_view use, const CEDLString& partName, const Read& read);
    shared_ptr<IRCObject> createResourceObject(const CXPSInputPart& part) const;
    shared_ptr<IDOMImage> createImage(const CEDLString& name, std::string_view type,
                                      const shared_ptr<IInputStream>& stream) const;
    shared_ptr<IInputStream> withRandomAccess(const CXPSInputPart& part) const;

    const shared_ptr<ISession> m_session;
    IEDLClassFactory* const m_factory;
    IXPSDocProvider& m_provider;
    CEDLCache<Entry> m_cache;
};

} // namespace DIZ
