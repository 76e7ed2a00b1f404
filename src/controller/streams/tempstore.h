// The temporary store: scratch space for large data, kept in memory up to a budget and then in one file that disappears
// with the process. Components get it from their session and work with the streams that it hands out.
#pragma once

#include "controller/streams/edlstream.h"

namespace DIZ {

// An object is a growing sequence of bytes. It lives as long as somebody holds it or a stream over it. Its streams
// start at position 0. Several may be used at once, each by one thread.
class IEDLTempStoreObject : public IRCObject {
public:
    virtual shared_ptr<IRAOutputStream> createWriter() = 0;
    // A buffered reader is fast for small reads, but may miss bytes that are written after it has buffered their place.
    virtual shared_ptr<IRAInputStream> createReader(bool buffered) = 0;
    // Reading and writing share one position.
    virtual shared_ptr<IRAInputOutputStream> createReaderWriter() = 0;
    // Frees the memory of bytes that won't be needed for a long time, as far as the file has room for them.
    virtual void moveToDisk() = 0;
};

// Any thread may use the store.
class IEDLTempStore : public virtual IEDLObject {
public:
    struct Data : CClassParams {
        CEDLString tempDirectory;
        IEDLClassFactory* factory = nullptr; // The factory is required. The store doesn't own it.
        uint64_t memoryLimit = 262'144'000;
        uint32_t blockSize = 4096;
        uint64_t diskLimit = 10'737'418'240;
    };

    // Returns null when the limits are invalid or no file can be made in the directory.
    static shared_ptr<IEDLTempStore> create(const Data& data);

    virtual shared_ptr<IEDLTempStoreObject> createTempObject() = 0;
    // These copy the whole stream. A full store throws errWrite.
    virtual shared_ptr<IEDLTempStoreObject> createTempObjectFromStream(const shared_ptr<IInputStream>& stream) = 0;
    virtual shared_ptr<IRAInputStream> createReaderFromStream(const shared_ptr<IInputStream>& stream) = 0;
    virtual void createReaderAndWriter(shared_ptr<IRAInputStream>& reader, shared_ptr<IRAOutputStream>& writer) = 0;
    virtual shared_ptr<IRAInputOutputStream> createReaderWriter() = 0;

    // Tells how many more bytes the file can take, by the disk budget and the free disk space.
    virtual uint64_t getDiskRoom() = 0;
    // Tells whether a write has failed because the disk budget or the disk itself was used up.
    virtual bool diskLimitExceeded() = 0;
    virtual void clearDiskLimitExceeded() = 0;
    // Counts such writes. Readers take missing data for damage, so work during which the count has grown can't be
    // trusted.
    virtual uint64_t countRefusedWrites() = 0;
    // Throws an error that names the folder if the count is not `known` any more.
    virtual void requireNoRefusalsSince(uint64_t known) = 0;
};

} // namespace DIZ
