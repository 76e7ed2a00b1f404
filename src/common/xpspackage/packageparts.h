// Part names, and the parts that say what a package holds, as plain records. Names keep their case here; they are
// compared by xpsPartKey. Streams are given closed. A part in pieces can be read piece by piece, as one XML document.
#pragma once

#include "common/support/xmlparser.h"
#include "controller/ircobject.h"

#include <memory>

namespace DIZ {

inline constexpr char xpsContentTypesPartName[] = "/[Content_Types].xml";

// "/a/_rels/b.fdoc.rels" for "/a/b.fdoc"; "/_rels/.rels" for "/", the package itself.
CEDLString xpsRelsPartName(std::string_view partName);
// The absolute name of the part that a reference in another part means, without query and fragment. What a URI can't
// hold is percent-encoded. A reference with a scheme stays as it is, and names no part.
CEDLString xpsResolvePartName(const CEDLString& basePartName, std::string_view reference);
CEDLString xpsDecodePercents(std::string_view text);
// Equal for all spellings of one name: decoded, in lower case, with a leading "/".
CEDLString xpsPartKey(std::string_view partName);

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
eXPSPartType xpsPartTypeOf(std::string_view contentType); // ePartUntyped for an empty one

// What the readers below share. After an error a reader must not be given further pieces.
class CXPSPackageParser {
public:
    void parsePiece(const shared_ptr<IInputStream>& stream, bool last);
    bool isComplete() const { return m_complete; }
    // The number of the piece that comes next.
    uint32_t getPieceCount() const { return m_pieceCount; }

protected:
    CXPSPackageParser(const CEDLString& partName, const CNameSpaceTbl& elements);
    ~CXPSPackageParser();
    template<class T> static T& readerOf(DizXMLParser& parser) {
        return static_cast<T&>(*static_cast<CXPSPackageParser*>(parser.m_context));
    }

    const CEDLString m_partName;

private:
    std::unique_ptr<DizXMLParser> m_parser; // until the last piece
    uint32_t m_pieceCount = 0;
    bool m_complete = false;
};

class CXPSContentTypes : public CXPSPackageParser {
public:
    CXPSContentTypes();
    // By the part's name, or else by its extension. Empty when the package states none.
    CEDLString findContentType(std::string_view partName) const;
    // Throws errContentType instead.
    CEDLString getContentType(std::string_view partName) const;

private:
    static const CNameSpaceTbl& elements();
    std::unordered_map<CEDLString, CEDLString> m_defaults, m_overrides;
};

class CXPSParsedRels : public CXPSPackageParser {
public:
    struct CRel {
        CEDLString target; // an absolute part name; as written when it is external
        CEDLString type;
        bool external = false;
    };
    // The source is the part whose relationships these are.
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
        CEDLString name;                     // an absolute part name
        std::vector<CEDLString> linkTargets; // of a page
    };
    enum Kind { documents, pages };
    CXPSParsedReferences(const CEDLString& partName, Kind kind, bool openXps);
    // Those whose elements have ended so far.
    const std::vector<CReference>& getReferences() const { return m_references; }

private:
    static CNameSpaceTbl makeElements(Kind kind, bool openXps);
    static const CNameSpaceTbl& elements(Kind kind, bool openXps);
    CReference m_open;
    std::vector<CReference> m_references;
};

} // namespace DIZ
