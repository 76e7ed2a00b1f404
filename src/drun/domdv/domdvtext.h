// Text: strings shown one after another become runs of glyphs, as few as possible.
#pragma once

#include "drun/domdv/domdvfont.h"
#include "drun/domdv/domdvstate.h"

#include "common/support/glyphsclusters.h"
#include "dom/nodes/domglyphs.h"
#include "dom/resources/domfont.h"

namespace DrunVexa {

// A run that may still grow: the node has everything but its text.
struct CTextRun {
    shared_ptr<CDomDvFont> font;
    shared_ptr<DIZ::IDOMFont> face; // This is CDomDvFont::getFaceOf of its characters.
    shared_ptr<DIZ::IDOMBrush> brush;
    bool invisible = false, sideways = false;
    bool alsoPainted = false; // This text only clips here, and has a node of its own that paints it.
    bool overprint = false, overprintMode = false;
    rip::ps_value intent = rip::rip_status::ok;
    uint32_t deviceFunctions = 0; // This is CDeviceFunctions::getVersion.
    // This matrix maps the em square, with y upward, to the space of the marks. The first glyph starts at its origin.
    DIZ::Matrix matrix;
    // This is where the last glyph ends along the baseline, in ems.
    double end = 0;
    shared_ptr<DIZ::IGlyphsClusters> glyphs;
    shared_ptr<DIZ::IDOMGlyphs> node;

    // Appends the run and returns true if it goes on where this one ends, and is drawn in the same way.
    bool extend(const CTextRun& run);
};

// The text whose outlines make up a path that is about to be stroked, or to clip.
class COutlineText {
public:
    COutlineText(rip::rip_context* ctx, rip::rip_path* path) : m_path(ctx, rip::ps_ref(rip::ps_value(path))) {}

    bool isOf(const rip::rip_path* path) const { return m_path.get().as<rip::rip_path>() == path; }

    std::vector<CTextRun> runs;
    bool complete = true; // It is false if the path has glyphs that the page model can't show.

private:
    rip::ps_holder m_path; // It is held so that no other path comes to lie at its address.
};

// A glyph of a Type 3 font that is drawn where it stands. It knocks out the glyphs before it as a whole.
class CDomDvBuildcharType3GlyphState : public IDomDvState {
public:
    explicit CDomDvBuildcharType3GlyphState(CDomDvInstance& instance) : IDomDvState(instance, eStateType3Glyph) {}

    // The glyph only has a shape, which is painted once: its marks don't show through each other.
    void setShapeOnly() { m_isShapeOnly = true; }
    void popState() override;

protected:
    DIZ::IDOMNode* findNode() override { return m_group.get(); }
    DIZ::IDOMNode& makeNode(DIZ::IDOMNode& below) override;

private:
    shared_ptr<DIZ::IDOMNode> m_group;
    bool m_isShapeOnly = false;
};

// A text object. What is drawn in it with transparency knocks out what lies below it.
class CDomDvTextState : public IDomDvState {
public:
    explicit CDomDvTextState(CDomDvInstance& instance) : IDomDvState(instance, eStateText) {}

    void interrupt() override;
    void popState() override { close(); }
    // The text object has ended. Clips that were made in it may outlive it.
    void close();
    bool isClosed() const { return m_closed; }

protected:
    DIZ::IDOMNode* findNode() override;
    DIZ::IDOMNode& makeNode(DIZ::IDOMNode& below) override;

private:
    // True while what is drawn is kept together, to knock out what lies below it.
    bool keepsGroup() const;

    shared_ptr<DIZ::IDOMNode> m_group;
    bool m_closed = false;
};

} // namespace DrunVexa
