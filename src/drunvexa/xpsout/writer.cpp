/*
 * Turns an assembly of documents into one XPS or OpenXPS package, in two stages. Planning walks
 * the whole assembly, decides which page parts can be taken over from the source's package, and
 * registers pages, links and outlines before any markup is written. Writing then takes the planned
 * documents one at a time: pages are prepared in batches, their fonts are finished together, and
 * markup, annotations and structure go into parts of the package. Both stages share the package,
 * the links and the list of planned documents, so the order of calls in write() is binding. The
 * output stream is touched last.
 */
#include "drunvexa/xpsout/writer.h"

#include "drunvexa/annotation.h"
#include "drunvexa/annotationprinter.h"
#include "drunvexa/attachedfiles.h"
#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/idrunvexa.h"
#include "drunvexa/optionalcontent.h"
#include "drunvexa/xpsout/annotations.h"
#include "drunvexa/xpsout/documentparts.h"
#include "drunvexa/xpsout/links.h"
#include "drunvexa/xpsout/options.h"
#include "drunvexa/xpsout/pageplacement.h"
#include "drunvexa/xpsout/resources.h"
#include "drunvexa/xpsout/serializer.h"
#include "drunvexa/xpsout/uprighttext.h"

#include "common/xpspackage/xpsnames.h"
#include "controller/attempt.h"
#include "dom/resources/domimage.h"
#include "dom/jobs/domjobtk.h"
#include "dom/documents/dommetadata.h"
#include "dom/documents/domoutline.h"
#include "dom/nodes/dompage.h"
#include "platform/workbudget.h"
#include "transforms/fonts/fontprocessor.h"
#include "transforms/images/imageencoder.h"
#include "transforms/optionalcontentfixer.h"
#include "transforms/scanners/linkscanner.h"

#include <algorithm>
#include <deque>
#include <set>

using namespace DIZ;

namespace DrunVexa {

namespace {

// The pages that share the subsets of their fonts, and are in memory together.
constexpr size_t pagesPerBatch = 10;

// Gets from an interface to the implementation behind it. An object of another class is refused
// with errUndefined, so callers use the result without a check for null.
template<class Own, class T> shared_ptr<Own> asOwn(const shared_ptr<T>& object) {
    const shared_ptr<Own> own = dynamicCast<Own>(object);
    if (!own)
        throwError(errUndefined);
    return own;
}

// First every document and page is given its part, so that links can lead anywhere. Then they are written in order.
class CXPSOutputWriter {
public:
    CXPSOutputWriter(const shared_ptr<IDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor,
                     const CXPSOutputOptions& options, bool openXPS, const shared_ptr<IDocumentAssembly>& assembly);
    // Runs after a failed write() too, since the object is complete by then, so the caches of the
    // chain are flushed in either case.
    ~CXPSOutputWriter() { m_chain->flushCaches(); }

    void write(const shared_ptr<IOutputStream>& stream);

private:
    struct CPlannedPage {
        shared_ptr<CPage> page;
        // The page number is set when the page is listed. The document's part is null until
        // planDocuments() knows whether one of the source can be taken over.
        CXPSOutputLinks::CPlace place;
        CXPSFixedPagePart* copy = nullptr; // the part of the source that it came from, if that can stay
    };
    struct CPlannedDocument {
        // Documents without pages are counted here, but not in the index that writeDocument()
        // gets. If the second of three documents is empty, the third has 2 here and is written as
        // number 1.
        uint32_t index = 0; // in the assembly
        shared_ptr<CDoc> document;
        CXPSFixedDocumentPart* part = nullptr;
        std::vector<CPlannedPage> pages;
        shared_ptr<IDOMOutline> outline;
    };

    std::unique_ptr<CXPSPackage> createPackage(bool openXPS);
    // False if there is no source, so code behind this check can use m_source without another one.
    bool comesFromSource(CPage& page) const { return m_source && page.getSourceSerial() == m_source->getSerial(); }
    // Visits the pages in the order of the output, across documents. It sees just what is still in
    // m_documents, so it serves the planning, before write() begins to remove documents.
    template<class Visit> void forEachPage(const Visit& visit) {
        for (CPlannedDocument& document : m_documents)
            std::ranges::for_each(document.pages, visit);
    }
    void planDocuments();
    void findCopiedParts(CPlannedDocument& plan, std::vector<CXPSFixedDocumentPart*>& unused) const;
    bool canKeepMarkup(CPage& page) const;
    void dropMarkupWithOldLinks();
    void planLinks();

    void writeJobParts();
    void writePrintTicket(const shared_ptr<IDOMJobTk>& ticket, CXPSPart& owner);
    void writeDocument(const CPlannedDocument& plan, uint32_t index);
    shared_ptr<CPage> preparePage(CDoc& document, const CPlannedPage& plan);
    void writeFixedPage(CPage& page, const CXPSOutputLinks::CPlace& place, CXPSFixedPagePart& part);
    void keepPage(CPage& page, CXPSFixedPagePart& part);

    const shared_ptr<IDrunVexa> m_root;
    const shared_ptr<IProgressMonitor> m_monitor;
    // Held by reference, so the options have to outlive the writer and stay unchanged while it
    // works.
    const CXPSOutputOptions& m_options;
    const shared_ptr<IDocumentAssembly> m_assembly;
    const shared_ptr<ISource> m_source; // of the assembly, or null
    bool m_copying = false;             // the package began as a copy of the source
    // createPackage() reads m_root, m_options and m_source and sets m_copying, so these four have
    // to be declared above. If m_copying came later, its own initializer would set it back to
    // false.
    const std::unique_ptr<CXPSPackage> m_package;
    const shared_ptr<ITransformChain> m_chain;
    const shared_ptr<ICustomTransform> m_uprightText;
    shared_ptr<IFontProcessorDeferredTransform> m_fontProcessor; // or null
    // What the annotations use goes into their own folder, apart from the resources of the pages.
    CXPSResources m_pageResources, m_annotationResources;
    CXPSOutputLinks m_links;
    CAnnotationPrinter m_annotationPrinter{m_root};
    std::deque<CPlannedDocument> m_documents; // They leave it as they are written.
    CSourceFiles m_files{m_root};
    CPageFaults m_faults;
    std::vector<CXPSFixedDocumentPart*> m_sourceParts; // of the source's documents, if the package is a copy
    // With source documents of 3 and 2 pages this becomes {0, 3, 5}: the second document starts
    // after 3 pages, and the last entry is the total.
    std::vector<uint32_t> m_sourcePages{0};            // how many pages there are before each of them, and in all
};

CXPSOutputWriter::CXPSOutputWriter(const shared_ptr<IDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor,
                                   const CXPSOutputOptions& options, bool openXPS,
                                   const shared_ptr<IDocumentAssembly>& assembly)
    : m_root(root), m_monitor(monitor), m_options(options), m_assembly(assembly),
      m_source(asOwn<CDocAssembly>(assembly)->getSource()), m_package(createPackage(openXPS)),
      m_chain(options.createChain(root, monitor)),
      m_uprightText(ICustomTransform::create(root, std::make_shared<CUprightText>(root.get()))),
      m_pageResources(*m_package, "/Resources/", options.imageEncoder),
      m_annotationResources(*m_package, xpsAnnotationsFolder, options.imageEncoder),
      m_links(root.get(), m_package->getDocumentSequence(), options.usePageLinksForOutlines) {
    // The fonts of a copy stay whole: its pages share them with those that are written anew.
    if (m_copying || !(options.subsetFonts || options.mergeFonts))
        return;
    // Where this isn't reached, the pointer stays null, and writeDocument() then handles the pages
    // one by one.
    m_fontProcessor = IFontProcessorDeferredTransform::create(root, monitor ? monitor->getAbort() : nullptr);
    m_fontProcessor->setSubsetFonts(options.subsetFonts);
    m_fontProcessor->setMergeFonts(options.mergeFonts);
}

std::unique_ptr<CXPSPackage> CXPSOutputWriter::createPackage(bool openXPS) {
    // A copy has to be of the flavour that is asked for; an XPS source can't serve as the start of
    // an OpenXPS package, nor the other way round.
    const bool sameFlavour = m_source && m_source->getFormat() == (openXPS ? eFormatOpenXPS : eFormatXPS);
    const auto original =
        m_options.copyExistingParts && sameFlavour ? dynamicCast<IRAInputStream>(m_source->getInputStream()) : nullptr;
    // Some packages can be read, but not rearranged: damaged ones, and those that list one part twice.
    std::unique_ptr<CXPSPackage> copy;
    // If the attempt fails, copy stays null and the job goes on with an empty package, in which
    // every page is written anew.
    if (original)
        copy = attempt([&] { return CXPSPackage::createFromExisting(m_root, openXPS, original); });
    // This has to be noted before the return statement moves the pointer away.
    m_copying = bool(copy);
    return copy ? std::move(copy) : CXPSPackage::create(m_root, openXPS);
}

// ----- the plan

bool CXPSOutputWriter::canKeepMarkup(CPage& page) const {
    // Annotations that aren't written as such have to be drawn into the page.
    return !page.isEdited() &&
           page.getPageBoxes() == m_source->getPageBoxes(page.getDocumentIndex(), page.getPageIndex()) &&
           (m_options.generateAnnotations || page.getPageLevelMetadata()->annotations.empty());
}

// A document takes over the part of the source that its pages came from, unless an earlier one has.
void CXPSOutputWriter::findCopiedParts(CPlannedDocument& plan, std::vector<CXPSFixedDocumentPart*>& unused) const {
    // The source document whose part this one takes over. It is settled by the first page whose
    // source document is still unclaimed, and doesn't change after that.
    std::optional<uint32_t> origin;
    for (CPlannedPage& planned : plan.pages) {
        CPage& page = *planned.page;
        if (!comesFromSource(page))
            continue;
        // The claimed entry becomes null, so a later document with pages from the same source
        // document finds nothing here and gets a part of its own.
        if (!origin && unused.at(page.getDocumentIndex())) {
            origin = page.getDocumentIndex();
            plan.part = std::exchange(unused[*origin], nullptr);
        }
        // While origin is empty the comparison is false, so plan.part isn't used before it is set.
        // Taking the page part leaves null behind: if the same source page occurs twice in the
        // document, the first one keeps the part and the second is written anew.
        if (page.getDocumentIndex() == origin && canKeepMarkup(page))
            planned.copy = std::exchange(plan.part->pages.at(page.getPageIndex()), nullptr);
    }
    // The list is built again by writeDocument(), in the order of the output. Until then the parts
    // to be kept are remembered in the planned pages.
    if (plan.part)
        plan.part->pages.clear();
}

void CXPSOutputWriter::planDocuments() {
    CXPSDocumentSequencePart& sequence = m_package->getDocumentSequence();
    // Empties the sequence, so a source document that no planned one claims drops out of it. The
    // entries of unused are cleared as they are claimed, while m_sourceParts stays whole for the
    // comparison in dropMarkupWithOldLinks().
    std::vector<CXPSFixedDocumentPart*> unused = m_sourceParts = std::exchange(sequence.documents, {});
    // Has to happen before findCopiedParts() takes page parts out and clears the lists, as the
    // sizes are those of the source.
    for (const CXPSFixedDocumentPart* part : m_sourceParts)
        m_sourcePages.push_back(m_sourcePages.back() + uint32_t(part->pages.size()));
    uint32_t pageCount = 0;
    CPageFaults faults;
    for (uint32_t i = 0; m_assembly->documentExists(i); ++i) {
        CPlannedDocument plan;
        plan.index = i;
        plan.document = asOwn<CDoc>(m_assembly->getDocument(i));
        m_files.add(plan.document->getSource());
        // The faults of this pass are kept apart from m_faults, which belongs to the writing.
        visitPages(*plan.document, faults, [&](const shared_ptr<IPage>& page) {
            throwIfAborted(m_monitor);
            // Numbers start at 1 and run on through all documents: after a first document of 3
            // pages, the next one starts with 4.
            plan.pages.push_back({asOwn<CPage>(page), {nullptr, ++pageCount}});
            m_files.add(plan.pages.back().page->getSource());
        });
        // A fixed document must have pages.
        if (plan.pages.empty())
            continue;
        if (m_copying)
            findCopiedParts(plan, unused);
        // Parts taken over and new ones are added in the order of the assembly, whatever their
        // order was in the source.
        if (plan.part)
            sequence.documents.push_back(plan.part);
        else
            plan.part = &sequence.addDocument();
        // Links need the part of their target's document, so it is filled in as soon as it is
        // settled.
        for (CPlannedPage& page : plan.pages)
            page.place.document = plan.part;
        // Another thread may be putting further pages into the document, and their bookmarks with them.
        plan.outline = plan.document->cloneDocumentLevelMetadata()->outline;
        m_documents.push_back(std::move(plan));
    }
    faults.requireSoundPage();
    // The total is known only now that every document has been walked.
    if (m_monitor && m_monitor->getProgressTick())
        m_monitor->getProgressTick()->setPageCount(pageCount);
}

// A link names the part of the document that it leads into, or the number of a page. Where pages have changed their
// document or their number, the markup of those that lead to them has to be written anew.
void CXPSOutputWriter::dropMarkupWithOldLinks() {
    // The ids on pages that now belong to another document part than in the source.
    std::set<DOMid> moved;
    // The new number of each page by its id. If a page occurs more than once, the first occurrence
    // counts.
    std::map<DOMid, uint32_t> numbers;
    uint32_t pagesInPlace = 0;
    forEachPage([&](const CPlannedPage& plan) {
        numbers.try_emplace(plan.page->getDOMid(), plan.place.pageNumber);
        if (!comesFromSource(*plan.page))
            return;
        const uint32_t document = plan.page->getDocumentIndex();
        // With m_sourcePages of {0, 3, 5}, the page of index 1 in the second source document had
        // the number 3 + 1 + 1 = 5. It is in place if it still has that number.
        pagesInPlace += plan.place.pageNumber == m_sourcePages.at(document) + plan.page->getPageIndex() + 1;
        if (plan.place.document != m_sourceParts.at(document))
            for (const DOMid id : plan.page->getDOMids())
                moved.insert(id);
    });
    // Output numbers are unique, so no source page is counted twice, and reaching the total means
    // that each one is where it was. A page that was left out makes the count fall short. Pages
    // added behind the last one do no harm, and the costly scan below is saved.
    if (moved.empty() && pagesInPlace == m_sourcePages.back())
        return;
    // A link to a page is old if its target is no longer in the output or has got another number.
    // Other links are old if their target has moved to another document part.
    const auto isOld = [&](const ILinkScannerTransform::CLinkInfo& link) {
        if (link.type != ILinkScannerTransform::CLinkInfo::ePage)
            return moved.contains(link.internalTarget);
        const auto page = numbers.find(link.internalTarget);
        return page == numbers.end() || page->second != uint32_t(link.pageIndex);
    };
    forEachPage([&](CPlannedPage& plan) {
        if (!plan.copy)
            return;
        // A new scanner for each page, so that entry 0 of its links is that of this page. It works
        // on a clone, which leaves the planned page as it is.
        const shared_ptr<ILinkScannerTransform> scanner = ILinkScannerTransform::create(m_root);
        // Faulty markup can't be written anew, so it stays.
        if (attempt([&] { scanner->transformPage(plan.page->clone(), true, false); }) &&
            std::ranges::any_of(scanner->getLinks().at(0), isOld))
            plan.copy = nullptr;
    });
}

// Hands out the names that links lead to. The steps build on each other: first the pages that stay
// copies are settled, then their names are reserved, then the other names are given and the
// outlines added.
void CXPSOutputWriter::planLinks() {
    if (m_copying)
        dropMarkupWithOldLinks();
    // The markup of a copied page is not touched, so its names are fixed and have to be taken
    // before others can claim them.
    forEachPage([&](const CPlannedPage& plan) {
        if (plan.copy)
            m_links.keepNamesOf(plan.page, plan.place);
    });
    // The assembly's own pages have the first claim to their names.
    for (const bool own : {true, false})
        forEachPage([&](const CPlannedPage& plan) {
            if (comesFromSource(*plan.page) != own)
                return;
            // Content that wasn't loaded before is released again, so that planning doesn't gather
            // the content of the whole assembly in memory.
            m_links.addPage(plan.page, plan.place);
            if (!plan.page->hasContent()) // The source gives the metadata again when the page is written.
                plan.page->releaseDOMContent();
        });
    for (const CPlannedDocument& document : m_documents)
        if (document.outline)
            m_links.addOutline(*document.outline);
    m_links.releasePages();
    // Markers are put into the content by preparePage(), which a copied page doesn't go through. A
    // page that needs them therefore loses its copy and is written anew. This can be told only
    // after pages and outlines have registered their targets.
    forEachPage([&](CPlannedPage& plan) {
        if (plan.copy && m_links.hasMarkers(plan.page->getDOMid()))
            plan.copy = nullptr;
        else if (plan.copy)
            m_links.markWritten(plan.place);
    });
}

// ----- pages

// A copy with all that is to be drawn; its fonts may be waiting for the end of the batch.
shared_ptr<CPage> CXPSOutputWriter::preparePage(CDoc& document, const CPlannedPage& plan) {
    throwIfAborted(m_monitor);
    const shared_ptr<CPage> page = asOwn<CPage>(plan.page->clone());
    // The copy is ours alone, so the transforms needn't make another.
    const shared_ptr<IDOMFixedPage> content = editForOutput(*page, m_faults);
    // With generateAnnotations off, no annotations part is written, so their appearance has to
    // become part of the page. They are read from the planned page and drawn into the clone.
    if (!m_options.generateAnnotations)
        drawAnnotations(m_annotationPrinter, document, *plan.page, *content);
    m_links.placeMarkers(page->getDOMid(), *content);
    // Comes before the font processor, so that the fonts are worked out for the text as it will be
    // written.
    m_uprightText->transformPage(page, true, m_options.generateAnnotations);
    if (m_fontProcessor)
        m_fontProcessor->transformPage(page, true, m_options.generateAnnotations);
    return page;
}

void CXPSOutputWriter::writeFixedPage(CPage& page, const CXPSOutputLinks::CPlace& place, CXPSFixedPagePart& part) {
    throwIfAborted(m_monitor);
    // The ticket hangs on the page's part by a relationship, apart from the markup.
    writePrintTicket(page.getPageLevelMetadata()->jobTicket, part);
    // The serializer reaches the links and the resources through references and isn't told the
    // page, so both are set to this part before it runs.
    m_links.beginPage(page, place, part);
    m_pageResources.setUser(part);
    const shared_ptr<IDOMFixedPage> content = page.getContent();
    writeXMLPart(part, [&](CXMLWriter& xml) {
        CXPSDOMNodeSerializer(xml, {m_root.get(), m_monitor, m_pageResources, &m_links})
            .serializeFixedPage(*content, CPagePlacement(*content, page.getRotate()), m_package->getFlavour(),
                                *m_root->getTempStore());
    });
}

// Its ticket may have been changed all the same, if the page has a record of its own.
void CXPSOutputWriter::keepPage(CPage& page, CXPSFixedPagePart& part) {
    // Compares the records themselves, not what is in them. If the page still has the very one
    // that the source gives, the ticket in the copied package holds and nothing is written.
    const shared_ptr<CPageLevelMetadata> metadata = page.getPageLevelMetadata();
    if (metadata != m_source->getPageLevelMetadata(page.getDocumentIndex(), page.getPageIndex()))
        writePrintTicket(metadata->jobTicket, part);
}

// ----- documents and the job

// It replaces the one that the owner has.
void CXPSOutputWriter::writePrintTicket(const shared_ptr<IDOMJobTk>& ticket, CXPSPart& owner) {
    // The old relationship goes first, whatever comes after. An owner whose ticket is null or has
    // no children thus ends up without one, even in a copied package.
    const CEDLString& type = m_package->getFlavour().printTicket->text;
    owner.relationships.removeOfType(type);
    const shared_ptr<IDOMJobTkContent> content = ticket ? ticket->getContent() : nullptr;
    if (!content || !content->hasChildren())
        return;
    CXPSPart& part = m_package->createUniquePart(owner.getFolder(), xpscontenttype::printTicket, true);
    writeXMLPart(part, [&](CXMLWriter& xml) { serializeJobTicket(xml, *content); });
    owner.relationships.add(type, part);
}

void CXPSOutputWriter::writeDocument(const CPlannedDocument& plan, uint32_t index) {
    CXPSFixedDocumentPart& part = *plan.part;
    // The part may be one of the source's, so its ticket is replaced, just as annotations and
    // structure are further down.
    writePrintTicket(plan.document->getDocumentLevelMetadata()->jobTicket, part);
    // The fixer is shared by all documents of the job, so it has to get this document's layers
    // before the chain sees the first page.
    m_options.layerFixer->setOptionalContent(plan.document->getOptionalContent());
    reportFilesOf(*plan.document);
    std::vector<CAnnotatedPage> annotatedPages;

    // Without a font processor there is nothing to share between pages, so they are held in memory
    // one at a time.
    const size_t batchSize = m_fontProcessor ? pagesPerBatch : 1;
    // The budget stays with its page, because the work on it is done in two parts: once while the
    // batch is gathered and once when the page is written.
    struct CPreparedPage {
        shared_ptr<CPage> page;
        platform::work_budget work;
    };
    // With a font processor, 23 plain pages come in batches of 10, 10 and 3. Pages with many nodes
    // end a batch sooner.
    for (size_t first = 0, next = 0; next < plan.pages.size(); first = next) {
        std::vector<CPreparedPage> pages;
        CGatheredNodes nodes;
        while (next < plan.pages.size() && pages.size() < batchSize && !nodes.areMany()) {
            const CPlannedPage& planned = plan.pages[next++];
            // The reference holds until the next emplace_back() may move the elements, so it must
            // not be used beyond this turn of the loop.
            CPreparedPage& prepared =
                pages.emplace_back(CPreparedPage{nullptr, makePageBudget(planned.page->getSource())});
            const platform::work_scope scope(prepared.work);
            // A page that is kept needs no preparation; its clone serves for the annotations. Its
            // nodes aren't counted below either.
            prepared.page = planned.copy ? asOwn<CPage>(planned.page->clone()) : preparePage(*plan.document, planned);
            if (!planned.copy)
                nodes.add(*prepared.page->getContent());
        }
        // Entry i of the span and entry i of pages are the same page, as planned and as prepared.
        const auto batch = std::span(plan.pages).subspan(first, pages.size());
        // Has to come after the last page of the batch is prepared and before the first is
        // written, since the fonts of the prepared pages may be unfinished until then.
        if (m_fontProcessor)
            m_fontProcessor->finaliseFonts();

        for (size_t i = 0; i < batch.size(); ++i) {
            // Moved out of the vector, so that the page can be freed at the end of its turn and
            // not with the whole batch.
            const shared_ptr<CPage> page = std::move(pages[i].page);
            const platform::work_scope scope(pages[i].work);
            CXPSFixedPagePart* const copy = batch[i].copy;
            // A kept page goes through the chain for its annotations alone, and not at all if it
            // has none.
            if (!copy || !page->getPageLevelMetadata()->annotations.empty())
                m_chain->transformPage(page, !copy, m_options.generateAnnotations);
            if (copy) {
                // Kept and new parts are both appended here, which gives the cleared list the
                // order of the planned pages.
                keepPage(*batch[i].page, *part.pages.emplace_back(copy));
                m_faults.passOver();
            } else {
                writeFixedPage(*page, batch[i].place, part.addPage());
            }
            // Gathered over all batches, as the annotations of a document go into one part. The
            // page boxes are those of the planned page, not of the transformed one.
            if (m_options.generateAnnotations)
                annotatedPages.emplace_back(m_root.get(), *page, batch[i].page->getPageBoxes());
        }
    }

    // Done even if no annotations are to be written, or else a part taken over from the source
    // would keep its old ones.
    part.relationships.removeOfType(xpsrelationship::ownAnnotations);
    // The budgets of the pages ended with their scopes, so what is left for the document gets one
    // of its own.
    platform::work_budget work = makePageBudget(plan.document->getSource());
    const platform::work_scope scope(work);
    if (m_options.generateAnnotations)
        part.relationships.add(xpsrelationship::ownAnnotations,
                               writeAnnotationsPart({m_root.get(), m_monitor, m_annotationResources, nullptr},
                                                    *m_package, index, *plan.document, annotatedPages));

    // The old structure goes even if there is no new outline, since its entries could lead to
    // pages that have moved or gone.
    const CEDLString& structureType = m_package->getFlavour().documentStructure->text;
    part.relationships.removeOfType(structureType);
    if (plan.outline) {
        CXPSPart& structure =
            m_package->createUniquePart(part.getFolder() + "Structure/", xpscontenttype::documentStructure, true);
        writeXMLPart(structure,
                     [&](CXMLWriter& xml) { serializeDocumentStructure(xml, *plan.outline, structureType, m_links); });
        part.relationships.add(structureType, structure);
    }
}

// Writes what belongs to the package as a whole. Properties and ticket replace those of a copied
// package, and are dropped if the assembly has none.
void CXPSOutputWriter::writeJobParts() {
    CXPSRelationships& relationships = m_package->relationships;
    relationships.removeOfType(xpsrelationship::coreProperties);
    if (const shared_ptr<IDOMMetadata> properties = m_assembly->getCoreProperties()) {
        CXPSPart& part = m_package->createUniquePart("/docProps/", xpscontenttype::coreProperties, true);
        writeXMLPart(part, [&](CXMLWriter& xml) { serializeCoreProperties(xml, *properties, m_root.get()); });
        relationships.add(xpsrelationship::coreProperties, part);
    }
    // Without a thumbnail in the assembly the relationship is removed, and one that is already
    // there stays. A new image part is made only when there is none yet, and no relationship is
    // added if that yields nothing.
    const shared_ptr<IDOMImage> thumbnail = m_assembly->getThumbnail();
    if (!thumbnail)
        relationships.removeOfType(xpsrelationship::thumbnail);
    else if (!relationships.hasType(xpsrelationship::thumbnail))
        if (CXPSPart* part = m_pageResources.createImagePart(thumbnail))
            relationships.add(xpsrelationship::thumbnail, *part);
    writePrintTicket(m_assembly->getJobTicket(), m_package->getDocumentSequence());
}

// Serves for one call per object, as it uses up the plan and finishes the package. The work runs
// inside watch(), which planDocuments() supplies with the sources of documents and pages.
void CXPSOutputWriter::write(const shared_ptr<IOutputStream>& stream) {
    m_files.watch([&] {
        planDocuments();
        planLinks();
        writeJobParts();
        for (uint32_t i = 0; !m_documents.empty(); ++i) {
            writeDocument(m_documents.front(), i);
            // Read before pop_front() destroys the plan. The plan goes first, so that its hold on
            // document and pages has ended when the assembly is told to release the document.
            const uint32_t index = m_documents.front().index;
            m_documents.pop_front();
            asOwn<CDocAssembly>(m_assembly)->releaseDocument(index);
        }
        // These are the last checks before the stream is used. If either throws, nothing has been
        // written to it.
        m_faults.requireSoundPage();
        throwIfAborted(m_monitor);
        m_package->finish(stream);
    });
}

} // namespace

void writeXPSPackage(const shared_ptr<IDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor,
                     const CXPSOutputOptions& options, bool openXPS, const shared_ptr<IDocumentAssembly>& assembly,
                     const shared_ptr<IOutputStream>& stream) {
    CXPSOutputWriter(root, monitor, options, openXPS, assembly).write(stream);
}

} // namespace DrunVexa
