// Raster operations in the page model: a group that names the ROP3 code, with children marked as source and as paint.
// The flattener turns such groups into pixels.
#pragma once

#include "common/roprender/rop.h"
#include "controller/ircobject.h"

namespace DIZ {
class IDOMBrush;
class IDOMFixedPage;
class IDOMGroup;
class IDOMNode;
class IEDLClassFactory;
} // namespace DIZ

namespace DrunVexa {

using DIZ::shared_ptr;
class CDrunVexa;
class IProgressMonitor;
struct CPrintJobSettings;

struct CRopMode {
    uint8_t code = ropSourceOrPaint;
    // With these flags, white pixels of the source or of the paint leave the page as it is.
    bool sourceTransparent = false;
    bool paintTransparent = false;
    bool operator==(const CRopMode&) const = default;
};

// Returns false for null, for other kinds of brush, and for colours that aren't grey or RGB.
bool isSolidBlack(const shared_ptr<DIZ::IDOMBrush>& brush);
shared_ptr<DIZ::IDOMBrush> createBlackBrush(DIZ::IEDLClassFactory* factory);

enum class eRopChildOrder { sourceFirst, paintFirst };

// The paint may be null; the group then has no paint transparency.
shared_ptr<DIZ::IDOMGroup> createRopGroup(DIZ::IEDLClassFactory* factory, const CRopMode& mode,
                                          const shared_ptr<DIZ::IDOMNode>& source,
                                          const shared_ptr<DIZ::IDOMNode>& paint, eRopChildOrder order);
// The mark is a glyph run, or a path that is either filled or stroked. A black copy of it becomes the source, and the
// mark itself the paint.
shared_ptr<DIZ::IDOMGroup> createRopGroupForShape(DIZ::IEDLClassFactory* factory, const CRopMode& mode,
                                                  const shared_ptr<DIZ::IDOMNode>& mark);
// The image's path becomes the source. If there is a brush, a copy of the path that is filled with it becomes the
// paint.
shared_ptr<DIZ::IDOMGroup> createRopGroupForImage(DIZ::IEDLClassFactory* factory, const CRopMode& mode,
                                                  const shared_ptr<DIZ::IDOMNode>& image,
                                                  const shared_ptr<DIZ::IDOMBrush>& paint);

// Returns the page without ROP groups, unless the settings want them kept.
shared_ptr<DIZ::IDOMFixedPage> flattenRops(const shared_ptr<CDrunVexa>& root,
                                           const shared_ptr<IProgressMonitor>& monitor,
                                           const CPrintJobSettings& settings,
                                           const shared_ptr<DIZ::IDOMFixedPage>& page);

} // namespace DrunVexa
