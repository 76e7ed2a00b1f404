// Rules for copying objects out of a document: which of them go along with their holder though another copy exists.
#pragma once

#include "common/pdfobjects/pdfobject.h"

#include <map>
#include <memory>
#include <string_view>

namespace DrunVexa {

// What it answers with belongs to it. Never changes.
class IIndependentCopyDescriptor {
public:
    virtual ~IIndependentCopyDescriptor() = default;
    virtual bool copiesIndependently(const CEDLString& key) const = 0;
    // For what lies under the key; null: no rules.
    virtual const IIndependentCopyDescriptor* getKeyDescriptor(const CEDLString& key) const = 0;

    // An array's elements are under "@".
    bool copiesElementsIndependently() const { return copiesIndependently("@"); }
    const IIndependentCopyDescriptor* getElementDescriptor() const { return getKeyDescriptor("@"); }
};

// From a text such as "Type;Name;+Intent; @;-Intent;": each key ends with a semicolon; + opens the rules for what is
// under it, - closes them. Blanks in front of a key don't count. "*" is every key here, "**" every key at any depth.
// Throws errUndefined for other texts.
class CIndependentCopyDescriptor : public IIndependentCopyDescriptor {
public:
    explicit CIndependentCopyDescriptor(std::string_view text) { parse(text); }

    bool copiesIndependently(const CEDLString& key) const override;
    const IIndependentCopyDescriptor* getKeyDescriptor(const CEDLString& key) const override;

private:
    CIndependentCopyDescriptor() = default;
    void parse(std::string_view& text);

    std::map<CEDLString, std::unique_ptr<CIndependentCopyDescriptor>> m_keys; // null: no rules for what is below
    bool m_allKeys = false, m_allKeysDeep = false;
};

// The nodes of a name or number tree go along, their values' contents by no rule.
class CNameNumberTreeCopyDescriptor : public IIndependentCopyDescriptor {
public:
    bool copiesIndependently(const CEDLString&) const override { return true; }
    const IIndependentCopyDescriptor* getKeyDescriptor(const CEDLString& key) const override {
        return key == "Names" || key == "Nums" ? nullptr : this;
    }
};

} // namespace DrunVexa
