/*
 * Turns a PDF dictionary and what it refers to into nested tvav1:Field elements.
 * serializeDictionary sets the skip rows and the field count, then serializeEntries filters the
 * entries, adapts the destinations of links and hands each value to serializeField. There a page
 * becomes a number, an annotation a name and a file a package part, and a reference back to an
 * enclosing object is dropped; serializeValue writes the rest by type and recurses for nested
 * values. Annotation names and part URIs outlast a single dictionary, so that later ones refer to
 * the same names and parts.
 */
#include "drunvexa/xpsout/serializemetadata.h"

#include "drunvexa/annotation.h"
#include "drunvexa/pdfdoc/annotations/annotationvalues.h"
#include "drunvexa/stringconversion.h"
#include "drunvexa/xpsout/resources.h"

#include "common/support/base64.h"
#include "common/support/numberformat.h"
#include "common/xpspackage/xpsnames.h"
#include "controller/edlerror.h"
#include "controller/text/textencoding.h"
#include "dom/domclassid.h"
#include "dom/resources/domresources.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// An object that several others name is written out for each, so a small file could make a part without end.
constexpr int32_t deepestLevel = 256;
// serializeDictionary starts the count again, so this limits each dictionary and not the whole
// document.
constexpr uint32_t mostFields = 4'000'000;
// This counts bytes of UTF-8: 64 letters of two bytes still fit, 65 don't.
constexpr size_t longestAttributeText = 128;

[[noreturn]] void fail() { throwError(errGeneral, "Failed to serialize Metadata dictionary"); }

// Text that can't be decoded as UTF-8 also gives false, and serializeText then writes it in
// Base64.
bool isAttributeSafe(const CEDLString& text) {
    CEDLU32String characters;
    return dizUtf8ToUtf32(text, characters) && characters.find_first_of(U"&<>'\"") == characters.npos &&
           std::ranges::all_of(characters, isXmlChar);
}

// A package with a content type that is none is invalid, though MuPDF 1.21 and libgxps 0.3 don't mind. One of the
// package's own would make readers take an attached file for a part of the document.
bool isForeignContentType(std::string_view type) {
    const size_t slash = type.find('/');
    // The test for ASCII has to come first, because std::isalnum is undefined for negative values
    // of char. Neither a slash nor a semicolon is a token character, so "a/b/c" and "text/plain;
    // charset=utf-8" are both refused.
    const auto isTokenCharacter = [](char character) {
        return uint8_t(character) < 0x80 &&
               (std::isalnum(character) || std::string_view("!#$&-^_.+").find(character) != std::string_view::npos);
    };
    return slash != type.npos && slash > 0 && slash + 1 < type.size() &&
           std::ranges::all_of(type.substr(0, slash), isTokenCharacter) &&
           std::ranges::all_of(type.substr(slash + 1), isTokenCharacter) &&
           !type.starts_with("application/vnd.ms-package") &&
           !type.starts_with("application/vnd.openxmlformats-package");
}

bool isNumber(ePDFObjectType type) { return type == ePDFInteger || type == ePDFReal; }

// Reals have six decimals. Numbers that these would spoil, such as the scale of a plan, get more.
CEDLString spellNumber(const IPDFObject& number) {
    double value = 0;
    number.getDouble(value);
    // A double holds every 32-bit integer exactly, so nothing is lost on the way.
    if (number.getType() == ePDFInteger)
        return std::to_string(int32_t(value));
    CEDLString text;
    dizDoubleToFixedString(value, 6, text);
    constexpr double largestError = 0.00001;
    // The error is measured against the value itself. 0.0000012345 would become 0.000001, which is
    // off by about 19 percent, so it gets 15 decimals; 0.5 is exact and keeps six. From 1 upwards
    // six decimals are off by 0.0000005 at most, well within the limit. Zero never exceeds it,
    // since both sides are 0.
    if (std::abs(value) < 1 && std::abs(std::strtod(text.c_str(), nullptr) - value) > largestError * std::abs(value))
        dizDoubleToFixedString(value, 15, text);
    return text;
}

void writeBase64(CXMLWriter& xml, std::string_view bytes) {
    // The first call has no buffer and only tells the length; the second one fills the text.
    CEDLString text(dizBase64Encode(bytes.data(), uint32_t(bytes.size()), nullptr, 0), ' ');
    dizBase64Encode(bytes.data(), uint32_t(bytes.size()), text.data(), uint32_t(text.size()));
    xml.text(text);
}

// The samples under a WAV header; null for what is no sound that a WAV file can hold.
shared_ptr<IInputStream> makeWavFile(const CPDFDocumentStorage& storage, IPDFStream& sound) {
    std::optional<IDOMAudioFile::Data> data =
        readSoundStream(sound, [&](const shared_ptr<IPDFObject>& any) { return storage.resolve(any); });
    // An entry CO means that the samples are compressed in a way of their own, which a plain WAV
    // header wouldn't describe. With null, writeAsPart returns no URI, and the sound stays in the
    // markup as a Base64 stream.
    if (!data || data->encoding == IDOMAudioFile::eEncodingNone || data->sampleRate == 0 || sound.get("CO") ||
        (data->bitsPerSample != 8 && data->bitsPerSample != 16 && data->bitsPerSample != 32))
        return nullptr;
    const auto file = createInstance<IDOMAudioFile>(storage.getFactory(), classid::CDOMAudioFile, &*data);
    if (!file)
        throwError(errGeneral, "Could not make audio resource");
    return file->getStream();
}

} // namespace

CEDLString getPDFNameText(const CEDLString& name) {
    return U16StringToU8String(EncodedStringToU16String(name, eEncodingPDFText));
}

CMetadataSerializer::CMetadataSerializer(CXMLWriter& xml, const shared_ptr<CPDFDocumentStorage>& storage,
                                         std::vector<CPageMatrices> pageMatrices, CXPSResources& resources)
    : m_xml(xml), m_storage(storage), m_pageMatrices(std::move(pageMatrices)), m_resources(resources) {
    // Numbers count from 1 in the order of the page list, and placeDestination takes 1 off to find
    // a page's matrices. The matrices must therefore come in the same order. A page that is listed
    // twice keeps its first number.
    for (int32_t number = 0; const CPDFReference& page : storage->getPageList())
        m_pageNumbers.emplace(page, ++number);
}

// ----- what a value is

CEDLString CMetadataSerializer::getName(const IPDFDictionary& dictionary, const char* key) const {
    const auto name = m_storage->get<IPDFName>(dictionary, key);
    return name ? name->getValue() : CEDLString();
}

bool CMetadataSerializer::isAnnotation(const Object& value) const {
    const auto dictionary = dynamicCast<IPDFDictionary>(m_storage->resolve(value));
    if (!dictionary)
        return false;
    // Annotations may lack a Type, and then a known Subtype decides. If there is a Type, it alone
    // counts, so an XObject isn't taken for an annotation whatever its Subtype.
    const CEDLString type = getName(*dictionary, "Type");
    return type.empty() ? annotationTypeFromSubtype(getName(*dictionary, "Subtype")) != IAnnotation::eOther
                        : type == "Annot";
}

bool CMetadataSerializer::isSkipped(std::string_view key, const Object& value, int32_t level) const {
    // The first row that fits both key and level decides, and later rows for them aren't looked
    // at. With keepAnnotations, the entry is left out only if its value is no annotation.
    for (const CSkipRow& row : m_skipRows)
        if (row.key == key && (row.level == level || row.level == CSkipRow::everyLevel))
            return !row.keepAnnotations || !isAnnotation(value);
    return false;
}

const CEDLString& CMetadataSerializer::getAnnotationName(const CPDFReference& annotation) {
    // The entry is made empty and filled below on the first call only. A map doesn't move its
    // entries, so the returned reference stays valid while more names are added.
    const auto [entry, isNew] = m_annotationNames.try_emplace(annotation);
    CEDLString& name = entry->second;
    if (!isNew)
        return name;
    if (const auto dictionary = dynamicCast<IPDFDictionary>(m_storage->lookupReference(annotation)))
        name = readText(m_storage->get(*dictionary, "NM"));
    // The first annotation to ask for a name keeps its NM, so the order of calls matters. A later
    // one with the same NM and object number 12 becomes "Annot-12-0".
    if (name.empty() || m_usedNames.contains(name))
        name = "Annot-" + std::to_string(annotation.objectNumber) + "-" + std::to_string(annotation.generation);
    // Another annotation may already have the made-up name as its NM. Hyphens are then added until
    // the name is free, as in "Annot-12-0-".
    while (!m_usedNames.insert(name).second)
        name += "-";
    m_namedAnnotations.push_back(annotation);
    return name;
}

// The document's named destinations don't come along, so a link gets the one that it names.
CMetadataSerializer::Object CMetadataSerializer::resolveDestination(std::string_view key, const Object& value) const {
    // Only Dest and D can hold a destination. serializeEntries calls this just for links and GoTo
    // actions; a D that leads into another file must keep its page number, which counts the pages
    // of that file.
    if (key != "Dest" && key != "D")
        return value;
    Object found = m_storage->lookupDestination(m_storage->resolve(value));
    // A named destination may be a dictionary that holds the actual array under D.
    if (const auto holder = dynamicCast<IPDFDictionary>(m_storage->resolve(found)))
        found = holder->get("D");
    // What the lookup found is in the coordinates of the storage, and an explicit destination is
    // in those of the source page. The wrong matrix would shift the view.
    return found ? placeDestination(namePage(found), &CPageMatrices::fromStorage)
                 : placeDestination(namePage(value), &CPageMatrices::fromSource);
}

// Some writers give the page's number, which counts from 0 there and from 1 in the markup.
CMetadataSerializer::Object CMetadataSerializer::namePage(const Object& value) const {
    const auto destination = dynamicCast<IPDFArray>(m_storage->resolve(value));
    const Object page = destination && destination->getLength() ? destination->get(0) : nullptr;
    const std::vector<CPDFReference>& pages = m_storage->getPageList();
    int32_t index;
    // A value is changed only if it starts with a number within the page list; the rest comes back
    // as given.
    if (!page || !page->getInt(index) || index < 0 || size_t(index) >= pages.size())
        return value;
    // The array belongs to the document, so a copy is changed. [4 /Fit] gets a reference to the
    // fifth page, which serializeField later writes as 5.
    const auto named = dynamicCast<IPDFArray>(destination->clone());
    named->set(0, IPDFReference::create(pages[size_t(index)]));
    return named;
}

// A destination tells which part of its page to show. The page has been cropped and turned since.
CMetadataSerializer::Object CMetadataSerializer::placeDestination(const Object& value,
                                                                  Matrix CPageMatrices::*from) const {
    const auto destination = dynamicCast<IPDFArray>(m_storage->resolve(value));
    const uint32_t length = destination ? destination->getLength() : 0;
    const auto page = length > 2 ? dynamicCast<IPDFReference>(destination->get(0)) : nullptr;
    const auto kind = page ? dynamicCast<IPDFName>(m_storage->resolve(destination->get(1))) : nullptr;
    const auto number = kind ? m_pageNumbers.find(page->getValue()) : m_pageNumbers.end();
    // The value stays as it is if it has no coordinates, as in [page /Fit], or if its page isn't
    // one of the storage's.
    if (number == m_pageNumbers.end())
        return value;
    const Matrix& matrix = m_pageMatrices.at(size_t(number->second - 1)).*from;
    // After a quarter turn, a is about 0 and b is not: the old x decides the new y, and the old y
    // the new x.
    const bool swapsAxes = std::abs(matrix.a) < std::abs(matrix.b);

    // The changes go into a new array, since the document's own may be used elsewhere.
    const shared_ptr<IPDFArray> placed = IPDFArray::create(0);
    for (uint32_t i = 0; i < length; ++i)
        placed->append(destination->get(i));
    // A coordinate that isn't given stays as the reader has it.
    const auto read = [&](uint32_t index) {
        return readNumber(index < length ? destination->get(index) : nullptr,
                          [this](const Object& any) { return m_storage->resolve(any); });
    };
    // An index past the end is ignored, so the array never grows. A coordinate that wasn't given
    // is written as null.
    const auto write = [&](uint32_t index, bool isGiven, double coordinate) {
        if (index < length)
            placed->set(index, isGiven ? Object(IPDFReal::create(coordinate)) : IPDFNull::create());
    };
    CEDLString view = kind->getValue();
    if (view == "XYZ") {
        const std::optional<double> x = read(2), y = read(3);
        const Point corner = matrix.map({x.value_or(0), y.value_or(0)});
        // On a turned page the new x comes from the old y. With null for x and 700 for y, the
        // first slot therefore gets a number and the second one null. The zoom after them is
        // copied unchanged.
        write(2, bool(swapsAxes ? y : x), corner.x);
        write(3, bool(swapsAxes ? x : y), corner.y);
    } else if (view == "FitR") {
        const Point from = matrix.map({read(2).value_or(0), read(3).value_or(0)});
        const Point to = matrix.map({read(4).value_or(0), read(5).value_or(0)});
        // Turning may exchange the corners, but FitR wants left, bottom, right and top, so they
        // are sorted again. A missing side counts as 0.
        write(2, true, std::min(from.x, to.x));
        write(3, true, std::min(from.y, to.y));
        write(4, true, std::max(from.x, to.x));
        write(5, true, std::max(from.y, to.y));
    } else if (view.ends_with('H') || view.ends_with('V')) { // the top of the view, or its left side
        // A quarter turn makes the top a side: FitH becomes FitV and FitBH becomes FitBV. Only the
        // last letter changes.
        const bool isTop = view.ends_with('H') != swapsAxes;
        const std::optional<double> side = read(2);
        // The single number serves as both coordinates. In a matrix of quarter turns the one that
        // doesn't matter is multiplied by 0, and only the axis that isTop selects is used.
        const Point point = matrix.map({side.value_or(0), side.value_or(0)});
        view.back() = isTop ? 'H' : 'V';
        placed->set(1, IPDFName::create(m_storage->getFactory(), view));
        write(2, bool(side), isTop ? point.y : point.x);
    }
    return placed;
}

CEDLString CMetadataSerializer::getFileName(const IPDFDictionary& specification) const {
    return readFileName(specification, [this](const Object& any) { return m_storage->resolve(any); });
}

// Returns an empty text for what stays in the markup.
CEDLString CMetadataSerializer::writeAsPart(std::string_view key, const shared_ptr<IPDFDictionary>& value) {
    // A sound that can't become a WAV file returns here with an empty text and isn't tried as a
    // file specification.
    if (const auto sound = dynamicCast<IPDFStream>(value); sound && key == "Sound") {
        const shared_ptr<IInputStream> file = makeWavFile(*m_storage, *sound);
        return file ? m_resources.addFile(file, "audio/x-wav", "sound.wav") : CEDLString();
    }
    const auto files = m_storage->get<IPDFDictionary>(*value, "EF");
    const auto stream = files ? m_storage->get<IPDFStream>(*files, "F") : nullptr;
    if (!stream)
        return {};
    const CEDLString type = getName(*stream, "Subtype");
    // The type comes from the PDF and may be missing or unusable; the part then gets the general
    // binary type.
    return m_resources.addFile(stream->getInputStream(), isForeignContentType(type) ? type : "application/octet-stream",
                               getFileName(*value));
}

// ----- fields

void CMetadataSerializer::startField(std::string_view name, const char* type) {
    // The element is left open: the caller adds its value, then nested fields if there are any,
    // and ends it. Attributes must come before the nested fields. Calls from outside this class
    // count towards the limit as well.
    if (++m_fieldCount > mostFields)
        fail();
    m_xml.startElement("tvav1:Field");
    m_xml.attribute("name", name);
    m_xml.attribute("type", type);
}

void CMetadataSerializer::writeField(std::string_view name, std::span<const double> numbers) {
    startField(name, "numarray");
    m_xml.numbersAttribute("value", numbers);
    m_xml.endElement();
}

void CMetadataSerializer::serializeText(std::string_view name, const CEDLString& text, const CEDLString& type) {
    // Text that is too long or not fit for an attribute goes into the element as Base64, and its
    // type says so: "string" becomes "b64string" and "name" becomes "b64name".
    if (text.size() <= longestAttributeText && isAttributeSafe(text)) {
        startField(name, type.c_str());
        m_xml.attribute("value", text);
    } else {
        startField(name, ("b64" + type).c_str());
        writeBase64(m_xml, text);
    }
    m_xml.endElement();
}

void CMetadataSerializer::serializeArray(std::string_view name, const IPDFArray& array, int32_t level) {
    CEDLString numbers;
    uint32_t count = 0;
    // The loop stops at the first entry that is no number. Only if it reaches the end is the list
    // used, so [0 12 300] gives "0,12,300" in one field. An empty array counts as numeric too and
    // gets an empty value.
    for (; count < array.getLength() && isNumber(array.getType(count)); ++count)
        numbers += (count ? "," : "") + spellNumber(*array.get(count));
    if (count == array.getLength()) {
        startField(name, "numarray");
        m_xml.attribute("value", numbers);
        return m_xml.endElement();
    }
    startField(name, "array");
    // serializeField may write nothing for an entry. The others keep the number of their place, so
    // ArrayEntry2 can follow ArrayEntry0.
    for (uint32_t i = 0; i < array.getLength(); ++i)
        serializeField("ArrayEntry" + std::to_string(i), array.get(i), level + 1);
    m_xml.endElement();
}

void CMetadataSerializer::serializeStream(std::string_view name, IPDFStream& stream, int32_t level) {
    startField(name, "b64stream");
    const shared_ptr<IInputStream> data = stream.getInputStream();
    if (!data || !data->tryOpen())
        fail();
    // A multiple of three, so that the pieces join.
    char piece[3072];
    // Each piece but the last must be full, which is why readFully is used: a short one in between
    // would put padding into the middle of the Base64 text.
    while (const uint32_t count = IInputStream::readFully(data, piece, sizeof piece))
        writeBase64(m_xml, {piece, count});
    data->close();
    // The entries of the stream's own dictionary follow its data as nested fields.
    serializeEntries(stream, level + 1);
    m_xml.endElement();
}

// The part tells the type and the content of a file, and its file specification the rest.
void CMetadataSerializer::serializePartUri(std::string_view name, const CEDLString& uri,
                                           const IPDFDictionary& specification, int32_t level) {
    startField(name, "uri");
    m_xml.attribute("value", xpsPartUriPrefix + uri);
    // A sound has no EF and gets just the URI. For a file, the name, two entries of the
    // specification and Params are kept; EF itself isn't written, as the part holds its content.
    const auto files = m_storage->get<IPDFDictionary>(specification, "EF");
    if (const auto stream = files ? m_storage->get<IPDFStream>(*files, "F") : nullptr) {
        writeField("UF", IPDFString::createTextString(getFileName(specification)));
        for (const char* key : {"Desc", "AFRelationship"})
            if (const Object detail = specification.get(key))
                serializeField(key, detail, level + 1);
        if (const Object parameters = stream->get("Params"))
            serializeField("Params", parameters, level + 1);
    }
    m_xml.endElement();
}

// The value must be resolved and not null, which serializeField ensures. The cases that return
// call a method that ends its own element; those that break share the endElement below.
void CMetadataSerializer::serializeValue(std::string_view name, const Object& value, int32_t level) {
    switch (value->getType()) {
    case ePDFInteger:
    case ePDFReal:
        startField(name, value->getType() == ePDFInteger ? "integer" : "real");
        m_xml.attribute("value", spellNumber(*value));
        break;
    case ePDFBoolean:
        startField(name, "boolean");
        m_xml.attribute("value", static_cast<IPDFBoolean&>(*value).getValue() ? "true" : "false");
        break;
    case ePDFString:
        return serializeText(name, readText(value), "string");
    case ePDFName:
        return serializeText(name, getPDFNameText(static_cast<IPDFName&>(*value).getValue()), "name");
    case ePDFArray:
        return serializeArray(name, static_cast<IPDFArray&>(*value), level);
    case ePDFStream:
        return serializeStream(name, static_cast<IPDFStream&>(*value), level);
    case ePDFDictionary:
        startField(name, "dictionary");
        serializeEntries(static_cast<IPDFDictionary&>(*value), level + 1);
        break;
    default:
        startField(name, "null");
        m_xml.attribute("value", "null");
    }
    m_xml.endElement();
}

void CMetadataSerializer::serializeField(std::string_view name, const Object& given, int32_t level) {
    // This bounds the recursion, which a deeply nested file could otherwise drive until the stack
    // is used up.
    if (level > deepestLevel)
        fail();
    const auto indirect = dynamicCast<IPDFReference>(given);
    const CPDFReference reference = indirect ? indirect->getValue() : CPDFReference();
    // Pages are looked for before the object is resolved, so that a reference to one never pulls
    // in its contents. A direct value has only a default reference, hence the test of indirect.
    if (const auto page = m_pageNumbers.find(reference); indirect && page != m_pageNumbers.end())
        return serializeValue(name, IPDFInteger::create(page->second), level);
    const Object value = m_storage->resolve(given);
    // An object that lies within itself ends here. If a field lists a child whose Parent is that
    // field, the child is written without its Parent.
    if (!value || m_path.contains(reference))
        return;
    // A direct annotation has no reference by which to name it, so it is written out in full.
    if (indirect && isAnnotation(value))
        return serializeText(name, getAnnotationName(reference), "string");

    CEDLString partUri;
    const auto dictionary = dynamicCast<IPDFDictionary>(value);
    if (dictionary) {
        // A template that gets here has no page number to stand for it, and writing it out would
        // bring its whole content along.
        if (name == "P" && getName(*dictionary, "Type") == "Template")
            return;
        // A file or sound that several objects refer to becomes one part, and later references
        // reuse its URI. Direct objects can't be recognized again and aren't remembered.
        const auto known = m_embeddedPartUris.find(reference);
        partUri = known != m_embeddedPartUris.end() ? known->second : writeAsPart(name, dictionary);
        if (indirect && !partUri.empty())
            m_embeddedPartUris[reference] = partUri;
    }
    // The object counts as enclosing only while its contents are written. Once erased below, it
    // may appear again beside this field, and it is then written again.
    if (indirect)
        m_path.insert(reference);
    if (partUri.empty())
        serializeValue(name, value, level);
    else
        serializePartUri(name, partUri, *dictionary, level);
    m_path.erase(reference);
}

void CMetadataSerializer::serializeEntries(const IPDFDictionary& dictionary, int32_t level) {
    const CEDLString type = getName(dictionary, "Type");
    // Streams give their data decoded, and a text can't hold the bytes of a checksum.
    const auto isLeftOut = [&](std::string_view key) {
        return key == "CheckSum" || (type == "Font" && key == "ToUnicode") ||
               (type == "FontDescriptor" && (key.starts_with("FontFile") || key == "CharSet")) ||
               (dictionary.getType() == ePDFStream && (key == "Length" || key == "Filter" || key == "DecodeParms"));
    };
    // Other actions name destinations of other files.
    const bool leadsWithin = getName(dictionary, "S") == "GoTo" || getName(dictionary, "Subtype") == "Link";
    for (uint32_t i = 0; i < dictionary.getLength(); ++i) {
        const shared_ptr<IPDFName> key = dictionary.getKeyAt(i);
        const Object value = key ? dictionary.getValueAt(i) : nullptr;
        // Keys are compared as they stand in the PDF; only the name that is written is converted
        // to UTF-8.
        if (key && !isLeftOut(key->getValue()) && !isSkipped(key->getValue(), value, level))
            serializeField(getPDFNameText(key->getValue()),
                           leadsWithin ? resolveDestination(key->getValue(), value) : value, level);
    }
}

void CMetadataSerializer::serializeDictionary(const Object& object, SkipRows skipRows) {
    const auto dictionary = dynamicCast<IPDFDictionary>(m_storage->resolve(object));
    if (!dictionary)
        fail();
    // The rows are only a view of the caller's data, so they must exist until this returns. They
    // are cleared at the end, so that fields written afterwards through writeField don't use them.
    m_skipRows = skipRows;
    m_fieldCount = 0;
    // No element is started here, and the dictionary's own entries have level 0, to which the skip
    // rows refer.
    serializeEntries(*dictionary, 0);
    m_skipRows = {};
}

} // namespace DrunVexa
