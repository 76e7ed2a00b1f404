/*
 * Turns PPML text into a model of jobs, documents and pages, in two stages. CLevelReader walks the
 * text tag by tag through the root, the jobs and the documents, and has pugixml parse the rest an
 * element at a time, so no tree of the whole document is built. For a page it mostly notes where
 * the text stands, and CModelReader::readPage parses that piece again on request. Pages whose
 * definitions reach beyond them are kept parsed. The parser is told either Latin-1 or UTF-8, so
 * text that isWideText recognizes has to go through convertToUTF8 first. Damage is tolerated as
 * long as some page is left.
 */
#include "drunvexa/ppmlin/ppmlmodel.h"

#include "drunvexa/ppmlin/ppmltext.h"

#include "controller/edlerror.h"
#include "controller/losses.h"
#include "controller/streams/edlstream.h"
#include "controller/text/numbertext.h"
#include "controller/text/unicode.h"
#include "controller/values/edlhash.h"

#include <pugixml.hpp>

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <utility>

using namespace DIZ;

namespace DrunVexa::ppml {

namespace {

using Element = pugi::xml_node;

constexpr CLossKind lossInDocument{"The PPML document is damaged, so pages may be missing", nullptr};

std::string toLower(std::string_view text) {
    std::string lower(text);
    stringToLower(lower);
    return lower;
}

// A number that is missing or not finite is 0, and reading ends at the first thing that is no number.
template<size_t count> std::array<double, count> readNumbers(Element element, const char* attribute) {
    std::string_view text = element.attribute(attribute).value();
    std::array<double, count> numbers{};
    for (double& number : numbers) {
        // A plus sign is skipped with the white space because from_chars doesn't accept one. The
        // min covers text with nothing left, where the search returns npos.
        text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n+"), text.size()));
        // On a failure from_chars returns its start and leaves the number at 0, so the text stays
        // put and the later numbers fail there as well: "10 20 x 30" gives 10, 20, 0, 0.
        text.remove_prefix(size_t(std::from_chars(text.begin(), text.end(), number).ptr - text.begin()));
        // from_chars also accepts "inf" and "nan", which must not get into boxes and matrices.
        if (!std::isfinite(number))
            number = 0;
    }
    return numbers;
}

Box readBox(Element element, const char* attribute) {
    const auto [x1, y1, x2, y2] = readNumbers<4>(element, attribute);
    return {x1, y1, x2, y2};
}

Point readPosition(Element element) {
    const auto [x, y] = readNumbers<2>(element, "Position");
    return {x, y};
}

Size readDimensions(Element element) {
    const auto [width, height] = readNumbers<2>(element, "Dimensions");
    return {width, height};
}

// The view of an element is its last "VIEW".
ViewRecord readView(Element parent) {
    ViewRecord view;
    for (const Element element : parent.children("VIEW")) {
        // Assigns the whole record, so that the matrix of an earlier "VIEW" doesn't survive in one
        // that has no "TRANSFORM".
        view = {{}, readBox(element.child("CLIP_RECT"), "Rectangle")};
        if (const Element transform = element.child("TRANSFORM")) {
            const auto [a, b, c, d, e, f] = readNumbers<6>(transform, "Matrix");
            view.matrix = Matrix(a, b, c, d, e, f);
        }
    }
    return view;
}

// The hash comes from the value alone, not from the form. Two items that name the same entry
// therefore have the same hash, which countEntries relies on.
DataItem makeItem(DataItem::Form form, std::string value) {
    DataItem item{form, std::move(value)};
    hashText(item.value, item.hash);
    return item;
}

DataItem readInternalData(Element element) {
    const bool isBase64 = toLower(element.attribute("Encoding").value()) == "base64";
    std::string data;
    // Plain text and CDATA sections are separate nodes for the parser, so their values are joined
    // in document order. Child elements have an empty value and add nothing.
    for (const Element child : element.children())
        data += child.value();
    return makeItem(isBase64 ? DataItem::Form::base64 : DataItem::Form::text, std::move(data));
}

// Keeps the items in document order, whatever their forms, and skips elements with other names.
std::vector<DataItem> readDataItems(Element parent) {
    std::vector<DataItem> items;
    for (const Element element : parent.children()) {
        const std::string_view name = element.name();
        if (name == "INTERNAL_DATA")
            items.push_back(readInternalData(element));
        else if (name == "EXTERNAL_DATA")
            items.push_back(makeItem(DataItem::Form::entry, element.attribute("Src").value()));
        else if (name == "EXTERNAL_DATA_ARRAY")
            items.push_back(makeItem(DataItem::Form::arrayEntry, element.attribute("Src").value()));
    }
    return items;
}

std::vector<ObjectRecord> readObjects(Element parent) {
    std::vector<ObjectRecord> objects;
    for (const Element element : parent.children("OBJECT")) {
        // An object with several sources becomes several records with the same position and view,
        // and one without a source leaves no record.
        for (const Element sourceElement : element.children("SOURCE")) {
            SourceRecord source;
            source.kind = mimeTypeCode(sourceElement.attribute("Format").value());
            source.dimensions = readDimensions(sourceElement);
            source.clippingBox = readBox(sourceElement, "ClippingBox");
            source.items = readDataItems(sourceElement);
            // The last array decides the index. An array without the attribute gives 0.
            for (const Element array : sourceElement.children("EXTERNAL_DATA_ARRAY"))
                source.index = array.attribute("Index").as_int();
            objects.push_back({readPosition(element), readView(element), std::move(source)});
        }
    }
    return objects;
}

// `firstUser` is the number of children that the level had when the definition was met. After two
// marks it is 2, which is the index of the next mark.
ReusableObject readReusableObject(Element element, size_t firstUser) {
    ReusableObject object{firstUser, readView(element), readObjects(element), {}};
    for (const Element list : element.children("OCCURRENCE_LIST")) {
        for (const Element occurrence : list.children("OCCURRENCE"))
            object.occurrences.push_back({occurrence.attribute("Name").value(),
                                          parseScope(occurrence.attribute("Scope").value()), readView(occurrence)});
    }
    return object;
}

SuppliedResource readSuppliedResource(Element element) {
    SuppliedResource resource{
        mimeTypeCode(element.attribute("Format").value()), parseScope(element.attribute("Scope").value()), {}};
    // A "Src" attribute takes precedence: if it isn't empty, the data elements inside the resource
    // are not read.
    const std::string source = element.attribute("Src").value();
    resource.items =
        source.empty() ? readDataItems(element) : std::vector<DataItem>{makeItem(DataItem::Form::entry, source)};
    return resource;
}

// Reads what a level defines, and passes over what it doesn't know. The level has so many children in front of the
// element.
void readDefinition(Element element, Level& level, size_t childrenBefore) {
    const std::string_view name = element.name();
    if (name == "PAGE_DESIGN") {
        level.trimBox = readBox(element, "TrimBox");
        // Of the bleed box no more is kept than whether it is set. CLevelReader::readDocument
        // needs that to choose the page size.
        level.hasBleedBox = readBox(element, "BleedBox").isSet();
    } else if (name == "SUPPLIED_RESOURCES") {
        for (const Element resource : element.children("SUPPLIED_RESOURCE"))
            level.editDefinitions().suppliedResources.emplace(resource.attribute("Name").value(),
                                                              readSuppliedResource(resource));
    } else if (name == "REQUIRED_RESOURCES") {
        for (const Element reference : element.children("SUPPLIED_RESOURCE_REF"))
            level.editDefinitions().requiredResources.emplace_back(reference.attribute("Name").value());
    } else if (name == "REUSABLE_OBJECT") {
        level.editDefinitions().reusableObjects.push_back(readReusableObject(element, childrenBefore));
    }
}

// If a mark has several references of a kind, the last one counts. A segment reference is reduced
// to whether its "Ref" has any text.
Mark readMark(Element element) {
    Mark mark{readPosition(element), readView(element), readObjects(element), {}};
    for (const Element reference : element.children("OCCURRENCE_REF"))
        mark.occurrenceReference = reference.attribute("Ref").value();
    for (const Element reference : element.children("SEGMENT_REF"))
        mark.hasSegmentReference = *reference.attribute("Ref").value() != '\0';
    return mark;
}

Page readPage(Element element) {
    Page page;
    // Marks and definitions have to be read in one pass in document order, since the number of
    // marks so far tells a reusable object where its use can begin.
    for (const Element child : element.children()) {
        if (std::string_view(child.name()) == "MARK")
            page.marks.push_back(readMark(child));
        else
            readDefinition(child, page, page.marks.size());
    }
    return page;
}

// Tells whether a page must stay in memory because a resource or an occurrence in it has a scope
// wider than local. Required resources have no part in this, as they define nothing.
bool definesForOthers(const Page& page) {
    const auto isWide = [](const auto& definition) { return definition.scope != eScopeLocal; };
    const Definitions& definitions = page.getDefinitions();
    return std::ranges::any_of(definitions.suppliedResources,
                               [&](const auto& entry) { return isWide(entry.second); }) ||
           std::ranges::any_of(definitions.reusableObjects, [&](const ReusableObject& object) {
               return std::ranges::any_of(object.occurrences, isWide);
           });
}

// The text of one element, parsed in place.
class CParsedElement {
public:
    // The encoding is passed explicitly, since an element cut out of the text has no XML
    // declaration of its own. Parsing may overwrite the string, so whoever needs the original text
    // afterwards must read it again. Running out of memory is thrown, because it says nothing
    // about the state of the document; other failures are left to isWhole().
    CParsedElement(std::string& text, bool isLatin1) {
        // With its default options the parser neither expands the entities that a DOCTYPE declares nor fetches
        // anything.
        const pugi::xml_parse_result result = m_document.load_buffer_inplace(
            text.data(), text.size(), pugi::parse_default, isLatin1 ? pugi::encoding_latin1 : pugi::encoding_utf8);
        if (result.status == pugi::status_out_of_memory)
            throwError(errOutOfMemory);
        m_isWhole = bool(result);
        m_end = size_t(result.offset);
        for (size_t i = 0; isLatin1 && i < m_end; ++i) // The parser counts in UTF-8.
            m_end -= (text[i] & 0x80) != 0;
    }
    // After a failure this still gives the elements that were parsed before the damage, or an
    // empty node, from which all attributes read as missing.
    Element get() const { return m_document.document_element(); }
    bool isWhole() const { return m_isWhole; }
    // Returns how many bytes stand in front of the damage.
    size_t getEnd() const { return m_end; }

private:
    // The nodes can point into the string given to the constructor, so that string must outlive
    // this object and stay unchanged while nodes are read.
    pugi::xml_document m_document;
    bool m_isWhole;
    // Has a meaning just for damaged text. With Latin-1, a byte above 0x7F takes two bytes in
    // UTF-8: if 3 such bytes are among the 10 in front of the damage, the parser reports 13 and
    // the constructor brings it back to 10.
    size_t m_end;
};

// Walks through the levels that hold pages. Whatever else is in them is parsed at once, an element at a time.
class CLevelReader {
public:
    using eTag = CDocumentText::eTag;

    CLevelReader(CDocumentText& text, bool isLatin1) : m_text(text), m_isLatin1(isLatin1) {}

    // May be called once for a reader, because it moves the model out at the end.
    RootObject read() {
        bool isFound = false, isEmpty = true;
        for (eTag tag = m_text.findTag(); tag != eTag::none; tag = m_text.findTag()) {
            isEmpty = false;
            // The first "PPML" element is walked through level by level. Other elements beside it
            // are parsed merely to find out whether they are damaged.
            if (!isFound && tag != eTag::ends && m_text.getName() == "PPML") {
                isFound = true;
                readRoot(tag);
            } else if (tag == eTag::ends || !CParsedElement(m_text.takeElement(), m_isLatin1).isWhole()) {
                m_isDamaged = true;
            }
        }
        // A damaged document is still worth returning if it has a page, and then the damage is
        // reported as a loss. Without any page, or without a single tag, reading fails.
        if (isEmpty || (m_isDamaged && !hasPages()))
            throwError(errGeneral, "invalid PPML file");
        if (m_isDamaged)
            reportLoss(lossInDocument);
        return std::move(m_root);
    }

private:
    bool hasPages() const {
        return std::ranges::any_of(m_root.jobs, [](const Job& job) {
            return std::ranges::any_of(job.documents, [](const Document& document) { return !document.pages.empty(); });
        });
    }

    // Calls `readChild` for each element of a level. Those for which it returns false are definitions.
    template<class Child, class F> void readLevel(eTag start, Level& level, const Child& children, F&& readChild) {
        // A copy is needed, since getName() speaks of the latest tag and the loop moves on to
        // others.
        const std::string name(m_text.getName());
        // An element closed in its own tag has no children, and no end tag that the loop could
        // wait for.
        if (start == eTag::isWhole)
            return;
        // The level ends at an end tag of its own name. Other end tags are noted as damage and
        // passed over. If the text ends first, that is damage too, but what has been read so far
        // stays.
        for (eTag tag = m_text.findTag(); tag != eTag::ends || m_text.getName() != name; tag = m_text.findTag()) {
            m_isDamaged |= tag == eTag::none || tag == eTag::ends;
            if (tag == eTag::none)
                return;
            // When `readChild` returns true it must have taken the child up to its end. When it
            // returns false it must have taken nothing, because the element is taken below.
            if (tag == eTag::ends || readChild(tag)) // The start of what ends here is damaged.
                continue;
            std::string& text = m_text.takeElement();
            // Counting comes before parsing, so the limit strikes before another tree is built.
            countRecord(m_text.getMemory());
            const CParsedElement definition(text, m_isLatin1);
            // A damaged definition is dropped as a whole rather than read in part, and the level
            // goes on behind it.
            if (definition.isWhole())
                readDefinition(definition.get(), level, children.size());
            else
                m_isDamaged = true;
        }
    }

    void readRoot(eTag start) {
        readLevel(start, m_root, m_root.jobs, [&](eTag tag) {
            const bool isJob = m_text.getName() == "JOB" || m_text.getName() == "DOCUMENT_SET";
            // The reference to the new job stays valid while readJob fills it, since no job is
            // added to the list until it returns. The same holds for the documents in readJob.
            if (isJob)
                readJob(tag, m_root.jobs.emplace_back());
            return isJob;
        });
    }

    void readJob(eTag start, Job& job) {
        readLevel(start, job, job.documents, [&](eTag tag) {
            const bool isDocument = m_text.getName() == "DOCUMENT";
            if (isDocument) {
                countRecord(2 * sizeof(Document)); // The plan has a record of it, too.
                readDocument(tag, job.documents.emplace_back());
            }
            return isDocument;
        });
    }

    void readDocument(eTag start, Document& document) {
        // Unlike with other elements, isWhole() isn't asked here, because a start tag without its
        // end doesn't count as whole for the parser although its attributes can be read.
        const CParsedElement attributes(m_text.takeTag(), m_isLatin1);
        const Size size = readDimensions(attributes.get());
        // A document that doesn't say how many copies it wants gets 1.
        document.copies = attributes.get().attribute("DocumentCopies").as_int(1);
        readLevel(start, document, document.pages, [&](eTag) {
            const bool isPage = m_text.getName() == "PAGE";
            if (isPage)
                document.pages.push_back(takePage());
            return isPage;
        });
        // This has to follow readLevel, which reads the "PAGE_DESIGN". The design wins if it has
        // both a trim box and a bleed box. With "Dimensions" of "612 792" and a design that has
        // just a trim box, the trim box becomes 0, 0, 612, 792.
        const bool hasDesign = document.trimBox.isSet() && document.hasBleedBox;
        if (!hasDesign && size.isSet())
            document.trimBox = {0, 0, size.width, size.height};
    }

    // Parses a page to learn two things, which entries it names and whether it defines something
    // for others, and then usually drops it. What remains is the place and length with which
    // CModelReader::readPage finds it again.
    PageText takePage() {
        PageText place{m_text.getStart()};
        countRecord(2 * sizeof place); // The list has room for more.
        std::string* text;
        // A page that is too long keeps its place in the list without a length, and fails when it
        // is asked for, while the others remain usable. countRecord stays outside the try block,
        // since the same error from there must end the reading.
        try {
            text = &m_text.takeElement();
        } catch (const IEDLError& error) {
            if (error.getErrorCode() != errTooMuchWork)
                throw;
            return place;
        }
        place.length = text->size();
        const CParsedElement element(*text, m_isLatin1);
        if (!element.isWhole())
            return place; // It is told when the page is asked for.
        Page page = readPage(element.get());
        // Must come before the page is moved into `place.whole`, which would leave no marks to
        // look at.
        for (const Mark& mark : page.marks)
            for (const ObjectRecord& object : mark.objects)
                countEntries(object.source);
        if (definesForOthers(page)) {
            countRecord(m_text.getMemory());
            place.whole = std::make_shared<const Page>(std::move(page));
        }
        return place;
    }

    // A few kilobytes can unpack to millions of equal objects, pages or documents.
    void countRecord(uint64_t size) {
        // The sum covers the whole reading and isn't lowered when a text is released, so it limits
        // the total and not the peak.
        m_recordBytes += size;
        if (m_recordBytes > m_text.getMostMemory())
            throwError(errTooMuchWork, "the PPML file has too many documents, pages or reusable objects for its size");
    }

    void countEntries(const SourceRecord& source) {
        // The first mention of an entry goes into m_entries, and a further one, even on the same
        // page, makes it a repeated entry. Inline data is left out, since it names no entry.
        for (const DataItem& item : source.items)
            if (!item.isInline() && !m_entries.insert(item.hash).second)
                m_root.repeatedEntries.insert(item.hash);
    }

    // All levels share this one position in the text, so whatever one method takes is gone for its
    // callers.
    CDocumentText& m_text;
    const bool m_isLatin1;
    RootObject m_root;
    // Once set it stays set. read() decides at the end whether it means a loss or a failure.
    bool m_isDamaged = false;
    uint64_t m_recordBytes = 0;
    std::unordered_set<uint64_t> m_entries; // Pages have named these entries of the package.
};

// The declaration, if there is one, stands at the beginning of the text.
bool isDeclaredLatin1(std::string_view beginning) {
    if (!beginning.starts_with("<?xml"))
        return false;
    const std::string declaration = toLower(beginning.substr(0, beginning.find('>')));
    return declaration.find("iso-8859-1") != declaration.npos || declaration.find("latin1") != declaration.npos;
}

} // namespace

// Upper and lower case are the same here. Missing or unknown text means local, the narrowest
// scope, so such a definition doesn't make definesForOthers keep its page.
eScope parseScope(std::string_view text) {
    const std::string lower = toLower(text);
    if (lower == "ppml" || lower == "global") // Nothing is kept for later packages.
        return eScopePPML;
    if (lower == "job")
        return eScopeJob;
    return lower == "document" ? eScopeDocument : eScopeLocal;
}

// The text must match a name exactly, including case. Anything else, an empty text too, is
// unknown.
ContentKind mimeTypeCode(std::string_view format) {
    static constexpr std::pair<std::string_view, ContentKind> kinds[] = {
        {"application/postscript", ContentKind::postScript},
        {"application/pdf", ContentKind::pdf},
        {"application/vnd.hp-PCL", ContentKind::pcl5},
        {"application/vnd.hp-PCLXL", ContentKind::pclXL},
        {"image/tiff", ContentKind::tiff},
        {"image/jpeg", ContentKind::jpeg},
        {"image/png", ContentKind::png},
    };
    for (const auto& [name, kind] : kinds) {
        if (name == format)
            return kind;
    }
    return ContentKind::unknown;
}

bool isPageDescriptionKind(ContentKind kind) {
    return kind == ContentKind::postScript || kind == ContentKind::pdf || kind == ContentKind::pcl5 ||
           kind == ContentKind::pclXL;
}

CModelReader::CModelReader(CDocumentText& text) : m_text(text), m_isLatin1(isDeclaredLatin1(text.getBeginning())) {}

RootObject CModelReader::readDocument() { return CLevelReader(m_text, m_isLatin1).read(); }

// Returns a page that was kept, or else parses its text anew. A damaged page is returned with the
// marks that can still be read and with `isDamaged` set; without any mark it fails.
std::shared_ptr<const Page> CModelReader::readPage(const PageText& page) {
    if (page.whole)
        return page.whole;
    // takePage leaves no length when the page was too much for it.
    if (page.length == 0)
        throwError(errTooMuchWork, "a page of the PPML file is too long, or has too many parts");
    // The string has to be declared before the parsed element that may point into it.
    std::string text = m_text.read(page.start, page.length);
    const CParsedElement whole(text, m_isLatin1);
    if (whole.isWhole())
        return std::make_shared<const Page>(ppml::readPage(whole.get()));
    // The parser closes what is open where its text ends.
    const CParsedElement beginning(m_text.readWholeParts(page.start, whole.getEnd()), m_isLatin1);
    const auto part = std::make_shared<Page>(ppml::readPage(beginning.get()));
    if (part->marks.empty())
        throwError(errGeneral, "invalid PPML file");
    part->isDamaged = true;
    return part;
}

bool isWideText(std::string_view beginning) {
    const auto startsWith = [&](std::string_view bytes) { return beginning.starts_with(bytes); };
    // The first two are byte order marks, the others a "<" in little-endian units and the leading
    // zero byte of big-endian ones. The explicit lengths are necessary: a literal ends at its
    // first zero byte, so "<\0" would match any XML and "\0" any text at all.
    return startsWith("\xFE\xFF") || startsWith("\xFF\xFE") || startsWith({"<\0", 2}) || startsWith({"\0", 1});
}

// Handles units of two and of four bytes in either byte order. A byte order mark is converted like
// any other character, and bytes at the end that don't fill a unit are dropped.
void convertToUTF8(const shared_ptr<IInputStream>& wide, IOutputStream& narrow) {
    // The size is a multiple of 4, so no unit is split between two full blocks.
    std::vector<uint8_t> block(1 << 18);
    std::string text;
    size_t unitBytes = 0;
    bool isBigEndian = false;
    // Declared outside the loop, because the two halves can fall into different blocks.
    char32_t firstHalf = 0; // of a character that takes two units
    while (const uint32_t count = IInputStream::readFully(wide, block.data(), uint32_t(block.size()))) {
        if (!unitBytes) {
            // Decided once, from the first block. A "<" in four bytes is 00 00 00 3C or 3C 00 00
            // 00, so one of the pairs is zero, whereas "<?" in two-byte units, 3C 00 3F 00, has no
            // zero pair.
            const bool hasLongUnits = count >= 4 && (!(block[0] | block[1]) || !(block[2] | block[3]));
            unitBytes = hasLongUnits ? 4 : 2;
            isBigEndian = block[0] == 0 || block[0] == 0xFE;
        }
        text.clear();
        for (size_t at = 0; at + unitBytes <= count; at += unitBytes) {
            char32_t c = 0;
            for (size_t i = 0; i < unitBytes; ++i)
                c = c << 8 | block[isBigEndian ? at + i : at + unitBytes - 1 - i];
            if (unitBytes == 2 && (c & 0xFC00) == 0xD800) {
                firstHalf = c;
                continue;
            }
            // The exchange also clears the half, so that it can't join a later character. For D83D
            // and DE00 the sum is 0x10000 + (0x3D << 10 | 0x200) = 0x1F600.
            if (const char32_t half = std::exchange(firstHalf, 0); half && (c & 0xFC00) == 0xDC00)
                c = 0x10000 + ((half & 0x3FF) << 10 | (c & 0x3FF));
            char bytes[4];
            DizUtfOutput<char> output{bytes, sizeof bytes};
            // A second half that stands alone is no scalar value and becomes the replacement
            // character U+FFFD.
            dizPutUtf8(dizIsScalarValue(c) ? c : 0xFFFD, output);
            text.append(bytes, output.position);
        }
        narrow.completeWriteOrThrow(text.data(), int32_t(text.size()));
    }
}

} // namespace DrunVexa::ppml
