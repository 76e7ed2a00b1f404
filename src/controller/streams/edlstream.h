// The stream interfaces. Any reader takes any source, any writer any sink; decoders and encoders wrap other streams.
// Counts are signed 32-bit with -1 for failure; positions and lengths signed 64-bit with -1 for "unknown" or "closed".
// A stream is made closed, has no lock, and starts again from its beginning when it is closed and opened.
#pragma once

#include "controller/edlobject.h"
#include "controller/text/edlstring.h"
#include "controller/values/edlvector.h"

namespace DIZ {

class CEDLBuffer;
class IInputPushbackStream;
class IRAInputStream;
class IRAOutputStream;

// The host's callbacks return 0 for success. This one stores how many bytes it delivered, and sets atEnd to a value
// other than 0 when no more will follow.
using ReadCallback = int32_t (*)(void* context, void* buffer, uint32_t count, uint32_t* bytesRead, int32_t* atEnd);
// This callback delivers exactly count bytes.
using ReadAtCallback = int32_t (*)(void* context, void* buffer, int64_t position, uint32_t count);
// This callback takes all count bytes.
using WriteCallback = int32_t (*)(void* context, const void* buffer, uint32_t count);

class IEDLStream : public virtual IDOMHashable {
public:
    virtual bool isOpen() = 0;
    virtual void open() = 0; // It throws when it fails.
    virtual void close() = 0;
    virtual int64_t tell() = 0;

    // Tells whether it gives or takes bytes. Growing streams in memory say from the start that they are open, but have
    // to be opened, too.
    virtual bool isReady() { return isOpen(); }
    void openUnlessReady() {
        if (!isReady())
            open();
    }
    // Opens the stream and returns false instead of throwing. Fatal errors (see isFatal) are still thrown.
    bool tryOpen();
};

// Random-access streams have this interface as well.
class IRAStream {
public:
    virtual ~IRAStream() = default;
    virtual int64_t getLength() = 0;
    virtual bool seek(int64_t position) = 0;
    void seekOrThrow(int64_t position);
};

class IPushbackStream {
public:
    virtual ~IPushbackStream() = default;
    virtual bool pushBack(const void* bytes, int32_t count) = 0;
    virtual bool pushBackByte(uint8_t byte) = 0;
};

class IInputStream : public virtual IEDLStream {
public:
    // Reads one byte. When none is left the result is 0, though some classes give 255 and others throw errIO.
    virtual uint8_t getByte();
    // Reads up to count bytes and returns their number: 0 at the end, and -1 for a failure.
    virtual int32_t read(void* buffer, int32_t count) = 0;
    virtual bool isAtEnd() = 0;
    // Returns the number of bytes that were skipped.
    virtual int64_t skip(int64_t count);
    // These give the name of the file behind the stream, as it was passed or as an absolute path. They return false
    // when there is no file.
    virtual bool getFileName(CEDLString& name);
    virtual bool getFullFileName(CEDLString& path);

    // Returns whether all count bytes were read.
    bool completeRead(void* buffer, int32_t count);
    void completeReadOrThrow(void* buffer, int32_t count);

    // Hashes all bytes from the first to the last. The stream returns to where it was.
    bool hash(uint64_t& state) override;

    // Reads until the buffer is full or the stream ends, and returns the number of bytes, or 0 when a read fails.
    static uint32_t readFully(const shared_ptr<IInputStream>& stream, void* buffer, uint32_t count);
    // These open the stream, read all of it and close it.
    static bool readAllToString(const shared_ptr<IInputStream>& stream, CEDLString& text, int64_t skipCount = 0);
    static bool readAllToBuffer(const shared_ptr<IInputStream>& stream, CEDLBuffer& buffer, int64_t skipCount = 0);
    // These copy a whole stream and return the number of bytes. copyTo opens and closes both streams, copyToOpen only
    // the input.
    static int64_t copyTo(const shared_ptr<IInputStream>& input, const shared_ptr<class IOutputStream>& output);
    static int64_t copyToOpen(const shared_ptr<IInputStream>& input, const shared_ptr<class IOutputStream>& output);

    // These create streams over files, callbacks and memory. Like all create functions here, they throw when they fail.
    static shared_ptr<IRAInputStream> createFromFile(IEDLClassFactory* factory, const CEDLString& path);
    static shared_ptr<IRAInputStream> createFromFile(IEDLClassFactory* factory, const CEDLWString& path);
    static shared_ptr<IInputStream> createFromCallback(IEDLClassFactory* factory, ReadCallback read, void* context);
    // With copy, the stream keeps its own copy of the bytes. With takeOwnership, it frees the data with std::free.
    static shared_ptr<IRAInputStream> createFromMemory(IEDLClassFactory* factory, const void* data, int64_t size,
                                                       bool copy, bool takeOwnership);

    // These create views of other streams.
    static shared_ptr<IRAInputStream> createSharedFromFile(IEDLClassFactory* factory, const CEDLString& path);
    static shared_ptr<IRAInputStream> createShared(IEDLClassFactory* factory, const shared_ptr<IRAInputStream>& source);
    static shared_ptr<IInputStream> createComposite(IEDLClassFactory* factory,
                                                    const CEDLVector<shared_ptr<IInputStream>>& parts);
    static shared_ptr<IInputPushbackStream> createPushback(IEDLClassFactory* factory,
                                                           const shared_ptr<IInputStream>& source, bool cloneSource);
    static shared_ptr<IInputStream> createSubfile(IEDLClassFactory* factory, const shared_ptr<IInputStream>& source,
                                                  int64_t offset, int64_t length);
    // Returns the stream itself when it is random-access, and otherwise a copy in the session's temporary store. The
    // factory must be the SDK's root object, which is also a session.
    static shared_ptr<IRAInputStream> createRandomAccess(IEDLClassFactory* factory,
                                                         const shared_ptr<IInputStream>& source);

    // These create decoders.
    static shared_ptr<IInputStream> createFlateDecoder(IEDLClassFactory* factory,
                                                       const shared_ptr<IInputStream>& source, bool raw);
    static shared_ptr<IInputStream> createLz4Decoder(IEDLClassFactory* factory, const shared_ptr<IInputStream>& source);
    static shared_ptr<IInputStream> createPredictor(IEDLClassFactory* factory, const shared_ptr<IInputStream>& source,
                                                    uint8_t predictor, uint8_t colors, uint8_t bitsPerComponent,
                                                    int32_t columns);
    static shared_ptr<IInputStream> createTbcpDecoder(IEDLClassFactory* factory, const shared_ptr<IInputStream>& source,
                                                      bool openSource);
    static shared_ptr<IInputStream> createEpsPreviewStream(IEDLClassFactory* factory,
                                                           const shared_ptr<IInputStream>& source, bool openSource);
    static shared_ptr<IInputStream> createUelFilter(IEDLClassFactory* factory, const shared_ptr<IInputStream>& source);
};

class IOutputStream : public virtual IEDLStream {
public:
    // Returns the number of bytes that were accepted, or -1.
    virtual int32_t write(const void* buffer, int32_t count) = 0;
    virtual bool flush() = 0;

    int32_t writeString(const char* text);

    // Returns whether all count bytes were accepted.
    bool completeWrite(const void* buffer, int32_t count);
    void completeWriteOrThrow(const void* buffer, int32_t count);
    bool completeWriteString(std::string_view text);
    void completeWriteStringOrThrow(std::string_view text);

    // Formats as printf does in the C locale. Returns the length of the text, or -1.
    [[gnu::format(printf, 2, 3)]] int32_t writeFormatted(const char* format, ...);
    [[gnu::format(printf, 2, 3)]] void writeFormattedOrThrow(const char* format, ...);

    static shared_ptr<IRAOutputStream> createToFile(IEDLClassFactory* factory, const CEDLString& path, bool append);
    static shared_ptr<IRAOutputStream> createToFile(IEDLClassFactory* factory, const CEDLWString& path, bool append);
    static shared_ptr<IOutputStream> createFromCallback(IEDLClassFactory* factory, WriteCallback write, void* context);

    // These create encoders. Compression levels run from 1 to 9.
    static shared_ptr<IOutputStream> createZipEncoder(IEDLClassFactory* factory,
                                                      const shared_ptr<IOutputStream>& target, int32_t level, bool raw);
    static shared_ptr<IOutputStream> createLz4Encoder(IEDLClassFactory* factory,
                                                      const shared_ptr<IOutputStream>& target, bool ownsTarget);
};

class IRAInputStream : public virtual IInputStream, public virtual IRAStream {
public:
    // Creates a stream over the data of a PDF stream object, which ends before "endstream".
    static shared_ptr<IRAInputStream> createPDFSubfile(IEDLClassFactory* factory,
                                                       const shared_ptr<IRAInputStream>& source, int64_t start,
                                                       int64_t length);
};

class IRAOutputStream : public virtual IOutputStream, public virtual IRAStream {};
class IRAInputOutputStream : public virtual IRAInputStream, public virtual IRAOutputStream {};
class IInputPushbackStream : public virtual IInputStream, public virtual IPushbackStream {};
class IRAInputPushbackStream : public virtual IRAInputStream, public virtual IInputPushbackStream {};

// These make an independent, closed reader of the same data. Where there can be none, the first returns null and the
// others throw errUndefined.
shared_ptr<IInputStream> cloneInputStream(const shared_ptr<IInputStream>& source, IEDLClassFactory* factory);
shared_ptr<IInputStream> cloneInputStreamOrThrow(const shared_ptr<IInputStream>& source, IEDLClassFactory* factory);
shared_ptr<IRAInputStream> cloneRAInputStream(const shared_ptr<IRAInputStream>& source, IEDLClassFactory* factory);

// Returns how many bytes the stream has, or 0 if only reading it would tell.
uint64_t findLength(const shared_ptr<IInputStream>& source, IEDLClassFactory* factory);

} // namespace DIZ
