// Text that can still be found where pictures or drawn shapes take the place of its glyphs.
#pragma once

#include "controller/ircobject.h"
#include "controller/text/edlstring.h"
#include "dom/domtypes.h"

#include <mutex>
#include <tuple>

namespace DIZ {
class IDOMFont;
class IDOMGlyphs;
class IDOMGroup;
class IDOMNode;
class IEDLClassFactory;
} // namespace DIZ

namespace DrunVexa {

using DIZ::shared_ptr;

// The text of a run, and where it begins in the space that the matrix leads to, in hundredths of a unit. Spaces before
// the first letter don't count: where text is filled and stroked, only the filled run has them.
using CPlacedText = std::tuple<DIZ::CEDLWString, long, long>;
CPlacedText placeText(const DIZ::IDOMGlyphs& run, const DIZ::Matrix& matrix);

// The invisible runs that it makes are in a font of blanks, which every document may embed. Any thread may call it.
class CHiddenText {
public:
    explicit CHiddenText(DIZ::IEDLClassFactory* factory);
    ~CHiddenText();

    // Returns all text of the content, as its parent places it. Returns null if there is none.
    shared_ptr<DIZ::IDOMNode> copyFrom(DIZ::IDOMNode& content);

private:
    struct CCollector;

    shared_ptr<DIZ::IDOMGlyphs> copyRun(const DIZ::IDOMGlyphs& run, const DIZ::Matrix& matrix);
    shared_ptr<DIZ::IDOMFont> getFont();

    DIZ::IEDLClassFactory* const m_factory;
    std::mutex m_lock;
    shared_ptr<DIZ::IDOMFont> m_font; // null until a run needs it
};

} // namespace DrunVexa
