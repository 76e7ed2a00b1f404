// Conversion between the Lab spaces of documents, which have their own white points and ranges, and XYZ.
#pragma once

#include "controller/ircobject.h"
#include "dom/domtypes.h"

namespace DIZ {

class IDOMColorSpaceLAB;

// XYZ values are halved, so that 0 to 2 becomes 0 to 1. Pixels are `stride` values apart, and values after the third of
// a pixel are carried over. Source and destination may be the same.
class CLabXyzConverter : public IRCObject {
public:
    explicit CLabXyzConverter(const IDOMColorSpaceLAB& space);

    void labToXyz(const float* lab, float* xyz, uint32_t count, uint32_t stride, eRenderingIntent intent) const;
    void xyzToLab(const float* xyz, float* lab, uint32_t count, uint32_t stride, eRenderingIntent intent) const;

private:
    using Triple = float[3];
    static void multiply(const float (&matrix)[3][3], const Triple& in, Triple& out);

    float m_white[3];
    float m_aMin, m_aMax, m_bMin, m_bMax;
    bool m_isD50;
    float m_toD50[3][3], m_fromD50[3][3]; // These are the chromatic adaptation matrices.
};

} // namespace DIZ
