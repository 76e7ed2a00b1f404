// The layers of a document are its optional content groups. Configurations say which of them are on.
#pragma once

#include "common/pdfobjects/pdfobjectstore.h"
#include "dom/nodes/contentdetails.h"

namespace DIZ {
class IDOMNode;
}

namespace DrunVexa {

class IDocument;
class IPDFObjectStore;

using CObjectStoreList = std::vector<shared_ptr<IPDFObjectStore>>;

// Every object here has a store of its own, whose root is its dictionary. Any thread may use them; where two objects
// are locked, the IOptionalContent is locked first.
class IOptionalContentStored : public DIZ::IRCObject {
public:
    // Returns a copy of the object's store that names the stores of what belongs to it, and appends those to the list.
    virtual shared_ptr<IPDFObjectStore> prepareStoreForWriting(CObjectStoreList& stores) = 0;
};

// A usage dictionary says how a group is meant to be used. The setters remove an entry when they are given its default.
class IOptionalContentGroupUsage : public IOptionalContentStored {
public:
    enum eCategory : int32_t { eOther = 0, eView, ePrint, eExport, eZoom, eUser, eLanguage };

    static shared_ptr<IOptionalContentGroupUsage> create(DIZ::IEDLClassFactory* factory,
                                                         const shared_ptr<IPDFObjectStore>& store = nullptr);

    virtual shared_ptr<IOptionalContentGroupUsage> clone() = 0;
    virtual void setLanguage(const CEDLString& language, bool preferred) = 0;
    virtual CEDLString getLanguage() = 0;
    virtual bool isLanguagePreferred() = 0;
    virtual void setExportState(eUsageState state) = 0;
    virtual eUsageState getExportState() = 0;
    virtual void setZoom(float least, float most) = 0; // A negative most means no limit.
    virtual void getZoom(float& least, float& most) = 0;
    virtual void setPrint(eUsageState state, const CEDLString& subtype) = 0;
    virtual eUsageState getPrintState() = 0;
    virtual CEDLString getPrintSubtype() = 0;
    virtual void setViewState(eUsageState state) = 0;
    virtual eUsageState getViewState() = 0;
    virtual void setUser(const CEDLString& type, const std::vector<CEDLString>& names) = 0;
    virtual std::vector<CEDLString> getUser(CEDLString& type) = 0;
    virtual void setPageElement(const CEDLString& subtype) = 0;
    virtual CEDLString getPageElement() = 0;
    // The state is off as soon as one of the categories says so.
    virtual eUsageState getStateForCategories(const std::vector<eCategory>& categories) = 0;
};

using eUsageCategory = IOptionalContentGroupUsage::eCategory;

// A usage application says for which event, and for which groups, the usage dictionaries are consulted.
class IOptionalContentGroupUsageApplication : public IOptionalContentStored {
public:
    using Groups = std::vector<shared_ptr<IOptionalContentGroupReference>>;

    static shared_ptr<IOptionalContentGroupUsageApplication> create(DIZ::IEDLClassFactory* factory,
                                                                    const shared_ptr<IPDFObjectStore>& store);
    static shared_ptr<IOptionalContentGroupUsageApplication> createNew(DIZ::IEDLClassFactory* factory,
                                                                       eOptionalContentEvent event);

    virtual shared_ptr<IOptionalContentGroupUsageApplication> clone() = 0;
    virtual void setEvent(eOptionalContentEvent event) = 0;
    virtual eOptionalContentEvent getEvent() = 0;
    virtual void setGroups(const Groups& groups) = 0;
    virtual Groups getGroups() = 0;
    virtual void addGroup(const shared_ptr<IOptionalContentGroupReference>& group) = 0;
    virtual bool containsGroup(const shared_ptr<IOptionalContentGroupReference>& group) = 0;
    // With strict, eOther is refused; without, it is left out of the file.
    virtual void setCategories(const std::vector<eUsageCategory>& categories, bool strict = true) = 0;
    virtual std::vector<eUsageCategory> getCategories() = 0;
    virtual bool hasCategory(eUsageCategory category) = 0;
    virtual bool hasCategories(const std::vector<eUsageCategory>& categories) = 0; // It must have all of them.
};

class IOptionalContentGroup : public IOptionalContentStored {
public:
    static shared_ptr<IOptionalContentGroup> create(DIZ::IEDLClassFactory* factory,
                                                    const shared_ptr<IPDFObjectStore>& store,
                                                    const shared_ptr<IOptionalContentGroupUsage>& usage);
    static shared_ptr<IOptionalContentGroup> createNew(DIZ::IEDLClassFactory* factory, const CEDLString& name);

    virtual shared_ptr<IOptionalContentGroup> clone() = 0;
    virtual shared_ptr<IOptionalContentGroupReference> getReference() = 0;
    virtual void setName(const CEDLString& name) = 0;
    virtual CEDLString getName() = 0;
    virtual void setIntents(const std::vector<CEDLString>& intents) = 0;
    virtual std::vector<CEDLString> getIntents() = 0; // The list is never empty.
    virtual void setUsage(const shared_ptr<IOptionalContentGroupUsage>& usage) = 0;
    virtual shared_ptr<IOptionalContentGroupUsage> getUsage() = 0; // It may be null.

    void setIntent(const CEDLString& intent) { setIntents({intent}); }
};

class IOptionalContentConfiguration : public IOptionalContentStored {
public:
    enum eBaseState : int32_t { eBaseOn = 0, eBaseOff, eBaseUnchanged };
    enum eListMode : int32_t { eAllPages = 0, eVisiblePages };

    // An entry of /Order is a group, or a nested list with its label.
    struct COrderEntry {
        shared_ptr<IOptionalContentGroupReference> group; // It is null for a list.
        CEDLString label = {};
        std::vector<COrderEntry> children = {};
    };
    using Order = std::vector<COrderEntry>;
    using Groups = IOptionalContentGroupUsageApplication::Groups;
    using Applications = std::vector<shared_ptr<IOptionalContentGroupUsageApplication>>;

    // Without a store, a new configuration is made.
    static shared_ptr<IOptionalContentConfiguration>
    create(DIZ::IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& store, const Applications& applications);

    virtual shared_ptr<IOptionalContentConfiguration> clone() = 0;
    virtual void setName(const CEDLString& name) = 0;
    virtual CEDLString getName() = 0;
    virtual void setCreator(const CEDLString& creator) = 0;
    virtual CEDLString getCreator() = 0;
    virtual void setBaseState(eBaseState state) = 0;
    virtual eBaseState getBaseState() = 0;
    virtual void setOnGroups(const Groups& groups) = 0;
    virtual Groups getOnGroups() = 0;
    // It tells whether /ON lists the group.
    virtual bool isOn(const shared_ptr<IOptionalContentGroupReference>& group) = 0;
    virtual void setOffGroups(const Groups& groups) = 0;
    virtual Groups getOffGroups() = 0;
    virtual bool isOff(const shared_ptr<IOptionalContentGroupReference>& group) = 0;
    virtual void setIntents(const std::vector<CEDLString>& intents) = 0;
    virtual std::vector<CEDLString> getIntents() = 0;
    virtual bool hasIntent(const CEDLString& intent) = 0;
    virtual void setUsageApplications(const Applications& applications) = 0;
    virtual Applications getUsageApplications() = 0;
    virtual void setOrder(const Order& order) = 0;
    virtual Order getOrder() = 0;
    virtual void setListMode(eListMode mode) = 0;
    virtual eListMode getListMode() = 0;
    virtual void setRadioButtonGroups(const std::vector<Groups>& groups) = 0;
    virtual std::vector<Groups> getRadioButtonGroups() = 0;
    virtual void setLockedGroups(const Groups& groups) = 0;
    virtual Groups getLockedGroups() = 0;

    void setIntent(const CEDLString& intent) { setIntents({intent}); }
};

class IOptionalContent : public IOptionalContentStored {
public:
    using Groups = std::vector<shared_ptr<IOptionalContentGroup>>;
    using Configurations = std::vector<shared_ptr<IOptionalContentConfiguration>>;

    // These are the stores that a document's /OCProperties were cut into. When they don't fit together, create throws
    // errInvalidOptionalContent.
    struct CStores {
        shared_ptr<IPDFObjectStore> properties;
        CObjectStoreList groups, usages, usageApplications, configurations;
    };
    static shared_ptr<IOptionalContent> create(DIZ::IEDLClassFactory* factory, const CStores& stores);
    // The default configuration must be in the list. Without a store, new properties are made.
    static shared_ptr<IOptionalContent> create(DIZ::IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& store,
                                               const Groups& groups,
                                               const shared_ptr<IOptionalContentConfiguration>& defaultConfiguration,
                                               const Configurations& configurations);

    virtual shared_ptr<IOptionalContent> clone() = 0;
    virtual shared_ptr<IOptionalContentGroup> createGroup(const CEDLString& name, bool visible) = 0;
    // Puts the node into the layer. The result is the node itself, or a new group that has taken its place.
    virtual shared_ptr<DIZ::IDOMNode> applyGroupToNode(const shared_ptr<DIZ::IDOMNode>& node,
                                                       const shared_ptr<IOptionalContentGroup>& group) = 0;
    // A null configuration stands for the default one. An unknown reference throws errOptionalContentNotFound.
    virtual bool isVisible(const shared_ptr<IOptionalContentGroupReference>& group, eOptionalContentEvent event,
                           const shared_ptr<IOptionalContentConfiguration>& configuration = nullptr) = 0;
    virtual bool isVisible(const shared_ptr<IOptionalContentGroup>& group, eOptionalContentEvent event,
                           const shared_ptr<IOptionalContentConfiguration>& configuration = nullptr) = 0;
    // These tell whether the group has none of the configuration's intents, so that it has no say in what is visible.
    virtual bool isIgnoredByIntent(const shared_ptr<IOptionalContentGroupReference>& group,
                                   const shared_ptr<IOptionalContentConfiguration>& configuration = nullptr) = 0;
    virtual bool isIgnoredByIntent(const shared_ptr<IOptionalContentGroup>& group,
                                   const shared_ptr<IOptionalContentConfiguration>& configuration = nullptr) = 0;
    virtual bool hasGroup(const shared_ptr<IOptionalContentGroupReference>& group) = 0;
    virtual shared_ptr<IOptionalContentGroup> getGroup(const shared_ptr<IOptionalContentGroupReference>& group) = 0;
    // Turns the layer on or off for every event: its intents become the default configuration's, and it loses its
    // usage.
    virtual void setDefaultState(const shared_ptr<IOptionalContentGroup>& group, bool on) = 0;
    virtual Groups getGroups() = 0;
    // Adds a group of another document, with what that document's default configuration says of it.
    virtual void addGroupFrom(const shared_ptr<IOptionalContentGroup>& group,
                              const shared_ptr<IOptionalContent>& source) = 0;
    void addGroupFrom(const shared_ptr<IOptionalContentGroup>& group, const shared_ptr<IDocument>& source);
    virtual void addGroup(const shared_ptr<IOptionalContentGroup>& group) = 0;
    virtual void removeGroup(const shared_ptr<IOptionalContentGroup>& group) = 0;
    // Annotations and forms may still refer to these.
    virtual std::vector<CPDFFarReference> getRemovedGroups() = 0;
    // Gives the configuration the intent "View" and the base state on, which PDF asks of the default one.
    virtual void setDefaultConfiguration(const shared_ptr<IOptionalContentConfiguration>& configuration) = 0;
    virtual shared_ptr<IOptionalContentConfiguration> getDefaultConfiguration() = 0;
    virtual void addConfiguration(const shared_ptr<IOptionalContentConfiguration>& configuration) = 0;
    virtual void removeConfiguration(const shared_ptr<IOptionalContentConfiguration>& configuration) = 0;
    virtual Configurations getConfigurations() = 0;
    // Appends what the groups' prepareStoreForWriting gives, then the stores of their usages.
    virtual void collectStores(CObjectStoreList& stores) = 0;
};

} // namespace DrunVexa
