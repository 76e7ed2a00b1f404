/*
 * Copies an image frame row by row into a JPEG, PNG or TIFF stream. Each public function refuses a
 * null frame or output, creates the encoder for its format and hands that encoder's frame writer
 * to one shared loop. The loop passes on the frame's properties before it begins, then copies the
 * rows and flushes, so the formats differ only in their encoder and its options.
 */
#include "dom/resources/domimagewriter.h"

#include "common/libpack/imagecodec.h"
#include "controller/values/edlbuffer.h"
#include "controller/edlerror.h"
#include "controller/isession.h"
#include "dom/paint/domcolorspace.h"
#include "dom/resources/domimage.h"

namespace DIZ {

namespace {

void writeFrame(IImageFrame& frame, IImageFrameWriter& writer) {
    writer.setWidth(frame.getWidth());
    writer.setHeight(frame.getHeight());
    writer.setBitsPerComponent(frame.getBitsPerComponent());
    writer.setExtraChannelType(frame.getExtraChannelType());
    writer.setXResolution(frame.getXResolution());
    writer.setYResolution(frame.getYResolution());
    writer.setColorSpace(frame.getColorSpace());
    writer.begin();
    // One buffer serves all rows: each read overwrites the row before, which the writer has been
    // given by then.
    CEDLBuffer row(frame.getRowBytes());
    for (uint32_t rows = frame.getHeight(); rows; --rows) {
        frame.readScanLine(row.data(), row.length());
        writer.writeScanLine(row.data(), row.length());
    }
    writer.flush();
}

void check(const shared_ptr<IImageFrame>& frame, const shared_ptr<IOutputStream>& output) {
    if (!frame || !output)
        throwError(errBadArguments);
}

} // namespace

void writeImageFrameAsJPEG(const shared_ptr<ISession>&, const shared_ptr<IImageFrame>& frame,
                           const shared_ptr<IOutputStream>& output, int32_t quality) {
    check(frame, output);
    // The encoder and its writer are temporaries, which live until writeFrame has returned.
    writeFrame(*frame, *createJPEGImageEncoder(output, createJPEGOptions(quality))->createFrameWriter());
}

void writeImageFrameAsPNG(const shared_ptr<ISession>&, const shared_ptr<IImageFrame>& frame,
                          const shared_ptr<IOutputStream>& output) {
    check(frame, output);
    writeFrame(*frame, *createPNGImageEncoder(output)->createFrameWriter());
}

void writeImageFrameAsTIFF(const shared_ptr<ISession>& root, const shared_ptr<IImageFrame>& frame,
                           const shared_ptr<IOutputStream>& output, IDOMTIFFImage::eCompression compression,
                           int32_t prediction, bool bigTiff) {
    check(frame, output);
    // The check has to come first, as the frame is already read here to choose the options.
    auto options = createTIFFOptions(compression, prediction, bigTiff, frame->getBitsPerComponent() == 1,
                                     frame->getNumChannels() == 1);
    writeFrame(*frame, *createTIFFImageEncoder(root, output, options)->createFrameWriter());
}

} // namespace DIZ
