// These rules say which objects are copied along with their holder even though another store already has a copy. Such
// an independent copy can be edited without affecting others.
#pragma once

#include "common/pdfobjects/pdfobject.h"

#include <map>
#include <memory>
#include <string_view>

namespace DrunVexa {

// A descriptor never changes, and it owns the descriptors that it returns.
class IIndependentCopyDescriptor {
public:
    virtual ~IIndependentCopyDescriptor() = default;
    virtual bool copiesIndependently(const CEDLString& key) const = 0;
    // Returns the rules for the value under the key, or null if there are none.
    virtual const IIndependentCopyDescriptor* getKeyDescriptor(const CEDLString& key) const = 0;

    // The rules for an array's elements stand under the key "@".
    bool copiesElementsIndependently() const { return copiesIndependently("@"); }
    const IIndependentCopyDescriptor* getElementDescriptor() const { return getKeyDescriptor("@"); }
};

// This descriptor is parsed from a text such as "Type;Name;+Intent; @;-Intent;". Each key ends with a semicolon. A plus
// sign opens the rules for the value under a key, and a minus sign closes them. Blanks in front of a key are ignored.
// "*" stands for every key at this level, and "**" for every key at any depth. A malformed text throws errUndefined.
class CIndependentCopyDescriptor : public IIndependentCopyDescriptor {
public:
    explicit CIndependentCopyDescriptor(std::string_view text) { parse(text); }

    bool copiesIndependently(const CEDLString& key) const override;
    const IIndependentCopyDescriptor* getKeyDescriptor(const CEDLString& key) const override;

private:
    CIndependentCopyDescriptor() = default;
    void parse(std::string_view& text);

    // A null descriptor means that no rules apply below the key.
    std::map<CEDLString, std::unique_ptr<CIndependentCopyDescriptor>> m_keys;
    bool m_allKeys = false, m_allKeysDeep = false;
};

// This descriptor copies the nodes of a name or number tree independently, but applies no rules to the tree's values.
class CNameNumberTreeCopyDescriptor : public IIndependentCopyDescriptor {
public:
    bool copiesIndependently(const CEDLString&) const override { return true; }
    const IIndependentCopyDescriptor* getKeyDescriptor(const CEDLString& key) const override {
        return key == "Names" || key == "Nums" ? nullptr : this;
    }
};

} // namespace DrunVexa
