// Part names, and the parts that say what a package holds, as plain records. Names keep their case here; they are
// compared by xpsPartKey. Streams are given closed. A part in pieces can be read piece by piece, as one XML document.
#pragma once

#include "common/support/xmlparser.h"
#include "controller/ircobject.h"

#include <memory>
#include <unordered_map>
#include <unordered_set>

namespace DIZ {

inline constexpr char xpsContentTypesPartName[] = "/[Content_Types].xml";

// Returns the name of a part's relationships: "/a/_rels/b.fdoc.rels" for "/a/b.fdoc", and "/_rels/.rels" for "/", the
// package itself.
CEDLString xpsRelsPartName(std::string_view partName);
// Returns the absolute name of the part that a reference in another part means, without query and fragment. Characters
// that a URI can't hold are percent-encoded. A reference with a scheme stays as it is, and names no part.
CEDLString xpsResolvePartName(const CEDLString& basePartName, std::string_view reference);
CEDLString xpsDecodePercents(std::string_view text);
// Returns a key that is equal for all spellings of one name: it is decoded, in lower case, and begins with "/".
CEDLString xpsPartKey(std::string_view partName);
// Tells whether the first name's key sorts before the second's. It doesn't make the keys.
bool xpsPartKeyPrecedes(std::string_view partName, std::string_view other);

enum eXPSPartType : int32_t {
    ePartUntyped = 0,
    ePartRelationships = 1,
    ePartFixedDocumentSequence = 2,
    ePartFixedDocument = 3,
    ePartFixedPage = 4,
    ePartPrintTicket = 6,
    ePartFont = 7,
    ePartImage = 8,
    ePartOther = 9,
    ePartColorProfile = 11,
    ePartResourceDictionary = 12,
    ePartDocumentStructure = 13,
    ePartCoreProperties = 14,
};
// An empty content type gives ePartUntyped.
eXPSPartType xpsPartTypeOf(std::string_view contentType);
// Returns the content type of a font, image or profile by its first bytes, and the one that is stated for anything
// else. Many writers go by the name of a file, or know no type for fonts.
std::string_view xpsFindResourceType(const shared_ptr<IInputStream>& stream, std::string_view stated);

// The base of the readers below. After an error a reader must not be given further pieces.
class CXPSPackageParser {
public:
    void parsePiece(const shared_ptr<IInputStream>& stream, bool last);
    bool isComplete() const { return m_complete; }
    // Returns how many pieces have been parsed, which is the number of the next one.
    uint32_t getPieceCount() const { return m_pieceCount; }
    // Returns how many bytes all these pieces had.
    uint64_t getByteCount() const { return m_byteCount; }

protected:
    CXPSPackageParser(const CEDLString& partName, const CNameSpaceTbl& elements);
    ~CXPSPackageParser();
    template<class T> static T& readerOf(DizXMLParser& parser) {
        return static_cast<T&>(*static_cast<CXPSPackageParser*>(parser.m_context));
    }

    const CEDLString m_partName;

private:
    std::unique_ptr<DizXMLParser> m_parser; // It is released after the last piece.
    uint32_t m_pieceCount = 0;
    uint64_t m_byteCount = 0;
    bool m_complete = false;
};

class CXPSContentTypes : public CXPSPackageParser {
public:
    CXPSContentTypes();
    // Looks up the part's name, and else its extension. Returns an empty text if the package states no type.
    CEDLString findContentType(std::string_view partName) const;
    // Does the same, but throws errContentType if there is none.
    CEDLString getContentType(std::string_view partName) const;
    // Gives the extensions that the package leaves open the types that they usually have.
    void assumeUsualTypes();

private:
    static const CNameSpaceTbl& elements();
    std::unordered_map<CEDLString, CEDLString> m_defaults; // by extension
    // Mailings state the types of millions of parts. So a part stands here by the hash of its key, of 64 bits.
    std::unordered_map<uint64_t, const CEDLString*> m_overrides;
    std::unordered_set<CEDLString> m_types; // The overrides point to these.
};

class CXPSParsedRels : public CXPSPackageParser {
public:
    struct CRel {
        CEDLString target; // This is an absolute part name; an external target stays as written.
        CEDLString type;
        bool external = false;
    };
    // `sourceName` names the part whose relationships these are.
    explicit CXPSParsedRels(const CEDLString& sourceName);
    const std::vector<CRel>& getRelationships() const { return m_relationships; }

private:
    static const CNameSpaceTbl& elements();
    const CEDLString m_sourceName;
    std::vector<CRel> m_relationships;
};

// The documents of a FixedDocumentSequence, or the pages of a FixedDocument.
class CXPSParsedReferences : public CXPSPackageParser {
public:
    struct CReference {
        CEDLString name;                     // This is an absolute part name.
        std::vector<CEDLString> linkTargets; // Only a page has these.
    };
    enum Kind { documents, pages };
    CXPSParsedReferences(const CEDLString& partName, Kind kind, bool openXps);
    // False for a part that is something else, or of the other flavour. Then it has no references.
    bool isList() const { return m_isList; }
    // Returns the references whose elements have ended since the last call.
    std::vector<CReference> takeReferences() { return std::exchange(m_references, {}); }

private:
    static CNameSpaceTbl makeElements(Kind kind, bool openXps);
    static const CNameSpaceTbl& elements(Kind kind, bool openXps);
    static void addAlternatives(CNameSpaceTbl& table);
    const DizName m_documentNamespace;
    bool m_isList = false; // set by its root element
    CReference m_open;
    std::vector<CReference> m_references;
    std::vector<bool> m_alternativeChosen; // for each open AlternateContent
};

} // namespace DIZ
