/*
 * Sizes the heap block of a CEDLBuffer to its exact length, with a null pointer for length 0, and
 * raises its errors.
 */
#include "controller/values/edlbuffer.h"

#include "controller/edlerror.h"

#include <cstdlib>

namespace DIZ {

void CEDLBuffer::resize(uint32_t length) {
    if (length == m_length)
        return;
    if (length == 0) {
        std::free(m_data);
        m_data = nullptr;
    } else {
        // A failed realloc keeps the old block, so its null result must not overwrite m_data.
        void* data = std::realloc(m_data, length);
        if (!data)
            throwError(errOutOfMemory);
        m_data = static_cast<uint8_t*>(data);
    }
    m_length = length;
}

void CEDLBuffer::throwAccessError() { throwError(errUndefined); }

} // namespace DIZ
