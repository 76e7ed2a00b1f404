// The brushes for colours and patterns, each made once.
#pragma once

#include "drunvexa/pcl5in/device/pattern.h"

#include "controller/values/edlcache.h"

namespace DIZ {
class IDOMBrush;
class IDOMImage;
class IDOMNode;
} // namespace DIZ

namespace DrunVexa::pcl5 {

// Says what the clear pixels of a one-colour pattern, and the white ones of a colour pattern, paint.
enum class ePatternGround : bool { transparent, white };

class CPcl5Brushes {
public:
    explicit CPcl5Brushes(DIZ::IEDLClassFactory* factory);
    ~CPcl5Brushes();

    shared_ptr<DIZ::IDOMBrush> getSolidBrush(const Pcl5Color& color);
    // The brush is for a node whose own space maps to device space by the matrix.
    shared_ptr<DIZ::IDOMBrush> getBrush(const Pcl5Color& color, const PatternDefinition& pattern,
                                        const Matrix& nodeToDevice, ePatternGround ground);

private:
    shared_ptr<DIZ::IDOMNode> getCell(const Pcl5Color& color, const PatternDefinition& pattern, ePatternGround ground);
    shared_ptr<DIZ::IDOMImage> createStencil(const PatternBitmap& bitmap, ByteSpan rows) const;
    shared_ptr<DIZ::IDOMImage> createWhitePixel() const;
    shared_ptr<DIZ::IDOMImage> createMaskOfColors(const PatternDefinition& pattern) const;
    shared_ptr<DIZ::IDOMImage> createColorImage(const PatternDefinition& pattern, ePatternGround ground) const;

    DIZ::IEDLClassFactory* const m_factory;
    DIZ::CEDLCache<shared_ptr<DIZ::IDOMBrush>> m_solidBrushes{256};
    DIZ::CEDLCache<shared_ptr<DIZ::IDOMNode>> m_cells{100};
};

// Creates an image whose rows are kept in memory. Its width and height are at most 65535.
shared_ptr<DIZ::IDOMImage> createTrivialImage(DIZ::IEDLClassFactory* factory,
                                              const shared_ptr<DIZ::IDOMColorSpace>& space, uint32_t bitsPerComponent,
                                              uint32_t width, uint32_t height, ByteSpan rows);

} // namespace DrunVexa::pcl5
