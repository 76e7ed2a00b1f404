// These pictures are kept in the temporary store, and are never whole in memory.
#pragma once

#include "common/libpack/imagecodec.h"
#include "controller/streams/edlstream.h"
#include "dom/resources/domimage.h"

namespace DIZ {

// These are the two ends of an object of the temporary store. Close the output before the input is read.
struct CStoredStreams {
    CStoredStreams(ISession& session, bool compressed);
    // The bytes that the object takes, compressed or not.
    uint64_t getStoredBytes() const { return uint64_t(m_object->getLength()); }

    shared_ptr<IOutputStream> output;
    shared_ptr<IInputStream> input;

private:
    shared_ptr<IRAInputStream> m_object;
};

// A mark has this property if the picture that it is painted with was computed in the pixels of a printer.
inline constexpr std::string_view printerPixelsKey = "HasPrinterPixels";

// Makes an image of 96 pixels per inch from its rows.
class CStoredImageWriter {
public:
    CStoredImageWriter(ISession& session, const shared_ptr<IDOMColorSpace>& space, uint32_t width, uint32_t height,
                       uint8_t bitsPerComponent, eExtraChannelType extraChannel = eECNone,
                       eDOMImageType type = eImageNone);

    void writeRow(const uint8_t* row) { m_writer->writeScanLine(row, m_writer->getRowBytes()); }
    shared_ptr<IDOMImage> finish();

private:
    CStoredStreams m_streams;
    shared_ptr<IImageFrameWriter> m_writer;
    shared_ptr<IDOMImage> m_image;
};

} // namespace DIZ
