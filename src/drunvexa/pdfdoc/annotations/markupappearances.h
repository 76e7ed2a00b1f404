// The appearances that text markup, shapes and notes make of their properties.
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
shared_ptr<IAnnotationAppearance> generateShapeAppearance(DIZ::IEDLClassFactory* factory, IShapeAnnotation& shape);
shared_ptr<IAnnotationAppearance> generateNoteAppearance(DIZ::IEDLClassFactory* factory, ITextAnnotation& note);

// One of the seven icons of notes in the unit square, with its accents in the colour; without one they aren't painted.
// Null for other names.
shared_ptr<DIZ::IDOMGroup> createAnnotationIcon(DIZ::IEDLClassFactory* factory, const CEDLString& name,
                                                const shared_ptr<DIZ::IDOMColor>& color);

// The paths of all generated appearances. A brush may be null.
shared_ptr<DIZ::IDOMPathNode> createAppearanceFill(DIZ::IEDLClassFactory* factory,
                                                   const shared_ptr<DIZ::IDOMPathGeometry>& geometry,
                                                   const shared_ptr<DIZ::IDOMBrush>& brush);
shared_ptr<DIZ::IDOMPathNode> createAppearanceStroke(DIZ::IEDLClassFactory* factory,
                                                     const shared_ptr<DIZ::IDOMPathGeometry>& geometry,
                                                     const shared_ptr<DIZ::IDOMBrush>& brush, double thickness);
// Null without a colour.
shared_ptr<DIZ::IDOMBrush> createAppearanceBrush(DIZ::IEDLClassFactory* factory,
                                                 const shared_ptr<DIZ::IDOMColor>& color, float opacity = 1);

} // namespace DrunVexa
