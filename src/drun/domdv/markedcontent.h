// The marked content that is open while a page or a form is built: layers, tags, and the forms that are running.
#pragma once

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

    // Without keepsTags only layers get groups.
    void begin(size_t level, rip::ps_value tag, rip::ps_value properties, bool keepsTags);
    // A group without content; null when the point can't be kept.
    shared_ptr<DIZ::IDOMNode> makePoint(rip::ps_value tag, rip::ps_value properties);

    // A form's content begins: its MCIDs are its own, and it ends no mark from outside. One that the engine runs in
    // place becomes a form node only if it has more to tell than its look.
    void beginForm(size_t level, const rip::pdf_stream& stream);
    // The innermost form has a node of its own elsewhere.
    void leaveOutFormNode();

    // How many marks stay open after EMC, or after the end of that form. Empty: it ends none.
    std::optional<size_t> findEndOfMark();
    std::optional<size_t> findEndOfForm(const rip::pdf_stream& stream) const;
    bool isOwnedAndUnused(size_t mark) const;
    // The lowest level on which a later mark has a group: what the levels above hold lies inside it.
    std::optional<size_t> findLevelInUse(size_t first) const;
    void endFrom(size_t first);

    // A level has ended. Sealed: its content was one of its own, such as a soft mask's, and its marks end with it.
    void leaveLevel(size_t level, bool sealed) noexcept;

    // Where nodes go that are meant for this target of a level.
    DIZ::IDOMNode& enter(size_t level, DIZ::IDOMNode& target) {
        return m_open.empty() ? target : enterGroups(level, target);
    }

    // The page's key in the parent tree, once its content has needed it; else -1.
    int32_t getPageStructParents() const { return m_pageOwners ? m_pageOwners->key : -1; }

private:
    // The elements that own the marked content of a page or a form, by MCID.
    struct COwners {
        int32_t key = -1;
        std::vector<CPDFReference> elements;
    };
    struct CMark {
        size_t level = 0;
        // One of these three, or none for a mark that isn't kept.
        shared_ptr<IOptionalContentDetails> layer = {};
        shared_ptr<IMarkedContentDetails> details = {};
        CDrunPtr form = {};
        bool getsNode = false;
        std::optional<COwners> owners = {};  // of a form, once needed
        shared_ptr<DIZ::IDOMNode> node = {}; // the group or form instance that is being filled
        uint32_t droppedInside = 0;          // open marks that nest too deep to be kept
    };

    rip::ps_value findProperties(rip::ps_value properties) const;
    shared_ptr<IMarkedContentDetails> makeDetails(rip::ps_value tag, rip::ps_value properties, bool point);
    shared_ptr<IStructureElementReference> findOwner(int32_t mcid);
    COwners readOwners(const rip::ps_dict* content) const;
    DIZ::IDOMNode& enterGroups(size_t level, DIZ::IDOMNode& target);
    shared_ptr<DIZ::IDOMNode> makeNode(const CMark& mark) const;
    bool moveUpTo(DIZ::IDOMNode& container, const shared_ptr<DIZ::IDOMNode>& node) const;

    CDomDevice& m_device;
    std::vector<CMark> m_open; // the innermost is the last; levels never fall along it
    std::optional<COwners> m_pageOwners;
};

} // namespace DrunVexa
