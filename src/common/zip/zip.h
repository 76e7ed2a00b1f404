// IZip: a ZIP archive that is read by its central directory, written, or both.
#pragma once

#include "controller/losses.h"
#include "controller/streams/streamclasses.h"

#include <exception>
#include <optional>

namespace DIZ {

class ISession;

// This is reported where an archive's end is missing, with its directory.
inline constexpr CLossKind lossZipCutOff{"The file is damaged; it was repaired, but parts of it may be missing",
                                         nullptr};

struct ZipPart {
    shared_ptr<IInputStream> stream;
    uint64_t size = 0;       // The directory declares this size.
    uint64_t storedSize = 0; // The part takes so many bytes in the archive.
};

// A wrong checksum is reported when a part has been read from start to end. This does so on behalf of decoders, which
// leap about in what they read. The stream must be closed.
void checkZipPart(IInputStream& part);

// Names are UTF-8 and match without regard to ASCII case or a leading "/". A part is one entry, or the entries
// "name/[0].piece" to "name/[n].last.piece". One thread at a time may call an archive; the streams that it hands out
// are closed, independent of each other and of the archive, and can be cloned.
class IZip : public IRCObject {
public:
    // Makes an empty archive. The output must be open; commit closes it.
    static shared_ptr<IZip> create(const shared_ptr<ISession>& session, const shared_ptr<IOutputStream>& output);
    // Reads an archive's directory, or throws errInvalidZip. Without an output the archive is read-only. With one,
    // which must continue the bytes of the source, it is incremental.
    static shared_ptr<IZip> open(const shared_ptr<ISession>& session, const shared_ptr<IRAInputStream>& source,
                                 const shared_ptr<IOutputStream>& output = nullptr);
    // Also reads an archive that has lost its directory, as a download does that was cut off. The headers in front of
    // the entries then tell what is there. The last entry may lack its end, and a part its last pieces. The loss is
    // reported, and `damage` gets the error that open throws. Throws errInvalidZip if there is no entry.
    static shared_ptr<IZip> openOrRepair(const shared_ptr<ISession>& session, const shared_ptr<IRAInputStream>& source,
                                         std::exception_ptr* damage = nullptr);

    // An incremental archive stays open after a commit. If its output can't seek, it writes each entry as soon as it is
    // added, and then has no stream for it any more (errZipWriteOnly).
    virtual void setIncremental(bool on) = 0;

    // These throw errZipEntryNotFound for an absent name, and errInvalidZip for an entry that is encrypted, packed by
    // an unknown method or not within the file. A stored entry's stream is an IRAInputStream.
    virtual shared_ptr<IInputStream> getEntryStream(const CEDLString& name) = 0;
    // Returns the bytes as they are stored, so that addRawEntry can copy them without compressing them again.
    virtual shared_ptr<IInputStream> getRawEntryStream(const CEDLString& name, bool& compressed, int64_t& storedSize,
                                                       int64_t& uncompressedSize, uint32_t& crc) = 0;

    // A part that lacks one of its pieces doesn't exist. Then this returns nothing.
    virtual std::optional<ZipPart> openPart(const CEDLString& name) = 0;
    shared_ptr<IInputStream> getPartStream(const CEDLString& name);
    virtual bool partExists(const CEDLString& name, uint32_t& pieceCount) = 0;
    bool partExists(const CEDLString& name) {
        uint32_t pieceCount = 0;
        return partExists(name, pieceCount);
    }
    // Returns the entries that hold a part, in the order of its bytes. There are none if it doesn't exist.
    virtual CEDLVector<CEDLString> getPartEntryNames(const CEDLString& name) = 0;
    // Returns the names in the order of the directory, without a leading "/".
    virtual CEDLVector<CEDLString> getEntryNames() = 0;

    // The streams handed out from now on report each read, with its position in the entry or part.
    virtual void setReadNotification(ReadNotification notification, void* context) = 0;

    // An entry of the same name is replaced. Unless it is copied or compressed first, the stream's bytes must stay
    // readable until the entry is written.
    virtual void addStream(const CEDLString& name, const shared_ptr<IInputStream>& stream, bool copyFirst,
                           bool compress) = 0;
    virtual void addRawEntry(const CEDLString& name, const shared_ptr<IInputStream>& stream, bool copyFirst,
                             bool compressed, int64_t uncompressedSize, uint32_t crc) = 0;
    virtual void replacePart(const CEDLString& name, const shared_ptr<IInputStream>& stream, bool copyFirst,
                             bool compress) = 0;
    virtual void removeEntry(const CEDLString& name) = 0;
    virtual void removePart(const CEDLString& name) = 0;

    // Gives the directory and the end records their 64-bit forms even if they don't need them.
    virtual void forceZip64() = 0;
    // Writes the pending entries of an archive that isn't incremental, and frees their content: it can't be read any
    // more. Once they are many, they are forgotten but for the directory, and can't be replaced or removed either.
    virtual void writePending() = 0;
    // Writes the pending entries and the directory; does nothing when nothing was added or removed.
    virtual void commit() = 0;
};

} // namespace DIZ
