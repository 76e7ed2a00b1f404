// A package that starts as the copy of another.
#include "common/xpspackage/xpspackage.h"

#include "common/xpspackage/packageparts.h"
#include "common/xpspackage/xpsnames.h"

#include "common/zip/zip.h"
#include "common/zip/ziprecords.h"
#include "controller/edlerror.h"
#include "controller/isession.h"
#include "controller/losses.h"
#include "controller/text/numbertext.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// Returns the name of the part that the entry is a piece of, or else the whole entry's.
std::string_view partOfEntry(std::string_view entry) {
    // The lower-case copy serves only for parsing. The length of the key found there is cut from
    // the entry itself, so the result keeps its capitals and is a view into the caller's text:
    // "Pages/1.fpage/[0].piece" gives "Pages/1.fpage".
    CEDLString key(entry);
    stringToLower(key);
    const std::optional<ZipPiece> piece = parseZipPiece(key);
    return entry.substr(0, piece ? piece->partKey.size() : entry.npos);
}

} // namespace

// The sequence and the documents are built anew, so that they can be rearranged. All other parts keep their bytes.
class CXPSPackage::CCopier {
public:
    CCopier(CXPSPackage& package, const shared_ptr<IRAInputStream>& source)
        : m_package(package), m_zip(IZip::open(package.m_session, source)) {}

    // The order matters. Content types come first, because copyPart looks up the type of each part
    // it creates. The sequence, its documents and pages come before the other relationships, so
    // that copyPart finds them by name. Undeclared resources come last, when all that
    // relationships lead to is known.
    void copyPackage() {
        parse(m_contentTypes, xpsContentTypesPartName);
        CXPSParsedRels own("/");
        parse(own, xpsRelsPartName("/"));
        const CEDLString& startType = m_package.getFlavour().startPart->text;
        // The type depends on the flavour that the package was created with, so a source without a
        // start relationship of that type ends in errMissingPart. If there are several, the first
        // one counts.
        const auto start = std::ranges::find(own.getRelationships(), startType, &CXPSParsedRels::CRel::type);
        if (start == own.getRelationships().end())
            throwError(errMissingPart, "Document Sequence Part");
        copySequence(start->target);
        for (const CXPSParsedRels::CRel& relationship : own.getRelationships()) {
            // Signatures cover the documents and the relationships, which are written anew, so none would hold.
            if (relationship.type == xpsrelationship::signatureOrigin)
                reportLoss({"The file's digital signature doesn't hold for a copy and was left out", nullptr});
            else if (relationship.type != startType)
                copyRelationship(relationship, m_package.relationships);
        }
        followRelationships();
        keepUndeclaredResources();
    }

private:
    void parse(CXPSPackageParser& parser, const CEDLString& name) {
        const std::optional<CEDLString> stored = findInSource(name);
        if (!stored)
            throwError(errMissingPart, name);
        // The whole part goes in as the first and last piece, so a parser serves for one part
        // only.
        parser.parsePiece(m_zip->getPartStream(*stored), true);
    }

    // Some writers encode the names of their entries otherwise than their markup.
    std::optional<CEDLString> findInSource(const CEDLString& name) {
        // The name as written is tried first, then the decoded one: "/a%20b.fpage", then "/a
        // b.fpage". The result is the spelling that m_zip knows, which may differ from the part's
        // name.
        for (const CEDLString& spelling : {name, xpsDecodePercents(name)})
            if (m_zip->partExists(spelling))
                return spelling;
        return std::nullopt;
    }

    void copyContent(CXPSPart& part) {
        const std::optional<CEDLString> stored = findInSource(part.getName());
        if (!stored)
            throwError(errMissingPart, part.getName());
        // The references to pages are written anew, and not those to resources.
        const bool rename = part.getContentType() == xpscontenttype::fixedPage;
        std::vector<CXPSPart::CRawPiece> pieces;
        for (const CEDLString& entry : m_zip->getPartEntryNames(*stored)) {
            CXPSPart::CRawPiece& piece = pieces.emplace_back();
            int64_t storedSize = 0;
            // A page takes the spelling of the part's name, which the new document will refer to,
            // and keeps only the ending of its entry, such as "/[0].piece". A resource keeps the
            // spelling of the source, because the markup that refers to it is copied unchanged.
            piece.name = rename ? part.getName() + entry.substr(partOfEntry(entry).size()) : entry;
            piece.rawStream =
                m_zip->getRawEntryStream(entry, piece.compressed, storedSize, piece.uncompressedSize, piece.crc);
        }
        part.setRawContent(std::move(pieces));
        m_unfollowed.push_back(&part);
    }

    void copySequence(const CEDLString& name) {
        m_package.startWithSequence(name);
        CXPSDocumentSequencePart& sequence = m_package.getDocumentSequence();
        // The sequence's bytes aren't copied, but its relationships are, so it has to be queued
        // here; copyContent does this for the raw parts.
        m_unfollowed.push_back(&sequence);
        CXPSParsedReferences documents(name, CXPSParsedReferences::documents, m_package.isOpenXPS());
        parse(documents, name);
        for (const CXPSParsedReferences::CReference& document : documents.takeReferences())
            sequence.documents.push_back(&copyDocument(document.name));
    }

    CXPSFixedDocumentPart& copyDocument(const CEDLString& name) {
        auto& document = m_package.adopt(std::make_unique<CXPSFixedDocumentPart>(m_package, name));
        m_unfollowed.push_back(&document);
        CXPSParsedReferences pages(name, CXPSParsedReferences::pages, m_package.isOpenXPS());
        parse(pages, name);
        for (const CXPSParsedReferences::CReference& reference : pages.takeReferences()) {
            auto& page = m_package.adopt(std::make_unique<CXPSFixedPagePart>(m_package, reference.name));
            // Link targets stand in the document's markup and not in the page's, so they would be
            // lost with the old document.
            page.linkTargets = reference.linkTargets;
            copyContent(page);
            document.pages.push_back(&page);
        }
        return document;
    }

    CXPSPart& copyPart(const CEDLString& name) {
        // A part that several others share is copied once. This also ends cycles, since a known
        // part isn't queued again.
        if (CXPSPart* known = m_package.findPart(name))
            return *known;
        CXPSPart& part = m_package.createPart(name, m_contentTypes.getContentType(name), true);
        copyContent(part);
        return part;
    }

    // One that leads nowhere is left out.
    void copyRelationship(const CXPSParsedRels::CRel& relationship, CXPSRelationships& list) {
        // External targets are taken as written. An internal one with a scheme was left unresolved
        // by xpsResolvePartName, doesn't begin with "/", and is dropped like one that the source
        // lacks.
        if (relationship.external)
            list.add({dizInternName(relationship.type), nullptr, relationship.target, {}});
        else if (relationship.target.starts_with('/') && findInSource(relationship.target))
            list.add(relationship.type, copyPart(relationship.target));
    }

    void followRelationships() {
        while (!m_unfollowed.empty()) {
            CXPSPart& part = *m_unfollowed.back();
            // The part leaves the list before its relationships are read, because copyRelationship
            // can add new parts at the end.
            m_unfollowed.pop_back();
            const CEDLString name = xpsRelsPartName(part.getName());
            if (!findInSource(name))
                continue;
            CXPSParsedRels own(part.getName());
            parse(own, name);
            for (const CXPSParsedRels::CRel& relationship : own.getRelationships())
                copyRelationship(relationship, part.relationships);
        }
    }

    // Pages have to declare what they use, but readers don't insist on it, and so not all writers do.
    void keepUndeclaredResources() {
        for (const CEDLString& entry : m_zip->getEntryNames()) {
            const CEDLString name = "/" + CEDLString(partOfEntry(entry));
            if (m_package.findPart(name) || !m_zip->partExists(name))
                continue;
            const CEDLString stated = m_contentTypes.findContentType(name);
            eXPSPartType type = xpsPartTypeOf(stated);
            // Only a type that xpsPartTypeOf doesn't know is checked against the first bytes. A
            // part with no stated type is ePartUntyped and stays out, so getContentType in
            // copyPart finds a type here. The bytes only decide whether the part is kept; the copy
            // gets the stated type.
            if (type == ePartOther)
                type = xpsPartTypeOf(xpsFindResourceType(m_zip->getPartStream(name), stated));
            const bool isResource =
                type == ePartFont || type == ePartImage || type == ePartColorProfile || type == ePartResourceDictionary;
            if (isResource)
                m_package.m_undeclaredResources.push_back(&copyPart(name));
        }
        followRelationships();
    }

    CXPSPackage& m_package;
    const shared_ptr<IZip> m_zip;
    CXPSContentTypes m_contentTypes;
    std::vector<CXPSPart*> m_unfollowed; // parts whose relationships haven't been copied yet
};

std::unique_ptr<CXPSPackage> CXPSPackage::createFromExisting(const shared_ptr<ISession>& session, bool openXPS,
                                                             const shared_ptr<IRAInputStream>& source) {
    if (!source)
        throwError(errBadArguments);
    std::unique_ptr<CXPSPackage> package(new CXPSPackage(session, openXPS));
    CCopier(*package, source).copyPackage();
    return package;
}

} // namespace DrunVexa
