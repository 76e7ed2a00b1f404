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

// Turns what a dictionary holds under a key into an IDOMTarget. createIDOMTargetFromDictEntry
// starts readEntry of the reader in m_targets, which leaves actions and destinations to the base
// class CTargetReader; the overrides here add the lookup of names and the Launch action.
// createTargetReader has to run first, as it makes that reader. What can't be read ends as null,
// in some cases with a debug message.
void traceAction(const CEDLString& reason) {
    dizDebugMessage("DIZ::CDOMMetadataHelper::createIDOMTargetFromAction", reason.c_str());
}

} // namespace

// Named destinations are those of the storage, and an action that launches a file says so in its target.
class CDOMMetadataHelper::CStoredTargetReader : public CTargetReader {
public:
    // The base class gets the factory, catalog and storage once, here, while the overrides look in
    // the helper at each call. So the helper needs them before createTargetReader runs.
    explicit CStoredTargetReader(const CDOMMetadataHelper& helper)
        : CTargetReader(helper.m_factory, helper.m_catalog, createStoreObjectSource(helper.m_storage), 0),
          m_helper(helper) {}

    // Reads the action under the key with those chained to it, or failing that the dictionary's destination.
    shared_ptr<IDOMTarget> readEntry(const IPDFDictionary& dictionary, const CEDLString& key) {
        // An action that is there but gives no target isn't replaced by the destination.
        if (const Object action = dictionary.get(key))
            return createActionTarget(action);
        // Annotations have their destination under Dest, the dictionaries of named destinations
        // under D. Dest wins if both are there.
        return createDestinationTarget(m_helper.m_storage->get(dictionary, dictionary.get("Dest") ? "Dest" : "D"));
    }

private:
    // A name can lead straight to a destination or to a dictionary, which is read like an
    // annotation. If that dictionary's destination is a second name, an array found under it is
    // still unpacked, but a second dictionary gives null.
    shared_ptr<IDOMTarget> findNamedTarget(const Object& name) override {
        const Object value = m_helper.m_storage->resolve(m_helper.m_storage->lookupDestination(name));
        const auto dictionary = dynamicCast<IPDFDictionary>(value);
        if (!dictionary)
            return unpackDestination(value);
        // Only the outermost name may stand for actions: chains that name each other would never end.
        if (m_isInNamedDestination)
            return nullptr;
        m_isInNamedDestination = true;
        const shared_ptr<IDOMTarget> target = attempt([&] { return readEntry(*dictionary, "A"); });
        // If the flag stayed set, each later name that leads to a dictionary would give null.
        m_isInNamedDestination = false;
        return target;
    }

    shared_ptr<IDOMTarget> createSingleActionTarget(const shared_ptr<IPDFDictionary>& action) override {
        const auto type = m_helper.m_storage->get<IPDFName>(*action, "S");
        if (type && type->getValue() == "Launch")
            return createLaunchTarget(action);
        const shared_ptr<IDOMTarget> target = CTargetReader::createSingleActionTarget(action);
        if (!target)
            traceAction("No target for action type " + (type ? type->getValue() : CEDLString()));
        return target;
    }

    shared_ptr<IDOMTarget> createLaunchTarget(const shared_ptr<IPDFDictionary>& action) const {
        const shared_ptr<IFileSpec> file = m_helper.createFileSpecFromDict(action);
        const auto named = dynamicCast<IFileSpecAsFileReference>(file);
        // Only a file given by reference can be launched. An embedded file or a missing one gives
        // null.
        if (!named) {
            traceAction(file ? "CDOMMetadataHelper: Unsupported FileSpec type in Launch action"
                             : "CDOMMetadataHelper: Invalid FileSpec in Launch action");
            return nullptr;
        }
        const auto launch = createInstance<IDOMActionLaunch>(m_helper.m_factory, classid::CDOMActionLaunch);
        launch->setFile(dizUtf8ToWideString(named->getFileName()));
        // Without the key the target keeps the setting it was created with.
        if (const auto newWindow = m_helper.m_storage->get<IPDFBoolean>(*action, "NewWindow"))
            launch->setNewWindow(newWindow->getValue());
        return launch;
    }

    const CDOMMetadataHelper& m_helper;
    bool m_isInNamedDestination = false;
};

CDOMMetadataHelper::CDOMMetadataHelper() = default;
CDOMMetadataHelper::~CDOMMetadataHelper() = default;

void CDOMMetadataHelper::createTargetReader() { m_targets = std::make_unique<CStoredTargetReader>(*this); }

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

// On failure the caller's target stays as it was, so only the result tells whether something was
// read.
bool CDOMMetadataHelper::createIDOMTargetFromDictEntry(shared_ptr<IDOMTarget>& target, const IPDFDictionary& dictionary,
                                                       const CEDLString& key) {
    const shared_ptr<IDOMTarget> found = attempt([&] { return m_targets->readEntry(dictionary, key); });
    if (found)
        target = found;
    return bool(found);
}

} // namespace DIZ
