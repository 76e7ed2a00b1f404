/*
 * Finds the documents and pages of a package on demand, going from the start part to the sequence
 * and on to each document's list of pages. Lists are parsed piece by piece, as far as a question
 * needs, and a budget limits the work. Page numbers count all pages of the package, while a page
 * range decides which of them callers get to see. In a damaged package, parts that no list names
 * are gathered and added to the lists that broke off, or to a made-up last document.
 */
#include "drunvexa/xpsin/jobtree.h"

#include "common/xpspackage/xpsnames.h"
#include "controller/attempt.h"
#include "controller/losses.h"

namespace DIZ {

namespace {

constexpr eXPSPartType thePackage = ePartUntyped; // as the source of relationships

constexpr CLossKind lossRelationships{"list of related parts is damaged and was read in part",
                                      "lists of related parts are damaged and were read in part"};

constexpr CLossKind lossReferences{"list of pages is damaged and was read in part",
                                   "lists of pages are damaged and were read in part"};

// Stands for a sequence that a damaged package has lost.
constexpr const char* lostSequence = "/lost.fdseq";

// An empty field means that no such part was named yet. A second one is an error even if it names
// the same target.
void relateOnce(CEDLString& field, const CEDLString& target, EDLErrorCode error, const CEDLString& source) {
    if (!field.empty())
        throwError(error, source);
    field = target;
}

// Sorts parts as their writer numbered them, so that 2 comes before 10.
void sortByNumbers(std::vector<CXPSParsedReferences::CReference>& parts) {
    // In the key, each run of digits is preceded by its length: "/2.fpage" becomes "/12.fpage" and
    // "/10.fpage" becomes "/210.fpage", so the 1 sorts before the 2. Runs of nine digits or more
    // share the length 9 and are compared as text.
    std::ranges::sort(parts, {}, [](const auto& part) {
        CEDLString key;
        for (size_t at = 0; at < part.name.size();) {
            const size_t end = std::min(part.name.find_first_not_of("0123456789", at), part.name.size());
            if (end > at) // Longer numbers are larger.
                key += char('0' + std::min<size_t>(end - at, 9));
            // The character behind the digits is taken along, so each round moves on by at least
            // one. At the end of the name, append stops by itself.
            key.append(part.name, at, end - at + 1);
            at = end + 1;
        }
        return key;
    });
}

void append(std::vector<CXPSParsedReferences::CReference>& list, std::vector<CXPSParsedReferences::CReference> more) {
    if (list.empty())
        list = std::move(more);
    else
        std::ranges::move(more, std::back_inserter(list));
}

// Returns the first characters of a part's markup. Of UTF-16, which Windows writes, the zeros are left out.
CEDLString readStart(IXPSDocProvider& provider, const CEDLString& name) {
    CEDLString bytes(1024, '\0');
    const shared_ptr<IInputStream> stream = provider.getPart(name).stream;
    // Without a stream, or with one that does not open, the result is empty and tells no flavour.
    bytes.resize(stream && stream->tryOpen() ? IInputStream::readFully(stream, bytes.data(), 1024) : 0);
    std::erase(bytes, '\0');
    return bytes;
}

} // namespace

// Nothing is read here. The flavour is what the caller expects, and getPackage may change it.
CXPSJobTree::CXPSJobTree(IXPSDocProvider& provider, bool openXps, const std::optional<XPSPageRange>& range)
    : m_provider(provider), m_openXps(openXps), m_range(range) {}

XPSRelatedParts CXPSJobTree::readRelatedParts(const CEDLString& partName, eXPSPartType type) {
    const CEDLString relsName = xpsRelsPartName(partName);
    const CXPSInputPart part = m_provider.getPart(relsName);
    // Only an undamaged package must have relationships of its own. Elsewhere their absence gives
    // an empty record.
    if (!part && type == thePackage && !m_provider.isDamaged())
        m_provider.throwMissing(errMissingPart, relsName);
    if (!part)
        return {};
    // The wrong content type is an error even in a damaged package.
    if (part.type != ePartRelationships)
        throwError(errContentType, relsName);
    CXPSParsedRels rels(partName);
    const auto parse = [&] { rels.parsePiece(part.stream, true); };
    // Without its relationships a document or page lacks no more than its ticket, outline or thumbnail. Of those of a
    // package that was cut off, the first ones may have arrived.
    if (type == thePackage && !m_provider.isDamaged())
        parse();
    else if (!attempt(parse))
        reportLoss(lossRelationships, relsName);

    const XPSFlavour& flavour = xpsFlavour(m_openXps);
    const bool isPackage = type == thePackage, isDocument = type == ePartFixedDocument;
    XPSRelatedParts related;
    for (const auto& [target, kind, external] : rels.getRelationships()) {
        if (external)
            continue;
        // A kind counts only from the source it belongs to and is passed over elsewhere. Most
        // targets may be named once, but of several annotation parts the last one counts.
        if (isPackage && kind == flavour.startPart->text)
            relateOnce(related.startPart, target, errMultipleStartParts, partName);
        else if (isPackage && kind == xpsrelationship::coreProperties)
            relateOnce(related.coreProperties, target, errMultipleCoreProperties, partName);
        else if ((isPackage || type == ePartFixedPage) && kind == xpsrelationship::thumbnail)
            relateOnce(related.thumbnail, target, errMultipleThumbnails, partName);
        else if (!isPackage && kind == flavour.printTicket->text)
            relateOnce(related.printTicket, target, errDuplicatePrintTicket, partName);
        else if (isDocument && kind == flavour.documentStructure->text)
            relateOnce(related.documentStructure, target, errMultipleCorePropertyParts, partName);
        else if (isDocument && kind == flavour.annotations->text)
            related.annotations = target;
        else if (isDocument && kind == xpsrelationship::ownAnnotations)
            related.ownAnnotations = target;
    }
    return related;
}

// Many writers add the relationships last, where a file that was cut off lacks them, and perhaps the sequence as well.
CEDLString CXPSJobTree::findLostStart() {
    // Goes through the sequences, documents and pages that arrived. The last sequence found
    // becomes the start, and the first part whose markup names a known namespace settles the
    // flavour.
    CEDLString start;
    bool hasContent = false, knowsFlavour = false;
    for (const CEDLString& name : m_provider.listParts()) {
        const eXPSPartType type = m_provider.getPartType(name);
        if (type != ePartFixedDocumentSequence && type != ePartFixedDocument && type != ePartFixedPage)
            continue;
        hasContent = true;
        if (type == ePartFixedDocumentSequence)
            start = name;
        // The part at which the file ends may not tell its namespace.
        const CEDLString markup = knowsFlavour ? CEDLString() : attempt([&] { return readStart(m_provider, name); });
        // Once the flavour is known, no more markup is read, so later parts can't change it.
        for (const bool openXps : {false, true}) {
            if (markup.find(xpsFlavour(openXps).documentNamespace->text) == markup.npos)
                continue;
            m_openXps = openXps;
            knowsFlavour = true;
        }
    }
    // Without a sequence, document or page there is nothing to save, and the absent relationships
    // are the error to tell.
    if (!hasContent)
        m_provider.throwMissing(errMissingPart, xpsRelsPartName("/"));
    // No part has the made-up name. readMore therefore treats the sequence as one that broke off
    // at once, and fills it with the documents that arrived.
    return start.empty() ? lostSequence : start;
}

const XPSRelatedParts& CXPSJobTree::getPackage() {
    if (!m_package) {
        XPSRelatedParts package = readRelatedParts("/", thePackage);
        // The relationship that names the start part depends on the flavour, so if the expected
        // one finds none, the other is tried.
        if (package.startPart.empty()) {
            m_openXps = !m_openXps;
            package = readRelatedParts("/", thePackage);
        }
        if (package.startPart.empty() && m_provider.isDamaged()) {
            m_openXps = !m_openXps; // It is again what the caller expects.
            package.startPart = findLostStart();
        }
        if (package.startPart.empty())
            throwError(errMissingPart, "FixedDocumentSequence");
        // The reader needs the final flavour, so it can't be made earlier.
        m_sequence.reader =
            std::make_unique<CXPSParsedReferences>(package.startPart, CXPSParsedReferences::documents, m_openXps);
        // Set last, so that after an error the package does not count as read.
        m_package = std::move(package);
    }
    return *m_package;
}

// Before the package is read, the member holds a mere expectation.
bool CXPSJobTree::isOpenXps() {
    getPackage();
    return m_openXps;
}

// Until takeUnlisted has built its table, this does nothing. A name is struck from both types, and
// by its key, which is also how the table was filled.
void CXPSJobTree::strikeListed(const List& list, size_t first) {
    for (size_t i = first; m_unlisted && i < list.references.size(); ++i)
        for (auto& [type, parts] : *m_unlisted)
            parts.erase(xpsPartKey(list.references[i].name));
}

std::vector<CXPSJobTree::Page> CXPSJobTree::takeUnlisted(eXPSPartType type, const CEDLString& folder) {
    // Built at the first call, when the lists known so far are struck from it. From then on
    // readMore strikes each new entry, so the table holds just what no list has named.
    if (!m_unlisted) {
        m_unlisted.emplace();
        for (const CEDLString& name : m_provider.listParts())
            if (const eXPSPartType kind = m_provider.getPartType(name);
                kind == ePartFixedDocument || kind == ePartFixedPage)
                (*m_unlisted)[kind].emplace(xpsPartKey(name), name);
        strikeListed(m_sequence, 0);
        for (const Document& document : m_documents)
            strikeListed(document.pages, 0);
    }
    auto& parts = (*m_unlisted)[type];
    const CEDLString start = xpsPartKey(folder);
    std::vector<Page> taken;
    // The keys are sorted, so those that begin with the folder stand together from the lower bound
    // on. What is taken is erased, so no part is given out twice.
    for (auto at = parts.lower_bound(start); at != parts.end() && at->first.starts_with(start); at = parts.erase(at))
        taken.push_back({at->second, {}});
    // The table is in the order of text, which has 10 before 2.
    sortByNumbers(taken);
    return taken;
}

// Needs getPackage to have run, for the name of the start part and the reader.
bool CXPSJobTree::readMoreDocuments() { return readMore(m_package->startPart, ePartFixedDocumentSequence, m_sequence); }

bool CXPSJobTree::readMorePages(uint32_t document) {
    const CEDLString name = m_sequence.references[document].name; // The sequence may grow meanwhile.
    return readMore(name, ePartFixedDocument, m_documents[document].pages);
}

// Parses the next piece of a list. The result is false once the list is at its end. True does not
// promise new entries, so callers ask in a loop.
bool CXPSJobTree::readMore(const CEDLString& partName, eXPSPartType type, List& list) {
    if (!list.reader || list.reader->isComplete())
        return false;
    CXPSParsedReferences& reader = *list.reader;
    // Both counts are taken before parsing, so that only what this call adds is paid for and
    // struck.
    const size_t knownCount = list.references.size();
    const uint64_t knownBytes = reader.getByteCount();
    const CEDLString toldName = partName == lostSequence ? "FixedDocumentSequence" : partName;
    bool endsEarly = false;
    try {
        // A part of another type is an error only if it exists. An absent one goes on to
        // parseNextPiece, which then gives no size.
        if (m_provider.getPartType(partName) != type && m_provider.getPart(partName))
            throwError(errContentType, partName);
        const std::optional<uint64_t> size = m_provider.parseNextPiece(partName, reader);
        if (!size)
            m_provider.throwMissing(errMissingPart, toldName);
        if (type == ePartFixedDocumentSequence)
            m_budget.add_input(*size);
        // The markup was read to its end but was no list of the wanted kind.
        if (reader.isComplete() && !reader.isList())
            throwError(errPart, toldName);
    } catch (const IEDLError& error) {
        append(list.references, reader.takeReferences()); // What came before the fault counts.
        if (isFatal(error) || !m_provider.isDamaged())
            throw;
        // Kept for addLostDocument, which throws it again if the whole package turns out to have
        // no page.
        m_lostList = std::current_exception();
        endsEarly = true;
    }
    append(list.references, reader.takeReferences());
    if (type == ePartFixedDocument)
        spendOnPages(list.references.size() - knownCount, reader.getByteCount() - knownBytes);
    strikeListed(list, knownCount);
    // A list without a reader is at its end. This must happen before completePages, which reads
    // all lists and would otherwise start on this one again. The name `reader` is not valid from
    // here on.
    if (endsEarly || reader.isComplete())
        list.reader.reset();
    if (!endsEarly)
        return true;
    // A file that was cut off may end within the list, or before it. What the list would have named may have arrived.
    reportLoss(lossReferences, toldName);
    if (type == ePartFixedDocumentSequence)
        append(list.references, takeUnlisted(ePartFixedDocument, "/"));
    else
        completePages(partName, list);
    return true;
}

// A document that the sequence names time and again is read and kept as often. So its bytes make no room for its pages.
void CXPSJobTree::spendOnPages(size_t count, uint64_t bytes) {
    using platform::work_budget;
    // Both entries and bytes cost something, so neither a long list nor long markup that names
    // nothing can go on without limit.
    if (!m_budget.spend(count * work_budget::per_kept_mark / 2 + bytes * work_budget::per_byte))
        throwError(errTooMuchWork, "the lists of pages have no end");
}

// Nearly all writers put a document's pages into its folder, but some share one among all documents. So each list is
// read before pages count as unlisted.
void CXPSJobTree::completePages(const CEDLString& document, List& pages) {
    // "/Documents/1/FixedDoc.fdoc" gives the folder "/Documents/1/". The pointer is held while
    // more documents are added, so m_documents must not move its elements.
    m_incomplete.emplace_back(document.substr(0, document.rfind('/') + 1), &pages);
    if (m_incomplete.size() > 1)
        return; // The call that is reading the lists completes this one, too.
    while (readMoreDocuments()) {
    }
    // Reads every list to its end, which strikes the pages they name. Lists that break off on the
    // way enter themselves in m_incomplete through a nested call.
    countPagesBefore(uint32_t(m_sequence.references.size()));
    // The member is emptied, so a later call starts afresh. Where two lists share a folder, the
    // first gets its unlisted pages.
    for (const auto& [folder, list] : std::exchange(m_incomplete, {}))
        append(list->references, takeUnlisted(ePartFixedPage, folder));
}

CXPSJobTree::Document* CXPSJobTree::findDocument(uint32_t index) {
    getPackage();
    // One piece may bring no new reference, so this goes on until the index is known or nothing
    // more can be had.
    while (index >= m_sequence.references.size())
        if (!readMoreDocuments() && !addLostDocument())
            return nullptr;
    // Each reference up to the index gets its entry, with a reader but no pages yet. Pages are
    // read when somebody asks for them.
    while (index >= m_documents.size()) {
        // A few bytes of a compressed sequence can name the same document a million times.
        if (!m_budget.spend(8 * platform::work_budget::per_kept_mark))
            throwError(errTooMuchWork, "the list of documents has no end");
        const CEDLString& name = m_sequence.references[m_documents.size()].name;
        m_documents.emplace_back().pages.reader =
            std::make_unique<CXPSParsedReferences>(name, CXPSParsedReferences::pages, m_openXps);
    }
    return &m_documents[index];
}

// Pages whose document is lost make up a last one. Where no document has a page, the fault in their lists is one of the
// whole package.
bool CXPSJobTree::addLostDocument() {
    // findDocument asks again for each index beyond the end, so the flag lets the work be done
    // once.
    if (!m_provider.isDamaged() || std::exchange(m_isCompleted, true))
        return false;
    const auto count = uint32_t(m_sequence.references.size());
    // With a count of 0, count - 1 would wrap round to the largest index.
    if (count > 0)
        findDocument(count - 1);
    const uint32_t pageCount = countPagesBefore(count);
    // If no list broke off and there are pages, those that no list names stay out.
    if (!m_lostList && pageCount > 0)
        return false;
    std::vector<Page> pages = takeUnlisted(ePartFixedPage, "/");
    if (pages.empty() && pageCount == 0 && m_lostList)
        std::rethrow_exception(m_lostList);
    if (pages.empty())
        return false;
    // The reference must come first, or findDocument would not find the index. The null reader
    // marks the list as finished, so nobody looks for a part of the made-up name.
    m_sequence.references.push_back({"/lost.fdoc", {}});
    findDocument(count)->pages = {std::move(pages), nullptr};
    return true;
}

// The document must be looked up first, because that may be what reads its reference.
std::optional<CEDLString> CXPSJobTree::getDocumentName(uint32_t document) {
    return findDocument(document) ? std::optional(m_sequence.references[document].name) : std::nullopt;
}

// Those outside the range too.
uint32_t CXPSJobTree::countPagesBefore(uint32_t document) {
    size_t count = 0;
    for (uint32_t i = 0; i < document; ++i) {
        // The result is not checked, so callers may pass at most the number of documents already
        // known.
        const Document& earlier = *findDocument(i);
        while (readMorePages(i)) {
        }
        count += earlier.pages.references.size();
    }
    return uint32_t(count);
}

std::optional<CXPSJobTree::Page> CXPSJobTree::getPage(uint32_t document, uint32_t page) {
    Document* found = findDocument(document);
    if (!found)
        return std::nullopt;
    const std::vector<Page>& pages = found->pages.references;
    // `kept` holds the places of the pages within the range, and `examined` tells how far the list
    // was sifted. More is read only when all known pages were examined.
    while (page >= found->kept.size()) {
        if (found->examined == pages.size() && !readMorePages(document))
            return std::nullopt;
        // Only a range needs the earlier lists. If it keeps pages 5 to 7 and the first document
        // has 4 pages, the second starts at number 5, and its places 0 to 2 are kept.
        const uint32_t firstNumber = m_range ? countPagesBefore(document) + 1 : 1;
        for (; found->examined < pages.size(); ++found->examined)
            if (!m_range || m_range->keeps(firstNumber + found->examined))
                found->kept.push_back(found->examined);
    }
    return pages[found->kept[page]];
}

std::optional<uint32_t> CXPSJobTree::findKeptPage(uint32_t document, uint32_t indexInPart) {
    // Called for its effect: a kept page's place is at least its position in `kept`, so when this
    // returns, the wanted place was examined or the list is at its end.
    getPage(document, indexInPart);
    const std::vector<uint32_t>& kept = m_documents.at(document).kept;
    // The places were added in rising order, which the binary search needs. With {4, 5, 6}, place
    // 5 gives 1.
    const auto found = std::ranges::lower_bound(kept, indexInPart);
    return found != kept.end() && *found == indexInPart ? std::optional(uint32_t(found - kept.begin())) : std::nullopt;
}

// The number counts from 1 and includes pages outside the range, but a page outside it is not
// returned.
std::optional<CXPSJobTree::CPlace> CXPSJobTree::findPage(uint32_t number) {
    for (uint32_t index = 0; Document* document = findDocument(index); ++index) {
        const std::vector<Page>& pages = document->pages.references;
        // Reads no further than the page needs.
        while (pages.size() < number && readMorePages(index)) {
        }
        if (number <= pages.size()) {
            const std::optional<uint32_t> page = findKeptPage(index, number - 1);
            return page ? std::optional(CPlace{index, *page}) : std::nullopt;
        }
        // With documents of 3 and 5 pages, number 5 becomes 2 here and is then found at place 1 of
        // the second document.
        number -= uint32_t(pages.size());
    }
    return std::nullopt;
}

uint32_t CXPSJobTree::countDocuments() {
    // No document has this index, so the whole sequence is read, and a document for lost pages is
    // added if need be.
    findDocument(UINT32_MAX);
    return uint32_t(m_sequence.references.size());
}

uint32_t CXPSJobTree::countPages(uint32_t document) {
    // Likewise reads and sifts the whole list. The count is that of the pages within the range.
    getPage(document, UINT32_MAX);
    return uint32_t(m_documents.at(document).kept.size());
}

} // namespace DIZ
