/*
 * Collects the parts of a package under unique names and writes them to a zip archive at the end.
 * A part that is complete hands its stored bytes to putAside, which appends them to one shared
 * temporary object and returns their offset, and openPutAside reads them back from there. finish
 * marks the parts that can be reached, then writes the content types, these parts in the order of
 * their names, and the package's relationships. A part that was created but never linked is left
 * out.
 */
#include "common/xpspackage/xpspackage.h"

#include "common/xpspackage/packageparts.h"
#include "common/xpspackage/xpsnames.h"

#include "common/support/xmlwriter.h"
#include "common/zip/zip.h"
#include "controller/edlerror.h"
#include "controller/isession.h"
#include "controller/streams/tempstore.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// The first match gives the name. A type that isn't listed gets the stem "unknown" and no
// extension.
constexpr struct {
    std::string_view contentType;
    const char *stem, *extension;
} partNamings[] = {
    {xpscontenttype::colorProfile, "profile", ".icc"},
    {xpscontenttype::tiff, "image", ".tif"},
    {xpscontenttype::png, "image", ".png"},
    {xpscontenttype::jpeg, "image", ".jpg"},
    {xpscontenttype::hdPhoto, "image", ".wmp"},
    {xpscontenttype::font, "font", ".otf"},
    {xpscontenttype::printTicket, "printticket", ".xml"},
    {xpscontenttype::coreProperties, "core", ".xml"},
    {xpscontenttype::documentStructure, "DocStructure", ".struct"},
    {xpscontenttype::resourceDictionary, "resources", ".xml"},
};

// Takes the parts that finish is about to write, so dropped ones aren't declared. Relationship
// parts are covered by the Default entry.
void writeContentTypes(CXMLWriter& xml, const std::vector<CXPSPart*>& parts) {
    xml.startElement("Types");
    xml.attribute("xmlns", xpsnamespace::contentTypes);
    xml.startElement("Default");
    xml.attribute("Extension", "rels");
    xml.attribute("ContentType", xpscontenttype::relationships);
    xml.endElement();
    for (const CXPSPart* part : parts) {
        xml.startElement("Override");
        xml.attribute("PartName", part->getName());
        xml.attribute("ContentType", part->getContentType());
        xml.endElement();
    }
    xml.endElement();
}

} // namespace

// The XML must be finished before the stream is released, because releasing fixes the sizes and
// the checksum. A part whose content is already set makes getOutputStream throw.
void writeXMLPart(CXPSPart& part, const std::function<void(CXMLWriter&)>& write) {
    CXMLWriter xml(part.getOutputStream());
    write(xml);
    xml.finish();
    part.releaseOutputStream();
}

// Lets m_parts be searched by a plain name, without making a part for it.
template<class A, class B> bool CXPSPackage::CNameOrder::operator()(const A& a, const B& b) const {
    return xpsPartKeyPrecedes(getName(a), getName(b));
}

CXPSPackage::CXPSPackage(const shared_ptr<ISession>& session, bool openXPS) : m_session(session), m_openXPS(openXPS) {
    if (!session)
        throwError(errBadArguments);
    m_putAside = session->getTempStore()->createTempObject();
    // This one writer stays open for all parts, and its position is the offset of the next one.
    m_putAsideWriter = m_putAside->createWriter();
}

CXPSPackage::~CXPSPackage() = default;

std::unique_ptr<CXPSPackage> CXPSPackage::create(const shared_ptr<ISession>& session, bool openXPS) {
    // The constructor is private, so make_unique can't be used here.
    std::unique_ptr<CXPSPackage> package(new CXPSPackage(session, openXPS));
    package->startWithSequence("/FixedDocSeq.fdseq");
    return package;
}

// Without this relationship findReachableParts wouldn't get to the sequence, and so not to its
// documents and pages either.
void CXPSPackage::startWithSequence(const CEDLString& name) {
    m_sequence = &adopt(std::make_unique<CXPSDocumentSequencePart>(*this, name));
    relationships.add({getFlavour().startPart, m_sequence, {}, "tscds1"});
}

const XPSFlavour& CXPSPackage::getFlavour() const { return xpsFlavour(m_openXPS); }

CXPSPart& CXPSPackage::add(std::unique_ptr<CXPSPart> part) {
    // This must be a copy: the part is moved away before the name is needed for errDuplicateURI.
    const CEDLString name = part->getName();
    if (!name.starts_with('/'))
        throwError(errInvalidURI, name);
    // The set holds pointers, so the reference returned below stays valid when more parts are
    // added.
    const auto [entry, isNew] = m_parts.insert(std::move(part));
    if (!isNew)
        throwError(errDuplicateURI, name);
    return **entry;
}

CXPSPart* CXPSPackage::findPart(const CEDLString& name) const {
    const auto entry = m_parts.find(name);
    return entry == m_parts.end() ? nullptr : entry->get();
}

// The name isn't reserved until a part is added with it. If "/Documents/1/FixedDocument.fdoc" is
// wished for but taken, a fresh counter gives "/Documents/0/FixedDocument.fdoc". Stems share the
// counter, so image0.png can be followed by font1.otf.
CEDLString CXPSPackage::findFreeName(const CEDLString& before, const CEDLString& after, std::optional<size_t> wish) {
    CEDLString name = before + std::to_string(wish ? *wish : m_nameCounter++) + after;
    while (findPart(name))
        name = before + std::to_string(m_nameCounter++) + after;
    return name;
}

CXPSPart& CXPSPackage::createPart(const CEDLString& name, const CEDLString& contentType, bool compress) {
    // An Override needs a type. The content types part has none and is therefore constructed
    // directly in finish.
    if (contentType.empty())
        throwError(errBadArguments);
    return add(std::make_unique<CXPSPart>(*this, name, contentType, compress));
}

CXPSPart& CXPSPackage::createUniquePart(const CEDLString& folder, const CEDLString& contentType, bool compress) {
    // The name of an obfuscated font is its key.
    if (contentType == xpscontenttype::obfuscatedFont)
        return createPart(folder + makeGuidText() + ".odttf", contentType, compress);
    for (const auto& naming : partNamings)
        if (naming.contentType == contentType)
            return createPart(findFreeName(folder + naming.stem, naming.extension), contentType, compress);
    return createPart(findFreeName(folder + "unknown", ""), contentType, compress);
}

// The move to disk happens once, when the total passes 4 MiB: 2 MiB added to 3 MiB triggers it,
// and the next call already starts at 5 MiB.
int64_t CXPSPackage::putAside(IEDLTempStoreObject& content) {
    constexpr int64_t largestInMemory = 4 << 20;
    const int64_t start = m_putAsideWriter->tell();
    IInputStream::copyToOpen(content.createReader(false), m_putAsideWriter);
    if (start <= largestInMemory && m_putAsideWriter->tell() > largestInMemory)
        m_putAside->moveToDisk();
    return start;
}

shared_ptr<IInputStream> CXPSPackage::openPutAside(int64_t start, int64_t length) const {
    return IInputStream::createSubfile(m_session->getFactory(), m_putAside->createReader(true), start, length);
}

// Returns the parts in the order of their names.
std::vector<CXPSPart*> CXPSPackage::findReachableParts() const {
    // These have no relationship leading to them, so they must be starting points themselves or
    // they would be lost.
    std::vector<CXPSPart*> open = m_undeclaredResources;
    const auto follow = [&open](const CXPSRelationships& list) {
        for (const CXPSRelationships::CRelationship& relationship : list.getAll())
            if (relationship.target)
                open.push_back(relationship.target);
    };
    follow(relationships);
    while (!open.empty()) {
        CXPSPart* const part = open.back();
        open.pop_back();
        // Parts may refer to each other in a circle. The mark ends that, and it isn't reset, which
        // is enough as finish runs once.
        if (std::exchange(part->isReached, true))
            continue;
        follow(part->relationships);
        // Documents and pages are linked by lists, not by relationships.
        std::ranges::copy(part->getListedParts(), std::back_inserter(open));
    }
    std::vector<CXPSPart*> parts;
    for (const std::unique_ptr<CXPSPart>& part : m_parts)
        if (part->isReached)
            parts.push_back(part.get());
    return parts;
}

void CXPSPackage::finish(const shared_ptr<IOutputStream>& output) {
    if (!output)
        throwError(errBadArguments);
    // The flag is set before anything is written, so a call that failed can't be repeated either.
    if (std::exchange(m_finished, true))
        throwError(errUndefined);
    const std::vector<CXPSPart*> parts = findReachableParts();
    // This part and ownRelationships aren't in m_parts. Both are prepared before the output is
    // opened, so an error up to here leaves it unopened.
    CXPSPart contentTypes(*this, xpsContentTypesPartName, {}, true);
    writeXMLPart(contentTypes, [&](CXMLWriter& xml) { writeContentTypes(xml, parts); });
    CXPSPart ownRelationships(*this, xpsRelsPartName("/"), xpscontenttype::relationships, true);
    writeXMLPart(ownRelationships, [&](CXMLWriter& xml) { relationships.write(xml); });

    output->openUnlessReady();
    const shared_ptr<IZip> zip = IZip::create(m_session, output);
    contentTypes.writeToZip(*zip);
    for (CXPSPart* part : parts) {
        part->writeToZip(*zip);
        zip->writePending();
    }
    ownRelationships.writeToZip(*zip);
    zip->commit();
}

} // namespace DrunVexa
