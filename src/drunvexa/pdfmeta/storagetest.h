// These helpers let tests show PDF objects as text, and fill a storage from text.
#pragma once

#include "drunvexa/pdfdoc/testobjects.h"
#include "drunvexa/pdfdocumentstorage.h"

#include "dom/documents/domcatalog.h"
#include "dom/domclassid.h"

namespace DrunVexa {

// Shows an object as in a file, but with sorted keys and numbers of six digits. An absent object is shown as "-".
inline CEDLString show(const shared_ptr<IPDFObject>& object) {
    using DIZ::dynamicCast;
    CEDLString text;
    double number;
    if (!object)
        return "-";
    if (const auto array = dynamicCast<IPDFArray>(object)) {
        for (uint32_t i = 0; i < array->getLength(); ++i)
            text += (i ? " " : "") + show(array->get(i));
        return "[" + text + "]";
    }
    if (const auto dictionary = dynamicCast<IPDFDictionary>(object)) {
        std::map<CEDLString, CEDLString> entries;
        for (uint32_t i = 0; i < dictionary->getLength(); ++i) {
            if (const auto key = dictionary->getKeyAt(i))
                entries[key->getValue()] = show(dictionary->getValueAt(i));
        }
        for (const auto& [key, value] : entries)
            text += (text.empty() ? "/" : " /") + key + " " + value;
        return "<<" + text + ">>";
    }
    if (const auto reference = dynamicCast<IPDFReference>(object))
        return std::to_string(reference->getValue().objectNumber) + " 0 R";
    if (const auto flag = dynamicCast<IPDFBoolean>(object))
        return flag->getValue() ? "true" : "false";
    if (object->getString(text))
        return object->getType() == ePDFName ? "/" + text : "(" + text + ")";
    if (!object->getDouble(number))
        return object->getType() == ePDFNull ? "null" : "?";
    char digits[32];
    std::snprintf(digits, sizeof digits, "%g", std::abs(number) < 1e-9 ? 0.0 : number);
    return digits;
}

class StorageTest : public PDFObjectTest {
protected:
    shared_ptr<DIZ::IDOMCatalog> catalog = DIZ::createInstance<DIZ::IDOMCatalog>(factory, DIZ::classid::CDOMCatalog);
    shared_ptr<DIZ::CPDFDocumentStorage> storage = DIZ::CPDFDocumentStorage::create(factory, catalog);

    void set(uint32_t number, std::string_view text) { storage->setObject(ref(number), parse(text)); }
    // The page's number in the document is that of its object.
    void setPage(uint32_t number, std::string_view text, const DIZ::Rect& box = {0, 0, 612, 792}, float unit = 1) {
        DIZ::CPDFDocumentStorage::PageRecord record;
        record.reference = object(number);
        record.dictionary = DIZ::dynamicCast<IPDFDictionary>(parse(text));
        record.mediaBox = box;
        record.userUnit = unit;
        storage->setPage(int32_t(number), record);
    }
    // Follows the keys from an object, through references, and returns what they lead to.
    shared_ptr<IPDFObject> find(shared_ptr<IPDFObject> from, std::initializer_list<const char*> keys = {}) const {
        for (const char* key : keys) {
            const auto dictionary = DIZ::dynamicCast<IPDFDictionary>(storage->resolve(from));
            from = dictionary ? dictionary->get(key) : nullptr;
        }
        return from;
    }
    CEDLString at(const shared_ptr<IPDFObject>& from, std::initializer_list<const char*> keys = {}) const {
        return show(storage->resolve(find(from, keys)));
    }
    bool isChanged(uint32_t number) const { return storage->getChangedObjects().contains(ref(number)); }
};

} // namespace DrunVexa
