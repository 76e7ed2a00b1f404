// The layers that an annotation belongs to.
#include "drunvexa/pdfdoc/annotations/annotationcommon.h"

#include "controller/attempt.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

using Expression = IOptionalContentVisibilityExpression;

// Operands may name one array again and again, so that a few objects stand for a tree without end. The content of pages
// has the same bounds. No plan has so many layers, nor does anybody nest their conditions so deep.
constexpr int mostExpressionNodes = 10'000, deepestExpression = 32;

// A reader serves one entry. The count in m_nodes runs on over the whole expression, so a reader
// kept for a second entry would start with part of its allowance used up.
class CMembershipReader {
public:
    explicit CMembershipReader(IPDFObjectStore& store) : m_store(store) {}

    // Takes a membership dictionary or a plain reference to a group. An entry that is no /OCMD
    // goes to readGroup unresolved, and counts as a membership of that one group. If it is no
    // usable reference either, the result is null.
    shared_ptr<IOptionalContentDetails> read(const shared_ptr<IPDFObject>& entry, IOptionalContent* content) {
        const shared_ptr<IPDFDictionary> membership = asDictionary(resolveIn(m_store, entry));
        if (!membership || nameOf(membership->get("Type")) != "OCMD") {
            const auto group = readGroup(entry);
            return group ? IOptionalContentDetails::create({group}, eMembershipAnyOn, nullptr, content) : nullptr;
        }
        IOptionalContentDetails::Groups groups;
        const auto add = [&](const shared_ptr<IPDFObject>& value) {
            if (const auto group = readGroup(value))
                groups.push_back(group);
        };
        // Resolving only tells a list from a single entry here. The entries themselves go to add
        // unresolved, since a group is known by its reference and not by its dictionary.
        if (const auto list = dynamicCast<IPDFArray>(resolveIn(m_store, membership->get("OCGs")))) {
            for (uint32_t i = 0; i < list->getLength(); ++i)
                add(list->get(i));
        } else {
            add(membership->get("OCGs"));
        }
        constexpr std::string_view policies[] = {"AllOn", "AnyOn", "AnyOff", "AllOff"};
        // A name's position is cast to the policy, so both must keep the same order: /AnyOff is at
        // 2. A missing or unknown name gives eMembershipAnyOn.
        const auto named = std::ranges::find(policies, nameOf(membership->get("P")));
        const auto policy = named == std::end(policies) ? eMembershipAnyOn : eMembershipPolicy(named - policies);
        return IOptionalContentDetails::create(groups, policy, readExpression(membership->get("VE"), 0), content);
    }

private:
    CEDLString nameOf(const shared_ptr<IPDFObject>& value) const {
        const auto name = dynamicCast<IPDFName>(resolveIn(m_store, value));
        return name ? name->getValue() : CEDLString();
    }

    // Returns null for what is no reference.
    shared_ptr<IOptionalContentGroupReference> readGroup(const shared_ptr<IPDFObject>& value) const {
        auto far = dynamicCast<IPDFFarReference>(value);
        // A reference to an object that the store lacks leaves far null, so that group is dropped.
        if (const auto near = dynamicCast<IPDFReference>(value); near && m_store.hasObject(near))
            far = m_store.getFarReference(near);
        return far ? IOptionalContentGroupReference::create(far->getValue()) : nullptr;
    }

    // Returns null for a malformed one.
    shared_ptr<Expression> readExpression(const shared_ptr<IPDFObject>& value, int depth) {
        // This null travels up through the operand lists to the root, so an expression beyond the
        // bounds is dropped whole and not cut short. The groups and the policy still count.
        if (++m_nodes > mostExpressionNodes || depth > deepestExpression)
            return nullptr;
        const auto list = dynamicCast<IPDFArray>(resolveIn(m_store, value));
        if (!list) {
            const auto group = readGroup(value);
            return group ? Expression::create(group) : nullptr;
        }
        constexpr std::string_view operators[] = {"Not", "And", "Or"};
        // An empty list, or one with an operator and no operands, gets an empty name here and so
        // matches no operator.
        const auto named = std::ranges::find(operators, list->getLength() > 1 ? nameOf(list->get(0)) : "");
        if (named == std::end(operators) || (*named == "Not" && list->getLength() != 2))
            return nullptr;
        Expression::Operands operands;
        for (uint32_t i = 1; i < list->getLength(); ++i) {
            operands.push_back(readExpression(list->get(i), depth + 1));
            if (!operands.back())
                return nullptr;
        }
        // /And is at 1 and becomes eNot + 1, so the enumerators must follow the order of the
        // names.
        return Expression::create(Expression::eType(Expression::eNot + (named - operators)), operands);
    }

    IPDFObjectStore& m_store;
    int m_nodes = 0;
};

} // namespace

shared_ptr<IOptionalContentDetails>
readOptionalContentDetails(IPDFObjectStore& store, const shared_ptr<IPDFObject>& entry, IOptionalContent* content) {
    // Layers that the document doesn't list hide nothing.
    return attempt([&] { return CMembershipReader(store).read(entry, content); });
}

} // namespace DrunVexa
