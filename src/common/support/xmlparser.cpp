/*
 * Feeds streams to Expat block by block and passes its events on to the client's handlers, which
 * are looked up by namespace and local name. On the way, startElement applies markup
 * compatibility, which may skip an element or unwrap it so that its children count as its
 * parent's, and checks children against the rules of their parent. m_depth ties this together:
 * skipping, unwrapped elements and child scopes each note the depth of their element, and
 * endElement finds them by it. Exceptions from handlers are kept until Expat has returned. An
 * estimate of the memory in use limits what a document can make the client build.
 */
#include "common/support/xmlparser.h"

#include "common/support/xmlattributes.h"

#include "controller/edlerror.h"
#include "controller/streams/edlstream.h"
#include "controller/hostservices.h"
#include "controller/text/textencoding.h"
#include "platform/memory.h"

#include <algorithm>
#include <cstring>
#include <expat.h>
#include <new>

namespace DIZ {

namespace {

constexpr char separator = '|'; // It stands between the namespace and the local name, which can't hold it.
constexpr int32_t firstBlockSize = 32768;
// No path has so many points. But a zip package can unpack a thousand times its size into one attribute.
constexpr int32_t longestToken = 1 << 27;

bool isXMLSpaceOrLang(const DizXMLAttribute& attribute) {
    static const DizName space = dizInternName("space"), lang = dizInternName("lang");
    return attribute.namespaceUri == xmlNamespace() && (attribute.localName == space || attribute.localName == lang);
}

// Reads a whole block, or less at the end of the stream or before an error.
int32_t readBlock(IInputStream& stream, char* buffer, int32_t size, std::exception_ptr& error) {
    int32_t filled = 0;
    try {
        while (filled < size) {
            const int32_t count = stream.read(buffer + filled, size - filled);
            // The error is thrown and caught right here, so that the caller gets it together with
            // the bytes read before it.
            if (count < 0)
                throwExplained(errRead, "DIZ::DizXMLParser::parse_stream", "xps_in: error reading xps stream!");
            if (count == 0)
                break;
            filled += count;
        }
    } catch (const IEDLError&) {
        error = std::current_exception();
    }
    return filled;
}

DizName internOrNull(const char* text) { return text ? dizInternName(text) : nullptr; }

} // namespace

std::string_view trimXMLSpace(std::string_view text) {
    constexpr std::string_view space = " \t\n\r";
    // For a text of nothing but space, find_first_not_of gives npos, which the minimum turns into
    // the full size. Below, npos + 1 wraps to 0, and the result is empty.
    text.remove_prefix(std::min(text.find_first_not_of(space), text.size()));
    return text.substr(0, text.find_last_not_of(space) + 1);
}

// The array ends with an entry whose name is null.
void CNameSpaceTbl::registerElements(DizName namespaceUri, const DizElmFunc* elements) {
    for (auto& table = m_namespaces[namespaceUri]; elements->name; ++elements)
        table.set(elements->name, *elements);
}

// Returns null only for a namespace without a table. Otherwise there is an entry even for an
// unknown name, so callers must test its functions before they call them.
const DizElmFunc* CNameSpaceTbl::find(DizName namespaceUri, DizName localName) const {
    const auto at = m_namespaces.find(namespaceUri);
    return at == m_namespaces.end() ? nullptr : &at->second.get(localName);
}

// Exceptions can't cross Expat, which is written in C. The first one is kept and Expat is stopped, but it may still
// make calls on its way out.
struct DizXMLParser::Callbacks {
    template<class Function> static void run(void* reader, Function&& function) {
        auto& self = *static_cast<DizXMLParser*>(reader);
        // Calls that Expat still makes after a failure or a stop are dropped here, so the first
        // exception is not overwritten.
        if (self.m_failure || self.m_stopped)
            return;
        self.m_hadEvent = true;
        try {
            function(self);
        } catch (...) {
            self.m_failure = std::current_exception();
            XML_StopParser(self.m_parser, XML_FALSE);
        }
    }
    static void start(void* reader, const char* name, const char** attributes) {
        run(reader, [=](DizXMLParser& self) { self.startElement(name, attributes); });
    }
    static void end(void* reader, const char* name) {
        run(reader, [=](DizXMLParser& self) { self.endElement(name); });
    }
    static void characters(void* reader, const char* text, int length) {
        run(reader, [=](DizXMLParser& self) { self.characters(text, length); });
    }
    static void startNamespace(void* reader, const char* prefix, const char* uri) {
        run(reader, [=](DizXMLParser& self) { self.startNamespace(prefix, uri); });
    }
    static void endNamespace(void* reader, const char* prefix) {
        run(reader, [=](DizXMLParser& self) { self.endNamespace(prefix); });
    }
    static void startDoctype(void* reader, const char*, const char*, const char*, int) {
        // Expat reports the doctype before it reads the declarations in it, so no entity of the
        // document is ever defined.
        run(reader, [](DizXMLParser&) { throwError(errDTD); });
    }
};

DizXMLParser::DizXMLParser() : m_compatibility(m_understoodNamespaces) { createParser(); }

DizXMLParser::~DizXMLParser() { XML_ParserFree(m_parser); }

void DizXMLParser::createParser() {
    // With a separator, Expat reports a name in a namespace as "uri|local", which intern() takes
    // apart.
    m_parser = XML_ParserCreateNS(nullptr, separator);
    if (!m_parser)
        throw std::bad_alloc();
    XML_SetUserData(m_parser, this);
    XML_SetElementHandler(m_parser, Callbacks::start, Callbacks::end);
    XML_SetCharacterDataHandler(m_parser, Callbacks::characters);
    XML_SetNamespaceDeclHandler(m_parser, Callbacks::startNamespace, Callbacks::endNamespace);
    XML_SetStartDoctypeDeclHandler(m_parser, Callbacks::startDoctype);
}

void DizXMLParser::reset() {
    // The pointer is cleared first, so that the destructor doesn't free the parser twice when
    // createParser throws. The handlers, m_nameSpaceTbl and m_knownNames outlive a reset.
    XML_ParserFree(std::exchange(m_parser, nullptr));
    m_failure = nullptr;
    m_stopped = false;
    m_understoodNamespaces = nullptr;
    m_byteCount = m_memory = m_depth = m_skipDepth = 0;
    m_skipping = false;
    m_currentEntry = nullptr;
    m_compatibility.clear();
    m_unwrapped.clear();
    m_childScopes.clear();
    createParser();
}

void DizXMLParser::parseBlock(int32_t count, bool final, const CEDLString& name) {
    const bool parsed = XML_ParseBuffer(m_parser, count, final) == XML_STATUS_OK;
    // The order matters. A stopped parser reports an error as well, so the kept exception must be
    // thrown before Expat's own error is looked at, and a stop that the client wanted must not
    // count as an error.
    if (m_failure)
        std::rethrow_exception(m_failure);
    if (!parsed && XML_GetErrorCode(m_parser) == XML_ERROR_NO_MEMORY)
        throwError(errOutOfMemory);
    if (!parsed && !m_stopped)
        throwError(errXMLParser, name, int64_t(XML_GetCurrentLineNumber(m_parser)),
                   int64_t(XML_GetCurrentColumnNumber(m_parser)), XML_ErrorString(XML_GetErrorCode(m_parser)));
}

// Expat scans an unfinished token again with every block. So that a long attribute doesn't cost the square of its
// length, blocks double while they bring no event.
void DizXMLParser::parse_stream(const shared_ptr<IInputStream>& stream, const CEDLString& name, bool final) {
    int32_t blockSize = firstBlockSize;
    for (bool first = true; !m_stopped; first = false) {
        auto* buffer = static_cast<char*>(XML_GetBuffer(m_parser, blockSize));
        if (!buffer)
            throwError(errOutOfMemory);
        std::exception_ptr error; // What came before it is parsed first.
        const int32_t count = readBlock(*stream, buffer, blockSize, error);
        m_byteCount += uint64_t(count);
        if (error) {
            // A syntax error in the part before the read error is thrown in its place. When the
            // client stops within that part, the read error no longer matters.
            parseBlock(count, false, name);
            if (m_stopped)
                return;
            std::rethrow_exception(error);
        }
        // An empty stream is not shown to Expat at all, not even as the end of the document.
        if (first && count == 0)
            return;
        m_hadEvent = false;
        platform::follow_heap_growth();
        parseBlock(count, final && count == 0, name);
        if (count == 0)
            return;
        // Blocks grow from 2^15 to 2^27 bytes in twelve doublings. So a token is given up after 13
        // blocks without an event, which are about 268 million bytes.
        if (!m_hadEvent && blockSize >= longestToken)
            throwError(errTooMuchWork, "an attribute in " + name + " has no end");
        blockSize = m_hadEvent ? firstBlockSize : 2 * blockSize;
    }
}

void DizXMLParser::parse_document(const shared_ptr<IInputStream>& stream, const CEDLString& name, bool final) {
    stream->open();
    try {
        parse_stream(stream, name, false);
        // The end is told apart from the stream because parse_stream returns early for an empty
        // one. Expat needs a buffer before XML_ParseBuffer, even for zero bytes, and gives none
        // once it has finished.
        if (final && !m_stopped && XML_GetBuffer(m_parser, 1))
            parseBlock(0, true, name);
    } catch (...) {
        stream->close();
        throw;
    }
    stream->close();
}

void DizXMLParser::stop() {
    m_stopped = true;
    XML_StopParser(m_parser, XML_FALSE);
}

// Must be called while the element's start is being handled. m_depth is then still the element's
// own depth, by which endElement finds the scope again.
void DizXMLParser::pushChildValidation(DizName elementName, const DizChildRules& rules) {
    // An alternative stands in the scope of its alternatives, and that in the scope of their owner.
    const size_t count = m_childScopes.size();
    // For example, an owner at depth 4 has its alternatives at depth 5 and one alternative at
    // depth 6. The children of that alternative are then checked by the owner's scope. Any other
    // scope checks its own children, by its own index.
    const bool passesOn =
        rules.count == DizChildRules::Count::asForOwner && count >= 2 && m_childScopes[count - 2].depth + 2 == m_depth;
    m_childScopes.push_back({{elementName, rules}, m_depth, passesOn ? m_childScopes[count - 2].checkedBy : count});
}

DizXMLParser::Name DizXMLParser::intern(const char* expatName) {
    const std::string_view text = expatName;
    if (const auto known = m_knownNames.find(text); known != m_knownNames.end())
        return known->second;
    // The last separator is the right one, since a URI may hold the character but a local name
    // can't. Without a namespace, split + 1 wraps to 0 and the whole text is the local name.
    const size_t split = text.rfind(separator);
    Name name{dizInternName(text.substr(split + 1)), nullptr};
    if (split != text.npos)
        name.namespaceUri = dizInternName(text.substr(0, split));
    // The key is taken from the interned text because expatName belongs to Expat and doesn't
    // outlast the callback.
    m_knownNames.emplace(dizInternName(text)->text, name);
    constexpr uint64_t perName = 300;
    countMemory(perName + 2 * text.size());
    return name;
}

// A few kilobytes of a package can unpack to elements without end.
void DizXMLParser::countMemory(uint64_t bytes) {
    constexpr uint64_t perOpenElement = 1500;
    m_memory += bytes;
    // Open elements are counted by the depth and not in m_memory, so their share is given back
    // when they close. At depth 1000 it is 1.5 million bytes.
    if (m_memory + m_depth * perOpenElement <= m_mostMemory)
        return;
    // The estimate is for the worst of documents. Most have needed less up to here, which the heap knows.
    const uint64_t used = platform::heap_in_use();
    // The measured use replaces the estimate, and counting goes on from there. A heap that reports
    // 0 can't correct the estimate, so the limit then holds as it is.
    m_memory = used + bytes;
    if (used == 0 || m_memory + m_depth * perOpenElement > m_mostMemory)
        throwError(errTooMuchWork, "a few bytes would fill the memory");
}

void DizXMLParser::startElement(const char* name, const char** attributes) {
    if (!m_nameSpaceTbl)
        throwError(errUndefined);
    if (m_skipping) {
        // Within skipped content only the depth is kept up, so that endElement recognises the end
        // of the skipped element.
        ++m_depth;
        return;
    }
    constexpr uint64_t perElement = 300;
    countMemory(perElement);
    const Name element = intern(name);
    // This comes before the namespace is judged, because the element's own attributes may declare
    // that namespace ignorable.
    processAttributes(element, attributes);

    if (!m_compatibility.isUnderstood(element.namespaceUri)) {
        if (m_compatibility.unwrapsElement(element.namespaceUri, element.localName)) {
            // These attributes hold for the content, which now belongs to another element.
            const auto at = std::find_if(m_attributes.begin(), m_attributes.end(), isXMLSpaceOrLang);
            if (at != m_attributes.end())
                throwError(errInvalidAttribute, at->localName->text, element.localName->text);
            // Its children count as those of its parent.
            if (!m_childScopes.empty() && m_childScopes.back().depth + 1 == m_depth) {
                // The copy is one level deeper but keeps checkedBy, so the children of the
                // unwrapped element are checked and counted in the parent's original scope.
                m_childScopes.push_back(m_childScopes.back());
                ++m_childScopes.back().depth;
            }
            m_unwrapped.push_back(m_depth++);
            return;
        }
        if (!m_compatibility.isIgnorable(element.namespaceUri)) {
            if (!element.namespaceUri)
                throwError(errNamespace);
            throwError(errNamespace, element.namespaceUri->text);
        }
        // This must come before the depth rises, since it notes the element's own depth.
        skipContent();
        ++m_depth;
        return;
    }
    checkChild(element.localName);
    // The depth rises only after the call, so that a scope pushed by the start function gets the
    // depth of this element.
    callStart(element);
    ++m_depth;
}

void DizXMLParser::endElement(const char* name) {
    // Now the depth is the same as when this element started, and the comparisons below rely on
    // that.
    --m_depth;
    m_compatibility.endElement(m_depth);
    if (m_skipping) {
        m_skipping = m_skipDepth != m_depth;
        // Its start function may have pushed a scope before it refused the content.
        if (!m_childScopes.empty() && m_childScopes.back().depth == m_depth)
            m_childScopes.pop_back();
        return;
    }
    if (!m_unwrapped.empty() && m_unwrapped.back() == m_depth) {
        m_unwrapped.pop_back();
        // This is only the copy made in startElement, so nothing is checked for completeness. The
        // original scope does that when the parent ends.
        if (!m_childScopes.empty() && m_childScopes.back().depth == m_depth)
            m_childScopes.pop_back();
        return;
    }
    if (!m_childScopes.empty() && m_childScopes.back().depth == m_depth) {
        // A missing child throws here, before the element's end function runs.
        m_childScopes.back().validation.checkComplete();
        m_childScopes.pop_back();
    }
    callEnd(intern(name));
}

void DizXMLParser::characters(const char* text, int length) {
    const DizCharactersFunction own = m_currentEntry ? m_currentEntry->characters : nullptr;
    const DizCharactersFunction general =
        m_callDefaultsAlways || !m_currentEntry ? m_defaultCharactersHandler : nullptr;
    if (!own && !general)
        return;
    // Each byte of UTF-8 gives at most one wide character, which takes up to four bytes.
    countMemory(4 * uint64_t(length));
    CEDLWString wide;
    dizUtf8ToWide(text, size_t(length), wide);
    // The general handler goes first because the text is moved into the other one. Both get the
    // length in bytes of UTF-8, not in wide characters. Expat may split one run of text over
    // several calls.
    if (general)
        general(*this, wide, uint32_t(length));
    if (own)
        own(*this, std::move(wide), uint32_t(length));
}

void DizXMLParser::startNamespace(const char* prefix, const char* uri) {
    // Expat passes a null prefix for the default namespace, and a null URI when a declaration is
    // taken back. It reports declarations before the start of their element, so they already hold
    // for its attributes.
    const DizName name = internOrNull(prefix), namespaceUri = internOrNull(uri);
    if (namespaceUri && m_callDefaultsAlways && m_namespaceDeclHook)
        m_namespaceDeclHook(*this, name, namespaceUri);
    m_compatibility.startNamespace(name, namespaceUri);
}

void DizXMLParser::endNamespace(const char* prefix) { m_compatibility.endNamespace(internOrNull(prefix)); }

void DizXMLParser::processAttributes(const Name& element, const char** attributes) {
    static const DizName requires_ = dizInternName("Requires");
    m_attributes.clear();
    bool postponed = false;
    // Expat gives names and values in turn, ended by a null name.
    for (const char** next = attributes; *next; next += 2) {
        const Name name = intern(next[0]);
        const bool prefixed = name.namespaceUri != nullptr;
        // An attribute without a prefix is treated as if it were in the namespace of its element.
        const DizName namespaceUri = prefixed ? name.namespaceUri : element.namespaceUri;

        // "Requires" is no control attribute. It goes on to the handlers with the ordinary ones.
        if (DizMarkupCompatibility::isCompatibilityNamespace(namespaceUri) && name.localName != requires_) {
            if (!DizMarkupCompatibility::isControlAttribute(name.localName))
                throwError(errInvalidAttribute, name.localName->text, element.localName->text);
            if (!prefixed)
                throwError(errUnprefixedAttribute, element.localName->text, name.localName->text);
            m_compatibility.readControlAttribute(name.localName, next[1], m_depth);
            continue;
        }
        bool preserved = false;
        if (!m_compatibility.isUnderstood(namespaceUri)) {
            if (!m_compatibility.isIgnorable(namespaceUri)) {
                // The declaration may still come.
                if (m_compatibility.hasIgnorable(m_depth))
                    throwError(errNamespace, namespaceUri ? namespaceUri->text : CEDLString());
                postponed = true;
                continue;
            }
            preserved = m_compatibility.keepsAttribute(namespaceUri, name.localName);
            if (!preserved)
                continue;
        }
        // Two characters may name a glyph, and four a point. The first short values, such as a colour, are counted with
        // the element: a regular drawing has millions of them.
        constexpr uint64_t perCharacter = 12, perAttribute = 100;
        constexpr size_t shortLength = 16, countedWithElement = 3;
        // A value of up to 16 characters costs nothing among the first three attributes. A fourth
        // one of 20 characters costs 12 * 4 + 100 = 148.
        countMemory(perCharacter * (std::max(std::strlen(next[1]), shortLength) - shortLength) +
                    (m_attributes.size() < countedWithElement ? 0 : perAttribute));
        // The value is Expat's own string, so a handler must copy what it needs after the start
        // call.
        m_attributes.push_back({name.localName, namespaceUri, prefixed, preserved, next[1]});
    }
    m_compatibility.checkContext(m_depth);

    // All control attributes are known now. What is still neither understood nor ignorable is an
    // error.
    for (const char** next = attributes; postponed && *next; next += 2) {
        const Name name = intern(next[0]);
        const DizName namespaceUri = name.namespaceUri ? name.namespaceUri : element.namespaceUri;
        if (!DizMarkupCompatibility::isCompatibilityNamespace(namespaceUri) &&
            !m_compatibility.isUnderstood(namespaceUri) && !m_compatibility.isIgnorable(namespaceUri))
            throwError(errNamespace, namespaceUri ? namespaceUri->text : CEDLString());
    }
}

void DizXMLParser::checkChild(DizName localName) {
    // Only direct children are checked. Without a scope for the parent, any child is allowed.
    if (m_childScopes.empty() || m_childScopes.back().depth + 1 != m_depth)
        return;
    CChildValidation& validation = m_childScopes[m_childScopes.back().checkedBy].validation;
    // A scope that still says asForOwner found no owner to pass its children to, and so has no
    // rules to apply.
    if (validation.getCount() != DizChildRules::Count::asForOwner)
        validation.checkChild(localName);
}

void DizXMLParser::callStart(const Name& element) {
    const bool called = m_callDefaultsAlways && m_defaultStartHandler;
    // In this mode the default handler hears of each element first, and the element's own entry is
    // served as well.
    if (called)
        m_defaultStartHandler(*this, element.localName, element.namespaceUri, m_attributes);
    const DizElmFunc* entry = m_nameSpaceTbl->find(element.namespaceUri, element.localName);
    if (entry && entry->start) {
        m_currentEntry = entry;
        if (m_preStartHook)
            m_preStartHook(*this, element.localName, element.namespaceUri, m_attributes);
        // A negative result refuses the content. endElement then returns early for this element,
        // so no end function is called for it either.
        if (entry->start(*this, element.localName, element.namespaceUri, m_attributes) < 0)
            skipContent();
    } else if (called || (entry && entry->end)) {
        // The content is still read when the default handler has seen the element or when an end
        // function waits for it.
        return;
    } else if (m_defaultStartHandler) {
        m_defaultStartHandler(*this, element.localName, element.namespaceUri, m_attributes);
        m_currentEntry = nullptr;
    } else if (!m_compatibility.unwrapsElement(element.namespaceUri, element.localName)) {
        // Nobody handles this element, so its children are left out with it, unless they are to be
        // processed without it.
        skipContent();
    }
}

void DizXMLParser::callEnd(const Name& element) {
    const bool called = m_callDefaultsAlways && m_defaultEndHandler;
    if (called)
        m_defaultEndHandler(*this, element.localName, element.namespaceUri);
    const DizElmFunc* entry = m_nameSpaceTbl->find(element.namespaceUri, element.localName);
    if (entry)
        m_currentEntry = nullptr;
    // The default end handler is called only where the default start handler had its turn. An
    // entry with a start function took the start for itself, so the default handler must not see
    // an end without a start.
    if (entry && entry->end) {
        if (m_preEndHook)
            m_preEndHook(*this, element.localName, element.namespaceUri);
        entry->end(*this, element.localName, element.namespaceUri);
    } else if (!called && m_defaultEndHandler && !(entry && entry->start)) {
        m_defaultEndHandler(*this, element.localName, element.namespaceUri);
    }
}

// The client hears nothing more of the element whose start is being handled.
void DizXMLParser::skipContent() {
    m_skipping = true;
    m_skipDepth = m_depth;
}

} // namespace DIZ
