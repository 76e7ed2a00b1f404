/*
 * Turns marks and running forms into groups and form instances of the DOM tree. The instance's
 * methods flush pending text, then name the top graphics state as the level, and the marks go onto
 * one stack, m_open, whose stretches m_levels assigns to levels. Opening makes no node:
 * enterGroups makes or reuses them when something is drawn, and leaves targets in the marks from
 * which enterAgain can go on. An end is found first, then the levels above that hold nodes are
 * interrupted, and only then does endFrom close the marks, innermost first.
 */
#include "drun/domdv/markedcontent.h"

#include "drun/domdv/domdvinstance.h"
#include "drun/domdv/formattachments.h"
#include "drun/domdv/parenttreereader.h"

#include "controller/losses.h"
#include "controller/text/textencoding.h"
#include "dom/nodes/domform.h"
#include "rip/kernel/objects.h"
#include "rip/pdf/exec_state.h"
#include "rip/pdf/resources.h"

namespace DrunVexa {

using namespace DIZ;
using rip::operator""_n;

namespace {

// Some writers never end their marks. Layers are kept at any depth: they decide what is seen.
constexpr size_t mostOpenMarks = 100;
constexpr CLossKind lossOfTag{"tag lies within too many others and was left out",
                              "tags lie within too many others and were left out"};

IDOMNode& contentOf(IDOMNode& node) {
    return node.getNodeType() == eNodeFormInstance ? *static_cast<IDOMFormInstance&>(node).getForm() : node;
}

bool isClipGroup(const IDOMNode& node) {
    return node.getNodeType() == eNodeGroup && static_cast<const IDOMGroup&>(node).getClip();
}

} // namespace

// ----- what marks say

// Borrowed, and as it is stored: a layer is known by its reference.
rip::ps_value CDomDvMarks::findProperties(rip::ps_value properties) const {
    const rip::pdf_exec_state* content = rip::pdf_current_exec(m_device.getEngineContext());
    if (!properties.is_name() || !content)
        return properties;
    return rip::pdf_resource_lookup(content->resources, rip::resource_category::properties, properties);
}

CDomDvMarks::COwners CDomDvMarks::readOwners(const rip::ps_dict* content) const {
    CParentTreeReader& tree = m_device.getParentTree();
    const int32_t key = tree.getKey(content, "StructParents");
    return {key, tree.getElements(key)};
}

shared_ptr<IStructureElementReference> CDomDvMarks::findOwner(int32_t mcid) {
    const auto form = std::find_if(m_open.rbegin(), m_open.rend(), [](const CMark& mark) { return bool(mark.form); });
    // The reference lets what is read below stay with the form's mark or with the page, so that it
    // is read once for each. The search from the innermost mark keeps a form's MCID 0 apart from
    // the page's.
    std::optional<COwners>& owners = form != m_open.rend() ? form->owners : m_pageOwners;
    if (!owners && form != m_open.rend()) {
        owners = readOwners(form->form.dictionary());
    } else if (!owners) {
        const CHostRecord& host = m_device.getHost();
        const CPDFReference page{uint32_t(host.pageObjectNumber), uint32_t(host.pageGeneration)};
        owners = host.pageObjectNumber < 0 ? COwners()
                                           : readOwners(m_device.getPdfObjectAccessor().getObject(page).dictionary());
    }
    // With the elements 20, null and 22, MCID 2 gives 22, while 1 names no element and 9 lies past
    // the end. Both of those leave the mark without an owner.
    if (mcid < 0 || size_t(mcid) >= owners->elements.size() || owners->elements[size_t(mcid)] == CPDFReference())
        return nullptr;
    return IStructureElementReference::create(m_device.getIdentity(owners->elements[size_t(mcid)]));
}

shared_ptr<IMarkedContentDetails> CDomDvMarks::makeDetails(rip::ps_value tag, rip::ps_value properties, bool point) {
    IEDLClassFactory* factory = m_device.getClassFactory();
    const CEDLString name(rip::ps_name_chars(m_device.getEngineContext(), tag));
    if (name.empty())
        return nullptr;
    const shared_ptr<IPDFObject> list = m_device.getPropertyList(findProperties(properties));
    const auto dictionary = dynamicCast<IPDFDictionary>(list);
    int32_t mcid = -1;
    if (const shared_ptr<IPDFObject> id = dictionary ? dictionary->get("MCID") : nullptr;
        id && id->getType() == ePDFInteger)
        id->getInt(mcid);
    if (const shared_ptr<IStructureElementReference> owner = mcid >= 0 ? findOwner(mcid) : nullptr)
        return IMarkedContentStructureDetails::create(factory, name, list, point, owner);
    if (name == "Artifact")
        return IMarkedContentArtifactDetails::create(factory, name, list, point);
    return IMarkedContentDetails::create(factory, name, list, point);
}

std::optional<CActualText> CDomDvMarks::readActualText(const IMarkedContentDetails& details) {
    const auto properties = dynamicCast<IPDFDictionary>(details.getProperties());
    const auto given = properties ? dynamicCast<IPDFString>(properties->get("ActualText")) : shared_ptr<IPDFString>();
    CEDLU32String text;
    return given && dizUtf8ToUtf32(given->getTextString(), text) ? std::optional<CActualText>(text) : std::nullopt;
}

void CDomDvMarks::noteRun(const shared_ptr<IDOMGlyphs>& run, const shared_ptr<IGlyphsClusters>& clusters) {
    const auto mark = std::ranges::find_if(m_open, [](const CMark& open) { return bool(open.actualText); });
    if (mark != m_open.end())
        mark->actualText->addRun(run, clusters);
}

// ----- beginning and ending

void CDomDvMarks::open(size_t level, CMark mark) {
    // Marks open on the top level, so m_levels stays sorted by level and by firstMark. The binary
    // searches in marksOn and findLevelInUse rely on both orders.
    if (!areOpenOn(level))
        m_levels.push_back({level, m_open.size()});
    m_open.push_back(std::move(mark));
}

void CDomDvMarks::closeLast() noexcept {
    m_open.pop_back();
    if (m_levels.back().firstMark == m_open.size())
        m_levels.pop_back();
    // Without this, forgetTargetsFrom would reach for marks that are gone.
    m_targetsEnd = std::min(m_targetsEnd, m_open.size());
}

// With the levels {0, 0} and {2, 3} and five marks open, level 0 has the marks 0 to 2 and level 2
// has 3 and 4. Level 1 has none and gets the empty range at 3, whose position still tells
// enterGroups which marks lie above.
CDomDvMarks::CRange CDomDvMarks::marksOn(size_t level) const {
    const auto found = std::ranges::lower_bound(m_levels, level, {}, &CLevel::level);
    const size_t first = found == m_levels.end() ? m_open.size() : found->firstMark;
    if (found == m_levels.end() || found->level != level)
        return {first, first};
    return {first, found + 1 == m_levels.end() ? m_open.size() : found[1].firstMark};
}

void CDomDvMarks::begin(size_t level, rip::ps_value tag, rip::ps_value properties, bool keepsTags) {
    CMark mark{.getsNode = true};
    if (tag == "OC"_n)
        mark.layer = m_device.makeOptionalContentDetails(findProperties(properties));
    else if (keepsTags && m_open.size() < mostOpenMarks)
        mark.details = makeDetails(tag, properties, false);
    else if (keepsTags)
        reportLoss(lossOfTag);
    if (mark.details)
        mark.actualText = readActualText(*mark.details);
    // A mark that isn't kept is counted in the one around it, so that its EMC doesn't end that
    // one. With nothing open no count is needed, since findEndOfMark then has no mark to end.
    if (mark.layer || mark.details)
        open(level, std::move(mark));
    else if (!m_open.empty())
        ++m_open.back().droppedInside;
}

shared_ptr<IDOMNode> CDomDvMarks::makePoint(rip::ps_value tag, rip::ps_value properties) {
    const CMark point{.details = makeDetails(tag, properties, true)};
    return point.details ? makeNode(point) : nullptr;
}

void CDomDvMarks::beginForm(size_t level, const rip::pdf_stream& stream) {
    rip::rip_context* ctx = m_device.getEngineContext();
    open(level, {.form = CDrunPtr(ctx, rip::ps_ref(rip::ps_value(const_cast<rip::pdf_stream*>(&stream)))),
                 .getsNode = needsFormNode(ctx, stream)});
}

void CDomDvMarks::leaveOutFormNode() {
    if (!m_open.empty() && m_open.back().form)
        m_open.back().getsNode = false;
}

std::optional<size_t> CDomDvMarks::findEndOfMark() {
    if (m_open.empty())
        return {};
    CMark& last = m_open.back();
    // Dropped marks are counted off before the form is tested, since they may have been opened
    // inside it. Only when none is left does an EMC right inside a form count as surplus and end
    // nothing.
    if (last.droppedInside > 0) {
        --last.droppedInside;
        return {};
    }
    if (last.form)
        return {};
    return m_open.size() - 1;
}

std::optional<size_t> CDomDvMarks::findEndOfForm(const rip::pdf_stream& stream) const {
    for (size_t i = m_open.size(); i-- > 0;)
        if (m_open[i].form && m_open[i].form.get().as<rip::pdf_stream>() == &stream)
            return i;
    return {};
}

bool CDomDvMarks::isOwnedAndUnused(size_t mark) const {
    return !m_open[mark].node && dynamicCast<IMarkedContentStructureDetails>(m_open[mark].details);
}

std::optional<size_t> CDomDvMarks::findLevelInUse(size_t first) const {
    const auto used = std::find_if(m_open.begin() + std::ptrdiff_t(first), m_open.end(),
                                   [](const CMark& mark) { return bool(mark.node); });
    if (used == m_open.end())
        return {};
    // The mark lies on the last level whose firstMark isn't beyond it. The lowest entry starts at
    // mark 0, so there is always one before the bound.
    const auto above = std::ranges::upper_bound(m_levels, size_t(used - m_open.begin()), {}, &CLevel::firstMark);
    return std::prev(above)->level;
}

void CDomDvMarks::endFrom(size_t first) {
    while (m_open.size() > first) {
        CMark& mark = m_open.back();
        if (mark.form && mark.node)
            loosenBoundingBox(static_cast<IDOMForm&>(contentOf(*mark.node)));
        if (mark.actualText)
            mark.actualText->settle();
        closeLast();
    }
}

void CDomDvMarks::leaveLevel(size_t level, eLevelKind kind) noexcept {
    while (kind == eSealed && areOpenOn(level))
        closeLast();
    // Nothing lies below level 0 for a mark to sink to, and the decrement below would wrap around.
    if (!areOpenOn(level) || level == 0)
        return;
    // A target may lie in the level's own node, which takes nothing more once the level has ended.
    // A plain level had no node, so the targets of its marks still hold.
    if (kind != ePlain)
        forgetTargetsFrom(m_levels.back().firstMark);
    // If the level below has marks too, the two stretches become one: {1, 0} and {2, 3} become {1,
    // 0}. Otherwise the entry only moves down, as {0, 0} and {2, 3} become {0, 0} and {1, 3}.
    if (m_levels.size() > 1 && m_levels.end()[-2].level == level - 1)
        m_levels.pop_back();
    else
        --m_levels.back().level;
}

// ----- groups

shared_ptr<IDOMNode> CDomDvMarks::makeNode(const CMark& mark) const {
    IEDLClassFactory* factory = m_device.getClassFactory();
    if (mark.form) {
        const shared_ptr<IDOMForm> form = IDOMForm::create(factory, Matrix(), emptyRect);
        attachToForm(m_device, *form, *mark.form.get().as<rip::pdf_stream>());
        return IDOMFormInstance::create(factory, form);
    }
    const shared_ptr<IDOMGroup> group = IDOMGroup::create(factory);
    if (mark.layer)
        group->setOptionalContentDetails(mark.layer);
    else
        group->setMarkedContentDetails(mark.details);
    return group;
}

// Makes a mark's node the container's last child by turning the clips in between inside it. False, with nothing
// changed, when something else lies in between or has been drawn since.
bool CDomDvMarks::moveUpTo(IDOMNode& container, const shared_ptr<IDOMNode>& node) const {
    // All is checked before anything moves. Each step up has to be a last child inside a clip
    // group, or moving the node would change the order of drawing or take it out of a group that
    // does more than clip.
    for (const IDOMNode* step = node.get(); step != container.lastChild(); step = step->parentNode())
        if (step->nextSibling() || !step->parentNode() || !isClipGroup(*step->parentNode()))
            return false;
    IDOMNode& content = contentOf(*node);
    // Each pass swaps the node with the clip around it: clip1{clip2{node{a}}} becomes
    // clip1{node{clip2{a}}}, then node{clip1{clip2{a}}}, so the clips keep their order. A clip
    // that also holds earlier drawing stays in front of the node, and only an empty one is
    // removed.
    while (node->parentNode() != &container) {
        const shared_ptr<IDOMNode> outerClip = node->getParentNode();
        const shared_ptr<IDOMNode> innerClip = outerClip->cloneNode(m_device.getClassFactory());
        while (const shared_ptr<IDOMNode> child = content.extractChild(nullptr))
            innerClip->appendChild(child);
        content.appendChild(innerClip);
        IDOMNode& parent = *outerClip->parentNode();
        parent.appendChild(outerClip->extractChild(node));
        if (!outerClip->hasChildren())
            parent.extractChild(outerClip);
    }
    return true;
}

IDOMNode& CDomDvMarks::enterGroups(CRange marks, IDOMNode& target) {
    IDOMNode* container = &target;
    // Drawing on this level may put something after the groups of the marks above, so their
    // targets no longer hold.
    forgetTargetsFrom(marks.end);
    m_targetsEnd = marks.end;
    for (size_t i = marks.first; i < marks.end; ++i) {
        CMark& mark = m_open[i];
        if (mark.getsNode) {
            if (!mark.node || !moveUpTo(*container, mark.node)) {
                mark.node = makeNode(mark);
                container->appendChild(mark.node);
            }
            container = &contentOf(*mark.node);
        }
        mark.target = container;
    }
    return *container;
}

IDOMNode* CDomDvMarks::enterAgain(size_t level) {
    const CRange marks = marksOn(level);
    // Marks before `next` have their targets, and those opened since still need groups. With the
    // marks 0 to 2 on the level and targets for the first two, next is 2, and mark 2 is entered
    // from the target of mark 1.
    const size_t next = std::min(marks.end, m_targetsEnd);
    IDOMNode* const target = next > marks.first ? m_open[next - 1].target : nullptr;
    return target ? &enterGroups({next, marks.end}, *target) : nullptr;
}

void CDomDvMarks::forgetTargetsFrom(size_t first) noexcept {
    for (; m_targetsEnd > first; --m_targetsEnd)
        m_open[m_targetsEnd - 1].target = nullptr;
}

// ----- the instance's part

// No reader looks for tags in paint or in soft masks.
bool CDomDvInstance::keepsTags() const {
    return !isPaint() && m_device->getPdfDocument() && !m_device->getHost().onlyDraws && !isInSoftMask();
}

void CDomDvInstance::beginMarkedContent(rip::ps_value tag, rip::ps_value properties) {
    flushText();
    if (!m_states.empty())
        m_marks.begin(m_states.size() - 1, tag, properties, keepsTags());
}

void CDomDvInstance::addMarkedPoint(rip::ps_value tag, rip::ps_value properties) {
    if (m_states.empty() || !keepsTags())
        return;
    if (const shared_ptr<IDOMNode> point = m_marks.makePoint(tag, properties))
        getTarget().appendChild(point);
}

void CDomDvInstance::endMarksFrom(std::optional<size_t> first) {
    if (!first)
        return;
    // Pending text still belongs to the marks, so it goes first. The levels above the lowest one
    // in use are then interrupted, because what they hold lies in a group that ends: after BDC q
    // clip @1 EMC the clip stays within the mark, and what follows needs a new one outside.
    flushText();
    if (const std::optional<size_t> level = m_marks.findLevelInUse(*first)) {
        for (size_t i = m_states.size() - 1; i > *level; --i)
            m_states[i]->interrupt();
    }
    m_marks.endFrom(*first);
}

void CDomDvInstance::endMarkedContent() {
    const std::optional<size_t> mark = m_marks.findEndOfMark();
    // The structure tree names it, so it gets its group even when nothing was drawn.
    if (mark && m_marks.isOwnedAndUnused(*mark))
        getTarget();
    endMarksFrom(mark);
}

void CDomDvInstance::beginFormContent(const rip::pdf_stream& stream, bool hasNode) {
    if (m_states.empty())
        return;
    flushText();
    // Even a form with a node elsewhere is opened as a mark, because it keeps MCIDs apart and
    // stops a surplus EMC. leaveOutFormNode has to follow at once, since it looks only at the last
    // mark.
    m_marks.beginForm(m_states.size() - 1, stream);
    if (hasNode || !keepsTags())
        m_marks.leaveOutFormNode();
}

void CDomDvInstance::endFormContent(const rip::pdf_stream& stream) { endMarksFrom(m_marks.findEndOfForm(stream)); }

IDOMNode& CDomDvInstance::getTarget() {
    flushText();
    return m_states.back()->getTarget();
}

} // namespace DrunVexa
