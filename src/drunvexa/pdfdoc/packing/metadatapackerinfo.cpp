// The document information and the settings for viewers, from the output's metadata.
#include "drunvexa/pdfdoc/packing/metadatapacker.h"

#include "controller/edlerror.h"
#include "controller/values/edltime.h"
#include "controller/values/pvalue.h"
#include "controller/text/textencoding.h"
#include "dom/documents/dommetadata.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// Throws when the text can't be converted, so no damaged string reaches the output.
CEDLString utf8Of(const CEDLWString& text) {
    CEDLString utf8;
    if (!dizWideToUtf8(text, utf8))
        throwError(errUndefined);
    return utf8;
}

// Returns an empty value when the key is absent.
PValue valueOf(const IDOMMetadata& information, IDOMMetadata::eCategory category, const CEDLString& key) {
    PValue value;
    information.getValue(category, key, value);
    return value;
}

// Returns null for what is neither a number nor a boolean.
shared_ptr<IPDFObject> plainValueOf(const PValue& value) {
    switch (value.kind()) {
    case PValue::boolean:
        return IPDFBoolean::create(value.getBool());
    case PValue::integer:
        return IPDFInteger::create(value.getInt());
    case PValue::real:
        return IPDFReal::create(value.getDouble());
    default:
        return nullptr;
    }
}

// Returns null for what is no text.
shared_ptr<IPDFObject> nameOf(IEDLClassFactory* factory, const PValue& value) {
    if (value.kind() == PValue::text)
        return IPDFName::create(factory, utf8Of(value.getWideString()));
    if (value.kind() == PValue::named)
        return IPDFName::create(factory, utf8Of(value.getObjectString().name));
    return nullptr;
}

} // namespace

// The metadata outranks the source: /ViewerPreferences is built anew, not merged, and only arrays
// are carried over. Without an enumerator of keys, the source's dictionary is left alone.
void CMetadataPacker::packViewerSettings(const IDOMMetadata& information) {
    if (const auto keys = information.getKeyEnumerator(IDOMMetadata::eViewerPreferences)) {
        // Arrays, such as the range of pages to print, have no place in the metadata: they stay as the source has them.
        const shared_ptr<IPDFDictionary> preferences = IPDFDictionary::create(m_factory);
        // Has to be read before the new dictionary takes its place in the catalogue. It may be
        // null, which the loop's condition covers.
        const auto source = m_storage->get<IPDFDictionary>(*m_storage->getCatalog(), "ViewerPreferences");
        for (uint32_t i = 0; source && i < source->getLength(); ++i) {
            // The value is resolved first, so an array that is stored as an object of its own is
            // kept too.
            if (source->getKeyAt(i) && dynamicCast<IPDFArray>(m_storage->resolve(source->getValueAt(i))))
                preferences->copyEntry(source, i);
        }
        for (CEDLString key; keys->getNext(&key);) {
            // A value that is neither a number, a boolean nor a name is left out.
            const PValue value = valueOf(information, IDOMMetadata::eViewerPreferences, key);
            if (const shared_ptr<IPDFObject> plain = plainValueOf(value))
                preferences->put(key, plain);
            else if (const shared_ptr<IPDFObject> name = nameOf(m_factory, value))
                preferences->put(key, name);
        }
        m_storage->setCatalogEntry("ViewerPreferences", preferences);
    }

    for (const char* key : {"PageLayout", "PageMode"}) {
        const PValue value = valueOf(information, IDOMMetadata::ePageView, key);
        // Empty text and a missing value differ: empty text removes the entry from the catalogue,
        // while a missing value leaves the source's entry as it is.
        if (value.kind() == PValue::text)
            m_storage->setCatalogEntry(key, value.getWideString().empty() ? nullptr : nameOf(m_factory, value));
    }

    const shared_ptr<IPDFDictionary> marks = IPDFDictionary::create(m_factory);
    for (const char* key : {"Marked", "UserProperties", "Suspects"}) {
        // Only flags that are true are written. If there are none, /MarkInfo is removed, even when
        // the source had it.
        if (valueOf(information, IDOMMetadata::ePDFVersion, key).getBool())
            marks->put(key, IPDFBoolean::create(true));
    }
    m_storage->setCatalogEntry("MarkInfo", marks->getLength() ? marks : nullptr);
}

// Writes each entry by the kind of its value; kinds that no branch handles are left out. The
// branch for names has to come before the one for text, or /Trapped would be written as a string.
void CMetadataPacker::packDocumentInfo(const IDOMMetadata& information) {
    // Dates and joined lists pass through here as well, so one option decides the encoding of all
    // strings in the information.
    const auto textString = [&](const CEDLString& text) {
        return IPDFString::createTextString(text, false, m_options.utf8TextStrings);
    };
    const auto keys = information.getKeyEnumerator(IDOMMetadata::ePDFInformation);
    for (CEDLString key; keys && keys->getNext(&key);) {
        const PValue value = valueOf(information, IDOMMetadata::ePDFInformation, key);
        const shared_ptr<IPDFObject> plain = plainValueOf(value);
        // When the information has to agree with the XMP, numbers, booleans and lists are skipped
        // instead of being turned into text.
        if (m_options.infoMatchesXmp && (plain || value.kind() == PValue::textList))
            continue;
        if (plain) {
            m_storage->setInfoEntry(key, plain);
        } else if (value.kind() == PValue::named || (value.kind() == PValue::text && key == "Trapped")) {
            // The metadata keeps a file's names as text, but /Trapped has to be a name.
            m_storage->setInfoEntry(key, nameOf(m_factory, value));
        } else if (value.kind() == PValue::text) {
            CEDLWString text = value.getWideString();
            if (m_options.infoMatchesXmp) // XML has no such characters.
                std::erase_if(text, [](char16_t c) {
                    // Tab, line feed and carriage return stay, while U+0001, for example, is
                    // dropped. With 16-bit units the upper test matches just U+FFFE and U+FFFF, so
                    // surrogate pairs pass untouched.
                    return (c < u' ' && c != u'\t' && c != u'\n' && c != u'\r') || c >= 0xfffe;
                });
            m_storage->setInfoEntry(key, textString(utf8Of(text)));
        } else if (value.kind() == PValue::textList) {
            m_storage->setInfoEntry(key, textString(utf8Of(getInformationText(key, value))));
        } else if (value.kind() == PValue::object || value.kind() == PValue::counted) {
            // Both kinds are taken for dates, and one that yields no time stops the packing with
            // an error.
            const shared_ptr<IEDLTime> time = getDateOf(value);
            if (!time)
                throwError(errUndefined);
            m_storage->setInfoEntry(key, textString(time->toPDFString(true)));
        }
    }
    // An information dictionary the trailer already names keeps its reference. A new object is
    // added only if entries were set and there was none before, so an unchanged document gets no
    // empty dictionary.
    if (m_storage->isInfoChanged() && !m_storage->trailer.info)
        m_storage->trailer.info = m_storage->addObject(m_storage->getInfo());
}

} // namespace DrunVexa
