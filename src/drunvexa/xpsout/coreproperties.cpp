// The core properties of a package.
#include "drunvexa/xpsout/documentparts.h"

#include "common/support/xmlwriter.h"
#include "common/xpspackage/xpsnames.h"
#include "controller/edlclassfactory.h"
#include "controller/edlerror.h"
#include "controller/values/edltime.h"
#include "controller/values/pvalue.h"
#include "controller/text/textencoding.h"
#include "dom/jobs/domjobtk.h"
#include "dom/documents/dommetadata.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// A PDF file tells the same things under other names.
PValue getProperty(const IDOMMetadata& metadata, const char* name) {
    PValue value;
    const char* key = getInformationKeyOf(name);
    // The core property goes first. The PDF entry is asked for only if that one is missing and the
    // name has a counterpart there; if neither exists, the value stays empty.
    if (!metadata.getValue(IDOMMetadata::eCoreProperties, name, value) && key)
        metadata.getValue(IDOMMetadata::ePDFInformation, key, value);
    // Lists become one text here, because the callers write what getWideString gives.
    return value.kind() == PValue::textList ? PValue(getInformationText(key ? key : name, value)) : value;
}

// The prefixes xsi and dcterms must have been declared by an element that is still open.
void writeDate(CXMLWriter& xml, const char* name, const IEDLTime& time) {
    xml.startElement(name);
    xml.attribute("xsi:type", "dcterms:W3CDTF");
    xml.text(time.toISOString());
    xml.endElement();
}

} // namespace

void serializeCoreProperties(CXMLWriter& xml, const IDOMMetadata& metadata, IEDLClassFactory* factory) {
    xml.startElement("cp:coreProperties");
    xml.attribute("xmlns:cp", xpsnamespace::coreProperties);
    xml.attribute("xmlns:dc", xpsnamespace::dublinCoreElements);
    xml.attribute("xmlns:dcterms", xpsnamespace::dublinCoreTerms);
    xml.attribute("xmlns:dcmitype", xpsnamespace::dublinCoreTypes);
    xml.attribute("xmlns:xsi", xmlSchemaInstanceNamespace);

    // A property that exists with an empty text still gets its element here, whereas the loop for
    // the cp names leaves it out.
    for (const char* name : {"creator", "description", "identifier", "language", "subject", "title"})
        if (const PValue value = getProperty(metadata, name); value.kind() != PValue::empty)
            xml.textElement(CEDLString("dc:") + name, dizWideToUtf8String(value.getWideString()));
    for (const char* name :
         {"category", "contentStatus", "contentType", "keywords", "lastModifiedBy", "revision", "version"})
        if (const PValue value = getProperty(metadata, name); !value.getWideString().empty())
            xml.textElement(CEDLString("cp:") + name, dizWideToUtf8String(value.getWideString()));
    if (const auto printed = getDateOf(getProperty(metadata, "lastPrinted")))
        xml.textElement("cp:lastPrinted", printed->toISOString());

    // One time serves both elements, so if the time of creation isn't known, created and modified
    // are equal.
    const auto now = createInstance<IEDLTime>(factory, IEDLTime::classID);
    if (!now)
        throwError(errUndefined);
    now->setToNow();
    const shared_ptr<IEDLTime> created = getDateOf(getProperty(metadata, "created"));
    writeDate(xml, "dcterms:modified", *now);
    writeDate(xml, "dcterms:created", created ? *created : *now);
    // This is the same test as in the loop for the dc names, so the made-up creator is written
    // exactly when that loop wrote none, and there are never two.
    if (getProperty(metadata, "creator").kind() == PValue::empty)
        xml.textElement("dc:creator", "(Vexa V8.0.0)");
    xml.endElement();
}

} // namespace DrunVexa
