// Text: strings shown one after another become runs of glyphs, as few as possible.
#pragma once

#include "drun/domdv/domdvfont.h"
#include "drun/domdv/domdvstate.h"

#include "common/support/glyphsclusters.h"
#include "dom/domglyphs.h"
#include "dom/domfont.h"

namespace DrunVexa {

// A run that may still grow: the node has everything but its text.
struct CTextRun {
    shared_ptr<CDomDvFont> font;
    shared_ptr<DIZ::IDOMFont> face; // the font's own, or its fallback
    shared_ptr<DIZ::IDOMBrush> brush;
    bool invisible = false;
    bool overprint = false, overprintMode = false;
    rip::ps_value intent = rip::rip_status::ok;
    DIZ::Matrix matrix; // from the em, y up, to the space of the marks; its origin is that of the first glyph
    double end = 0;     // of the last glyph, along the baseline in ems
    shared_ptr<DIZ::IGlyphsClusters> glyphs;
    shared_ptr<DIZ::IDOMGlyphs> node;

    // True when the run went on where this one ended, in the same way, and is part of it now.
    bool extend(const CTextRun& run);
};

// A text object. What is drawn in it with transparency knocks out what lies below it.
class CDomDvTextState : public IDomDvState {
public:
    explicit CDomDvTextState(CDomDvInstance& instance) : IDomDvState(instance, eStateText) {}

    DIZ::IDOMNode& getTarget() override;
    void interrupt() override;
    void popState() override { close(); }
    // The text object has ended. Clips that were made in it may outlive it.
    void close();
    bool isClosed() const { return m_closed; }

private:
    shared_ptr<DIZ::IDOMNode> m_group;
    bool m_closed = false;
};

} // namespace DrunVexa
