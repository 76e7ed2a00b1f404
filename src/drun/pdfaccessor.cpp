/*
 * Reads a PDF document through the engine, and hands out its objects either as engine values held
 * by CDrunPtr or as SDK objects copied from them. Lookups go through resolve, which follows a
 * reference, and getEntry; readObject and fillDictionary call each other to copy nested values,
 * and leave references as references. Stream data is a view into the input file where possible,
 * and otherwise mostly a copy in the temporary store that m_streams shares between readers. Pages
 * are found by a walk through the page tree, whose state stays in m_walks and whose results gather
 * in m_pages.
 */
#include "drun/pdfaccessor.h"

#include "drun/edlfs.h"

#include "controller/attempt.h"
#include "controller/edlclassfactory.h"
#include "controller/edlerror.h"
#include "controller/streams/edlstream.h"
#include "controller/values/edltime.h"
#include "controller/hostservices.h"
#include "controller/isession.h"
#include "controller/values/pvalue.h"
#include "controller/streams/tempstore.h"
#include "controller/text/numbertext.h"
#include "controller/text/textencoding.h"
#include "dom/domclassid.h"
#include "dom/xmp/xmp.h"
#include "rip/kernel/context.h"
#include "rip/kernel/file.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/scanner.h"
#include "rip/kernel/shortage.h"
#include "rip/pdf/document.h"

#include <algorithm>
#include <cmath>
#include <set>

using namespace DIZ;
using namespace rip;

namespace DrunVexa {

namespace {

// Arrays and dictionaries within each other; what lies deeper is cut off. Whoever reads the result recurses by level.
constexpr int mostLevels = 200;
// This bounds the climbs along Parent, which would never end in a ring.
constexpr int mostTreeLevels = 1000; // Programs that join files may add a level for each. Damaged trees have rings.
// The limit is tested between nodes, so a count may pass it by the kids of one node.
constexpr uint32_t mostCountedPages = 1'000'000;

// PDF itself lets Resources, MediaBox, CropBox and Rotate be inherited. The other three boxes are
// taken from ancestors here as well.
constexpr ps_value inheritedKeys[] = {"Resources"_n, "MediaBox"_n, "CropBox"_n, "BleedBox"_n,
                                      "TrimBox"_n,   "ArtBox"_n,   "Rotate"_n};

// The object number comes last, because the caches choose an entry's bucket by the key's lowest bits.
uint64_t keyOf(const CPDFReference& reference) { return uint64_t(reference.generation) << 32 | reference.objectNumber; }

void setFileFact(IDOMMetadata& metadata, const char* key, const CEDLString& text) {
    metadata.setValue(IDOMMetadata::ePDFVersion, key, PValue(dizUtf8ToWideString(text)));
}

// All forms of absence count alike, so that callers need to test for nothing but an empty
// CDrunPtr.
bool isMissing(ps_value value) { return !value || value.is_null() || value == ps_no_value || value.is_status(); }

// Takes over the reference to what was read from the file.
CDrunPtr takeObject(rip_context* context, ps_value object) {
    if (!isMissing(object))
        return CDrunPtr(context, object);
    if (mem_was_short(context)) // The file may well have the object.
        throwError(errOutOfMemory);
    return CDrunPtr();
}

// What the accessor reads stays while it is held, whatever the page that is running saves and restores. And the scanner
// is to know nothing of the settings that are made for PostScript.
class CReadingMode {
public:
    // The scanner is touched only if one of the two settings is in force. The memory mode changes
    // in either case, and goes back after the destructor's body has restored the scanner, because
    // members are destroyed last.
    explicit CReadingMode(rip_context* context)
        : m_context(context), m_memory(context, attr_global), m_ignoreDOSChars(context->params.ignore_dos_chars),
          m_objectFormat(context->object_format) {
        if (m_ignoreDOSChars || m_objectFormat)
            set(false, 0);
    }
    ~CReadingMode() {
        if (m_ignoreDOSChars || m_objectFormat)
            set(m_ignoreDOSChars, m_objectFormat);
    }

private:
    void set(bool ignoreDOSChars, uint8_t objectFormat) {
        m_context->params.ignore_dos_chars = ignoreDOSChars;
        m_context->object_format = objectFormat;
        // The fields and the scanner must change together, or they would disagree about how the
        // next bytes are read.
        scanner_set_mode(m_context, ignoreDOSChars, objectFormat);
    }

    rip_context* const m_context;
    const vm_mode_guard m_memory;
    const bool m_ignoreDOSChars;
    const uint8_t m_objectFormat;
};

} // namespace

CPDFReference toPDFReference(ps_value value) {
    if (!pdf_is_ref(value))
        return {};
    const auto* reference = value.as<pdf_reference>();
    return {uint32_t(reference->number), uint32_t(reference->generation)};
}

// Values that are no objects give null, which getEntry accepts. So lookups can be chained without
// a test at each step.
ps_dict* CDrunPtr::dictionary() const { return m_value.is_object() ? pdf_dict_of(m_value) : nullptr; }

// The span points into the engine's array, and is good only while something holds that array.
std::span<const ps_value> CDrunPtr::items() const {
    if (!ps_is_array(m_value))
        return {};
    return {m_value.as<ps_array>()->items, m_value.as<ps_array>()->length};
}

CPdfObjectAccessor::CPdfObjectAccessor(IEDLClassFactory* factory, rip_context* context, pdf_document* document,
                                       const shared_ptr<IRAInputStream>& input)
    : m_factory(factory), m_context(context), m_document(document), m_input(input) {
    // An accessor may do without a document, and then document() throws. A document without its
    // input file is refused, because stream data is read from there.
    if (!factory || !context || (document && !input))
        throwError(errBadArguments);
    if (document)
        ps_ref(document);
    m_objects.prune(dizGetEnvCount("PDF_MAX_PAGE_TREE_CACHE", 1, 10000));
    m_dictionaries.prune(dizGetEnvCount("VEXA_PDF_DICTCACHE_COUNT", 1, 100));
}

CPdfObjectAccessor::~CPdfObjectAccessor() {
    // Members are destroyed only after this body. The cached objects are therefore released here,
    // before the document they came from.
    m_objects.clear();
    if (m_document)
        ps_unref(m_context, m_document);
}

pdf_document& CPdfObjectAccessor::document() const {
    if (!m_document)
        throwError(errUndefined);
    return *m_document;
}

// ----- engine values

CDrunPtr CPdfObjectAccessor::resolve(ps_value value) const {
    // A direct value is still owned by its container, so it gets a reference of its own. What
    // pdf_resolve returns already has one, which takeObject takes over. Either way the caller
    // holds exactly one.
    if (!pdf_is_ref(value))
        return isMissing(value) ? CDrunPtr() : CDrunPtr(m_context, ps_ref(value));
    const CReadingMode mode(m_context);
    const ps_value object = pdf_resolve(m_context, m_document, value, false);
    return takeObject(m_context, object);
}

// Reads past m_objects, so each call asks the engine again. Callers that meet the same object
// often use resolveCached or getCachedDictionary.
CDrunPtr CPdfObjectAccessor::getObject(const CPDFReference& reference) const {
    const CReadingMode mode(m_context);
    const ps_value object =
        pdf_object_read(m_context, &document(), int32_t(reference.objectNumber), int32_t(reference.generation));
    return takeObject(m_context, object);
}

CDrunPtr CPdfObjectAccessor::resolveCached(ps_value value) {
    // A direct value has no object number, and so no key to be kept under.
    if (!pdf_is_ref(value))
        return resolve(value);
    // The generation fills the upper half: object 12 of generation 1 has the key 0x10000000C.
    const uint64_t key = keyOf(toPDFReference(value));
    CDrunPtr object;
    if (!m_objects.contains(key, object)) {
        object = resolve(value);
        // A missing object is kept too, as an empty pointer, so a broken reference isn't looked up
        // anew each time.
        m_objects.insert(key, object);
    }
    return object;
}

CDrunPtr CPdfObjectAccessor::getEntry(const ps_dict* dictionary, ps_value key) const {
    return dictionary ? resolve(ps_dict_get(dictionary, key)) : CDrunPtr();
}

CDrunPtr CPdfObjectAccessor::getEntry(const CDrunPtr& dictionary, const char* key) const {
    return getEntry(dictionary.dictionary(), ps_name_intern(m_context, key));
}

double CPdfObjectAccessor::getNumber(ps_value value) const {
    const CDrunPtr number = resolve(value);
    // Integers don't go through a float, which has 24 bits of precision and would turn 16777217
    // into 16777216.
    if (number.get().is_int())
        return double(number.get().integer());
    float real;
    // A missing value fails here as well, so callers must know that there is a number.
    if (!ps_get_float(number.get(), &real))
        throwError(errBadArguments);
    return real;
}

CEDLString CPdfObjectAccessor::getText(ps_value value) const {
    const CDrunPtr text = resolve(value);
    if (text.get().is_name())
        return CEDLString(ps_name_chars(m_context, text.get()));
    if (!ps_is_string(text.get()))
        throwError(errBadArguments);
    return CEDLString(text.get().as<ps_string>()->text());
}

// ----- as SDK objects

shared_ptr<IPDFName> CPdfObjectAccessor::readName(ps_value name) {
    // The slot is made empty on first use and then filled. Later calls for the same name return
    // the same object, so nobody should change it.
    shared_ptr<IPDFName>& known = m_names[ps_name_index(name)];
    if (!known)
        known = IPDFName::create(m_factory, CEDLString(ps_name_chars(m_context, name)));
    return known;
}

shared_ptr<IPDFObject> CPdfObjectAccessor::readObject(ps_value value, int64_t farReferenceSource, bool decode) {
    return readObject(value, farReferenceSource, decode, 0);
}

shared_ptr<IPDFDictionary> CPdfObjectAccessor::readDictionary(const ps_dict* dictionary, int64_t farReferenceSource) {
    if (!dictionary)
        throwError(errBadArguments);
    const shared_ptr<IPDFDictionary> result = IPDFDictionary::create(m_factory);
    fillDictionary(*result, dictionary, farReferenceSource, true, 0);
    return result;
}

// Callers share the returned dictionary, so a change to it would show up for all of them.
// getInheritedPageObject, which changes its result, therefore makes a copy of its own.
shared_ptr<IPDFDictionary> CPdfObjectAccessor::getCachedDictionary(const CPDFReference& reference) {
    shared_ptr<IPDFDictionary> dictionary;
    if (m_dictionaries.contains(keyOf(reference), dictionary))
        return dictionary;
    if (const CDrunPtr object = getObject(reference); object.dictionary())
        dictionary = readDictionary(object.dictionary());
    // This also keeps a null, for a reference that leads to no dictionary.
    m_dictionaries.insert(keyOf(reference), dictionary);
    return dictionary;
}

shared_ptr<IPDFObject> CPdfObjectAccessor::getObjectByPath(const CPDFReference& reference,
                                                           std::initializer_list<const char*> keys) {
    CDrunPtr object = getObject(reference);
    // A key that isn't found leaves the object empty, and looking further in an empty object gives
    // empty again. So the loop needs no exit, and the result is null.
    for (const char* key : keys)
        object = getEntry(object, key);
    return object ? readObject(object.get()) : nullptr;
}

shared_ptr<IPDFObject> CPdfObjectAccessor::readObject(ps_value value, int64_t farReferenceSource, bool decode,
                                                      int depth) {
    // The outermost value has depth 0, so 200 levels within it are still copied and the next
    // becomes null. References aren't followed here, so rings of objects don't deepen the
    // recursion.
    if (depth > mostLevels)
        return IPDFNull::create();
    // The double keeps integers exact up to 2 to the 53rd.
    if (int64_t integer = 0; ps_get_integer(value, &integer))
        return IPDFObject::createNumber(double(integer));
    if (value.is_real())
        return IPDFReal::create(value.real());
    if (value.is_bool())
        return IPDFBoolean::create(value.is_true());
    if (value.is_name())
        return readName(value);
    if (!value.is_object())
        return IPDFNull::create();

    switch (value.object()->type) {
    case type_pdf_reference: {
        const CPDFReference number = toPDFReference(value);
        // A source of zero means that the reference stays within its own document, so zero can't
        // serve as the number of a source.
        if (farReferenceSource)
            return IPDFFarReference::create({farReferenceSource, farReferenceSource, number});
        return IPDFReference::create(number);
    }
    case type_string: {
        const auto* string = value.as<ps_string>();
        // The sum grows with each string that is copied, also when the same one is copied again.
        m_stringBytes += string->length;
        return IPDFString::create(CEDLString(string->text()), string->executable(),
                                  m_document && m_document->version >= 2);
    }
    case type_array: {
        const auto* source = value.as<ps_array>();
        const shared_ptr<IPDFArray> array = IPDFArray::create(source->length, source->executable());
        for (uint32_t i = 0; i < source->length; ++i)
            array->set(i, readObject(source->items[i], farReferenceSource, decode, depth + 1));
        return array;
    }
    case type_dict: {
        const shared_ptr<IPDFDictionary> dictionary = IPDFDictionary::create(m_factory);
        fillDictionary(*dictionary, value.as<ps_dict>(), farReferenceSource, decode, depth);
        return dictionary;
    }
    case type_pdf_stream: {
        auto* source = value.as<pdf_stream>();
        // Only the data depends on decode. The dictionary is copied from the file in both cases,
        // with Filter and Length as they stand there.
        const shared_ptr<IPDFStream> stream =
            IPDFStream::create(m_factory, decode ? getDecodedStream(source) : getRawStream(source));
        fillDictionary(*stream, source->dictionary, farReferenceSource, decode, depth);
        return stream;
    }
    default:
        throwError(errUnsupported);
    }
}

void CPdfObjectAccessor::fillDictionary(IPDFDictionary& target, const ps_dict* source, int64_t farReferenceSource,
                                        bool decode, int depth) {
    for (const dict_entry& entry : *source) {
        // In PDF an entry whose value is null is the same as no entry, so it isn't copied.
        if (entry.used() && entry.key.is_name() && !entry.value.is_null())
            target.put(readName(entry.key), readObject(entry.value, farReferenceSource, decode, depth + 1));
    }
}

// ----- the data of streams

shared_ptr<IInputStream> CPdfObjectAccessor::openInFile(pdf_stream* stream) const {
    // The bytes in an encrypted file are of no use to a reader. Null tells getRawStream to have
    // the engine make a copy.
    if (document().encrypted())
        return nullptr;
    int64_t length = stream->length;
    if (length < 0) {
        // Length may be a reference to another object, which getEntry follows.
        const CDrunPtr given = getEntry(stream->dictionary, "Length"_n);
        if (!ps_get_integer(given.get(), &length) || length < 0)
            length = 0; // up to its end mark
    }
    const shared_ptr<IRAInputStream> view =
        IRAInputStream::createPDFSubfile(m_factory, m_input, stream->offset, length);
    // Opening costs a read, so the trial is made just for files whose structure had to be rebuilt.
    if (document().flags & rip::pdf_repaired) {
        if (!view->tryOpen()) // The file was cut off within the stream.
            return nullptr;
        // The view is handed out closed, like one that wasn't tried.
        view->close();
    }
    return view;
}

shared_ptr<IInputStream> CPdfObjectAccessor::copyFile(ps_value value, const pdf_stream& stream) {
    // Takes over the caller's reference to the engine file, which is released on return and also
    // when something throws.
    const CDrunPtr file(m_context, value);
    auto* session = dynamic_cast<ISession*>(m_factory);
    if (!session)
        throwError(errUndefined);
    // The copy stays in the temporary store as long as the document is open.
    constexpr uint64_t perByte = 3 * platform::work_budget::per_byte;
    // One budget, set by the length of the input file, serves all the copies of this accessor. So
    // many small streams are charged together like a large one.
    if (!m_copying)
        m_copying.emplace(findLength(m_input, m_factory));
    // The limit is one byte more than the budget pays for. With enough left for 10 bytes, up to 11
    // are copied: a stream of 10 passes, and the eleventh byte makes spend fail below.
    const shared_ptr<IEDLTempStoreObject> copy =
        copyFileToStream(*session, m_context, file.get(), m_copying->left() / perByte + 1);
    if (!m_copying->spend(uint64_t(ps_file_tell(ps_as_file(file.get()))) * perByte))
        throwError(errTooMuchWork, "a few bytes would fill the disk with data");
    // What was read before the error is still handed out. The note lets isCutShort tell callers
    // that the data isn't whole.
    if (const file_body& read = *ps_as_file(file.get())->body; read.error || read.cut_short)
        m_cutShort.insert(keyOf({uint32_t(stream.number), uint32_t(stream.generation)}));
    return copy->createReader(true);
}

bool CPdfObjectAccessor::isCutShort(const CPDFReference& stream) const { return m_cutShort.contains(keyOf(stream)); }

shared_ptr<IInputStream> CPdfObjectAccessor::getRawStream(pdf_stream* stream) {
    if (!stream)
        throwError(errBadArguments);
    // A view needs no copy and takes nothing from the budget, so it is tried first.
    if (const shared_ptr<IInputStream> view = openInFile(stream))
        return view;
    const CPDFReference number{uint32_t(stream->number), uint32_t(stream->generation)};
    shared_ptr<IInputStream> data;
    // A stream with a negative number can't be looked up again, so its copy goes to a local
    // variable instead of the map. The null in the key marks undecoded data, and keeps it apart
    // from the entries of getDecodedStream.
    shared_ptr<IInputStream>& known =
        stream->number < 0 ? data : m_streams[{keyOf(number), static_cast<ps_word>(ps_null)}];
    if (!known) {
        const CReadingMode mode(m_context);
        // If the copy throws, the slot stays empty and the next call tries again.
        known = copyFile(pdf_stream_open_raw(m_context, m_document, stream), *stream);
    }
    // Each caller gets a clone, so that readers don't move each other's position.
    return cloneInputStreamOrThrow(known, m_factory);
}

shared_ptr<IInputStream> CPdfObjectAccessor::getDecodedStream(pdf_stream* stream, ps_value stopFilter) {
    if (!stream)
        throwError(errBadArguments);
    const std::vector<ps_value> filters = getFilters(stream);
    // With no filter to undo before the stop, the raw data is the answer. For ASCII85Decode
    // followed by DCTDecode, a stop at DCTDecode undoes the first and leaves JPEG data; for
    // DCTDecode alone the bytes of the file will do.
    if (filters.empty() || filters.front() == stopFilter)
        return getRawStream(stream);
    // The most common kind is decoded when somebody reads it, and without the engine unless the user prefers that.
    const auto has = [stream](ps_value key) {
        // The value isn't resolved, so a reference counts as present whatever it leads to, and the
        // stream goes to the engine.
        const ps_value value = ps_dict_get(stream->dictionary, key);
        return value != ps_no_value && !value.is_null();
    };
    // Parameters such as a predictor need the engine. Without them the decoder works on the raw
    // stream, and the decoded data is neither stored nor charged to the budget.
    if (filters.size() == 1 && filters[0] == "FlateDecode"_n && !has("DecodeParms"_n) && !has("DP"_n) &&
        dizGetEnv("DV_USE_INTERPRETER_FOR_FLATE").empty())
        return IInputStream::createFlateDecoder(m_factory, getRawStream(stream), false);
    const CPDFReference number{uint32_t(stream->number), uint32_t(stream->generation)};
    shared_ptr<IInputStream> data;
    // The stop filter is part of the key, because the same stream gives different data for
    // different stops.
    shared_ptr<IInputStream>& known = stream->number < 0 ? data : m_streams[{keyOf(number), stopFilter}];
    if (!known) {
        const CReadingMode mode(m_context);
        known = copyFile(stopFilter ? pdf_stream_open_decoded_until(m_context, m_document, stream, stopFilter)
                                    : pdf_stream_open_decoded(m_context, m_document, stream),
                         *stream);
    }
    return cloneInputStreamOrThrow(known, m_factory);
}

std::vector<ps_value> CPdfObjectAccessor::getFilters(pdf_stream* stream) const {
    if (!stream)
        throwError(errBadArguments);
    // Filter may be one name or an array of names in decoding order. No entry and an empty array
    // both give an empty list, while anything else throws, since data with an unknown filter can't
    // be decoded.
    const CDrunPtr filter = getEntry(stream->dictionary, "Filter"_n);
    std::vector<ps_value> names;
    if (filter.get().is_name()) {
        names.push_back(filter.get());
    } else if (ps_is_array(filter.get())) {
        for (const ps_value item : *filter.get().as<ps_array>()) {
            names.push_back(resolve(item).get());
            if (!names.back().is_name())
                throwError(errUndefined);
        }
    } else if (filter) {
        throwError(errUndefined);
    }
    return names;
}

// ----- the document

CDrunPtr CPdfObjectAccessor::getTrailer() const { return resolve(document().trailer); }

CDrunPtr CPdfObjectAccessor::getCatalog() const {
    const CDrunPtr catalog = getEntry(getTrailer().dictionary(), "Root"_n);
    // Anything but a dictionary counts as no catalog, and lookups in the empty result then find
    // nothing.
    return ps_is_dict(catalog.get()) ? catalog : CDrunPtr();
}

int64_t CPdfObjectAccessor::getXRefOffset(bool& isStream) const {
    isStream = document().flags & pdf_xref_stream;
    // A repaired file reports 0, but isStream is set in either case.
    return document().flags & pdf_repaired ? 0 : document().xref_start;
}
int32_t CPdfObjectAccessor::getXRefSize() const { return int32_t(std::min<size_t>(document().xref.size(), INT32_MAX)); }
float CPdfObjectAccessor::getVersion() const { return document().version; }

shared_ptr<IInputStream> CPdfObjectAccessor::getMetadataStream() {
    const CDrunPtr metadata = getEntry(getCatalog().dictionary(), "Metadata"_n);
    return pdf_is_stream(metadata.get()) ? getDecodedStream(metadata.get().as<pdf_stream>()) : nullptr;
}

void CPdfObjectAccessor::addMetadata(IDOMMetadata& metadata, IDOMMetadata::eCategory category, const CEDLString& key,
                                     ps_value given) const {
    const CDrunPtr held = resolve(given);
    const ps_value value = held.get();
    CEDLWString text;
    if (value.is_bool()) {
        metadata.setValue(category, key, PValue(value.is_true()));
    } else if (value.is_int() && value.integer() == int32_t(value.integer())) {
        // Only integers that survive the cast to 32 bits come here.
        metadata.setValue(category, key, PValue(int32_t(value.integer())));
    } else if (value.is_number()) {
        // Larger integers join the reals: 3000000000 is stored as a double.
        metadata.setValue(category, key, PValue(getNumber(value)));
    } else if (value.is_name()) {
        // A name that isn't valid UTF-8 is left out.
        if (dizUtf8ToWide(getText(value), text))
            metadata.setValue(category, key, PValue(text));
    } else if (ps_is_string(value)) {
        text = repairPDFTextString(getText(value), m_document && m_document->version >= 2);
        if (category == IDOMMetadata::ePDFInformation && (key == "CreationDate" || key == "ModDate")) {
            const auto time = createInstance<IEDLTime>(m_factory, IEDLTime::classID);
            // A date that can't be parsed isn't lost, but falls through and is stored as text.
            if (time && time->fromPDFFile(dizWideToUtf8String(text))) {
                metadata.setValue(category, key, PValue(shared_ptr<IEDLObject>(time)));
                return;
            }
        }
        // A string of a single zero character counts as empty.
        metadata.setValue(category, key, PValue(text == CEDLWString(1, u'\0') ? CEDLWString() : text));
    }
}

void CPdfObjectAccessor::addMetadata(IDOMMetadata& metadata, IDOMMetadata::eCategory category,
                                     const CDrunPtr& dictionary) const {
    if (!ps_is_dict(dictionary.get()))
        return;
    for (const dict_entry& entry : *dictionary.dictionary()) {
        if (!entry.used() || !entry.key.is_name())
            continue;
        // No name may hold a zero. What is left without it must not hide the entry that is really called so.
        CEDLString key(ps_name_chars(m_context, entry.key));
        // For a key without zeros erase returns 0, and the lookup is skipped. If a zero was
        // removed and Title is left, the entry is added only when the dictionary has no Title of
        // its own.
        if (std::erase(key, '\0') == 0 ||
            ps_dict_get(dictionary.dictionary(), ps_name_intern(m_context, key)) == ps_no_value)
            addMetadata(metadata, category, key, entry.value);
    }
}

// The first object of a linearised file states the length of the file, which an incremental update makes wrong.
bool CPdfObjectAccessor::isLinearized() const {
    // The clone has a position of its own, so this reading doesn't disturb other users of the
    // input.
    const shared_ptr<IRAInputStream> input = cloneRAInputStream(m_input, m_factory);
    input->open();
    // The additional byte stays zero and ends the text for strstr, even when all 1024 bytes are
    // read.
    char text[1024 + 1] = {};
    input->read(text, 1024);
    const int64_t length = input->getLength();
    input->close();
    // From each "obj" the search goes backward over blanks, generation, blanks and number. In "7 0
    // obj" p stops first at the 0 and then at the 7. In "endobj" a letter comes directly before,
    // so the search goes on.
    for (const char* word = std::strstr(text, "obj"); word; word = std::strstr(word + 1, "obj")) {
        const char* p = word;
        const auto takeBackward = [&](auto&& matches) {
            const char* end = p;
            while (p > text && matches(p[-1]))
                --p;
            return p != end;
        };
        const auto isBlank = [](char c) { return c == ' ' || c == '\t'; };
        const auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
        if (!takeBackward(isBlank) || !takeBackward(isDigit))
            continue;
        // p stands on the first digit, and strtoul reads forward from there to the blank.
        const auto generation = uint32_t(std::strtoul(p, nullptr, 10));
        if (!takeBackward(isBlank) || !takeBackward(isDigit))
            continue;
        const CDrunPtr first = getObject({uint32_t(std::strtoul(p, nullptr, 10)), generation});
        // The first object that is found decides, since the linearization dictionary has to come
        // first in the file.
        if (!ps_is_dict(first.get()) ||
            ps_dict_get(first.dictionary(), ps_name_intern(m_context, "Linearized")) == ps_no_value)
            return false;
        int64_t declared;
        // The comparison is reached only if L is an integer, so declared is never read unset.
        return ps_get_integer(ps_dict_get(first.dictionary(), ps_name_intern(m_context, "L")), &declared) &&
               declared == length;
    }
    return false;
}

void CPdfObjectAccessor::addCatalogMetadata(IDOMMetadata& metadata) const {
    char version[16];
    dizSnprintf(version, sizeof version, "%.1f", double(getVersion()));
    setFileFact(metadata, "Version", version);

    const CDrunPtr catalog = getCatalog();
    const CDrunPtr extension = getEntry(getEntry(catalog, "Extensions"), "ADBE");
    // This comes after the version from the document, and so takes its place.
    if (const CDrunPtr base = getEntry(extension, "BaseVersion"); base.get().is_name())
        setFileFact(metadata, "Version", getText(base.get()));
    if (const CDrunPtr level = getEntry(extension, "ExtensionLevel"); level.get().is_int())
        addMetadata(metadata, IDOMMetadata::ePDFVersion, "ExtensionLevel", level.get());
    // A key that the catalog lacks gives an empty value, for which addMetadata stores nothing.
    for (const char* key : {"PageMode", "PageLayout"})
        addMetadata(metadata, IDOMMetadata::ePageView, key, getEntry(catalog, key).get());
    const CDrunPtr marks = getEntry(catalog, "MarkInfo");
    for (const char* key : {"Marked", "UserProperties", "Suspects"})
        addMetadata(metadata, IDOMMetadata::ePDFVersion, key, getEntry(marks, key).get());
    addMetadata(metadata, IDOMMetadata::eViewerPreferences, getEntry(catalog, "ViewerPreferences"));
}

void CPdfObjectAccessor::addInformation(IDOMMetadata& metadata) const {
    const CDrunPtr information = getEntry(getTrailer(), "Info");
    addMetadata(metadata, IDOMMetadata::ePDFInformation, information);
    for (const char* key : {"GTS_PDFXConformance", "GTS_PDFXVersion"}) {
        const CDrunPtr standard = getEntry(information, key);
        if (!standard.get().is_name() && !ps_is_string(standard.get()))
            continue;
        // The first key with text wins, so the conformance goes before the version.
        if (const CEDLString text = getText(standard.get()); !text.empty())
            return setFileFact(metadata, "Standard", text);
    }
}

void CPdfObjectAccessor::addFileIdentifiers(IDOMMetadata& metadata) const {
    const CDrunPtr ids = getEntry(getTrailer(), "ID");
    if (!ps_is_array(ids.get()) || ids.get().as<ps_array>()->length != 2)
        return;
    const CDrunPtr first = resolve(ids.get().as<ps_array>()->items[0]);
    const CDrunPtr second = resolve(ids.get().as<ps_array>()->items[1]);
    if (!ps_is_string(first.get()) || !ps_is_string(second.get()))
        return;
    for (const auto& [key, id] : {std::pair{"FileIdentifier1", first.get()}, {"FileIdentifier2", second.get()}}) {
        CEDLWString wide; // An identifier is no text: each byte becomes one character.
        // Without the step through uint8_t, a signed char of 0xE9 would become 0xFFE9.
        for (const char byte : getText(id))
            wide += char16_t(uint8_t(byte));
        metadata.setValue(IDOMMetadata::ePDFVersion, key, PValue(wide));
    }
}

shared_ptr<IDOMMetadata> CPdfObjectAccessor::getDocumentMetadata() {
    const auto metadata = createInstance<IDOMMetadata>(m_factory, classid::CDOMMetadata);
    if (!metadata)
        throwError(errUndefined);
    // The entries from the file are gathered before the XMP packet is read, so that they are
    // complete if the packet fails.
    addCatalogMetadata(*metadata);
    addInformation(*metadata);
    if (isLinearized())
        metadata->setValue(IDOMMetadata::ePDFVersion, "Linearized", PValue(true));
    addFileIdentifiers(*metadata);
    // The information dictionary stands without a damaged packet.
    const shared_ptr<IDOMMetadata> whole = attempt([&]() -> shared_ptr<IDOMMetadata> {
        const shared_ptr<IInputStream> packet = getMetadataStream();
        return packet ? createMetadataWithXmp(dynamic_cast<ISession*>(m_factory), metadata, packet) : nullptr;
    });
    return whole ? whole : metadata;
}

// ----- pages

bool CPdfObjectAccessor::isTreeNode(const ps_dict* dictionary) const {
    const CDrunPtr type = getEntry(dictionary, "Type"_n);
    // Type decides where it is Pages or Page. With another type or none, having Kids makes a node,
    // so a Page with a stray Kids entry remains a page.
    return type.get() == "Pages"_n || (!(type.get() == "Page"_n) && ps_dict_get(dictionary, "Kids"_n) != ps_no_value);
}

bool CPdfObjectAccessor::isPageObject(const CPDFReference& reference) {
    // The answer is kept for each reference, also when it is no. Unlike isTreeNode, this wants the
    // Type to be stated: a dictionary without one isn't taken for a page.
    const auto [found, isNew] = m_isPage.try_emplace(keyOf(reference), false);
    if (isNew) {
        const CDrunPtr object = getObject(reference);
        found->second = ps_is_dict(object.get()) && getEntry(object.dictionary(), "Type"_n).get() == "Page"_n;
    }
    return found->second;
}

CPDFReference CPdfObjectAccessor::getPageReference(uint32_t page) {
    if (!m_pages.contains(page))
        findPage(page);
    const auto found = m_pages.find(page);
    // findPage returns nothing and only adds to m_pages. A number beyond the last page is still
    // absent after the walk.
    if (found == m_pages.end())
        throwError(errPageNotFound);
    return found->second;
}

void CPdfObjectAccessor::enterNode(const CDrunPtr& node, int32_t number, uint64_t firstPage) {
    const CDrunPtr kids = getEntry(node.dictionary(), "Kids"_n);
    if (!ps_is_array(kids.get()))
        return;
    const pdf_page_count count = pdf_pages_below(m_context, m_document, node.dictionary(), number);
    // The new walk covers the numbers from firstPage up to its end: a node that starts at page 10
    // and counts 5 pages ends before 15. Without an array of kids no walk is added.
    m_walks.push_back({kids, number, count.includes_lost, 0, firstPage, firstPage + uint64_t(count.pages)});
}

// The page must be the one that the engine finds under this number. The next page mostly follows the last one, so the
// walk goes on from there, and notes all pages on its way.
void CPdfObjectAccessor::findPage(uint32_t page) {
    // The walk can't go back. A page before its position that isn't in m_pages, perhaps because
    // its subtree was skipped, needs a new start from the root.
    if (m_walks.empty() || page < m_walks.back().page) {
        m_walks.clear();
        const CDrunPtr catalog = getCatalog();
        const CDrunPtr root = getEntry(catalog.dictionary(), "Pages"_n);
        // Some writers make the only page the root of the tree.
        if (page == 0 && root.dictionary() && ps_dict_get(root.dictionary(), "Kids"_n) == ps_no_value) {
            // A page that stands directly in the catalog has no reference to note, so it isn't
            // found.
            if (const ps_value reference = ps_dict_get(catalog.dictionary(), "Pages"_n); pdf_is_ref(reference))
                m_pages[0] = toPDFReference(reference);
            return;
        }
        enterNode(root, m_document->pages_number, 0);
    }
    while (!m_walks.empty() && m_walks.back().page <= page) {
        CKidWalk& walk = m_walks.back();
        // A node ends with its kids or with its count, whichever comes first. The walk above has
        // already moved past the whole count, so later pages keep their numbers even if the node
        // has fewer kids.
        if (walk.next == walk.kids.items().size() || walk.page >= walk.end) {
            m_walks.pop_back();
            continue;
        }
        const ps_value value = walk.kids.items()[walk.next++];
        const CDrunPtr kid = resolveCached(value);
        if (pdf_is_lost_kid(m_context, kid.get())) {
            walk.page += walk.countsLost; // A lost page keeps its number where it was counted.
        } else if (!isTreeNode(kid.dictionary())) {
            m_pages[walk.page++] = toPDFReference(value);
        } else {
            const int32_t number = pdf_is_ref(value) ? pdf_ref_number(value) : 0;
            // Only the nodes on the way down from the root are compared, so a node may appear in
            // two branches. Direct nodes have the number 0 and can't be told apart.
            if (number && std::ranges::find(m_walks, number, &CKidWalk::node) != m_walks.end())
                continue; // A node that lies below itself has no further pages there.
            const uint64_t first = walk.page;
            walk.page += uint64_t(pdf_pages_below(m_context, m_document, kid.dictionary(), number).pages);
            // Subtrees before the wanted page are passed by their count alone. For page 25, a
            // subtree of pages 10 to 19 moves the walk to 20 and is skipped; the next ten move it
            // to 30, and that node is entered with first at 20. enterNode must come last, because
            // it may move the elements of m_walks and so invalidate walk.
            if (page < walk.page)
                enterNode(kid, number, first);
        }
    }
}

// Counts the leaves one by one, while findPage goes by the counts of the nodes. Nodes are taken
// from the end of the list, as their order doesn't matter for a sum. A referenced kid node is
// entered once, which also ends rings.
uint32_t CPdfObjectAccessor::countPages() {
    std::set<CPDFReference> seen;
    std::vector<std::pair<CDrunPtr, int32_t>> nodes{
        {getEntry(getCatalog().dictionary(), "Pages"_n), m_document->pages_number}};
    uint32_t count = 0;
    while (!nodes.empty() && count < mostCountedPages) {
        // The entry is moved out first, because pop_back destroys it.
        const auto [node, number] = std::move(nodes.back());
        nodes.pop_back();
        const CDrunPtr kids = getEntry(node.dictionary(), "Kids"_n);
        if (!ps_is_array(kids.get()))
            continue;
        // A lost kid adds one only where the node's own count includes it, as in the walk of
        // findPage.
        const bool countsLost = pdf_pages_below(m_context, m_document, node.dictionary(), number).includes_lost;
        for (const ps_value value : *kids.get().as<ps_array>()) {
            const CDrunPtr kid = resolveCached(value);
            if (pdf_is_lost_kid(m_context, kid.get()))
                count += countsLost;
            else if (!isTreeNode(kid.dictionary()))
                ++count;
            else if (!pdf_is_ref(value) || seen.insert(toPDFReference(value)).second)
                nodes.emplace_back(kid, pdf_is_ref(value) ? pdf_ref_number(value) : 0);
        }
    }
    return count;
}

CDrunPtr CPdfObjectAccessor::findPageResources(CDrunPtr node) {
    // The nearest Resources win, beginning with the node itself. A null entry counts as missing,
    // and the climb goes on.
    for (int level = 0; ps_is_dict(node.get()) && level <= mostTreeLevels; ++level) {
        if (const ps_value resources = ps_dict_get(node.dictionary(), "Resources"_n); !isMissing(resources))
            return hold(resources);
        // Many pages share their ancestors, so these come from the cache. Without a Parent the
        // node becomes empty and the loop ends.
        node = resolveCached(ps_dict_get(node.dictionary(), "Parent"_n));
    }
    return {};
}

shared_ptr<IPDFDictionary> CPdfObjectAccessor::getInheritedPageObject(const CPDFReference& reference) {
    const CDrunPtr page = getObject(reference);
    if (!ps_is_dict(page.get()))
        return nullptr;
    const shared_ptr<IPDFDictionary> result = readDictionary(page.dictionary());
    // The result stands for itself, so it doesn't lead back into the page tree.
    result->remove("Parent");
    CDrunPtr ancestor = resolveCached(ps_dict_get(page.dictionary(), "Parent"_n));
    for (int level = 0; ps_is_dict(ancestor.get()) && level < mostTreeLevels; ++level) {
        for (const ps_value key : inheritedKeys) {
            const ps_value value = ps_dict_get(ancestor.dictionary(), key);
            // The page's own entry goes first, and then that of the nearest ancestor, since a key
            // already in the result isn't replaced. If A4 is set at the parent and A3 at the root,
            // A4 stays. A null entry in the page also keeps the ancestors' value out.
            if (value != ps_no_value && !value.is_null() && ps_dict_get(page.dictionary(), key) == ps_no_value &&
                !result->get(readName(key)->getValue()))
                result->put(readName(key), readObject(value));
        }
        ancestor = resolveCached(ps_dict_get(ancestor.dictionary(), "Parent"_n));
    }
    return result;
}

} // namespace DrunVexa
