// The engine's filters for the SDK: streams go in, what they decode to comes out.
#pragma once

#include "drun/druninstance.h"

namespace DIZ {

class IDOMColorSpace;

class CDecompressionJob : public IRCObject {
public:
    static shared_ptr<CDecompressionJob> beginDecompressionJob(const shared_ptr<ISession>& session);

    // Names and parameters are PostScript. A stream goes through the first stage first.
    struct CFilterStage {
        CEDLString name;       // "/LZWDecode"
        CEDLString parameters; // "<< >>", or nothing
    };
    // A file name by which the parameters of the next call can refer to the stream.
    CEDLString addDecompressionStream(const shared_ptr<IInputStream>& stream);
    // Of damaged data, the part before the damage is returned.
    shared_ptr<IEDLTempStoreObject> decodeStream(const shared_ptr<IInputStream>& stream,
                                                 const std::vector<CFilterStage>& filters);

    struct CJPXInfo {
        shared_ptr<IDOMColorSpace> space;
        uint8_t bitsPerComponent;
    };
    // What a JPEG 2000 image behind these filters says of itself; its alpha goes to the mask, unless that is null.
    CJPXInfo analyseJPXStream(const shared_ptr<IInputStream>& stream, const std::vector<CFilterStage>& filters,
                              int32_t sMaskInData, const shared_ptr<IOutputStream>& mask);

    explicit CDecompressionJob(const shared_ptr<ISession>& session);

private:
    void openFilters(const shared_ptr<IInputStream>& stream, const std::vector<CFilterStage>& filters);

    IEDLClassFactory* const m_factory;
    CDrunInstance m_engine;
    rip::rip_context* const m_context;
    uint32_t m_decompressionStreams = 0;
};

} // namespace DIZ
