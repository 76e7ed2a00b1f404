/*
 * Turns destinations and actions into targets, and builds the tree of bookmarks from them. A place
 * in this document becomes a page target, with its lengths converted through a page space that is
 * cached per page; a web address or another file becomes an external target with a URI. Named
 * destinations are looked up in two public maps, which the owner has to fill beforehand. Chains of
 * actions and bookmarks are walked with explicit stacks and a set of the references seen, so that
 * neither depth nor loops can keep the reader busy without end.
 */
#include "drunvexa/pdfdoc/targets.h"

#include "drunvexa/pdfdoc/filespecreader.h"

#include "common/support/numberformat.h"
#include "common/support/uri.h"
#include "controller/attempt.h"
#include "controller/edlclassfactory.h"
#include "controller/edlerror.h"
#include "controller/losses.h"
#include "controller/values/filespecpath.h"
#include "controller/text/textencoding.h"
#include "dom/documents/domcatalog.h"
#include "dom/domclassid.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/documents/domoutline.h"
#include "dom/documents/domtarget.h"

#include <optional>
#include <set>

using namespace DIZ;

namespace DrunVexa {

namespace {

using Target = IDOMPageRectTarget;

// The numbers are positions in the destination array, in the order left, top, right, bottom. For
// /FitR the array reads [page /FitR left bottom right top], which gives 2, 5, 4, 3.
constexpr CDestinationFit fits[] = {
    {"XYZ", Target::eFitXYZ, 2, 3, 0, 0},  {"Fit", Target::eFit, 0, 0, 0, 0},     {"FitH", Target::eFitH, 0, 2, 0, 0},
    {"FitV", Target::eFitV, 2, 0, 0, 0},   {"FitR", Target::eFitR, 2, 5, 4, 3},   {"FitB", Target::eFitB, 0, 0, 0, 0},
    {"FitBH", Target::eFitBH, 0, 2, 0, 0}, {"FitBV", Target::eFitBV, 2, 0, 0, 0},
};

// The top level counts as the first of these levels.
constexpr size_t mostOutlineLevels = 500;
constexpr CLossKind lossDeepBookmarks{"Bookmarks are nested too deeply; the innermost were left out", nullptr};

// A relative name stays one: it counts from the document, wherever that is taken.
CEDLString getLaunchURI(const CEDLString& name) {
    if (!name.starts_with('/') && !isURIString(name))
        return escapeURIString(name);
    CEDLString uri;
    bool exists;
    // An empty result tells createSingleActionTarget to make no target. Whether the file exists
    // makes no difference here.
    return IFileSpecAsFileReference::resolveToURI(uri, name, exists, {}) ? uri : CEDLString();
}

} // namespace

uint32_t CDestinationFit::countNumbers() const {
    // The zoom at position 4 is not in the table, so the rule below would give 2 here instead of
    // 3.
    if (type == Target::eFitXYZ)
        return 3;
    // The numbers start at position 2, so the last position less one is their count: /FitR has 5 -
    // 1 = 4, /FitH has 2 - 1 = 1, and /Fit, with no positions, has 0.
    const uint32_t last = std::max({left, top, right, bottom});
    return last ? last - 1 : 0;
}

const CDestinationFit* findDestinationFit(IDOMPageRectTarget::eFitType type) {
    const auto fit = std::ranges::find(fits, type, &CDestinationFit::type);
    return fit == std::end(fits) ? nullptr : fit;
}

const CDestinationFit* findDestinationFit(std::string_view name) {
    const auto fit = std::ranges::find(fits, name, &CDestinationFit::name);
    return fit == std::end(fits) ? nullptr : fit;
}

CTargetReader::CTargetReader(IEDLClassFactory* factory, const shared_ptr<IDOMCatalog>& catalog,
                             const shared_ptr<IPdfObjectSource>& source, int64_t documentIdentity)
    : m_factory(factory), m_catalog(catalog), m_source(source), m_documentIdentity(documentIdentity) {
    if (!factory || !catalog || !source)
        throwError(errBadArguments);
}
CTargetReader::~CTargetReader() = default;

const CTargetReader::CPageSpace& CTargetReader::getPageSpace(const CPDFReference& page) {
    // A new entry starts out invalid and stays so if the box can't be read. The failure is thus
    // cached too, and the page isn't read again for its next destination. References into the map
    // stay valid as it grows.
    const auto [found, isNew] = m_pageSpaces.try_emplace(page);
    CPageSpace& space = found->second;
    const shared_ptr<IPDFDictionary> dictionary = isNew ? m_source->getPageDictionary(page) : nullptr;
    const auto box = dictionary ? m_source->get<IPDFArray>(*dictionary, "MediaBox") : nullptr;
    if (!box || box->getLength() < 4)
        return space;
    double corners[4];
    for (uint32_t i = 0; i < 4; ++i) {
        const shared_ptr<IPDFObject> corner = m_source->resolve(box->get(i));
        if (!corner || !corner->getDouble(corners[i]))
            return space;
    }
    double unit = 1;
    if (const shared_ptr<IPDFObject> value = m_source->get(*dictionary, "UserUnit"))
        value->getDouble(unit);
    // The box may name any two opposite corners, so the top left one is picked by value. For [0 0
    // 612 792] and a unit of 1, left is 0, top is 792 and the scale 4/3. The point (72, 720) then
    // lies 96 to the right and (792 - 720) * 4/3 = 96 down.
    space = {true, std::min(corners[0], corners[2]), std::max(corners[1], corners[3]), unit * 96 / 72};
    return space;
}

shared_ptr<IDOMTarget> CTargetReader::findNamedTarget(const shared_ptr<IPDFObject>& name) {
    const auto string = dynamicCast<IPDFString>(name);
    // The object must be a string or a name, which createDestinationTarget has checked before it
    // calls this.
    const CEDLString& key = string ? string->getValue() : dynamicCast<IPDFName>(name)->getValue();
    const auto& targets = string ? namedTargets : catalogTargets;
    const auto& others = string ? catalogTargets : namedTargets; // Some writers mix the two kinds up.
    const auto found = targets.find(key), other = others.find(key);
    // The map of the object's own kind wins if both have the key.
    return found != targets.end() ? found->second : other != others.end() ? other->second : nullptr;
}

shared_ptr<IDOMTarget> CTargetReader::createDestinationTarget(const shared_ptr<IPDFObject>& destination) {
    if (dynamicCast<IPDFString>(destination) || dynamicCast<IPDFName>(destination))
        return findNamedTarget(destination);
    const auto array = dynamicCast<IPDFArray>(destination);
    if (!array || array->getLength() == 0)
        return nullptr;
    const shared_ptr<IPDFObject> first = array->get(0);
    CPDFReference page;
    int32_t index;
    if (const auto reference = dynamicCast<IPDFReference>(first))
        page = reference->getValue();
    else if (first && first->getInt(index) && index >= 0) // as it should be only for pages of another file
        page = attempt([&] { return m_source->getPageReference(uint32_t(index)); });
    else if (const auto far = dynamicCast<IPDFFarReference>(first);
             far && far->getValue().sourceId == m_documentIdentity)
        page = far->getValue().reference;
    else
        return nullptr;
    // A reference may lead to an object of another kind, so each way of naming the page has to
    // pass this check.
    if (!m_source->isPage(page))
        return nullptr;
    // Viewers go to the page even where its view is missing or unknown to them.
    const auto fitName =
        array->getLength() > 1 ? dynamicCast<IPDFName>(m_source->resolve(array->get(1))) : shared_ptr<IPDFName>();
    // The name as given and the fit in use are kept apart. For an unknown name the page is shown
    // as /XYZ, but numberAt then finds no numbers, so those meant for the unknown fit aren't
    // mistaken for a left and a top edge.
    const CDestinationFit* const given = fitName ? findDestinationFit(fitName->getValue()) : nullptr;
    const CDestinationFit* const fit = given ? given : findDestinationFit(Target::eFitXYZ);
    const CPageSpace& space = getPageSpace(page);
    // Without a media box the lengths can't be converted, so there is no target even for /Fit,
    // which has none.
    if (!space.valid)
        return nullptr;

    // No value comes back for position 0 (an edge that this fit lacks), for an array that is too
    // short, and for null. For [page /XYZ null 700 0] on a page 792 high, left stays unset and top
    // becomes (792 - 700) * 4/3, about 122.7.
    const auto numberAt = [&](uint32_t index) -> std::optional<double> {
        double number;
        const shared_ptr<IPDFObject> value =
            given && index && index < array->getLength() ? m_source->resolve(array->get(index)) : nullptr;
        return value && value->getDouble(number) ? std::optional(number) : std::nullopt;
    };
    const auto across = [&](uint32_t index) {
        std::optional<double> x = numberAt(index);
        return x ? std::optional((*x - space.left) * space.scale) : x;
    };
    const auto down = [&](uint32_t index) {
        std::optional<double> y = numberAt(index);
        return y ? std::optional((space.top - *y) * space.scale) : y;
    };
    const auto target = createInstance<IDOMPageRectTarget>(m_factory, classid::CDOMPageRectTarget);
    target->setPageID(m_catalog->lookupReference(page.objectNumber, page.generation, true));
    target->setFitType(fit->type);
    target->setLeft(across(fit->left));
    target->setRight(across(fit->right));
    target->setTop(down(fit->top));
    target->setBottom(down(fit->bottom));
    target->setCountsFromSourceCorner(true);
    // The zoom is a plain factor and isn't scaled. PDF gives 0 the same meaning as null, which is
    // to keep the current zoom.
    if (fit->type == Target::eFitXYZ)
        target->setZoom(numberAt(4).value_or(0));
    return target;
}

// Returns the part of a URI's fragment that tells how another file's page is shown, such as "&view=FitH,100". The
// lengths stay those of that page, which isn't known here.
CEDLString CTargetReader::getViewInFile(const IPDFArray& destination) const {
    const auto name =
        destination.getLength() > 1 ? dynamicCast<IPDFName>(m_source->resolve(destination.get(1))) : nullptr;
    const CDestinationFit* const fit = name ? findDestinationFit(name->getValue()) : nullptr;
    if (!fit)
        return {};
    CEDLString view = CEDLString("&view=") + fit->name;
    // /XYZ without a single number leaves the view as it is, so it adds nothing to the URI. The
    // other fits say something by their name alone.
    bool changesView = fit->type != Target::eFitXYZ;
    // A missing number is written as "null", so that those after it keep their places. [4 /XYZ
    // null 700] gives "&view=XYZ,null,700,null", while [4 /XYZ] gives an empty string.
    for (uint32_t i = 2; i < 2 + fit->countNumbers(); ++i) {
        double number;
        const auto value = i < destination.getLength() ? m_source->resolve(destination.get(i)) : nullptr;
        const bool isGiven = value && value->getDouble(number);
        CEDLString text;
        view.append(",").append(isGiven ? dizDoubleToString(number, 9, text) : "null");
        changesView |= isGiven;
    }
    return changesView ? view : CEDLString();
}

// Returns the fragment of a URI that leads to a page or a named destination of another file.
CEDLString CTargetReader::getPlaceInFile(const shared_ptr<IPDFObject>& destination) const {
    const auto array = dynamicCast<IPDFArray>(destination);
    const auto page = array && array->getLength() > 0 ? m_source->resolve(array->get(0)) : nullptr;
    // PDF counts pages from 0 and the fragment from 1, so [4 /Fit] becomes "#page=5&view=Fit". The
    // sum is done in 64 bits because the largest index would overflow an int32_t.
    if (int32_t index; page && page->getInt(index) && index >= 0)
        return "#page=" + std::to_string(int64_t(index) + 1) + getViewInFile(*array);
    const auto text = dynamicCast<IPDFString>(destination);
    const auto symbol = dynamicCast<IPDFName>(destination);
    CEDLString name = escapeURIString(text ? text->getValue() : symbol ? symbol->getValue() : CEDLString());
    // An "&" would start another parameter of the fragment, so the name "a&b" becomes
    // "#nameddest=a%26b".
    for (size_t i = 0; (i = name.find('&', i)) != name.npos;)
        name.replace(i, 1, "%26");
    return name.empty() ? name : "#nameddest=" + name;
}

// A URI without a scheme counts from the document's base. Without one it names a host, as "www.example.org" always
// does.
CEDLString CTargetReader::completeURI(const CEDLString& uri) const {
    if (uri.find(':') != uri.npos)
        return uri;
    const shared_ptr<IPDFDictionary> catalog = m_source->getCatalogDictionary();
    const auto entries = catalog ? m_source->get<IPDFDictionary>(*catalog, "URI") : nullptr;
    const auto base = entries ? m_source->get<IPDFString>(*entries, "Base") : nullptr;
    CEDLString complete;
    // The joined URI is taken only if it has a colon, and so a scheme. With a base that is itself
    // relative, the URI is read as a host below.
    if (base && !uri.starts_with("www.") && CUri(uri, CUri(base->getValue())).getString(complete) &&
        complete.find(':') != complete.npos)
        return complete;
    return "http://" + uri;
}

shared_ptr<IDOMTarget> CTargetReader::createSingleActionTarget(const shared_ptr<IPDFDictionary>& action) {
    const auto type = m_source->get<IPDFName>(*action, "S");
    if (!type)
        return nullptr;
    // As long as this stays empty there is no target. Types that no branch handles, such as
    // scripts, end that way.
    CEDLString uri;
    bool isMap = false, isPlacePDFName = false;
    // Unset means that the action has no such entry, which is kept apart from an explicit false.
    std::optional<bool> newWindow;
    if (type->getValue() == "GoTo") {
        return createDestinationTarget(m_source->get(*action, "D"));
    } else if (type->getValue() == "URI") {
        const auto text = m_source->get<IPDFString>(*action, "URI");
        if (!text)
            return nullptr;
        uri = completeURI(text->getValue());
        const auto map = m_source->get<IPDFBoolean>(*action, "IsMap");
        isMap = map && map->getValue();
    } else if (type->getValue() == "Launch" || type->getValue() == "GoToR") {
        // A file that is named by a plain string has its names in the action itself.
        const auto specification = m_source->get<IPDFDictionary>(*action, "F");
        uri = getLaunchURI(readFileName(specification ? *specification : *action,
                                        [this](const auto& object) { return m_source->resolve(object); }));
        if (const auto flag = m_source->get<IPDFBoolean>(*action, "NewWindow"))
            newWindow = flag->getValue();
        // The place is added only to a file name that was found. Otherwise the fragment alone
        // would make the URI non-empty and pass the check below.
        if (!uri.empty() && type->getValue() == "GoToR") {
            const shared_ptr<IPDFObject> place = m_source->get(*action, "D");
            uri += getPlaceInFile(place);
            // In the URI a name and a string look alike, so the flag keeps the difference.
            isPlacePDFName = bool(dynamicCast<IPDFName>(place));
        }
    }
    if (uri.empty())
        return nullptr;
    const auto target = createInstance<IDOMExternalTarget>(m_factory, classid::CDOMExternalTarget);
    target->setURI(uri);
    target->setIsMap(isMap);
    target->setPlacePDFName(isPlacePDFName);
    target->setNewWindow(newWindow);
    return target;
}

shared_ptr<IDOMTarget> CTargetReader::createActionTarget(const shared_ptr<IPDFObject>& entry) {
    const auto first = dynamicCast<IPDFDictionary>(m_source->resolve(entry));
    if (!first)
        return nullptr;
    // A lone action gives its target directly, not an array of one.
    if (!m_source->get(*first, "Next"))
        return createSingleActionTarget(first);
    const auto chain = createInstance<IDOMActionArray>(m_factory, classid::CDOMActionArray);
    std::vector<shared_ptr<IPDFObject>> waiting{entry}; // the next is the last
    std::set<CPDFReference> seen;                       // the chain may lead back to where it was
    // Each entry taken from the stack counts, including those that are skipped or give no target.
    // This bounds the work even where the actions are direct objects that seen can't recognise.
    for (size_t i = 0; !waiting.empty() && i < longestActionChain; ++i) {
        const shared_ptr<IPDFObject> next = std::move(waiting.back());
        waiting.pop_back();
        const auto reference = dynamicCast<IPDFReference>(next);
        if (reference && !seen.insert(reference->getValue()).second)
            continue;
        const shared_ptr<IPDFObject> object = m_source->resolve(next);
        if (const auto actions = dynamicCast<IPDFArray>(object)) {
            // The entries go on the stack from last to first, so that the first comes off first.
            // For [A B C], A is handled, then whatever follows A through its own "Next", then B
            // and C.
            for (uint32_t k = std::min<uint32_t>(actions->getLength(), longestActionChain); k-- > 0;)
                waiting.push_back(actions->get(k));
        } else if (const auto action = dynamicCast<IPDFDictionary>(object)) {
            if (const shared_ptr<IDOMTarget> target = createSingleActionTarget(action))
                chain->appendTarget(target);
            // The entry is pushed unresolved, because only its reference lets seen notice a loop.
            waiting.push_back(action->get("Next"));
        }
    }
    // If none of the actions has a target, the result is null and not an empty array.
    return chain->getTargetCount() ? chain : nullptr;
}

shared_ptr<IDOMPageRectTarget> CTargetReader::unpackDestination(const shared_ptr<IPDFObject>& value) {
    shared_ptr<IPDFObject> destination = value;
    // The value must be resolved already, since a reference is neither a dictionary nor an array
    // and gives null.
    if (const auto dictionary = dynamicCast<IPDFDictionary>(value))
        destination = m_source->get(*dictionary, "D");
    // A name or string is refused here, so one named destination can't stand for another, and
    // reading them doesn't depend on which are in the maps so far.
    if (!dynamicCast<IPDFArray>(destination))
        return nullptr;
    return dynamicCast<IDOMPageRectTarget>(createDestinationTarget(destination));
}

shared_ptr<IDOMOutline> CTargetReader::unpackOutlines(const shared_ptr<IPDFObject>& value,
                                                      const ActionCopier& copyAction) {
    const shared_ptr<IPDFDictionary> outlines = m_source->resolveDictionary(value);
    if (!outlines)
        return nullptr;
    const auto outline = createInstance<IDOMOutline>(m_factory, classid::CDOMOutline);
    outline->setLanguage(u"und");
    outline->getTree()->getRoot()->setValue(createInstance<IDOMOutlineEntry>(m_factory, classid::CDOMOutlineEntry));
    using Node = IEDLTreeNode<shared_ptr<IDOMOutlineEntry>>;
    struct Level {
        shared_ptr<Node> parent;
        shared_ptr<IPDFObject> next; // the item that comes next on this level
    };
    // The stack has one level for each depth that is open. Its top holds the node that gets the
    // next bookmark, so the tree is built in reading order without recursion.
    std::vector<Level> levels{{outline->getTree()->getRoot(), outlines->get("First")}};
    std::set<CPDFReference> seen; // chains may lead back to where they were
    while (!levels.empty()) {
        const auto reference = dynamicCast<IPDFReference>(levels.back().next);
        shared_ptr<IPDFDictionary> item;
        if (!reference || seen.insert(reference->getValue()).second)
            item = m_source->resolveDictionary(levels.back().next);
        // The end of a chain, an item seen before and a value that is no dictionary all close the
        // level. Reading goes on with the next item of the level above.
        if (!item) {
            levels.pop_back();
            continue;
        }
        // This has to happen before a child level is pushed, since the top of the stack is another
        // one afterwards.
        levels.back().next = item->get("Next");

        const auto entry = createInstance<IDOMOutlineEntry>(m_factory, classid::CDOMOutlineEntry);
        const CEDLWString title = dizUtf8ToWideString(readText(m_source->get(*item, "Title")));
        m_source->keep(title.size() * IPdfObjectSource::bytesPerCharacter);
        entry->setTitle(title);
        if (const auto flags = m_source->get<IPDFInteger>(*item, "F"))
            entry->setStyleFlags(flags->getValue());
        if (const auto color = m_source->get<IPDFArray>(*item, "C"); color && color->getLength() == 3) {
            // A component that can't be resolved stays 0.
            double values[3] = {};
            for (uint32_t i = 0; i < 3; ++i) {
                if (const shared_ptr<IPDFObject> component = m_source->resolve(color->get(i)))
                    component->getDouble(values[i]);
            }
            entry->setColor(IDOMColor::createThreeComponent(m_factory, IDOMColorSpaceDeviceRGB::create(m_factory), 1,
                                                            values[0], values[1], values[2]));
        }
        // "Dest" comes first; "A" is looked at only without it.
        if (const shared_ptr<IPDFObject> destination = m_source->get(*item, "Dest"))
            entry->setTarget(createDestinationTarget(destination));
        else if (const auto action = m_source->get<IPDFDictionary>(*item, "A")) {
            entry->setTarget(createActionTarget(item->get("A")));
            const auto type = m_source->get<IPDFName>(*action, "S");
            // The target of a GoTo or URI action without a chain tells enough. For the rest the
            // action is copied as well, and if that fails, the entry keeps the target it already
            // has.
            if (action->get("Next") || (type && type->getValue() != "GoTo" && type->getValue() != "URI"))
                attempt([&] { entry->setSourceAction(copyAction(action)); });
        }
        if (const auto element = dynamicCast<IPDFReference>(item->get("SE")))
            entry->setStructureElement(CPDFFarReference{m_documentIdentity, m_documentIdentity, element->getValue()});
        // A positive count means that the children are shown; 0 or a negative one means closed.
        // Without the entry the bookmark keeps its default.
        if (const auto count = m_source->get<IPDFInteger>(*item, "Count"))
            entry->setOpen(count->getValue() > 0);

        const auto node = createInstance<Node>(m_factory, classid::CDOMOutlineTreeNode);
        node->setValue(entry);
        if (!levels.back().parent->appendChild(node))
            throwError(errUndefined);
        // The size of the stack is the depth of this item, 1 for the top level. The children of an
        // item at depth 500 are left out and reported, and its siblings are still read.
        if (const shared_ptr<IPDFObject> child = item->get("First"); child && levels.size() < mostOutlineLevels)
            levels.push_back({node, child});
        else if (child)
            reportLoss(lossDeepBookmarks);
    }
    return outline;
}

} // namespace DrunVexa
