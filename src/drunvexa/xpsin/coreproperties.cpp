// The core properties of a package: title, creator, dates and their like.
#include "drunvexa/xpsin/documentparts.h"
#include "drunvexa/xpsin/xpsprovider.h"

#include "controller/values/edltime.h"
#include "controller/values/pvalue.h"
#include "controller/text/textencoding.h"
#include "dom/documents/dommetadata.h"

namespace DIZ {

namespace {

// The state of one parse. It lives on the stack of readCoreProperties, and the element functions
// reach it through the parser's context pointer, so it is valid only while parse_document runs.
struct CorePropertiesReader {
    IEDLClassFactory* factory;
    shared_ptr<IDOMMetadata> metadata;
    CEDLWString text; // of the open property

    static CorePropertiesReader& of(DizXMLParser& parser) {
        return *static_cast<CorePropertiesReader*>(parser.m_context);
    }
};

// The text has to be emptied here because addText only appends; otherwise a property would begin
// with the text of the one before it.
int32_t startProperty(DizXMLParser& parser, DizName, DizName, const DizXMLAttributes&) {
    CorePropertiesReader::of(parser).text.clear();
    return 0;
}

void addText(DizXMLParser& parser, CEDLWString text, uint32_t) {
    // A property that fills the memory costs no more than the metadata, so this isn't errTooMuchWork.
    constexpr size_t longestProperty = 16 << 20;
    CEDLWString& property = CorePropertiesReader::of(parser).text;
    // The size is tested before the text is appended, so the property never grows beyond 16 *
    // 1048576 = 16777216 characters. Exactly that many are still accepted.
    if (property.size() + text.size() > longestProperty)
        throwError(errPart, "core properties");
    property += text;
}

// The text is complete only here, as it may have come in several pieces.
void endProperty(DizXMLParser& parser, DizName name, DizName) {
    CorePropertiesReader& reader = CorePropertiesReader::of(parser);
    PValue value(reader.text);
    if (name->text == "created" || name->text == "modified" || name->text == "lastPrinted") {
        const auto time = makeObject<IEDLTime>(reader.factory, IEDLTime::classID);
        // Only a date that can be read replaces the text. Any other stays as it was written, so a
        // reader of the metadata must expect both types under these names.
        if (time->fromISOString(CEDLString(trimXMLSpace(dizWideToUtf8String(reader.text)))))
            value = PValue(shared_ptr<IRCObject>(time));
    }
    reader.metadata->setValue(IDOMMetadata::eCoreProperties, name->text, value);
    // Properties that have a counterpart in the PDF information are stored a second time under
    // that key, with the same value, be it a text or a time.
    if (const char* key = getInformationKeyOf(name->text))
        reader.metadata->setValue(IDOMMetadata::ePDFInformation, key, value);
}

CNameSpaceTbl makeCorePropertyElements() {
    CNameSpaceTbl table;
    const auto add = [&](const char* namespaceUri, std::initializer_list<const char*> names) {
        for (const char* name : names) {
            // The empty row closes the list.
            const DizElmFunc rows[] = {{dizInternName(name), startProperty, endProperty, addText}, {}};
            table.registerElements(dizInternName(namespaceUri), rows);
        }
    };
    // The root has no function for text, so white space between the properties doesn't get into
    // any of them.
    const DizElmFunc root[] = {{dizInternName("coreProperties"), startProperty}, {}};
    table.registerElements(dizInternName(xpsnamespace::coreProperties), root);
    add(xpsnamespace::coreProperties, {"category", "contentStatus", "contentType", "keywords", "lastModifiedBy",
                                       "lastPrinted", "revision", "version"});
    add(xpsnamespace::dublinCoreElements, {"creator", "description", "identifier", "language", "subject", "title"});
    add(xpsnamespace::dublinCoreTerms, {"created", "modified"});
    return table;
}

} // namespace

shared_ptr<IDOMMetadata> readCoreProperties(IEDLClassFactory* factory, const CXPSInputPart& part) {
    // The table is built at the first call and then shared by later ones. What belongs to a single
    // parse is in the reader instead.
    static const CNameSpaceTbl elements = makeCorePropertyElements();
    CorePropertiesReader reader{factory, makeObject<IDOMMetadata>(factory, classid::CDOMMetadata), {}};
    DizXMLParser parser;
    parser.m_context = &reader;
    parser.m_nameSpaceTbl = &elements;
    parser.parse_document(part.stream, part.name);
    return reader.metadata;
}

} // namespace DIZ
