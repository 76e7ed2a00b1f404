/*
 * Turns the node tree of a page, or the appearance of an annotation, into XPS markup.
 * serializeNodes drives the walk with its own stack: followEdges groups paths with aliased edges,
 * startNode writes a mark or opens a container, and the returned CLevel says which children follow
 * and how many elements to end after them. CState is copied downwards, so a change made for one
 * container never reaches its siblings. For a page, the marks go to a temporary store first,
 * because the patterns that they turn out to need must stand before them in the markup.
 */
#include "drunvexa/xpsout/serializer.h"

#include "drunvexa/output.h"
#include "drunvexa/xpsout/geometry.h"
#include "drunvexa/xpsout/links.h"
#include "drunvexa/xpsout/pageplacement.h"

#include "common/libcmm/colormanager.h"
#include "common/xpspackage/pageboxes.h"
#include "common/xpspackage/xpsnames.h"
#include "controller/edlerror.h"
#include "controller/messages/workscope.h"
#include "controller/streams/tempstore.h"
#include "controller/text/textencoding.h"
#include "dom/paint/dombrush.h"
#include "dom/nodes/domcanvas.h"
#include "dom/nodes/domcharpathgroup.h"
#include "dom/domclone.h"
#include "dom/nodes/domform.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domglyphs.h"
#include "dom/documents/dommetadata.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/domproperties.h"
#include "dom/documents/domtarget.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// The attributes of foreign namespaces that a node was read with.
template<class F> void forEachExtensionAttribute(const IDOMNode& node, F&& visit) {
    PValue value;
    if (!node.hasProperties() || !node.getProperty(nodekey::extAttributes, value))
        return;
    // An object of another type gives a null container. The enumerator is then null as well, and
    // nothing is visited.
    const auto container = dynamicCast<IDOMExtAttrContainer>(value.getObject());
    shared_ptr<IDOMExtAttr> attribute;
    for (const auto all = container ? container->createEnumerator() : nullptr; all && all->getNext(&attribute);)
        if (!attribute->getNamespaceURI().empty())
            visit(*attribute);
}

} // namespace

CXPSDOMNodeSerializer::CXPSDOMNodeSerializer(CXMLWriter& xml, const CContext& context)
    : m_xml(xml), m_context(context), m_colorManager(IColorManager::create(context.factory)) {}

CXPSDOMNodeSerializer::~CXPSDOMNodeSerializer() = default;

// ----- what all elements share

void CXPSDOMNodeSerializer::writeIdentity(const IDOMNode& node) {
    // The prefixes come from declareExtensions, which has to run before this. An attribute whose
    // namespace has no prefix is dropped, since an undeclared prefix would make the XML
    // ill-formed.
    forEachExtensionAttribute(node, [&](const IDOMExtAttr& attribute) {
        if (const auto prefix = m_extensionPrefixes.find(attribute.getNamespaceURI());
            prefix != m_extensionPrefixes.end())
            m_xml.attribute(prefix->second + ":" + attribute.getName(), attribute.getAttributeValue());
    });
    // Nothing can lead into a brush.
    if (!node.getUserData() || !m_context.links || m_visualDepth > 0)
        return;
    if (const CEDLString name = m_context.links->takeElementName(node.getUserData()); !name.empty())
        m_xml.attribute("Name", name);
}

void CXPSDOMNodeSerializer::writeLinkAndLanguage(const shared_ptr<IDOMTarget>& target, const CEDLWString& language) {
    // The conditional covers both tests: without a target, or without links, the text is empty and
    // no attribute is written.
    if (const CEDLString uri = target && m_context.links ? m_context.links->getLinkUri(*target) : ""; !uri.empty())
        m_xml.attribute("FixedPage.NavigateUri", uri);
    if (const CEDLString text = dizWideToUtf8String(language); !text.empty())
        m_xml.attribute("xml:lang", text);
}

void CXPSDOMNodeSerializer::writeAlternativeText(const CEDLWString& name, const CEDLWString& helpText) {
    if (const CEDLString text = dizWideToUtf8String(name); !text.empty())
        m_xml.attribute("AutomationProperties.Name", text);
    if (const CEDLString text = dizWideToUtf8String(helpText); !text.empty())
        m_xml.attribute("AutomationProperties.HelpText", text);
}

void CXPSDOMNodeSerializer::writeOpacity(float opacity) {
    // An opacity of 1 is the default in XPS, so it needs no attribute.
    if (opacity != 1)
        m_xml.attribute("Opacity", opacity);
}

// ----- containers

void CXPSDOMNodeSerializer::startCanvas(const CCanvas& canvas, CState& state) {
    // All attributes must be written before the first property element, because a child element
    // closes the start tag. That is why a clip that fits into an attribute comes before the mask,
    // and a clip that needs an element comes after everything else but the mask. The caller ends
    // the element, and must hand the changed `state` to the children.
    m_xml.startElement("Canvas");
    if (canvas.node)
        writeIdentity(*canvas.node);
    // Transparency groups and other containers come here too. Only a real canvas may be cast to
    // IDOMCanvas.
    if (canvas.node && canvas.node->getNodeType() == eNodeCanvas) {
        const auto& own = static_cast<const IDOMCanvas&>(*canvas.node);
        writeLinkAndLanguage(own.getTarget(), own.getLanguage());
        writeAlternativeText(own.getAutomationName(), own.getAutomationHelpText());
        if (own.getEdgeMode() == eEdgeAliased) {
            m_xml.attribute("RenderOptions.EdgeMode", "Aliased");
            state.aliased = true;
        }
    }
    writeMatrixAttribute(m_xml, "RenderTransform", canvas.transform);
    // The canvas's own transform applies first, then those around it. This has to happen before
    // the mask is written, since brushes expect the state inside the node.
    state.matrix = concat(canvas.transform, state.matrix);
    writeOpacity(canvas.opacity);
    if (canvas.clip && canAbbreviateGeometry(*canvas.clip))
        writeGeometryAttribute(m_xml, "Clip", *canvas.clip);
    else if (canvas.clip)
        writeGeometryProperty(m_xml, "Canvas.Clip", *canvas.clip);
    // A mask needs the node that it belongs to, so a CCanvas without a node must not have one.
    if (canvas.mask)
        writeBrushProperty("Canvas.OpacityMask", canvas.mask, *canvas.node, state);
}

// XPS can't multiply. A highlight that would hide its text is made faint instead.
float CXPSDOMNodeSerializer::getGroupOpacity(const IDOMTransparencyGroup& group) const {
    // Only appearances of annotations have no links, so the content of pages is never changed
    // here. An opacity of 1 becomes 0.2 and 0.9 becomes 0.18, while 0.8 and less stay as they are.
    const bool isHighlight = !m_context.links && group.getBlendMode() == eBlendMultiply && group.getOpacity() > 0.8F;
    return isHighlight ? group.getOpacity() * 0.2F : group.getOpacity();
}

// XPS has no forms, and a few kilobytes of them can stand for billions of elements. What the page shows for the first
// time is bounded by the document itself. But marks may share a clip or an outline of any length, which is written anew
// for each. The budget suffices for 6 GB of markup, and no reader opens such a page.
void CXPSDOMNodeSerializer::countNode(bool isRepeated) {
    // The first showing costs only its bytes. A repeated element that adds 1000 bytes costs five
    // marks and 2000 bytes' worth of work.
    constexpr uint64_t perElement = 5 * platform::work_budget::per_mark, perByte = 2 * platform::work_budget::per_byte;
    platform::work_scope::count((isRepeated ? perElement : 0) + m_xml.takeNewBytes() * perByte);
    throwIfWorkIsSpent();
}

CXPSDOMNodeSerializer::CLevel CXPSDOMNodeSerializer::startFormInstance(const IDOMFormInstance& instance, CState state) {
    const shared_ptr<IDOMForm> form = instance.getForm();
    // The form stays in m_openForms until serializeNodes leaves its level. So only nesting is an
    // error, and the same form may be placed many times side by side.
    if (form && !m_openForms.insert(form.get()).second)
        throwError(errNode, "A form places itself");
    const Rect box = form ? form->getBounds(false, true) : emptyRect;
    CCanvas canvas{&instance, instance.getRenderTransform(), nullptr, instance.getOpacity(), instance.getOpacityMask()};
    int canvases = 1;
    // An instance without a form, or with an empty one, still gets its canvas, which can carry a
    // name and foreign attributes. After this block the box isn't empty, so `form` can't be null.
    if (canvas.mask || box.isEmpty()) {
        startCanvas(canvas, state);
        if (box.isEmpty())
            return {nullptr, state, 1, form.get()};
        // This also clears the node, or else the inner canvas would repeat the name and attributes
        // of the outer one.
        canvas = {};
        ++canvases; // The mask lies outside the form's matrix.
    }
    // Once set, the flag holds for everything below, even for forms that are met there for the
    // first time.
    state.isRepeated |= !m_writtenContents.insert(form.get()).second;
    // The form's matrix applies first. If it doubles and the instance moves by 10, x = 3 goes to 6
    // and then to 16. The clip is the form's box in the form's own space, which the same transform
    // carries along.
    canvas.transform = concat(form->getMatrix(), canvas.transform);
    canvas.clip = IDOMPathGeometry::createFromRect(m_context.factory, box);
    startCanvas(canvas, state);
    return {form->firstChild(), state, canvases, form.get()};
}

// Around letters that are filled, too, a hairline is there to sharpen their edges. One that is a whole unit thick would
// cover small letters, or make them bold.
static double getOutlineThickness(const IDOMCharPathGroup& group, const Matrix& groupToPage) {
    constexpr double shareOfEm = 0.01;
    // The group counts as the outline of filled letters only if the sibling right before it is a
    // visible run whose box contains the middle of the group's box. The boxes needn't coincide. In
    // all other cases a hairline stays one unit thick.
    const IDOMNode *const outlined = group.firstChild(), *const below = group.previousSibling();
    if (!outlined || outlined->getNodeType() != eNodeGlyphs || !below || below->getNodeType() != eNodeGlyphs)
        return 1;
    const auto &letters = static_cast<const IDOMGlyphs&>(*outlined), &filled = static_cast<const IDOMGlyphs&>(*below);
    const Rect area = filled.getBounds(true, false), own = group.getBounds(true, false);
    const Point middle{own.x + own.width / 2, own.y + own.height / 2};
    if (filled.isInvisible() || middle.x < area.x || middle.x > area.x + area.width || middle.y < area.y ||
        middle.y > area.y + area.height)
        return 1;
    // The root of the determinant is the mean scale of both axes, and its absolute value allows
    // for mirrored text. A font size of 12 at a scale of 2 gives 24 * 0.01 = 0.24 units. From 100
    // units upwards the thickness stays at 1.
    const double scale = std::sqrt(std::abs(concat(letters.getRenderTransform(), groupToPage).determinant()));
    return std::min(1.0, letters.getFontRenderingEmSize() * scale * shareOfEm);
}

CXPSDOMNodeSerializer::CLevel CXPSDOMNodeSerializer::startCharPathGroup(const IDOMCharPathGroup& group, CState state) {
    IEDLClassFactory* const factory = m_context.factory;
    startCanvas({&group, group.getRenderTransform(), group.getClip()}, state);
    // The copies are written inside the group's canvas, but before the canvas that clips to the
    // outlines. Runs for which copyFrom returns null are passed over.
    for (IDOMNode* run = group.firstChild(); run; run = run->nextSibling())
        if (const shared_ptr<IDOMNode> text = m_hiddenText.copyFrom(*run))
            serializeNodes({text.get(), state});
    if (group.getKind() == IDOMCharPathGroup::eClipping) {
        // The outlines lie in the space of the group's canvas, so this second canvas needs no
        // transform. Both are ended after the clipped content, hence the 2 below.
        startCanvas({nullptr, Matrix(), getOutlines(factory, group, Matrix())}, state);
        return {group.getClippedContent().get(), state, 2};
    }
    if (group.getKind() != IDOMCharPathGroup::eStroked)
        throwError(errGeneral, "Unexpected charpath type");

    // This is set after the text copies are written, so that it applies to the outlines alone.
    state.hairline = getOutlineThickness(group, state.matrix);
    // The path is written at once, since it lives only in this scope and a returned level would
    // keep a bare pointer to it. The level that is returned has no children and merely ends the
    // group's canvas.
    if (const shared_ptr<IDOMPathNode> path = getStrokedOutlines(factory, group))
        serializeNodes({path.get(), state});
    return {nullptr, state, 1};
}

std::optional<CXPSDOMNodeSerializer::CLevel> CXPSDOMNodeSerializer::startNode(const IDOMNode& node,
                                                                              const CState& state) {
    std::optional<CLevel> inner = writeNode(node, state);
    // Counting comes after writing, so that the bytes of this node are included. `state` is the
    // one around the node: the content of a repeated form is charged by the state in its own
    // level.
    countNode(state.isRepeated);
    return inner;
}

std::optional<CXPSDOMNodeSerializer::CLevel> CXPSDOMNodeSerializer::writeNode(const IDOMNode& node, CState state) {
    switch (node.getNodeType()) {
    case eNodePath:
        serializePath(static_cast<const IDOMPathNode&>(node), state);
        return std::nullopt;
    case eNodeGlyphs:
        serializeGlyphs(static_cast<const IDOMGlyphs&>(node), state);
        return std::nullopt;
    case eNodeGroup: {
        // A group without children leaves no trace, whereas an empty canvas or transparency group
        // is still written.
        if (!node.hasChildren())
            return std::nullopt;
        const auto& group = static_cast<const IDOMGroup&>(node);
        startCanvas({&group, group.getRenderTransform(), group.getClip()}, state);
        return CLevel{node.firstChild(), state, 1};
    }
    case eNodeTransparencyGroup:
    case eNodeCanvas: {
        const auto& group = static_cast<const IDOMTransparencyGroup&>(node);
        startCanvas(
            {&group, group.getRenderTransform(), group.getClip(), getGroupOpacity(group), group.getOpacityMask()},
            state);
        return CLevel{node.firstChild(), state, 1};
    }
    case eNodeCharPathGroup:
        return startCharPathGroup(static_cast<const IDOMCharPathGroup&>(node), state);
    case eNodeFormInstance:
        throwIfAborted(m_context.monitor);
        return startFormInstance(static_cast<const IDOMFormInstance&>(node), state);
    case eNodeVisualRoot:
        // The root adds no element of its own, so there is nothing to end after its children.
        return CLevel{node.firstChild(), state};
    default:
        return std::nullopt;
    }
}

// Only a canvas can ask for aliased edges. Paths that follow each other share one: some pages have a million. Returns
// nothing for a path that isn't written.
std::optional<CXPSDOMNodeSerializer::CState> CXPSDOMNodeSerializer::followEdges(const IDOMNode& node, CLevel& level) {
    CState state = level.state;
    const auto* path = node.getNodeType() == eNodePath ? &static_cast<const IDOMPathNode&>(node) : nullptr;
    // This comes before the run is touched, so a path that isn't written doesn't break a run of
    // aliased ones.
    if (path && !isWritten(*path))
        return std::nullopt;
    const bool isHard = path && path->getEdgeMode() == eEdgeAliased && !state.aliased;
    // Any other node ends the run. Two aliased paths, a text and another aliased path thus give
    // two canvases, one on each side of the text. Inside a canvas that is aliased already, no run
    // is opened.
    if (level.hasHardRun && !isHard)
        m_xml.endElement();
    if (isHard && !level.hasHardRun) {
        m_xml.startElement("Canvas");
        m_xml.attribute("RenderOptions.EdgeMode", "Aliased");
    }
    level.hasHardRun = isHard;
    state.aliased |= isHard;
    return state;
}

// This has a stack of its own, since trees nest without limit.
void CXPSDOMNodeSerializer::serializeNodes(CLevel first) {
    for (std::vector<CLevel> levels{first}; !levels.empty();) {
        CLevel& level = levels.back();
        if (const IDOMNode* node = level.next) {
            // The level has to move on before the node is started: push_back may move the records,
            // after which `level` is no longer valid.
            level.next = node->nextSibling();
            const std::optional<CState> state = followEdges(*node, level);
            if (const std::optional<CLevel> inner = state ? startNode(*node, *state) : std::nullopt)
                levels.push_back(*inner);
            continue;
        }
        // A run of aliased paths that is still open adds one more element, which is the innermost.
        // A masked form whose last child is such a path ends three.
        for (int i = 0; i < level.canvases + level.hasHardRun; ++i)
            m_xml.endElement();
        // Now the form may be placed again by a later node. For levels without a form this erases
        // nothing, as null is never inserted.
        m_openForms.erase(level.form);
        levels.pop_back();
    }
}

void CXPSDOMNodeSerializer::serializeAppearance(const IDOMNode& content, const Matrix& matrix) {
    CState state;
    startCanvas({nullptr, matrix}, state);
    // The level ends the canvas that was started above. As in any level, the siblings that follow
    // `content` are written too.
    serializeNodes({&content, state, 1});
}

// ----- pages

// Readers are told to ignore the foreign namespaces, and editors to keep their attributes.
void CXPSDOMNodeSerializer::declareExtensions(IDOMFixedPage& page) {
    std::set<CEDLString> preserved;
    CEDLString ignorableList, preservedList;
    const auto declare = [&](const IDOMExtAttr& attribute) {
        // The size is taken before the insertion, so the prefixes are ext0, ext1 and so on. A
        // namespace is declared only when it is new to the map, which means that each page needs a
        // serializer of its own.
        const auto [entry, isNew] = m_extensionPrefixes.try_emplace(attribute.getNamespaceURI(),
                                                                    "ext" + std::to_string(m_extensionPrefixes.size()));
        if (isNew) {
            m_xml.attribute("xmlns:" + entry->second, entry->first);
            ignorableList += " " + entry->second;
        }
        if (const CEDLString name = entry->second + ":" + attribute.getName(); preserved.insert(name).second)
            preservedList += " " + name;
    };
    const auto visit = [&](const shared_ptr<IDOMNode>& node) {
        forEachExtensionAttribute(*node, declare);
        return true;
    };
    // The whole tree is visited while the start tag of FixedPage is still open, because the
    // declarations there must cover every element below.
    page.walkTree(visit, false, true);
    if (preserved.empty())
        return;
    m_xml.attribute("xmlns:mc", xpsnamespace::markupCompatibility);
    // Each entry was added with a space before it, and substr drops the first one. The return
    // above keeps empty strings away from here.
    m_xml.attribute("mc:Ignorable", ignorableList.substr(1));
    m_xml.attribute("mc:PreserveAttributes", preservedList.substr(1));
}

void CXPSDOMNodeSerializer::serializeFixedPage(IDOMFixedPage& page, const CPagePlacement& placement,
                                               const XPSFlavour& flavour, IEDLTempStore& store) {
    const Matrix matrix = placement.getMatrix();
    const auto placed = [&](Rect box) {
        transformRectBounds(matrix, box);
        return box;
    };
    const CEDLString language = dizWideToUtf8String(page.getLanguage());
    m_xml.startElement("FixedPage");
    m_xml.attribute("Width", placement.width);
    m_xml.attribute("Height", placement.height);
    // XPS requires a language on each page, and "und" is the standard tag for an undetermined one.
    m_xml.attribute("xml:lang", language.empty() ? "und" : language);
    m_xml.attribute("xmlns", flavour.documentNamespace->text);
    declareExtensions(page);
    // The boxes are checked after they are placed, against the size of the finished page. A box
    // that doesn't pass is left out.
    if (const Rect box = placed(page.getContentBox());
        !box.isEmpty() && isValidContentBox(box, placement.width, placement.height))
        writeRectAttribute(m_xml, "ContentBox", box);
    if (const Rect box = placed(page.getBleedBox());
        !box.isEmpty() && isValidBleedBox(box, placement.width, placement.height))
        writeRectAttribute(m_xml, "BleedBox", box);
    writeIdentity(page);

    shared_ptr<IRAInputStream> marks, patterns;
    shared_ptr<IRAOutputStream> marksWriter, patternsWriter;
    store.createReaderAndWriter(marks, marksWriter);
    store.createReaderAndWriter(patterns, patternsWriter);
    m_store = &store;
    m_patternElements = patternsWriter;
    CXMLWriter inner(marksWriter, 1);
    // m_xml refers to the caller's writer, so this exchanges the contents of the two. Until they
    // are swapped back, all methods write to the store, while `inner` holds the page with its open
    // FixedPage element.
    std::swap(m_xml, inner);
    m_pageArea = {0, 0, placement.width, placement.height};
    CLevel content{page.firstChild(), {}};
    // The crop box is already in the space of the finished page, so its canvas must lie outside
    // the one with the matrix. Each canvas is added to the count, so that serializeNodes ends it.
    if (const Rect crop = placed(page.getCropBox()); !crop.isEmpty()) {
        startCanvas({nullptr, Matrix(), IDOMPathGeometry::createFromRect(m_context.factory, crop)}, content.state);
        ++content.canvases;
    }
    if (!(matrix == Matrix())) {
        startCanvas({nullptr, matrix}, content.state);
        ++content.canvases;
    }
    serializeNodes(content);
    // This must follow the walk, in which writeIdentity takes the names of the elements that it
    // writes. An empty canvas gives each remaining name a place on the page.
    for (const CEDLString& name : m_context.links ? m_context.links->takeRemainingNames() : std::vector<CEDLString>()) {
        m_xml.startElement("Canvas");
        m_xml.attribute("Name", name);
        m_xml.endElement();
    }
    m_xml.finish();
    std::swap(m_xml, inner);
    // Only now are all patterns known, as the walk above collects them. The resources must still
    // come before the marks that refer to them.
    if (!m_patterns.empty()) {
        m_xml.startElement("FixedPage.Resources");
        m_xml.startElement("ResourceDictionary");
        m_xml.attribute("xmlns:x", flavour.resourceKeyNamespace->text);
        m_xml.insertElements(patterns);
        m_xml.endElement();
        m_xml.endElement();
    }
    m_xml.insertElements(marks);
    m_xml.endElement();
}

} // namespace DrunVexa
