// Link targets of the page model as destinations and actions of PDF.
#include "drunvexa/pdfdocumentstorage.h"

#include "drunvexa/pdfdoc/targets.h"

#include "controller/attempt.h"
#include "controller/values/filespecpath.h"
#include "controller/text/numbertext.h"
#include "controller/text/textencoding.h"
#include "dom/documents/domtarget.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>

using namespace DrunVexa;

namespace DIZ {

namespace {

// Writes a target as a chain of action dictionaries. writeTargetAction has listActions flatten it
// and makeAction turn each part into a dictionary by the target's type, then puts the first into
// the holder with the others in its Next. Null from a helper means that a part can't be expressed,
// and then the holder isn't touched. Targets inside the document find their pages through the
// storage, so a page named by ID must be recorded before a link to it is written.
shared_ptr<IPDFDictionary> createAction(IEDLClassFactory* factory, const char* type) {
    const shared_ptr<IPDFDictionary> action = IPDFDictionary::create(factory);
    action->put("Type", IPDFName::create(factory, "Action"));
    action->put("S", IPDFName::create(factory, type));
    return action;
}

// Appends how the page is shown, which the fragment tells as "view=FitH,100". Without that the viewer's view stays.
void appendView(IEDLClassFactory* factory, IPDFArray& destination, const CEDLString& view) {
    const size_t comma = std::min(view.find(','), view.size());
    const CDestinationFit* fit = findDestinationFit(std::string_view(view).substr(0, comma));
    if (!fit)
        fit = findDestinationFit(IDOMPageRectTarget::eFitXYZ);
    destination.append(IPDFName::create(factory, fit->name));
    const char* next = view.c_str() + comma;
    // Each number that the fit takes gets a place, as null if it is missing, unreadable or
    // infinite, since a viewer tells them apart by position. With "XYZ,,50" the first has nothing
    // after its comma and becomes null, the second is 50, and the third has no comma left and is
    // null.
    for (uint32_t i = 0; i < fit->countNumbers(); ++i) {
        char* end = nullptr;
        const double number = *next == ',' ? dizStrtod(next + 1, &end) : 0;
        if (end && end != next + 1 && std::isfinite(number))
            destination.append(IPDFReal::create(number));
        else
            destination.append(IPDFNull::create());
        next += *next == ',';
        next += std::strcspn(next, ",");
    }
}

// Returns the destination that the fragment of a URI names in another PDF file, or null.
shared_ptr<IPDFObject> makePlaceInFile(IEDLClassFactory* factory, const CEDLString& uri) {
    const CEDLString page = getOpenParameter(uri, "page"), name = getOpenParameter(uri, "nameddest");
    int32_t number = 0;
    // A page wins over a name. "page=5" becomes 4, as destinations in other files count pages from
    // 0. Text that isn't a number, or a number too large, leaves 0 and so falls through to the
    // name.
    std::from_chars(page.data(), page.data() + page.size(), number);
    if (number > 0) {
        const shared_ptr<IPDFArray> destination = IPDFArray::create({IPDFInteger::create(number - 1)});
        appendView(factory, *destination, getOpenParameter(uri, "view"));
        return destination;
    }
    return name.empty() ? nullptr : IPDFString::create(name);
}

// The single actions in the order they are performed. An array that lies inside itself counts once.
std::vector<shared_ptr<IDOMTarget>> listActions(const shared_ptr<IDOMTarget>& first) {
    std::vector<shared_ptr<IDOMTarget>> actions, waiting{first}; // the next is the last
    // An array is expanded the first time only, also if it comes back beside itself and not
    // inside, while a single action that comes twice is listed twice.
    std::set<const IDOMTarget*> arrays;
    while (!waiting.empty()) {
        const shared_ptr<IDOMTarget> target = std::move(waiting.back());
        waiting.pop_back();
        const auto array = dynamicCast<IDOMActionArray>(target);
        if (!array) {
            actions.push_back(target);
        } else if (arrays.insert(array.get()).second) {
            const auto start = ptrdiff_t(waiting.size());
            shared_ptr<IDOMTarget> element;
            for (const auto elements = array->getTargets(); elements->getNext(&element);)
                waiting.push_back(element);
            // The next to take is at the end, so the new elements are turned round, but not those
            // already waiting. For a, [b, c], d the stack becomes d, [b, c], a and later d, c, b,
            // which lists a, b, c, d.
            std::reverse(waiting.begin() + start, waiting.end());
        }
    }
    return actions;
}

} // namespace

CPDFDocumentStorage::Array CPDFDocumentStorage::makePageDestination(int32_t number, DOMid id) const {
    // An ID other than 0 decides alone: if no page has it the result is null, and the number isn't
    // tried.
    const PageRecord* const known = id ? findPageByDOMId(id) : nullptr;
    const Reference page = id ? (known ? known->reference : nullptr) : getPageReference(number);
    return page ? IPDFArray::create({page, IPDFName::create(m_factory, "Fit")}) : nullptr;
}

CPDFDocumentStorage::Array CPDFDocumentStorage::makePageRectDestination(const IDOMPageRectTarget& target) const {
    const PageRecord* const page = findPageByDOMId(target.getPageID());
    if (!page)
        return nullptr;
    const CDestinationFit* const fit = findDestinationFit(target.getFitType());
    if (!fit)
        throwError(errUndefined);

    const Array destination = IPDFArray::create({page->reference, IPDFName::create(m_factory, fit->name)});
    const Point shift = target.countsFromSourceCorner() ? page->shift : Point();
    // Index 0 means that the fit has no such edge, and an edge the target leaves out becomes null.
    // The edge goes into both coordinates, and axis picks one after the conversion: a top of 100
    // with a shift of (0, 10) is converted as (100, 110), and y is kept.
    const auto setEdge = [&](uint32_t index, std::optional<double> edge, double Point::*axis) {
        if (index && edge)
            destination->set(index,
                             IPDFReal::create(page->getSpace().toPdfPoint({*edge + shift.x, *edge + shift.y}).*axis));
        else if (index)
            destination->set(index, IPDFNull::create());
    };
    setEdge(fit->left, target.getLeft(), &Point::x);
    setEdge(fit->top, target.getTop(), &Point::y);
    setEdge(fit->right, target.getRight(), &Point::x);
    setEdge(fit->bottom, target.getBottom(), &Point::y);
    // The zoom is the last number of XYZ, so it is appended after the edges, which fill their
    // places even when they are null.
    if (fit->type == IDOMPageRectTarget::eFitXYZ)
        destination->append(IPDFReal::create(target.getZoom()));
    return destination;
}

CPDFDocumentStorage::Dictionary CPDFDocumentStorage::makeUriAction(const CEDLString& uri, bool isMap) const {
    if (uri.find(':') != uri.npos && !uri.starts_with("file://")) {
        const Dictionary action = createAction(m_factory, "URI");
        action->put("URI", IPDFString::create(completeURIEscapes(uri)));
        if (isMap)
            action->put("IsMap", IPDFBoolean::create(true));
        return action;
    }
    const CEDLString name = fileSpecStrFromURI(uri);
    if (name.empty() || !dizIsValidUtf8(name))
        return nullptr;
    CEDLString plainName = name;
    std::replace_if(
        plainName.begin(), plainName.end(), [](char c) { return c == 0 || uint8_t(c) >= 0x80; }, '?');
    const Dictionary file = IPDFDictionary::create(m_factory);
    file->put("F", IPDFString::create(plainName));
    file->put("UF", IPDFString::createTextString(name));
    CEDLString lowerName;
    dizStringToLower(name, lowerName);
    const Object place = lowerName.ends_with(".pdf") ? makePlaceInFile(m_factory, uri) : nullptr;
    const Dictionary action = createAction(m_factory, place ? "GoToR" : "Launch");
    action->put("F", file);
    if (place)
        action->put("D", place);
    return action;
}

CPDFDocumentStorage::Dictionary CPDFDocumentStorage::makeAction(const IDOMTarget& target) const {
    if (const auto* external = dynamic_cast<const IDOMExternalTarget*>(&target)) {
        const Dictionary action = makeUriAction(external->getURI(), external->getIsMap());
        // D is a string only for a named destination in another file, so page arrays and URI
        // actions stay as they are.
        if (const auto place = action ? dynamicCast<IPDFString>(action->get("D")) : nullptr;
            place && external->isPlacePDFName())
            action->put("D", IPDFName::create(m_factory, place->getValue()));
        if (const std::optional<bool> newWindow = external->getNewWindow(); newWindow && action && action->get("F"))
            action->put("NewWindow", IPDFBoolean::create(*newWindow));
        return action;
    }
    if (const auto* launch = dynamic_cast<const IDOMActionLaunch*>(&target)) {
        const Object name = IPDFString::createTextString(dizWideToUtf8String(launch->getFile()));
        const Dictionary action = createAction(m_factory, "Launch");
        action->put("F", name);
        action->put("UF", name);
        action->put("NewWindow", IPDFBoolean::create(launch->getNewWindow() != 0));
        return action;
    }
    Array destination;
    if (const auto* page = dynamic_cast<const IDOMPageTarget*>(&target))
        destination = makePageDestination(int32_t(page->getPageIndex()), page->getPageID());
    else if (const auto* view = dynamic_cast<const IDOMPageRectTarget*>(&target))
        destination = makePageRectDestination(*view);
    if (!destination)
        return nullptr;
    const Dictionary action = createAction(m_factory, "GoTo");
    action->put("D", destination);
    return action;
}

bool CPDFDocumentStorage::writeTargetAction(const shared_ptr<IDOMTarget>& target, IPDFDictionary& holder,
                                            const CEDLString& key) const {
    return attempt([&] {
        const Array actions = IPDFArray::create(0);
        for (const shared_ptr<IDOMTarget>& single : listActions(target)) {
            const Dictionary action = single ? makeAction(*single) : nullptr;
            if (!action)
                return false;
            actions->append(action);
        }
        if (actions->getLength() == 0)
            return false;
        // Of the actions a, b and c, a goes into the holder with [b c] as its Next. An action
        // alone gets no Next.
        const Dictionary first = dynamicCast<IPDFDictionary>(actions->get(0));
        actions->remove(0);
        if (actions->getLength() > 0)
            first->put("Next", actions);
        holder.put(key, first);
        // PDF allows a link either a Dest or an action, not both.
        holder.remove("Dest");
        return true;
    });
}

bool CPDFDocumentStorage::setOpenAction(const shared_ptr<IDOMTarget>& target) {
    const Dictionary holder = IPDFDictionary::create(m_factory);
    // Null is a valid target: the holder stays empty, and null goes to setCatalogEntry. A target
    // that can't be written leaves the catalog as it was.
    if (target && !writeTargetAction(target, *holder, "A"))
        return false;
    setCatalogEntry("OpenAction", holder->get("A"));
    markCatalogChanged();
    return true;
}

} // namespace DIZ
