// Keeps the coefficients of huge JPEG images in the temporary store. libjpeg would have them all in memory, which takes
// two bytes for each sample. Only this folder's sources include this header.
#pragma once

#include "controller/streams/tempstore.h"

#include <cstdio>
#include <jpeglib.h>
#include <memory>
#include <vector>

namespace DIZ {

class CStoredCoefficients {
public:
    explicit CStoredCoefficients(const shared_ptr<IEDLTempStore>& store) : m_store(store) {}

    // Makes an array that the library takes for one of its own.
    jvirt_barray_ptr createArray(uint32_t blocksPerRow, uint32_t rows, uint32_t mostRowsAtOnce);
    // Has a decoder or an encoder find the rows of such arrays.
    static void giveAccess(jpeg_memory_mgr& memory);

private:
    // Some rows of it are in memory.
    struct CArray {
        shared_ptr<IRAInputOutputStream> stream;
        uint32_t rows, rowsInMemory;
        size_t rowBytes;
        std::vector<JCOEF> strip;
        std::vector<JBLOCKROW> rowStarts; // in the strip
        uint32_t first = 0;               // row in the strip
        uint32_t stored = 0;              // This many rows are in the stream. The others are zeros.
        bool isLoaded = false, isChanged = false;

        JBLOCKARRAY access(uint32_t from, uint32_t count, bool writes);
        void save();
    };

    const shared_ptr<IEDLTempStore> m_store;
    std::vector<std::unique_ptr<CArray>> m_arrays;
};

} // namespace DIZ
