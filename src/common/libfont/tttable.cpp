#include "common/libfont/tttable.h"

#include "controller/values/byteorder.h"
#include "controller/streams/edlstream.h"
#include "controller/hostservices.h"

#include <cstring>

namespace DIZ::Font {

uint32_t TTTable::calcChecksum() {
    const uint8_t* bytes = pack(dizBigEndian);
    int32_t size = getPackedSize();
    if (size < 0 || !bytes)
        return 0;
    uint32_t sum = 0;
    for (; size >= 4; size -= 4, bytes += 4)
        sum += dizReadUInt32(bytes, dizBigEndian);
    uint8_t rest[4] = {};
    std::memcpy(rest, bytes, size_t(size));
    return sum + dizReadUInt32(rest, dizBigEndian);
}

bool TTTable::write(const shared_ptr<IOutputStream>& output) {
    const uint8_t* bytes = pack(dizBigEndian);
    int32_t size = getPackedSize();
    if (size < 0 || (size > 0 && !bytes)) {
        dizDebugMessage("DIZ::Font::TTTable::write", size < 0 ? "Could not get size for table" : "Pack failed!");
        return false;
    }
    static constexpr uint8_t padding[4] = {};
    if (!output->completeWrite(bytes, size))
        return false;
    if (!output->completeWrite(padding, getPaddingSize())) {
        dizDebugMessage("DIZ::Font::TTTable::write", "Failed to pad table!");
        return false;
    }
    return true;
}

} // namespace DIZ::Font
