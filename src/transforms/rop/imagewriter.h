// Turns computed pixels into a brush of the page model.
#pragma once

#include "dom/domtypes.h"
#include "drun/storedimage.h"

#include <optional>

namespace DIZ {
class IDOMBrush;
}

namespace DrunVexa {

class IDrunVexa;

// The values in a row of a mask. They are those of ink and paper, so that a new gray buffer is wholly transparent.
inline constexpr uint8_t opaquePixel = 0, transparentPixel = 255;

// Takes the rows of a rectangle of the device from the top down, and keeps them in the temporary store.
class CRopImageWriter {
public:
    CRopImageWriter(IDrunVexa& root, const DIZ::shared_ptr<DIZ::IDOMColorSpace>& space, const DIZ::CDOMIntRect& area,
                    bool isMasked);

    // The mask has a byte for each pixel. It is read only if the writer is masked.
    void writeRow(const uint8_t* pixels, const uint8_t* mask);
    // Returns an image brush, within a masked brush if any pixel was transparent. The matrix leads from the device to
    // the space of the node that gets the brush.
    DIZ::shared_ptr<DIZ::IDOMBrush> finish(const DIZ::Matrix& fromDevice);

private:
    void writeColors(const uint8_t* pixels, const uint8_t* mask);

    IDrunVexa& m_root;
    const DIZ::CDOMIntRect m_area;
    const size_t m_numComponents;
    DIZ::CStoredImageWriter m_image;
    std::optional<DIZ::CStoredImageWriter> m_mask;
    std::vector<uint8_t> m_bits;   // one row of the mask
    std::vector<uint8_t> m_colors; // the last row of the image; empty before the first opaque pixel
    int32_t m_missingRows = 0;     // rows of the image that wait for the first opaque pixel
    bool m_hasTransparentPixel = false;
};

} // namespace DrunVexa
