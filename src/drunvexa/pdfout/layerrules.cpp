/*
 * Brings a document's layer configurations into line with the later standards by repairing what
 * breaks a rule, or refuses the document where the options ask for that. The names are settled
 * first, since the later steps quote them in their errors. Then each Order is completed, and last
 * the automatic states are turned into fixed ones. The repairs go straight into the configurations
 * of the document that the caller passed in.
 */
#include "drunvexa/pdfout/layerrules.h"

#include "drunvexa/pdfout/standardscommon.h"

#include <set>

namespace DrunVexa {

namespace {

using Configuration = IOptionalContentConfiguration;

// Throws if the rule's bit is set. Otherwise it returns and the caller goes on to its repair, so
// each call has to stand before the change it guards.
void refuseIfAsked(const CPDFOutputOptions& options, eLayerRule rule, const CEDLString& what) {
    if (options.optionalContentErrorHandling & rule)
        throwIncompatible(options.version, what);
}

// The first holder of a name keeps it and later ones give way. The names "", "A" and "A" become
// "Unnamed Configuration 1", "A" and "A Clash 2", as both kinds of renaming share one counter.
void checkNames(const IOptionalContent::Configurations& configurations, const CPDFOutputOptions& options) {
    std::set<CEDLString> taken;
    uint32_t renamings = 0;
    for (const shared_ptr<Configuration>& configuration : configurations) {
        CEDLString name = configuration->getName();
        if (name.empty()) {
            refuseIfAsked(options, eLayerRuleNames, "Optional Content Configuration found with empty name");
            name = "Unnamed Configuration " + std::to_string(++renamings);
        }
        // A made-up name can be taken as well, so the test runs again after each change. The name
        // grows every time, which ends the loop.
        while (!taken.insert(name).second) {
            refuseIfAsked(options, eLayerRuleNames,
                          "Optional Content Configuration found with clashing name (" + name + ")");
            name += " Clash " + std::to_string(++renamings);
        }
        if (name != configuration->getName())
            configuration->setName(name);
    }
}

// Walks the whole tree, because groups can stand at any depth below entries that are mere labels
// and have no group.
void listGroups(const Configuration::Order& order, std::set<CPDFFarReference>& listed) {
    for (const Configuration::COrderEntry& entry : order) {
        if (entry.group)
            listed.insert(entry.group->getIdentity());
        listGroups(entry.children, listed);
    }
}

void checkOrder(IOptionalContent& layers, Configuration& configuration, const CPDFOutputOptions& options) {
    Configuration::Order order = configuration.getOrder();
    if (order.empty()) {
        // Viewers list no layers either way, but an empty array in the file would lack them all.
        configuration.setOrder({});
        return;
    }
    std::set<CPDFFarReference> listed;
    listGroups(order, listed);
    Configuration::Order missing;
    for (const shared_ptr<IOptionalContentGroup>& group : layers.getGroups()) {
        if (!listed.contains(group->getReference()->getIdentity()))
            missing.push_back({group->getReference()});
    }
    if (missing.empty())
        return;
    refuseIfAsked(options, eLayerRuleOrder,
                  "Configuration " + configuration.getName() + " has groups missing from its Order");
    // The added entry has no group. It is a label at the end of the list with the missing groups
    // as its children, so the existing order stays as it was.
    order.push_back({nullptr, "Additional Layers", std::move(missing)});
    configuration.setOrder(order);
}

// Usage dictionaries no longer decide what is seen, so the layers keep the state that they have had on the screen.
void removeAutomaticStates(IOptionalContent& layers, const shared_ptr<Configuration>& configuration) {
    Configuration::Groups shown, hidden;
    std::set<CPDFFarReference> changed;
    for (const shared_ptr<IOptionalContentGroup>& group : layers.getGroups()) {
        // Compares the state for viewing with the one that holds without an event. Groups where
        // both agree need no change.
        const bool isShown = layers.isVisible(group, eOptionalContentView, configuration);
        if (isShown == layers.isVisible(group, eOptionalContentNone, configuration))
            continue;
        (isShown ? shown : hidden).push_back(group->getReference());
        changed.insert(group->getReference()->getIdentity());
    }
    // Has to follow the loop, which still needs the usage applications to find the automatic
    // states.
    configuration->setUsageApplications({});
    if (changed.empty())
        return;
    // Takes the changed groups out of a list before adding those that belong there, so that none
    // ends up in both the On and the Off list.
    const auto update = [&changed](Configuration::Groups list, const Configuration::Groups& added) {
        std::erase_if(list, [&](const auto& group) { return changed.contains(group->getIdentity()); });
        list.insert(list.end(), added.begin(), added.end());
        return list;
    };
    configuration->setOnGroups(update(configuration->getOnGroups(), shown));
    configuration->setOffGroups(update(configuration->getOffGroups(), hidden));
}

} // namespace

void checkOptionalContentConfigurations(IOptionalContent& layers, const CPDFOutputOptions& options) {
    const IOptionalContent::Configurations configurations = layers.getConfigurations();
    checkNames(configurations, options);
    for (const shared_ptr<Configuration>& configuration : configurations)
        checkOrder(layers, *configuration, options);
    for (const shared_ptr<Configuration>& configuration : configurations) {
        if (configuration->getUsageApplications().empty())
            continue;
        refuseIfAsked(options, eLayerRuleAutoStates,
                      "Configuration " + configuration->getName() + " has Auto State(s)");
        removeAutomaticStates(layers, configuration);
    }
}

} // namespace DrunVexa
