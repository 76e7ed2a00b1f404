#include "drun/domadapter/work.h"

#include "dom/paint/dombrush.h"
#include "rip/displaylist/store.h"
#include "rip/graphics/pagerecord.h"
#include "rip/graphics/path.h"
#include "rip/kernel/losses.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace DIZ::domadapter {

bool CWork::countWork(double work) {
    // Large maps repeat their symbols, and sheets their labels, so what stands in the document makes room.
    constexpr double room = 5;
    return rip_may_repeat(m_ctx, m_page.repeats ? work : -room * work) || !m_page.repeats;
}

void CWork::countPixels(const Rect& bounds, bool areComposited) {
    if (!countsPixels())
        return;
    const Rect area = m_space.visibleArea(bounds);
    countPixels(std::max(0.0, area.width) * std::max(0.0, area.height), areComposited);
}

void CWork::countPixels(double pixels, bool areComposited) {
    const page_params* device = state().page_device;
    if (!device)
        return;
    constexpr double opaque = 1.0 / 2000, composited = 1.0 / 200; // the work for a pixel
    // Sheets of labels show each of them many times, and must be whole in the finest pixels, too. So a mark over the
    // whole page is never more than a fortieth of what may repeat.
    constexpr double wholePage = 75'000;
    // The cells of patterns may be far larger than the page. In this order the result is a number, even if the pixels
    // are not.
    const pixel_box& paper = device->device_box;
    const double most = static_cast<double>(paper.x1 - paper.x0) * (paper.y1 - paper.y0);
    const double work = std::min(most, pixels) * std::min(areComposited || m_around.softMaskDepth ? composited : opaque,
                                                          wholePage / std::max(most, 1.0));
    if (m_around.isInCell)
        m_ctx->lists->cell_work += work;
    if (m_page.repeats)
        countWork(work);
}

// Drawings have thousands of lines that go far across the page, and yet cover little of it.
void CWork::countOutline(const rip_path& outline, double penWidth, const IDOMBrush& brush) {
    if (!countsPixels())
        return;
    double length = 0, area = 0;
    double doubleArea = 0; // That of the current subpath, negative if it runs clockwise.
    device_point start;
    const auto addLine = [&](float x0, float y0, float x1, float y1) {
        length += std::abs(x1 - x0) + std::abs(y1 - y0);
        doubleArea += double{x0 - start.x} * (y1 - start.y) - double{x1 - start.x} * (y0 - start.y);
    };
    bool begins = true;
    for (uint32_t i = 0; i < outline.count; ++i) {
        const path_op op = outline.ops[i];
        const path_slot& line = outline.slots[i];
        if (std::exchange(begins, false))
            start = {line.x0, line.y0};
        if (op == path_op::line || op == path_op::close) {
            addLine(line.x0, line.y0, line.x1, line.y1);
        } else if (op == path_op::curve) {
            const path_slot& rest = outline.slots[++i];
            addLine(line.x0, line.y0, line.x1, line.y1);
            addLine(line.x1, line.y1, rest.x0, rest.y0);
            addLine(rest.x0, rest.y0, rest.x1, rest.y1);
        }
        if (op == path_op::move || op == path_op::close || i + 1 == outline.count) {
            area += std::abs(std::exchange(doubleArea, 0)) / 2;
            begins = true;
        }
    }
    const device_box &box = outline.box, &clip = state().clip->box;
    const auto extent = [](double from, double to) { return std::max(to - from, 0.0) + 1; };
    const double all = extent(box.x0, box.x1) * extent(box.y0, box.y1);
    const double seen = extent(std::max(box.x0, clip.x0), std::min(box.x1, clip.x1)) *
                        extent(std::max(box.y0, clip.y0), std::min(box.y1, clip.y1));
    const double covered = penWidth > 0 ? length * penWidth : length + area;
    // A pixel of a gradient or an image takes about as long as one that is composited.
    countPixels(std::min(seen, covered * seen / all),
                isComposited() || brush.getBrushType() != eSolidColorBrush || brush.getOpacity() < 1);
}

} // namespace DIZ::domadapter
