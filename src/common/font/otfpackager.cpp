/*
 * Collects the tables of a font and writes them behind an sfnt directory. addTable keeps them
 * sorted by tag, and that one order serves both the directory and the table data, so the offsets
 * agree with the bytes that follow. Both forms of write call makeDirectory first, because it
 * changes 'head': the table must have its final checksum before it is packed.
 */
#include "common/font/otfpackager.h"

#include "common/libfont/fieldstream.h"
#include "controller/edlerror.h"
#include "controller/streams/edlstream.h"
#include "dom/resources/domsfnt.h"

#include <bit>

namespace DIZ {

using Font::FieldWriter;
using Font::tagOf;

static uint32_t getTag(const Font::TTTable& table) {
    uint32_t tag;
    if (!table.getTag(tag))
        throwError(errUndefined);
    return tag;
}

void COTFPackager::addTable(std::unique_ptr<Font::TTTable> table) {
    if (!table)
        throwError(errBadArguments);
    uint32_t tag = getTag(*table);
    // The search finds the first table whose tag is not smaller. That is where the new one
    // belongs, and also the only place where a table with the same tag can be.
    auto place = std::lower_bound(m_tables.begin(), m_tables.end(), tag,
                                  [](const auto& known, uint32_t tag) { return getTag(*known) < tag; });
    if (place != m_tables.end() && getTag(**place) == tag)
        throwError(errUndefined);
    m_tables.insert(place, std::move(table));
}

std::vector<uint8_t> COTFPackager::makeDirectory() {
    auto count = uint16_t(m_tables.size());
    Font::TTHeadTable* head = nullptr;
    bool isCFF = false;
    for (const auto& table : m_tables) {
        isCFF |= getTag(*table) == tagOf("CFF ");
        if (getTag(*table) == tagOf("head"))
            head = dynamic_cast<Font::TTHeadTable*>(table.get());
    }
    // This also stops an empty font, so the count is at least one below, and a 'head' table of
    // another class than TTHeadTable.
    if (!head)
        throwError(errFontProcessing);

    // The directory counts 'head' as if it had no checksum of the whole.
    head->checkSumAdjustment = 0;
    std::vector<uint8_t> directory(12 + 16 * size_t(count));
    // The header helps readers with a binary search, in terms of the largest power of two within
    // the count. Ten tables give the power 8, and so the fields 128, 3 and 32.
    uint16_t power = std::bit_floor(count);
    FieldWriter writer(directory.data(), dizBigEndian);
    visitFields(writer, isCFF ? tagOf("OTTO") : uint32_t(0x10000), count, uint16_t(16 * power),
                uint16_t(std::countr_zero(power)), uint16_t(16 * (count - power)));
    auto offset = uint32_t(directory.size());
    uint32_t sum = 0;
    for (const auto& table : m_tables) {
        uint32_t checksum = table->calcChecksum();
        int32_t size = table->getPackedSize();
        if (size < 0)
            throwError(errFontProcessing);
        visitFields(writer, getTag(*table), checksum, offset, uint32_t(size));
        // The directory has the size without padding, but the next table starts after the padding.
        // With ten tables the first offset is 12 + 160 = 172.
        offset += uint32_t(size + table->getPaddingSize());
        sum += checksum;
    }
    // The sum wraps around at 32 bits, as sfnt checksums do. The directory's size is a multiple of
    // four, so the last read ends exactly at its end.
    for (size_t i = 0; i < directory.size(); i += 4)
        sum += dizReadUInt32(&directory[i], dizBigEndian);
    head->checkSumAdjustment = 0xb1b0afba - sum;
    return directory;
}

CEDLString COTFPackager::write() {
    const std::vector<uint8_t> directory = makeDirectory();
    CEDLString file(directory.begin(), directory.end());
    for (const auto& table : m_tables) {
        const uint8_t* bytes = table->pack(dizBigEndian);
        if (!bytes)
            throwError(errFontProcessing);
        file.append(reinterpret_cast<const char*>(bytes), size_t(table->getPackedSize()));
        file.append(size_t(table->getPaddingSize()), '\0');
    }
    return file;
}

void COTFPackager::write(const shared_ptr<IOutputStream>& stream) {
    if (!stream)
        throwError(errBadArguments);
    // The directory is made before the stream is opened, so a font that can't be packed throws
    // without touching the stream.
    const std::vector<uint8_t> directory = makeDirectory();
    stream->open();
    stream->completeWriteOrThrow(directory.data(), int32_t(directory.size()));
    for (const auto& table : m_tables)
        if (!table->write(stream))
            throwError(errWrite);
    stream->close();
}

} // namespace DIZ
