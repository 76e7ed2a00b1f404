// The XML elements of an XMP packet as a tree, with its reader and writer. RDF is not interpreted here.
#pragma once

#include "controller/edlobject.h"
#include "controller/text/edlstring.h"

#include <map>
#include <string_view>
#include <vector>

namespace DIZ {

class IInputStream;

// The texts are constants or interned names, so they outlive every tree.
struct CXMPName {
    std::string_view namespaceUri, localName;
    bool operator==(const CXMPName&) const = default;
};

struct CXMPAttribute {
    CXMPName name;
    CEDLString value;
};

// References to a node's children last until it gains or loses one.
struct CXMPNode {
    CXMPName name;
    CEDLString value = {}; // Only a leaf's value is ever written.
    std::vector<CXMPAttribute> attributes = {};
    std::vector<CXMPNode> children = {};

    void setAttribute(const CXMPName& attribute, const CEDLString& text);
    CXMPNode& appendChild(CXMPNode child) { return children.emplace_back(std::move(child)); }
    CXMPNode& findOrCreateChild(const CXMPName& child);
    // Returns the first match among this node and its descendants, in document order, or null.
    CXMPNode* findNode(const CXMPName& wanted);
    // Removes the matches at any depth below this node. An empty local name matches the whole namespace.
    void removeNodes(const CXMPName& unwanted);
    void replaceNamespace(std::string_view oldUri, std::string_view newUri);
};

// This maps each namespace to the prefix that the packet last declared for it.
using XMPPrefixes = std::map<std::string_view, std::string_view>;

// Returns the packet's top element, and doesn't read what follows it. Throws for malformed XML, a document type
// declaration, an element without a namespace, and a packet that is absurdly long or deep.
CXMPNode parseXMPPacket(const shared_ptr<IInputStream>& stream, XMPPrefixes& prefixes);

// The result is always well-formed, because characters that XML doesn't allow are left out.
CEDLString writeXMPPacket(const CXMPNode& top, const XMPPrefixes& prefixes, uint32_t padding);

} // namespace DIZ
