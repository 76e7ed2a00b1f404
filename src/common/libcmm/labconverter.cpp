/*
 * Converts pixels between Lab and halved XYZ relative to D50. The constructor reads the white
 * point and ranges of the Lab space and prepares one adaptation matrix for each direction. The two
 * conversion loops then only read this state, and they skip the adaptation when the white is
 * already D50 or the intent is absolute colorimetric.
 */
#include "common/libcmm/labconverter.h"

#include "controller/edlerror.h"
#include "dom/paint/domcolorspace.h"

#include <cmath>

namespace DIZ {

namespace {

constexpr float d50[3] = {0.9642f, 1.0f, 0.8249f};
// This matrix turns XYZ into the responses of the eye's cones.
constexpr float bradford[3][3] = {
    {0.8951f, 0.2664f, -0.1614f}, {-0.7502f, 1.7135f, 0.0367f}, {0.0389f, -0.0685f, 1.0296f}};
constexpr float inverseBradford[3][3] = {
    {0.9869929f, -0.1470543f, 0.1599627f}, {0.4323053f, 0.5183603f, 0.0492912f}, {-0.0085287f, 0.0400428f, 0.9684867f}};

// These are the CIE's cube root, which begins with a straight line, and its inverse.
float root(float t) { return t > 0.008856451679f ? std::cbrt(t) : 7.787037f * t + 0.137931034f; }
// Below about 0.138 the result is negative, which labToXyz clamps to zero.
float cube(float t) { return t >= 0.20689656f ? t * t * t : (t - 0.13793103f) * 0.12841855f; }

} // namespace

// The output is written while the input is still being read, so they must be different arrays.
void CLabXyzConverter::multiply(const float (&matrix)[3][3], const Triple& in, Triple& out) {
    for (int i = 0; i < 3; ++i)
        out[i] = matrix[i][0] * in[0] + matrix[i][1] * in[1] + matrix[i][2] * in[2];
}

CLabXyzConverter::CLabXyzConverter(const IDOMColorSpaceLAB& space) {
    space.getWhitePoint(m_white[0], m_white[1], m_white[2]);
    space.getRange(m_aMin, m_aMax, m_bMin, m_bMax);
    if (m_aMin == m_aMax || m_bMin == m_bMax)
        throwError(errBadColorSpace, "Invalid A or B component range in LAB color space");
    m_isD50 = true;
    for (int i = 0; i < 3; ++i)
        m_isD50 = m_isD50 && std::abs(m_white[i] - d50[i]) <= 0.001f;
    // Each cone's response is scaled by the ratio of its responses to the two whites.
    Triple answer, answerToD50;
    multiply(bradford, m_white, answer);
    multiply(bradford, d50, answerToD50);
    for (int i = 0; i < 3; ++i) {
        for (int j = 0; j < 3; ++j) {
            m_toD50[i][j] = m_fromD50[i][j] = 0;
            // The sum builds inverse Bradford × scales × Bradford, which takes the space's white
            // to D50; dividing by the scales gives the way back.
            for (int k = 0; k < 3; ++k) {
                // A zero response would divide by zero, so that cone stays unscaled. D50's own
                // responses are about 0.996, 1.020 and 0.818, so they give no zero scale for the
                // division below.
                float scale = answer[k] ? answerToD50[k] / answer[k] : 1;
                m_toD50[i][j] += inverseBradford[i][k] * scale * bradford[k][j];
                m_fromD50[i][j] += inverseBradford[i][k] / scale * bradford[k][j];
            }
        }
    }
}

void CLabXyzConverter::labToXyz(const float* lab, float* xyz, uint32_t count, uint32_t stride,
                                eRenderingIntent intent) const {
    bool adapt = !m_isD50 && intent != eIntentAbsoluteColorimetric;
    for (; count; --count, lab += stride, xyz += stride) {
        // For L = 100 and a = b = 0, x, y and z are 1, which gives the white itself. Adapted to
        // D50 and halved, it is about 0.482, 0.5, 0.412.
        float y = (std::clamp(lab[0], 0.0f, 100.0f) + 16) / 116;
        float x = y + std::clamp(lab[1], m_aMin, m_aMax) / 500, z = y - std::clamp(lab[2], m_bMin, m_bMax) / 200;
        Triple value = {cube(x) * m_white[0], cube(y) * m_white[1], cube(z) * m_white[2]}, adapted;
        multiply(m_toD50, value, adapted);
        for (int i = 0; i < 3; ++i)
            xyz[i] = std::clamp(adapt ? adapted[i] : value[i], 0.0f, 2.0f) / 2;
    }
}

void CLabXyzConverter::xyzToLab(const float* xyz, float* lab, uint32_t count, uint32_t stride,
                                eRenderingIntent intent) const {
    // This condition has to match the one in labToXyz, or a round trip would shift colours.
    bool adapt = !m_isD50 && intent != eIntentAbsoluteColorimetric;
    for (; count; --count, lab += stride, xyz += stride) {
        // Doubling undoes the halving. The pixel is copied before anything is written, which lets
        // both pointers be the same.
        Triple value = {xyz[0] * 2, xyz[1] * 2, xyz[2] * 2}, adapted;
        multiply(m_fromD50, value, adapted);
        float f[3];
        for (int i = 0; i < 3; ++i)
            f[i] = root(std::clamp(adapt ? adapted[i] : value[i], 0.0f, 2.0f) / m_white[i]);
        lab[0] = std::clamp(116 * f[1] - 16, 0.0f, 100.0f);
        lab[1] = std::clamp(500 * (f[0] - f[1]), m_aMin, m_aMax);
        lab[2] = std::clamp(200 * (f[1] - f[2]), m_bMin, m_bMax);
    }
}

} // namespace DIZ
