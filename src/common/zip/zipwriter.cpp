// Adding entries to an archive and writing them, its directory and its end records.
#include "common/zip/zipimpl.h"

#include "controller/values/byteorder.h"
#include "controller/streams/sourcestream.h"
#include "controller/streams/tempstore.h"
#include "controller/streams/zipoutputstream.h"
#include "platform/clock.h"

#include <zlib.h>

namespace DIZ {

namespace {

// Collects the fields of a record, to be written at once.
class RecordWriter {
public:
    void u16(uint64_t value) { put(uint16_t(value)); }
    void u32(uint64_t value) { put(uint32_t(value)); }
    void u64(uint64_t value) { put(value); }
    void text(std::string_view bytes) { m_bytes += bytes; }
    void writeTo(IOutputStream& output) const {
        if (!output.completeWriteString(m_bytes))
            throwError(errWrite);
    }

private:
    // Grows the buffer by the width of T and fills the new tail. The callers' casts cut a value to
    // that width, so whoever passes a larger one must have chosen the ZIP64 form before.
    template<class T> void put(T value) {
        m_bytes.resize(m_bytes.size() + sizeof value);
        dizWriteInteger(&m_bytes[m_bytes.size() - sizeof value], value, dizLittleEndian);
    }
    CEDLString m_bytes;
};

// The fields from the version needed to the name's length, which local and central headers share.
void putEntryFields(RecordWriter& record, const ZipEntryInfo& entry, bool zip64) {
    // With zip64, both sizes become markers even if only one of them, or just the offset, is too
    // large. The extra fields written by the callers therefore contain both sizes.
    record.u16(zip64 ? zip64Version : zipVersion);
    record.u16(entry.flags);
    record.u16(entry.method);
    record.u16(entry.time);
    record.u16(entry.date);
    record.u32(entry.crc);
    record.u32(zip64 ? zip64Marker : entry.storedSize);
    record.u32(zip64 ? zip64Marker : entry.size);
    record.u16(entry.name.size());
}

void writeLocalHeader(IOutputStream& output, const ZipEntryInfo& entry, bool zip64) {
    // These are two 64-bit sizes. The extra length adds 4 for the field's own ID and length, which
    // makes 20.
    constexpr uint16_t fieldSize = 16;
    RecordWriter record;
    record.u32(zipLocalHeader);
    putEntryFields(record, entry, zip64);
    record.u16(zip64 ? fieldSize + 4 : 0);
    record.text(entry.name);
    if (zip64) {
        record.u16(zip64FieldId);
        record.u16(fieldSize);
        // The content's size comes before the stored size here, the reverse of the short fields.
        record.u64(entry.size);
        record.u64(entry.storedSize);
    }
    record.writeTo(output);
}

void putCentralHeader(RecordWriter& record, const ZipEntryInfo& entry, bool zip64) {
    // Three 64-bit values and a 32-bit disk number make 3 * 8 + 4 = 28, and 32 with the field's ID
    // and length.
    constexpr uint16_t fieldSize = 28;
    record.u32(zipCentralHeader);
    record.u16(zipVersion);
    putEntryFields(record, entry, zip64);
    record.u16(zip64 ? fieldSize + 4 : 0);
    record.u16(0); // the comment's length
    record.u16(0); // the disk
    record.u16(0); // internal attributes
    record.u32(0); // external attributes
    record.u32(zip64 ? zip64Marker : entry.headerOffset);
    record.text(entry.name);
    if (zip64) {
        record.u16(zip64FieldId);
        record.u16(fieldSize);
        record.u64(entry.size);
        record.u64(entry.storedSize);
        record.u64(entry.headerOffset);
        record.u32(0); // the disk
    }
}

void writeEndRecords(IOutputStream& output, uint64_t entryCount, uint64_t start, uint64_t end, bool zip64) {
    RecordWriter record;
    if (zip64) {
        record.u32(zip64EndRecord);
        // The record's stated size leaves out its signature and this size field itself: 56 - 4 - 8
        // = 44.
        record.u64(zip64EndRecordSize - 12);
        record.u16(zipVersion);
        record.u16(zip64Version);
        record.u32(0); // this disk
        record.u32(0); // the directory's disk
        record.u64(entryCount);
        record.u64(entryCount);
        record.u64(end - start);
        record.u64(start);

        record.u32(zip64Locator);
        record.u32(0); // the disk
        // The ZIP64 end record begins right where the directory ends, so the locator can point to
        // end.
        record.u64(end);
        record.u32(1); // the number of disks
    }
    // The short record is written in both forms. With ZIP64 its counts, size and offset are
    // markers that send the reader to the record above.
    record.u32(zipEndRecord);
    record.u16(0); // this disk
    record.u16(0); // the directory's disk
    record.u16(zip64 ? zip64CountMarker : entryCount);
    record.u16(zip64 ? zip64CountMarker : entryCount);
    record.u32(zip64 ? zip64Marker : end - start);
    record.u32(zip64 ? zip64Marker : start);
    record.u16(0); // the comment's length
    record.writeTo(output);
}

uint64_t outputPosition(IOutputStream& output) {
    const int64_t position = output.tell();
    if (position < 0)
        throwError(errWrite);
    return uint64_t(position);
}

struct Measure {
    int64_t size = 0;
    uint32_t crc = 0;
};

// Opens the stream, reads it to its end and closes it, counting the bytes and updating the
// checksum block by block. An empty stream gives size 0 and checksum 0.
Measure readThrough(IInputStream& stream) {
    if (!stream.tryOpen())
        throwError(errIO);
    Measure measure;
    Bytef block[4096];
    while (const int32_t count = stream.read(block, sizeof block)) {
        if (count < 0)
            throwError(errIO);
        measure.size += count;
        measure.crc = uint32_t(crc32(measure.crc, block, uInt(count)));
    }
    stream.close();
    return measure;
}

// Random access gives the length without reading. Any other stream is read through once, and as
// writeEntry takes the data from it later, it must be able to deliver them a second time.
int64_t streamLength(IInputStream& stream) {
    auto* randomAccess = dynamic_cast<IRAInputStream*>(&stream);
    if (!randomAccess)
        return readThrough(stream).size;
    if (!stream.tryOpen())
        throwError(errIO);
    const int64_t length = randomAccess->getLength();
    stream.close();
    if (length < 0)
        throwError(errUndefined);
    return length;
}

void stampWithNow(ZipEntryInfo& entry) {
    const platform::calendar_time now = platform::to_local_time(platform::time_now());
    // Seconds are halved to fit 5 bits, so odd ones are rounded down. For example, 13:45:31 gives
    // 13 * 2048 + 45 * 32 + 15 = 28079. The date counts years from 1980, and earlier ones are
    // raised to it.
    entry.time = uint16_t(now.hour << 11 | now.minute << 5 | now.second / 2);
    entry.date = uint16_t(std::max(now.year - 1980, 0) << 9 | now.month << 5 | now.day);
}

} // namespace

void CZip::checkWritable() const {
    checkOpen();
    if (!m_output)
        throwError(errUndefined);
}

// The mode can't change once output has begun, as writesAtOnce depends on it. Setting the current
// mode again is allowed at any time while the archive is open.
void CZip::setIncremental(bool on) {
    checkOpen();
    if (on != m_incremental && m_started)
        throwError(errBadArguments);
    m_incremental = on;
}

// An incremental archive on an output without random access writes each entry as soon as it is
// added. Other entries wait for writePending or commit.
bool CZip::writesAtOnce() const { return m_incremental && !dynamic_cast<IRAOutputStream*>(m_output.get()); }

void CZip::addStream(const CEDLString& name, const shared_ptr<IInputStream>& stream, bool copyFirst, bool compress) {
    checkWritable();
    if (!stream)
        throwError(errUndefined);
    // Without compression or copying, the entry keeps a view of the caller's stream. It is read
    // here for size and checksum and again when the entry is written, so the content must stay the
    // same until then.
    if (!compress && !copyFirst) {
        const shared_ptr<IInputStream> view = cloneInputStream(stream, m_factory);
        if (!view)
            throwError(errUndefined);
        const Measure measure = readThrough(*view);
        addRawEntry(name, view, false, false, measure.size, measure.crc);
        return;
    }
    shared_ptr<IRAInputStream> reader;
    shared_ptr<IRAOutputStream> writer;
    m_session->getTempStore()->createReaderAndWriter(reader, writer);
    CZipOutputStreamParams params;
    params.target = writer;
    params.compress = compress;
    const auto encoder = makeStream<CZipOutputStream>(m_factory, params);
    if (!encoder)
        throwError(errUndefined);
    // copyTo counts the bytes before compression, which become the entry's size. The stored size
    // is measured from the reader in addRawEntry. The data are already a copy, so copyFirst is
    // false there.
    const int64_t size = IInputStream::copyTo(stream, encoder);
    addRawEntry(name, reader, false, compress, size, encoder->getCRC());
}

// Takes data in their stored form, so for a deflated entry the caller must supply the size and
// checksum of the content. The name's length has a 16-bit field, which limits it to 65535 bytes.
void CZip::addRawEntry(const CEDLString& name, const shared_ptr<IInputStream>& stream, bool copyFirst, bool compressed,
                       int64_t uncompressedSize, uint32_t crc) {
    checkWritable();
    Entry entry;
    entry.name = name.substr(name.starts_with('/') ? 1 : 0);
    if (entry.name.empty() || entry.name.size() > UINT16_MAX || !stream || uncompressedSize < 0)
        throwError(errBadArguments);
    entry.stream = stream;
    if (copyFirst)
        entry.stream = m_session->getTempStore()->createReaderFromStream(stream);
    entry.method = compressed ? zipDeflated : zipStored;
    entry.storedSize = uint64_t(streamLength(*entry.stream));
    entry.size = uint64_t(uncompressedSize);
    entry.crc = crc;
    stampWithNow(entry);

    const CEDLString key = zipKey(name);
    // An entry with the same key is replaced, even if its name differs in ASCII case. This comes
    // after the checks and the measuring, so an error in those leaves the old entry in place.
    erase(key);
    m_index[key] = m_entries.insert(m_entries.end(), std::move(entry));
    m_modified = true;
    if (writesAtOnce())
        writeEntry(m_entries.back());
}

// An unknown key is ignored. Removing a written entry keeps it out of the directory, but its bytes
// remain in the output.
void CZip::erase(const CEDLString& key) {
    if (const auto found = m_index.find(key); found != m_index.end()) {
        m_entries.erase(found->second);
        m_index.erase(found);
        m_modified = true;
    }
}

void CZip::removeEntry(const CEDLString& name) {
    checkWritable();
    const CEDLString key = zipKey(name);
    if (!m_index.contains(key))
        throwError(errUndefined);
    erase(key);
}

void CZip::removePart(const CEDLString& name) {
    checkWritable();
    const std::vector<Entry> pieces = findPart(name);
    if (pieces.empty())
        throwError(errZipEntryNotFound, name);
    // The pieces are copies, so erasing entries doesn't disturb the loop. The added "/" makes up
    // for the one that addRawEntry removed: for "//a" the entry's name is "/a" and its key is also
    // "/a", while zipKey("/a") would give "a".
    for (const Entry& piece : pieces)
        erase(zipKey("/" + piece.name));
}

void CZip::replacePart(const CEDLString& name, const shared_ptr<IInputStream>& stream, bool copyFirst, bool compress) {
    // addStream alone replaces just an entry of the same name, so the pieces of a divided part
    // have to be removed first.
    if (!findPart(name).empty())
        removePart(name);
    addStream(name, stream, copyFirst, compress);
}

void CZip::writeEntry(Entry& entry) {
    m_started = true;
    entry.headerOffset = outputPosition(*m_output);
    // The marker itself can't serve as a value, so 0xffffffff already needs the long form. One
    // such entry sets m_zip64, which gives the whole directory that form.
    const bool zip64 = std::max({entry.storedSize, entry.size, entry.headerOffset}) >= zip64Marker;
    m_zip64 = m_zip64 || zip64;
    writeLocalHeader(*m_output, entry, zip64);
    // The header with the stored size is already in the output, so a stream that now yields
    // another number of bytes is an error.
    if (uint64_t(IInputStream::copyToOpen(entry.stream, m_output)) != entry.storedSize)
        throwError(errIO);
    if (writesAtOnce())
        entry.stream.reset();
    entry.written = true;
}

void CZip::writeDirectory() {
    m_started = true;
    const uint64_t start = outputPosition(*m_output);
    // The form must be settled before the first header is written, so the end is computed as if
    // all headers were short. Two entries with names of 10 bytes take 2 * (46 + 10) = 112 bytes.
    uint64_t shortEnd = start;
    for (const Entry& entry : m_entries)
        shortEnd += zipCentralHeaderSize + entry.name.size();
    if (m_entries.size() >= zip64CountMarker || shortEnd >= zip64Marker)
        m_zip64 = true;

    // Headers set aside by storeHeaders belong to earlier entries and come first. They have the
    // long form, which matches m_zip64, as storeHeaders sets it.
    for (const shared_ptr<IRAInputStream>& headers : m_storedHeaders)
        IInputStream::copyToOpen(headers, m_output);
    for (const Entry& entry : m_entries) {
        RecordWriter record;
        putCentralHeader(record, entry, m_zip64);
        record.writeTo(*m_output);
    }
    writeEndRecords(*m_output, m_storedHeaderCount + m_entries.size(), start, outputPosition(*m_output), m_zip64);
    if (!m_output->flush())
        throwError(errWrite);
}

// Writes the entries added so far and releases their streams, without a directory. New entries are
// appended, so the search runs backwards from the end and stops at the first written one.
void CZip::writePending() {
    checkWritable();
    auto first = m_entries.end();
    while (first != m_entries.begin() && !std::prev(first)->written)
        --first;
    for (auto entry = first; entry != m_entries.end(); ++entry) {
        writeEntry(*entry);
        entry->stream.reset();
    }
    if (m_entries.size() >= zip64CountMarker)
        storeHeaders();
}

// With so many entries the directory has its 64-bit form, whatever follows, so their headers can be made now.
void CZip::storeHeaders() {
    m_zip64 = true;
    RecordWriter headers;
    for (const Entry& entry : m_entries)
        putCentralHeader(headers, entry, true);
    const shared_ptr<IEDLTempStoreObject> stored = m_session->getTempStore()->createTempObject();
    stored->moveToDisk();
    headers.writeTo(*stored->createWriter());
    m_storedHeaders.push_back(stored->createReader(true));
    m_storedHeaderCount += m_entries.size();
    // From here on, erase can't find these entries. They live on only as finished headers and in
    // m_storedHeaderCount.
    m_index.clear();
    m_entries.clear();
}

// Without changes nothing is written, not even end records. An incremental archive stays open and
// keeps its entries, so a commit after further changes writes a complete directory again.
// Otherwise the output is closed and the archive ends here.
void CZip::commit() {
    if (!m_modified)
        return;
    for (Entry& entry : m_entries)
        if (!entry.written)
            writeEntry(entry);
    writeDirectory();
    m_modified = false;
    if (m_incremental)
        return;
    m_output->close();
    m_index.clear();
    m_entries.clear();
    m_open = false;
}

shared_ptr<IZip> IZip::create(const shared_ptr<ISession>& session, const shared_ptr<IOutputStream>& output) {
    if (!session || !output)
        throwError(errBadArguments);
    return new CRCObjectSingle<CZip>(session, output);
}

} // namespace DIZ
