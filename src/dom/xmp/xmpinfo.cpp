// Keeps an XMP packet and the entries of the PDF information dictionary in step.
#include "dom/xmp/xmpimpl.h"

#include "controller/edlclassfactory.h"
#include "controller/edlerror.h"
#include "controller/values/edltime.h"
#include "controller/isession.h"
#include "controller/values/pvalue.h"
#include "controller/text/textencoding.h"
#include "dom/documents/dommetadata.h"

#include <algorithm>
#include <optional>

namespace DIZ {

namespace {

// A list of texts among the information entries tells in PValue::extra which container it came from.
enum eContainer : int32_t { eSimple = 0, eAlt, eBag, eSeq };
// Indexed by eContainer, so the order must follow the enumerators. The first entry is blank
// because eSimple has no container element.
constexpr CXMPName containerNames[] = {{}, rdfAlt, rdfBag, rdfSeq};

// Ties an information entry to an XMP property for both directions. Two rules may share a key, as
// ModifyDate and MetadataDate share ModDate.
struct CInfoRule {
    const char* key;
    CXMPName property;
    // Applies to a single text. A list brings its own container in PValue::extra, which yields to
    // this one only in strict mode.
    eContainer container = eSimple;
    // Makes syncFromInfo throw if the dictionary lacks the entry; syncToInfo ignores it.
    bool required = false;
    bool isDate = false;
};

constexpr CInfoRule title{"Title", {xmpns::dc, "title"}, eAlt};
constexpr CInfoRule author{"Author", {xmpns::dc, "creator"}, eSeq};
constexpr CInfoRule subject{"Subject", {xmpns::dc, "description"}, eAlt};
constexpr CInfoRule keywords{"Keywords", {xmpns::pdf, "Keywords"}};
constexpr CInfoRule producer{"Producer", {xmpns::pdf, "Producer"}, eSimple, true};
constexpr CInfoRule pdfXVersion{"GTS_PDFXVersion", {xmpns::pdf, "GTS_PDFXVersion"}};
constexpr CInfoRule trapped{"Trapped", {xmpns::pdf, "Trapped"}};
constexpr CInfoRule creator{"Creator", {xmpns::xmp, "CreatorTool"}, eSimple, true};
constexpr CInfoRule creationDate{"CreationDate", {xmpns::xmp, "CreateDate"}, eSimple, true, true};
constexpr CInfoRule modificationDate{"ModDate", {xmpns::xmp, "ModifyDate"}, eSimple, true, true};
constexpr CInfoRule metadataDate{"ModDate", {xmpns::xmp, "MetadataDate"}, eSimple, true, true};
constexpr CXMPName format{xmpns::dc, "format"};

// metadataDate is left out because its key is ModDate too, so in syncToInfo it would compete with
// modificationDate for the same entry.
constexpr CInfoRule sharedEntries[] = {title,   author,  subject,      keywords,        producer,
                                       trapped, creator, creationDate, modificationDate};

// A property counts as a list only if a container is its sole child. A structure gives eSimple
// just as plain text does, so callers tell those apart by looking at the children.
eContainer containerOf(const CXMPNode& property) {
    for (const eContainer kind : {eAlt, eBag, eSeq})
        if (property.children.size() == 1 && property.children[0].name.localName == containerNames[kind].localName)
            return kind;
    return eSimple;
}

// A value that has qualifiers lies in an rdf:value beside them.
const CXMPNode& withoutQualifiers(const CXMPNode& node) {
    // The result refers into the argument, which has to outlive it.
    const auto value = std::ranges::find(node.children, CXMPName{xmpns::rdf, "value"}, &CXMPNode::name);
    return value == node.children.end() ? node : *value;
}

bool isDefaultLanguage(const CXMPNode& item) {
    return std::ranges::any_of(item.attributes, [](const auto& attribute) {
        return attribute.name == xmlLanguage && attribute.value == "x-default";
    });
}

// Returns the texts in the container that the property has as its value. Of alternatives the default comes first, since
// who needs a single text takes that.
CEDLVector<CEDLWString> itemsOf(const CXMPNode& property) {
    // The property must have a child, so callers test containerOf first.
    CEDLVector<CEDLWString> items;
    bool hasDefault = containerOf(property) != eAlt;
    for (const CXMPNode& item : property.children[0].children) {
        if (item.name.localName != rdfItem.localName)
            continue;
        items.push_back(dizUtf8ToWideString(withoutQualifiers(item).value));
        if (!hasDefault && isDefaultLanguage(item)) {
            // The default was just pushed to the end. This moves it to the front and keeps the
            // order of the others: de, fr, x-default becomes x-default, de, fr.
            std::rotate(items.begin(), items.end() - 1, items.end());
            hasDefault = true;
        }
    }
    return items;
}

// Former: the property as the packet had it, or null. While its items are the same it stays, since only it knows their
// languages.
CXMPNode createList(const CXMPName& name, eContainer kind, const CEDLVector<CEDLWString>& items,
                    const CXMPNode* former) {
    // itemsOf puts the default first, so a list that toInfoValue made from this property compares
    // equal and the copy keeps languages such as de and fr. A single text is rebuilt every time.
    if (former && items.size() > 1 && containerOf(*former) == kind && itemsOf(*former) == items)
        return *former;
    CXMPNode property{name};
    CXMPNode& container = property.appendChild({containerNames[kind]});
    // Alternatives have to differ in their language, and those of the later ones aren't known.
    for (uint32_t i = 0; i < items.size(); ++i) {
        // Three alternatives get x-default, x-2 and x-3.
        const CEDLString language = kind == eAlt && i > 0 ? "x-" + std::to_string(i + 1) : "x-default";
        container.appendChild({rdfItem, dizWideToUtf8String(items[i]), {{xmlLanguage, language}}});
    }
    return property;
}

// Strict: the standards prescribe each property's container.
std::optional<CXMPNode> createProperty(const CInfoRule& rule, const PValue& value, bool strict,
                                       const CXMPNode* former) {
    switch (value.kind()) {
    case PValue::boolean:
        return CXMPNode{rule.property, value.getBool() ? "True" : "False"};
    case PValue::object: {
        const auto time = dynamicCast<IEDLTime>(value.getObject());
        if (!time)
            throwError(errUndefined);
        // The information dictionary tells midnight too, and PDF/A wants the two to agree.
        const CEDLString text = time->toISOString();
        // std::size counts the terminating zero, so the length compared is 10, that of a bare
        // date: 2000-01-01 becomes 2000-01-01T00:00:00Z, while a longer text stays as it is.
        return CXMPNode{rule.property, text.size() == std::size("2000-01-01") - 1 ? text + "T00:00:00Z" : text};
    }
    case PValue::text: {
        if (rule.container != eSimple)
            return createList(rule.property, rule.container, {value.getWideString()}, former);
        CEDLString text;
        if (!dizWideToUtf8(value.getWideString(), text))
            throwError(errInvalidUnicode);
        return CXMPNode{rule.property, text};
    }
    case PValue::textList: {
        // The number becomes an index into containerNames, so anything but 1 to 3 is turned away
        // here and yields no property.
        if (value.extra < eAlt || value.extra > eSeq)
            return {};
        // In strict mode a creator list marked eBag is written as rdf:Seq, otherwise as rdf:Bag.
        // Keywords prescribe no container and keep the list's own either way.
        const eContainer kind = strict && rule.container != eSimple ? rule.container : eContainer(value.extra);
        return createList(rule.property, kind, value.getTextList(), former);
    }
    default:
        return {};
    }
}

} // namespace

// The dictionary wins: a shared property whose entry is missing there vanishes from the packet
// too.
void CXmp::syncFromInfo(const shared_ptr<IDOMMetadata>& info) {
    if (!info)
        throwError(errBadArguments);
    // Gathered before the tree changes, since createProperty needs the former nodes in place and a
    // throw then leaves the packet as it was.
    std::vector<CXMPNode> properties;
    const auto take = [&](const CInfoRule& rule, bool required) {
        PValue value;
        if (!info->getValue(IDOMMetadata::ePDFInformation, rule.key, value)) {
            if (required)
                throwError(errUndefined);
        } else if (auto node = createProperty(rule, value, m_pdfAPart || m_pdfXPart, m_root.findNode(rule.property))) {
            properties.push_back(std::move(*node));
        }
    };
    for (const CInfoRule& rule : {title, author, subject})
        take(rule, rule.required);
    properties.push_back({format, "application/pdf"});
    for (const CInfoRule& rule : {keywords, producer})
        take(rule, rule.required);
    if (m_pdfXPart != 0 && m_pdfXPart != 4)
        take(pdfXVersion, false);
    // PDF/X part 4 makes this entry compulsory; otherwise it may be absent.
    take(trapped, m_pdfXPart == 4);
    for (const CInfoRule& rule : {creator, creationDate, modificationDate, metadataDate})
        take(rule, rule.required);

    // Goes by the rules rather than by what was gathered, so that properties without an entry are
    // cleared as well.
    for (const CInfoRule& rule : sharedEntries)
        getRdfNode().removeNodes(rule.property);
    // Reaches what sharedEntries lacks, such as dc:format and a PDF/X version that was taken.
    // Without this a second sync would duplicate them.
    for (const CXMPNode& property : properties)
        getRdfNode().removeNodes(property.name);
    getRdfNode().removeNodes(metadataDate.property);
    removeEmptyDescriptions();
    for (CXMPNode& property : properties)
        findOrCreateDescription().appendChild(std::move(property));
}

PValue CXmp::toInfoValue(const CEDLString& text, bool isDate) const {
    if (!isDate)
        return PValue(dizUtf8ToWideString(text));
    const auto time = createInstance<IEDLTime>(m_owner->getFactory(), IEDLTime::classID);
    // Text that is no ISO date gives an empty value, which syncToInfo skips.
    return time && time->fromISOString(text) ? PValue(shared_ptr<IEDLObject>(time)) : PValue();
}

PValue CXmp::toInfoValue(const CXMPNode& qualified, bool isDate) const {
    const CXMPNode& property = withoutQualifiers(qualified);
    if (property.children.empty())
        return toInfoValue(property.value, isDate);
    const eContainer kind = containerOf(property);
    // Children without a container mean a structure, which has no counterpart among the entries.
    if (kind == eSimple)
        return {};
    const CEDLVector<CEDLWString> items = itemsOf(property);
    if (items.empty())
        return {};
    // Outside PDF/A a lone item becomes plain text, so an rdf:Seq with one creator gives a simple
    // Author. For PDF/A it stays a list that remembers its container.
    if (items.size() == 1 && m_pdfAPart == 0)
        return toInfoValue(dizWideToUtf8String(items[0]), isDate);
    PValue list(items);
    list.extra = kind;
    return list;
}

// The same instant counts as newer.
bool CXmp::isNewerThan(const IDOMMetadata& info) {
    // Only MetadataDate is consulted. If either date is missing or unreadable the answer is false,
    // and the dictionary's entries take precedence.
    const CXMPNode* const date = m_root.findNode(metadataDate.property);
    PValue modified;
    if (!date || !info.getValue(IDOMMetadata::ePDFInformation, metadataDate.key, modified))
        return false;
    const auto packetTime = dynamicCast<IEDLTime>(toInfoValue(date->value, true).getObject());
    const auto infoTime = dynamicCast<IEDLTime>(modified.getObject());
    return packetTime && infoTime && packetTime->compare(*infoTime) >= 0;
}

void CXmp::syncToInfo(const shared_ptr<IDOMMetadata>& info) {
    if (!info)
        throwError(errBadArguments);
    // Has to be settled before the loop, which may overwrite ModDate, the entry this comparison
    // reads.
    const bool newer = isNewerThan(*info);
    for (const CInfoRule& rule : sharedEntries) {
        PValue value;
        const CXMPNode* const property = m_root.findNode(rule.property);
        const bool isKnown = info->getValue(IDOMMetadata::ePDFInformation, rule.key, value) &&
                             !(rule.isDate && value.kind() == PValue::text); // That was no date.
        // An older packet only fills gaps: a known Title stays, a missing Author is taken. A newer
        // one replaces both.
        if (!property || (!newer && isKnown))
            continue;
        value = toInfoValue(*property, rule.isDate);
        if (value.kind() != PValue::empty && !info->setValue(IDOMMetadata::ePDFInformation, rule.key, value))
            throwError(errUndefined);
    }
}

} // namespace DIZ
