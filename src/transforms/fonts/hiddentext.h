// Text that can still be found where pictures or drawn shapes take the place of its glyphs.
#pragma once

#include "controller/ircobject.h"
#include "controller/text/edlstring.h"
#include "dom/domtypes.h"

#include <mutex>
#include <set>
#include <tuple>
#include <utility>
#include <vector>

namespace DIZ {
class IDOMFont;
class IDOMGlyphs;
class IDOMGroup;
class IDOMNode;
class IEDLClassFactory;
} // namespace DIZ

namespace DrunVexa {

using DIZ::shared_ptr;

// Remembers which text stands where. Text that is filled, stroked and used as a clip comes as several nodes, whose runs
// may be of other lengths, and a search should find it once.
class CPlacedTexts {
public:
    CPlacedTexts();
    ~CPlacedTexts();

    // The matrices lead from the run's own space to the page.
    void add(const DIZ::IDOMGlyphs& run, const DIZ::Matrix& matrix);
    // Returns whether each letter of the run stands at its place already.
    bool contains(const DIZ::IDOMGlyphs& run, const DIZ::Matrix& matrix);

private:
    // Most pages have no text twice, so the letters of a run are looked up when somebody asks for a text.
    std::vector<std::pair<shared_ptr<DIZ::IDOMGlyphs>, DIZ::Matrix>> m_newRuns;
    std::set<std::tuple<double, double, char32_t>> m_letters;
};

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
