// Annotations of the page model as dictionaries of PDF.
//
// The page model knows less than a file may say: it has no scripts, and a named destination has become a place. So an
// edit doesn't replace the stored dictionary. The storage remembers what the page model said of each annotation when it
// was read or last written, and writes only the entries that differ from that.
#include "drunvexa/pdfdocumentstorage.h"

#include "drunvexa/pdfdoc/annotations/annotationvalues.h"
#include "drunvexa/pdfmeta/annotationkeys.h"

#include "controller/attempt.h"
#include "controller/text/textencoding.h"
#include "dom/annotations/domannotation.h"
#include "dom/paint/domcolorspace.h"
#include "dom/geometry/domgeometry.h"
#include "dom/resources/domresources.h"
#include "dom/nodes/domroots.h"
#include "dom/documents/domtarget.h"

using namespace DrunVexa;

namespace DIZ {

namespace {

using Object = shared_ptr<IPDFObject>;
using Dictionary = shared_ptr<IPDFDictionary>;

// The other kinds have entries that the page model can't give, or only reads.
bool canBeWrittenAnew(const IDOMAnnotation& annotation) {
    // Only fillAnnotationDictionary asks this, because it has no earlier description to compare
    // with and must give the whole dictionary. updatePageAnnotation takes the other kinds too,
    // since entries that no description mentions stay in the stored dictionary.
    switch (annotation.getType()) {
    case eAnnotationText:
    case eAnnotationLink:
    case eAnnotationFreeText:
    case eAnnotationSquare:
    case eAnnotationCircle:
    case eAnnotationHighlight:
    case eAnnotationUnderline:
    case eAnnotationSquiggly:
    case eAnnotationStrikeOut:
    case eAnnotationStamp:
    case eAnnotationInk:
    case eAnnotationPopup:
    case eAnnotationFileAttachment:
    case eAnnotationRichMedia:
    case eAnnotationSound:
    case eAnnotationMovie:
        return true;
    case eAnnotationMarkupUnsupported:
        // The subtype of such an annotation is known only by this name. With an empty one, putName
        // would leave out Subtype and the dictionary would have no kind.
        return !static_cast<const IDOMAnnotationMarkupUnsupported&>(annotation).getSubtypeName().empty();
    default:
        return false;
    }
}

// A null result means that the entry is left out, as put ignores null objects. The number of
// elements tells a PDF reader the colour space: three for RGB, one for gray, none for no colour.
Object makeColor(const shared_ptr<IDOMColor>& color) {
    if (!color)
        return nullptr;
    const auto component = [&](uint32_t index) { return double(color->getComponentValue(index)); };
    switch (color->getColorSpace()->getColorSpaceType()) {
    case eColorSpaceDeviceRGB:
    case eColorSpacesRGB: // one that isn't opaque stands for "transparent"
        // There is no alpha in such an array, so opacity is all or nothing here: opaque red gives
        // [1 0 0], and the same red with alpha 0.5 gives an empty array.
        return color->getAlpha() == 1 ? makeRealArray({{component(0), component(1), component(2)}})
                                      : IPDFArray::create(0);
    case eColorSpacesGray:
        return makeRealArray({{component(0)}});
    default:
        return isDeviceColor(*color) ? makeColorArray(*color) : nullptr;
    }
}

// Empty texts and null objects are left out.
class CEntryWriter {
public:
    explicit CEntryWriter(IEDLClassFactory* factory)
        : m_factory(factory), m_dictionary(IPDFDictionary::create(factory)) {}
    // Writes into a dictionary that exists already. The sound entry uses this, as a stream is
    // itself a dictionary here and takes its entries directly.
    CEntryWriter(IEDLClassFactory* factory, const Dictionary& dictionary)
        : m_factory(factory), m_dictionary(dictionary) {}
    // The pointer is shared, not a copy, so what writeTargetAction puts through it lands among
    // this writer's entries.
    const Dictionary& getDictionary() const { return m_dictionary; }

    // The other put methods of the class end here. Leaving out a null is more than tidiness: an
    // entry that was in the earlier description and is missing from the new one is what
    // applyDifference takes as a removal.
    void put(std::string_view key, const Object& value) {
        if (value)
            m_dictionary->put(CEDLString(key), value);
    }
    void putName(std::string_view key, std::string_view name) {
        put(key, name.empty() ? nullptr : IPDFName::create(m_factory, CEDLString(name)));
    }
    void putName(std::string_view key, const CEDLWString& name) { putName(key, dizWideToUtf8String(name)); }
    void putBytes(std::string_view key, const CEDLString& bytes) {
        put(key, bytes.empty() ? nullptr : IPDFString::create(bytes));
    }
    void putText(std::string_view key, const CEDLString& text) {
        // Bytes that aren't valid UTF-8 can't be turned into a text string, so they become a plain
        // string instead of being lost.
        if (!text.empty())
            put(key, dizIsValidUtf8(text) ? IPDFString::createTextString(text) : IPDFString::create(text));
    }
    void putText(std::string_view key, const CEDLWString& text) { putText(key, dizWideToUtf8String(text)); }
    // False is left out, so a flag that is switched off shows up as a missing entry and gets
    // removed from the stored dictionary.
    void putFlag(std::string_view key, bool isSet) { put(key, isSet ? IPDFBoolean::create(true) : nullptr); }
    void putUnlessZero(std::string_view key, int32_t value) { put(key, value ? IPDFInteger::create(value) : nullptr); }
    // Keeps empty subdictionaries such as AP, AA or MK out of the description. The dictionary is
    // shared with the other writer, so that one should be filled before this call.
    void putUnlessEmpty(std::string_view key, const CEntryWriter& entries) {
        put(key, entries.m_dictionary->getLength() ? entries.m_dictionary : nullptr);
    }

protected:
    IEDLClassFactory* const m_factory;
    const Dictionary m_dictionary;
};

// Builds the description of one annotation: the entries that the page model can give, in the
// coordinates of PDF. The same description serves as the new state and later as the remembered
// one, so an unchanged annotation has to yield values with the same hashes every time.
class CAnnotationWriter : public CEntryWriter {
public:
    CAnnotationWriter(const CPDFDocumentStorage& storage, const CPDFPageSpace& space)
        : CEntryWriter(storage.getFactory()), m_storage(storage), m_space(space) {}

    // Throws if the rectangle is empty, and describe turns that into a null description. Common
    // entries come first, then those of each kind that the annotation matches. A kind that isn't
    // in the list below gets the common ones alone.
    void write(IDOMAnnotation& annotation) {
        CEDLString subtype;
        if (const auto* unsupported = dynamic_cast<const IDOMAnnotationMarkupUnsupported*>(&annotation))
            subtype = unsupported->getSubtypeName();
        else
            getAnnotationSubtypeName(annotation.getType(), subtype);
        putName("Type", "Annot");
        putName("Subtype", subtype);
        writeCommon(annotation);
        writeAppearances(annotation);
        if (annotation.getBorder())
            writeBorder(annotation.getBorder()->getData(), annotation.getType());
        writeIfItIs<IDOMAnnotationMarkup, IDOMAnnotationText, IDOMAnnotationStamp, IDOMAnnotationFreeText,
                    IDOMAnnotationShape, IDOMAnnotationTextMarkup, IDOMAnnotationInk, IDOMAnnotationPopup,
                    IDOMAnnotationLink, IDOMAnnotationWidget, IDOMAnnotationFileAttachment, IDOMAnnotationSound,
                    IDOMAnnotationPrinterMark, IDOMAnnotationWatermark>(annotation);
    }

private:
    template<class... Kinds> void writeIfItIs(const IDOMAnnotation& annotation) {
        // The cast gives null for a kind that doesn't match, and an annotation may match several,
        // such as markup and one more. The fold runs in the order of the list, and the type of
        // getData() picks the overload. A new kind therefore needs both a place in the list and a
        // writeEntries.
        const auto writeAs = [this](const auto* kind) {
            if (kind)
                writeEntries(kind->getData());
        };
        (writeAs(dynamic_cast<const Kinds*>(&annotation)), ...);
    }

    void putQuads(const CEDLVector<CAnnotationQuad>& quads) {
        std::vector<Point> corners;
        // The quads are flattened into one run of points, keeping the order of the quads and of
        // the corners in each. Without any quad, the entry is left out.
        for (const CAnnotationQuad& quad : quads)
            corners.insert(corners.end(), quad.begin(), quad.end());
        put("QuadPoints", corners.empty() ? nullptr : m_space.makePointArray(corners));
    }
    void putInsets(const IDOMAnnotationMarkup::CInsets& insets) {
        // RD wants this order: left, top, right, bottom. The values are distances and not
        // positions, so they go through toPdfLength and not through a conversion of points.
        std::array lengths{insets.left, insets.top, insets.right, insets.bottom};
        for (double& length : lengths)
            length = m_space.toPdfLength(length);
        put("RD", lengths == std::array<double, 4>{} ? nullptr : makeRealArray(lengths));
    }
    void putBorderEffect(const IDOMAnnotationMarkup::BorderEffect& effect) {
        // Without clouds there is no BE at all, so turning the effect off removes the stored
        // entry.
        if (!effect.cloudy)
            return;
        CEntryWriter entries(m_factory);
        entries.putName("S", "C");
        entries.put("I", IPDFReal::create(effect.intensity));
        put("BE", entries.getDictionary());
    }
    void putHighlightMode(uint32_t mode) {
        // A mode beyond the table has no name, so H is left out rather than read past the end.
        if (mode < std::size(highlightModeNames))
            putName("H", highlightModeNames[mode]);
    }

    void writeCommon(const IDOMAnnotation& annotation) {
        // This is the one check on the annotation's content. It comes before any other entry is
        // worked out, and the half-made dictionary is thrown away by describe.
        if (annotation.getRect().isEmpty())
            throwError(errBadArguments);
        put("Rect", m_space.makeRectArray(annotation.getRect()));
        putText("Contents", annotation.getContents());
        putText("NM", annotation.getName());
        putText("M", annotation.getModificationDate());
        putUnlessZero("F", int32_t(annotation.getFlags()));
        putUnlessZero("StructParent", annotation.getStructParent());
        put("C", makeColor(annotation.getColor()));
        putName("AS", annotation.getAppearanceState());
    }

    // Only references are written. The appearance streams themselves stay where they are, under
    // the object numbers that readAppearances noted.
    void writeAppearances(IDOMAnnotation& annotation) {
        const shared_ptr<IDOMAnnotationAppearanceManager> manager = annotation.getAppearanceManager();
        if (!manager)
            return;
        CEntryWriter kinds(m_factory);
        for (const eDOMAppearanceKind kind : appearanceKinds) {
            CEntryWriter states(m_factory);
            DOMAnnotationStateAppearance element;
            for (const auto appearances = manager->getAppearances(kind); appearances->getNext(&element);) {
                const Object stream = IPDFReference::create(
                    {uint32_t(element.appearance->getObjectNumber()), uint32_t(element.appearance->getGeneration())});
                // An appearance without a state stands directly under its kind. Those with states
                // go into a dictionary under the kind: states Yes and Off in objects 12 and 13
                // give << /Yes 12 0 R /Off 13 0 R >>.
                if (element.state.empty())
                    kinds.put(appearanceKeys[kind], stream);
                else
                    states.put(element.state, stream);
            }
            kinds.putUnlessEmpty(appearanceKeys[kind], states);
        }
        putUnlessEmpty("AP", kinds);
    }

    void writeBorder(const IDOMAnnotationBorder::Data& data, eDOMAnnotationType type) {
        CPDFBorder border;
        border.width = m_space.toPdfLength(data.width);
        border.horizontalCornerRadius = m_space.toPdfLength(data.horizontalCornerRadius);
        border.verticalCornerRadius = m_space.toPdfLength(data.verticalCornerRadius);
        // The clamp comes before the cast, so a style from outside the enumeration becomes the
        // nearest one at its end instead of an invalid value.
        border.style =
            CBorderStyle::eBorderStyle(std::clamp<int32_t>(data.style, CBorderStyle::eSolid, CBorderStyle::eUnderline));
        for (const double dash : data.dashes)
            border.dashes.push_back(m_space.toPdfLength(dash));
        put("Border", makeBorderArray(border));
        // Border is written for any kind that has a border, but BS only for kinds on this list.
        // The range test relies on the order of the enumerators from link to polyline, so
        // inserting one there changes which kinds get a BS.
        const bool hasStyle = (type >= eAnnotationLink && type <= eAnnotationPolyLine) || type == eAnnotationInk ||
                              type == eAnnotationWidget;
        if (hasStyle)
            put("BS", makeBorderStyleDictionary(m_factory, border));
    }

    // ----- what each kind adds

    void writeEntries(const IDOMAnnotationMarkup::Data& markup) {
        putText("CreationDate", markup.creationDate);
        putText("T", markup.title);
        putText("Subj", markup.subject);
        putText("RC", markup.richContents);
        // Full opacity is what a reader assumes without CA, so 1 is left out and 0.5 is written.
        put("CA", markup.opacity == 1 ? nullptr : IPDFReal::create(markup.opacity));
        putName("IT", markup.intent);
    }
    void writeEntries(const IDOMAnnotationText::Data& note) {
        putName("Name", note.iconName);
        putFlag("Open", note.open);
        putBytes("State", note.state);
        putBytes("StateModel", note.stateModel);
    }
    void writeEntries(const IDOMAnnotationStamp::Data& stamp) { putName("Name", stamp.iconName); }
    void writeEntries(const IDOMAnnotationFreeText::Data& text) {
        putText("DA", text.defaultAppearance);
        putText("DS", text.defaultStyle);
        putInsets(text.rectDifferences);
        put("CL", text.calloutPoints.empty() ? nullptr : m_space.makePointArray(text.calloutPoints));
        putBorderEffect(text.borderEffect);
    }
    void writeEntries(const IDOMAnnotationShape::Data& shape) {
        put("IC", makeColor(shape.interiorColor));
        putInsets(shape.rectDifferences);
        putBorderEffect(shape.borderEffect);
    }
    void writeEntries(const IDOMAnnotationTextMarkup::Data& markup) { putQuads(markup.quads); }
    void writeEntries(const IDOMAnnotationInk::Data& ink) {
        putBorderEffect(ink.borderEffect);
        if (!ink.inkList)
            return;
        const shared_ptr<IPDFArray> strokes = IPDFArray::create(0);
        for (const shared_ptr<IDOMPathSegment>& segment : ink.inkList->getSegments()) {
            const auto stroke = dynamicCast<IDOMPolyLineSegment>(segment);
            // One segment that isn't a polyline ends the method before InkList is put, so a
            // partial list is never described. If that was so when the annotation was read as
            // well, neither description has the entry and the stored list stays as it is.
            if (!stroke)
                return;
            strokes->append(m_space.makePointArray(stroke->getPoints()));
        }
        put("InkList", strokes);
    }
    void writeEntries(const IDOMAnnotationPopup::Data& popup) { putFlag("Open", popup.open); }
    void writeEntries(const IDOMAnnotationLink::Data& link) {
        // The target goes straight into the description and not through put. Under the key A it
        // also governs Dest, which applyDifference drops when A changes.
        m_storage.writeTargetAction(link.target, *m_dictionary, "A");
        putHighlightMode(link.highlightMode);
        putQuads(link.quads);
    }
    void writeEntries(const IDOMAnnotationWidget::Data& widget) {
        m_storage.writeTargetAction(widget.target, *m_dictionary, "A");
        putHighlightMode(widget.highlightMode);
        CEntryWriter triggers(m_factory);
        // The index pairs each key with its target, so triggerKeys and triggerTargets must keep
        // the same order.
        for (size_t i = 0; i < std::size(triggerKeys); ++i)
            m_storage.writeTargetAction(widget.triggerTargets[i], *triggers.getDictionary(),
                                        CEDLString(triggerKeys[i]));
        putUnlessEmpty("AA", triggers);
        if (widget.appearanceCharacteristics)
            putUnlessEmpty("MK", describeLook(widget.appearanceCharacteristics->getData()));
    }
    // Returning the writer by value is cheap, since the copy shares its dictionary.
    CEntryWriter describeLook(const IDOMAnnotationWidgetAppearanceCharacteristics::Data& look) const {
        CEntryWriter entries(m_factory), fit(m_factory);
        entries.putUnlessZero("R", look.rotation);
        entries.put("BC", makeColor(look.borderColor));
        entries.put("BG", makeColor(look.backgroundColor));
        // Inside MK these keys are captions. They have nothing to do with the CA and RC of the
        // annotation itself, which hold opacity and rich text.
        entries.putText("CA", look.captions[0]);
        entries.putText("RC", look.captions[1]);
        entries.putText("AC", look.captions[2]);
        entries.putUnlessZero("TP", look.textPosition);
        // The cast turns a negative number into a huge one, so a single comparison covers both
        // ends of the table.
        if (size_t(look.iconFit.scaleWhen) < std::size(iconScalingNames))
            fit.putName("SW", iconScalingNames[look.iconFit.scaleWhen]);
        // S is put in either case, so IF is never empty, nor is the MK around it. For an
        // annotation read from the file this does no harm: the same IF is in the remembered
        // description and is skipped until it changes.
        fit.putName("S", look.iconFit.scaleType == 0 ? "A" : "P");
        fit.put("A", makeRealArray(look.iconFit.alignment));
        fit.putFlag("FB", look.iconFit.fitBounds);
        entries.putUnlessEmpty("IF", fit);
        return entries;
    }
    void writeEntries(const IDOMAnnotationFileAttachment::Data& attachment) {
        putName("Name", attachment.iconName);
        // Only a plain file reference can be given by its name. For other specifications FS is
        // left out, and a stored FS that was never described stays untouched.
        if (const auto file = dynamicCast<IFileSpecAsFileReference>(attachment.fileSpec))
            putText("FS", file->getFileName());
    }
    void writeEntries(const IDOMAnnotationSound::Data& sound) {
        putName("Name", sound.iconName);
        const shared_ptr<IInputStream> samples = sound.sound ? sound.sound->getStream() : nullptr;
        if (!samples)
            return;
        // The stream is described as a direct value, which a PDF file can't hold in a dictionary.
        // applyDifference makes it an object of its own when it stores the entry.
        CEntryWriter stream(m_factory, IPDFStream::create(m_factory, samples));
        stream.putName("Type", "Sound");
        stream.putUnlessZero("R", int32_t(sound.samplingRate));
        stream.putUnlessZero("C", int32_t(sound.channels));
        stream.putUnlessZero("B", int32_t(sound.bitsPerSample));
        if (sound.encoding < std::size(soundEncodingNames))
            stream.putName("E", soundEncodingNames[sound.encoding]);
        put("Sound", stream.getDictionary());
    }
    void writeEntries(const IDOMAnnotationPrinterMark::Data& mark) { putName("MN", mark.markName); }
    void writeEntries(const IDOMAnnotationWatermark::Data& watermark) {
        if (!watermark.fixedPrint)
            return;
        // The page model's matrix acts on its own coordinates, so it is set between the conversion
        // from PDF and the one back. An identity matrix comes out as identity, because the two
        // conversions cancel each other.
        const Matrix m = concat(concat(getMatrixFromPdf(m_space), watermark.matrix), getMatrixToPdf(m_space));
        CEntryWriter entries(m_factory);
        entries.putName("Type", "FixedPrint");
        entries.put("Matrix", makeRealArray({{m.a, m.b, m.c, m.d, m.e, m.f}}));
        entries.put("H", IPDFReal::create(watermark.horizontalOffset));
        entries.put("V", IPDFReal::create(watermark.verticalOffset));
        put("FixedPrint", entries.getDictionary());
    }

    const CPDFDocumentStorage& m_storage;
    // This is a copy, while the storage is held by reference and must outlive the writer. Writers
    // live only as long as a call of describe.
    const CPDFPageSpace m_space;
};

// Returns null when the annotation has no place.
Dictionary describe(const CPDFDocumentStorage& storage, IDOMAnnotation& annotation, const CPDFPageSpace& space) {
    CAnnotationWriter writer(storage, space);
    // If write throws, the entries gathered so far are dropped, so callers get a complete
    // description or none.
    return attempt([&] { writer.write(annotation); }) ? writer.getDictionary() : nullptr;
}

// Does to the stored dictionary what turns the one description into the other.
void applyDifference(CPDFDocumentStorage& storage, IPDFDictionary& stored, const IPDFDictionary& before,
                     const IPDFDictionary& now) {
    // An action takes the place of a destination, and a border array that of a border style.
    const auto remove = [&](const CEDLString& key) {
        stored.remove(key);
        if (key == "A")
            stored.remove("Dest");
        // PDF readers prefer BS to Border, so an old BS would hide the new array. If the new
        // description has its own BS, the stored one is left for the loop to compare and replace.
        if (key == "Border" && !now.get("BS"))
            stored.remove("BS");
    };
    // Only keys of the earlier description can be removed. An entry that neither description has,
    // such as a script that the page model can't express, is never touched.
    for (uint32_t i = 0; i < before.getLength(); ++i) {
        const shared_ptr<IPDFName> key = before.getKeyAt(i);
        if (key && !now.get(key->getValue()))
            remove(key->getValue());
    }
    for (uint32_t i = 0; i < now.getLength(); ++i) {
        if (!now.getKeyAt(i))
            continue;
        const CEDLString key = now.getKeyAt(i)->getValue();
        const Object old = before.get(key);
        Object value = now.getValueAt(i);
        // The comparison is between the two descriptions, not with the stored value. If a named
        // destination was read as a place and the place is the same now, the stored name survives.
        if (old && old->hash() == value->hash())
            continue;
        // These two hold more than the page model knows, too: icons, and the triggers of the field.
        if (const auto part = key == "MK" || key == "AA" ? storage.get<IPDFDictionary>(stored, key) : nullptr) {
            // The merge works on a clone, which then replaces the stored part under this key. With
            // BC red before, BC blue now and BC red plus an icon stored, the result is BC blue
            // plus the icon.
            const auto copy = dynamicCast<IPDFDictionary>(part->clone());
            // Without an earlier part, an empty one stands in, so each entry of the new part
            // counts as added and the rest of the stored part is kept.
            const Dictionary oldPart =
                old ? dynamicCast<IPDFDictionary>(old) : IPDFDictionary::create(storage.getFactory());
            applyDifference(storage, *copy, *oldPart, static_cast<const IPDFDictionary&>(*value));
            value = copy;
        }
        // Going through remove and not just put also clears the Dest or BS that the new entry
        // supersedes.
        remove(key);
        stored.put(key, value->getType() == ePDFStream ? storage.addObject(value) : value);
    }
}

} // namespace

bool CPDFDocumentStorage::fillAnnotationDictionary(const Dictionary& dictionary,
                                                   const shared_ptr<IDOMAnnotation>& annotation,
                                                   const CPDFPageSpace& space) {
    if (!dictionary || !annotation || !canBeWrittenAnew(*annotation))
        return false;
    // The earlier description is empty here, so every entry counts as new and is written. Entries
    // of the dictionary under other keys stay.
    const Dictionary entries = describe(*this, *annotation, space);
    return entries &&
           attempt([&] { applyDifference(*this, *dictionary, *IPDFDictionary::create(m_factory), *entries); });
}

void CPDFDocumentStorage::noteAnnotationInStep(IDOMAnnotation& annotation, const Reference& reference,
                                               const CPDFPageSpace& space) {
    // This sets the base for later updates, so it must run while the annotation still agrees with
    // its dictionary. Without a reference there is no key to remember it by. A null description
    // may be stored, and updatePageAnnotation treats it as an empty one.
    if (reference)
        m_annotationDescriptions[reference->getValue()] = describe(*this, annotation, space);
}

bool CPDFDocumentStorage::updatePageAnnotation(const Reference& page, const shared_ptr<IDOMAnnotation>& annotation,
                                               const Reference& reference) {
    const PageRecord* const record = page ? findPage(page->getValue()) : nullptr;
    const Dictionary stored = dynamicCast<IPDFDictionary>(lookupReference(reference));
    // An unknown page, a reference that doesn't lead to a dictionary, a null annotation and an
    // empty rectangle all end in a null description. Nothing has been changed up to this point.
    const Dictionary now = record && stored && annotation ? describe(*this, *annotation, record->getSpace()) : nullptr;
    if (!now)
        return false;
    // This refers to the slot in the map, which is created if the annotation was never noted. An
    // empty description then makes every entry count as new.
    Dictionary& before = m_annotationDescriptions[reference->getValue()];
    if (!before)
        before = IPDFDictionary::create(m_factory);
    markChanged(reference);
    stored->put("P", page);
    if (!attempt([&] { applyDifference(*this, *stored, *before, *now); }))
        return false;
    // The base moves on only after success. After a failure the old one stays, so the next update
    // works out the same differences again.
    before = now;
    return true;
}

} // namespace DIZ
