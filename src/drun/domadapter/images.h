// Image brushes: one picture, placed by its viewbox and viewport.
#pragma once

#include "dom/domtypes.h"
#include "drun/domadapter/brushes.h"

namespace DrunVexa {
class IPDFObject;
}

namespace DIZ::domadapter {

struct CImageParts;
struct CWrittenImage;

class CImages : CPainterPart {
public:
    CImages(rip_context* ctx, CPageContext& page, CUserSpace& space, CColors& colors, CBrushes& brushes)
        : CPainterPart(ctx, page), m_space(space), m_colors(colors), m_brushes(brushes) {}

    CPaintTask paintImage(IDOMImageBrush& brush, const CColorManagement& management);

private:
    // Sends the samples to the devices, row by row.
    CPaintTask paintRows(IDOMImageBrush& brush, const CColorManagement& management);
    void makeRoomFor(const shared_ptr<IDOMImage>& image, IImageFrame* frame);
    CPaintTask sendImage(const IDOMImageBrush& brush, CImageParts& parts, const CColorManagement& management);

    // ----- PDF jobs (outputimages.cpp)
    enum class eImageRole { painted, alternate, softMask };
    // `number` gets the device's number for the image, or -1 if it wasn't written.
    CPaintTask writeImage(shared_ptr<IDOMImageBrush> brush, CColorManagement management,
                          eImageRole role = eImageRole::painted, int32_t* number = nullptr, bool mayCopy = true);
    CPaintTask sendWholeImage(CWrittenImage& image, CColorManagement management, int32_t number, bool& refused);

    CUserSpace& m_space;
    CColors& m_colors;
    CBrushes& m_brushes;
};

// True if a brush with a soft mask is a picture of which the mask hides nothing. Many programs give each picture such a
// mask. All of it is read for that, once for all bands of a page that is rendered.
bool isWhollyOpaque(rip_context* ctx, CPageContext& page, IDOMBrush& brush);

// The alpha of an image may be a screen, or small text, that is finer than the page's pixels. Of single samples, it
// would become a coarse grid of dots. The brush that is returned shows such an image with the means of its samples. Any
// other brush is returned as it is.
shared_ptr<IDOMBrush> fitAlphaToPixels(rip_context* ctx, CPageContext& page, const shared_ptr<IDOMBrush>& brush);

// Returns the further entries of an image or a form, without those that the job's standard forbids. It returns null
// when none is left.
shared_ptr<DrunVexa::IPDFObject> getPermittedEntries(const shared_ptr<DrunVexa::IPDFObject>& entries,
                                                     uint32_t jobFlags);

} // namespace DIZ::domadapter
