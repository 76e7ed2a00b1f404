/*
 * Turns the names of elements and the texts of links into catalogue identifiers and target
 * objects. A link text is checked as a URI, resolved against the part it stands in and sorted by
 * the type of the part it reaches: the sequence, documents and pages give internal or page
 * targets, the rest external ones. Where a page must be found by part or name, the job tree is
 * walked one document at a time, and what was seen stays in an index that later links share.
 */
#include "drunvexa/xpsin/links.h"

#include "drunvexa/xpsin/jobtree.h"
#include "drunvexa/xpsin/makeobject.h"

#include "common/support/uri.h"
#include "common/support/xmlattributes.h"
#include "controller/attempt.h"
#include "dom/documents/domcatalog.h"
#include "dom/documents/domtarget.h"

#include <algorithm>
#include <cctype>

namespace DIZ {

namespace {

// Characters beyond ASCII and per cent signs may stand in a link as they are, and so may the blanks of an address in
// the web.
bool isUriReference(CEDLString text) {
    const auto isHexDigit = [](char c) { return std::isxdigit(uint8_t(c)) != 0; };
    // A per cent sign that starts no escape is masked, so "50%" is tested as "50x". At the end of
    // the text next[0] is the terminator, which is no digit, so next[1] isn't read.
    for (size_t i = text.find('%'); i != text.npos; i = text.find('%', i + 1))
        if (const char* next = text.c_str() + i + 1; !isHexDigit(next[0]) || !isHexDigit(next[1]))
            text[i] = 'x';
    // This must come before the replacement, which turns the blanks into letters.
    const bool hasBlanks = text.find(' ') != text.npos;
    std::ranges::replace_if(
        text, [](char c) { return uint8_t(c) >= 0x80 || c == ' '; }, 'x');
    CEDLString scheme;
    return !text.empty() && CUri(text).isValid() && (!hasBlanks || CUri(text).getScheme(scheme));
}

} // namespace

// The provider, the tree and the factory are only borrowed and must outlive this object.
CXPSLinks::CXPSLinks(IEDLClassFactory* factory, const shared_ptr<IDOMCatalog>& catalog, IXPSDocProvider& provider,
                     CXPSJobTree& tree)
    : m_factory(factory), m_catalog(catalog), m_provider(provider), m_tree(tree) {}

CXPSLinks::~CXPSLinks() = default;

DOMid CXPSLinks::registerName(const CEDLString& documentName, std::string_view name) {
    return m_catalog->registerURI(xpsPartKey(documentName).append("#").append(name));
}

// The same part may be several pages, so its name isn't enough.
DOMid CXPSLinks::getPageID(uint32_t document, uint32_t page) {
    // The blank keeps the pairs 1, 11 and 11, 1 apart. findPageID's fallback has a single number,
    // so it can't equal such a pair.
    return m_catalog->registerURI("page " + std::to_string(document) + " " + std::to_string(page));
}

// A number that no page has gets an identifier all the same, which leads nowhere.
DOMid CXPSLinks::findPageID(uint32_t number) {
    const auto place = attempt([&] { return m_tree.findPage(number); });
    return place ? getPageID(place->document, place->page) : m_catalog->registerURI("page " + std::to_string(number));
}

const CXPSLinks::Place* CXPSLinks::findPlace(const CEDLString& key) {
    while (!m_places.contains(key)) {
        std::optional<CEDLString> document;
        // A document that can't be read has no places. That is an error when its turn comes, not one of the link.
        attempt([&] {
            // Counted up before anything can fail, so that no document is indexed twice.
            const uint32_t index = m_indexedDocuments++;
            document = m_tree.getDocumentName(index);
            for (uint32_t i = 0; const auto page = m_tree.getPage(index, i); ++i) {
                const Place place{*document, index, i, ++m_indexedPages};
                // emplace keeps an entry that is there already, so the start part leads to the
                // first page of all, and a repeated part or name to its first place.
                if (i == 0) {
                    m_places.emplace(xpsPartKey(m_tree.getPackage().startPart), place);
                    m_places.emplace(xpsPartKey(*document), place);
                }
                m_places.emplace(xpsPartKey(page->name), place);
                for (const CEDLString& target : page->linkTargets)
                    m_places.emplace("#" + target, place);
            }
        });
        // The name is set before the pages are read, so a fault in the pages leaves it set and the
        // search goes on with the next document.
        if (!document)
            return nullptr;
    }
    // The pointer stays valid while the map grows, as an unordered_map doesn't move its elements
    // and nothing is erased.
    return &m_places.at(key);
}

// Reads names only and leaves the index of places as it is.
bool CXPSLinks::isDocument(const CEDLString& partName) const {
    const CEDLString key = xpsPartKey(partName);
    uint32_t index = 0;
    while (const auto document = attempt([&] { return m_tree.getDocumentName(index++); }))
        if (xpsPartKey(*document) == key)
            return true;
    return false;
}

shared_ptr<IDOMTarget> CXPSLinks::makeInternalTarget(DOMid id) const {
    const auto target = makeObject<IDOMInternalTarget>(m_factory, classid::CDOMInternalTarget);
    target->setTargetID(id);
    return target;
}

shared_ptr<IDOMTarget> CXPSLinks::makePageTarget(uint32_t number, DOMid id) const {
    const auto target = makeObject<IDOMPageTarget>(m_factory, classid::CDOMPageTarget);
    // Both callers pass a number that counts from 1.
    target->setPageIndex(number);
    target->setPageID(id);
    return target;
}

shared_ptr<IDOMTarget> CXPSLinks::resolveNavigateUri(const CEDLString& text, const CEDLString& partName,
                                                     const CEDLString& documentName) {
    if (!isUriReference(text))
        return nullptr;
    const size_t hash = text.find('#');
    const CEDLString name = hash == text.npos ? CEDLString() : xpsDecodePercents(text.substr(hash + 1));
    if (hash == 0 && !name.empty())
        return makeInternalTarget(registerName(documentName, name));

    const CEDLString path = xpsResolvePartName(partName, text);
    // Two slashes start a host name, so such a text leads out of the package.
    const bool inPackage = path.starts_with('/') && !text.starts_with("//");
    const eXPSPartType type = inPackage ? m_provider.getPartType(path) : ePartUntyped;
    // On the sequence "#12" means the twelfth page, so this comes before any search for a name
    // "12".
    if (int32_t number = 0; type == ePartFixedDocumentSequence && attr_positive_int(name.c_str(), number))
        return makePageTarget(uint32_t(number), findPageID(uint32_t(number)));
    // Bookmarks often have the paths of links on pages, though their part lies in another folder. Then the name tells.
    if (type == ePartFixedDocument && !name.empty() && isDocument(path))
        return makeInternalTarget(registerName(path, name));
    if (type == ePartFixedDocumentSequence || type == ePartFixedDocument || type == ePartFixedPage) {
        const CEDLString key = xpsPartKey(path);
        // A page's own key tells its document, in which the name is then registered. For the other
        // types the name itself is sought among the announced link targets.
        const Place* place = findPlace(name.empty() || type == ePartFixedPage ? key : "#" + name);
        if (!name.empty())
            return makeInternalTarget(registerName(place ? place->documentName : documentName, name));
        return place ? makePageTarget(place->pageNumber, getPageID(place->document, place->page))
                     : makeInternalTarget(m_catalog->registerURI(key));
    }

    const auto target = makeObject<IDOMExternalTarget>(m_factory, classid::CDOMExternalTarget);
    target->setURI(text);
    return target;
}

} // namespace DIZ
