// An encoded image has data that is compressed in a way that the written PDF may have, too. The data is copied, not
// decoded.
#pragma once

#include "dom/resources/domimage.h"
#include "rip/distiller/images/images.h"

#include <optional>
#include <vector>

namespace DIZ::domadapter {

class CEncodedImage {
public:
    // These return nothing for an image that has to be decoded. They read none of the data.
    static std::optional<CEncodedImage> ofPicture(IEDLClassFactory* factory, shared_ptr<IDOMImage> image,
                                                  uint32_t jobFlags);
    // The image has one bit for each sample, and 1 where it lets paint through. If it may be plain, samples without any
    // compression do, too.
    static std::optional<CEncodedImage> ofMask(IEDLClassFactory* factory, shared_ptr<IDOMImage> image,
                                               uint32_t jobFlags, bool mayBePlain);

    // The space is null when only the data tells it.
    const shared_ptr<IDOMColorSpace>& getSpace() const { return m_space; }

    // These read the data. What they put into the record points into this object.
    void describePicture(rip::dist_encoded_image& record);
    // Returns false if the mask lacks data, so that it can't be copied.
    [[nodiscard]] bool describeMask(rip::dist_encoded_image& record);

private:
    explicit CEncodedImage(IEDLClassFactory* factory) : m_factory(factory) {}
    bool takeFilters(const shared_ptr<IDOMPDFImage>& image, uint32_t jobFlags);
    rip::dist_encoded_source readSource();
    void reportDamage() const;

    IEDLClassFactory* m_factory;
    shared_ptr<IDOMImage> m_image; // This image has the data.
    shared_ptr<IDOMColorSpace> m_space;
    int32_t m_width = 0, m_height = 0, m_bits = 0, m_softMaskInData = 0;
    bool m_paintsOnes = false;
    rip::dist_array m_filters, m_parameters;
    shared_ptr<IInputStream> m_globals;
    std::vector<float> m_decode;
    std::vector<uint32_t> m_keyLow, m_keyRange;
    std::string m_data, m_globalsData;
};

} // namespace DIZ::domadapter
