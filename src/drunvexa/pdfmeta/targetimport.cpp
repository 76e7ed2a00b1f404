// The actions, destinations and files that annotations name, out of the storage.
#include "drunvexa/pdfmeta/annotationimport.h"

#include "drunvexa/pdfdoc/annotations/annotationvalues.h"
#include "drunvexa/pdfdoc/storeobjectsource.h"
#include "drunvexa/pdfdoc/targets.h"

#include "controller/attempt.h"
#include "controller/edlclassfactory.h"
#include "controller/text/textencoding.h"
#include "dom/documents/domcatalog.h"
#include "dom/domclassid.h"
#include "dom/documents/domtarget.h"

using namespace DrunVexa;

namespace DIZ {

namespace {

bool refuseAction(const char* reason) {
    dizDebugMessage("DIZ::CDOMMetadataHelper::createIDOMTargetFromAction", reason);
    return false;
}

} // namespace

void CDOMMetadataHelper::createTargetReader() {
    m_targets = std::make_unique<CTargetReader>(m_factory, m_catalog, createStoreObjectSource(m_storage), 0);
}

shared_ptr<IFileSpec> CDOMMetadataHelper::createFileSpecFromDict(const shared_ptr<IPDFDictionary>& dictionary) const {
    shared_ptr<IFileSpec> file;
    attempt([&] {
        const shared_ptr<IPDFDictionary> specification = findFileSpec(dictionary, m_resolve);
        file = readFileSpec(m_factory, specification, m_resolve);
        if (!file && specification && specification->get("EF"))
            dizDebugMessage("DIZ::CDOMMetadataHelper::createFileSpecFromDictEntry",
                            "Warning: CDOMMetadataHelper: Embedded File spec dict entry missing");
    });
    return file;
}

bool CDOMMetadataHelper::createIDOMTargetFromAction(shared_ptr<IDOMTarget>& target,
                                                    const shared_ptr<IPDFDictionary>& action) {
    const auto name = m_storage->get<IPDFName>(*action, "S");
    if (!name)
        return false;
    const CEDLString& type = name->getValue();
    if (type == "GoTo")
        return createIDOMTargetFromDestination(target, action->get("D"));
    if (type == "GoToR") {
        refuseAction("Warning: CDOMMetadataHelper: PDF GoToR operation unsupported in Launch action");
        return true;
    }
    if (type == "URI") {
        const shared_ptr<IDOMTarget> external = m_targets->createSingleActionTarget(*action);
        if (external)
            target = external;
        return bool(external);
    }
    if (type != "Launch")
        return refuseAction(("Unknown action type " + type).c_str());

    const shared_ptr<IFileSpec> file = createFileSpecFromDict(action);
    if (!file)
        return refuseAction("CDOMMetadataHelper: Invalid FileSpec in Launch action");
    const auto named = dynamicCast<IFileSpecAsFileReference>(file);
    if (!named)
        return refuseAction("CDOMMetadataHelper: Unsupported FileSpec type in Launch action");
    const auto launch = createInstance<IDOMActionLaunch>(m_factory, classid::CDOMActionLaunch);
    launch->setFile(dizUtf8ToWideString(named->getFileName()));
    if (const auto newWindow = m_storage->get<IPDFBoolean>(*action, "NewWindow"))
        launch->setNewWindow(newWindow->getValue());
    target = launch;
    return true;
}

bool CDOMMetadataHelper::createIDOMTargetFromDestination(shared_ptr<IDOMTarget>& target, const Object& given) {
    Object destination = m_storage->resolve(given);
    if (dynamicCast<IPDFString>(destination) || dynamicCast<IPDFName>(destination))
        destination = m_storage->resolve(m_storage->lookupDestination(destination));
    // Only the outermost name may stand for actions: chains that name each other would never end.
    if (const auto dictionary = dynamicCast<IPDFDictionary>(destination); dictionary && !m_isInNamedDestination) {
        m_isInNamedDestination = true;
        const bool isMade = attempt([&] { return createIDOMTargetFromDictEntry(target, *dictionary, "A"); });
        m_isInNamedDestination = false;
        return isMade;
    }
    const shared_ptr<IDOMTarget> place = m_targets->unpackDestination(destination);
    if (place)
        target = place;
    return bool(place);
}

// An action that gives no target is passed over when another follows it; else it makes the chain fail.
bool CDOMMetadataHelper::addActionChainToArray(IDOMActionArray& array, const Object& first) {
    std::set<const IPDFObject*> seen;
    std::vector<Object> waiting{first}; // the next is the last
    while (!waiting.empty() && seen.size() < longestActionChain) {
        const Object next = m_storage->resolve(waiting.back());
        waiting.pop_back();
        if (!next)
            return false;
        const auto actions = dynamicCast<IPDFArray>(next);
        const auto action = next->getType() == ePDFDictionary ? dynamicCast<IPDFDictionary>(next) : nullptr;
        if ((!actions && !action) || !seen.insert(next.get()).second)
            continue;
        for (uint32_t i = actions ? actions->getLength() : 0; i-- > 0;)
            waiting.push_back(actions->get(i));
        if (!action)
            continue;
        shared_ptr<IDOMTarget> target;
        const bool isUnderstood = createIDOMTargetFromAction(target, action);
        if (target)
            array.appendTarget(target);
        if (const Object following = action->get("Next"))
            waiting.push_back(following);
        else if (!isUnderstood)
            return false;
    }
    return true;
}

bool CDOMMetadataHelper::createIDOMTargetFromDictEntry(shared_ptr<IDOMTarget>& target, const IPDFDictionary& dictionary,
                                                       const CEDLString& key) {
    if (!dictionary.get(key))
        return createIDOMTargetFromDestination(target, dictionary.get(dictionary.get("Dest") ? "Dest" : "D"));
    const auto action = m_storage->get<IPDFDictionary>(dictionary, key);
    if (!action)
        return false;
    if (!action->get("Next"))
        return createIDOMTargetFromAction(target, action);
    const auto chain = createInstance<IDOMActionArray>(m_factory, classid::CDOMActionArray);
    if (!addActionChainToArray(*chain, action))
        return false;
    target = chain;
    return true;
}

} // namespace DIZ
