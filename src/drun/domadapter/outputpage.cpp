// Pages of jobs that write documents, and the layers and tags on them.
#include "drun/domadapter/outputpainter.h"

#include "dom/domproperties.h"
#include "dom/nodes/contentdetails.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompage.h"
#include "drun/domadapter/enginevalues.h"
#include "drun/domadapter/outputstate.h"
#include "drun/domadapter/sdkobject.h"
#include "rip/graphics/adapterrequests.h"

namespace DIZ::domadapter {
namespace {

PValue propertyOf(const IDOMNode& node, std::string_view key) {
    PValue value;
    node.getProperty(key, value);
    return value;
}

void sendPagePlacement(rip_context* ctx, const IDOMFixedPage& page) {
    device_point origin{static_cast<float>(propertyOf(page, "MediaBoxOriginX").getDouble()),
                        static_cast<float>(propertyOf(page, "MediaBoxOriginY").getDouble())};
    check(dev_ask<control::adapter_offset>(ctx, origin));
    int32_t rotation = propertyOf(page, nodekey::rotate).getInt();
    check(dev_ask<control::adapter_rotation>(ctx, rotation));
    const PValue orientation = propertyOf(page, "ViewingOrientation");
    int32_t quarterTurns = orientation.kind() == PValue::empty ? -1 : orientation.getInt();
    check(dev_ask<control::adapter_orientation>(ctx, quarterTurns));
}

} // namespace

CPaintTask COutputPainter::paintPage(IDOMFixedPage& page) {
    COutputState& output = *m_page.output;
    ++output.pagesBegun;
    output.captures.clear();
    const shared_ptr<IDOMTransparencyGroup> group = page.getPageGroup();
    m_around = {.knockout = group && group->getKnockout()};
    m_page.blackPointCompensation = eBPCNone;
    m_page.pageHasTransparency = false; // Where the format has none, the page was flattened before it came here.
    state().paint_flags &= ~uint32_t{paint_stroke_adjust}; // strokes bring their own
    sendTransparency(true);
    co_await describePage(page);
    m_space.setPaper(page.getWidth(), page.getHeight());
    co_await paintNodes(page.firstChild());
}

CPaintTask COutputPainter::paintRun(IDOMNode* node, IDOMNode* end) {
    for (; node != end; node = node->nextSibling()) {
        countNode();
        co_await paintNode(*node); // A written file is whole, or there is none.
    }
}

CPaintTask COutputPainter::paintCell(IDOMNode& cell) { co_await paintNodes(&cell); }

CPaintTask COutputPainter::describePage(IDOMFixedPage&) { co_return; }

CPaintTask CPDFPainter::describePage(IDOMFixedPage& page) {
    m_page.pageHasTransparency = !(m_page.job_flags & dom_no_transparency_groups);
    sendPagePlacement(m_ctx, page);
    // The distiller looks for the page's group when the page ends.
    const shared_ptr<IDOMTransparencyGroup> group = page.getPageGroup();
    const shared_ptr<IDOMColorSpace> space = group ? m_colors.getBlendingSpace(*group) : nullptr;
    ps_value attributes = ps_null;
    if (m_page.pageHasTransparency && (space || m_around.knockout)) {
        if (space)
            co_await m_colors.setColorSpace(space);
        attributes = m_captures.makeGroupAttributes(space != nullptr, group->getIsolated(), group->getKnockout());
    }
    const ps_holder held(m_ctx, attributes);
    check(ps_dict_put(m_ctx, m_ctx->userdict, engineName(m_ctx, "PageGroupDict"), ps_ref(attributes)));
}

CPaintTask CPDFPainter::paintTagged(IDOMGroup& group) {
    shared_ptr<IRCObject> details = group.getOptionalContentDetails();
    if (!details)
        details = group.getMarkedContentDetails();
    if (!details) {
        co_await paintGroup(group);
        co_return;
    }
    // Even a sequence with nothing to see in it stays: the structure tree may refer to it.
    adapter_marks marks{true, toEngine(details.get())};
    const bool isPoint = co_await engine(dev_ask<control::adapter_marked_content>(m_ctx, marks)) == rip_status::handled;
    co_await paintGroup(group);
    marks.begins = false;
    if (!isPoint)
        co_await engine(dev_ask<control::adapter_marked_content>(m_ctx, marks));
}

} // namespace DIZ::domadapter
