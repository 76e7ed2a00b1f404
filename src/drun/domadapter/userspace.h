// The user space is where nodes lie. It leads to the engine's paths, matrices and clips.
#pragma once

#include "controller/values/geometry.h"
#include "dom/domtypes.h"
#include "drun/domadapter/painterpart.h"

#include <optional>

namespace DIZ {
class CDOMPointsList;
}

namespace DIZ::domadapter {

// A node's matrix and clip are in force from CUserSpace::enter until leave.
struct CPlace {
    rip_matrix outside;
    bool saved = false;
};

class CUserSpace : CPainterPart {
public:
    CUserSpace(rip_context* ctx, CPageContext& page);

    void setPaper(double width, double height); // This is the whole page, in user space.
    const std::optional<Rect>& paper() const { return m_paper; }
    // Nothing of the page or cell will be seen outside the window, which is in device space.
    const Rect& window() const { return m_window; }
    void setWindow(); // It becomes what the clip shows.

    // ----- where nodes lie
    CPlace enter(const Matrix& transform, const shared_ptr<IDOMPathGeometry>& clipGeometry);
    CPaintTask leave(CPlace place);
    // Puts a matrix in front of the current transformation. setTransform brings the old one back.
    void concatTransform(const Matrix& matrix);
    void setTransform(const rip_matrix& userToDevice);
    Rect areaAround(const Rect& bounds) const; // Returns some pixels more than a box in user space, in device space.
    Rect boundsInUserSpace(Rect device) const; // The current transformation must have an inverse.

    // ----- paths in device space
    // Returns null if the path would be empty.
    rip::ps_owner<rip_path*> makePath(const IDOMPathGeometry& geometry, bool filledOnly);
    // Makes it from the elements that getSimpleElements returns, with the geometry's transform.
    rip::ps_owner<rip_path*> makePath(const CDOMPointsList& elements, const Matrix& transform, bool filledOnly);
    rip::ps_owner<rip_path*> makeTilePath(const IDOMImageBrush& image);
    // True if the outline, in device space, surrounds all of the brush's image.
    bool enclosesImage(const rip_path& outline, const IDOMBrush& brush);
    // Returns what the pen can reach along an outline, in user space.
    Rect strokedArea(const IDOMPathNode& pen, const rip_path& outline) const;
    void setTolerances(const IDOMNode& node); // Sets flatness and smoothness.
    void setBoldPen(double emSize);           // The size is in user space.
    // True within a glyph in the text's colour: its marks become pixels like the outlines of other fonts.
    bool paintsLetter() const { return m_around.keepsColor && !m_page.output; }

    // ----- the clip
    void clip(rip_path* path, eFillRule fillRule); // It needs a gsave around it.
    void clipAround(const Rect& bounds);           // Clips to areaAround these.
    void clipTo(const Rect& area);                 // The area is in device space.
    bool clipChanges(const rip_path& path) const;  // False if clipping with the path would leave the clip as it is.
    bool clipIsEmpty() const;
    // True if the form has few marks, which all lie well within its box.
    bool isLooseBox(const IDOMForm& form, const Rect& box) const;
    Rect clipBounds() const;                      // The answer is in user space.
    bool isOutsideClip(const Rect& bounds) const; // The bounds are in user space.
    bool isBesidePaper(const Rect& bounds) const; // This is for fills and clips, in user space.
    // Returns, in device space, what the clip leaves of bounds in user space. Empty bounds mean that they are unknown.
    Rect visibleArea(const Rect& bounds) const;

private:
    bool isClipToPaper(const rip_path& rectangle) const;

    const float m_usualFlatness, m_usualSmoothness;
    std::optional<Rect> m_paper; // in device space
    Rect m_window;
};

// Bounds take no account of hairlines and of smoothed edges, so they get a margin of some pixels.
Rect withMargin(const Rect& deviceArea);

} // namespace DIZ::domadapter
