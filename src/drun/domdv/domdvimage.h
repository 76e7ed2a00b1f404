// Gathers the rows of an image that the engine decodes.
#pragma once

#include "controller/values/edlvector.h"
#include "controller/values/geometry.h"
#include "dom/domtypes.h"
#include "rip/images/image.h"

#include <vector>

namespace DrunVexa {

using DIZ::shared_ptr;

class CDomDevice;

class CDomDvImageHandler {
public:
    CDomDvImageHandler(CDomDevice& device, const rip::image_record& image);
    ~CDomDvImageHandler();

    void addRow(const rip::image_record& image);
    // When the data has ended early, the image becomes the rows that it has. False: there is none.
    bool dropMissingRows();
    // Fills the unit square. currentBrush: what a stencil is painted with, in the square's space.
    shared_ptr<DIZ::IDOMBrush> finish(const shared_ptr<DIZ::IDOMBrush>& currentBrush);

    bool isStencil() const { return m_kind == rip::image_kind::stencil; }
    // From the unit square, its first row on top, to device space.
    const DIZ::Matrix& getMatrix() const { return m_matrix; }

private:
    // Samples as they come; rows that never do stay 0.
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
    DIZ::CEDLVector<float> m_decode; // empty: samples run over the space's ranges
    CPlane m_image, m_mask;
};

} // namespace DrunVexa
