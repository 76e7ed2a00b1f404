/*
 * Names the elements that links lead to, and builds the URIs of links and outline entries. A
 * shared table maps an element's id to its name, its place and whether the name has been written:
 * registering pages fills it, writing a page takes names from it, and the URI methods look places
 * up in it. Pages are registered first, then outlines, whose markers need them, and only then may
 * the pages be released. A page has to be begun before its names are taken or its links resolved,
 * because both use the current catalogue and place.
 */
#include "drunvexa/xpsout/links.h"

#include "drunvexa/page.h"

#include "controller/attempt.h"
#include "controller/values/filespec.h"
#include "controller/text/textencoding.h"
#include "controller/uniqueid.h"
#include "dom/paint/dombrush.h"
#include "dom/documents/domcatalog.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/geometry/domgeometry.h"
#include "dom/documents/domoutline.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/documents/domtarget.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

CEDLString makeName() { return "_" + makeGuidText(false); }

// The catalogue knows an element as "document#name".
CEDLString findName(const IDOMCatalog* catalog, DOMid id) {
    CEDLString uri;
    // Without a # the whole text is the name, since adding 1 to npos gives 0.
    return catalog && catalog->getURI(id, uri) ? uri.substr(uri.rfind('#') + 1) : CEDLString();
}

// What XPS takes for the name of an element. PDF objects and parts are in the catalogue, too.
bool isElementName(std::string_view name) {
    // Bytes from 0x80 on belong to UTF-8 sequences and pass as letters. They are tested first, so
    // isalpha and isdigit get plain ASCII and no negative values.
    const auto isLetter = [](char c) { return uint8_t(c) >= 0x80 || std::isalpha(c) || c == '_'; };
    return !name.empty() && isLetter(name[0]) &&
           std::ranges::all_of(name, [&](char c) { return isLetter(c) || std::isdigit(c); });
}

// Blanks, and all else that can't stand in a URI.
CEDLString encodeUri(std::string_view uri) {
    const auto isHexDigit = [uri](size_t index) { return index < uri.size() && std::isxdigit(uint8_t(uri[index])); };
    CEDLString result;
    for (size_t i = 0; i < uri.size(); ++i) {
        const char character = uri[i];
        // A percent sign that begins an escape is kept, so that nothing is encoded twice: "50%
        // a%20b" becomes "50%25%20a%20b".
        const bool isPlainPercent = character == '%' && !(isHexDigit(i + 1) && isHexDigit(i + 2));
        char encoded[4] = {character};
        if (isPlainPercent || uint8_t(character) <= ' ' || uint8_t(character) >= 0x7f ||
            std::string_view("\"<>\\^`{|}").find(character) != std::string_view::npos)
            std::snprintf(encoded, sizeof encoded, "%%%02x", uint8_t(character));
        result += encoded;
    }
    return result;
}

// Returns the part of the page that the target shows, before the page is turned.
Rect getTargetRect(const IDOMPageRectTarget& target, CPage& page) {
    const Rect whole = page.getCropBox();
    // The shift is added to edges that the target gives; the fallbacks are used as they are.
    const Point shift = target.countsFromSourceCorner() ? page.getPageLevelMetadata()->shift : Point();
    const auto across = [&](std::optional<double> edge, double other) { return edge ? *edge + shift.x : other; };
    const auto down = [&](std::optional<double> edge, double other) { return edge ? *edge + shift.y : other; };
    Rect rect = whole;
    switch (target.getFitType()) {
    case IDOMPageRectTarget::eFitXYZ: {
        // A zoom of zero counts as 1, which also avoids a division by zero. At zoom 2, a page of
        // 600 by 800 shows 300 by 400.
        const double zoom = target.getZoom() < 0.000001 ? 1 : target.getZoom();
        rect = {0, 0, whole.width / zoom, whole.height / zoom};
        // The place is the corner that is at the top left when the page has been turned.
        const int32_t quarterTurns = countQuarterTurns(page.getRotate());
        // After one quarter turn the bottom left corner is at the top left, after two the bottom
        // right, after three the top right. With two turns, zoom 2 and no place given, a page of
        // 600 by 800 at 0,0 yields x = 600 - 300 and y = 800 - 400.
        const bool fromRight = quarterTurns >= 2, fromBottom = quarterTurns == 1 || quarterTurns == 2;
        rect.x = across(target.getLeft(), fromRight ? whole.x + whole.width : 0) - (fromRight ? rect.width : 0);
        rect.y = down(target.getTop(), fromBottom ? whole.y + whole.height : 0) - (fromBottom ? rect.height : 0);
        break;
    }
    case IDOMPageRectTarget::eFitR: {
        const double x = across(target.getLeft(), 0), y = down(target.getTop(), 0);
        rect = {x, y, across(target.getRight(), whole.x + whole.width) - x,
                down(target.getBottom(), whole.y + whole.height) - y};
        break;
    }
    case IDOMPageRectTarget::eFitB:
    case IDOMPageRectTarget::eFitBH:
    case IDOMPageRectTarget::eFitBV:
        rect = page.getContentBox();
        break;
    default:
        break;
    }
    // If the edges or the content leave an empty rectangle, the whole page takes its place.
    return rect.isEmpty() ? whole : rect;
}

// XPS has room for one place. Of several actions, the first that leads to one counts.
std::vector<shared_ptr<IDOMTarget>> getSingleTargets(const shared_ptr<IDOMTarget>& target) {
    const auto chain = dynamicCast<IDOMActionArray>(target);
    // This can be a list with one null pointer, so callers have to check each target.
    if (!chain)
        return {target};
    std::vector<shared_ptr<IDOMTarget>> targets;
    const auto next = chain->getTargets();
    for (shared_ptr<IDOMTarget> single; next->getNext(&single);)
        if (single && single->getTargetType() != eTargetActionArray)
            targets.push_back(single);
    return targets;
}

} // namespace

CXPSOutputLinks::CXPSOutputLinks(IEDLClassFactory* factory, const CXPSPart& sequence, bool usePageLinksForOutlines)
    : m_factory(factory), m_sequence(sequence), m_usePageLinksForOutlines(usePageLinksForOutlines) {}

CXPSOutputLinks::~CXPSOutputLinks() = default;

// ----- names

CXPSOutputLinks::CElement* CXPSOutputLinks::findOrAddElement(DOMid id, const IDOMCatalog* catalog,
                                                             const CPlace& place) {
    // The first registration decides on name and place; later calls for the same id change
    // neither.
    if (const auto known = m_elements.find(id); known != m_elements.end())
        return &known->second;
    CEDLString name = findName(catalog, id);
    if (name.empty())
        return nullptr;
    // Names on copied pages can't be changed any more, so those of this document must be in
    // m_usedNames before a new name is compared with them.
    if (catalog != m_copiedCatalog.get())
        readCopiedPages(place.document);
    // The used names aren't kept apart by document. Of two elements called Top in different
    // documents, the first keeps its name and the second gets a made one.
    if (!isElementName(name) || !m_usedNames.insert(name).second)
        name = makeName();
    return &(m_elements[id] = {name, place});
}

void CXPSOutputLinks::addElements(const std::vector<DOMid>& ids, const CKnownPage& known) {
    for (const DOMid id : ids) {
        // Copied markup holds the name already, so it is taken as it is, even if it is in use
        // elsewhere.
        const CEDLString name = findName(m_copiedCatalog.get(), id);
        if (!name.empty() && m_elements.try_emplace(id, name, known.place).second)
            m_usedNames.insert(name);
    }
}

void CXPSOutputLinks::keepNamesOf(const shared_ptr<CPage>& page, const CPlace& place) {
    // This has to be set first, as addElements looks the names up in it.
    m_copiedCatalog = page->getCatalog();
    addElements(page->getDOMids(), {page, place});
    m_unreadPages.insert({place.document, {page, place}});
}

// Some documents don't list their link targets, though they should. Their links would find an element of the same name
// that joins them from elsewhere or on a second copy of the page. Reading takes far longer than copying, so it waits
// until there is such an element.
void CXPSOutputLinks::readCopiedPages(const CXPSFixedDocumentPart* document) {
    const auto [first, last] = m_unreadPages.equal_range(document);
    for (auto entry = first; entry != last; ++entry) {
        std::vector<DOMid> ids;
        const auto collect = [&ids](const shared_ptr<IDOMNode>& node) {
            if (node->getUserData())
                ids.push_back(node->getUserData());
            return true;
        };
        // Faulty markup is copied, too.
        attempt([&] { entry->second.page->clone()->getContent()->walkTree(collect, false, false); });
        addElements(ids, entry->second);
    }
    m_unreadPages.erase(first, last);
}

void CXPSOutputLinks::addPage(const shared_ptr<CPage>& page, const CPlace& place) {
    // A page that comes again keeps its first place, so links to it lead there.
    if (const auto [known, isNew] = m_pages.try_emplace(page->getDOMid(), page, place); !isNew) {
        // Both have the same elements, and one of them may be copied.
        readCopiedPages(known->second.place.document);
        readCopiedPages(place.document);
    }
    const shared_ptr<IDOMCatalog> catalog = page->getCatalog();
    for (DOMid id : page->getDOMids())
        findOrAddElement(id, catalog.get(), place);
}

void CXPSOutputLinks::releasePages() {
    // The places stay, so URIs can still be built. But addMarker needs the page itself and must
    // have run before.
    for (auto& [id, known] : m_pages)
        known.page = nullptr;
}

void CXPSOutputLinks::beginPage(CPage& page, const CPlace& place, CXPSFixedPagePart& part) {
    m_catalog = page.getCatalog();
    m_place = place;
    m_part = &part;
    m_linkTargets = page.getDOMids();
    // The source may have announced more than its elements carry. Such a target stands for the page.
    const std::vector<uint64_t>& announced = page.getPageLevelMetadata()->domIds;
    m_linkTargets.insert(m_linkTargets.end(), announced.begin(), announced.end());
}

CEDLString CXPSOutputLinks::takeElementName(DOMid id) {
    CElement* element = id ? findOrAddElement(id, m_catalog.get(), m_place) : nullptr;
    // The flag is set in the last test, so a name counts as written only when it is handed out. An
    // element on a copied page gets none, as its name is in the copied markup.
    if (!element || m_copiedPages.contains(element->place.pageNumber) || std::exchange(element->written, true))
        return {};
    m_part->linkTargets.push_back(element->name);
    return element->name;
}

std::vector<CEDLString> CXPSOutputLinks::takeRemainingNames() {
    std::vector<CEDLString> names;
    // This must wait until the page's elements have had their turn, or it would take their names
    // away. An id that is in the list twice yields one name, as takeElementName gives it once.
    for (const DOMid id : m_linkTargets)
        if (CEDLString name = takeElementName(id); !name.empty())
            names.push_back(std::move(name));
    return names;
}

// ----- markers

void CXPSOutputLinks::addMarker(const IDOMPageRectTarget& target) {
    const auto known = m_pages.find(target.getPageID());
    if (known == m_pages.end() || m_markersByTarget.contains(&target))
        return;
    // The marker gets an id of its own and goes straight into the table, without a catalogue. Its
    // rectangle is worked out now, while the page is still held.
    const DOMid id = dizNewUniqueID();
    m_elements[id] = {makeName(), known->second.place};
    m_markersByTarget[&target] = id;
    m_markersByPage.insert({known->first, {id, getTargetRect(target, *known->second.page)}});
}

void CXPSOutputLinks::addOutline(const IDOMOutline& outline) {
    if (m_usePageLinksForOutlines)
        return;
    // A stack of open nodes replaces recursion, so a deep outline doesn't use up the call stack.
    for (std::vector open{outline.getTree()->getRoot()}; !open.empty();) {
        const auto node = std::move(open.back());
        open.pop_back();
        for (const auto& target : getSingleTargets(node->getValue() ? node->getValue()->getTarget() : nullptr))
            if (target && target->getTargetType() == eTargetPageRect)
                addMarker(static_cast<IDOMPageRectTarget&>(*target));
        // Pushed in reverse, the first child is taken first.
        for (uint32_t i = node->getChildCount(); i-- > 0;)
            open.push_back(node->getChild(i));
    }
}

void CXPSOutputLinks::placeMarkers(DOMid page, IDOMFixedPage& content) {
    // Colour and alpha are zero, so the markers are on the page but can't be seen.
    const shared_ptr<IDOMBrush> clear = IDOMSolidColorBrush::create(
        m_factory, IDOMColor::createThreeComponent(m_factory, IDOMColorSpacesRGB::create(m_factory), 0, 0, 0, 0));
    for (auto [entry, end] = m_markersByPage.equal_range(page); entry != end; ++entry) {
        const shared_ptr<IDOMNode> marker =
            IDOMPathNode::create(m_factory, IDOMPathGeometry::createFromRect(m_factory, entry->second.rect), clear);
        marker->setUserData(entry->second.id);
        content.appendChild(marker);
    }
}

// ----- URIs

CEDLString CXPSOutputLinks::getElementUri(const CElement* element) const {
    return element ? element->place.document->getName() + "#" + element->name : CEDLString();
}

CEDLString CXPSOutputLinks::getPageUri(uint32_t number) const {
    return m_sequence.getName() + "#" + std::to_string(number);
}

CEDLString CXPSOutputLinks::getLinkUri(const IDOMTarget& target) {
    switch (target.getTargetType()) {
    case eTargetExternal:
        return encodeUri(static_cast<const IDOMExternalTarget&>(target).getURI());
    case eTargetInternal:
        // An element that its document doesn't list as a link target can be meant only from within that document.
        return getElementUri(
            findOrAddElement(static_cast<const IDOMInternalTarget&>(target).getTargetID(), m_catalog.get(), m_place));
    case eTargetPage: {
        const auto& page = static_cast<const IDOMPageTarget&>(target);
        // Without an id, the target's index is used as the page number. An id that isn't
        // registered gives no URI.
        if (!page.getPageID())
            return getPageUri(page.getPageIndex());
        const auto known = m_pages.find(page.getPageID());
        return known == m_pages.end() ? CEDLString() : getPageUri(known->second.place.pageNumber);
    }
    // A target of the kind eTargetPageRect gets nothing here; its markers are looked up in
    // getOutlineUri.
    default:
        return {};
    }
}

CEDLString CXPSOutputLinks::getOutlineUri(const shared_ptr<IDOMTarget>& target) {
    // The first action that yields a URI wins, so one with an unknown target doesn't block those
    // after it.
    for (const auto& single : getSingleTargets(target))
        if (CEDLString uri = single ? getOutlineUri(*single) : CEDLString(); !uri.empty())
            return uri;
    return {};
}

CEDLString CXPSOutputLinks::getOutlineUri(const IDOMTarget& target) {
    switch (target.getTargetType()) {
    case eTargetInternal: {
        // This only looks the element up and adds none, since an outline entry has no current page
        // whose catalogue and place could be used.
        const auto element = m_elements.find(static_cast<const IDOMInternalTarget&>(target).getTargetID());
        if (element == m_elements.end())
            return {};
        return m_usePageLinksForOutlines ? getPageUri(element->second.place.pageNumber)
                                         : getElementUri(&element->second);
    }
    case eTargetPageRect: {
        // There is no marker if outlines use page links; the entry then leads to the page as a
        // whole.
        if (const auto marker = m_markersByTarget.find(&target); marker != m_markersByTarget.end())
            return getElementUri(&m_elements.at(marker->second));
        const auto page = m_pages.find(static_cast<const IDOMPageRectTarget&>(target).getPageID());
        return page == m_pages.end() ? CEDLString() : getPageUri(page->second.place.pageNumber);
    }
    case eTargetActionLaunch: {
        const CEDLString file = dizWideToUtf8String(static_cast<const IDOMActionLaunch&>(target).getFile());
        CEDLString uri;
        bool exists = false;
        // Whether the file exists isn't looked at here; a path that can't be resolved gives no
        // URI.
        return IFileSpecAsFileReference::resolveToURI(uri, file, exists, {}) ? encodeUri(uri) : CEDLString();
    }
    default:
        return getLinkUri(target);
    }
}

} // namespace DrunVexa
