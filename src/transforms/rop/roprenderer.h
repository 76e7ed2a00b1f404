// Paints what the printer languages make into a buffer. Every mark is opaque.
#pragma once

#include "transforms/rop/unpackedimage.h"

#include "controller/values/edlcache.h"
#include "dom/paint/domcolorspace.h"
#include "platform/workbudget.h"

namespace DrunVexa {

using DIZ::shared_ptr;

class IDrunVexa;

// A tile has the pixels of a pattern that repeats along the axes of the device. One of its corners lies on the device's
// origin.
struct CRopTile {
    // Leaves the pixels as they are where the pattern has gaps.
    void paintRun(int32_t y, int32_t x0, int32_t x1, uint8_t* to) const;

    int32_t width, height;
    uint32_t numComponents;
    std::vector<uint8_t> pixels;      // The alpha stands behind the components.
    shared_ptr<DIZ::IDOMNode> visual; // The tile was drawn from this node. It may be null.
};
using CRopTilePtr = std::shared_ptr<const CRopTile>;

// How pixels are made decides how long they take.
enum class ePixelWork {
    flat,   // They have one colour, which buffers keep in cells.
    copied, // Whole rows are copied or combined.
    drawn,  // Each is looked up in an image, or drawn by the engine.
};

// All renderers of a page share this record.
struct CRopPaintContext {
    // Counts pixels that are painted or combined. A few bytes of a macro or a raster can ask for any number of them.
    // Throws errTooMuchWork when the page takes too much.
    void spendOnPixels(uint64_t count, ePixelWork work);

    IDrunVexa& root;
    const shared_ptr<DIZ::IDOMColorSpace> space; // All colours are converted to it.
    // A page may paint thousands of shapes with one pattern, and drawing a tile costs as much as a small page. The
    // limit is in bytes.
    DIZ::CEDLCache<CRopTilePtr> tiles{16 << 20};
    platform::work_budget budget{};
};

// Matrices lead to device pixels. Clips and shapes must lie in the buffer's area. Transparency groups, forms, gradients
// and shadings throw errGeneral.
class CRopRenderer {
public:
    using Shape = DIZ::DrunShapePtr;

    // The context's space has as many components as the buffer. Images reach `imageMargin` pixels beyond their edges,
    // as far as the shapes that are painted with them allow.
    CRopRenderer(CRopPaintContext& context, CRopBuffer& buffer, int32_t imageMargin = 0);

    // Throws errAborted after a node with the property "RopRenderStop".
    void renderNode(DIZ::IDOMNode& node, const DIZ::Matrix& matrix, const Shape& clip);
    void renderChildren(DIZ::IDOMNode& node, const DIZ::Matrix& matrix, const Shape& clip);
    // The matrix is that of the node that has the brush. With eIntentNone the space's own intent counts.
    void renderBrush(const Shape& shape, DIZ::IDOMBrush& brush, DIZ::eRenderingIntent intent,
                     const DIZ::Matrix& matrix);

    // Returns the tile of a brush that is a small pattern and repeats after whole pixels, else null.
    CRopTilePtr findTile(DIZ::IDOMBrush& brush, const DIZ::Matrix& matrix);

    // Returns the pixels that a geometry touches within the clip. A null geometry gives the clip.
    static Shape createDeviceShape(const shared_ptr<DIZ::IDOMPathGeometry>& geometry, const DIZ::Matrix& matrix,
                                   const Shape& clip);
    // Returns the pixels within the clip that a glyph run or a path paints, if its brush leaves no gaps.
    static Shape createShapeOfMark(IDrunVexa& root, DIZ::IDOMNode& mark, const DIZ::Matrix& matrix, const Shape& clip);

    // Returns the brush's colour in the renderer's space.
    CRopBuffer::Pixel getPixel(const DIZ::IDOMSolidColorBrush& brush, DIZ::eRenderingIntent intent) const;

private:
    // Callers that paint in strips come back with the same image, which is then decoded only once.
    struct CKeptImage {
        shared_ptr<DIZ::IRCObject> brush;
        DIZ::eRenderingIntent intent = DIZ::eIntentPerceptual;
        DIZ::Matrix toViewport; // This leads from the image's pixels to the viewport.
        std::optional<CUnpackedImage> pixels;
    };

    void renderGroup(DIZ::IDOMGroup& group, const DIZ::Matrix& matrix, const Shape& clip);
    void renderCharPathGroup(DIZ::IDOMCharPathGroup& group, const DIZ::Matrix& matrix, const Shape& clip);
    void renderPathNode(DIZ::IDOMPathNode& path, const DIZ::Matrix& matrix, const Shape& clip);
    void renderGlyphs(DIZ::IDOMGlyphs& glyphs, const DIZ::Matrix& matrix, const Shape& clip);

    // Returns the part of the shape that an image brush, whose matrix this is, may paint.
    Shape createImageShape(const Shape& shape, const DIZ::IDOMImageBrush& brush, const DIZ::Matrix& matrix) const;
    // Returns null if the image can't be opened.
    CKeptImage* unpack(DIZ::IDOMImageBrush& brush, DIZ::eRenderingIntent intent);
    void renderImageBrush(const Shape& shape, DIZ::IDOMImageBrush& brush, DIZ::eRenderingIntent intent,
                          const DIZ::Matrix& matrix);
    void renderMaskedBrush(const Shape& shape, DIZ::IDOMMaskedBrush& brush, DIZ::eRenderingIntent intent,
                           const DIZ::Matrix& matrix);
    void renderVisualBrush(const Shape& shape, DIZ::IDOMVisualBrush& brush, const DIZ::Matrix& matrix);
    void renderTiles(const Shape& shape, DIZ::IDOMTransformableBrush& brush, const DIZ::Matrix& matrix);
    void renderTilesInStrip(const DIZ::DrunShape& shape, DIZ::IDOMTransformableBrush& brush,
                            const DIZ::Matrix& toDevice);
    std::vector<uint8_t> drawTiles(DIZ::IDOMTransformableBrush& brush, const DIZ::Matrix& toDevice,
                                   const DIZ::CDOMIntRect& area);

    CRopPaintContext& m_context;
    IDrunVexa& m_root;
    DIZ::IEDLClassFactory* const m_factory;
    const shared_ptr<DIZ::IDOMColorSpace> m_space;
    CRopBuffer& m_buffer;
    const int32_t m_imageMargin;
    CKeptImage m_image, m_mask;
    uint32_t m_depth = 0; // The node that is being painted lies so deep.
};

} // namespace DrunVexa
