// These functions draw the appearances of text markup, shapes and notes from their properties.
#pragma once

#include "drunvexa/annotation.h"

namespace DIZ {
class IDOMBrush;
class IDOMPathGeometry;
class IDOMPathNode;
} // namespace DIZ

namespace DrunVexa {

shared_ptr<IAnnotationAppearance> generateTextMarkupAppearance(DIZ::IEDLClassFactory* factory,
                                                               ITextMarkupAnnotation& markup);
// `userUnit` is that of the page on which the annotation was read.
shared_ptr<IAnnotationAppearance> generateShapeAppearance(DIZ::IEDLClassFactory* factory, IShapeAnnotation& shape,
                                                          double userUnit);
shared_ptr<IAnnotationAppearance> generateNoteAppearance(DIZ::IEDLClassFactory* factory, ITextAnnotation& note);

// Draws one of the seven note icons in the unit square, or returns null for an unknown name. The icon's accents take
// the colour, and are not painted without one.
shared_ptr<DIZ::IDOMGroup> createAnnotationIcon(DIZ::IEDLClassFactory* factory, const CEDLString& name,
                                                const shared_ptr<DIZ::IDOMColor>& color);

// These make the paths of all generated appearances. The brush may be null.
shared_ptr<DIZ::IDOMPathNode> createAppearanceFill(DIZ::IEDLClassFactory* factory,
                                                   const shared_ptr<DIZ::IDOMPathGeometry>& geometry,
                                                   const shared_ptr<DIZ::IDOMBrush>& brush);
shared_ptr<DIZ::IDOMPathNode> createAppearanceStroke(DIZ::IEDLClassFactory* factory,
                                                     const shared_ptr<DIZ::IDOMPathGeometry>& geometry,
                                                     const shared_ptr<DIZ::IDOMBrush>& brush, double thickness);
// Returns null if the colour is null.
shared_ptr<DIZ::IDOMBrush> createAppearanceBrush(DIZ::IEDLClassFactory* factory,
                                                 const shared_ptr<DIZ::IDOMColor>& color, float opacity = 1);
// Dashes the stroke of a border that has a width, if its style asks for it. `userUnit` is that of the annotation's
// page.
void addBorderDashes(DIZ::IDOMPathNode& stroke, const CBorderStyle& border, double userUnit);

} // namespace DrunVexa
