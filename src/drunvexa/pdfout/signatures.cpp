/*
 * Takes digital signature values out of form fields and reports each one as a loss, while the
 * fields themselves stay. One entry point sweeps a whole storage and then clears the catalog's
 * entries about signatures and permissions. The other starts from the annotations of the given
 * pages and climbs through their parents, leaving the rest of the storage alone. Both share one
 * test for what counts as a signature.
 */
#include "drunvexa/pdfout/signatures.h"

#include "drunvexa/pdfdoc/objectstoredict.h"
#include "drunvexa/pdfdocumentstorage.h"

#include "controller/losses.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

constexpr CLossKind lossSignature{"signature holds only in the source file and was left out",
                                  "signatures hold only in the source file and were left out"};
constexpr CLossKind lossUsageRights{"The usage rights hold only in the source file and were left out", nullptr};

// Some signatures have no type, and those that were only prepared have no data.
bool isSignature(const CPDFDocumentStorage& storage, const shared_ptr<IPDFObject>& object) {
    const shared_ptr<IPDFDictionary> dictionary = asDictionary(storage.resolve(object));
    const auto type = dictionary ? storage.get<IPDFName>(*dictionary, "Type") : nullptr;
    // Either sign is enough: a Type of Sig, or ByteRange and Contents together. A value with the
    // Type DocTimeStamp and both entries counts too, while an ordinary field value such as text or
    // a name fails both tests.
    return (type && type->getValue() == "Sig") || (dictionary && storage.get<IPDFArray>(*dictionary, "ByteRange") &&
                                                   storage.get<IPDFString>(*dictionary, "Contents"));
}

void leaveOutSignature(const CPDFDocumentStorage& storage, const shared_ptr<IPDFDictionary>& field) {
    // A default value goes without a report, since only the value in V counts as a lost signature.
    if (field && isSignature(storage, field->get("DV")))
        field->remove("DV");
    if (!field || !isSignature(storage, field->get("V")))
        return;
    field->remove("V");
    const auto name = storage.get<IPDFString>(*field, "T");
    reportLoss(lossSignature, name ? std::string(name->getTextString()) : std::string());
}

} // namespace

void leaveOutSignaturesOn(CPDFDocumentStorage& storage, const std::vector<CPDFReference>& pages) {
    constexpr int deepestField = 100; // A damaged field may lie above itself.
    for (const CPDFReference& page : pages) {
        const auto annotations = storage.get<IPDFArray>(*storage.findPage(page)->dictionary, "Annots");
        for (uint32_t i = 0; annotations && i < annotations->getLength(); ++i) {
            shared_ptr<IPDFDictionary> field = asDictionary(storage.resolve(annotations->get(i)));
            // The value may sit in a parent that several widgets share. The first visit removes
            // it, so later climbs find no V and report nothing twice.
            for (int depth = 0; field && depth < deepestField; ++depth) {
                leaveOutSignature(storage, field);
                field = storage.get<IPDFDictionary>(*field, "Parent");
            }
        }
    }
}

void leaveOutSignatures(CPDFDocumentStorage& storage) {
    for (const auto& [reference, object] : storage.getObjects())
        leaveOutSignature(storage, asDictionary(object));
    if (const auto form = storage.get<IPDFDictionary>(*storage.getCatalog(), "AcroForm"))
        form->remove("SigFlags");
    const auto permissions = storage.get<IPDFDictionary>(*storage.getCatalog(), "Perms");
    // This has to be read before the loop below removes Perms.
    if (permissions && (permissions->get("UR3") || permissions->get("UR")))
        reportLoss(lossUsageRights);
    // What a signature allows its readers to do, and what proves that its certificates were valid, goes with it.
    for (const char* key : {"Perms", "DSS"})
        storage.setCatalogEntry(key, nullptr);
}

} // namespace DrunVexa
