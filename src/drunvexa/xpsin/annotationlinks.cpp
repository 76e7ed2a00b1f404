// Makes the objects of a PDF document out of what the annotations part has told.
#include "drunvexa/xpsin/annotations.h"

#include "dom/resources/domresources.h"

using namespace DrunVexa;

namespace DIZ {

namespace {

using Object = shared_ptr<IPDFObject>;
using Dictionary = shared_ptr<IPDFDictionary>;
using Array = shared_ptr<IPDFArray>;
using Reference = shared_ptr<IPDFReference>;
using PageRecord = CPDFDocumentStorage::PageRecord;

// Links what was read from the annotations part into PDF objects. Each annotation goes into the
// storage and onto its page, with its geometry converted to that page's space, and its name is
// kept with its reference. Then names and page numbers are replaced by references throughout the
// storage, and the form's fields are walked last. The order matters: a name may belong to an
// annotation further on, so all must be added before one is resolved.
class CAnnotationLinker {
public:
    CAnnotationLinker(CPDFDocumentStorage& storage, const XPSFindPage& findPage)
        : m_storage(storage), m_factory(storage.getFactory()), m_findPage(findPage) {}

    // The page comes before the geometry, since the conversion needs its space. Without a page the
    // annotation gets the default space, no P and no place in an Annots array, but it is still an
    // object that names can lead to.
    void addAnnotation(const XPSAnnotations::Annotation& annotation) {
        IPDFDictionary& dictionary = *annotation.dictionary;
        // FS is absent when the file could not be embedded. The annotation is dropped before it
        // gets a reference or a name, so whatever names it keeps the plain string.
        if (hasName(dictionary, "Subtype", "FileAttachment") && !dictionary.get("FS"))
            return;
        if (hasName(dictionary, "Subtype", "Sound"))
            unpackSound(dictionary);
        const Reference reference = m_storage.addObject(annotation.dictionary);
        if (const auto name = dynamicCast<IPDFString>(dictionary.get("NM")))
            m_names[name->getValue()] = reference;
        const PageRecord* page = getPage(annotation.pageNumber);
        convertGeometry(dictionary, annotation.box, page ? page->getSpace() : CPDFPageSpace{});
        dictionary.remove("P");
        if (page) {
            dictionary.put("P", page->reference);
            m_storage.getPageAnnots(page->reference->getValue())->append(reference);
        }
    }

    // Resolves them in annotations and actions, wherever these stand. All dictionaries are objects of the storage.
    void resolveNamesAndPages() {
        std::vector<Dictionary> dictionaries; // pages are added meanwhile
        for (const auto& [reference, object] : m_storage.getObjects())
            if (const auto dictionary = dynamicCast<IPDFDictionary>(object))
                dictionaries.push_back(dictionary);
        for (const Dictionary& dictionary : dictionaries) {
            // The kinds are told apart because T names an annotation only in an action. In a field
            // it is the field's own name and must stay text.
            if (hasName(*dictionary, "Type", "Annot")) {
                for (const char* key : {"Popup", "Parent", "IRT"})
                    resolveName(*dictionary, key);
                resolvePage(*dictionary, "Dest");
            } else if (hasName(*dictionary, "S", "GoTo")) {
                resolvePage(*dictionary, "D");
            } else if (dictionary->get("S")) {
                // T may hold one name or an array of them, so it is in both lists: resolveName
                // puts an array back unchanged, and resolveNames looks at arrays only.
                for (const char* key : {"T", "AN", "Annotation"})
                    resolveName(*dictionary, key);
                for (const char* key : {"T", "Fields"})
                    resolveNames(*dictionary, key);
            }
        }
    }

    // Walks the tree of fields with a stack instead of recursion. Each entry pairs an array of
    // fields with the reference of their parent, null at the top. The form joins the storage only
    // at the end, so resolveNamesAndPages has not seen it and its own names are resolved here.
    void addForm(const Dictionary& form) {
        resolveNames(*form, "CO");
        std::set<CPDFReference> seen;
        std::vector<std::pair<Array, Reference>> waiting{{resolveNames(*form, "Fields"), nullptr}};
        while (!waiting.empty()) {
            const auto [fields, parent] = std::move(waiting.back());
            waiting.pop_back();
            for (uint32_t i = 0; fields && i < fields->getLength(); ++i) {
                const auto reference = dynamicCast<IPDFReference>(fields->get(i));
                const auto field = dynamicCast<IPDFDictionary>(m_storage.lookupReference(reference));
                // The set ends cycles: if A has the kid B and B has the kid A, the second A is
                // skipped. A field listed twice keeps the parent under which it was first visited.
                if (!field || !seen.insert(reference->getValue()).second)
                    continue;
                if (parent)
                    field->put("Parent", parent);
                waiting.emplace_back(resolveNames(*field, "Kids"), reference);
            }
        }
        m_storage.setCatalogEntry("AcroForm", m_storage.addObject(form));
    }

private:
    bool hasName(const IPDFDictionary& dictionary, const char* key, std::string_view name) const {
        const auto value = m_storage.get<IPDFName>(dictionary, key);
        return value && value->getValue() == name;
    }

    // Returns null for a page that isn't there.
    const PageRecord* getPage(int32_t number) {
        // The number is entered with null before the search, so a missing page is looked for only
        // once. Numbers below 1 are not looked for.
        const auto [entry, isNew] = m_pages.try_emplace(number);
        if (const std::optional<XPSPagePlace> place = isNew && number > 0 ? m_findPage(number) : std::nullopt) {
            PageRecord page;
            page.reference = entry->second = m_storage.allocateReference();
            page.dictionary = IPDFDictionary::create(m_factory);
            page.dictionary->put("Type", IPDFName::create(m_factory, "Page"));
            page.dictionary->put("Annots", IPDFArray::create(0));
            // XPS counts in 1/96 inch and PDF in 1/72: a page of 816 by 1056 becomes 612 by 792.
            page.mediaBox = {0, 0, place->width * 72 / 96, place->height * 72 / 96};
            m_storage.setPage(int32_t(place->index + 1), page);
        }
        return entry->second ? m_storage.findPage(entry->second->getValue()) : nullptr;
    }

    // Only an array that starts with a number is changed: [3 /Fit] gets the reference of page 3 in
    // place of the 3. If there is no such page the whole entry goes, as PDF wants a reference for
    // a page of the same document.
    void resolvePage(IPDFDictionary& holder, const char* key) {
        const auto destination = dynamicCast<IPDFArray>(holder.get(key));
        int32_t number = 0;
        if (!destination || destination->getLength() == 0 || !destination->get(0)->getInt(number))
            return;
        if (const PageRecord* page = getPage(number))
            destination->set(0, page->reference);
        else
            holder.remove(key);
    }

    // What names no annotation stays as it is.
    Object resolveName(const Object& value) const {
        const auto name = dynamicCast<IPDFString>(value);
        const auto found = name ? m_names.find(name->getValue()) : m_names.end();
        return found == m_names.end() ? value : found->second;
    }
    void resolveName(IPDFDictionary& holder, const char* key) const {
        if (const Object value = holder.get(key))
            holder.put(key, resolveName(value));
    }
    // Gives the entry if it is an array.
    Array resolveNames(const IPDFDictionary& holder, const char* key) const {
        const auto array = dynamicCast<IPDFArray>(holder.get(key));
        for (uint32_t i = 0; array && i < array->getLength(); ++i)
            array->set(i, resolveName(array->get(i)));
        return array;
    }

    // An entry that holds anything but numbers stays as it is: those who read it pass it over.
    void convertGeometry(IPDFDictionary& dictionary, const Rect& box, const CPDFPageSpace& space) const {
        const auto convertPoints = [&](const Object& value) -> Object {
            const auto array = dynamicCast<IPDFArray>(value);
            CEDLVector<double> numbers;
            if (!array || !array->getNumbers(numbers))
                return value;
            std::vector<Point> points;
            // Numbers are taken in pairs, so five of them give two points and the fifth is left
            // out.
            for (uint32_t i = 0; i + 1 < numbers.size(); i += 2)
                points.push_back({numbers[i], numbers[i + 1]});
            return space.makePointArray(points, {box.x, box.y});
        };
        const auto convertLength = [&](const Object& value) -> Object {
            double length = 0;
            return value->getDouble(length) ? IPDFReal::create(space.toPdfLength(length)) : value;
        };
        const auto convertEntry = [&](const char* key, const auto& convert) {
            if (const Object value = dictionary.get(key))
                dictionary.put(key, convert(value));
        };
        const auto convertElements = [&](const char* key, const auto& convert) {
            const auto array = dynamicCast<IPDFArray>(dictionary.get(key));
            for (uint32_t i = 0; array && i < array->getLength(); ++i)
                array->set(i, convert(array->get(i)));
        };

        // The box replaces a Rect that came as a field. All this must run once per annotation: the
        // results are numbers again, and a second pass would convert them further.
        dictionary.put("Rect", space.makeRectArray(box));
        for (const char* key : xpsannotationkeys::points)
            convertEntry(key, convertPoints);
        convertElements("InkList", convertPoints);
        for (const char* key : xpsannotationkeys::lengthLists)
            convertElements(key, convertLength);
        for (const char* key : xpsannotationkeys::lengths)
            convertEntry(key, convertLength);
    }

    // A sound travels as a WAV file.
    void unpackSound(IPDFDictionary& annotation) {
        // Sound holds the file specification made by embedPart, with the WAV stream under EF and
        // F. If a step fails, the annotation keeps the entry it had.
        const auto file = m_storage.get<IPDFDictionary>(annotation, "Sound");
        const auto files = file ? m_storage.get<IPDFDictionary>(*file, "EF") : nullptr;
        const auto wav = files ? m_storage.get<IPDFStream>(*files, "F") : nullptr;
        IDOMAudioFile::Data audio;
        if (!wav || !parseWavFile(m_factory, wav->getInputStream(), audio))
            return;
        const shared_ptr<IPDFStream> sound = IPDFStream::create(m_factory, audio.stream);
        sound->put("Type", IPDFName::create(m_factory, "Sound"));
        sound->put("R", IPDFInteger::create(audio.sampleRate));
        sound->put("C", IPDFInteger::create(audio.channels));
        sound->put("B", IPDFInteger::create(audio.bitsPerSample));
        // WAV has unsigned samples at 8 bits and signed ones above. Unsigned is the default in
        // PDF, so 16 bits need the E entry and 8 bits do not.
        if (audio.encoding == IDOMAudioFile::eEncodingMuLaw)
            sound->put("E", IPDFName::create(m_factory, "muLaw"));
        else if (audio.encoding == IDOMAudioFile::eEncodingALaw)
            sound->put("E", IPDFName::create(m_factory, "ALaw"));
        else if (audio.bitsPerSample > 8)
            sound->put("E", IPDFName::create(m_factory, "Signed"));
        annotation.put("Sound", m_storage.addObject(sound));
    }

    CPDFDocumentStorage& m_storage;
    IEDLClassFactory* const m_factory;
    const XPSFindPage& m_findPage;
    std::map<int32_t, Reference> m_pages;    // null: there is none of that number
    std::map<CEDLString, Reference> m_names; // the last annotation of each
};

} // namespace

// The dictionaries are changed in place, in the annotations' own storage, which must not be null.
// Without a form the catalog gets no AcroForm entry.
void linkAnnotations(XPSAnnotations& annotations, const XPSFindPage& findPage) {
    CAnnotationLinker linker(*annotations.storage, findPage);
    for (const XPSAnnotations::Annotation& annotation : annotations.annotations)
        linker.addAnnotation(annotation);
    linker.resolveNamesAndPages();
    if (annotations.form)
        linker.addForm(annotations.form);
}

} // namespace DIZ
