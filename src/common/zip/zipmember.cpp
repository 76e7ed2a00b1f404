/*
 * Turns the stored bytes of an archive member into a stream of its content. createZipMember checks
 * the entry and puts a Flate decoder in front if need be, and makeMember then picks a wrapper with
 * or without random access. While it is read, the wrapper keeps a CRC of the bytes delivered so
 * far without a gap. That sum decides both whether data may go on past the stated size and whether
 * a loss is reported at the end.
 */
#include "common/zip/zipmember.h"

#include "common/zip/zip.h"

#include "controller/hostservices.h"
#include "controller/losses.h"
#include "controller/streams/sourcestream.h"

#include <zlib.h>

namespace DIZ {

namespace {

// Some writers state wrong checksums, so the data are delivered all the same.
constexpr CLossKind lossChecksum{"part of the package has a wrong checksum and may be damaged",
                                 "parts of the package have wrong checksums and may be damaged"};

// Every stream holds its own constant copy, from which clone() makes the next one. For deflated
// data the size is merely what the archive states and may be wrong.
struct MemberFacts {
    CEDLString name;
    bool deflated = false;
    int64_t size = 0;
    uint32_t crc = 0;
    ReadNotification notification = nullptr;
    void* context = nullptr;
};

shared_ptr<IInputStream> makeMember(const shared_ptr<IInputStream>& data, const MemberFacts& facts);

class CZipMemberStream : public CSourceInputStream {
public:
    static constexpr CClassID classID{0x50930e72, 0x42426670, 0x9a3ac055, 0x88873e61};

    CZipMemberStream(const shared_ptr<IInputStream>& data, const MemberFacts& facts) : m_facts(facts) {
        m_source = data;
    }
    ~CZipMemberStream() override { closeQuietly(*this); }

    const CClassID& getClassID() const override { return classID; }
    // Going through makeMember gives the copy random access if the cloned data have it. The copy
    // starts closed, with its own position and sum.
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        const shared_ptr<IInputStream> data = cloneInputStream(m_source, factory);
        if (!data)
            throwError(errUndefined);
        copy = makeMember(data, m_facts);
        return true;
    }

    bool isOpen() override { return m_open; }
    void open() override {
        if (m_open)
            throwError(errOpenForRead, "Stream already open");
        m_source->open();
        m_open = true;
        m_ended = false;
        m_position = m_summed = 0;
        m_crc = 0;
        // The CRC of no bytes is 0. With any other stated CRC, deflated data are tried even if the
        // stated size is 0.
        m_goesOn = m_facts.deflated && m_facts.crc != m_crc;
    }
    void close() override {
        if (std::exchange(m_open, false))
            m_source->close();
    }
    int64_t tell() override { return m_open ? m_position : -1; }

    uint8_t getByte() override {
        uint8_t byte = 0;
        return read(&byte, 1) == 1 ? byte : 0;
    }
    int32_t read(void* buffer, int32_t count) override {
        if (!m_open || count < 0)
            return -1;
        if (count == 0 || isAtEnd())
            return 0;
        // Deflated data know their end, so a size that is stated too small cuts nothing.
        const int64_t most = m_facts.deflated ? count : m_facts.size - m_position;
        // The cast can't overflow, since the minimum is never above `count`.
        const int32_t delivered = m_source->read(buffer, int32_t(std::min<int64_t>(count, most)));
        if (delivered < 0)
            return -1;
        const int64_t start = m_position;
        m_position += delivered;
        // This must be set before addToSum, which asks for the end to decide whether the sum is
        // final.
        m_ended = delivered == 0;
        // Only bytes that continue the sum are added. After ten bytes, a seek to 0 and a read of
        // 1000, the sum takes 990 bytes from buffer + 10. A read that starts beyond m_summed
        // leaves a gap and adds nothing, so no wrong sum is reported for it. An empty read at
        // m_summed passes too, and settles the end.
        if (start == m_summed || (start < m_summed && m_summed < m_position))
            addToSum(static_cast<const uint8_t*>(buffer) + (m_summed - start), int32_t(m_position - m_summed));
        if (m_facts.notification)
            m_facts.notification(m_facts.context, start, delivered);
        return delivered;
    }
    bool isAtEnd() override { return m_ended || (m_position >= m_facts.size && !m_goesOn); }

protected:
    const MemberFacts m_facts;
    int64_t m_position = 0;
    bool m_open = false;
    bool m_ended = false;  // there are no more data
    bool m_goesOn = false; // there may be some beyond the stated size, for the sum isn't complete

private:
    // While the sum differs, deflated data go on past the stated size. With a stated size of 1 and
    // 100000 real bytes, reading continues until the sum fits or the source ends. A difference is
    // reported only at the end, since until then the sum is merely partial.
    void addToSum(const void* bytes, int32_t count) {
        m_crc = uint32_t(crc32(m_crc, static_cast<const Bytef*>(bytes), uInt(count)));
        m_summed += count;
        const bool differs = m_crc != m_facts.crc;
        m_goesOn = differs && m_facts.deflated && !m_ended && !m_source->isAtEnd();
        if (differs && isAtEnd())
            reportLoss(lossChecksum, m_facts.name);
    }

    int64_t m_summed = 0; // the CRC covers the bytes before this position
    uint32_t m_crc = 0;
};

class CRAZipMemberStream : public CZipMemberStream, public virtual IRAInputStream {
public:
    static constexpr CClassID classID{0xdb1580c7, 0x421e69db, 0xbd51a6ad, 0xb892bcf6};

    CRAZipMemberStream(const shared_ptr<IRAInputStream>& data, const MemberFacts& facts)
        : CZipMemberStream(data, facts), m_data(*data) {}

    const CClassID& getClassID() const override { return classID; }
    int64_t getLength() override { return m_open ? m_facts.size : -1; }
    // The data move first, so a failed seek leaves the position as it was. The sum stays
    // untouched, which lets read() skip what it has already counted. The position just behind the
    // last byte is allowed.
    bool seek(int64_t position) override {
        if (!m_open || position < 0 || position > m_facts.size || !m_data.seek(position))
            return false;
        m_position = position;
        m_ended = false;
        return true;
    }

private:
    // The reference stays valid because m_source of the base class holds the same object.
    IRAInputStream& m_data; // the source again
};

shared_ptr<IInputStream> makeMember(const shared_ptr<IInputStream>& data, const MemberFacts& facts) {
    if (const auto randomAccess = dynamicCast<IRAInputStream>(data))
        return new CRCObjectSingle<CRAZipMemberStream>(randomAccess, facts);
    return new CRCObjectSingle<CZipMemberStream>(data, facts);
}

} // namespace

// The bytes are thrown away: reading to the end is what completes the CRC and lets the stream
// report a loss. A failed read ends the loop like the end of the data.
void checkZipPart(IInputStream& part) {
    CEDLVector<char> buffer(1 << 16);
    part.open();
    while (part.read(buffer.data(), int32_t(buffer.size())) > 0) {
    }
    part.close();
}

void checkZipEntryReadable(const ZipEntryInfo& entry) {
    if (entry.method != zipStored && entry.method != zipDeflated)
        throwExplained(errInvalidZip, "DIZ::CZip::getEntryStream", "zip reader: not supported compression!");
    // Stream positions are signed, so a larger size would turn negative in the casts of
    // createZipMember, which therefore calls this first.
    if (entry.flags & zipEncrypted || entry.size > INT64_MAX)
        throwError(errInvalidZip);
}

shared_ptr<IInputStream> createZipMember(IEDLClassFactory* factory, const shared_ptr<IInputStream>& storedBytes,
                                         const ZipEntryInfo& entry, ReadNotification notification, void* context) {
    checkZipEntryReadable(entry);
    MemberFacts facts{entry.name, entry.method == zipDeflated, int64_t(entry.size), entry.crc, notification, context};
    // Deflated members keep the stated size, as it doesn't limit reading. A stored one gets the
    // smaller of its two sizes: if it states 5000 but has 7 stored bytes, its length is 7.
    if (facts.deflated)
        return makeMember(IInputStream::createFlateDecoder(factory, storedBytes, true), facts);
    // Readers allocate by the length of a stream, so it must be one that the file can back.
    facts.size = int64_t(std::min(entry.size, entry.storedSize));
    return makeMember(storedBytes, facts);
}

} // namespace DIZ
