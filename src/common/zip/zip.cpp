// Opening an archive and reading its entries and parts.
#include "common/zip/zipimpl.h"

#include "common/zip/zipmember.h"

#include "controller/streams/compositestream.h"
#include "controller/hostservices.h"
#include "controller/streams/sourcestream.h"

#include <unordered_set>

namespace DIZ {

namespace {

// An open view of the archive's file. Whatever lies outside the file, or can't be read, is errInvalidZip.
class ArchiveFile {
public:
    // A file that can't be opened gives errIO, not errInvalidZip. openOrRepair relies on the
    // difference and passes such an error on instead of searching for entries.
    ArchiveFile(const shared_ptr<IRAInputStream>& source, IEDLClassFactory* factory)
        : m_stream(cloneRAInputStream(source, factory)) {
        if (!m_stream->tryOpen()) {
            CEDLString name;
            m_stream->getFileName(name);
            dizDebugMessagef("DIZ::CZip::readDirectory", "zip reader: failed to open %s stream!",
                             name.empty() ? "Unknown" : name.c_str());
            throwError(errIO, name);
        }
        // A negative length counts as 0, as the conversion to unsigned would turn it into a huge
        // one. findEndRecord then refuses the file.
        m_length = uint64_t(std::max<int64_t>(m_stream->getLength(), 0));
    }
    ~ArchiveFile() { closeQuietly(*m_stream); }

    uint64_t length() const { return m_length; }
    // The count is compared with what is left behind the offset, because offset + count could wrap
    // around when a damaged header states a huge number.
    bool holds(uint64_t offset, uint64_t count) const { return offset <= m_length && count <= m_length - offset; }
    // Serves the bytes from the window if they all lie in it, and otherwise loads a new window
    // that begins at the offset. A count above 4096 gets a window of its own size, and near the
    // end of the file the window is cut short.
    CEDLString read(uint64_t offset, int32_t count) {
        if (!holds(offset, uint64_t(count)))
            throwError(errInvalidZip);
        if (offset < m_start || offset + uint64_t(count) > m_start + m_window.size()) {
            // Most records are small and follow each other.
            constexpr uint64_t windowSize = 4096;
            m_window.resize(std::min(std::max(windowSize, uint64_t(count)), m_length - offset));
            m_start = offset;
            if (!m_stream->seek(int64_t(offset)) ||
                !m_stream->completeRead(m_window.data(), int32_t(m_window.size()))) {
                // The window already has its new start and size but not the bytes. Without this, a
                // later read of the same place would return them as if they had been loaded.
                m_window.clear();
                throwError(errInvalidZip);
            }
        }
        return m_window.substr(offset - m_start, size_t(count));
    }

private:
    shared_ptr<IRAInputStream> m_stream;
    uint64_t m_length = 0;
    CEDLString m_window; // the bytes from m_start on
    uint64_t m_start = 0;
};

// The short end record fills this first. If there is a 64-bit record, its values replace both
// numbers.
struct DirectoryPlace {
    uint64_t offset = 0;
    uint64_t entryCount = 0;
    bool zip64 = false;
};

[[noreturn]] void refuseArchive() { throwExplained(errInvalidZip, "DIZ::CZip::readDirectory", "zip reader: bad zip!"); }

// The last signature in the file that has room for its record. Anything may follow it.
uint64_t findEndRecord(ArchiveFile& file) {
    constexpr uint64_t windowSize = 16384;
    constexpr std::string_view signature = "PK\5\6";
    if (file.length() < zipEndRecordSize)
        refuseArchive();
    // This is the end of the last signature that still leaves room for a whole record. With the
    // standard 22-byte record and a file of 1000 bytes, that signature starts at 978 and the first
    // window ends at 982.
    uint64_t end = file.length() - zipEndRecordSize + signature.size();
    for (;;) {
        // The windows go backwards through the whole file if need be, so the comment behind the
        // record may have any length. The minimum keeps the start from falling below 0.
        const uint64_t start = end - std::min(end, windowSize);
        const size_t found = file.read(start, int32_t(end - start)).rfind(signature);
        if (found != CEDLString::npos)
            return start + found;
        if (start == 0)
            refuseArchive();
        // The next window overlaps this one by three bytes, so that a signature across the border
        // is found. If this window started at 20000, the next one ends at 20003 and can still hold
        // a signature that starts at 19999.
        end = start + signature.size() - 1;
    }
}

// Leaves the place as it is when no locator stands before the end record: 65,535 entries can be meant as written.
void readZip64EndRecord(ArchiveFile& file, uint64_t endRecordOffset, DirectoryPlace& place) {
    // The locator stands directly before the end record. If there is no room for it, the short
    // values stay in force.
    if (endRecordOffset < zip64LocatorSize)
        return;
    const CEDLString locatorBytes = file.read(endRecordOffset - zip64LocatorSize, zip64LocatorSize);
    ZipFieldReader locator(locatorBytes);
    if (locator.u32() != zip64Locator)
        return;
    locator.take(4); // the disk
    // The offset comes from the file and may be anything; read refuses one that lies outside.
    const CEDLString recordBytes = file.read(locator.u64(), zip64EndRecordSize);
    ZipFieldReader record(recordBytes);
    if (record.u32() != zip64EndRecord)
        refuseArchive();
    record.take(28); // its size, versions, disks and the entries on this disk
    place.entryCount = record.u64();
    record.take(8); // the size of the directory
    place.offset = record.u64();
    place.zip64 = true;
}

// Finds where the central directory starts and how many entries it claims to have. The count is a
// hint for readDirectory and no limit.
DirectoryPlace findDirectory(ArchiveFile& file) {
    const uint64_t endRecordOffset = findEndRecord(file);
    const CEDLString bytes = file.read(endRecordOffset, zipEndRecordSize);
    ZipFieldReader record(bytes);
    record.take(4);
    const uint16_t disk = record.u16();
    const uint16_t directoryDisk = record.u16();
    record.take(2); // the entries on this disk
    DirectoryPlace place;
    place.entryCount = record.u16();
    const uint32_t directorySize = record.u32();
    place.offset = record.u32();
    // One field at its highest value is enough to look for the 64-bit record, since a writer may
    // need it for the count, the size or the offset alone.
    if (place.entryCount == zip64CountMarker || directorySize == zip64Marker || place.offset == zip64Marker)
        readZip64EndRecord(file, endRecordOffset, place);
    // An archive that is split over several disks is refused. With a 64-bit record the short disk
    // numbers may be mere markers, so they aren't checked then.
    if (!place.zip64 && (disk != 0 || directoryDisk != 0))
        refuseArchive();
    return place;
}

// Tells by its signature whether a record stands behind the last central header. What is neither a header nor an end
// record is damage where more entries are expected, and may follow the last one otherwise.
bool endsDirectory(std::string_view signature, bool expectsMore) {
    const bool isEndRecord = signature == "PK\5\6" || signature == "PK\6\6";
    // A central header goes on being read even when the count is used up: a directory of 65,537
    // entries whose count wrapped around to 1 is read in full. An unknown signature before that
    // point isn't an end, so readCentralHeader gets it and refuses the archive.
    return isEndRecord || (!expectsMore && signature != "PK\1\2");
}

// The pieces of a part have the same hash as the part itself.
uint64_t hashOfPart(std::string_view key) {
    // The key "a.xml/[0].piece" gives the hash of "a.xml". One search in the sorted headers thus
    // finds a part whether it is whole or in pieces.
    const std::optional<ZipPiece> piece = parseZipPiece(key);
    return std::hash<std::string_view>()(piece ? piece->partKey : key);
}

// Reads the central header at the offset and moves past it. Gives nothing for a folder or a volume label.
std::optional<ZipEntryInfo> readCentralHeader(ArchiveFile& file, uint64_t& offset) {
    // The attributes have their DOS meaning only if the entry was made on one of these hosts. The
    // host is the upper byte of the first version field.
    constexpr uint8_t msDosHost = 0, ntfsHost = 11;
    constexpr uint32_t folderOrLabel = 0x18;

    const CEDLString bytes = file.read(offset, zipCentralHeaderSize);
    ZipFieldReader fields(bytes);
    if (fields.u32() != zipCentralHeader)
        refuseArchive();
    const uint8_t host = uint8_t(fields.u16() >> 8);
    fields.take(2); // the version needed
    ZipEntryInfo entry;
    readZipEntryFields(fields, entry);
    const uint16_t nameLength = fields.u16();
    const uint16_t extraLength = fields.u16();
    const uint16_t commentLength = fields.u16();
    fields.take(4); // the disk and the internal attributes
    const uint32_t attributes = fields.u32();
    entry.headerOffset = fields.u32();

    // Both lengths have 16 bits, so their sum is at most 131,070 and fits the count of read.
    const CEDLString rest = file.read(offset + zipCentralHeaderSize, nameLength + extraLength);
    entry.name = rest.substr(0, nameLength);
    applyZip64Field(std::string_view(rest).substr(nameLength), entry);
    // This comes before the return for folders, so that the caller's loop moves on past them too.
    // The comment is skipped without being read; if it leads out of the file, the next read
    // throws.
    offset += zipCentralHeaderSize + rest.size() + commentLength;
    if ((host == msDosHost || host == ntfsHost) && attributes & folderOrLabel)
        return std::nullopt;
    return entry;
}

// ----- archives without a directory

// Finds the signatures of records, in one pass through the file.
class RecordSearch {
public:
    // The window is kept apart from that of the file, because EntrySearch reads headers and
    // descriptors through the same file between two searches and replaces the window there.
    explicit RecordSearch(ArchiveFile& file) : m_file(file) {}

    // Returns the place of the first signature that doesn't lie before `from`, or the file's length.
    uint64_t find(uint64_t from) {
        constexpr uint64_t windowSize = 65536, signatureSize = 4;
        while (m_file.holds(from, signatureSize)) {
            // A window is loaded when the four bytes of a signature wouldn't fit into the present
            // one.
            if (from < m_start || from + signatureSize > m_start + m_window.size()) {
                m_start = from;
                m_window = m_file.read(from, int32_t(std::min(windowSize, m_file.length() - from)));
            }
            const size_t found = m_window.find("PK", size_t(from - m_start));
            // Without a match the search goes on at the last byte of the window, which may be the
            // "P" of a signature that continues behind it. A match too close to the end is kept as
            // the new start. Either way the next turn loads a window from there.
            from = m_start + std::min(found, m_window.size() - 1);
            if (found == m_window.npos || found + signatureSize > m_window.size()) {
                // The window reaches the end of the file, so no more bytes can complete a
                // signature. Going on would load the same bytes again without end.
                if (m_start + m_window.size() == m_file.length())
                    break;
                continue;
            }
            const char kind = m_window[found + 2];
            // The last two bytes of the signatures sought are consecutive numbers: 3 and 4 for a
            // local header, 7 and 8 for a data descriptor.
            if (kind >= 1 && kind <= 7 && m_window[found + 3] == kind + 1)
                return from;
            ++from;
        }
        return m_file.length();
    }

private:
    ArchiveFile& m_file;
    uint64_t m_start = 0;
    CEDLString m_window;
};

// Collects the entries that have a local header.
class EntrySearch {
public:
    explicit EntrySearch(ArchiveFile& file) : m_file(file), m_records(file) {}

    // Walks from record to record. A header opens an entry; a matching descriptor or the next
    // other record closes it. The result is moved out, so one object serves for one run.
    std::vector<ZipEntryInfo> run() {
        for (uint64_t at = m_records.find(0); at < m_file.length(); at = m_records.find(m_next)) {
            // This is the default for records that aren't entries. readHeader sets a place further
            // on.
            m_next = at + 1;
            const uint32_t signature = ZipFieldReader(m_file.read(at, 4)).u32();
            // A descriptor that doesn't fit the open entry doesn't end it, as the same four bytes
            // may occur by chance in its data.
            if (signature == zipDataDescriptor) {
                readDescriptor(at);
                continue;
            }
            endEntry(at);
            if (signature == zipLocalHeader && m_file.holds(at, zipLocalHeaderSize))
                readHeader(at);
        }
        // The last entry of a file that was cut off is still open here and gets the rest of the
        // file.
        endEntry(m_file.length());
        return std::move(m_entries);
    }

private:
    void readHeader(uint64_t at) {
        const ZipLocalHeader header = readZipLocalHeader(m_file.read(at, zipLocalHeaderSize));
        const uint64_t names = at + zipLocalHeaderSize;
        m_data = names + header.nameLength + header.extraLength;
        // The name or the extra field is cut off. No entry is made, and none is open, as run has
        // called endEntry before.
        if (!m_file.holds(names, m_data - names))
            return;
        ZipEntryInfo& entry = m_entries.emplace_back(header.entry);
        entry.headerOffset = at;
        entry.name = m_file.read(names, header.nameLength);
        // This is a first guess at the form of the descriptor. Both forms are tried later.
        m_isZip64 = applyZip64Field(m_file.read(names + header.nameLength, header.extraLength), entry) ||
                    header.versionNeeded == zip64Version;
        const uint64_t end = m_data + entry.storedSize;
        // A size of 0 together with the descriptor flag means that the writer didn't know the size
        // yet. Without the flag, 0 is a real size.
        const bool tellsSize = entry.storedSize > 0 || !(entry.flags & zipHasDescriptor);
        // The stated size is believed if the data fit into the file and are followed by "PK" or by
        // less than two bytes. The order matters: the sum in `end` may have wrapped around, and it
        // is used only after the size was found to fit.
        m_isInEntry = !tellsSize || !m_file.holds(m_data, entry.storedSize) ||
                      (m_file.holds(end, 2) && m_file.read(end, 2) != "PK");
        // A believed size lets the search leap over the data, so that an archive stored inside
        // isn't taken apart. With data at 35 and a size of 100 it goes on at 135.
        m_next = m_isInEntry ? m_data : end;
    }

    // Some writers choose the other form than their headers announce.
    void readDescriptor(uint64_t at) {
        for (const bool zip64 : {m_isZip64, !m_isZip64}) {
            const int32_t size = zip64 ? zip64DescriptorSize : zipDescriptorSize;
            // The distance from the start of the data is passed along to be compared with the size
            // in the descriptor. After a match the flag is false, which skips the second form.
            // While the flag is true, m_entries has an entry and `at` isn't before m_data.
            if (m_isInEntry && m_file.holds(at, uint64_t(size)))
                m_isInEntry = !readZipDescriptor(m_file.read(at, size), zip64, at - m_data, m_entries.back());
        }
    }

    // A descriptor may lack its signature. It is found only where the next record begins behind it.
    bool readUnsignedDescriptor(uint64_t at) {
        constexpr std::string_view signature = "PK\7\b";
        for (const bool zip64 : {m_isZip64, !m_isZip64}) {
            // Without its signature a descriptor is four bytes shorter. In the standard short form
            // it takes 12 bytes: if the next record begins at 1000, it starts at 988, and the data
            // must end there. The signature is put in front so that the same reader can be used.
            const uint64_t size = (zip64 ? zip64DescriptorSize : zipDescriptorSize) - signature.size();
            if (at - m_data >= size && readZipDescriptor(CEDLString(signature) + m_file.read(at - size, int32_t(size)),
                                                         zip64, at - size - m_data, m_entries.back()))
                return true;
        }
        return false;
    }

    // The data of a damaged entry end where the next record begins. If what follows is damaged, they end as stated.
    void endEntry(uint64_t at) {
        // The flag is cleared in any case, so the first record behind an entry settles its end,
        // and later ones don't touch it.
        if (!std::exchange(m_isInEntry, false) ||
            (m_entries.back().flags & zipHasDescriptor && readUnsignedDescriptor(at)))
            return;
        ZipEntryInfo& entry = m_entries.back();
        const uint64_t length = at - m_data;
        // With 140 bytes up to the next record, a stated size of 100 is kept, while one of 200 or
        // 0 is replaced by 140.
        if (entry.storedSize > 0 && entry.storedSize <= length)
            return;
        entry.storedSize = entry.size = length;
        entry.crc = std::max(entry.crc, 1U); // With 0, deflated data would be taken for empty ones.
    }

    ArchiveFile& m_file;
    RecordSearch m_records;
    std::vector<ZipEntryInfo> m_entries;
    uint64_t m_next = 0;      // The search goes on here.
    uint64_t m_data = 0;      // The data of the last entry begin here.
    bool m_isInEntry = false; // Their end is still to be found.
    bool m_isZip64 = false;   // Its sizes have 64 bits.
};

} // namespace

CZip::CZip(const shared_ptr<ISession>& session, const shared_ptr<IOutputStream>& output)
    : m_session(session), m_factory(session->getFactory()), m_output(output) {}

// With an output, entries are kept in full, as they may be replaced or removed. A read-only
// archive keeps just a hash and an offset for each one, and reads its header again when it is
// asked for.
void CZip::readDirectory(const shared_ptr<IRAInputStream>& source) {
    ArchiveFile file(source, m_factory);
    const DirectoryPlace place = findDirectory(file);
    m_source = source;
    m_zip64 = place.zip64;
    m_incremental = bool(m_output);

    // Some writers let the short count wrap around or state a wrong one, so the records themselves tell the end.
    uint64_t offset = place.offset;
    for (uint64_t count = 0; !endsDirectory(file.read(offset, 4), count < place.entryCount); ++count) {
        const uint64_t header = offset;
        std::optional<ZipEntryInfo> info = readCentralHeader(file, offset);
        if (info && m_output)
            addSourceEntry(std::move(*info));
        else if (info)
            m_headers.push_back({hashOfPart(zipKey(info->name)), header});
    }
    // findEntries does a binary search by hash, which needs this order.
    std::ranges::sort(m_headers);
}

// The entries found here go to m_entries even though there is no output, because there may be no
// central headers to read again. m_headers stays empty.
void CZip::searchEntries(const shared_ptr<IRAInputStream>& source) {
    ArchiveFile file(source, m_factory);
    m_source = source;
    m_repaired = true;
    for (ZipEntryInfo& info : EntrySearch(file).run()) {
        // An entry whose header is damaged counts as lost, as most readers can do without one.
        const bool isReadable =
            (info.method == zipStored || info.method == zipDeflated) && !(info.flags & zipEncrypted);
        if (isReadable && !info.name.ends_with('/'))
            addSourceEntry(std::move(info));
    }
    if (m_entries.empty())
        refuseArchive();
}

CZip::Entry CZip::makeSourceEntry(ZipEntryInfo info) {
    if (info.name.starts_with('/'))
        info.name.erase(0, 1);
    return {std::move(info), nullptr, true, true};
}

void CZip::addSourceEntry(ZipEntryInfo info) {
    // The first entry of a name wins, and later ones are dropped. The key is made before the name
    // is moved away.
    const auto [slot, isNew] = m_index.try_emplace(zipKey(info.name));
    if (isNew)
        slot->second = m_entries.insert(m_entries.end(), makeSourceEntry(std::move(info)));
}

void CZip::checkOpen() const {
    if (!m_open)
        throwError(errUndefined);
}

// Returns either the one entry that has this very key, or the candidates for pieces of the part.
// The keys sort as text, with [10] before [2], so findPart has to order them by number.
std::map<CEDLString, CZip::Entry> CZip::findEntries(const CEDLString& key) const {
    checkOpen();
    if (const auto whole = m_index.find(key); whole != m_index.end())
        return {{key, *whole->second}};
    std::map<CEDLString, Entry> pieces;
    const CEDLString prefix = key + "/[";
    // In the sorted index the keys with this prefix follow each other, so the loop can stop at the
    // first one without it.
    for (auto at = m_index.lower_bound(prefix); at != m_index.end() && at->first.starts_with(prefix); ++at)
        pieces.emplace(at->first, *at->second);

    // The key goes through hashOfPart as well, so that an entry can also be found by the name of a
    // single piece.
    const auto headers = std::ranges::equal_range(m_headers, hashOfPart(key), {}, &HeaderPlace::partHash);
    if (headers.empty())
        return pieces;
    ArchiveFile file(m_source, m_factory);
    // The offset is a copy, because readCentralHeader moves it on and the stored one must stay as
    // it is.
    for (auto [hash, offset] : headers) {
        std::optional<ZipEntryInfo> info = readCentralHeader(file, offset);
        const CEDLString entryKey = info ? zipKey(info->name) : "";
        if (entryKey == key)
            return {{key, makeSourceEntry(std::move(*info))}};
        if (entryKey.starts_with(prefix)) // Other names may have the same hash.
            pieces.emplace(entryKey, makeSourceEntry(std::move(*info)));
    }
    return pieces;
}

CZip::Entry CZip::findEntry(const CEDLString& name) const {
    const CEDLString key = zipKey(name);
    // For a part in pieces the map has entries but not this key, so its plain name counts as not
    // found here.
    auto found = findEntries(key).extract(key);
    if (!found)
        throwError(errZipEntryNotFound, name);
    return std::move(found.mapped());
}

std::vector<CZip::Entry> CZip::findPart(const CEDLString& name) const {
    const CEDLString partKey = zipKey(name);
    const std::map<CEDLString, Entry> found = findEntries(partKey);
    if (const auto whole = found.find(partKey); whole != found.end())
        return {whole->second};

    std::vector<const Entry*> pieces;
    size_t lastPieces = 0, declaredCount = 0;
    for (const auto& [key, entry] : found) {
        const std::optional<ZipPiece> piece = parseZipPiece(key);
        // Among n entries a complete part has no number above n - 1. This also keeps a huge number
        // in a name from blowing up the vector below.
        if (!piece || piece->partKey != partKey || piece->number >= found.size())
            continue;
        pieces.resize(std::max<size_t>(pieces.size(), piece->number + 1));
        // These pointers lead into `found`, which must live until the entries are copied at the
        // end.
        pieces[piece->number] = &entry;
        if (piece->last) {
            ++lastPieces;
            declaredCount = piece->number + 1;
        }
    }
    // The part is whole if one piece is marked as last, it has the highest number and there is no
    // gap. Pieces 0, 1 and 2.last pass; 0 and 2.last don't.
    const bool isWhole = lastPieces == 1 && declaredCount == pieces.size() && !std::ranges::count(pieces, nullptr);
    // An incomplete part normally yields nothing. In a repaired archive the pieces before the
    // first gap remain, so 0 and 1 without a last piece are both kept.
    if (!pieces.empty() && !isWhole) {
        dizDebugMessage("DIZ::CZip::findPart", ("zip reader: missing pieces in " + partKey + " part!").c_str());
        // Writers that stream many parts at once end most of them where a file that was cut off doesn't reach.
        pieces.erase(m_repaired ? std::ranges::find(pieces, nullptr) : pieces.begin(), pieces.end());
    }
    std::vector<Entry> entries;
    for (const Entry* piece : pieces)
        entries.push_back(*piece);
    return entries;
}

shared_ptr<IInputStream> CZip::getStoredBytes(const Entry& entry) const {
    if (!entry.inSource) {
        // An entry that was added has no stream any more once it was written to an output that
        // can't seek.
        if (!entry.stream)
            throwError(errZipWriteOnly);
        shared_ptr<IInputStream> copy = cloneInputStream(entry.stream, m_factory);
        if (!copy)
            throwError(errUndefined);
        return copy;
    }
    checkZipEntryReadable(entry);
    ArchiveFile file(m_source, m_factory);
    // The lengths are taken from the local header, since its extra field may differ in length from
    // the one in the directory. The size of the data still comes from the entry.
    const ZipLocalHeader header = readZipLocalHeader(file.read(entry.headerOffset, zipLocalHeaderSize));
    const uint64_t start = entry.headerOffset + zipLocalHeaderSize + header.nameLength + header.extraLength;
    if (!file.holds(start, entry.storedSize))
        throwError(errInvalidZip);
    return IInputStream::createSubfile(m_factory, m_source, int64_t(start), int64_t(entry.storedSize));
}

shared_ptr<IInputStream> CZip::getEntryStream(const CEDLString& name) {
    const Entry entry = findEntry(name);
    return createZipMember(m_factory, getStoredBytes(entry), entry, m_notification, m_notificationContext);
}

shared_ptr<IInputStream> CZip::getRawEntryStream(const CEDLString& name, bool& compressed, int64_t& storedSize,
                                                 int64_t& uncompressedSize, uint32_t& crc) {
    const Entry entry = findEntry(name);
    shared_ptr<IInputStream> bytes = getStoredBytes(entry);
    compressed = entry.method == zipDeflated;
    storedSize = int64_t(entry.storedSize);
    uncompressedSize = int64_t(entry.size);
    crc = entry.crc;
    return bytes;
}

std::optional<ZipPart> CZip::openPart(const CEDLString& name) {
    const std::vector<Entry> pieces = findPart(name);
    if (pieces.empty())
        return std::nullopt;
    ZipPart part;
    for (const Entry& piece : pieces) {
        part.size += piece.size;
        part.storedSize += piece.storedSize;
    }
    if (pieces.size() == 1) {
        part.stream =
            createZipMember(m_factory, getStoredBytes(pieces[0]), pieces[0], m_notification, m_notificationContext);
        return part;
    }
    CEDLVector<shared_ptr<IInputStream>> streams;
    // These streams get no notification of their own: they would report positions within a piece.
    // The composite stream reports them within the whole part.
    for (const Entry& piece : pieces)
        streams.push_back(createZipMember(m_factory, getStoredBytes(piece), piece));
    part.stream = IInputStream::createComposite(m_factory, streams);
    dynamicCast<CCompositeStream>(part.stream)->setReadNotification(m_notification, m_notificationContext);
    return part;
}

bool CZip::partExists(const CEDLString& name, uint32_t& pieceCount) {
    pieceCount = uint32_t(findPart(name).size());
    return pieceCount != 0;
}

CEDLVector<CEDLString> CZip::getPartEntryNames(const CEDLString& name) {
    CEDLVector<CEDLString> names;
    for (const Entry& piece : findPart(name))
        names.push_back(piece.name);
    return names;
}

CEDLVector<CEDLString> CZip::getEntryNames() {
    CEDLVector<CEDLString> names;
    for (const Entry& entry : m_entries)
        names.push_back(entry.name);
    if (m_headers.empty())
        return names;
    std::vector<uint64_t> offsets;
    for (const HeaderPlace& header : m_headers)
        offsets.push_back(header.offset);
    // m_headers is sorted by hash; the offsets bring back the order of the directory. Reading
    // forwards also lets one window serve many headers.
    std::ranges::sort(offsets);
    ArchiveFile file(m_source, m_factory);
    std::unordered_set<CEDLString> keys; // Of entries with the same name the first one counts.
    for (uint64_t offset : offsets) {
        std::optional<ZipEntryInfo> info = readCentralHeader(file, offset);
        if (info && keys.insert(zipKey(info->name)).second)
            names.push_back(makeSourceEntry(std::move(*info)).name);
    }
    return names;
}

void CZip::setReadNotification(ReadNotification notification, void* context) {
    // Streams that were handed out before keep what they were given.
    m_notification = notification;
    m_notificationContext = context;
}

shared_ptr<IInputStream> IZip::getPartStream(const CEDLString& name) {
    const std::optional<ZipPart> part = openPart(name);
    if (!part)
        throwError(errZipEntryNotFound, name);
    return part->stream;
}

shared_ptr<IZip> IZip::open(const shared_ptr<ISession>& session, const shared_ptr<IRAInputStream>& source,
                            const shared_ptr<IOutputStream>& output) {
    // This comes first because the constructor of CZip already uses the session.
    if (!session || !source)
        throwError(errBadArguments);
    shared_ptr<CZip> zip = new CRCObjectSingle<CZip>(session, output);
    zip->readDirectory(source);
    return zip;
}

shared_ptr<IZip> IZip::openOrRepair(const shared_ptr<ISession>& session, const shared_ptr<IRAInputStream>& source,
                                    std::exception_ptr* damage) {
    try {
        return open(session, source);
    } catch (const IEDLError& error) {
        // Other errors, such as errIO or errBadArguments, say nothing about a lost directory and
        // are passed on. Past this point the session and the source are therefore known not to be
        // null.
        if (error.getErrorCode() != errInvalidZip)
            throw;
        if (damage)
            *damage = std::current_exception();
    }
    // The search starts with a fresh object, as the one in open is gone with the exception. It has
    // no output, so a repaired archive isn't incremental.
    shared_ptr<CZip> zip = new CRCObjectSingle<CZip>(session, nullptr);
    zip->searchEntries(source);
    // The loss is reported after the search has succeeded. If no entry was found, searchEntries
    // has thrown, but `damage` is already set.
    reportLoss(lossZipCutOff);
    return zip;
}

} // namespace DIZ
