/*
 * Looks up filter parameters in a job ticket and converts them to the type that the caller wants.
 * Every getter goes through find(), which searches the ticket anew on each call, so a change in
 * the ticket is seen at once. A source has to be set first; until then find() gives an empty value
 * and the getters return their defaults.
 */
#include "dom/jobs/filterparams.h"

#include "dom/documents/domdocument.h"
#include "dom/documents/dommetadata.h"
#include "dom/nodes/domroots.h"

#include "controller/text/numbertext.h"
#include "controller/text/textencoding.h"

#include <algorithm>
#include <cstdlib>

namespace DIZ {

CFilterParams::CFilterParams() = default;
CFilterParams::~CFilterParams() = default;

void CFilterParams::setSource(const CEDLString& namespaceURI, const shared_ptr<IDOMJobTkContent>& content) {
    m_namespaceURI = namespaceURI;
    m_content = content;
}

void CFilterParams::setSourceFromDOM(const CEDLString& namespaceURI, const shared_ptr<IDOM>& dom) {
    // The namespace changes in any case, but the content just when the root has a ticket.
    m_namespaceURI = namespaceURI;
    shared_ptr<IDOMContentRoot> root = dom ? dom->getContentRoot() : nullptr;
    if (shared_ptr<IDOMJobTk> ticket = root ? root->getJobTicket() : nullptr)
        m_content = ticket->getContent();
}

PValue CFilterParams::find(const CEDLString& name) const {
    if (!m_content)
        return PValue();
    CEDLWString wideName = dizUtf8ToWideString(name);
    shared_ptr<IDOMJobTkNode> parameter;
    // The first match wins, in this order: parameter and feature in the filter's namespace, then
    // parameter and feature in the pipeline's. A filter's own feature thus hides a pipeline
    // parameter of the same name.
    for (const CEDLString& uri : {m_namespaceURI, CEDLString(pipelineNamespace)})
        for (IDOMJobTkNode::eKind kind : {IDOMJobTkNode::eKindParameterInit, IDOMJobTkNode::eKindFeature})
            if (!parameter)
                parameter = m_content->findChild(kind, wideName, uri);
    if (!parameter)
        return PValue();

    // A feature's value is the name of its chosen option.
    shared_ptr<IDOMNode> child = parameter->getFirstChild();
    // Only the first child is looked at. For a feature with the option "ON" the result is the text
    // "ON", which getBool() reads as true.
    if (auto option = dynamicCast<IDOMJobTkNode>(child); option && option->getKind() == IDOMJobTkNode::eKindOption)
        return PValue(option->getName().localName);
    auto value = dynamicCast<IDOMJobTkValue>(child);
    return value ? value->getValue() : PValue();
}

// A parameter that is there but has no value counts as absent.
bool CFilterParams::hasParameter(const CEDLString& name) const { return find(name).kind() != PValue::empty; }

int32_t CFilterParams::getInt(const CEDLString& name, int32_t defaultValue) const {
    PValue value = find(name);
    if (value.kind() == PValue::integer)
        return value.getInt();
    if (value.kind() != PValue::text)
        return defaultValue;
    // Text without leading digits gives 0, not the default; "300dpi" gives 300, and larger numbers
    // are held at the limits of int32_t.
    long number = std::strtol(dizWideToUtf8String(value.getWideString()).c_str(), nullptr, 10);
    return int32_t(std::clamp<long>(number, INT32_MIN, INT32_MAX));
}

double CFilterParams::getDouble(const CEDLString& name, double defaultValue) const {
    PValue value = find(name);
    if (value.kind() == PValue::real)
        return value.getDouble();
    // An integer isn't converted, so it gives the default here.
    if (value.kind() != PValue::text)
        return defaultValue;
    return dizStrtod(dizWideToUtf8String(value.getWideString()).c_str(), nullptr);
}

bool CFilterParams::getBool(const CEDLString& name, bool defaultValue) const {
    PValue value = find(name);
    if (value.kind() == PValue::boolean)
        return value.getBool();
    if (value.kind() == PValue::integer)
        return value.getInt() != 0;
    if (value.kind() != PValue::text)
        return defaultValue;
    // Once there is a text, the default plays no part: a word that isn't listed below is false.
    CEDLString text = dizWideToUtf8String(value.getWideString());
    stringToLower(text);
    return text == "true" || text == "yes" || text == "on" || text == "1";
}

CEDLString CFilterParams::getString(const CEDLString& name, const CEDLString& defaultValue) const {
    PValue value = find(name);
    // The longest text comes from "%f" with the largest double: 309 digits, a sign, a point and 6
    // decimals make 317 characters, so the buffer has room.
    char text[400];
    switch (value.kind()) {
    case PValue::integer:
        return std::to_string(value.getInt());
    case PValue::real:
        dizSnprintf(text, sizeof text, "%f", value.getDouble());
        return text;
    case PValue::pointer:
        dizSnprintf(text, sizeof text, "%p", value.getPointer());
        return text;
    case PValue::text:
        return dizWideToUtf8String(value.getWideString());
    // A named value comes out as "prefix:name", or as the bare name if it has no namespace or the
    // prefix is empty.
    case PValue::named: {
        auto ns = dynamicCast<IEDLNamespace>(value.getObjectString().object);
        CEDLString prefix = ns ? ns->getPrefix() : "";
        return (prefix.empty() ? "" : prefix + ":") + dizWideToUtf8String(value.getObjectString().name);
    }
    default:
        return defaultValue;
    }
}

CEDLWString CFilterParams::getWideString(const CEDLString& name, const CEDLWString& defaultValue) const {
    PValue value = find(name);
    // Numbers and names aren't turned into text here, unlike in getString().
    return value.kind() == PValue::text ? value.getWideString() : defaultValue;
}

void* CFilterParams::getPointer(const CEDLString& name, void* defaultValue) const {
    PValue value = find(name);
    // A text is never taken for a pointer, because the ticket may come from a file.
    return value.kind() == PValue::pointer ? value.getPointer() : defaultValue;
}

shared_ptr<IEDLObject> CFilterParams::getObject(const CEDLString& name,
                                                const shared_ptr<IEDLObject>& defaultValue) const {
    PValue value = find(name);
    return value.kind() == PValue::object ? value.getObject() : defaultValue;
}

} // namespace DIZ
