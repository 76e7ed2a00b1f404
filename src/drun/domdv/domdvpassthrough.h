// Images of PDF files as brushes, without decoding them: whoever reads such an image decodes it.
#pragma once

#include "drun/domdv/domdvinstance.h"

#include "dom/paint/domimagebrush.h"
#include "dom/resources/domimage.h"

namespace rip {
struct pdf_stream;
}

namespace DrunVexa {

class CPassthroughImage {
public:
    // Stencils are painted with `currentBrush`.
    CPassthroughImage(CDomDevice& device, const shared_ptr<DIZ::IDOMBrush>& currentBrush)
        : m_device(device), m_currentBrush(currentBrush) {}

    // Makes the brush that fills the unit square under the given matrix. Throws if the stream is no proper image.
    shared_ptr<DIZ::IDOMImageBrush> makeBrush(const rip::pdf_stream& stream, const Matrix& matrix);
    bool hasOwnMask() const { return m_hasOwnMask; } // It tells of the image that was made last.

private:
    struct CImage {
        shared_ptr<DIZ::IDOMImage> image;
        DIZ::Rect viewbox;
    };
    struct CFilters;

    shared_ptr<DIZ::IDOMImageBrush> makeBrush(const rip::pdf_stream& stream, const Matrix& matrix, bool isAlternate);
    CImage getImage(const rip::pdf_stream& stream, bool inverted, bool softMask);
    CImage makeImage(const rip::pdf_stream& stream, const shared_ptr<DIZ::IDOMColorSpace>& space, bool inverted,
                     bool softMask, bool stencil);
    CFilters getFilters(const rip::pdf_stream& stream, const shared_ptr<DIZ::IDOMColorSpace>& space);
    shared_ptr<IPDFObject> getExtraKeys(const rip::ps_dict& dictionary);
    DIZ::IDOMImageBrush::Alternates getAlternates(const rip::ps_dict& dictionary);
    using Params = DIZ::IDOMPDFImage::DecodeParams::value_type;

    int32_t getInt(const rip::ps_dict* dictionary, rip::ps_value key, int32_t otherwise) const;
    bool getBool(const rip::ps_dict* dictionary, rip::ps_value key, bool otherwise = false) const;
    Params readParams(DIZ::eDOMImageType kind, const rip::ps_dict* params,
                      const shared_ptr<DIZ::IDOMColorSpace>& space) const;
    // The number of components is 0 when it isn't known.
    DIZ::IDOMPDFImage::ColorKeys getColourKeys(const rip::ps_dict& dictionary, uint32_t components) const;
    shared_ptr<DIZ::IDOMImage> removeMatte(const shared_ptr<DIZ::IDOMImage>& image, const rip::ps_dict& dictionary,
                                           const shared_ptr<DIZ::IDOMImage>& mask,
                                           const rip::ps_dict& maskDictionary) const;
    shared_ptr<DIZ::IDOMImageBrush> makePlainBrush(const CImage& image, const rip::ps_dict& dictionary);
    shared_ptr<DIZ::IDOMImageBrush> makeMaskedBrush(const CImage& mask, const rip::ps_dict& dictionary,
                                                    const shared_ptr<DIZ::IDOMBrush>& paint);

    CDomDevice& m_device;
    const shared_ptr<DIZ::IDOMBrush> m_currentBrush;
    bool m_hasOwnMask = false;
};

} // namespace DrunVexa
