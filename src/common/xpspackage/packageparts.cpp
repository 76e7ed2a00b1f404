/*
 * Normalizes and compares part names, sorts content types into kinds, and reads the XML of content
 * types, relationships and lists of documents or pages into records. Each reader gives its parser
 * a static table of element functions. These hold no state: they get the reader back through the
 * parser's context and add to its members. Pieces have to pass through parsePiece in order, up to
 * the one marked as last, and references can be taken out between them. Names go through the same
 * decoding and lower-casing when they are stored as when they are looked up.
 */
#include "common/xpspackage/packageparts.h"

#include "common/xpspackage/xpsnames.h"

#include "common/support/uri.h"
#include "common/support/xmlattributes.h"
#include "controller/edlerror.h"
#include "controller/streams/edlstream.h"
#include "controller/text/numbertext.h"

#include <cctype>
#include <charconv>
#include <cstring>

namespace DIZ {

namespace {

// The byte that "%XX" at the start of the text stands for, or -1.
int percentEncodedByte(std::string_view text) {
    uint8_t byte = 0;
    // Both digits must be read for the end pointer to match, so "%4G" and a cut-off "%4" give -1,
    // while "%41" gives 65. Two hexadecimal digits can't overflow the byte.
    const bool encoded = text.size() >= 3 && text[0] == '%' &&
                         std::from_chars(text.data() + 1, text.data() + 3, byte, 16).ptr == text.data() + 3;
    return encoded ? byte : -1;
}

CEDLString encodeForUri(std::string_view text) {
    CEDLString encoded;
    for (size_t i = 0; i < text.size(); ++i) {
        const auto byte = uint8_t(text[i]);
        // A "%" that begins a valid escape stays, so text that is already encoded doesn't change:
        // "%20" stays, but "5% a" becomes "5%25%20a". "#" and "?" stay too, since they separate
        // the fragment and the query. The test against the blank also keeps a zero byte from
        // strchr, which would find it at the end of the list.
        const bool allowed = byte > ' ' && byte < 0x7f && !std::strchr("\"<>[\\]^`{|}", byte) &&
                             (byte != '%' || percentEncodedByte(text.substr(i)) >= 0);
        char escape[4];
        if (allowed)
            encoded += char(byte);
        else
            encoded.append(escape, size_t(dizSnprintf(escape, sizeof escape, "%%%02X", byte)));
    }
    return encoded;
}

int32_t acceptElement(DizXMLParser&, DizName, DizName, const DizXMLAttributes&) { return 0; }

// This ends the reading of the attributes, so a caller must take its own from the reader before.
CEDLString readContentType(CAttributeReader& attributes) {
    CEDLString contentType = attributes.requiredText(xpsNames().ContentType);
    stringToLower(contentType); // Media types are the same in capital letters.
    attributes.finish();
    return contentType;
}

CNameSpaceTbl tableOf(DizName namespaceUri, std::vector<DizElmFunc> elements) {
    CNameSpaceTbl table;
    // registerElements gets only a pointer, so an empty element has to mark the end of the array.
    elements.emplace_back();
    table.registerElements(namespaceUri, elements.data());
    return table;
}

} // namespace

// ---- Names and types

CEDLString xpsRelsPartName(std::string_view partName) {
    // Without a slash, rfind gives npos, and adding 1 wraps it to 0: "b" becomes "_rels/b.rels".
    return CEDLString(partName).insert(partName.rfind('/') + 1, "_rels/") + ".rels";
}

CEDLString xpsResolvePartName(const CEDLString& basePartName, std::string_view reference) {
    CEDLString name = encodeForUri(reference);
    // The reference is taken relative to the folder of the base: "../Fonts/a.odttf" in
    // "/Documents/1/a.fdoc" gives "/Documents/Fonts/a.odttf".
    const CUri uri(name, CUri(basePartName));
    // The base is a part name without a scheme, so a scheme can only come from the reference. That
    // is returned without the encoding made above.
    if (CEDLString scheme; uri.getScheme(scheme))
        return CEDLString(reference);
    uri.getPath(name);
    return name.starts_with('/') ? name : "/" + name;
}

CEDLString xpsDecodePercents(std::string_view text) {
    const size_t start = std::min(text.find('%'), text.size());
    CEDLString decoded(text.substr(0, start));
    text.remove_prefix(start);
    while (!text.empty()) {
        const int byte = percentEncodedByte(text);
        // A "%" that begins no valid escape is copied as it is. Decoding goes over the text once,
        // so "%2541" becomes "%41" and not "A".
        decoded += byte < 0 ? text[0] : char(byte);
        text.remove_prefix(byte < 0 ? 1 : 3);
    }
    return decoded;
}

CEDLString xpsPartKey(std::string_view partName) {
    // Capitals are lowered after decoding, so that encoded ones are lowered too: "Pages/%41.FPAGE"
    // gives "/pages/a.fpage".
    CEDLString key = (partName.starts_with('/') ? "" : "/") + xpsDecodePercents(partName);
    stringToLower(key);
    return key;
}

bool xpsPartKeyPrecedes(std::string_view partName, std::string_view other) {
    for (std::string_view* name : {&partName, &other})
        if (name->starts_with('/'))
            name->remove_prefix(1);
    // Takes one byte of the key off the name, decoded and in lower case. The end gives -1, which
    // is less than any byte, so a name sorts before its own extensions.
    const auto takeByte = [](std::string_view& name) {
        if (name.empty())
            return -1;
        const int encoded = percentEncodedByte(name);
        const int byte = std::tolower(encoded < 0 ? uint8_t(name[0]) : encoded);
        name.remove_prefix(encoded < 0 ? 1 : 3);
        return byte;
    };
    for (;;) {
        const int first = takeByte(partName), second = takeByte(other);
        // Equal names reach -1 together and give false, as sorting requires of equal elements. For
        // "/a%31" and "A2" the first difference is "1" against "2", so the result is true.
        if (first != second || first < 0)
            return first < second;
    }
}

eXPSPartType xpsPartTypeOf(std::string_view contentType) {
    using namespace xpscontenttype;
    static constexpr std::pair<std::string_view, eXPSPartType> types[] = {
        {"", ePartUntyped},
        {relationships, ePartRelationships},
        {fixedDocumentSequence, ePartFixedDocumentSequence},
        {fixedDocument, ePartFixedDocument},
        {fixedPage, ePartFixedPage},
        {printTicket, ePartPrintTicket},
        {font, ePartFont},
        {obfuscatedFont, ePartFont},
        {colorProfile, ePartColorProfile},
        {resourceDictionary, ePartResourceDictionary},
        {documentStructure, ePartDocumentStructure},
        {coreProperties, ePartCoreProperties},
    };
    // The comparison is exact and counts on lower case, which readContentType provides.
    for (const auto& [text, type] : types)
        if (text == contentType)
            return type;
    return contentType.starts_with("image/") ? ePartImage : ePartOther;
}

std::string_view xpsFindResourceType(const shared_ptr<IInputStream>& stream, std::string_view stated) {
    using namespace std::literals;
    // Signatures with zero bytes need the sv suffix, since a plain literal would end at the first
    // zero when it becomes a view.
    static constexpr std::pair<std::string_view, std::string_view> signatures[] = {
        {"\xff\xd8\xff", xpscontenttype::jpeg}, {"\x89PNG", xpscontenttype::png},
        {"II*\0"sv, xpscontenttype::tiff},      {"MM\0*"sv, xpscontenttype::tiff},
        {"II\xbc", xpscontenttype::hdPhoto},    {"\0\1\0\0"sv, xpscontenttype::font},
        {"OTTO", xpscontenttype::font},         {"true", xpscontenttype::font},
        {"ttcf", xpscontenttype::font},
    };
    // An ICC profile has the mark "acsp" at offset 36, so 40 bytes end just behind it. A shorter
    // part gives a shorter view, and one that can't be opened keeps its stated type. The result
    // may be a view of `stated`, which must outlive it.
    char start[40] = {};
    if (!stream->tryOpen())
        return stated;
    const std::string_view bytes(start, IInputStream::readFully(stream, start, sizeof start));
    stream->close();
    // A colour profile begins with its length, which can be anything.
    if (bytes.ends_with("acsp"))
        return xpscontenttype::colorProfile;
    for (const auto& [signature, type] : signatures)
        if (bytes.starts_with(signature))
            return type;
    return stated;
}

// ---- Parsing

CXPSPackageParser::CXPSPackageParser(const CEDLString& partName, const CNameSpaceTbl& elements)
    : m_partName(partName), m_parser(std::make_unique<DizXMLParser>()) {
    // The context must be stored as a CXPSPackageParser pointer, because readerOf casts it back to
    // just that type. It also ties the reader to its address. The table is kept by pointer, so the
    // tables are static.
    m_parser->m_context = this;
    m_parser->m_nameSpaceTbl = &elements;
}

CXPSPackageParser::~CXPSPackageParser() = default;

void CXPSPackageParser::parsePiece(const shared_ptr<IInputStream>& stream, bool last) {
    if (!stream || m_complete)
        throwError(errBadArguments);
    // If parsing throws, the parser is destroyed with this local, and a further piece then ends in
    // errPart. The counters still tell of the pieces that succeeded.
    std::unique_ptr<DizXMLParser> parser = std::move(m_parser); // gone after an error
    if (!parser)
        throwError(errPart, m_partName);
    parser->parse_document(stream, m_partName, last);
    ++m_pieceCount;
    // The parser counts over all pieces, so its count is assigned and not added.
    m_byteCount = parser->getByteCount();
    m_complete = last;
    if (!last)
        m_parser = std::move(parser);
}

// ---- Content types

CXPSContentTypes::CXPSContentTypes() : CXPSPackageParser(xpsContentTypesPartName, elements()) {}

const CNameSpaceTbl& CXPSContentTypes::elements() {
    const auto startDefault = [](DizXMLParser& parser, DizName name, DizName ns, const DizXMLAttributes& list) {
        CAttributeReader attributes(name, ns, list);
        CEDLString extension = attributes.requiredText(xpsNames().Extension);
        // Lookups use a lower-case key. So "PNG" and "png" are one extension, and stating both
        // throws errDuplicateKey.
        stringToLower(extension);
        if (!readerOf<CXPSContentTypes>(parser).m_defaults.emplace(extension, readContentType(attributes)).second)
            throwError(errDuplicateKey, extension);
        return 0;
    };
    const auto startOverride = [](DizXMLParser& parser, DizName name, DizName ns, const DizXMLAttributes& list) {
        CAttributeReader attributes(name, ns, list);
        const CEDLString key = xpsPartKey(attributes.requiredText(xpsNames().PartName));
        auto& self = readerOf<CXPSContentTypes>(parser);
        // The set holds each distinct type once, however many parts have it. Its elements keep
        // their addresses when it grows, so the pointers in m_overrides stay valid.
        const CEDLString& type = *self.m_types.insert(readContentType(attributes)).first;
        if (!self.m_overrides.emplace(std::hash<CEDLString>()(key), &type).second)
            throwError(errDuplicateKey, key);
        return 0;
    };
    const XPSNames& names = xpsNames();
    static const CNameSpaceTbl table =
        tableOf(dizInternName(xpsnamespace::contentTypes),
                {{names.Types, acceptElement}, {names.Default, startDefault}, {names.Override, startOverride}});
    return table;
}

CEDLString CXPSContentTypes::findContentType(std::string_view partName) const {
    const CEDLString key = xpsPartKey(partName);
    // A type stated for the part itself goes before that of its extension. The key and its hash
    // must be made just as in startOverride.
    if (const auto own = m_overrides.find(std::hash<CEDLString>()(key)); own != m_overrides.end())
        return *own->second;
    const size_t dot = key.rfind('.');
    const auto byExtension = dot == key.npos ? m_defaults.end() : m_defaults.find(key.substr(dot + 1));
    return byExtension == m_defaults.end() ? CEDLString() : byExtension->second;
}

CEDLString CXPSContentTypes::getContentType(std::string_view partName) const {
    CEDLString contentType = findContentType(partName);
    if (contentType.empty())
        throwError(errContentType, partName);
    return contentType;
}

void CXPSContentTypes::assumeUsualTypes() {
    using namespace xpscontenttype;
    static constexpr std::pair<const char*, const char*> usual[] = {
        {"dict", resourceDictionary},
        {"fdoc", fixedDocument},
        {"fdseq", fixedDocumentSequence},
        {"fpage", fixedPage},
        {"icc", colorProfile},
        {"icm", colorProfile},
        {"jpeg", jpeg},
        {"jpg", jpeg},
        {"jxr", jpegXR},
        {"odttf", obfuscatedFont},
        {"otf", font},
        {"png", png},
        {"rels", relationships},
        {"struct", documentStructure},
        {"tif", tiff},
        {"tiff", tiff},
        {"ttc", font},
        {"ttf", font},
        {"wdp", hdPhoto},
    };
    // This insert leaves extensions alone that are already there, so stated types win. It must
    // come after parsing: a Default read later for one of these extensions would throw
    // errDuplicateKey.
    m_defaults.insert(std::begin(usual), std::end(usual));
}

// ---- Relationships

CXPSParsedRels::CXPSParsedRels(const CEDLString& sourceName)
    : CXPSPackageParser(xpsRelsPartName(sourceName), elements()), m_sourceName(sourceName) {}

const CNameSpaceTbl& CXPSParsedRels::elements() {
    const auto startRelationship = [](DizXMLParser& parser, DizName name, DizName ns, const DizXMLAttributes& list) {
        const XPSNames& names = xpsNames();
        CAttributeReader attributes(name, ns, list);
        CRel relationship;
        relationship.type = attributes.requiredText(names.Type);
        relationship.target = attributes.requiredText(names.Target);
        // The Id isn't stored, but a relationship without one is refused.
        attributes.requiredText(names.Id);
        const char* mode = attributes.text(names.TargetMode);
        attributes.finish();

        auto& self = readerOf<CXPSParsedRels>(parser);
        relationship.external = mode && std::string_view(mode) == "External";
        // Targets are relative to the source part, not to the ".rels" part that states them:
        // "../a.png" for "/Pages/1.fpage" gives "/a.png". Without a TargetMode, or with one other
        // than "External", a target counts as internal.
        if (!relationship.external)
            relationship.target = xpsResolvePartName(self.m_sourceName, relationship.target);
        self.m_relationships.push_back(std::move(relationship));
        return 0;
    };
    static const CNameSpaceTbl table =
        tableOf(dizInternName(xpsnamespace::relationships),
                {{xpsNames().Relationships, acceptElement}, {xpsNames().Relationship, startRelationship}});
    return table;
}

// ---- Documents and pages

CXPSParsedReferences::CXPSParsedReferences(const CEDLString& partName, Kind kind, bool openXps)
    : CXPSPackageParser(partName, elements(kind, openXps)), m_documentNamespace(xpsFlavour(openXps).documentNamespace) {
}

// The first Choice that asks for no foreign namespace, or else the Fallback, stands in the place of AlternateContent.
void CXPSParsedReferences::addAlternatives(CNameSpaceTbl& table) {
    // Alternatives can be nested, so each open AlternateContent has its own flag on a stack, which
    // endAlternatives removes again.
    const auto startAlternatives = [](DizXMLParser& parser, DizName, DizName, const DizXMLAttributes&) {
        readerOf<CXPSParsedReferences>(parser).m_alternativeChosen.push_back(false);
        return 0;
    };
    const auto endAlternatives = [](DizXMLParser& parser, DizName, DizName) {
        readerOf<CXPSParsedReferences>(parser).m_alternativeChosen.pop_back();
    };
    const auto startAlternative = [](DizXMLParser& parser, DizName name, DizName ns, const DizXMLAttributes& list) {
        const XPSNames& names = xpsNames();
        auto& self = readerOf<CXPSParsedReferences>(parser);
        // This refuses an alternative outside AlternateContent, and each one that follows the
        // chosen one.
        if (self.m_alternativeChosen.empty() || self.m_alternativeChosen.back())
            return -1;
        // A Fallback has no condition, so it is taken whenever no Choice before it was.
        if (name == names.Choice) {
            const char* prefixes = CAttributeReader(name, ns, list).requiredText(names.Requires);
            for (const DizName required : parser.getCompatibility().readPrefixes(prefixes))
                if (required != self.m_documentNamespace)
                    return -1;
        }
        self.m_alternativeChosen.back() = true;
        return 0;
    };
    const XPSNames& names = xpsNames();
    const DizElmFunc elements[] = {{names.AlternateContent, startAlternatives, endAlternatives},
                                   {names.Choice, startAlternative},
                                   {names.Fallback, startAlternative},
                                   {}};
    table.registerElements(dizInternName(xpsnamespace::markupCompatibility), elements);
}

CNameSpaceTbl CXPSParsedReferences::makeElements(Kind kind, bool openXps) {
    // The root element is registered for one flavour's namespace only, so a root of the other
    // flavour leaves m_isList false.
    const auto startList = [](DizXMLParser& parser, DizName, DizName, const DizXMLAttributes&) {
        readerOf<CXPSParsedReferences>(parser).m_isList = true;
        return 0;
    };
    const auto startReference = [](DizXMLParser& parser, DizName name, DizName ns, const DizXMLAttributes& list) {
        const XPSNames& names = xpsNames();
        CAttributeReader attributes(name, ns, list);
        const char* source = attributes.requiredText(names.Source);
        if (name == names.PageContent) {
            double hint = 0; // the page itself has the last word
            attributes.optional(names.Width, attr_double, hint);
            attributes.optional(names.Height, attr_double, hint);
        }
        attributes.finish();
        auto& self = readerOf<CXPSParsedReferences>(parser);
        // The link targets in the child elements are collected in m_open. The reference moves to
        // m_references only when its element ends, so takeReferences never returns one that is
        // half read, even between pieces.
        self.m_open = {xpsResolvePartName(self.m_partName, source), {}};
        return 0;
    };
    const auto endReference = [](DizXMLParser& parser, DizName, DizName) {
        auto& self = readerOf<CXPSParsedReferences>(parser);
        if (!self.m_open.name.empty())
            self.m_references.push_back(std::exchange(self.m_open, {}));
    };
    const auto startLinkTargets = [](DizXMLParser& parser, DizName name, DizName, const DizXMLAttributes&) {
        // The rule demands at least one LinkTarget, so an empty list is an error.
        static const DizChildRules rules{.group = {xpsNames().LinkTarget}, .count = DizChildRules::Count::oneOrMore};
        parser.pushChildValidation(name, rules);
        return 0;
    };
    const auto startLinkTarget = [](DizXMLParser& parser, DizName name, DizName ns, const DizXMLAttributes& list) {
        CAttributeReader attributes(name, ns, list);
        readerOf<CXPSParsedReferences>(parser).m_open.linkTargets.push_back(attributes.requiredText(xpsNames().Name));
        attributes.finish();
        return 0;
    };
    const XPSNames& names = xpsNames();
    const DizName ns = xpsFlavour(openXps).documentNamespace;
    CNameSpaceTbl table = kind == documents ? tableOf(ns, {{names.FixedDocumentSequence, startList},
                                                           {names.DocumentReference, startReference, endReference}})
                                            : tableOf(ns, {{names.FixedDocument, startList},
                                                           {names.PageContent, startReference, endReference},
                                                           {names.PageContent_LinkTargets, startLinkTargets},
                                                           {names.LinkTarget, startLinkTarget}});
    addAlternatives(table);
    return table;
}

const CNameSpaceTbl& CXPSParsedReferences::elements(Kind kind, bool openXps) {
    // All four tables are built at the first use and last until the program ends, as the parsers'
    // pointers need. The order of the rows must match Kind: pages is 1, so the OpenXPS pages are
    // at [1][1].
    static const CNameSpaceTbl tables[2][2] = {{makeElements(documents, false), makeElements(documents, true)},
                                               {makeElements(pages, false), makeElements(pages, true)}};
    return tables[kind][openXps];
}

} // namespace DIZ
