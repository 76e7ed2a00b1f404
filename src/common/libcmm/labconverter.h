// Lab spaces of documents, which have white points and ranges of their own, against the engine's XYZ.
#pragma once

#include "controller/ircobject.h"
#include "dom/domtypes.h"

namespace DIZ {

class IDOMColorSpaceLAB;

// XYZ values are halved, so that 0 to 2 becomes 0 to 1. Pixels are stride values apart; the third of each is followed
// by what is carried over. In place, too.
class CLabXyzConverter : public IRCObject {
public:
    explicit CLabXyzConverter(const IDOMColorSpaceLAB& space);

    void labToXyz(const float* lab, float* xyz, uint32_t count, uint32_t stride, int32_t intent) const;
    void xyzToLab(const float* xyz, float* lab, uint32_t count, uint32_t stride, int32_t intent) const;

private:
    using Triple = float[3];
    static void multiply(const float (&matrix)[3][3], const Triple& in, Triple& out);

    float m_white[3];
    float m_aMin, m_aMax, m_bMin, m_bMax;
    bool m_isD50;
    float m_toD50[3][3], m_fromD50[3][3]; // chromatic adaptation
};

} // namespace DIZ
