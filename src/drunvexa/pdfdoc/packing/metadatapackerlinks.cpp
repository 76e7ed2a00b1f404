// What leads to a place in the output: the links of the pages' content, the bookmarks and the opening action.
#include "drunvexa/pdfdoc/packing/metadatapacker.h"

#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/pagelevelmetadata.h"
#include "drunvexa/pdfdoc/annotations/annotationvalues.h"
#include "drunvexa/pdfdoc/targets.h"

#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/text/textencoding.h"
#include "dom/domclassid.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/documents/domoutline.h"
#include "dom/documents/domtarget.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

using ScannedLink = ILinkScannerTransform::CLinkInfo;

// Where links overlap, PDF readers follow the last one. This puts each before those inside it.
std::vector<ScannedLink> putInnerLinksLast(std::vector<ScannedLink> links) {
    std::vector<ScannedLink> ordered(links.size());
    std::vector<size_t> around; // where the content of each link around the current one begins
    // The scanner lists a link behind the ones it contains, so walking backwards meets the outer
    // link first. With A and B inside C the input is A, B, C with linksInside 0, 0, 2. C goes to
    // 0, B to 1 + 1 = 2 and A to 0 + 1 = 1, which gives C, A, B.
    for (size_t i = links.size(); i-- > 0;) {
        // A link whose content begins behind i doesn't contain link i. Once such links are popped,
        // the size of the stack is the number of links around this one.
        while (!around.empty() && around.back() > i)
            around.pop_back();
        // This has to be read before the link is moved away. The content starts linksInside places
        // before the link, and the slot lies behind that by one place for each link around it.
        const size_t start = i - links[i].linksInside;
        ordered[start + around.size()] = std::move(links[i]);
        around.push_back(start);
    }
    return ordered;
}

} // namespace

// Looks for a place that was found in the content first, then for one that was merely announced
// with its page. The result is null when neither knows the id, and callers then leave the link or
// the destination out.
shared_ptr<IPDFArray> CMetadataPacker::makeTargetDestination(DOMid id) const {
    const auto found = m_linkTargets.find(id);
    if (found == m_linkTargets.end()) {
        const auto announced = m_announcedTargets.find(id);
        return announced == m_announcedTargets.end() ? nullptr : m_storage->makePageDestination(announced->second);
    }
    // The stored page index counts from 0, while page references are asked for by a number that
    // counts from 1.
    const shared_ptr<IPDFReference> page = m_storage->getPageReference(found->second.pageIndex + 1);
    if (!page)
        throwError(errUndefined);
    const Rect& bounds = found->second.bounds;
    const Point corner = m_storage->findPage(page->getValue())->getSpace().toPdfPoint({bounds.x, bounds.y});
    // The null at the end is the zoom of an XYZ destination, which tells the reader to keep the
    // current one.
    return IPDFArray::create({page, IPDFName::create(m_factory, "XYZ"), IPDFReal::create(corner.x),
                              IPDFReal::create(corner.y), IPDFNull::create()});
}

// Turns the links found while scanning into link annotations. The position in m_links is the
// page's index. Internal and page links become destinations, the rest become URI actions.
void CMetadataPacker::packScannedLinks() {
    constexpr int32_t printFlag = 4;
    for (size_t index = 0; index < m_links.size(); ++index) {
        const shared_ptr<IPDFReference> page = m_storage->getPageReference(int32_t(index) + 1);
        for (const ScannedLink& link : putInnerLinksLast(m_links[index])) {
            // Checked inside the loop, so a missing page is an error only if there are links to
            // put on it.
            if (!page)
                throwError(errUndefined);
            shared_ptr<IPDFObject> target;
            if (link.type == ScannedLink::eInternal)
                target = makeTargetDestination(link.internalTarget);
            else if (link.type == ScannedLink::ePage)
                target = m_storage->makePageDestination(link.pageIndex, link.internalTarget);
            else
                target = m_storage->makeUriAction(link.uri, link.isMap);
            // An internal link whose target is unknown has no destination, and an empty area can't
            // be clicked. Neither gets an annotation.
            if (!target || link.bounds.isEmpty())
                continue;

            const CPDFPageSpace space = m_storage->findPage(page->getValue())->getSpace();
            const shared_ptr<IPDFDictionary> annotation = IPDFDictionary::create(m_factory);
            annotation->put("Type", IPDFName::create(m_factory, "Annot"));
            annotation->put("Subtype", IPDFName::create(m_factory, "Link"));
            // A URI action has to stand under /A, whereas an array that names a page and a view
            // belongs under /Dest.
            annotation->put(link.type == ScannedLink::eExternal ? "A" : "Dest", target);
            annotation->put("C", IPDFArray::create(0)); // no colour, so no frame
            annotation->put("F", IPDFInteger::create(printFlag));
            annotation->put("Rect", space.makeRectArray(link.bounds));
            annotation->put("P", page);
            m_storage->replacePageAnnotationReference(page, nullptr, m_storage->addObject(annotation));
        }
    }
}

// ----- links whose places change

bool CMetadataPacker::isForeign(const CPageLevelMetadata& page) const {
    // A page without a source document isn't foreign. Otherwise the ids of the two object stores
    // decide, not the addresses of the stores.
    return page.sourceDocument && getSourceId(page.objectStore) != getSourceId(m_document->objectStore);
}

// The holder is a page, an annotation or a bookmark.
void CMetadataPacker::noteLinks(const shared_ptr<IPDFDictionary>& holder, int64_t sourceId) {
    // Here the destination stands in the holder itself, so no other object is named as the one
    // that contains it. For an action, the object from listActions() is passed on.
    noteLink(holder, "Dest", sourceId, nullptr);
    for (const auto& [action, object] : listActions(*holder)) {
        const auto type = m_storage->get<IPDFName>(*action, "S");
        // GoTo is the action that jumps within the same document, so its /D is affected when pages
        // move. Other kinds of action are left alone.
        if (type && type->getValue() == "GoTo")
            noteLink(action, "D", sourceId, object);
    }
}

// Lists the actions of the holder's /A and /AA, and those that follow them. Each comes with the object that holds it.
std::vector<CMetadataPacker::CHeldAction> CMetadataPacker::listActions(const IPDFDictionary& holder) const {
    std::vector<CHeldAction> list;
    std::vector<std::pair<shared_ptr<IPDFObject>, shared_ptr<IPDFObject>>> waiting;
    // A value given by reference is an object of its own, so a change to it has to be marked
    // there. A direct value lies within the object that was passed in and inherits it.
    const auto wait = [&waiting](const shared_ptr<IPDFObject>& value, const shared_ptr<IPDFObject>& object) {
        if (value)
            waiting.emplace_back(value, value->getType() == ePDFReference ? value : object);
    };
    wait(holder.get("A"), nullptr);
    if (const auto triggers = m_storage->get<IPDFDictionary>(holder, "AA"))
        for (uint32_t i = 0; i < triggers->getLength(); ++i)
            wait(triggers->getValueAt(i), holder.get("AA"));
    std::set<const IPDFObject*> seen; // A chain may lead back to where it was.
    // Counts the distinct objects met, arrays included, so that even an endless variety of
    // following actions comes to an end.
    while (!waiting.empty() && seen.size() < longestActionChain) {
        // Moved out before pop_back(), because wait() adds to the same vector further down and
        // would leave a reference into it dangling.
        const auto [value, object] = std::move(waiting.back());
        waiting.pop_back();
        const shared_ptr<IPDFObject> next = m_storage->resolve(value);
        if (!next || !seen.insert(next.get()).second)
            continue;
        // /Next may be a single action or an array of them. The elements of a direct array belong
        // to the same object as the array.
        if (const auto actions = dynamicCast<IPDFArray>(next)) {
            for (uint32_t i = 0; i < actions->getLength(); ++i)
                wait(actions->get(i), object);
        } else if (const auto action = dynamicCast<IPDFDictionary>(next)) {
            list.push_back({action, object});
            wait(action->get("Next"), object);
        }
    }
    return list;
}

// Sorts a link by how it names its place. An explicit array goes to m_destinations, for
// moveDestinations(). A name from a foreign source goes to m_namedLinks, for aimNamedLinks(). A
// name from any other source stays as it is.
void CMetadataPacker::noteLink(const shared_ptr<IPDFDictionary>& holder, const char* key, int64_t sourceId,
                               const shared_ptr<IPDFObject>& object) {
    const shared_ptr<IPDFObject> value = m_storage->get(*holder, key);
    // The address of the array is the key, so an array shared by several links is entered once.
    // Entered twice, its coordinates would be converted twice.
    if (const auto destination = dynamicCast<IPDFArray>(value))
        m_destinations.try_emplace(destination.get(), destination,
                                   holder->get(key)->getType() == ePDFReference ? holder->get(key) : object);
    const auto text = dynamicCast<IPDFString>(value);
    const auto symbol = dynamicCast<IPDFName>(value);
    const auto source = m_foreignSources.find(sourceId);
    if ((!text && !symbol) || source == m_foreignSources.end())
        return;

    // The entry is made with the first named link of a source, so the source is completed and its
    // names are listed just that once.
    const auto [targets, isNew] = m_foreignTargets.try_emplace(sourceId);
    if (isNew) {
        attempt([&] {
            source->second->complete();
            for (const shared_ptr<INamedDestination>& destination : source->second->namedDestinations)
                targets->second[{destination->isNameText(), destination->getRawName()}] = destination->getTarget();
        });
    }
    // Strings and names are separate kinds in PDF, so the kind is part of the key. The exact kind
    // is tried first, and the other one only if that finds nothing.
    const CEDLString name = text ? text->getValue() : symbol->getValue();
    auto found = targets->second.find({bool(text), name});
    if (found == targets->second.end()) // Some writers mix the two kinds up.
        found = targets->second.find({!text, name});
    // Without a known target the link isn't noted and keeps its name.
    if (found != targets->second.end() && found->second)
        m_namedLinks.push_back({holder, key, found->second});
}

// Names of a foreign source mean nothing in the output, or something else, so they are replaced by
// explicit destinations.
void CMetadataPacker::aimNamedLinks() {
    for (const CNamedLink& link : m_namedLinks) {
        const shared_ptr<IPDFObject> destination = m_storage->makePageRectDestination(*link.target);
        // Null marks a place that the output lacks. isLost() recognises it, and dropLostLinks()
        // can then remove the link's destination or jump.
        link.holder->put(link.key, destination ? destination : IPDFNull::create());
    }
}

// Converts the coordinates of the noted destinations from the space of the source page to that of
// the output page. This must happen once per destination, since the arrays are changed in place
// and a second run would convert the converted values.
void CMetadataPacker::moveDestinations() {
    for (const auto& [address, link] : m_destinations) {
        const auto& [destination, object] = link;
        // An explicit destination needs at least the page and the name of its fit. Anything
        // shorter has no coordinates to convert.
        if (destination->getLength() < 2)
            continue;
        const auto page = dynamicCast<IPDFReference>(destination->get(0));
        const auto source = page ? m_sourceSpaces.find(page->getValue()) : m_sourceSpaces.end();
        const auto name = dynamicCast<IPDFName>(m_storage->resolve(destination->get(1)));
        const CDestinationFit* const fit = name ? findDestinationFit(name->getValue()) : nullptr;
        // Pages without an entry in m_sourceSpaces need no conversion. For an unknown fit it isn't
        // known which elements are coordinates.
        if (source == m_sourceSpaces.end() || !fit)
            continue;
        const CPDFPageSpace space = m_storage->findPage(page->getValue())->getSpace();
        const auto moveEdge = [&](uint32_t index, double Point::*axis) {
            double edge;
            // Index 0 holds the page, so in a fit it can stand for an edge that this kind of
            // destination doesn't have. Edges may also be missing at the end of a short array.
            const auto value = index && index < destination->getLength() ? m_storage->resolve(destination->get(index))
                                                                         : shared_ptr<IPDFObject>();
            // A value that isn't a number, such as null for an unchanged position, stays. The edge
            // fills both coordinates of the point because only the one on the wanted axis is read
            // from the result.
            if (value && value->getDouble(edge))
                destination->set(index,
                                 IPDFReal::create(space.toPdfPoint(source->second.fromPdfPoint({edge, edge})).*axis));
        };
        m_storage->markChanged(object);
        moveEdge(fit->left, &Point::x);
        moveEdge(fit->top, &Point::y);
        moveEdge(fit->right, &Point::x);
        moveEdge(fit->bottom, &Point::y);
    }
}

// ----- places that the output lacks

static void setOrRemove(IPDFDictionary& dictionary, const char* key, const shared_ptr<IPDFObject>& value) {
    if (value)
        dictionary.put(key, value);
    else
        dictionary.remove(key);
}

// Tells whether the destination is on a page that isn't in the output, or whether such a page had its name.
bool CMetadataPacker::isLost(const shared_ptr<IPDFObject>& destination) const {
    // Names are looked up in m_lostNames, so findLostNames() has to run first. Otherwise a jump by
    // name to a missing page would pass for one that works.
    const shared_ptr<IPDFObject> value = m_storage->resolve(destination);
    if (const auto text = dynamicCast<IPDFString>(value))
        return m_lostNames.contains({true, text->getValue()});
    if (const auto symbol = dynamicCast<IPDFName>(value))
        return m_lostNames.contains({false, symbol->getValue()});
    const auto array = dynamicCast<IPDFArray>(value);
    const auto page = array && array->getLength() > 0 ? dynamicCast<IPDFReference>(array->get(0)) : nullptr;
    // An array that doesn't begin with a page reference isn't lost, and neither is a destination
    // that is absent. An explicit null is, as aimNamedLinks() writes it for a missing page.
    return page ? !m_storage->findPage(page->getValue()) : value && value->getType() == ePDFNull;
}

// MuPDF 1.21 follows only the first action of a chain. If that is a jump to a page which isn't in the output, those
// behind it move up. Returns null if none is left.
shared_ptr<IPDFObject> CMetadataPacker::withoutLostJumps(const shared_ptr<IPDFObject>& action) const {
    std::vector<shared_ptr<IPDFObject>> waiting;                 // the next is the last
    const auto wait = [&](const shared_ptr<IPDFObject>& value) { // A damaged file may lack some of the actions.
        if (dynamicCast<IPDFDictionary>(m_storage->resolve(value)))
            waiting.push_back(value);
    };
    // Example: a lost jump is followed by [J, B], and J is a lost jump followed by A. The first
    // round leaves B waiting and goes on to J, the second puts A before B, the third finds A
    // usable. The result is a copy of A followed by B.
    shared_ptr<IPDFObject> next = action;
    for (size_t i = 0; i < longestActionChain; ++i) {
        const auto dictionary = dynamicCast<IPDFDictionary>(m_storage->resolve(next));
        const auto type = dictionary ? m_storage->get<IPDFName>(*dictionary, "S") : nullptr;
        const bool isLostJump = type && type->getValue() == "GoTo" && isLost(dictionary->get("D"));
        // This returns the very pointer that was passed in if the first action can stay. Callers
        // compare pointers to learn whether anything changed.
        if (!dictionary || (!isLostJump && waiting.empty()))
            return next;
        wait(dictionary->get("Next"));
        const auto actions = m_storage->get<IPDFArray>(*dictionary, "Next");
        // Pushed from the last to the first, because the back of the vector is taken next.
        for (uint32_t k = actions ? actions->getLength() : 0; k-- > 0;)
            wait(actions->get(k));
        if (!isLostJump) {
            // The action may be used elsewhere too, so a copy gets the new /Next. Its own
            // followers were pushed last and therefore come before those that waited already.
            const auto first = dynamicCast<IPDFDictionary>(dictionary->clone());
            const shared_ptr<IPDFArray> others = IPDFArray::create(0);
            // Reversed, since the action that is due first stands at the back.
            std::for_each(waiting.rbegin(), waiting.rend(), [&](const auto& other) { others->append(other); });
            first->put("Next", others);
            return first;
        }
        if (waiting.empty())
            return nullptr;
        next = std::move(waiting.back());
        waiting.pop_back();
    }
    // Reached when lost jumps alone have used up all the rounds, for instance when they follow
    // each other in a ring.
    return nullptr;
}

// Collects the names that led to pages which aren't in the output. A destination without a target
// isn't counted, as its page can't be told.
void CMetadataPacker::findLostNames() {
    for (const shared_ptr<INamedDestination>& destination : m_document->namedDestinations)
        if (const auto target = destination->getTarget(); target && !m_storage->findPageByDOMId(target->getPageID()))
            m_lostNames.emplace(destination->isNameText(), destination->getRawName());
}

// Removes jumps to missing pages from bookmarks and annotations. The bookmarks come from
// fillOutlineItem(), so the outlines must be packed before, and the annotations must already be in
// their pages. An annotation itself stays, even with nothing left to lead to.
void CMetadataPacker::dropLostLinks() {
    for (const shared_ptr<IPDFDictionary>& bookmark : m_activeBookmarks)
        setOrRemove(*bookmark, "A", withoutLostJumps(bookmark->get("A")));
    for (const CPDFReference& page : m_storage->getPageList()) {
        const auto annotations = m_storage->get<IPDFArray>(*m_storage->findPage(page)->dictionary, "Annots");
        for (uint32_t i = 0; annotations && i < annotations->getLength(); ++i) {
            const auto annotation = dynamicCast<IPDFDictionary>(m_storage->resolve(annotations->get(i)));
            const shared_ptr<IPDFObject> action = annotation ? annotation->get("A") : nullptr;
            // If the element isn't a dictionary, action is null and comes back unchanged, so the
            // code below doesn't touch the missing annotation.
            const shared_ptr<IPDFObject> left = withoutLostJumps(action);
            const bool hasLostPlace = annotation && isLost(annotation->get("Dest"));
            if (hasLostPlace)
                annotation->remove("Dest");
            if (left != action)
                setOrRemove(*annotation, "A", left);
            if (hasLostPlace || left != action)
                m_storage->markChanged(annotations->get(i));
        }
    }
}

// ----- bookmarks

void CMetadataPacker::addOutline(const shared_ptr<IDOMOutline>& outline) {
    // The outline is merely kept here. packOutlines() puts its entries behind those of the
    // document's own outline, in the order of the calls.
    requireDocument();
    m_laterOutlines.push_back(outline);
}

// A chain of actions goes on without the jumps to pages that aren't in the output.
static shared_ptr<IDOMTarget> withoutLostPages(const CPDFDocumentStorage& storage,
                                               const shared_ptr<IDOMTarget>& target) {
    // Anything but a list of actions is returned as it is, even if its page is missing.
    const auto actions = dynamicCast<IDOMActionArray>(target);
    if (!actions)
        return target;
    const auto left = createInstance<IDOMActionArray>(storage.getFactory(), classid::CDOMActionArray);
    shared_ptr<IDOMTarget> action;
    for (const auto all = actions->getTargets(); all->getNext(&action);) {
        const auto view = dynamicCast<IDOMPageRectTarget>(action);
        const auto page = dynamicCast<IDOMPageTarget>(action);
        const DOMid id = page ? page->getPageID() : 0;
        // A target with a view needs its page. A page target is dropped only if it has an id that
        // the output doesn't know, and actions that aren't about pages stay.
        if (view ? bool(storage.findPageByDOMId(view->getPageID())) : !id || storage.findPageByDOMId(id))
            left->appendTarget(action);
    }
    return left;
}

// The order of the cases matters. The source's action comes first, if it is to be used, and
// otherwise the target decides. A bookmark whose destination can't be made keeps its title and
// leads nowhere.
void CMetadataPacker::fillOutlineItem(const shared_ptr<IPDFDictionary>& dictionary, const IDOMOutlineEntry& entry) {
    IPDFDictionary& item = *dictionary;
    item.put("Title", IPDFString::createTextString(dizWideToUtf8String(entry.getTitle())));

    const shared_ptr<IDOMTarget> target = entry.getTarget();
    shared_ptr<IPDFArray> destination;
    const shared_ptr<IPDFObjectStore> action = entry.getSourceAction();
    const int64_t sourceId = getSourceId(action);
    const bool hasSource = sourceId == getSourceId(m_document->objectStore) || m_foreignSources.contains(sourceId);
    // Without a target the action is all there is. With one, it is preferred only if the option
    // asks for it and its source is the main document or a known foreign one.
    if (action && (!target || (m_options.keepsBookmarkActions && hasSource))) {
        item.put("A", m_objects->packStore(action, false));
        // Both this and the renaming read the action from the item, so it has to be put there
        // first.
        noteLinks(dictionary, sourceId);
        renameFieldsInActions(item, sourceId);
        m_activeBookmarks.push_back(dictionary);
    } else if (const auto internal = dynamicCast<IDOMInternalTarget>(target)) {
        destination = makeTargetDestination(internal->getTargetID());
    } else if (const auto page = dynamicCast<IDOMPageTarget>(target)) {
        destination = m_storage->makePageDestination(int32_t(page->getPageIndex()), page->getPageID());
    } else if (const auto view = dynamicCast<IDOMPageRectTarget>(target)) {
        destination = m_storage->makePageRectDestination(*view);
    } else if (target) {
        m_storage->writeTargetAction(withoutLostPages(*m_storage, target), item, "A");
    }
    if (destination)
        item.put("Dest", destination);

    const shared_ptr<IDOMColor> color = entry.getColor();
    // PDF takes the colour of a bookmark as three RGB components, so colours of other spaces are
    // left out.
    if (color && color->getColorSpace()->getColorSpaceType() == eColorSpaceDeviceRGB) {
        const auto component = [&](uint32_t index) {
            return IPDFReal::create(double(color->getComponentValue(index)));
        };
        item.put("C", IPDFArray::create({component(0), component(1), component(2)}));
    }
    item.put("F", IPDFInteger::create(entry.getStyleFlags()));
    // An element that wasn't packed would leave a reference to nothing useful, so m_packedElements
    // has to be filled before the outlines are packed.
    if (const auto element = entry.getStructureElement(); element && m_packedElements.contains(*element))
        item.put("SE", IPDFReference::create(m_objects->mapReference(*element)));
}

namespace {

using OutlineNode = IEDLTreeNode<shared_ptr<IDOMOutlineEntry>>;

// An outline that skips a level has nodes without entries there. Their children move up.
std::vector<shared_ptr<OutlineNode>> getEntriesBelow(const OutlineNode& parent) {
    // The children are pushed in reverse and so come off in reading order. If the parent has X, an
    // empty node with Y and Z, and then W, the result is X, Y, Z, W. The search doesn't go below a
    // node that has an entry.
    std::vector<shared_ptr<OutlineNode>> entries, open;
    const auto push = [&open](const OutlineNode& node) {
        for (uint32_t i = node.getChildCount(); i-- > 0;)
            open.push_back(node.getChild(i));
    };
    for (push(parent); !open.empty();) {
        const shared_ptr<OutlineNode> node = std::move(open.back());
        open.pop_back();
        if (node->getValue())
            entries.push_back(node);
        else
            push(*node);
    }
    return entries;
}

} // namespace

shared_ptr<IPDFReference> CMetadataPacker::packOutlines() {
    std::vector<shared_ptr<OutlineNode>> topEntries;
    const auto addEntries = [&topEntries](const shared_ptr<IDOMOutline>& outline) {
        if (const shared_ptr<IDOMOutlineTree> tree = outline ? outline->getTree() : nullptr; tree && tree->getRoot())
            std::ranges::copy(getEntriesBelow(*tree->getRoot()), std::back_inserter(topEntries));
    };
    addEntries(m_document->outline);
    std::ranges::for_each(m_laterOutlines, addEntries);
    // Null tells the caller that there is no outline, and no object has been added to the storage
    // by then.
    if (topEntries.empty())
        return nullptr;

    struct Item {
        shared_ptr<OutlineNode> node;
        shared_ptr<IPDFDictionary> dictionary;
        shared_ptr<IPDFReference> reference;
        size_t parent;
        int32_t descendants = 0; // those that are seen when it is open
    };
    std::vector<Item> items; // level by level, so children lie side by side and behind their parents
    const auto addItem = [&](const shared_ptr<OutlineNode>& node, size_t parent) {
        const shared_ptr<IPDFDictionary> dictionary = IPDFDictionary::create(m_factory);
        items.push_back({node, dictionary, m_storage->addObject(dictionary), parent});
    };
    // The root has no node and is its own parent. Its index 0 is also what selects topEntries in
    // the loop below.
    addItem(nullptr, 0);
    items[0].dictionary->put("Type", IPDFName::create(m_factory, "Outlines"));
    // The vector serves as the queue and grows while it is walked, so items are reached by index.
    // A reference into it may be held only until the next addItem().
    for (size_t parent = 0; parent < items.size(); ++parent) {
        const size_t first = items.size();
        for (const shared_ptr<OutlineNode>& node : parent ? getEntriesBelow(*items[parent].node) : topEntries) {
            addItem(node, parent);
            const Item& item = items.back();
            fillOutlineItem(item.dictionary, *node->getValue());
            item.dictionary->put("Parent", items[parent].reference);
            // From the second child on, the item before this one is its sibling, because the
            // children of one parent are added in one go.
            if (items.size() > first + 1) {
                const Item& previous = items[items.size() - 2];
                item.dictionary->put("Prev", previous.reference);
                previous.dictionary->put("Next", item.reference);
            }
        }
        if (items.size() > first) {
            items[parent].dictionary->put("First", items[first].reference);
            items[parent].dictionary->put("Last", items.back().reference);
        }
    }

    // Backwards, so that children are counted before their parent. Say a closed A has B and C, and
    // an open B has D. B gets 1, A gets 2 + 1 = 3 and is written as -3, and the root gets 1, as
    // only A is seen.
    for (size_t i = items.size(); i-- > 1;) {
        const Item& item = items[i];
        const bool isOpen = item.node->getValue()->isOpen();
        // The sign tells whether the item is open. An item without children gets no /Count.
        if (item.descendants > 0)
            item.dictionary->put("Count", IPDFInteger::create(isOpen ? item.descendants : -item.descendants));
        items[item.parent].descendants += 1 + (isOpen ? item.descendants : 0);
    }
    items[0].dictionary->put("Count", IPDFInteger::create(items[0].descendants));
    return items[0].reference;
}

// The catalogue's entry may be a destination or an action. A lost destination is removed, an
// action loses its lost jumps, and what remains is noted for moveDestinations(), which must
// therefore run later.
void CMetadataPacker::checkOpenAction() {
    shared_ptr<IPDFObject> object = m_storage->getCatalog()->get("OpenAction");
    if (const shared_ptr<IPDFObject> left = isLost(object) ? nullptr : withoutLostJumps(object); left != object)
        m_storage->setCatalogEntry("OpenAction", object = left);
    shared_ptr<IPDFObject> destination = m_storage->resolve(object);
    if (const auto action = dynamicCast<IPDFDictionary>(destination)) {
        const auto type = m_storage->get<IPDFName>(*action, "S");
        destination = type && type->getValue() == "GoTo" ? m_storage->get(*action, "D") : nullptr;
        // A /D given by reference is an object of its own, so that one has to be marked as changed
        // instead of the action.
        if (destination && action->get("D")->getType() == ePDFReference)
            object = action->get("D");
    }
    const auto array = dynamicCast<IPDFArray>(destination);
    if (array)
        m_destinations.try_emplace(array.get(), array, object);
}

void CMetadataPacker::moveRect(IPDFDictionary& holder, const char* key, const CPDFPageSpace& from,
                               const CPDFPageSpace& to) const {
    // The numbers may be references themselves and are resolved one by one. Anything other than
    // four numbers leaves the entry as it was.
    const auto corners = readNumbers(m_storage->get(holder, key), [this](const shared_ptr<IPDFObject>& object) {
        return m_storage->resolve(object);
    });
    if (corners && corners->size() == 4)
        holder.put(key, to.makeRectArray(from.makeRect(std::span<const double, 4>(*corners))));
}

// Viewports are the parts of a page that can be measured, and annotations show what was. Pages may share viewports and
// measures, so each gets its own.
void CMetadataPacker::moveMeasures(IPDFDictionary& page, const CPDFPageSpace& from, const CPDFPageSpace& to) const {
    const auto move = [&](const Point& point) { return to.toPdfPoint(from.fromPdfPoint(point)); };
    // Three points are enough to describe the whole conversion. If it shifts x by 10, they become
    // (10, 0), (11, 0) and (10, 1), and the matrix is 1, 0, 0, 1, 10, 0.
    const Point origin = move({0, 0}), right = move({1, 0}), up = move({0, 1});
    const Matrix matrix{right.x - origin.x, right.y - origin.y, up.x - origin.x, up.y - origin.y, origin.x, origin.y};
    const auto moveMeasureOf = [&](IPDFDictionary& holder) {
        if (const auto measure = m_storage->get<IPDFDictionary>(holder, "Measure"))
            holder.put("Measure", moveMeasure(*measure, matrix,
                                              [this](const auto& object) { return m_storage->resolve(object); }));
    };
    const auto annotations = m_storage->get<IPDFArray>(page, "Annots");
    for (uint32_t i = 0; annotations && i < annotations->getLength(); ++i)
        if (const auto annotation = dynamicCast<IPDFDictionary>(m_storage->resolve(annotations->get(i))))
            moveMeasureOf(*annotation);
    const auto viewports = m_storage->get<IPDFArray>(page, "VP");
    if (!viewports)
        return;
    const shared_ptr<IPDFArray> moved = IPDFArray::create(0);
    for (uint32_t i = 0; i < viewports->getLength(); ++i) {
        const auto viewport = dynamicCast<IPDFDictionary>(m_storage->resolve(viewports->get(i)));
        if (!viewport)
            continue;
        // The copy is changed and the original left alone. Were a shared viewport changed in
        // place, the next page would convert it again.
        const auto copy = dynamicCast<IPDFDictionary>(viewport->clone());
        moveRect(*copy, "BBox", from, to);
        moveMeasureOf(*copy);
        moved->append(copy);
    }
    page.put("VP", moved);
}

// The beads of an article form a ring. Those on pages that aren't in the output go, and the others close up.
void CMetadataPacker::packBeads() {
    const auto threads = m_storage->get<IPDFArray>(*m_storage->getCatalog(), "Threads");
    if (!threads)
        return;
    const shared_ptr<IPDFArray> left = IPDFArray::create(0);
    for (uint32_t i = 0; i < threads->getLength(); ++i) {
        const auto thread = dynamicCast<IPDFDictionary>(m_storage->resolve(threads->get(i)));
        std::vector<std::pair<shared_ptr<IPDFReference>, shared_ptr<IPDFDictionary>>> beads;
        std::set<CPDFReference> seen;
        bool hasLost = false;
        auto next = thread ? dynamicCast<IPDFReference>(thread->get("F")) : nullptr;
        // The walk ends when it is back at a bead it has seen, normally the first, or at a link
        // that is missing or damaged.
        while (next && seen.insert(next->getValue()).second) {
            const auto bead = dynamicCast<IPDFDictionary>(m_storage->resolve(next));
            if (!bead)
                break;
            const auto page = dynamicCast<IPDFReference>(bead->get("P"));
            if (page && !m_storage->findPage(page->getValue()))
                hasLost = true;
            else
                beads.emplace_back(next, bead);
            // Beads on converted pages get a new rectangle whether or not the ring has to be
            // repaired. Pages with a source space must be in the output, as their space is fetched
            // without a check.
            if (const auto source = page ? m_sourceSpaces.find(page->getValue()) : m_sourceSpaces.end();
                source != m_sourceSpaces.end()) {
                moveRect(*bead, "R", source->second, m_storage->findPage(page->getValue())->getSpace());
                m_storage->markChanged(next);
            }
            next = dynamicCast<IPDFReference>(bead->get("N"));
        }
        // A ring that lost nothing keeps its links untouched.
        if (hasLost && !beads.empty()) {
            thread->put("F", beads.front().first);
            m_storage->markChanged(threads->get(i));
            // The first bead has to name its thread, and the former first one may be gone. This
            // needs a reference, so a thread that stands directly in the array can't be named.
            if (threads->get(i)->getType() == ePDFReference)
                beads.front().second->put("T", threads->get(i));
            for (size_t k = 0; k < beads.size(); ++k) {
                // The remainder closes the ring: of three beads, the last has (2 + 1) % 3 = 0 as
                // its follower. A single bead follows itself.
                const auto& [following, followingBead] = beads[(k + 1) % beads.size()];
                beads[k].second->put("N", following);
                followingBead->put("V", beads[k].first);
                m_storage->markChanged(beads[k].first);
            }
        }
        // A thread goes only if all the beads found were lost. One without readable beads stays as
        // it is.
        if (!hasLost || !beads.empty())
            left->append(threads->get(i));
    }
    if (left->getLength() < threads->getLength())
        m_storage->setCatalogEntry("Threads", left->getLength() ? left : nullptr);
}

} // namespace DrunVexa
