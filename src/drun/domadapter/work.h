// The work of painting is counted, because a small document can repeat its content without end.
#pragma once

#include "controller/values/geometry.h"
#include "dom/domtypes.h"
#include "drun/domadapter/userspace.h"

namespace DIZ::domadapter {

class CWork : CPainterPart {
public:
    CWork(rip_context* ctx, CPageContext& page, const CUserSpace& space) : CPainterPart(ctx, page), m_space(space) {}

    // Counts what is about to be painted, in marks. Returns false if it has to be left out, because the page has drawn
    // too much again and again.
    bool countWork(double work);
    // Counts the pixels of a mark or group as work. The bounds are in user space, and unknown if they are empty.
    void countPixels(const Rect& bounds, bool areComposited);
    // Counts those that the outline of a path covers. The pen's width is in pixels, and 0 for a fill.
    void countOutline(const rip_path& outline, double penWidth, const IDOMBrush& brush);

private:
    // Large marks that show once make no room for others: they take long enough. Those of a cell may show again.
    bool countsPixels() const { return !m_page.output && (m_page.repeats || m_around.isInCell); }
    void countPixels(double pixels, bool areComposited);

    const CUserSpace& m_space;
};

} // namespace DIZ::domadapter
