// What content says of its layers: references to groups, expressions over them, and membership.
#include "drunvexa/layerorigin.h"

#include "controller/edlerror.h"
#include "controller/values/edlhash.h"
#include "controller/edllock.h"

#include <algorithm>

using namespace DIZ;

namespace DrunVexa {

namespace {

// Decides whether content is shown, from the layer groups it names and a policy over them, or from
// an expression tree that replaces both. The details object is mutable and locked, while
// expressions and group references do not change and are shared by pointer. It evaluates live
// against an optional content, or answers from states computed for each event when it was made.
// The free functions further down find out whether the layers belong to a document and choose
// between the two. The count below assumes events numbered from 0 up to export, as they index
// those states.
constexpr int32_t eventCount = eOptionalContentExport + 1;

class COptionalContentGroupReference : public IOptionalContentGroupReference {
public:
    explicit COptionalContentGroupReference(const CPDFFarReference& identity) : m_identity(identity) {}
    const CPDFFarReference& getIdentity() const override { return m_identity; }
    void updateHash(uint64_t& state) override { hashObjectIdentity(m_identity, state); }

private:
    const CPDFFarReference m_identity;
};

class COptionalContentVisibilityExpression : public IOptionalContentVisibilityExpression {
public:
    explicit COptionalContentVisibilityExpression(const shared_ptr<IOptionalContentGroupReference>& group)
        : m_type(eGroup), m_group(group) {}
    // Leaves m_group null, which is how updateHash() tells an operator from a group. The operands
    // are checked in create(), not here.
    COptionalContentVisibilityExpression(eType type, const Operands& operands) : m_type(type), m_operands(operands) {}

    shared_ptr<IOptionalContentVisibilityExpression> clone() const override {
        return m_type == eGroup ? create(m_group) : create(m_type, m_operands);
    }
    eType getType() const override { return m_type; }
    shared_ptr<IOptionalContentGroupReference> getGroup() const override {
        if (m_type != eGroup)
            throwError(errUndefined);
        return m_group;
    }
    const Operands& getOperands() const override {
        if (m_type == eGroup)
            throwError(errUndefined);
        return m_operands;
    }
    // Recurses through the tree. Undecided stands for groups the configuration ignores by intent,
    // so that they drop out of the decision instead of counting as hidden.
    eUsageState evaluate(IOptionalContent& content, eOptionalContentEvent event) const override {
        if (m_type == eGroup) {
            if (content.isIgnoredByIntent(m_group))
                return eUsageUndecided;
            return content.isVisible(m_group, event) ? eUsageOn : eUsageOff;
        }
        // Relies on create() having let through exactly one operand. Undecided is passed on, since
        // inverting it would turn an ignored group into a decision.
        if (m_type == eNot) {
            const eUsageState state = m_operands.front()->evaluate(content, event);
            if (state == eUsageUndecided)
                return state;
            return state == eUsageOn ? eUsageOff : eUsageOn;
        }
        // A single operand in this state settles the result, Off for And and On for Or, and the
        // remaining ones are not evaluated.
        const eUsageState deciding = m_type == eAnd ? eUsageOff : eUsageOn;
        bool undecided = !m_operands.empty();
        for (const auto& operand : m_operands) {
            const eUsageState state = operand->evaluate(content, event);
            if (state == deciding)
                return state;
            undecided = undecided && state == eUsageUndecided;
        }
        // And over Undecided and On has cleared the flag at the second operand and returns On; Or
        // over Undecided and Off returns Off. An empty list starts with the flag cleared and ends
        // as On for both operators.
        if (undecided)
            return eUsageUndecided;
        return m_type == eAnd || m_operands.empty() ? eUsageOn : eUsageOff;
    }
    // Groups count, too: content in different layers is different.
    void updateHash(uint64_t& state) override {
        hashBytes("VE", 2, state);
        hashValue(int32_t(m_type), state);
        if (m_group)
            m_group->updateHash(state);
        if (m_operands.empty())
            return;
        // The markers keep the nesting in the hash. Without them And(a, Or(b), c) and And(a, Or(b,
        // c)) would feed in the same bytes.
        hashBytes("IN", 2, state);
        for (const auto& operand : m_operands)
            operand->updateHash(state);
        hashBytes("OUT", 3, state);
    }

private:
    const eType m_type;
    const shared_ptr<IOptionalContentGroupReference> m_group;
    const Operands m_operands;
};

class COptionalContentDetails : public IOptionalContentDetails {
public:
    COptionalContentDetails(const Groups& groups, eMembershipPolicy policy,
                            const shared_ptr<IOptionalContentVisibilityExpression>& expression,
                            IOptionalContent* content)
        : m_groups(groups), m_policy(policy), m_expression(expression) {
        // Takes the snapshot that isVisible() uses when it is called without an optional content.
        // A null content leaves the states zero-initialized.
        for (int32_t event = 0; content && event < eventCount; ++event)
            m_states[event] = evaluateLocked(*content, eOptionalContentEvent(event));
    }
    // The lock argument shows that the caller holds the other object's lock. The states are
    // copied, not evaluated again, so a clone keeps the original's snapshot.
    COptionalContentDetails(const COptionalContentDetails& other, const CEDLLock&)
        : m_groups(other.m_groups), m_policy(other.m_policy), m_expression(other.m_expression) {
        std::copy_n(other.m_states, eventCount, m_states);
    }

    shared_ptr<IOptionalContentDetails> clone() override {
        const CEDLLock lock(m_lock);
        return new CRCObjectSingle<COptionalContentDetails>(*this, lock);
    }
    // Undecided counts as visible. The setters do not refresh the stored states, so changed
    // groups, policy or expression take effect here only if a content is passed.
    bool isVisible(eOptionalContentEvent event, const shared_ptr<IOptionalContent>& content) const override {
        if (event < eOptionalContentNone || event >= eventCount)
            throwError(errBadArguments);
        const CEDLLock lock(m_lock);
        return (content ? evaluateLocked(*content, event) : m_states[event]) != eUsageOff;
    }
    void addGroup(const shared_ptr<IOptionalContentGroupReference>& group) override {
        if (!group)
            throwError(errUndefined);
        const CEDLLock lock(m_lock);
        if (std::none_of(m_groups.begin(), m_groups.end(), [&](const auto& other) { return other->equals(group); }))
            m_groups.push_back(group);
    }
    void removeGroup(const shared_ptr<IOptionalContentGroupReference>& group) override {
        if (!group)
            throwError(errUndefined);
        const CEDLLock lock(m_lock);
        // remove_if() moves the kept groups to the front. Removing A from A, B, A leaves rest at
        // index 1, and the resize makes the list just B. If nothing matches, the list is unchanged
        // when the error is thrown.
        const auto rest =
            std::remove_if(m_groups.begin(), m_groups.end(), [&](const auto& other) { return other->equals(group); });
        if (rest == m_groups.end())
            throwError(errBadArguments);
        m_groups.resize(uint32_t(rest - m_groups.begin()));
    }
    Groups getGroups() const override {
        const CEDLLock lock(m_lock);
        return m_groups;
    }
    eMembershipPolicy getPolicy() const override {
        const CEDLLock lock(m_lock);
        return m_policy;
    }
    void setPolicy(eMembershipPolicy policy) override {
        if (policy < eMembershipAllOn || policy > eMembershipAllOff)
            throwError(errBadArguments);
        const CEDLLock lock(m_lock);
        m_policy = policy;
    }
    shared_ptr<IOptionalContentVisibilityExpression> getVisibilityExpression() const override {
        const CEDLLock lock(m_lock);
        return m_expression;
    }
    // Null puts the groups and the policy back in charge.
    void setVisibilityExpression(const shared_ptr<IOptionalContentVisibilityExpression>& expression) override {
        const CEDLLock lock(m_lock);
        m_expression = expression;
    }
    // The stored states are included, so details with equal groups hash differently if their
    // snapshots differ.
    void updateHash(uint64_t& state) override {
        const CEDLLock lock(m_lock);
        hashBytes("GroupDetails", 12, state);
        for (const auto& group : m_groups)
            group->updateHash(state);
        hashValue(int32_t(m_policy), state);
        if (m_expression)
            m_expression->updateHash(state);
        for (const eUsageState known : m_states)
            hashValue(int32_t(known), state);
    }

private:
    // Undecided: none of the groups is the configuration's business.
    eUsageState evaluateLocked(IOptionalContent& content, eOptionalContentEvent event) const {
        // Groups and policy are not consulted after this, even if the expression comes out as
        // Undecided.
        if (m_expression)
            return m_expression->evaluate(content, event);
        bool anyOn = false, anyOff = false;
        for (const auto& group : m_groups) {
            if (content.isIgnoredByIntent(group))
                continue;
            if (content.isVisible(group, event))
                anyOn = true;
            else
                anyOff = true;
        }
        // With no groups, or with all of them ignored by intent, the policy does not apply and the
        // content is shown.
        if (!anyOn && !anyOff)
            return eUsageOn;
        // With one group on and another off both flags are set, so AnyOn and AnyOff show the
        // content while AllOn and AllOff hide it.
        switch (m_policy) {
        case eMembershipAllOn:
            return anyOff ? eUsageOff : eUsageOn;
        case eMembershipAnyOn:
            return anyOn ? eUsageOn : eUsageOff;
        case eMembershipAnyOff:
            return anyOff ? eUsageOn : eUsageOff;
        case eMembershipAllOff:
            return anyOn ? eUsageOff : eUsageOn;
        default:
            throwError(errUndefined);
        }
    }

    mutable CEDLCriticalSection m_lock; // guards all but the states; taken before the optional content's
    Groups m_groups;
    eMembershipPolicy m_policy;
    shared_ptr<IOptionalContentVisibilityExpression> m_expression;
    eUsageState m_states[eventCount] = {}; // as they were when this was made, by event
};

// One group that the document lacks is enough to fail the whole tree. An operator without operands
// passes, because all_of() is true for an empty range.
bool hasLayersOf(IOptionalContent& document, const IOptionalContentVisibilityExpression& expression) {
    if (expression.getType() == IOptionalContentVisibilityExpression::eGroup)
        return document.hasGroup(expression.getGroup());
    return std::ranges::all_of(expression.getOperands(),
                               [&](const auto& operand) { return hasLayersOf(document, *operand); });
}

} // namespace

eLayerOrigin getOriginOf(const IOptionalContentDetails& details, const shared_ptr<IOptionalContent>& document) {
    if (!document)
        return eLayerOrigin::foreign;
    const shared_ptr<IOptionalContentVisibilityExpression> expression = details.getVisibilityExpression();
    const IOptionalContentDetails::Groups groups = details.getGroups();
    // As in evaluation, an expression replaces the group list. Content with neither groups nor
    // expression counts as the document's own.
    if (expression ? hasLayersOf(*document, *expression)
                   : std::ranges::all_of(groups, [&](const auto& group) { return document->hasGroup(group); }))
        return eLayerOrigin::document;
    // The groups are looked at here even if there is an expression, and one removed group is
    // enough.
    const std::vector<CPDFFarReference> removed = document->getRemovedGroups();
    const bool isRemoved = std::ranges::any_of(
        groups, [&](const auto& group) { return std::ranges::count(removed, group->getIdentity()) > 0; });
    return isRemoved ? eLayerOrigin::removed : eLayerOrigin::foreign;
}

// Content of a removed layer is shown whatever its policy says. For foreign layers the null
// content makes isVisible() use the stored states, because the document cannot answer for groups
// it does not have.
bool isShownIn(const shared_ptr<IOptionalContent>& document, const IOptionalContentDetails& details,
               eOptionalContentEvent event) {
    const eLayerOrigin origin = getOriginOf(details, document);
    return origin == eLayerOrigin::removed ||
           details.isVisible(event, origin == eLayerOrigin::document ? document : nullptr);
}

shared_ptr<IOptionalContentGroupReference> IOptionalContentGroupReference::create(const CPDFFarReference& identity) {
    return new CRCObjectSingle<COptionalContentGroupReference>(identity);
}

shared_ptr<IOptionalContentVisibilityExpression>
IOptionalContentVisibilityExpression::create(const shared_ptr<IOptionalContentGroupReference>& group) {
    if (!group)
        throwError(errBadArguments);
    return new CRCObjectSingle<COptionalContentVisibilityExpression>(group);
}

// And and Or may have no operands, but Not needs exactly one. Null operands are refused because
// evaluate() and updateHash() dereference them unchecked.
shared_ptr<IOptionalContentVisibilityExpression>
IOptionalContentVisibilityExpression::create(eType type, const Operands& operands) {
    if (type < eNot || type > eOr || (type == eNot && operands.size() != 1) ||
        std::find(operands.begin(), operands.end(), nullptr) != operands.end())
        throwError(errBadArguments);
    return new CRCObjectSingle<COptionalContentVisibilityExpression>(type, operands);
}

// The content serves to fill the stored states during construction and is not kept.
shared_ptr<IOptionalContentDetails>
IOptionalContentDetails::create(const Groups& groups, eMembershipPolicy policy,
                                const shared_ptr<IOptionalContentVisibilityExpression>& expression,
                                IOptionalContent* content) {
    return new CRCObjectSingle<COptionalContentDetails>(groups, policy, expression, content);
}

} // namespace DrunVexa
