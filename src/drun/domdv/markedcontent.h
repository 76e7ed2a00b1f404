// The marked content that is open while a page or a form is built: layers, tags, and the forms that are running.
#pragma once

#include "drun/domdv/actualtext.h"
#include "drun/pdfaccessor.h"

#include "dom/nodes/contentdetails.h"
#include "dom/nodes/domnode.h"

#include <optional>

namespace DrunVexa {

class CDomDevice;

// A mark is no level of the instance, since graphics states may begin and end in the middle of it. It lies on the level
// that was the top one when it began, and sinks when that ends. What goes to that level passes through the mark's
// group, which is made when the first thing is drawn.
//
// An MCID must occur once, so a mark keeps one group wherever it can. A mark that outlives its clip takes the clip in:
//     q clip BDC a Q b EMC    clip { mark { a } }  becomes  mark { clip { a } b }
// and a clip that outlives its mark begins anew outside:
//     BDC q clip a EMC b Q    mark { clip { a } } clip { b }
class CDomDvMarks {
public:
    explicit CDomDvMarks(CDomDevice& device) : m_device(device) {}

    // Opens a mark. Without `keepsTags` only layers get groups.
    void begin(size_t level, rip::ps_value tag, rip::ps_value properties, bool keepsTags);
    // Makes the empty group that stands for a marked point, or returns null if the point can't be kept.
    shared_ptr<DIZ::IDOMNode> makePoint(rip::ps_value tag, rip::ps_value properties);

    // A form's content begins: its MCIDs are its own, and it ends no mark from outside. One that the engine runs in
    // place becomes a form node only if it has more to tell than its look.
    void beginForm(size_t level, const rip::pdf_stream& stream);
    // The innermost form has a node of its own elsewhere.
    void leaveOutFormNode();

    // These return how many marks stay open after EMC, or after the end of that form. There is no answer if it ends no
    // mark.
    std::optional<size_t> findEndOfMark();
    std::optional<size_t> findEndOfForm(const rip::pdf_stream& stream) const;
    bool isOwnedAndUnused(size_t mark) const;
    // Finds the lowest level on which a mark from `first` on has a group. What the levels above hold lies inside that
    // group.
    std::optional<size_t> findLevelInUse(size_t first) const;
    void endFrom(size_t first);

    // A level has ended. Marks on a sealed level end with it, because the level had content of its own, such as a soft
    // mask's. Those on a plain level keep their places: it never had a node.
    enum eLevelKind { ePlain, eWithNode, eSealed };
    void leaveLevel(size_t level, eLevelKind kind) noexcept;

    bool areOpenOn(size_t topLevel) const { return !m_levels.empty() && m_levels.back().level == topLevel; }
    // Returns the node that takes what is meant for this target of a level.
    DIZ::IDOMNode& enter(size_t level, DIZ::IDOMNode& target) {
        return m_open.empty() ? target : enterGroups(marksOn(level), target);
    }
    // Does the same without the level's target if the last thing drawn lies in a mark of this level, else returns null.
    DIZ::IDOMNode* enterAgain(size_t level);

    // Tells of a run that was drawn. If the marks around it give their content a text, the run gets its part of that
    // when the outermost of them ends.
    void noteRun(const shared_ptr<DIZ::IDOMGlyphs>& run, const shared_ptr<DIZ::IGlyphsClusters>& clusters);

    // Returns the page's key in the parent tree once its content has needed it, and -1 before.
    int32_t getPageStructParents() const { return m_pageOwners ? m_pageOwners->key : -1; }

private:
    // The elements that own the marked content of a page or a form, by MCID.
    struct COwners {
        int32_t key = -1;
        std::vector<CPDFReference> elements;
    };
    struct CMark {
        // A mark has one of these three.
        shared_ptr<IOptionalContentDetails> layer = {};
        shared_ptr<IMarkedContentDetails> details = {};
        CDrunPtr form = {};
        bool getsNode = false;
        std::optional<CActualText> actualText = {};
        std::optional<COwners> owners = {};  // A form's owners are read when they are first needed.
        shared_ptr<DIZ::IDOMNode> node = {}; // This group or form instance is being filled.
        // What is drawn in the mark goes here. Null when something may have been drawn outside since.
        DIZ::IDOMNode* target = nullptr;
        uint32_t droppedInside = 0; // It counts the open marks that aren't kept.
    };
    // The marks on one level lie side by side in m_open.
    struct CLevel {
        size_t level, firstMark;
    };
    struct CRange {
        size_t first, end;
    };

    rip::ps_value findProperties(rip::ps_value properties) const;
    shared_ptr<IMarkedContentDetails> makeDetails(rip::ps_value tag, rip::ps_value properties, bool point);
    static std::optional<CActualText> readActualText(const IMarkedContentDetails& details);
    shared_ptr<IStructureElementReference> findOwner(int32_t mcid);
    COwners readOwners(const rip::ps_dict* content) const;
    void open(size_t level, CMark mark);
    void closeLast() noexcept;
    CRange marksOn(size_t level) const;
    void forgetTargetsFrom(size_t first) noexcept;
    DIZ::IDOMNode& enterGroups(CRange marks, DIZ::IDOMNode& target);
    shared_ptr<DIZ::IDOMNode> makeNode(const CMark& mark) const;
    bool moveUpTo(DIZ::IDOMNode& container, const shared_ptr<DIZ::IDOMNode>& node) const;

    CDomDevice& m_device;
    std::vector<CMark> m_open;    // The innermost is the last.
    std::vector<CLevel> m_levels; // Only levels with marks are listed, from the lowest.
    size_t m_targetsEnd = 0;      // No mark from here on has a target.
    std::optional<COwners> m_pageOwners;
};

} // namespace DrunVexa
