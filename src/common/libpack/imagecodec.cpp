/*
 * Supplies what frames share by default: skipping decodes rows into a scratch buffer, the channel
 * queries rest on the colour space and the extra channel type, and a writer refuses to be read.
 */
#include "common/libpack/imagecodec.h"

#include "controller/values/edlbuffer.h"
#include "controller/edlerror.h"
#include "controller/messages/abortscope.h"
#include "dom/paint/domcolorspace.h"

namespace DIZ {

void IImageFrame::skipScanLines(uint32_t count) {
    if (!count)
        return;
    CEDLBuffer row(getRowBytes());
    if (row.empty())
        throwError(errIndex);
    // Skipped rows are read like others, which leaves the frame where `count` reads would. An
    // abort is noticed before each.
    for (; count; --count) {
        DrunVexa::CAbortScope::throwIfAborted();
        readScanLine(row.data(), row.length());
    }
}

uint8_t IImageFrame::getNumChannels() { return uint8_t(getColorSpace()->getNumComponents() + hasExtraChannel()); }

bool IImageFrame::hasAlpha() {
    eExtraChannelType type = getExtraChannelType();
    return type == eECAlpha || type == eECPremultipliedAlpha;
}

bool IImageFrame::isMaskChannel(bool& fragmented) {
    eExtraChannelType type = getExtraChannelType();
    fragmented = type == eECFragmentedMask;
    return fragmented || type == eECMask;
}

void IImageFrameWriter::readScanLine(uint8_t*, uint64_t) { throwError(errUnsupported); }

} // namespace DIZ
