// Gathers the rows of an image that the engine decodes.
#pragma once

#include "controller/values/edlvector.h"
#include "controller/values/geometry.h"
#include "dom/domtypes.h"
#include "rip/graphics/image.h"

#include <vector>

namespace DrunVexa {

using DIZ::shared_ptr;

class CDomDevice;

class CDomDvImageHandler {
public:
    CDomDvImageHandler(CDomDevice& device, const rip::image_record& image);
    ~CDomDvImageHandler();

    void addRow(const rip::image_record& image);
    // If the data has ended early, this cuts the image down to the rows that it has. Returns false if there are none.
    bool dropMissingRows();
    // Makes the brush that fills the unit square. A stencil is painted with `currentBrush`, which lies in the square's
    // space.
    shared_ptr<DIZ::IDOMBrush> finish(const shared_ptr<DIZ::IDOMBrush>& currentBrush);

    bool isStencil() const { return m_kind == rip::image_kind::stencil; }
    // Returns the matrix from the unit square, with the first row on top, to device space.
    const DIZ::Matrix& getMatrix() const { return m_matrix; }

private:
    // A plane collects the samples as they come. Rows that never arrive stay 0.
    struct CPlane {
        int32_t width = 0, height = 0, bits = 8;
        int32_t rowsGiven = 0;
        size_t rowBytes = 0;
        std::vector<uint8_t> samples;

        void prepare(int32_t width, int32_t height, int32_t bits, int32_t components);
        void setRow(int32_t row, const uint8_t* data);
        void narrow(int32_t sourceBits, bool indexed);
    };
    shared_ptr<DIZ::IDOMImage> makeImage(CPlane& plane, const shared_ptr<DIZ::IDOMColorSpace>& space) const;

    CDomDevice& m_device;
    const rip::image_kind m_kind;
    const int32_t m_sourceBits;
    const bool m_interpolates, m_maskInterpolates;
    DIZ::Matrix m_matrix;
    shared_ptr<DIZ::IDOMColorSpace> m_space;
    DIZ::CEDLVector<float> m_decode; // It is empty if the samples span the space's ranges.
    CPlane m_image, m_mask;
};

} // namespace DrunVexa
