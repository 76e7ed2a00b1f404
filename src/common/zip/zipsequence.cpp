/*
 * Reads the members of an archive one after another from a source that only moves forwards. The
 * function next parses a local header from the buffer m_ahead, copies the stored bytes undecoded
 * to a temporary object and returns both. The peek functions refill the buffer and hand out views
 * into it, while take and spool use bytes up by advancing m_next. When a header announces a
 * descriptor, spoolToDescriptor has to find the end of the data by trying the possible forms at
 * successive positions.
 */
#include "common/zip/zipsequence.h"

#include "common/zip/zipmember.h"

#include "controller/isession.h"
#include "controller/streams/tempstore.h"

namespace DIZ {

shared_ptr<IInputStream> ZipSpooledMember::createStream(IEDLClassFactory* factory) const {
    return createZipMember(factory, storedBytes->createReader(false), entry);
}

CZipSequence::CZipSequence(const shared_ptr<ISession>& session, const shared_ptr<IInputStream>& source)
    : m_session(session), m_source(source) {}

CZipSequence::~CZipSequence() = default;

// All the bytes at hand, which are at least count unless the source ends before.
std::string_view CZipSequence::peekToEnd(size_t count) {
    // A refill drops the used bytes and may move the buffer, so views from an earlier peek are
    // invalid afterwards. This is why take returns a copy.
    while (m_ahead.size() - m_next < count) {
        m_ahead.erase(0, std::exchange(m_next, 0));
        char block[4096];
        const int32_t arrived = m_source->read(block, sizeof block);
        if (arrived < 0)
            throwError(errRead);
        if (arrived == 0)
            break;
        m_ahead.append(block, size_t(arrived));
    }
    return std::string_view(m_ahead).substr(m_next);
}

std::string_view CZipSequence::peek(size_t count) {
    const std::string_view bytes = peekToEnd(count);
    if (bytes.size() < count)
        throwError(errInvalidZip);
    return bytes;
}

CEDLString CZipSequence::take(size_t count) {
    CEDLString bytes(peek(count).substr(0, count));
    m_next += count;
    return bytes;
}

void CZipSequence::spool(IOutputStream& target, size_t count) {
    while (count) {
        // Asking for one byte yields whatever is buffered, so large members pass through in
        // blocks. Bytes beyond count stay for the next record.
        const std::string_view bytes = peek(1).substr(0, count);
        target.completeWriteStringOrThrow(bytes);
        m_next += bytes.size();
        count -= bytes.size();
    }
}

// The data end at the first descriptor that states their length. Some writers leave out its signature, or give its
// sizes in another form than the entry's header announces. As the start of a long one also reads as a short one, the
// header that follows tells the form.
void CZipSequence::spoolToDescriptor(IOutputStream& target, ZipEntryInfo& entry, bool zip64) {
    constexpr std::string_view signature = "PK\7\b";
    constexpr size_t longestSize = zip64DescriptorSize + sizeof(uint32_t);
    const auto sizeOf = [](bool isLong) { return size_t(isLong ? zip64DescriptorSize : zipDescriptorSize); };
    for (uint64_t length = 0;;) {
        const std::string_view bytes = peekToEnd(longestSize);
        size_t dataBytes = bytes.find(signature, 1);
        for (const bool isLong : {zip64, !zip64})
            for (const std::string_view lacking : {std::string_view(), signature}) {
                const size_t size = sizeOf(isLong) - lacking.size();
                const std::string_view following = bytes.substr(std::min(size, bytes.size()), sizeof(uint32_t));
                if ((following == "PK\3\4" || following == "PK\1\2") &&
                    readZipDescriptor(CEDLString(lacking).append(bytes, 0, size), isLong, length, entry)) {
                    m_next += size;
                    return;
                }
                // The step must not jump over a "PK" that could follow a descriptor, nor over a
                // last byte "P" whose "K" is still to come. With 4096 bytes at hand and no "PK"
                // among them, the 24-byte form limits the step to 4095 - 24 = 4071.
                const size_t record = std::min(bytes.find("PK", size + 1), bytes.size() - 1);
                dataBytes = std::min(dataBytes, record - size);
            }
        // What follows may be damaged or lost.
        if (bytes.size() >= sizeOf(zip64) && readZipDescriptor(bytes, zip64, length, entry)) {
            m_next += sizeOf(zip64);
            return;
        }
        // With all 28 bytes present, the step is at least one byte, so the loop advances.
        if (bytes.size() < longestSize)
            throwError(errInvalidZip);
        spool(target, dataBytes);
        length += dataBytes;
    }
}

std::optional<ZipSpooledMember> CZipSequence::next() {
    // The signature is only peeked at, so further calls stop at the same record.
    if (ZipFieldReader(peek(4)).u32() != zipLocalHeader)
        return std::nullopt;
    const ZipLocalHeader header = readZipLocalHeader(take(zipLocalHeaderSize));
    ZipSpooledMember member{header.entry, m_session->getTempStore()->createTempObject()};
    member.entry.name = take(header.nameLength);
    // applyZip64Field stands first because it must run in any case: it also replaces the markers
    // in the entry. Version 45 selects the long descriptor even without the field.
    const bool zip64 = applyZip64Field(take(header.extraLength), member.entry) || header.versionNeeded == zip64Version;

    const shared_ptr<IRAOutputStream> writer = member.storedBytes->createWriter();
    writer->open();
    if (member.entry.flags & zipHasDescriptor)
        spoolToDescriptor(*writer, member.entry, zip64);
    else
        spool(*writer, member.entry.storedSize);
    if (!writer->flush())
        throwError(errWrite);
    writer->close();
    return member;
}

} // namespace DIZ
