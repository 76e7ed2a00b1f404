// A decompression job lends the engine's decode filters to the SDK.
#pragma once

#include "drun/druninstance.h"

namespace DIZ {

class IDOMColorSpace;

class CDecompressionJob : public IRCObject {
public:
    static shared_ptr<CDecompressionJob> beginDecompressionJob(const shared_ptr<ISession>& session);

    // Both texts are PostScript. A stream goes through the stages in their order.
    struct CFilterStage {
        CEDLString name;       // An example is "/LZWDecode".
        CEDLString parameters; // This is a dictionary, or empty for a filter that takes none.
    };
    // Returns a file name by which the filter parameters of the next call can refer to the stream.
    CEDLString addDecompressionStream(const shared_ptr<IInputStream>& stream);
    struct CDecodedStream {
        shared_ptr<IEDLTempStoreObject> data;
        // The filters' work beyond that of passing on the data, in units of platform/workbudget.h.
        uint64_t work = 0;
    };
    // Of damaged data, the part before the damage is returned. Data that go on long after the bytes needed are cut off,
    // as a small file may unpack to any size. errTooMuchWork is thrown where even the bytes needed would fill the disk.
    CDecodedStream decodeStream(const shared_ptr<IInputStream>& stream, const std::vector<CFilterStage>& filters,
                                uint64_t bytesNeeded);

    struct CJPXInfo {
        shared_ptr<IDOMColorSpace> space;
        uint8_t bitsPerComponent, bitsInData; // as decoded, and before
        int32_t width, height;
        bool hasMask = false; // The mask that was asked for has been written.
    };
    // Reads the colour space, depth and size of the JPEG 2000 image that the filters give. The space is null when the
    // parameters of the image's own filter have one. Its alpha channel, if there is one, is written to the mask,
    // unless that is null.
    CJPXInfo analyseJPXStream(const shared_ptr<IInputStream>& stream, const std::vector<CFilterStage>& filters,
                              const CEDLString& parameters, int32_t sMaskInData, const shared_ptr<IOutputStream>& mask);

    explicit CDecompressionJob(const shared_ptr<ISession>& session);

private:
    void openFilters(const shared_ptr<IInputStream>& stream, const std::vector<CFilterStage>& filters);
    uint64_t countExplainedBytes(const shared_ptr<IInputStream>& stream, uint64_t bytesNeeded) const;

    IEDLClassFactory* const m_factory;
    CDrunInstance m_engine;
    rip::rip_context* const m_context;
    uint32_t m_decompressionStreams = 0;
};

} // namespace DIZ
