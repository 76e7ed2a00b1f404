/*
 * A recursive parser turns the rule text into a tree of key maps, and the two queries answer from
 * that tree. All levels consume the same view, so a nested parse() returns with the text at its
 * closing "-", which the caller then removes before it compares the closing key with the one it
 * opened.
 */
#include "drunvexa/pdfdoc/packing/copyrules.h"

#include "controller/edlerror.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

void skipBlanks(std::string_view& text) {
    // For a text of blanks the search gives npos, and the minimum turns that into the whole
    // length.
    text.remove_prefix(std::min(text.find_first_not_of(" \t\n\v\f\r"), text.size()));
}

std::string_view takeKey(std::string_view& text) {
    const size_t end = text.find(';');
    if (end == text.npos)
        throwError(errUndefined);
    const std::string_view key = text.substr(0, end);
    text.remove_prefix(end + 1);
    return key;
}

} // namespace

// Stops at the "-" that closes this level.
void CIndependentCopyDescriptor::parse(std::string_view& text) {
    for (skipBlanks(text); !text.empty() && text.front() != '-'; skipBlanks(text)) {
        const bool opens = text.front() == '+';
        text.remove_prefix(opens);
        const CEDLString key(takeKey(text));
        m_allKeys = m_allKeys || key == "*";
        m_allKeysDeep = m_allKeysDeep || key == "**";
        if (!opens) {
            m_keys[key] = nullptr;
            continue;
        }
        std::unique_ptr<CIndependentCopyDescriptor> below(new CIndependentCopyDescriptor);
        below->parse(text);
        // The text is empty here if the closing "-" is missing, and emplace() refuses a key that
        // this level already has.
        if (text.empty() || !m_keys.emplace(key, std::move(below)).second)
            throwError(errUndefined);
        text.remove_prefix(1);
        if (takeKey(text) != key)
            throwError(errUndefined);
    }
}

bool CIndependentCopyDescriptor::copiesIndependently(const CEDLString& key) const {
    return m_allKeys || m_allKeysDeep || m_keys.contains(key);
}

const IIndependentCopyDescriptor* CIndependentCopyDescriptor::getKeyDescriptor(const CEDLString& key) const {
    // A key listed by name takes precedence over "*", even if its descriptor is null.
    if (const auto found = m_keys.find(key); found != m_keys.end())
        return found->second.get();
    if (m_allKeys)
        return m_keys.at("*").get();
    return m_allKeysDeep ? this : nullptr;
}

} // namespace DrunVexa
