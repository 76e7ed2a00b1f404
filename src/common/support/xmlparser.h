// DizXMLParser: reads XML and calls the functions that a client registered for each element. Namespaces that the client
// doesn't know are passed over or refused by the rules of Markup Compatibility, see markupcompatibility.h.
#pragma once

#include "common/support/childvalidation.h"
#include "common/support/dizname.h"
#include "common/support/markupcompatibility.h"
#include "controller/values/hashtable.h"

#include <exception>
#include <unordered_map>
#include <vector>

struct XML_ParserStruct;

namespace DIZ {

class DizXMLParser;
class IInputStream;

struct DizXMLAttribute {
    DizName localName;
    DizName namespaceUri; // the element's when written without a prefix
    bool prefixed;
    bool preserved;    // of a namespace to ignore, but kept by its document's wish
    const char* value; // UTF-8, valid during the call
};
using DizXMLAttributes = std::vector<DizXMLAttribute>;

// Without the blanks, tabs and line ends around it.
std::string_view trimXMLSpace(std::string_view text);

// A negative result makes the reader skip the element's content and its end. The namespace may be null.
using DizStartFunction = int32_t (*)(DizXMLParser& reader, DizName localName, DizName namespaceUri,
                                     const DizXMLAttributes& attributes);
using DizEndFunction = void (*)(DizXMLParser& reader, DizName localName, DizName namespaceUri);
// Text comes in pieces. utf8Length: bytes of the piece in the document.
using DizCharactersFunction = void (*)(DizXMLParser& reader, CEDLWString text, uint32_t utf8Length);

// The functions of one element, each null where there is nothing to do.
struct DizElmFunc {
    DizName name = nullptr;
    DizStartFunction start = nullptr;
    DizEndFunction end = nullptr;
    DizCharactersFunction characters = nullptr;
};

// The elements that a client knows, by namespace.
class CNameSpaceTbl {
public:
    // The later record of a name counts. The last record has no name.
    void addElements(DizName namespaceUri, const DizElmFunc* elements);

    // Null for a namespace without elements; a record without functions for an unknown one.
    const DizElmFunc* find(DizName namespaceUri, DizName localName) const;

private:
    std::unordered_map<DizName, CHashTable<DizName, DizElmFunc>> m_namespaces;
};

// One thread at a time. Errors, those that the functions throw too, leave parse_stream; then only reset() is allowed.
class DizXMLParser {
public:
    DizXMLParser();
    ~DizXMLParser();
    DizXMLParser(const DizXMLParser&) = delete;
    DizXMLParser& operator=(const DizXMLParser&) = delete;

    // The client's; null or empty unless set. They stay through a reset.
    void* m_context = nullptr;
    const CNameSpaceTbl* m_nameSpaceTbl = nullptr; // needed
    DizStartFunction m_preStartHook = nullptr;     // before an element's own functions
    DizEndFunction m_preEndHook = nullptr;
    DizStartFunction m_defaultStartHandler = nullptr; // for elements without functions of their own
    DizEndFunction m_defaultEndHandler = nullptr;
    DizCharactersFunction m_defaultCharactersHandler = nullptr;
    void (*m_namespaceDeclHook)(DizXMLParser& reader, DizName prefix, DizName namespaceUri) = nullptr;
    // The defaults are called for every element, before its own functions, and the namespace hook is called.
    bool m_callDefaultsAlways = true;

    // Ends with null; without a list every namespace is understood. A reset clears it.
    const DizName* m_understoodNamespaces = nullptr;

    // Reads a document, or a piece of one: final is set with the last. The name is for messages.
    void parse_stream(const shared_ptr<IInputStream>& stream, const CEDLString& name, bool final);
    // The same for a closed stream, which it opens and closes. Here a document that ends too early is an error even
    // when its last piece is empty.
    void parse_document(const shared_ptr<IInputStream>& stream, const CEDLString& name, bool final = true);
    // From a function: nothing more of the document is wanted, and parse_stream returns.
    void stop();
    // Makes the reader ready for the next document.
    void reset();

    // From a start function: what its element may contain. The rules must outlive the element.
    void pushChildValidation(DizName elementName, const DizChildRules& rules);

    // The prefixes in scope, and which namespaces are understood.
    const DizMarkupCompatibility& getCompatibility() const { return m_compatibility; }

private:
    struct Name {
        DizName localName, namespaceUri;
    };
    struct ChildScope {
        CChildValidation validation;
        uint32_t depth;
        size_t checkedBy; // the scope that is shown the children: this one, or that around a chosen alternative
    };
    struct Callbacks;

    void createParser();
    Name intern(const char* expatName);
    void parseBlock(int32_t count, bool final, const CEDLString& name);

    void startElement(const char* name, const char** attributes);
    void endElement(const char* name);
    void characters(const char* text, int length);
    void startNamespace(const char* prefix, const char* uri);
    void endNamespace(const char* prefix);

    void processAttributes(const Name& element, const char** attributes);
    void checkChild(DizName localName);
    void callStart(const Name& element);
    void callEnd(const Name& element);
    void skipContent();

    XML_ParserStruct* m_parser = nullptr;
    std::exception_ptr m_failure; // of a function; thrown again when Expat has returned
    bool m_stopped = false;
    bool m_hadEvent = false; // since the last block was handed to Expat
    // Saves the lock of the process's name table. The keys point into interned names.
    std::unordered_map<std::string_view, Name> m_knownNames;

    uint32_t m_depth = 0;
    bool m_skipping = false;
    uint32_t m_skipDepth = 0; // of the element that is skipped
    const DizElmFunc* m_currentEntry = nullptr;
    DizXMLAttributes m_attributes;
    DizMarkupCompatibility m_compatibility;
    std::vector<uint32_t> m_unwrapped; // depths of elements that only their content is read of
    std::vector<ChildScope> m_childScopes;
};

} // namespace DIZ
