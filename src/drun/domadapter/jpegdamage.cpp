/*
 * Looks up the JPEG file behind an image, has its bytes examined unless its properties already
 * hold a verdict, and reports a loss that depends on that verdict.
 */
#include "drun/domadapter/jpegdamage.h"

#include "controller/losses.h"
#include "controller/streams/edlstream.h"
#include "controller/values/edlbuffer.h"
#include "dom/resources/domimage.h"
#include "drun/domadapter/imagearea.h"
#include "rip/images/filters/codecs.h"

#include <mutex>

namespace DIZ::domadapter {

using rip::jpeg_health;

void reportDamagedJPEG(const shared_ptr<IDOMImage>& image, bool isCopied) {
    auto* const file = dynamic_cast<IDOMJPEGImage*>(originOf(image));
    if (!file)
        return;
    // The bands of a page ask for the same file at once, and pages for different ones.
    static std::mutex locks[16];
    // Held from the lookup to the store, so a second band waits and then finds the verdict. Files
    // that share a lock merely wait for each other.
    const std::lock_guard lock(locks[std::hash<void*>()(file) / alignof(std::max_align_t) % std::size(locks)]);
    const shared_ptr<IDOMImageProperties> properties = file->getImageProperties();
    int32_t known = 0;
    if (!properties->getInt(u"Health", known)) {
        CEDLBuffer bytes;
        if (const shared_ptr<IInputStream> stream = file->getStream();
            stream && IInputStream::readAllToBuffer(stream, bytes))
            known = int32_t(rip::jpeg_examine({bytes.data(), bytes.size()}));
        // Also reached when the stream can't be opened or read, so that later calls don't try
        // again.
        properties->setInt(u"Health", known);
    }
    // Stands outside the block above, so a stored verdict is reported again on each call.
    if (jpeg_health(known) == jpeg_health::wrong_in_parts)
        reportLoss({"A JPEG image is damaged; parts of it are wrong", nullptr});
    else if (jpeg_health(known) == jpeg_health::cut_short && isCopied)
        reportLossOf(lossImageInPart, file);
}

} // namespace DIZ::domadapter
