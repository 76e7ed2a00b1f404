// Where the data of a font comes from: a stream, another source through a filter, or a font.
#pragma once

#include "dom/domtypes.h"

namespace DIZ {

enum eFontSourceKind : int32_t { eFontSourceFilter = 1, eFontSourceStream = 2, eFontSourceFont = 3 };

// The font library keys its faces by a source's hash.
class IDOMFontSource : public IDOMHashable {
public:
    virtual eFontSourceKind getSourceKind() const = 0;
    virtual CEDLString getSourceName() const = 0;
    virtual shared_ptr<IInputStream> getStream() = 0; // Returns the plain font data, positioned at its start.
};

// A source that transforms the data of another one.
class IDOMFontSourceStreamFilter : public IDOMFontSource {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        shared_ptr<IDOMFontSource> source;
    };
    virtual shared_ptr<IInputStream> getFilteredStream() = 0;
};

// A source that reads a stream. Data that isn't a font is accepted here, and fails when a face is opened.
class IDOMFontSourceFromStream : public IDOMFontSource {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        CEDLString name;
        shared_ptr<IInputStream> stream;
        int64_t length = 0;
        bool noHinting = false;
    };
    static shared_ptr<IDOMFontSourceFromStream> create(IEDLClassFactory* factory,
                                                       const shared_ptr<IInputStream>& stream,
                                                       const CEDLString& name = CEDLString(), int64_t length = 0);
    virtual bool getNoHinting() const = 0;
};

// Applies or removes XPS's obfuscation of an embedded font, whose key is the GUID in the part's name. A name without a
// GUID changes nothing.
void obfuscateXPSFontHeader(uint8_t header[32], const CEDLString& partName);

} // namespace DIZ
