/*
 * Lets libjpeg work on coefficient arrays that lie mostly in temporary streams. createArray hands
 * out a pointer disguised as the library's own type, and giveAccess replaces the library's access
 * function with one that turns it back. An access returns row pointers into a strip held in
 * memory; when the strip has to move, save first puts changed rows into the stream.
 */
#include "common/libpack/jpegcoefficients.h"

#include "controller/edlerror.h"

#include <algorithm>

namespace DIZ {

jvirt_barray_ptr CStoredCoefficients::createArray(uint32_t blocksPerRow, uint32_t rows, uint32_t mostRowsAtOnce) {
    constexpr uint32_t usualRows = 16;
    auto array = std::make_unique<CArray>();
    array->stream = m_store->createReaderWriter();
    array->stream->open();
    array->rows = rows;
    array->rowsInMemory = std::min(rows, std::max(mostRowsAtOnce, usualRows));
    const size_t rowCoefficients = size_t(blocksPerRow) * DCTSIZE2;
    array->rowBytes = rowCoefficients * sizeof(JCOEF);
    array->strip.resize(rowCoefficients * array->rowsInMemory);
    for (uint32_t row = 0; row < array->rowsInMemory; ++row)
        array->rowStarts.push_back(reinterpret_cast<JBLOCKROW>(&array->strip[row * rowCoefficients]));
    // The array keeps its address when m_arrays grows, which the pointer given to libjpeg relies
    // on.
    m_arrays.push_back(std::move(array));
    return reinterpret_cast<jvirt_barray_ptr>(m_arrays.back().get());
}

void CStoredCoefficients::giveAccess(jpeg_memory_mgr& memory) {
    memory.access_virt_barray = [](j_common_ptr, jvirt_barray_ptr array, JDIMENSION from, JDIMENSION count,
                                   boolean writes) {
        return reinterpret_cast<CArray*>(array)->access(from, count, writes);
    };
}

JBLOCKARRAY CStoredCoefficients::CArray::access(uint32_t from, uint32_t count, bool writes) {
    if (count > rowsInMemory || from > rows - count)
        throwError(errImageDecode, "The image has no such coefficients");
    if (!isLoaded || from < first || from + count > first + rowsInMemory) {
        save();
        // Near the end the strip stays full: of 100 rows with 16 in memory, a request from 96
        // loads 84 to 99.
        first = std::min(from, rows - rowsInMemory);
        // With 20 rows stored and a strip of 16 to 31, known is 4, and the other rows stay zero.
        const uint32_t known = std::clamp(stored, first, first + rowsInMemory) - first;
        std::fill(strip.begin(), strip.end(), JCOEF(0));
        stream->seekOrThrow(int64_t(first * rowBytes));
        for (uint32_t row = 0; row < known; ++row)
            stream->completeReadOrThrow(rowStarts[row], int32_t(rowBytes));
        isLoaded = true;
    }
    isChanged = isChanged || writes;
    return &rowStarts[from - first];
}

void CStoredCoefficients::CArray::save() {
    if (!std::exchange(isChanged, false))
        return;
    // Rows skipped between the stored ones and the strip are written as zeros, so that the stream
    // has no gap.
    const std::vector<uint8_t> zeros(stored < first ? rowBytes : 0);
    stream->seekOrThrow(int64_t(std::min(stored, first) * rowBytes));
    for (; stored < first; ++stored)
        stream->completeWriteOrThrow(zeros.data(), int32_t(rowBytes));
    for (const JBLOCKROW row : rowStarts)
        stream->completeWriteOrThrow(row, int32_t(rowBytes));
    stored = std::max(stored, first + rowsInMemory);
}

} // namespace DIZ
