// DizXMLParser reads XML and calls the functions that a client has registered for each element. Namespaces that the
// client doesn't know are skipped or refused by the rules of Markup Compatibility (markupcompatibility.h).
#pragma once

#include "common/support/childvalidation.h"
#include "common/support/dizname.h"
#include "common/support/markupcompatibility.h"
#include "controller/values/hashtable.h"
#include "platform/workbudget.h"

#include <exception>
#include <unordered_map>
#include <vector>

struct XML_ParserStruct;

namespace DIZ {

class DizXMLParser;
class IInputStream;

struct DizXMLAttribute {
    DizName localName;
    DizName namespaceUri; // An attribute without a prefix has its element's namespace.
    bool prefixed;
    bool preserved;    // The namespace is ignorable, but the document asks to preserve the attribute.
    const char* value; // The text is UTF-8 and valid during the call.
};
using DizXMLAttributes = std::vector<DizXMLAttribute>;

// Returns the text without the blanks, tabs and line ends around it.
std::string_view trimXMLSpace(std::string_view text);

// A negative result makes the reader skip the element's content and its end. The namespace may be null.
using DizStartFunction = int32_t (*)(DizXMLParser& reader, DizName localName, DizName namespaceUri,
                                     const DizXMLAttributes& attributes);
using DizEndFunction = void (*)(DizXMLParser& reader, DizName localName, DizName namespaceUri);
// Text arrives in pieces. utf8Length is the number of bytes that the piece has in the document.
using DizCharactersFunction = void (*)(DizXMLParser& reader, CEDLWString text, uint32_t utf8Length);

// These are the functions of one element. Each is null where there is nothing to do.
struct DizElmFunc {
    DizName name = nullptr;
    DizStartFunction start = nullptr;
    DizEndFunction end = nullptr;
    DizCharactersFunction characters = nullptr;
};

// This table holds the elements that a client knows, by namespace.
class CNameSpaceTbl {
public:
    // The list ends with a record without a name. A later record for the same name replaces the earlier one.
    void registerElements(DizName namespaceUri, const DizElmFunc* elements);

    // Returns null for a namespace that has no elements, and a record without functions for an unknown element.
    const DizElmFunc* find(DizName namespaceUri, DizName localName) const;

private:
    std::unordered_map<DizName, CHashTable<DizName, DizElmFunc>> m_namespaces;
};

// Only one thread at a time may use a parser. Errors, including those that the client's functions throw, leave
// parse_stream; after that only reset() may be called.
class DizXMLParser {
public:
    DizXMLParser();
    ~DizXMLParser();
    DizXMLParser(const DizXMLParser&) = delete;
    DizXMLParser& operator=(const DizXMLParser&) = delete;

    // The client sets these members, which are null by default. A reset keeps them.
    void* m_context = nullptr;
    const CNameSpaceTbl* m_nameSpaceTbl = nullptr; // The table is required.
    DizStartFunction m_preStartHook = nullptr;     // The hooks are called before an element's own functions.
    DizEndFunction m_preEndHook = nullptr;
    DizStartFunction m_defaultStartHandler = nullptr; // The defaults serve elements without functions of their own.
    DizEndFunction m_defaultEndHandler = nullptr;
    DizCharactersFunction m_defaultCharactersHandler = nullptr;
    void (*m_namespaceDeclHook)(DizXMLParser& reader, DizName prefix, DizName namespaceUri) = nullptr;
    // When this is set, the defaults are called for every element, before its own functions, and so is the namespace
    // hook.
    bool m_callDefaultsAlways = true;
    // What is made of the document may take so many bytes of memory. More is errTooMuchWork. It is estimated until the
    // estimate gets there, and only then measured.
    // Whoever reads long documents sets it by their size in the file.
    uint64_t m_mostMemory = platform::most_memory_for(0);

    // The list ends with null. Without a list every namespace is understood. A reset clears it.
    const DizName* m_understoodNamespaces = nullptr;

    // Reads a document, or a piece of one. `final` is set for the last piece. The name is used in error messages.
    void parse_stream(const shared_ptr<IInputStream>& stream, const CEDLString& name, bool final);
    // Works like parse_stream, but opens and closes the stream. Here a document that ends too early is an error even
    // when its last piece is empty.
    void parse_document(const shared_ptr<IInputStream>& stream, const CEDLString& name, bool final = true);
    // Returns how many bytes have been read since the last reset.
    uint64_t getByteCount() const { return m_byteCount; }
    // A client's function calls this when it wants nothing more of the document. parse_stream then returns.
    void stop();
    // Makes the reader ready for the next document.
    void reset();

    // A start function calls this to say what its element may contain. The rules must outlive the element.
    void pushChildValidation(DizName elementName, const DizChildRules& rules);

    // The result knows the prefixes in scope, and which namespaces are understood.
    const DizMarkupCompatibility& getCompatibility() const { return m_compatibility; }

private:
    struct Name {
        DizName localName, namespaceUri;
    };
    struct ChildScope {
        CChildValidation validation;
        uint32_t depth;
        size_t checkedBy; // This scope checks the children: it is this one, or the one around a chosen alternative.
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
    void countMemory(uint64_t bytes);

    XML_ParserStruct* m_parser = nullptr;
    std::exception_ptr m_failure; // A client's function threw this. It is thrown again when Expat has returned.
    uint64_t m_byteCount = 0;
    bool m_stopped = false;
    bool m_hadEvent = false; // An event has come since the last block was handed to Expat.
    // This cache saves locking the process's name table. Its keys point into interned names.
    std::unordered_map<std::string_view, Name> m_knownNames;

    uint64_t m_memory = 0; // The estimate so far, or what the heap had at the last look and the estimate since.
    uint32_t m_depth = 0;
    bool m_skipping = false;
    uint32_t m_skipDepth = 0; // This is the depth of the element that is being skipped.
    const DizElmFunc* m_currentEntry = nullptr;
    DizXMLAttributes m_attributes;
    DizMarkupCompatibility m_compatibility;
    std::vector<uint32_t> m_unwrapped; // These are the depths of elements of which only the content is read.
    std::vector<ChildScope> m_childScopes;
};

} // namespace DIZ
