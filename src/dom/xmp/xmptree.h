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
    CEDLString value = {}; // of a leaf: that of other nodes is never written
    std::vector<CXMPAttribute> attributes = {};
    std::vector<CXMPNode> children = {};

    void setAttribute(const CXMPName& attribute, const CEDLString& text);
    CXMPNode& appendChild(CXMPNode child) { return children.emplace_back(std::move(child)); }
    CXMPNode& findOrCreateChild(const CXMPName& child);
    // The first of this node and those below it, in document order; or null.
    CXMPNode* findNode(const CXMPName& wanted);
    // At any depth below this node. Without a local name: all of the namespace.
    void removeNodes(const CXMPName& unwanted);
    void replaceNamespace(std::string_view oldUri, std::string_view newUri);
};

// By namespace: the prefix that a packet declared last.
using XMPPrefixes = std::map<std::string_view, std::string_view>;

// Gives the packet's top element; what follows that is not read. Throws for malformed XML, a document type, an element
// in no namespace, and a packet that is absurdly long or deep.
CXMPNode parseXMPPacket(const shared_ptr<IInputStream>& stream, XMPPrefixes& prefixes);

// Always well-formed: characters that XML doesn't allow are left out.
CEDLString writeXMPPacket(const CXMPNode& top, const XMPPrefixes& prefixes, uint32_t padding);

} // namespace DIZ
