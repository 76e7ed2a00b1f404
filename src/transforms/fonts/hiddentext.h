// Text that can still be found where pictures or drawn shapes take the place of its glyphs.
#pragma once

#include "controller/ircobject.h"
#include "controller/text/edlstring.h"
#include "dom/domtypes.h"

#include <map>
#include <mutex>
#include <set>
#include <string_view>
#include <tuple>
#include <utility>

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
    bool contains(const DIZ::IDOMGlyphs& run, const DIZ::Matrix& matrix);

private:
    void findLettersOfLastRun();
    size_t countKnown(std::u16string_view text, const std::pair<long, long>& place) const;

    // Runs are known by their first letters, and don't begin or end with spaces.
    std::set<std::tuple<long, long, DIZ::CEDLWString>> m_runs;

    // The fill of a letter may have joined the run before it, and its stroke comes next. So the last run is known by
    // all its letters, which are looked up when somebody asks for a text.
    shared_ptr<DIZ::IDOMGlyphs> m_lastRun; // null once that is done
    DIZ::Matrix m_lastMatrix;
    DIZ::CEDLWString m_lastText;
    std::map<std::pair<long, long>, size_t> m_lastLetters; // Their places on the page lead to those in the text.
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
