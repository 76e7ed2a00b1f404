// The resources that are neither image nor profile: dictionaries, files kept as they are, sounds, print tickets.
#pragma once

#include "dom/resources/domresource.h"

namespace DIZ {

// Objects by name. No lock: one thread fills it, then all may read.
class IDOMResourceDictionary : public IDOMResource {
public:
    using Data = CDOMResourceData;
    virtual shared_ptr<IEDLObject> lookup(const CEDLString& key) const = 0;                // null when absent
    virtual void addEntry(const CEDLString& key, const shared_ptr<IEDLObject>& value) = 0; // refuses a key twice
};

class IDOMRawDataFile : public IDOMResource {
public:
    struct Data : CDOMResourceData {
        CEDLString contentType; // such as "application/octet-stream"
    };
    virtual CEDLString getContentType() const = 0;
};

// Bare samples can be given a WAV header: the stream is then header and samples.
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

// Takes a WAV file apart: the record gets its samples and what they are. False: not one of ours.
bool parseWavFile(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream, IDOMAudioFile::Data& sound);

class IDOMPrintTicket : public IDOMResource {
public:
    using Data = CDOMResourceData;
};

} // namespace DIZ
