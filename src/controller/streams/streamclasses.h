// The parameter records of the streams that the class factory makes. The create functions of IInputStream and
// IOutputStream fill these records. Other callers write:
//     CCompositeStreamParams params;
//     auto stream = makeStream<CCompositeStream>(factory, params);
#pragma once

#include "controller/edlclassfactory.h"
#include "controller/edlerror.h"
#include "controller/streams/edlstream.h"

namespace DIZ {

class CMemoryStreamData;
class CSharedStreamArbitrator;

// A notification is told at which position a read began and how many bytes it brought.
using ReadNotification = void (*)(void* context, int64_t position, int32_t bytesRead);

// Each record has the ID of its class and the function that makes it.
using CreateSignature = shared_ptr<IEDLObject>(CClassParams* params, IEDLClassFactory* factory);

// Returns null when the factory doesn't know the class.
template<class T, class Params> shared_ptr<T> makeStream(IEDLClassFactory* factory, Params& params) {
    return createInstance<T>(factory, Params::classID, &params);
}

// ---- Streams over the host's callbacks
struct CUserStreamReadParams : CClassParams {
    static constexpr CClassID classID{0xd55cc022, 0xa6844749, 0x9414d265, 0xeeab7cea};
    static CreateSignature create;
    ReadCallback callback = nullptr;
    void* context = nullptr;
};

struct CRAUserStreamReadParams : CClassParams {
    static constexpr CClassID classID{0x9895ebeb, 0xe2654b86, 0xa527a102, 0x3c3d36cd};
    static CreateSignature create;
    ReadAtCallback callback = nullptr;
    void* context = nullptr;
    int64_t length = 0;
};

struct CUserStreamWriteParams : CClassParams {
    static constexpr CClassID classID{0x789aee52, 0xd0384136, 0x8b4584b0, 0x942e55ca};
    static CreateSignature create;
    WriteCallback callback = nullptr;
    void* context = nullptr;
};

// ---- Streams over memory
struct CInputMemoryParams : CClassParams {
    static constexpr CClassID classID{0x26cac8f2, 0x726a432c, 0xb8399237, 0xea12d95f};
    static CreateSignature create;
    const void* data = nullptr;
    int64_t size = 0;
    bool copy = false;
    bool takeOwnership = false; // The stream frees the data with std::free. This applies only without copy.
};

// Returns a stream with a copy of the bytes. Unlike IInputStream::createFromMemory, it also takes none at all.
shared_ptr<IRAInputStream> createBytesStream(IEDLClassFactory* factory, std::string_view bytes);

// This record makes an IRAInputOutputStream that grows. It starts empty, or shares the data of another such stream.
struct CIORAMemoryStreamClassParams : CClassParams {
    static constexpr CClassID classID{0x6b78695c, 0x982b11dc, 0x83140800, 0x200c9a66};
    static CreateSignature create;
    CIORAMemoryStreamClassParams();
    ~CIORAMemoryStreamClassParams() override;
    shared_ptr<CMemoryStreamData> data;
};

// ---- Views of other streams
struct CPushbackInputStreamParams : CClassParams {
    static constexpr CClassID classID{0x50bd059d, 0xc1cf418b, 0x9a44660b, 0xa3006e36};
    static CreateSignature create;
    shared_ptr<IInputStream> source;
    bool cloneSource = false;
};

struct CSubfileInputStreamParams : CClassParams {
    static constexpr CClassID classID{0x456acdf3, 0x1a114169, 0xbca7fd31, 0x035f3dad};
    static CreateSignature create;
    shared_ptr<IInputStream> source;
    int64_t offset = 0;
    int64_t length = 0;
};

struct CPDFSubfileStreamParams : CClassParams {
    static constexpr CClassID classID{0x03b067f5, 0x96524c90, 0xa56e16bb, 0xae72e722};
    static CreateSignature create;
    shared_ptr<IRAInputStream> source;
    int64_t start = -1;
    int64_t length = -1;
    bool lengthTrusted = false; // The length isn't checked against the place of "endstream".
};

struct CSharedStreamClassParams : CClassParams {
    static constexpr CClassID classID{0xe88a727d, 0xe53140da, 0x9bbff26d, 0x79a42d81};
    static CreateSignature create;
    CSharedStreamClassParams();
    ~CSharedStreamClassParams() override;
    shared_ptr<CSharedStreamArbitrator> arbitrator;
};

// This record makes an empty CCompositeStream (compositestream.h).
struct CCompositeStreamParams : CClassParams {
    static constexpr CClassID classID{0x9af0b95d, 0x4434306c, 0xa8a8c083, 0x16be12c8};
    static CreateSignature create;
};

// ---- Decoders and encoders
struct CFlateInputStreamParams : CClassParams {
    static constexpr CClassID classID{0x1a29967e, 0xa4a84431, 0xad563b4e, 0xd6c5a30b};
    static CreateSignature create;
    shared_ptr<IInputStream> source;
    int64_t startOffset = 0; // This many bytes of the source precede the deflate data.
    bool raw = true;         // Raw data has neither zlib's header nor its checksum.
    bool ignoreChecksum = false;
};

// This record makes a CZipOutputStream (zipoutputstream.h).
struct CZipOutputStreamParams : CClassParams {
    static constexpr CClassID classID{0x68628ea5, 0xd3364b49, 0x88ee4615, 0x40193e66};
    static CreateSignature create;
    shared_ptr<IOutputStream> target;
    bool compress = true; // Otherwise the bytes pass unchanged.
    int32_t level = 1;
    bool raw = true;
};

struct CLz4InputStreamParams : CClassParams {
    static constexpr CClassID classID{0x475ed31a, 0x44c24a3c, 0xb62d77e2, 0x76125f46};
    static CreateSignature create;
    shared_ptr<IInputStream> source;
};

struct CLz4OutputStreamParams : CClassParams {
    static constexpr CClassID classID{0xfbeb3f95, 0x637e4a8f, 0x9bb0cc0a, 0xea396e02};
    static CreateSignature create;
    shared_ptr<IOutputStream> target;
    bool ownsTarget = false; // The target is opened and closed with the stream.
};

struct CPredictInputStreamParams : CClassParams {
    static constexpr CClassID classID{0x095b22d9, 0x0fbe4d59, 0x99de212c, 0xcfae9192};
    static CreateSignature create;
    shared_ptr<IInputStream> source;
    int32_t columns = 1;
    uint8_t predictor = 0; // It is 2 for the TIFF predictor, or 10 to 15 for those of PNG.
    uint8_t colors = 1;
    uint8_t bitsPerComponent = 8;
    bool ignoreUnknownFilters = false; // A row of PNG whose filter doesn't exist is taken as it is.
};

// This stream encrypts the private part of a Type 1 font and writes it as lines of hexadecimal digits.
struct CEExecOutputStreamParams : CClassParams {
    static constexpr CClassID classID{0xa9cb791e, 0x3bdc4efe, 0xb038c71f, 0x73b43302};
    static CreateSignature create;
    shared_ptr<IOutputStream> target;
};

// ---- Filters of print jobs

// This stream delivers one job: it ends at the first Universal Exit Language sequence. That is taken from the source,
// but nothing behind it.
struct CUelInputStreamParams : CClassParams {
    static constexpr CClassID classID{0x6d8f5e86, 0xe4194dc8, 0x953df1f4, 0xf12cfa88};
    static CreateSignature create;
    shared_ptr<IInputStream> source;
};

// This stream undoes the quoting of the Tagged Binary Communications Protocol, by which binary data passes a serial or
// parallel line. With openSource, the source is opened and closed with the stream. Otherwise it is open already and is
// read from where it stands.
struct CTbcpInputStreamParams : CClassParams {
    static constexpr CClassID classID{0x9b9831b7, 0xa0554d80, 0x8a1a9154, 0x6659025f};
    static CreateSignature create;
    shared_ptr<IInputStream> source;
    bool openSource = false;
};

// This stream delivers the PostScript of an EPS file without the preview pictures for DOS and Windows programs.
struct CEpsPreviewInputStreamParams : CClassParams {
    static constexpr CClassID classID{0x533b972e, 0x1b7d4620, 0xbf9956e3, 0x4270701c};
    static CreateSignature create;
    shared_ptr<IInputStream> source;
    bool openSource = false;
};

// Returns the rows with which a factory registers all of these classes.
std::span<const CClassRow> streamClasses();

} // namespace DIZ
