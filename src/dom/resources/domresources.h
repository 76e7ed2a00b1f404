// The resources that are neither image nor profile: dictionaries, files kept as they are, sounds, print tickets.
#pragma once

#include "dom/resources/domresource.h"

namespace DIZ {

// A dictionary holds objects by name. It has no lock: one thread fills it, and then all may read it.
class IDOMResourceDictionary : public IDOMResource {
public:
    using Data = CDOMResourceData;
    virtual shared_ptr<IEDLObject> lookup(const CEDLString& key) const = 0; // Returns null for an absent key.
    // Throws errUndefined if the key exists already.
    virtual void addEntry(const CEDLString& key, const shared_ptr<IEDLObject>& value) = 0;
};

// A file that is passed on as it is.
class IDOMRawDataFile : public IDOMResource {
public:
    struct Data : CDOMResourceData {
        CEDLString contentType; // An example is "application/octet-stream".
    };
    virtual CEDLString getContentType() const = 0;
};

// The sound of an annotation. With addHeader, getStream delivers the bare samples as a WAV file.
class IDOMAudioFile : public IDOMResource {
public:
    enum eEncoding : int32_t { eEncodingNone = 0, eEncodingRaw, eEncodingSigned, eEncodingALaw, eEncodingMuLaw };
    struct Data : CDOMResourceData {
        eEncoding encoding = eEncodingNone;
        int32_t sampleRate = 0;
        int32_t channels = 0;
        int32_t bitsPerSample = 0;
        bool addHeader = false;
    };
};

// Fills the record with the samples and the format of a WAV file. Returns false unless the file has the plain 44-byte
// header and holds PCM, A-law or mu-law samples.
bool parseWavFile(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream, IDOMAudioFile::Data& sound);

class IDOMPrintTicket : public IDOMResource {
public:
    using Data = CDOMResourceData;
};

} // namespace DIZ
