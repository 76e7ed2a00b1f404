// The elements of the annotations part.
#include "drunvexa/xpsin/annotations.h"

#include "drunvexa/attachedfiles.h"
#include "drunvexa/pdfdoc/filespecreader.h"
#include "drunvexa/xpsin/xpsprovider.h"

#include "common/support/base64.h"
#include "controller/streams/streamclasses.h"
#include "controller/text/textencoding.h"
#include "dom/annotations/domannotation.h"
#include "dom/documents/domcatalog.h"
#include "dom/nodes/domform.h"

using namespace DrunVexa;

namespace DIZ {

namespace {

using Object = shared_ptr<IPDFObject>;

// Whoever looks into a PDF object does so by recursion.
constexpr uint32_t deepestField = 300;

// Reads the XML of the annotations part into PDF objects in a storage of their own. The start
// function of an element looks up its parent's context and makes one for the element itself, and
// all these contexts share one Reading. A field puts its value into its holder when it ends, so
// what is nested in it is complete by then. Appearances become forms that the catalog knows by
// object number. Names, page numbers and geometry stay as they were read, for linkAnnotations to
// convert once the whole part is done.
struct Names {
    DizName Annotations = dizInternName("Annotations"), DocumentForms = dizInternName("DocumentForms");
    DizName Annotation = dizInternName("Annotation");
    DizName Fields = dizInternName("Fields"), Field = dizInternName("Field");
    DizName AppearanceStates = dizInternName("AppearanceStates"), AppearanceState = dizInternName("AppearanceState");
};
// The names are interned at the first call. C++ initialises a local static only once, even if
// several threads arrive together.
const Names& names() {
    static const Names all;
    return all;
}

// These elements are lenient: every attribute may be absent, and others are passed over.
const char* textOf(CAttributeReader& attributes, const char* name) {
    // Absent attributes read as empty text, so callers can build strings from the result or look
    // at its first character without a test for null.
    const char* text = attributes.text(dizInternName(name));
    return text ? text : "";
}

// Returns 0 for what is no number.
double toNumber(const char* text) {
    double value = 0;
    read_number(text, value);
    return value;
}

// Reads the leading digits and clamps: "12abc" gives 12, "abc" gives 0 and "9999999999" gives
// 2147483647. An absent PageNumber thus becomes 0, which is no page.
int32_t toInteger(const char* text) {
    return int32_t(std::clamp<long long>(std::strtoll(text, nullptr, 10), INT32_MIN, INT32_MAX));
}

// An empty text gives an empty list, but an empty place between commas counts as 0, so that the
// numbers behind it keep their positions: "1,,3" gives 1, 0 and 3.
std::vector<double> toNumbers(const char* text) {
    std::vector<double> numbers;
    for (const char* next = *text ? text : nullptr; next;) {
        numbers.push_back(toNumber(next));
        const char* comma = std::strchr(next, ',');
        next = comma ? comma + 1 : nullptr;
    }
    return numbers;
}

// Decodes twice: the first call has no buffer and tells how much room is needed, the second fills
// it and returns the length to which the string is then cut.
CEDLString decodeBase64(const CEDLString& text) {
    CEDLString bytes(dizBase64Decode(text.data(), uint32_t(text.size()), nullptr, 0), '\0');
    bytes.resize(dizBase64Decode(text.data(), uint32_t(text.size()), reinterpret_cast<uint8_t*>(bytes.data()),
                                 uint32_t(bytes.size())));
    return bytes;
}

// Returns the name of an attached file, whose part is called ".../attachment<n>-<name>".
CEDLString findFileName(std::string_view partName) {
    // For "attachment12-my%20file.txt" the digits are skipped, the dash is found behind them and
    // the result is "my file.txt". Without the prefix, or with something other than a dash after
    // the digits, the name is empty.
    constexpr std::string_view prefix = "attachment";
    const size_t start = partName.find(prefix);
    const size_t dash =
        start == partName.npos ? start : partName.find_first_not_of("0123456789", start + prefix.size());
    return dash != partName.npos && partName[dash] == '-' ? xpsDecodePercents(partName.substr(dash + 1)) : CEDLString();
}

// The contexts hold references to this object, so it must stay where it is until the part has been
// processed. Only then is the result moved out.
struct Reading {
    IEDLClassFactory* factory;
    IXPSDocProvider& provider;
    XPSAnnotations result;

    CPDFDocumentStorage& storage() const { return *result.storage; }
    Object makeName(const CEDLString& name) const { return IPDFName::create(factory, name); }

    // Returns null when the package has no such part.
    Object embedPart(const CEDLString& uri, const CEDLString& base, IPDFDictionary& details) const {
        if (!uri.starts_with(xpsPartUriPrefix))
            return nullptr;
        // What follows the prefix may be a relative name, so it is resolved against the part that
        // mentions it.
        const CEDLString name = uri.substr(std::strlen(xpsPartUriPrefix));
        const CXPSInputPart part = provider.getPart(xpsResolvePartName(base, name));
        if (!part) {
            reportLoss(lossAttachedFile, findFileName(name));
            return nullptr;
        }
        const shared_ptr<IPDFStream> stream = IPDFStream::create(factory, part.stream);
        stream->put("Length", IPDFObject::createNumber(double(part.size)));
        stream->put("Type", makeName("EmbeddedFile"));
        stream->put("Subtype", makeName(part.contentType));
        const shared_ptr<IPDFDictionary> files = IPDFDictionary::create(factory),
                                         file = IPDFDictionary::create(factory);
        files->put("F", storage().addObject(stream));
        file->put("Type", makeName("Filespec"));
        // F must be set first, because readFileName takes the name for UF out of this dictionary.
        // The details come later still, so a UF given there replaces the derived one.
        file->put("F", IPDFString::create(findFileName(name)));
        const auto resolve = [this](const Object& any) { return storage().resolve(any); };
        file->put("UF", IPDFString::createTextString(readFileName(*file, resolve)));
        file->put("EF", files);
        for (const char* key : {"UF", "Desc", "AFRelationship"})
            if (const Object detail = details.get(key))
                file->put(key, detail);
        // Params describes the embedded file and belongs to its stream, while the other details
        // belong to the file specification.
        if (const Object parameters = details.get("Params"))
            stream->put("Params", parameters);
        return storage().addObject(file);
    }
};

// Another writer's elements are passed over.
const DizChildRules anyChildren{.count = DizChildRules::Count::any};

class CPartContext : public CXPSProcContext {
public:
    explicit CPartContext(Reading& reading) : CXPSProcContext(anyChildren), reading(reading) {}
    Reading& reading;
};

// The context of an element that holds fields.
class CHolderContext : public CPartContext {
public:
    CHolderContext(Reading& reading, const Object& object) : CPartContext(reading), object(object) {}

    // An array ignores the key and appends, so its elements stand in the order in which their
    // fields end. With a null object the value is dropped, as happens to fields inside one of a
    // simple type.
    void enter(const CEDLString& key, const Object& value) const {
        if (const auto dictionary = dynamicCast<IPDFDictionary>(object))
            dictionary->put(key, value);
        else if (const auto array = dynamicCast<IPDFArray>(object))
            array->append(value);
    }

    Object object; // or null
    uint32_t depth = 0;
};

// For elements that make no sense without a certain parent: throwError must not return, since the
// pointer is dereferenced next.
template<class T> T& requireParent(CXPSProcessor& processor) {
    T* parent = processor.getParent<T>();
    if (!parent)
        throwError(errUndefined);
    return *parent;
}

// ---- Values

class CFieldContext : public CHolderContext {
public:
    CFieldContext(CHolderContext& holder, CAttributeReader& attributes)
        : CHolderContext(holder.reading, nullptr), m_holder(holder), m_name(textOf(attributes, "name")),
          m_type(textOf(attributes, "type")), m_text(textOf(attributes, "value")) {
        // In a chain of fields the outermost has depth 1, so the 300th still passes and the 301st
        // ends the reading.
        depth = holder.depth + 1;
        if (depth > deepestField)
            throwError(errGeneral, "Fields are nested too deeply");
        // For a stream or a uri this dictionary is not the value. It collects the nested fields,
        // which makeStream copies into the stream and embedPart reads as details.
        if (m_type == "dictionary" || m_type == "b64stream" || m_type == "uri")
            object = IPDFDictionary::create(reading.factory);
        else if (m_type == "array")
            object = IPDFArray::create(0);
    }

    // Base64 is ASCII; the decoder passes over the rest.
    void addText(const CEDLWString& text) {
        // Text is added behind what the value attribute gave, and may come in several pieces.
        // Other types take their value from the attribute alone, so white space between nested
        // fields does no harm.
        if (m_type.starts_with("b64"))
            for (const auto character : text)
                m_text += character < 128 ? char(character) : ' ';
    }

    // A null value leaves no entry in the holder. Nothing is returned to the parent, because enter
    // has already delivered the value.
    shared_ptr<IEDLObject> finish(CXPSProcessor& processor) override {
        if (const Object value = makeValue(processor))
            m_holder.enter(m_name, value);
        return nullptr;
    }

private:
    Object makeValue(const CXPSProcessor& processor) const {
        // A dictionary becomes an object of the storage and the holder gets its reference.
        // resolveNamesAndPages goes through the storage's objects, so it would not find a
        // dictionary placed directly in its holder. Arrays are placed directly.
        if (m_type == "dictionary")
            return reading.storage().addObject(object);
        if (m_type == "b64stream")
            return reading.storage().addObject(makeStream());
        if (m_type == "integer")
            return IPDFInteger::create(toInteger(m_text.c_str()));
        if (m_type == "real")
            return IPDFReal::create(toNumber(m_text.c_str()));
        if (m_type == "boolean")
            return IPDFBoolean::create(m_text == "true");
        if (m_type == "string" || m_type == "b64string")
            return IPDFString::createTextString(getBytes());
        if (m_type == "name" || m_type == "b64name")
            return reading.makeName(getBytes());
        if (m_type == "uri")
            return reading.embedPart(m_text, processor.getPartName(), *dynamicCast<IPDFDictionary>(object));
        // In a PDF dictionary a null entry means the same as none, so only an array needs the
        // object.
        if (m_type == "null")
            return dynamicCast<IPDFArray>(m_holder.object) ? IPDFNull::create()
                                                           : nullptr; // those behind keep their places
        if (m_type == "numarray") {
            const shared_ptr<IPDFArray> array = IPDFArray::create(0);
            for (const double number : toNumbers(m_text.c_str()))
                array->append(IPDFObject::createNumber(number));
            return array;
        }
        // This is the array with its elements, or null for an unknown type, which is then not
        // entered.
        return object;
    }

    CEDLString getBytes() const { return m_type.starts_with("b64") ? decodeBase64(m_text) : m_text; }

    Object makeStream() const {
        const CEDLString bytes = getBytes();
        const shared_ptr<IPDFStream> stream =
            IPDFStream::create(reading.factory, createBytesStream(reading.factory, bytes));
        const auto entries = dynamicCast<IPDFDictionary>(object);
        // The nested entries go in first, so that the Length set afterwards, the count of decoded
        // bytes, replaces one that was given.
        for (uint32_t i = 0; i < entries->getLength(); ++i)
            stream->copyEntry(entries, i);
        stream->put("Length", IPDFObject::createNumber(double(bytes.size())));
        return stream;
    }

    const CHolderContext& m_holder;
    const CEDLString m_name, m_type;
    CEDLString m_text;
};

// A field without a holder gets no context instead of an error, which is why addFieldText has to
// test for one.
XPSContext startField(CXPSProcessor& processor, CAttributeReader& attributes) {
    auto* holder = processor.getParent<CHolderContext>();
    return holder ? std::make_unique<CFieldContext>(*holder, attributes) : nullptr;
}

void addFieldText(DizXMLParser& parser, CEDLWString text, uint32_t) {
    if (auto* field = CXPSProcessor::of(parser).getParent<CFieldContext>())
        field->addText(text);
}

// ---- Annotations

// The context of an annotation, and of the elements that only group what it holds.
class CAnnotationContext : public CHolderContext {
public:
    CAnnotationContext(Reading& reading, const XPSAnnotations::Annotation& annotation)
        : CHolderContext(reading, annotation.dictionary), annotation(annotation) {}
    // This is a copy, as the vector of results may move its elements when it grows. The dictionary
    // is shared with the entry there, so fields entered here show up in the result.
    const XPSAnnotations::Annotation annotation;
};

XPSContext startAnnotation(CXPSProcessor& processor, CAttributeReader& attributes) {
    Reading& reading = requireParent<CPartContext>(processor).reading;
    std::vector<double> box = toNumbers(textOf(attributes, "BBox"));
    // Missing numbers become 0 and surplus ones are cut off. Negative sizes become 0 too:
    // "10,20,-5" gives a box at 10, 20 without width or height.
    box.resize(4);
    const XPSAnnotations::Annotation annotation{IPDFDictionary::create(reading.factory),
                                                toInteger(textOf(attributes, "PageNumber")),
                                                {box[0], box[1], std::max(box[2], 0.0), std::max(box[3], 0.0)}};
    annotation.dictionary->put("Type", reading.makeName("Annot"));
    annotation.dictionary->put("Subtype", reading.makeName(textOf(attributes, "Type")));
    // The annotation is listed when its element starts, with its fields still to come. The list
    // keeps the order of the part, on which it depends which of two equal names wins.
    reading.result.annotations.push_back(annotation);
    return std::make_unique<CAnnotationContext>(reading, annotation);
}

// The new context has the parent's own object, so the fields inside go straight into the
// annotation or form around this element.
XPSContext startFields(CXPSProcessor& processor, CAttributeReader&) {
    const auto& parent = requireParent<CHolderContext>(processor);
    return std::make_unique<CHolderContext>(parent.reading, parent.object);
}

XPSContext startAppearanceStates(CXPSProcessor& processor, CAttributeReader&) {
    const auto& parent = requireParent<CAnnotationContext>(processor);
    return std::make_unique<CAnnotationContext>(parent.reading, parent.annotation);
}

// Collects the drawing of one appearance: child nodes are appended to the form as they arrive,
// other objects are ignored, and the form is marked complete when the element ends.
class CAppearanceContext : public CXPSProcContext {
public:
    explicit CAppearanceContext(const shared_ptr<IDOMForm>& form) : CXPSProcContext(anyChildren), m_form(form) {}

    void accept(const shared_ptr<IEDLObject>& child) override {
        if (const auto node = dynamicCast<IDOMNode>(child))
            m_form->appendChild(node);
    }
    shared_ptr<IEDLObject> finish(CXPSProcessor&) override {
        m_form->markComplete();
        return nullptr;
    }

private:
    const shared_ptr<IDOMForm> m_form;
};

// An entry that is no dictionary is replaced by a new, empty one.
shared_ptr<IPDFDictionary> ensureDictionary(const Reading& reading, IPDFDictionary& holder, const CEDLString& key) {
    shared_ptr<IPDFDictionary> dictionary = reading.storage().get<IPDFDictionary>(holder, key);
    if (!dictionary)
        holder.put(key, dictionary = IPDFDictionary::create(reading.factory));
    return dictionary;
}

XPSContext startAppearanceState(CXPSProcessor& processor, CAttributeReader& attributes) {
    const auto& parent = requireParent<CAnnotationContext>(processor);
    const std::string_view type = textOf(attributes, "Type");
    const auto isNameOf = [&](eDOMAppearanceKind kind) {
        CEDLString name;
        return getAppearanceStateName(kind, name) && name == type;
    };
    // Other types are passed over, so the first letter taken below is always one of the three keys
    // that PDF has in AP: N, R or D.
    if (!isNameOf(eAppearanceNormal) && !isNameOf(eAppearanceRollover) && !isNameOf(eAppearanceDown))
        return nullptr;
    const Reading& reading = parent.reading;
    const Rect& box = parent.annotation.box;
    // The form's bounds start at 0, 0 and not at the box's place on the page, so the content is
    // drawn relative to the corner of the box.
    const shared_ptr<IDOMForm> form = IDOMForm::create(reading.factory, Matrix(), {0, 0, box.width, box.height});
    // The storage has no stream for it.
    const shared_ptr<IPDFReference> reference = reading.storage().addObject(IPDFNull::create());
    IDOMCatalog& catalog = *reading.storage().getDOMCatalog();
    catalog.setObject(catalog.registerReference(reference->getValue().objectNumber, 0), form);

    const CEDLString key(type.substr(0, 1)), state = textOf(attributes, "State");
    const shared_ptr<IPDFDictionary> appearances = ensureDictionary(reading, *parent.annotation.dictionary, "AP");
    // Without a state the form itself stands under the key, as in AP/N. With the state "On" it
    // stands one level deeper, in AP/N/On, beside the other states.
    if (state.empty())
        appearances->put(key, reference);
    else
        ensureDictionary(reading, *appearances, key)->put(state, reference);
    return std::make_unique<CAppearanceContext>(form);
}

// The last one counts.
XPSContext startDocumentForms(CXPSProcessor& processor, CAttributeReader&) {
    Reading& reading = requireParent<CPartContext>(processor).reading;
    // Until this element is met the form is null, and linkAnnotations then adds none.
    reading.result.form = IPDFDictionary::create(reading.factory);
    return std::make_unique<CHolderContext>(reading, reading.result.form);
}

XPSContext startAnnotations(CXPSProcessor& processor, CAttributeReader&) {
    return std::make_unique<CPartContext>(requireParent<CPartContext>(processor).reading);
}

} // namespace

// The root context is what the outermost element finds as its parent, and so the Reading gets to
// all the others. The storage and its catalog are new for each call, and the caller receives them
// in the result.
XPSAnnotations readAnnotationsPart(CXPSProcessor& processor, IXPSDocProvider& provider, const CXPSInputPart& part) {
    Reading reading{processor.job.factory, provider, {}};
    reading.result.storage =
        CPDFDocumentStorage::create(reading.factory, processor.make<IDOMCatalog>(classid::CDOMCatalog));
    reading.storage().addFreeObjectNumbers(1, 0);
    CPartContext root(reading);
    processor.processPart(part, root);
    // The move has to be spelled out, since a member of a local variable would otherwise be
    // copied.
    return std::move(reading.result);
}

XPSElements annotationElements() {
    // Of these elements only Field takes character data, which holds the Base64 text.
    DizElmFunc field = CXPSProcessor::element<startField>(names().Field);
    field.characters = addFieldText;
    return {
        CXPSProcessor::element<startAnnotations>(names().Annotations),
        CXPSProcessor::element<startDocumentForms>(names().DocumentForms),
        CXPSProcessor::element<startAnnotation>(names().Annotation),
        CXPSProcessor::element<startFields>(names().Fields),
        field,
        CXPSProcessor::element<startAppearanceStates>(names().AppearanceStates),
        CXPSProcessor::element<startAppearanceState>(names().AppearanceState),
    };
}

} // namespace DIZ
