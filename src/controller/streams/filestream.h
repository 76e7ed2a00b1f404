// The parameter records of file streams. IInputStream::createFromFile and IOutputStream::createToFile fill them.
#pragma once

#include "controller/losses.h"
#include "controller/streams/streamclasses.h"

namespace DIZ {

// This record makes an IRAInputStream.
struct CFileStreamParams : CClassParams {
    static constexpr CClassID classID{0x089ad895, 0x48f1685b, 0x8dab9c1a, 0xe8e3b18b};
    static CreateSignature create;
    CEDLString path;
    bool append = false; // Only output streams read this.
};

// This record makes an IRAInputStream that reports every read.
struct CFileStreamWithCallbackParams : CFileStreamParams {
    static constexpr CClassID classID{0x7fb63540, 0xc0684d87, 0xb513f53a, 0x4925cf1c};
    static CreateSignature create;
    ReadNotification callback = nullptr;
    void* context = nullptr;
};

// This record makes an IRAOutputStream.
struct COutputFileStreamParams : CFileStreamParams {
    static constexpr CClassID classID{0x50a914fc, 0xe81446b9, 0x8e420d48, 0x09454eff};
    static CreateSignature create;
};

// All streams of a file share this record of how reading goes. It may be kept when they have gone.
class IFileReadState : public IRCObject {
public:
    virtual void throwIfReadFailed() const = 0;
    // Tells whether the file has another size or time than when it was first opened. Somebody may still be writing it.
    virtual bool hasChanged() const { return false; }
};

// Streams over a file implement this, and those that read another stream answer for that one.
class IFileReader {
public:
    virtual shared_ptr<IFileReadState> getFileReadState() const = 0;

protected:
    ~IFileReader() = default;
};

// Returns null for a stream that isn't over a file.
shared_ptr<IFileReadState> getReadState(const shared_ptr<IInputStream>& stream);
// Throws errRead if a stream has failed to read the file, since documents take what is missing then for damage. Null
// passes.
void throwIfReadFailed(const shared_ptr<IFileReadState>& state);
// Whoever has read a document to its end reports this if the file has changed meanwhile.
inline constexpr CLossKind lossOfChange{
    "The file was changed while it was read, so pages may be missing or damaged; try again when it is complete",
    nullptr};

} // namespace DIZ
