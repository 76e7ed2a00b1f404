// Computes what one ROP group makes of the pixels beneath it.
#pragma once

#include "transforms/rop/ropgroup.h"
#include "transforms/rop/roprenderer.h"

namespace DrunVexa {

class IRop;

// An operand's paint over a whole area, whatever its own shape. It is white where it paints nothing. Only one strip of
// it is in memory at a time, so rows should be asked for from the top down.
class CRopOperand {
public:
    CRopOperand(CRopPaintContext& context, const shared_ptr<DIZ::IDOMNode>& node, const DIZ::Matrix& toDevice,
                const DIZ::CDOMIntRect& area);

    bool isSolid() const { return m_isSolid; }
    // The pixels are valid until the next call.
    const uint8_t* getRun(int32_t y, int32_t x0, int32_t x1);

private:
    void paintStrip(int32_t top);

    const shared_ptr<DIZ::IDOMNode> m_node;
    const shared_ptr<DIZ::IDOMBrush> m_brush; // It is null if the operand is a group.
    const bool m_isSolid;
    const DIZ::Matrix m_toDevice; // This leads from inside the node to the device.
    const DIZ::CDOMIntRect m_area;
    CRopBuffer m_strip;
    CRopRenderer m_renderer;
    CRopTilePtr m_tile; // It is null unless the brush repeats. Then no strips are needed.
    std::vector<uint8_t> m_run;
};

// Combines the operands of one group with the destination, run by run. It offers the result in three forms: a solid
// colour, an image, or a change of the destination in place.
class CRopOperation {
public:
    // The context's space is DeviceGray or DeviceRGB, and the matrix leads from inside the group to the device. The
    // clip isn't empty, and lies within the bounds of the source.
    CRopOperation(CRopPaintContext& context, const CRopGroup& group, const DIZ::Matrix& toDevice,
                  const DIZ::DrunShapePtr& clip);

    // Returns the pixels that the source touches within the clip.
    const DIZ::DrunShapePtr& getShape();
    // Returns the same, but so that filled paths which abut share no pixel. The bands of a gradient abut, and a pixel
    // that two of them inverted would show as a seam.
    DIZ::DrunShapePtr getSeamlessShape();

    // Tells whether solid operands leave every destination as it is.
    bool changesNothing();
    // Returns the source painted with one colour if that is the result, else null. This is so when the operands are
    // solid, and the destination is either of one colour or without effect.
    shared_ptr<DIZ::IDOMNode> findSolidResult(const CRopBuffer& destination);
    // Returns the source painted with an image of the result, which is masked where the operands are transparent.
    shared_ptr<DIZ::IDOMNode> createImageResult(const CRopBuffer& destination);
    // Returns the rectangle that the image of that result covers.
    DIZ::DrunShapePtr getImageArea();

    // Computes the result in place, within a part of the clip. The pixels that it paints are set to opaquePixel in
    // `painted`, which is a gray buffer or null. The caller has ruled out changesNothing.
    void applyTo(CRopBuffer& destination, const DIZ::DrunShape& shape, CRopBuffer* painted);

private:
    struct CRun {
        const uint8_t *pattern, *source; // An operand that isn't needed is null.
    };

    bool hasSolidOperands() const;
    CRun getOperands(int32_t y, int32_t x0, int32_t x1);
    CRun getSolidOperands();
    void makeMask(const CRun& run, int32_t count);
    CRopBuffer::Pixel getSolidResult(const CRopBuffer::Pixel& destination);
    // Leaves the result in m_result and, if the group is masked, its transparency in m_mask.
    void combineRun(const CRopBuffer& destination, int32_t y, int32_t x0, int32_t x1);

    CRopPaintContext& m_context;
    IDrunVexa& m_root;
    const CRopGroup m_group;
    const IRop& m_rop;
    const shared_ptr<DIZ::IDOMColorSpace> m_space;
    const uint32_t m_numComponents;
    const DIZ::Matrix m_toDevice;
    const DIZ::DrunShapePtr m_clip;
    DIZ::DrunShapePtr m_shape; // It is null until it is asked for.
    std::optional<CRopOperand> m_pattern, m_source;
    std::vector<uint8_t> m_destination, m_result, m_mask; // Each has room for one run.
};

} // namespace DrunVexa
