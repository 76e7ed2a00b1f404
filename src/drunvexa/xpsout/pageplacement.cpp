/*
 * Finds the rotation of a page first and then, from the size that the page has once turned, the
 * scale and shift that fit it into a required size.
 */
#include "drunvexa/xpsout/pageplacement.h"

#include "drunvexa/page.h"

#include "controller/values/pvalue.h"
#include "dom/nodes/dompage.h"

#include <optional>

using namespace DIZ;

namespace DrunVexa {

namespace {

// Returns nothing unless the page has both as real numbers.
std::optional<Point> findPair(const IDOMNode& page, std::string_view xKey, std::string_view yKey) {
    PValue x, y;
    if (page.getProperty(xKey, x) && page.getProperty(yKey, y) && x.kind() == PValue::real && y.kind() == PValue::real)
        return Point{x.getDouble(), y.getDouble()};
    return std::nullopt;
}

} // namespace

CPagePlacement::CPagePlacement(const IDOMFixedPage& page, int32_t degrees)
    : quarterTurns(countQuarterTurns(degrees)), width(std::max(page.getWidth(), 1.0)),
      height(std::max(page.getHeight(), 1.0)),
      originOffset(findPair(page, "AnnotOffsetX", "AnnotOffsetY").value_or(Point())) {
    rotationMatrix = getQuarterTurns(quarterTurns, width, height);
    if (quarterTurns % 2)
        std::swap(width, height);

    Point size = findPair(page, "PlatformSDKRequiredWidth", "PlatformSDKRequiredHeight").value_or(Point());
    if (!(size.x > 0 && size.y > 0))
        return;
    // The required size is read as that of an upright page, so 595 by 842 gives an 842 by 595 page
    // the scale 1.
    if (width > height)
        std::swap(size.x, size.y);
    const double scale = std::min(size.x / width, size.y / height);
    // The smaller ratio wins and the rest is halved: 100 by 200 in 300 by 400 gets scale 2 and a
    // shift of 50 across.
    scaleMatrix = {scale, 0, 0, scale, (size.x - scale * width) / 2, (size.y - scale * height) / 2};
    width = std::max(size.x, 1.0);
    height = std::max(size.y, 1.0);
}

} // namespace DrunVexa
