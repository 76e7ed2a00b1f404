// Marks that go into a form XObject of their own: the one way in which PDF has groups, soft masks and forms.
//
// Groups and masks are captured in the coordinates of the stream around them, not in those of their nodes: a node's
// space may be so small that its numbers would lose their digits, and this way nothing has to place them.
#pragma once

#include "controller/values/geometry.h"
#include "drun/domadapter/colors.h"
#include "drun/domadapter/userspace.h"

namespace rip {
struct dist_form;
}

namespace DIZ::domadapter {

class CCaptures : CPainterPart {
public:
    CCaptures(rip_context* ctx, CPageContext& page, CUserSpace& space, CColors& colors)
        : CPainterPart(ctx, page), m_space(space), m_colors(colors) {}

    // The marks up to endCapture go into a form with these entries, which is returned. User space becomes the form's
    // own.
    dist_form* beginCapture(ps_dict* entries, const Rect& box, const Matrix& formMatrix, const rip_matrix& toDevice);
    // Does the same for a form that is painted once, just where its marks lie. User space stays as it is.
    void beginCaptureInPlace(ps_dict* entries, const Rect& deviceArea);
    // Does so for all that the clip shows.
    void beginCaptureInPlace();
    // Releases the form when it places it.
    CPaintTask endCapture(bool place);
    CPaintTask placeCapture(dist_form* form, const rip_matrix& toDevice, bool isLast = false);
    // Returns what makes a group of such a form. The caller owns the reference.
    ps_value makeGroupAttributes(bool inCurrentSpace, bool isolated, bool knockout) const;

private:
    CUserSpace& m_space;
    CColors& m_colors;
};

} // namespace DIZ::domadapter
