// Comments may come without pictures of themselves, for viewers to draw: strokes of a pen, lines, polygons, and text on
// the page.
#pragma once

#include "drunvexa/annotation.h"

namespace DrunVexa {

// Draws a comment that consists of strokes. Returns null for any other kind.
shared_ptr<IAnnotationAppearance> drawStrokesOfMarkup(DIZ::IEDLClassFactory* factory, IMarkupAnnotation& markup);

// Returns a text field that looks as the comment does, without the line that leads from it to what it comments on.
shared_ptr<IWidgetAnnotation> makeFieldOfFreeText(DIZ::IEDLClassFactory* factory, IFreeTextAnnotation& comment,
                                                  double userUnit);
// Puts the field's appearance and that line into one.
shared_ptr<IAnnotationAppearance> drawFreeText(DIZ::IEDLClassFactory* factory, IFreeTextAnnotation& comment,
                                               IWidgetAnnotation& field);

} // namespace DrunVexa
