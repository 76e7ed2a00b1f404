// The engine's paths as geometries of the page model.
#pragma once

#include "controller/values/edlvector.h"
#include "dom/geometry/domcompactgeometry.h"
#include "dom/nodes/domglyphs.h"
#include "dom/domtypes.h"
#include "drun/engineterms.h"
#include "rip/graphics/path.h"

namespace DrunVexa {

using DIZ::shared_ptr;
using DIZ::toMatrix;

inline constexpr DIZ::Rect unitSquare{0, 0, 1, 1};

// Counts what the page model keeps of the page that is being read. Throws errTooMuchWork when a few bytes of the
// document have unpacked to more than it can mean.
void keepForPage(rip::rip_context* ctx, uint64_t bytes);

// A path as marks use it.
struct CPath {
    shared_ptr<DIZ::IDOMPathGeometry> geometry;
    bool isEmpty = false;     // As a clip, an empty path hides everything.
    bool isRectangle = false; // Only an upright rectangle counts.
};

// Converts the paths of one instance. Fill and stroke of the same path share its points.
class CPathConverter {
public:
    CPathConverter() = default;
    ~CPathConverter();
    CPathConverter(const CPathConverter&) = delete;
    CPathConverter& operator=(const CPathConverter&) = delete;

    // The caller must leave the path unchanged until the next one is set.
    void set(rip::rip_context* ctx, rip::rip_path* path, rip::fill_rule rule);
    bool hasPath() const { return m_path != nullptr; }
    const rip::rip_path& getEnginePath() const { return *m_path; }
    // The transform maps device space to that of the marks. Throws errUndefined for a damaged path.
    CPath convert(DIZ::IEDLClassFactory* factory, const DIZ::Matrix& transform);

private:
    void readPoints();
    bool findRectangle(DIZ::CDOMRectPathGeometryData& rect) const;

    rip::rip_context* m_context = nullptr;
    rip::rip_path* m_path = nullptr; // The converter holds a reference to it.
    rip::fill_rule m_rule = rip::fill_rule::nonzero;
    bool m_pointsRead = false;
    DIZ::CDOMPointsList m_points;
};

} // namespace DrunVexa
