// The ICC profile resource. The colour manager answers its queries.
#pragma once

#include "dom/resources/domresource.h"

namespace DIZ {

class IDOMICCProfile : public IDOMResource {
public:
    using Data = CDOMResourceData;

    // If the length is 0, it is taken from the stream.
    static shared_ptr<IDOMICCProfile> create(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                             int64_t length = 0, const CEDLString& name = CEDLString());

    virtual void getVersion(uint8_t& major, uint8_t& minor) = 0;
    // These return the four-byte signatures of the profile's header.
    virtual uint32_t getDeviceClass() = 0;
    virtual uint32_t getColorSpaceSignature() = 0;
    virtual uint32_t getPCS() = 0;
    virtual bool isIntentSupported(eRenderingIntent intent, bool asInput) = 0;
    virtual CEDLString getDescription() = 0;
};

} // namespace DIZ
