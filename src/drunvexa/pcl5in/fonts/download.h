// The bytes of a downloaded font header, character or symbol set.
#pragma once

#include "drunvexa/pcl5in/basics.h"

namespace DrunVexa::pcl5 {

// Throws the error for a malformed download. The registry catches it and does without the download.
[[noreturn]] inline void refuseDownload(DIZ::ErrorSite site = DIZ::errFontProcessing) { DIZ::throwError(site); }

// Reads big-endian fields at offsets, and refuses a download that ends before them.
class CDownload {
public:
    CDownload(ByteSpan bytes) : m_bytes(bytes) {}

    size_t size() const { return m_bytes.size(); }
    ByteSpan bytes(size_t offset, size_t count) const {
        if (offset > size() || count > size() - offset)
            refuseDownload();
        return m_bytes.subspan(offset, count);
    }
    ByteSpan from(size_t offset) const { return bytes(offset, size() - std::min(offset, size())); }

    uint8_t u8(size_t offset) const { return bytes(offset, 1)[0]; }
    int8_t s8(size_t offset) const { return int8_t(u8(offset)); }
    uint16_t u16(size_t offset) const { return uint16_t(u8(offset) << 8 | u8(offset + 1)); }
    int16_t s16(size_t offset) const { return int16_t(u16(offset)); }
    uint32_t u32(size_t offset) const { return uint32_t{u16(offset)} << 16 | u16(offset + 2); }
    uint64_t u64(size_t offset) const { return uint64_t{u32(offset)} << 32 | u32(offset + 4); }

private:
    ByteSpan m_bytes;
};

} // namespace DrunVexa::pcl5
