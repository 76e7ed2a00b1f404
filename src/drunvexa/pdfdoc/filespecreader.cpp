/*
 * Turns PDF file specifications into URL, embedded-file or file-reference objects, and fills the
 * gaps in a specification that has an embedded file. CReader does the lookups: its get passes a
 * value through the caller's resolver and casts it, so a missing key, a dead reference and a value
 * of the wrong type all come out as null. readFileSpec chooses the kind of object and hands
 * embedded files to readEmbeddedFile; both share readFileName with completeFileSpecification. Only
 * completeFileSpecification writes to the dictionary, and it may read its own changes back, so its
 * steps depend on their order.
 */
#include "drunvexa/pdfdoc/filespecreader.h"

#include "drunvexa/stringconversion.h"

#include "controller/attempt.h"
#include "controller/edlclassfactory.h"
#include "controller/edlerror.h"
#include "controller/streams/edlstream.h"

#include <algorithm>

using namespace DIZ;

namespace DrunVexa {

namespace {

// Counts distinct dictionaries, not depth. It also ends the search if a resolver makes a new
// object each time, where comparing pointers can't detect a circle.
constexpr size_t mostFileSpecHolders = 100;

struct CReader {
    const PDFResolver& resolve;

    // The result for a missing key goes to the resolver too, so a resolver must accept null.
    template<class T> shared_ptr<T> get(const IPDFDictionary& dictionary, const char* key) const {
        return dynamicCast<T>(resolve(dictionary.get(key)));
    }
    CEDLString getBytes(const IPDFDictionary& dictionary, const char* key) const {
        const auto string = get<IPDFString>(dictionary, key);
        return string ? string->getValue() : CEDLString();
    }
    // Returns relationshipNone if the file specification has none, or one that doesn't exist.
    IFileSpecAsEmbeddedData::Relationship getRelationship(const IPDFDictionary& specification) const {
        const auto name = get<IPDFName>(specification, "AFRelationship");
        // This needs the relationships to be numbered from 1 to relationshipUnspecified without
        // gaps. One numbered after it would count as unknown.
        for (int32_t i = 1; name && i <= IFileSpecAsEmbeddedData::relationshipUnspecified; ++i) {
            const auto known = IFileSpecAsEmbeddedData::Relationship(i);
            if (name->getValue() == IFileSpecAsEmbeddedData::getRelationshipName(known))
                return known;
        }
        return IFileSpecAsEmbeddedData::relationshipNone;
    }
};

} // namespace

// It follows no references, so callers resolve the object first.
CEDLString readText(const shared_ptr<IPDFObject>& object) {
    const auto string = dynamicCast<IPDFString>(object);
    return string ? string->getTextString() : CEDLString();
}

CEDLString readFileName(const IPDFDictionary& specification, const PDFResolver& resolve) {
    const CReader reader{resolve};
    // Only the first is a text string by right. Writers put UTF-8 in the others, too.
    CEDLString name = readText(reader.get<IPDFString>(specification, fileNameKeys[0]));
    // An empty name counts as missing: with an empty /UF and an /F of a.txt, the result is a.txt.
    for (size_t i = 1; name.empty() && i < std::size(fileNameKeys); ++i)
        name = U16StringToU8String(
            EncodedStringToU16String(reader.getBytes(specification, fileNameKeys[i]), eEncodingPDFText));
    return name;
}

shared_ptr<IPDFDictionary> findFileSpec(const shared_ptr<IPDFDictionary>& holder, const PDFResolver& resolve) {
    const CReader reader{resolve};
    std::vector<shared_ptr<IPDFDictionary>> waiting{holder}, seen; // the next is the last
    while (!waiting.empty() && seen.size() < mostFileSpecHolders) {
        const shared_ptr<IPDFDictionary> next = std::move(waiting.back());
        waiting.pop_back();
        if (!next || std::ranges::find(seen, next) != seen.end())
            continue;
        seen.push_back(next);
        // The keys go in backwards because the search takes from the back: the dictionary under
        // /UF goes in last and is searched first, with what lies below it, before the one under
        // /F.
        for (size_t i = std::size(fileNameKeys); i-- > 0;) {
            if (reader.get<IPDFString>(*next, fileNameKeys[i]))
                return next;
            waiting.push_back(reader.get<IPDFDictionary>(*next, fileNameKeys[i]));
        }
    }
    return nullptr;
}

shared_ptr<IFileSpecAsEmbeddedData> readEmbeddedFile(IEDLClassFactory* factory, const shared_ptr<IPDFObject>& value,
                                                     const PDFResolver& resolve) {
    const CReader reader{resolve};
    const auto specification = dynamicCast<IPDFDictionary>(resolve(value));
    const auto files = specification ? reader.get<IPDFDictionary>(*specification, "EF") : nullptr;
    if (!files)
        return nullptr;
    shared_ptr<IPDFStream> file;
    // The content may come from another key than the name, for example the name from /UF and the
    // stream from /F.
    for (const char* key : fileNameKeys) {
        if (!file)
            file = reader.get<IPDFStream>(*files, key);
    }
    if (!file)
        return nullptr;

    IFileSpecAsEmbeddedData::Data data;
    data.fileName = readFileName(*specification, resolve);
    data.description = readText(reader.get<IPDFString>(*specification, "Desc"));
    data.relationship = reader.getRelationship(*specification);
    if (const auto subtype = reader.get<IPDFName>(*file, "Subtype"))
        data.subtype = subtype->getValue();
    if (const auto parameters = reader.get<IPDFDictionary>(*file, "Params")) {
        if (const auto size = reader.get<IPDFInteger>(*parameters, "Size"))
            data.size = size->getValue();
        data.creationDate = reader.getBytes(*parameters, "CreationDate");
        data.modDate = reader.getBytes(*parameters, "ModDate");
        const CEDLString checkSum = reader.getBytes(*parameters, "CheckSum");
        // A checksum is an MD5 digest of 16 bytes. One of another length is dropped.
        if (checkSum.size() == 16)
            data.checkSum = checkSum;
    }
    data.stream = file->getInputStream();
    return createInstance<IFileSpecAsEmbeddedData>(factory, IFileSpecAsEmbeddedData::classID, &data);
}

shared_ptr<IFileSpec> readFileSpec(IEDLClassFactory* factory, const shared_ptr<IPDFObject>& value,
                                   const PDFResolver& resolve) {
    const CReader reader{resolve};
    const auto specification = dynamicCast<IPDFDictionary>(resolve(value));
    if (!specification)
        return nullptr;
    const auto system = reader.get<IPDFName>(*specification, "FS");
    if (system && system->getValue() == "URL") {
        const auto url = reader.get<IPDFString>(*specification, "F");
        if (!url)
            return nullptr;
        IFileSpecAsUrl::Data data;
        data.url = url->getValue();
        return createInstance<IFileSpecAsUrl>(factory, IFileSpecAsUrl::classID, &data);
    }
    // This tests for the bare key. If /EF is there but leads to no dictionary or stream, the
    // result is null and not a plain file reference.
    if (specification->get("EF"))
        return readEmbeddedFile(factory, specification, resolve);
    IFileSpecAsFileReference::Data data;
    data.fileName = readFileName(*specification, resolve);
    return createInstance<IFileSpecAsFileReference>(factory, IFileSpecAsFileReference::classID, &data);
}

bool completeFileSpecification(IEDLClassFactory* factory, IPDFDictionary& specification, const PDFResolver& resolve) {
    if (!specification.get("EF"))
        return false;
    const CReader reader{resolve};
    const auto files = reader.get<IPDFDictionary>(specification, "EF");
    if (!files)
        throwError(errGeneral, "Invalid EF dictionary");
    bool wasComplete = true;
    const auto complete = [&](IPDFDictionary& dictionary, const char* key, const shared_ptr<IPDFObject>& value) {
        dictionary.put(key, value);
        wasComplete = false;
    };
    if (!reader.get<IPDFName>(specification, "Type"))
        complete(specification, "Type", IPDFName::create(factory, "Filespec"));
    // This has to be read before /F is added, so that an empty name still shows that the file had
    // none.
    const CEDLString name = readFileName(specification, resolve);
    if (!reader.get<IPDFString>(specification, "F")) {
        // /F gets a name only if it is plain ASCII, so a /UF of é.txt gives an /F of embeddedfile.
        const bool isASCII = std::ranges::all_of(name, [](char c) { return uint8_t(c) < 128; });
        complete(specification, "F", IPDFString::create(!name.empty() && isASCII ? name : "embeddedfile"));
    }
    // If there was no name and /F has just been added, the second reading finds that /F, so both
    // become embeddedfile.
    if (!reader.get<IPDFString>(specification, "UF"))
        complete(specification, "UF",
                 IPDFString::createTextString(name.empty() ? readFileName(specification, resolve) : name));
    for (const char* key : fileNameKeys) {
        if (!files->get(key))
            continue;
        // A stream passes for a dictionary here, so /Subtype lands among the stream's own entries.
        const auto file = reader.get<IPDFDictionary>(*files, key);
        if (!file)
            throwError(errGeneral, "Invalid F dictionary");
        if (!reader.get<IPDFName>(*file, "Subtype"))
            complete(*file, "Subtype", IPDFName::create(factory, "application/octet-stream"));
    }
    // An unknown relationship counts as missing, too, and is replaced.
    if (reader.getRelationship(specification) == IFileSpecAsEmbeddedData::relationshipNone)
        complete(specification, "AFRelationship", IPDFName::create(factory, "Unspecified"));
    return !wasComplete;
}

} // namespace DrunVexa
